/*
 * Finds, computes, drops and stores the value grids. Grids are listed under the data source that
 * reads the records, so a drill-down view can share those of its reader. Each reader and object
 * also has a run, which carries group names from one request to the next. A request takes the run
 * out, finds or fills the grid with it and puts it back. New grids are counted by cells, and past
 * a limit the ones that nobody else holds are dropped.
 */
#include "print/analysis/DSGridManager.h"

#include "messages/chartdefinition.h"
#include "print/analysis/DSAnalysisStream.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/map/RDMapObject.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"

#include <unordered_set>

static DSGridManager::Grid createGrid(RDAnalysisObject& object)
{
    if (isA<RDMapObject>(object))
        return std::make_shared<DSMapValueGrid>(&object);
    return std::make_shared<DSChartValueGrid>(&object);
}

KTResult<DSGridManager::Grid> DSGridManager::getGrid(DSDataContext& context, RDAnalysisObject& object)
{
    const DSGridKey ownKey = TRY(makeGridKey(context, object));
    DSDataSource& reader = ownKey.dataSource->getReader();
    // Two keys are needed for a view: ownKey names the view and is used to fill the grid, while
    // key may name the reader and is used to look it up and keep it.
    DSGridKey key = ownKey;
    if (key.dataSource != &reader && key.isComputableWhileReadingRecords())
        key.dataSource = &reader; // a view sees the same values

    const std::pair runKey(&reader, &object);
    // If a later step fails, the run is not put back, and the next request begins with an empty
    // one.
    DSValueGridRun run = std::exchange(m_runs[runKey], {}); // reading may change the lists
    // Names come from the overview's grid if the run has none yet. This calls getGrid again for
    // the other object, which has a run of its own.
    if (RDAnalysisObject* overview = run.namedGroups == 0 ? findOverview(object) : nullptr)
        beginNames(run, *TRY(getGrid(context, *overview)));
    const Grids& grids = m_grids[&reader];
    if (const auto found = grids.find(key); found != grids.end()) {
        // A copy of the pointer keeps the grid alive if the lists change while names are placed.
        const Grid known = found->second;
        known->refreshLabelsForLocale();
        TRY(placeNames(*known, context, run));
        m_runs[runKey] = std::move(run);
        return known;
    }
    if (DSStatusSink* sink = reader.getStatusSink())
        sink->showCalculatingAdvancedChart();
    Grid grid = createGrid(object);
    grid->key = ownKey;
    TRY(fillValueGrid(*grid, context, run));
    m_runs[runKey] = std::move(run);
    // From here on the grid's key equals the one in the map, which makeRoomFor, store and the
    // removals rely on.
    grid->key = key;
    // Room is made before the grid is listed. With a use count of 1 it would otherwise be dropped
    // by its own request.
    makeRoomFor(*grid);
    return m_grids[&reader][key] = std::move(grid);
}

// Values from a cube are kept, since the saved records can't give them again.
static bool canBeDropped(const DSGridKey& key)
{
    return key.index > 0 && !castTo<RDOlapValueGridDefinition>(key.reportObject->getValueGridDefinition());
}

void DSGridManager::makeRoomFor(const DSGridValueBase& grid)
{
    constexpr std::size_t overhead = 50; // even an empty grid takes as much memory as that many cells
    if (!canBeDropped(grid.key))
        return;
    // A grid of 10 by 5 counts as 100 cells. The 500th of these reaches the limit of 50,000, and
    // the 501st exceeds it and starts the clearing.
    m_newCells += overhead + static_cast<std::size_t>(grid.getNRows()) * static_cast<std::size_t>(grid.getNColumns());
    if (m_newCells <= cellLimit)
        return;
    // This counts cells added since the last clearing, not those held. It restarts even if nothing
    // can be dropped, so grids still in use don't cause a search at every request.
    m_newCells = 0;
    for (auto& [reader, grids] : m_grids)
        std::erase_if(
            grids, [](const auto& entry) { return canBeDropped(entry.first) && entry.second.use_count() == 1; });
}

