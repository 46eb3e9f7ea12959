/*
 * Turns coordinates into figures, and figures into the number of a cell. create() resolves the
 * names in a view to slots and page members once. After that a cell is a lookup: the levels of its
 * members choose a set of aggregates, and their indices are the key in it. Hierarchies and
 * aggregates are fetched from the session when first needed and then kept. Lookups overwrite
 * shared scratch members, so calls on one object must not overlap.
 */
#include "cube/OlapCells.h"

#include "cube/OlapSession.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/olap.h"

// The rows of a member may come back, but not a measure or a level that the description has lost.
static bool mayComeBack(const KTString& member, const OlapDimensionInfo& dimension)
{
    // A name that doesn't parse is judged by its dimension alone. With two levels, a name with two
    // keys may come back, but one with three can't.
    const std::optional<OlapMemberName> name = OlapMemberName::parse(member);
    return dimension.name.view() != OlapDescription::measuresName
        && (!name || name->keys.size() <= dimension.levels.size());
}

KTResult<std::unique_ptr<OlapCells>> OlapCells::create(const OlapView& view)
{
    auto cells = std::make_unique<OlapCells>();
    cells->m_session = view.getSession();
    const std::vector<OlapDimensionInfo>& dimensions = cells->m_session->getDescription().dimensions;
    cells->m_hierarchies.resize(dimensions.size());
    cells->m_page.resize(dimensions.size());
    // The measures have no level or key of their own, hence one element less. The description must
    // have at least one dimension, or the subtraction would wrap around.
    cells->m_levels.resize(dimensions.size() - 1);
    cells->m_key.resize(dimensions.size() - 1);

    for (const OlapDimension& dimension : view.getAxis(OlapAxisNumber::rows).dimensions)
        cells->m_rowSlots.push_back(TRY(cells->findSlot(dimension.name)));
    for (const OlapDimension& dimension : view.getAxis(OlapAxisNumber::columns).dimensions)
        cells->m_columnSlots.push_back(TRY(cells->findSlot(dimension.name)));
    for (const OlapDimension& dimension : view.getAxis(OlapAxisNumber::pages).dimensions) {
        const KTString current = view.getCurrentMemberName(dimension.name);
        // The slot stays null, which stands for level 0, the total of the dimension.
        if (current.isEmpty())
            continue;
        const std::size_t slot = TRY(cells->findSlot(dimension.name));
        cells->m_page[slot] = TRY(cells->getHierarchy(slot))->findMember(current);
        if (!cells->m_page[slot] && !mayComeBack(current, dimensions[slot]))
            return KTRStoreError(codes::olapMetaDataFailed, KTRStoreError(codes::olapMemberNotFound, {}, current));
        // One absent member is enough to empty all cells, and a later one that is found can't undo
        // it.
        cells->m_hasPage &= cells->m_page[slot] != nullptr;
    }
    return cells;
}

KTResult<std::size_t> OlapCells::findSlot(const KTString& name) const
{
    const OlapDimensionInfo* dimension = m_session->findDimension(name);
    if (!dimension)
        return KTRStoreError(codes::olapDimensionNotFound);
    return static_cast<std::size_t>(dimension - m_session->getDescription().dimensions.data());
}

KTResult<const OlapHierarchy*> OlapCells::getHierarchy(std::size_t slot)
{
    if (!m_hierarchies[slot])
        m_hierarchies[slot] = TRY(m_session->getHierarchy(m_session->getDescription().dimensions[slot].name));
    return m_hierarchies[slot].get();
}

KTResult<std::optional<OlapCells::Tuple>> OlapCells::findTuple(std::span<const KTString> memberNames)
{
    Tuple tuple;
    for (const KTString& memberName : memberNames) {
        std::optional<OlapMemberName> name = OlapMemberName::parse(memberName);
        // An unknown dimension gives no tuple. Without this test findSlot() would make it an
        // error.
        if (!name || !m_session->findDimension(name->dimension))
            return std::nullopt;
        const std::size_t slot = TRY(findSlot(name->dimension));
        const OlapMember* member = TRY(getHierarchy(slot))->findMember(memberName);
        if (!member)
            return std::nullopt;
        tuple.emplace_back(slot, member);
    }
    return tuple;
}

