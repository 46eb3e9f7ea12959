#pragma once

#include "query/QETable.h"

// The values of both enumerations come from the report engine and are stored in sessions.
enum class QELinkOperator : std::uint32_t {
    equal = 4,
    notEqual = 8,
    less = 16,
    lessOrEqual = 32,
    greater = 64,
    greaterOrEqual = 128,
};

enum class QEJoin : std::uint32_t {
    inner = 1,
    leftOuter = 2,
    rightOuter = 4,
    fullOuter = 8,
    // The look-up modes of old file databases. Each is treated as a left outer join.
    lookupParallel = 64,
    lookupSeries = 128,
    lookupProduct = 256,
    together = 512, // the tables belong to one source; no condition
};

// Joins two tables by one field of each. Several links between the same tables must all be satisfied.
class QETableLink final : public QEObject {
public:
    QETableLink(QERef<QETableField> from, QERef<QETableField> to, QELinkOperator = QELinkOperator::equal,
        QEJoin = QEJoin::inner, std::uint32_t flags = 1);

    QETableField& getFromField() const { return *m_from; }
    QETableField& getToField() const { return *m_to; }
    void setFromField(QERef<QETableField> field) { m_from = std::move(field); }
    void setToField(QERef<QETableField> field) { m_to = std::move(field); }
    QETable& getFromTable() const { return m_from->getTable(); }
    QETable& getToTable() const { return m_to->getTable(); }

    QELinkOperator getOperator() const { return m_operator; }
    QEJoin getJoin() const { return m_join; }
    void setJoin(QEJoin join) { m_join = join; }
    std::uint32_t getFlags() const { return m_flags; } // stored for the report engine, not interpreted
    void setFlags(std::uint32_t flags) { m_flags = flags; }

private:
    QERef<QETableField> m_from;
    QERef<QETableField> m_to;
    QELinkOperator m_operator;
    QEJoin m_join;
    std::uint32_t m_flags;
};
