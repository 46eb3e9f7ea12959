#include "formulas/base/FLFunctionNames.h"
#include "formulas/base/FLFunctionTables.h"

// All functions that are still calls when a formula runs. The compiler turns the others into constants, fields and
// instructions.
TEST(FunctionTable, everyFunctionHasAHandler)
{
    using enum FLFunctionId;
    const std::pair<FLFunctionId, FLFunctionId> calls[] = {
        {InRepeatedGroupHeader, Sgn},
        {Sin, Switch},
        {Round, DistinctCount},
        {CDate, Timer},
        {Hour, LastYearYTD},
        {Color, Color},
        {DefaultAttribute, GridRowColumnValue},
        {HierarchyLevel, HierarchyLevel},
        {CountHierarchicalChildren, CountHierarchicalChildren},
    };
    FLFunctionHandler refuse = getFunctionHandler(BeforeReadingRecords);
    std::string missing;
    for (const auto& [first, last] : calls) {
        for (auto id = first; id <= last; id = static_cast<FLFunctionId>(static_cast<int>(id) + 1)) {
            if (getFunctionHandler(id) == refuse)
                missing += KTString(functionNameOf(id)).toUtf8() + " ";
        }
    }
    EXPECT_EQ(missing, "");
}
