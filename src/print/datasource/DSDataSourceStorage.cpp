// The records of one data source in the report file. The data source doesn't take over the places that it
// writes to (see DSReportStreamPool), so a save that fails leaves it usable.

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/datasource.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSDrillDownDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSRecordType.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/records/SRRecordType.h"
#include "print/saveddata/SRRowConverter.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/state/DSReportState.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDBurstingField.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

namespace {

constexpr std::uint16_t recordVersion = 0x0701;
constexpr std::uint16_t dataVersion = 0x0900;
constexpr char16_t constantStreamName[] = u"ConstantRecordsStream";
constexpr char16_t totallerStreamName[] = u"TotallerStream";

constexpr KTRecordLayout makeLayout(
    DSRecordType type, std::uint16_t version, std::uint16_t level, std::span<const KTRecordField> fields = {})
{
    return {.type = type, .version = version, .level = level, .fields = fields, .stopType = DSRecordType::endOfManager};
}
constexpr KTRecordLayout endOfDataSource = makeLayout(DSRecordType::endOfDataSource, recordVersion, 0);
constexpr KTRecordLayout endOfDrillDownView = makeLayout(DSRecordType::endOfDrillDownView, recordVersion, 0);

struct KindRecord {
    DSDataSourceBase::Kind kind {};
    bool hasAlerts = false;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&KindRecord::kind>("kind"),
            stored<&KindRecord::hasAlerts>("hasAlerts"),
        };
        return makeLayout(DSRecordType::dataSourceKind, recordVersion, 1, fields);
    }
};

} // namespace

struct DSStoredAttachment {
    std::uint32_t documentID = 0;
    std::int16_t index = 0; // among the stored data sources of that document

    KTCode store(KTRecordArchive& archive) const
    {
        TRY(archive.store(documentID));
        return archive.store(index);
    }
    KTCode load(KTRecordArchive& archive)
    {
        TRY(archive.load(documentID));
        return archive.load(index);
    }
};

struct DSStoredBase {
    std::vector<DSStoredAttachment> attachments;
    bool isUnicode = false;
    std::vector<KTString> alertNames;
    bool isTotallerCurrent = true;
    std::vector<std::uint32_t> triggerCounts; // one for each name

    KTCode storeCounts(KTRecordArchive& archive) const
    {
        for (const std::uint32_t count : triggerCounts)
            TRY(archive.store(count));
        return success;
    }
    KTCode loadCounts(KTRecordArchive& archive)
    {
        for (std::size_t i = 0; i < alertNames.size(); ++i)
            TRY(archive.load(triggerCounts.emplace_back()));
        return success;
    }

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&DSStoredBase::attachments>("attachments"),
            stored<&DSStoredBase::isUnicode>("isUnicode"),
            stored<&DSStoredBase::alertNames>("alertNames"),
            stored<&DSStoredBase::isTotallerCurrent>("isTotallerCurrent"),
            byHand<&DSStoredBase::storeCounts, &DSStoredBase::loadCounts>("triggerCounts"),
        };
        return makeLayout(DSRecordType::dataSourceBase, recordVersion, 4, fields);
    }
};

namespace {

struct DrillDownRecord {
    DSStoredBase base;
    std::vector<std::uint32_t> values;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&DrillDownRecord::base>("base"),
            stored<&DrillDownRecord::values>("values"),
        };
        return makeLayout(DSRecordType::drillDownView, dataVersion, 4, fields);
    }
};

// The parent is found by the data source's own parameters, so its stored ones are only passed over.
KTCode skipParameters(KTRecordArchive& archive) { return DSDataSourceParameters().load(archive); }

} // namespace

// --- What both kinds share

KTCode DSDataSourceBase::storeDataSource(KTRecordArchive& archive)
{
    const DiagnosticLogger log(u"Storing the data source");
    TRY(storeRecord(archive, KindRecord {getKind(), m_parameters->hasAlerts()}));
    return storeRecords(archive);
}

