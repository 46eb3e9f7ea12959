#pragma once

#include "ktlib/automation/KTObjectName.h"
#include "ktlib/automation/KTObjectWithProxy.h"

// An object that hosts know by a name.
class KTNamedObjectWithProxy : public KTObjectWithProxy, public KTObjectName {
public:
    KTNamedObjectWithProxy()
        : KTObjectName(*this)
    {
    }

    KTCode serialize(KTArchive&) override; // the name
};
