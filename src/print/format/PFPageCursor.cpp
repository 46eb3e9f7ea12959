#include "print/format/PFPageCursor.h"

#include "print/format/PFFormattedSection.h"

constexpr std::size_t reportSlot = 1;
constexpr std::size_t firstGroupSlot = 2;

PFPageCursor::PFPageCursor(TwipSize size, RDReportKind kind, const RDReportInformation& layout, std::size_t groupCount)
    : m_size(size)
    , m_kind(kind)
    , m_floors(firstGroupSlot + groupCount + 1)
{
    // The layout comes from a file. Columns must advance, and sums of a few of its lengths must not overflow.
    constexpr Twips longest = INT32_MAX / 16;
    m_layout.detailWidth = layout.detailWidth < 1 ? size.width : std::min(layout.detailWidth, longest);
    m_layout.detailHeight = std::clamp(layout.detailHeight, 0, longest);
    m_layout.horizontalGap = std::clamp(layout.horizontalGap, 0, longest);
    m_layout.verticalGap = std::clamp(layout.verticalGap, 0, longest);
    m_layout.direction = layout.direction;
    m_layout.formatsGroupsInColumns = layout.formatsGroupsInColumns;
}

// --- Placing sections

std::size_t PFPageCursor::getSlot(const PFFormattedSection& section)
{
    return section.isPageSection() || section.isRepeatedHeader ? 0 : reportSlot + section.getInfo().level;
}

Twips PFPageCursor::getFloorFrom(std::size_t slot) const
{
    Twips y = m_y;
    for (; slot < m_floors.size(); ++slot)
        y = std::max(y, m_floors[slot].y);
    return y;
}

void PFPageCursor::raiseFloors(std::size_t slot, Twips y)
{
    slot = std::min(slot, m_floors.size() - 1);
    for (std::size_t i = 0; i <= slot; ++i) {
        if (m_floors[i].y < y || (i == slot && m_floors[i].x != m_x))
            m_floors[i] = {y, m_x};
    }
}

Twips PFPageCursor::findTop(const PFFormattedSection& section) const
{
    if (section.isPageSection() && !section.isHeader())
        return m_isInPageFooter ? m_y : m_size.height;

    const std::size_t slot = getSlot(section);
    const bool hasLevel = slot >= firstGroupSlot;
    Twips y = m_y;
    if (hasLevel && m_endedSlot != SIZE_MAX) {
        y = getFloorFrom(std::min(slot, m_endedSlot));
    } else if (slot != m_lastSlot) {
        const bool opensDeeperLevel = section.isHeader() && (!hasLevel || m_lastSlot <= slot);
        y = opensDeeperLevel ? m_y : getFloorFrom(slot);
    } else {
        const bool isSameInstance = m_lastIsHeader == section.isHeader() && m_lastRecord == section.getRecordNumber();
        if (!isSameInstance || (section.options->underlaySection && !m_lastUnderlays))
            y = std::max(m_y, m_floors[std::min(slot, m_floors.size() - 1)].y);
    }
    return section.getInfo().usesColumnLayout ? y : std::max(y, m_maxY);
}

Twips PFPageCursor::getAvailableHeight(const PFFormattedSection& section) const
{
    constexpr Twips halfScreenPixel = 7;
    const Twips height = m_size.height - findTop(section);
    return height < halfScreenPixel ? 0 : height;
}

void PFPageCursor::place(PFFormattedSection& section)
{
    const bool isInColumns = section.getInfo().usesColumnLayout;
    const std::size_t slot = getSlot(section);
    m_y = findTop(section);
    if (!isInColumns) {
        m_x = 0;
        m_column = 0;
    } else if (m_kind == RDReportKind::label) {
        section.xOffset = 0;
    }
    section.x = m_x + section.xOffset;
    section.y = m_y;
    section.columnNumber = m_column;

    const Twips gap = isInColumns && slot >= firstGroupSlot ? m_layout.verticalGap : 0;
    const bool liesBesideGroup = section.isRepeatedHeader && section.options->underlaySection;
    raiseFloors(liesBesideGroup ? reportSlot + section.getInfo().level : slot, m_y + gap + section.height);
    if (!section.options->underlaySection)
        m_y += section.height;
    if (!isInColumns)
        m_columnTop = m_y;

    if (slot >= firstGroupSlot)
        m_endedSlot = SIZE_MAX;
    m_isInPageFooter = section.isPageSection() && !section.isHeader();
    m_lastSlot = slot;
    m_lastRecord = section.getRecordNumber();
    m_lastIsHeader = section.isHeader();
    m_lastIsInColumns = isInColumns;
    m_lastUnderlays = section.options->underlaySection;
}

