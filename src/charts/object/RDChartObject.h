#pragma once

#include "charts/object/RDChartDefinition.h"

// A chart in a section. Until a run gives it data, it is its own chart source and shows made-up numbers.
class RDChartObject final : public RDAnalysisObject, public DSChartSource {
public:
    RDChartObject(); // for loading
    RDChartObject(RDSection&, std::shared_ptr<RDChartDefinition>);
    ~RDChartObject() override;

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::chart; }
    KTString getKindName() const override { return u"Graph"; }
    KTString getDefaultToolTip() const override;

    // Null for a chart that was stored without one. Such a chart shows nothing, and is no chart source.
    RDChartDefinition* getChartDefinition() const { return static_cast<RDChartDefinition*>(getDefinition().get()); }
    std::optional<TwipSize> getPreferredSize() const override { return m_chartSize; }
    void setChartSize(TwipSize size) { m_chartSize = size; }

    void definitionChanged() override;
    KTCode setSection(RDSection*) override;
    KTCode finishLoading() override;

    // --- DSChartSource
    RDChartOptions& getOptions() override { return getChartDefinition()->getStyle().options; }
    ChartGraph& getGraph() override { return getChartDefinition()->getStyle().getGraph(); }
    DSChartValueGrid* getValueGrid() override { return m_sampleGrid.get(); }
    KTString getSubtitle() override { return getOptions().title(RDChartTitle::subtitle).text; }
    TwipSize getObjectSize() override { return getSize(); }
    bool isSingleSeries() override;
    bool detachesSlice() override { return false; }
    bool findDrillDownCell(std::int32_t&, std::int32_t&) override { return false; }
    DSChartWindow getDataWindow() override;
    KTString getNotice() override { return {}; }
    bool setDataWindow(DSChartWindow) override { return false; }

    KTRecordLayout getLayout() const override { return layout(); }
    static KTRecordLayout layout();

protected:
    KTCode storeComponents(KTRecordArchive&) const override;
    KTCode loadComponents(KTRecordArchive&) override;
    void dumpComponents(KTString& out) const override;

private:
    void rebuildSampleData();
    KTCode leavePageArea();

    TwipSize m_chartSize {1440, 1440};
    std::unique_ptr<DSChartValueGrid> m_sampleGrid;
};

void registerChartObject(); // lets reports with charts be loaded
