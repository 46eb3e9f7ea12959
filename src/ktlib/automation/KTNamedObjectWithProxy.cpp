/*
 * Stores an object's name, or loads one unchecked and then lists it with the manager of the
 * object's document.
 */
#include "ktlib/automation/KTNamedObjectWithProxy.h"

#include "ktlib/archive/KTArchive.h"
#include "ktlib/base/KTResult.h"

KTCode KTNamedObjectWithProxy::serialize(KTArchive& archive)
{
    if (!archive.isLoading())
        return archive.store(getName());
    KTString name;
    TRY(archive.load(name));
    internalSetName(std::move(name));
    enlist(getNameManager());
    return success;
}
