/*
 * Checks what becomes of a version 5 report whose grid takes its values from a cube. The fixture
 * describes the report as nodes with class names and values that refer to each other, and tests
 * change these nodes before the contents are made from them. Opening gives a definition without
 * connecting to the cube, but printing needs the cube unless the file has usable saved results. To
 * write such results, one test opens the report first and takes the field references from its
 * definition.
 */
#include "components/cube/TestCube.h"
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/files/KTMemFile.h"
#include "older/ArchivedReport.h"
#include "older/OlderReportTest.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/olap/RDOLAPCubeManager.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

#include <gmock/gmock.h>

// Two cities by product on the rows and both years on the columns, for the measure Orders, with a chart above.
class Version5Olap : public OlderReportTest {
protected:
    using Values = ArchivedValues;
    using Node = ArchivedReport::Node;
    using Nodes = ArchivedNodes;
    static constexpr auto v = ArchivedReport::v;
    static constexpr auto none = ArchivedReport::none;

    Version5Olap()
    {
        const Node value = r.node("RDOlapGridSummaryFieldDefinition", r.fieldPart("Value", 6, 8));
        const Node cell = r.node("RDOlapGridCell", {v, 50, 20, 0_w, 0, 0, 0, 0, grid, v, 1_w, shown(value)});
        const Node usa = r.node("RDOlapDimensionHierarchy", {v, "USA", 1_w, R"(\\USA\\LA)", 1});
        const Node canada = r.node("RDOlapDimensionHierarchy", {v, "Canada", 1_w, R"(\\Canada\\Toronto)", 1});
        const Nodes rows {level("RDOlapGridRow", "Place", 2, {v, "Place", 2_w, 2_w, 1, Nodes {usa, canada}}, {}),
            level("RDOlapGridRow", "Product", 1, {0x501_w, "Product", 1_w, 1_w, 1, v, 1_w, R"(\\Tea)", 1}, {cell})};
        const Nodes columns {level("RDOlapGridColumn", "Time", 1, {0x501_w, "Time", 1_w, 1_w, 0, v, 0_w}, {cell})};
        // The cell and the levels refer to grid, so it exists before them as an empty node and
        // gets its values last. The same cell serves the innermost level of the rows and the level
        // of the columns.
        grid->values = r.objectPart(r.at(100), "Orders")
            + Values {v, 1_w, 1_w, 0, 0, 0, 0, 0, Nodes {cell}, rows, columns, v, info, Nodes {measure}, 1_w};

        r.fill(r.whole, {header}, {r.section("ReportFooter", {grid}, 1000)});
        r.fill(r.details, {r.section("Detail", {r.field(r.city)})}, {});
    }

    Node shown(Node field) { return r.inGrid(r.field(field), grid); }
    Node dimension(const std::string& name)
    {
        return r.node("RDOlapDimensionFieldDefinition", r.fieldPart(name, 11, 256) + Values {v, name, info});
    }
    // Makes the field that the level groups by, such as "Places" of the dimension "Place", and
    // passes it on twice: shown in the grid and by itself. The number before the grid tells
    // whether there are cells.
    Node level(const char* kind, const std::string& name, std::uint16_t number, Values selection, const Nodes& cells)
    {
        const Node field = r.node(
            "RDOlapGenerationFieldDefinition", r.fieldPart(name + "s", 11, 256) + Values {v, number, dimension(name)});
        return r.node(kind,
            {v, -1, 0, 0, 0, 0, cells, shown(field), v, r.node("RDOlapDimensionSelection", std::move(selection)), field,
                none, 0, 0, cells.empty() ? 0_w : 1_w, grid});
    }
    KTCode convert(const Bytes& contents)
    {
        document.reset();
        writeCompoundFile([&](auto& streams) { r.store(*streams.getStorage(), contents); });
        return open();
    }

    // The order of these members matters, as they are initialised from top to bottom: info needs
    // the cube's connection, measure needs info through dimension(), and chart needs grid and
    // info's predecessors.
    TestCube cube;
    ArchivedReport r {data.getPath()};
    const Node grid = r.node("RDOlapGridObject");
    const Node info = r.node("RDOlapCubeInfo",
        {v, none, "OLE DB for OLAP", "", "V2CUBE.DLL", "server", "Sales", "", cube.getConnectionText().toUtf8()});
    const Node measure =
        r.node("RDOlapGridQualifyDimCondition", {0x501_w, dimension("Measures"), 0_w, R"(\\Orders)", 0});
    const Node chart =
        r.chart("RDOlapGridChartDefinition", {0, 0, 4000, 2500}, 0, none, {v, grid, 0x501_w, Nodes {}, 1, 1_w, "Time"});
    const Node header = r.section("ReportHeader", {chart}, 2600);
};

