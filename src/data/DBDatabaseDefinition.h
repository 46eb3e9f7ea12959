#pragma once

#include "data/connections/DBReportLogon.h"
#include "data/parameters/DBParameterInfo.h"
#include "data/tables/DBTableLink.h"
#include "ktlib/automation/KTObjectWithProxy.h"
#include "query/QERoot.h"
#include "query/run/QECancellation.h"
#include "reportdef/containers/RDUpperLayers.h"

struct PreQEFileReference;

// What a report's connections can do. The values are those of the query engine's list.
enum class DBCapability : std::uint32_t {
    pushDownSorting = 1,
    pushDownGrouping,
    pushDownSelection,
    pushDownOrSelections,
    pushDownSelectIsNull,
    selectDistinct,
    expressions,
    executeAsynchronously,
    applyInnerJoinsFirst,
    linksAreReadOnly,
    tablesAreTableJoined,
    leftOuterJoins,
    rightOuterJoins,
    fullOuterJoins,
    unionJoins,
    crossJoins,
    verifyInexpensively,
    parameterizedCommand,
};
struct DBCapabilityOptions {
    // With a query whose fields, sorts and selection are set, the result is exact for that query. Many servers can sort
    // or select only by fields of some types.
    const DBDatabaseQuery* query = nullptr;
    bool usedFieldsOnly = false; // connections from which no field is used don't count
};

// What the host has changed in a clause of the report's SQL statement. A WHERE clause is added to the selection, the
// others take the place of the generated ones.
struct DBSQLOverride {
    bool isSet = false;
    KTString text; // without its keyword
    KTString secondText; // kept as stored
};
struct DBSQLOverrides {
    DBSQLOverride from;
    DBSQLOverride where;
    DBSQLOverride orderBy;
};

struct DBSetLocationOptions {
    bool toSubreports = false; // tables of the same name and location move there too
    bool copyFields = false; // the new table takes over the old one's columns without asking its database
    bool byPosition = false; // columns are paired by position, not by name
    DBParameterSource parameters = {};
};

struct DBReplaceConnectionOptions {
    bool keepTableObjects = false; // tables keep their descriptions; the new database isn't searched for them
    bool useSubLocation = false; // the search uses the tables' qualifiers
    DBSetLocationOptions location = {};
};
struct DBReplaceConnectionResult {
    bool allMoved = true;
    bool anyMoved = false;
};

struct DBVerifyOptions {
    bool isQuiet = true; // no closing message
    bool checkOnly = false; // differences are reported and nothing is changed
    bool isPrinting = false; // only the tables that the report wants verified before each run
    bool isWhole = false; // a table that can't be compared leaves the others as they are, too
    std::span<const DSPromptingVarValue* const> parameterValues = {};
    std::optional<std::size_t> tableIndex = {}; // among the top-level tables; none: all of them
};
struct DBVerifyResult {
    std::uint32_t differences = 0; // the bits of VXTableDifferences; also set when the verification fails
};

// The tables of one report definition, the links between them, and the connections through which they are read.
//
// Every operation that changes the structure first collects and checks all its changes on copies, and then applies them
// in one step (see DBStructureChange). A failure leaves the report as it was.
class DBDatabaseDefinition final : public KTObjectWithProxy, public RDDatabase {
public:
    static constexpr std::u16string_view hiddenTableName = u"VortaneHiddenTable";

    explicit DBDatabaseDefinition(RDReportDefinition& owner);
    ~DBDatabaseDefinition() override;
    static DBDatabaseDefinition& of(const RDReportDefinition&); // it must have a database

    RDReportDefinition& getOwner() const { return m_owner; }
    KTDoc* getDocument() const override;
    QERoot& getEngineRoot() const { return *m_root; }
    const KTString& getReportFolder() const; // empty for an unsaved report
    void setReportFolder(const KTString& reportPath) override;
    VXConvertDateTimeType getDateTimeConversion() const;

    VXFieldMappingType fieldMappingType = vxAutoFieldMapping;
    DBSQLOverrides sqlOverrides;
    bool usesDummyValues = false; // a run makes up values instead of reading rows

