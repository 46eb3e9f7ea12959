#include "plugins/documents/PageFormatJob.h"
#include "plugins/html/DocumentFiles.h"
#include "plugins/htmlpage/HtmlPage.h"
#include "plugins/htmlpage/HtmlText.h"

namespace {

// With a file name in its options the job writes that file, say report.html, and beside it report.picture1.png and
// report.page2.html. Without one it writes a single self-contained document to the destination.
class HtmlJob final : public PageFormatJob {
public:
    HtmlJob(const QPFReportRecord&, const QPFHtmlOptions&);
    ~HtmlJob() override;

    void start() override;
    void addPage(const pages::Page&) override;
    void end() override;

private:
    std::string nameBeside(const std::string& part) const;
    std::string getPageName(std::uint32_t number) const;
    std::string getPictureName(std::size_t number, pages::PictureFile::Format) const;
    std::string storePicture(const pages::PictureFile&);
    void add(std::uint32_t pageNumber, std::string_view text);
    std::string writeNavigatorInOneFile(const pages::Page&) const;
    std::string writeNavigatorOfFile(std::uint32_t number) const;
    void removeEarlierFiles() const;
    void announceOtherFiles();

    const KTString m_title;
    std::string m_language; // of the document
    const KTString m_path;
    const QPFHtmlOptions m_options;
    std::optional<DocumentFiles> m_files;
    std::uint32_t m_pageCount = 0;

    // A picture that is repeated is stored once. Only recent ones are remembered, which bounds the memory.
    std::unordered_map<std::string, std::string> m_pictureNames; // by content
    std::size_t m_rememberedSize = 0;
    std::vector<pages::PictureFile::Format> m_pictureFormats; // of the files

