#include "reportdef/report/RDRecordFields.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

KTCode refuseToLoad(KTRecordArchive&, void*) { return KTRStoreError(codes::notSupported); }
