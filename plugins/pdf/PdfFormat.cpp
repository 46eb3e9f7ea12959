/*
 * Exports a report as PDF by letting the engine paint each page on the writer's surface.
 * createFormatJob() makes the job, the engine asks it for the page range and has the pages drawn,
 * and end() completes the document with the title and the other properties. The writer passes its
 * bytes to the job's write() through a callback. Failures are thrown as PluginError, and the guard
 * around the drawing turns them into a status for the engine.
 */
#include "platform/pdf/PdfWriter.h"
#include "plugins/format/FormatPlugin.h"

namespace {

std::u16string textOf(const char16_t* text) { return text ? text : u""; }

// Has the engine draw each page on the surface of a PDF writer.
class PdfJob final : public QPFJob {
public:
    PdfJob(const QPFReportRecord& report, const QPFPageRangeOptions& options)
        : QPFJob(u"pdf")
        , range(options)
        , m_information {textOf(report.title), textOf(report.author), textOf(report.subject), textOf(report.keywords)}
    {
    }

    const QPFPageRangeOptions range;

    void drawPage(const QPFPagePainter& painter)
    {
        if (!m_writer) {
            m_writer = plat::PdfWriter::create(*painter.sheet, [this](std::span<const std::byte> bytes) {
                // The guard turns an exception from write() into false, so that it doesn't pass
                // through the writer, which gets a plain failure.
                return guard(this, [&] { write(bytes); }) == QPStatus::ok;
            });
        }
        m_writer->startPage();
        if (const QPStatus status = painter.paint(painter.context, &m_writer->getSurface()); status != QPStatus::ok)
            throw PluginError {.status = status};
        check(m_writer->endPage());
    }

    // Without a drawn page there is no writer, and the export ends with an error.
    void end() override { check(m_writer && m_writer->finish(m_information)); }

private:
    static void check(bool succeeded)
    {
        if (!succeeded)
            throw PluginError {u"The PDF document could not be written."};
    }

    const plat::PdfInformation m_information;
    std::unique_ptr<plat::PdfWriter> m_writer; // created with the first page, which tells the size
};

// The cast isn't checked, so the job must be one from createFormatJob().
PdfJob& pdf(QPFJob* job) { return static_cast<PdfJob&>(*job); }

} // namespace

const QPFFormatList& getFormats()
{
    static const QPFFormatEntry entry {.name = u"Portable Document Format (PDF)", .type = QPFFormatType::pages};
    static const QPFFormatEntry* const entries[] = {&entry};
    static const QPFFormatList list {.formats = {1, entries}, .identifier = "PDF"};
    return list;
}

std::unique_ptr<QPFJob> createFormatJob(const QPFReportRecord& report, std::uint32_t, const QPOptions* options)
{
    return createJob<PdfJob, QPFPageRangeOptions>(report, options);
}

// There is one range at most, so the function below can ignore the index it gets.
std::uint16_t QPFGetNPageRangesW(QPFJob* job) { return pdf(job).range.usesRange ? 1 : 0; }

QPStatus QPFGetNthPageRangeW(QPFJob* job, std::uint16_t, std::uint32_t* first, std::uint32_t* last)
{
    *first = pdf(job).range.firstPage;
    *last = pdf(job).range.lastPage;
    return QPStatus::ok;
}

QPStatus QPFDrawPageW(QPFJob* job, std::uint32_t, std::uint16_t, const QPFPagePainter* painter)
{
    return PluginJob::guard(job, [&] { pdf(job).drawPage(*painter); });
}
