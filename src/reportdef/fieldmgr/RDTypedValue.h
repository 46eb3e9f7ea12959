#pragma once

#include "formulas/base/FLField.h"
#include "ktlib/base/KTResult.h"

#include <cassert>
#include <cstring>
#include <span>
#include <vector>

class KTRecordArchive;

// A value in the layout of its type: hundredths as double, flags in 16 bits, dates and times in 32, texts in UTF-16
// with a terminating 0. Empty: no value.
using RDValueBytes = std::vector<std::byte>;

template <typename T>
RDValueBytes toValueBytes(const T& value)
{
    static_assert(std::is_trivially_copyable_v<T>);
    auto* bytes = reinterpret_cast<const std::byte*>(&value);
    return {bytes, bytes + sizeof value};
}
template <typename T>
T readValue(std::span<const std::byte> bytes)
{
    static_assert(std::is_trivially_copyable_v<T>);
    assert(bytes.size() >= sizeof(T));
    T value;
    std::memcpy(&value, bytes.data(), sizeof value);
    return value;
}
RDValueBytes textToValueBytes(std::u16string_view);
KTString readText(std::span<const std::byte>); // up to the terminating 0

// Its length, then the value. A length that doesn't belong to the type is an error.
KTCode storeValueOfType(KTRecordArchive&, RDValueType, std::span<const std::byte>);
KTResult<RDValueBytes> loadValueOfType(KTRecordArchive&, RDValueType);

// Hundredths of a value of any numeric type; 0 for others.
double valueToDouble(RDValueType, const void* value);

// A value on the stack of whoever evaluates a formula, for DefaultAttribute and the like. It isn't counted.
class RDDefaultAttribute final : public FLDataValue {
public:
    explicit RDDefaultAttribute(FLField& field)
        : m_field(field)
    {
    }

    const void* bytes = nullptr; // in the layout of the field's type; null: none

    void addRef() override { }
    void release() override { }
    KTCode getValueBuffer(const void*& buffer) override
    {
        buffer = bytes;
        return success;
    }
    FLField* getFieldDefinition() const override { return &m_field; }

private:
    FLField& m_field;
};
