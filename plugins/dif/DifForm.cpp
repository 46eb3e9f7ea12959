#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t)
{
    static const QPOptionForm form(
        u"The values of each record, for spreadsheets.", qpNumberAndDateFields<QPFNumberAndDateOptions>, u"dif");
    return &form;
}
