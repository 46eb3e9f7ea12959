#include "platform/com/Guid.h"

#include "platform/files/Text.h"

#include <sys/random.h>

namespace plat {

std::u16string Guid::toText() const
{
    std::u16string text = u"{";
    appendHex(text, data1, 8);
    text += u'-';
    appendHex(text, data2, 4);
    text += u'-';
    appendHex(text, data3, 4);
    text += u'-';
    for (std::size_t i = 0; i < data4.size(); ++i) {
        if (i == 2)
            text += u'-';
        appendHex(text, data4[i], 2);
    }
    return text + u'}';
}

bool Guid::fromText(std::u16string_view text, Guid& out)
{
    if (text.size() == 38 && text.front() == u'{' && text.back() == u'}')
        text = text.substr(1, 36);
    if (text.size() != 36)
        return false;

    std::array<std::uint8_t, 16> bytes {};
    std::size_t digit = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char16_t c = text[i];
        if (i == 8 || i == 13 || i == 18 || i == 23) {
            if (c != u'-')
                return false;
            continue;
        }
        const int value = hexDigit(c);
        if (value < 0)
            return false;
        bytes[digit / 2] = static_cast<std::uint8_t>(bytes[digit / 2] << 4 | value);
        ++digit;
    }

    // The text shows the first three numbers with their highest byte first.
    out.data1 = static_cast<std::uint32_t>(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    out.data2 = static_cast<std::uint16_t>(bytes[4] << 8 | bytes[5]);
    out.data3 = static_cast<std::uint16_t>(bytes[6] << 8 | bytes[7]);
    std::memcpy(out.data4.data(), &bytes[8], 8);
    return true;
}

std::array<std::uint8_t, 16> Guid::toBytes() const
{
    std::array<std::uint8_t, 16> bytes;
    for (int i = 0; i < 4; ++i)
        bytes[i] = static_cast<std::uint8_t>(data1 >> 8 * i);
    for (int i = 0; i < 2; ++i) {
        bytes[4 + i] = static_cast<std::uint8_t>(data2 >> 8 * i);
        bytes[6 + i] = static_cast<std::uint8_t>(data3 >> 8 * i);
    }
    std::memcpy(&bytes[8], data4.data(), 8);
    return bytes;
}

Guid Guid::fromBytes(const std::array<std::uint8_t, 16>& bytes)
{
    Guid guid;
    guid.data1 = static_cast<std::uint32_t>(bytes[3]) << 24 | bytes[2] << 16 | bytes[1] << 8 | bytes[0];
    guid.data2 = static_cast<std::uint16_t>(bytes[5] << 8 | bytes[4]);
    guid.data3 = static_cast<std::uint16_t>(bytes[7] << 8 | bytes[6]);
    std::memcpy(guid.data4.data(), &bytes[8], 8);
    return guid;
}

Guid newGuid()
{
    std::array<std::uint8_t, 16> bytes;
    // Up to 256 bytes come whole, and without waiting once the system is up.
    [[maybe_unused]] auto count = getrandom(bytes.data(), bytes.size(), 0);
    assert(count == static_cast<long>(bytes.size()));
    bytes[7] = static_cast<std::uint8_t>((bytes[7] & 0x0F) | 0x40); // version 4: random
    bytes[8] = static_cast<std::uint8_t>((bytes[8] & 0x3F) | 0x80);
    return Guid::fromBytes(bytes);
}

} // namespace plat
