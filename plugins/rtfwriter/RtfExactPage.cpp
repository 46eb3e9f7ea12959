#include "plugins/rtfwriter/RtfPages.h"

namespace rtf {
namespace {

enum class ShapeType { rectangle = 1, roundedRectangle = 2, line = 20, textBox = 202 };

std::string property(std::string_view name, long value)
{
    return "{\\sp{\\sn " + std::string(name) + "}{\\sv " + std::to_string(value) + "}}";
}

constexpr long toDrawingUnits(Twips length) { return length * 635L; }

std::string fillProperties(pages::Colour colour)
{
    return colour == pages::noColour ? property("fFilled", 0) : property("fFilled", 1) + property("fillColor", colour);
}

std::string lineProperties(const pages::Box& box, VXLineStyle style)
{
    constexpr long doubleLine = 1;
    constexpr long dashes = 6;
    constexpr long dots = 2;
    if (box.getThickness(style) == 0)
        return property("fLine", 0);
    return property("fLine", 1) + property("lineColor", box.border.colour)
        + property("lineWidth", toDrawingUnits(box.getThickness(style)))
        + (style == vxLSDoubleLine      ? property("lineStyle", doubleLine)
                : style == vxLSDashLine ? property("lineDashing", dashes)
                : style == vxLSDotLine  ? property("lineDashing", dots)
                                        : "");
}

class ExactPage {
public:
    ExactPage(const pages::Page& page, Tables& tables)
        : m_tables(tables)
        , m_origin {page.margins.left, page.margins.top}
    {
        const Twips left = page.horizontalPage == 1 ? -m_origin.x : 0;
        addContent(
            page, {left, -m_origin.y, page.size.width + page.margins.right, page.size.height + page.margins.bottom});
    }

    // Frames and shapes belong to the page of an ordinary paragraph, which follows the frames.
    void appendTo(std::string& out) const
    {
        out += m_frames;
        out += tinyParagraph;
        out += m_shapes;
        out += "\\par\n";
    }

private:
    void addContent(const pages::Content&, const TwipRect& visible);
    void addObject(const pages::Object&, const TwipRect& rect, const TwipRect& visible);
    void addBox(pages::Box, const TwipRect& visible);
    void addShape(ShapeType, const TwipRect&, const std::string& properties);
    void addGrid(const pages::Grid&, const TwipRect& visible);
    void addTurnedText(const pages::Object&);
    std::string writeText(const pages::Object&, const std::string& paragraphStart);
    std::string writeShading(const TwipRect& frame);

