/*
 * Builds, empties and closes a report document, reports its changes, brackets its runs and holds
 * the state that applies to the report as a whole. Print date, saved-data options and the member
 * id counter are written through getMainReport(), so a call on a subreport changes the main
 * report. A definition is created first, then formulas are initialised, then the definition is
 * filled. Teardown drops pages and data sources first, then children, then the definition.
 * Functions that may run without memory walk the children by index instead of asking for a list.
 */
#include "reportdef/containers/document/RDReportDocument.h"

#include "formulas/base/FLFormulaVariable.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTSummInfo.h"
#include "ktlib/files/KTPaths.h"
#include "ktlib/locale/KTLocale.h"
#include "ktlib/module/KTAlert.h"
#include "main/OptionGroups.h"
#include "messages/ktlib.h"
#include "reportdef/containers/RDChangeInProgress.h"
#include "reportdef/containers/RDDestroy.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDKeptRecords.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"
#include "reportdef/olap/RDOLAPCubeManager.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

#include <ranges>

// --- Life cycle

RDReportDocument::RDReportDocument() { setSaveDataWithReport(getDatabaseOptionGroup().saveDataWithReport); }

// A child leaves the saved-data options at their defaults, since the public getters read those of
// the main report.
RDReportDocument::RDReportDocument(RDReportDocument& parent, std::uint32_t childID)
    : KTDoc(parent, childID)
{
}

RDReportDocument::~RDReportDocument()
{
    // Raised before anything is destroyed, so that notify() and notifyReportChanged() return at
    // once while the parts go.
    m_isClosing = true;
    // The member is null before the proxy hears of the end, so nothing that it triggers can reach
    // it through this document again.
    if (RDDocumentProxy* proxy = std::exchange(m_proxy, nullptr))
        proxy->documentDestroyed();
    destroyContents();
}

std::unique_ptr<KTDoc> RDReportDocument::makeChild(std::uint32_t id)
{
    return std::make_unique<RDReportDocument>(*this, id);
}

void RDReportDocument::createDefinition()
{
    // The formula interface takes a reference to the definition, so the definition has to exist
    // first.
    m_definition = std::make_unique<RDReportDefinition>(*this);
    m_formulaInterface = std::make_unique<RDReportFormulaInterface>(*m_definition);
    const RDUpperLayers& layers = getUpperLayers();
    // Either hook may be unset. The pointer then stays null, which is why the code below tests
    // m_dataSources and m_pageInfos before each use.
    if (layers.createDataSources)
        m_dataSources = layers.createDataSources(*this);
    if (layers.createPageInfos)
        m_pageInfos = layers.createPageInfos(*this);
}

KTCode RDReportDocument::initializeFormulas(KTRecordArchive* storedVariables)
{
    // Without the hook, formulas are set up as not thread-safe.
    const bool isThreadSafe = getUpperLayers().isThreadSafe && getUpperLayers().isThreadSafe();
    return storedVariables ? m_formulaInterface->load(*storedVariables, isThreadSafe)
                           : m_formulaInterface->initialize(isThreadSafe);
}

KTCode RDReportDocument::initNew() { return initNew(nullptr); }

KTCode RDReportDocument::initNew(std::unique_ptr<RDDatabase> database)
{
    // The base version is named explicitly for a main report, because this class's onNewDocument()
    // calls initNew() and would recurse.
    if (isSubreport())
        DeleteContents();
    else
        KTDoc::onNewDocument();
    createDefinition();
    TRY(initializeFormulas(nullptr));
    TRY(m_definition->initNew(std::move(database)));
    // A subreport's database also gets the path of the main report.
    if (RDDatabase* own = m_definition->getDatabase())
        own->setReportFolder(getMainReport().getPathName());
    // Whatever the steps above have marked as changed doesn't count: a new report starts
    // unmodified.
    SetModifiedFlag(false);
    return success;
}

