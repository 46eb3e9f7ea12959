#pragma once

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTResult.h"
#include "messages/ktlib.h"

// Records the step that failed on top of the error that made it fail. A cancel is passed on as it is.
inline KTCode withCause(KTCode step, KTCode cause, std::source_location location = std::source_location::current())
{
    return cause == codes::userCancelled ? cause : KTRStoreError(step, cause, {}, location);
}

// Like TRY, but a failure is returned as that of the step.
#define TRY_AS(step, expression)                                                                                       \
    __extension__({                                                                                                    \
        auto result_ = (expression);                                                                                   \
        if (result_.failed()) [[unlikely]]                                                                             \
            return withCause(step, result_.code());                                                                    \
        result_.take();                                                                                                \
    })
