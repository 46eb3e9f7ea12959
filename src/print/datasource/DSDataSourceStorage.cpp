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
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

namespace {

constexpr std::uint16_t recordVersion = 0x0701;
// Has to stay above recordVersion: loadSizes takes a higher version as the sign that the sizes of
// a record are 32 bits wide.
constexpr std::uint16_t dataVersion = 0x0900;
// storeConstants writes the stream under this name and loadConstants opens it by the same one, so
// a new name would cut off the files that exist already.
constexpr char16_t constantStreamName[] = u"ConstantRecordsStream";
constexpr char16_t totallerStreamName[] = u"TotallerStream";

// Gives the layouts of this file one stop type. The fields may be left out: the two end markers
// below have none and only close the records that precede them.
constexpr KTRecordLayout makeLayout(
    DSRecordType type, std::uint16_t version, std::uint16_t level, std::span<const KTRecordField> fields = {})
{
    return {.type = type, .version = version, .level = level, .fields = fields, .stopType = DSRecordType::endOfManager};
}
constexpr KTRecordLayout endOfDataSource = makeLayout(DSRecordType::endOfDataSource, recordVersion, 0);
constexpr KTRecordLayout endOfDrillDownView = makeLayout(DSRecordType::endOfDrillDownView, recordVersion, 0);

// Comes ahead of the data source's own records, so that loadDataSource knows which class to create
// before it lets the new object read the rest. Whether there are alerts is then decided by the
// loaded parameters, not by this record.
struct KindRecord {
    DSDataSourceBase::Kind kind {};
    bool hasAlerts = false;

    static KTRecordLayout layout()
    {
        // Static, because makeLayout gets only a span over the array, and the layout that is
        // returned must not refer to an array that ended with this call.
        static constexpr KTRecordField fields[] = {
            stored<&KindRecord::kind>("kind"),
            stored<&KindRecord::hasAlerts>("hasAlerts"),
        };
        return makeLayout(DSRecordType::dataSourceKind, recordVersion, 1, fields);
    }
};

} // namespace

// Names an attached data source of a subreport without a pointer: by the ID of the subreport's
// document and a position in that document's list. makeStoredBase works out the pair, and
// takeStoredBase turns it back into an object.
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

// The message of successive records or groups that have triggered an alert.
struct DSStoredMessage {
    // Length of the run. Three records in turn with the same text are one message with count 3.
    std::uint32_t count = 0;
    KTString text;

    KTCode store(KTRecordArchive& archive) const
    {
        TRY(archive.store(count));
        return archive.store(text);
    }
    KTCode load(KTRecordArchive& archive)
    {
        TRY(archive.load(count));
        return archive.load(text);
    }
};

// The part that both kinds of data source store, as the first field of their own record.
// makeStoredBase fills it from the live object and takeStoredBase applies it to a newly created
// one.
struct DSStoredBase {
    std::vector<DSStoredAttachment> attachments;
    // Decides how the texts of the whole record are read, through getTextForm. makeStoredBase sets
    // it, so only records that come from a file can have narrow texts.
    bool isUnicode = false;
    std::vector<KTString> alertNames;
    // Written as true here. A loaded record that says false makes findStoredTotaller pass over the
    // stored totals.
    bool isTotallerCurrent = true;
    std::vector<std::uint32_t> triggerCounts; // one for each name
    std::vector<DSStoredMessage> messages; // of all alerts in turn; older records lack them

    // Writes no number of elements. loadCounts takes it from alertNames, so there must be one
    // count for each name, and the names must stand before the counts in the field list.
    KTCode storeCounts(KTRecordArchive& archive) const
    {
        for (const std::uint32_t count : triggerCounts)
            TRY(archive.store(count));
        return success;
    }
    // Appends to triggerCounts, so it expects a record that hasn't been loaded before. Three names
    // already read mean that three counts follow.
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
            stored<&DSStoredBase::messages, std::uint32_t>("messages"),
        };
        return makeLayout(DSRecordType::dataSourceBase, recordVersion, 4, fields);
    }
};

