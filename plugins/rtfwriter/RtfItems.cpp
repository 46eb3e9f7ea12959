#include "plugins/rtfwriter/RtfItems.h"

#include <ranges>

namespace rtf {

static TwipRect findWords(const pages::Object& object, const TwipRect& rect)
{
    const pages::Extent extent = getTextExtent(object);
    return {extent.left, rect.top, extent.right, std::min(rect.top + getHeight(object.text), rect.bottom)};
}

Item::Item(const TwipRect& place, const pages::Object* shown, const pages::Box& look)
    : rect(place)
    , object(shown)
    , box(look)
    , seen(isPlainText() ? findWords(*shown, place) : place)
{
}

bool Item::isPlainText() const { return object && !object->text.paragraphs.empty() && !hasOwnLook() && !isGrid(); }

bool Item::isOneLine() const
{
    if (!object || object->picture || object->text.paragraphs.size() != 1)
        return false;
    const std::vector<pages::Line>& lines = object->text.paragraphs[0].lines;
    return lines.size() == 1 && lines[0].segments.size() <= 1;
}

void collectLines(const pages::Content& content, Items& items)
{
    for (const pages::Drawing& drawing : content.drawings) {
        if (const pages::Box box = getBox(drawing);
            drawing.kind == pages::Drawing::Kind::line && box.getThickness(box.border.top) > 0)
            items.emplace_back(box.rect, nullptr, box);
    }
}

namespace {

pages::Colour findColourBehind(const pages::Content& content, const pages::Object& object, pages::Colour ofSection)
{
    for (const pages::Drawing& drawing : content.drawings) {
        if (drawing.border.background != pages::noColour && drawing.rect.unionWith(object.contentRect) == drawing.rect)
            ofSection = drawing.border.background;
    }
    return ofSection;
}

// A cell is as large as the frame, so that frames that touch on the page are one table.
TwipRect getCellPlace(const pages::Object& object, const pages::Box& box)
{
    const TwipRect& rect = object.contentRect;
    return box.hasLines()
        ? box.rect.intersectionWith({rect.left - near, rect.top - near, rect.right + near, rect.bottom + near})
        : rect;
}

bool isWithoutContent(const pages::Object& object) { return !object.picture && !object.grid && object.text.isEmpty(); }

// Whether something lies in a frame, which then is a box around it.
bool holdsOthers(const pages::Object& frame, const pages::Section& section)
{
    return std::ranges::any_of(section.objects, [&](const pages::Object& other) {
        return &other != &frame && !other.rect.intersectionWith(frame.rect).isEmpty();
    });
}

// A blank with a frame or a colour may be a box around a picture.
bool isBoxAround(const pages::Object& frame, const pages::Section& section)
{
    return !frame.text.isEmpty() && isBlank(frame.text)
        && std::ranges::any_of(section.objects, [&](const pages::Object& other) {
               return &other != &frame && other.rect.unionWith(frame.rect) == frame.rect;
           });
}

// Whether something lies beside or below the words of a framed text. A cell has only one thing in it, so the frame is a
// box around both.
bool holdsOthersBesideText(const pages::Object& frame, const pages::Section& section)
{
    if (isTurned(frame) || frame.text.isEmpty())
        return false;
    const pages::Extent text = getTextExtent(frame);
    const Twips end = frame.contentRect.top + getHeight(frame.text) - near;
    return std::ranges::any_of(section.objects, [&](const pages::Object& other) {
        return &other != &frame && other.isVisible && other.rect.unionWith(frame.rect) == frame.rect
            && (other.rect.left >= text.right || other.rect.right <= text.left || other.rect.top >= end);
    });
}

// Returns the colour of a section in a subreport if it has no objects. With lines on it, it is a box around them.
pages::Box findStrip(const pages::Object& subreport, const pages::Section& inner)
{
    pages::Box strip {inner.rect.intersectionWith(subreport.contentRect), {.background = inner.background}};
    if (!inner.objects.empty() || strip.rect.isEmpty())
        strip = {};
    return strip;
}

bool holdsLines(const pages::Box& strip, const pages::Content& content)
{
    return std::ranges::any_of(content.drawings, [&](const pages::Drawing& line) {
        return getBox(line).border.top != vxLSNoLine && line.rect.top >= strip.rect.top
            && line.rect.top < strip.rect.bottom;
    });
}

} // namespace

const pages::Object emptyObject {};

void collectObjects(
    const pages::Content& content, const pages::Section& section, Items& items, const pages::Section* coloured)
{
    if (section.background != pages::noColour)
        coloured = &section;
    const pages::Colour ofSection = coloured ? coloured->background : pages::noColour;
    // A frame without text may be a box to tick, or a bar.
    auto isFreeFrame = [&](const pages::Object& frame) {
        return isSeen(getBox(frame), findColourBehind(content, frame, ofSection)) && !holdsOthers(frame, section);
    };
    for (const pages::Object& object : section.objects) {
        if (object.subreport) {
            collectLines(*object.subreport, items);
            for (const pages::Section& inner : object.subreport->sections) {
                collectObjects(*object.subreport, inner, items, coloured);
                const pages::Box strip = findStrip(object, inner);
                if (strip.isVisible() && !holdsLines(strip, *object.subreport))
                    items.emplace_back(strip.rect, &emptyObject, strip);
            }
        } else if (object.isVisible && (!isWithoutContent(object) || isFreeFrame(object))
            && !(object.border.isVisible() && isBoxAround(object, section))) {
            const bool holdsOthers = object.border.isVisible() && holdsOthersBesideText(object, section);
            const pages::Box box = holdsOthers ? pages::Box() : getBox(object);
            items.emplace_back(getCellPlace(object, box), &object, box);
        }
    }
}

// Whether a section without objects is the end of the coloured row above it.
static bool endsRow(const pages::Section& section, const std::vector<pages::Box>& shades)
{
    return section.objects.empty() && !shades.empty() && shades.back().border.background == section.background
        && shades.back().rect.bottom == section.rect.top && shades.back().rect.width() == section.rect.width();
}

// Boxes are drawn, or the frames of subreports and of texts that only draw a box.
static void collectFrames(const pages::Content& content, Frames& frames)
{
    for (const pages::Drawing& drawing : content.drawings) {
        const pages::Box box = getBox(drawing);
        if (drawing.kind == pages::Drawing::Kind::box)
            frames.boxes.push_back(box);
        else if (drawing.kind == pages::Drawing::Kind::line && box.getThickness(box.border.left) > 0)
            frames.uprights.push_back(box);
    }
    for (const pages::Section& section : content.sections) {
        for (const pages::Object& object : section.objects) {
            if (object.subreport) {
                frames.boxes.push_back(getBox(object));
                collectFrames(*object.subreport, frames);
                for (const pages::Section& inner : object.subreport->sections) {
                    const pages::Box strip = findStrip(object, inner);
                    if (strip.isVisible() && holdsLines(strip, *object.subreport))
                        frames.boxes.push_back(strip);
                    if (endsRow(inner, frames.shades))
                        frames.shades.back().rect.bottom = inner.rect.bottom;
                    else if (inner.background != pages::noColour)
                        frames.shades.push_back({inner.rect, {.background = inner.background}});
                }
            } else if (object.isVisible && object.border.isVisible()
                && ((isWithoutContent(object) && holdsOthers(object, section)) || isBoxAround(object, section)
                    || holdsOthersBesideText(object, section))) {
                pages::Box box = getBox(object);
                const Twips beside = box.hasLines() ? near : 0;
                const TwipRect& area = section.rect;
                box.rect = box.rect.intersectionWith({area.left - beside, area.top, area.right + beside, area.bottom});
                frames.boxes.push_back(box);
            }
        }
    }
}

bool isSeen(const pages::Box& box, pages::Colour behind)
{
    constexpr pages::Colour white = 0xFFFFFF;
    auto onPaper = [](pages::Colour colour) { return colour == pages::noColour ? white : colour; };
    return box.hasLines() || (box.isVisible() && box.border.background != onPaper(behind));
}

double getSize(const pages::Box& box) { return 1. * box.rect.width() * box.rect.height(); }

// A plain colour, such as behind the days of a weekend, would hide the line of the frame at whose edge it ends.
static void showFramesAround(std::vector<pages::Box>& boxes)
{
    for (pages::Box& box : boxes | std::views::take(mostCompared)) {
        const TwipRect& rect = box.rect;
        auto endsAt = [&](const pages::Box& frame) {
            const TwipRect& around = frame.rect;
            return frame.hasLines() && frame.border.colour != box.border.colour && around != rect
                && around.unionWith(rect) == around
                && (around.left == rect.left || around.top == rect.top || around.right == rect.right
                    || around.bottom == rect.bottom);
        };
        pages::Border& border = box.border;
        if (border.colour == border.background && std::ranges::any_of(boxes | std::views::take(mostCompared), endsAt))
            border.left = border.top = border.right = border.bottom = vxLSNoLine;
    }
}

Frames collectFrames(const pages::Content& content)
{
    Frames frames;
    collectFrames(content, frames);
    std::ranges::stable_sort(frames.boxes, {}, getSize);
    showFramesAround(frames.boxes);
    return frames;
}

bool isBlank(const pages::Text& text)
{
    std::u16string buffer;
    return text.getText(buffer).find_first_not_of(u' ') == std::u16string_view::npos;
}

} // namespace rtf
