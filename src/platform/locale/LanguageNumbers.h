#pragma once

#include <cstdint>
#include <span>

namespace plat {

struct LanguageNumber {
    std::uint16_t number;
    const char* name; // a language tag, but for "es-ES-tradnl", the Spanish of the older order of letters
};

// All languages that have a number, by rising number.
std::span<const LanguageNumber> getLanguageNumbers();

} // namespace plat
