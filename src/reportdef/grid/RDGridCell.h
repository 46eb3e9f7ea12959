#pragma once

#include "reportdef/grid/RDFieldGrid.h"

// The design of the cells where one level of the rows meets one level of the columns.
class RDGridCell {
public:
    static constexpr Twips defaultMargin = 100;

    RDPerAxis<RDGridGroup*> groups; // its row and its column
    TwipPoint position; // in the section; this and the size are set by the grid's layout
    TwipSize size;
    TwipSize margins {defaultMargin, defaultMargin}; // between its edges and its content
    RDFieldGrid content; // object i shows summarised field i

    TwipPoint getOffsetOf(std::size_t object) const; // from the cell's top left corner
    void recomputeSize();
    KTCode addSummary(RDFieldDefinition&);

    // The record that all kinds of cells share. Loading finds the row and the column.
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&, const RDGridObjectDefinition&);
};
