/*
 * Collects changes to the tables of one or more database definitions and makes them together. The
 * collecting methods do the checks that can refuse a change, and record pointers to tables, which
 * must stay valid until commit. commit then applies renamings, replacements, removals, additions
 * and links in this order, and updates the parameters last. Names tie these steps together:
 * fields, formulas, parameter values and lists of values find a table by its alias, so new tables
 * get their final alias while they are being collected.
 */
#include "data/tables/DBStructureChange.h"

#include "data/DBErrors.h"
#include "data/parameters/DBListOfValues.h"
#include "data/reading/DBSQLStatement.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/database.h"
#include "query/QEAliasNames.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

using Relation = DBDatabaseTable::Relation;

static RDFieldManager& getFieldManager(const DBDatabaseTable& table)
{
    return table.getOwner().getOwner().getFieldManager();
}

// --- Names in SQL that the report's author wrote

static std::optional<KTString> renameInSQL(
    const KTString& text, const DBDatabaseTable& table, const KTString& oldName, const KTString& newName)
{
    // Without a session the default dialect is used. checkNamesInSQL logs on beforehand for this
    // reason.
    const QESession* session = table.getEngineTable().getConnection().getSession();
    return renameTableInSQL(text, session ? session->getDatabase().getDialect() : QEDialect(), oldName, newName);
}

// Fails and tells which text can't follow the table.
static KTCode checkNamesInSQL(const DBDatabaseTable& table, const KTString& newName)
{
    // The quick search spares a logon if the alias doesn't occur at all. It may also hit a text
    // literal or part of a longer name, so only renameInSQL decides.
    auto check = [&](const KTString& text, const KTString& where) -> KTCode {
        if (text.findIgnoringCase(table.getName()) < 0)
            return success;
        // Databases differ in what is a text and what a name.
        TRY(mapped(table.getEngineTable().getConnection().logOn()));
        return renameInSQL(text, table, table.getName(), newName) ? success
                                                                  : KTRStoreError(codes::tableNamedInSQL, {}, where);
    };
    for (const auto* expression : getFieldManager(table).getFields<RDSQLExpressionFieldDefinition>())
        TRY(check(expression->getText(), expression->getFormulaForm()));
    const KTString ofHost = u"SQLQueryString";
    const auto& [from, where, orderBy] = table.getOwner().sqlOverrides;
    if (from.isSet) // which gives the tables their names
        return KTRStoreError(codes::tableNamedInSQL, {}, ofHost);
    TRY(check(where.text, ofHost));
    return check(orderBy.text, ofHost);
}

// --- Collecting

void DBStructureChange::involve(DBDatabaseDefinition& definition)
{
    // Each definition is listed once, because commit opens its report and updates its fields once
    // per entry.
    if (std::ranges::find(m_definitions, &definition) == m_definitions.end())
        m_definitions.push_back(&definition);
}

// Looks at the definition as it is now and also at what has been collected. The present alias of a
// table that is to be renamed or removed still counts as taken.
bool DBStructureChange::isAliasTaken(const DBDatabaseDefinition& definition, const KTString& alias) const
{
    auto isAdded = [&](const Addition& each) {
        return each.definition == &definition && each.table->getName().equalsNoCase(alias);
    };
    auto isRenamed = [&](const Renaming& each) {
        return &each.table->getOwner() == &definition && each.alias.equalsNoCase(alias);
    };
    return definition.findTable(alias) || std::ranges::any_of(m_additions, isAdded)
        || std::ranges::any_of(m_renamings, isRenamed);
}

KTString DBStructureChange::makeFreeAlias(const DBDatabaseDefinition& definition, const KTString& base) const
{
    return makeFreeName(base, [&](const KTString& alias) { return isAliasTaken(definition, alias); });
}

void DBStructureChange::add(
    DBDatabaseDefinition& definition, QERef<QETable> table, std::span<const DBParameterInfo> given)
{
    // The name is settled now and not in commit, so that the next call sees it. If two tables of
    // the same name are added, the second gets another alias.
    table->forceName(makeFreeAlias(definition, table->getName()));
    m_additions.push_back({&definition, std::move(table), given});
    involve(definition);
}

void DBStructureChange::addLink(DBDatabaseDefinition& definition, QERef<QETableLink> link)
{
    m_links.emplace_back(&definition, std::move(link));
    involve(definition);
}

