/*
 * Builds, configures and tears down the design of one report or subreport, and compiles its
 * formulas when a structure change ends. The constructor leaves it without fields or areas;
 * initNew and initConverted then create these through createParts. The structure counts as
 * changing from construction until endChangingReportStructure clears that flag, so setters called
 * before then store values silently. Later edits send a hint through the document and set its
 * modified flag, both of which stop once destruction begins. Questions about versions, printing
 * and cancellation are passed to the document, and some of them to the main report.
 */
#include "reportdef/containers/definition/RDReportDefinition.h"

#include "ktlib/base/KTError.h"
#include "ktlib/drawing/FontManager.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "ktlib/pictures/Printer.h"
#include "main/OptionGroups.h"
#include "prompting/PromptManager.h"
#include "reportdef/containers/RDDestroy.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDOwnFormula.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/olap/RDOLAPCubeManager.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"

// --- Life cycle

RDReportDefinition::RDReportDefinition(RDReportDocument& document)
    : complexScriptMode(getSavedDataOptionGroup().complexScriptSupport)
    , m_document(document)
    , m_cubeManager(std::make_unique<RDOLAPCubeManager>(*this))
{
    // A subreport gets no font manager of its own; getFontManager goes to the main report instead.
    if (document.isSubreport())
        return;
    page.initPrinter(Printer::GetNoPrinter());
    m_fontManager = std::make_unique<FontManager>();
}

// The users of fields are destroyed before the fields, and the fields before their database and their prompts.
RDReportDefinition::~RDReportDefinition()
{
    // From here on sendChangeHint and setModified do nothing, so the parts destroyed below can't
    // reach the host through them. The prompt manager's callback also ends in setModified.
    m_isDestroying = true;
    m_isChangingStructure = true;
    m_ownFormulas.clear();
    sorting.clear();
    alerts.clear();
    m_ruler.reset();
    // The list is emptied first, so code that runs while objects leave their sections finds no
    // sections in this report. The section objects still exist until m_areaPairs is cleared.
    for (RDSection* section : std::exchange(m_sections, {})) {
        section->removeGuidelines();
        // Each pass asks for the current last object, so no iterator or index has to survive the
        // removal.
        while (!section->getObjects().empty())
            section->removeObject(*section->getObjects().back());
    }
    m_areaPairs.clear();
    destroyInPlace(m_fieldManager);
    m_promptManager.reset();
    destroyInPlace(m_database);
}

KTCode RDReportDefinition::initNew(std::unique_ptr<RDDatabase> database, std::shared_ptr<Printer> printer)
{
    m_database = std::move(database);
    // The upper layers may offer no way to create a database; the report then goes on without one.
    // If creation fails, the code is returned here, before createParts has run, so such a
    // definition has no field manager and can only be discarded.
    if (auto createDatabase = getUpperLayers().createDatabase; !m_database && createDatabase)
        m_database = TRY(createDatabase(*this));
    if (!isSubreport()) {
        constexpr Twips quarterInch = 360; // not the printer's margins, so that the pages are the same on all machines
        page.initPrinter(printer ? std::move(printer) : Printer::GetDefaultPrinter());
        page.initMargins({quarterInch, quarterInch, quarterInch, quarterInch});
    }
    // This has to precede endChangingReportStructure: while the structure is changing, the option
    // setters send no hints and don't mark the new document modified.
    applyDefaultOptions();
    createParts(isSubreport() ? PagePair::no : PagePair::yes);
    m_fieldManager->createAllSpecialVarFields();
    return endChangingReportStructure(KeepPrinter::no);
}

void RDReportDefinition::initConverted(std::unique_ptr<RDDatabase> database, PagePair pagePair)
{
    m_database = std::move(database);
    if (m_database) {
        const KTString& path = m_document.getPathName();
        // A document without a path of its own, such as an embedded subreport, uses the main
        // report's path.
        m_database->setReportFolder(path.isEmpty() ? m_document.getMainReport().getPathName() : path);
    }
    settings.loadedFromOldVersion = true;
    createParts(pagePair);
}

