/*
 * Gives the PDF format its options form, which offers a page range.
 */
#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t)
{
    static const QPOptionForm form(
        u"The pages as they are printed, with searchable text.", qpPageRangeFields<QPFPageRangeOptions>, u"pdf");
    return &form;
}
