#pragma once

#include "automation/base/VCOMFront.h"
#include "interfaces/Enumerations.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"

// The engine numbers the conditions of a group separately for each type of field; hosts have one enumeration for all.
std::optional<VXGroupCondition> groupConditionFromCode(RDValueType, std::uint32_t code);
KTResult<std::uint32_t> groupConditionToCode(RDValueType, VXGroupCondition); // memos and pictures have none

// Hosts see named groups as an array of 2 by n texts: the name and the condition of each.
Variant namedGroupsToVariant(std::span<const RDValueRange>);
// Skips the groups in which the required text is empty.
KTResult<std::vector<RDValueRange>> namedGroupsFromVariant(
    const Variant&, KTString RDValueRange::*required = &RDValueRange::condition);
