#pragma once

#include "interfaces/Enumerations.h"
#include "ktlib/base/Geometry.h"

struct KTRecordLayout;
struct RDFormatProperty;

// The border and the background of an object. Values loaded from files may lie outside their enumerations.
struct RDAdornmentTypeInstance {
    static constexpr std::uint32_t noColour = 0xFFFFFFFF;
    static constexpr std::int32_t noLine = 6; // like vxLSNoLine, but leaves the drop shadow whole
    static constexpr std::int32_t neverRounded = 5; // draws nothing
    static constexpr Twips shadowWidth = 60;

    enum class FillStyle : std::int32_t { none, solid, horizontal, vertical, cross, rising, falling, diagonalCross };
    enum class Placement : std::int32_t { outside, inside, outsideExchanged }; // where lines are drawn

    // What formulas changed in an evaluated border.
    enum Change : std::uint32_t {
        leftChanged = 0x1,
        rightChanged = 0x2,
        topChanged = 0x4,
        bottomChanged = 0x8,
        tightHorizontalChanged = 0x10,
        dropShadowChanged = 0x40,
        borderColourChanged = 0x80,
        backgroundColourChanged = 0x100,
        lineWidthChanged = 0x200,
        fillStyleChanged = 0x400,
    };

    VXLineStyle leftLineStyle = vxLSNoLine;
    VXLineStyle rightLineStyle = vxLSNoLine;
    VXLineStyle topLineStyle = vxLSNoLine;
    VXLineStyle bottomLineStyle = vxLSNoLine;
    bool tightHorizontal = false;
    bool tightVertical = false;
    bool hasDropShadow = false;
    std::uint32_t borderColour = 0; // 0x00BBGGRR
    std::uint32_t backgroundColour = noColour;
    Twips lineWidth = 20;
    FillStyle fillStyle = FillStyle::solid;
    bool gapEnabled = true; // between the lines and the object
    Placement placement = Placement::outside;
    TwipSize cornerSize; // the ellipse that rounds a border whose four edges are alike
    std::uint32_t reservedValue = 0; // kept as stored
    std::uint32_t changedByFormulas = 0;

    static bool hasLine(VXLineStyle style) { return style != vxLSNoLine && style != noLine; }
    std::uint32_t getStoredBackground() const { return backgroundColour; }
    void setStoredBackground(std::uint32_t); // colours in files may have a fourth byte
    Twips getGap() const { return lineWidth < 1 ? 20 : lineWidth; }
    Twips getSingleThickness() const { return lineWidth; }
    Twips getDoubleThickness() const;
    Twips getLineThickness(VXLineStyle) const;
    bool isRounded() const;

    TwipRect adjustRectForGap(const TwipRect& object) const;
    TwipRect getOuterBounds(const TwipRect& object) const; // with lines and shadow

    void formulasApplied(const RDAdornmentTypeInstance& plain);

    static std::span<const RDFormatProperty> getProperties();
    static KTRecordLayout layout();
    static KTRecordLayout pageLayout();
    bool operator==(const RDAdornmentTypeInstance&) const = default;

private:
    Twips getSecondLineOffset() const;
    Twips getDrawingWidth() const { return lineWidth; }
    Twips getCornerWidth() const { return cornerSize.width; }
    Twips getCornerHeight() const { return cornerSize.height; }
};
