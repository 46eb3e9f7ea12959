/*
 * Turns the dimensions of one axis into the positions of a result. listMembers finds the shown
 * members of each dimension; a combination of them is an entry, named by an ordinal in which the
 * first dimension changes fastest. The entries are listed in ascending order, and the groups,
 * searches and subtotals depend on that order. Visibility and filters then only change an entry's
 * isKept, since subtotals still need the dropped ones. build comes last: it sorts, adds subtotals
 * and writes the positions.
 */
#include "cube/OlapAxisBuilder.h"

#include "ktlib/base/KTError.h"
#include "messages/grids.h"
#include "query/sql/QESQLWriter.h"

// m_coordinates starts from the page, so slots outside this axis keep the page's members while
// place fills in the others.
OlapAxisBuilder::OlapAxisBuilder(const OlapView& view, OlapAxisNumber axis, OlapCells& cells)
    : m_view(view)
    , m_axis(view.getAxis(axis))
    , m_otherAxis(view.getAxis(otherAxis(axis)))
    , m_slots(cells.getSlots(axis))
    , m_cells(cells)
    , m_coordinates(cells.getPage())
{
}

KTCode OlapAxisBuilder::refuseSize(std::size_t limit)
{
    const KTString text = KTString::fromMessage(codes::gridLimitExceeded, {static_cast<std::int64_t>(limit)});
    return KTRStoreError(codes::gridTooLarge, {}, text);
}

// --- Members and their combinations

static std::vector<const OlapMember*> findShownMembers(const OlapDimension& dimension, const OlapHierarchy& hierarchy)
{
    std::span<const OlapMember> members = hierarchy.getMembers();
    // Names that the hierarchy doesn't know are ignored.
    auto mark = [&](const std::vector<KTString>& names) {
        std::vector<bool> marks(members.size());
        for (const KTString& name : names) {
            if (const OlapMember* member = hierarchy.findMember(name))
                marks[member->index] = true;
        }
        return marks;
    };
    const std::vector<bool> selected = mark(dimension.selected);
    const std::vector<bool> excluded = mark(dimension.excluded);
    const std::vector<bool> opened = mark(dimension.opened);

    std::vector<const OlapMember*> shown;
    std::vector<bool> showsChildren(members.size());
    // Relies on parents standing before their descendants, with end just past the last of them. An
    // excluded member thus skips its whole branch.
    for (std::size_t i = 0; i < members.size(); i = excluded[i] ? members[i].end : i + 1) {
        const OlapMember& member = members[i];
        const bool isOnShownLevel = dimension.shownLevels && dimension.shownLevels->contains(member.level);
        // The parent has been visited already, so its mark is final. The test for exclusion is
        // still needed, as the loop reaches the excluded member itself before it jumps.
        if (!excluded[i] && (isOnShownLevel || selected[i] || (member.parent && showsChildren[member.parent->index]))) {
            shown.push_back(&member);
            // Opening counts only for a member that is itself shown.
            showsChildren[i] = opened[i];
        }
    }
    return shown;
}

KTCode OlapAxisBuilder::listMembers()
{
    // Slots and dimensions of the axis run in parallel, and m_dimensions takes the same order.
    for (std::size_t i = 0; i < m_slots.size(); ++i) {
        const OlapHierarchy& hierarchy = *TRY(m_cells.getHierarchy(m_slots[i]));
        Dimension dimension {m_slots[i], findShownMembers(m_axis.dimensions[i], hierarchy), {}};
        // The reverse of the list of members: from an index in the hierarchy to the place among
        // those shown.
        dimension.ranks.resize(hierarchy.getMembers().size(), notShown);
        for (std::uint32_t rank = 0; const OlapMember* member : dimension.members)
            dimension.ranks[member->index] = rank++;
        // The product grows fast with each dimension, so an overflow is refused here, before a
        // wrapped number could pass the check in listAllEntries.
        if (__builtin_mul_overflow(m_combinationCount, dimension.members.size(), &m_combinationCount))
            return refuseSize(OlapResult::maxPositions);
        m_dimensions.push_back(std::move(dimension));
    }
    return success;
}

