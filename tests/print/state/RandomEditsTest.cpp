// A report that keeps its data and uses the database for all that it can must, after any edit, show the same as one
// that reads everything anew and does all the work itself.

#include "print/crosstab/DSCrossTabGrid.h"
#include "print/state/ServerTables.h"
#include "reportdef/TestCrossTab.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"

#include <random>

namespace {

constexpr const char* createEditedTable =
    "create table e (id integer, region varchar(4), city varchar(8), amount numeric(10, 2), day date)";

// Uses a generator of its own with a fixed seed, so the rows are the same for all reports and
// databases, whatever the seed of the edits.
std::string makeRows()
{
    std::mt19937 random(1);
    auto pick = [&](std::vector<std::string> from) { return from[random() % from.size()]; };
    std::string sql = "insert into e values ";
    for (int id = 1; id <= 150; ++id) {
        // Regions and cities have variants in case and accent, empty texts and nulls, where the
        // grouping of a database may differ from that of the report. Every ninth amount is null,
        // so totals and the weight formula meet nulls too.
        sql += (id > 1 ? ", (" : "(") + std::to_string(id) + ", " + pick({"'N'", "'n'", "'S'", "'W'", "null"}) + ", "
            + pick({"'Oslo'", "'OSLO'", "'Rome'", "'Évry'", "'évry'", "''", "null"}) + ", "
            + (id % 9 == 0 ? "null" : std::to_string(random() % 5000)) + ", "
            + pick({"'2024-01-05'", "'2024-01-31'", "'2024-02-01'", "'2025-02-01'", "null"}) + ")";
    }
    return sql;
}

// Two of these make the same edits, because they draw the same numbers.
class EditedReport : public TestRun {
public:
    using AddTable = std::function<void(RDReportDocument&)>;

    // The table has to be added first, since the formula, the totals and the sort field refer to
    // its columns. The constructor ends with a first group, and at least one group remains from
    // then on.
    EditedReport(const AddTable& addTable, std::uint32_t seed, bool showsDetails)
        : m_random(seed)
        , m_showsDetails(showsDetails)
    {
        addTable(report.document);
        m_weight = &report.formula(u"weight", u"{e.amount} * 2");
        m_limit = require(report.fields().addOrUpdatePromptingVarField(u"limit", {.valueType = RDValueType::number}));
        report.addField(report.pageHeader(), *m_limit);
        report.addField(report.reportFooter(), report.summary(column(u"amount")));
        definition().sorting.addRecordField(show(column(u"id")), vxAscendingOrder);
        if (showsDetails) {
            // Depends on the record before, so a lost or misplaced record also changes the line
            // that follows it.
            show(u"Previous({e.id})");
            show(u"{@weight}");
        } else {
            definition().toggleAreaHideForDrillDown(definition().getDetailAreaPair()->getHeaderArea());
        }
        setParameter(*m_limit, toValueBytes(1000.0));
        addGroup();
    }

    // Returns the name of the edit.
    const char* edit()
    {
        using Edit = std::pair<const char*, void (EditedReport::*)()>;
        // One of 13 entries is drawn, and those listed twice are twice as likely. An edit may
        // leave the report as it was, for example when the drawn field has a group already, but
        // its name is still returned.
        auto [name, change] = pick<Edit>({{"select", &EditedReport::select}, {"select", &EditedReport::select},
            {"group", &EditedReport::addGroup}, {"ungroup", &EditedReport::deleteGroup}, {"sort", &EditedReport::sort},
            {"formula", &EditedReport::changeFormula}, {"top N", &EditedReport::cutGroups},
            {"option", &EditedReport::toggleOption}, {"parameter", &EditedReport::changeParameter},
            {"select groups", &EditedReport::selectGroups}, {"direction", &EditedReport::turnGroup},
            {"cross-tab", &EditedReport::changeCrossTab}, {"cross-tab", &EditedReport::changeCrossTab}});
        (this->*change)();
        return name;
    }

    // Returns the details, if they are shown, and the totals at the end of each group.
    std::string print(DSDataSourceBase& source)
    {
        std::string result;
        for (auto context = start(source); !context->isEndOfData(); require(context->advanceRecord())) {
            if (m_showsDetails)
                result += line(*context) + "\n";
            // The cross-tab is asked for at each group end, in whichever section it was placed.
            if (RDCrossTabObject* crossTab = findCrossTab(); crossTab && context->isGroupEnd())
                result += require(context->getCrossTabGrid(*crossTab))->dump() + "\n";
            // Counts from the innermost group out to the level that ends here, both included. With
            // two groups and an end level of 1 it prints the totals of 2 and then 1. Level 0 is
            // the total of the whole report.
            for (std::size_t level = definition().getNGroups() + 1;
                 context->isGroupEnd() && level-- > context->getGroupEndLevel();)
                result += std::to_string(level) + ": " + text(*context, getTotal(level)) + "\n";
        }
        return result;
    }

