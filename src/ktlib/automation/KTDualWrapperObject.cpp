#include "ktlib/automation/KTDualWrapperObject.h"

const KTRuntimeClass KTDualWrapperObject::runtimeClass {"KTDualWrapperObject", sizeof(KTDualWrapperObject),
    KTRuntimeClass::notArchived, &KTDualObject::runtimeClass, nullptr};

KTDualWrapperObject::KTDualWrapperObject(KTCOMObject* documentProxy)
    : m_documentProxy(documentProxy)
    , m_documentReference(documentProxy ? documentProxy->getIdentity() : nullptr)
{
}
