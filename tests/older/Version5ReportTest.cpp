/*
 * Builds small reports in the older archive format, stores them in compound files, opens those
 * files and checks what prints or which code comes back. convert() is the short path for a report
 * that needs no other streams; the tests with saved data or blobs write the file themselves, so
 * that they can put more streams beside the contents. A report must be fully designed before
 * getContents() is called, since that call makes the bytes. The subreport fixture adds a second
 * report that goes into a child storage of the same file.
 */
#include "messages/ktlib.h"
#include "messages/older.h"
#include "older/ArchivedReport.h"
#include "older/OlderReportTest.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"

#include <gmock/gmock.h>

class Version5Report : public OlderReportTest {
protected:
    using Values = ArchivedValues;
    using Nodes = ArchivedNodes;
    static constexpr auto v = ArchivedReport::v;
    static constexpr auto none = ArchivedReport::none;

    // The row becomes the only detail section. Header and footer get sections without objects, so
    // they add nothing to the text that the tests expect.
    static void designList(ArchivedReport& list, const Nodes& row)
    {
        list.fill(list.whole, {list.section("ReportHeader", {}, 0)}, {list.section("ReportFooter", {}, 0)});
        list.fill(list.details, {list.section("Detail", row)}, {});
    }
    // The document of an earlier call goes before its file is written again, because some tests
    // convert many reports in turn. The result is the code from open(), and on success the new
    // document stays in place for further checks.
    KTCode convert(const Bytes& contents)
    {
        document.reset();
        writeCompoundFile([&](auto& streams) { r.store(*streams.getStorage(), contents); });
        return open();
    }

    ArchivedReport r {data.getPath()};
};

TEST_F(Version5Report, printsGroupsTotalsGridsAndCharts)
{
    designSalesByRegion(r);
    ASSERT_EQ(convert(r.getContents()), success);
    EXPECT_EQ(document->getVersion(), (RDFileVersion {5, 0}));
    const auto* town = castTo<RDReportObject>(definition().getNameManager().lookupNamedObject(u"Town"));
    ASSERT_TRUE(town);
    EXPECT_EQ(town->getConnections().size(), 1U);
    // Each sale shows its amount and twice that amount, so 40.5 is followed by 81.0. The group
    // totals 40.5 and 80 + 20 = 100 add up to 140.5, and the grid must reach the same sums by town
    // and region, with 0.0 where a town has no sale. Only this part of the text is compared, not
    // what prints before or after it.
    EXPECT_THAT(convertAndPrint(),
        testing::HasSubstr("|East|Salem 40.5 81.0|40.5|West|Yuma 80.0 160.0|Reno 20.0 40.0|Nevada|100.0|Total 140.5|"
                           "East West All columns|Reno 0.0 20.0 20.0|Salem 40.5 0.0 40.5|Yuma 0.0 80.0 80.0|"
                           "All rows 40.5 100.0 140.5|"));
}

TEST_F(Version5Report, printsItsSavedData)
{
    const auto group = r.node("RDGroupAreaPair");
    designList(r, {r.field(r.region), r.field(r.city, 1500), r.field(r.amount, 3000)});
    r.fill(group, {r.section("GroupHeader")}, {r.section("GroupFooter")}, Values {0_w, 0_w} + r.groupOptions(r.region));
    // The tests with saved data set this value before getContents() writes it. Not every value is
    // accepted: wrongArchivesAreRefused has 0x503 turned down.
    r.start[0] = 0x501_w;
    writeCompoundFile([&](RDReportDocument& streams) {
        r.store(*streams.getStorage(), r.getContents({2, 1, 0_w, 2, 1, oldDataSourceList()}));
        storeSavedSales(streams);
    });
    // Oslo and Lima don't occur in what the other tests print from the database, so these rows can
    // only come from the saved data.
    EXPECT_EQ(convertAndPrint(), "North Oslo 1.5|South Lima 2.0|");
    // The same file opens without its saved data too, and the document must then say that it has
    // none.
    ASSERT_EQ(open(KTOpenMode::readWithoutSavedData), success);
    EXPECT_FALSE(document->hasSavedData());
}

