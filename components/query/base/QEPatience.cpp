#include "query/base/QEPatience.h"

#include <condition_variable>
#include <system_error>

static constinit thread_local const QEPatience* innermostPatience = nullptr;

QEPatience::QEPatience(const void* object, bool (*isCancelled)(const void*))
    : m_object(object)
    , m_isCancelled(isCancelled)
    , m_outer(std::exchange(innermostPatience, this))
{
}

QEPatience::~QEPatience() { innermostPatience = m_outer; }

const QEPatience* QEPatience::getInnermost() { return innermostPatience; }

bool QEPatience::hasEnded(const QEPatience* innermost)
{
    for (const QEPatience* each = innermost; each; each = each->m_outer) {
        if (each->m_isCancelled(each->m_object))
            return true;
    }
    return false;
}

std::jthread QEPatience::watch(std::function<void()> stop)
{
    auto wait = [stop = std::move(stop), innermost = innermostPatience](const std::stop_token& end) {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any wakeUp;
        while (!end.stop_requested()) {
            if (hasEnded(innermost))
                stop();
            wakeUp.wait_for(lock, end, std::chrono::milliseconds(1), [] { return false; });
        }
    };
    try {
        return innermostPatience ? std::jthread(std::move(wait)) : std::jthread();
    } catch (const std::system_error&) { // The system has no thread left.
        return {};
    }
}
