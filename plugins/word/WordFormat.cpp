// Word processors open RTF under the extension of a Word document, too.

#include "plugins/rtfwriter/RtfJob.h"

const QPFFormatList& getFormats()
{
    static const FormatList list("WORDW", {makeRtfFormatEntry(u"Word document", 0)});
    return list;
}

std::unique_ptr<QPFJob> createFormatJob(const QPFReportRecord& report, std::uint32_t, const QPOptions* options)
{
    return createExactRtfJob(report, u"doc", options);
}
