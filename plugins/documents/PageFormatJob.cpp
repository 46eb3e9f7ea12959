#include "plugins/documents/PageFormatJob.h"

#include "platform/drawing/Font.h"
#include "plugins/documents/PageParts.h"

static PageFormatJob& pageJob(QPFJob* job) { return static_cast<PageFormatJob&>(*job); }

QPFFormatEntry makePageFormatEntry(const char16_t* name, std::uint32_t index, std::uint8_t pageOptions)
{
    return {.name = name,
        .index = index,
        .type = QPFFormatType::pagesInMemory,
        .pageOptions = static_cast<std::uint8_t>(pageOptions | qpfPageOption::laidOutStrings),
        .wantsBitmaps = 1,
        .clippedText = QPFClippedText::cut,
        .wantsPictureFiles = 1};
}

QPStatus QPFShareFonts(const plat::FontDirectory& (*list)())
{
    plat::useFontList(list);
    return QPStatus::ok;
}

std::uint16_t QPFGetNPageRangesW(QPFJob* job) { return pageJob(job).range.usesRange ? 1 : 0; }

QPStatus QPFGetNthPageRangeW(QPFJob* job, std::uint16_t, std::uint32_t* first, std::uint32_t* last)
{
    *first = pageJob(job).range.firstPage;
    *last = pageJob(job).range.lastPage;
    return QPStatus::ok;
}

// The frame of a title may reach over the edge of a wide page's part, while its words stand on one side of that.
static void dropWordsOfNeighbours(pages::Page& page)
{
    for (pages::Section& section : page.sections) {
        for (pages::Object& object : section.objects) {
            if (object.text.isEmpty() || (object.rect.left >= 0 && object.rect.right <= page.size.width))
                continue;
            if (const pages::Extent words = getTextExtent(object); isOnNeighbour(page, words.left, words.right))
                object.text = {};
        }
    }
}

static void addPage(QPFJob* job, KTResult<pages::Page>& page)
{
    if (page.failed())
        throw PluginError {u"A page could not be read."};
    if (pageJob(job).pageWidth == pages::PageWidth::inParts)
        dropWordsOfNeighbours(*page);
    pageJob(job).addPage(*page);
}

QPStatus QPFProcessMemPageW(QPFJob* job, std::uint32_t, std::uint16_t, const void* bytes, std::uint32_t size)
{
    return PluginJob::guard(job, [&] {
        KTResult<pages::Page> page =
            pages::readPage({static_cast<const std::byte*>(bytes), size}, pageJob(job).pageWidth);
        addPage(job, page);
    });
}

QPStatus QPFProcessPageSectionsW(
    QPFJob* job, std::uint32_t, std::uint16_t, const void* bytes, std::uint32_t size, PageSections* sections)
{
    return PluginJob::guard(job, [&] {
        KTResult<pages::Page> page = pages::readPage({static_cast<const std::byte*>(bytes), size}, *sections,
            std::move(pageJob(job).emptiedPage), pageJob(job).pageWidth);
        addPage(job, page);
        pageJob(job).emptiedPage = pages::emptyPage(std::move(*page));
    });
}
