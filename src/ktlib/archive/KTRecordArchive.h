#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTCode.h"
#include "ktlib/base/KTString.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <type_traits>

class KTDoc;
class KTFileBase;

// Writes and reads nested, versioned records over a stream. Loading passes over what it doesn't know, so a newer
// writer may append values to a record or add records.
//
// After the first failure every further store answers the same code and writes nothing; a writer may check once.
// A record is open from startRecord to endRecord, or from the search that found it until its end was passed.
class KTRecordArchive {
public:
    static constexpr std::uint16_t anyVersion = 0xFFFF;
    static constexpr std::size_t headerSize = 10; // type, version and level (u16), length of the content (u32)
    using Vector = std::array<std::byte, 16>;

    // The file must outlive the archive.
    explicit KTRecordArchive(
        KTFileBase&, std::uint16_t version = 0x0700, std::uint16_t savedDataFormat = 0, KTDoc* = nullptr);
    virtual ~KTRecordArchive();

    std::uint16_t getVersion() const;
    std::uint16_t getSavedDataFormat() const;
    void setSavedDataFormat(std::uint16_t);
    KTDoc* getDocument() const;
    void setDocument(KTDoc*); // switched while another document's parts are stored or loaded

    // --- Writing
    KTCode startRecord(std::uint16_t type, std::uint16_t version, std::uint16_t level);
    KTCode endRecord();

    KTCode store(std::int8_t);
    KTCode store(std::uint8_t);
    KTCode store(std::int16_t);
    KTCode store(std::uint16_t);
    KTCode store(std::int32_t);
    KTCode store(std::uint32_t);
    KTCode store(double);
    KTCode store(bool); // as i16
    KTCode store(TwipPoint);
    KTCode store(TwipSize);
    KTCode store(const TwipRect&);
    KTCode store(const char16_t*); // null is the empty text
    KTCode store(std::u16string_view);
    KTCode store(const KTString& text) { return store(text.view()); }
    template <typename Enum>
        requires std::is_enum_v<Enum>
    KTCode storeEnum(Enum value)
    {
        return store(static_cast<std::int32_t>(value));
    }
    // One to five bytes, fewer for small numbers.
    KTCode storeCompressed(std::int32_t);
    KTCode storeCompressed(std::uint32_t);
    KTCode storeCompressed(std::int16_t value) { return storeCompressed(std::int32_t {value}); }
    KTCode storeCompressed(std::uint16_t value) { return storeCompressed(std::uint32_t {value}); }
    KTCode storeBlock(const void* bytes, std::size_t length);
    KTCode flush();

    // --- Reading: finding records

    // Finds the next record of the type on the current level and stands on its content. `version` comes in as the
    // highest that the caller reads and goes out as the stored one. When a record of the stop type, the end of the
    // enclosing record or the end of the stream comes first, the answer is recordNotFound, the position is the old
    // one and nothing is recorded. A version that is too high answers versionMismatch, also at the old position.
    KTCode loadNextRecordHeader(std::uint16_t type, std::uint16_t& version, std::uint16_t stopType,
        std::uint32_t& length, std::uint32_t* consumed = nullptr);
    // The next header whatever its type. Values can be read at once; a search for that very type, before anything
    // was read, answers this record again.
    KTCode loadTSLVHeader(std::uint16_t& type, std::uint16_t& version, std::uint32_t& length);
    bool isTSLVRecordOfType(std::uint16_t type); // moves nothing

    std::uint32_t getNBytesLeftInRecord() const; // of the innermost open record
    KTCode skipRestOfRecord(); // goes to its end and closes it
    KTCode skipRestOfRecord(std::uint32_t consumed, std::uint32_t length); // for callers that count along

    // --- Reading: values. Beyond the end of the record the answer is endOfFile and the value stays as it was.
    // `consumed`, when given, grows by the stored size.
    KTCode load(std::int8_t&, std::uint32_t* consumed = nullptr);
    KTCode load(std::uint8_t&, std::uint32_t* consumed = nullptr);
    KTCode load(std::int16_t&, std::uint32_t* consumed = nullptr);
    KTCode load(std::uint16_t&, std::uint32_t* consumed = nullptr);
    KTCode load(std::int32_t&, std::uint32_t* consumed = nullptr);
    KTCode load(std::uint32_t&, std::uint32_t* consumed = nullptr);
    KTCode load(double&, std::uint32_t* consumed = nullptr);
    KTCode load(bool&, std::uint32_t* consumed = nullptr);
    KTCode load(TwipPoint&, std::uint32_t* consumed = nullptr);
    KTCode load(TwipSize&, std::uint32_t* consumed = nullptr);
    KTCode load(TwipRect&, std::uint32_t* consumed = nullptr);
    KTCode load(KTString&, std::uint32_t* consumed = nullptr);
    template <typename Enum>
        requires std::is_enum_v<Enum>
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
    KTCode loadBlock(void* buffer, std::size_t length, std::uint32_t* consumed = nullptr);
    // A number of entries, refused when that many of at least this size can't follow in the record.
    KTCode loadCount(std::uint32_t& count, std::size_t entrySize, std::uint32_t* consumed = nullptr);
    KTCode loadCount(std::uint16_t& count, std::size_t entrySize, std::uint32_t* consumed = nullptr);

    // --- Streams of records with a header, compressed as one
    KTCode storeStreamHeader();
    KTCode compress(); // ends the writing
    bool isCompressed(); // moves nothing
    KTCode loadStreamHeader();
    KTCode endDecompress(); // tells damage found on the way
    const Vector& getEncryptionIV() const; // drawn once for each stream and kept in its header; else all 0

private:
    struct State;
    std::unique_ptr<State> m_state;
};
