// The supply of records to data contexts.

#include "print/datasource/DSDataSource.h"

#include "ktlib/module/DiagnosticLogger.h"
#include "messages/datasource.h"
#include "messages/ktlib.h"
#include "print/crosstab/DSCrossTabGridManager.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSReadingPass.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/records/SRRecordType.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/reportobj/RDTextObject.h"

DSDataSource::DSDataSource(DataSourceManager& manager, const DSDataSet& dataSet, DSDataSourceParameters parameters)
    : DSDataSourceBase(manager, dataSet, std::move(parameters))
    , m_constants(*this)
    , m_contexts(*this)
{
}

DSDataSource::~DSDataSource() { m_manager.getCrossTabGridManager().removeDataSourceGrids(*this); }

bool DSDataSource::isAlertView() const { return m_parameters->hasAlerts() && !isDrillDown(); }
bool DSDataSource::isReadingRows() const { return m_pass && m_pass->isReadingRows(); }
std::uint32_t DSDataSource::getNSavedRecords() { return m_data.records ? m_data.records->getRecordCount() : 0; }

bool DSDataSource::convertsNullFieldsToDefault() const
{
    return m_definition->getDefinition().options.convertNullFieldToDefault;
}

bool DSDataSource::convertsOtherNullsToDefault() const
{
    return m_definition->getDefinition().options.convertOtherNullsToDefault;
}

// --- Records

KTCode DSDataSource::getRecord(std::uint32_t& number, SRRecord& record, DSStatusSink* sink, DSRecordWalk& walk)
{
    sink = chooseSink(sink);
    walk.leftRange = false;
    // The groups that a rejected record starts are started by the next record that is shown.
    std::optional<std::uint16_t> carriedLevel;
    // Each turn makes one record available and returns it if it is shown. Apart from errors, the
    // other exits lead to the end below, where the call succeeds but marks the record as the end
    // of the data. `leftRange` tells the caller whether the limit was the reason.
    while (true) {
        if (const KTCode code = makeRecordAvailable(number, sink); code.failed())
            return withCause(codes::getRecordFailed, code);
        record.setDataSource(*this);
        record.clearPosition();
        record.recordNumber = number;
        if (!m_data.totaller || m_isHalted)
            break;
        m_data.totaller->setRecordGroupFlags(number, record);
        if (record.isEndOfData)
            break;

        // A lower level is an outer group, so the smaller one wins. If a rejected record starts
        // level 1 and the next one level 2, that next record starts level 1.
        if (carriedLevel)
            record.setGroupStartLevel(
                record.isGroupStart ? std::min(*carriedLevel, record.groupStartLevel) : *carriedLevel);
        if (TRY_AS(codes::getRecordFailed, isShown(record, walk)))
            return success;
        if (record.isGroupStart && walk.isForward)
            carriedLevel = record.groupStartLevel;

        // The limit is tested before the number moves, so going backwards with a limit of 0 ends
        // at record 0 instead of wrapping to UINT32_MAX.
        walk.leftRange = walk.isForward ? number >= walk.limit : number <= walk.limit;
        if (walk.leftRange || checkForInterruption())
            break;
        walk.isForward ? ++number : --number;
    }
    record.clearPosition();
    record.recordNumber = number;
    record.isEndOfData = true;
    return success;
}

KTResult<bool> DSDataSource::isShown(SRRecord& record, const DSRecordWalk& walk)
{
    RDFormulaFieldDefinition& extraSelection = m_definition->getDefinition().getExtraSelectionFormula();
    if (extraSelection.hasCode() && extraSelection.isPrintTime()
        && !TRY(m_contexts.evaluateWithNeighbours(extraSelection, record, nullptr, nullptr)))
        return false;
    return walk.testsGroupSelection ? testGroupSelection(record) : true;
}

// The group selection and the conditions of the alerts must all hold. Alerts at record level, and
// those without a condition, are passed over and reject nothing here.
KTResult<bool> DSDataSource::testGroupSelection(SRRecord& record)
{
    RDFormulaFieldDefinition& groupSelection = m_definition->getDefinition().getGroupSelectionFormula();
    if (!groupSelection.hasCode() && m_parameters->getAlerts().empty()) [[likely]]
        return true;
    if (m_manager.isUsingDummyValues())
        return true;
    if (!TRY(m_contexts.evaluateWithNeighbours(groupSelection, record, nullptr, nullptr)))
        return false;
    for (const KTRef<RDReportAlert>& alert : m_parameters->getAlerts()) {
        RDFormulaFieldDefinition* condition = alert->isRecordLevel() ? nullptr : getAlertCondition(*alert);
        if (condition && !TRY(m_contexts.evaluateWithNeighbours(*condition, record, nullptr, nullptr)))
            return false;
    }
    return true;
}

