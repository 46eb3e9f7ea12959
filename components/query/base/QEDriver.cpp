#include "query/base/QEDriver.h"

KTString QETableInfo::getQualifiedName() const
{
    KTString result;
    for (const KTString& qualifier : qualifiers)
        result += qualifier + u".";
    return result += name;
}
