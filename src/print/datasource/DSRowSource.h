#pragma once

#include "ktlib/base/KTResult.h"
#include "print/Forward.h"

class DBDatabaseQuery;
struct DBRunOptions;

// Supplies the rows of a first pass. It fills the database part of one record again and again, and the record must
// keep its layout meanwhile.
class DSRowSource {
public:
    // Runs the query. The constant fields get their values from its first row, and are null if there is none.
    static KTResult<std::unique_ptr<DSRowSource>> openQuery(DBDatabaseQuery&, DBRunOptions, SRRecord&,
        std::span<RDFieldDefinition* const> constantFields, SRDataSourceRecord& constants);
    // Makes up ten rows, for a report that is run without its database.
    static std::unique_ptr<DSRowSource> makeDummyRows(
        SRRecord&, std::span<RDFieldDefinition* const> constantFields, SRDataSourceRecord& constants);

    virtual ~DSRowSource() = default;

    virtual KTResult<bool> fetchNextRow() = 0; // returns false after the last row
    virtual void fetchLongValues() = 0; // the memos and pictures of that row, which are null until then
    virtual std::uint32_t getRowCount() const = 0; // 0 if it is unknown
};