    RDReportDefinition& definition() { return report.definition; }

private:
    template <typename T>
    T pick(std::initializer_list<T> from)
    {
        return from.begin()[m_random() % from.size()];
    }
    RDFieldDefinition& column(const char16_t* name) { return report.databaseField(KTString(u"e.") + name); }
    RDFieldDefinition& pickField()
    {
        // The null pointer stands for the weight formula, so grouping and sorting also meet a
        // calculated value.
        const char16_t* name = pick<const char16_t*>({u"region", u"region", u"city", u"city", u"day", nullptr});
        return name ? column(name) : *m_weight;
    }
    VXSortDirection pickDirection() { return pick({vxAscendingOrder, vxDescendingOrder}); }
    // Needs at least one group, or the remainder would be taken by zero. The constructor and
    // deleteGroup see to that.
    RDGroupAreaPair& pickGroup() { return *definition().getGroupAreaPair(m_random() % definition().getNGroups()); }
    RDFieldDefinition& getTotal(std::size_t level)
    {
        // Levels count from 1 for the outermost group, while area pairs count from 0.
        return report.summary(column(u"amount"), level > 0 ? definition().getGroupAreaPair(level - 1) : nullptr);
    }

    void select()
    {
        // The language leaves open which of the two arguments draws first. Both reports run this
        // same code, so they still agree.
        require(report.select(
            pick({u"", u"{e.amount} > 2000", u"{e.id} > {?limit}", u"{e.city} = 'évry'", u"{e.city} like '?vr*'",
                u"{e.region} <> 'N'", u"{@weight} > 3000", u"{e.amount} < 900 or {e.city} = 'Rome'",
                u"{e.region} = 'S' and {e.id} <> {?limit}", u"{e.day} < Date(2024, 2, 1)", u"{e.city} > 'P'"}),
            pick({FLFormulaKind::recordSelection, FLFormulaKind::recordSelection, FLFormulaKind::reportCondition})));
    }
    void selectGroups()
    {
        require(report.select(pick({u"", u"", u"Sum({e.amount}) > 100000"}), FLFormulaKind::groupSelection));
    }
    void addGroup()
    {
        constexpr std::uint32_t monthly = 4;
        RDFieldDefinition& field = pickField();
        // A field is grouped once at most, which limits the report to four groups: region, city,
        // day and weight.
        if (definition().findGroupAreaPair(field))
            return;
        std::uint32_t condition = field.getValueType() == RDValueType::date ? pick({0U, monthly}) : 0;
        RDGroupAreaPair& group = report.addGroup(field, condition, pickDirection());
        report.addField(report.footer(group), getTotal(group.getGroupLevel()));
    }
    void deleteGroup()
    {
        // Keeps the last group, because pickGroup can't do without one.
        if (definition().getNGroups() > 1)
            definition().deleteGroupAreaPair(pickGroup());
    }
    void turnGroup() { pickGroup().getGroupOptions()->setSortDirection(pickDirection()); }
    void cutGroups()
    {
        // Works as a switch: an existing order of groups is removed and the edit ends there. Only
        // without one is a new order by a total added, so there is at most one at a time.
        if (definition().sorting.deleteGroupField(0, RDReportSorting::ResetGroup::yes))
            return;
        RDGroupAreaPair& group = pickGroup();
        definition().sorting.addGroupField(getTotal(group.getGroupLevel()), pickDirection());
        group.getGroupOptions()->setGroupSortLimits(pick<std::int16_t>({0, 1, 2}), pick({false, true}), false);
    }
    void sort()
    {
        while (definition().sorting.deleteRecordField(0)) { }
        if (pick({false, true, true})) {
            RDFieldDefinition& field = pickField();
            definition().sorting.addRecordField(field, pickDirection());
        }
        // The id comes last in each case, so that records with equal values have one defined
        // order. Otherwise the database and the report could both be right and still print
        // different lines.
        definition().sorting.addRecordField(column(u"id"), pickDirection());
    }
    void changeFormula()
    {
        // The field stays the same and only its text changes, so groups, sort fields and
        // cross-tabs that use it have to notice that their values are outdated.
        definition().changeFormulaText(*m_weight,
            pick(
                {u"{e.amount}", u"{e.id} mod 3 * 2000", u"if {e.region} = 'n' then 4000 else 1", u"{e.id} * {?limit}"}),
            FLSyntax::vortane);
    }
    // There is at most one cross-tab, because changeCrossTab adds one only when none is found.
    RDCrossTabObject* findCrossTab()
    {
        return definition().crossTabs.empty() ? nullptr : static_cast<RDCrossTabObject*>(definition().crossTabs[0]);
    }
    void changeCrossTab()
    {
        RDCrossTabObject* crossTab = findCrossTab();
        if (!crossTab) {
            RDSection& section = pick({false, true}) ? report.reportHeader() : report.footer(pickGroup());
            addSummary(addCrossTab(report, section, {u"e.city"}), *m_weight);
        } else if (pick({false, false, true})) {
            definition().deleteObject(*crossTab);
        } else {
            // The qualifier is needed, since the method addGroup of this class hides the function
            // for cross-tabs.
            RDGridAxis axis = pick({RDGridAxis::rows, RDGridAxis::columns});
            ::addGroup(*crossTab, axis, pickField());
        }
    }
    // In hundredths again: 10, 70.5 and 120. The middle one lies between two ids, so no id equals
    // it.
    void changeParameter() { setParameter(*m_limit, toValueBytes(pick({1000.0, 7050.0, 12000.0}))); }
    void toggleOption()
    {
        // Without details only the case sensitivity changes, and no number is drawn for the
        // choice. Both reports show details or both don't, so they stay in step. The last line
        // passes the present case sensitivity as its opposite and thereby reverses it.
        if (m_showsDetails && pick({false, true}))
            definition().options.convertNullFieldToDefault ^= true;
        else
            definition().setCaseInsensitiveCompare(definition().isCaseSensitive());
    }

