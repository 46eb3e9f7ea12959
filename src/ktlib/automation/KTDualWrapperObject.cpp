/*
 * Pairs a plain pointer to the document's automation object with a counted reference.
 */
#include "ktlib/automation/KTDualWrapperObject.h"

KTDualWrapperObject::KTDualWrapperObject(KTCOMObject* documentProxy)
    : m_documentProxy(documentProxy)
    , m_documentReference(documentProxy ? documentProxy->getIdentity() : nullptr)
{
}
