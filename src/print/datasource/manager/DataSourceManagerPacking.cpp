// The finished data sources of subreports are packed while nobody uses them, and made again when they are looked up.
// Whatever concerns all data sources unpacks them first, or drops them.

#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSPackedDataSource.h"
#include "print/datasource/manager/DataSourceManager.h"

bool DataSourceManager::pack(DSDataSourceBase& source, DSDataSourceBase& owner, std::uint32_t reading)
{
    DSDataSource& reader = source.getReader();
    // One dependent is the owner, which is removed below, and the others must be the reader's own
    // contexts: with two contexts there are exactly three. Any further user would be left with a
    // data source that is gone.
    const bool isIdle = source.m_useCount == 1 && source.getDependentCount() == 1 + reader.getContexts().getCount()
        && source.m_children.empty() && source.m_triggeredAlerts.empty();
    // The entry is found by its key below, so the index must be up to date.
    if (!isIdle || &reader != &source || m_isIndexStale || m_readingRanges.size() != 1 || !reader.canPack())
        return false;
    // Nothing has been changed so far, so a refusal leaves the data source as it was.
    std::unique_ptr<DSPackedDataSource> packed = reader.pack(m_packedForm);
    if (!packed)
        return false;
    packed->owner = &owner;
    packed->reading = reading;
    packed->serialNumber = source.m_serialNumber;
    // The entry keeps its key and swaps the pointer for the packed form, before the data source is
    // withdrawn.
    m_index.at(source.m_indexKey) = {nullptr, std::move(packed)};
    source.removeDependent(owner);
    withdraw(source);
    return true;
}

DSDataSourceBase& DataSourceManager::unpack(IndexEntry& entry)
{
    DSDataSet& dataSet = *entry.second.packed->form->dataSet;
    makeRoom(dataSet);
    DSDataSourceBase& source = enlist(std::make_unique<DSDataSource>(*this, *entry.second.packed), dataSet);
    source.m_indexKey = entry.first;
    entry.second.source = &source;
    // Taken out of the entry, which now counts as unpacked, but kept alive because the owner and
    // the reading are still needed.
    const std::unique_ptr<DSPackedDataSource> packed = std::move(entry.second.packed);
    packed->owner->attach(source, packed->reading);
    return source;
}

void DataSourceManager::unpackDataSources()
{
    // The entries are collected first and then unpacked by serial number: 7, 3, 5 come back as 3,
    // 5, 7, whatever the order of the index.
    std::vector<IndexEntry*> packed;
    for (IndexEntry& entry : m_index) {
        if (entry.second.packed)
            packed.push_back(&entry);
    }
    std::ranges::sort(packed, {}, [](const IndexEntry* entry) { return entry->first.serialNumber; });
    for (IndexEntry* entry : packed)
        unpack(*entry);
    m_packedForm.reset();
}

std::span<const std::unique_ptr<DSDataSourceBase>> DataSourceManager::getDataSources()
{
    unpackDataSources();
    return m_sources;
}

void DataSourceManager::dropPackedDataSources(const std::function<bool(const DSPackedDataSource&)>& test)
{
    std::erase_if(m_index, [&](const IndexEntry& entry) { return entry.second.packed && test(*entry.second.packed); });
    m_packedForm.reset(); // it holds on to fields
}

// The hashes depend on which parameters are used.
void DataSourceManager::updateIndex()
{
    // The flag is cleared before the work, so a nested call returns at once.
    if (!std::exchange(m_isIndexStale, false))
        return;
    const DSPackedForm* checked = nullptr; // most entries have the same one
    const auto isIndexed = [&](const IndexEntry& entry) {
        const DSPackedDataSource* packed = entry.second.packed.get();
        if (!packed || packed->form.get() == checked)
            return true;
        checked = packed->form.get();
        return checked->isIndexed();
    };
    // One form that isn't indexed is enough to unpack everything, and the entries are then made
    // anew from the data sources.
    if (!std::ranges::all_of(m_index, isIndexed))
        unpackDataSources();
    // Packed entries must stay, because no list of data sources has them.
    std::erase_if(m_index, [](const IndexEntry& entry) { return !entry.second.packed; });
    for (const auto& source : m_sources)
        addToIndex(*source);
}