void RDReportDefinition::createParts(PagePair pagePair)
{
    settings.hyperlinkFixupPending = false; // only the links of old files need it

    // The callback holds a plain pointer to this definition, which owns the manager and resets it
    // in the destructor.
    m_promptManager = std::make_unique<PromptManager>([this] { setModified(); });
    m_fieldManager = std::make_unique<RDFieldManager>(*this);
    // The own formulas are constructed with the field manager, so it must exist by now.
    completeOwnFormulas();

    // The insertion order is the report order: page, report, details. A subreport made by initNew
    // starts at the report pair.
    if (pagePair == PagePair::yes)
        m_areaPairs.insert(atEnd, std::make_unique<RDPageAreaPair>(*this));
    m_areaPairs.insert(atEnd, std::make_unique<RDReportAreaPair>(*this));
    m_areaPairs.insert(atEnd, std::make_unique<RDDetailArea>(*this));
    // m_sections is a flat list derived from the pairs, so it is rebuilt once they are all in
    // place.
    rebuildSectionList();
}

void RDReportDefinition::applyDefaultOptions()
{
    const DatabaseOptionGroup& defaults = getDatabaseOptionGroup();
    // This must come first. setPerformGroupingOnServer reads useIndexForSpeed and may clear
    // convertNullFieldToDefault; loading the defaults afterwards would undo that.
    options.setFromDefaults();
    setPerformGroupingOnServer(defaults.groupingOnServer);
    setSuppressIfNoRecords(defaults.suppressPrintingIfNoRecordsSelected);
    setShowAllHeadersOnDrillDown(defaults.showAllHeadersOnDrillDown);
    settings.alwaysSortLocally = defaults.alwaysSortLocally;
    settings.keepImageColourDepth = getSavedDataOptionGroup().keepImageColourDepth;
}

// --- Surroundings

RDReportDefinition* RDReportDefinition::of(const KTRecordArchive& archive)
{
    auto* document = archive.getDocumentAs<RDReportDocument>();
    return document ? &document->getDefinition() : nullptr;
}

bool RDReportDefinition::isSubreport() const { return m_document.isSubreport(); }

RDReportDefinition& RDReportDefinition::getMainReport() const { return m_document.getMainReport().getDefinition(); }

KTDoc* RDReportDefinition::getDocument() const { return &m_document; }

KTString RDReportDefinition::getSubreportName() const { return m_document.getSubreportName(); }

FLReportInterface& RDReportDefinition::getFormulaInterface() { return m_document.getFormulaInterface(); }

RDColumnSource* RDReportDefinition::getColumnSource() { return m_database.get(); }

RDObjectInstances* RDReportDefinition::getObjectInstances()
{
    RDDataSources* sources = m_document.getDataSources();
    return sources ? sources->getObjectInstances() : nullptr;
}

KTCode RDReportDefinition::updateReportParameters()
{
    RDDataSources* sources = m_document.getDataSources();
    return sources ? sources->updateReportParameters() : success;
}

RDPrintMoment RDReportDefinition::getPrintMoment() const
{
    // Thanks to these equalities, a date or time that isn't set turns into notSet by the cast
    // alone, without a test. If the constants ever differ, the build stops here.
    static_assert(static_cast<std::uint32_t>(noDate) == RDPrintMoment::notSet && noDate == noTime);
    return {
        static_cast<std::uint32_t>(m_document.getPrintDate()), static_cast<std::uint32_t>(m_document.getPrintTime())};
}

const RDBusinessCalendar* RDReportDefinition::getBusinessCalendar() const
{
    return m_document.getShared().businessCalendar.get();
}

bool RDReportDefinition::isClosing() const { return m_isDestroying || m_document.isClosing(); }

bool RDReportDefinition::keepsParametersOpen() const { return m_document.getShared().keepsParametersOpen; }

