/*
 * Writes and reads nested records through one buffer over the target file. A record is written
 * with length zero until endRecord fills it in, and the first failure stops later stores. The
 * searches push the records they find onto m_open, and m_end, the end of the innermost one, bounds
 * the values loaded until that record is closed. Going from writing to reading takes a rewind. A
 * stream begun with storeStreamHeader can be turned into one compressed piece, which
 * loadStreamHeader unpacks into memory and reads in place of the target until endDecompress.
 */
#include "ktlib/archive/KTRecordArchive.h"

#include "ktlib/archive/KTCipher.h"
#include "ktlib/archive/KTZCompressor.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"

// Stores copy values straight from memory. A big-endian machine would write the bytes reversed,
// and padding in a TwipRect would end up in the file.
static_assert(std::endian::native == std::endian::little && sizeof(TwipRect) == 16); // values are stored as they lie

// The header of a stream is a record too, so that plain readers skip it. Its level says what follows: records,
// or one compressed piece. No older stream begins with this type.
static constexpr KTRecordType streamHeader = RecordType::streamHeader;
static constexpr std::uint16_t followedByRecords = 0;
static constexpr std::uint16_t followedByPiece = 1;

KTRecordArchive::KTRecordArchive(
    KTFileBase& file, std::uint16_t version, std::uint16_t savedDataFormat, KTDoc* document)
    : m_target(file)
    , m_file(std::in_place, file)
    , m_start(file.getPosition())
    , m_version(version)
    , m_savedDataFormat(savedDataFormat)
    , m_document(document)
{
    beginReading();
}

// Defined here because the header only declares KTMemFile, and deleting it through the unique_ptr
// needs the full type.
KTRecordArchive::~KTRecordArchive() = default;

// --- Writing

KTCode KTRecordArchive::startRecord(KTRecordType type, std::uint16_t version, std::uint16_t level)
{
    // The length stays zero until endRecord knows it. The record is pushed even if its header
    // couldn't be stored, and endRecord pops before it looks at m_failure, so the pairs stay
    // matched after a failure.
    KTCode code = storeHeader({type, version, level, 0});
    m_open.push_back({.start = m_file->getPosition()});
    return code;
}

KTCode KTRecordArchive::endRecord()
{
    assert(!m_open.empty());
    const std::uint64_t start = m_open.back().start;
    m_open.pop_back();
    TRY(m_failure);

    const std::uint64_t end = m_file->getPosition();
    if (end - start > UINT32_MAX)
        return fail(KTRStoreError(codes::notSupported));
    auto length = static_cast<std::uint32_t>(end - start);
    // The length is the last field of the header and ends where the content starts. Content from
    // 10 to 30 gives the length 20, written at 6.
    const std::uint64_t place = start - sizeof length;
    if (length == 0 || m_file->changeInWindow(place, &length, sizeof length))
        return success;
    // The header can no longer be changed in the buffer. After writing the length, the position
    // must return to the end, or the next store would overwrite this record's content.
    KTCode code = m_file->seek(place);
    if (code.succeeded())
        code = m_file->write(&length, sizeof length);
    if (code.succeeded())
        code = m_file->seek(end);
    return code.failed() ? fail(code) : success;
}

KTCode KTRecordArchive::storeHeader(const Header& header)
{
    // Copied field by field because the struct has padding before the length, which the ten stored
    // bytes lack. loadHeader relies on the same offsets.
    std::array<std::byte, headerSize> bytes;
    std::memcpy(&bytes[0], &header.type, 2);
    std::memcpy(&bytes[2], &header.version, 2);
    std::memcpy(&bytes[4], &header.level, 2);
    std::memcpy(&bytes[6], &header.length, 4);
    return storeBlock(bytes.data(), bytes.size());
}

KTCode KTRecordArchive::store(std::u16string_view text)
{
    TRY(store(static_cast<std::uint32_t>(text.size())));
    return storeBlock(text.data(), text.size() * sizeof(char16_t));
}

