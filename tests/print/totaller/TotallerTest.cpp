/*
 * Checks the totaller mostly by running rows written as short words and comparing the printed walk
 * over the groups with an expected text, which shows order, membership and totals at once. Further
 * tests question the nodes directly, pass the totaller through a report stream and back, compare
 * that stream with bytes built by hand, and read the group tree written for a request.
 */
#include "messages/ktlib.h"
#include "messages/totals.h"
#include "print/Bytes.h"
#include "print/records/DSReportStreamPool.h"
#include "print/totaller/DSGroupTree.h"
#include "print/totaller/TestTotals.h"

using Input = DSTotaller::Input;
using Others = RDValueRangeList::Others;

// Rows of a name, a second name and an amount.
class Totaller : public testing::Test, public TestTotals {
protected:
    static std::vector<Row> parse(const std::string& text) // "ax1 by2"; "-" is a null name
    {
        std::vector<Row> rows;
        std::istringstream in(text);
        auto toName = [](char letter) {
            return letter == '-' ? null : Cell(std::u16string(1, static_cast<char16_t>(letter)));
        };
        // The number starts at the third character: "c--1" is c, a null name and -1, while
        // "a-0.001" has a positive amount. A word of two characters would make std::stod throw.
        for (std::string word; in >> word;)
            rows.push_back({toName(word[0]), toName(word[1]), std::stod(word.substr(2))});
        return rows;
    }
    RDSummaryFieldDefinition& sumAt(std::size_t level) { return addSummary(level, {.field = &amount}); }

    RDFieldDefinition& first = column(u"first", Type::string);
    RDFieldDefinition& second = column(u"second", Type::string);
    RDFieldDefinition& amount = column(u"amount", Type::number);
};

TEST(Grouping, followsTheOptions)
{
    auto ranges = [](Others others) {
        return [others](RDGroupOptions& options) {
            options.setSortDirection(vxSpecifiedOrder);
            options.setValueRanges({{{u"High", u"{T.x} >= 8"}, {u"Low", u"{T.x} <= 1"}}, others});
        };
    };
    auto direction = [](VXSortDirection value) {
        return [=](RDGroupOptions& options) { options.setSortDirection(value); };
    };
    auto condition = [](auto value) {
        return [=](RDGroupOptions& options) { options.setCondition(static_cast<std::uint32_t>(value)); };
    };
    // Both spellings of b join in one group when sorted with case ignored, named after the first
    // to arrive. In original order the a between them keeps them apart.
    const Row letters {u"b"s, u"a"s, u"B"s, null, u"c"s};
    // The conditions divide 0 1 1 0 0 1 differently, and each group is named by its first value:
    // toYes starts a group where no turns to yes, at 1 and 5; everyYes closes one after each yes;
    // nextIsNo closes one before a no, so after 2 and 3.
    const Row flags {0.0, 1.0, 1.0, 0.0, 0.0, 1.0};
    // High takes 9 and 8, and Low takes 1. The values 5, 3 and 5 match no range and either share
    // one group or get one for each value, sorted behind the named ranges.
    const Row numbers {5.0, 1.0, 9.0, 3.0, 5.0, 8.0};
    const struct {
        RDValueType type;
        Row values;
        std::function<void(RDGroupOptions&)> change;
        const char* groups; // of the positions of the values
    } cases[] = {
        {Type::string, letters, {}, "-[3] a[1] b[0 2] c[4]"},
        {Type::string, letters, direction(vxDescendingOrder), "c[4] b[0 2] a[1] -[3]"},
        {Type::string, letters, direction(vxOriginalOrder), "b[0] a[1] B[2] -[3] c[4]"},
        {Type::boolean, flags, {}, "False[0 3 4] True[1 2 5]"},
        {Type::boolean, flags, condition(DSBooleanCondition::toYes), "False[0] True[1 2 3 4] True[5]"},
        {Type::boolean, flags, condition(DSBooleanCondition::everyYes), "False[0 1] True[2] False[3 4 5]"},
        {Type::boolean, flags, condition(DSBooleanCondition::nextIsNo), "False[0 1 2] False[3] False[4 5]"},
        {Type::boolean, {null, null, 1.0}, direction(vxOriginalOrder), "-[0 1] True[2]"},
        {Type::date, {2451544.0, 2451543.0, 2451900.0}, condition(DatePeriodKind::year), "1999[1] 2000[0 2]"},
        {Type::int32s, numbers, ranges(Others::oneGroup), "High[2 5] Low[1] Others[0 3 4]"},
        {Type::int32s, numbers, ranges(Others::ownGroups), "High[2 5] Low[1] 3[3] 5[0 4]"},
    };
    for (const auto& [type, values, change, groups] : cases) {
        TestTotals totals;
        totals.definition.letterCase = KTCase::ignore;
        totals.addGroup(totals.column(u"x", type), change);
        RDFieldDefinition& position = totals.column(u"position", Type::int32s);
        std::vector<Row> rows;
        for (const Cell& value : values)
            rows.push_back({value, static_cast<double>(rows.size())});
        ASSERT_OK(totals.run(rows));
        EXPECT_EQ(totals.print(position), groups);
    }
}

