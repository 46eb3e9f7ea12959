// The summaries of charts and cross-tabs, and the condition fields of charts.
#include "automation/grids/ObjectFields.h"

#include "automation/base/VCOMValues.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "charts/object/RDChartObject.h"
#include "interfaces/IFieldDefinitionsFront.h"
#include "interfaces/IObjectSummaryFieldDefinitionsFront.h"
#include "messages/chartdefinition.h"
#include "messages/gridpages.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"

namespace {

using FieldList = std::vector<RDFieldDefinition*>;

// A list of fields that belongs to a report object.
class CMObjectFields : public VCOMPartOf<RDReportObject> {
public:
    explicit CMObjectFields(RDReportObject& object)
        : VCOMPartOf(RDReportDocument::of(*object.getDocument()), object)
    {
    }

    // Adds one rule to the base's check: a request that needs the idle state is refused while the
    // object is being formatted. Other guards aren't affected by formatting.
    KTCode check(VCOMGuard guard) const
    {
        TRY(VCOMPartOf::check(guard));
        return guard == VCOMGuard::idle && getOwner().isFormatting() ? refusals::accessDenied : success;
    }

protected:
    bool isAlive() const { return check(VCOMGuard::alive).succeeded(); }
    // Returns null unless the object is a chart whose data is of that kind.
    template <typename Definition>
    Definition* findValueGrid() const
    {
        // The type test comes first because getChart casts without a check. A null result
        // therefore covers another kind of object as well as a chart with other data.
        return isA<RDChartObject>(getOwner()) ? castTo<Definition>(getChart().getValueGridDefinition()) : nullptr;
    }
    // Valid only for a chart. Callers must have established that before, for instance by a call of
    // findValueGrid that returned a definition.
    RDChartObject& getChart() const { return static_cast<RDChartObject&>(getOwner()); }
    // Asked before anything is added, so that a chart type that can't take the additional
    // conditions or values leaves the definition unchanged.
    KTCode requireRoom(std::size_t newConditions, std::size_t newValues) const
    {
        const bool hasRoom = getChart().getChartDefinition()->hasRoomFor(newConditions, newValues);
        return hasRoom ? success : KTRStoreError(codes::chartTypeDoesNotFit);
    }
    void objectChanged() const { reportChanged(getReportDocument(), RDChange::objectChanged, {.object = &getOwner()}); }

    // An entry can be null where the list has a place but no field to show. That is reported as
    // objectGone, whereas a position outside the list fails in indexOfPosition.
    static KTResult<RDFieldDefinition*> getFieldAt(const FieldList& fields, std::int32_t position)
    {
        if (RDFieldDefinition* field = fields[TRY(indexOfPosition(position, fields.size()))])
            return field;
        return refusals::objectGone;
    }
};

// --- Summaries

class CMObjectSummaryFieldDefinitions : public CMObjectFields {
public:
    using CMObjectFields::CMObjectFields;