TEST_F(Version5Report, showsBlobs)
{
    addLogo();
    const auto blob = r.node(
        "RDBlobFieldObject", r.graphicPart({2000, 0, 2900, 300}) + Values {v, r.column("logo", 14, 4), 900, 300, 3});
    designList(r, {r.field(r.city), blob});
    writeCompoundFile([&](RDReportDocument& streams) {
        r.store(*streams.getStorage(), r.getContents());
        // The bitmap goes in compressed, while the last check compares with the plain bytes, so
        // reading has to expand it.
        putStream(streams, 3, u"BLOB", imploded(smallBitmap()));
    });
    EXPECT_EQ(convertAndPrint(), "Boston|Reno|Salem|Yuma|");
    EXPECT_EQ(listPictures(), "3x1 ");
    ASSERT_EQ(open(), success);
    // The blob ends the detail row and the footer has no objects, which makes it the last object
    // of the definition.
    const auto* shown = castTo<RDBlobFieldObject>(definition().getObjects().back());
    ASSERT_TRUE(shown && shown->getBlobData());
    EXPECT_EQ(*shown->getBlobData(), smallBitmap());
}

// Each sale below 30 shows the cities of its region.
class Version5Subreport : public Version5Report {
protected:
    Version5Subreport()
    {
        inner.name = "Neighbours";
        inner.selection = "{sales.region} = {?region}";
        // The number 77 ties the parts together: this parameter, the link item that feeds it from
        // the main report's region, and the saved values in writeWithSavedData().
        inner.parameters = {inner.node("RDPromptingVarFieldDefinition",
            inner.fieldPart("region", 11, 256) + Values {v, 77_w, "Region?", 1_w, none, 11, 0_w})};
        designList(inner, {inner.field(inner.city)});

        const auto link = r.node("RDPromptingVarLinkItem", {v, 77_w, r.region});
        const auto links = r.node("RDSubreportPromptingVarLinkObject", {v, Nodes {link}, v});
        r.selection = "{sales.amount} < 30";
        designList(r, {r.node("RDSubreportObject", r.objectPart({0, 0, 2000, 700}) + Values {v, 1, r.font(), links})});
    }

    // The subreport has a data source for each region.
    void writeWithSavedData(const std::function<void(KTDoc& subreport)>& damage)
    {
        // Makes the bytes for one saved value of parameter 77. The length of the region comes
        // ahead of its text, so the two must agree.
        auto of = [](std::u16string_view region) {
            return oldParameters({Bytes().u16(0x500, 77).u32(11).u16(region.size()).name(region)});
        };
        r.start[0] = inner.start[0] = 0x501_w;
        writeCompoundFile([&](RDReportDocument& streams) {
            r.store(*streams.getStorage(), r.getContents({2, 2, 1_w, 1, 2, 1, oldDataSourceList()}));
            storeSavedSales(streams, 2);
            KTDoc& child = *streams.createChild();
            inner.store(*child.getStorage(), inner.getContents({3, 1, 0_w, 2, 1, oldDataSourceList(2)}));
            // Each data source is stored with the region it was read for, so that a row of the
            // main report can find the one that fits its own region.
            storeSavedSales(
                child, 0, {savedSalesRow("North", "Bergen", 1), savedSalesRow("North", "Oslo", 1)}, of(u"North"));
            storeSavedSales(child, 1, {savedSalesRow("South", "Cusco", 1)}, of(u"South"));
            // Runs last, so that a test can replace a stream that was stored above.
            damage(child);
        });
    }

    ArchivedReport inner {data.getPath()};
};

TEST_F(Version5Subreport, getsValuesFromItsMainReport)
{
    writeCompoundFile([&](RDReportDocument& streams) {
        r.store(*streams.getStorage(), r.getContents({1, 2, 1_w, 1, 0, 0}));
        inner.store(*streams.createChild()->getStorage(), inner.getContents());
    });
    // One sale below 30 in each region is enough to show both of its cities. Salem with 40.5 and
    // Yuma with 80 appear as well, because the limit belongs to the main report and the subreport
    // selects by region only.
    EXPECT_EQ(convertAndPrint(), "Boston|Salem|Reno|Yuma|");
}

TEST_F(Version5Subreport, printsItsSavedData)
{
    writeWithSavedData([](KTDoc&) {});
    // Without the table nothing can be read again, so the text below proves that both reports use
    // their saved rows.
    data.run("drop table sales");
    // The South sale comes first and brings Cusco, then the North sale brings Bergen and Oslo. No
    // group puts North ahead here, as it does in printsItsSavedData.
    EXPECT_EQ(convertAndPrint(), "Cusco|Bergen|Oslo|");
}

TEST_F(Version5Subreport, damagedDataCostsThatOfTheWholeReport)
{
    // One bad stream in the subreport is enough to drop the saved data of the main report too. The
    // file still opens, and the cities then come from the database as in
    // getsValuesFromItsMainReport.
    writeWithSavedData([](KTDoc& subreport) { putStream(subreport, 2, u"SavedRecordsStream", narrow("?")); });
    EXPECT_EQ(convertAndPrint(), "Boston|Salem|Reno|Yuma|");
    ASSERT_EQ(open(), success);
    EXPECT_FALSE(document->hasSavedData());
}

