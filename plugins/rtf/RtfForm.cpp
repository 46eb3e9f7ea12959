#include "export/interface/QPOptionForm.h"

const QPOptionForm* QPGetOptionForm(std::uint32_t index)
{
    using Editable = QPFEditableRtfOptions;
    const auto& range = qpPageRangeFields<Editable>;
    static const QPFormField editable[] = {
        range[0], range[1], range[2], {QPFormField::Kind::flag, u"Keep the page &breaks", &Editable::pageBreaks}};
    static const QPOptionForm forms[] = {
        QPOptionForm(
            u"The pages as they are printed, for word processors.", qpPageRangeFields<QPFPageRangeOptions>, u"rtf"),
        QPOptionForm(u"Running text that is easy to edit in a word processor.", editable, u"rtf"),
    };
    return index < std::size(forms) ? &forms[index] : nullptr;
}