// Records are totalled up to 100 beyond the one asked for. With 251 totalled in a valid sort
// order, record 249 needs no pass, as 250 is less than 251, but record 250 starts one that stops
// at 350. The comparison is made in 64 bits and the stop is capped at `allRecords`, so the highest
// numbers don't wrap.
KTCode DSDataSource::makeRecordAvailable(std::uint32_t number, DSStatusSink* sink)
{
    if (m_data.isReady()) [[likely]]
        return success;
    if (m_failure.failed())
        return m_failure;
    // The record after it is needed too, to know whether a group ends.
    if (m_data.isDormant() || std::uint64_t {number} + 1 >= m_data.recordsTotalled || !m_data.valid.sort)
        TRY(doFirstPass(sink, number + std::min(readAhead, allRecords - number)));
    const std::uint16_t level = m_state->getLookAheadLevel();
    return level == DSReportState::noLookAhead ? success : readUntilGroupIsComplete(level, number, sink);
}

// Reads on in steps of 100 records, so a group that ends soon doesn't cost a full pass. A halt
// must end the loop, since doFirstPass then returns success without totalling anything more.
KTCode DSDataSource::readUntilGroupIsComplete(std::uint16_t level, std::uint32_t number, DSStatusSink* sink)
{
    while (!m_data.valid.all() && m_data.totaller && !isStopped() && !m_data.totaller->isGroupComplete(level, number))
        TRY(doFirstPass(sink, m_data.recordsTotalled + readAhead));
    return success;
}

KTResult<DSTotaller*> DSDataSource::getTotaller()
{
    // During a pass the totaller is returned as it stands, perhaps null, because a nested
    // doFirstPass would fail.
    if (m_data.isDormant() && !m_isBusy)
        TRY(doFirstPass(getStatusSink(), allRecords));
    return m_data.totaller.get();
}

// --- The parts of a record

KTCode DSDataSource::readStoredParts(SRRecord& record)
{
    std::optional<SRRow> row = m_data.view.mapPosition(record.getViewPosition());
    if (!row || !m_data.records)
        return noteDamage(KTRStoreError(codes::getRecordFailed));
    return noteDamage(m_data.records->readRecord(*row, record));
}

// Saved records that can't be read fail this run. If they are damaged, the next one reads the database again.
KTCode DSDataSource::noteDamage(KTCode ofReading)
{
    if (ofReading.failed() && meansDamage(ofReading) && m_data.valid.records) [[unlikely]]
        m_data.isDamaged = true;
    return ofReading;
}

KTCode DSDataSource::computeSummaries(SRRecord& record, std::uint16_t level)
{
    // Until a one-pass run has read everything, positions and record numbers are the same.
    if (!m_isBusy)
        TRY(readUntilGroupIsComplete(level, record.getViewPosition(), getStatusSink()));
    // The record that the pass is working on is left alone. Any other gets copies of the values in
    // its group's node, if there is one.
    if (!m_data.totaller || (m_pass && m_pass->isCurrentRecord(record)))
        return success;
    std::optional<DSGroupNodeRef> group = TRY(m_data.totaller->getNodeForViewPosition(level, record.getViewPosition()));
    return group ? group->copySummaryValuesToRecord(record) : success;
}

KTResult<KTString> DSDataSource::getGroupName(SRRecord& record, std::uint16_t level, const RDGroupOptions& options)
{
    const RDFieldDefinition* field = options.getConditionField();
    const RDValueType type = field ? field->getValueType() : RDValueType::none;
    // For these groups the name comes from the group's node, so that its records agree. Otherwise,
    // and for the pass's current record or a group without a node, the record itself gives the
    // name.
    const bool mayDiffer = options.groupNameMode != 0 || isTextType(type) || type == RDValueType::boolean;
    if (mayDiffer && m_data.totaller && !(m_pass && m_pass->isCurrentRecord(record))) {
        if (std::optional<DSGroupNodeRef> group =
                TRY(m_data.totaller->getNodeForViewPosition(level, record.getViewPosition())))
            return group->getGroupName();
    }
    KTString name;
    TRY(record.getGroupNameText(options, name));
    return name;
}

KTResult<const void*> DSDataSource::evaluateFormula(
    SRRecord& record, RDFormulaFieldDefinition& formula, FLRecordContext* context)
{
    if (context)
        return DSFormulaContexts::evaluateIn(*context, formula);
    // The named `visit` lasts until the return, so the formula is evaluated within it. A temporary
    // would end too early.
    const DSRecordVisit visit(m_contexts.getVisitingContext(), &record);
    return DSFormulaContexts::evaluateIn(m_contexts.getVisitingContext(), formula);
}

// --- Japanese texts

static bool containsKana(std::u16string_view text)
{
    char16_t allBits = 0; // They show much faster that most texts have no such letters.
    for (const char16_t unit : text)
        allBits |= unit;
    // The combined bits are never less than the largest unit, so a value below 0x3041 rules out
    // every unit. A higher one proves nothing: 0x3000 and 0x0041 combine to 0x3041 though neither
    // lies in the ranges, so the units are then tested singly.
    return allBits >= 0x3041 && std::ranges::any_of(text, [](char16_t unit) {
        return (unit >= 0x3041 && unit <= 0x30FE) || (unit >= 0xFF66 && unit <= 0xFF9D);
    });
}

