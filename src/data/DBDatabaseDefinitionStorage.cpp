// The query engine writes connections, tables and links into a stream of their own and gives each object an id. The
// definition's record and the report's database fields store those ids.
#include "data/DBDatabaseDefinition.h"
#include "data/DBErrors.h"
#include "data/reading/DBDebugFile.h"
#include "ktlib/archive/KTArchive.h"
#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/archive/TLVDescriptor.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/files/KTPaths.h"
#include "messages/database.h"
#include "platform/files/Access.h"
#include "platform/files/File.h"
#include "platform/files/Path.h"
#include "platform/locale/CodePages.h"
#include "query/stored/QESessionFile.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"

static const KTString sessionStream = u"QESession";

// --- The record

struct DBDatabaseDefinition::Record {
    std::vector<std::uint32_t> tables;
    std::vector<std::uint32_t> links;
    DBSQLOverrides overrides;
    KTString keptName;
    std::vector<ParameterValueSet>* valueSets = nullptr; // the definition's own
    std::int16_t keptValue = 0;
    std::vector<std::uint32_t> hiddenTables;

    KTCode storeOverrides(KTRecordArchive&) const;
    KTCode loadOverrides(KTRecordArchive&);
    KTCode storeValueSets(KTRecordArchive&) const;
    KTCode loadValueSets(KTRecordArchive&);
    static KTRecordLayout layout();
};

KTRecordLayout DBDatabaseDefinition::Record::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&Record::tables>("tables"),
        stored<&Record::links>("links"),
        byHand<&Record::storeOverrides, &Record::loadOverrides>("sqlOverrides"),
        stored<&Record::keptName>("keptName"),
        byHand<&Record::storeValueSets, &Record::loadValueSets>("parameterValueSets"),
        stored<&Record::keptValue>("keptValue"),
        stored<&Record::hiddenTables>("hiddenTables"),
    };
    return {.type = RecordType::databaseDefinition, .level = 4, .fields = fields};
}

KTCode DBDatabaseDefinition::Record::storeOverrides(KTRecordArchive& archive) const
{
    for (const DBSQLOverride* clause : {&overrides.from, &overrides.where, &overrides.orderBy}) {
        TRY(archive.store(clause->isSet));
        TRY(archive.store(clause->text));
        TRY(archive.store(clause->secondText));
    }
    return success;
}

KTCode DBDatabaseDefinition::Record::loadOverrides(KTRecordArchive& archive)
{
    for (DBSQLOverride* clause : {&overrides.from, &overrides.where, &overrides.orderBy}) {
        TRY(archive.load(clause->isSet));
        TRY(archive.load(clause->text));
        TRY(archive.load(clause->secondText));
    }
    return success;
}

KTCode DBDatabaseDefinition::Record::storeValueSets(KTRecordArchive& archive) const
{
    TRY(storeCount(archive, valueSets->size(), UINT16_MAX));
    for (const ParameterValueSet& set : *valueSets) {
        TRY(archive.store(set.tableName));
        TRY(storeCount(archive, set.values.size(), UINT16_MAX));
        for (const auto& value : set.values)
            TRY(value->store(archive));
    }
    return success;
}

KTCode DBDatabaseDefinition::Record::loadValueSets(KTRecordArchive& archive)
{
    std::uint16_t setCount = 0;
    TRY(archive.loadCount(setCount, sizeof(std::uint32_t) + sizeof(std::uint16_t)));
    for (; setCount > 0; --setCount) {
        ParameterValueSet set;
        std::uint16_t valueCount = 0;
        TRY(archive.load(set.tableName));
        TRY(archive.loadCount(valueCount, KTRecordArchive::headerSize));
        for (; valueCount > 0; --valueCount)
            TRY(set.values.emplace_back(std::make_unique<DSPromptingVarValue>())->loadDeferred(archive));
        if (!set.values.empty())
            valueSets->push_back(std::move(set));
    }
    return success;
}

// --- Saving

std::vector<QERef<QETable>> DBDatabaseDefinition::getSessionTables() const
{
    std::vector<QERef<QETable>> tables;
    for (const auto& table : m_tables)
        tables.emplace_back(&table->getEngineTable());
    if (m_hiddenTable)
        tables.emplace_back(&m_hiddenTable->getEngineTable());
    return tables;
}

