#pragma once

#include "ktlib/base/KTResult.h"
#include "print/Forward.h"

class KTRecordArchive;

// The stored form of one computed cross-tab: its columns, its rows with their cells, and the names of its groups. The
// archive serves only as a stream of plain values that knows the report; there are no records in it.

KTCode writeGridRecord(KTRecordArchive&, const DSCrossTabGrid&);
// `content` is all that the archive reads from. Fails when it doesn't fit the cross-tab as it is defined now.
KTResult<std::unique_ptr<DSCrossTabGrid>> readGridRecord(
    KTRecordArchive&, std::span<const std::byte> content, const RDReportDefinition&);

// Grids refer to their cross-tab by its position in the report's list.
std::uint16_t getGridObjectNumber(const RDCrossTabObject&);
