/*
 * Compiles and evaluates formulas that call user functions of an invented library. The table of
 * functions is the only data; four free functions answer from it through the pointers of a
 * UdfHost, and TableWithLibrary gives GroupedTable a manager built on that host. One test compares
 * error texts, the other reads what a compiled formula recorded about its calls. Functions are
 * known by their index in the table, so the order of its rows matters.
 */
#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "formulas/checker/GroupedTable.h"
#include "formulas/userfunctions/UdfHost.h"

// Functions of a library that only says what it has. The host responds as each name asks for.
namespace {

// Add new rows at the end: findMatch singles out index 5, and the dependency test expects indexes
// 0 to 3. Rows that leave out parameterCount are called without arguments.
constexpr UdfFunctionInfo functions[] = {
    {.name = "Half", .returnType = 2, .parameterCount = 1, .parameterTypes = {1}},
    {.name = "Amount", .returnType = 5, .parameterCount = 2, .parameterTypes = {3, 14}},
    {.name = "Printed", .returnType = 2, .isPrintTime = 1},
    {.name = "Counter", .returnType = 2, .keepsState = 1, .libraryFile = "lib.dll"},
    {.name = "Reading", .returnType = 1, .isForbiddenAtPrintTime = 1},
    {.name = "Twofold", .returnType = 2, .parameterCount = 0},
};

std::uint16_t countFunctions() { return static_cast<std::uint16_t>(std::size(functions)); }

// An index of 6 or more gives null instead of a read past the array.
const UdfFunctionInfo* getFunction(std::uint16_t index)
{
    return index < countFunctions() ? &functions[index] : nullptr;
}

// The output parameter is also the loop counter. On success it holds the row found, ignoring case;
// on failure it is left at the number of functions, which is no valid row.
std::uint16_t lookUp(const char16_t* name, std::uint16_t* index)
{
    for (*index = 0; *index < countFunctions(); ++*index) {
        if (KTString(name).equalsNoCase(KTString::fromUtf8(functions[*index].name)))
            return 1;
    }
    return 0;
}

// Expects *index to be a valid row, and sets *match before any check, so it is filled on failure
// too. The result is 0 for a match, 2 for too many arguments, 3 for too few, 4 for a wrong type
// and 6 for an ambiguous call. Half(1, 2) has 2 arguments against 1 parameter and returns 2.
std::int32_t findMatch(
    std::uint16_t* index, std::uint16_t argumentCount, const UdfType* types, const UdfFunctionInfo** match)
{
    *match = &functions[*index];
    // Twofold is reported as ambiguous whatever its arguments, because this comes before they are
    // counted.
    if (*index == 5)
        return 6;
    if (argumentCount != (*match)->parameterCount)
        return argumentCount > (*match)->parameterCount ? 2 : 3;
    for (std::uint16_t i = 0; i < argumentCount; ++i) {
        auto wanted = static_cast<UdfType>((*match)->parameterTypes[i]);
        // A number is accepted where any currency is wanted. On a mismatch *index changes its
        // meaning from the function to the argument: Amount(1, "a") leaves 1 there, and the error
        // points at "a".
        if (types[i] != wanted && !(wanted == UdfType::anyCurrency && types[i] == UdfType::number)) {
            *index = i;
            return 4;
        }
    }
    return 0;
}

// Starts from the built-in host so that the entries not replaced here keep their working
// functions.
UdfHost makeHost()
{
    UdfHost host = getBuiltInUdfHost();
    host.UdfHostGetNUserFunctions = countFunctions;
    host.UdfHostGetFunctionInfo = getFunction;
    host.UdfHostLookUpUF = lookUp;
    host.UdfHostFindFunctionMatch = findMatch;
    return host;
}

class TableWithLibrary : public GroupedTable {
public:
    TableWithLibrary() { std::ignore = m_functions.initialize(false); }
    FLUserFunctionManager* getSharedUserFunctionManager() override { return &m_functions; }

private:
    // Must stay declared before m_functions, whose initializer uses it, since members are
    // constructed in the order of their declaration.
    UdfHost m_host = makeHost();
    FLUserFunctionManager m_functions {m_host};
};

} // namespace

TEST(UserFunctionCalls, findsTheFunctionForTheArguments)
{
    const struct {
        const char* formula;
        const char* result;
    } cases[] = {
        {"Half(true)", "error: A number is required here. <true>"},
        {"Half()", "error: Not enough arguments have been given to this function. <Half()>"},
        {"Half(1, 2)", "error: Too many arguments have been given to this function. <2>"},
        {"Amount(1, \"a\")", "error: A string is required here. <\"a\">"},
        {"Twofold()", "error: More than one function with this name and argument types was found. <Twofold()>"},
        {"WhilePrintingRecords; Reading()", "error: This function cannot be used in a print-time formula. <Reading()>"},
        {"Reading() & PageNumber", "error: This function cannot be used in a print-time formula. <Reading()>"},
        {"WhileReadingRecords; Printed()",
            "error: This function cannot be used because it must be evaluated later. <Printed()>"},
    };
    TableWithLibrary table;
    for (const auto& [formula, result] : cases)
        EXPECT_EQ(table.evaluate(formula), result) << formula;
}

TEST(UserFunctionCalls, whatTheFormulaDependsOn)
{
    TableWithLibrary table;
    // Half is called twice but its index is expected once. No variable is declared here; the use
    // of non-local variables comes from Counter, which keeps state.
    FLTableFormula formula(u"Amount(Half(1), \"a\" to \"b\") + Half(2) + Printed() + Counter()");
    ASSERT_TRUE(table.compile(formula).succeeded());
    const FLCompiledFormula& compiled = *formula.getCompiled();
    EXPECT_EQ(compiled.valueType, RDValueType::currency);
    EXPECT_EQ(compiled.userFunctions, (std::vector<std::uint16_t> {0, 1, 2, 3}));
    EXPECT_TRUE(compiled.has(FLDependency::printTime));
    EXPECT_TRUE(compiled.usesNonLocalVariables);

    // A custom function passes this property on: Next() + 1 doesn't name Counter itself, yet it is
    // marked as well.
    table.addFormula("Next", "function () Counter()", FLSyntax::vortane, FLFormulaKind::customFunction);
    FLTableFormula throughFunction(u"Next() + 1");
    ASSERT_TRUE(table.compile(throughFunction).succeeded());
    EXPECT_TRUE(throughFunction.getCompiled()->usesNonLocalVariables);
}
