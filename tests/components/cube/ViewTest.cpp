/*
 * Tests views, sessions and member names, mostly on the small Sales table of TestCube. The view
 * tests change a view, run it and compare the line of text that show makes of the result, in which
 * a failed run appears as its error number. The session tests cover cancellation, refreshing and
 * faulty descriptions. The name tests turn names and visibility expressions into text and back,
 * with delimiters inside them.
 */
#include "components/cube/TestCube.h"
#include "cube/OlapResult.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/grids.h"
#include "messages/ktlib.h"
#include "messages/olap.h"

#include <sstream>
#include <thread>

namespace {

using enum OlapAxisNumber;

// Members stand from the innermost outwards, so each one is put in front of the text: Canada and
// then Coffee give Coffee/Canada.
std::string describePosition(const OlapPosition& position)
{
    KTString text;
    for (const OlapMember* member : position.members)
        text = member->caption + (text.isEmpty() ? u"" : u"/") + text;
    for (std::u16string_view note : {position.filters, position.sorts})
        text += note.empty() ? KTString() : KTString(u"(") + note + u")";
    return text.toUtf8();
}

// "1997 1998 | Canada 40 62.5 | USA 60 50"
std::string show(const OlapView& view)
{
    KTResult<std::shared_ptr<OlapResult>> run = view.run();
    if (run.failed())
        return "error " + std::to_string(run.code().value());
    OlapResult& result = **run;
    std::ostringstream out;
    for (const OlapPosition& column : result.getAxis(columns).getPositions())
        out << describePosition(column) << ' ';
    // Holds one row of cells. The width comes from the cells and not from the positions, because
    // an axis without dimensions has no positions but still one line of cells: with Time on pages
    // the text is "| Canada 102.5 | USA 110". A dimension with nothing selected leaves no cells at
    // all, and the loop isn't entered.
    std::vector<OlapResult::Cell> cells(result.getNCellColumns());
    for (std::size_t row = 0; row * cells.size() < result.getNCells(); ++row) {
        out << '|';
        for (const OlapPosition& position : result.getAxis(rows).getPositions(row, 1))
            out << ' ' << describePosition(position);
        EXPECT_EQ(result.readCells(row * cells.size(), cells), success);
        // An empty cell is shown as a dash, which keeps it apart from a 0.
        for (const OlapResult::Cell& cell : cells)
            cell ? out << ' ' << *cell : out << " -";
        out << ' ';
    }
    // Drops the blank that follows the last entry. For an empty text the length wraps around to
    // the largest value, and substr returns the empty text.
    return out.str().substr(0, out.str().size() - 1);
}

class CubeView : public testing::Test {
protected:
    // The order of these members matters: the files must exist before the session opens, and they
    // are removed only after the view and the session are gone.
    TestCube cube;
    std::shared_ptr<OlapSession> session = cube.open();
    std::shared_ptr<OlapView> view = TestCube::makeView(session, {u"Place"}, {u"Time"});
};

TEST(Session, itsQueriesCanBeCancelled)
{
    TestCube cube;
    auto cancellation = plat::makeObject<QECancellation>();
    const std::shared_ptr<OlapSession> session = OlapSession::open(cube.getConnectionText(), {}, cancellation).take();
    cancellation->request();
    // The request stays in force until it is cleared. The failure must not be remembered as the
    // content of the hierarchy, so the same call succeeds afterwards.
    EXPECT_TRUE(session->getHierarchy(u"Time").failed());
    cancellation->clear();
    EXPECT_TRUE(session->getHierarchy(u"Time").succeeded());
}

TEST(Session, canBeCancelledWhileItOpens)
{
    // The recursion in this view has no end, so max never gets a result. Opening the cube has to
    // read the view, and only the cancellation lets it return.
    TestCube cube(R"(CREATE VIEW Sales AS WITH RECURSIVE c(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM c)
                     SELECT max(x) amount FROM c;)",
        R"(<Cube table="Sales"><Measure name="Amount" column="amount" function="sum"/></Cube>)");
    auto cancellation = plat::makeObject<QECancellation>();
    // The pause gives the query time to start. The thread is declared after the cancellation and
    // is therefore joined before that goes away.
    const std::jthread canceller([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        cancellation->request();
    });
    EXPECT_TRUE(OlapSession::open(cube.getConnectionText(), {}, cancellation).failed());
}

