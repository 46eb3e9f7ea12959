#include "platform/threads/WorkerThread.h"

using namespace plat;

TEST(Event, lowestReadyIndexWins)
{
    Event quit, work;
    EXPECT_EQ(waitAny({&quit, &work}, Milliseconds(1)), std::nullopt);
    work.set();
    EXPECT_EQ(waitAny({&quit, &work}), 1u);
    quit.set();
    EXPECT_EQ(waitAny({&quit, &work}), 0u);
    quit.reset();
    EXPECT_EQ(waitAny({&quit, &work}), 1u); // still set: it is reset by hand
}

TEST(Event, automaticOneWakesOneThread)
{
    Event turn(Event::Reset::automatic);
    Event allWaiting;
    std::atomic<int> waiting = 0;
    std::atomic<int> woken = 0;
    std::vector<std::unique_ptr<WorkerThread>> threads;
    for (int i = 0; i < 4; ++i) {
        threads.push_back(WorkerThread::start([&] {
            if (++waiting == 4)
                allWaiting.set();
            turn.wait();
            return ++woken;
        }));
    }
    allWaiting.wait();
    for (int i = 1; i <= 4; ++i) {
        turn.set();
        while (woken < i)
            std::this_thread::yield();
        EXPECT_FALSE(turn.isSet());
        EXPECT_EQ(woken, i);
    }
}

TEST(WorkerThread, tellsHowItEnded)
{
    Event never;
    auto fine = WorkerThread::start([] { return 7; });
    auto thrown = WorkerThread::start([]() -> int { throw std::runtime_error("lost"); });
    EXPECT_EQ(waitAny({&never, &fine->ended()}), 1u);
    thrown->ended().wait();
    EXPECT_EQ(fine->exitCode(), 7);
    EXPECT_EQ(thrown->exitCode(), 1);
}
