#pragma once

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "platform/files/Access.h"

#include <gtest/gtest.h>

// A report's "Contents" is compressed with a checksum. To damage its records, a test replaces it by an uncompressed
// copy.

inline std::vector<std::byte> readContents(plat::IStorage& storage)
{
    KTOleStreamFile stream;
    EXPECT_EQ(stream.openStream(storage, u"Contents", plat::access::exclusive), success);
    // The header stays, because its vector deciphers the report's other streams.
    constexpr std::size_t compressedMark = 4;
    std::vector<std::byte> records(KTRecordArchive::headerSize + sizeof(KTRecordArchive::Vector));
    EXPECT_EQ(stream.read(records.data(), records.size()), success);
    records[compressedMark] = {};

    EXPECT_EQ(stream.seek(0), success);
    KTRecordArchive archive(stream);
    EXPECT_EQ(archive.loadStreamHeader(), success);
    for (std::byte byte {}; archive.loadBlock(&byte, 1).succeeded();)
        records.push_back(byte);
    return records;
}

inline void writeContents(plat::IStorage& storage, std::span<const std::byte> records)
{
    using namespace plat::access;
    KTOleStreamFile stream;
    EXPECT_EQ(stream.createStream(storage, u"Contents", create | exclusive | readWrite), success);
    EXPECT_EQ(stream.write(records.data(), records.size()), success);
}
