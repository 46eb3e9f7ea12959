/*
 * Holds what data sources have in common: how long they live, how a cancel reaches them, and which
 * subreport data sources and triggered alerts belong to them. Uses are counted, and the last
 * release hands a data source to its manager for removal. Questions about data and progress go to
 * the reader, so a drill-down view answers as the data source that reads for it. Subreport data
 * sources are attached under their serial numbers with the reading they were made for; older ones
 * are packed, and those of earlier readings are released once new data is valid.
 */
#include "print/datasource/DSDataSourceBase.h"

#include "data/DBDatabaseDefinition.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "ktlib/module/KTAlert.h"
#include "main/OptionGroups.h"
#include "messages/datasource.h"
#include "platform/threads/TaskQueue.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSPackedDataSource.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/state/DSReportState.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/document/RDReportDocument.h"

void DSDataSourceUse::set(DSDataSourceBase* source)
{
    if (source == m_source)
        return;
    // The new one is held first, because releasing the old one may release it too.
    if (source) {
        // The dependency comes before the use, so if registering it throws, neither the count nor
        // the former source has changed.
        source->addDependent(*this);
        source->addUse();
    }
    if (DSDataSourceBase* former = std::exchange(m_source, source)) {
        former->removeDependent(*this);
        former->release();
    }
}

void DSDataSourceUse::dependeeChanged(KTObject&, const KTChange& change)
{
    // The source is already ending, so it only loses its dependent and its use isn't released.
    if (change.code == KTChange::goingAway && m_source)
        std::exchange(m_source, nullptr)->removeDependent(*this);
}

// The number comes from the main report's manager, which the subreports share, so data sources
// numbered here can't clash as keys of one attachment map, and newer ones have higher numbers.
DSDataSourceBase::DSDataSourceBase(
    DataSourceManager& manager, const DSDataSet& dataSet, DSDataSourceParameters parameters)
    : DSDataSourceBase(manager, dataSet, std::move(parameters), ++manager.getMainManager().m_lastSerialNumber)
{
}

// The data set must have been prepared, as its interface and state are null before that.
DSDataSourceBase::DSDataSourceBase(
    DataSourceManager& manager, const DSDataSet& dataSet, DSDataSourceParameters parameters, std::uint32_t serialNumber)
    : m_manager(manager)
    , m_definition(dataSet.getDefinitionInterface())
    , m_state(dataSet.getReportState())
    , m_parameters(std::make_shared<DSDataSourceParameters>(std::move(parameters)))
    , m_mainManager(manager.getMainManager())
    , m_isInSubreport(manager.isSubreport())
    , m_serialNumber(serialNumber)
{
}

DSDataSourceBase::~DSDataSourceBase()
{
    // The last entry is looked up again each time, because detach erases it and the release may
    // bring about the end of others.
    while (!m_attachments.empty())
        detach(*m_attachments.rbegin()->second.source);
    dropPackedAttachments(Release::all, nullptr);
}

RDReportDocument& DSDataSourceBase::getReportDocument() const { return m_manager.getDocument(); }

void DSDataSourceBase::release()
{
    // Callers make this their last use of the data source, since it may be removed here.
    if (--m_useCount == 0)
        m_manager.removeDataSource(*this);
}

// --- State

bool DSDataSourceBase::isComplete() const { return isDataValid() && !getReader().getData().isPartial; }
bool DSDataSourceBase::isDataValid() const { return getReader().getData().valid.all(); }
bool DSDataSourceBase::isFirstPassFinished() const { return isDataValid() || hasFailed(); }
bool DSDataSourceBase::hasRecords() const { return getReader().getData().valid.records; }
bool DSDataSourceBase::hasAllRecords() const { return hasRecords() && !getReader().getData().isPartial; }
bool DSDataSourceBase::needsTwoPasses() const { return getReader().m_needsTwoPasses; }
bool DSDataSourceBase::isBusy() const { return getReader().m_isBusy; }

bool DSDataSourceBase::isHalted() const { return getReader().m_isHalted; }
bool DSDataSourceBase::hasFailed() const { return getReader().m_failure.failed(); }

FLFormulaVariableValueSet& DSDataSourceBase::getFormulaVariables()
{
    return *getReader().getContexts().getPrintingVariables();
}

std::uint32_t DSDataSourceBase::getNRecords() const
{
    const DSReadData& data = getReader().getData();
    return std::max(data.recordsRead, data.records ? data.records->getRecordCount() : 0);
}

// --- Reading

