#pragma once

#include "reportdef/reportobj/RDReportObject.h"

// Lines and boxes. They may end in a later section than the one where they begin.
class RDDrawingObject : public RDReportObject {
public:
    struct Shape {
        TwipPoint start;
        RDSection* endSection = nullptr; // null means the section where it begins
        TwipPoint end;
        VXLineStyle lineStyle = vxLSSingleLine;
        Twips lineWidth = 20;
        std::uint32_t lineColour = 0;
        bool extendsToBottomOfSection = false;
    };

    ~RDDrawingObject() override;

    bool isSingleUseField() const override { return false; }
    KTString getDefaultToolTip() const override;

    RDSection* getEndSection() const { return m_endSection; } // null until all sections are loaded
    void setEndSection(RDSection*); // also registers the object with that section
    // The end section is being destroyed.
    void dependeeChanged(KTObject& sender, const KTChange&) override;
    TwipPoint endPoint; // in the end section
    bool extendsToBottomOfSection = false;

    Twips getLineWidth() const { return getDesignedAdornment()->lineWidth; }
    virtual VXLineStyle getLineStyle() const = 0;
    virtual void setLineStyle(VXLineStyle) = 0;

    static KTRecordLayout layout();

protected:
    RDDrawingObject() = default;
    RDDrawingObject(RDSection&, const Shape&);
    KTCode resolveEndSection(); // fails with notSupported without a section
    void changeBorder(const std::function<void(RDAdornmentTypeInstance&)>&); // changes the border in effect

    // --- Corrections of loaded values
    bool endsInOwnSection() const { return m_endSection == getSection(); }
    void orderHorizontally();
    void orderVertically(); // also keeps both ends inside their sections
    void measureWidth(); // these two compute the size from the ends
    void measureHeight();

private:
    std::int16_t getEndSectionIndex() const;
    void setEndSectionIndex(std::int16_t index) { m_endSectionIndex = index; }

    RDSection* m_endSection = nullptr;
    std::int16_t m_endSectionIndex = -1; // as stored, until the section is known
};

class RDLineObject final : public RDDrawingObject {
public:
    RDLineObject() = default;
    RDLineObject(RDSection&, const Shape&);

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::line; }
    KTString getKindName() const override { return u"Line"; }
    bool isHorizontal() const { return m_isHorizontal; } // otherwise it is vertical
    VXLineStyle getLineStyle() const override;
    void setLineStyle(VXLineStyle) override;

    KTRecordLayout getLayout() const override { return layout(); }
    std::optional<KTRecordLayout> getPageLayout() const override;
    KTCode finishLoading() override; // also orders its ends
    static KTRecordLayout layout();

private:
    bool m_isHorizontal = false;
};

class RDBoxObject final : public RDDrawingObject {
public:
    struct Style {
        std::uint32_t fillColour = RDAdornmentTypeInstance::noColour;
        bool hasDropShadow = false;
        bool closesAtPageBreak = true;
    };

    RDBoxObject() = default;
    RDBoxObject(RDSection&, const Shape&, const Style&);

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::box; }
    KTString getKindName() const override { return u"Box"; }
    VXLineStyle getLineStyle() const override;
    void setLineStyle(VXLineStyle) override; // of all edges

    bool closesAtPageBreak = true;

    KTRecordLayout getLayout() const override { return layout(); }
    std::optional<KTRecordLayout> getPageLayout() const override;
    KTCode finishLoading() override;
    static KTRecordLayout layout();
};