TEST_F(CubeView, showsWhatItIsSetTo)
{
    using Kind = OlapSubtotal::Kind;
    // Static, so that the functions in the table can use it without a capture. With a capture they
    // wouldn't convert to the plain pointer in change.
    static auto place = [](OlapView& view) -> OlapDimension& { return *view.findDimension(u"[Place]"); };
    static auto totals = [](OlapView& view) {
        view.getAxis(rows).subtotals = {{u"In", Kind::displayed}, {u"Out", Kind::excluded}, {u"All", Kind::all}};
    };
    // Each case is a change to the view with Place on rows and Time on columns, and the text it
    // must lead to, both directly and after a way through XML.
    const struct {
        void (*change)(OlapView&);
        const char* shown;
    } cases[] = {
        {[](OlapView&) {}, "1997 1998 | Canada 40 62.5 | USA 60 50"},
        {[](OlapView& v) { v.exchangeAxes(); }, "Canada USA | 1997 40 60 | 1998 62.5 50"},
        {[](OlapView& v) { (void)v.moveDimension(u"Place", pages); }, "1997 1998 | 100 112.5"},
        {[](OlapView& v) { (void)v.moveDimension(u"Time", pages); }, "| Canada 102.5 | USA 110"},
        {[](OlapView& v) { place(v).clearSelection(); }, "1997 1998"},
        {[](OlapView& v) {
             // The notation with @ is understood too, and an opened member that doesn't exist has
             // no effect.
             place(v).opened = {u"[Place]@USA", u"[Place].[Gone]"};
         },
            "1997 1998 | Canada 40 62.5 | USA 60 50 | LA 20 50 | NY 40 -"},
        {[](OlapView& v) {
             // An excluded member takes its children along: LA and NY are missing as well as USA.
             place(v).selectAll();
             place(v).excluded = {u"[Place].[USA]"};
         },
            "1997 1998 | Canada 40 62.5 | Toronto 40 62.5"},
        {[](OlapView& v) { (void)v.setCurrentMember(u"Product", u"[Product].[Coffee]"); },
            "1997 1998 | Canada - 60 | USA 30 50"},
        {[](OlapView& v) { v.findDimension(u"Product")->current = u"[Product].[Gone]"; },
            "1997 1998 | Canada - - | USA - -"},
        {[](OlapView& v) {
             (void)v.moveDimension(u"Product", rows);
             // A row is judged by the columns that remain. Tea/USA has 30 in 1997 but nothing in
             // 1998, so it goes once 1997 is hidden.
             v.getAxis(rows).suppressesEmpty = true;
             v.getAxis(columns).visibility = {{.members = {u"[Time].[1997]"}}};
         },
            "1998 | Coffee/Canada 60 | Coffee/USA 50 | Tea/Canada 2.5"},
        {[](OlapView& v) {
             place(v).selectAll();
             // The first entry hides USA together with its cities, the second brings back NY. In
             // adds Canada and NY, 40 + 40 = 80, and counts Toronto once although it is shown
             // beside its country. Out is LA, the hidden rest.
             v.getAxis(rows).visibility = {{true, {u"[Place].[USA]"}, true}, {false, {u"[Place].[USA].[NY]"}}};
             totals(v);
         },
            "1997 1998 | Canada 40 62.5 | Toronto 40 62.5 | NY 40 - | In 80 62.5 | Out 20 50 | All 100 112.5"},
        // The average of a total is that of its rows, not that of its members.
        {[](OlapView& v) {
             (void)v.setCurrentMember(u"Measures", u"[Measures].[Average]");
             // In 1997 the amounts are 100 over 4 rows, which gives 25. The mean of Canada's 40
             // and USA's 20 would be 30.
             v.getAxis(rows).subtotals = {{u"Total", Kind::displayed, OlapSubtotal::Placement::first}};
         },
            "1997 1998 | Total 25 37.5 | Canada 40 31.25 | USA 20 50"},
        {[](OlapView& v) {
             place(v).selectLevels({2, 2});
             // LA passes with 50. Toronto has 62.5, and NY has no figure for 1998, which doesn't
             // pass as less than 55 either. Both are in Out: 40 + 40 = 80 for 1997.
             v.addFilter({{u"[Time].[1998]"}, OlapFilter::Kind::less, 55});
             v.properties = {{OlapViewProperty::headingFilters}};
             totals(v);
         },
            "1997 1998(< 55) | LA 20 50 | In 20 50 | Out 80 62.5 | All 100 112.5"},
        {[](OlapView& v) {
             place(v).selectAll();
             // The lowest is sought in each level by itself: Canada among the countries, LA among
             // all cities. If it were sought among the children of each country, Toronto would
             // stay too. LA stays although its parent is dropped.
             v.addFilter({{u"[Time].[1997]"}, OlapFilter::Kind::bottom, 1});
         },
            "1997 1998 | Canada 40 62.5 | LA 20 50"},
        {[](OlapView& v) {
             place(v).selectAll();
             // Countries are sorted first and cities within their country, so LA with 20 comes
             // before Canada with 40.
             v.addSort({{u"[Time].[1997]"}, OlapSortEntry::Kind::descending});
             v.properties = {{OlapViewProperty::headingSorts}};
         },
            "1997(descending) 1998 | USA 60 50 | NY 40 - | LA 20 50 | Canada 40 62.5 | Toronto 40 62.5"},
        {[](OlapView& v) {
             place(v).selectLevels({2, 2});
             v.addSort({{u"[Time].[1997]"}, OlapSortEntry::Kind::descending, true});
             // The sort added last decides: 50, 62.5 and then the empty cell. By 1997 descending
             // alone, LA would come last.
             v.addSort({{u"[Time].[1998]"}});
             // Would leave only Toronto, but has no effect because filters are switched off in the
             // next line.
             v.addFilter({{u"[Time].[1998]"}, OlapFilter::Kind::top, 1});
             v.appliesFilters = false;
         },
            "1997 1998 | LA 20 50 | Toronto 40 62.5 | NY 40 -"},
        {[](OlapView& v) { place(v).name = u"Gone"; }, "error 31776"},
    };
    for (const auto& [change, shown] : cases) {
        // Works on a copy, so that no case sees the changes of another.
        OlapView changed = *view;
        change(changed);
        EXPECT_EQ(show(changed), shown);

        OlapView loaded;
        ASSERT_EQ(loaded.readXml(changed.toXml()), success);
        // Storing the loaded view again must give the same text, so nothing may be lost or
        // rewritten on the way.
        EXPECT_EQ(loaded.toXml(), changed.toXml());
        loaded.linkToSession(session);
        EXPECT_EQ(show(loaded), shown);
    }
}

