#pragma once

#include "print/selection/PFFieldValueCondition.h"

// What is known about a value of a selection formula without running it.
struct PFSelectionTerm {
    enum class Kind : std::uint8_t {
        unknown,
        value, // a constant or a field
        range,
        list, // of values or ranges
        leadingSubstring, // of the field in `value`
        startOfDay, // of the date field in `value`, as a date-time
        wholeDay, // likewise, as the range of its date-times
        condition,
        leadingSubstringCondition, // the condition's field stands for a leading substring of it
        all, // of its children
        any,
    };

    Kind kind = Kind::unknown;
    FieldValue value = {};
    std::vector<PFValueRange> ranges = {}; // one for a range, and one for each entry of a list
    std::optional<PFFieldValueCondition> condition = {};
    std::vector<PFSelectionTerm> children = {};

    static PFSelectionTerm ofConstant(FLFormulaValue); // a range becomes a range, a value without a kind unknown
    static PFSelectionTerm ofField(RDFieldDefinition& field) { return {Kind::value, {{}, &field}}; }
    static PFSelectionTerm ofCondition(PFFieldValueCondition test)
    {
        return {Kind::condition, {}, {}, std::move(test)};
    }
    // `flags` are those of rangeFlags. An end that they call missing is ignored.
    static PFSelectionTerm ofRange(const PFSelectionTerm& low, const PFSelectionTerm& high, std::uint8_t flags);
    static PFSelectionTerm ofList(std::vector<PFSelectionTerm> entries); // lists among them are concatenated
    static PFSelectionTerm ofLeadingSubstring(const PFSelectionTerm& text, const PFSelectionTerm& positions);
    static PFSelectionTerm ofDay(const PFSelectionTerm& date, Kind); // startOfDay or wholeDay
    static PFSelectionTerm ofComparison(PFSelectionTerm&& left, FLCompareOp, PFSelectionTerm&& right, KTCase);
    // Returns the term for "if test then first else second", which is how AND and OR are compiled.
    static PFSelectionTerm ofChoice(PFSelectionTerm test, PFSelectionTerm first, PFSelectionTerm second);

    RDFieldDefinition* getField() const { return kind == Kind::value ? value.field : nullptr; }
    std::optional<bool> getBoolean() const; // of a constant
    bool isConstant() const; // a value, range or list without fields
    void makeCondition(); // a Boolean field becomes the condition that it is true
    void negate();
};
