/*
 * Turns a cross-tab into a short description of its groups and totals, and writes and reads the
 * run of records in which the report file keeps the cross-tab. The run is an item record, the row
 * groups, the column groups and a closing record. Storing and loading must go through these in the
 * same order, because the archive is read in sequence. Storing takes its values from the live
 * cross-tab, while loading fills the description itself.
 */
#include "print/state/DSReportSnapshot.h"

#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

namespace {

enum class CrossTabRecord : std::uint16_t {
    endOfStream = 2,
    groups = 25,
    endOfGroups = 26,
    groupItem = 27,
    endOfGroupItem = 28,
    item = 32,
    endOfItem = 33,
};

// A layout with fields gets level 1 and one without them level 0, as the bool converts to a
// number.
constexpr KTRecordLayout crossTabLayout(CrossTabRecord type, std::span<const KTRecordField> fields = {})
{
    return {.type = type,
        .version = 0x0701,
        .level = !fields.empty(),
        .fields = fields,
        .stopType = CrossTabRecord::endOfStream};
}

struct StoredCrossTab {
    std::int16_t index = -1; // in the report's list
    std::int16_t areaPairIndex = -1;
    std::uint16_t rowCount = 0;
    std::uint16_t columnCount = 0;
    bool isComputedWhileReading = false;
    std::uint8_t gridId = 0;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&StoredCrossTab::index>("index"),
            stored<&StoredCrossTab::areaPairIndex>("areaPairIndex"),
            stored<&StoredCrossTab::rowCount>("rowCount"),
            stored<&StoredCrossTab::columnCount>("columnCount"),
            stored<&StoredCrossTab::isComputedWhileReading>("isComputedWhileReading"),
            stored<&StoredCrossTab::gridId>("gridId"),
        };
        return crossTabLayout(CrossTabRecord::item, fields);
    }
};

struct StoredGroupCount {
    std::uint16_t count = 0;
};
constexpr KTRecordField groupCountFields[] = {stored<&StoredGroupCount::count>("count")};
// No member stands behind this field, so a group item can be stored with whatever object is at
// hand.
constexpr KTRecordField groupItemFields[] = {reserved<std::int16_t {0}>("hasAreaPair")};

KTCode storeCrossTabGroups(KTRecordArchive& archive, std::span<RDGroupOptions* const> groups)
{
    // The count comes first, since loading relies on it to know when to stop. Two groups give the
    // count record with 2, then twice an item record, the options and an end record, and one last
    // end record.
    const StoredGroupCount list {static_cast<std::uint16_t>(groups.size())};
    TRY(storeRecord(archive, crossTabLayout(CrossTabRecord::groups, groupCountFields), &list));
    for (RDGroupOptions* options : groups) {
        TRY(storeRecord(archive, crossTabLayout(CrossTabRecord::groupItem, groupItemFields), &list));
        TRY(options->store(archive));
        TRY(storeRecord(archive, crossTabLayout(CrossTabRecord::endOfGroupItem), &list));
    }
    return storeRecord(archive, crossTabLayout(CrossTabRecord::endOfGroups), &list);
}

KTCode loadCrossTabGroups(KTRecordArchive& archive, std::vector<DSGroupItem>& items)
{
    StoredGroupCount list;
    TRY(loadRecord(archive, crossTabLayout(CrossTabRecord::groups, groupCountFields), &list));
    // The count just read runs down to 0, so an empty list goes straight to its end record. Groups
    // read before a failure stay in items.
    for (; list.count > 0; --list.count) {
        TRY(loadRecord(archive, crossTabLayout(CrossTabRecord::groupItem), &list));
        RDGroupOptions options;
        TRY(options.load(archive));
        items.push_back(DSGroupItem::of(options));
        TRY(loadRecord(archive, crossTabLayout(CrossTabRecord::endOfGroupItem), &list));
    }
    return loadRecord(archive, crossTabLayout(CrossTabRecord::endOfGroups), &list);
}

std::int16_t getAreaPairIndexOf(RDCrossTabObject& crossTab)
{
    // A cross-tab in no section, or in an area pair that the report doesn't find, gets -1.
    const RDSection* section = crossTab.getSection();
    auto index = section ? section->getReport()->getAreaPairIndex(section->getAreaPair()) : std::nullopt;
    return index ? static_cast<std::int16_t>(*index) : std::int16_t {-1};
}

} // namespace

DSCrossTabItem DSCrossTabItem::of(RDCrossTabObject& crossTab)
{
    DSCrossTabItem item;
    item.gridId = crossTab.getGridId();
    item.areaPairIndex = getAreaPairIndexOf(crossTab);
    item.isComputedWhileReading = crossTab.canComputeWhileReading();
    for (const RDGroupOptions* options : crossTab.getRowGroups())
        item.rows.push_back(DSGroupItem::of(*options));
    for (const RDGroupOptions* options : crossTab.getColumnGroups())
        item.columns.push_back(DSGroupItem::of(*options));
    for (std::size_t i = 0; i < crossTab.getNSummarizedFields(); ++i) {
        // Summarized fields of other kinds are left out, so there can be fewer summaries than the
        // cross-tab has fields.
        if (auto* summary = castTo<RDSummaryFieldDefinition>(crossTab.getSummarizedField(i)))
            item.summaries.push_back(DSSummaryItem::of(*summary));
    }
    return item;
}

KTCode DSCrossTabItem::store(KTRecordArchive& archive, RDCrossTabObject& crossTab)
{
    const std::span<RDCrossTabObject* const> all = crossTab.getReport()->crossTabs;
    // The cross-tab must be in its report's list, where its position becomes the index. The two
    // counts are written again by storeCrossTabGroups, and loading goes by those.
    const StoredCrossTab record {static_cast<std::int16_t>(std::ranges::find(all, &crossTab) - all.begin()),
        getAreaPairIndexOf(crossTab), static_cast<std::uint16_t>(crossTab.getRowGroups().size()),
        static_cast<std::uint16_t>(crossTab.getColumnGroups().size()), crossTab.canComputeWhileReading(),
        crossTab.getGridId()};
    TRY(storeRecord(archive, record));
    TRY(storeCrossTabGroups(archive, crossTab.getRowGroups()));
    TRY(storeCrossTabGroups(archive, crossTab.getColumnGroups()));
    return storeRecord(archive, crossTabLayout(CrossTabRecord::endOfItem), &record);
}

// An older record without the id matches no cross-tab, so the results are computed again.
KTCode DSCrossTabItem::load(KTRecordArchive& archive)
{
    // Three values of the item record are kept. The groups are appended to rows and columns, so
    // load expects an item that has none yet. The summaries aren't in these records and stay as
    // they are.
    StoredCrossTab record;
    TRY(loadRecord(archive, record));
    gridId = record.gridId;
    areaPairIndex = record.areaPairIndex;
    isComputedWhileReading = record.isComputedWhileReading;
    TRY(loadCrossTabGroups(archive, rows));
    TRY(loadCrossTabGroups(archive, columns));
    return loadRecord(archive, crossTabLayout(CrossTabRecord::endOfItem), &record);
}