KTCode KTRecordArchive::storeCompressed(std::int32_t value)
{
    // For a negative value the right shift gives all ones, which flips the doubled value: -2
    // becomes 0xFFFFFFFC and then 3, while 1 becomes 2. Small negative numbers thus stay short.
    return storeCompressed((static_cast<std::uint32_t>(value) << 1) ^ static_cast<std::uint32_t>(value >> 31));
}

KTCode KTRecordArchive::storeCompressed(std::uint32_t value)
{
    std::array<std::uint8_t, 5> bytes;
    std::size_t count = 0;
    // A set top bit says that another byte follows: 300 (0x12C) gives 0xAC, 0x02. Five bytes
    // suffice, as 32 bits are four groups of seven and four bits more.
    for (; value > 0x7F; value >>= 7)
        bytes[count++] = static_cast<std::uint8_t>(value | 0x80);
    bytes[count++] = static_cast<std::uint8_t>(value);
    return storeBlock(bytes.data(), count);
}

KTCode KTRecordArchive::storeLargeBlock(const void* bytes, std::size_t length)
{
    TRY(m_failure);
    const KTCode code = m_file->write(bytes, length);
    return code.failed() ? fail(code) : success;
}

KTCode KTRecordArchive::fail(KTCode code)
{
    m_file->abort();
    return m_failure = code;
}

KTCode KTRecordArchive::flush()
{
    TRY(m_failure);
    const KTCode code = m_file->flush();
    return code.failed() ? fail(code) : success;
}

KTCode KTRecordArchive::rewind()
{
    // Flushing comes first so that beginReading sees the file's full length. Records that the
    // writer left open have no end and would mislead the searches.
    TRY(flush());
    m_open.clear();
    m_isPending = false;
    TRY(m_file->seek(m_start));
    beginReading();
    return success;
}

// --- Reading: finding records

void KTRecordArchive::beginReading() { m_end = m_streamEnd = m_file->getLength(); }

// Reads the header of the next record before `end`. What can't be a whole record counts as none: plain values may
// follow, or the file was cut.
KTCode KTRecordArchive::loadHeader(Header& header, std::uint64_t end)
{
    // On success the position is at the content. On failure it may have moved, so the callers that
    // go on reading seek back themselves.
    while (m_file->getPosition() + headerSize <= end) {
        std::array<std::byte, headerSize> bytes;
        if (!m_file->readInWindow(bytes.data(), bytes.size()))
            TRY(m_file->read(bytes.data(), bytes.size()));
        header.type = std::bit_cast<KTRecordType>(std::array {bytes[0], bytes[1]});
        std::memcpy(&header.version, &bytes[2], 2);
        std::memcpy(&header.level, &bytes[4], 2);
        std::memcpy(&header.length, &bytes[6], 4);
        if (header.length > end - m_file->getPosition())
            return codes::recordNotFound;

        // A stream header before plain records is passed over and its vector kept, even when the
        // caller only looks ahead. One before a compressed piece is returned like other records,
        // which isCompressed and loadStreamHeader depend on.
        const bool isStreamHeader = header.type == streamHeader && header.length == m_vector.size();
        if (!isStreamHeader || header.level != followedByRecords)
            return success;
        TRY(m_file->read(m_vector.data(), m_vector.size()));
    }
    return codes::recordNotFound;
}

// A reader may stop at the end of its record without closing it. The next search then starts outside it.
std::size_t KTRecordArchive::getSearchDepth() const
{
    // Only counts; open does the closing once a record was found, so a failed search leaves the
    // stack alone. If a record and the last one inside it both end at 50, a search from 50 starts
    // outside both.
    std::size_t depth = m_open.size();
    while (depth > 0 && m_open[depth - 1].end == m_file->getPosition())
        --depth;
    return depth;
}

void KTRecordArchive::open(const Header& header, std::size_t depth)
{
    const std::uint64_t start = m_file->getPosition();
    while (m_open.size() > depth)
        m_open.pop_back();
    m_open.push_back({.start = start, .end = start + header.length, .type = header.type, .version = header.version});
    m_end = m_open.back().end;
    m_isPending = false;
}

