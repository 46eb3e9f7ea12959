#pragma once

#include "automation/layout/FormatRows.h"
#include "reportdef/format/RDSectionOptions.h"

// The options that sections and areas have in common.
struct SectionOptionRows {
    static constexpr RDFormatFamily ofOptions = RDFormatFamily::sectionOptions;

    static constexpr FormatRow suppress {ofOptions, "visible", {}, {}, FormatRow::Conversion::negated};
    static constexpr FormatRow hideForDrillDown {ofOptions, "showArea", {}, {}, FormatRow::Conversion::negated};
    static constexpr FormatRow newPageBefore {ofOptions, "newPageBefore"};
    static constexpr FormatRow newPageAfter {ofOptions, "newPageAfter"};
    static constexpr FormatRow keepTogether {ofOptions, "keepTogether"};
    static constexpr FormatRow resetPageNumberAfter {ofOptions, "resetPageNumberAfter"};
    static constexpr FormatRow printAtBottomOfPage {ofOptions, "printAtBottomOfPage"};
    static constexpr FormatRow underlaySection {ofOptions, "underlaySection"};
    static constexpr FormatRow suppressIfBlank {ofOptions, "suppressIfBlank"};
    static constexpr FormatRow backColor {ofOptions, "backgroundColour", {}, {}, FormatRow::Conversion::colourOrNone};
    static constexpr FormatRow cssClass {.place = ofOptions, .property = "cssClass", .installsAlways = true};
};

// One of the condition formulas of sections and areas, which each have their own.
struct SectionCondition {
    RDConditionFormulaRow row;
    bool isOfAreasAlone = false;

    // Takes a VXSectionAreaFormatConditionFormulaType or the name of a property.
    static KTResult<const SectionCondition*> find(const Variant&);
    KTString getText(const RDSectionOptions&) const;
    // Fails where the option doesn't apply.
    KTCode setText(RDReportDefinition&, RDSectionOptions&, const KTString&) const;
};