    // --- Tables. Indexes count from 0. A table keeps its address until it is removed.
    std::size_t getNTables() const { return m_tables.size(); }
    DBDatabaseTable* getTable(std::size_t index) const; // null past the end
    std::span<const std::unique_ptr<DBDatabaseTable>> getTableList() const { return m_tables; }
    DBDatabaseTable* getHiddenTable() const { return m_hiddenTable.get(); }
    KTString getTableName(std::size_t index) const; // empty past the end
    std::int32_t findTableIndex(const DBDatabaseTable&) const; // -1 if it isn't listed
    DBDatabaseTable* findTable(const KTString& name) const; // ignores letter case and surrounding blanks
    std::optional<DBDatabaseField> findField(const KTString& fieldName, const KTString& tableName) const;
    std::optional<DBDatabaseField> findFieldByQualifiedName(const KTString&) const;
    std::vector<DBDatabaseField> getUsedFields() const; // the columns of the report's database fields in use

    // These return the table that was added, or the last one of several.
    KTResult<DBDatabaseTable*> addTable(
        const KTString& driver, const KTString& connectBuffer, const DBTableAddInfo&, const DBParameterSource& = {});
    KTResult<DBDatabaseTable*> addTableThroughConnection(
        const DBConnectionInfo&, const DBTableAddInfo&, const DBParameterSource& = {});
    KTCode addConnectionTables(const DBConnectionInfo&); // all that it offers, linked as parts of one source
    enum class Force { no, yes }; // whether the report's fields of the table are removed with it
    KTCode removeTable(const KTString& name, Force);
    KTCode renameTable(const KTString& oldName, const KTString& newName);

    // --- Moving tables
    // An empty connect buffer means the table's own connection, an empty driver the table's own driver.
    KTCode setTableLocationWithConnectionString(const KTString& tableName, const KTString& location,
        const KTString& connectBuffer, const KTString& driver = {});
    // With an empty name and location, all tables move to the connection.
    KTCode relocateTable(
        const KTString& tableName, const KTString& location, const DBConnectionInfo&, const DBParameterSource& = {});
    KTCode setTableLocation(DBDatabaseTable&, const QETable& newTable, const DBSetLocationOptions&);
    KTCode setDataSource(std::size_t index, plat::Ref<plat::IUnknown> dataObject);
    // Changes the driver of all connections, and changes it back if the check of the new one fails.
    KTCode convertDatabaseDriver(const KTString& driver, const std::function<KTCode()>& check = {});
    void setDriver(const DBConnectionInfo&, std::u16string_view name); // Its tables are looked up again when needed.
    KTCode verify(const DBVerifyOptions&, DBVerifyResult&);
    KTCode checkTablesInUse() const; // logs on, and fails with the name of one that no longer exists

    // --- Links
    std::span<const DBTableLink> getLinks() const { return m_links; }
    std::vector<QERef<QETableLink>> getEngineLinks() const;
    std::vector<DBLinkGroup> groupLinksByTables() const;
    KTCode addLink(const DBDatabaseField& from, const DBDatabaseField& to, DBJoin = {});
    void removeLinksBetween(const DBDatabaseTable&, const DBDatabaseTable&);
    void setLinks(std::vector<DBTableLink> links) { m_links = std::move(links); } // an earlier list
    bool hasMultipleLinkPaths() const; // whether the tables in use form several unconnected groups

    // --- Connections
    DBConnectionInfo makeConnectionInfo() const; // a new, empty one
    QESessionOwner& getSessionOwner() const; // the main report's
    const DBReportLogon logon {*this};
    bool usesDataLayer() override; // the first result is cached

