// Turns the result of a view into the nodes of a grid.

#include "cube/OlapResult.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/olap.h"
#include "print/olap/DSOLAPGrid.h"
#include "print/olap/DSOlapGridManager.h"
#include "print/olap/DSOlapPlace.h"
#include "reportdef/olap/OlapViews.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

#include <unordered_set>

namespace {

// Appends the nodes of one axis, position by position.
class OlapHeaderReader {
public:
    OlapHeaderReader(DSOLAPGrid& grid, RDGridAxis axis)
        : m_grid(grid)
        , m_axis(axis)
    {
    }

    KTCode prepare(const OlapResultAxis&);
    KTCode addPositionHeaders(const OlapPosition&); // the position's own node is the last one

private:
    // A dimension of the result, and the groups of the definition that show it.
    struct Band {
        const OlapDimension& dimension;
        OlapDisplayKind displayKind;
        std::unordered_set<KTString> opened;
        std::size_t firstGroup;
        std::size_t lastGroup;
        int topLevel; // that of the first group
        // Compared by address, so consecutive positions have to share the object of a member for
        // it to count as unchanged.
        const OlapMember* member = nullptr; // of the previous position
    };

    static std::size_t getGroupOf(const Band&, const OlapMember&);
    static DSGridHeaderNode::Expansion getExpansion(const Band&, const OlapMember&);
    KTCode addAncestorHeaders(const Band&, const OlapMember&);
    KTCode addNode(const Band&, const OlapMember&, const OlapPosition* shownAt);

