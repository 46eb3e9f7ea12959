#include "ktlib/module/KTLocks.h"

#include "ktlib/module/KTModule.h"

#include <algorithm>
#include <cassert>

bool needsLocks()
{
    const KTModule* module = GetModule();
    return !module || module->inThreadSafeMode();
}

std::vector<KTRWLock::Holder>::iterator KTRWLock::findReader(std::thread::id thread)
{
    return std::ranges::find(m_readers, thread, &Holder::thread);
}

void KTRWLock::lockRead()
{
    const auto thread = std::this_thread::get_id();
    std::unique_lock lock(m_lock);
    if (m_writer.count && m_writer.thread == thread) {
        ++m_writer.count;
        return;
    }
    if (auto reader = findReader(thread); reader != m_readers.end()) {
        ++reader->count;
        return;
    }
    m_released.wait(lock, [&] { return !m_writer.count && !m_waitingWriters; });
    m_readers.push_back({thread, 1});
}

bool KTRWLock::lockWrite()
{
    const auto thread = std::this_thread::get_id();
    std::unique_lock lock(m_lock);
    if (m_writer.count && m_writer.thread == thread) {
        ++m_writer.count;
        return true;
    }
    if (findReader(thread) != m_readers.end())
        return false;
    ++m_waitingWriters;
    m_released.wait(lock, [&] { return !m_writer.count && m_readers.empty(); });
    --m_waitingWriters;
    m_writer = {thread, 1};
    return true;
}

void KTRWLock::unlock()
{
    const auto thread = std::this_thread::get_id();
    const std::lock_guard lock(m_lock);
    if (m_writer.count) {
        assert(m_writer.thread == thread);
        if (--m_writer.count)
            return;
    } else {
        auto reader = findReader(thread);
        assert(reader != m_readers.end());
        if (--reader->count)
            return;
        m_readers.erase(reader);
    }
    m_released.notify_all();
}

KTLockType KTRWLock::getThreadLockType() const
{
    const auto thread = std::this_thread::get_id();
    const std::lock_guard lock(m_lock);
    if (m_writer.count && m_writer.thread == thread)
        return KTLockType::write;
    const bool isReader = std::ranges::find(m_readers, thread, &Holder::thread) != m_readers.end();
    return isReader ? KTLockType::read : KTLockType::none;
}