KTCode DSDataSourceBase::loadDataSource(KTRecordArchive& archive, DataSourceManager& manager, DSDataSet& dataSet)
{
    KindRecord header;
    TRY(loadRecord(archive, header));
    const DSDataSourceParameters none(&manager.getDocument());
    std::unique_ptr<DSDataSourceBase> source;
    if (header.kind == Kind::reading)
        source = std::make_unique<DSDataSource>(manager, dataSet, none);
    else if (header.kind == Kind::drillDownView)
        source = std::make_unique<DSDrillDownDataSource>(manager, dataSet, none, nullptr);
    else
        return success;
    TRY(source->loadRecords(archive));

    DSDataSourceParameters parameters = source->getParameters();
    const std::uint16_t levels = parameters.groupPath.getNLevels();
    if (parameters.getReportDocument() != &manager.getDocument() || (levels > 0 && !source->isDrillDown()))
        return KTRStoreError(codes::savedDataFailed);
    DSDataSourceBase* parent = nullptr;
    if (source->isDrillDown() || parameters.hasAlerts()) {
        if (!source->isDrillDown())
            parameters.clearAlerts();
        parameters.setDrillDownParameters(nullptr);
        parameters.groupPath.setNLevels(std::max<std::uint16_t>(levels, 1) - 1U);
        parent = manager.findDataSource(parameters);
        if (!parent)
            return success;
    }
    if (source->takeLoadedParent(parent))
        manager.addDataSource(std::move(source), dataSet, parent);
    return success;
}

DSStoredBase DSDataSourceBase::makeStoredBase() const
{
    DSStoredBase record;
    record.isUnicode = true;
    for (RDSubreportObject* subreport : getReportDocument().getDefinition().getSubreportObjects()) {
        RDReportDocument* document = RDReportDocument::of(subreport->getSubreportDocument());
        if (!document || subreport->isOnDemand)
            continue;
        std::int16_t index = 0;
        for (const DSDataSourceBase* source : DataSourceManager::of(*document).getDataSourcesInStoredOrder()) {
            if (m_attachments.contains(source->m_serialNumber))
                record.attachments.push_back({document->getChildID(), index});
            ++index;
        }
    }
    for (const auto& [alert, count] : m_triggeredAlerts) {
        record.alertNames.push_back(alert->getName());
        record.triggerCounts.push_back(count);
    }
    return record;
}

KTCode DSDataSourceBase::takeStoredBase(const DSStoredBase& record)
{
    for (auto [documentID, index] : record.attachments) {
        RDReportDocument* document = RDReportDocument::of(getReportDocument().childFromID(documentID));
        const std::span sources = document ? DataSourceManager::of(*document).getDataSources()
                                           : std::span<const std::unique_ptr<DSDataSourceBase>>();
        if (index >= 0 && static_cast<std::size_t>(index) < sources.size())
            attachObject(*sources[static_cast<std::size_t>(index)]);
    }
    for (std::size_t i = 0; i < record.alertNames.size(); ++i) {
        if (RDReportAlert* alert = getReportDocument().getDefinition().alerts.find(record.alertNames[i]))
            m_triggeredAlerts.push_back({alert, i < record.triggerCounts.size() ? record.triggerCounts[i] : 1});
    }
    return success;
}

// --- A drill-down view

KTCode DSDrillDownDataSource::storeRecords(KTRecordArchive& archive)
{
    TRY(storeRecord(archive, DrillDownRecord {makeStoredBase(), m_storedValues}));
    TRY(m_parameters->store(archive));
    TRY(m_reader->getParameters().store(archive));
    return storeRecord(archive, endOfDrillDownView, this);
}

KTCode DSDrillDownDataSource::loadRecords(KTRecordArchive& archive)
{
    DrillDownRecord record;
    TRY(loadRecord(archive, record));
    TRY(takeStoredBase(record.base));
    m_storedValues = std::move(record.values);
    TRY(m_parameters->load(archive));
    TRY(skipParameters(archive));
    return loadRecord(archive, endOfDrillDownView, this);
}

