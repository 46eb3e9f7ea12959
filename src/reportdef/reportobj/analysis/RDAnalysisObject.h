#pragma once

#include "reportdef/fieldmgr/RDFollowed.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"
#include "reportdef/reportobj/pictures/RDGraphicObject.h"

class ChartHighlightingList;

// Defines the data that a chart or map shows. Several objects may share it. Subclasses add the appearance.
class RDAnalysisObjectDefinition : public KTObject {
public:
    explicit RDAnalysisObjectDefinition(RDReportDefinition&, std::unique_ptr<RDValueGridDefinitionBase> = nullptr);
    ~RDAnalysisObjectDefinition() override;

    RDReportDefinition& getReport() const { return m_report; }
    // The serial number is unique among existing definitions, except for those loaded from other files.
    std::uint16_t getSerialNumber() const { return m_serialNumber; }
    RDValueGridDefinitionBase* getValueGridDefinition() const { return m_valueGrid.get(); }
    virtual void setValueGridDefinition(std::unique_ptr<RDValueGridDefinitionBase>);

    bool canComputeWhileReading() const;
    virtual bool canComputeLookWhileReading() const { return true; } // false when colours depend on later values
    virtual const ChartHighlightingList* getHighlightingItems() const { return nullptr; } // null without items
    virtual void visitFields(RDFieldVisit&) const;
    virtual void upgradeAfterLoad() { }
    KTCode resolveAfterLoad();

    KTCode store(KTRecordArchive&) override;
    virtual KTCode load(KTRecordArchive&);
    virtual KTString dump() const; // lists everything that is stored
    static KTRecordLayout layout();

private:
    std::uint16_t getStoredGroupLevel() const { return m_valueGrid->getGroupLevel(); }
    RDValueGridKind getStoredKind() const { return m_valueGrid->getKind(); }
    void setSerialNumber(std::uint16_t);
    KTCode storeValueGrid(KTRecordArchive&) const;
    KTCode loadValueGrid(KTRecordArchive&);
    void dumpValueGrid(KTString& out) const;

    RDReportDefinition& m_report;
    std::unique_ptr<RDValueGridDefinitionBase> m_valueGrid;
    std::uint16_t m_serialNumber;
};

// A chart or a map. It is placed in the header or footer of the report or of a group, whose values it shows.
class RDAnalysisObject : public RDGraphicObject {
public:
    using RDGraphicObject::RDGraphicObject;
    RDAnalysisObject() = default;
    ~RDAnalysisObject() override;

    const std::shared_ptr<RDAnalysisObjectDefinition>& getDefinition() const { return m_definition; }
    void setDefinition(std::shared_ptr<RDAnalysisObjectDefinition> definition) { m_definition = std::move(definition); }
    RDValueGridDefinitionBase* getValueGridDefinition() const;
    std::optional<RDValueGridKind> getValueGridKind() const;
    RDAreaPair* getAreaPair() const { return m_areaPair.get(); }
    void setAreaPair(RDAreaPair*); // ignores the page and details pairs

    // --- Run-time data of the object
    KTCode discardRuntimeInstances();
    KTCode invalidateRuntimeInstances(bool keepCurrent);

    virtual void definitionChanged() { }
    bool isCompositeQuery() const override { return true; }
    bool isNotCompositeQuery() const override;
    bool isSingleUseField() const override;
    bool hasDataDependentContent() const override;
    KTCode setSection(RDSection*) override;
    void visitConditionFormulas(RDFieldVisit&) const override;
    KTCode prepareDataSource(DSDataContext&, bool& isReady) override;
    KTCode finishLoading() override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    std::optional<KTRecordLayout> getPageLayout() const override;
    static KTRecordLayout layout();

    // --- For designers
    KTCode invalidateInstancesOnly(bool keepCurrent);
    KTCode passToMapInstances(std::uint32_t value);
    // Copies the appearance of the source. The copy belongs to no group until it is placed.
    RDAnalysisObject(const RDAnalysisObject& source, std::shared_ptr<RDAnalysisObjectDefinition>);
    std::uint16_t getGroupLevel() const;

protected:
    void onLoaded() override;

private:
    std::uint8_t getPageDataKind() const;

    RDFollowed<RDAreaPair> m_areaPair {*this};
    std::shared_ptr<RDAnalysisObjectDefinition> m_definition;
};
