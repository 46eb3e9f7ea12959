#include "print/olap/DSOlapGridManager.h"

#include "ktlib/archive/KTArchive.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/ktlib.h"
#include "messages/olap.h"
#include "print/crosstab/DSGridSpill.h"
#include "print/olap/DSOLAPGrid.h"
#include "print/olap/DSOlapPlace.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/olap/RDOlapCubeInfo.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"

static constexpr char16_t olapStreamName[] = u"OlapGridStream";

DSOlapGridManager::Grids& DSOlapGridManager::getGridsOf(const RDOlapGridObject& object)
{
    if (const auto kept = m_grids.find(&object); kept != m_grids.end())
        return kept->second;
    const_cast<RDOlapGridObject&>(object).addDependent(*this); // comes first, so that no entry outlives its object
    return m_grids[&object];
}

// The stream has no texts of page members. The labels have stored the last ones, which fit if there is only one grid.
// Otherwise the values of the parameters stand in.
static DSOlapPlace::PageTexts guessPageTexts(const RDOlapGridObject& object, const DSOlapPlace& place, bool isOnlyGrid)
{
    DSOlapPlace::PageTexts texts;
    const RDOlapQualifyConditions& conditions = object.getDefinition().qualifyConditions;
    for (std::size_t i = 0; place.isComplete() && i < conditions.size(); ++i) {
        const RDOlapGridQualifyDimCondition& condition = *conditions[i];
        if (!condition.usesMemberFields() && condition.getParameterField()) {
            texts[std::u16string(condition.getLookupName().view())] = isOnlyGrid && !condition.selectedMember.isEmpty()
                ? condition.selectedMember
                : place.getMemberNames()[i];
        }
    }
    return texts;
}

KTResult<std::shared_ptr<DSOLAPGrid>> DSOlapGridManager::getGrid(
    FLRecordContext& context, const RDOlapGridObject& object)
{
    const DSOlapPlace place = TRY(DSOlapPlace::find(object, context));
    const std::u16string key(place.getKeyText().view());
    std::shared_ptr<DSOLAPGrid> grid;
    Grids& kept = getGridsOf(object);
    if (const auto found = kept.find(key); found != kept.end() && found->second->hasFailed())
        kept.erase(found);
    if (kept.contains(key)) {
        grid = kept.at(key);
        if (grid->pageTexts.empty())
            grid->pageTexts = guessPageTexts(object, place, kept.size() == 1);
    } else {
        auto& bound = const_cast<RDOlapGridObject&>(object);
        TRY(bound.bindToCube()); // which may change the object, and so drop its instances
        grid = TRY(computeOlapGrid(bound, place, findOwnView(object, place)));
        getGridsOf(object)[key] = grid;
    }
    for (const auto& [dimension, text] : grid->pageTexts)
        object.getLabelsObject().selectMember(KTString(dimension), text);
    return grid;
}

void DSOlapGridManager::addInstance(DSOlapGridInstance instance)
{
    getGridsOf(*instance.object); // so that the object notifies us
    m_instances.push_back(std::move(instance));
}

const OlapView* DSOlapGridManager::findOwnView(const RDOlapGridObject& object, const DSOlapPlace& place) const
{
    const auto found = std::ranges::find_if(m_instances, [&](const DSOlapGridInstance& instance) {
        return instance.object == &object && instance.memberNames == place.getMemberNames();
    });
    return found == m_instances.end() ? nullptr : &found->view;
}

void DSOlapGridManager::discardGrids()
{
    for (auto& [object, grids] : m_grids)
        grids.clear();
    m_instances.clear();
}

void DSOlapGridManager::discardGridsOf(const KTObject& object)
{
    if (const auto kept = m_grids.find(&object); kept != m_grids.end()) // Destructors call this.
        kept->second.clear();
    std::erase_if(m_instances, [&](const DSOlapGridInstance& instance) { return instance.object == &object; });
}

static bool hasChartOrMap(const RDReportDefinition& report) { return !report.getObjects<RDAnalysisObject>().empty(); }

// The grids that were saved with an object of the older form weren't made from a view. They are dropped once it has a
// view, and at once if a chart or map would show the cube's present figures beside them.
void DSOlapGridManager::checkOlapGrids(const RDReportDefinition& report)
{
    for (const RDOlapGridObject* grid : report.olapGrids) {
        if (!grid->isInOlderForm()) {
            if (m_inOlderForm.erase(grid) > 0)
                discardGridsOf(*grid);
            continue;
        }
        getGridsOf(*grid); // so that the object notifies us
        m_inOlderForm.insert(grid);
        if (hasChartOrMap(report))
            discardGridsOf(*grid);
    }
}

