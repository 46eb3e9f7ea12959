#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "reportdef/Forward.h"

class KTArchive;
class KTRecordArchive;

struct RDColumnNameForm {
    bool withTable = false;
    bool asStored = false;
};

// The description of a database column. A field holds it until the field is bound to another column, so the field's
// names follow when the table is renamed.
class RDColumn {
public:
    virtual ~RDColumn() = default;

    virtual KTString getName() const = 0;
    virtual KTString getTableName() const = 0; // the alias in the report
    virtual KTString getDisplayName() const = 0;
    virtual KTString getQualifiedName(RDColumnNameForm) const = 0; // for display
    virtual KTString getFormulaName() const = 0; // table, "." and column, as formulas write it
    virtual RDValueType getValueType() const = 0; // sameAsInput when the driver reports no type
    virtual std::uint32_t getValueSize() const = 0;
    virtual bool isConstant() const = 0; // true when the value doesn't change during a run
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
    // These return null for a column that the database doesn't have, and an error for any other failure.
    virtual KTResult<RDColumnPtr> findColumn(const KTString& table, const KTString& column) = 0;
    virtual KTResult<RDColumnPtr> findColumn(const KTString& formulaName) = 0;

    // A report file refers to a column by its index in the stored database definition. These fail for an unknown column
    // or index.
    virtual KTResult<std::uint32_t> getColumnIndex(const RDColumn&) = 0;
    virtual KTResult<RDColumnPtr> getColumn(std::uint32_t index) = 0;
    // Older reports store a description of the column instead of an index; loadColumn reads it.
    virtual bool refersByIndex() const = 0;
    virtual KTResult<RDColumnPtr> loadColumn(KTRecordArchive&, RDValueType, std::uint32_t valueSize) = 0;
    virtual KTResult<RDColumnPtr> loadFieldReference(KTArchive&, RDValueType, std::uint32_t /*valueSize*/)
    {
        return RDColumnPtr();
    }

    struct Expression {
        RDValueType valueType;
        std::uint32_t valueSize;
        std::vector<RDColumnPtr> columns = {}; // whose tables it needs
    };
    virtual KTResult<Expression> checkSQLExpression(const KTString& text) = 0;

    // --- Parameters that the database asks for
    virtual KTResult<std::vector<RDDatabaseParameter>> getParameters() = 0; // the input parameters of all tables
    virtual KTResult<std::vector<RDDatabaseParameter>> getParametersOfTable(const KTString& table) = 0;
    virtual KTResult<std::vector<RDDatabaseParameter>> getParametersOfConnections() = 0;
    // Reading a table's definition creates fields for its parameters. The field manager collects them with this call.
    virtual std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>> takeParameterFields() = 0;
    virtual void parameterTypeWillChange(RDPromptingVarFieldDefinition&) = 0;
    virtual void dropParameterField(RDPromptingVarFieldDefinition&) = 0;

protected:
    ~RDColumnSource() = default;
};
