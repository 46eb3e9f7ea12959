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
        if (kind >= kindCount || !spare.first[kind])
            return nullptr;
        --spare.count[kind];
        return std::exchange(spare.first[kind], spare.first[kind]->next);
    }
    static constexpr std::size_t roundUp(std::size_t size)
    {
        const std::size_t step = size <= smallSize ? smallStep : largeStep;
        return (size + step - 1) / step * step;
    }

    // Takes over a block of that size, or frees it.
    static void giveBack(void* memory, std::size_t size)
    {
        const std::size_t kind = kindOf(size);
        if (kind == 0 || kind >= kindCount || spare.count[kind] >= mostOf(kind) || !isOpen())
            return free(memory);
        spare.first[kind] = new (memory) Block {spare.first[kind]};
        ++spare.count[kind];
    }

private:
    static constexpr std::size_t smallStep = 16;
    static constexpr std::size_t smallSize = 512;
    static constexpr std::size_t largeStep = 256;
    static constexpr std::size_t largeSize = 4608; // a page of SQLite
    static constexpr std::size_t smallKinds = smallSize / smallStep;
    static constexpr std::size_t kindCount = smallKinds + (largeSize - smallSize) / largeStep + 1;

    // By the largest size that such a block is sure to have.
    static constexpr std::size_t kindOf(std::size_t size)
    {
        return size < smallSize + largeStep ? std::min(size, smallSize) / smallStep
                                            : smallKinds + (size - smallSize) / largeStep;
    }
    static constexpr std::size_t mostOf(std::size_t kind) { return kind <= smallKinds ? 8192 / smallStep / kind : 16; }

    struct Block {
        Block* next;
    };
    struct Spare {
        std::array<Block*, kindCount> first {};
        std::array<std::uint16_t, kindCount> count {};
        enum : std::uint8_t { unused, open, over } state = unused;
    };
    // The spare blocks of an ending thread are freed, but it may still use others.
    struct End {
        ~End()
        {
            spare.state = Spare::over;
            for (Block*& first : spare.first) {
                while (first)
                    free(std::exchange(first, first->next));
            }
        }
    };

    static bool isOpen()
    {
#ifdef __SANITIZE_ADDRESS__
        return false; // so that uses of freed memory are found
#else
        if (spare.state == Spare::unused) [[unlikely]] {
            static thread_local const End end;
            spare.state = Spare::open;
        }
        return spare.state == Spare::open;
#endif
    }

    static inline thread_local constinit Spare spare;
};

// The base of classes of which a report has hundreds of objects.
class InSmallBlocks {
public:
    static void* operator new(std::size_t size)
    {
        void* block = Blocks::take(size);
        return block ? block : ::operator new(Blocks::roundUp(size));
    }
    static void operator delete(void* object, std::size_t size) { Blocks::giveBack(object, Blocks::roundUp(size)); }

private:
    static void freeForGood(void* block) { ::operator delete(block); }
    using Blocks = SmallBlocks<freeForGood>;
};

} // namespace plat
