#include "automation/Survey.h"
#include "history/RandomReport.h"
#include "platform/system/UserInterface.h"
#include "platform/threads/TaskQueue.h"

// --- What a report shows

std::string RandomReport::exportTo(std::int32_t format, const char* extension)
{
    const std::string path = m_folder + "/out." + extension;
    std::filesystem::remove(path);
    const Late options = m_report(u"ExportOptions");
    options.put(u"FormatType", format);
    options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
    options.put(u"DiskFileName", text(path));
    m_report(u"Export", false);
    return contentOf(path);
}

static std::string withoutDate(std::string pdf)
{
    const std::size_t date = pdf.rfind("/CreationDate(");
    return date == pdf.npos ? pdf : pdf.erase(date, pdf.find(')', date) + 1 - date);
}

std::string RandomReport::exportPdf(Draw&) { return withoutDate(exportTo(vxEFTPortableDocFormat, "pdf")); }

std::string RandomReport::exportRecords(Draw& draw)
{
    return exportTo(draw.pick<std::int32_t>({vxEFTCommaSeparatedValues, vxEFTText, vxEFTXML, vxEFTRecordStyle}), "txt");
}

std::string RandomReport::exportDocument(Draw& draw)
{
    return exportTo(draw.pick<std::int32_t>({vxEFTHTML40, vxEFTExactRichText, vxEFTExcel97}), "doc");
}

std::string RandomReport::print(Draw&)
{
    const std::string path = m_folder + "/print.pdf";
    std::filesystem::remove(path);
    m_report(u"PrintOutEx", false, 1, true, 1, -1, text(path));
    return withoutDate(contentOf(path));
}

std::string RandomReport::viewPage(Draw& draw)
{
    const Variant whole = plat::SafeArray(std::vector<std::int32_t>());
    const Late pages = m_report(u"PageEngine")(u"CreatePageGenerator", whole)(u"Pages");
    const int page = draw.chance(50) ? 1 : 1 + draw.below(pages(u"Count").number());
    const Late html =
        pages[page](u"RenderHTML", true, +vxPlainPageStyle, +vxToolbarRefreshButton, u"base", +vxUISafeArrayType);
    const std::vector<std::uint8_t>& bytes = *html.getArray()->getIf<std::uint8_t>();
    return {bytes.begin(), bytes.end()};
}

// --- What must leave no trace

void RandomReport::cancelPages(Draw& draw)
{
    int left = draw.below(3);
    const ReportEvent event(m_report, IReportEvent::AfterFormatPage, [&](auto&) {
        if (left-- == 0)
            m_report(u"CancelPrinting");
    });
    exportTo(vxEFTPortableDocFormat, "pdf");
}

void RandomReport::cancelReading(Draw& draw)
{
    static Ref<IReport> toCancel;
    toCancel = m_report.as<IReport>();
    plat::setHostPump([]() noexcept {
        if (toCancel)
            std::exchange(toCancel, nullptr)->CancelPrinting();
        return false;
    });
    (void)m_report.tryCall(u"DiscardSavedData");
    (void)(draw.chance(50) ? m_report.tryCall(u"ReadRecords") : m_report(u"PrintingStatus").tryCall(u"NumberOfPages"));
    plat::setHostPump(nullptr);
    toCancel = nullptr;
}

void RandomReport::cancelPrompt(Draw&)
{
    struct Person : plat::UserInterface {
        Person() { plat::setUserInterface(this); }
        ~Person() override { plat::setUserInterface(nullptr); }
    } person;
    exportTo(vxEFTPortableDocFormat, "pdf");
}

void RandomReport::discardData(Draw&) { m_report(u"DiscardSavedData"); }
void RandomReport::readRecords(Draw&) { m_report(u"ReadRecords"); }
void RandomReport::saveWithData(Draw&) { m_report(u"SaveAs", text(m_folder + "/saved.rpt"), +vxDefaultFileFormat); }

void RandomReport::saveAndOpen(Draw& draw)
{
    saveWithData(draw);
    m_handlers.clear();
    m_report = m_application(u"OpenReport", text(m_folder + "/saved.rpt"));
    m_hasDataOfFile = true;
    m_report.put(u"PrintDate", plat::VariantDate {46000});
    giveParameters(); // which are saved only with data
}

void RandomReport::lookAround(Draw&)
{
    std::string* const kept = std::exchange(Late::log, nullptr);
    Survey survey(m_report);
    Late::log = kept;
}

void RandomReport::browse(Draw& draw)
{
    if (draw.chance(50)) {
        Draw again(m_step);
        viewPage(again);
    } else {
        (void)m_report(u"PrintingStatus")(u"NumberOfPages");
    }
}
