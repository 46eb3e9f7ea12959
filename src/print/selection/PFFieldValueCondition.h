#pragma once

#include "formulas/base/FLFormulaValue.h"
#include "ktlib/base/KTText.h"
#include "reportdef/Forward.h"

// One end of a range: a constant, or another field of the same record.
struct FieldValue {
    FLFormulaValue constant;
    RDFieldDefinition* field = nullptr; // in place of the constant
    bool isInclusive = true;
};

// A single value is the range from itself to itself.
struct PFValueRange {
    std::optional<FieldValue> low; // none: unbounded
    std::optional<FieldValue> high;

    static PFValueRange of(const FieldValue& value) { return {value, value}; }
};

// A condition on one field, the leaf of a selection tree. Values compare as they do in formulas.
class PFFieldValueCondition {
public:
    enum class Test : std::uint8_t {
        inRanges,
        like, // one of the patterns, which are single values
        startsWith, // likewise
        isNull,
    };

    PFFieldValueCondition(RDFieldDefinition&, Test, std::vector<PFValueRange> = {}, KTCase = KTCase::exact);

    RDFieldDefinition& getField() const { return *m_field; }
    Test getTest() const { return m_test; }
    std::span<const PFValueRange> getRanges() const { return m_ranges; }
    bool isPositive() const { return m_isPositive; } // false: the test must fail
    void negate() { m_isPositive = !m_isPositive; }

    bool isValueComparison() const { return m_test == Test::inRanges; }
    bool hasFieldReference() const;
    bool isSingleValue(const PFValueRange&) const;
    bool acceptsAnyValue() const;
    bool mayAccept(const FLFormulaValue&) const; // true as well when it depends on another field

    // These combine another condition into this one. They return false, and change nothing, when the result has no
    // exact form as one condition.
    bool andWith(PFFieldValueCondition& other);
    bool orWith(PFFieldValueCondition& other);

    // Removes the bounds that the field's type can't hold, which lets more records through.
    enum class Fit { exact, weaker, none };
    Fit fitToField();
    void swapReversedRanges();
    void mergeOverlappingRanges(); // and sorts them; ranges that only touch stay apart
    // Makes ranges of dates, times and date-times half-open, for columns that are more exact than the field.
    void makeHalfOpen();

    KTString dump() const; // {T.x} in [1, 5) (7, ...)

private:
    int compare(const FieldValue&, const FieldValue&) const;
    bool startsBefore(const PFValueRange&, const PFValueRange&) const;
    bool endsBefore(const PFValueRange&, const PFValueRange&) const;
    std::optional<PFValueRange> intersect(const PFValueRange&, const PFValueRange&) const;
    std::vector<PFValueRange> getAcceptedRanges() const;
    bool canCombineWith(const PFFieldValueCondition&) const;
    void append(PFFieldValueCondition& other);

    RDFieldDefinition* m_field;
    Test m_test;
    bool m_isPositive = true;
    KTCase m_letterCase;
    std::vector<PFValueRange> m_ranges;
};

// Returns a value in the layout of a field's type as formulas see it. Its kind is none for empty bytes and for types
// that formulas don't compare.
FLFormulaValue toFormulaValue(RDValueType, std::span<const std::byte>);
