/*
 * Works out which data source one printing of a subreport needs, and reads such data ahead for a
 * whole report. The values that the main report has at the context's current record go into a copy
 * of the run's parameters for the subreport's document, and with that copy the subreport's
 * DataSourceManager looks for a data source or creates one. The context must therefore stand on
 * the right record before the parameters are built. readDataForSubreports sorts the subreports by
 * what their parameters depend on: they are read at one position, during a walk over the records,
 * or by formatting the pages.
 */
#include "print/datasource/manager/DSSubreportData.h"

#include "main/OptionGroups.h"
#include "messages/datasource.h"
#include "messages/pages.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSPlacement.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSReportParameters.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

namespace {

// Returns the parameters of the run that the data source belongs to. A job holds its reference while it runs.
KTResult<DSReportParameters*> findReportParameters(DSDataSourceBase& main)
{
    DataSourceManager& manager = main.getDataSourceManager();
    DSDataSourceRef* found = nullptr;
    for (const auto& reference : manager.getReferences().getAll()) {
        // Several references may be bound to the same data source. The first one is kept unless a
        // later one is held, because a held reference belongs to a run that is going on.
        if (reference->getBoundDataSource() == &main && (!found || reference->isHeld()))
            found = reference.get();
    }
    // Nothing is bound to this data source, so the plain reference of the manager's document has
    // to serve. The argument false means that the user isn't prompted at this point.
    if (!found)
        found = TRY(manager.obtainReference(false));
    return &found->getParameters();
}

// A parameter that is linked to another one accepts what that one accepts.
void followSettings(RDPromptingVarFieldDefinition& parameter, const RDPromptingVarFieldDefinition& main)
{
    parameter.setAllowMultipleValues(main.allowsMultipleValues());
    parameter.setAllowDiscreteValues(main.allowsDiscreteValues());
    parameter.setAllowRangeValues(main.allowsRangeValues());
    if (main.isPlacedInGroup()) {
        parameter.setPlacedInGroup(true);
        parameter.setBooleanGroupNumber(main.getBooleanGroupNumber());
        parameter.setExclusiveGroup(main.isExclusiveGroup());
    }
    parameter.setRangeLimitEnabled(main.isRangeLimitEnabled());
    // The six limits are put into a tuple so that one comparison covers them together.
    auto limitsOf = [](const RDPromptingVarFieldDefinition& field) {
        auto [minimum, maximum, minimumDate, maximumDate, minimumTime, maximumTime] = field.getLimits();
        return std::tuple(minimum, maximum, minimumDate, maximumDate, minimumTime, maximumTime);
    };
    // The setters are called only if some limit differs. If the maximum is refused, the minimum
    // isn't tried, and the error is dropped: limits that can't be taken over don't stop the link
    // from passing its value.
    if (limitsOf(parameter) != limitsOf(main)
        && (parameter.setMaximumValue(main.getMaximumValue()).failed()
            || parameter.setMinimumValue(main.getMinimumValue()).failed()))
        KTRIgnoreError();
}

KTCode refuseLink(const RDFieldDefinition& linked)
{
    return KTRStoreError(codes::linkOfOtherKind, {}, linked.getFormulaForm());
}

// The settings are copied first, so that the parameter already accepts ranges or multiple values
// when those of the linked parameter arrive. If the main report has no entry for the linked
// parameter, nothing is passed and this counts as success; the value that came with the run's
// parameters then stays.
KTCode passParameter(DSDataSourceParameters& parameters, RDPromptingVarFieldDefinition& parameter,
    const RDPromptingVarFieldDefinition& linked, DSDataContext& main)
{
    followSettings(parameter, linked);
    auto* value = main.getDataSource()->getParameters().findPromptingVarValue(linked.getParameterId());
    const bool isPassed = !value || parameters.getOrAddPromptingVarValue(parameter).takeLinkedValues(*value);
    return isPassed ? success : refuseLink(linked);
}

// A Boolean that became a number may have got more values than two. Their records would be those of "true".
bool isNoBoolean(const RDPromptingVarFieldDefinition& parameter, const RDFieldDefinition& linked, const void* value)
{
    // The test concerns only a parameter that got its type from the link and is Boolean while the
    // linked field is numeric. A null passes.
    if (!value || !parameter.isTypedByLink || parameter.getValueType() != RDValueType::boolean
        || !isNumericType(linked.getValueType()))
        return false;
    // Just the results 0 and 100 are taken as Booleans. A result of 200 makes this function return
    // true, and passFieldValue then refuses the link.
    const double hundredths = valueToDouble(linked.getValueType(), value);
    return hundredths != 0 && hundredths != 100;
}

KTCode passFieldValue(DSDataSourceParameters& parameters, RDPromptingVarFieldDefinition& parameter,
    RDFieldDefinition& linked, DSDataContext& main)
{
    const void* value = TRY(main.getValueBytes(linked));
    const std::optional<RDValueBytes> converted = convertValue(linked.getValueType(), value, parameter.getValueType());
    if (!converted || isNoBoolean(parameter, linked, value))
        return refuseLink(linked);
    // The entry is added only after both checks, so a refused link leaves no new entry behind.
    parameters.getOrAddPromptingVarValue(parameter).setValue(*converted);
    return success;
}

// Handles the links in their order and stops at the first failure, with the values of earlier
// links already stored. The caller must therefore pass parameters that it can throw away, as
// buildSubreportParameters does with its copy.
KTCode fillSubreportParameters(DSDataSourceParameters& parameters, const RDSubreportObject& object, DSDataContext& main)
{
    // Without links, the subreport runs with the values that the run's own parameters hold for it.
    if (!object.getPromptingVarLinks())
        return success;
    for (const auto& link : object.getPromptingVarLinks()->getItems()) {
        // Both ends of the link are dereferenced below, so an incomplete link must end the loop
        // first.
        if (!link->isComplete())
            return KTRStoreError(codes::notSupported);
        RDFieldDefinition& linked = *link->getMainReportField();
        // A linked parameter can hold several values or ranges, which are handed over together.
        // Another field has one value, that of the current record.
        if (const auto* linkedParameter = castTo<RDPromptingVarFieldDefinition>(&linked))
            TRY(passParameter(parameters, *link->getParameterField(), *linkedParameter, main));
        else
            TRY(passFieldValue(parameters, *link->getParameterField(), linked, main));
    }
    return success;
}

// Returns whether other values of the shared variables call for another data source.
bool comparesSharedValues(const RDSubreportObject& object, RDReportDocument& subreport, const DSDataSourceBase& main)
{
    const FLFormulaVariableValueSet* values = subreport.getFormulaVariableValueSet();
    if (!values)
        return false;
    // If the subreport uses no shared variables, their values can't make two of its runs differ.
    std::vector<FLFormulaVariable*> variables = subreport.getDefinition().getFieldManager().getSharedVariables();
    if (variables.empty())
        return false;
    // Without a link to a field, shared values are compared for the whole report in any case, but
    // for a drill-down only if the set has values for these variables.
    if (!object.hasLinkToField())
        return !main.isDrillDown() || values->hasValuesFor(variables);
    // With a link to a field, a drill-down never compares them. Otherwise they are compared unless
    // the option is set and the linked fields are constants throughout; a single field that varies
    // is enough to compare them again.
    return !main.isDrillDown()
        && !(getFormatOptionGroup().ignoreSharedVarStateInLinkedSubRpt
            && std::ranges::all_of(object.getLinkedFields(), &RDFieldDefinition::isConstant));
}

// Returns whether the subreport has its data for the context's current record.
KTResult<bool> readSubreportData(RDSubreportObject& object, DSDataContext& main, DSMissingSource missing)
{
    DSDataSourceBase* source = TRY_AS(codes::readSubreportFailed, getSubreportDataSource(object, main, missing));
    // A complete source of this main reading is taken as it is, without a check for changes. This
    // matters because the function may be called once for each record.
    if (source && source->isComplete() && source->getReader().isOfMainReading())
        return true;
    // With DSMissingSource::leave, only a source that already has records gets past this point.
    if (!source || (missing == DSMissingSource::leave && !source->hasRecords()))
        return false;
    TRY_AS(codes::readSubreportFailed, source->getDataSourceManager().checkForChanges(source, nullptr));
    // The question is asked again because the check for changes lies in between. If the records
    // are gone, the next step would read them anew, which `leave` forbids.
    if (missing == DSMissingSource::leave && !source->hasRecords())
        return false;
    TRY_AS(codes::readSubreportFailed, source->startBackgroundProcessing());
    // Processing can end without a failure and still leave the source incomplete. That is taken as
    // a cancellation, which becomes the cause of the reported error.
    if (!source->isComplete())
        return KTRStoreError(codes::readSubreportFailed, KTRStoreError(codes::userCancelled));
    return true;
}

// Where a subreport is printed.
struct Placement : DSPlacement {
    RDSubreportObject* object;
};

// Its parameters depend on values that are known only while pages are formatted.
bool needsPages(const RDSubreportObject& object)
{
    // With this option, a secondary special dependency is enough, whatever the conditions below
    // say.
    if (getSavedDataOptionGroup().generateDataForAllSubreportInstances && object.hasSecondarySpecialDependency())
        return true;
    // The place or a linked running total matters only if the content depends on data. A subreport
    // in a page area that shows the same everywhere needs no pages and is read once.
    return object.hasDataDependentContent()
        && (object.isInPageArea() || std::ranges::any_of(object.getLinkedFields(), [](const RDFieldDefinition* field) {
               return isA<RDRunningTotalFieldDefinition>(*field);
           }));
}

// A subreport counts as needing pages when it shows a cube. Without a link to a field it has only one run, though, and
// if that is there, the results of its grids can be computed from it.
KTResult<bool> showsCubeInKnownRun(RDSubreportObject& object, DSDataSourceBase& main)
{
    const RDReportDocument* subreport = RDReportDocument::of(object.getSubreportDocument());
    if (!subreport || subreport->getDefinition().olapGrids.empty() || object.hasLinkToField())
        return false;
    // Any position would do, since no link to a field makes the parameters depend on the record.
    // With `leave`, no data source is created just to answer the question.
    const KTRef<DSDataContext> context = DSDataContext::create(main);
    TRY(context->moveTo({}));
    return readSubreportData(object, *context, DSMissingSource::leave);
}

// With `create`, the pages are formatted first, and the subreports are reached on the way. With
// `leave`, nothing is formatted. In both cases the result is whether the pages are all known
// afterwards.
KTResult<bool> readByFormatting(DSDataSourceBase& main, DSMissingSource missing)
{
    RDPageInfos* pages = main.getReportDocument().getPageInfos();
    if (!pages)
        return KTRStoreError(codes::notSupported);
    if (missing == DSMissingSource::create)
        TRY(pages->formatAllPages(main));
    return pages->areAllPagesKnown(main);
}

// Starts at the context's current record, so the caller must have placed it, and leaves it at the
// end of the data unless something stops the walk. With `leave`, the first missing data ends it
// with false.
KTResult<bool> readByWalking(DSDataContext& context, std::span<const Placement> placements, DSMissingSource missing)
{
    DSDataSourceBase& main = *context.getDataSource();
    while (!context.isEndOfData()) {
        if (context.checkCancel())
            return KTRStoreError(codes::userCancelled);
        // The sink may be null. The added 1 shows record 0 as the first one.
        if (DSStatusSink* const sink = main.getStatusSink())
            sink->showSavingSubreportData(context.getRecordNumber() + 1, main.getNRecordsTotalled());
        for (const Placement& placement : placements) {
            if (placement.isDueAt(context) && !TRY(readSubreportData(*placement.object, context, missing)))
                return false;
        }
        TRY(context.moveToNextRecord());
    }
    return true;
}

} // namespace