KTCode DBDatabaseDefinition::saveDatabaseInfo(KTRecordArchive& archive, plat::IStorage& storage)
{
    if (m_saveContext) {
        ++m_refusedSaves;
        return KTRStoreError(codes::databaseSaveFailed);
    }
    m_saveContext = plat::makeObject<QESessionWriter>();
    KTCode code = storeSession(storage);
    if (code.succeeded())
        code = storeRecord(archive);
    if (code.succeeded())
        return success;
    m_saveContext = nullptr;
    return KTRStoreError(codes::databaseSaveFailed, code);
}

namespace {

struct DataFile {
    KTString given;
    KTString path; // whole
};

} // namespace

static std::optional<DataFile> findDataFile(const QEConnectionInfo& connection)
{
    const QEDriver* driver = connection.getRoot().findDriver(connection.getDriverName());
    if (!driver || !driver->usesFiles())
        return std::nullopt;
    const QELogon given = QELogon::read(connection.getLogonProperties());
    return DataFile {given.database.isEmpty() ? given.server : given.database, connection.getLogon().database};
}

// Returns the value of a logon property, with its path changed if a report in `folder` would find another file.
static KTString nameFile(const std::optional<DataFile>& dataFile, const QEProperty& part, const KTString& folder)
{
    const KTString value = part.getText();
    if (dataFile)
        return value == dataFile->given ? keepPath(value, dataFile->path, folder) : value;
    // The drivers of servers look for these in the working folder.
    constexpr std::u16string_view files[] = {u"FILEDSN", u"SSLCA", u"SSLCAPath", u"SSLCRL", u"SSLCRLPath"};
    const bool isFile = std::ranges::any_of(files, [&](auto name) { return part.getName().equalsNoCase(name); })
        && (plat::fileExists(value) || plat::folderExists(value));
    return isFile ? keepPath(value, value, {}) : value;
}

using PropertyValues = std::vector<std::pair<QERef<QEProperty>, plat::Variant>>;

static void exchangeValues(PropertyValues& values)
{
    for (auto& [property, value] : values) {
        plat::Variant present = property->getValue();
        property->setValue(std::exchange(value, std::move(present)));
    }
}

static PropertyValues renameFiles(
    const QEConnectionInfo& connection, const QEPropertyBag& parts, const KTString& folder)
{
    PropertyValues renamed;
    const std::optional<DataFile> dataFile = findDataFile(connection);
    for (const QERef<QEProperty>& part : parts.getProperties()) {
        if (const KTString name = nameFile(dataFile, *part, folder); name != part->getText())
            renamed.emplace_back(part, name.view());
    }
    return renamed;
}

// Returns the logon properties that need another value when the report is stored in that folder.
static PropertyValues renameFiles(const QEConnectionInfo& connection, const KTString& folder)
{
    const QEPropertyBag& properties = connection.getLogonProperties();
    PropertyValues renamed = renameFiles(connection, properties, folder);
    if (QEProperty* kept = properties.find(u"PreQEConnectionString")) {
        auto parts = plat::makeObject<QEPropertyBag>();
        QEReadConnectionText(kept->getText(), *parts);
        if (PropertyValues inText = renameFiles(connection, *parts, folder); !inText.empty()) {
            exchangeValues(inText);
            renamed.emplace_back(kept, QEWriteConnectionText(*parts).view());
        }
    }
    return renamed;
}

KTCode DBDatabaseDefinition::storeSession(plat::IStorage& storage)
{
    using namespace plat::access;
    PropertyValues renamed;
    for (const DBConnectionInfo& connection : logon.collectConnections())
        std::ranges::move(renameFiles(connection.getConnection(), getReportFolder()), std::back_inserter(renamed));
    exchangeValues(renamed);
    const KTAtEnd end([&] {
        if (!m_owner.getReportDocument().remember) // The open report stays where it is.
            exchangeValues(renamed);
    });
    KTOleStreamFile stream;
    KTCode code = stream.createStream(storage, sessionStream, create | exclusive | readWrite);
    if (code.succeeded())
        code = mapped(m_saveContext->write(stream, getSessionTables(), getEngineLinks()));
    if (code.succeeded())
        code = stream.close();
    return code.failed() ? KTRStoreError(codes::sessionSaveFailed, code) : success;
}

