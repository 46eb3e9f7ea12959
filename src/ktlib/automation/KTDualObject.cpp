/*
 * Translates engine codes and exceptions into results for the object's own interface.
 */
#include "ktlib/automation/KTDualObject.h"

#include "ktlib/automation/KTComError.h"
#include "ktlib/base/KTError.h"
#include "platform/com/Exceptions.h"

HResult KTDualObject::resultOf(KTCode code) const
{
    return code.failed() ? setComErrorFromEngineCode(getDualIID(), code) : S_OK;
}

HResult KTDualObject::resultOfException() const
{
    try {
        // Rethrows the exception being handled, so call this only within a catch block.
        throw;
    } catch (const KTException&) {
        return resultOf(KTRStoreException());
    } catch (...) {
        return plat::resultOfException();
    }
}
