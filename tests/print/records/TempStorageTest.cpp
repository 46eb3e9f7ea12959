#include "print/FullDisk.h"
#include "print/records/SRTempStorage.h"

#include <random>

TEST(TempStream, returnsWhatWasWrittenFromMemoryAndFile)
{
    auto storage = std::make_shared<SRTempStorage>(3 * SRTempStorage::chunkSize);
    {
        SRTempStream streams[] = {SRTempStream(storage), SRTempStream(storage)};
        std::vector<std::byte> expected[2];
        std::mt19937 random;
        for (int step = 0; step < 400; ++step) {
            std::size_t which = random() % 2;
            std::vector<std::byte> bytes(random() % (step % 50 == 0 ? 200000 : 5000));
            std::ranges::generate(bytes, [&] { return static_cast<std::byte>(random()); });
            ASSERT_TRUE(streams[which].append(bytes).succeeded());
            expected[which].insert(expected[which].end(), bytes.begin(), bytes.end());
            if (step % 70 == 69) {
                expected[which].resize(expected[which].size() * 2 / 3);
                ASSERT_TRUE(streams[which].setLength(expected[which].size()).succeeded());
            }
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

TEST(TempStream, isUnchangedByAFailedWrite)
{
    SRTempStream stream(std::make_shared<SRTempStorage>(0));
    std::vector<std::byte> first(100, std::byte {1});
    std::vector<std::byte> second(4 * SRTempStorage::chunkSize, std::byte {2});
    ASSERT_TRUE(stream.append(first).succeeded());
    {
        FullDisk full(2 * SRTempStorage::chunkSize);
        EXPECT_TRUE(stream.append(second).failed());
    }
    EXPECT_EQ(stream.getLength(), first.size());
    ASSERT_TRUE(stream.append(second).succeeded());
    EXPECT_TRUE(std::ranges::equal(*stream.view(0, first.size()), first));
    EXPECT_TRUE(std::ranges::equal(*stream.view(first.size(), second.size()), second));
}
