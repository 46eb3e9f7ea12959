#include "print/saveddata/SRRowPacker.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDValueTypes.h"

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
bool take(std::span<const std::byte>& row, T& value)
{
    if (row.size() < sizeof value)
        return false;
    std::memcpy(&value, row.data(), sizeof value);
    row = row.subspan(sizeof value);
    return true;
}

// The common sizes are copied without a call.
void copyFixed(std::byte* to, const std::byte* from, std::uint32_t size)
{
    if (size == sizeof(double))
        std::memcpy(to, from, sizeof(double));
    else if (size == sizeof(std::int32_t))
        std::memcpy(to, from, sizeof(std::int32_t));
    else
        std::memcpy(to, from, size);
}

void putText(std::byte*& out, std::span<const std::byte> bytes)
{
    std::u16string_view text(reinterpret_cast<const char16_t*>(bytes.data()), bytes.size() / sizeof(char16_t));
    std::size_t length = std::min(text.find(u'\0'), text.empty() ? 0 : text.size() - 1) * sizeof(char16_t);
    put(out, static_cast<TextLength>(length + sizeof(char16_t)));
    std::memcpy(out, bytes.data(), length);
    out += length;
    put(out, u'\0');
}

bool isText(std::span<const std::byte> bytes)
{
    return !bytes.empty() && bytes.size() % sizeof(char16_t) == 0 && readValue<char16_t>(bytes.last(2)) == u'\0';
}

} // namespace

// --- Columns

void SRRowPacker::setColumns(std::vector<SRFieldDescriptor> columns)
{
    m_columns = std::move(columns);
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

void SRRowPacker::bind(const DSRecordLayout& layout)
{
    if (m_boundLayout == layout.getSerialNumber())
        return;
    m_bindings.clear();
    for (const SRFieldDescriptor& column : m_columns) {
        const DSFieldPlace* place = column.findPlace(layout);
        bool fits = place && place->part == m_part && place->type == column.valueType;
        m_bindings.push_back({fits ? place : nullptr, getFixedValueSize(column.valueType)});
    }
    m_boundLayout = layout.getSerialNumber();
}

// --- Rows

KTResult<std::span<const std::byte>> SRRowPacker::pack(SRRecord& record, const LongValueWriter& writeLongValue)
{
    bind(record.getLayout());
    m_row.resize(getPresenceLength() + m_columns.size() * (sizeof(TextLength) + DSFieldPlace::maxSlotSize));
    std::fill_n(m_row.begin(), getPresenceLength(), std::byte {});
    std::byte* out = m_row.data() + getPresenceLength();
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
        std::span<const std::byte> bytes = holder ? TRY(holder->load()) : std::span(part + place->offset, place->size);
        if (isTextType(place->type) && bytes.size() <= DSFieldPlace::maxSlotSize) {
            putText(out, bytes);
        } else {
            SRLongValueReference reference = TRY(writeLongValue(column, bytes));
            put(out, longValueMark);
            put(out, reference.offset);
            put(out, reference.length);
        }
    }
    return std::span<const std::byte>(m_row.data(), out);
}

KTCode SRRowPacker::unpack(
    std::span<const std::byte> row, SRRecord& record, SRLongValueStore& store, std::uint32_t batch)
{
    auto damaged = [] { return KTRStoreError(codes::invalidTaggedRecord); };
    bind(record.getLayout());
    if (row.size() < getPresenceLength())
        return damaged();
    const std::byte* presence = row.data();
    row = row.subspan(getPresenceLength());
    std::byte* part = record.getPart(m_part).data();
    for (std::size_t column = 0; column < m_bindings.size(); ++column) {
        if (!isBitSet(presence, column))
            continue;
        auto [place, fixedSize] = m_bindings[column];
        auto length = static_cast<TextLength>(fixedSize);
        if (fixedSize == 0 && !take(row, length))
            return damaged();
        if (length == longValueMark) {
            SRLongValueReference reference {.batch = batch};
            if (!take(row, reference.offset) || !take(row, reference.length))
                return damaged();
            if (place)
                record.setLongValue(*place).setSource(store, reference);
            continue;
        }
        if (length > row.size() || (fixedSize == 0 && !isText(row.first(length))))
            return damaged();
        if (place && length <= place->size) {
            copyFixed(part + place->offset, row.data(), length);
            setBit(part, place->number);
        } else if (place) {
            record.setBytes(*place, row.first(length));
        }
        row = row.subspan(length);
    }
    return success;
}
