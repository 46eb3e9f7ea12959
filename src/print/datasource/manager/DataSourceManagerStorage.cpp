// Completing the data of a report before it is saved, and the streams that hold its data sources and parameters.

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/datasource.h"
#include "platform/files/Access.h"
#include "print/crosstab/DSCrossTabGridManager.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSOlapResults.h"
#include "print/datasource/DSRecordType.h"
#include "print/datasource/manager/DSSubreportData.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/graphics/PFObjectInstanceManager.h"
#include "print/olap/DSOlapGridManager.h"
#include "print/parameters/DSReportParameters.h"
#include "print/records/SRRecordType.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

namespace {

constexpr std::uint16_t managerVersion = 0x0701;
constexpr std::uint16_t parametersVersion = 0x0700;
constexpr std::size_t maxStoredDataSources = INT16_MAX; // the main report names them by an index of 16 bits

struct Stream {
    const char16_t* name;
    std::uint16_t version;
};
constexpr Stream dataSourceStream {u"DataSourceManager", managerVersion};
constexpr Stream parameterStream {u"ReportParametersStream", parametersVersion};

using ArchiveAction = std::function<KTCode(KTRecordArchive&)>;

// Writes one stream from opening to closing; the action adds its records between the header and
// the compression. The first step that fails ends the work with its code, so the stream counts as
// written only if closing it succeeds too.
KTCode writeStream(RDReportDocument& document, Stream stream, std::uint32_t number, const ArchiveAction& write)
{
    using namespace plat::access;
    auto file = document.openStream(number, create | readWrite | exclusive, stream.name);
    if (!file)
        return KTRStoreError(codes::memoryFull);
    KTRecordArchive archive(*file, stream.version, RDReportDocument::savedDataFormat, &document);
    TRY(archive.storeStreamHeader());
    TRY(write(archive));
    TRY(archive.compress());
    return file->close();
}

// Counterpart of writeStream. The format comes from the caller, since a stream that is read can
// have another one than the savedDataFormat used for writing. An uncompressed stream goes straight
// to the action, with no header to load and no decompression to end.
KTCode readStream(
    RDReportDocument& document, Stream stream, std::uint32_t number, std::uint16_t format, const ArchiveAction& read)
{
    auto file = document.openStream(number, plat::access::exclusive, stream.name);
    if (!file)
        return KTRStoreError(codes::fileNotFound);
    KTRecordArchive archive(*file, stream.version, format, &document);
    if (!archive.isCompressed())
        return read(archive);
    TRY(archive.loadStreamHeader());
    TRY(read(archive));
    return archive.endDecompress();
}

// First record of the data source stream. The count tells load how many data sets follow, and the
// flag whether a picture cache stands between them and the end record.
struct ManagerRecord {
    std::uint16_t dataSetCount = 0;
    bool hasPictureCache = false;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&ManagerRecord::dataSetCount>("dataSetCount"),
            stored<&ManagerRecord::hasPictureCache>("hasPictureCache"),
        };
        return {DSRecordType::manager, managerVersion, 1, fields};
    }
};

// Stands before each stored data set. loadDataSet checks the levels before it creates a set from
// them.
struct DataSetRecord {
    std::uint16_t dataSourceCount = 0;
    std::uint16_t firstLevel = 0;
    std::uint16_t lastLevel = 0;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&DataSetRecord::dataSourceCount>("dataSourceCount"),
            stored<&DataSetRecord::firstLevel>("firstLevel"),
            stored<&DataSetRecord::lastLevel>("lastLevel"),
        };
        return {DSRecordType::dataSet, managerVersion, 1, fields};
    }
};

// Begins the parameter stream. Storing fills the first count and leaves the second at 0, while
// loading adds the two, so one loop reads both forms of the list.
struct ParameterListRecord {
    std::uint16_t count = 0;
    std::uint16_t secondCount = 0; // older writers divide the list in two

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&ParameterListRecord::count>("count"),
            stored<&ParameterListRecord::secondCount>("secondCount"),
            reserved<std::uint16_t {0}>(),
        };
        return {DSRecordType::reportParameterList, parametersVersion, 1, fields};
    }
};

