/*
 * Reads tagged records whole from a stream, checks their tag and length and lets callers take
 * their values one by one, with a look ahead for optional records and runs.
 */
#include "older/tagged/RDOldRecords.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/locale/CodePages.h"

KTString RDOldRecord::text(std::size_t length)
{
    std::string_view bytes(reinterpret_cast<const char*>(value.data()), size());
    // The position is capped because substr throws beyond the end; the text is then empty.
    bytes = bytes.substr(std::min(m_position, size()), length);
    bytes = bytes.substr(0, bytes.find('\0'));
    // A fixed field is passed in full: text(5) may return two characters but still moves on by 5.
    // Otherwise the text and its terminator are passed.
    skip(length == anyLength ? bytes.size() + 1 : length);
    return plat::fromNarrow(bytes);
}

KTCode refuseOldRecord(std::source_location place) { return KTRStoreError(codes::invalidTaggedRecord, {}, {}, place); }

bool RDOldRecords::isNext(RDOldTag wanted)
{
    std::uint16_t tag = 0;
    std::uint16_t length = 0;
    return PeekTLV(stream, tag, length).succeeded() && RDOldTag {tag} == wanted;
}

KTResult<RDOldRecord> RDOldRecords::readAny()
{
    RDOldRecord record;
    std::uint16_t tag = 0;
    if (const KTCode code = ReadTLV(stream, tag, record.value); code.failed())
        return code == codes::endOfFile ? refuseOldRecord() : code;
    record.tag = RDOldTag {tag};
    return record;
}

KTResult<RDOldRecord> RDOldRecords::read(RDOldTag tag, std::initializer_list<std::size_t> lengths)
{
    RDOldRecord record = TRY(readAny());
    // Without lengths, any size is accepted.
    if (record.tag != tag || (lengths.size() > 0 && std::ranges::count(lengths, record.size()) == 0))
        return refuseOldRecord();
    return record;
}

KTResult<KTString> RDOldRecords::readText(RDOldTag tag) { return TRY(read(tag)).text(); }

KTResult<KTString> RDOldRecords::readOptionalText(RDOldTag tag)
{
    if (!isNext(tag))
        return KTString();
    return readText(tag);
}

KTCode RDOldRecords::skipRun(RDOldTag tag)
{
    while (isNext(tag))
        TRY(SkipTLV(stream));
    return success;
}
