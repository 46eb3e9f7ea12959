#pragma once

// While it exists, getLargestExpansion() limits the sum of all parts that this thread decompresses, and not only each
// of them. An opened report keeps its decompressed parts in memory, and a small file can have any number of them.
class KTExpansionLimit {
public:
    KTExpansionLimit();
    ~KTExpansionLimit() { current = m_outer; }
    KTExpansionLimit(const KTExpansionLimit&) = delete;
    KTExpansionLimit& operator=(const KTExpansionLimit&) = delete;

    static void take(std::uint64_t bytes); // Whoever has expanded a part says so.
    static std::uint64_t getRest(std::uint64_t otherwise) { return current ? current->m_left : otherwise; }

private:
    static inline thread_local KTExpansionLimit* current = nullptr;

    std::uint64_t m_left;
    KTExpansionLimit* const m_outer;
};