bool DSDrillDownDataSource::takeLoadedParent(DSDataSourceBase* parent)
{
    m_reader = parent ? &parent->getReader() : nullptr;
    return m_reader && isDrillDown();
}

// --- A data source with records

struct DSDataSource::StoredRecord {
    DSStoredBase base;
    std::uint16_t constantColumnCount = 0;
    std::uint16_t columnCount = 0;
    std::uint16_t memoCount = 0;
    std::uint16_t constantFormulaCount = 0;
    std::uint16_t formulaCount = 0;
    std::uint16_t specialFieldCount = 0;
    std::uint32_t constantColumnsSize = 0;
    std::uint32_t databasePartSize = 0;
    std::uint32_t constantFormulasSize = 0;
    std::uint32_t formulaPartSize = 0;
    std::uint32_t specialFieldsSize = 0;
    std::uint32_t recordCount = 0;
    KTDate dataDate = noDate;
    KTTime dataTime = noTime;
    bool hasRecords = false;
    bool hasFormulas = false;
    bool hasTotals = false;
    std::uint32_t constantStream = 0;
    std::uint32_t totallerStream = 0;
    std::uint16_t totallerVersion = 0;
    bool isSorted = false;
    bool hasVariables = false;
    std::uint32_t totallerStart = 0;
    std::uint32_t totallerLength = 0;
    std::uint32_t constantsStart = 0;
    std::uint32_t constantsLength = 0;
    bool hasColumnOffsets = false;
    std::vector<std::uint32_t> columnOffsets;
    bool hasFormulaOffsets = false;
    std::vector<std::uint32_t> formulaOffsets;
    std::uint32_t constantFormulaImageSize = 0; // older records lack it
    KTString dataTimeZone;
    // The selections with which the rows were read; older records lack them.
    bool knowsSelection = false;
    KTString selection;
    FLSyntax selectionSyntax = FLSyntax::vortane;
    KTString viewSelection;
    FLSyntax viewSyntax = FLSyntax::vortane;
    KTCase selectionCase = KTCase::ignore;
    KTString formulasBehind;

    SRTextForm getTextForm() const { return base.isUnicode ? SRTextForm::wide : SRTextForm::narrow; }
    KTCode storeSizes(KTRecordArchive& archive) const
    {
        return storeValues(
            archive, constantColumnsSize, databasePartSize, constantFormulasSize, formulaPartSize, specialFieldsSize);
    }
    KTCode loadSizes(KTRecordArchive& archive)
    {
        const SRWidth width = archive.getRecordVersion() > recordVersion ? SRWidth::bits32 : SRWidth::bits16;
        for (std::uint32_t* size :
            {&constantColumnsSize, &databasePartSize, &constantFormulasSize, &formulaPartSize, &specialFieldsSize})
            *size = static_cast<std::uint32_t>(TRY(loadNumber(archive, width)));
        return success;
    }

