#pragma once

#include "export/interface/QPLayoutRecords.h"

// A cross-tab or an OLAP grid. Its object record describes the design; the service getGridRecord returns the table of
// values for the current record. Level 0 of an axis is the grand total, and its groups follow from the outermost.

inline constexpr std::int32_t qpfNoGridColour = -1;

struct QPFGridGroupRecord {
    std::uint16_t size = sizeof(QPFGridGroupRecord);
    const QPFFieldRecord* field = nullptr;
    std::uint16_t condition = 0;
    std::uint16_t isDescending = 0;
    std::int32_t backgroundColour = qpfNoGridColour;
    std::int32_t suppressesSubtotal = 0;
    std::int32_t suppressesLabel = 0;
};

struct QPFGridLineStyleRecord {
    std::uint16_t size = sizeof(QPFGridLineStyleRecord);
    std::uint16_t index = 0; // the kind of line
    std::uint32_t width = 0;
    std::uint16_t style = 0; // a VXLineStyle
    std::uint32_t colour = 0;
    std::int32_t isShown = 0;
};

// The labels of an OLAP grid, which name the members of its page dimensions.
struct QPFSectionHeadingRecord {
    std::uint16_t size = sizeof(QPFSectionHeadingRecord);
    std::uint32_t isAbove = 0; // otherwise they are left of the grid
    std::int32_t gap = 0; // between their lines
};

struct QPFGridRecord {
    // How the summaries of a cell are arranged. The labels of stacked ones take a column, the others' a row.
    enum class SummaryLayout : std::uint16_t { none = 0, stacked = 1, sideBySide = 2 };

    std::uint16_t size = sizeof(QPFGridRecord);
    QPList<QPFGridGroupRecord> rows; // by level
    QPList<QPFGridGroupRecord> columns;
    const QPFFieldRecord* firstSummarizedField = nullptr;
    QPList<QPFFieldRecord> summarizedFields;
    std::uint32_t drawsLines = 0;
    QPList<QPFGridLineStyleRecord> lineStyles;
    std::uint32_t hasSectionHeading = 0;
    const QPFObjectRecord* sectionHeading = nullptr;
    std::uint32_t isOlapGrid = 0;
    std::int32_t rowTotalsOnTop = 0;
    std::int32_t columnTotalsOnLeft = 0;
    std::int32_t suppressesEmptyRows = 0;
    std::int32_t suppressesEmptyColumns = 0;
    SummaryLayout summaryLayout = SummaryLayout::none;
    std::int32_t showsSummaryLabels = 0;
    QPList<char16_t> summaryNames; // the names that the summaries of a cell have on pages, in their order
    std::int32_t indentsRowLabels = 0; // so that they all share one column
    std::int32_t indentsColumnLabels = 0;
};

// --- The table

enum class QPFGridHideReason : std::uint16_t {
    none = 0,
    subtotal = 1,
    empty = 2,
    grandTotal = 3,
    label = 4,
    format = 5
};

// Positions are those of the whole grid in its section, with the hidden rows and columns.
struct QPFGridCellRecord {
    std::uint16_t size = sizeof(QPFGridCellRecord);
    std::uint16_t shortLeft = 0; // these four are low halves
    std::uint16_t top = 0;
    std::uint16_t width = 0;
    std::uint16_t height = 0;
    const QPFObjectRecord* object = nullptr; // null for a place that a heading elsewhere covers
    const void* content = nullptr; // the value of a summary, or the text of a heading or label
    std::int32_t left = 0;
    std::uint32_t isHidden = 0;
    std::uint16_t columnLevel = 0;
    QPFGridHideReason hideReason = QPFGridHideReason::none;
};

// A row of column headings has one slot for each column of the table. All other rows have one for each column and
// summary; a row heading is in the first slot of its column. Slots may be null.
struct QPFGridRowRecord {
    std::uint16_t size = sizeof(QPFGridRowRecord);
    std::uint16_t height = 0;
    QPList<QPFGridCellRecord, std::uint32_t> cells;
    std::uint32_t isHidden = 0;
    std::uint16_t level = 0; // of its row group; in a row of headings, of their column group
    QPFGridHideReason hideReason = QPFGridHideReason::none;
};

// The objects of one label of an OLAP grid.
struct QPFGridObjectListRecord {
    std::uint16_t size = sizeof(QPFGridObjectListRecord);
    QPList<QPFObjectRecord> objects;
};

// The table begins with a row of headings for each column group and a column of headings for each row group, but at
// least one of each. The labels of the summaries follow them, if they were asked for and are shown. The heading of a
// group is in the row or column of its total. In an OLAP grid it is in the first row or column below the member, and
// the levels of rows and cells count from 0, since there is no grand total.
struct QPFGridTableRecord {
    std::uint16_t size = sizeof(QPFGridTableRecord);
    QPList<QPFGridRowRecord> rows;
    std::uint16_t columnCount = 0;
    QPList<QPFGridObjectListRecord> headingElements; // the labels of an OLAP grid
    std::uint16_t hiddenRowCount = 0; // without rows of headings
    std::int32_t suppressesRowGrandTotals = 0;
    std::int32_t suppressesColumnGrandTotals = 0;
    // Of an OLAP grid: how many levels each dimension has, from the outermost inwards
    const std::uint16_t* rowDimensionSpans = nullptr;
    const std::uint16_t* columnDimensionSpans = nullptr;
    std::uint32_t isFilled = 1;
};
