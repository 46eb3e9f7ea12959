/*
 * Copies the bytes into a memory file and steps through its records, so the caller's span may go
 * away afterwards. next() opens a record, and the templates in the header then read its values in
 * order.
 */
#include "plugins/pagereader/RecordReader.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

namespace pages {

KTCode storeDamageError() { return KTRStoreError(codes::notSupported); }

RecordReader::RecordReader(std::span<const std::byte> bytes)
    : m_file(std::vector(bytes.begin(), bytes.end()))
{
}

KTResult<PageRecordType> RecordReader::next()
{
    if (std::exchange(m_isInRecord, false))
        TRY(m_archive.skipRestOfRecord(0, m_length));
    KTRecordType type;
    std::uint16_t version = 0;
    if (const KTCode code = m_archive.loadTSLVHeader(type, version, m_length); code.failed())
        return KTRStoreError(code);
    if (version != pageFormatVersion)
        return KTRStoreError(codes::versionMismatch);
    m_isInRecord = true;
    return type.as<PageRecordType>();
}

KTResult<std::vector<std::byte>> RecordReader::readRest()
{
    // The length is stored in the file, so the file's size caps it before memory is taken.
    std::vector<std::byte> bytes(std::min<std::uint64_t>(m_archive.getNBytesLeftInRecord(), m_file.getLength()));
    TRY(m_archive.loadBlock(bytes.data(), bytes.size()));
    return bytes;
}

} // namespace pages