KTCode KTRecordArchive::loadNextRecordHeader(
    KTRecordType type, std::uint16_t& version, KTRecordType stopType, std::uint32_t& length, std::uint32_t* consumed)
{
    std::uint64_t start = m_file->getPosition();
    // Checks the version of a record that matches. A refusal returns to where the search began and
    // leaves `version` and the open records as they were.
    auto found = [&](std::uint16_t storedVersion) {
        if (storedVersion > version) {
            TRY(m_file->seek(start));
            return KTRStoreError(codes::versionMismatch);
        }
        version = storedVersion;
        return success;
    };

    // loadTSLVHeader has opened this record and moved past its header, so the header's size is
    // added to `consumed` here, as a search would have done.
    if (isPending() && m_open.back().type == type) {
        TRY(found(m_open.back().version));
        m_isPending = false;
        length = static_cast<std::uint32_t>(m_end - start);
        if (consumed)
            *consumed += headerSize;
        return success;
    }

    const std::size_t depth = getSearchDepth();
    while (true) {
        Header header;
        KTCode code = depth < maxDepth ? loadHeader(header, getEndAt(depth)) : codes::recordNotFound;
        // Tested before the stop type, so a search whose two types are equal still finds the
        // record.
        if (code.succeeded() && header.type == type) {
            TRY(found(header.version));
            open(header, depth);
            length = header.length;
            // Records passed on the way count too: one with 20 bytes of content before the match
            // gives 10 + 20 + 10 = 40.
            if (consumed)
                *consumed += static_cast<std::uint32_t>(m_file->getPosition() - start);
            return success;
        }
        if (code.succeeded() && header.type == stopType)
            code = codes::recordNotFound;
        if (code.failed()) {
            TRY(m_file->seek(start));
            return code;
        }
        TRY(m_file->seek(m_file->getPosition() + header.length));
    }
}

KTCode KTRecordArchive::loadTSLVHeader(KTRecordType& type, std::uint16_t& version, std::uint32_t& length)
{
    const std::uint64_t start = m_file->getPosition();
    const std::size_t depth = getSearchDepth();
    Header header;
    KTCode code = depth < maxDepth ? loadHeader(header, getEndAt(depth)) : codes::recordNotFound;
    if (code.failed()) {
        TRY(m_file->seek(start));
        return code;
    }
    open(header, depth);
    // Set after open, which clears it. It counts only while the position is at the start of the
    // content, and it lets a search find even an empty record again, which getSearchDepth would
    // take as finished.
    m_isPending = true;
    type = header.type;
    version = header.version;
    length = header.length;
    return success;
}

bool KTRecordArchive::isTSLVRecordOfType(KTRecordType type)
{
    // Without this, the first record inside the pending one would be examined instead.
    if (isPending() && m_open.back().type == type)
        return true;
    const std::uint64_t start = m_file->getPosition();
    Header header;
    const bool isOfType = loadHeader(header, getEndAt(getSearchDepth())).succeeded() && header.type == type;
    return m_file->seek(start).succeeded() && isOfType;
}

KTCode KTRecordArchive::skipRestOfRecord()
{
    if (m_open.empty())
        return success;
    const std::uint64_t end = m_open.back().end;
    m_open.pop_back();
    m_end = getEndAt(m_open.size());
    m_isPending = false;
    return m_file->seek(end);
}

// The count is kept by hand in many places and not needed. The length names the record: readers of records inside
// may have stopped anywhere.
KTCode KTRecordArchive::skipRestOfRecord(std::uint32_t, std::uint32_t length)
{
    // A record inside another is shorter by at least its ten-byte header, so at most one open
    // record has this length. If none has it, the innermost one is skipped.
    for (std::size_t depth = m_open.size(); depth > 0; --depth) {
        if (m_open[depth - 1].end - m_open[depth - 1].start == length) {
            while (m_open.size() > depth)
                m_open.pop_back();
            break;
        }
    }
    return skipRestOfRecord();
}

// --- Reading: values

