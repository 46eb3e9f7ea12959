/*
 * Keeps the rows, columns and cells of a grid consistent with each other through insertion,
 * deletion, pivoting and loading. The groups of both axes and the cells are owned here, while each
 * group holds plain pointers to its own cells, which linkCells rebuilds. A structural change
 * therefore renumbers the groups first, links the cells next and lays the grid out last. The front
 * cell serves as the pattern for the summarised fields of all the others, so a change to these
 * fields must reach every cell or be taken back.
 */
#include "reportdef/grid/RDGridObjectDefinition.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/ktlib.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/grid/RDGridObject.h"

RDGridObjectDefinition::RDGridObjectDefinition(RDGridObject& grid)
    : m_grid(grid)
{
}

RDGridObjectDefinition::~RDGridObjectDefinition() = default;

// --- Finding groups

std::vector<RDGridGroup*> RDGridObjectDefinition::getAllGroups() const
{
    // A snapshot of plain pointers: inserting or deleting groups doesn't update it, and a pointer
    // dangles once its group is destroyed.
    std::vector<RDGridGroup*> groups;
    for (const RDGridAxis axis : bothAxes)
        std::ranges::transform(m_groups[axis], std::back_inserter(groups), [](auto& group) { return group.get(); });
    return groups;
}

// Inactive groups are skipped without counting. With an active, an inactive and another active
// group, index 1 drops to 0 at the first, passes the second and returns the third.
RDGridGroup* RDGridObjectDefinition::getActiveGroup(RDGridAxis axis, std::size_t activeIndex) const
{
    for (const auto& group : m_groups[axis]) {
        if (group->isActive && activeIndex-- == 0)
            return group.get();
    }
    return nullptr;
}

// The inverse of getActiveGroup: it counts the active groups in front of this one, so the group's
// number must be up to date.
std::size_t RDGridObjectDefinition::getActiveIndex(const RDGridGroup& group) const
{
    auto before = getGroups(group.getAxis()).first(group.getIndex());
    return static_cast<std::size_t>(std::ranges::count_if(before, &RDGridGroup::isActive));
}

// Groups without a condition field are passed over even if their name matches, so callers may use
// the field of the result without a check.
RDGridGroup* RDGridObjectDefinition::findGroup(std::u16string_view name, KTCase letterCase) const
{
    for (RDGridGroup* group : getAllGroups()) {
        const KTString own = group->getName();
        if (group->getConditionField() && (letterCase == KTCase::exact ? own.view() == name : own.equalsNoCase(name)))
            return group;
    }
    return nullptr;
}

std::optional<RDValueType> RDGridObjectDefinition::findGroupValueType(std::u16string_view name) const
{
    const RDGridGroup* group = findGroup(name, KTCase::ignore);
    if (!group)
        return {};
    // With a specified order the values count as strings, whatever the type of the condition
    // field.
    return group->usesSpecifiedOrder() ? RDValueType::string : group->getConditionField()->getValueType();
}

// --- Changing groups

void RDGridObjectDefinition::renumberGroups()
{
    for (const RDGridAxis axis : bothAxes) {
        for (std::size_t i = 0; i < m_groups[axis].size(); ++i) {
            // The number fits into eight bits because insertGroup and load admit at most 256
            // groups on an axis, which gives 0 to 255.
            m_groups[axis][i]->m_axis = axis;
            m_groups[axis][i]->m_index = static_cast<std::uint8_t>(i);
        }
    }
    // Has to follow the numbering, since the cells of each group are sorted by the numbers of the
    // crossing groups.
    linkCells();
    for (RDGridGroup* group : getAllGroups())
        group->keyGroupOptions();
}

// Rebuilds the cell lists of all groups from m_cells. No entry there may be null, and each cell
// must already know its row and its column.
void RDGridObjectDefinition::linkCells()
{
    for (const RDGridAxis axis : bothAxes) {
        for (const auto& group : m_groups[axis])
            group->m_cells.clear();
        for (const auto& cell : m_cells)
            cell->groups[axis]->m_cells.push_back(cell.get());
        for (const auto& group : m_groups[axis]) {
            std::ranges::sort(
                group->m_cells, {}, [&](const RDGridCell* cell) { return cell->groups[otherAxis(axis)]->getIndex(); });
        }
    }
}

