/*
 * Checks how value grids are labelled, coloured, filled from a report and stored, mostly by
 * comparing a grid with the short text that describe() makes of it. The first tests work on a bare
 * grid, the later ones use a fixture with a table of six records, a report and one grid. There, a
 * test puts a values definition on a map object through place() or placeDetail(), and fill()
 * starts a new run, advances to a record and fills the grid for the object placed last. Settings
 * can therefore be changed between two calls of fill(), and the same grid shows the new result.
 */
#include "charts/object/RDChartObject.h"
#include "charts/valuegrid/DSValueGridRecordType.h"
#include "platform/locale/Locale.h"
#include "print/Bytes.h"
#include "print/TestRun.h"
#include "print/analysis/DSAnalysisData.h"
#include "print/valuegrid/DSValueGridFilling.h"
#include "reportdef/TestCrossTab.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"
#include "reportdef/format/HighlightingItem.h"
#include "reportdef/map/RDMapObject.h"

// Returns "[series series] group=1/2 group=/3".
static std::string describe(const DSGridValueBase& grid)
{
    std::ostringstream text;
    // Rows are the series and columns the groups. The closing bracket comes with the last row, so
    // a grid without rows and columns gives an empty text.
    for (int row = 0; row < grid.getNRows(); ++row)
        text << (row == 0 ? "[" : ",") << grid.getRowLabel(row).toUtf8() << (row + 1 == grid.getNRows() ? "]" : "");
    for (int column = 0; column < grid.getNColumns(); ++column) {
        text << " " << grid.getColumnLabel(column).toUtf8();
        for (int row = 0; row < grid.getNRows(); ++row) {
            text << (row == 0 ? "=" : "/");
            // A missing value writes nothing after its separator, which keeps it apart from a
            // zero: "East=4//18" has no value in the second series, "East=4/0/18" has 0 there.
            if (std::optional<double> value = grid.getValue(row, column))
                text << *value;
        }
    }
    return text.str();
}

TEST(ValueGrid, addsUpNumbersAndNamesThem)
{
    DSChartValueGrid grid;
    const std::uint64_t revision = grid.getRevision();
    const double hundredths = 1100;
    grid.setColumnLabel(0, u"Sales  ");
    grid.setRowLabel(0, u"East");
    grid.addNumber(0, 0, 1.5);
    // A currency is given in hundredths, and a second value for a cell is added to the first: 1.5
    // + 1100 / 100 = 12.5.
    grid.setValueFromTyped(0, 0, RDValueType::currency, &hundredths);
    grid.addNumber(1, 1, -20);
    // The number at row 1, column 1 has made the grid two by two, with empty labels and two cells
    // without a value. The trailing blanks of "Sales  " are gone, and findColumn() below ignores
    // them too.
    EXPECT_EQ(describe(grid), "[East,] Sales=12.5/ =/-20");
    EXPECT_EQ(grid.getLargestValue(), 12.5);
    EXPECT_EQ(grid.getToolTip(0, 0), u"Sales: East : 12.5");
    EXPECT_EQ(grid.getToolTip(1, 1), u":  : -20");
    EXPECT_EQ(grid.getToolTip(0, 0, DSGridValueBase::ToolTip::labelOnly), u"Sales");
    EXPECT_EQ(grid.findColumn(u"Sales "), 0);
    // A row outside the grid gives no value instead of failing.
    EXPECT_FALSE(grid.getValue(-1, 0));
    EXPECT_NE(grid.getRevision(), revision);
}

