#pragma once

#include "query/QEStatementText.h"
#include "query/drivers/QEValues.h"

// SQL while it is written: names in the database's own quotes, and markers with the values that they stand for.
class QESQLWriter {
public:
    // People read a statement with its values in their places. Such a text never runs.
    enum class Values : std::uint8_t { bound, shown };

    explicit QESQLWriter(const QEDialect& dialect, Values values = Values::bound)
        : m_dialect(dialect)
        , m_form(values)
    {
        m_sql.reserve(500);
    }

    const QEDialect& getDialect() const { return m_dialect; }
    std::u16string_view getText() const { return m_sql; }

    QESQLWriter& operator<<(std::u16string_view sql)
    {
        m_sql += sql;
        return *this;
    }
    void writeName(std::u16string_view);
    void writePlace(const QETableInfo&); // with its qualifiers
    void writeValue(plat::Variant, QEType);

    // What was written since a mark can be taken back.
    struct Mark {
        std::size_t length;
        std::size_t valueCount;
    };
    Mark getMark() const { return {m_sql.size(), m_values.size()}; }
    void cutBackTo(Mark);

    QEResult<QEStatementText> take(); // E_INVALIDARG when a name can't be written

private:
    const QEDialect& m_dialect;
    Values m_form;
    std::u16string m_sql;
    std::vector<QEBoundValue> m_values;
    bool m_hasBadName = false;
};

// A value as text, the same in every locale: "12.5", "2024-01-31". Empty for null.
KTString QETextOf(const QEPlainValue::Content&);
