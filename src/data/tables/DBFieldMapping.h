#pragma once

#include "data/tables/DBDatabaseTable.h"

// When a table changes or moves, each column that the report needs is paired with a column of the new table.
struct DBFieldMapping {
    std::vector<std::pair<DBDatabaseField, DBDatabaseField>> mapped; // old and new
    std::vector<DBDatabaseField> dropped; // those without a partner
};

// A host may pair the columns itself. The Report object implements this by firing its FieldMapping event; the database
// definition finds it by a dynamic_cast of the main document's RDDocumentProxy.
class DBFieldMappingListener {
public:
    // Returns for each report field the index of a database field, or -1 to pair it by name. Returns nothing if the
    // host asks for the default mapping.
    virtual KTResult<std::optional<std::vector<std::int32_t>>> mapFields(const KTString& tableName,
        std::span<const DBDatabaseField> reportFields, std::span<const DBDatabaseField> databaseFields) = 0;

protected:
    ~DBFieldMappingListener() = default;
};

enum class DBTypeMatch { loose, strict };
bool areTypesCompatible(DBTypeMatch, RDValueType reportType, RDValueType databaseType);

// Pairs each report field with the first candidate that has its name and a compatible type, or its source name.
DBFieldMapping autoMapFields(
    std::span<const DBDatabaseField> reportFields, std::span<const DBDatabaseField> candidates);
// Pairs the fields by the indexes that a listener returned.
DBFieldMapping mapFieldsByIndexes(std::span<const DBDatabaseField> reportFields,
    std::span<const DBDatabaseField> candidates, std::span<const std::int32_t> indexes);

// These map the columns of a report's table. Neither changes anything.
KTResult<DBFieldMapping> mapFieldsByName(const DBDatabaseTable& oldTable, const DBDatabaseTable& newTable);
DBFieldMapping mapFieldsByPosition(const DBDatabaseTable& oldTable, const DBDatabaseTable& newTable);
// Returns whether a link, a parameter's list of values or a field needs the column. A report also needs those that its
// runs don't read now, for an unused formula or a total that isn't shown.
enum class DBNeed { ofRun, ofReport };
bool isColumnNeeded(const DBDatabaseTable&, const DBDatabaseField&, DBNeed);
// Pairs the dropped columns that the report needs: with a column of that name and of another kind, or else with one
// that is added to the new table. It stands for what the database lacks, so that a run names it, and finds it again if
// it comes back.
void keepNeededColumns(const DBDatabaseTable& oldTable, QETable& newTable, DBFieldMapping&);
// Returns QETableChanges bits for the first column in use that the new table lacks or has with another type or size.
std::uint32_t checkTableFields(const DBDatabaseTable& oldTable, const DBDatabaseTable& newTable);