std::uint16_t RDReportDefinition::getFileVersion() const
{
    // The major number goes into the high byte and the minor into the low one: 8.5 gives 0x0805.
    // Each is capped at 255, since a larger minor number would spill into the major byte.
    const RDFileVersion version = m_document.getVersion();
    return static_cast<std::uint16_t>(
        std::min<int>(version.major, UINT8_MAX) << 8 | std::min<int>(version.minor, UINT8_MAX));
}

// The scale applies once, when the old file is loaded.
std::int32_t RDReportDefinition::getFontSizePercent() const
{
    // With the setting on and a percentage of 90, a file of version 7 gives 90 and one of version
    // 8 gives 100.
    return m_document.getVersion().major < 8 && settings.use70TextCompatibility ? settings.fontSizePercent : 100;
}

// The flag is kept on the main report's document, so a subreport sees the cancellation of the
// whole job.
bool RDReportDefinition::isCancelled() const { return m_document.getMainReport().isJobCancelled; }

bool RDReportDefinition::storesPictures() const { return m_document.storesPictures(); }

bool RDReportDefinition::isMemberName(const KTString& name, std::int32_t id) const
{
    RDDocumentProxy* proxy = m_document.getProxy();
    return proxy && proxy->isMemberName(name, id);
}

FontManager& RDReportDefinition::getFontManager()
{
    // The call on the main report ends there, because the constructor gives a main report its own
    // font manager.
    return m_fontManager ? *m_fontManager : getMainReport().getFontManager();
}

// --- Notifications

void RDReportDefinition::sendChangeHint(RDChange::Code code, const RDChange& change)
{
    if (!m_isDestroying)
        m_document.notify(code, change);
}

bool RDReportDefinition::setHintsOff(bool isOff)
{
    // The flag belongs to the main report's document, so a call on a subreport changes the same
    // one. Callers should put back the returned value, not simply pass false, or a nested call
    // would end the silence of an outer one.
    return std::exchange(m_document.getMainReport().notificationsOff, isOff);
}

void RDReportDefinition::setModified()
{
    if (!m_isDestroying)
        m_document.SetModifiedFlag();
}

void RDReportDefinition::reportError(KTCode code) { m_document.setLastError(code); }

void RDReportDefinition::announce(RDChange::Code code, const RDChange& change)
{
    sendChangeHint(code, change);
    setModified();
}

void RDReportDefinition::announceSetting(RDChange::Code code)
{
    if (!m_isChangingStructure)
        announce(code);
}

// --- Settings

void RDReportDefinition::setCaseInsensitiveCompare(bool ignoresCase)
{
    // The option is stored in the opposite sense, so the old value equals ignoresCase exactly when
    // something changes. If comparison was case-sensitive (true) and ignoresCase is true, false is
    // stored and the change is announced; with ignoresCase false, true is stored again and nothing
    // is sent.
    if (std::exchange(options.caseSensitiveSQLData, !ignoresCase) == ignoresCase)
        announceSetting(RDChange::stringComparison);
}

void RDReportDefinition::setPerformGroupingOnServer(bool isOn)
{
    // A request to switch on is quietly turned into off when indexes aren't used, so callers that
    // need the outcome must read the getter.
    isOn = isOn && options.useIndexForSpeed;
    // Grouping on the server excludes the conversion of nulls. It is cleared before the hint, so
    // receivers see both values in their final state, and switching grouping off later doesn't
    // restore it.
    if (isOn)
        options.convertNullFieldToDefault = false;
    if (std::exchange(m_performGroupingOnServer, isOn) != isOn)
        announceSetting(RDChange::groupingOnServer);
}

void RDReportDefinition::setSuppressIfNoRecords(bool isOn)
{
    if (std::exchange(m_suppressIfNoRecords, isOn) != isOn)
        announceSetting(RDChange::suppressIfNoRecords);
}

void RDReportDefinition::setShowAllHeadersOnDrillDown(bool isOn)
{
    if (std::exchange(m_showAllHeadersOnDrillDown, isOn) != isOn)
        announceSetting(RDChange::drillDownHeaders);
}

