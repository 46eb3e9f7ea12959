/*
 * Pairs the columns of a report's table with those of the table that takes its place, and lists
 * the ones that find no partner. mapFieldsByName gathers the columns in use, matches them by its
 * own rules, and asks the user or the host only if some are left over. mapFieldsByPosition ignores
 * names and types altogether. keepNeededColumns is the step after a mapping: it moves dropped
 * columns back to the mapped ones, if necessary by adding columns to the new table.
 * checkTableFields makes no mapping and only tells whether the two tables differ in a way that
 * concerns the report.
 */
#include "data/tables/DBFieldMapping.h"

#include "data/DBDatabaseDefinition.h"
#include "data/DBDialogs.h"
#include "data/parameters/DBListOfValues.h"
#include "query/QEAliasNames.h"
#include "query/run/QEQueryBurst.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"

// --- The matching rules

bool areTypesCompatible(DBTypeMatch match, RDValueType reportType, RDValueType databaseType)
{
    // The rule isn't symmetric: a memo field accepts a text column, but a text field doesn't
    // accept a memo column. Numeric types are interchangeable.
    if (match == DBTypeMatch::strict) {
        return reportType == databaseType || (isMemoType(reportType) && isTextType(databaseType))
            || (isNumericType(reportType) && isNumericType(databaseType));
    }
    // Even loose matching pairs a blob only with a blob.
    if (reportType == RDValueType::blob || databaseType == RDValueType::blob)
        return reportType == databaseType;
    // What remains to be refused is a memo column for a field that isn't a memo. A numeric field,
    // for example, may get a text column that is no memo.
    return isMemoType(reportType) || !isMemoType(databaseType);
}

// Drivers differ in how they quote names and how they name unnamed expressions.
static bool namesMatch(const KTString& reportName, const KTString& name)
{
    if (reportName.equalsNoCase(name))
        return true;
    const std::u16string_view text = reportName;
    // Only the report's name is stripped, so "[Unit Price]" matches a column "Unit Price", but not
    // the other way round. A name of two characters, such as "[]", has nothing between its quotes
    // and is left alone.
    for (const std::u16string_view quotes : {u"[]", u"\"\"", u"``"}) {
        if (text.size() > 2 && text.front() == quotes[0] && text.back() == quotes[1])
            return name.equalsNoCase(text.substr(1, text.size() - 2));
    }
    constexpr std::u16string_view oldPrefix = u"(expression)";
    constexpr std::u16string_view newPrefix = u"expression";
    // What follows the two prefixes must agree, so "(expression)3" matches "expression3" but not
    // "expression4". The prefix tests come first because substr throws if the text is shorter than
    // the prefix.
    return reportName.startsWith(oldPrefix, KTCase::ignore) && name.startsWith(newPrefix, KTCase::ignore)
        && name.mid(newPrefix.size()).equalsNoCase(text.substr(oldPrefix.size()));
}

// A source name identifies a column on its own only where the column is known under another name.
static bool sourceNamesMatch(const QEField& reportField, const QEField& candidate)
{
    // The caller doesn't compare types for a match by source name. If both columns are simply
    // called by their source name, the match by name has already judged them, and accepting them
    // here would bypass its type test. A field "Total" with the source "amt" does match a column
    // "amt" with that source.
    const KTString& source = reportField.getSourceName();
    return !source.isEmpty() && source.equalsNoCase(candidate.getSourceName())
        && !(source.equalsNoCase(reportField.getName()) && source.equalsNoCase(candidate.getName()));
}

// What a command computes counts as a text of any length until a row has told its type.
static bool mayLackType(const DBDatabaseField& field)
{
    // All three signs must be present. For such a column the caller skips the type test, since the
    // type in the report may only be a placeholder.
    const QEField& column = field.getEngineField();
    return field.getEngineTable().getKind() == QETableKind::command && column.getType() == QEType::string
        && column.getLength() == qe::longestText;
}

