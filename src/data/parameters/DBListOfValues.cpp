/*
 * Reads the values that a prompt can offer from the report's database, and keeps the sources of
 * such lists in step with changes of tables. For reading, the requested columns are looked up in a
 * source context, the conditions become a selection, and a browser delivers distinct, sorted rows
 * that are turned into prompt texts. After a change, the columns of each source are looked up
 * again: if all are found, its levels are replaced, otherwise its groups lose it and it is cleaned
 * up. The same lookup, with an empty change, tells whether a list can be read at all.
 */
#include "data/parameters/DBListOfValues.h"

#include "data/DBDatabaseDefinition.h"
#include "data/reading/DBDataBrowser.h"
#include "ktlib/base/KTError.h"
#include "messages/database.h"
#include "platform/com/SafeArray.h"
#include "prompting/PromptManager.h"
#include "query/QESelection.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptAnswers.h"
#include "reportdef/fieldmgr/parameters/RDPromptValues.h"

#include <unordered_set>

// --- Reading

static KTResult<DBDatabaseField> requireSourceField(const DBSourceContext& context, const PromptSourceField& field)
{
    if (std::optional<DBDatabaseField> column = context.findField(field.table, field.column))
        return *column;
    return KTRStoreError(codes::tableNotFound, {}, field.table);
}

// Returns the type of a parameter for the values of a column.
static RDValueType getListedType(RDValueType type)
{
    return isIntegerType(type) ? RDValueType::number : isTextType(type) ? RDValueType::string : type;
}

// A range gets its type from the kind of the prompt, a single value from the column. The text of a
// single value is therefore converted twice: first by the kind, then to the column's type.
static KTResult<plat::Variant> makeListOperand(
    const DBDatabaseField& column, PromptValueKind kind, const PromptValue& value)
{
    if (value.isRange) {
        const RDValueType type = promptValueKindToValueType(kind);
        RDPromptRange range = TRY(promptRangeToEngine(type, value));
        return rangeValueToEngineObject(range.start.data(), range.end.data(), range.bounds, type);
    }
    const RDValueType type = getListedType(column.getValueType());
    return valueToVariant(TRY(variantToEngineValue(type, TRY(promptTextToValue(kind, value.start)))).data(), type);
}

// The values go into one condition, because databases limit the length of a chain of ORs.
static KTResult<QERef<QESelection>> makeLevelCondition(const DBDatabaseField& column, const Prompt& prompt)
{
    const QERef<QEField> field = &column.getEngineField();
    auto any = plat::makeObject<QESelection>(QESelection::Kind::any);
    std::vector<plat::Variant> operands;
    for (const PromptValue& value : prompt.values) {
        // A null has no operand to put into the list, so it becomes a condition of its own. The
        // values 1, null and 3 give two conditions: one for null, and one that compares with the
        // list of 1 and 3.
        if (value.isNull)
            any->add(plat::makeObject<QESelection>(field, QEComparison::isNull));
        else
            operands.push_back(TRY(makeListOperand(column, prompt.kind, value)));
    }
    // If all values are null, there is no list to compare with, and this condition is left out.
    if (!operands.empty())
        any->add(plat::makeObject<QESelection>(field, QEComparison::equal, plat::SafeArray(std::move(operands))));
    return any;
}

static KTResult<QERef<QESelection>> makeListSelection(
    const DBSourceContext& context, std::span<const DBListOfValuesRequest::Condition> conditions)
{
    auto all = plat::makeObject<QESelection>(QESelection::Kind::all);
    for (const auto& [field, prompt] : conditions)
        all->add(TRY(makeLevelCondition(TRY(requireSourceField(context, field)), prompt)));
    // Without conditions the reference is null, so the browser gets no selection instead of one
    // without parts.
    return conditions.empty() ? QERef<QESelection>() : all;
}

static KTResult<KTString> columnValueToPromptText(
    RDValueType type, std::span<const std::byte> bytes, PromptValueKind kind)
{
    // Numeric columns of all types pass through a double, so that they share one conversion to
    // text.
    if (isNumericType(type)) {
        const RDValueBytes number = toValueBytes(valueToDouble(type, bytes.data()));
        return promptValueToText(kind, TRY(engineValueToVariant(RDValueType::number, number)));
    }
    if (isTextType(type))
        return promptValueToText(kind, plat::Variant(readText(bytes)));
    return promptValueToText(kind, TRY(engineValueToVariant(type, bytes)));
}

