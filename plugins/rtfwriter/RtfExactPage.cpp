#include "plugins/rtfwriter/RtfFlow.h"
#include "plugins/rtfwriter/RtfPages.h"

#include <ranges>

namespace rtf {
namespace {

enum class ShapeType { path = 0, rectangle = 1, line = 20, textBox = 202 };

std::string property(std::string_view name, std::string_view value)
{
    return "{\\sp{\\sn " + std::string(name) + "}{\\sv " + std::string(value) + "}}";
}
std::string property(std::string_view name, long value) { return property(name, std::to_string(value)); }

constexpr long toDrawingUnits(Twips length) { return length * 635L; }

std::string fillProperties(pages::Colour colour)
{
    return colour == pages::noColour ? property("fFilled", 0) : property("fFilled", 1) + property("fillColor", colour);
}

std::string lineProperties(pages::Colour colour, Twips thickness)
{
    return thickness == 0
        ? property("fLine", 0)
        : property("fLine", 1) + property("lineColor", colour) + property("lineWidth", toDrawingUnits(thickness));
}

enum class Outline { whole, cornersOnly };

// The outline of a rectangle with round corners. Word processors have such a shape, but some ignore its radius.
std::string roundedPath(TwipSize size, TwipSize corner, Outline outline = Outline::whole)
{
    constexpr double reach = 0.5523; // of the control points of a quarter of an ellipse
    auto getRest = [](Twips radius) { return static_cast<Twips>(std::lround(radius * (1 - reach))); };
    const TwipSize rest {getRest(corner.width), getRest(corner.height)};
    const Twips right = size.width;
    const Twips bottom = size.height;
    const TwipPoint points[] = {{corner.width, 0}, {right - corner.width, 0}, {right - rest.width, 0},
        {right, rest.height}, {right, corner.height}, {right, bottom - corner.height}, {right, bottom - rest.height},
        {right - rest.width, bottom}, {right - corner.width, bottom}, {corner.width, bottom}, {rest.width, bottom},
        {0, bottom - rest.height}, {0, bottom - corner.height}, {0, corner.height}, {0, rest.height}, {rest.width, 0},
        {corner.width, 0}};
    std::string vertices = "8;" + std::to_string(std::size(points));
    for (const TwipPoint point : points)
        vertices += ";(" + std::to_string(point.x) + "," + std::to_string(point.y) + ")";
    // To the first point, a line or a leap and a curve for each side with its corner, and the end.
    const std::string_view segments = outline == Outline::whole
        ? "2;11;16384;1;8193;1;8193;1;8193;1;8193;24577;32768"
        : "2;10;16384;16384;8193;16384;8193;16384;8193;16384;8193;32768";
    return property("geoLeft", 0) + property("geoTop", 0) + property("geoRight", right) + property("geoBottom", bottom)
        + property("pVerticies", vertices) + property("pSegmentInfo", segments);
}

std::string shapeProperties(ShapeType type)
{
    constexpr long fromPageEdge = 1;
    return property("shapeType", static_cast<long>(type)) + property("posrelh", fromPageEdge)
        + property("posrelv", fromPageEdge) + property("fBehindDocument", 1);
}

// Frames would be quicker to write, but some word processors paint them white, and don't turn their text.
std::string textBoxProperties(std::uint16_t rotation)
{
    constexpr long downwards = 1;
    constexpr long upwards = 2;
    std::string result = shapeProperties(ShapeType::textBox) + fillProperties(pages::noColour) + lineProperties(0, 0);
    if (rotation != 0)
        result += property("txflTextFlow", rotation == 90 ? upwards : downwards);
    for (const char* inset : {"dxTextLeft", "dyTextTop", "dxTextRight", "dyTextBottom"})
        result += property(inset, 0);
    return result;
}

class ExactPage {
public:
    // Appends the shapes in drawing order.
    ExactPage(std::string& out, const pages::Page& page, Tables& tables)
        : m_out(out)
        , m_tables(tables)
        , m_origin {page.margins.left, page.margins.top}
    {
        const Twips left = page.horizontalPage == 1 ? -m_origin.x : 0;
        addContent(
            page, {left, -m_origin.y, page.size.width + page.margins.right, page.size.height + page.margins.bottom});
    }

private:
    void addContent(const pages::Content&, const TwipRect& visible);
    void addObjects(std::span<const pages::Object>, const TwipRect& visible);
    void addLine(const Things&, const TwipRect& visible);
    void addObject(const pages::Object&, const TwipRect& visible);
    void addBox(pages::Box, const TwipRect& visible);
    void addLines(const pages::Box&, const TwipRect&);
    void addBrokenLines(const pages::Box&, const TwipRect&, VXLineStyle);
    void addBrokenSides(const pages::Box&, const TwipRect&, TwipSize corner);
    void addShape(const TwipRect&, std::string_view properties, std::string_view content, std::string_view plain);
    void addShape(ShapeType type, const TwipRect& place, const std::string& properties)
    {
        addShape(place, shapeProperties(type) + properties, {}, {});
    }
    void addGrid(const pages::Grid&, const TwipRect& visible);
    void addText(const pages::Object&, const TwipRect&);
    void addTextBox(const TwipRect&, std::uint16_t rotation, std::string_view content, std::string_view plain = {});
    std::string writeText(const pages::Object&);
    enum class Ending { own, joined }; // by the lines of another height below it
    void appendParagraph(std::string& out, const pages::Object&, const pages::Paragraph&, Ending);

