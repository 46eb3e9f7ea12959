#pragma once

#include "print/format/Forward.h"
#include "reportdef/containers/definition/RDReportDefinition.h"

// Decides where on a page each section goes, also in columns and labels.
//
// A section that underlays doesn't move the cursor, so what follows is printed over it. To end that at the matching
// footer, the cursor keeps a floor for each slot: the lowest point that sections of that slot or a deeper one have
// reached. Slot 0 is for the page header and repeated group headers, 1 for the report, then come the groups and the
// details.
class PFPageCursor {
public:
    // The height is that of the body, without the page footer.
    PFPageCursor(TwipSize, RDReportKind, const RDReportInformation& detailLayout, std::size_t groupCount);

    TwipSize getSize() const { return m_size; }
    Twips getY() const { return m_y; }
    RDReportKind getReportKind() const { return m_kind; }
    Twips getLabelHeight() const { return m_layout.detailHeight; }

    Twips findTop(const PFFormattedSection&) const; // where place() would put it
    Twips getAvailableHeight(const PFFormattedSection&) const;
    void place(PFFormattedSection&); // sets its position and moves on
    void advanceY(Twips); // stops at the bottom of the body
    void goBackTo(Twips y); // after the sections from there on were removed
    void passEmptyArea(const PFSectionInfo&); // an area that prints nothing still ends the underlay of its level

    bool canStartNewColumn() const;
    std::uint32_t countColumnsLeft() const; // behind the present one
    void startNewColumn();
    void advanceColumnLayout(); // after an area that is formatted in columns

private:
    struct Floor {
        Twips y = 0;
        Twips x = 0; // of the column in which it was reached
    };

    static std::size_t getSlot(const PFFormattedSection&);
    Twips getFloorFrom(std::size_t slot) const;
    void raiseFloors(std::size_t slot, Twips y);
    bool isColumnOnPage() const { return m_x <= m_size.width - m_layout.detailWidth; }
    void moveToNextColumn();
    void restartFloorsOfColumn();
    void startNewRow();
    void fillPage();
    void advanceColumns();
    void advanceLabels();

    TwipSize m_size;
    RDReportKind m_kind;
    RDReportInformation m_layout;

    Twips m_x = 0;
    Twips m_y = 0;
    Twips m_columnTop = 0;
    Twips m_maxY = 0; // the lowest point that a column has reached
    std::uint32_t m_column = 0;
    std::vector<Floor> m_floors;
    std::size_t m_endedSlot = SIZE_MAX; // the outermost slot of the empty areas since the last section
    bool m_isInPageFooter = false;

    // The section that was placed last
    std::size_t m_lastSlot = 0;
    std::uint32_t m_lastRecord = UINT32_MAX;
    bool m_lastIsHeader = true;
    bool m_lastIsInColumns = false;
    bool m_lastUnderlays = false;
};
