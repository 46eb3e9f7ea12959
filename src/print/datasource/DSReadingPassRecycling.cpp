// Making formula values, filter, order and totals again from the saved records.

#include "ktlib/module/DiagnosticLogger.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSFormulaContexts.h"
#include "print/datasource/DSReadingPass.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/selection/PFSelectionBuilder.h"
#include "print/selection/PFSelectionTree.h"
#include "print/state/DSReportState.h"
#include "print/state/SRBurstTree.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"

// Completes the parent first, because its records or group totals are needed here. A drill-down
// then only notes the parent's version, while an alert view takes over records, variables and
// constants.
KTCode DSReadingPass::readParent(DSStatusSink* sink)
{
    DSDataSource& parent = m_source.getParent()->getReader();
    TRY(parent.startBackgroundProcessing(sink));
    // The parent returns success when it is stopped, so its data must be checked separately.
    // Missing data is reported as a cancel.
    if (!parent.isDataValid())
        return KTRStoreError(codes::userCancelled);
    m_source.m_parentsDataVersion = parent.m_dataVersion;
    if (!m_source.isAlertView())
        return success;

    m_source.releasePredecessor();
    const DSReadData& read = parent.getData();
    m_data.source = DSReadData::Source::database;
    m_data.origin.reading = read.origin.reading;
    m_data.origin.rows = read.origin.rows;
    m_data.origin.surroundings = read.origin.surroundings;
    m_data.origin.timeZone = read.origin.timeZone;
    // The records are shared, not copied. The view keeps its own filter, order and totals over
    // them.
    m_data.records = read.records;
    m_data.variables = read.variables;
    m_data.date = read.date;
    m_data.time = read.time;
    DSRunConstants& constants = m_source.getConstants();
    // An alert view runs no query that could supply the constant fields, so their values come from
    // the parent.
    constants.forgetSpecialValues();
    for (RDFieldDefinition* field : m_source.getReportState()->getConstantDatabaseFields())
        constants.values.setValue(*field, parent.getConstants().values.getValue(*field));
    // Filter, order and totals stay false and are made for the view itself. As the formulas are
    // valid, recycleRow doesn't write formula records into the shared storage.
    m_data.valid = {.records = true, .formulas = true};
    return success;
}

// One walk over the rows makes the formula values and the filter, whichever is missing. New formula values include the
// keys of groups in original order, which only the totaller knows, so it then takes part in the walk.
KTCode DSReadingPass::recycleRows(DSStatusSink* sink)
{
    // A copy, because valid.filter is set below before the last decision is taken. recycleRow
    // reads the live flag, which therefore must not change until the walk is over.
    const DSReadData::Validity before = m_data.valid;
    DiagnosticLogger log(u"DSDataSource::recycle");
    log.addInformation(u"doingFilter", !before.filter);
    log.addInformation(u"doingFormulas", !before.formulas);
    log.addInformation(u"doingTotaller", !before.formulas);
    log.addInformation(u"readFromDataView", false);

    const std::uint32_t rowCount = m_data.records->getRecordCount();
    m_examiner.emplace(m_source, DSRowExaminer::Selection::needed);
    // If the report has no record selection, no filter is created. With valid formulas there is
    // then no walk at all.
    const bool makesFilter = !before.filter && m_examiner->isSelecting();
    if (makesFilter)
        m_data.view.createFilter(rowCount);
    DSFormulaContexts& contexts = m_source.getContexts();
    TRY(contexts.restoreVariables(contexts.getReadingVariables(), m_source.getConstants().variables.get()));
    // New formula values make the former totals wrong, so a new totaller is fed during this walk.
    // Without sort keys the saved order is the final one.
    if (!before.formulas)
        TRY(createTotaller(
            m_source.getRecordForm().keys.isEmpty() ? DSTotaller::Input::sorted : DSTotaller::Input::unsorted));

    if (makesFilter || !before.formulas) {
        // Bursting indexes are used only while the saved formula values hold. When formulas are
        // evaluated, each row must be visited, because each gets a new formula record.
        std::vector<bool> candidates = before.formulas ? TRY(applyBurstingFilter()) : std::vector<bool>();
        for (SRRow row; row.index < rowCount; ++row.index) {
            // Nothing is marked as complete here, so the next run begins this walk again at row 0
            // with a new filter.
            if (m_source.checkForInterruption() || m_source.isHalted())
                return success;
            // Skipped without being read. The row isn't marked in the new filter and so counts as
            // left out.
            if (!candidates.empty() && !candidates[row.index])
                continue;
            TRY(recycleRow(row, before.formulas ? Formulas::saved : Formulas::evaluated));
            showRecyclingProgress(sink, row.index + 1, rowCount);
        }
    }
    if (makesFilter)
        m_data.view.markFilterComplete();
    m_data.valid.filter = true;
    m_examiner->releaseParameterLists();
    return before.formulas ? success : finishFormulas();
}

// Returns for each row whether it may pass the record selection, or nothing if there are no bursting indexes to tell.
KTResult<std::vector<bool>> DSReadingPass::applyBurstingFilter()
{
    const RDReportDefinition& definition = m_source.getDefinitionInterface().getDefinition();
    // An empty result tells recycleRows to test all rows. A row marked here still goes through the
    // examiner, so too many candidates cost only time, while a missing one would be lost.
    if (definition.sorting.getBurstingFields().empty() || !m_source.getReportState()->selectionFieldsAvailable())
        return std::vector<bool>();
    const DiagnosticLogger log(u"Update filter from bursting index.");
    const PFSelectionOptions options {.parameters = &m_source.getParameters(),
        .constants = &m_source.getContexts().getReadingContext(),
        .convertsNulls = m_source.convertsNullFieldsToDefault(),
        .keepsFormulaFields = true};
    PFSelectionTree selection;
    buildSelectionFromFormula(definition.getRecordSelectionFormula(), options, selection);
    // Must be set before the rows are looked up, so that texts are compared by the same rule as in
    // sorting.
    m_data.records->setLetterCase(m_source.getRecordForm().keys.letterCase);
    return findCandidateRows(selection, *m_data.records);
}

