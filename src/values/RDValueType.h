#pragma once

// How the value of a field is represented. The numbers are stored in report files.
enum class RDValueType : std::int32_t {
    int8s = 0,
    int8u = 1,
    int16s = 2,
    int16u = 3,
    int32s = 4,
    int32u = 5,
    number = 6, // hundredths
    currency = 7, // hundredths
    boolean = 8,
    date = 9,
    time = 10,
    string = 11,
    transientMemo = 12,
    persistentMemo = 13,
    blob = 14,
    dateTime = 15,
    bitmap = 20,
    icon = 21,
    picture = 22,
    ole = 23,
    chart = 24,
    sameAsInput = 250,
    none = 255, // the result of a custom function
};

constexpr bool isNumericType(RDValueType type) { return type >= RDValueType::int8s && type <= RDValueType::currency; }
constexpr bool isIntegerType(RDValueType type) { return type >= RDValueType::int8s && type <= RDValueType::int32u; }
constexpr bool isDateOrTimeType(RDValueType type)
{
    return type == RDValueType::date || type == RDValueType::time || type == RDValueType::dateTime;
}
constexpr bool isMemoType(RDValueType type)
{
    return type == RDValueType::transientMemo || type == RDValueType::persistentMemo;
}
constexpr bool isTextType(RDValueType type) { return type == RDValueType::string || isMemoType(type); }
// Part of a number or a date would be read as another one.
constexpr bool mayBeCut(RDValueType type) { return !isNumericType(type) && !isDateOrTimeType(type); }
constexpr bool isBinaryType(RDValueType type)
{
    return type == RDValueType::blob || (type >= RDValueType::bitmap && type <= RDValueType::chart);
}
