/*
 * Compares a report with the snapshot of its earlier state and collects the differences as flags.
 * The checks build items for the present state, compare them with the kept ones and put the new
 * ones in their place where they differ, so the same difference isn't found again by the next
 * comparison. The constructor, checkColumns() and checkFormulas() also gather what the later
 * checks share: changed settings, changed formulas and changed variables. Through hasOtherValues()
 * and hasOtherOrder(), an item whose own definition is the same can then still count as changed.
 */
#include "print/state/DSReportComparison.h"

#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportAlert.h"

DSReportComparison::DSReportComparison(DSReportSnapshot& snapshot, const DSReportDefinitionInterface& run)
    : m_snapshot(snapshot)
    , m_run(run)
    , m_report(run.getDefinition())
{
    // The snapshot takes over the present settings here already, so constructing a comparison
    // without calling run() would lose these differences.
    const DSComparisonSettings before = std::exchange(snapshot.comparison, DSComparisonSettings::of(m_report));
    m_isCaseChanged = before.isCaseSensitive != snapshot.comparison.isCaseSensitive;
    m_areNullsChanged = before.convertsNullFields != snapshot.comparison.convertsNullFields
        || before.convertsOtherNulls != snapshot.comparison.convertsOtherNulls;
    m_areTimesChanged = before.hidesTimes != snapshot.comparison.hidesTimes;
}

// Replaces the old value, and returns whether the new one differs.
template <typename T>
static bool update(T& kept, T present)
{
    if (kept == present)
        return false;
    kept = std::move(present);
    return true;
}

DSReportChanges DSReportComparison::run()
{
    using enum DSChange;
    checkColumns();
    // Must precede the checks below, which read m_changedFormulas and m_areVariablesChanged.
    checkFormulas();
    checkSelection(m_snapshot.recordSelection, m_report.getRecordSelectionFormula(), recordSelection);
    checkSelection(m_snapshot.groupSelection, m_report.getGroupSelectionFormula(), groupSelection);
    checkSelection(m_snapshot.viewTimeSelection, m_report.getExtraSelectionFormula(), viewTimeSelection);
    checkSummaries();
    checkRunningTotals();
    // Needs the groupSelection flag, so it follows the selections.
    checkAlerts();
    checkGrouping();
    checkCrossTabs();
    checkAnalysisObjects();
    // checkGrouping() may have set the sorting flag by now. checkSorting() only adds to it, so the
    // flag survives.
    checkSorting(m_snapshot.recordSort, m_run.getRecordSortFields(), sorting);
    checkSorting(m_snapshot.groupSort, m_run.getGroupSortFields(), groupSorting);
    m_changes.setIf(linking, update(m_snapshot.links, collectLinkTexts(m_report)));
    m_changes.setIf(databaseFields, update(m_snapshot.origins, collectOrigins(m_report)));

    // Rows that the server has grouped can't be grouped, totalled or selected in another way.
    if (update(m_snapshot.readsRecords, m_run.readsRecords())) {
        m_changes.set(databaseFields);
        m_changes.set(summaryFields); // the server's are columns of its rows
    }
    m_changes.setIf(databaseFields, m_isCaseChanged && hasRowsByLetterCase(m_report));
    m_changes.setIf(databaseFields, m_areNullsChanged); // rows hold the values that nulls were converted to
    // Comes last because it draws on flags set above, including the summaryFields that a switch to
    // grouped rows has just set. With grouped rows, a changed grouping alone thus means that the
    // database has to be asked again.
    m_changes.setIf(databaseFields,
        !m_run.readsRecords() && m_changes.hasAny(summaryFields, grouping, recordSelection, viewTimeSelection));
    return m_changes;
}

// --- Columns and formulas

namespace {

struct FieldDifference {
    std::vector<DSTimedField> added; // a changed field is both added and removed
    std::vector<DSFieldItem> removed;
};

} // namespace

