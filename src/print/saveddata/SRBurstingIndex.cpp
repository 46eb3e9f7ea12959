/*
 * Builds, stores and reads indexes that tell which rows have a given value of a field. Building
 * sorts the rows by key and writes, for each value, one entry per batch into the entry stream,
 * then the value with the offsets of its entries into the value stream. testRows goes through the
 * values and marks the rows of those that pass the test. The indexes of one part share both
 * streams, which are either freshly built or expanded from the report file at the first test. The
 * set holds one such side for each part and replaces or drops it as a whole when its fields or the
 * letter case change.
 */
#include "print/saveddata/SRBurstingIndex.h"

#include "ktlib/base/KTError.h"
#include "print/records/SRRecordType.h"
#include "print/saveddata/SRKeySorter.h"
#include "print/saveddata/SRSavedRecords.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

namespace {

constexpr std::uint16_t recordVersion = 0x0701;
constexpr std::uint16_t streamVersion = 0x0800;
// The first index is the part, in the order by which m_sides is indexed too; the second is 0 for
// entries and 1 for values.
constexpr const char16_t* streamNames[2][2] = {
    {u"DBBatchIndexStream", u"DBBurstValueStream"},
    {u"FormulaBatchIndexStream", u"FormulaBurstValueStream"},
};

// Starts each entry, written and read as raw bytes, so its layout is the stored format. A Run
// follows if isRun isn't zero, otherwise a Bitmap. The batch number has only 16 bits, so update
// makes no index when there are too many batches.
struct EntryHeader {
    std::uint16_t batch;
    std::uint16_t isRun;
};
// Both ends belong to the run and count from the start of the batch.
struct Run {
    std::uint16_t first;
    std::uint16_t last;
};
using Bitmap = std::array<std::byte, SRBatchDivision::recordsPerBatch / 8>;

template <typename T>
KTCode append(SRTempStream& stream, const T& value)
{
    return stream.write(&value, sizeof value);
}

// Moves the position past the value, so successive calls read successive values. It stays where it
// was if the bytes can't be read.
template <typename T>
KTResult<T> take(SRTempStream& stream, std::uint64_t& position)
{
    auto value = readValue<T>(TRY(stream.view(position, sizeof(T))));
    position += sizeof value;
    return value;
}

// A null is indexed as such, whatever the report's options make of it.
KTResult<const void*> readIndexedValue(SRSavedRecords& records, SRRow row, const DSFieldPlace& place, SRRecord& record)
{
    using Parts = SRSavedRecords::Parts;
    // For a database field the formula part isn't read. The record keeps the row's data
    // afterwards, and build makes the key from it.
    TRY(records.readRecord(row, record, place.part == SRPart::database ? Parts::database : Parts::both));
    const bool isPresent = isBitSet(record.getPart(place.part).data(), place.number);
    return isPresent ? record.getValue(place) : static_cast<const void*>(nullptr);
}

} // namespace

KTCode SRBurstingStreams::Stream::expand()
{
    // Content that is already there is kept, so a stored stream is expanded once and a freshly
    // built one is left alone.
    return stored && content.getLength() == 0 ? stored->expand({.length = stored->getInfo().length}, content) : success;
}

// --- Building an index

KTResult<bool> SRBurstingIndex::build(const DSFieldPlace& place, SRSavedRecords& records, SRRecord& record,
    KTCase letterCase, std::shared_ptr<SRTempStorage> storage)
{
    DSFieldLayout keys {letterCase};
    keys.addSortField(*place.field, vxAscendingOrder);
    m_column = keys.descriptors.front();
    DSSortKeyMaker keyMaker(keys);
    SRKeySorter sorter(std::move(storage));
    std::string key;
    std::u16string text;
    for (SRRow row; row.index < records.getRecordCount(); ++row.index) {
        const void* value = TRY(readIndexedValue(records, row, place, record));
        // Trailing spaces are removed in the record before the key is made, so "ab" and "ab "
        // share a key. For a text of spaces only, the search gives npos, npos + 1 is 0, and the
        // whole text is erased. The copy is needed because the value may lie in the record that
        // setValue changes.
        if (value && isTextType(place.type) && textOfValue(value).ends_with(u' ')) {
            text = textOfValue(value);
            record.setValue(place, text.erase(text.find_last_not_of(u' ') + 1).c_str());
        }
        // The first byte is 0 for a null and 1 otherwise, so a null can't share a key with a
        // present value, not even an empty text.
        key.assign(1, value != nullptr);
        if (value)
            TRY(keyMaker.append(key, record));
        TRY(sorter.add(key, row));
    }

    std::vector<SRRow> rows; // of the value with that key
    auto writeRows = [&] {
        // The record holds some other row by now, so the value is read again from the first row
        // that has it.
        return rows.empty() ? success : writeValue(TRY(readIndexedValue(records, rows.front(), place, record)), rows);
    };
    TRY(sorter.finish([&](std::string_view keyOfRow, SRRow row) {
        // At first the key is still that of the last row added above. This does no harm, as no
        // rows are gathered yet: if the first sorted key differs, writeRows has nothing to write.
        if (keyOfRow != key) {
            TRY(writeRows());
            rows.clear();
            key = keyOfRow;
        }
        rows.push_back(row);
        return success;
    }));
    // No change of key follows the last value, so its rows are written here. Without any rows this
    // does nothing.
    TRY(writeRows());
    // Offsets are kept in 32 bits. A longer stream gives false, and update then discards
    // everything it has built for the part.
    return std::max(m_streams->entries.content.getLength(), m_streams->values.content.getLength()) <= UINT32_MAX;
}