// Records without fields that close a data set or a stream. Storing and loading use them at the
// same points, so a part added before one of them must be added on both sides.
constexpr KTRecordLayout endOfManager {DSRecordType::endOfManager, managerVersion, 0};
constexpr KTRecordLayout endOfDataSet {DSRecordType::endOfDataSet, managerVersion, 0};
constexpr KTRecordLayout endOfParameterList {DSRecordType::endOfReportParameterList, parametersVersion, 0};

// An on-demand subreport is read again when it is opened.
bool isSaved(DSDataSourceRef& reference)
{
    RDReportDocument& document = reference.getReportDocument();
    const RDSubreportObject* object = document.getMainReport().getDefinition().findSubreportObject(document);
    return reference.getDataSource() && !(object && object->isOnDemand);
}

// A data set without a report state has nothing that could be stored.
bool isStored(const std::unique_ptr<DSDataSet>& dataSet)
{
    // The stored number of data sets, the loop in store and getDataSourcesInStoredOrder rest on
    // this one test and would disagree if one of them used another. It also ensures that a stored
    // set has a last data source.
    return !dataSet->getDataSources().empty() && dataSet->getReportState() && dataSet->getReportState()->isValid();
}

} // namespace

// --- Before saving

KTResult<bool> DataSourceManager::isSavedDataOutdated()
{
    TRY(checkForSavedDataChanges());
    return isRefreshRequested(Subreports::included);
}

// Goes back to the records for other values of parameters if there are none for the present ones.
static DSDataSourceBase* bindToRecords(DSDataSourceRef& reference, DSDataSourceBase* source)
{
    // Goes back one step at most and rebinds the reference too, so that it agrees with the
    // returned pointer. A null source, or one without a predecessor, comes back unchanged.
    if (source && !source->hasAllRecords() && source->getPredecessor()) {
        source = source->getPredecessor();
        reference.bindDataSource(source);
    }
    return source;
}

// Returns true if the data can be saved whole. With Generate::yes a data source is obtained first
// and missing data is read; otherwise the method works with what is there and returns false at the
// first reference that is incomplete.
KTResult<bool> DataSourceManager::completeSavedData(Generate generate)
{
    // A report that needs the details in place of the server's groups, or other groups, has lost its data source.
    if (generate == Generate::yes)
        TRY(TRY(obtainReference(false))->obtainDataSource());
    else if (!hasDataSources())
        return false;
    // The pointers are copied first, because the loop below can remove a reference from
    // m_references while it runs.
    std::vector<DSDataSourceRef*> references;
    for (const auto& reference : m_references.getAll()) {
        if (isSaved(*reference))
            references.push_back(reference.get());
    }
    for (DSDataSourceRef* reference : references) {
        if (!isSaved(*reference)) // It is a view of records that have just been replaced.
            continue;
        const KTResult<bool> isComplete = of(reference->getReportDocument()).completeDataOf(*reference, generate);
        // A cancelled view and failures of other references go on to the last branch, where TRY
        // returns the error. A view that merely reports false gets there as well and ends the
        // attempt with false.
        if (isComplete.failed() && reference->isDrillDownRef() && isComplete.code() != codes::userCancelled) {
            KTRIgnoreError(); // The view's group may be gone. Its records are those of the whole report.
            m_references.removeRef(*reference);
        } else if (!TRY(isComplete)) {
            return false;
        }
    }
    // Cleaning up comes before the count, so that data sources without records don't use up the
    // limit: 32767 in one manager still pass, 32768 are refused.
    cleanUpBeforeSaving();
    for (DataSourceManager* manager : getAllManagers()) {
        if (std::max(manager->m_sources.size(), manager->m_index.size()) > maxStoredDataSources)
            return KTRStoreError(codes::tooManyDataSources);
        TRY(computeOlapResults(*manager));
    }
    return true;
}

