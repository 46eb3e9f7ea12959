#pragma once

// All that a host needs to use the report engine:
//
//   mobelux::Module engine;
//   auto application = engine.create<IApplication>(classes::Application);
//   plat::Ref<IReport> report;
//   if (failed(application->OpenReport(u"sales.rpt", {}, report)))
//       tellUser(engine.takeErrorText());

#include "Module.h"
#include "Utf8.h"
#include "interfaces/All.h"
#include "lumo/ChangeEvents.h"
#include "platform/com/Connections.h"
#include "platform/com/Enumerator.h"
#include "platform/com/Persistence.h"
#include "platform/com/SafeArray.h"
#include "platform/com/TypeInfo.h"
#include "platform/system/UserInterface.h"
