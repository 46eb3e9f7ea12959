#include "formulas/base/FLUserFunctionManager.h"

#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLNode.h"
#include "formulas/base/FLTypes.h"
#include "formulas/userfunctions/UdfHost.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "messages/formulas.h"
#include "messages/ktlib.h"
#include "platform/files/Settings.h"
#include "platform/system/Library.h"
#include "values/FLNumbers.h"

#include <deque>
#include <shared_mutex>

// --- Types

static constexpr struct UdfTypeRow {
    FLType type;
    UdfType argument;
    UdfResultType result;
} udfTypes[] = {
    {FLType::number, UdfType::number, UdfResultType::number},
    {FLType::currency, UdfType::currency, UdfResultType::currency},
    {FLType::boolean, UdfType::boolean, UdfResultType::boolean},
    {FLType::date, UdfType::date, UdfResultType::date},
    {FLType::time, UdfType::time, UdfResultType::time},
    {FLType::dateTime, UdfType::dateTime, UdfResultType::dateTime},
    {FLType::string, UdfType::string, UdfResultType::string},
    {FLType::numberRange, UdfType::numberRange, UdfResultType::numberRange},
    {FLType::currencyRange, UdfType::currencyRange, UdfResultType::currencyRange},
    {FLType::dateRange, UdfType::dateRange, UdfResultType::dateRange},
    {FLType::timeRange, UdfType::timeRange, UdfResultType::timeRange},
    {FLType::dateTimeRange, UdfType::dateTimeRange, UdfResultType::dateTimeRange},
    {FLType::stringRange, UdfType::stringRange, UdfResultType::stringRange},
    {FLType::numberArray, UdfType::numberArray, UdfResultType::numberArray},
    {FLType::currencyArray, UdfType::currencyArray, UdfResultType::currencyArray},
    {FLType::booleanArray, UdfType::booleanArray, UdfResultType::booleanArray},
    {FLType::dateArray, UdfType::dateArray, UdfResultType::dateArray},
    {FLType::timeArray, UdfType::timeArray, UdfResultType::timeArray},
    {FLType::dateTimeArray, UdfType::dateTimeArray, UdfResultType::dateTimeArray},
    {FLType::stringArray, UdfType::stringArray, UdfResultType::stringArray},
    {FLType::numberRangeArray, UdfType::numberRangeArray, UdfResultType::numberRangeArray},
    {FLType::currencyRangeArray, UdfType::currencyRangeArray, UdfResultType::currencyRangeArray},
    {FLType::dateRangeArray, UdfType::dateRangeArray, UdfResultType::dateRangeArray},
    {FLType::timeRangeArray, UdfType::timeRangeArray, UdfResultType::timeRangeArray},
    {FLType::dateTimeRangeArray, UdfType::dateTimeRangeArray, UdfResultType::dateTimeRangeArray},
    {FLType::stringRangeArray, UdfType::stringRangeArray, UdfResultType::stringRangeArray},
};

FLType typeOfUdfResult(UdfResultType result)
{
    const auto* row = std::ranges::find(udfTypes, result, &UdfTypeRow::result);
    return row == std::end(udfTypes) ? FLType::none : row->type;
}

FLType typeOfUdfParameter(UdfType parameter)
{
    switch (parameter) {
    case UdfType::anyCurrency:
        return FLType::currency;
    case UdfType::anyCurrencyRange:
        return FLType::currencyRange;
    case UdfType::anyCurrencyArray:
        return FLType::currencyArray;
    case UdfType::anyCurrencyRangeArray:
        return FLType::currencyRangeArray;
    default:
        break;
    }
    const auto* row = std::ranges::find(udfTypes, parameter, &UdfTypeRow::argument);
    return row == std::end(udfTypes) ? FLType::none : row->type;
}

UdfType udfTypeOf(FLType type)
{
    const auto* row = std::ranges::find(udfTypes, type, &UdfTypeRow::type);
    return row == std::end(udfTypes) ? UdfType::unknown : row->argument;
}

// --- The host

// Guards what the host knows of all reports: runs may start side by side, but not while a report opens or closes.
static std::shared_mutex hostMutex;

static const UdfHost& getInstalledHost()
{
    static const UdfHost& host = []() -> const UdfHost& {
        static UdfHost installed {};
        const std::u16string path = plat::findLibrary(u"udfhost.dll", plat::libraryFolders());
        return !path.empty() && loadUdfHost(path, installed) ? installed : getBuiltInUdfHost();
    }();
    return host;
}

