#pragma once

#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/format/HighlightingValue.h"

#include <unordered_map>

enum class HighlightingOperator : std::int32_t {
    equal = 0,
    notEqual = 1,
    less = 2,
    lessOrEqual = 3,
    greater = 4,
    greaterOrEqual = 5,
    between = 6, // the ends belong to it
    notBetween = 7,
};

// Gives a field's value another look when a condition holds. Of several items the first that matches decides, for each
// part of the look by itself; formulas are made from them, and the items are never tested one by one.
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
    KTString gridValueName; // of the row or column whose value is tested
    RDFieldHold<> field; // the other field that is tested

    // The look. 0 keeps the default, of colours see RDFontColourInstance.
    std::int32_t borderStyle = 0;
    std::uint32_t fontColour = 0;
    std::uint32_t backgroundColour = 0;
    std::int32_t fontStyle = 0;

    KTString getConditionText() const; // as a formula
    KTString getNameText() const; // of what is tested; empty for the field's own value

    bool comparesNumbers() const; // the field's own value, with two of them: the only items that old readers know
    bool valuesFitType(RDValueType) const;
    // Values that can't follow begin anew. False, and no change, when there are no values of the type.
    bool fitValuesToType(RDValueType);
    // What becomes of the item when a field changes. Code 4 fits the values to the new type, where they can follow.
    Reaction onFieldChanged(const RDFieldDefinition& changed, std::uint16_t code, const RDFieldDefinition* ownField);

    KTCode store(KTRecordArchive&) const;
    static KTResult<std::unique_ptr<HighlightingItem>> loadNext(KTRecordArchive&, RDValueType ownFieldType);

private:
    KTString getTestedText() const;
    template <HighlightingValue HighlightingItem::*value>
    KTString getNumberText() const;
    template <HighlightingValue HighlightingItem::*value>
    void setNumberText(KTString);

    static const KTRecordLayout& numbersLayout(); // the values as texts
    static const KTRecordLayout& bodyLayout(); // in the records of the other three
    static const KTRecordLayout& ownFieldLayout();
    static const KTRecordLayout& gridValueLayout();
    static const KTRecordLayout& otherFieldLayout();
};

// Gives a colour to the points of a chart. It is tested with each of them.
class ChartHighlightingItem {
public:
    static constexpr std::uint32_t noColour = 0xFF000000;

    HighlightingOperator compareOperator = HighlightingOperator::equal;
    HighlightingValue value1;
    std::optional<HighlightingValue> value2;
    RDFieldUse<> field; // the chart gives it to the item of a summary that it owns, by valueIndex
    std::uint32_t colour = noColour;
    std::uint16_t valueIndex = 0; // of the summary among the chart's values
    bool isFirstValue = false; // set by the chart; not stored

    std::unique_ptr<ChartHighlightingItem> clone() const;
    bool isSameAs(const ChartHighlightingItem&) const;

    std::uint32_t getColour(const RDFieldDefinition*, const void* data, RDValueType) const;
    bool isFreeOfPrintTimeFields() const;

    static const KTRecordLayout& layout();

private:
    KTCode storeField(KTRecordArchive&) const;
    KTCode loadField(KTRecordArchive&);
};

class ChartHighlightingList {
public:
    std::vector<std::unique_ptr<ChartHighlightingItem>> items;

    void rebuildIndex(); // after the items have changed
    std::int32_t findFirstItemIndex(const RDFieldDefinition*) const; // -1: none

private:
    std::unordered_map<const RDFieldDefinition*, std::int32_t> m_firstItems;
};

// --- Pieces of generated formulas
// "if … then … else" for one item; the chain ends with DefaultAttribute.
void appendHighlightingClause(KTString& chain, const HighlightingItem&, const KTString& result);
std::optional<KTString> colourToFormulaText(std::uint32_t colour); // none: the default is kept
