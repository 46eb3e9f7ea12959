#pragma once

#include "platform/storage/Folder.h"

// Reads and writes whole files of the compound-file format.
namespace plat {

namespace compound {
struct WritingPlan;
}

// The file of a storage, whose content never changes. A short one is read at once, since its streams are read in many
// small parts.
class StoredFile {
public:
    explicit StoredFile(std::shared_ptr<const File> file);

    std::uint64_t getLength() const { return m_length; }
    HResult readAt(std::uint64_t position, void* buffer, std::size_t count, std::size_t& done) const;

private:
    std::shared_ptr<const File> m_file;
    std::uint64_t m_length;
    std::vector<std::byte> m_content; // empty unless the file is short
};

// The bytes of a stream in a file, which lie there in one or more pieces.
class FileBytes final : public StreamBytes {
public:
    struct Piece {
        std::uint64_t start; // in the stream
        std::uint64_t position; // in the file
    };

    FileBytes(std::shared_ptr<const StoredFile> file, std::uint64_t length, std::vector<Piece> pieces)
        : m_file(std::move(file))
        , m_length(length)
        , m_pieces(std::move(pieces))
    {
    }

    std::uint64_t getLength() const override { return m_length; }
    HResult readAt(std::uint64_t position, void* buffer, std::size_t count) const override;

private:
    std::shared_ptr<const StoredFile> m_file;
    std::uint64_t m_length;
    std::vector<Piece> m_pieces; // none when the file is damaged there
};

// Reads the tables and the directory; stream contents are read on demand. Any damage is reported as
// STG_E_DOCFILECORRUPT, and memory use is bounded by the file's length. A stream with an invalid sector chain fails
// with that code when it is read.
HResult readCompoundFile(const std::shared_ptr<const File>& file, Folder& root);

// Writes a folder as it is when the writer is made.
class CompoundWriter {
public:
    using Sink = std::function<HResult(const void* bytes, std::size_t count)>;

    explicit CompoundWriter(const Folder& root);
    ~CompoundWriter();

    // Writes the file sequentially, with no more than a small buffer in memory.
    HResult write(const Sink& sink);
    // Makes the folder's streams continue to read from the newly written file.
    void moveStreamsTo(const std::shared_ptr<const File>& file);

private:
    std::unique_ptr<compound::WritingPlan> m_plan;
};

// Passes the file that would hold the storage to the sink, piece by piece.
struct IStorage;
HResult writeCompoundFile(IStorage&, const CompoundWriter::Sink&);

} // namespace plat
