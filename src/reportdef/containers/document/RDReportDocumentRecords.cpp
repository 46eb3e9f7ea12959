/*
 * Writes a report document to its contents stream and reads it back. StoredRecord is the
 * go-between: makeStoredRecord fills it from the members, takeStoredRecord hands it back, and one
 * field table serves both directions. Storing runs from storeContents through storeContentsStream
 * to storeRecords, loading from loadContents through loadRecords to finishLoading. Both sides
 * handle the records in the same order, with the children and then the saved data after the
 * trailing records, so a change on one side needs its twin on the other. m_omitsData and m_version
 * carry state through a save, and storeContents settles both at its end.
 */
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/documents/KTSummInfo.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "main/OptionGroups.h"
#include "messages/document.h"
#include "messages/ktlib.h"
#include "messages/older.h"
#include "platform/files/Access.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/containers/document/RDReportInfo.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

// The stream "Contents": the document's own record, the definition, the formula variables, a few trailing records and
// an end record. The records of saved grids may follow.

static constexpr char16_t contentsName[] = u"Contents";
static constexpr std::uint16_t recordVersion = 0x0700;
static constexpr KTRecordLayout endLayout {.type = RecordType::endOfDocument, .level = 0};

struct RDReportDocument::StoredRecord {
    // Left in place when a record ends before these fields. As the largest 16-bit value it fails
    // the upper bound in hasReadableData, provided the current format is lower.
    static constexpr std::uint16_t unknownSchema = 0xFFFF;
    // These two are bits of savedDataOptions: 3 means both, 0 neither. loadRecords lets summaries
    // imply data, so a stored 1 turns on both options.
    static constexpr std::int16_t savesSummaries = 1;
    static constexpr std::int16_t savesData = 2;

    // Must be set before the record is stored or loaded, because the library part in the middle of
    // the record goes straight through this pointer.
    RDReportDocument* document = nullptr;
    RDFileVersion version {};
    KTString subreportName {};
    RDReportKind reportKind = RDReportKind::columnar; // the definition's record decides
    KTDate printDate = noDate;
    KTTime printTime = noTime;
    bool isPrintDateTimeFixed = false;
    std::int16_t savedDataOptions = 0;
    bool hasSavedData = false;
    bool hasFormulaInterface = true;
    // Present in the stream only when hasSavedData is true; otherwise it stays 0.
    std::uint32_t savedDataStream = 0;
    std::array<plat::Guid, 2> identifiers {};
    std::uint32_t identifierValue = 0;
    std::int32_t nextMemberID = firstMemberID;
    std::uint16_t savedDataSchema = unknownSchema;
    std::vector<PassThroughStream> passThroughStreams {};
    bool savePreviewPicture = false;
    std::uint16_t savedDataFormat = unknownSchema;
    KTString timeZoneText {};
    KTString dataLocaleText {};

    bool hasReadableData() const;
    // The qualified call runs KTDoc's own part and no override, so just the base class's data
    // lands inside this record.
    KTCode storeLibraryRecord(KTRecordArchive& archive) const { return document->KTDoc::store(archive); }
    KTCode loadLibraryRecord(KTRecordArchive& archive) { return document->KTDoc::load(archive); }
    // Both identifiers go out as one block of memory, so the layout of the array is also the
    // layout in the file.
    KTCode storeIdentifiers(KTRecordArchive& archive) const
    {
        return archive.storeBlock(&identifiers, sizeof identifiers);
    }
    KTCode loadIdentifiers(KTRecordArchive& archive) { return archive.loadBlock(&identifiers, sizeof identifiers); }
    std::uint16_t getSchema() const { return savedDataSchema; }
    // The format field comes later in the table and overwrites this if the record has it. A record
    // that ends after a schema of 0x0600 is thus left with 0x0600 for both.
    void setSchema(std::uint16_t schema) { savedDataSchema = savedDataFormat = schema; } // older records have no format
    static KTRecordLayout layout();
};

