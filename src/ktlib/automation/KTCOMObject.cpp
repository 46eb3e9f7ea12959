#include "ktlib/automation/KTCOMObject.h"

const KTRuntimeClass KTCOMObject::runtimeClass {
    "KTCOMObject", sizeof(KTCOMObject), KTRuntimeClass::notArchived, &KTObject::runtimeClass, nullptr};

KTCOMObject::KTCOMObject(KTDoc* document)
    : m_document(document)
{
}
