/*
 * Checks how cross-tabs are laid out on pages. A test sets up a small cross-tab, chooses the page
 * size or the style, lets TestPages format the report, and compares the texts or places of the
 * resulting grid objects, whose pieces hold strips, headings and cells. The run keeps what it has
 * formatted, so after a change to the report run.info is reset or startAnew called before pages
 * are asked for again. At the end, random cross-tabs are compared with sums that are computed
 * apart from the report.
 */
#include "TestPages.h"
#include "messages/gridpages.h"
#include "print/format/grids/PFFormattedGridObject.h"
#include "print/format/grids/PFGridView.h"
#include "print/format/objects/PFFormattedSubReportObject.h"
#include "reportdef/TestCrossTab.h"
#include "reportdef/format/RDConditionFormulaTypes.h"
#include "reportdef/text/RDScriptTextLayout.h"

#include <gmock/gmock.h>

#include <numeric>
#include <random>

namespace {

using enum RDGridAxis;
using testing::HasSubstr;

// The sums are 7 for DE, 8 for FR and 15 in all; by kind they are 5 for x, 10 for y and 0 for z.
// Nice and z have just the one record with 0, so they make a row and a column that suppressEmpty
// can remove.
constexpr const char* citySales = "create table t (land varchar(9), city varchar(9), kind varchar(9), n int);"
                                  "insert into t values ('DE','Bonn','x',1), ('DE','Kiel','y',2), ('DE','Kiel','x',4),"
                                  "('FR','Lyon','y',8), ('FR','Nice','z',0)";

// Looks at the objects directly in the sections. A cross-tab in a subreport is found by passing
// the page embedded there. The pointers are good as long as the page lives.
std::vector<const PFFormattedGridObject*> findGrids(const PFFormattedPage& page)
{
    std::vector<const PFFormattedGridObject*> grids;
    for (const auto& section : page.getSections()) {
        for (const PFObjectPtr& object : section->getObjects()) {
            if (const auto* grid = dynamic_cast<const PFFormattedGridObject*>(object.get()))
                grids.push_back(grid);
        }
    }
    return grids;
}

// The cross-tab in the report header has the groups land and city in its rows, kind in its columns
// and the sum of n in its cells. A test that wants it out of the way hides the header and adds
// another one elsewhere.
class GridPages : public testing::Test {
protected:
    // Returns the texts of each page, and of each line of it from left to right.
    std::string lines()
    {
        std::string result;
        for (const PFPagePtr& page : run.pages()) {
            for (const PFFormattedGridObject* grid : findGrids(*page)) {
                result += result.empty() ? "" : " ||";
                // A change of top starts a new line. This needs the objects row by row, as
                // collectObjects gives them, and notSet lets the first object do without a slash.
                for (Twips top = notSet; const PFFormattedReportObject* object : grid->collectObjects()) {
                    KTString shown = object->getDisplayText();
                    shown.replace(u".00", u"");
                    shown.trim();
                    result += top == notSet || object->top == top ? " " : " / ";
                    result += shown.toUtf8();
                    top = object->top;
                }
            }
        }
        return result;
    }
    Twips getRowHeight() const { return crossTab.getDefinition().getBodyCell()->size.height; }
    // The given size is that of the body: the margins take up the rest of the paper. Many tests
    // build the height from the extent of the headings and a number of rows, which decides where
    // the page breaks.
    void setPage(TwipSize size)
    {
        const TwipSize paper = run.report.definition.page.getSize();
        run.report.definition.page.setMargins({0, paper.width - size.width, 0, paper.height - size.height});
        run.info = nullptr;
    }
    RDGridStyle& restyle()
    {
        run.info = nullptr;
        return crossTab.style;
    }

