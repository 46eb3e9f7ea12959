#pragma once

#include "ktlib/files/KTFileBase.h"
#include "reportdef/containers/Forward.h"

// Loads a report of version 5 from its stream "Contents" into a document that has its storage and nothing else.
// Returns reportIsOlderThanVersion5, without recording it, when the stream holds tagged records.
KTCode loadVersion5Report(RDReportDocument&, KTFileBase& contents, bool discardSavedData);