TEST(ValueGrid, keepsTheColourOfTheLowestPriority)
{
    DSChartValueGrid grid;
    // The second number of a colour is its priority. {2, 3} can't replace {1, 2}, but {3, 2} can,
    // since the later of two equal priorities wins. Column 70000 is brought down to 65535, so the
    // three calls meet in one cell.
    for (DSGridColour colour : {DSGridColour {1, 2}, {2, 3}, {3, 2}})
        grid.setCellColour(3, 70000, colour);
    // A colour for a whole column is kept as that of its header and doesn't count among the
    // coloured cells. Row 4 has the same index on the other axis and stays unset.
    grid.setCellColour(DSGridValueBase::whole, 4, {9, 1});
    ASSERT_EQ(grid.getColouredCells().size(), 1U);
    EXPECT_EQ(grid.getColouredCells()[0].column, 65535);
    EXPECT_EQ(grid.getCellColour(3, 65535), (DSGridColour {3, 2}));
    EXPECT_EQ(grid.getHeaderColour(4, DSGridValueBase::Axis::columns).colour, 9U);
    EXPECT_FALSE(grid.getHeaderColour(4, DSGridValueBase::Axis::rows).isSet());
}

class Filling : public testing::Test {
protected:
    // A definition with the highlighting of a chart.
    struct Definition final : RDAnalysisObjectDefinition {
        using RDAnalysisObjectDefinition::RDAnalysisObjectDefinition;
        // Hands out the address of the list, so items that a test adds after placing the
        // definition are there for the next fill.
        const ChartHighlightingList* getHighlightingItems() const override { return &highlighting; }

        ChartHighlightingList highlighting;
    };

    Filling()
    {
        // Changes a copy of the present layers and sets it again, so that the other entries stay
        // as they are.
        RDUpperLayers layers = getUpperLayers();
        layers.createObjectInstances = DSAnalysisData::create;
        setUpperLayers(layers);
    }

    RDFieldDefinition& field(const KTString& name) { return run.report.databaseField(u"t." + name); }

    template <typename Values>
    Values& place(RDSection& section, std::unique_ptr<Values> values)
    {
        // Taken before the pointer is moved away. The reference stays valid because only the
        // ownership passes to the new definition, while the values stay where they are.
        Values& placed = *values;
        definition = std::make_shared<Definition>(run.report.definition, std::move(values));
        // An object from an earlier call stays in the report, but the members now lead to the
        // newest one, which is what fill() uses.
        object = &run.report.definition.insertObject(
            std::make_unique<RDMapObject>(section, nullptr), section, TwipRect {0, 0, 1000, 1000});
        object->setDefinition(definition);
        placed.setAreaPair(&section.getAreaPair());
        return placed;
    }
    RDDetailValueGridDefinition& placeDetail(RDSection& section, std::vector<RDGroupOptions*> conditions = {})
    {
        auto& values = place(section, std::make_unique<RDDetailValueGridDefinition>(run.report.definition));
        for (RDGroupOptions* condition : conditions)
            values.addCondition(*condition);
        return values;
    }

    // Fills the grid at that record.
    std::string fill(int record = 0)
    {
        // Each call starts again at the first record, so the argument is the number of steps to
        // take: 0 stays there and 5 reaches the sixth record, in the order that the report's
        // groups give.
        KTRef<DSDataContext> context = run.start(run.check());
        for (; record > 0; --record)
            require(context->advanceRecord());
        // The key is made after the advance, so that it belongs to the record reached and not to
        // the first one.
        grid.key = require(makeGridKey(*context, *object));
        DSValueGridRun first;
        require(fillValueGrid(grid, *context, first));
        return describe(grid);
    }

    // The amounts add up to 22 for East and 9 for West, or to 19 for tea, 8 for rye and 4 for jam,
    // 31 in all. North has one record with a null amount, which shows whether a missing sum is
    // kept apart from 0.
    DataFile data {R"(create table t (region varchar(9), item varchar(9), amount double, day date);
        insert into t values ('West', 'tea', 1, '2024-01-05'), ('East', 'tea', 2, '2024-02-01'),
            ('East', 'jam', 4, '2024-01-20'), ('West', 'rye', 8, '2024-02-11'), ('East', 'tea', 16, '2024-03-01'),
            ('North', 'jam', null, '2024-03-09'))"};
    // Uses the data file, so it has to be declared after it: members are set up in this order and
    // destroyed in reverse.
    TestRun run {data, u"t"};
    std::shared_ptr<Definition> definition;
    RDMapObject* object = nullptr;
    DSMapValueGrid grid;
};

