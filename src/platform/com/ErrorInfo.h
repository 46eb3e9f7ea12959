#pragma once

#include "platform/com/Bstr.h"
#include "platform/com/Unknown.h"

namespace plat {

// What the last failed interface method has to say. The query engine's objects answer further interfaces.
struct IErrorInfo : IUnknown {
    static constexpr Guid iid {"{1CF2B120-547D-101B-8E65-08002B2BD119}"};

    virtual Guid getInterfaceId() = 0; // of the interface whose method failed
    virtual HResult getSource(Bstr& out) = 0;
    virtual HResult getDescription(Bstr& out) = 0;

protected:
    ~IErrorInfo() = default;
};

// Tells for which of its interfaces an object leaves error information: S_OK or S_FALSE.
struct ISupportErrorInfo : IUnknown {
    static constexpr Guid iid {"{DF0B3D60-548F-101B-8E65-08002B2BD119}"};

    virtual HResult interfaceSupportsErrorInfo(const Guid& id) = 0;

protected:
    ~ISupportErrorInfo() = default;
};

// Each thread keeps one error object. Taking it empties the place.
void setErrorInfo(Ref<IErrorInfo> info);
Ref<IErrorInfo> getErrorInfo();
Bstr takeErrorDescription(); // of the error object that is there; empty without one

// An error object whose source is the application's name.
Ref<IErrorInfo> makeErrorInfo(const Guid& interfaceId, std::u16string_view description);
void setErrorSource(std::u16string_view applicationName); // once, at the start of the module

} // namespace plat