// Whether the candidate is another column of the field's table. PostgreSQL can have both "Name" and "name" in one, and
// "select * from a join b" two with one name, of which either may be gone.
static bool isOfTwin(const QETableField& field, const QETableField& candidate)
{
    // The source names are compared exactly here, but the names without regard to case. If the old
    // table has "Name" and "name", the candidate "name" is refused for the field "Name", because
    // its source is that of the other column. Otherwise the field would silently show the other
    // column's data.
    const KTString& source = candidate.getSourceName();
    if (field.getSourceName() == source && field.getName().equalsNoCase(candidate.getName()))
        return false;
    return std::ranges::any_of(field.getTable().getFields(), [&](const QETableField* other) {
        return other != &field && other != &candidate && other->getSourceName() == source;
    });
}

// Goes over the candidates twice: first by name with a type test, then by source name without one.
// The first hit wins, so the order of the candidates counts. A candidate isn't used up, and
// several fields can get the same one. The field ends up in exactly one of the two lists of the
// mapping.
static void autoMatchField(const DBDatabaseField& field, DBTypeMatch match, std::span<const DBDatabaseField> candidates,
    DBFieldMapping& mapping)
{
    const QETableField& column = field.getEngineField();
    auto partner = std::ranges::find_if(candidates, [&](const DBDatabaseField& candidate) {
        return namesMatch(column.getName(), candidate.getEngineField().getName())
            && !isOfTwin(column, candidate.getEngineField())
            && (mayLackType(field) || areTypesCompatible(match, field.getValueType(), candidate.getValueType()));
    });
    if (partner == candidates.end()) {
        partner = std::ranges::find_if(candidates, [&](const DBDatabaseField& candidate) {
            return sourceNamesMatch(column, candidate.getEngineField())
                && !isOfTwin(column, candidate.getEngineField());
        });
    }
    if (partner == candidates.end())
        mapping.dropped.push_back(field);
    else
        mapping.mapped.emplace_back(field, *partner);
}

// A pair that was chosen by index and has incompatible types drops the field. There is no second
// attempt by name.
static void pairIfCompatible(const DBDatabaseField& field, const DBDatabaseField& partner, DBFieldMapping& mapping)
{
    if (areTypesCompatible(DBTypeMatch::loose, field.getValueType(), partner.getValueType()))
        mapping.mapped.emplace_back(field, partner);
    else
        mapping.dropped.push_back(field);
}

DBFieldMapping autoMapFields(std::span<const DBDatabaseField> reportFields, std::span<const DBDatabaseField> candidates)
{
    DBFieldMapping mapping;
    for (const DBDatabaseField& field : reportFields)
        autoMatchField(field, DBTypeMatch::strict, candidates, mapping);
    return mapping;
}

// The indexes may be fewer than the fields. With {2, -1} for three fields and four candidates, the
// first field gets candidates[2], and the other two are matched by name. That match is loose,
// unlike the one in autoMapFields.
DBFieldMapping mapFieldsByIndexes(std::span<const DBDatabaseField> reportFields,
    std::span<const DBDatabaseField> candidates, std::span<const std::int32_t> indexes)
{
    DBFieldMapping mapping;
    for (std::size_t i = 0; i < reportFields.size(); ++i) {
        if (i < indexes.size() && indexes[i] >= 0 && indexes[i] < std::ssize(candidates))
            pairIfCompatible(reportFields[i], candidates[static_cast<std::size_t>(indexes[i])], mapping);
        else
            autoMatchField(reportFields[i], DBTypeMatch::loose, candidates, mapping);
    }
    return mapping;
}

// --- The columns of a report's table

static bool contains(std::span<const DBDatabaseField> fields, const DBDatabaseField& field)
{
    return std::ranges::find(fields, field) != fields.end();
}

// Returns the columns that the report uses or that links join.
static std::vector<DBDatabaseField> getFieldsToMap(const DBDatabaseTable& table)
{
    // The used fields come first, then those of the links, beginning with the last link. The user
    // or host is offered the columns in this order, and the indexes that a host returns count
    // along it. Each column is listed once, however many links join it.
    std::vector<DBDatabaseField> fields;
    auto add = [&](const DBDatabaseField& field) {
        if (&field.getEngineTable() == &table.getEngineTable() && !contains(fields, field))
            fields.push_back(field);
    };
    std::ranges::for_each(table.getOwner().getUsedFields(), add);
    for (const DBTableLink& link : table.getOwner().getLinks() | std::views::reverse) {
        add(link.getSourceField());
        add(link.getDestinationField());
    }
    return fields;
}