KTCode DBStructureChange::rename(DBDatabaseTable& table, const KTString& alias)
{
    // A table may be given a name by which it is already found itself. Only a name that belongs to
    // another table is refused.
    if (table.getOwner().findTable(alias) != &table && isAliasTaken(table.getOwner(), alias))
        return KTRStoreError(codes::aliasInUse, {}, alias);
    if (!isValidAliasName(alias))
        return KTRStoreErrorAt(KTString::fromMessage(codes::aliasCharacters, {alias}), codes::invalidDatabaseArgument);
    // Comes before anything is recorded, so a refused renaming leaves no trace in the collected
    // change.
    TRY(checkNamesInSQL(table, alias));
    m_renamings.push_back({&table, table.getName(), alias});
    involve(table.getOwner());
    return success;
}

// Returns the alias that the table will have after commit: that of a renaming already collected,
// the present one if it is valid, or else a new one, for which a renaming is recorded. This one is
// made without the check of SQL texts that rename does.
KTString DBStructureChange::repairAlias(DBDatabaseTable& table)
{
    if (auto renaming = std::ranges::find(m_renamings, &table, &Renaming::table); renaming != m_renamings.end())
        return renaming->alias;
    KTString alias = makeValidAliasName(table.getName());
    if (alias == table.getName())
        return alias;
    m_renamings.push_back({&table, table.getName(), makeFreeAlias(table.getOwner(), alias)});
    involve(table.getOwner());
    return m_renamings.back().alias;
}

// With this driver, removing a table leaves those below it in the report.
static bool keepsChildren(const DBDatabaseTable& table) { return table.getConnectionInfo().usesDriver(db::xmlDriver); }

// Whether a table has moved to another place in its database, or has another name than in the one that it comes from.
static bool hasMoved(const QETable& from, const QETable& to)
{
    const QETableInfo& old = from.getPlace();
    const QETableInfo& place = to.getPlace();
    // Within one connection the place is compared exactly. Between databases, case doesn't count,
    // and qualifiers do only if both sides have them: "dbo" and "Orders" in one and a plain
    // "ORDERS" in the other are the same place.
    if (&from.getConnection() == &to.getConnection() && from.isLocated())
        return old.name != place.name || old.qualifiers != place.qualifiers;
    return !old.name.equalsNoCase(place.name)
        || (!old.qualifiers.empty() && !place.qualifiers.empty() && old.qualifiers != place.qualifiers);
}

KTCode DBStructureChange::replace(
    DBDatabaseTable& table, QERef<QETable> newTable, Mapping kind, std::span<const DBParameterInfo> given)
{
    // The first replacement of a table wins; a later one is ignored and reported as a success.
    if (std::ranges::find(m_replacements, &table, &Replacement::table) != m_replacements.end())
        return success;
    // An edited FROM clause names the table's old place itself, so it can't follow a move.
    if (hasMoved(table.getEngineTable(), *newTable))
        TRY(table.getOwner().refuseIfFromIsEdited());
    // The new table bears the present alias during the mapping. Its final one is set below, once
    // nothing can fail any more.
    newTable->forceName(table.getName());
    // Only lends the new table the interface that the mapping functions expect. It shares the
    // engine table and isn't added to the report.
    const DBDatabaseTable holder(table.getOwner(), newTable);
    DBFieldMapping mapping =
        kind == Mapping::byPosition ? mapFieldsByPosition(table, holder) : TRY(mapFieldsByName(table, holder));
    auto isNeeded = [&](const DBDatabaseField& column) { return isColumnNeeded(table, column, DBNeed::ofRun); };
    // A run can't do without a column that it reads, so it fails here. This must precede
    // keepNeededColumns, which takes such columns out of the dropped ones.
    if (auto missing = std::ranges::find_if(mapping.dropped, isNeeded); isForRun && missing != mapping.dropped.end())
        return KTRStoreError(codes::columnMissing, {}, table.getName() + u"." + missing->getName());
    keepNeededColumns(table, *newTable, mapping);
    // apply(const Renaming&) renames only the engine table that is in the report at that time. The
    // new one has to get the same alias here, or the two would differ after the exchange.
    newTable->forceName(repairAlias(table));
    m_replacements.push_back({&table, std::move(newTable), std::move(mapping), kind, given});
    involve(table.getOwner());
    return success;
}

