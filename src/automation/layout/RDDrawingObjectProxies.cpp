// Lines and boxes. Hosts move their corners, of which the second lies in the end section.
#include "automation/layout/RDReportObjectProxy.h"
#include "interfaces/IBoxObjectFront.h"
#include "interfaces/ILineObjectFront.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDTwips.h"

namespace {

// The styles for which setLineThickness accepts no thickness but 0.
bool hasGaps(VXLineStyle style) { return style == vxLSDashLine || style == vxLSDotLine; }

// Subtracts in 64 bits so that extreme coordinates can't overflow. An end before the start gives a
// negative length and counts as too short: from 100 to 50 is -50.
bool isShorterThan(Twips least, Twips start, Twips end) { return std::int64_t {end} - start < least; }

// What lines and boxes have in common: the second corner, the end section, the thickness and the
// way both corners are moved. The derived classes check the limits of their own shape and then
// call moveCorners.
class RDDrawingObjectProxy : public RDObjectProxyOf<RDDrawingObject> {
public:
    using VCOMProxyOf::VCOMProxyOf;

    // The colour of the line is kept as the border colour; hosts just know it by another name.
    static constexpr FormatRow lineColor = borderColor;

    Twips getRight() const { return getObject().endPoint.x; }
    Twips getBottom() const { return getObject().endPoint.y; }
    KTResult<RDSection*> getEndSection() const;
    VXLineStyle getLineStyle() const { return getObject().getLineStyle(); }
    Twips getLineThickness() const { return getBorder().lineWidth; }
    KTCode setLineThickness(Twips);
    bool getExtendToBottomOfSection() const { return getObject().extendsToBottomOfSection; }
    void setExtendToBottomOfSection(bool);

protected:
    const RDAdornmentTypeInstance& getBorder() const { return getObject().getAdornment().get(); }
    TwipPoint getStart() const { return getObject().getPosition(); }
    // Decides whether the two y values may be compared. The second one counts from the top of the
    // end section, so in different sections their difference says nothing about the height.
    bool endsInOwnSection() const { return getObject().getEndSection() == getParent(); }
    KTCode moveCorners(TwipPoint start, TwipPoint end);
    KTCode moveBottom(Twips);
    KTCode setStyleOfSides(std::initializer_list<const FormatRow*>, VXLineStyle);
};

KTResult<RDSection*> RDDrawingObjectProxy::getEndSection() const
{
    // Without an end section the second corner has no place to refer to, so the host gets an error
    // and not a null section.
    if (RDSection* section = getObject().getEndSection())
        return section;
    return refusals::objectGone;
}

KTCode RDDrawingObjectProxy::moveCorners(TwipPoint start, TwipPoint end)
{
    // With corners in different sections the end can have the smaller y. The distance is therefore
    // taken as positive: a start of 500 and an end of 200 give a bottom of 800, so that place gets
    // an upright rectangle.
    const Twips bottom = toTwips(start.y + std::abs(std::int64_t {end.y} - start.y));
    TRY(place({start.x, start.y, end.x, bottom}));
    if (RDSection* endSection = getObject().getEndSection(); endSection && !endsInOwnSection()) {
        getObject().endPoint.y = end.y;
        reportChanged(getReportDocument());
        growSection(*endSection, end.y);
    }
    return success;
}

KTCode RDDrawingObjectProxy::moveBottom(Twips bottom)
{
    // The least extent applies only within one section. Across sections any bottom from 0 up is
    // accepted.
    if (bottom < 0 || (endsInOwnSection() && isShorterThan(leastExtent, getStart().y, bottom)))
        return refusals::invalidArgument;
    return moveCorners(getStart(), {getRight(), bottom});
}

KTCode RDDrawingObjectProxy::setLineThickness(Twips thickness)
{
    constexpr Twips thickest = 70;
    // Solid styles take 0 to 70, dashed and dotted ones only 0.
    if (thickness < 0 || thickness > (hasGaps(getLineStyle()) ? 0 : thickest))
        return refusals::invalidArgument;
    // The border is changed on a copy and handed over whole, so applyBorder decides whether the
    // object takes it.
    RDAdornmentType border = getObject().getAdornment();
    border.change().lineWidth = thickness;
    return applyBorder(border);
}

KTCode RDDrawingObjectProxy::setStyleOfSides(std::initializer_list<const FormatRow*> sides, VXLineStyle style)
{
    if (style == vxLSDoubleLine)
        return refusals::invalidArgument;
    // Goes before the style, so that a dashed or dotted line never has a thickness. The old style
    // is still in force here, and 0 is within the limits of each.
    if (hasGaps(style))
        TRY(setLineThickness(0));
    for (const FormatRow* side : sides)
        TRY(setRow(*side, style));
    return success;
}

void RDDrawingObjectProxy::setExtendToBottomOfSection(bool extends)
{
    getObject().extendsToBottomOfSection = extends;
    objectChanged(RDChange::objectAttribute, getObject().isGrowable());
}

// --- Lines

class RDLineObjectProxy : public VCOMProxyOf<RDLineObject, RDDrawingObjectProxy> {
public:
    using VCOMProxyOf::VCOMProxyOf;

