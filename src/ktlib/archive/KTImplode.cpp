/*
 * Expands imploded blocks through a ring of the last 4096 bytes and keeps the budget for expanded
 * data. The code tables are worked out at compile time; BitReader turns input bits into symbols,
 * and explode() turns these into literals and repetitions. The reader remembers an input error
 * instead of returning it, so explode() has to ask for it after each step. A block is charged to
 * the thread's limits once its end mark is reached.
 */
#include "ktlib/archive/KTImplode.h"

#include "ktlib/archive/KTExpansionLimit.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTFileBuffer.h"
#include "ktlib/files/KTSettings.h"
#include "messages/ktlib.h"

namespace {

constexpr std::size_t maxCodeLength = 13;
constexpr std::size_t windowSize = 4096;
constexpr std::size_t endMark = 519; // a length that means the end

// Fixed codes. They are given by their lengths alone: shorter codes come first, and equal ones in the order of their
// symbols. Every bit is stored inverted, the highest first.
template <std::size_t symbolCount>
struct Code {
    std::array<std::uint16_t, maxCodeLength + 1> count {}; // symbols with codes of each length
    std::array<std::uint8_t, symbolCount> symbols {}; // in the order of their codes
    bool isComplete = false; // every run of bits is a code

    // A byte for each run of equal lengths: the length below, the number of further symbols above.
    template <std::size_t runCount>
    constexpr explicit Code(const std::uint8_t (&runs)[runCount])
    {
        std::size_t place = 0;
        std::size_t freeCodes = 1; // of each length, behind those that shorter codes take
        for (std::size_t length = 1; length <= maxCodeLength; ++length) {
            const std::size_t first = place;
            std::size_t symbol = 0;
            for (const std::uint8_t run : runs) {
                // The upper half counts further symbols: 35 is 0x23, which gives 2 + 1 symbols of
                // length 3.
                for (int i = 0; i <= run >> 4; ++i, ++symbol) {
                    if ((run & 15U) == length)
                        symbols[place++] = static_cast<std::uint8_t>(symbol);
                }
            }
            count[length] = static_cast<std::uint16_t>(place - first);
            // Each free code splits into two at the next length. For lengthRuns this gives 2, 3,
            // 3, 3, 2, 1 and 0 for lengths 1 to 7; ending at 0 means that no run of bits is left
            // without a symbol.
            freeCodes = 2 * freeCodes - count[length];
        }
        isComplete = freeCodes == 0;
    }
};

constexpr std::uint8_t literalRuns[] = {11, 124, 8, 7, 28, 7, 188, 13, 76, 4, 10, 8, 12, 10, 12, 10, 8, 23, 8, 9, 7, 6,
    7, 8, 7, 6, 55, 8, 23, 24, 12, 11, 7, 9, 11, 12, 6, 7, 22, 5, 7, 24, 6, 11, 9, 6, 7, 22, 7, 11, 38, 7, 9, 8, 25, 11,
    8, 11, 9, 12, 8, 12, 5, 38, 5, 38, 5, 11, 7, 5, 6, 21, 6, 10, 53, 8, 7, 24, 10, 27, 44, 253, 253, 253, 252, 252,
    252, 13, 12, 45, 12, 45, 12, 61, 12, 45, 44, 173};
constexpr std::uint8_t lengthRuns[] = {2, 35, 36, 53, 38, 23};
constexpr std::uint8_t distanceRuns[] = {2, 20, 53, 230, 247, 151, 248};

constexpr Code<256> literalCode(literalRuns);
constexpr Code<16> lengthCode(lengthRuns);
constexpr Code<64> distanceCode(distanceRuns); // of the upper bits
// readPlace() relies on this to find a symbol within maxCodeLength bits, even in damaged input.
static_assert(literalCode.isComplete && lengthCode.isComplete && distanceCode.isComplete);

// Symbol 10 means 16 plus three extra bits, so 16 to 23. Symbol 15 covers 264 to 519, and as 519
// is the end mark, the longest repetition is 518.
constexpr std::array<std::uint16_t, 16> lengthBase = {3, 2, 4, 5, 6, 7, 8, 9, 10, 12, 16, 24, 40, 72, 136, 264};
constexpr std::array<std::uint8_t, 16> lengthExtraBits = {0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8};

class BitReader {
public:
    explicit BitReader(KTFileBase& input)
        : m_input(input)
    {
    }

    // Gives the lowest bits first. Callers ask for at most 8, so m_bits holds no more than 15; a
    // count of 0 reads nothing and gives 0.
    std::uint32_t read(int count)
    {
        while (m_count < count) {
            std::uint8_t next = 0;
            // After a failure the input isn't touched again, and the first error stays in m_code.
            if (m_code.succeeded() && !m_input.readInWindow(&next, 1))
                m_code = m_input.read(&next, 1);
            m_bits |= static_cast<std::uint32_t>(next) << m_count;
            m_count += 8;
        }
        const std::uint32_t value = m_bits & ((1U << count) - 1);
        m_bits >>= count;
        m_count -= count;
        return value;
    }