namespace {

// A drill-down view stores no rows, only the shared part and its values. The rows come from the
// reader of its parent, which is looked up again after loading.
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

// Creates an object of the stored kind, lets it read its records, finds its parent and only then
// hands it to the manager. An unknown kind, a parent that isn't found or a refusal by
// takeLoadedParent ends in success without a new data source; the unique_ptr then deletes what was
// read.
KTCode DSDataSourceBase::loadDataSource(KTRecordArchive& archive, DataSourceManager& manager, DSDataSet& dataSet)
{
    KindRecord header;
    TRY(loadRecord(archive, header));
    // Holds nothing but the document. The real parameters are read by loadRecords, so they can't
    // be asked for before that call.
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
    // Parameters of another document are refused, and so is a group path on anything but a
    // drill-down view, since only such a view lies below a group.
    const std::uint16_t levels = parameters.groupPath.getNLevels();
    if (parameters.getReportDocument() != &manager.getDocument() || (levels > 0 && !source->isDrillDown()))
        return KTRStoreError(codes::savedDataFailed);
    DSDataSourceBase* parent = nullptr;
    // Two kinds of view have a parent: a drill-down view and an alert view. Its parameters are
    // derived from those of the view. An alert view loses its alerts, while a drill-down view
    // keeps them, so that one opened within an alert view finds that alert view as its parent.
    if (source->isDrillDown() || parameters.hasAlerts()) {
        if (!source->isDrillDown())
            parameters.clearAlerts();
        parameters.setDrillDownParameters(nullptr);
        // The parent lies one group level higher: 3 levels become 2, and 1 becomes 0. The maximum
        // keeps 0 at 0, as it is for an alert view; without it the unsigned subtraction would wrap
        // round.
        parameters.groupPath.setNLevels(std::max<std::uint16_t>(levels, 1) - 1U);
        // Searches only what the manager holds at this moment, so a parent has to be loaded before
        // its views. A view without one is dropped, and loading goes on.
        parent = manager.findDataSource(parameters);
        if (!parent)
            return success;
    }
    // The parent is null for a data source that is neither kind of view. Adding comes last, so the
    // manager never gets an object whose records or parent failed.
    if (source->takeLoadedParent(parent))
        manager.addDataSource(std::move(source), dataSet, parent);
    return success;
}

// Flattens attachments and triggered alerts into plain lists. Attachments are looked for in the
// documents of the subreports, except those on demand and those without a document, so an
// attachment found only there isn't stored.
DSStoredBase DSDataSourceBase::makeStoredBase() const
{
    DSStoredBase record;
    record.isUnicode = true;
    for (RDSubreportObject* subreport : getReportDocument().getDefinition().getSubreportObjects()) {
        RDReportDocument* document = RDReportDocument::of(subreport->getSubreportDocument());
        if (!document || subreport->isOnDemand)
            continue;
        // Counts the data sources that aren't attached too, since loading uses the index as a
        // position in the whole list. If only the third one is attached, 2 is stored.
        std::int16_t index = 0;
        for (const DSDataSourceBase* source : DataSourceManager::of(*document).getDataSourcesInStoredOrder()) {
            if (m_attachments.contains(source->m_serialNumber))
                record.attachments.push_back({document->getChildID(), index});
            ++index;
        }
    }
    // The messages don't say which alert they belong to; loading divides them by the trigger
    // counts. Alert A with runs of 2 and 1 and alert B with a run of 1 give the counts 3 and 1 and
    // the message lengths 2, 1, 1. The runs of an alert therefore have to add up to its count.
    for (const auto& [alert, count, runs] : m_triggeredAlerts) {
        record.alertNames.push_back(alert->getName());
        record.triggerCounts.push_back(count);
        for (const auto& [message, length] : runs)
            record.messages.push_back({length, message});
    }
    return record;
}

// Reverses makeStoredBase, and leaves out what no longer fits the report instead of failing:
// attachments whose document or index isn't found, and alerts whose name is gone. The data sources
// of the subreports have to be in their managers by now, or their attachments are lost.
KTCode DSDataSourceBase::takeStoredBase(const DSStoredBase& record)
{
    std::map<std::uint32_t, std::span<const std::unique_ptr<DSDataSourceBase>>> sourcesOf; // Each list unpacks all.
    for (auto [documentID, index] : record.attachments) {
        // The document is looked up only when its ID occurs for the first time. If that fails, the
        // empty list stays in the map, so later attachments with the same ID fail the range check
        // below without another search.
        const auto [sources, isNew] = sourcesOf.try_emplace(documentID);
        RDReportDocument* document =
            isNew ? RDReportDocument::of(getReportDocument().childFromID(documentID)) : nullptr;
        if (document)
            sources->second = DataSourceManager::of(*document).getDataSources();
        if (index >= 0 && static_cast<std::size_t>(index) < sources->second.size())
            attach(*sources->second[static_cast<std::size_t>(index)], DSRecordOrigin::savedReading);
    }
    if (!record.attachments.empty())
        packAttachments();
    // One iterator runs through the messages of all alerts, so each alert goes on where the one
    // before it stopped.
    auto message = record.messages.begin();
    for (std::size_t i = 0; i < record.alertNames.size(); ++i) {
        // A name without a count stands for one trigger.
        TriggeredAlert triggered {.count = i < record.triggerCounts.size() ? record.triggerCounts[i] : 1};
        // Takes messages until their lengths cover the count. With a count of 3 and lengths 2, 1,
        // 1, open goes from 3 to 1 to 0 and the last message is left for the next alert. A message
        // longer than what is open is cut to it. Without stored messages the alert keeps its count
        // and has no runs.
        for (std::uint32_t open = triggered.count; open > 0 && message != record.messages.end(); ++message) {
            triggered.runs.push_back({message->text, std::min(open, message->count)});
            open -= triggered.runs.back().count;
        }
        // Looked up only after its messages have been taken. If an alert that is no longer in the
        // report were skipped earlier, its messages would go to the next one.
        triggered.alert = getReportDocument().getDefinition().alerts.find(record.alertNames[i]);
        if (triggered.alert)
            m_triggeredAlerts.push_back(std::move(triggered));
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

// Leaves the view without a reader. It can't supply rows until loadDataSource has found the parent
// and called takeLoadedParent.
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
    // Takes the reader of the parent, not the parent itself, because the parent may be a view too.
    // The view is refused if there is no parent, or if its loaded parameters don't make it a
    // drill-down view.
    m_reader = parent ? &parent->getReader() : nullptr;
    return m_reader && isDrillDown();
}

// --- A data source with records

namespace {

// Describes the rows, totals and constants, and says where their streams lie. When saving, it is
// filled step by step by describe, storeTotallerStream and storeConstants before it is written;
// when loading, it is read first and guides the steps that follow. Fields that an older record
// lacks keep the defaults given here.
struct StoredRecord {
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
    // Number of the stream that holds the images of the constants. It stays 0 if there are none to
    // write.
    std::uint32_t constantStream = 0;
    std::uint32_t totallerStream = 0;
    std::uint16_t totallerVersion = 0;
    bool isSorted = false;
    bool hasVariables = false;
    std::uint32_t totallerStart = 0;
    std::uint32_t totallerLength = 0;
    std::uint32_t constantsStart = 0;
    std::uint32_t constantsLength = 0;
    // Stays false in the records written here. If a loaded record has offsets, loadConstants puts
    // them in place of those in the layout.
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
    KTDate selectionDate = noDate;
    KTTime selectionTime = noTime;
    KTString selectionValues; // of the special fields that the selections refer to, as a digest
    std::array<KTString, DSSurroundings::count>
        surroundings; // older records lack them, so all values are computed again
    plat::LocaleId selectionLocale = 0;
    KTString selectionConstants;
    bool lacksRowsBeyondLimit = false;

    SRTextForm getTextForm() const { return base.isUnicode ? SRTextForm::wide : SRTextForm::narrow; }
    // Writes the array without its length, so DSSurroundings::count is part of the file format.
    KTCode storeSurroundings(KTRecordArchive& archive) const
    {
        for (const KTString& text : surroundings)
            TRY(archive.store(text));
        return success;
    }
    KTCode loadSurroundings(KTRecordArchive& archive)
    {
        for (KTString& text : surroundings)
            TRY(archive.load(text));
        return success;
    }
    KTCode storeSizes(KTRecordArchive& archive) const
    {
        return storeValues(
            archive, constantColumnsSize, databasePartSize, constantFormulasSize, formulaPartSize, specialFieldsSize);
    }
    // Reads five 16-bit numbers up to recordVersion and five 32-bit numbers above it, and widens
    // both to 32 bits. The order has to match storeSizes: a record of version 0x0701 has 10 bytes
    // here, one of version 0x0900 has 20.
    KTCode loadSizes(KTRecordArchive& archive)
    {
        const SRWidth width = archive.getRecordVersion() > recordVersion ? SRWidth::bits32 : SRWidth::bits16;
        for (std::uint32_t* size :
            {&constantColumnsSize, &databasePartSize, &constantFormulasSize, &formulaPartSize, &specialFieldsSize})
            *size = static_cast<std::uint32_t>(TRY(loadNumber(archive, width)));
        return success;
    }

    // The order of the fields is the order in the file. A flag must come before the fields that
    // onlyIf ties to it, as it has to be known when they are read, and the fields that older
    // records lack stand at the end.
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
            stored<&R::selectionDate>("selectionDate"),
            stored<&R::selectionTime>("selectionTime"),
            stored<&R::selectionValues>("selectionValues"),
            byHand<&R::storeSurroundings, &R::loadSurroundings>("surroundings"),
            stored<&R::selectionLocale>("selectionLocale"),
            stored<&R::selectionConstants>("selectionConstants"),
            stored<&R::lacksRowsBeyondLimit>("lacksRowsBeyondLimit"),
        };
        return makeLayout(DSRecordType::dataSource, dataVersion, 4, fields);
    }
};

} // namespace

