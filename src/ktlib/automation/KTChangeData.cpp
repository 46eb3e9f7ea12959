#include "ktlib/automation/KTChangeData.h"

const KTRuntimeClass KTChangeData::runtimeClass {
    "KTChangeData", sizeof(KTChangeData), KTRuntimeClass::notArchived, &KTDualObject::runtimeClass, nullptr};