// Starts with the last dimension, so that the first becomes the fastest digit. With 3 members in
// the first and 4 in the second, ranks 2 and 1 give 1 * 3 + 2 = 5. A key with a member that isn't
// shown has no ordinal.
std::optional<OlapAxisBuilder::Ordinal> OlapAxisBuilder::findOrdinal(std::u32string_view key) const
{
    Ordinal ordinal = 0;
    for (auto dimension = m_dimensions.rbegin(); dimension != m_dimensions.rend(); ++dimension) {
        const std::uint32_t rank = dimension->ranks[key[dimension->slot]];
        if (rank == notShown)
            return {};
        ordinal = ordinal * dimension->members.size() + rank;
    }
    return ordinal;
}

KTCode OlapAxisBuilder::listAllEntries()
{
    // Checked before the entries are created, not after the memory is spent.
    if (m_combinationCount > OlapResult::maxPositions)
        return refuseSize(OlapResult::maxPositions);
    for (Ordinal ordinal = 0; ordinal < m_combinationCount; ++ordinal)
        m_entries.push_back({ordinal});
    return success;
}

void OlapAxisBuilder::listEntries(std::vector<Ordinal> ordinals)
{
    // Sorting puts duplicates side by side, so comparing with the last entry is enough to drop
    // them.
    std::ranges::sort(ordinals);
    for (const Ordinal ordinal : ordinals) {
        if (m_entries.empty() || m_entries.back().ordinal != ordinal)
            m_entries.push_back({ordinal});
    }
}

bool OlapAxisBuilder::isKept(Ordinal ordinal) const
{
    // The binary search needs m_entries in ascending order.
    auto entry = std::ranges::lower_bound(m_entries, ordinal, {}, &Entry::ordinal);
    return entry != m_entries.end() && entry->ordinal == ordinal && entry->isKept;
}

void OlapAxisBuilder::keepOnly(std::vector<Ordinal> ordinals)
{
    std::ranges::sort(ordinals);
    // Can only drop entries; one that was dropped before stays so.
    for (Entry& entry : m_entries)
        entry.isKept &= std::ranges::binary_search(ordinals, entry.ordinal);
}

const OlapMember& OlapAxisBuilder::getInnermost(const Entry& entry) const
{
    const std::vector<const OlapMember*>& members = m_dimensions.front().members;
    return *members[entry.ordinal % members.size()];
}

// Takes the ordinal apart again: with 3 and 4 members, 5 gives rank 5 % 3 = 2 in the first
// dimension and 5 / 3 = 1 in the second. Other slots are left as they are.
void OlapAxisBuilder::place(const Entry& entry, OlapCells::Coordinates& coordinates) const
{
    for (Ordinal rest = entry.ordinal; const Dimension& dimension : m_dimensions) {
        coordinates[dimension.slot] = dimension.members[rest % dimension.members.size()];
        rest /= dimension.members.size();
    }
}

// A group shares the members of all dimensions but the first. With 3 members there, the ordinals
// 0, 2, 3, 5, 7 form {0, 2}, {3, 5} and {7}. The spans point into m_entries, so no entry may be
// added while they are in use.
std::vector<std::span<OlapAxisBuilder::Entry>> OlapAxisBuilder::getGroups()
{
    std::vector<std::span<Entry>> groups;
    if (m_dimensions.empty())
        return groups;
    const std::size_t size = m_dimensions.front().members.size();
    for (auto first = m_entries.begin(); first != m_entries.end();) {
        auto end = std::find_if(
            first, m_entries.end(), [&](const Entry& entry) { return entry.ordinal / size != first->ordinal / size; });
        groups.emplace_back(first, end);
        first = end;
    }
    return groups;
}

// --- Visibility and filters

KTCode OlapAxisBuilder::applyVisibility()
{
    // Each rule assigns isKept, so a later one overrides an earlier one and can bring an entry
    // back. Run after applyFilters, it could also bring back what the filters dropped.
    for (const OlapTupleVisibility& visibility : m_axis.visibility) {
        const std::optional<OlapCells::Tuple> tuple = TRY(m_cells.findTuple(visibility.members));
        // An empty tuple would match every entry.
        if (!tuple || tuple->empty() || m_dimensions.empty())
            continue;
        auto matches = [&](const auto& wanted) {
            // A slot without a member matches no rule.
            const OlapMember* member = m_coordinates[wanted.first];
            return member && (visibility.inherits ? wanted.second->contains(*member) : wanted.second == member);
        };
        for (Entry& entry : m_entries) {
            place(entry, m_coordinates);
            if (std::ranges::all_of(*tuple, matches))
                entry.isKept = !visibility.hides;
        }
    }
    return success;
}

