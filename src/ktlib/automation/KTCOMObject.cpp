/*
 * Stores the document an automation object was made for, without owning it.
 */
#include "ktlib/automation/KTCOMObject.h"

KTCOMObject::KTCOMObject(KTDoc* document)
    : m_document(document)
{
}