KTCode DBStructureChange::remove(DBDatabaseTable& table, DBDatabaseDefinition::Force force)
{
    std::vector<DBDatabaseTable*> tables;
    for (const auto& other : table.getOwner().getTableList()) {
        // Relation::any gives the topmost table, so only a table at the top of its hierarchy takes
        // those below it along.
        if (!keepsChildren(table) && other->findParentTable(Relation::any) == &table)
            tables.push_back(other.get());
    }
    tables.push_back(&table);
    // All tables are checked before the first is recorded. If a child is in use, its parent isn't
    // removed either.
    for (const DBDatabaseTable* each : tables) {
        if (force == DBDatabaseDefinition::Force::no && each->isUsed())
            return KTRStoreError(codes::tableInUse, {}, each->getName());
    }
    for (DBDatabaseTable* each : tables) {
        if (std::ranges::find(m_removals, each) == m_removals.end())
            m_removals.push_back(each);
    }
    involve(table.getOwner());
    return success;
}

// --- Applying

// A formula that no longer compiles keeps its own error, which the next check or run reports.
static void ignoreFailure(KTCode code)
{
    if (code.failed())
        KTRIgnoreError();
}

void DBStructureChange::apply(const Renaming& renaming)
{
    DBDatabaseTable& table = *renaming.table;
    const KTString& oldAlias = renaming.oldAlias;
    // A text in which the table can't be renamed stays as it is.
    auto rename = [&](const KTString& sql) { return renameInSQL(sql, table, oldAlias, renaming.alias).value_or(sql); };
    for (auto* expression : getFieldManager(table).getFields<RDSQLExpressionFieldDefinition>())
        expression->setText(rename(expression->getText()));
    for (DBSQLOverride* clause : {&table.getOwner().sqlOverrides.where, &table.getOwner().sqlOverrides.orderBy})
        clause->text = rename(clause->text);
    table.getEngineTable().forceName(renaming.alias);
    // Value sets are found by the table's name. With the old one, the values given for a procedure
    // would be lost to it.
    for (auto& set : table.getOwner().m_parameterValueSets) {
        if (set.tableName.equalsNoCase(oldAlias))
            set.tableName = renaming.alias;
    }
    ignoreFailure(getFieldManager(table).renameInFormulas({RDRenaming::What::table, oldAlias, renaming.alias}));
    updateListOfValuesSources(table.getOwner(), {oldAlias, renaming.alias});
}

void DBStructureChange::applyRenamings()
{
    std::size_t begun = 0;
    KTAtEnd undo([&] { // Memory has ended, and some formulas have the new name, some the old one.
        while (begun > 0) {
            // The two aliases change places, which turns the renaming back.
            const auto& [table, oldAlias, alias] = m_renamings[--begun];
            apply(Renaming {table, alias, oldAlias});
        }
    });
    while (begun < m_renamings.size())
        apply(m_renamings[begun++]);
    undo.dismiss();
}

using Partners = std::unordered_map<const QETableField*, const DBDatabaseField*>;

// Deleting a field may delete others, so the columns are collected first.
static void deleteFieldsWithoutPartner(const DBDatabaseTable& table, const Partners& partners)
{
    std::vector<DBDatabaseField> columns;
    for (const RDDatabaseFieldDefinition* field : table.getReportFields()) {
        // With an empty map, as applyRemoval passes it, this collects the columns of all the
        // table's fields.
        if (const DBDatabaseField& column = *DBDatabaseField::of(*field); !partners.contains(&column.getEngineField()))
            columns.push_back(column);
    }
    for (const DBDatabaseField& column : columns) {
        getFieldManager(table).clearParameterLinksToField(column);
        getFieldManager(table).deleteDatabaseField(column);
    }
}

using NewColumns = std::vector<std::pair<RDDatabaseFieldDefinition*, DBDatabaseField>>;

// Fields and formula texts are found by name. Names that change go through temporary ones, so that two columns can
// exchange theirs.
static void rebindFields(const DBDatabaseTable& table, const NewColumns& newColumns, bool renamesInItems)
{
    RDFieldManager& manager = getFieldManager(table);
    auto remap = [&](const DBDatabaseField& from, const DBDatabaseField& to) {
        ignoreFailure(manager.remapDatabaseField(from, std::make_shared<DBDatabaseField>(to), renamesInItems));
    };
    // Holds the temporary columns only while this function runs. It bears the table's own name, so
    // only the column part of a name changes on the way.
    auto temporaryTable =
        plat::makeObject<QETable>(&table.getEngineTable().getConnection(), table.getName(), QETableInfo());
    std::vector<std::pair<DBDatabaseField, const DBDatabaseField*>> renamed;
    for (const auto& [field, partner] : newColumns) {
        const DBDatabaseField column = *DBDatabaseField::of(*field);
        const bool keepsName = partner.getName() == column.getName();
        // The first field of the column has already taken the formulas and other uses along. For a
        // further one, only the column needs to be set.
        if (keepsName && manager.findDatabaseField(column) != field) {
            field->setColumn(std::make_shared<DBDatabaseField>(partner)); // the second field of one column
        } else if (keepsName) {
            remap(column, partner);
        } else {
            KTString name;
            // The count keeps the temporary names apart. If A and B change places, A becomes
            // ~mapped0 and B ~mapped1, and only then ~mapped0 becomes B and ~mapped1 becomes A.
            // Renaming A directly to B would leave two columns of one name, which the next step
            // couldn't tell apart.
            name.formatInt32u(static_cast<std::uint32_t>(renamed.size()));
            const QETableField& old = column.getEngineField();
            QETableField& temporary =
                temporaryTable->addField(KTString(u"~mapped") + name, old.getType(), old.getLength());
            remap(column, renamed.emplace_back(DBDatabaseField(table.getOwner(), temporary), &partner).first);
        }
    }
    for (const auto& [temporary, partner] : renamed)
        remap(temporary, *partner);
}