TEST_F(Filling, takesTheTotalsOfTheGroupsBelow)
{
    RDGroupAreaPair& regions = run.report.addGroup(field(u"region"));
    RDGroupAreaPair& items = run.report.addGroup(field(u"item"));
    auto& values =
        place(run.report.reportHeader(), std::make_unique<RDGroupValueGridDefinition>(run.report.definition));
    // One condition gives a column for each region, and the only series is named after the
    // summary.
    values.addCondition(regions.getOptions());
    values.addValueField(run.report.summary(field(u"amount"), &regions));
    EXPECT_EQ(fill(), "[Sum of amount] East=22 North= West=9");

    // The groups of a second condition become the series. The summary is replaced as well, because
    // the first one has a total for each region and not for the items within it.
    values.addCondition(items.getOptions());
    values.setValueField(0, run.report.summary(field(u"amount"), &items));
    EXPECT_EQ(fill(), "[jam,rye,tea] East=4//18 North=// West=/8/1");

    auto& inner =
        place(run.report.footer(regions), std::make_unique<RDGroupValueGridDefinition>(run.report.definition));
    inner.addCondition(items.getOptions());
    inner.addValueField(run.report.summary(field(u"amount"), &items));
    // In a region's footer, the grid covers just the region of the current record. Sorted by
    // region and item, the sixth record is West's tea, so the columns are West's rye and tea.
    EXPECT_EQ(fill(5), "[Sum of amount] rye=8 tea=1");
    EXPECT_EQ(grid.key.id, 4U);
}

TEST_F(Filling, groupsRecordsByItsOwnConditions)
{
    RDGroupOptions byItem(&field(u"item"), 0, vxDescendingOrder);
    RDGroupOptions byRegion(&field(u"region"));
    auto& values = placeDetail(run.report.reportHeader(), {&byItem});
    RDSummaryFieldDefinition& sum = values.addSummary({.field = &field(u"amount")});
    values.addSummary({.field = &field(u"amount"), .operation = RDSummaryOperation::median});
    values.addSummary({.field = &field(u"amount"), .isPercentage = true});
    // Tea has the amounts 1, 2 and 16: the sum is 19, the median 2 and the share 19 / 31 = 61.2903
    // percent. Jam's null record doesn't change its median of 4.
    EXPECT_THAT(fill(), testing::EndsWith("] tea=19/2/61.2903 rye=8/8/25.8065 jam=4/4/12.9032"));

    values.removeValueField(2);
    // Sorted by the sum, jam comes first with 4, and the limit of one group gathers the rest as
    // Others. Their amounts are 1, 2, 8 and 16, so the sum is 27 and the median (2 + 8) / 2 = 5.
    values.conditionSorting[0].push_back(std::make_unique<RDSortField>(&sum, vxAscendingOrder));
    values.getGroupOptions(0)->setGroupSortLimits(1, false, false);
    EXPECT_THAT(fill(), testing::EndsWith("] jam=4/4 Others=27/5"));

    values.removeValueField(1);
    // The limit still applies to the items while the regions become the series. Others has 2 + 16
    // = 18 for East, nothing for North and 1 + 8 = 9 for West.
    values.addCondition(byRegion);
    EXPECT_EQ(fill(), "[East,North,West] jam=4// Others=18//9");

    // The later condition goes first, since removing index 0 would move the other one down.
    // Without conditions the grid stays empty until showsTotals asks for a single column, which
    // has an empty label.
    values.removeCondition(1);
    values.removeCondition(0);
    EXPECT_EQ(fill(), "");
    values.showsTotals = true;
    EXPECT_THAT(fill(), testing::EndsWith("] =31"));
    values.summariseFlags = {1};
    EXPECT_THAT(fill(), testing::EndsWith("] =1"));
}