TEST_F(Version5Report, additionsComeFromSlipStreams)
{
    r.parameters = {r.node("RDPromptingVarFieldDefinition",
        r.fieldPart("limit", 6, 8)
            + Values {0x502_w, 5_w, "Limit?", 0_w, r.amount, 6, 3_w, 8_w, 100.0, 0_w, 8_w, 300.0, 1_w})};
    designList(r, {});
    KTMemFile file;
    KTMainArchive archive(file, KTArchive::Mode::store);
    const Bytes main = r.getContents();
    const Bytes limits = Bytes().u16(1).f64(9, 1).u32(0);
    ASSERT_EQ(archive.storeBlock(main.data(), main.size()), success);
    // The limits travel in a stream of their own beside the main block, so the main contents are
    // the same whether or not a reader knows about them.
    ASSERT_EQ(archive.getSlipStream(0x601)->storeBlock(limits.data(), limits.size()), success);
    ASSERT_EQ(archive.close(), success);

    // Both rounds store the same bytes and differ in the release letter alone. With 'a' the limits
    // are ignored and null is allowed; with 'b' the maximum of 9 applies and null is not.
    for (char letter : {'a', 'b'}) { // the first release had no such stream
        r.release = letter;
        ASSERT_EQ(convert(Bytes().add(file.getContent())), success);
        const auto& limit = *definition().getFieldManager().findPromptingVarFieldByParameterID(5);
        EXPECT_EQ(limit.getNDefaultValues(), 2U);
        EXPECT_EQ(limit.getLinkedFieldName(), u"sales.amount");
        EXPECT_EQ(limit.allowsNullValue(), letter == 'a');
        EXPECT_EQ(limit.isRangeLimitEnabled() && limit.getLimits().maximum == 9, letter == 'b');
    }
}

TEST_F(Version5Report, wrongArchivesAreRefused)
{
    // Each change spoils one thing in a report that would otherwise open, before its bytes are
    // made. The first row is the counterpart that must still succeed: start[2] may be 1 but not 2.
    // The last three break the structure, by missing columns, a missing area pair or the details
    // given twice.
    const struct {
        std::function<void(ArchivedReport&, ArchivedNode& shown)> change;
        KTCode code;
    } cases[] = {
        {[](auto& report, auto&) { report.start[2] = 1_w; }, success},
        {[](auto& report, auto&) { report.start[2] = 2_w; }, codes::invalidReportVersion},
        {[](auto& report, auto&) { report.start[0] = 0x503_w; }, codes::invalidReportSchema},
        {[](auto&, auto& shown) { shown.values[1] = 0x501_w; }, codes::versionMismatch},
        {[](auto&, auto& shown) { shown.className = "RDMapObject"; }, codes::notSupported},
        {[](auto&, auto& shown) { shown.className = "RDFontColour"; }, codes::notSupported},
        {[](auto& report, auto&) { report.columns.clear(); }, codes::invalidFileHandle},
        {[](auto& report, auto&) { report.pairs.pop_back(); }, codes::invalidFileHandle},
        {[](auto& report, auto&) { report.pairs.push_back(report.details); }, codes::invalidFileHandle},
    };
    for (const auto& row : cases) {
        // A new report for each row keeps one change from reaching the next case.
        ArchivedReport report(data.getPath());
        const auto shown = report.field(report.city);
        designList(report, {shown});
        row.change(report, *shown);
        EXPECT_EQ(convert(report.getContents()), row.code) << &row - cases;
    }
}

TEST_F(Version5Report, changedAndMissingBytesAreSurvived)
{
    designSalesByRegion(r);
    const Bytes intact = r.getContents();
    ASSERT_EQ(convert(intact), success);
    // A usual run tries every 23rd byte to stay short. Setting EVERY_BYTE to anything, even 0,
    // tries them all.
    const int step = std::getenv("EVERY_BYTE") ? 1 : 23;
    for (std::size_t i = 0; i < intact.size(); i += step) {
        Bytes changed = intact;
        // Where i is a multiple of 3 all bits flip, elsewhere only the lowest one: byte 69 is
        // inverted, byte 46 changes by one bit. The code isn't checked, as such a change may still
        // leave a readable report; the call only has to return.
        changed[i] ^= std::byte(i % 3 ? 1 : 0xFF);
        (void)convert(changed);
        if (i % 10 == 0) {
            // The cut falls just before the changed byte, so what remains is an intact but short
            // beginning, and at i = 0 nothing at all. That must be an error. With steps of 23 this
            // happens at 0, 230, 460 and so on.
            changed.resize(i);
            EXPECT_NE(convert(changed), success) << i;
        }
    }
}
