#include "automation/layout/SectionOptionMembers.h"

#include "interfaces/Enumerations.h"
#include "ktlib/automation/KTVariant.h"
#include "messages/automation.h"

using Kind = RDFormattingKind;
using Keeper = SectionCondition::Keeper;
static constexpr RDResultKind flag = RDResultKind::boolean;

static constexpr SectionCondition conditions[] = {
    {{vxSectionAreaEnableSuppressConditionFormulaType, u"Suppress", Kind::suppressSection, flag}, Keeper::section},
    {{vxSectionAreaEnablePrintAtBottomOfPageConditionFormulaType, u"PrintAtBottomOfPage", Kind::printAtBottomOfPage,
         flag},
        Keeper::area},
    {{vxSectionAreaEnableNewPageAfterConditionFormulaType, u"NewPageAfter", Kind::newPageAfter, flag}, Keeper::area},
    {{vxSectionAreaEnableNewPageBeforeConditionFormulaType, u"NewPageBefore", Kind::newPageBefore, flag}, Keeper::area},
    {{vxSectionAreaEnableKeepTogetherConditionFormulaType, u"KeepTogether", Kind::keepSectionTogether, flag},
        Keeper::section},
    {{vxSectionAreaEnableSuppressIfBlankConditionFormulaType, u"SuppressIfBlank", Kind::suppressIfBlank, flag},
        Keeper::section},
    {{vxSectionAreaEnableResetPageNumberAfterConditionFormulaType, u"ResetPageNumberAfter", Kind::resetPageNumberAfter,
         flag},
        Keeper::area},
    {{vxSectionAreaEnableUnderlaySectionConditionFormulaType, u"UnderlaySection", Kind::underlaySection, flag},
        Keeper::section},
    {{vxSectionAreaBackgroundColorConditionFormulaType, u"BackColor", Kind::sectionColour,
         RDResultKind::backgroundColour},
        Keeper::section},
    {{vxSectionAreaShowAreaConditionFormulaType, u"ShowArea", Kind::hideForDrillDown, flag}, Keeper::areaAlone},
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
    if (!options.isOptionApplicable(row.kind))
        return KTRStoreError(codes::invalidFormulaName);
    setFormulaText(report, options, row, text);
    return success;
}
