#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t)
{
    static const QPOptionForm form(
        u"The pages as they are printed, for word processors.", qpPageRangeFields<QPFPageRangeOptions>, u"doc");
    return &form;
}
