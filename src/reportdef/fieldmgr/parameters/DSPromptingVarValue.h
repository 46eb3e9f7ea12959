#pragma once

#include "formulas/base/FLFormulaInterface.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

// The current value of one parameter field: discrete values or, in range mode, ranges. It loses its field and its
// values when the field is removed, or when its type or its range mode changes.
//
// Values are bytes in the layout of the parameter's type. Empty bytes mean "no value".
class DSPromptingVarValue final : public KTObject {
public:
    using Bytes = std::span<const std::byte>;
    struct Range {
        Bytes start;
        Bytes end;
        std::uint8_t bounds = rangeFlags::bothIncluded; // the same bits as VXRangeInfo
    };
    // Whether a value must have been given, or only fit its parameter.
    enum class Strictness : bool { lenient, strict };

    explicit DSPromptingVarValue(RDPromptingVarFieldDefinition* = nullptr);
    DSPromptingVarValue(const DSPromptingVarValue&);
    DSPromptingVarValue& operator=(const DSPromptingVarValue&);
    ~DSPromptingVarValue() override;

    RDPromptingVarFieldDefinition* getPromptingVarField() const;
    void setPromptingVarField(RDPromptingVarFieldDefinition*); // takes over the field's range mode
    bool matches(std::uint16_t parameterId) const;
    bool lostUnusedField() const { return m_lostUnusedField; } // so the loss affects no results
    bool isRangeMode() const { return m_isRangeMode; }

    // --- Reading. Indexes past the end return empty bytes.
    bool hasValue() const { return m_hasValue; } // something was given, if only the null value
    bool holdsNullValue() const;
    std::size_t getNValues() const { return m_isRangeMode ? 0 : m_values.size(); }
    Bytes getValue(std::size_t index) const { return index < getNValues() ? Bytes(m_values[index]) : Bytes(); }
    std::size_t getNRanges() const { return m_bounds.size(); }
    Range getRange(std::size_t index) const;
    bool contains(const Range&) const; // a discrete value counts as the range from itself to itself
    // Returns the values as formulas take them; for ranges, start and end in turn. The objects are cached.
    const FLFieldValues& getFieldValues() const;

    // --- Changing. A parameter that doesn't take multiple values keeps only the last one.
    void addValue(Bytes); // in range mode, the range from the value to itself
    KTCode addRange(Bytes start, Bytes end, std::uint8_t bounds); // notSupported outside range mode
    void setValue(Bytes); // empty bytes set the null value
    void clearValues();
    void copyValuesFrom(const DSPromptingVarValue&); // keeps its own field
    // Takes those of a parameter to which this one is linked. Returns false, and has none, if they are of another kind.
    bool takeLinkedValues(const DSPromptingVarValue&);
    void keepLastValue(); // what remains when the parameter no longer takes multiple values
    // A default value that was taken because nobody was asked serves one job. Any other value takes its place.
    void answerByDefault(const DSPromptingVarValue&);
    bool isAnsweredByDefault() const { return m_isAnsweredByDefault; }
    // What the user chose in the levels of a list of values, as a stored PromptSelection. clearValues() drops it.
    const std::vector<std::byte>& getSelectedObjects() const { return m_promptEngineValues; }
    void setSelectedObjects(std::vector<std::byte> stored) { m_promptEngineValues = std::move(stored); }

    bool isComplete(Strictness) const;
    bool hasSameValues(const DSPromptingVarValue&) const;
    std::size_t getHash() const; // equal for values that are the same

    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&); // finds the field in the archive's document
    // These load in two steps, for records that come before the report's fields.
    KTCode loadDeferred(KTRecordArchive&);
    KTCode resolvePendingValues(const RDFieldManager&);

    void dependeeChanged(KTObject& sender, const KTChange&) override;

private:
    KTCode loadValues(KTRecordArchive&);
    void makeRoomForValue();

    RDFieldHold<> m_field {*this};
    std::vector<RDValueBytes> m_values; // in range mode, start and end of each range in turn
    std::vector<std::uint8_t> m_bounds; // one for each range
    bool m_isRangeMode = false;
    bool m_hasValue = false;
    bool m_isAnsweredByDefault = false;
    bool m_lostUnusedField = false;
    std::vector<std::byte> m_promptEngineValues; // the prompting component's stored collection, kept as it is
    mutable FLFieldValues m_fieldValues;
    mutable std::unordered_multimap<std::size_t, std::size_t> m_indexesByHash; // contains() extends it on demand

    // Between loadDeferred and resolvePendingValues.
    std::uint32_t m_pendingId = 0;
    RDValueType m_pendingType = RDValueType::string;
};
