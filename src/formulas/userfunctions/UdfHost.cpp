/*
 * Supplies tables of host entry points: a constant built-in one that knows no functions but spells
 * numbers, and one filled from a library at run time. Loading falls back on the built-in speller
 * when the library exports none. A spelled text must go back through freeSpelledNumber of the same
 * table, because the two hosts may allocate differently.
 */
#include "formulas/userfunctions/UdfHost.h"

#include "formulas/userfunctions/NumberWords.h"
#include "platform/system/Library.h"

// The types matter: a lambda without captures converts only to a function pointer with its exact
// return type. That is why done is unsigned, the other two are signed, and UdfHostLoadUFModuleName
// converts its code explicitly.
static constexpr std::uint32_t done = 0;
static constexpr std::int32_t noSuchFunction = 7;
static constexpr std::int32_t noSuchLibrary = 6;

static void freeText(char16_t* text) { delete[] text; }

// Returns an array that the caller owns and gives back to freeText, or null when the number has no
// words. The words are plain ASCII, so widening each char gives the right UTF-16 text.
static char16_t* spell(double number, std::int32_t decimals, std::int32_t formType)
{
    std::string words = spellNumber(number, decimals, formType);
    if (words.empty())
        return nullptr;
    // One more than the length, for the closing zero. std::copy returns the position after the
    // last character, which is where it goes.
    auto* text = new char16_t[words.size() + 1];
    *std::copy(words.begin(), words.end(), text) = u'\0';
    return text;
}

const UdfHost& getBuiltInUdfHost()
{
    // The table is static, so references to it and pointers taken from it stay valid. Its error
    // handler sets the text to null, so a caller doesn't read an unset pointer.
    static constexpr UdfHost host {
        .UdfHostInitialize = [](std::uint16_t) { return done; },
        .UdfHostTerminate = [] { return done; },
        .UdfHostGetNUserFunctions = []() -> std::uint16_t { return 0; },
        .UdfHostGetFunctionInfo = [](std::uint16_t) -> const UdfFunctionInfo* { return nullptr; },
        .UdfHostLookUpUF = [](const char16_t*, std::uint16_t*) -> std::uint16_t { return 0; },
        .UdfHostFindFunctionMatch = [](std::uint16_t*, std::uint16_t, const UdfType*,
                                        const UdfFunctionInfo**) { return noSuchFunction; },
        .UdfHostLoadUFModuleName = [](std::uint16_t, char16_t**) { return std::uint32_t {noSuchFunction}; },
        .UdfHostFreeString = freeText,
        .UdfHostUsingFunction = [](std::uint16_t) { return done; },
        .UdfHostNotUsingFunction = [](std::uint16_t) { return done; },
        .UdfHostGetNInUseUFLs = []() -> std::uint16_t { return 0; },
        .UdfHostGetNthInUseUFLInfo = [](std::uint16_t, std::uint32_t*, UdfLibraryInfo*) { return noSuchLibrary; },
        .UdfHostCallUFEntry = [](std::uint16_t, UdfCall*) { return noSuchFunction; },
        .UdfHostCallUFMemCalc = [](std::uint16_t, void*) { return noSuchFunction; },
        .UdfHostErrorHandler = [](const UdfCall*, std::int32_t, char16_t** text) { *text = nullptr; },
        .UdfHostStartJob = [](void*) {},
        .UdfHostEndJob = [](void*) {},
        .UdfHostSaveUFLState = [](void*, const char16_t*, const std::uint8_t**,
                                   std::uint32_t*) { return noSuchLibrary; },
        .UdfHostRestoreUFLState = [](void*, const char16_t*, const std::uint8_t*) { return noSuchLibrary; },
        .UdfHostGetVXToWordsDLLLoadStatus = [] { return done; },
        .UdfHostTranslateNumberToWordsUnicode = spell,
        .freeSpelledNumber = freeText,
    };
    return host;
}

// If the library doesn't load, the table stays as it was. If an entry is missing, the others are
// still bound and that one is null, so use the table only after a result of true.
bool loadUdfHost(std::u16string_view path, UdfHost& host)
{
    static plat::Library library; // stays loaded: others hold its functions
    if (!library.load(path))
        return false;
    bool isComplete = true;
    // The function type is deduced from the member of UdfHost, so the cast follows its
    // declaration. The name must match the exported symbol exactly.
    auto bind = [&]<typename Function>(const char* name, Function*& function) {
        function = reinterpret_cast<Function*>(library.symbol(name));
        isComplete &= function != nullptr;
    };
    bind("UdfHostInitialize", host.UdfHostInitialize);
    bind("UdfHostTerminate", host.UdfHostTerminate);
    bind("UdfHostGetNUserFunctions", host.UdfHostGetNUserFunctions);
    bind("UdfHostGetFunctionInfo", host.UdfHostGetFunctionInfo);
    bind("UdfHostLookUpUF", host.UdfHostLookUpUF);
    bind("UdfHostFindFunctionMatch", host.UdfHostFindFunctionMatch);
    bind("UdfHostLoadUFModuleName", host.UdfHostLoadUFModuleName);
    bind("UdfHostFreeString", host.UdfHostFreeString);
    bind("UdfHostUsingFunction", host.UdfHostUsingFunction);
    bind("UdfHostNotUsingFunction", host.UdfHostNotUsingFunction);
    bind("UdfHostGetNInUseUFLs", host.UdfHostGetNInUseUFLs);
    bind("UdfHostGetNthInUseUFLInfo", host.UdfHostGetNthInUseUFLInfo);
    bind("UdfHostCallUFEntry", host.UdfHostCallUFEntry);
    bind("UdfHostCallUFMemCalc", host.UdfHostCallUFMemCalc);
    bind("UdfHostErrorHandler", host.UdfHostErrorHandler);
    bind("UdfHostStartJob", host.UdfHostStartJob);
    bind("UdfHostEndJob", host.UdfHostEndJob);
    bind("UdfHostSaveUFLState", host.UdfHostSaveUFLState);
    bind("UdfHostRestoreUFLState", host.UdfHostRestoreUFLState);
    // Looked up before any binding, so that a missing speller doesn't count as incomplete. The
    // three members change together: the status belongs to the speller, and its text comes from
    // new[] and needs the matching delete[].
    if (!library.symbol("UdfHostTranslateNumberToWordsUnicode")) {
        host.UdfHostGetVXToWordsDLLLoadStatus = getBuiltInUdfHost().UdfHostGetVXToWordsDLLLoadStatus;
        host.UdfHostTranslateNumberToWordsUnicode = getBuiltInUdfHost().UdfHostTranslateNumberToWordsUnicode;
        host.freeSpelledNumber = getBuiltInUdfHost().freeSpelledNumber;
        return isComplete;
    }
    // A library that has its own speller must export the status function as well, or the result is
    // false.
    bind("UdfHostGetVXToWordsDLLLoadStatus", host.UdfHostGetVXToWordsDLLLoadStatus);
    bind("UdfHostTranslateNumberToWordsUnicode", host.UdfHostTranslateNumberToWordsUnicode);
    host.freeSpelledNumber = host.UdfHostFreeString;
    return isComplete;
}
