// What a data source discards when the report changes, and when a pass is interrupted.

#include "data/DBDatabaseDefinition.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/datasource.h"
#include "print/crosstab/DSCrossTabGridManager.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSReadingPass.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/state/DSReportSnapshot.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

static void logDecision(std::u16string_view decision, std::u16string_view reason)
{
    DiagnosticLogger(decision).addInformation(reason);
}

// Brings the records, formula values, filter, sort order and totals in line with the report before
// the next run, keeping whatever is still usable. Changes collect in m_openChanges until a call
// gets through the whole block that applies them, so a call that fails early leaves them for the
// next one. Fails without altering anything while a pass is running.
KTCode DSDataSource::handleReportChanges(DSReportState& state, const DSReportChanges& latest)
{
    if (m_isBusy)
        return KTRStoreError(codes::notSupported);
    // Compared before the base class is handed the state, since m_state may already be the new one
    // afterwards.
    const bool isOtherState = &state != m_state.get();
    TRY(DSDataSourceBase::handleReportChanges(state, latest));
    if (latest.anyChange())
        m_latestChanges = latest;
    m_openChanges.add(latest);
    // Records that were set aside miss these changes while they are out of use. takeFormerRecords
    // merges the list back in when they return.
    if (m_former)
        m_former->changes.add(latest);
    m_isHalted = false;
    m_failure = success;
    m_constants.forgetSpecialValues();
    // An alert view and a drill-down are made from the groups of their parent.
    TRY(checkParent());
    // The parent's m_dataVersion rises when its totaller is dropped, so a difference means that
    // the groups this data source was made from are gone.
    if (getParent() && getParent()->getReader().m_dataVersion != m_parentsDataVersion)
        invalidateDataSource();
    // Has to precede replaceOutdatedRecords, which judges the records by m_openChanges, including
    // what is added here.
    followSurroundings();
    TRY(replaceOutdatedRecords());

    if (m_openChanges.anyChange() || !m_areChangesChecked || isOtherState) {
        const DiagnosticLogger log(u"DataSource handling report changes");
        // Stays false if one of the steps below fails, so the next call enters this block even
        // when no new change has come in.
        m_areChangesChecked = false;
        abandonPass();
        takeLayout();
        invalidateLevels(m_openChanges);
        if (!m_data.valid.records && !m_manager.isSubreport())
            m_manager.restartUserFunctions();
        // Comes before the constant formulas are evaluated, so that they see the new dates.
        stampDataDate();
        if (needsNewConstants(m_openChanges))
            TRY(m_constants.evaluateFormulas());
        m_openChanges = {};
    }
    // Runs on every call, also when the report has not changed, because the values come from
    // formulas. It also fills m_form.totallerInfo, which decideTwoPasses dereferences.
    TRY(refreshGroupSortValues());
    if (!isReadingRows() && !m_data.totaller)
        decideTwoPasses();
    m_areChangesChecked = true;
    releaseWorkspace();
    return success;
}

void DSDataSource::reportWasChanged()
{
    // A running pass can't be changed midway, so it is only marked as halted. The mark stays until
    // the next handleReportChanges, which clears it. Without a pass there is nothing to stop.
    if (!m_isBusy)
        return;
    DiagnosticLogger log(u"onUpdate for DSDataSource");
    log.addInformation(u"Setting halt background processing");
    m_isHalted = true;
}

// The descriptions begin with the number of the locale.
static bool differInLocaleOnly(const KTString& one, const KTString& other)
{
    // Cuts off the leading digits: "7 a" and "12 a" both leave " a". For a text of digits only,
    // the search finds nothing and its result is limited to the length, so the rest is empty and
    // substr stays in range.
    auto getRest = [](const KTString& text) {
        return text.view().substr(std::min(text.view().find_first_not_of(u"0123456789"), text.view().size()));
    };
    return getRest(one) == getRest(other);
}

