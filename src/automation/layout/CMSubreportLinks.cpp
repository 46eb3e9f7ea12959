/*
 * Lets automation hosts list, add and remove the links that pass fields of the main report to a
 * subreport. A new link either feeds a parameter the subreport already has or is tied to another
 * of its fields. In the second case a parameter is created, or a free one taken over, and a
 * condition comparing field and parameter is appended to a selection formula.
 * restoreLinkConditions puts such conditions back into a selection whose text no longer mentions
 * the parameter.
 */
#include "automation/layout/CMSubreportLinks.h"

#include "automation/base/VCOMValues.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "formulas/parser/FLParser.h"
#include "interfaces/ISubreportLinkFront.h"
#include "interfaces/ISubreportLinksFront.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

// Returns an error and not null when the object has no document, so callers can dereference the
// result.
KTResult<RDReportDocument*> findSubreport(const RDSubreportObject& object)
{
    if (KTDoc* document = object.getSubreportDocument())
        return RDReportDocument::of(document);
    return refusals::objectGone;
}

// Empty when the object has no links yet, so callers can loop without a test. The span looks into
// the object's own list and must be fetched again after a link is added or removed.
static std::span<const std::unique_ptr<RDPromptingVarLinkItem>> getLinks(const RDSubreportObject& object)
{
    if (const RDSubreportPromptingVarLinkObject* links = object.getPromptingVarLinks())
        return links->getItems();
    return {};
}

// --- The parameter and the condition of a new link

// Formulas may still use the parameter of a link that was deleted. It is linked again.
static KTResult<RDPromptingVarFieldDefinition*> createLinkedParameter(const RDSubreportObject& object,
    RDFieldManager& manager, const RDFieldDefinition& mainField, const RDFieldDefinition& selected)
{
    constexpr int lastSuffix = 98;
    // A parameter can be taken over only if it was made for a link and no link of this object uses
    // it now. One that wasn't made for a link is passed over even though its name fits.
    auto isFree = [&](const RDPromptingVarFieldDefinition& parameter) {
        return parameter.isMadeForLink() && std::ranges::none_of(getLinks(object), [&](const auto& link) {
            return link->getParameterField() == &parameter;
        });
    };
    const KTString base = u"Pm-" + mainField.getFormulaName();
    KTString name = base;
    const RDPromptingVarFieldDefinition* existing = nullptr;
    // Tries the plain name first and then the suffixes 1 to 98, and stops at a name that is unused
    // or whose parameter is free. After 99 taken names it gives up.
    for (int suffix = 1; (existing = manager.findPromptingVarFieldByName(name)) && !isFree(*existing); ++suffix) {
        if (suffix > lastSuffix)
            return refusals::outOfMemory;
        KTString digits;
        digits.formatInt32s(suffix, /*pad*/ true, 2);
        name = base + u"??" + digits;
    }
    // A free parameter found above is updated under its name, which gives it the type that the new
    // link needs.
    auto parameter = manager.addOrUpdatePromptingVarField(
        name, {.promptText = name, .valueType = getTypeOfParameter(mainField, selected), .madeForLink = 1});
    if (parameter.failed())
        return refuse(refusals::outOfMemory, codes::invalidValueType, mainField.getFormulaForm());
    return parameter;
}

// Returns whether "and" can follow the formula's text without changing its meaning.
static bool bindsAsTightlyAsAnd(RDReportDefinition& report, const RDFormulaFieldDefinition& formula)
{
    using enum FLNodeKind;
    KTResult<FLNodePtr> tree = parseFormula(report.getFormulaInterface(), formula);
    if (tree.failed() || !*tree)
        return true;
    const FLNode& top = **tree;
    const std::u16string_view text = formula.getText();
    // With a semicolon after the expression, an appended "and" would join only the last part, so
    // the text needs brackets.
    if (text.substr(top.textEnd).find(u';') != text.npos)
        return false;
    // In "(a or b)" the first operand starts after the bracket, so the bracket encloses
    // everything. In "(a) or b" both start at the bracket, which then belongs to the first operand
    // alone.
    if (text[top.textStart] == u'(' && top.first && top.first->textStart > top.textStart) // brackets around it all
        return true;
    constexpr FLNodeKind operands[] = {booleanLiteral, fieldReference, functionName, functionCall, like, startsWith};
    // Relies on the order of FLNodeKind: the kinds from notOperator to andOperator must bind at
    // least as tightly as "and". A kind outside both the range and the list gets brackets, which
    // at worst are superfluous.
    return (top.kind >= notOperator && top.kind <= andOperator) || std::ranges::count(operands, top.kind) > 0;
}

