#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "print/Forward.h"

class KTDoc;
class KTRecordArchive;

// The streams in which a report keeps computed grids. Each has a header, the grids, and an index of them.

struct DSGridSpillEntry {
    std::uint16_t objectNumber = 0;
    KTString key; // a list of texts and a list of numbers; each item ends with a semicolon, and so does no text at all
    std::uint16_t owner = 0; // the position of its data source
};
enum class DSGridOwners : bool { omitted, stored };

using DSWriteGrid = std::function<KTCode(KTRecordArchive&, std::size_t entry)>;
KTResult<std::vector<std::byte>> writeGridSpill(
    KTDoc*, std::span<const DSGridSpillEntry>, DSGridOwners, const DSWriteGrid&);
// The archive reads the bytes of `record`, and has the version of their layout.
inline constexpr std::uint16_t gridDataVersion = 0x0B00;
using DSReadGrid = std::function<KTCode(KTRecordArchive&, const DSGridSpillEntry&, std::span<const std::byte> record)>;
KTCode readGridSpill(KTDoc*, std::span<const std::byte> content, DSGridOwners, const DSReadGrid&);

// These write and read the stream, and the record about it in the archive. Empty content stands for no grids, or for
// those of a newer format.
KTCode storeGridStream(KTRecordArchive&, DSReportStreamPool&, const char16_t* name, std::span<const std::byte> content);
KTResult<std::vector<std::byte>> loadGridStream(KTRecordArchive&, DSReportStreamPool&, const char16_t* name);
KTResult<std::vector<std::byte>> expandImplodedGrids(DSReportStreamPool&, std::uint32_t number, const char16_t* name);
