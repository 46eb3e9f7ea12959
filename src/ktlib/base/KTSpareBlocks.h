#pragma once

// Memory for large blocks of one size that a thread needs again for each report. It keeps a few free ones, since the C
// library merges and divides its free memory for each such request.
template <std::size_t size, std::size_t mostFree>
class KTSpareBlocks {
public:
    static std::byte* take()
    {
        if (!isOver && spare.count > 0)
            return spare.blocks[--spare.count];
        return static_cast<std::byte*>(::operator new(size));
    }

    struct GiveBack {
        void operator()(std::byte* block) const noexcept
        {
            if (!isOver && spare.count < mostFree)
                spare.blocks[spare.count++] = block;
            else
                ::operator delete(block);
        }
    };
    using Owner = std::unique_ptr<std::byte[], GiveBack>;

private:
    struct Spare {
        ~Spare()
        {
            isOver = true;
            for (std::size_t i = 0; i < count; ++i)
                ::operator delete(blocks[i]);
        }
        std::array<std::byte*, mostFree> blocks {};
        std::size_t count = 0;
    };
    // The spare blocks are freed, but the ending thread may still use others.
    static inline thread_local constinit bool isOver = false;
    static inline thread_local Spare spare;
};
