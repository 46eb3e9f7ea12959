#pragma once

#include "platform/com/Bstr.h"
#include "platform/com/Result.h"
#include "platform/com/Unknown.h"
#include "platform/com/VariantDate.h"

#include <new>
#include <optional>
#include <type_traits>

namespace plat {

struct IDispatch;
class SafeArray;
class Variant;

// The type numbers of a Variant. Hosts and stored files rely on the values. `array` and `byRef` are flags that are
// combined with a type.
using VariantType = std::uint16_t;
namespace vt {
inline constexpr VariantType empty = 0;
inline constexpr VariantType null = 1;
inline constexpr VariantType i2 = 2;
inline constexpr VariantType i4 = 3;
inline constexpr VariantType r4 = 4;
inline constexpr VariantType r8 = 5;
inline constexpr VariantType currency = 6;
inline constexpr VariantType date = 7;
inline constexpr VariantType bstr = 8;
inline constexpr VariantType dispatch = 9;
inline constexpr VariantType error = 10;
inline constexpr VariantType boolean = 11;
inline constexpr VariantType variant = 12; // only by reference or in arrays
inline constexpr VariantType unknown = 13;
inline constexpr VariantType decimal = 14;
inline constexpr VariantType i1 = 16;
inline constexpr VariantType ui1 = 17;
inline constexpr VariantType ui2 = 18;
inline constexpr VariantType ui4 = 19;
inline constexpr VariantType i8 = 20;
inline constexpr VariantType ui8 = 21;
inline constexpr VariantType machineInt = 22; // these two come from hosts and are only compared
inline constexpr VariantType machineUint = 23;
inline constexpr VariantType pointer = 26; // these two occur in type descriptions only
inline constexpr VariantType userDefined = 29;

inline constexpr VariantType array = 0x2000;
inline constexpr VariantType byRef = 0x4000;
inline constexpr VariantType codeMask = 0x0FFF;
} // namespace vt

// A boolean as hosts expect it in memory, where true is -1.
struct VariantBool {
    constexpr VariantBool(bool isTrue = false)
        : value(isTrue ? -1 : 0)
    {
    }
    constexpr operator bool() const { return value != 0; }

    std::int16_t value;
};

struct Currency {
    std::int64_t tenThousandths = 0;
    auto operator<=>(const Currency&) const = default;
};

// A number of up to 96 bits, divided by a power of ten. The query engine also sends dates and times in this form.
struct Decimal {
    std::uint8_t scale = 0; // decimal places, up to 28
    std::uint8_t sign = 0; // 0x80 for a negative number
    std::uint32_t high = 0;
    std::uint64_t low = 0;

