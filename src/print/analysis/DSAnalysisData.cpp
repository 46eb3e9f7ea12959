/*
 * Joins the value grids and the object instances of one document, and passes removals and storage
 * on to the two managers. A lookup starts from the chart or map: its report definition leads to
 * this object, then the grid and the instance are found and bound. Storing and loading go through
 * the instances first and the grids second, and that order has to stay the same on both sides.
 */
#include "print/analysis/DSAnalysisData.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "print/analysis/DSAnalysisRecordType.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"

std::unique_ptr<DSObjectInstances> DSAnalysisData::create(RDReportDocument& document)
{
    return std::make_unique<DSAnalysisData>(document);
}

DSAnalysisData::DSAnalysisData(RDReportDocument& document)
    : m_document(document)
{
}

KTResult<DSAnalysisPlace> DSAnalysisData::findPlace(DSDataContext& context, RDAnalysisObject& object)
{
    RDReportDefinition* report = object.getReport();
    auto* data = report ? static_cast<DSAnalysisData*>(report->getObjectInstances()) : nullptr;
    // An object outside a report, or in one without run-time data, ends here with notSupported.
    if (!data)
        return KTRStoreError(codes::notSupported);
    DSAnalysisPlace place;
    place.grid = TRY(data->grids.getGrid(context, object));
    place.instance = TRY(data->instances.findInstance(context, object));
    place.instance->setValueGrid(place.grid.get());
    return place;
}

KTCode DSAnalysisData::bindToValues(RDAnalysisObject& object, DSDataContext& context)
{
    // The binding is a side effect of the search, so only the code is passed on.
    return findPlace(context, object).code();
}

void DSAnalysisData::removeAllOf(RDAnalysisObject& object)
{
    instances.removeInstancesOfObject(object);
    grids.removeGridsOfObject(object);
}

void DSAnalysisData::resetInstancesOf(RDAnalysisObject& object, bool keepStyled)
{
    instances.discardInstanceCaches(object, DSObjectInstanceManager::KeepStyled {keepStyled});
}

void DSAnalysisData::removeDataSource(DSDataSourceBase& source)
{
    instances.removeDataSource(source);
    grids.removeGridsOfDataSource(source);
}

// The instances stay, unlike in removeDataSource, so their styles survive while the values are
// computed again.
void DSAnalysisData::removeValuesOf(DSDataSource& source) { grids.removeGridsOfDataSource(source); }

KTCode DSAnalysisData::store(KTRecordArchive& archive)
{
    const std::vector<DSDataSourceBase*> sources = DataSourceManager::of(m_document).getDataSourcesInStoredOrder();
    TRY(instances.store(archive, sources));
    return grids.store(archive, sources);
}

void DSAnalysisData::load(KTRecordArchive& archive)
{
    // Errors are dropped here, so a document with unreadable instances still gets its grids.
    if (archive.isTSLVRecordOfType(DSAnalysisRecordType::instancesStream) && instances.load(archive).failed())
        KTRIgnoreError();
    const std::vector<DSDataSourceBase*> sources = DataSourceManager::of(m_document).getDataSourcesInStoredOrder();
    if (archive.isTSLVRecordOfType(DSAnalysisRecordType::gridsStream) && grids.load(archive, sources).failed())
        KTRIgnoreError();
}
