#pragma once

#include "formulas/base/FLFormulaValue.h"

#include <vector>

// A constant list of texts, such as ["DE", "FR", "IT"], to look for one in it without comparing text by text. It knows
// plain ASCII only.
class FLTextSet {
public:
    // Returns nullopt if the value isn't a list of plain texts.
    static std::optional<FLTextSet> create(const FLFormulaValue& array);

    // Returns nullopt if a full comparison is needed.
    std::optional<bool> contains(std::u16string_view, bool caseSensitive) const;

private:
    std::vector<std::uint64_t> m_keys;
};
