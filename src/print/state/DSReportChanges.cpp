#include "print/state/DSReportChanges.h"

#include "ktlib/module/DiagnosticLogger.h"

namespace {

enum class Effect : std::uint8_t {
    qualifies, // says more about another change, and is none by itself
    changes,
    changesTotals,
};

struct ChangeRow {
    DSChange change;
    Effect effect;
    const char16_t* logText;
};

using enum DSChange;
using enum Effect;

constexpr ChangeRow changeRows[] = {
    {databaseFields, changes, u"Database fields changed"},
    {constantDatabaseFields, changes, u"Constant DB fields changed"},
    {summaryFields, changesTotals, u"Summary fields changed"},
    {runningTotalFields, changes, u"Running total fields changed"}, {recordSelection, changes, u"Record Selection"},
    {groupSelection, changes, u"Group Selection"}, {grouping, changesTotals, u"Grouping"},
    {groupingRequiresRefilter, qualifies, u"Grouping requires refilter"},
    {groupingRequiresRefresh, qualifies, u"Grouping requires refresh"},
    {crossTabGrouping, changesTotals, u"CrossTabGrouping"},
    {constantFormulas, changes, u"Constant Formula fields changed"},
    {recurringFormulas, changes, u"Recurring Formula fields changed"},
    {recurringFormulaSize, changes, u"Recurring Formula fields size changed"},
    {printTimeFormulas, changes, u"Print Time Formula fields changed"},
    {printTimeFormulaOrder, changes, u"Print Time Formula order"}, {linking, changes, u"Linking"},
    {sorting, changes, u"Sorting"}, {groupSorting, changesTotals, u"GroupSorting"}, {topN, changesTotals, u"TopN"},
    {dictViewRowRestriction, changes, u"Dict View Row Restriction Formula"},
    {viewTimeSelection, changes, u"View Time Record Selection"},
    {groupNameFormula, changesTotals, u"Group Name Formula"},
    {firstPassAnalysisObject, changesTotals, u"First Pass Analysis Object"},
    {alerts, changesTotals, u"Alerts"}, // they are evaluated while records are totalled
};
static_assert(std::size(changeRows) == DSReportChanges::count);

bool hasEffect(const DSReportChanges& flags, Effect least)
{
    return std::ranges::any_of(
        changeRows, [&](const ChangeRow& row) { return row.effect >= least && flags[row.change]; });
}

} // namespace

bool DSReportChanges::anyChange() const { return hasEffect(*this, Effect::changes); }

bool DSReportChanges::totalsAffected() const { return hasEffect(*this, Effect::changesTotals); }

void DSReportChanges::log(DiagnosticLogger& logger) const
{
    for (const ChangeRow& row : changeRows) {
        if ((*this)[row.change])
            logger.addInformation(row.logText, 1);
    }
}
