#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

namespace plat {

// A 128-bit identifier of an interface, a class or a library.
struct Guid {
    std::uint32_t data1 = 0;
    std::uint16_t data2 = 0;
    std::uint16_t data3 = 0;
    std::array<std::uint8_t, 8> data4 {};

    constexpr Guid() = default;

    // This constructor is for literals such as "{00000000-0000-0000-C000-000000000046}". A malformed one doesn't
    // compile.
    explicit consteval Guid(const char (&text)[39])
        : data1(static_cast<std::uint32_t>(digits(text + 1, 8)))
        , data2(static_cast<std::uint16_t>(digits(text + 10, 4)))
        , data3(static_cast<std::uint16_t>(digits(text + 15, 4)))
    {
        for (std::size_t i = 0; i < 8; ++i)
            data4[i] = static_cast<std::uint8_t>(digits(text + (i < 2 ? 20 : 21) + 2 * i, 2));
    }

    constexpr auto operator<=>(const Guid&) const = default;
    constexpr bool isNull() const { return *this == Guid(); }

    std::u16string toText() const; // with braces and upper-case digits
    static bool fromText(std::u16string_view text, Guid& out); // braces may be missing

    // The byte order is little-endian, as in files and property sets.
    std::array<std::uint8_t, 16> toBytes() const;
    static Guid fromBytes(const std::array<std::uint8_t, 16>& bytes);

private:
    static consteval std::uint64_t digits(const char* text, int count)
    {
        std::uint64_t value = 0;
        for (int i = 0; i < count; ++i) {
            const char c = text[i];
            const int digit = c >= '0' && c <= '9' ? c - '0'
                : c >= 'A' && c <= 'F'             ? c - 'A' + 10
                                                   : throw "not a digit";
            value = value << 4 | static_cast<std::uint64_t>(digit);
        }
        return value;
    }
};

Guid newGuid();

} // namespace plat
