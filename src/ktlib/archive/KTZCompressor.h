#pragma once

#include "ktlib/archive/KTCipher.h"
#include "ktlib/files/KTFileBase.h"

class KTMemFile;

// Compresses pieces of streams, one after another, and enciphers them when asked to. Each piece is independent and
// begins with a header that gives its lengths and whether it is enciphered, so that reading needs no flag: only the
// key and the vector come from the caller, the same for writing and reading.
//
// A derived compressor may feed input of its own: it overrides readInput and the functions that describe the input, and
// calls compress without a file.
class KTZCompressor {
public:
    enum class Encipher : std::uint16_t { no = 0, yes = 1 };

    KTZCompressor() = default;
    virtual ~KTZCompressor() = default;

    // Reads the input from `offset` and writes at the output's position.
    KTCode compress(KTFileBase* input, std::uint64_t offset, std::uint64_t length, KTFileBase& output,
        std::uint32_t& compressedLength, Encipher = Encipher::no, const KTCipherKey& = {}, const KTCipherVector& = {});
    // Reads all pieces of exactly `length` bytes and appends to the output, which is left at its end. Damaged pieces
    // leave the output as it was.
    KTCode decompress(KTFileBase& input, std::uint64_t offset, std::uint64_t length, KTFileBase& output,
        std::uint64_t& writtenLength, const KTCipherKey& = {}, const KTCipherVector& = {});

protected:
    virtual std::size_t getBlockSize() const { return 32768; } // what is read at once
    virtual std::uint64_t getInputLength() const { return m_inputLeft; } // an estimate, for the progress
    // Returns the number of bytes read; 0 ends the input.
    virtual KTCode readInput(std::span<std::byte> buffer, std::size_t& done);
    virtual void showProgress(std::uint64_t /*done*/, std::uint64_t /*total*/) { }

private:
    KTCode decompressPiece(
        KTFileBase& input, std::uint64_t& left, KTFileBase& output, const KTCipherKey&, const KTCipherVector&);

    KTFileBase* m_input = nullptr;
    std::uint64_t m_inputLeft = 0;
};

// Returns what the pieces hold, to be read from its start. Servers open the same reports again and again, and each has
// a handful of such streams, so what was decompressed recently is kept.
KTResult<std::unique_ptr<KTMemFile>> decompressOnce(
    KTFileBase& input, std::uint64_t offset, std::uint64_t length, const KTCipherKey& = {}, const KTCipherVector& = {});
