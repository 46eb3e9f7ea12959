#pragma once

#include "automation/base/VCOMValues.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

// Which of a host's values a parameter accepts.

// Returns the value in the layout of the type, or no bytes for a missing one. The Variant must have a type that suits:
// nothing is converted, so a text is never a number and a time is never a date.
KTResult<RDValueBytes> toParameterValue(RDValueType, const Variant&);

// The limits of a parameter on one scale: numbers as they are, texts by length, dates and times in seconds.
class ParameterLimits {
public:
    explicit ParameterLimits(const RDPromptingVarFieldDefinition&);

    bool contains(std::span<const std::byte> value) const;
    // These pass everything while the parameter's range limit is off.
    KTCode checkValue(std::span<const std::byte>) const;
    KTCode checkRange(std::span<const std::byte> start, std::span<const std::byte> end) const;

    enum class Side : bool { lower, upper };
    KTCode checkNewLimit(Side, const Variant&) const;

private:
    RDValueType m_type;
    bool m_isEnabled;
    double m_lower = -std::numeric_limits<double>::infinity();
    double m_upper = std::numeric_limits<double>::infinity();
};
