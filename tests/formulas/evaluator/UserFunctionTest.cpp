// Functions of a host that tells what it was given, and gives what a test puts there.
#include "formulas/base/FLFormulaEvaluator.h"
#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLNode.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "formulas/code/FLFormulaSimplifier.h"
#include "formulas/evaluator/CodeBuilder.h"
#include "formulas/userfunctions/UdfHost.h"
#include "ktlib/base/KTError.h"

#include <cstring>
#include <future>

using enum FLOpcode;

// Function 0 takes one argument and describes it, function 1 gives a prepared result.
static UdfFunctionInfo functions[2];
// Body of function 1. A test sets it before the function is called, since calling an empty
// std::function throws.
static std::function<std::int32_t(UdfCall&)> give;
// When false, the error handler gives no text for one call and then sets it back to true, so a row
// of a table cannot affect the next.
static bool explainsError = true;
static std::uint8_t savedState[] = {1, 2, 3};
// Copy of the bytes the host got back, to compare with savedState.
static std::vector<std::uint8_t> restoredState;

// Writes the type number and then the raw values as the function received them, so that an
// expected string shows both the chosen type and the scaling: number 2 arrives as "1: 200", in
// hundredths.
static std::string describe(const UdfArgument& argument)
{
    std::string text = std::to_string(static_cast<int>(argument.type)) + ":";
    auto number = [&](double value) { text += " " + std::to_string(static_cast<int>(value)); };
    switch (argument.type) {
    case UdfType::number:
    case UdfType::currency:
        number(argument.value.numbers[0]);
        break;
    case UdfType::string:
        text += std::string(" ") + argument.value.texts[0];
        break;
    case UdfType::dateTimeRange:
        // The parts are day and time of the low end, then day and time of the high end. The flags
        // follow as a fifth number.
        for (std::int32_t part : argument.value.integers)
            number(part);
        number(*argument.flags);
        break;
    case UdfType::stringRangeArray:
        for (int i = 0; i < argument.elementCount; ++i) {
            // The two ends of range i are neighbours in one flat array of texts, at 2 * i and 2 *
            // i + 1, while there is one flag per range.
            auto ends = static_cast<char**>(argument.value.elements) + 2 * i;
            text += std::string(" ") + ends[0] + "-" + ends[1];
            number(argument.flags[i]);
        }
        break;
    case UdfType::currencyArray:
        for (int i = 0; i < argument.elementCount; ++i)
            number(static_cast<double*>(argument.value.elements)[i]);
        break;
    default:
        // Makes a type that no test expects visible in the comparison.
        text += " ?";
    }
    return text;
}

// Starts from the built-in host and replaces the entries the tests need. The entries are plain
// function pointers, so their lambdas cannot capture anything; this is why the data they share
// with the tests is static.
static UdfHost makeHost()
{
    UdfHost host = getBuiltInUdfHost();
    host.UdfHostGetNUserFunctions = []() -> std::uint16_t { return 2; };
    // Gives the address of the static entry and not a copy, so the tests fill functions before
    // they create a Report.
    host.UdfHostGetFunctionInfo = [](std::uint16_t index) -> const UdfFunctionInfo* { return &functions[index]; };
    host.UdfHostLookUpUF = [](const char16_t* name, std::uint16_t* index) -> std::uint16_t {
        *index = 1;
        // The index is set even when the name does not match; the returned value tells whether it
        // counts.
        return KTString(name).equalsNoCase(u"Give");
    };
    host.UdfHostCallUFEntry = [](std::uint16_t index, UdfCall* call) {
        if (index == 1)
            return give(*call);
        // The result goes into a buffer that the caller provides in texts[0]; the function
        // allocates nothing.
        std::strcpy(call->result.texts[0], describe(*call->arguments).c_str());
        return std::int32_t {0};
    };
    host.UdfHostErrorHandler = [](const UdfCall*, std::int32_t, char16_t** text) {
        *text = std::exchange(explainsError, true) ? new char16_t[] {u'N', u'o', u'!', u'\0'} : nullptr;
    };
    host.UdfHostCallUFMemCalc = [](std::uint16_t, void* request) {
        // Asks for twice the size of the first text argument, so that a test can tell the host's
        // answer from a default.
        auto* size = static_cast<UdfTextSizeRequest*>(request);
        if (size->kind == 0)
            size->length = static_cast<std::uint16_t>(size->arguments->textSize * 2);
        return std::int32_t {0};
    };
    host.UdfHostLoadUFModuleName = [](std::uint16_t, char16_t** name) {
        *name = new char16_t[] {u'l', u'i', u'b', u'\0'};
        return std::uint32_t {0};
    };
    host.UdfHostSaveUFLState = [](void*, const char16_t*, const std::uint8_t** bytes, std::uint32_t* length) {
        *bytes = savedState;
        *length = sizeof savedState;
        return std::int32_t {0};
    };
    host.UdfHostRestoreUFLState = [](void*, const char16_t*, const std::uint8_t* bytes) {
        // This entry is not given a length, so it relies on getting back as many bytes as were
        // saved.
        restoredState.assign(bytes, bytes + sizeof savedState);
        return std::int32_t {0};
    };
    host.UdfHostGetNInUseUFLs = []() -> std::uint16_t { return 1; };
    host.UdfHostGetNthInUseUFLInfo = [](std::uint16_t, std::uint32_t* first, UdfLibraryInfo* info) {
        // Static, because info keeps a pointer to the directory after this call returns. The
        // entries are in the order of the function indexes, 0 and 1.
        static constexpr UdfDirectoryEntry entries[] = {{"String Describe (Number)"}, {"Number Give ()"}};
        static constexpr UdfDirectory directory {.entries = entries};
        *first = 0;
        info->functionCount = 2;
        info->directory = &directory;
        // Five letters and the terminating 0.
        std::char_traits<char16_t>::copy(info->name, u"mylib", 6);
        return std::int32_t {0};
    };
    return host;
}

