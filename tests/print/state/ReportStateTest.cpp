#include "ktlib/calendar/KTPeriods.h"
#include "print/TestRun.h"
#include "print/state/DSGroupByAnalysis.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"

namespace {

using enum DSChange;
constexpr const char* sales =
    "create table t (region varchar(9), city varchar(9), amount real, note varchar(9), day date);"
    "insert into t (region, city, amount, note) values ('N', 'Oslo', 1, 'a'), ('S', 'Rome', 2, 'b'), ('N', 'Oslo', 4, "
    "'c'),"
    "(null, 'Nice', 8, 'd'), ('S', 'Bari', 16, 'e'), ('N', 'Riga', 32, 'f')";

// Two groups with a total each. Nothing is in the details.
struct Sales : TestRun {
    explicit Sales(const DataFile& data)
        : TestRun(data, u"t")
    {
        report.addField(report.footer(regions), report.summary(amount, &regions));
        report.addField(report.footer(cities), report.summary(amount, &cities));
    }
    void setText(RDFormulaFieldDefinition& formula, const KTString& text)
    {
        formula.setFormulaText(text, FLSyntax::vortane);
        require(formula.check());
    }
    void hide(RDAreaPair& pair)
    {
        report.definition.toggleAreaHideForDrillDown(pair.getHeaderArea());
        if (pair.isGroup())
            report.definition.toggleAreaHideForDrillDown(pair.getFooterArea());
    }

    RDFieldDefinition& amount = report.databaseField(u"t.amount");
    RDGroupAreaPair& regions = report.addGroup(report.databaseField(u"t.region"));
    RDGroupAreaPair& cities = report.addGroup(report.databaseField(u"t.city"));
};

// Adds a formula of each evaluation time, and a state of its own.
struct CheckedSales : Sales {
    explicit CheckedSales(const DataFile& data)
        : Sales(data)
    {
        report.addField(report.footer(regions), report.summary(summed, &regions));
        show(shownOnly);
        show(first);
        show(second);
        compare();
    }
    DSReportChanges compare() { return compare(*state); }
    DSReportChanges compare(DSReportState& with)
    {
        view->collectUsedFields(0, report.definition.getNGroups() + 1,
            DSReportDefinitionInterface::RunMode::readsRecords, DSReportDefinitionInterface::PageArea::included);
        const DSReportChanges changes = require(with.checkForChanges());
        with.noteReported();
        return changes;
    }

    RDFormulaFieldDefinition& rate = report.formula(u"rate", u"2");
    RDFormulaFieldDefinition& summed = report.formula(u"summed", u"{t.amount} * {@rate}");
    RDFormulaFieldDefinition& shownOnly = report.formula(u"shownOnly", u"{t.amount} + 1");
    RDFormulaFieldDefinition& first = report.formula(u"first", u"PageNumber");
    RDFormulaFieldDefinition& second = report.formula(u"second", u"RecordNumber");
    KTRef<DSReportDefinitionInterface> view = DSReportDefinitionInterface::create(report.definition);
    KTRef<DSReportState> state = DSReportState::create(*view);
};

std::vector<DSChange> listOf(const DSReportChanges& changes)
{
    std::vector<DSChange> list;
    for (std::size_t i = 0; i < DSReportChanges::count; ++i) {
        if (changes[DSChange(i)])
            list.push_back(DSChange(i));
    }
    return list;
}

void setRanges(RDGroupAreaPair& group, RDValueRangeList::Others others)
{
    group.getGroupOptions()->setSortDirection(vxSpecifiedOrder);
    group.getGroupOptions()->setValueRanges({{{u"North", u"{t.region} = 'N'"}}, others});
}

} // namespace

