/*
 * Turns conditions on a field's value into formula text, and stores and loads them.
 * getTestedText() names what is tested, getConditionText() adds the comparison, and
 * appendHighlightingClause() links the results into one chain. Between loading and use,
 * onFieldChanged() keeps the two values in line with the type of the tested field and tells the
 * caller whether the item can stay. The kind of test also chooses the record: store() picks a
 * layout by it, and loadNext() gets it back from the type of the record that it finds.
 */
#include "reportdef/format/HighlightingItem.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/format/RDFontColour.h"
#include "reportdef/format/RDRecordSearch.h"
#include "reportdef/report/RDRecordFields.h"

HighlightingItem::HighlightingItem(
    Tested whatIsTested, HighlightingOperator comparison, HighlightingValue low, HighlightingValue high)
    : tested(whatIsTested)
    , compareOperator(comparison)
    , value1(std::move(low))
    , value2(std::move(high))
{
}

// The constructor takes only the test and its values. The rest is copied by hand, so a new member
// needs a line here.
std::unique_ptr<HighlightingItem> HighlightingItem::clone() const
{
    auto copy = std::make_unique<HighlightingItem>(tested, compareOperator, value1, value2);
    copy->gridValueName = gridValueName;
    copy->field.set(field.get());
    copy->borderStyle = borderStyle;
    copy->fontColour = fontColour;
    copy->backgroundColour = backgroundColour;
    copy->fontStyle = fontStyle;
    return copy;
}

// --- Types of the values

bool HighlightingItem::comparesNumbers() const
{
    // store() uses the short record of numbersLayout() for these items. A grid value or another
    // field cannot use it even with numbers, since that record has no place for the name or the
    // reference.
    return tested == Tested::ownField && value1.isNumeric() && value2.isNumeric();
}

bool HighlightingItem::valuesFitType(RDValueType type) const { return value1.isOfType(type) && value2.isOfType(type); }

// Both values are checked before either is converted, so an item never ends up with one value of
// the old type and one of the new. If they don't fit, both get the type's default, for example 0
// for numbers.
bool HighlightingItem::fitValuesToType(RDValueType type)
{
    if (valuesFitType(type))
        return value1.convertTo(type) && value2.convertTo(type);
    std::optional<HighlightingValue> first = HighlightingValue::create(type);
    if (first)
        value1 = value2 = *first;
    return first.has_value();
}

// Only the values are changed here. Dropping the item is left to the caller, who gets the
// reaction. Changes of fields other than the tested one are ignored.
HighlightingItem::Reaction HighlightingItem::onFieldChanged(
    const RDFieldDefinition& changed, KTChange::Code code, const RDFieldDefinition* ownField)
{
    const RDFieldDefinition* testedField = tested == Tested::ownField ? ownField : field.get();
    if (tested == Tested::gridValue || &changed != testedField)
        return Reaction::keep;
    switch (code) {
    case KTChange::goingAway:
    case KTChange::fieldRemoved:
        return Reaction::drop;
    case KTChange::valueTypeChanged:
        // Checked first because fitValuesToType() would otherwise replace the values by defaults,
        // and the item would go on with a condition that nobody entered.
        if (!valuesFitType(changed.getValueType()))
            return Reaction::drop;
        fitValuesToType(changed.getValueType());
        return Reaction::keep;
    case KTChange::promptingChanged:
        return tested == Tested::otherField ? Reaction::drop : Reaction::keep;
    // The item itself stays as it is, but the caller learns that the field behind its condition
    // has changed.
    case KTChange::groupOptionsReplaced: // of a summary's group
        return tested == Tested::otherField ? Reaction::changed : Reaction::keep;
    default:
        return Reaction::keep;
    }
}

// --- As formulas

KTString HighlightingItem::getTestedText() const
{
    if (tested == Tested::gridValue)
        return u"GridRowColumnValue (" + textToFormulaText(gridValueName).string() + u")";
    if (tested == Tested::ownField)
        return u"CurrentFieldValue";
    // The field must be present here, which getConditionText() checks first. The null test makes
    // the condition false for a field without a value.
    const KTString other = field->getFormulaForm();
    return u"not isNull(" + other.string() + u") and " + other.string();
}

// With the value "A", lessOrEqual gives: CurrentFieldValue <= "A". With "A" and "C", notBetween
// gives: not(CurrentFieldValue in "A" to "C").
KTString HighlightingItem::getConditionText() const
{
    // A missing field gives a condition that doesn't hold, so the clause stays valid and the chain
    // goes on to the next one.
    if (tested == Tested::otherField && !field)
        return u"False";

    // Indexed by the number of the operator, so the order has to be that of HighlightingOperator
    // from equal to greaterOrEqual. The ranges come after these and are written below.
    static constexpr const char16_t* operators[] = {u" = ", u" <> ", u" < ", u" <= ", u" > ", u" >= "};
    KTString text = getTestedText();
    auto index = static_cast<std::size_t>(compareOperator);
    if (index < std::size(operators))
        text += operators[index] + value1.getFormulaText().string();
    else if (compareOperator == HighlightingOperator::between || compareOperator == HighlightingOperator::notBetween)
        text += u" in " + value1.getFormulaText().string() + u" to " + value2.getFormulaText().string();
    if (compareOperator == HighlightingOperator::notBetween)
        text = u"not(" + text.string() + u")"; // true also for another field without a value
    return text;
}

// Each clause ends in an open else, so the order of the calls is the order of precedence, and the
// caller has to close the chain.
void appendHighlightingClause(KTString& chain, const HighlightingItem& item, const KTString& result)
{
    chain += u"if " + item.getConditionText().string() + u" then " + result.string() + u" else\n";
}

