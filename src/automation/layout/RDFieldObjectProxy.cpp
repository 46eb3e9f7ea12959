/*
 * Carries out the calls that hosts make on a field object: its format, font and colour, its
 * condition formulas and the values of its field in neighbouring records. The field format and the
 * font colour are copied, changed and put back whole. installFormat and applyFontColour do this
 * for the setters: they check that the report may be changed, work inside changeContent and then
 * announce the change. Rows and formulas that belong to neither part go on to the base class.
 */
#include "automation/fields/RDFieldDefinitionProxy.h"
#include "automation/layout/FieldFormatMembers.h"
#include "automation/layout/HeldFont.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "interfaces/IFieldObjectFront.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "values/RDDefaultFieldFormats.h"

namespace {

// The private overrides further down give the base classes the present format, the type it is for
// and the way to store it.
class RDFieldObjectProxy : public RDObjectProxyOf<RDFieldObject>, public FieldFormatMembers {
public:
    using VCOMProxyOf::VCOMProxyOf;

    // Both bases bring a getRow and a setRow, so the place of the row decides which of them is
    // meant.
    VCOMValue getRow(const FormatRow& row) const
    {
        return isFieldFormatPart(row.place) ? FieldFormatMembers::getRow(row) : RDReportObjectProxy::getRow(row);
    }
    KTCode setRow(const FormatRow& row, const VCOMValue& value)
    {
        return isFieldFormatPart(row.place) ? FieldFormatMembers::setRow(row, value)
                                            : RDReportObjectProxy::setRow(row, value);
    }
    KTCode setDateWindowsDefaultType(VXDateWindowsDefaultType);

    std::uint32_t getTextColor() const { return getFontColour().getColour(); }
    KTCode setTextColor(std::uint32_t);
    KTResult<Ref<IFontDisp>> getFont() { return m_font.get(getObject().getFont()); }
    KTCode setFont(IFontDisp* font) { return applyFont(TRY(m_font.set(font, getDefinition().getFontManager()))); }

    RDFieldDefinition* getField() const { return getObject().getFieldDefinition(); }
    KTResult<Variant> getValue() const { return getValueIn(FLRecord::current); }
    KTResult<Variant> getPreviousValue() const { return getValueIn(FLRecord::previous); }
    KTResult<Variant> getNextValue() const { return getValueIn(FLRecord::next); }
    KTCode setUnboundFieldSource(std::u16string_view);

    KTResult<KTString> getConditionFormula(const Variant& type) { return getFormula(type, &isOfField); }
    KTCode setConditionFormula(const Variant& type, std::u16string_view text)
    {
        return setFormula(type, text, &isOfField);
    }

private:
    // Leaves out the formulas that only a subreport has, so that asking a field object for one is
    // refused in reading and in writing.
    static bool isOfField(const RDConditionFormulaRow& row)
    {
        return describe(row.kind).family != RDFormatFamily::subreport;
    }
    const RDFontColour& getFontColour() const { return *getObject().getFontColour(); }
    KTResult<Variant> getValueIn(FLRecord record) const
    {
        // An object without a field yields an empty Variant and no error.
        return getField() ? getRecordValue(*getField(), record) : Variant();
    }
    KTCode applyFontColour(const RDFontColour&);
    KTCode applyFont(LogicalFont*);
    KTCode followFontObject();
    void storeFormula(const RDConditionFormulaRow&, const KTString& text) override;

    const RDFieldFormat& getFormat() const override
    {
        if (getField())
            updateFormulaType(*getField()); // which decides about the format
        return *getObject().getFieldFormat();
    }
    // An object without a field is formatted as a string.
    RDValueType getFormattedType() const override
    {
        return getField() ? getField()->getValueType() : RDValueType::string;
    }
    KTCode installFormat(const RDFieldFormat&) override;

