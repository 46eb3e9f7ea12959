#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t)
{
    using enum QPFormField::Kind;
    using Options = QPDDiskOptions;
    static const QPFormField fields[] = {
        {fileToSave, u"&File name", &Options::path},
    };
    static const QPOptionForm form(nullptr, fields);
    return &form;
}
