#pragma once

#include "interfaces/Enumerations.h"
#include "ktlib/archive/KTRecordLayout.h"
#include "reportdef/grid/RDGridAxis.h"

// The kinds of lines in a grid. Files and export records rely on the numbers.
enum class RDGridLine : std::uint8_t {
    rowLabelsVertical = 0,
    rowLabelsHorizontal = 1,
    rowLabelsTop = 2,
    rowLabelsBottom = 3,
    rowLabelsLeft = 4,
    rowLabelsRight = 5,
    columnLabelsVertical = 6,
    columnLabelsHorizontal = 7,
    columnLabelsTop = 8,
    columnLabelsBottom = 9,
    columnLabelsLeft = 10,
    columnLabelsRight = 11,
    cellsVertical = 12,
    cellsHorizontal = 13,
    cellsBottom = 14,
    cellsRight = 15,
    totalColumnInCells = 16, // these four lie beside the grand totals
    totalColumnInLabels = 17,
    totalRowInCells = 18,
    totalRowInLabels = 19,
};
inline constexpr std::size_t gridLineCount = 20;

bool isHorizontal(RDGridLine);
// Takes a kind as it is named for rows, and returns the kind that plays the same part for the axis.
RDGridLine forAxis(RDGridAxis, RDGridLine ofRows);

struct RDGridLineStyle {
    static constexpr Twips maxWidth = 360;

    Twips width = 0; // 0 is a hairline; only single lines are wider
    VXLineStyle lineStyle = vxLSSingleLine;
    std::uint32_t colour = 0;
    bool isDrawn = true;
    bool operator==(const RDGridLineStyle&) const = default;

    KTCode storeShort(KTRecordArchive&) const; // for page viewers
    static KTRecordLayout layout();
};

// The styles of all kinds. Kinds that continue each other are "related": they have the same width, which counts as
// soon as one of them is drawn.
class RDGridLineStyles {
public:
    RDGridLineStyles();
    bool operator==(const RDGridLineStyles&) const = default;

    const RDGridLineStyle& getLineStyle(RDGridLine kind) const { return m_styles[static_cast<std::size_t>(kind)]; }
    Twips getEffectiveWidth(RDGridLine) const;
    void setWidth(RDGridLine, Twips);
    void setColour(RDGridLine kind, std::uint32_t colour) { at(kind).colour = colour; }
    void setDrawn(RDGridLine, bool); // the inner lines of a label area are switched together
    void transpose();

    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&, KTRecordType stopType); // keeps the styles if the file has none

    // --- For designers
    void setLineStyle(RDGridLine, VXLineStyle);

private:
    RDGridLineStyle& at(RDGridLine kind) { return m_styles[static_cast<std::size_t>(kind)]; }

    std::array<RDGridLineStyle, gridLineCount> m_styles;
};