void RDReportDefinition::setMorePrintEngineErrorMessages(bool isOn)
{
    if (isSubreport())
        return;
    // The option is written directly, with neither a hint nor the modified flag.
    for (RDReportDocument* document : m_document.getAllDocuments())
        document->getDefinition().options.morePrintEngineErrorMessages = isOn;
}

// --- The report's own formulas

RDOwnFormula& RDReportDefinition::createOwnFormula(FLFormulaKind kind)
{
    // The list holds pointers, so the returned reference stays valid when the vector grows.
    return *m_ownFormulas.emplace_back(std::make_unique<RDOwnFormula>(*m_fieldManager, kind));
}

void RDReportDefinition::completeOwnFormulas()
{
    using enum FLFormulaKind;
    // Kinds that are already present, for example from a file, keep their formula and text; only
    // the gaps are filled.
    for (const FLFormulaKind kind : {recordSelection, groupSelection, reportCondition, recordSearch, groupSearch}) {
        if (!getOwnFormula(kind))
            createOwnFormula(kind);
    }
    // This covers the formulas that existed before as well as the new ones. A name that is already
    // set is kept, and the use is registered for each, so that compileAllFormulas doesn't pass
    // them over as unused.
    for (const auto& own : m_ownFormulas) {
        if (own->formula.getName().isEmpty())
            own->formula.setName(getSelectionFormulaName(own->formula.getFormulaKind()));
        own->use.set(&own->formula);
    }
}

RDFormulaFieldDefinition* RDReportDefinition::getOwnFormula(FLFormulaKind kind) const
{
    // Null is possible only until completeOwnFormulas has run. The reference getters in the header
    // dereference the result unchecked, so they must not be called earlier.
    for (const auto& own : m_ownFormulas) {
        if (own->formula.getFormulaKind() == kind)
            return &own->formula;
    }
    return nullptr;
}

void RDReportDefinition::changeFormulaText(
    RDFormulaFieldDefinitionBase& formula, const KTString& text, FLSyntax syntax, std::optional<std::int32_t> option)
{
    // The old text must be taken before setFormulaText replaces it, because receivers of the hint
    // get it from here.
    const RDChange change {.field = &formula, .oldText = formula.getText()};
    // Without an option the formula's current one is set again. It is set before the text.
    formula.setFormulaOption(option.value_or(formula.getFormulaOption()));
    formula.setFormulaText(text, syntax);
    const FLFormulaKind kind = formula.getFormulaKind();
    // In a subreport these two kinds also call notifyReportChanged, ahead of the ordinary hint; a
    // changed record selection sends just the hint.
    if (isSubreport() && (kind == FLFormulaKind::groupSelection || kind == FLFormulaKind::reportCondition))
        m_document.notifyReportChanged();
    announce(RDChange::formulaText, change);
}

void RDReportDefinition::changeSqlExpressionText(RDSQLExpressionFieldDefinition& expression, const KTString& text)
{
    // As in changeFormulaText, the old text is taken before the replacement.
    const RDChange change {.field = &expression, .oldText = expression.getText()};
    expression.setText(text);
    announce(RDChange::sqlExpressionText, change);
}

bool RDReportDefinition::usesTotalPageCount() const
{
    // The field counts only when something uses it; its mere existence isn't enough.
    const RDFieldDefinition* count = m_fieldManager->findSpecialVarField(RDSpecialVarFieldDefinition::totalPageCount);
    if (count && count->isUsed())
        return true;
    // The alerts of a subreport are known only after all pages are formatted.
    if (isSubreport())
        return std::ranges::any_of(alerts.get(), &FLAlert::isEnabled);
    // A main report's own alerts don't count, but an enabled alert in one of its subreports makes
    // this true. The recursion is one level deep, since a subreport returns above.
    return std::ranges::any_of(getSubreportDefinitions(), &RDReportDefinition::usesTotalPageCount);
}