    static KTRecordLayout layout()
    {
        using R = StoredRecord;
        static constexpr KTRecordField fields[] = {
            stored<&R::base>("base"),
            stored<&R::constantColumnCount>("constantColumnCount"),
            stored<&R::columnCount>("columnCount"),
            stored<&R::memoCount>("memoCount"),
            stored<&R::constantFormulaCount>("constantFormulaCount"),
            stored<&R::formulaCount>("formulaCount"),
            stored<&R::specialFieldCount>("specialFieldCount"),
            byHand<&R::storeSizes, &R::loadSizes>("sizes"),
            stored<&R::recordCount>("recordCount"),
            reserved<std::uint16_t {0}>(),
            stored<&R::dataDate>("dataDate"),
            stored<&R::dataTime>("dataTime"),
            stored<&R::hasRecords>("hasRecords"),
            stored<&R::hasFormulas>("hasFormulas"),
            stored<&R::hasTotals>("hasTotals"),
            stored<&R::constantStream>("constantStream"),
            onlyIf<&R::hasTotals>(stored<&R::totallerStream>("totallerStream")),
            onlyIf<&R::hasTotals>(stored<&R::totallerVersion>("totallerVersion")),
            stored<&R::isSorted>("isSorted"),
            stored<&R::hasVariables>("hasVariables"),
            stored<&R::totallerStart>("totallerStart"),
            stored<&R::totallerLength>("totallerLength"),
            stored<&R::constantsStart>("constantsStart"),
            stored<&R::constantsLength>("constantsLength"),
            stored<&R::hasColumnOffsets>("hasColumnOffsets"),
            onlyIf<&R::hasColumnOffsets>(stored<&R::columnOffsets, std::uint32_t>("columnOffsets")),
            stored<&R::hasFormulaOffsets>("hasFormulaOffsets"),
            onlyIf<&R::hasFormulaOffsets>(stored<&R::formulaOffsets, std::uint32_t>("formulaOffsets")),
            stored<&R::constantFormulaImageSize>("constantFormulaImageSize"),
            stored<&R::dataTimeZone>("dataTimeZone"),
            stored<&R::knowsSelection>("knowsSelection"),
            stored<&R::selection>("selection"),
            stored<&R::selectionSyntax>("selectionSyntax"),
            stored<&R::viewSelection>("viewSelection"),
            stored<&R::viewSyntax>("viewSyntax"),
            stored<&R::selectionCase>("selectionCase"),
            stored<&R::formulasBehind>("formulasBehind"),
        };
        return makeLayout(DSRecordType::dataSource, dataVersion, 4, fields);
    }
};

DSDataSource::StoredRecord DSDataSource::makeStoredRecord()
{
    StoredRecord record {.base = makeStoredBase(), .dataDate = m_dataDate, .dataTime = m_dataTime};
    // The file can't say that records are partial or still to be filtered. An alert view is made again from its parent.
    record.hasRecords = m_valid.records && m_valid.filter && !m_isPartial && !isAlertView();
    if (!record.hasRecords)
        return record;
    record.hasFormulas = m_valid.formulas;
    record.hasTotals = m_valid.totals;
    record.isSorted = m_valid.sort;
    record.hasVariables = static_cast<bool>(m_runVariables);
    record.recordCount = getNSavedRecords();
    record.dataTimeZone = getDataTimeZone();
    record.knowsSelection = true;
    if (m_lacksRejectedRows && m_appliedSelection) {
        record.selection = m_appliedSelection->ofReport.text;
        record.selectionSyntax = m_appliedSelection->ofReport.syntax;
        record.viewSelection = m_appliedSelection->ofView.text;
        record.viewSyntax = m_appliedSelection->ofView.syntax;
        record.selectionCase = m_appliedSelection->textCase;
        record.formulasBehind = m_appliedSelection->formulasBehind;
    }
    return record;
}

// The indexes pay only for data that is opened again with another selection, so they are made when it is saved.
KTCode DSDataSource::updateBurstingIndexes()
{
    std::vector<RDFieldDefinition*> fields;
    for (const RDBurstingField* bursting : getReportDocument().getDefinition().sorting.getBurstingFields()) {
        const DSFieldPlace* place = bursting->getField() ? m_layout->find(*bursting->getField()) : nullptr;
        if (place && (place->part == SRPart::database || (place->part == SRPart::formula && m_valid.formulas)))
            fields.push_back(bursting->getField());
    }
    m_savedRecords->setLetterCase(m_keyLayout.letterCase);
    return m_savedRecords->updateBurstingIndexes(fields, *this);
}

