// Taking over the saved data of reports of version 6 and before. If the data is damaged, the report opens without it.

#include "ktlib/archive/KTMainArchive.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "main/OptionGroups.h"
#include "messages/ktlib.h"
#include "platform/files/Access.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSDrillDownDataSource.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/datasource/older/DSOlderData.h"
#include "print/olap/DSOlapGridManager.h"
#include "print/parameters/DSReportParameters.h"
#include "print/records/SRRecordType.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/document/RDReportDocument.h"

#include <ranges>

namespace {

// The data sources of a document, from when it is read until its main report is complete.
struct PendingOlderData {
    std::vector<DSOlderData> sources;
    std::vector<DSDataSourceBase*> adopted; // one for each of them, or null
    KTCode failure; // of reading a subreport's, which costs the data of the whole report
};

// Kept with the document, so that the call for the main report can reach what the separate calls
// for its subreports have read.
PendingOlderData& getPending(RDReportDocument& document) { return document.attachments.get<PendingOlderData>(); }

KTCode readOlderStream(RDReportDocument& document, std::uint32_t number, const KTString& name,
    const std::function<KTCode(KTArchive&)>& read)
{
    constexpr std::size_t bufferSize = 0x1000;
    // Declared before the archive that reads from it, so that it is destroyed after it.
    std::unique_ptr<KTFileBase> file = document.openStream(number, plat::access::exclusive, name);
    if (!file)
        return KTRStoreError(codes::fileNotFound);
    KTMainArchive archive(*file, KTArchive::Mode::load, bufferSize, &document);
    return read(archive);
}

// Later entries also number the streams of totals and records, which each data source names again.
KTResult<std::vector<std::uint32_t>> readStreamNumbers(KTArchive& archive, std::uint16_t schema)
{
    // Up to this schema an entry is the stream number alone. Above it, a version comes first and
    // five more numbers follow.
    constexpr std::uint16_t plainSchema = 0x0500;
    constexpr std::uint16_t entryVersion = 0x0500;
    std::uint16_t count = 0;
    TRY(archive.loadCount(count, sizeof(std::uint32_t)));
    std::vector<std::uint32_t> numbers(count);
    for (std::uint32_t& number : numbers) {
        // Preset, so that entries without a version pass the test below.
        std::uint16_t version = entryVersion;
        std::uint32_t otherStreams[5];
        if (schema > plainSchema)
            TRY(archive.load(version));
        if (version != entryVersion)
            return KTRStoreError(codes::versionMismatch);
        TRY(archive.load(number));
        // Read only to get past them to the next entry.
        if (schema > plainSchema)
            TRY(archive.loadBlock(otherStreams, sizeof otherStreams));
    }
    return numbers;
}

KTCode readDataSources(DataSourceManager& manager, std::span<const std::uint32_t> streamNumbers)
{
    std::vector<DSOlderData>& sources = getPending(manager.getDocument()).sources;
    for (const std::uint32_t number : streamNumbers) {
        // The name counts the data sources already read, so the first is DataSource0. One is added
        // only after it was read completely, which keeps names and positions in step.
        const KTString name = KTString::fromUtf8("DataSource" + std::to_string(sources.size()));
        TRY(readOlderStream(manager.getDocument(), number, name, [&](KTArchive& archive) {
            sources.push_back(TRY(loadV60DataSource(archive, manager)));
            return success;
        }));
    }
    return success;
}

KTCode readReportParameters(DataSourceManager& manager, KTArchive& archive)
{
    DSDataSourceRefList& references = manager.getReferences();
    std::uint16_t count = 0;
    // A null entry still uses up one of the count.
    for (TRY(archive.load(count)); count > 0; --count) {
        std::unique_ptr<DSReportParameters> parameters = TRY(loadV60ReportParameters(archive, manager.getDocument()));
        if (!parameters)
            continue;
        parameters->id = references.allocateId();
        TRY(parameters->update());
        auto reference = std::make_unique<DSDataSourceRef>(std::move(parameters));
        // Looking up the data source also binds the reference to it. A drill-down reference that
        // finds none is dropped, while others stay and can get theirs later.
        if (reference->getDataSource() || !reference->isDrillDownRef())
            references.addOrReplace(std::move(reference));
    }
    return success;
}

DSDataSourceBase* findAttached(const DSOlderData::Attachment& attachment)
{
    if (const auto* parameters = std::get_if<DSDataSourceParameters>(&attachment.key))
        return DataSourceManager::of(*attachment.document).findDataSource(*parameters);
    const std::vector<DSDataSourceBase*>& adopted = getPending(*attachment.document).adopted;
    // A negative index turns into a huge number and fails the range test like any other index that
    // is too large, giving null.
    const auto index = static_cast<std::size_t>(std::get<std::int16_t>(attachment.key));
    return index < adopted.size() ? adopted[index] : nullptr;
}

} // namespace

