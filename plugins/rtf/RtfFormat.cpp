#include "plugins/rtfwriter/RtfJob.h"

constexpr std::uint32_t exactIndex = 0;
constexpr std::uint32_t editableIndex = 1;

const QPFFormatList& getFormats()
{
    static const FormatList list("RTF",
        {makeRtfFormatEntry(u"Rich Text Format (RTF)", exactIndex),
            makeRtfFormatEntry(u"Rich Text Format (RTF), editable", editableIndex)});
    return list;
}

std::unique_ptr<QPFJob> createFormatJob(const QPFReportRecord& report, std::uint32_t index, const QPOptions* options)
{
    return index == editableIndex ? createEditableRtfJob(report, options) : createExactRtfJob(report, u"rtf", options);
}
