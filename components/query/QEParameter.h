#pragma once

#include "query/QEField.h"
#include "query/base/QEDriver.h"

struct KTRecordLayout;

// How the user is asked for a parameter's value. The engine only stores this for the report.
struct QEPrompting {
    KTString text;
    KTString editMask;
    KTString group;
    bool allowsNull = false;
    bool allowsMultiple = false;
    bool allowsDiscrete = true;
    bool allowsRange = false;
    bool allowsCustomValues = true;
    bool isInGroup = false;
    bool isExclusiveInGroup = false;
    std::uint16_t groupNumber = 0;
    plat::Variant minimum;
    plat::Variant maximum;

    static KTRecordLayout layout(); // as it is stored in a session
};

// A parameter of a command or a stored procedure. Its table owns it, as it owns a column.
class QEParameter final : public QEField {
public:
    explicit QEParameter(QETable& table)
        : m_table(table)
    {
    }

    std::uint32_t addRef() override;
    std::uint32_t release() override;

    QETable& getTable() const { return m_table; }
    QEDirection getDirection() const { return m_direction; }
    void setDirection(QEDirection direction) { m_direction = direction; }
    bool isInput() const { return m_direction == QEDirection::input || m_direction == QEDirection::inputOutput; }
    const plat::Variant& getValue() const { return m_value; } // used by runs that are given no value
    void setValue(plat::Variant value) { m_value = std::move(value); }
    QEPrompting& getPrompting() { return m_prompting; }
    const QEPrompting& getPrompting() const { return m_prompting; }

private:
    QETable& m_table;
    QEDirection m_direction = QEDirection::input;
    plat::Variant m_value;
    QEPrompting m_prompting;
};

// A range of values for a parameter or a condition. An empty bound is open.
class QERange final : public QEObject {
public:
    QERange(plat::Variant low, bool includesLow, plat::Variant high, bool includesHigh)
        : m_low(std::move(low))
        , m_high(std::move(high))
        , m_includesLow(includesLow)
        , m_includesHigh(includesHigh)
    {
    }

    const plat::Variant& getLow() const { return m_low; }
    const plat::Variant& getHigh() const { return m_high; }
    bool includesLow() const { return m_includesLow; }
    bool includesHigh() const { return m_includesHigh; }

private:
    plat::Variant m_low;
    plat::Variant m_high;
    bool m_includesLow;
    bool m_includesHigh;
};

// Values for the parameters of a run. One value is a Variant of its type; several are an array of Variants; a range is
// a QERange.
class QEParameterValues final : public QEObject {
public:
    void set(QERef<QEParameter>, plat::Variant value);
    // Returns the value for this parameter or a copy of it (same table alias and name), or null.
    const plat::Variant* find(const QEParameter&) const;
    bool isEmpty() const { return m_values.empty(); }
    void clear() { m_values.clear(); }

private:
    std::vector<std::pair<QERef<QEParameter>, plat::Variant>> m_values;
};