// Writes what a data source has read into the report file, or reads it from there.
class DSDataSourceArchive {
public:
    // Keeps references into the data source, so load fills it directly. The object is made for a
    // single call of store or load, and m_record carries what its steps have to tell each other.
    explicit DSDataSourceArchive(DSDataSource& source)
        : m_source(source)
        , m_data(source.m_data)
        , m_form(source.m_form)
        , m_pool(source.getDataSourceManager().getStreamPool())
    {
    }

    KTCode store(KTRecordArchive&);
    KTCode load(KTRecordArchive&);

private:
    void describe();
    KTCode updateBurstingIndexes();
    KTCode storeTotallerStream();
    KTCode storeConstants();
    KTCode storeData(KTRecordArchive&);
    KTCode loadData(KTRecordArchive&);
    KTResult<bool> loadView(KTRecordArchive&);
    void takeSelection();
    void followSelection();
    void findStoredTotaller();
    KTCode loadConstants();

    DSDataSource& m_source;
    DSReadData& m_data;
    DSRecordForm& m_form;
    DSReportStreamPool& m_pool;
    StoredRecord m_record;
};

// --- Storing

KTCode DSDataSourceArchive::store(KTRecordArchive& archive)
{
    // Comes before describe, which copies the validity of records, formulas and totals as it
    // stands at that moment.
    if (m_data.source == DSReadData::Source::packed)
        TRY(m_source.getTotaller());
    describe();
    // May clear hasTotals again, so it has to run before the record is written.
    if (m_record.hasTotals)
        TRY_AS(codes::savedDataFailed, storeTotallerStream());
    TRY_AS(codes::savedDataFailed, storeConstants());
    TRY(storeRecord(archive, m_record));
    TRY(m_source.getParameters().store(archive));
    if (m_record.hasRecords) {
        TRY(storeData(archive));
    } else {
        // With no records, an alert view names its parent and an empty view takes the place of the
        // real one. load reads neither of them and goes straight to the end marker.
        if (m_source.isAlertView())
            TRY(m_source.getParent()->getParameters().store(archive));
        TRY(DSDataView().store(archive, m_pool, {}));
    }
    return storeRecord(archive, endOfDataSource, this);
}

