#include "print/crosstab/DSCrossTabGridManager.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/files/KTMemFile.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/datasource.h"
#include "messages/grids.h"
#include "messages/ktlib.h"
#include "messages/totals.h"
#include "platform/files/Access.h"
#include "print/crosstab/DSCrossTabGrid.h"
#include "print/crosstab/DSGridRecord.h"
#include "print/records/DSReportStreamPool.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/report/RDReport.h"

#include <charconv>

// --- Keeping grids

DSCrossTabGridManager::Grid DSCrossTabGridManager::findGrid(const Key& key) const
{
    auto found = m_grids.find(key);
    return found == m_grids.end() ? nullptr : found->second;
}

void DSCrossTabGridManager::addGrid(const Key& key, Grid grid)
{
    if (key.crossTab->canComputeWhileReading())
        m_grids.erase(m_grids.lower_bound({key.owner, key.crossTab, 0}),
            m_grids.upper_bound({key.owner, key.crossTab, UINT32_MAX}));
    if (m_followed.insert(key.crossTab).second)
        const_cast<RDCrossTabObject*>(key.crossTab)->addDependent(*this);
    m_grids[key] = std::move(grid);
}

void DSCrossTabGridManager::removeDataSourceGrids(const DSDataSourceBase& owner)
{
    auto entry = m_grids.lower_bound({&owner, nullptr, 0});
    while (entry != m_grids.end() && entry->first.owner == &owner)
        entry = m_grids.erase(entry);
}

void DSCrossTabGridManager::dependeeChanged(KTObject& sender, const KTChange& change)
{
    KTObject::dependeeChanged(sender, change);
    if (change.code == KTChange::goingAway && m_followed.erase(&sender) > 0)
        std::erase_if(m_grids, [&](const auto& entry) { return entry.first.crossTab == &sender; });
}

// --- The content of the stream: a header, the grids, and an index of them

namespace {

constexpr char16_t gridStreamName[] = u"CrossTabGridStream";
constexpr std::uint16_t gridStreamVersion = 0x0900;
constexpr std::uint16_t gridDataVersion = 0x0B00;
constexpr std::uint16_t spillMark = 0x0600;

struct [[gnu::packed]] SpillHeader {
    std::uint16_t firstMark = spillMark;
    std::uint16_t length = sizeof(SpillHeader);
    std::uint32_t entryCount = 0;
    std::uint16_t secondMark = spillMark;
    std::uint32_t indexStart = 0;
    std::uint32_t indexLength = 0;
    std::uint32_t entriesStart = sizeof(SpillHeader);
    std::uint32_t entriesLength = 0;
    std::uint16_t version = gridDataVersion;
};
static_assert(sizeof(SpillHeader) == 28);

struct IndexEntry {
    std::uint32_t offset = 0; // from the start of the entries
    std::uint32_t group = 0;
    std::uint16_t owner = 0;
};

// A key is a list of texts, which is empty for a cross-tab, and a list of numbers. Each item ends with a semicolon.
KTString makeKeyText(std::uint32_t group) { return KTString::fromUtf8(";" + std::to_string(group) + ";"); }

KTResult<std::uint32_t> readKeyText(KTRecordArchive& archive)
{
    std::uint16_t length = 0;
    TRY(archive.loadCount(length, 1));
    std::u16string key((length + 1) / sizeof(char16_t), u'\0');
    TRY(archive.loadBlock(key.data(), length));
    std::string text = KTString(key).toUtf8();
    std::uint32_t group = 0;
    std::from_chars(text.data() + !text.empty(), text.data() + text.size(), group);
    if (makeKeyText(group).view() != key)
        return KTRStoreError(codes::damagedGrid);
    return group;
}

// Calls `read` with an archive over a part of the content.
template <typename Read>
KTCode readSection(
    std::span<const std::byte> content, std::uint64_t start, std::uint64_t length, KTDoc* document, Read read)
{
    if (start + length > content.size())
        return KTRStoreError(codes::damagedGrid);
    auto section = content.subspan(start, length);
    KTMemFile file(std::vector<std::byte>(section.begin(), section.end()));
    KTRecordArchive archive(file, gridDataVersion, 0, document);
    TRY(archive.rewind());
    return read(archive);
}

KTCode readIndex(KTRecordArchive& archive, std::uint32_t count, std::vector<IndexEntry>& index)
{
    for (; count > 0; --count) {
        IndexEntry& entry = index.emplace_back();
        std::uint16_t objectNumber = 0; // the grid has it too
        TRY(archive.load(objectNumber));
        TRY(archive.load(entry.offset));
        entry.group = TRY(readKeyText(archive));
    }
    for (IndexEntry& entry : index)
        TRY(archive.load(entry.owner));
    return success;
}

} // namespace