KTResult<DSDataSourceParameters> buildSubreportParameters(RDSubreportObject& object, DSDataContext& main)
{
    RDReportDocument* subreport = RDReportDocument::of(object.getSubreportDocument());
    if (!subreport || !main.getDataSource())
        return KTRStoreError(codes::notSupported);
    // The parameters start from those of the run, so values that no link sets are the ones the run
    // was given.
    DSReportParameters* run = TRY(findReportParameters(*main.getDataSource()));
    const DSDataSourceParameters* entry = run->findDataSourceParameters(subreport);
    if (!entry)
        return KTRStoreError(codes::subreportParametersFailed);

    // Each record may hand over other values, so the links are filled into a copy and the run's
    // entry stays as it is for the next record.
    DSDataSourceParameters parameters = *entry;
    if (const KTCode code = fillSubreportParameters(parameters, object, main); code.failed()) {
        const KTString place = KTString::fromMessage(codes::subreportPlace, {object.getSubreportName()});
        return KTRStoreErrorAt(place, codes::subreportParametersFailed, code);
    }
    // The values are handed over in both cases. The flag below only decides whether they count
    // when a data source is looked up.
    parameters.setSharedVariableValues(subreport->getFormulaVariableValueSet());
    parameters.sharedValuesNotCompared = !comparesSharedValues(object, *subreport, *main.getDataSource());
    return parameters;
}

