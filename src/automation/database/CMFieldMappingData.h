#pragma once

#include "automation/base/VCOMBases.h"
#include "data/tables/DBDatabaseField.h"
#include "interfaces/Enumerations.h"

// Describes a column to the host's FieldMapping event, and carries the host's choice for it.
class CMFieldMappingData : public VCOMDualWrapper {
public:
    static constexpr std::int16_t byName = -1;

    CMFieldMappingData(RDReportDocument&, const KTString& tableName, const DBDatabaseField&);

    VXFieldValueType getValueType() const { return m_valueType; }
    KTString getTableName() const { return m_tableName; }
    KTString getFieldName() const { return m_fieldName; }
    std::int16_t getMappingToFieldIndex() const { return m_mappingIndex; }

    KTCode setValueType(VXFieldValueType) { return refusals::notImplemented; }
    KTCode setTableName(std::u16string_view) { return refusals::notImplemented; }
    KTCode setFieldName(std::u16string_view) { return refusals::notImplemented; }
    void setMappingToFieldIndex(std::int16_t index) { m_mappingIndex = index; }

private:
    const VXFieldValueType m_valueType;
    const KTString m_tableName;
    const KTString m_fieldName;
    std::int16_t m_mappingIndex = byName;
};

// Returns an array with an object for each column.
Variant makeFieldMappingArray(RDReportDocument&, const KTString& tableName, std::span<const DBDatabaseField>);

// Reads the host's choices from the first `count` objects of an array, which the host may have replaced.
KTResult<std::vector<std::int32_t>> readFieldMappingArray(const Variant&, std::size_t count);