static UdfFunctionInfo infoOf(const char* name, UdfResultType result, std::vector<UdfType> parameters = {})
{
    UdfFunctionInfo info {.name = name,
        .returnType = static_cast<std::uint32_t>(result),
        .parameterCount = static_cast<std::uint16_t>(parameters.size())};
    for (std::size_t i = 0; i < parameters.size(); ++i)
        info.parameterTypes[i] = static_cast<std::uint32_t>(parameters[i]);
    return info;
}

namespace {

// A formula interface whose user functions come from the host above. Each test creates its own,
// after it has declared the functions.
struct Report : FLFormulaInterface {
    Report()
        : manager(host)
    {
        std::ignore = initialize(false);
        std::ignore = manager.initialize(false);
    }
    // Through this override the evaluator, which knows just the interface, reaches the manager of
    // the test.
    FLUserFunctionManager* getSharedUserFunctionManager() override { return &manager; }

    // Reads results[0] without a check for null, unlike Machine::run, so it is meant for code that
    // gives a value or fails.
    std::string run(const FLCode& code)
    {
        FLTableFormula formula(u"");
        std::vector<FLFormulaValue> results;
        KTCode error = getEvaluator().run(formula, code, false, 1, results);
        return error.failed() ? GetKTErrorChain(error).getFirstErrorString().toUtf8() : results[0].toLiteral().toUtf8();
    }

    // Has to stay above manager: members are built in this order, and manager is constructed from
    // host. It also goes on using this object, as a later test replaces an entry after
    // construction.
    UdfHost host = makeHost();
    FLUserFunctionManager manager;
};

} // namespace

TEST(UserFunctions, getTheirArgumentsAsTheyDeclareThem)
{
    const std::int32_t day = 2460000;
    FLCode manyElements;
    {
        CodeBuilder code;
        for (int i = 0; i < 1001; ++i)
            code.number(1);
        code.array(FLType::numberArray, 1001).call(FLFunctionId::UserFunction, 1, std::uint32_t {0});
        manyElements = code.end();
    }
    // Takes the reference that the builder's methods return. The temporary builder lives until the
    // end of the full expression, long enough for end() to produce the code.
    auto call = [](CodeBuilder& code) { return code.call(FLFunctionId::UserFunction, 1, std::uint32_t {0}).end(); };
    // The number before the colon is the type the function sees, so anyCurrency arrives as
    // currency, type 2. A single date fills both ends of a range, and a single range becomes an
    // array of one. The flag 1 of "a-b" marks the excluded high end, whereas rangeFlags marks
    // included ends. Wrong types, integers and 1001 elements are refused.
    const struct {
        UdfType parameter;
        FLCode code;
        std::string result;
    } cases[] = {
        {UdfType::number, call(CodeBuilder().number(2)), "\"1: 200\""},
        {UdfType::anyCurrency, call(CodeBuilder().number(2)), "\"2: 200\""},
        {UdfType::string, call(CodeBuilder().text(u"café")), "\"7: café\""},
        {UdfType::dateTimeRange, call(CodeBuilder().date(day)), "\"26: 2460000 0 2460000 0 0\""},
        {UdfType::stringRangeArray, call(CodeBuilder().text(u"a").text(u"b").range(rangeFlags::lowIncluded)),
            "\"35: a-b 1\""},
        {UdfType::anyCurrencyArray, call(CodeBuilder().number(1).number(2).array(FLType::numberArray, 2)),
            "\"16: 100 200\""},
        {UdfType::number, call(CodeBuilder().text(u"a")), badCode},
        {UdfType::number, call(CodeBuilder().integer(1)), badCode},
        {UdfType::anyCurrencyArray, manyElements, badCode},
    };
    for (const auto& [parameter, code, result] : cases) {
        // Declared anew before each Report, whose manager is initialized in its constructor.
        functions[0] = infoOf("Describe", UdfResultType::string, {parameter});
        EXPECT_EQ(Report().run(code), result);
    }
}

