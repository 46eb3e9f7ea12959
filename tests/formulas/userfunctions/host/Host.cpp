// A host of user functions that can't spell numbers.
#include <cstdlib>

// The entries take no parameters and answer 0 whatever they are called with. C linkage keeps their
// names plain, and default visibility lets them be found in the loaded library.
#define ENTRY(name)                                                                                                    \
    extern "C" [[gnu::visibility("default")]] int name() { return 0; }

// UdfHostTranslateNumberToWordsUnicode must stay out of this list, or the test would no longer
// show that another host spells.
ENTRY(UdfHostInitialize)
ENTRY(UdfHostTerminate)
ENTRY(UdfHostGetNUserFunctions)
ENTRY(UdfHostGetFunctionInfo)
ENTRY(UdfHostLookUpUF)
ENTRY(UdfHostFindFunctionMatch)
ENTRY(UdfHostLoadUFModuleName)
ENTRY(UdfHostUsingFunction)
ENTRY(UdfHostNotUsingFunction)
ENTRY(UdfHostGetNInUseUFLs)
ENTRY(UdfHostGetNthInUseUFLInfo)
ENTRY(UdfHostCallUFEntry)
ENTRY(UdfHostCallUFMemCalc)
ENTRY(UdfHostErrorHandler)
ENTRY(UdfHostStartJob)
ENTRY(UdfHostEndJob)
ENTRY(UdfHostSaveUFLState)
ENTRY(UdfHostRestoreUFLState)

extern "C" [[gnu::visibility("default")]] void UdfHostFreeString(char16_t*) { std::abort(); } // it has handed out none
