#include "platform/com/ErrorInfo.h"

#include "platform/com/Object.h"

namespace plat {

static Bstr& errorSource()
{
    static Bstr name;
    return name;
}

void setErrorSource(std::u16string_view applicationName) { errorSource() = applicationName; }

static thread_local Ref<IErrorInfo> current;

void setErrorInfo(Ref<IErrorInfo> info) { current = std::move(info); }

Ref<IErrorInfo> getErrorInfo() { return std::exchange(current, nullptr); }

Bstr takeErrorDescription()
{
    Bstr description;
    if (const Ref<IErrorInfo> info = getErrorInfo())
        (void)info->getDescription(description);
    return description;
}

namespace {

class ErrorInfo final : public Implements<Object, IErrorInfo> {
public:
    ErrorInfo(const Guid& interfaceId, std::u16string_view description)
        : m_interfaceId(interfaceId)
        , m_source(errorSource())
        , m_description(description)
    {
    }

private:
    Guid getInterfaceId() override { return m_interfaceId; }
    HResult getSource(Bstr& out) override
    {
        out = m_source;
        return S_OK;
    }
    HResult getDescription(Bstr& out) override
    {
        out = m_description;
        return S_OK;
    }

    Guid m_interfaceId;
    Bstr m_source;
    Bstr m_description;
};

} // namespace

Ref<IErrorInfo> makeErrorInfo(const Guid& interfaceId, std::u16string_view description)
{
    return makeObject<ErrorInfo>(interfaceId, description);
}

} // namespace plat