static KTResult<KTString> describeColumnValue(RDValueType type, std::span<const std::byte> bytes)
{
    if (bytes.empty())
        return KTString();
    // The kind comes from the description's own column and not from the prompt, since a number may
    // well be described by a text.
    const PromptValueKind kind = valueTypeToPromptValueKind(getListedType(type));
    return PromptingContext {.toDisplayText = promptTextToDisplayText}.display(
        kind, TRY(columnValueToPromptText(type, bytes, kind)));
}

KTResult<PromptValueList> readListOfValues(DBDatabaseDefinition& database, const DBListOfValuesRequest& request)
{
    constexpr std::uint32_t mostRows = 10000; // more would make a page that nobody can use
    const DBSourceContext context = buildReportObjectSourceContext(database);
    auto makeField = [&](const PromptSourceField& field) -> KTResult<std::unique_ptr<RDDatabaseFieldDefinition>> {
        auto column = std::make_shared<DBDatabaseField>(TRY(requireSourceField(context, field)));
        return std::make_unique<RDDatabaseFieldDefinition>(&database.getOwner().getFieldManager(), column);
    };
    // Both definitions are declared before the browser, which gets references to them, and so they
    // are destroyed after it.
    const auto value = TRY(makeField(request.level.value));
    // A description that names the same column as the value would only repeat it, so it isn't
    // read.
    const bool isDescribed =
        !request.level.description.column.isEmpty() && request.level.description != request.level.value;
    const auto description = isDescribed ? TRY(makeField(request.level.description)) : nullptr;

    // One row more than the limit is asked for, because a list of exactly 10000 rows couldn't be
    // told from a longer one otherwise.
    DBDataBrowser browser(database,
        {.isDistinct = true,
            .maximumRows = mostRows + 1,
            .isSorted = true,
            .selection = TRY(makeListSelection(context, request.conditions)),
            .parameterValues = request.parameterValues});
    // The order of adding gives the positions for getValue below: 0 is the value, 1 the
    // description.
    TRY(browser.addField(*value));
    if (description)
        TRY(browser.addField(*description));
    TRY(browser.open());

    PromptValueList list;
    std::unordered_set<KTString> seen; // a value may come with several descriptions
    // This counts the rows that are fetched, including those skipped below, because the browser's
    // limit applies to them. Row 10000 leaves the list complete, row 10001 doesn't.
    for (std::uint32_t count = 1; TRY(browser.fetchNext()); ++count) {
        list.isComplete = count <= mostRows;
        const std::span<const std::byte> bytes = browser.getValue(0);
        if (bytes.empty())
            continue;
        KTResult<KTString> text = columnValueToPromptText(value->getValueType(), bytes, request.kind);
        if (text.failed()) { // The column has another type than the parameter, which can't have this value.
            KTRIgnoreError();
            continue;
        }
        PromptRow row {.value = text.take()};
        if (description)
            row.description = TRY(describeColumnValue(description->getValueType(), browser.getValue(1)));
        // Rows are distinct only as pairs. If the value 1 comes with "A" and then with "B", the
        // row with "A" stays.
        if (seen.insert(row.value).second)
            list.rows.push_back(std::move(row));
    }
    return list;
}

bool canReadListOfValues(const DBDatabaseDefinition& database, const PromptValueSource& source)
{
    // With an empty change no table counts as changed, so this is a plain lookup of all columns.
    // The levels are passed as a copy, and the source stays as it is.
    return deriveListOfValuesDefinition(source.levels, buildReportObjectSourceContext(database), {}).has_value();
}

