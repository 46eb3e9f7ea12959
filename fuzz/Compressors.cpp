/*
 * Unpacks the input with both decompressors, whose failure is fine, then compresses it and demands
 * the same bytes back.
 */
#include "Target.h"

#include "ktlib/archive/KTImplode.h"
#include "ktlib/archive/KTZCompressor.h"
#include "ktlib/files/KTMemFile.h"

// With both ends given for each range, a difference in length also counts as unequal.
static bool isSame(const KTMemFile& a, std::span<const std::byte> b)
{
    return std::equal(a.getContent().begin(), a.getContent().end(), b.begin(), b.end());
}

void readInput(std::span<const std::byte> input)
{
    KTMemFile file(std::vector(input.begin(), input.end()));
    KTMemFile expanded;
    (void)explode(file, expanded);
    std::uint64_t length = 0;
    (void)KTZCompressor().decompress(file, 0, input.size(), expanded, length);
    // Bounds the growth: 10 bytes of input may leave at most 13000.
    if (expanded.getLength() > input.size() * 1300)
        __builtin_trap();

    // What is written must come back, whatever it is.
    KTMemFile piece;
    KTMemFile backAgain;
    std::uint32_t pieceLength = 0;
    // The order matters, as compress sets the pieceLength that decompress reads.
    if (KTZCompressor().compress(&file, 0, input.size(), piece, pieceLength, KTZCompressor::Encipher::yes).failed()
        || KTZCompressor().decompress(piece, 0, pieceLength, backAgain, length).failed() || !isSame(backAgain, input))
        __builtin_trap();
}