TEST_F(Totaller, keepsTheOriginalOrderInsideSortedGroups)
{
    addGroup(first);
    // The rows of a arrive as z, x, z. Original order opens a group at each change of value, so z
    // appears twice; this needs a sort by the first name that leaves equal keys in order of
    // arrival.
    addGroup(second, [](RDGroupOptions& options) { options.setSortDirection(vxOriginalOrder); });
    ASSERT_OK(run(parse("by1 az2 by3 ax4 bx5 az6")));
    EXPECT_EQ(print(amount), "a[z[2] x[4] z[6]] b[y[1 3] x[5]]");
}

TEST_F(Totaller, answersWhileSortedRecordsArrive)
{
    addGroup(first);
    addGroup(second);
    auto& share = addSummary(2, {.field = &amount, .isPercentage = true, .percentageLevel = 1});
    auto& sum = sumAt(2);
    begin(Input::sorted);
    for (const Row& row : parse("ax40 ay60 ay100"))
        ASSERT_OK(add(row));
    // y has followed x, so the level 2 group of record 0 is complete, but another a could still
    // come. The sum of x is therefore known, while its share of a stays null.
    EXPECT_TRUE(totaller->isGroupComplete(2, 0));
    EXPECT_FALSE(totaller->isGroupComplete(1, 0));
    EXPECT_EQ(readCell(at(0), sum), Cell(40.0));
    EXPECT_EQ(readCell(at(0), share), null);
    EXPECT_FALSE(at(2).isGroupEnd);

    // The arrival of b closes a at 200, so x becomes 40 / 200 = 20 %. The total of b is 0, which
    // leaves its share null.
    ASSERT_OK(add(parse("bx0").front()));
    EXPECT_EQ(readCell(at(0), share), Cell(20.0));
    ASSERT_OK(totaller->finishTotalling());
    EXPECT_EQ(print(amount, {nullptr, nullptr, &share}), "a[x[40]=20 y[60 100]=80] b[x[0]=-]");
}

TEST_F(Totaller, hasNoGroupsWithoutRecords)
{
    addGroup(first);
    for (Input input : {Input::sorted, Input::unsorted}) {
        ASSERT_OK(run({}, input));
        EXPECT_TRUE(at(0).isEndOfData);
        EXPECT_FALSE(*totaller->getNodeForPath({}));
    }
}

struct Cut {
    // The number of groups to keep. While percent is 0, both 0 and -1 keep all groups.
    std::int16_t n;
    // Groups are kept until their running share reaches this: of 40, 30, 20 and 10, a limit of 50
    // keeps 40 and 30, as 40 % falls short. Shares go by magnitude: 20, 10 and -10 make 40, so 61
    // needs both 20 and 10, together 75 %.
    double percent;
    // Drops the other groups instead of merging them, yet the grand total still includes them: 13
    // where only b[5] is shown.
    bool discardsOthers;
    bool includesTies;
    Operation operation;
    VXSortDirection direction;
    const char* rows;
    const char* result;
};

class TopN : public Totaller, public testing::WithParamInterface<Cut> { };

