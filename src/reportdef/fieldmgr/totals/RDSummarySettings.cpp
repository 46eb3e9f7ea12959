/*
 * Tells whether two settings mean the same summary, comparing the whole of a percentage by the
 * group that findWhole resolves, so that a pointer and a level leading to the same group count as
 * equal.
 */
#include "reportdef/fieldmgr/totals/RDSummarySettings.h"

#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"

#include <tuple>

bool RDSummarySettings::isSameAs(const RDSummarySettings& other) const
{
    auto values = [](const RDSummarySettings& one) {
        const bool isPercentage = one.isPercentage || one.crossTabAxis != 0;
        const RDAreaPair* whole = isPercentage ? one.findWhole() : nullptr;
        return std::make_tuple(one.group, one.crossTab, one.field, one.operation, one.secondField, one.parameter,
            one.isPercentage, one.crossTabAxis, one.hierarchicalType, whole,
            isPercentage && !whole ? one.percentageLevel : 0);
    };
    return values(*this) == values(other);
}

RDAreaPair* RDSummarySettings::findWhole() const
{
    if (!group)
        return nullptr;
    const RDReportDefinition& report = group->getReport();
    if (whole && report.getAreaPairIndex(*whole))
        return whole;
    // Levels count from 1 but pairs from 0: level 2 asks for pair 1, and level 0 gives null.
    const std::size_t level = whole ? whole->getGroupIndex() : percentageLevel;
    return level > 0 ? report.getGroupAreaPair(level - 1) : nullptr;
}
