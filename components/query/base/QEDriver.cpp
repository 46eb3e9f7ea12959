#include "query/base/QEDriver.h"

#include "ktlib/base/KTText.h"

KTString QETableInfo::getQualifiedName() const
{
    KTString result;
    for (const KTString& qualifier : qualifiers)
        result += qualifier + u".";
    return result += name;
}

bool QEIsSelect(std::u16string_view sql)
{
    sql.remove_prefix(std::min(sql.find_first_not_of(u" \t\r\n"), sql.size()));
    return (StringStartsWith(sql, u"SELECT", KTCase::ignore) || StringStartsWith(sql, u"WITH", KTCase::ignore))
        && sql.find(u';') == sql.npos;
}
