#pragma once

#include "reportdef/Forward.h"
#include "values/PFPeriodValue.h"
#include "values/RDValueType.h"

// Names a value. Dates and times are named by their period, without the parts that are finer than it. Without a format
// the value has the default one of its type.
KTString makePeriodName(
    RDValueType, const void* value, std::uint32_t condition, PFPeriodEnd, const RDFieldFormatInstance* = nullptr);

// Returns the name of the group that has this value. Without options it is the plain value.
KTString makeGroupValueName(
    RDValueType, const void* value, const RDGroupOptions*, const RDFieldFormatInstance* = nullptr);
KTString getNameOfGroupCode(const RDGroupOptions&, std::int32_t groupCode); // of a range or of the others
