#pragma once

#include "print/records/DSFieldLayout.h"

class KTRecordArchive;

// Up to version 8, the texts of saved data were in the ANSI code page.
enum class SRTextForm { narrow, wide };

// Where one value lies in a record part of the report file. Records in memory have another, aligned layout.
struct SRFieldSlot {
    RDValueType type = RDValueType::none;
    std::uint32_t offset = 0;
    std::uint32_t size = 0;
    std::uint16_t presenceBit = 0;
    std::uint16_t memoIndex = 0; // of a memo or a picture, whose value is kept apart: its position among these

    bool isMemo() const { return isMemoType(type) || isBinaryType(type); }
    bool operator==(const SRFieldSlot&) const = default;
};

// One part of a record as the report file has it: presence bits, and then the values at their offsets.
struct SRStoredPart {
    static constexpr std::uint32_t recordNumberSize = 4; // at the end of a database part

    struct Column {
        DSBoundField field; // empty for the key of a group in original order, and for a formula that nothing uses now
        std::uint16_t originalOrderLevel = 0;
        SRFieldSlot slot;
    };

    static SRStoredPart of(const DSRecordLayout&, SRPart);
    static std::uint32_t getSlotSize(const RDFieldDefinition&); // in a database or formula part

    const Column* find(const RDFieldDefinition*, std::uint16_t originalOrderLevel = 0) const;
    // Appends a column with the next presence bit.
    SRFieldSlot& add(RDFieldDefinition*, RDValueType, std::uint32_t size);
    // Report files don't tell the sizes of the values, and a column may have been narrower when they were saved. A text
    // ends where the next value or the trailer begins; any other value must have its place.
    KTCode fitSlots(std::uint32_t trailerSize = 0);

    std::vector<Column> columns;
    std::uint32_t length = 0;
    std::uint16_t memoCount = 0;
};

// All parts of the records of one data set. The report state stores it, as the offsets of its items.
struct SRStoredLayout {
    // The values of the constant columns begin this far behind their presence bits. The bytes between them hold the
    // bits of the special fields, whose values follow those of the columns.
    static constexpr std::uint32_t specialFieldBitsSize = 2;

    const SRStoredPart::Column* find(const RDFieldDefinition*) const;
    KTCode storeDescriptor(KTRecordArchive&, const SRFieldDescriptor&) const; // record 38

    SRStoredPart database;
    SRStoredPart formulas;
    SRStoredPart constantColumns = {};
    SRStoredPart specialFields = {}; // its offsets and bits continue those of the constant columns
    SRStoredPart constantFormulas = {}; // each takes the length of its value; see SRDataSourceRecord
};
