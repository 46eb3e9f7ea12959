#include "plugins/common/ColumnName.h"

std::u16string getColumnName(const QPFFieldRecord& field)
{
    std::u16string_view name = field.name;
    if (name.starts_with(u'{') && name.ends_with(u'}')) {
        name = name.substr(1, name.size() - 2);
        const bool hasMark = name.find_first_of(u"@?#%") == 0;
        name.remove_prefix(hasMark ? 1 : name.find(u'.') + 1);
    }
    return std::u16string(name);
}