void PFPageCursor::advanceY(Twips distance)
{
    m_y += std::min(distance, m_size.height - m_y);
    if (!m_lastIsInColumns)
        m_columnTop = m_y;
}

void PFPageCursor::goBackTo(Twips y)
{
    m_y = y;
    m_columnTop = std::min(m_columnTop, y);
    for (Floor& floor : m_floors)
        floor.y = std::min(floor.y, y);
}

void PFPageCursor::passEmptyArea(const PFSectionInfo& section)
{
    if (m_kind == RDReportKind::columnar)
        m_endedSlot =
            std::min(m_endedSlot, section.kind == RDAreaPairKind::group ? reportSlot + section.level : m_floors.size());
}

// --- Columns and labels

bool PFPageCursor::canStartNewColumn() const
{
    if (m_kind == RDReportKind::columnar || m_size.width - m_x - m_layout.horizontalGap < 2 * m_layout.detailWidth)
        return false;
    return m_kind != RDReportKind::label || m_size.height - m_columnTop >= m_layout.detailHeight;
}

std::uint32_t PFPageCursor::countColumnsLeft() const
{
    const Twips room = std::max(m_size.width - m_x - m_layout.detailWidth, 0);
    return static_cast<std::uint32_t>(room / (m_layout.horizontalGap + m_layout.detailWidth));
}

void PFPageCursor::startNewColumn()
{
    m_maxY = std::max(m_maxY, m_y);
    moveToNextColumn();
    restartFloorsOfColumn();
}

void PFPageCursor::moveToNextColumn()
{
    m_x += m_layout.horizontalGap + m_layout.detailWidth;
    ++m_column;
    m_y = m_columnTop;
}

void PFPageCursor::restartFloorsOfColumn()
{
    const bool withGroups = m_kind == RDReportKind::multiColumn && m_layout.formatsGroupsInColumns;
    std::fill(m_floors.begin() + static_cast<std::ptrdiff_t>(withGroups ? firstGroupSlot : m_floors.size() - 1),
        m_floors.end(), Floor {m_columnTop, m_x});
}

void PFPageCursor::startNewRow()
{
    m_x = 0;
    m_column = 0;
    m_columnTop = m_y = m_maxY;
}

void PFPageCursor::fillPage()
{
    m_x = m_size.width;
    m_columnTop = m_y = m_maxY = m_size.height;
}

void PFPageCursor::advanceColumnLayout()
{
    if (m_kind == RDReportKind::multiColumn)
        advanceColumns();
    else if (m_kind == RDReportKind::label)
        advanceLabels();
}

void PFPageCursor::advanceColumns()
{
    if (m_layout.direction == RDReportInformation::Direction::downThenAcross) {
        m_y += m_layout.verticalGap;
        m_maxY = std::max(m_maxY, m_y);
        if (m_y < m_size.height)
            return;
        moveToNextColumn();
        return isColumnOnPage() ? restartFloorsOfColumn() : fillPage();
    }
    m_maxY = std::max({m_maxY, m_y + m_layout.verticalGap, m_floors.back().y});
    moveToNextColumn();
    if (isColumnOnPage())
        return restartFloorsOfColumn();
    startNewRow();
    if (m_y >= m_size.height)
        fillPage();
}

void PFPageCursor::advanceLabels()
{
    const Twips step = m_layout.detailHeight + m_layout.verticalGap;
    auto fitsLabel = [&] { return m_size.height - m_y >= m_layout.detailHeight; };
    if (m_layout.direction == RDReportInformation::Direction::downThenAcross) {
        m_y = m_maxY = std::max(m_maxY, m_columnTop) + step;
        if (fitsLabel())
            return;
        moveToNextColumn();
        m_maxY = m_columnTop;
        return isColumnOnPage() ? restartFloorsOfColumn() : fillPage();
    }
    m_maxY = std::max(m_maxY, m_columnTop + step);
    moveToNextColumn();
    if (isColumnOnPage())
        return restartFloorsOfColumn();
    startNewRow();
    if (!fitsLabel())
        fillPage();
}
