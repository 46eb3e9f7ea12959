#include "platform/files/File.h"
#include "platform/files/Path.h"
#include "platform/pdf/PdfWriter.h"
#include "platform/printing/Printer.h"

namespace plat {

namespace {

// Paper sources by their stored numbers. Those without a name here are left to the printer.
struct PaperSource {
    std::int16_t number;
    std::array<std::string_view, 8> names; // queues call them differently
};
constexpr PaperSource paperSources[] = {
    {1, {"top", "upper", "tray-1", "main"}},
    {2, {"bottom", "lower", "tray-2", "alternate"}},
    {3, {"middle", "tray-3", "center"}},
    {4, {"manual", "by-pass-tray", "bypass-tray", "bypass", "multipurpose", "multi-tray"}},
    {5, {"envelope", "envelope-feeder"}},
    {6,
        {"envelope-manual", "manual", "by-pass-tray", "bypass-tray", "bypass", "multipurpose", "multi-tray",
            "envelope"}},
    {8, {"main-roll", "roll-1", "roll"}},
    {11, {"large-capacity"}},
    {14, {"main", "cassette", "tray-1"}},
};

// Drivers call "tray-2" also "2-tray", "Tray2", "cassette-2" and "paper-drawer-2".
bool isSource(std::string_view offered, std::string_view wanted)
{
    if (offered == wanted)
        return true;
    constexpr std::string_view digits = "0123456789", tray = "tray-";
    const std::size_t start = offered.find_first_of(digits);
    if (!wanted.starts_with(tray) || start == offered.npos)
        return false;
    const std::size_t end = std::min(offered.find_first_not_of(digits, start), offered.size());
    const auto holds = [&](std::string_view word) {
        return std::ranges::search(offered, word, {}, [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; }).size()
            > 0;
    };
    return offered.substr(start, end - start) == wanted.substr(tray.size())
        && (holds("tray") || holds("cassette") || holds("drawer"));
}

SurfaceInfo describePageOf(std::u16string_view device, const DeviceMode& mode)
{
    const std::optional<SheetMargins> margins = device.empty() ? std::nullopt : getPrinterMargins(device, mode);
    return describePage(mode, margins.value_or(SheetMargins()));
}

// The document is a PDF, written to a nameless file for the printer, or beside the file that it is to become.
class PrinterPages final : public Pages {
public:
    PrinterPages(std::u16string_view device, const DeviceMode&);

    Surface& getSurface() override { return m_writer->getSurface(); }
    bool setCopies(std::int32_t copies, bool collate) override;
    bool startDocument(std::u16string_view name, std::u16string_view file) override;
    bool startPage() override;
    bool endPage() override;
    bool endDocument(Ending) override;

private:
    enum class Stage { idle, betweenPages, onPage, ended };

    std::vector<PrintOption> getOptions() const;
    std::string findSource() const;
    void drop();
    void throwFileError() const; // if there was one

    std::u16string m_device;
    DeviceMode m_mode;
    std::int32_t m_copies = 1;
    bool m_collate = false;
    std::unique_ptr<PdfWriter> m_writer;

    Stage m_stage = Stage::idle;
    std::u16string m_name;
    std::u16string m_path; // empty when the document goes to the printer
    FileError m_error;
    File m_scratch;
    std::unique_ptr<FileReplacement> m_replacement;
};

PrinterPages::PrinterPages(std::u16string_view device, const DeviceMode& mode)
    : m_device(device)
    , m_mode(mode)
    , m_copies(std::max<std::int32_t>(mode.copies, 1))
    , m_collate(mode.collate == 1)
{
    m_writer = PdfWriter::create(describePageOf(device, mode), [this](std::span<const std::byte> bytes) {
        File& file = m_replacement ? m_replacement->file : m_scratch;
        if (!m_error.failed())
            m_error = file.write(bytes.data(), bytes.size());
        return !m_error.failed();
    });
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
    m_path = path;
    if (path.empty()) {
        m_error = m_scratch.openScratch();
    } else {
        m_replacement = std::make_unique<FileReplacement>();
        m_error = m_replacement->begin(path);
    }
    if (m_error.failed()) {
        drop();
        throwFileError();
    }
    m_name = name;
    m_stage = Stage::betweenPages;
    return true;
}

bool PrinterPages::startPage()
{
    if (m_stage != Stage::betweenPages)
        return false;
    m_stage = Stage::onPage;
    m_writer->startPage();
    return true;
}

bool PrinterPages::endPage()
{
    if (m_stage != Stage::onPage)
        return false;
    m_stage = Stage::betweenPages;
    if (m_writer->endPage())
        return true;
    throwFileError();
    return false;
}

bool PrinterPages::endDocument(Ending ending)
{
    if (m_stage == Stage::onPage) {
        m_stage = Stage::betweenPages;
        m_writer->endPage();
    }
    if (m_stage != Stage::betweenPages)
        return false;
    bool succeeded = ending == Ending::abort;
    if (ending == Ending::finish && m_writer->finish({.title = m_name})) {
        if (m_replacement)
            m_error = m_replacement->commit(FileReplacement::Content::canBeMadeAgain);
        succeeded = m_replacement
            ? !m_error.failed()
            : getPrintQueues()->print(m_device, {m_name, m_mode.getSheetSize(), findSource(), getOptions()}, m_scratch);
    }
    drop();
    if (ending == Ending::finish)
        throwFileError();
    return succeeded;
}

void PrinterPages::throwFileError() const
{
    if (m_error.failed())
        throw FileException(m_error.cause, m_error.systemError, m_path.empty() ? tempFolder() : m_path);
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
    if (source == std::end(paperSources))
        return {};
    const std::vector<std::string> offered = getPrintQueues()->getSources(m_device);
    for (const std::string_view name : source->names) {
        if (name.empty())
            break;
        const auto found = std::ranges::find_if(offered, [&](const std::string& each) { return isSource(each, name); });
        if (found != offered.end())
            return *found;
    }
    return {};
}

} // namespace

std::unique_ptr<Pages> createPages(std::u16string_view device, const DeviceMode& mode)
{
    return std::make_unique<PrinterPages>(device, mode);
}

} // namespace plat