// The first cell of a row or column decides on its size, so the objects of the other cells get the same lengths.
void RDGridObjectDefinition::evenOutCells()
{
    // Every group is visited, so the rows even out the heights and the columns the widths.
    for (RDGridGroup* group : getAllGroups()) {
        if (group->m_cells.empty())
            continue;
        RDGridCell& first = *group->m_cells.front();
        first.recomputeSize();
        for (std::size_t i = 0; i < first.content.size(); ++i)
            group->resizeObjectInCells(i, along(group->getAxis(), first.content[i].getSize()));
    }
}

// A failure to create labels doesn't stop the work: the remaining groups are still aligned,
// surplus labels are deleted and the grid is laid out. The first failure is returned, and no more
// labels are created after it.
KTCode RDGridObjectDefinition::finishChange()
{
    KTCode result;
    for (RDGridGroup* group : getAllGroups()) {
        group->alignHeadings();
        if (!hasSummaryLabels(group->getAxis()))
            group->deleteSummaryLabels();
        else if (group->getSummaryLabels().size() != getNSummarizedFields() && result.succeeded())
            result = group->createSummaryLabels();
    }
    m_grid.layout();
    return result;
}

// The new cell copies margins, orientation and fields from the front cell, and stays empty if
// there is none. It isn't yet in m_cells or in the lists of its groups; insertGroup sees to that.
KTResult<std::unique_ptr<RDGridCell>> RDGridObjectDefinition::createCell(
    RDGridGroup& group, RDGridGroup& crossing) const
{
    auto cell = std::make_unique<RDGridCell>();
    cell->groups[group.getAxis()] = &group;
    cell->groups[crossing.getAxis()] = &crossing;
    if (m_cells.empty())
        return cell;
    cell->margins = m_cells.front()->margins;
    cell->content.orientation = m_cells.front()->content.orientation;
    for (std::size_t i = 0; i < getNSummarizedFields(); ++i) {
        RDFieldDefinition* field = getSummarizedField(i);
        TRY(field ? cell->addSummary(*field) : KTRStoreError(codes::notSupported));
    }
    return cell;
}

KTCode RDGridObjectDefinition::insertGroup(std::unique_ptr<RDGridGroup> added, std::size_t level)
{
    RDGridGroup& group = *added;
    auto& groups = m_groups[group.getAxis()];
    const auto& crossingGroups = m_groups[otherAxis(group.getAxis())];
    // Besides the limit on groups, the number of cells must stay within 16 bits, as load takes it
    // in that size. The sum assumes the worst case, a new cell for each crossing group.
    if (groups.size() >= maxGroups || m_cells.size() + crossingGroups.size() > UINT16_MAX)
        return KTRStoreError(codes::notSupported);

    // The cells are built before anything is inserted, so a failure here leaves the grid as it
    // was.
    std::vector<std::unique_ptr<RDGridCell>> cells;
    for (const auto& crossing : crossingGroups) {
        if (group.isActive && crossing->isActive)
            cells.push_back(TRY(createCell(group, *crossing)));
    }
    // Turns atEnd, or any other level that is too large, into the position after the last group.
    level = std::min(level, groups.size());
    groups.insert(groups.begin() + static_cast<std::ptrdiff_t>(level), std::move(added));
    std::ranges::move(cells, std::back_inserter(m_cells));
    renumberGroups();
    if (KTCode code = group.createHeaderObjects(); code.failed()) {
        deleteGroup(group.getAxis(), level);
        return code;
    }
    evenOutCells();
    return finishChange();
}

void RDGridObjectDefinition::deleteGroup(RDGridAxis axis, std::size_t level)
{
    if (level >= m_groups[axis].size() || (level == 0 && isA<RDCrossTabObject>(m_grid))) // which keeps its grand totals
        return;
    // The group is destroyed only when the others have their new numbers and places, since both may fail for lack of
    // memory. Until then it can return.
    auto& groups = m_groups[axis];
    const auto offset = static_cast<std::ptrdiff_t>(level);
    std::unique_ptr<RDGridGroup> group;
    std::vector<std::unique_ptr<RDGridCell>> cells;
    // Reserved now so that moving cells out below needs no memory and can't stop halfway.
    cells.reserve(m_cells.size());
    // Moves the group to the end while the others keep their order: A B C with level 1 becomes A C
    // B. The renumbering then gives C the number 1 before B leaves the list.
    std::rotate(groups.begin() + offset, groups.begin() + offset + 1, groups.end());
    KTAtEnd undo([&] {
        if (group)
            groups.push_back(std::move(group));
        std::ranges::move(cells, std::back_inserter(m_cells));
        // Brings the last group back to its old level, so A C B becomes A B C again. This is right
        // whether the group had already left the list or not.
        std::rotate(groups.begin() + offset, groups.end() - 1, groups.end());
        renumberGroups();
        m_grid.layout();
    });
    renumberGroups();
    group = std::move(groups.back());
    groups.pop_back();
    for (auto& cell : m_cells) {
        if (cell->groups[axis] == group.get())
            cells.push_back(std::move(cell));
    }
    // The cells moved out left null pointers behind, which linkCells would dereference.
    std::erase(m_cells, nullptr);
    linkCells();
    m_grid.layout();
    undo.dismiss();
}

