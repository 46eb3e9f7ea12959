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

// A path that isn't empty makes them the parameters of a drill-down. Each value has its own form: version, id, type,
// size and bytes.
inline Bytes oldParameters(const std::vector<Bytes>& values = {}, const std::vector<int>& path = {})
{
    Bytes groups = Bytes().u16(path.size()).u32(0);
    for (int number : path)
        groups.u32(number);
    Bytes bytes = Bytes().u16(0).u32(1).u16(path.empty() ? 0x500 : 0x650, 1, path.empty());
    if (!path.empty())
        bytes.u32(1).u16(0x650, path.size()).u32(0, 1).u16(0, 1, 1, 0, 0).add(groups);
    bytes.u16(values.size());
    for (const Bytes& value : values)
        bytes.u16(0).u32(1).add(value);
    return path.empty() ? bytes : bytes.add(groups);
}

// The content of a stream "DataSource%d".
struct OldDataSource {
    std::vector<OldColumn> columns;
    int recordSize;
    int recordCount;
    int memoCount = 0;
    Bytes parameters = oldParameters();
    bool isComplete = true;
    int stream = 1; // the number of its "SavedRecordsStream" and "MemoValuesStream"
    int attachedCount = 0; // it has the first data sources of the first subreport

    Bytes write() const
    {
        Bytes bytes = Bytes().u16(0).u32(1).u16(0x501).add(parameters).u16(attachedCount);
        for (int i = 0; i < attachedCount; ++i)
            bytes.u32(1).u16(i);
        bytes.u16(0x502, 0x500).u32(0).zeros(30).u32(2450000, 3600).u16(columns.size());
        int bit = 0;
        for (auto [field, offset] : columns)
            bytes.u16(0).u32(3).u16(0x500, 0).u32(0).u16(field, 0x500, offset, bit++, 0x500);
        bytes.u16(0, 0, 0, 1, 1, 0, 0); // no formulas, selections, special fields and summaries
        bytes.u16(1, 0).u32(1).u16(0x500, 0x500, 0).u32(0).u16(0).u32(0, 0).u16(0, 1, 2, 1); // a group by field 0
        bytes.name(u"").u16(0, 1).name(u"").u16(1, 1, 0);
        bytes.u16(1, 1, 1, 1, 0, 0, 0).u32(0).u16(0);
        bytes.u16(1).u32(1).u16(0x500, recordSize, 0, memoCount, 0).u32(recordCount).u16(1, 0, 0, 1, isComplete, 0, 0);
        return asMainArchive(bytes.u32(stream, memoCount > 0 ? stream : 0, 0, 0, 0).u16(0));
    }
};

// The same for a drill-down into a group of the data source without parameter values.
inline Bytes oldDrillDown(const std::vector<int>& path)
{
    return asMainArchive(
        Bytes().u16(0).u32(2).u16(0x501).add(oldParameters({}, path)).u16(0, 0x500).add(oldParameters()));
}

// The list in the report's archive, from schema 0x501 on. The streams of the data sources are numbered from 1.
inline Bytes oldDataSourceList(int count = 1)
{
    Bytes list = Bytes().u16(count);
    for (int number = 1; number <= count; ++number)
        list.u16(0x500).u32(number, 0, number, 0, 0, 0);
    return list;
}

// The content of "ReportParametersStream", whose number is 0.
inline Bytes oldReportParameters(const std::vector<Bytes>& entries = {oldParameters()})
{
    Bytes bytes = Bytes().u16(entries.size());
    for (const Bytes& parameters : entries)
        bytes.u16(0).u32(1).u16(0x500, 7, 1, 1).add(parameters);
    return asMainArchive(bytes);
}

// Three saved rows of a table with a name, an amount and a memo.
struct OldSampleData {
    // A record has its presence bits, the name, the amount, the place of the memo, and its own number.
    static std::vector<Bytes> makeRows(std::size_t amountOffset = 7)
    {
        auto row = [&](int bits, const char* name, double amount, int memo, int number) {
            return Bytes().u8(bits).add(narrow(name, amountOffset - 1)).f64(amount * 100).u32(memo, number);
        };
        return {row(3, "Ann", 2, 0, 0), row(7, "B\366b", 1.5, 0, 1), row(6, "", 7, 14, 2)};
    }
    static Bytes makeBatches(std::size_t amountOffset = 7)
    {
        auto entry = [](int offset, int length) { return Bytes().u16(0, 0).u32(offset, length); };
        const std::vector<Bytes> rows = makeRows(amountOffset);
        return oldBatch(2, {rows[0], rows[1]})
            .add(oldBatch(3, {entry(0, 0), entry(0, 10), entry(14, 2)}))
            .add(oldBatch(2, {rows[2]}));
    }
    static OldDataSource makeSource() { return {{{0, 1}, {1, 7}, {2, 15}}, 23, 3, 1}; }

    // Writes the streams of version 5, and returns their list.
    Bytes store(KTDoc& document) const
    {
        putStream(document, 1, u"DataSource0", source);
        putStream(document, 2, u"DataSource1", drillDown);
        putStream(document, 1, u"SavedRecordsStream", imploded(batches));
        putStream(document, 1, u"MemoValuesStream", imploded(memos));
        putStream(document, 0, u"ReportParametersStream", parameters);
        return oldDataSourceList(drillDown.empty() ? 1 : 2);
    }

    Bytes source = makeSource().write();
    Bytes drillDown = {};
    Bytes parameters = oldReportParameters();
    Bytes batches = makeBatches();
    Bytes memos = Bytes().u32(10).add(narrow("long note")).u32(2).add(narrow("x"));
};

// The first byte of a fuzz input is an index into this list. The next index stands for the data of version 4.
inline constexpr std::array oldSampleStreams {&OldSampleData::source, &OldSampleData::drillDown,
    &OldSampleData::parameters, &OldSampleData::batches, &OldSampleData::memos};