static KTCode errorOfHost(std::int32_t result)
{
    switch (result) {
    case udfResult::success:
        return success;
    case udfResult::ownError:
        return KTRStoreError(codes::userFunctionMessage);
    case udfResult::memoryFull:
        return codes::memoryFull;
    case udfResult::textTooLong:
        return KTRStoreError(codes::stringResultTooLong);
    case udfResult::divisionByZero:
        return KTRStoreError(codes::divisionByZero);
    case udfResult::arraySubscript:
        return KTRStoreError(codes::arraySubscriptOutOfRange);
    case udfResult::stringSubscript:
        return KTRStoreError(codes::stringSubscriptOutOfRange);
    default:
        return KTRStoreError(codes::errorInFormulaCode);
    }
}

FLUserFunctionManager::FLUserFunctionManager()
    : FLUserFunctionManager(getInstalledHost())
{
}

FLUserFunctionManager::FLUserFunctionManager(const UdfHost& host)
    : m_host(host)
{
}

FLUserFunctionManager::~FLUserFunctionManager()
{
    const std::lock_guard lock(hostMutex);
    if (m_isInitialized)
        m_host.UdfHostTerminate();
}

KTCode FLUserFunctionManager::initialize(bool threadSafe)
{
    const std::lock_guard lock(hostMutex);
    if (const KTCode code {m_host.UdfHostInitialize(threadSafe)}; code.failed())
        return KTRStoreError(code);
    m_isInitialized = true;
    const std::uint16_t count = m_host.UdfHostGetNUserFunctions();
    m_uses.assign(count, 0);
    m_functions.clear();
    for (std::uint16_t index = 0; index < count; ++index) {
        const UdfFunctionInfo* info = m_host.UdfHostGetFunctionInfo(index);
        if (!info)
            return KTRStoreError(codes::notSupported);
        const std::uint16_t parameterCount = std::min(info->parameterCount, UdfFunctionInfo::maxParameters);
        m_functions.push_back({
            .name = MakeStringFromMBCS(info->name ? info->name : ""),
            .library = KTString::fromUtf8(info->libraryFile ? info->libraryFile : ""),
            .resultType = static_cast<UdfResultType>(info->returnType),
            .isPrintTime = info->isPrintTime != 0,
            .isForbiddenAtPrintTime = info->isForbiddenAtPrintTime != 0,
            .keepsState = info->keepsState != 0,
            .reportsSize = info->reportsSize != 0,
        });
        for (std::uint16_t i = 0; i < parameterCount; ++i)
            m_functions.back().parameterTypes.push_back(static_cast<UdfType>(info->parameterTypes[i]));
    }
    return success;
}

// --- For the compiler

const FLUserFunctionInfo* FLUserFunctionManager::getFunctionInfo(std::uint16_t index) const
{
    return index < m_functions.size() ? &m_functions[index] : nullptr;
}

std::optional<std::uint16_t> FLUserFunctionManager::lookUpFunction(std::u16string_view name) const
{
    std::uint16_t index = 0;
    if (!m_host.UdfHostLookUpUF(KTString(name).c_str(), &index) || index >= m_functions.size())
        return {};
    return index;
}

FLFunctionMatch FLUserFunctionManager::findFunctionMatch(std::uint16_t& index, std::span<const FLType> arguments) const
{
    std::vector<UdfType> types;
    for (const FLType type : arguments)
        types.push_back(udfTypeOf(type));
    const UdfFunctionInfo* match = nullptr;
    const std::int32_t result = m_host.UdfHostFindFunctionMatch(
        &index, static_cast<std::uint16_t>(types.size()), types.empty() ? nullptr : types.data(), &match);
    auto last = static_cast<std::int32_t>(FLFunctionMatch::otherError);
    if (result < 0 || result > last || (result == 0 && index >= m_functions.size()))
        return FLFunctionMatch::otherError;
    return static_cast<FLFunctionMatch>(result);
}

KTString FLUserFunctionManager::findLibraryOfFunction(std::u16string_view name) const
{
    for (const FLUsedFunctions& used : m_storedFunctions) {
        for (const KTString& function : used.functions) {
            if (function.equalsNoCase(name))
                return used.library;
        }
    }
    return {};
}

