#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "print/analysis/DSAnalysisRecordType.h"

// A compressed stream of a document that holds a list: a record with the count, the entries, and a closing record.
struct DSAnalysisStream {
    static constexpr std::size_t maxEntries = UINT16_MAX;

    const char16_t* name;
    DSAnalysisRecordType start;
    DSAnalysisRecordType end;

    // It leaves out the entries beyond the limit. After a failure the stream is removed.
    using StoreEntry = std::function<KTCode(KTRecordArchive&, std::size_t index)>;
    KTCode write(KTDoc&, std::uint32_t number, std::size_t count, const StoreEntry&) const;
    // `outer` is the archive of the document's own records. A missing stream has no entries.
    using LoadEntry = std::function<KTCode(KTRecordArchive&)>;
    KTCode read(const KTRecordArchive& outer, std::uint32_t number, const LoadEntry&) const;
};
