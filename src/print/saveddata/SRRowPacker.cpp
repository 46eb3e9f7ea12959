#include "print/saveddata/SRRowPacker.h"

#include "reportdef/fieldmgr/values/RDValueTypes.h"

namespace {

using TextLength = std::uint16_t;
constexpr TextLength longValueMark = 0xFFFF;

template <typename T>
void put(std::byte*& out, T value)
{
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
    while (length + 2 * sizeof(char16_t) <= slot.size() && take<char16_t>(next) != u'\0')
        length += sizeof(char16_t);
    return slot.first(length);
}

// --- Columns

void SRRowPacker::setColumns(std::vector<SRFieldDescriptor> columns)
{
    m_columns = std::move(columns);
    m_bindings.clear();
    for (const SRFieldDescriptor& column : m_columns)
        m_bindings.push_back({nullptr, getFixedValueSize(column.valueType)});
    m_boundLayout = 0;
}

void SRRowPacker::takeColumnsFrom(const DSRecordLayout& layout)
{
    std::vector<SRFieldDescriptor> columns;
    columns.reserve(layout.getPlaces(m_part).size());
    for (const DSFieldPlace& place : layout.getPlaces(m_part))
        columns.push_back(
            {.field = place.field, .originalOrderLevel = place.level, .valueType = place.type, .part = m_part});
    setColumns(std::move(columns));
}

void SRRowPacker::releaseColumnsMissingFrom(const DSRecordLayout& layout)
{
    for (SRFieldDescriptor& column : m_columns) {
        if (!column.findPlace(layout))
            column.field = nullptr;
    }
}

std::optional<std::size_t> SRRowPacker::findColumn(
    const RDFieldDefinition* field, std::uint16_t originalOrderLevel, RDValueType type) const
{
    auto found = std::ranges::find_if(m_columns, [&](const SRFieldDescriptor& column) {
        return column.field.get() == field && column.originalOrderLevel == originalOrderLevel
            && column.valueType == type;
    });
    return found == m_columns.end() ? std::nullopt : std::optional<std::size_t>(found - m_columns.begin());
}

void SRRowPacker::bind(const DSRecordLayout& layout)
{
    if (m_boundLayout == layout.getSerialNumber())
        return;
    for (std::size_t i = 0; i < m_columns.size(); ++i) {
        const DSFieldPlace* place = m_columns[i].findPlace(layout);
        m_bindings[i].place = place && place->part == m_part && place->type == m_columns[i].valueType ? place : nullptr;
    }
    m_boundLayout = layout.getSerialNumber();
}

// --- Rows

// Returns where the first value goes.
std::byte* SRRowPacker::beginRow()
{
    m_row.resize(getPresenceLength() + m_columns.size() * (sizeof(TextLength) + largestSlotSize));
    std::fill_n(m_row.begin(), getPresenceLength(), std::byte {});
    return m_row.data() + getPresenceLength();
}

KTResult<std::span<const std::byte>> SRRowPacker::pack(SRRecord& record, const LongValueWriter& writeLongValue)
{
    bind(record.getLayout());
    std::byte* out = beginRow();
    const std::byte* part = record.getPart(m_part).data();
    for (std::size_t column = 0; column < m_bindings.size(); ++column) {
        auto [place, fixedSize] = m_bindings[column];
        if (!place || !isBitSet(part, place->number))
            continue;
        setBit(m_row.data(), column);
        if (fixedSize > 0) {
            copyFixed(out, part + place->offset, fixedSize);
            out += fixedSize;
            continue;
        }
        SRMemoValue* holder = record.findLongValue(*place);
        const std::span<const std::byte> bytes =
            holder ? TRY(holder->load()) : std::span(part + place->offset, place->size);
        if (isTextType(place->type) && bytes.size() <= largestSlotSize)
            putText(out, getTextInSlot(bytes));
        else
            putReference(out, TRY(writeLongValue(column, bytes)));
    }
    return std::span<const std::byte>(m_row.data(), out);
}

std::span<const std::byte> SRRowPacker::pack(std::span<const SRCell> cells)
{
    std::byte* out = beginRow();
    for (std::size_t column = 0; column < cells.size(); ++column) {
        const SRCell& cell = cells[column];
        if (!cell.isPresent())
            continue;
        setBit(m_row.data(), column);
        if (cell.longValue) {
            putReference(out, *cell.longValue);
        } else if (m_bindings[column].fixedSize == 0) {
            putText(out, cell.bytes);
        } else {
            copyFixed(out, cell.bytes.data(), cell.bytes.size());
            out += cell.bytes.size();
        }
    }
    return {m_row.data(), out};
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
            if (place)
                record.setLongValue(*place).setSource(store, reference);
            continue;
        }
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
            cell.bytes = {row, fixedSize > 0 ? length : length - sizeof(char16_t)};
            row += length;
        }
    }
}
