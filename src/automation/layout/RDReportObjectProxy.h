#pragma once

#include "automation/base/VCOMBases.h"
#include "automation/layout/FormatRows.h"
#include "interfaces/IReportObjectFront.h"
#include "messages/automation.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

// Tests the guards `design` and `changeable` against the state of a section; it passes all others.
KTCode checkSection(const RDSection*, VCOMGuard);
// Makes the section at least that high, and notifies the host if it grows.
void growSection(RDSection&, Twips height);
// Changes what an object shows, or how. The frame of a text that the host hasn't sized follows it, and that of a field
// grows. Numbers keep their width, since they are aligned at the right edges. If the host has put only a width, the
// height still follows.
KTCode changeContent(RDReportObject&, const std::function<KTCode()>& change);
// Renames an area, a section or an object, and notifies the host. `rename` returns false when the name is taken.
KTCode renameElement(RDNamedObjectWithProxy&, std::u16string_view name, const std::function<bool()>& rename);

// The members that the objects of all kinds have.
class RDReportObjectProxy : public VCOMProxyOf<RDReportObject> {
protected:
    using Conversion = FormatRow::Conversion;
    static constexpr RDFormatFamily ofBorder = RDFormatFamily::border;
    static constexpr RDFormatFamily ofObject = RDFormatFamily::objectFormat;
    static constexpr FormatRow::Accepted lineStyles {vxLSNoLine, vxLSDotLine, codes::invalidLineStyle};

public:
    using VCOMProxyOf::VCOMProxyOf;

    KTCode check(VCOMGuard) const;

    static constexpr FormatRow leftLineStyle {ofBorder, "leftLineStyle", lineStyles};
    static constexpr FormatRow rightLineStyle {ofBorder, "rightLineStyle", lineStyles};
    static constexpr FormatRow topLineStyle {ofBorder, "topLineStyle", lineStyles};
    static constexpr FormatRow bottomLineStyle {ofBorder, "bottomLineStyle", lineStyles};
    static constexpr FormatRow enableTightHorizontal {ofBorder, "tightHorizontal"};
    static constexpr FormatRow hasDropShadow {ofBorder, "hasDropShadow"};
    static constexpr FormatRow backColor {ofBorder, "backgroundColour", {}, {}, Conversion::colourOrNone};
    static constexpr FormatRow borderColor {ofBorder, "borderColour", {}, {}, Conversion::colourOrNone};
    static constexpr FormatRow suppress {ofObject, "visible", {}, {}, Conversion::negated};
    static constexpr FormatRow closeAtPageBreak {ofObject, "splitAdornment", {}, {}, Conversion::negated};
    static constexpr FormatRow keepTogether {ofObject, "keepTogether"};
    static constexpr FormatRow canGrow {ofObject, "canGrow"};
    static constexpr FormatRow horAlignment {
        ofObject, "horizontalAlignment", {vxDefaultAlign, vxJustified, codes::invalidAlignment}};
    static constexpr FormatRow cssClass {.place = ofObject, .property = "cssClass", .installsAlways = true};

    VCOMValue getRow(const FormatRow&) const;
    KTCode setRow(const FormatRow&, const VCOMValue&);

    KTString getName() const { return getObject().getName(); }
    KTCode setName(std::u16string_view);
    VXObjectKind getKind() const;
    RDSection* getParent() const { return getObject().getSection(); }

    Twips getLeft() const { return getOuterBounds().left; }
    KTCode setLeft(Twips);
    Twips getTop() const { return getOuterBounds().top; }
    KTCode setTop(Twips);
    Twips getWidth() const { return getObject().getWidth(); }
    KTCode setWidth(Twips);
    Twips getHeight() const { return getObject().getHeight(); }
    KTCode setHeight(Twips);

    VXRotationAngle getTextRotationAngle() const;
    KTCode setTextRotationAngle(VXRotationAngle);
    VXHyperlinkType getHyperlinkType() const { return getObject().getHyperlinkType(); }
    KTCode setHyperlinkType(VXHyperlinkType);
    KTString getHyperlinkText() const;
    void setHyperlinkText(std::u16string_view);

    KTResult<KTString> getConditionFormula(const Variant& type) { return getFormula(type, &isOfAnyObject); }
    KTCode setConditionFormula(const Variant& type, std::u16string_view text)
    {
        return setFormula(type, text, &isOfAnyObject);
    }

protected:
    static constexpr Twips leastExtent = 60;

    // Each interface has its own set of condition formulas.
    using Accepts = bool (*)(const RDConditionFormulaRow&);
    static bool isOfAnyObject(const RDConditionFormulaRow&); // those of the border and the object format
    static bool isOfTextOrPicture(const RDConditionFormulaRow&);
    KTResult<KTString> getFormula(const Variant& type, Accepts);
    KTCode setFormula(const Variant& type, const KTString& text, Accepts);
    virtual void storeFormula(const RDConditionFormulaRow&, const KTString& text);
    // An event has a copy of most formats. The formulas of the others can be changed only in the design.
    virtual VCOMGuard getGuardOf(const RDConditionFormulaRow&) const { return VCOMGuard::changeable; }

    TwipRect getOuterBounds() const;
    KTCode place(TwipRect); // also keeps the end of a line or box in step
    KTCode resize(const TwipRect&); // From then on, the object keeps the size that the host gives it.
    KTCode applyBorder(const RDAdornmentType&);
    KTCode applyObjectFormat(const RDReportObjectFormat&);
    // Notifies the host of a change of the design. A change in a format event is only noted for the job.
    void objectChanged(RDChange::Code, bool canGrow = false) const;
};

template <typename Object>
using RDObjectProxyOf = VCOMProxyOf<Object, RDReportObjectProxy>;

// An object's proxy has the interface of its kind, and IReportObject.
template <typename Bodies, template <typename> class Front>
void registerObjectProxy()
{
    registerProxy<Bodies, Front, IReportObjectFront<RDReportObjectProxy>>();
}

// registerLayoutProxies calls these.
void registerAreaProxy();
void registerSectionProxy();
void registerFieldObjectProxy();
void registerTextObjectProxy();
void registerDrawingObjectProxies();
void registerGraphicObjectProxies();
void registerSubreportObjectProxy();
void registerAlertProxy();
