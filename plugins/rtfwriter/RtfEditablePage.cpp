// A section is cut into rows of objects that lie side by side (RtfRows.h), and these become paragraphs and tables
// (RtfFlow.h). Sections through which the same boxes or vertical lines go are one table (RtfFrames.h).

#include "plugins/rtfwriter/RtfFrames.h"

namespace rtf {

// A mark that lies behind the whole page takes no room in the text.
static bool isBehindPage(const pages::Section& section)
{
    using enum pages::Section::Kind;
    return section.underlays && (section.kind == pageHeader || section.kind == reportHeader);
}

std::string writeMarks(const pages::Page& page, Tables& tables)
{
    std::string marks;
    pages::Page behind {.size = page.size, .margins = page.margins, .horizontalPage = page.horizontalPage};
    std::ranges::copy_if(page.sections, std::back_inserter(behind.sections), isBehindPage);
    if (!behind.sections.empty())
        appendExactPage(marks, behind, tables);
    return marks;
}

void appendEditablePage(std::string& out, const pages::Page& page, PageEnd end, Tables& tables)
{
    Items lines;
    collectLines(page, lines);
    const Frames frames = collectFrames(page);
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
        collectObjects(page, section, items);
        TwipRect area = section.rect;
        for (; next != sections.end() && areJoined(frames, {first, next}, **next); ++next) {
            collectObjects(page, **next, items);
            area = area.unionWith((*next)->rect);
        }
        auto below = std::ranges::stable_partition(
            lines, [&](const Item& line) { return line.rect.top < area.bottom || next == sections.end(); });
        items.insert(items.end(), lines.begin(), below.begin());
        lines.erase(lines.begin(), below.begin());

        if (section.kind == pages::Section::Kind::pageFooter && end == PageEnd::open)
            flow.skipTo(area.top);
        if (addFramedSections(flow, {first, next}, area, items, frames, end))
            continue;
        std::deque<Items> joined;
        joinItemsInBoxes(frames.boxes, area, section.background, items, joined);
        if (items.empty()) {
            for (const pages::Section* strip : std::span(first, next))
                flow.addStrip(strip->rect, strip->background);
        } else {
            flow.addRows(std::move(items), section.rect, section.background);
        }
    }
    flow.endPage();
}

} // namespace rtf
