/*
 * Places the cells of a page's grid in numbered rows and columns, and derives columns that fit the
 * page. Each cell is divided into parts, one per summary for values, and GridNumbering gives every
 * distinct beginning of a part a row or column. GridTable keeps the resulting places and edges,
 * while GridDesigns supplies the names and layout of the summaries by the names of subreport and
 * grid. The order of the parts matters throughout: values come before headings, and the first
 * value marks where the headings end.
 */
#include "plugins/worksheet/GridTable.h"

namespace worksheet {

namespace {

// The rows or the columns that something covers. They are named by their number on the page, and then by summary.
struct GridSpan {
    using Name = std::pair<std::int32_t, std::size_t>;

    // Names compare by number first and then by summary, so (2, 1) lies between (2, 0) and (3, 0).
    // Both ends belong to the span.
    Name first;
    Name last;
    Twips start;
    Twips end;

    void narrowToSummary(std::size_t summary) { first.second = last.second = summary; }
};

struct GridPart {
    explicit GridPart(const pages::Grid::Cell& cell)
        : rows {{cell.firstRow, 0}, {cell.lastRow, SIZE_MAX}, cell.rect.top, cell.rect.bottom}
        , columns {{cell.firstColumn, 0}, {cell.lastColumn, SIZE_MAX}, cell.rect.left, cell.rect.right}
        , background(cell.background)
    {
    }

    GridSpan rows;
    GridSpan columns;
    pages::Colour background;
    const pages::Object* object = nullptr;
};

std::u16string_view getFieldName(const pages::Object& object) { return object.field ? object.field->name.view() : u""; }

// Each summary has its place in every cell. One without a value has no object there.
void addValueParts(const pages::Grid::Cell& cell, const QPFGridRecord& design, std::vector<GridPart>& parts)
{
    const std::size_t count = std::max<std::size_t>(design.summaryNames.count, 1);
    // With an object for each summary, their order alone assigns them. Otherwise an object waits
    // until the summary with its name comes up, so the objects must follow the order of the
    // summaries.
    const bool isComplete = cell.objects.size() == count;
    auto next = cell.objects.begin();
    for (std::size_t summary = 0; summary < count; ++summary) {
        GridPart& part = parts.emplace_back(cell);
        GridSpan& span = design.summaryLayout == QPFGridRecord::SummaryLayout::sideBySide ? part.columns : part.rows;
        span.narrowToSummary(summary);
        // Multiplying before dividing keeps rounding errors from adding up: an extent of 100 from
        // 0 with 3 summaries gives starts at 0, 33 and 66. The end can stay, as GridNumbering uses
        // just the furthest one.
        span.start += static_cast<Twips>(summary) * (span.end - span.start) / static_cast<Twips>(count);
        if (next != cell.objects.end() && (isComplete || getFieldName(*next) == design.summaryNames.elements[summary]))
            part.object = &*next++;
    }
}

// Takes the headings of one place. There are several only if they are the labels of the summaries.
void addHeadingParts(std::span<const pages::Grid::Cell> cells, std::vector<GridPart>& parts)
{
    for (std::size_t summary = 0; const pages::Grid::Cell& cell : cells) {
        GridPart& part = parts.emplace_back(cell);
        // Labels with the same left edge stand below each other and divide the rows; others divide
        // the columns. A lone heading keeps its span over all summaries.
        if (cells.size() > 1)
            (cells[0].rect.left == cells[1].rect.left ? part.rows : part.columns).narrowToSummary(summary++);
        part.object = cell.objects.empty() ? nullptr : &cell.objects.front();
    }
}

// The parts of the values come first.
std::vector<GridPart> divideIntoParts(const pages::Grid& grid, const QPFGridRecord& design)
{
    const auto headings = std::ranges::find(grid.cells, true, &pages::Grid::Cell::isHeading);
    const std::span values(grid.cells.begin(), headings);
    if (values.empty())
        return {};
    std::vector<GridPart> parts;
    for (const pages::Grid::Cell& cell : values)
        addValueParts(cell, design, parts);

    for (auto first = headings; first != grid.cells.end();) {
        const auto end = std::find_if(first, grid.cells.end(), [&](const pages::Grid::Cell& cell) {
            return cell.firstRow != first->firstRow || cell.firstColumn != first->firstColumn;
        });
        addHeadingParts({std::exchange(first, end), end}, parts);
    }
    return parts;
}

// Counts the rows or the columns at which some part begins, and the first `laneCount` ones in any case.
class GridNumbering {
public:
    GridNumbering(
        std::span<const GridPart> parts, GridSpan GridPart::*axis, std::int32_t laneCount, std::vector<Twips>& edges)
    {
        std::map<GridSpan::Name, Twips> starts;
        Twips end = INT32_MIN;
        for (const GridPart& part : parts) {
            // The first part with a name sets its start. As values come first, their position wins
            // over that of a heading.
            starts.try_emplace((part.*axis).first, (part.*axis).start);
            end = std::max(end, (part.*axis).end);
        }
        // Runs backwards so that a missing lane finds its successor's start. If values begin in
        // row 3 and nothing begins in row 1, that takes the start of row 2 and is 0 high. The
        // search can't fail, since the values begin behind the lanes.
        while (laneCount-- > 0) // an unused one has no extent
            starts.try_emplace({laneCount, 0}, starts.lower_bound({laneCount, 0})->second);
        for (const auto& [name, start] : starts) {
            m_names.push_back(name);
            edges.push_back(start);
        }
        edges.push_back(end);
    }

