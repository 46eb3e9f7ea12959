/*
 * Runs a report's jobs on the caller's thread: printing, reading records, counting pages and
 * serving a viewer. A public operation hands its work to runJob, which refuses a busy report,
 * drops outdated pages, makes the job cancellable and turns the result into the state the host
 * sees. Inside the work, the parameters are bound first, then the data source is obtained from
 * that binding, and runRoute sends both down an output route. A cancel can arrive on another
 * thread in the midst of this, so the cancel target and the job's thread change under
 * m_cancelLock. Reading or replacing the SQL statement goes without runJob and makes its own
 * Cancellable.
 */
#include "job/RDExportSettings.h"

#include "data/DBDatabaseDefinition.h"
#include "job/RunningJobs.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/files/KTSettings.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "ktlib/objects/KTChange.h"
#include "ktlib/pictures/Printer.h"
#include "messages/database.h"
#include "messages/host.h"
#include "messages/ktlib.h"
#include "messages/output.h"
#include "platform/com/Connections.h"
#include "platform/threads/JobLimit.h"
#include "platform/threads/TaskQueue.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSSourceQuery.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/format/PFInfo.h"
#include "print/parameters/DSReportParameters.h"
#include "print/route/PFPrinterRoute.h"
#include "print/route/PFViewerRoute.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/RDChangeInProgress.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/definition/RDViewerSelection.h"
#include "reportdef/containers/document/RDKeptRecords.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/parameters/RDPromptValues.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"

using Subreports = DSDataSourceBase::Subreports;

RDExportSettings& RDExportSettings::of(RDReportDocument& document)
{
    return document.attachments.get<RDExportSettings>(document);
}

// One sink serves the routes and data sources of this report in turn, so prepareBoundSource and
// runRoute clear it before they pass it on.
RDExportSettings::RDExportSettings(RDReportDocument& document)
    : m_document(document)
    , m_statusSink(new DSSyncStatusSink([] { plat::pumpOne(); }))
{
}

RDExportSettings::~RDExportSettings() = default;

KTCode RDExportSettings::setDialogParentWindow(plat::WindowNumber window)
{
    // Zero skips the check, as it stands for no parent. After a failure the former parent stays.
    if (window != 0 && !plat::userInterface().isWindow(window))
        return KTRStoreError(codes::invalidParentWindow);
    m_dialogParent = window;
    return success;
}

void RDExportSettings::dependeeChanged(KTObject& sender, const KTChange& change)
{
    // The binding and the cancel target are plain observers here, so both must be let go before
    // the object behind them is gone.
    if (change.code != KTChange::goingAway)
        return;
    if (m_binding.is(sender))
        m_binding.set(nullptr);
    if (&sender == m_cancelTarget) {
        // cancel() calls the target while it holds this lock. Another thread therefore either
        // finishes that call before the source goes away or finds null.
        const std::scoped_lock lock(m_cancelLock);
        m_cancelTarget = nullptr;
    }
}

// --- The state of a job

KTCode RDExportSettings::refuseWhileRunning() const
{
    // This object's own state isn't enough: a job started through another document of the same
    // report is marked on the main report by setState, and a change in progress must not be met by
    // a run.
    const bool isBusy = isRunning() || m_document.isRunning() || RDChangeInProgress::existsIn(m_document);
    return isBusy ? KTCode(static_cast<std::uint32_t>(plat::E_ACCESSDENIED)) : success;
}

bool RDExportSettings::isAnyRunning() { return !runningJobs::isEmpty(); }

// While a subreport's job runs, the whole report is busy: a host's handler must not delete or change what the job uses.
void RDExportSettings::setState(VXPrintingProgress state)
{
    RDReportDocument& main = m_document.getMainReport();
    m_state = state;
    // Outcomes are also set where no job has begun, as when choosePrinter ends in a cancel, so
    // endRun can come without a beginRun before it.
    if (state == vxPrintingInProgress)
        main.beginRun();
    else
        main.endRun();
}

