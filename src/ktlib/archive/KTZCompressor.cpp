/*
 * Packs input into a piece, which is a 16-byte header and a zlib stream that may be enciphered,
 * and unpacks runs of such pieces. Writing puts down a provisional header, gathers blocks through
 * readInput, and compresses with libdeflate if the input ends before 1 MiB, otherwise in steps
 * with zlib; then it goes back to fill in the lengths. Reading chooses by the lengths in the
 * header, as either library can read what the other wrote. decompressOnce puts a store of recent
 * results in front of this.
 */
#include "ktlib/archive/KTZCompressor.h"

#include "ktlib/archive/KTExpansionLimit.h"
#include "ktlib/archive/KTImplode.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"
#include "platform/system/RecentResults.h"

#include <libdeflate.h>
#include <zlib.h>

namespace {

struct PieceHeader {
    std::uint16_t mark = 0x5A4B;
    std::uint16_t isEnciphered = 0;
    std::uint32_t compressedLength = 0; // behind this header
    std::uint64_t length = 0;
};
// The struct is written and read as raw memory, so its layout is the format: 2 + 2 + 4 + 8 bytes
// without padding.
static_assert(sizeof(PieceHeader) == 16);

// The method's own bound; what claims to hold more is damaged.
constexpr std::uint64_t maxRatio = 1032;

// Ends zlib's state however the function is left.
struct Deflater : z_stream {
    // Value-initializing the base leaves zlib's allocator hooks null, which selects its defaults.
    // If deflateInit fails, the constructor throws and the destructor doesn't run, so deflateEnd
    // never sees a state that wasn't made.
    Deflater()
        : z_stream()
    {
        if (deflateInit(this, Z_DEFAULT_COMPRESSION) != Z_OK)
            throw std::bad_alloc();
    }
    ~Deflater() { deflateEnd(this); }
};
struct Inflater : z_stream {
    Inflater()
        : z_stream()
    {
        if (inflateInit(this) != Z_OK)
            throw std::bad_alloc();
    }
    ~Inflater() { inflateEnd(this); }
};

// Memory may be there the next time, so a thread keeps only what could be made.
template <typename T>
T* requireMade(T* made)
{
    if (!made)
        throw std::bad_alloc();
    return made;
}

// zlib keeps only the pointer, so the bytes must stay in place until avail_in has fallen to 0. The
// count is narrowed to uInt, so a span must stay below 4 GiB.
void setInput(z_stream& stream, std::span<std::byte> bytes)
{
    stream.next_in = reinterpret_cast<Bytef*>(bytes.data());
    stream.avail_in = static_cast<uInt>(bytes.size());
}

void setOutput(z_stream& stream, std::span<std::byte> bytes)
{
    stream.next_out = reinterpret_cast<Bytef*>(bytes.data());
    stream.avail_out = static_cast<uInt>(bytes.size());
}

// Takes a third of the time that compressing in steps takes.
std::vector<std::byte> compressAtOnce(std::span<const std::byte> plain)
{
    constexpr int usualLevel = 6;
    struct Free {
        void operator()(libdeflate_compressor* compressor) const { libdeflate_free_compressor(compressor); }
    };
    thread_local const std::unique_ptr<libdeflate_compressor, Free> compressor(
        requireMade(libdeflate_alloc_compressor(usualLevel)));
    std::vector<std::byte> packed(libdeflate_zlib_compress_bound(compressor.get(), plain.size()));
    packed.resize(libdeflate_zlib_compress(compressor.get(), plain.data(), plain.size(), packed.data(), packed.size()));
    return packed;
}

// Returns nothing unless the bytes hold exactly that many.
std::optional<std::vector<std::byte>> decompressAtOnce(std::span<const std::byte> packed, std::size_t length)
{
    struct Free {
        void operator()(libdeflate_decompressor* decompressor) const { libdeflate_free_decompressor(decompressor); }
    };
    thread_local const std::unique_ptr<libdeflate_decompressor, Free> decompressor(
        requireMade(libdeflate_alloc_decompressor()));
    std::vector<std::byte> plain(length);
    std::size_t used = 0;
    // Given no place for the actual length, libdeflate fails when the output falls short of
    // `length`, just as it does when there is more. Bytes left behind the zlib stream show only in
    // `used`.
    const libdeflate_result result = libdeflate_zlib_decompress_ex(
        decompressor.get(), packed.data(), packed.size(), plain.data(), plain.size(), &used, nullptr);
    return result == LIBDEFLATE_SUCCESS && used == packed.size() ? std::optional(std::move(plain)) : std::nullopt;
}

constexpr std::size_t mostAtOnce = 1 << 20;

} // namespace

KTCode KTZCompressor::readInput(std::span<std::byte> buffer, std::size_t& done)
{
    const std::size_t count = static_cast<std::size_t>(std::min<std::uint64_t>(buffer.size(), m_inputLeft));
    done = 0;
    // Without an input file m_inputLeft is 0, so the null pointer below isn't reached.
    if (count == 0)
        return success;
    const KTCode code = m_input->read(buffer.data(), count, done);
    m_inputLeft -= done;
    return code == codes::endOfFile ? KTRStoreError(code) : code;
}

