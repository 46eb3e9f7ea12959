// Lays out lines and boxes as older versions did: by the order of sections alone, without regard to groups.
#include "print/format/spans/PFSpanFormatter.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"

#include <ranges>

namespace {

class PFLineBoxFormatter : PFSpanFormatter {
public:
    PFLineBoxFormatter(const PFFormattedPage& page, const DSReportDefinitionInterface& definition)
        : PFSpanFormatter(page, definition)
    {
    }

    std::vector<PFFormattedDrawingSpan> placeSpans();

private:
    enum class Reason { newColumn, suppressedSections }; // why spans may begin at the top of a section
    using OpenSpan = std::vector<Span>::iterator;

    OpenSpan findOpen(const PFSpanningObject& object) { return std::ranges::find(m_open, &object, &Span::object); }
    void openSpansThroughSection(const PFFormattedSection&, const PFFormattedSection* previous, Reason);
    void openSpansStartingInSection(const PFFormattedSection&);
    void closeSpansEndingInSection(std::size_t sectionIndex);
    void closeLastSpanInEndSection();
    void close(OpenSpan, Twips bottom);
    void closeAllOpenSpans(Twips bottom);

    std::vector<Span> m_open;
};

std::vector<PFFormattedDrawingSpan> PFLineBoxFormatter::placeSpans()
{
    auto firstOfBody = std::ranges::find(m_sections, false, &PFFormattedSection::isPageSection);
    if (firstOfBody != m_sections.end())
        openSpansThroughSection(**firstOfBody, nullptr, Reason::newColumn);

    bool isBodySeen = false;
    const PFFormattedSection* previous = nullptr;
    for (std::size_t i = 0; i < m_sections.size(); previous = m_sections[i++]) {
        const PFFormattedSection& section = *m_sections[i];
        if (!isBodySeen && (section.isBodySection() || !section.isHeader())) {
            isBodySeen = true;
            openSpansThroughSection(section, previous, Reason::suppressedSections);
        } else if (previous && previous->x != section.x) {
            closeAllOpenSpans(previous->getBottom());
            openSpansThroughSection(section, previous, Reason::newColumn);
        } else if (section.suppressedLevels != 0) {
            openSpansThroughSection(section, previous, Reason::suppressedSections);
        }
        openSpansStartingInSection(section);
        closeSpansEndingInSection(i);
    }
    closeAllOpenSpans(m_page.isEmbedded ? m_page.getContentHeight() : m_page.bodySize.height);

    std::ranges::reverse(m_finished); // of two spans of one object, the later is drawn first
    std::ranges::stable_sort(m_finished, {},
        [](const Span& finished) { return std::pair(finished.object->start.order, finished.object->indexInSection); });
    return takeSpans();
}

bool wasStartSuppressedBefore(const PFSpanningObject& object, const PFFormattedSection& section, std::size_t pageLevel)
{
    const std::size_t level = object.start.kind == RDAreaPairKind::page ? pageLevel : object.start.level;
    return level < 64 && (section.suppressedLevels >> level & 1) != 0;
}

void PFLineBoxFormatter::openSpansThroughSection(
    const PFFormattedSection& section, const PFFormattedSection* previous, Reason reason)
{
    const std::pair here(section.getInfo().order, section.heightPrintedBefore);
    for (const PFSpanningObject& object : m_objects) {
        const bool isContinued =
            reason == Reason::newColumn && !(object.start.kind == RDAreaPairKind::page && object.start.isHeader);
        if (object.isHorizontal
            || !(isContinued || wasStartSuppressedBefore(object, section, m_definition.getNGroupLevels() + 1u)))
            continue;
        const std::pair end(object.end.order, object.end.point.y);
        auto open = findOpen(object);
        if (object.start.order < here.first && end >= here) {
            if (open != m_open.end())
                continue;
            m_open.push_back({&object, object.makeSpanThrough(section, section.x)});
            m_open.back().span.hasTop = reason != Reason::newColumn;
            closeLastSpanInEndSection();
        } else if (open != m_open.end() && (object.start.order > here.first || end <= here)) {
            close(open, (previous ? previous : &section)->getBottom());
        }
    }
}

void PFLineBoxFormatter::openSpansStartingInSection(const PFFormattedSection& section)
{
    for (const PFSpanningObject& object : m_objects) {
        if (!object.startsIn(section) || findOpen(object) != m_open.end())
            continue;
        m_open.push_back({&object, object.makeSpanAtStart(section, section.x)});
        if (object.isHorizontal)
            close(m_open.end() - 1, m_open.back().span.rect.top);
        else
            closeLastSpanInEndSection();
    }
}

// An object that starts in a page section or the report header ends in the last instance of its end section.
void PFLineBoxFormatter::closeLastSpanInEndSection()
{
    const PFSpanningObject& object = *m_open.back().object;
    if (object.start.kind != RDAreaPairKind::page && !object.start.isOuterHeader())
        return;
    for (const PFFormattedSection* section : std::views::reverse(m_sections)) {
        if (object.endsIn(*section))
            return close(m_open.end() - 1, object.getBottomIn(*section));
    }
}

void PFLineBoxFormatter::closeSpansEndingInSection(std::size_t sectionIndex)
{
    const PFFormattedSection& section = *m_sections[sectionIndex];
    for (const PFSpanningObject& object : m_objects) {
        if (auto open = findOpen(object); open != m_open.end() && object.endsIn(section)) {
            open->span.isBottomOpen = leavesBottomOpen(object, sectionIndex);
            close(open, object.getBottomIn(section));
        }
    }
}

void PFLineBoxFormatter::close(OpenSpan open, Twips bottom)
{
    finishSpan(std::move(*open), bottom);
    m_open.erase(open);
}

void PFLineBoxFormatter::closeAllOpenSpans(Twips bottom)
{
    for (Span& open : m_open) {
        open.span.hasBottom = false;
        finishSpan(std::move(open), bottom);
    }
    m_open.clear();
}

} // namespace

std::vector<PFFormattedDrawingSpan> placeSpansBySectionOrder(
    const PFFormattedPage& page, const DSReportDefinitionInterface& definition)
{
    return PFLineBoxFormatter(page, definition).placeSpans();
}
