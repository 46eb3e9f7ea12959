#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t)
{
    using enum QPFormField::Kind;
    using Options = QPDVimOptions;
    static const QPFormField fields[] = {
        QPFormField(text, u"&To", &Options::to).required(),
        {text, u"&Cc", &Options::cc},
        {text, u"&Bcc", &Options::bcc},
        {text, u"&Subject", &Options::subject},
        {longText, u"&Message", &Options::message},
    };
    static const QPOptionForm form(nullptr, fields);
    return &form;
}
