/*
 * Lets a host list, add and remove the fields embedded in a text object, and change the format,
 * colour, font, field and conditional formulas of each. createFieldElements returns the list,
 * whose getItem wraps one RDFieldElement in a CMFieldElement. The wrapper registers as a dependent
 * of its element, so it learns when the element is destroyed, and its check then gives objectGone.
 * Formatting is read from the element in effect but written to the element to change, and each
 * change is reported to the document afterwards.
 */
#include "automation/layout/CMFieldElements.h"

#include "automation/base/VCOMValues.h"
#include "automation/layout/FieldFormatMembers.h"
#include "automation/layout/HeldFont.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "interfaces/IFieldElementFront.h"
#include "interfaces/IFieldElementsFront.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/paragraphs/RDNewObjectFont.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "values/RDDefaultFieldFormats.h"

namespace {

class CMFieldElement : public VCOMPartOf<RDTextObject, VCOMDualWrapper>, public FieldFormatMembers {
public:
    CMFieldElement(RDReportDocument& document, RDTextObject& text, RDFieldElement& element)
        : VCOMPartOf(document, text)
        , m_element(&element)
    {
        // Without this registration m_element would dangle once the text loses the element while a
        // host still holds the wrapper.
        element.addDependent(*this);
    }
    ~CMFieldElement() override
    {
        // If the element went first, dependeeChanged has set the pointer to null, and there is
        // nothing left to unregister from.
        if (m_element)
            m_element->removeDependent(*this);
    }

    KTCode check(VCOMGuard) const;

    KTCode setDateWindowsDefaultType(VXDateWindowsDefaultType);
    std::uint32_t getColor() const { return getElement().fontColour.getColour(); }
    KTCode setColor(std::uint32_t);
    KTResult<Ref<IFontDisp>> getFont() { return m_font.get(getElement().fontColour.getFont()); }
    KTCode setFont(IFontDisp*);
    // The field comes from the element itself, not from the one in effect as the formatting does.
    RDFieldDefinition* getFieldDefinition() const { return m_element->getField(); }
    KTCode setFieldDefinition(IFieldDefinition*);
    // The text counts from 0 and the host from 1: a range that starts at 4 is given as 5.
    KTResult<std::int32_t> getBeginPosition() const { return TRY(findRange()).start + 1; }
    KTResult<std::int32_t> getEndPosition() const { return TRY(findRange()).end + 1; }
    KTResult<KTString> getConditionFormula(const Variant& type) const;
    KTCode setConditionFormula(const Variant& type, std::u16string_view text);

private:
    const RDFieldElement& getElement() const { return getOwner().getElementInEffect(*m_element); }
    RDFieldElement& getElementToChange() const { return getOwner().getElementToChange(*m_element); }
    KTResult<RDTextObject::Range> findRange() const;
    static KTResult<const RDConditionFormulaRow*> findConditionRow(const Variant& type);
    KTCode followFontObject();
    KTCode applyFont(LogicalFont*, RDChange::Code);

    const RDFieldFormat& getFormat() const override
    {
        if (getFieldDefinition())
            updateFormulaType(*getFieldDefinition()); // which decides about the format
        return getElement().fieldFormat;
    }
    RDValueType getFormattedType() const override
    {
        // An element without a field is formatted as a string.
        return getFieldDefinition() ? getFieldDefinition()->getValueType() : RDValueType::string;
    }
    KTCode installFormat(const RDFieldFormat&) override;
    void dependeeChanged(KTObject&, const KTChange& change) override
    {
        if (change.code == KTChange::goingAway)
            m_element = nullptr;
    }