TEST(ReportState, namesExactlyWhatAnEditAffects)
{
    DataFile data(sales);
    struct {
        const char* name;
        void (*edit)(CheckedSales&);
        std::vector<DSChange> changes;
    } const cases[] = {
        {"nothing", [](CheckedSales&) {}, {}},
        {"a text object", [](CheckedSales& s) { s.report.addText(s.report.details(), u"x"); }, {}},
        {"a column", [](CheckedSales& s) { s.show(s.report.databaseField(u"t.note")); }, {databaseFields}},
        {"a shown formula", [](CheckedSales& s) { s.setText(s.shownOnly, u"{t.amount} + 2"); }, {printTimeFormulas}},
        {"a constant behind a total", [](CheckedSales& s) { s.setText(s.rate, u"3"); },
            {summaryFields, constantFormulas, recurringFormulas}},
        {"the order of formulas",
            [](CheckedSales& s) { s.report.details().moveObjectToIndex(*s.report.details().getObjects().back(), 0); },
            {printTimeFormulaOrder}},
        {"a sort on a shown formula",
            [](CheckedSales& s) { s.report.definition.sorting.addRecordField(s.shownOnly, vxDescendingOrder); },
            {recurringFormulas, printTimeFormulas, sorting}},
        {"the selection", [](CheckedSales& s) { require(s.report.select(u"{t.amount} > 1")); }, {recordSelection}},
        {"the viewer's selection",
            [](CheckedSales& s) { require(s.report.select(u"{t.amount} > 1", FLFormulaKind::reportCondition)); },
            {viewTimeSelection}},
        {"a direction", [](CheckedSales& s) { s.cities.getGroupOptions()->setSortDirection(vxDescendingOrder); },
            {grouping, sorting}},
        {"top N", [](CheckedSales& s) { s.cities.getGroupOptions()->setGroupSortLimits(2, true, false); }, {topN}},
        {"discarding ranges", [](CheckedSales& s) { setRanges(s.regions, RDValueRangeList::Others::discarded); },
            {grouping, groupingRequiresRefilter, recurringFormulas, sorting}},
        {"no longer discarding",
            [](CheckedSales& s) {
                setRanges(s.regions, RDValueRangeList::Others::discarded);
                s.compare();
                setRanges(s.regions, RDValueRangeList::Others::oneGroup);
            },
            {grouping, groupingRequiresRefresh, recurringFormulas, sorting}},
        {"letter case",
            [](CheckedSales& s) {
                s.report.definition.setCaseInsensitiveCompare(s.report.definition.isCaseSensitive());
            },
            {grouping, sorting}},
        {"distinct rows", [](CheckedSales& s) { s.report.definition.options.enableSelectDistinctRecords = true; },
            {linking}},
    };
    for (const auto& [name, edit, changes] : cases) {
        CheckedSales report(data);
        edit(report);
        EXPECT_EQ(listOf(report.compare()), changes) << name;
        EXPECT_EQ(listOf(report.compare()), std::vector<DSChange> {}) << name;
    }
}

TEST(ReportState, readsAheadOnlyForTotalsThatAreShownEarly)
{
    DataFile data(sales);
    CheckedSales s(data);
    EXPECT_EQ(s.state->getLookAheadLevel(), DSReportState::noLookAhead);
    s.report.addField(s.report.header(s.cities), s.report.summary(s.amount, &s.cities));
    s.compare();
    EXPECT_EQ(s.state->getLookAheadLevel(), 2);
    EXPECT_EQ(s.state->getLookAheadLevelWithPlaceholders(), DSReportState::noLookAhead);
    s.show(u"{t.amount} / Sum({t.amount}, {t.region})");
    s.compare();
    EXPECT_EQ(s.state->getLookAheadLevelWithPlaceholders(), 1);
    s.report.addField(s.report.pageFooter(), s.report.summary(s.amount));
    s.compare();
    EXPECT_EQ(s.state->getLookAheadLevel(), 0);

    EXPECT_FALSE(s.state->needsTwoPasses());
    s.show(u"WhileReadingRecords; NumberVar n := n + 1");
    s.show(u"WhilePrintingRecords; NumberVar n");
    s.compare();
    EXPECT_TRUE(s.state->needsTwoPasses());
}

