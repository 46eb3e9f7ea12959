/*
 * Finds out at which levels a report can be read as groups that the database has made, instead of
 * as single rows. Level 0 is the whole report, then come the groups, and the last level is the
 * details. The analysis first collects the fields of each level, then raises m_level for whatever
 * a field, group or total needs. The level never goes down, and reaching the details ends the
 * search. The result lists the usable levels in rising order, with the details at the end. A
 * separate function makes the selection for drilling down into a group.
 */
#include "print/state/DSGroupByAnalysis.h"

#include "formulas/base/FLUserFunctionManager.h"
#include "ktlib/calendar/KTPeriods.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "print/selection/PFSelectionBuilder.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDBurstingField.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"
#include "reportdef/reportobj/sections/RDSection.h"

DSGroupByAnalysis::DSGroupByAnalysis(RDReportDefinition& report)
    : m_report(report)
    , m_detailLevel(static_cast<std::uint16_t>(report.getNGroups() + 1))
{
}

void DSGroupByAnalysis::requireLevel(int level)
{
    // A need can only raise the level, up to the details. With m_level 1 and the details at 3,
    // needing 0 leaves 1, needing 2 gives 2, and needing 7 gives 3.
    m_level = static_cast<std::uint16_t>(std::clamp<int>(level, m_level, m_detailLevel));
}

std::uint16_t DSGroupByAnalysis::getFirstVisibleLevel() const
{
    // Goes outwards from the innermost group past the hidden ones. If only the second of two
    // groups is hidden the result is 1, and if both are, 0. The group of level n has area pair n -
    // 1.
    auto level = static_cast<std::uint16_t>(m_detailLevel - 1);
    while (level > 0 && m_report.getGroupAreaPair(level - 1)->isHiddenForDrillDown())
        --level;
    return level;
}

static bool mayBreakPages(const RDSectionOptions& options)
{
    using enum RDFormattingKind;
    // A formula counts as a break whatever it would return, since it isn't evaluated here.
    return options->newPageBefore || options->newPageAfter || options.getConditionFormula(newPageBefore)
        || options.getConditionFormula(newPageAfter);
}

static bool mayBeShown(const RDSectionOptions& options)
{
    return options->visible || options.getConditionFormula(RDFormattingKind::suppressSection);
}

// A section takes room for each record, even if it has no object, and breaks pages even if it isn't shown.
bool DSGroupByAnalysis::printsDetails() const
{
    const RDAreaPair& pair = *m_report.getDetailAreaPair();
    const RDArea& details = pair.getHeaderArea();
    const bool isHidden = pair.isHiddenForDrillDown();
    return mayBreakPages(details.options) || std::ranges::any_of(details.getSections(), [&](const auto& section) {
        const RDSectionOptions& options = section->getDesignedOptions();
        return mayBreakPages(options) || (!isHidden && mayBeShown(details.options) && mayBeShown(options));
    });
}

std::vector<std::uint16_t> DSGroupByAnalysis::analyzeGroupBy()
{
    const bool showsDetails = !m_report.getDetailAreaPair()->isHiddenForDrillDown();
    requireLevel(getFirstVisibleLevel());
    requireDetailsIf(!needsDetails() && (!isServerUsable() || printsDetails()));
    DiagnosticLogger log;
    if (log.isLoggingEnabled()) {
        log.InitDiagnosticLogger(u"Analyzing report for group by");
        log.addInformation(u"First visible level", getFirstVisibleLevel());
        if (!m_report.getPerformGroupingOnServer())
            log.addInformation(u"User selected not to group on server");
        if (m_report.options.convertNullFieldToDefault)
            log.addInformation(u"Converting null to default prevents group-by");
    }
    if (!needsDetails()) {
        collectLevelUsage();
        analyzeReportWideFields();
    }

    std::vector<std::uint16_t> levels;
    // Each pass settles one level, and the next starts one deeper. With three groups, the first
    // visible level 1 and a field of level 2 that needs level 3, the passes give 1 and 3, and the
    // result is 1, 3, 4.
    for (std::uint16_t first = 0; !needsDetails(); first = m_level) {
        // The loop runs only if printsDetails found nothing to print, but unless the details are
        // hidden for drilling down their fields still count in each pass.
        if (showsDetails)
            analyzeFields(m_fieldsOfLevel[m_detailLevel]);
        analyzeLevels(first);
        // This and the shared variables can only ask for the details, not for another group level,
        // so analyzeLevels needn't run again.
        analyzeTotalsForDrillDown();
        if (m_report.isSubreport())
            analyzeSharedVariables();
        if (!needsDetails())
            levels.push_back(m_level++);
    }
    levels.push_back(m_detailLevel);
    return levels;
}