KTCode DSDataSource::storeTotallerStream(StoredRecord& record)
{
    DiagnosticLogger log(m_storedTotaller ? u"Copying totaller stream" : u"Compressing totaller stream");
    DSReportStreamPool& pool = m_manager.getStreamPool();
    const SRStreamInfo totaller =
        TRY(m_storedTotaller ? pool.copyRange(m_storedTotaller) : m_totaller->storeTotaller(pool, getStatusSink()));
    log.addInformation(u"TotallerStream ID", static_cast<std::int32_t>(totaller.number));
    log.addInformation(u"TotallerStream type", totaller.version);
    // Totals that the record can't describe are computed again on opening.
    record.hasTotals = totaller.number != 0 && totaller.start + totaller.length <= UINT32_MAX;
    if (record.hasTotals) {
        record.totallerStream = totaller.number;
        record.totallerVersion = totaller.version;
        record.totallerStart = static_cast<std::uint32_t>(totaller.start);
        record.totallerLength = static_cast<std::uint32_t>(totaller.length);
    }
    return success;
}

// Describes the layout in the record, and writes the image of the constant formulas and that of the constant columns.
KTCode DSDataSource::storeConstants(StoredRecord& record)
{
    if (!m_state || !m_state->isValid()) // it has never been checked, and has no data
        return success;
    const SRStoredLayout layout = m_state->makeStoredLayout(m_constants);
    auto countOf = [](const SRStoredPart& part) { return static_cast<std::uint16_t>(part.columns.size()); };
    record.constantColumnCount = countOf(layout.constantColumns);
    record.columnCount = static_cast<std::uint16_t>(std::ranges::count_if(layout.database.columns,
        [](const SRStoredPart::Column& column) { return column.field->isDatabaseField() && !column.slot.isMemo(); }));
    record.memoCount = layout.database.memoCount;
    record.constantFormulaCount = countOf(layout.constantFormulas);
    record.formulaCount = countOf(layout.formulas);
    record.specialFieldCount = countOf(layout.specialFields);
    record.constantColumnsSize = layout.constantColumns.length;
    record.databasePartSize = layout.database.length;
    record.constantFormulasSize = record.constantFormulaImageSize = layout.constantFormulas.length;
    record.formulaPartSize = layout.formulas.length;
    record.specialFieldsSize = layout.specialFields.length;
    record.hasFormulaOffsets = record.constantFormulaCount > 0; // the table itself is never stored

    DiagnosticLogger log(u"Storing the constant record");
    log.addInformation(u"Number of constant formula fields", record.constantFormulaCount);
    RDValueBytes images = m_constants.makeImage(layout.constantFormulas);
    if (record.constantColumnCount > 0)
        std::ranges::copy(m_constants.makeColumnImage(layout), std::back_inserter(images));
    if (images.empty())
        return success;
    const SRStreamInfo written = TRY(m_manager.getStreamPool().writeUncompressed(constantStreamName, images));
    record.constantStream = written.number;
    record.constantsStart = TRY(toStoredPosition(written.start));
    record.constantsLength = TRY(toStoredPosition(written.length));
    return success;
}

KTCode DSDataSource::storeRecords(KTRecordArchive& archive)
{
    if (!m_isFromFile)
        TRY(getTotaller()); // one that was packed has yet to make its totals
    StoredRecord record = makeStoredRecord();
    if (record.hasTotals)
        TRY_AS(codes::savedDataFailed, storeTotallerStream(record));
    TRY_AS(codes::savedDataFailed, storeConstants(record));
    TRY(storeRecord(archive, record));
    TRY(m_parameters->store(archive));
    if (record.hasRecords) {
        TRY(storeData(archive, record));
    } else {
        if (isAlertView())
            TRY(getParent()->getParameters().store(archive));
        TRY(DSDataView().store(archive, m_manager.getStreamPool(), {}));
    }
    return storeRecord(archive, endOfDataSource, this);
}

