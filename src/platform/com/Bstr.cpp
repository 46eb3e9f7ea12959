/*
 * Allocates, reads and frees strings whose byte length sits directly before the text. m_text
 * points at the text, so the block starts four bytes earlier, and allocate(), view() and the
 * destructor must agree on that.
 */
#include "platform/com/Bstr.h"

#include <cstdlib>
#include <new>

namespace plat {

using Length = std::uint32_t; // in bytes, directly before the text

char16_t* Bstr::allocate(std::u16string_view text)
{
    const std::size_t bytes = text.size() * sizeof(char16_t);
    if (bytes > UINT32_MAX)
        throw std::bad_alloc();
    // The C library's memory, so that host and module may free each other's texts.
    auto* block = static_cast<std::byte*>(std::malloc(sizeof(Length) + bytes + sizeof(char16_t)));
    if (!block)
        throw std::bad_alloc();
    auto length = static_cast<Length>(bytes);
    std::memcpy(block, &length, sizeof length);
    auto* units = reinterpret_cast<char16_t*>(block + sizeof length);
    if (bytes)
        std::memcpy(units, text.data(), bytes);
    units[text.size()] = 0;
    return units;
}

Bstr::~Bstr()
{
    if (m_text)
        std::free(reinterpret_cast<std::byte*>(m_text) - sizeof(Length));
}

std::u16string_view Bstr::view() const
{
    if (!m_text)
        return {};
    Length length;
    std::memcpy(&length, reinterpret_cast<const std::byte*>(m_text) - sizeof length, sizeof length);
    // A prefix of 6 gives 3 units. Zeros within the text count, as no terminator is sought.
    return {m_text, length / sizeof(char16_t)};
}

Bstr Bstr::fromBytes(std::span<const std::byte> bytes)
{
    // Five bytes give two units. Empty input gives an empty string that isn't null.
    std::u16string text(bytes.size() / sizeof(char16_t), 0);
    if (!text.empty())
        std::memcpy(text.data(), bytes.data(), text.size() * sizeof(char16_t));
    return text;
}

std::span<const std::byte> Bstr::toBytes() const { return std::as_bytes(std::span(c_str(), view().size() + 1)); }

} // namespace plat
