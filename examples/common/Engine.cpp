#include "Engine.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>

Engine::Engine()
{
    if (!m_module.isLoaded())
        throw std::runtime_error("cannot load the report engine: " + m_module.getLoadError());
    m_application = m_module.create<IApplication>(classes::Application);
    if (!m_application)
        throw std::runtime_error("cannot start the report engine");
}

void Engine::check(plat::HResult result, const std::string& doing) const
{
    if (!failed(result))
        return;
    std::string message = plat::toUtf8(m_module.takeErrorText());
    std::ranges::replace(message, '\n', ' ');
    if (message.empty()) { // wrong arguments, for instance, have only a number
        char number[32];
        std::snprintf(number, sizeof number, "error 0x%08X", static_cast<unsigned>(result));
        message = number;
    }
    throw std::runtime_error(doing.empty() ? message : "cannot " + doing + ": " + message);
}

Ref<IReport> Engine::newReport() const { return get(*m_application, &IApplication::NewReport); }

Ref<IReport> Engine::openReport(const std::string& path) const
{
    Ref<IReport> report;
    check(m_application->OpenReport(plat::fromUtf8(path), {}, report), "open the report " + path);
    return report;
}

static VXExportFormatType formatOf(const std::string& path)
{
    // A map would be destroyed by exit(), while other threads may still export.
    static constexpr std::pair<std::string_view, VXExportFormatType> formats[] = {{".csv", vxEFTCommaSeparatedValues},
        {".dif", vxEFTDataInterchange}, {".doc", vxEFTWordForWindows}, {".html", vxEFTHTML40},
        {".pdf", vxEFTPortableDocFormat}, {".rpt", vxEFTVortaneReport}, {".rtf", vxEFTEditableRichText},
        {".tsv", vxEFTTabSeparatedValues}, {".txt", vxEFTText}, {".xls", vxEFTExcel97}, {".xml", vxEFTXML}};
    std::string extension = std::filesystem::path(path).extension();
    std::ranges::transform(extension, extension.begin(), [](unsigned char c) { return std::tolower(c); });
    for (const auto& [known, type] : formats) {
        if (extension == known)
            return type;
    }

    std::string message = "cannot tell the format of " + path + "; its name must end with one of";
    for (const auto& [known, type] : formats)
        message.append(" ").append(known);
    throw std::runtime_error(message);
}

void Engine::exportReport(IReport& report, const std::string& path) const
{
    const Ref<IExportOptions> options = get(report, &IReport::get_ExportOptions);
    const VXExportFormatType format = formatOf(path);
    check(options->put_FormatType(format));
    check(options->put_DestinationType(vxEDTDiskFile));
    check(options->put_DiskFileName(plat::fromUtf8(path)));
    // With this name, pictures become files beside the page. The report keeps it, and it goes before DiskFileName.
    check(options->put_HTMLFileName(format == vxEFTHTML40 ? plat::fromUtf8(path) : u""));
    check(report.Export(false), "export to " + path);

    // An export that was cancelled is no error for the engine.
    if (get(*get(report, &IReport::get_PrintingStatus), &IPrintingStatus::get_Progress) != vxPrintingCompleted)
        throw std::runtime_error("cancelled; " + path + " was not written");
}

int runProgram(const char* name, const std::function<void()>& body)
{
    try {
        body();
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s: %s\n", name, error.what());
        return 1;
    }
}