KTCode DSDataSource::storeData(KTRecordArchive& archive, const StoredRecord& record)
{
    DSReportStreamPool& pool = m_manager.getStreamPool();
    TRY_AS(codes::savedDataFailed, updateBurstingIndexes());
    // The rows must lie where the stored items of the report state say.
    TRY(m_savedRecords->store(
        archive, pool, {*m_state->getRecordLayout(), m_keyLayout, m_view.hasOrder(), getStatusSink()}));
    if (record.hasFormulas && record.hasVariables)
        TRY(m_runVariables->store(archive));
    if (DSStatusSink* const sink = getStatusSink(); sink && m_view.hasOrder())
        sink->showSavingIndex();
    return m_view.store(archive, pool, m_savedRecords->getBatchDivision(*m_layout));
}

KTCode DSDataSource::loadRecords(KTRecordArchive& archive)
{
    StoredRecord record;
    TRY(loadRecord(archive, record));
    TRY(takeStoredBase(record.base));
    TRY(m_parameters->load(archive));
    if (record.hasRecords && !isAlertView())
        TRY_AS(codes::savedDataFailed, loadData(archive, record));
    return loadRecord(archive, endOfDataSource, this);
}

bool DSDataSource::takeLoadedParent(DSDataSourceBase* parent)
{
    if (parent)
        m_parentsDataVersion = parent->getReader().m_dataVersion;
    return true;
}

// Only the descriptions are read here. The records, the view and the totals stay in the file until they are needed.
KTCode DSDataSource::loadData(KTRecordArchive& archive, const StoredRecord& record)
{
    takeLayout();
    m_keyLayout = m_state->getKeyLayout();
    m_totallerInfo = TRY(m_state->getTotallerInfo());
    m_dataDate = record.dataDate;
    m_dataTime = record.dataTime;
    m_dataTimeZone = record.dataTimeZone;
    m_hasNarrowSavedTexts = record.getTextForm() == SRTextForm::narrow;

    DSReportStreamPool& pool = m_manager.getStreamPool();
    SRSavedRecords::Loaded loaded = TRY(SRSavedRecords::load(
        archive, pool, m_state->getLoadedLayout(), m_manager.getTempStorage(), record.getTextForm()));
    m_savedRecords = std::move(loaded.records);
    m_savedRecords->setLetterCase(m_keyLayout.letterCase);
    if (!m_savedRecords->holdsAllOf(*m_layout, SRPart::database))
        return refuseDamagedData();
    bool lacksVariables = false;
    if (record.hasFormulas && record.hasVariables) {
        m_runVariables = makeVariables();
        TRY(m_runVariables->load(
            archive, getReportDocument().getFormulaInterface().getVariableManager(), lacksVariables));
    }
    const bool isFilterKept = TRY(loadView(archive));
    if (!loaded.order.empty() && !m_view.hasOrder())
        m_view.setOrder(std::move(loaded.order));
    TRY(loadConstants(record));

    const bool isSorted = record.isSorted && (m_view.hasOrder() || !loaded.isSorted);
    m_valid = {.records = true, .formulas = true, .filter = isFilterKept, .sort = isSorted};
    m_isFromFile = m_needsLoading = true;
    m_appliedSelection =
        m_manager.share(record.knowsSelection ? PFAppliedSelection {{record.selection, record.selectionSyntax},
                            {record.viewSelection, record.viewSyntax}, record.selectionCase, record.formulasBehind}
                                              : PFAppliedSelection::of(m_definition->getDefinition()));
    m_lacksRejectedRows = !m_appliedSelection->isEmpty();
    // The totals of older versions have narrow texts, or a stream of their own. They are computed again.
    const bool areTotalsCurrent = record.base.isUnicode && record.base.isTotallerCurrent && record.totallerLength > 0;
    if (record.hasTotals && areTotalsCurrent && record.totallerVersion == DSTotaller::storedVersion) {
        auto range = pool.openRange({record.totallerStream, totallerStreamName, record.totallerVersion,
            record.totallerStart, record.totallerLength});
        m_valid.totals = range.succeeded();
        if (range.succeeded())
            m_storedTotaller = range.take();
        else
            KTRIgnoreError();
    }
    m_recordsTotalled = m_view.getRecordCount(getNSavedRecords());
    if (!record.hasFormulas || lacksVariables || !m_savedRecords->hasFormulaRecords()
        || !m_savedRecords->holdsAllOf(*m_layout, SRPart::formula))
        invalidateFormulas();
    if (!m_valid.filter || !m_valid.sort || !m_valid.totals)
        invalidateTotaller();
    return success;
}

