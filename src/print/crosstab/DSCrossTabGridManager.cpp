/*
 * Keeps finished grids in a map sorted by data source, cross-tab and group, and moves those that
 * can't be computed from saved records to and from a stream. Because the data source comes first
 * in the key, its grids lie side by side, which removal and writing rely on. The stream holds a
 * data source as its position in `owners`, so reading needs the same order as writing. A failure
 * while loading ends in load, which leaves the manager empty instead of passing the error on.
 */
#include "print/crosstab/DSCrossTabGridManager.h"

#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/grids.h"
#include "print/crosstab/DSCrossTabGrid.h"
#include "print/crosstab/DSGridRecord.h"
#include "print/crosstab/DSGridSpill.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"

#include <charconv>

// --- Keeping grids

DSCrossTabGridManager::Grid DSCrossTabGridManager::findGrid(const Key& key) const
{
    auto found = m_grids.find(key);
    return found == m_grids.end() ? nullptr : found->second;
}

void DSCrossTabGridManager::addGrid(const Key& key, Grid grid)
{
    // The range spans every group number of this cross-tab and data source, so the grid added
    // below becomes their only one. Grids of the same cross-tab for other data sources stay.
    if (key.crossTab->canComputeWhileReading())
        m_grids.erase(m_grids.lower_bound({key.owner, key.crossTab, 0}),
            m_grids.upper_bound({key.owner, key.crossTab, UINT32_MAX}));
    // The cross-tab stays in m_followed even after removeDataSourceGrids has dropped its grids, so
    // a later grid does not register this object a second time.
    if (!m_followed.contains(key.crossTab)) {
        const_cast<RDCrossTabObject*>(key.crossTab)->addDependent(*this); // first, so that no grid outlives its object
        m_followed.insert(key.crossTab);
    }
    m_grids[key] = std::move(grid);
}

void DSCrossTabGridManager::removeDataSourceGrids(const DSDataSourceBase& owner)
{
    // The search key relies on a null cross-tab and group 0 sorting before all real keys of this
    // data source. writeGrids starts its walk in the same way.
    auto entry = m_grids.lower_bound({&owner, nullptr, 0});
    while (entry != m_grids.end() && entry->first.owner == &owner)
        entry = m_grids.erase(entry);
}

void DSCrossTabGridManager::dependeeChanged(KTObject& sender, const KTChange& change)
{
    KTObject::dependeeChanged(sender, change);
    // Erasing from m_followed also tells whether the sender is a cross-tab with a registration
    // here, which spares the scan for others. A new cross-tab at the same address can then
    // register afresh.
    if (change.code == KTChange::goingAway && m_followed.erase(&sender) > 0)
        std::erase_if(m_grids, [&](const auto& entry) { return entry.first.crossTab == &sender; });
}

// --- The content of the stream

namespace {

constexpr char16_t gridStreamName[] = u"CrossTabGridStream";

KTString makeKeyText(std::uint32_t group) { return KTString::fromUtf8(";" + std::to_string(group) + ";"); }

KTResult<std::uint32_t> parseKeyText(const KTString& key)
{
    std::string text = key.toUtf8();
    std::uint32_t group = 0;
    // The first character is skipped unless the text is empty. The result of from_chars needs no
    // check, because the key is built again and compared: ";12;" gives 12 and matches, while
    // ";012;", a missing semicolon or a number too large for 32 bits does not.
    std::from_chars(text.data() + !text.empty(), text.data() + text.size(), group);
    if (makeKeyText(group) != key)
        return KTRStoreError(codes::damagedGrid);
    return group;
}

bool savesGrids(const RDReportDefinition& report)
{
    // False for a report without cross-tabs, as all_of holds for an empty list. Both store and
    // load ask this, and they must agree, or load would look for a record that was not written.
    return !std::ranges::all_of(report.crossTabs, &RDCrossTabObject::canComputeWhileReading);
}

} // namespace

KTResult<std::vector<std::byte>> DSCrossTabGridManager::writeGrids(
    const RDReportDefinition& report, Owners owners) const
{
    std::vector<DSGridSpillEntry> entries;
    std::vector<Grid> grids;
    for (std::size_t owner = 0; owner < owners.size(); ++owner) {
        auto entry = m_grids.lower_bound({owners[owner], nullptr, 0});
        for (; entry != m_grids.end() && entry->first.owner == owners[owner]; ++entry) {
            const auto& [key, grid] = *entry;
            if (key.crossTab->canComputeWhileReading())
                continue;
            // `grids` grows in step with `entries`, because the callback below gets only an index
            // to find the grid by.
            entries.push_back(
                {getGridObjectNumber(*key.crossTab), makeKeyText(key.group), static_cast<std::uint16_t>(owner)});
            grids.push_back(grid);
        }
    }
    return writeGridSpill(report.getDocument(), entries, DSGridOwners::stored,
        [&](KTRecordArchive& archive, std::size_t index) { return writeGridRecord(archive, *grids[index]); });
}

KTCode DSCrossTabGridManager::readGrids(
    std::span<const std::byte> content, const RDReportDefinition& report, Owners owners)
{
    auto readGrid = [&](KTRecordArchive& archive, const DSGridSpillEntry& entry, std::span<const std::byte> record) {
        if (archive.getVersion() != gridDataVersion) // They are computed again, from the saved records.
            return KTRStoreError(codes::damagedGrid);
        // A grid whose number has no data source in the list is skipped and not taken for damage.
        if (entry.owner >= owners.size())
            return success;
        const Grid grid = TRY(readGridRecord(archive, record, report));
        addGrid({owners[entry.owner], &grid->getCrossTab(), TRY(parseKeyText(entry.key))}, grid);
        return success;
    };
    return readGridSpill(report.getDocument(), content, DSGridOwners::stored, readGrid);
}

// --- The stream and its record

KTCode DSCrossTabGridManager::store(
    KTRecordArchive& archive, const RDReportDefinition& report, DSReportStreamPool& pool, Owners owners) const
{
    if (!savesGrids(report))
        return success;
    // Without grids an empty content is still stored, so that the archive has the record that load
    // expects. loadStream takes empty content for success.
    const auto content = m_grids.empty() ? std::vector<std::byte>() : TRY(writeGrids(report, owners));
    return storeGridStream(archive, pool, gridStreamName, content);
}

KTCode DSCrossTabGridManager::loadStream(
    KTRecordArchive& archive, const RDReportDefinition& report, DSReportStreamPool& pool, Owners owners)
{
    const std::vector<std::byte> content = TRY(loadGridStream(archive, pool, gridStreamName));
    return content.empty() ? success : readGrids(content, report, owners);
}

void DSCrossTabGridManager::load(
    KTRecordArchive& archive, const RDReportDefinition& report, DSReportStreamPool& pool, Owners owners)
{
    const KTCode code = savesGrids(report) ? loadStream(archive, report, pool, owners) : success;
    if (code.succeeded())
        return;
    DiagnosticLogger log(u"Loading cross-tab grids");
    log.addInformation(u"Discarding the grids.  Error code", static_cast<std::int32_t>(code.value()));
    KTRIgnoreError();
    // Reading may have added some grids before it failed, so all are dropped and none of a partial
    // set is used.
    m_grids.clear();
}
