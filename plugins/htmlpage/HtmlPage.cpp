#include "plugins/htmlpage/HtmlPage.h"

#include "plugins/htmlpage/HtmlText.h"

#include <charconv>

using namespace pages;

namespace html {

// The order of drawing is: backgrounds of sections, lines and boxes, objects.
static constexpr std::string_view pageStyleSheet = R"(body{margin:0;background:#e4e6e9}
.report-page{position:relative;z-index:0;margin:12px auto;overflow:hidden;background:#fff;box-shadow:0 1px 4px #0006;
print-color-adjust:exact;-webkit-print-color-adjust:exact}
.report-page :is(div,a,p,img){position:absolute;margin:0;box-sizing:border-box}
.report-page p{white-space:pre}
.report-drawing{z-index:1}
.report-border{z-index:2}
.report-object{z-index:2;overflow:hidden;text-decoration:none}
.report-group{inset:0;color:inherit;text-decoration:none}
:is(a.report-object,.report-group):hover{background:#8883}
.report-navigator{display:flex;flex-wrap:wrap;gap:4px 16px;align-items:center;justify-content:center;padding:8px;
background:#f6f7f8;font:14px sans-serif;position:sticky;left:0;max-width:100vw;box-sizing:border-box}
.report-navigator span{color:#888}
@media print{body{background:none}.report-navigator{display:none}
.report-page{margin:0;box-shadow:none;break-inside:avoid}.report-page~.report-page{break-before:page}}
)";

namespace {

constexpr double twipsPerPixel = 15;
constexpr double twipsPerPoint = 20;

// --- Values of style properties

std::string decimal(double value)
{
    char text[32];
    return {text, std::to_chars(text, std::end(text), std::round(value * 100) / 100).ptr};
}

// Edges lie on whole pixels, so that neighbours meet without a seam.
long toPixels(Twips length) { return std::lround(length / twipsPerPixel); }
std::string pixels(long count) { return std::to_string(count) + "px"; }
std::string length(double twips) { return decimal(twips / twipsPerPixel) + "px"; }

std::string colour(Colour value)
{
    char text[8];
    std::snprintf(text, sizeof text, "#%02x%02x%02x", value & 0xFF, value >> 8 & 0xFF, value >> 16 & 0xFF);
    return text;
}

std::string place(const TwipRect& rect, const TwipRect& parent)
{
    auto extent = [](Twips from, Twips to) { return pixels(std::max(toPixels(to) - toPixels(from), 0L)); };
    return "left:" + pixels(toPixels(rect.left) - toPixels(parent.left))
        + ";top:" + pixels(toPixels(rect.top) - toPixels(parent.top)) + ";width:" + extent(rect.left, rect.right)
        + ";height:" + extent(rect.top, rect.bottom);
}

std::string fontStyle(const Font& font, std::string_view lineHeight)
{
    std::string face = font.face.toUtf8();
    std::erase_if(face, [](unsigned char c) { return c < ' ' || c == '\'' || c == '\\'; });
    FontFamily family = guessFamily(font);
    const char* fallback = family == FontFamily::monospace ? "monospace"
        : family == FontFamily::serif                      ? "serif"
                                                           : "sans-serif";
    return std::string("font:") + (font.isItalic ? "italic " : "") + (font.isBold ? "bold " : "")
        + decimal(font.size / twipsPerPoint) + "pt/" + std::string(lineHeight) + " '" + face + "'," + fallback;
}

std::string runStyle(const Run& run, std::string_view lineHeight)
{
    const Font& font = *run.font;
    std::string style = fontStyle(font, lineHeight) + ";color:" + colour(font.colour);
    if (font.isUnderlined || font.isStruckOut) {
        style += std::string(";text-decoration:") + (font.isUnderlined ? " underline" : "")
            + (font.isStruckOut ? " line-through" : "");
    }
    if (run.characterSpacing > 0)
        style += ";letter-spacing:calc(" + length(run.characterSpacing) + " - 1ch)";
    return style;
}

std::string boxStyle(const Box& box)
{
    const Border& border = box.border;
    std::string style;
    for (auto [side, line] :
        {std::pair {"left", border.left}, {"top", border.top}, {"right", border.right}, {"bottom", border.bottom}}) {
        if (box.getThickness(line) == 0)
            continue;
        const char* name = line == vxLSDoubleLine ? "double"
            : line == vxLSDashLine                ? "dashed"
            : line == vxLSDotLine                 ? "dotted"
                                                  : "solid";
        long thinnest = line == vxLSDoubleLine ? 3 : 1;
        style += std::string(";border-") + side + ":" + pixels(std::max(toPixels(box.getThickness(line)), thinnest))
            + " " + name + " " + colour(border.colour);
    }
    if (border.background != noColour)
        style += ";background:" + colour(border.background);
    if (border.cornerSize.width > 0 && border.cornerSize.height > 0)
        style +=
            ";border-radius:" + length(border.cornerSize.width / 2.0) + "/" + length(border.cornerSize.height / 2.0);
    if (border.hasDropShadow)
        style += ";box-shadow:" + length(shadowWidth) + " " + length(shadowWidth) + " " + colour(border.colour);
    return style;
}

std::string classes(std::string own, const KTString& authors)
{
    if (!authors.isEmpty())
        own += (own.empty() ? "" : " ") + authors.toUtf8();
    return own.empty() ? "" : attribute("class", own);
}

// --- Texts. The engine has broken the lines; the browser only draws them.

// A piece of a line that is aligned between two positions of the text's box.
struct Piece {
    std::vector<Run> runs;
    Twips left = 0;
    Twips right = 0;
    VXAlignment alignment = vxLeftAlign;
    Twips spareWidth = 0; // what justifying adds to the spaces
};

void trimEnd(std::vector<Run>& runs)
{
    for (; !runs.empty(); runs.pop_back()) {
        std::u16string_view text = runs.back().text;
        if (std::size_t last = text.find_last_not_of(u" \t\r\n"); last != text.npos) {
            runs.back().text = KTString(text.substr(0, last + 1));
            return;
        }
    }
}

// A browser's font may be a little wider or narrower, so a segment is anchored at the side to which it is aligned.
std::vector<Piece> cutMeasuredLine(const Paragraph& paragraph, const Line& line, Twips boxWidth)
{
    std::vector<Piece> pieces;
    for (const Segment& segment : line.segments) {
        auto first = line.runs.begin() + static_cast<std::ptrdiff_t>(segment.firstRun);
        Piece& piece = pieces.emplace_back(Piece {{first, first + static_cast<std::ptrdiff_t>(segment.runCount)},
            segment.left, segment.left + segment.width});
        if (line.segments.size() > 1)
            continue;
        if (paragraph.alignment == vxRightAlign || paragraph.alignment == vxHorCenterAlign) {
            piece.alignment = paragraph.alignment;
            piece.left -= boxWidth;
            piece.right += paragraph.alignment == vxHorCenterAlign ? boxWidth : 0;
        } else if (paragraph.alignment == vxJustified && &line != &paragraph.lines.back()) {
            piece.spareWidth = boxWidth - paragraph.rightIndent - piece.right;
        }
    }
    return pieces;
}

// A fixed currency symbol or sign goes to the edge that is opposite the number.
std::vector<Piece> cutPlainLine(const Object& object, const Paragraph& paragraph, const Line& line, Twips boxWidth)
{
    Piece piece {line.runs, paragraph.leftIndent + paragraph.firstLineIndent, boxWidth - paragraph.rightIndent,
        paragraph.alignment};
    if (!object.field || line.runs.size() != 1)
        return {piece};
    std::u16string_view text = line.runs[0].text;
    std::u16string_view prefix = object.field->fixedPrefix;
    std::u16string_view suffix = object.field->fixedSuffix;
    auto part = [&](std::u16string_view characters, VXAlignment alignment) {
        Piece result = piece;
        result.runs[0].text = characters;
        result.alignment = alignment;
        return result;
    };
    if (piece.alignment == vxRightAlign && !prefix.empty() && text.starts_with(prefix))
        return {part(prefix, vxLeftAlign), part(text.substr(prefix.size()), vxRightAlign)};
    if (piece.alignment == vxLeftAlign && !suffix.empty() && text.ends_with(suffix))
        return {part(text.substr(0, text.size() - suffix.size()), vxLeftAlign), part(suffix, vxRightAlign)};
    return {piece};
}

std::string writePiece(Piece piece, const Paragraph& paragraph, const Line& line, Twips top)
{
    trimEnd(piece.runs);
    if (piece.runs.empty())
        return {};
    std::string style = "left:" + length(piece.left) + ";top:" + length(top) + ";";
    if (piece.alignment == vxRightAlign || piece.alignment == vxHorCenterAlign) {
        style += "width:" + length(piece.right - piece.left)
            + (piece.alignment == vxRightAlign ? ";text-align:right;" : ";text-align:center;");
    }
    std::ptrdiff_t spaces = 0;
    for (const Run& run : piece.runs)
        spaces += std::ranges::count(run.text.view(), u' ');
    if (piece.spareWidth > 0 && spaces > 0)
        style += "word-spacing:" + length(piece.spareWidth / static_cast<double>(spaces)) + ";";

    // The largest font decides where the baseline lies, also in a piece that doesn't use it.
    std::string height = length(getHeight(line));
    std::string content;
    if (piece.runs.size() == 1 && piece.runs[0].font->size == getLargestFont(line).size) {
        style += runStyle(piece.runs[0], height);
        content = escape(piece.runs[0].text.view());
    } else {
        style += fontStyle(getLargestFont(line), height);
        for (const Run& run : piece.runs) {
            if (!run.text.isEmpty())
                content += "<span" + attribute("style", runStyle(run, "0")) + ">" + escape(run.text.view()) + "</span>";
        }
    }
    return "<p" + attribute("style", style) + (paragraph.isRightToLeft ? " dir=\"rtl\">" : ">") + content + "</p>";
}

std::string writeText(const Object& object)
{
    const TwipRect& box = object.contentRect;
    Twips width = isTurned(object) ? box.height() : box.width();
    bool isLaidOut = object.text.isLaidOut;

    std::string result;
    Twips nextTop = 0;
    for (const Paragraph& paragraph : object.text.paragraphs) {
        for (const Line& line : paragraph.lines) {
            for (Piece& piece :
                isLaidOut ? cutMeasuredLine(paragraph, line, width) : cutPlainLine(object, paragraph, line, width))
                result += writePiece(std::move(piece), paragraph, line, isLaidOut ? line.top : nextTop);
            nextTop += getHeight(line);
        }
    }
    if (!isTurned(object) || result.empty())
        return result;
    std::string corner =
        object.rotation == 90 ? "top:100%;transform:rotate(-90deg)" : "left:100%;transform:rotate(90deg)";
    return "<div" + attribute("style", corner + ";transform-origin:0 0;width:" + length(width)) + ">" + result
        + "</div>";
}

// --- Pages

class PageWriter {
public:
    explicit PageWriter(const PageAddresses& addresses)
        : m_addresses(addresses)
    {
    }

    // Objects that have no link of their own get the given one.
    void addContent(const Content&, const TwipRect& parent, const std::string& link);

    std::string result;

private:
    template <typename Thing>
    static std::string ask(const std::function<std::string(const Thing&)>& addressOf, const Thing& thing)
    {
        return addressOf ? addressOf(thing) : "";
    }
    void addBox(const Box&, const TwipRect& parent, std::string_view className, const KTString& authorsClasses = {});
    void addObjects(const Section&, const std::string& link);
    std::string findOwnLink(const Object&) const;
    bool isLinkOfPoints(const Object&) const;
    bool hasOwnLink(const Object& object) const { return isLinkOfPoints(object) || !findOwnLink(object).empty(); }
    void addObject(const Object&, const TwipRect& parent, std::string link);
    void addGrid(const Grid&, const TwipRect& parent, const std::string& link);
    std::string writePicture(const Object&) const;

    const PageAddresses& m_addresses;
    bool m_isInSubreport = false;
};

void PageWriter::addContent(const Content& content, const TwipRect& parent, const std::string& link)
{
    for (const Section& section : content.sections) {
        std::string style = place(section.rect, parent);
        if (section.background != noColour)
            style += ";background:" + colour(section.background);
        result += "<div" + classes("", section.cssClass) + attribute("style", style) + ">\n";
        addObjects(section, link);
        result += "</div>\n";
    }
    for (const Drawing& drawing : content.drawings)
        addBox(getBox(drawing), parent, "report-drawing", drawing.cssClass);
}

// A section of a group is one link. Links can't be nested, so objects with their own follow it.
void PageWriter::addObjects(const Section& section, const std::string& link)
{
    const bool isOfGroup = section.kind == Section::Kind::groupHeader || section.kind == Section::Kind::groupFooter;
    const std::string toGroup = isOfGroup ? ask(m_addresses.ofGroup, section) : "";
    if (!toGroup.empty())
        result += "<a class=\"report-group\"" + attribute("href", toGroup) + ">\n";
    std::vector<const Object*> linked;
    for (const Object& object : section.objects) {
        if (object.isVisible && !toGroup.empty() && hasOwnLink(object))
            linked.push_back(&object);
        else if (object.isVisible)
            addObject(object, section.rect, toGroup.empty() ? link : "");
    }
    if (!toGroup.empty())
        result += "</a>\n";
    for (const Object* object : linked)
        addObject(*object, section.rect, {});
}

std::string PageWriter::findOwnLink(const Object& object) const
{
    const bool isSubreport = object.kind == Object::Kind::subreport || object.kind == Object::Kind::subreportCaption;
    return ask(isSubreport ? m_addresses.ofSubreport : m_addresses.ofHyperlink, object);
}

// A chart of groups opens the group that is clicked on.
bool PageWriter::isLinkOfPoints(const Object& object) const
{
    return object.showsGroups && object.hyperlink.isEmpty() && !m_addresses.ofPoints.empty() && !m_isInSubreport;
}

void PageWriter::addBox(
    const Box& box, const TwipRect& parent, std::string_view className, const KTString& authorsClasses)
{
    if (box.isVisible())
        result += "<div" + classes(std::string(className), authorsClasses)
            + attribute("style", place(box.rect, parent) + boxStyle(box)) + "></div>\n";
}

void PageWriter::addGrid(const Grid& grid, const TwipRect& parent, const std::string& link)
{
    for (const Grid::Cell& cell : grid.cells) {
        addBox({cell.rect, {.background = cell.background}}, parent, "report-border");
        for (const Object& object : cell.objects) {
            if (object.isVisible)
                addObject(object, parent, link);
        }
    }
    for (const Drawing& line : grid.lines)
        addBox(getBox(line), parent, "report-border");
}

std::string PageWriter::writePicture(const Object& object) const
{
    PictureFile file = m_addresses.ofPicture ? makePictureFile(*object.picture) : PictureFile();
    if (file.bytes.empty())
        return {};
    const KTString& description = object.toolTip.isEmpty() && object.showsGroups ? object.name : object.toolTip;
    return "<img" + attribute("src", m_addresses.ofPicture(file)) + attribute("alt", description.toUtf8())
        + " style=\"width:100%;height:100%\">";
}

// Returns a script that adds the clicked point, in twips of the page, to the address of a link.
std::string writePointScript(const TwipRect& rect)
{
    auto coordinate = [](const std::string& axis, Twips origin) {
        return "(" + std::to_string(origin) + "+Math.round(event.offset" + axis + "*" + decimal(twipsPerPixel) + "))";
    };
    return "location.href=this.href+'&x='+" + coordinate("X", rect.left) + "+'&y='+" + coordinate("Y", rect.top)
        + ";return false";
}

void PageWriter::addObject(const Object& object, const TwipRect& parent, std::string link)
{
    addBox(getBox(object), parent, "report-border");

    if (std::string own = findOwnLink(object); !own.empty())
        link = std::move(own);
    if (object.grid) {
        result += "<div" + classes("", object.cssClass) + attribute("style", place(object.rect, parent))
            + (object.toolTip.isEmpty() ? "" : attribute("title", object.toolTip.toUtf8())) + ">\n";
        addGrid(*object.grid, object.rect, link);
        result += "</div>\n";
        return;
    }
    std::string attributes =
        classes("report-object", object.cssClass) + attribute("style", place(object.contentRect, parent));
    if (!object.toolTip.isEmpty())
        attributes += attribute("title", object.toolTip.toUtf8());

    if (isLinkOfPoints(object)) {
        link = m_addresses.ofPoints;
        attributes +=
            attribute("onclick", writePointScript(object.contentRect.offsetBy(m_addresses.offsetOfPoints, 0)));
    }

    if (object.subreport) { // links can't be nested, so each of its objects gets the link
        result += "<div" + attributes + ">\n";
        const bool wasInSubreport = std::exchange(m_isInSubreport, true);
        addContent(*object.subreport, object.contentRect, link);
        m_isInSubreport = wasInSubreport;
        result += "</div>\n";
    } else if (std::string content = object.picture ? writePicture(object) : writeText(object); !content.empty()) {
        result += link.empty() ? "<div" + attributes + ">" + content + "</div>\n"
                               : "<a" + attribute("href", link) + attributes + ">" + content + "</a>\n";
    }
}

} // namespace

static TwipRect getPaper(const Page& page)
{
    const TwipRect& margins = page.margins;
    return {-margins.left, -margins.top, page.size.width + margins.right, page.size.height + margins.bottom};
}

std::string writePage(const Page& page, const PageAddresses& addresses)
{
    const TwipRect paper = getPaper(page);
    PageWriter writer(addresses);
    writer.result = "<div class=\"report-page\""
        + attribute("style", "width:" + pixels(toPixels(paper.width())) + ";height:" + pixels(toPixels(paper.height())))
        + ">\n";
    writer.addContent(page, paper, {});
    return std::move(writer.result) + "</div>\n";
}

std::string writeStyleSheet(const Page& page)
{
    const TwipRect paper = getPaper(page);
    std::string sheet(pageStyleSheet);
    sheet += "@page{margin:0;size:" + pixels(toPixels(paper.width())) + " " + pixels(toPixels(paper.height())) + "}\n";
    return sheet;
}

std::string embedPicture(const PictureFile& file)
{
    return makeDataUrl(file.format == PictureFile::Format::png ? "image/png" : "image/jpeg", file.bytes);
}

std::string writeNavigator(const Navigator& navigator, std::string_view furtherControls)
{
    auto step = [](const std::string& address, const std::string& text) {
        return (address.empty() ? "<span>" + text + "</span>" : link(address, text)) + "\n";
    };
    std::string position = "Page " + std::to_string(navigator.number);
    if (navigator.count > 0)
        position += " of " + std::to_string(navigator.count);
    return "<nav class=\"report-navigator\">\n" + step(navigator.first, "First") + step(navigator.previous, "Previous")
        + "<b>" + position + "</b>\n" + step(navigator.next, "Next") + step(navigator.last, "Last")
        + std::string(furtherControls) + "</nav>\n";
}

} // namespace html
