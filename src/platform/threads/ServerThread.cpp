#include "platform/threads/ServerThread.h"

namespace plat {

std::unique_ptr<ServerThread> ServerThread::start(std::function<void()> begin, std::function<void()> end)
{
    std::unique_ptr<ServerThread> server(new ServerThread);
    Event isReady;
    server->m_thread =
        WorkerThread::start([&server = *server, &isReady, begin = std::move(begin), end = std::move(end)] {
            auto queue = TaskQueue::ofThisThread();
            server.m_queue = queue;
            begin();
            isReady.set();
            while (waitAny({&server.m_quit, &queue->tasksWaiting()}) == 1)
                queue->runOne();
            queue->close();
            end();
            return 0;
        });
    // Without memory, the thread may end before it is ready.
    if (!server->m_thread || waitAny({&isReady, &server->m_thread->ended()}) != 0)
        return nullptr;
    return server;
}

ServerThread::~ServerThread()
{
    assert(!m_thread || !isCurrent());
    m_quit.set();
    try {
        if (m_thread)
            waitDispatching(m_thread->ended()); // Its last call may be waiting for this thread.
    } catch (const std::bad_alloc&) { // This thread never had a queue, so nobody waits for it.
    }
}

} // namespace plat
