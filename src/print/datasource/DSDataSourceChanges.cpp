// What a data source discards when the report changes, and when a pass is interrupted.

#include "data/DBDatabaseDefinition.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "print/crosstab/DSCrossTabGridManager.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSReadingPass.h"
#include "print/datasource/DSRowSource.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"

static void logDecision(std::u16string_view decision, std::u16string_view reason)
{
    DiagnosticLogger(decision).addInformation(reason);
}

DSDataSource::DSDataSource(
    DataSourceManager& manager, const DSDataSet& dataSet, const DSDataSourceParameters& parameters)
    : DSDataSourceBase(manager, dataSet, parameters)
    , m_printingVariables(makeVariables())
{
}

DSDataSource::~DSDataSource()
{
    m_manager.getCrossTabGridManager().removeDataSourceGrids(*this);
    for (RDReportDocument* subreport : getReportDocument().getSubreports()) {
        if (subreport->hasDefinition()
            && subreport->getFormulaInterface().getEvaluationOwner() == m_printingVariables.get())
            subreport->getFormulaInterface().setEvaluationOwner(nullptr);
    }
}

bool DSDataSource::isAlertView() const { return m_parameters->hasAlerts() && !isDrillDown(); }

std::uint32_t DSDataSource::getNSavedRecords() { return m_savedRecords ? m_savedRecords->getRecordCount() : 0; }

// A memo that is read late, or a save, finds damage too.
bool DSDataSource::isDamaged() const { return m_isDamaged || (m_savedRecords && m_savedRecords->isDamaged()); }

KTCode DSDataSource::handleReportChanges(DSReportState& state, const DSReportChanges& changes)
{
    if (m_isBusy)
        return KTRStoreError(codes::notSupported);
    const bool isOtherState = &state != m_state.get();
    TRY(DSDataSourceBase::handleReportChanges(state, changes));
    if (changes.anyChange())
        m_latestChanges = changes;
    m_isHalted = false;
    m_failure = success;
    m_groupSelection = &m_definition->getDefinition().getGroupSelectionFormula();
    m_extraSelection = &m_definition->getDefinition().getExtraSelectionFormula();
    forgetSpecialValues();
    if (isDamaged() || (m_isPartial && !m_manager.getMainManager().keepsPartialData))
        invalidateDataSource();
    TRY(followParent());

    if (changes.anyChange() || !m_areChangesChecked || isOtherState) {
        const DiagnosticLogger log(u"DataSource handling report changes");
        m_areChangesChecked = false;
        abandonPass();
        if (changes.hasAny(DSChange::recordSelection, DSChange::viewTimeSelection))
            m_isSelectionWider = m_lacksRejectedRows && !isSelectionCovered();
        if (isOtherState || needsOtherRows(changes)) {
            invalidateSavedRecords();
        } else if (m_isSelectionWider) {
            logDecision(u"Invalidating saved records", u"The selection wants records that the former one has dropped");
            if (m_isFromFile) // it still serves other selections if the database can't
                TRY(DBDatabaseDefinition::of(m_definition->getDefinition()).checkTablesInUse());
            invalidateSavedRecords();
        }
        takeLayout();
        invalidateLevels(changes);
        if (!m_valid.records && !m_manager.isSubreport())
            m_manager.restartUserFunctions();
        stampDataDate();
        if (needsNewConstants(changes))
            TRY(evaluateConstantFormulas());
    }
    TRY(refreshGroupSortValues());
    if (!m_rows && !m_totaller)
        decideTwoPasses();
    m_areChangesChecked = true;
    releaseWorkspace();
    return success;
}

void DSDataSource::reportWasChanged()
{
    if (!m_isBusy)
        return;
    DiagnosticLogger log(u"onUpdate for DSDataSource");
    log.addInformation(u"Setting halt background processing");
    m_isHalted = true;
}

// An alert view and a drill-down are made from the groups of their parent, so they are out of date when those are.
KTCode DSDataSource::followParent()
{
    if (!getParent())
        return success;
    TRY(checkParent());
    if (getParent()->getReader().m_dataVersion != m_parentsDataVersion)
        invalidateDataSource();
    return success;
}

// Whether formulas have other values when other records are read before.
static bool countsRecords(const DSReportState& state)
{
    return std::ranges::any_of(state.getRecurringFormulas(), &RDFormulaFieldDefinitionBase::usesNonLocalVariables);
}

