/*
 * Compares two ways into the same member. CheckRows takes a row of the table, makes the typed call
 * and then the late one, and both end in Recorder::record, which notes the arguments and answers
 * with samples. Both ways draw their values from the sampleOf overloads, so equal records mean
 * that nothing was lost or converted wrongly. What comes back is gathered in the global `outputs`,
 * which has to be emptied between the two calls.
 */
#pragma once

#include "platform/com/Dual.h"
#include "platform/com/SafeArray.h"
#include "platform/com/VariantConversion.h"
#include "platform/files/Text.h"

// Checks every row of an interface table: the typed call, the late call and the type information must agree. The
// generated Recorders.h gives an implementation of each interface that tells a Recorder how its members are called,
// and a typed call of each member.

// Exposes every interface, as the one object that is passed as an argument and comes back as a result.
class SampleObject final : public plat::IDispatch {
public:
    // Answers any id with the same pointer. References are not counted here or below, because the
    // object is a global that must not be deleted.
    plat::HResult queryInterface(const plat::Guid&, void** out) override
    {
        *out = this;
        return plat::S_OK;
    }
    std::uint32_t addRef() override { return 1; }
    std::uint32_t release() override { return 1; }
    plat::HResult getIDsOfNames(std::span<const std::u16string_view>, std::int32_t*) override
    {
        return plat::E_NOTIMPL;
    }
    plat::HResult invoke(std::int32_t, plat::CallKind, const plat::DispatchArguments&, plat::Variant*,
        plat::ExceptionInfo*, std::uint32_t*) override
    {
        return plat::E_NOTIMPL;
    }
};
inline SampleObject sampleObject;

// What is passed for a parameter of a type, and what members write as a result.
inline void sampleOf(bool& out) { out = true; }
inline void sampleOf(std::int16_t& out) { out = -7; }
// Too large for 16 bits, so a parameter that is narrowed on its way shows up: 70000 would become
// 4464.
inline void sampleOf(std::int32_t& out) { out = 70000; }
// The late sample for this type is the signed -1, which has the same 32 bits.
inline void sampleOf(std::uint32_t& out) { out = 0xFFFFFFFF; }
inline void sampleOf(double& out) { out = 1.5; }
inline void sampleOf(plat::VariantDate& out) { out.days = -1.25; }
inline void sampleOf(plat::Currency& out) { out.tenThousandths = 123456; }
inline void sampleOf(std::u16string_view& out) { out = u"text"; }
inline void sampleOf(plat::Bstr& out) { out = u"text"; }
inline void sampleOf(plat::Variant& out) { out = u"anything"; }
inline void sampleOf(const plat::Variant&) { } // an argument that members can't write
template <typename E>
requires std::is_enum_v<E>
void sampleOf(E& out) { out = static_cast<E>(3); }
template <typename Interface>
void sampleOf(Interface*& out)
{
    // The temporary reference is released at the end of this statement. The bare pointer stays
    // valid only because sampleObject is static and ignores the release.
    out = plat::query<Interface>(&sampleObject).get();
}
template <typename Interface>
void sampleOf(plat::Ref<Interface>& out)
{
    out = plat::query<Interface>(&sampleObject);
}

// Brings typed values into the form in which both ways can be compared: enumerations become 32-bit
// integers, and bare pointers and references to objects both become IDispatch. Other types convert
// to a Variant by themselves.
template <typename T>
plat::Variant toVariant(const T& value)
{
    if constexpr (std::is_enum_v<T>)
        return static_cast<std::int32_t>(value);
    else if constexpr (std::is_pointer_v<T>)
        return plat::query<plat::IDispatch>(value);
    else if constexpr (requires { value.get(); })
        return plat::query<plat::IDispatch>(value.get());
    else
        return value;
}

struct RecordedCall {
    std::u16string member;
    std::vector<plat::Variant> arguments;
};

