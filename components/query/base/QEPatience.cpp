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
    if (!innermostPatience)
        return {};
    // Made here, since a thread that lacks memory ends the process.
    auto wakeUp = std::make_shared<std::condition_variable_any>();
    auto wait = [stop = std::move(stop), innermost = innermostPatience, wakeUp](const std::stop_token& end) {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        while (!end.stop_requested()) {
            if (hasEnded(innermost))
                stop();
            wakeUp->wait_for(lock, end, std::chrono::milliseconds(1), [] { return false; });
        }
    };
    try {
        return std::jthread(std::move(wait));
    } catch (const std::system_error&) { // The system has no thread left.
        return {};
    }
}
