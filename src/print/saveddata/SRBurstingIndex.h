#pragma once

#include "print/records/DSFieldLayout.h"
#include "print/records/DSReportStreamPool.h"
#include "print/records/SRTempStorage.h"

// The values of one field, apart from the rows, so that a selection on that field can rule rows out without expanding
// them. It consists of a list of values, and the number of its value for each row. To keep its memory bounded, the list
// may hold a value more than once.
class SRBurstingIndex {
public:
    SRBurstingIndex(const DSFieldPlace*, const std::shared_ptr<SRTempStorage>&); // null for one that is to be loaded

    const SRFieldDescriptor& getColumn() const { return m_column; }
    std::uint32_t getRecordCount() const { return m_recordCount; }

    KTCode addValue(const void* value); // that of the next row
    void finish() { m_numberOfValue = {}; }

    // Returns for each row whether its value passes. The test gets the bytes of a value, which are empty for a null.
    KTResult<std::vector<bool>> testRows(const std::function<bool(std::span<const std::byte>)>&);

    KTCode store(KTRecordArchive&, DSReportStreamPool&);
    KTCode load(KTRecordArchive&, DSReportStreamPool&);

private:
    // Its content is either in the temporary storage or, until it is needed, in the report file.
    struct Stream {
        KTCode expand();
        KTResult<SRStreamInfo> store(DSReportStreamPool&, const KTString& name);

        SRTempStream content;
        std::shared_ptr<SRStoredRange> stored = {};
    };
    struct Stored;

    SRFieldDescriptor m_column;
    Stream m_values; // each after its length (u32)
    Stream m_rows; // u32
    std::uint32_t m_recordCount = 0;
    std::uint32_t m_valueCount = 0;
    std::unordered_map<std::string, std::uint32_t> m_numberOfValue; // the recent ones, while it is built
    std::string m_key;
};
