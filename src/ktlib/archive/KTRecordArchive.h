#pragma once

#include "ktlib/archive/KTPlainValue.h"
#include "ktlib/archive/KTRecordType.h"
#include "ktlib/base/KTCode.h"
#include "ktlib/base/KTString.h"
#include "ktlib/files/KTFileBuffer.h"

#include <typeinfo>

class KTDoc;
class KTMemFile;

// Writes and reads nested, versioned records over a stream. Loading skips what it doesn't know, so a newer
// writer may append values to a record or add records.
//
// After the first failure every further store returns the same code and writes nothing; a writer may check once.
// A record is open from startRecord to endRecord, or from the search that found it until its end was passed.
//
// Values are packed and little-endian. A text is its number of code units (u32) and the units; a compressed number
// holds seven bits in each byte, lowest first, and a signed one alternates: 0, -1, 1, -2.
class KTRecordArchive {
public:
    static constexpr std::uint16_t anyVersion = 0xFFFF;
    static constexpr std::size_t headerSize = 10; // type, version and level (u16), length of the content (u32)
    static constexpr std::size_t maxDepth = 500; // records inside each other when reading
    using Vector = std::array<std::byte, 16>;

    // Starts at the file's position. The file must outlive the archive. The archive buffers: flush before using the
    // file.
    explicit KTRecordArchive(
        KTFileBase&, std::uint16_t version = 0x0700, std::uint16_t savedDataFormat = 0, KTDoc* = nullptr);
    virtual ~KTRecordArchive();
    KTRecordArchive(const KTRecordArchive&) = delete;
    KTRecordArchive& operator=(const KTRecordArchive&) = delete;

    std::uint16_t getVersion() const { return m_version; }
    std::uint16_t getSavedDataFormat() const { return m_savedDataFormat; }
    void setSavedDataFormat(std::uint16_t format) { m_savedDataFormat = format; }
    bool hasNarrowSavedTexts = false; // the saved data is of a version with single-byte texts
    KTDoc* getDocument() const { return m_document; }
    // The document as what it also is, or null. Many values of a file ask for it, so the last answer is kept.
    template <typename T>
    T* getDocumentAs() const
    {
        if (std::exchange(m_knownType, &typeid(T)) != &typeid(T))
            m_knownAs = dynamic_cast<T*>(m_document);
        return static_cast<T*>(m_knownAs);
    }
    void setDocument(KTDoc* document) // for parts of another document
    {
        m_document = document;
        m_knownType = nullptr;
    }

    // --- Writing
    KTCode startRecord(KTRecordType type, std::uint16_t version, std::uint16_t level);
    KTCode endRecord();

    template <KTPlainValue T>
    KTCode store(T value)
    {
        if constexpr (std::same_as<T, bool>)
            return store(static_cast<std::int16_t>(value));
        else
            return storeBlock(&value, sizeof value);
    }
    KTCode store(const char16_t* text) { return store(std::u16string_view(text ? text : u"")); }
    KTCode store(std::u16string_view);
    KTCode store(const KTString& text) { return store(text.view()); }
    template <typename Enum>
    KTCode storeEnum(Enum value)
    {
        return store(static_cast<std::int32_t>(value));
    }
    // One to five bytes, fewer for small numbers.
    KTCode storeCompressed(std::int32_t);
    KTCode storeCompressed(std::uint32_t);
    KTCode storeCompressed(std::int16_t value) { return storeCompressed(std::int32_t {value}); }
    KTCode storeCompressed(std::uint16_t value) { return storeCompressed(std::uint32_t {value}); }
    KTCode storeBlock(const void* bytes, std::size_t length)
    {
        if (m_failure.succeeded() && m_file->writeInWindow(bytes, length)) [[likely]]
            return success;
        return storeLargeBlock(bytes, length);
    }
    KTCode flush();
    KTCode rewind(); // returns to the archive's start, to read what was written

    // --- Reading: finding records

    // Finds the next record of the type on the current level and moves to its content. On entry `version` is the
    // highest that the caller can read; on return it is the stored one. When a record of the stop type, the end of the
    // enclosing record or the end of the stream comes first, it returns recordNotFound without moving or recording an
    // error. A version that is too high returns versionMismatch, also without moving.
    KTCode loadNextRecordHeader(KTRecordType type, std::uint16_t& version, KTRecordType stopType, std::uint32_t& length,
        std::uint32_t* consumed = nullptr);
    // Reads the next header, whatever its type. Values can be read at once; a search for that very type, before
    // anything was read, finds this record again.
    KTCode loadTSLVHeader(KTRecordType& type, std::uint16_t& version, std::uint32_t& length);
    bool isTSLVRecordOfType(KTRecordType type); // keeps the position

