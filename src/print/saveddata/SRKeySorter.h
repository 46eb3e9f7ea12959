#pragma once

#include "print/records/SRRecord.h"
#include "print/records/SRTempStorage.h"

// Sorts rows by keys of bytes in bounded memory: whenever its buffer is full, the keys are sorted and written to a
// temporary stream as one run, and the runs are merged at the end. Rows with equal keys keep the order of their
// numbers.
class SRKeySorter {
public:
    static constexpr std::size_t defaultRunSize = 4 << 20; // bytes

    explicit SRKeySorter(std::shared_ptr<SRTempStorage> storage, std::size_t runSize = defaultRunSize)
        : m_storage(std::move(storage))
        , m_runSize(runSize)
    {
    }

    KTCode add(std::string_view key, SRRow); // no key may be the beginning of another
    using Visitor = std::function<KTCode(std::string_view key, SRRow)>;
    KTCode finish(const Visitor&); // hands over all rows in order
    KTResult<std::vector<SRRow>> finish();

private:
    struct Entry {
        std::uint32_t offset; // in m_keys
        std::uint32_t length;
    };

    std::string_view getKey(Entry entry) const { return {m_keys.data() + entry.offset, entry.length}; }
    void sortEntries();
    KTCode writeRun();
    KTCode mergeRuns(const Visitor&);

    std::shared_ptr<SRTempStorage> m_storage;
    std::size_t m_runSize;
    std::string m_keys; // each is followed by its row number, highest byte first, which counts as a part of it
    std::vector<Entry> m_entries;
    std::vector<std::unique_ptr<SRTempStream>> m_runs; // each key after its length (u32)
    std::size_t m_count = 0;
};