    std::string& m_out;
    Tables& m_tables;
    const TwipPoint m_origin;
    long m_shapeCount = 0;
};

void ExactPage::addContent(const pages::Content& content, const TwipRect& visible)
{
    for (const pages::Section& section : content.sections)
        addBox({section.rect, {.background = section.background}}, visible);
    auto addDrawings = [&](std::span<const pages::Drawing> drawings) {
        for (const pages::Drawing& drawing : drawings) {
            const pages::Box box = getBox(drawing);
            TwipRect reach = visible; // A line along the lower or right edge lies beside it.
            reach.bottom += box.getThickness(box.border.top);
            reach.right += box.getThickness(box.border.left);
            addBox(box, reach);
        }
    };
    auto addSections = [&](bool underlay) {
        for (const pages::Section& section : content.sections) {
            if (section.underlays == underlay)
                addObjects(section.objects, visible);
        }
    };
    addDrawings(content.drawings);
    addSections(true);
    addDrawings(content.getLinesOverUnderlay());
    addSections(false);
}

// Word processors take long for hundreds of text boxes on each page, so texts on one line share one. A colour or a
// picture may lie between two of them.
void ExactPage::addObjects(std::span<const pages::Object> objects, const TwipRect& visible)
{
    auto hasText = [](const pages::Object& object) { return !object.text.isEmpty(); };
    auto isPlain = [&](const pages::Object& object) {
        const bool isEmpty = !object.picture && !object.subreport && !object.grid; // such as a field without a value
        return (hasText(object) || isEmpty) && object.border.background == pages::noColour
            && !object.border.hasDropShadow && !isTurned(object) && object.contentRect.unionWith(visible) == visible;
    };
    auto seen = objects | std::views::filter(&pages::Object::isVisible);
    if (!std::ranges::all_of(seen, isPlain)) {
        for (const pages::Object& object : seen)
            addObject(object, visible);
        return;
    }
    Items items;
    items.reserve(objects.size());
    for (const pages::Object& object : seen | std::views::filter(hasText))
        items.emplace_back(object.contentRect, &object);
    for (const pages::Object& object : seen | std::views::filter(std::not_fn(hasText)))
        addBox(getBox(object), visible);
    Things things;
    for (const Item& item : items)
        things.push_back(&item);
    for (const Things& line : cutIntoLines(things).lines)
        addLine(line, visible);
}

void ExactPage::addLine(const Things& texts, const TwipRect& visible)
{
    const pages::Paragraph& first = texts[0]->object->text.paragraphs[0];
    auto isLevel = [&](const Item* item) {
        const pages::Paragraph& paragraph = item->object->text.paragraphs[0];
        return item->rect.top == texts[0]->rect.top && getHeight(paragraph) == getHeight(first)
            && !paragraph.hasOwnLineSpacing() && paragraph.lines[0].top == first.lines[0].top;
    };
    if (texts.size() == 1 || !std::ranges::all_of(texts, isLevel)) {
        for (const Item* item : texts)
            addObject(*item->object, visible);
        return;
    }
    TwipRect place = texts[0]->rect;
    for (const Item* item : texts) {
        addBox(getBox(*item->object), visible);
        place = place.unionWith(item->rect);
    }
    const Twips size = getLargestFont(first.lines[0]).size; // for programs that measure more
    place.right += size;
    place.bottom += size;
    std::string text;
    Flow flow(m_tables, Flow::Place::textBox, place, text);
    flow.addLines({{texts}});
    flow.endText();
    addTextBox(place, 0, text, text);
}

// A page has hundreds of them, so this appends piece by piece.
void ExactPage::addShape(
    const TwipRect& place, std::string_view properties, std::string_view content, std::string_view plain)
{
    const TwipRect rect = place.offsetBy(m_origin.x, m_origin.y);
    m_out += "\n{\\shp{\\*\\shpinst";
    appendWord(m_out, "shpleft", rect.left);
    appendWord(m_out, "shptop", rect.top);
    appendWord(m_out, "shpright", rect.right);
    appendWord(m_out, "shpbottom", rect.bottom);
    m_out += "\\shpfhdr0\\shpbxpage\\shpbypage\\shpwr3\\shpfblwtxt1";
    appendWord(m_out, "shpz", m_shapeCount++);
    m_out += properties;
    if (!content.empty())
        m_out.append("{\\shptxt").append(content) += '}';
    m_out += '}';
    if (!plain.empty())
        m_out.append("{\\shprslt").append(plain) += '}';
    m_out += '}';
}

// A shape's line is centred on its edge, and is the same all around.
void ExactPage::addBox(pages::Box box, const TwipRect& visible)
{
    const pages::Border& border = box.border;
    const TwipRect rect = box.rect.intersectionWith(visible);
    if (!(box.isVisible() || border.hasDropShadow) || rect.isEmpty())
        return;
    if (border.hasDropShadow) {
        const TwipRect shadow = rect.offsetBy(pages::shadowWidth, pages::shadowWidth);
        const TwipRect reach = rect == box.rect ? visible.unionWith(shadow) : visible; // of a subreport
        addBox({{rect.right, shadow.top, shadow.right, shadow.bottom}, {.background = border.colour}}, reach);
        addBox({{shadow.left, rect.bottom, shadow.right, shadow.bottom}, {.background = border.colour}}, reach);
    }
    const bool isEven = border.left == border.top && border.left == border.right && border.left == border.bottom;
    const TwipSize corner {
        std::min(border.cornerSize.width, rect.width()) / 2, std::min(border.cornerSize.height, rect.height()) / 2};
    const Twips radius = std::min(corner.width, corner.height);
    const Twips thickness = box.getThickness(border.top);
    const Twips half = thickness / 2;
    if (isEven && (border.top == vxLSSingleLine || thickness == 0 || radius > half)) {
        const TwipRect middle {rect.left + half, rect.top + half, rect.right - half, rect.bottom - half};
        const std::string properties = fillProperties(border.background) + lineProperties(border.colour, thickness);
        if (radius <= half)
            return addShape(ShapeType::rectangle, middle, properties);
        const TwipSize size {middle.width(), middle.height()};
        const TwipSize inner {corner.width - half, corner.height - half};
        const std::string path = roundedPath(size, inner);
        if (border.top != vxLSDashLine && border.top != vxLSDotLine)
            return addShape(ShapeType::path, middle, properties + path);
        addShape(ShapeType::path, middle, fillProperties(border.background) + lineProperties(0, 0) + path);
        addShape(ShapeType::path, middle,
            fillProperties(pages::noColour) + lineProperties(border.colour, thickness)
                + roundedPath(size, inner, Outline::cornersOnly));
        addBrokenSides(box, rect, corner);
        return;
    }

    if (border.background != pages::noColour)
        addShape(ShapeType::rectangle, rect, fillProperties(border.background) + lineProperties(0, 0));
    for (const VXLineStyle style : {vxLSDashLine, vxLSDotLine})
        addBrokenLines(box, rect, style);
    addLines(box, rect);
}

// A double line is two lines, with a gap of their width.
void ExactPage::addLines(const pages::Box& box, const TwipRect& rect)
{
    const pages::Border& border = box.border;
    const Twips width = box.getThickness(vxLSSingleLine);
    auto add = [&](VXLineStyle style, auto placeAt) {
        if (style != vxLSSingleLine && style != vxLSDoubleLine)
            return;
        for (Twips distance = width / 2; distance < box.getThickness(style); distance += 2 * width)
            addShape(ShapeType::line, placeAt(distance), lineProperties(border.colour, width));
    };
    // The inner one of two lines ends at the inner one beside it.
    auto inset = [&](VXLineStyle beside, Twips distance) {
        return beside == vxLSDoubleLine && distance > width ? 2 * width : 0;
    };
    auto addUpright = [&](VXLineStyle style, auto placeAt) {
        add(style, [&](Twips distance) {
            return TwipRect {placeAt(distance), rect.top + inset(border.top, distance), placeAt(distance),
                rect.bottom - inset(border.bottom, distance)};
        });
    };
    auto addAcross = [&](VXLineStyle style, auto placeAt) {
        add(style, [&](Twips distance) {
            return TwipRect {rect.left + inset(border.left, distance), placeAt(distance),
                rect.right - inset(border.right, distance), placeAt(distance)};
        });
    };
    addUpright(border.left, [&](Twips distance) { return rect.left + distance; });
    addAcross(border.top, [&](Twips distance) { return rect.top + distance; });
    addUpright(border.right, [&](Twips distance) { return rect.right - distance; });
    addAcross(border.bottom, [&](Twips distance) { return rect.bottom - distance; });
}

// Some word processors show the dashes of paragraphs, but not those of shapes.
void ExactPage::addBrokenLines(const pages::Box& box, const TwipRect& rect, VXLineStyle style)
{
    const pages::Border& border = box.border;
    const Twips width = box.getThickness(style);
    std::string lines;
    for (const auto& [edge, name] : {std::pair(border.top, "\\brdrt"), std::pair(border.left, "\\brdrl"),
             std::pair(border.bottom, "\\brdrb"), std::pair(border.right, "\\brdrr")}) {
        if (edge == style)
            lines += m_tables.writeBorder(box, name, style) + "\\brsp0";
    }
    if (lines.empty())
        return;
    TwipRect place = rect;
    if (border.right != style)
        place.right = std::max(place.right, place.left + leastBrokenLine);
    if (border.bottom != style)
        place.bottom = std::max(place.bottom, place.top + leastBrokenLine);
    const Twips around = (border.top == style ? width : 0) + (border.bottom == style ? width : 0);
    addTextBox(place, 0,
        "\\pard\\plain\\fs2" + word("sl", -std::max(place.height() - around, 1)) + "\\slmult0"
            + word("li", border.left == style ? width : 0) + word("ri", border.right == style ? width : 0) + lines
            + "\\par");
}

// Those between round corners.
void ExactPage::addBrokenSides(const pages::Box& box, const TwipRect& rect, TwipSize corner)
{
    auto add = [&](VXLineStyle pages::Border::*edge, const TwipRect& side) {
        pages::Box line = box;
        line.border.left = line.border.top = line.border.right = line.border.bottom = vxLSNoLine;
        line.border.*edge = box.border.*edge;
        addBrokenLines(line, side, box.border.*edge);
    };
    const TwipRect between {
        rect.left + corner.width, rect.top + corner.height, rect.right - corner.width, rect.bottom - corner.height};
    add(&pages::Border::top, {between.left, rect.top, between.right, rect.bottom});
    add(&pages::Border::bottom, {between.left, rect.top, between.right, rect.bottom});
    add(&pages::Border::left, {rect.left, between.top, rect.right, between.bottom});
    add(&pages::Border::right, {rect.left, between.top, rect.right, between.bottom});
}

void ExactPage::addObject(const pages::Object& object, const TwipRect& visible)
{
    const TwipRect& rect = object.contentRect;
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
        return addText(object, object.contentRect);

    // The text is cut where the object ends. If all of it fits, it has room for programs that measure it a little
    // higher. The width is never cut, since that would move the text.
    TwipRect place {shown.left, rect.top, shown.left + rect.width(), shown.bottom};
    const bool isWhole = shown.bottom == rect.bottom;
    if (object.picture) { // which some word processors stretch to its text box
        const std::string picture = writePicture(object, {rect.width(), rect.height()});
        return addTextBox(place, 0, "\\pard\\plain\\fs2 " + linkTo(object, picture) + "\\par\n");
    }
    const pages::Extent words = getTextExtent(object);
    // Some word processors move a text box that reaches beyond the paper.
    auto isAtLeft = [](const pages::Paragraph& each) { return each.getShownAlignment() == vxLeftAlign; };
    if (std::ranges::all_of(object.text.paragraphs, isAtLeft))
        place.right = std::max(std::min(place.right, visible.right), std::min(place.right, words.right));
    const pages::Paragraph& first = object.text.paragraphs.front();
    const pages::Line& line = first.lines.front();
    const std::vector<pages::Paragraph> parts = cutByHeight(first);
    place.top += getStart(parts.empty() ? first : parts.front());
    place.bottom += isWhole && getHeight(object.text) <= rect.height() ? getLargestFont(line).size : 0;
    addText(object, place);
}

void ExactPage::addGrid(const pages::Grid& grid, const TwipRect& visible)
{
    for (const pages::Grid::Cell& cell : grid.cells) {
        addBox({cell.rect, {.background = cell.background}}, visible);
        for (const pages::Object& object : cell.objects) {
            if (object.isVisible)
                addObject(object, visible);
        }
    }
    for (const pages::Drawing& line : grid.lines)
        addBox(getBox(line), visible);
}

void ExactPage::addTextBox(
    const TwipRect& place, std::uint16_t rotation, std::string_view content, std::string_view plain)
{
    static const std::string ofUpright = textBoxProperties(0);
    if (rotation == 0)
        addShape(place, ofUpright, content, plain);
    else
        addShape(place, textBoxProperties(rotation), content, plain);
}

// Programs that know no shapes show the text as a paragraph.
void ExactPage::addText(const pages::Object& object, const TwipRect& place)
{
    const std::string text = writeText(object);
    addTextBox(place, object.rotation, text, text);
}

static Twips getMostAddedWidth(const pages::Paragraph& paragraph)
{
    Twips most = 0;
    for (const pages::Line& line : paragraph.lines)
        most = std::max(most, getAddedWidth(line));
    return most;
}

std::string ExactPage::writeText(const pages::Object& object)
{
    std::string result;
    for (const pages::Paragraph& original : object.text.paragraphs) {
        const std::optional split = splitAtGap(object, original, getRoomForLines(object));
        const pages::Paragraph& paragraph = split ? *split : original;
        const std::vector<pages::Paragraph> parts = cutByHeight(paragraph);
        for (const pages::Paragraph& part : parts)
            appendParagraph(result, object, part, &part == &parts.back() ? Ending::own : Ending::joined);
        if (parts.empty())
            appendParagraph(result, object, paragraph, Ending::own);
    }
    return result;
}

void ExactPage::appendParagraph(
    std::string& out, const pages::Object& object, const pages::Paragraph& paragraph, Ending ending)
{
    // Other lines must not be broken either because their last character is cut.
    const VXAlignment alignment = paragraph.getShownAlignment();
    const Twips overhang = paragraph.isJustified(paragraph.lines.front())
        ? 0
        : getLargestFont(paragraph.lines.front()).size + getMostAddedWidth(paragraph);
    const bool isCentred = alignment == vxHorCenterAlign;
    const bool endsAtLeft = alignment == vxRightAlign || (alignment == vxJustified && paragraph.isRightToLeft);
    const Twips left = isCentred || endsAtLeft ? -overhang : 0;
    const Twips right = isCentred || !endsAtLeft ? -overhang : 0;
    const bool isLastFull = paragraph.isJustified(paragraph.lines.back());
    out += "\\pard\\plain";
    out += writeAlignment(paragraph);
    if (isLastFull && ending == Ending::joined)
        out += "\\qd";
    out += writeIndents(paragraph, getRoomForLines(object), left, right);
    // Other programs measure the lines of each font in their own way, and figures would stand lower than their labels.
    out += writeLineHeight(getLineDistance(paragraph));
    out += ' ';
    out += m_tables.writeFont(paragraph.lines[0]);
    m_tables.appendRuns(out, object, paragraph, Tables::LineBreaks::kept);
    out += isLastFull && ending == Ending::own ? "\\line\\par\n" : "\\par\n";
}

} // namespace

// Shapes belong to the page of an ordinary paragraph.
void appendExactPage(std::string& out, const pages::Page& page, Tables& tables)
{
    out += tinyParagraph;
    ExactPage(out, page, tables);
    out += "\\par\n";
}

} // namespace rtf
