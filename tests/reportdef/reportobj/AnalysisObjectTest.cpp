/*
 * Puts grids of values, which tell a chart what to show, into a report and checks how they react
 * when the report changes around them. A definition owns its grid; the tests keep a plain pointer
 * to it and look there after moving the chart, removing groups or fields, or changing a cross-tab
 * or cube grid. A move into a deeper group takes conditions away, and the way back has to restore
 * them. A saved definition needs load and then resolveAfterLoad before it equals the original, a
 * chart load and then finishLoading.
 */
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/TestCrossTab.h"
#include "reportdef/TestOlapGrid.h"
#include "reportdef/TestSection.h"
#include "reportdef/fieldmgr/GroupedReport.h"
#include "reportdef/reportobj/TestChart.h"

namespace {

// Adds what the tests share to the grouped report. header stands above all groups and monthHeader
// inside the outer one, so moving a chart between them changes its group level.
class AnalysisObject : public GroupedReport {
protected:
    // Grid is deduced from the pointer that the caller passes, so the type of that pointer chooses
    // the kind of grid. Further arguments follow the report in the grid's constructor.
    template <typename Grid, typename... Arguments>
    std::shared_ptr<RDAnalysisObjectDefinition> show(Grid*& grid, Arguments&&... arguments)
    {
        auto made = std::make_unique<Grid>(report, std::forward<Arguments>(arguments)...);
        // Taken before the move, which leaves made empty. The pointer stays good while the
        // definition lives and keeps this grid.
        grid = made.get();
        return std::make_shared<RDAnalysisObjectDefinition>(report, std::move(made));
    }
    std::vector<std::byte> save(RDAnalysisObjectDefinition& definition)
    {
        TestArchive archive(report);
        EXPECT_TRUE(definition.store(archive.toWrite()).succeeded());
        return archive.getContent();
    }
    // Stored, loaded, equal, and safe when damaged.
    std::unique_ptr<RDAnalysisObjectDefinition> saveAndCompare(RDAnalysisObjectDefinition& definition)
    {
        std::vector<std::byte> content = save(definition);
        auto loaded = std::make_unique<RDAnalysisObjectDefinition>(report);
        TestArchive archive(report, content);
        EXPECT_TRUE(loaded->load(archive.archive).succeeded());
        EXPECT_TRUE(loaded->resolveAfterLoad().succeeded());
        EXPECT_EQ(loaded->dump().toUtf8(), definition.dump().toUtf8());
        // Either step may refuse a damaged copy, and the result is dropped: both steps and the
        // destructor just have to cope with it. A new definition for each try starts clean.
        loadDamaged(report, content, [&](KTRecordArchive& damaged) {
            RDAnalysisObjectDefinition other(report);
            if (other.load(damaged).succeeded())
                (void)other.resolveAfterLoad();
        });
        return loaded;
    }
    // The flag is also the level: true becomes 1, so the percentage relates to the total of the
    // month, the outer group, and false becomes 0.
    RDSummaryFieldDefinition& total(RDAreaPair& group, RDFieldDefinition& field, bool isPercentage = false)
    {
        return fields.getOrCreateSummaryField(
            {.group = &group, .field = &field, .isPercentage = isPercentage, .percentageLevel = isPercentage});
    }

    RDSection& header = tall(report.reportHeader());
    RDSection& monthHeader = tall(report.header(months));
};

} // namespace