TEST_F(Filling, followsNamedGroupsAndPeriods)
{
    RDGroupOptions named(&field(u"item"), 0, vxSpecifiedOrder);
    // The groups appear in the order given here. Jam matches neither formula and is left out,
    // because the others are discarded.
    named.setValueRanges(
        {{{u"Drinks", u"{t.item} = \"tea\""}, {u"Bread", u"{t.item} = \"rye\""}}, RDValueRangeList::Others::discarded});
    auto& values = placeDetail(run.report.reportHeader(), {&named});
    values.addSummary({.field = &field(u"amount")});
    EXPECT_THAT(fill(), testing::EndsWith("] Drinks=19 Bread=8"));

    constexpr std::uint32_t monthly = 4;
    // By month the amounts are 1 + 4 in January, 2 + 8 in February and 16 in March, so column 1
    // holds 10. The column also keeps its group value as a date, apart from the label.
    values.setCondition(0, RDGroupOptions(&field(u"day"), monthly));
    fill();
    ASSERT_EQ(grid.getNColumns(), 3);
    EXPECT_EQ(grid.getValue(0, 1), 10);
    EXPECT_EQ(readValue<KTDate>(std::span(grid.getColumnValue(1)->bytes)), YearMonthDayToDate(2024, 2, 1));
}

TEST_F(Filling, ordersSeriesThatTheFirstGroupsLack)
{
    RDGroupOptions byRegion(&field(u"region"), 0, vxDescendingOrder);
    RDGroupOptions byItem(&field(u"item"), 0, vxDescendingOrder);
    auto& values = placeDetail(run.report.reportHeader(), {&byRegion, &byItem});
    values.addSummary({.field = &field(u"amount")});
    // West comes first and has no jam, yet jam has its place among the series, which is left empty
    // in "1/8/".
    EXPECT_EQ(fill(), "[tea,rye,jam] West=1/8/ North=// East=18//4");

    byItem.setSortDirection(vxSpecifiedOrder);
    // Now the first group lacks the very series that must stand first. This list doesn't discard
    // the others, so tea goes into a series of its own behind the named ones.
    byItem.setValueRanges({{{u"Spread", u"{t.item} = \"jam\""}, {u"Bread", u"{t.item} = \"rye\""}}});
    values.setCondition(1, byItem);
    EXPECT_EQ(fill(), "[Spread,Bread,Others] West=/8/1 North=// East=4//18");
}

TEST_F(Filling, showsEachRecordOfItsOwnGroup)
{
    RDGroupAreaPair& regions = run.report.addGroup(field(u"region"));
    auto& values = placeDetail(run.report.header(regions));
    values.setForEachRecord(true);
    values.addSummary({.field = &field(u"amount")});
    // Sorted by region, West starts at record 4, after three records of East and one of North. Its
    // records get a column each, labelled with their number within the group.
    EXPECT_EQ(fill(4), "[amount] 1=1 2=8");

    // The extra field takes the place of the numbers as label. Columns with equal labels aren't
    // merged, as East's two teas show. The formula's variable runs on from region to region: East
    // leaves 22 and North adds 0, so West shows 23 and 31.
    values.setExtraField(&field(u"item"));
    values.addSummary(
        {.field = &run.report.formula(u"so far",
             u"WhilePrintingRecords; numberVar total := total + (if IsNull({t.amount}) then 0 else {t.amount})")});
    EXPECT_THAT(fill(4), testing::EndsWith("] tea=1/23 rye=8/31"));
    EXPECT_THAT(fill(0), testing::EndsWith("] tea=2/2 jam=4/6 tea=16/22"));
}

// In the original order, the records need only one pass.
TEST_F(Filling, readsNoFurtherThanItsGroup)
{
    // Makes 5000 records with the amounts 0 to 4999, ten in a row for each region.
    data.run("delete from t; with recursive n(i) as (select 0 union all select i + 1 from n where i < 4999)"
             "insert into t select i / 10, i % 3, i, null from n");
    RDGroupAreaPair& regions = run.report.addGroup(field(u"region"), 0, vxOriginalOrder);
    RDGroupOptions byItem(&field(u"item"));
    placeDetail(run.report.footer(regions), {&byItem}).addSummary({.field = &field(u"amount")});
    // Record 20 starts the region with the amounts 20 to 29. By their remainder when divided by 3,
    // these add up to 21 + 24 + 27 = 72, 22 + 25 + 28 = 75 and 20 + 23 + 26 + 29 = 98.
    EXPECT_THAT(fill(20), testing::EndsWith("] 0=72 1=75 2=98"));
    // The region ends with record 29, so the grid is complete long before the 5000 records are
    // read.
    EXPECT_LT(run.check().getReader().getData().recordsRead, 1000U);
}

