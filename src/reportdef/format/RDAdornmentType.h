#pragma once

#include "reportdef/format/RDAdornmentTypeInstance.h"
#include "reportdef/format/RDConditionalFormat.h"
#include "reportdef/format/RDHighlightedFormat.h"

class KTPort;

// The border of a report object.
class RDAdornmentType final : public RDHighlightedFormat<RDConditionalFormat<RDAdornmentTypeInstance>> {
public:
    RDAdornmentType();
    RDAdornmentType(const RDAdornmentType&); // clones the formulas, except those of the highlighting
    RDAdornmentType& operator=(const RDAdornmentType&);

    // Highlighting is applied last. Its default is the result of the border's own formulas.
    KTResult<Values> evaluateConditionFormulas(const RDEvaluation&) const override;
    bool hasHeightAffectingFormulas() const;

    KTCode buildHighlightingFormulas(RDFieldManager&, std::span<const std::unique_ptr<HighlightingItem>>,
        KTObject* owner, RDFieldDefinition* shownField);

    // Colours that replace the border's own in one drawing.
    struct OverrideColours {
        std::uint32_t border;
        std::uint32_t background;
    };
    static void draw(const RDAdornmentTypeInstance&, const TwipRect& object, KTPort&, const OverrideColours* = nullptr);

private:
    void dropShadowOfRoundedBorder(); // copies of such a border have none
};
