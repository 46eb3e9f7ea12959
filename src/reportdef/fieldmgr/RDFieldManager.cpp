/*
 * Keeps the fields of a report alive, removes them, and compiles the formulas that are in use. A
 * field stands in two places, in m_owned, which holds the pointer that keeps it alive, and in the
 * list of its kind; addField and removeField change both together. The sweeps for unneeded fields
 * go through removeUnneeded, which combines the field's own state with a condition for the kind.
 * The destructor runs the same sweep first, then notifies the dependents of what is left, and
 * destroys the fields last.
 */
#include "reportdef/fieldmgr/RDFieldManager.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/module/KTAlert.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

// From those that are built on others to those that others are built on.
static constexpr RDFieldKind removalOrder[] = {
    RDFieldKind::runningTotal,
    RDFieldKind::promptingVar,
    RDFieldKind::summary,
    RDFieldKind::specialVar,
    RDFieldKind::groupName,
    RDFieldKind::database,
    RDFieldKind::formula,
    RDFieldKind::customFunction,
    RDFieldKind::olapGeneration,
    RDFieldKind::olapDimension,
    RDFieldKind::olapGridSummary,
    RDFieldKind::sqlExpression,
};

RDFieldManager::RDFieldManager(RDReportDefinition& report)
    : RDFieldManagerInterface(report)
{
}

RDFieldManager::~RDFieldManager()
{
    // Set before anything is removed: isCheckDeferred is true from here on, so
    // databaseFieldUseChanged returns before it asks the column source for parameters.
    m_isClosing = true;
    for (auto* parameter : getFields<RDPromptingVarFieldDefinition>())
        parameter->setDatabaseUses(0);
    // A single pass over the kinds relies on removalOrder. A summary of a database field goes
    // first, for instance, so the field can be unneeded by the time its own kind is swept.
    for (const RDFieldKind kind : removalOrder)
        removeUnneeded(kind, [](const RDFieldDefinition&) { return true; });

    // A dependent that is notified releases the field, and possibly other fields.
    for (const RDFieldKind kind : removalOrder) {
        // Marks and notifies, but destroys nothing. The fields stay in m_owned, so a dependent
        // that reacts to one of them can still reach the others.
        forEachField(kind, Which::all, [](RDFieldDefinition& field) {
            field.m_isRemoved = true;
            field.changed(KTChange::goingAway);
            return true;
        });
    }
    // Comes after the notification, so a field that its dependents have released by then is not
    // reported.
    KTDoIfPossible([this] { logFieldsInUse(); });
    // The lists are emptied before m_owned, so that none of them holds a pointer to a destroyed
    // field while the others are being destroyed.
    removeAllFromLists();
    m_owned.clear(); // while the manager can still be asked
}

// While this is true, databaseFieldUseChanged leaves the counts of parameters alone and
// remapDatabaseField doesn't compile formulas. Whoever changes the structure has to call
// checkUsedFormulas afterwards.
bool RDFieldManager::isCheckDeferred() const { return m_isClosing || m_report.isChangingStructure(); }

// --- Adding and removing

void RDFieldManager::addField(std::unique_ptr<RDFieldDefinition> field)
{
    // Taken before the pointer is moved from. The field must not be null.
    RDFieldDefinition& added = *field;
    added.m_manager = this;
    // The entry starts with a null pointer and gets the field only after addToList. If addToList
    // throws, undo erases the entry and the parameter still owns the field and destroys it, so
    // neither the map nor the list keeps a trace.
    const auto place = m_owned.try_emplace(&added).first;
    KTAtEnd undo([&] { m_owned.erase(place); });
    addToList(added);
    place->second = std::move(field);
    undo.dismiss();
}

void RDFieldManager::removeField(RDFieldDefinition& field)
{
    auto found = m_owned.find(&field);
    // A field that isn't owned here, or whose removal has already begun, is left alone.
    if (found == m_owned.end())
        return;
    // The entry is erased before dependents hear of the removal. If one of them asks to remove the
    // same field again, that call finds no entry and returns, and the local pointer keeps the
    // field alive until it is handed over at the end.
    std::unique_ptr<RDFieldDefinition> removed = std::move(found->second);
    m_owned.erase(found);
    // Its users release it too late for that to be reported.
    if (auto* column = castTo<RDDatabaseFieldDefinition>(&field); column && column->isUsed())
        databaseFieldUseChanged(*column, false);
    removeFromList(field);
    RDFieldDefinition::remove(std::move(removed));
}

// With mustBeGone the text gives both counts. Otherwise it gives the use count if the field is
// used, and the hold count if it is merely held.
static KTString describeLeak(const RDFieldDefinition& field, const KTString& label, bool mustBeGone)
{
    auto format = [](std::uint32_t count) {
        KTString text;
        text.formatInt32u(count);
        return text;
    };
    const KTString name = field.getFormulaName();
    const KTString uses = format(field.getUseCount());
    const KTString holds = format(field.getHoldCount());
    if (mustBeGone)
        return label + u" field has not been deleted: " + name + u"\nuse count = " + uses + u", hold count = " + holds;
    if (field.isUsed())
        return label + u" field is in use: " + name + u", count = " + uses;
    return label + u" field is being held: " + name + u", count = " + holds;
}