namespace {

// The arguments of a call as the host sees them while the formula is compiled: literals with their value.
class CompiledArguments {
public:
    explicit CompiledArguments(std::span<const FLNode* const> nodes)
    {
        for (const FLNode* node : nodes)
            add(*node);
        for (std::size_t i = 1; i < m_records.size(); ++i)
            m_records[i - 1].next = &m_records[i];
    }
    UdfCompiledArgument* first() { return m_records.empty() ? nullptr : &m_records.front(); }

private:
    void add(const FLNode& node)
    {
        constexpr std::uint16_t unknown = 3;
        UdfCompiledArgument& record = m_records.emplace_back();
        record = {.size = sizeof record, .type = udfTypeOf(node.type)};
        record.flags = &m_flags.emplace_back(node.flags ^ rangeFlags::bothIncluded);
        using enum FLNodeKind;
        switch (node.kind) {
        case numberLiteral:
        case currencyLiteral:
        case numberRangeLiteral:
        case currencyRangeLiteral:
            record.value.numbers[0] = node.low.number;
            record.value.numbers[1] = node.high.number;
            break;
        case booleanLiteral:
            record.value.boolean = node.boolean;
            break;
        case dateLiteral:
        case dateRangeLiteral:
            record.value.integers[0] = node.low.date;
            record.value.integers[1] = node.high.date;
            break;
        case timeLiteral:
        case timeRangeLiteral:
            record.value.integers[0] = node.low.time;
            record.value.integers[1] = node.high.time;
            break;
        case dateTimeLiteral:
        case dateTimeRangeLiteral:
            record.value.integers[0] = node.low.date;
            record.value.integers[1] = node.low.time;
            record.value.integers[2] = node.high.date;
            record.value.integers[3] = node.high.time;
            break;
        case stringLiteral:
        case stringRangeLiteral:
            record.value.texts[0] = addText(node.low.text);
            record.value.texts[1] = addText(node.high.text);
            if (node.kind == stringLiteral)
                record.textSize =
                    static_cast<std::int16_t>(std::min<std::size_t>(m_texts[m_texts.size() - 2].size() + 1, INT16_MAX));
            break;
        default:
            record.isUnknown = unknown;
            break;
        }
    }

    char* addText(const KTString& text) { return m_texts.emplace_back(MakeMBCSFromANSI(text)).data(); }

    std::deque<UdfCompiledArgument> m_records;
    std::deque<std::uint8_t> m_flags;
    std::deque<std::string> m_texts;
};

} // namespace

KTResult<std::uint32_t> FLUserFunctionManager::getResultSize(const FLNode& call) const
{
    constexpr std::uint32_t largest = 510;
    const std::uint16_t index = call.first->userFunction;
    const FLUserFunctionInfo* info = getFunctionInfo(index);
    if (!info || baseTypeOf(typeOfUdfResult(info->resultType)) != FLType::string)
        return KTRStoreError(codes::errorInParseTree);
    if (!info->reportsSize)
        return largest;

    std::vector<const FLNode*> nodes;
    for (std::uint32_t i = 0; const FLNode* node = listItem(call.second.get(), i); ++i)
        nodes.push_back(node);
    CompiledArguments arguments(nodes);
    UdfTextSizeRequest request {.size = sizeof request, .kind = 0, .arguments = arguments.first()};
    if (m_host.UdfHostCallUFMemCalc(index, &request) != udfResult::success)
        return largest;
    return std::min<std::uint32_t>(2 * request.length, largest);
}

// --- For formula definitions

void FLUserFunctionManager::useFunction(std::uint16_t index)
{
    if (index >= m_uses.size())
        return;
    ++m_uses[index];
    m_host.UdfHostUsingFunction(index);
}

void FLUserFunctionManager::releaseFunction(std::uint16_t index)
{
    if (index >= m_uses.size() || m_uses[index] == 0)
        return;
    --m_uses[index];
    m_host.UdfHostNotUsingFunction(index);
}

void FLUserFunctionManager::useSpelledOutNumbers(bool more)
{
    const std::lock_guard lock(hostMutex);
    if (more)
        ++m_spelledOutNumberUsers;
    else if (m_spelledOutNumberUsers > 0)
        --m_spelledOutNumberUsers;
}

// --- For the run of a report

void FLUserFunctionManager::startJob(void* job)
{
    const std::shared_lock lock(hostMutex);
    m_jobLibraries.clear();
    const auto count = static_cast<std::uint16_t>(m_functions.size());
    for (std::uint16_t index = 0; index < count; ++index) {
        if (!m_functions[index].keepsState || m_uses[index] == 0)
            continue;
        char16_t* text = nullptr;
        if (m_host.UdfHostLoadUFModuleName(index, &text) != 0)
            continue;
        KTString library = UdfText(text, m_host.UdfHostFreeString).get();
        if (std::ranges::find(m_jobLibraries, library) == m_jobLibraries.end())
            m_jobLibraries.push_back(std::move(library));
    }
    m_host.UdfHostStartJob(job);
}

void FLUserFunctionManager::endJob(void* job)
{
    m_jobLibraries.clear();
    m_host.UdfHostEndJob(job);
}

