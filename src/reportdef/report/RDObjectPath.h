#pragma once

// The position of an object in its report, as indexes.
struct RDObjectPath {
    static constexpr std::uint16_t none = 0xFFFF;

    std::uint16_t section = none; // in report order
    std::uint16_t object = none; // in the section
    // For objects inside a grid, which defines their meaning.
    std::array<std::uint16_t, 4> inner {none, none, none, none};
    bool isOfLabels = false; // of an OLAP grid: the labels object or a label in it
    bool operator==(const RDObjectPath&) const = default;

    bool isInner() const
    {
        return inner[0] != none || inner[1] != none || inner[2] != none || inner[3] != none || isOfLabels;
    }
};
