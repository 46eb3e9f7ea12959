#pragma once

#include "ktlib/archive/ExpandedRecords.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "platform/files/Access.h"

// A report's "Contents" is compressed with a checksum. To damage its records, a test replaces it by an uncompressed
// copy.

inline std::vector<std::byte> readContents(plat::IStorage& storage)
{
    KTOleStreamFile stream;
    EXPECT_EQ(stream.openStream(storage, u"Contents", plat::access::exclusive), success);
    return expandRecords(stream);
}

inline void writeContents(plat::IStorage& storage, std::span<const std::byte> records)
{
    using namespace plat::access;
    KTOleStreamFile stream;
    EXPECT_EQ(stream.createStream(storage, u"Contents", create | exclusive | readWrite), success);
    EXPECT_EQ(stream.write(records.data(), records.size()), success);
}
