#include "print/format/PFFormattedPage.h"

#include "ktlib/base/KTScope.h"
#include "ktlib/documents/KTSummInfo.h"
#include "ktlib/drawing/KTPort.h"
#include "ktlib/pictures/KTQuantizer.h"
#include "main/OptionGroups.h"
#include "platform/drawing/ScriptText.h"
#include "platform/pictures/PackedBitmap.h"
#include "platform/pictures/Thumbnail.h"
#include "print/format/objects/PFFormattedSubReportObject.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/sections/RDSection.h"

#include <ranges>

PFFormattedPage::PFFormattedPage(std::uint32_t number, TwipSize size)
    : pageNumber(number)
    , bodySize(size)
{
}

PFFormattedPage::~PFFormattedPage() = default;

Twips PFFormattedPage::getContentWidth() const
{
    Twips width = 0;
    for (const auto& section : m_sections)
        width = std::max(width, section->x + section->width);
    return width;
}

TwipSize PFFormattedPage::getDrawnSize(TwipSize area) const
{
    using enum PFFormattedSection::Bounds;
    TwipSize drawn = area;
    for (const auto& section : m_sections)
        drawn.width = std::max(drawn.width, section->x + section->getDrawnWidth(isEmbedded ? frame : sheet));
    for (const PFFormattedDrawingSpan& line : m_lineSpans) {
        if (!line.isVisible() || line.rect.right > area.width || line.rect.bottom > area.height)
            continue;
        const TwipRect border = line.getBorderRect();
        drawn = {std::max(drawn.width, border.right), std::max(drawn.height, border.bottom)};
    }
    return drawn;
}

Twips PFFormattedPage::getContentHeight() const
{
    Twips height = 0;
    for (const auto& section : m_sections)
        height = std::max(height, section->getBottom());
    return height;
}

bool PFFormattedPage::isBlank() const
{
    return m_boxSpans.empty() && m_lineSpans.empty() && std::ranges::all_of(m_sections, [](const auto& section) {
        return std::ranges::all_of(section->getObjects(), &PFFormattedReportObject::isBlank);
    });
}

Twips PFFormattedPage::getWidthOfGrids() const
{
    Twips width = 0;
    for (const auto& section : m_sections) {
        for (const PFObjectPtr& object : section->getObjects()) {
            if (object->getInfo().kind == PFReportObjectInfo::Kind::grid && object->isVisible())
                width = std::max(width, section->x + object->getBorderRect().right);
        }
    }
    return width;
}

// --- Finishing

void PFFormattedPage::finish(const DSReportDefinitionInterface& definition)
{
    widenSections();
    for (const auto& section : m_sections) {
        if (section->getInfo().showsHorizontalPageNumber)
            section->tellObjectsHorizontalPage(m_horizontalPageCount, bodySize.width);
    }
    layoutSpans(definition);
    for (const auto& section : m_sections) {
        for (const PFObjectPtr& object : section->getObjects()) {
            if (object->getInfo().kind != PFReportObjectInfo::Kind::inPlaceSubreport)
                continue;
            const auto* page = static_cast<const PFFormattedInPlaceSubReportObject&>(*object).getEmbeddedPage();
            isJapanese = isJapanese || (page && page->isJapanese);
        }
    }
}

// Sections outside columns reach to the right edge of the last horizontal page, or of a subreport's frame, which only
// grids widen.
void PFFormattedPage::widenSections()
{
    constexpr Twips halfPoint = 10; // An A4 page is 841.9 points long, and designs reckon with 842.
    const Twips contentWidth = isEmbedded ? std::max(bodySize.width, getWidthOfGrids()) : getContentWidth();
    const Twips pageCount = isEmbedded ? 1 : std::max((contentWidth - 1 - halfPoint) / bodySize.width + 1, 1);
    m_horizontalPageCount = static_cast<std::uint32_t>(pageCount);
    for (const auto& section : m_sections) {
        if (section->isEmptyMarker() || section->getInfo().usesColumnLayout)
            continue;
        const bool repeats = pageCount > 1 && !section->getInfo().hasRelativePositions;
        section->width = std::max((repeats ? pageCount * bodySize.width : contentWidth) - section->x, 0);
        if (repeats)
            section->repeatObjectsAcrossPages(m_horizontalPageCount, bodySize.width);
    }
}

void PFFormattedPage::layoutSpans(const DSReportDefinitionInterface& definition)
{
    auto place = getFormatOptionGroup().useOldLineBoxFormatter ? placeSpansBySectionOrder : placeSpans;
    for (PFFormattedDrawingSpan& span : place(*this, definition)) {
        std::vector<PFFormattedDrawingSpan>& list = span.isBox() ? m_boxSpans : m_lineSpans;
        for (std::uint32_t page = 1; page < m_horizontalPageCount && span.drawing.format->auxFlag3; ++page) {
            list.push_back(span);
            span.rect = span.rect.offsetBy(bodySize.width, 0);
            span.isCopy = true;
        }
        list.push_back(std::move(span));
    }
}