    RDFieldElement* m_element; // null once it is destroyed
    // The lambda leads from the held font back to this wrapper, where followFontObject fetches the
    // font again and applies it to the element.
    HeldFont m_font {*this, IFieldElement::iid, [this] { return followFontObject(); }};
};

KTCode CMFieldElement::check(VCOMGuard guard) const
{
    // The base is asked only whether the text is alive. The element is tested next, and only then
    // does the guard decide, through the section.
    TRY(VCOMPartOf::check(VCOMGuard::alive));
    return m_element ? checkSection(getOwner().getSection(), guard) : refusals::objectGone;
}

KTCode CMFieldElement::installFormat(const RDFieldFormat& format)
{
    // The guard is checked here, so callers can prepare a format as a copy and leave the
    // permission to this step.
    TRY(check(VCOMGuard::changeable));
    return changeContent(getOwner(), [&]() -> KTCode {
        RDFieldElement& element = getElementToChange();
        element.fieldFormat = format;
        (void)element.attachFormulas(); // a formula that doesn't compile is kept
        reportChanged(getReportDocument());
        return success;
    });
}

KTCode CMFieldElement::setDateWindowsDefaultType(VXDateWindowsDefaultType type)
{
    TRY(checkDateDefaultType(type));
    // A copy, so nothing reaches the element until installFormat accepts the change.
    RDFieldFormat format = getFormat();
    const RDDefaultFieldFormats& defaults = RDDefaultFieldFormats::getInstance();
    if (type == vxNotUsingWindowsDefaults) {
        // Leaving the Windows defaults keeps the other date settings and marks the format as
        // customised. Choosing a default, in the other branch, replaces the whole date part with
        // that of the locale.
        format.date.change().windowsDefaultType = type;
        format.markCustomised(getFormattedType());
    } else {
        format.date.change() =
            (type == vxUseWindowsLongDate ? defaults.getLocaleLongDateFormats() : defaults.getLocaleFormats()).date;
    }
    return installFormat(format);
}

KTCode CMFieldElement::setColor(std::uint32_t given)
{
    // A value that toColour refuses returns before the element to change is asked for.
    const std::uint32_t colour = TRY(toColour(given));
    getElementToChange().fontColour.setColour(colour);
    reportChanged(getReportDocument(), RDChange::textContent, {.object = &getOwner()});
    return success;
}

KTCode CMFieldElement::setFont(IFontDisp* given)
{
    LogicalFont* font = TRY(m_font.set(given, getDefinition().getFontManager()));
    return applyFont(font, RDChange::textContent);
}

KTCode CMFieldElement::followFontObject()
{
    // This call arrives through the callback of m_font, at a time when the text may be gone or
    // locked, so the state is checked before the font is looked up.
    TRY(check(VCOMGuard::changeable));
    LogicalFont* font = TRY(m_font.find(getDefinition().getFontManager()));
    // While the text is being formatted the change goes out as untold, otherwise as
    // conditionalFormats. setFont uses textContent in either case.
    return applyFont(font, getOwner().isFormatting() ? RDChange::untold : RDChange::conditionalFormats);
}

KTCode CMFieldElement::applyFont(LogicalFont* font, RDChange::Code change)
{
    return changeContent(getOwner(), [&]() -> KTCode {
        getElementToChange().fontColour.setFont(font);
        reportChanged(getReportDocument(), change, {.object = &getOwner()});
        return success;
    });
}

KTCode CMFieldElement::setFieldDefinition(IFieldDefinition* given)
{
    const VCOMFieldArgument field = TRY(fieldDefinitionFromInterface(getReportDocument(), given));
    return changeContent(getOwner(), [&] {
        // The result is held back until the change has been reported, so listeners are told even
        // if setField returns an error.
        KTCode attached = m_element->setField(field.get());
        reportChanged(getReportDocument());
        return attached;
    });
}

KTResult<RDTextObject::Range> CMFieldElement::findRange() const
{
    // An element that the text can't locate has no range, and both position getters then return
    // invalidArgument.
    if (std::optional<RDTextObject::Range> range = getOwner().getFieldElementPosition(*m_element))
        return *range;
    return refusals::invalidArgument;
}

KTResult<const RDConditionFormulaRow*> CMFieldElement::findConditionRow(const Variant& type)
{
    const auto isOfField = [](const RDConditionFormulaRow& row) {
        const RDFormatFamily family = describe(row.kind).family;
        return family == RDFormatFamily::fontColour || isFieldFormatPart(family);
    };
    const RDConditionFormulaRow* row = TRY(conditionRowFromVariant(type));
    // An unknown name is refused through refuseCondition, which receives the filter of the kinds
    // allowed here. An unknown value that isn't a string, or a known kind that a field element
    // doesn't have, ends in invalidFormulaName below.
    if (!row && isStringVariant(type))
        return refuseCondition(type, isOfField);
    if (!row || !isOfField(*row))
        return KTRStoreError(codes::invalidFormulaName);
    return row;
}

KTResult<KTString> CMFieldElement::getConditionFormula(const Variant& type) const
{
    const RDFormattingKind kind = TRY(findConditionRow(type))->kind;
    const RDFormatFamily family = describe(kind).family;
    // Formulas live in two places: those of a format part in that part, the others in the font and
    // colour settings. findConditionRow lets no further family through, so the second branch can
    // only mean fontColour.
    const RDFormatOptionsBase& format = isFieldFormatPart(family) ? getPart(family) : getElement().fontColour;
    return getFormulaText(format.getConditionFormula(kind));
}

KTCode CMFieldElement::setConditionFormula(const Variant& type, std::u16string_view text)
{
    const RDConditionFormulaRow& row = *TRY(findConditionRow(type));
    // Comes before getElementToChange, so a refused change leaves the element alone.
    TRY(check(VCOMGuard::changeable));
    const RDFormatFamily family = describe(row.kind).family;
    RDFieldElement& element = getElementToChange();
    RDFormatOptionsBase& format = isFieldFormatPart(family) ? getPart(element.fieldFormat, family) : element.fontColour;
    setFormulaText(getDefinition(), format, row, text);
    (void)element.attachFormulas();
    // Reported whether or not the formula compiles, since the result of attachFormulas is dropped
    // as in installFormat.
    reportChanged(getReportDocument());
    return success;
}

class CMFieldElements : public VCOMPartOf<RDTextObject> {
public:
    using VCOMPartOf::VCOMPartOf;