KTCode KTRecordArchive::loadLargeBlock(void* buffer, std::size_t length, std::uint32_t* consumed)
{
    const std::uint64_t start = m_file->getPosition();
    if (start + length > m_end)
        return KTRStoreError(codes::endOfFile);
    if (const KTCode code = m_file->read(buffer, length); code.failed()) {
        (void)m_file->seek(start);
        return code == codes::endOfFile ? KTRStoreError(code) : code;
    }
    if (consumed)
        *consumed += static_cast<std::uint32_t>(length);
    return success;
}

KTCode KTRecordArchive::load(KTString& text, std::uint32_t* consumed)
{
    const std::uint64_t start = m_file->getPosition();
    std::uint32_t count = 0;
    TRY(loadBlock(&count, sizeof count));
    std::array<char16_t, 64> shortText; // as nearly all are
    KTCode code;
    if (count == 0) {
        text.clear();
    } else if (count <= shortText.size()) {
        code = loadBlock(shortText.data(), count * sizeof(char16_t));
        if (code.succeeded())
            text.assign({shortText.data(), count});
    } else if (count <= (m_end - m_file->getPosition()) / sizeof(char16_t)) {
        // Reached only when the record has room for the units, so a damaged count can't demand a
        // huge string. With 100 bytes left, which hold 50 units, a count of 70 fails before this.
        std::u16string units(count, u'\0');
        code = loadBlock(units.data(), count * sizeof(char16_t));
        if (code.succeeded())
            text = std::move(units);
    } else {
        code = KTRStoreError(codes::endOfFile);
    }
    if (code.failed()) {
        (void)m_file->seek(start);
        return code;
    }
    if (consumed)
        *consumed += static_cast<std::uint32_t>(m_file->getPosition() - start);
    return success;
}

KTCode KTRecordArchive::loadCompressed(std::uint32_t& value, std::uint32_t* consumed)
{
    const std::uint64_t start = m_file->getPosition();
    std::uint64_t result = 0;
    KTCode code;
    for (int shift = 0; shift < 35 && code.succeeded(); shift += 7) {
        std::uint8_t byte = 0;
        code = load(byte);
        result |= static_cast<std::uint64_t>(byte & 0x7F) << shift;
        // 0xAC, 0x02 gives 44 + (2 << 7) = 300. The sum has 64 bits so that a fifth byte above
        // 0x0F shows as too large; the loop then ends without a value, as it does when the fifth
        // byte announces a sixth.
        if (code.succeeded() && byte <= 0x7F && result <= UINT32_MAX) {
            value = static_cast<std::uint32_t>(result);
            if (consumed)
                *consumed += static_cast<std::uint32_t>(m_file->getPosition() - start);
            return success;
        }
    }
    (void)m_file->seek(start);
    return code.failed() ? code : KTRStoreError(codes::invalidTaggedRecord);
}

KTCode KTRecordArchive::loadCompressed(std::int32_t& value, std::uint32_t* consumed)
{
    std::uint32_t number = 0;
    TRY(loadCompressed(number, consumed));
    // Undoes the alternation: an odd number gets its bits flipped, so 3 gives 1 and then -2, while
    // 2 gives 1.
    value = static_cast<std::int32_t>((number >> 1) ^ (0 - (number & 1)));
    return success;
}

KTCode KTRecordArchive::loadCompressed(std::int16_t& value, std::uint32_t* consumed)
{
    return loadNarrowed<std::int32_t>(value, consumed);
}

KTCode KTRecordArchive::loadCompressed(std::uint16_t& value, std::uint32_t* consumed)
{
    return loadNarrowed<std::uint32_t>(value, consumed);
}

template <typename Wide, typename T>
KTCode KTRecordArchive::loadNarrowed(T& value, std::uint32_t* consumed)
{
    const std::uint64_t start = m_file->getPosition();
    Wide number = 0;
    // The writer widened the number, so it is read wide and then checked: 70000 doesn't fit 16
    // bits and is refused. `consumed` isn't passed on, since a refused number must not count.
    TRY(loadCompressed(number));
    if (!std::in_range<T>(number)) {
        TRY(m_file->seek(start));
        return KTRStoreError(codes::invalidTaggedRecord);
    }
    value = static_cast<T>(number);
    if (consumed)
        *consumed += static_cast<std::uint32_t>(m_file->getPosition() - start);
    return success;
}

