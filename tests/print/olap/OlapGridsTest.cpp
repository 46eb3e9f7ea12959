// The values of OLAP grids, and of the charts and maps on them.
#include "components/map/TestCountry.h"
#include "data/DBDatabaseDefinition.h"
#include "messages/definition.h"
#include "messages/grids.h"
#include "messages/ktlib.h"
#include "platform/files/Settings.h"
#include "print/olap/OlapReport.h"
#include "reportdef/map/RDMapObject.h"
#include "reportdef/olap/RDOLAPCubeManager.h"

namespace {

using OlapGrids = OlapReport;

// The two numbers of timeLevels are the first and the last level shown. {1, 2} gives years and
// quarters rows of their own, and {2, 2} only quarters, whose path still begins with their year. A
// row without values stays in the dump with a dash for each column, as 1997/Q1/Canada does.
TEST_F(OlapGrids, membersStandUnderTheirAncestors)
{
    struct {
        std::vector<KTString> rows;
        OlapLevels timeLevels;
        const char* grid;
    } const cases[] = {
        {{u"Time"}, {1, 1}, "Coffee Tea\n1997: 30 70\n1998: 110 2.5"},
        {{u"Time"}, {1, 2}, "Coffee Tea\n1997: 30 70\n1997/Q1: - 30\n1997/Q2: 30 40\n1998: 110 2.5\n1998/Q1: 110 2.5"},
        {{u"Time"}, {2, 2}, "Coffee Tea\n1997/Q1: - 30\n1997/Q2: 30 40\n1998/Q1: 110 2.5"},
        {{u"Time", u"Place"}, {2, 2},
            "Coffee Tea\n1997/Q1/Canada: - -\n1997/Q1/USA: - 30\n1997/Q2/Canada: - 40\n1997/Q2/USA: 30 -\n"
            "1998/Q1/Canada: 60 2.5\n1998/Q1/USA: 50 -"},
        {{u"Place", u"Time"}, {2, 2},
            "Coffee Tea\nCanada/1997/Q1: - -\nCanada/1997/Q2: - 40\nCanada/1998/Q1: 60 2.5\n"
            "USA/1997/Q1: - 30\nUSA/1997/Q2: 30 -\nUSA/1998/Q1: 50 -"},
    };
    for (const auto& [rows, timeLevels, grid] : cases) {
        // dumpGrid() takes no grid as an argument, so each case starts a new report that holds
        // just its own.
        report = application(u"NewReport");
        auto view = makeView(rows, {u"Product"});
        view->findDimension(u"Time")->selectLevels(timeLevels);
        addGrid(view);
        EXPECT_EQ(dumpGrid(), grid);
    }
}

// The two Q1 have equal captions and become neighbours once 1997/Q2 is excluded. Outer members
// have to be told apart by more than their caption: merged, they would share one total of 110
// coffee and 32.5 tea, instead of 30 tea for 1997 and 110 and 2.5 for 1998.
TEST_F(OlapGrids, outerMembersOfEqualCaptionStayApart)
{
    auto view = makeView({u"Time", u"Place"}, {u"Product"});
    view->findDimension(u"Time")->selectLevels({2, 2});
    view->findDimension(u"Time")->excluded = {u"[Time].[1997].[Q2]"};
    view->getAxis(OlapAxisNumber::rows).subtotals = {{u"Total"}};
    addGrid(view);
    EXPECT_EQ(dumpGrid(),
        "Coffee Tea\n1997/Q1/Canada: - -\n1997/Q1/USA: - 30\n1997/Q1/Total: - 30\n"
        "1998/Q1/Canada: 60 2.5\n1998/Q1/USA: 50 -\n1998/Q1/Total: 110 2.5");
}

TEST_F(OlapGrids, gridsAreKeptUntilSomethingChanges)
{
    RDOlapGridObject& grid = addGrid(makeView({u"Place"}, {u"Time"}));
    addChart({u"Time", 1, Selection::onColumn}, {u"Place", 1, Selection::onRow});
    EXPECT_EQ(dumpCharts(), "1997=40/60 1998=62.5/50");
    // The amounts change in the database while the report stays as it is. The kept result must
    // still answer, with 40 for Canada in 1997 where the cube would now give 80.
    cube->data.run("UPDATE Sales SET amount = amount * 2");
    EXPECT_EQ(dumpGrid(), "1997 1998\nCanada: 40 62.5\nUSA: 60 50");
    // This drops the results of the grid and of the chart, so both have to ask the cube again and
    // show doubled amounts.
    report(u"DiscardSavedData");
    EXPECT_EQ(dumpGrid(), "1997 1998\nCanada: 80 125\nUSA: 120 100");
    EXPECT_EQ(dumpCharts(), "1997=80/120 1998=125/100");

    // The chart's conditions name an axis for each dimension, Time on columns and Place on rows.
    // The pivot swaps the axes of the grid, and the chart must follow it: its groups stay the
    // years.
    ASSERT_EQ(grid.pivot(), success);
    EXPECT_EQ(dumpGrid(), "Canada USA\n1997: 80 120\n1998: 125 100");
    EXPECT_EQ(dumpCharts(), "1997=80/120 1998=125/100");
}

// A zero is a value. suppressEmpty is for rows and columns whose cells have no value, so with each
// amount at 0 both countries and both products remain and are printed as 0.00.
TEST_F(OlapGrids, rowsAndColumnsOfZerosStay)
{
    cube->data.run("UPDATE Sales SET amount = 0");
    RDOlapGridObject& grid = addGrid(makeView({u"Place"}, {u"Product"}), Levels::shown);
    ASSERT_EQ(grid.showLabels({.layoutMode = RDOlapGridSectionHeadingObject::LayoutMode::hidden}), success);
    grid.style.suppressEmpty = {true, true};
    EXPECT_EQ(texts(), "Coffee Tea Canada 0.00 0.00 USA 0.00 0.00");
}

// The grid stands in the header of a group by year, and its Time condition takes the member from
// that field. Each header therefore computes a grid of its own: Canada has tea 40 in the one for
// 1997, and coffee 60 and tea 2.5 in the one for 1998.
TEST_F(OlapGrids, theRecordChoosesThePageMember)
{
    report(u"Database")(u"Tables")(u"Add", text(cube->data.getPath()), u"Sales");
    TestBuilder design = builder();
    RDFieldDefinition* year = &design.databaseField(u"Sales.year");
    RDSection& header = design.header(design.addGroup(*year));
    details().put(u"Suppress", true);
    RDOlapGridObject& grid = addGrid(makeView({u"Place"}, {u"Product"}), Levels::shown, &header);
    findQualifyConditionByName(grid.getDefinition().qualifyConditions, u"Time")->setMemberFields({&year, 1});
    ASSERT_EQ(grid.showLabels({.showsDimensionNames = true}), success);
    grid.resizeObject(grid.getLabelsObject(), {8000, 0});
    grid.resizeObject(*grid.getLabelsObject().findElement(u"Measures")->label, {2400, 240});

    const std::string expected = "Time = 1997 Measures = Amount Coffee Tea Canada 40.00 USA 30.00 30.00 "
                                 "Time = 1998 Measures = Amount Coffee Tea Canada 60.00 2.50 USA 50.00";
    EXPECT_EQ(texts(), expected);
    getDocument().setSaveDataWithReport(true);
    reopen();
    // With the cube gone, the same texts can only come from the results that were saved for both
    // years.
    cube.reset();
    EXPECT_EQ(texts(), expected);
}

TEST_F(OlapGrids, theCubeIsTheSameWhenItsReportIsSavedElsewhere)
{
    addGrid(makeView({u"Place"}, {u"Time"}));
    const std::string expected = dumpGrid();
    // Without results in the report, each dumpGrid() below has to find the cube and ask it.
    report(u"DiscardSavedData");
    reopen();
    std::filesystem::copy(cube->data.getPath(), folder / "sales.db");
    std::filesystem::copy(cube->getDescriptionPath(), folder / "sales.cube");
    cube.reset();
    const KTString relative = u"olap:sqlite:;DATASOURCE=\"sales.db\";CUBE=\"sales.cube\"";
    const RDOLAPCubeManager::Cube info = builder().definition.getCubeManager().getCube(0);
    // These names have no folder, so where they lead depends on the place they are resolved from.
    // The folder below/ holds neither file, yet the report opened there must reach the same cube.
    info->setConnectionText(relative);

    std::filesystem::create_directory(folder / "below");
    for (const char* name : {"beside.rpt", "below/report.rpt"}) {
        report(u"SaveAs", text(folder / name), +vxDefaultFileFormat);
        EXPECT_EQ(info->getConnectionText(), relative);
        // The opened copy takes the place of report just while dumpGrid() reads it. Then the first
        // report comes back, because info belongs to its definition and the next turn saves it
        // again.
        const Late former = std::exchange(report, application(u"OpenReport", text(folder / name)));
        EXPECT_EQ(dumpGrid(), expected);
        report = former;
    }
}

TEST_F(OlapGrids, savedResultsOfOlderVersionsLoad)
{
    constexpr std::size_t versionPlace = 26; // in the header
    addGrid(makeView({u"Place"}, {u"Product"}));
    const std::string expected = dumpGrid();
    const TestBuilder design = builder();
    std::vector<std::byte> content = getGrids().writeGrids(design.definition).take();
    std::uint32_t indexStart = 0;
    // Offset 10 of the stream holds the place where its index starts. It is copied out because a
    // 32-bit number at that offset need not be aligned for a direct read.
    std::memcpy(&indexStart, &content[10], sizeof indexStart);
    cube.reset();
    // 0x0800 has to be the last version: its change to the index stays in content and would also
    // meet the turns after it.
    for (const std::uint16_t version : {0x0A00, 0x0900, 0x0800}) {
        std::memcpy(&content[versionPlace], &version, sizeof version);
        // The changed byte no longer agrees with the number of the grid object, so a reader that
        // still compared the two for this version would find no grid.
        if (version == 0x0800)
            content[indexStart] ^= std::byte {0x55}; // an identifier in place of the object's number
        // Otherwise dumpGrid() could show the grid left from the turn before, and a stream that
        // gave nothing would go unnoticed.
        getGrids().discardGrids();
        EXPECT_EQ(getGrids().readGrids(content, design.definition), success);
        EXPECT_EQ(dumpGrid(), expected) << version;
    }
}

// The grid is in the group's header and the chart in its footer, so each year is a place with
// results of its own. Only the records are read before the save. The save has to go through the
// groups and compute 1997 and 1998 itself, without formatting sections for it, since a host would
// get events for those.
TEST_F(OlapGrids, savingComputesEachPlaceWithoutFormatEvents)
{
    report(u"Database")(u"Tables")(u"Add", text(cube->data.getPath()), u"Sales");
    TestBuilder design = builder();
    RDFieldDefinition* year = &design.databaseField(u"Sales.year");
    auto& group = design.addGroup(*year);
    RDOlapGridObject& grid = addGrid(makeView({u"Place"}, {u"Product"}), Levels::shown, &design.header(group));
    findQualifyConditionByName(grid.getDefinition().qualifyConditions, u"Time")->setMemberFields({&year, 1});
    ASSERT_EQ(grid.showLabels({.layoutMode = RDOlapGridSectionHeadingObject::LayoutMode::hidden}), success);
    addChart({u"Place", 1, Selection::onRow}, {u"Product", 1, Selection::onColumn}, &design.footer(group));
    report(u"ReadRecords");
    getDocument().setSaveDataWithReport(true);
    {
        // The handler lives just as long as this block. It must be gone before texts() below,
        // which does format the sections.
        const FormatEvent event(details(), [](auto&) { ADD_FAILURE() << "a section was formatted"; });
        report(u"SaveAs", text(path), +vxDefaultFileFormat);
    }
    report = application(u"OpenReport", text(path));
    cube.reset();
    EXPECT_EQ(texts(), "Coffee Tea Canada 40.00 USA 30.00 30.00 Coffee Tea Canada 60.00 2.50 USA 50.00");
    // The bar separates the charts of the two groups. Nothing before the slash means no value:
    // Canada had no coffee in 1997, only 40 of tea.
    EXPECT_EQ(dumpCharts(), "Canada=/40 USA=30/30 | Canada=60/2.5 USA=50/");
}

// Groups are by quarter here, and a quarter's key alone may not name one member: Q1 is found in
// both years, Q2 only in 1997. A place that can't be computed must neither fail the save nor cost
// the report its records.
TEST_F(OlapGrids, savingKeepsTheRecordsWhenPlacesFail)
{
    report(u"Database")(u"Tables")(u"Add", text(cube->data.getPath()), u"Sales");
    TestBuilder design = builder();
    RDFieldDefinition* quarter = &design.databaseField(u"Sales.quarter");
    RDSection& header = design.header(design.addGroup(*quarter));
    RDOlapGridObject& grid = addGrid(makeView({u"Place"}, {u"Product"}), Levels::shown, &header);
    findQualifyConditionByName(grid.getDefinition().qualifyConditions, u"Time")->setMemberFields({&quarter, 1});
    getDocument().setSaveDataWithReport(true);
    // Saves the report, opens the file as a second report to see that the records are in it, and
    // returns the size of the grids' stream. A size of 0 means that no grid has results.
    auto saveAndCountBytes = [&] {
        report(u"SaveAs", text(path), +vxDefaultFileFormat);
        EXPECT_TRUE(application(u"OpenReport", text(path))(u"HasSavedData").isTrue());
        return getGrids().writeGrids(design.definition).take().size();
    };
    // The records must be read before the table is renamed. After that the cube's queries fail for
    // both quarters, so the save has records to keep but no grid.
    report(u"ReadRecords");
    cube->data.run("ALTER TABLE Sales RENAME TO away");
    EXPECT_EQ(saveAndCountBytes(), 0U);
    cube->data.run("ALTER TABLE away RENAME TO Sales");
    EXPECT_GT(saveAndCountBytes(), 0U) << "Q1 names no single member, but Q2 does";
}

// One parameter gives the member that Time is limited to, the other the member of Place that is
// opened. With 1997 and USA, the rows LA and NY come under USA, while Canada stays closed. The
// chart takes its conditions from what the grid shows, so it opens and closes along with it.
TEST_F(OlapGrids, parametersChooseAndOpenMembers)
{
    RDOlapGridObject& grid = addGrid(makeView({u"Place"}, {u"Product"}), Levels::all);
    RDOlapGridDefinition& definition = grid.getDefinition();
    findQualifyConditionByName(definition.qualifyConditions, u"Time")
        ->setParameterField(&addParameter(u"when", u"[Time].[1997]"));
    RDOlapGridFieldLink& link = *definition.fieldLinks.emplace_back(std::make_unique<RDOlapGridFieldLink>());
    link.dimensionName = u"Place";
    link.linkedField.set(&addParameter(u"open", u"[Place].[USA]"));
    ASSERT_EQ(grid.showLabels(), success);
    addChart({u"Place", 0, Selection::allRows}, {u"Product", 0, Selection::allColumns});
    EXPECT_EQ(dumpGrid(), "Coffee Tea\nCanada: - 40\nUSA: 30 30\nUSA/LA: - 20\nUSA/NY: 30 10");
    EXPECT_EQ(dumpCharts(), "Canada=/40 USA=30/30 LA=/20 NY=30/10");

    // ParameterFields counts from 1 in the order of creation: 1 is when, 2 is open.
    report(u"ParameterFields")[2](u"SetCurrentValue", u"[Place].[Canada]");
    EXPECT_EQ(dumpGrid(), "Coffee Tea\nCanada: - 40\nCanada/Toronto: - 40\nUSA: 30 30");
    report(u"ParameterFields")[1](u"SetCurrentValue", u"[Time].[1998].[Q1]");
    EXPECT_EQ(dumpCharts(), "Canada=60/2.5 Toronto=60/2.5 USA=50/");
    EXPECT_THAT(texts(), testing::StartsWith("Q1 Amount Coffee"));
    // A text that names no member is an error. Falling back to all of Time would show wrong totals
    // without a word.
    report(u"ParameterFields")[1](u"SetCurrentValue", u"never");
    EXPECT_EQ(compute().code(), codes::olapMetaDataFailed);
}

// The added row gives 1997 a quarter that is called 1998 like the other year. As a key, 1998 fits
// both, and the year wins because its level is higher: coffee in USA is 50, where the quarter
// would show just the added tea of 1. Q2 fits one quarter and is found. Q1 fits two of the same
// level, so it is refused.
TEST_F(OlapGrids, aKeyNamesOneMemberOfTheHighestLevel)
{
    cube->data.run("INSERT INTO Sales VALUES (1997, '1998', 'USA', 'NY', 'Tea', 1)");
    RDOlapGridDefinition& definition = addGrid(makeView({u"Place"}, {u"Product"})).getDefinition();
    findQualifyConditionByName(definition.qualifyConditions, u"Time")
        ->setParameterField(&addParameter(u"when", u"1998"));
    EXPECT_EQ(dumpGrid(), "Coffee Tea\nCanada: 60 2.5\nUSA: 50 -");
    report(u"ParameterFields")[1](u"SetCurrentValue", u"Q2");
    EXPECT_EQ(dumpGrid(), "Coffee Tea\nCanada: - 40\nUSA: 30 -");
    report(u"ParameterFields")[1](u"SetCurrentValue", u"Q1");
    EXPECT_EQ(compute().code(), codes::olapMetaDataFailed) << "both years have one";
}

// The range runs from Canada to USA but includes only its lower bound. Canada is opened and shows
// Toronto, and USA stays closed.
TEST_F(OlapGrids, aRangeOpensTheMembersInIt)
{
    RDOlapGridDefinition& definition = addGrid(makeView({u"Place"}, {u"Product"}), Levels::all).getDefinition();
    const Late parameter = report(u"ParameterFields")(u"Add", u"open", +vxStringField);
    parameter.put(u"DiscreteOrRangeKind", +vxRangeValue);
    parameter(u"AddCurrentRange", u"[Place].[Canada]", u"[Place].[USA]", +vxRangeIncludeLowerBound);
    // The value is set already, and a prompt would have nobody to answer it.
    report.put(u"EnableParameterPrompting", false);
    RDOlapGridFieldLink& link = *definition.fieldLinks.emplace_back(std::make_unique<RDOlapGridFieldLink>());
    link.dimensionName = u"Place";
    link.linkedField.set(builder().fields().findPromptingVarFieldByName(u"open"));
    EXPECT_EQ(dumpGrid(), "Coffee Tea\nCanada: 60 42.5\nCanada/Toronto: 60 42.5\nUSA: 80 30");
}

// The table gives 65536 members, one more than an axis may have, and compute() refuses the grid.
// Excluding the first member leaves exactly 65535, the largest axis that is accepted.
TEST_F(OlapGrids, anAxisHasAtMost65535Nodes)
{
    cube.emplace("CREATE TABLE t AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 65536) "
                 "SELECT i FROM n",
        R"(<Cube name="c" table="t"><Dimension name="N"><Level name="i" key="i"/></Dimension>
           <Measure name="Sum" column="i" function="sum"/></Cube>)");
    auto view = makeView({u"N"}, {u"Measures"});
    addGrid(view);
    EXPECT_EQ(compute().code(), codes::gridTooLarge);
    view->findDimension(u"N")->excluded = {u"[N].[1]"};
    const auto grid = compute().take();
    // compute() may leave rows unread, so the cells are read here before one is asked for.
    ASSERT_EQ(grid->readAllCells(), success);
    // Rows count from 0, so 65534 is the last one, with the member 65536. Cells hold hundredths:
    // 65536 * 100 = 6553600.
    EXPECT_EQ(grid->getCell(65534, 0).getNumericValue(0), 6553600);
}

// The division i / 599 is one of integers: it gives 0 up to row 598 and 1 for rows 599 and 600.
// The large amount is therefore at the very end, and a width measured from the first rows would be
// too small for it.
TEST_F(OlapGrids, columnsHaveRoomForTheLargestNumberOfAllRows)
{
    cube.emplace("CREATE TABLE t AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 600) "
                 "SELECT i, i % 5 AS c, i / 599 * 12345678901.0 AS amount FROM n",
        R"(<Cube name="c" table="t"><Dimension name="N"><Level name="i" key="i"/></Dimension>
           <Dimension name="C"><Level name="c" key="c"/></Dimension>
           <Measure name="Sum" column="amount" function="sum"/></Cube>)");
    addGrid(makeView({u"N"}, {u"C"}));
    EXPECT_THAT(exportPdfText("long.pdf"), testing::HasSubstr("12,345,678,901.00"));
}

// 600 rows in two halves, by 5 columns. Only the last row is of the second level. The columns have a size, so the grid
// needn't be read to measure it.
class LongOlapGrid : public OlapReport {
protected:
    LongOlapGrid()
    {
        // Row i has its one value in column i % 5, which makes rows easy to recognize: 7 stands in
        // the third column, 301 in the second and 600 in the first.
        cube.emplace("CREATE TABLE t AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 600) "
                     "SELECT i, i % 5 AS c, 'last' AS part FROM n",
            R"(<Cube name="c" table="t"><Dimension name="N"><Level name="i" key="i"/><Level name="p" key="part"/>
               </Dimension><Dimension name="C"><Level name="c" key="c"/></Dimension>
               <Measure name="Sum" column="i" function="sum"/></Cube>)");
        auto view = makeView({u"N"}, {u"C"});
        view->findDimension(u"N")->opened = {u"[N].[600]"};
        addGrid(view).fitsNames = false;
    }
    // Gives "error" in place of a page that can't be made, so that a test can expect the failure
    // and go on.
    std::string dumpPage(std::uint32_t number) const
    {
        auto page = formatPage(number);
        return page.failed() ? "error" : page.take()->dump().toUtf8();
    }
};

TEST_F(LongOlapGrid, readsOnlyTheRowsThatAreShownUntilItIsSaved)
{
    // The grid is held here while pages are made from the same kept result, so its count of unread
    // rows tells how much the pages have read.
    const auto grid = compute().take();
    const auto lastPage = static_cast<std::uint32_t>(countPages());
    // Counting the pages needs the number and height of the rows but not their values, so nearly
    // all rows are still unread. Showing the last page and then the first reads the rows near them
    // and leaves the middle alone.
    EXPECT_GT(grid->getNUnreadRows(), 500U);
    EXPECT_THAT(dumpPage(lastPage), testing::HasSubstr("\"600.00\""));
    EXPECT_THAT(dumpPage(1), testing::HasSubstr("\"7.00\""));
    EXPECT_GT(grid->getNUnreadRows(), 400U);

    getDocument().setSaveDataWithReport(true);
    // Saving has to read the rest. Rows 7, 301 and 600 are looked for afterwards without the cube,
    // one of them from a part that no page has shown.
    reopen();
    cube.reset();
    EXPECT_THAT(dumpGrid(), testing::HasSubstr("\n7: - - 7 - -\n"));
    EXPECT_THAT(dumpGrid(), testing::HasSubstr("\n301: - 301 - - -\n"));
    EXPECT_THAT(dumpGrid(), testing::EndsWith("\n600/last: 600 - - - -"));
}

// Two columns name the members of the two levels and five hold values, so the four commas at the
// end stand for empty cells.
TEST_F(LongOlapGrid, isExportedWhole) { EXPECT_THAT(exportValues(), testing::HasSubstr("\n600,last,600,,,,")); }

TEST_F(LongOlapGrid, isNeitherKeptNorSavedAfterAFailedRead)
{
    constexpr std::uint32_t lastPage = 1000; // is lowered
    const auto first = compute().take();
    EXPECT_NE(dumpPage(1), "error");
    // Page 1 has its rows by now, and the last page has to read others. That read fails, which
    // must spoil the whole grid: nothing is written, and compute() gives another grid than first,
    // even when the table is back.
    cube->data.run("ALTER TABLE t RENAME TO away");
    EXPECT_EQ(dumpPage(lastPage), "error");
    EXPECT_TRUE(getGrids().writeGrids(builder().definition).take().empty());

    cube->data.run("ALTER TABLE away RENAME TO t");
    EXPECT_NE(compute().take(), first);
    EXPECT_THAT(dumpPage(lastPage), testing::HasSubstr("\"last\""));
}

// A failed query may leave a grid out of the stream, but a cancelled one may not: writeGrids() has
// to report the cancel, or the file would silently lack the grid. The grid is computed before the
// cancel, so that what remains for the save is reading the rows.
TEST_F(LongOlapGrid, isNotLeftOutWhenItsSaveIsCancelled)
{
    const auto grid = compute().take();
    const RDReportDefinition& definition = builder().definition;
    getDocument().isJobCancelled = true;
    DBDatabaseDefinition::of(definition).requestCancel();
    EXPECT_EQ(getGrids().writeGrids(definition).code(), codes::userCancelled);
}

// An instance ties a view to one place of a grid, which is known by the grid and the member names
// of its qualify conditions. Here the instance hides USA, and the grid's own definition doesn't.
TEST_F(OlapGrids, aSavedInstanceGivesItsPlaceAViewOfItsOwn)
{
    const RDOlapGridObject& grid = addGrid(makeView({u"Place"}, {u"Product"}));
    report(u"ReadRecords");
    // This is a copy. Excluding USA in the grid's own view would show the same rows and prove
    // nothing, and USA could not return at the end.
    OlapView view = *grid.getDefinition().view;
    view.findDimension(u"Place")->excluded = {u"[Place].[USA]"};
    std::vector<KTString> members;
    for (const auto& condition : grid.getDefinition().qualifyConditions)
        members.push_back(condition->getMemberName());
    getGrids().addInstance({&grid, members, view});
    getDocument().setSaveDataWithReport(true);
    // The first turn saves the instance that was added here, the second the one that was loaded
    // from a file.
    for (int i = 0; i < 2; ++i) {
        reopen();
        ASSERT_EQ(getGrids().getInstances().size(), 1U);
        EXPECT_EQ(getGrids().getInstances()[0].view.toXml(), view.toXml());
        EXPECT_EQ(getGrids().getInstances()[0].memberNames, members);
        EXPECT_EQ(dumpGrid(), "Coffee Tea\nCanada: 60 42.5");
    }
    report(u"DiscardSavedData");
    EXPECT_EQ(dumpGrid(), "Coffee Tea\nCanada: 60 42.5\nUSA: 80 30");
}

// The four checks combine the form with the presence of a chart. Without a chart the older form
// keeps its results through ReadRecords and the newer one doesn't. With a chart it is the other
// way round.
TEST_F(OlapGrids, aGridOfTheOlderFormKeepsItsResultsOnlyWhileNothingAsksTheCube)
{
    RDOlapGridDefinition& definition = addGrid(makeView({u"Place"}, {u"Product"})).getDefinition();
    // A selection object in the first column group makes the grid one of the older form, and null
    // makes it one of the newer form.
    auto setForm = [&](bool isOlder) {
        definition.getGroup(RDGridAxis::columns, 0).selection =
            isOlder ? std::make_shared<RDOlapDimensionSelection>() : nullptr;
    };
    auto isKept = [&] {
        report(u"ReadRecords");
        return !getGrids().writeGrids(builder().definition).take().empty();
    };
    dumpGrid();
    setForm(true);
    EXPECT_TRUE(isKept());
    setForm(false);
    EXPECT_FALSE(isKept());
    // The check before has left no results, so they are computed again.
    dumpGrid();
    addChart({u"Place", 1, Selection::onRow});
    EXPECT_TRUE(isKept());
    setForm(true);
    EXPECT_FALSE(isKept());
}

// Each byte is changed once, and the stream is cut after each byte. A changed byte may or may not
// make the read fail, so that result is ignored, but the program must survive it. A cut stream has
// to fail. The last turn ends with the whole stream, whose results the dump at the end needs.
TEST_F(OlapGrids, aDamagedStreamCostsOnlyTheGrids)
{
    auto view = makeView({u"Time"}, {u"Product"});
    view->findDimension(u"Time")->selectLevels({2, 2});
    addGrid(view);
    const std::string expected = dumpGrid();
    const RDReportDefinition& definition = builder().definition;
    DSOlapGridManager& grids = getGrids();
    const std::vector<std::byte> content = grids.writeGrids(definition).take();
    for (std::size_t i = 0; i < content.size(); ++i) {
        std::vector<std::byte> damaged = content;
        damaged[i] ^= std::byte {0x81};
        (void)grids.readGrids(damaged, definition);
        EXPECT_TRUE(grids.readGrids(std::span(content).first(i + 1), definition).failed() == (i + 1 < content.size()));
    }
    cube.reset();
    EXPECT_EQ(dumpGrid(), expected);
}

// --- Charts and maps

TEST_F(OlapGrids, chartsArrangeTheirConditions)
{
    using enum Selection;
    // The first condition gives the groups of the chart and the second the values in each,
    // whatever axes they are on. A condition has a dimension, a level and a selection. Cities can
    // be asked for though the grid shows only countries, and the two quarters called Q1 stay
    // separate groups.
    struct {
        std::vector<KTString> rows;
        Condition first, second;
        const char* values;
    } const cases[] = {
        {{u"Place"}, {u"Time", 1, onColumn}, {u"Place", 1, onRow}, "1997=40/60 1998=62.5/50"},
        {{u"Place"}, {u"Place", 2, onRow}, {u"Time", 0, onColumn}, "Toronto=40/62.5 LA=20/50 NY=40/"},
        {{u"Place"}, {u"Time", 2, onColumn}, {u"Place", 1, onRow}, "Q1=/30 Q2=40/30 Q1=62.5/50"},
        {{u"Place", u"Product"}, {u"Place", 1, onRow}, {u"Product", 1, onRow}, "Canada=60/42.5 USA=80/30"},
        {{u"Place", u"Product"}, {u"Product", 1, onRow}, {u"Place", 1, onRow}, "Coffee=60/80 Tea=42.5/30"},
    };
    for (const auto& [rows, first, second, values] : cases) {
        report = application(u"NewReport");
        addGrid(makeView(rows, {u"Time"}));
        addChart(first, second);
        EXPECT_EQ(dumpCharts(), values);
    }
}

// The filter on 1998 drops NY, which sold nothing that year, and the sort by 1997 puts LA with 20
// before Toronto with 40.
TEST_F(OlapGrids, chartsTakeQualificationsFiltersAndSorts)
{
    auto view = makeView({u"Place"}, {u"Time"});
    view->findDimension(u"Place")->selectLevels({2, 2});
    view->addSort({{u"[Time].[1997]"}, OlapSortEntry::Kind::ascending});
    view->addFilter({{u"[Time].[1998]"}, OlapFilter::Kind::greater, 1});
    RDOlapGridDefinition& definition = addGrid(view).getDefinition();
    auto qualify = [&](RDOlapValueGridDefinition& chart, const KTString& member) {
        chart.qualifications.push_back(std::make_unique<RDOlapGridQualifyDimCondition>(
            *definition.getGroup(RDGridAxis::rows, 0).getDimensionField(), member));
    };
    addChart({u"Place", 0, Selection::allRows}, {u"Time", 0, Selection::allColumns});
    qualify(addChart({u"Time", 1, Selection::onColumn}), u"[Place].[USA]");
    // Both conditions are of Time, so each year has a value for each of the three quarters. Those
    // of the other year are empty: 1997 has 30/30/ and 1998 has //50. The total of 60 for USA in
    // 1997 still counts NY, which the filter hides.
    qualify(addChart({u"Time", 1, Selection::onColumn}, {u"Time", 2, Selection::onColumn}), u"[Place].[USA]");
    const std::string expected = "LA=20/50 Toronto=40/62.5 | 1997=60 1998=50 | 1997=30/30/ 1998=//50";
    EXPECT_EQ(dumpCharts(), expected);
    reopen();
    EXPECT_EQ(dumpCharts(), expected);

    // The charts outlive their grid, without values.
    report(u"Sections")[u"RH"](u"DeleteObject", 1);
    EXPECT_THAT(formatPages().at(0)->dump().toUtf8(), testing::HasSubstr("Chart at"));
    EXPECT_EQ(dumpCharts(), "");
}

// The chart has no Time, but filter and sort still look at 1998: LA has 50 there, Toronto 62.5 and
// NY nothing. The values themselves are over both years, such as 40 + 2.5 = 42.5 for tea in
// Toronto.
TEST_F(OlapGrids, aChartKeepsFiltersAndSortsOfADimensionThatItLacks)
{
    auto view = makeView({u"Product", u"Place"}, {u"Time"});
    view->findDimension(u"Place")->selectLevels({2, 2});
    view->addSort({{u"[Time].[1998]"}, OlapSortEntry::Kind::ascending});
    view->addFilter({{u"[Time].[1998]"}, OlapFilter::Kind::greater, 1});
    addGrid(view);
    addChart({u"Product", 1, Selection::onRow}, {u"Place", 2, Selection::onRow});
    EXPECT_EQ(dumpCharts(), "Coffee=50/60 Tea=20/42.5") << "LA before Toronto, and no NY";
}

TEST_F(OlapGrids, aMapCombinesTheRegionsBelowItsMembers)
{
    std::filesystem::create_directory(folder / "outlines");
    // The streams are temporaries and close at the end of their statements, so both files are
    // complete before the settings are used.
    std::ofstream(folder / "outlines/Arbor.geojson") << testCountry::makeRegions();
    std::ofstream(folder / "user.ini") << "[Maps]\nFolder = " << folder / "outlines"
                                       << "\n";
    setenv("MOBELUX_SETTINGS", folder.getPath().c_str(), 1);
    plat::setSettingsLocation({}, {});
    // Each region of the outlines is a city here. The first three belong to Upper and the other
    // five to Lower, names that stand for groups of regions, so a map by country has to join the
    // outlines of its cities.
    std::string sql = "CREATE TABLE Sales (year, quarter, country TEXT, city TEXT, product, amount REAL);";
    for (int i = 0; i < 8; ++i) {
        sql += std::string("INSERT INTO Sales VALUES (1, 1, '") + (i < 3 ? "Upper" : "Lower") + "', '"
            + testCountry::regions[i] + "', 1, " + std::to_string(i + 1) + ");";
    }
    cube.emplace(sql.c_str());
    addGrid(makeView({u"Place"}, {u"Measures"}));
    TestBuilder design = builder();
    RDSection& section = design.reportFooter();
    for (Twips top = 0; auto [level, valueKind] : {std::pair(2U, 0), {1U, 0}, {1U, RDOlapGridConditions::asShown}}) {
        auto values = makeValues({u"Place", level, Selection::onRow});
        values->valueKind = valueKind;
        auto map = std::make_unique<RDMapObject>(
            section, std::make_shared<RDMapDefinition>(design.definition, std::move(values)));
        design.definition.insertObject(std::move(map), section, {0, top, 5400, top + 3600});
        top += 3700;
    }
    section.growToObjects();

    int pictures = 0;
    toPage(report(u"PageEngine")(u"CreatePageGenerator", groupPath())(u"Pages")[1](u"RenderEPF", +vxUISafeArrayType))
        .forEachObject(
            [&](const pages::Object& object, const pages::Section&) { pictures += object.picture != nullptr; });
    // Two of the three maps on the page have a picture.
    EXPECT_EQ(pictures, 2);
    exportPdfText("maps.pdf");
    // The variable belongs to the process and would otherwise reach the tests that run after this
    // one.
    unsetenv("MOBELUX_SETTINGS");
}

} // namespace