KTCode DBDatabaseDefinition::storeRecord(KTRecordArchive& archive)
{
    // A value loses its field when the field's prompt changes.
    for (ParameterValueSet& set : m_parameterValueSets)
        std::erase_if(set.values, [](const auto& value) { return !value->getPromptingVarField(); });

    Record record {.overrides = sqlOverrides,
        .keptName = m_keptName,
        .valueSets = &m_parameterValueSets,
        .keptValue = m_keptValue};
    for (const auto& table : m_tables)
        record.tables.push_back(TRY(getObjectId(table->getEngineTable())));
    for (const DBTableLink& link : m_links)
        record.links.push_back(TRY(getObjectId(link.getEngineLink())));
    if (m_hiddenTable)
        record.hiddenTables.push_back(TRY(getObjectId(m_hiddenTable->getEngineTable())));
    return ::storeRecord(archive, record);
}

KTResult<std::uint32_t> DBDatabaseDefinition::getObjectId(const QEObject& object) const
{
    if (!m_saveContext)
        return KTRStoreError(codes::databaseSaveFailed);
    const KTResult<std::uint32_t> id = mapped(m_saveContext->getId(object));
    return id.failed() ? KTRStoreError(codes::databaseSaveFailed, id.code()) : id;
}

KTResult<std::uint32_t> DBDatabaseDefinition::getColumnIndex(const RDColumn& column)
{
    const auto* field = dynamic_cast<const DBDatabaseField*>(&column);
    if (!field)
        return KTRStoreError(codes::databaseSaveFailed);
    return getObjectId(field->getEngineField());
}

KTCode DBDatabaseDefinition::endSave()
{
    if (m_refusedSaves > 0) {
        --m_refusedSaves;
        return success;
    }
    m_saveContext = nullptr;
    if (getQueryEngineDebugSwitches().writesSession)
        DBDebugFile(u"qesession").add(u"session", QEDescribeSession(getSessionTables(), getEngineLinks()));
    return success;
}

// --- Loading

KTResult<std::unique_ptr<RDDatabase>> createDatabaseDefinitionFromStorage(
    RDReportDefinition& owner, KTRecordArchive& archive, plat::IStorage& storage)
{
    auto definition = std::make_unique<DBDatabaseDefinition>(owner);
    TRY(definition->load(archive, storage));
    return definition;
}

// A dictionary describes the tables, so it is the one source that is asked at once. The report opens without it too.
static void logOnDictionaries(const DBDatabaseDefinition& database)
{
    for (const DBConnectionInfo& connection : database.logon.collectConnections()) {
        if (connection.usesDriver(u"vxdb_dictionary.dll") && connection.logOn(&database).failed())
            KTRIgnoreError();
    }
}

static KTString getFolderOfFile(const RDReportDocument& document)
{
    const KTString& ownPath = document.getPathName(); // of a main report, also of one that is to become a subreport
    const plat::PathParts parts = plat::splitPath(ownPath.isEmpty() ? document.getMainReport().getPathName() : ownPath);
    return parts.drive + parts.folder;
}

KTCode DBDatabaseDefinition::load(KTRecordArchive& archive, plat::IStorage& storage)
{
    if (m_loadSession)
        return KTRStoreError(codes::databaseLoadFailed);
    KTString folder = getFolderOfFile(m_owner.getReportDocument());
    if (folder.isEmpty()) // as from a host's store
        folder = plat::networkPath(u".");
    KTCode code = loadSession(storage, folder);
    if (code.succeeded() && !m_isConverted)
        code = readRecord(archive);
    if (code.succeeded() && !m_isConverted)
        code = refreshQueryConnections();
    if (code.succeeded()) {
        for (const DBConnectionInfo& connection : logon.collectConnections())
            connection.getConnection().setReportFolder(folder);
        logOnDictionaries(*this);
        return success;
    }
    endLoad();
    return KTRStoreError(codes::databaseLoadFailed, code);
}