// The order of the table is the order in the file. hasSavedData has to precede the stream number
// that depends on it, and the schema has to precede the format, which its setter also fills.
// Reserved entries keep their places with a zero.
KTRecordLayout RDReportDocument::StoredRecord::layout()
{
    using Record = StoredRecord;
    static constexpr KTRecordField fields[] = {
        storedInside<&Record::version, &RDFileVersion::major>("major"),
        storedInside<&Record::version, &RDFileVersion::minor>("minor"),
        storedInside<&Record::version, &RDFileVersion::letter>("letter"),
        reserved<std::int16_t {0}>(),
        stored<&Record::subreportName>("subreportName"),
        stored<&Record::reportKind>("reportKind"),
        stored<&Record::printDate>("printDate"),
        stored<&Record::printTime>("printTime"),
        stored<&Record::isPrintDateTimeFixed>("isPrintDateTimeFixed"),
        stored<&Record::savedDataOptions>("savedDataOptions"),
        stored<&Record::hasSavedData>("hasSavedData"),
        stored<&Record::hasFormulaInterface>("hasFormulaInterface"),
        byHand<&Record::storeLibraryRecord, &Record::loadLibraryRecord>("library"),
        onlyIf<&Record::hasSavedData>(stored<&Record::savedDataStream>("savedDataStream")),
        byHand<&Record::storeIdentifiers, &Record::loadIdentifiers>("identifiers"),
        stored<&Record::identifierValue>("identifierValue"),
        stored<&Record::nextMemberID>("nextMemberID"),
        exchanged<&Record::getSchema, &Record::setSchema>("savedDataSchema"),
        stored<&Record::passThroughStreams, std::uint32_t>("passThroughStreams"),
        stored<&Record::savePreviewPicture>("savePreviewPicture"),
        stored<&Record::savedDataFormat>("savedDataFormat"),
        stored<&Record::timeZoneText>("timeZoneText"),
        reserved<std::int16_t {0}>(),
        stored<&Record::dataLocaleText>("dataLocaleText"),
        reserved<std::int16_t {0}>(),
    };
    return {.type = RecordType::document, .level = 4, .fields = fields};
}

// Decides from the numbers alone whether the saved data can be read; the data itself isn't
// touched.
bool RDReportDocument::StoredRecord::hasReadableData() const
{
    constexpr std::uint16_t version7Format = 0x0701;
    constexpr std::uint16_t abandonedFormat = 0x0800;
    // Format 0x0701 with schema 0x0700 is refused, while 0x0701 for both goes on to the next test.
    // makeStoredRecord writes schema 0, so the current savedDataFormat must not be 0x0701, or the
    // document would refuse its own data.
    if (savedDataFormat == version7Format && savedDataSchema < version7Format)
        return false;
    return hasSavedData && savedDataFormat != abandonedFormat && savedDataFormat <= RDReportDocument::savedDataFormat;
}

namespace {

// A number that the document only carries. It is preceded by an enumeration that knows three of its values.
struct DocumentValue {
    static constexpr std::int32_t specialValue = 201;

    std::int32_t value = 0;

    // Reduces the number to what the enumeration knows: -1 and 201 stay as they are, and 57
    // becomes 0.
    std::int32_t getKind() const { return value == -1 || value == specialValue ? value : 0; }
    // Provisional: the field "value" follows and replaces this with the exact number. In the
    // opposite order a stored 57 would end up as 0.
    void setKind(std::int32_t kind) { value = kind; }
    static KTRecordLayout getLayout(RDFileVersion version)
    {
        static constexpr KTRecordField fields[] = {
            exchanged<&DocumentValue::getKind, &DocumentValue::setKind>("kind"),
            stored<&DocumentValue::value>("value"),
        };
        // Files of version 8 use another pair of record types for the same fields. A loader has to
        // pass the version of the file, or it looks for the wrong type and finds no record.
        const bool isVersion8 = version.major == 8;
        return {.type = isVersion8 ? RecordType::documentValueOfVersion8 : RecordType::documentValue,
            .level = 2,
            .fields = fields,
            .end = isVersion8 ? RecordType::endOfDocumentValueOfVersion8 : RecordType::endOfDocumentValue};
    }
};

} // namespace