// Adding and restoring a condition both choose the formula here, so a condition is looked for
// where it was put.
static RDFormulaFieldDefinition& getSelectionFor(RDReportDefinition& subreport, const RDFieldDefinition& field)
{
    return field.isPrintTime() ? subreport.getGroupSelectionFormula() : subreport.getRecordSelectionFormula();
}

static void addLinkCondition(
    RDReportDefinition& subreport, const RDFieldDefinition& field, const RDFieldDefinition& parameter)
{
    RDFormulaFieldDefinition& formula = getSelectionFor(subreport, field);
    (void)formula.check();
    KTString text = formula.getText();
    // The check above lets hasCode answer for the current text. "a or b" becomes "(a or b)", then
    // "and", then the comparison, each on its own line.
    if (formula.hasCode()) {
        // A comment on the last line must not swallow the bracket.
        if (!bindsAsTightlyAsAnd(subreport, formula))
            text = u"(" + text + (text.find(u"//") == KTString::notFound ? u")" : u"\r\n)");
        text += u"\r\nand";
    }
    // Text without code, such as a lone comment, is kept; the line break keeps the condition from
    // becoming part of that comment.
    if (!text.isEmpty())
        text += u"\r\n";
    // The comparison is written in this syntax, so the whole text is set with it, whatever the
    // document's formulaSyntax is.
    formula.setFormulaText(text + field.getFormulaForm() + u"=" + parameter.getFormulaForm(), FLSyntax::vortane);
    (void)formula.check(); // it must use its parameter before the next run asks for those in use
    reportChanged(subreport.getReportDocument());
}

// Appends the condition of each link that belongs in this selection and whose parameter the text
// doesn't mention. A second run adds nothing, because the conditions from the first contain their
// parameters.
void restoreLinkConditions(RDReportDocument& subreport, const RDFormulaFieldDefinition& selection)
{
    RDReportDefinition& definition = subreport.getDefinition();
    for (const RDSubreportObject* object : definition.getMainReport().getSubreportObjects()) {
        if (object->getSubreportDocument() != &subreport)
            continue;
        for (const auto& link : getLinks(*object)) {
            const RDFieldDefinition* field = link->getSubreportField();
            const RDPromptingVarFieldDefinition* parameter = link->getParameterField();
            // A link made to an existing parameter was given no subreport field, so it has no
            // condition to restore.
            if (field && parameter && parameter->isMadeForLink() && &getSelectionFor(definition, *field) == &selection
                && selection.getText().findIgnoringCase(parameter->getFormulaForm()) == KTString::notFound)
                addLinkCondition(definition, *field, *parameter);
        }
    }
}

namespace {

// Names a position in the list, not a link.
class CMSubreportLink : public VCOMPartOf<RDSubreportObject, VCOMDualWrapper> {
public:
    CMSubreportLink(RDReportDocument& document, RDSubreportObject& object, std::size_t index)
        : VCOMPartOf(document, object)
        , m_index(index)
    {
    }