// Formulas and selections have other values on another day, in another locale and under another title.
void DSDataSource::followSurroundings()
{
    using enum DSChange;
    // The entry at position i is the change raised for the surroundings numbered i, so the order
    // must match that of DSSurroundings::Of.
    static constexpr DSChange changes[] = {constantFormulas, recurringFormulas, recordSelection};
    for (std::size_t i = 0; i < DSSurroundings::count && m_data.valid.records; ++i) {
        const auto of = static_cast<DSSurroundings::Of>(i);
        KTString present = m_constants.describeSurroundings(of);
        KTString& former = m_data.origin.surroundings[i];
        if (former == present)
            continue;
        // Another locale alone doesn't make the selection outdated if the definition confirms that
        // it means the same here. The other kinds of surroundings get no such exception.
        const bool isSameSelection = of == DSSurroundings::selections && m_data.origin.selection
            && differInLocaleOnly(former, present)
            && m_data.origin.selection->isSameInThisLocale(m_definition->getDefinition());
        // Older files don't tell. Their locale was most likely this one.
        if (!isSameSelection && (!former.isEmpty() || m_state->getSurroundings(of).hasMoreThanLocale()))
            m_openChanges.set(changes[i]);
        // Stored even if no change was raised, so that the next check compares with the present
        // surroundings and doesn't meet the same difference again.
        former = std::move(present);
    }
}

// --- Records that the report can't use any more are set aside until the next reading has succeeded. One that fails
// leaves them in place, so that they serve the report again once it wants nothing else than they hold.

KTCode DSDataSource::replaceOutdatedRecords()
{
    RDReportDefinition& report = m_definition->getDefinition();
    // Records set aside come back for judgement on each check, as long as no pass has begun. If
    // they are still outdated, the loop sets them aside once more.
    if (!m_pass)
        takeFormerRecords();
    // Ends when the current records give no reason to read again. Useless ones are dropped and
    // those set aside take their place, which are then judged in the same way.
    while (const char16_t* const reason = m_data.findReasonToReadAgain({report, *m_state, *m_parameters, m_openChanges,
               m_constants, m_contexts, !m_manager.isSubreport() || isOfMainReading()})) {
        logDecision(u"Invalidating saved records", reason);
        // Must be worked out before invalidateSavedRecords empties m_data. Damaged or partial
        // records and those of an alert view are not worth keeping.
        const bool isUseful = !m_data.hasDamage() && !m_data.isPartial && !isAlertView() && m_data.origin.rows
            && m_data.origin.rows->readsRecords;
        // Not for each data source of a subreport, of which there may be hundreds.
        if (isUseful && m_data.source == DSReadData::Source::file && !m_manager.isSubreport()
            && !m_manager.isUsingDummyValues())
            TRY_AS(codes::beginReadingFailed, DBDatabaseDefinition::of(report).checkTablesInUse());
        if (isUseful)
            setRecordsAside(m_openChanges);
        invalidateSavedRecords();
        // Makes handleReportChanges run its whole update even if there are no open changes.
        m_areChangesChecked = false;
        // Without this exit, takeFormerRecords would fetch the records that were just set aside,
        // and the loop would find them outdated again.
        if (isUseful)
            break;
        takeFormerRecords(); // Those of a cancelled reading give way to complete ones.
    }
    return success;
}

void DSDataSource::setRecordsAside(const DSReportChanges& changes)
{
    // Replaces any records set aside earlier, so there is at most one such set. The changes given
    // are those that were open when the records went out of use.
    m_former = std::make_unique<FormerRecords>(m_data.copyRecords(), changes);
}

void DSDataSource::takeFormerRecords()
{
    // Valid current records take precedence, and those set aside then stay where they are.
    if (!m_former || m_data.valid.records)
        return;
    m_data = std::move(m_former->data);
    // The returning records have yet to follow every change since they were set aside. If they
    // left because of recordSelection and sorting changed later, both are open now, and
    // invalidateLevels discards their filter and their order.
    m_openChanges.add(m_former->changes);
    m_former.reset();
    m_areChangesChecked = false;
}

