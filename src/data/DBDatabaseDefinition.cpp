// The lists of tables and links, and the look-ups in them.
#include "data/DBDatabaseDefinition.h"

#include "data/connections/DBThreadState.h"
#include "data/tables/DBSmartLink.h"
#include "data/tables/DBStructureChange.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTPaths.h"
#include "messages/database.h"
#include "messages/ktlib.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"
#include "platform/threads/ServerWait.h"
#include "query/QEQuery.h"
#include "query/stored/QESessionFile.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/report/RDMakers.h"

// The folder comes from the main report's path even when the owner is a subreport, so
// m_reportFolder can serve as a fallback while the main report has no database.
DBDatabaseDefinition::DBDatabaseDefinition(RDReportDefinition& owner)
    : m_owner(owner)
    , m_root(&getQueryEngineRoot())
{
    setReportFolder(owner.getReportDocument().getMainReport().getPathName());
}

// The log-off runs in the body because the members are destroyed only after it: the tables, links
// and session owner still exist while the connections close.
DBDatabaseDefinition::~DBDatabaseDefinition() { logon.logOffConnections(); }

KTResult<std::unique_ptr<RDDatabase>> createDatabaseDefinition(RDReportDefinition& owner)
{
    return std::make_unique<DBDatabaseDefinition>(owner);
}

DBDatabaseDefinition& DBDatabaseDefinition::of(const RDReportDefinition& definition)
{
    // The assertion vanishes in builds with NDEBUG, and the cast below is unchecked, so a caller
    // must know that the definition has a database. The cast relies on databases being made as
    // this class, as createDatabaseDefinition does.
    assert(definition.getDatabase());
    return static_cast<DBDatabaseDefinition&>(*definition.getDatabase());
}

KTDoc* DBDatabaseDefinition::getDocument() const { return m_owner.getDocument(); }

Ref<KTProxy> DBDatabaseDefinition::createProxy() { return makeProxy(*this); }

void DBDatabaseDefinition::setReportFolder(const KTString& reportPath)
{
    const plat::PathParts parts = plat::splitPath(keepPath(reportPath, reportPath, {}));
    m_reportFolder = parts.drive + parts.folder;
}

// A subreport isn't told when the file is saved elsewhere.
const KTString& DBDatabaseDefinition::getReportFolder() const
{
    // Without a database in the main report, the folder set at construction or by setReportFolder
    // on this object is used.
    const RDDatabase* main = m_owner.getMainReport().getDatabase();
    return main ? static_cast<const DBDatabaseDefinition*>(main)->m_reportFolder : m_reportFolder;
}

QESessionOwner& DBDatabaseDefinition::getSessionOwner() const
{
    // Subreports share the main report's session owner. Their own m_sessionOwner is used only
    // while the main report has no database.
    const RDDatabase* main = m_owner.getMainReport().getDatabase();
    return main ? *static_cast<const DBDatabaseDefinition*>(main)->m_sessionOwner : *m_sessionOwner;
}

QECancellation& DBDatabaseDefinition::getCancellation() const
{
    // In a job each definition keeps its own cancellation. Outside one, requestCancel() still sets
    // only the object's own, so a request must go to the main report's definition to reach a
    // question that a subreport asks.
    const bool isInJob = m_owner.getReportDocument().isRunning();
    const RDDatabase* main = isInJob ? nullptr : m_owner.getMainReport().getDatabase();
    return main ? *main->getQueryCancellation() : *m_cancellation;
}

KTCode DBDatabaseDefinition::beginQuestion() const
{
    // The clearing comes first and happens even if the next line then fails the question.
    getCancellation().clear();
    return plat::HostCall::isLimited() ? KTRStoreError(codes::userCancelled) : success;
}

VXConvertDateTimeType DBDatabaseDefinition::getDateTimeConversion() const
{
    return m_owner.options.convertDateTimeType;
}

// --- Tables

DBDatabaseTable* DBDatabaseDefinition::getTable(std::size_t index) const
{
    // The index is unsigned, so a -1 that is passed on from findTableIndex becomes a huge number
    // and also gives null.
    return index < m_tables.size() ? m_tables[index].get() : nullptr;
}

