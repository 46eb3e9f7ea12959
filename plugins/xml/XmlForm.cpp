/*
 * Returns the same static form for every index, with a file name and a flag that are bound to
 * members of QPFXmlOptions.
 */
#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t)
{
    using enum QPFormField::Kind;
    using Options = QPFXmlOptions;
    static const QPFormField fields[] = {
        {fileToSave, u"&File name", &Options::fileName},
        {flag, u"Allow &multiple files", &Options::allowsMultipleFiles},
    };
    static const QPOptionForm form(
        u"The areas, sections and values of the report, for other programs.", fields, u"xml");
    return &form;
}