TEST(UserFunctions, giveResultsOfAllShapes)
{
    auto textInto = [](char* target, const char* text) { std::strcpy(target, text); };
    // The bodies write into the call and return a status, where 0 means success; "a = b, 0"
    // assigns first and then returns 0. Numbers are in hundredths here too, so 150 reads as 1.5. A
    // row without an expected text is checked by length alone.
    const struct {
        UdfResultType type;
        std::function<std::int32_t(UdfCall&)> give;
        const char* result;
    } cases[] = {
        {UdfResultType::number, [](UdfCall& call) { return call.result.numbers[0] = 150, 0; }, "1.5"},
        {UdfResultType::date, [](UdfCall& call) { return call.result.integers[0] = 2460000, 0; }, "#2023-02-25#"},
        {UdfResultType::string, [](UdfCall& call) { return std::memset(call.result.texts[0], 'x', 255), 0; }, nullptr},
        {UdfResultType::numberRange,
            [](UdfCall& call) {
                call.result.numbers[0] = 100;
                call.result.numbers[1] = 300;
                *call.resultFlags = udfRangeFlags::highExcluded;
                return 0;
            },
            "1 to_ 3"},
        {UdfResultType::stringArray,
            [=](UdfCall& call) {
                // The elements already point to text buffers; the function fills them and then
                // tells in elementCount how many it used.
                auto texts = static_cast<char**>(call.result.elements);
                textInto(texts[0], "a");
                textInto(texts[1], "b");
                call.elementCount = 2;
                return 0;
            },
            "[\"a\", \"b\"]"},
        {UdfResultType::numberArray, [](UdfCall& call) { return call.elementCount = 1001, 0; }, badCode},
        {UdfResultType::number, [](UdfCall&) { return udfResult::ownError; }, "No!"},
        {UdfResultType::number, [](UdfCall&) { return explainsError = false, udfResult::ownError; },
            "An error occurred when calling the custom function 'Give'."},
        {UdfResultType::number, [](UdfCall&) { return udfResult::divisionByZero; }, "Division by zero."},
        {UdfResultType::number, [](UdfCall&) { return 99; }, badCode},
    };
    for (const auto& row : cases) {
        functions[1] = infoOf("Give", row.type);
        give = row.give;
        std::string result = Report().run(CodeBuilder().call(FLFunctionId::UserFunction, 0, std::uint32_t {1}).end());
        if (row.result)
            EXPECT_EQ(result, row.result);
        else
            EXPECT_EQ(result.size(), 255 + 2); // without a terminating 0 it ends with its buffer
    }
}

// Their value is then part of the formula.
TEST(UserFunctions, areCalledOnceWhenTheyDependOnNothing)
{
    // Builds a call of function 1 without arguments, lets the simplifier work on it and tells
    // whether a literal took its place. The marker is the member to set to 1, or null for none.
    auto isFolded = [](std::uint16_t UdfFunctionInfo::*marker) {
        functions[1] = infoOf("Give", UdfResultType::number);
        functions[1].libraryFile = "lib.dll";
        if (marker)
            functions[1].*marker = 1;
        give = [](UdfCall&) { return 0; };
        Report report;
        FLTableFormula formula(u"");
        auto call = std::make_unique<FLNode>(FLNodeKind::functionCall, 0, 0);
        call->first = std::make_unique<FLNode>(FLNodeKind::functionName, 0, 0);
        call->first->function = FLFunctionId::UserFunction;
        call->first->userFunction = 1;
        // Simplifying succeeds in either case, so the kind of the root node is what tells a folded
        // call from a kept one. The node is passed by its owning pointer, which lets the
        // simplifier replace it.
        EXPECT_TRUE(FLFormulaSimplifier(report).simplify(formula, {}, call).succeeded());
        return call->kind == FLNodeKind::numberLiteral;
    };
    EXPECT_TRUE(isFolded(nullptr));
    // Each marker alone is enough to keep the call in the formula.
    EXPECT_FALSE(isFolded(&UdfFunctionInfo::keepsState));
    EXPECT_FALSE(isFolded(&UdfFunctionInfo::isPrintTime));
    EXPECT_FALSE(isFolded(&UdfFunctionInfo::isForbiddenAtPrintTime));
}

