#pragma once

#include "reportdef/format/HighlightingItem.h"
#include "reportdef/format/RDConditionFormulas.h"

// A part of the look that highlighting may change.
struct RDHighlightedPart {
    std::uint32_t formattingKind;
    std::int32_t resultKind;
    std::optional<KTString> (*getResult)(const HighlightingItem&); // as a formula; none: the item keeps the default
};

// Makes formulas from the highlighting of a field object, one for each part of its look: a chain of the items that have
// something to say about it, of which the first that matches decides.
struct RDHighlightingFormulas {
    RDFieldManager& manager;
    std::span<const std::unique_ptr<HighlightingItem>> items;
    void* owner;
    RDFieldDefinition* shownField;

    // In place of those in the list. A part whose formula fails leaves the others as they are; its error is answered.
    KTCode build(RDConditionFormulas&, std::span<const RDHighlightedPart>) const;

private:
    KTCode add(RDConditionFormulas&, const RDHighlightedPart&) const;
};
