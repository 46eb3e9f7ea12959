// The collections of a report's fields.
#include "automation/base/VCOMBases.h"
#include "automation/fields/Fields.h"
#include "automation/fields/SummaryRequests.h"
#include "data/DBDatabaseDefinition.h"
#include "interfaces/IFormulaFieldDefinitionsFront.h"
#include "interfaces/IGroupNameFieldDefinitionsFront.h"
#include "interfaces/IParameterFieldDefinitionsFront.h"
#include "interfaces/IRunningTotalFieldDefinitionsFront.h"
#include "interfaces/ISQLExpressionFieldDefinitionsFront.h"
#include "interfaces/ISummaryFieldDefinitionsFront.h"
#include "ktlib/base/KTScope.h"
#include "messages/automation.h"
#include "messages/host.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

using FieldList = std::vector<RDFieldDefinition*>;

// Brings the manager's differently typed results to one list of base pointers. The list doesn't
// own the fields, so it must not be kept across a removal.
static FieldList toList(const auto& fields) { return {fields.begin(), fields.end()}; }

static KTResult<RDFieldDefinition*> findNamed(const FieldList& fields, std::u16string_view name)
{
    // Case is ignored, so "total" finds "Total", and the first match in the list's order wins.
    auto found = std::ranges::find_if(fields, [&](auto* field) { return field->getName().equalsNoCase(name); });
    if (found == fields.end())
        return KTRStoreErrorAt(name, codes::invalidName);
    return *found;
}

// Formulas write the name in braces, on one line.
static KTCode requireNewName(std::u16string_view name, const RDFieldDefinition* existing)
{
    if (name.empty())
        return refusals::invalidArgument;
    // The whole || expression is the condition of the ?: operator. A name such as "a}b" is refused
    // because its closing brace would end the reference {a}b} after the a. A name that is taken
    // gives the same error.
    return existing || name.find_first_of(u"}\r\n") != name.npos ? KTRStoreErrorAt(name, codes::invalidName) : success;
}

// Some parts of a design only hold their fields: conditions of running totals, sort fields, and formulas with errors.
// The records and parameter values of the last run hold theirs too, but they don't stand in the way of a deletion.
static bool isHeldByDesign(RDReportDefinition& definition, const RDFieldDefinition& field)
{
    const RDFieldManager& manager = definition.getFieldManager();
    // Both conditions are dereferenced without a test, so a running total must always have the two
    // objects, even if they name no field.
    auto isOfTotal = [&](const RDRunningTotalFieldDefinition* total) {
        return total->getEvaluateCondition()->getField() == &field || total->getResetCondition()->getField() == &field;
    };
    // Only a formula that is used and has no code gets its text searched. The fields of a formula
    // with code aren't looked for here.
    auto isOfFormula = [&](RDFormulaFieldDefinition* formula) {
        return formula->isUsed() && !formula->hasCode()
            && std::ranges::count(formula->getFieldsOfText(), &field, &RDFieldSlot::getField) > 0;
    };
    // The two selection formulas are taken from the definition itself and go through the same test
    // as the formula fields. The search stops at the first holder it finds.
    return std::ranges::any_of(manager.getFields<RDRunningTotalFieldDefinition>(), isOfTotal)
        || std::ranges::any_of(manager.getFields<RDFormulaFieldDefinition>(), isOfFormula)
        || isOfFormula(&definition.getRecordSelectionFormula()) || isOfFormula(&definition.getGroupSelectionFormula())
        || std::ranges::count(definition.sorting.getRecordFields(), &field, &RDSortField::getField) > 0
        || std::ranges::count(definition.sorting.getGroupFields(), &field, &RDSortField::getField) > 0;
}

// A command or procedure keeps its parameters while the report shows none of its columns.
static bool isAskedByTable(RDReportDefinition& definition, const RDFieldDefinition& field)
{
    // For another kind of field the cast gives null and the answer is false. Tables are searched
    // by the creation name, not by getName().
    const auto* parameter = dynamic_cast<const RDPromptingVarFieldDefinition*>(&field);
    return parameter && !DBDatabaseDefinition::of(definition).findTableParameters(parameter->getCreationName()).empty();
}

namespace {

// Base of the collections whose fields can be removed. A derived class supplies getFields(), and
// count, access by position and access by name all follow from it. The list is built anew for each
// call, so a position holds only until fields are added or removed: after the field at position 2
// is gone, the one from position 3 takes its place.
class CMFieldCollection : public VCOMCollection {
public:
    using VCOMCollection::VCOMCollection;

