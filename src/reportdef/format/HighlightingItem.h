#pragma once

#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/format/HighlightingValue.h"

enum class HighlightingOperator : std::int32_t {
    equal = 0,
    notEqual = 1,
    less = 2,
    lessOrEqual = 3,
    greater = 4,
    greaterOrEqual = 5,
    between = 6, // both ends included
    notBetween = 7,
};

// Gives a field's value another look when a condition holds. For each part of the look, the first matching item
// decides. The items are not tested one by one: formulas are generated from them.
class HighlightingItem {
public:
    enum class Tested : std::uint8_t { ownField, gridValue, otherField };
    enum class Reaction : std::uint8_t { keep, drop, changed };

    HighlightingItem(Tested, HighlightingOperator, HighlightingValue, HighlightingValue);
    std::unique_ptr<HighlightingItem> clone() const;

    Tested tested;
    HighlightingOperator compareOperator;
    HighlightingValue value1; // the low end of ranges
    HighlightingValue value2;
    KTString gridValueName; // names the row or column whose value is tested
    RDFieldHold<> field; // the other field that is tested

    // The look. A style of 0 keeps the default; RDFontColourInstance has the special colours.
    std::int32_t borderStyle = 0;
    std::uint32_t fontColour = 0;
    std::uint32_t backgroundColour = 0;
    std::int32_t fontStyle = 0;

    KTString getConditionText() const; // as a formula

    bool comparesNumbers() const; // true for the only items that old readers understand
    bool valuesFitType(RDValueType) const;
    // Resets values that cannot be converted. Returns false, changing nothing, for a type that has no such values.
    bool fitValuesToType(RDValueType);
    // Returns how the item reacts when a field changes. After a change of type its values are converted if possible.
    Reaction onFieldChanged(const RDFieldDefinition& changed, KTChange::Code code, const RDFieldDefinition* ownField);

    KTCode store(KTRecordArchive&) const;
    static KTResult<std::unique_ptr<HighlightingItem>> loadNext(KTRecordArchive&, RDValueType ownFieldType);

    // --- For designers
    KTString getNameText() const; // names what is tested; empty for the field's own value

private:
    KTString getTestedText() const;
    template <HighlightingValue HighlightingItem::*value>
    KTString getNumberText() const;
    template <HighlightingValue HighlightingItem::*value>
    void setNumberText(KTString);

    static KTRecordLayout numbersLayout(); // the values as texts
    static KTRecordLayout bodyLayout(); // in the records of the other three
    static KTRecordLayout ownFieldLayout();
    static KTRecordLayout gridValueLayout();
    static KTRecordLayout otherFieldLayout();
};

// Gives a colour to the points of a chart. The condition is tested for each point.
class ChartHighlightingItem {
public:
    static constexpr std::uint32_t noColour = 0xFF000000;

    HighlightingOperator compareOperator = HighlightingOperator::equal;
    HighlightingValue value1;
    std::optional<HighlightingValue> value2;
    RDFieldUse<> field; // for a summary that the chart owns, the chart sets this from valueIndex
    std::uint32_t colour = noColour;
    std::uint16_t valueIndex = 0; // the position of the summary among the chart's values
    bool isActive = false; // it fits the chart's fields; set and stored by the chart's style

    std::unique_ptr<ChartHighlightingItem> clone() const;

    std::uint32_t getColour(const RDFieldDefinition*, const void* data, RDValueType) const;
    bool isFreeOfPrintTimeFields() const;

    static KTRecordLayout layout();

    // --- For designers
    bool isSameAs(const ChartHighlightingItem&) const;

private:
    KTCode storeField(KTRecordArchive&) const;
    KTCode loadField(KTRecordArchive&);
};

// Returns whether both are the same summary. It ignores where they are placed, since a chart has summaries of its own.
bool isSameSummary(const RDFieldDefinition&, const RDFieldDefinition&);

class ChartHighlightingList {
public:
    std::vector<std::unique_ptr<ChartHighlightingItem>> items;

    // --- For designers
    std::int32_t findFirstItemIndex(const RDFieldDefinition*) const; // -1: none
};

// --- Pieces of generated formulas
// "if … then … else" for one item; the chain ends with DefaultAttribute.
void appendHighlightingClause(KTString& chain, const HighlightingItem&, const KTString& result);
std::optional<KTString> colourToFormulaText(std::uint32_t colour); // none: the default is kept
