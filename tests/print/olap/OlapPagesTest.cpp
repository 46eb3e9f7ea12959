// OLAP grids on pages, in exports and in files, as a host sees them.
#include "components/cube/PlainSql.h"
#include "components/query/DatabaseServer.h"
#include "messages/definition.h"
#include "print/olap/OlapReport.h"
#include "reportdef/format/RDConditionFormulaTypes.h"

#include <regex>

namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using LayoutMode = RDOlapGridSectionHeadingObject::LayoutMode;

class OlapPages : public OlapReport {
protected:
    // Countries with their cities, by year and product.
    RDOlapGridObject& addSalesGrid()
    {
        auto view = makeView({u"Place"}, {u"Time", u"Product"});
        // Only USA is opened, so the rows are Canada, USA, LA and NY.
        view->findDimension(u"Place")->opened = {u"[Place].[USA]"};
        return addGrid(view);
    }
    // Leaves the given height for sections by turning the rest of the page into a margin. Sections
    // without objects get no height, or they would take some of it. It must be called after the
    // objects are added, with a height no larger than the page's.
    void setPrintableHeight(Twips height) const
    {
        RDReportDefinition& definition = builder().definition;
        for (RDSection* section : definition.getSections()) {
            if (section->getObjects().empty())
                section->setHeightValue(0);
        }
        definition.page.setMargins({0, 0, 0, definition.page.getSize().height - height});
    }

    // Cells without a value give no text, so the row of Canada has three numbers for four columns:
    // it had no coffee in 1997. A year is printed once over its two products.
    static constexpr const char* salesTexts =
        "Amount 1997 1998 Coffee Tea Coffee Tea Canada 40.00 60.00 2.50 USA 30.00 30.00 50.00 "
        "LA 20.00 50.00 NY 30.00 10.00";
};

// The same values are expected on the page, in the PDF file and in the export of values, first
// from the cube, then from files. The chart is limited to 1998 by its own qualification, while the
// grid shows both years.
TEST_F(OlapPages, isPrintedExportedAndShownWithoutItsDatabase)
{
    addSalesGrid();
    addChart({u"Place", 1, Selection::onRow}, {u"Product", 1, Selection::onColumn})
        .qualifications.push_back(std::make_unique<RDOlapGridQualifyDimCondition>(
            *getGrid().getDefinition().getGroup(RDGridAxis::columns, 0).getDimensionField(), u"[Time].[1998]"));
    auto expectValues = [&](const std::string& name) {
        SCOPED_TRACE(name);
        EXPECT_EQ(texts(), salesTexts);
        EXPECT_EQ(dumpCharts(), "Canada=60/2.5 USA=50/");
        EXPECT_THAT(exportPdfText(name + ".pdf"),
            AllOf(HasSubstr("Amount"), ContainsRegex("Canada +40.00 +60.00 +2.50"), HasSubstr("OLAP chart")));
        // The export fills each column on its own: a year is repeated over both products, and two
        // columns name the country and the city. Canada,,,40 has an empty city and then an empty
        // cell for coffee in 1997.
        EXPECT_THAT(exportValues(),
            HasSubstr(",,1997,1997,1998,1998\n,,Coffee,Tea,Coffee,Tea\nCanada,,,40,60,2.5\nUSA,,30,30,50,\n"
                      "USA,LA,,20,50,\nUSA,NY,30,10,,\n"));
    };
    expectValues("made");
    // The file without data comes first because it still needs the cube, which is removed for the
    // file with data.
    for (bool withData : {false, true}) {
        getDocument().setSaveDataWithReport(withData);
        reopen();
        EXPECT_EQ(report(u"HasSavedData").isTrue(), withData);
        if (withData)
            cube.reset();
        expectValues(withData ? "saved" : "opened");
    }
    reopen(); // saving needs no cube either
    expectValues("again");

    // Nothing is left to show now: the saved results are dropped and the cube no longer exists.
    report(u"DiscardSavedData");
    EXPECT_TRUE(compute().failed());
}

