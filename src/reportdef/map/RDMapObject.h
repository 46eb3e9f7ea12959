#pragma once

#include "reportdef/map/RDMapStyle.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"

// The data of a map and the style in which it is drawn.
class RDMapDefinition final : public RDAnalysisObjectDefinition {
public:
    explicit RDMapDefinition(RDReportDefinition&, std::unique_ptr<RDValueGridDefinitionBase> = nullptr);
    ~RDMapDefinition() override;

    RDFieldDefinition* getValueField() const { return m_field.get(); } // only loaded and stored again
    void setValueField(RDFieldDefinition* field) { m_field.set(field); }
    RDMapStyle& getStyle() const { return *m_style; }

    void dependeeChanged(KTObject& sender, const KTChange&) override;
    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&) override; // returns recordNotFound when the map has no definition
    KTString dump() const override;

    // --- For designers
    void setStyle(std::shared_ptr<RDMapStyle>); // null gives it a new one

private:
    static KTRecordLayout headLayout();

    RDFieldUse<> m_field {*this};
    std::shared_ptr<RDMapStyle> m_style;
};

// A map in a section.
class RDMapObject final : public RDAnalysisObject {
public:
    RDMapObject() = default; // for loading

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::map; }
    KTString getKindName() const override { return u"Map"; }
    KTString getDefaultToolTip() const override;

    // Null for a map that was stored without one. Such a map shows nothing.
    RDMapDefinition* getMapDefinition() const { return castTo<RDMapDefinition>(getDefinition().get()); }
    std::optional<TwipSize> getPreferredSize() const override { return m_mapSize; }

    KTRecordLayout getLayout() const override { return layout(); }
    static KTRecordLayout layout();

    // --- For designers
    RDMapObject(RDSection&, std::shared_ptr<RDMapDefinition>);

protected:
    KTCode storeComponents(KTRecordArchive&) const override;
    KTCode loadComponents(KTRecordArchive&) override;
    void dumpComponents(KTString& out) const override;

private:
    TwipSize m_mapSize {1440, 1440};
};

void registerMapObject(); // lets reports with maps be loaded