KTResult<std::vector<std::byte>> DSCrossTabGridManager::writeGrids(const RDReport& report, Owners owners) const
{
    KTMemFile file;
    KTRecordArchive archive(file, gridDataVersion, 0, report.getDocument());
    SpillHeader header;
    TRY(archive.storeBlock(&header, sizeof header));
    auto getPosition = [&]() -> KTResult<std::uint32_t> {
        TRY(archive.flush());
        if (file.getLength() > UINT32_MAX)
            return KTRStoreError(codes::storingGrids);
        return static_cast<std::uint32_t>(file.getLength());
    };

    std::vector<std::pair<const RDCrossTabObject*, IndexEntry>> index;
    for (std::size_t owner = 0; owner < owners.size(); ++owner) {
        auto entry = m_grids.lower_bound({owners[owner], nullptr, 0});
        for (; entry != m_grids.end() && entry->first.owner == owners[owner]; ++entry) {
            const auto& [key, grid] = *entry;
            if (key.crossTab->canComputeWhileReading())
                continue;
            std::uint32_t offset = TRY(getPosition()) - header.entriesStart;
            index.push_back({key.crossTab, {offset, key.group, static_cast<std::uint16_t>(owner)}});
            TRY(writeGridRecord(archive, *grid));
        }
    }
    header.entryCount = static_cast<std::uint32_t>(index.size());
    header.indexStart = TRY(getPosition());
    header.entriesLength = header.indexStart - header.entriesStart;
    for (const auto& [crossTab, entry] : index) {
        KTString key = makeKeyText(entry.group);
        auto keyBytes = std::as_bytes(std::span(key.view()));
        TRY(archive.store(getGridObjectNumber(*crossTab)));
        TRY(archive.store(entry.offset));
        TRY(archive.store(static_cast<std::uint16_t>(keyBytes.size())));
        TRY(archive.storeBlock(keyBytes.data(), keyBytes.size()));
    }
    for (const auto& [crossTab, entry] : index)
        TRY(archive.store(entry.owner));
    header.indexLength = TRY(getPosition()) - header.indexStart;

    std::vector<std::byte> content(file.getContent().begin(), file.getContent().end());
    std::memcpy(content.data(), &header, sizeof header);
    return content;
}

KTCode DSCrossTabGridManager::readGrids(std::span<const std::byte> content, const RDReport& report, Owners owners)
{
    SpillHeader header;
    if (content.size() < sizeof header)
        return KTRStoreError(codes::damagedGrid);
    std::memcpy(&header, content.data(), sizeof header);
    if (header.firstMark != spillMark || header.secondMark != spillMark || header.length < sizeof header
        || header.version != gridDataVersion)
        return KTRStoreError(codes::unknownTotallerVersion);

    std::vector<IndexEntry> index;
    TRY(readSection(content, header.indexStart, header.indexLength, nullptr,
        [&](KTRecordArchive& archive) { return readIndex(archive, header.entryCount, index); }));
    std::ranges::sort(index, {}, &IndexEntry::offset);
    for (std::size_t i = 0; i < index.size(); ++i) {
        const IndexEntry& entry = index[i];
        std::uint32_t end = i + 1 < index.size() ? index[i + 1].offset : header.entriesLength;
        if (entry.owner >= owners.size() || end < entry.offset)
            continue;
        TRY(readSection(content, std::uint64_t {header.entriesStart} + entry.offset, end - entry.offset,
            report.getDocument(), [&](KTRecordArchive& archive) {
                Grid grid = TRY(readGridRecord(archive, report));
                addGrid({owners[entry.owner], &grid->getCrossTab(), entry.group}, grid);
                return success;
            }));
    }
    return success;
}

// --- The stream and its record

namespace {

struct GridStreamRecord {
    std::uint16_t streamVersion = 0; // 0: no grids are stored
    std::uint32_t streamID = 0;
    std::uint32_t streamSize = 0;

    static const KTRecordLayout& layout()
    {
        using Record = GridStreamRecord;
        static constexpr KTRecordField fields[] = {
            stored<&Record::streamVersion>("streamVersion"),
            onlyIf<&Record::streamVersion>(stored<&Record::streamID>("streamID")),
            onlyIf<&Record::streamVersion>(stored<&Record::streamSize>("streamSize")),
        };
        static constexpr KTRecordLayout layout {RecordType::gridStream, 0x0700, 1, fields};
        return layout;
    }
};

bool savesGrids(const RDReport& report)
{
    return !std::ranges::all_of(report.getCrossTabs(), &RDCrossTab::canComputeWhileReading);
}

} // namespace

KTCode DSCrossTabGridManager::store(
    KTRecordArchive& archive, const RDReport& report, DSReportStreamPool& pool, Owners owners) const
{
    if (!savesGrids(report))
        return success;
    GridStreamRecord record;
    if (!m_grids.empty()) {
        KTResult<SRStreamInfo> written =
            pool.writeRange(gridStreamName, gridStreamVersion, TRY(writeGrids(report, owners)));
        if (written.failed())
            return KTRStoreError(codes::savedDataFailed, written.code());
        SRStreamInfo stream = written.take();
        record = {gridStreamVersion, stream.number, static_cast<std::uint32_t>(stream.length)};
    }
    return storeRecord(archive, record);
}

KTCode DSCrossTabGridManager::loadStream(
    KTRecordArchive& archive, const RDReport& report, DSReportStreamPool& pool, Owners owners)
{
    GridStreamRecord record;
    if (KTCode code = loadRecord(archive, record); code != codes::recordNotFound)
        TRY(code);
    if (record.streamVersion != gridStreamVersion || record.streamID == 0)
        return success;
    std::uint64_t size = record.streamSize; // older records lack it
    if (auto file = size == 0
            ? report.getDocument()->openStream(record.streamID, plat::access::exclusive, gridStreamName)
            : nullptr)
        size = file->getLength();
    auto range = TRY(pool.openRange({record.streamID, gridStreamName, record.streamVersion, 0, size}));
    return readGrids(TRY(range->expand()), report, owners);
}

void DSCrossTabGridManager::load(
    KTRecordArchive& archive, const RDReport& report, DSReportStreamPool& pool, Owners owners)
{
    KTCode code = savesGrids(report) ? loadStream(archive, report, pool, owners) : success;
    if (code.succeeded())
        return;
    DiagnosticLogger log(u"Loading cross-tab grids");
    log.addInformation(u"Discarding the grids.  Error code", static_cast<std::int32_t>(code.value()));
    KTRIgnoreError();
    m_grids.clear();
}