template <typename Interface>
class Recorder : public plat::Dual<plat::Object, Interface> {
public:
    // Each call overwrites this, so a caller that wants to compare two calls has to copy the
    // first.
    RecordedCall last;

protected:
    template <typename... P>
    plat::HResult record(const char16_t* member, P&... arguments)
    {
        // The arguments are noted before the next line writes the samples into them. In the other
        // order an output parameter would be recorded with its result instead of what the caller
        // passed.
        last = {member, {toVariant(arguments)...}};
        (sampleOf(arguments), ...);
        return plat::S_OK;
    }
};

// Calls a member with a sample for each argument. What it wrote is added to `outputs`.
inline std::vector<plat::Variant> outputs;

template <typename P>
struct TypedArgument {
    // True for a plain reference such as std::int32_t&, false for values, pointers and const
    // references such as const Variant&. Inputs get a sample before the call, outputs start as an
    // empty value and are kept after it.
    static constexpr bool isOutput = std::is_reference_v<P> && !std::is_const_v<std::remove_reference_t<P>>;

    TypedArgument()
    {
        if constexpr (!isOutput)
            sampleOf(value);
    }
    // For a reference parameter this is `value` itself, so that the member writes into it and
    // keep() finds the result there.
    P get() { return value; }
    void keep()
    {
        if constexpr (isOutput)
            outputs.push_back(toVariant(value));
    }

    std::remove_cvref_t<P> value {};
};

// The parameter types are taken from the member's signature. The temporaries that hold the
// arguments live until the lambda has returned, so references into them are good for the call and
// for keep(), which adds the outputs in the order of the parameters.
template <typename Base, typename Interface, typename... P>
void callWithSamples(Base& object, plat::HResult (Interface::*member)(P...))
{
    [&](TypedArgument<P>&&... arguments) {
        EXPECT_EQ((object.*member)(arguments.get()...), plat::S_OK);
        (arguments.keep(), ...);
    }(TypedArgument<P>()...);
}

// The same sample as a late caller passes it.
inline plat::Variant lateSample(const plat::ParameterDescription& parameter)
{
    // Passed as IUnknown although the member wants a particular interface, so the late call has to
    // query for it.
    if (parameter.type.type == plat::vt::pointer || parameter.type.type == plat::vt::unknown)
        return plat::Ref<plat::IUnknown>(&sampleObject);
    if (parameter.type.type == plat::vt::userDefined)
        return std::int16_t {3}; // enumerations are converted
    plat::Variant result;
    // The type comes in as an argument so that the compiler can deduce T. The value is the one
    // that the typed call uses.
    auto sample = [&]<typename T>(std::type_identity<T>) {
        T value {};
        sampleOf(value);
        result = toVariant(value);
    };
    switch (parameter.type.type) {
    case plat::vt::i2:
        sample(std::type_identity<std::int16_t>());
        break;
    case plat::vt::i4:
        sample(std::type_identity<std::int32_t>());
        break;
    case plat::vt::r8:
        sample(std::type_identity<double>());
        break;
    case plat::vt::currency:
        sample(std::type_identity<plat::Currency>());
        break;
    case plat::vt::date:
        sample(std::type_identity<plat::VariantDate>());
        break;
    case plat::vt::bstr:
        sample(std::type_identity<plat::Bstr>());
        break;
    case plat::vt::dispatch:
        sample(std::type_identity<plat::Ref<plat::IDispatch>>());
        break;
    case plat::vt::boolean:
        sample(std::type_identity<bool>());
        break;
    case plat::vt::variant:
        sample(std::type_identity<plat::Variant>());
        break;
    case plat::vt::ui4:
        result = std::int32_t {-1}; // scripts know signed numbers only
        break;
    default:
        // A type without a case fails the test instead of passing an empty value unnoticed.
        ADD_FAILURE() << "no sample for type " << parameter.type.type;
    }
    return result;
}

inline bool allEqual(const std::vector<plat::Variant>& a, const std::vector<plat::Variant>& b)
{
    // Lists of different lengths are unequal too, so an output that is missing on one side is
    // noticed.
    return std::ranges::equal(a, b, plat::equal);
}

// Cuts each unit to one char, which is fit for names in ASCII only.
inline std::string narrow(std::u16string_view text) { return std::string(text.begin(), text.end()); }