    KTCode setLeft(Twips);
    KTCode setRight(Twips);
    KTCode setTop(Twips);
    // Both ends of a horizontal line have the same y, so moving its bottom moves the whole line.
    KTCode setBottom(Twips bottom) { return isHorizontal() ? setTop(bottom) : moveBottom(bottom); }
    KTCode setLineStyle(VXLineStyle style)
    {
        // A line consists of one side only, so without a style nothing of it would be left to see.
        if (style == vxLSNoLine)
            return refusals::invalidArgument;
        // A horizontal line is kept as the top side of its border, a vertical one as the left
        // side.
        return setStyleOfSides({isHorizontal() ? &topLineStyle : &leftLineStyle}, style);
    }

private:
    bool isHorizontal() const { return getObject().isHorizontal(); }
};

KTCode RDLineObjectProxy::setLeft(Twips left)
{
    // Moving the left end of a horizontal line changes its length, so it must stay long enough. A
    // vertical line has no width to check and moves as a whole, which is why both x values below
    // become left.
    if (left < 0 || (isHorizontal() && isShorterThan(leastExtent, left, getRight())))
        return refusals::invalidArgument;
    return moveCorners({left, getStart().y}, {isHorizontal() ? getRight() : left, getBottom()});
}

KTCode RDLineObjectProxy::setRight(Twips right)
{
    // The limit is the width of the section that holds the start. For a vertical line right and
    // left are the same, so the call goes on to setLeft.
    if (right > getParent()->getWidth() || (isHorizontal() && isShorterThan(leastExtent, getStart().x, right)))
        return refusals::invalidArgument;
    return isHorizontal() ? moveCorners(getStart(), {right, getBottom()}) : setLeft(right);
}

KTCode RDLineObjectProxy::setTop(Twips top)
{
    // A vertical line gets longer or shorter and needs the least extent, but only where both y
    // values count from the same section. A horizontal line takes its second y along.
    if (top < 0 || (!isHorizontal() && endsInOwnSection() && isShorterThan(leastExtent, top, getBottom())))
        return refusals::invalidArgument;
    return moveCorners({getStart().x, top}, {getRight(), isHorizontal() ? top : getBottom()});
}

// --- Boxes

class RDBoxObjectProxy : public VCOMProxyOf<RDBoxObject, RDDrawingObjectProxy> {
public:
    using VCOMProxyOf::VCOMProxyOf;

    static constexpr FormatRow fillColor = backColor;