KTCode DBDatabaseDefinition::loadSession(plat::IStorage& storage, const KTString& reportFolder)
{
    constexpr std::uint32_t mode = plat::access::exclusive | plat::access::read;
    KTOleStreamFile stream;
    if (stream.openStream(storage, sessionStream, mode).failed()) {
        TLVDescriptor older;
        if (OpenTLVStream(storage, u"Database (TLV)", older).failed())
            return KTRStoreError(codes::sessionLoadFailed);
        return convertOlderDatabase(older);
    }
    m_loadSession = plat::makeObject<QESessionReader>(*m_root);
    return mapped(m_loadSession->read(stream, reportFolder));
}

template <typename T>
KTResult<QERef<T>> DBDatabaseDefinition::getObjectById(std::uint32_t id) const
{
    if (!m_loadSession)
        return KTRStoreError(codes::databaseLoadFailed);
    KTResult<QERef<QEObject>> object = mapped(m_loadSession->getObject(id));
    T* typed = object.failed() ? nullptr : dynamic_cast<T*>(object->get());
    if (!typed)
        return KTRStoreError(codes::databaseLoadFailed, object.code());
    return QERef<T>(typed);
}

KTCode DBDatabaseDefinition::readRecord(KTRecordArchive& archive)
{
    Record record {.valueSets = &m_parameterValueSets};
    TRY(loadRecord(archive, record));
    for (const std::uint32_t id : record.tables)
        m_tables.push_back(std::make_unique<DBDatabaseTable>(*this, TRY(getObjectById<QETable>(id))));
    for (const std::uint32_t id : record.links)
        m_links.emplace_back(*this, TRY(getObjectById<QETableLink>(id)));
    for (const std::uint32_t id : record.hiddenTables)
        m_hiddenTable = std::make_unique<DBDatabaseTable>(*this, TRY(getObjectById<QETable>(id)));
    sqlOverrides = std::move(record.overrides);
    m_keptName = std::move(record.keptName);
    m_keptValue = record.keptValue;
    return success;
}

void DBDatabaseDefinition::endLoad() { m_loadSession = nullptr; }

KTResult<RDColumnPtr> DBDatabaseDefinition::getColumn(std::uint32_t index)
{
    return std::make_shared<DBDatabaseField>(*this, *TRY(getObjectById<QETableField>(index)));
}

// Older reports store a tag, a length, and the column's qualified name in the system's code page.
template <typename Archive>
static KTResult<KTString> loadQualifiedName(Archive& archive)
{
    constexpr std::uint16_t tagWithPrefix = 4140;
    constexpr std::size_t prefixSize = 8;
    std::uint16_t tag = 0;
    std::uint16_t length = 0;
    TRY(archive.load(tag));
    TRY(archive.loadCount(length, 1));
    std::string bytes(length, '\0');
    TRY(archive.loadBlock(bytes.data(), length));
    bytes.erase(0, tag == tagWithPrefix ? prefixSize : 0);
    return KTString(plat::fromNarrow(bytes.c_str()));
}

KTResult<RDColumnPtr> DBDatabaseDefinition::loadColumn(
    KTRecordArchive& archive, RDValueType type, std::uint32_t valueSize)
{
    return findOrAddField(TRY(loadQualifiedName(archive)), type, valueSize);
}

KTResult<RDColumnPtr> DBDatabaseDefinition::loadFieldReference(
    KTArchive& archive, RDValueType type, std::uint32_t valueSize)
{
    return findOrAddField(TRY(loadQualifiedName(archive)), type, valueSize);
}

// A column that the table no longer has is added to it, so that the report still loads.
KTResult<RDColumnPtr> DBDatabaseDefinition::findOrAddField(
    const KTString& name, RDValueType type, std::uint32_t valueSize)
{
    if (RDColumnPtr column = TRY(findColumn(name)))
        return column;
    auto parts = splitQualifiedName(name);
    if (!parts)
        return KTRStoreError(codes::fieldNotFound, {}, name);
    QETable& table = TRY(requireTable(parts->first))->getEngineTable();
    return std::make_shared<DBDatabaseField>(
        *this, table.addField(parts->second, valueTypeToEngineType(type), valueSize));
}