    // A plain count has no way to return an error, so an object that is gone reads as an empty
    // list.
    std::size_t getCount() const { return isAlive() ? getFields().size() : 0; }
    KTResult<RDFieldDefinition*> getItem(std::int32_t position) const
    {
        // Reading an item is refused for OLAP data before the list is built, whereas getCount
        // makes no such distinction.
        if (findValueGrid<RDOlapValueGridDefinition>())
            return refusals::notImplemented;
        return getFieldAt(getFields(), position);
    }
    KTCode add(const Variant&);
    KTCode remove(std::int32_t position);

private:
    FieldList getFields() const;
    KTCode addToChart(RDFieldDefinition&);
    KTCode addToCrossTab(RDCrossTabObject&, RDFieldDefinition&);
};

// Builds the list anew on each call, so it always reflects the present definition. A cross-tab
// lists its summarised fields and a standard chart its value fields. In the remaining cases the
// list has exactly one entry: the first summarised field of the cross-tab that the chart draws on,
// or null if there is no such cross-tab.
FieldList CMObjectSummaryFieldDefinitions::getFields() const
{
    FieldList fields;
    if (const auto* crossTab = castTo<RDCrossTabObject>(&getOwner())) {
        for (std::size_t i = 0; i < crossTab->getNSummarizedFields(); ++i)
            fields.push_back(crossTab->getSummarizedField(i));
    } else if (const auto* values = findValueGrid<RDStandardValueGridDefinition>()) {
        for (std::size_t i = 0; i < values->getNValueFields(); ++i)
            fields.push_back(values->getValueField(i));
    } else {
        const auto* ofCrossTab = findValueGrid<RDCrossTabValueGridDefinition>();
        const RDCrossTabObject* source = ofCrossTab ? ofCrossTab->getGridObject() : nullptr;
        fields.push_back(source ? source->getSummarizedField(0) : nullptr);
    }
    return fields;
}

// A sum needs numbers, so a field of another type is counted instead: a string field becomes a
// count.
RDSummarySettings chooseSummaryOf(RDFieldDefinition& field)
{
    const bool isNumber = isNumericType(field.getValueType());
    return {.field = &field, .operation = isNumber ? RDSummaryOperation::sum : RDSummaryOperation::count};
}

KTCode CMObjectSummaryFieldDefinitions::addToChart(RDFieldDefinition& field)
{
    // The details would add up a total as often as it has records.
    auto* details = findValueGrid<RDDetailValueGridDefinition>();
    auto* groups = findValueGrid<RDGroupValueGridDefinition>();
    if (!details && !groups)
        return KTRStoreError(codes::invalidGraphType);
    // Detail charts take plain fields, and group charts take existing totals. With details and a
    // total both sides are true, with groups and a plain field both are false, and either match is
    // refused.
    if (isA<RDSummaryFieldDefinition>(field) == (details != nullptr))
        return KTRStoreErrorAt(field.getFormulaForm(), codes::invalidFieldName);
    TRY(requireRoom(0, 1));
    if (details) {
        details->addSummary(chooseSummaryOf(field));
    } else {
        // The total is passed as it stands, without chooseSummaryOf, because it already has its
        // operation. The value fields are rebuilt only after it has joined the list.
        groups->addValueField(field);
        groups->rebuildValueFields();
    }
    getChart().definitionChanged();
    return success;
}

KTCode CMObjectSummaryFieldDefinitions::addToCrossTab(RDCrossTabObject& crossTab, RDFieldDefinition& field)
{
    if (!isGroupable(field)) {
        // If the field is unsuitable because its formula is faulty, this returns the more telling
        // error. Otherwise the general one below follows.
        TRY(refuseFaultyFormula(field));
        return KTRStoreErrorAt(field.getFormulaForm(), codes::invalidFieldName);
    }
    // A failure here leaves the section's height alone. The minimum height is asked for only once
    // the field is in, because another summary may raise it.
    TRY(crossTab.getDefinition().addSummarizedField(chooseSummaryOf(field)));
    growSection(*crossTab.getSection(), crossTab.getSection()->getMinimumHeight());
    return success;
}

KTCode CMObjectSummaryFieldDefinitions::add(const Variant& given)
{
    VCOMFieldArgument field = TRY(fieldDefinitionFromVariant(getReportDocument(), given));
    auto* crossTab = castTo<RDCrossTabObject>(&getOwner());
    // Whatever isn't a cross-tab is handled as a chart. An object without a suitable value grid is
    // still turned away, since addToChart returns an error before it first uses getChart.
    TRY(crossTab ? addToCrossTab(*crossTab, *field) : addToChart(*field));
    objectChanged();
    return success;
}

KTCode CMObjectSummaryFieldDefinitions::remove(std::int32_t position)
{
    const std::size_t index = TRY(indexOfPosition(position, getCount()));
    // A chart without a standard value grid has no value list of its own from which a field could
    // be taken.
    if (!isA<RDCrossTabObject>(getOwner()) && !findValueGrid<RDStandardValueGridDefinition>())
        return refusals::notImplemented;
    // Listeners are told once while the field is still in the list, and again by reportChanged
    // after it is gone.
    getReportDocument().notify(RDChange::objectChanged, {.object = &getOwner()});
    if (auto* crossTab = castTo<RDCrossTabObject>(&getOwner())) {
        crossTab->getDefinition().deleteSummarizedField(index);
    } else if (auto* values = findValueGrid<RDStandardValueGridDefinition>()) {
        values->removeValueField(index);
        getChart().definitionChanged();
    }
    reportChanged(getReportDocument());
    return success;
}

// --- Condition fields

class CMFieldDefinitions : public CMObjectFields {
public:
    using CMObjectFields::CMObjectFields;

    std::size_t getCount() const { return isAlive() ? getFields().size() : 0; }
    KTResult<RDFieldDefinition*> getItem(std::int32_t position) const
    {
        // An object without suitable data gets invalidGraphDataType here rather than an error
        // about the position. getCount gives 0 for it.
        TRY(checkKind());
        return getFieldAt(getFields(), position);
    }
    KTCode add(const Variant&);
    KTCode remove(const Variant&);

private:
    using OfCrossTab = RDCrossTabValueGridDefinition;

