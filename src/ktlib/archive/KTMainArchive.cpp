/*
 * Splits a stream into its main part and numbered slip streams when loading, and joins them when
 * storing. The constructor looks for the table at the end and lowers m_end to the end of the main
 * part, so that the base class can't read into the slip streams. getSlipStream() gives each one an
 * archive over a memory file on first use. When storing, close() must come last, as only then are
 * these files appended, with their table.
 */
#include "ktlib/archive/KTMainArchive.h"

namespace {

#pragma pack(push, 1)
// Packed to 6 bytes, like Trailer, because both are read and written as raw memory.
struct Entry {
    std::uint16_t number;
    std::uint32_t length;
};
struct Trailer {
    std::uint16_t count;
    std::uint32_t mark;
};
#pragma pack(pop)
constexpr std::uint32_t slipMark = 0x50494C53;

} // namespace

KTMainArchive::KTMainArchive(
    KTFileBase& file, Mode mode, std::size_t bufferSize, KTDoc* document, IsValidSlipStream isValid)
    : KTArchive(file, mode, bufferSize, document)
    , m_isValid(std::move(isValid))
{
    const std::uint64_t start = m_file.getPosition();
    if (isLoading() && (findSlipStreams().failed() || m_file.seek(start).failed()))
        m_slipStreams.clear();
}

KTMainArchive::~KTMainArchive() = default;

// What doesn't look like slip streams is part of the main stream.
KTCode KTMainArchive::findSlipStreams()
{
    std::uint64_t left = m_end - m_file.getPosition();
    Trailer trailer;
    if (left < sizeof trailer)
        return success;
    TRY(m_file.seek(m_end - sizeof trailer));
    TRY(m_file.read(&trailer, sizeof trailer));
    left -= sizeof trailer;
    // Checked before the entries are allocated. A mismatch is no error.
    if (trailer.mark != slipMark || trailer.count > left / sizeof(Entry))
        return success;

    std::vector<Entry> entries(trailer.count);
    std::uint64_t end = m_end - sizeof trailer - entries.size() * sizeof(Entry);
    left -= entries.size() * sizeof(Entry);
    TRY(m_file.seek(end));
    TRY(m_file.read(entries.data(), entries.size() * sizeof(Entry)));
    std::map<std::uint16_t, SlipStream> found;
    // Only lengths are stored, so the starts are found from the back. In 100 bytes with lengths 10
    // and 20, the table starts at 82, the second stream at 62 and the first at 52, which becomes
    // m_end.
    for (auto entry = entries.rbegin(); entry != entries.rend(); ++entry) {
        if (entry->length > left)
            return success;
        left -= entry->length;
        end -= entry->length;
        SlipStream& slip = found[entry->number];
        slip.start = end;
        slip.length = entry->length;
    }
    // Members change only after every entry has fitted.
    m_slipStreams.swap(found);
    m_end = end;
    return success;
}

KTArchive* KTMainArchive::getSlipStream(std::uint16_t number)
{
    if (m_isValid && !m_isValid(number))
        return nullptr;
    if (!isLoading()) {
        SlipStream& slip = m_slipStreams[number];
        if (!slip.archive)
            slip.archive.emplace(slip.file, Mode::store, 1024, getDocument());
        return &*slip.archive;
    }

    auto found = m_slipStreams.find(number);
    if (found == m_slipStreams.end())
        return nullptr;
    SlipStream& slip = found->second;
    if (!slip.archive) {
        // The main part may be half read, so its position is put back after the copy.
        const std::uint64_t position = m_file.getPosition();
        const bool isRead = m_file.seek(slip.start).succeeded() && m_file.copyTo(slip.file, slip.length).succeeded()
            && slip.file.seek(0).succeeded();
        if (m_file.seek(position).failed() || !isRead)
            return nullptr;
        slip.archive.emplace(slip.file, Mode::load, 1024, getDocument());
    }
    return &*slip.archive;
}

KTCode KTMainArchive::close()
{
    if (isLoading() || m_slipStreams.empty())
        return flush();
    std::vector<Entry> entries;
    for (auto& [number, slip] : m_slipStreams) {
        // Brings buffered bytes into the memory file before its content is taken.
        TRY(slip.archive->flush());
        const std::span<const std::byte> content = slip.file.getContent();
        // Entries follow the order of the contents, on which findSlipStreams() depends.
        entries.push_back({number, static_cast<std::uint32_t>(content.size())});
        TRY(storeBlock(content.data(), content.size()));
    }
    Trailer trailer {static_cast<std::uint16_t>(entries.size()), slipMark};
    TRY(storeBlock(entries.data(), entries.size() * sizeof(Entry)));
    TRY(storeBlock(&trailer, sizeof trailer));
    return flush();
}