static bool showsPrintTime(RDReportDocument& main)
{
    // One use anywhere in the report or its subreports is enough: a print date or print time
    // field, or a compiled formula in use that depends on the current date.
    return std::ranges::any_of(main.getAllDocuments(), [](const RDReportDocument* document) {
        const RDFieldManager& fields = document->getDefinition().getFieldManager();
        auto isShown = [&](RDSpecialVarFieldDefinition::Kind kind) {
            const RDFieldDefinition* field = fields.findSpecialVarField(kind);
            return field && field->isUsed();
        };
        return isShown(RDSpecialVarFieldDefinition::printDate) || isShown(RDSpecialVarFieldDefinition::printTime)
            || std::ranges::any_of(fields.getFields<RDFormulaFieldDefinition>(), [](RDFormulaFieldDefinition* formula) {
                   return formula->isUsed() && formula->isCompiled() && formula->has(FLDependency::currentDate);
               });
    });
}

void RDExportSettings::renewPages(JobKind kind)
{
    // The early return also leaves the record of listeners untouched, so that it still describes
    // the job that made the pages.
    if (kind == JobKind::laterRows)
        return;
    // The requests of a viewer go on with the pages of each other for a day, as long as the same handlers listen.
    const bool hasSameListeners = kind == JobKind::pageRequest && m_lastJobKind == kind
        && plat::ConnectionPoint::getChangeCount() == m_listenerChanges;
    // The comparison above needs the count of the previous job, so it is overwritten after that
    // and not before.
    m_listenerChanges = plat::ConnectionPoint::getChangeCount();
    // Both the former and the present answer matter: pages made under handlers that have since
    // gone are as doubtful as pages that new handlers would change.
    const bool hadListeners = std::exchange(m_hadListeners, m_document.hasListeners());
    KTDate today = noDate;
    KTTime now = noTime;
    GetToday(today, now);
    const bool isOtherTime = kind != JobKind::pageRequest || m_document.getPrintDate() != today;
    // Suppose a viewer asks for page 1 and then page 2 on the same day with the same handlers:
    // isOtherTime is false, hasSameListeners is true, and the pages stay. If midnight lies between
    // the requests, isOtherTime is true, and the pages go if the report shows its print time and
    // that time isn't fixed. Otherwise the stored time is merely reset. For a job of another kind,
    // isOtherTime is true even on the same day.
    const bool showsOtherTime = isOtherTime && !m_document.isPrintDateTimeFixed() && showsPrintTime(m_document);
    if (((hadListeners || m_hadListeners) && !hasSameListeners) || showsOtherTime)
        m_document.discardPFInfos(KTDoc::Children::included);
    else if (isOtherTime)
        m_document.resetPrintDateTime(); // Selections may ask for it.
}

static KTCode catchExceptions(const std::function<KTCode()>& work)
{
    // Work has to end in a code, since runJob derives the state from it and runRoute must get to
    // the line that clears m_route.
    try {
        return work();
    } catch (...) {
        return KTRStoreException();
    }
}

void RDExportSettings::setJobThread(std::uint32_t id)
{
    // Called with the thread's number when a job starts and with 0 when it ends. Both times the
    // wait limit and the cancel requests left in the databases are cleared, so a cancel of one job
    // doesn't reach into the next.
    const std::scoped_lock lock(m_cancelLock);
    m_jobThread = id;
    m_jobLimit.reset();
    auto clearCancel = [](RDReportDocument& document) {
        DBDatabaseDefinition::of(document.getDefinition()).clearCancel();
    };
    clearCancel(m_document);
    for (std::size_t i = 0; i < m_document.getNChildren(); ++i) // without a list, for which there may be no memory
        clearCancel(*RDReportDocument::of(m_document.getNthChild(i)));
}

