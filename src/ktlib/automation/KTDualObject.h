#pragma once

#include "ktlib/automation/KTCOMObject.h"
#include "ktlib/base/KTCode.h"
#include "platform/com/Dual.h"
#include "platform/com/ErrorInfo.h"
#include "platform/com/Exceptions.h"

// An object with an interface of its own, for which it leaves error information.
class KTDualObject : public plat::Implements<KTCOMObject, plat::ISupportErrorInfo> {
public:
    using Implements::Implements;

    virtual const plat::Guid& getDualIID() const = 0;
    HResult interfaceSupportsErrorInfo(const plat::Guid& id) override { return id == getDualIID() ? S_OK : S_FALSE; }

protected:
    // Every member that can fail runs its body in here, because no exception may leave an interface. A body returns
    // nothing or an HResult.
    template <typename Body>
    HResult answer(Body&& body) const
    {
        checkThread();
        try {
            if constexpr (std::is_void_v<std::invoke_result_t<Body>>) {
                body();
                return S_OK;
            } else {
                return body();
            }
        } catch (...) {
            return plat::resultOfException();
        }
    }
};
