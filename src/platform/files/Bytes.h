#pragma once

// Reading and writing of little-endian binary data with a fixed layout.
namespace plat {

static_assert(std::endian::native == std::endian::little);

template <typename T>
concept StoredNumber = std::is_arithmetic_v<T> || std::is_enum_v<T>;

// A read beyond the end returns 0 and marks the reader as failed, so a caller can read everything and check once.
class ByteReader {
public:
    explicit ByteReader(std::span<const std::byte> bytes)
        : m_bytes(bytes)
    {
    }

    template <StoredNumber T>
    T read()
    {
        T value {};
        if (const std::span<const std::byte> bytes = readBytes(sizeof value); !bytes.empty())
            std::memcpy(&value, bytes.data(), sizeof value);
        return value;
    }
    // Returns an empty span when fewer bytes are left.
    std::span<const std::byte> readBytes(std::size_t count)
    {
        if (count > getRemaining()) {
            m_failed = true;
            m_position = m_bytes.size();
            return {};
        }
        m_position += count;
        return m_bytes.subspan(m_position - count, count);
    }
    // UTF-16, as ByteWriter::writeUnits writes it.
    std::u16string readUnits(std::size_t count)
    {
        const std::span<const std::byte> bytes = readBytes(count * sizeof(char16_t));
        std::u16string text(bytes.size() / sizeof(char16_t), u'\0');
        if (!text.empty())
            std::memcpy(text.data(), bytes.data(), bytes.size());
        return text;
    }
    void skip(std::size_t count) { readBytes(count); }
    void seek(std::size_t position)
    {
        m_position = 0;
        skip(position);
    }

    std::size_t getPosition() const { return m_position; }
    std::size_t getRemaining() const { return m_bytes.size() - m_position; }
    bool hasFailed() const { return m_failed; }

private:
    std::span<const std::byte> m_bytes;
    std::size_t m_position = 0;
    bool m_failed = false;
};

class ByteWriter {
public:
    template <StoredNumber T>
    void write(T value)
    {
        writeBytes(std::as_bytes(std::span(&value, 1)));
    }
    void writeBytes(std::span<const std::byte> bytes) { m_bytes.insert(m_bytes.end(), bytes.begin(), bytes.end()); }
    void writeUnits(std::u16string_view text) { writeBytes(std::as_bytes(std::span(text))); }
    void writeZeros(std::size_t count) { m_bytes.resize(m_bytes.size() + count); }

    // Changes a value that was written before.
    template <StoredNumber T>
    void writeAt(std::size_t position, T value)
    {
        std::memcpy(m_bytes.data() + position, &value, sizeof value);
    }

    std::size_t getPosition() const { return m_bytes.size(); }
    const std::vector<std::byte>& getBytes() const { return m_bytes; }
    std::vector<std::byte> take() { return std::move(m_bytes); }

private:
    std::vector<std::byte> m_bytes;
};

} // namespace plat
