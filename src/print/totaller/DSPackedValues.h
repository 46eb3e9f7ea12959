#pragma once

#include "print/totaller/DSSummaryValueArray.h"

// The totals of one group or cell as the report file has them: two bits for each summary that say what follows for it,
// and then the values that they announce, each in the type of its summary field.

enum class DSTextForm { counted, terminated }; // old files have no length before a text

void writePackedValues(const DSSummaryInfoList&, std::span<const DSSummaryValue>, std::vector<std::byte>& packed);
// Reads the record with which the bytes begin, and returns its length.
KTResult<std::size_t> readFirstPackedValues(
    const DSSummaryInfoList&, std::span<const std::byte> packed, DSTextForm, std::span<DSSummaryValue>);
// Fails unless the bytes are exactly one record.
KTCode readPackedValues(
    const DSSummaryInfoList&, std::span<const std::byte> packed, DSTextForm, std::span<DSSummaryValue>);
