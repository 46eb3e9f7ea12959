#include "Target.h"

#include "ktlib/archive/TLVDescriptor.h"
#include "ktlib/files/KTMemFile.h"

// Values may be streams themselves.
static void readRecords(TLVDescriptor& stream, int depth)
{
    std::uint16_t tag = 0;
    std::uint16_t length = 0;
    while (PeekTLV(stream, tag, length).succeeded()) {
        MemoryHandle value;
        KTMemFile output;
        TLVDescriptor inner;
        switch (tag % 3) {
        case 0:
            (void)explodeRecords(stream, tag, output);
            break;
        case 1:
            (void)SeekTLV(stream, static_cast<std::uint16_t>(tag + 1));
            break;
        }
        if (ReadTLV(stream, tag, value).succeeded() && depth < 5 && OpenTLVBlock(std::move(value), inner).succeeded())
            readRecords(inner, depth + 1);
    }
}

void readInput(std::span<const std::byte> input)
{
    TLVDescriptor stream;
    if (OpenTLVBlock({input.begin(), input.end()}, stream).succeeded())
        readRecords(stream, 0);
}
