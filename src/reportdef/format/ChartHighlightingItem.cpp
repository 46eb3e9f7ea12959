/*
 * Decides whether a point of a chart gets an item's colour, and keeps such items in records and
 * lists. getColour() checks that the shown field is the item's, brings the point's value and
 * copies of the item's values to one type, and compares them through holds(). The item's own
 * values stay unchanged, so it can test points of different types in turn. A summary in the
 * chart's value grid is stored without a reference: after loading, field is null and getColour()
 * gives noColour until the field is set again.
 */
#include "ktlib/archive/RecordType.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/format/HighlightingItem.h"

std::unique_ptr<ChartHighlightingItem> ChartHighlightingItem::clone() const
{
    auto copy = std::make_unique<ChartHighlightingItem>();
    copy->compareOperator = compareOperator;
    copy->value1 = value1;
    copy->value2 = value2;
    copy->field.set(field.get());
    copy->colour = colour;
    copy->valueIndex = valueIndex;
    copy->isActive = isActive;
    return copy;
}

// --- Testing

bool isSameSummary(const RDFieldDefinition& a, const RDFieldDefinition& b)
{
    // Works on a copy, so clearing the group and the cross-tab leaves the summary itself as it
    // was.
    auto settingsOf = [](const RDSummaryFieldDefinition& summary) {
        RDSummarySettings settings = summary.getSettings();
        settings.group = nullptr;
        settings.crossTab = nullptr;
        return settings;
    };
    // Fields that aren't summaries are never the same here, not even a field and itself, so
    // getColour() compares the pointers first.
    const auto* first = castTo<RDSummaryFieldDefinition>(&a);
    const auto* second = castTo<RDSummaryFieldDefinition>(&b);
    return first && second && settingsOf(*first).isSameAs(settingsOf(*second));
}

static bool holds(const HighlightingValue& tested, HighlightingOperator comparison, const HighlightingValue& value1,
    const HighlightingValue& value2, bool caseSensitive)
{
    auto isLess = [&](const HighlightingValue& value) { return tested.isLess(value, caseSensitive); };
    auto isEqual = [&](const HighlightingValue& value) { return tested.isEqual(value, caseSensitive); };
    // Derived from the other two, so a value that cannot be compared would count as greater. The
    // values need one type before they come here.
    auto isGreater = [&](const HighlightingValue& value) { return !isLess(value) && !isEqual(value); };
    switch (comparison) {
    case HighlightingOperator::equal:
        return isEqual(value1);
    case HighlightingOperator::notEqual:
        return !isEqual(value1);
    case HighlightingOperator::less:
        return isLess(value1);
    case HighlightingOperator::lessOrEqual:
        return !isGreater(value1);
    case HighlightingOperator::greater:
        return isGreater(value1);
    case HighlightingOperator::greaterOrEqual:
        return !isLess(value1);
    case HighlightingOperator::between:
        // For 10 to 20, both 10 and 20 hold. A reversed range, 20 to 10, holds for no number, and
        // notBetween then holds for each.
        return !isLess(value1) && !isGreater(value2);
    case HighlightingOperator::notBetween:
        return isLess(value1) || isGreater(value2);
    }
    return false;
}

std::uint32_t ChartHighlightingItem::getColour(const RDFieldDefinition* shown, const void* data, RDValueType type) const
{
    if (!shown || !data || !field || (shown != field.get() && !isSameSummary(*shown, *field)))
        return noColour;
    std::optional<HighlightingValue> tested = HighlightingValue::create(type, data);
    const bool isRange =
        compareOperator == HighlightingOperator::between || compareOperator == HighlightingOperator::notBetween;
    if (!tested || (isRange && !value2))
        return noColour;

    // The item's values follow the type of the tested one. With a date here, low and high lose
    // their times too, so equal days match.
    if (tested->isDateWithoutTime())
        tested->convertTo(RDValueType::date);
    HighlightingValue low = value1;
    // Without a range, value1 serves as both ends, so one line of conversions is enough and a
    // missing value2 does no harm.
    HighlightingValue high = isRange ? *value2 : value1;
    const bool isComparable = low.convertTo(tested->getValueType()) && high.convertTo(tested->getValueType());
    const bool asksForOrder =
        compareOperator != HighlightingOperator::equal && compareOperator != HighlightingOperator::notEqual;
    // An empty text has no place in an order and gets no colour from those operators, but it can
    // still be equal or not equal.
    if (!isComparable || (asksForOrder && tested->getDisplayText().isEmpty()))
        return noColour;
    const RDReportDefinition* report = field->getReport();
    const bool caseSensitive = report && report->isCaseSensitive();
    return holds(*tested, compareOperator, low, high, caseSensitive) ? colour : noColour;
}

bool ChartHighlightingItem::isFreeOfPrintTimeFields() const { return !field || !field->isPrintTime(); }

// --- Storage

KTCode ChartHighlightingItem::storeField(KTRecordArchive& archive) const
{
    // loadField() reads in this order: whether the chart has the summary, the reference if not,
    // whether it is a summary, and then its position.
    const auto* summary = castTo<RDSummaryFieldDefinition>(field.get());
    const bool isOfChart = summary && summary->getLocation() == RDSummaryFieldDefinition::Location::valueGrid;
    TRY(archive.store(isOfChart));
    if (!isOfChart)
        TRY(storeFieldRef(archive, field.get()));
    TRY(archive.store(summary != nullptr));
    return summary ? archive.store(valueIndex) : success;
}

KTCode ChartHighlightingItem::loadField(KTRecordArchive& archive)
{
    bool isOfChart = false;
    TRY(archive.load(isOfChart));
    if (isOfChart)
        field.set(nullptr);
    else
        TRY(loadFieldRef(archive, field, &isA<RDFieldDefinition>));

    valueIndex = 0;
    bool isSummary = false;
    // A record may end before this flag. The item then loads without a position, and valueIndex
    // stays 0.
    if (archive.getNBytesLeftInRecord() > 0)
        TRY(archive.load(isSummary));
    return isSummary ? archive.load(valueIndex) : success;
}

KTRecordLayout ChartHighlightingItem::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&ChartHighlightingItem::compareOperator>("operator"),
        stored<&ChartHighlightingItem::value1>("value1"),
        stored<&ChartHighlightingItem::value2>("value2"),
        stored<&ChartHighlightingItem::colour>("colour"),
        byHand<&ChartHighlightingItem::storeField, &ChartHighlightingItem::loadField>("field"),
    };
    return {.type = RecordType::highlightingItem, .level = 4, .fields = fields};
}

// --- Lists

// Items of a summary are found by what is summed up.
static const RDFieldDefinition* getKey(const RDFieldDefinition* field)
{
    const auto* summary = castTo<RDSummaryFieldDefinition>(field);
    return summary ? summary->getSummarizedField() : field;
}

std::int32_t ChartHighlightingList::findFirstItemIndex(const RDFieldDefinition* field) const
{
    // Summaries of one field share a key, so a search for its sum can find an item for its
    // maximum, and a search for the field itself finds either. Items without a field are passed
    // over.
    const auto found = std::ranges::find_if(
        items, [&](const auto& item) { return item->field && getKey(item->field.get()) == getKey(field); });
    return !field || found == items.end() ? -1 : static_cast<std::int32_t>(found - items.begin());
}
