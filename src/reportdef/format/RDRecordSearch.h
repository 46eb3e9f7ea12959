#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/base/KTResult.h"

// Returns the type of the next record that is wanted, and skips others. The caller then loads it by its layout.
KTResult<KTRecordType> findNextRecord(KTRecordArchive&, const std::function<bool(KTRecordType)>& isWanted);