    std::vector<std::u16string> m_otherPaths;
    std::vector<QPFOutputFile> m_otherFiles;
    std::vector<const QPFOutputFile*> m_announcedFiles {&file};
};

HtmlJob::HtmlJob(const QPFReportRecord& report, const QPFHtmlOptions& options)
    : PageFormatJob(u"html")
    , m_title(report.title ? report.title : u"")
    , m_path(options.fileName ? options.fileName : u"")
    , m_options(options)
{
    if (!m_path.isEmpty()) {
        file.isNamed = 1;
        file.name = m_path.c_str();
    }
}

// For a report that has no pages now, the engine removes the main file of the last run. The others go with it.
HtmlJob::~HtmlJob()
{
    guard(nullptr, [this] {
        if (m_files && m_files->wasMainFileRemoved())
            removeEarlierFiles();
    });
}

void HtmlJob::start()
{
    if (file.isNamed)
        m_files.emplace(m_path);
    else if (m_options.separatesPages)
        throw PluginError {u"Separate pages need an HTML file name."};
}

std::string HtmlJob::nameBeside(const std::string& part) const
{
    const std::string& main = m_files->getMainName();
    return main.substr(0, main.rfind('.')) + "." + part;
}

std::string HtmlJob::getPageName(std::uint32_t number) const
{
    return number == 1 ? m_files->getMainName() : nameBeside("page" + std::to_string(number) + ".html");
}

std::string HtmlJob::getPictureName(std::size_t number, pages::PictureFile::Format format) const
{
    return nameBeside(
        "picture" + std::to_string(number) + (format == pages::PictureFile::Format::png ? ".png" : ".jpg"));
}

std::string HtmlJob::storePicture(const pages::PictureFile& picture)
{
    constexpr std::size_t maxRememberedSize = 32 << 20;
    if (!m_files)
        return html::embedPicture(picture);
    if (m_rememberedSize > maxRememberedSize) {
        m_pictureNames.clear();
        m_rememberedSize = 0;
    }
    const std::string_view content(reinterpret_cast<const char*>(picture.bytes.data()), picture.bytes.size());
    std::string& name = m_pictureNames[std::string(content)];
    if (name.empty()) {
        m_pictureFormats.push_back(picture.format);
        name = getPictureName(m_pictureFormats.size(), picture.format);
        m_files->append(name, content);
        m_rememberedSize += content.size();
    }
    return html::encodeForUrl(name);
}

void HtmlJob::add(std::uint32_t number, std::string_view text)
{
    if (m_files)
        m_files->append(getPageName(m_options.separatesPages ? number : 1), text);
    else
        writeText(text);
}

std::string HtmlJob::writeNavigatorInOneFile(const pages::Page& page) const
{
    html::Navigator navigator {.number = page.number, .count = page.isPageCountKnown ? page.knownPageCount : 0};
    if (page.number > 1) {
        navigator.first = "#page-1";
        navigator.previous = "#page-" + std::to_string(page.number - 1);
    }
    if (!page.isLastPage) {
        navigator.next = "#page-" + std::to_string(page.number + 1);
        navigator.last = "#last-page";
    }
    return html::writeNavigator(navigator);
}

std::string HtmlJob::writeNavigatorOfFile(std::uint32_t number) const
{
    auto addressOf = [&](std::uint32_t other) { return html::encodeForUrl(getPageName(other)); };
    html::Navigator navigator {.number = number, .count = m_pageCount};
    if (number > 1) {
        navigator.first = addressOf(1);
        navigator.previous = addressOf(number - 1);
    }
    if (number < m_pageCount) {
        navigator.next = addressOf(number + 1);
        navigator.last = addressOf(m_pageCount);
    }
    return html::writeNavigator(navigator);
}

void HtmlJob::addPage(const pages::Page& page)
{
    // The navigator of a separate page is written last, when the pages have been counted, but it is shown first.
    constexpr std::string_view navigatorOnTop = "body{display:grid}.report-navigator{order:-1}\n";

    std::string text;
    ++m_pageCount;
    if (m_options.separatesPages || m_pageCount == 1) {
        m_language = html::findLanguage(page);
        text = html::startDocument(m_title,
            html::writeStyleSheet(page) += m_options.separatesPages ? navigatorOnTop : std::string_view(), m_language);
    }
    if (!m_options.separatesPages && page.horizontalPage == 1) { // a page that is too wide for the paper comes in parts
        text += "<div id=\"page-" + std::to_string(page.number) + "\"></div>\n";
        text += page.isLastPage ? "<div id=\"last-page\"></div>\n" : "";
        text += m_options.hasPageNavigator ? writeNavigatorInOneFile(page) : "";
    }
    text += html::writePage(page,
        {.ofPicture = [this](const pages::PictureFile& picture) { return storePicture(picture); },
            .ofHyperlink = pages::getSafeHyperlink},
        m_language);
    add(m_pageCount, text);
}

// An earlier document of this name may have had more pages or pictures.
void HtmlJob::removeEarlierFiles() const
{
    using enum pages::PictureFile::Format;
    for (std::uint32_t number = m_options.separatesPages ? std::max(m_pageCount, 1U) + 1 : 2;
         m_files->removeEarlier(getPageName(number));)
        ++number;
    auto removePicture = [&](std::size_t number, pages::PictureFile::Format format) {
        return m_files->removeEarlier(getPictureName(number, format));
    };
    for (std::size_t i = 0; i < m_pictureFormats.size(); ++i)
        removePicture(i + 1, m_pictureFormats[i] == png ? jpeg : png);
    for (std::size_t number = m_pictureFormats.size() + 1;; ++number) {
        const bool hadPng = removePicture(number, png);
        if (!removePicture(number, jpeg) && !hadPng)
            break;
    }
}

// A destination that passes the document on, such as mail, needs its pictures and further pages too.
void HtmlJob::announceOtherFiles()
{
    m_otherPaths = m_files->getOtherPaths();
    m_otherFiles.resize(std::min<std::size_t>(m_otherPaths.size(), UINT16_MAX - 1));
    for (std::size_t i = 0; i < m_otherFiles.size(); ++i) {
        m_otherFiles[i] = {.isNamed = 1, .name = m_otherPaths[i].c_str()};
        m_announcedFiles.push_back(&m_otherFiles[i]);
    }
    fileList.files = {static_cast<std::uint16_t>(m_announcedFiles.size()), m_announcedFiles.data()};
}

void HtmlJob::end()
{
    for (std::uint32_t number = 1; number <= (m_options.separatesPages ? m_pageCount : 1); ++number) {
        std::string navigator =
            m_options.separatesPages && m_options.hasPageNavigator ? writeNavigatorOfFile(number) : "";
        add(number, navigator += html::endOfDocument);
    }
    if (m_files) {
        m_files->commit();
        removeEarlierFiles();
        announceOtherFiles();
    }
}

} // namespace

// Hosts choose among three dialects of early browsers. All of them get the HTML that browsers read today.
const QPFFormatList& getFormats()
{
    using qpfPageOption::horizontalPages;
    static const FormatList list("HTML",
        {makePageFormatEntry(u"HTML 4.0", 3, horizontalPages), makePageFormatEntry(u"HTML 3.2", 2, horizontalPages),
            makePageFormatEntry(u"HTML 3.2 extended", 1, horizontalPages)});
    return list;
}

std::unique_ptr<QPFJob> createFormatJob(const QPFReportRecord& report, std::uint32_t, const QPOptions* given)
{
    return createJob<HtmlJob, QPFHtmlOptions>(report, given);
}
