/*
 * Checks a memory file, the copying between files and a buffer that sits in front of a stream. The
 * buffer takes over the stream's position, holds written bytes back until it is flushed, closed or
 * destroyed, and drops them on abort. The main test compares a buffered file with a plain one over
 * random operations, so the memory file's own rules, checked first, are the measure for the
 * buffer.
 */
#include "ktlib/files/KTFileBuffer.h"

#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"

#include <random>
#include <thread>

namespace {

std::string toText(std::span<const std::byte> bytes)
{
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Ignores the code and returns just the bytes that came, so a short read shows up as a shorter
// text.
std::string readText(KTFileBase& file, std::size_t count)
{
    std::string text(count, '\0');
    std::size_t done = 0;
    (void)file.read(text.data(), count, done);
    return text.substr(0, done);
}

} // namespace

TEST(KTMemFile, shortReadsTellWhatCame)
{
    KTMemFile file;
    ASSERT_EQ(file.write("abc", 3), success);
    ASSERT_EQ(file.seek(5), success);
    ASSERT_EQ(file.write("f", 1), success);
    // Writing at 5 after three bytes fills the gap with zeros. The length is given because the
    // text contains them.
    EXPECT_EQ(toText(file.getContent()), std::string("abc\0\0f", 6));

    ASSERT_EQ(file.seek(4), success);
    char buffer[4];
    std::size_t done = 0;
    // Four bytes are asked for at position 4 of 6, so two arrive together with the code for the
    // end.
    EXPECT_EQ(file.read(buffer, 4, done), codes::endOfFile);
    EXPECT_EQ(done, 2U);
    // The size has to be refused before a byte is copied, as the buffer holds four. The length of
    // 6 below shows that nothing was added.
    EXPECT_EQ(file.write(buffer, SIZE_MAX), codes::diskFull);
    EXPECT_EQ(file.detach().size(), 6U);
    EXPECT_EQ(file.getLength(), 0U);
}

TEST(KTFileBase, copiesBetweenPositions)
{
    KTMemFile source;
    KTMemFile target;
    std::string text(100000, 'x');
    text += "end";
    ASSERT_EQ(source.write(text.data(), text.size()), success);
    ASSERT_EQ(source.seek(99999), success);
    // The source has 100003 bytes. From 99999 two are copied, "xe"; of the next three asked for,
    // just "nd" is left.
    ASSERT_EQ(source.copyTo(target, 2), success);
    EXPECT_EQ(source.copyTo(target, 3), codes::endOfFile); // what was there has come
    EXPECT_EQ(toText(target.getContent()), "xend");
    // Starts at the beginning of the source wherever it stands, and appends to the four bytes
    // already in the target.
    ASSERT_EQ(source.copyEntireStreamTo(target), success);
    EXPECT_EQ(target.getLength(), text.size() + 4);
}

// Any run of operations must do to the stream what it does without a buffer.
TEST(KTFileBuffer, behavesAsTheStreamItself)
{
    // A fixed seed gives the same operations in each run, so a failure can be repeated.
    std::mt19937 random(3);
    for (int round = 0; round < 200; ++round) {
        KTMemFile plain;
        KTMemFile target;
        // The buffer holds 1 to 40 bytes while pieces have 0 to 59, so some fit into it and others
        // are larger than the whole buffer.
        KTFileBuffer buffered(target, 1 + random() % 40);
        for (int i = 0; i < 100; ++i) {
            std::uint64_t number = random() % 60;
            std::string text(number, static_cast<char>('a' + i % 26));
            switch (random() % 6) {
            case 0:
                ASSERT_EQ(plain.seek(number * 3), success);
                // Goes up to 177, often past the end, which a later write must then fill with
                // zeros in both files.
                ASSERT_EQ(buffered.seek(number * 3), success);
                break;
            case 1:
                EXPECT_EQ(readText(plain, number), readText(buffered, number));
                break;
            case 2:
                ASSERT_EQ(plain.setLength(number * 4), success);
                ASSERT_EQ(buffered.setLength(number * 4), success);
                break;
            case 3:
                ASSERT_EQ(buffered.flush(), success);
                EXPECT_EQ(toText(target.getContent()), toText(plain.getContent()));
                break;
            // Takes two of the six numbers, so writes are twice as frequent as each other
            // operation.
            default:
                ASSERT_EQ(plain.write(text.data(), number), success);
                ASSERT_EQ(buffered.write(text.data(), number), success);
            }
            // Compared after each step, also while bytes are still held back, so position and
            // length must count what is not yet in the target.
            ASSERT_EQ(plain.getPosition(), buffered.getPosition());
            ASSERT_EQ(plain.getLength(), buffered.getLength());
        }
        ASSERT_EQ(buffered.close(), success);
        ASSERT_EQ(toText(target.getContent()), toText(plain.getContent()));
    }
}

TEST(KTFileBuffer, readsSharedBytesWhereTheyAre)
{
    std::vector<std::byte> bytes(KTFileBuffer::maxSize + 100);
    for (std::size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<std::byte>('a' + i % 26);
    // Copied before the bytes are moved into the shared vector, which leaves the original without
    // them.
    const std::string text = toText(bytes);
    KTMemFile stream(std::make_shared<const std::vector<std::byte>>(std::move(bytes)));
    ASSERT_EQ(stream.seek(30), success);

    KTFileBuffer buffer(stream);
    EXPECT_EQ(readText(buffer, 5), text.substr(30, 5));
    // Ten bytes before the end, back near the start, past the end and at the start. The first
    // gives 10 of the 20 bytes asked for, the third none.
    for (const std::size_t place : {text.size() - 10, std::size_t {3}, text.size() + 7, std::size_t {0}}) {
        ASSERT_EQ(buffer.seek(place), success);
        EXPECT_EQ(readText(buffer, 20), place < text.size() ? text.substr(place, 20) : "") << place;
    }
    // The buffer accepts the write, and the refusal comes with the flush, because the shared bytes
    // are constant. The abort then drops them, so the destructor has nothing left to write.
    ASSERT_EQ(buffer.write("new", 3), success);
    EXPECT_EQ(buffer.flush(), codes::notSupported);
    buffer.abort();
    EXPECT_EQ(toText(stream.getContent()), text);
}

TEST(KTFileBuffer, startsWhereTheStreamStandsAndWritesWhatIsLeft)
{
    KTMemFile file;
    ASSERT_EQ(file.write("abcdef", 6), success);
    ASSERT_EQ(file.seek(2), success);
    {
        KTFileBuffer buffer(file);
        ASSERT_EQ(buffer.write("XY", 2), success);
        // Nothing has reached the file yet; the end of the block writes the two bytes at position
        // 2, where the file stood when the buffer was made.
        EXPECT_EQ(toText(file.getContent()), "abcdef");
    }
    EXPECT_EQ(toText(file.getContent()), "abXYef");
    {
        KTFileBuffer buffer(file);
        ASSERT_EQ(buffer.write("lost", 4), success);
        buffer.abort();
    }
    EXPECT_EQ(toText(file.getContent()), "abXYef");
}
