#pragma once

#include "data/Forward.h"
#include "query/QETable.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"
#include "reportdef/report/RDColumnSource.h"

// The values that a caller gives for one parameter of a command or a stored procedure. They have the parameter's own
// type only after conversion, because the caller can't know it before the table is read.
struct DBParameterInfo {
    struct Value {
        plat::Variant start; // empty or null: the null value
        plat::Variant end; // of a range
        std::optional<std::uint8_t> rangeBounds; // the bits of VXRangeInfo; only a range has them
    };

    KTString name;
    std::vector<Value> values;
};

// Where the values for a table's parameters come from while it is added or moved. A parameter takes the given value,
// else the report's current one, else its default.
struct DBParameterSource {
    std::span<const DBParameterInfo> given = {};
    bool needsValues = false; // the user is asked; with nobody there, a missing value is an error rather than null
};

// Returns the values with which a table of the definition is verified.
KTResult<QERef<QEParameterValues>> buildParameterValues(
    const DBDatabaseDefinition&, const QETable&, const DBParameterSource&);
// Returns the value that the report's parameter of that name has now, or null.
const DSPromptingVarValue* findCurrentParameterValue(const DBDatabaseDefinition&, const KTString& name);
// A command's text doesn't declare the types of its parameters. Each takes its type and prompt from the report's
// parameter of the same name, or else its type from the given value.
void describeCommandParameters(const DBDatabaseDefinition&, QETable& command, std::span<const DBParameterInfo> given);

// Describes a parameter of the query engine for the report's parameter fields. Integers become numbers.
RDDatabaseParameter describeParameter(const QEParameter&);
