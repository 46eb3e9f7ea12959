#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/TestSection.h"
#include "reportdef/fieldmgr/GroupedReport.h"
#include "reportdef/reportobj/TestChart.h"

namespace {

class ShownCrossTab final : public KTObjectWithDependencies, public RDCrossTab {
public:
    ShownCrossTab(std::uint8_t id, std::vector<RDGroupOptions*> rows, std::vector<RDGroupOptions*> columns)
        : rows(std::move(rows))
        , columns(std::move(columns))
        , m_id(id)
    {
    }
    KTObjectWithDependencies& asObject() override { return *this; }
    std::uint8_t getGridId() const override { return m_id; }
    std::size_t getNSummarizedFields() const override { return summaries.size(); }
    RDFieldDefinition* getSummarizedField(std::size_t index) const override
    {
        return index < summaries.size() ? summaries[index] : nullptr;
    }
    std::span<RDGroupOptions* const> getRowGroups() const override { return rows; }
    std::span<RDGroupOptions* const> getColumnGroups() const override { return columns; }
    KTString getGroupName(bool, std::size_t) const override { return {}; }
    void visitFields(RDFieldVisit&) override { }
    bool canComputeWhileReading() const override { return true; }
    bool needsSectionFields() const override { return false; }

    std::vector<RDFieldDefinition*> summaries;
    std::vector<RDGroupOptions*> rows;
    std::vector<RDGroupOptions*> columns;

private:
    std::uint8_t m_id;
};

class TestQualification final : public RDOlapQualification {
public:
    std::unique_ptr<RDOlapQualification> clone() const override { return std::make_unique<TestQualification>(); }
    KTCode store(KTRecordArchive& archive) const override
    {
        TRY(archive.startRecord(RecordType {900}, 0x0700, 4));
        return archive.endRecord();
    }
    KTString getDimensionName() const override { return u"Year"; }
    KTString getMemberName() const override { return u"2001"; }

    static KTResult<std::unique_ptr<RDOlapQualification>> load(KTRecordArchive& archive)
    {
        std::uint16_t version = 0x0700;
        std::uint32_t length = 0;
        TRY(archive.loadNextRecordHeader(RecordType {900}, version, RecordType {293}, length));
        TRY(archive.skipRestOfRecord());
        return std::unique_ptr<RDOlapQualification>(std::make_unique<TestQualification>());
    }
};

class TestOlapGrid final : public KTObjectWithDependencies, public RDOlapGrid {
public:
    KTObjectWithDependencies& asObject() override { return *this; }
    std::uint8_t getGridId() const override { return 3; }
    std::vector<RDOlapDimension> getRowDimensions() const override { return rows; }
    std::vector<RDOlapDimension> getColumnDimensions() const override { return columns; }
    bool isInOlderForm() const override { return false; }
    void chooseChartDimensions(RDOlapGridConditions&) const override { }
    bool qualifiesDimensions() const override { return true; }
    RDFieldDefinition* getValueField() const override { return nullptr; }
    KTResult<std::shared_ptr<OlapView>> getBoundView() override { return codes::olapCubeUnavailable; }
    KTResult<RDOlapVerification> verifyAgainstCube() override { return codes::olapCubeUnavailable; }
    void visitFields(RDFieldVisit&) override { }
    bool hasDataDependentContent() const override { return true; }

    std::vector<RDOlapDimension> rows;
    std::vector<RDOlapDimension> columns;
};

class AnalysisObject : public GroupedReport {
protected:
    template <typename Grid, typename... Arguments>
    std::shared_ptr<RDAnalysisObjectDefinition> show(Grid*& grid, Arguments&&... arguments)
    {
        auto made = std::make_unique<Grid>(report, std::forward<Arguments>(arguments)...);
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
        loadDamaged(report, content, [&](KTRecordArchive& damaged) {
            RDAnalysisObjectDefinition other(report);
            if (other.load(damaged).succeeded())
                (void)other.resolveAfterLoad();
        });
        return loaded;
    }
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
    grid->addCondition(monthOptions);
    grid->addCondition(cityOptions);
    grid->addValueField(total(cities, amount));
    grid->addValueField(total(cities, pieces, true));
    saveAndCompare(*chart.getDefinition());

    // In the header of the months only the cities are left, and both values stay.
    EXPECT_TRUE(chart.setSection(&monthHeader).succeeded());
    EXPECT_EQ(chart.getGroupLevel(), 1);
    EXPECT_EQ(grid->getConditionCount(), 1u);
    EXPECT_EQ(grid->getConditionField(0), &city);
    EXPECT_EQ(grid->getNValueFields(), 2u);