// Makes one reference ready for saving: its data source is bound and processed, then come the
// things that need formatted pages, and last the data for subreports. False means that data is
// missing, an error that a step failed.
KTResult<bool> DataSourceManager::completeDataOf(DSDataSourceRef& reference, Generate generate)
{
    const DSDataSourceRefHold hold(reference);
    if (!isSubreport()) { // whose parameters come from the main report's records
        if (generate == Generate::yes)
            TRY(reference.updateParameters(/*mayPrompt*/ false));
        if (generate == Generate::yes || reference.isPlainRef()) // that of other values may still be bound
            TRY(reference.obtainDataSource());
    }
    DSDataSourceBase* source = reference.getDataSource();
    if (source && generate == Generate::yes) {
        TRY(checkForChanges(source, &reference.getParameters()));
        TRY(source->startBackgroundProcessing());
        // Processing that ends without an error and is still incomplete counts as cancelled by the
        // user. completeSavedData then stops, even for a drill-down view, instead of removing the
        // view and going on.
        if (!source->isComplete())
            return KTRStoreError(codes::userCancelled);
    }
    // Records that are all there can be sorted and totalled without asking, since that needs no database.
    if (!source || !source->hasRecords() || source->getReader().getData().isPartial)
        return false;
    if (!source->isDataValid())
        TRY(source->startBackgroundProcessing());
    if (!source->isComplete())
        return false;
    TRY(completeFromPages(*source));
    return readDataForSubreports(*source, generate == Generate::yes ? DSMissingSource::create : DSMissingSource::leave);
}

// Reduces the data of the report and its subreports to the records. It stops with false at the
// first data set or reader that fails, when earlier ones are already changed, so false doesn't
// mean that the data is as before.
bool DataSourceManager::keepRecordsAlone()
{
    // Rebinding comes before anything is removed, so that a predecessor that is needed is in use
    // when the unused data sources go.
    for (const auto& reference : m_references.getAll())
        (void)bindToRecords(*reference, reference->getDataSource());
    for (DataSourceManager* manager : getAllManagers()) {
        manager->unpackDataSources();
        for (const auto& source : manager->m_sources)
            source->releaseOutdatedSubreports();
        manager->removeDataSources([](DSDataSourceBase& source) { return source.getParent() != nullptr; });
        manager->removeUnusedDataSources();
        manager->markDataSetsStale();
        // A single range is widened to all levels; several ranges, or none, stay as they are.
        if (manager->m_readingRanges.size() == 1)
            manager->applyLevelRanges({manager->getAllLevels()});
        for (const auto& dataSet : manager->m_dataSets) {
            if (dataSet->dropLostFields().failed())
                return false;
        }
        if (!std::ranges::all_of(
                manager->m_sources, [](const auto& source) { return source->getReader().keepRecordsAlone(); }))
            return false;
    }
    return hasDataSources();
}

// Formats all pages if that is the only way to find the places of an OLAP grid, or the pictures from files and
// addresses: records that were read anew have none yet.
KTCode DataSourceManager::completeFromPages(DSDataSourceBase& source)
{
    // A picture manager that exists but is empty needs pages; a report without one doesn't on that
    // account. One manager with such a need is enough to have all pages formatted.
    auto needsPages = [](DataSourceManager* manager) {
        const PFObjectInstanceManager* pictures = PFObjectInstanceManager::find(manager->m_document);
        return (pictures && pictures->isEmpty()) || olapResultsNeedPages(*manager);
    };
    RDPageInfos* pages = m_document.getPageInfos();
    if (isSubreport() || !pages || std::ranges::none_of(getAllManagers(), needsPages))
        return success;
    // Of the failures, cancelling alone stops the save here. After another one the save goes on
    // with the places and pictures that were found.
    const KTCode code = pages->formatAllPages(source);
    if (code == codes::userCancelled)
        return code;
    if (code.failed())
        KTRIgnoreError();
    return success;
}

void DataSourceManager::cleanUpBeforeSaving()
{
    for (DataSourceManager* manager : getAllManagers()) {
        manager->removeDataSources([](DSDataSourceBase& source) { return !source.hasRecords(); });
        manager->removeUnusedDataSources();
        manager->clearRefreshRequest();
    }
    // Loading takes parameter ids as 16-bit numbers, so they are given anew when they come near
    // their limit, and otherwise stay as they are.
    if (m_references.idsNearLimit()) {
        DiagnosticLogger log(u"Clean up before saving");
        log.addInformation(u"Reget report parameters", u"The report parameters id is out of limit");
        m_references.resetIds();
    }
}

// --- Storing

KTCode DataSourceManager::storeWithoutSavedData()
{
    // Data that was loaded is still in the file that this save replaces.
    if (m_document.getMainReport().remember && hasDataSources())
        discardSavedData(Subreports::excluded);
    return success;
}

