// Finding fields by name, and making those that aren't there yet.
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupNameFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

// The first character picks the kind. Names with '@' and '%' are looked up whole, those with '!',
// '?' and '#' without that character, so "?Region" is searched for as "Region". Any other name is
// taken for a column such as "Orders.Amount"; that branch creates the field if the column exists,
// and gives an error if it doesn't.
KTResult<RDFieldDefinition*> RDFieldManager::findFieldByName(const KTString& name)
{
    // An empty name has no first character to read. It goes to the default branch, where it is
    // refused as an unknown database field.
    switch (name.isEmpty() ? u'\0' : name[0]) {
    case u'@':
        return findByName(RDFieldKind::formula, name);
    case u'!':
        return findByName(RDFieldKind::customFunction, name.view().substr(1));
    case u'?':
        return findPromptingVarFieldByName(name.mid(1));
    case u'#':
        return findRunningTotalFieldByName(name.mid(1));
    case u'%':
        return findByName(RDFieldKind::sqlExpression, name);
    default:
        return TRY(getOrCreateDatabaseFieldByName(name));
    }
}

// --- Formulas

RDFormulaFieldDefinition& RDFieldManager::createFormulaField(const KTString& name, const RDFormulaPurpose& purpose)
{
    // An existing formula is returned as it is; the purpose passed in has no effect on it.
    if (purpose.kind == FLFormulaKind::formulaField) {
        if (RDFormulaFieldDefinition* existing = findFormulaFieldByName(name))
            return *existing;
    }
    return add(std::make_unique<RDFormulaFieldDefinition>(this, name, purpose));
}

RDFormulaFieldDefinition& RDFieldManager::createFormattingFormula(const KTString& text, const RDFormulaPurpose& purpose)
{
    // The purpose must not be of the kind formulaField. The empty name would then be looked up,
    // and a formula found by it would have its text overwritten.
    RDFormulaFieldDefinition& formula = createFormulaField({}, purpose);
    formula.setFormulaText(text, FLSyntax::vortane);
    return formula;
}

// --- Fields that the engine computes

RDSpecialVarFieldDefinition& RDFieldManager::getOrCreateSpecialVarField(std::int32_t kind)
{
    if (RDSpecialVarFieldDefinition* existing = findSpecialVarField(kind))
        return *existing;
    return add(std::make_unique<RDSpecialVarFieldDefinition>(this, kind));
}

void RDFieldManager::createAllSpecialVarFields()
{
    // Fields that exist already keep their places, so the list follows the order of getAll() only
    // if the manager had none of these fields before.
    for (const FLSpecialField& field : FLSpecialField::getAll())
        getOrCreateSpecialVarField(field.kind);
}

RDGroupNameFieldDefinition& RDFieldManager::getOrCreateGroupNameField(RDGroupKind groupKind, std::uint16_t groupNumber)
{
    // Kind and number together identify the field: group 1 of one kind and group 1 of another have
    // separate fields.
    if (RDGroupNameFieldDefinition* existing = findGroupNameField(groupKind, groupNumber))
        return *existing;
    return add(std::make_unique<RDGroupNameFieldDefinition>(this, groupKind, groupNumber));
}

RDSummaryFieldDefinition& RDFieldManager::getOrCreateSummaryField(const RDSummarySettings& settings)
{
    for (auto* existing : getFields<RDSummaryFieldDefinition>()) {
        if (!existing->getSettings().isSameAs(settings))
            continue;
        if (existing->isAbandoned()) { // and there only because of a run, so it takes the place of a new one
            // Only the place in the list changes; the field stays in m_owned and references to it
            // remain valid. The loop must not go on after this, because the list it walks has
            // changed. The return below sees to that.
            removeFromList(*existing);
            addToList(*existing);
        }
        return *existing;
    }
    return createSummaryField(settings);
}

// Doesn't look for an equal summary, so callers that want to share one use
// getOrCreateSummaryField. The value type is worked out before the field is handed out.
RDSummaryFieldDefinition& RDFieldManager::createSummaryField(const RDSummarySettings& settings)
{
    auto& summary = add(std::make_unique<RDSummaryFieldDefinition>(this, settings));
    summary.recomputeValueType();
    return summary;
}

RDRunningTotalFieldDefinition& RDFieldManager::getOrCreateRunningTotalField(
    const KTString& name, const RDRunningTotalSettings& settings)
{
    // The name alone decides. A total that exists is returned with its own settings, even if those
    // passed in differ.
    if (RDRunningTotalFieldDefinition* existing = findRunningTotalFieldByName(name))
        return *existing;
    auto& total = add(std::make_unique<RDRunningTotalFieldDefinition>(this, name, settings));
    total.recomputeValueType();
    return total;
}

RDSQLExpressionFieldDefinition& RDFieldManager::getOrCreateSQLExpressionField(const KTString& name)
{
    if (RDSQLExpressionFieldDefinition* existing = findSQLExpressionFieldByName(name))
        return *existing;
    return add(std::make_unique<RDSQLExpressionFieldDefinition>(this, name));
}