KTCode DSDataSource::adoptOlderData(DSOlderData& data)
{
    // The layout must be set before the records are asked whether they hold its database fields.
    data.records->setRecordLayout(*m_form.layout);
    const auto isKept = [&](const RDFieldDefinition* field) { return data.constants.has(*field); };
    // Refuses if the reader has valid records already, if a database field of the layout is
    // missing from the saved ones, or if a constant database field has no saved value. The
    // reader's own data changes only after these tests.
    if (m_data.valid.records || !data.records->holdsAllOf(*m_form.layout, SRPart::database)
        || !std::ranges::all_of(m_state->getConstantDatabaseFields(), isKept))
        return refuseDamagedData();
    m_data.source = DSReadData::Source::file;
    m_data.valid = {.records = true, .filter = true}; // only selected records were saved
    m_data.origin.rows = m_state->getQueriedRows();
    m_data.records = std::move(data.records);
    m_data.date = data.date;
    m_data.time = data.time;
    m_constants.values = std::move(data.constants);
    // The manager had the data set checked before these records came, so that check must not count
    // for them.
    m_areChangesChecked = false;
    return success;
}

KTResult<DSDataSourceBase*> DataSourceManager::adoptOlderData(DSOlderData& data)
{
    m_isGroupByOverridden = true; // the data has the details
    // Finds the data source by the saved parameters or makes one, so entries with equal parameters
    // meet in the same one. The second of them is then refused, because the reader has records by
    // that time.
    DSDataSourceBase* source = TRY(findOrCreateDataSource(data.parameters));
    TRY(source->m_dataSet->checkForChanges(source));
    TRY(source->getReader().adoptOlderData(data));
    return source;
}

// Creates the views of the group and of the groups around it. Returns null when their records weren't kept.
DSDataSourceBase* DataSourceManager::adoptOlderDrillDown(const DSDataSourceParameters& request)
{
    const std::span<const std::uint32_t> path = request.groupPath.getNumbers();
    DSDataSourceBase* source = findNearestDataSource(request);
    // The path must end above the last level of the data set. If that level is 3, paths of one or
    // two groups pass and a path of three gives null.
    if (!source || path.size() >= source->m_dataSet->getLevelRange().last)
        return nullptr;
    // A view that exists already is returned, not made twice.
    if (DSDataSourceBase* existing = findDataSource(request))
        return existing;

    DSDataSet& dataSet = *source->m_dataSet;
    // The source is captured by reference: as the loop below moves it on, each new view becomes a
    // child of the one before.
    auto addView = [&](const DSDataSourceParameters& parameters) {
        auto view = std::make_unique<DSDrillDownDataSource>(*this, dataSet, parameters, &source->getReader());
        return &addDataSource(std::move(view), dataSet, source);
    };
    // If the nearest data source has no path and the request is for 2, 5, 1, the loop adds views
    // for 2 and for 2, 5. The last step adds the requested one.
    for (std::size_t level = source->getDrillDownGroupPath().getNLevels() + 1U; level < path.size(); ++level) {
        auto group = std::make_unique<DSDrillDownParameters>();
        group->level = static_cast<std::uint16_t>(level);
        group->groupPath = DSGroupPath(path.first(level));
        // Only the drill-down part is replaced, so the views around the group share all other
        // values with the request.
        DSDataSourceParameters outer = request;
        outer.setDrillDownParameters(std::move(group));
        source = addView(outer);
    }
    return addView(request);
}

