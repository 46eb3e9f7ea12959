/*
 * Turns a laid-out report page into HTML by placing each frame, text, picture and link at measured
 * coordinates, converted from twips to CSS units. writePage creates a PageWriter, whose addContent
 * goes through the sections and then the drawings; addObject leads back to addContent for a
 * subreport and, through addGrid, to itself for the contents of cells. PageWriter and its
 * TextWriter append to the same string, and where an object turns out to show nothing, the string
 * is cut back to its earlier length. Rectangles share one coordinate system, and the parent's
 * corner is subtracted only on output. The markup needs the rules from writeStyleSheet, because
 * its classes carry the absolute positioning and the layers.
 */
#include "plugins/htmlpage/HtmlPage.h"

#include "messages/datasource.h"
#include "messages/navigation.h"
#include "platform/drawing/FontNames.h"
#include "platform/drawing/ScriptText.h"
#include "platform/files/Text.h"
#include "platform/locale/LanguageNumbers.h"
#include "plugins/htmlpage/HtmlText.h"

#include <charconv>

namespace html {

// The order of drawing is that of pages::Content. The frame of a text cuts what is too long for it, but neither marks
// above Thai letters nor what a browser draws a little further to the right or below. Some fonts have wider blanks in
// Korean texts, unless they are asked not to follow the language.
static constexpr std::string_view pageStyleSheet = R"(body{margin:0;background:#e4e6e9}
.report-page{position:relative;z-index:0;margin:12px auto;overflow:hidden;background:#fff;box-shadow:0 1px 4px #0006;
print-color-adjust:exact;-webkit-print-color-adjust:exact}
.report-page :is(div,a,p,img){position:absolute;margin:0;box-sizing:border-box}
.report-page p{white-space:pre}
.report-page:lang(ko) *{font-feature-settings:"locl" 0!important}
.report-drawing{z-index:1}
.report-over,.report-under :is(.report-border,.report-object){z-index:2}
.report-border,.report-object{z-index:3}
.report-object{text-decoration:none}
.report-cut{clip-path:inset(-8px -6px -2px)}
.report-group{inset:0;color:inherit;text-decoration:none}
:is(a.report-object,.report-group):hover{background:#8883}
.report-navigator{display:flex;flex-wrap:wrap;gap:4px 16px;align-items:center;justify-content:center;padding:8px;
background:#f6f7f8;font:14px sans-serif;position:sticky;left:0;max-width:100vw;box-sizing:border-box}
.report-navigator span{color:#888}
@media print{body{background:none}.report-navigator{display:none}
.report-page{margin:0;box-shadow:none;break-inside:avoid}.report-page~.report-page{break-before:page}}
)";

namespace {

// An inch has 1440 twips, which CSS divides into 96 pixels or 72 points. writePointScript also
// puts this value into its script, to turn a click back into twips.
constexpr double twipsPerPixel = 15;
constexpr double twipsPerPoint = 20;

// --- Values of style properties

// Edges lie on whole pixels, so that neighbours meet without a seam.
struct Pixels {
    // Rounds to the nearest pixel: 22 twips become 1 pixel, 23 become 2. Being explicit, it keeps
    // a bare number of twips from slipping into a calculation with pixels.
    explicit Pixels(Twips length)
        : count(std::lround(length / twipsPerPixel))
    {
    }
    // The operand is a copy that is reused for the result, since the only constructor would take a
    // number of pixels for twips.
    Pixels operator-(Pixels other) const
    {
        other.count = count - other.count;
        return other;
    }
    auto operator<=>(const Pixels&) const = default;

    long count;
};

// For positions and sizes that must not snap to whole pixels, such as those of texts. addPart
// writes 10 twips as "0.67px".
struct Length {
    double twips;
};

struct Points {
    Twips twips;
};

struct ColourCode {
    pages::Colour colour;
};

// Marks text that has to pass through appendEscaped. A plain string is copied as it stands, so
// names and addresses that come from the report or a caller belong in this wrapper.
struct Escaped {
    std::string_view text;
};

void addPart(std::string& out, std::string_view text) { out += text; }
void addPart(std::string& out, Escaped part) { appendEscaped(out, part.text); }

void addPart(std::string& out, long number)
{
    // A 64-bit number takes at most 20 characters with its sign, so to_chars can't run out of room
    // and its error code needn't be checked.
    char text[24];
    out.append(text, std::to_chars(text, std::end(text), number).ptr);
}

void addPart(std::string& out, Pixels length)
{
    addPart(out, length.count);
    out += "px";
}

// With at most two decimal places
void addDecimal(std::string& out, double value)
{
    // Rounding comes before the sign, so -0.001 becomes "0" rather than "-0". The sign is written
    // separately because the division below would lose it: -0.5 gives -50 hundredths, whose whole
    // part is 0.
    const long hundredths = std::lround(value * 100);
    if (hundredths < 0)
        out += '-';
    addPart(out, std::abs(hundredths) / 100);
    const auto rest = static_cast<char>(std::abs(hundredths) % 100);
    // The first decimal place is needed even if it is 0, the second only if it isn't: 105
    // hundredths become "1.05" and 150 become "1.5".
    if (rest != 0)
        out.append({'.', static_cast<char>('0' + rest / 10)});
    if (rest % 10 != 0)
        out += static_cast<char>('0' + rest % 10);
}

void addPart(std::string& out, Length length)
{
    addDecimal(out, length.twips / twipsPerPixel);
    out += "px";
}

void addPart(std::string& out, Points size)
{
    addDecimal(out, size.twips / twipsPerPoint);
    out += "pt";
}

void addPart(std::string& out, ColourCode code)
{
    constexpr std::string_view digits = "0123456789abcdef";
    out += '#';
    // The lowest byte of a colour is red, whereas CSS begins with red, so the bytes are taken in
    // reverse while the two digits of each keep their order: 0x123456 becomes "#563412".
    for (const int shift : {4, 0, 12, 8, 20, 16}) // red, green and blue
        out += digits[code.colour >> shift & 15];
}

// Writes the parts from left to right. The type of each selects the overload of addPart and with
// it the unit, so a length must be wrapped in Pixels, Length or Points to get one.
template <typename... Parts>
void add(std::string& out, const Parts&... parts)
{
    (addPart(out, parts), ...);
}

// Writes the font shorthand, which also sets the height of the line. Callers pass 0 as the height
// for a run inside a piece that has already set its own.
void addFontStyle(std::string& out, const pages::Font& font, Twips lineHeight)
{
    std::string face = font.face.toUtf8();
    // The name is put between single quotes, so a quote or backslash in it would end or change the
    // CSS string. Bytes of letters outside ASCII are kept, because they are compared as unsigned.
    std::erase_if(face, [](unsigned char c) { return c < ' ' || c == '\'' || c == '\\'; });
    // If the genus can't be guessed, the optional is empty and equals neither value, so the
    // sans-serif fonts are taken.
    const std::optional<plat::FontGenus> genus = plat::guessGenus(font.face); // for a reader who lacks the face
    // Where a Japanese font is missing, a browser may take one that misplaces the marks of "Š" and "Ż".
    const char* fallback = genus == plat::FontGenus::fixed ? "'Courier New',monospace"
        : genus == plat::FontGenus::serif                  ? "'Times New Roman',serif"
        : face == "Arial"                                  ? "sans-serif"
                                                           : "Arial,sans-serif";
    add(out, "font:", font.isItalic ? "italic " : "", font.isBold ? "bold " : "", Points {font.size}, "/",
        Length {1.0 * lineHeight}, " '", Escaped {face}, "',", fallback);
}

void addColourAndLines(std::string& out, const pages::Font& font)
{
    add(out, ";color:", ColourCode {font.colour});
    if (font.isUnderlined || font.isStruckOut) {
        add(out, ";text-decoration:", font.isUnderlined ? " underline" : "", font.isStruckOut ? " line-through" : "");
    }
}

// Returns the width in which a line is drawn. A thin line must not vanish by rounding: 5 twips
// would be 0 pixels but become 1. A double line needs at least 3, for two strokes and the gap
// between them.
Pixels getLineWidth(const pages::Box& box, VXLineStyle line)
{
    const Twips thickness = box.getThickness(line);
    Pixels width(thickness);
    width.count = thickness == 0 ? 0 : std::max(width.count, line == vxLSDoubleLine ? 3L : 1L);
    return width;
}

// The lines at the right and at the bottom begin on whole pixels, as the others do. So the line that two frames have in
// common is drawn in one place. A frame without a line on one side begins where that of its neighbour ends, which is as
// thick as its own lines if it isn't given.
void addPlace(std::string& out, const pages::Box& box, const TwipRect& parent, TwipSize linesBefore = {})
{
    const pages::Border& border = box.border;
    // Example: a neighbour's right line is 20 twips thick and ends at 1000. It is drawn from pixel
    // 65 (980 twips) and is 1 wide, so it ends at 66. Rounding 1000 alone would give 67 and leave
    // a gap of one pixel, so the smaller value is taken.
    auto getStart = [&](Twips from, VXLineStyle own, VXLineStyle opposite, Twips lineBefore) {
        Pixels start(from);
        if (own == vxLSNoLine && opposite != vxLSNoLine) {
            const Twips thickness = lineBefore > 0 ? lineBefore : box.getThickness(opposite);
            const long width =
                lineBefore > 0 ? std::max(Pixels(lineBefore).count, 1L) : getLineWidth(box, opposite).count;
            start.count = std::min(start.count, Pixels(from - thickness).count + width);
        }
        return start;
    };
    // The far line starts at its own rounded position, and its drawn width is added to that. The
    // result includes the lines, as the style sheet sets box-sizing to border-box. It is kept from
    // going below 0, since CSS rejects a negative width.
    auto getExtent = [&](Pixels start, Twips to, VXLineStyle line) {
        Pixels extent = Pixels(to - box.getThickness(line)) - start;
        extent.count = std::max(extent.count + getLineWidth(box, line).count, 0L);
        return extent;
    };
    const TwipRect& rect = box.rect;
    const Pixels left = getStart(rect.left, border.left, border.right, linesBefore.width);
    const Pixels top = getStart(rect.top, border.top, border.bottom, linesBefore.height);
    // Both edges are rounded before they are subtracted, so a nested frame still lies on the
    // page's pixels. With 38 in a parent at 22, 3 - 1 gives 2, and the frame ends up at pixel 3.
    // Rounding the difference of 16 would give 1 and put it at 2.
    add(out, "left:", left - Pixels(parent.left), ";top:", top - Pixels(parent.top),
        ";width:", getExtent(left, rect.right, border.right), ";height:", getExtent(top, rect.bottom, border.bottom));
}

void addPlace(std::string& out, const TwipRect& rect, const TwipRect& parent) { addPlace(out, {rect, {}}, parent); }

// Returns how thick the drawn lines are that end at the left and at the top of a frame.
TwipSize findLinesBefore(const TwipRect& rect, std::span<const pages::Drawing> drawings)
{
    // Edges less than 10 twips apart, which is under a pixel, count as touching. If several
    // drawings touch the same side, the last one decides.
    constexpr Twips closely = 10;
    TwipSize lines;
    for (const pages::Drawing& drawing : drawings) {
        const pages::Box box = getBox(drawing);
        const bool isBox = drawing.kind == pages::Drawing::Kind::box;
        // Besides touching, the drawing must overlap the frame along the shared edge. One that
        // isn't a box keeps its line in the top or left border, so that one is read instead of the
        // bottom or right.
        if (std::abs(box.rect.bottom - rect.top) < closely && box.rect.left < rect.right && box.rect.right > rect.left)
            lines.height = box.getThickness(isBox ? box.border.bottom : box.border.top);
        if (std::abs(box.rect.right - rect.left) < closely && box.rect.top < rect.bottom && box.rect.bottom > rect.top)
            lines.width = box.getThickness(isBox ? box.border.right : box.border.left);
    }
    return lines;
}

void addBoxStyle(std::string& out, const pages::Box& box)
{
    const pages::Border& border = box.border;
    for (auto [side, line] :
        {std::pair {"left", border.left}, {"top", border.top}, {"right", border.right}, {"bottom", border.bottom}}) {
        if (box.getThickness(line) == 0)
            continue;
        const char* name = line == vxLSDoubleLine ? "double"
            : line == vxLSDashLine                ? "dashed"
            : line == vxLSDotLine                 ? "dotted"
                                                  : "solid";
        add(out, ";border-", side, ":", getLineWidth(box, line), " ", name, " ", ColourCode {border.colour});
    }
    if (border.background != pages::noColour)
        add(out, ";background:", ColourCode {border.background});
    // The corner size spans the whole ellipse, while CSS expects its radii, hence the halves: 300
    // by 200 twips become "10px/6.67px". If either is 0, the corner stays square.
    if (border.cornerSize.width > 0 && border.cornerSize.height > 0) {
        add(out, ";border-radius:", Length {border.cornerSize.width / 2.0}, "/",
            Length {border.cornerSize.height / 2.0});
    }
    if (border.hasDropShadow)
        add(out, ";box-shadow:", Length {pages::shadowWidth}, " ", Length {pages::shadowWidth}, " ",
            ColourCode {border.colour});
}

void addClasses(std::string& out, std::string_view own, const KTString& authors)
{
    if (own.empty() && authors.isEmpty())
        return;
    add(out, " class=\"", own, own.empty() || authors.isEmpty() ? "" : " ", Escaped {authors.toUtf8()}, "\"");
}

// --- Texts. The engine has broken the lines; the browser only draws them.

// The part of a run that a piece shows.
struct PieceRun {
    // Gives the font and spacing for the text below. That text is only a view into the run's
    // characters and can be narrowed without changing the run, which has to outlive it.
    const pages::Run* run;
    std::u16string_view text;
};

// A piece of a line that is aligned between two positions of the text's box.
struct Piece {
    Twips left = 0;
    Twips right = 0;
    VXAlignment alignment = vxLeftAlign;
};

// Removes blanks at the end of a piece, across runs if need be. Runs that are entirely blank drop
// out of the span, and the last remaining one gets a shorter view. The style sheet preserves
// blanks, so they would otherwise shift right-aligned or centred text.
void trimEnd(std::span<PieceRun>& runs)
{
    for (; !runs.empty(); runs = runs.first(runs.size() - 1)) {
        std::u16string_view& text = runs.back().text;
        if (const std::size_t last = text.find_last_not_of(u" \t\r\n"); last != text.npos) {
            text = text.substr(0, last + 1);
            return;
        }
    }
}

// Returns the tag of the language of East Asian letters, or an empty text without any.
std::string findLanguage(std::span<const PieceRun> runs)
{
    // The first run with such a letter decides for the whole piece; later runs aren't looked at.
    for (const auto& [run, text] : runs) {
        if (std::ranges::any_of(text, pages::isEastAsian))
            return plat::getLanguageTag(pages::findLanguage(*run, text, plat::getUserLocale()));
    }
    return {};
}

// Writes the lines of objects as separately placed paragraphs into a string that belongs to the
// caller. The styles it keeps are found by the address of the font, so the fonts have to stay
// alive and unchanged as long as the writer is used.
class TextWriter {
public:
    TextWriter(std::string& out, std::string_view language)
        : m_out(out)
        , m_language(language)
    {
    }
    void add(const pages::Object&);

private:
    void addLines(const pages::Object&, Twips width);
    void addMeasuredLine(const pages::Paragraph&, const pages::Line&, Twips boxWidth);
    void addPlainLine(const pages::Object&, const pages::Paragraph&, const pages::Line&, Twips top, Twips boxWidth);
    void addPiece(const Piece&, std::span<PieceRun>, const pages::Paragraph&, const pages::Line&, Twips top);
    void addRunStyle(const pages::Run&, Twips lineHeight);

    std::string& m_out;
    const std::string_view m_language; // of the document
    // The texts of a page share a few fonts.
    std::map<std::pair<const pages::Font*, Twips>, std::string> m_runStyles; // by the font and the height of the line
};

void TextWriter::addRunStyle(const pages::Run& run, Twips lineHeight)
{
    std::string& style = m_runStyles[{run.font.get(), lineHeight}];
    // A finished style is never empty, so an empty one has just been inserted by the lookup and
    // still has to be built.
    if (style.empty()) {
        addFontStyle(style, *run.font, lineHeight);
        addColourAndLines(style, *run.font);
    }
    m_out += style;
    if (run.characterSpacing > 0) { // Characters stand in the middle of their cells.
        // With cells of 240 twips and a mean width of 120, letters get 8px of spacing. A browser
        // adds that after each letter, so the left margin moves the run by 4px to centre the
        // letters, and the negative right margin takes the same 4px off its end.
        const double space = run.characterSpacing - getMeanWidth(run);
        html::add(
            m_out, ";letter-spacing:", Length {space}, ";margin:0 ", Length {-space / 2}, " 0 ", Length {space / 2});
    }
}

void TextWriter::addPiece(
    const Piece& piece, std::span<PieceRun> runs, const pages::Paragraph& paragraph, const pages::Line& line, Twips top)
{
    // This must come first: a blank piece writes nothing, which lets the callers notice an empty
    // object, and the code below relies on there being a first and a last run.
    trimEnd(runs);
    if (runs.empty())
        return;
    html::add(m_out, "<p style=\"left:", Length {1.0 * piece.left}, ";top:", Length {1.0 * top}, ";");
    // A left-aligned piece gets no width, since its left edge alone fixes where it begins. The
    // other alignments need a box to be aligned in.
    if (piece.alignment != vxLeftAlign) {
        html::add(m_out, "width:", Length {1.0 * piece.right - piece.left},
            piece.alignment == vxRightAlign           ? ";text-align:right;"
                : piece.alignment == vxHorCenterAlign ? ";text-align:center;"
                                                      : ";text-align:justify;text-align-last:justify;");
    }

    // The largest font decides where the baseline lies, also in a piece that doesn't use it.
    const pages::Font& largest = getLargestFont(line);
    const bool isOfOneFont = runs.size() == 1 && runs[0].run->font->size == largest.size;
    // A single run in the largest size puts its whole style on the paragraph and needs no span.
    // Otherwise the paragraph takes the largest font and the height of the line, and each run gets
    // a span with its own font and colour.
    isOfOneFont ? addRunStyle(*runs[0].run, getHeight(line)) : addFontStyle(m_out, largest, getHeight(line));
    m_out += paragraph.isRightToLeft ? "\" dir=\"rtl\"" : "\"";
    const std::string language = findLanguage(runs);
    // Only the first two letters of the tag are compared with the document's language. Without
    // East Asian letters the tag is empty, which matches any language, so no attribute is written.
    m_out += m_language.starts_with(language.substr(0, 2)) ? ">" : attribute("lang", language) + ">";
    for (const auto& [run, text] : runs) {
        if (!isOfOneFont && !text.empty()) {
            m_out += "<span style=\"";
            // A line height of 0 keeps the span from stretching the line, whose height the
            // paragraph has already set.
            addRunStyle(*run, 0);
            m_out += "\">";
        }
        // A soft hyphen at the end of the piece is cut off. It becomes a visible "-" if the
        // paragraph goes on in another line, and nothing in the paragraph's last line.
        const bool isAtEnd = run == runs.back().run && text.ends_with(pages::softHyphen);
        appendEscaped(m_out, plat::toUtf8(text.substr(0, text.size() - isAtEnd)));
        if (isAtEnd && !paragraph.endsWith(line)) // a browser would show it only where it breaks a line itself
            m_out += '-';
        if (!isOfOneFont && !text.empty())
            m_out += "</span>";
    }
    m_out += "</p>";
}

// A browser's font may be a little wider or narrower, so a segment is anchored at the side to which it is aligned.
void TextWriter::addMeasuredLine(const pages::Paragraph& paragraph, const pages::Line& line, Twips boxWidth)
{
    const VXAlignment alignment = paragraph.getShownAlignment();
    std::vector<PieceRun> runs;
    // Each segment refers to a range of the line's runs and becomes a piece of its own. The loop
    // has to go by reference, as the last segment is recognised by its address.
    for (const pages::Segment& segment : line.segments) {
        runs.clear();
        for (const pages::Run& run : std::span(line.runs).subspan(segment.firstRun, segment.runCount))
            runs.push_back({&run, run.text});
        Piece piece {segment.left, segment.left + segment.width};
        // In a justified line only the last segment is stretched, up to the indent on the far
        // side, which is the left one in text that runs from right to left. Segments before it
        // keep their measured places.
        if (paragraph.isJustified(line) && &segment == &line.segments.back()) {
            piece.alignment = vxJustified;
            (paragraph.isRightToLeft ? piece.left : piece.right) =
                paragraph.isRightToLeft ? paragraph.rightIndent : boxWidth - paragraph.rightIndent;
        } else if (line.segments.size() == 1 && (alignment == vxRightAlign || alignment == vxHorCenterAlign)) {
            piece.alignment = alignment; // Between tabs, a segment begins where it was measured.
            // The box is widened around the same anchor, so that a wider font still finds room and
            // doesn't spill over to one side. In a box of 3000, a centred segment from 1000 to
            // 2000 becomes -2000 to 5000, with its middle still at 1500; a right-aligned one
            // becomes -2000 to 2000.
            piece.left -= boxWidth;
            piece.right += alignment == vxHorCenterAlign ? boxWidth : 0;
        }
        addPiece(piece, runs, paragraph, line, line.top);
    }
}

// Places a line that has no measured segments. Its position follows from the indents and from the
// top that addLines has summed up from the heights of the lines before.
void TextWriter::addPlainLine(
    const pages::Object& object, const pages::Paragraph& paragraph, const pages::Line& line, Twips top, Twips boxWidth)
{
    Piece piece {paragraph.leftIndent + paragraph.firstLineIndent, boxWidth - paragraph.rightIndent,
        paragraph.getShownAlignment()};
    if (piece.alignment == vxJustified) // which a last line isn't
        piece.alignment = vxLeftAlign;
    std::vector<PieceRun> runs;
    for (const pages::Run& run : line.runs)
        runs.push_back({&run, run.text});
    // The text is set anew for each part, because addPiece trims the entries of this vector in
    // place.
    auto addPart = [&](std::u16string_view characters, VXAlignment alignment) {
        runs[0].text = characters;
        piece.alignment = alignment;
        addPiece(piece, runs, paragraph, line, top);
    };
    // A length other than 0 means that the text falls into two parts, one at the left edge and one
    // at the right. The split uses the first run, so the line must have one.
    if (const std::size_t length = getLengthBeforeGap(object, paragraph)) {
        const std::u16string_view text = line.runs[0].text;
        addPart(text.substr(0, length), vxLeftAlign);
        addPart(text.substr(length), vxRightAlign);
    } else {
        addPiece(piece, runs, paragraph, line, top);
    }
}

void TextWriter::addLines(const pages::Object& object, Twips width)
{
    Twips nextTop = 0;
    for (const pages::Paragraph& paragraph : object.text.paragraphs) {
        for (const pages::Line& line : paragraph.lines) {
            if (object.text.isLaidOut)
                addMeasuredLine(paragraph, line, width);
            else
                addPlainLine(object, paragraph, line, nextTop, width);
            // Only plain lines use this sum; laid-out lines bring their own top.
            nextTop += getHeight(line);
        }
    }
}

void TextWriter::add(const pages::Object& object)
{
    const TwipRect& box = object.contentRect;
    if (!isTurned(object))
        return addLines(object, box.width());
    const std::size_t before = m_out.size();
    // The lines are written as if upright, in a box as wide as the frame is high, which is then
    // turned about its top left corner. At 90 that corner sits at the bottom left of the frame and
    // the text runs upwards; otherwise it sits at the top right and the text runs downwards.
    html::add(m_out, "<div style=\"",
        object.rotation == 90 ? "top:100%;transform:rotate(-90deg)" : "left:100%;transform:rotate(90deg)",
        ";transform-origin:0 0;width:", Length {1.0 * box.height()}, "\">");
    const std::size_t beginning = m_out.size();
    addLines(object, box.height());
    // Without any text the wrapper is removed too, as addObject recognises an empty object by the
    // unchanged length of the string.
    if (m_out.size() == beginning)
        m_out.resize(before);
    else
        m_out += "</div>";
}

// --- Pages

class PageWriter {
public:
    PageWriter(const PageAddresses& addresses, std::string_view language)
        : m_addresses(addresses)
        , m_texts(result, language)
    {
    }
    // m_texts holds a reference to this object's result, so a copy would write its texts into the
    // string of the original.
    PageWriter(const PageWriter&) = delete;
    PageWriter& operator=(const PageWriter&) = delete;

    // Objects that have no link of their own get the given one.
    void addContent(const pages::Content&, const TwipRect& parent, const std::string& link);

    std::string result;

private:
    template <typename Thing>
    static std::string ask(const std::function<std::string(const Thing&)>& addressOf, const Thing& thing)
    {
        // A caller may leave out any of these functions. Calling an empty std::function would
        // throw, so a missing one yields no address.
        return addressOf ? addressOf(thing) : "";
    }
    void addAttribute(std::string_view name, std::string_view value)
    {
        add(result, " ", name, "=\"", Escaped {value}, "\"");
    }
    void addToolTip(const pages::Object&);
    void addBox(
        const pages::Box&, const TwipRect& parent, std::string_view className, const KTString& authorsClasses = {});
    void addObjects(const pages::Section&, const std::string& link);
    std::string findOwnLink(const pages::Object&) const;
    bool isLinkOfPoints(const pages::Object&) const;
    bool hasOwnLink(const pages::Object& object) const
    {
        return isLinkOfPoints(object) || !findOwnLink(object).empty();
    }
    void addObject(const pages::Object&, const TwipRect& parent, std::string link);
    void addGrid(const pages::Object&, const TwipRect& parent, const std::string& link);
    void addPicture(const pages::Object&);

    const PageAddresses& m_addresses;
    TextWriter m_texts;
    bool m_isInSubreport = false;
    std::span<const pages::Drawing> m_drawings; // of the content that is being written
};

void PageWriter::addContent(const pages::Content& content, const TwipRect& parent, const std::string& link)
{
    // A subreport calls this method again from within the loop, so the outer drawings are put back
    // at the end. addBox looks for neighbouring lines in them.
    const std::span<const pages::Drawing> outer = std::exchange(m_drawings, content.drawings);
    for (const pages::Section& section : content.sections) {
        result += "<div";
        addClasses(result, section.underlays ? "report-under" : "", section.cssClass);
        result += " style=\"";
        addPlace(result, section.rect, parent);
        if (section.background != pages::noColour)
            add(result, ";background:", ColourCode {section.background});
        result += "\">\n";
        addObjects(section, link);
        result += "</div>\n";
    }
    // Sections have no z-index in the style sheet, so their contents and these drawings share one
    // set of layers. The drawings are in layer 1, below objects and borders, although they come
    // later in the markup.
    for (const pages::Drawing& drawing : content.drawings)
        addBox(getBox(drawing), parent, "report-drawing", drawing.cssClass);
    // These lines share layer 2 with the objects of underlays and cover them by coming later.
    // Objects of other sections, in layer 3, stay above them.
    for (const pages::Drawing& line : content.getLinesOverUnderlay())
        addBox(getBox(line), parent, "report-over", {});
    m_drawings = outer;
}

// A section of a group is one link. Links can't be nested, so objects with their own follow it.
void PageWriter::addObjects(const pages::Section& section, const std::string& link)
{
    const bool isOfGroup =
        section.kind == pages::Section::Kind::groupHeader || section.kind == pages::Section::Kind::groupFooter;
    const std::string toGroup = isOfGroup ? ask(m_addresses.ofGroup, section) : "";
    if (!toGroup.empty())
        add(result, "<a class=\"report-group\" href=\"", Escaped {toGroup}, "\">\n");
    std::vector<const pages::Object*> linked;
    // Objects without their own link are written inside the group's link and get an empty one, as
    // a second link must not open there. Those that have one wait until the group's link is
    // closed.
    for (const pages::Object& object : section.objects) {
        if (object.isVisible && !toGroup.empty() && hasOwnLink(object))
            linked.push_back(&object);
        else if (object.isVisible)
            addObject(object, section.rect, toGroup.empty() ? link : "");
    }
    if (!toGroup.empty())
        result += "</a>\n";
    for (const pages::Object* object : linked)
        addObject(*object, section.rect, {});
}

std::string PageWriter::findOwnLink(const pages::Object& object) const
{
    const bool isSubreport =
        object.kind == pages::Object::Kind::subreport || object.kind == pages::Object::Kind::subreportCaption;
    return ask(isSubreport ? m_addresses.ofSubreport : m_addresses.ofHyperlink, object);
}

// A chart of groups opens the group that is clicked on.
bool PageWriter::isLinkOfPoints(const pages::Object& object) const
{
    // A hyperlink of the chart itself takes precedence. Charts in subreports are left out, also
    // when the subreport is nested in another.
    return object.showsGroups && object.hyperlink.isEmpty() && !m_addresses.ofPoints.empty() && !m_isInSubreport;
}

void PageWriter::addToolTip(const pages::Object& object)
{
    if (!object.toolTip.isEmpty())
        addAttribute("title", object.toolTip.toUtf8());
}

void PageWriter::addBox(
    const pages::Box& box, const TwipRect& parent, std::string_view className, const KTString& authorsClasses)
{
    if (!box.isVisible() && !box.border.hasDropShadow)
        return;
    result += "<div";
    addClasses(result, className, authorsClasses);
    result += " style=\"";
    // A frame with a background could paint over a line that its neighbour has drawn at the common
    // edge. Only then are the neighbours searched, so that the frame begins where their line ends.
    const bool coversLines = box.border.background != pages::noColour && box.hasLines();
    addPlace(result, box, parent, coversLines ? findLinesBefore(box.rect, m_drawings) : TwipSize());
    addBoxStyle(result, box);
    result += "\"></div>\n";
}

// The table is read out and copied row by row, each with its headings.
void PageWriter::addGrid(const pages::Object& object, const TwipRect& parent, const std::string& link)
{
    result += "<div";
    addClasses(result, "", object.cssClass);
    result += " style=\"";
    addPlace(result, object.rect, parent);
    result += "\"";
    addToolTip(object);
    result += ">\n";
    std::vector<const pages::Grid::Cell*> cells;
    for (const pages::Grid::Cell& cell : object.grid->cells) {
        // Backgrounds, contents and lines of a table share a layer, so their order in the markup
        // decides: all backgrounds come first, and the lines come last, on top.
        addBox({cell.rect, {.background = cell.background}}, object.rect, "report-border");
        cells.push_back(&cell);
    }
    // Sorts by the top edge and then by the left one, giving rows from left to right. Pointers are
    // sorted, so the grid itself keeps its order.
    std::ranges::stable_sort(
        cells, {}, [](const pages::Grid::Cell* cell) { return std::pair(cell->rect.top, cell->rect.left); });
    for (const pages::Grid::Cell* cell : cells) {
        for (const pages::Object& content : cell->objects) {
            if (content.isVisible)
                addObject(content, object.rect, link);
        }
    }
    for (const pages::Drawing& line : object.grid->lines)
        addBox(getBox(line), object.rect, "report-border");
    result += "</div>\n";
}

void PageWriter::addPicture(const pages::Object& object)
{
    // The picture is converted only if there is a function to give it an address. If no bytes
    // result, nothing is written and addObject removes the frame.
    const pages::PictureFile file =
        m_addresses.ofPicture ? pages::makePictureFile(*object.picture) : pages::PictureFile();
    if (file.bytes.empty())
        return;
    // A chart of groups without a tooltip is described by its name. Other pictures get their
    // tooltip, which may be empty.
    const KTString& description = object.toolTip.isEmpty() && object.showsGroups ? object.name : object.toolTip;
    result += "<img";
    addAttribute("src", m_addresses.ofPicture(file));
    addAttribute("alt", description.toUtf8());
    result += " style=\"width:100%;height:100%\">";
}

// Returns a script that adds the clicked point, in twips of the page, to the address of a link.
std::string writePointScript(const TwipRect& rect)
{
    // For a left edge of 1440, the address gets "&x=" and 1440 plus 15 times the pixels from the
    // element's left edge, and "&y=" likewise. As both begin with "&", the address must already
    // have a query. Returning false keeps the browser from also following the plain link.
    std::string script = "location.href=this.href";
    auto addCoordinate = [&](const char* name, const char* axis, Twips origin) {
        add(script, "+'&", name, "='+(", long {origin}, "+Math.round(event.offset", axis, "*",
            static_cast<long>(twipsPerPixel), "))");
    };
    addCoordinate("x", "X", rect.left);
    addCoordinate("y", "Y", rect.top);
    return script + ";return false";
}

// A text whose lines are all within its frame isn't cut, also where a browser's font is wider. The frame of a single
// line has no room for the space between lines, which browsers divide between its top and bottom.
bool isWhole(const pages::Object& object)
{
    const pages::Text& text = object.text;
    const TwipRect& box = object.contentRect;
    auto isInside = [&](const pages::Segment& segment) {
        return segment.left >= 0 && segment.left + segment.width <= box.width();
    };
    // A tenth of the line's height may reach below the frame: a line of 240 at the top fits into
    // 220, because 240 - 24 is 216. Sideways, no segment may go beyond the box.
    auto fits = [&](const pages::Line& line) {
        return line.top + getHeight(line) - getHeight(line) / 10 <= box.height()
            && std::ranges::all_of(line.segments, isInside);
    };
    return text.isLaidOut && !isTurned(object)
        && std::ranges::all_of(text.paragraphs,
            [&](const pages::Paragraph& paragraph) { return std::ranges::all_of(paragraph.lines, fits); });
}

void PageWriter::addObject(const pages::Object& object, const TwipRect& parent, std::string link)
{
    // The border is an element of its own, placed by the outer rectangle, while the content below
    // uses contentRect. It is written before the length is noted, so it remains even if the
    // content turns out empty.
    addBox(getBox(object), parent, "report-border");

    // The object's own link replaces the inherited one. A table hands the result on to the objects
    // in its cells, each of which may replace it again.
    if (std::string own = findOwnLink(object); !own.empty())
        link = std::move(own);
    if (object.grid)
        return addGrid(object, parent, link);

    const bool opensPoints = isLinkOfPoints(object);
    if (opensPoints)
        link = m_addresses.ofPoints;
    const bool isLink = !link.empty() && !object.subreport; // Links can't be nested, so each of its objects gets it.
    const std::size_t before = result.size();
    result += isLink ? "<a" : "<div";
    if (isLink)
        addAttribute("href", link);
    addClasses(result, isWhole(object) ? "report-object" : "report-object report-cut", object.cssClass);
    result += " style=\"";
    addPlace(result, object.contentRect, parent);
    // This inline style overrides the clipping of the report-cut class, which a turned text has
    // because isWhole is false for it.
    if (isTurned(object)) // The marks above its letters reach out at the left or right.
        result += object.rotation == 90 ? ";clip-path:inset(0 0 0 -8px)" : ";clip-path:inset(0 -8px 0 0)";
    result += "\"";
    addToolTip(object);
    if (opensPoints)
        addAttribute("onclick", writePointScript(object.contentRect.offsetBy(m_addresses.offsetOfPoints, 0)));
    result += object.subreport ? ">\n" : ">";

    const std::size_t beginning = result.size();
    if (object.subreport) {
        // The former value is restored instead of false, because the subreport may itself be
        // inside another one.
        const bool wasInSubreport = std::exchange(m_isInSubreport, true);
        addContent(*object.subreport, object.contentRect, link);
        m_isInSubreport = wasInSubreport;
    } else if (object.picture) {
        addPicture(object);
    } else {
        m_texts.add(object);
    }
    // Blank texts and pictures without bytes have added nothing, so their opening tag is taken
    // back. The frame of a subreport is kept even if it is empty.
    if (result.size() == beginning && !object.subreport)
        result.resize(before);
    else
        result += isLink ? "</a>\n" : "</div>\n";
}

} // namespace

// Coordinates start at the inner corner of the margins, so the paper begins at negative values.
// With margins of 720 and a size of 10800 by 14400, it reaches from -720 to 11520 and from -720 to
// 15120, which is 816 by 1056 pixels.
static TwipRect getPaper(const pages::Page& page)
{
    const TwipRect& margins = page.margins;
    return {-margins.left, -margins.top, page.size.width + margins.right, page.size.height + margins.bottom};
}

std::string writePage(const pages::Page& page, const PageAddresses& addresses, std::string_view language)
{
    const TwipRect paper = getPaper(page);
    PageWriter writer(addresses, language);
    add(writer.result, "<div class=\"report-page\" style=\"width:", Pixels(paper.width()),
        ";height:", Pixels(paper.height()), "\">\n");
    if (page.horizontalPage == 1) {
        writer.addContent(page, paper, {});
        return std::move(writer.result) + "</div>\n";
    }
    // What goes on from the part before begins at the margin.
    const TwipRect visible {0, paper.top, paper.right, paper.bottom};
    // On further parts of a wide page, an additional frame that starts at the left margin cuts off
    // what lies before it. It is then the parent of the content, so positions count from it and
    // not from the paper.
    writer.result += "<div style=\"";
    addPlace(writer.result, visible, paper);
    writer.result += ";overflow:hidden\">\n";
    writer.addContent(page, visible, {});
    return std::move(writer.result) + "</div></div>\n";
}

std::string findLanguage(const pages::Page& page)
{
    std::u16string text;
    bool isJapanese = false;
    page.forEachObject([&](const pages::Object& object, const pages::Section&) {
        for (const pages::Paragraph& paragraph : object.text.paragraphs) {
            for (const pages::Line& line : paragraph.lines) {
                for (const pages::Run& run : line.runs) {
                    text += run.text;
                    // One run in a font with the Japanese character set is enough. The hint
                    // matters because Chinese characters occur in both languages and don't tell
                    // them apart by themselves.
                    isJapanese = isJapanese || run.font->characterSet == plat::japaneseCharacterSet;
                }
            }
        }
    });
    return plat::findLanguage(text, isJapanese);
}

std::string writeStyleSheet(const pages::Page& page)
{
    // The size of a printed page is taken from this page, margins included. The rule's own margin
    // is 0 because the report's margins are already part of the paper.
    const TwipRect paper = getPaper(page);
    std::string sheet(pageStyleSheet);
    add(sheet, "@page{margin:0;size:", Pixels(paper.width()), " ", Pixels(paper.height()), "}\n");
    return sheet;
}

std::string embedPicture(const pages::PictureFile& file)
{
    // Any format other than PNG is labelled as JPEG, so a further format needs a case of its own
    // here.
    return makeDataUrl(file.format == pages::PictureFile::Format::png ? "image/png" : "image/jpeg", file.bytes);
}

std::string writeNavigator(const Navigator& navigator, std::string_view furtherControls)
{
    // An empty address means that there is no such page to go to; the text is then shown as a
    // plain span, which the style sheet greys out.
    auto step = [](const std::string& address, KTCode textId) {
        const std::string text = KTString::fromStringTable(textId).toUtf8();
        return (address.empty() ? "<span>" + text + "</span>" : link(address, text)) + "\n";
    };
    // A count of 0 or less selects the message without a total. furtherControls, added at the end,
    // is copied unchanged and so has to be finished markup.
    const KTString position =
        KTString::fromMessage(navigator.count > 0 ? codes::pageNumberOfTotal : codes::pageNumberAlone,
            {std::int64_t {navigator.number}, std::int64_t {navigator.count}});
    return "<nav class=\"report-navigator\">\n" + step(navigator.first, codes::firstPageLink)
        + step(navigator.previous, codes::previousPageLink) + "<b>" + position.toUtf8() + "</b>\n"
        + step(navigator.next, codes::nextPageLink) + step(navigator.last, codes::lastPageLink)
        + std::string(furtherControls) + "</nav>\n";
}

} // namespace html
