#include "formulas/base/FLTypes.h"

namespace {

struct Row {
    FLType base;
    FLType range;
    FLType array;
    FLType element;
};

// One row for each type, by its number.
constexpr std::array<Row, 30> rows = [] {
    using enum FLType;
    std::array<Row, 30> table {};
    for (std::size_t i = 0; i < table.size(); ++i)
        table[i] = {static_cast<FLType>(i), none, none, none};

    struct Family {
        FLType scalar, range, array, rangeArray;
    };
    constexpr Family families[] = {
        {number, numberRange, numberArray, numberRangeArray},
        {currency, currencyRange, currencyArray, currencyRangeArray},
        {boolean, none, booleanArray, none},
        {date, dateRange, dateArray, dateRangeArray},
        {time, timeRange, timeArray, timeRangeArray},
        {dateTime, dateTimeRange, dateTimeArray, dateTimeRangeArray},
        {string, stringRange, stringArray, stringRangeArray},
    };
    for (const Family& f : families) {
        table[static_cast<std::size_t>(f.scalar)] = {f.scalar, f.range, f.array, none};
        table[static_cast<std::size_t>(f.array)] = {f.scalar, f.rangeArray, f.array, f.scalar};
        if (f.range == none)
            continue;
        table[static_cast<std::size_t>(f.range)] = {f.scalar, f.range, f.rangeArray, none};
        table[static_cast<std::size_t>(f.rangeArray)] = {f.scalar, f.rangeArray, f.rangeArray, f.range};
    }
    table[static_cast<std::size_t>(unassigned)].array = unassignedArray;
    table[static_cast<std::size_t>(unassignedArray)].array = unassignedArray;
    return table;
}();

const Row& rowOf(FLType type)
{
    auto index = static_cast<std::size_t>(type);
    return rows[index < rows.size() ? index : 0];
}

} // namespace

bool isScalarType(FLType type) { return type >= FLType::number && type <= FLType::string; }

bool isRangeType(FLType type)
{
    return (type >= FLType::numberRange && type <= FLType::stringRange) || isRangeArrayType(type);
}

bool isArrayType(FLType type) { return type >= FLType::numberArray && type <= FLType::stringRangeArray; }

bool isRangeArrayType(FLType type) { return type >= FLType::numberRangeArray && type <= FLType::stringRangeArray; }

bool isUnassigned(FLType type) { return type == FLType::unassigned || type == FLType::unassignedArray; }

bool isNumericType(FLType type)
{
    const FLType base = baseTypeOf(type);
    return base == FLType::number || base == FLType::currency;
}

bool isDateType(FLType type)
{
    const FLType base = baseTypeOf(type);
    return base == FLType::date || base == FLType::dateTime;
}

bool areAlike(FLType a, FLType b)
{
    return baseTypeOf(a) == baseTypeOf(b) || (isNumericType(a) && isNumericType(b)) || (isDateType(a) && isDateType(b));
}

FLType rangeTypeOf(FLType type) { return rowOf(type).range; }

FLType arrayTypeOf(FLType type) { return rowOf(type).array; }

FLType elementTypeOf(FLType type) { return rowOf(type).element; }

FLType baseTypeOf(FLType type) { return rowOf(type).base; }