TEST_F(OlapPages, formulasOfCellsKnowTheirMembers)
{
    RDOlapGridDefinition& definition = addGrid(makeView({u"Place"}, {u"Time"})).getDefinition();
    RDReportObject& cell = definition.getBodyCell()->content[0];
    const KTString rowName = definition.getGroup(RDGridAxis::rows, 0).getName();
    { // this copy's formula belongs to no cell, and would fail the run
        RDReportObjectFormat format = cell.getObjectFormat();
        ASSERT_EQ(setConditionFormulaText(format, vxEnableSuppressConditionFormulaType,
                      u"GridRowColumnValue('" + rowName + u"') = 'Canada'", FLSyntax::vortane, builder().fields()),
            success);
        cell.setObjectFormat(format);
    }
    EXPECT_THAT(texts(), testing::EndsWith("Canada USA 60.00 50.00"));
    reopen();
    EXPECT_THAT(texts(), testing::EndsWith("Canada USA 60.00 50.00"));
}

// No page is made and no grid is dumped before the cube is gone, so the values can only have been
// computed by the save itself.
TEST_F(OlapPages, savingComputesWhatWasNeverShown)
{
    addSalesGrid();
    addChart({u"Place", 1, Selection::onRow});
    reopen();
    report(u"ReadRecords");
    getDocument().setSaveDataWithReport(true);
    reopen();
    cube.reset();
    EXPECT_EQ(texts(), salesTexts);
    // The chart has one condition, so each country lists all four columns: coffee and tea of 1997,
    // then of 1998.
    EXPECT_EQ(dumpCharts(), "Canada=/40/60/2.5 USA=30/30/50/");
}

TEST_F(OlapPages, anotherProvidersGridShowsOnlyItsStoredValues)
{
    const KTString foreign = u"<Viewpoint provider=\"other\"><Axis/></Viewpoint>";
    RDOlapGridDefinition& definition = addSalesGrid().getDefinition();
    // The values have to be computed while the grid still has a view that the cube understands.
    // The foreign view that replaces it can't be asked, only stored.
    EXPECT_EQ(texts(), salesTexts);
    definition.view = std::make_shared<OlapView>();
    ASSERT_EQ(definition.view->readXml(foreign), success);
    getDocument().setSaveDataWithReport(true);
    reopen();
    // The second time, the file is written from what was loaded. Both the values and the text of
    // the view have to survive that unchanged.
    reopen();
    EXPECT_EQ(texts(), salesTexts);
    EXPECT_EQ(getGrid().getDefinition().view->toXml(), foreign);

    // The cube is still there, but without stored values a view of another provider gives nothing
    // to ask it for.
    report(u"DiscardSavedData");
    EXPECT_EQ(compute().code(), codes::olapCubeUnavailable);
}

TEST_F(OlapPages, rowsContinueUnderTheHeadingsAndLabelsAreShownOnce)
{
    RDOlapGridObject& grid = addSalesGrid();
    const Twips row = grid.getDefinition().getBodyCell()->size.height;
    const Twips headings = grid.getHeaderSize().height;
    // There is room for the label, the headings and two rows. The third of a row left over is too
    // little for LA, which moves to the next page whole. That page repeats the column headings and
    // also USA, the country of the rows that continue, but not the label.
    setPrintableHeight(grid.getGridOffset().height + headings + 2 * row + row / 3);
    const std::string columns = "1997 1998 Coffee Tea Coffee Tea ";
    EXPECT_EQ(texts(),
        "Amount " + columns + "Canada 40.00 60.00 2.50 USA 30.00 30.00 50.00 | " + columns
            + "USA LA 20.00 50.00 NY 30.00 10.00");

    // The space above the grid is not counted this time, so label, headings and one row don't fit
    // together. The label stays alone on the first page, and each page after it takes the headings
    // and one row.
    setPrintableHeight(headings + row + row / 3);
    EXPECT_THAT(
        texts(), testing::StartsWith("Amount | " + columns + "Canada 40.00 60.00 2.50 | " + columns + "USA 30.00"));
}