TEST_F(Version5Olap, opensWithItsCubeAndPrintsItsGrid)
{
    ASSERT_EQ(convert(r.getContents()), success);
    const auto* converted = castTo<RDOlapGridObject>(definition().getNameManager().lookupNamedObject(u"Orders"));
    ASSERT_TRUE(converted);
    EXPECT_TRUE(converted->isInOlderForm());
    EXPECT_FALSE(converted->getLabelsObject().isShown());
    ASSERT_EQ(definition().getCubeManager().getCubes().size(), 1U);
    // Opening replaces the driver name V2CUBE.DLL but doesn't connect to the cube.
    EXPECT_FALSE(converted->getDefinition().cubeInfo->isConnected());
    EXPECT_EQ(converted->getDefinition().cubeInfo->driverDll, u"vxdb_olap.dll");
    // Toronto comes first, though the selection lists USA before Canada. LA has a value in just
    // one of the years.
    EXPECT_THAT(convertAndPrint(), testing::HasSubstr("|1997 1998|Toronto Tea 1.0 1.0|LA Tea 1.0|"));
}

TEST_F(Version5Olap, copiesOfAChartShareTheirDefinition)
{
    const Node copy = r.node(chart->className, chart->values);
    // The place comes first in a chart's values, so writing over the beginning moves the copy and
    // leaves the rest as it was. The header is then changed in place, because the report already
    // refers to that node.
    const Values place = r.graphicPart({5000, 0, 9000, 2500});
    std::ranges::copy(place, copy->values.begin());
    *header = *r.section("ReportHeader", {chart, copy}, 2600);
    ASSERT_EQ(convert(r.getContents()), success);
    // The charts lie side by side, from 0 to 4000 and from 5000 to 9000, so their names share a
    // line.
    EXPECT_THAT(convertAndPrint(), testing::ContainsRegex("RDOlapGridChartDefinition RDOlapGridChartDefinition"));
}

TEST_F(Version5Olap, conditionsNameAMemberOrItsFields)
{
    // The number after the dimension chooses the form: with 0 a member's path follows, with 1 a
    // list of fields.
    measure->values = {v, dimension("Measures"), 0_w, R"(\\Amount)"};
    ASSERT_EQ(convert(r.getContents()), success);
    EXPECT_THAT(convertAndPrint(), testing::HasSubstr("|Toronto Tea 40.0 2.5|LA Tea 20.0|"));

    measure->values = {v, dimension("Measures"), 1_w, Nodes {r.region}};
    ASSERT_EQ(convert(r.getContents()), success);
    const auto& converted = *castTo<RDOlapGridObject>(definition().getNameManager().lookupNamedObject(u"Orders"));
    const auto fields = converted.getDefinition().qualifyConditions.at(0)->getMemberFields();
    ASSERT_EQ(fields.size(), 1U);
    EXPECT_EQ(fields[0]->getFormulaName(), u"sales.region");
}

TEST_F(Version5Olap, keepsItsSavedRowsButAsksItsCubeAgain)
{
    // The list of data sources belongs to schema 0x501 and later, so this must be set before the
    // contents are made.
    r.start[0] = 0x501_w;
    writeCompoundFile([&](RDReportDocument& streams) {
        r.store(*streams.getStorage(), r.getContents({3, 1, 0_w, 2, 1, oldDataSourceList(), 0x600_w, 2}));
        storeSavedSales(streams);
        // The text "grids" is no saved grid. The report still prints, with rows from the saved
        // data and values from the cube.
        putStream(streams, 2, u"OlapGridStream", imploded(narrow("grids")));
    });
    EXPECT_THAT(print(), testing::HasSubstr("|Lima|Oslo|1997 1998|Toronto Tea 1.0 1.0|"));
    cube.describe(""); // so that it no longer opens
    EXPECT_THROW(print(), std::runtime_error);
}