// The database must apply the whole selection, since grouped rows can't be tested again.
bool DSGroupByAnalysis::isServerUsable() const
{
    if (!m_report.getPerformGroupingOnServer() || !m_report.options.useIndexForSpeed
        || m_report.options.convertNullFieldToDefault || m_report.options.enableSelectDistinctRecords)
        return false;
    PFSelectionTree tree;
    buildSelectionFromFormula(m_report.getRecordSelectionFormula(), {}, tree);
    buildSelectionFromFormula(m_report.getExtraSelectionFormula(), {}, tree);
    return tree.isExact();
}

// A chart of the report's groups shows their names and totals, not the columns that make them.
static void visitArea(const RDArea& area, RDFieldVisit& visit)
{
    area.enumerateFormulas(visit, RDArea::WithSections::no);
    for (const auto& section : area.getSections()) {
        section->getDesignedOptions().visitConditionFormulas(visit);
        for (const auto& object : section->getObjects()) {
            const auto* chart = castTo<RDAnalysisObject>(object.get());
            const auto* groups = chart ? castTo<RDGroupValueGridDefinition>(chart->getValueGridDefinition()) : nullptr;
            if (!groups) {
                object->visitConditionFormulas(visit);
                continue;
            }
            // Qualifying the call picks the base class's version, so nothing that a derived class
            // adds is visited.
            chart->RDGraphicObject::visitConditionFormulas(visit);
            auto visitField = [&visit](RDFieldDefinition* field) {
                if (field)
                    field->visitFields(visit);
            };
            for (std::size_t i = 0; const RDGroupOptions* group = groups->getGroupOptions(i); ++i)
                visitField(group->getGroupNameField());
            for (std::size_t i = 0; i < groups->getNValueFields(); ++i)
                visitField(groups->getValueField(i));
        }
    }
}

void DSGroupByAnalysis::collectLevelUsage()
{
    m_fieldsOfLevel.resize(m_detailLevel + 1);
    for (RDAreaPair* pair : m_report.getAreaPairs()) {
        RDFieldVisit visit;
        visit.withFormattingFormulas = true;
        visitArea(pair->getHeaderArea(), visit);
        visitArea(pair->getFooterArea(), visit);
        const RDGroupOptions* group = pair->getGroupOptions();
        // Formulas that make the groups may assign variables. Of a column only the name is shown, by the group tree.
        if (group && (group->getValueRanges() || castTo<RDFormulaFieldDefinition>(group->getConditionField())))
            group->visitFields(visit, true);
        else if (RDGroupNameFieldDefinition* name = group ? group->getGroupNameField() : nullptr)
            name->visitFields(visit);
        // Header and footer of a pair count for the same level. Pairs that are neither details nor
        // a group go to level 0, except the report's own, whose fields are kept apart for
        // analyzeReportWideFields.
        const std::uint16_t level = pair->getKind() == RDAreaPairKind::detail ? m_detailLevel
            : pair->isGroup()                                                 ? pair->getGroupLevel()
                                                                              : 0;
        (pair->getKind() == RDAreaPairKind::report ? m_reportAreaFields : m_fieldsOfLevel[level]) =
            std::move(visit.fields);
    }

    const FLUserFunctionManager& functions = m_report.getFormulaInterface().getUserFunctions();
    // The levels are visited in rising order, so a later entry replaces an earlier one, and each
    // variable or function ends up with the deepest level that uses it. A variable of levels 1 and
    // 3 gets 3.
    for (std::uint16_t level = 0; level <= m_detailLevel; ++level) {
        for (RDFieldDefinition* field : m_fieldsOfLevel[level]) {
            const auto* formula = castTo<RDFormulaFieldDefinition>(field);
            const FLCompiledFormula* compiled = formula ? formula->getCompiled() : nullptr;
            if (!compiled || field->isConstant())
                continue;
            for (const FLFormulaVariable* variable : compiled->variables) {
                if (variable->getScope() != FLScope::local)
                    m_variableLevels[variable] = level;
            }
            for (const std::uint16_t function : compiled->userFunctions) {
                if (const FLUserFunctionInfo* info = functions.getFunctionInfo(function); info && info->keepsState)
                    m_functionLevels[function] = level;
            }
        }
    }
}

