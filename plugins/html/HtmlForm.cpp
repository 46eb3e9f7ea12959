#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t)
{
    using enum QPFormField::Kind;
    using Options = QPFHtmlOptions;
    static const QPFormField fields[] = {
        {fileToSave, u"&File name", &Options::fileName},
        {flag, u"&Separate file for each page", &Options::separatesPages},
        {flag, u"Links to &navigate between the pages", &Options::hasPageNavigator},
    };
    static const QPOptionForm form(u"The pages as documents for web browsers.", fields, u"html");
    return &form;
}
