#pragma once

#include "automation/base/VCOMRefusals.h"
#include "ktlib/automation/KTObjectWithProxy.h"
#include "platform/com/MemberIndex.h"
#include "platform/com/TypeInfo.h"

// An automation object has two halves. Its class holds the bodies of the members, as plain functions. A front, which is
// generated from the interface's table, implements the interface: it tests the guard that the row names, calls the
// body, converts the result and turns failures and exceptions into the host's errors.
//
//   get  Name -800 BSTR                       KTString getName();
//   put  Name -800 BSTR if idle               KTCode setName(std::u16string_view);
//   call Add 0xE6 (BSTR name) -> ISection     KTResult<RDSection*> add(std::u16string_view);
//   get  Suppress 0x72 BOOL row               getRow(suppress), setRow(suppress, value); the row is a static member
//
//   makeAutomationObject<CMAreas, IAreasFront>(document)
//
// A body may return nothing or a KTCode; for a member with a result, that value or a KTResult of it. An interface may
// be returned as a pointer to an engine object, whose proxy the host then gets, or as another automation object.

// What must hold before a body runs. The class of the bodies tests it in `KTCode check(VCOMGuard) const`.
enum class VCOMGuard : std::uint8_t {
    none, // written "always" in a table
    alive, // the default: the engine object and its report exist
    idle, // also, no job is running on the report
    design, // also, the section of the object is not being printed
    changeable, // as design, or the host is handling the section's format event
};

// A member *restructures* the report if it may create, move or destroy a part of it. That is refused while the engine
// calls the host from the middle of a change (RDChangeInProgress.h). All methods with the guard idle or design count as
// such, and the rows that are marked "restructures".
bool isChangeInProgress(const KTDualObject&);

// The value of a property that a row describes: a flag, a number or a constant, or a text.
using VCOMValue = std::variant<std::int64_t, KTString>;

inline VCOMValue toRowValue(std::int64_t number) { return number; }
inline VCOMValue toRowValue(std::u16string_view text) { return KTString(text); }

// --- Results

template <typename Result, typename Value>
void giveToHost(Result& result, Value&& value)
{
    result = static_cast<Result>(std::forward<Value>(value));
}
template <typename Result>
void giveToHost(Result& result, VCOMValue&& value)
{
    if constexpr (std::is_same_v<Result, Bstr>)
        result = std::get<KTString>(value);
    else
        result = static_cast<Result>(std::get<std::int64_t>(value));
}
template <typename Interface, std::derived_from<KTObjectWithProxy> Object>
void giveToHost(Ref<Interface>& result, Object*&& object)
{
    result = object ? object->template getInterface<Interface>() : nullptr;
}
template <typename Interface, typename Object>
void giveToHost(Ref<Interface>& result, Ref<Object>&& object)
{
    if (object)
        (void)object->queryInterface(Interface::iid, result.outUntyped());
}

// --- Fronts

HResult toHostResult(const plat::Guid& interfaceId, KTCode);
HResult exceptionToHostResult(const plat::Guid& interfaceId); // of the exception that is being handled
// Names the argument of a late-bound call that has a wrong type.
void tellArgumentFault(std::span<const plat::FunctionDescription>, std::int32_t id, plat::CallKind,
    std::uint32_t badArgument, plat::ExceptionInfo&);

// Keeps an object and its report alive during a call. The host may release both in an event or a task that the call
// handles. It also tells the call's own errors from earlier ones.
class VCOMCallHold {
public:
    explicit VCOMCallHold(KTDualObject&);
    VCOMCallHold(const VCOMCallHold&) = delete;
    ~VCOMCallHold();

private:
    Ref<KTDualObject> m_report;
    Ref<KTDualObject> m_object;
    std::shared_ptr<const KTErrorInfo> m_outerError;
};

// The base of a generated front. It is a member of the object, and shares its identity and its reference count.
template <typename Interface, typename Bodies>
class VCOMFront : public Interface {
public:
    using Implemented = Interface;

    explicit VCOMFront(Bodies& bodies)
        : m_bodies(bodies)
    {
    }

    HResult queryInterface(const plat::Guid& id, void** out) final { return m_bodies.externalQueryInterface(id, out); }
    std::uint32_t addRef() final { return m_bodies.externalAddRef(); }
    std::uint32_t release() final { return m_bodies.externalRelease(); }

