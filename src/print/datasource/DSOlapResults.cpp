#include "print/datasource/DSOlapResults.h"

#include "messages/definition.h"
#include "messages/olap.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSPlacement.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/olap/DSOlapGridManager.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

namespace {

// An object whose values come from a cube: an OLAP grid, or a chart or map on such a grid.
struct CubeUser {
    RDReportObject* object;
    RDOlapGridObject* grid;
    DSPlacement placement {*object};
    bool hasLostCube = false; // then no further place is tried, since each attempt may wait for a timeout

    bool dependsOnRecord() const { return grid->hasDataDependentContent(); }
    bool needsPages() const
    {
        auto usesPrintTimeField = [](const auto& condition) {
            return std::ranges::any_of(condition->getMemberFields(), [](auto& field) { return field->isPrintTime(); });
        };
        return (dependsOnRecord() && object->isInPageArea())
            || std::ranges::any_of(grid->getDefinition().qualifyConditions, usesPrintTimeField);
    }
    // A grid has one result for each set of page members, but a chart or map has one for each group that shows it.
    bool hasOneResult() const { return !dependsOnRecord() && (object == grid || placement.isPrintedOnce()); }
};

const RDOlapGridObject* findOlapGridOf(RDReportObject& object)
{
    if (auto* analysis = castTo<RDAnalysisObject>(&object)) {
        const auto* values = castTo<RDOlapValueGridDefinition>(analysis->getValueGridDefinition());
        return values ? values->getGridObject() : nullptr;
    }
    return castTo<RDOlapGridObject>(&object);
}

// Leaves out the objects whose cube can't be asked now.
std::vector<CubeUser> findCubeUsers(DataSourceManager& manager)
{
    const RDReportDefinition& definition = manager.getDocument().getDefinition();
    std::vector<CubeUser> users;
    for (RDOlapGridObject* grid : definition.olapGrids) {
        if (!manager.getOlapGridManager().canCompleteGrids(*grid))
            continue;
        for (const RDSection* section : definition.getSections()) {
            for (const auto& object : section->getObjects()) {
                if (findOlapGridOf(*object) == grid)
                    users.push_back({object.get(), grid});
            }
        }
    }
    return users;
}

KTCode computeResult(CubeUser& user, DataSourceManager& manager, DSDataContext& context)
{
    if (context.checkCancel())
        return KTRStoreError(codes::userCancelled);
    if (user.hasLostCube)
        return success;
    KTCode code = success;
    if (user.object == user.grid)
        code = manager.getOlapGridManager().getGrid(context, *user.grid).code();
    else if (RDObjectInstances* instances = user.object->getReport()->getObjectInstances())
        code = instances->bindToValues(static_cast<RDAnalysisObject&>(*user.object), context);
    // The database may give the figures later, so the report isn't saved without them.
    if (code.succeeded() || code == codes::userCancelled || GetKTErrorChain(code).contains(codes::olapQueryStopped))
        return code;
    user.hasLostCube = code == codes::olapCubeUnavailable;
    KTRIgnoreError();
    return success;
}

KTCode computeResults(std::span<CubeUser> users, DataSourceManager& manager, DSDataSourceBase& source)
{
    const KTRef<DSDataContext> context = DSDataContext::create(source);
    TRY(context->moveTo({}));
    for (CubeUser& user : users) {
        if (user.hasOneResult() || context->isEndOfData())
            TRY(computeResult(user, manager, *context));
    }
    if (std::ranges::all_of(users, &CubeUser::hasOneResult))
        return success;
    while (!context->isEndOfData()) {
        for (CubeUser& user : users) {
            if (!user.hasOneResult() && user.placement.isDueAt(*context))
                TRY(computeResult(user, manager, *context));
        }
        TRY(context->moveToNextRecord());
    }
    return success;
}

} // namespace

bool olapResultsNeedPages(DataSourceManager& manager)
{
    const std::vector<CubeUser> users = findCubeUsers(manager);
    if (users.empty())
        return false;
    // A subreport without a link to a field runs once. For any other, and for one that hasn't run yet, the parameter
    // values of its runs are found by formatting the pages.
    RDReportDocument& document = manager.getDocument();
    const RDSubreportObject* object =
        document.isSubreport() ? document.getMainReport().getDefinition().findSubreportObject(document) : nullptr;
    return (object && !object->isOnDemand && (object->hasLinkToField() || !manager.hasDataSources()))
        || std::ranges::any_of(users, &CubeUser::needsPages);
}

KTCode computeOlapResults(DataSourceManager& manager)
{
    std::vector<CubeUser> users = findCubeUsers(manager);
    std::erase_if(users, std::mem_fn(&CubeUser::needsPages));
    if (users.empty())
        return success;
    // Converting a grid of the older form changes the names of its page members, so it comes first.
    for (const CubeUser& user : users) {
        if (user.grid->isInOlderForm() && user.grid->bindToCube().failed())
            KTRIgnoreError();
    }
    manager.getOlapGridManager().checkOlapGrids(manager.getDocument().getDefinition());
    for (const auto& source : manager.getDataSources()) {
        if (source->isComplete() && !source->isDrillDown())
            TRY(computeResults(users, manager, *source));
    }
    return success;
}
