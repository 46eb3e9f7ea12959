#pragma once

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/files/KTFileBase.h"

#include <gtest/gtest.h>

// Returns a stream of records in its uncompressed form. That form has no checksum, so tests can damage it, and can look
// for what it must not hold.
inline std::vector<std::byte> expandRecords(KTFileBase& stream)
{
    // The header stays, because its vector deciphers the report's other streams.
    constexpr std::size_t compressedMark = 4;
    std::vector<std::byte> records(KTRecordArchive::headerSize + sizeof(KTRecordArchive::Vector));
    EXPECT_EQ(stream.seek(0), success);
    EXPECT_EQ(stream.read(records.data(), records.size()), success);
    records[compressedMark] = {};

    EXPECT_EQ(stream.seek(0), success);
    KTRecordArchive archive(stream);
    EXPECT_EQ(archive.loadStreamHeader(), success);
    for (std::byte byte {}; archive.loadBlock(&byte, 1).succeeded();)
        records.push_back(byte);
    return records;
}

inline std::string withoutZeros(std::span<const std::byte> bytes) // turns wide texts into readable ones
{
    std::string text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    std::erase(text, '\0');
    return text;
}