    std::mt19937 m_random;
    bool m_showsDetails;
    RDFormulaFieldDefinition* m_weight;
    RDPromptingVarFieldDefinition* m_limit;
};

void compareWithSavedCopy(EditedReport& run)
{
    // The process id keeps tests that run at the same time from using the same file.
    const std::string path = testing::TempDir() + "edited-" + std::to_string(getpid()) + ".rpt";
    run.report.document.setSaveDataWithReport(true);
    require(run.report.document.saveCopyAs(KTString::fromUtf8(path)));
    TestRun opened(KTString::fromUtf8(path));
    std::remove(path.c_str());
    EXPECT_TRUE(opened.report.document.hasSavedData());
    EXPECT_EQ(opened.list(), run.list());
    // The copy has to show its lines from the saved data alone, so no query may have been sent.
    EXPECT_EQ(opened.takeQueries(), std::vector<std::string>());
}

void compareAfterRandomEdits(const EditedReport::AddTable& addTable, std::uint32_t reportCount)
{
    int groupedRuns = 0;
    for (std::uint32_t seed = 0; seed < reportCount; ++seed) {
        bool showsDetails = seed % 2 == 0;
        // The same seed gives both reports the same edits, so they differ only in how they get
        // their data.
        EditedReport kept(addTable, seed, showsDetails);
        EditedReport fresh(addTable, seed, showsDetails);
        fresh.definition().options.useIndexForSpeed = false;
        // Grouping in the database is tried only where the details are hidden, as printed details
        // need each record.
        kept.definition().setPerformGroupingOnServer(!showsDetails);

        std::string history = std::to_string(seed);
        for (int step = 0; step < 15; ++step) {
            fresh.edit();
            history += std::string(", ") + kept.edit();
            // At steps 3, 8 and 13 nothing is compared. The kept report loses its data and starts
            // a reading that isn't finished before the edit of the next step.
            if (step % 5 == 3) {
                kept.getManager().discardSavedData();
                kept.start(kept.check()); // the next edit may meet an unfinished reading
                continue;
            }
            SCOPED_TRACE(history + "\n" + require(getSQLQueryText(kept.check().getReader())).toUtf8()
                + kept.definition().getRecordSelectionFormula().getText().toUtf8() + "\n"
                + kept.definition().getExtraSelectionFormula().getText().toUtf8());
            fresh.getManager().discardSavedData();
            // The fresh report has just discarded its data and reads everything again, while the
            // kept one may reuse what it has.
            ASSERT_EQ(kept.print(kept.check()), fresh.print(fresh.check()));
            if (step % 5 == 4)
                compareWithSavedCopy(kept);
            groupedRuns += kept.getManager().getReadingRanges().size() > 1;
        }
    }
    // Makes sure that at least one step had several reading ranges, as the comparisons alone would
    // pass without any.
    EXPECT_GT(groupedRuns, 0);
}

} // namespace

TEST(RandomEdits, leaveNoTraceOnSqlite)
{
    DataFile data(createEditedTable);
    data.run(makeRows().c_str());
    // Even seeds show details and odd ones don't, so 30 reports give 15 of each kind.
    compareAfterRandomEdits([&](RDReportDocument& document) { TestRun::addTable(document, data, u"e"); }, 30);
}

TEST(RandomEdits, leaveNoTraceOnPostgreSql)
{
    runOnServer(DatabaseServer::postgreSql(), {createEditedTable, makeRows()});
    compareAfterRandomEdits(
        [](RDReportDocument& document) { addServerTable(DatabaseServer::postgreSql(), document, u"e"); }, 10);
}