TEST(ReportState, loadedStateKnowsWhatTheRecordsWereReadFor)
{
    DataFile data(sales);
    CheckedSales s(data);
    s.report.definition.sorting.addRecordField(s.amount, vxDescendingOrder);
    setRanges(s.regions, RDValueRangeList::Others::ownGroups);
    s.compare();
    TestArchive stored(s.report);
    require(s.state->store(stored.toWrite()));

    KTRef<DSReportState> loaded = DSReportState::create(*s.view);
    require(loaded->load(stored.toRead()));
    EXPECT_EQ(loaded->getKeyLayout(), s.state->getKeyLayout());
    const SRStoredLayout layout = s.state->makeStoredLayout({});
    EXPECT_EQ(layout.specialFields.length, 3090u);
    for (const SRStoredPart* part : {&layout.database, &layout.formulas}) {
        std::uint32_t offset = 1; // the values follow the presence bits without gaps
        for (const SRStoredPart::Column& column : part->columns) {
            EXPECT_EQ(loaded->getLoadedLayout().find(column.field.get())->slot, column.slot);
            EXPECT_EQ(column.slot.offset, std::exchange(offset, offset + column.slot.size));
        }
    }
    EXPECT_EQ(listOf(s.compare(*loaded)), std::vector {printTimeFormulas}); // its layout is a new one
    loadDamaged(s.report, stored.getContent(), [&](KTRecordArchive& archive) {
        KTRef<DSReportState> damaged = DSReportState::create(*s.view);
        if (damaged->load(archive).succeeded())
            (void)damaged->checkForChanges();
    });

    require(loaded->load(stored.toRead()));
    s.show(s.report.databaseField(u"t.note"));
    s.report.definition.sorting.deleteRecordField(0);
    EXPECT_EQ(listOf(s.compare(*loaded)), (std::vector {databaseFields, sorting}));

    // The formula that puts the ranges in order is removed with its group.
    require(loaded->load(stored.toRead()));
    auto countLost = [&] {
        return std::ranges::count_if(
            loaded->getLoadedLayout().formulas.columns, [](const auto& column) { return !column.field; });
    };
    EXPECT_EQ(countLost(), 0);
    s.report.definition.deleteGroupAreaPair(s.regions);
    EXPECT_EQ(countLost(), 1);
}

TEST(GroupByAnalysis, readsDetailsOnlyWhereTheyAreNeeded)
{
    DataFile data(sales);
    using Levels = std::vector<std::uint16_t>;
    struct {
        const char* name;
        void (*edit)(Sales&);
        Levels expected;
    } const cases[] = {
        {"totals", [](Sales&) {}, {2, 3}},
        {"outer totals", [](Sales& s) { s.hide(s.cities); }, {1, 2, 3}},
        {"option off", [](Sales& s) { s.report.definition.setPerformGroupingOnServer(false); }, {3}},
        {"no help from the database", [](Sales& s) { s.report.definition.options.useIndexForSpeed = false; }, {3}},
        {"a hierarchy",
            [](Sales& s) {
                RDGroupOptions& options = *s.cities.getGroupOptions();
                options.setHierarchy(true, options.getConditionField(), &s.report.databaseField(u"t.note"));
            },
            {3}},
        {"an average",
            [](Sales& s) {
                s.report.addField(
                    s.report.reportFooter(), s.report.summary(s.amount, nullptr, RDSummaryOperation::average));
            },
            {3}},
        {"a column", [](Sales& s) { s.report.addField(s.report.header(s.regions), s.amount); }, {3}},
        {"the column of a group of months",
            [](Sales& s) {
                RDFieldDefinition& day = s.report.databaseField(u"t.day");
                s.cities.getGroupOptions()->setConditionField(&day);
                s.cities.getGroupOptions()->setCondition(static_cast<std::uint32_t>(DatePeriodKind::month));
                s.report.addField(s.report.header(s.cities), day);
            },
            {3}},
        {"an average that a drill-down shows",
            [](Sales& s) { s.show(s.report.summary(s.amount, nullptr, RDSummaryOperation::average)); }, {3}},
        {"the record before",
            [](Sales& s) {
                s.report.addField(s.report.header(s.regions), s.report.formula(u"f", u"Previous({t.region})"));
            },
            {3}},
        {"a simple selection", [](Sales& s) { require(s.report.select(u"{t.amount} > 1")); }, {2, 3}},
        {"another selection", [](Sales& s) { require(s.report.select(u"Abs({t.amount}) > 1")); }, {3}},
        {"original order", [](Sales& s) { s.cities.getGroupOptions()->setSortDirection(vxOriginalOrder); }, {3}},
        {"a hidden counter",
            [](Sales& s) {
                s.show(u"WhilePrintingRecords; NumberVar n := n + 1");
                s.report.addField(
                    s.report.reportFooter(), s.report.formula(u"n", u"WhilePrintingRecords; NumberVar n"));
            },
            {3}},
        {"a counter in the formula that makes a hidden group",
            [](Sales& s) {
                s.hide(s.cities);
                s.cities.getGroupOptions()->setConditionField(
                    &s.report.formula(u"f", u"WhileReadingRecords; NumberVar n := n + 1; {t.city}"));
                s.report.addField(
                    s.report.reportFooter(), s.report.formula(u"n", u"WhilePrintingRecords; NumberVar n"));
            },
            {3}},
    };
    for (const auto& [name, edit, expected] : cases) {
        Sales s(data);
        s.hide(*s.report.definition.getDetailAreaPair());
        s.report.definition.setPerformGroupingOnServer(true);
        edit(s);
        EXPECT_EQ(DSGroupByAnalysis(s.report.definition).analyzeGroupBy(), expected) << name;
    }
}

