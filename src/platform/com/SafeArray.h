#pragma once

#include "platform/com/Dispatch.h"

#include <variant>
#include <vector>

namespace plat {

// An array of one or two dimensions, as passed in a Variant. The first index varies fastest. Our own arrays start at
// index 0; a host's may have any lower bound.
class SafeArray {
public:
    struct Dimension {
        std::uint32_t count = 0; // may be 0
        std::int32_t lower = 0;

        std::int32_t upper() const { return lower + static_cast<std::int32_t>(count) - 1; }
    };

    // For example, SafeArray::of<Bstr>(2, n) creates two columns of n strings.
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
    // Creates a one-dimensional array from existing values.
    template <typename T>
    SafeArray(std::vector<T> values, std::int32_t lower = 0)
        : m_elements(std::move(values))
        , m_dimensions {{static_cast<std::uint32_t>(std::get<std::vector<T>>(m_elements).size()), lower}}
    {
    }
    SafeArray(const SafeArray&);
    SafeArray(SafeArray&&) = default;
    SafeArray& operator=(SafeArray other) noexcept
    {
        m_elements = std::move(other.m_elements);
        m_dimensions = std::move(other.m_dimensions);
        return *this;
    }
    ~SafeArray() = default;

    VariantType getElementType() const;
    std::span<const Dimension> getDimensions() const { return m_dimensions; }

    // Returns all elements in storage order, or null if they have another type.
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

    // These access one element by its indexes, which start at the lower bounds. They return DISP_E_BADINDEX for an
    // index out of bounds, and DISP_E_TYPEMISMATCH for a value of another type.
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
