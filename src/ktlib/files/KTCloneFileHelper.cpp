/*
 * Decides once, at construction, between a buffer of its own and the shared stream, whose lock it
 * then holds until destruction.
 */
#include "ktlib/files/KTCloneFileHelper.h"

KTCloneFileHelper::KTCloneFileHelper(KTFileBase& file, bool cloning)
    : m_shared(file)
{
    if (cloning)
        m_clone.emplace(file);
    else
        m_shared.lock();
}

KTCloneFileHelper::~KTCloneFileHelper()
{
    if (!m_clone)
        m_shared.unlock();
}

KTFileBase& KTCloneFileHelper::getFile() { return m_clone ? *m_clone : m_shared; }
