#include "platform/system/SmallBlocks.h"

#include <gtest/gtest.h>

#include <barrier>
#include <thread>

namespace {

std::size_t freed = 0;

void countAndFree(void* block)
{
    ++freed;
    std::free(block);
}

using Blocks = plat::SmallBlocks<countAndFree>;

} // namespace

TEST(SmallBlocks, serveOnlyWhatFitsAndEndWithTheirThread)
{
    constexpr std::size_t largest = 6000;
    std::size_t taken = 0;
    std::thread([&] {
        for (std::size_t size = 1; size <= largest; ++size) {
            Blocks::giveBack(std::malloc(size), size);
            for (std::size_t wanted = size + 1; wanted <= size + 600; ++wanted)
                ASSERT_EQ(Blocks::take(wanted), nullptr) << wanted << " from " << size;
            if (void* block = Blocks::take(size)) {
                ++taken;
                std::free(block);
            }
        }
        for (int i = 0; i < 10'000; ++i)
            Blocks::giveBack(std::malloc(64), 64);
    }).join();
    EXPECT_EQ(freed + taken, largest + 10'000);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // under which no block is kept
TEST(SmallBlocks, serveTheNextRequestOfTheSameSize)
{
    std::thread([] {
        constexpr std::size_t largest = 4600;
        for (std::size_t size = 1; size <= largest; ++size) {
            void* block = std::malloc(Blocks::roundUp(size));
            Blocks::giveBack(block, Blocks::roundUp(size));
            ASSERT_EQ(Blocks::take(size), block) << size;
            std::free(block);
        }
    }).join();
}

TEST(SmallBlocks, stayWithTheirThreadHoweverManyThereAre)
{
    constexpr std::size_t size = Blocks::roundUp(64), threadCount = 100;
    std::barrier allHaveGiven(threadCount);
    std::atomic<std::size_t> ownCount = 0;
    {
        std::vector<std::jthread> threads;
        for (std::size_t i = 0; i < threadCount; ++i) {
            threads.emplace_back([&] {
                void* const block = std::malloc(size);
                Blocks::giveBack(block, size);
                allHaveGiven.arrive_and_wait();
                void* const taken = Blocks::take(size);
                ownCount += taken == block;
                allHaveGiven.arrive_and_wait();
                std::free(taken);
            });
        }
    }
    EXPECT_EQ(ownCount, threadCount);
}
#endif
