#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/files/KTMemFile.h"
#include "print/pageformat/PageRecords.h"

namespace pages {

// Marks a value that is stored in the compressed form.
template <typename T>
struct Compressed {
    explicit Compressed(T& target)
        : value(target)
    {
    }
    T& value;
};

// Stands for a value that is read and dropped.
template <typename T>
struct Unused {
};
template <typename T>
struct UnusedCompressed {
};

KTCode storeDamageError(); // records and returns the code for a page that makes no sense

// Walks through the records of a file in the page format.
class RecordReader {
public:
    explicit RecordReader(std::span<const std::byte>);

    // Leaves the current record and opens the next one. Fails at the end of the bytes.
    KTResult<PageRecordType> next();

    // These read from the current record.
    template <typename... Values>
    KTCode read(Values&&... values)
    {
        KTCode code;
        (void)((code = readOne(std::forward<Values>(values))).succeeded() && ...);
        return code;
    }
    template <typename Record>
    KTCode load(Record& record, const KTRecordLayout& layout = Record::layout())
    {
        m_isInRecord = false;
        return loadRecord(m_archive, layout, &record);
    }
    KTResult<std::vector<std::byte>> readRest();
    bool hasMoreValues() const { return m_archive.getNBytesLeftInRecord() > 0; }

private:
    template <typename T>
    KTCode readOne(T& value)
    {
        if constexpr (std::is_enum_v<T>)
            return m_archive.loadEnum(value);
        else
            return m_archive.load(value);
    }
    template <typename T>
    KTCode readOne(Compressed<T>&& compressed)
    {
        return m_archive.loadCompressed(compressed.value);
    }
    template <typename T>
    KTCode readOne(Unused<T>&&)
    {
        T value {};
        return readOne(value);
    }
    template <typename T>
    KTCode readOne(UnusedCompressed<T>&&)
    {
        T value {};
        return m_archive.loadCompressed(value);
    }

    KTMemFile m_file;
    KTRecordArchive m_archive {m_file, pageFormatVersion};
    std::uint32_t m_length = 0; // of the current record
    bool m_isInRecord = false;
};

// Returns the entry of a table, or null for an index outside it.
template <typename Table>
auto* findEntry(Table& table, std::int32_t index)
{
    return index >= 0 && index < std::ssize(table) ? &table[static_cast<std::size_t>(index)] : nullptr;
}

// The same where the entry must exist.
template <typename Table>
auto getEntry(Table& table, std::int32_t index) -> KTResult<decltype(&table[0])>
{
    if (auto* entry = findEntry(table, index))
        return entry;
    return storeDamageError();
}

} // namespace pages
