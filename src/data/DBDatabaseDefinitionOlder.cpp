// The database of a report from before the query engine.
#include "data/DBDatabaseDefinition.h"
#include "data/conversion/DBOlderQuery.h"
#include "data/conversion/DBOlderTables.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTFile.h"
#include "main/OptionGroups.h"
#include "messages/database.h"
#include "platform/com/SafeArray.h"
#include "platform/system/OutsideNames.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

// Builds a database definition from the stream of an older report. The stream is read into a plain
// description, its options go to the report, and its source becomes either a query file's single
// table, the tables of a dictionary, or converted tables with links and SQL overrides. Parameter
// values stay on the engine tables until addConvertedParameters turns them into report fields and
// value sets. Connections made from query files can later be refreshed from those files.
KTResult<std::unique_ptr<RDDatabase>> createDatabaseDefinitionFromTLV(RDReportDefinition& owner, TLVDescriptor& stream)
{
    auto definition = std::make_unique<DBDatabaseDefinition>(owner);
    // The reason for the failure is kept inside the general load error, and the half-built
    // definition is destroyed on return.
    if (const KTCode code = definition->convertOlderDatabase(stream); code.failed())
        return KTRStoreError(codes::databaseLoadFailed, code);
    return definition;
}

static void applyConvertedDatabaseOptions(const PreQEDatabaseOptions& older, RDReportDefinition& report)
{
    RDReportOptions& options = report.options;
    options.useIndexForSpeed = older.useIndexForSpeed;
    // A stored number above vxKeepDateTimeType is lowered to it, so the cast cannot go past that
    // value.
    options.convertDateTimeType =
        static_cast<VXConvertDateTimeType>(std::min<std::uint16_t>(older.dateTimeConversion, vxKeepDateTimeType));
    options.convertNullFieldToDefault = older.convertNullsToDefault;
    options.morePrintEngineErrorMessages = older.moreErrorMessages;
    options.caseSensitiveSQLData = older.caseSensitive;
    options.printSetupOption = static_cast<std::int16_t>(older.printSetupOption);
    options.includesGroupTree = older.includesGroupTree;
    options.enableAsyncQuery = older.asyncQuery;
    options.enableSelectDistinctRecords = older.selectDistinct;
    options.browseDistinct = older.browseDistinct;
    options.verifyOnEveryPrint = older.verifyOnEveryPrint;
    report.settings.loadedFromOldVersion = true;
    // The option group overrides in two cases only: 1 turns the option on and -1 turns it off. Any
    // other number leaves the report's setting alone.
    if (const std::int32_t forced = getDatabaseOptionGroup().overrideConvertOtherNullsToDefault;
        forced == 1 || forced == -1)
        options.convertOtherNullsToDefault = forced == 1;
}

KTCode DBDatabaseDefinition::convertOlderDatabase(TLVDescriptor& stream)
{
    PreQEDatabaseInfo info = TRY(readPreQEDatabaseInfo(stream));
    m_olderVersion = {info.version, info.versionLetter};
    // bindParameterValueSets looks at this flag and clears it, so the parameters of a converted
    // report are added on its first call and not again.
    m_isConverted = true;
    applyConvertedDatabaseOptions(info.options, m_owner);
    // A file source supplies its own tables, so this branch returns before the tables, links and
    // SQL clauses below are considered.
    if (info.file) {
        const KTCode code = info.file->isQueryFile ? addQueryFile(*info.file) : addDictionary(info.file->rawRecords);
        return code.failed() ? refuseOlderSource(code) : success;
    }

    const DBOlderTables converted = DBOlderTables::convert(info, *m_root);
    for (const QERef<QETable>& table : converted.tables)
        m_tables.push_back(std::make_unique<DBDatabaseTable>(*this, table));
    for (const QERef<QETableLink>& link : TRY(DBSmartLink::orderLinks(converted.links, {})))
        m_links.emplace_back(*this, link);
    // A link that failed to convert does not stop the load: the tables and the links that were
    // converted stay, and the document records the error.
    if (converted.linkFailure.failed())
        m_owner.getReportDocument().setLastError(converted.linkFailure);

    auto toOverride = [](const PreQESqlClause& older) {
        return DBSQLOverride {older.isSet, older.text, older.secondText};
    };
    // The clauses are matched by position, so their order must agree with the order of the members
    // of sqlOverrides.
    sqlOverrides = {toOverride(info.clauses[0]), toOverride(info.clauses[1]), toOverride(info.clauses[2])};
    return success;
}