TEST_F(CubeView, followsThePageOfItsSource)
{
    auto derived = std::make_shared<OlapView>();
    ASSERT_EQ(derived->linkToView(view), success);
    derived->exchangeAxes();
    // The derived view has chosen no product itself, so it takes over Tea from its source. The
    // exchange of axes above concerns the derived view alone.
    ASSERT_EQ(view->setCurrentMember(u"Product", u"[Product].[Tea]"), success);
    EXPECT_EQ(show(*derived), "Canada USA | 1997 40 30 | 1998 2.5 -");
    // Its own choice now wins: it shows all products while the source stays at Tea.
    ASSERT_EQ(derived->setCurrentMember(u"Product", u"[Product]"), success);
    EXPECT_EQ(show(*derived), "Canada USA | 1997 40 60 | 1998 62.5 50");
    // Refused, because each view would then be the source of the other.
    EXPECT_EQ(view->linkToView(derived), codes::olapCubeUnavailable);
}

TEST_F(CubeView, readsAgainOnlyAfterARefresh)
{
    std::shared_ptr<OlapResult> earlier = view->run().take();
    const std::string before = show(*view);
    cube.data.run("INSERT INTO Sales VALUES (1997, 'Q1', 'Brazil', 'Rio', 'Tea', 1)");
    // The new row isn't seen yet: the session answers from what it has read before.
    EXPECT_EQ(show(*view), before);
    session->refresh();
    OlapResult::Cell cell[1];
    // An earlier result keeps its positions over a refresh. Its first cell is still the 40 of
    // Canada, although Brazil now comes first in a new run.
    EXPECT_EQ(earlier->readCells(0, cell), success);
    EXPECT_EQ(cell[0], 40) << "the first row of that result is still Canada";
    // With 2 rows and 2 columns that result has cells 0 to 3. The refreshed view has 6, but cell 4
    // isn't part of this one.
    EXPECT_EQ(earlier->readCells(4, cell), codes::olapCellDataFailed);
    EXPECT_EQ(show(*view), "1997 1998 | Brazil 1 - | Canada 40 62.5 | USA 60 50");

    // Without this refresh the view could still be answered from what was read, and the missing
    // table wouldn't show.
    session->refresh();
    cube.data.run("DROP TABLE Sales");
    EXPECT_EQ(show(*view), "error 31776");
    EXPECT_EQ(session->check(), codes::olapConnectionFailed);
}