// Returns nothing when the items are those of the fields. Otherwise they are made anew.
static std::optional<FieldDifference> updateItems(std::vector<DSFieldItem>& items, std::span<const DSTimedField> fields)
{
    auto matches = [](const DSFieldItem& item, DSTimedField field) { return item.matches(*field.field, field.time); };
    // The comparison goes by position, so fields that only changed places also give a difference,
    // but one with both lists empty.
    if (std::ranges::equal(items, fields, matches))
        return {};

    // The map points into items, which therefore must stay untouched until the removed ones have
    // been copied.
    std::unordered_map<const RDFieldDefinition*, const DSFieldItem*> itemOfField;
    for (const DSFieldItem& item : items)
        itemOfField[item.field.get()] = &item;
    FieldDifference difference;
    std::vector<DSFieldItem> present;
    present.reserve(fields.size());
    for (const DSTimedField field : fields) {
        present.emplace_back(*field.field, field.time);
        auto found = itemOfField.find(field.field);
        // Only a field that still matches leaves the map. A changed one stays in it and so ends up
        // in both lists.
        if (found != itemOfField.end() && matches(*found->second, field))
            itemOfField.erase(found);
        else
            difference.added.push_back(field);
    }
    // What the map still holds was not matched. Items whose field is null share one key, which no
    // present field erases, so each of them counts as removed.
    std::ranges::copy_if(items, std::back_inserter(difference.removed),
        [&](const DSFieldItem& item) { return itemOfField.contains(item.field.get()); });
    items = std::move(present);
    return difference;
}

void DSReportComparison::checkColumns()
{
    std::optional<FieldDifference> difference = updateItems(m_snapshot.columns, collectColumns(m_run));
    if (!difference)
        return;
    m_hasOtherFields = true;
    // A removed column sets no flag by itself, since the rows at hand still contain what the
    // report needs.
    for (const DSTimedField column : difference->added)
        m_changes.set(
            column.time == FLFieldTime::constant ? DSChange::constantDatabaseFields : DSChange::databaseFields);
    // With fewer columns, fewer rows are distinct.
    m_changes.setIf(
        DSChange::databaseFields, !difference->removed.empty() && m_report.options.enableSelectDistinctRecords);
}

static DSChange changeOfFormulas(FLFieldTime time)
{
    // Indexed by the value of FLFieldTime, so the order must follow that enumeration.
    static constexpr DSChange changes[] = {
        DSChange::constantFormulas, DSChange::recurringFormulas, DSChange::printTimeFormulas};
    return changes[static_cast<std::size_t>(time)];
}

static bool usesVariables(RDFieldDefinition& formula)
{
    // The cast is unchecked, so only formula fields may be passed.
    return static_cast<RDFormulaFieldDefinitionBase&>(formula).usesNonLocalVariables();
}

// Any of them may read what a changed formula assigns, or used to assign.
void DSReportComparison::addFormulasWithVariables(std::span<const DSTimedField> formulas)
{
    for (const DSTimedField formula : formulas) {
        if (usesVariables(*formula.field))
            m_changedFormulas.insert(formula.field);
    }
}

// Works in steps: it finds the formulas that were added, changed or removed, extends them to those
// that share variables, and then flags the formulas whose values differ because of one of these.
// The flags for added formulas come from the last step, those for removed ones from the second
// loop.
void DSReportComparison::checkFormulas()
{
    std::vector<DSTimedField> formulas = collectFormulas(m_run);
    if (std::optional<FieldDifference> difference = updateItems(m_snapshot.formulas, formulas)) {
        m_hasOtherFields = true;
        for (const DSTimedField formula : difference->added) {
            m_changedFormulas.insert(formula.field);
            m_areVariablesChanged |= usesVariables(*formula.field);
        }
        // The flag follows the time that the formula used to have. One that went from constant to
        // recurring sets constantFormulas here and recurringFormulas in the last loop.
        for (const DSFieldItem& item : difference->removed) {
            m_changes.set(changeOfFormulas(item.time));
            // Only growth counts: from 20 to 40 sets the flag, from 40 to 20 doesn't. The field is
            // null-checked because a removed item may no longer have one.
            m_changes.setIf(DSChange::recurringFormulaSize,
                item.time == FLFieldTime::recurring && item.field && item.field->getValueSize() > item.size);
            m_areVariablesChanged |= item.usesVariables;
        }
    }
    // Waits for both loops above, as either can find that variables changed.
    if (m_areVariablesChanged)
        addFormulasWithVariables(formulas);
    for (const DSTimedField formula : formulas) {
        // Formulas whose flag is set already are skipped, which saves the search and keeps set()
        // from clearing a flag.
        if (isA<RDFormulaFieldDefinition>(*formula.field) && !m_changes[changeOfFormulas(formula.time)])
            m_changes.set(changeOfFormulas(formula.time), hasOtherValues(formula.field));
    }
}

