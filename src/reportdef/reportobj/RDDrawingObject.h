#pragma once

#include "reportdef/reportobj/RDReportObject.h"

#include <functional>

// Lines and boxes. They may end in a later section than the one where they begin.
class RDDrawingObject : public RDReportObject {
public:
    static const KTRuntimeClass runtimeClass;

    struct Shape {
        TwipPoint start;
        RDSection* endSection = nullptr; // null: the one where it begins
        TwipPoint end;
        VXLineStyle lineStyle = vxLSSingleLine;
        Twips lineWidth = 20;
        std::uint32_t lineColour = 0;
        bool extendsToBottomOfSection = false;
    };

    ~RDDrawingObject() override;

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }
    bool isDrawingObject() const override { return true; }
    bool isSingleUseField() const override { return false; }
    KTString getToolTipText() const override;

    RDSection* getEndSection() const { return m_endSection; } // null until the sections are there
    void setEndSection(RDSection*); // which then knows of the object
    void dependeeChanged(KTObject& sender, std::uint16_t code, void* data) override; // the section is going
    TwipPoint endPoint; // in the end section
    bool extendsToBottomOfSection = false;

    Twips getLineWidth() const { return getDesignedAdornment()->lineWidth; }
    virtual VXLineStyle getLineStyle() const = 0;
    virtual void setLineStyle(VXLineStyle) = 0;

    static const KTRecordLayout& layout();

protected:
    RDDrawingObject() = default;
    RDDrawingObject(RDSection&, const Shape&);
    KTCode resolveEndSection(); // notSupported without a section
    void changeBorder(const std::function<void(RDAdornmentTypeInstance&)>&); // the one in effect

    // --- Corrections of what a file says
    bool endsInOwnSection() const { return m_endSection == getSection(); }
    void orderHorizontally();
    void orderVertically(); // and keeps both ends inside their sections
    void measureWidth(); // from the ends, as the next
    void measureHeight();

private:
    std::int16_t getEndSectionIndex() const;
    void setEndSectionIndex(std::int16_t index) { m_endSectionIndex = index; }

    RDSection* m_endSection = nullptr;
    std::int16_t m_endSectionIndex = -1; // as stored, until the section is known
};

class RDLineObject final : public RDDrawingObject {
public:
    static const KTRuntimeClass runtimeClass;

    RDLineObject() = default;
    RDLineObject(RDSection&, const Shape&);

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }
    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::line; }
    bool isLineObject() const override { return true; }
    KTString getKindName() const override { return u"Line"; }
    bool isHorizontal() const { return m_isHorizontal; } // else vertical
    VXLineStyle getLineStyle() const override;
    void setLineStyle(VXLineStyle) override;

    const KTRecordLayout& getLayout() const override { return layout(); }
    const KTRecordLayout* getPageLayout() const override;
    KTCode finishLoading() override; // and brings its ends into order
    static const KTRecordLayout& layout();

private:
    bool m_isHorizontal = false;
};

class RDBoxObject final : public RDDrawingObject {
public:
    static const KTRuntimeClass runtimeClass;

    RDBoxObject() = default;
    RDBoxObject(RDSection&, const Shape&, std::uint32_t fillColour, bool hasDropShadow, bool closesAtPageBreak);

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }
    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::box; }
    bool isBoxObject() const override { return true; }
    KTString getKindName() const override { return u"Box"; }
    VXLineStyle getLineStyle() const override;
    void setLineStyle(VXLineStyle) override; // of all edges

    bool closesAtPageBreak = true;

    const KTRecordLayout& getLayout() const override { return layout(); }
    const KTRecordLayout* getPageLayout() const override;
    KTCode finishLoading() override;
    static const KTRecordLayout& layout();
};
