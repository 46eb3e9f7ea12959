/*
 * Returns a form with a description but no options to set.
 */
#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t)
{
    static const QPOptionForm form(u"A copy of the report that holds the records that were read.", {}, u"rpt");
    return &form;
}
