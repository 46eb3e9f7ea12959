#include "platform/threads/ServerThread.h"

using namespace plat;

static std::shared_ptr<TaskQueue> queueOf(ServerThread& server)
{
    std::shared_ptr<TaskQueue> queue;
    EXPECT_TRUE(server.call([&] { queue = TaskQueue::ofThisThread(); }));
    return queue;
}

TEST(ServerThread, runsInOrderOfArrivalAndAtOnceOnItself)
{
    auto server = ServerThread::start();
    auto queue = queueOf(*server);
    Event go;
    std::string order;
    queue->post([&] { go.wait(); });
    queue->post([&] {
        order += 'a';
        EXPECT_TRUE(server->isCurrent());
        EXPECT_TRUE(server->call([&] { order += 'b'; })); // not behind the others
        order += 'c';
    });
    queue->post([&] { order += 'd'; });
    go.set();
    EXPECT_FALSE(server->isCurrent());
    EXPECT_TRUE(server->call([&] { order += 'e'; }));
    EXPECT_EQ(order, "abcde");
}

// A library calls back while its caller waits, and that callback needs the library again.
TEST(ServerThread, callbacksToTheWaitingCallerGoThrough)
{
    auto server = ServerThread::start();
    auto caller = TaskQueue::ofThisThread();
    const auto callerThread = currentThreadId();
    int depth = 0;
    EXPECT_TRUE(server->call([&] {
        EXPECT_TRUE(caller->call([&] {
            EXPECT_EQ(currentThreadId(), callerThread);
            EXPECT_TRUE(server->call([&] { depth = 3; }));
        }));
    }));
    EXPECT_EQ(depth, 3);
}

TEST(ServerThread, exceptionsReachTheCaller)
{
    auto server = ServerThread::start();
    EXPECT_THROW(server->call([] { throw std::out_of_range("no such page"); }), std::out_of_range);
    EXPECT_TRUE(server->call([] {}));
}

TEST(ServerThread, stoppingLetsEveryCallerGo)
{
    auto server = ServerThread::start();
    auto queue = queueOf(*server);
    Event isBusy, go;
    queue->post([&] {
        isBusy.set();
        go.wait();
    });
    isBusy.wait();

    std::atomic<int> dropped = 0;
    std::vector<std::unique_ptr<WorkerThread>> callers;
    for (int i = 0; i < 3; ++i) {
        callers.push_back(WorkerThread::start([&] {
            dropped += !queue->call([] { ADD_FAILURE() << "ran after the stop"; });
            return 0;
        }));
    }
    // Runs while the stop waits for the thread.
    TaskQueue::ofThisThread()->post([&] { go.set(); });
    server.reset();
    callers.clear();
    EXPECT_EQ(dropped, 3);
    EXPECT_FALSE(queue->call([] {})); // and nobody waits for what comes too late
}

TEST(TaskQueue, waitingThreadGoesOnWithItsTasksAndWithTheHost)
{
    static std::atomic<int> hostEvents;
    hostEvents = 2;
    setHostPump([]() noexcept { return hostEvents > 0 && hostEvents-- > 0; });

    Event done;
    auto queue = TaskQueue::ofThisThread();
    auto worker = WorkerThread::start([&] {
        queue->post([] { throw 1; }); // nobody's concern
        queue->post([&] { done.set(); });
        return 0;
    });
    EXPECT_TRUE(waitDispatching(done));
    EXPECT_EQ(hostEvents, 0);
    EXPECT_FALSE(pumpOne());
    done.reset();
    EXPECT_FALSE(waitDispatching(done, Milliseconds(30)));
    setHostPump(nullptr);
}