    chart.setHyperlinkType(vxHyperlinkDrilldown);
    chart.getHyperlinkInfo()->setText(RDHyperlinkInfo::bookmark, u"Total");
    {
        TestChart copy(chart, chart.getDefinition());
        EXPECT_EQ(copy.getHyperlinkInfo()->getText(RDHyperlinkInfo::bookmark), u"Total");
        EXPECT_EQ(copy.getValueGridDefinition(), grid);
        EXPECT_EQ(copy.getAreaPair(), nullptr);
    }

    EXPECT_TRUE(chart.setSection(&header).succeeded());
    EXPECT_EQ(grid->getConditionField(0), &date);
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(1))->getGroup(), &months);
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(1))->getPercentageLevel(), 0);

    // Inside a smaller group the percentage is again the one that was chosen.
    EXPECT_TRUE(chart.setSection(&monthHeader).succeeded());
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(1))->getPercentageLevel(), 1);

    EXPECT_TRUE(chart.setSection(&header).succeeded());
    report.definition.deleteGroupAreaPair(months);
    EXPECT_EQ(grid->getConditionField(0), &city);
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(0))->getGroup(), &cities);
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(1))->getPercentageLevel(), 0);

    // Another percentage comes with a choice of its own.
    RDSummarySettings ofAll {.group = &cities, .field = &pieces, .isPercentage = true};
    grid->setValueField(1, fields.getOrCreateSummaryField(ofAll));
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
    for (int i = 0; i < 5; ++i)
        grid->addCondition(cityOptions);
    EXPECT_EQ(grid->getConditionCount(), 3u);
    EXPECT_EQ(grid->getGroupOptions(1)->getGroupNumber(), 2 * definition->getSerialNumber() + 1);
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
    EXPECT_EQ(grid->getGroupOptions(0)->getGroupNumber(), 2 * definition->getSerialNumber());
    grid->conditionSorting[0].push_back(std::make_unique<RDSortField>(&second, vxDescendingOrder));

    grid->setValueField(1, second); // by itself
    EXPECT_EQ(grid->conditionSorting[0].size(), 1u);
    grid->removeValueField(1);
    EXPECT_TRUE(grid->conditionSorting[0].empty());

    fields.removeField(amount);
    EXPECT_EQ(grid->getNValueFields(), 0u);
    EXPECT_TRUE(grid->conditionSorting[1].empty());
    save(*definition);
}

TEST_F(AnalysisObject, upgradesChartsOfOlderFiles)
{
    RDDetailValueGridDefinition* grid = nullptr;
    auto definition = show(grid);
    grid->pendingValueSources = {&amount, &total(cities, pieces)};
    grid->pendingConditionField = &city;
    EXPECT_TRUE(definition->resolveAfterLoad().succeeded());
    EXPECT_TRUE(definition->resolveAfterLoad().succeeded()); // which has nothing left to do
    ASSERT_EQ(grid->getNValueFields(), 2u);
    EXPECT_EQ(castTo<RDSummaryFieldDefinition>(grid->getValueField(1))->getSummarizedField(), &pieces);
    ASSERT_EQ(grid->getConditionCount(), 1u);
    EXPECT_EQ(grid->getConditionField(0), &city);
    EXPECT_EQ(grid->getGroupOptions(0)->getAreaPair(), nullptr);
}

TEST_F(AnalysisObject, takesItsConditionsFromACrossTab)
{
    RDGroupOptions *month = &monthOptions, *place = &cityOptions;
    struct {
        std::vector<RDGroupOptions*> rows, columns;
        std::int32_t layout;
        bool second;
        std::int32_t effective;
        std::array<RDGroupOptions*, 2> conditions;
    } const cases[] = {
        {{month, place}, {}, 0, true, 0, {month, place}},
        {{month, place}, {}, 3, true, 0, {month, place}},
        {{}, {}, 2, true, 1, {}},
        {{month}, {place}, 0, true, 2, {month, place}},
        {{month}, {place}, 0, false, 0, {month}},
        {{month}, {place}, 1, true, 3, {place, month}},
        {{}, {place}, 0, false, 1, {place}},
        {{month}, {place}, 77, true, 77, {}},
    };
    for (const auto& one : cases) {
        ShownCrossTab crossTab(7, one.rows, one.columns);
        RDCrossTabValueGridDefinition grid(report, &crossTab, 0, one.layout, one.second);
        EXPECT_EQ(grid.getLayoutKind(), one.effective);
        EXPECT_EQ(grid.getConditions(), one.conditions);
    }

    ShownCrossTab other(8, {}, {});
    auto crossTab = std::make_unique<ShownCrossTab>(7, std::vector {month}, std::vector {place});
    crossTab->summaries = {&amount, &pieces, &city};
    report.definition.crossTabs = {crossTab.get(), &other};
    RDCrossTabValueGridDefinition* grid = nullptr;
    auto definition = show(grid, crossTab.get(), 1, 2, true);
    auto loaded = saveAndCompare(*definition);
    EXPECT_EQ(static_cast<RDCrossTabValueGridDefinition*>(loaded->getValueGridDefinition())->getSummary(), &pieces);
    loaded.reset();

    auto removeFirst = [&] {
        crossTab->summaries.erase(crossTab->summaries.begin());
        std::uint16_t index = 0;
        crossTab->changed(SummarizedFieldChanged {index});
    };
    removeFirst();
    EXPECT_EQ(grid->getSummary(), &pieces);
    removeFirst();
    EXPECT_EQ(grid->getSummary(), &city);
    report.definition.crossTabs = {&other};
    crossTab.reset();
    EXPECT_EQ(grid->getGridObject(), nullptr);
    EXPECT_FALSE(grid->isComplete());
}