// Returns whether the same rows give other values for the field now.
bool DSReportComparison::hasOtherValues(RDFieldDefinition* field) const
{
    // A null field has no other values, so callers can pass optional fields unchecked.
    if (!field || (m_changedFormulas.empty() && !m_isCaseChanged && !m_areNullsChanged))
        return false;
    auto isAffected = [&](RDFieldDefinition& one) {
        return m_changedFormulas.contains(&one) || (m_isCaseChanged && one.comparesStringValues());
    };
    const auto* formula = castTo<RDFormulaFieldDefinition>(field);
    // Changed null handling affects any field. Otherwise a formula is affected if it, or one
    // behind it, has changed or compares strings under another case setting.
    return m_areNullsChanged || isAffected(*field) || (formula && formula->isAnyBehind(isAffected));
}

// Order and grouping can change although the values don't: with another case setting, "abc" and
// "ABC" may become equal or distinct. The same goes for dates when the hiding of times changes.
bool DSReportComparison::hasOtherOrder(const DSBoundField& field) const
{
    if (!field)
        return false;
    const RDValueType type = field->getValueType();
    return hasOtherValues(field.get()) || (m_isCaseChanged && isTextType(type))
        || (m_areTimesChanged && type == RDValueType::date);
}

void DSReportComparison::checkSelection(DSFieldItem& item, RDFormulaFieldDefinition& formula, DSChange change)
{
    const bool isEmpty = formula.getText().isEmpty();
    const bool isSame = item.matches(formula, FLFieldTime::recurring);
    // A formula that was empty and still is sets no flag. Without this test, changed null handling
    // would report a selection that doesn't exist.
    if (!isEmpty || !item.text.isEmpty())
        m_changes.set(change, !isSame || hasOtherValues(&formula) || (m_areVariablesChanged && usesVariables(formula)));
    if (!isSame)
        item = {formula, FLFieldTime::recurring};
}

// --- Totals

bool DSReportComparison::hasOtherValues(const DSSummaryItem& item) const
{
    // The summarized field is tested for its order too, because totals such as a maximum or a
    // distinct count depend on how texts compare.
    return hasOtherOrder(item.summarizedField) || hasOtherValues(item.secondField.get());
}

void DSReportComparison::checkSummaries()
{
    std::vector<DSSummaryItem> items;
    for (RDSummaryFieldDefinition* summary : collectSummaries(m_run))
        items.push_back(DSSummaryItem::of(*summary));
    // The present items are tested, not the kept ones. A removed summary is found by the
    // permutation test instead.
    const bool isAffected = std::ranges::any_of(items, [&](const DSSummaryItem& item) { return hasOtherValues(item); });
    // Generated summaries come last, but are loaded among the others.
    if (isAffected || !std::ranges::is_permutation(items, m_snapshot.summaries)) {
        m_changes.set(DSChange::summaryFields);
        m_snapshot.summaries = std::move(items);
    }
}

void DSReportComparison::checkRunningTotals()
{
    std::vector<DSRunningTotalItem> items;
    bool isAffected = false;
    for (auto* total : m_run.getFieldManagerInterface().getFields<RDRunningTotalFieldDefinition>()) {
        // The reference is valid only until the next emplace_back(), so it isn't used beyond this
        // round.
        const DSRunningTotalItem& item = items.emplace_back(DSRunningTotalItem::of(*total));
        isAffected |= hasOtherValues(item.summary);
        for (const auto* condition : {&item.evaluate, &item.reset})
            isAffected |= hasOtherOrder(condition->field) || hasOtherValues(condition->formula.get());
    }
    // update() stands before the ||, so that it stores the items even if isAffected is already
    // true.
    m_changes.set(DSChange::runningTotalFields, update(m_snapshot.runningTotals, std::move(items)) || isAffected);
}

void DSReportComparison::checkAlerts()
{
    m_changes.set(DSChange::alerts, update(m_snapshot.alerts, DSAlertItem::of(m_report)));
    // Looks for alerts that are defined as before but give another result. A disabled one is
    // passed over.
    for (const RDReportAlert* alert : m_report.alerts.getOwn()) {
        // Alerts on groups are evaluated only for those that the group selection lets through.
        const bool isAffected = hasOtherValues(alert->getConditionFormula())
            || hasOtherValues(alert->getMessageFormula())
            || (!alert->isRecordLevel() && m_changes[DSChange::groupSelection]);
        m_changes.setIf(DSChange::alerts, alert->isEnabled() && isAffected);
    }
}

// --- Groups and sorting

