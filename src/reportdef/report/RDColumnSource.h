#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "reportdef/Forward.h"

#include <memory>
#include <span>
#include <vector>

class KTRecordArchive;

// What the database says of a column. A field keeps it until it is bound to another column, so the names follow when
// the table is renamed.
class RDColumn {
public:
    virtual ~RDColumn() = default;

    virtual KTString getName() const = 0;
    virtual KTString getTableName() const = 0; // the alias in the report
    virtual KTString getDisplayName() const = 0;
    virtual KTString getQualifiedName(bool withTable, bool asStored) const = 0; // for people
    virtual KTString getFormulaName() const = 0; // table, "." and column, as formulas write it
    virtual RDValueType getValueType() const = 0; // sameAsInput when the driver doesn't tell
    virtual std::uint32_t getValueSize() const = 0;
    virtual bool isConstant() const = 0; // during a run
};
using RDColumnPtr = std::shared_ptr<const RDColumn>;

// A parameter that a query or a stored procedure declares.
struct RDDatabaseParameter {
    KTString name;
    KTString promptText;
    RDValueType valueType = RDValueType::string;
    std::uint32_t valueSize = 0;
    std::vector<std::byte> defaultValue; // empty: none
    std::int32_t vendorCode = 0;
    bool allowsNull = false;
    bool allowsMultipleValues = false;
    bool allowsDiscreteValues = true;
    bool allowsRangeValues = false;
    bool allowsEditing = true;
    bool isInGroup = false;
    std::uint16_t groupNumber = 0;
    bool isExclusiveGroup = false;
};

// The database of the report, as its fields see it.
class RDColumnSource {
public:
    // Null for a column that the database doesn't have; an error for all else that goes wrong.
    virtual KTResult<RDColumnPtr> findColumn(const KTString& table, const KTString& column) = 0;
    virtual KTResult<RDColumnPtr> findColumn(const KTString& formulaName) = 0;

    // The place of a column in the stored database definition, which the report file refers to. An error for a column
    // or a place that isn't there.
    virtual KTResult<std::uint32_t> getColumnIndex(const RDColumn&) = 0;
    virtual KTResult<RDColumnPtr> getColumn(std::uint32_t index) = 0;
    // Reports from before that have a description in its place, which only the database can read.
    virtual bool refersByIndex() const = 0;
    virtual KTResult<RDColumnPtr> loadColumn(KTRecordArchive&, RDValueType, std::uint32_t valueSize) = 0;

    struct Table {
        KTString name;
        std::vector<KTString> columns;
    };
    virtual KTResult<std::vector<Table>> getTables() = 0;
    struct Expression {
        RDValueType valueType;
        std::uint32_t valueSize;
    };
    virtual KTResult<Expression> checkSQLExpression(
        const KTString& text, std::span<RDDatabaseFieldDefinition* const> fields) = 0;

    // --- Parameters that the database asks for
    virtual KTResult<std::vector<RDDatabaseParameter>> getParameters() = 0; // of all tables; those that take a value
    virtual KTResult<std::vector<RDDatabaseParameter>> getParametersOfTable(const KTString& table) = 0;
    virtual KTResult<std::vector<RDDatabaseParameter>> getParametersOfConnections() = 0;
    // Whoever reads the definition of a table makes fields for its parameters. They wait here for the field manager.
    virtual std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>> takeParameterFields() = 0;
    virtual void parameterTypeWillChange(RDPromptingVarFieldDefinition&) = 0;
    virtual void dropParameterField(RDPromptingVarFieldDefinition&) = 0;

protected:
    ~RDColumnSource() = default;
};