// --- Parts of the report

void DSGroupByAnalysis::analyzeReportWideFields()
{
    // Once is enough for these, because the level never goes down in the later passes.
    analyzeWithDependencies(&m_report.getGroupSelectionFormula());
    for (const RDBurstingField* burstingField : m_report.sorting.getBurstingFields())
        analyzeWithDependencies(burstingField->getField());
    analyzeFields(m_reportAreaFields);
    for (const RDReportAlert* alert : m_report.alerts.getOwn()) {
        if (alert->isEnabled()) {
            analyzeWithDependencies(alert->getConditionFormula());
            analyzeWithDependencies(alert->getMessageFormula());
        }
    }
}

void DSGroupByAnalysis::analyzeLevels(std::uint16_t first)
{
    // m_level is read anew on each turn, so the loop also covers levels that it has made necessary
    // itself. If a field of level 1 needs level 3, levels 2 and 3 follow.
    for (std::uint16_t level = first; level <= m_level && !needsDetails(); ++level) {
        if (level > 0)
            analyzeGroup(level);
        analyzeFields(m_fieldsOfLevel[level]);
    }
}

// Texts of a group may differ in letter case. Its name is that of its first record.
static bool hasSeveralSpellings(const RDGroupOptions& group)
{
    // Under a comparison that ignores case, Oslo and OSLO fall into one group.
    return group.getConditionType() == RDValueType::string
        && group.getConditionField()->getReport()->getStringCompare() == KTCase::ignore;
}

void DSGroupByAnalysis::analyzeGroup(std::uint16_t level)
{
    const RDGroupOptions& options = m_report.getGroupAreaPair(level - 1)->getOptions();
    const RDFieldDefinition* field = options.getConditionField();
    const VXSortDirection direction = options.getSortDirection();
    // Any of these makes the single rows necessary. The test for a missing field has to stay in
    // front, as later ones use the field. Spellings matter only with sorted records, where the
    // sort decides which record comes first and names the group.
    requireDetailsIf(!field || isA<RDFormulaFieldDefinition>(*field) || direction == vxOriginalOrder
        || direction == vxSpecifiedOrder || options.getDirectionFormula() || options.isHierarchicalGrouping()
        || (hasSeveralSpellings(options) && !m_report.sorting.getRecordFields().empty()));
    // Totals by which groups are sorted are needed too, but only those of levels reached so far. A
    // pass that goes deeper picks up the others.
    for (const RDSortField* sortField : m_report.sorting.getGroupFields()) {
        auto* summary = castTo<RDSummaryFieldDefinition>(sortField->getField());
        if (summary && summary->getGroup() && summary->getGroupLevel() <= m_level)
            analyzeWithDependencies(summary);
    }
}

// Hidden levels may show totals of what is around them. These are computed with the visible levels.
void DSGroupByAnalysis::analyzeTotalsForDrillDown()
{
    for (std::size_t level = m_level + 1U; level <= m_detailLevel; ++level) {
        for (const RDFieldDefinition* field : m_fieldsOfLevel[level]) {
            const auto* summary = castTo<RDSummaryFieldDefinition>(field);
            if (summary && summary->isUsed() && summary->getGroup() && summary->getGroupLevel() <= m_level)
                analyzeSummary(*summary);
        }
    }
}

