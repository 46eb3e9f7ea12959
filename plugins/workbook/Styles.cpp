#include "plugins/workbook/Styles.h"

namespace xls {

namespace {

constexpr std::size_t maxFonts = 500;
constexpr std::size_t maxStyles = 3800; // leaves room for those that have only a number format
constexpr std::size_t maxCodeLength = 255;
constexpr std::size_t paletteSize = 56;
// The first one has the digits that columns are measured in. The others are the default font, and the next number isn't
// used.
constexpr std::uint16_t builtInFontCount = 4;
constexpr std::uint16_t firstOwnNumberFormat = 164;
constexpr std::uint32_t firstPaletteColour = 8;
constexpr std::uint32_t systemForeground = 64;
constexpr std::uint32_t systemBackground = 65;

constexpr std::uint16_t cellStyleKind = 0x0001; // locked, and based on the first named style
constexpr std::uint16_t namedStyleKind = 0xFFF5;

std::uint32_t getDistance(Colour a, Colour b)
{
    std::uint32_t sum = 0;
    for (; a != 0 || b != 0; a >>= 8, b >>= 8)
        sum += ((a & 0xFF) - (b & 0xFF)) * ((a & 0xFF) - (b & 0xFF));
    return sum;
}

} // namespace

Styles::Styles()
{
    // Some programs measure digits in whole pixels, and others exactly. At this size, both find the same.
    constexpr std::int32_t sizeOfWholePixels = 190;
    m_fonts[{}] = defaultFont;
    m_numberFormats[{}] = 0;
    m_fontRecords.record(RecordType::font, describe(Font {.size = sizeOfWholePixels}));
    for (std::uint16_t i = 1; i < builtInFontCount; ++i)
        m_fontRecords.record(RecordType::font, describe(Font()));
    for (std::uint16_t i = 0; i < defaultStyleNumber; ++i)
        m_styleRecords.record(RecordType::cellFormat, describe({.font = 0}, namedStyleKind));
    addStyle({});
}

std::uint32_t Styles::addColour(Colour colour)
{
    colour &= 0xFFFFFF;
    if (m_colours.size() < paletteSize && std::ranges::count(m_colours, colour) == 0)
        m_colours.push_back(colour);
    const auto nearest = std::ranges::min_element(m_colours, {}, std::bind_front(getDistance, colour));
    return firstPaletteColour + static_cast<std::uint32_t>(nearest - m_colours.begin());
}

std::uint16_t Styles::addFont(const Font& font)
{
    if (auto found = m_fonts.find(font); found != m_fonts.end())
        return found->second;
    if (m_fonts.size() >= maxFonts)
        return defaultFont;
    m_fontRecords.record(RecordType::font, describe(font));
    const auto number = static_cast<std::uint16_t>(builtInFontCount + m_fonts.size());
    return m_fonts[font] = number;
}

std::uint16_t Styles::addNumberFormat(const std::u16string& code)
{
    if (auto found = m_numberFormats.find(code); found != m_numberFormats.end())
        return found->second;
    const std::size_t number = firstOwnNumberFormat + m_numberFormats.size() - 1;
    if (code.size() > maxCodeLength || number > maxStyles)
        return 0;
    m_numberFormatRecords.record(RecordType::numberFormat, Bytes().u16(number).u16(code.size()).characters(code));
    return m_numberFormats[code] = static_cast<std::uint16_t>(number);
}

std::uint16_t Styles::addStyle(const Style& style)
{
    if (auto found = m_styles.find(style); found != m_styles.end())
        return found->second;
    if (const Style plain {.numberFormat = style.numberFormat}; m_styles.size() >= maxStyles && style != plain)
        return addStyle(plain);
    m_styleRecords.record(RecordType::cellFormat, describe(style, cellStyleKind));
    const auto number = static_cast<std::uint16_t>(defaultStyleNumber + m_styles.size());
    return m_styles[style] = number;
}

Bytes Styles::describe(const Font& font)
{
    constexpr std::uint16_t italic = 0x02, struckOut = 0x08, normalWeight = 400, boldWeight = 700;
    constexpr std::int32_t smallest = 20, largest = 8180;
    constexpr std::size_t longestFace = 31;
    constexpr std::uint8_t defaultCharacterSet = 1;
    const std::u16string face = font.face.empty() ? Font().face : font.face.substr(0, longestFace);
    Bytes body;
    body.u16(std::clamp(font.size, smallest, largest));
    body.u16((font.isItalic ? italic : 0) | (font.isStruckOut ? struckOut : 0));
    body.u16(addColour(font.colour)).u16(font.isBold ? boldWeight : normalWeight);
    body.zeros(2).u8(font.isUnderlined).zeros(1).u8(defaultCharacterSet).zeros(1);
    return body.u8(face.size()).characters(face);
}

Bytes Styles::describe(const Style& style, std::uint16_t kind)
{
    constexpr std::uint8_t wraps = 0x08, shrinks = 0x10, rightToLeft = 0x80, setsEverything = 0xFC;
    constexpr std::uint32_t solidFill = 1 << 26;
    auto line = [](const Edge& edge) { return static_cast<std::uint32_t>(edge.line); };
    auto colour = [&](const Edge& edge) { return edge.line == Edge::Line::none ? 0 : addColour(edge.colour); };
    const bool isFilled = style.background != noColour;

    Bytes body;
    body.u16(style.font).u16(style.numberFormat).u16(kind);
    body.u8(static_cast<std::uint8_t>(style.alignment) | static_cast<std::uint8_t>(style.vertical)
        | (style.overflow == Style::Overflow::wraps ? wraps : 0));
    body.u8(static_cast<std::uint8_t>(style.rotation));
    body.u8(style.indentation | (style.overflow == Style::Overflow::shrinks ? shrinks : 0)
        | (style.isRightToLeft ? rightToLeft : 0));
    body.u8(kind == cellStyleKind ? setsEverything : 0);
    body.u16(line(style.left) | line(style.right) << 4 | line(style.top) << 8 | line(style.bottom) << 12);
    body.u16(colour(style.left) | colour(style.right) << 7);
    body.u32(colour(style.top) | colour(style.bottom) << 7 | (isFilled ? solidFill : 0));
    return body.u16((isFilled ? addColour(style.background) : systemForeground) | systemBackground << 7);
}

Bytes Styles::write()
{
    constexpr std::uint16_t builtIn = 0x8000;
    constexpr std::uint8_t normal = 0, noOutlineLevel = 0xFF;
    Bytes palette;
    palette.u16(paletteSize);
    m_colours.resize(paletteSize);
    for (const Colour colour : m_colours)
        palette.u32(colour);

    Bytes out;
    out.raw(m_fontRecords.data).raw(m_numberFormatRecords.data).raw(m_styleRecords.data);
    out.record(RecordType::namedStyle, Bytes().u16(builtIn).u8(normal).u8(noOutlineLevel));
    return out.record(RecordType::palette, palette);
}

} // namespace xls