TEST(GroupByAnalysis, serverComputesTheTotalsAndDrillDownsReadTheirGroup)
{
    DataFile data(sales);
    Sales s(data);
    s.show(s.amount);
    s.hide(*s.report.definition.getDetailAreaPair());
    s.hide(s.cities);
    s.report.definition.setPerformGroupingOnServer(true);
    s.report.addField(s.report.reportHeader(), s.report.summary(s.amount));
    RDSummaryFieldDefinition& greatest = s.report.summary(s.amount, nullptr, RDSummaryOperation::maximum);
    s.show(greatest);
    require(s.report.select(u"{t.amount} > 1"));
    auto drill = [&](std::vector<std::uint32_t> path) {
        return s.list(s.check(s.getManager().getReferences().addOrReplace(
            require(s.getReference().createForGroupPath(DSGroupPath(path))))));
    };

    s.shown = {
        &s.report.databaseField(u"t.region"), &s.report.summary(s.amount, &s.regions), &s.report.summary(s.amount)};
    EXPECT_EQ(s.list(), "null 8 62|N 36 62|S 18 62");
    EXPECT_THAT(s.takeQueries(), testing::ElementsAre(testing::HasSubstr("GROUP BY")));
    s.shown = {&s.report.databaseField(u"t.city"), &s.report.summary(s.amount, &s.cities)};
    EXPECT_EQ(drill({0}), "Nice 8");
    EXPECT_EQ(drill({2}), "Bari 16|Rome 2");
    s.shown = {&s.amount, &greatest};
    EXPECT_EQ(drill({1, 0}), "4 32");
}

TEST(GroupByAnalysis, detailsAreReadWhenAParameterValueMakesTheSelectionInexact)
{
    DataFile data(sales);
    Sales s(data);
    s.hide(*s.report.definition.getDetailAreaPair());
    s.hide(s.cities);
    s.report.definition.setPerformGroupingOnServer(true);
    auto& note = *require(s.report.fields().addOrUpdatePromptingVarField(u"note", {.valueType = RDValueType::string}));
    require(s.report.select(u"{t.note} = {?note}"));
    s.shown = {&s.report.summary(s.amount, &s.regions)};

    s.setParameter(note, textToValueBytes(u"e"));
    EXPECT_EQ(s.list(), "16");
    EXPECT_THAT(s.takeQueries(), testing::ElementsAre(testing::HasSubstr("GROUP BY")));
    s.setParameter(note, textToValueBytes(std::u16string(1000, u'e'))); // too long for the column
    EXPECT_EQ(s.list(), "");
}

TEST(ReportState, topNFollowsItsFormulaWithoutWrappingAround)
{
    DataFile data(sales);
    Sales s(data);
    s.show(s.amount);
    s.report.definition.sorting.addGroupField(s.report.summary(s.amount, &s.regions), vxDescendingOrder);
    auto& n = s.report.fields().createFormulaField({}, {.kind = FLFormulaKind::topNValue});
    s.regions.getGroupOptions()->setNFormula(&n, 0);
    struct {
        const char16_t* n;
        const char* amounts;
    } const cases[] = {{u"1", "1|4|32"}, {u"2", "1|4|32|16|2"}, {u"65537", "1|4|32|16|2|8"}, {u"-1", "1|4|32|16|2|8"}};
    for (const auto& [text, amounts] : cases) {
        s.setText(n, text);
        EXPECT_EQ(s.list(), amounts);
    }
    EXPECT_EQ(s.takeQueries().size(), 1U);
}

TEST(ReportState, groupingLevelFollowsTheGroups)
{
    DataFile data(sales);
    Sales s(data);
    s.show(u"GroupingLevel({t.city}) * 100 + {t.amount}");
    EXPECT_THAT(s.list(), testing::HasSubstr("216"));

    RDGroupAreaPair* const swapped[] = {&s.cities, &s.regions};
    s.report.definition.reorderGroups(swapped);
    EXPECT_THAT(s.list(), testing::StartsWith("116"));
}
