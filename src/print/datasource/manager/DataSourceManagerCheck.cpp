#include "print/datasource/manager/DataSourceManager.h"

#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "main/OptionGroups.h"
#include "messages/datasource.h"
#include "messages/ktlib.h"
#include "messages/pages.h"
#include "print/datasource/manager/DSVerifyDatabase.h"
#include "print/olap/DSOlapGridManager.h"
#include "print/parameters/DSReportParameters.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"
#include "reportdef/reportobj/RDObjectPlace.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

namespace {

// Follows a data source through steps that may destroy it, and then finds the one that takes its place.
class DSDataSourceWatch final : public KTObject {
public:
    explicit DSDataSourceWatch(DSDataSourceBase& source)
        : m_manager(source.getDataSourceManager())
        , m_parameters(source.shareParameters())
        , m_source(&source)
    {
        source.addDependent(*this);
    }

    DSDataSourceBase* get() const { return m_source; } // null after it was destroyed

    KTResult<DSDataSourceBase*> reobtainDataSource()
    {
        if (m_source)
            return m_source;
        m_source = TRY(m_manager.findOrCreateDataSource(*m_parameters));
        m_source->addDependent(*this);
        for (const auto& reference : m_manager.getReferences().getAll())
            reference->getDataSource(); // binds those that had the former one
        return m_source;
    }

    void dependeeChanged(KTObject&, const KTChange& change) override
    {
        if (change.code == KTChange::goingAway)
            m_source = nullptr;
    }

private:
    DataSourceManager& m_manager;
    std::shared_ptr<const DSDataSourceParameters> m_parameters;
    DSDataSourceBase* m_source;
};

// A cancelled prompt doesn't end the run.
KTCode unlessCancelled(KTCode code)
{
    if (code != codes::userCancelled)
        return code;
    KTRIgnoreError();
    return success;
}

} // namespace

// --- Preparing

// Where a formula is used that a host can't find by its name.
static KTString placeOf(const RDReportDefinition& report, const RDFormulaFieldDefinitionBase& formula)
{
    if (auto* object = dynamic_cast<RDReportObject*>(formula.getOwnerObject()))
        return describePlace(*object);
    for (const FLAlert* alert : report.alerts.get()) {
        if (alert->getConditionFormula() == &formula || alert->getMessageFormula() == &formula)
            return KTString::fromMessage(codes::alertPlace, {alert->getName()});
    }
    for (const auto* total : report.getFieldManager().getFields<RDRunningTotalFieldDefinition>()) {
        if (total->getEvaluateCondition()->getFormula() == &formula
            || total->getResetCondition()->getFormula() == &formula)
            return KTString::fromMessage(codes::runningTotalPlace, {total->getName()});
    }
    for (const RDSection* section : report.getSections()) {
        RDFieldVisit visit;
        visit.withFormattingFormulas = true;
        section->getDesignedOptions().visitConditionFormulas(visit);
        section->getAreaOptions().visitConditionFormulas(visit);
        if (std::ranges::find(visit.fields, &formula) != visit.fields.end())
            return KTString::fromMessage(codes::sectionPlace, {section->getShortName()});
        if (formula.getFormulaKind() != FLFormulaKind::formatting)
            continue;
        for (const std::unique_ptr<RDReportObject>& object : section->getObjects()) { // of a field in its text
            RDFieldVisit shown;
            shown.withFormattingFormulas = true;
            object->visitConditionFormulas(shown);
            if (std::ranges::find(shown.fields, &formula) != shown.fields.end())
                return describePlace(*object);
        }
    }
    return {};
}

// A formula with a fault counts as a text where it is used, so that its users fail by no fault of their own. Returns
// the fault behind that of the given formula.
static KTCode findFault(RDFormulaFieldDefinitionBase& formula)
{
    std::vector<RDFormulaFieldDefinitionBase*> faulty = {&formula};
    for (std::size_t i = 0; i < faulty.size(); ++i) {
        for (const RDFieldHold<>& field : faulty[i]->getFieldsOfText()) {
            auto* used = dynamic_cast<RDFormulaFieldDefinition*>(field.get());
            if (used && std::ranges::find(faulty, used) == faulty.end() && used->check().failed())
                faulty.push_back(used);
        }
    }
    return faulty.back()->check();
}

