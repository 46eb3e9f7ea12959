#include "print/olap/DSOlapGridManager.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "olap/RDOlapCubeInfo.h"
#include "print/crosstab/DSGridSpill.h"
#include "print/olap/DSOLAPGrid.h"
#include "print/olap/DSOlapPlace.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/report/RDReport.h"

static constexpr char16_t olapStreamName[] = u"OlapGridStream";

DSOlapGridManager::Grids& DSOlapGridManager::getGridsOf(const RDOlapGridObject& object)
{
    const auto [entry, isNew] = m_grids.try_emplace(&object);
    if (isNew)
        const_cast<RDOlapGridObject&>(object).addDependent(*this);
    return entry->second;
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

KTResult<std::shared_ptr<const DSOLAPGrid>> DSOlapGridManager::getGrid(
    FLRecordContext& context, const RDOlapGridObject& object)
{
    const DSOlapPlace place = TRY(DSOlapPlace::find(object, context));
    const std::u16string key(place.getKeyText().view());
    std::shared_ptr<DSOLAPGrid> grid;
    if (const Grids& kept = getGridsOf(object); kept.contains(key)) {
        grid = kept.at(key);
        if (grid->pageTexts.empty())
            grid->pageTexts = guessPageTexts(object, place, kept.size() == 1);
    } else {
        grid = TRY(computeOlapGrid(const_cast<RDOlapGridObject&>(object), place)); // which binds it to its cube
        getGridsOf(object)[key] = grid;
    }
    for (const auto& [dimension, text] : grid->pageTexts)
        object.getLabelsObject().selectMember(KTString(dimension), text);
    return std::shared_ptr<const DSOLAPGrid>(std::move(grid));
}

void DSOlapGridManager::discardGrids()
{
    for (auto& [object, grids] : m_grids)
        grids.clear();
}

// A closed cube stays closed for an object that has results, since those were loaded with the report.
bool DSOlapGridManager::canCompleteGrids(const RDReport& report) const
{
    return std::ranges::any_of(report.getOlapGrids(), [&](RDOlapGrid* object) {
        const RDOlapGridDefinition& definition = static_cast<const RDOlapGridObject*>(object)->getDefinition();
        if (!definition.cubeInfo || !definition.view->isUnderstood())
            return false;
        if (definition.cubeInfo->isConnected())
            return true;
        if (const auto kept = m_grids.find(&object->asObject()); kept != m_grids.end() && !kept->second.empty())
            return false;
        const bool isReachable = definition.cubeInfo->verifyConnection().succeeded();
        if (!isReachable)
            KTRIgnoreError();
        return isReachable;
    });
}

void DSOlapGridManager::dependeeChanged(KTObject& sender, const KTChange& change)
{
    KTObject::dependeeChanged(sender, change);
    if (change.code == KTChange::goingAway)
        m_grids.erase(&sender);
    else if (change.code == KTChange::dimensionsChanged || change.code == KTChange::axesExchanged)
        m_grids[&sender].clear();
}

// --- Storage

KTResult<std::vector<std::byte>> DSOlapGridManager::writeGrids(const RDReport& report) const
{
    std::vector<DSGridSpillEntry> entries;
    std::vector<const DSOLAPGrid*> grids;
    for (RDOlapGrid* object : report.getOlapGrids()) {
        const auto kept = m_grids.find(&object->asObject());
        if (kept == m_grids.end())
            continue;
        for (const auto& [key, grid] : kept->second) {
            if (key.size() * sizeof(char16_t) > UINT16_MAX) // too long for the index, so it is computed again
                continue;
            entries.push_back({object->getGridId(), KTString(key)});
            grids.push_back(grid.get());
        }
    }
    if (entries.empty())
        return std::vector<std::byte>();
    return writeGridSpill(report.getDocument(), entries, DSGridOwners::omitted,
        [&](KTRecordArchive& archive, std::size_t index) { return grids[index]->store(archive); });
}

KTCode DSOlapGridManager::readGrids(std::span<const std::byte> content, const RDReport& report)
{
    auto readGrid = [&](KTRecordArchive& archive, const DSGridSpillEntry& entry, std::span<const std::byte>) {
        const auto found = std::ranges::find(report.getOlapGrids(), entry.objectNumber, &RDOlapGrid::getGridId);
        if (found == report.getOlapGrids().end())
            return success;
        const auto& object = static_cast<const RDOlapGridObject&>(**found);
        getGridsOf(object)[std::u16string(entry.key.view())] = TRY(DSOLAPGrid::load(archive, object));
        return success;
    };
    return content.empty() ? success : readGridSpill(report.getDocument(), content, DSGridOwners::omitted, readGrid);
}

KTCode DSOlapGridManager::store(KTRecordArchive& archive, const RDReport& report, DSReportStreamPool& pool) const
{
    if (report.getOlapGrids().empty())
        return success;
    return storeGridStream(archive, pool, olapStreamName, TRY(writeGrids(report)));
}

void DSOlapGridManager::load(KTRecordArchive& archive, const RDReport& report, DSReportStreamPool& pool)
{
    if (report.getOlapGrids().empty() || !archive.isTSLVRecordOfType(RecordType::gridStream))
        return;
    auto read = [&] { return readGrids(TRY(loadGridStream(archive, pool, olapStreamName)), report); };
    const KTCode code = read();
    if (code.succeeded())
        return;
    DiagnosticLogger log(u"Loading OLAP grids");
    log.addInformation(u"Discarding the grids.  Error code", static_cast<std::int32_t>(code.value()));
    KTRIgnoreError();
    discardGrids();
}
