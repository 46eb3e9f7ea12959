#pragma once

// Owns its elements and presents them as plain pointers. An element leaves the list before it is destroyed, so its
// destructor may use the list.
template <typename T>
class RDOwnedList {
public:
    std::span<T* const> get() const { return m_pointers; }
    std::size_t size() const { return m_pointers.size(); }

    template <typename Element>
    Element& insert(std::size_t index, std::unique_ptr<Element> element) // an index past the end appends
    {
        Element& result = *element;
        auto offset = static_cast<std::ptrdiff_t>(std::min(index, size()));
        if (size() == m_pointers.capacity()) // Both lists get the element, or neither when there is no memory.
            m_pointers.reserve(2 * size() + 1);
        m_owned.insert(m_owned.begin() + offset, std::move(element));
        m_pointers.insert(m_pointers.begin() + offset, &result);
        return result;
    }

    std::unique_ptr<T> take(std::size_t index) // null past the end
    {
        if (index >= size())
            return nullptr;
        std::unique_ptr<T> element = std::move(m_owned[index]);
        m_owned.erase(m_owned.begin() + static_cast<std::ptrdiff_t>(index));
        m_pointers.erase(m_pointers.begin() + static_cast<std::ptrdiff_t>(index));
        return element;
    }

    template <typename Base>
    std::unique_ptr<T> takeElement(const Base& element) // null when it isn't in the list
    {
        return take(
            static_cast<std::size_t>(std::find(m_pointers.begin(), m_pointers.end(), &element) - m_pointers.begin()));
    }

    void swap(std::size_t a, std::size_t b)
    {
        std::swap(m_owned[a], m_owned[b]);
        std::swap(m_pointers[a], m_pointers[b]);
    }

    void clear()
    {
        while (size() > 0)
            take(size() - 1);
    }

private:
    std::vector<std::unique_ptr<T>> m_owned;
    std::vector<T*> m_pointers;
};

// Returns the position of an element in a list of pointers.
template <typename T, typename Element>
std::optional<std::size_t> findIndex(std::span<T* const> list, const Element& element)
{
    auto found = std::find(list.begin(), list.end(), &element);
    return found == list.end() ? std::nullopt : std::optional<std::size_t>(found - list.begin());
}