static std::vector<std::pair<const RDFieldDefinition*, std::uint32_t>> getGroupConditions(
    const RDReportDefinition& report)
{
    std::vector<std::pair<const RDFieldDefinition*, std::uint32_t>> conditions;
    for (std::size_t i = 0; const RDGroupOptions* group = report.getGroupOptions(i); ++i)
        conditions.emplace_back(group->getConditionField(), group->getCondition());
    return conditions;
}

KTCode DataSourceManager::finishLoading(bool)
{
    m_checkedGroups = getGroupConditions(m_document.getDefinition()); // for which all formulas were just compiled
    return success;
}

KTCode DataSourceManager::checkFormulas()
{
    RDReportDefinition& report = m_document.getDefinition();
    auto groups = getGroupConditions(report);
    const bool areGroupsChanged = groups != m_checkedGroups;

    // The current date, the levels of groups and comparisons of constant texts are folded into the code. Of several
    // groups by the same field, a formula means the outermost.
    KTCode code;
    KTString place;
    auto check = [&](RDFieldDefinition& field) {
        auto& formula = static_cast<RDFormulaFieldDefinitionBase&>(field);
        if (!formula.isCompiled() || formula.isCompiledForOtherRun() || formula.has(FLDependency::groupLevels)
            || (areGroupsChanged && std::ranges::any_of(formula.getReferencedFields(), isGroupValue)))
            code = formula.check();
        if (code.succeeded())
            return true;
        place = placeOf(report, formula);
        code = findFault(formula);
        return false;
    };
    RDFieldManager& fields = report.getFieldManager();
    const bool isDone = fields.forEachField(RDFieldKind::customFunction, RDFieldManager::Which::used, std::ref(check))
        && check(report.getRecordSelectionFormula()) && check(report.getGroupSelectionFormula())
        && check(report.getExtraSelectionFormula())
        && fields.forEachField(RDFieldKind::formula, RDFieldManager::Which::used, std::ref(check));
    if (!isDone)
        return KTRStoreErrorAt(place, codes::changeCheckFailed, code);
    m_checkedGroups = std::move(groups);
    return success;
}

KTCode DataSourceManager::checkSQLExpressions()
{
    for (auto* expression : m_document.getDefinition().getFieldManager().getFields<RDSQLExpressionFieldDefinition>()) {
        if (!expression->isUsed() || expression->isValidated())
            continue;
        if (const KTCode code = expression->check(); code.failed())
            return KTRStoreError(codes::changeCheckFailed, code);
    }
    return success;
}

KTCode DataSourceManager::prepareDataSources()
{
    KTDate today = noDate;
    KTTime now = noTime;
    if (m_document.getPrintDate() == noDate || m_document.getPrintTime() == noTime)
        GetToday(today, now);
    if (m_document.getPrintDate() == noDate)
        m_document.setPrintDate(today);
    if (m_document.getPrintTime() == noTime)
        m_document.setPrintTime(now);
    m_document.getShared().keepsParametersOpen = true; // data sources with different values share the formulas

    TRY(checkFormulas());
    if (!isUsingDummyValues())
        TRY(checkSQLExpressions());
    if (m_needsAnalysis) {
        analyzeGroupBy();
        m_needsAnalysis = false;
    }
    return success;
}