    template <std::size_t symbolCount>
    std::uint32_t readSymbol(const Code<symbolCount>& codes)
    {
        return codes.symbols[readPlace(codes.count)];
    }

    KTCode getCode() const { return m_code; } // of the input; bits beyond its end are 0
    KTCode finish() { return m_input.flush(); }

private:
    // Reads a code and tells its place in their order.
    std::uint32_t readPlace(const std::array<std::uint16_t, maxCodeLength + 1>& counts)
    {
        std::uint32_t code = 0;
        std::uint32_t first = 0; // code of this length
        std::uint32_t place = 0; // of that first one
        // With lengthCode the stored bits 1, 0, 1 invert to 0, 1, 0. Length 2 has one code, 0, so
        // 01 is too high; place becomes 1 and first becomes 2. At length 3 the code is 2, which
        // gives place 1 + 2 - 2 = 1.
        for (std::size_t length = 1; length <= maxCodeLength; ++length) {
            code = (code << 1) | (read(1) ^ 1);
            if (code < first + counts[length])
                return place + code - first;
            place += counts[length];
            first = (first + counts[length]) << 1;
        }
        return 0; // never comes: the codes are complete
    }

    KTFileBuffer m_input;
    std::uint32_t m_bits = 0;
    int m_count = 0;
    KTCode m_code;
};

} // namespace

std::uint64_t getLargestExpansion()
{
    // The setting is read once per process, and values below 1 count as 1 megabyte.
    static const std::uint64_t bytes = [] {
        const std::int32_t megabytes = GetAppDefaultInt(u"Files", u"MaxExpandedMegabytes", 1024);
        return static_cast<std::uint64_t>(std::max(megabytes, 1)) << 20;
    }();
    return KTExpansionLimit::getRest(bytes);
}

KTExpansionLimit::KTExpansionLimit()
    : m_left(getLargestExpansion())
    , m_outer(std::exchange(current, this))
{
}

void KTExpansionLimit::take(std::uint64_t bytes)
{
    // Outer limits are charged too, so the bytes stay counted when an inner one ends. The rest
    // stops at 0.
    for (KTExpansionLimit* limit = current; limit; limit = limit->m_outer)
        limit->m_left -= std::min(bytes, limit->m_left);
}

KTCode explode(KTFileBase& input, KTFileBase& output, std::uint64_t maxLength)
{
    BitReader reader(input);
    const bool hasCodedLiterals = reader.read(8) == 1;
    auto distanceBits = static_cast<int>(reader.read(8));
    if (distanceBits < 4 || distanceBits > 6)
        return KTRStoreError(codes::invalidFileHandle);

    std::array<std::byte, windowSize> window; // the last bytes, in a ring
    std::uint64_t total = 0;
    auto put = [&](std::byte value) {
        // The window goes out each time it is full, so output may already have been written when a
        // later step fails.
        window[total++ % windowSize] = value;
        return total % windowSize == 0 ? output.write(window.data(), windowSize) : success;
    };
    while (true) {
        if (reader.read(1) == 0) {
            const std::uint32_t literal = hasCodedLiterals ? reader.readSymbol(literalCode) : reader.read(8);
            TRY(put(static_cast<std::byte>(literal)));
        } else {
            const std::uint32_t symbol = reader.readSymbol(lengthCode);
            std::size_t length = lengthBase[symbol] + reader.read(lengthExtraBits[symbol]);
            if (length == endMark)
                break;
            // Repetitions of two bytes have only 2 low bits and reach back at most 256 bytes. With
            // 6 low bits the farthest distance is 63 * 64 + 63 + 1 = 4096, the whole window.
            const int lowBits = length == 2 ? 2 : distanceBits;
            std::size_t distance = reader.readSymbol(distanceCode) << lowBits;
            distance += reader.read(lowBits) + 1;
            // Without this, bytes of the window that were never filled would be copied.
            if (distance > total)
                return KTRStoreError(codes::invalidFileHandle);
            // Goes byte by byte because a repetition may overlap its own output: distance 1 and
            // length 5 repeat the last byte five times.
            for (; length > 0; --length)
                TRY(put(window[(total - distance) % windowSize]));
        }
        // Also ends the loop on truncated input, which would otherwise supply zeros for ever.
        if (reader.getCode().failed())
            return KTRStoreError(codes::invalidFileHandle);
        // Nothing is charged before the end mark, so the default maxLength still equals the limit
        // here and gets its own error code.
        if (total > maxLength)
            return KTRStoreError(maxLength == getLargestExpansion() ? codes::expandsTooFar : codes::invalidFileHandle);
    }
    if (reader.getCode().failed())
        return KTRStoreError(codes::invalidFileHandle);
    KTExpansionLimit::take(total);
    // What the last full window left over; nothing if the total is a multiple of 4096.
    TRY(output.write(window.data(), total % windowSize));
    return reader.finish();
}

KTCode KTCompressor::uncompress(KTFileBase& input, KTFileBase& output)
{
    TRY(input.seek(0));
    TRY(output.seekToEnd());
    return explode(input, output);
}