// The main report expects the values that the subreport's hidden levels assign.
void DSGroupByAnalysis::analyzeSharedVariables()
{
    for (const auto& [variable, level] : m_variableLevels)
        requireDetailsIf(level > m_level && variable->getScope() == FLScope::shared);
}

// --- Fields

void DSGroupByAnalysis::analyzeFields(std::span<RDFieldDefinition* const> fields)
{
    for (RDFieldDefinition* field : fields) {
        if (field->isUsed() && !needsDetails())
            analyzeField(*field);
    }
}

void DSGroupByAnalysis::analyzeWithDependencies(RDFieldDefinition* field)
{
    // For fields that don't come from the lists of the areas, so their dependencies must be
    // collected here. A null field gives an empty list.
    RDFieldVisit visit;
    if (field)
        field->visitFields(visit);
    analyzeFields(visit.fields);
}

void DSGroupByAnalysis::analyzeField(RDFieldDefinition& field)
{
    if (const auto* summary = castTo<RDSummaryFieldDefinition>(&field)) {
        analyzeSummary(*summary);
    } else if (const auto* formula = castTo<RDFormulaFieldDefinition>(&field)) {
        analyzeFormula(*formula);
    } else if (const auto* total = castTo<RDRunningTotalFieldDefinition>(&field)) {
        analyzeRunningTotal(*total);
    } else if (field.getSpecialVariableKind() == RDSpecialVarFieldDefinition::groupNumber) {
        requireLevel(m_detailLevel - 1);
    } else if (field.getSpecialVariableKind() == RDSpecialVarFieldDefinition::recordNumber) {
        requireLevel(m_detailLevel);
    } else if (const auto* name = castTo<RDGroupNameFieldDefinition>(&field)) {
        // The number of a group name counts from 0, while the levels of groups start at 1.
        if (name->getGroupKind() == RDGroupKind::report)
            requireLevel(name->getGroupNumber() + 1);
    } else if (field.isRecurring()) {
        analyzeColumn(field);
    }
}

static bool isServerSummaryOperation(RDSummaryOperation operation)
{
    using enum RDSummaryOperation;
    // Results of these for inner groups can be combined into that of the outer one: counts of 2
    // and 3 make 5. Two averages alone don't give the average of both groups.
    return operation == sum || operation == maximum || operation == minimum || operation == count;
}

void DSGroupByAnalysis::analyzeSummary(const RDSummaryFieldDefinition& summary)
{
    const RDFieldDefinition* field = summary.getSummarizedField();
    // A missing group or field, or a value that isn't a database column or SQL expression, needs
    // the rows. The test for a missing field must come before those that use it.
    requireDetailsIf(!summary.getGroup() || !field
        || !(isA<RDDatabaseFieldDefinition>(*field) || isA<RDSQLExpressionFieldDefinition>(*field))
        || field->getValueType() == RDValueType::boolean || !isServerSummaryOperation(summary.getOperation()));
    requireLevel(summary.getGroupLevel());
}

void DSGroupByAnalysis::analyzeFormula(const RDFormulaFieldDefinition& formula)
{
    const FLCompiledFormula* compiled = formula.getCompiled();
    if (!compiled || formula.isConstant())
        return;
    requireDetailsIf(formula.has(FLDependency::adjacentRecords));
    for (const FLFormulaVariable* variable : compiled->variables) {
        // Local variables aren't in the map. Others pull the level to their deepest use, because a
        // formula there may assign them.
        if (auto found = m_variableLevels.find(variable); found != m_variableLevels.end())
            requireLevel(found->second);
    }
    // A function that keeps no state isn't in the map. The lookup adds it with level 0, which
    // raises nothing.
    for (const std::uint16_t function : compiled->userFunctions)
        requireLevel(m_functionLevels[function]);
}

// A group of months, or of the days of date-times, has several values of its column, and shows that of its last record.
static bool hasOneValue(const RDGroupOptions& group)
{
    const RDValueType type = group.getConditionType();
    return group.getCondition() == 0 && type != RDValueType::boolean && type != RDValueType::dateTime
        && !hasSeveralSpellings(group);
}