// Long names may break into lines but must not lose a word, in row headings and in labels, whether
// the labels stand above the grid or beside it. Words are looked for one by one because a break
// may fall between any two.
TEST_F(OlapPages, namesOfMembersAndLabelsAreWhole)
{
    cube->data.run("UPDATE Sales SET country = 'Central African Republic' WHERE country = 'USA'");
    cube->data.run("UPDATE Sales SET product = 'Teas from India and Sri Lanka' WHERE product = 'Tea'");
    for (const LayoutMode mode : {LayoutMode::above, LayoutMode::left}) {
        auto view = makeView({u"Place"}, {u"Time"});
        view->findDimension(u"Place")->opened = {u"[Place].[Central African Republic]"};
        view->findDimension(u"Product")->current = u"[Product].[Teas from India and Sri Lanka]";
        RDOlapGridObject& grid = addGrid(view);
        ASSERT_EQ(grid.showLabels({.layoutMode = mode, .showsDimensionNames = true}), success);
        builder().reportHeader().growToObjects();
        const std::string shown = exportPdfText(mode == LayoutMode::above ? "names.pdf" : "namesBeside.pdf");
        for (const char* word : {"Central", "African", "Republic", "Measures", "Amount", "Product", "Teas", "Lanka"})
            EXPECT_THAT(shown, HasSubstr(word));
        // The next turn adds a grid to the same header, so this one has to go.
        builder().definition.deleteObject(grid);
    }
}

// The largest cell is 60,000,000,000.00, far wider than the usual amounts, and the columns have to
// grow for it. A run of number signs would show that a value didn't fit.
TEST_F(OlapPages, numbersAreWhole)
{
    cube->data.run("UPDATE Sales SET amount = amount * 1000000000");
    addSalesGrid();
    const std::string shown = exportPdfText("numbers.pdf");
    EXPECT_THAT(shown, AllOf(HasSubstr("40,000,000,000.00"), HasSubstr("2,500,000,000.00")));
    EXPECT_THAT(shown, testing::Not(HasSubstr("##")));
}

// Eight dimensions read the same column. One is on the columns, so seven remain as labels, while
// the grid has a single row. The labels are much higher than the grid and have to continue on the
// next page without it.
TEST_F(OlapPages, labelsBesideTheGridMayOutlastIt)
{
    std::string description = R"(<Cube name="c" table="Sales"><Measure name="Amount" column="amount" function="sum"/>)";
    for (char name = 'a'; name <= 'h'; ++name)
        description += std::string("<Dimension name='") + name + "'><Level name='l' key='country'/></Dimension>";
    cube.emplace(TestCube::sales, (description + "</Cube>").c_str());
    auto view = makeView({u"Measures"}, {u"a"});
    for (OlapDimension& dimension : view->getAxis(OlapAxisNumber::pages).dimensions)
        dimension.current = dimension.getUniqueName() + u".[USA]";
    RDOlapGridObject& grid = addGrid(view);
    ASSERT_EQ(grid.showLabels({.layoutMode = LayoutMode::left, .showsDimensionNames = true}), success);
    const auto lines = grid.getLabelsObject().getLines();
    // The fifth line is used below, so a wrong count has to end the test here.
    ASSERT_EQ(lines.size(), 7U);
    builder().reportHeader().growToObjects();
    exportPdfText("beside.pdf");
    // The page ends where the fifth line begins: four lines fit, and three go to the second page.
    setPrintableHeight(lines[4].position.y);

    // Words are counted without regard to order. The bar between pages must also occur once, which
    // means exactly two pages. 110.00 is the amount of USA: 30 + 30 + 50.
    std::multiset<std::string> shown;
    std::istringstream words(texts());
    for (std::string word; words >> word;)
        shown.insert(word);
    for (const char* once : {"b", "c", "d", "e", "f", "g", "h", "|", "Amount", "110.00"})
        EXPECT_EQ(shown.count(once), 1U) << once << " in " << texts();
}