KTCode KTZCompressor::compress(KTFileBase* input, std::uint64_t offset, std::uint64_t length, KTFileBase& output,
    std::uint32_t& compressedLength, Encipher encipher, const KTCipherKey& key, const KTCipherVector& vector)
{
    compressedLength = 0;
    m_input = input;
    m_inputLeft = input ? length : 0;
    if (input)
        TRY(input->seek(offset));

    const std::uint64_t start = output.getPosition();
    PieceHeader header {.isEnciphered = encipher == Encipher::yes};
    TRY(output.write(&header, sizeof header)); // once more when the lengths are known

    KTCipher cipher(KTCipher::Direction::encipher, key, vector);
    // Enciphers in place. The cipher runs on from call to call, so the calls must follow the order
    // of the bytes.
    auto write = [&](std::span<std::byte> made) -> KTCode {
        if (header.isEnciphered)
            TRY(cipher.apply(made));
        return output.write(made.data(), made.size());
    };
    // Asked before the first read, because the default returns m_inputLeft, which falls with each
    // block.
    const std::uint64_t total = getInputLength();
    std::vector<std::byte> plain;
    bool isLast = false;
    // Appends one block to `plain` and cuts off what wasn't filled. A short block isn't the end;
    // only a read of 0 bytes is.
    auto readBlock = [&]() -> KTCode {
        const std::size_t start = plain.size();
        std::size_t done = 0;
        plain.resize(start + getBlockSize());
        TRY(readInput(std::span(plain).subspan(start), done));
        plain.resize(start + done);
        isLast = done == 0;
        header.length += done;
        showProgress(header.length, total);
        return success;
    };

    // With blocks of 32768 bytes, 32 full ones reach 1 MiB and end this loop with isLast still
    // false, even if nothing follows. The steps below then find the end themselves.
    while (!isLast && plain.size() < mostAtOnce)
        TRY(readBlock());
    if (isLast) {
        std::vector<std::byte> packed = compressAtOnce(plain);
        TRY(write(packed));
    } else {
        Deflater deflater;
        setInput(deflater, plain);
        std::vector<std::byte> packed(getBlockSize());
        for (int status = Z_OK; status != Z_STREAM_END;) {
            // `plain` may be refilled only when zlib has used it up, as next_in points into it.
            // The last read leaves it empty, and Z_FINISH then drains what zlib still holds, in
            // several rounds if that is more than `packed` takes.
            if (deflater.avail_in == 0 && !isLast) {
                plain.clear();
                TRY(readBlock());
                setInput(deflater, plain);
            }
            setOutput(deflater, packed);
            status = deflate(&deflater, isLast ? Z_FINISH : Z_NO_FLUSH);
            TRY(write(std::span(packed).first(packed.size() - deflater.avail_out)));
        }
    }

    const std::uint64_t end = output.getPosition();
    // The caller gets the length with the header, the header the length without it: 100 packed
    // bytes give 116 and 100. The larger one must fit 32 bits.
    if (end - start > UINT32_MAX)
        return KTRStoreError(codes::notSupported);
    header.compressedLength = static_cast<std::uint32_t>(end - start - sizeof header);
    TRY(output.seek(start));
    TRY(output.write(&header, sizeof header));
    TRY(output.seek(end));
    compressedLength = static_cast<std::uint32_t>(end - start);
    return success;
}

KTCode KTZCompressor::decompress(KTFileBase& input, std::uint64_t offset, std::uint64_t length, KTFileBase& output,
    std::uint64_t& writtenLength, const KTCipherKey& key, const KTCipherVector& vector)
{
    writtenLength = 0;
    TRY(input.seek(offset));
    const std::uint64_t start = TRY(output.seekToEnd());
    bool isDone = false;
    // Until isDone is set, leaving the function cuts the output back to its old end, which also
    // drops pieces that were sound.
    const KTAtEnd end([&] {
        if (!isDone && (output.setLength(start).failed() || output.seek(start).failed()))
            KTRIgnoreError(); // the caller needs the first failure
    });
    while (length > 0) {
        TRY(decompressPiece(input, length, output, key, vector));
        // Pieces that each stay within the limit can exceed it together, so the sum is checked as
        // well.
        if (output.getPosition() - start > getLargestExpansion())
            return KTRStoreError(codes::expandsTooFar);
    }
    writtenLength = output.getPosition() - start;
    KTExpansionLimit::take(writtenLength);
    isDone = true;
    return success;
}

