/*
 * Copies between any two streams in blocks of at most 64 KB, using only their virtual methods.
 */
#include "ktlib/files/KTFileBase.h"

KTResult<std::uint64_t> KTFileBase::seekToEnd()
{
    std::uint64_t length = getLength();
    TRY(seek(length));
    return length;
}

KTCode KTFileBase::copyTo(KTFileBase& target, std::uint64_t length)
{
    std::vector<std::byte> buffer(static_cast<std::size_t>(std::min<std::uint64_t>(length, 65536)));
    while (length > 0) {
        std::size_t done = 0;
        const KTCode code =
            read(buffer.data(), static_cast<std::size_t>(std::min<std::uint64_t>(length, buffer.size())), done);
        // Writes what arrived before looking at the code. If 100000 bytes are wanted and 70000
        // exist, 65536 and 4464 are written, then endOfFile is returned.
        if (done > 0)
            TRY(target.write(buffer.data(), done));
        TRY(code);
        length -= done;
    }
    return success;
}

KTCode KTFileBase::copyEntireStreamTo(KTFileBase& target)
{
    TRY(seek(0));
    return copyTo(target, getLength());
}
