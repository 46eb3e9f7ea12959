#pragma once

#include "print/records/DSFieldLayout.h"
#include "print/records/SRRecord.h"

#include <functional>

// Converts one stored part of a record to a packed row and back.
//
// A row begins with one presence bit for each column. The values that are present follow without gaps: those of a fixed
// size as they are, texts as their length in bytes (u16) and the bytes with the terminating 0. In place of a long text
// or a picture the row has the length 0xFFFF, its offset among the batch's long values (u64) and its length (u32).
class SRRowPacker {
public:
    using LongValueWriter =
        std::function<KTResult<SRLongValueReference>(std::size_t column, std::span<const std::byte>)>;

    explicit SRRowPacker(SRPart part)
        : m_part(part)
    {
    }

    const std::vector<SRFieldDescriptor>& getColumns() const { return m_columns; }
    void setColumns(std::vector<SRFieldDescriptor>);
    void takeColumnsFrom(const DSRecordLayout&);
    void releaseColumnsMissingFrom(const DSRecordLayout&);

    // The row is valid until the next one is packed.
    KTResult<std::span<const std::byte>> pack(SRRecord&, const LongValueWriter&);
    // The record's part must be clear. Fails when the row is damaged.
    KTCode unpack(std::span<const std::byte> row, SRRecord&, SRLongValueStore&, std::uint32_t batch);

private:
    struct Binding {
        const DSFieldPlace* place; // null when the layout lacks the column
        std::uint32_t fixedSize; // 0 for texts and pictures
    };

    void bind(const DSRecordLayout&);
    std::size_t getPresenceLength() const { return (m_columns.size() + 7) / 8; }

    SRPart m_part;
    std::vector<SRFieldDescriptor> m_columns;
    std::uint64_t m_boundLayout = 0; // serial number
    std::vector<Binding> m_bindings; // by column
    std::vector<std::byte> m_row; // as long as a row can be
};
