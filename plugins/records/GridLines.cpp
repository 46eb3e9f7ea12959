#include "plugins/records/GridLines.h"

#include "platform/files/TextColumns.h"

namespace {

using GridCell = QPFGridCellRecord;

// The rows or the columns of a table.
struct GridAxis {
    QPList<QPFGridGroupRecord> groups;
    bool hasTotalsFirst;
    std::size_t count;
    std::function<std::size_t(std::size_t position)> getLevel;
    std::function<bool(std::size_t position)> isHidden;
    std::function<const GridCell*(std::size_t position, std::size_t index)> getHeading;
};

struct ShownStrip {
    std::size_t position;
    std::vector<GridEntry> headings;
};

std::size_t countHeadings(QPList<QPFGridGroupRecord> groups) { return std::max(groups.count - 1, 1); }

// The name of a group is in the strip of its total, so this walks from the side of the totals.
std::vector<ShownStrip> findShownStrips(const GridAxis& axis)
{
    std::vector<const GridCell*> names(countHeadings(axis.groups));
    std::vector<ShownStrip> strips;
    for (std::size_t step = 0; step < axis.count; ++step) {
        const std::size_t position = axis.hasTotalsFirst ? step : axis.count - 1 - step;
        const std::size_t level = axis.getLevel(position);
        if (level > 0)
            names[level - 1] = axis.getHeading(position, level - 1);
        if (axis.isHidden(position))
            continue;
        const GridCell* totalLabel = level < names.size() ? axis.getHeading(position, level) : nullptr;
        std::vector<GridEntry>& headings = strips.emplace_back(ShownStrip {position, {}}).headings;
        for (std::size_t index = 0; index < names.size(); ++index) {
            if (index + 1 == names.size() || !axis.groups.elements[index + 1]->suppressesLabel)
                headings.push_back({index < level ? names[index] : std::exchange(totalLabel, nullptr)});
        }
    }
    if (!axis.hasTotalsFirst)
        std::ranges::reverse(strips);
    return strips;
}

// A member of a cube is named in its first strip, and holds until another one of its level or an outer one is named.
std::vector<ShownStrip> findOlapStrips(const GridAxis& axis)
{
    std::vector<GridEntry> names(countHeadings(axis.groups));
    std::vector<ShownStrip> strips;
    for (std::size_t position = 0; position < axis.count; ++position) {
        bool isNew = false;
        for (std::size_t index = 0; index < names.size(); ++index) {
            const GridCell* heading = axis.getHeading(position, index);
            const bool isNamed = heading && heading->object;
            if (isNew |= isNamed)
                names[index] = {isNamed ? heading : nullptr};
        }
        strips.push_back({position, names});
    }
    return strips;
}

class GridArranger {
public:
    GridArranger(const QPFGridRecord& grid, const QPFGridTableRecord& table, const TakeGridLine& takeLine)
        : m_grid(grid)
        , m_table(table)
        , m_takeLine(takeLine)
        , m_summaryCount(grid.summarizedFields.count)
        , m_isStacked(grid.summaryLayout == QPFGridRecord::SummaryLayout::stacked)
        , m_hasLabelColumn(grid.showsSummaryLabels && m_isStacked)
        , m_hasLabelRow(grid.showsSummaryLabels && !m_isStacked)
        , m_firstRow(countHeadings(grid.columns) + m_hasLabelRow)
        , m_firstColumn(countHeadings(grid.rows) + m_hasLabelColumn)
    {
    }

    void arrange();

private:
    const QPFGridRowRecord& getRow(std::size_t index) const { return *m_table.rows.elements[index]; }
    const GridCell* getSlot(std::size_t row, std::size_t column, std::size_t summary) const
    {
        const std::size_t slot = m_summaryCount * column + summary;
        return slot < getRow(row).cells.count ? getRow(row).cells.elements[slot] : nullptr;
    }
    GridAxis describeRows() const;
    GridAxis describeColumns() const;
    // Adds an entry for each shown column, or for each of its summaries if they stand side by side.
    void addColumns(const std::function<GridEntry(const ShownStrip&, std::size_t summary)>&);
    void finishLine(bool isOfColumns);