// Returns false when the view has lost its filter.
KTResult<bool> DSDataSource::loadView(KTRecordArchive& archive)
{
    KTResult<bool> result =
        m_view.load(archive, m_manager.getStreamPool(), m_savedRecords->getBatchDivision(*m_layout));
    return result.code() == codes::recordNotFound ? KTResult<bool>(true) : std::move(result);
}

KTCode DSDataSource::loadConstants(const StoredRecord& record)
{
    const SRStoredLayout& layout = m_state->getLoadedLayout();
    if (layout.constantFormulas.columns.empty() && layout.constantColumns.columns.empty())
        return success;
    DSReportStreamPool& pool = m_manager.getStreamPool();
    const SRStreamInfo stream {
        record.constantStream, constantStreamName, 0, record.constantsStart, record.constantsLength};
    auto range = TRY(stream.length > 0 ? pool.openRange(stream) : pool.openWholeStream(stream));
    const std::vector<std::byte> images = TRY(range->readUncompressed());
    const std::size_t formulasSize = record.constantFormulaCount == 0 ? 0
        : record.constantFormulaImageSize > 0                         ? record.constantFormulaImageSize
                                                                      : record.constantFormulasSize;
    if (formulasSize > images.size())
        return refuseDamagedData();
    const bool isNarrow = record.getTextForm() == SRTextForm::narrow;
    const std::span<const std::byte> formulaImage = std::span(images).first(formulasSize);
    TRY(isNarrow ? loadNarrowConstants(m_constants, formulaImage, layout.constantFormulas)
                 : m_constants.loadFormulaImage(formulaImage, layout.constantFormulas));

    SRStoredPart columns = layout.constantColumns;
    for (SRStoredPart::Column& column : columns.columns) {
        if (column.slot.presenceBit < record.columnOffsets.size())
            column.slot.offset = record.columnOffsets[column.slot.presenceBit];
    }
    const std::span<const std::byte> columnImage = std::span(images).subspan(formulasSize);
    TRY(isNarrow ? loadNarrowConstants(m_constants, columnImage, columns)
                 : m_constants.loadColumnImage(columnImage, columns));

    // The image can't tell a null from a formula that the report state evaluates itself.
    for (const SRStoredPart::Column& column : layout.constantFormulas.columns) {
        if (!column.field)
            continue;
        const FLFormulaKind kind = static_cast<RDFormulaFieldDefinition&>(*column.field).getFormulaKind();
        if (kind == FLFormulaKind::topNValue || kind == FLFormulaKind::groupSortOrder)
            m_constants.remove(*column.field);
    }
    return success;
}

KTCode DSDataSource::loadSavedData(DSStatusSink* sink)
{
    DiagnosticLogger log(u"Load saved data");
    m_needsLoading = false;
    if (sink) {
        sink->showLoadingSavedRecords();
        if (m_view.hasOrder())
            sink->showLoadingIndex();
    }
    if (const KTCode code = m_view.prepareForReading(m_savedRecords->getBatchDivision(*m_layout)); code.failed()) {
        log.addInformation(u"Error occurred, invalidating data source");
        invalidateSavedRecords();
        return withCause(codes::savedDataFailed, code);
    }
    if (!m_storedTotaller)
        return success;

    // Totals that can't be read are computed again.
    auto totaller =
        DSTotaller::reloadTotaller(*m_storedTotaller, m_totallerInfo, *this, m_manager.getTempStorage(), sink);
    if (totaller.failed()) {
        KTRIgnoreError();
        invalidateTotaller();
        return success;
    }
    m_totaller = totaller.take();
    m_storedTotaller.reset();
    return success;
}
