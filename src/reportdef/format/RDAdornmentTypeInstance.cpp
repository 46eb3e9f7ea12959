/*
 * Describes a border's values to the code that stores and evaluates them, and computes the room a
 * border takes in twips. One property table serves both the formulas and the saved record, while
 * the page record has its own field list with derived measures added. After formulas have run,
 * formulasApplied() notes which values differ from the plain border. The geometry goes from line
 * width to gap and thickness, then to the rectangle with the gap and finally to the outer bounds,
 * with sums cut to what Twips can hold.
 */
#include "reportdef/format/RDAdornmentTypeInstance.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/RDTwips.h"
#include "values/RDFormatProperty.h"

using Kind = RDFormattingKind;

using Border = RDAdornmentTypeInstance;

// --- Properties

static constexpr std::uint32_t formulaBit(std::uint32_t bit) { return bit << 16; }

// The formula's bit is the property's own moved up by 16 places, so 0x8 becomes 0x80000. The
// properties' bits end at 0x2000 and therefore never meet a formula's bit.
static constexpr RDConditionFormula lineStyleFormula(RDFormattingKind kind, std::uint32_t bit)
{
    return {kind, formulaBit(bit), 0, vxLSDotLine};
}

// Both sides of the ellipse as one number.
static constexpr RDFormatProperty cornerProperty()
{
    RDFormatProperty result = property<&Border::cornerSize>("cornerSize", 0x2000);
    // Width goes into the upper 32 bits and height into the lower ones: 200 by 100 becomes
    // 0xC800000064. The height is made unsigned first, as the sign bits of a negative one would
    // otherwise overwrite the width.
    result.getNumber = [](const void* border) {
        const TwipSize size = static_cast<const Border*>(border)->cornerSize;
        return std::int64_t {size.width} << 32 | static_cast<std::uint32_t>(size.height);
    };
    // Reverses the packing: the shift brings back the width, and the cast keeps the lower half as
    // the height.
    result.setNumber = [](void* border, std::int64_t number) {
        static_cast<Border*>(border)->cornerSize = {static_cast<Twips>(number >> 32), static_cast<Twips>(number)};
    };
    return result;
}

static constexpr RDFormatProperty backgroundProperty()
{
    RDFormatProperty result = property<&Border::backgroundColour>(
        "backgroundColour", 0x100, {Kind::backgroundColour, formulaBit(0x100), 0, UINT32_MAX});
    // Replaces the plain field by one that goes through the accessors, so that loaded colours pass
    // setStoredBackground(). The name has to stay the one that layout() lists.
    result.field = exchanged<&Border::getStoredBackground, &Border::setStoredBackground>("backgroundColour");
    return result;
}

// In the order in which the formulas are evaluated.
static constexpr RDFormatProperty borderProperties[] = {
    property<&Border::leftLineStyle>("leftLineStyle", 0x1, lineStyleFormula(Kind::leftLineStyle, 0x1)),
    property<&Border::rightLineStyle>("rightLineStyle", 0x2, lineStyleFormula(Kind::rightLineStyle, 0x2)),
    property<&Border::topLineStyle>("topLineStyle", 0x8, lineStyleFormula(Kind::topLineStyle, 0x8)),
    property<&Border::bottomLineStyle>("bottomLineStyle", 0x4, lineStyleFormula(Kind::bottomLineStyle, 0x4)),
    property<&Border::tightHorizontal>("tightHorizontal", 0x10, flagCondition(Kind::tightHorizontal, formulaBit(0x10))),
    property<&Border::tightVertical>("tightVertical", 0),
    property<&Border::hasDropShadow>("hasDropShadow", 0x40, flagCondition(Kind::dropShadow, formulaBit(0x40))),
    property<&Border::borderColour>("borderColour", 0x80, {Kind::borderColour, formulaBit(0x80), 0, UINT32_MAX}),
    backgroundProperty(),
    property<&Border::lineWidth>("lineWidth", 0x200, {Kind::lineWidth, formulaBit(0x200), INT32_MIN, INT32_MAX}),
    property<&Border::fillStyle>("fillStyle", 0x400, {Kind::fillStyle, formulaBit(0x400), 0, 8}),
    property<&Border::gapEnabled>("gapEnabled", 0x800),
    property<&Border::placement>("placement", 0x1000),
    cornerProperty(),
    property<&Border::reservedValue>("reservedValue", 0),
};

