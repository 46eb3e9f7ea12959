/*
 * Answers what the formula engine asks about one report: its fields, groups, settings and alerts.
 * Summaries, special fields and group names are created on request if the report lacks them. The
 * larger part decides whether the fields of an alert's formulas can be known together.
 * isEvaluatedWithin() compares a field with those that the same formula named before, and
 * isEvaluatedWithinList() with those of the alert's other formula. Both lead through
 * addIfFitting() to isKnownWith(), and share a list for each thread, which the first call for a
 * new compile clears.
 */
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"

#include "reportdef/containers/definition/RDAlertKeys.h"
#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupNameFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

RDReportFormulaInterface::RDReportFormulaInterface(RDReportDefinition& report)
    : m_report(report)
{
}

FLFormulaInterface* RDReportFormulaInterface::getMainReport()
{
    RDReportDefinition& main = m_report.getMainReport();
    // Null tells the engine that this report is the main one itself.
    return &main != &m_report ? &main.getFormulaInterface() : nullptr;
}

const RDBusinessCalendar* RDReportFormulaInterface::getBusinessCalendar() { return m_report.getBusinessCalendar(); }

std::int32_t RDReportFormulaInterface::getDayOfRun()
{
    KTDate day = m_report.getReportDocument().getPrintDate();
    KTTime now = noTime;
    // A print date set in the document goes before today's date. The time is only there because
    // GetToday() gives both.
    if (day == noDate)
        GetToday(day, now);
    return day;
}

bool RDReportFormulaInterface::isCancelled() { return m_report.isCancelled(); }

// The result is the report's case sensitivity, the same setting that evaluate() hands to the
// evaluator.
bool RDReportFormulaInterface::isDefinitionFlagClear() { return m_report.isCaseSensitive(); }

// --- Fields

bool RDReportFormulaInterface::visitFields(const std::function<bool(FLField&)>& visitor)
{
    RDFieldManager& fields = m_report.getFieldManager();
    for (std::size_t kind = 0; kind < fieldKindCount; ++kind) {
        // A false result ends the walk over the other kinds, too, and is passed on to the caller.
        if (!fields.forEachField(static_cast<RDFieldKind>(kind), RDFieldManager::Which::all, visitor))
            return false;
    }
    return true;
}

KTResult<FLField*> RDReportFormulaInterface::findFieldByName(std::u16string_view name)
{
    return TRY(m_report.getFieldManager().findFieldByName(KTString(name)));
}

KTResult<FLField*> RDReportFormulaInterface::getSummaryField(const FLSummaryRequest& request)
{
    // Without a group the summary is one of the whole report. The percentage level likewise falls
    // back to 0 when no outer group is given.
    const RDSummarySettings settings {
        .group = request.group ? request.group : m_report.getReportAreaPair(),
        .field = static_cast<RDFieldDefinition*>(request.field),
        .operation = static_cast<RDSummaryOperation>(request.operation),
        .secondField = static_cast<RDFieldDefinition*>(request.secondField),
        .parameter = static_cast<std::uint16_t>(request.parameter),
        .isPercentage = request.isPercentage,
        .percentageLevel = request.outerGroup ? request.outerGroup->getGroupLevel() : std::uint16_t {0},
    };
    return &m_report.getFieldManager().getOrCreateSummaryField(settings);
}

KTResult<FLField*> RDReportFormulaInterface::getSpecialVarField(int kind)
{
    return &m_report.getFieldManager().getOrCreateSpecialVarField(kind);
}

KTResult<FLField*> RDReportFormulaInterface::getGroupNameField(int groupKind, RDAreaPair* group)
{
    return &m_report.getFieldManager().getOrCreateGroupNameField(
        static_cast<RDGroupKind>(groupKind), group ? group->getGroupIndex() : std::uint16_t {0});
}

// --- Groups

// What the engine asks for by this name is where summaries of the whole report belong.
bool RDReportFormulaInterface::hasDocumentFlag() { return m_report.keepsParametersOpen(); }

// This is the pair of the report despite the name, the same that getSummaryField() takes for a
// request without a group.
RDAreaPair* RDReportFormulaInterface::getPageAreaPair() { return m_report.getReportAreaPair(); }

// Several groups may use one field, such as a date by year and by month. The condition tells them
// apart; without it the first pair in the order of the report is returned.
RDAreaPair* RDReportFormulaInterface::findGroupAreaPair(FLField& field, std::optional<std::uint32_t> condition)
{
    for (RDAreaPair* pair : m_report.getAreaPairs()) {
        RDGroupOptions* options = pair->isGroup() ? pair->getGroupOptions() : nullptr;
        if (options && static_cast<FLField*>(options->getConditionField()) == &field
            && (!condition || options->getCondition() == *condition))
            return pair;
    }
    return nullptr;
}

KTResult<std::uint16_t> RDReportFormulaInterface::getAreaPairLevel(RDAreaPair* pair)
{
    return pair ? pair->getGroupLevel() : std::uint16_t {0};
}

