// Lays out and prints the legend of a map's theme.

#include "map/MapCanvas.h"

#include <charconv>

namespace {

using Point = MapCanvas::Point;

constexpr double padding = 5;
constexpr MapCanvas::Line keyBorder {mapBorderColour, 0.45};

// Writes about four significant digits, and all digits before the decimal point.
KTString formatNumber(double value, const MapLegend& legend)
{
    // The decimals shrink as the number grows: 1234.5 gets none, 12.346 gets two and becomes
    // 12.35, and 0.01234 gets five. Zero is handled apart because it has no logarithm.
    const int decimals =
        value == 0 ? 0 : std::clamp(3 - static_cast<int>(std::floor(std::log10(std::abs(value)))), 0, 8);
    // The largest double has 309 digits before the point, so the fixed format always fits.
    char buffer[400];
    // The digits are written without the sign, or it would be counted when the thousands are
    // grouped.
    std::string digits(
        buffer, std::to_chars(buffer, std::end(buffer), std::abs(value), std::chars_format::fixed, decimals).ptr);
    const std::size_t point = std::min(digits.find('.'), digits.size());
    KTString text = value < 0 ? u"-" : u"";
    for (std::size_t i = 0; i < point; ++i) {
        // A separator goes wherever a multiple of three digits is left before the point: in 1234
        // that is before the 2.
        if (i > 0 && (point - i) % 3 == 0)
            text += legend.thousandsSeparator;
        text += static_cast<char16_t>(digits[i]);
    }
    // Trailing zeros are cut, and the separator with them if nothing is left: 2.500 becomes 2.5
    // and 2.000 becomes 2. Zeros before the point are kept, since the last other digit must lie
    // behind it.
    if (const std::size_t last = digits.find_last_not_of('0'); last != std::string::npos && last > point)
        text += legend.decimalSeparator + KTString::fromUtf8(digits.substr(point + 1, last - point));
    return text;
}

// A line of text, with a small picture before it unless it is a title.
struct Entry {
    KTString text;
    MapTextStyle style;
    MapSize keySize = {};
    // Empty for titles. The layout and the painting both test this to decide whether the text is
    // indented.
    std::function<void(MapCanvas&, Point centre)> drawKey = {};

    double getHeight() const { return std::max(style.size * 1.45, keySize.height + 3); }
};

// The constructor collects the entries and measures them, so the size and the painting rest on the
// same result. The layout keeps references to the control and its legend and must not outlive
// them.
class LegendLayout {
public:
    LegendLayout(const MapControl&, double offeredWidth);

    MapSize getSize() const { return m_size; }
    void paint(MapCanvas&) const;

private:
    void addTitle(KTString, const MapTextStyle&);
    void addSwatch(const KTString&, plat::Colour);
    void addRanges();
    void addFields();
    void addSizes();
    void addThemeEntries();

