#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t)
{
    using enum QPFormField::Kind;
    using Options = QPFOdbcOptions;
    static const QPFormField fields[] = {
        QPFormField(text, u"&Data source", &Options::dataSource).required(),
        {text, u"&User", &Options::user},
        {password, u"&Password", &Options::password},
        QPFormField(text, u"&Table", &Options::table).required(),
    };
    static const QPOptionForm form(u"A new table in a database, with a row for each record.", fields);
    return &form;
}