    DataFile data {citySales};
    TestPages run {data, {12000, 12000}};
    RDCrossTabObject& crossTab =
        addCrossTab(run.report, run.use(run.report.reportHeader()), {u"t.land", u"t.city"}, {u"t.kind"}, {u"t.n"});
};

TEST_F(GridPages, totalsFollowOrPrecedeTheirGroups)
{
    EXPECT_EQ(lines(),
        " x y z Total / DE Bonn 1 0 0 1 / Kiel 4 2 0 6 / Total 5 2 0 7"
        " / FR Lyon 0 8 0 8 / Nice 0 0 0 0 / Total 0 8 0 8 / Total 5 10 0 15");
    // Column z and the row of Nice hold nothing but 0 and vanish, while the totals now come before
    // their groups.
    restyle().totalsFirst = {true, true};
    restyle().suppressEmpty = {true, true};
    EXPECT_EQ(
        lines(), " Total x y / Total 15 5 10 / DE Total 7 5 2 / Bonn 1 1 0 / Kiel 6 4 2 / FR Total 8 0 8 / Lyon 8 0 8");
    // Indented, a land and its subtotals share a line without the word Total, and the cities
    // follow below. Suppressing the row grand totals takes away the column with 15, 7 and so on,
    // not the line of totals at the top.
    restyle().indentLabels.rows = true;
    restyle().suppressRowGrandTotals = true;
    crossTab.layout();
    EXPECT_EQ(lines(), " x y / Total 5 10 / DE 5 2 / Bonn 1 0 / Kiel 4 2 / FR 0 8 / Lyon 0 8");
}

// Returns whether an object shows all of its text.
bool isWhole(const PFFormattedReportObject& object)
{
    // A text with a line layout is whole if no line was left out and several lines fit in the
    // height. For a single line the height isn't looked at. Other objects are measured as one
    // line, which has to fit in the width.
    if (const auto* lines = dynamic_cast<const PFFormattedLinesObject*>(&object))
        return lines->getLineCount() == lines->getLayout()->getLineCount()
            && (lines->getLineCount() == 1 || lines->getLayout()->getHeight() <= object.height);
    return object.getLook().fontColour->font->getWidth(object.getDisplayText()) <= object.width;
}

TEST_F(GridPages, namesAreWhole)
{
    // isSized stands for columns that somebody has sized, where names get no more room and break
    // more often. "Rossi und Söhne Maschinenbau" takes one line on a page of 12000 twips, two on
    // one of 7000, and four in a sized column.
    struct {
        bool isSized;
        Twips page;
        const char* city; // with a '|' where it takes a new line
        const char* kind;
    } const cases[] = {
        {false, 7000, "United Kingdom", "Überseegebiete"},
        {false, 7000, "Rossi und Söhne |Maschinenbau", "Insurance |and Banking"},
        {false, 12000, "Rossi und Söhne Maschinenbau", "Insurance and |Banking"}, // The page has room for that.
        {false, 7000, "Donaudampfschifffahrtsgesell|schaft", "Nord"},
        {false, 7000, "서울특별시", "東京都千代田"},
        {false, 7000, "ราคา", "株式会社日本橋三|越本店"},
        {true, 12000, "Rossi und |Söhne |Maschinen|bau", "Überseegebie|te"},
        {true, 12000, "ローマ字と|漢字の名前", "خاص"},
    };
    for (const auto& [isSized, width, city, kind] : cases) {
        auto plain = [](std::string text) {
            std::erase(text, '|');
            return text;
        };
        SCOPED_TRACE(city);
        DataFile names("create table t (land varchar(99), city varchar(99), kind varchar(99), n int)");
        names.run(
            ("insert into t values ('DE', '" + plain(city) + "', '" + plain(kind) + "', 1), ('DE', 'Bonn', 'x', 2)")
                .c_str());
        TestPages report(names, {width, 12000});
        addCrossTab(
            report.report, report.use(report.report.reportHeader()), {u"t.land", u"t.city"}, {u"t.kind"}, {u"t.n"})
            .fitsNames = !isSized;
        const PFPagePtr page = report.page(1);
        std::set<std::string> shown;
        for (const RDGridAxis axis : bothAxes) {
            for (const PFGridHeading& heading : findGrids(*page).at(0)->getPieces()[0].getHeadings(axis)) {
                EXPECT_TRUE(isWhole(*heading.object)) << heading.object->getDisplayText().toUtf8();
                std::string text;
                const auto* lines = dynamic_cast<const PFFormattedLinesObject*>(heading.object.get());
                for (std::int32_t line = 0; lines && line < lines->getLineCount(); ++line)
                    text += (line > 0 ? "|" : "") + KTString(lines->getLayout()->getLineText(line)).toUtf8();
                shown.insert(lines ? text : heading.object->getDisplayText().toUtf8());
            }
        }
        // Headings such as DE, Bonn and Total are shown too, so the two names need just be among
        // them.
        EXPECT_THAT(shown, testing::IsSupersetOf({std::string(city), std::string(kind)}));
        (void)report.draw(1);
    }
}

// The room for names is that of the fonts and texts that formulas choose. Measuring them leaves no trace in variables.
TEST_F(GridPages, namesThatFormulasChangeAreWhole)
{
    const RDCrossTabDefinition& definition = crossTab.getDefinition();
    auto decide = [&](RDGridAxis axis, std::size_t level, RDFormattingKind kind, RDResultKind result, auto text) {
        definition.getGroup(axis, level)
            .getHeaderFieldObject()
            ->setConditionFormula(kind, &run.report.condition(kind, result, text));
    };
    using enum RDFormattingKind;
    decide(rows, 1, displayString, RDResultKind::text,
        u"if CurrentFieldValue = 'FR' then 'the French Republic' else CurrentFieldValue");
    // Counts in n how often the heading of a city is printed. There are four cities, so the footer
    // must show 4.00; a measuring pass that left its count behind would make it more.
    decide(rows, 2, fontSize, RDResultKind::number,
        u"whilePrintingRecords; global numberVar n := n + 1; if CurrentFieldValue = 'Kiel' then 30 else 10");
    decide(columns, 1, fontSize, RDResultKind::number, u"if CurrentFieldValue = 'y' then 40 else 10");
    run.put(run.use(run.report.reportFooter()), u"whilePrintingRecords; global numberVar n");
    for (const bool isSized : {false, true}) {
        crossTab.fitsNames = !isSized;
        run.info = nullptr;
        const PFPagePtr page = run.page(1);
        int count = 0;
        const PFGridPiece& piece = findGrids(*page).at(0)->getPieces()[0];
        for (const RDGridAxis axis : bothAxes) {
            for (const PFGridHeading& heading : piece.getHeadings(axis)) {
                EXPECT_TRUE(isWhole(*heading.object)) << heading.object->getDisplayText().toUtf8();
                // Counts the headings made from the same field as that of the first row, which is
                // a city, so four are expected.
                count += heading.shown == &*piece.getStrips(rows)[0].level->heading;
                const RDFontColourInstance* font = heading.object->getLook().fontColour.get();
                EXPECT_TRUE(!font || font->font->getHeight() <= heading.object->height);
            }
        }
        EXPECT_EQ(count, 4);
        EXPECT_THAT(run.textsOf(*page), testing::EndsWith(" 4.00"));
        (void)run.draw(1);
    }
}

// Columns that nobody has sized grow for their numbers, and give up spare room if the page then has room for all.
TEST_F(GridPages, numbersAreWhole)
{
    const Twips column = crossTab.getDefinition().getBodyCell()->size.width;
    // There is room for the row labels and three columns, but x, y, z and Total are four. At their
    // given width they need a second piece; if nobody has sized them, they shrink to fit in one.
    setPage({toTwips(crossTab.getLabelExtent(rows)) + 3 * column, 12000});
    for (const bool isSized : {true, false}) {
        crossTab.fitsNames = !isSized;
        run.info = nullptr;
        EXPECT_EQ(findGrids(*run.page(1)).at(0)->getPieces().size(), isSized ? 2u : 1u);
    }

    // The sum of -4000000000 needs a wide column, and is too large for 32 bits.
    DataFile large("create table t (city varchar(9), kind varchar(9), n int);"
                   "insert into t values ('Bonn','x',-2000000000), ('Bonn','x',-2000000000)");
    for (const bool isRedBelowZero : {false, true}) {
        TestPages report(large, {12000, 12000});
        RDCrossTabObject& sums =
            addCrossTab(report.report, report.use(report.report.reportHeader()), {u"t.city"}, {u"t.kind"}, {u"t.n"});
        sums.fitsNames = true;
        for (std::size_t i = 0; isRedBelowZero && i < sums.getDefinition().getCells().size(); ++i) {
            sums.getDefinition().getCells()[i]->content[0].setConditionFormula(RDFormattingKind::fontColour,
                &report.report.condition(RDFormattingKind::fontColour, RDResultKind::colour,
                    u"if CurrentFieldValue < 0 then vxRed else vxBlack"));
        }
        const PFPagePtr page = report.page(1);
        for (const PFGridPiece::CellObject& cell : findGrids(*page).at(0)->getPieces()[0].getCellObjects())
            EXPECT_TRUE(isWhole(*cell.object)) << cell.object->getDisplayText().toUtf8();
    }
}

// Texts and times in the cells need room as well: in width, and for the lines of texts also in height.
TEST_F(GridPages, textsAndTimesInCellsAreWhole)
{
    const DataFile notes(
        "create table t (city varchar(9), kind varchar(9), note varchar(99), moment datetime);"
        "insert into t values ('Bonn','x','Physics for the upper forms, with laboratory','2024-12-26 23:45:59'),"
        "('Bonn','y','Music\nroom 12\nbring your own recorder','2024-01-02 03:04:05'), ('Kiel','x','-',null)");
    TestPages report(notes, {12000, 12000});
    RDCrossTabObject& plan =
        addCrossTab(report.report, report.use(report.report.reportHeader()), {u"t.city"}, {u"t.kind"});
    plan.fitsNames = true;
    addSummary(plan, report.field(u"note"), RDSummaryOperation::maximum);
    addSummary(plan, report.field(u"moment"), RDSummaryOperation::maximum);
    const PFPagePtr page = report.page(1);
    const PFGridPiece& piece = findGrids(*page).at(0)->getPieces()[0];
    const PFFormattedReportObject* before = nullptr;
    for (const auto& [object, strip] : piece.getCellObjects()) {
        const std::string text = object->getDisplayText().toUtf8();
        EXPECT_TRUE(isWhole(*object)) << text;
        // A row grows with its tallest text, so the object has to lie within the strip that its
        // cell belongs to.
        const TwipRect row = piece.getRect(rows, piece.getStrips(rows)[strip.rows]);
        EXPECT_TRUE(object->top >= row.top && object->top + object->height <= row.bottom) << text;
        EXPECT_TRUE(!before || before->getRect().intersectionWith(object->getRect()).isEmpty()) << text;
        before = object.get();
    }
    // Three rows by three columns with two summaries would make 18 objects. Kiel has no record for
    // y, which takes away two, and no time for x or in its total, which takes away two more.
    EXPECT_EQ(piece.getCellObjects().size(), 14u);
    (void)report.draw(1);
}

TEST_F(GridPages, columnsOfShortTextsAreNarrowIfThePageNeedsIt)
{
    std::string roster = "create table t (name varchar(9), day varchar(2), shift varchar(9));";
    for (int day = 1; day <= 31; ++day)
        roster += "insert into t values ('Ann','" + std::to_string(day) + "','F');";
    const DataFile shifts(roster.c_str());
    // 31 days and a total make 32 columns. On 16100 twips that leaves about 500 for each, even
    // before the label of the row, so the columns have to shrink towards their short texts to stay
    // in one piece.
    for (const auto& [width, pieces] : {std::pair {16100, 1u}, {9500, 2u}}) { // A4 in landscape and upright
        TestPages report(shifts, {width, 9000});
        RDCrossTabObject& month =
            addCrossTab(report.report, report.use(report.report.reportHeader()), {u"t.name"}, {u"t.day"});
        month.fitsNames = true;
        addSummary(month, report.field(u"shift"), RDSummaryOperation::maximum);
        EXPECT_EQ(findGrids(*report.page(1)).at(0)->getPieces().size(), pieces);
    }
}

TEST_F(GridPages, eachPageRepeatsTheColumnHeadingsAndTheOuterGroup)
{
    // Below the headings there is room for four rows: Bonn, Kiel, the total of DE, and Lyon. Nice
    // is then the first row of the next page and needs FR beside it again.
    setPage({12000, toTwips(crossTab.getLabelExtent(columns)) + 4 * getRowHeight() + 20});
    restyle().suppressRowGrandTotals = true;
    EXPECT_EQ(lines(),
        " x y z / DE Bonn 1 0 0 / Kiel 4 2 0 / Total 5 2 0 / FR Lyon 0 8 0 ||"
        " x y z / FR Nice 0 0 0 / Total 0 8 0 / Total 5 10 0");
}

// The footer's two sections are to stay together, but the cross-tab has five rows, with the total,
// and a page has room for four. As no page can hold both, the start of the cross-tab must follow
// the title instead of leaving it alone on its page.
TEST_F(GridPages, aTitleStaysAboveACrossTabThatFitsNoPage)
{
    run.hide(run.report.reportHeader());
    RDSection& title = run.report.reportFooter();
    run.put(run.report.details(), run.field(u"n"));
    run.put(title, u"'title'");
    RDSection& below = run.use(run.report.definition.addSection(title.getArea()));
    addCrossTab(run.report, below, {u"t.city"}, {}, {u"t.n"});
    title.getArea().options.change().keepTogether = true;
    setPage({12000, toTwips(crossTab.getLabelExtent(columns)) + 4 * getRowHeight()});
    EXPECT_THAT(run.texts(), HasSubstr("title Total Bonn"));
}

TEST_F(GridPages, aCrossTabWithoutValuesIsBlank)
{
    require(run.report.select(u"{t.n} > 100"));
    crossTab.style.suppressRowGrandTotals = crossTab.style.suppressColumnGrandTotals = true;
    run.put(run.report.reportFooter(), u"'end'");
    // Leaves out empty markers. That makes two sections, the header with the empty cross-tab and
    // the footer, until suppressIfBlank takes the header away.
    auto countSections = [&] {
        return std::ranges::count_if(
            run.page(1)->getSections(), [](const auto& section) { return !section->isEmptyMarker(); });
    };
    EXPECT_EQ(countSections(), 2);
    run.set(run.report.reportHeader(), &RDSectionOptionsInstance::suppressIfBlank);
    run.startAnew();
    EXPECT_EQ(countSections(), 1);
}

TEST_F(GridPages, aRowThatFitsNoPageIsAnError)
{
    // The page is as high as the headings and one row, and that isn't enough for a row.
    setPage({12000, toTwips(crossTab.getLabelExtent(columns)) + getRowHeight()});
    std::uint32_t number = 1;
    // The formatter returns a code; require turns it into the exception whose message is compared.
    const KTCode code = PFPageFormatter(run.startAnew(), {}).getPage(number).code();
    EXPECT_THAT([&] { require(code); }, testing::ThrowsMessage<std::runtime_error>(HasSubstr("31568")));
}

TEST_F(GridPages, repeatedHeadersGiveWay)
{
    run.hide(run.report.reportHeader());
    RDGroupAreaPair& pair = run.group(u"land");
    pair.repeatGroupHeader = true;
    // The header takes 3000 of the 3100 twips of a page. Repeated above the cross-tab it would
    // leave no room for a row, so the cross-tab goes without it.
    run.put(run.report.header(pair), u"'h'", {0, 0, 1440, 3000});
    addCrossTab(run.report, run.use(run.report.footer(pair)), {u"t.city"}, {}, {u"t.n"});
    setPage({12000, 3100});
    EXPECT_EQ(lines(), " Total / Bonn 1 / Kiel 6 / Total 7 || Total / Lyon 8 / Nice 0 / Total 8");
}

TEST_F(GridPages, anotherObjectMovesTheEndOfThePageUp)
{
    run.hide(run.report.reportHeader());
    run.put(run.report.details(), run.field(u"n"));
    RDSection& footer = run.use(run.report.reportFooter());
    run.set(footer, &RDSectionOptionsInstance::keepTogether, false);
    run.set(
        addCrossTab(run.report, footer, {u"t.city"}, {}, {u"t.n"}), &RDReportObjectFormatInstance::keepTogether, false);
    // The first page has room for the five records of the details, the headings, four rows and 100
    // twips. Hence the row Total stands alone on the second page at first.
    const Twips top = toTwips(crossTab.getLabelExtent(columns)) + 2 * getRowHeight() + 100;
    setPage({12000, 5 * TestPages::line + top + 2 * getRowHeight()});
    EXPECT_EQ(lines(), " Total / Bonn 1 / Kiel 6 / Lyon 8 / Nice 0 || Total / Total 15");

    // In a width of 200 twips the note grows over several lines, beyond the end of the page, and
    // it may not be divided. The page then has to end above it, at top, where just Bonn and Kiel
    // have been shown.
    RDFieldObject& note = run.put(footer, u"'a b c d e f g h'", {11000, top, 11200, top + TestPages::line});
    run.set(note, &RDReportObjectFormatInstance::canGrow);
    run.set(note, &RDReportObjectFormatInstance::keepTogether);
    run.startAnew();
    EXPECT_EQ(lines(), " Total / Bonn 1 / Kiel 6 || Total / Lyon 8 / Nice 0 / Total 15");
}

TEST_F(GridPages, groupSectionsAndSubreportsShowTheirOwnRecords)
{
    run.hide(run.report.reportHeader());
    addCrossTab(run.report, run.use(run.report.footer(run.group(u"land"))), {u"t.city"}, {}, {u"t.n"});
    EXPECT_EQ(lines(), " Total / Bonn 1 / Kiel 6 / Total 7 || Total / Lyon 8 / Nice 0 / Total 8");

    RDReportDocument& document = *require(run.report.document.createSubreport(u"Kinds"));
    run.addTable(document, data, u"t");
    TestBuilder inner(document);
    // Hides the sections of the subreport; use then brings back the one that holds the cross-tab.
    for (RDSection* section : inner.definition.getSections())
        run.hide(*section);
    addCrossTab(inner, run.use(inner.reportHeader()), {u"t.kind"}, {}, {u"t.n"});
    RDReportObject& frame = run.report.addSubreport(run.use(run.report.reportFooter()), document, {0, 0, 6000, 300});
    run.set(frame, &RDReportObjectFormatInstance::canGrow);
    run.set(frame, &RDReportObjectFormatInstance::keepTogether, false);
    run.set(run.report.reportFooter(), &RDSectionOptionsInstance::keepTogether, false);
    // The cross-tab of a land takes four rows with its heading, which leaves three of the eleven
    // for the heading, x and y of the subreport. The rest, z and Total, goes to the next page
    // under a repeated heading.
    setPage({12000, 11 * getRowHeight() + 200});
    EXPECT_THAT(run.texts(), testing::ContainsRegex(R"(Total x 5\S* *y 10\S* *\| Total z 0\S* *Total 15)"));
}

// The columns depend on the data, so a subreport's frame can't be wide enough for all of them.
TEST_F(GridPages, aWideCrossTabInASubreportGoesOnToTheRight)
{
    run.hide(run.report.reportHeader());
    // Makes the kinds k11 to k24 with the values 101 to 114, so there are 14 columns and one for
    // the total, more than fit side by side on a page.
    DataFile wide {"create table t (city varchar(9), kind varchar(9), n int);"
                   "with recursive i(n) as (select 1 union all select n + 1 from i where n < 14)"
                   "insert into t select 'Bonn', 'k' || (n + 10), n + 100 from i"};
    RDReportDocument& document = *require(run.report.document.createSubreport(u"Kinds"));
    run.addTable(document, wide, u"t");
    TestBuilder inner(document);
    for (RDSection* section : inner.definition.getSections())
        run.hide(*section);
    addCrossTab(inner, run.use(inner.reportHeader()), {u"t.city"}, {u"t.kind"}, {u"t.n"});
    RDReportObject& frame = run.report.addSubreport(run.use(run.report.reportFooter()), document, {500, 0, 5000, 300});
    run.set(frame, &RDReportObjectFormatInstance::canGrow);
    EXPECT_EQ(run.pages().at(0)->getHorizontalPageCount(), 3u);
    frame.setRect({500, 0, 12500, 300}); // which sticks out by itself
    run.startAnew();

    const std::vector<PFPagePtr> pages = run.pages();
    ASSERT_EQ(pages.size(), 1u);
    EXPECT_EQ(pages[0]->getHorizontalPageCount(), 3u);
    const auto& subreport =
        dynamic_cast<const PFFormattedInPlaceSubReportObject&>(*pages[0]->getSections().back()->getObjects().front());
    const PFFormattedGridObject& grid = *findGrids(*subreport.getEmbeddedPage()).at(0);
    // Places in the embedded page are relative to the subreport, so this is added before they are
    // compared with the report's pages.
    const Twips left = subreport.left;
    ASSERT_EQ(grid.getPieces().size(), 3u);
    // In the first check page is the left edge of the current page. The second check moves it on
    // to the right edge, so that piece and page advance together.
    for (Twips page = 0; const PFGridPiece& piece : grid.getPieces()) {
        EXPECT_GE(left + piece.getRect().left, page);
        EXPECT_LE(left + piece.getRect().right, page += pages[0]->bodySize.width);
        EXPECT_LE(piece.getRect().right, subreport.width);
    }
    (void)run.draw(1);
}

TEST_F(GridPages, theEdgeOfAPageCutsNoFirstColumn)
{
    crossTab.setRect(crossTab.getRect().offsetBy(9000, 0));
    const std::vector<PFPagePtr> pages = run.pages();
    const Twips width = pages.at(0)->bodySize.width;
    // Pages lie side by side, so dividing by the width gives the number of the page. A piece has
    // to start and end on the same one, though the cross-tab begins 9000 twips further to the
    // right.
    for (const PFGridPiece& piece : findGrids(*pages[0]).at(0)->getPieces())
        EXPECT_EQ(piece.getRect().left / width, piece.getRect().right / width);
}

TEST_F(GridPages, theLastLineOfAFullPageIsNotOnTheNext)
{
    constexpr Twips indent = 60, hairline = 20;
    const Twips column = crossTab.getDefinition().getBodyCell()->size.width;
    for (const int count : {2, 3}) {
        // The columns themselves fit with one twip to spare, but the line of 20 twips that closes
        // the last one doesn't. No piece may let that line spill onto the next page.
        const Twips width = indent + count * column + 1;
        setPage({width, 9000});
        const std::vector<PFPagePtr> pages = run.pages();
        const auto& pieces = findGrids(*pages.at(0)).at(0)->getPieces();
        ASSERT_GT(pieces.size(), 1u);
        // The first piece is left out, as it begins with the row labels and so isn't filled by
        // columns alone.
        for (const PFGridPiece& piece : pieces | std::views::drop(1))
            EXPECT_EQ(piece.getRect().left / width, (piece.getRect().right + hairline - 1) / width) << count;
    }
}

TEST_F(GridPages, aKeptCrossTabMovesToTheNextPageAsAWhole)
{
    run.put(run.report.reportHeader(), u"'first'", {11000, 0, 11900, line});
    // Three lines down, the cross-tab no longer fits on the first page, though its seven rows fit
    // on a page of their own, which has room for eight.
    crossTab.setRect(crossTab.getRect().offsetBy(0, 3 * line));
    run.report.reportHeader().growToObjects();
    run.set(run.report.reportHeader(), &RDSectionOptionsInstance::keepTogether, false);
    setPage({12000, toTwips(crossTab.getLabelExtent(columns)) + 8 * getRowHeight()});
    const std::string cut = run.texts();
    EXPECT_THAT(cut, testing::MatchesRegex("x y z Total DE Bonn .* first \\| x y z Total .*"));
    run.set(crossTab, &RDReportObjectFormatInstance::keepTogether);
    run.startAnew();
    EXPECT_THAT(run.texts(), testing::MatchesRegex("first \\| x y z Total DE Bonn [^|]*"));
}

TEST_F(GridPages, formulasSeeTheGroupsOfTheirCellOrHeading)
{
    // Works on a copy of the format and hands it back, as the object takes the formula only with
    // setObjectFormat.
    auto suppressIf = [&](RDReportObject& object, const KTString& text) {
        RDReportObjectFormat format = object.getObjectFormat();
        require(setConditionFormulaText(
            format, vxEnableSuppressConditionFormulaType, text, FLSyntax::vortane, run.report.fields()));
        object.setObjectFormat(format);
    };
    RDCrossTabDefinition& definition = crossTab.getDefinition();
    // In the body, 0 goes away wherever it stands, and the 2 of Kiel and y because its row and
    // column have the values named. The label Lyon goes but its 8 stays, so FR is followed
    // directly by 8.
    suppressIf(definition.getBodyCell()->content[0],
        u"CurrentFieldValue = 0 or (GridRowColumnValue('t.land') = 'DE' and GridRowColumnValue('t.kind') = 'y')");
    suppressIf(*definition.getGroup(rows, 2).getHeaderFieldObject(), u"CurrentFieldValue = 'Lyon'");
    restyle().suppressRowGrandTotals = restyle().suppressColumnGrandTotals = true;
    definition.getGroup(rows, 1).options.suppressSubtotal = true;
    EXPECT_THAT(run.texts(), testing::MatchesRegex(R"(x y z DE Bonn 1\S* *Kiel 4\S* *FR 8\S* *Nice)"));
}

TEST_F(GridPages, aHighlightingRuleThatNamesAMissingGroupLeavesTheNextOnesInForce)
{
    constexpr std::uint32_t red = 0x0000FF, green = 0x00FF00;
    using enum HighlightingItem::Tested;
    auto makeItem = [](HighlightingItem::Tested tested, HighlightingOperator comparison, const HighlightingValue& value,
                        std::uint32_t colour) {
        auto item = std::make_unique<HighlightingItem>(tested, comparison, value, value);
        item->fontColour = colour;
        return item;
    };
    const double five = 500;
    std::unique_ptr<HighlightingItem> items[] = {
        makeItem(gridValue, HighlightingOperator::equal, *HighlightingValue::create(RDValueType::string, u"x"), red),
        makeItem(
            ownField, HighlightingOperator::greater, *HighlightingValue::create(RDValueType::number, &five), green)};
    // A total over the kinds has no value under this name. The rule then doesn't apply and the
    // next one has to decide: Kiel's total of 6 is green, as 500 is 5 in hundredths, while its 2
    // for y gets neither colour.
    items[0]->gridValueName = u"t.kind";
    for (const auto& cell : crossTab.getDefinition().getCells())
        static_cast<RDFieldObject&>(cell->content[0]).setHighlightingItems(items);

    std::map<std::uint32_t, std::string> texts;
    for (const PFFormattedReportObject* object : findGrids(*run.pages().at(0)).at(0)->collectObjects()) {
        KTString shown = object->getDisplayText();
        shown.trim();
        if (const auto& font = object->getLook().fontColour)
            texts[font->colour] += shown.toUtf8() + " ";
    }
    EXPECT_EQ(texts[red], "1.00 4.00 5.00 0.00 0.00 0.00 5.00 ");
    EXPECT_EQ(texts[green], "6.00 7.00 8.00 8.00 8.00 8.00 10.00 15.00 "); // the totals of a land have no kind
}

TEST_F(GridPages, backgroundsAndLinesAreDrawn)
{
    RDCrossTabDefinition& definition = crossTab.getDefinition();
    // Colours are given with red in the lowest byte, whereas colourAt returns it in the highest,
    // so 0x0000FF here is 0xFF0000 below. Group 0 is the grand total, group 1 the land or the
    // kind.
    definition.getGroup(rows, 0).backgroundColour = 0x0000FF;
    definition.getGroup(rows, 1).backgroundColour = 0x00FF00;
    definition.getGroup(columns, 1).backgroundColour = 0xFF0000;
    for (RDGridLine kind : {RDGridLine::cellsHorizontal, RDGridLine::rowLabelsLeft}) {
        crossTab.style.lineStyles.setWidth(kind, 60);
        crossTab.style.lineStyles.setColour(kind, 0x00FFFF);
    }
    // The wide lines change the room that the strips need, so the layout and then the section have
    // to follow before drawing.
    crossTab.layout();
    run.report.reportHeader().growToObjects();
    const plat::Bitmap bitmap = run.draw(1);
    const PFPagePtr page = run.page(1);
    const PFGridPiece& piece = findGrids(*page)[0]->getPieces()[0];
    // Takes the colour 40 twips to the right of the column's start and, unless told otherwise, 40
    // below the row's. With -30 the point is above the row's start, on the line of 60 twips that
    // divides it from the row before.
    auto colourOf = [&](std::size_t row, std::size_t column, Twips below = 40) {
        return run.colourAt(bitmap,
            {piece.getStrips(columns)[column].along.start + 40, piece.getStrips(rows)[row].along.start + below});
    };
    EXPECT_EQ(colourOf(0, 3), 0xFFFFFFu);
    EXPECT_EQ(colourOf(2, 3), 0x00FF00u);
    EXPECT_EQ(colourOf(2, 0), 0x0000FFu); // a column lies over a row
    EXPECT_EQ(colourOf(6, 0), 0xFF0000u); // and the grand total over both
    EXPECT_EQ(colourOf(1, 0, -30), 0xFFFF00u);
    // At 30 twips from the left this hits the line beside the row labels. With 70 less it is at
    // the height of the line above Kiel, but within the label DE, which spans both cities.
    const Twips inKiel = piece.getStrips(rows)[1].along.start + 40;
    EXPECT_EQ(run.colourAt(bitmap, {30, inKiel}), 0xFFFF00u);
    EXPECT_EQ(run.colourAt(bitmap, {100, inKiel - 70}), 0x00FF00u); // no line divides the heading "DE"
}

TEST_F(GridPages, searchesAndHitTestsFindTheObjectsInside)
{
    using enum PFFormattedPage::Direction;
    const PFPagePtr page = run.page(1);
    std::vector<std::int32_t> matches;
    // A search sets at to the match, so the next one has to begin a character further on. The word
    // stands above the last column and beside the totals of DE, of FR and of the whole.
    for (PFTextPosition at; page->searchText(u"total", at, forward, KTCase::ignore, true); ++at.character)
        matches.push_back(at.character);
    ASSERT_EQ(matches.size(), 4u);
    // Section -1 starts a backward search at the end. The matches have to come in reverse order,
    // and pop_back leaves none over if both directions find the same.
    for (PFTextPosition at {.section = -1}; page->searchText(u"total", at, backward, KTCase::ignore, true);
         matches.pop_back())
        ASSERT_EQ(at.character, matches.back());
    EXPECT_TRUE(matches.empty());

    using Kind = PFFormattedGridObject::Hit::Kind;
    const PFFormattedGridObject& grid = *findGrids(*page)[0];
    const PFFormattedReportObject& kiel =
        *grid.collectObjects(crossTab.getDefinition().getGroup(rows, 2).getHeaderFieldObject())[1];
    // A heading belongs to one axis, so for Kiel the node of the columns is null. The cell to its
    // right has the same row node, and its value is the 4 for x.
    const auto heading = grid.hitTest({kiel.left, kiel.top});
    EXPECT_TRUE(heading.kind == Kind::heading && heading.object == &kiel && !heading.nodes.columns);
    const auto cell = grid.hitTest({grid.getPieces()[0].getStrips(columns)[0].along.start + 200, kiel.top});
    ASSERT_EQ(cell.kind, Kind::cell);
    EXPECT_EQ(cell.nodes.rows, heading.nodes.rows);
    EXPECT_THAT(cell.object->getDisplayText().toUtf8(), HasSubstr("4"));
    EXPECT_EQ(grid.hitTest({kiel.left - 10, kiel.top}).kind, Kind::nothing);
}

// --- Random grids

// A cross-tab over random records, with random options on random paper.
class RandomGrid {
public:
    // The choices come from m_random, so a seed that fails can be tried again. The options are set
    // before anything is formatted.
    explicit RandomGrid(unsigned seed)
        : m_random(seed)
        , m_data(makeRecords().c_str())
        , run(m_data, {between(8000, 12000), between(4500, 9000)})
        , crossTab(addCrossTab(run.report, run.use(run.report.reportHeader()), {}, {}, {u"t.n"}))
    {
        RDCrossTabDefinition& definition = crossTab.getDefinition();
        RDGridStyle& style = crossTab.style;
        for (RDGridAxis axis : bothAxes) {
            crossTab.fitsNames = oneIn(2);
            for (int level = 0; level < m_levelCounts[axis]; ++level) {
                addGroup(crossTab, axis, run.field(KTString::fromUtf8(getColumnName(axis, level))))
                    .options.suppressSubtotal = oneIn(4);
            }
            style.totalsFirst[axis] = oneIn(2);
        }
        // A second summary puts two values in a cell. The comparison later looks at the sums
        // alone.
        if (oneIn(2))
            addSummary(crossTab, run.field(u"n"), RDSummaryOperation::maximum);
        require(definition.setSummaryOrientation(static_cast<RDSummaryOrientation>(oneIn(3))));
        require(definition.showSummaryLabels(oneIn(3)));
        style.suppressRowGrandTotals = oneIn(4);
        style.suppressColumnGrandTotals = oneIn(4);
        style.repeatRowLabels = oneIn(2);
        style.keepColumnsTogether = !oneIn(5);
        for (int count = between(0, 6); count > 0; --count)
            style.lineStyles.setWidth(static_cast<RDGridLine>(between(0, gridLineCount - 1)), between(10, 90));
        crossTab.setShowCellMargins(!oneIn(4));
        // In half of the cases the cross-tab also moves down by up to 5000 twips, so that it can
        // begin near the end of a page.
        crossTab.setRect(crossTab.getRect().offsetBy(between(0, 300), between(0, 1) * between(0, 5000)));
        run.set(run.report.reportHeader(), &RDSectionOptionsInstance::keepTogether, oneIn(2));
        run.report.reportHeader().growToObjects();
    }