std::vector<DBDatabaseField> getListOfValuesFields(const DBDatabaseTable& table)
{
    std::vector<DBDatabaseField> fields;
    RDReportDefinition& report = table.getOwner().getOwner();
    // The columns linked to parameters come first. Those named by prompt sources are added below
    // unless they are in the list already.
    std::ranges::copy_if(table.getAllFields(), std::back_inserter(fields),
        [&](const DBDatabaseField& column) { return report.getFieldManager().isLinkedToParameter(column); });
    const PromptManager* prompts = report.getPromptManager();
    auto add = [&](const PromptSourceField& named) {
        std::optional<DBDatabaseField> field =
            named.table.equalsNoCase(table.getName()) ? table.findField(named.column) : std::nullopt;
        if (field && std::ranges::find(fields, *field) == fields.end())
            fields.push_back(*field);
    };
    // A report may have no prompt manager, and then the linked columns are all there is.
    if (!prompts)
        return fields;
    for (const PromptValueSource& source : prompts->getObjects<PromptValueSource>()) {
        if (!isObjectUri(source.uri))
            continue;
        for (const PromptSourceLevel& level : source.levels) {
            add(level.value);
            add(level.description);
        }
    }
    return fields;
}

// --- Following changes

// A mapping covers only the columns that the report uses. Others are looked for under their old name.
static std::optional<DBDatabaseField> findReboundField(
    const KTString& column, const DBSourceContext& context, const DBTableChange& change)
{
    // A column that the mapping dropped counts as lost, even if the new table has one of the same
    // name.
    std::optional<DBDatabaseField> old = change.oldTable->findField(column);
    if (!old || std::ranges::count(change.mapping->dropped, *old) > 0)
        return std::nullopt;
    const auto& mapped = change.mapping->mapped;
    auto pair = std::ranges::find_if(mapped, [&](const auto& each) { return each.first == *old; });
    // If the mapping has only the pair ID and CustomerID, a level on ID is looked for as
    // CustomerID, and one on City still as City, both in the new table.
    return context.findField(change.newTableName, pair == mapped.end() ? column : pair->second.getName());
}

static bool deriveSourceField(PromptSourceField& field, const DBSourceContext& context, const DBTableChange& change)
{
    // An empty table name in the change concerns no field. Without this test it would match a
    // field whose own table name is empty.
    const bool isConcerned = !change.tableName.isEmpty() && field.table.equalsNoCase(change.tableName);
    // A field of the changed table follows the mapping, or keeps its column name in the new table
    // if there is none. A field of another table must still be found under its present names.
    std::optional<DBDatabaseField> found = isConcerned && change.mapping
        ? findReboundField(field.column, context, change)
        : context.findField(isConcerned ? change.newTableName : field.table, field.column);
    // The names are taken over as the context has them. If nothing is found, the field stays
    // unchanged.
    if (found)
        field = {found->getTableName(), found->getName()};
    return found.has_value();
}

std::optional<std::vector<PromptSourceLevel>> deriveListOfValuesDefinition(
    std::vector<PromptSourceLevel> levels, const DBSourceContext& context, const DBTableChange& change)
{
    // All or nothing: one lost column gives up the whole source. The levels are the function's own
    // copy, so the caller's remain intact when a later level fails. A level without a description
    // is valid.
    for (PromptSourceLevel& level : levels) {
        if (!deriveSourceField(level.value, context, change)
            || (!level.description.column.isEmpty() && !deriveSourceField(level.description, context, change)))
            return std::nullopt;
    }
    return levels;
}

void updateListOfValuesSources(DBDatabaseDefinition& database, const DBTableChange& change)
{
    PromptManager* prompts = database.getOwner().getPromptManager();
    if (!prompts || prompts->getObjects<PromptValueSource>().empty())
        return;
    const DBSourceContext context = buildReportObjectSourceContext(database);
    std::vector<KTString> lost;
    for (const PromptValueSource& source : prompts->getObjects<PromptValueSource>()) {
        if (!isObjectUri(source.uri))
            continue;
        // The loop gives only const access, so the source is looked up again by its URI to be
        // changed.
        if (auto levels = deriveListOfValuesDefinition(source.levels, context, change))
            prompts->find<PromptValueSource>(source.uri)->levels = std::move(*levels);
        else
            lost.push_back(source.uri);
    }
    // Lost sources were only noted above, so the cleanup can't disturb the loop over the sources.
    // Their groups are given the invalid URI first, and no group names a source any more when it
    // is cleaned up.
    for (const KTString& uri : lost) {
        for (const PromptGroup& group : prompts->getObjects<PromptGroup>()) {
            if (group.sourceUri.equalsNoCase(uri))
                prompts->find<PromptGroup>(group.uri)->sourceUri = invalidPromptUri;
        }
        prompts->cleanupLOVDataSource(uri);
    }
}