KTCode DSDataSourceBase::handleReportChanges(DSReportState& state, const DSReportChanges&)
{
    // The set makes a new state after a reset, so the pointer is taken over at each check.
    m_state = &state;
    m_isCancelled = false;
    m_usesPartialData = false;
    if (!m_manager.isSubreport()) {
        releaseOutdatedSubreports();
        m_manager.m_areSubreportsCancelled = false;
        for (RDReportDocument* document : getReportDocument().getAllDocuments()) {
            DBDatabaseDefinition& database = DBDatabaseDefinition::of(document->getDefinition());
            // The old request is cleared first. A cancel that still stands for the document is
            // then requested again, so it isn't lost.
            database.clearCancel();
            if (document->getDefinition().isCancelled()) // before or during this check
                database.requestCancel();
        }
    }
    return success;
}

KTCode DSDataSourceBase::checkParent()
{
    return m_parent ? m_parent->m_dataSet->checkForChanges(m_parent.get()) : success;
}

KTCode DSDataSourceBase::startBackgroundProcessing(DSStatusSink* sink)
{
    DSDataSource& reader = getReader();
    if (reader.m_isBusy)
        return success;
    const DiagnosticLogger log(u"Start Background Processing");
    sink = chooseSink(sink);
    TRY_AS(codes::backgroundProcessingFailed, reader.doFirstPass(sink, DSDataSource::allRecords));
    // A halted pass returns success too, so the progress is set to full only if the data is valid.
    if (sink && isDataValid()) {
        sink->setTotal(reader.getNSavedRecords());
        sink->setProgress(reader.getNSavedRecords(), reader.getNSavedRecords());
    }
    return success;
}

void DSDataSourceBase::invalidateDataSource()
{
    const DiagnosticLogger log(u"Invalidating data source");
    DSDataSource& reader = getReader();
    if (reader.m_isBusy) {
        reader.m_isHalted = true; // the running pass still uses the records, and discards them when it ends
        reader.m_isDiscardPending = true;
        return;
    }
    // The records set aside go as well, or a later pass that fails could bring them back.
    reader.m_former.reset();
    reader.invalidateSavedRecords();
    reader.m_areChangesChecked = false;
}

void DSDataSourceBase::succeed(DSDataSourceBase& former)
{
    // A former data source without records passes on its own predecessor, so no chain of empty
    // ones builds up. `this` is excluded, because a data source that held a use of itself would
    // keep its own count above 0.
    DSDataSourceBase* const kept = former.hasRecords() ? &former : former.m_predecessor.get();
    if (!hasRecords() && !isDrillDown() && kept != this)
        m_predecessor.set(kept);
}

void DSDataSourceBase::endReading()
{
    // The rest of the rows can't be fetched once the query is closed.
    if (getReader().isReadingRows())
        invalidateDataSource();
}

void DSDataSourceBase::finishReport()
{
    if (!getDatabaseOptionGroup().closeConnectionAfterFirstPass || m_manager.isSubreport())
        return;
    for (RDReportDocument* document : getReportDocument().getAllDocuments())
        DBDatabaseDefinition::of(document->getDefinition()).logon.logOffConnections();
}

void DSDataSourceBase::setStatusSink(DSStatusSink* sink) { m_sink = sink; }

// --- Cancelling. A drill-down view shares the flags of its reader.

bool DSDataSourceBase::isCancelled() const
{
    const DSDataSourceBase& reader = getReader();
    return reader.m_isCancelled.load(std::memory_order_relaxed)
        || (m_isInSubreport && m_mainManager.m_areSubreportsCancelled.load(std::memory_order_relaxed))
        || isSaveCancelled();
}

// A save may read several data sources, none of which is known to whoever cancels it.
bool DSDataSourceBase::isSaveCancelled() const
{
    const RDReportDocument& main = m_mainManager.m_document;
    return main.isJobCancelled.load(std::memory_order_relaxed) && main.isSavingData();
}

void DSDataSourceBase::setCancelled(bool isCancelled, Subreports subreports)
{
    static_cast<DSDataSourceBase&>(getReader()).m_isCancelled = isCancelled;
    std::vector<RDReportDocument*> documents {&getReportDocument()};
    if (subreports == Subreports::included && !isCancelled)
        m_manager.getMainManager().m_areSubreportsCancelled = false; // also for a subreport that runs by itself
    // On the main report, the shared flag and the databases of all documents are set. A cancel on
    // a subreport reaches only its own reader and document.
    if (subreports == Subreports::included && !m_isInSubreport) {
        m_manager.m_areSubreportsCancelled = isCancelled;
        documents = getReportDocument().getAllDocuments();
    }
    for (RDReportDocument* document : documents) {
        DBDatabaseDefinition& database = DBDatabaseDefinition::of(document->getDefinition());
        isCancelled ? database.requestCancel() : database.clearCancel();
    }
}

