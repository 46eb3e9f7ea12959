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

// The type numbers of a Variant. Hosts and stored forms know them as numbers, and two of them combine by "|".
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
inline constexpr VariantType pointer = 26; // these two stand in type descriptions only
inline constexpr VariantType userDefined = 29;

inline constexpr VariantType array = 0x2000;
inline constexpr VariantType byRef = 0x4000;
inline constexpr VariantType codeMask = 0x0FFF;
} // namespace vt

// True is -1 where a host may look at the bits.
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

// A value whose type is known only while the program runs, as late callers pass it. It owns what it holds: copies
// are deep, but for values held by reference, whose owner must outlive the Variant.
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
    static Variant missing() { return DISP_E_PARAMNOTFOUND; } // stands for an omitted optional argument
    template <VariantValue T>
    static Variant reference(T& target)
    {
        return {vt::byRef | variantTypeOf<T>, &target};
    }

    VariantType getType() const { return m_type; }
    bool isMissing() const { return m_type == vt::empty || m_type == vt::error; }

    // The value when it is of exactly this type, held here or by reference; else null.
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
    template <typename T>
    const T* getIf() const
    {
        return const_cast<Variant*>(this)->getIf<T>();
    }

    std::optional<Decimal> getDecimal() const;
    // The array held here, or by the Variant that this one refers to; else null.
    const SafeArray* getArray() const;
    SafeArray detachArray(); // there must be one held here; the Variant is empty afterwards

    // The value itself in place of a reference to it.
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

// Values of different types are unequal. Numbers, dates and flags compare by value, objects by pointer, texts and
// the rest bytewise. Arrays and references have no rule: OleException with E_INVALIDARG.
bool equal(const Variant& a, const Variant& b);

// Converts in place; on a failure the value stays as it was. DISP_E_OVERFLOW: out of range. DISP_E_TYPEMISMATCH: no
// such conversion, or a text that doesn't read as the type. Numbers and dates are written as the user's locale has it,
// flags as -1 and 0. Halves are rounded to the even neighbour.
HResult changeType(Variant& value, VariantType type);

} // namespace plat
