/*
 * Turns one part of a record, or a list of cells, into a row without gaps and back. The list of
 * columns decides the order of values in a row and is shared by pointer; beside it are bindings
 * that say where each column lies in the layout last used. Packing or unpacking a record renews
 * the bindings first when the layout has another serial number. Both directions walk the columns
 * in the same order with one moving pointer, and a row doesn't describe itself, so it must be
 * unpacked with the column types it was packed with.
 */
#include "print/saveddata/SRRowPacker.h"

#include "reportdef/fieldmgr/values/RDValueTypes.h"

namespace {

using TextLength = std::uint16_t;
// The lengths that come from getTextInSlot are even, as is the terminator added to them, so they
// can't be mistaken for this odd value.
constexpr TextLength longValueMark = 0xFFFF;

template <typename T>
void put(std::byte*& out, T value)
{
    // Values in a row follow each other without padding and may begin at any address, so they are
    // copied bytewise rather than accessed through a typed pointer.
    std::memcpy(out, &value, sizeof value);
    out += sizeof value;
}

template <typename T>
T take(const std::byte*& row)
{
    T value;
    std::memcpy(&value, row, sizeof value);
    row += sizeof value;
    return value;
}

// The common sizes are copied without a call.
void copyFixed(std::byte* to, const std::byte* from, std::size_t size)
{
    if (size == sizeof(double))
        std::memcpy(to, from, sizeof(double));
    else if (size == sizeof(std::int32_t))
        std::memcpy(to, from, sizeof(std::int32_t));
    else
        std::memcpy(to, from, size);
}

void putText(std::byte*& out, std::span<const std::byte> text)
{
    // The length includes the terminator: two characters give 4 + 2 = 6. An empty text has length
    // 2 and so differs from a null, which takes no bytes.
    put(out, static_cast<TextLength>(text.size() + sizeof(char16_t)));
    std::memcpy(out, text.data(), text.size());
    out += text.size();
    put(out, u'\0');
}

void putReference(std::byte*& out, const SRLongValueReference& reference)
{
    put(out, longValueMark);
    put(out, reference);
}

} // namespace

std::span<const std::byte> getTextInSlot(std::span<const std::byte> slot)
{
    const std::byte* next = slot.data();
    std::size_t length = 0;
    // The last place is left out without being looked at: a slot of 8 bytes without a 0 yields 6.
    // This leaves room for the terminator that putText adds, so a text doesn't outgrow its slot.
    while (length + 2 * sizeof(char16_t) <= slot.size() && take<char16_t>(next) != u'\0')
        length += sizeof(char16_t);
    return slot.first(length);
}

// --- Columns

SRRowPacker::SRRowPacker(SRPart part)
    : m_part(part)
{
    // m_columns is dereferenced without a check, so a packer without columns has an empty list
    // instead of null.
    static const auto none = std::make_shared<const Columns>();
    m_columns = none;
}

void SRRowPacker::setColumns(Columns columns) { setColumns(std::make_shared<const Columns>(std::move(columns))); }

void SRRowPacker::setColumns(std::shared_ptr<const Columns> columns)
{
    m_columns = std::move(columns);
    m_bindings.clear();
    m_bindings.reserve(m_columns->size());
    for (const SRFieldDescriptor& column : *m_columns)
        m_bindings.push_back({nullptr, getFixedValueSize(column.valueType)});
    // The new bindings have no places yet. With 0 here the next bind looks them up, even for the
    // layout that was bound before.
    m_boundLayout = 0;
}

// A report may have a subreport for each record, and all these have the same layout.
void SRRowPacker::takeColumnsFrom(const DSRecordLayout& layout)
{
    struct Latest {
        std::uint64_t layout = 0; // serial number
        std::weak_ptr<const Columns> columns;
    };
    // There is one entry for each part, so that database and formula packers made in turn don't
    // displace each other's columns. The weak pointer lets the columns go with the last packer
    // that uses them.
    static thread_local std::array<Latest, 2> latestOfParts;
    Latest& latest = latestOfParts[static_cast<std::size_t>(m_part)];
    if (latest.layout == layout.getSerialNumber()) {
        if (std::shared_ptr<const Columns> columns = latest.columns.lock())
            return setColumns(std::move(columns));
    }

    Columns columns;
    columns.reserve(layout.getPlaces(m_part).size());
    for (const DSFieldPlace& place : layout.getPlaces(m_part))
        columns.push_back(
            {.field = place.field, .originalOrderLevel = place.level, .valueType = place.type, .part = m_part});
    setColumns(std::move(columns));
    latest = {layout.getSerialNumber(), m_columns};
}

void SRRowPacker::releaseColumnsMissingFrom(const DSRecordLayout& layout)
{
    auto isMissing = [&](const SRFieldDescriptor& column) { return column.field && !column.findPlace(layout); };
    if (std::ranges::none_of(*m_columns, isMissing))
        return;
    // The list may be shared with other packers, so a copy is changed. The columns keep their
    // positions and types, without which the rows already packed couldn't be walked.
    auto columns = std::make_shared<Columns>(*m_columns);
    for (SRFieldDescriptor& column : *columns) {
        if (isMissing(column))
            column.field = nullptr;
    }
    m_columns = std::move(columns);
}

std::optional<std::size_t> SRRowPacker::findColumn(
    const RDFieldDefinition* field, std::uint16_t originalOrderLevel, RDValueType type) const
{
    auto found = std::ranges::find_if(*m_columns, [&](const SRFieldDescriptor& column) {
        return column.field.get() == field && column.originalOrderLevel == originalOrderLevel
            && column.valueType == type;
    });
    return found == m_columns->end() ? std::nullopt : std::optional<std::size_t>(found - m_columns->begin());
}