    HeldFont m_font {*this, IFieldObject::iid, [this] { return followFontObject(); }};
};

KTCode RDFieldObjectProxy::installFormat(const RDFieldFormat& format)
{
    TRY(check(VCOMGuard::changeable));
    return changeContent(getObject(), [&]() -> KTCode {
        (void)getObject().setFieldFormat(format); // a condition that doesn't compile is kept
        objectChanged(RDChange::fieldFormat);
        return success;
    });
}

KTCode RDFieldObjectProxy::setDateWindowsDefaultType(VXDateWindowsDefaultType type)
{
    TRY(checkDateDefaultType(type));
    const RDDefaultFieldFormats& defaults = RDDefaultFieldFormats::getInstance();
    // Collects the locale's formats apart from the object's own, so that only chosen parts are
    // taken over below.
    RDFieldFormat ofLocale;
    defaults.applyUserDefaultFormat(ofLocale.change(), RDValueType::dateTime);
    // Overwrites just the date part: vxUseWindowsLongDate brings the long date, the other types
    // the locale's usual one.
    copyTypedFieldFormat(
        type == vxUseWindowsLongDate ? defaults.getLocaleLongDateFormats() : defaults.getLocaleFormats(),
        ofLocale.change(), RDValueType::date);

    RDFieldFormat format = getFormat();
    if (isDateOrTimeType(getFormattedType())) // or else a number would lose its own format when the report is opened
        format.common.change().useSystemDefaults = true;
    // Only the three date and time parts are replaced; formats for other types stay as the object
    // has them.
    format.date.assign(ofLocale.date);
    format.time.assign(ofLocale.time);
    format.dateTime.assign(ofLocale.dateTime);
    // This type receives the locale's formats too. The difference is that they are then marked as
    // customised for the type of the field.
    if (type == vxNotUsingWindowsDefaults)
        format.markCustomised(getFormattedType());
    return installFormat(format);
}

KTCode RDFieldObjectProxy::applyFontColour(const RDFontColour& fontColour)
{
    TRY(check(VCOMGuard::changeable));
    return changeContent(getObject(), [&]() -> KTCode {
        (void)getObject().setFontColour(fontColour);
        objectChanged(RDChange::conditionalFormats);
        return success;
    });
}

KTCode RDFieldObjectProxy::setTextColor(std::uint32_t given)
{
    // The value for no colour is passed on unconverted; any other must be accepted by toColour.
    const std::uint32_t colour = given == RDAdornmentTypeInstance::noColour ? given : TRY(toColour(given));
    // Setting the same colour again still counts as a change while a formula decides the colour,
    // because the formula has to go.
    if (colour == getTextColor() && !getFontColour().getConditionFormula(RDFormattingKind::fontColour))
        return success;
    RDFontColour fontColour = getFontColour();
    fontColour.setColour(colour);
    // A fixed colour takes the place of the formula; otherwise the formula would go on deciding
    // the colour.
    fontColour.removeFormula(RDFormattingKind::fontColour);
    return applyFontColour(fontColour);
}

KTCode RDFieldObjectProxy::applyFont(LogicalFont* font)
{
    // Font and colour are stored together, so starting from a copy keeps the colour and its
    // formulas when the font changes.
    RDFontColour fontColour = getFontColour();
    fontColour.setFont(font);
    return applyFontColour(fontColour);
}

// The function that m_font is given to call back. It checks first, so that no font is looked up
// for a report that may not be changed, and then applies the font just as setFont does.
KTCode RDFieldObjectProxy::followFontObject()
{
    TRY(check(VCOMGuard::changeable));
    return applyFont(TRY(m_font.find(getDefinition().getFontManager())));
}

KTCode RDFieldObjectProxy::setUnboundFieldSource(std::u16string_view text)
{
    // Only a formula field has a text to set; fields of other kinds get the error.
    auto* formula = castTo<RDFormulaFieldDefinition>(getField());
    if (!formula)
        return KTRStoreError(codes::notUnboundField);
    TRY(checkDocument(&getReportDocument(), VCOMGuard::idle));
    // The text is stored before it is checked, so the host may get an error from the check while
    // the new text is already in place.
    getDefinition().changeFormulaText(*formula, text, getReportDocument().formulaSyntax);
    return formula->check();
}

void RDFieldObjectProxy::storeFormula(const RDConditionFormulaRow& row, const KTString& text)
{
    // The family says where the formula lives. For a format part or the font colour, the whole
    // value is copied, the formula is set in the copy and the copy is stored.
    const RDFormatFamily family = describe(row.kind).family;
    if (isFieldFormatPart(family)) {
        RDFieldFormat format = getFormat();
        // getPart picks the part out of the local copy, so the object's own format changes only
        // with the call that follows.
        setFormulaText(getDefinition(), getPart(format, family), row, text);
        (void)getObject().setFieldFormat(format);
    } else if (family == RDFormatFamily::fontColour) {
        RDFontColour fontColour = getFontColour();
        setFormulaText(getDefinition(), fontColour, row, text);
        (void)getObject().setFontColour(fontColour);
    } else {
        RDReportObjectProxy::storeFormula(row, text);
    }
}

} // namespace

void registerFieldObjectProxy() { registerObjectProxy<RDFieldObjectProxy, IFieldObjectFront>(); }
