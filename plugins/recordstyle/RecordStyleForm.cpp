/*
 * Offers the number and date options in one form, built on the first call.
 */
#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t)
{
    static const QPOptionForm form(u"A line for each record, with the values in columns of fixed width.",
        qpNumberAndDateFields<QPFNumberAndDateOptions>, u"rec");
    return &form;
}
