#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTString.h"

// How values of one type form groups, as formulas write it: "monthly". Reports keep the number. Types that aren't here
// have only groups of equal values.

// Returns an empty text where equal values form a group, and for numbers that the type doesn't have.
std::u16string_view getGroupConditionName(RDValueType, std::uint32_t condition);
// Ignores letter case. An empty name means the first condition.
std::optional<std::uint32_t> findGroupCondition(RDValueType, const KTString& name);
bool hasGroupCondition(RDValueType, std::uint32_t condition);