    std::uint32_t getTypeInfoCount() final { return 1; }
    HResult getTypeInfo(Ref<plat::ITypeInfo>& out) final { return describeType(*Interface::description, out); }
    HResult getIDsOfNames(std::span<const std::u16string_view> names, std::int32_t* ids) final
    {
        if constexpr (hasNamedMembers) {
            if (names.size() == 1 && m_bodies.findNamedMember(names[0], ids[0]))
                return S_OK;
        }
        try {
            return plat::MemberIndex::of<Interface>().findIds(names, ids);
        } catch (const std::bad_alloc&) { // The first call makes the index.
            return plat::E_OUTOFMEMORY;
        }
    }
    HResult invoke(std::int32_t id, plat::CallKind kind, const plat::DispatchArguments& arguments, Variant* result,
        plat::ExceptionInfo* exception, std::uint32_t* badArgument) final
    {
        if constexpr (hasNamedMembers) {
            if (std::optional<HResult> answer = m_bodies.invokeNamedMember(id, result))
                return *answer;
        }
        const std::span functions = Interface::description->functions;
        std::uint32_t badPlace = 0;
        const HResult answer =
            invokeMember(functions, static_cast<Interface&>(*this), id, kind, arguments, result, exception, &badPlace);
        if (answer == plat::DISP_E_TYPEMISMATCH && exception)
            tellArgumentFault(functions, id, kind, badPlace, *exception);
        if (badArgument)
            *badArgument = badPlace;
        return answer;
    }

protected:
    ~VCOMFront() = default;

    bool isInChange() const { return isChangeInProgress(m_bodies); }

    template <typename Body>
    HResult run(VCOMGuard guard, Body body)
    {
        try {
            std::optional<VCOMCallHold> hold;
            KTCode code;
            if (guard != VCOMGuard::none) {
                hold.emplace(m_bodies);
                code = m_bodies.check(guard);
            }
            if (code.succeeded()) {
                if constexpr (std::is_void_v<decltype(body(m_bodies))>)
                    body(m_bodies);
                else
                    code = body(m_bodies);
            }
            return code.failed() ? toHostResult(Interface::iid, code) : S_OK;
        } catch (...) {
            return exceptionToHostResult(Interface::iid);
        }
    }

    template <typename Result, typename Body>
    HResult run(VCOMGuard guard, Result& result, Body body)
    {
        result = {};
        return run(guard, [&](Bodies& bodies) -> KTCode {
            auto value = body(bodies);
            if constexpr (requires { value.take(); })
                giveToHost(result, TRY(std::move(value)));
            else
                giveToHost(result, std::move(value));
            return success;
        });
    }

private:
    // The Report object also has a late-bound member for each of its sections and objects.
    static constexpr bool hasNamedMembers = requires { &Bodies::findNamedMember; };

    Bodies& m_bodies;
};

// Joins a class of bodies with its fronts. The first front is the one that late-bound callers reach.
template <typename Bodies, typename Front, typename... MoreFronts>
class VCOMObject final : public Bodies {
public:
    template <typename... Arguments>
    explicit VCOMObject(Arguments&&... arguments)
        : Bodies(std::forward<Arguments>(arguments)...)
    {
    }

    const plat::Guid& getDualIID() const override { return Front::iid; }

private:
    void* findInterface(const plat::Guid& id) override
    {
        if (id == IDispatch::iid)
            return static_cast<IDispatch*>(&std::get<Front>(m_fronts));
        void* found = nullptr;
        (void)(find<Front>(id, found) || ... || find<MoreFronts>(id, found));
        return found ? found : Bodies::findInterface(id);
    }

    template <typename One>
    bool find(const plat::Guid& id, void*& found)
    {
        if (id == One::iid)
            found = static_cast<typename One::Implemented*>(&std::get<One>(m_fronts));
        return found != nullptr;
    }

    template <typename>
    Bodies& getBodies()
    {
        return *this;
    }

    std::tuple<Front, MoreFronts...> m_fronts {getBodies<Front>(), getBodies<MoreFronts>()...};
};

// A further front may be given with a base class of the bodies: IReportObjectFront<RDReportObjectProxy>.
template <typename Bodies, template <typename> class Front, typename... MoreFronts, typename... Arguments>
Ref<Bodies> makeAutomationObject(Arguments&&... arguments)
{
    return plat::makeObject<VCOMObject<Bodies, Front<Bodies>, MoreFronts...>>(std::forward<Arguments>(arguments)...);
}