bool DSDataSource::needsOtherRows(const DSReportChanges& changes) const
{
    using enum DSChange;
    if (changes.hasAny(databaseFields, constantDatabaseFields, linking)) {
        const DiagnosticLogger log(u"Invalidating saved records (something in fields/linking changed)");
        return true;
    }
    if (changes[grouping] && changes[groupingRequiresRefresh]) {
        logDecision(u"Invalidating saved records", u"Group change requires refresh");
        return true;
    }
    // Records that compare equal in the new order stand in that of the database, which the former order has changed.
    // Where nulls count as default values, they compare equal to these, but the database sorts them apart.
    if (changes[sorting] && (m_lacksOriginalOrder || convertsNullFieldsToDefault()) && !m_isFromFile) {
        logDecision(u"Invalidating saved records", u"The original order is lost");
        return true;
    }
    // Variables have the values of all rows that were read before, in their order.
    if (!changes.hasAny(sorting, recordSelection, viewTimeSelection, recurringFormulas) || m_isFromFile
        || !countsRecords(*m_state))
        return false;
    logDecision(u"Invalidating saved records", u"Formulas count the rows that are read");
    return true;
}

bool DSDataSource::isSelectionCovered() const
{
    return !m_appliedSelection
        || m_appliedSelection->covers(m_definition->getDefinition(),
            {.parameters = m_parameters.get(), .convertsNulls = convertsNullFieldsToDefault()});
}

void DSDataSource::takeLayout()
{
    if (m_layout == m_state->getRecordLayout())
        return;
    abandonPass();
    m_layout = m_state->getRecordLayout();
    m_record = {};
    if (m_savedRecords && !isAlertView())
        m_savedRecords->setRecordLayout(*m_layout);
}

void DSDataSource::invalidateLevels(const DSReportChanges& changes)
{
    using enum DSChange;
    if (!m_valid.records)
        return;
    if (changes.hasAny(recordSelection, viewTimeSelection)) {
        logDecision(u"Need to refilter the records", u"Causes us to re-evaluate record selection");
        invalidateFilter();
    } else if (changes[grouping] && changes[groupingRequiresRefilter]) {
        logDecision(u"Invalidating the filter", u"Grouping has changed");
        invalidateFilter();
    }
    if (changes.hasAny(recurringFormulas, recurringFormulaSize)
        || (changes.hasAny(recordSelection, viewTimeSelection) && countsRecords(*m_state))) {
        logDecision(u"Invalidating Formulas", u"Recurring formula field changed");
        invalidateFormulas();
    }
    if (changes[sorting]) {
        logDecision(u"Invalidating the sort", u"Sort order was changed");
        invalidateSort();
    }
    if (changes.totalsAffected()) {
        logDecision(u"Invalidating totaller", u"User change requires it");
        invalidateTotaller();
    }
    if (changes.hasAny(sorting, groupSelection, runningTotalFields)) {
        logDecision(u"Deleting second pass grids", u"Sort order or group selection changed");
        m_manager.getCrossTabGridManager().removeDataSourceGrids(*this);
    }
    DSObjectInstances* instances = m_manager.getObjectInstances();
    if (instances && changes.hasAny(sorting, groupSelection, constantFormulas, runningTotalFields))
        instances->removeValuesOf(*this);
}

bool DSDataSource::needsNewConstants(const DSReportChanges& changes) const
{
    using enum DSChange;
    if (!m_valid.formulas || changes[constantFormulas])
        return true;
    return changes.hasAny(recordSelection, groupSelection)
        && (m_state->constantFormulasUseSelectionText() || m_state->constantFormulasUseSharedVariables());
}

// Formulas may give a group's N and its direction, so these can differ between the data sources of one report state.
KTCode DSDataSource::refreshGroupSortValues()
{
    TRY(m_state->refreshGroupSortValues(getReadingContext()));
    takeLayout();
    std::shared_ptr<const DSTotallerInfo> totallerInfo = TRY(m_state->getTotallerInfo());
    const bool isOtherOrder = m_keyLayout != m_state->getKeyLayout();
    if (!isOtherOrder && totallerInfo == m_totallerInfo)
        return success;

    abandonPass();
    if (isOtherOrder) {
        invalidateSort();
        m_keyLayout = m_state->getKeyLayout();
    }
    if (totallerInfo != m_totallerInfo)
        invalidateTotaller();
    m_totallerInfo = std::move(totallerInfo);
    return success;
}