// Exchanges the group lists and the two groups of each cell. The groups still carry their old axis
// until renumberGroups runs, but their numbers remain valid, as the order within each list is
// unchanged.
KTCode RDGridObjectDefinition::pivot()
{
    m_groups.transpose();
    for (const auto& cell : m_cells)
        cell->groups.transpose();
    // Puts the cell of the outermost active row and column in front, where it is the pattern for
    // the others.
    std::ranges::sort(m_cells, {},
        [](const auto& cell) { return std::pair(cell->groups.rows->getIndex(), cell->groups.columns->getIndex()); });
    renumberGroups();
    // The labels were stretched over the cells of the other axis.
    for (RDGridGroup* group : getAllGroups())
        group->resetHeaderSizes();
    evenOutCells();
    return finishChange();
}

// --- Label areas

std::size_t RDGridObjectDefinition::getNHeaderLevels(RDGridAxis axis, SummaryLabels summaryLabels) const
{
    // In a cross-tab, an indented grand total that isn't hidden takes a level of its own. Two
    // label levels with summary labels and such a total give 2 + 1 + 1 = 4.
    const bool indentsGrandTotal =
        isA<RDCrossTabObject>(m_grid) && m_grid.style.indentLabels[axis] && !m_grid.style.hidesGrandTotal(axis);
    return getNLabelLevels(axis) + (summaryLabels == SummaryLabels::included && hasSummaryLabels(axis))
        + indentsGrandTotal;
}

// --- Cells

RDGridCell* RDGridObjectDefinition::getCell(std::size_t rowLevel, std::size_t columnLevel) const
{
    if (rowLevel >= m_groups.rows.size())
        return nullptr;
    for (RDGridCell* cell : m_groups.rows[rowLevel]->m_cells) {
        if (cell->groups.columns->getIndex() == columnLevel)
            return cell;
    }
    return nullptr;
}

RDGridCell* RDGridObjectDefinition::getBodyCell() const
{
    // On an axis without groups the subtraction wraps round to the largest value, which matches no
    // level, so the result is null.
    return getCell(m_groups.rows.size() - 1, m_groups.columns.size() - 1);
}

RDGridCell* RDGridObjectDefinition::findCellOfObject(const RDReportObject& object) const
{
    auto found = std::ranges::find_if(m_cells, [&](const auto& cell) { return !!cell->content.indexOf(object); });
    return found == m_cells.end() ? nullptr : found->get();
}

// --- Summarised fields

RDFieldDefinition* RDGridObjectDefinition::getSummarizedField(std::size_t index) const
{
    return index < getNSummarizedFields() ? m_cells.front()->content[index].getFieldDefinition() : nullptr;
}

void RDGridObjectDefinition::removeFromCells(std::size_t index)
{
    // They are destroyed only when all cells agree again, since that may notify others.
    std::vector<std::unique_ptr<RDFieldObjectInCrossTab>> removed;
    removed.reserve(m_cells.size());
    for (const auto& cell : m_cells) {
        // After a failed addition only some cells have the extra object. If the second of three
        // cells with two fields fails, the first loses index 2 and a cell that still has two
        // objects is left alone.
        if (index < cell->content.size())
            removed.push_back(cell->content.remove(index));
    }
}

KTCode RDGridObjectDefinition::addSummarizedField(RDFieldDefinition& field)
{
    // Must be read before the loop, because the count comes from the front cell, which is the
    // first to grow.
    const std::size_t index = getNSummarizedFields();
    for (const auto& cell : m_cells) {
        if (KTCode code = cell->addSummary(field); code.failed()) {
            removeFromCells(index);
            return code;
        }
    }
    KTDoIfPossible([&] { m_grid.changed(SummarizedFieldChanged {static_cast<std::uint16_t>(index)}); });
    return finishChange();
}