TEST_F(CubeView, isEmptyForAMemberWithoutRowsButFailsForOneThatCannotHaveAny)
{
    const auto showFor = [&](const KTString& dimension, const KTString& member) {
        // The view is put back afterwards, so the order of the checks below doesn't matter.
        const OlapView before = *view;
        view->findDimension(dimension)->current = member;
        const std::string shown = show(*view);
        *view = before;
        return shown;
    };
    // A key without rows in an existing level is a valid question with an empty answer. A level or
    // a measure that doesn't exist is an error.
    EXPECT_EQ(showFor(u"Product", u"[Product].[Milk]"), "1997 1998 | Canada - - | USA - -");
    EXPECT_EQ(showFor(u"Product", u"[Product].[Tea].[Green]"), "error 31776"); // there is one level
    EXPECT_EQ(showFor(u"Measures", u"[Measures].[Profit]"), "error 31776");
}

TEST_F(CubeView, keepsWhatItDoesNotUnderstand)
{
    // A document with another root element or version is accepted and returned character by
    // character, with its quotes, blanks and entity reference as they stand. It just can't be run.
    for (KTString text : {u"<?xml version='1.0'?>\n<Viewpoint a = 'é'><x/></Viewpoint> ", u"<CubeView Version='2'/>",
             u"<!DOCTYPE v [<!ENTITY e SYSTEM 'file:///etc/passwd'>]><v>&e;</v>"}) {
        ASSERT_EQ(view->readXml(text), success);
        EXPECT_EQ(view->toXml(), text);
        EXPECT_EQ(show(*view), "error 31776");
    }
}

TEST_F(CubeView, refusesDamagedTexts)
{
    KTString deep;
    // Gives 100000 opening tags and then as many closing ones: well formed, but nested too deeply
    // to be accepted.
    for (const char16_t* tag : {u"<a>", u"</a>"}) {
        for (int i = 0; i < 100000; ++i)
            deep += tag;
    }
    auto axis = [](const KTString& inside) { return u"<CubeView Version='1'><Rows>" + inside + u"</Rows></CubeView>"; };
    const KTString before = view->toXml();
    for (const KTString& text : {KTString(), KTString(u"<a>"), deep, axis(u"<Filter Kind='8'/>"),
             axis(u"<Dimension Name='a'/><Dimension Name='a'/>"), axis(u"<Visibility Expression='Hide'/>")}) {
        EXPECT_EQ(view->readXml(text), codes::olapLoadFailed) << text.left(99).toUtf8();
        // A refused text must leave the view as it was, so nothing may be taken over before the
        // whole text has been read.
        EXPECT_EQ(view->toXml(), before);
    }
}