KTResult<std::vector<std::shared_ptr<const FLUserFunctionLibraryState>>> FLUserFunctionManager::captureStates(
    void* job) const
{
    std::vector<std::shared_ptr<const FLUserFunctionLibraryState>> states;
    for (const KTString& library : m_jobLibraries) {
        const std::uint8_t* bytes = nullptr;
        std::uint32_t length = 0;
        TRY(errorOfHost(m_host.UdfHostSaveUFLState(job, library.c_str(), &bytes, &length)));
        auto state = std::make_shared<FLUserFunctionLibraryState>();
        state->library = library;
        if (bytes)
            state->bytes.assign(
                reinterpret_cast<const std::byte*>(bytes), reinterpret_cast<const std::byte*>(bytes + length));
        states.push_back(std::move(state));
    }
    return states;
}

KTCode FLUserFunctionManager::restoreStates(
    void* job, std::span<const std::shared_ptr<const FLUserFunctionLibraryState>> states) const
{
    for (const auto& state : states) {
        TRY(errorOfHost(m_host.UdfHostRestoreUFLState(
            job, state->library.c_str(), reinterpret_cast<const std::uint8_t*>(state->bytes.data()))));
    }
    return success;
}

// --- For the report file

// "String Reverse (String)" declares Reverse.
static KTString nameInPrototype(const char* prototype)
{
    KTString text = MakeStringFromMBCS(prototype ? prototype : "");
    if (const std::int32_t end = text.find(u"("); end != KTString::notFound)
        text = text.left(end);
    text.trimRight();
    if (const std::int32_t blank = text.find(u" "); blank != KTString::notFound)
        text = text.mid(blank + 1);
    text.trim();
    return text;
}

KTCode FLUserFunctionManager::collectUsedFunctions(std::vector<FLUsedFunctions>& out, bool& usesSpelledOutNumbers) const
{
    out.clear();
    usesSpelledOutNumbers = m_spelledOutNumberUsers > 0;
    auto lists = [&](const KTString& library) {
        return std::ranges::any_of(
            out, [&](const FLUsedFunctions& used) { return used.library.equalsNoCase(library); });
    };
    // One library can hold the functions of several others, which then count themselves.
    const KTString bridge =
        plat::readSetting(plat::SettingsRoot::machine, u"UserFunctions", u"BridgeLibrary").value_or(u"");

    for (std::uint16_t n = 0, count = m_host.UdfHostGetNInUseUFLs(); n < count; ++n) {
        std::uint32_t first = 0;
        UdfLibraryInfo info {.size = sizeof info};
        TRY(errorOfHost(m_host.UdfHostGetNthInUseUFLInfo(n, &first, &info)));
        const std::u16string_view library(info.name, std::find(info.name, std::end(info.name), u'\0'));
        const bool isBridge = !bridge.isEmpty() && bridge.equalsNoCase(library);
        const std::size_t end = std::min<std::size_t>(std::size_t {first} + info.functionCount, m_functions.size());

        std::vector<FLUsedFunctions> groups;
        if (!isBridge)
            groups.push_back({.library = KTString(library) + u".dll"});
        for (std::size_t index = first; index < end; ++index) {
            const FLUserFunctionInfo& function = m_functions[index];
            if (isBridge && (groups.empty() || groups.back().library != function.library))
                groups.push_back({.library = function.library});
            if (m_uses[index] == 0)
                continue;
            KTString name = isBridge || !info.directory
                ? function.name
                : nameInPrototype(info.directory->entries[index - first].prototype);
            if (!name.isEmpty())
                groups.back().functions.push_back(std::move(name));
        }
        for (FLUsedFunctions& group : groups) {
            if (!group.functions.empty() && (isBridge || !lists(group.library)))
                out.push_back(std::move(group));
        }
    }
    // A report keeps naming libraries that aren't installed here.
    for (const FLUsedFunctions& stored : m_storedFunctions) {
        if (!stored.functions.empty() && !lists(stored.library))
            out.push_back(stored);
    }
    return success;
}

KTResult<KTString> FLUserFunctionManager::numberToWords(double number, int decimals, int formType) const
{
    if (KTCode code {m_host.UdfHostGetVXToWordsDLLLoadStatus()}; code.failed())
        return code;
    const double rounded = flFromHundredths(flRoundAt(flTimes100(number), decimals));
    const UdfText words(
        m_host.UdfHostTranslateNumberToWordsUnicode(rounded, decimals, formType), m_host.freeSpelledNumber);
    if (!words || !*words)
        return codes::numericOverflow;
    return KTString(words.get());
}
