#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/objects/Forward.h"

#include <array>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

using KTStringArray = std::vector<KTString>;
using KTByteArray = std::vector<std::uint8_t>;
using KTWordArray = std::vector<std::uint16_t>;
using KTDWordArray = std::vector<std::uint32_t>;
using KTDWordPairArray = std::vector<std::pair<std::uint32_t, std::uint32_t>>;
using KTDateArray = std::vector<std::int32_t>;
using KTPtrArray = std::vector<void*>;

// Flag bytes of stored records and page files are built from these, so the values are part of those formats.
namespace KTLib210 {
inline constexpr std::array<std::uint8_t, 8> masks {0x01, 0x02, 0x04, 0x08, 0x10, 0x20, 0x40, 0x80};
}

// Bit i is in byte i / 8 under masks[i % 8]. The array is stored as its count and its bytes.
class KTBitArray {
public:
    KTBitArray() = default;
    explicit KTBitArray(std::size_t count) { setCount(count); }
    KTBitArray(std::size_t count, std::span<const std::uint8_t> bytes);

    std::size_t getCount() const { return m_count; }
    void setCount(std::size_t); // new bits are clear
    bool operator[](std::size_t index) const
    {
        return index < m_count && (m_bytes[index / 8] & KTLib210::masks[index % 8]) != 0;
    }
    void set(std::size_t index, bool value = true); // grows when the bit lies outside
    std::span<const std::uint8_t> getBytes() const { return m_bytes; }
    bool operator==(const KTBitArray&) const = default;

private:
    std::size_t m_count = 0;
    std::vector<std::uint8_t> m_bytes; // bits past the last are clear
};

// A table of objects that it does not own. It grows when a cell outside it is set.
class KTObjectGrid {
public:
    std::size_t getRowCount() const { return m_rows.size(); }
    std::size_t getColumnCount() const { return m_columnCount; }
    KTObject* getAt(std::size_t row, std::size_t column) const; // null outside
    void setAt(std::size_t row, std::size_t column, KTObject*);
    void removeAll();

private:
    std::vector<std::vector<KTObject*>> m_rows; // each only as long as its last cell that was set
    std::size_t m_columnCount = 0;
};
