#pragma once

#include "data/reading/DBRowset.h"
#include "query/QEQuery.h"

// How the groups of one level are ordered and cut. It is a hint: the database may ignore it.
struct DBGroupSort {
    const RDFieldDefinition* conditionField = nullptr;
    const RDFieldDefinition* summaryField = nullptr; // null if the groups aren't sorted by a summary
    bool isDescending = true;
    std::int32_t groupCount = -1; // top or bottom N; -1 for all
    bool includesTies = false;
    bool keepsOthers = false;
};

struct DBRunOptions {
    bool isCaseInsensitive = false;
    bool isAsynchronous = false; // the caller's thread handles its events while it waits
};

// Builds one query over the tables of a report and runs it. The operations fail with notSupported until it is open.
class DBDatabaseQuery {
public:
    // Clears an earlier request to cancel. Any later one stops this query, even before it runs.
    explicit DBDatabaseQuery(DBDatabaseDefinition&);

    DBDatabaseDefinition& getDefinition() const { return m_definition; }
    // Logs on to the report's connections and starts an empty query. It takes the report's CaseInsensitiveSQLData.
    KTCode open();
    QEQuery* getEngineQuery() const { return m_query.get(); } // null until it is open

    // The fields are database fields, SQL expressions or summaries of those.
    KTCode addResultField(const RDFieldDefinition&);
    KTCode addSortField(const RDFieldDefinition&, QESortOrder);
    KTCode addGroupField(const RDFieldDefinition&);
    KTCode addUsedField(const RDFieldDefinition&); // its table is joined, but its value isn't returned
    KTCode addGroupSort(const DBGroupSort&);
    KTCode addTablesAndLinks(); // all of the definition, with the links in the order that its connections ask for
    KTCode setParameterValue(const DSPromptingVarValue&); // for all table parameters with its name
    // Build the tree with DBDatabaseDefinition::getEngineField and the conversions of DBValues.h.
    KTCode setSelectionFilter(QERef<QESelection>);
    KTCode setSelectDistinct(bool);

    bool nothingToRead = false; // set by the caller when the record selection can never be true
    bool hasNothingToRead() const { return !m_query || nothingToRead || m_query->getResultFields().empty(); }

    KTResult<std::vector<KTString>> getSQLStatements() const;
    const QETable* findOnlyCommand() const; // whose own text is the statement; else null
    KTCode check() const; // Returns what the database refuses in the statements, without running them.
    // Whether the databases have sorted and selected the rows of the last run. After a lost connection that may differ
    // from what was planned.
    bool hasSortedRows = true;
    bool hasSelectedRows = true;
    // Runs the query. The rowset may outlive this object; see DBRowset for the record.
    KTCode execute(std::span<const DBFieldPlace>, std::byte* record, DBRowset&, DBRunOptions);

private:
    KTResult<QEQuery*> getOpenQuery() const;
    KTResult<QERef<QEField>> getEngineField(const RDFieldDefinition&) const; // also requires an open query
    KTResult<QERef<QERowset>> run(std::span<const QEBinding>, DBRunOptions);
    QEResult<QERef<QERowset>> attempt(std::span<const QEBinding>, DBRunOptions);
    void writeQueryInfoXml() const;

    DBDatabaseDefinition& m_definition;
    QERef<QEQuery> m_query;
};
