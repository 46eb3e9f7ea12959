#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t)
{
    static const QPOptionForm form(u"A text that describes the design of the report, without its data.", {}, u"txt");
    return &form;
}