KTResult<DSDataSourceBase*> getSubreportDataSource(
    RDSubreportObject& object, DSDataContext& main, DSMissingSource missing)
{
    DSDataSourceParameters parameters = TRY(buildSubreportParameters(object, main));
    RDReportDocument& subreport = *parameters.getReportDocument();
    // This comes before the lookup, so that formulas evaluated from here on already find the main
    // data source's variables as their owner.
    subreport.getFormulaInterface().setEvaluationOwner(&main.getDataSource()->getFormulaVariables());

    DataSourceManager& manager = DataSourceManager::of(subreport);
    // A host that has opened the subreport on its own lacks the values of the links until now.
    for (const auto& reference : manager.getReferences().getAll()) {
        // References with complete parameters keep theirs. This loop has to run before
        // `parameters` is moved into the new data source below.
        if (&reference->getReportDocument() == &subreport && !reference->getParameters().isComplete({}))
            reference->setParameters(parameters);
    }
    DSDataSourceBase* source = missing == DSMissingSource::create
        ? TRY_AS(codes::subreportParametersFailed, manager.findOrCreateDataSource(std::move(parameters)))
        : manager.findDataSource(parameters);
    if (source) {
        // Both steps are also needed for a source that was found, because it may have been created
        // for another main data source.
        source->getReader().followMainReport(*main.getDataSource());
        main.getDataSource()->attachObject(*source);
    }
    return source;
}

