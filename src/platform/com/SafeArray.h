#pragma once

#include "platform/com/Dispatch.h"

#include <variant>
#include <vector>

namespace plat {

// An array of one or two dimensions, as it travels in a Variant. The first index varies fastest. Arrays made here
// begin at 0; those of others may begin anywhere, and are read from lower to upper bound.
class SafeArray {
public:
    struct Dimension {
        std::uint32_t count = 0; // may be 0
        std::int32_t lower = 0;

        std::int32_t upper() const { return lower + static_cast<std::int32_t>(count) - 1; }
    };

    // SafeArray::of<Bstr>(2, n): two columns of n texts.
    template <typename T>
    static SafeArray of(std::uint32_t count)
    {
        return SafeArray(std::vector<T>(count), {{count}});
    }
    template <typename T>
    static SafeArray of(std::uint32_t first, std::uint32_t second)
    {
        return SafeArray(std::vector<T>(std::size_t {first} * second), {{first}, {second}});
    }
    // One dimension from values that are there already.
    template <typename T>
    SafeArray(std::vector<T> values, std::int32_t lower = 0)
        : m_elements(std::move(values))
        , m_dimensions {{static_cast<std::uint32_t>(std::get<std::vector<T>>(m_elements).size()), lower}}
    {
    }

    VariantType getElementType() const;
    std::span<const Dimension> getDimensions() const { return m_dimensions; }

    // All elements in storage order, for direct access; null when they are of another type.
    template <typename T>
    std::vector<T>* getIf()
    {
        return std::get_if<std::vector<T>>(&m_elements);
    }
    template <typename T>
    const std::vector<T>* getIf() const
    {
        return std::get_if<std::vector<T>>(&m_elements);
    }

    // One element by its indexes, counted from the lower bounds. DISP_E_BADINDEX outside them, DISP_E_TYPEMISMATCH for
    // a value of another type.
    HResult getElement(std::initializer_list<std::int32_t> indexes, Variant& out) const;
    HResult putElement(std::initializer_list<std::int32_t> indexes, const Variant& value);

private:
    using Elements = std::variant<std::vector<std::int16_t>, std::vector<std::int32_t>, std::vector<std::uint8_t>,
        std::vector<Bstr>, std::vector<Ref<IDispatch>>, std::vector<Ref<IUnknown>>, std::vector<Variant>>;

    SafeArray(Elements elements, std::vector<Dimension> dimensions)
        : m_elements(std::move(elements))
        , m_dimensions(std::move(dimensions))
    {
    }
    std::optional<std::size_t> positionOf(std::initializer_list<std::int32_t> indexes) const;

    Elements m_elements;
    std::vector<Dimension> m_dimensions;
};

} // namespace plat