// Fills in what is known without writing a stream. If the records can't be stored, the remaining
// fields keep their defaults, so hasTotals is false and store leaves out the totals as well. Rows
// with valid formulas but an outdated filter are such a case; with outdated formulas the same rows
// are stored.
void DSDataSourceArchive::describe()
{
    m_record.base = m_source.makeStoredBase();
    m_record.dataDate = m_data.date;
    m_record.dataTime = m_data.time;
    // The file can't say that records are partial. Without formula values they are filtered again when they are loaded.
    // An alert view is made again from its parent.
    m_record.hasRecords = m_data.valid.records && (m_data.valid.filter || !m_data.valid.formulas) && !m_data.isPartial
        && !m_source.isAlertView();
    if (!m_record.hasRecords)
        return;
    m_record.hasFormulas = m_data.valid.formulas && !m_data.lacksFormulaValues;
    m_record.hasTotals = m_data.valid.totals;
    m_record.isSorted = m_data.valid.sort;
    m_record.hasVariables = static_cast<bool>(m_data.variables);
    m_record.recordCount = m_source.getNSavedRecords();
    m_record.dataTimeZone = m_data.getTimeZone();
    m_record.knowsSelection = true;
    m_record.surroundings = m_data.origin.surroundings;
    m_record.lacksRowsBeyondLimit = m_data.origin.lacksRowsBeyondLimit;
    // The selection is stored only if rows that it rejects are missing. Otherwise the texts stay
    // empty while knowsSelection is true, which loading takes as rows that were read without a
    // selection.
    if (const PFAppliedSelection* applied = m_data.origin.selection.get(); applied && m_data.origin.lacksRejectedRows) {
        m_record.selection = applied->ofReport.text;
        m_record.selectionSyntax = applied->ofReport.syntax;
        m_record.viewSelection = applied->ofView.text;
        m_record.viewSyntax = applied->ofView.syntax;
        m_record.selectionCase = applied->textCase;
        m_record.formulasBehind = applied->formulasBehind;
        m_record.selectionDate = applied->date;
        m_record.selectionTime = applied->time;
        m_record.selectionValues = applied->specialValues;
        m_record.selectionLocale = applied->locale;
        m_record.selectionConstants = applied->constants;
    }
}

