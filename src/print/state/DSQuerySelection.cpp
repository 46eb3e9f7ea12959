/*
 * Turns a selection tree into the query engine's selection objects. adjustToCapabilities() first
 * removes conditions whose meaning would change in the database and terms that the database can't
 * take; makeQuerySelection() then walks what is left and builds one object for each node. The
 * conversion asks for no capabilities itself, so the adjustment has to come before it. An empty
 * tree and a false one both give a null selection, so a caller that must tell them apart has to
 * ask the tree.
 */
#include "print/state/DSQuerySelection.h"

#include "data/DBDatabaseDefinition.h"
#include "data/DBValues.h"
#include "platform/com/SafeArray.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"

using Test = PFFieldValueCondition::Test;

// Returns whether the report reads a date-time column as a date or a text.
static bool isConvertedMoment(const RDFieldDefinition& field, const DBDatabaseDefinition& database)
{
    KTResult<QERef<QEField>> column = database.getEngineField(field);
    // A failed lookup is answered with true, the cautious result, and not reported. The order of
    // the operands matters, as take() may run only after failed() has returned false.
    return column.failed()
        || (column.take()->getType() == QEType::dateTime && field.getValueType() != RDValueType::dateTime);
}

static bool hasOtherMeaningInDatabase(const PFFieldValueCondition& condition, const DBDatabaseDefinition& database)
{
    const RDFieldDefinition& field = condition.getField();
    if (condition.getTest() == Test::isNull)
        return false;
    // Only a bound that names another field is tested here. A constant bound on a converted column
    // can stay, because convert() calls makeHalfOpen() for such a column.
    auto namesConvertedField = [&](const std::optional<FieldValue>& bound) {
        return bound && bound->field
            && (isConvertedMoment(*bound->field, database) || isConvertedMoment(field, database));
    };
    return (field.getValueType() == RDValueType::string && isConvertedMoment(field, database))
        || std::ranges::any_of(condition.getRanges(), [&](const PFValueRange& range) {
               return namesConvertedField(range.low) || namesConvertedField(range.high);
           });
}

KTCode adjustToCapabilities(PFSelectionTree& tree, DBDatabaseDefinition& database)
{
    if (tree.isEmpty() || tree.isFalse())
        return success;
    // Runs before the capabilities are asked for, since it can reduce the tree to a single
    // condition, for which no question is needed.
    tree.dropConditions([&](const auto& condition) { return hasOtherMeaningInDatabase(condition, database); });
    const std::optional<PFFieldValueCondition>& only = tree.getRoot().condition;
    if (only && only->getTest() != Test::isNull)
        return success; // Every database can do that.
    // If a check fails, its error is returned while the conditions dropped above are already gone
    // from the tree.
    if (!TRY(database.checkCapability(DBCapability::pushDownOrSelections)))
        tree.dropOrTerms();
    if (!TRY(database.checkCapability(DBCapability::pushDownSelectIsNull)))
        tree.dropNullTests();
    return success;
}

// --- Converting

static plat::Variant toVariant(const FLFormulaValue& value)
{
    switch (value.kind) {
    // valueToVariant() gets the address of the raw value, so the flag is first widened to 16 bits.
    case FLValueKind::boolean: {
        std::int16_t flag = value.boolean;
        return valueToVariant(&flag, RDValueType::boolean);
    }
    case FLValueKind::date:
        return valueToVariant(&value.date, RDValueType::date);
    case FLValueKind::time:
        return valueToVariant(&value.time, RDValueType::time);
    // The two parts are passed as adjacent 32-bit integers, the date first.
    case FLValueKind::dateTime: {
        const std::int32_t moment[] = {value.date, value.time};
        return valueToVariant(moment, RDValueType::dateTime);
    }
    case FLValueKind::string:
        return valueToVariant(value.text.string().c_str(), RDValueType::string);
    // Any kind without a case of its own is read through the number member.
    default:
        return valueToVariant(&value.number, RDValueType::number);
    }
}

