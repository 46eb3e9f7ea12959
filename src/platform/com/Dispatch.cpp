#include "platform/com/Dispatch.h"

#include "platform/com/TypeInfo.h"

namespace plat {

HResult IDispatch::getTypeInfo(Ref<ITypeInfo>& out)
{
    out = nullptr;
    return E_NOTIMPL;
}

HResult callMember(IDispatch& object, std::int32_t id, CallKind kind, std::span<const Variant> arguments,
    Variant* result, ExceptionInfo* exception)
{
    static constexpr std::int32_t valueName[] = {dispid::putValue};

    std::vector<Variant> lastFirst(arguments.rbegin(), arguments.rend());
    DispatchArguments passed {lastFirst, {}};
    if (includes(kind, CallKind::put | CallKind::putReference))
        passed.names = valueName;
    return object.invoke(id, kind, passed, result, exception, nullptr);
}

HResult callByName(IDispatch& object, std::u16string_view name, CallKind kind, std::span<const Variant> arguments,
    Variant* result, ExceptionInfo* exception)
{
    std::int32_t id = dispid::unknown;
    const HResult found = object.getIDsOfNames({&name, 1}, &id);
    return failed(found) ? found : callMember(object, id, kind, arguments, result, exception);
}

} // namespace plat
