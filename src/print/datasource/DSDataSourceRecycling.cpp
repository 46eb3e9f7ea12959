// Making formula values, filter, order and totals again from the saved records.

#include "ktlib/module/DiagnosticLogger.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSReadingPass.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/selection/PFSelectionBuilder.h"
#include "print/selection/PFSelectionTree.h"
#include "print/state/DSReportState.h"
#include "print/state/SRBurstTree.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"

// Brings a data source up to date from records that are already saved, without asking the
// database. Records can come from a parent; one walk then renews formula values and filter, a sort
// gives the view its order, and a last walk totals the records in that order. The steps share
// m_valid, whose flags are set only when a step is complete, so a stopped step is done again
// later. The view keeps filter and order apart from the saved records, which stay in their
// original sequence.
KTCode DSDataSource::readParent(DSStatusSink* sink)
{
    DSDataSource& parent = getParent()->getReader();
    TRY(parent.startBackgroundProcessing(sink));
    // The parent reported no error, so data that still isn't valid means that it was stopped.
    if (!parent.isDataValid())
        return KTRStoreError(codes::userCancelled);
    m_parentsDataVersion = parent.m_dataVersion;
    // Other views with a parent read their own rows, and need only the version number to compare
    // with later.
    if (!isAlertView())
        return success;

    // The records are shared and not copied. Marking the formulas as valid below keeps recycleRows
    // from writing new formula values into the parent's records.
    m_savedRecords = parent.m_savedRecords;
    m_runVariables = parent.m_runVariables;
    m_dataDate = parent.m_dataDate;
    m_dataTime = parent.m_dataTime;
    m_dataTimeZone = parent.m_dataTimeZone;
    forgetSpecialValues();
    for (RDFieldDefinition* field : m_state->getConstantDatabaseFields())
        m_constants.setValue(*field, parent.m_constants.getValue(*field));
    // Filter, order and totals stay unset, because this view has its own.
    m_valid = {.records = true, .formulas = true};
    return success;
}

// One walk over the rows makes the formula values and the filter, whichever is missing. New formula values include the
// keys of groups in original order, which only the totaller knows, so it then takes part in the walk.
KTCode DSDataSource::recycleRows(DSStatusSink* sink)
{
    const Validity before = m_valid;
    DiagnosticLogger log(u"DSDataSource::recycle");
    log.addInformation(u"doingFilter", !before.filter);
    log.addInformation(u"doingFormulas", !before.formulas);
    log.addInformation(u"doingTotaller", !before.formulas);
    log.addInformation(u"readFromDataView", false);

    const std::uint32_t rowCount = m_savedRecords->getRecordCount();
    m_pass = std::make_unique<DSReadingPass>(*this, DSReadingPass::Selection::needed);
    // If there is no selection to test, no filter is created, and the filter still becomes valid
    // because all rows pass.
    const bool makesFilter = !before.filter && m_pass->isSelecting();
    if (makesFilter)
        m_view.createFilter(rowCount);
    TRY(restoreVariables(getReadingVariables(), m_constantVariables.get()));
    // Rows are visited in saved order, which suits the groups only when there are no sort keys.
    if (!before.formulas)
        TRY(createTotaller(m_keyLayout.isEmpty() ? DSTotaller::Input::sorted : DSTotaller::Input::unsorted));

    if (makesFilter || !before.formulas) {
        // Rows may be skipped only when their formula values are already saved. If these are being
        // made again, the list stays empty and the walk visits them all.
        std::vector<bool> candidates = before.formulas ? TRY(applyBurstingFilter()) : std::vector<bool>();
        for (SRRow row; row.index < rowCount; ++row.index) {
            // Returning here leaves the filter flag unset, so a half-made filter isn't taken for a
            // finished one.
            if (checkForInterruption() || m_isHalted)
                return success;
            // A skipped row is never selected, and so counts as rejected.
            if (!candidates.empty() && !candidates[row.index])
                continue;
            TRY(recycleRow(row, before.formulas ? Formulas::saved : Formulas::evaluated));
            showRecyclingProgress(sink, row.index + 1, rowCount);
        }
    }
    if (makesFilter)
        m_view.markFilterComplete();
    m_valid.filter = true;
    m_pass->releaseParameterLists();
    return before.formulas ? success : finishFormulas();
}

// Returns for each row whether it may pass the record selection, or nothing if there are no bursting indexes to tell.
KTResult<std::vector<bool>> DSDataSource::applyBurstingFilter()
{
    const RDReportDefinition& definition = m_definition->getDefinition();
    if (definition.sorting.getBurstingFields().empty() || !m_state->selectionFieldsAvailable())
        return std::vector<bool>();
    const DiagnosticLogger log(u"Update filter from bursting index.");
    const PFSelectionOptions options {.parameters = m_parameters.get(),
        .constants = &getReadingContext(),
        .convertsNulls = convertsNullFieldsToDefault(),
        .keepsFormulaFields = true};
    PFSelectionTree selection;
    buildSelectionFromFormula(definition.getRecordSelectionFormula(), options, selection);
    // The search has to treat upper and lower case like the sort keys do. Rows it returns are only
    // candidates, since recycleRow still tests each with the full selection.
    m_savedRecords->setLetterCase(m_keyLayout.letterCase);
    return findCandidateRows(selection, *m_savedRecords);
}