    // Returns the sum for each pair of shown paths, such as "r0.1 r1.0 |c0.2 Total ".
    std::map<std::string, int> computeSums() const
    {
        // Computes from the records in memory, not from the report. A record adds n to each pair
        // of a row path and a column path that it belongs to.
        std::map<std::string, int> sums;
        RDPerAxis<std::set<std::string>> paths;
        for (const Record& record : m_records) {
            for (const std::string& row : getPaths(record, rows)) {
                paths.rows.insert(row);
                for (const std::string& column : getPaths(record, columns))
                    sums[row + "|" + column] += record.n;
            }
            for (const std::string& column : getPaths(record, columns))
                paths.columns.insert(column);
        }
        // A pair of shown paths without a record still has a cell with 0. Adding 0 makes the
        // missing entries and leaves the others as they are.
        for (const std::string& row : paths.rows) {
            for (const std::string& column : paths.columns)
                sums[row + "|" + column] += 0;
        }
        return sums;
    }

private:
    struct Record {
        RDPerAxis<std::vector<std::string>> groups;
        int n;
    };

    int between(int low, int high) { return std::uniform_int_distribution(low, high)(m_random); }
    bool oneIn(int count) { return between(1, count) == 1; }
    static std::string getColumnName(RDGridAxis axis, int level)
    {
        return (axis == rows ? "r" : "c") + std::to_string(level);
    }

