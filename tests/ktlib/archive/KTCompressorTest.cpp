/*
 * Checks that compressed pieces and imploded blocks expand to the exact bytes, and that damaged or
 * oversized input ends with a code. The compressor tests put pieces one after another into a
 * memory file and expand them by offset and length, so the lengths that compress returns are what
 * locates a piece later. The implode tests use fixed blocks as well as blocks built by implode.
 * One limit on expansion is shared by both forms and is tested across several calls.
 */
#include "ktlib/archive/Imploded.h"
#include "ktlib/archive/KTExpansionLimit.h"
#include "ktlib/archive/KTImplode.h"
#include "ktlib/archive/KTZCompressor.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"

#include <random>

namespace {

std::vector<std::byte> toBytes(std::string_view text)
{
    auto bytes = std::as_bytes(std::span(text));
    return {bytes.begin(), bytes.end()};
}

std::string toText(const KTMemFile& file)
{
    std::span<const std::byte> content = file.getContent();
    return {reinterpret_cast<const char*>(content.data()), content.size()};
}

// Repetitions near and far, long ones, and what can't be compressed.
std::string makeMixedText(std::size_t length)
{
    // The fixed seed gives the same text in every run, so a failure can be repeated. The text can
    // be up to 698 characters longer than asked for, so callers have to use its size and not the
    // length they passed.
    std::mt19937 random(7);
    std::string text;
    while (text.size() < length) {
        std::size_t count = random() % 700;
        switch (random() % 3) {
        case 0:
            text.append(count, static_cast<char>(random()));
            break;
        case 1:
            // The copy starts up to 5999 characters back and ends with the text at the latest: a
            // distance of 10 with a count of 500 adds 10 characters. While the text is still
            // empty, the distance is 0 and nothing is added.
            text += text.substr(text.size() - std::min<std::size_t>(text.size(), random() % 6000), count);
            break;
        default:
            for (; count > 0; --count)
                text += static_cast<char>(random());
        }
    }
    return text;
}

const KTCipherKey key = getEncipheringKey();
const KTCipherVector vector {std::byte {1}, std::byte {2}};

} // namespace

TEST(KTZCompressor, piecesAreReadBackHoweverTheyWereWritten)
{
    std::string text = makeMixedText(300000);
    KTMemFile input(toBytes(text));
    KTMemFile pieces;
    KTZCompressor compressor;
    std::uint32_t plainLength = 0;
    std::uint32_t secretLength = 0;
    ASSERT_EQ(compressor.compress(&input, 0, text.size(), pieces, plainLength), success);
    // This piece lies directly behind the plain one, so plainLength is its offset. It holds the
    // characters 5 to 1004 of the text.
    ASSERT_EQ(
        compressor.compress(&input, 5, 1000, pieces, secretLength, KTZCompressor::Encipher::yes, key, vector), success);
    EXPECT_EQ(pieces.getLength(), plainLength + secretLength);
    EXPECT_LT(plainLength, text.size());

    // Expanding has to add to what the output holds. The second piece is expanded first to show
    // that a piece doesn't depend on the one before it.
    KTMemFile output(toBytes("before"));
    std::uint64_t written = 0;
    ASSERT_EQ(compressor.decompress(pieces, plainLength, secretLength, output, written, key, vector), success);
    EXPECT_EQ(written, 1000U);
    ASSERT_EQ(compressor.decompress(pieces, 0, plainLength, output, written, key, vector), success);
    EXPECT_EQ(toText(output), "before" + text.substr(5, 1000) + text);
    EXPECT_EQ(output.getPosition(), output.getLength());
    // One range may cover several pieces, enciphered or not, and written is then the sum for all
    // of them.
    ASSERT_EQ(compressor.decompress(pieces, 0, plainLength + secretLength, output, written, key, vector), success);
    EXPECT_EQ(written, text.size() + 1000);

    KTCipherKey otherKey {};
    EXPECT_TRUE(compressor.decompress(pieces, plainLength, secretLength, output, written, otherKey, vector).failed());
    // The call before left a large count here, so a failing call has to reset it.
    EXPECT_EQ(written, 0U);
}

