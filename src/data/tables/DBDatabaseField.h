#pragma once

#include "data/Forward.h"
#include "query/QETable.h"
#include "reportdef/report/RDColumnSource.h"

// A column of a table. Its type follows the report's conversion of date-times.
class DBDatabaseField final : public RDColumn {
public:
    DBDatabaseField(const DBDatabaseDefinition& owner, QETableField& field)
        : m_owner(&owner)
        , m_field(&field)
    {
    }
    static const DBDatabaseField* of(const RDDatabaseFieldDefinition&); // null for a field without a column

    QETableField& getEngineField() const { return *m_field; }
    QETable& getEngineTable() const { return m_field->getTable(); }
    bool operator==(const DBDatabaseField& other) const { return m_field == other.m_field; }

    KTString getName() const override { return m_field->getName(); }
    KTString getTableName() const override { return getEngineTable().getName(); }
    KTString getFormulaName() const override { return m_field->getLongName(); }
    KTString getDisplayName() const override;
    KTString getQualifiedName(RDColumnNameForm) const override;
    const KTString& getSourceName() const { return m_field->getSourceName(); } // in the database
    RDValueType getValueType() const override;
    std::uint32_t getValueSize() const override;
    bool isConstant() const override;

private:
    const DBDatabaseDefinition* m_owner;
    QERef<QETableField> m_field;
};

// Returns the type and size in which a report reads a column or an SQL expression of the connection.
RDColumnSource::Expression describeValue(const QEField&, const QEConnectionInfo&, const DBDatabaseDefinition&);
// Returns the name, the description or both, as the setting "DisplayDBFieldBy" asks.
KTString chooseDisplayName(const KTString& name, const KTString& description);