TEST_P(TopN, cutsTheGroups)
{
    const Cut& cut = GetParam();
    addGroup(first, [&](RDGroupOptions& options) {
        options.setGroupSortLimits(cut.n, cut.discardsOthers, cut.includesTies);
        options.setTopPercent(cut.percent);
    });
    auto& total =
        addSummary(1, {.field = cut.operation == Operation::minimum ? &second : &amount, .operation = cut.operation});
    sortGroupsBy(total, cut.direction);
    auto& grandTotal = sumAt(0);
    ASSERT_OK(run(parse(cut.rows)));
    EXPECT_EQ(print(amount, {&grandTotal, &total}), cut.result);
}

// In the first case a has 1 + 3 = 4, b 5, c 2 and d 5. The tied b and d keep their order, and a
// and c merge into Others, which stays last although its 6 exceeds 5.
constexpr Cut cuts[] = {
    {2, 0, false, false, Operation::sum, vxDescendingOrder, "ax1 bx5 cx2 dx5 ax3",
        "b[5]=5 d[5]=5 Others[1 3 2]=6 total 16"},
    {1, 0, true, false, Operation::sum, vxDescendingOrder, "ax1 bx5 cx2 dx5", "b[5]=5 total 13"},
    {1, 0, true, true, Operation::sum, vxDescendingOrder, "ax1 bx5 cx2 dx5", "b[5]=5 d[5]=5 total 13"},
    {1, 0, false, false, Operation::sum, vxAscendingOrder, "ax3 bx1", "b[1]=1 Others[3]=3 total 4"},
    {2, 0, false, false, Operation::sum, vxAscendingOrder, "ax3 bx1", "b[1]=1 a[3]=3 total 4"},
    {-1, 0, true, false, Operation::sum, vxAscendingOrder, "ax3 bx1", "b[1]=1 a[3]=3 total 4"},
    {0, 50, true, false, Operation::average, vxDescendingOrder, "ax10 bx20 cx30 dx40", "d[40]=40 c[30]=30 total 100"},
    {0, 61, false, false, Operation::sum, vxDescendingOrder, "ax-10 bx10 cx20",
        "c[20]=20 b[10]=10 Others[-10]=-10 total 20"},
    {0, 0, true, false, Operation::minimum, vxAscendingOrder, "az1 bx2 c-3", "c[3]=- b[2]=x a[1]=z total 6"},
};
INSTANTIATE_TEST_SUITE_P(Totaller, TopN, testing::ValuesIn(cuts));

TEST_F(Totaller, mergesAndCutsTheGroupsInsideOthers)
{
    auto topOne = [](RDGroupOptions& options) { options.setGroupSortLimits(1, false, false); };
    addGroup(first, topOne);
    addGroup(second, topOne);
    auto &outer = sumAt(1), &inner = sumAt(2);
    sortGroupsBy(outer, vxDescendingOrder);
    sortGroupsBy(inner, vxDescendingOrder);
    // The outer totals are a 7, b 50 and c 3, so a and c merge. Their y groups join as 3 + 2 = 5
    // before the inner cut, which leaves x 4 and z 1 to an inner Others. Cutting inside a before
    // the merge would have kept x instead.
    ASSERT_OK(run(parse("ax4 ay3 bz50 cy2 cz1")));
    EXPECT_EQ(print(amount, {nullptr, &outer, &inner}), "b[z[50]=50]=50 Others[y[3 2]=5 Others[4 1]=5]=10");
    EXPECT_TRUE(node({1}).isOthersGroup());
    // Sorted by name the records are ax4, ay3, bz50, cy2 and cz1, so the merged y lies at 1 and 3,
    // in two runs.
    EXPECT_EQ(node({1, 0}).getRecordRuns(), (std::vector<DSRecordRun> {{1, 1}, {3, 1}}));
    EXPECT_EQ(readCell(at(1), *fields.groups[0]->getSpecifiedOrderFormula()), Cell(-1.0));
    EXPECT_TRUE(node({1}).getGroupValue()->empty());
}

