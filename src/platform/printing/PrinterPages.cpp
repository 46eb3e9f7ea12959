#include "platform/drawing/CairoSurface.h"
#include "platform/files/File.h"
#include "platform/files/Text.h"
#include "platform/printing/Printer.h"

#include <cairo-pdf.h>

namespace plat {

namespace {

constexpr double pointsPerInch = 72;

// Paper sources by their stored numbers. Those without a name here are left to the printer.
struct PaperSource {
    std::int16_t number;
    const char* names[3]; // queues call them differently
};
constexpr PaperSource paperSources[] = {
    {1, {"top", "tray-1", "main"}},
    {2, {"bottom", "tray-2", "alternate"}},
    {3, {"middle", "tray-3", "center"}},
    {4, {"manual", "by-pass-tray", nullptr}},
    {5, {"envelope", nullptr, nullptr}},
    {6, {"manual", "by-pass-tray", "envelope"}},
    {8, {"main-roll", "roll-1", nullptr}},
    {11, {"large-capacity", nullptr, nullptr}},
    {14, {"main", "tray-1", nullptr}},
};

using CairoTarget =
    std::unique_ptr<cairo_surface_t, decltype([](cairo_surface_t* target) { cairo_surface_destroy(target); })>;

// The document is a PDF, written to a nameless file for the printer, or beside the file that it is to become.
class PrinterPages final : public Pages {
public:
    PrinterPages(std::u16string_view device, const DeviceMode&);
    ~PrinterPages() override;

    Surface& getSurface() override { return *m_surface; }
    bool setCopies(std::int32_t copies, bool collate) override;
    bool startDocument(std::u16string_view name, std::u16string_view file) override;
    bool startPage() override;
    bool endPage() override;
    bool endDocument(Ending) override;

private:
    enum class Stage { idle, betweenPages, onPage, ended };

    static cairo_status_t receive(void* pages, const unsigned char* bytes, unsigned length);
    std::vector<PrintOption> getOptions() const;
    std::string findSource() const;
    void drop();

    std::u16string m_device;
    DeviceMode m_mode;
    std::int32_t m_copies = 1;
    bool m_collate = false;
    CairoTarget m_target;
    std::unique_ptr<Surface> m_surface;