    std::size_t getCount() const { return getFields().size(); }
    KTResult<RDFieldDefinition*> getItem(std::int32_t position) const
    {
        // The list is fetched once, so the position is checked against the very list it then reads
        // from.
        FieldList fields = getFields();
        return fields[TRY(indexOfPosition(position, fields.size()))];
    }
    KTResult<RDFieldDefinition*> getItemByName(std::u16string_view name) const { return findNamed(getFields(), name); }

protected:
    RDFieldManager& getManager() const { return getDefinition().getFieldManager(); }
    virtual FieldList getFields() const = 0;
    // Lets a collection look up names for a removal in another way than getItemByName() does, as
    // the summaries and running totals do.
    virtual KTResult<RDFieldDefinition*> findToRemove(const KTString& name) const { return getItemByName(name); }

    // This form deletes without a notification. The one with a change code calls it and then tells
    // the host.
    KTCode removeField(const Variant& index);
    KTCode removeField(const Variant& index, RDChange::Code);
};

KTCode CMFieldCollection::removeField(const Variant& index)
{
    // Other types are refused before a conversion could turn them into the position or name of
    // some field that wasn't meant.
    if (!isIntegerVariant(index) && !isStringVariant(index))
        return KTRStoreError(codes::invalidName);
    // An integer goes through getItem() and its range check, a string through the virtual
    // findToRemove().
    RDFieldDefinition& field =
        *TRY(isIntegerVariant(index) ? getItem(variantToLong(index)) : findToRemove(variantToString(index)));
    // The tests go from the plain flag to the searches. A field that is needed but not used is
    // refused only if the design holds it; if just the last run's data needs it, the deletion goes
    // on. Parameters that a table still asks for are refused even when nothing in the report shows
    // them.
    if (field.isUsed() || (field.isNeeded() && isHeldByDesign(getDefinition(), field))
        || isAskedByTable(getDefinition(), field))
        return KTRStoreError(codes::fieldIsInUse);
    // The reference must not be used after this call.
    getManager().removeField(field);
    return success;
}

KTCode CMFieldCollection::removeField(const Variant& index, RDChange::Code change)
{
    // A refused removal returns here, so the host is told only of real deletions.
    TRY(removeField(index));
    // A second call would delete another field, so a lack of memory is no failure any more.
    KTDoIfPossible([&] { reportChanged(getReportDocument(), change); });
    return success;
}

class CMFormulaFieldDefinitions : public CMFieldCollection {
public:
    using CMFieldCollection::CMFieldCollection;

    KTResult<RDFieldDefinition*> add(std::u16string_view name, std::u16string_view text)
    {
        // The name is checked before anything is created, so a refusal leaves no trace in the
        // report.
        TRY(requireNewName(name, getManager().findFormulaFieldByName(name)));
        RDFormulaFieldDefinition& formula = getManager().createFormulaField(name, {});
        // If setting or checking the text throws, this takes the new formula out again, and the
        // name stays free for another try.
        KTAtEnd undo([&] { getManager().removeField(formula); });
        formula.setFormulaText(text, getReportDocument().formulaSyntax);
        (void)formula.check(); // for its type; a fault shows in Check and when the report runs
        // From here on the formula stays, even if the notification fails. If this came after it,
        // such a failure would delete a formula the host may already have seen.
        undo.dismiss();
        reportChanged(getReportDocument(), RDChange::formulaAdded);
        return &formula;
    }
    KTCode remove(const Variant& index) { return removeField(index, RDChange::formulaDeleted); }

private:
    FieldList getFields() const override { return toList(getManager().getFormulaFields(/*withReading*/ false)); }
};

class CMSQLExpressionFieldDefinitions : public CMFieldCollection {
public:
    using CMFieldCollection::CMFieldCollection;