    Tables& m_tables;
    const TwipPoint m_origin;
    std::string m_frames;
    std::string m_shapes;
    long m_shapeCount = 0;
    std::vector<std::pair<TwipRect, pages::Colour>> m_fills; // in drawing order
};

void ExactPage::addContent(const pages::Content& content, const TwipRect& visible)
{
    for (const pages::Section& section : content.sections)
        addBox({section.rect, {.background = section.background}}, visible);
    for (const pages::Drawing& drawing : content.drawings)
        addBox(getBox(drawing), visible);
    for (const pages::Section& section : content.sections) {
        std::vector<TwipRect> rects;
        for (const pages::Object& object : section.objects)
            rects.push_back(object.contentRect);
        std::vector<pages::TextFrame> frames; // which would hide each other's texts
        for (std::size_t i = 0; i < rects.size(); ++i)
            frames.push_back({&rects[i], &section.objects[i]});
        separateFrames(frames);
        for (std::size_t i = 0; i < rects.size(); ++i) {
            if (section.objects[i].isVisible)
                addObject(section.objects[i], rects[i], visible);
        }
    }
}

void ExactPage::addShape(ShapeType type, const TwipRect& place, const std::string& properties)
{
    constexpr long fromPageEdge = 1;
    const TwipRect rect = place.offsetBy(m_origin.x, m_origin.y);
    m_shapes += "\n{\\shp{\\*\\shpinst" + word("shpleft", rect.left) + word("shptop", rect.top)
        + word("shpright", rect.right) + word("shpbottom", rect.bottom)
        + "\\shpfhdr0\\shpbxpage\\shpbypage\\shpwr3\\shpfblwtxt1" + word("shpz", m_shapeCount++)
        + property("shapeType", static_cast<long>(type)) + property("posrelh", fromPageEdge)
        + property("posrelv", fromPageEdge) + property("fBehindDocument", 1) + properties + "}}";
}

// A shape's line is centred on its edge, and is the same all around.
void ExactPage::addBox(pages::Box box, const TwipRect& visible)
{
    const pages::Border& border = box.border;
    const TwipRect rect = box.rect.intersectionWith(visible);
    if (!box.isVisible() || rect.isEmpty())
        return;
    if (border.background != pages::noColour)
        m_fills.emplace_back(rect, border.background);
    if (border.hasDropShadow) {
        TwipRect shadow = rect.offsetBy(pages::shadowWidth, pages::shadowWidth);
        addBox({{rect.right, shadow.top, shadow.right, shadow.bottom}, {.background = border.colour}}, visible);
        addBox({{shadow.left, rect.bottom, shadow.right, shadow.bottom}, {.background = border.colour}}, visible);
    }
    TwipRect middle {rect.left + box.getThickness(border.left) / 2, rect.top + box.getThickness(border.top) / 2,
        rect.right - box.getThickness(border.right) / 2, rect.bottom - box.getThickness(border.bottom) / 2};

    if (border.left == border.top && border.left == border.right && border.left == border.bottom) {
        constexpr long wholeSide = 21600;
        const std::string properties = fillProperties(border.background) + lineProperties(box, border.top);
        const Twips radius = std::min(border.cornerSize.width, border.cornerSize.height) / 2;
        if (radius <= 0)
            return addShape(ShapeType::rectangle, middle, properties);
        const long share = std::min(radius * wholeSide / std::min(rect.width(), rect.height()), wholeSide / 2);
        return addShape(ShapeType::roundedRectangle, middle, properties + property("adjustValue", share));
    }

    addBox({rect, {.background = border.background}}, visible);
    const std::pair<VXLineStyle, TwipRect> edges[] = {
        {border.left, {middle.left, rect.top, middle.left, rect.bottom}},
        {border.top, {rect.left, middle.top, rect.right, middle.top}},
        {border.right, {middle.right, rect.top, middle.right, rect.bottom}},
        {border.bottom, {rect.left, middle.bottom, rect.right, middle.bottom}},
    };
    for (const auto& [style, line] : edges) {
        if (box.getThickness(style) > 0)
            addShape(ShapeType::line, line, lineProperties(box, style));
    }
}

// Some word processors paint frames white, so a frame repeats the colour that lies beneath it.
std::string ExactPage::writeShading(const TwipRect& frame)
{
    const TwipPoint middle {frame.left + frame.width() / 2, frame.top + frame.height() / 2};
    for (auto fill = m_fills.rbegin(); fill != m_fills.rend(); ++fill) {
        if (fill->first.contains(middle))
            return word("cbpat", m_tables.numberOf(fill->second));
    }
    return {};
}

// The rectangle is where its content lies.
void ExactPage::addObject(const pages::Object& object, const TwipRect& rect, const TwipRect& visible)
{
    addBox(getBox(object), visible);
    const TwipRect shown = rect.intersectionWith(visible);
    if (shown.isEmpty())
        return;
    if (object.subreport)
        return addContent(*object.subreport, shown);
    if (object.grid)
        return addGrid(*object.grid, visible);

    if (!object.picture && object.text.isEmpty())
        return;
    if (isTurned(object))
        return addTurnedText(object);

    // A height of 0 follows the text, and a negative one cuts it. The width is never cut, since that would move the
    // text.
    const Twips height = shown.bottom - rect.top;
    const bool fits = !object.picture && getHeight(object.text) <= height;
    const std::string frame = "\\pard\\plain\\phpg\\pvpg" + word("posx", std::max(m_origin.x + shown.left, 1))
        + word("posy", std::max(m_origin.y + rect.top, 1)) + word("absw", rect.width())
        + word("absh", fits ? 0 : -height) + "\\dxfrtext0\\dfrmtxtx0\\dfrmtxty0\\wrapthrough" + writeShading(rect);
    if (object.picture)
        m_frames += frame + "\\fs2 " + linkTo(object, writePicture(object, {rect.width(), rect.height()})) + "\\par\n";
    else
        m_frames += writeText(object, frame); // paragraphs that follow each other with the same frame share it
}

void ExactPage::addGrid(const pages::Grid& grid, const TwipRect& visible)
{
    for (const pages::Grid::Cell& cell : grid.cells) {
        addBox({cell.rect, {.background = cell.background}}, visible);
        for (const pages::Object& object : cell.objects) {
            if (object.isVisible)
                addObject(object, object.contentRect, visible);
        }
    }
    for (const pages::Drawing& line : grid.lines)
        addBox(getBox(line), visible);
}

// Not all word processors turn the text of a frame.
void ExactPage::addTurnedText(const pages::Object& object)
{
    constexpr long downwards = 1;
    constexpr long upwards = 2;
    std::string properties = fillProperties(pages::noColour) + property("fLine", 0)
        + property("txflTextFlow", object.rotation == 90 ? upwards : downwards);
    for (const char* inset : {"dxTextLeft", "dyTextTop", "dxTextRight", "dyTextBottom"})
        properties += property(inset, 0);
    addShape(
        ShapeType::textBox, object.contentRect, properties + "{\\shptxt" + writeText(object, "\\pard\\plain") + "}");
}

std::string ExactPage::writeText(const pages::Object& object, const std::string& paragraphStart)
{
    std::string result;
    for (const pages::Paragraph& paragraph : object.text.paragraphs) {
        // A line that fills its box must not be broken again by a word processor that measures it a little wider, or
        // because its last character is cut.
        const Twips overhang = getLargestFont(paragraph.lines.front()).size;
        const VXAlignment alignment = paragraph.getShownAlignment();
        const Twips left = alignment == vxRightAlign || alignment == vxHorCenterAlign ? -overhang : 0;
        const Twips right = alignment == vxLeftAlign || alignment == vxHorCenterAlign ? -overhang : 0;
        result += paragraphStart + writeAlignment(paragraph) + writeIndents(paragraph, left, right);
        const bool hasLines = paragraph.lines.size() > 1 || object.text.paragraphs.size() > 1;
        if (hasHighLetters(paragraph) || (object.text.isLaidOut && hasLines))
            result += writeLineHeight(paragraph);
        result += ' ';
        m_tables.appendRuns(result, object, paragraph, Tables::LineBreaks::kept);
        result += "\\par\n";
    }
    return result;
}

} // namespace

void appendExactPage(std::string& out, const pages::Page& page, Tables& tables)
{
    ExactPage(page, tables).appendTo(out);
}

} // namespace rtf
