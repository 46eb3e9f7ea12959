/*
 * Hands out records, arrays and copied texts from one growing buffer, so they can point to each
 * other until the arena is destroyed. Every allocation goes through makeArray.
 */
#pragma once

#include "export/interface/QPRecords.h"

#include <memory_resource>

// Holds the records of one export, and frees them all at once. Their padding is zero.
class ExportArena {
public:
    template <typename Record>
    Record& make()
    {
        return makeArray<Record>(1)[0];
    }

    template <typename Element>
    std::span<Element> makeArray(std::size_t count)
    {
        // The buffer releases its memory without running destructors.
        static_assert(std::is_trivially_destructible_v<Element>);
        // An empty array still gets room for one element, so its pointer isn't null.
        void* memory = m_memory.allocate(std::max<std::size_t>(count, 1) * sizeof(Element), alignof(Element));
        // Zeroing comes first, as afterwards it would wipe members' defaults such as a record's
        // size.
        auto* first = static_cast<Element*>(std::memset(memory, 0, count * sizeof(Element)));
        std::uninitialized_default_construct_n(first, count);
        return {first, count};
    }

    template <typename Element>
    const Element* copy(std::span<const Element> elements, std::size_t zerosBehind = 0)
    {
        // The extra elements keep makeArray's zeros: "ab" with one zero behind takes three
        // elements.
        const std::span<Element> copied = makeArray<Element>(elements.size() + zerosBehind);
        std::ranges::copy(elements, copied.begin());
        return copied.data();
    }
    const char16_t* copyText(std::u16string_view text) { return copy(std::span(text), 1); }
    const char* copyText(std::string_view text) { return copy(std::span(text), 1); }

    // Makes a list with an element for each source. `convert` returns a pointer to it.
    template <typename Count = std::uint16_t, typename Sources, typename Convert>
    auto makeList(const Sources& sources, Convert convert)
    {
        using Element = std::remove_cvref_t<decltype(*convert(*std::begin(sources)))>;
        auto elements = makeArray<const Element*>(std::distance(std::begin(sources), std::end(sources)));
        // Only pointers are stored, so their targets must outlive the list.
        std::transform(std::begin(sources), std::end(sources), elements.begin(), convert);
        // With the default 16-bit Count, 65535 sources are the limit.
        return QPList<Element, Count> {static_cast<Count>(elements.size()), elements.data()};
    }

private:
    std::pmr::monotonic_buffer_resource m_memory;
};