    KTCode setLeft(Twips);
    KTCode setTop(Twips);
    KTCode setRight(Twips);
    KTCode setBottom(Twips bottom) { return moveBottom(bottom); }
    KTResult<RDSection*> getBottomRightSection() const { return getEndSection(); }
    KTCode setLineStyle(VXLineStyle style)
    {
        return setStyleOfSides({&leftLineStyle, &rightLineStyle, &topLineStyle, &bottomLineStyle}, style);
    }
    bool getHasDropShadow() const { return getBorder().hasDropShadow; }
    KTCode setHasDropShadow(bool has)
    {
        // A rounded box has no shadow: it is refused here, and setCorner removes one that is
        // already there.
        return has && isRounded() ? KTRStoreError(codes::roundedBoxHasNoShadow) : setRow(hasDropShadow, has);
    }
    bool getCloseAtPageBreak() const { return getObject().closesAtPageBreak; }
    KTCode setCloseAtPageBreak(bool);
    Twips getCornerEllipseHeight() const { return getBorder().cornerSize.height; }
    KTCode setCornerEllipseHeight(Twips height)
    {
        return height < 0 ? refusals::invalidArgument : setCorner(&TwipSize::height, height);
    }
    Twips getCornerEllipseWidth() const { return getBorder().cornerSize.width; }
    KTCode setCornerEllipseWidth(Twips width) { return setCorner(&TwipSize::width, width); }

private:
    // Both lengths must be positive; a width of 200 with a height of 0 still leaves square
    // corners.
    bool isRounded() const { return getCornerEllipseWidth() > 0 && getCornerEllipseHeight() > 0; }
    KTCode setCorner(Twips TwipSize::*, Twips);
};

KTCode RDBoxObjectProxy::setLeft(Twips left)
{
    if (left < 0 || left > getRight())
        return refusals::invalidArgument;
    // The second corner stays where it is, so the box is resized and not moved.
    return moveCorners({left, getStart().y}, getObject().endPoint);
}

KTCode RDBoxObjectProxy::setTop(Twips top)
{
    // A top below the bottom is only wrong within one section; across sections the two values have
    // different origins.
    if (endsInOwnSection() && top > getBottom())
        return refusals::invalidArgument;
    if (top < 0)
        return KTRStoreError(codes::invalidNegativeValue);
    return moveCorners({getStart().x, top}, getObject().endPoint);
}

KTCode RDBoxObjectProxy::setRight(Twips right)
{
    // The right edge is limited by the section in which the box ends, so the call fails if that
    // section is gone.
    if (isShorterThan(leastExtent, getStart().x, right) || right > TRY(getEndSection())->getWidth())
        return refusals::invalidArgument;
    return moveCorners(getStart(), {right, getBottom()});
}

KTCode RDBoxObjectProxy::setCloseAtPageBreak(bool closes)
{
    // Rounded boxes have to close at page breaks, so the corners must be made square before this
    // can be switched off.
    if (!closes && isRounded())
        return KTRStoreError(codes::roundedBoxMustClose);
    // The object has a flag of its own, which getCloseAtPageBreak reads, besides the row that is
    // set below.
    if (std::exchange(getObject().closesAtPageBreak, closes) != closes)
        reportChanged(getReportDocument());
    return setRow(closeAtPageBreak, closes);
}

KTCode RDBoxObjectProxy::setCorner(Twips TwipSize::*which, Twips length)
{
    if (getBorder().cornerSize.*which == length)
        return success;
    RDAdornmentType border = getObject().getAdornment();
    border.change().cornerSize.*which = length;
    // One positive length is enough for the shadow to go, although isRounded asks for both.
    if (length > 0) {
        border.change().hasDropShadow = false;
        TRY(setRow(closeAtPageBreak, true));
    }
    return applyBorder(border);
}

} // namespace

void registerDrawingObjectProxies()
{
    registerObjectProxy<RDLineObjectProxy, ILineObjectFront>();
    registerObjectProxy<RDBoxObjectProxy, IBoxObjectFront>();
}
