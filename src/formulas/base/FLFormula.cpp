/*
 * Picks the latest evaluation time that any of a compiled formula's dependencies demands, with
 * constant as fallback.
 */
#include "formulas/base/FLFormula.h"

FLFieldTime FLCompiledFormula::getEvaluationTime() const
{
    if (has(FLDependency::summaries) || has(FLDependency::runningTotals) || has(FLDependency::printTime))
        return FLFieldTime::printTime;
    return has(FLDependency::recurring) ? FLFieldTime::recurring : FLFieldTime::constant;
}