TEST_F(AnalysisObject, followsAnOlapGrid)
{
    using Selection = RDOlapValueGridDefinition::Selection;
    registerOlapQualificationLoader(&TestQualification::load);
    TestOlapGrid cube;
    cube.rows = {{u"City", 1, 4}};
    cube.columns = {{u"Product", 2, 5}, {u"Year", 1, 1}};
    report.definition.olapGrids = {&cube};
    RDOlapValueGridDefinition* grid = nullptr;
    auto definition = show(grid);
    grid->setGridObject(&cube);
    grid->storedNames = {u"a", u"b"};
    grid->usesSecondCondition = true;
    grid->qualifications.push_back(std::make_unique<TestQualification>());
    grid->conditions = {{{u"Product", 7, Selection::onColumn}, {u"City", 0, Selection::allRows}}};
    saveAndCompare(*definition);

    // Values stay in the range of their dimension; what left the grid makes way for its first column.
    cube.changed(KTChange::dimensionsChanged);
    EXPECT_EQ(grid->conditions[0], (RDOlapValueGridDefinition::Condition {u"Product", 5, Selection::onColumn}));
    EXPECT_EQ(grid->conditions[1], (RDOlapValueGridDefinition::Condition {u"City", 0, Selection::onRow}));
    EXPECT_EQ(grid->matchGridDimensions(1).take(), 4);

    cube.columns = {{u"Store", 3, 3}};
    cube.changed(KTChange::dimensionsChanged);
    EXPECT_EQ(grid->conditions[0], (RDOlapValueGridDefinition::Condition {u"Store", 3, Selection::onColumn}));
    EXPECT_EQ(grid->conditions[1], RDOlapValueGridDefinition::Condition());

    grid->conditions = {{{u"Store", 0, Selection::allColumns}, {u"City", 0, Selection::onRow}}};
    cube.changed(KTChange::axesExchanged);
    EXPECT_EQ(grid->conditions[0].selection, Selection::allRows);
}

// One flag stood for both selections. A change of the cube shows where the dimensions lie.
TEST_F(AnalysisObject, readsOlderSelectionsOfACube)
{
    TestArchive archive(report);
    auto storeAll = [&](auto... values) { ((void)archive.archive.store(values), ...); };
    (void)archive.archive.startRecord(RecordType {292}, 0x0700, 4);
    storeAll(std::uint8_t {3}, std::int32_t {1}, std::int32_t {0}, true, std::uint16_t {0}, std::uint16_t {0}, true);
    storeAll(std::uint16_t {2}, std::uint32_t {4}, std::uint32_t {2});
    storeAll(std::uint16_t {2}, u"Product", u"City", true);
    (void)archive.archive.endRecord();
    (void)archive.archive.startRecord(RecordType {293}, 0x0700, 4);
    EXPECT_TRUE(archive.archive.endRecord().succeeded()); // as all before it
    RDOlapValueGridDefinition grid(report);
    ASSERT_TRUE(grid.load(archive.toRead()).succeeded());

    using Selection = RDOlapValueGridDefinition::Selection;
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

    TestOlapGrid cube;
    cube.rows = {{u"City", 1, 4}};
    cube.columns = {{u"Product", 2, 5}};
    grid.setGridObject(&cube);
    cube.changed(KTChange::axesExchanged);
    expectAlsoWhenReloaded(Selection::onColumn, Selection::onRow);
}

TEST_F(AnalysisObject, serialNumbersStayApart)
{
    RDGroupValueGridDefinition* grid = nullptr;
    auto definition = show(grid);
    std::vector<std::byte> content = save(*definition);
    constexpr std::size_t place = KTRecordArchive::headerSize + 2 + 4;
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