// A flag tells first whether the field is null, and the reference follows only if it isn't. The
// archive is flushed before the file's content is read, so that nothing is left behind in it.
static Bytes fieldReference(KTDoc* document, const RDFieldDefinition* field)
{
    KTMemFile file;
    KTRecordArchive archive(file, 0x0600, 0, document);
    EXPECT_EQ(archive.store(field == nullptr), success);
    EXPECT_EQ(field ? storeFieldRef(archive, field) : success, success);
    EXPECT_EQ(archive.flush(), success);
    return Bytes().add(file.getContent());
}

// The results of the grid as version 5 kept them: with single-byte texts, and without the names of members.
static Bytes writeOldGrid(const RDOlapGridObject& object)
{
    const auto node = [&](RDGridAxis axis, int level, const std::string& name, int flags) {
        const RDFieldDefinition* field = object.getDefinition().getGroup(axis, level).getConditionField();
        const Bytes text = narrow(name);
        return Bytes().u16(level, text.size()).add(text).add(fieldReference(object.getDocument(), field)).u16(0, flags);
    };
    constexpr int suppressed = 2;
    // Two columns come first, then Toronto with "Thé" below it, then two values, each after the
    // index of its column. Values are a hundred times the printed ones: 700 gives 7.0. The cube
    // has "Tea", so "Thé" on a page can only come from here.
    const Bytes grid = Bytes()
                           .u16(object.getGridId(), 2, 2)
                           .add(node(RDGridAxis::columns, 0, "1997", 0))
                           .add(node(RDGridAxis::columns, 0, "1998", 0))
                           .add(node(RDGridAxis::rows, 0, "Toronto", suppressed))
                           .u16(0)
                           .add(node(RDGridAxis::rows, 1, "Th\xE9", 0))
                           .u16(2, 0)
                           .f64(700)
                           .u16(1)
                           .f64(800);
    const Bytes index = Bytes().u16(0x1234).u32(0).u16(2).u8('x', ';');
    // The header takes 2 + 2 + 4 + 2 + 4 * 4 + 2 = 28 bytes. The grid starts right after it, and
    // the index at 28 plus the size of the grid.
    constexpr int headerSize = 28;
    return Bytes()
        .u16(0x0600, headerSize)
        .u32(1)
        .u16(0x0600)
        .u32(headerSize + grid.size(), index.size(), headerSize, grid.size())
        .u16(0x0600)
        .add(grid)
        .add(index);
}

TEST_F(Version5Olap, showsItsSavedGridWhenTheCubeCannotBeReached)
{
    *header = *r.section("ReportHeader", {}, 0);
    // This first pass provides the definition with the grid's number and fields. The saved bytes
    // must be made from it before document.reset() destroys it.
    ASSERT_EQ(convert(r.getContents()), success);
    const Bytes saved =
        writeOldGrid(*castTo<RDOlapGridObject>(definition().getNameManager().lookupNamedObject(u"Orders")));
    document.reset();
    r.start[0] = 0x501_w;
    writeCompoundFile([&](RDReportDocument& streams) {
        r.store(*streams.getStorage(), r.getContents({3, 1, 0_w, 2, 1, oldDataSourceList(), 0x600_w, 2}));
        storeSavedSales(streams);
        putStream(streams, 2, u"OlapGridStream", imploded(saved));
    });
    cube.describe("");
    EXPECT_EQ(print(), "Lima|Oslo|1997 1998|Toronto Thé 7.0 8.0|");
    // A converted grid needs its cube. Nothing is lost while that can't be reached.
    EXPECT_TRUE(failed(
        application(u"OpenReport", text(path)).tryCall(u"SaveAs", text(folder / "new.rpt"), +vxDefaultFileFormat)));
}

TEST_F(Version5Olap, changedBytesAreSurvived)
{
    const Bytes intact = r.getContents();
    // EVERY_BYTE only has to be set, whatever its value. As 23 isn't a multiple of 3, both kinds
    // of change occur: 0 and 69 flip all bits, 23 and 46 only the lowest.
    const int step = std::getenv("EVERY_BYTE") ? 1 : 23;
    for (std::size_t i = 0; i < intact.size(); i += step) {
        Bytes changed = intact;
        changed[i] ^= std::byte(i % 3 ? 1 : 0xFF);
        (void)convert(changed);
    }
}
