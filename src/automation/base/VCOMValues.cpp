/*
 * Converts what a host passes, such as value types, colours and fields, into the engine's terms,
 * and refuses what doesn't fit. A field may arrive as a name or as an object; both ways end in
 * makeArgument, which brings its type up to date and marks a summary that the lookup itself has
 * created. For that, the number of summaries must be taken before the lookup can add one. The
 * refusing functions answer with invalidArgument and a message that gives the reason.
 */
#include "automation/base/VCOMValues.h"

#include "formulas/base/FLFormulaCompiler.h"
#include "messages/document.h"
#include "platform/drawing/SystemColours.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

// The types in the order of VXFieldValueType, which counts from 1.
static constexpr RDValueType valueTypes[] = {RDValueType::int8s, RDValueType::int8u, RDValueType::int16s,
    RDValueType::int16u, RDValueType::int32s, RDValueType::int32u, RDValueType::number, RDValueType::currency,
    RDValueType::boolean, RDValueType::date, RDValueType::time, RDValueType::string, RDValueType::transientMemo,
    RDValueType::persistentMemo, RDValueType::blob, RDValueType::dateTime, RDValueType::bitmap, RDValueType::icon,
    RDValueType::picture, RDValueType::ole, RDValueType::chart};
// The table has 21 types, so vxUnknownField must be 22. A type added on one side only stops the
// build.
static_assert(std::size(valueTypes) + 1 == vxUnknownField);

VXFieldValueType toAutomationValueType(RDValueType type)
{
    // boolean is at index 8 and becomes 9. A type that isn't in the table is found at the end,
    // index 21, and so becomes 22, vxUnknownField.
    return static_cast<VXFieldValueType>(std::ranges::find(valueTypes, type) - std::begin(valueTypes) + 1);
}

RDValueType fromAutomationValueType(VXFieldValueType type)
{
    // A host can pass any number as an enumeration value, so the range is tested before the table
    // is read. 9 reads index 8, boolean; 0 and 22 give none.
    return type >= vxInt8sField && type < vxUnknownField ? valueTypes[type - 1] : RDValueType::none;
}

KTResult<std::uint32_t> toColour(std::uint32_t given)
{
    plat::Colour colour = 0;
    // If the platform can't translate the colour, its result code goes to the host unchanged.
    TRY(toCode(plat::translateColour(given, colour)));
    return colour;
}

// --- Fields

VCOMFieldArgument::VCOMFieldArgument(RDFieldDefinition& field, Origin origin)
    : m_field(&field)
    , m_hold(origin == Origin::created ? &field : nullptr)
{
}

// Does nothing for a field that isn't a formula, so callers needn't test the kind.
void updateFormulaType(RDFieldDefinition& field)
{
    if (auto* formula = castTo<RDFormulaFieldDefinition>(&field))
        formula->updateType();
}

bool isGroupable(const RDFieldDefinition& field)
{
    return field.isRecurring() && !isMemoType(field.getValueType()) && !isBinaryType(field.getValueType());
}

KTCode refuseFaultyFormula(RDFieldDefinition& field)
{
    auto* formula = castTo<RDFormulaFieldDefinition>(&field);
    const KTCode code = formula ? formula->check() : success;
    // The formula's own error is wrapped: the host gets invalidArgument, and the cause stays in
    // the chain. Fields of other kinds always pass.
    return code.failed() ? KTRStoreError(refusals::invalidArgument, code) : success;
}

KTCode requireGroupable(RDFieldDefinition& field)
{
    if (isGroupable(field))
        return success;
    // The order matters: a faulty formula returns here with its own error, and only a field
    // without such a fault is called not groupable.
    TRY(refuseFaultyFormula(field));
    return refuse(refusals::invalidArgument, codes::notGroupable, field.getFormulaForm());
}

KTCode refusePrintTimeField(const RDFieldDefinition& field)
{
    return field.isPrintTime()
        ? refuse(refusals::invalidArgument, codes::knownOnlyWhilePrinting, field.getFormulaForm())
        : success;
}