static bool containsKana(const RDReportDefinition& report)
{
    auto inText = [](const RDTextObject* text) { return containsKana(text->getText()); };
    auto inFormula = [](const RDFormulaFieldDefinition* formula) { return containsKana(formula->getText()); };
    auto inSubreport = [](const RDReportDefinition* subreport) { return containsKana(*subreport); };
    // Subreports go through this same function, so texts at any depth count.
    return std::ranges::any_of(report.getObjects<RDTextObject>(), inText)
        || std::ranges::any_of(report.getFieldManager().getFields<RDFormulaFieldDefinition>(), inFormula)
        || std::ranges::any_of(report.getSubreportDefinitions(), inSubreport);
}

KTResult<bool> DSDataSource::isJapanese()
{
    // The search starts at the main report, so its texts give a subreport the same answer as the
    // report around it. Records are read only if the texts have no kana.
    return containsKana(m_definition->getDefinition().getMainReport()) ? KTResult<bool>(true) : hasKana();
}

KTResult<bool> DSDataSource::hasKana()
{
    // A data source with a parent asks the parent's reader, so both agree.
    if (getParent())
        return getParent()->getReader().hasKana();
    if (!isStopped())
        TRY(doFirstPass(getStatusSink(), readAhead));
    if (std::ranges::count(getRecordLayout()->getPlaces(SRPart::database), RDValueType::string, &DSFieldPlace::type)
        == 0)
        return false;
    const KTRef<SRRecord> record = SRRecord::create(*this);
    // An earlier pass may have totalled more, but only the first 100 are searched, so the answer
    // doesn't depend on how far reading has got.
    for (std::uint32_t number = 0; number < std::min(m_data.recordsTotalled, readAhead); ++number) {
        record->moveTo(number);
        TRY(readStoredParts(*record));
        const std::byte* part = record->getPart(SRPart::database).data();
        for (const DSFieldPlace& place : record->getLayout().getPlaces(SRPart::database)) {
            if (place.type == RDValueType::string && isBitSet(part, place.number) && !record->findLongValue(place)
                && containsKana(textOfValue(part + place.offset)))
                return true;
        }
    }
    return false;
}

// --- Reading ahead

// Works until the record with that number is totalled. A cancel or a halt is no error, but undoes the unfinished work.
KTCode DSDataSource::doFirstPass(DSStatusSink* sink, std::uint32_t stopRecord)
{
    if (m_failure.failed())
        return m_failure;
    if (m_data.isReady() || m_isHalted)
        return success;
    // A call from inside a running pass ends here, because the pass can't be entered twice.
    if (m_isBusy || !m_form.totallerInfo)
        return KTRStoreError(codes::notSupported);

    DiagnosticLogger log(u"Do First Pass");
    log.addInformation(u"stopRecord", static_cast<std::int32_t>(stopRecord));
    if (!m_data.valid.all())
        log.addInformation(u"Marking first pass as NOT finished");
    KTCode code;
    m_isBusy = true;
    try {
        if (!m_pass)
            m_pass = std::make_unique<DSReadingPass>(*this);
        code = m_pass->run(sink, stopRecord);
        // The second try is made only once. Undamaged records are set aside first, so that they
        // can come back if reading anew fails as well.
        if (code.failed() && m_pass->hasRecycled() && !isStopped()) {
            // A formula may fail on a kept record that the database wouldn't return any more.
            KTRIgnoreError();
            m_isBusy = false;
            if (!m_data.hasDamage())
                setRecordsAside({});
            invalidateSavedRecords();
            m_isBusy = true;
            m_pass = std::make_unique<DSReadingPass>(*this);
            code = m_pass->run(sink, stopRecord);
        }
    } catch (...) {
        code = KTRStoreException();
    }
    // An exception has become a code by now, so this is reached in that case too. The flag must
    // fall before the pending discard, as invalidateDataSource would otherwise only ask for
    // another one.
    m_isBusy = false;

    if (std::exchange(m_isDiscardPending, false))
        invalidateDataSource();
    if (code.failed() || isStopped()) {
        log.addInformation(code.failed() ? u"Data source doing error cleanup" : u"halt background processing");
        m_areChangesChecked = false; // before anything that may throw
        abandonPass();
        takeFormerRecords();
    }
    // A failed pass stores its error, which later calls return at once. If it was cancelled, the
    // cancel is reported instead of the error that it led to.
    if (code.failed())
        m_failure = isCancelled() ? KTRStoreError(codes::userCancelled) : withCause(codes::firstPassFailed, code);
    else if (m_data.valid.all())
        log.addInformation(u"Marking first pass as finished");
    releaseWorkspace();
    return m_failure;
}

// A report may hold a data source for each of many subreports, so those that are complete keep only what is read.
void DSDataSource::releaseWorkspace()
{
    if (!m_data.valid.all())
        return;
    m_pass.reset();
    m_contexts.releaseReadingContext();
}

KTCode DSDataSource::continueFirstPass(std::uint32_t recordCount)
{
    const DiagnosticLogger log(u"Continuing the first pass");
    // Record numbers start at 0, so with 200 totalled and 50 wanted the pass stops at 249. A count
    // of 0 is taken as 1, or the sum could wrap below zero.
    return doFirstPass(getStatusSink(), m_data.recordsTotalled + std::max(recordCount, 1U) - 1);
}
