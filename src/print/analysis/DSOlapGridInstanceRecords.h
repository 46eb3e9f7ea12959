#pragma once

#include "ktlib/base/KTResult.h"

class KTRecordArchive;
struct DSOlapGridInstance;

// An instance of an OLAP grid lies among those of charts and maps, as the text of its view and its key.
KTCode storeOlapGridInstance(KTRecordArchive&, const DSOlapGridInstance&);
KTResult<DSOlapGridInstance> loadOlapGridInstance(KTRecordArchive&);
