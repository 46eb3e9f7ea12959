#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t index)
{
    using Options = QPFSeparatedValuesOptions;
    const auto& formats = qpNumberAndDateFields<Options>;
    static const QPFormField delimited[] = {
        {QPFormField::Kind::text, u"&Separate values with", &Options::fieldDelimiter},
        {QPFormField::Kind::character, u"&Enclose texts in", &Options::stringDelimiter},
        formats[0],
        formats[1],
    };
    static const QPOptionForm forms[] = {
        QPOptionForm(u"A line for each record, with commas between the values.", formats, u"csv"),
        QPOptionForm(u"A line for each record, with tabs between the values.", formats, u"tsv"),
        QPOptionForm(u"A line for each record, with characters of your choice between the values.", delimited),
        QPOptionForm(u"A line for each record, with characters of your choice between the values.", delimited),
    };
    return index < std::size(forms) ? &forms[index] : nullptr;
}
