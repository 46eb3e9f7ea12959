#pragma once

#include "ktlib/files/KTFileBase.h"

// The "implode" form of the oldest files: bytes as they are or as codes of 4 to 13 bits, and repetitions of what
// stood up to 4096 bytes before. It expands to less than 200 times its length.

// From where the input stands to its end.
KTCode implode(KTFileBase& input, KTFileBase& output);
// One imploded block, from where the input stands; afterwards it stands behind the block. Damaged input, and more
// output than `maxLength`, answer invalidFileHandle.
KTCode explode(KTFileBase& input, KTFileBase& output, std::uint64_t maxLength = UINT64_MAX);

// Whole streams in that form.
class KTCompressor {
public:
    static KTCode compress(KTFileBase& input, KTFileBase& output); // to where the output stands
    static KTCode uncompress(KTFileBase& input, KTFileBase& output); // to the output's end
};
