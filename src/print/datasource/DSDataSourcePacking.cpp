// A data source that is finished is kept as a DSPackedDataSource, and made again from it.

#include "platform/files/Bytes.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSPackedDataSource.h"
#include "print/datasource/DSReadingPass.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"

// Turns a finished data source into a compact packed object and builds a working one from it
// again. After canPack has ruled out states that would be lost, pack writes the parameters and
// then the saved records into one byte buffer, and the constructor has to read them back in that
// order. What successive sources have in common sits in a shared form, and less usual content goes
// into optional extras. Packing moves the view and the constant values out of the source when
// extras are made, so it is a last step for that source.
static bool hasContent(const KTRef<FLFormulaVariableValueSet>& variables)
{
    // A null reference counts as empty, while library states count as content even when no
    // variable has a value.
    return variables && (variables->hasValues() || !variables->libraryStates.empty());
}

// The totals are made again from the records, but what cross-tabs, charts and alerts have found isn't in these.
bool DSDataSource::canPack() const
{
    const RDReportDefinition& definition = m_definition->getDefinition();
    // The constructor below sets the validity flags and m_areChangesChecked to true and restores
    // no failure, sink or parent, so a source in another state has to be refused here.
    return m_data.valid.all() && m_areChangesChecked && !m_isBusy && !isStopped() && !usesPartialData()
        && !m_data.isPartial && !m_data.lacksFormulaValues && !m_data.hasDamage()
        && m_data.source != DSReadData::Source::file && m_failure.succeeded() && !getStatusSink() && !getParent()
        && !m_parameters->hasAlerts() && definition.alerts.get().empty() && m_definition->readsRecords()
        && !m_definition->hasObject(&isA<RDGridObject>) && !m_definition->hasObject(&isA<RDAnalysisObject>);
}

std::unique_ptr<DSPackedDataSource> DSDataSource::pack(std::shared_ptr<const DSPackedForm>& latestForm)
{
    plat::ByteWriter bytes;
    const SRSavedRecords::PackedColumns columns = m_data.records->getPackedColumns();
    // The form of the previous packing is reused only if all five parts match, because the
    // constructor takes them from the form and not from the bytes.
    const bool hasLatestForm = latestForm && latestForm->dataSet == getDataSet() && latestForm->state == m_state
        && latestForm->columns == columns && latestForm->origin == m_data.origin && latestForm->recordForm == m_form;
    // Parameters are written relative to those of the form, which can fail even for a matching
    // form; a new form is then made from the current parameters.
    if (!hasLatestForm || !m_parameters->pack(bytes, latestForm->parameters)) {
        auto form = std::make_shared<DSPackedForm>(*m_parameters);
        form->dataSet = getDataSet();
        form->state = m_state;
        form->recordForm = m_form;
        form->origin = m_data.origin;
        form->columns = columns;
        latestForm = std::move(form);
        // Drops whatever the failed attempt may have written, so that the buffer begins with the
        // parameters again.
        bytes = {};
        // A null result leaves records, view and constants untouched, though latestForm has been
        // replaced by then.
        if (!m_parameters->pack(bytes, latestForm->parameters))
            return nullptr;
    }
    auto packed = std::make_unique<DSPackedDataSource>();
    packed->form = latestForm;
    packed->latestChanges = m_latestChanges;
    packed->recordsRead = m_data.recordsRead;
    packed->dataDate = m_data.date;
    packed->dataTime = m_data.time;

    m_constants.forgetSpecialValues();
    const KTRef<FLFormulaVariableValueSet> readingVariables = m_contexts.findReadingVariables();
    // Records that can't be written to bytes are kept alive through the extras instead, and a
    // non-null extras->records tells the constructor which way was taken.
    const bool areRecordsPacked = m_data.records->canPack();
    if (areRecordsPacked)
        m_data.records->pack(bytes);
    packed->bytes = bytes.getBytes(); // a copy has no spare room
    if (!areRecordsPacked || m_data.view.hasOrder() || m_data.view.hasFilter() || !m_constants.values.isEmpty()
        || hasContent(readingVariables) || hasContent(m_contexts.getPrintingVariables())
        || hasContent(m_constants.variables) || hasContent(m_data.variables)) {
        packed->extras = std::make_unique<DSPackedDataSource::Extras>();
        DSPackedDataSource::Extras& extras = *packed->extras;
        extras.records = areRecordsPacked ? nullptr : m_data.records;
        extras.printingVariables = m_contexts.getPrintingVariables();
        extras.readingVariables = readingVariables;
        extras.constantVariables = m_constants.variables;
        extras.runVariables = m_data.variables;
        extras.view = std::move(m_data.view);
        extras.constants = std::move(m_constants.values);
    }
    return packed;
}

// Takes the content last, so that a failure leaves it where it was.
DSDataSource::DSDataSource(DataSourceManager& manager, DSPackedDataSource& packed)
    : DSDataSourceBase(manager, *packed.form->dataSet, packed.form->parameters, packed.serialNumber)
    , m_form(packed.form->recordForm)
    , m_data {.source = DSReadData::Source::packed,
          .valid = {.records = true, .formulas = true, .filter = true, .sort = true, .totals = true},
          .origin = packed.form->origin,
          .date = packed.dataDate,
          .time = packed.dataTime,
          .recordsRead = packed.recordsRead}
    , m_constants(*this)
    , m_contexts(*this)
    , m_latestChanges(packed.latestChanges)
    , m_areChangesChecked(true)
    , m_mainReading(packed.form->origin.reading)
{
    m_state = packed.form->state;
    plat::ByteReader bytes(packed.bytes);
    m_parameters->unpack(bytes);
    DSPackedDataSource::Extras* const extras = packed.extras.get();
    // Without extras the records must be in the bytes, directly after the parameters that were
    // just unpacked.
    if (extras && extras->records) {
        m_data.records = extras->records;
    } else {
        m_data.records = std::make_shared<SRSavedRecords>(manager.getTempStorage());
        m_data.records->unpack(bytes, packed.form->columns);
    }
    if (extras) {
        m_contexts.unpack(extras->printingVariables, extras->readingVariables);
        m_constants.variables = extras->constantVariables;
        m_constants.values = std::move(extras->constants);
        m_data.variables = extras->runVariables;
        m_data.view = std::move(extras->view);
    } else {
        // No extras means that no variable had content, so constants and run start with one shared
        // new set.
        m_constants.variables = m_data.variables = manager.share(m_contexts.makeVariables());
    }
    // Needs both the records and the view in place: with 100 saved records of which the filter
    // passes 40, the count is 40.
    m_data.recordsTotalled = m_data.view.getRecordCount(getNSavedRecords());
}
