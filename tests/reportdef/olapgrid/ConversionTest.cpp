/*
 * Follows a grid from its older form, where groups and conditions hold the selected members as
 * backslash paths, into the form in which a view holds them. The fixture builds a current grid and
 * swaps its view for an empty one; tests then put selections into the groups and call bindToCube,
 * which converts. The conversion also has to reach what hangs on the grid: conditions, charts and
 * groups in specified order. If one member cannot be found, nothing may change, so that a later
 * attempt starts from the same state.
 */
#include "messages/definition.h"
#include "reportdef/TestOlapGrid.h"
#include "reportdef/olapgrid/RDOlapGridConversion.h"
#include "reportdef/reportobj/TestChart.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

namespace {

// A grid as an older file has it: Product and Place on the rows, Time on the columns, and a view without anything.
class OlderOlapGrid : public testing::Test {
protected:
    using Kind = RDOlapFieldInfo::Kind;
    using Names = std::vector<KTString>;

    // Runs after the member initialisers, so the grid has already received its groups and
    // conditions from a full view; only the view is then emptied.
    OlderOlapGrid() { definition.view = std::make_shared<OlapView>(); }

    // An empty list of members selects the whole dimension.
    void select(RDGridAxis axis, std::size_t level, const KTString& name, std::vector<RDOlapFieldInfo> members = {})
    {
        // Has to be settled before the members are moved away below.
        auto kind = members.empty() ? RDOlapDimensionSelection::Kind::all : RDOlapDimensionSelection::Kind::listed;
        definition.getGroup(axis, level).selection =
            std::make_shared<RDOlapDimensionSelection>(RDOlapDimensionSelection {name, 1, 1, kind, std::move(members)});
    }
    Names getDimensions(OlapAxisNumber axis) const
    {
        Names names;
        for (const OlapDimension& dimension : definition.view->getAxis(axis).dimensions)
            names.push_back(dimension.name);
        return names;
    }