    KTResult<RDFieldDefinition*> add(std::u16string_view name, std::u16string_view text)
    {
        // An empty text is refused here, while add() of the formulas lets one through.
        if (text.empty())
            return refusals::invalidArgument;
        // This check also protects existing fields: getOrCreateSQLExpressionField() could
        // otherwise return an expression that was there before, and the undo step would delete it.
        TRY(requireNewName(name, getManager().findSQLExpressionFieldByName(name)));
        RDSQLExpressionFieldDefinition& expression = getManager().getOrCreateSQLExpressionField(name);
        KTAtEnd undo([&] { getManager().removeField(expression); });
        expression.setText(text);
        undo.dismiss();
        reportChanged(getReportDocument(), RDChange::sqlExpressionAdded);
        return &expression;
    }
    KTCode remove(const Variant& index) { return removeField(index, RDChange::sqlExpressionDeleted); }

private:
    FieldList getFields() const override { return toList(getManager().getFields(RDFieldKind::sqlExpression)); }
};

class CMParameterFieldDefinitions : public CMFieldCollection {
public:
    using CMFieldCollection::CMFieldCollection;

    KTResult<RDFieldDefinition*> add(std::u16string_view name, VXFieldValueType given)
    {
        // Integer types are widened to number, so a host that asks for one of them gets a number
        // parameter and not an error.
        RDValueType type = fromAutomationValueType(given);
        if (isIntegerType(type))
            type = RDValueType::number;
        // A size of 0 marks a type that a parameter can't have.
        if (getParameterValueSize(type) == 0)
            return refusals::invalidArgument;
        // The next call would update a parameter of the same name, so this check is what makes the
        // method only add.
        TRY(requireNewName(name, getManager().findPromptingVarFieldByName(name)));
        RDFieldDefinition* parameter = TRY(getManager().addOrUpdatePromptingVarField(name, {.valueType = type}));
        reportChanged(getReportDocument(), RDChange::parametersAdded);
        return parameter;
    }
    KTCode remove(const Variant& index) { return removeField(index, RDChange::parameterRemoved); }
    KTResult<RDFieldDefinition*> getItemByName(std::u16string_view name, const Variant& subreportName) const
    {
        // An empty name, or one that fits no subreport, leads to the search in this report at the
        // end.
        const KTString wanted = variantToString(subreportName);
        for (RDReportDocument* subreport : getReportDocument().getSubreports()) {
            // The first test keeps an empty name from matching a subreport that has no name. Once
            // a subreport matches, only its parameters count: if the field isn't among them the
            // call fails and doesn't go on to the main report.
            if (!wanted.isEmpty() && wanted.equalsNoCase(subreport->getSubreportName()))
                return findNamed(getParameters(*subreport), name);
        }
        return findNamed(getFields(), name);
    }

private:
    // Takes the document as an argument, so that the same code serves this report and its
    // subreports.
    static FieldList getParameters(RDReportDocument& document)
    {
        return toList(document.getDefinition().getFieldManager().getFields(RDFieldKind::promptingVar));
    }
    FieldList getFields() const override { return getParameters(getReportDocument()); }
};

// Not a CMFieldCollection, since its items hang on the groups: there is one position for each
// group, and nothing to add or remove here.
class CMGroupNameFieldDefinitions : public VCOMCollection {
public:
    using VCOMCollection::VCOMCollection;

    std::size_t getCount() const { return getDefinition().getNGroups(); }
    KTResult<RDFieldDefinition*> getItem(std::int32_t position) const
    {
        RDGroupOptions* group = getDefinition().getGroupOptions(TRY(indexOfPosition(position, getCount())));
        // A group counts even if it has no name field, so a valid position can still fail here.
        if (!group->getGroupNameField())
            return toCode(E_FAIL);
        return group->getGroupNameField();
    }
};

class CMSummaryFieldDefinitions : public CMFieldCollection {
public:
    using CMFieldCollection::CMFieldCollection;