TEST_F(Totaller, findsGroupsByPathRecordAndName)
{
    addGroup(first);
    addGroup(second);
    ASSERT_OK(run(parse("bx1 ax2 ay3 ay4 bz5")));
    // Sorted, the records are ax2, ay3, ay4, bx1 and bz5. Path {0, 1} is the second child of the
    // first group and covers records 1 and 2.
    DSGroupNodeRef ay = node({0, 1});
    EXPECT_EQ(*ay.getGroupName(), u"y");
    EXPECT_EQ(readText(*ay.getGroupValue()), u"y");
    EXPECT_EQ(std::pair(ay.getFirstRecordNumber(), ay.getRecordCount()), std::pair(1u, 2u));
    EXPECT_EQ(ay.getParent(), node({0}));
    EXPECT_EQ(ay.getPreviousSibling(), node({0, 0}));
    EXPECT_FALSE(ay.getNextSibling());
    // The next group in the level may belong to another parent; the search for a sibling ends with
    // its own parent.
    EXPECT_EQ(ay.getNextInLevel(), node({1, 0}));
    EXPECT_EQ(*node({1}).findChildGroupByName(u"z"), *totaller->getNodeForRecord(2, 4));
    EXPECT_EQ(node({1, 1}).getGroupPath(), DSGroupPath(std::array {1u, 1u}));

    EXPECT_EQ(totaller->getNodeForPath(DSGroupPath(std::array {2u})).code(), codes::findingGroup);
    EXPECT_EQ(totaller->getNodeForRecord(3, 0).code(), codes::findingGroup);
    EXPECT_EQ(totaller->getNodeForRecord(1, 5).code(), codes::findingGroup);
    EXPECT_EQ(ay.getChildForRecord(0).code(), codes::findingGroup);
}

// The first name is the ID, the second that of the parent.
TEST_F(Totaller, arrangesHierarchies)
{
    addGroup(first, [&](RDGroupOptions& options) { options.setHierarchy(true, &first, &second); });
    // This type adds the descendants to each total: in the first case b has 2 + 8 = 10 and a has 1
    // + 10 + 4 = 15.
    auto& sum = addSummary(1, {.field = &amount, .hierarchicalType = 1});
    // A group is a root if its parent is null, itself or unknown. A cycle is broken at one member,
    // which becomes a root and totals only itself: in the last case b shows 2, although c with 4 +
    // 1 = 5 and d with 8 + 16 + 32 = 56 stand below it.
    const struct {
        const char* rows;
        const char* result;
        std::vector<std::int32_t> levels;
    } cases[] = {
        {"a-1 ba2 ca4 db8", "a[1]=15 b[2]=10 d[8]=8 c[4]=4", {0, 1, 2, 1}},
        {"aa1 bq2", "a[1]=1 b[2]=2", {0, 0}},
        {"bc1 cb2", "c[2]=2 b[1]=1", {0, 1}},
        {"--1 a-2 b-4", "-[1]=1 a[2]=2 b[4]=4", {0, 0, 0}},
        {"ac1 ba2 cb4 db8 ed16 fd32 g-64", "g[64]=64 b[2]=2 c[4]=5 a[1]=1 d[8]=56 e[16]=16 f[32]=32",
            {0, 0, 1, 2, 1, 2, 2}},
    };
    for (const auto& [rows, result, levels] : cases) {
        ASSERT_OK(run(parse(rows)));
        EXPECT_EQ(print(amount, {nullptr, &sum}), result);
        for (std::uint32_t i = 0; i < levels.size(); ++i)
            EXPECT_EQ(at(i).hierarchyLevels.at(1), levels[i]) << rows;
    }

    // Siblings are sorted by totals that include descendants: b with 2 + 9 = 11 precedes c with 4,
    // although its own amount is smaller. Paths then number the groups flat in printed order, so d
    // is {2} and its parent b is {1}.
    sortGroupsBy(sum, vxDescendingOrder);
    ASSERT_OK(run(parse("a-1 ba2 ca4 db8 db1 e-5")));
    EXPECT_EQ(print(amount, {nullptr, &sum}), "a[1]=16 b[2]=11 d[8 1]=9 c[4]=4 e[5]=5");
    EXPECT_EQ(node({0}).getHierarchyChildCount(), 2u);
    EXPECT_EQ(node({0}).getRecordCountWithDescendants(), 5u);
    EXPECT_EQ(node({2}).getHierarchyAncestor(1), node({1}));
}