namespace {

// Makes the report refuse changes as it does during a job, unless one is running already.
class ChangeBar {
public:
    // The pointer stays null if a document isn't idle, and the destructor then leaves alone the
    // run that somebody else began.
    explicit ChangeBar(RDReportDocument& main)
        : m_main(std::ranges::all_of(main.getAllDocuments(), &RDReportDocument::isIdle) ? &main : nullptr)
    {
        if (m_main)
            m_main->beginRun();
    }
    ChangeBar(const ChangeBar&) = delete;
    ~ChangeBar()
    {
        if (m_main)
            m_main->endRun();
    }

private:
    RDReportDocument* m_main;
};

} // namespace

// The host must not remove or move tables in its handler, because the change that is being collected refers to them.
static KTResult<std::optional<std::vector<std::int32_t>>> askHost(
    const DBDatabaseTable& table, std::span<const DBDatabaseField> fields, std::span<const DBDatabaseField> candidates)
{
    // The listener belongs to the main report, so the tables of a subreport are asked about there
    // too.
    RDReportDocument& main = table.getOwner().getOwner().getReportDocument().getMainReport();
    auto* listener = dynamic_cast<DBFieldMappingListener*>(main.getProxy());
    // An empty answer isn't a failure: the caller keeps the automatic mapping.
    if (!listener)
        return std::optional<std::vector<std::int32_t>>();
    // Must live until mapFields has returned, since the host's code runs inside that call.
    const ChangeBar bar(main);
    return listener->mapFields(table.getName(), fields, candidates);
}

KTResult<DBFieldMapping> mapFieldsByName(const DBDatabaseTable& oldTable, const DBDatabaseTable& newTable)
{
    const DBDatabaseDefinition& definition = oldTable.getOwner();
    std::vector<DBDatabaseField> fields = getFieldsToMap(oldTable);
    // A parameter's list of values can read columns that no field or link uses. They need partners
    // as well, or the list would lose its source.
    for (const DBDatabaseField& field : getListOfValuesFields(oldTable)) {
        if (!contains(fields, field))
            fields.push_back(field);
    }
    std::vector<DBDatabaseField> candidates = newTable.getAllFields();
    DBFieldMapping mapping = autoMapFields(fields, candidates);
    if (!mapping.dropped.empty())
        QELookUps::leaveAllBut(nullptr); // Others can write to a data file while the user decides.
    // The answer replaces the whole mapping, including the pairs that were found automatically,
    // which are passed in as a proposal.
    if (!mapping.dropped.empty() && definition.fieldMappingType == vxPromptFieldMapping)
        mapping = TRY(askUserForMapping(oldTable, newTable, fields, mapping));
    if (!mapping.dropped.empty() && definition.fieldMappingType == vxEventFieldMapping) {
        // Here too the answer replaces everything. Both arrays must be the ones that the host was
        // shown, because its indexes refer to their order.
        if (const auto indexes = TRY(askHost(oldTable, fields, candidates)))
            mapping = mapFieldsByIndexes(fields, candidates, *indexes);
    }

    // Unused formulas and hosts may refer to further columns. Nobody is asked about those.
    for (const RDDatabaseFieldDefinition* field : oldTable.getReportFields()) {
        // Without this, the fields would be in neither list, and DBStructureChange would delete
        // them for want of a partner even where the new table has their column.
        if (const DBDatabaseField& column = *DBDatabaseField::of(*field); !contains(fields, column))
            autoMatchField(column, DBTypeMatch::strict, candidates, mapping);
    }
    return mapping;
}

// The types aren't compared. If the old table has four columns and the new one three, the fourth
// is dropped; surplus columns of the new table are ignored.
DBFieldMapping mapFieldsByPosition(const DBDatabaseTable& oldTable, const DBDatabaseTable& newTable)
{
    DBFieldMapping mapping;
    std::size_t position = 0;
    for (const DBDatabaseField& field : oldTable.getAllFields()) {
        if (std::optional<DBDatabaseField> partner = newTable.getFieldAt(position++))
            mapping.mapped.emplace_back(field, *partner);
        else
            mapping.dropped.push_back(field);
    }
    return mapping;
}