KTString DBDatabaseDefinition::getTableName(std::size_t index) const
{
    return index < m_tables.size() ? m_tables[index]->getName() : KTString();
}

std::int32_t DBDatabaseDefinition::findTableIndex(const DBDatabaseTable& table) const
{
    auto found = std::ranges::find_if(m_tables, [&](const auto& each) { return each->isSameTable(table); });
    return found == m_tables.end() ? -1 : static_cast<std::int32_t>(found - m_tables.begin());
}

DBDatabaseTable* DBDatabaseDefinition::findTable(const KTString& name) const
{
    // Both names are trimmed, so " orders " finds "Orders". A blank name matches nothing, not even
    // a table whose name is blank. The null test is for m_hiddenTable, which may not exist.
    auto isMeant = [wanted = KTString(plat::trim(name))](const auto& table) {
        return table && !wanted.isEmpty() && wanted.equalsNoCase(plat::trim(table->getName()));
    };
    // Listed tables take precedence: the hidden one is returned only when none of them has the
    // name.
    if (auto found = std::ranges::find_if(m_tables, isMeant); found != m_tables.end())
        return found->get();
    return isMeant(m_hiddenTable) ? m_hiddenTable.get() : nullptr;
}

KTResult<DBDatabaseTable*> DBDatabaseDefinition::requireTable(const KTString& name) const
{
    if (DBDatabaseTable* table = findTable(name))
        return table;
    return KTRStoreError(codes::tableNotFound, {}, name);
}

KTCode DBDatabaseDefinition::removeTable(const KTString& name, Force force)
{
    // Each TRY returns at the first error, so a removal that is refused never gets to commit().
    DBDatabaseTable* table = TRY(requireTable(name));
    DBStructureChange change;
    TRY(change.remove(*table, force));
    return change.commit();
}

KTCode DBDatabaseDefinition::renameTable(const KTString& oldName, const KTString& newName)
{
    // This test precedes the look-up, so equal names succeed even when no table is called that.
    if (oldName == newName)
        return success;
    DBDatabaseTable* table = TRY(requireTable(oldName));
    DBStructureChange change;
    // The new name is trimmed because findTable ignores surrounding blanks anyway.
    TRY(change.rename(*table, KTString(plat::trim(newName))));
    return change.commit();
}

// --- Fields

std::optional<std::pair<KTString, KTString>> splitQualifiedName(const KTString& name)
{
    // A point wins over a colon wherever they stand: "Orders:Net.Price" gives "Orders:Net" and
    // "Price", while "Orders:Net" gives "Orders" and "Net".
    std::int32_t place = name.find(u".");
    if (place == KTString::notFound)
        place = name.find(u":");
    if (place == KTString::notFound)
        return std::nullopt;
    // The separator itself is dropped. Either part may be empty, as in ".Price".
    return std::pair(name.left(place), name.mid(place + 1));
}

std::optional<DBDatabaseField> DBDatabaseDefinition::findField(
    const KTString& fieldName, const KTString& tableName) const
{
    // With the fallback and exactly one table, tableName is ignored, even if it names something
    // else. As soon as there is a second table, names count again.
    const DBDatabaseTable* table = m_singleTableFallback && m_tables.size() == 1 ? getTable(0) : findTable(tableName);
    return table ? table->findField(fieldName) : std::nullopt;
}

std::optional<DBDatabaseField> DBDatabaseDefinition::findFieldByQualifiedName(const KTString& name) const
{
    // The pair holds the table first, but findField takes the field first.
    auto parts = splitQualifiedName(name);
    return parts ? findField(parts->second, parts->first) : std::nullopt;
}

static RDColumnPtr toColumn(std::optional<DBDatabaseField> field)
{
    // A column that isn't found becomes a null pointer inside a successful result, not an error,
    // so callers of findColumn must test the pointer too.
    return field ? std::make_shared<DBDatabaseField>(*field) : nullptr;
}