TEST(CubeSize, isLimitedOnlyByWhatIsShown)
{
    // Both dimensions read the same column, so of 2000 x 2000 = 4,000,000 pairs only the 2000 with
    // equal numbers have rows. The cast matters because CREATE TABLE AS takes the type of a column
    // from its expression.
    TestCube cube("CREATE TABLE t AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2000) "
                  "SELECT CAST(i AS INTEGER) AS i FROM n",
        R"(<Cube table="t"><Dimension name="A"><Level key="i"/></Dimension><Dimension name="B"><Level key="i"/></Dimension>
           <Measure name="N" function="count"/></Cube>)");
    auto view = TestCube::makeView(cube.open(), {u"A", u"B"}, {});
    EXPECT_EQ(view->run().code(), codes::gridTooLarge);
    // The limit applies to what is left after suppression, so the same view now runs.
    view->getAxis(rows).suppressesEmpty = true;
    std::shared_ptr<OlapResult> result = view->run().take();
    ASSERT_EQ(result->getAxis(rows).getNPositions(), 2000U);
    // Index 9 is the tenth position. Sorted as texts, the numbers would start 1, 10, 100, 1000,
    // 1001 and have 1006 there.
    EXPECT_EQ(describePosition(result->getAxis(rows).getPositions(9, 1)[0]), "10/10") << "numbers sort by value";
}

TEST(CubeSession, saysWhatIsWrongWithADescription)
{
    const std::string measure = R"(<Measure name="N" function="count"/>)";
    // Each faulty description comes with the word that the error must name. Expressions and whole
    // statements in place of a table or column name are refused as names.
    const std::pair<std::string, const char*> cases[] = {
        {"<Cube", "<Cube>"},
        {R"(<Cube table="Sales"/>)", "<Measure>"},
        {R"(<Cube table="Sales; DROP TABLE Sales">)" + measure + "</Cube>", "Sales; DROP TABLE Sales"},
        {R"(<Cube table="Sales">)" + measure + measure + "</Cube>", "N"},
        {R"(<Cube table="Sales"><Measure name="N" function="median" column="amount"/></Cube>)", "median"},
        {R"(<Cube table="Sales"><Measure name="N" function="sum" column="amount + 1"/></Cube>)", "amount + 1"},
        {R"(<Cube table="Sales"><Dimension name="D"/>)" + measure + "</Cube>", "D"},
    };
    TestCube cube;
    for (const auto& [description, culprit] : cases) {
        cube.describe(description.c_str());
        ASSERT_EQ(OlapSession::open(cube.getConnectionText()).code(), codes::olapConnectionFailed) << description;
        // The newest error only says that the connection failed. The one before it carries the
        // cause.
        EXPECT_EQ(GetKTErrorChain().getNewest()->getPrevious()->getArgument().toUtf8(), culprit);
    }
    // This file has no end, so the reading of a description has to stop by itself.
    EXPECT_EQ(OlapSession::open(u"olap:sqlite:;DATASOURCE=x;CUBE=/dev/zero").code(), codes::olapConnectionFailed);
}

TEST(CubeSession, readsTheDataSourceThatTheUserIsShown)
{
    const TestCube cube;
    EXPECT_TRUE(OlapSession::open(cube.getConnectionText() + u";PreQEDatabaseName=elsewhere").succeeded());
}

