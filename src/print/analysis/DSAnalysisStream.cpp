/*
 * Writes and reads one list as a document stream of its own. The caller supplies a function for a
 * single entry, while this code handles the opening count, the closing record and the compression.
 * Entries carry no number in the stream, so they are loaded in the order in which they were
 * stored.
 */
#include "print/analysis/DSAnalysisStream.h"

#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "messages/ktlib.h"
#include "platform/files/Access.h"
#include "reportdef/containers/document/RDReportDocument.h"

static constexpr std::uint16_t analysisStreamVersion = 0x0700;

KTCode DSAnalysisStream::write(KTDoc& document, std::uint32_t number, std::size_t count, const StoreEntry& store) const
{
    // The count is stored in 16 bits: of 70,000 entries the first 65,535 are written.
    count = std::min(count, maxEntries);
    // As a lambda, it destroys the archive and the file at each early return, before the stream is
    // removed below.
    auto writeAll = [&]() -> KTCode {
        const auto file =
            document.openStream(number, plat::access::create | plat::access::readWrite | plat::access::exclusive, name);
        if (!file)
            return KTRStoreError(codes::memoryFull);
        KTRecordArchive archive(*file, analysisStreamVersion, RDReportDocument::savedDataFormat, &document);
        TRY(archive.storeStreamHeader());
        TRY(archive.startRecord(start, analysisRecordVersion, 1));
        TRY(storeCount(archive, count, maxEntries));
        TRY(archive.endRecord());
        for (std::size_t index = 0; index < count; ++index)
            TRY(store(archive, index));
        TRY(storeRecord(archive, {end, analysisRecordVersion, 0}, this));
        TRY(archive.compress());
        return file->close();
    };
    const KTCode code = writeAll();
    // The result of the removal is ignored so that the caller gets the first error.
    if (code.failed())
        (void)document.removeStream(number, name);
    return code;
}

KTCode DSAnalysisStream::read(const KTRecordArchive& outer, std::uint32_t number, const LoadEntry& load) const
{
    const auto file = outer.getDocument()->openStream(number, plat::access::exclusive, name);
    if (!file)
        return success;
    KTRecordArchive archive(*file, analysisStreamVersion, outer.getSavedDataFormat(), outer.getDocument());
    archive.hasNarrowSavedTexts = outer.hasNarrowSavedTexts;
    if (archive.isCompressed())
        TRY(archive.loadStreamHeader());
    std::uint16_t version = analysisRecordVersion;
    std::uint32_t length = 0;
    std::uint16_t count = 0;
    TRY(archive.loadNextRecordHeader(start, version, end, length));
    TRY(archive.loadCountOfRecords(count));
    TRY(archive.skipRestOfRecord());
    // The count alone ends the loop; the closing record is not read.
    for (; count > 0; --count)
        TRY(load(archive));
    return success;
}