// The label has one long name that grows over more lines than a page can hold. It can't be moved
// to a page where it fits, so it is divided between lines, and each word must be printed once,
// with the grid after it.
TEST_F(OlapPages, aLineOfLabelsThatNoPageHoldsIsCut)
{
    std::string member;
    // Numbers of two digits keep the words apart: word1 would also be found in word10, and the
    // count of places would be wrong.
    for (int line = 10; line < 40; ++line)
        member += " word" + std::to_string(line) + "word";
    cube->data.run(("UPDATE Sales SET product = '" + member + "'").c_str());
    auto view = makeView({u"Place"}, {u"Time"});
    view->findDimension(u"Product")->current = KTString::fromUtf8("[Product].[" + member + "]");
    RDOlapGridObject& grid = addGrid(view);
    RDTextObject& label = *grid.getLabelsObject().findElement(u"Product")->label;
    RDReportObjectFormat format = label.getObjectFormat();
    format.change().canGrow = true;
    label.setObjectFormat(format);
    setPrintableHeight(2000);

    const std::string printed = exportPdfText("cut.pdf");
    // The text of the PDF file has a form feed for each page.
    EXPECT_GT(std::ranges::count(printed, '\f'), 3);
    for (const char* once : {"word10", "word17", "word18", "word19", "word39", "Amount", "Canada"}) {
        EXPECT_NE(printed.find(once), printed.npos) << once;
        EXPECT_EQ(printed.find(once), printed.rfind(once)) << once;
    }
}

// Both switches are numbers rather than plain yes or no. -1 and 6 both mean yes but must come back
// as they were, where a conversion to bool would turn them into 1.
TEST_F(OlapPages, switchesAreStoredAsTheyWereRead)
{
    RDOlapGridObject& grid = addSalesGrid();
    grid.getDefinition().qualifiesDimensions = -1;
    ASSERT_EQ(grid.showLabels({.showsDimensionNames = 6}), success);
    reopen();
    EXPECT_EQ(getGrid().getDefinition().qualifiesDimensions, -1);
    EXPECT_EQ(getGrid().getLabelsObject().getSettings().showsDimensionNames, 6);
}

TEST_F(OlapPages, indentedDimensionsShowOneMemberEach)
{
    auto view = makeView({u"Time", u"Place"}, {u"Measures"});
    view->findDimension(u"Time")->opened = {u"[Time].[1998]"};
    // With 1997 out and 1998 and Canada opened, the rows are 1998 and Q1, each with Canada,
    // Toronto and USA.
    view->findDimension(u"Time")->excluded = {u"[Time].[1997]"};
    view->findDimension(u"Place")->opened = {u"[Place].[Canada]"};
    RDOlapGridObject& grid = addGrid(view);
    ASSERT_EQ(grid.showLabels({.layoutMode = LayoutMode::hidden}), success);
    exportPdfText("plain.pdf");
    grid.style.indentLabels.rows = true;
    // The layout depends on the style and has to be made again after the change. The export above
    // has also formatted the pages already, so that result is discarded too, or texts() could
    // still show the grid without indents.
    grid.layout();
    getDocument().discardPFInfos(KTDoc::Children::included);
    EXPECT_THAT(texts(),
        ContainsRegex("^Amount Orders Average 1998 Canada [0-9. ]+ Toronto [0-9. ]+ USA [0-9. ]+ "
                      "Q1 Canada [0-9. ]+ Toronto [0-9. ]+ USA [0-9. ]+$"));
    exportPdfText("indented.pdf");
}