std::optional<KTString> colourToFormulaText(std::uint32_t colour)
{
    // The special colours are tested before anything is written, as their flags would otherwise
    // end up in the number. A colour that keeps the default has no text, unlike noColour, which is
    // a result of its own.
    if (colour & RDFontColourInstance::keepsDefault)
        return std::nullopt;
    if (colour & RDFontColourInstance::noColour)
        return u"NoColor";
    KTString text;
    text.formatInt32u(colour);
    return text;
}

// --- Storage

template <HighlightingValue HighlightingItem::*value>
KTString HighlightingItem::getNumberText() const
{
    return (this->*value).getFormulaText();
}

// The text counts whole units and the value hundredths: "2.5" becomes 250. The value always gets
// the type number, whatever it was when stored, so loadNext() fits it to the field afterwards.
template <HighlightingValue HighlightingItem::*value>
void HighlightingItem::setNumberText(KTString text)
{
    double hundredths = StrToFloat(text) * 100;
    this->*value = *HighlightingValue::create(RDValueType::number, &hundredths);
}

static constexpr std::uint16_t level = 4;

KTRecordLayout HighlightingItem::numbersLayout()
{
    using Item = HighlightingItem;
    // The order of the rows is the order in the record. It differs from bodyLayout(), where the
    // values come last, although both have the same record type. They are told apart by place:
    // this record stands alone, the other inside an outer record.
    static constexpr KTRecordField fields[] = {
        stored<&Item::compareOperator>("operator"),
        exchanged<&Item::getNumberText<&Item::value1>, &Item::setNumberText<&Item::value1>>("value1"),
        exchanged<&Item::getNumberText<&Item::value2>, &Item::setNumberText<&Item::value2>>("value2"),
        stored<&Item::borderStyle>("borderStyle"),
        stored<&Item::fontColour>("fontColour"),
        stored<&Item::backgroundColour>("backgroundColour"),
        stored<&Item::fontStyle>("fontStyle"),
    };
    return {.type = RecordType::highlightingItem, .level = level, .fields = fields};
}

KTRecordLayout HighlightingItem::bodyLayout()
{
    using Item = HighlightingItem;
    static constexpr KTRecordField fields[] = {
        stored<&Item::compareOperator>("operator"),
        stored<&Item::borderStyle>("borderStyle"),
        stored<&Item::fontColour>("fontColour"),
        stored<&Item::backgroundColour>("backgroundColour"),
        stored<&Item::fontStyle>("fontStyle"),
        stored<&Item::value1>("value1"),
        stored<&Item::value2>("value2"),
    };
    return {.type = RecordType::highlightingItem, .level = level, .fields = fields};
}

KTRecordLayout HighlightingItem::ownFieldLayout()
{
    static constexpr KTRecordField fields[] = {innerRecord<&HighlightingItem::bodyLayout>("body")};
    return {.type = RecordType::ownFieldHighlighting, .level = level, .fields = fields};
}

KTRecordLayout HighlightingItem::gridValueLayout()
{
    static constexpr KTRecordField fields[] = {
        innerRecord<&HighlightingItem::bodyLayout>("body"),
        stored<&HighlightingItem::gridValueName>("gridValueName"),
    };
    return {.type = RecordType::gridValueHighlighting, .level = level, .fields = fields};
}

KTRecordLayout HighlightingItem::otherFieldLayout()
{
    static constexpr KTRecordField fields[] = {
        innerRecord<&HighlightingItem::bodyLayout>("body"),
        fieldReference<&HighlightingItem::field>("field"),
    };
    return {.type = RecordType::otherFieldHighlighting, .level = level, .fields = fields};
}

// The comparison of numbers is tested at each storing, so an item changes its record when its
// values change type.
KTCode HighlightingItem::store(KTRecordArchive& archive) const
{
    switch (tested) {
    case Tested::ownField:
        return storeRecord(archive, comparesNumbers() ? numbersLayout() : ownFieldLayout(), this);
    case Tested::gridValue:
        return storeRecord(archive, gridValueLayout(), this);
    case Tested::otherField:
        return storeRecord(archive, otherFieldLayout(), this);
    }
    return KTRStoreError(codes::notSupported);
}

KTResult<std::unique_ptr<HighlightingItem>> HighlightingItem::loadNext(
    KTRecordArchive& archive, RDValueType ownFieldType)
{
    static const struct {
        KTRecordLayout layout;
        Tested tested;
    } rows[] = {
        {numbersLayout(), Tested::ownField},
        {ownFieldLayout(), Tested::ownField},
        {gridValueLayout(), Tested::gridValue},
        {otherFieldLayout(), Tested::otherField},
    };
    // The table serves both to recognise a record and to choose its layout. findNextRecord()
    // accepts only types for which isItem() is true, so the row found below exists.
    auto findRow = [](KTRecordType type) {
        return std::ranges::find(rows, type, [](const auto& row) { return row.layout.type; });
    };
    auto isItem = [&](KTRecordType type) { return findRow(type) != std::end(rows); };
    const auto& row = *findRow(TRY(findNextRecord(archive, isItem)));

    // The operator and the values are placeholders until the record is loaded. What is tested
    // isn't in the record's fields and has to be set here.
    auto item = std::make_unique<HighlightingItem>(
        row.tested, HighlightingOperator::equal, HighlightingValue(), HighlightingValue());
    TRY(loadRecord(archive, row.layout, item.get()));
    // Restores the type that the texts lost: for a currency field, 250 as a number becomes 250 as
    // an amount. Fields that aren't numeric are left out, since fitting to them would reset both
    // values.
    if (row.layout.type == numbersLayout().type && isNumericType(ownFieldType))
        item->fitValuesToType(ownFieldType);
    return item;
}
