#include "print/records/SRDataSourceRecord.h"

#include "print/records/SRRecordType.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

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

// --- Images

SRStoredPart SRDataSourceRecord::placeFormulas(std::span<RDFormulaFieldDefinition* const> formulas) const
{
    SRStoredPart part;
    part.length = static_cast<std::uint32_t>((formulas.size() + 7) / 8);
    for (RDFormulaFieldDefinition* formula : formulas) {
        const RDValueType type = formula->getValueType();
        part.add(formula, type, static_cast<std::uint32_t>(getValueLength(type, getValue(*formula))));
    }
    return part;
}

// A text that exceeds its slot is cut.
void SRDataSourceRecord::writeValues(std::span<std::byte> image, const SRStoredPart& part) const
{
    for (const auto& [field, level, slot] : part.columns) {
        const void* value = field ? getValue(*field) : nullptr;
        if (!value)
            continue;
        const std::size_t length = std::min<std::size_t>(getValueLength(slot.type, value), slot.size);
        std::memcpy(image.data() + slot.offset, value, isTextType(slot.type) ? length - sizeof(char16_t) : length);
        setBit(image.data(), slot.presenceBit);
    }
}

RDValueBytes SRDataSourceRecord::makeImage(const SRStoredPart& part) const
{
    RDValueBytes image(part.length);
    writeValues(image, part);
    return image;
}

RDValueBytes SRDataSourceRecord::makeColumnImage(const SRStoredLayout& layout) const
{
    RDValueBytes image(layout.constantColumns.length + layout.specialFields.length);
    writeValues(image, layout.constantColumns);
    writeValues(image, layout.specialFields);
    return image;
}

// Returns the length of the value.
KTResult<std::size_t> SRDataSourceRecord::loadValue(
    std::span<const std::byte> image, const SRStoredPart::Column& column, std::size_t offset)
{
    if (column.slot.presenceBit / 8u >= image.size())
        return refuseDamagedData();
    RDValueBytes value;
    if (isBitSet(image.data(), column.slot.presenceBit)) {
        const std::span<const std::byte> rest = image.subspan(std::min(offset, image.size()));
        std::size_t length = getFixedValueSize(column.slot.type);
        if (isTextType(column.slot.type))
            length = (readText(rest).view().size() + 1) * sizeof(char16_t);
        if (length > rest.size())
            return refuseDamagedData();
        value.assign(rest.begin(), rest.begin() + static_cast<std::ptrdiff_t>(length));
    }
    if (column.field)
        setValue(*column.field, value.empty() ? nullptr : value.data());
    return value.size();
}

// The offsets of the part are those of one data source only, so they aren't used.
KTCode SRDataSourceRecord::loadFormulaImage(std::span<const std::byte> image, const SRStoredPart& part)
{
    std::vector<SRStoredPart::Column> columns = part.columns;
    std::ranges::sort(columns, {}, [](const SRStoredPart::Column& column) { return column.slot.presenceBit; });
    std::size_t offset = (columns.size() + 7) / 8;
    for (const SRStoredPart::Column& column : columns)
        offset += TRY(loadValue(image, column, offset));
    return offset == image.size() ? success : refuseDamagedData();
}

KTCode SRDataSourceRecord::loadColumnImage(std::span<const std::byte> image, const SRStoredPart& part)
{
    for (const SRStoredPart::Column& column : part.columns)
        TRY(loadValue(image, column, column.slot.offset));
    return success;
}
