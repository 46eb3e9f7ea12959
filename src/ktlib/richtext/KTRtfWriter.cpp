/*
 * Writes the content of a KTRichEditCtrl as RTF made of ASCII characters only. writeRtf() builds
 * the body first, because the font and colour tables fill up while the runs are written, and then
 * puts the header with the finished tables before it. Each paragraph and each run starts by
 * resetting its formats, so only deviations from the defaults need to be written.
 */
#include "ktlib/richtext/KTRichEditCtrl.h"

namespace {

// Numbers in RTF are whole, so the value is rounded: a size of 10.5 points arrives as 21
// half-points.
void addWord(std::string& rtf, const char* word, double value) { (rtf += word) += std::to_string(std::lround(value)); }

// Characters beyond ASCII are written for readers that know Unicode, with "?" for others.
void addText(std::string& rtf, std::u16string_view text)
{
    for (const char16_t unit : text) {
        switch (unit) {
        case u'\\':
        case u'{':
        case u'}':
            (rtf += '\\') += static_cast<char>(unit);
            break;
        case u'\t':
            // The space ends the word and is dropped by readers; without it a following letter
            // would become part of the word.
            rtf += "\\tab ";
            break;
        case u'\v':
            rtf += "\\line ";
            break;
        case u'\f':
            rtf += "\\page ";
            break;
        default:
            if (unit >= 0x20 && unit < 0x80) {
                rtf += static_cast<char>(unit);
            } else {
                // The number is a signed 16-bit value: U+2013 is written as 8211 and U+F020 as
                // -4064. A surrogate pair becomes two such words.
                addWord(rtf, "\\u", static_cast<std::int16_t>(unit));
                rtf += '?';
            }
        }
    }
}

// The place of a value in a table, which gets it when it is new.
template <typename Value>
std::size_t placeOf(std::vector<Value>& table, const Value& value)
{
    auto found = std::ranges::find(table, value);
    // insert() may reallocate the table, so the iterator it returns has to replace the old one.
    if (found == table.end())
        found = table.insert(found, value);
    return static_cast<std::size_t>(found - table.begin());
}

void addParagraphFormat(std::string& rtf, const KTParagraphFormat& format)
{
    rtf += "\\pard";
    if (format.rightToLeft)
        rtf += "\\rtlpar";
    // Indexed by KTTextAlignment, which starts at 1; the first entry only fills the gap. Decimal
    // exists for tab stops alone and is written as left.
    constexpr const char* alignments[] = {"\\ql", "\\ql", "\\qc", "\\qr", "\\qj", "\\ql"};
    rtf += alignments[static_cast<std::size_t>(format.alignment)];
    if (format.firstLineIndent != 0)
        addWord(rtf, "\\fi", format.firstLineIndent * 20);
    if (format.leftIndent != 0)
        addWord(rtf, "\\li", format.leftIndent * 20);
    if (format.rightIndent != 0)
        addWord(rtf, "\\ri", format.rightIndent * 20);

    const KTLineSpacing& spacing = format.lineSpacing;
    const bool countsLines = spacing.rule == KTLineSpacing::Rule::multiple;
    if (!countsLines || spacing.value != 1) {
        // 1.5 lines give \sl360 with \slmult1, exactly 12 points give \sl-240. \slmult has to
        // follow \sl, because the reader converts the length already stored.
        const double unit = countsLines ? 240 : spacing.rule == KTLineSpacing::Rule::exactly ? -20 : 20;
        addWord(rtf, "\\sl", spacing.value * unit);
        rtf += countsLines ? "\\slmult1" : "\\slmult0";
    }
    for (const KTRichTabStop& tab : format.tabStops) {
        // The kind comes before the \tx it belongs to; left needs no word.
        constexpr const char* kinds[] = {"", "", "\\tqc", "\\tqr", "", "\\tqdec"};
        addWord(rtf += kinds[static_cast<std::size_t>(tab.alignment)], "\\tx", tab.position * 20);
    }
}

// Size and font are always written, since \plain would otherwise leave the reader's defaults.
// Weights from 600 on become plain bold, so they come back as 700.
void addCharFormat(std::string& rtf, const KTCharFormat& format, std::size_t font, std::size_t colour)
{
    rtf += "\\plain";
    addWord(rtf, "\\f", static_cast<double>(font));
    addWord(rtf, "\\fs", format.size * 2);
    if (colour != 0)
        addWord(rtf, "\\cf", static_cast<double>(colour));
    if (format.weight >= 600)
        rtf += "\\b";
    if (format.italic)
        rtf += "\\i";
    if (format.underline)
        rtf += "\\ul";
    if (format.strikeout)
        rtf += "\\strike";
    if (format.hidden)
        rtf += "\\v";
    if (format.spacing != 0)
        addWord(rtf, "\\expndtw", format.spacing);
    // Ends the last word, as text such as "2 kg" after \b would otherwise be read as \b2.
    rtf += ' ';
}

} // namespace

std::string KTRichEditCtrl::writeRtf() const
{
    std::vector<KTString> fonts;
    // Place 0 is reserved for text without a colour of its own and matches the empty first entry
    // of the colour table.
    std::vector<std::optional<std::uint32_t>> colours {std::nullopt};
    std::string body;
    for (std::size_t i = 0; i < getParagraphCount(); ++i) {
        const Paragraph paragraph = getParagraph(i);
        addParagraphFormat(body, paragraph.format);
        for (const Run& run : getRuns(paragraph.range)) {
            addCharFormat(body, run.format, placeOf(fonts, run.format.face), placeOf(colours, run.format.colour));
            addText(body, getText(run.range));
        }
        body += "\\par\r\n";
    }

    std::string rtf = "{\\rtf1\\ansi\\ansicpg1252\\uc1\\deff0{\\fonttbl";
    for (std::size_t i = 0; i < fonts.size(); ++i) {
        addWord(rtf += '{', "\\f", static_cast<double>(i));
        addText(rtf += "\\fnil ", fonts[i]);
        rtf += ";}";
    }
    rtf += "}{\\colortbl ;";
    for (std::size_t i = 1; i < colours.size(); ++i) {
        // Has a value, because placeOf() finds the empty colour at place 0 and never adds another.
        const std::uint32_t colour = *colours[i];
        addWord(rtf, "\\red", colour & 0xFF);
        addWord(rtf, "\\green", colour >> 8 & 0xFF);
        addWord(rtf, "\\blue", colour >> 16 & 0xFF);
        rtf += ';';
    }
    return rtf + "}\r\n" + body + "}";
}