bool RDReportDefinition::usesGeneratedLevelFormulas() const
{
    // Case is ignored in both searches. "Sales, Level 2" and "Sales, level 2 (long)" match, but
    // "Sales, level 2 (short)" doesn't: it ends with a parenthesis and lacks " (long)".
    return std::ranges::any_of(m_fieldManager->getFields(RDFieldKind::formula), [](const RDFieldDefinition* field) {
        const KTString& name = field->getName();
        return name.findIgnoringCase(u", level ") != KTString::notFound
            && (!name.view().ends_with(u')') || name.findIgnoringCase(u" (long)") != KTString::notFound);
    });
}

// --- The end of a structure change

KTCode RDReportDefinition::compileAllFormulas()
{
    KTCode lastError;
    auto compile = [&](RDFieldDefinition& field) {
        auto& formula = static_cast<RDFormulaFieldDefinitionBase&>(field);
        // An unused field of this name loses its text instead of being compiled. The report's own
        // selection formula is registered as used and so keeps its text.
        if (!formula.isUsed() && field.getName() == u"Record_Selection") {
            formula.setFormulaText({}, FLSyntax::vortane);
        } else if (formula.isUsed() && !formula.isCompiled()) {
            // A later failure replaces an earlier one: if the first and third formulas fail, the
            // third one's code is returned. Formulas that are already compiled are skipped, which
            // makes repeated calls cheap.
            if (const KTCode code = formula.check(); code.failed())
                lastError = code;
        }
        return true;
    };
    // Custom functions go first, so that formulas calling them find them already checked.
    m_fieldManager->forEachField(RDFieldKind::customFunction, RDFieldManager::Which::all, compile);
    // The two search formulas are left out here. The dereference relies on completeOwnFormulas
    // having run.
    for (const FLFormulaKind kind :
        {FLFormulaKind::recordSelection, FLFormulaKind::groupSelection, FLFormulaKind::reportCondition})
        compile(*getOwnFormula(kind));
    m_fieldManager->forEachField(RDFieldKind::formula, RDFieldManager::Which::all, compile);
    return lastError;
}

KTCode RDReportDefinition::checkAllSQLExpressions()
{
    KTCode lastError;
    m_fieldManager->forEachField(
        RDFieldKind::sqlExpression, RDFieldManager::Which::used, [&](RDFieldDefinition& field) {
            auto& expression = static_cast<RDSQLExpressionFieldDefinition&>(field);
            // Expressions validated earlier count as success and aren't checked again. As with
            // formulas, the last failure wins and the loop goes on.
            if (const KTCode code = expression.isValidated() ? success : expression.check(); code.failed())
                lastError = code;
            return true;
        });
    return lastError;
}

KTCode RDReportDefinition::endChangingReportStructure(KeepPrinter keepPrinter)
{
    m_isChangingStructure = false; // before anything that needs memory
    DiagnosticLogger logger;
    logger.InitDiagnosticLogger(u"End changing report structure");
    logger.addInformation(u"Compiling all formulas");

    // SQL expressions are checked only after all formulas compile, so a formula error hides any
    // errors in them until the next call.
    KTCode result = compileAllFormulas();
    if (result.succeeded())
        result = checkAllSQLExpressions();
    // The details of the error are kept aside, because the steps below may record errors of their
    // own.
    const KTErrorChain errors = GetKTErrorChain(result);
    for (RDReportObject* object : getObjects())
        object->recheckHyperlinkFormulas();

    // A failed update of the database fields goes to the document's last error and not into the
    // result. The caller can therefore get success although the update failed, and the printer is
    // replaced in either case.
    if (keepPrinter == KeepPrinter::no) {
        if (const KTCode code = m_database ? m_fieldManager->updateDatabaseFields(false) : success; code.failed())
            reportError(code);
        page.replaceMissingPrinter();
    }
    // Puts back the chain that belongs to the returned code.
    if (result.failed())
        SetKTErrorChain(errors);
    return result;
}
