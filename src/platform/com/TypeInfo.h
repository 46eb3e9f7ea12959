#pragma once

#include "platform/com/Dispatch.h"
#include "platform/com/Object.h"

#include <memory>
#include <vector>

// Descriptions of interfaces, classes and enumerations for late-bound callers and script hosts. The tables in
// interfaces/ are generated into constant arrays of these structs.
namespace plat {

struct TypeDescription;

// The type of a parameter or result. A pointer refers to an interface or class, a user-defined type to an
// enumeration; all others are Variant types.
struct TypeReference {
    VariantType type = vt::empty;
    const TypeDescription* referred = nullptr;
};

struct ParameterDescription {
    std::u16string_view name;
    TypeReference type;
    bool isOptional = false;
    bool isReference = false; // the member changes it
};

// Calls a typed member for a late-bound call; see LateCall.h.
using LateDecoder = HResult (*)(IDispatch& object, const void* member, Variant* const* arguments);

// Describes a method, or the getter or one of the setters of a property.
struct FunctionDescription {
    std::int32_t id = dispid::unknown;
    CallKind kind = CallKind::method;
    std::u16string_view name;
    std::span<const ParameterDescription> parameters;
    TypeReference result; // empty for none
    bool isHidden = false;
    bool isSource = false; // it returns an object that raises events
    LateDecoder decoder = nullptr; // null for members that were added at run time
    const void* member = nullptr; // what the decoder calls
};

struct ConstantDescription {
    std::u16string_view name;
    std::int32_t value;
};

struct ImplementedInterface {
    const TypeDescription* type;
    bool isSource; // it is an event interface
};

enum class TypeKind { enumeration, interface, object };

struct TypeDescription {
    TypeKind kind;
    std::u16string_view name;
    Guid id;
    std::span<const FunctionDescription> functions;
    std::span<const ConstantDescription> constants;
    std::span<const ImplementedInterface> interfaces; // of a class, the default one first
};

struct TypeAttributes {
    TypeKind kind = TypeKind::interface;
    Guid id;
    Guid library;
    Bstr name;
    std::uint32_t functions = 0;
    std::uint32_t constants = 0;
    std::uint32_t interfaces = 0;
};

// Pointers returned by the getters are valid until the type is changed or released.
struct ITypeInfo : IUnknown {
    static constexpr Guid iid {"{00020401-0000-0000-C000-000000000046}"};

    virtual HResult getAttributes(TypeAttributes& out) = 0;
    virtual HResult getFunction(std::uint32_t index, const FunctionDescription*& out) = 0;
    virtual HResult getConstant(std::uint32_t index, const ConstantDescription*& out) = 0;
    virtual HResult getInterface(std::uint32_t index, Ref<ITypeInfo>& out, bool& isSource) = 0;
    virtual HResult getIDsOfNames(std::span<const std::u16string_view> names, std::int32_t* ids) = 0;

protected:
    ~ITypeInfo() = default;
};

// A type description that can be changed at run time. It starts empty or as a copy of a constant description.
class TypeInfo final : public Implements<Object, ITypeInfo> {
public:
    explicit TypeInfo(const TypeDescription&, const Guid& library = {});
    TypeInfo(TypeKind, std::u16string_view name, const Guid& id, const Guid& library);

    // Copies the members of a type, keeping their order and ids.
    void copyMembers(const TypeDescription&);
    // The name is copied; parameters must be constant.
    void addFunction(std::size_t index, FunctionDescription);
    bool deleteFunction(std::int32_t id, CallKind); // false when there is none
    void addInterface(Ref<ITypeInfo>, bool isSource);

    HResult getAttributes(TypeAttributes& out) override;
    HResult getFunction(std::uint32_t index, const FunctionDescription*& out) override;
    HResult getConstant(std::uint32_t index, const ConstantDescription*& out) override;
    HResult getInterface(std::uint32_t index, Ref<ITypeInfo>& out, bool& isSource) override;
    HResult getIDsOfNames(std::span<const std::u16string_view> names, std::int32_t* ids) override;

private:
    struct Interface {
        Ref<ITypeInfo> type;
        bool isSource;
    };

    TypeKind m_kind;
    std::u16string m_name;
    Guid m_id;
    Guid m_library;
    std::vector<FunctionDescription> m_functions;
    std::vector<ConstantDescription> m_constants;
    std::vector<Interface> m_interfaces;
    std::vector<std::unique_ptr<const std::u16string>> m_addedNames;
};

// Finds an interface or class by its id in a library's getTypes(). Returns null if it isn't there.
const TypeDescription* findType(std::span<const TypeDescription* const> types, const Guid& id);

// Implements IDispatch::getTypeInfo.
HResult describeType(const TypeDescription&, Ref<ITypeInfo>& out);

} // namespace plat
