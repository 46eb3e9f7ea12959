/*
 * Gathers what a report's data set depends on: columns and formulas with the time of their
 * evaluation, summaries, and text lines that describe tables, links and connections.
 * collectFormulas has collectRecordLevelFields walk from the group options, sorts, selections,
 * alerts and totals to the fields they reach, and lets recurring formulas outside that set wait
 * for print time. collectLinkTexts and collectOrigins both start from collectUsedTables and sort
 * their lines, so that the order in which columns or links are listed does not show in the result.
 * orderByDependency stands apart and puts formulas behind those they refer to.
 */
#include "print/state/DSUsedFields.h"

#include "data/DBDatabaseDefinition.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDBurstingField.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"

#include <ranges>

std::vector<DSTimedField> collectColumns(const DSReportDefinitionInterface& run)
{
    // Rows that the server has grouped carry no other columns than those of the groups.
    std::vector<RDFieldDefinition*> groupFields =
        run.collectGroupConditionFields(run.getFirstLevel(), run.getLastLevel());
    std::vector<DSTimedField> columns;
    // Database fields come before SQL expressions in the result, whatever their order among each
    // other elsewhere.
    for (const RDFieldKind kind : {RDFieldKind::database, RDFieldKind::sqlExpression}) {
        for (RDFieldDefinition* field : run.getFieldManagerInterface().getFields(kind)) {
            // A run that reads records takes every field of both kinds. Otherwise only constants
            // and the fields of the group conditions remain.
            if (run.readsRecords() || field->isConstant() || std::ranges::count(groupFields, field) > 0)
                columns.push_back({field, field->getEvaluationTime()});
        }
    }
    return columns;
}

std::vector<RDSummaryFieldDefinition*> collectSummaries(const DSReportDefinitionInterface& run)
{
    const DSFieldManagerInterface& fields = run.getFieldManagerInterface();
    std::vector<RDSummaryFieldDefinition*> summaries;
    for (std::size_t i = 0; i < fields.getNSummaryFields(false); ++i) {
        RDSummaryFieldDefinition* summary = fields.getSummaryField(i, false);
        // Summaries without a group are left out. One that the field manager lists twice stays at
        // its first position.
        if (summary->getGroup() && std::ranges::count(summaries, summary) == 0)
            summaries.push_back(summary);
    }
    return summaries;
}

// --- Formulas

bool hasStoredValue(const RDFormulaFieldDefinition& formula)
{
    using enum FLFormulaKind;
    // collectFormulas drops formulas of the kinds that are not listed here, so a new kind whose
    // value must be kept has to be added.
    const FLFormulaKind kind = formula.getFormulaKind();
    return kind == formulaField || kind == groupOrder || kind == runningTotalCondition || kind == whileReading
        || kind == topNValue || kind == groupSortOrder;
}

static bool canWaitForPrinting(const RDFormulaFieldDefinition& formula)
{
    using enum FLFormulaKind;
    // The kinds are a subset of those in hasStoredValue: groupOrder, topNValue and groupSortOrder
    // are missing, so such formulas can never wait, even without special dependencies.
    const FLFormulaKind kind = formula.getFormulaKind();
    return (kind == formulaField || kind == whileReading || kind == runningTotalCondition)
        && formula.hasNoSpecialDependencies();
}

// Returns the fields that the work on records reaches, as opposed to the printing of them.
static std::unordered_set<const RDFieldDefinition*> collectRecordLevelFields(const DSReportDefinitionInterface& run)
{
    RDReportDefinition& report = run.getDefinition();
    RDFieldVisit visit;
    // The visit goes on through a summary to the fields behind it, so a formula that is merely
    // totalled counts as reached too.
    visit.throughSummaries = true;
    // All roots share one visit, whose fields add up. Entries without a field are passed over.
    auto add = [&](RDFieldDefinition* field) {
        if (field)
            field->visitFields(visit);
    };
    for (const RDGroupAreaPair* group : run.getGroupAreaPairs())
        group->getOptions().visitFields(visit, false);
    for (const RDSortField* sortField : run.getRecordSortFields())
        add(sortField->getField());
    for (const RDBurstingField* burstingField : report.sorting.getBurstingFields())
        add(burstingField->getField());
    for (const RDReportAlert* alert : report.alerts.getOwn())
        alert->enumerateFormulas(visit);
    std::ranges::for_each(collectSummaries(run), add);
    for (RDCrossTabObject* crossTab : run.getCrossTabs())
        crossTab->getDefinition().visitDataFields(visit);
    add(&report.getRecordSelectionFormula());
    add(&report.getExtraSelectionFormula());
    // A recurring formula is a root itself if it cannot wait. One that can wait enters the set
    // only when another root leads to it.
    for (RDFormulaFieldDefinition* formula : run.getFieldManagerInterface().getFields<RDFormulaFieldDefinition>()) {
        // Previous and Next read the stored values of other records.
        if (formula->isRecurring() ? !canWaitForPrinting(*formula) : formula->has(FLDependency::adjacentRecords))
            add(formula);
    }
    return {visit.fields.begin(), visit.fields.end()};
}

