#include "platform/com/LateCall.h"

#include "platform/com/ErrorInfo.h"
#include "platform/com/Exceptions.h"
#include "platform/com/VariantConversion.h"
#include "platform/com/VariantVisit.h"
#include "platform/files/Text.h"

namespace plat {

HResult findMemberIds(
    std::span<const FunctionDescription> functions, std::span<const std::u16string_view> names, std::int32_t* ids)
{
    if (names.empty())
        return E_INVALIDARG;
    std::fill_n(ids, names.size(), dispid::unknown);

    // The getter and the setter of a property may have different parameters.
    for (const FunctionDescription& function : functions) {
        if (!equalsIgnoreCase(function.name, names.front()))
            continue;
        ids[0] = function.id;
        for (std::size_t i = 1; i < names.size(); ++i) {
            auto found = std::ranges::find_if(function.parameters,
                [&](const ParameterDescription& parameter) { return equalsIgnoreCase(parameter.name, names[i]); });
            if (found != function.parameters.end())
                ids[i] = static_cast<std::int32_t>(found - function.parameters.begin());
        }
    }
    const bool allFound = std::find(ids, ids + names.size(), dispid::unknown) == ids + names.size();
    return allFound ? S_OK : DISP_E_UNKNOWNNAME;
}

namespace {

bool isOmitted(const Variant* value)
{
    const HResult* code = value ? value->getIf<HResult>() : nullptr;
    return !value || (code && *code == DISP_E_PARAMNOTFOUND);
}

// An empty value of the type.
Variant makeDefault(const TypeReference& type)
{
    if (type.type == vt::pointer || type.type == vt::dispatch)
        return Ref<IUnknown>();
    if (type.type == vt::userDefined)
        return std::int32_t {0};
    Variant result;
    visitVariantType(type.type, [&]<typename T>(std::type_identity<T>) { result = T {}; });
    return result;
}

HResult convertObject(Variant& value, const Guid& id)
{
    const bool isNone = value.getType() == vt::empty || value.getType() == vt::null;
    if (isNone)
        value = Ref<IUnknown>();
    HResult result = changeType(value, vt::unknown);
    Ref<IUnknown>* object = value.getIf<Ref<IUnknown>>();
    if (failed(result) || !*object)
        return result;
    Ref<IUnknown> wanted;
    result = (*object)->queryInterface(id, wanted.outUntyped());
    *object = std::move(wanted);
    return result;
}

HResult convertArgument(Variant& value, const TypeReference& type)
{
    value = value.dereferenced();
    switch (type.type) {
    case vt::pointer:
        return convertObject(value, type.referred->id);
    case vt::dispatch:
        return convertObject(value, IDispatch::iid);
    case vt::unknown:
        return convertObject(value, IUnknown::iid);
    case vt::userDefined:
        return changeType(value, vt::i4);
    case vt::ui4:
        // Scripts have signed numbers only, and "no colour" has all bits set.
        if (const std::int32_t* bits = value.getIf<std::int32_t>())
            value = static_cast<std::uint32_t>(*bits);
        [[fallthrough]];
    default:
        return changeType(value, type.type);
    }
}

// Callers have enumerations as the integers that they are.
bool refersTo(const Variant& given, const TypeReference& type)
{
    return given.getType() == (vt::byRef | (type.type == vt::userDefined ? vt::i4 : type.type));
}

// The Variants that a decoder reads: those of the caller where they fit as they are, else converted copies.
class PreparedArguments {
public:
    PreparedArguments(const FunctionDescription& function)
        : m_function(function)
        , m_given(function.parameters.size())
        , m_own(function.parameters.size() + 1)
        , m_passed(function.parameters.size() + 1)
    {
    }

    // Gives each argument its place. DISP_E_BADPARAMCOUNT for too many or too few.
    HResult assign(const DispatchArguments& arguments)
    {
        const std::size_t named = arguments.names.size();
        if (named > arguments.values.size() || arguments.values.size() > m_given.size())
            return DISP_E_BADPARAMCOUNT;
        for (std::size_t i = 0; i < arguments.values.size(); ++i) {
            std::size_t place = arguments.values.size() - 1 - i;
            if (i < named) {
                const std::int32_t name = arguments.names[i];
                place = name == dispid::putValue ? m_given.size() - 1 : static_cast<std::size_t>(name);
                if (place >= m_given.size())
                    return DISP_E_PARAMNOTFOUND;
            }
            if (std::exchange(m_given[place], &arguments.values[i]))
                return DISP_E_BADPARAMCOUNT;
        }
        for (std::size_t i = 0; i < m_given.size(); ++i) {
            if (!m_given[i] && !m_function.parameters[i].isOptional)
                return DISP_E_BADPARAMCOUNT;
        }
        return S_OK;
    }