// Splits the rows by batch and writes an entry for each batch. The rows must be in ascending
// order, as the end of a batch is found by binary search. If batches start at 0, 1000 and 2000,
// rows 5, 7 and 1200 give two entries: one for batch 0 with two rows and one for batch 1 with
// index 200.
KTCode SRBurstingIndex::writeValue(const void* value, std::span<const SRRow> rows)
{
    std::vector<std::uint32_t> entries;
    while (!rows.empty()) {
        const std::uint32_t batch = m_division->locate(rows.front()).batch;
        auto end = std::ranges::lower_bound(rows, m_division->getStart(batch + 1), {}, &SRRow::index);
        entries.push_back(static_cast<std::uint32_t>(m_streams->entries.content.getLength()));
        TRY(writeEntry(batch, {rows.begin(), end}));
        rows = {end, rows.end()};
    }

    SRTempStream& stream = m_streams->values.content;
    auto length = static_cast<std::uint32_t>(getValueLength(m_column.valueType, value));
    m_hasNull |= !value;
    // The offset is noted before anything is appended. From there testRows expects the length, the
    // value, a 16-bit number of entries and their 32-bit offsets, in this order.
    m_valueOffsets.push_back(static_cast<std::uint32_t>(stream.getLength()));
    TRY(append(stream, length));
    TRY(stream.write(value, length));
    TRY(append(stream, static_cast<std::uint16_t>(entries.size())));
    return stream.append(std::as_bytes(std::span(entries)));
}

KTCode SRBurstingIndex::writeEntry(std::uint32_t batch, std::span<const SRRow> rows)
{
    SRTempStream& stream = m_streams->entries.content;
    auto getIndex = [&](SRRow row) { return static_cast<std::uint16_t>(row.index - m_division->getStart(batch)); };
    // Ascending rows without duplicates have no gap if their span equals their number. Rows 4, 5,
    // 6 span 3 and are a run; rows 4 and 6 also span 3 but are only two, so they need a bitmap. A
    // single row is a run that ends where it starts.
    const bool isRun = rows.back().index - rows.front().index + 1 == rows.size();
    TRY(append(stream, EntryHeader {static_cast<std::uint16_t>(batch), isRun}));
    if (isRun)
        return append(stream, Run {getIndex(rows.front()), getIndex(rows.back())});
    // The bitmap has one bit for each place in a full batch, so its size doesn't depend on the
    // number of rows.
    Bitmap bits {};
    for (const SRRow row : rows)
        setBit(bits.data(), getIndex(row));
    return append(stream, bits);
}

// --- Reading an index

KTResult<std::vector<bool>> SRBurstingIndex::testRows(const std::function<bool(std::span<const std::byte>)>& test)
{
    // Entries and values are both needed below, and for a loaded index they may still be only in
    // the report file.
    TRY(m_streams->entries.expand());
    TRY(m_streams->values.expand());
    SRTempStream& stream = m_streams->values.content;
    const std::uint32_t fixedSize = getFixedValueSize(m_column.valueType);
    std::vector<bool> rows(m_division->getRowCount());
    RDValueBytes value; // a copy is aligned
    for (std::uint64_t position : m_valueOffsets) {
        auto length = TRY(take<std::uint32_t>(stream, position));
        // A value of fixed size must have that size, or the test could read beyond its bytes.
        // Texts have no fixed size, and a length of 0 is let through for any type.
        if (length > 0 && fixedSize > 0 && length != fixedSize)
            return refuseDamagedData();
        const std::span<const std::byte> bytes = TRY(stream.view(position, length));
        value.assign(bytes.begin(), bytes.end());
        position += length;
        // The entries can be left unread, because the next value is found by its own offset and
        // not by reading on.
        if (!test(value))
            continue;
        for (auto count = TRY(take<std::uint16_t>(stream, position)); count > 0; --count)
            TRY(markRowsOfEntry(TRY(take<std::uint32_t>(stream, position)), rows));
    }
    return rows;
}