std::span<const RDFormatProperty> Border::getProperties() { return borderProperties; }

// Expects the border as it was before its formulas ran. A formula that gives the value already
// there leaves its mark unset, and marks that are already set stay. Properties without a formula,
// such as placement and corner size, aren't compared.
void Border::formulasApplied(const Border& plain)
{
    auto mark = [&](auto member, Change change) {
        if (this->*member != plain.*member)
            changedByFormulas |= change;
    };
    mark(&Border::leftLineStyle, leftChanged);
    mark(&Border::rightLineStyle, rightChanged);
    // These marks aren't the property bits: top is 0x4 and bottom 0x8 here, while the property
    // table has them the other way round.
    mark(&Border::topLineStyle, topChanged);
    mark(&Border::bottomLineStyle, bottomChanged);
    mark(&Border::tightHorizontal, tightHorizontalChanged);
    mark(&Border::hasDropShadow, dropShadowChanged);
    mark(&Border::borderColour, borderColourChanged);
    mark(&Border::backgroundColour, backgroundColourChanged);
    mark(&Border::lineWidth, lineWidthChanged);
    mark(&Border::fillStyle, fillStyleChanged);
}

// --- Storage

void Border::setStoredBackground(std::uint32_t colour)
{
    // A fourth byte is cut off, so 0x01FF0000 becomes 0xFF0000. noColour is let through whole,
    // since masking would turn it into white, 0xFFFFFF.
    backgroundColour = colour == noColour ? colour : colour & 0xFFFFFF;
}

KTRecordLayout Border::layout()
{
    // The record's order is spelled out by name because the property table follows the order of
    // evaluation. The two are alike, but changing the latter mustn't change the record.
    static constexpr auto fields = inRecordOrder(borderProperties,
        {"leftLineStyle", "rightLineStyle", "topLineStyle", "bottomLineStyle", "tightHorizontal", "tightVertical",
            "hasDropShadow", "borderColour", "backgroundColour", "lineWidth", "fillStyle", "gapEnabled", "placement",
            "cornerSize", "reservedValue"});
    return {.type = RecordType::adornmentValues, .level = 1, .fields = fields};
}

// The gap, thicknesses and offsets are worked out from the line width when written, and
// changedByFormulas goes along with them. reservedValue isn't part of this record.
KTRecordLayout Border::pageLayout()
{
    static constexpr KTRecordField fields[] = {
        stored<&Border::leftLineStyle>("leftLineStyle"),
        stored<&Border::rightLineStyle>("rightLineStyle"),
        stored<&Border::topLineStyle>("topLineStyle"),
        stored<&Border::bottomLineStyle>("bottomLineStyle"),
        flagBits<Border, &Border::tightHorizontal, &Border::tightVertical, &Border::hasDropShadow, &Border::gapEnabled>(
            "flags"),
        stored<&Border::borderColour>("borderColour"),
        stored<&Border::backgroundColour>("backgroundColour"),
        compressed<&Border::lineWidth>("lineWidth"),
        stored<&Border::fillStyle>("fillStyle"),
        stored<&Border::placement>("placement"),
        writtenCompressed<&Border::getGap>("gap"),
        writtenCompressed<&Border::getDrawingWidth>("drawingWidth"),
        writtenCompressed<&Border::getSingleThickness>("singleThickness"),
        writtenCompressed<&Border::getSecondLineOffset>("secondLineOffset"),
        writtenCompressed<&Border::getDoubleThickness>("doubleThickness"),
        writtenCompressed<&Border::getCornerWidth>("cornerWidth"),
        writtenCompressed<&Border::getCornerHeight>("cornerHeight"),
        stored<&Border::changedByFormulas>("changedByFormulas"),
    };
    return {.type = PageRecordType::adornment, .version = 0x0550, .level = 2, .fields = fields};
}

