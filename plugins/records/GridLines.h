#pragma once

#include "export/interface/QPGridRecords.h"
#include "plugins/records/FieldValue.h"

// A place of a grid that is written as a plain table.
struct GridEntry {
    const QPFGridCellRecord* cell = nullptr; // null for an empty place
    bool isHeading = true; // or a label
    bool isRepeated = false; // the heading also covers the place before this one

    // RecordJob::readGrid fills these.
    FieldValue value = {};
    std::string text = {};
    QPFAlignment alignment = QPFAlignment::left;
};
using GridLines = std::vector<std::vector<GridEntry>>;

// Gives lines of equal length without the hidden rows and columns, one after the other, since all of a large grid take
// far more memory than its table. Each line and column has the names of all its groups, and each summary has a line or
// a column of its own. The table must include the labels of the summaries.
using TakeGridLine = std::function<void(std::vector<GridEntry>&)>;
void arrangeGrid(const QPFGridRecord&, const QPFGridTableRecord&, const TakeGridLine&);

// Returns the lines as text, in columns of blanks. Headings are not repeated, and those of columns may take several
// lines.
std::vector<std::string> alignGrid(const GridLines&);