static KTResult<plat::Variant> toVariant(const std::optional<FieldValue>& bound, const DBDatabaseDefinition& database)
{
    // A bound that names a field becomes the engine's field object. A missing bound becomes an
    // empty variant, which is how the open end of a range is passed on.
    if (bound && bound->field)
        return QEVariantOf(*TRY(database.getEngineField(*bound->field)));
    return bound ? toVariant(bound->constant) : plat::Variant();
}

// Returns the comparison with the one end of a range, or of its complement.
static QEComparison getOrderComparison(const PFValueRange& range, bool isPositive)
{
    // Exactly one end must be set, as the other is dereferenced otherwise. The complement flips
    // both the direction and the inclusiveness: a low end of 5, inclusive, gives >= 5 if positive;
    // if negated, isInclusive is false and the result is < 5.
    const bool isInclusive = (range.low ? range.low : range.high)->isInclusive == isPositive;
    if (range.low.has_value() == isPositive)
        return isInclusive ? QEComparison::greaterOrEqual : QEComparison::greater;
    return isInclusive ? QEComparison::lessOrEqual : QEComparison::less;
}

static QEComparison getComparison(const PFFieldValueCondition& condition)
{
    using enum QEComparison;
    // Rows are indexed by the value of Test and columns by isPositive(), with the negated form
    // first. The order of the rows must therefore follow that enumeration.
    static constexpr QEComparison byTest[][2] = {
        {notEqual, equal}, {notLike, like}, {notStartsWith, startsWith}, {isNotNull, isNull}};
    return byTest[static_cast<std::size_t>(condition.getTest())][condition.isPositive()];
}

// The condition is taken by value because makeHalfOpen() changes it, while the tree is only read.
static KTResult<QERef<QESelection>> convert(PFFieldValueCondition condition, const DBDatabaseDefinition& database)
{
    const QERef<QEField> field = TRY(database.getEngineField(condition.getField()));
    if (isConvertedMoment(condition.getField(), database))
        condition.makeHalfOpen();

    const std::span<const PFValueRange> ranges = condition.getRanges();
    // A single range with one open end becomes a plain order comparison. Whatever else there is
    // goes into one operand for the comparison of getComparison().
    if (ranges.size() == 1 && ranges[0].low.has_value() != ranges[0].high.has_value()) {
        const plat::Variant end = TRY(toVariant(ranges[0].low ? ranges[0].low : ranges[0].high, database));
        return plat::makeObject<QESelection>(field, getOrderComparison(ranges[0], condition.isPositive()), end);
    }
    std::vector<plat::Variant> values;
    for (const PFValueRange& range : ranges) {
        const auto& [low, high] = range;
        plat::Variant value = TRY(toVariant(low, database));
        // For a single value the low bound alone says everything, so no range object is made.
        if (!condition.isSingleValue(range)) {
            value = QEVariantOf(*plat::makeObject<QERange>(
                value, low && low->isInclusive, TRY(toVariant(high, database)), high && high->isInclusive));
        }
        values.push_back(std::move(value));
    }
    // A null test has no ranges and gets an empty operand. For "1, or 5 to 9" the operand is an
    // array of the value 1 and a range object, compared once with equal or notEqual.
    plat::Variant operand = values.empty() ? plat::Variant()
        : values.size() == 1               ? values[0]
                                           : plat::Variant(plat::SafeArray(std::move(values)));
    return plat::makeObject<QESelection>(field, getComparison(condition), std::move(operand));
}

static KTResult<QERef<QESelection>> convert(const PFSelectionNode& node, const DBDatabaseDefinition& database)
{
    if (node.condition)
        return convert(*node.condition, database);
    auto selection = plat::makeObject<QESelection>(
        node.kind == PFSelectionNode::Kind::all ? QESelection::Kind::all : QESelection::Kind::any);
    // Children are converted recursively, and the first one that fails abandons the whole
    // selection, so no partial one is returned.
    for (const PFSelectionNode& child : node.children)
        selection->add(TRY(convert(child, database)));
    return selection;
}

KTResult<QERef<QESelection>> makeQuerySelection(const PFSelectionTree& tree, const DBDatabaseDefinition& database)
{
    if (tree.isEmpty() || tree.isFalse())
        return QERef<QESelection>();
    return convert(tree.getRoot(), database);
}
