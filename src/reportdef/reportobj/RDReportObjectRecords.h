#pragma once

#include "ktlib/archive/KTRecordType.h"
#include "ktlib/base/KTResult.h"
#include "reportdef/Forward.h"

class KTRecordArchive;

// Objects are created by the type of their record. The kinds of this library are listed in a table; grids, charts and
// maps are registered by their own libraries.
using RDReportObjectMaker = std::unique_ptr<RDReportObject> (*)();
void registerReportObjectMaker(RecordType, RDReportObjectMaker);

// Loads the next object of a section. A failed load leaves nothing behind; an unknown record type fails with
// notSupported.
KTResult<std::unique_ptr<RDReportObject>> loadReportObject(KTRecordArchive&, RDSection&);
