/*
 * Looks up the condition formulas of sections and areas, and reads and writes their text. One
 * constant table ties each formula's number and property name to its formatting kind; find picks a
 * row by either key, and getText and setText then apply that row's kind to the options they are
 * given. The rows live as long as the program, so a pointer that find returns may be kept.
 */
#include "automation/layout/SectionOptionMembers.h"

#include "interfaces/Enumerations.h"
#include "ktlib/automation/KTVariant.h"
#include "messages/automation.h"

using Kind = RDFormattingKind;
static constexpr RDResultKind flag = RDResultKind::boolean;

// ShowArea is the one row marked isOfAreasAlone. The search doesn't look at the mark, so a caller
// that serves sections has to test it.
static constexpr SectionCondition conditions[] = {
    {{vxSectionAreaEnableSuppressConditionFormulaType, u"Suppress", Kind::suppressSection, flag}},
    {{vxSectionAreaEnablePrintAtBottomOfPageConditionFormulaType, u"PrintAtBottomOfPage", Kind::printAtBottomOfPage,
        flag}},
    {{vxSectionAreaEnableNewPageAfterConditionFormulaType, u"NewPageAfter", Kind::newPageAfter, flag}},
    {{vxSectionAreaEnableNewPageBeforeConditionFormulaType, u"NewPageBefore", Kind::newPageBefore, flag}},
    {{vxSectionAreaEnableKeepTogetherConditionFormulaType, u"KeepTogether", Kind::keepSectionTogether, flag}},
    {{vxSectionAreaEnableSuppressIfBlankConditionFormulaType, u"SuppressIfBlank", Kind::suppressIfBlank, flag}},
    {{vxSectionAreaEnableResetPageNumberAfterConditionFormulaType, u"ResetPageNumberAfter", Kind::resetPageNumberAfter,
        flag}},
    {{vxSectionAreaEnableUnderlaySectionConditionFormulaType, u"UnderlaySection", Kind::underlaySection, flag}},
    {{vxSectionAreaBackgroundColorConditionFormulaType, u"BackColor", Kind::sectionColour,
        RDResultKind::backgroundColour}},
    {.row = {vxSectionAreaShowAreaConditionFormulaType, u"ShowArea", Kind::hideForDrillDown, flag},
        .isOfAreasAlone = true},
};

KTResult<const SectionCondition*> SectionCondition::find(const Variant& which)
{
    const bool isNumber = isIntegerVariant(which);
    if (!isNumber && !isStringVariant(which))
        return refusals::typeMismatch;
    for (const SectionCondition& condition : conditions) {
        if (isNumber ? condition.row.type == variantToLong(which)
                     : variantToString(which).equalsNoCase(condition.row.name))
            return &condition;
    }
    if (isNumber)
        return KTRStoreError(codes::invalidFormulaName);
    // An unknown name is refused with the list of names that would have matched, while an unknown
    // number above gets only an error code.
    std::vector<const char16_t*> names;
    for (const SectionCondition& condition : conditions)
        names.push_back(condition.row.name);
    return refuseCondition(which, names);
}

KTString SectionCondition::getText(const RDSectionOptions& options) const
{
    return getFormulaText(options.getConditionFormula(row.kind));
}

KTCode SectionCondition::setText(RDReportDefinition& report, RDSectionOptions& options, const KTString& text) const
{
    // Tested before anything is written, so a refused formula leaves the options as they were.
    if (!options.isOptionApplicable(row.kind))
        return KTRStoreError(codes::invalidFormulaName);
    setFormulaText(report, options, row, text);
    return success;
}
