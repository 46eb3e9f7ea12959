#pragma once

#include "print/totaller/DSSummaryValueArray.h"

// The distinct values of a field in one group, each with the number of its occurrences.
class DSCountedValueList {
public:
    enum class End { smallest, largest };

    static bool canHold(RDValueType type) { return !isMemoType(type) && !isBinaryType(type); }
    // A list for the Nth largest or smallest forgets the values that can't be that any more. Returns null for a type
    // that it can't hold.
    static std::shared_ptr<DSCountedValueList> create(const DSSummaryInfo&);
    virtual std::shared_ptr<DSCountedValueList> clone() const = 0;
    virtual ~DSCountedValueList() = default;

    // A running total goes back to earlier records, too. It can't with a list that forgets values.
    void keepAllValues() { m_rank.reset(); }

    virtual void add(const void* value) = 0;
    virtual void remove(const void* value) = 0; // one that was added, the latest first
    virtual void merge(const DSCountedValueList&) = 0; // one that was created for the same summary

    // These may rearrange the list. They leave the result unchanged when there is none.
    virtual std::size_t getDistinctCount() = 0;
    void getNth(std::uint32_t n, End, DSSummaryValue&); // repeated values count
    void getNthMostFrequent(std::uint32_t n, DSSummaryValue&); // of equally frequent values the smaller comes first
    void getPercentile(std::uint32_t percent, DSSummaryValue&); // between two values it is their mean

protected:
    struct [[gnu::packed, gnu::aligned(4)]] Entry
    {
        double value; // a number, or what identifies a text
        std::uint32_t count; // 0 when it was removed again
    };

    explicit DSCountedValueList(const DSSummaryInfo&);
    DSCountedValueList(const DSCountedValueList&) = default;

    virtual std::span<const Entry> getSortedEntries() = 0; // ascending
    virtual void getValue(const Entry&, DSSummaryValue&) const = 0;
    bool isWorthTrimming(std::size_t size) const { return m_rank && size > 2 * std::size_t {*m_rank} + 64; }
    std::span<const Entry> getEntriesWithinRank(); // the only ones that a list with a rank still needs

private:
    std::optional<std::uint32_t> m_rank;
    End m_end;
};
