#pragma once

#include "ktlib/drawing/KTTransform.h"
#include "ktlib/drawing/LogicalFont.h"
#include "platform/drawing/Pages.h"
#include "platform/drawing/Surface.h"

// Draws on a surface in twips. "Document" values are twips, "view" values device units.
//
// Text is always measured at 720 units an inch, never on the surface itself, and drawn where it was measured: lines
// break at the same places on a screen, in a picture and in print.
class KTPort {
public:
    // An empty port draws nothing and maps as a printer does.
    KTPort();
    // The surface must outlive the port.
    explicit KTPort(plat::Surface&, KTRatio magnification = {});
    explicit KTPort(plat::Pages&);
    KTPort(const KTPort&) = delete;
    KTPort& operator=(const KTPort&) = delete;

    void attach(plat::Surface&, KTRatio magnification = {});
    void detach();
    plat::Surface& getSurface() const { return *m_surface; }

    // Returns whether measured widths are already in this port's device units.
    bool isMeasuringDevice() const;

    // --- Mapping. The offset doesn't apply to sizes.
    plat::Point docPtToViewPt(TwipPoint point) const { return {m_transform.mapX(point.x), m_transform.mapY(point.y)}; }
    plat::Rect docRectToViewRect(const TwipRect&) const;
    plat::Size docSizeToViewSize(TwipSize) const;
    TwipPoint viewPtToDocPt(plat::Point) const;
    TwipSize viewSizeToDocSize(plat::Size) const;
    void setOffset(TwipPoint offset) { m_transform.setOffset(offset); }
    const KTTransform& getTransform() const { return m_transform; }
    KTRatio getMagnification() const { return m_magnification; }
    TwipSize getTwipsPerPixel() const { return viewSizeToDocSize({1, 1}); }

    // --- Limits
    TwipPoint limitPoint(TwipPoint) const; // clamps it to the range that the surface can draw
    TwipRect limitRect(const TwipRect&) const;
    TwipRect getVisibleRect() const;
    void intersectClipRect(const TwipRect&);
    void intersectClipRect(Twips left, Twips top, Twips right, Twips bottom);

    // --- Drawing
    void save() { m_surface->save(); }
    void restore() { m_surface->restore(); }
    void fillRect(const TwipRect&, const plat::Brush&);
    plat::Pen selectPen(const plat::Pen&); // returns the previous pen; widths are in device units
    void moveTo(TwipPoint);
    void lineTo(TwipPoint);
    void setTextColor(plat::Colour colour) { m_surface->setTextColour(colour); }
    // The angle is 0, 90 or 270 degrees. Returns 0 without a font.
    std::int16_t selectFont(LogicalFont*, std::int32_t angle = 0);
    // Draws one line that starts or ends at a point on its upper edge. The clip rectangle is optional.
    void drawText(
        TwipPoint, std::u16string_view, const TwipRect* clip = nullptr, plat::TextAlign = plat::TextAlign::left);

    // --- Pages. These return 0 for ports without pages.
    std::int16_t startDoc(std::u16string_view name, std::u16string_view file = {});
    std::int16_t startPage();
    std::int16_t endPage();
    std::int16_t endDoc(bool abort);

private:
    std::unique_ptr<plat::Surface> m_none; // for empty ports
    plat::Surface* m_surface;
    plat::Pages* m_pages = nullptr;
    KTTransform m_transform;
    KTRatio m_magnification;
    LogicalFont* m_font = nullptr;
};
