/*
 * Sums up a set of change flags as two answers, whether anything changed and whether totals are
 * affected, and writes the set flags to a log. One table gives each flag its effect and its log
 * text. Both answers use masks that are computed from this table at compile time, so reclassifying
 * a flag takes a change to its row only.
 */
#include "print/state/DSReportChanges.h"

#include "ktlib/module/DiagnosticLogger.h"

namespace {

// The order counts: changesWith() compares with >=, so that a later effect includes those before
// it, and a flag that changes totals is also a change.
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

// Rows are found by their change member and not by position, so their order matters only for the
// log.
constexpr ChangeRow changeRows[] = {
    {DSChange::databaseFields, Effect::changes, u"Database fields changed"},
    {DSChange::constantDatabaseFields, Effect::changes, u"Constant DB fields changed"},
    {DSChange::summaryFields, Effect::changesTotals, u"Summary fields changed"},
    {DSChange::runningTotalFields, Effect::changes, u"Running total fields changed"},
    {DSChange::recordSelection, Effect::changes, u"Record Selection"},
    {DSChange::groupSelection, Effect::changes, u"Group Selection"},
    {DSChange::grouping, Effect::changesTotals, u"Grouping"},
    {DSChange::groupingRequiresRefilter, Effect::qualifies, u"Grouping requires refilter"},
    {DSChange::groupingRequiresRefresh, Effect::qualifies, u"Grouping requires refresh"},
    {DSChange::crossTabGrouping, Effect::changesTotals, u"CrossTabGrouping"},
    {DSChange::constantFormulas, Effect::changes, u"Constant Formula fields changed"},
    {DSChange::recurringFormulas, Effect::changes, u"Recurring Formula fields changed"},
    {DSChange::recurringFormulaSize, Effect::changes, u"Recurring Formula fields size changed"},
    {DSChange::printTimeFormulas, Effect::changes, u"Print Time Formula fields changed"},
    {DSChange::printTimeFormulaOrder, Effect::changes, u"Print Time Formula order"},
    {DSChange::linking, Effect::changes, u"Linking"}, {DSChange::sorting, Effect::changes, u"Sorting"},
    {DSChange::groupSorting, Effect::changesTotals, u"GroupSorting"}, {DSChange::topN, Effect::changesTotals, u"TopN"},
    {DSChange::dictViewRowRestriction, Effect::changes, u"Dict View Row Restriction Formula"},
    {DSChange::viewTimeSelection, Effect::changes, u"View Time Record Selection"},
    {DSChange::groupNameFormula, Effect::changesTotals, u"Group Name Formula"},
    {DSChange::firstPassAnalysisObject, Effect::changesTotals, u"First Pass Analysis Object"},
    {DSChange::alerts, Effect::changesTotals, u"Alerts"}, // they are evaluated while records are totalled
};
// Checks the number of rows only. Each flag still needs exactly one row, and
// DSReportChanges::count relies on alerts being the last enumerator.
static_assert(std::size(changeRows) == DSReportChanges::count);

// Bit n stands for the flag with value n. For changesTotals, summaryFields (2) adds 1 << 2 = 4 and
// databaseFields adds 0. The comparison's result is widened before the shift, which leaves room
// for 64 flags.
constexpr unsigned long long changesWith(Effect least)
{
    unsigned long long changes = 0;
    for (const ChangeRow& row : changeRows)
        changes |= static_cast<unsigned long long>(row.effect >= least) << static_cast<unsigned>(row.change);
    return changes;
}

} // namespace

bool DSReportChanges::anyChange() const
{
    // A set with nothing but groupingRequiresRefilter or groupingRequiresRefresh gives false here.
    constexpr std::bitset<count> changes(changesWith(Effect::changes));
    return (m_flags & changes).any();
}

bool DSReportChanges::totalsAffected() const
{
    constexpr std::bitset<count> changes(changesWith(Effect::changesTotals));
    return (m_flags & changes).any();
}

void DSReportChanges::log(DiagnosticLogger& logger) const
{
    for (const ChangeRow& row : changeRows) {
        if ((*this)[row.change])
            logger.addInformation(row.logText, 1);
    }
}
