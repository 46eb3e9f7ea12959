#pragma once

#include "formulas/base/FLFormulaValue.h"

// These find a value in a constant list, such as ["DE", "FR", "IT"], without comparing it with one after the other.
// They equal what compareValues says of the list, which must outlive them.

// Knows plain ASCII only.
class FLTextSet {
public:
    // Returns nullopt if the value isn't a list of plain texts.
    static std::optional<FLTextSet> create(const FLFormulaValue& array);

    // Returns nullopt if a full comparison is needed.
    std::optional<bool> contains(std::u16string_view, bool caseSensitive) const;

private:
    std::vector<std::uint64_t> m_keys; // sorted
    std::vector<const KTString*> m_texts; // in the order of their keys
};

class FLNumberSet {
public:
    // Returns nullopt if the value isn't a list of numbers.
    static std::optional<FLNumberSet> create(const FLFormulaValue& array);

    bool contains(double hundredths) const;

private:
    std::vector<double> m_numbers; // sorted
};