    std::uint32_t getNBytesLeftInRecord() const // of the innermost open record
    {
        const std::uint64_t position = m_file->getPosition();
        return position < m_end ? static_cast<std::uint32_t>(std::min<std::uint64_t>(m_end - position, UINT32_MAX)) : 0;
    }
    std::uint16_t getRecordVersion() const { return m_open.empty() ? m_version : m_open.back().version; } // likewise
    KTCode skipRestOfRecord(); // moves to the end of the innermost open record and closes it
    // The same for the open record of that length, and for what was left open inside it.
    KTCode skipRestOfRecord(std::uint32_t consumed, std::uint32_t length);

    // --- Reading: values. Beyond the end of the record these return endOfFile and leave the value unchanged.
    // `consumed`, when given, grows by the stored size.
    template <KTPlainValue T>
    KTCode load(T& value, std::uint32_t* consumed = nullptr)
    {
        if constexpr (std::same_as<T, bool>) {
            std::int16_t flag = value;
            KTCode code = load(flag, consumed);
            value = flag != 0;
            return code;
        } else {
            return loadBlock(&value, sizeof value, consumed);
        }
    }
    KTCode load(KTString&, std::uint32_t* consumed = nullptr);
    template <typename Enum>
    KTCode loadEnum(Enum& value, std::uint32_t* consumed = nullptr)
    {
        std::int32_t number = 0;
        KTCode code = load(number, consumed);
        if (code.succeeded())
            value = static_cast<Enum>(number);
        return code;
    }
    KTCode loadCompressed(std::int16_t&, std::uint32_t* consumed = nullptr);
    KTCode loadCompressed(std::uint16_t&, std::uint32_t* consumed = nullptr);
    KTCode loadCompressed(std::int32_t&, std::uint32_t* consumed = nullptr);
    KTCode loadCompressed(std::uint32_t&, std::uint32_t* consumed = nullptr);
    KTCode loadBlock(void* buffer, std::size_t length, std::uint32_t* consumed = nullptr)
    {
        if (m_file->getPosition() + length <= m_end && m_file->readInWindow(buffer, length)) [[likely]] {
            if (consumed)
                *consumed += static_cast<std::uint32_t>(length);
            return success;
        }
        return loadLargeBlock(buffer, length, consumed);
    }
    // Reads a count. Fails when the rest of the record is too short for that many entries of this size.
    KTCode loadCount(std::uint32_t& count, std::size_t entrySize, std::uint32_t* consumed = nullptr);
    KTCode loadCount(std::uint16_t& count, std::size_t entrySize, std::uint32_t* consumed = nullptr);
    KTCode loadCountOfRecords(std::uint16_t& count, std::uint32_t* consumed = nullptr); // they follow the open one

    // --- Streams of records with a header, compressed as one. Until compress they can be read as they are.
    KTCode storeStreamHeader();
    KTCode compress(); // everything since the header; ends the writing
    bool isCompressed(); // keeps the position
    KTCode loadStreamHeader(); // of a compressed stream; refuses damaged content as a whole
    KTCode endDecompress();
    const Vector& getEncryptionIV() const { return m_vector; } // random, from the stream's header; zeros without one

private:
    struct Header {
        KTRecordType type;
        std::uint16_t version;
        std::uint16_t level;
        std::uint32_t length;
    };
    struct OpenRecord {
        std::uint64_t start; // of the content
        std::uint64_t end = 0; // known when reading, as are the next two
        KTRecordType type = {};
        std::uint16_t version = 0;
    };

    KTCode fail(KTCode);
    KTCode storeLargeBlock(const void* bytes, std::size_t length);
    KTCode loadLargeBlock(void* buffer, std::size_t length, std::uint32_t* consumed);
    template <typename Wide, typename T>
    KTCode loadNarrowed(T& value, std::uint32_t* consumed);
    template <typename T>
    KTCode loadCheckedCount(T& count, std::size_t entrySize, std::uint64_t end, std::uint32_t* consumed);
    KTCode storeHeader(const Header&);
    KTCode loadHeader(Header&, std::uint64_t end);
    std::size_t getSearchDepth() const;
    std::uint64_t getEndAt(std::size_t depth) const { return depth > 0 ? m_open[depth - 1].end : m_streamEnd; }
    bool isPending() const { return m_isPending && m_file->getPosition() == m_open.back().start; }
    void open(const Header&, std::size_t depth);
    void beginReading();

    KTFileBase& m_target;
    std::unique_ptr<KTMemFile> m_decompressed; // when set, it is read in place of the target
    std::optional<KTFileBuffer> m_file; // never empty; replaced to read decompressed content
    std::uint64_t m_start;
    std::uint64_t m_streamEnd = 0;
    std::uint64_t m_end = 0; // of the innermost open record when reading
    std::vector<OpenRecord> m_open; // from the outermost inwards
    bool m_isPending = false; // the innermost record was opened by loadTSLVHeader
    KTCode m_failure; // of the first store that failed
    std::optional<std::uint64_t> m_streamHeader; // where the header of a stream being written lies
    Vector m_vector {};
    std::uint16_t m_version;
    std::uint16_t m_savedDataFormat;
    KTDoc* m_document;
    mutable const std::type_info* m_knownType = nullptr;
    mutable void* m_knownAs = nullptr;
};
