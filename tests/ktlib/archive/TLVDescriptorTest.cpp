/*
 * Checks that tagged records in a block of memory can be peeked at, read, skipped and sought, and
 * that runs of imploded records are unpacked into a file. The fixture opens a block of three small
 * records; the tests for damaged and imploded data open their own block on the same stream. The
 * stream's position is the shared state, so the order of the calls matters throughout.
 */
#include "ktlib/archive/TLVDescriptor.h"
#include "ktlib/archive/Imploded.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"

namespace {

// A record is a 16-bit tag, a 16-bit length and the value, so three words take 4 + 6 = 10 bytes.
// The length field limits a value to 65535 bytes.
void append(MemoryHandle& block, std::uint16_t tag, std::span<const std::byte> value)
{
    std::uint16_t header[] = {tag, static_cast<std::uint16_t>(value.size())};
    auto bytes = std::as_bytes(std::span(header));
    block.insert(block.end(), bytes.begin(), bytes.end());
    block.insert(block.end(), value.begin(), value.end());
}

MemoryHandle imploded(std::string_view text) { return implode(std::as_bytes(std::span(text))); }

class TLVDescriptorTest : public testing::Test {
protected:
    void SetUp() override
    {
        SetKTErrorChain({});
        const std::uint16_t words[] = {1, 2, 3};
        MemoryHandle block;
        append(block, 0x1000, std::as_bytes(std::span(words)));
        // A record without a value is valid and takes up just its four header bytes.
        append(block, 0x1001, {});
        append(block, 0x1002, std::as_bytes(std::span(words).first(1)));
        ASSERT_EQ(OpenTLVBlock(std::move(block), stream), success);
    }

    TLVDescriptor stream;
    std::uint16_t tag = 0;
    std::uint16_t length = 0;
    MemoryHandle value;
};

} // namespace

TEST_F(TLVDescriptorTest, recordsComeInOrder)
{
    ASSERT_EQ(PeekTLV(stream, tag, length), success);
    EXPECT_EQ(tag, 0x1000);
    EXPECT_EQ(length, 6);
    ASSERT_EQ(ReadTLV(stream, tag, value), success); // is still the next
    EXPECT_THAT(value, testing::ElementsAreArray(std::as_bytes(std::span((const std::uint16_t[]) {1, 2, 3}))));

    EXPECT_EQ(SeekTLV(stream, 0x1000), codes::endOfFile); // lies behind
    // Succeeds from the same place, so the failed search above has not moved the stream. It stops
    // in front of the record found, which ReadTLV then returns.
    ASSERT_EQ(SeekTLV(stream, 0x1002), success);
    ASSERT_EQ(ReadTLV(stream, tag, value), success);
    EXPECT_EQ(value.size(), 2U);
    // Emptied so that the check below concerns only the two calls that follow: reaching the end is
    // an ordinary result and leaves no error in the chain.
    SetKTErrorChain({});
    EXPECT_EQ(PeekTLV(stream, tag, length), codes::endOfFile);
    EXPECT_EQ(ReadTLV(stream, tag, value), codes::endOfFile);
    EXPECT_TRUE(GetKTErrorChain().isEmpty());

    // Goes to a byte position, where SeekTLV looks for a tag, and so it can also go back.
    ASSERT_EQ(SeekToTLV(stream, 0), success);
    ASSERT_EQ(SkipTLV(stream), success);
    ASSERT_EQ(ReadTLV(stream, tag, value), success);
    EXPECT_EQ(tag, 0x1001);
    EXPECT_TRUE(value.empty());
}

TEST_F(TLVDescriptorTest, recordsThatRunOverTheEndAreInvalid)
{
    // The whole record has 10 bytes. Cuts at 1 and 3 break the header, 4 leaves a header without
    // its value, and 9 lacks the last byte.
    for (std::size_t cut : {1, 3, 4, 9}) {
        MemoryHandle block;
        append(block, 0x1000, std::vector<std::byte>(6));
        block.resize(cut);
        ASSERT_EQ(OpenTLVBlock(std::move(block), stream), success);
        EXPECT_EQ(PeekTLV(stream, tag, length), codes::invalidTaggedRecord) << cut;
        EXPECT_EQ(ReadTLV(stream, tag, value), codes::invalidTaggedRecord);
        EXPECT_EQ(SeekTLV(stream, 0x1001), codes::invalidTaggedRecord);
    }
}

TEST_F(TLVDescriptorTest, anImplodedRunThatBreaksOffKeepsItsWholeRecords)
{
    MemoryHandle block;
    append(block, 0x102E, imploded("first"));
    append(block, 0x102E, imploded("second"));
    // The second record now promises one byte more than the block holds, so only "first" with its
    // 5 letters can be unpacked.
    block.pop_back();
    ASSERT_EQ(OpenTLVBlock(std::move(block), stream), success);

    KTMemFile output;
    EXPECT_EQ(explodeRecords(stream, 0x102E, output), success);
    EXPECT_EQ(output.getLength(), 5U);
    EXPECT_EQ(explodeRecords(stream, 0x102E, output), codes::invalidTaggedRecord); // no whole record is left
}

TEST_F(TLVDescriptorTest, implodedRunsEndWhereAnotherRecordBegins)
{
    MemoryHandle block;
    append(block, 0x102E, imploded("first, "));
    append(block, 0x102E, imploded("second"));
    append(block, 0x102F, imploded("other"));
    ASSERT_EQ(OpenTLVBlock(std::move(block), stream), success);

    KTMemFile output;
    std::uint64_t progress = 0;
    // The next record has another tag, so this fails and must neither write nor move on: the call
    // below still unpacks 7 + 6 = 13 bytes.
    EXPECT_EQ(explodeRecords(stream, 0x102F, output), codes::invalidTaggedRecord);
    ASSERT_EQ(explodeRecords(stream, 0x102E, output, [&](std::uint64_t done) { progress = done; }), success);
    EXPECT_EQ(output.getLength(), 13U);
    // Progress ends above the 13 unpacked bytes, so it doesn't measure the length of the output.
    EXPECT_GT(progress, 13U);
    std::uint64_t other = stream.getPosition();
    EXPECT_EQ(explodeRecord(stream, 0x102F, 4, value), codes::invalidFileHandle); // more than the caller has room for
    // Goes back explicitly, since the refused call may have moved the stream. A limit of 5 then
    // just fits "other".
    ASSERT_EQ(SeekToTLV(stream, other), success);
    ASSERT_EQ(explodeRecord(stream, 0x102F, 5, value), success);
    EXPECT_EQ(value.size(), 5U);
}
