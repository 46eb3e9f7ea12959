#pragma once

#include "print/crosstab/DSValueGrid.h"
#include "print/format/grids/PFGridInfo.h"
#include "print/format/objects/PFFormattedReportObject.h"

// The first and the last place along an axis, or across it.
struct PFGridExtent {
    Twips start = 0;
    Twips end = 0;

    Twips getLength() const { return end - start; }
};
TwipRect makeGridRect(RDGridAxis, PFGridExtent along, PFGridExtent across);

// A row or a column that is to be placed.
struct PFGridSlot {
    const DSGridHeaderNode* node;
    Twips length; // along the axis
    Twips growthOfValues = 0; // in a row, by how much each value is higher than it was designed
};

// By how much the lanes of an axis are wider than they were designed.
class PFGridLaneGrowth {
public:
    void makeRoom(const PFGridInfo::Lane&, Twips growth); // at least; what its inner lanes have grown counts
    PFGridExtent apply(const PFGridInfo::Lane&) const;
    Twips getTotal() const;

private:
    struct Growth {
        Twips end; // of the lane, in the design
        Twips length;
    };
    std::vector<Growth> m_lanes;
};

// A row or a column, as far as its cells reach.
struct PFGridStrip {
    const DSGridHeaderNode* node;
    const PFGridInfo::Level* level;
    PFGridExtent along;
    Twips growthOfValues = 0; // see PFGridSlot
};

// A place in a label area, with the object that it shows.
struct PFGridHeading {
    enum class Role : std::uint8_t {
        plain, // a group's name or the label of a total, with its background and lines
        backdrop, // the background and line of indented labels
        indented, // only the object, over a backdrop
        firstSummaryLabel,
        laterSummaryLabel, // no line divides it from the one before
    };

    Role role;
    const DSGridHeaderNode* node;
    const PFGridInfo::Level* level;
    const PFReportObjectInfo* shown; // may be null
    std::size_t firstStrip;
    std::size_t lastStrip;
    PFGridInfo::Lane lane;
    PFGridExtent along = {};
    PFObjectPtr object = {};

    bool isSummaryLabel() const { return role == Role::firstSummaryLabel || role == Role::laterSummaryLabel; }
    bool hasStartLine() const { return role != Role::indented && role != Role::laterSummaryLabel; }
    bool hasOuterLine() const { return role != Role::indented && role != Role::backdrop; }
};

// What the formulas of a heading get to know.
struct PFGridHeadingValue {
    PFGridHeadingValue(const DSValueGrid&, const DSGridHeaderNode&, KTString name);
    PFGridHeadingValue(const PFGridHeadingValue&) = delete;

    KTString name;
    DSGridRowColumnValues groups;
    PFGridValue shown;
};

// Returns what each of the objects side by side gets of their column's growth. That can be negative, and is rounded
// down, so that they never overlap.
Twips divideGrowth(Twips growth, std::size_t objectCount);

// Returns whether a field object of that width shows the name in one line.
bool takesOneLine(const PFReportObjectInfo&, const PFObjectLook&, std::u16string_view name, Twips width);

// A line lies before its position: above it, or to the left of it.
struct PFGridLine {
    RDGridLine kind;
    TwipPoint position;
    Twips thickness;
    Twips length;
    Twips before; // it begins this much earlier, to cover the line that crosses it there
    Twips after; // the width of the line that crosses it at its end
    bool coversEnd; // otherwise it stops where that line begins

    TwipRect getRect() const;
};

// The part of a grid that lies on one horizontal page. All positions are relative to the formatted section.
class PFGridPiece {
public:
    struct CellObject {
        PFObjectPtr object;
        RDPerAxis<std::size_t> strip;
    };
    using Slots = RDPerAxis<std::span<const PFGridSlot>>;
    enum class RowLabels : bool { omitted, shown };
    static constexpr Twips expandButtonSize = 140;

    // Places the strips and the headings. Each axis needs at least one node.
    PFGridPiece(const PFGridInfo&, TwipPoint origin, Slots, RowLabels, RDPerAxis<PFGridLaneGrowth> = {});
    KTCode formatObjects(const PFGridSizes&, const PFObjectRequest&);

    TwipRect getRect() const; // with its outer lines
    std::span<const PFGridStrip> getStrips(RDGridAxis axis) const { return m_strips[axis]; }
    TwipRect getRect(RDGridAxis, const PFGridStrip&) const;
    std::span<const PFGridHeading> getHeadings(RDGridAxis axis) const { return m_headings[axis]; }
    TwipRect getRect(RDGridAxis, const PFGridHeading&) const;
    TwipRect getObjectRect(const PFGridHeading&) const;
    bool hasExpandButton(const PFGridHeading&) const; // left of the name of a member that has children
    std::span<const CellObject> getCellObjects() const { return m_cellObjects; } // row by row
    // Returns the number of a strip in the table of headings and cells.
    std::int32_t getNumber(RDGridAxis, std::size_t strip) const;

    // PFGridPainting.cpp
    std::vector<PFGridLine> collectLines() const; // in drawing order
    void draw(KTPort&, TwipPoint offset, const TwipRect& visible) const;

private:
    friend class PFGridLineCollector;

    PFGridExtent getBody(RDGridAxis axis) const
    {
        return {m_strips[axis].front().along.start, m_strips[axis].back().along.end};
    }
    PFGridExtent getAcross(RDGridAxis, const PFGridInfo::Lane&) const;
    bool showsLabels(RDGridAxis axis) const { return axis == RDGridAxis::columns || m_rowLabels == RowLabels::shown; }
    void placeStrips(RDGridAxis, std::span<const PFGridSlot>);
    Twips getShareOfGrowth(RDGridAxis, const PFGridStrip&, std::size_t objectCount) const;
    void placePlainHeadings(RDGridAxis);
    void placeIndentedHeadings(RDGridAxis);
    void placeOlapHeadings(RDGridAxis); // PFGridPieceOlap.cpp
    void placeSummaryLabels(RDGridAxis);
    PFGridHeading& addHeading(
        PFGridHeading::Role, const DSGridHeaderNode&, const PFReportObjectInfo*, std::size_t strip, PFGridInfo::Lane);
    KTCode formatCells(const PFGridView&, PFObjectRequest&);
    KTCode formatHeading(PFGridHeading&, const PFGridSizes&, PFObjectRequest&) const;
    void fillStrip(KTPort&, RDGridAxis, const PFGridStrip&, TwipPoint offset) const;
    void fillHeading(KTPort&, RDGridAxis, const PFGridHeading&, TwipPoint offset) const;
    std::vector<const PFFormattedReportObject*> collectInReadingOrder() const;
    Twips getGapAfter(RDGridAxis, Twips placeAlong) const;
    Twips getGapBeside(RDGridAxis, const PFGridInfo::Lane&) const;

    const PFGridInfo& m_info;
    TwipPoint m_origin;
    RowLabels m_rowLabels;
    RDPerAxis<PFGridLaneGrowth> m_growth;
    RDPerAxis<std::vector<PFGridStrip>> m_strips;
    RDPerAxis<std::vector<PFGridHeading>> m_headings;
    std::vector<CellObject> m_cellObjects;
};