// Adds the rows of one entry to those already marked; it clears none, so the results of several
// values are joined.
KTCode SRBurstingIndex::markRowsOfEntry(std::uint32_t offset, std::vector<bool>& rows)
{
    SRTempStream& stream = m_streams->entries.content;
    std::uint64_t position = offset;
    auto [batch, isRun] = TRY(take<EntryHeader>(stream, position));
    if (isRun) {
        const Run run = TRY(take<Run>(stream, position));
        // The index is wider than the 16 bits of run.last, so the loop ends even if that is 65535.
        for (std::uint32_t index = run.first; index <= run.last; ++index)
            rows[TRY(m_division->findRow({batch, index})).index] = true;
        return success;
    }
    Bitmap bits = TRY(take<Bitmap>(stream, position));
    for (std::uint32_t index = 0; index < SRBatchDivision::recordsPerBatch; ++index) {
        if (isBitSet(bits.data(), index))
            rows[TRY(m_division->findRow({batch, index})).index] = true;
    }
    return success;
}

// Writes only the description and the value offsets. The offsets refer to the streams shared by
// the side, which the set stores separately.
KTCode SRBurstingIndex::store(KTRecordArchive& archive) const
{
    constexpr bool hasValues = true;
    TRY(storeRecordOf(archive, SRRecordType::burstingIndex, recordVersion, 1, m_column.field, m_column.condition,
        m_hasNull, hasValues));
    TRY(archive.startRecord(SRRecordType::burstingValues, recordVersion, 4));
    TRY(storeValue<std::uint32_t>(archive, m_valueOffsets));
    TRY(archive.endRecord());
    return storeRecordOf(archive, SRRecordType::endOfBurstingIndex, recordVersion, 0);
}

// Reads the records in the order in which store writes them. A false result means that the index
// can't be used: it has no values, its field is missing, or the type is neither a string nor of
// fixed size. That is decided only after the end record, so the archive stands at the next index
// either way.
KTResult<bool> SRBurstingIndex::load(KTRecordArchive& archive, SRPart part)
{
    bool hasValues = false;
    TRY(openRecord(archive, SRRecordType::burstingIndex));
    TRY(loadValues(archive, m_column.field, m_column.condition, m_hasNull, hasValues));
    TRY(archive.skipRestOfRecord());
    if (hasValues) {
        TRY(openRecord(archive, SRRecordType::burstingValues));
        TRY(loadValue<std::uint32_t>(archive, m_valueOffsets));
        TRY(archive.skipRestOfRecord());
    }
    TRY(skipRecord(archive, SRRecordType::endOfBurstingIndex));
    // The part and the value type aren't in the record: the caller knows the part, and the field
    // gives its present type.
    m_column.part = part;
    m_column.valueType = m_column.field ? m_column.field->getValueType() : RDValueType::none;
    return !m_valueOffsets.empty()
        && (m_column.valueType == RDValueType::string || getFixedValueSize(m_column.valueType) > 0);
}

// --- The set

SRBurstingIndexSet::SRBurstingIndexSet(std::shared_ptr<SRTempStorage> storage, const SRBatchDivision& division)
    : m_storage(std::move(storage))
    , m_division(division)
{
}

// Creates two empty streams that the indexes of the side share, each index keeping its own offsets
// into them.
SRBurstingIndexSet::Side SRBurstingIndexSet::createSide() const
{
    return {std::shared_ptr<SRBurstingStreams>(
                new SRBurstingStreams {{SRTempStream(m_storage)}, {SRTempStream(m_storage)}}),
        {}};
}

SRBurstingIndex* SRBurstingIndexSet::find(const RDFieldDefinition& field)
{
    for (const Side& side : m_sides) {
        for (const auto& index : side.indexes) {
            // The type is compared as well, so an index made while the field had another type
            // isn't found.
            if (index->getColumn().field.get() == &field && index->getColumn().valueType == field.getValueType())
                return index.get();
        }
    }
    return nullptr;
}

KTCode SRBurstingIndexSet::update(
    SRPart part, std::span<const DSFieldPlace* const> places, SRSavedRecords& records, SRRecord& record)
{
    Side& present = m_sides[static_cast<std::size_t>(part)];
    // Nothing is rebuilt if the number of indexes is right and each field is found with its
    // present type.
    if (places.size() == present.indexes.size()
        && std::ranges::all_of(places, [&](const DSFieldPlace* place) { return find(*place->field); }))
        return success;
    release(part);
    if (m_division.getRowCount() == 0 || m_division.getBatchCount() > SRBatchDivision::mostNamedBatches)
        return success;

    // The new side is put in place only when each of its indexes is complete. If one grows too
    // large, the part is left without indexes, and that still counts as success.
    Side side = createSide();
    for (const DSFieldPlace* place : places) {
        SRBurstingIndex& index =
            *side.indexes.emplace_back(std::make_unique<SRBurstingIndex>(side.streams, m_division));
        if (!TRY(index.build(*place, records, record, m_letterCase.value_or(KTCase::exact), m_storage)))
            return success;
    }
    present = std::move(side);
    return success;
}

