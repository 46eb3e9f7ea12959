#pragma once

#include "ktlib/base/KTCode.h"
#include "platform/com/Bstr.h"
#include "platform/com/Guid.h"
#include "platform/com/Result.h"

// How the engine's failures reach a host: as a result of their own number, with a text in the thread's error
// information for the interface whose member failed.

// Returns 0x80040000 combined with the code + 0x200.
plat::HResult setComErrorInfo(const plat::Guid& interfaceId, KTCode code, std::u16string_view text);
// The text comes from the code's error chain. "Memory full" and "not implemented" have results of their own.
plat::HResult setComErrorFromEngineCode(const plat::Guid& interfaceId, KTCode code);
// The text is a message of the string table; its inserts stay empty.
plat::HResult setComErrorFromMessageId(const plat::Guid& interfaceId, KTCode id);

// Implements the module's entry point DLLGetDocumentation: returns a text of the string table, null for an unknown id.
plat::HResult getDocumentation(KTCode textId, plat::Bstr* out);