// Reduces the data source to its bare database records, without formula values, filter, sort order
// or totals. Returns false if a pass is busy or reading, or if the records are missing, partial,
// damaged or don't fit the latest layout.
bool DSDataSource::keepRecordsAlone()
{
    if (m_isBusy || isReadingRows())
        return false;
    m_pass.reset();
    takeFormerRecords();
    if (!m_data.valid.records || m_data.isPartial || m_data.hasDamage() || !m_state
        || !m_state->isLatestLayout(m_form.layout) || !m_state->hasRecordsOfReport())
        return false;
    m_form.layout = m_state->getRecordLayout();
    m_form.keys = m_state->getKeyLayout();
    m_data.records->setRecordLayout(*m_form.layout);
    // Can be asked only after the records have been given the new layout. On failure that layout
    // stays in place.
    if (!m_data.records->holdsAllOf(*m_form.layout, SRPart::database))
        return false;
    invalidateFormulas();
    invalidateFilter();
    invalidateSort();
    return true;
}

// --- Bringing the data in line with the report

void DSDataSource::takeLayout()
{
    // In handleReportChanges, replaceOutdatedRecords has already accepted the records, so they now
    // count as the result of the present query.
    if (m_data.valid.records)
        m_data.origin.rows = m_state->getQueriedRows();
    if (m_form.layout == m_state->getRecordLayout())
        return;
    // Whatever the pass left unfinished was made for the old layout, so it is discarded before the
    // layout is replaced.
    abandonPass();
    m_form.layout = m_state->getRecordLayout();
    // An alert view shows its parent's records, so it doesn't set their layout.
    if (m_data.records && !isAlertView())
        m_data.records->setRecordLayout(*m_form.layout);
}