// As when rows are read, the formulas of a record that the selection leaves out aren't evaluated unless it needs them.
KTCode DSReadingPass::recycleRow(SRRow row, Formulas formulas)
{
    const bool evaluates = formulas == Formulas::evaluated;
    const bool makesFilter = !m_data.valid.filter && m_data.view.hasFilter();
    m_record->moveTo(row.index);
    using Parts = SRSavedRecords::Parts;
    // Saved formula values aren't read when they are about to be replaced. The formula part is
    // cleared below, as the record object still holds the values of the row before.
    TRY(m_source.noteDamage(m_data.records->readRecord(row, *m_record, evaluates ? Parts::database : Parts::both)));
    if (evaluates)
        m_record->clearPart(SRPart::formula);

    bool isSelected = !makesFilter && m_data.view.isSelected(row);
    // When no filter is being made, the one that the view has decides. Otherwise the examiner
    // does, with new formula values or with the saved ones just read.
    if (makesFilter) {
        isSelected = TRY(evaluates ? m_examiner->examine(*m_record) : m_examiner->isSelected(*m_record));
        if (isSelected)
            m_data.view.selectRecord(row);
    } else if (evaluates && isSelected) {
        TRY(m_examiner->evaluateFormulas(*m_record));
    }
    if (!evaluates)
        return success;
    // As in takeRow, totalling comes before storing, so that group keys from the totaller are
    // saved too.
    if (isSelected)
        TRY(totalRecord());
    // Rows that are left out get a formula record as well, with values possibly missing. Once set,
    // the flag stays for all rows that follow.
    m_data.lacksFormulaValues |= !isSelected;
    return m_data.records->addFormulaRecord(*m_record);
}

KTCode DSReadingPass::sortSavedRecords(DSStatusSink* sink)
{
    if (!m_source.getRecordForm().keys.isEmpty()) {
        std::uint32_t sorted = 0;
        // Called by the sort with the number of records done. After calls with 1000 and 2500 the
        // ranges shown are 0 to 1000 and 1000 to 2500. Returning false stops the sort.
        auto goOn = [&](std::uint32_t done) {
            if (sink)
                sink->showRange(std::exchange(sorted, done), done);
            m_source.checkForInterruption(DSDataSource::Poll::now);
            return !m_source.isStopped();
        };
        KTResult<std::vector<SRRow>> sortedRows = m_data.records->sort(m_source.getRecordForm().keys, m_source, goOn);
        TRY(m_source.noteDamage(sortedRows.code()));
        std::vector<SRRow> order = sortedRows.take();
        // A shorter list comes from a stopped sort. It would hide records if it became the order,
        // so valid.sort stays false and a later run sorts again.
        if (order.size() != m_data.records->getRecordCount())
            return success; // it was stopped
        m_data.view.setOrder(std::move(order));
    }
    m_data.valid.sort = true;
    return success;
}

// Totals the records that no earlier walk has totalled.
KTCode DSReadingPass::totalInViewOrder(DSStatusSink* sink, std::uint32_t stopRecord)
{
    // There is no totaller if totalRecord dropped it or only the order has changed. If there is
    // one, the loop goes on at recordsTotalled, where an earlier call stopped.
    if (!m_data.totaller) {
        DiagnosticLogger log(u"DSDataSource::recycle");
        log.addInformation(u"doingTotaller", true);
        log.addInformation(u"readFromDataView", true);
        // The records have passed the selection already. The examiner is needed because
        // totalRecord asks it for the alerts.
        m_examiner.emplace(m_source, DSRowExaminer::Selection::doneByDatabase);
        TRY(createTotaller(DSTotaller::Input::sorted));
    }
    // Counts the records that the filter lets through. After a reading that totalled them all, the
    // loop has nothing to do.
    const std::uint32_t count = m_data.view.getRecordCount(m_data.records->getRecordCount());
    while (m_data.recordsTotalled < count) {
        if (m_data.recordsTotalled > stopRecord || m_source.checkForInterruption() || m_source.isHalted())
            return success;
        // The number is a position in view order, not a saved row, so it must be set before the
        // stored parts are read.
        m_record->moveTo(m_data.recordsTotalled);
        TRY(m_source.readStoredParts(*m_record));
        TRY(totalRecord());
        showRecyclingProgress(sink, m_data.recordsTotalled, count);
    }
    TRY(m_data.totaller->finishTotalling());
    // Group alerts need finished totals. valid.totals is set last, so that an error leaves the
    // level open, and the destructor then clears the alerts raised so far.
    TRY(evaluateGroupAlerts());
    m_data.valid.totals = true;
    return success;
}

void DSReadingPass::showRecyclingProgress(DSStatusSink* sink, std::uint32_t position, std::uint32_t total)
{
    if (!sink || !isProgressDue())
        return;
    // Without a totaller the walk only makes formula values and filter, so it is shown as reading
    // saved records.
    if (m_data.totaller)
        sink->showNumberOfTotal(m_data.recordsTotalled, position);
    else
        sink->showReadingRecords(m_data.recordsTotalled, position, DSRecordSource::savedRecords);
    sink->setTotal(total);
    sink->setProgress(position, total);
}