void DSGridManager::removeGridsOfObject(const RDAnalysisObject& object)
{
    std::erase_if(m_runs, [&](const auto& entry) { return entry.first.second == &object; });
    for (auto& [reader, grids] : m_grids)
        std::erase_if(grids, [&](const auto& entry) { return entry.first.reportObject == &object; });
}

void DSGridManager::removeGridsOfDataSource(DSDataSourceBase& source)
{
    // Runs are listed by reader, so removing a view also ends the runs of its reader.
    std::erase_if(m_runs, [&](const auto& entry) { return entry.first.first == &source.getReader(); });
    const auto found = m_grids.find(&source.getReader());
    if (found == m_grids.end())
        return;
    // A reader takes its whole list with it, including the grids of its views. A view takes only
    // the grids under its own key; those shared with the reader stay.
    if (found->first == &source)
        m_grids.erase(found);
    else
        std::erase_if(found->second, [&](const auto& entry) { return entry.first.dataSource == &source; });
}

// --- Storage

namespace {

constexpr DSAnalysisStream gridStream {
    u"AnalysisGridsStream", DSAnalysisRecordType::grids, DSAnalysisRecordType::endOfGrids};

struct GridsRecord {
    std::uint32_t streamNumber = 0;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            reserved<std::uint32_t {2}>(),
            stored<&GridsRecord::streamNumber>("streamNumber"),
        };
        return {.type = DSAnalysisRecordType::gridsStream,
            .version = analysisRecordVersion,
            .level = 1,
            .fields = fields,
            .end = DSAnalysisRecordType::endOfGridsStream};
    }
};

} // namespace

KTCode DSGridManager::store(KTRecordArchive& archive, DSGridKey::DataSources sources) const
{
    const std::unordered_set<const DSDataSourceBase*> storedSources(sources.begin(), sources.end());
    std::vector<const DSGridValueBase*> storable;
    for (const auto& [reader, grids] : m_grids) {
        for (const auto& [key, grid] : grids) {
            // A grid whose source isn't in the list is left out, as the stored entries are
            // resolved against that list.
            if (storedSources.contains(key.dataSource) && grid->isStorable())
                storable.push_back(grid.get());
        }
    }
    const GridsRecord record {archive.getDocument()->assignStreamID()};
    // The grids are written before the record that holds their stream number, so a failure leaves
    // no record that points to a removed stream.
    TRY_AS(codes::storeValueGridsFailed,
        gridStream.write(*archive.getDocument(), record.streamNumber, storable.size(),
            [&](KTRecordArchive& stream, std::size_t index) { return storable[index]->storeGrid(stream, sources); }));
    return storeRecord(archive, record);
}

// Versions before 10.2 stored grids with a group for each record in another way.
static bool isOutdatedGrid(const DSGridValueBase& grid, const RDReportDocument& document)
{
    const auto* details = castTo<RDDetailValueGridDefinition>(grid.getReportObject()->getValueGridDefinition());
    return details && details->isForEachRecord() && document.getVersion() < RDFileVersion {10, 2};
}

KTCode DSGridManager::load(KTRecordArchive& archive, DSGridKey::DataSources sources)
{
    GridsRecord record;
    TRY(loadRecord(archive, record));
    auto loadOne = [&](KTRecordArchive& stream) {
        const Grid grid =
            TRY(DSGridValueBase::createValueGridFromArchive(stream, *RDReportDefinition::of(stream), sources));
        // A grid that doesn't fit its object is passed over without an error, and the loop goes on
        // with the next. If two have the same key, emplace keeps the first.
        if (grid->isMapGrid() == isA<RDMapObject>(*grid->getReportObject())
            && !isOutdatedGrid(*grid, RDReportDocument::of(*stream.getDocument())))
            m_grids[&grid->key.dataSource->getReader()].emplace(grid->key, grid);
        return success;
    };
    TRY_AS(codes::loadValueGridsFailed, gridStream.read(archive, record.streamNumber, loadOne));
    return success;
}