// Totals that still lie in a file are copied as they are, without being unpacked; others are
// compressed from memory. In both cases the place they were written to goes into the record.
KTCode DSDataSourceArchive::storeTotallerStream()
{
    const std::shared_ptr<SRStoredRange>& stored = m_data.storedTotaller;
    DiagnosticLogger log(stored ? u"Copying totaller stream" : u"Compressing totaller stream");
    const SRStreamInfo totaller =
        TRY(stored ? m_pool.copyRange(stored) : m_data.totaller->storeTotaller(m_pool, m_source.getStatusSink()));
    log.addInformation(u"TotallerStream ID", static_cast<std::int32_t>(totaller.number));
    log.addInformation(u"TotallerStream type", totaller.version);
    // Totals that the record can't describe are computed again on opening.
    m_record.hasTotals = totaller.number != 0 && totaller.start + totaller.length <= UINT32_MAX;
    if (m_record.hasTotals) {
        m_record.totallerStream = totaller.number;
        m_record.totallerVersion = totaller.version;
        m_record.totallerStart = static_cast<std::uint32_t>(totaller.start);
        m_record.totallerLength = static_cast<std::uint32_t>(totaller.length);
    }
    return success;
}

// Describes the layout in the record, and writes the image of the constant formulas and that of the constant columns.
KTCode DSDataSourceArchive::storeConstants()
{
    const DSReportState* const state = m_source.getReportState();
    if (!state || !state->isValid()) // it has never been checked, and has no data
        return success;
    const SRDataSourceRecord& constants = m_source.getConstantRecord();
    const SRStoredLayout layout = state->makeStoredLayout(constants);
    auto countOf = [](const SRStoredPart& part) { return static_cast<std::uint16_t>(part.columns.size()); };
    m_record.constantColumnCount = countOf(layout.constantColumns);
    // Memo fields are counted separately, and the database part can also hold columns that aren't
    // database fields. So this isn't simply the number of its columns.
    m_record.columnCount = static_cast<std::uint16_t>(
        std::ranges::count_if(layout.database.columns, [](const SRStoredPart::Column& column) {
            return isA<RDDatabaseFieldDefinition>(*column.field) && !column.slot.isMemo();
        }));
    m_record.memoCount = layout.database.memoCount;
    m_record.constantFormulaCount = countOf(layout.constantFormulas);
    m_record.formulaCount = countOf(layout.formulas);
    m_record.specialFieldCount = countOf(layout.specialFields);
    m_record.constantColumnsSize = layout.constantColumns.length;
    m_record.databasePartSize = layout.database.length;
    // The same size goes into two fields. Older records have only constantFormulasSize, and
    // loadConstants prefers the other one if it isn't 0.
    m_record.constantFormulasSize = m_record.constantFormulaImageSize = layout.constantFormulas.length;
    m_record.formulaPartSize = layout.formulas.length;
    m_record.specialFieldsSize = layout.specialFields.length;
    m_record.hasFormulaOffsets = m_record.constantFormulaCount > 0; // the table itself is never stored

    DiagnosticLogger log(u"Storing the constant record");
    log.addInformation(u"Number of constant formula fields", m_record.constantFormulaCount);
    // Both images share one stream: the formulas first and the columns directly behind them.
    // loadConstants cuts it at the length of the formula image, so the order must not change.
    RDValueBytes images = constants.makeImage(layout.constantFormulas);
    if (m_record.constantColumnCount > 0)
        std::ranges::copy(constants.makeColumnImage(layout), std::back_inserter(images));
    if (images.empty())
        return success;
    const SRStreamInfo written = TRY(m_pool.writeUncompressed(constantStreamName, images));
    m_record.constantStream = written.number;
    // Unlike totals, constants can't be left out: if toStoredPosition fails, the save fails.
    m_record.constantsStart = TRY(toStoredPosition(written.start));
    m_record.constantsLength = TRY(toStoredPosition(written.length));
    return success;
}

