#pragma once

#include "query/QEField.h"

// Collects columns and SQL expressions without duplicates.
class QEFieldSet {
public:
    void add(QEField*); // for a summary, adds the summarized field; ignores parameters
    void add(const QEQuery&); // its results, groups, sorts and selection

    const std::vector<QERef<QEField>>& getFields() const { return m_fields; }

private:
    void add(const plat::Variant&);
    void add(const QESelection*);

    std::vector<QERef<QEField>> m_fields;
};

// Compares by table alias and field name, so that a field equals its copy.
bool QEIsSameField(const QEField&, const QEField&);