    // --- Queries
    // May log on. It is false for a report with several connections, look-up joins, commands or procedures.
    KTResult<bool> checkCapability(DBCapability, const DBCapabilityOptions& = {});
    bool fieldsForbidServerSort() const; // whether a memo or blob column is in use
    // Takes a database field, an SQL expression or a summary of one of those.
    KTResult<QERef<QEField>> getEngineField(const RDFieldDefinition&) const;
    // Keeps what the edited statement adds to or changes in the one that is generated without any edits: in its
    // clauses, and whether records are distinct. Refuses what would have no effect.
    KTCode compareSQLStatements(const KTString& edited, const KTString& generated);
    // The same for a command that is read by itself: its text changes.
    KTCode editCommand(const QETable& command, const KTString& edited, const KTString& shown);
    KTCode refuseIfFromIsEdited() const; // such a clause can't follow other tables or links
    // Stops the running query, and makes further reading fail until the request is cleared or a new DBDatabaseQuery is
    // made. It may be called from any thread.
    void requestCancel() { m_cancellation->request(); }
    void clearCancel() { m_cancellation->clear(); }
    QECancellation& getCancellation() const; // Outside a job, a subreport has that of its main report.
    // Comes before each question outside a job. Clears a request of an earlier call of the host, and fails if there was
    // one in this call.
    KTCode beginQuestion() const;
    QECancellation* getQueryCancellation() const override { return m_cancellation.get(); }

    // --- Parameters of commands and stored procedures
    std::vector<QEParameter*> findTableParameters(const KTString& name) const; // the input parameters of all tables
    // A command declares no types, so the host may have chosen another one since the command was added.
    void adoptType(QEParameter&) const;
    // Logs on and updates the parameter fields of procedures that changed. Returns whether any did.
    KTResult<bool> openAndRefreshParameterFields();
    // The values with which a table was added are kept, so that the first run needn't ask for them again.
    const DSPromptingVarValue* findParameterValueById(std::uint16_t parameterId) const;
    void clearParameterValueSets();

    // --- Storage. The fields that are stored or loaded after this definition refer to its columns by id, until endSave
    // or endLoad.
    KTCode saveDatabaseInfo(KTRecordArchive&, plat::IStorage&) override;
    KTCode endSave() override; // also writes the debug file, if the setting asks for it
    KTCode load(KTRecordArchive&, plat::IStorage&);
    KTCode bindParameterValueSets() override; // when the fields have been loaded
    void endLoad() override;
    void discardTableParameterFields() override { } // see takeParameterFields
    // --- Older reports (DBDatabaseDefinitionOlder.cpp)
    KTCode convertOlderDatabase(TLVDescriptor&); // the definition must be empty
    OlderVersion getConvertedDocumentValues() const override { return m_olderVersion; }

    KTString dump() const; // tables and links, one line for each

    // --- RDColumnSource
    KTResult<RDColumnPtr> findColumn(const KTString& table, const KTString& column) override;
    KTResult<RDColumnPtr> findColumn(const KTString& formulaName) override;
    KTResult<std::uint32_t> getColumnIndex(const RDColumn&) override;
    KTResult<RDColumnPtr> getColumn(std::uint32_t index) override;
    bool refersByIndex() const override { return static_cast<bool>(m_loadSession); }
    KTResult<RDColumnPtr> loadColumn(KTRecordArchive&, RDValueType, std::uint32_t valueSize) override;
    KTResult<RDColumnPtr> loadFieldReference(KTArchive&, RDValueType, std::uint32_t valueSize) override;
    KTResult<Expression> checkSQLExpression(const KTString& text) override;
    KTResult<std::vector<RDDatabaseParameter>> getParameters() override;
    KTResult<std::vector<RDDatabaseParameter>> getParametersOfTable(const KTString& table) override;
    KTResult<std::vector<RDDatabaseParameter>> getParametersOfConnections() override;
    std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>> takeParameterFields() override;
    void parameterTypeWillChange(RDPromptingVarFieldDefinition&) override;
    void dropParameterField(RDPromptingVarFieldDefinition&) override;
    void keepParameterValue(const DSPromptingVarValue&); // for each table that has the parameter

    // --- For designers
    KTResult<DBReplaceConnectionResult> replaceConnection(
        const DBConnectionInfo& from, const DBConnectionInfo& to, DBReplaceConnectionOptions);

private:
    friend class DBStructureChange;

    // The values with which one table was added.
    struct ParameterValueSet {
        KTString tableName;
        std::vector<std::unique_ptr<DSPromptingVarValue>> values;
    };
    struct Record;

