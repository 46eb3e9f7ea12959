#pragma once

#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFormulaValue.h"

// A field that is known by its values in the previous, the current and the next record.
class FLTableField final : public FLField {
public:
    // The type gives that of the values, and whether the field holds several or ranges.
    FLTableField(KTString name, FLType);

    // Pass nullopt for null. The value must have the field's type, but a number is accepted for a currency amount.
    void setValue(FLRecord, const std::optional<FLFormulaValue>&);
    // Sets the current value of a number field directly, for benchmarks.
    void setNumber(double hundredths);

    const void* getBytes(FLRecord) const; // of the first value; null: no value
    void listValues(FLRecord, FLFieldValues& out);

    KTString getFormulaForm() const override { return u"{" + name + u"}"; }
    FLFieldKind getFieldKind() const override { return kind; }
    RDValueType getValueType() const override { return valueType; }
    std::uint32_t getValueSize() const override { return valueSize; }
    FLFieldTime getEvaluationTime() const override { return time; }
    bool holdsRanges() const override { return m_holdsRanges; }
    bool holdsMultipleValues() const override { return m_holdsMultipleValues; }
    void addUse() override { ++uses; }
    void removeUse() override { --uses; }
    FLField* getSummarizedField() const override { return summarizedField; }
    int getSpecialVariableKind() const override { return specialVariableKind; }
    FLField* getConditionField() const override { return conditionField; }

    // Tests may change these freely.
    KTString name; // as written between braces
    FLFieldKind kind = FLFieldKind::database;
    RDValueType valueType;
    std::uint32_t valueSize = maxTextSize;
    FLFieldTime time = FLFieldTime::recurring;
    FLField* summarizedField = nullptr;
    int specialVariableKind = -1;
    FLField* conditionField = nullptr;
    int uses = 0;

    static constexpr std::uint32_t maxTextSize = 510;

private:
    // A value is owned by its field and therefore not reference-counted.
    struct Value final : FLDataValue {
        explicit Value(FLTableField& owner)
            : field(&owner)
        {
        }
        void set(const FLFormulaValue&);
        void setBytes(const void* source, std::size_t size);

        void addRef() override { }
        void release() override { }
        KTCode getValueBuffer(const void*& buffer) override;
        FLField* getFieldDefinition() const override { return field; }

        FLTableField* field;
        std::vector<std::byte> bytes;
    };
    struct Record {
        std::vector<Value> values; // of ranges both ends
        std::vector<std::uint8_t> rangeFlags;
    };

    void addValue(Record&, const FLFormulaValue&);

    bool m_holdsRanges;
    bool m_holdsMultipleValues;
    std::array<Record, 3> m_records; // by FLRecord
};
