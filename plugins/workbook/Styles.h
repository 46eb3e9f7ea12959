#pragma once

#include "plugins/workbook/Records.h"

namespace xls {

using Colour = std::uint32_t; // 0x00BBGGRR
inline constexpr Colour noColour = 0xFFFFFFFF;

struct Font {
    std::u16string face = u"Arial";
    std::int32_t size = 200;
    bool isBold = false;
    bool isItalic = false;
    bool isUnderlined = false;
    bool isStruckOut = false;
    Colour colour = 0;
    auto operator<=>(const Font&) const = default;
};

inline constexpr std::uint16_t defaultFont = 1; // its number

struct Edge {
    enum class Line : std::uint8_t { none, thin, medium, dashed, dotted, thick, doubled };
    Line line = Line::none;
    Colour colour = 0;
    auto operator<=>(const Edge&) const = default;
};

struct Style {
    static constexpr std::int32_t indentationStep = 200;
    static constexpr std::int32_t mostIndentation = 15;

    enum class Alignment : std::uint8_t { byType = 0, left = 1, centre = 2, right = 3, justified = 5 };
    enum class Vertical : std::uint8_t { top = 0x00, middle = 0x10, bottom = 0x20 };
    enum class Rotation : std::uint8_t { none = 0, upwards = 90, downwards = 180 };
    enum class Overflow : std::uint8_t { spills, wraps, shrinks };

    std::uint16_t font = defaultFont; // from Styles::addFont
    std::uint16_t numberFormat = 0; // from Styles::addNumberFormat
    Alignment alignment = Alignment::byType;
    Vertical vertical = Vertical::top;
    Rotation rotation = Rotation::none;
    Overflow overflow = Overflow::spills;
    bool isRightToLeft = false;
    Colour background = noColour;
    Edge left;
    Edge right;
    Edge top;
    Edge bottom;
    std::uint8_t indentation = 0; // in steps, from the side to which the cell is aligned
    auto operator<=>(const Style&) const = default;
};

// The tables of a workbook, in which equal things have one number. The tables are small. When one is full, a colour
// becomes the nearest one, a font becomes the default, and a style keeps only its number format.
class Styles {
public:
    Styles();

    std::uint16_t addFont(const Font&);
    std::uint16_t addNumberFormat(const std::u16string& code); // an empty code is the general format
    std::uint16_t addStyle(const Style&);

    Bytes write();

private:
    std::uint32_t addColour(Colour);
    Bytes describe(const Font&);
    Bytes describe(const Style&, std::uint16_t kind);

    std::map<Font, std::uint16_t> m_fonts;
    std::map<std::u16string, std::uint16_t> m_numberFormats;
    std::map<Style, std::uint16_t> m_styles;
    std::vector<Colour> m_colours {0x000000, 0xFFFFFF};
    Bytes m_fontRecords;
    Bytes m_numberFormatRecords;
    Bytes m_styleRecords;
};

// The style of cells that have none. The numbers before it belong to the named styles.
inline constexpr std::uint16_t defaultStyleNumber = 15;

} // namespace xls
