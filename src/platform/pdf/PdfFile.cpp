/*
 * Collects numbered objects in a buffer, passes them to the sink in large pieces and notes where
 * each one starts, so that finish() can write the table of positions. An object is reserved first,
 * which makes its number usable in references, and written later. Objects can't be nested, so the
 * content of one has to be complete before beginObject() is called. The formatting of numbers for
 * all PDF text is here too.
 */
#include "platform/pdf/PdfFile.h"

#include <libdeflate.h>

namespace plat {

void PdfText::grow(std::size_t count)
{
    // Twice the needed size keeps repeated appending cheap: 250 characters and 20 more give room
    // for 540. Pointers and views into the old characters become invalid.
    const std::size_t capacity = 2 * (m_size + count);
    auto characters = std::make_unique_for_overwrite<char[]>(capacity);
    std::copy_n(m_characters.get(), m_size, characters.get());
    m_characters = std::move(characters);
    m_capacity = capacity;
}

PdfText& PdfText::operator<<(double number)
{
    constexpr double largest = 1e9; // readers have their limits, and the scaled value must fit
    constexpr std::size_t decimals = 5;
    constexpr std::int64_t scale = 100'000;
    // Infinities end up at the limits too, and within these the cast to 32 bits is defined.
    number = std::isnan(number) ? 0 : std::clamp(number, -largest, largest);
    if (auto whole = static_cast<std::int32_t>(number); whole == number)
        return *this << whole;

    // The sign is written apart, as the whole part of -0.05 is 0. Here scaled is 5000, so "-0 "
    // becomes "-0." and the digits 05000 are cut to 05. A number that rounds to zero gets no sign.
    const std::int64_t scaled = std::llround(std::abs(number) * scale);
    *this << (number < 0 && scaled != 0 ? "-" : "") << scaled / scale;
    if (auto fraction = static_cast<std::uint32_t>(scaled % scale); fraction != 0) {
        m_characters[m_size - 1] = '.';
        char* const digits = extend(decimals + 1);
        for (std::size_t i = decimals; i-- > 0; fraction /= 10)
            digits[i] = static_cast<char>('0' + fraction % 10);
        // Some digit isn't 0, since the fraction isn't, so the loop ends.
        std::size_t count = decimals;
        while (digits[count - 1] == '0')
            --count;
        digits[count] = ' ';
        m_size -= decimals - count;
    }
    return *this;
}

PdfText& PdfText::addHex(std::u16string_view text)
{
    *this << "<";
    for (const char16_t unit : text) {
        for (int shift = 12; shift >= 0; shift -= 4)
            *extend(1) = "0123456789ABCDEF"[unit >> shift & 0xF];
    }
    return *this << ">";
}

PdfFile::PdfFile(PdfWriter::Sink sink)
    : m_sink(std::move(sink))
{
    m_buffer << "%PDF-1.4\n%\xE2\xE3\xCF\xD3\n"; // the second line marks the file as binary
}

PdfFile::~PdfFile() = default;

PdfObject PdfFile::reserve()
{
    // The position is filled in by beginObject(). Numbers start at 1, which leaves 0 for
    // PdfObject::none.
    m_positions.push_back(0);
    return static_cast<PdfObject>(m_positions.size());
}

void PdfFile::beginObject(PdfObject object)
{
    auto number = static_cast<std::uint32_t>(object);
    m_positions[number - 1] = getPosition();
    m_buffer << number << "0 obj\n";
}

void PdfFile::endObject()
{
    constexpr std::size_t flushSize = 64 * 1024;
    m_buffer << "\nendobj\n";
    // Checked only between objects, so the buffer holds even a large stream as a whole.
    if (m_buffer.view().size() >= flushSize)
        flush();
}

void PdfFile::write(PdfObject object, std::string_view content)
{
    beginObject(object);
    m_buffer << content;
    endObject();
}

PdfObject PdfFile::add(std::string_view content)
{
    const PdfObject object = reserve();
    write(object, content);
    return object;
}

std::string_view PdfFile::compress(std::string_view bytes, Compression compression)
{
    constexpr int fastLevel = 1;
    constexpr int smallLevel = 6;
    struct Free {
        void operator()(libdeflate_compressor* compressor) const { libdeflate_free_compressor(compressor); }
    };
    // Kept by the thread, since they are large and a document may be short.
    thread_local std::unique_ptr<libdeflate_compressor, Free> fast;
    thread_local std::unique_ptr<libdeflate_compressor, Free> small;
    auto& compressor = compression == Compression::fast ? fast : small;
    if (!compressor)
        compressor.reset(libdeflate_alloc_compressor(compression == Compression::fast ? fastLevel : smallLevel));
    if (!compressor)
        throw std::bad_alloc();
    // With room for the worst case the compression can't fail for lack of space.
    const std::size_t mostBytes = libdeflate_zlib_compress_bound(compressor.get(), bytes.size());
    m_compressed.clear();
    char* const compressed = m_compressed.extend(mostBytes);
    return {compressed, libdeflate_zlib_compress(compressor.get(), bytes.data(), bytes.size(), compressed, mostBytes)};
}

PdfObject PdfFile::addStream(std::string_view entries, std::string_view bytes, Compression compression)
{
    // This comes back here through addCompressedStream() with Compression::none, which ends the
    // recursion.
    if (compression != Compression::none)
        return addCompressedStream(entries, compress(bytes, compression));
    const PdfObject object = reserve();
    beginObject(object);
    m_buffer << "<<" << entries << "/Length " << bytes.size() << ">>\nstream\n" << bytes << "\nendstream";
    endObject();
    return object;
}

PdfObject PdfFile::addCompressedStream(std::string_view entries, std::string_view compressed)
{
    return addStream(std::string(entries) + "/Filter/FlateDecode", compressed, Compression::none);
}

void PdfFile::finish(PdfObject catalog, PdfObject information)
{
    constexpr std::size_t positionDigits = 10;
    constexpr std::uint64_t largestPosition = 9'999'999'999;
    const std::uint64_t table = getPosition();
    // The table lies behind all objects, so if its position fits into ten digits, theirs do too.
    if (table > largestPosition)
        return setFailed();

    m_buffer << "xref\n0 " << m_positions.size() + 1 << "\n0000000000 65535 f \n";
    for (std::uint64_t position : m_positions) {
        // Entries must be exactly 20 bytes long: ten digits and the ten characters that follow.
        char* digits = m_buffer.extend(positionDigits);
        for (std::size_t i = positionDigits; i-- > 0; position /= 10)
            digits[i] = static_cast<char>('0' + position % 10);
        m_buffer << " 00000 n \n";
    }
    m_buffer << "trailer\n<</Size " << m_positions.size() + 1 << "/Root " << catalog << "/Info " << information
             << ">>\nstartxref\n"
             << std::to_string(table) << "\n%%EOF\n";
    flush();
}

void PdfFile::flush()
{
    // After a failure the sink isn't called again.
    m_failed = m_failed || !m_sink(std::as_bytes(std::span(m_buffer.view())));
    // Must come before the buffer is cleared, as getPosition() counts what is in it.
    m_flushed = getPosition();
    m_buffer.clear();
}

} // namespace plat