RDExportSettings::Cancellable::Cancellable(RDExportSettings& job)
    : m_job(job.m_jobThread == 0 && !job.m_document.isRunning() ? &job : nullptr)
{
    if (!m_job)
        return;
    // The flags are cleared before the job is registered, so that a cancel that comes after that
    // isn't wiped out.
    m_job->m_isCancelled = m_job->m_document.getMainReport().isJobCancelled = false;
    runningJobs::add(m_job->m_document, *m_job);
    m_job->setJobThread(plat::currentThreadId());
    if (plat::HostCall::isLimited()) // by a cancel that came earlier in this call of the host
        KTDoIfPossible([this] { m_job->cancel(); }); // An exception would leave the job registered.
}

RDExportSettings::Cancellable::~Cancellable()
{
    if (!m_job)
        return;
    // Each step is guarded on its own, so that a failure to detach from the data source doesn't
    // keep the thread or the registration from being cleared.
    KTDoIfPossible([this] { m_job->setCancelTarget(nullptr); });
    KTDoIfPossible([this] { m_job->setJobThread(0); });
    runningJobs::remove(m_job->m_document);
    m_job->m_document.getMainReport().isJobCancelled = false; // A later cancel has no effect on this job.
}

KTCode RDExportSettings::runJob(JobKind kind, const std::function<KTCode()>& work)
{
    // The test comes before anything is touched, because the steps below change selections,
    // parameters and pages that a running job relies on.
    TRY(refuseWhileRunning());
    if (kind == JobKind::ofHost || kind == JobKind::laterRows)
        RDViewerSelection::of(m_document).restoreDesign();
    DataSourceManager& manager = DataSourceManager::of(m_document).getMainManager();
    // Among the answers dropped here are the samples that answerLinkedParameters has given for
    // showing a subreport's statement.
    for (const auto& reference : manager.getReferences().getAll())
        reference->getParameters().forgetDefaultAnswers();
    // The parameters that a run needs are those of the formulas in use.
    for (RDReportDocument* document : m_document.getAllDocuments())
        document->getDefinition().getFieldManager().checkUsedFormulas();
    // It compares the new kind with m_lastJobKind, so it must run before that is set below.
    renewPages(kind);
    m_isPromptPending = true;
    // Failure is assumed until the work has ended, so leaving early reports the job as failed.
    VXPrintingProgress outcome = vxPrintingFailed;
    auto& keptRecords = m_document.getMainReport().attachments.get<RDKeptRecords>();
    // It must be made before the state becomes vxPrintingInProgress, as it does nothing for a
    // report that already runs.
    const Cancellable cancellable(*this);
    // Declared after the Cancellable, so it runs first: the outcome is set while the job is still
    // registered. It reads the outcome by reference, at its final value. A failed run over saved
    // data marks the kept records to outlast it; after other outcomes they return to their
    // defaults.
    const KTAtEnd end([&] {
        keptRecords = {.outlastFailedRun = outcome == vxPrintingFailed && manager.hasSavedData()};
        setState(outcome);
    });
    m_lastJobKind = kind;
    setState(vxPrintingInProgress);
    const std::int64_t megapixels = GetAppDefaultInt(u"FormatOptions", u"MaxPictureMegapixels", 100'000);
    // The setting is in millions of pixels: the default of 100'000 gives a limit of
    // 100'000'000'000, which needs the 64-bit type. The callback lets the limit learn of a cancel.
    const plat::JobLimit pictures(megapixels * 1'000'000, [this] { return m_isCancelled.load(); });
    KTCode code = catchExceptions(work);
    // The second attempt starts the work from its beginning, so a lambda given to runJob must bear
    // being run twice and should assign its results, not add to them. The stored error of the
    // first attempt is dropped, as the host gets that of the second.
    if (code.failed() && !m_isCancelled && manager.hasDamagedData()) {
        const DiagnosticLogger log(u"Reading the database in place of damaged saved data");
        KTRIgnoreError();
        code = catchExceptions(work);
    }
    // Reaching the limit doesn't by itself make the work fail, so an apparent success is turned
    // into an error here.
    if (code.succeeded() && plat::JobLimit::isReached())
        code = KTRStoreError(codes::tooManyPixels);
    // A file must not get their picture of the first page.
    if (m_hadListeners && kind != JobKind::pageRequest && kind != JobKind::laterRows)
        m_document.discardPFInfos(KTDoc::Children::included);

    // A cancel makes queries and pages fail in many ways, none of which is an error for the host.
    const bool isCancelled = code == codes::userCancelled || (code.failed() && m_isCancelled);
    // Work that succeeds counts as completed even if a cancel came in its last moments. A
    // userCancelled code, as from a prompt, counts as a cancel even if cancel() was never called.
    outcome = isCancelled ? vxPrintingCancelled : code.failed() ? vxPrintingFailed : vxPrintingCompleted;
    if (isCancelled)
        discardEmptyData();
    return isCancelled ? success : code;
}

// A host that stops a run since there is nothing yet asks again later.
void RDExportSettings::discardEmptyData()
{
    DSDataSourceBase* source = m_binding ? m_binding->getDataSource() : nullptr;
    // Without this the empty result would still be valid, and the next run would reuse it and not
    // query again. Saved data without records is left alone, since it didn't come from the
    // database.
    if (source && source->isDataValid() && source->getNRecordsTotalled() == 0
        && source->getReader().getData().source == DSReadData::Source::database)
        source->invalidateDataSource();
}

KTCode RDExportSettings::runRoute(PFReportRoute& route, const std::function<KTCode()>& work)
{
    m_statusSink->clearStatusSink();
    route.setStatusSink(m_statusSink.get());
    route.showsProgress = displayProgressDialog;
    // While this is set, getRecordCounts follows the route and getSQLQueryString answers a handler
    // from the running job. Routes must not nest, as the inner one would leave null behind.
    m_route = &route;
    const KTCode code = catchExceptions(work);
    // The route belongs to the caller and soon goes away, so its counts are copied and the pointer
    // is cleared together.
    m_counts = std::exchange(m_route, nullptr)->getCounts();
    // Just a failure is translated. A caller to whom a cancelled success matters has to ask the
    // route itself, as prepareBoundSource does.
    return code.failed() && route.isCancelled() ? codes::userCancelled : code;
}

PFRecordCounts RDExportSettings::getRecordCounts() { return m_route ? m_route->getCounts() : m_counts; }

void RDExportSettings::cancel()
{
    const std::scoped_lock lock(m_cancelLock);
    // Set under the lock and before the target is looked at: if there is no target yet,
    // setCancelTarget later passes the flag on to the source it gets.
    m_isCancelled = m_document.getMainReport().isJobCancelled = true;
    // A server that has gone silent leaves the job waiting, and the request to cancel too.
    const plat::ServerWaitLimit ownLimit(plat::patienceAfterCancel);
    // A repeated cancel keeps the first limit, so it doesn't prolong the wait.
    if (m_jobThread != 0 && !m_jobLimit)
        m_jobLimit.emplace(m_jobThread, plat::patienceAfterCancel);
    if (m_cancelTarget)
        return m_cancelTarget->setCancelled(true, Subreports::included);
    // Without a job there is nothing to stop, and the flag set above is cleared by the next
    // Cancellable.
    if (m_jobThread == 0)
        return;
    // Before there is a data source, tables are verified and lists of values are read.
    for (RDReportDocument* document : m_document.getAllDocuments())
        DBDatabaseDefinition::of(document->getDefinition()).requestCancel();
}

void RDExportSettings::setCancelTarget(DSDataSourceBase* source)
{
    const std::scoped_lock lock(m_cancelLock);
    if (source)
        source->addDependent(*this);
    if (m_cancelTarget)
        m_cancelTarget->removeDependent(*this);
    m_cancelTarget = source;
    // False is passed on too, which takes back a cancel that the source may still carry from an
    // earlier job.
    if (source)
        source->setCancelled(m_isCancelled, Subreports::included);
}

// --- Parameters and data

KTCode RDExportSettings::bindReportParameters(Discard discard)
{
    DSDataSourceRefList& references = DataSourceManager::of(m_document).getReferences();
    DSDataSourceRef* found = references.findRef(m_document);
    auto bind = [&]() -> KTCode {
        // An existing reference is updated in place unless its data is to be discarded. Otherwise
        // a new one is made, which starts from the parameters of the old one if there is one.
        if (found && discard == Discard::no) {
            TRY(found->updateParameters(mayPrompt()));
            m_binding.set(found);
            return success;
        }
        // The new reference is made before anything is discarded. If the user cancels the prompt,
        // TRY leaves here, and the saved data and the old reference are still there.
        auto created = TRY(
            DSDataSourceRef::create(m_document, enableParameterPrompting, found ? &found->getParameters() : nullptr));
        if (discard == Discard::yes)
            discardSavedData();
        if (found)
            references.removeRef(*found);
        m_binding.set(&references.addOrReplace(std::move(created)));
        return success;
    };
    KTCode code = bind();
    // This makes mayPrompt() false, so later steps of the same job don't ask the user again.
    if (code == codes::userCancelled)
        m_isPromptPending = false;
    return code;
}

KTResult<RDExportSettings::Run> RDExportSettings::obtainDataSource(FirstPass firstPass, Discard discard)
{
    TRY(bindReportParameters(discard));
    return prepareBoundSource(firstPass);
}

KTResult<RDExportSettings::Run> RDExportSettings::prepareBoundSource(FirstPass firstPass)
{
    const DSDataSourceRefHold hold(*m_binding);
    Run run {&m_binding->getParameters(), TRY(m_binding->obtainDataSource())};
    RDReportDocument& document = m_binding->getReportDocument();
    TRY(DataSourceManager::of(document).checkForChanges(run.source, run.parameters, {.mayPrompt = mayPrompt()}));
    // Callers may therefore use run.source without a test for null.
    if (!run.source)
        return KTRStoreError(codes::notSupported);
    m_statusSink->clearStatusSink();
    run.source->setStatusSink(m_statusSink.get());
    // A mere look at the SQL statement doesn't set the running state, so a cancel then reaches the
    // databases by requestCancel and not the source.
    if (isRunning())
        setCancelTarget(run.source);

    // Valid records are used as they are. Otherwise the page infos are reset first, since they
    // describe the records that are about to be replaced.
    if (firstPass == FirstPass::read && !run.source->isDataValid()) {
        document.getPageInfos()->reset(RDPageInfos::Reset::all);
        PFReportRoute route(*run.source, *run.parameters);
        TRY(runRoute(route, [&] { return run.source->startBackgroundProcessing(); }));
        // The route may have been cancelled and still have returned success, in which case the
        // records are incomplete and must not be used.
        if (route.isCancelled())
            return codes::userCancelled;
    }
    return run;
}

void RDExportSettings::discardSavedData()
{
    // The binding is empty from here on and has to be set again before a source is obtained, as
    // bindReportParameters does at the end of its work.
    m_binding.set(nullptr);
    DataSourceManager& manager = DataSourceManager::of(m_document);
    manager.discardSavedData(Subreports::included);
    manager.getReferences().keepParametersAlone(m_document);
    m_document.getMainReport().attachments.get<RDKeptRecords>() = {};
}

KTCode RDExportSettings::readRecords(Discard discard)
{
    return runJob([&]() -> KTCode {
        DSDataSourceBase& source = *TRY(obtainDataSource(FirstPass::read, discard)).source;
        if (!source.isFirstPassFinished())
            return KTRStoreError(codes::firstPassNotFinished);
        // If the records were already valid, no route has run, and m_counts would still be those
        // of an earlier job.
        m_counts = {source.getNRecords(), source.getNRecordsTotalled(), 0};
        return success;
    });
}

// The main report gives linked parameters another value for each of its records. The subreport's own statement is shown
// with one of their type, which the next run forgets.
static KTCode answerLinkedParameters(RDReportDocument& subreport)
{
    const auto* links = subreport.getMainReport().getDefinition().getSubreportPromptingVarLinks(subreport);
    if (!links)
        return success;
    DSDataSourceRef& reference = *TRY(DataSourceManager::of(subreport).obtainReference(false));
    DSDataSourceParameters* own = reference.getParameters().findDataSourceParameters(&subreport);
    for (DSPromptingVarValue* value : own->collectPromptingValues({.isStrict = true})) {
        RDPromptingVarFieldDefinition* field = value->getPromptingVarField();
        // Parameters without a link keep the answers they have.
        if (!links->findItem(field->getParameterId()))
            continue;
        DSPromptingVarValue sample(field);
        // The number is converted to the parameter's own type. What counts for the statement is
        // that type, not the value.
        sample.addValue(TRY(variantToEngineValue(field->getValueType(), 0.0)));
        value->answerByDefault(sample);
    }
    return success;
}

KTResult<KTString> RDExportSettings::getSQLQueryString()
{
    // A handler of the job's events gets the query of that job, which has already checked for changes.
    if (DSDataSourceBase* source = m_route && m_binding ? m_binding->getDataSource() : nullptr)
        return getSQLQueryText(source->getReader());
    TRY(refuseWhileRunning());
    const Cancellable cancellable(of(m_document.getMainReport()));
    // This path doesn't go through runJob, so it takes back the viewer's selection itself.
    RDViewerSelection::of(m_document).restoreDesign();
    if (m_document.isSubreport())
        TRY(answerLinkedParameters(m_document));
    return getSQLQueryText(TRY(obtainDataSource(FirstPass::asNeeded)).source->getReader());
}

KTCode RDExportSettings::setSQLQueryString(const KTString& text)
{
    // It spans the reading, the edit and the check, so one cancel ends whichever is under way.
    const Cancellable cancellable(of(m_document.getMainReport()));
    const KTResult<KTString> current = getSQLQueryString();
    if (current.failed() && current.code() != codes::fromClauseEdited) // which is what the new text may mend
        return current.code();
    // An unchanged text returns before the saved data is discarded and the report is marked as
    // modified.
    if (text.isEmpty() || (current.succeeded() && text == *current))
        return success;
    DBDatabaseDefinition& database = DBDatabaseDefinition::of(m_document.getDefinition());
    // Copied before the from clause is cleared below, so that a failure brings back that clause as
    // well.
    DBSQLOverrides before = database.sqlOverrides;
    if (current.failed()) {
        KTRIgnoreError();
        database.sqlOverrides.from = {};
    }
    // A reference, because the edit can switch this option along with the overrides, and a failure
    // has to restore both.
    bool& isDistinct = m_document.getDefinition().options.enableSelectDistinctRecords;
    const bool wasDistinct = isDistinct;
    const KTCode code = catchExceptions([&]() -> KTCode {
        TRY(editSQL(TRY(obtainDataSource(FirstPass::asNeeded)).source->getReader(), text));
        // The source is obtained again, so that the check works with the statement as it is after
        // the edit.
        return checkSQL(TRY(obtainDataSource(FirstPass::asNeeded)).source->getReader());
    });
    if (code.failed()) {
        database.sqlOverrides = std::move(before);
        isDistinct = wasDistinct;
        return code;
    }
    // Done after the check has passed, so a rejected text costs no data. Subreports have
    // statements of their own and keep theirs.
    DataSourceManager::of(m_document).discardSavedData(Subreports::excluded);
    m_document.SetModifiedFlag();
    return success;
}

// --- Pages

bool RDExportSettings::choosePrinter(PFPrintOptions& options, Prompt prompt)
{
    RDReportDefinition& definition = m_document.getDefinition();
    // Output to a file gets by without a default printer.
    if (options.printFile.isEmpty())
        definition.page.useDefaultPrinterIfNone();
    if (prompt == Prompt::no || !plat::userInterface().isAttended())
        return true;
    std::shared_ptr<Printer> printer = definition.page.getPrinter();
    const PFPrintDialogResult result = showPrintDialog(m_dialogParent, options, printer);
    // Besides printing and cancelling, the dialog can close with a result that keeps the chosen
    // printer and options without printing.
    if (result != PFPrintDialogResult::cancelled && printer != definition.page.getPrinter())
        definition.page.setPrinter(std::move(printer));
    // No job has begun at this point, so runJob can't report the cancel to the host.
    if (result != PFPrintDialogResult::print)
        setState(vxPrintingCancelled);
    return result == PFPrintDialogResult::print;
}

KTCode RDExportSettings::print(Run run, const PFPrintOptions& options)
{
    const DSDataSourceRefHold hold(*m_binding);
    PFPrinterRoute route(*run.source, *run.parameters);
    return runRoute(route, [&] { return route.print(options, m_dialogParent); });
}

KTCode RDExportSettings::printOut(PFPrintOptions options, Prompt prompt)
{
    TRY(refuseWhileRunning());
    // Set up before the printer is chosen, so the printer is given back after a cancelled dialog
    // and a failed job too, and not before the job has ended.
    const KTAtEnd end([&] { KTDoIfPossible([&] { m_document.getDefinition().page.giveBackPrinter(); }); });
    // The dialog comes before the job, and a cancel in it is a success for the caller, who learns
    // of it from the state. The busy check above keeps the dialog from showing in vain; runJob
    // checks again, since things may have changed meanwhile.
    if (!choosePrinter(options, prompt))
        return success;
    return runJob([&]() -> KTCode { return print(TRY(obtainDataSource(FirstPass::asNeeded)), options); });
}

KTCode RDExportSettings::printForViewer(const PFPageViewContext& view)
{
    TRY(refuseWhileRunning());
    PFPrintOptions options;
    const KTAtEnd end([&] { KTDoIfPossible([&] { m_document.getDefinition().page.giveBackPrinter(); }); });
    if (!choosePrinter(options, Prompt::yes))
        return success;
    // The records come from the view, so a group or subreport that the viewer has opened is
    // printed by itself.
    return runJob(JobKind::outputOfView, [&]() -> KTCode { return print(TRY(obtainViewSource(view)), options); });
}

KTResult<std::uint32_t> RDExportSettings::getNumberOfPages()
{
    // Stays 0 if the job is cancelled before the pages are counted, as runJob returns success
    // then.
    std::uint32_t count = 0;
    TRY(runJob([&]() -> KTCode {
        const Run run = TRY(obtainDataSource(FirstPass::asNeeded));
        const DSDataSourceRefHold hold(*m_binding);
        PFFormattingRoute route(*run.source, *run.parameters);
        return runRoute(route, [&]() -> KTCode {
            TRY(route.countPagesIfNeeded());
            count = TRY(route.countPages());
            return success;
        });
    }));
    // Counting that was cut short may have succeeded with too low a number, which runJob takes as
    // completed. m_isCancelled keeps its value after the job, so the state can be corrected here.
    if (m_isCancelled)
        setState(vxPrintingCancelled);
    return count;
}

// --- The data of a view

KTResult<RDExportSettings::Run> RDExportSettings::obtainViewSource(const PFPageViewContext& view)
{
    DSDataSourceRefList& references = DataSourceManager::of(m_document).getReferences();
    // The list takes over the reference, the binding follows it, and its records are read at once.
    auto enter = [&](std::unique_ptr<DSDataSourceRef> reference) {
        m_binding.set(&references.addOrReplace(std::move(reference)));
        return prepareBoundSource(FirstPass::read);
    };

    Run run;
    if (view.isSubreportView()) {
        std::unique_ptr<DSDataSourceRef> subreport;
        // This comes back to obtainViewSource for the containing page, with a context that names
        // just a group path. The main report's data is thus bound first, and the subreport is
        // looked up at the given point of that page.
        TRY(runViewerRoute({.groupPath = view.containingGroupPath}, [&](PFViewerRoute& route) -> KTCode {
            const auto pageNumber = static_cast<std::uint32_t>(view.containingPageNumber);
            subreport = TRY(route.hitTestSubreport(pageNumber, {view.xOffset, view.yOffset}));
            return success;
        }));
        // A copy, taken before the reference is moved away, so that the shared values it yields
        // are still there for beginSubreportView.
        const DSDataSourceParameters own =
            *subreport->getParameters().findDataSourceParameters(&subreport->getReportDocument());
        run = TRY(enter(std::move(subreport)));
        TRY(beginSubreportView(run, own.getSharedVariableValues()));
    } else {
        run = TRY(obtainDataSource(FirstPass::read));
    }
    if (view.groupPath.empty())
        return run;
    const DSGroupPath path(view.groupPath);
    // Entering the group gives m_binding another reference, while the route below still needs the
    // data of the whole report to find where the group starts.
    const DSDataSourceRefHold hold(*m_binding);
    PFViewerRoute report(*run.source, *run.parameters);
    run = TRY(enter(TRY(m_binding->createForGroupPath(path))));
    TRY(beginGroupView(run, report, path));
    return run;
}

PFInfo& RDExportSettings::obtainPages(Run run)
{
    // Callers come here repeatedly for the same run and count on reaching the same pages, as
    // beginGroupView does when it asks whether their beginning is known.
    return PFInfoList::of(run.source->getReportDocument()).addPFInfo(*run.source, run.parameters);
}

// A view shows what the report's own page shows, so it begins with the variables and running totals of that place.
KTCode RDExportSettings::beginGroupView(Run view, PFViewerRoute& report, const DSGroupPath& path)
{
    // Finding the group's start means running the whole report's route, so it is skipped for pages
    // that have their beginning from an earlier request.
    if (obtainPages(view).knowsBeginning() || !report.getDataSource())
        return success;
    const DSDataSourceRefHold hold(*m_binding);
    PFPageStartInfoList::Start start;
    TRY(runRoute(report, [&]() -> KTCode {
        start = TRY(report.findStartOfGroup(path));
        return success;
    }));
    // If the group's start isn't found, the view begins without variables or totals from the
    // report.
    if (start)
        obtainPages(view).beginWith(start->variables, start->runningTotals);
    else
        obtainPages(view).beginWith(nullptr);
    return success;
}

// The subreport's own variables begin anew, as they do on the page.
KTCode RDExportSettings::beginSubreportView(Run view, const FLFormulaVariableValueSet* sharedValues)
{
    using Kind = FLFormulaVariableValueSet::Kind;
    if (!sharedValues) {
        obtainPages(view).beginWith(nullptr);
        return success;
    }
    // The view works on a copy, so its formulas don't alter the values recorded for the containing
    // page.
    const auto values = FLFormulaVariableValueSet::create(*sharedValues, Kind::shared);
    values->setOwner(nullptr); // which would look them up in the main report
    const RDFieldManager& fields = view.source->getReportDocument().getDefinition().getFieldManager();
    for (FLFormulaVariable* variable : fields.getSharedVariables())
        values->getWritableValue(*variable); // A later place may have assigned it.
    const KTRef<DSDataContext> context = DSDataContext::create(*view.source);
    // The first call, without values, comes before the one that brings in the shared values. The
    // set for printing is made from the context after both.
    TRY(context->prepareFormulaVariables());
    TRY(context->prepareFormulaVariables(values.get()));
    obtainPages(view).beginWith(TRY(context->createFormulaVariable(Kind::printing)));
    return success;
}

KTCode RDExportSettings::runViewerRoute(
    const PFPageViewContext& view, const std::function<KTCode(PFViewerRoute&)>& work)
{
    const Run run = TRY(obtainViewSource(view));
    // The hold must follow obtainViewSource, which sets the binding. The route lives until the
    // work returns, so the work must not keep a reference to it.
    const DSDataSourceRefHold hold(*m_binding);
    PFViewerRoute route(*run.source, *run.parameters);
    return runRoute(route, [&] { return work(route); });
}
