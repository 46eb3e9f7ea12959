/*
 * Keeps the field objects of one cell in a single list and lays them out along one axis, downwards
 * or side by side. The orientation chooses that axis, and the methods do their sums along and
 * across it, so one piece of code serves both directions. An object's index ties it to its
 * summarised field, so the order has to survive editing, storing and loading. measure() also evens
 * out the widths of a stack, so it belongs before place().
 */
#include "reportdef/grid/RDFieldGrid.h"

#include "ktlib/archive/RecordType.h"
#include "reportdef/grid/RDGridLengths.h"
#include "reportdef/grid/RDGridObject.h"

std::optional<std::size_t> RDFieldGrid::indexOf(const RDReportObject& object) const
{
    // Compares addresses, so an equal copy of an object is not found.
    auto found = std::ranges::find_if(m_objects, [&](const auto& own) { return own.get() == &object; });
    return found == m_objects.end() ? std::nullopt : std::optional<std::size_t>(found - m_objects.begin());
}

std::unique_ptr<RDFieldObjectInCrossTab> RDFieldGrid::remove(std::size_t index)
{
    // The index must be below size(). The caller becomes the owner, and later objects move down by
    // one, so the same index has to be removed from the other cells and the summary labels as
    // well.
    std::unique_ptr<RDFieldObjectInCrossTab> removed = std::move(m_objects[index]);
    m_objects.erase(m_objects.begin() + static_cast<std::ptrdiff_t>(index));
    return removed;
}

// --- Geometry

RDGridLength RDFieldGrid::getSpacing(RDGridAxis axis) const
{
    // Objects side by side stay at least 16 twips apart even if their borders need less: a gap of
    // 10 gives 16, a gap of 30 stays 30.
    return axis == RDGridAxis::rows ? gaps.height : std::max(gaps.width, leastHorizontalGap);
}

TwipSize RDFieldGrid::measure()
{
    if (m_objects.empty())
        return {};
    const RDGridAxis axis = getAxis();
    RDGridLength length = 0;
    RDGridLength widest = 0;
    for (const auto& object : m_objects) {
        // Counts a gap before and after each object. Two stacked objects 200 high with gaps of 20
        // come to 480.
        length += along(axis, object->getSize()) + 2 * along(axis, gaps);
        widest = std::max<RDGridLength>(widest, object->getWidth());
    }
    // The columns are not the axis of a stack, so this reaches all its objects and index 0 has no
    // meaning. It has to come before the breadth is read from the first object below.
    if (orientation == RDSummaryOrientation::stacked)
        setObjectLength(0, RDGridAxis::columns, widest);
    length += (std::ssize(m_objects) - 1) * (getSpacing(axis) - along(axis, gaps));
    return makeOnAxis<TwipSize>(axis, length, across(axis, m_objects.front()->getSize()) + 2 * across(axis, gaps));
}

void RDFieldGrid::place(TwipPoint offset)
{
    const RDGridAxis axis = getAxis();
    // Stacked objects each have a gap above and below; those side by side share the one between them.
    const RDGridLength between = axis == RDGridAxis::rows ? 2 * getSpacing(axis) : getSpacing(axis);
    // With an offset of 0, gaps of 20 and stacked objects 200 high, the first goes to 20 and the
    // second to 20 + 200 + 40 = 260.
    RDGridLength next = along(axis, offset) + along(axis, gaps);
    for (const auto& object : m_objects) {
        object->setPosition(makeOnAxis<TwipPoint>(axis, next, across(axis, offset) + across(axis, gaps)));
        next += along(axis, object->getSize()) + between;
    }
}

void RDFieldGrid::setObjectLength(std::size_t index, RDGridAxis axis, RDGridLength length)
{
    for (std::size_t i = 0; i < m_objects.size(); ++i) {
        // Along the list only the object at the index changes. Across it all change, as they share
        // one width in a stack or one height in a line.
        if (i == index || axis != getAxis())
            setLengthAlong(axis, *m_objects[i], length);
    }
}

void RDFieldGrid::spread(RDGridAxis axis, RDGridLength length)
{
    // Across the list there is nothing to divide, so all objects get the whole length. An empty
    // list also ends here, which keeps the division below from dividing by zero.
    if (axis != getAxis() || m_objects.empty())
        return setObjectLength(0, axis, length);
    const RDGridLength others = std::ssize(m_objects) - 1;
    const RDGridLength share = (length - getSpacing(axis) * others) / std::ssize(m_objects);
    for (const auto& object : m_objects)
        setLengthAlong(axis, *object, object == m_objects.back() ? length - share * others : share);
}

// --- Storage

namespace {

struct FieldGridRecord {
    TwipSize gaps;
    std::uint16_t count = 0;
    std::uint16_t length = 0; // these two repeat the count as a table
    std::uint16_t breadth = 0;
    RDSummaryOrientation orientation = RDSummaryOrientation::stacked;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&FieldGridRecord::gaps>("gaps"),
            stored<&FieldGridRecord::count>("count"),
            stored<&FieldGridRecord::length>("length"),
            stored<&FieldGridRecord::breadth>("breadth"),
            stored<&FieldGridRecord::orientation>("orientation"),
        };
        return {RecordType::fieldGrid, 0x0700, 1, fields};
    }
};

constexpr KTRecordLayout endLayout {RecordType::endOfFieldGrid, 0x0700, 0};

} // namespace

KTCode RDFieldGrid::store(KTRecordArchive& archive) const
{
    // Fits 16 bits because RDGridCell::addSummary() refuses further objects at UINT16_MAX.
    auto count = static_cast<std::uint16_t>(m_objects.size());
    // The breadth is 1, or 0 for an empty list, so length times breadth equals the count: 3 by 1
    // for three objects, 0 by 0 for none.
    TRY(storeRecord(archive, FieldGridRecord {gaps, count, count, count > 0, orientation}));
    for (const auto& object : m_objects)
        TRY(object->store(archive));
    return storeRecord(archive, endLayout, this);
}

KTCode RDFieldGrid::load(KTRecordArchive& archive, RDGridObject& grid)
{
    FieldGridRecord record;
    TRY(loadRecord(archive, record));
    gaps = record.gaps;
    std::size_t count = record.count;
    if (record.orientation == RDSummaryOrientation::stacked || record.orientation == RDSummaryOrientation::sideBySide) {
        orientation = record.orientation;
    } else { // a table, whose objects become one column or one line
        // Multiplied in std::size_t and then capped at what a stored count can hold. A table of 2
        // by 3 becomes a stack of six objects, one of 1 by 4 becomes four side by side.
        count = std::min<std::size_t>(std::size_t {record.length} * record.breadth, UINT16_MAX);
        orientation =
            record.length == 1 && count > 1 ? RDSummaryOrientation::sideBySide : RDSummaryOrientation::stacked;
    }
    for (; count > 0; --count) {
        // The list owns the object before it is loaded, so after a failure its last object may be
        // incomplete. The error goes to the caller.
        add(std::make_unique<RDFieldObjectInCrossTab>(grid));
        TRY(grid.loadContained(archive, *m_objects.back()));
    }
    return loadRecord(archive, endLayout, this);
}
