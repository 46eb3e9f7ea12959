/*
 * Moves a chart's graph between memory and a report document. Storing serialises the graph, then
 * compresses and enciphers it into a stream of its own; loading undoes those steps and hands the
 * plain bytes to the graph's own parser. The tagged record is a second source, which is only read.
 * A failed load from a stream gives false, one from a record gives an error code.
 */
#include "charts/DSChartInterface.h"

#include "ktlib/archive/KTImplode.h"
#include "ktlib/archive/KTZCompressor.h"
#include "ktlib/archive/TLVDescriptor.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTDoc.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"

static constexpr std::u16string_view graphStreamName = u"CHART";
static constexpr std::uint32_t createGraphStream = 0x1011; // create, exclusive, write
static constexpr std::uint32_t readGraphStream = 0x10; // exclusive, read
static constexpr std::uint16_t oldGraphRecord = 4156;

static bool loadGraphFile(ChartGraph& graph, std::span<const std::byte> bytes)
{
    return graph.load({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

std::vector<std::byte> DSChartInterface::saveGraphToBytes() const
{
    const std::string file = getGraph().save();
    const std::span<const std::byte> bytes = std::as_bytes(std::span(file));
    return {bytes.begin(), bytes.end()};
}

KTCode DSChartInterface::storeGraph(KTDoc& document, std::uint32_t streamNumber, const KTCipherVector& vector) const
{
    const std::unique_ptr<KTOleStreamFile> stream =
        document.openStream(streamNumber, createGraphStream, graphStreamName);
    if (!stream)
        return KTRStoreError(codes::notSupported);
    KTMemFile file(saveGraphToBytes());
    std::uint32_t length = 0;
    TRY(KTZCompressor().compress(&file, 0, file.getLength(), *stream, length, KTZCompressor::Encipher::yes,
        document.getEncryptionKey(), vector));
    // Closing gives the result of the whole store, so a failure at that point still reaches the
    // caller.
    return stream->close();
}

bool DSChartInterface::loadGraph(
    KTDoc& document, std::uint32_t streamNumber, Compression compression, const KTCipherVector& vector)
{
    const std::unique_ptr<KTOleStreamFile> stream = document.openStream(streamNumber, readGraphStream, graphStreamName);
    if (!stream)
        return false;
    KTMemFile file;
    std::uint64_t length = 0;
    // The key and vector go with the zlib form alone, and the vector must be the one that
    // storeGraph was given.
    const KTCode code = compression == Compression::zlib
        ? KTZCompressor().decompress(*stream, 0, stream->getLength(), file, length, document.getEncryptionKey(), vector)
        : KTCompressor::uncompress(*stream, file);
    if (code.failed())
        KTRIgnoreError(); // the report opens all the same
    if (code.failed() || !loadGraphFile(getGraph(), file.getContent()))
        return false;
    // Both flags are cleared last, so a load that fails returns before it touches them.
    getGraph().set(ChartAttribute::needsLayout, false);
    getGraph().set(ChartAttribute::needsLayout3D, false);
    return true;
}

KTCode DSChartInterface::loadGraphFromOldRecord(std::uint32_t length, TLVDescriptor& records)
{
    MemoryHandle bytes;
    if (explodeRecord(records, oldGraphRecord, length, bytes).failed() || !loadGraphFile(getGraph(), bytes))
        return KTRStoreError(codes::invalidTaggedRecord);
    return success;
}