// Pages refer to data sources, and those of subreports refer to the main report's. The destructor calls this, so it
// makes no list of the documents, for which there may be no memory.
void RDReportDocument::releaseRunData()
{
    // Index 0 is this document and index n its child n - 1, so two subreports give the indices 0,
    // 1 and 2.
    auto getDocument = [this](std::size_t index) { return index == 0 ? this : of(getNthChild(index - 1)); };
    // The pages of all documents go in a first pass of their own, because a subreport's pages may
    // still refer to the main report's data sources, which the second pass destroys.
    for (std::size_t i = 0; i <= getNChildren(); ++i) {
        RDReportDocument* document = getDocument(i);
        if (document->m_pageInfos)
            document->m_pageInfos->discard();
        document->m_formulaVariableValues = nullptr;
    }
    RDDataSources* mainSources = getMainReport().getDataSources();
    // Backwards, so that this document comes last: with two subreports the body sees 2, 1 and 0.
    // The main report's sources are thus still there when each subreport is forgotten. The
    // comparison comes before the decrement, so the unsigned index doesn't wrap inside the body.
    for (std::size_t i = getNChildren() + 1; i-- > 0;) {
        RDReportDocument* document = getDocument(i);
        if (document->isSubreport() && document->m_dataSources && mainSources)
            mainSources->forgetSubreport(*document);
        destroyInPlace(document->m_dataSources);
        destroyInPlace(document->m_pageInfos);
    }
}

void RDReportDocument::destroyContents()
{
    // Changes made by the teardown must not be reported. The old value is put back at the end,
    // because after DeleteContents() the document can be filled again, while in the destructor the
    // flag was already set and stays so.
    const bool wasClosing = std::exchange(m_isClosing, true);
    // This has to come before the children leave the list, since it finds their pages and data
    // sources through that list.
    releaseRunData();
    // A child leaves the list before it is destroyed, because its parts look at their siblings.
    while (KTDoc* child = getNthChild(0))
        delistChild(*child);
    // Named explicitly, as the override in this class would call destroyContents() again.
    KTDoc::DeleteContents();
    // The definition goes before the formula interface that was made for it. The order of the
    // member declarations gives the same sequence.
    destroyInPlace(m_definition);
    m_formulaInterface.reset();
    attachments.clear();
    m_isClosing = wasClosing;
}

// Returns the stored state to its defaults, so that a second load doesn't inherit from the first:
// the version is 11.0 again and member ids restart at 16384. The proxy, the subreport name and the
// saved-data options are left as they are.
void RDReportDocument::DeleteContents()
{
    destroyContents();
    m_version = {};
    m_printDate = noDate;
    m_printTime = noTime;
    m_isPrintDateTimeFixed = false;
    m_nextMemberID = firstMemberID;
    m_passThroughStreams.clear();
    m_dataItems.clear();
    m_saveHistory = {};
    subreportSource = RDSubreportSourceRef();
}

void RDReportDocument::OnCloseDocument()
{
    m_isClosing = true;
    KTDoc::OnCloseDocument();
}

// --- The tree of documents

RDReportDocument& RDReportDocument::getMainReport() const
{
    // The cast lets a const document hand out a writable main report, on which const getters such
    // as getShared() rely.
    return of(const_cast<RDReportDocument*>(this)->getMainDocument());
}

std::vector<RDReportDocument*> RDReportDocument::getSubreports() const
{
    std::vector<RDReportDocument*> subreports;
    for (std::size_t i = 0; i < getNChildren(); ++i)
        subreports.push_back(of(getNthChild(i)));
    return subreports;
}

std::vector<RDReportDocument*> RDReportDocument::getAllDocuments()
{
    std::vector<RDReportDocument*> documents = getSubreports();
    documents.insert(documents.begin(), this);
    return documents;
}

// --- Changes

void RDReportDocument::notify(RDChange::Code code, const RDChange& change)
{
    RDReportDocument& main = getMainReport();
    // The switch is read from the main report, so turning notifications off there silences the
    // subreports too.
    if (isClosing() || main.notificationsOff)
        return;
    const RDChangeInProgress inProgress(main); // The sender and the change refer to parts of the report.
    if (main.m_proxy)
        main.m_proxy->documentChanged(*this, code, change);
    // The main report's host hears of every change first, then the subreport's own. The test for a
    // subreport keeps a main report from telling its host twice.
    if (isSubreport() && m_proxy)
        m_proxy->documentChanged(*this, code, change);
}

void RDReportDocument::SetModifiedFlag(bool modified, Children children)
{
    // Called in the middle of changes, so it requests no memory.
    if (modified && !isClosing() && !m_isRunning && !isSavingData()) {
        // Pages are given up only for a change of the design, not for one made by a run, by a save
        // that generates data or while closing.
        auto discardPages = [](const RDReportDocument& document) {
            if (document.m_pageInfos)
                document.m_pageInfos->designChanged();
        };
        // Starts at the main report even when a subreport has changed, so the pages of its
        // siblings are reached as well.
        const RDReportDocument& main = getMainReport();
        discardPages(main);
        for (std::size_t i = 0; i < main.getNChildren(); ++i)
            discardPages(of(*main.getNthChild(i)));
    }
    // In the middle of a structural change neither the flag nor the data sources are touched, but
    // the pages have already been told above.
    if (m_definition && m_definition->isChangingStructure())
        return;
    KTDoc::SetModifiedFlag(modified, children);
    if (modified)
        notifyReportChanged();
}

