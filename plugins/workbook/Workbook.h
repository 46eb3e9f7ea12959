#pragma once

#include "platform/files/File.h"
#include "plugins/workbook/Pictures.h"
#include "plugins/workbook/Styles.h"

#include <deque>
#include <set>

// Writes .xls files in the form of 1997. It knows nothing of reports. Lengths are twips, rows and columns count from 0,
// and failures are thrown as PluginError.
namespace xls {

inline constexpr std::size_t maxRows = 65536; // of a sheet
inline constexpr std::size_t maxColumns = 256;
inline constexpr std::int32_t maxRowHeight = 8180;

// A call of SUBTOTAL over a piece of a column. That function ignores the other subtotals in its range.
struct Subtotal {
    enum class Function : std::uint16_t {
        average = 1,
        count = 2,
        maximum = 4,
        minimum = 5,
        sampleDeviation = 7,
        populationDeviation = 8,
        sum = 9,
        sampleVariance = 10,
        populationVariance = 11,
    };
    Function function = Function::sum;
    std::size_t column = 0;
    std::size_t firstRow = 0; // in the sheet
    std::size_t lastRow = 0;
    double result = 0;
};

// A text that may still grow after its cell was added.
struct OpenText {
    std::size_t number = 0;
    std::u16string* text = nullptr; // belongs to the workbook
};

struct Cell {
    // A date is the number of days since 30 December 1899, and a time is a fraction of a day.
    // A text needs to exist only until the workbook gets the cell.
    std::variant<std::monostate, double, bool, std::u16string_view, OpenText, Subtotal> value;
    Style style;
};

struct Row {
    std::int32_t height = 0; // 0: as high as its content
    bool hasEstimatedHeight = false; // for programs that can't find the one of the content
    std::vector<Cell> cells;
};

// Rows that stay together on one sheet. Its ranges and pictures count rows from its first one.
struct Block {
    std::vector<Row> rows;
    std::vector<Range> mergedRanges;
    std::vector<PlacedPicture> pictures;
    std::vector<std::size_t> columnBreaks; // columns that begin a further page at the right
    bool beginsPage = false;
};

// What all sheets have in common.
struct Setup {
    std::vector<std::int32_t> columnWidths;
    bool showsGridlines = true;
    std::int32_t paperWidth = 0;
    std::int32_t paperHeight = 0;
    std::array<std::int32_t, 4> margins = {}; // left, right, top, bottom
};

// Cells wait in a scratch file, so only the distinct texts and pictures take memory.
class Workbook {
public:
    Workbook();

    Styles styles;
    Pictures pictures;

    // Begins a further sheet unless the block fits into this one. Returns the row at which it will begin.
    std::size_t makeRoomFor(const Block&);
    void add(const Block&);
    OpenText addOpenText(std::u16string);
    void raiseRow(const OpenText&, std::int32_t height); // of the cell that has got the text
    void save(const Setup&, const std::function<void(std::span<const std::byte>)>& write);

private:
    struct Sheet {
        std::uint64_t start = 0; // of its cells in the scratch file
        std::uint64_t length = 0;
        std::size_t rowCount = 0;
        std::size_t columnCount = 0;
        // As the file has them; there may be several in each row.
        std::vector<std::array<std::uint16_t, 4>> mergedRanges;
        std::vector<std::uint16_t> rowHeights;
        std::vector<std::size_t> pageBreaks;
        std::set<std::size_t> columnBreaks;
        std::vector<PlacedPicture> pictures;
    };
    struct RowOfText {
        std::size_t sheet = 0;
        std::size_t number = 0;
        std::uint64_t heightPlace = 0; // in the scratch file, or in the cells that will be there
    };
    struct LastStyle {
        Style style;
        std::uint16_t number = defaultStyleNumber;
    };

    void writeRow(std::size_t number, const Row&);
    void writeCell(std::size_t row, std::size_t column, const Cell&);
    Style formatBoolean(Style);
    std::uint16_t findStyle(std::size_t column, const Style&);
    std::size_t findText(std::u16string_view);
    void flushCells();
    Bytes writeTexts() const;
    Bytes writeSheetList(std::span<const std::uint64_t> positions) const;
    static Bytes writeSheetHead(const Sheet&, const Setup&);
    Bytes writeSheetTail(const Sheet&, const Setup&);

    plat::File m_cellFile;
    Bytes m_cells; // those that are not in the file yet
    Bytes m_body; // of a row's record
    std::vector<Sheet> m_sheets {1};
    std::array<LastStyle, maxColumns> m_lastStyles; // by column
    std::deque<std::u16string> m_texts;
    std::unordered_map<std::size_t, RowOfText> m_rowsOfTexts; // by the numbers of those that may still grow
    RowOfText m_lastRow;
    std::unordered_map<std::u16string_view, std::size_t> m_textNumbers; // without those that may still grow
    std::size_t m_textCellCount = 0;
};

} // namespace xls