// Writes rows, variables and view in the order in which loadData reads them. The indexes are
// updated first, so that the rows are stored with their current ones.
KTCode DSDataSourceArchive::storeData(KTRecordArchive& archive)
{
    TRY_AS(codes::savedDataFailed, updateBurstingIndexes());
    // The rows must lie where the stored items of the report state say.
    DSStatusSink* const sink = m_source.getStatusSink();
    TRY(m_data.records->store(
        archive, m_pool, {*m_source.getReportState()->getRecordLayout(), m_form.keys, m_data.view.hasOrder(), sink}));
    // loadData tests the same two flags to decide whether variables follow. The conditions have to
    // stay alike, or the next record would be read as the wrong one.
    if (m_record.hasFormulas && m_record.hasVariables)
        TRY(m_data.variables->store(archive));
    if (sink && m_data.view.hasOrder())
        sink->showSavingIndex();
    // The view is stored by the same division into batches that loadView passes when it reads the
    // view back.
    return m_data.view.store(archive, m_pool, m_data.records->getBatchDivision(*m_form.layout));
}

// The indexes pay only for data that is opened again with another selection, so they are made when it is saved.
KTCode DSDataSourceArchive::updateBurstingIndexes()
{
    std::vector<RDFieldDefinition*> fields;
    for (const RDBurstingField* bursting : m_source.getReportDocument().getDefinition().sorting.getBurstingFields()) {
        const DSFieldPlace* place = bursting->getField() ? m_form.layout->find(*bursting->getField()) : nullptr;
        // A burstable field must have a place in the rows. One in the formula part counts only
        // while the formula values are valid, since an index over outdated values would find the
        // wrong rows.
        if (place && (place->part == SRPart::database || (place->part == SRPart::formula && m_data.valid.formulas)))
            fields.push_back(bursting->getField());
    }
    // Set before the indexes are made, so that they treat letter case as the keys do.
    m_data.records->setLetterCase(m_form.keys.letterCase);
    return m_data.records->updateBurstingIndexes(fields, m_source);
}

// --- Loading

KTCode DSDataSourceArchive::load(KTRecordArchive& archive)
{
    TRY(loadRecord(archive, m_record));
    TRY(m_source.takeStoredBase(m_record.base));
    TRY(m_source.getParameters().load(archive));
    if (m_record.hasRecords && !m_source.isAlertView())
        TRY_AS(codes::savedDataFailed, loadData(archive));
    return loadRecord(archive, endOfDataSource, this);
}

