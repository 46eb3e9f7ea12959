#pragma once

#include "query/base/QEType.h"

// How the values of a column are laid out in a block. The comments give the type of one value.
enum class QEStorage : std::uint8_t {
    integer, // std::int64_t; flags are 0 and 1
    real, // double
    decimal, // plat::Decimal
    moment, // QEMoment
    text, // std::u16string_view
    utf8, // std::string_view
    bytes, // std::span<const std::byte>
};

struct QEBlockColumn {
    QEStorage storage = QEStorage::integer;
    const void* values = nullptr; // one for each row, whether it is null or not
    const std::uint8_t* nulls = nullptr; // 1 for each row without a value; null when all rows have one
    // For decimals: the nearest number for each row whose value is too large for a decimal, else 0. It may be null.
    const double* largeNumbers = nullptr;

    template <typename T>
    const T& at(std::size_t row) const
    {
        return static_cast<const T*>(values)[row];
    }
    bool isNull(std::size_t row) const { return nulls && nulls[row]; }
    bool isLarge(std::size_t row) const { return largeNumbers && largeNumbers[row] != 0; }
};

// Some rows of a result, column by column. The statement that filled it owns the memory, which is valid until the next
// fetch. A column of whole numbers has the storage of real ones in a block with fractions, which SQLite keeps in any
// column; otherwise the storage stays.
struct QEBlock {
    std::size_t rowCount = 0;
    std::vector<QEBlockColumn> columns;
};