// Time and Place have five members each, which makes 25 columns. They need several pages, and no
// cell or label may be lost or repeated where the grid is divided.
TEST_F(OlapPages, aWideGridShowsEachCellAndLabelOnce)
{
    auto view = makeView({u"Product"}, {u"Time", u"Place"});
    for (const char16_t* name : {u"Time", u"Place"})
        view->findDimension(name)->selectAll();
    addGrid(view);
    const std::string values = dumpGrid();
    // In the dump each cell follows a space and an empty one is a dash, so spaces minus dashes are
    // the cells with a value. The first line is skipped because its spaces separate column names.
    // In print each value has one decimal point, which is what gets counted there.
    const auto cellCount = std::ranges::count(values.substr(values.find('\n')), ' ') - std::ranges::count(values, '-');
    const std::string printed = exportPdfText("wide.pdf");
    EXPECT_GT(std::ranges::count(printed, '\f'), 1);
    EXPECT_EQ(std::ranges::count(printed, '.'), cellCount);
    EXPECT_EQ(printed.find("Amount"), printed.rfind("Amount"));
}

TEST_F(OlapPages, pageReadersGetTheLabelsBesideTheTable)
{
    addSalesGrid();
    std::vector<pages::Object::Kind> kinds;
    toPage(report(u"PageEngine")(u"CreatePageGenerator", groupPath())(u"Pages")[1](u"RenderEPF", +vxUISafeArrayType))
        .forEachObject([&](const pages::Object& object, const pages::Section&) { kinds.push_back(object.kind); });
    // The headings are two years, four products and four places. The values are three each for
    // Canada and USA and two each for LA and NY. The test stops on a wrong count, since the first
    // two kinds are read next.
    ASSERT_EQ(kinds.size(), 22U); // the label, the grid, 10 headings and 10 values
    EXPECT_EQ(kinds[0], pages::Object::Kind::text);
    EXPECT_EQ(kinds[1], pages::Object::Kind::grid);
    EXPECT_THAT(
        outputOf("cat " + exportAs(vxEFTExactRichText, "grid.rtf")), AllOf(HasSubstr("Amount"), HasSubstr("2.50")));
}

// Twenty more products are added, P10 with 1010 up to P29 with 1029. Amounts are searched from
// their second digit, such as 010.00, because a separator follows the first: 1,010.00.
TEST_F(OlapPages, aWideGridContinuesToTheRight)
{
    cube->data.run("WITH RECURSIVE n(i) AS (SELECT 10 UNION ALL SELECT i + 1 FROM n WHERE i < 29) "
                   "INSERT INTO Sales SELECT 1997, 'Q1', 'USA', 'NY', 'P' || i, 1000 + i FROM n");
    addGrid(makeView({u"Place"}, {u"Product"}));
    const std::string pdf = exportPdfText("wide.pdf");
    for (int i = 10; i < 30; ++i)
        EXPECT_THAT(pdf, AllOf(HasSubstr("P" + std::to_string(i)), HasSubstr("0" + std::to_string(i) + ".00")));
}

TEST_F(OlapPages, aSubreportKeepsItsGridWithoutTheDatabase)
{
    const Late subreport = report(u"Sections")[u"RH"](u"AddSubreportObject", u"inner", 0, 0)(u"OpenSubreport");
    RDSection& section = *objectFromVariant<RDSection>(subreport(u"Sections")[u"RH"]);
    // The grid has to be made with the definition of the subreport, so the builder is taken from
    // the document of its section and not from the main report.
    TestBuilder design(RDReportDocument::of(*section.getDocument()));
    addOlapGrid(design, section, *cube, makeView({u"Place"}, {u"Measures"}));
    EXPECT_THAT(exportPdfText("inner.pdf"), ContainsRegex("Canada +102.50"));
    getDocument().setSaveDataWithReport(true);
    reopen();
    cube.reset();
    // This time the file is written without a cube, from the values that the subreport has loaded.
    // Canada's 102.50 is its coffee of 60 and tea of 42.50.
    reopen();
    EXPECT_THAT(exportPdfText("innerSaved.pdf"), ContainsRegex("Canada +102.50"));
}