bool DSReportComparison::hasOtherGroups(const DSGroupItem::Grouping& group) const
{
    // The fields are tested for order, since equal values form a group; the formulas only need the
    // same values.
    return hasOtherOrder(group.conditionField) || hasOtherOrder(group.parentID) || hasOtherOrder(group.instanceID)
        || hasOtherValues(group.orderFormula.get()) || hasOtherValues(group.directionFormula.get());
}

// A specified order that discards the other values selects records, and the database may have applied that.
void DSReportComparison::checkDiscardingGroups(std::span<const DSGroupItem> groups)
{
    // Tells whether a discarding group of the first list has no equal in the second, or has one
    // but would discard other values now.
    auto hasRestrictionMissingIn = [&](std::span<const DSGroupItem> some, std::span<const DSGroupItem> others) {
        return std::ranges::any_of(some, [&](const DSGroupItem& item) {
            return item.grouping.discardsOtherValues
                && (std::ranges::count(others, item.grouping, &DSGroupItem::grouping) == 0
                    || hasOtherGroups(item.grouping));
        });
    };
    // Tested first, so a refresh wins if both apply: rows that an old restriction kept out may
    // never have been read, while a new restriction can be applied to the rows at hand. A changed
    // restriction is missing on both sides and thus needs a refresh.
    if (hasRestrictionMissingIn(m_snapshot.groups, groups))
        m_changes.set(DSChange::groupingRequiresRefresh);
    else if (hasRestrictionMissingIn(groups, m_snapshot.groups))
        m_changes.set(DSChange::groupingRequiresRefilter);
}

void DSReportComparison::checkGrouping()
{
    std::vector<DSGroupItem> groups;
    for (const RDGroupAreaPair* pair : m_run.getGroupAreaPairs())
        groups.push_back(DSGroupItem::of(pair->getOptions()));

    m_changes.set(DSChange::grouping, groups.size() != m_snapshot.groups.size());
    // Differing counts have set the flag already, so the loop runs only for lists of equal length
    // and the index fits both. It ends at the first changed group; topN and the names of deeper
    // groups are then not compared.
    for (std::size_t i = 0; i < groups.size() && !m_changes[DSChange::grouping]; ++i) {
        const auto& [grouping, topN, name] = groups[i];
        const DSGroupItem& old = m_snapshot.groups[i];
        m_changes.set(DSChange::grouping, grouping != old.grouping || hasOtherGroups(grouping));
        m_changes.setIf(DSChange::topN, topN != old.topN || hasOtherValues(topN.formula.get()));
        m_changes.setIf(DSChange::groupNameFormula, name != old.name || hasOtherValues(name.formula.get()));
    }
    if (m_changes[DSChange::grouping]) {
        // Records are ordered by their groups first, so other groups imply another sorting.
        m_changes.set(DSChange::sorting);
        checkDiscardingGroups(groups);
    }
    // Replaced only now, because checkDiscardingGroups() needs the old groups beside the new ones.
    m_snapshot.groups = std::move(groups);
}

bool DSReportComparison::hasOtherValues(const DSCrossTabItem& item) const
{
    auto isAffected = [&](const DSGroupItem& group) {
        return hasOtherGroups(group.grouping) || hasOtherValues(group.topN.formula.get())
            || hasOtherValues(group.name.formula.get());
    };
    return std::ranges::any_of(item.rows, isAffected) || std::ranges::any_of(item.columns, isAffected)
        || std::ranges::any_of(item.summaries, [&](const DSSummaryItem& summary) { return hasOtherValues(summary); });
}

void DSReportComparison::checkCrossTabs()
{
    std::vector<DSCrossTabItem> items;
    bool isAffected = false;
    // The |= doesn't short-circuit, so each cross-tab adds its item even after an affected one was
    // found.
    for (RDCrossTabObject* crossTab : m_run.getCrossTabs())
        isAffected |= hasOtherValues(items.emplace_back(DSCrossTabItem::of(*crossTab)));
    m_changes.set(DSChange::crossTabGrouping, update(m_snapshot.crossTabs, std::move(items)) || isAffected);
}

void DSReportComparison::checkSorting(
    std::vector<DSSortItem>& items, std::span<RDSortField* const> fields, DSChange change)
{
    // After this call items holds the present sort fields, and it is these that the test below
    // examines for another order.
    const bool isChanged = update(items, DSSortItem::of(fields));
    m_changes.setIf(
        change, isChanged || std::ranges::any_of(items, [&](const auto& item) { return hasOtherOrder(item.field); }));
}