// --- Drawing

void PFFormattedPage::drawPage(KTPort& port, TwipPoint offset) const
{
    drawPageInRect(port, {INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX}, offset);
}

void PFFormattedPage::drawPageInRect(KTPort& port, const TwipRect& rect, TwipPoint offset) const
{
    auto isDrawn = [&](const PFFormattedSection& section) {
        const bool isPageFooter = section.isPageSection() && !section.isHeader();
        return !section.isEmptyMarker()
            && (isPageFooter || (section.y + offset.y <= rect.bottom && section.getBottom() + offset.y >= rect.top));
    };
    const KTAtEnd end([&] { // for what is drawn afterwards
        if (!isEmbedded)
            plat::drawJapaneseForms(false);
    });
    if (!isEmbedded)
        plat::drawJapaneseForms(isJapanese);
    port.save();
    port.getSurface().setBackground(false, port.getSurface().getState().background);
    for (const auto& section : m_sections) {
        if (isDrawn(*section))
            section->fillBackground(port, offset);
    }
    auto drawSpans = [&](bool areFilled) {
        for (const auto* spans : {&m_boxSpans, &m_lineSpans}) {
            for (const PFFormattedDrawingSpan& span : *spans)
                span.draw(port, offset, areFilled);
        }
    };
    drawSpans(true);
    auto underlays = [&](const auto& section) { return isDrawn(*section) && section->options->underlaySection; };
    if (std::ranges::any_of(m_sections, underlays)) { // A picture or a large "DRAFT" lies under the lines, too.
        for (const auto& section : m_sections | std::views::filter(underlays))
            section->drawObjects(port, offset);
        drawSpans(false);
    }
    for (const auto& section : m_sections) {
        if (isDrawn(*section) && !underlays(section))
            section->drawObjects(port, offset);
    }
    port.restore();
}

void PFFormattedPage::makeThumbnail(RDReportDocument& document) const
{
    KTSummInfo* summary = document.getSummInfo();
    if (!summary)
        return;
    if (document.isSubreport() || !document.savePreviewPicture)
        return summary->setThumbnail({});

    constexpr KTRatio scale {20, 100};
    constexpr std::int32_t longestSide = 4096; // pixels; the rest of an absurdly large page is left out
    const PageMargins margins = document.getDefinition().page.getMargins();
    const KTTransform transform(KTFontDesc::screenDpi, KTFontDesc::screenDpi, scale);
    const Twips width = static_cast<Twips>(m_horizontalPageCount) * bodySize.width + margins.left + margins.right;
    plat::Bitmap bitmap;
    bitmap.width = std::clamp(transform.mapX(width), 1, longestSide);
    bitmap.height = std::clamp(transform.mapY(document.getDefinition().page.getSize().height), 1, longestSide);
    bitmap.pixels.assign(static_cast<std::size_t>(bitmap.width) * static_cast<std::size_t>(bitmap.height), 0xFFFFFFFF);
    {
        std::unique_ptr<plat::Surface> surface = plat::createBitmapSurface(bitmap);
        KTPort port(*surface, scale);
        drawPage(port, {margins.left, margins.top});
    }
    summary->setThumbnail(
        plat::makeThumbnail(plat::PackedBitmap::fromBitmap(bitmap, KTQuantizer().findColours(bitmap))));
}

// --- Dump

KTString PFFormattedPage::dump() const
{
    KTString out = KTString::fromUtf8("page " + std::to_string(pageNumber) + "\n");
    dump(out, {}, 1);
    return out;
}

void PFFormattedPage::dump(KTString& out, TwipPoint offset, std::size_t depth) const
{
    for (const auto& section : m_sections) {
        if (section->isEmptyMarker())
            continue;
        const TwipRect rect = section->getRect().offsetBy(offset.x, offset.y);
        startDumpLine(out, depth, section->getDefinition().getShortName(), rect);
        out += section->isRepeatedHeader ? u" repeated\n" : u"\n";
        for (const PFObjectPtr& object : section->getObjects())
            object->dump(out, {rect.left, rect.top}, depth + 1);
    }
    for (const auto* spans : {&m_boxSpans, &m_lineSpans}) {
        for (const PFFormattedDrawingSpan& span : *spans) {
            if (!span.isVisible())
                continue;
            startDumpLine(out, depth, span.isBox() ? u"Box" : u"Line", span.rect.offsetBy(offset.x, offset.y));
            if (span.isBox())
                out += KTString(span.drawsTop() ? u"" : u" open above") + (span.drawsBottom() ? u"" : u" open below");
            out += u'\n';
        }
    }
}