// The data sources get a stream of their own, numbered by streamID, while grids and object
// instances go into the document's archive. loadSavedData reads that archive in the same order:
// OLAP grids, object instances, cross-tabs. A change of order on one side has to be made on the
// other.
KTCode DataSourceManager::storeSavedData(KTRecordArchive& documentArchive, std::uint32_t streamID)
{
    const DiagnosticLogger log(u"Storing data sources");
    TRY(writeStream(m_document, dataSourceStream, streamID, [&](KTRecordArchive& archive) { return store(archive); }));
    // The main report stores the parameters once, in stream 0, for its own references and those to
    // subreports.
    if (!isSubreport()) {
        auto write = [&](KTRecordArchive& archive) { return storeReportParameters(archive); };
        TRY_AS(codes::storeParametersFailed, writeStream(m_document, parameterStream, 0, write));
    }
    TRY(m_olapGrids->store(documentArchive, m_document.getDefinition(), m_streamPool));
    if (m_objectInstances)
        TRY(m_objectInstances->store(documentArchive));
    return m_crossTabGrids->store(
        documentArchive, m_document.getDefinition(), m_streamPool, getDataSourcesInStoredOrder());
}

// Lists the data sources as store writes them, set by set. If the first stored set has 2 and the
// second 3, the second set begins at position 2. Cross-tab grids get this list when they are
// stored and when they are loaded, so both must give the same order.
std::vector<DSDataSourceBase*> DataSourceManager::getDataSourcesInStoredOrder()
{
    unpackDataSources();
    std::vector<DSDataSourceBase*> sources;
    for (const auto& dataSet : m_dataSets | std::views::filter(isStored))
        std::ranges::copy(dataSet->getDataSources(), std::back_inserter(sources));
    return sources;
}

// Writes the manager record, the data sets, the picture cache if there is one, and an end record.
// A set consists of its record, its report state, its data sources and its own end record. load
// and loadDataSet follow the same sequence.
KTCode DataSourceManager::store(KTRecordArchive& archive)
{
    unpackDataSources();
    // Checked here too, because the number of data sources in a set is cast to 16 bits below,
    // where 65537 would become 1.
    if (m_sources.size() > maxStoredDataSources)
        return KTRStoreError(codes::tooManyDataSources);
    PFObjectInstanceManager* pictures = PFObjectInstanceManager::find(m_document);
    const auto dataSetCount = static_cast<std::uint16_t>(std::ranges::count_if(m_dataSets, isStored));
    TRY(storeRecord(archive, ManagerRecord {dataSetCount, pictures != nullptr}));
    for (const auto& dataSet : m_dataSets | std::views::filter(isStored)) {
        auto [first, last] = dataSet->getLevelRange();
        TRY(storeRecord(
            archive, DataSetRecord {static_cast<std::uint16_t>(dataSet->getDataSources().size()), first, last}));
        TRY(dataSet->getReportState()->store(
            archive, dataSet->getDataSources().back()->getReader().getConstantRecord()));
        for (DSDataSourceBase* source : dataSet->getDataSources())
            TRY(source->storeDataSource(archive));
        TRY(storeRecord(archive, endOfDataSet, this));
    }
    if (pictures)
        TRY(pictures->storeCache(archive));
    return storeRecord(archive, endOfManager, this);
}

KTCode DataSourceManager::storeReportParameters(KTRecordArchive& archive)
{
    std::vector<DSReportParameters*> list;
    for (const auto& reference : m_references.getAll()) {
        if (isSaved(*reference))
            list.push_back(&reference->getParameters());
    }
    TRY(storeRecord(archive, ParameterListRecord {static_cast<std::uint16_t>(list.size())}));
    for (DSReportParameters* parameters : list)
        TRY(parameters->store(archive));
    return storeRecord(archive, endOfParameterList, this);
}

// --- Loading. If the saved data is damaged, the report opens without it.

