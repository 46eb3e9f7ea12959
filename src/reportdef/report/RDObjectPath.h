#pragma once

#include <array>
#include <cstdint>

// The place of an object in its report.
struct RDObjectPath {
    static constexpr std::uint16_t none = 0xFFFF;

    std::uint16_t section = none; // in report order
    std::uint16_t object = none; // in the section
    std::array<std::uint16_t, 4> inner {
        none, none, none, none}; // of objects inside a grid; the grid knows what they say
    std::uint16_t flag = 0;
    bool operator==(const RDObjectPath&) const = default;

    bool isInner() const
    {
        return inner[0] != none || inner[1] != none || inner[2] != none || inner[3] != none || flag;
    }
};