    // DISP_E_TYPEMISMATCH, with the argument's place, when one can't be converted.
    HResult convert(std::size_t& badPlace)
    {
        for (std::size_t i = 0; i < m_given.size(); ++i) {
            const ParameterDescription& parameter = m_function.parameters[i];
            Variant* given = m_given[i];
            m_passed[i] = &m_own[i];
            if (parameter.type.type == vt::variant) {
                if (given)
                    m_passed[i] = given;
                else
                    m_own[i] = Variant::missing();
            } else if (parameter.isOptional && isOmitted(given)) {
                m_own[i] = makeDefault(parameter.type);
            } else if (parameter.isReference && refersTo(*given, parameter.type)) {
                m_passed[i] = given;
            } else {
                m_own[i] = *given;
                if (failed(convertArgument(m_own[i], parameter.type))) {
                    badPlace = i;
                    return DISP_E_TYPEMISMATCH;
                }
            }
        }
        m_own.back() = makeDefault(m_function.result);
        m_passed.back() = &m_own.back();
        return S_OK;
    }

    Variant* const* get() const { return m_passed.data(); }

    // Hands back what the member wrote.
    void finish(Variant* result)
    {
        for (std::size_t i = 0; i < m_given.size(); ++i) {
            if (!m_function.parameters[i].isReference || m_passed[i] != &m_own[i] || !m_given[i])
                continue;
            if (Variant* referred = m_given[i]->getIf<Variant>())
                *referred = std::move(m_own[i]);
        }
        if (!result)
            return;
        *result = std::move(m_own.back());
        // Members of the object model hand out objects that can be called late themselves.
        if (m_function.result.type == vt::pointer || m_function.result.type == vt::dispatch)
            (void)changeType(*result, vt::dispatch);
    }

private:
    const FunctionDescription& m_function;
    std::vector<Variant*> m_given; // null where omitted
    std::vector<Variant> m_own; // the result comes last
    std::vector<Variant*> m_passed;
};

// Returns the member's result. Error information left by an earlier failure doesn't belong to this call.
HResult callTyped(const FunctionDescription& function, IDispatch& object, const PreparedArguments& arguments)
{
    setErrorInfo(nullptr);
    try {
        return function.decoder(object, function.member, arguments.get());
    } catch (...) {
        return resultOfException();
    }
}

void tellWhy(HResult code, ExceptionInfo& exception)
{
    exception.code = code;
    if (const Ref<IErrorInfo> info = getErrorInfo()) {
        (void)info->getSource(exception.source);
        (void)info->getDescription(exception.description);
    }
}

} // namespace

HResult invokeMember(std::span<const FunctionDescription> functions, IDispatch& object, std::int32_t id, CallKind kind,
    const DispatchArguments& arguments, Variant* result, ExceptionInfo* exception, std::uint32_t* badArgument)
try {
    // Some hosts know the name of an object by this number.
    if (id == static_cast<std::int32_t>(0x80010000))
        id = dispid::name;
    auto function = std::ranges::find_if(functions, [&](const FunctionDescription& candidate) {
        return candidate.id == id && includes(kind, candidate.kind) && candidate.decoder;
    });
    if (function == functions.end())
        return DISP_E_MEMBERNOTFOUND;

    PreparedArguments prepared(*function);
    std::size_t badPlace = 0;
    HResult answer = prepared.assign(arguments);
    if (!failed(answer))
        answer = prepared.convert(badPlace);
    if (failed(answer)) {
        if (badArgument)
            *badArgument = static_cast<std::uint32_t>(badPlace);
        return answer;
    }

    answer = callTyped(*function, object, prepared);
    if (failed(answer)) {
        if (exception)
            tellWhy(answer, *exception);
        return DISP_E_EXCEPTION;
    }
    prepared.finish(result);
    return answer;
} catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
}

} // namespace plat
