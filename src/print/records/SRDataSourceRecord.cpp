#include "print/records/SRDataSourceRecord.h"

#include "print/records/DSDataValue.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"

#include <map>

// Memos are stored like any other text.
static RDValueType getStoredType(RDValueType type) { return isTextType(type) ? RDValueType::string : type; }

bool SRDataSourceRecord::has(const RDFieldDefinition& field) const
{
    // The address of a field that was removed may have been given to a new one.
    auto found = m_values.find(&field);
    return found != m_values.end() && found->second.field && found->second.type == field.getValueType();
}

const void* SRDataSourceRecord::getValue(const RDFieldDefinition& field) const
{
    auto found = m_values.find(&field);
    if (found == m_values.end())
        return nullptr;
    const Value& value = found->second;
    return value.field && value.type == field.getValueType() && !value.bytes.empty() ? value.bytes.data() : nullptr;
}

void SRDataSourceRecord::setValue(RDFieldDefinition& field, const void* bytes)
{
    Value& value = m_values[&field];
    if (!value.field)
        value.field = &field;
    value.type = field.getValueType();
    value.bytes = copyValue(value.type, bytes);
}

void SRDataSourceRecord::removeIf(const std::function<bool(const RDFieldDefinition&)>& test)
{
    std::erase_if(m_values, [&](const auto& entry) { return !entry.second.field || test(*entry.first); });
}

KTCode SRDataSourceRecord::store(KTRecordArchive& archive) const
{
    // By name, so that the same report always gives the same file.
    std::multimap<std::u16string, const Value*> values;
    for (const auto& [field, value] : m_values) {
        if (value.field)
            values.emplace(field->getFormulaName().string(), &value);
    }
    TRY(storeCount(archive, values.size(), UINT32_MAX));
    for (const auto& [name, value] : values) {
        TRY(value->field.store(archive));
        TRY(archive.storeEnum(value->type));
        TRY(storeValueOfType(archive, getStoredType(value->type), value->bytes));
    }
    return success;
}

KTCode SRDataSourceRecord::load(KTRecordArchive& archive)
{
    clear();
    std::uint32_t count = 0;
    TRY(archive.loadCount(count, leastFieldRefSize));
    for (; count > 0; --count) {
        Value value;
        TRY(value.field.load(archive));
        TRY(archive.loadEnum(value.type));
        value.bytes = TRY(loadValueOfType(archive, getStoredType(value.type)));
        if (const RDFieldDefinition* field = value.field.get())
            m_values.insert_or_assign(field, std::move(value));
    }
    return success;
}