// Whether the database sorts is known only when the query is set up, so beginReading decides again.
void DSDataSource::decideTwoPasses()
{
    DiagnosticLogger log(u"Determine if two passes needed");
    const char16_t* reason = nullptr;
    if (m_state->needsTwoPasses() || m_totallerInfo->reordersGroups())
        reason = u"Report state requires two passes";
    else if (m_manager.isUsingDummyValues())
        reason = u"Using dummy values";
    else if (m_valid.records ? !m_valid.sort : !m_keyLayout.isEmpty() && !m_isPreSorted)
        reason = u"Records require sorting, but are not pre-sorted";
    else if (isAlertView() || (m_valid.records && !(m_valid.formulas && m_valid.filter)))
        reason = u"Saved records must be recycled";
    m_needsTwoPasses = reason != nullptr;
    log.addInformation(reason ? u"Two passes are needed" : u"Two passes are NOT needed",
        reason ? reason : u"Nothing forces us to use two passes");
}

// --- Invalidating. Each level takes those with it that were made from it.

void DSDataSource::invalidateSavedRecords()
{
    const DiagnosticLogger log(u"Invalidating saved records");
    closeRows();
    m_valid = {};
    invalidateTotaller();
    m_savedRecords.reset();
    m_view.reset();
    m_runVariables = nullptr;
    m_recordsRead = 0;
    m_isPreSorted = m_isPartial = m_isDamaged = m_isFromFile = m_needsLoading = false;
    m_lacksRejectedRows = m_lacksOriginalOrder = m_isSelectionWider = false;
}

void DSDataSource::invalidateFormulas()
{
    if (isAlertView()) // the formula values are its parent's
        return invalidateSavedRecords();
    if (!m_valid.records)
        return;
    const DiagnosticLogger log(u"Invalidating formulas");
    m_valid.formulas = false;
    m_savedRecords->resetFormulaRecords();
    m_runVariables = nullptr;
    if (m_view.hasFilter())
        invalidateFilter();
    if (m_keyLayout.uses(SRPart::formula))
        invalidateSort();
    invalidateTotaller();
}

void DSDataSource::invalidateFilter()
{
    const DiagnosticLogger log(u"Invalidating the filter");
    m_valid.filter = false;
    if (m_view.isOrderOfFilter())
        invalidateSort();
    m_view.discardFilter();
    invalidateTotaller();
}

void DSDataSource::invalidateSort()
{
    const DiagnosticLogger log(u"Invalidating the sort");
    // Groups keep their places when only the records inside them are sorted again, but the database may have ordered
    // them by other rules than ours.
    const bool keepsGroups = m_view.hasOrder();
    m_valid.sort = false;
    m_isPreSorted = false;
    m_view.discardOrder();
    if (!keepsGroups)
        invalidateTotaller();
}

void DSDataSource::invalidateTotaller()
{
    m_manager.clearRefreshRequest();
    m_manager.getCrossTabGridManager().removeDataSourceGrids(*this);
    m_valid.totals = false;
    const bool wasPacked = !m_isFromFile && std::exchange(m_needsLoading, false);
    m_recordsTotalled = 0;
    changed(KTChange::dataInvalidated);
    if (m_totaller || m_storedTotaller || wasPacked) {
        const DiagnosticLogger log(u"Invalidating totaller");
        m_totaller.reset();
        m_storedTotaller.reset();
        ++m_dataVersion;
        if (DSObjectInstances* instances = m_manager.getObjectInstances())
            instances->removeDataSource(*this);
        getReportDocument().notify(RDChange::totallerDropped);
    }

    // The totaller gives groups in original order their keys, which are saved with the formula values.
    auto hasOrderKey = [](const DSRecordLayout::Level& level) { return level.originalOrderKey != nullptr; };
    if (m_valid.formulas && !isAlertView() && std::ranges::any_of(m_layout->getLevels(), hasOrderKey))
        invalidateFormulas();
}

// Discards whatever a pass has left half done.
void DSDataSource::abandonPass()
{
    if (m_pass)
        m_pass->releaseParameterLists();
    if (!m_valid.records) {
        if (m_savedRecords || m_totaller || m_rows) {
            logDecision(u"Invalidating saved records", u"Current saved records are incomplete");
            invalidateSavedRecords();
        }
        return;
    }
    if (!m_valid.formulas)
        invalidateFormulas();
    if (!m_valid.filter)
        invalidateFilter();
    if (!m_valid.totals)
        invalidateTotaller();
}
