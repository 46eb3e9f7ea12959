// A data source that is finished is kept as a DSPackedDataSource, and made again from it.

#include "platform/files/Bytes.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSPackedDataSource.h"
#include "print/datasource/DSReadingPass.h"
#include "print/datasource/DSRowSource.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"

static bool hasContent(const KTRef<FLFormulaVariableValueSet>& variables)
{
    return variables && (variables->hasValues() || !variables->libraryStates.empty());
}

std::size_t DSDataSource::getOwnContextCount() const
{
    return std::size_t {static_cast<bool>(m_readingContext)} + std::size_t {static_cast<bool>(m_visitingContext)};
}

// The totals are made again from the records, but what cross-tabs, charts and alerts have found isn't in these.
bool DSDataSource::canPack() const
{
    const RDReportDefinition& definition = m_definition->getDefinition();
    return m_valid.all() && m_areChangesChecked && !m_isBusy && !isStopped() && !usesPartialData() && !m_isPartial
        && !isDamaged() && !m_isFromFile && !m_isSelectionWider && m_failure.succeeded() && !getStatusSink()
        && !getParent() && !m_parameters->hasAlerts() && definition.alerts.get().empty() && m_definition->readsRecords()
        && !m_definition->hasObject(&isA<RDGridObject>) && !m_definition->hasObject(&isA<RDAnalysisObject>);
}

std::shared_ptr<const DSPackedForm> DSDataSource::makePackedForm() const
{
    auto form = std::make_shared<DSPackedForm>(*m_parameters);
    form->dataSet = getDataSet();
    form->state = m_state;
    form->layout = m_layout;
    form->keyLayout = m_keyLayout;
    form->totallerInfo = m_totallerInfo;
    form->appliedSelection = m_appliedSelection;
    form->columns = m_savedRecords->getPackedColumns();
    form->dataTimeZone = m_dataTimeZone;
    form->isPreSorted = m_isPreSorted;
    form->lacksOriginalOrder = m_lacksOriginalOrder;
    form->lacksRejectedRows = m_lacksRejectedRows;
    return form;
}

bool DSDataSource::hasForm(const DSPackedForm& form) const
{
    return form.dataSet == getDataSet() && form.state == m_state && form.layout == m_layout
        && form.totallerInfo == m_totallerInfo && form.appliedSelection == m_appliedSelection
        && form.columns == m_savedRecords->getPackedColumns() && form.isPreSorted == m_isPreSorted
        && form.lacksOriginalOrder == m_lacksOriginalOrder && form.lacksRejectedRows == m_lacksRejectedRows
        && form.dataTimeZone == m_dataTimeZone && form.keyLayout == m_keyLayout;
}

std::unique_ptr<DSPackedDataSource> DSDataSource::pack(std::shared_ptr<const DSPackedForm>& latestForm)
{
    plat::ByteWriter bytes;
    if (!latestForm || !hasForm(*latestForm) || !m_parameters->pack(bytes, latestForm->parameters)) {
        latestForm = makePackedForm();
        bytes = {};
        if (!m_parameters->pack(bytes, latestForm->parameters))
            return nullptr;
    }
    auto packed = std::make_unique<DSPackedDataSource>();
    packed->form = latestForm;
    packed->latestChanges = m_latestChanges;
    packed->recordsRead = m_recordsRead;
    packed->dataDate = m_dataDate;
    packed->dataTime = m_dataTime;

    forgetSpecialValues();
    const KTRef<FLFormulaVariableValueSet> readingVariables(
        m_readingContext ? m_readingContext->getVariableValueSet() : nullptr);
    const bool areRecordsPacked = m_savedRecords->canPack();
    if (areRecordsPacked)
        m_savedRecords->pack(bytes);
    packed->bytes = bytes.getBytes(); // a copy has no spare room
    if (!areRecordsPacked || m_view.hasOrder() || m_view.hasFilter() || !m_constants.isEmpty()
        || hasContent(readingVariables) || hasContent(m_printingVariables) || hasContent(m_constantVariables)
        || hasContent(m_runVariables)) {
        packed->extras = std::make_unique<DSPackedDataSource::Extras>();
        DSPackedDataSource::Extras& extras = *packed->extras;
        extras.records = areRecordsPacked ? nullptr : m_savedRecords;
        extras.printingVariables = m_printingVariables;
        extras.readingVariables = readingVariables;
        extras.constantVariables = m_constantVariables;
        extras.runVariables = m_runVariables;
        extras.view = std::move(m_view);
        extras.constants = std::move(m_constants);
    }
    return packed;
}

// Takes the content last, so that a failure leaves it where it was.
DSDataSource::DSDataSource(DataSourceManager& manager, DSPackedDataSource& packed)
    : DSDataSourceBase(manager, *packed.form->dataSet, packed.form->parameters, packed.serialNumber)
    , m_layout(packed.form->layout)
    , m_keyLayout(packed.form->keyLayout)
    , m_totallerInfo(packed.form->totallerInfo)
    , m_groupSelection(&m_definition->getDefinition().getGroupSelectionFormula())
    , m_extraSelection(&m_definition->getDefinition().getExtraSelectionFormula())
    , m_latestChanges(packed.latestChanges)
    , m_valid {.records = true, .formulas = true, .filter = true, .sort = true, .totals = true}
    , m_dataDate(packed.dataDate)
    , m_dataTime(packed.dataTime)
    , m_dataTimeZone(packed.form->dataTimeZone)
    , m_recordsRead(packed.recordsRead)
    , m_isPreSorted(packed.form->isPreSorted)
    , m_lacksOriginalOrder(packed.form->lacksOriginalOrder)
    , m_areChangesChecked(true)
    , m_needsLoading(true)
    , m_lacksRejectedRows(packed.form->lacksRejectedRows)
    , m_appliedSelection(packed.form->appliedSelection)
{
    m_state = packed.form->state;
    plat::ByteReader bytes(packed.bytes);
    m_parameters->unpack(bytes);
    DSPackedDataSource::Extras* const extras = packed.extras.get();
    if (extras && extras->records) {
        m_savedRecords = extras->records;
    } else {
        m_savedRecords = std::make_shared<SRSavedRecords>(manager.getTempStorage());
        m_savedRecords->unpack(bytes, packed.form->columns);
    }
    if (extras) {
        m_printingVariables = extras->printingVariables;
        m_constantVariables = extras->constantVariables;
        m_runVariables = extras->runVariables;
        if (extras->readingVariables)
            m_readingContext = new DSDataContext(*this, extras->readingVariables);
        m_view = std::move(extras->view);
        m_constants = std::move(extras->constants);
    } else {
        m_printingVariables = makeVariables();
        m_constantVariables = m_runVariables = manager.share(makeVariables());
    }
    m_recordsTotalled = m_view.getRecordCount(getNSavedRecords());
}
