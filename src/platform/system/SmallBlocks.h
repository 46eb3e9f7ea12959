#pragma once

#include <pthread.h>

#include <algorithm>
#include <array>
#include <atomic>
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
        void* const block = takeAtOnce(size);
        return block ? block : takeSlowly(size);
    }
    // The two halves of it. The first one calls no function, and finds the blocks of most threads.
    static void* takeAtOnce(std::size_t size) { return takeFrom(findAtOnce(), size); }
    static void* takeSlowly(std::size_t size) { return takeFrom(spare, size); }
    static constexpr std::size_t roundUp(std::size_t size)
    {
        return size <= smallSize ? std::max(2 * smallStep, roundUpTo<smallStep>(size + overhead)) - overhead
                                 : roundUpTo<largeStep>(size + overhead) - overhead;
    }

    // For small sizes, roundUp returns how large the C library makes a block.
    static constexpr bool isSmall(std::size_t size) { return size <= smallSize; }

    // Takes over a block of that size, or frees it.
    static void giveBack(void* memory, std::size_t size)
    {
        if (!addTo(findAtOnce(), memory, size)) [[unlikely]]
            giveBackSlowly(memory, size);
    }

private:
    // The C library adds the overhead to each block, and rounds the sum up to the small step.
    static constexpr std::size_t overhead = 8;
    static constexpr std::size_t smallStep = 16;
    static constexpr std::size_t largeStep = 256;
    static constexpr std::size_t smallSize = 512 - overhead;
    static constexpr std::size_t largeSize = 4608 - overhead; // a page of SQLite
    static constexpr std::size_t smallKinds = (smallSize + overhead) / smallStep;
    static constexpr std::size_t kindCount = smallKinds + (largeSize - smallSize) / largeStep + 1;

    template <std::size_t step>
    static constexpr std::size_t roundUpTo(std::size_t size)
    {
        return (size + step - 1) / step * step;
    }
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
            const void* const thread = getThread();
            if (Place& place = placeOf(thread); place.thread.load(std::memory_order_relaxed) == thread)
                place.thread.store(nullptr, std::memory_order_release);
            for (List& list : lists) {
                while (list.first)
                    free(std::exchange(list.first, list.first->next));
            }
        }
        std::array<List, kindCount> lists;
    };

    static void* takeFrom(Spare* own, std::size_t size)
    {
        const std::size_t kind = kindOf(roundUp(size));
        if (kind >= kindCount || !own || !own->lists[kind].first) [[unlikely]]
            return nullptr;
        List& list = own->lists[kind];
        ++list.room;
        Block* const block = std::exchange(list.first, list.first->next);
        __builtin_prefetch(list.first); // The next call reads it.
        return block;
    }
    static bool addTo(Spare* own, void* memory, std::size_t size)
    {
        const std::size_t kind = kindOf(size);
        if (kind >= kindCount || !own || own->lists[kind].room == 0) [[unlikely]]
            return false;
        List& list = own->lists[kind];
        --list.room;
        list.first = new (memory) Block {list.first};
        return true;
    }

    // For the first block of a thread, one for which there is no room, and threads without a place.
    [[gnu::noinline]] static void giveBackSlowly(void* memory, [[maybe_unused]] std::size_t size)
    {
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // which look for uses of freed memory
        static thread_local constinit bool isStarted = false;
        if (!std::exchange(isStarted, true)) {
            static thread_local Spare own;
            spare = &own;
        }
        Spare* const own = spare;
        if (own)
            takePlace(*own);
        if (addTo(own, memory, size))
            return;
#endif
        free(memory);
    }

    static inline thread_local constinit Spare* spare = nullptr;

    // Hosts load the library late, and then each access to a variable of the thread is a call. So most threads also
    // have a place in a table, by their address. Only the thread that it names reads or changes the rest of a place.
    struct Place {
        std::atomic<const void*> thread = nullptr;
        Spare* spare = nullptr;
    };
    static constexpr std::size_t placeCount = 64;
    static inline constinit std::array<Place, placeCount> places {};

    static const void* getThread()
    {
#if defined(__GNUC__) && !defined(__clang__)
        return __builtin_thread_pointer();
#else
        return nullptr;
#endif
    }
    static Place& placeOf(const void* thread)
    {
        constexpr std::size_t pageSize = 4096; // Threads lie whole stacks and one page apart.
        return places[reinterpret_cast<std::uintptr_t>(thread) / pageSize % placeCount];
    }
    static Spare* findAtOnce() // null for a thread without a place
    {
        const void* const thread = getThread();
        const Place& place = placeOf(thread);
        return place.thread.load(std::memory_order_relaxed) == thread ? place.spare : nullptr;
    }
    static void takePlace(Spare& own) // if it is free
    {
        const void* const thread = getThread();
        const void* nobody = nullptr;
        Place& place = placeOf(thread);
        if (thread && forgetsThreads && !place.thread.load(std::memory_order_relaxed)
            && place.thread.compare_exchange_strong(nobody, thread, std::memory_order_acquire))
            place.spare = &own;
    }
    // In a forked process, the other threads are gone, and new ones can get their addresses.
    static inline const bool forgetsThreads = pthread_atfork(nullptr, nullptr, [] {
        for (Place& place : places)
            place.thread.store(nullptr, std::memory_order_relaxed);
    }) == 0;
};

} // namespace plat
