#include "query/sql/QECommandWriter.h"
#include "query/sql/QESelectWriter.h"

QEResult<QEStatementText> QEWriteCommand(
    const QETable& table, const QEParameterValues* values, const QEDialect& dialect)
{
    QESQLWriter out(dialect);
    TRY(QEWriteCommand(out, table, values));
    return out.take();
}

QEResult<QEStatementText> QEWriteExpressionCheck(const QESQLExpression& expression, const QEDialect& dialect)
{
    QESQLWriter out(dialect);
    auto query = plat::makeObject<QEQuery>();
    QESelectWriter select(out, *query);
    out << u"SELECT ";
    select.writeField(expression);
    std::u16string_view separator = u"\nFROM ";
    for (const auto& table : expression.getTables()) {
        out << separator;
        TRY(select.writeTable(*table));
        separator = u", ";
    }
    // Where any column can hold any value, only the first one that isn't null tells the type.
    const bool hasTypes = dialect.numberFunction.isEmpty();
    out << (!dialect.takesLimit ? u"\nWHERE 1 = 0" : hasTypes ? u"\nLIMIT 1" : u"");
    return out.take();
}
