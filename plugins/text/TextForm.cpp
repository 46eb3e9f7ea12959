#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t index)
{
    using enum QPFormField::Kind;
    using Options = QPFPaginatedTextOptions;
    static const QPFormField pagination[] = {
        {number, u"&Lines on a page", &Options::linesPerPage},
        {flag, u"&Default number of characters in an inch", &Options::useDefaultCharactersPerInch},
        {number, u"&Characters in an inch", &Options::charactersPerInch},
    };
    static const QPOptionForm forms[] = {
        QPOptionForm(u"Plain text that is laid out like the report.", {}, u"txt"),
        QPOptionForm(u"Plain text with tabs between the objects of a line.", {}, u"txt"),
        QPOptionForm(u"Plain text that is divided into pages.", pagination, u"txt"),
    };
    return index < std::size(forms) ? &forms[index] : nullptr;
}
