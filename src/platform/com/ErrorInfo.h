#pragma once

#include "platform/com/Bstr.h"
#include "platform/com/Unknown.h"

namespace plat {

// Describes the last failure of an interface method. The query engine's error objects implement further interfaces.
struct IErrorInfo : IUnknown {
    static constexpr Guid iid {"{1CF2B120-547D-101B-8E65-08002B2BD119}"};

    virtual Guid getInterfaceId() = 0; // of the interface whose method failed
    virtual HResult getSource(Bstr& out) = 0;
    virtual HResult getDescription(Bstr& out) = 0;

protected:
    ~IErrorInfo() = default;
};

// Reports whether an object sets error information for an interface, by returning S_OK or S_FALSE.
struct ISupportErrorInfo : IUnknown {
    static constexpr Guid iid {"{DF0B3D60-548F-101B-8E65-08002B2BD119}"};

    virtual HResult interfaceSupportsErrorInfo(const Guid& id) = 0;

protected:
    ~ISupportErrorInfo() = default;
};

// Each thread has one current error object. getErrorInfo returns and clears it.
void setErrorInfo(Ref<IErrorInfo> info);
Ref<IErrorInfo> getErrorInfo();
Bstr takeErrorDescription(); // clears the current error object; empty if there is none

// Creates an error object whose source is the application's name.
Ref<IErrorInfo> makeErrorInfo(const Guid& interfaceId, std::u16string_view description);
void setErrorSource(std::u16string_view applicationName); // called once when the module starts

} // namespace plat
