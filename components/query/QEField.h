#pragma once

#include "ktlib/base/KTString.h"
#include "query/Forward.h"
#include "query/base/QECode.h"
#include "query/base/QEObject.h"
#include "query/base/QEType.h"

#include <typeinfo>

// Something that a query can return, sort by or group by: a table column, a summary, an SQL expression or a parameter.
class QEField : public QEObject {
public:
    const KTString& getName() const { return m_name; }
    void setName(KTString name) { m_name = std::move(name); }
    virtual KTString getLongName() const { return m_name; } // with the name of its table: "Orders.Amount"
    const KTString& getDescription() const { return m_description; }
    void setDescription(KTString description) { m_description = std::move(description); }
    // A column's name in the database, by which it is found again after it was renamed in the report.
    const KTString& getSourceName() const { return m_sourceName; }
    void setSourceName(KTString name) { m_sourceName = std::move(name); }
    QEType getType() const { return m_type; }
    void setType(QEType type) { m_type = type; }
    std::uint32_t getLength() const { return m_length; } // bytes in the report engine, as in QEColumnInfo
    void setLength(std::uint32_t length) { m_length = length; }
    bool isMadeText() const { return m_isMadeText; } // as in QEColumnInfo
    void setMadeText(bool isMadeText) { m_isMadeText = isMadeText; }

    // Databases don't compare memos and blobs.
    bool isComparable() const { return m_type != QEType::memo && m_type != QEType::blob; }

private:
    KTString m_name;
    KTString m_description;
    KTString m_sourceName;
    QEType m_type = QEType::unknown;
    std::uint32_t m_length = 0;
    bool m_isMadeText = false;
};

// Returns null for a field of another class. Planning a small query asks this twenty times, and dynamic_cast took an
// eighth of its time.
template <typename T>
const T* QEFieldAs(const QEField* field)
{
    static_assert(std::is_final_v<T>);
    return field && &typeid(*field) == &typeid(T) ? static_cast<const T*>(field) : nullptr;
}

// A column of a table. The table owns it, and a reference to the column keeps the table alive.
class QETableField final : public QEField {
public:
    explicit QETableField(QETable& table)
        : m_table(table)
    {
    }

    std::uint32_t addRef() override;
    std::uint32_t release() override;

    QETable& getTable() const { return m_table; }
    KTString getLongName() const override;
    // Its value is the same in all rows.
    bool isConstant() const { return m_isConstant; }
    void setConstant(bool isConstant) { m_isConstant = isConstant; }

private:
    QETable& m_table;
    bool m_isConstant = false;
};

// The values are stored in reports.
enum class QEAggregate : std::uint32_t {
    sum = 1,
    average = 2,
    maximum = 3,
    minimum = 4,
    count = 5,
    distinctCount = 6,
    sampleDeviation = 7,
    populationDeviation = 8,
    sampleVariance = 9,
    populationVariance = 10,
};

// An aggregate over the rows of a group.
class QESummary final : public QEField {
public:
    QESummary(QEAggregate, QERef<QEField> summarized);

    QEAggregate getAggregate() const { return m_aggregate; }
    bool isExtreme() const { return m_aggregate == QEAggregate::maximum || m_aggregate == QEAggregate::minimum; }
    bool isCount() const { return m_aggregate == QEAggregate::count || m_aggregate == QEAggregate::distinctCount; }
    QEField& getSummarized() const { return *m_summarized; }

private:
    QEAggregate m_aggregate;
    QERef<QEField> m_summarized;
};

// An SQL expression written by the report's author, which the database computes for each row. Its connection creates it
// and can find it by name for as long as it exists.
class QESQLExpression final : public QEField {
public:
    QESQLExpression(QEConnectionInfo&, KTString name, KTString text);
    ~QESQLExpression() override;

    QEConnectionInfo& getConnection() const { return *m_connection; }
    const KTString& getText() const { return m_text; }
    // The tables whose fields the text names.
    const std::vector<QERef<QETable>>& getTables() const { return m_tables; }
    void addTable(QERef<QETable>); // once each

    // Has the database check the text. An unknown type and length are taken from the result.
    QECode check(QECancellation* = nullptr);

private:
    QECode askForType(QECancellation*);

    QERef<QEConnectionInfo> m_connection;
    KTString m_text;
    std::vector<QERef<QETable>> m_tables;
};