void SRRowPacker::bind(const DSRecordLayout& layout)
{
    if (m_boundLayout == layout.getSerialNumber())
        return;
    for (std::size_t i = 0; i < m_bindings.size(); ++i) {
        const SRFieldDescriptor& column = (*m_columns)[i];
        const DSFieldPlace* place = column.findPlace(layout);
        // A place of another type or part counts as missing: pack then leaves the column null, and
        // unpack passes over its value instead of copying bytes of the wrong type.
        m_bindings[i].place = place && place->part == m_part && place->type == column.valueType ? place : nullptr;
    }
    m_boundLayout = layout.getSerialNumber();
}

// --- Rows

// Returns a row without values, as long as one can be. Each is copied before the next one begins.
std::byte* SRRowPacker::beginRow() const
{
    static thread_local std::vector<std::byte> ofThread;
    std::vector<std::byte>& row = ofThread; // Each access to the former is a call.
    const std::size_t length = getPresenceLength() + m_bindings.size() * (sizeof(TextLength) + largestSlotSize);
    if (row.size() < length)
        row.resize(length);
    // The buffer still has the previous row. Clearing the presence bits is enough, since values
    // without a bit aren't read.
    std::fill_n(row.begin(), getPresenceLength(), std::byte {});
    return row.data();
}

KTResult<std::span<const std::byte>> SRRowPacker::pack(SRRecord& record, const LongValueWriter& writeLongValue)
{
    bind(record.getLayout());
    std::byte* const row = beginRow();
    std::byte* out = row + getPresenceLength();
    const std::byte* part = record.getPart(m_part).data();
    for (std::size_t column = 0; column < m_bindings.size(); ++column) {
        auto [place, fixedSize] = m_bindings[column];
        // A null leaves its bit clear and takes no space in the row.
        if (!place || !isBitSet(part, place->number))
            continue;
        setBit(row, column);
        if (fixedSize > 0) {
            copyFixed(out, part + place->offset, fixedSize);
            out += fixedSize;
            continue;
        }
        SRMemoValue* holder = record.findLongValue(*place);
        const std::span<const std::byte> bytes =
            holder ? TRY(holder->load()) : std::span(part + place->offset, place->size);
        // The size decides, not the kind of place: a short text is put into the row even if it
        // came from a long value holder. Pictures go to the writer whatever their size.
        if (isTextType(place->type) && bytes.size() <= largestSlotSize)
            putText(out, getTextInSlot(bytes));
        else
            putReference(out, TRY(writeLongValue(column, bytes)));
    }
    return std::span<const std::byte>(row, out);
}

std::span<const std::byte> SRRowPacker::pack(std::span<const SRCell> cells)
{
    std::byte* const row = beginRow();
    std::byte* out = row + getPresenceLength();
    for (std::size_t column = 0; column < cells.size(); ++column) {
        const SRCell& cell = cells[column];
        if (!cell.isPresent())
            continue;
        setBit(row, column);
        if (cell.longValue) {
            putReference(out, *cell.longValue);
        } else if (m_bindings[column].fixedSize == 0) {
            putText(out, cell.bytes);
        } else {
            // The cell must have exactly the fixed size of its column, since unpack advances by
            // that size and would otherwise misread all later values.
            copyFixed(out, cell.bytes.data(), cell.bytes.size());
            out += cell.bytes.size();
        }
    }
    return {row, out};
}

void SRRowPacker::unpack(const std::byte* presence, SRRecord& record, SRLongValueStore& store)
{
    bind(record.getLayout());
    const std::byte* row = presence + getPresenceLength();
    std::byte* part = record.getPart(m_part).data();
    for (std::size_t column = 0; column < m_bindings.size(); ++column) {
        if (!isBitSet(presence, column))
            continue;
        auto [place, fixedSize] = m_bindings[column];
        const std::uint32_t length = fixedSize > 0 ? fixedSize : take<TextLength>(row);
        if (length == longValueMark) {
            auto reference = take<SRLongValueReference>(row);
            // The value itself isn't read here; the record gets the store and the reference. The
            // reference has been taken from the row even if there is no place, which keeps the
            // next column in step.
            if (place)
                record.setLongValue(*place).setSource(store, reference);
            continue;
        }
        // A text may have been saved from a larger slot than the present one. With length 42 and a
        // slot of 30 bytes it goes to setBytes, as a copy would overwrite the neighbouring fields.
        if (place && length <= place->size) {
            copyFixed(part + place->offset, row, length);
            setBit(part, place->number);
        } else if (place) {
            record.setBytes(*place, {row, length});
        }
        row += length;
    }
}

void SRRowPacker::unpack(const std::byte* presence, std::span<SRCell> cells) const
{
    const std::byte* row = presence + getPresenceLength();
    for (std::size_t column = 0; column < cells.size(); ++column) {
        SRCell& cell = cells[column] = {};
        if (!isBitSet(presence, column))
            continue;
        const std::uint32_t fixedSize = m_bindings[column].fixedSize;
        const std::uint32_t length = fixedSize > 0 ? fixedSize : take<TextLength>(row);
        if (length == longValueMark) {
            cell.longValue = take<SRLongValueReference>(row);
        } else {
            // The terminator is dropped: length 6 gives 4 bytes. An empty text gives no bytes but
            // a pointer that isn't null, so the cell still counts as present.
            cell.bytes = {row, fixedSize > 0 ? length : length - sizeof(char16_t)};
            row += length;
        }
    }
}