    KTResult<RDFieldDefinition*> getMainReportField() const
    {
        return getField(&RDPromptingVarLinkItem::getMainReportField);
    }
    KTResult<RDFieldDefinition*> getSubreportField() const
    {
        return getField(&RDPromptingVarLinkItem::getSubreportField);
    }

private:
    KTResult<RDFieldDefinition*> getField(RDFieldDefinition* (RDPromptingVarLinkItem::*get)() const) const
    {
        auto links = getLinks(getOwner());
        // The list may have shrunk since this object was made, so the index is tested on each
        // read. Once an earlier link is removed, the object answers for the link that moved into
        // its place.
        if (m_index >= links.size())
            return refusals::badIndex;
        if (RDFieldDefinition* field = (*links[m_index].*get)())
            return field;
        return refusals::invalidArgument;
    }

    std::size_t m_index;
};

class CMSubreportLinks : public VCOMPartOf<RDSubreportObject> {
public:
    using VCOMPartOf::VCOMPartOf;

    KTCode check(VCOMGuard guard) const
    {
        // The owner must be known to be alive before it is asked for its section. The caller's
        // guard is then applied to that section.
        TRY(VCOMPartOf::check(VCOMGuard::alive));
        return checkSection(getOwner().getSection(), guard);
    }

    std::size_t getCount() const { return getLinks(getOwner()).size(); }
    KTResult<Ref<KTDualObject>> getItem(std::int64_t position) const
    {
        const std::size_t index = TRY(indexOfPosition(position, getCount()));
        return makeAutomationObject<CMSubreportLink, ISubreportLinkFront>(getReportDocument(), getOwner(), index);
    }
    KTResult<Ref<KTDualObject>> add(const Variant& mainReportField, const Variant& subreportField);
    KTCode remove(std::int32_t position)
    {
        TRY(getOwner().removeLink(TRY(indexOfPosition(static_cast<std::int16_t>(position), getCount()))));
        reportChanged(getReportDocument());
        return success;
    }
};

KTResult<Ref<KTDualObject>> CMSubreportLinks::add(const Variant& mainReportField, const Variant& subreportField)
{
    constexpr KTCode alreadyExists {0x800700B7};
    RDReportDocument& subreport = *TRY(findSubreport(getOwner()));
    const VCOMFieldArgument source = TRY(fieldDefinitionFromVariant(getReportDocument(), mainReportField));
    const VCOMFieldArgument target = TRY(fieldDefinitionFromVariant(subreport, subreportField));
    // A main report field and a parameter can each be in one link only. Another subreport field
    // isn't tested, so several main report fields can be linked to it.
    for (const auto& link : getLinks(getOwner())) {
        if (link->getMainReportField() == source.get() || link->getParameterField() == target.get())
            return alreadyExists;
    }

    auto* parameter = castTo<RDPromptingVarFieldDefinition>(target.get());
    // Stays null when the target is a parameter. No condition is added then, and the link is
    // stored without a subreport field.
    RDFieldDefinition* selected = parameter ? nullptr : target.get();
    if (selected) {
        // The parameter must exist before the condition that names it; the link is recorded after
        // both.
        parameter =
            TRY(createLinkedParameter(getOwner(), subreport.getDefinition().getFieldManager(), *source, *selected));
        addLinkCondition(subreport.getDefinition(), *selected, *parameter);
    } else if (parameter->isAskedByDatabase()
        && (parameter->isTypedByLink || isTextType(source->getValueType())
            || !convertValue(source->getValueType(), nullptr, parameter->getValueType()))) {
        // That of a command is a text until it has a value, or is what an earlier link has made of it: a date would
        // lose the times of another column, and a Boolean its numbers.
        TRY(parameter->setTypeByLink(*source));
    }
    TRY(getDefinition().setSubreportLink(getOwner(), *parameter, source.get(), selected));
    // Relies on the new link being the last: if there was one before, the count is now 2 and
    // position 2 is the new link.
    return getItem(static_cast<std::int64_t>(getCount()));
}

} // namespace

Ref<KTDualObject> createSubreportLinks(RDSubreportObject& object)
{
    return makeAutomationObject<CMSubreportLinks, ISubreportLinksFront>(
        RDReportDocument::of(*object.getDocument()), object);
}