// A closed cube stays closed for an object that has results, since those were loaded with the report. One of the older
// form is saved only after it was bound.
bool DSOlapGridManager::canCompleteGrids(const RDOlapGridObject& object) const
{
    const RDOlapGridDefinition& definition = object.getDefinition();
    if (!definition.cubeInfo || !definition.view->isUnderstood())
        return false;
    if (definition.cubeInfo->isConnected())
        return true;
    const auto kept = m_grids.find(&object);
    if (kept != m_grids.end() && !kept->second.empty() && !object.isInOlderForm())
        return false;
    const bool isReachable = definition.cubeInfo->verifyConnection().succeeded();
    if (!isReachable)
        KTRIgnoreError();
    return isReachable;
}

void DSOlapGridManager::dependeeChanged(KTObject& sender, const KTChange& change)
{
    KTObject::dependeeChanged(sender, change);
    const bool isGone = change.code == KTChange::goingAway;
    if (isGone || change.code == KTChange::dimensionsChanged || change.code == KTChange::axesExchanged)
        discardGridsOf(sender);
    if (isGone) {
        m_grids.erase(&sender);
        m_inOlderForm.erase(&sender);
    }
}

// --- Storage

KTResult<std::vector<std::byte>> DSOlapGridManager::writeGrids(const RDReportDefinition& report) const
{
    std::vector<DSGridSpillEntry> entries;
    std::vector<const DSOLAPGrid*> grids;
    for (RDOlapGridObject* object : report.olapGrids) {
        const auto kept = m_grids.find(object);
        if (kept == m_grids.end())
            continue;
        for (const auto& [key, grid] : kept->second) {
            if (key.size() * sizeof(char16_t) > UINT16_MAX) // too long for the index, so it is computed again
                continue;
            if (const KTCode code = grid->readAllCells(); code.failed()) {
                if (report.isCancelled())
                    return KTRStoreError(codes::userCancelled, code);
                if (GetKTErrorChain(code).contains(codes::olapQueryStopped))
                    return code;
                KTRIgnoreError();
                continue;
            }
            entries.push_back({object->getGridId(), KTString(key)});
            grids.push_back(grid.get());
        }
    }
    if (entries.empty())
        return std::vector<std::byte>();
    return writeGridSpill(report.getDocument(), entries, DSGridOwners::omitted,
        [&](KTRecordArchive& archive, std::size_t index) { return grids[index]->store(archive); });
}

// Older keys name the members of the pages in other words. Those of an object with one place don't matter. A grid whose
// key isn't found later is computed again.
static KTString toPresentKey(const RDOlapGridObject& object, KTString key, std::uint16_t version)
{
    if (version == gridDataVersion)
        return key;
    if (const std::optional<DSOlapPlace> place = DSOlapPlace::findOnly(object))
        return place->getKeyText();
    key.replace(u"\\", u"\\\\");
    return key;
}

KTCode DSOlapGridManager::readGrids(std::span<const std::byte> content, const RDReportDefinition& report)
{
    auto readGrid = [&](KTRecordArchive& archive, const DSGridSpillEntry& entry, std::span<const std::byte>) {
        const auto found = std::ranges::find(report.olapGrids, entry.objectNumber, &RDOlapGridObject::getGridId);
        if (found == report.olapGrids.end())
            return success;
        const auto& object = **found;
        const KTString key = toPresentKey(object, entry.key, archive.getVersion());
        getGridsOf(object)[std::u16string(key.view())] = TRY(DSOLAPGrid::load(archive, object));
        return success;
    };
    return content.empty() ? success : readGridSpill(report.getDocument(), content, DSGridOwners::omitted, readGrid);
}

KTCode DSOlapGridManager::store(
    KTRecordArchive& archive, const RDReportDefinition& report, DSReportStreamPool& pool) const
{
    if (report.olapGrids.empty())
        return success;
    return storeGridStream(archive, pool, olapStreamName, TRY(writeGrids(report)));
}

void DSOlapGridManager::load(KTRecordArchive& archive, const RDReportDefinition& report, DSReportStreamPool& pool)
{
    if (report.olapGrids.empty() || !archive.isTSLVRecordOfType(RecordType::gridStream))
        return;
    readOrDiscard([&] { return readGrids(TRY(loadGridStream(archive, pool, olapStreamName)), report); });
}

void DSOlapGridManager::loadV60(KTArchive& archive, const RDReportDefinition& report, DSReportStreamPool& pool)
{
    constexpr std::uint16_t knownVersion = 0x0600;
    if (report.olapGrids.empty())
        return;
    readOrDiscard([&]() -> KTCode {
        std::uint16_t version = 0; // 0: no grids are stored
        std::uint32_t number = 0;
        TRY(archive.load(version));
        if (version != knownVersion)
            return success;
        TRY(archive.load(number));
        return readGrids(TRY(expandImplodedGrids(pool, number, olapStreamName)), report);
    });
}

void DSOlapGridManager::readOrDiscard(const std::function<KTCode()>& read)
{
    const KTCode code = read();
    if (code.succeeded())
        return;
    DiagnosticLogger log(u"Loading OLAP grids");
    log.addInformation(u"Discarding the grids.  Error code", static_cast<std::int32_t>(code.value()));
    KTRIgnoreError();
    discardGrids();
}
