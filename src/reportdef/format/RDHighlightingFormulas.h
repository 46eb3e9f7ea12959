#pragma once

#include "reportdef/format/HighlightingItem.h"
#include "reportdef/format/RDConditionFormulas.h"

// A part of the look that highlighting may change.
struct RDHighlightedPart {
    RDFormattingKind formattingKind;
    RDResultKind resultKind;
    std::optional<KTString> (*getResult)(const HighlightingItem&); // as a formula; none: the item keeps the default
};

// Generates formulas from the highlighting of a field object, one for each part of its look. Each is a chain of the
// items that change that part, in which the first match decides.
struct RDHighlightingFormulas {
    RDFieldManager& manager;
    std::span<const std::unique_ptr<HighlightingItem>> items;
    KTObject* owner;
    RDFieldDefinition* shownField;

    // Replaces the formulas in the list. When one fails the others are still built, and its error is returned.
    KTCode build(RDConditionFormulas&, std::span<const RDHighlightedPart>) const;

private:
    KTCode add(RDConditionFormulas&, const RDHighlightedPart&) const;
};