KTCode DSDataSource::recycleRow(SRRow row, Formulas formulas)
{
    const bool evaluates = formulas == Formulas::evaluated;
    m_record->moveTo(row.index);
    using Parts = SRSavedRecords::Parts;
    // The saved formula part is left unread when it is about to be replaced.
    TRY(noteDamage(m_savedRecords->readRecord(row, *m_record, evaluates ? Parts::database : Parts::both)));
    KTRef<FLFormulaVariableValueSet> before;
    if (evaluates) {
        // Evaluating a row changes the reading variables. Their state is captured first, so that a
        // row which turns out to be rejected can be undone below and doesn't count.
        before = TRY(m_pass->captureCounts());
        m_record->clearPart(SRPart::formula);
        TRY(m_pass->evaluateFormulas(*m_record));
    }
    const bool makesFilter = !m_valid.filter && m_view.hasFilter();
    if (makesFilter && TRY(m_pass->isSelected(*m_record)))
        m_view.selectRecord(row);
    if (!evaluates)
        return success;
    if (m_view.isSelected(row))
        TRY(totalRecord());
    else if (before)
        TRY(restoreVariables(getReadingVariables(), before.get()));
    // Rejected rows are added as well, so that each saved row has a formula part if a later filter
    // selects it.
    return m_savedRecords->addFormulaRecord(*m_record);
}

KTCode DSDataSource::sortSavedRecords(DSStatusSink* sink)
{
    if (!m_keyLayout.isEmpty()) {
        std::uint32_t sorted = 0;
        auto goOn = [&](std::uint32_t done) {
            // Reports the stretch done since the last call: for 1000 and then 2500, the ranges are
            // 0 to 1000 and 1000 to 2500.
            if (sink)
                sink->showRange(std::exchange(sorted, done), done);
            checkForInterruption(Poll::now);
            return !isStopped();
        };
        KTResult<std::vector<SRRow>> sortedRows = m_savedRecords->sort(m_keyLayout, *this, goOn);
        TRY(noteDamage(sortedRows.code()));
        std::vector<SRRow> order = sortedRows.take();
        // The sort covers all saved records, filtered or not, so a shorter list shows that it was
        // broken off. The sort flag stays unset.
        if (order.size() != m_savedRecords->getRecordCount())
            return success; // it was stopped
        m_view.setOrder(std::move(order));
    }
    m_valid.sort = true;
    return success;
}

// Totals the records that no earlier walk has totalled.
KTCode DSDataSource::totalInViewOrder(DSStatusSink* sink, std::uint32_t stopRecord)
{
    // An existing totaller has already taken some or all of the records, and m_recordsTotalled
    // says where to go on.
    if (!m_totaller) {
        DiagnosticLogger log(u"DSDataSource::recycle");
        log.addInformation(u"doingTotaller", true);
        log.addInformation(u"readFromDataView", true);
        // Records reached through the view have passed the filter, so the selection isn't
        // evaluated again.
        m_pass = std::make_unique<DSReadingPass>(*this, DSReadingPass::Selection::doneByDatabase);
        TRY(createTotaller(DSTotaller::Input::sorted));
    }
    const std::uint32_t count = m_view.getRecordCount(m_savedRecords->getRecordCount());
    while (m_recordsTotalled < count) {
        // The totals flag stays unset on this path, and the next call continues with the following
        // record.
        if (m_recordsTotalled > stopRecord || checkForInterruption() || m_isHalted)
            return success;
        // This is a position in the view; readStoredParts finds the saved row for it.
        m_record->moveTo(m_recordsTotalled);
        TRY(readStoredParts(*m_record));
        TRY(totalRecord());
        showRecyclingProgress(sink, m_recordsTotalled, count);
    }
    // Group alerts are evaluated after the last groups are closed, and the flag follows only when
    // both have succeeded. With no records the loop is skipped and this still runs.
    TRY(m_totaller->finishTotalling());
    TRY(evaluateGroupAlerts());
    m_valid.totals = true;
    return success;
}

void DSDataSource::showRecyclingProgress(DSStatusSink* sink, std::uint32_t position, std::uint32_t total)
{
    // Without a sink the call isn't counted towards the clock readings.
    if (!sink || !isProgressDue())
        return;
    if (m_totaller)
        sink->showNumberOfTotal(m_recordsTotalled, position);
    else
        sink->showReadingRecords(m_recordsTotalled, position, DSRecordOrigin::savedRecords);
    sink->setTotal(total);
    sink->setProgress(position, total);
}