TEST_F(AnalysisObject, followsTheGroupsBelowIt)
{
    auto& chart = make<TestChart>(header);
    RDGroupValueGridDefinition* grid = nullptr;
    chart.setDefinition(show(grid));
    EXPECT_TRUE(chart.setSection(&header).succeeded());
    // The choices for a place above all groups. The grid has to remember them, because later moves
    // hide some of them and the way back must show them again.
    grid->addCondition(monthOptions);
    grid->addCondition(cityOptions);
    grid->addValueField(total(cities, amount));
    grid->addValueField(total(cities, pieces, true));
    saveAndCompare(*chart.getDefinition());

    // In the header of the months only the cities are left, and both values stay.
    EXPECT_TRUE(chart.setSection(&monthHeader).succeeded());
    // One group, the months, encloses the chart. A condition on it would have a single value here,
    // so the cities move up to place 0.
    EXPECT_EQ(chart.getGroupLevel(), 1);
    EXPECT_EQ(grid->getConditionCount(), 1u);
    EXPECT_EQ(grid->getConditionField(0), &city);
    EXPECT_EQ(grid->getNValueFields(), 2u);

    chart.setHyperlinkType(vxHyperlinkDrilldown);
    chart.getHyperlinkInfo()->setText(RDHyperlinkInfo::bookmark, u"Total");
    {
        // The copy is given the chart's own definition, so both show the very same grid. It hasn't
        // been put into a section, which is why it has no area pair.
        TestChart copy(chart, chart.getDefinition());
        EXPECT_EQ(copy.getHyperlinkInfo()->getText(RDHyperlinkInfo::bookmark), u"Total");
        EXPECT_EQ(copy.getValueGridDefinition(), grid);
        EXPECT_EQ(copy.getAreaPair(), nullptr);
    }

    // Inside the cities there is no group, so its values are totals of the city, and percentages of its month.
    EXPECT_TRUE(chart.setSection(&tall(report.header(cities))).succeeded());
    EXPECT_EQ(grid->getConditionCount(), 0u);
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(0))->getGroup(), &cities);
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(1))->getPercentageLevel(), 1);
    saveAndCompare(*chart.getDefinition());

    // In its first place it shows again what was chosen.
    EXPECT_TRUE(chart.setSection(&header).succeeded());
    EXPECT_EQ(grid->getConditionField(0), &date);
    EXPECT_EQ(grid->getConditionField(1), &city);
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(1))->getGroup(), &cities);
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(1))->getPercentageLevel(), 1);

    // Moving in and out must not wear the level down: it was 1 in the cities and is still 1 here.
    EXPECT_TRUE(chart.setSection(&monthHeader).succeeded());
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(1))->getPercentageLevel(), 1);

    EXPECT_TRUE(chart.setSection(&header).succeeded());
    report.definition.deleteGroupAreaPair(months);
    // Without the months the cities are the outermost group, so condition 0 is the city instead of
    // the date. The percentage loses the group it related to, and its level drops from 1 to 0, the
    // whole report.
    EXPECT_EQ(grid->getConditionField(0), &city);
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(0))->getGroup(), &cities);
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(1))->getPercentageLevel(), 0);

    // Another percentage comes with a choice of its own.
    RDSummarySettings ofAll {.group = &cities, .field = &pieces, .isPercentage = true};
    grid->setValueField(1, fields.getOrCreateSummaryField(ofAll));
    // The new group lies below the cities, so their header has a group below it again and the
    // value moves to that one. Its level stays 0, as it was chosen.
    RDGroupAreaPair& inner = report.addGroup(amount);
    EXPECT_TRUE(chart.setSection(&tall(report.header(cities))).succeeded());
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(1))->getGroup(), &inner);
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(1))->getPercentageLevel(), 0);
}

TEST_F(AnalysisObject, takesItsGroupsWhenTheyAreLoaded)
{
    auto& chart = make<TestChart>(header);
    RDGroupValueGridDefinition* grid = nullptr;
    chart.setDefinition(show(grid));
    grid->addCondition(monthOptions);
    grid->addValueField(total(months, amount));
    grid->addValueField(total(months, pieces));
    TestArchive archive(report);
    ASSERT_TRUE(chart.store(archive.toWrite()).succeeded());

    TestChart loaded;
    ASSERT_TRUE(loaded.load(archive.toRead(), &header).succeeded());
    EXPECT_EQ(loaded.getAreaPair(), &wholeReport);
    auto& loadedGrid = static_cast<RDGroupValueGridDefinition&>(*loaded.getValueGridDefinition());
    // The values are there after load, but the conditions wait for finishLoading. A field that
    // goes away in between takes its value along, and finishLoading has to do without it.
    fields.removeField(*loadedGrid.getValueField(1)); // before there are any groups
    EXPECT_EQ(loadedGrid.getNValueFields(), 1u);
    EXPECT_EQ(loadedGrid.getConditionCount(), 0u);
    EXPECT_TRUE(loaded.finishLoading().succeeded());
    EXPECT_EQ(loadedGrid.getConditionField(0), &date);
}

