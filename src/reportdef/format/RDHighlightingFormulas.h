#pragma once

#include "reportdef/format/HighlightingItem.h"
#include "reportdef/format/RDConditionFormulas.h"

// Makes formulas from the highlighting of a field object, one for each part of its look: a chain of the items that have
// something to say about it, of which the first that matches decides.
struct RDHighlightingFormulas {
    using Result = std::optional<KTString> (*)(
        const HighlightingItem&); // as a formula; none: the item keeps the default

    RDConditionFormulas& formulas; // they are put here
    RDFieldManager& manager;
    std::span<const std::unique_ptr<HighlightingItem>> items;
    void* owner;
    RDFieldDefinition* shownField;

    KTCode add(std::uint32_t formattingKind, std::int32_t resultKind, Result) const;
};