    const QPFGridRecord& m_grid;
    const QPFGridTableRecord& m_table;
    const TakeGridLine& m_takeLine;
    const std::size_t m_summaryCount;
    const bool m_isStacked;
    const bool m_hasLabelColumn;
    const bool m_hasLabelRow;
    const std::size_t m_firstRow; // with values
    const std::size_t m_firstColumn;
    std::vector<ShownStrip> m_columns;
    std::vector<GridEntry> m_line;
    std::vector<const GridCell*> m_headings; // of the line before
};

GridAxis GridArranger::describeRows() const
{
    return {m_grid.rows, m_grid.rowTotalsOnTop != 0, m_table.rows.count - m_firstRow,
        [this](std::size_t row) { return getRow(m_firstRow + row).level; },
        [this](std::size_t row) { return getRow(m_firstRow + row).isHidden != 0; },
        [this](std::size_t row, std::size_t index) { return getSlot(m_firstRow + row, index, 0); }};
}

GridAxis GridArranger::describeColumns() const
{
    auto getHeading = [this](std::size_t column, std::size_t index) {
        return getRow(index).cells.elements[m_firstColumn + column];
    };
    return {m_grid.columns, m_grid.columnTotalsOnLeft != 0, m_table.columnCount - m_firstColumn,
        [=](std::size_t column) { return getHeading(column, 0)->columnLevel; },
        [=](std::size_t column) { return getHeading(column, 0)->isHidden != 0; }, getHeading};
}

void GridArranger::addColumns(const std::function<GridEntry(const ShownStrip&, std::size_t)>& makeEntry)
{
    for (const ShownStrip& column : m_columns) {
        for (std::size_t summary = 0; summary < (m_isStacked ? 1 : m_summaryCount); ++summary)
            m_line.push_back(makeEntry(column, summary));
    }
}

void GridArranger::arrange()
{
    const auto findStrips = m_grid.isOlapGrid ? findOlapStrips : findShownStrips;
    const std::vector<ShownStrip> rows = findStrips(describeRows());
    m_columns = findStrips(describeColumns());
    if (rows.empty() || m_columns.empty())
        return;
    m_headings.resize(rows.front().headings.size());
    const std::size_t headingLines = m_columns.front().headings.size();

    for (std::size_t index = 0; index < headingLines + m_hasLabelRow; ++index) {
        m_line.assign(m_headings.size() + m_hasLabelColumn, {});
        addColumns([&](const ShownStrip& column, std::size_t summary) {
            return index < headingLines ? column.headings[index]
                                        : GridEntry {getSlot(m_firstRow - 1, m_firstColumn + column.position, summary)};
        });
        finishLine(index < headingLines);
    }
    for (const ShownStrip& row : rows) {
        for (std::size_t line = 0; line < (m_isStacked ? m_summaryCount : 1); ++line) {
            m_line = row.headings;
            if (m_hasLabelColumn)
                m_line.push_back({getSlot(m_firstRow + row.position, m_firstColumn - 1, line)});
            addColumns([&](const ShownStrip& column, std::size_t summary) {
                return GridEntry {
                    .cell = getSlot(m_firstRow + row.position, m_firstColumn + column.position, line + summary),
                    .isHeading = false};
            });
            finishLine(false);
        }
    }
}

// Marks the repeated headings, and hands the line over.
void GridArranger::finishLine(bool isOfColumns)
{
    for (std::size_t x = 1; isOfColumns && x < m_line.size(); ++x)
        m_line[x].isRepeated = m_line[x].cell && m_line[x].cell == m_line[x - 1].cell;
    for (std::size_t x = 0; x < m_headings.size(); ++x) {
        const GridCell* above = std::exchange(m_headings[x], m_line[x].cell);
        if (!isOfColumns)
            m_line[x].isRepeated = m_line[x].cell && m_line[x].cell == above;
    }
    m_takeLine(m_line);
}

} // namespace

void arrangeGrid(const QPFGridRecord& grid, const QPFGridTableRecord& table, const TakeGridLine& takeLine)
{
    GridArranger(grid, table, takeLine).arrange();
}

// Breaks a name between its words.
static std::vector<std::string> breakName(std::string_view name, std::size_t width)
{
    std::vector<std::string> lines;
    for (std::size_t start = 0, end = 0; start < name.size(); start = end + 1) {
        end = std::min(name.find(' ', start), name.size());
        const std::string_view word = name.substr(start, end - start);
        if (!lines.empty() && plat::countColumns(lines.back()) + 1 + plat::countColumns(word) <= width)
            (lines.back() += ' ') += word;
        else
            lines.emplace_back(word);
    }
    return lines;
}

std::vector<std::string> alignGrid(const GridLines& lines)
{
    constexpr std::size_t gap = 2;
    // Names above the columns are broken, so that a column is no wider than its values and the longest word.
    auto getParts = [&lines](const std::vector<GridEntry>& line, std::size_t x, std::size_t width) {
        const std::string text = line[x].isRepeated ? std::string() : line[x].text;
        const bool hasColumnNames = line.back().isHeading && !lines.back().back().isHeading;
        return hasColumnNames ? breakName(text, width) : std::vector {text};
    };
    std::vector<std::size_t> widths(lines.empty() ? 0 : lines.front().size());
    for (const std::vector<GridEntry>& line : lines) {
        for (std::size_t x = 0; x < widths.size(); ++x) {
            for (const std::string& part : getParts(line, x, 0))
                widths[x] = std::max(widths[x], plat::countColumns(part));
        }
    }

    std::vector<std::string> texts;
    for (const std::vector<GridEntry>& line : lines) {
        std::vector<std::vector<std::string>> entries;
        std::size_t height = 1;
        for (std::size_t x = 0; x < widths.size(); ++x)
            height = std::max(height, entries.emplace_back(getParts(line, x, widths[x])).size());
        for (std::size_t below = height; below-- > 0;) { // Short names stand directly above their values.
            std::string& out = texts.emplace_back();
            for (std::size_t x = 0; x < widths.size(); ++x) {
                const std::string text =
                    below < entries[x].size() ? entries[x][entries[x].size() - 1 - below] : std::string();
                const std::size_t spare = widths[x] - plat::countColumns(text);
                // The headings of a column are aligned like its values.
                const bool isRight = (line[x].isHeading ? lines.back()[x] : line[x]).alignment == QPFAlignment::right;
                out.append(isRight ? spare : 0, ' ').append(text).append((isRight ? 0 : spare) + gap, ' ');
            }
            std::ranges::replace_if(
                out, [](char c) { return c >= 0 && c < ' '; }, ' ');
            out.erase(out.find_last_not_of(' ') + 1);
        }
    }
    return texts;
}
