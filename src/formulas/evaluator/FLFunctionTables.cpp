/*
 * Gathers the function tables of all rooms into one vector indexed by function id, so that finding
 * a handler takes one access. Ids without a row keep a handler that raises an error.
 */
#include "formulas/base/FLFunctionTables.h"

#include "messages/formulas.h"

static bool refuse(FLFormulaEvaluator& evaluator, FLFunctionCall&)
{
    return evaluator.raiseError(codes::errorInFormulaCode);
}

FLFunctionHandler getFunctionHandler(FLFunctionId id)
{
    // Built at the first call. CountHierarchicalChildren has to stay the highest id, as the rows
    // are written without a range check.
    static const std::vector<FLFunctionHandler> handlers = [] {
        std::vector<FLFunctionHandler> all(
            static_cast<std::size_t>(FLFunctionId::CountHierarchicalChildren) + 1, refuse);
        for (auto getTable : {getReportFunctions, getMathFunctions, getArrayFunctions, getStringFunctions,
                 getConversionFunctions, getDateFunctions, getFinancialFunctions, getBondFunctions, getTextFunctions}) {
            for (const FLFunctionRow& row : getTable())
                all[static_cast<std::size_t>(row.id)] = row.handler;
        }
        return all;
    }();
    auto index = static_cast<std::size_t>(id);
    return index < handlers.size() ? handlers[index] : refuse;
}
