#pragma once

#include "platform/pdf/PdfWriter.h"

#include <charconv>

namespace plat {

// The number of an object in the file. It is written as a reference: "12 0 R".
enum class PdfObject : std::uint32_t { none };

// Text in PDF syntax. Numbers are followed by a blank, so operands can be streamed one after the other.
class PdfText {
public:
    PdfText& operator<<(std::string_view text)
    {
        std::memcpy(extend(text.size()), text.data(), text.size());
        return *this;
    }
    template <std::integral T>
    PdfText& operator<<(T number)
    {
        constexpr std::size_t longest = 21;
        char* first = extend(longest);
        char* end = std::to_chars(first, first + longest, number).ptr;
        *end++ = ' ';
        m_size -= static_cast<std::size_t>(first + longest - end);
        return *this;
    }
    PdfText& operator<<(double); // with up to five decimals
    PdfText& operator<<(PdfObject object) { return *this << static_cast<std::uint32_t>(object) << "0 R "; }
    PdfText& operator<<(const Transform& t) { return *this << t.xx << t.xy << t.yx << t.yy << t.dx << t.dy; }
    PdfText& addName(PdfObject object) { return *this << "/R" << static_cast<std::uint32_t>(object); } // of a resource
    PdfText& addHex(std::u16string_view); // "<00410042>"

    // Appends `count` characters that the caller must fill in.
    char* extend(std::size_t count)
    {
        if (m_size + count > m_capacity) [[unlikely]]
            grow(count);
        return m_characters.get() + std::exchange(m_size, m_size + count);
    }
    std::string_view view() const { return {m_characters.get(), m_size}; }
    void clear() { m_size = 0; }

private:
    [[gnu::noinline]] void grow(std::size_t count); // kept apart, so that appending is small enough to be inlined

    std::size_t m_capacity = 256;
    std::unique_ptr<char[]> m_characters = std::make_unique_for_overwrite<char[]>(m_capacity);
    std::size_t m_size = 0;
};

// The outer structure of a PDF file: numbered objects in any order, then the table of their positions.
class PdfFile {
public:
    enum class Compression { none, fast, small };

    explicit PdfFile(PdfWriter::Sink);
    ~PdfFile();

    PdfObject reserve(); // each reserved object must be written before finish()
    void write(PdfObject, std::string_view content);
    PdfObject add(std::string_view content);
    // `entries` are further entries of the stream's dictionary.
    PdfObject addStream(std::string_view entries, std::string_view bytes, Compression);
    // The same for bytes that compress() has returned.
    PdfObject addCompressedStream(std::string_view entries, std::string_view compressed);
    std::string_view compress(std::string_view bytes, Compression); // valid until the next call

    void finish(PdfObject catalog, PdfObject information);

    void setFailed() { m_failed = true; }
    bool hasFailed() const { return m_failed; }

private:
    void beginObject(PdfObject);
    void endObject();
    std::uint64_t getPosition() const { return m_flushed + m_buffer.view().size(); }
    void flush();

    PdfWriter::Sink m_sink;
    PdfText m_buffer;
    std::uint64_t m_flushed = 0;
    std::vector<std::uint64_t> m_positions; // of the objects, from number 1
    PdfText m_compressed;
    bool m_failed = false;
};

} // namespace plat