// Lowers `left` by what the piece takes.
KTCode KTZCompressor::decompressPiece(
    KTFileBase& input, std::uint64_t& left, KTFileBase& output, const KTCipherKey& key, const KTCipherVector& vector)
{
    PieceHeader header;
    if (left < sizeof header || input.read(&header, sizeof header).failed())
        return KTRStoreError(codes::endOfFile);
    left -= sizeof header;
    // `left` no longer includes the header: with 20 bytes to go, 4 remain, and a compressedLength
    // of 5 is refused. By the ratio, 10 packed bytes may claim at most 10320 plain ones; the
    // product is 64 bits wide and can't overflow.
    const bool isSound = header.mark == PieceHeader().mark && header.isEnciphered <= 1
        && header.compressedLength <= left && header.length <= header.compressedLength * maxRatio;
    if (!isSound)
        return KTRStoreError(codes::invalidFileHandle);
    left -= header.compressedLength;
    if (header.length > getLargestExpansion())
        return KTRStoreError(codes::expandsTooFar);

    // A new cipher for each piece, as in compress; carrying one over would garble the second
    // piece.
    KTCipher cipher(KTCipher::Direction::decipher, key, vector);
    auto read = [&](std::span<std::byte> next) -> KTCode {
        if (const KTCode code = input.read(next.data(), next.size()); code.failed())
            return code == codes::endOfFile ? KTRStoreError(code) : code;
        return header.isEnciphered ? cipher.apply(next) : success;
    };
    // Both lengths count, because 1 MiB of packed bytes may claim 1032 MiB. Larger pieces pass
    // through two buffers of one block each.
    const bool isSmall = header.compressedLength <= mostAtOnce && header.length <= mostAtOnce;
    std::vector<std::byte> packed(isSmall ? header.compressedLength : getBlockSize());
    if (isSmall) {
        TRY(read(packed));
        const std::optional<std::vector<std::byte>> plain = decompressAtOnce(packed, header.length);
        if (!plain)
            return KTRStoreError(codes::invalidFileHandle);
        TRY(output.write(plain->data(), plain->size()));
        showProgress(header.length, header.length);
        return success;
    }

    Inflater inflater;
    std::vector<std::byte> plain(getBlockSize());
    std::uint64_t packedLeft = header.compressedLength;
    for (int status = Z_OK; status != Z_STREAM_END;) {
        // When the packed bytes run out before the zlib stream ends, inflate can make no progress
        // and returns Z_BUF_ERROR, so a cut piece fails below rather than looping forever.
        if (inflater.avail_in == 0 && packedLeft > 0) {
            const std::span<std::byte> next =
                std::span(packed).first(std::min<std::uint64_t>(packedLeft, packed.size()));
            TRY(read(next));
            packedLeft -= next.size();
            setInput(inflater, next);
        }
        setOutput(inflater, plain);
        status = inflate(&inflater, Z_NO_FLUSH);
        if ((status != Z_OK && status != Z_STREAM_END) || inflater.total_out > header.length)
            return KTRStoreError(codes::invalidFileHandle);
        TRY(output.write(plain.data(), plain.size() - inflater.avail_out));
        showProgress(inflater.total_out, header.length);
    }
    // As strict as decompressAtOnce: a missing plain byte or a packed byte left over means damage.
    if (inflater.total_out != header.length || inflater.avail_in > 0 || packedLeft > 0)
        return KTRStoreError(codes::invalidFileHandle);
    return success;
}

KTResult<std::unique_ptr<KTMemFile>> decompressOnce(
    KTFileBase& input, std::uint64_t offset, std::uint64_t length, const KTCipherKey& key, const KTCipherVector& vector)
{
    constexpr std::uint64_t longestKept = 1 << 16; // longer ones hold records rather than a design
    static plat::RecentResults<std::vector<std::byte>> recent;

    std::vector<std::byte> source; // all that the result depends on
    // Results are looked up by the packed bytes, not by their place, so a changed file doesn't get
    // an old result and equal streams in different files share one.
    if (length <= longestKept) {
        source.reserve(length + key.size() + vector.size());
        source.resize(length);
        TRY(input.seek(offset));
        TRY(input.read(source.data(), source.size()));
        source.insert(source.end(), key.begin(), key.end());
        source.insert(source.end(), vector.begin(), vector.end());
        if (const auto known = recent.find(source)) {
            // decompress isn't called for a known result, so the limit is applied and the size
            // counted here.
            if (known->size() > getLargestExpansion())
                return KTRStoreError(codes::expandsTooFar);
            KTExpansionLimit::take(known->size());
            return std::make_unique<KTMemFile>(known);
        }
    }

    KTMemFile plain;
    std::uint64_t written = 0;
    TRY(KTZCompressor().decompress(input, offset, length, plain, written, key, vector));
    const auto content = std::make_shared<const std::vector<std::byte>>(plain.detach());
    // `source` stays empty when the stream is too long to keep. Only the packed length is bounded:
    // 65536 bytes may still hold some 67 million plain ones.
    if (!source.empty())
        recent.add(source, {}, content, written);
    return std::make_unique<KTMemFile>(content);
}
