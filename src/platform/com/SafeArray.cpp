/*
 * Copies arrays and reads or writes single elements whose type is known only at run time. All
 * elements lie in one flat vector, and the dimensions only say how indexes map onto it. Both
 * access functions first have positionOf() check the indexes and compute the position, then visit
 * the vector to convert between its element type and a Variant.
 */
#include "platform/com/SafeArray.h"

namespace plat {

// When memory runs out, copying the variant itself would end in a crash of libstdc++, which takes it for one that
// always holds a value.
SafeArray::SafeArray(const SafeArray& other)
    : m_dimensions(other.m_dimensions)
{
    std::visit([this](auto elements) { m_elements = std::move(elements); }, other.m_elements);
}

VariantType SafeArray::getElementType() const
{
    return std::visit([]<typename T>(const std::vector<T>&) { return variantTypeOf<T>; }, m_elements);
}

std::optional<std::size_t> SafeArray::positionOf(std::initializer_list<std::int32_t> indexes) const
{
    if (indexes.size() != m_dimensions.size())
        return {};
    // With counts 2 and 3 and lower bounds of 0, the indexes {1, 2} give 1 * 1 + 2 * 2 = 5, the
    // last of six elements.
    std::size_t position = 0;
    std::size_t step = 1;
    const Dimension* dimension = m_dimensions.data();
    for (const std::int32_t index : indexes) {
        // The difference of two 32-bit numbers may need 33 bits. A dimension with a count of 0
        // rejects every index.
        const std::int64_t offset = std::int64_t {index} - dimension->lower;
        if (offset < 0 || offset >= dimension->count)
            return {};
        position += static_cast<std::size_t>(offset) * step;
        step *= dimension->count;
        ++dimension;
    }
    return position;
}

HResult SafeArray::getElement(std::initializer_list<std::int32_t> indexes, Variant& out) const
{
    auto position = positionOf(indexes);
    if (!position)
        return DISP_E_BADINDEX;
    out = std::visit([&](const auto& elements) -> Variant { return elements[*position]; }, m_elements);
    return S_OK;
}

HResult SafeArray::putElement(std::initializer_list<std::int32_t> indexes, const Variant& value)
{
    auto position = positionOf(indexes);
    if (!position)
        return DISP_E_BADINDEX;
    return std::visit(
        [&]<typename T>(std::vector<T>& elements) {
            // An array of Variants takes any value whole; the others need exactly their own type,
            // since getIf() converts nothing.
            const T* element = nullptr;
            if constexpr (std::is_same_v<T, Variant>)
                element = &value;
            else
                element = value.getIf<T>();
            if (!element)
                return DISP_E_TYPEMISMATCH;
            elements[*position] = *element;
            return S_OK;
        },
        m_elements);
}

} // namespace plat
