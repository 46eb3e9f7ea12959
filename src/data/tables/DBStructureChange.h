#pragma once

#include "data/DBDatabaseDefinition.h"
#include "data/tables/DBFieldMapping.h"

// Changes of the tables of a report and its subreports. They are checked as they are collected, which may ask a host
// about field mappings, and nothing happens to the report until commit(). Dropping the object cancels them all.
class DBStructureChange {
public:
    bool isEmpty() const { return m_definitions.empty(); }
    // A replacement may lack columns that the report needs, or have values of another kind in them. The report keeps
    // them, and the next run names what is missing. This is that run: replace() fails and names the first one.
    bool isForRun = false;

    // The engine tables must be verified and belong to nobody else. The given values must outlive this object.
    // Gives the table a free alias.
    void add(DBDatabaseDefinition&, QERef<QETable>, std::span<const DBParameterInfo> given = {});
    void addLink(DBDatabaseDefinition&, QERef<QETableLink>);
    // The new table takes the old one's alias, fields and links. A table is replaced only once.
    enum class Mapping { byName, byPosition };
    KTCode replace(DBDatabaseTable&, QERef<QETable>, Mapping, std::span<const DBParameterInfo> given = {});
    KTCode remove(DBDatabaseTable&, DBDatabaseDefinition::Force); // with the tables below it
    KTCode rename(DBDatabaseTable&, const KTString& alias);
    // Renames the table if its alias has forbidden characters. Returns the alias that it will have.
    KTString repairAlias(DBDatabaseTable&);

    // Applies all changes, without asking a database. It can fail only in updating the report's parameters afterwards.
    KTCode commit();

private:
    struct Addition {
        DBDatabaseDefinition* definition;
        QERef<QETable> table;
        std::span<const DBParameterInfo> given;
    };
    struct Replacement {
        DBDatabaseTable* table;
        QERef<QETable> newTable;
        DBFieldMapping mapping;
        Mapping kind;
        std::span<const DBParameterInfo> given;
    };
    struct Renaming {
        DBDatabaseTable* table;
        KTString oldAlias;
        KTString alias;
    };

    void involve(DBDatabaseDefinition&);
    bool isAliasTaken(const DBDatabaseDefinition&, const KTString&) const;
    KTString makeFreeAlias(const DBDatabaseDefinition&, const KTString& base) const;

    void applyRenamings();
    void applyTables();
    void undoAdditions(std::span<const RDFieldDefinition* const> formerParameters);
    KTCode applyParameters();
    static void apply(const Renaming&);
    static void apply(const Replacement&);
    static void applyRemoval(DBDatabaseTable&);

    std::vector<DBDatabaseDefinition*> m_definitions; // all that change
    std::vector<Renaming> m_renamings;
    std::vector<Replacement> m_replacements;
    std::vector<DBDatabaseTable*> m_removals;
    std::vector<Addition> m_additions;
    std::vector<std::pair<DBDatabaseDefinition*, QERef<QETableLink>>> m_links;
};
