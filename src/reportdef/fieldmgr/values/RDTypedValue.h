#pragma once

#include "formulas/base/FLField.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/objects/KTRef.h"

class KTArchive;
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

// A value is stored as its length and its bytes. A length that doesn't fit the type is an error. Nothing is stored for
// memos and pictures. In old records the length has 16 bits.
KTCode storeValueOfType(KTRecordArchive&, RDValueType, std::span<const std::byte>);
KTResult<RDValueBytes> loadValueOfType(KTRecordArchive&, RDValueType, bool hasShortLength = false);
KTResult<RDValueBytes> loadValueOfType(KTArchive&, RDValueType);

// Returns a value of any numeric type in hundredths, and 0 for other types.
double valueToDouble(RDValueType, const void* value);

// A value on the stack of the caller that evaluates a formula, for DefaultAttribute and the like. It isn't counted.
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

// A value that is destroyed with its last reference.
class DSCachedDataValue final : public KTCounted<DSCachedDataValue, FLDataValue> {
public:
    DSCachedDataValue(FLField& field, RDValueBytes value)
        : m_field(field)
        , m_value(std::move(value))
    {
    }

    KTCode getValueBuffer(const void*& buffer) override
    {
        buffer = m_value.empty() ? nullptr : m_value.data();
        return success;
    }
    FLField* getFieldDefinition() const override { return &m_field; }

private:
    FLField& m_field;
    RDValueBytes m_value;
};
