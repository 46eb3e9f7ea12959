/*
 * Fills temporary streams and plain vectors with the same bytes and compares the views of the one
 * with the other. The streams share an SRTempStorage, whose constructor argument is a budget of
 * memory and whose file length tells whether content lies on disk. FullDisk limits what can be
 * written while it is in scope. A view must stay within what was appended before, since one beyond
 * the current length fails.
 */
#include "print/FullDisk.h"
#include "print/records/SRTempStorage.h"

#include <random>

TEST(TempStream, returnsWhatWasWrittenFromMemoryAndFile)
{
    auto storage = std::make_shared<SRTempStorage>(SRTempStorage::chunkSize);
    {
        // The streams live in an inner scope so that both are gone before the last check, which
        // expects an empty file although the storage still exists.
        SRTempStream streams[] = {SRTempStream(storage), SRTempStream(storage)};
        std::vector<std::byte> expected[2];
        std::mt19937 random;
        for (int step = 0; step < 400; ++step) {
            std::size_t which = random() % 2;
            std::vector<std::byte> bytes(random() % (step % 50 == 0 ? 200000 : 5000));
            std::ranges::generate(bytes, [&] { return static_cast<std::byte>(random()); });
            ASSERT_TRUE(streams[which].append(bytes).succeeded());
            expected[which].insert(expected[which].end(), bytes.begin(), bytes.end());
            // Steps 69, 139 and so on cut the stream to two thirds, so 300 bytes become 200. Later
            // appends must continue at the cut and not at the old end.
            if (step % 70 == 69) {
                expected[which].resize(expected[which].size() * 2 / 3);
                ASSERT_TRUE(streams[which].setLength(expected[which].size()).succeeded());
            }
            // The start can equal the length. The pieces are then empty, and an empty view at the
            // end must succeed, while one byte more fails below.
            std::size_t start = random() % (expected[which].size() + 1);
            for (int piece = 0; piece < 20; ++piece) {
                std::size_t length = std::min<std::size_t>(random() % 3000, expected[which].size() - start);
                ASSERT_TRUE(std::ranges::equal(
                    *streams[which].view(start, length), std::span(expected[which]).subspan(start, length)));
                start += length;
            }
        }
        EXPECT_GT(storage->getFileLength(), 0u);
        EXPECT_TRUE(streams[0].view(expected[0].size(), 1).failed());
    }
    EXPECT_EQ(storage->getFileLength(), 0u);
}

TEST(TempStream, takesItsBudgetForAReaderThatJumpsOrWhenTheDiskIsFull)
{
    constexpr std::size_t chunkSize = SRTempStorage::chunkSize;
    std::vector<std::byte> bytes(20 * chunkSize);
    std::mt19937 random;
    std::ranges::generate(bytes, [&] { return static_cast<std::byte>(random()); });
    auto storage = std::make_shared<SRTempStorage>();
    auto readBackwards = [&](SRTempStream& stream) {
        for (std::size_t end = bytes.size(); end >= 1000; end -= 1000)
            ASSERT_TRUE(std::ranges::equal(*stream.view(end - 1000, 1000), std::span(bytes).subspan(end - 1000, 1000)));
    };

    SRTempStream stream(storage);
    ASSERT_TRUE(stream.append(bytes).succeeded());
    EXPECT_GT(storage->getFileLength(), 0u);
    // Reading from the end brings the content back into memory, after which the file is empty.
    readBackwards(stream);
    EXPECT_EQ(storage->getFileLength(), 0u);

    SRTempStream withoutDisk(storage);
    {
        FullDisk full(0);
        ASSERT_TRUE(withoutDisk.append(bytes).succeeded());
    }
    readBackwards(withoutDisk);
}

TEST(TempStream, isUnchangedByAFailedWrite)
{
    SRTempStream stream(std::make_shared<SRTempStorage>(0));
    std::vector<std::byte> first(100, std::byte {1});
    std::vector<std::byte> second(4 * SRTempStorage::chunkSize, std::byte {2});
    ASSERT_TRUE(stream.append(first).succeeded());
    {
        // Without a budget the four chunks need the disk, which takes only two of them.
        FullDisk full(2 * SRTempStorage::chunkSize);
        EXPECT_TRUE(stream.append(second).failed());
    }
    EXPECT_EQ(stream.getLength(), first.size());
    ASSERT_TRUE(stream.append(second).succeeded());
    EXPECT_TRUE(std::ranges::equal(*stream.view(0, first.size()), first));
    EXPECT_TRUE(std::ranges::equal(*stream.view(first.size(), second.size()), second));
}

TEST(TempStream, keepsItsContentWhenABufferIsNoLongerEnough)
{
    SROptionalStream stream(std::make_shared<SRTempStorage>());
    for (std::uint8_t piece = 0; piece < 10; ++piece) {
        ASSERT_TRUE(stream.append(std::vector<std::byte>(1000, std::byte {piece})).succeeded());
        EXPECT_EQ(stream.getLength(), (piece + 1) * 1000u);
        // Looks at the last byte of each piece so far, such as byte 2999 for piece 2, to notice
        // content lost when the stream outgrows its buffer.
        for (std::uint8_t known = 0; known <= piece; ++known)
            EXPECT_EQ((*stream.view((known + 1) * 1000 - 1, 1))[0], std::byte {known});
        EXPECT_TRUE(stream.view(stream.getLength(), 1).failed());
    }
}
