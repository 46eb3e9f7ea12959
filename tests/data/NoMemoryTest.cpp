#include "data/ServerShop.h"

#include <cstdlib>
#include <new>

#pragma GCC diagnostic ignored "-Wmismatched-new-delete"

static thread_local int requestsLeft = INT_MAX; // until one is refused

[[gnu::noinline]] void* operator new(std::size_t size)
{
    const bool isRefused = requestsLeft != INT_MAX && requestsLeft-- == 0;
    void* memory = isRefused ? nullptr : std::malloc(std::max<std::size_t>(size, 1));
    if (!memory)
        throw std::bad_alloc();
    return memory;
}

[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

TEST(NoMemory, leavesNoTableThatCouldNotBeAdded)
{
    const ShopFile file;
    DataReport report;
    report.addShop(file.getConnectionText());
    const std::size_t before = report.database.getNTables();
    int point = 0;
    for (bool isAdded = false; !isAdded; ++point) {
        requestsLeft = point;
        try {
            isAdded = report.database.addTable({}, file.getConnectionText(), {.location = u"orders"}).succeeded();
        } catch (const std::bad_alloc&) {
        }
        requestsLeft = INT_MAX;
        ASSERT_EQ(report.database.getNTables(), before + isAdded) << point;
    }
    EXPECT_GT(point, 100);
}