// Only the descriptions are read here. The records, the view and the totals stay in the file until they are needed.
KTCode DSDataSourceArchive::loadData(KTRecordArchive& archive)
{
    DSReportState& state = *m_source.getReportState();
    auto totals = TRY(state.getTotallerInfo());
    m_form = {state.getRecordLayout(), std::move(totals), state.getKeyLayout()};
    m_data.date = m_record.dataDate;
    m_data.time = m_record.dataTime;
    m_data.origin.surroundings = m_record.surroundings;
    m_data.origin.lacksRowsBeyondLimit = m_record.lacksRowsBeyondLimit;
    m_data.origin.timeZone = m_record.dataTimeZone;
    m_data.hasNarrowTexts = m_record.getTextForm() == SRTextForm::narrow;

    // The rows are read by the layout that was loaded with the report, which describes how they
    // lie in the file. m_form.layout is the one the report works with now; the check below
    // compares the rows with it.
    SRSavedRecords::Loaded loaded = TRY(SRSavedRecords::load(archive, m_pool, state.getLoadedLayout(),
        m_source.getDataSourceManager().getTempStorage(), m_record.getTextForm()));
    m_data.records = std::move(loaded.records);
    m_data.records->setLetterCase(m_form.keys.letterCase);
    // Missing formula values can be computed again from the rows, as is done further down.
    // Database values can't, so here a gap is an error.
    if (!m_data.records->holdsAllOf(*m_form.layout, SRPart::database))
        return refuseDamagedData();
    bool lacksVariables = false;
    if (m_record.hasFormulas && m_record.hasVariables) {
        m_data.variables = m_source.getContexts().makeVariables();
        TRY(m_data.variables->load(
            archive, m_source.getReportDocument().getFormulaInterface().getVariableManager(), lacksVariables));
    }
    const bool isFilterKept = TRY(loadView(archive));
    // An order that comes with the rows serves only if the view has none of its own.
    if (!loaded.order.empty() && !m_data.view.hasOrder())
        m_data.view.setOrder(std::move(loaded.order));
    TRY(loadConstants());

    // Sorted rows count as sorted if there is an order to read them by, or if the rows don't claim
    // to be sorted. If they do claim it but no order was found, the result is false and the rows
    // are sorted again.
    const bool isSorted = m_record.isSorted && (m_data.view.hasOrder() || !loaded.isSorted);
    // Totals are left invalid here until findStoredTotaller has opened them. The assignment
    // replaces all flags, so it has to come before the calls below that set or clear single ones.
    m_data.valid = {.records = true, .formulas = true, .filter = isFilterKept, .sort = isSorted};
    m_data.source = DSReadData::Source::file;
    m_data.origin.rows = state.getQueriedRows();
    // Must run before followSelection, which reads the selection that is set here.
    takeSelection();
    findStoredTotaller();
    m_data.recordsTotalled = m_data.view.getRecordCount(m_source.getNSavedRecords());
    // Formula values count as outdated if they weren't stored, if the variables they depend on are
    // incomplete, or if the rows lack a formula that the present layout has.
    if (!m_record.hasFormulas || lacksVariables || !m_data.records->hasFormulaRecords()
        || !m_data.records->holdsAllOf(*m_form.layout, SRPart::formula))
        m_source.invalidateFormulas();
    if (!m_record.hasFormulas)
        followSelection();
    // Comes last, because followSelection may have made the filter invalid after the totals were
    // opened. Totals over rows that are filtered or sorted anew would no longer match them.
    if (!m_data.valid.filter || !m_data.valid.sort || !m_data.valid.totals)
        m_source.invalidateTotaller();
    return success;
}

// Returns false when the view has lost its filter.
KTResult<bool> DSDataSourceArchive::loadView(KTRecordArchive& archive)
{
    KTResult<bool> result = m_data.view.load(archive, m_pool, m_data.records->getBatchDivision(*m_form.layout));
    // A view that isn't in the file has lost nothing, so this counts as a kept filter. Other
    // errors are passed on, as is the view's own answer.
    return result.code() == codes::recordNotFound ? KTResult<bool>(true) : std::move(result);
}

void DSDataSourceArchive::takeSelection()
{
    PFAppliedSelection selection {{m_record.selection, m_record.selectionSyntax},
        {m_record.viewSelection, m_record.viewSyntax}, m_record.selectionCase, m_record.formulasBehind,
        m_record.selectionDate, m_record.selectionTime, m_record.selectionValues, m_record.selectionLocale,
        m_record.selectionConstants};
    // For a record that doesn't know its selection, the rows are taken to have been read with the
    // one that the report has now.
    if (!m_record.knowsSelection)
        selection = PFAppliedSelection::of(m_source.getDefinitionInterface().getDefinition());
    m_data.origin.selection = m_source.getDataSourceManager().share(std::move(selection));
    // Not stored but derived: a selection that isn't empty means that the rows it rejects are
    // missing. describe writes an empty one if no rows are missing, so the flag survives saving
    // and loading.
    m_data.origin.lacksRejectedRows = !m_data.origin.selection->isEmpty();
}

// A report that couldn't run was saved without comparing its selection with the one that its rows were read for.
void DSDataSourceArchive::followSelection()
{
    // Done even if the selections are the same, since this runs only for records without stored
    // formula values, whose filter has to be applied again.
    m_source.invalidateFilter();
    const PFAppliedSelection& former = *m_data.origin.selection;
    const PFAppliedSelection present = PFAppliedSelection::of(m_source.getDefinitionInterface().getDefinition());
    const bool isSame = former.ofReport == present.ofReport && former.ofView == present.ofView
        && former.textCase == present.textCase && former.formulasBehind == present.formulasBehind;
    // A different selection matters only if rejected rows are missing, because the new one might
    // accept some of them. If the rows are complete, filtering them again is enough.
    m_source.m_openChanges.setIf(DSChange::recordSelection, !isSame && m_data.origin.lacksRejectedRows);
}