static void logVersion(DiagnosticLogger& logger, RDFileVersion version)
{
    // The second dot is there with or without a letter: 7, 0 and 'a' give "7.0.a", and without the
    // letter the text is "7.0.".
    KTString text = KTString::fromUtf8(std::to_string(version.major) + "." + std::to_string(version.minor) + ".");
    if (version.letter != 0)
        text += char16_t {version.letter};
    logger.addInformation(u"Version", text);
}

// --- Storing

bool RDReportDocument::storesSavedData() const
{
    // Subreports ask the main report's flag, so one decision holds for the whole save.
    // completeSavedData may set that flag beforehand, and it must not change until the save is
    // over, since the answer is needed several times.
    return m_dataSources && getSaveDataWithReport() && !getMainReport().m_omitsData;
}

// With data sources, the saved data must be both wanted and there; without them pictures are
// allowed.
bool RDReportDocument::storesPictures() const { return !m_dataSources || (storesSavedData() && hasSavedData()); }

KTResult<RDReportDocument::StoredRecord> RDReportDocument::makeStoredRecord()
{
    // Version and hasFormulaInterface keep their defaults: the file gets the current version, and
    // storeRecords does write the formula variables. A stream number is used up only if data will
    // be stored. With both options on, savedDataOptions is 2 | 1 = 3.
    StoredRecord record {
        .document = this,
        .subreportName = m_subreportName,
        .reportKind = m_definition->getReportKind(),
        .printDate = m_printDate,
        .printTime = m_printTime,
        .isPrintDateTimeFixed = m_isPrintDateTimeFixed,
        .savedDataOptions = static_cast<std::int16_t>((getSaveDataWithReport() ? StoredRecord::savesData : 0)
            | (getSaveSummariesWithReport() ? StoredRecord::savesSummaries : 0)),
        .hasSavedData = storesSavedData(),
        .savedDataStream = storesSavedData() ? assignStreamID() : 0,
        .identifiers = m_identifiers,
        .identifierValue = m_identifierValue,
        .nextMemberID = m_nextMemberID,
        .savedDataSchema = 0,
        .savePreviewPicture = savePreviewPicture,
        .savedDataFormat = savedDataFormat,
        .timeZoneText = m_timeZoneText,
        .dataLocaleText = m_dataLocaleText,
    };
    // Copies the streams now, because the record must list exactly those that reached the new
    // storage.
    TRY(storePassThroughStreams(record.passThroughStreams));
    return record;
}

KTCode RDReportDocument::storeTrailingRecords(KTRecordArchive& archive)
{
    TRY(storeRecord(archive, subreportSource));
    // An empty version selects the record type here, matching the empty version in the document's
    // record. The two must agree for the loader to find this record again.
    DocumentValue value {m_record362Value};
    TRY(storeRecord(archive, DocumentValue::getLayout({}), &value));
    // These go to a stream of their own and leave this archive untouched.
    TRY(storeDataItems());
    // Before the history is stored, so that the file also tells of the save that wrote it.
    m_saveHistory.recordSave();
    TRY(m_saveHistory.store(archive));
    return storeRecord(archive, endLayout, this);
}

KTCode RDReportDocument::storeChildrenAndData(KTRecordArchive& archive, std::uint32_t savedDataStream)
{
    constexpr std::uint32_t asSubreports = 0x1000;
    // Children come before the saved data, as loadRecords expects them. The stream number must be
    // the one in the document's record, since that is where the loader gets it.
    TRY(storeChildren(asSubreports));
    if (!m_dataSources)
        return success;
    return storesSavedData() ? m_dataSources->storeSavedData(archive, savedDataStream)
                             : m_dataSources->storeWithoutSavedData();
}

