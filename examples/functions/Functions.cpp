// Functions that formulas can call like the built-in ones, such as {@Rate}: MonthlyRate ({loans.sum}, 0.045, 120).
// Change the table below. The library must be named udfhost.so, and lies in the folder of libmobelux.so.
#include <UserFunctions.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string_view>

namespace {

// Numbers arrive and leave as hundredths: 12.5 is 1250.
double numberOf(const UdfArgument& argument) { return argument.value.numbers[0] / 100; }

std::int32_t giveNumber(UdfCall& call, double number)
{
    call.result.numbers[0] = number * 100;
    return udfResult::success;
}

// Texts are narrow and have at most 254 bytes.
std::int32_t giveText(UdfCall& call, std::string_view text)
{
    if (text.size() > 254)
        return udfResult::textTooLong;
    std::memcpy(call.result.texts[0], text.data(), text.size());
    call.result.texts[0][text.size()] = '\0';
    return udfResult::success;
}

// The rate that pays a loan off: its sum, the yearly interest, the number of months.
std::int32_t monthlyRate(UdfCall& call)
{
    const UdfArgument& sum = *call.arguments;
    const UdfArgument& interest = *sum.next;
    const double months = numberOf(*interest.next), monthly = numberOf(interest) / 12;
    if (months <= 0)
        return udfResult::divisionByZero;
    const double share = monthly == 0 ? 1 / months : monthly / (1 - std::pow(1 + monthly, -months));
    return giveNumber(call, numberOf(sum) * share);
}

// "DE44500105175407324931" becomes "DE44 5001 0517 5407 3249 31".
std::int32_t inFours(UdfCall& call)
{
    char grouped[255];
    std::size_t length = 0;
    for (std::size_t i = 0; call.arguments->value.texts[0][i]; ++i) {
        if (length + 2 > sizeof grouped)
            return udfResult::textTooLong;
        if (i > 0 && i % 4 == 0)
            grouped[length++] = ' ';
        grouped[length++] = call.arguments->value.texts[0][i];
    }
    return giveText(call, {grouped, length});
}

constexpr auto number = std::uint32_t(UdfType::number);
constexpr auto text = std::uint32_t(UdfType::string);

constexpr struct {
    UdfFunctionInfo info;
    std::int32_t (*call)(UdfCall&);
} functions[] = {
    {{.name = "MonthlyRate",
         .returnType = std::uint32_t(UdfResultType::number),
         .parameterCount = 3,
         .parameterTypes = {number, number, number}},
        &monthlyRate},
    {{.name = "InFours",
         .returnType = std::uint32_t(UdfResultType::string),
         .parameterCount = 1,
         .parameterTypes = {text}},
        &inFours},
};

} // namespace

// --- The entry points, which serve any table

extern "C" {
std::uint16_t UdfHostGetNUserFunctions() { return std::size(functions); }
const UdfFunctionInfo* UdfHostGetFunctionInfo(std::uint16_t index) { return &functions[index].info; }

std::uint16_t UdfHostLookUpUF(const char16_t* name, std::uint16_t* index)
{
    const auto toLower = [](char32_t letter) { return letter >= U'A' && letter <= U'Z' ? letter + 32 : letter; };
    for (*index = 0; *index < std::size(functions); ++*index) {
        if (std::ranges::equal(
                std::u16string_view(name), std::string_view(functions[*index].info.name), {}, toLower, toLower))
            return 1;
    }
    return 0;
}

// Returns 0 when the function takes these arguments.
std::int32_t UdfHostFindFunctionMatch(
    std::uint16_t* index, std::uint16_t count, const UdfType* types, const UdfFunctionInfo** match)
{
    constexpr std::int32_t tooMany = 2, tooFew = 3, wrongType = 4;
    const UdfFunctionInfo& info = functions[*index].info;
    *match = &info;
    if (count != info.parameterCount)
        return count > info.parameterCount ? tooMany : tooFew;
    for (std::uint16_t i = 0; i < count; ++i) {
        if (std::uint32_t(types[i]) != info.parameterTypes[i]) {
            *index = i; // the argument that the message names
            return wrongType;
        }
    }
    return 0;
}

std::int32_t UdfHostCallUFEntry(std::uint16_t index, UdfCall* call) { return functions[index].call(*call); }

// Functions that keep a state between records, that are asked for the size of their results, or that have messages of
// their own need more than this.
std::uint32_t UdfHostInitialize(std::uint16_t) { return 0; }
std::uint32_t UdfHostTerminate() { return 0; }
std::uint32_t UdfHostUsingFunction(std::uint16_t) { return 0; }
std::uint32_t UdfHostNotUsingFunction(std::uint16_t) { return 0; }
std::uint32_t UdfHostLoadUFModuleName(std::uint16_t, char16_t**) { return 1; }
void UdfHostFreeString(char16_t*) { }
std::uint16_t UdfHostGetNInUseUFLs() { return 0; }
std::int32_t UdfHostGetNthInUseUFLInfo(std::uint16_t, std::uint32_t*, UdfLibraryInfo*) { return 1; }
std::int32_t UdfHostCallUFMemCalc(std::uint16_t, void*) { return 1; }
void UdfHostErrorHandler(const UdfCall*, std::int32_t, char16_t** text) { *text = nullptr; }
void UdfHostStartJob(void*) { }
void UdfHostEndJob(void*) { }
std::int32_t UdfHostSaveUFLState(void*, const char16_t*, const std::uint8_t**, std::uint32_t*) { return 1; }
std::int32_t UdfHostRestoreUFLState(void*, const char16_t*, const std::uint8_t*) { return 1; }
}