TEST_F(Filling, readsACrossTabInEachLayout)
{
    RDCrossTabObject& crossTab =
        addCrossTab(run.report, run.report.reportHeader(), {u"t.region", u"t.item"}, {u"t.item"}, {u"t.amount"});
    // Layout 0 has the regions as groups, 1 the items, 2 the regions with the items as series, and
    // 3 the reverse of 2. In layouts 2 and 3 a pair without records gives 0, while North's jam,
    // whose one amount is null, stays empty. Layout 0 leaves both empty.
    struct {
        std::int32_t layout;
        bool hasSecondLevel;
        const char* result;
    } const cases[] = {
        {0, false, "[] East=22 North= West=9"},
        {1, false, "[] jam=4 rye=8 tea=19"},
        {0, true, "[jam,rye,tea] East=4//18 North=// West=/8/1"},
        {2, true, "[jam,rye,tea] East=4/0/18 North=/0/0 West=0/8/1"},
        {3, true, "[East,North,West] jam=4//0 rye=0/0/8 tea=18/0/1"},
        {3, false, "[] jam=4 rye=8 tea=19"},
    };
    for (const auto& [layout, hasSecondLevel, result] : cases) {
        place(run.report.reportHeader(),
            std::make_unique<RDCrossTabValueGridDefinition>(
                run.report.definition, &crossTab, 0, layout, hasSecondLevel));
        EXPECT_EQ(fill(), result) << layout;
    }
}

TEST_F(Filling, coloursByTheFirstItemThatMatches)
{
    RDGroupOptions byItem(&field(u"item"));
    RDSummaryFieldDefinition& sum =
        placeDetail(run.report.reportHeader(), {&byItem}).addSummary({.field = &field(u"amount")});
    auto highlight = [&](RDFieldDefinition& tested, HighlightingOperator comparison, const void* value,
                         std::uint32_t colour) {
        // Items are tried in the order in which they are added, and the place in the list, counted
        // from 1, becomes the priority of the colour.
        auto& item = *definition->highlighting.items.emplace_back(std::make_unique<ChartHighlightingItem>());
        item.field.set(&tested);
        item.compareOperator = comparison;
        item.value1 = *HighlightingValue::create(tested.getValueType(), value);
        item.colour = colour;
        item.isActive = true;
    };
    // In hundredths, so the limits are 10 and 5.
    const double ten = 1000, five = 500;
    highlight(sum, HighlightingOperator::greater, &ten, 0xA);
    highlight(sum, HighlightingOperator::greater, &five, 0xB);
    highlight(field(u"item"), HighlightingOperator::equal, u"jam", 0xC);
    fill();
    // The columns are jam with 4, rye with 8 and tea with 19. Jam passes neither limit, rye just
    // the lower one, and tea both, where the earlier item wins. The third item tests the group's
    // field instead of the sum, so it colours the header of jam's column.
    EXPECT_FALSE(grid.getCellColour(0, 0).isSet());
    EXPECT_EQ(grid.getCellColour(0, 1), (DSGridColour {0xB, 2}));
    EXPECT_EQ(grid.getCellColour(0, 2), (DSGridColour {0xA, 1}));
    EXPECT_EQ(grid.getCellColour(DSGridValueBase::whole, 0), (DSGridColour {0xC, 3}));
    // The items point to fields, among them the sum, so they are dropped while those fields still
    // exist.
    definition->highlighting.items.clear();
}