void RDGridObjectDefinition::deleteSummarizedField(std::size_t index)
{
    if (index >= getNSummarizedFields())
        return;
    // Collected before anything is removed, so running out of memory here changes nothing.
    const std::vector<RDGridGroup*> groups = getAllGroups();
    std::vector<std::unique_ptr<RDFieldObjectInCrossTab>> removed; // can return until the others have their places
    removed.reserve(m_cells.size());
    KTAtEnd undo([&] {
        for (std::size_t i = 0; i < removed.size(); ++i) {
            // Relies on m_cells keeping its order, as removed[i] came from cell i. The object is
            // added at the end and swapped down: for index 0, B C A becomes B A C and then A B C.
            RDFieldGrid& content = m_cells[i]->content;
            content.add(std::move(removed[i]));
            for (std::size_t place = content.size() - 1; place > index; --place)
                content.swap(place, place - 1);
        }
        (void)finishChange(); // which also creates the labels again
    });
    for (const auto& cell : m_cells)
        removed.push_back(cell->content.remove(index));
    for (RDGridGroup* group : groups) {
        // The cells already have one field fewer, so only a group that still has a label for the
        // deleted field exceeds the count. Groups without labels are skipped.
        if (group->getSummaryLabels().size() > getNSummarizedFields())
            group->deleteSummaryLabel(index);
    }
    m_grid.layout();
    undo.dismiss();
    // The objects are destroyed only after the undo is dismissed, and the change is announced once
    // they are gone.
    removed.clear();
    KTDoIfPossible([&] { m_grid.changed(SummarizedFieldChanged {static_cast<std::uint16_t>(index)}); });
}

// --- Storage

constexpr RDGridAxis storedOrder[] = {RDGridAxis::columns, RDGridAxis::rows};

KTCode RDGridObjectDefinition::store(KTRecordArchive& archive) const
{
    for (const RDGridAxis axis : storedOrder) {
        for (const auto& group : m_groups[axis])
            TRY(group->store(archive));
    }
    for (const auto& cell : m_cells)
        TRY(storeCell(archive, *cell));
    return success;
}

// The count alone would accept one pair twice with another missing, so doubles are sought too.
// Comparing neighbours is enough, because linkCells has sorted each row by column. Two active rows
// and three active columns need six cells, all with the fields of the front cell in the same
// order.
bool RDGridObjectDefinition::areCellsComplete() const
{
    auto countActive = [&](RDGridAxis axis) { return std::ranges::count_if(m_groups[axis], &RDGridGroup::isActive); };
    if (std::ssize(m_cells) != countActive(RDGridAxis::rows) * countActive(RDGridAxis::columns))
        return false;
    auto columnOf = [](const RDGridCell* cell) { return cell->groups.columns; };
    auto hasDouble = [&](const auto& row) {
        return std::ranges::adjacent_find(row->m_cells, {}, columnOf) != row->m_cells.end();
    };
    auto fieldOf = [](const auto& object) { return object->getFieldDefinition(); };
    auto isLikeFirst = [&](const auto& cell) {
        const RDFieldGrid& first = m_cells.front()->content;
        return std::ranges::equal(cell->content.getObjects(), first.getObjects(), {}, fieldOf, fieldOf);
    };
    return std::ranges::none_of(m_groups.rows, hasDouble) && std::ranges::all_of(m_cells, isLikeFirst);
}

// Expects an empty definition, since groups are appended while their numbers start at 0. The order
// matches that of store. After a failure, what was read so far stays in place.
KTCode RDGridObjectDefinition::load(
    KTRecordArchive& archive, RDPerAxis<std::uint16_t> groupCounts, std::uint16_t cellCount)
{
    for (const RDGridAxis axis : storedOrder) {
        if (groupCounts[axis] > maxGroups)
            return KTRStoreError(codes::invalidTaggedRecord);
        for (std::size_t i = 0; i < groupCounts[axis]; ++i) {
            RDGridGroup& group = *m_groups[axis].emplace_back(createGroup(axis));
            TRY(group.load(archive));
            group.m_index = static_cast<std::uint8_t>(i);
        }
    }
    for (; cellCount > 0; --cellCount) {
        auto cell = std::make_unique<RDGridCell>();
        TRY(loadCell(archive, *cell));
        m_cells.push_back(std::move(cell));
    }
    // Needs the numbers set above, and loadCell must have given each cell both of its groups. The
    // check that follows depends on the sorted lists.
    linkCells();
    return areCellsComplete() ? success : KTRStoreError(codes::invalidTaggedRecord);
}
