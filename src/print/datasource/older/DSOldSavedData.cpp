// The saved data of reports from before version 5: a leading block with the constants, and then records of one size.
// Both begin with the database values; the formula values behind them are passed over.

#include "print/datasource/manager/DataSourceManager.h"
#include "print/datasource/older/DSOlderData.h"
#include "print/records/SRRecordType.h"
#include "print/saveddata/SRRowConverter.h"
#include "reportdef/containers/document/RDOldSavedData.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"

#include <set>

namespace {

// Where the values of an old report stand. headerSize ends up as the place of the first record,
// behind the constants, the constant formulas and the presence bits of these.
struct OldLayout {
    SRStoredPart constants;
    SRStoredPart rows;
    std::uint64_t headerSize = 0;
};

// The presence bits are in the order of the values. A part whose values begin at once has none.
void numberPresenceBits(SRStoredPart& part)
{
    // After sorting, the first column has the lowest offset, and the bytes before it hold the
    // bits. If it is at offset 1, the first eight columns get bits 0 to 7 and the others none.
    std::ranges::sort(part.columns, {}, [](const SRStoredPart::Column& column) { return column.slot.offset; });
    std::uint16_t bit = 0;
    for (SRStoredPart::Column& column : part.columns)
        column.slot.presenceBit = bit / 8u < part.columns.front().slot.offset ? bit++ : noPresenceBit;
}

OldLayout makeOldLayout(const RDOldSavedData& data)
{
    OldLayout layout {.headerSize = data.headerSize};
    std::set<const RDFieldDefinition*> seen;
    std::uint32_t constantFormulaCount = 0;
    for (const auto& [field, size, offset] : data.columns) {
        // Columns without a field or a size are left out, and of several columns for one field the
        // first counts.
        if (!field || size == 0 || !seen.insert(field).second)
            continue;
        const SRFieldSlot slot {field->getValueType(), offset, size};
        const bool isConstant = field->getEvaluationTime() == FLFieldTime::constant;
        // A constant memo goes with the rows. Formulas aren't kept, but the constant ones still
        // shift the place where the records begin.
        if (isA<RDDatabaseFieldDefinition>(*field)) {
            (isConstant && !slot.isMemo() ? layout.constants : layout.rows).columns.push_back({field, 0, slot});
        } else if (isConstant) {
            ++constantFormulaCount;
            layout.headerSize += size;
        }
    }
    // One bit for each constant formula, rounded up to whole bytes: 8 formulas take 1 byte, 9 take
    // 2.
    layout.headerSize += (constantFormulaCount + 7) / 8;
    numberPresenceBits(layout.constants);
    numberPresenceBits(layout.rows);
    return layout;
}

// An entry names a record by its thousand and its place in that.
KTResult<std::vector<std::uint32_t>> readOldOrder(const RDOldSavedData& data)
{
    std::vector<std::uint32_t> order;
    if (!data.order)
        return order;
    if (data.orderCount != data.recordCount)
        return refuseDamagedData();
    std::vector<bool> isListed(data.recordCount);
    TRY(data.order->seek(0));
    while (order.size() < data.orderCount) {
        std::array<std::uint16_t, 2> entry {};
        TRY(data.order->read(entry.data(), sizeof entry));
        const std::uint32_t number = order.emplace_back(entry[0] * SRBatchDivision::recordsPerBatch + entry[1]);
        // There are as many entries as records, so if each number is in range and new, the list
        // names each record exactly once.
        if (number >= data.recordCount || isListed[number])
            return refuseDamagedData();
        isListed[number] = true;
    }
    return order;
}

// The record has the position of the value, where its length comes first.
KTResult<RDValueBytes> readOldMemo(KTFileBase* memos, std::span<const std::byte> record, const SRFieldSlot& slot)
{
    constexpr std::size_t lengthSize = sizeof(std::uint32_t);
    // An absent memo is an empty value, even if the report has no memo file.
    if (!isPresentIn(record, slot))
        return RDValueBytes();
    if (!memos || slot.size < lengthSize)
        return refuseDamagedData();
    const auto position = readValue<std::uint32_t>(record.subspan(slot.offset));
    // With position 100, the length is in bytes 100 to 103 and the value starts at 104. The sum
    // has 64 bits, so it can't wrap around.
    return readBytesAt(*memos, position + std::uint64_t {lengthSize},
        readValue<std::uint32_t>(TRY(readBytesAt(*memos, position, lengthSize))));
}

// The caller ensures at least one record and a length no smaller than the header, so the
// subtraction doesn't wrap and the division isn't by zero.
KTCode convertOldRows(RDOldSavedData& data, const OldLayout& layout, SRBatchManager& rows)
{
    const std::uint64_t rowsSize = data.records->getLength() - layout.headerSize;
    // Records can be further apart than their size: 10 records in 1000 bytes are 100 apart, and
    // with a record size of 80 the last 20 bytes of each are passed over.
    const std::uint64_t distance = rowsSize / data.recordCount;
    if (data.recordSize == 0 || distance < data.recordSize || rowsSize % data.recordCount != 0)
        return refuseDamagedData();
    const std::vector<std::uint32_t> order = TRY(readOldOrder(data));
    std::vector<SRFieldSlot> slots;
    for (const SRStoredPart::Column& column : layout.rows.columns)
        slots.push_back(column.slot);

    SRRowConverter converter(rows, layout.rows, SRTextForm::narrow);
    const SRRowConverter::LongValueReader readMemo = std::bind_front(readOldMemo, data.memos.get());
    RDValueBytes record(data.recordSize);
    for (std::uint32_t i = 0; i < data.recordCount; ++i) {
        // With the order 2, 0, 1 the third stored record is added first. Without an order they are
        // taken as they stand.
        TRY(data.records->seek(layout.headerSize + (order.empty() ? i : order[i]) * distance));
        TRY(data.records->read(record.data(), record.size()));
        TRY(converter.add(record, slots, readMemo));
    }
    return success;
}

} // namespace

KTResult<DSOlderData> convertOldSavedData(RDOldSavedData& data, DataSourceManager& manager)
{
    const OldLayout layout = makeOldLayout(data);
    if (!data.records || data.records->getLength() < layout.headerSize)
        return refuseDamagedData();
    DSOlderData converted {
        .records = std::make_unique<SRSavedRecords>(manager.getTempStorage()), .date = data.date, .time = data.time};
    // Takes data.headerSize and not the larger layout.headerSize, which leaves out the formula
    // values.
    TRY(loadNarrowConstants(
        converted.constants, TRY(readBytesAt(*data.records, 0, data.headerSize)), layout.constants));
    if (data.recordCount > 0)
        TRY(convertOldRows(data, layout, converted.records->getDatabaseRows()));
    converted.records->finishReading();
    return converted;
}
