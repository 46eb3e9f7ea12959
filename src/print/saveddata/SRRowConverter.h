#pragma once

#include "print/saveddata/SRBatchManager.h"

class SRDataSourceRecord;

inline constexpr std::uint16_t noPresenceBit = UINT16_MAX; // the value is always there
bool isPresentIn(std::span<const std::byte> record, const SRFieldSlot&);
// Checks the length first.
KTResult<RDValueBytes> readBytesAt(KTFileBase&, std::uint64_t position, std::uint32_t length);

// Returns the part as it was while texts were narrow: a text has half the bytes at the same offset.
SRStoredPart withNarrowTexts(SRStoredPart);
// Takes the values of an image with narrow texts, which end at their terminator.
KTCode loadNarrowConstants(SRDataSourceRecord&, std::span<const std::byte> image, const SRStoredPart&);

// Adds records of an older report to a manager, as rows of today's form.
class SRRowConverter {
public:
    // Returns the bytes of a memo, a picture or a long text that the record only refers to. None: it is null.
    using LongValueReader =
        std::function<KTResult<RDValueBytes>(std::span<const std::byte> record, const SRFieldSlot&)>;

    SRRowConverter(SRBatchManager&, const SRStoredPart&, SRTextForm);

    // There is a slot for each column. Fails if one lies outside the record.
    KTCode add(std::span<const std::byte> record, std::span<const SRFieldSlot>, const LongValueReader&);

private:
    SRBatchManager& m_rows;
    SRTextForm m_texts;
    std::vector<std::size_t> m_mostUnits; // that the text of each column may have today
    std::vector<RDValueBytes> m_values; // of the present row
    std::vector<SRCell> m_cells;
};
