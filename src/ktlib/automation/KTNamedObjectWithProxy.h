#pragma once

#include "ktlib/automation/KTObjectName.h"
#include "ktlib/automation/KTObjectWithProxy.h"

// An object that hosts know by a name.
class KTNamedObjectWithProxy : public KTObjectWithProxy, public KTObjectName {
public:
    static const KTRuntimeClass runtimeClass;

    KTNamedObjectWithProxy()
        : KTObjectName(*this)
    {
    }

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }

    KTCode serialize(KTArchive&) override; // the name
};
