#pragma once

#include "interfaces/Enumerations.h"
#include "reportdef/format/RDConditionalFormat.h"

// The options that report objects of all kinds have.
struct RDReportObjectFormatInstance {
    bool visible = true; // hosts set Suppress, its opposite
    VXAlignment horizontalAlignment = vxDefaultAlign;
    bool keepTogether = true;
    bool splitAdornment = false; // at a page break; hosts set CloseAtPageBreak, its opposite
    bool canGrow = false; // never while the text is rotated
    KTString evaluatedToolTipText; // the formula's result, shown instead of the tool tip. Not stored
    KTString toolTipText;
    KTString hyperlinkText;
    VXHyperlinkType hyperlinkType = vxHyperlinkUndefined;
    std::uint16_t textRotation = 0; // 0, 90 or 270 degrees
    KTString cssClass;
    double deltaX = 0; // hundredths of a twip: adjustments that only formulas make. Not stored
    double deltaWidth = 0;
    KTString graphicLocation;
    KTString displayString;
    bool auxFlag1 = false; // kept for pages
    bool auxFlag2 = false;
    bool auxFlag3 = false; // drawn on each page of a wide sheet; this and the next three are kept as stored
    std::int16_t auxWord1 = 0;
    std::int16_t auxWord2 = 0;
    std::uint32_t auxValue = 0;
    std::uint32_t changedByFormulas = 0;

    void formulasApplied(const RDReportObjectFormatInstance& plain);

    static std::span<const RDFormatProperty> getProperties();
    static KTRecordLayout layout();
    static KTRecordLayout pageLayout();
    bool operator==(const RDReportObjectFormatInstance&) const = default;

private:
    VXAlignment getStoredAlignment() const { return horizontalAlignment; }
    void setAlignment(VXAlignment); // unknown ones become the default
};

class RDReportObjectFormat final : public RDConditionalFormat<RDReportObjectFormatInstance> {
public:
    RDReportObjectFormat();
    RDReportObjectFormat(const RDReportObjectFormat&); // clones the formulas
    RDReportObjectFormat& operator=(const RDReportObjectFormat&);

    void setHyperlinkType(VXHyperlinkType); // undefined also drops the text and its formula
    bool hasConditionFormulas() const { return m_formulas.hasCode(); }
    bool hasFormula(RDFormattingKind formattingKind) const { return m_formulas.hasCode(formattingKind); }

    KTResult<Values> evaluateConditionFormulas(const RDEvaluation&) const override;

    // --- For designers
    bool hasValueDependentConditions() const; // true when a formula uses CurrentFieldValue
    // Accepts every kind that this format has, including those that setConditionFormula ignores.
    void setFormula(RDFormulaFieldDefinition*, RDFormattingKind formattingKind);
};
