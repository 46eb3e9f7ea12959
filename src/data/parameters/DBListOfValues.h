#pragma once

#include "data/parameters/DBPromptingServices.h"
#include "data/tables/DBFieldMapping.h"
#include "prompting/PromptSet.h"

// Lists of values that come from the report's own tables (PromptValueSource). A source names its columns and is read
// through the report's present tables and links, so only a change of those names concerns it.

// What to read from a source.
struct DBListOfValuesRequest {
    struct Condition {
        const PromptSourceField& field;
        const Prompt& prompt; // the field must match one of its values
    };

    const PromptSourceLevel& level;
    PromptValueKind kind;
    std::vector<Condition> conditions = {};
    std::span<const DSPromptingVarValue* const> parameterValues = {}; // for commands and procedures
};

// Returns the distinct values in ascending order, without nulls. The database finds them.
KTResult<PromptValueList> readListOfValues(DBDatabaseDefinition&, const DBListOfValuesRequest&);
// Returns whether all columns of the source exist.
bool canReadListOfValues(const DBDatabaseDefinition&, const PromptValueSource&);

// Returns the table's columns that the sources read, and those that parameters are linked to.
std::vector<DBDatabaseField> getListOfValuesFields(const DBDatabaseTable&);

// What has just happened to one table.
struct DBTableChange {
    KTString tableName; // its former alias
    KTString newTableName; // empty if it was removed
    // These two are set if it was replaced.
    const DBDatabaseTable* oldTable = nullptr;
    const DBFieldMapping* mapping = nullptr;
};

// Makes the report's sources follow the change. A group whose source has lost a column gets invalidPromptUri instead.
void updateListOfValuesSources(DBDatabaseDefinition&, const DBTableChange&);
// Returns the levels as they are after the change, or nothing if a column can't be carried over.
std::optional<std::vector<PromptSourceLevel>> deriveListOfValuesDefinition(
    std::vector<PromptSourceLevel>, const DBSourceContext&, const DBTableChange&);
