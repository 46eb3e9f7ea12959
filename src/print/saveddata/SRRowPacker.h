#pragma once

#include "print/records/DSFieldLayout.h"
#include "print/records/SRRecord.h"

// One value of a packed row. It is null when it has neither bytes nor a reference.
struct SRCell {
    std::span<const std::byte> bytes; // a text's come without its terminating 0
    std::optional<SRLongValueReference> longValue;

    bool isPresent() const { return bytes.data() || longValue; }
};

// Converts one stored part of a record to a packed row and back. Packed rows exist only in memory and scratch files.
//
// A row begins with one presence bit for each column. The values that are present follow without gaps: those of a fixed
// size as they are, texts as their length in bytes (u16) and the bytes with the terminating 0. In place of a long text
// or a picture the row has the length 0xFFFF and an SRLongValueReference.
class SRRowPacker {
public:
    using LongValueWriter =
        std::function<KTResult<SRLongValueReference>(std::size_t column, std::span<const std::byte>)>;

    using Columns = std::vector<SRFieldDescriptor>;

    explicit SRRowPacker(SRPart);

    const Columns& getColumns() const { return *m_columns; }
    const std::shared_ptr<const Columns>& shareColumns() const { return m_columns; }
    void setColumns(Columns);
    void setColumns(std::shared_ptr<const Columns>);
    void takeColumnsFrom(const DSRecordLayout&); // shares them with other packers that do
    void releaseColumnsMissingFrom(const DSRecordLayout&);
    std::optional<std::size_t> findColumn(
        const RDFieldDefinition*, std::uint16_t originalOrderLevel, RDValueType) const;

    // A row is valid until any packer of this thread packs the next one.
    KTResult<std::span<const std::byte>> pack(SRRecord&, const LongValueWriter&);
    std::span<const std::byte> pack(std::span<const SRCell>); // one for each column
    void unpack(const std::byte* row, SRRecord&, SRLongValueStore&); // the record's part must be clear
    void unpack(const std::byte* row, std::span<SRCell>) const; // the cells point into the row

private:
    struct Binding {
        const DSFieldPlace* place; // null when the layout lacks the column
        std::uint32_t fixedSize; // 0 for texts and pictures
    };

    void bind(const DSRecordLayout&);
    std::byte* beginRow() const;
    std::size_t getPresenceLength() const { return (m_bindings.size() + 7) / 8; }

    SRPart m_part;
    std::shared_ptr<const Columns> m_columns;
    std::uint64_t m_boundLayout = 0; // serial number
    std::vector<Binding> m_bindings; // by column
};

// Returns the bytes of a text before its terminating 0, or before the last place of its slot if it has none.
std::span<const std::byte> getTextInSlot(std::span<const std::byte> slot);
