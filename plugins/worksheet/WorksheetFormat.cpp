#include "plugins/documents/PageFormatJob.h"
#include "plugins/worksheet/Layout.h"

namespace {

using Kind = pages::Section::Kind;

struct Format {
    const char16_t* name;
    std::unique_ptr<worksheet::Layout> (*createLayout)(const QPFReportRecord&, const QPFWorksheetOptions&);
};

// By their index. All write the same kind of file.
constexpr Format formats[] = {
    {u"Excel 2.1", worksheet::createPageLayout},
    {u"Excel 3.0", worksheet::createPageLayout},
    {u"Excel 4.0", worksheet::createPageLayout},
    {u"Excel 5.0", worksheet::createPageLayout},
    {u"Excel 5.0, tabular", worksheet::createTabularLayout},
    {u"Excel 7.0", worksheet::createPageLayout},
    {u"Excel 7.0, tabular", worksheet::createTabularLayout},
    {u"Excel 8.0", worksheet::createPageLayout},
    {u"Excel 8.0, tabular", worksheet::createTabularLayout},
    {u"Excel 97", worksheet::createPageLayout},
    {u"Excel, data only", worksheet::createDataLayout},
};

// Chooses the sections of each page, and leaves their arrangement to a layout.
class WorksheetJob final : public PageFormatJob {
public:
    WorksheetJob(const QPFReportRecord& report, const Format& format, const QPFWorksheetOptions& options)
        : PageFormatJob(u"xls")
        , m_report(report)
        , m_format(format)
        , m_options(options)
    {
        pageWidth = pages::PageWidth::whole;
        range.usesRange = !options.allPages;
        range.firstPage = options.firstPage;
        range.lastPage = options.lastPage;
    }

private:
    // In one row, a form or a calendar would print tiny and lose its order, so such a report has no tabular form.
    void createLayout(Twips paperWidth)
    {
        using namespace worksheet;
        const bool becomesTabular = m_options.useTabularFormat && m_format.createLayout == createPageLayout;
        const auto wanted = becomesTabular ? createTabularLayout : m_format.createLayout;
        const bool isForm = wanted == createTabularLayout && hasForms(m_report, paperWidth);
        m_layout = (isForm ? createPageLayout : wanted)(m_report, m_options);
    }

    void addPage(const pages::Page& page) override
    {
        if (!m_layout)
            createLayout(page.printableSize.width);
        const bool repeats = m_options.pageAreaPair == vxExportPageAreaPairForEachPage;
        const bool isOnce = m_options.pageAreaPair == vxExportPageAreaPairOncePerReport;
        const bool isLast = page.isLastPage || (range.usesRange && page.number == range.lastPage);
        const bool wantsHeader = repeats || (isOnce && !m_isBelowPageHeader);
        const bool wantsFooter = repeats || (isOnce && isLast);

        // Between the records, a heading that is repeated would look like that of another group.
        const bool wantsRepeated = repeats || !std::exchange(m_hasPage, true);

        std::vector<const pages::Section*> sections;
        sections.reserve(page.sections.size());
        for (const pages::Section& section : page.sections) {
            if (section.kind == Kind::pageHeader       ? wantsHeader
                    : section.kind == Kind::pageFooter ? wantsFooter
                                                       : wantsRepeated || !section.isRepeated)
                sections.push_back(&section);
            if (section.kind != Kind::reportHeader && section.kind != Kind::pageFooter && !section.objects.empty())
                m_isBelowPageHeader = true;
        }
        m_layout->addPage(page, sections, wantsRepeated);
    }

    void end() override
    {
        if (!m_layout) // the report shows nothing
            createLayout(std::numeric_limits<Twips>::max());
        m_layout->save([this](std::span<const std::byte> bytes) { write(bytes); });
    }

    const QPFReportRecord& m_report;
    const Format& m_format;
    const QPFWorksheetOptions m_options;
    std::unique_ptr<worksheet::Layout> m_layout;
    bool m_hasPage = false;
    bool m_isBelowPageHeader = false; // A later one, such as "continued on page 2", would stand between the records.
};

std::vector<QPFFormatEntry> makeEntries()
{
    std::vector<QPFFormatEntry> entries;
    for (std::uint32_t index = 0; const Format& format : formats) {
        entries.push_back(makePageFormatEntry(format.name, index++));
        entries.back().pageOptions = qpfPageOption::fieldFormats; // a string in lines would lack those that don't fit
        entries.back().clippedText = QPFClippedText::whole;
    }
    return entries;
}

} // namespace

const QPFFormatList& getFormats()
{
    static const FormatList list("XLS", makeEntries());
    return list;
}

std::unique_ptr<QPFJob> createFormatJob(const QPFReportRecord& report, std::uint32_t index, const QPOptions* given)
{
    if (index >= std::size(formats))
        throw PluginError {.status = QPStatus::badArgument};
    return createJob<WorksheetJob, QPFWorksheetOptions>(report, given, formats[index]);
}
