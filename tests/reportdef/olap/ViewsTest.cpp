/*
 * Covers the text helpers for OLAP names, paths and connection texts, and then the functions that
 * work on a view. The helpers are plain functions checked against tables. The view tests share a
 * fixture with a tiny cube of one dimension, D, which lies on the rows with the measures on the
 * columns. They select and open members, link and clone views, and derive subtotals; googletest
 * builds the fixture anew for each test, so changes to the view do not carry over.
 */
#include "components/cube/TestCube.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "messages/olap.h"
#include "reportdef/olap/OlapHelp.h"
#include "reportdef/olap/OlapMembers.h"
#include "reportdef/olap/OlapTexts.h"
#include "reportdef/olap/OlapViews.h"
#include "reportdef/olap/RDOlapCubeInfo.h"

TEST(OlapTexts, nameLevels)
{
    // The level is looked for from the end, since a name may itself contain commas, as "Town,
    // State" does.
    const std::pair<KTString, OlapLevelName> cases[] = {
        {u"Year, Level 2 (long)", {u"Year", 2, true}},
        {u"Year, Level 10", {u"Year", 10}},
        {u"Town, State, Level 1", {u"Town, State", 1}},
    };
    for (const auto& [text, name] : cases) {
        EXPECT_EQ(formatLevelQualifiedName(name), text);
        EXPECT_EQ(parseLevelQualifiedName(text), name);
    }
    // A negative level means that there is none; the name is then written alone and the long flag
    // is dropped.
    EXPECT_EQ(formatLevelQualifiedName({u"Year", -1, true}), u"Year");
    EXPECT_EQ(parseLevelQualifiedName(u"Year"), OlapLevelName {u"Year"});
    // Each character that is neither letter nor digit becomes one underscore: two for the space
    // and bracket, three for the dot, bracket and exclamation mark.
    EXPECT_EQ(makeOlapIdentifier(u"Q1 (Est.)!"), u"Q1__Est___");
}

TEST(OlapTexts, convertMemberPaths)
{
    // The raw strings hold real double backslashes, which separate the parts of a path. Each form
    // doubles its own special character, so a] becomes [a]]] and b@c becomes @b@@c. A path that
    // begins with a bracket counts as bracketed already. The bracketed form drops the first two
    // characters unseen, which turns \1997 into [997].
    const struct {
        const char16_t* path;
        const char16_t* bracketed;
        const char16_t* withAtSigns;
    } cases[] = {
        {uR"(\\1997\\Q1)", u"[1997].[Q1]", u"@1997@Q1"},
        {uR"(\\a]\\b@c)", u"[a]]].[b@c]", u"@a]@b@@c"},
        {uR"([a]\\b)", uR"([a]\\b)", u"[a]@b"},
        {uR"(\1997)", u"[997]", uR"(\1997)"},
        {u"", u"[]", u""},
    };
    for (const auto& [path, bracketed, withAtSigns] : cases) {
        EXPECT_EQ(makeOlapMemberUniqueName(path, OlapNameForm::brackets), bracketed);
        EXPECT_EQ(makeOlapMemberUniqueName(path, OlapNameForm::atSigns), withAtSigns);
    }
    // Levels count from 0 here, so a path of two parts is at level 1.
    EXPECT_TRUE(isPathAtLevel(uR"(\\1997\\Q1)", 1));
    EXPECT_FALSE(isPathAtLevel(uR"(\\1997)", 1));
    // A run goes from the dollar sign to the closing bracket; c$ has no bracket after it and keeps
    // its dollar.
    KTString name = u"[a$1].[b$2].c$";
    stripDollarRuns(name);
    EXPECT_EQ(name, u"[a].[b].c$");
}

TEST(OlapTexts, takeAConnectionTextApart)
{
    auto parts = getConnectionParts(u"h;DATABASE=d;ASHOST=h;CUBE=c;SI_DATABASE=s;DATASOURCE=x");
    // Joined, the parts give x, h and s. The d and c are missing, so SI_DATABASE takes precedence
    // over DATABASE and CUBE.
    EXPECT_EQ(parts->dataSource + parts->server + parts->cube + parts->user, u"xhs");
    // A data source without a cube is refused, and so is a cube without a data source.
    EXPECT_EQ(getConnectionParts(u"h;DATASOURCE=x").code(), codes::olapMetaDataFailed);
    EXPECT_EQ(getConnectionParts(u"h;CUBE=x").code(), codes::olapMetaDataFailed);
}

