#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "ktlib/objects/KTObject.h"

enum class UdfResultType : std::uint32_t;
enum class UdfType : std::uint32_t;
struct FLNode;
struct FLUserFunctionLibraryState;
struct UdfHost;

// The description of a function that a user-function library adds to the language.
struct FLUserFunctionInfo {
    KTString name;
    KTString library; // the file of its library; may be empty
    UdfResultType resultType {};
    std::vector<UdfType> parameterTypes;
    bool isPrintTime = false; // a formula that calls it is evaluated while printing records
    bool isForbiddenAtPrintTime = false;
    bool keepsState = false; // its library remembers things during a run of the report
    bool reportsSize = false; // it can predict the size of its result
};

// These convert between formula types and the host's types. Unknown numbers give none.
FLType typeOfUdfResult(UdfResultType);
FLType typeOfUdfParameter(UdfType); // that of a currency amount where numbers are taken, too
UdfType udfTypeOf(FLType);

// The outcome of overload resolution for a user function.
enum class FLFunctionMatch : std::int32_t {
    found = 0,
    unknownName = 1,
    tooManyArguments = 2,
    tooFewArguments = 3,
    wrongArgumentType = 4,
    noMatch = 5,
    ambiguous = 6,
    otherError = 7,
};

// The functions of a library that the formulas of a report use, as the report file lists them.
struct FLUsedFunctions {
    KTString library;
    std::vector<KTString> functions;
};

// The user functions of one report: which its formulas use, and which libraries keep state for its run. All reports
// share the host, which finds and calls the libraries.
class FLUserFunctionManager final : public KTObject {
public:
    FLUserFunctionManager();
    explicit FLUserFunctionManager(const UdfHost&);
    ~FLUserFunctionManager() override;

    KTCode initialize(bool threadSafe);

    // --- For the compiler
    std::uint16_t getUserFunctionCount() const { return static_cast<std::uint16_t>(m_functions.size()); }
    const FLUserFunctionInfo* getFunctionInfo(std::uint16_t index) const; // null beyond the last
    std::optional<std::uint16_t> lookUpFunction(std::u16string_view name) const; // without regard to case
    // Functions may share a name. Pass any of them in `index`; it is set to the one that takes the arguments, or
    // to the position of the wrong argument.
    FLFunctionMatch findFunctionMatch(std::uint16_t& index, std::span<const FLType> arguments) const;
    // Returns the maximum size in bytes of the text that a call returns, including its terminating 0.
    KTResult<std::uint32_t> getResultSize(const FLNode& call) const;
    // Returns the library that the report file names for a function which isn't installed, or an empty text.
    KTString findLibraryOfFunction(std::u16string_view name) const;

    // --- For the evaluator
    const UdfHost& getHost() const { return m_host; }

    // --- For formula definitions, when they take and drop compiled code
    void useFunction(std::uint16_t index);
    void releaseFunction(std::uint16_t index);
    void useSpelledOutNumbers(bool more); // ToWords

    // --- For the run of a report. The job is what FLFormulaInterface::getCurrentValueHolder returns.
    void startJob(void* job);
    void endJob(void* job);
    KTResult<std::vector<std::shared_ptr<const FLUserFunctionLibraryState>>> captureStates(void* job) const;
    KTCode restoreStates(void* job, std::span<const std::shared_ptr<const FLUserFunctionLibraryState>>) const;

    // --- For the report file
    KTCode collectUsedFunctions(std::vector<FLUsedFunctions>& out, bool& usesSpelledOutNumbers) const;
    void setUsedFunctions(std::vector<FLUsedFunctions> functions) { m_storedFunctions = std::move(functions); }

    // Spells a number in words, for ToWords. Form types are 0, 1 and 2.
    KTResult<KTString> numberToWords(double number, int decimals, int formType) const;

private:
    const UdfHost& m_host;
    bool m_isInitialized = false;
    std::vector<FLUserFunctionInfo> m_functions; // by index
    std::vector<std::uint16_t> m_uses; // formulas that use a function, by its index
    std::uint16_t m_spelledOutNumberUsers = 0;
    std::vector<KTString> m_jobLibraries;
    std::vector<FLUsedFunctions> m_storedFunctions; // as read from the report file
};