void RDReportDocument::notifyReportChanged()
{
    if (m_dataSources && !isClosing())
        m_dataSources->notifyReportChanged();
}

void RDReportDocument::discardSavedData()
{
    if (m_definition)
        m_definition->getCubeManager().refresh();
    if (m_dataSources)
        m_dataSources->discardSavedData();
    if (!isSubreport() && !isRunning()) // A save that reads them anew goes on, whatever it finds in the database.
        attachments.get<RDKeptRecords>() = {};
}

bool RDReportDocument::recordError(KTCode code, bool& handled)
{
    m_lastError = code;
    handled = false;
    // The whole chain is searched, so a cancellation wrapped in later errors stays silent too. For
    // other errors KTDoc has the first chance, and the chain is shown only if it declines.
    if (!GetKTErrorChain(code).contains(codes::userCancelled) && !KTDoc::recordError(code, handled))
        DisplayErrorChain(0);
    return true;
}

// --- Runs

// These two need no memory, so that a run also ends when there is none.
void RDReportDocument::beginRun()
{
    // Set before the sections are told, so that a change they make already counts as part of the
    // run and leaves the pages alone.
    m_isRunning = true;
    for (RDSection* section : m_definition->getSections())
        section->beginRun();
    for (std::size_t i = 0; i < getNChildren(); ++i)
        of(getNthChild(i))->beginRun();
}

void RDReportDocument::endRun()
{
    // The children are ended before this document's own flag is tested, so their runs end even if
    // this one isn't running. Calling it without a run does nothing to the sections.
    for (std::size_t i = 0; i < getNChildren(); ++i)
        of(getNthChild(i))->endRun();
    if (!m_isRunning)
        return;
    for (RDSection* section : m_definition->getSections())
        section->endRun();
    // Cleared last, so that changes made by the sections while they end the run aren't taken for
    // changes of the design.
    m_isRunning = false;
}

bool RDReportDocument::hasFormatListeners()
{
    return std::ranges::any_of(getAllDocuments(), [](const RDReportDocument* document) {
        return std::ranges::any_of(document->getDefinition().getSections(), &RDSection::hasFormatListeners);
    });
}

bool RDReportDocument::hasListeners()
{
    // This is the document's own proxy. For a subreport, the main report's host isn't asked here.
    const RDDocumentProxy* host = getProxy();
    return (host && host->hasEventListeners()) || hasFormatListeners();
}

void RDReportDocument::discardPFInfos(Children children)
{
    // Without a list, for which there may be no memory; the pages would stay as they were before a change.
    for (std::size_t i = 0; children == Children::included && i < getNChildren(); ++i)
        of(getNthChild(i))->discardPFInfos(children);
    if (m_pageInfos)
        m_pageInfos->discard();
    // In a subreport this does nothing, so the date goes only when the main report itself is
    // reached.
    resetPrintDateTime();
}

FLFormulaVariableValueSet* RDReportDocument::getFormulaVariableValueSet() const
{
    return m_formulaVariableValues.get();
}

void RDReportDocument::setFormulaVariableValueSet(KTRef<FLFormulaVariableValueSet> values)
{
    m_formulaVariableValues = std::move(values);
}

// --- Print date and time

// The end of a subreport's pages must not change the date of a main report that is still being printed.
void RDReportDocument::resetPrintDateTime()
{
    if (isSubreport() || m_isPrintDateTimeFixed)
        return;
    m_printDate = noDate;
    m_printTime = noTime;
}

void RDReportDocument::setPrintDate(KTDate date, Fixed fixed)
{
    RDReportDocument& main = getMainReport();
    main.m_printDate = date;
    // Assigned, not combined as in setPrintTime(): a date set with Fixed::no lifts an earlier fix.
    main.m_isPrintDateTimeFixed = fixed == Fixed::yes;
    main.m_timeZoneText = GetMachineTimeZoneString();
}