KTCode DataSourceManager::adoptPendingData()
{
    const std::vector<DataSourceManager*> managers = getAllManagers();
    // An attachment given by index is found only if its document had its turn before, so this
    // order decides what can be attached.
    for (DataSourceManager* manager : managers | std::views::reverse) {
        PendingOlderData& pending = getPending(manager->m_document);
        TRY(pending.failure);
        for (DSOlderData& data : pending.sources) {
            // An entry that has neither records nor drill-down parameters stays null.
            DSDataSourceBase* source = data.records ? TRY(manager->adoptOlderData(data)) : nullptr;
            if (data.parameters.getDrillDownParameters())
                source = manager->adoptOlderDrillDown(data.parameters);
            // Null is stored too, because attachments count positions among the saved entries. It
            // is stored before the attachments are resolved, so that they can name this entry or
            // earlier ones.
            pending.adopted.push_back(source);
            for (const DSOlderData::Attachment& attachment : data.attachments) {
                if (DSDataSourceBase* attached = source ? findAttached(attachment) : nullptr)
                    source->attachObject(*attached);
            }
        }
    }
    if (!hasDataSources()) // the old records of subreports must not appear among new ones
        dropOlderData();
    // The parameters come last, because each reference looks for its data source as it is read.
    return readOlderStream(
        m_document, 0, u"ReportParametersStream", std::bind_front(readReportParameters, std::ref(*this)));
}

void DataSourceManager::dropOlderData()
{
    deleteAllDataSources();
    // The flag was set because the saved data had the details. Without that data, grouping on the
    // server may be considered again.
    for (DataSourceManager* manager : getAllManagers())
        manager->m_isGroupByOverridden = false;
}

// Returns whether the data was taken over.
bool DataSourceManager::endConversion(KTCode result)
{
    // Cleared on success and on failure alike. The adopted pointers must not outlive the data
    // sources, which may be deleted below.
    for (DataSourceManager* manager : getAllManagers())
        getPending(manager->m_document) = {};
    if (result.succeeded())
        return true;
    requireDamage(result);
    DiagnosticLogger log(u"Converting saved data");
    log.addInformation(u"Deleting all data sources.  Error code", static_cast<std::int32_t>(result.value()));
    KTRIgnoreError();
    dropOlderData();
    m_references.purgeUnused();
    return false;
}

KTResult<bool> DataSourceManager::loadV60DataSources(KTArchive& archive, std::uint16_t schema, Wanted wanted)
{
    const DiagnosticLogger log(u"Loading data sources for V60 report");
    const std::vector<std::uint32_t> streamNumbers = TRY(readStreamNumbers(archive, schema));
    if (wanted == Wanted::no) {
        endConversion(success); // drops what the subreports have read
        return false;
    }
    // The result is kept instead of returned at once, so that the OLAP grids are still loaded from
    // the archive after a failure.
    const KTCode code = readDataSources(*this, streamNumbers);
    m_olapGrids->loadV60(archive, m_document.getDefinition(), m_streamPool);
    // A subreport only notes its failure and reports true. Its data is taken over, or its failure
    // acted on, when the main report is loaded.
    if (isSubreport()) {
        getPending(m_document).failure = code;
        return true;
    }
    return endConversion(code.succeeded() ? adoptPendingData() : code);
}

// True if no data source read from an older report is waiting to be taken over, which is also the
// case after the conversion has ended.
bool DataSourceManager::allRecordsFlagsSet() const { return getPending(m_document).sources.empty(); }

bool DataSourceManager::adoptOldSavedData(RDOldSavedData& old)
{
    if (isSubreport() || getSavedDataOptionGroup().discardDataSavedWithReport)
        return false;
    // Wrapped in a function so that a failure of any step reaches endConversion, which drops what
    // was made so far.
    auto adopt = [&] {
        DSOlderData data = TRY(convertOldSavedData(old, *this));
        DSDataSourceRef* reference = TRY(obtainReference(false));
        // The parameters of the reference replace those of the data, so that the data source is
        // made for the very values the reference stands for.
        data.parameters = *reference->getParameters().findDataSourceParameters(&m_document);
        reference->bindDataSource(TRY(adoptOlderData(data)));
        return success;
    };
    return endConversion(adopt());
}