KTResult<OlapAxisBuilder::Values> OlapAxisBuilder::readValues(const std::vector<KTString>& target)
{
    // Runs parallel to m_entries: the value at i belongs to the entry at i. If the target isn't
    // found, all stay empty, so a filter on it drops every entry and a sort by it changes nothing.
    Values values(m_entries.size());
    const std::optional<OlapCells::Tuple> tuple = TRY(m_cells.findTuple(target));
    if (!tuple)
        return values;
    // Works on its own copy, so that the members of the target don't linger in m_coordinates.
    OlapCells::Coordinates coordinates = m_cells.getPage();
    for (const auto& [slot, member] : *tuple)
        coordinates[slot] = member;
    for (std::size_t i = 0; i < m_entries.size(); ++i) {
        place(m_entries[i], coordinates);
        values[i] = TRY(m_cells.getCell(coordinates));
    }
    return values;
}

static bool passesFilter(double value, const OlapFilter& filter)
{
    switch (filter.kind) {
    case OlapFilter::Kind::less:
        return value < filter.value;
    case OlapFilter::Kind::atMost:
        return value <= filter.value;
    case OlapFilter::Kind::equal:
        return value == filter.value;
    case OlapFilter::Kind::notEqual:
        return value != filter.value;
    case OlapFilter::Kind::atLeast:
        return value >= filter.value;
    case OlapFilter::Kind::greater:
        return value > filter.value;
    case OlapFilter::Kind::top:
    // These two depend on the other entries and are settled in keepExtremes.
    case OlapFilter::Kind::bottom:
        break;
    }
    return true;
}

// Of equal values the earlier member is kept.
void OlapAxisBuilder::keepExtremes(std::span<Entry> group, const Values& values, const OlapFilter& filter)
{
    std::vector<Entry*> ranked;
    // Only what has survived so far is ranked, so a filter counts among the entries left by those
    // before it. It also ensures that each ranked entry has a value, as applyFilters has dropped
    // the empty ones.
    for (Entry& entry : group) {
        if (entry.isKept)
            ranked.push_back(&entry);
    }
    // Turning the sign instead of reversing the order keeps the earlier of equal values in front
    // for both kinds.
    const double sign = filter.kind == OlapFilter::Kind::top ? -1 : 1;
    std::ranges::stable_sort(ranked, {}, [&](const Entry* entry) { return sign * *values[entry - m_entries.data()]; });
    // Counts separately for each level of the innermost member: a top 2 keeps two years and also
    // two quarters, so a parent doesn't use up a place of its children.
    std::map<std::uint16_t, double> countByLevel;
    for (Entry* entry : ranked)
        entry->isKept = ++countByLevel[getInnermost(*entry).level] <= filter.value;
}

// An empty cell passes no filter.
KTCode OlapAxisBuilder::applyFilters()
{
    if (!m_view.appliesFilters || m_dimensions.empty())
        return success;
    // The filters come from the other axis: their target names members there, and the values found
    // under these members decide about the entries here.
    for (const OlapFilter& filter : m_otherAxis.filters) {
        const Values values = TRY(readValues(filter.target));
        for (std::size_t i = 0; i < m_entries.size(); ++i)
            m_entries[i].isKept &= values[i] && passesFilter(*values[i], filter);
        if (filter.kind == OlapFilter::Kind::top || filter.kind == OlapFilter::Kind::bottom) {
            // Ranks anew within each combination of outer members.
            for (const std::span<Entry> group : getGroups())
                keepExtremes(group, values, filter);
        }
    }
    return success;
}

// --- Sorting

KTCode OlapAxisBuilder::readSortKeys()
{
    for (const OlapSortEntry& sort : m_otherAxis.sorts) {
        if (!m_view.appliesSorts || sort.isSuspended)
            continue;
        Values& keys = m_sortKeys.emplace_back(TRY(readValues(sort.target)));
        for (OlapResult::Cell& key : keys) {
            // With the sign turned, one ascending comparison serves both directions. Empty keys
            // stay empty and so come last either way.
            if (key && sort.kind == OlapSortEntry::Kind::descending)
                key = -*key;
        }
    }
    return success;
}

