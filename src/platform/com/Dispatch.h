#pragma once

#include "platform/com/Variant.h"

#include <span>
#include <string_view>

namespace plat {

struct ITypeInfo;

// How a member is called. Callers may combine the bits where they can't tell a method from a property.
enum class CallKind : std::uint16_t { method = 1, get = 2, put = 4, putReference = 8 };
constexpr CallKind operator|(CallKind a, CallKind b)
{
    return static_cast<CallKind>(static_cast<std::uint16_t>(a) | static_cast<std::uint16_t>(b));
}
constexpr bool includes(CallKind kinds, CallKind kind)
{
    return (static_cast<std::uint16_t>(kinds) & static_cast<std::uint16_t>(kind)) != 0;
}

// Ids of members with a meaning of their own.
namespace dispid {
inline constexpr std::int32_t value = 0; // the default member
inline constexpr std::int32_t unknown = -1;
inline constexpr std::int32_t putValue = -3; // identifies the new value among the arguments of a put
inline constexpr std::int32_t newEnum = -4;
inline constexpr std::int32_t name = -800;
} // namespace dispid

// The arguments are in reverse order, and named ones come before the others. A name is an id that getIDsOfNames
// returned for a parameter, or dispid::putValue.
struct DispatchArguments {
    std::span<Variant> values;
    std::span<const std::int32_t> names;
};

// Describes a failure inside a member.
struct ExceptionInfo {
    HResult code = S_OK;
    Bstr source;
    Bstr description;
};

// An object whose members can be called by name or id (late binding).
struct IDispatch : IUnknown {
    static constexpr Guid iid {"{00020400-0000-0000-C000-000000000046}"};

    virtual std::uint32_t getTypeInfoCount() { return 0; } // 1 if getTypeInfo returns a type
    virtual HResult getTypeInfo(Ref<ITypeInfo>& out);
    // The first name is that of a member, and the others are its parameters; case is ignored. A name that isn't found
    // gets dispid::unknown, and the result is DISP_E_UNKNOWNNAME.
    virtual HResult getIDsOfNames(std::span<const std::u16string_view> names, std::int32_t* ids) = 0;
    // `result`, `exception` and `badArgument`, the position of an argument of the wrong type, may be null.
    virtual HResult invoke(std::int32_t id, CallKind kind, const DispatchArguments& arguments, Variant* result,
        ExceptionInfo* exception, std::uint32_t* badArgument) = 0;

protected:
    ~IDispatch() = default;
};

// These call a member with the arguments in their natural order. The value of a put comes last.
HResult callMember(IDispatch& object, std::int32_t id, CallKind kind, std::span<const Variant> arguments = {},
    Variant* result = nullptr, ExceptionInfo* exception = nullptr);
HResult callByName(IDispatch& object, std::u16string_view name, CallKind kind, std::span<const Variant> arguments = {},
    Variant* result = nullptr, ExceptionInfo* exception = nullptr);

} // namespace plat
