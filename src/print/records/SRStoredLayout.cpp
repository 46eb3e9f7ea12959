/*
 * Lays out the parts of a record as the report file holds them, and writes the descriptors that
 * tell where a value lies. SRStoredPart::of sets aside the presence bits and then appends a column
 * for each place, so the order of the columns fixes their bits, offsets and memo indexes. Once all
 * columns are added, fitSlots can adapt the sizes to the offsets.
 */
#include "print/records/SRStoredLayout.h"

#include "print/records/SRRecordType.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

std::uint32_t SRStoredPart::getSlotSize(const RDFieldDefinition& field)
{
    constexpr std::uint32_t memoSlotSize = 4; // its bytes aren't used
    const RDValueType type = field.getValueType();
    // A character may take two units.
    return isMemoType(type) || isBinaryType(type) ? memoSlotSize : ::getSlotSize(type, 2 * field.getValueSize());
}

// The reference holds only until the next add, which may move the columns. With 3 columns and a
// length of 21, a slot of 8 bytes gets bit 3 and offset 21, and the length becomes 29.
SRFieldSlot& SRStoredPart::add(RDFieldDefinition* field, RDValueType type, std::uint32_t size)
{
    SRFieldSlot slot {type, length, size, static_cast<std::uint16_t>(columns.size())};
    if (slot.isMemo())
        slot.memoIndex = memoCount++;
    length += size;
    return columns.emplace_back(Column {field, 0, slot}).slot;
}

SRStoredPart SRStoredPart::of(const DSRecordLayout& layout, SRPart kind)
{
    const std::span<const DSFieldPlace> places = layout.getPlaces(kind);
    const bool isDatabase = kind == SRPart::database;
    SRStoredPart part;
    // The two sizes differ only when the count is a multiple of 8: 8 places take 2 bytes in a
    // database part and 1 in another, while 9 take 2 in both.
    part.length = static_cast<std::uint32_t>(isDatabase ? places.size() / 8 + 1 : (places.size() + 7) / 8);
    for (const DSFieldPlace& place : places) {
        part.add(place.field, place.type, place.field ? getSlotSize(*place.field) : place.size);
        part.columns.back().originalOrderLevel = place.level;
    }
    part.length += isDatabase ? recordNumberSize : 0;
    return part;
}

KTCode SRStoredPart::fitSlots(std::uint32_t trailerSize)
{
    // The end of the values is a boundary like the offsets. The minimum keeps a trailer longer
    // than the part from wrapping the unsigned difference.
    std::vector<std::uint32_t> ends {length - std::min(length, trailerSize)};
    for (const Column& column : columns)
        ends.push_back(column.slot.offset);
    std::ranges::sort(ends);
    for (Column& column : columns) {
        SRFieldSlot& slot = column.slot;
        // Takes the nearest boundary strictly behind the slot, so its own offset doesn't count. A
        // text of 20 bytes at offset 10 with the next value at 22 has room for 12 and is cut to
        // that; a number of 20 bytes would be refused.
        const auto next = std::ranges::upper_bound(ends, slot.offset);
        const std::uint32_t room = next == ends.end() ? 0 : *next - slot.offset;
        if (slot.type == RDValueType::string)
            slot.size = std::min(slot.size, room);
        else if (!slot.isMemo() && slot.size > room)
            return refuseDamagedData();
    }
    return success;
}

const SRStoredPart::Column* SRStoredPart::find(const RDFieldDefinition* field, std::uint16_t originalOrderLevel) const
{
    // A null field matches the columns without one, which their level tells apart.
    auto found = std::ranges::find_if(columns, [&](const Column& column) {
        return column.field.get() == field && column.originalOrderLevel == originalOrderLevel;
    });
    return found == columns.end() ? nullptr : &*found;
}

const SRStoredPart::Column* SRStoredLayout::find(const RDFieldDefinition* field) const
{
    for (const SRStoredPart* part : {&database, &formulas, &constantColumns, &specialFields, &constantFormulas}) {
        // A null field would match some column without a field, so it finds nothing here. The
        // first part that has the field wins.
        if (const SRStoredPart::Column* column = field ? part->find(field) : nullptr)
            return column;
    }
    return nullptr;
}

KTCode SRStoredLayout::storeDescriptor(KTRecordArchive& archive, const SRFieldDescriptor& key) const
{
    constexpr std::uint16_t narrowVersion = 0x0701;
    constexpr std::uint16_t wideVersion = 0x0702;
    const RDFieldDefinition* field = key.field.get();
    // A key without a field is looked up among the formulas by its level. If no column is found,
    // offset and bit are stored as 0.
    const SRStoredPart::Column* column = field ? find(field) : formulas.find(nullptr, key.originalOrderLevel);
    const SRFieldSlot slot = column ? column->slot : SRFieldSlot {};
    const std::uint32_t size = field ? field->getValueSize() : getFixedValueSize(key.valueType);
    // The version tells a reader the width of the offset: 65535 still fits the narrow one, 65536
    // needs the wide one.
    const bool isWide = slot.offset > UINT16_MAX;

    TRY(archive.startRecord(SRRecordType::fieldDescriptor, isWide ? wideVersion : narrowVersion, 1));
    TRY(storeValues(archive, key.valueType, field ? field->getFieldKindCode() : RDFieldKind::formula,
        static_cast<std::uint16_t>(std::min<std::uint32_t>(size, UINT16_MAX - 1))));
    TRY(storeNumbers(archive, isWide ? SRWidth::bits32 : SRWidth::bits16, {slot.offset}));
    TRY(storeValues(archive, slot.presenceBit, key.direction, key.condition, key.field, key.isFirstOfPair));
    return archive.endRecord();
}
