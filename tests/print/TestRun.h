#pragma once

#include "components/query/DataFile.h"
#include "data/DBDatabaseDefinition.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSSourceQuery.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSReportParameters.h"
#include "print/state/DSReportState.h"
#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "values/PFValueText.h"

// Throws the error's text, which ends the test.
inline void require(KTCode code)
{
    if (code.succeeded())
        return;
    std::string text;
    KTErrorChain chain = GetKTErrorChain(code);
    for (const KTErrorInfo* entry = chain.getNewest().get(); entry; entry = entry->getPrevious().get()) {
        text += std::to_string(entry->getCode().value()) + " " + entry->getText().toUtf8() + " at "
            + entry->getLocation().file_name() + ":" + std::to_string(entry->getLocation().line()) + "\n";
    }
    throw std::runtime_error(text);
}
template <typename T>
T require(KTResult<T> result)
{
    require(result.code());
    return result.take();
}

// Connects documents to the real database and data source libraries, and lists the queries that SQLite runs.
class TestEngine {
public:
    TestEngine()
    {
        RDUpperLayers layers = getUpperLayers();
        layers.createDatabase = &createDatabaseDefinition;
        layers.loadDatabase = &createDatabaseDefinitionFromStorage;
        layers.convertDatabase = &createDatabaseDefinitionFromTLV;
        layers.createDataSources = &DataSourceManager::create;
        setUpperLayers(layers);
        sqlite3_auto_extension(reinterpret_cast<void (*)()>(reinterpret_cast<void*>(&traceConnection)));
        takeQueries();
    }

    // Returns the queries for rows of a report since the last call. Those for descriptions of tables are left out.
    static std::vector<std::string> takeQueries() { return std::exchange(queries, {}); }

private:
    static int traceConnection(sqlite3* database, char**, const void*)
    {
        auto trace = [](unsigned, void*, void*, void* text) {
            std::string_view sql = static_cast<const char*>(text);
            if (sql.starts_with("SELECT") && sql.find("sqlite_") == sql.npos && sql.find("pragma") == sql.npos)
                queries.emplace_back(sql);
            return 0;
        };
        return sqlite3_trace_v2(database, SQLITE_TRACE_STMT, trace, nullptr);
    }

    static inline thread_local std::vector<std::string> queries;
};

// A report that can be run. Link print-datasource and system::sqlite.
//
//   DataFile data("create table t (name text, amount real); insert into t values ('a', 1), ('b', 2)");
//   TestRun run(data, u"t");
//   run.show(run.report.databaseField(u"t.name"));
//   run.show(u"{t.amount} * 2");
//   EXPECT_EQ(run.list(), "a 2|b 4");
class TestRun : public TestEngine {
public:
    TestRun() // without a table
        : report(TestReport::Database::real)
    {
    }
    TestRun(const DataFile& data, const KTString& table)
        : TestRun()
    {
        addTable(report.document, data, table);
    }
    explicit TestRun(const KTString& reportPath, KTOpenMode mode = KTOpenMode::readOnly)
        : report(reportPath, mode)
    {
        for (RDReportObject* object : report.definition.getObjects<RDFieldObject>()) {
            if (object->getSection() == &report.details())
                shown.push_back(static_cast<RDFieldObject*>(object)->getFieldDefinition());
        }
    }

    static void addTable(RDReportDocument& document, const DataFile& data, const KTString& table)
    {
        DBTableRequest request = fillFileTableAddInfo(KTString::fromUtf8(data.getPath()), table);
        require(DBDatabaseDefinition::of(document.getDefinition())
                    .addTable(u"vxdb_sqlite.dll", request.connectBuffer, request.info));
    }

    // --- These put a field or a new formula into the details, and into the lines of list().
    RDFieldDefinition& show(RDFieldDefinition& field)
    {
        report.addField(report.details(), field);
        return *shown.emplace_back(&field);
    }
    RDFieldDefinition& show(const KTString& formulaText)
    {
        return show(report.formula(KTString::fromUtf8("shown" + std::to_string(++m_formulaCount)), formulaText));
    }

    // --- Running
    DataSourceManager& getManager() const { return DataSourceManager::of(report.document); }
    DSDataSourceRef& getReference() const { return *require(getManager().obtainReference(false)); }
    void setParameter(RDPromptingVarFieldDefinition& parameter, const RDValueBytes& value) const
    {
        RDReportDocument* document = RDReportDocument::of(parameter.getDocument());
        getReference()
            .getParameters()
            .findDataSourceParameters(document)
            ->getOrAddPromptingVarValue(parameter)
            .setValue(value);
    }

    // Does what every job begins with, and returns the data source. Nothing is read yet.
    DSDataSourceBase& check() const { return check(getReference()); }
    DSDataSourceBase& check(DSDataSourceRef& reference) const
    {
        DSDataSourceRefHold hold(reference);
        DSDataSourceBase* source = require(reference.obtainDataSource());
        require(getManager().checkForChanges(source, &reference.getParameters()));
        return *source;
    }

    // Returns a context at the first record, which keeps the running totals.
    static KTRef<DSDataContext> start(DSDataSourceBase& source)
    {
        KTRef<DSDataContext> context = DSDataContext::create(source);
        require(context->moveTo({}));
        context->setRecordObserver(
            std::make_shared<DSRunningTotalObserver>(require(source.getReportState()->getRunningTotalInfoList())));
        require(context->notifyRecordObserver());
        return context;
    }

    // Returns a value as a formula would write it, or "null".
    static std::string text(DSDataContext& context, RDFieldDefinition& field)
    {
        const void* value = require(context.getValueBytes(field));
        if (value && isNumericType(field.getValueType()))
            return (std::ostringstream() << std::setprecision(12) << valueToDouble(field.getValueType(), value) / 100)
                .str();
        if (value && isTextType(field.getValueType()))
            return KTString(textOfValue(value)).toUtf8();
        return value ? valueToFormulaText(field.getValueType(), value, PFLiteralStyle::plain)->toUtf8() : "null";
    }

    // Returns the shown values of the current record, after evaluating the formulas of the details.
    std::string line(DSDataContext& context)
    {
        require(context.evaluatePassFormulas(report.details()));
        std::string result;
        for (RDFieldDefinition* field : shown)
            result += (result.empty() ? "" : " ") + text(context, *field);
        return result;
    }

    // Runs the report, and returns its lines separated by "|".
    std::string list() { return list(check()); }
    std::string list(DSDataSourceBase& source)
    {
        std::string result;
        for (KTRef<DSDataContext> context = start(source); !context->isEndOfData(); require(context->advanceRecord()))
            result += (context->isOnFirstRecord() ? "" : "|") + line(*context);
        return result;
    }

    TestReport report;
    std::vector<RDFieldDefinition*> shown;

private:
    int m_formulaCount = 0;
};
