#pragma once

#include "ktlib/files/KTFileBase.h"

// The "implode" form of the oldest files: bytes as they are or as codes of 4 to 13 bits, and repetitions of data up to
// 4096 bytes back. It expands to less than 200 times its length.

// The most bytes to which one part of a file may expand: a setting, so that a small file can't fill the memory.
std::uint64_t getLargestExpansion();

// Expands the block at the input's position and leaves the input after it. Damaged input, and more output than
// `maxLength`, return invalidFileHandle.
KTCode explode(KTFileBase& input, KTFileBase& output, std::uint64_t maxLength = getLargestExpansion());

// Whole streams in that form.
class KTCompressor {
public:
    static KTCode uncompress(KTFileBase& input, KTFileBase& output); // to the output's end
};