// A late call with samples, and with none for optional arguments if wanted.
enum class Optional { given, omitted };
template <typename Object>
void callLate(Object& object, const plat::FunctionDescription& row, Optional optional)
{
    // Has its full size from the start, because the arguments refer to its elements and growing
    // would move them. One place for each parameter keeps the indexes the same, also when some are
    // omitted.
    std::vector<plat::Variant> places(row.parameters.size());
    std::vector<plat::Variant> arguments;
    for (std::size_t i = 0; i < row.parameters.size(); ++i) {
        const plat::ParameterDescription& parameter = row.parameters[i];
        if (optional == Optional::omitted && parameter.isOptional)
            continue; // only the value of a put may follow, and that one has a name
        arguments.push_back(parameter.isReference ? plat::Variant::reference(places[i]) : lateSample(parameter));
    }
    plat::Variant result;
    EXPECT_EQ(callMember(object, row.id, row.kind, arguments, &result), plat::S_OK);
    // Outputs first and the result last, as the typed call lists them; allEqual compares by
    // position.
    for (std::size_t i = 0; i < row.parameters.size(); ++i) {
        if (row.parameters[i].isReference)
            outputs.push_back(places[i]);
    }
    if (result.getType() == plat::vt::unknown)
        (void)changeType(result, plat::vt::dispatch); // to be compared with the typed one
    if (row.result.type != plat::vt::empty)
        outputs.push_back(result);
}

struct CheckRows {
    template <typename Interface, template <typename> class RecorderOf>
    void operator()() const
    {
        using Recorded = RecorderOf<Recorder<Interface>>;
        std::span<const plat::FunctionDescription> rows = Interface::description->functions;
        // The index of a row is also the index of its typed call, so the loop must not start with
        // tables of different lengths.
        ASSERT_EQ(rows.size(), std::size(Recorded::typedCalls));
        auto object = plat::makeObject<Recorded>();
        plat::Ref<plat::ITypeInfo> type;
        EXPECT_EQ(object->getTypeInfo(type), plat::S_OK);

        for (std::size_t i = 0; i < rows.size(); ++i) {
            SCOPED_TRACE(narrow(Interface::description->name) + " " + narrow(rows[i].name));

            outputs.clear();
            Recorded::typedCalls[i](*object);
            RecordedCall typed = object->last;
            // Leaves `outputs` empty for the late call.
            std::vector<plat::Variant> typedOutputs = std::exchange(outputs, {});
            // Leading underscores of the row's name are ignored, and the recorded name may have a
            // prefix: a row _Item would match get_Item.
            EXPECT_TRUE(typed.member.ends_with(rows[i].name.substr(rows[i].name.find_first_not_of(u'_'))));

            callLate(*object, rows[i], Optional::given);
            EXPECT_EQ(object->last.member, typed.member);
            EXPECT_TRUE(allEqual(object->last.arguments, typed.arguments));
            EXPECT_TRUE(allEqual(outputs, typedOutputs));

            // What this call adds to `outputs` is not compared, and the next row clears it. Its
            // purpose is to show what the member gets for an argument that is left out.
            callLate(*object, rows[i], Optional::omitted);
            for (std::size_t place = 0; place < rows[i].parameters.size(); ++place) {
                const plat::ParameterDescription& parameter = rows[i].parameters[place];
                if (parameter.isOptional && parameter.type.type == plat::vt::variant) {
                    // An omitted variant arrives as this error value and not as an empty one.
                    EXPECT_TRUE(plat::equal(object->last.arguments[place], plat::HResult {0x80020004}));
                }
            }

            const plat::FunctionDescription* described = nullptr;
            EXPECT_EQ(type->getFunction(static_cast<std::uint32_t>(i), described), plat::S_OK);
            EXPECT_EQ(described->id, rows[i].id);
            std::int32_t id = 0;
            std::u16string shouted = plat::toUpper(described->name);
            // Only a view, so the string in upper case has to outlive the lookup.
            std::u16string_view name = shouted;
            EXPECT_EQ(object->getIDsOfNames({&name, 1}, &id), plat::S_OK);
            EXPECT_EQ(id, rows[i].id);
        }
    }
};
