#pragma once

#include "ktlib/base/KTString.h"
#include "reportdef/containers/Forward.h"

class TLVDescriptor;
namespace plat {
struct IStorage;
}

// These convert a report from before version 5 into a document that has no contents yet. The file is only read.
KTCode convertOldReportFile(RDReportDocument&, const KTString& path, bool discardSavedData);
// The storage holds the embedded objects. A plain file has none.
KTCode convertOldReportContents(RDReportDocument&, TLVDescriptor&, plat::IStorage*, bool discardSavedData);