TEST(Hierarchy, mayBeOneLongChain)
{
    TestTotals totals;
    RDFieldDefinition& id = totals.column(u"id", Type::int32s);
    RDFieldDefinition& parent = totals.column(u"parent", Type::number);
    totals.addGroup(id, [&](RDGroupOptions& options) { options.setHierarchy(true, &id, &parent); });
    auto& count = totals.addSummary(1, {.field = &id, .operation = Operation::count, .hierarchicalType = 1});
    std::vector<Row> rows;
    // Each ID names the next as its parent, and 99999 names one that does not exist. So 99999 is
    // the root, shown first, and 0 sits at depth 99999; code recursing once per level would nest
    // 100000 calls.
    for (double i = 0; i < 100000; ++i)
        rows.push_back({i, i + 1});
    ASSERT_OK(totals.run(rows, Input::sorted));
    EXPECT_EQ(readCell(totals.at(0), count), Cell(100000.0));
    EXPECT_EQ(totals.at(99999).hierarchyLevels.at(1), 99999);
}

TEST_F(Totaller, addsUpTheSummariesOfTheServer)
{
    addGroup(first);
    auto& innerCount = addSummary(1, {.field = &second, .operation = Operation::count});
    auto& outerCount = addSummary(0, {.field = &second, .operation = Operation::count});
    // The rows now bring a name and a finished count. The outer count must add 3 + 4 = 7, where
    // counting rows would give 2.
    fields.database = {&first, &innerCount};
    definition.recordsAreGroupSummaries = true;
    ASSERT_OK(run({{u"a"s, 3.0}, {u"b"s, 4.0}}));
    EXPECT_EQ(print(first, {&outerCount, &innerCount}), "a[a]=3 b[b]=4 total 7");

    sumAt(0);
    EXPECT_EQ(DSTotallerInfo::create(definition).code(), codes::notSupported);
}

TEST_F(Totaller, takesOuterTotalsFromTheDataSourceThatWasDrilledInto)
{
    addGroup(first);
    addGroup(second);
    auto &total = sumAt(0), &outer = sumAt(1);
    auto& share = addSummary(2, {.field = &amount, .isPercentage = true});
    ASSERT_OK(run(parse("ax10 ay30 bx60")));
    // Taken before the next run replaces the totaller: 100 for the report and 40 for a. With
    // totalling from level 2 on, these serve levels 0 and 1, so x is 10 % of 100 and not 25 % of
    // the 40 in the rows.
    restored = *node({0}).collectPathSummaryValues();
    definition.firstTotalledLevel = 2;
    ASSERT_OK(run(parse("ax10 ay30")));
    EXPECT_EQ(print(amount, {&total, &outer, &share}), "a[x[10]=10 y[30]=30]=40 total 100");
}

// 70 % of a loss is more than 10 %, although it is the smaller number.
TEST_F(Totaller, sortsSharesOfALossAsTheyAreShown)
{
    addGroup(first);
    addGroup(second);
    auto& share = addSummary(2, {.field = &amount, .isPercentage = true});
    sortGroupsBy(share, vxDescendingOrder);
    // The total is -100, so -30 shows as 30 % and -10 as 10 %. Sorting by amount would put x
    // before y in a.
    ASSERT_OK(run(parse("ax-10 ay-30 bx-40 by-20")));
    EXPECT_EQ(print(amount, {nullptr, nullptr, &share}), "a[y[-30]=30 x[-10]=10] b[x[-40]=40 y[-20]=20]");
    restored = *node({0}).collectPathSummaryValues();
    definition.firstTotalledLevel = 2;
    ASSERT_OK(run(parse("ax-10 ay-30")));
    EXPECT_EQ(print(amount, {nullptr, nullptr, &share}), "a[y[-30]=30 x[-10]=10]");
}