void DBStructureChange::apply(const Replacement& replacement)
{
    DBDatabaseTable& table = *replacement.table;
    DBDatabaseDefinition& definition = table.getOwner();
    Partners partners;
    // The keys are the old columns and the values point into the replacement's mapping, which must
    // not change while they are used.
    for (const auto& [from, to] : replacement.mapping.mapped)
        partners.emplace(&from.getEngineField(), &to);

    // Has to come before the loop below, where partners.at throws for a field whose column has no
    // partner.
    deleteFieldsWithoutPartner(table, partners);
    const bool renamesInItems = replacement.kind == Mapping::byName;
    // Both lists are complete before the first field is touched, since afterwards the fields no
    // longer tell their old columns.
    NewColumns before;
    NewColumns after;
    for (RDDatabaseFieldDefinition* field : table.getReportFields()) {
        const DBDatabaseField& column = *DBDatabaseField::of(*field);
        before.emplace_back(field, column);
        after.emplace_back(field, *partners.at(&column.getEngineField()));
    }
    // If memory ends between two fields, the report would read the table of its first one.
    KTAtEnd undo([&] { rebindFields(table, before, renamesInItems); });
    rebindFields(table, after, renamesInItems);
    undo.dismiss();
    // Links hold columns directly and not by name, so each end is moved to its partner.
    for (const DBTableLink& each : definition.m_links) {
        QETableLink& link = each.getEngineLink();
        if (auto partner = partners.find(&link.getFromField()); partner != partners.end())
            link.setFromField(&partner->second->getEngineField());
        if (auto partner = partners.find(&link.getToField()); partner != partners.end())
            link.setToField(&partner->second->getEngineField());
    }
    // A link that still touches the old table has lost a column and goes. This works only between
    // the two steps around it: the links with partners have moved on, and `table` still stands for
    // the old engine table.
    std::erase_if(definition.m_links, [&](const DBTableLink& link) { return link.touches(table); });
    // The object stays where it is and only its engine table is exchanged, so pointers to it
    // remain valid. `old` is kept for the lists of values, whose sources are translated from the
    // old columns.
    const DBDatabaseTable old = std::exchange(table, DBDatabaseTable(definition, replacement.newTable));
    updateListOfValuesSources(definition, {old.getName(), table.getName(), &old, &replacement.mapping});
}

// The table is destroyed at the end, so whatever needs its name or columns is done before. The
// hidden table has its own pointer and isn't sought in the list of tables.
void DBStructureChange::applyRemoval(DBDatabaseTable& table)
{
    DBDatabaseDefinition& definition = table.getOwner();
    deleteFieldsWithoutPartner(table, {});
    std::erase_if(definition.m_links, [&](const DBTableLink& link) { return link.touches(table); });
    definition.removeParameterValueSet(table.getName());
    updateListOfValuesSources(definition, {.tableName = table.getName()});
    if (definition.m_hiddenTable.get() == &table)
        definition.m_hiddenTable.reset();
    else
        std::erase_if(definition.m_tables, [&](const auto& each) { return each.get() == &table; });
}

void DBStructureChange::applyTables()
{
    applyRenamings();
    for (const Replacement& replacement : m_replacements)
        apply(replacement);
    // applyParameters goes over the replacements again and uses their tables. Those that are
    // removed next would be dangling pointers by then.
    std::erase_if(m_replacements,
        [&](const Replacement& each) { return std::ranges::find(m_removals, each.table) != m_removals.end(); });
    for (DBDatabaseTable* table : m_removals)
        applyRemoval(*table);
    for (const Addition& addition : m_additions)
        addition.definition->m_tables.push_back(
            std::make_unique<DBDatabaseTable>(*addition.definition, addition.table));
    // Links are last because they may join tables that were just added.
    for (const auto& [definition, link] : m_links)
        definition->m_links.emplace_back(*definition, link);
}

