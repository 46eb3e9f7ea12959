#pragma once

#include <compare>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>

namespace plat {

// A string as interfaces pass it: UTF-16 code units and a terminating zero, preceded in memory by their length in
// bytes. A null string reads as empty.
class Bstr {
public:
    Bstr() = default;
    template <std::convertible_to<std::u16string_view> Text>
    Bstr(const Text& text)
        : m_text(allocate(text))
    {
    }
    Bstr(const Bstr& other)
        : m_text(other.m_text ? allocate(other.view()) : nullptr)
    {
    }
    Bstr(Bstr&& other) noexcept
        : m_text(std::exchange(other.m_text, nullptr))
    {
    }
    Bstr& operator=(Bstr other) noexcept
    {
        std::swap(m_text, other.m_text);
        return *this;
    }
    ~Bstr();

    // Some callers pass bytes in a string. An odd last byte is dropped.
    static Bstr fromBytes(std::span<const std::byte> bytes);
    // The bytes include the terminator, so there are two more than the text has, and two for a null string.
    std::span<const std::byte> toBytes() const;

    bool isNull() const { return m_text == nullptr; }
    std::u16string_view view() const; // its data() is null for a null string
    operator std::u16string_view() const { return view(); }
    const char16_t* c_str() const { return m_text ? m_text : u""; }

    friend bool operator==(const Bstr& a, const Bstr& b) { return a.view() == b.view(); }
    template <std::convertible_to<std::u16string_view> Text>
    friend bool operator==(const Bstr& a, const Text& b)
    {
        return a.view() == std::u16string_view(b);
    }

private:
    static char16_t* allocate(std::u16string_view text);

    char16_t* m_text = nullptr;
};

} // namespace plat
