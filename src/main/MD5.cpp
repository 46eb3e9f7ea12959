/*
 * Computes the MD5 digest of bytes that are all in memory. md5Digest() passes the full blocks to
 * addBlock() straight from the input, then one or two more with the padding, and each call mixes a
 * block into the four words of the state. Block, bit count and digest are copied as they lie in
 * memory, which gives the standard result on a little-endian machine only.
 */
#include "main/MD5.h"

#include "platform/files/Text.h"

#include <bit>
#include <cmath>
#include <cstring>

// libcrypto has it, too, but takes a millisecond to load, which a short report feels.

using State = std::array<std::uint32_t, 4>;
static constexpr std::size_t blockSize = 64;

static void addBlock(State& state, const std::byte* block)
{
    // Computed once, at the first call. The first is sin(1) * 2^32 without its fraction,
    // 0xD76AA478.
    static const std::array<std::uint32_t, 64> sines = [] {
        std::array<std::uint32_t, 64> values {};
        for (std::size_t i = 0; i < values.size(); ++i)
            values[i] = static_cast<std::uint32_t>(std::abs(std::sin(static_cast<double>(i + 1))) * 0x1p32);
        return values;
    }();
    std::array<std::uint32_t, 16> words {};
    std::memcpy(words.data(), block, blockSize);

    auto [a, b, c, d] = state;
    auto runRound = [&](std::size_t number, auto mix, std::size_t step, std::size_t start, std::array<int, 4> shifts) {
        for (std::size_t i = 0; i < words.size(); ++i) {
            // Each round reads all sixteen words in an order of its own: in round 1, i = 2 takes
            // word (2 * 5 + 1) % 16 = 11.
            const std::uint32_t sum = a + mix(b, c, d) + words[(i * step + start) % 16] + sines[number * 16 + i];
            // Works from the inside out: b gets the new value, and the old b, c and d move on to
            // c, d and a.
            a = std::exchange(d, std::exchange(c, std::exchange(b, b + std::rotl(sum, shifts[i % 4]))));
        }
    };
    using Word = std::uint32_t;
    runRound(0, [](Word x, Word y, Word z) { return (x & y) | (~x & z); }, 1, 0, {7, 12, 17, 22});
    runRound(1, [](Word x, Word y, Word z) { return (z & x) | (~z & y); }, 5, 1, {5, 9, 14, 20});
    runRound(2, [](Word x, Word y, Word z) { return x ^ y ^ z; }, 3, 5, {4, 11, 16, 23});
    runRound(3, [](Word x, Word y, Word z) { return y ^ (x | ~z); }, 7, 0, {6, 10, 15, 21});
    state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d};
}

MD5Digest md5Digest(std::span<const std::byte> bytes)
{
    State state {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
    const std::uint64_t bitCount = std::uint64_t {bytes.size()} * 8;
    for (; bytes.size() >= blockSize; bytes = bytes.subspan(blockSize))
        addBlock(state, bytes.data());

    // One bit ends the bytes, and their count ends the last block.
    std::array<std::byte, 2 * blockSize> rest {};
    std::ranges::copy(bytes, rest.begin());
    rest[bytes.size()] = std::byte {0x80};
    // The end bit's byte and the count take nine bytes. With 55 bytes left over, 55 + 1 + 8 = 64
    // just fills one block; 56 need a second.
    const std::size_t end = bytes.size() + 1 + sizeof bitCount <= blockSize ? blockSize : 2 * blockSize;
    std::memcpy(rest.data() + end - sizeof bitCount, &bitCount, sizeof bitCount);
    for (std::size_t start = 0; start < end; start += blockSize)
        addBlock(state, rest.data() + start);
    return std::bit_cast<MD5Digest>(state);
}

std::u16string md5Text(std::span<const std::byte> bytes)
{
    std::u16string digits;
    if (!bytes.empty()) {
        for (const std::byte byte : md5Digest(bytes))
            plat::appendHex(digits, static_cast<std::uint8_t>(byte), 2);
    }
    return digits;
}