KTResult<bool> readDataForSubreports(DSDataSourceBase& main, DSMissingSource missing)
{
    std::vector<RDSubreportObject*> independent;
    std::vector<Placement> placements;
    for (RDSubreportObject* object : main.getDefinitionInterface().getSubreports()) {
        // Passing no record asks whether the subreport is active at all, apart from conditions of
        // a single record.
        if (object->isOnDemand || !object->isActiveForRecord(std::nullopt))
            continue;
        if (TRY_AS(codes::readSubreportsFailed, showsCubeInKnownRun(*object, main)))
            continue;
        // One such subreport decides for the whole report: formatting the pages takes care of the
        // others too, so the lists gathered so far are dropped.
        if (needsPages(*object))
            return TRY_AS(codes::readSubreportsFailed, readByFormatting(main, missing));
        if (object->hasDataDependentContent())
            placements.push_back({DSPlacement(*object), object});
        else
            independent.push_back(object);
    }
    if (independent.empty() && placements.empty())
        return true;

    const KTRef<DSDataContext> context = DSDataContext::create(main);
    TRY_AS(codes::readSubreportsFailed, context->moveTo({}));
    // These are read while the context still stands where moveTo put it. The walk below moves it
    // to the end.
    for (RDSubreportObject* object : independent) {
        if (!TRY_AS(codes::readSubreportsFailed, readSubreportData(*object, *context, missing)))
            return false;
    }
    return placements.empty() || TRY_AS(codes::readSubreportsFailed, readByWalking(*context, placements, missing));
}
