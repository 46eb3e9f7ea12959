/*
 * Reads and writes the pieces that the stored parameter objects have in common: record headers,
 * empty end records, group paths and references to documents. Each store function has a load
 * function that reads the same items in the same order, so a change to one needs the same change
 * in the other.
 */
#include "print/parameters/DSParameterRecords.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "print/records/DSGroupPath.h"
#include "reportdef/containers/document/RDReportDocument.h"

KTCode openParameterRecord(KTRecordArchive& archive, DSParameterRecord type, std::uint16_t newestVersion)
{
    // The call demands a place for the length, but nothing here uses it.
    std::uint32_t length = 0;
    return archive.loadNextRecordHeader(type, newestVersion, DSParameterRecord::endOfStream, length);
}

KTCode storeEndRecord(KTRecordArchive& archive, DSParameterRecord type)
{
    TRY(archive.startRecord(type, parameterRecordVersion, 0));
    return archive.endRecord();
}

KTCode loadEndRecord(KTRecordArchive& archive, DSParameterRecord type)
{
    TRY(openParameterRecord(archive, type));
    return archive.skipRestOfRecord();
}

// The numbers start with a 0 for the level of the report.
KTCode storeGroupPath(KTRecordArchive& archive, const DSGroupPath& path)
{
    // The count leaves out the leading 0, so a path with two levels is written as 2 followed by
    // three numbers.
    TRY(archive.store(path.getNLevels()));
    for (std::size_t level = 0; level <= path.getNLevels(); ++level)
        TRY(archive.store(path.getAt(level)));
    return success;
}

KTCode loadGroupPath(KTRecordArchive& archive, DSGroupPath& path)
{
    std::uint16_t levelCount = 0;
    TRY(archive.loadCount(levelCount, sizeof(std::uint32_t)));
    path.setNLevels(levelCount);
    // Reads one number more than the count, so even a path without levels has one. The index is
    // wider than the count, because a 16-bit one could never exceed 65535 and end the loop.
    for (std::size_t level = 0; level <= levelCount; ++level) {
        std::uint32_t number = 0;
        TRY(archive.load(number));
        path.setAt(level, number);
    }
    return success;
}

// The archive's own document takes just a flag. Another one is written as the flag and its child
// ID, and null can't be stored.
KTCode storeDocumentRef(KTRecordArchive& archive, const RDReportDocument* document)
{
    if (!document)
        return KTRStoreError(codes::notSupported);
    const bool isArchiveDocument = document == archive.getDocument();
    TRY(archive.store(isArchiveDocument));
    return isArchiveDocument ? success : archive.store(document->getChildID());
}

KTResult<RDReportDocument*> loadDocumentRef(KTRecordArchive& archive)
{
    KTDoc* document = archive.getDocument();
    bool isArchiveDocument = false;
    TRY(archive.load(isArchiveDocument));
    if (!isArchiveDocument) {
        std::uint32_t childId = 0;
        TRY(archive.load(childId));
        document = document ? document->childFromID(childId) : nullptr;
    }
    // An ID that leads to no document and a document without a definition are both refused.
    if (!document || !RDReportDocument::of(*document).hasDefinition())
        return KTRStoreError(codes::versionMismatch);
    return RDReportDocument::of(document);
}
