#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <new>
#include <utility>

namespace plat {

// Memory for small blocks that a thread frees by the hundred and needs again for the next report. The C library keeps
// seven free blocks of a size at hand, merges and divides the others, and does so for all of them when a block of 1 KiB
// is asked for.
//
// `free` gives a block back for good. Callers that free in different ways have lists of their own.
template <void (*free)(void*)>
class SmallBlocks {
public:
    // Returns a spare block of at least that size, or null. Then make one of the size that roundUp returns.
    static void* take(std::size_t size)
    {
        const std::size_t kind = kindOf(roundUp(size));
        Spare* const own = spare; // Each access to it is a call.
        if (kind >= kindCount || !own || !own->lists[kind].first)
            return nullptr;
        List& list = own->lists[kind];
        ++list.room;
        Block* const block = std::exchange(list.first, list.first->next);
        __builtin_prefetch(list.first); // The next call reads it.
        return block;
    }
    static constexpr std::size_t roundUp(std::size_t size)
    {
        const std::size_t step = size <= smallSize ? smallStep : largeStep;
        return std::max(leastSize, (size + overhead + step - 1) / step * step - overhead);
    }

    // For small sizes, roundUp returns how large the C library makes a block.
    static constexpr bool isSmall(std::size_t size) { return size <= smallSize; }

    // Takes over a block of that size, or frees it.
    static void giveBack(void* memory, std::size_t size)
    {
        const std::size_t kind = kindOf(size);
        Spare* const own = spare;
        if (kind < kindCount && own && own->lists[kind].room > 0) [[likely]] {
            List& list = own->lists[kind];
            --list.room;
            list.first = new (memory) Block {list.first};
        } else {
            giveFirstBack(memory, size);
        }
    }

private:
    // The C library adds the overhead to each block, and rounds the sum up to the small step.
    static constexpr std::size_t overhead = 8;
    static constexpr std::size_t smallStep = 16;
    static constexpr std::size_t largeStep = 256;
    static constexpr std::size_t leastSize = 2 * smallStep - overhead;
    static constexpr std::size_t smallSize = 512 - overhead;
    static constexpr std::size_t largeSize = 4608 - overhead; // a page of SQLite
    static constexpr std::size_t smallKinds = (smallSize + overhead) / smallStep;
    static constexpr std::size_t kindCount = smallKinds + (largeSize - smallSize) / largeStep + 1;

    // By the largest size that such a block is sure to have.
    static constexpr std::size_t kindOf(std::size_t size)
    {
        return size <= smallSize ? (size + overhead) / smallStep : smallKinds + (size - smallSize) / largeStep;
    }
    static constexpr std::size_t mostOf(std::size_t kind)
    {
        constexpr std::size_t mostBytes = 1 << 16; // of a small size
        return kind <= 1 ? 0 : kind <= smallKinds ? mostBytes / smallStep / kind : 16;
    }

    struct Block {
        Block* next;
    };
    struct List {
        Block* first = nullptr;
        std::size_t room = 0; // for further blocks
    };
    struct Spare {
        Spare()
        {
            for (std::size_t kind = 0; kind < kindCount; ++kind)
                lists[kind].room = mostOf(kind);
        }
        ~Spare()
        {
            spare = nullptr; // but the ending thread may still use other blocks
            for (List& list : lists) {
                while (list.first)
                    free(std::exchange(list.first, list.first->next));
            }
        }
        std::array<List, kindCount> lists;
    };

    // The first block of a thread, or one for which there is no room.
    [[gnu::noinline]] static void giveFirstBack(void* memory, [[maybe_unused]] std::size_t size)
    {
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // which look for uses of freed memory
        static thread_local constinit bool isStarted = false;
        if (!std::exchange(isStarted, true)) {
            static thread_local Spare own;
            spare = &own;
            return giveBack(memory, size);
        }
#endif
        free(memory);
    }

    static inline thread_local constinit Spare* spare = nullptr;
};

} // namespace plat