    // Runs while m_data is being initialised, and also fills m_levelCounts and m_records. The
    // records keep what the SQL inserts, so that computeSums knows the same data. They have three
    // names for each axis, of which the level count decides how many become groups.
    std::string makeRecords()
    {
        m_levelCounts = {between(0, 2), between(0, 3)};
        const std::string end = oneIn(3) ? " Maschinenbau und Soehne" : "";
        std::string sql = "create table t (r0 varchar(50), r1 varchar(50), r2 varchar(50), c0 varchar(50),"
                          "c1 varchar(50), c2 varchar(50), n int);";
        for (int count = between(1, 40); count > 0; --count) {
            Record& record = m_records.emplace_back(Record {{}, between(1, 20)});
            sql += "insert into t values (";
            for (RDGridAxis axis : bothAxes) {
                for (int level = 0; level < 3; ++level) {
                    const int value = between(0, axis == rows ? 5 : 2);
                    sql += "'"
                        + record.groups[axis].emplace_back(
                            getColumnName(axis, level) + "." + std::to_string(value) + (value == 1 ? end : ""))
                        + "',";
                }
            }
            sql += std::to_string(record.n) + ");";
        }
        return sql;
    }

    // Gives the paths from the grand total down to the innermost group. With two levels a record
    // of r0.1 and r1.0 has "Total ", "r0.1 Total " and "r0.1 r1.0 ", less those whose totals are
    // suppressed. The spaces at the end match what readPath puts together.
    std::vector<std::string> getPaths(const Record& record, RDGridAxis axis) const
    {
        std::vector<std::string> paths;
        std::string path;
        for (int level = 0; level <= m_levelCounts[axis]; ++level) {
            const bool isTotal = level < m_levelCounts[axis] || level == 0;
            path += level > 0 ? record.groups[axis][level - 1] + " " : "";
            if (level == 0 ? !crossTab.style.hidesGrandTotal(axis)
                           : !isTotal || !crossTab.getDefinition().getGroup(axis, level).suppressesSubtotal())
                paths.push_back(path + (isTotal ? "Total " : ""));
        }
        return paths;
    }