bool DSDataSourceBase::usesPartialData() const
{
    return static_cast<const DSDataSourceBase&>(getReader()).m_usesPartialData.load(std::memory_order_relaxed);
}

void DSDataSourceBase::setUsePartialData(bool uses)
{
    static_cast<DSDataSourceBase&>(getReader()).m_usesPartialData = uses;
}

bool DSDataSourceBase::checkForInterruption(Poll poll)
{
    using namespace std::chrono_literals;
    constexpr auto pumpInterval = 250ms;
    constexpr std::uint32_t callsPerClockReading = 16;

    // The clock is read on one call in 16, and the queue is pumped only if more than 250 ms have
    // passed since the last time. `Poll::now` skips both tests.
    if (poll == Poll::now || m_pollCount++ % callsPerClockReading == 0) {
        auto now = std::chrono::steady_clock::now();
        if (poll == Poll::now || now - m_lastPump > pumpInterval) {
            m_lastPump = now;
            while (!getReader().isStopped() && plat::pumpOne()) { }
        }
    }
    // The cancel flag is tested on every call, pumped or not. A halt isn't reported here, so
    // callers must look for it themselves.
    return isCancelled() && handleCancel();
}

// Returns whether the cancel stays in force.
bool DSDataSourceBase::handleCancel()
{
    // A cancel stands without a question if the saved records are already valid, or if it covers
    // all subreports or a save.
    if (hasRecords() || (m_isInSubreport && m_mainManager.m_areSubreportsCancelled) || isSaveCancelled())
        return true;
    if (needsTwoPasses()) {
        // The question is asked only once. After that, a cancel that gets this far stands without
        // asking.
        if (std::exchange(m_hasAskedAboutPartialData, true))
            return true;
        const plat::Answer answer = KTAlert(codes::partialDataTitle, codes::partialDataQuestion, plat::Icon::question,
            plat::Buttons::yesNo, plat::Answer::no);
        if (answer != plat::Answer::yes)
            return true;
    }
    // The cancel is turned into the use of partial data and then lifted, so that work can go on.
    // Runs in one pass come here without a question.
    setUsePartialData(true);
    setCancelled(false);
    return false;
}

// --- Subreports

void DSDataSourceBase::attachObject(DSDataSourceBase& source)
{
    attach(source, getReading());
    // packAttachments sets this count again. With 20 entries left it becomes 18, so 18 attachments
    // pass and the nineteenth packs, which spreads the cost of walking the map. With 8 or fewer
    // left, the next attachment tries again.
    if (m_attachmentsBeforePacking-- == 0)
        packAttachments();
}

void DSDataSourceBase::attach(DSDataSourceBase& source, std::uint32_t reading)
{
    // Attaching a source again only renews its number and reading. The dependency and the use are
    // taken once for each entry, and detach gives both back.
    const auto [entry, isNew] =
        m_attachments.insert_or_assign(source.m_serialNumber, Attachment {&source, ++m_lastAttachment, reading});
    if (!isNew)
        return;
    try {
        source.addDependent(*this);
    } catch (const std::bad_alloc&) { // Nobody would tell us of its end.
        m_attachments.erase(entry);
        throw;
    }
    source.addUse();
}

// The latest one is about to be read, and those before it may be needed again for the same section.
void DSDataSourceBase::packAttachments()
{
    constexpr std::size_t latestCount = 8;
    std::erase_if(m_attachments, [&](const auto& entry) {
        const Attachment& attachment = entry.second;
        // If the last number is 20, those up to 12 may be packed and 13 to 20 stay. An entry is
        // erased only if the manager reports success.
        return m_lastAttachment - attachment.number >= latestCount
            && attachment.source->m_manager.pack(*attachment.source, *this, attachment.reading);
    });
    // Some may not be ready for it. Otherwise one goes for each that comes, whose memory the next one takes over.
    m_attachmentsBeforePacking = m_attachments.size() <= latestCount ? 0 : latestCount + m_attachments.size() / 2;
}

void DSDataSourceBase::dropPackedAttachments(Release which, const RDReportDocument* only)
{
    if (m_lastAttachment == 0)
        return;
    for (std::size_t i = 0; i < getReportDocument().getNChildren(); ++i) { // without a list; the destructor calls this
        const RDReportDocument* subreport = RDReportDocument::of(getReportDocument().getNthChild(i));
        if (!subreport->getDataSources() || (only && only != subreport))
            continue;
        // A packed data source has no entry in the map any more, so it is found by the owner and
        // the reading noted in it.
        DataSourceManager::of(*subreport).dropPackedDataSources([&](const DSPackedDataSource& packed) {
            return packed.owner == this && (which == Release::all || packed.reading != getReading());
        });
    }
}