KTResult<RDColumnPtr> DBDatabaseDefinition::findColumn(const KTString& table, const KTString& column)
{
    return toColumn(findField(column, table));
}

KTResult<RDColumnPtr> DBDatabaseDefinition::findColumn(const KTString& formulaName)
{
    return toColumn(findFieldByQualifiedName(formulaName));
}

std::vector<DBDatabaseField> DBDatabaseDefinition::getUsedFields() const
{
    std::vector<DBDatabaseField> fields;
    for (auto* field : m_owner.getFieldManager().getFields<RDDatabaseFieldDefinition>()) {
        // Fields that are in use but have no column are left out. Duplicates aren't removed.
        const DBDatabaseField* column = field->isUsed() ? DBDatabaseField::of(*field) : nullptr;
        if (column)
            fields.push_back(*column);
    }
    return fields;
}

// --- Links

std::vector<QERef<QETableLink>> DBDatabaseDefinition::getEngineLinks() const
{
    std::vector<QERef<QETableLink>> links;
    for (const DBTableLink& link : m_links)
        links.emplace_back(&link.getEngineLink());
    return links;
}

std::vector<DBLinkGroup> DBDatabaseDefinition::groupLinksByTables() const
{
    std::vector<DBLinkGroup> groups;
    for (const DBTableLink& link : m_links) {
        // Groups keep the order of their first links. Links A-B, B-C and A-B give two groups: the
        // first and third link, then the second.
        auto group =
            std::ranges::find_if(groups, [&](const DBLinkGroup& each) { return each.isBetweenTablesOf(link); });
        if (group == groups.end())
            groups.emplace_back(link);
        else
            group->addLink(link);
    }
    return groups;
}

KTCode DBDatabaseDefinition::addLink(const DBDatabaseField& from, const DBDatabaseField& to, DBJoin join)
{
    for (const DBDatabaseField* end : {&from, &to}) {
        const DBDatabaseTable* table = findTable(end->getTableName());
        // A matching name isn't enough: the field must belong to the very engine table that is
        // listed now, so one kept from a replaced table of the same name is refused. Both ends are
        // checked before anything is added.
        if (!table || &table->getEngineTable() != &end->getEngineTable())
            return KTRStoreError(codes::tableNotFound, {}, end->getTableName());
    }
    // Appending may move the stored links, so a span from getLinks() mustn't be used afterwards.
    // An equal link that already exists isn't looked for.
    m_links.emplace_back(*this,
        plat::makeObject<QETableLink>(&from.getEngineField(), &to.getEngineField(), join.linkOperator, join.kind));
    return success;
}

void DBDatabaseDefinition::removeLinksBetween(const DBDatabaseTable& a, const DBDatabaseTable& b)
{
    std::erase_if(m_links, [&](const DBTableLink& link) { return link.joins(a, b); });
}

bool DBDatabaseDefinition::hasMultipleLinkPaths() const
{
    // This query serves only to collect the tables of the used fields; it isn't run here.
    auto query = plat::makeObject<QEQuery>();
    for (const DBDatabaseField& field : getUsedFields())
        query->addResultField(&field.getEngineField());
    const DBSmartLink::Links links = getEngineLinks();
    for (const auto& link : links)
        query->addLink(link);
    // A count of 2 means that the links leave two separate groups, and gives true.
    return DBSmartLink::linkTables(query->getTables(), links, DBSmartLink::Linking::none).count > 1;
}

KTString DBDatabaseDefinition::dump() const
{
    KTString out;
    for (const auto& table : m_tables) {
        out += table->getName() + u" = " + table->getQualifiedName() + u" (";
        // Declared inside the loop, so that it is empty again before each table's first field; the
        // exchange below then makes it a comma for the rest.
        std::u16string_view separator;
        for (const QETableField* field : table->getEngineTable().getFields())
            out += KTString(std::exchange(separator, u", ")) + field->getName();
        out += u")\n";
    }
    for (const DBTableLink& link : m_links)
        out += link.getSourceField().getFormulaName() + u" -> " + link.getDestinationField().getFormulaName() + u"\n";
    return out;
}
