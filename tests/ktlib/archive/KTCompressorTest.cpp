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
    std::mt19937 random(7);
    std::string text;
    while (text.size() < length) {
        std::size_t count = random() % 700;
        switch (random() % 3) {
        case 0:
            text.append(count, static_cast<char>(random()));
            break;
        case 1:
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
    ASSERT_EQ(
        compressor.compress(&input, 5, 1000, pieces, secretLength, KTZCompressor::Encipher::yes, key, vector), success);
    EXPECT_EQ(pieces.getLength(), plainLength + secretLength);
    EXPECT_LT(plainLength, text.size());

    KTMemFile output(toBytes("before"));
    std::uint64_t written = 0;
    ASSERT_EQ(compressor.decompress(pieces, plainLength, secretLength, output, written, key, vector), success);
    EXPECT_EQ(written, 1000U);
    ASSERT_EQ(compressor.decompress(pieces, 0, plainLength, output, written, key, vector), success);
    EXPECT_EQ(toText(output), "before" + text.substr(5, 1000) + text);
    EXPECT_EQ(output.getPosition(), output.getLength());
    ASSERT_EQ(compressor.decompress(pieces, 0, plainLength + secretLength, output, written, key, vector), success);
    EXPECT_EQ(written, text.size() + 1000);

    KTCipherKey otherKey {};
    EXPECT_TRUE(compressor.decompress(pieces, plainLength, secretLength, output, written, otherKey, vector).failed());
    EXPECT_EQ(written, 0U);
}

TEST(KTZCompressor, derivedOnesFeedTheirOwnInput)
{
    class Numbers final : public KTZCompressor {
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
    EXPECT_EQ(input.getPosition(), 8U);
    ASSERT_EQ(input.seek(0), success);
    EXPECT_EQ(explode(input, output, 12), codes::invalidFileHandle);
}

TEST(KTImplode, readsWhatItWrote)
{
    for (std::size_t length : {0, 1, 2, 5, 4096, 70000, 500000}) {
        std::string text = makeMixedText(length).substr(0, length);
        KTMemFile input(toBytes(text));
        KTMemFile imploded;
        ASSERT_EQ(KTCompressor::compress(input, imploded), success);
        KTMemFile output(toBytes("x"));
        ASSERT_EQ(KTCompressor::uncompress(imploded, output), success);
        EXPECT_TRUE(toText(output) == "x" + text) << length;
        EXPECT_LE(imploded.getLength(), length > 60000 ? length * 2 / 3 : length * 9 / 8 + 6);
    }
}

TEST(KTImplode, textIsWrittenInCodes)
{
    std::string text = "Every character of this sentence stands for itself: {0123456789} \x80\xFF";
    KTMemFile input(toBytes(text));
    KTMemFile imploded;
    KTMemFile output;
    ASSERT_EQ(implode(input, imploded), success);
    EXPECT_EQ(imploded.getContent()[0], std::byte {1});
    EXPECT_LT(imploded.getLength(), text.size());
    ASSERT_EQ(imploded.seek(0), success);
    ASSERT_EQ(explode(imploded, output), success);
    EXPECT_EQ(toText(output), text);
}

TEST(KTImplode, damagedBlocksEnd)
{
    std::string text = makeMixedText(3000);
    KTMemFile input(toBytes(text));
    KTMemFile imploded;
    ASSERT_EQ(implode(input, imploded), success);
    std::vector<std::byte> whole(imploded.getContent().begin(), imploded.getContent().end());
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
        ASSERT_LT(expanded.getLength(), whole.size() * 200);
    }
}
