#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "print/Forward.h"
#include "print/records/DSReportStreamPool.h"
#include "print/records/SRTempStorage.h"

namespace plat {
class Picture;
}

// The pictures that a report fetches from paths and URLs while it is formatted. Each location is fetched once for the
// records that a reading gives. The ten pictures that were used last stay in memory, and the bytes of all are kept in a
// temporary stream. A report that is saved with its data also saves them, so that it shows them again without fetching.
class PFObjectInstanceManager : public std::enable_shared_from_this<PFObjectInstanceManager> {
public:
    static PFObjectInstanceManager& of(RDReportDocument&); // creates it on first use
    static PFObjectInstanceManager* find(const RDReportDocument&);

    explicit PFObjectInstanceManager(RDReportDocument&);

    // Returns null when the location can't be read or holds no picture. Such a location is not tried again in this run.
    std::shared_ptr<const plat::Picture> getGraphic(const KTString& location);
    bool isEmpty() const { return m_instances.empty(); }
    void forgetFailures();
    void flushCache(); // forgets everything
    void swap(PFObjectInstanceManager&); // exchanges all pictures

    // These write and read two streams of the document, and a record about them in the archive.
    KTCode storeCache(KTRecordArchive&);
    KTCode loadCache(KTRecordArchive&, DSReportStreamPool&);

private:
    struct Instance {
        std::uint32_t byteCount = 0; // 0: the location failed
        std::optional<std::uint64_t> backingOffset; // not set while the bytes are only in the report file
        SRStoredBlock stored = {};

        // It was shown while the disk was full, and is fetched again when it is needed again.
        bool isLost() const { return byteCount > 0 && !backingOffset && stored.length == 0; }
    };
    struct Recent {
        KTString location;
        std::shared_ptr<const plat::Picture> picture;
    };
    struct IndexEntry;

    KTResult<std::shared_ptr<const plat::Picture>> fetchGraphic(const KTString& location, Instance&);
    KTCode keep(std::span<const std::byte>, Instance&);
    KTCode keepLost(const KTString& location, Instance&);
    KTResult<std::vector<std::byte>> readBytes(Instance&);
    KTCode decompressInstance(Instance&);
    KTResult<std::vector<IndexEntry>> writeValueStream();
    KTCode writeIndexStream(std::span<const IndexEntry>);
    KTCode loadIndexStream(DSReportStreamPool&);

    RDReportDocument& m_document;
    std::map<std::u16string, Instance> m_instances; // by location
    std::vector<Recent> m_recent; // the most recently used is last
    std::unique_ptr<SRTempStream> m_backing;
    std::shared_ptr<SRStoredRange> m_storedValues; // of a loaded report
};
