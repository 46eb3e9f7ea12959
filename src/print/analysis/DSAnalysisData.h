#pragma once

#include "print/analysis/DSGridManager.h"
#include "print/analysis/DSObjectInstanceManager.h"
#include "print/datasource/DSObjectInstances.h"

class RDReportDocument;

// What a chart or map shows at one place of the report.
struct DSAnalysisPlace {
    std::shared_ptr<DSObjectInstance> instance;
    std::shared_ptr<DSGridValueBase> grid;
};

// The run-time data of one document's charts and maps. The document's DataSourceManager owns it.
class DSAnalysisData final : public DSObjectInstances {
public:
    static std::unique_ptr<DSObjectInstances> create(RDReportDocument&); // for RDUpperLayers
    explicit DSAnalysisData(RDReportDocument&);

    // Finds or computes the object's instance and values for the context's place, and binds one to the other.
    static KTResult<DSAnalysisPlace> findPlace(DSDataContext&, RDAnalysisObject&);

    DSGridManager grids;
    DSObjectInstanceManager instances;

    KTCode bindToValues(RDAnalysisObject&, DSDataContext&) override;
    void removeAllOf(RDAnalysisObject&) override;
    void resetInstancesOf(RDAnalysisObject&, bool keepStyled) override;
    void removeValuesOf(RDAnalysisObject& object) override { grids.removeGridsOfObject(object); }
    void updateMapsOf(RDAnalysisObject& object, std::uint32_t) override { instances.propagateStyle(object); }
    void removeDataSource(DSDataSourceBase&) override;
    void removeValuesOf(DSDataSource&) override;
    KTCode store(KTRecordArchive&) override;
    void load(KTRecordArchive&) override;

private:
    RDReportDocument& m_document;
};