TEST(KTZCompressor, derivedOnesFeedTheirOwnInput)
{
    class Numbers final : public KTZCompressor {
        // A done of 0 marks the end of the input, and success is returned there too. The fill uses
        // m_left before it is lowered, so the blocks are ten times '3', then '2', then '1'.
        KTCode readInput(std::span<std::byte> buffer, std::size_t& done) override
        {
            done = m_left > 0 ? std::min<std::size_t>(buffer.size(), 10) : 0;
            std::fill_n(buffer.begin(), done, static_cast<std::byte>('0' + m_left));
            m_left -= done > 0;
            return success;
        }
        std::size_t m_left = 3;
    };
    KTMemFile pieces;
    KTMemFile output;
    std::uint32_t length = 0;
    std::uint64_t written = 0;
    Numbers numbers;
    // There is no input file, and the length of 0 must not end the work early, as the data comes
    // from readInput alone.
    ASSERT_EQ(numbers.compress(nullptr, 0, 0, pieces, length), success);
    ASSERT_EQ(numbers.decompress(pieces, 0, length, output, written), success);
    EXPECT_EQ(toText(output), "333333333322222222221111111111");
}

TEST(KTZCompressor, damagedPiecesGiveACodeAndNoOutput)
{
    std::string text(20000, 'a');
    KTMemFile input(toBytes(text));
    KTMemFile pieces;
    KTZCompressor compressor;
    std::uint32_t length = 0;
    ASSERT_EQ(compressor.compress(&input, 0, text.size(), pieces, length), success);

    std::uint64_t written = 0;
    // All attempts share this output, so a single byte written by any of them shows in the length
    // at the end.
    KTMemFile output;
    for (std::uint32_t cut = 1; cut < length; ++cut)
        EXPECT_TRUE(compressor.decompress(pieces, 0, cut, output, written).failed()) << cut;
    for (std::size_t i = 0; i < length; ++i) {
        std::vector<std::byte> changed(pieces.getContent().begin(), pieces.getContent().end());
        changed[i] ^= std::byte {0x40};
        KTMemFile damaged(std::move(changed));
        EXPECT_TRUE(compressor.decompress(damaged, 0, length, output, written).failed()) << i;
    }
    EXPECT_EQ(output.getLength(), 0U);
}

TEST(KTImplode, expandsPublishedExample)
{
    const std::uint8_t block[] = {0x00, 0x04, 0x82, 0x24, 0x25, 0x8F, 0x80, 0x7F, 0x55};
    KTMemFile input(std::vector(std::as_bytes(std::span(block)).begin(), std::as_bytes(std::span(block)).end()));
    KTMemFile output;
    ASSERT_EQ(explode(input, output), success);
    EXPECT_EQ(toText(output), "AIAIAIAIAIAIA");
    // The block ends within its first 8 bytes, so the ninth must stay unread for whoever reads the
    // stream next.
    EXPECT_EQ(input.getPosition(), 8U);
    ASSERT_EQ(input.seek(0), success);
    // The text has 13 characters, one more than this limit allows.
    EXPECT_EQ(explode(input, output, 12), codes::invalidFileHandle);
}