bool RDReportFormulaInterface::getGridValueType(KTObject* formulaOwner, std::u16string_view name, RDValueType& out)
{
    const std::optional<RDValueType> type = m_report.findGridValueType(formulaOwner, name);
    // An unknown name also sets the type, to string, so only the returned flag tells whether it
    // was found.
    out = type.value_or(RDValueType::string);
    return type.has_value();
}

// --- Alerts

FLAlert* RDReportFormulaInterface::findAlert(std::u16string_view name) { return RDAlertKeys::of(m_report).find(name); }

// The field must not be null.
bool isGroupValue(const RDFieldDefinition* field)
{
    return isA<RDSummaryFieldDefinition>(*field) || isA<RDGroupNameFieldDefinition>(*field);
}

// 0 for the whole report, 1 for the outermost group.
static int findGroupLevel(const RDFieldDefinition& groupValue)
{
    if (const auto* summary = castTo<RDSummaryFieldDefinition>(&groupValue))
        return summary->getGroupLevel();
    const auto* name = castTo<RDGroupNameFieldDefinition>(&groupValue);
    // Group numbers start at 0 and levels at 1, so group number 0 gives level 1. Names of other
    // group kinds give 0, as for the whole report.
    return name && name->getGroupKind() == RDGroupKind::report ? name->getGroupNumber() + 1 : 0;
}

// Whether the field is the same in all records to which a value of the other one belongs.
bool RDReportFormulaInterface::isConstantOver(const RDFieldDefinition& other, const RDFieldDefinition& field) const
{
    if (field.isConstant() || other.isConstant() || isA<RDCustomFunctionFieldDefinition>(other))
        return true;
    if (!isGroupValue(&other) || !field.isRecurring())
        return false;
    // Goes from the group of the value outwards, as the fields of outer groups don't change within
    // an inner one either. With groups by country and then city, a total for a city has level 2:
    // city is compared first, then country. A total of the whole report has level 0, so no field
    // passes here.
    for (int level = findGroupLevel(other); level > 0; --level) {
        const RDGroupOptions* group = m_report.getGroupOptions(static_cast<std::size_t>(level - 1));
        if (group && group->getConditionField() == &field)
            return true;
    }
    return false;
}

namespace {

// The third answer is for formulas only, because doAllFit() casts the field without a check.
enum class Fit : std::uint8_t { no, yes, asItsFields };

} // namespace

// Returns whether all fields pass the test. A formula that the test can't decide passes if all its fields pass.
static bool doAllFit(std::vector<RDFieldDefinition*> open, const std::function<Fit(const RDFieldDefinition&)>& test)
{
    // Formulas often share fields. Testing each once saves work, and also ends the walk if
    // formulas refer to each other in a ring.
    std::unordered_set<const RDFieldDefinition*> visited;
    while (!open.empty()) {
        RDFieldDefinition* field = open.back();
        open.pop_back();
        if (!visited.insert(field).second)
            continue;
        const Fit fit = test(*field);
        if (fit == Fit::no)
            return false;
        // The formula itself is dropped and its fields are tested in its place. One that refers to
        // no fields therefore passes.
        if (fit == Fit::asItsFields)
            std::ranges::copy(
                static_cast<RDFormulaFieldDefinition*>(field)->getReferencedFields(), std::back_inserter(open));
    }
    return true;
}

// A formula that is computed from totals is known when they are, so it counts as the fields that it names.
static std::vector<RDFieldDefinition*> replaceLateFormulas(const std::vector<RDFieldDefinition*>& fields)
{
    std::vector<RDFieldDefinition*> replaced;
    // The walk serves only to collect here. Its test doesn't refuse a field, so the result can be
    // ignored. A formula that divides one total by another is replaced by the two totals.
    doAllFit(fields, [&](const RDFieldDefinition& field) {
        const auto* formula = castTo<RDFormulaFieldDefinition>(&field);
        // A formula with variables that aren't local depends on more than its fields, so it stays
        // as it is.
        if (formula && formula->isPrintTime() && !formula->usesNonLocalVariables())
            return Fit::asItsFields;
        replaced.push_back(const_cast<RDFieldDefinition*>(&field));
        return Fit::yes;
    });
    return replaced;
}

// Means all that isn't computed for each record, which can be more than isGroupValue() accepts.
static bool isOfGroups(const RDFieldDefinition* field) { return !field->isRecurring(); }

// Adds the field to the former ones, of which those of groups come first. Returns whether it fits to them.
template <typename Test>
static bool addIfFitting(RDFieldDefinition& field, std::vector<RDFieldDefinition*>& former, Test isKnown)
{
    // Stops at the first part that doesn't fit. That part has been added by then, but those after
    // it haven't.
    return std::ranges::all_of(replaceLateFormulas({&field}), [&](RDFieldDefinition* part) {
        // Has to come before the insertion, or the part would be compared with itself.
        const bool fits = isKnown(*part);
        // Front or back keeps the fields of groups ahead of the others, which the search in
        // isKnownWith() relies on.
        former.insert(isOfGroups(part) ? former.begin() : former.end(), part);
        return fits;
    });
}