// What can be done with a field depends on its type.
static void askForType(RDFieldDefinition& field)
{
    updateFormulaType(field);
    auto* expression = castTo<RDSQLExpressionFieldDefinition>(&field);
    // An SQL expression that already has a type isn't checked again.
    if (!expression || expression->hasType())
        return;
    // The check may record errors. Restoring the chain keeps them from being taken for errors of
    // the host's call, which goes on normally.
    const KTErrorChain errors = GetKTErrorChain();
    (void)expression->check(); // a fault shows in Check and when the report runs
    SetKTErrorChain(errors);
}

// Summaries are appended to their list, so a lookup has created the last one if the list has grown.
static VCOMFieldArgument makeArgument(RDFieldDefinition& field, std::size_t summariesBefore)
{
    const std::span<RDFieldDefinition* const> summaries = field.getFieldManager()->getFields(RDFieldKind::summary);
    // With 3 summaries before and 4 now, the field is new only if it is the fourth. If the list
    // grew but the field isn't its last entry, it counts as existing.
    const bool isNew = summaries.size() > summariesBefore && summaries.back() == &field;
    askForType(field);
    return {field, isNew ? VCOMFieldArgument::Origin::created : VCOMFieldArgument::Origin::existing};
}

static KTResult<VCOMFieldArgument> findByName(RDReportDocument& document, const KTString& name)
{
    RDFieldManager& manager = document.getDefinition().getFieldManager();
    if (!name.view().starts_with(u'{')) // it may create a total, and those of the formulas come first
        manager.checkUsedFormulas();
    // Counted after checkUsedFormulas, so that totals made for formulas aren't taken for the work
    // of this lookup.
    const std::size_t summaries = manager.getFields(RDFieldKind::summary).size();
    KTResult<FLFieldUse> use = FLFieldNameParser(document.getFormulaInterface()).parseFieldName(name);
    // Whatever the parser found wrong, the host is told that there is no such field, with the name
    // it gave.
    if (use.failed())
        return refuse(refusals::invalidArgument, codes::noSuchField, name);
    auto& field = static_cast<RDFieldDefinition&>(*use->get());
    VCOMFieldArgument argument = makeArgument(field, summaries);
    // The argument holds only a created field. The extra hold keeps an existing one from losing
    // its last hold when the parser's use is emptied, which therefore happens here and not at the
    // return.
    field.addHold();
    *use = {};
    field.removeHoldAndKeep();
    return argument;
}

KTResult<VCOMFieldArgument> fieldDefinitionFromInterface(RDReportDocument& document, IUnknown* object)
{
    RDFieldManager& manager = document.getDefinition().getFieldManager();
    RDFieldDefinition* field = KTProxy::RealObjectFromInterface<RDFieldDefinition>(object);
    // A field of another report has a different manager and is refused, as is an object that isn't
    // a field.
    if (!field || field->getFieldManager() != &manager)
        return refuse(refusals::invalidArgument, codes::foreignObject);

    // The span keeps its length when a summary is appended below, so its size still serves as the
    // count from before. Its elements mustn't be read after that, since the list may have moved.
    const std::span<RDFieldDefinition* const> summaries = manager.getFields(RDFieldKind::summary);
    auto* summary = castTo<RDSummaryFieldDefinition>(field);
    // The two parts of a percentage belong to its proxy. The report must get a summary of its own.
    if (summary && summary->getGroup() && std::ranges::find(summaries, field) == summaries.end())
        field = &manager.getOrCreateSummaryField(summary->getSettings());
    return makeArgument(*field, summaries.size());
}

KTResult<VCOMFieldArgument> fieldDefinitionFromVariant(RDReportDocument& document, const Variant& value)
{
    if (isStringVariant(value))
        return findByName(document, variantToString(value));
    // An object may come under either interface type; IUnknown is tried only if there is no
    // IDispatch.
    IUnknown* object = variantToDispatch(value);
    return fieldDefinitionFromInterface(document, object ? object : variantToUnknown(value));
}

KTString handOutFormulaText(RDReportDocument& document, const RDFormulaFieldDefinitionBase* formula)
{
    if (!formula)
        return {};
    // Reading a text has a side effect: the document remembers the syntax of the formula last
    // handed out. Without a formula, the earlier syntax stays.
    document.lastGetFormulaSyntax = formula->getSyntax();
    return formula->getText();
}
