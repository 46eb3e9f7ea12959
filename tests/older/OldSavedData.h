#pragma once

#include "ktlib/archive/KTMainArchive.h"
#include "ktlib/documents/KTDoc.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "older/Tagged.h"
#include "platform/files/Access.h"

// Writes the saved data of versions 5 and 6.

inline void putStream(KTDoc& document, std::uint32_t number, const KTString& name, std::span<const std::byte> bytes)
{
    using namespace plat::access;
    auto stream = document.openStream(number, create | readWrite | exclusive, name);
    ASSERT_TRUE(stream);
    EXPECT_EQ(stream->write(bytes.data(), bytes.size()), success);
    EXPECT_EQ(stream->close(), success);
}

// The image of a batch whose records have their full size. The ids are 2 for rows, 3 for memos and 5 for formulas.
inline Bytes oldBatch(int id, const std::vector<Bytes>& records)
{
    Bytes image = Bytes().u16(id).u32(records.size(), records.front().size(), 1000, 0).zeros(2 * records.size());
    for (const Bytes& record : records)
        image.add(record);
    return image;
}

inline Bytes asMainArchive(const Bytes& content)
{
    KTMemFile file;
    KTMainArchive archive(file, KTArchive::Mode::store);
    EXPECT_EQ(archive.storeBlock(content.data(), content.size()), success);
    EXPECT_EQ(archive.close(), success);
    return Bytes().add(file.getContent());
}

struct OldColumn {
    int field; // its position among the report's database fields
    int offset;
};

// The parameters of the stream's own document. Each value has its own form: version, id, type, size and bytes.
inline Bytes oldParameters(const std::vector<Bytes>& values = {})
{
    Bytes bytes = Bytes().u16(0).u32(1).u16(0x500, 1, 1, values.size());
    for (const Bytes& value : values)
        bytes.u16(0).u32(1).add(value);
    return bytes;
}

// The content of "DataSource0". Its rows are in "SavedRecordsStream" and its memos in "MemoValuesStream", both
// number 1.
inline Bytes oldDataSource(const std::vector<OldColumn>& columns, int recordSize, int recordCount, int memoCount = 0,
    const Bytes& parameters = oldParameters(), bool isComplete = true)
{
    Bytes bytes = Bytes().u16(0).u32(1).u16(0x501).add(parameters).u16(0, 0x502, 0x500).u32(0).zeros(30);
    bytes.u32(2450000, 3600).u16(columns.size());
    int bit = 0;
    for (auto [field, offset] : columns)
        bytes.u16(0).u32(3).u16(0x500, 0).u32(0).u16(field, 0x500, offset, bit++, 0x500);
    bytes.u16(0, 0, 0, 1, 1, 0, 0); // no formulas, selections, special fields and summaries
    bytes.u16(1, 0).u32(1).u16(0x500, 0x500, 0).u32(0).u16(0).u32(0, 0).u16(0, 1, 2, 1); // a group by the first field
    KTMemFile emptyText;
    KTArchive archive(emptyText, KTArchive::Mode::store);
    EXPECT_EQ(archive.store(KTString()), success);
    EXPECT_EQ(archive.flush(), success);
    bytes.add(emptyText.getContent()).u16(0, 1).add(emptyText.getContent()).u16(1, 1, 0);
    bytes.u16(1, 1, 1, 1, 0, 0, 0).u32(0).u16(0);
    bytes.u16(1).u32(1).u16(0x500, recordSize, 0, memoCount, 0).u32(recordCount).u16(1, 0, 0, 1, isComplete, 0, 0);
    return asMainArchive(bytes.u32(1, memoCount > 0, 0, 0, 0).u16(0));
}

// The list in the report's archive, from schema 0x501 on: one data source, whose stream has the number 1.
inline Bytes oldDataSourceList() { return Bytes().u16(1, 0x500).u32(1, 0, 1, 0, 0, 0); }

// The content of "ReportParametersStream", whose number is 0.
inline Bytes oldReportParameters(const Bytes& parameters = oldParameters())
{
    return asMainArchive(Bytes().u16(1, 0).u32(1).u16(0x500, 7, 1, 1).add(parameters));
}
