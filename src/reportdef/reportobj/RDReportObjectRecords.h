#pragma once

#include "ktlib/base/KTResult.h"
#include "reportdef/Forward.h"

#include <memory>

class KTRecordArchive;

// Objects by the type of their record. The kinds of this folder stand in a table; grids, charts and maps are registered
// by the rooms that have them.
using RDReportObjectMaker = std::unique_ptr<RDReportObject> (*)();
void registerReportObjectMaker(std::uint16_t recordType, RDReportObjectMaker);

// The next object of a section. Nothing is left of one that can't be loaded; a record of no known type is notSupported.
KTResult<std::unique_ptr<RDReportObject>> loadReportObject(KTRecordArchive&, RDSection&);
