/*
 * Implements an array of packed bits and a table of object pointers with rows of different
 * lengths. Both grow when written outside their bounds.
 */
#include "ktlib/objects/KTArrays.h"

KTBitArray::KTBitArray(std::size_t count, std::span<const std::uint8_t> bytes)
    : m_bytes(bytes.begin(), bytes.end())
{
    setCount(count);
}

void KTBitArray::setCount(std::size_t count)
{
    m_count = count;
    // Rounds up, so 10 bits take 2 bytes. Bytes given to the constructor are cut or padded with
    // zeros to fit.
    m_bytes.resize((count + 7) / 8);
    // Clears the unused bits, so that later growth uncovers only clear ones and equal arrays
    // compare equal. For 10 bits, masks[2] - 1 is 0x03, which keeps bits 8 and 9.
    if (count % 8 != 0)
        m_bytes.back() &= static_cast<std::uint8_t>(KTLib210::masks[count % 8] - 1);
}

void KTBitArray::set(std::size_t index, bool value)
{
    if (index >= m_count)
        setCount(index + 1);
    const std::uint8_t mask = KTLib210::masks[index % 8];
    std::uint8_t& byte = m_bytes[index / 8];
    byte = static_cast<std::uint8_t>(value ? byte | mask : byte & ~mask);
}

KTObject* KTObjectGrid::getAt(std::size_t row, std::size_t column) const
{
    return row < m_rows.size() && column < m_rows[row].size() ? m_rows[row][column] : nullptr;
}

void KTObjectGrid::setAt(std::size_t row, std::size_t column, KTObject* object)
{
    if (row >= m_rows.size())
        m_rows.resize(row + 1);
    if (column >= m_rows[row].size())
        m_rows[row].resize(column + 1);
    m_columnCount = std::max(m_columnCount, column + 1);
    m_rows[row][column] = object;
}

void KTObjectGrid::removeAll()
{
    m_rows.clear();
    m_columnCount = 0;
}