    KTResult<RDSummaryFieldDefinition*> add(
        std::int32_t level, const Variant& field, VXSummaryType type, const Variant& secondFieldOrFactor)
    {
        RDReportDefinition& definition = getDefinition();
        // With two groups the levels 0, 1 and 2 pass, and -1 and 3 are refused. The first test is
        // needed because cmp_greater compares by true value, so -1 is not greater than the count.
        if (level < 0 || std::cmp_greater(level, definition.getNGroups()))
            return KTRStoreError(codes::invalidGroupNumber);
        // Built once and used for both attempts below, so the second asks for exactly the same
        // total.
        const SummaryRequest request {*definition.getAreaPairOfLevel(level), level, field, type, secondFieldOrFactor};
        RDSummaryFieldDefinition* total = TRY(findOrCreateSummary(getReportDocument(), request));
        // An existing total may be returned as it is, unless it is abandoned and the design
        // doesn't hold it either.
        if (!total->isAbandoned() || isHeldByDesign(definition, *total))
            return total;
        getManager().removeField(*total); // It would go with the data of the last run.
        // The old pointer is no longer valid, so the total is created afresh and the new one
        // returned.
        return findOrCreateSummary(getReportDocument(), request);
    }
    KTCode remove(const Variant& index) { return removeField(index); }

private:
    FieldList getFields() const override
    {
        // This has to come before the list is fetched, or totals created by it would be absent
        // from the count and the positions.
        getManager().checkUsedFormulas(); // which create the totals that their texts name
        auto summaries = getManager().getGroupSummaryFields();
        // Abandoned totals and those that belong to runs alone are left out, so the host can
        // neither count them nor reach them by position.
        std::erase_if(
            summaries, [](const auto* summary) { return summary->isAbandoned() || summary->isOfRunsAlone(); });
        return toList(summaries);
    }
    KTResult<RDFieldDefinition*> findToRemove(const KTString& name) const override
    {
        // Fetched before the name is looked up, because getFields() also checks the formulas and
        // may create the very total that is named.
        FieldList fields = getFields();
        KTResult<VCOMFieldArgument> found = fieldDefinitionFromVariant(getReportDocument(), name);
        // The lookup isn't limited to summaries, so its result must also be in this collection's
        // list. Otherwise the name of a formula could delete that formula through this collection.
        if (found.failed() || std::ranges::find(fields, found->get()) == fields.end())
            return KTRStoreErrorAt(name, codes::invalidName);
        return found->get();
    }
};

class CMRunningTotalFieldDefinitions : public CMFieldCollection {
public:
    using CMFieldCollection::CMFieldCollection;

    KTResult<RDFieldDefinition*> add(std::u16string_view name)
    {
        // Without this check the call below could return an existing total, and add() would report
        // it as new.
        TRY(requireNewName(name, getManager().findRunningTotalFieldByName(name)));
        // Each total gets two condition objects of its own. They must not be null, as
        // isHeldByDesign() reads both, and must not be one shared object, or a change to one
        // condition would change the other.
        RDFieldDefinition& total = getManager().getOrCreateRunningTotalField(name,
            {.evaluateCondition = std::make_shared<RDRunningTotalCondition>(),
                .resetCondition = std::make_shared<RDRunningTotalCondition>()});
        reportChanged(getReportDocument(), RDChange::runningTotalAdded);
        return &total;
    }
    KTCode remove(const Variant& index) { return removeField(index, RDChange::runningTotalDeleted); }

private:
    FieldList getFields() const override { return toList(getManager().getFields(RDFieldKind::runningTotal)); }
    KTResult<RDFieldDefinition*> findToRemove(const KTString& name) const override
    {
        // Uses the same lookup as the check in add(), instead of comparing getName() as
        // getItemByName() does.
        if (RDFieldDefinition* total = getManager().findRunningTotalFieldByName(name))
            return total;
        return KTRStoreErrorAt(name, codes::invalidName);
    }
};

} // namespace

// The classes above are in an unnamed namespace, so other files get them only through these
// functions. Each one pairs a collection class with the interface that the host sees.
Ref<KTDualObject> createFormulaFields(RDReportDocument& document)
{
    return makeAutomationObject<CMFormulaFieldDefinitions, IFormulaFieldDefinitionsFront>(document);
}

Ref<KTDualObject> createParameterFields(RDReportDocument& document)
{
    return makeAutomationObject<CMParameterFieldDefinitions, IParameterFieldDefinitionsFront>(document);
}

Ref<KTDualObject> createGroupNameFields(RDReportDocument& document)
{
    return makeAutomationObject<CMGroupNameFieldDefinitions, IGroupNameFieldDefinitionsFront>(document);
}

// Creating the object doesn't list any totals. The formulas are checked when the host first asks
// for a count or an item, and again at each later request.
Ref<KTDualObject> createSummaryFields(RDReportDocument& document)
{
    return makeAutomationObject<CMSummaryFieldDefinitions, ISummaryFieldDefinitionsFront>(document);
}

Ref<KTDualObject> createRunningTotalFields(RDReportDocument& document)
{
    return makeAutomationObject<CMRunningTotalFieldDefinitions, IRunningTotalFieldDefinitionsFront>(document);
}

Ref<KTDualObject> createSQLExpressionFields(RDReportDocument& document)
{
    return makeAutomationObject<CMSQLExpressionFieldDefinitions, ISQLExpressionFieldDefinitionsFront>(document);
}
