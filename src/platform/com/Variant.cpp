/*
 * Keeps values of many types in eight raw bytes, whose meaning depends on the type number alone; a
 * decimal also fills the fields beside them. The constructors build a string, an object reference
 * or an array holder in place, and heldBy() later tells the copy constructor and the destructor
 * which of these to copy or destroy. The type and the bytes must therefore change together. Moving
 * and assigning carry the bytes over as they are, while getArray() and dereferenced() also follow
 * references to other values.
 */
#include "platform/com/Variant.h"

#include "platform/com/Exceptions.h"
#include "platform/com/SafeArray.h"
#include "platform/com/VariantVisit.h"

namespace plat {

namespace {

// These are the types that a Variant must copy and destroy. All others are plain bits.
enum class Held { bits, text, object, array };

// The order of the tests matters. A string held by reference has the type 0x4008 and is only a
// pointer to someone else's Bstr, so the flag must be seen first, or the destructor would destroy
// a string that this Variant doesn't own.
Held heldBy(VariantType type)
{
    if (type & vt::byRef)
        return Held::bits;
    if (type & vt::array)
        return Held::array;
    if (type == vt::bstr)
        return Held::text;
    // A Ref<IDispatch> and a Ref<IUnknown> look the same: one pointer to an object that counts its references.
    return type == vt::dispatch || type == vt::unknown ? Held::object : Held::bits;
}

using Array = std::unique_ptr<SafeArray>;

template <typename T>
T& valueAt(std::byte* place)
{
    return *std::launder(reinterpret_cast<T*>(place));
}
template <typename T>
const T& valueAt(const std::byte* place)
{
    return *std::launder(reinterpret_cast<const T*>(place));
}

} // namespace

Variant::Variant(Bstr text)
    : m_type(vt::bstr)
{
    new (m_value) Bstr(std::move(text));
}

// The 96 bits don't fit into m_value, so the upper 32 go into m_high. Together with the type,
// scale and sign this fills exactly 16 bytes.
Variant::Variant(Decimal value)
    : m_type(vt::decimal)
    , m_scale(value.scale)
    , m_sign(value.sign)
    , m_high(value.high)
{
    new (m_value) std::uint64_t(value.low);
}

Variant::Variant(Ref<IDispatch> object)
    : m_type(vt::dispatch)
{
    new (m_value) Ref<IDispatch>(std::move(object));
}

Variant::Variant(Ref<IUnknown> object)
    : m_type(vt::unknown)
{
    new (m_value) Ref<IUnknown>(std::move(object));
}

// The element type is read before the body moves the array away. An array of 32-bit integers, for
// example, gets the type 0x2003.
Variant::Variant(SafeArray array)
    : m_type(vt::array | array.getElementType())
{
    // Only a pointer fits into m_value, so the array itself lives on the heap.
    new (m_value) Array(std::make_unique<SafeArray>(std::move(array)));
}

Variant::Variant(const Variant& other)
    : m_type(other.m_type)
    , m_scale(other.m_scale)
    , m_sign(other.m_sign)
    , m_high(other.m_high)
{
    switch (heldBy(m_type)) {
    case Held::bits:
        // This also copies references, so both Variants then point to the same target.
        std::memcpy(m_value, other.m_value, sizeof m_value);
        break;
    case Held::text:
        new (m_value) Bstr(valueAt<Bstr>(other.m_value));
        break;
    case Held::object:
        // This adds a reference to the object, which the copy's destructor releases.
        new (m_value) Ref<IUnknown>(valueAt<Ref<IUnknown>>(other.m_value));
        break;
    case Held::array:
        new (m_value) Array(std::make_unique<SafeArray>(*valueAt<Array>(other.m_value)));
        break;
    }
}

// All that a Variant can hold may be moved as bits.
Variant::Variant(Variant&& other) noexcept
    : m_type(std::exchange(other.m_type, vt::empty))
    , m_scale(other.m_scale)
    , m_sign(other.m_sign)
    , m_high(other.m_high)
{
    // The other Variant still has the same bytes, but its type is now empty, so its destructor
    // leaves them alone and the content has one owner.
    std::memcpy(m_value, other.m_value, sizeof m_value);
}

Variant& Variant::operator=(Variant other) noexcept
{
    // The parameter is already a copy or a moved value, so nothing can fail from here on. It takes
    // the old content with it and destroys that on return, which also makes assignment to itself
    // work.
    std::swap(m_type, other.m_type);
    std::swap(m_scale, other.m_scale);
    std::swap(m_sign, other.m_sign);
    std::swap(m_high, other.m_high);
    std::swap_ranges(std::begin(m_value), std::end(m_value), other.m_value);
    return *this;
}

Variant::~Variant()
{
    switch (heldBy(m_type)) {
    case Held::bits:
        break;
    case Held::text:
        std::destroy_at(&valueAt<Bstr>(m_value));
        break;
    case Held::object:
        std::destroy_at(&valueAt<Ref<IUnknown>>(m_value));
        break;
    case Held::array:
        std::destroy_at(&valueAt<Array>(m_value));
        break;
    }
}

Variant Variant::null()
{
    Variant result;
    result.m_type = vt::null;
    return result;
}

std::optional<Decimal> Variant::getDecimal() const
{
    if (m_type != vt::decimal)
        return {};
    return Decimal {m_scale, m_sign, m_high, valueAt<std::uint64_t>(m_value)};
}

const SafeArray* Variant::getArray() const
{
    // This succeeds only for a reference to another Variant, and just one such step is followed.
    const Variant* referred = getIf<Variant>();
    const Variant& holder = referred ? *referred : *this;
    return heldBy(holder.m_type) == Held::array ? valueAt<Array>(holder.m_value).get() : nullptr;
}

SafeArray Variant::detachArray()
{
    assert(heldBy(m_type) == Held::array);
    SafeArray result = std::move(*valueAt<Array>(m_value));
    *this = {};
    return result;
}

Variant Variant::dereferenced() const
{
    if (!(m_type & vt::byRef))
        return *this;
    // The target may be a reference too, so this continues until a value is reached.
    if (const Variant* referred = getIf<Variant>())
        return referred->dereferenced();
    Variant result;
    // For the type 0x4003 the flag is removed to choose std::int32_t, and getIf() then follows the
    // pointer, because m_type still has the flag.
    visitVariantType(m_type & ~vt::byRef, [&]<typename T>(std::type_identity<T>) { result = *getIf<T>(); });
    return result;
}

bool equal(const Variant& a, const Variant& b)
{
    if (a.getType() != b.getType())
        return false;
    // These two have no content to compare, so equal types are enough.
    if (a.getType() == vt::empty || a.getType() == vt::null)
        return true;
    // Decimal has no entry in variantTypeOf, so getIf() can't return one.
    if (a.getType() == vt::decimal)
        return a.getDecimal() == b.getDecimal();
    bool result = false;
    auto compare = [&]<typename T>(std::type_identity<T>) { result = *a.getIf<T>() == *b.getIf<T>(); };
    if (!visitVariantType(a.getType(), compare))
        throw OleException(E_INVALIDARG);
    return result;
}

} // namespace plat