KTResult<bool> DataSourceManager::loadSavedData(
    KTRecordArchive& documentArchive, std::uint32_t streamID, std::uint16_t format)
{
    DiagnosticLogger log(u"Loading data sources");
    // A false answer becomes an error code, so that the parameters and grids below are skipped and
    // the clean-up at the end runs.
    KTCode code = readStream(m_document, dataSourceStream, streamID, format, [&](KTRecordArchive& archive) {
        return loadDataSources(archive) ? success : KTRStoreError(codes::savedDataFailed);
    });
    if (code.succeeded() && !isSubreport()) {
        auto read = [&](KTRecordArchive& archive) { return loadReportParameters(archive); };
        code = readStream(m_document, parameterStream, 0, format, read);
    }
    documentArchive.hasNarrowSavedTexts =
        std::ranges::any_of(m_sources, [](const auto& source) { return source->getReader().getData().hasNarrowTexts; });
    if (code.succeeded())
        m_olapGrids->load(documentArchive, m_document.getDefinition(), m_streamPool);
    if (code.succeeded() && m_objectInstances)
        m_objectInstances->load(documentArchive);
    if (code.succeeded()) {
        m_crossTabGrids->load(documentArchive, m_document.getDefinition(), m_streamPool, getDataSourcesInStoredOrder());
        return true;
    }

    requireDamage(code);
    log.addInformation(u"Deleting all data sources.  Error code", static_cast<std::int32_t>(code.value()));
    KTRIgnoreError();
    deleteAllDataSources();
    deleteDataSets();
    m_references.purgeUnused();
    return false;
}

// Begins with no data sets and removes them again if loading fails halfway, so that the caller
// finds the whole content of the stream or nothing.
bool DataSourceManager::loadDataSources(KTRecordArchive& archive)
{
    deleteDataSets();
    const KTCode code = load(archive);
    if (code.succeeded())
        return true;
    requireDamage(code);
    deleteDataSets();
    return false;
}

void DataSourceManager::deleteDataSets()
{
    removeAllDataSources();
    m_dataSets.clear();
    // loadDataSet refuses a range that is already listed here, so ranges left from before would
    // make an intact stream fail.
    m_readingRanges.clear();
    markDataSetsStale();
}

KTCode DataSourceManager::load(KTRecordArchive& archive)
{
    ManagerRecord record;
    TRY(loadRecord(archive, record));
    for (std::uint16_t i = 0; i < record.dataSetCount; ++i)
        TRY(loadDataSet(archive));
    if (record.hasPictureCache)
        TRY(PFObjectInstanceManager::of(m_document).loadCache(archive, m_streamPool));
    return loadRecord(archive, endOfManager, this);
}

KTCode DataSourceManager::loadDataSet(KTRecordArchive& archive)
{
    const std::uint16_t detailLevel = getAllLevels().last;
    DataSetRecord record {.lastLevel = detailLevel};
    TRY(loadRecord(archive, record));
    const DSLevelRange range {record.firstLevel, record.lastLevel};
    // A range has to contain level 1, end no deeper than the detail level and be new. With detail
    // level 3, the range from 1 to 2 is accepted once; 2 to 3, 1 to 4 and a second 1 to 2 are
    // refused.
    if (!range.contains(1) || range.last > detailLevel || std::ranges::count(m_readingRanges, range) > 0)
        return KTRStoreError(codes::savedDataFailed);

    m_readingRanges.push_back(range);
    DSDataSet& dataSet = findOrCreateDataSet(range);
    // A set can be without a report state, as isStored shows, so it is prepared before the next
    // line uses the state.
    TRY(dataSet.prepare());
    TRY(dataSet.getReportState()->load(archive));
    for (std::uint16_t i = 0; i < record.dataSourceCount; ++i)
        TRY(DSDataSourceBase::loadDataSource(archive, *this, dataSet));
    return loadRecord(archive, endOfDataSet, this);
}

KTCode DataSourceManager::loadReportParameters(KTRecordArchive& archive)
{
    ParameterListRecord record;
    TRY(loadRecord(archive, record));
    // The sum is an int, so that two full counts of 65535 give 131070 and don't wrap around.
    for (int remaining = record.count + record.secondCount; remaining > 0; --remaining) {
        auto parameters = std::make_unique<DSReportParameters>();
        TRY_AS(codes::loadParametersFailed,
            parameters->load(archive, [&](std::uint16_t id) { return m_references.reserveId(id); }));
        // Code that works with references, such as isSaved, takes their document for granted, so
        // parameters without one are refused.
        if (!parameters->getReportDocument())
            return KTRStoreError(codes::loadParametersFailed);
        m_references.addOrReplace(std::make_unique<DSDataSourceRef>(std::move(parameters))).getDataSource();
    }
    return loadRecord(archive, endOfParameterList, this);
}