KTCode RDReportDocument::storeRecords(KTRecordArchive& archive)
{
    DiagnosticLogger logger;
    logger.InitDiagnosticLogger(isSubreport() ? u"Storing document (subreport)" : u"Storing document (main doc)");
    logVersion(logger, {});
    logger.addInformation(u"Saved data", storesSavedData());

    // The list of children is stored first. Links name a subreport's fields by index, so its list must be final too.
    removeOrphanChildren();
    for (RDReportDocument* document : getAllDocuments()) {
        RDFieldManager& fields = document->m_definition->getFieldManager();
        fields.checkUsedFormulas(); // a formula without code holds the fields of its former text
        fields.purgeUnusedFields();
    }
    // A thumbnail stays only if the option is on and storesPictures agrees. A report with data
    // sources that is stored without its data therefore loses it.
    if (getSummInfo() && !(savePreviewPicture && storesPictures()))
        getSummInfo()->setThumbnail({});

    // Made after the purge above and kept until the end, because the saved data is stored under
    // the number assigned here.
    const StoredRecord record = TRY(makeStoredRecord());
    logger.addInformation(u"Saved data stream ID", static_cast<std::int32_t>(record.savedDataStream));
    logger.addInformation(u"Saved data schema", record.savedDataSchema);
    logger.addInformation(u"Saved data format", record.savedDataFormat);
    TRY(storeRecord(archive, record));
    TRY(m_definition->store(archive));
    TRY(m_formulaInterface->store(archive));
    TRY(storeTrailingRecords(archive));
    if (const KTCode code = storeChildrenAndData(archive, record.savedDataStream); code.failed())
        return KTRStoreError(codes::subreportsOrDataNotStored, code);
    // The record has its own copy of the print date and time by now, so this can't alter what was
    // stored.
    resetPrintDateTime();
    // One summary per file: the main report writes it, and loadRecords reads it back only there.
    return isSubreport() ? success : TRY(RDReportInfo::collect(*this)).storeToStorage(*getStorage());
}

KTCode RDReportDocument::storeContentsStream()
{
    using namespace plat::access;
    KTOleStreamFile stream;
    TRY(stream.createStream(*getStorage(), contentsName, create | exclusive | readWrite));
    // The archive is told the current format of saved data at once. When loading, it starts with 0
    // and gets the file's format in loadSavedData.
    KTRecordArchive archive(stream, recordVersion, savedDataFormat, this);
    TRY(archive.storeStreamHeader());
    TRY(storeRecords(archive));
    // Must come last, after the children and the data, which go through the same archive.
    return archive.compress();
}

KTCode RDReportDocument::storeContents(std::uint32_t)
{
    if (!m_definition)
        return KTRStoreError(codes::notSupported);
    if (markEnciphered)
        setIsEncrypted(true);
    bool isOwnFile = false;
    // The exchange runs here, not at the end: the document has the current version while it is
    // stored. The old one returns if the save fails or the file is just a copy.
    const KTAtEnd end([&, oldVersion = std::exchange(m_version, {})] {
        if (!isOwnFile)
            m_version = oldVersion;
        // Holds for one save, whether that succeeded or not.
        m_omitsData = false;
    });
    // The action at the end of the block can't return a code, so it leaves it here. Without a
    // database it keeps its default, which passes the check below.
    KTCode ended;
    {
        // The inner block makes endSave run before the storage is committed, and also when storing
        // fails. In that case the caller gets the error of the storing, not that of endSave.
        const KTAtEnd endSave([&] {
            if (RDDatabase* database = m_definition->getDatabase())
                ended = database->endSave();
        });
        TRY(storeContentsStream());
    }
    TRY(ended);
    TRY(commitStorage());
    // Only after the commit does the document belong to the new file; with remember off it keeps
    // its old version.
    isOwnFile = remember;
    return success;
}

// --- Loading

