#include "query/base/QEDriver.h"

#include "ktlib/base/KTText.h"

KTString QETableInfo::getQualifiedName() const
{
    KTString result;
    for (const KTString& qualifier : qualifiers)
        result += qualifier + u".";
    return result += name;
}

QECode QEStatement::findTypes()
{
    constexpr std::size_t mostRows = 10'000;
    auto lacksType = [](const QEColumnInfo& column) { return column.type == QEType::unknown; };
    QEBlock block;
    for (std::size_t rows = 0; rows < mostRows && std::ranges::any_of(getColumns(), lacksType);
         rows += block.rowCount) {
        TRY(fetch(block));
        if (block.rowCount == 0)
            break;
    }
    return {};
}

bool QEIsSelect(std::u16string_view sql)
{
    sql.remove_prefix(std::min(sql.find_first_not_of(u" \t\r\n"), sql.size()));
    return (StringStartsWith(sql, u"SELECT", KTCase::ignore) || StringStartsWith(sql, u"WITH", KTCase::ignore))
        && sql.find(u';') == sql.npos;
}