    // Members are initialised in the order of declaration, and m_body reads m_legend, so m_legend
    // has to stay above it.
    const MapControl& m_control;
    const MapLegend& m_legend;
    MapThemeScale m_scale;
    MapTextStyle m_body;
    double m_offeredWidth;
    std::vector<Entry> m_entries;
    double m_keyWidth = 0;
    MapSize m_size;
};

// A long title is broken between words, since a legend that is shrunk no longer shows the sizes of the map.
void LegendLayout::addTitle(KTString text, const MapTextStyle& style)
{
    constexpr int mostLines = 3;
    const double room = std::max(m_offeredWidth - 2 * padding, style.size * 6);
    for (int line = 1; !text.isEmpty(); ++line) {
        KTString first = text;
        // Words are taken off the end until the line fits. A single word that is too long stays
        // whole, and the last permitted line takes all the remaining text; the constructor
        // shortens both later.
        for (std::size_t blank = first.view().rfind(u' ');
             line < mostLines && blank != std::u16string_view::npos && style.measure(first) > room;
             blank = first.view().rfind(u' '))
            first = first.view().substr(0, blank);
        text = text.mid(first.getCharCount() + 1);
        m_entries.push_back({std::move(first), style});
    }
}

void LegendLayout::addSwatch(const KTString& text, plat::Colour colour)
{
    const MapSize size {m_body.size * 1.4, m_body.size};
    m_entries.push_back(
        {text, m_body, size, [=](MapCanvas& canvas, Point centre) {
             canvas.drawRectangle({centre.x - size.width / 2, centre.y - size.height / 2}, size, colour, keyBorder);
         }});
}

void LegendLayout::addRanges()
{
    for (auto range = m_scale.ranges.rbegin(); range != m_scale.ranges.rend(); ++range) {
        KTString text = formatNumber(range->low, m_legend);
        // A range that holds a single value is shown as one number.
        if (range->high > range->low)
            text = text + u" – " + formatNumber(range->high, m_legend);
        if (!m_legend.isCompact)
            text = text + u"  (" + formatNumber(static_cast<double>(range->count), m_legend) + u")";
        addSwatch(text, range->colour);
    }
}

void LegendLayout::addFields()
{
    for (std::size_t field = 0; field < m_control.getFields().size(); ++field)
        addSwatch(m_control.getFields()[field], getFieldColour(field));
}

// Shows round values at the size that they have on the map.
void LegendLayout::addSizes()
{
    constexpr plat::Colour neutral = 0xD8D8D8;
    const MapTheme& theme = m_scale.theme;
    const double highest = roundUpToStep(m_scale.largest / 2.2);
    const bool showsOne = m_legend.isCompact || theme.type == MapThemeType::bar;
    // Three sizes are enough to judge the others: a highest value of 500 gives 500, 250 and 50.
    // The list starts with the highest, so that is the one that remains when only one is shown.
    for (const double value : {highest, highest / 2, highest / 10}) {
        const double extent = m_scale.getDiameter(value);
        MapSize size {extent, extent};
        // Only the space reserved for the key grows. The symbol itself is still drawn with the
        // plain extent, or it would no longer match the map.
        if (theme.type == MapThemeType::graduatedSymbol)
            size.width *= 1.2; // the corners of a shape stick out
        else if (theme.type == MapThemeType::bar)
            size = {m_body.size * 0.8, m_scale.getBarHeight(value)};
        // The lambda copies the sizes but refers to the theme reached through m_scale, so the
        // entry may only be drawn while this layout exists.
        m_entries.push_back(
            {formatNumber(value, m_legend), m_body, size, [=, &theme](MapCanvas& canvas, Point centre) {
                 if (theme.type == MapThemeType::graduatedSymbol)
                     return canvas.drawSymbol(centre, extent, theme.symbol);
                 if (theme.type == MapThemeType::bar)
                     return canvas.drawRectangle(
                         {centre.x - size.width / 2, centre.y - size.height / 2}, size, neutral, keyBorder);
                 plat::Path circle;
                 addCircle(circle, centre, extent);
                 canvas.drawPath(std::move(circle), neutral, keyBorder);
             }});
        if (showsOne)
            break;
    }
}

void LegendLayout::addThemeEntries()
{
    switch (m_scale.theme.type) {
    case MapThemeType::ranged:
        return addRanges();
    case MapThemeType::graduatedSymbol:
        return addSizes();
    case MapThemeType::pie:
    case MapThemeType::bar:
        addFields();
        if (m_scale.theme.type == MapThemeType::bar || m_scale.theme.isGraduated)
            addSizes();
        return;
    case MapThemeType::dotDensity:
        // The 6 by 6 is the space kept in the legend; the dot is drawn in its real size from the
        // scale.
        m_entries.push_back({u"= " + formatNumber(m_scale.dotValue, m_legend).string(), m_body, {6, 6},
            [size = m_scale.dotSize](MapCanvas& canvas, Point centre) {
                plat::Path dot;
                addCircle(dot, centre, size);
                canvas.drawPath(std::move(dot), MapThemeScale::dotColour, {});
            }});
        return;
    }
}

LegendLayout::LegendLayout(const MapControl& control, double offeredWidth)
    : m_control(control)
    , m_legend(control.legend)
    , m_scale(control)
    , m_body {control.fontFace, m_legend.bodyFontSize * legendFontScale}
    , m_offeredWidth(offeredWidth)
{
    // With these types the fields are listed as entries, so the first field isn't used as a title
    // in place of a missing one.
    const bool listsFields = m_scale.theme.type == MapThemeType::pie || m_scale.theme.type == MapThemeType::bar;
    if (!m_legend.isCompact) {
        const KTString fieldName =
            listsFields || control.getFields().empty() ? KTString() : control.getFields().front();
        addTitle(
            m_legend.title.value_or(fieldName), {control.fontFace, m_legend.titleFontSize * legendFontScale, true});
        addTitle(m_legend.subtitle, m_body);
    }
    addThemeEntries();

    // The widest key must be known before any text is measured, because all texts with a key start
    // at the same indent.
    for (const Entry& entry : m_entries)
        m_keyWidth = std::max(m_keyWidth, entry.keySize.width);
    m_size = {offeredWidth, control.getTitleHeight() + 2 * padding};
    for (Entry& entry : m_entries) {
        // Text may always take 16 font sizes, so in a narrow space the legend becomes wider than
        // offered. With a body size of 10 and an offer of 100, texts are shortened to 160.
        entry.text = entry.style.shorten(entry.text, std::max(offeredWidth, m_body.size * 16));
        const double indent = entry.drawKey ? m_keyWidth + padding : 0;
        m_size.width = std::max(m_size.width, 2 * padding + indent + entry.style.measure(entry.text));
        m_size.height += entry.getHeight();
    }
}

void LegendLayout::paint(MapCanvas& canvas) const
{
    // Start, row heights and text positions must agree with the sums in the constructor, or
    // entries would leave the measured area. With keys 14 wide, text starts at 24, which is the
    // left padding plus the indent of 19.
    double top = m_control.getTitleHeight() + padding;
    for (const Entry& entry : m_entries) {
        const double middle = top + entry.getHeight() / 2;
        if (entry.drawKey)
            entry.drawKey(canvas, {padding + m_keyWidth / 2, middle});
        canvas.drawText(
            {entry.drawKey ? m_keyWidth + 2 * padding : padding, middle}, entry.text, entry.style, mapTextColour);
        top += entry.getHeight();
    }
}

} // namespace

MapSize MapControl::getLegendSize(double offeredWidth) const
{
    return theme && m_boundLayer ? LegendLayout(*this, offeredWidth).getSize() : MapSize();
}

void MapControl::printLegend(plat::Surface& surface, const plat::Rect& target, double offeredWidth) const
{
    if (!theme || !m_boundLayer || target.isEmpty())
        return;
    // The layout follows the offered width and not the target. A caller that sizes the target with
    // getLegendSize must pass the same width to both, or the proportions will differ.
    const LegendLayout layout(*this, offeredWidth);
    MapCanvas canvas(surface, target, layout.getSize().width);
    layout.paint(canvas);
}
