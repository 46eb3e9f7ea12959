#include "plugins/rtfwriter/RtfJob.h"

#include "platform/files/File.h"
#include "plugins/documents/PageFormatJob.h"
#include "plugins/rtfwriter/RtfPages.h"

using rtf::word;

namespace {

// A document starts with the fonts and colours of all its pages, so the pages wait in a scratch file.
class RtfJob : public PageFormatJob {
public:
    RtfJob(const QPFReportRecord&, const char16_t* extension);

    void start() final { checkTemporary(m_pages.openScratch()); }
    void addPage(const pages::Page&) final;
    void end() final;

protected:
    static void breakPage(std::string& out, bool isFirst)
    {
        out.append(rtf::tinyParagraph).append(isFirst ? "\\par\n" : "\\pagebb\\par\n");
    }

    rtf::Tables m_tables;

private:
    virtual void appendPage(std::string& out, const pages::Page&, bool isFirst) = 0;

    std::string m_information;
    plat::File m_pages;
    std::string m_text; // of the current page
    bool m_hasPage = false;
};

RtfJob::RtfJob(const QPFReportRecord& report, const char16_t* extension)
    : PageFormatJob(extension)
    , m_tables(report.locale)
{
    for (auto [name, text] : {std::pair {"title", report.title}, {"subject", report.subject}, {"author", report.author},
             {"keywords", report.keywords}}) {
        if (text && *text)
            m_information += "{\\" + std::string(name) + " " + rtf::escape(text) + "}";
    }
}

// The bottom margin is halved or less, so that a page still fits when a word processor sets it a little longer.
std::string writePaper(const pages::Page& page)
{
    const TwipRect& margins = page.margins;
    const Twips width = margins.left + page.printableSize.width + margins.right;
    const Twips height = margins.top + page.printableSize.height + margins.bottom;
    return word("paperw", width) + word("paperh", height) + word("margl", margins.left) + word("margr", margins.right)
        + word("margt", margins.top) + word("margb", std::min(margins.bottom / 2, rtf::mostAtBottom))
        + (width > height ? "\\landscape" : "") + "\n";
}

void RtfJob::addPage(const pages::Page& page)
{
    m_text.clear();
    const bool isFirst = !std::exchange(m_hasPage, true);
    if (isFirst)
        m_text += writePaper(page);
    appendPage(m_text, page, isFirst);
    checkTemporary(m_pages.write(m_text.data(), m_text.size()));
}

void RtfJob::end()
{
    writeText("{\\rtf1\\ansi\\ansicpg1252\\uc1\\deff0\\stshfdbch0" + word("deftab", rtf::betweenTabStops) + "\n"
        + m_tables.writeTables() + "{\\info" + m_information + "}\n");
    std::vector<std::byte> buffer(UINT16_MAX);
    for (std::uint64_t position = 0, length = m_pages.getLength(); position < length; position += buffer.size()) {
        std::size_t count = 0;
        checkTemporary(m_pages.readAt(position, buffer.data(), buffer.size(), count));
        write(std::span(buffer).first(count));
    }
    writeText(std::string(rtf::tinyParagraph) + "\\par}\n");
}

class ExactJob final : public RtfJob {
public:
    ExactJob(const QPFReportRecord& report, const char16_t* extension, const QPFPageRangeOptions& options)
        : RtfJob(report, extension)
    {
        range = options;
    }

private:
    void appendPage(std::string& out, const pages::Page& page, bool isFirst) override
    {
        breakPage(out, isFirst);
        rtf::appendExactPage(out, page, m_tables);
    }
};

class EditableJob final : public RtfJob {
public:
    EditableJob(const QPFReportRecord& report, const QPFEditableRtfOptions& options)
        : RtfJob(report, u"rtf")
        , m_options(options)
    {
        range.usesRange = m_options.usesRange;
        range.firstPage = m_options.firstPage;
        range.lastPage = m_options.lastPage;
    }

private:
    void appendPage(std::string& out, const pages::Page& page, bool isFirst) override
    {
        rtf::Layout layout = rtf::collectThings(page);
        pages::Page behind {.size = page.size, .margins = page.margins, .horizontalPage = page.horizontalPage};
        std::ranges::copy_if(page.sections, std::back_inserter(behind.sections), rtf::isBehindPage);
        std::string marks = writeMarks(behind);
        if (m_options.pageBreaks != 0) {
            rtf::takeBehind(page, layout, behind);
            startSection(out, writeMarks(behind), std::move(marks), isFirst);
            breakPage(out, isFirst);
            rtf::appendEditablePage(out, page, std::move(layout), rtf::PageEnd::kept, m_tables);
            return;
        }
        if (isFirst)
            breakPage(out, isFirst);
        out += marks;
        rtf::appendEditablePage(out, page, std::move(layout), rtf::PageEnd::open, m_tables);
    }

    std::string writeMarks(const pages::Page& behind)
    {
        std::string marks;
        if (!behind.sections.empty() || !behind.drawings.empty())
            rtf::appendExactPage(marks, behind, m_tables);
        return marks;
    }

    // Some word processors paint a mark over the text unless it is in the header of its page. A header belongs to all
    // pages of a section, also to those that are added when a page runs over. A banner would lie behind other texts
    // there, so each page that has one begins a section, whose header is that of the section before if it has no other.
    void startSection(std::string& out, std::string marks, std::string marksOfAll, bool isFirst)
    {
        const bool areKnown = marks == m_marks && marksOfAll == m_marksOfAll;
        const bool hasBanner = marks != marksOfAll;
        if (areKnown && !hasBanner)
            return;
        m_marks = std::move(marks);
        m_marksOfAll = std::move(marksOfAll);
        out += isFirst ? "" : "\\sect\\sectd";
        out += "\\headery0";
        out += hasBanner ? "\\titlepg" : "";
        if (!areKnown)
            out += (hasBanner ? writeHeader("\\headerf", m_marks) : "") + writeHeader("\\header", m_marksOfAll);
        out += "\n";
    }

    static std::string writeHeader(const char* name, const std::string& marks)
    {
        return "{" + std::string(name) + (marks.empty() ? std::string(rtf::tinyParagraph) + "\\par" : marks) + "}";
    }

    const QPFEditableRtfOptions m_options;
    std::string m_marks; // behind the last page
    std::string m_marksOfAll; // and behind those that are added when it runs over
};

} // namespace

std::unique_ptr<QPFJob> createExactRtfJob(
    const QPFReportRecord& report, const char16_t* extension, const QPOptions* options)
{
    return createJob<ExactJob, QPFPageRangeOptions>(report, options, extension);
}

std::unique_ptr<QPFJob> createEditableRtfJob(const QPFReportRecord& report, const QPOptions* options)
{
    return createJob<EditableJob, QPFEditableRtfOptions>(report, options);
}

QPFFormatEntry makeRtfFormatEntry(const char16_t* name, std::uint32_t index)
{
    return makePageFormatEntry(name, index, qpfPageOption::horizontalPages);
}