    Stage m_stage = Stage::idle;
    std::u16string m_name;
    std::vector<std::byte> m_early; // what is written before the document has a file
    File m_scratch;
    std::unique_ptr<FileReplacement> m_replacement;
    bool m_failed = false;
};

PrinterPages::PrinterPages(std::u16string_view device, const DeviceMode& mode)
    : m_device(device)
    , m_mode(mode)
    , m_copies(std::max<std::int32_t>(mode.copies, 1))
    , m_collate(mode.collate == 1)
{
    SheetMargins margins;
    if (!device.empty())
        margins = getPrinterMargins(device, mode).value_or(margins);
    SurfaceInfo info = describePage(mode, margins);
    double pointsPerUnit = pointsPerInch / info.horizontalDpi;
    m_target.reset(cairo_pdf_surface_create_for_stream(
        receive, this, info.physicalSize.width * pointsPerUnit, info.physicalSize.height * pointsPerUnit));
    m_surface = createCairoSurface(m_target.get(), info, pointsPerUnit);
}

PrinterPages::~PrinterPages()
{
    drop();
    m_surface = nullptr;
    m_target = nullptr; // writes the rest of the document, which nobody wants any more
}

cairo_status_t PrinterPages::receive(void* pages, const unsigned char* bytes, unsigned length)
{
    auto& self = *static_cast<PrinterPages*>(pages);
    if (self.m_stage == Stage::ended)
        return CAIRO_STATUS_SUCCESS;
    if (self.m_stage == Stage::idle) {
        const auto* first = reinterpret_cast<const std::byte*>(bytes);
        self.m_early.insert(self.m_early.end(), first, first + length);
        return CAIRO_STATUS_SUCCESS;
    }
    File& file = self.m_replacement ? self.m_replacement->file : self.m_scratch;
    self.m_failed |= file.write(bytes, length).failed();
    return self.m_failed ? CAIRO_STATUS_WRITE_ERROR : CAIRO_STATUS_SUCCESS;
}

bool PrinterPages::setCopies(std::int32_t copies, bool collate)
{
    if (m_stage != Stage::idle || copies < 1)
        return false;
    m_copies = copies;
    m_collate = collate;
    return true;
}

bool PrinterPages::startDocument(std::u16string_view name, std::u16string_view path)
{
    if (m_stage != Stage::idle || (path.empty() && !findPrinter(m_device)))
        return false;
    FileError error;
    if (path.empty()) {
        error = m_scratch.openScratch();
    } else {
        m_replacement = std::make_unique<FileReplacement>();
        error = m_replacement->begin(path);
    }
    File& file = m_replacement ? m_replacement->file : m_scratch;
    if (error.failed() || file.write(m_early.data(), m_early.size()).failed()) {
        drop();
        return false;
    }
    m_name = name;
    m_early = {};
    m_stage = Stage::betweenPages;
    cairo_pdf_surface_set_metadata(m_target.get(), CAIRO_PDF_METADATA_TITLE, toUtf8(name).c_str());
    return true;
}

bool PrinterPages::startPage()
{
    if (m_stage != Stage::betweenPages || m_failed)
        return false;
    m_stage = Stage::onPage;
    return true;
}

bool PrinterPages::endPage()
{
    if (m_stage != Stage::onPage)
        return false;
    m_stage = Stage::betweenPages;
    cairo_surface_show_page(m_target.get());
    return !m_failed && cairo_surface_status(m_target.get()) == CAIRO_STATUS_SUCCESS;
}

bool PrinterPages::endDocument(Ending ending)
{
    if (m_stage == Stage::onPage)
        endPage();
    if (m_stage != Stage::betweenPages)
        return false;
    bool succeeded = ending == Ending::abort;
    if (ending == Ending::finish) {
        cairo_surface_finish(m_target.get());
        if (!m_failed && cairo_surface_status(m_target.get()) == CAIRO_STATUS_SUCCESS) {
            succeeded = m_replacement ? !m_replacement->commit().failed()
                                      : getPrintQueues().print(m_device,
                                          {m_name, m_mode.getSheetSize(), findSource(), getOptions()}, m_scratch);
        }
    }
    drop();
    return succeeded;
}

// Files that weren't handed on vanish with their objects.
void PrinterPages::drop()
{
    m_stage = Stage::ended;
    m_replacement = nullptr;
    m_scratch = {};
}

std::vector<PrintOption> PrinterPages::getOptions() const
{
    std::vector<PrintOption> options;
    if (m_copies > 1) {
        options.push_back({"copies", std::to_string(m_copies)});
        options.push_back({"multiple-document-handling",
            m_collate ? "separate-documents-collated-copies" : "separate-documents-uncollated-copies"});
    }
    constexpr const char* sides[] = {"one-sided", "two-sided-long-edge", "two-sided-short-edge"};
    if (m_mode.duplex >= 1 && m_mode.duplex <= 3)
        options.push_back({"sides", sides[m_mode.duplex - 1]});
    if (m_mode.colour == 1 || m_mode.colour == 2)
        options.push_back({"print-color-mode", m_mode.colour == 1 ? "monochrome" : "color"});
    return options;
}

std::string PrinterPages::findSource() const
{
    const PaperSource* source = std::ranges::find(paperSources, m_mode.source, &PaperSource::number);
    if (source != std::end(paperSources)) {
        for (const char* name : source->names) {
            if (name && getPrintQueues().hasSource(m_device, name))
                return name;
        }
    }
    return {};
}

} // namespace

std::unique_ptr<Pages> createPages(std::u16string_view device, const DeviceMode& mode)
{
    return std::make_unique<PrinterPages>(device, mode);
}

} // namespace plat