    DSOLAPGrid& m_grid;
    const RDGridAxis m_axis;
    std::vector<Band> m_bands; // the innermost is first
    std::vector<const OlapMember*> m_path; // by group: the members that head the next node
};

KTCode OlapHeaderReader::prepare(const OlapResultAxis& result)
{
    // Each position adds at least one node, so a result that can't fit fails before the first one.
    // Ancestors may still fill the axis, which appendMember catches.
    if (result.getNPositions() > DSValueGrid::maxNodes)
        return storeGridTooLarge();
    const RDOlapGridDefinition& definition = m_grid.getOlapGrid().getDefinition();
    for (const OlapDimension& dimension : result.getDimensions()) {
        const std::optional<RDOlapGridDefinition::Dimension> groups = definition.findDimension(m_axis, dimension);
        if (!groups)
            return KTRStoreError(codes::olapDimensionNotFound);
        // Dimensions are expected from the innermost outwards, so each must end before the groups
        // of the one added before it. If the innermost has groups 2 and 3, the next may have an
        // `end` of 2 at most, which is exclusive.
        const std::size_t end = groups->firstGroup + groups->groupCount;
        // Only the groups of the innermost dimension have cells.
        const bool isInPlace = m_bands.empty()
            ? std::ranges::all_of(
                definition.getGroups(m_axis).subspan(groups->firstGroup, groups->groupCount), &RDGridGroup::isActive)
            : end <= m_bands.back().firstGroup;
        if (!isInPlace)
            return KTRStoreError(codes::olapMetaDataFailed);
        m_bands.push_back({dimension, getMemberDisplayKind(dimension, definition.qualifiesDimensions),
            {dimension.opened.begin(), dimension.opened.end()}, groups->firstGroup, end - 1,
            definition.getGroup(m_axis, groups->firstGroup).getConditionField()->getLevel()});
    }
    return success;
}

// A member above or below the levels of the definition goes to the nearest one. A subtotal goes to the top.
std::size_t OlapHeaderReader::getGroupOf(const Band& band, const OlapMember& member)
{
    // With a top level of 1 and groups 2 to 3, level 2 goes to group 3, level 4 also to 3, and
    // level 0 to 2. The lower bound must come before the cast, which would turn a negative depth
    // into a huge number.
    const int depth = member.kind == OlapMember::Kind::subtotal ? 0 : std::max(member.level - band.topLevel, 0);
    return std::min(band.firstGroup + static_cast<std::size_t>(depth), band.lastGroup);
}

DSGridHeaderNode::Expansion OlapHeaderReader::getExpansion(const Band& band, const OlapMember& member)
{
    using enum DSGridHeaderNode::Expansion;
    if (!member.hasChildren())
        return none;
    // A member counts as expanded when it was opened itself, or when the shown levels include the
    // one below it.
    const std::optional<OlapLevels>& levels = band.dimension.shownLevels;
    return band.opened.contains(member.uniqueName) || (levels && levels->contains(member.level + 1)) ? expanded
                                                                                                     : collapsed;
}

KTCode OlapHeaderReader::addNode(const Band& band, const OlapMember& member, const OlapPosition* shownAt)
{
    DSGridHeaderNode node;
    node.axis = m_axis;
    node.level = static_cast<std::uint16_t>(getGroupOf(band, member));
    node.isSuppressed = !shownAt;
    node.expansion = getExpansion(band, member);
    // Cuts the path to the outer groups, so that nothing from an earlier branch heads the new
    // node. After A, B, C a node X at level 1 leaves A, X. A level that was skipped is filled with
    // null, which matches no ancestor.
    m_path.resize(node.level);
    m_path.push_back(&member);
    DSOLAPGrid::Member source {member.uniqueName};
    if (shownAt)
        source = {member.uniqueName, shownAt->filters, shownAt->sorts};
    return m_grid.appendMember(std::move(node), formatMemberText(member, band.displayKind), std::move(source));
}

KTCode OlapHeaderReader::addAncestorHeaders(const Band& band, const OlapMember& member)
{
    for (std::size_t group = band.firstGroup; group < getGroupOf(band, member); ++group) {
        const int level = band.topLevel + static_cast<int>(group - band.firstGroup);
        const OlapMember* ancestor = member.getAncestor(static_cast<std::uint16_t>(level));
        // An ancestor already on the path isn't repeated. If groups 0 and 1 show countries and
        // cities, Lyon after Paris adds no ancestor, but Berlin first adds Germany. A new outer
        // node cuts the path, so the ancestors inside it are added again even if they are the
        // same.
        if (ancestor && (group >= m_path.size() || m_path[group] != ancestor))
            TRY(addNode(band, *ancestor, nullptr));
    }
    return success;
}

// The outermost dimension whose member has changed gets a new node, and so does each one inside it.
KTCode OlapHeaderReader::addPositionHeaders(const OlapPosition& position)
{
    bool isNew = false;
    for (std::size_t i = m_bands.size(); i-- > 0;) {
        const OlapMember& member = *position.members[i];
        // The exchange stands first so that it runs even when an outer dimension has changed. The
        // innermost dimension gets a node in any case, since takeCellsFrom needs one shown node
        // for each position. After (2023, A), the position (2023, B) adds B alone, and (2024, B)
        // adds both 2024 and B.
        isNew = std::exchange(m_bands[i].member, &member) != &member || isNew || i == 0;
        if (!isNew)
            continue;
        TRY(addAncestorHeaders(m_bands[i], member));
        TRY(addNode(m_bands[i], member, i == 0 ? &position : nullptr));
    }
    return success;
}

KTCode readGridHeaders(DSOLAPGrid& grid, const OlapResult& result)
{
    for (const RDGridAxis axis : bothAxes) {
        const OlapResultAxis& positions = result.getAxis(toAxisNumber(axis));
        OlapHeaderReader reader(grid, axis);
        TRY(reader.prepare(positions));
        for (const OlapPosition& position : positions.getPositions())
            TRY(reader.addPositionHeaders(position));
    }
    grid.linkMembers();
    return success;
}

KTResult<OlapView> copyViewToRead(RDOlapGridObject& object, const OlapView* ownView)
{
    const std::shared_ptr<OlapView> ofObject = TRY(object.getBoundView());
    // A copy is returned, so that the page members and states applied later don't go into the
    // object's own view.
    if (!ownView)
        return *ofObject;
    OlapView view = *ownView;
    if (ofObject->isDerived())
        TRY(view.linkToView(ofObject->getSource()));
    else
        view.linkToSession(ofObject->getSession());
    return view;
}

} // namespace

KTResult<std::unique_ptr<DSOLAPGrid>> computeOlapGrid(
    RDOlapGridObject& object, const DSOlapPlace& place, const OlapView* ownView)
{
    constexpr std::size_t mostCellsReadAtOnce = 2000; // about a page; such a grid needn't keep its result
    const RDOlapGridDefinition& definition = object.getDefinition();
    OlapView view = TRY(copyViewToRead(object, ownView));
    auto grid = std::make_unique<DSOLAPGrid>(object);
    grid->pageTexts = TRY(place.applyPageMembers(view));
    TRY(place.applyDimensionStates(view, [&](const RDOlapGridFieldLink& link) {
        return definition.findLevelRange(link.isOnRows() ? RDGridAxis::rows : RDGridAxis::columns, link.dimensionName);
    }));
    ensureHeadingProperties(view);
    std::shared_ptr<OlapResult> result = TRY(view.run());
    TRY(readGridHeaders(*grid, *result));
    // The headers must be there by now, because takeCellsFrom numbers the shown nodes. An
    // incomplete place gets headers but no source, so readAllCells then has nothing to do.
    if (place.isComplete())
        grid->takeCellsFrom(std::move(result));
    // Suppressed nodes count too. 50 rows by 40 columns are read at once, but 50 by 41 wait for
    // readCells. If this read fails, no grid is returned.
    if (grid->getNRows() * grid->getNColumns() <= mostCellsReadAtOnce)
        TRY(grid->readAllCells());
    return grid;
}