// ReadRecords reads the main report's records and no page is made, so the subreport has not run
// when the save begins. The save must run it to get the values of its grid.
TEST_F(OlapPages, savingRunsASubreportThatWasNeverShown)
{
    const Late subreport = report(u"Sections")[u"RH"](u"AddSubreportObject", u"inner", 0, 0)(u"OpenSubreport");
    RDSection& section = *objectFromVariant<RDSection>(subreport(u"Sections")[u"RH"]);
    TestBuilder design(RDReportDocument::of(*section.getDocument()));
    addOlapGrid(design, section, *cube, makeView({u"Place"}, {u"Measures"}));
    reopen();
    report(u"ReadRecords");
    getDocument().setSaveDataWithReport(true);
    reopen();
    cube.reset();
    ASSERT_TRUE(report(u"HasSavedData").isTrue());
    EXPECT_THAT(exportPdfText("innerSaved.pdf"), ContainsRegex("Canada +102.50"));
}

TEST_F(OlapPages, aCubeOnPostgreSqlReachesAllFormats)
{
    ASSERT_TRUE(DatabaseServer::postgreSql().isRunning());
    const std::string server = DatabaseServer::postgreSql().getConnectionText();
    PlainSql(u"odbc", KTString::fromUtf8(server)).run(TestCube::sales);
    // PostgreSQL turns names without quotes into lower case, so the description has to name the
    // table as sales.
    cube->describe(
        std::regex_replace(TestCube::salesDescription, std::regex("table=\"Sales"), "table=\"sales").c_str());
    const KTString connection = KTString::fromUtf8("olap:odbc:;" + server + ";CUBE=" + cube->getDescriptionPath());
    auto view = TestCube::makeView(OlapSession::open(connection).take(), {u"Place"}, {u"Time", u"Product"});
    view->findDimension(u"Place")->opened = {u"[Place].[USA]"};
    RDSection& section = builder().reportHeader();
    RDOlapGridObject::registerMaker();
    builder().definition.insertObject(
        RDOlapGridObject::create(section, RDOlapCubeInfo::describe(connection), view).take(), section, {});
    section.growToObjects();
    addChart({u"Place", 1, Selection::onRow});
    EXPECT_EQ(texts(), salesTexts);

    // The file has no password, so it shows its saved values.
    getDocument().setSaveDataWithReport(true);
    reopen();
    EXPECT_EQ(dumpCharts(), "Canada=/40/60/2.5 USA=30/30/50/");
    exportPdfText("server.pdf");
    // Each of these formats must have the label, which stands outside the grid, as well as a value
    // from inside it.
    for (auto [format, name] : {std::pair(vxEFTExactRichText, "server.rtf"), {vxEFTEditableRichText, "editable.rtf"},
             {vxEFTHTML40, "server.html"}})
        EXPECT_THAT(outputOf("cat " + exportAs(format, name)), AllOf(HasSubstr("Amount"), HasSubstr("2.50"))) << name;
    exportAs(vxEFTExcel97, "server.xls");
    exportAs(vxEFTExcelDataOnly, "data.xls");
}