std::vector<DSTimedField> collectFormulas(const DSReportDefinitionInterface& run)
{
    std::vector<DSTimedField> formulas;
    // Custom functions come first and only when in use; they count as constant.
    for (RDFieldDefinition* function : run.getDefinition().getFieldManager().getFields(RDFieldKind::customFunction)) {
        if (function->isUsed())
            formulas.push_back({function, FLFieldTime::constant});
    }
    // The set must be complete before the loop, since a formula may be needed by one that comes
    // later in the list.
    const std::unordered_set<const RDFieldDefinition*> recordLevel = collectRecordLevelFields(run);
    for (RDFormulaFieldDefinition* formula : run.getFieldManagerInterface().getFields<RDFormulaFieldDefinition>()) {
        FLFieldTime time = formula->getEvaluationTime();
        // For example, a recurring formula that is only printed gets printTime, while one that a
        // record sort uses stays recurring. Other times are kept as they are.
        if (time == FLFieldTime::recurring && !recordLevel.contains(formula))
            time = FLFieldTime::printTime;
        if (hasStoredValue(*formula))
            formulas.push_back({formula, time});
    }
    return formulas;
}

// Walks the references depth first with a stack of its own instead of recursion. With fields A and
// B, where A refers to B, A is opened first and pushed again as done, B is opened above it and
// written, then A follows: the result is B, A.
std::vector<RDFormulaFieldDefinition*> orderByDependency(
    std::span<RDFieldDefinition* const> fields, const std::function<bool(const RDFormulaFieldDefinition&)>& isWanted)
{
    struct Step {
        RDFieldDefinition* field;
        bool hasReferencesDone;
    };
    std::vector<RDFormulaFieldDefinition*> ordered;
    // Holds the given fields that have not been visited yet. References to fields outside the list
    // are never followed, and each formula is written at most once.
    std::unordered_set<const RDFieldDefinition*> open(fields.begin(), fields.end());
    std::vector<Step> steps;
    // The last step pushed is taken first, so pushing in reverse keeps the given order where no
    // reference demands another.
    for (RDFieldDefinition* field : std::views::reverse(fields))
        steps.push_back({field, false});
    while (!steps.empty()) {
        auto [field, hasReferencesDone] = steps.back();
        steps.pop_back();
        auto* formula = castTo<RDFormulaFieldDefinition>(field);
        if (hasReferencesDone) {
            // Only formulas are pushed as done, so the pointer is not null here.
            ordered.push_back(formula);
        } else if (formula && open.erase(field) > 0) {
            // The done step must lie below the references. An unwanted formula gets none, but its
            // references are still walked: if A refers to X and X to C, C comes before A even when
            // X is not wanted.
            if (isWanted(*formula))
                steps.push_back({field, true});
            std::vector<RDFieldDefinition*> references = formula->getReferencedFields();
            // A reference back to a formula that is already open is skipped when its turn comes,
            // so a circle ends instead of looping.
            for (RDFieldDefinition* reference : std::views::reverse(references))
                steps.push_back({reference, false});
        }
    }
    return ordered;
}

// --- Links

static KTString describeLink(const DBTableLink& link)
{
    const DBJoin join = link.getJoin();
    // Each enumerator becomes one letter counted from A, so kind 2 with operator 0 gives " CA ".
    // The closing 0 ends the text for the concatenation.
    const char16_t kindAndOperator[] = {u' ', static_cast<char16_t>(u'A' + static_cast<std::uint32_t>(join.kind)),
        static_cast<char16_t>(u'A' + static_cast<std::uint32_t>(join.linkOperator)), u' ', 0};
    return link.getSourceField().getFormulaName() + kindAndOperator + link.getDestinationField().getFormulaName();
}

// Takes the place of a table name when only SQL expressions are in use. collectLinkTexts passes it
// on as a line, which sets such a report apart from one that reads nothing; collectOrigins looks
// for it to add a real table.
static const KTString noTable = u"%";

