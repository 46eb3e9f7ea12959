/*
 * Holds descriptions of types as rows that can be looked up by index, id or name and changed at
 * run time. A TypeInfo copies the rows of a constant description, while the names and parameters
 * in them remain views of memory elsewhere. Only names of functions added later are owned here, in
 * m_addedNames, which addFunction() and deleteFunction() keep in step with the rows.
 */
#include "platform/com/TypeInfo.h"

#include "platform/com/LateCall.h"

namespace plat {

TypeInfo::TypeInfo(TypeKind kind, std::u16string_view name, const Guid& id, const Guid& library)
    : m_kind(kind)
    , m_name(name)
    , m_id(id)
    , m_library(library)
{
}

TypeInfo::TypeInfo(const TypeDescription& type, const Guid& library)
    : TypeInfo(type.kind, type.name, type.id, library)
{
    copyMembers(type);
    // Each implemented interface becomes a new object, built by this same constructor, so its own
    // interfaces are copied in turn.
    for (const ImplementedInterface& implemented : type.interfaces)
        addInterface(makeObject<TypeInfo>(*implemented.type, library), implemented.isSource);
}

void TypeInfo::copyMembers(const TypeDescription& type)
{
    // The rows go behind those already present. Their names and parameters still point into the
    // description, which must therefore outlive this object.
    m_functions.insert(m_functions.end(), type.functions.begin(), type.functions.end());
    m_constants.insert(m_constants.end(), type.constants.begin(), type.constants.end());
}

void TypeInfo::addFunction(std::size_t index, FunctionDescription function)
{
    // The row keeps only a view of its name. Each string has its own allocation because a short
    // string stores its characters inside itself, and they would move whenever the vector grew.
    m_addedNames.push_back(std::make_unique<const std::u16string>(function.name));
    function.name = *m_addedNames.back();
    // An index beyond the end appends.
    index = std::min(index, m_functions.size());
    m_functions.insert(m_functions.begin() + static_cast<std::ptrdiff_t>(index), function);
}

static auto isMember(std::int32_t id, CallKind kind)
{
    return
        [id, kind](const FunctionDescription& function) { return function.id == id && includes(kind, function.kind); };
}

bool TypeInfo::deleteFunction(std::int32_t id, CallKind kind)
{
    // Only the first match is removed, even if further functions fit.
    auto found = std::ranges::find_if(m_functions, isMember(id, kind));
    if (found == m_functions.end())
        return false;
    // The address of the characters tells whether the name is one of ours. It must be read before
    // the row is erased, and a name from a constant description matches nothing in m_addedNames.
    const char16_t* name = found->name.data();
    m_functions.erase(found);
    std::erase_if(m_addedNames, [name](const auto& added) { return added->data() == name; });
    return true;
}

void TypeInfo::addInterface(Ref<ITypeInfo> type, bool isSource) { m_interfaces.push_back({std::move(type), isSource}); }

HResult TypeInfo::getAttributes(TypeAttributes& out)
{
    out = {m_kind, m_id, m_library, m_name, static_cast<std::uint32_t>(m_functions.size()),
        static_cast<std::uint32_t>(m_constants.size()), static_cast<std::uint32_t>(m_interfaces.size())};
    return S_OK;
}

template <typename T>
static HResult getRow(const std::vector<T>& rows, std::uint32_t index, const T*& out)
{
    out = index < rows.size() ? &rows[index] : nullptr;
    return out ? S_OK : DISP_E_BADINDEX;
}

HResult TypeInfo::getFunction(std::uint32_t index, const FunctionDescription*& out)
{
    return getRow(m_functions, index, out);
}

HResult TypeInfo::getConstant(std::uint32_t index, const ConstantDescription*& out)
{
    return getRow(m_constants, index, out);
}

HResult TypeInfo::getInterface(std::uint32_t index, Ref<ITypeInfo>& out, bool& isSource)
{
    const Interface* row = nullptr;
    const HResult result = getRow(m_interfaces, index, row);
    // A bad index also clears both outputs, so no earlier value stays behind.
    out = row ? row->type : nullptr;
    isSource = row && row->isSource;
    return result;
}

HResult TypeInfo::getIDsOfNames(std::span<const std::u16string_view> names, std::int32_t* ids)
{
    return findMemberIds(m_functions, names, ids);
}

const TypeDescription* findType(std::span<const TypeDescription* const> types, const Guid& id)
{
    auto found = std::ranges::find(types, id, &TypeDescription::id);
    // A null id finds nothing, even if a type in the list has a null id itself.
    return found == types.end() || id.isNull() ? nullptr : *found;
}

HResult describeType(const TypeDescription& type, Ref<ITypeInfo>& out)
{
    // Callers of the interface expect a result code, so running out of memory is translated here.
    try {
        out = makeObject<TypeInfo>(type);
        return S_OK;
    } catch (const std::bad_alloc&) {
        out = nullptr;
        return E_OUTOFMEMORY;
    }
}

} // namespace plat
