#pragma once

#include <cstdint>

// What the engine and a host of user functions exchange. User functions are added to the formula language. The host
// describes and calls them and keeps their state.
//
// A host is a library named udfhost.so, whose entry points have the names of the members of UdfHost. Records are packed
// to two bytes. Numbers and currency amounts are hundredths, times seconds since midnight, and dates count the days:
// 2451544 is 1 January 2000. Narrow texts are in the ANSI code page unless it says otherwise.

#pragma pack(push, 2)

struct UdfFunctionInfo {
    static constexpr std::uint16_t maxParameters = 50;

    const char* name = nullptr;
    std::uint32_t returnType = 0; // UdfResultType
    std::uint16_t parameterCount = 0;
    std::uint16_t reserved1 = 0;
    std::uint32_t parameterTypes[maxParameters] = {}; // UdfType
    std::uint16_t isPrintTime = 0; // formulas that call it are evaluated while printing records
    std::uint16_t keepsState = 0; // the library does, for the run of a report
    std::uint32_t reserved2[2] = {};
    const char* libraryFile = nullptr; // UTF-8; may be null
    std::uint16_t isForbiddenAtPrintTime = 0;
    std::uint16_t reserved3[5] = {};
    std::uint16_t reportsSize = 0; // UdfHostCallUFMemCalc works for it
};

// Of parameters and arguments. "Any" types take plain numbers, too, and get currency amounts.
enum class UdfType : std::uint32_t {
    unknown = 0,
    number = 1,
    currency = 2,
    anyCurrency = 3,
    boolean = 5,
    date = 6,
    string = 7,
    numberRange = 8,
    currencyRange = 9,
    anyCurrencyRange = 10,
    dateRange = 13,
    stringRange = 14,
    numberArray = 15,
    currencyArray = 16,
    anyCurrencyArray = 17,
    booleanArray = 19,
    dateArray = 20,
    stringArray = 21,
    time = 23,
    dateTime = 24,
    timeRange = 25,
    dateTimeRange = 26,
    timeArray = 27,
    dateTimeArray = 28,
    numberRangeArray = 29,
    currencyRangeArray = 30,
    anyCurrencyRangeArray = 31,
    dateRangeArray = 32,
    timeRangeArray = 33,
    dateTimeRangeArray = 34,
    stringRangeArray = 35,
};

enum class UdfResultType : std::uint32_t {
    string = 1,
    number = 2,
    date = 3,
    boolean = 4,
    currency = 5,
    dateRange = 6,
    numberRange = 7,
    currencyRange = 8,
    stringRange = 9,
    stringArray = 10,
    numberArray = 11,
    dateArray = 12,
    booleanArray = 13,
    currencyArray = 14,
    time = 15,
    dateTime = 16,
    timeRange = 17,
    dateTimeRange = 18,
    timeArray = 19,
    dateTimeArray = 20,
    numberRangeArray = 21,
    currencyRangeArray = 22,
    dateRangeArray = 23,
    timeRangeArray = 24,
    dateTimeRangeArray = 25,
    stringRangeArray = 26,
};

// Of ranges in these records.
namespace udfRangeFlags {
inline constexpr std::uint8_t highExcluded = 1;
inline constexpr std::uint8_t lowExcluded = 2;
inline constexpr std::uint8_t noHigh = 4;
inline constexpr std::uint8_t noLow = 8;
} // namespace udfRangeFlags

// A value, both ends of a range, or where a text or the elements of an array lie.
union UdfValue {
    double numbers[2];
    std::int16_t boolean;
    std::int32_t integers[4]; // dates and times; of date-times first the date, then the time
    char* texts[2];
    void* elements;
};

struct UdfArgument {
    std::uint16_t size; // of the record
    UdfArgument* next; // null after the last
    std::uint16_t elementCount; // of an array
    UdfType type;
    UdfValue value;
    std::uint8_t* flags; // one for each range
};

struct UdfCall {
    std::uint16_t size; // of the record
    UdfValue result; // the buffers for texts and elements are allocated already
    std::uint16_t elementCount; // of an array: the capacity on input, the number written on output
    std::uint16_t argumentCount;
    std::uint32_t reserved;
    UdfArgument* arguments;
    void* job;
    std::uint8_t* resultFlags;
};

