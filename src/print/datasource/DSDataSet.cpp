/*
 * Keeps the shared report state of one level range up to date and tells the range's data sources
 * what has changed in the report. Marking the set as stale costs little, since the comparison
 * waits for the next checkForChanges, which first runs prepare. That collects the used fields
 * again and creates the state if there is none. Changes that are found go to each data source of
 * the set, while without any a single one can be visited alone.
 */
#include "print/datasource/DSDataSet.h"

#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/ktlib.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/document/RDReportDocument.h"

DSDataSet::DSDataSet(DataSourceManager& manager, DSLevelRange range, bool hasEarlierSets)
    : m_manager(manager)
    , m_range(range)
    , m_hasEarlierSets(hasEarlierSets)
{
}

DSDataSet::~DSDataSet() = default;

void DSDataSet::setLevelRange(DSLevelRange range)
{
    if (range == m_range)
        return;
    m_range = range;
    markStale();
}

void DSDataSet::markStale()
{
    m_isPrepared = false;
    m_isStateCheckPending = true;
}

void DSDataSet::reset()
{
    // The definition interface is kept. The next prepare makes a new state from it, which data
    // sources take over in handleReportChanges.
    m_state = nullptr;
    markStale();
}

KTCode DSDataSet::prepare()
{
    if (m_isPrepared)
        return success;
    RDReportDefinition& definition = m_manager.getDocument().getDefinition();
    if (!m_definition)
        m_definition = DSReportDefinitionInterface::create(definition);

    using RunMode = DSReportDefinitionInterface::RunMode;
    using PageArea = DSReportDefinitionInterface::PageArea;
    const bool showsPageArea = !m_hasEarlierSets || definition.getShowAllHeadersOnDrillDown();
    m_definition->collectUsedFields(m_range.first, m_range.last,
        m_range.last > definition.getNGroups() ? RunMode::readsRecords : RunMode::groupsOnly,
        showsPageArea ? PageArea::included : PageArea::excluded);
    if (!m_state)
        m_state = DSReportState::create(*m_definition);

    const std::span<const DSLevelRange> ranges = m_manager.getReadingRanges();
    auto own = std::ranges::find(ranges, m_range);
    // A set that isn't the first totals from the level after its predecessor's last. With the
    // ranges 0 to 1 and 2 to 4, the second gets 2. The first range, or one that the manager
    // doesn't list, gets 0.
    m_state->firstTotalledLevel = own == ranges.begin() || own == ranges.end() ? 0 : std::prev(own)->last + 1;
    m_state->hasSeveralRanges = ranges.size() > 1;
    m_isPrepared = true;
    return success;
}

KTCode DSDataSet::dropLostFields()
{
    TRY(prepare());
    return m_state->dropLostFields();
}

KTCode DSDataSet::checkForChanges(DSDataSourceBase* current)
{
    DiagnosticLogger log(u"DataSet checking for datasource changes");
    TRY(prepare());
    DSReportChanges changes;
    const bool wasChecked = m_state->isValid();
    if (m_isStateCheckPending || !wasChecked) {
        // A running pass uses the state, and couldn't take up the changes.
        if (std::ranges::any_of(m_sources, &DSDataSourceBase::isBusy))
            return KTRStoreError(codes::notSupported);
        changes = TRY(m_state->checkForChanges());
        // Cleared only after a comparison that succeeded, so a busy data source or an error leaves
        // the check due for the next call.
        m_isStateCheckPending = false;
    }
    // Without `current`, each data source is visited even if nothing has changed.
    if (current && !changes.anyChange()) {
        log.addInformation(u"Starting to check current datasource for changes");
        return current->handleReportChanges(*m_state, changes);
    }

    // The state won't report these changes again, so a failure must not keep them from the other data sources.
    log.addInformation(u"Starting to check every data node's datasource for changes");
    m_manager.unpackDataSources();
    KTCode firstError;
    for (DSDataSourceBase* source : m_sources) {
        const KTCode code = source->handleReportChanges(*m_state, changes);
        if (firstError.succeeded())
            firstError = code;
    }
    m_state->noteReported();
    if (wasChecked && changes[DSChange::recordSelection]) // other records may trigger the alerts now
        m_manager.getDocument().getMainReport().notify(RDChange::alerts);
    return firstError;
}