// The table is described from the query, because the query driver would log on to the query's database.
KTCode DBDatabaseDefinition::addQueryFile(const PreQEFileReference& file)
{
    TLVDescriptor copy;
    if (file.embeddedCopy)
        TRY(file.open(copy));
    // An embedded copy takes precedence over the file at the path, which is read only if the
    // report carries no copy.
    const QEQueryDefinition query =
        TRY(file.embeddedCopy ? convertOlderQuery(copy, *m_root) : makeQueryDefinitionFromFile(file.path, *m_root));
    const DBConnectionInfo connection = makeConnectionInfo();
    TRY(connection.setUpQueryConnection(query, file.path));
    // refreshQueryConnections passes over connections that have this flag set; clearing it lets
    // the new connection follow its file.
    connection.setAttributeValue(db::useSavedProperties, false);

    // Being a procedure rather than a command, the table keeps the parameter types given below,
    // because adoptType changes only those of commands.
    auto table = plat::makeObject<QETable>(&connection.getConnection(), QEQueryDefinition::tableName,
        QETableInfo {.kind = QETableKind::procedure, .name = QEQueryDefinition::tableName});
    for (const QERef<QEField>& field : query.query->getResultFields())
        table->addField(field->getName(), field->getType(), field->getLength()).setDescription(field->getDescription());
    for (const QEParameter* given : query.getParameters()) {
        QEParameter& parameter = table->addParameter(given->getName(), given->getType());
        parameter.getPrompting() = given->getPrompting();
        // The value travels with the engine parameter, where addConvertedParameters later picks it
        // up.
        parameter.setValue(given->getValue());
    }
    m_tables.push_back(std::make_unique<DBDatabaseTable>(*this, table));
    m_singleTableFallback = true;
    return success;
}

KTCode DBDatabaseDefinition::addDictionary(std::span<const std::byte> attributes)
{
    const DBConnectionInfo connection = makeConnectionInfo();
    connection.setDllName(u"vxdb_dictionary.dll");
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(attributes.data());
    // The vector copies the records, so the span need not outlive this call. Its parentheses
    // matter: with braces it would hold the two pointers instead of the bytes between them.
    connection.setAttributeValue(
        u"Dictionary Records", plat::SafeArray(std::vector(bytes, bytes + attributes.size())), qe::hiddenProperty);
    return addConnectionTables(connection);
}

// A report that was made from a query file follows that file for as long as it exists.
KTCode DBDatabaseDefinition::refreshQueryConnections()
{
    for (const DBConnectionInfo& connection : logon.collectConnections()) {
        const KTString path = connection.getAttributeValue(db::queryFile);
        if (!connection.usesDriver(db::queryDriver) || connection.getLogonProperties().getFlag(db::useSavedProperties))
            continue;
        // The order counts: an empty path is settled before the disk is touched. A path to which
        // refuseOutside objects is treated like a missing file.
        const bool exists = !path.isEmpty() && KTFile::Exists(path)
            && plat::refuseOutside(plat::Outside::queryFile, plat::NamedBy::report, path).empty();
        if (exists)
            TRY(connection.setUpQueryConnection(TRY(makeQueryDefinitionFromFile(path, *m_root))));
        // Without the file the connection falls back on its saved properties, and the test above
        // then skips it in later refreshes.
        connection.setAttributeValue(db::useSavedProperties, !exists);
    }
    return success;
}

// Older reports had no fields for the parameters of their tables. The values that they kept serve the first run.
KTCode DBDatabaseDefinition::addConvertedParameters()
{
    for (const auto& table : m_tables) {
        std::vector<DBParameterInfo> given;
        for (const QEParameter* parameter : table->getEngineTable().getParameters()) {
            // A parameter without a value is left out. The others become single values, since no
            // range bounds are given.
            if (parameter->getValue().getType() != plat::vt::empty)
                given.push_back({parameter->getName(), {{.start = parameter->getValue()}}});
        }
        // The fields must come first, because addParameterValueSet ignores a name for which the
        // report has no field.
        TRY(updateStoredProcedureParameterFields(table->getEngineTable()));
        TRY(addParameterValueSet(table->getEngineTable(), given));
    }
    return success;
}