    // The connection for SQL that names these columns. Without any it is the one that the report reads, if that is one,
    // and else that of the first table.
    std::optional<DBConnectionInfo> findConnectionForSQL(std::span<const DBDatabaseField> columns = {}) const;
    void addInputParameters(const QETable&, std::vector<RDDatabaseParameter>&) const;

    Ref<KTProxy> createProxy() override;
    KTResult<DBDatabaseTable*> requireTable(const KTString& name) const;
    KTResult<std::vector<QERef<QETable>>> makeTables(
        const DBConnectionInfo&, const DBTableAddInfo&, const DBParameterSource&);
    std::optional<DBConnectionInfo> findAnsweringConnection(const DBCapabilityOptions&) const;
    KTResult<QERef<QESQLExpression>> makeSQLExpression(
        const KTString& name, const KTString& text, std::span<const DBDatabaseField> columns) const;
    KTResult<Expression> tryExpression(const KTString& text, std::vector<DBDatabaseField> columns);

    // Tables and formulas share a parameter by its name.
    KTCode refuseOtherParameters(const QETable& procedure) const;
    KTCode refuseOtherValues(std::span<const DBParameterInfo> given) const;
    static KTResult<std::unique_ptr<DSPromptingVarValue>> makeParameterValue(
        RDPromptingVarFieldDefinition&, const DBParameterInfo& given);
    KTCode updateStoredProcedureParameterFields(const QETable&);
    KTCode addParameterValueSet(const QETable&, std::span<const DBParameterInfo>);
    void removeParameterValueSet(const KTString& tableName);

    std::vector<QERef<QETable>> getSessionTables() const; // with the hidden one
    KTCode storeSession(plat::IStorage&);
    KTCode storeRecord(KTRecordArchive&);
    KTCode loadSession(plat::IStorage&, const KTString& reportFolder);
    KTCode readRecord(KTRecordArchive&);
    KTResult<RDColumnPtr> findOrAddField(const KTString& qualifiedName, RDValueType, std::uint32_t valueSize);
    KTCode addQueryFile(const PreQEFileReference&);
    KTCode addDictionary(std::span<const std::byte> attributes);
    KTCode refreshQueryConnections();
    KTCode addConvertedParameters();
    KTResult<std::uint32_t> getObjectId(const QEObject&) const;
    template <typename T>
    KTResult<QERef<T>> getObjectById(std::uint32_t) const;

    RDReportDefinition& m_owner;
    QERef<QERoot> m_root;
    std::vector<std::unique_ptr<DBDatabaseTable>> m_tables;
    std::unique_ptr<DBDatabaseTable> m_hiddenTable;
    std::vector<DBTableLink> m_links;
    KTString m_reportFolder;
    const QERef<QESessionOwner> m_sessionOwner = plat::makeObject<QESessionOwner>();
    const QERef<QECancellation> m_cancellation = plat::makeObject<QECancellation>();
    std::optional<bool> m_usesDataLayer;
    std::vector<ParameterValueSet> m_parameterValueSets;

    QERef<QESessionWriter> m_saveContext; // during a save
    std::uint32_t m_refusedSaves = 0; // begun during that save; their endSave must not end it
    QERef<QESessionReader> m_loadSession; // during a load
    KTString m_keptName; // these two are only loaded and stored again
    std::int16_t m_keptValue = 0;
    OlderVersion m_olderVersion;
    bool m_isConverted = false; // until its parameters have their fields
    bool m_singleTableFallback = false; // the report read a query file, whose fields it names by the query's tables
};

// Splits "Table.Field" or, without a point, "Table:Field".
std::optional<std::pair<KTString, KTString>> splitQualifiedName(const KTString&);

// The functions for RDUpperLayers.
KTResult<std::unique_ptr<RDDatabase>> createDatabaseDefinition(RDReportDefinition&);
KTResult<std::unique_ptr<RDDatabase>> createDatabaseDefinitionFromStorage(
    RDReportDefinition&, KTRecordArchive&, plat::IStorage&);
KTResult<std::unique_ptr<RDDatabase>> createDatabaseDefinitionFromTLV(RDReportDefinition&, TLVDescriptor&);