void DSGroupByAnalysis::analyzeColumn(const RDFieldDefinition& column)
{
    const RDGroupAreaPair* group = m_report.findGroupAreaPair(column);
    // If the column makes a group of single values, the rows of that group agree on it and its
    // level is enough. Otherwise the column may change from row to row.
    requireLevel(group && hasOneValue(group->getOptions()) ? group->getGroupLevel() : m_detailLevel);
}

void DSGroupByAnalysis::analyzeRunningTotal(const RDRunningTotalFieldDefinition& total)
{
    using enum RDRunningTotalCondition::Kind;
    const RDRunningTotalCondition& evaluate = *total.getEvaluateCondition();
    const RDRunningTotalCondition& reset = *total.getResetCondition();
    // Grouped rows are enough only for a total that is evaluated at a change of group, and reset
    // at one or not at all.
    requireDetailsIf(
        evaluate.getKind() != changeOfGroup || (reset.getKind() != none && reset.getKind() != changeOfGroup));
    // The deeper of the two groups decides: evaluating at group 2 and resetting at group 1 needs
    // level 2. These numbers are levels already, unlike that of a group name.
    requireLevel(evaluate.getGroupNumber());
    requireLevel(reset.getKind() == changeOfGroup ? reset.getGroupNumber() : 0);
}

// --- Drilling down

// A week may begin before the first date that databases know, or end after the last one.
static void getPeriodWithinCalendar(KTDate date, DatePeriodKind kind, KTDate& first, KTDate& last)
{
    GetDatePeriod(date, kind, first, last);
    first = std::max(first, YearMonthDayToDate(1, 1, 1));
    last = std::min(last, YearMonthDayToDate(9999, 12, 31));
}

// Returns the first and the last value of the period that a date, time or date-time lies in.
static std::pair<FLFormulaValue, FLFormulaValue> getPeriod(const FLFormulaValue& value, std::uint32_t condition)
{
    // Both ends start as copies of the value, so what isn't replaced below stays. A string keeps
    // itself as first and last value.
    std::pair ends(value, value);
    auto& [first, last] = ends;
    // The same number stands for different periods with a date, a time and a date-time, so the
    // kind of the value decides the cast.
    auto kind = static_cast<DateTimePeriodKind>(condition);
    if (value.kind == FLValueKind::date) {
        getPeriodWithinCalendar(value.date, static_cast<DatePeriodKind>(condition), first.date, last.date);
    } else if (value.kind == FLValueKind::time) {
        GetTimePeriod(value.time, static_cast<TimePeriodKind>(condition), first.time, last.time);
    } else if (value.kind == FLValueKind::dateTime && isTimePeriod(kind)) {
        GetTimePeriod(value.time, ConvertToTimePeriodKind(kind), first.time, last.time);
    } else if (value.kind == FLValueKind::dateTime) {
        getPeriodWithinCalendar(value.date, ConvertToDatePeriodKind(kind), first.date, last.date);
        // A period of days covers them whole. Grouped by month, 14 May 10:30 gives 1 May 0:00:00
        // to 31 May 23:59:59.
        first.time = 0;
        last.time = secondsPerDay - 1;
    }
    return ends;
}

std::optional<PFFieldValueCondition> makeGroupValueSelection(
    const RDGroupOptions& options, std::span<const std::byte> bytes)
{
    using Test = PFFieldValueCondition::Test;
    RDFieldDefinition* field = options.getConditionField();
    // A group made by a formula has no column to test, so the caller gets no condition.
    if (!field || (!isA<RDDatabaseFieldDefinition>(*field) && !isA<RDSQLExpressionFieldDefinition>(*field)))
        return {};
    const FLFormulaValue value = toFormulaValue(field->getValueType(), bytes);
    // In SQL no comparison is true for a null, so a range would miss these rows.
    if (value.kind == FLValueKind::none || value.isNullDate())
        return PFFieldValueCondition(*field, Test::isNull);
    auto [first, last] = getPeriod(value, options.getCondition());
    PFFieldValueCondition condition(*field, Test::inRanges, {{FieldValue {first}, FieldValue {last}}});
    // The period of a date-time ends at a whole second, and a range closed there would miss
    // fractions of that second.
    condition.makeHalfOpen();
    return condition;
}
