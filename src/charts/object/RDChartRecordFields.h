/*
 * Describes unused stretches of chart records, which are written as zeros or as an empty list and
 * passed over when read, so that the fields after them stay in place.
 */
#pragma once

#include "reportdef/report/RDRecordFields.h"

// Fields of chart records that only older writers filled. They are written empty, and skipped when loading.

inline KTCode skipReservedBytes(KTRecordArchive& archive, std::size_t count)
{
    std::vector<std::byte> bytes(count);
    // With a count of 0 nothing is read, as an empty vector may have no buffer to offer.
    return count > 0 ? archive.loadBlock(bytes.data(), count) : success;
}

template <std::size_t size>
inline constexpr KTRecordKind reservedBytesKind {
    [](KTRecordArchive& archive, const void*) {
        return archive.storeBlock(std::array<std::byte, size>().data(), size);
    },
    [](KTRecordArchive& archive, void*) { return skipReservedBytes(archive, size); },
    [](KTString&, const void*) {},
};
template <std::size_t size>
constexpr KTRecordField reservedBytes()
{
    return {"reserved", &reservedBytesKind<size>, &findWhole};
}

template <std::size_t entrySize>
inline constexpr KTRecordKind reservedListKind {
    [](KTRecordArchive& archive, const void*) { return archive.store(std::uint16_t {0}); },
    [](KTRecordArchive& archive, void*) {
        std::uint16_t count = 0;
        TRY(archive.loadCount(count, entrySize));
        // The entries are skipped as one block: 3 entries of 8 bytes make 24 bytes.
        return skipReservedBytes(archive, count * entrySize);
    },
    [](KTString&, const void*) {},
};
template <std::size_t entrySize>
constexpr KTRecordField reservedList()
{
    return {"reserved", &reservedListKind<entrySize>, &findWhole};
}