TEST(UserFunctions, areKnownToTheCompilerAndTheReportFile)
{
    functions[0] = infoOf("Describe", UdfResultType::string, {UdfType::string});
    functions[0].reportsSize = 1;
    functions[1] = infoOf("Give", UdfResultType::number);
    functions[1].keepsState = 1;
    Report report;
    FLUserFunctionManager& manager = report.manager;
    EXPECT_EQ(manager.lookUpFunction(u"GIVE"), 1);
    EXPECT_EQ(manager.lookUpFunction(u"Take"), std::nullopt);

    FLNode call(FLNodeKind::functionCall, 0, 0);
    call.first = std::make_unique<FLNode>(FLNodeKind::functionName, 0, 0);
    call.second = newStringLiteral(u"abc", 0, 0);
    // "abc" and its terminating 0 make 4, and one factor 2 is the doubling in
    // UdfHostCallUFMemCalc. The name node was left at user function 0, which is Describe.
    EXPECT_EQ(*manager.getResultSize(call), 2 * 2 * 4);
    call.first->userFunction = 1; // gives no text
    EXPECT_TRUE(manager.getResultSize(call).failed());

    manager.startJob(nullptr);
    EXPECT_TRUE(manager.captureStates(nullptr)->empty()); // nobody uses the function
    manager.useFunction(1);
    // The states are captured in a job started after the function came into use. Now function 1,
    // which keeps state, yields one entry with the library name and the bytes of savedState.
    manager.startJob(nullptr);
    auto states = manager.captureStates(nullptr).take();
    ASSERT_EQ(states.size(), 1);
    EXPECT_EQ(states[0]->library, u"lib");
    EXPECT_TRUE(manager.restoreStates(nullptr, states).succeeded());
    EXPECT_EQ(restoredState, std::vector<std::uint8_t>({1, 2, 3}));

    // One library the host does not have and one it has, in other letter case. When the functions
    // are collected, the entry of the known library is replaced by what is in use now, so Old
    // gives way to Give, while other.dll is kept as it was.
    manager.setUsedFunctions({{u"other.dll", {u"Lost"}}, {u"MYLIB.DLL", {u"Old"}}});
    EXPECT_EQ(manager.findLibraryOfFunction(u"lost"), u"other.dll");
    std::vector<FLUsedFunctions> used;
    bool spellsNumbers = false;
    manager.useSpelledOutNumbers(true);
    ASSERT_TRUE(manager.collectUsedFunctions(used, spellsNumbers).succeeded());
    EXPECT_TRUE(spellsNumbers);
    ASSERT_EQ(used.size(), 2);
    EXPECT_EQ(used[0].library, u"mylib.dll");
    EXPECT_EQ(used[0].functions, std::vector<KTString> {u"Give"});
    EXPECT_EQ(used[1].library, u"other.dll");
    // Balances the useFunction(1) above.
    manager.releaseFunction(1);
}

TEST(UserFunctions, noReportOpensWhileARunStarts)
{
    // Static because the replaced host entry is a function pointer and its lambda cannot capture
    // them.
    static FLUserFunctionManager* other;
    static std::future<KTCode> opening;
    Report report, otherReport;
    other = &otherReport.manager;
    report.host.UdfHostStartJob = [](void*) {
        // The future has to be stored outside the callback: the destructor of one from std::async
        // waits for its task, and this task cannot finish before the callback returns.
        opening = std::async(std::launch::async, [] { return other->initialize(false); });
        // A timeout is the expected outcome: the other manager is still waiting while this one
        // starts its job.
        EXPECT_EQ(opening.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    };
    report.manager.startJob(nullptr);
    // Once startJob has returned, the waiting initialize can go on and must succeed.
    EXPECT_TRUE(opening.get().succeeded());
}

TEST(UserFunctions, hostThatIsAlwaysThereSpellsNumbers)
{
    FLUserFunctionManager manager(getBuiltInUdfHost());
    ASSERT_TRUE(manager.initialize(false).succeeded());
    EXPECT_EQ(manager.getUserFunctionCount(), 0);
    // The double nearest to 1.005 is slightly below it, yet two decimals must round up to 01 and
    // not down to 00.
    EXPECT_EQ(*manager.numberToWords(1.005, 2, 0), u"one and 01/100");
    // A number too large to spell out gives an error instead of a text.
    EXPECT_TRUE(manager.numberToWords(1e300, 2, 0).failed());
}