    TestCube cube;
    TestReport report;
    RDOlapGridObject& grid = addOlapGrid(
        report, report.reportHeader(), cube, TestCube::makeView(cube.open(), {u"Product", u"Measures"}, {u"Place"}));
    RDOlapGridDefinition& definition = grid.getDefinition();
    // Time lies on neither axis, so the grid has a condition for it. The references from grid to
    // time depend on each other and on cube and report, so their order of declaration matters.
    RDOlapGridQualifyDimCondition& time = *definition.qualifyConditions.at(0);
};

TEST_F(OlderOlapGrid, movesItsSelectionsIntoTheViewOnlyWhenAllSucceeds)
{
    select(RDGridAxis::rows, 0, u"Product");
    select(RDGridAxis::rows, 1, u"Measures", {{uR"(\\Orders)", Kind::included}});
    select(RDGridAxis::columns, 0, u"Place",
        {{uR"(\\USA$1)", Kind::included}, {uR"(\\Canada)", Kind::ignored}, {uR"(\\USA\\LA)", Kind::excluded}});
    grid.style.suppressEmpty[RDGridAxis::rows] = true;

    // The cube has no 1999. The bind fails on this condition, and the checks after it show that
    // the selections of the groups were not moved either.
    time.setMember(uR"(\\1999)");
    EXPECT_EQ(grid.bindToCube(), codes::olapMetaDataFailed);
    EXPECT_TRUE(definition.isInOlderForm());
    EXPECT_EQ(getDimensions(OlapAxisNumber::rows), Names());

    // The same grid can be bound again after the correction, since the failure left it in its
    // older form.
    time.setMember(uR"(\\1997\\Q2)");
    ASSERT_EQ(grid.bindToCube(), success);
    const OlapView& view = *definition.view;
    EXPECT_FALSE(definition.isInOlderForm());
    // The groups are taken from the inside out: Product was at level 0 and comes last in the view.
    EXPECT_EQ(getDimensions(OlapAxisNumber::rows), (Names {u"Measures", u"Product"}));
    EXPECT_EQ(getDimensions(OlapAxisNumber::columns), Names {u"Place"});
    // The $1 is stripped from USA, the ignored Canada appears nowhere, and the excluded LA goes
    // into a list of its own.
    EXPECT_EQ(
        *view.findDimension(u"Place"), (OlapDimension {u"Place", {}, {u"[Place].[USA]"}, {u"[Place].[USA].[LA]"}}));
    EXPECT_EQ(view.getCurrentMemberName(u"Time"), u"[Time].[1997].[Q2]");
    EXPECT_EQ(time.getMemberName(), u"[Time].[1997].[Q2]");
    EXPECT_TRUE(view.getAxis(OlapAxisNumber::rows).suppressesEmpty);
    EXPECT_FALSE(view.getAxis(OlapAxisNumber::columns).suppressesEmpty);
    EXPECT_TRUE(grid.style.totalsFirst[RDGridAxis::columns]);
}

TEST_F(OlderOlapGrid, convertsTheConditionsOfItsCharts)
{
    select(RDGridAxis::columns, 0, u"Place");
    auto values = std::make_unique<RDOlapValueGridDefinition>(report.definition);
    // Stays valid after values is moved into the analysis below, because the object itself does
    // not move.
    RDOlapValueGridDefinition& fed = *values;
    fed.setGridObject(&grid);
    // The chart has a condition of its own on 1998, different from that of the grid, so the end of
    // the test can tell the two apart.
    fed.qualifications.push_back(
        std::make_unique<RDOlapGridQualifyDimCondition>(*time.getDimensionField(), uR"(\\1998)"));
    ASSERT_EQ(fed.refreshFromGrid(), success);
    auto analysis = std::make_shared<RDAnalysisObjectDefinition>(report.definition);
    analysis->setValueGridDefinition(std::move(values));
    auto chart = std::make_unique<TestChart>(&report.reportHeader());
    chart->setDefinition(analysis);
    report.definition.insertObject(std::move(chart), report.reportHeader(), TestBuilder::firstCell);

    time.setMember(uR"(\\1999)");
    EXPECT_TRUE(grid.bindToCube().failed());
    // The chart's conversion hangs on the grid's: it waits as long as the grid fails, and is done
    // together with it.
    EXPECT_TRUE(fed.isConversionPending());
    time.setMember(uR"(\\1997)");
    ASSERT_EQ(grid.bindToCube(), success);
    EXPECT_FALSE(fed.isConversionPending());
    EXPECT_EQ(fed.qualifications[0]->getMemberName(), u"[Time].[1998]");
}

TEST_F(OlderOlapGrid, rewritesGroupsInSpecifiedOrder)
{
    // The quarter is called Q"], to test the quoting of formulas and of member names at once. The
    // session is already open and sees the new row only after the refresh.
    cube.data.run(R"(INSERT INTO Sales VALUES (1998, 'Q"]', 'USA', 'NY', 'Tea', 1))");
    definition.cubeInfo->getCubeSession()->refresh();
    select(RDGridAxis::columns, 0, u"Place");
    report.database.add(u"Time", u"Time, Level 1", RDValueType::string, 80);
    RDFieldDefinition* field = &report.databaseField(u"Time.Time, Level 1");
    RDGroupAreaPair& group = report.addGroup(*field);
    RDGroupOptions options(field, 0, vxSpecifiedOrder);
    options.setValueRanges({{{u"Spring", uR"({Time.Time, Level 1} = "\\1997\\Q1")"}}});
    group.setGroupOptions(options);
    time.setMemberFields({&field, 1});
    // Only level 2 is selected. 1997 is at level 1 and is left out, and 1997 Q1 already has its
    // range, Spring; that leaves the quarter of 1998 to be added.
    time.selection = std::make_shared<RDOlapDimensionSelection>(
        RDOlapDimensionSelection {u"Time", 2, 2, RDOlapDimensionSelection::Kind::listed,
            {{uR"(\\1997)", Kind::included}, {uR"(\\1997\\Q1)", Kind::included}, {uR"(\\1998\\Q"])", Kind::included}}});

    // Comes before the bind, which then rewrites the added formula along with the existing one.
    ASSERT_EQ(addSelectedMembersToGroups(definition), success);
    ASSERT_EQ(grid.bindToCube(), success);
    // The names of the ranges keep the old path, and only the formulas are converted. For Q"] the
    // bracket is doubled for the member name and the quote for the formula text, which gives
    // [Q""]]].
    const std::vector<RDValueRange> expected = {
        {uR"(\\1998\\Q"])", uR"({Time.Time, Level 1} = "[Time].[1998].[Q""]]]")"},
        {u"Spring", uR"({Time.Time, Level 1} = "[Time].[1997].[Q1]")"},
    };
    EXPECT_EQ(group.getOptions().getValueRanges()->ranges, expected);
}

TEST(OlapValueRanges, areReplacedOnlyWhereTheNameFollowsSomething)
{
    // In the first formula "x" stands at the very start and is not taken as a match; in the second
    // it follows f = and the formula is replaced. Nothing mentions y, and no range is added for
    // it.
    RDValueRangeList list {{{u"a", u"\"x\" = f"}, {u"b", u"f = \"x\""}}};
    replaceOrAddValueRange(u"x", u"new", list);
    replaceOrAddValueRange(u"y", u"new", list);
    EXPECT_EQ(list.ranges, (std::vector<RDValueRange> {{u"a", u"\"x\" = f"}, {u"b", u"new"}}));
}

} // namespace