// Translates the changes into the levels to discard. The invalidate methods take dependent levels
// with them, so one change may clear more than its own branch says, and a level may be cleared
// twice without harm.
void DSDataSource::invalidateLevels(const DSReportChanges& changes)
{
    using enum DSChange;
    if (!m_data.valid.records)
        return;
    if (changes.hasAny(recordSelection, viewTimeSelection)) {
        // Other records may pass now, but those that were read stay and are only tested again.
        logDecision(u"Need to refilter the records", u"Causes us to re-evaluate record selection");
        invalidateFilter();
    } else if (changes[grouping] && changes[groupingRequiresRefilter]) {
        logDecision(u"Invalidating the filter", u"Grouping has changed");
        invalidateFilter();
    }
    if (changes.hasAny(recurringFormulas, recurringFormulaSize)
        || (changes.hasAny(recordSelection, viewTimeSelection) && DSReadData::countsRecords(*m_state))) {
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
    // Needed besides invalidateTotaller, because a new sort order inside unchanged groups can
    // leave the totaller standing while the grids are outdated.
    if (changes.hasAny(sorting, groupSelection, runningTotalFields)) {
        logDecision(u"Deleting second pass grids", u"Sort order or group selection changed");
        m_manager.getCrossTabGridManager().removeDataSourceGrids(*this);
    }
    DSObjectInstances* instances = m_manager.getObjectInstances();
    if (instances && changes.hasAny(sorting, groupSelection, constantFormulas, runningTotalFields))
        instances->removeValuesOf(*this);
}

// Asked after invalidateLevels, so a changed recurring formula counts too, by way of the
// valid.formulas that it cleared. A changed selection matters only if constant formulas use its
// text or shared variables.
bool DSDataSource::needsNewConstants(const DSReportChanges& changes) const
{
    using enum DSChange;
    if (!m_data.valid.formulas || changes[constantFormulas])
        return true;
    return changes.hasAny(recordSelection, groupSelection)
        && (m_state->constantFormulasUseSelectionText() || m_state->constantFormulasUseSharedVariables());
}

// Formulas may give a group's N and its direction, so these can differ between the data sources of one report state.
KTCode DSDataSource::refreshGroupSortValues()
{
    TRY(m_state->refreshGroupSortValues(m_contexts.getReadingContext()));
    // The refresh may have given the state another layout, and the keys compared below must belong
    // to the one in use.
    takeLayout();
    std::shared_ptr<const DSTotallerInfo> totallerInfo = TRY(m_state->getTotallerInfo());
    const bool isOtherOrder = m_form.keys != m_state->getKeyLayout();
    if (!isOtherOrder && totallerInfo == m_form.totallerInfo)
        return success;

    abandonPass();
    if (isOtherOrder) {
        // Done while m_form.keys still holds the old keys, which invalidateFormulas consults if
        // the cascade reaches it.
        invalidateSort();
        m_form.keys = m_state->getKeyLayout();
    }
    // Compares the pointers, so a new info object costs the totals even if the sort keys are the
    // same.
    if (totallerInfo != m_form.totallerInfo)
        invalidateTotaller();
    m_form.totallerInfo = std::move(totallerInfo);
    return success;
}

// The first run fixes the print date, and each reading from the database the data date.
void DSDataSource::stampDataDate()
{
    KTDate today = noDate;
    KTTime now = noTime;
    GetToday(today, now);
    RDReportDocument& document = getReportDocument().getMainReport();
    // Set on the main report and only while empty, so subreports and later runs share the first
    // date.
    if (document.getPrintDate() == noDate)
        document.setPrintDate(today);
    if (document.getPrintTime() == noTime)
        document.setPrintTime(now);
    // Records that are still valid keep the date of their own reading, provided that both parts
    // are known.
    if (m_data.valid.records && m_data.date != noDate && m_data.time != noTime)
        return;

    // New records get the present moment. Valid records that lack a part get only that part from
    // the print date: with a date but no time, the date stays and the time becomes the print time.
    m_data.date = !m_data.valid.records ? today : m_data.date != noDate ? m_data.date : document.getPrintDate();
    m_data.time = !m_data.valid.records ? now : m_data.time != noTime ? m_data.time : document.getPrintTime();
    m_data.origin.timeZone.clear();
    // handleReportChanges has cleared these before, but values fetched since then may rest on the
    // former dates.
    m_constants.forgetSpecialValues();
}

void DSDataSource::numberReading()
{
    // A main report takes a new number for each reading. The data source of a subreport takes over
    // the number of the main reading it belongs to.
    m_data.origin.reading = m_manager.isSubreport() ? m_mainReading : ++m_manager.getMainManager().m_lastSerialNumber;
}

// Whether the database sorts is known only when the query is set up, so beginReading decides again.
void DSDataSource::decideTwoPasses()
{
    DiagnosticLogger log(u"Determine if two passes needed");
    // The first reason found decides, and the later ones are not tested. Valid records need a
    // second pass if their sort was discarded; without valid records it takes sort keys and a
    // database that doesn't sort. With no keys, that test gives no reason.
    const char16_t* reason = nullptr;
    if (m_state->needsTwoPasses() || m_form.totallerInfo->reordersGroups())
        reason = u"Report state requires two passes";
    else if (m_manager.isUsingDummyValues())
        reason = u"Using dummy values";
    else if (m_data.valid.records ? !m_data.valid.sort : !m_form.keys.isEmpty() && !m_data.origin.isPreSorted)
        reason = u"Records require sorting, but are not pre-sorted";
    else if (isAlertView() || (m_data.valid.records && !(m_data.valid.formulas && m_data.valid.filter)))
        reason = u"Saved records must be recycled";
    m_needsTwoPasses = reason != nullptr;
    log.addInformation(reason ? u"Two passes are needed" : u"Two passes are NOT needed",
        reason ? reason : u"Nothing forces us to use two passes");
}

// --- Invalidating. Each level takes those with it that were made from it.

void DSDataSource::invalidateSavedRecords()
{
    assert(!m_isBusy);
    const DiagnosticLogger log(u"Invalidating saved records");
    m_pass.reset();
    // Cleared first, so that invalidateTotaller doesn't go on to invalidate the formulas of
    // records that are about to vanish.
    m_data.valid = {};
    // Must come before m_data is emptied, because it looks there for a totaller to decide whether
    // to raise m_dataVersion and notify others. Records in m_former are not touched.
    invalidateTotaller();
    m_data = {};
}

void DSDataSource::invalidateFormulas()
{
    if (isAlertView()) // the formula values are its parent's
        return invalidateSavedRecords();
    if (!m_data.valid.records)
        return;
    const DiagnosticLogger log(u"Invalidating formulas");
    // Both flags fall before the calls below. invalidateFilter and invalidateTotaller call back
    // into this method depending on them, and would otherwise recurse without end.
    m_data.valid.formulas = m_data.lacksFormulaValues = false;
    m_data.records->resetFormulaRecords();
    m_data.variables = nullptr;
    if (m_data.view.hasFilter())
        invalidateFilter();
    // An order that uses only database fields survives new formula values.
    if (m_form.keys.uses(SRPart::formula))
        invalidateSort();
    invalidateTotaller();
}

void DSDataSource::invalidateFilter()
{
    const DiagnosticLogger log(u"Invalidating the filter");
    m_data.valid.filter = false;
    // The flag is lowered before the call, since invalidateFormulas comes back here while the view
    // still has its filter.
    if (std::exchange(m_data.lacksFormulaValues, false))
        invalidateFormulas();
    // Asked before discardFilter, while the view still knows whether its order was built on the
    // filter.
    if (m_data.view.isOrderOfFilter())
        invalidateSort();
    m_data.view.discardFilter();
    invalidateTotaller();
}

void DSDataSource::invalidateSort()
{
    const DiagnosticLogger log(u"Invalidating the sort");
    // Groups keep their places when only the records inside them are sorted again, but the database may have ordered
    // them by other rules than ours.
    const bool keepsGroups = m_data.view.hasOrder();
    m_data.valid.sort = false;
    m_data.origin.isPreSorted = false;
    m_data.view.discardOrder();
    // If the view had an order of its own, the totals stay. If the order came from the database,
    // our sorting may place the groups differently, so the totals go too.
    if (!keepsGroups)
        invalidateTotaller();
}

void DSDataSource::invalidateTotaller()
{
    m_manager.clearRefreshRequest();
    m_manager.getCrossTabGridManager().removeDataSourceGrids(*this);
    m_data.valid.totals = false;
    const bool wasPacked = m_data.source == DSReadData::Source::packed;
    if (wasPacked)
        m_data.source = DSReadData::Source::database;
    m_data.recordsTotalled = 0;
    changed(KTChange::dataInvalidated);
    // Only a real loss counts. Repeated calls don't raise m_dataVersion again, which would make
    // drill-downs and alert views discard their records for nothing.
    if (m_data.totaller || m_data.storedTotaller || wasPacked) {
        const DiagnosticLogger log(u"Invalidating totaller");
        m_data.totaller.reset();
        m_data.storedTotaller.reset();
        ++m_dataVersion;
        if (DSObjectInstances* instances = m_manager.getObjectInstances())
            instances->removeDataSource(*this);
        getReportDocument().notify(RDChange::totallerDropped);
    }

    // The totaller gives groups in original order their keys, which are saved with the formula values.
    auto hasOrderKey = [](const DSRecordLayout::Level& level) { return level.originalOrderKey != nullptr; };
    // invalidateFormulas calls this method again, but valid.formulas is false by then, so the
    // second round ends here.
    if (m_data.valid.formulas && !isAlertView() && std::ranges::any_of(m_form.layout->getLevels(), hasOrderKey))
        invalidateFormulas();
}

// Discards whatever a pass has left half done.
void DSDataSource::abandonPass()
{
    // Asked while the pass still exists, because the next line removes it.
    const bool wasReading = isReadingRows();
    m_pass.reset();
    if (!m_data.valid.records) {
        // A partly read set of records is of no use, so everything goes. If nothing had been read
        // or begun, there is nothing to discard.
        if (m_data.records || m_data.totaller || wasReading) {
            logDecision(u"Invalidating saved records", u"Current saved records are incomplete");
            invalidateSavedRecords();
        }
        return;
    }
    // With valid records, only the unfinished levels are discarded. If formulas and filter were
    // done and the pass stopped while totalling, just the totaller is dropped and the other two
    // are reused.
    if (!m_data.valid.formulas)
        invalidateFormulas();
    if (!m_data.valid.filter)
        invalidateFilter();
    if (!m_data.valid.totals)
        invalidateTotaller();
}
