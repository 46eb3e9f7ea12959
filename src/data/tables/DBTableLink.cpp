#include "data/tables/DBTableLink.h"

bool DBTableLink::isLookup() const
{
    const QEJoin kind = m_link->getJoin();
    return kind == QEJoin::lookupParallel || kind == QEJoin::lookupSeries || kind == QEJoin::lookupProduct;
}

bool DBTableLink::touches(const DBDatabaseTable& table) const
{
    return &m_link->getFromTable() == &table.getEngineTable() || &m_link->getToTable() == &table.getEngineTable();
}

VXLinkJoinType DBLinkGroup::getJoinType() const
{
    DBJoin first = m_links.front().getJoin();
    auto hasItsOperator = [&](const DBTableLink& link) { return link.getJoin().linkOperator == first.linkOperator; };
    return std::ranges::all_of(m_links, hasItsOperator) ? engineToLinkJoinType(first) : vxJTAdvance;
}
