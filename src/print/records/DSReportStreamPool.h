#pragma once

#include "ktlib/documents/KTDoc.h"
#include "ktlib/files/KTFileBase.h"

// Where a piece of data lies in the report file.
struct SRStreamInfo {
    std::uint32_t number = 0; // 0: there is no such data
    KTString name;
    std::uint16_t version = 0; // of the data's format
    std::uint64_t start = 0;
    std::uint64_t length = 0;

    KTCode store(KTRecordArchive&) const; // record 115
    KTCode load(KTRecordArchive&);
};

// A compressed block inside a range.
struct SRStoredBlock {
    std::uint64_t offset = 0; // from the start of the range
    std::uint64_t length = 0;
};

// Data in the report file that is read when it is needed. The range follows the document into its new file after a
// successful save that copied it. A failed save, or the save of a copy, changes nothing.
class SRStoredRange {
public:
    const SRStreamInfo& getInfo() const { return m_info; }
    KTCode expand(const SRStoredBlock&, KTFileBase& output) const; // appends; on failure the output is unchanged
    KTResult<std::vector<std::byte>> expand() const; // a range that consists of one block
    KTResult<std::vector<std::byte>> readUncompressed() const;
    KTCode explode(KTFileBase& output) const; // a whole stream of version 6; appends

private:
    friend class DSReportStreamPool;

    SRStreamInfo m_info;
    plat::Ref<plat::IStorage> m_storage;
    std::shared_ptr<KTFileBase> m_stream;
};

// Compresses and enciphers the blocks of one range.
class SRStreamCompressor {
public:
    explicit SRStreamCompressor(KTFileBase& output)
        : m_output(output)
        , m_start(output.getPosition())
    {
    }

    KTResult<SRStoredBlock> compress(KTFileBase& input, std::uint64_t offset, std::uint64_t length);
    KTResult<SRStoredBlock> compress(std::span<const std::byte>);

private:
    KTFileBase& m_output;
    std::uint64_t m_start;
};

// The streams in which the data sources of one document keep their data. All ranges of one name share a stream. The
// document notifies the pool when a save ends, so the owners of the ranges have nothing to put back or take over.
class DSReportStreamPool final : public KTDocItem {
public:
    explicit DSReportStreamPool(KTDoc& document)
        : KTDocItem(document)
    {
    }

    // --- Loading. Fails with missingSavedStream when the stream is absent or too short.
    KTResult<std::shared_ptr<SRStoredRange>> openRange(const SRStreamInfo&);
    KTResult<std::shared_ptr<SRStoredRange>> openWholeStream(SRStreamInfo); // older data had a stream for each range

    // --- Saving. These append to the file that is being written, and return what its records must say.
    using Writer = std::function<KTCode(SRStreamCompressor&)>;
    KTResult<SRStreamInfo> writeRange(const KTString& name, std::uint16_t version, const Writer&);
    KTResult<SRStreamInfo> writeRange(const KTString& name, std::uint16_t version, std::span<const std::byte>);
    KTResult<SRStreamInfo> writeUncompressed(const KTString& name, std::span<const std::byte>);
    KTResult<SRStreamInfo> copyRange(const std::shared_ptr<SRStoredRange>&); // as it is, without expanding it

    void onSaveEnded(bool isOwnFile) override;

private:
    KTResult<SRStreamInfo> append(
        const KTString& name, std::uint16_t version, const std::function<KTCode(KTFileBase&)>&);
    KTResult<std::shared_ptr<KTFileBase>> openStream(const SRStreamInfo&);
    KTCode moveRange(SRStoredRange&, const SRStreamInfo&);

    struct OpenStream {
        const plat::IStorage* storage;
        std::uint32_t number;
        KTString name;
        std::weak_ptr<KTFileBase> stream;
    };
    std::vector<OpenStream> m_openStreams;

    // Of the save in progress
    std::map<std::u16string, std::uint32_t> m_numberOfName;
    std::vector<std::pair<std::weak_ptr<SRStoredRange>, SRStreamInfo>> m_copies;
};
