#pragma once

#include "reportdef/format/RDAdornmentTypeInstance.h"
#include "reportdef/format/RDConditionalFormat.h"
#include "reportdef/format/RDHighlightedFormat.h"

class KTPort;

// The border of a report object.
class RDAdornmentType final : public RDHighlightedFormat<RDConditionalFormat<RDAdornmentTypeInstance>> {
public:
    RDAdornmentType();
    RDAdornmentType(const RDAdornmentType&); // with clones of its own formulas, without those of the highlighting
    RDAdornmentType& operator=(const RDAdornmentType&);

    // Highlighting decides last, and by default keeps what the border's own formulas have given.
    KTResult<Values> evaluateConditionFormulas(const RDEvaluation&) const override;
    bool hasHeightAffectingFormulas() const;

    KTCode buildHighlightingFormulas(RDFieldManager&, std::span<const std::unique_ptr<HighlightingItem>>, void* owner,
        RDFieldDefinition* shownField);

    // Colours of the caller's take the place of the border's own.
    struct OverrideColours {
        std::uint32_t border;
        std::uint32_t background;
    };
    static void draw(const RDAdornmentTypeInstance&, const TwipRect& object, KTPort&, const OverrideColours* = nullptr);

private:
    void dropShadowOfRoundedBorder(); // copies of such a border have none
};
