#include "plugins/format/FormatPlugin.h"

namespace {

// Only announces the file. The engine saves the report with its data into it.
struct ReportCopyJob final : QPFJob {
    using QPFJob::QPFJob;
    void end() override { }
};

} // namespace

const QPFFormatList& getFormats()
{
    static const FormatList list("VX", {{.name = u"Report with its data", .type = QPFFormatType::reportCopy}});
    return list;
}

std::unique_ptr<QPFJob> createFormatJob(const QPFReportRecord&, std::uint32_t, const QPOptions*)
{
    return std::make_unique<ReportCopyJob>(u"rpt");
}
