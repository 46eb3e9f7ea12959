#pragma once

#include "query/QEField.h"

// The values are those of the report engine. From 7 on, each odd value is followed by its negation.
enum class QEComparison : std::uint32_t {
    equal = 1, // to one of the values, or within one of the ranges
    notEqual = 2, // to all of the values
    less = 3,
    greaterOrEqual = 4,
    greater = 5,
    lessOrEqual = 6,
    like = 7, // * is any run of characters, ? is one
    notLike = 8,
    startsWith = 9,
    notStartsWith = 10,
    isNull = 11,
    isNotNull = 12,
};

// The filter of a query: a tree of conditions on single fields. When a database can't evaluate a condition by the
// engine's rules, the result may contain extra rows, and isTaken() is false. A matching row is never left out.
class QESelection final : public QEObject {
public:
    enum class Kind : std::uint32_t { all = 1, any = 2, condition = 3 }; // all or any of its children

    explicit QESelection(Kind kind)
        : m_kind(kind)
    {
    }
    // The value is empty, a single value, a QERange, a field to compare with, or an array of these. An empty value
    // matches every row, except with isNull and isNotNull.
    QESelection(QERef<QEField>, QEComparison, plat::Variant value = {});

    Kind getKind() const { return m_kind; }
    const std::vector<QERef<QESelection>>& getChildren() const { return m_children; }
    void add(QERef<QESelection> child) { m_children.push_back(std::move(child)); }

    QEField* getField() const { return m_field.get(); } // this and the next two apply to a condition
    QEComparison getComparison() const { return m_comparison; }
    const plat::Variant& getValue() const { return m_value; }

    // Valid after the query was prepared or run: whether the rows satisfy this node exactly.
    bool isTaken() const { return m_isTaken; }
    void setTaken(bool isTaken) { m_isTaken = isTaken; }
    void leaveOut(); // marks this node and its children as not taken

private:
    Kind m_kind;
    std::vector<QERef<QESelection>> m_children;
    QERef<QEField> m_field;
    QEComparison m_comparison = QEComparison::equal;
    plat::Variant m_value;
    bool m_isTaken = false;
};
