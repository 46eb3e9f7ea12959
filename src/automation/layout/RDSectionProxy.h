#pragma once

#include "automation/base/VCOMBases.h"
#include "automation/layout/SectionOptionMembers.h"
#include "interfaces/Enumerations.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

class RDSectionProxy : public VCOMProxyOf<RDSection>, public SectionOptionRows, private RDSectionEvents {
public:
    explicit RDSectionProxy(RDSection&);
    ~RDSectionProxy() override;

    KTCode check(VCOMGuard) const;

    KTString getName() const { return getObject().getName(); }
    KTCode setName(std::u16string_view);
    RDArea* getParent() const { return &getObject().getArea(); }
    std::int64_t getNumber() const;
    Twips getWidth() const { return getObject().getWidth(); }
    Twips getHeight() const { return getObject().getHeight(); }
    void setHeight(Twips);
    Twips getMinimumHeight() const { return getObject().getMinimumHeight(); }
    VCOMValue getRow(const FormatRow& row) const { return row.read(getObject().getSectionOptions()); }
    KTCode setRow(const FormatRow&, const VCOMValue&);
    KTResult<KTString> getConditionFormula(const Variant& which) const;
    KTCode setConditionFormula(const Variant& which, std::u16string_view text);

    // --- Objects (RDSectionProxyObjects.cpp)
    using Added = KTResult<Ref<KTProxy>>; // If there is no memory for it, the object isn't added.

    Ref<KTDualObject> getReportObjects() const;
    Added addFieldObject(const Variant& field, Twips left, Twips top);
    Added addBlobFieldObject(const Variant& field, Twips left, Twips top);
    Added addSpecialVarFieldObject(VXSpecialVarType, Twips left, Twips top);
    Added addSummaryFieldObject(const Variant& field, VXSummaryType, Twips left, Twips top, const Variant& second);
    Added addUnboundFieldObject(VXFieldValueType, Twips left, Twips top);
    Added addTextObject(std::u16string_view text, Twips left, Twips top, const Variant& formatText);
    Added addPictureObject(std::u16string_view path, Twips left, Twips top);
    Added addLineObject(Twips left, Twips top, Twips right, Twips bottom, const Variant& endSection);
    Added addBoxObject(Twips left, Twips top, Twips right, Twips bottom, const Variant& endSection);
    Added addSubreportObject(std::u16string_view name, Twips left, Twips top);
    Added importSubreport(std::u16string_view path, Twips left, Twips top);
    Added addCrossTabObject(Twips left, Twips top);
    Added addGraphObject(VXGraphDataType, Twips left, Twips top, const Variant& crossTab); // RDSectionProxyCharts.cpp
    KTCode deleteObject(const Variant&);

private:
    bool hasListeners() const override { return m_events.hasSinks(); }
    void fireFormat(DSDataContext&) override;
    RDSectionOptions copyOptions() const;

    Added insertNewObject(std::unique_ptr<RDReportObject>, TwipPoint, TwipSize);
    Added insertDrawing(std::unique_ptr<RDDrawingObject>);
    Added createFieldObject(RDFieldDefinition&, TwipPoint);
    Added createSubreportObject(RDReportDocument& subreport, TwipPoint);
    struct Outline {
        RDSection* section; // where it begins
        RDDrawingObject::Shape shape;
    };
    KTResult<Outline> makeOutline(TwipPoint start, TwipPoint end, const Variant& endSection) const;
    KTResult<RDReportObject*> findObjectToDelete(const Variant&) const;

    KTConnectionPoint m_events;
};