KTCode RDReportDocument::loadContents(bool discardSavedData)
{
    KTOleStreamFile stream;
    // An empty stream counts as a missing one. For a main report that means an older file, for a
    // subreport just an error.
    if (stream.openStream(*getStorage(), contentsName, plat::access::exclusive).failed() || stream.getLength() == 0)
        return isSubreport() ? KTRStoreError(codes::notSupported) : KTCode(codes::reportIsOlderThanVersion5);
    KTRecordArchive archive(stream, recordVersion, 0, this);
    const bool isCompressed = archive.isCompressed();
    if (isCompressed) {
        // Uncompressed streams have no stream header and start directly with a record. If that
        // isn't the document's record, the reader for version 5 gets the stream, provided an upper
        // layer supplied one.
        TRY(archive.loadStreamHeader());
    } else if (!archive.isTSLVRecordOfType(RecordType::document)) {
        auto loadVersion5 = getUpperLayers().loadVersion5;
        return loadVersion5 ? loadVersion5(*this, stream, discardSavedData) : KTRStoreError(codes::notSupported);
    }
    TRY(loadRecords(archive, discardSavedData));
    return isCompressed ? archive.endDecompress() : success;
}

void RDReportDocument::takeStoredRecord(const StoredRecord& record)
{
    // loadTrailingRecords chooses a record layout by this version, so it has to be set before that
    // call.
    m_version = record.version;
    // The name in a main report's record is ignored. A subreport may have to take a different name
    // from the stored one.
    if (isSubreport())
        makeSubreportNameUnique(record.subreportName);
    m_printDate = record.printDate;
    m_printTime = record.printTime;
    m_isPrintDateTimeFixed = record.isPrintDateTimeFixed;
    m_identifiers = record.identifiers;
    m_identifierValue = record.identifierValue;
    m_nextMemberID = record.nextMemberID;
    m_passThroughStreams = record.passThroughStreams;
    savePreviewPicture = record.savePreviewPicture;
    m_timeZoneText = record.timeZoneText;
    m_dataLocaleText = record.dataLocaleText;
}

KTCode RDReportDocument::loadTrailingRecords(KTRecordArchive& archive)
{
    // A missing record is accepted and loading goes on with the next one; any other failure ends
    // it.
    if (const KTCode code = loadRecord(archive, subreportSource); code != codes::recordNotFound)
        TRY(code);
    DocumentValue value;
    if (const KTCode code = loadRecord(archive, DocumentValue::getLayout(m_version), &value);
        code != codes::recordNotFound)
        TRY(code);
    // Stays 0 if the file has no such record.
    m_record362Value = value.value;
    (void)loadDataItems(); // the report is usable without them
    TRY(m_saveHistory.load(archive));
    m_saveHistory.log(m_subreportName);
    return loadRecord(archive, endLayout, this);
}

KTCode RDReportDocument::loadSavedData(KTRecordArchive& archive, const StoredRecord& record, bool isUsable)
{
    if (!m_dataSources)
        return success;
    if (isUsable) {
        // The archive was created with format 0, so it needs the file's format before it reads any
        // saved data.
        archive.setSavedDataFormat(record.savedDataFormat);
        isUsable = TRY(m_dataSources->loadSavedData(archive, record.savedDataStream, record.savedDataFormat));
    }
    // Checked after reading, so the option also drops data that loaded well. It is tested for the
    // main report alone.
    if (!isSubreport() && getSavedDataOptionGroup().discardDataSavedWithReport)
        isUsable = false;
    // The record promised data that can't be used, so what was loaded of it has to go. Without
    // that promise there is nothing to discard.
    if (!isUsable && record.hasSavedData)
        discardSavedData();
    return m_dataSources->finishLoading(isUsable);
}