    KTCode checkKind() const
    {
        const bool hasFields = findValueGrid<RDStandardValueGridDefinition>() || findValueGrid<OfCrossTab>();
        return hasFields ? success : KTRStoreError(codes::invalidGraphDataType);
    }
    FieldList getFields() const;
    KTResult<std::size_t> findIndex(const Variant&) const;
    KTCode addCondition(RDFieldDefinition&);
    KTCode addCondition(RDGroupValueGridDefinition&, const RDFieldDefinition&);
    static KTCode addCondition(OfCrossTab&, const RDFieldDefinition&);
    // definitionChanged runs first, so that the chart has taken in its new definition before
    // listeners hear of the change.
    void finishChange() const
    {
        getChart().definitionChanged();
        objectChanged();
    }
};

FieldList CMFieldDefinitions::getFields() const
{
    FieldList fields;
    if (const auto* values = findValueGrid<RDStandardValueGridDefinition>()) {
        for (std::size_t i = 0; i < values->getConditionCount(); ++i)
            fields.push_back(values->getConditionField(i));
    } else if (const auto* grid = findValueGrid<OfCrossTab>();
               grid && grid->getLayoutKind() != OfCrossTab::noCondition) {
        for (const RDGroupOptions* options : grid->getConditions())
            fields.push_back(options ? options->getConditionField() : nullptr);
        // The grid may list conditions that aren't in use: of two listed, only the first stays if
        // the second is unused. A list that is too short is filled up with null, which getItem
        // reports as objectGone.
        fields.resize(grid->isSecondConditionInUse() ? 2 : 1);
    }
    return fields;
}

// The first field must be the outermost of an axis. The second is the next one there, or the other axis' outermost.
KTCode CMFieldDefinitions::addCondition(OfCrossTab& grid, const RDFieldDefinition& field)
{
    struct Step {
        OfCrossTab::Layout from;
        RDGridAxis axis;
        std::size_t group;
        OfCrossTab::Layout to;
    };
    // Each entry says which group's field may come next in a layout. From rows, the second row
    // group keeps the layout at rows, while the outermost column group leads to rowsThenColumns.
    // The first entry that matches wins, so a field that fits both axes is taken for the axis
    // listed first.
    constexpr Step steps[] = {
        {OfCrossTab::noCondition, RDGridAxis::rows, 0, OfCrossTab::rows},
        {OfCrossTab::noCondition, RDGridAxis::columns, 0, OfCrossTab::columns},
        {OfCrossTab::rows, RDGridAxis::rows, 1, OfCrossTab::rows},
        {OfCrossTab::rows, RDGridAxis::columns, 0, OfCrossTab::rowsThenColumns},
        {OfCrossTab::columns, RDGridAxis::columns, 1, OfCrossTab::columns},
        {OfCrossTab::columns, RDGridAxis::rows, 0, OfCrossTab::columnsThenRows},
    };
    const RDCrossTabObject* crossTab = grid.getGridObject();
    const std::int32_t layout = grid.getLayoutKind();
    if (layout == OfCrossTab::rowsThenColumns || layout == OfCrossTab::columnsThenRows)
        return success;
    for (const Step& step : steps) {
        if (!crossTab || step.from != layout)
            continue;
        // These lists count from 0, unlike the levels that getGroup of the cross-tab's definition
        // takes. On an axis with a single group, a step that asks for group 1 finds null and is
        // passed over.
        const auto groups = step.axis == RDGridAxis::rows ? crossTab->getRowGroups() : crossTab->getColumnGroups();
        const RDFieldDefinition* grouped =
            step.group < groups.size() ? groups[step.group]->getConditionField() : nullptr;
        // Fields are compared by their formula names, not by address.
        if (grouped && grouped->getFormulaName() == field.getFormulaName()) {
            // The number includes the field just matched: 1 when coming from noCondition, 2 when
            // the layout already had its first field.
            grid.setConditions(step.to, layout == OfCrossTab::noCondition ? 1 : 2);
            return success;
        }
    }
    return KTRStoreError(codes::invalidCrossTabField);
}

// Such a chart keeps only the number of its groups, and always shows the next ones inside its section's group.
KTCode CMFieldDefinitions::addCondition(RDGroupValueGridDefinition& groups, const RDFieldDefinition& field)
{
    const std::vector<RDAreaPair*> shown = groups.getGroupsBelow();
    const std::size_t next = groups.getConditionCount();
    // The number of conditions is also the index of the next group: with one condition present,
    // only the field of shown[1] is accepted. Once all the shown groups are in use, no field fits.
    if (next >= shown.size() || shown[next]->getGroupOptions()->getConditionField() != &field) {
        // A field that groups the report but isn't next in turn gets notNextGroup with its name.
        // One that groups nothing gets invalidFieldName.
        return getDefinition().findGroupAreaPair(field) ? KTRStoreError(codes::notNextGroup, {}, field.getFormulaForm())
                                                        : KTRStoreError(codes::invalidFieldName);
    }
    groups.addCondition(*shown[next]->getGroupOptions());
    groups.rebuildValueFields();
    return success;
}

KTCode CMFieldDefinitions::addCondition(RDFieldDefinition& field)
{
    if (auto* details = findValueGrid<RDDetailValueGridDefinition>()) {
        if (isA<RDGroupNameFieldDefinition>(field) || isA<RDPromptingVarFieldDefinition>(field))
            return KTRStoreError(codes::invalidFieldName);
        details->addCondition(RDGroupOptions(&field));
    } else if (auto* groups = findValueGrid<RDGroupValueGridDefinition>()) {
        return addCondition(*groups, field);
    } else {
        // Turns away objects that have neither kind of data before the pointer below is
        // dereferenced.
        TRY(checkKind());
        return addCondition(*findValueGrid<OfCrossTab>(), field);
    }
    return success;
}

KTCode CMFieldDefinitions::add(const Variant& given)
{
    constexpr std::size_t mostConditions = 2;
    // The limit of two holds for every kind of data and is tested before the field is looked up.
    if (getCount() >= mostConditions)
        return refusals::invalidArgument;
    VCOMFieldArgument field = TRY(fieldDefinitionFromVariant(getReportDocument(), given));
    // Must come before requireRoom, which casts the object to a chart without a check. checkKind
    // passes only for charts.
    TRY(checkKind());
    TRY(requireRoom(1, 0));
    TRY(addCondition(*field));
    finishChange();
    return success;
}

// Accepts a position, a field object or a name. Objects and strings are both compared by formula
// form and the first match counts, so two entries with the same form can be told apart only by
// position. Null entries are skipped. A value of another type, or one without a match, gives
// invalidArgument.
KTResult<std::size_t> CMFieldDefinitions::findIndex(const Variant& which) const
{
    const FieldList fields = getFields();
    if (isIntegerVariant(which))
        return indexOfPosition(variantToLong(which), fields.size());
    const auto* given = objectFromVariant<RDFieldDefinition>(which);
    if (!given && !isStringVariant(which))
        return refusals::invalidArgument;
    const KTString name = given ? given->getFormulaForm() : variantToString(which);
    auto found = std::ranges::find_if(fields, [&](auto* field) { return field && field->getFormulaForm() == name; });
    if (found == fields.end())
        return refusals::invalidArgument;
    return static_cast<std::size_t>(found - fields.begin());
}

KTCode CMFieldDefinitions::remove(const Variant& which)
{
    TRY(checkKind());
    const std::size_t index = TRY(findIndex(which));
    auto* grid = findValueGrid<OfCrossTab>();
    if (auto* groups = findValueGrid<RDGroupValueGridDefinition>()) {
        // Only the last condition can go, because the groups must stay an unbroken sequence from
        // the outermost one. Of two conditions, index 0 is refused (0 + 1 < 2) with the name of
        // the second, while index 1 passes (1 + 1 is not below 2).
        if (index + 1 < groups->getConditionCount())
            return KTRStoreError(codes::notNextGroup, {}, groups->getConditionField(index + 1)->getFormulaForm());
        groups->removeCondition(index);
        groups->rebuildValueFields();
    } else if (!grid) {
        // checkKind has passed and there is no cross-tab definition, so the standard one can't be
        // null here.
        findValueGrid<RDStandardValueGridDefinition>()->removeCondition(index);
    } else if (!grid->isSecondConditionInUse()) {
        // The only condition goes, and noCondition makes getFields return an empty list from now
        // on. This case reports the code unmarked and returns without finishChange, so
        // objectChanged isn't sent.
        grid->setConditions(OfCrossTab::noCondition, 1);
        getChart().definitionChanged();
        reportChanged(getReportDocument(), RDChange::unmarked);
        return success;
    } else {
        const auto layout = static_cast<OfCrossTab::Layout>(grid->getLayoutKind());
        // On a single axis the second condition is nested in the first, and addCondition never
        // accepts an inner group as the first field. Removing the outer one alone would lead to
        // just that state, so a host must remove the inner one first.
        if (index == 0 && (layout == OfCrossTab::rows || layout == OfCrossTab::columns))
            return KTRStoreError(codes::invalidCrossTabField);
        grid->setConditions(layout, 1);
    }
    finishChange();
    return success;
}

} // namespace

Ref<KTDualObject> createObjectSummaryFields(RDReportObject& object)
{
    return makeAutomationObject<CMObjectSummaryFieldDefinitions, IObjectSummaryFieldDefinitionsFront>(object);
}

// Takes any report object. For one that isn't a chart the list is empty, and getItem, add and
// remove return errors.
Ref<KTDualObject> createConditionFields(RDReportObject& chart)
{
    return makeAutomationObject<CMFieldDefinitions, IFieldDefinitionsFront>(chart);
}