KTCode KTRecordArchive::loadCount(std::uint32_t& count, std::size_t entrySize, std::uint32_t* consumed)
{
    return loadCheckedCount(count, entrySize, m_end, consumed);
}

KTCode KTRecordArchive::loadCount(std::uint16_t& count, std::size_t entrySize, std::uint32_t* consumed)
{
    return loadCheckedCount(count, entrySize, m_end, consumed);
}

KTCode KTRecordArchive::loadCountOfRecords(std::uint16_t& count, std::uint32_t* consumed)
{
    // The records lie behind the open one, so the end of the stream is the bound, and a header is
    // the least that one of them takes.
    return loadCheckedCount(count, headerSize, m_streamEnd, consumed);
}

template <typename T>
KTCode KTRecordArchive::loadCheckedCount(T& count, std::size_t entrySize, std::uint64_t end, std::uint32_t* consumed)
{
    const std::uint64_t start = m_file->getPosition();
    T number = 0;
    TRY(load(number));
    // Dividing avoids an overflow of count times size; `entrySize` must not be zero. With 10 bytes
    // left and entries of 4, a count of 3 is refused before the caller makes room for them.
    if (number > (end - m_file->getPosition()) / entrySize) {
        TRY(m_file->seek(start));
        return KTRStoreError(codes::endOfFile);
    }
    count = number;
    if (consumed)
        *consumed += sizeof count;
    return success;
}

// --- Streams

KTCode KTRecordArchive::storeStreamHeader()
{
    TRY(drawCipherVector(m_vector));
    m_streamHeader = m_file->getPosition();
    TRY(storeHeader({streamHeader, 1, followedByRecords, static_cast<std::uint32_t>(m_vector.size())}));
    return storeBlock(m_vector.data(), m_vector.size());
}

KTCode KTRecordArchive::compress()
{
    assert(m_open.empty() && m_streamHeader);
    // The compressor reads the target and not the buffer, so buffered records must be written out
    // first.
    TRY(flush());
    const std::uint64_t start = *m_streamHeader + headerSize + m_vector.size();
    std::uint32_t length = 0;
    KTMemFile piece;
    TRY(KTZCompressor().compress(&m_target, start, m_file->getPosition() - start, piece, length));

    // The piece is complete in memory, so the records can be overwritten. The new header is as
    // long as the old one and differs only in its level.
    TRY(m_file->seek(*m_streamHeader));
    TRY(storeHeader({streamHeader, 1, followedByPiece, static_cast<std::uint32_t>(m_vector.size())}));
    TRY(storeBlock(m_vector.data(), m_vector.size()));
    TRY(storeBlock(piece.getContent().data(), length));
    return m_file->setLength(m_file->getPosition());
}

bool KTRecordArchive::isCompressed()
{
    const std::uint64_t start = m_file->getPosition();
    Header header;
    const bool isPiece = loadHeader(header, m_end).succeeded() && header.type == streamHeader;
    return m_file->seek(start).succeeded() && isPiece;
}

KTCode KTRecordArchive::loadStreamHeader()
{
    Header header;
    TRY(loadHeader(header, m_end));
    // Plain records fail here too, because loadHeader has already passed over their stream header.
    if (header.type != streamHeader)
        return KTRStoreError(codes::invalidFileHandle);
    TRY(m_file->read(m_vector.data(), m_vector.size()));

    // The piece is taken to reach to the end of the stream, where compress cut the file.
    const std::uint64_t start = m_file->getPosition();
    m_decompressed = TRY(decompressOnce(m_target, start, m_streamEnd - start));
    m_file.emplace(*m_decompressed);
    beginReading();
    return success;
}

KTCode KTRecordArchive::endDecompress()
{
    m_open.clear();
    m_isPending = false;
    // The old buffer refers to the unpacked file and must be replaced before that file is freed.
    // The open records went first, since their positions belong to the unpacked content.
    m_file.emplace(m_target);
    m_decompressed.reset();
    beginReading();
    return success;
}