void SRBurstingIndexSet::release(SRPart part) { m_sides[static_cast<std::size_t>(part)] = {}; }

void SRBurstingIndexSet::releaseFieldsMissingFrom(const DSRecordLayout& layout)
{
    // Only the indexes go. The streams keep their bytes, because the offsets of the remaining
    // indexes point into them.
    for (Side& side : m_sides)
        std::erase_if(side.indexes, [&](const auto& index) { return !index->getColumn().findPlace(layout); });
}

void SRBurstingIndexSet::setLetterCase(KTCase letterCase)
{
    // The first call finds no earlier letter case and keeps the indexes, for example loaded ones.
    // A later change drops both sides, as the keys were made with the old letter case.
    if (m_letterCase.value_or(letterCase) != letterCase)
        m_sides = {};
    m_letterCase = letterCase;
}

static KTResult<SRStreamInfo> storeStream(
    DSReportStreamPool& pool, SRBurstingStreams::Stream& stream, const KTString& name)
{
    // A stream that came from a report file is copied from there, so it needn't be expanded and
    // compressed again.
    if (stream.stored)
        return pool.copyRange(stream.stored);
    return pool.writeRange(name, streamVersion, [&](SRStreamCompressor& compressor) {
        return compressor.compress(stream.content, 0, stream.content.getLength()).code();
    });
}

KTCode SRBurstingIndexSet::store(KTRecordArchive& archive, DSReportStreamPool& pool)
{
    TRY(archive.startRecord(SRRecordType::burstingIndexSet, recordVersion, 1));
    TRY(storeNumbers(archive, SRWidth::bits16, {m_sides[0].indexes.size(), m_sides[1].indexes.size()}));
    TRY(archive.endRecord());
    for (std::size_t part = 0; part < m_sides.size(); ++part) {
        // A side without indexes is stored with stream number 0. Its infos are still written,
        // because load reads four of them in any case.
        SRStreamInfo entries {0, streamNames[part][0], streamVersion};
        SRStreamInfo values {0, streamNames[part][1], streamVersion};
        if (const Side& side = m_sides[part]; !side.indexes.empty()) {
            entries = TRY(storeStream(pool, side.streams->entries, entries.name));
            values = TRY(storeStream(pool, side.streams->values, values.name));
        }
        TRY(storeValues(archive, entries, values));
    }
    for (const Side& side : m_sides) {
        for (const auto& index : side.indexes)
            TRY(index->store(archive));
    }
    return storeRecordOf(archive, SRRecordType::endOfBurstingIndexSet, recordVersion, 0);
}

KTCode SRBurstingIndexSet::load(KTRecordArchive& archive, DSReportStreamPool& pool)
{
    std::uint16_t counts[2] {};
    SRStreamInfo infos[2][2];
    TRY(openRecord(
        archive, SRRecordType::burstingIndexSet, KTRecordArchive::anyVersion, SRRecordType::endOfSavedRecords));
    TRY(loadValues(archive, counts[0], counts[1]));
    TRY(archive.skipRestOfRecord());
    TRY(loadValues(archive, infos[0][0], infos[0][1], infos[1][0], infos[1][1]));

    for (std::size_t part = 0; part < m_sides.size(); ++part) {
        Side side = counts[part] > 0 ? createSide() : Side {};
        // Each index is read even if it turns out to be unusable, since the records of the next
        // one follow it.
        for (std::uint16_t i = 0; i < counts[part]; ++i) {
            auto index = std::make_unique<SRBurstingIndex>(side.streams, m_division);
            if (TRY(index->load(archive, static_cast<SRPart>(part))))
                side.indexes.push_back(std::move(index));
        }
        const auto& [entries, values] = infos[part];
        // The records of this part have been read by now, so skipping it leaves the archive in the
        // right place for the next part.
        if (side.indexes.empty() || std::max(entries.version, values.version) > streamVersion)
            continue;
        auto storedEntries = pool.openRange(entries);
        auto storedValues = pool.openRange(values);
        // Streams that can't be opened cost only the indexes of this part: the error is dropped
        // and loading goes on.
        if (storedEntries.failed() || storedValues.failed()) {
            KTRIgnoreError();
            continue;
        }
        // Only the ranges are kept here; testRows expands them when they are first needed.
        side.streams->entries.stored = storedEntries.take();
        side.streams->values.stored = storedValues.take();
        m_sides[part] = std::move(side);
    }
    return skipRecord(archive, SRRecordType::endOfBurstingIndexSet);
}