KTResult<const OlapAggregates*> OlapCells::getAggregates(const std::u16string& levels)
{
    // `levels` has a number for each slot but the last, so {2, 0} is level 2 of slot 0 and the
    // total of slot 1. After a failure the entry stays null, and the next call tries again.
    std::shared_ptr<const OlapAggregates>& aggregates = m_aggregates[levels];
    if (!aggregates)
        aggregates = TRY(m_session->getAggregates(levels, m_hierarchies));
    return aggregates.get();
}

KTResult<std::span<const OlapFigure>> OlapCells::findFigures(const Coordinates& coordinates)
{
    if (!m_hasPage)
        return std::span<const OlapFigure>();
    // The measure isn't part of the key, since an entry has the figures of all measures. A member
    // with level 2 and index 7 beside a null one gives the levels {2, 0} and the key {7, 0}.
    for (std::size_t slot = 0; slot < m_key.size(); ++slot) {
        const OlapMember* member = coordinates[slot];
        m_levels[slot] = member ? member->level : 0;
        m_key[slot] = member ? member->index : 0;
    }
    return TRY(getAggregates(m_levels))->find(m_key);
}

// Measures can't be added to each other, so their member of level 0 stands for the first one.
static std::size_t getMeasureIndex(const OlapMember* measure)
{
    // Index 0 is the top member, so the measure with index 3 has figures[2].
    return measure && measure->index > 0 ? measure->index - 1 : 0;
}

std::optional<double> OlapCells::getResult(std::span<const OlapFigure> figures, const OlapMember* measure) const
{
    const std::size_t index = getMeasureIndex(measure);
    return figures.empty() ? std::nullopt
                           : figures[index].getResult(m_session->getDescription().measures[index].function);
}

// The page isn't applied here, so `coordinates` must already hold its members.
KTResult<OlapResult::Cell> OlapCells::getCell(const Coordinates& coordinates)
{
    return getResult(TRY(findFigures(coordinates)), coordinates.back());
}

// Returns the innermost members whose figures make up the position. An axis without dimensions has one, which is null.
static std::span<const OlapMember* const> getCoveredMembers(const OlapPosition& position)
{
    static constexpr const OlapMember* none[] = {nullptr};
    if (position.members.empty())
        return none;
    return position.members[0]->kind == OlapMember::Kind::subtotal ? position.parts : position.members.first(1);
}

KTResult<OlapResult::Cell> OlapCells::getCell(const OlapPosition& row, const OlapPosition& column)
{
    // Starting from the page also clears what the previous cell left in the other slots.
    m_coordinates = m_page;
    for (std::size_t i = 0; i < row.members.size(); ++i)
        m_coordinates[m_rowSlots[i]] = row.members[i];
    for (std::size_t i = 0; i < column.members.size(); ++i)
        m_coordinates[m_columnSlots[i]] = column.members[i];

    // Read before the loops replace the innermost members, so all parts are merged as the same
    // measure.
    const std::size_t index = getMeasureIndex(m_coordinates.back());
    const OlapMeasure::Function function = m_session->getDescription().measures[index].function;
    OlapFigure total;
    // A row subtotal of three parts and a column subtotal of two take six lookups. Figures are
    // merged, not finished results, so that the function decides how the parts combine.
    for (const OlapMember* rowMember : getCoveredMembers(row)) {
        // Null means that the axis has no dimensions, and so no slot 0 to set.
        if (rowMember)
            m_coordinates[m_rowSlots[0]] = rowMember;
        for (const OlapMember* columnMember : getCoveredMembers(column)) {
            if (columnMember)
                m_coordinates[m_columnSlots[0]] = columnMember;
            if (const std::span<const OlapFigure> figures = TRY(findFigures(m_coordinates)); !figures.empty())
                total.merge(figures[index], function);
        }
    }
    return total.getResult(function);
}
