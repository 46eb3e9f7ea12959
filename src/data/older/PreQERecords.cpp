/*
 * Turns a stream of tagged records into values whose lengths are checked. Callers either test the
 * next record and demand it, or let a search move on to a later one. Reading consumes the record,
 * so calls have to follow the order of the stream. A record that can't be read or skipped ends in
 * notSupported.
 */
#include "data/older/PreQERecords.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "messages/database.h"
#include "messages/ktlib.h"

KTCode refuseOlderRecords(std::source_location at) { return KTRStoreError(codes::notSupported, {}, {}, at); }

KTCode refuseOlderSource(KTCode code) { return KTRStoreError(code, KTRStoreError(codes::olderSourceMissing, code)); }

// An offset past the end gives an empty span, and a length past it is cut: offset 6 with length 4
// in a record of 8 bytes gives the last 2. The span points into the record and must not outlive
// it.
std::span<const std::byte> PreQERecord::getBytes(std::size_t offset, std::size_t length) const
{
    const std::span<const std::byte> rest = std::span(bytes).subspan(std::min(offset, bytes.size()));
    return rest.first(std::min(length, rest.size()));
}

std::string_view PreQERecord::getNarrowText(std::size_t offset, std::size_t length) const
{
    const std::span<const std::byte> field = getBytes(offset, length);
    const std::string_view text(reinterpret_cast<const char*>(field.data()), field.size());
    return text.substr(0, text.find('\0'));
}

KTString PreQERecord::getText(std::size_t offset, std::size_t length) const
{
    return MakeStringFromMBCS(getNarrowText(offset, length));
}

PreQETag PreQERecordReader::peek() const
{
    std::uint16_t tag = 0;
    std::uint16_t length = 0;
    return PeekTLV(m_stream, tag, length).succeeded() ? PreQETag {tag} : PreQETag::none;
}

bool PreQERecordReader::seek(PreQETag tag) { return SeekTLV(m_stream, static_cast<std::uint16_t>(tag)).succeeded(); }

KTCode PreQERecordReader::skip(std::size_t count)
{
    for (; count > 0; --count) {
        if (SkipTLV(m_stream).failed())
            return refuseOlderRecords();
    }
    return success;
}

KTResult<PreQERecord> PreQERecordReader::readAny()
{
    PreQERecord record;
    std::uint16_t tag = 0;
    if (ReadTLV(m_stream, tag, record.bytes).failed())
        return refuseOlderRecords();
    return record;
}

// The tag is tested before anything is consumed, so another record stays in the stream. One that
// is too short has been consumed when this fails.
KTResult<PreQERecord> PreQERecordReader::read(PreQETag tag, std::size_t leastLength)
{
    if (!isNext(tag))
        return refuseOlderRecords();
    PreQERecord record = TRY(readAny());
    if (record.bytes.size() < leastLength)
        return refuseOlderRecords();
    return record;
}

KTResult<KTString> PreQERecordReader::readTextIfNext(PreQETag tag)
{
    return isNext(tag) ? TRY(readAny()).getText() : KTString();
}

KTResult<PreQERecord> PreQERecordReader::find(PreQETag tag, std::size_t leastLength)
{
    while (seek(tag)) {
        if (PreQERecord record = TRY(readAny()); record.bytes.size() >= leastLength)
            return record;
    }
    return refuseOlderRecords();
}

KTResult<KTString> PreQERecordReader::findText(PreQETag tag) { return TRY(find(tag)).getText(); }
