#pragma once

#include "platform/com/Guid.h"
#include "platform/com/Result.h"

// What the library's entry points do. A program that links the engine directly may call them too.

plat::HResult getEngineClassObject(const plat::Guid& classId, const plat::Guid& interfaceId, void** out);
plat::HResult registerEngineServer();
plat::HResult unregisterEngineServer();
