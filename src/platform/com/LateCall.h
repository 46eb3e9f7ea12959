#pragma once

#include "platform/com/TypeInfo.h"

// Late-bound calls identify a member by its id and pass the arguments as Variants. `invokeMember` finds the member's
// description, converts each argument to the declared type, and passes them to the decoder, which calls the typed
// member. There is one decoder for each distinct signature. Only the sources generated from interfaces/ need them.
namespace plat {

// Finds the ids of a member and its parameters, for IDispatch::getIDsOfNames.
HResult findMemberIds(
    std::span<const FunctionDescription> functions, std::span<const std::u16string_view> names, std::int32_t* ids);

// Implements IDispatch::invoke. `object` must be the interface that `functions` describes.
HResult invokeMember(std::span<const FunctionDescription> functions, IDispatch& object, std::int32_t id, CallKind kind,
    const DispatchArguments& arguments, Variant* result, ExceptionInfo* exception, std::uint32_t* badArgument);

// Passes one argument from its Variant, which already has the right type, to a parameter of type P. Objects are held as
// Ref<IUnknown>, whatever their interface is.
template <typename P>
struct PassedArgument {
    Variant& value;

    P get() { return *value.getIf<std::remove_reference_t<P>>(); }
    void finish() { }
};

template <>
struct PassedArgument<std::u16string_view> {
    Variant& value;

    std::u16string_view get() { return value.getIf<Bstr>()->view(); }
    void finish() { }
};

template <>
struct PassedArgument<bool> {
    Variant& value;

    bool get() { return *value.getIf<VariantBool>(); }
    void finish() { }
};

template <>
struct PassedArgument<const Variant&> {
    Variant& value;

    const Variant& get() { return value; }
    void finish() { }
};

template <>
struct PassedArgument<Variant&> {
    Variant& value;

    Variant& get()
    {
        Variant* referred = value.getIf<Variant>();
        return referred ? *referred : value;
    }
    void finish() { }
};

template <typename E>
requires std::is_enum_v<E>
struct PassedArgument<E> {
    Variant& value;

    E get() { return static_cast<E>(*value.getIf<std::int32_t>()); }
    void finish() { }
};

template <typename Interface>
struct PassedArgument<Interface*> {
    Variant& value;

    Interface* get() { return reinterpret_cast<Interface*>(value.getIf<Ref<IUnknown>>()->get()); }
    void finish() { }
};

// An output of a type that no Variant can hold is written to a temporary and copied back afterwards.
template <>
struct PassedArgument<bool&> {
    Variant& value;
    bool place = *value.getIf<VariantBool>();

    bool& get() { return place; }
    void finish() { *value.getIf<VariantBool>() = place; }
};

template <typename E>
requires std::is_enum_v<E>
struct PassedArgument<E&> {
    Variant& value;
    E place = static_cast<E>(*value.getIf<std::int32_t>());

    E& get() { return place; }
    void finish() { *value.getIf<std::int32_t>() = static_cast<std::int32_t>(place); }
};

template <typename Interface>
struct PassedArgument<Ref<Interface>&> {
    explicit PassedArgument(Variant& its)
        : value(its)
    {
        new (place) Ref<Interface>();
    }

    Ref<Interface>& get() { return *std::launder(reinterpret_cast<Ref<Interface>*>(place)); }
    void finish() { *value.getIf<Ref<IUnknown>>() = Ref<IUnknown>::adopt(reinterpret_cast<IUnknown*>(get().detach())); }

    Variant& value;
    // The interface may be an incomplete type. Its reference can then be moved, but not released.
    alignas(Ref<Interface>) std::byte place[sizeof(Ref<Interface>)];
};

template <typename... P>
struct LateSignature {
    using Member = HResult (IDispatch::*)(P...);

    static HResult decode(IDispatch& object, const void* member, Variant* const* arguments)
    {
        return call(object, *static_cast<const Member*>(member), arguments, std::index_sequence_for<P...>());
    }

private:
    template <std::size_t... i>
    static HResult call(
        IDispatch& object, Member member, [[maybe_unused]] Variant* const* arguments, std::index_sequence<i...>)
    {
        return callWith(object, member, PassedArgument<P> {*arguments[i]}...);
    }

    static HResult callWith(IDispatch& object, Member member, PassedArgument<P>&&... passed)
    {
        HResult result = (object.*member)(passed.get()...);
        (passed.finish(), ...);
        return result;
    }
};

// Provides the decoder and the member pointer for a FunctionDescription: LateMember<&IReport::get_Areas>.
template <auto member>
struct LateMember;
template <typename Interface, typename... P, HResult (Interface::*member)(P...)>
struct LateMember<member> {
    static constexpr auto place = static_cast<typename LateSignature<P...>::Member>(member);
    static constexpr LateDecoder decoder = LateSignature<P...>::decode;
};

} // namespace plat
