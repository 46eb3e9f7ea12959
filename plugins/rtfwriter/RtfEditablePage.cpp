// A section is cut into rows of objects that lie side by side (RtfRows.h), and these become paragraphs and tables
// (RtfFlow.h). Sections through which the same boxes or vertical lines go are one table (RtfFrames.h).

#include "plugins/rtfwriter/RtfFrames.h"

#include <ranges>

namespace rtf {

// A mark that lies behind the whole page takes no room in the text.
static bool isBehindPage(const pages::Section& section)
{
    using enum pages::Section::Kind;
    return section.underlays && (section.kind == pageHeader || section.kind == reportHeader);
}

// Texts stay on a picture, or the date below a stamp, only if that lies behind them, as a mark does. The colour of a
// cell would hide it there.
static std::vector<const pages::Object*> findPicturesBehindTexts(const pages::Page& page, const pages::Section& section)
{
    constexpr std::ptrdiff_t mostPictures = 100; // a damaged report may pile up many more
    std::vector<const pages::Object*> found;
    if (section.background != pages::noColour)
        return found;
    auto isPicture = [](const pages::Object& object) { return object.isVisible && object.picture; };
    for (const pages::Object& picture :
        section.objects | std::views::filter(isPicture) | std::views::take(mostPictures)) {
        const TwipRect& place = picture.contentRect;
        auto isOnPicture = [&](const pages::Object& object) {
            const Item text {.rect = object.contentRect, .object = &object, .box = getBox(object)};
            if (!object.isVisible || !isPlainText(text))
                return false;
            const TwipRect common = getSeenPlace(text).intersectionWith(place);
            return common.width() > overlapOfNeighbours && common.height() > overlapOfNeighbours;
        };
        auto colours = [&](const auto& other) {
            return other.border.background != pages::noColour && !other.rect.intersectionWith(place).isEmpty();
        };
        if (std::ranges::any_of(section.objects, isOnPicture) && std::ranges::none_of(section.objects, colours)
            && std::ranges::none_of(page.drawings, colours))
            found.push_back(&picture);
    }
    return found;
}

// Pictures hide the lines under them.
static bool goesThroughObject(const Item& line, const Items& items)
{
    return std::ranges::any_of(items, [&](const Item& item) {
        return item.object && !item.object->picture && item.rect.top < line.rect.top - aboveLetters
            && crosses(line, item);
    });
}

// Returns the parts of a line that no coloured object hides, such as a title on it.
static std::vector<TwipRect> findSeenParts(const TwipRect& line, const Items& items)
{
    constexpr std::ptrdiff_t mostObjects = 100; // a damaged report may pile up many more
    auto hidesLine = [&](const Item& item) {
        return item.object && item.box.border.background != pages::noColour
            && !item.box.rect.intersectionWith(line).isEmpty();
    };
    std::vector<TwipRect> parts {line};
    for (const Item& item : items | std::views::filter(hidesLine) | std::views::take(mostObjects)) {
        const TwipRect& place = item.box.rect;
        std::vector<TwipRect> rest;
        for (const TwipRect& part : parts) {
            rest.push_back({part.left, part.top, std::min(part.right, place.left), part.bottom});
            rest.push_back({std::max(part.left, place.right), part.top, part.right, part.bottom});
        }
        std::erase_if(rest, &TwipRect::isEmpty);
        parts = std::move(rest);
    }
    return parts;
}

// A cell can't show a box that something crosses, and a line through a text has no place between paragraphs, so both
// lie behind the texts, too. These boxes are taken out of the others.
static std::vector<pages::Drawing> takeCrossed(const pages::Page& page, std::vector<pages::Box>& boxes)
{
    constexpr std::ptrdiff_t mostLines = 100, mostBoxes = 100; // a damaged report may pile up many more
    std::vector<pages::Drawing> crossed;
    Items lines;
    collectLines(page, lines);
    for (const pages::Section& section : page.sections) {
        auto isHere = [&](const pages::Box& box) {
            return box.isVisible() && box.rect.top >= section.rect.top && box.rect.bottom <= section.rect.bottom;
        };
        Items items;
        std::ranges::copy_if(lines, std::back_inserter(items),
            [&](const Item& line) { return !line.rect.intersectionWith(section.rect).isEmpty(); });
        auto mayMeetLine = [&](const pages::Object& object) {
            return object.subreport || std::ranges::any_of(items | std::views::take(mostLines), [&](const Item& line) {
                return object.rect.top < line.rect.top && object.rect.bottom > line.rect.top + overlapOfNeighbours;
            });
        };
        const bool isPlain = std::ranges::none_of(boxes, isHere) && std::ranges::none_of(section.objects, mayMeetLine);
        if (isBehindPage(section) || isPlain)
            continue;
        collectObjects(page, section, items);
        for (const Item& line : items | std::views::filter(&Item::isLine) | std::views::take(mostLines)) {
            if (!goesThroughObject(line, items))
                continue;
            for (const TwipRect& part : findSeenParts(line.rect, items))
                crossed.push_back({.kind = pages::Drawing::Kind::box, .rect = part, .border = line.box.border});
        }
        if (section.background != pages::noColour)
            continue;
        for (const pages::Box& box : boxes | std::views::filter(isHere) | std::views::take(mostBoxes)) {
            if (isCrossed(box.rect, items))
                crossed.push_back({.kind = pages::Drawing::Kind::box, .rect = box.rect, .border = box.border});
            else
                items.push_back({.rect = box.rect, .object = &emptyObject, .box = box});
        }
    }
    std::erase_if(boxes, [&](const pages::Box& box) {
        return std::ranges::find(crossed, box.rect, &pages::Drawing::rect) != crossed.end();
    });
    std::ranges::reverse(crossed); // The largest is drawn first.
    return crossed;
}

std::string writeMarks(const pages::Page& page, PageEnd end, Tables& tables)
{
    std::string marks;
    pages::Page behind {.size = page.size, .margins = page.margins, .horizontalPage = page.horizontalPage};
    if (end == PageEnd::kept) {
        Frames frames = collectFrames(page);
        behind.drawings = takeCrossed(page, frames.boxes);
    }
    for (const pages::Section& section : page.sections) {
        if (isBehindPage(section)) {
            behind.sections.push_back(section);
        } else if (end == PageEnd::kept) {
            for (const pages::Object* picture : findPicturesBehindTexts(page, section))
                behind.sections.push_back({.rect = section.rect, .objects = {*picture}});
        }
    }
    if (!behind.sections.empty() || !behind.drawings.empty())
        appendExactPage(marks, behind, tables);
    return marks;
}

void appendEditablePage(std::string& out, const pages::Page& page, PageEnd end, Tables& tables)
{
    Items lines;
    collectLines(page, lines);
    Frames frames = collectFrames(page);
    const std::vector<pages::Drawing> behind =
        end == PageEnd::kept ? takeCrossed(page, frames.boxes) : std::vector<pages::Drawing>();
    Flow flow(tables, Flow::Place::page, 0, {0, 0, page.size.width, page.size.height}, out);
    std::vector<const pages::Section*> sections;
    for (const pages::Section& section : page.sections) {
        if (!isBehindPage(section))
            sections.push_back(&section);
    }
    std::array<std::byte, 16'384> scratch; // enough for most sections
    for (auto next = sections.begin(); next != sections.end();) {
        const auto first = next++;
        const pages::Section& section = **first;
        std::pmr::monotonic_buffer_resource memory(scratch.data(), scratch.size());
        Items items(&memory);
        auto addObjects = [&](const pages::Section& from) {
            collectObjects(page, from, items);
            if (end == PageEnd::kept) {
                for (const pages::Object* mark : findPicturesBehindTexts(page, from))
                    std::erase_if(items, [=](const Item& item) { return item.object == mark; });
            }
        };
        addObjects(section);
        TwipRect area = section.rect;
        for (; next != sections.end() && areJoined(frames, {first, next}, **next); ++next) {
            addObjects(**next);
            area = area.unionWith((*next)->rect);
        }
        auto below = std::ranges::stable_partition(
            lines, [&](const Item& line) { return line.rect.top < area.bottom || next == sections.end(); });
        items.insert(items.end(), lines.begin(), below.begin());
        lines.erase(lines.begin(), below.begin());
        std::erase_if(items, [&](const Item& item) {
            auto isPart = [&](const pages::Drawing& part) { return part.rect.unionWith(item.rect) == item.rect; };
            return item.isLine() && std::ranges::any_of(behind, isPart);
        });

        if (section.kind == pages::Section::Kind::pageFooter && end == PageEnd::open)
            flow.skipTo(area.top);
        addSections(flow, {first, next}, area, std::move(items), frames, end);
    }
    flow.endPage();
}

} // namespace rtf
