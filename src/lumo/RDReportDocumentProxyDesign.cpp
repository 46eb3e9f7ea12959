/*
 * Lets the host change a report's design: its groups, its selection formulas and the sources of
 * its unbound fields. The methods dereference the document untested, so it must be alive when they
 * are called. The group methods check the host's numbers before they change the definition. Both
 * selection formulas are set through setSelection, which compares, stores and then checks the
 * text. Binding matches database columns to report objects by name and sets each source through
 * the object's own host interface.
 */
#include "automation/base/VCOMBases.h"
#include "automation/base/VCOMValues.h"
#include "automation/layout/CMSubreportLinks.h"
#include "automation/layout/GroupConditions.h"
#include "data/DBDatabaseDefinition.h"
#include "interfaces/IFieldObject.h"
#include "ktlib/base/KTText.h"
#include "lumo/RDReportDocumentProxy.h"
#include "messages/automation.h"
#include "messages/host.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/definition/RDViewerSelection.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/reportobj/RDFieldObject.h"

using Proxy = RDReportDocumentProxy;

// --- Groups

std::size_t Proxy::getNumberOfGroup() const { return getDefinition().getNGroups(); }

// Everything is checked before the definition changes, so a refused call leaves the groups as they
// were.
KTCode Proxy::addGroup(
    std::int16_t index, IDispatch* conditionField, VXGroupCondition hostCondition, VXSortDirection direction)
{
    constexpr std::int16_t afterLast = -1;
    if (direction != vxAscendingOrder && direction != vxDescendingOrder && direction != vxOriginalOrder)
        return KTRStoreError(codes::invalidSortDirection);
    const VCOMFieldArgument field = TRY(fieldDefinitionFromInterface(*m_document, conditionField));
    // Comes before the condition is translated, because "any value" skips the translation and so
    // its check of the field's type.
    TRY(requireGroupable(*field));
    // A new group of any type that can be grouped may be asked for by "any value".
    const std::uint32_t condition =
        hostCondition == vxGCAnyValue ? 0 : TRY(groupConditionToCode(field->getValueType(), hostCondition));

    const std::size_t count = getNumberOfGroup();
    // The signed index is compared with cmp_greater, as a plain comparison would convert -1 to a
    // huge unsigned number and refuse it. With 3 groups, -1 to 3 are accepted, and both -1 and 3
    // add the group at the end; -2 and 4 are refused.
    if (index < afterLast || std::cmp_greater(index, count) || count >= RDReportDefinition::maxGroups)
        return KTRStoreError(codes::invalidGroupNumber);
    const std::size_t place = index == afterLast ? count : static_cast<std::size_t>(index);
    TRY(getDefinition().addGroup(RDGroupOptions(field.get(), condition, direction), place));
    return success;
}

KTCode Proxy::deleteGroup(std::int16_t number)
{
    KTResult<std::size_t> index = indexOfPosition(number, getNumberOfGroup());
    if (index.failed())
        return refusals::invalidArgument;
    // The dereference relies on the check above: getGroupAreaPair returns null for an index past
    // the last group.
    getDefinition().deleteGroupAreaPair(*getDefinition().getGroupAreaPair(*index));
    return success;
}

KTCode Proxy::swapGroups(std::int16_t firstNumber, std::int16_t secondNumber)
{
    // The swap is done in a list of all groups, which is then handed over as the complete new
    // order. Swapping the outer two of A, B, C gives C, B, A.
    std::vector<RDGroupAreaPair*> groups;
    while (RDGroupAreaPair* group = getDefinition().getGroupAreaPair(groups.size()))
        groups.push_back(group);
    KTResult<std::size_t> first = indexOfPosition(firstNumber, groups.size());
    KTResult<std::size_t> second = indexOfPosition(secondNumber, groups.size());
    if (first.failed() || second.failed())
        return KTRStoreError(codes::invalidGroupNumber);

    // Reached only when both numbers are valid, so a refused swap discards nothing.
    m_document->discardPFInfos(KTDoc::Children::excluded);
    std::swap(groups[*first], groups[*second]);
    getDefinition().reorderGroups(groups);
    reportChanged(*m_document);
    return success;
}

// --- Selection

// A text with an error stays set, so that the host can read it back and correct it.
static KTCode setSelection(RDReportDocument& document, RDFormulaFieldDefinition& formula, std::u16string_view text)
{
    // An unchanged text needs no work if it is empty or already compiled. An unchanged text that
    // didn't compile is checked again, so the host gets its error each time it sets it.
    if (formula.getText().view() != text)
        document.getDefinition().changeFormulaText(formula, text, FLSyntax::vortane);
    else if (text.empty() || formula.getCompiled())
        return success;
    const KTCode code = formula.check();
    // The text is always set as vortane syntax. If the document uses another one, a failure is
    // reported with a code of its own instead of the formula's error.
    if (code.failed() && document.formulaSyntax != FLSyntax::vortane)
        return KTRStoreError(codes::basicSelectionFormula);
    // Only a formula that passed the check gets its link conditions back.
    if (code.succeeded())
        restoreLinkConditions(document, formula);
    return code;
}