void DSDataSourceBase::detach(DSDataSourceBase& source)
{
    m_attachments.erase(source.m_serialNumber);
    source.removeDependent(*this);
    source.release();
}

void DSDataSourceBase::dependeeChanged(KTObject& sender, const KTChange& change)
{
    if (change.code == KTChange::goingAway)
        detach(static_cast<DSDataSourceBase&>(sender));
}

void DSDataSourceBase::releaseSubreportDataSources(Release which, const RDReportDocument* only)
{
    const DiagnosticLogger log(u"Releasing subreport data sources");
    // The numbers are collected first, because detach changes the map that is being walked.
    std::vector<std::uint32_t> released;
    for (const auto& [serialNumber, attachment] : m_attachments) {
        if ((!only || only == &attachment.source->getReportDocument())
            && (which == Release::all || attachment.reading != getReading()))
            released.push_back(serialNumber);
    }
    // The newest are removed first, because the manager removes those fastest.
    for (const std::uint32_t serialNumber : released | std::views::reverse) {
        // Releasing one data source may have ended another, whose entry is then already gone.
        if (auto entry = m_attachments.find(serialNumber); entry != m_attachments.end())
            detach(*entry->second.source);
    }
    dropPackedAttachments(which, only);
    for (DataSourceManager* manager : m_manager.getSubreportManagers())
        manager->removeUnusedDataSources();
}

// A file that is saved now mustn't hold what subreports have shown for records of an earlier selection.
void DSDataSourceBase::releaseOutdatedSubreports()
{
    // The reading is noted only when the data is valid, so after a change the release waits for
    // the first check that follows a finished reading.
    if (isDataValid() && std::exchange(m_releasedUpTo, getReading()) != getReading())
        releaseSubreportDataSources(Release::ofEarlierReadings);
}

std::uint32_t DSDataSourceBase::getReading() const
{
    // Views take the number of the outermost data source, so attachments to a view and to its
    // parent are judged by the same reading.
    const DSDataSourceBase* source = this;
    while (source->getParent())
        source = source->getParent();
    return source->getReader().getData().origin.reading;
}

// --- Triggered alerts

void DSDataSourceBase::addTriggeredAlert(RDReportAlert& alert, const KTString& message)
{
    auto found = std::ranges::find_if(m_triggeredAlerts, [&](auto& entry) { return entry.alert.get() == &alert; });
    if (found == m_triggeredAlerts.end())
        found = m_triggeredAlerts.insert(found, {.alert = &alert});
    ++found->count;
    // Equal messages in a row share one run. The messages A, A, B give runs of 2 and 1 and a count
    // of 3, while A, B, A gives three runs, which keeps the order.
    if (found->runs.empty() || found->runs.back().message != message)
        found->runs.push_back({.message = message});
    ++found->runs.back().count;
}

void DSDataSourceBase::clearTriggeredAlerts()
{
    for (const TriggeredAlert& entry : m_triggeredAlerts)
        entry.alert->alertMessage.clear();
    m_triggeredAlerts.clear();
    m_lastBeforeTotals = m_lastAttachment;
}

std::uint32_t DSDataSourceBase::getTriggerCount(const RDReportAlert& alert, Subreports subreports) const
{
    for (const TriggeredAlert& entry : m_triggeredAlerts) {
        // An alert with an entry here isn't looked for in subreports. getTriggerMessage keeps to
        // the same rule, so indexes below this count lead to a recorded message.
        if (entry.alert.get() == &alert)
            return entry.count;
    }
    std::uint32_t count = 0;
    if (subreports == Subreports::included) {
        for (const Attachment& attachment : getReachedSubreports())
            count += attachment.source->getTriggerCount(alert, subreports);
    }
    return count;
}

KTString DSDataSourceBase::getTriggerMessage(
    const RDReportAlert& alert, std::uint32_t index, Subreports subreports) const
{
    for (const TriggeredAlert& entry : m_triggeredAlerts) {
        if (entry.alert.get() != &alert)
            continue;
        for (const auto& [message, count] : entry.runs) {
            // Each run that ends before the index is taken off it. With two of A and one of B,
            // index 2 becomes 0 and gives B, while index 3 runs out and gives the alert's own
            // message.
            if (index < count)
                return message;
            index -= count;
        }
        return alert.alertMessage;
    }
    if (subreports == Subreports::included) {
        for (const Attachment& attachment : getReachedSubreports()) {
            const std::uint32_t count = attachment.source->getTriggerCount(alert, subreports);
            // The index is by now relative to this subreport, as the counts of those before it
            // have been taken off.
            if (index < count)
                return attachment.source->getTriggerMessage(alert, index, subreports);
            index -= count;
        }
    }
    return alert.alertMessage;
}