    std::int32_t dayNumber() const { return static_cast<std::int32_t>(high); }
    std::int32_t secondsOfDay() const { return static_cast<std::int32_t>(low >> 32); }
    bool operator==(const Decimal&) const = default;
};

// The type number of each C++ type that a Variant holds.
template <typename T>
inline constexpr VariantType variantTypeOf = vt::empty;
template <>
inline constexpr VariantType variantTypeOf<std::int16_t> = vt::i2;
template <>
inline constexpr VariantType variantTypeOf<std::int32_t> = vt::i4;
template <>
inline constexpr VariantType variantTypeOf<float> = vt::r4;
template <>
inline constexpr VariantType variantTypeOf<double> = vt::r8;
template <>
inline constexpr VariantType variantTypeOf<Currency> = vt::currency;
template <>
inline constexpr VariantType variantTypeOf<VariantDate> = vt::date;
template <>
inline constexpr VariantType variantTypeOf<Bstr> = vt::bstr;
template <>
inline constexpr VariantType variantTypeOf<Ref<IDispatch>> = vt::dispatch;
template <>
inline constexpr VariantType variantTypeOf<HResult> = vt::error;
template <>
inline constexpr VariantType variantTypeOf<VariantBool> = vt::boolean;
template <>
inline constexpr VariantType variantTypeOf<Variant> = vt::variant;
template <>
inline constexpr VariantType variantTypeOf<Ref<IUnknown>> = vt::unknown;
template <>
inline constexpr VariantType variantTypeOf<std::int8_t> = vt::i1;
template <>
inline constexpr VariantType variantTypeOf<std::uint8_t> = vt::ui1;
template <>
inline constexpr VariantType variantTypeOf<std::uint16_t> = vt::ui2;
template <>
inline constexpr VariantType variantTypeOf<std::uint32_t> = vt::ui4;
template <>
inline constexpr VariantType variantTypeOf<std::int64_t> = vt::i8;
template <>
inline constexpr VariantType variantTypeOf<std::uint64_t> = vt::ui8;

template <typename T>
inline constexpr bool isVariantValue = variantTypeOf<T> != vt::empty;
template <typename T>
concept VariantValue = isVariantValue<T>;

// A value whose type is known only at run time, as late-bound callers pass it. It owns its content and copies are deep,
// except for values held by reference, which must outlive the Variant.
class Variant {
public:
    Variant() = default; // empty
    template <VariantValue T>
    Variant(T value)
        : m_type(variantTypeOf<T>)
    {
        static_assert(std::is_trivially_copyable_v<T>); // the others have constructors of their own
        new (m_value) T(value);
    }
    template <std::same_as<bool> T>
    Variant(T value)
        : Variant(VariantBool(value))
    {
    }
    // The constants of the object model are passed so.
    template <typename T>
    requires(std::is_enum_v<T>&& std::convertible_to<T, std::int32_t>) Variant(T constant)
        : Variant(std::int32_t(constant))
    {
    }
    template <std::convertible_to<std::u16string_view> Text>
    Variant(const Text& text)
        : Variant(Bstr(text))
    {
    }
    Variant(Bstr text);
    Variant(Decimal value);
    Variant(Ref<IDispatch> object);
    Variant(Ref<IUnknown> object);
    template <std::derived_from<IDispatch> Interface>
    Variant(const Ref<Interface>& object)
        : Variant(Ref<IDispatch>(object))
    {
    }
    Variant(SafeArray array);
    Variant(const Variant&);
    Variant(Variant&& other) noexcept;
    Variant& operator=(Variant other) noexcept;
    ~Variant();

    static Variant null();
    static Variant missing() { return DISP_E_PARAMNOTFOUND; } // represents an omitted optional argument
    template <VariantValue T>
    static Variant reference(T& target)
    {
        return {vt::byRef | variantTypeOf<T>, &target};
    }

    VariantType getType() const { return m_type; }
    bool isMissing() const { return m_type == vt::empty || m_type == vt::error; }

    // Returns the value if it has exactly this type, whether held directly or by reference, and otherwise null.
    template <VariantValue T>
    T* getIf()
    {
        if (m_type == (vt::byRef | variantTypeOf<T>))
            return *std::launder(reinterpret_cast<T**>(m_value));
        if constexpr (!std::is_same_v<T, Variant>) {
            if (m_type == variantTypeOf<T>)
                return std::launder(reinterpret_cast<T*>(m_value));
        }
        return nullptr;
    }
    template <VariantValue T>
    const T* getIf() const
    {
        return const_cast<Variant*>(this)->getIf<T>();
    }

    std::optional<Decimal> getDecimal() const;
    // Returns the array held by this Variant or by the one it refers to, or null.
    const SafeArray* getArray() const;
    SafeArray detachArray(); // requires an array held directly; leaves the Variant empty

    // Returns a copy in which a reference is replaced by the value it refers to.
    Variant dereferenced() const;

private:
    Variant(int type, void* target)
        : m_type(static_cast<VariantType>(type))
    {
        new (m_value) void*(target);
    }

    VariantType m_type = vt::empty;
    std::uint8_t m_scale = 0; // these three belong to decimals
    std::uint8_t m_sign = 0;
    std::uint32_t m_high = 0;
    alignas(8) std::byte m_value[8] {};
};

static_assert(sizeof(Variant) == 16);

// Values of different types are unequal. Numbers, dates and booleans compare by value, objects by pointer, and
// everything else bytewise. Arrays and references can't be compared and throw OleException with E_INVALIDARG.
bool equal(const Variant& a, const Variant& b);

} // namespace plat