namespace {

constexpr std::uint8_t mixedBlock[] = {0x01, 0x06, 0x2E, 0x04, 0x5B, 0x03, 0xE7, 0x19, 0x14, 0x47, 0x73, 0x18, 0x8A,
    0xAD, 0x79, 0x9D, 0xE6, 0x15, 0x8A, 0xA5, 0x7A, 0xD5, 0x36, 0x14, 0xDB, 0x60, 0xD8, 0x5E, 0x55, 0x1C, 0x83, 0xAE,
    0x7A, 0x9A, 0xAE, 0x79, 0x4B, 0x51, 0x6D, 0x93, 0x06, 0xCD, 0x83, 0x20, 0xAE, 0x04, 0x07, 0x1B, 0x0B, 0x13, 0x06,
    0x06, 0x3A, 0x74, 0xA0, 0xE7, 0x01, 0x09, 0x00, 0x00, 0x7C, 0x80, 0xFF, 0x40, 0x80, 0xFF, 0x40, 0x80, 0xFF, 0x40,
    0x80, 0xFF, 0x40, 0x80, 0xFF, 0x40, 0x80, 0xFF, 0x40, 0xC0, 0xDF, 0x40, 0xA8, 0x43, 0xB8, 0x3E, 0x62, 0x17, 0x7F,
    0x9A, 0xAF, 0x80, 0x7F};

std::vector<std::byte> getMixedBlock()
{
    const auto bytes = std::as_bytes(std::span(mixedBlock));
    return {bytes.begin(), bytes.end()};
}

} // namespace

TEST(KTImplode, expandsCodedTextAndRepetitionsNearAndFar)
{
    const std::string sentence = "Every character of this sentence stands for itself: {0123456789} \x80\xFF";
    const std::string repeated = sentence + std::string(3500, 'x') + sentence + "xx Every character of tEve Eve";
    KTMemFile input(getMixedBlock());
    // The output starts with a byte that isn't the block's, and it must stay in front of the
    // expanded text.
    KTMemFile output(toBytes("x"));
    ASSERT_EQ(KTCompressor::uncompress(input, output), success);
    EXPECT_EQ(toText(output), "x" + repeated);

    // In this form a byte takes 9 bits, so each one starts a bit further into its byte than the
    // last, and all eight offsets occur.
    const std::string mixed = makeMixedText(70000);
    KTMemFile plain(implode(toBytes(mixed)));
    KTMemFile expanded;
    ASSERT_EQ(explode(plain, expanded), success);
    EXPECT_TRUE(toText(expanded) == mixed);
}

// A small file could have any number of parts that each expand as far as one may.
TEST(KTExpansionLimit, countsAllParts)
{
    KTMemFile plain(toBytes(std::string(100, 'x')));
    KTMemFile packed;
    std::uint32_t length = 0;
    ASSERT_EQ(KTZCompressor().compress(&plain, 0, 100, packed, length), success);
    auto expand = [&] {
        KTMemFile output;
        std::uint64_t written = 0;
        return KTZCompressor().decompress(packed, 0, length, output, written);
    };
    {
        const KTExpansionLimit limit;
        // This leaves 250 bytes. The calls below expand 100 each into outputs of their own: 100
        // and 200 fit, 300 doesn't. The imploded block needs over 3600 and counts against the same
        // limit.
        KTExpansionLimit::take(getLargestExpansion() - 250);
        EXPECT_EQ(expand(), success);
        EXPECT_EQ(expand(), success);
        EXPECT_EQ(expand(), codes::expandsTooFar);
        KTMemFile block(getMixedBlock());
        KTMemFile output;
        EXPECT_EQ(explode(block, output), codes::expandsTooFar);
    }
    // The limit ended with its scope, so what was taken there no longer counts.
    EXPECT_EQ(expand(), success);
}

TEST(KTImplode, damagedBlocksEnd)
{
    const std::vector<std::byte> whole = getMixedBlock();
    KTMemFile output;
    for (std::size_t length = 0; length < whole.size(); ++length) {
        KTMemFile cut(std::vector(whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(length)));
        EXPECT_EQ(explode(cut, output), codes::invalidFileHandle) << length;
    }
    for (std::size_t i = 0; i < whole.size(); ++i) {
        std::vector<std::byte> changed = whole;
        changed[i] ^= std::byte {0x10};
        KTMemFile damaged(std::move(changed));
        KTMemFile expanded;
        (void)explode(damaged, expanded);
        // A changed bit may still give a valid block, so only the size is checked. The block has
        // 93 bytes and properly expands to 3664; the bound is 93 * 200 = 18600.
        ASSERT_LT(expanded.getLength(), whole.size() * 200);
    }
}
