/*
 * Checks that DSDataView writes its order and its filter in the exact bytes of the file format and
 * gets them back. The store helper returns the records of an archive, while the long lists go as
 * streams to the pool. The load helper reads such records into the shared view and lists the rows
 * by position. Both have to use the same pool and the same division into batches, because the
 * records refer to streams by number and to rows by batch.
 */
#include "print/Bytes.h"
#include "print/TestRecords.h"
#include "print/records/DSReportStreamPool.h"
#include "print/saveddata/SRBatchDivision.h"
#include "print/state/DSDataView.h"

namespace {

class DataView : public testing::Test {
protected:
    std::vector<std::byte> store(DSDataView& stored, const SRBatchDivision& division)
    {
        TestArchive archive(report);
        EXPECT_OK(stored.store(archive.toWrite(), pool, division));
        return archive.getContent();
    }
    KTResult<std::vector<std::uint32_t>> load(std::span<const std::byte> bytes, const SRBatchDivision& division)
    {
        TestArchive archive(report, bytes);
        return load(archive.archive, division);
    }
    KTResult<std::vector<std::uint32_t>> load(KTRecordArchive& archive, const SRBatchDivision& division)
    {
        // The calls depend on each other: the view is loaded, then prepared with the same
        // division, and only then asked for positions. If loading fails, isFilterKept keeps its
        // earlier value.
        isFilterKept = TRY(view.load(archive, pool, division));
        TRY(view.prepareForReading(division));
        std::vector<std::uint32_t> rows;
        for (std::uint32_t position = 0; position < view.getRecordCount(division.getRowCount()); ++position)
            rows.push_back(view.mapPosition(position).value().index);
        return rows;
    }

    TestReport report;
    TestStreamDocument document;
    DSReportStreamPool pool {document};
    DSDataView view;
    bool isFilterKept = false;
};

TEST_F(DataView, hasTheRecordsAndStreamsOfTheFileFormat)
{
    // Five rows in batches of three: rows 0 to 2 are batch 0, rows 3 and 4 are batch 1.
    const SRBatchDivision division(5, 3);
    view.setOrder({{4}, {2}, {0}, {3}, {1}});
    view.createFilter(5);
    for (std::uint32_t row : {0, 2, 4})
        view.selectRecord({row});
    view.markFilterComplete();
    const std::vector<std::byte> stored = store(view, division);

    TestStreamDocument otherDocument;
    DSReportStreamPool other(otherDocument);
    // The last three numbers are the selected rows in their order 4, 2, 0. Row 4 is row 1 of batch
    // 1, hence 0x10001 with the batch in the upper half.
    const Bytes entries = Bytes().u16(8).u32(3, 4, 16000, 0).zeros(6).u32(0x10001, 2, 0);
    // One byte for each batch, lowest bit first: rows 0 and 2 give 0b101, and row 4 is the second
    // of its batch, which gives 0b10.
    const Bytes bits = Bytes().u8(0b101, 0b10);
    // The infos come from a second pool that got the same streams in the same sequence. They must
    // also open what store has written to the first pool.
    const SRStreamInfo order = *other.writeRange(u"DataViewSortIndex", 0, entries);
    const SRStreamInfo filter = *other.writeRange(u"DataViewRecordFilter", 0, bits);
    EXPECT_EQ(*pool.openRange(order).take()->expand(), entries);
    EXPECT_EQ(*pool.openRange(filter).take()->expand(), bits);

    auto describe = [&](int filterVersion, int mergedCount) {
        Bytes content = Bytes().u16(2).u32(order.number, 0, order.length).u16(0x800);
        // Ends with the order inside the batch. Of 4, 2, 0, 3, 1 the rows 2, 0, 1 are in batch 0,
        // and the next record has 4 and 3 as 1, 0.
        content.record(94, 0x800, 4, Bytes().u16(0).u32(0).u16(3, 3, 2, 1).u16(2, 0, 1).u16(0));
        content.record(94, 0x800, 4, Bytes().u16(1).u32(3).u16(2, 2, 1, 1).u16(1, 0).u16(0));
        content.u16(0, 1).record(96, filterVersion, 4, Bytes().u32(5, 3, 65536, 65536, 1, 2).u16(1)).u16(1, 1, 1, 1);
        content.record(109, 0x800, 4, Bytes().u32(mergedCount, 4, 0, order.length).u16(0).u32(0, 0).u16(0));
        return Bytes().record(95, 0x801, 4, content.u32(filter.number, 0, filter.length).u16(0x800));
    };
    EXPECT_EQ(stored, describe(0x801, 3));
    EXPECT_EQ(*load(describe(0x801, 3), division), (std::vector<std::uint32_t> {4, 2, 0}));
    EXPECT_TRUE(view.isOrderOfFilter());
    // The loaded view must store the same bytes again, stream numbers included, although the pool
    // has both streams already.
    EXPECT_EQ(store(view, division), stored);

    // An unfinished order is left out, and so is a filter of the older form with the order that it selected.
    ASSERT_OK(load(describe(0x801, 2), division).code());
    EXPECT_TRUE(isFilterKept && !view.hasOrder());
    ASSERT_OK(load(describe(0x800, 3), division).code());
    EXPECT_FALSE(isFilterKept || view.hasOrder() || view.hasFilter());
    // The result is dropped, since damaged content may either fail or load.
    loadDamaged(report, stored, [&](KTRecordArchive& archive) { (void)load(archive, division); });
}

TEST_F(DataView, comesBackForAnyNumberOfBatches)
{
    // One batch that isn't full, 40 full ones, and 70000 batches of one row, which is more than 16
    // bits can number.
    for (auto [rowCount, batchSize] : {std::pair(7u, 1000u), {40000, 1000}, {70000, 1}}) {
        std::vector<SRRow> order;
        for (std::uint32_t row = rowCount; row-- > 0;)
            order.push_back({row});
        view.reset();
        view.setOrder(order);
        const SRBatchDivision division(rowCount, batchSize);
        EXPECT_TRUE(std::ranges::equal(*load(store(view, division), division), order, {}, {}, &SRRow::index));
    }
}

} // namespace
