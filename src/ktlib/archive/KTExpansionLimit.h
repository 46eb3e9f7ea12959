#pragma once

// While it exists, all parts of files that this thread expands may have no more bytes than one alone, which is
// getLargestExpansion(). A report keeps what it expands when it is opened, and a small one can have any number of
// parts, or use one any number of times.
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
