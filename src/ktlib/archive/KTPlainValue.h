#pragma once

#include "ktlib/base/Geometry.h"

#include <concepts>

// The types that archives store with their bytes in memory. A bool is the exception: it takes 16 bits.
template <typename T>
concept KTPlainValue = std::same_as<T, std::int8_t> || std::same_as<T, std::uint8_t> || std::same_as<T,
    std::int16_t> || std::same_as<T, std::uint16_t> || std::same_as<T, std::int32_t> || std::same_as<T,
    std::uint32_t> || std::same_as<T, double> || std::same_as<T, bool> || std::same_as<T, TwipPoint> || std::same_as<T,
    TwipSize> || std::same_as<T, TwipRect>;
