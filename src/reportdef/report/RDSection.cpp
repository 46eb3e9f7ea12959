/*
 * Defines the runtime class of sections, as notArchived and derived from RDNamedObjectWithProxy's.
 */
#include "reportdef/report/RDSection.h"

const KTRuntimeClass RDSection::runtimeClass {
    "RDSection", sizeof(RDSection), KTRuntimeClass::notArchived, &RDNamedObjectWithProxy::runtimeClass, nullptr};