// Otherwise the tables would keep their aliases, and adding them again would need others.
void DBStructureChange::undoAdditions(std::span<const RDFieldDefinition* const> formerParameters)
{
    // The tables are recognized by their engine table, since applyTables made separate objects for
    // them.
    for (const auto& [definition, table, given] : m_additions) {
        const DBDatabaseTable added(*definition, table);
        std::erase_if(definition->m_links, [&](const DBTableLink& link) { return link.touches(added); });
        std::erase_if(definition->m_tables, [&](const auto& each) { return each->isSameTable(added); });
    }
    for (const Addition& addition : m_additions) {
        RDFieldManager& manager = addition.definition->getOwner().getFieldManager();
        manager.forEachField(RDFieldKind::promptingVar, RDFieldManager::Which::all, [&](RDFieldDefinition& field) {
            // Whatever wasn't there before commit began was made for the added procedures. The
            // definition lets go of such a field before the manager removes it.
            if (std::ranges::find(formerParameters, &field) == formerParameters.end()) {
                addition.definition->dropParameterField(static_cast<RDPromptingVarFieldDefinition&>(field));
                manager.removeField(field);
            }
            return true;
        });
    }
}

KTCode DBStructureChange::applyParameters()
{
    std::vector<Addition> tables = m_additions;
    // A replaced table takes part only if values were given for it.
    for (const Replacement& replacement : m_replacements) {
        if (!replacement.given.empty())
            tables.push_back({&replacement.table->getOwner(), replacement.newTable, replacement.given});
    }
    // The parameter fields of all tables are brought up to date before the first values are set. A
    // failure at any point returns at once, and commit then takes the additions back.
    for (const auto& [definition, table, given] : tables)
        TRY(definition->updateStoredProcedureParameterFields(*table));
    for (const auto& [definition, table, given] : tables)
        TRY(definition->addParameterValueSet(*table, given));
    for (DBDatabaseDefinition* definition : m_definitions)
        TRY(definition->getOwner().getFieldManager().updateDatabaseFields(false));
    return success;
}

KTCode DBStructureChange::commit()
{
    // Recorded before anything changes, because undoAdditions could not tell new parameters from
    // old ones later. Entries may repeat if a report gets several tables, which does no harm in a
    // search.
    std::vector<const RDFieldDefinition*> formerParameters;
    for (const Addition& addition : m_additions)
        std::ranges::copy(addition.definition->getOwner().getFieldManager().getFields(RDFieldKind::promptingVar),
            std::back_inserter(formerParameters));

    // Formulas are compiled once, at the end. A caller that is changing the structure itself does that later.
    const bool changesFields = !m_renamings.empty() || !m_replacements.empty() || !m_removals.empty();
    std::vector<RDReportDefinition*> begun;
    // Runs twice on the normal path, once by the call below and once at the end of the scope. The
    // test makes the second time do nothing.
    auto end = [&begun] {
        for (RDReportDefinition* owner : begun) {
            if (owner->isChangingStructure())
                ignoreFailure(owner->endChangingReportStructure(RDReportDefinition::KeepPrinter::yes));
        }
    };
    const KTAtEnd endAnyway(end); // also if there is no memory for the change
    // Declared after `endAnyway` and therefore run before it: if an exception passes through, the
    // added tables are gone before the reports end their change.
    KTAtEnd undo([&] { undoAdditions(formerParameters); });
    for (DBDatabaseDefinition* definition : m_definitions) {
        if (RDReportDefinition& owner = definition->getOwner(); changesFields && !owner.isChangingStructure()) {
            // Recorded first, so that `end` also covers a report whose beginning fails halfway.
            // Reports that a caller has already opened aren't listed and stay open.
            begun.push_back(&owner);
            owner.beginChangingReportStructure();
        }
    }
    applyTables();
    end();
    KTCode code = applyParameters();
    // The list can't be empty here, because each method that records a renaming, replacement or
    // removal also involves its definition.
    if (changesFields)
        ignoreFailure(m_definitions.front()->getOwner().getMainReport().updateSubreportParameterLinks());
    // If the parameters fail, only the additions are taken back; renamings, replacements and
    // removals stay.
    if (code.succeeded())
        undo.dismiss();
    return code;
}