TEST(CubeSession, passesOnWhyTheDatabaseCannotReadTheTable)
{
    // SQLite accepts a view on a table that doesn't exist and reports it only when the view is
    // read, here while the cube opens.
    const TestCube cube("CREATE VIEW broken AS SELECT * FROM missing",
        R"(<Cube table="broken"><Measure name="N" function="count"/></Cube>)");
    ASSERT_EQ(OlapSession::open(cube.getConnectionText()).code(), codes::olapConnectionFailed);
    EXPECT_EQ(GetKTErrorChain().getNewest()->getPrevious()->getCode(), codes::olapDatabaseMessage);
}

TEST(CubeNames, ofMembersSurviveTheirDelimiters)
{
    // A closing bracket is doubled, a missing key becomes NULL without brackets, and an empty text
    // keeps its brackets, so the three can't be confused.
    const OlapMemberName name {u"a]b", {u"x].[y", std::nullopt, u"", u"]"}};
    EXPECT_EQ(name.format(), u"[a]]b].[x]].[y].NULL.[].[]]]");
    // Each text is parsed and then written in the usual form. A single closing bracket that no dot
    // or end follows is part of the name, and in the notation with @ a doubled one stands for the
    // character itself: a@@b is a@b.
    const std::pair<KTString, KTString> cases[] = {
        {name.format(), name.format()},
        {u"[a]b].[c]d]", u"[a]]b].[c]]d]"},
        {u"[T]@1997@a@@b@c@@", u"[T].[1997].[a@b].[c@]"},
    };
    for (const auto& [text, usual] : cases)
        EXPECT_EQ(OlapMemberName::parse(text).value().format(), usual);
    // A part must be closed, and NULL counts only as a whole part.
    for (const char16_t* text : {u"", u"T", u"[T", u"[T].[a", u"[T].NULLx"})
        EXPECT_FALSE(OlapMemberName::parse(text));
}

TEST(CubeNames, ofTuplesSurviveTheirDelimiters)
{
    // Each expression must be built from the tuple and read back as the same tuple and axis.
    // Columns have number 0 and rows 1. A closing brace in a name is doubled, so {b},{c} becomes
    // {{b}},{c}}}, and keywords inside a name are just text.
    const struct {
        OlapTupleVisibility tuple;
        OlapAxisNumber axis;
        const char16_t* text;
    } cases[] = {
        {{true, {u"A", u"B"}, true}, columns, u"HideTuple( CurrentAxisSet(0, ALL), Tuple( {A},{B} ), INHERIT)"},
        {{true, {}}, columns, u"HideTuple( CurrentAxisSet(0, ALL), Tuple(  ))"},
        {{false, {u"{b},{c}", u"HideTuple INHERIT"}}, rows,
            u"ShowTuple( CurrentAxisSet(1, ALL), Tuple( {{b}},{c}}},{HideTuple INHERIT} ))"},
    };
    for (const auto& [tuple, axis, text] : cases) {
        EXPECT_EQ(*buildTupleVisibilityExpression(tuple, axis), text);
        EXPECT_EQ(*parseTupleVisibilityExpression(text), tuple);
        EXPECT_EQ(*parseTupleExpressionAxis(text), axis);
    }
    // Reading is more lenient than writing: blanks around a name are dropped, and a single brace
    // that doesn't end the name belongs to it.
    EXPECT_EQ(parseTupleVisibilityExpression(u"ShowTuple( CurrentAxisSet(1, ALL), Tuple( { A },{B}x} ))")->members,
        (std::vector<KTString> {u"A", u"B}x"}));
    // Pages have no number in these expressions, so neither direction accepts them.
    EXPECT_EQ(buildTupleVisibilityExpression({}, pages).code(), codes::notSupported);
    for (const char16_t* text : {u"Tuple( CurrentAxisSet(0, ALL))", u"HideTuple( CurrentAxisSet(2, ALL))",
             u"HideTuple( CurrentAxisSet(0, ALL), Tuple( {A ))"})
        EXPECT_EQ(parseTupleVisibilityExpression(text).code(), codes::notSupported);
}

} // namespace
