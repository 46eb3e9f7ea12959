/*
 * Holds a field's values for the previous, the current and the next record as raw bytes, in the
 * form in which a data value hands them out. setValue() replaces a record's values, while
 * listValues() and getBytes() give out pointers into them, which become invalid once that record
 * is set again. A null is a record without values.
 */
#include "formulas/console/FLTableField.h"

#include "formulas/base/FLTypes.h"
#include "values/FLNumbers.h"

static RDValueType valueTypeOf(FLType type)
{
    switch (baseTypeOf(type)) {
    case FLType::currency:
        return RDValueType::currency;
    case FLType::boolean:
        return RDValueType::boolean;
    case FLType::date:
        return RDValueType::date;
    case FLType::time:
        return RDValueType::time;
    case FLType::dateTime:
        return RDValueType::dateTime;
    case FLType::string:
        return RDValueType::string;
    default:
        return RDValueType::number;
    }
}

FLTableField::FLTableField(KTString fieldName, FLType type)
    : name(std::move(fieldName))
    , valueType(valueTypeOf(type))
    , m_holdsRanges(isRangeType(type))
    , m_holdsMultipleValues(isArrayType(type))
{
}

void FLTableField::setValue(FLRecord record, const std::optional<FLFormulaValue>& value)
{
    Record& held = m_records[static_cast<std::size_t>(record)];
    // Cleared first, so null ends here with no values and no range flags.
    held = {};
    if (!value)
        return;
    if (value->kind != FLValueKind::array) {
        addValue(held, *value);
        return;
    }
    for (const FLFormulaValue& element : value->elements())
        addValue(held, element);
}

void FLTableField::setNumber(double hundredths)
{
    std::vector<Value>& values = m_records[static_cast<std::size_t>(FLRecord::current)].values;
    // A current record that is null gets a value first; further values and flags stay as they are.
    if (values.empty())
        values.emplace_back(*this);
    values.front().setBytes(&hundredths, sizeof hundredths);
}

void FLTableField::addValue(Record& record, const FLFormulaValue& value)
{
    if (value.kind != FLValueKind::range) {
        record.values.emplace_back(*this).set(value);
        return;
    }
    // A range takes two values but one entry of flags, so in a record of ranges alone the ends of
    // range n are values 2n and 2n + 1, counted from 0.
    record.values.emplace_back(*this).set(value.low());
    record.values.emplace_back(*this).set(value.high());
    record.rangeFlags.push_back(value.parts->flags);
}

const void* FLTableField::getBytes(FLRecord record) const
{
    const std::vector<Value>& values = m_records[static_cast<std::size_t>(record)].values;
    return values.empty() ? nullptr : values.front().bytes.data();
}

void FLTableField::listValues(FLRecord record, FLFieldValues& out)
{
    Record& held = m_records[static_cast<std::size_t>(record)];
    out.values.clear();
    for (Value& value : held.values)
        out.values.emplace_back(&value);
    out.flags = held.rangeFlags;
}

void FLTableField::Value::setBytes(const void* source, std::size_t size)
{
    bytes.resize(size);
    std::memcpy(bytes.data(), source, size);
}

void FLTableField::Value::set(const FLFormulaValue& value)
{
    switch (value.kind) {
    case FLValueKind::integer: {
        // Integers are stored as hundredths: 5 becomes 500.
        double hundredths = flTimes100(value.integer);
        return setBytes(&hundredths, sizeof hundredths);
    }
    case FLValueKind::boolean: {
        // Booleans take two bytes, whatever the size of bool.
        std::int16_t flag = value.boolean;
        return setBytes(&flag, sizeof flag);
    }
    case FLValueKind::date:
        return setBytes(&value.date, sizeof value.date);
    case FLValueKind::time:
        return setBytes(&value.time, sizeof value.time);
    case FLValueKind::dateTime: {
        // Date first, then time, 4 bytes each.
        std::int32_t both[] = {value.date, value.time};
        return setBytes(both, sizeof both);
    }
    case FLValueKind::string:
        // The terminating 0 is included: "ab" takes 6 bytes.
        return setBytes(value.text.c_str(), (value.text.view().size() + 1) * sizeof(char16_t));
    default:
        // Other kinds are copied as they are, without the factor of 100.
        return setBytes(&value.number, sizeof value.number);
    }
}

KTCode FLTableField::Value::getValueBuffer(const void*& buffer)
{
    buffer = bytes.data();
    return success;
}
