#pragma once

#include "print/pageformat/PageRecords.h"

// The records of the page format for a grid. Each piece of it is written as:
//
//   formattedGrid      a PageObjectRecord
//   gridRow, gridColumn
//   gridHeading        each with its object and an endOfGridHeading. An indented label follows that end
//   the objects of the cells, row by row
//   gridLine
//   endOfFormattedGrid
//   formattedOlapLabels  only after the first piece of an OLAP grid; the labels and an endOfFormattedOlapLabels follow
//
// Positions are relative to the section.

struct PageGridStripRecord {
    enum Flag : std::uint8_t { isGrandTotal = 1 };

    TwipPoint position;
    TwipSize size;
    std::uint32_t background = 0;
    std::int32_t number = 0; // see PageGridPlace
    std::uint8_t flags = 0;

    static KTRecordLayout rowLayout();
    static KTRecordLayout columnLayout();
};

struct PageGridHeadingRecord {
    enum Flag : std::uint8_t { isOfRow = 1, isOfColumn = 2, isEmpty = 4, hasLine = 8 };

    TwipPoint position;
    TwipSize size;
    std::uint32_t background = 0;
    std::int32_t firstRow = 0;
    std::int32_t firstColumn = 0;
    std::int32_t lastRow = 0;
    std::int32_t lastColumn = 0;
    std::uint8_t flags = 0;

    static KTRecordLayout layout();
};

// The rectangle that a line covers. That of a hairline has no width or no height.
struct PageGridLineRecord {
    TwipPoint start;
    TwipPoint end;
    std::int16_t styleIndex = noPageIndex;

    static KTRecordLayout layout();
};
