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

    // --- Does the type show these fields? Whoever changes the fields or the type asks here.
    bool fitsData(const RDChartOptions&) const; // a chart of their type can show the data
    bool hasRoomFor(std::size_t newConditions, std::size_t newValues) const;
    bool mayShowEachRecord(bool isOn) const; // in place of groups, or the other way round
    KTString describeMissingFields() const; // without which the chart shows nothing; empty if it has them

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
    RDChartOptions::DataShape getDataShape() const;
    static KTRecordLayout chartLayout();
    KTCode storeContents(KTRecordArchive&) const;
    KTCode loadContents(KTRecordArchive&);

    std::shared_ptr<RDChartStyle> m_style;
};

// Returns the type that reports of the oldest format mean by a number; notSupported for an unknown one.
KTResult<DSChartType> convertOldGraphType(std::int32_t oldCode);
