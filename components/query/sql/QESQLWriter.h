#pragma once

#include "query/drivers/QEValues.h"
#include "query/sql/QEStatementText.h"

// Builds an SQL statement: quotes names for the database, and collects the values of the parameter markers.
class QESQLWriter {
public:
    // `shown` writes the values into the text, for display. A host may edit such a text and hand parts of it back.
    enum class Values : std::uint8_t { bound, shown };

    explicit QESQLWriter(const QEDialect& dialect, Values values = Values::bound)
        : m_dialect(dialect)
        , m_form(values)
    {
        m_sql.reserve(500);
    }

    const QEDialect& getDialect() const { return m_dialect; }
    Values getForm() const { return m_form; }
    std::u16string_view getText() const { return m_sql; }

    QESQLWriter& operator<<(std::u16string_view sql)
    {
        m_sql += sql;
        return *this;
    }
    void writeName(std::u16string_view);
    void writePlace(const QETableInfo&); // with its qualifiers
    void writeValue(plat::Variant, QEType);
    void noteCommand() { m_hasCommand = true; } // whose values may stand anywhere

    // The text written after a mark can be removed again.
    struct Mark {
        std::size_t length;
        std::size_t valueCount;
    };
    Mark getMark() const { return {m_sql.size(), m_valueCount}; }
    void cutBackTo(Mark);

    QEResult<QEStatementText> take(); // E_INVALIDARG when a name can't be written

private:
    const QEDialect& m_dialect;
    Values m_form;
    std::u16string m_sql;
    std::vector<QEBoundValue> m_values;
    std::size_t m_valueCount = 0; // of those that are shown, too
    bool m_hasBadName = false;
    bool m_hasCommand = false;
};

// Returns a value as locale-independent text: "12.5", "2024-01-31". Null gives an empty text.
KTString QETextOf(const QEPlainValue::Content&);