KTString Proxy::getRecordSelectionFormula() const
{
    const KTString text = handOutFormulaText(*m_document, &getDefinition().getRecordSelectionFormula());
    // While a viewer's selection replaces the designed one, the host still reads the designed
    // text.
    const auto& designed = RDViewerSelection::of(*m_document).getReplacedDesign();
    return designed ? designed->text : text;
}

KTCode Proxy::setRecordSelectionFormula(std::u16string_view text)
{
    // Must come first, so that setSelection compares the new text with the designed formula and
    // not with the viewer's replacement.
    RDViewerSelection::of(*m_document).restoreDesign();
    return setSelection(*m_document, getDefinition().getRecordSelectionFormula(), text);
}

KTString Proxy::getGroupSelectionFormula() const
{
    return handOutFormulaText(*m_document, &getDefinition().getGroupSelectionFormula());
}

KTCode Proxy::setGroupSelectionFormula(std::u16string_view text)
{
    return setSelection(*m_document, getDefinition().getGroupSelectionFormula(), text);
}

// --- Unbound fields

// A formula that computes something from fields is the host's own work. One that is just a field was bound before.
static bool isUnbound(const RDFormulaFieldDefinition& formula)
{
    const std::vector<RDFieldDefinition*> fields = formula.getReferencedFields();
    // The one field must be the whole text, whatever its case. If its formula form is
    // {Orders.Amount}, that text alone counts as unbound, but {Orders.Amount} * 2 doesn't.
    return fields.empty() || (fields.size() == 1 && fields[0]->getFormulaForm().equalsNoCase(formula.getText()));
}

// Returns the formula of the object that is named like the column without its blanks and punctuation, or null.
static RDFieldDefinition* findUnboundField(RDReportDefinition& definition, const DBDatabaseField& column)
{
    // A column called "Order ID" is looked up as "OrderID".
    std::u16string name = column.getName().string();
    std::erase_if(name, [](char16_t unit) { return !KTIsAlphaDigit(unit); });
    const auto* object = castTo<RDReportObject>(definition.getNameManager().lookupNamedObject(name));
    auto* formula = object ? castTo<RDFormulaFieldDefinition>(object->getFieldDefinition()) : nullptr;
    // A named object of another kind, or one whose field is not a formula, ends up as null here
    // too.
    return formula && formula->isRecurring() && isUnbound(*formula) ? formula : nullptr;
}

static bool acceptsType(RDValueType unbound, RDValueType column)
{
    // Works in one direction only: an unbound number takes an integer column, but an unbound
    // integer field doesn't take a number column.
    return unbound == column || (unbound == RDValueType::number && isIntegerType(column));
}

static KTCode bindUnboundFields(RDReportDefinition& definition, VXBindingMatchType matchType)
{
    // The host's change sinks run meanwhile, and may change the list of tables.
    std::vector<DBDatabaseField> columns;
    for (const std::unique_ptr<DBDatabaseTable>& table : DBDatabaseDefinition::of(definition).getTableList())
        std::ranges::copy(table->getAllFields(), std::back_inserter(columns));

    for (const DBDatabaseField& column : columns) {
        const RDFieldDefinition* field = findUnboundField(definition, column);
        // A column without a match is skipped and is not an error. Types are compared only for
        // vxBMTNameAndValue; otherwise the name alone decides.
        if (!field || (matchType == vxBMTNameAndValue && !acceptsType(field->getValueType(), column.getValueType())))
            continue;
        if (RDFieldObject* object = definition.findFieldObject(*field)) {
            // The source holds the column's real name, with the blanks and punctuation that the
            // lookup left out, as in {Orders.Order ID}.
            const KTString source = KTString(u"{") + column.getTableName() + u"." + column.getName() + u"}";
            // A failure ends the loop, and the fields bound before it stay bound.
            TRY(passOn(object->getInterface<IFieldObject>()->SetUnboundFieldSource(source)));
        }
    }
    return success;
}

KTCode Proxy::autoSetUnboundFieldSource(VXBindingMatchType matchType, const Variant& bindsSubreports)
{
    TRY(bindUnboundFields(getDefinition(), matchType));
    if (!isBoolVariant(bindsSubreports, KTMissing::allowed))
        return refusals::invalidArgument;
    if (variantToBool(bindsSubreports)) {
        // Each subreport is matched against the tables of its own definition, not those of the
        // main report.
        for (RDReportDocument* subreport : m_document->getSubreports())
            TRY(bindUnboundFields(subreport->getDefinition(), matchType));
    }
    return success;
}