bool isColumnNeeded(const DBDatabaseTable& table, const DBDatabaseField& column, DBNeed need)
{
    // The report may have no field for the column, for example if only a link joins it. Links and
    // lists of values count for both kinds of need, so `need` only decides which question the
    // field is asked.
    const auto* field = table.getOwner().getOwner().getFieldManager().findDatabaseField(column);
    auto isLinked = [&](const DBTableLink& link) {
        return link.getSourceField() == column || link.getDestinationField() == column;
    };
    return (field && (need == DBNeed::ofRun ? field->isUsed() : field->isNeeded()))
        || std::ranges::any_of(table.getOwner().getLinks(), isLinked) || contains(getListOfValuesFields(table), column);
}

void keepNeededColumns(const DBDatabaseTable& oldTable, QETable& newTable, DBFieldMapping& mapping)
{
    // The list is emptied first and filled again in the loop with the columns that still have no
    // partner.
    for (const DBDatabaseField& column : std::exchange(mapping.dropped, {})) {
        const QETableField& old = column.getEngineField();
        // Fetched anew for each column, because addField below changes the table's fields and
        // could leave an older span dangling.
        const std::span<QETableField* const> candidates = newTable.getFields();
        // Types don't matter here. A column that autoMatchField refused for its type is accepted
        // now, as the report would otherwise lose it.
        auto found = std::ranges::find_if(candidates, [&](const QETableField* each) {
            return namesMatch(old.getName(), each->getName()) && !isOfTwin(old, *each);
        });
        QETableField* partner = found == candidates.end() ? nullptr : *found;
        // The new table may already have a column of this name that isOfTwin has just refused, so
        // the added one may need another name. Its source name remains the old one, by which later
        // mappings can recognize the column.
        if (!partner && isColumnNeeded(oldTable, column, DBNeed::ofReport)) {
            const KTString name =
                makeFreeName(old.getName(), [&](const KTString& each) { return newTable.findField(each) != nullptr; });
            partner = &newTable.addField(name, old.getType(), old.getLength());
            partner->setSourceName(old.getSourceName());
            partner->setMadeText(old.isMadeText());
            partner->setDescription(old.getDescription());
        }
        if (partner)
            mapping.mapped.emplace_back(column, DBDatabaseField(oldTable.getOwner(), *partner));
        else
            mapping.dropped.push_back(column);
    }
}

// `field` is either a field definition of the report or a column. A changed length alone counts as
// another type.
static bool hasOtherType(const auto& field, const DBDatabaseField& partner)
{
    return partner.getValueType() != field.getValueType() || partner.getValueSize() != field.getValueSize();
}

// Columns are looked up by findField alone, without the rules for quotes and source names above.
// The first difference ends the check, so the result has one bit at most, even if one column is
// gone and another has changed.
std::uint32_t checkTableFields(const DBDatabaseTable& oldTable, const DBDatabaseTable& newTable)
{
    const RDFieldManager& manager = oldTable.getOwner().getOwner().getFieldManager();
    std::vector<const RDDatabaseFieldDefinition*> checked;
    for (const DBDatabaseField& field : getFieldsToMap(oldTable)) {
        std::optional<DBDatabaseField> partner = newTable.findField(field.getName());
        if (!partner)
            return QETableChanges::fieldsRemoved;
        const RDDatabaseFieldDefinition* definition = manager.findDatabaseField(field);
        // The definition has the type that the report works with, so it goes before the old
        // table's column. A column that is only linked may have no definition and is compared
        // itself.
        if (definition ? hasOtherType(*definition, *partner) : hasOtherType(field, *partner))
            return QETableChanges::typeChanged;
        checked.push_back(definition);
    }
    // A field that nothing uses now may be put to use again.
    for (const RDDatabaseFieldDefinition* field : oldTable.getReportFields()) {
        if (std::ranges::count(checked, field) > 0)
            continue;
        std::optional<DBDatabaseField> partner = newTable.findField(DBDatabaseField::of(*field)->getName());
        // A missing column isn't reported here, since nothing in use depends on it.
        if (partner && hasOtherType(*field, *partner))
            return QETableChanges::typeChanged;
    }
    return 0;
}