// A query that the server cancels ends like one that the user cancels. The save must then fail
// with the server's message and leave no file, rather than write a report that lacks the grid.
TEST_F(OlapPages, isntLeftOutOfASaveWhenTheServerStopsItsQuery)
{
    const std::string server = DatabaseServer::postgreSql().getConnectionText();
    PlainSql sql(u"odbc", KTString::fromUtf8(server));
    sql.run("create table sold (city varchar(9), amount integer)");
    sql.run("insert into sold values ('Oslo', 7)");
    // The cube reads a view, so that the query behind it can be replaced later while the cube's
    // description stays the same.
    sql.run("create view sums as select * from sold");
    cube->describe(R"(<Cube name="c" table="sums"><Dimension name="Place"><Level name="City" key="city"/></Dimension>
        <Dimension name="Sum"><Level name="Sum" key="amount"/></Dimension>
        <Measure name="Amount" column="amount" function="sum"/></Cube>)");
    const KTString connection = KTString::fromUtf8("olap:odbc:;" + server + ";CUBE=" + cube->getDescriptionPath());
    RDSection& section = builder().reportHeader();
    RDOlapGridObject::registerMaker();
    auto view = TestCube::makeView(OlapSession::open(connection).take(), {u"Place"}, {u"Sum"});
    builder().definition.insertObject(
        RDOlapGridObject::create(section, RDOlapCubeInfo::describe(connection), view).take(), section, {});
    report(u"ReadRecords");
    getDocument().setSaveDataWithReport(true);

    // The condition makes the server cancel the very query that evaluates it, so the next read of
    // the cube is stopped each time.
    sql.run("create or replace view sums as select * from sold where pg_cancel_backend(pg_backend_pid())");
    EXPECT_THAT(report.invoke(u"SaveAs", CallKind::method, {text(path), +vxDefaultFileFormat}).error,
        HasSubstr("canceling statement due to user request"));
    EXPECT_FALSE(std::filesystem::exists(path));
    // With the plain view back, the same report can be saved, and its grid is in the file.
    sql.run("create or replace view sums as select * from sold");
    reopen();
    EXPECT_THAT(exportValues(), HasSubstr("Oslo"));
}

// A cleared selection leaves Place without members. The grid still takes a place on the page, 1500
// by 400, but shows no headings of its columns either.
TEST_F(OlapPages, aGridWithoutRowsTakesASmallArea)
{
    auto view = makeView({u"Place"}, {u"Time", u"Product"});
    view->findDimension(u"Place")->clearSelection();
    ASSERT_EQ(addGrid(view).showLabels({.layoutMode = LayoutMode::hidden}), success);
    EXPECT_THAT(formatPages().at(0)->dump().toUtf8(), ContainsRegex("Grid at [0-9,]+ size 1500x400"));
    EXPECT_THAT(exportValues(), testing::Not(HasSubstr("Tea")));
    exportPdfText("empty.pdf");
}

TEST_F(OlapPages, aHostChangesWhatAllObjectsHave)
{
    addSalesGrid();
    reopen();
    const Late grid = report(u"Sections")[u"RH"](u"ReportObjects")[1];
    EXPECT_EQ(grid(u"Kind").number(), vxOlapGridObject);
    EXPECT_EQ(grid(u"Name").string(), "OlapGrid1");
    const std::int32_t width = grid(u"Width").number();
    const std::int32_t height = grid(u"Height").number();
    // Moving the object must not change its size. The label moves along and keeps its distance of
    // 100 from the left edge, so it is found at 400.
    grid.put(u"Left", 300);
    EXPECT_EQ(grid(u"Width").number(), width);
    EXPECT_EQ(grid(u"Height").number(), height);
    EXPECT_THAT(formatPages().at(0)->dump().toUtf8(), ContainsRegex("Text at 400,[0-9]+ size [0-9x]+ .*\"Amount\""));

    for (const char16_t* name : {u"KeepTogether", u"CanGrow", u"CssClass", u"DeltaX", u"DeltaWidth", u"HorAlignment"})
        EXPECT_EQ(grid.tryCall(u"ConditionFormula", name), plat::S_OK) << KTString(name).toUtf8();
    // Conditions that a grid doesn't have are refused as a wrong argument, not accepted and
    // ignored.
    for (std::int32_t refused : {48, 66})
        EXPECT_EQ(grid.tryCall(u"ConditionFormula", refused), plat::E_INVALIDARG);
    // Once this formula is true the page has no texts, so it applies to the labels as well as to
    // the cells.
    putFormula(grid, 60, u"true");
    report(u"DiscardSavedData");
    EXPECT_EQ(texts(), "");
}

} // namespace
