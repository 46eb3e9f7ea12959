/*
 * Tells locks whether to engage, reading the module's mode at each call.
 */
#include "ktlib/module/KTLocks.h"

#include "ktlib/module/KTModule.h"

bool needsLocks()
{
    const KTModule* module = GetModule();
    return !module || module->inThreadSafeMode();
}
