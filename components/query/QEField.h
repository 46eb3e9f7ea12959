#pragma once

#include "ktlib/base/KTString.h"
#include "query/Forward.h"
#include "query/base/QECode.h"
#include "query/base/QEObject.h"
#include "query/base/QEType.h"

#include <vector>

// What a query can give, sort by or group by: a column of a table, a summary, an SQL expression or a parameter.
class QEField : public QEObject {
public:
    const KTString& getName() const { return m_name; }
    void setName(KTString name) { m_name = std::move(name); }
    virtual KTString getLongName() const { return m_name; } // with the name of its table: "Orders.Amount"
    const KTString& getDescription() const { return m_description; }
    void setDescription(KTString description) { m_description = std::move(description); }
    // For a column its name in the database, by which it is found again under another name.
    const KTString& getSourceName() const { return m_sourceName; }
    void setSourceName(KTString name) { m_sourceName = std::move(name); }
    QEType getType() const { return m_type; }
    void setType(QEType type) { m_type = type; }
    std::uint32_t getLength() const { return m_length; } // bytes in the report engine, as in QEColumnInfo
    void setLength(std::uint32_t length) { m_length = length; }
    bool isMadeText() const { return m_isMadeText; } // as in QEColumnInfo
    void setMadeText(bool isMadeText) { m_isMadeText = isMadeText; }

    // Whether databases compare its values: not those of memos and blobs.
    bool isComparable() const { return m_type != QEType::memo && m_type != QEType::blob; }

private:
    KTString m_name;
    KTString m_description;
    KTString m_sourceName;
    QEType m_type = QEType::unknown;
    std::uint32_t m_length = 0;
    bool m_isMadeText = false;
};

// A column of a table. It belongs to the table and lives as long: a reference to it keeps the table.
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

// The numbers stand in stored reports.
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

// A value over all rows of a group.
class QESummary final : public QEField {
public:
    QESummary(QEAggregate, QERef<QEField> summarized);

    QEAggregate getAggregate() const { return m_aggregate; }
    QEField& getSummarized() const { return *m_summarized; }

private:
    QEAggregate m_aggregate;
    QERef<QEField> m_summarized;
};

// SQL of its author's own, which the database computes for each row. Its connection makes it and finds it by name as
// long as somebody holds it.
class QESQLExpression final : public QEField {
public:
    QESQLExpression(QEConnectionInfo&, KTString name, KTString text);
    ~QESQLExpression() override;

    const KTString& getText() const { return m_text; }
    // The tables whose fields the text names.
    const std::vector<QERef<QETable>>& getTables() const { return m_tables; }
    void addTable(QERef<QETable>); // once each

    // Asks the database what it thinks of the text. Type and length are those of the answer when they were unknown.
    QECode check();

private:
    QERef<QEConnectionInfo> m_connection;
    KTString m_text;
    std::vector<QERef<QETable>> m_tables;
};