// A member takes its descendants along. Empty cells come last.
void OlapAxisBuilder::appendSorted(std::span<const Entry* const> entries, std::vector<const Entry*>& sorted) const
{
    using Branch = std::span<const Entry* const>;
    std::vector<Branch> branches;
    // The entries stand in the order of the hierarchy, so a branch is a member followed by its
    // shown descendants.
    for (auto first = entries.begin(); first != entries.end();) {
        const OlapMember& head = getInnermost(**first);
        auto end =
            std::find_if(first, entries.end(), [&](auto* entry) { return !head.contains(getInnermost(*entry)); });
        branches.emplace_back(first, end);
        first = end;
    }
    // Stable, so branches with equal keys keep the order of the hierarchy.
    std::ranges::stable_sort(branches, [&](Branch one, Branch other) {
        // The first key that differs decides. Subtracting the start of m_entries gives the index
        // of the value, so the pointers must lead into that vector.
        for (const Values& keys : m_sortKeys) {
            const OlapResult::Cell& a = keys[one.front() - m_entries.data()];
            const OlapResult::Cell& b = keys[other.front() - m_entries.data()];
            if (a != b)
                return a && (!b || *a < *b);
        }
        return false;
    });
    for (const Branch branch : branches) {
        // The head comes first, then its descendants sorted among themselves. With descending
        // keys, year A at 10 with quarters 3 and 7 and year B at 20 give B, A, 7, 3. Each call
        // leaves out a head, so the recursion ends.
        sorted.push_back(branch.front());
        if (branch.size() > 1)
            appendSorted(branch.subspan(1), sorted);
    }
}

// --- Positions

// No member is covered together with one of its ancestors, so that no row counts twice.
std::vector<const OlapMember*> OlapAxisBuilder::getParts(std::span<const Entry> group, OlapSubtotal::Kind kind) const
{
    std::vector<const OlapMember*> parts;
    const OlapMember* covering = nullptr;
    for (auto entry = group.begin(); entry != group.end(); ++entry) {
        const OlapMember& member = getInnermost(*entry);
        if (covering && covering->contains(member))
            continue;
        auto end = std::find_if(entry, group.end(), [&](auto& other) { return !member.contains(getInnermost(other)); });
        // Dropped itself, but with a descendant that is kept, so the member as a whole belongs to
        // neither side.
        const bool isPartlyKept = !entry->isKept && std::any_of(entry, end, std::mem_fn(&Entry::isKept));
        if (kind != OlapSubtotal::Kind::all && isPartlyKept)
            continue; // its descendants decide
        covering = &member;
        // Take a dropped year with its first quarter kept and its second dropped: the kind all
        // yields the year, displayed the first quarter, and the remaining case the second. A year
        // that is kept stands for all its quarters, whether they are kept or not.
        if (kind == OlapSubtotal::Kind::all || entry->isKept == (kind == OlapSubtotal::Kind::displayed))
            parts.push_back(&member);
    }
    return parts;
}

void OlapAxisBuilder::addPosition(OlapResultAxis& axis, const Entry& entry)
{
    place(entry, m_coordinates);
    // Each position adds exactly one member per slot; build relies on this fixed length to find
    // them again.
    for (const std::size_t slot : m_slots)
        axis.m_members.push_back(m_coordinates[slot]);
    axis.m_positions.emplace_back();
}

void OlapAxisBuilder::addSubtotals(
    OlapResultAxis& axis, std::span<const Entry> group, OlapSubtotal::Placement placement)
{
    // The subtotals of the axis are empty when build has left them out, and otherwise match the
    // described ones by index.
    for (std::size_t i = 0; i < axis.m_subtotals.size(); ++i) {
        if (m_axis.subtotals[i].placement != placement)
            continue;
        // Any entry of the group would do, since only the outer members are wanted; the innermost
        // is then replaced by the subtotal. The group must include dropped entries, as getParts
        // looks at both.
        addPosition(axis, group.front());
        *(axis.m_members.end() - std::ssize(m_slots)) = &axis.m_subtotals[i];
        axis.m_positions.back().parts = axis.m_parts.emplace_back(getParts(group, m_axis.subtotals[i].kind));
    }
}