    std::size_t getFirst(const GridSpan& span) const { return countUpTo(span.first) - 1; }
    // With the names (0, 0), (1, 0), (1, 1) and (2, 0), a span over all summaries of number 1 goes
    // from index 1 to 2. Taking the larger name gives one place even if the last lies before the
    // first.
    std::size_t getLast(const GridSpan& span) const { return countUpTo(std::max(span.first, span.last)) - 1; }

private:
    std::size_t countUpTo(GridSpan::Name name) const
    {
        return static_cast<std::size_t>(std::ranges::upper_bound(m_names, name) - m_names.begin());
    }

    std::vector<GridSpan::Name> m_names;
};

} // namespace

GridTable::GridTable(const pages::Grid& grid, const QPFGridRecord& design, HeadingPlaces headingPlaces)
{
    const std::vector<GridPart> parts = divideIntoParts(grid, design);
    if (parts.empty())
        return;
    // The values begin behind the places of the headings.
    auto countLanes = [&](bool areIndented, std::int32_t count) {
        return headingPlaces == HeadingPlaces::all && !areIndented ? count : 0;
    };
    const pages::Grid::Cell& first = grid.cells.front();
    const GridNumbering rows(parts, &GridPart::rows, countLanes(design.indentsColumnLabels, first.firstRow), rowEdges);
    const GridNumbering columns(
        parts, &GridPart::columns, countLanes(design.indentsRowLabels, first.firstColumn), columnEdges);
    for (const GridPart& part : parts) {
        places.push_back({{rows.getFirst(part.rows), rows.getLast(part.rows), columns.getFirst(part.columns),
                              columns.getLast(part.columns)},
            part.object && part.object->isVisible ? part.object : nullptr, part.background});
    }
    // The first place belongs to the first value, so its indices count the rows and columns of
    // headings before it.
    headingRowCount = places.front().range.firstRow;
    headingColumnCount = places.front().range.firstColumn;
}

GridDesigns::GridDesigns(const QPFReportRecord& report) { add(report, {}); }

// A nested subreport passes on its own name, not the path to it. Grids that share both names share
// one entry, and the one met last stays.
void GridDesigns::add(const QPFReportRecord& report, std::u16string_view subreport)
{
    for (const QPFAreaRecord* area : report.areas) {
        for (const QPFSectionRecord* section : area->sections) {
            for (const QPFObjectRecord* object : section->objects) {
                if (object->kind == QPFObjectKind::grid)
                    m_designs[{subreport, object->name}] = object->grid;
                else if (object->kind == QPFObjectKind::subreport && object->subreport->report)
                    add(*object->subreport->report, object->name);
            }
        }
    }
}

const QPFGridRecord& GridDesigns::find(const pages::Object* subreport, const pages::Object& grid) const
{
    static const QPFGridRecord unknown;
    const auto found = m_designs.find({subreport ? subreport->name.view() : u"", grid.name.view()});
    return found == m_designs.end() ? unknown : *found->second;
}

bool isFurtherPiece(const pages::Section& section, const pages::Object& object)
{
    // The object must be an element of this section's list, not a copy, because its predecessor is
    // found by address.
    const pages::Object* before = &object == section.objects.data() ? nullptr : &object - 1;
    return object.grid && before && before->grid && before->name == object.name;
}

std::vector<pages::Extent> findGridColumns(
    std::span<const pages::Section* const> sections, const GridDesigns& designs, Twips pageWidth)
{
    std::vector<pages::Extent> columns;
    for (const pages::Section* section : sections) {
        for (const pages::Object& object : section->objects) {
            if (!object.grid || (!columns.empty() && !isFurtherPiece(*section, object)))
                continue;
            const GridTable table(*object.grid, designs.find(nullptr, object), GridTable::HeadingPlaces::all);
            // The first piece gives all its columns, a further one just those behind its repeated
            // headings. Each begins where the last one ended and is at least 1 wide, even for an
            // unused lane.
            for (std::size_t i = columns.empty() ? 1 : table.headingColumnCount + 1; i < table.columnEdges.size();
                 ++i) {
                const Twips start = columns.empty() ? table.columnEdges[0] : columns.back().right;
                const Twips width = std::max(table.columnEdges[i] - table.columnEdges[i - 1], 1);
                columns.push_back({start, pages::limit(std::int64_t {start} + width)});
            }
        }
        if (!columns.empty())
            break;
    }
    if (columns.empty() || columns.back().right <= pageWidth)
        return columns;
    const Twips start = columns.front().left;
    // The left edge stays and the rest shrinks towards it. From 100 to 2100 on a page of 1100 the
    // scale is 0.5, so an edge at 1100 moves to 600. Neighbours share an edge and round alike,
    // which leaves no gaps.
    const double scale = std::max(pageWidth - start, 1) / std::max(1. * columns.back().right - start, 1.);
    for (pages::Extent& column : columns) {
        for (Twips* edge : {&column.left, &column.right})
            *edge = start + static_cast<Twips>((1. * *edge - start) * scale);
    }
    return columns;
}

} // namespace worksheet