// The other fields are in the order that addIfFitting() needs.
bool RDReportFormulaInterface::fitsTo(RDFieldDefinition& field, const std::vector<RDFieldDefinition*>& others) const
{
    // A copy, since parts of the field are added to it. They are thus tested against each other as
    // well, while the caller's list stays the same.
    std::vector<RDFieldDefinition*> former = others;
    return addIfFitting(field, former, [&](RDFieldDefinition& part) { return isKnownWith(part, former); });
}

bool RDReportFormulaInterface::isKnownWith(
    RDFieldDefinition& field, const std::vector<RDFieldDefinition*>& others) const
{
    // This is a binary search, which gives a wrong border if the two sorts of fields are mixed.
    const std::span ofGroups(others.begin(), std::ranges::partition_point(others, isOfGroups));

    return doAllFit({&field}, [&](const RDFieldDefinition& part) {
        if (part.isConstant() || isA<RDCustomFunctionFieldDefinition>(part))
            return Fit::yes;
        // Special fields are refused even when no other field has been named yet.
        if (isA<RDSpecialVarFieldDefinition>(part))
            return Fit::no;
        if (part.isRecurring()) {
            // Also true when there are no fields of groups yet, so a plain database field passes
            // as long as only record fields came before it.
            const bool isConstant =
                std::ranges::all_of(ofGroups, [&](auto* other) { return isConstantOver(*other, part); });
            const auto* formula = castTo<RDFormulaFieldDefinition>(&part);
            if (!formula)
                return isConstant ? Fit::yes : Fit::no;
            if (formula->usesNonLocalVariables())
                return Fit::no;
            // A formula that a group is built on can be known as a whole. Without fields of groups
            // the test above says nothing about the formula, so its own fields have to decide; a
            // special field among them would be found only that way.
            return isConstant && !ofGroups.empty() ? Fit::yes : Fit::asItsFields;
        }
        // What is left is neither constant nor computed for each record. Of these, only summaries
        // and group names can be known along with others.
        if (!isGroupValue(&part))
            return Fit::no;
        std::vector<RDFieldDefinition*> open; // There may be thousands of totals.
        // Now the other way round: the record fields named earlier have to be constant over this
        // group value. Values of groups would pass anyway, and are left out to keep the list
        // short.
        std::ranges::remove_copy_if(others, std::back_inserter(open), isGroupValue);
        const bool fits = doAllFit(std::move(open), [&](const RDFieldDefinition& other) {
            // If city was named first, a total for each city fits, but one for the whole report
            // doesn't, because city changes within the report.
            if (isGroupValue(&other) || isConstantOver(part, other))
                return Fit::yes;
            // A formula for each record may still fit if all its fields do, even when no group is
            // built on it.
            return isA<RDFormulaFieldDefinition>(other) && other.isRecurring() ? Fit::asItsFields : Fit::no;
        });
        return fits ? Fit::yes : Fit::no;
    });
}

// While an alert's formula is compiled: that one, and the fields of the alert's other formula.
static thread_local std::pair<const FLField*, std::vector<RDFieldDefinition*>> otherAlertFields;

bool RDReportFormulaInterface::isEvaluatedWithin(FLField& checked, FLFormula& formula)
{
    auto& field = static_cast<RDFieldDefinition&>(checked);
    std::vector<RDFieldDefinition*>& former = static_cast<RDFormulaFieldDefinitionBase&>(formula).alertFields;
    // The other formula may have changed since the last compile, so its fields must be read again
    // even if the same formula is compiled twice in a row.
    if (former.empty()) // The formula is being compiled anew.
        otherAlertFields = {};
    // The field is added to alertFields, so the next field of this formula is compared with it,
    // too.
    return addIfFitting(field, former, [&](RDFieldDefinition& part) { return isKnownWith(part, former); });
}

bool RDReportFormulaInterface::isEvaluatedWithinList(FLField& field, FLFormula& formula)
{
    const FLField* own = &formula.asField();
    const RDReportAlert* alert = RDAlertKeys::of(m_report).findByFormula(*own);
    // The rule concerns alerts alone, so fields of all other formulas pass.
    if (!alert)
        return true;
    // An alert has two formulas. The one that isn't being compiled gives the fields to compare
    // with.
    const RDFormulaFieldDefinition* other =
        own == alert->getConditionFormula() ? alert->getMessageFormula() : alert->getConditionFormula();
    if (!other)
        return true;
    auto& [checked, others] = otherAlertFields;
    // The list is built once for a formula and then serves for all fields that it names. Only
    // another formula, or the clearing in isEvaluatedWithin(), has it built again.
    if (std::exchange(checked, own) != own) {
        others = replaceLateFormulas(other->getReferencedFields());
        // The references come in no particular order, and fitsTo() needs those of groups first.
        std::ranges::partition(others, isOfGroups);
    }
    return fitsTo(static_cast<RDFieldDefinition&>(field), others);
}