// A fixed date stays fixed when a run fills in the time.
void RDReportDocument::setPrintTime(KTTime time, Fixed fixed)
{
    RDReportDocument& main = getMainReport();
    main.m_printTime = time;
    main.m_isPrintDateTimeFixed |= fixed == Fixed::yes;
    main.m_timeZoneText = GetMachineTimeZoneString();
}

// The text is looked up once and then kept, so a later change of the locale has no effect on this
// document.
const KTString& RDReportDocument::getDataLocaleText()
{
    if (m_dataLocaleText.isEmpty())
        m_dataLocaleText = GetLocaleString(GetLocaleID());
    return m_dataLocaleText;
}

// --- Saved data

void RDReportDocument::setSaveDataWithReport(bool isOn)
{
    RDReportDocument& main = getMainReport();
    main.m_savesData = isOn;
    // Turning data off also turns summaries off, and that choice isn't remembered. When data is
    // turned on again, summaries follow the option group alone.
    main.m_savesSummaries = isOn && (main.m_savesSummaries || getDatabaseOptionGroup().saveSummariesWithReport);
    // The next save has to complete the data again, even if an earlier one was told not to.
    if (isOn)
        main.savedDataChecked = false;
}

void RDReportDocument::setSaveSummariesWithReport(bool isOn)
{
    getMainReport().m_savesSummaries = isOn && getSaveDataWithReport();
}

bool RDReportDocument::hasSavedData(Children children) const
{
    if (!m_dataSources || !m_dataSources->hasSavedData())
        return false;
    // Without subreports all_of is true, so the document's own data decides. The inner call uses
    // the default and looks at no further children.
    return children == Children::excluded
        || std::ranges::all_of(
            getSubreports(), [](const RDReportDocument* subreport) { return subreport->hasSavedData(); });
}

void RDReportDocument::dropPictures()
{
    for (RDBlobFieldObject* object : m_definition->getObjects<RDBlobFieldObject>())
        object->setBlobData(nullptr);
    if (getSummInfo())
        getSummInfo()->setThumbnail({});
}

void RDReportDocument::setSavePreviewPicture(bool isOn)
{
    // exchange returns the old value, so setting the same value again neither clears nor redraws
    // the picture.
    if (std::exchange(savePreviewPicture, isOn) == isOn)
        return;
    if (!isOn && getSummInfo())
        getSummInfo()->setThumbnail({});
    else if (isOn && m_pageInfos)
        m_pageInfos->makePreviewPicture();
}

// --- Names

std::int32_t RDReportDocument::assignMemberID(RDNamedObjectWithProxy& object)
{
    // The counter is the main report's, so ids are unique across all its documents. The first
    // object gets 16384, the next 16385, and an object that has an id keeps it.
    if (object.getId() == RDNamedObjectWithProxy::noId)
        object.setId(getMainReport().m_nextMemberID++);
    return object.getId();
}

void RDReportDocument::prepareXmlTagsForExport()
{
    for (RDReportDocument* document : getAllDocuments()) {
        document->m_definition->xmlTagNames.clearGenerated();
        document->m_definition->xmlTagNames.resolveAttributes();
        document->m_definition->xmlTagNames.complete();
    }
}

void RDReportDocument::SetTitle(const KTString& title)
{
    const KTString own = getSummInfo() ? getSummInfo()->GetTitle() : KTString();
    KTDoc::SetTitle(own.isEmpty() ? title : own);
}

void RDReportDocument::SetPathName(const KTString& path, bool addToRecent)
{
    KTDoc::SetPathName(keepPath(path, path, {}), addToRecent); // The working folder may change.
    tellReportFolder(path);
}

void RDReportDocument::tellReportFolder(const KTString& path)
{
    for (RDReportDocument* document : getAllDocuments()) {
        // The definition may be missing, because open() sets the path before it has loaded
        // anything.
        if (RDDatabase* database = document->m_definition ? document->m_definition->getDatabase() : nullptr)
            database->setReportFolder(path);
    }
}

// --- The storage

void RDReportDocument::handsOffStorage()
{
    // The data sources let go before KTDoc does, and handsOnStorage() reverses this, so they take
    // hold only once the document has its storage back.
    if (m_dataSources)
        m_dataSources->handsOffStorage();
    KTDoc::handsOffStorage();
}

void RDReportDocument::handsOnStorage()
{
    KTDoc::handsOnStorage();
    if (m_dataSources)
        m_dataSources->handsOnStorage();
}