TEST_F(AnalysisObject, summarisesRecords)
{
    RDDetailValueGridDefinition* grid = nullptr;
    auto definition = show(grid);
    RDSummaryFieldDefinition& first = grid->addSummary({.field = &amount});
    RDSummaryFieldDefinition& second = grid->addSummary({.field = &pieces, .operation = RDSummaryOperation::maximum});
    // Five are offered, but the grid holds three, and the rest are dropped.
    for (int i = 0; i < 5; ++i)
        grid->addCondition(cityOptions);
    EXPECT_EQ(grid->getConditionCount(), 3u);
    // The number comes from the serial number and the place of the condition: with serial number
    // 5, places 0 and 1 get 10 and 11. Definitions with different serial numbers therefore can't
    // meet in these two.
    EXPECT_EQ(grid->getGroupOptions(1)->getGroupNumber(), 2 * definition->getSerialNumber() + 1);
    // A sort field points to the summary it sorts by, so it has to go when that summary leaves the
    // grid.
    grid->conditionSorting[0].push_back(std::make_unique<RDSortField>(&second, vxDescendingOrder));
    grid->conditionSorting[1].push_back(std::make_unique<RDSortField>(&first));
    grid->setExtraField(&date);
    ASSERT_EQ(grid->summariseFlags.size(), 2u); // they grow with the values
    grid->summariseFlags[0] = 1;
    EXPECT_TRUE(grid->canComputeWhileReading());
    saveAndCompare(*definition);

    // The third one had the names of the second, which keeps them and then moves up.
    grid->removeCondition(2);
    EXPECT_NE(grid->getGroupOptions(1)->getGroupNameField(), nullptr);
    grid->removeCondition(0);
    // The former second condition stands at place 0 now and takes the number of that place,
    // without the + 1.
    EXPECT_EQ(grid->getGroupOptions(0)->getGroupNumber(), 2 * definition->getSerialNumber());
    grid->conditionSorting[0].push_back(std::make_unique<RDSortField>(&second, vxDescendingOrder));

    // Replacing a value by itself must keep the sorting by it, while removing the value takes the
    // sorting along.
    grid->setValueField(1, second); // by itself
    EXPECT_EQ(grid->conditionSorting[0].size(), 1u);
    grid->removeValueField(1);
    EXPECT_TRUE(grid->conditionSorting[0].empty());

    // The value that is left summarises the amount, so removing that field also ends the value and
    // the sorting by it. Without any values the definition must still store.
    fields.removeField(amount);
    EXPECT_EQ(grid->getNValueFields(), 0u);
    EXPECT_TRUE(grid->conditionSorting[1].empty());
    save(*definition);
}

TEST_F(AnalysisObject, upgradesChartsOfOlderFiles)
{
    RDDetailValueGridDefinition* grid = nullptr;
    auto definition = show(grid);
    // Filled by hand with what resolveAfterLoad turns into values and a condition. A source may be
    // a summary itself; the value made from it then summarises pieces, not the total.
    grid->pendingValueSources = {&amount, &total(cities, pieces)};
    grid->pendingConditionField = &city;
    EXPECT_TRUE(definition->resolveAfterLoad().succeeded());
    // If the sources weren't used up, this run would add them again and the counts below would be
    // 4 and 2.
    EXPECT_TRUE(definition->resolveAfterLoad().succeeded()); // which has nothing left to do
    ASSERT_EQ(grid->getNValueFields(), 2u);
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(1))->getSummarizedField(), &pieces);
    ASSERT_EQ(grid->getConditionCount(), 1u);
    EXPECT_EQ(grid->getConditionField(0), &city);
    // The condition groups the records of the chart alone and belongs to no group of the report.
    EXPECT_EQ(grid->getGroupOptions(0)->getAreaPair(), nullptr);
}

