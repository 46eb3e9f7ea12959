#pragma once

#include "charts/object/RDChartDefinition.h"
#include "print/analysis/DSObjectInstance.h"

// A chart at one place of the report: the chart source that offers the values of that place.
class DSChartInstance final : public DSObjectInstance, public DSChartSource {
public:
    explicit DSChartInstance(DSObjectInstanceKey = {});

    KTString groupName; // of the group that it is printed in, for the generated subtitle

    RDChartStyle& getStyle() const; // its own, or else that of the definition
    bool hasStyle() const override { return m_style != nullptr; }
    void copyStyleFrom(const RDAnalysisObjectDefinition&) override;

    // --- DSChartSource
    RDChartOptions& getOptions() override { return getStyle().options; }
    ChartGraph& getGraph() override { return getStyle().getGraph(); }
    DSChartValueGrid* getValueGrid() override { return static_cast<DSChartValueGrid*>(getBoundGrid()); }
    KTString getSubtitle() override;
    TwipSize getObjectSize() override { return getKey().reportObject->getSize(); }
    bool isSingleSeries() override { return getValues().isSingleSeries(); }
    bool detachesSlice() override;
    bool findDrillDownCell(std::int32_t& row, std::int32_t& column) override;
    DSChartWindow getDataWindow() override;
    KTString getNotice() override;
    bool setDataWindow(DSChartWindow) override;

    // Bar and line charts may show a part of their grid. The window counts only while this is set.
    bool hasRange = false;

    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&) override;

    // --- For designers
    void setChartStyle(std::shared_ptr<RDChartStyle>);

private:
    struct Record;

    RDChartDefinition& getChartDefinition() const { return static_cast<RDChartDefinition&>(*getDefinition()); }
    const RDValueGridDefinitionBase& getValues() const { return *getDefinition()->getValueGridDefinition(); }
    DSChartWindow getWholeWindow();

    std::shared_ptr<RDChartStyle> m_style;
    DSChartWindow m_range;
};