void RDFieldManager::logFieldsInUse() const
{
    struct Row {
        RDFieldKind kind;
        const char16_t* label;
        bool mustBeGone; // by now, with the last of its users
    };
    static constexpr Row rows[] = {
        {RDFieldKind::promptingVar, u"Parameter Field", false},
        {RDFieldKind::summary, u"Summary", true},
        {RDFieldKind::runningTotal, u"RunningTotal", true},
        {RDFieldKind::specialVar, u"Special Variable", true},
        {RDFieldKind::groupName, u"Group Name", true},
        {RDFieldKind::database, u"Database", false},
        {RDFieldKind::formula, u"Formula", false},
        {RDFieldKind::customFunction, u"Custom Function", false},
        {RDFieldKind::olapDimension, u"Dimension", true},
        {RDFieldKind::olapGeneration, u"Generation", true},
        {RDFieldKind::sqlExpression, u"SQL Expression", true},
    };
    for (const Row& row : rows) {
        for (const RDFieldDefinition* field : getFields(row.kind)) {
            if (field->isNeeded())
                InternalError(u"Field manager", describeLeak(*field, row.label, row.mustBeGone));
        }
    }
}

// --- Unneeded fields

void RDFieldManager::removeUnneeded(RDFieldKind kind, const std::function<bool(const RDFieldDefinition&)>& isToGo)
{
    // The callback takes fields out of the very list that is being walked, which is why this goes
    // through forEachField and not through a loop over getFields. Returning true goes on with the
    // next field.
    forEachField(kind, Which::all, [&](RDFieldDefinition& field) {
        if (!field.isNeeded() && isToGo(field))
            removeField(field);
        return true;
    });
}

// The expressions themselves stay; they only let go of the fields they refer to, which may become
// unneeded by that. Those without references are skipped, so the result tells whether anything
// changed.
bool RDFieldManager::releaseUnneededExpressions()
{
    bool hasReleased = false;
    for (auto* expression : getFields<RDSQLExpressionFieldDefinition>()) {
        if (expression->isNeeded() || expression->getReferencedFields().empty())
            continue;
        expression->clearReferences();
        hasReleased = true;
    }
    return hasReleased;
}

// The cast is unchecked, so this may be passed to removeUnneeded for summaries only.
static bool lacksPlaceOrField(const RDFieldDefinition& field)
{
    auto& summary = static_cast<const RDSummaryFieldDefinition&>(field);
    return (!summary.getGroup() && !summary.getCrossTab()) || !summary.getSummarizedField();
}

// Formulas come last, because summaries that go and expressions that let go of their references
// can leave formulas unneeded. Formulas of other kinds stay even when nothing uses them.
void RDFieldManager::removeUnusedFields()
{
    removeUnneeded(RDFieldKind::summary, lacksPlaceOrField);
    (void)releaseUnneededExpressions();
    removeUnneeded(RDFieldKind::formula, [](const RDFieldDefinition& field) {
        const FLFormulaKind kind = static_cast<const RDFormulaFieldDefinition&>(field).getFormulaKind();
        return kind == FLFormulaKind::formatting || kind == FLFormulaKind::runningTotalCondition;
    });
}

bool RDFieldManager::purgeUnusedFields()
{
    const std::size_t before = m_owned.size();
    removeUnusedRecordSelectionFormulas();
    auto always = [](const RDFieldDefinition&) { return true; };
    // A host may have made a total that nothing shows yet.
    removeUnneeded(RDFieldKind::summary,
        [](const RDFieldDefinition& field) { return field.isAbandoned() || lacksPlaceOrField(field); });
    removeUnneeded(RDFieldKind::groupName, always);
    for (const RDFieldKind kind :
        {RDFieldKind::olapGeneration, RDFieldKind::olapDimension, RDFieldKind::olapGridSummary})
        removeUnneeded(kind, always);
    // A released expression stays in m_owned, so comparing the sizes would miss it. Its result is
    // therefore kept apart.
    const bool hasReleased = releaseUnneededExpressions();
    return hasReleased || m_owned.size() != before;
}

bool RDFieldManager::removeUnusedRecordSelectionFormulas()
{
    const std::size_t before = m_owned.size();
    removeUnneeded(
        RDFieldKind::formula, [](const RDFieldDefinition& field) { return field.getName() == u"Record_Selection"; });
    return m_owned.size() != before;
}

// --- Compiling

// A formula that gets its first use during the check is compiled by that use.
void RDFieldManager::checkUsedFormulas()
{
    // Compile errors stay with their formulas. The chain is put back at the end, so the caller
    // doesn't see them as errors of its own.
    const KTErrorChain errors = GetKTErrorChain();
    auto check = [](RDFormulaFieldDefinitionBase& formula) {
        if (formula.isUsed() && !formula.isCompiled())
            (void)formula.check(); // an error stays with the formula
    };
    // The report's own formulas are asked for by kind; a kind without a formula gives null and is
    // skipped.
    for (const FLFormulaKind kind : {FLFormulaKind::recordSelection, FLFormulaKind::groupSelection,
             FLFormulaKind::recordSearch, FLFormulaKind::groupSearch, FLFormulaKind::reportCondition}) {
        if (RDFormulaFieldDefinition* formula = m_report.getOwnFormula(kind))
            check(*formula);
    }
    for (const RDFieldKind kind : {RDFieldKind::customFunction, RDFieldKind::formula}) {
        forEachField(kind, Which::used, [&](RDFieldDefinition& field) {
            check(static_cast<RDFormulaFieldDefinitionBase&>(field));
            return true;
        });
    }
    // Expressions are validated and not compiled, so they need a test of their own. As with
    // formulas, the result of the check is dropped here.
    forEachField(RDFieldKind::sqlExpression, Which::used, [](RDFieldDefinition& field) {
        auto& expression = static_cast<RDSQLExpressionFieldDefinition&>(field);
        if (!expression.isValidated())
            (void)expression.check();
        return true;
    });
    SetKTErrorChain(errors);
}