// The totals of older versions have narrow texts, or a stream of their own. They are computed again.
void DSDataSourceArchive::findStoredTotaller()
{
    const bool areTotalsCurrent =
        m_record.base.isUnicode && m_record.base.isTotallerCurrent && m_record.totallerLength > 0;
    if (!m_record.hasTotals || !areTotalsCurrent || m_record.totallerVersion != DSTotaller::storedVersion)
        return;
    auto range = m_pool.openRange({m_record.totallerStream, totallerStreamName, m_record.totallerVersion,
        m_record.totallerStart, m_record.totallerLength});
    // A range that can't be opened isn't an error for the load. The totals stay invalid, and
    // loadData has them computed again. If it opens, only the range is kept, and
    // storeTotallerStream can later copy it.
    m_data.valid.totals = range.succeeded();
    if (range.succeeded())
        m_data.storedTotaller = range.take();
    else
        KTRIgnoreError();
}

// Reads the stream that storeConstants wrote and divides it into formulas and columns by the
// layout loaded with the report. The values go into the constants of the data source, which the
// rows share.
KTCode DSDataSourceArchive::loadConstants()
{
    const SRStoredLayout& layout = m_source.getReportState()->getLoadedLayout();
    if (layout.constantFormulas.columns.empty() && layout.constantColumns.columns.empty())
        return success;
    SRDataSourceRecord& constants = m_source.getConstants().values;
    const SRStreamInfo stream {
        m_record.constantStream, constantStreamName, 0, m_record.constantsStart, m_record.constantsLength};
    // A length of 0 means that the record gives no range within a stream, so the constants fill
    // the stream named by its number.
    auto range = TRY(stream.length > 0 ? m_pool.openRange(stream) : m_pool.openWholeStream(stream));
    const std::vector<std::byte> images = TRY(range->readUncompressed());
    // With no constant formulas the whole image belongs to the columns. Otherwise the newer size
    // counts, and if it is 0 the older one: sizes of 0 and 40 with 100 bytes read give 40 bytes of
    // formulas and 60 of columns.
    const std::size_t formulasSize = m_record.constantFormulaCount == 0 ? 0
        : m_record.constantFormulaImageSize > 0                         ? m_record.constantFormulaImageSize
                                                                        : m_record.constantFormulasSize;
    // The split below requires this: a span can't be cut beyond its end.
    if (formulasSize > images.size())
        return refuseDamagedData();
    const bool isNarrow = m_record.getTextForm() == SRTextForm::narrow;
    const std::span<const std::byte> formulaImage = std::span(images).first(formulasSize);
    TRY(isNarrow ? loadNarrowConstants(constants, formulaImage, layout.constantFormulas)
                 : constants.loadFormulaImage(formulaImage, layout.constantFormulas));

    // A copy, because the offsets are changed for this one image while the loaded layout stays as
    // it is.
    SRStoredPart columns = layout.constantColumns;
    for (SRStoredPart::Column& column : columns.columns) {
        // The table is indexed by the presence bit. With the offsets 0, 8, 24, a column with bit 2
        // is read at 24. A column beyond the end of the table keeps the offset from the layout.
        if (column.slot.presenceBit < m_record.columnOffsets.size())
            column.slot.offset = m_record.columnOffsets[column.slot.presenceBit];
    }
    const std::span<const std::byte> columnImage = std::span(images).subspan(formulasSize);
    TRY(isNarrow ? loadNarrowConstants(constants, columnImage, columns)
                 : constants.loadColumnImage(columnImage, columns));

    // The image can't tell a null from a formula that has failed or that the report state evaluates itself. These are
    // computed when they are read.
    for (const SRStoredPart::Column& column : layout.constantFormulas.columns) {
        // Removed rather than kept as null, so that a later reader finds no value and computes it.
        if (column.field && !constants.getValue(*column.field))
            constants.remove(*column.field);
    }
    return success;
}

// --- A data source with records

KTCode DSDataSource::storeRecords(KTRecordArchive& archive) { return DSDataSourceArchive(*this).store(archive); }
KTCode DSDataSource::loadRecords(KTRecordArchive& archive) { return DSDataSourceArchive(*this).load(archive); }

// Accepts a missing parent, which is normal for a data source that reads its own rows. An alert
// view notes which version of its parent's data it belongs to.
bool DSDataSource::takeLoadedParent(DSDataSourceBase* parent)
{
    if (parent)
        m_parentsDataVersion = parent->getReader().m_dataVersion;
    return true;
}
