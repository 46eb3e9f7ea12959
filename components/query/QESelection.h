#pragma once

#include "query/QEField.h"

// The numbers come from the report engine. An odd one from 7 on is followed by its opposite.
enum class QEComparison : std::uint32_t {
    equal = 1, // to one of the values, or within one of the ranges
    notEqual = 2, // to any of them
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

// Which rows a query is to give: a tree of conditions on single fields. Rows that it leaves out may still come when
// the database can't judge as the engine does; isTaken() tells then. Rows that it wants always come.
class QESelection final : public QEObject {
public:
    enum class Kind : std::uint32_t { all = 1, any = 2, condition = 3 }; // of its children

    explicit QESelection(Kind kind)
        : m_kind(kind)
    {
    }
    // The value is empty, one value, a QERange, a field to compare with, or an array of all these. An empty one asks
    // for nothing, except with isNull and isNotNull.
    QESelection(QERef<QEField>, QEComparison, plat::Variant value = {});

    Kind getKind() const { return m_kind; }
    const std::vector<QERef<QESelection>>& getChildren() const { return m_children; }
    void add(QERef<QESelection> child) { m_children.push_back(std::move(child)); }

    QEField* getField() const { return m_field.get(); } // this and the next two: of a condition
    QEComparison getComparison() const { return m_comparison; }
    const plat::Variant& getValue() const { return m_value; }

    // After the query was prepared or run: whether the rows obey this part exactly.
    bool isTaken() const { return m_isTaken; }
    void setTaken(bool isTaken) { m_isTaken = isTaken; }
    void leaveOut(); // takes nothing of this part

private:
    Kind m_kind;
    std::vector<QERef<QESelection>> m_children;
    QERef<QEField> m_field;
    QEComparison m_comparison = QEComparison::equal;
    plat::Variant m_value;
    bool m_isTaken = false;
};
