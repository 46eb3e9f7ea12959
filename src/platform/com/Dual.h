#pragma once

#include "platform/com/LateCall.h"

namespace plat {

// Adds interfaces of the object model, which are generated from the tables in interfaces/. The class overrides their
// typed members. Late-bound callers reach the members of the first interface by name or id.
//
//   class Clock final : public Dual<Object, IClock> { HResult get_Hour(std::int32_t& result) override; … };
template <typename Base, typename Interface, typename... More>
class Dual : public Implements<Base, Interface, More...> {
public:
    using Implements<Base, Interface, More...>::Implements;

    std::uint32_t getTypeInfoCount() override { return 1; }
    HResult getTypeInfo(Ref<ITypeInfo>& out) override { return describeType(*Interface::description, out); }
    HResult getIDsOfNames(std::span<const std::u16string_view> names, std::int32_t* ids) override
    {
        return findMemberIds(Interface::description->functions, names, ids);
    }
    HResult invoke(std::int32_t id, CallKind kind, const DispatchArguments& arguments, Variant* result,
        ExceptionInfo* exception, std::uint32_t* badArgument) override
    {
        this->checkThread();
        return invokeMember(Interface::description->functions, static_cast<Interface&>(*this), id, kind, arguments,
            result, exception, badArgument);
    }

protected:
    void* findInterface(const Guid& id) override
    {
        if (id == IDispatch::iid)
            return static_cast<IDispatch*>(static_cast<Interface*>(this));
        return Implements<Base, Interface, More...>::findInterface(id);
    }
};

} // namespace plat