TEST_F(Filling, readsTheSingleByteTextsOfOlderData)
{
    using Type = DSValueGridRecordType;
    RDSection& header = run.report.reportHeader();
    auto values = std::make_unique<RDDetailValueGridDefinition>(run.report.definition);
    values->setAreaPair(&header.getAreaPair());
    auto& chart = run.report.definition.insertObject(
        std::make_unique<RDChartObject>(header, RDChartDefinition::create(run.report.definition, std::move(values))),
        header, TwipRect {0, 0, 1000, 1000});
    // The key comes from a real run, and its data source makes up the list that is used for both
    // storing and loading.
    const DSGridKey key = require(makeGridKey(*run.start(run.check()), chart));
    DSDataSourceBase* const sources[] = {key.dataSource};
    TestArchive archive(run.report);
    KTRecordArchive& out = archive.toWrite();
    auto record = [&](Type type, const Bytes& content) {
        require(out.startRecord(type, valueGridVersion, 0));
        require(out.storeBlock(content.data(), content.size()));
        require(out.endRecord());
    };
    // These records are written by hand, so their order matters: the pair for the chart, then the
    // grid with its values and its key before the closing record.
    record(Type::chartGrid, {});
    record(Type::endOfChartGrid, {});
    record(Type::grid, Bytes().u16(2, 2));
    const Bytes missing = Bytes().u16(0);
    // The number before the letters counts them, one byte each. 0xE9 is an e with an acute accent
    // in the Western single-byte code pages.
    const Bytes series = Bytes().u16(1).u32(11).u16(3).u8('T', 'h', 0xE9);
    const Bytes group = Bytes().u16(1).u32(11).u16(4).u8('O', 's', 'l', 'o');
    record(Type::values, Bytes().add(missing).add(series).add(group).u16(1).u32(6).u16(8).f64(700));
    require(key.store(out, sources));
    record(Type::endOfGrid, {});

    KTRecordArchive& in = archive.toRead();
    // Has to be set before the grid is loaded, as it makes the saved texts be read as single
    // bytes.
    in.hasNarrowSavedTexts = true;
    const auto loaded = require(DSGridValueBase::createValueGridFromArchive(in, run.report.definition, sources));
    EXPECT_EQ(loaded->getColumnLabel(0), u"Th\u00E9");
    EXPECT_EQ(loaded->getRowLabel(0), u"Oslo");
    EXPECT_EQ(loaded->getValue(0, 0), 700);
}

TEST_F(Filling, storesAGridAndRefusesDamage)
{
    RDGroupOptions byDay(&field(u"day"));
    RDGroupOptions byRegion(&field(u"region"));
    placeDetail(run.report.reportHeader(), {&byDay, &byRegion}).addSummary({.field = &field(u"amount")});
    const std::string expected = fill();
    grid.setCellColour(1, 2, {0xAB, 7});
    DSDataSourceBase* const sources[] = {grid.key.dataSource};
    auto load = [&](KTRecordArchive& archive) {
        return DSGridValueBase::createValueGridFromArchive(archive, run.report.definition, sources);
    };

    TestArchive archive(run.report);
    require(grid.storeGrid(archive.toWrite(), sources));
    const std::unique_ptr<DSGridValueBase> loaded = require(load(archive.toRead()));
    EXPECT_EQ(describe(*loaded), expected);
    EXPECT_EQ(loaded->key, grid.key);
    EXPECT_EQ(loaded->getCellColour(1, 2), (DSGridColour {0xAB, 7}));

    // Dates are stored, so their labels can be written again.
    EXPECT_FALSE(loaded->refreshLabelsForLocale());
    loaded->setColumnLabel(0, u"in another locale");
    // The refresh above did nothing because no change of locale was marked. After this mark, the
    // label that was just overwritten is made again from the date.
    loaded->markLocaleChanged();
    EXPECT_TRUE(loaded->refreshLabelsForLocale());
    EXPECT_EQ(describe(*loaded), expected);

    // The result is dropped because a damaged copy may be refused or may still load. Either way,
    // the call has to come back.
    loadDamaged(run.report, archive.getContent(), [&](KTRecordArchive& damaged) { (void)load(damaged); });
    // Colours are moved to column 65535 when they lie beyond it, but a label at 70000 leaves the
    // grid too wide to be stored.
    grid.setColumnLabel(70000, u"too far");
    EXPECT_FALSE(grid.isStorable());
}
