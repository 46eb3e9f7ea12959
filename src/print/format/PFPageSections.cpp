#include "print/format/PFPageSections.h"

#include "print/datasource/context/DSDataContext.h"
#include "print/format/PFAreaInfoCache.h"
#include "reportdef/reportobj/sections/RDSection.h"

PFPageSections::PFPageSections(PFFormattedPage& page, PFPageCursor start, std::uint32_t firstRecordNumber)
    : cursor(std::move(start))
    , m_page(page)
    , m_firstRecordNumber(firstRecordNumber)
{
}

const PFFormattedSection* PFPageSections::getFirstOfBody() const
{
    return m_firstBodyIndex ? m_shown[*m_firstBodyIndex] : nullptr;
}

Twips PFPageSections::getHeightFrom(std::size_t index) const
{
    Twips height = 0;
    for (; index < m_shown.size(); ++index)
        height += m_shown[index]->height;
    return height;
}

static bool isMarkerOf(const PFFormattedSection& section, RDAreaPairKind kind)
{
    return section.isEmptyMarker() && section.getInfo().kind == kind;
}

void PFPageSections::add(std::unique_ptr<PFFormattedSection> section)
{
    PFFormattedPage::Sections& sections = m_page.changeSections();
    if (section->isHeader() && !sections.empty() && isMarkerOf(*sections.back(), RDAreaPairKind::detail))
        sections.pop_back();
    if (!section->isPageSection())
        m_lastRecordNumber = section->getRecordNumber();
    PFFormattedSection& added = *sections.emplace_back(std::move(section));
    if (added.isEmptyMarker()) {
        added.y = cursor.getY();
        return;
    }

    cursor.place(added);
    if (added.isPageSection() || added.isRepeatedHeader)
        m_headerHeight += added.options->underlaySection ? 0 : added.height;
    else if (!m_firstBodyIndex)
        m_firstBodyIndex = m_shown.size();
    m_shown.push_back(&added);
}

void PFPageSections::addEmptyArea(const PFAreaInfo& area, const DSDataContext& context)
{
    PFFormattedPage::Sections& sections = m_page.changeSections();
    const bool followsDetailMarker = !sections.empty() && isMarkerOf(*sections.back(), RDAreaPairKind::detail);
    if (followsDetailMarker && area.area.getKind() == RDAreaPairKind::detail)
        return;
    const std::size_t end = sections.size() - (followsDetailMarker ? 1 : 0);
    const PFFormattedSection* header =
        end > 0 && sections[end - 1]->isEmptyMarker() ? sections[end - 1].get() : nullptr;
    if (!area.area.isHeader() && header && header->isHeader()
        && &header->getDefinition().getAreaPair() == &area.area.getAreaPair()) {
        const bool followsMarker = end > 1 && sections[end - 2]->isEmptyMarker();
        auto first = sections.begin() + static_cast<std::ptrdiff_t>(end - 1);
        sections.erase(first, followsMarker ? sections.end() : first + 1);
        return;
    }
    add(std::make_unique<PFFormattedSection>(area.sections.front(), context));
}

void PFPageSections::truncate(std::size_t index)
{
    if (index >= m_shown.size())
        return;
    for (const PFFormattedSection* removed : getShown().subspan(index)) {
        if (auto shown = m_values.find(&removed->getDefinition()); shown != m_values.end())
            shown->second.takeBack();
    }
    PFFormattedPage::Sections& sections = m_page.changeSections();
    cursor.goBackTo(m_shown[index]->y);
    sections.erase(
        std::ranges::find(sections, m_shown[index], &std::unique_ptr<PFFormattedSection>::get), sections.end());
    m_shown.resize(index);
    m_lastRecordNumber = m_shown.empty() ? m_firstRecordNumber : m_shown.back()->getRecordNumber();
    if (m_firstBodyIndex >= index)
        m_firstBodyIndex.reset();
    if (m_resetIndex > index)
        m_resetIndex.reset();
}

void PFPageSections::moveToBottom(std::size_t index)
{
    const Twips height = cursor.getSize().height;
    Twips bottom = 0;
    for (std::size_t i = index; i < m_shown.size(); ++i)
        bottom = std::max(bottom, m_shown[i]->getBottom());
    for (std::size_t i = index; i < m_shown.size(); ++i)
        m_shown[i]->y += height - bottom;
    cursor.advanceY(height);
}