    // The order of the members matters: makeRecords needs m_random and fills the next two while
    // m_data is made from its result, and run then reads m_data. If m_records stood after m_data,
    // it would be constructed after it was filled and lose the records.
    std::mt19937 m_random;
    RDPerAxis<int> m_levelCounts;
    std::vector<Record> m_records;
    DataFile m_data;

public:
    TestPages run;
    RDCrossTabObject& crossTab;
};

// Reads the headings that lie beside or above the middle of a value, from the outermost, as a person would.
std::string readPath(const PFGridPiece& piece, RDGridAxis axis, const PFFormattedReportObject& value)
{
    // A heading is taken if its extent along the axis covers the middle of the value. The map
    // sorts by the place across the axis, so the outermost group comes first, as in getPaths.
    // Labels of summaries aren't part of a path and are left out.
    const RDGridLength middle = along(axis, TwipPoint {value.left + value.width / 2, value.top + value.height / 2});
    std::map<RDGridLength, std::string> names;
    for (const PFGridHeading& heading : piece.getHeadings(axis)) {
        const PFFormattedReportObject& object = *heading.object;
        const TwipPoint corner {object.left, object.top};
        const RDGridLength offset = middle - along(axis, corner);
        if (!heading.isSummaryLabel() && offset >= 0 && offset < along(axis, TwipSize {object.width, object.height}))
            names[across(axis, corner)] += object.getDisplayText().toUtf8() + " ";
    }
    std::string path;
    for (const auto& [place, name] : names)
        path += name;
    return path;
}

void expectTidyPlaces(const PFFormattedGridObject& grid, const PFFormattedPage& page)
{
    const RDGridStyle& style = grid.getGridInfo().object.style;
    const auto objects = grid.collectObjects();
    for (std::size_t i = 0; i < objects.size(); ++i) {
        const TwipRect rect = objects[i]->getRect();
        ASSERT_EQ(rect.intersectionWith(grid.getRect()), rect);
        // Objects come in the order of their tops, so the search can stop at the first that begins
        // below this one.
        for (std::size_t k = i + 1; k < objects.size() && objects[k]->top < rect.bottom; ++k)
            ASSERT_TRUE(rect.intersectionWith(objects[k]->getRect()).isEmpty());
    }
    EXPECT_LE(grid.getRect().bottom, page.bodySize.height);
    const Twips width = page.bodySize.width;
    for (const PFGridPiece& piece : grid.getPieces()) {
        for (const RDGridAxis axis : bothAxes) {
            for (const PFGridHeading& heading : piece.getHeadings(axis))
                EXPECT_TRUE(isWhole(*heading.object)) << heading.object->getDisplayText().toUtf8();
        }
        // Unless labels are repeated, the first piece alone has headings for its rows.
        EXPECT_EQ(!piece.getHeadings(rows).empty(), style.repeatRowLabels || &piece == &grid.getPieces().front());
        // A single column may be wider than a page, so a piece needs at least two for this check.
        // It also applies only if the first of them ends before the first page does.
        if (style.keepColumnsTogether && piece.getStrips(columns).size() > 1
            && piece.getStrips(columns)[0].along.end < width) {
            EXPECT_EQ(piece.getRect().left / width, piece.getRect().right / width);
        }
        constexpr Twips halfPoint = 10; // What reaches so little over the edge makes no page.
        // With a page width of 12000, a right edge at 12009 gives one page, and one at 12010 gives
        // two.
        EXPECT_EQ(page.getHorizontalPageCount(), (grid.getPieces().back().getRect().right - halfPoint) / width + 1);
    }
}

TEST(RandomGrids, showEveryCellOnceWithItsHeadings)
{
    // RANDOM_LAYOUTS sets how many seeds are tried, counted from 0; without it there are 40. One
    // more is added below in either case.
    const char* wanted = std::getenv("RANDOM_LAYOUTS");
    std::vector<unsigned> seeds(wanted ? std::stoul(wanted) : 40);
    std::iota(seeds.begin(), seeds.end(), 0U);
    seeds.push_back(357); // Its columns have two values side by side, and shrink by an odd number of twips.
    for (const unsigned seed : seeds) {
        if (HasFailure())
            break;
        SCOPED_TRACE(seed);
        RandomGrid made(seed);
        const std::vector<PFPagePtr> pages = made.run.pages();
        std::map<std::string, int> shown;
        for (const PFPagePtr& page : pages) {
            for (const PFFormattedGridObject* grid : findGrids(*page)) {
                expectTidyPlaces(*grid, *page);
                for (const PFGridPiece& piece : grid->getPieces()) {
                    // A piece without row labels is read with those of the first, as its rows lie
                    // at the same height.
                    const PFGridPiece& labelled = piece.getHeadings(rows).empty() ? grid->getPieces().front() : piece;
                    for (const auto& [value, strip] : piece.getCellObjects()) {
                        // The maximum, if there is one, has a field of its own and isn't in
                        // computeSums.
                        if (value->getInfo().field.get() != made.crossTab.getSummarizedField(0))
                            continue;
                        const std::string path =
                            readPath(labelled, rows, *value) + "|" + readPath(piece, columns, *value);
                        // A path that has been shown before makes emplace fail, so no cell may
                        // appear twice. stoi stops at the decimal point: 12.00 gives 12.
                        EXPECT_TRUE(shown.emplace(path, std::stoi(value->getDisplayText().toUtf8())).second) << path;
                    }
                }
            }
        }
        EXPECT_EQ(shown, made.computeSums());

        const KTString last = pages.back()->dump();
        // Asks a fresh run for the last page right away. It must come out as it did after the
        // pages before it had been asked for.
        made.run.startAnew();
        EXPECT_EQ(made.run.page(pages.back()->pageNumber)->dump(), last);
    }
}

} // namespace
