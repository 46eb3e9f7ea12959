#pragma once

#include "data/DBValues.h"
#include "data/tables/DBDatabaseTable.h"

// Joins two tables by one field of each. Copies refer to the same link of the query engine.
class DBTableLink {
public:
    DBTableLink(DBDatabaseDefinition& owner, QERef<QETableLink> link)
        : m_owner(&owner)
        , m_link(std::move(link))
    {
    }

    QETableLink& getEngineLink() const { return *m_link; }
    DBJoin getJoin() const { return {m_link->getOperator(), m_link->getJoin()}; }
    bool isLookup() const; // one of the three look-up joins of file databases

    DBDatabaseField getSourceField() const { return {*m_owner, m_link->getFromField()}; }
    DBDatabaseField getDestinationField() const { return {*m_owner, m_link->getToField()}; }
    DBDatabaseTable getSourceTable() const { return {*m_owner, &m_link->getFromTable()}; }
    DBDatabaseTable getDestinationTable() const { return {*m_owner, &m_link->getToTable()}; }
    bool touches(const DBDatabaseTable&) const;
    bool joins(const DBDatabaseTable& a, const DBDatabaseTable& b) const { return touches(a) && touches(b); }

private:
    DBDatabaseDefinition* m_owner;
    QERef<QETableLink> m_link;
};

// All links between one pair of tables, which hosts see as one table link. It is never empty.
class DBLinkGroup {
public:
    explicit DBLinkGroup(DBTableLink first)
        : m_links {std::move(first)}
    {
    }

    std::span<const DBTableLink> getLinks() const { return m_links; }
    void addLink(DBTableLink link) { m_links.push_back(std::move(link)); }
    DBDatabaseTable getSourceTable() const { return m_links.front().getSourceTable(); }
    DBDatabaseTable getDestinationTable() const { return m_links.front().getDestinationTable(); }
    bool isBetweenTablesOf(const DBTableLink& link) const
    {
        return link.joins(getSourceTable(), getDestinationTable());
    }
    VXLinkJoinType getJoinType() const; // vxJTAdvance if the links have different operators

private:
    std::vector<DBTableLink> m_links;
};