static std::vector<KTString> collectUsedTables(const RDReportDefinition& report)
{
    std::vector<KTString> names;
    for (const auto* column : report.getFieldManager().getFields<RDDatabaseFieldDefinition>()) {
        if (column->isUsed() && std::ranges::count(names, column->getTableName()) == 0)
            names.push_back(column->getTableName());
    }
    // Without any column in use nothing is read, but an expression that names none is evaluated for each row.
    auto isUsed = [](const RDFieldDefinition* expression) { return expression->isUsed(); };
    if (names.empty() && std::ranges::any_of(report.getFieldManager().getFields(RDFieldKind::sqlExpression), isUsed))
        names.push_back(noTable);
    return names;
}

// Where a connection leads, and as whom, whatever words its text has for that. A host that opens a report with its data
// and then logs on adds some, and a password is no part of it.
static KTString describeTarget(const DBConnectionInfo& connection)
{
    const auto properties = plat::makeObject<QEPropertyBag>();
    QEReadConnectionText(connection.getConnectBuffer(), *properties);
    const QELogon logon = QELogon::read(*properties);
    const QEDriver* driver = connection.getConnection().getRoot().findDriver(connection.getDllName());
    KTString text = logon.database;
    // The text has the form database;server;keyword;user, followed by the options. Only a file
    // driver with a database name stops after the first part; with an unknown driver all parts are
    // kept.
    if (text.isEmpty() || !driver || !driver->usesFiles()) // Files know no users.
        text += u";" + logon.server + u";" + logon.serverKeyword + u";" + logon.user;
    for (const auto& [name, value] : logon.options)
        text += u";" + name + u"=" + value;
    return text;
}

std::vector<KTString> collectOrigins(RDReportDefinition& report)
{
    std::vector<KTString> texts;
    if (!report.getDatabase())
        return texts;
    const DBDatabaseDefinition& database = DBDatabaseDefinition::of(report);
    std::vector<KTString> names = collectUsedTables(report);
    if (std::ranges::count(names, noTable) > 0)
        names.push_back(database.getTableName(0)); // whose rows the expression gets
    for (const DBTableLink& link : database.getLinks()) // A path between two tables may lead through others.
        names.insert(names.end(), {link.getSourceTable().getName(), link.getDestinationTable().getName()});
    // Sorting brings equal names together, which unique needs to remove them all.
    std::ranges::sort(names, {}, &KTString::view);
    names.erase(std::ranges::unique(names).begin(), names.end());
    // Tables often share a connection, so its text is built once and looked up by the address of
    // the connection.
    std::unordered_map<const QEConnectionInfo*, KTString> targets;
    for (const KTString& name : names) {
        const DBDatabaseTable* table = database.findTable(name);
        // A name that the database cannot find yields no line.
        if (!table)
            continue;
        const DBConnectionInfo connection = table->getConnectionInfo();
        const auto [target, isNew] = targets.try_emplace(&connection.getConnection());
        if (isNew)
            target->second = connection.getDllName() + u" " + describeTarget(connection);
        texts.push_back(name + u" " + table->getQualifiedName() + u" " + target->second);
    }
    // The names were in order, but the longer lines need not be: "A" sorts before "A B", yet "A z"
    // sorts after "A B z".
    std::ranges::sort(texts, {}, &KTString::view);
    return texts;
}

bool hasRowsByLetterCase(const RDReportDefinition& report)
{
    // The distinct option is enough by itself, even without a database.
    return report.options.enableSelectDistinctRecords
        || (report.getDatabase() && DBDatabaseDefinition::of(report).logon.usesSeveralConnections());
}

std::vector<KTString> collectLinkTexts(RDReportDefinition& report)
{
    if (!report.getDatabase())
        return {};
    std::vector<KTString> texts = collectUsedTables(report);
    const DBDatabaseDefinition& database = DBDatabaseDefinition::of(report);
    std::ranges::transform(database.getLinks(), std::back_inserter(texts), describeLink);
    const auto& [from, where, orderBy] = database.sqlOverrides;
    for (const DBSQLOverride* clause : {&from, &where, &orderBy}) {
        // A clause that is set counts even if its text is empty; it then adds an empty line.
        if (clause->isSet)
            texts.push_back(clause->text);
    }
    if (report.options.enableSelectDistinctRecords)
        texts.push_back(u"DISTINCT");
    std::ranges::sort(texts, {}, &KTString::view);
    return texts;
}
