#include "plugins/workbook/Records.h"

namespace xls {

Bytes& Bytes::append(std::uint64_t number, std::size_t width)
{
    static_assert(std::endian::native == std::endian::little);
    data.append(reinterpret_cast<const char*>(&number), width);
    return *this;
}

Bytes& Bytes::real(double number) { return append(std::bit_cast<std::uint64_t>(number), sizeof number); }

Bytes& Bytes::zeros(std::size_t count)
{
    data.append(count, '\0');
    return *this;
}

Bytes& Bytes::raw(std::string_view bytes)
{
    data += bytes;
    return *this;
}

Bytes& Bytes::units(std::u16string_view text)
{
    for (const char16_t unit : text)
        u16(unit);
    return *this;
}

Bytes& Bytes::characters(std::u16string_view text)
{
    constexpr std::uint8_t wide = 1;
    return u8(wide).units(text);
}

Bytes& Bytes::record(RecordType type, const Bytes& body)
{
    std::string_view rest = body.data;
    do {
        const std::string_view piece = rest.substr(0, maxRecordLength);
        u16(static_cast<std::uint16_t>(type)).u16(piece.size()).raw(piece);
        rest.remove_prefix(piece.size());
        type = RecordType::continuation;
    } while (!rest.empty());
    return *this;
}

} // namespace xls