TEST_F(Totaller, comesBackFromItsStreamUnlessTheSummariesDiffer)
{
    addGroup(first, [&](RDGroupOptions& options) { options.setHierarchy(true, &first, &second); });
    auto& sum = sumAt(1);
    auto& last = addSummary(0, {.field = &second, .operation = Operation::maximum});
    sortGroupsBy(sum, vxDescendingOrder);
    ASSERT_OK(run(parse("a-0.001 ba2 ca4 d-0")));
    const std::string expected = print(amount, {&last, &sum});

    TestStreamDocument document;
    DSReportStreamPool pool(document);
    std::shared_ptr<SRStoredRange> range = pool.openRange(*totaller->storeTotaller(pool)).take();
    totaller = DSTotaller::reloadTotaller(*range, info, *this, storage).take();
    EXPECT_EQ(print(amount, {&last, &sum}), expected);
    EXPECT_EQ(node({0}).getDescendantCount(), 2u);

    const std::vector<std::byte> image = *range->expand();
    // i / 3 picks the byte and i % 3 the single bit to flip. A reload may refuse the damaged
    // image, but once it accepts one, flags, ancestors and path totals must be readable. At most
    // nine records are visited, as a damaged count may be huge.
    for (std::size_t i = 0; i < 3 * image.size(); ++i) {
        std::vector<std::byte> damaged = image;
        damaged[i / 3] ^= std::array {std::byte {1}, std::byte {2}, std::byte {0x80}}[i % 3];
        auto stored = pool.openRange(*pool.writeRange(u"Damaged", 0, damaged)).take();
        auto loaded = DSTotaller::reloadTotaller(*stored, info, *this, storage);
        for (std::uint32_t number = 0; loaded.succeeded() && number < std::min((*loaded)->getRecordCount(), 9u);
             ++number) {
            (*loaded)->setRecordGroupFlags(number, *record);
            DSGroupNodeRef group = **(*loaded)->getNodeForRecord(1, number);
            (void)group.getHierarchyAncestor(0).collectPathSummaryValues();
            EXPECT_GE(group.getRecordCountWithDescendants(), group.getRecordCount());
        }
    }

    // A definition with one more summary than the stream holds must be refused.
    sumAt(0);
    EXPECT_EQ(DSTotaller::reloadTotaller(*range, *DSTotallerInfo::create(definition), *this, storage).code(),
        codes::reloadingTotaller);
}

TEST_F(Totaller, hasTheSpillOfTheFileFormat)
{
    addGroup(first, [](RDGroupOptions& options) {
        options.setGroupSortLimits(1, false, false);
        options.setGroupSortOthersName(u"Rest");
    });
    auto& sum = sumAt(1);
    auto& count = addSummary(0, {.field = &amount, .operation = Operation::count});
    auto& last = addSummary(0, {.field = &first, .operation = Operation::maximum});
    sortGroupsBy(sum, vxDescendingOrder);
    // The totals are a 1, b 5.001 and c -1, so b stays and Rest merges a and c to 0.
    ASSERT_OK(run(parse("a-1 b-0.001 b-5 c--1")));
    const std::string expected = print(amount, {&last, &sum});
    ASSERT_EQ(expected, "b[0.001 5]=5.001 Rest[1 -1]=0 total c");

    constexpr std::uint32_t none = UINT32_MAX;
    auto makeSpill = [&](std::uint16_t version, const char16_t* firstName) {
        Bytes spill;
        spill.u16(version, 38, 2, 0).u32(0, 0, 0, 0, none, none).u16(0x0B00).u32(0);
        spill.u32(44).u16(16, 16).u32(1, 149, 0, none, 136, 13, none, none, none);
        spill.u32(44).u16(16, 16).u32(2, 165, 2, 197, 126, 10, none, none, 229);
        // The number is a hundred times the 5.001 of b; the sum 0.1 + 500 follows the order in
        // which its records are added.
        spill.u8(0b00).f64(0.1 + 500).u8(0b10); // level 1: a full number, a zero
        spill.u8(0b0000).u32(4).u32(4).text(u"c"); // level 0: a count, a text
        spill.u32(0, 0, 4, 0);
        spill.u32(1, 0, 2, 0).u32(0xC0000000, 2, 2, 1); // the second node is merged from two runs
        spill.u32(0, 2, 1, 9).u32(3, 3, 1, 9);
        spill.u32(26, 4, 16, 10).text(u"Rest").text(firstName);
        return spill;
    };
    TestStreamDocument document;
    DSReportStreamPool pool(document);
    // Compared byte for byte, so a change to the stored form shows here even if reloading still
    // works.
    EXPECT_EQ(*pool.openRange(*totaller->storeTotaller(pool)).take()->expand(), makeSpill(0x0901, u"b"));

    auto reload = [&](const Bytes& spill) {
        return DSTotaller::reloadTotaller(**pool.openRange(*pool.writeRange(u"Other", 0, spill)), info, *this, storage);
    };
    for (std::uint16_t version : {1359, 0x0900, 0x0903})
        EXPECT_TRUE(reload(makeSpill(version, u"b")).failed()) << version;
    // The name x exists only in these bytes: the node returns it, while the walk still prints the
    // b of the record.
    totaller = reload(makeSpill(1362, u"x")).take();
    EXPECT_EQ(print(amount, {&last, &sum}), expected);
    EXPECT_EQ(readCell(at(0), count), Cell(4.0));
    EXPECT_EQ(*node({0}).getGroupName(), u"x");
    EXPECT_TRUE(node({1}).isOthersGroup());

    // A section of grids and its index are skipped, but only a header that announces them may count any.
    for (std::uint16_t gridRecordSize : {16, 0}) {
        Bytes spill = makeSpill(0x0901, u"b");
        // Taken before the append, as the section begins where the plain stream ends. Its three
        // 16-bit values fill 6 bytes, so the index follows at sectionStart + 6.
        const auto sectionStart = static_cast<std::uint32_t>(spill.size());
        spill.u16(0, 0, 0).u16(0, 0).u32(0, 0, 4);
        Bytes header;
        header.u16(0x0901, 38, 2, gridRecordSize).u32(1, 0, 0, 6, sectionStart + 6, sectionStart);
        // Four 16-bit and six 32-bit values make 32 bytes, exactly the header that makeSpill
        // wrote, so nothing behind it is overwritten.
        std::ranges::copy(header, spill.begin());
        EXPECT_EQ(reload(spill).succeeded(), gridRecordSize != 0);
    }
}