// Asks for the capacity that a result array needs.
struct UdfArraySizeRequest {
    std::uint16_t size; // of the record
    std::uint32_t kind; // 1
    std::uint16_t elementCount;
    std::uint16_t textSize; // bytes of each text
    std::uint32_t reserved;
    UdfArgument* arguments;
};

// Asks how long a text will be, while the formula is compiled.
struct UdfCompiledArgument {
    std::uint16_t size; // of the record
    UdfCompiledArgument* next;
    std::int16_t textSize; // bytes
    std::uint16_t isUnknown; // 3 when the value isn't known yet
    std::uint16_t reserved;
    UdfType type;
    UdfValue value;
    std::uint8_t* flags;
};

struct UdfTextSizeRequest {
    std::uint16_t size; // of the record
    std::uint32_t kind; // 0
    std::uint16_t reserved;
    std::uint16_t length; // set by the library
    UdfCompiledArgument* arguments;
};

struct UdfDirectoryEntry {
    const char* prototype; // "String Reverse (String)"
    std::uint32_t reserved[3];
};

struct UdfDirectory {
    std::uint16_t reserved;
    const UdfDirectoryEntry* entries;
};

struct UdfLibraryInfo {
    std::uint16_t size; // of the record
    std::uint16_t functionCount;
    const UdfDirectory* directory;
    char16_t name[256];
};

#pragma pack(pop)

// The return values of calls. Anything else is a failure without detail.
namespace udfResult {
inline constexpr std::int32_t success = 0;
inline constexpr std::int32_t ownError = -1; // UdfHostErrorHandler has its text
inline constexpr std::int32_t memoryFull = 1;
inline constexpr std::int32_t textTooLong = 2;
inline constexpr std::int32_t divisionByZero = 3;
inline constexpr std::int32_t arraySubscript = 4;
inline constexpr std::int32_t stringSubscript = 5;
} // namespace udfResult

struct UdfHost {
    std::uint32_t (*UdfHostInitialize)(std::uint16_t threadSafe);
    std::uint32_t (*UdfHostTerminate)();

    std::uint16_t (*UdfHostGetNUserFunctions)();
    const UdfFunctionInfo* (*UdfHostGetFunctionInfo)(std::uint16_t index);
    std::uint16_t (*UdfHostLookUpUF)(const char16_t* name, std::uint16_t* index);
    std::int32_t (*UdfHostFindFunctionMatch)(
        std::uint16_t* index, std::uint16_t argumentCount, const UdfType* argumentTypes, const UdfFunctionInfo** match);
    std::uint32_t (*UdfHostLoadUFModuleName)(std::uint16_t index, char16_t** name);
    void (*UdfHostFreeString)(char16_t*);

    std::uint32_t (*UdfHostUsingFunction)(std::uint16_t index);
    std::uint32_t (*UdfHostNotUsingFunction)(std::uint16_t index);
    std::uint16_t (*UdfHostGetNInUseUFLs)();
    std::int32_t (*UdfHostGetNthInUseUFLInfo)(std::uint16_t n, std::uint32_t* firstFunction, UdfLibraryInfo*);

    std::int32_t (*UdfHostCallUFEntry)(std::uint16_t index, UdfCall*);
    std::int32_t (*UdfHostCallUFMemCalc)(std::uint16_t index, void* sizeRequest);
    void (*UdfHostErrorHandler)(const UdfCall*, std::int32_t result, char16_t** text);

    void (*UdfHostStartJob)(void* job);
    void (*UdfHostEndJob)(void* job);
    std::int32_t (*UdfHostSaveUFLState)(
        void* job, const char16_t* library, const std::uint8_t** bytes, std::uint32_t* length);
    std::int32_t (*UdfHostRestoreUFLState)(void* job, const char16_t* library, const std::uint8_t* bytes);

    std::uint32_t (*UdfHostGetVXToWordsDLLLoadStatus)();
    char16_t* (*UdfHostTranslateNumberToWordsUnicode)(double number, std::int32_t decimals, std::int32_t formType);
    void (*freeSpelledNumber)(char16_t*); // UdfHostFreeString of the host that spells
};
