// What waits for a designer of reports: nothing else calls these functions.

#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/format/HighlightingItem.h"
#include "reportdef/format/RDConditionFormulaTypes.h"
#include "reportdef/format/RDFormatOptionsBase.h"
#include "reportdef/format/RDReportObjectFormat.h"
#include "reportdef/format/RDSectionOptions.h"

// Fields match if they are one object or equal by isEqual(), and two missing fields match too.
// valueIndex and isActive don't count.
bool ChartHighlightingItem::isSameAs(const ChartHighlightingItem& other) const
{
    const bool isSameField = field.get() == other.field.get() || (field && other.field && field->isEqual(*other.field));
    const bool isSameValue2 = !value2 || (other.value2 && value2->isEqual(*other.value2));
    return isSameField && compareOperator == other.compareOperator && value1.isEqual(other.value1)
        && colour == other.colour && isSameValue2;
}

KTString HighlightingItem::getNameText() const
{
    if (tested == Tested::gridValue)
        return gridValueName;
    return tested == Tested::otherField && field ? field->getName() : KTString();
}

// Returns true if the property differs. The value and its formula have bits of their own, so a bit
// may select either one or both. A bit that no row has gives false.
bool RDFormatOptionsBase::compareProperty(std::uint32_t bit, const RDFormatOptionsBase& other) const
{
    // Both formats must use the very same table, since its rows are applied to the values of both.
    // With different tables they count as different.
    if (m_properties.data() != other.m_properties.data())
        return true;
    for (const RDFormatProperty& property : m_properties) {
        if (property.bit == bit && valuesDiffer(property, getPlainValues(), other.getPlainValues()))
            return true;
        const RDFormattingKind kind = property.formula.kind;
        if (property.formula.bit == bit
            && RDFormulaFieldDefinition::formulasDiffer(m_formulas.get(kind), other.m_formulas.get(kind)))
            return true;
    }
    return false;
}

// This isn't symmetrical: a property that this format lacks doesn't differ, while one that only
// the other lacks does.
bool RDFormatOptionsBase::differsFrom(std::uint32_t bit, const RDFormatOptionsBase& other) const
{
    return hasProperty(bit) && (!other.hasProperty(bit) || compareProperty(bit, other));
}

// Narrows this format to what it shares with another, one bit at a time, and returns true if the
// bit was dropped. A mask of 0111 loses the bit 0010 and becomes 0101.
bool RDFormatOptionsBase::keepCommon(std::uint32_t bit, const RDFormatOptionsBase& other)
{
    if (!differsFrom(bit, other))
        return false;
    m_mask &= ~bit;
    // The formulas selected by the bit go with it. The plain value stays in place, without its bit
    // in the mask.
    for (const RDFormatProperty& property : m_properties) {
        if (property.formula.bit == bit)
            m_formulas.set(property.formula.kind, nullptr);
    }
    return true;
}

// Returns null also for a type whose kind belongs to another family, so that the callers don't ask
// a format for a kind of formula that isn't its own.
static const RDConditionFormulaRow* findRowOf(const RDFormatOptionsBase& format, RDConditionFormulaType type)
{
    const RDConditionFormulaRow* row = findConditionFormulaRow(type);
    return row && describe(row->kind).family == format.getFamily() ? row : nullptr;
}

// Null means either that the format has no such formula or that the type doesn't belong to its
// family.
RDFormulaFieldDefinition* getConditionFormula(const RDFormatOptionsBase& format, RDConditionFormulaType type)
{
    const RDConditionFormulaRow* row = findRowOf(format, type);
    return row ? format.getConditionFormula(row->kind) : nullptr;
}

// Changes the text of the present formula or attaches a new one. A type of another family changes
// nothing and still gives success.
KTCode setConditionFormulaText(RDFormatOptionsBase& format, RDConditionFormulaType type, const KTString& text,
    FLSyntax syntax, RDFieldManager& manager)
{
    const RDConditionFormulaRow* row = findRowOf(format, type);
    if (!row)
        return success;
    RDFormulaFieldDefinition* present = format.getConditionFormula(row->kind);
    // Read before the call below, which gets the present formula together with the new text. The
    // change hint needs the old text, which is empty for a new formula.
    const KTString oldText = present ? present->getText() : KTString();
    RDFormulaFieldDefinition& formula = giveConditionFormulaText(*row, present, text, syntax, manager);
    if (!present)
        format.setConditionFormula(&formula, row->kind);

    // The hint goes out after the formula is attached, so receivers find it in the format. Formats
    // of other families send none from here.
    RDReportDefinition* report = formula.getReport();
    if (report && format.getFamily() == RDFormatFamily::objectFormat) {
        report->setModified();
        report->sendChangeHint(RDChange::formulaText, {.field = &formula, .oldText = oldText});
    }
    return success;
}

void RDSectionOptions::setFormula(RDFormulaFieldDefinition* formula, RDFormattingKind formattingKind)
{
    m_formulas.set(formattingKind, formula);
}

void RDReportObjectFormat::setFormula(RDFormulaFieldDefinition* formula, RDFormattingKind formattingKind)
{
    m_formulas.set(formattingKind, formula);
}

RDMergedSectionOptions::RDMergedSectionOptions(RDAreaPairKind kind, bool isHeader, bool isSection)
    : RDSectionOptions(kind, isHeader, isSection)
{
}

// Starts as a copy of the area's options and then replaces those that the section decides.
RDMergedSectionOptions::RDMergedSectionOptions(const RDSectionOptions& area, const RDSectionOptions& section)
    : RDSectionOptions(area)
{
    RDSectionOptionsInstance& values = change();
    values.areaNumber = area->areaNumber;
    values.auxFlagC = section->auxFlagC;
    // These options come from the section, with their formulas.
    values.visible = section->visible;
    values.suppressIfBlank = section->suppressIfBlank;
    values.keepTogether = section->keepTogether;
    values.underlaySection = section->underlaySection;
    values.backgroundColour = section->backgroundColour;
    using enum RDFormattingKind;
    // The formulas belong to the values above: suppressSection to visible, sectionColour to
    // backgroundColour. An option added there needs its kind here, or its value and its formula
    // could come from different places. Clones keep the section's own formulas out of the merged
    // options.
    for (const RDFormattingKind kind :
        {suppressSection, suppressIfBlank, keepSectionTogether, underlaySection, sectionColour})
        setFormula(RDFormulaFieldDefinition::clone(section.getFormulas().get(kind)), kind);
}
