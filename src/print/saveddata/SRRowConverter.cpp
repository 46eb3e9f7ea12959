#include "print/saveddata/SRRowConverter.h"

#include "ktlib/base/KTText.h"
#include "print/records/SRDataSourceRecord.h"
#include "print/records/SRRecordType.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

// The result ends with a terminator. A text without one ends with its bytes.
static RDValueBytes widenText(std::span<const std::byte> bytes, std::size_t mostUnits = SIZE_MAX)
{
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return textToValueBytes(MakeStringFromMBCS(text.substr(0, text.find('\0'))).view().substr(0, mostUnits));
}

static KTResult<std::span<const std::byte>> findSlot(std::span<const std::byte> record, const SRFieldSlot& slot)
{
    const bool fitsType =
        slot.isMemo() || slot.type == RDValueType::string || slot.size == getFixedValueSize(slot.type);
    if (!fitsType || slot.size == 0 || std::uint64_t {slot.offset} + slot.size > record.size())
        return refuseDamagedData();
    return record.subspan(slot.offset, slot.size);
}

static bool isSpilledValueReference(std::span<const std::byte> slot)
{
    if (slot.size() < sizeof(SRSpilledValueReference))
        return false;
    auto reference = readValue<SRSpilledValueReference>(slot);
    return reference.emptyText == 0 && reference.mark == SRSpilledValueReference().mark;
}

bool isPresentIn(std::span<const std::byte> record, const SRFieldSlot& slot)
{
    return slot.presenceBit == noPresenceBit
        || (slot.presenceBit / 8u < record.size() && isBitSet(record.data(), slot.presenceBit));
}

KTResult<RDValueBytes> readBytesAt(KTFileBase& stream, std::uint64_t position, std::uint32_t length)
{
    if (position + length > stream.getLength())
        return refuseDamagedData();
    RDValueBytes bytes(length);
    TRY(stream.seek(position));
    TRY(stream.read(bytes.data(), length));
    return bytes;
}

SRStoredPart withNarrowTexts(SRStoredPart part)
{
    for (SRStoredPart::Column& column : part.columns) {
        if (column.slot.type == RDValueType::string)
            column.slot.size /= sizeof(char16_t);
    }
    return part;
}

KTCode loadNarrowConstants(SRDataSourceRecord& constants, std::span<const std::byte> image, const SRStoredPart& part)
{
    for (const auto& [field, level, slot] : part.columns) {
        RDValueBytes value;
        if (slot.offset >= image.size())
            return refuseDamagedData();
        if (isPresentIn(image, slot) && isTextType(slot.type))
            value = widenText(image.subspan(slot.offset));
        else if (isPresentIn(image, slot))
            std::ranges::copy(TRY(findSlot(image, slot)), std::back_inserter(value));
        if (field)
            constants.setValue(*field, value.empty() ? nullptr : value.data());
    }
    return success;
}

SRRowConverter::SRRowConverter(SRBatchManager& rows, const SRStoredPart& part, SRTextForm texts)
    : m_rows(rows)
    , m_texts(texts)
    , m_values(part.columns.size())
    , m_cells(part.columns.size())
{
    rows.setColumns(part);
    for (const SRStoredPart::Column& column : part.columns)
        m_mostUnits.push_back(column.field ? SRStoredPart::getSlotSize(*column.field) / sizeof(char16_t) - 1 : 0);
}

KTCode SRRowConverter::add(
    std::span<const std::byte> record, std::span<const SRFieldSlot> slots, const LongValueReader& readLongValue)
{
    const bool isNarrow = m_texts == SRTextForm::narrow;
    for (std::size_t column = 0; column < slots.size(); ++column) {
        const SRFieldSlot& slot = slots[column];
        const std::span<const std::byte> bytes = TRY(findSlot(record, slot));
        RDValueBytes& value = m_values[column];
        SRCell& cell = m_cells[column] = {};
        if (!slot.isMemo() && !isPresentIn(record, slot))
            continue;
        const bool isText = slot.type == RDValueType::string;
        if (slot.isMemo() || (isText && !isNarrow && isSpilledValueReference(bytes))) {
            value = TRY(readLongValue(record, slot));
            if (isNarrow && isTextType(slot.type) && !value.empty())
                value = widenText(value);
            if (!value.empty())
                cell.longValue = TRY(m_rows.writeLongValue(column, value));
        } else if (isText && isNarrow) {
            value = widenText(bytes, m_mostUnits[column]);
            cell.bytes = getTextInSlot(value);
        } else {
            cell.bytes = isText ? getTextInSlot(bytes) : bytes;
        }
    }
    return m_rows.addCells(m_cells);
}
