#pragma once

#include "ktlib/automation/KTCOMObject.h"
#include "ktlib/base/KTCode.h"
#include "platform/com/Dual.h"
#include "platform/com/ErrorInfo.h"

// An object with an interface of its own, for which it leaves error information.
class KTDualObject : public plat::Implements<KTCOMObject, plat::ISupportErrorInfo> {
public:
    using Implements::Implements;

    virtual const plat::Guid& getDualIID() const = 0;
    HResult interfaceSupportsErrorInfo(const plat::Guid& id) override { return id == getDualIID() ? S_OK : S_FALSE; }

protected:
    // Every member that can fail runs its body in here, because no exception may leave an interface. A body returns
    // nothing, an HResult, or an engine's code, which becomes the host's error.
    template <typename Body>
    HResult answer(Body&& body) const
    {
        checkThread();
        try {
            using Given = std::invoke_result_t<Body>;
            if constexpr (std::is_void_v<Given>) {
                body();
                return S_OK;
            } else {
                return resultOf(body());
            }
        } catch (...) {
            return resultOfException();
        }
    }

    HResult resultOf(KTCode) const;
    HResult resultOf(HResult result) const { return result; }

private:
    HResult resultOfException() const;
};

// Adds an interface made from a table in interfaces/. Its members are all that is left to write:
//
//   class CMPages final : public KTDual<KTCollection, IPages> {
//       HResult get_Count(std::int32_t& result) override;
//       …
template <typename Base, typename Interface, typename... More>
class KTDual : public plat::Dual<Base, Interface, More...> {
public:
    using plat::Dual<Base, Interface, More...>::Dual;

    const plat::Guid& getDualIID() const override { return Interface::iid; }
};
