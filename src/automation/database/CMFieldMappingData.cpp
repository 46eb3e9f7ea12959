#include "automation/database/CMFieldMappingData.h"

#include "automation/base/VCOMValues.h"
#include "interfaces/IFieldMappingDataFront.h"
#include "messages/ktlib.h"
#include "platform/com/SafeArray.h"

CMFieldMappingData::CMFieldMappingData(
    RDReportDocument& document, const KTString& tableName, const DBDatabaseField& column)
    : VCOMDualWrapper(document)
    , m_valueType(toAutomationValueType(column.getValueType()))
    , m_tableName(tableName)
    , m_fieldName(column.getName())
{
}

Variant makeFieldMappingArray(
    RDReportDocument& document, const KTString& tableName, std::span<const DBDatabaseField> columns)
{
    std::vector<Ref<IDispatch>> objects;
    for (const DBDatabaseField& column : columns) {
        objects.push_back(makeAutomationObject<CMFieldMappingData, IFieldMappingDataFront>(document, tableName, column)
                              ->getInterface<IDispatch>());
    }
    return plat::SafeArray(std::move(objects));
}

KTResult<std::vector<std::int32_t>> readFieldMappingArray(const Variant& given, std::size_t count)
{
    const plat::SafeArray* array = given.getArray();
    const auto* objects = array && array->getDimensions().size() == 1 ? array->getIf<Ref<IDispatch>>() : nullptr;
    if (!objects || objects->size() < count)
        return KTRStoreError(codes::notSupported);

    std::vector<std::int32_t> indexes;
    for (const Ref<IDispatch>& object : std::span(*objects).first(count)) {
        const Ref<IFieldMappingData> data = plat::query<IFieldMappingData>(object.get());
        std::int16_t index = 0;
        indexes.push_back(data && !failed(data->get_MappingToFieldIndex(index)) ? index : CMFieldMappingData::byName);
    }
    return indexes;
}