KTCode OlapAxisBuilder::build(OlapResultAxis& axis)
{
    axis.m_dimensions = m_axis.dimensions;
    if (m_dimensions.empty())
        return success;
    if (m_slots.front() != m_cells.getMeasuresSlot()) { // different measures have no total
        for (const OlapSubtotal& subtotal : m_axis.subtotals) {
            axis.m_subtotals.push_back({.caption = subtotal.name,
                .name = subtotal.name,
                .uniqueName = subtotal.name,
                .kind = OlapMember::Kind::subtotal,
                .level = 1});
        }
    }

    // The keys are matched to entries by index, so m_entries must be complete by now.
    TRY(readSortKeys());
    std::vector<const Entry*> kept;
    std::vector<const Entry*> sorted;
    for (const std::span<const Entry> group : getGroups()) {
        kept.clear();
        for (const Entry& entry : group) {
            if (entry.isKept)
                kept.push_back(&entry);
        }
        // A group with nothing left gets no subtotal either.
        if (kept.empty())
            continue;
        if (!m_sortKeys.empty()) {
            sorted.clear();
            appendSorted(kept, sorted);
            kept.swap(sorted);
        }
        addSubtotals(axis, group, OlapSubtotal::Placement::first);
        for (const Entry* entry : kept)
            addPosition(axis, *entry);
        addSubtotals(axis, group, OlapSubtotal::Placement::last);
        // Checked after each group because subtotals count as positions too; the excess can't grow
        // beyond one group.
        if (axis.m_positions.size() > OlapResult::maxPositions)
            return refuseSize(OlapResult::maxPositions);
    }
    // Only now, since m_members may have moved its contents while it grew, which would have left
    // earlier spans dangling.
    for (std::size_t i = 0; i < axis.m_positions.size(); ++i)
        axis.m_positions[i].members = std::span(axis.m_members).subspan(i * m_slots.size(), m_slots.size());
    return addHeadingTexts(axis);
}

// --- The texts of filters and sorts

KTCode OlapAxisBuilder::addHeadingText(OlapResultAxis& axis, const std::vector<KTString>& target, const KTString& text,
    std::u16string_view OlapPosition::*field)
{
    const std::optional<OlapCells::Tuple> tuple = TRY(m_cells.findTuple(target));
    // An empty tuple would put the text on every position.
    if (!tuple || tuple->empty())
        return success;
    for (OlapPosition& position : axis.m_positions) {
        // Searches the members of the position, so build must have set them first. On a subtotal
        // the innermost member is replaced, so a target that names one there doesn't match.
        if (std::ranges::all_of(
                *tuple, [&](auto& each) { return std::ranges::count(position.members, each.second); })) {
            const KTString earlier = position.*field;
            // The position holds only a view; m_texts owns the string. A second text is appended
            // to the first after a semicolon.
            position.*field = axis.m_texts.emplace_back(earlier.isEmpty() ? text : earlier + u"; " + text);
        }
    }
    return success;
}

KTCode OlapAxisBuilder::addHeadingTexts(OlapResultAxis& axis)
{
    // Indexed by the kind of filter, so the order must be that of OlapFilter::Kind.
    static constexpr const char16_t* filterSigns[] = {u"< ", u"<= ", u"= ", u"<> ", u">= ", u"> ", u"top ", u"bottom "};
    if (m_view.appliesFilters && m_view.findProperty(OlapViewProperty::headingFilters)) {
        // Here it is the axis's own filters, as their targets name members on this axis;
        // applyFilters uses those of the other one.
        for (const OlapFilter& filter : m_axis.filters) {
            const KTString text = filterSigns[static_cast<std::size_t>(filter.kind)] + QETextOf(filter.value);
            TRY(addHeadingText(axis, filter.target, text, &OlapPosition::filters));
        }
    }
    if (m_view.appliesSorts && m_view.findProperty(OlapViewProperty::headingSorts)) {
        for (const OlapSortEntry& sort : m_axis.sorts) {
            const char16_t* text = sort.kind == OlapSortEntry::Kind::ascending ? u"ascending" : u"descending";
            if (!sort.isSuspended)
                TRY(addHeadingText(axis, sort.target, text, &OlapPosition::sorts));
        }
    }
    return success;
}