    KTCode check(VCOMGuard guard) const
    {
        TRY(VCOMPartOf::check(VCOMGuard::alive));
        return checkSection(getOwner().getSection(), guard);
    }

    std::size_t getCount() const { return getOwner().countFieldElements(); }
    KTResult<Ref<KTDualObject>> getItem(std::int32_t position) const
    {
        // Each call makes a new wrapper, so several of them can depend on the same element.
        RDFieldElement& element = *getOwner().getFieldElement(TRY(indexOfPosition(position, getCount())));
        return makeAutomationObject<CMFieldElement, IFieldElementFront>(getReportDocument(), getOwner(), element);
    }
    KTCode add(std::int32_t position, const Variant& given)
    {
        VCOMFieldArgument field = TRY(fieldDefinitionFromVariant(getReportDocument(), given));
        // Binary fields are turned away before changeContent begins, so the text isn't touched.
        if (isBinaryType(field->getValueType()))
            return KTRStoreError(codes::invalidFieldName);
        const RDFontColour fontColour(findNewObjectFont(getDefinition().getFontManager(), RDNewObjectFont::text));
        return changeContent(getOwner(), [&]() -> KTCode {
            // Positions below 1 are taken as 1 instead of being refused: 0 and -3 both insert at
            // index 0, while 7 inserts at index 6.
            getOwner().addFieldElement(*field, fontColour, std::max(position, 1) - 1);
            reportChanged(getReportDocument());
            return success;
        });
    }
    KTCode remove(std::int32_t position)
    {
        // An empty list has an answer of its own, outOfMemory together with noSuchItem and a text
        // such as "3 of 0". With elements present, a wrong position gives invalidFieldNumber
        // instead.
        if (getCount() == 0)
            return refuse(refusals::outOfMemory, codes::noSuchItem, KTString::fromInteger(position) + u" of 0");
        return changeContent(getOwner(), [&]() -> KTCode {
            // The first test keeps negative indexes away from removeFieldElementAt, whose false
            // result means that nothing was removed. No change is reported in either case.
            if (position < 1 || !getOwner().removeFieldElementAt(position - 1))
                return KTRStoreError(codes::invalidFieldNumber);
            reportChanged(getReportDocument());
            return success;
        });
    }
};

} // namespace

// The document is found through the text and dereferenced, so the text must already belong to one.
Ref<KTDualObject> createFieldElements(RDTextObject& text)
{
    return makeAutomationObject<CMFieldElements, IFieldElementsFront>(RDReportDocument::of(*text.getDocument()), text);
}
