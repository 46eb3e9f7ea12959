#pragma once

#include "query/QEField.h"

// The columns and SQL expressions that something is made of, each once.
class QEFieldSet {
public:
    void add(QEField*); // of a summary what it is taken of; nothing else counts
    void add(const QEQuery&); // its results, groups, sorts and selection

    const std::vector<QERef<QEField>>& getFields() const { return m_fields; }

private:
    void add(const plat::Variant&);
    void add(const QESelection*);

    std::vector<QERef<QEField>> m_fields;
};

// Tables are known by their names in the report, and fields by theirs in the table.
bool QEIsSameField(const QEField&, const QEField&);