// --- Geometry

// Widths come from files, so sums may not fit.
static Twips cut(std::int64_t length)
{
    // The lower limit is -INT32_MAX rather than INT32_MIN, so a result can be negated without
    // overflow.
    return static_cast<Twips>(std::clamp<std::int64_t>(length, -INT32_MAX, INT32_MAX));
}

// The distance from the start of one line to the start of the other: 20 + 20 = 40 for the default
// width.
Twips Border::getSecondLineOffset() const { return cut(std::int64_t {getGap()} + lineWidth); }

// Two lines and the gap between them: 20 + 2 * 20 = 60 for the default width. A width of 0 still
// gives 20, as getGap() doesn't go below 1. The product is formed in 64 bits before it is cut.
Twips Border::getDoubleThickness() const { return cut(getGap() + 2 * std::int64_t {lineWidth}); }

Twips Border::getLineThickness(VXLineStyle style) const
{
    // The cases must match those in BorderDrawing::getThickness(), or the bounds would no longer
    // fit what is drawn.
    switch (style) {
    case vxLSSingleLine:
    case vxLSDashLine:
    case vxLSDotLine:
        return getSingleThickness();
    case vxLSDoubleLine:
        return getDoubleThickness();
    default:
        return 0;
    }
}

bool Border::isRounded() const
{
    const bool isAlike =
        leftLineStyle == rightLineStyle && leftLineStyle == topLineStyle && leftLineStyle == bottomLineStyle;
    // Four edges without lines are alike, too, so a background can be rounded on its own. An
    // ellipse with no width or no height rounds nothing.
    return isAlike && leftLineStyle != neverRounded && cornerSize.width != 0 && cornerSize.height != 0;
}

// No border reaches farther than an object, so that sums with its extents fit, too.
static TwipRect grownBy(const TwipRect& rect, Twips left, Twips top, Twips right, Twips bottom)
{
    auto move = [](Twips edge, std::int64_t distance) { return cut(edge + distance); };
    return {move(rect.left, -limitReach(left)), move(rect.top, -limitReach(top)), move(rect.right, limitReach(right)),
        move(rect.bottom, limitReach(bottom))};
}

TwipRect Border::adjustRectForGap(const TwipRect& object) const
{
    // Exchanged placement and unlisted numbers from files get no gap.
    if (!gapEnabled || (placement != Placement::outside && placement != Placement::inside))
        return object;
    // A negative gap makes the rectangle smaller, so inside lines move into the object.
    Twips gap = placement == Placement::outside ? getGap() : -getGap();
    auto gapFor = [&](bool needsOne) { return needsOne ? gap : 0; };
    // A shadow needs the gap at the right and bottom even without lines there. With a left line of
    // 20, a shadow and outside placement, the left, right and bottom edges move by 20 and the top
    // stays.
    return grownBy(object, gapFor(hasLine(leftLineStyle)), gapFor(hasLine(topLineStyle)),
        gapFor(hasLine(rightLineStyle) || hasDropShadow), gapFor(hasLine(bottomLineStyle) || hasDropShadow));
}

TwipRect Border::getOuterBounds(const TwipRect& object) const
{
    TwipRect bounds = adjustRectForGap(object);
    // Inside lines don't leave the object, so the rectangle reduced by the gap is dropped again.
    if (placement == Placement::inside)
        bounds = object;
    else if (placement == Placement::outsideExchanged)
        bounds = grownBy(bounds, getLineThickness(rightLineStyle), getLineThickness(bottomLineStyle),
            getLineThickness(leftLineStyle), getLineThickness(topLineStyle));
    else
        bounds = grownBy(bounds, getLineThickness(leftLineStyle), getLineThickness(topLineStyle),
            getLineThickness(rightLineStyle), getLineThickness(bottomLineStyle));
    // The shadow falls to the right and below. With outside single lines of 20 on all edges, left
    // and top grow by 20 + 20 = 40, right and bottom by 40 + 60 = 100.
    return hasDropShadow ? grownBy(bounds, 0, 0, shadowWidth, shadowWidth) : bounds;
}