// Not every edit of a report notifies its data sources, so a check of the main report takes nothing for granted. That
// of a subreport, which comes once for each instance, relies on it.
KTCode DataSourceManager::prepareDocuments()
{
    if (isSubreport())
        return prepareDataSources();
    for (DataSourceManager* manager : getAllManagers()) {
        manager->markDataSetsStale();
        manager->m_olapGrids->checkOlapGrids(manager->m_document.getDefinition());
        if (const KTCode code = manager->prepareDataSources(); code.failed() && manager->isSubreport()) {
            const KTString& name = manager->m_document.getSubreportName();
            return KTRStoreErrorAt(
                KTString::fromMessage(codes::subreportPlace, {name}), codes::changeCheckFailed, code);
        } else {
            TRY(code);
        }
        TRY(manager->m_document.getDefinition().validateBeforeReading());
    }
    return success;
}

// --- Verifying

static bool asksForVerification(const RDReportDocument* document)
{
    const RDReportDefinition& report = document->getDefinition();
    const bool isAskedFor = report.options.verifyOnEveryPrint || report.options.verifyStoredProcedures
        || (getDatabaseOptionGroup().verifyWhenDBDriverUpgraded && report.settings.loadedFromOldVersion);
    return isAskedFor && !report.getFieldManager().getFields(RDFieldKind::database).empty();
}

// The main report verifies its subreports too, because their fields can't change once it is being formatted.
bool DataSourceManager::wantsVerification(const DSDataSourceBase& source) const
{
    if (isSubreport() || isUsingDummyValues() || source.isDrillDown() || m_isDatabaseVerified || source.hasRecords())
        return false;
    return std::ranges::any_of(m_document.getAllDocuments(), asksForVerification);
}

// --- The checks

// Other values may call for another data source.
KTCode DataSourceManager::updateParameters(
    DSDataSourceBase*& source, DSReportParameters& parameters, DSCheckOptions options)
{
    if (!options.forceParameterUpdate && parameters.isComplete({.isStrict = options.mayPrompt}))
        return success;
    TRY(unlessCancelled(parameters.update({.prompts = options.mayPrompt})));
    for (const auto& reference : getReferences().getAll()) {
        if (&reference->getParameters() == &parameters && reference->getBoundDataSource() == source) {
            source = nullptr;
            source = TRY(reference->obtainDataSource());
            break;
        }
    }
    return success;
}

KTCode DataSourceManager::checkForChanges(
    DSDataSourceBase*& source, DSReportParameters* parameters, const DSCheckOptions& options)
{
    if (!source)
        return success;
    const DiagnosticLogger log(u"Checking for data source changes");
    if (parameters)
        TRY(updateParameters(source, *parameters, options));

    DSDataSourceWatch watch(*source);
    auto check = [&]() -> KTCode {
        TRY(prepareDocuments());
        DSDataSourceBase* present = TRY(watch.reobtainDataSource());
        return present->m_dataSet->checkForChanges(present);
    };
    auto checkAll = [&]() -> KTCode {
        // Opening a report never logs on, so the check of an old report waits for its first run.
        TRY(checkOnOpen(m_document.getDefinition()));
        // Before the database is verified, a new data source is only asked for faults of formulas.
        bool isVerified = !wantsVerification(*TRY(watch.reobtainDataSource()));
        TRY(isVerified ? check() : prepareDocuments());
        isVerified = isVerified && !(watch.get() && wantsVerification(*watch.get()));
        if (!isVerified) {
            TRY(verifyDatabase(m_document.getDefinition(), {.parameters = parameters, .isPrinting = true}).code());
            m_isDatabaseVerified = !m_document.getDefinition().isCancelled(); // A cancelled check is repeated.
            TRY(check());
        }
        return watch.get() && TRY(overrideGroupBy(*watch.get())) ? check() : success;
    };
    const KTCode code = checkAll();
    source = watch.get();
    return code;
}

KTCode DataSourceManager::checkForSavedDataChanges()
{
    const DiagnosticLogger log(u"Checking for saved data changes");
    TRY(prepareDocuments());
    for (DataSourceManager* manager : getAllManagers()) {
        for (std::size_t i = 0; i < manager->m_dataSets.size(); ++i)
            TRY(manager->m_dataSets[i]->checkForChanges(nullptr));
    }
    return success;
}
