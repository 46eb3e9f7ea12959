#include "reportdef/fieldmgr/totals/RDSummarySettings.h"

#include <tuple>

bool RDSummarySettings::isSameAs(const RDSummarySettings& other) const
{
    auto values = [](const RDSummarySettings& one) {
        const bool isPercentage = one.isPercentage || one.crossTabAxis != 0;
        return std::make_tuple(one.group, one.crossTab, one.field, one.operation, one.secondField, one.parameter,
            one.isPercentage, one.crossTabAxis, one.hierarchicalType, isPercentage ? one.percentageLevel : 0);
    };
    return values(*this) == values(other);
}
