#pragma once

#include "values/RDValueType.h"

// What decides about the default format of a field. Integers of all sizes are alike, and so are all texts.
struct RDFormatBasis {
    enum class Unit : std::uint8_t {
        ofField, // or none
        count, // of records or values
        percentage, // numbers with a percent sign
    };

    RDFormatBasis(RDValueType, Unit = Unit::ofField);
    bool operator==(const RDFormatBasis&) const = default;

    RDValueType type;
    Unit unit;
};
