#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

RDCrossTabValueGridDefinition::RDCrossTabValueGridDefinition(RDReportDefinition& report, RDCrossTabObject* grid,
    std::uint16_t summaryIndex, std::int32_t layoutKind, bool usesSecondCondition)
    : RDValueGridDefinitionBase(report)
    , m_summaryIndex(summaryIndex)
    , m_usesSecondCondition(usesSecondCondition)
{
    m_layoutKind = layoutKind;
    setGridObject(grid);
}

// --- The cross-tab

void RDCrossTabValueGridDefinition::setGridObject(RDCrossTabObject* grid)
{
    m_grid.set(grid);
    takeSummary();
}

void RDCrossTabValueGridDefinition::takeSummary()
{
    m_summary = m_grid ? m_grid->getSummarizedField(m_summaryIndex) : nullptr;
}

std::uint16_t RDCrossTabValueGridDefinition::findSummaryIndex() const
{
    if (!m_grid)
        return m_summaryIndex;
    for (std::size_t i = 0; i < m_grid->getNSummarizedFields(); ++i) {
        if (m_summary && m_grid->getSummarizedField(i) == m_summary)
            return static_cast<std::uint16_t>(i);
    }
    return 0;
}

void RDCrossTabValueGridDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    if (!m_grid.is(sender))
        return;
    if (change.code == KTChange::goingAway) {
        setGridObject(nullptr);
    } else if (change.code == KTChange::summarizedFieldChanged) {
        const auto* changed = change.as<SummarizedFieldChanged>();
        if (!changed || changed->index == m_summaryIndex)
            takeSummary();
        else if (m_summary)
            m_summaryIndex = findSummaryIndex(); // the removed field may have preceded it
    }
}

std::uint16_t RDCrossTabValueGridDefinition::getShownGroupLevel() const
{
    return m_grid ? m_grid->getGroupLevel() : getGroupLevel();
}

// --- Conditions

std::int32_t RDCrossTabValueGridDefinition::getLayoutKind() const
{
    if (!m_grid)
        return m_layoutKind;
    const std::size_t rowCount = m_grid->getRowGroups().size();
    const std::size_t columnCount = m_grid->getColumnGroups().size();
    switch (m_layoutKind) {
    case rows:
        if (columnCount > 0 && rowCount == 0)
            return columns;
        return columnCount > 0 && rowCount == 1 && m_usesSecondCondition ? rowsThenColumns : rows;
    case columns:
        if (rowCount == 0)
            return columns;
        if (columnCount == 0)
            return rows;
        return columnCount == 1 && m_usesSecondCondition ? columnsThenRows : columns;
    case rowsThenColumns:
    case columnsThenRows:
        if (rowCount == 0)
            return columns;
        return columnCount == 0 ? rows : m_layoutKind;
    default:
        return m_layoutKind;
    }
}

bool RDCrossTabValueGridDefinition::isSecondConditionInUse() const
{
    return m_usesSecondCondition && (!m_grid || m_grid->getRowGroups().size() + m_grid->getColumnGroups().size() >= 2);
}

std::array<RDGroupOptions*, 2> RDCrossTabValueGridDefinition::getConditions() const
{
    if (!m_grid)
        return {};
    auto find = [](std::span<RDGroupOptions* const> groups, std::size_t index) {
        return index < groups.size() ? groups[index] : nullptr;
    };
    auto row = [&](std::size_t index) { return find(m_grid->getRowGroups(), index); };
    auto column = [&](std::size_t index) { return find(m_grid->getColumnGroups(), index); };
    std::array<RDGroupOptions*, 2> conditions {};
    switch (getLayoutKind()) {
    case rows:
        conditions = {row(0), row(1)};
        break;
    case columns:
        conditions = {column(0), column(1)};
        break;
    case rowsThenColumns:
        conditions = {row(0), column(0)};
        break;
    case columnsThenRows:
        conditions = {column(0), row(0)};
        break;
    default:
        break;
    }
    if (!m_usesSecondCondition)
        conditions[1] = nullptr;
    return conditions;
}

void RDCrossTabValueGridDefinition::visitFields(RDFieldVisit& visit) const
{
    if (m_grid)
        m_grid->visitConditionFormulas(visit);
}

// --- Records

std::uint8_t RDCrossTabValueGridDefinition::getGridId() const { return m_grid ? m_grid->getGridId() : 0; }

KTCode RDCrossTabValueGridDefinition::resolveAfterLoad()
{
    if (!m_grid && m_hasGridObject) {
        const std::span<RDCrossTabObject* const> grids = m_report.crossTabs;
        if (grids.empty())
            return KTRStoreError(codes::notSupported);
        auto found = std::ranges::find(grids, m_gridId, &RDCrossTabObject::getGridId);
        m_grid.set(found == grids.end() ? grids.back() : *found);
    }
    takeSummary();
    return success;
}

KTRecordLayout RDCrossTabValueGridDefinition::layout()
{
    using Grid = RDCrossTabValueGridDefinition;
    static constexpr KTRecordField fields[] = {
        exchanged<&Grid::getGridId, &Grid::setGridId>("gridId"),
        stored<&Grid::m_layoutKind>("layout"),
        exchanged<&Grid::findSummaryIndex, &Grid::setSummaryIndex>("summary"),
        stored<&Grid::m_usesSecondCondition>("usesSecondCondition"),
        exchanged<&Grid::hasGridObject, &Grid::setHasGridObject>("hasGridObject"),
    };
    static constexpr KTRecordField parts[] = {
        innerRecord<&RDValueGridDefinitionBase::endLayout<RecordType::endOfCrossTabValueGrid>>("end")};
    return {.type = RecordType::crossTabValueGrid, .level = 4, .fields = fields, .parts = parts};
}