KTCode RDReportDocument::loadRecords(KTRecordArchive& archive, bool discardsData)
{
    DiagnosticLogger logger;
    logger.InitDiagnosticLogger(u"Loading report document");
    StoredRecord record {.document = this};
    TRY(loadRecord(archive, record));
    takeStoredRecord(record);
    logVersion(logger, m_version);

    createDefinition();
    TRY(m_definition->load(archive));
    // With a null archive no formula variables are read, and the next record is the first trailing
    // one.
    TRY(initializeFormulas(record.hasFormulaInterface ? &archive : nullptr));
    if (isSubreport()) {
        // Before compiling, which may remove fields that the links name by index.
        if (RDSubreportPromptingVarLinkObject* links = m_definition->getSubreportPromptingVarLinks(*this))
            links->resolve(*m_definition);
    } else {
        RDReportInfo info;
        // The user function libraries must be known before the formulas are compiled below.
        info.loadFromStorage(*getStorage());
        m_formulaInterface->getUserFunctionManager().setUsedFunctions(std::move(info.libraries));
    }

    // The data serves the report once its formulas have no fault any more.
    if (m_definition->endChangingReportStructure(RDReportDefinition::KeepPrinter::no).failed())
        logger.addInformation(u"A formula has a fault");
    const bool isDataUsable = !discardsData && record.hasReadableData()
        && m_definition->checkReportData(RDReportDefinition::Subreports::excluded).succeeded();
    TRY(loadTrailingRecords(archive));

    if (isSubreport()) {
        // Subreports don't nest. If the refusal itself returns success, loading goes on without
        // the inner objects. The loop takes the front one each time because deleting changes the
        // list.
        if (!m_definition->getSubreportObjects().empty())
            TRY(refuseNestedSubreports());
        while (!m_definition->getSubreportObjects().empty())
            m_definition->deleteObject(*m_definition->getSubreportObjects().front());
    } else {
        // Read before the saved data, in the order in which storeChildrenAndData wrote them.
        TRY(loadChildren(discardsData));
        m_definition->setMorePrintEngineErrorMessages(m_definition->options.morePrintEngineErrorMessages);
        // Stored options of 2 give data without summaries, 1 or 3 give both, and discarding the
        // data turns both off.
        m_savesSummaries = !discardsData && (record.savedDataOptions & StoredRecord::savesSummaries) != 0;
        m_savesData = m_savesSummaries || (!discardsData && (record.savedDataOptions & StoredRecord::savesData) != 0);
    }
    TRY(loadSavedData(archive, record, isDataUsable));
    return finishLoading();
}

KTCode RDReportDocument::finishLoading()
{
    TRY(m_definition->checkReach());
    resetPrintDateTime();
    m_definition->getFieldManager().removeUnusedFields();
    if (RDDatabase* database = m_definition->getDatabase())
        database->endLoad();
    removeOrphanChildren();
    // The main report checks the ids of all documents together, so orphans must be gone and the
    // children loaded by now.
    if (!isSubreport())
        checkMemberIDs();
    notifyReportChanged();
    return success;
}

// An id from a file must not divert a member of the Report object, nor name two objects.
void RDReportDocument::checkMemberIDs()
{
    constexpr std::int32_t lastMemberID = INT32_MAX / 2; // leaves enough for new objects
    // 1073741823 is the upper limit. A counter outside the range starts again at the first id, and
    // the ids found below push it up.
    if (m_nextMemberID < firstMemberID || m_nextMemberID > lastMemberID)
        m_nextMemberID = firstMemberID;
    std::unordered_set<std::int32_t> taken;
    auto check = [&](RDNamedObjectWithProxy& object) {
        const std::int32_t id = object.getId();
        // The range is tested first, so a bad id is never entered as taken. Of two objects with
        // the same id, the first one visited keeps it and the other loses it. Excluding the limit
        // itself keeps id + 1 within the range.
        if (id < firstMemberID || id >= lastMemberID || !taken.insert(id).second)
            object.setId(RDNamedObjectWithProxy::noId);
        else
            m_nextMemberID = std::max(m_nextMemberID, id + 1);
    };
    for (RDReportDocument* document : getAllDocuments()) {
        for (const RDAreaPair* pair : document->m_definition->getAreaPairs()) {
            check(pair->getHeaderArea());
            check(pair->getFooterArea());
        }
        for (RDSection* section : document->m_definition->getSections())
            check(*section);
        for (RDReportObject* object : document->m_definition->getObjects())
            check(*object);
    }
}