TEST(OlapHelp, hasAContextForEveryTopic)
{
    // Even a negative topic gets a context, the same one as topic 34.
    for (auto [topic, context] : {std::pair(25, 2010000015U), {14, 2010000018U}, {34, 2010000009U}, {-1, 2010000009U}})
        EXPECT_EQ(getOlapHelpContext(topic), context);
}

namespace {

// Four rows with the keys 1 to 4 share x and p, so every member of the first level has exactly one
// child [x] and one grandchild [p]. Members 3 and 4 have no caption.
class OlapViews : public testing::Test {
protected:
    TestCube files {"CREATE TABLE t (a TEXT, b TEXT, c TEXT, caption TEXT);"
                    "INSERT INTO t VALUES ('1', 'x', 'p', 'One'), ('2', 'x', 'p', 'Two'), ('3', 'x', 'p', NULL),"
                    "('4', 'x', 'p', NULL)",
        R"(<Cube table="t"><Dimension name="D"><Level key="a" caption="caption"/><Level key="b"/><Level key="c"/>
           </Dimension><Measure name="N" function="count"/></Cube>)"};
    std::shared_ptr<OlapView> view = TestCube::makeView(files.open(), {u"D"}, {u"Measures"});
};

TEST_F(OlapViews, showMembersByTheDisplayKind)
{
    EXPECT_EQ(*getMemberDisplayTextByName(*view, u"D", u"[D].[1]", true), u"One");
    // Without a caption the name is shown instead.
    EXPECT_EQ(*getMemberDisplayTextByName(*view, u"D", u"[D].[3]", true), u"3");
    EXPECT_EQ(*getMemberDisplayTextByName(*view, u"D", u"[D].[1]", false), u"[D].[1]");
    view->findDimension(u"D")->displayKind = OlapDisplayKind::captionAndName;
    EXPECT_EQ(*selectPageMember(*view, u"[D]", u"[D].[1]", false), u"One : 1");
    // A member that the cube lacks and a dimension that the view lacks fail with different codes.
    EXPECT_EQ(selectPageMember(*view, u"D", u"[D].[9]", false).code(), codes::olapMetaDataFailed);
    EXPECT_EQ(selectPageMember(*view, u"E", u"[D].[1]", false).code(), codes::notSupported);

    // This member is at level 2: level 1 above it is [2], and level 0 is the dimension itself.
    // Level 3 lies below it, so asking for an ancestor there is not supported.
    const OlapMember& member = **view->getMember(u"D", u"[D].[2].[x]");
    EXPECT_EQ(getAncestorTexts(member, 1, OlapDisplayKind::caption)->displayText, u"Two");
    EXPECT_EQ(getAncestorTexts(member, 0, OlapDisplayKind::caption)->identifyingText, u"[D]");
    EXPECT_EQ(getAncestorTexts(member, 3, OlapDisplayKind::caption).code(), codes::notSupported);
    EXPECT_EQ(*getLevelRange(*view, u"D"), (OlapLevels {1, 3}));
    // The range starts at the member's own level, 2, and not at the one after it.
    EXPECT_EQ(*getLevelRangeBelowMember(*view, u"D", member), (OlapLevels {2, 3}));
}

TEST_F(OlapViews, openTheMembersThatAParameterNames)
{
    const KTString one = u"[D].[1]", two = u"[D].[2]", three = u"[D].[3]", four = u"[D].[4]";
    auto range = [](OlapDrillState::Range range) { return OlapDrillState {{}, {range}, {}}; };
    // A member outside the levels or unknown to the cube is passed over in the first list, and a
    // missing parent is added: one and its [p] also open [x]. Ranges run in the order of the cube,
    // and an empty end leaves that side open. In the range from three to four over two levels,
    // [4].[x] is left out because it comes after four.
    const struct {
        OlapLevels levels;
        OlapDrillState state;
        std::vector<KTString> opened;
    } cases[] = {
        {{1, 1}, {{two, one + u".[x]", u"[D].[9]"}, {}, {}}, {two}},
        {{1, 3}, {{one, one + u".[x].[p]", two}, {}, {}}, {one, one + u".[x]", one + u".[x].[p]", two}},
        {{1, 1}, range({one, four, false, false}), {two, three}},
        {{1, 1}, range({{}, two}), {one, two}},
        {{1, 1}, range({three, {}}), {three, four}},
        {{1, 2}, range({three, four}), {three, three + u".[x]", four}},
        {{1, 1}, range({two, two}), {two}},
        {{1, 1}, range({two, two, false, true}), {}},
    };
    for (const auto& [levels, state, opened] : cases) {
        // The view is not reset between the cases, so each call has to replace what the one before
        // has opened.
        ASSERT_EQ(applyDrillState(*view, u"D", levels, state), success);
        EXPECT_EQ(view->findDimension(u"D")->opened, opened);
    }
    // In the third list an unknown member is an error, although the first list tolerates it.
    EXPECT_EQ(applyDrillState(*view, u"D", {1, 1}, {{}, {{}}, {u"[D].[9]"}}), codes::olapMetaDataFailed);
}

TEST_F(OlapViews, areCopiedWithTheirSources)
{
    ASSERT_EQ(view->setCurrentMember(u"D", u"[D].[2]"), success);
    auto middle = std::make_shared<OlapView>();
    OlapView outer;
    ASSERT_EQ(linkViewToSource(middle, outer), success);
    // The chain is now outer, middle, view: a new source is attached at its far end and not to
    // outer itself.
    ASSERT_EQ(linkViewToSource(view, outer), success) << "that links the last source";
    EXPECT_EQ(&resolveView(outer), view.get());
    EXPECT_NE(outer.name, middle->name);
    // middle is already part of the chain, and linking it again would close a ring.
    EXPECT_EQ(linkViewToSource(middle, outer), codes::olapCubeUnavailable);

    RDOlapCubeInfo cube = RDOlapCubeInfo::describe(files.getConnectionText());
    std::shared_ptr<OlapView> copy = cloneViewChain(outer, cube).take();
    {
        // Changes made while the unit lives are undone at the end of the block. In between, the
        // copy must still show [2], which proves that it has dimensions of its own.
        OlapThrowAwayUnit unit(*view);
        view->findDimension(u"D")->current.clear();
        EXPECT_EQ(copy->getCurrentMemberName(u"D"), u"[D].[2]");
    }
    EXPECT_EQ(outer.getCurrentMemberName(u"D"), u"[D].[2]");
    EXPECT_EQ(copy->getSources().size(), 2U);
    EXPECT_EQ(copy->getSession(), cube.getCubeSession());
    // The copy already uses the cube's session, so there is nothing to bind and the result is
    // false.
    EXPECT_FALSE(*bindViewToCube(cube, *copy));

    const KTString foreign[] = {u"<Other/>", view->toXml()};
    // A text that holds no view does not stop the restoring; the chain it leaves cannot be bound.
    EXPECT_EQ(bindViewToCube(cube, **restoreViewChain(foreign)).code(), codes::olapCubeUnavailable);
}

TEST_F(OlapViews, getTheSubtotalsThatFitTheirFiltersAndSorts)
{
    using enum OlapSubtotal::Kind;
    using enum OlapSubtotal::Placement;
    using Subtotals = std::vector<OlapSubtotal>;
    OlapView source;
    OlapAxis& rows = view->getAxis(OlapAxisNumber::rows);
    OlapAxis& columns = view->getAxis(OlapAxisNumber::columns);
    auto copy = [&] {
        copySubtotalSettings(source, *view);
        return rows.subtotals;
    };
    rows.subtotals = columns.subtotals = {{u"Old"}};
    // The source has no subtotals, so the old ones are removed and not kept.
    EXPECT_EQ(copy(), Subtotals());

    source.getAxis(OlapAxisNumber::rows).subtotals = {{u"Sum", all, first}};
    // The subtotals of the rows depend on the sorts and filters of the columns. A suspended sort
    // leaves the total first; once it is switched on, the total moves last.
    columns.sorts = {{.target = {}, .isSuspended = true}};
    EXPECT_EQ(copy(), (Subtotals {{u"Total", displayed, first}}));
    toggleSortSwitch(columns.sorts[0]);
    EXPECT_EQ(copy(), (Subtotals {{u"Total", displayed, last}}));
    columns.filters.emplace_back();
    // With a filter, one total no longer says enough: it is split into the displayed, the excluded
    // and all members.
    EXPECT_EQ(copy(), (Subtotals {{u"Total Displayed", displayed}, {u"Total Excluded", excluded}, {u"Total", all}}));
    EXPECT_EQ(columns.subtotals, Subtotals());
}

} // namespace