TEST_F(AnalysisObject, takesItsConditionsFromACrossTab)
{
    const KTString month = u"Orders.Date", place = u"Orders.City";
    // layout is what is asked for, effective what the grid makes of it. Going by the expected
    // fields, 0 takes rows, 1 columns, 2 a row and then a column, 3 a column and then a row. With
    // one row and one column, 0 finds no second row and becomes 2, but stays 0 if no second
    // condition is wanted. Without columns, 3 falls back to 0. An unknown layout such as 77 is
    // kept and yields no conditions.
    struct {
        std::vector<KTString> rows, columns;
        std::int32_t layout;
        bool second;
        std::int32_t effective;
        std::array<RDFieldDefinition*, 2> fields; // of the conditions
    } const cases[] = {
        {{month, place}, {}, 0, true, 0, {&date, &city}},
        {{month, place}, {}, 3, true, 0, {&date, &city}},
        {{}, {}, 2, true, 1, {}},
        {{month}, {place}, 0, true, 2, {&date, &city}},
        {{month}, {place}, 0, false, 0, {&date}},
        {{month}, {place}, 1, true, 3, {&city, &date}},
        {{}, {place}, 0, false, 1, {&city}},
        {{month}, {place}, 77, true, 77, {}},
    };
    for (const auto& one : cases) {
        RDCrossTabObject& crossTab = addCrossTab(report, header, one.rows, one.columns);
        const RDCrossTabValueGridDefinition grid(report, &crossTab, 0, one.layout, one.second);
        EXPECT_EQ(grid.getLayoutKind(), one.effective);
        for (std::size_t i = 0; i < one.fields.size(); ++i) {
            // A condition that doesn't exist is null, and so are the fields that the table leaves
            // out.
            const RDGroupOptions* condition = grid.getConditions()[i];
            EXPECT_EQ(condition ? condition->getConditionField() : nullptr, one.fields[i]);
        }
    }
    removeObjects(header);

    RDCrossTabObject& crossTab = addCrossTab(report, header, {month}, {place}, {u"Orders.Amount"});
    // With two cross-tabs in the header, loading has to find the one that the grid was made for.
    addCrossTab(report, header);
    RDSummaryFieldDefinition& second = addSummary(crossTab, pieces);
    RDSummaryFieldDefinition& third = addSummary(crossTab, amount, RDSummaryOperation::maximum);
    RDCrossTabValueGridDefinition* grid = nullptr;
    auto definition = show(grid, &crossTab, 1, 2, true);
    auto loaded = saveAndCompare(*definition);
    EXPECT_EQ(static_cast<RDCrossTabValueGridDefinition*>(loaded->getValueGridDefinition())->getSummary(), &second);
    loaded.reset();

    // Summary 0 goes, so the index has to drop from 1 to 0 to stay with pieces. The next deletion
    // takes pieces itself, and the third summary, now at place 0, is shown instead.
    crossTab.getDefinition().deleteSummarizedField(0);
    EXPECT_EQ(grid->getSummary(), &second);
    crossTab.getDefinition().deleteSummarizedField(0);
    EXPECT_EQ(grid->getSummary(), &third);
    // The grid doesn't own the cross-tab and has to forget it when it goes.
    removeObjects(header);
    EXPECT_EQ(grid->getGridObject(), nullptr);
    EXPECT_FALSE(grid->isComplete());
}

TEST_F(AnalysisObject, followsAnOlapGrid)
{
    using Selection = RDOlapValueGridDefinition::Selection;
    const TestCube cube;
    // The return type is written out because the lambda would otherwise return a copy instead of
    // the object in the header.
    auto addGrid = [&](const std::vector<KTString>& rows, const std::vector<KTString>& columns) -> RDOlapGridObject& {
        const auto view = TestCube::makeView(cube.open(), rows, columns);
        return addOlapGrid(report, header, cube, view, RDOlapGridObject::Levels::all);
    };
    RDOlapGridObject& shown = addGrid({u"Place"}, {u"Product", u"Time"});
    RDOlapValueGridDefinition* grid = nullptr;
    auto definition = show(grid);
    grid->setGridObject(&shown);
    grid->storedNames = {u"a", u"b"};
    grid->usesSecondCondition = true;
    grid->qualifications.push_back(shown.getDefinition().qualifyConditions.at(0)->copy());
    // The 7 is beyond the values of Time. Assigning it corrects nothing; the notice of a change
    // further down brings it to 2.
    grid->conditions = {{{u"Time", 7, Selection::onColumn}, {u"Place", 0, Selection::allRows}}};
    saveAndCompare(*definition);

    // Values stay in the range of their dimension; what left the grid makes way for its first column.
    shown.changed(KTChange::dimensionsChanged);
    EXPECT_EQ(grid->conditions[0], (RDOlapValueGridDefinition::Condition {u"Time", 2, Selection::onColumn}));
    EXPECT_EQ(grid->conditions[1], (RDOlapValueGridDefinition::Condition {u"Place", 0, Selection::onRow}));
    EXPECT_EQ(grid->matchGridDimensions(1).take(), 2);

    RDOlapGridObject& other = addGrid({u"Place"}, {u"Product"});
    grid->setGridObject(&other);
    other.changed(KTChange::dimensionsChanged);
    EXPECT_EQ(grid->conditions[0], (RDOlapValueGridDefinition::Condition {u"Product", 1, Selection::onColumn}));
    EXPECT_EQ(grid->conditions[1], RDOlapValueGridDefinition::Condition());

    grid->conditions = {{{u"Product", 0, Selection::allColumns}, {u"Place", 0, Selection::onRow}}};
    // The selection turns over with the axes: all columns become all rows.
    other.changed(KTChange::axesExchanged);
    EXPECT_EQ(grid->conditions[0].selection, Selection::allRows);
}

