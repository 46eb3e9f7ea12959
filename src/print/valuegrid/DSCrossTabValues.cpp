// Fills the grids of charts and maps from a computed cross-tab.

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "print/crosstab/DSCrossTabGrid.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/valuegrid/DSValueGridWriter.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

namespace {

using Index = DSGridValueBase::Index;
using Node = DSGridHeaderNode;

enum class Layout : std::int32_t { rows = 0, columns = 1, rowsByColumns = 2, columnsByRows = 3, nothing = 4 };

constexpr std::uint16_t totalLevel = 0;
constexpr std::uint16_t outerLevel = 1;
constexpr std::uint16_t secondLevel = 2;

// The outermost groups of one axis of the cross-tab become the groups of the chart.
class CrossTabReader {
public:
    CrossTabReader(DSValueGridWriter& writer, const DSCrossTabGrid& source, RDGridAxis axis,
        const RDFieldDefinition& summary, std::size_t summaryIndex)
        : m_writer(writer)
        , m_source(source)
        , m_axis(axis)
        , m_otherAxis(axis == RDGridAxis::rows ? RDGridAxis::columns : RDGridAxis::rows)
        , m_summary(summary)
        , m_summaryIndex(summaryIndex)
    {
    }

    void fillOneLevel();
    void fillTwoLevels(KTCase);
    void fillByOtherAxis(std::uint16_t seriesLevel);

private:
    std::vector<const Node*> getNodes(RDGridAxis, std::uint16_t level) const; // in display order
    DSGridHeading getHeading(const Node&) const;
    void setValue(Index series, Index group, const Node& along, const Node& across);

    DSValueGridWriter& m_writer;
    const DSCrossTabGrid& m_source;
    RDGridAxis m_axis;
    RDGridAxis m_otherAxis;
    const RDFieldDefinition& m_summary;
    std::size_t m_summaryIndex;
};

std::vector<const Node*> CrossTabReader::getNodes(RDGridAxis axis, std::uint16_t level) const
{
    std::vector<const Node*> nodes;
    for (std::size_t position = 0; position < m_source.getNNodes(axis); ++position) {
        if (const Node& node = m_source.getNode(axis, position); node.level == level)
            nodes.push_back(&node);
    }
    return nodes;
}

DSGridHeading CrossTabReader::getHeading(const Node& node) const
{
    if (node.level == totalLevel)
        return {.name = m_source.getGroupName(node)};
    const RDGroupOptions& options = m_source.getGroupOptions(node);
    return {options.getConditionField(), makeGroupValue(m_source.getGroupValue(node), options),
        m_source.getGroupName(node)};
}

void CrossTabReader::setValue(Index series, Index group, const Node& along, const Node& across)
{
    const DSGridCell cell =
        m_axis == RDGridAxis::rows ? m_source.getCell(along, across) : m_source.getCell(across, along);
    m_writer.setValue(series, group, m_summary, cell.getValue(m_summaryIndex));
}

void CrossTabReader::fillOneLevel()
{
    for (const Node* total : getNodes(m_otherAxis, totalLevel)) {
        for (const Node* outer : getNodes(m_axis, outerLevel))
            setValue(0, m_writer.addGroup(getHeading(*outer)), *outer, *total);
    }
}

// The series are the groups of the second level, in the order of the cross-tab.
void CrossTabReader::fillTwoLevels(KTCase letterCase)
{
    const std::vector<const Node*> innerNodes = getNodes(m_axis, secondLevel);
    std::vector<DSGridHeading> headings;
    for (const Node* inner : innerNodes)
        headings.push_back(getHeading(*inner));
    if (!innerNodes.empty())
        m_writer.addSeriesInOrder(headings, m_source.getGroupOptions(*innerNodes.front()), letterCase);

    std::unordered_map<const Node*, Index> groups;
    for (const Node* outer : getNodes(m_axis, outerLevel))
        groups[outer] = m_writer.addGroup(getHeading(*outer));
    for (const Node* total : getNodes(m_otherAxis, totalLevel)) {
        for (std::size_t i = 0; i < innerNodes.size(); ++i) {
            const Index group = groups[innerNodes[i]->parent];
            setValue(m_writer.findOrAddSeries(headings[i], group), group, *innerNodes[i], *total);
        }
    }
}

void CrossTabReader::fillByOtherAxis(std::uint16_t seriesLevel)
{
    std::vector<std::pair<const Node*, Index>> allSeries;
    for (const Node* node : getNodes(m_otherAxis, seriesLevel))
        allSeries.emplace_back(node, m_writer.findOrAddSeries(getHeading(*node), 0));
    for (const Node* outer : getNodes(m_axis, outerLevel)) {
        const Index group = m_writer.addGroup(getHeading(*outer));
        for (auto [across, series] : allSeries)
            setValue(series, group, *outer, *across);
    }
}

} // namespace

KTCode fillValueGridFromCrossTab(
    DSValueGridWriter& writer, const RDCrossTabValueGridDefinition& definition, DSDataContext& context)
{
    auto layout = static_cast<Layout>(definition.getLayoutKind());
    if (layout < Layout::rows || layout > Layout::nothing)
        return KTRStoreError(codes::notSupported);
    RDCrossTabObject* crossTab = definition.getGridObject();
    if (layout == Layout::nothing || !crossTab || !definition.getSummary() || context.isEndOfData())
        return success;
    auto source = TRY(context.getCrossTabGrid(*crossTab));
    std::size_t index = 0;
    while (index < crossTab->getNSummarizedFields() && crossTab->getSummarizedField(index) != definition.getSummary())
        ++index;
    if (!source || index >= source->getValueTypes().size())
        return success;

    const bool groupsAreRows = layout == Layout::rows || layout == Layout::rowsByColumns;
    CrossTabReader reader(
        writer, *source, groupsAreRows ? RDGridAxis::rows : RDGridAxis::columns, *definition.getSummary(), index);
    const bool hasSeries = definition.isSecondConditionInUse();
    if (layout == Layout::rowsByColumns || layout == Layout::columnsByRows)
        reader.fillByOtherAxis(hasSeries ? outerLevel : totalLevel);
    else if (hasSeries)
        reader.fillTwoLevels(crossTab->getReport()->getStringCompare());
    else
        reader.fillOneLevel();
    return success;
}