TEST_F(Totaller, keepsPercentagesInItsStream)
{
    addGroup(first);
    addGroup(second);
    // The shares are of the grand total, 200: 10, 30 and 160 give 5, 15 and 80, before and after
    // the reload.
    auto& share = addSummary(2, {.field = &amount, .isPercentage = true});
    ASSERT_OK(run(parse("ax10 ay30 bx160")));
    TestStreamDocument document;
    DSReportStreamPool pool(document);
    totaller =
        DSTotaller::reloadTotaller(**pool.openRange(*totaller->storeTotaller(pool)), info, *this, storage).take();
    EXPECT_EQ(print(amount, {nullptr, nullptr, &share}), "a[x[10]=5 y[30]=15] b[x[160]=80]");
}

TEST_F(Totaller, writesThePartOfTheGroupTreeThatIsAskedFor)
{
    addGroup(first);
    addGroup(second);
    ASSERT_OK(run(parse("ax1 ay1 bx1 cx1 dx1 ex1 fy1 fz1 gx1 hx1 ix1 jx1")));
    // Lists names in the order written, with a bar for each record of type 403. The results show
    // one bar after each level, so the first names all precede the second ones.
    auto names = [&](const DSGroupTreeRequest& request) {
        TestArchive archive(report);
        if (writeGroupTree(archive.toWrite(), *totaller, request, {}).failed())
            return "failed"s;
        KTRecordArchive& reader = archive.toRead();
        KTString result;
        KTRecordType type;
        std::uint16_t version = 0;
        for (std::uint32_t length = 0; reader.loadTSLVHeader(type, version, length).succeeded();) {
            KTString name;
            if (type == RecordType {401} && reader.loadCompressed(length).succeeded() && reader.load(name).succeeded())
                result += name;
            result += type == RecordType {403} ? u"|" : u"";
            // Brings the reader to the next header even if the body was not read.
            EXPECT_OK(reader.skipRestOfRecord());
        }
        return result.toUtf8();
    };
    auto path = [](std::uint32_t index) { return DSGroupPath(std::span(&index, 1)); };
    EXPECT_EQ(names({}), "abcdefghij|xyxxxxyzxxxx|");
    EXPECT_EQ(names({.limits {2}}), "ab|xyx|");
    // With a start path, the limit is a window around that group: d to g for index 5, with the
    // children of f alone. At the last group, index 9, the window slides back to g to j.
    EXPECT_EQ(names({.startPath = path(5), .limits {4}}), "defg|yz|");
    EXPECT_EQ(names({.startPath = path(9), .limits {4}}), "ghij|x|");
    // The start index counts among the children of f, so y is passed over.
    EXPECT_EQ(names({.startPath = path(5), .startIndex = 1}), "f|z|");
    EXPECT_EQ(names({.startPath = DSGroupPath(), .extraDepth = 1}), "abcdefghij|");
    EXPECT_EQ(names({.startPath = path(10)}), "failed");
}
