#pragma once

#include "charts/object/RDChartStyle.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"

// Says which data a chart shows, and which style draws it.
class RDChartDefinition : public RDAnalysisObjectDefinition {
public:
    RDChartDefinition(RDReportDefinition&, std::unique_ptr<RDValueGridDefinitionBase>, std::shared_ptr<RDChartStyle>);
    ~RDChartDefinition() override;
    // Returns a definition whose style has that type and the look of its template.
    static std::shared_ptr<RDChartDefinition> create(RDReportDefinition&, std::unique_ptr<RDValueGridDefinitionBase>,
        RDChartSubtype = RDChartSubtype::sideBySideBar);

    RDChartStyle& getStyle() const { return *m_style; }
    void setStyle(std::shared_ptr<RDChartStyle>); // never null
    void setValueGridDefinition(std::unique_ptr<RDValueGridDefinitionBase>) override;

    bool fitsData(const RDChartOptions&) const; // a chart of their type can show the data
    void applyChartType(); // after the style's type or its colour mode was changed
    void followValueGrid(); // fits the highlighting, the arrangement and the generated titles to the chart's fields
    void updateDefaultTitles();

    const ChartHighlightingList* getHighlightingItems() const override { return m_style->getHighlightingItems(); }
    bool canComputeLookWhileReading() const override;
    void upgradeAfterLoad() override;

    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&) override; // records no error when the definition is missing
    KTString dump() const override;

private:
    static KTRecordLayout chartLayout();
    KTCode storeContents(KTRecordArchive&) const;
    KTCode loadContents(KTRecordArchive&);

    std::shared_ptr<RDChartStyle> m_style;
};

// Returns the type that reports of the oldest format mean by a number; notSupported for an unknown one.
KTResult<DSChartType> convertOldGraphType(std::int32_t oldCode);
