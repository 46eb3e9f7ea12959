/*
 * Answers the formula engine's questions about one report from its field manager, area pairs,
 * cross-tabs and alerts. Requests for summaries, special variables and group names may add a field
 * to the report. For alerts, fields are turned into level bits, which are collected through
 * formulas; a mix of record and group is refused. Part of that state stays in the formula between
 * calls.
 */
#include "reportdef/fieldmgr/RDReportFormulaInterface.h"

#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/RDGroupNameFieldDefinition.h"
#include "reportdef/fieldmgr/RDGroupOptions.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/RDSummaryFieldDefinition.h"
#include "reportdef/report/RDAreaPair.h"
#include "reportdef/report/RDGrid.h"

RDReportFormulaInterface::RDReportFormulaInterface(RDReport& report)
    : m_report(report)
{
}

FLFormulaInterface* RDReportFormulaInterface::getMainReport()
{
    // Null also for a report that is its own main report, so a caller that follows the result
    // reaches another report.
    RDReport* main = m_report.getMainReport();
    return main && main != &m_report ? &main->getFormulaInterface() : nullptr;
}

const RDBusinessCalendar* RDReportFormulaInterface::getBusinessCalendar() { return m_report.getBusinessCalendar(); }

bool RDReportFormulaInterface::isDefinitionFlagClear() { return m_report.isCaseSensitive(); }

// --- Fields

bool RDReportFormulaInterface::visitFields(const std::function<bool(FLField&)>& visitor)
{
    RDFieldManager& fields = m_report.getFieldManager();
    // The counter is cast to the kind, so the numbers of RDFieldKind have to run from 0 to
    // fieldKindCount - 1.
    for (std::size_t kind = 0; kind < fieldKindCount; ++kind) {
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
    // Without a group the summary covers the whole report; without an outer group the percentage
    // level is 0. The casts rely on fields of the report's own class and on the operation numbers
    // of RDSummaryOperation.
    RDSummarySettings settings {
        .group = request.group ? request.group : m_report.getReportAreaPair(),
        .field = static_cast<RDFieldDefinition*>(request.field),
        .operation = static_cast<RDSummaryOperation>(request.operation),
        .secondField = static_cast<RDFieldDefinition*>(request.secondField),
        .parameter = static_cast<std::uint16_t>(request.parameter),
        .isPercentage = request.isPercentage,
        .percentageLevel = request.outerGroup ? request.outerGroup->getGroupLevel() : std::uint16_t {0},
    };
    return TRY(m_report.getFieldManager().getOrCreateSummaryField(settings));
}

KTResult<FLField*> RDReportFormulaInterface::getSpecialVarField(int kind)
{
    return TRY(m_report.getFieldManager().getOrCreateSpecialVarField(kind));
}

KTResult<FLField*> RDReportFormulaInterface::getGroupNameField(int groupKind, RDAreaPair* group)
{
    return TRY(m_report.getFieldManager().getOrCreateGroupNameField(
        groupKind, group ? group->getGroupIndex() : std::uint16_t {0}));
}

// --- Groups

// What the engine asks for by this name is where summaries of the whole report belong.
RDAreaPair* RDReportFormulaInterface::getPageAreaPair() { return m_report.getReportAreaPair(); }

RDAreaPair* RDReportFormulaInterface::findGroupAreaPair(FLField& field, std::optional<std::uint32_t> condition)
{
    // The first match in the order of the area pairs wins. Without a condition the field alone
    // decides.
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

bool RDReportFormulaInterface::getGridValueType(void* formulaOwner, std::u16string_view name, RDValueType& out)
{
    // Set even when nothing is found. Without a grid both spans below are empty, so the null
    // pointer is never followed. A name shared by a row and a column group gives the row's type.
    out = RDValueType::string;
    RDCrossTab* grid = formulaOwner ? m_report.getCrossTabOf(formulaOwner) : nullptr;
    for (bool ofRow : {true, false}) {
        auto groups = !grid ? std::span<RDGroupOptions* const>()
            : ofRow         ? grid->getRowGroups()
                            : grid->getColumnGroups();
        for (std::size_t i = 0; i < groups.size(); ++i) {
            RDFieldDefinition* field = groups[i]->getConditionField();
            if (!field || !grid->getGroupName(ofRow, i).equalsNoCase(name))
                continue;
            out = field->getValueType();
            return true;
        }
    }
    return false;
}

// --- Alerts

FLAlert* RDReportFormulaInterface::findAlert(std::u16string_view name)
{
    auto alerts = m_report.getAlerts();
    auto found = std::ranges::find_if(alerts, [&](FLAlert* alert) { return alert->getName().equalsNoCase(name); });
    return found == alerts.end() ? nullptr : *found;
}

// Over which a field is constant: a record (1), a group (2), neither (3) or everything (0).
static unsigned findOwnLevels(const RDFieldDefinition& field)
{
    // The results are bits: 1 | 2 makes 3. Constants come first, because a special variable may be
    // constant too and would otherwise give 3.
    if (field.isConstant() || field.isCustomFunctionField())
        return 0;
    return field.isSpecialVarField() ? 3 : field.isRecurring() ? 1 : 2;
}

// Of all that the formula refers to, also through others.
static unsigned findLevelsBehind(const RDFormulaFieldDefinitionBase& formula)
{
    unsigned levels = 0;
    // Returning false keeps the walk going. A formula on the way adds nothing itself, since what
    // it refers to is visited as well.
    formula.isAnyBehind([&levels](RDFieldDefinition& field) {
        levels |= field.getFormula() ? 0 : findOwnLevels(field);
        return false;
    });
    return levels;
}

static unsigned findLevels(RDFieldDefinition& field)
{
    // If nothing behind a formula has a level, as with constants alone, the formula's own
    // properties decide.
    unsigned levels = field.getFormula() ? findLevelsBehind(static_cast<RDFormulaFieldDefinitionBase&>(field)) : 0;
    return levels ? levels : findOwnLevels(field);
}

static constexpr bool isOneLevel(unsigned levels) { return levels != 3; }

bool RDReportFormulaInterface::isEvaluatedWithin(FLField& field, FLFormula& formula)
{
    // The answer depends on earlier calls, as the bits stay in the formula. A field with 1 passes;
    // one with 2 after it makes 3 and fails, and so does each later field.
    unsigned& levels = static_cast<RDFormulaFieldDefinitionBase&>(formula).alertLevels;
    levels |= findLevels(static_cast<RDFieldDefinition&>(field));
    return isOneLevel(levels);
}

bool RDReportFormulaInterface::isEvaluatedWithinList(FLField& field, FLFormula& formula)
{
    // An alert's condition and message have to agree: a field with 1 fails if the other formula
    // has 2 behind it. A formula without such a counterpart passes.
    for (FLAlert* alert : m_report.getAlerts()) {
        FLField* condition = alert->getConditionFormula();
        FLField* message = alert->getMessageFormula();
        FLField* own = &formula.asField();
        FLField* other = own == condition ? message : own == message ? condition : nullptr;
        if (other)
            return isOneLevel(findLevels(static_cast<RDFieldDefinition&>(field))
                | findLevelsBehind(static_cast<RDFormulaFieldDefinitionBase&>(*other)));
    }
    return true;
}
