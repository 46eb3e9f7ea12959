#pragma once

#include "platform/files/Text.h"

namespace plat {

// For unordered maps by names that differ only in letter case. Entries are found without making a key.
struct HashIgnoringCase {
    using is_transparent = void;
    std::size_t operator()(std::u16string_view name) const
    {
        std::size_t hash = 0;
        for (const char16_t unit : name)
            hash = hash * 31 + toUpper(unit);
        return hash;
    }
};
struct EqualIgnoringCase {
    using is_transparent = void;
    bool operator()(std::u16string_view a, std::u16string_view b) const { return equalsIgnoreCase(a, b); }
};

} // namespace plat
