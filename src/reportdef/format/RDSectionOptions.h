#pragma once

#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/format/RDConditionalFormat.h"

// How an area or a section flows from page to page, and how it looks.
struct RDSectionOptionsInstance {
    static constexpr std::uint32_t noColour = 0xFFFFFFFF;

    RDAreaPairKind areaKind = RDAreaPairKind::detail;
    bool isHeader = true;
    bool isSection = true; // false for the options of a whole area
    bool visible = true; // hosts set Suppress, its opposite
    bool showArea = true; // hosts set HideForDrillDown, its opposite
    bool newPageBefore = false;
    bool newPageAfter = false;
    bool keepTogether = false;
    bool suppressIfBlank = false;
    bool resetPageNumberAfter = false;
    bool printAtBottomOfPage = false;
    bool underlaySection = false;
    std::uint32_t backgroundColour = noColour;
    std::int32_t areaNumber = 0;
    std::int16_t sectionWord = 0; // this and the three flags below are kept as stored
    std::int16_t auxFlagA = 0;
    std::int16_t auxFlagB = 0;
    // Objects keep their distance from one before them that was moved, and a page footer shows one section at a time.
    std::int16_t auxFlagC = 0;
    bool areaRestriction = false; // most options of this area don't apply; not stored
    bool inheritedRestriction = false; // the section lies in such an area; not stored
    KTString cssClass;
    std::uint32_t changedByFormulas = 0;

    void formulasApplied(const RDSectionOptionsInstance& plain);

    static std::span<const RDFormatProperty> getProperties();
    static KTRecordLayout layout();
    static KTRecordLayout pageLayout();
    bool operator==(const RDSectionOptionsInstance&) const = default;

private:
    std::uint32_t getStoredBackground() const { return backgroundColour; }
    void setStoredBackground(std::uint32_t); // colours in files may have a fourth byte
};

class RDSectionOptions : public RDConditionalFormat<RDSectionOptionsInstance> {
public:
    RDSectionOptions(RDAreaPairKind, bool isHeader, bool isSection, bool inheritedRestriction = false);
    RDSectionOptions(const RDSectionOptions&); // clones the formulas
    RDSectionOptions& operator=(const RDSectionOptions&);

    bool isOptionApplicable(RDFormattingKind) const; // at its place in the report
    virtual bool isMergedOptions() const { return false; }

    // --- For designers
    // Accepts every kind that the options have, including those that setConditionFormula ignores.
    void setFormula(RDFormulaFieldDefinition*, RDFormattingKind formattingKind);
};

// --- For designers

// The options of an area combined with those of its only section.
class RDMergedSectionOptions final : public RDSectionOptions {
public:
    RDMergedSectionOptions(RDAreaPairKind, bool isHeader, bool isSection);
    RDMergedSectionOptions(const RDSectionOptions& area, const RDSectionOptions& section);

    bool isMergedOptions() const override { return true; }
};