// One flag stood for both selections. A change of the cube shows where the dimensions lie.
TEST_F(AnalysisObject, readsOlderSelectionsOfACube)
{
    TestArchive archive(report);
    // Stores its arguments from left to right. Their types decide how many bytes each takes, so a
    // plain int in place of a std::uint16_t would shift what follows.
    auto storeAll = [&](auto... values) { ((void)archive.archive.store(values), ...); };
    (void)archive.archive.startRecord(RecordType {292}, 0x0700, 4);
    storeAll(std::uint8_t {3}, std::int32_t {1}, std::int32_t {0}, true, std::uint16_t {0}, std::uint16_t {0}, true);
    storeAll(std::uint16_t {2}, std::uint32_t {4}, std::uint32_t {2});
    storeAll(std::uint16_t {2}, u"Product", u"Place", true);
    (void)archive.archive.endRecord();
    (void)archive.archive.startRecord(RecordType {293}, 0x0700, 4);
    EXPECT_TRUE(archive.archive.endRecord().succeeded()); // as all before it
    RDOlapValueGridDefinition grid(report);
    ASSERT_TRUE(grid.load(archive.toRead()).succeeded());

    using Selection = RDOlapValueGridDefinition::Selection;
    // Checks the grid and also a copy that went through store and load, because the selections
    // must survive in the record that is written now.
    auto expectAlsoWhenReloaded = [&](Selection first, Selection second) {
        TestArchive saved(report);
        EXPECT_TRUE(grid.store(saved.toWrite()).succeeded());
        RDOlapValueGridDefinition reloaded(report);
        EXPECT_TRUE(reloaded.load(saved.toRead()).succeeded());
        for (const auto* one : {&grid, &reloaded}) {
            EXPECT_EQ(one->conditions[0].selection, first);
            EXPECT_EQ(one->conditions[1].selection, second);
        }
    };
    expectAlsoWhenReloaded(Selection::allColumns, Selection::allRows);

    const TestCube cube;
    RDOlapGridObject& shown =
        addOlapGrid(report, header, cube, TestCube::makeView(cube.open(), {u"Place"}, {u"Product"}));
    grid.setGridObject(&shown);
    // The notice doesn't turn these selections over, as they come from the older flag. They are
    // settled by the axes of the grid: Product lies on the columns, Place on the rows.
    shown.changed(KTChange::axesExchanged);
    expectAlsoWhenReloaded(Selection::onColumn, Selection::onRow);
}

TEST_F(AnalysisObject, serialNumbersStayApart)
{
    RDGroupValueGridDefinition* grid = nullptr;
    auto definition = show(grid);
    std::vector<std::byte> content = save(*definition);
    // The serial number lies behind the header of the record and six more bytes. It takes two
    // bytes, the low one first.
    constexpr std::size_t place = KTRecordArchive::headerSize + 2 + 4;
    // 0xFFFF is the highest number that fits into two bytes: one more would wrap to 0, which a new
    // definition must not get. It must also stay clear of the number of definition, which is still
    // alive.
    for (int number : {0x3000, 0xFFFF}) {
        content[place] = static_cast<std::byte>(number & 0xFF);
        content[place + 1] = static_cast<std::byte>(number >> 8);
        RDAnalysisObjectDefinition loaded(report);
        TestArchive archive(report, content);
        ASSERT_TRUE(loaded.load(archive.archive).succeeded());
        EXPECT_EQ(loaded.getSerialNumber(), number);
        RDAnalysisObjectDefinition next(report);
        EXPECT_NE(next.getSerialNumber(), definition->getSerialNumber());
        EXPECT_NE(next.getSerialNumber(), loaded.getSerialNumber());
        EXPECT_NE(next.getSerialNumber(), 0);
    }
}
