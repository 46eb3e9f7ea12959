/*
 * Runs a function on its own thread. The exit code is written before the end is signalled, so a
 * waiter reads the final one.
 */
#include "platform/threads/WorkerThread.h"

#include <system_error>

namespace plat {

std::unique_ptr<WorkerThread> WorkerThread::start(std::function<int()> entry)
{
    std::unique_ptr<WorkerThread> worker(new WorkerThread);
    // The reference is to the heap object, which returning the pointer does not move.
    auto run = [&worker = *worker, entry = std::move(entry)] {
        try {
            worker.m_exitCode = entry();
        } catch (...) {
            worker.m_exitCode = 1;
        }
        worker.m_ended.set();
    };
    try {
        worker->m_thread = std::thread(std::move(run));
    } catch (const std::system_error&) {
        return nullptr;
    }
    return worker;
}

WorkerThread::~WorkerThread()
{
    if (m_thread.joinable())
        m_thread.join();
}

} // namespace plat
