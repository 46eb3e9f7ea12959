/*
 * Attaches report objects to guidelines, moves the lines apart or together, and stores and loads
 * them with their connections. A guideline owns its connections, and each connection registers
 * with its object for as long as it lives. Distances count from the line before; changing one
 * shifts the objects and lines from this line downwards. On loading, an inner record brings the
 * position and the number of connections, which the connection records then use up. Vertical
 * guidelines have no section, so spacing changes leave them alone and their objects are looked up
 * in the whole report.
 */
#include "reportdef/reportobj/sections/RDGuideline.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTEraseLast.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/paragraphs/RDNewObjectFont.h"
#include "reportdef/report/RDObjectPath.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"
#include "reportdef/reportobj/sections/RDSection.h"

// --- Edges

static std::int64_t middleOf(Twips a, Twips b) { return (std::int64_t {a} + b) / 2; }

std::optional<RDHorizontalEdge> findHorizontalEdge(const TwipRect& rect, Twips position)
{
    // The left edge is tested first, so an object of zero width reports left, not right or centre.
    if (position == rect.left)
        return RDHorizontalEdge::left;
    if (position == rect.right)
        return RDHorizontalEdge::right;
    // The middle is rounded towards zero: with edges at 100 and 205, only position 152 counts as
    // the centre.
    return position == middleOf(rect.left, rect.right) ? std::optional(RDHorizontalEdge::centre) : std::nullopt;
}

std::optional<RDVerticalEdge> findVerticalEdge(const TwipRect& rect, std::optional<Twips> baseline, Twips position)
{
    // With top 100, bottom 300 and a baseline of 200, position 300 gives the baseline and not the
    // bottom. The sum is made in 64 bits so that it can't overflow.
    if (baseline && position == std::int64_t {rect.top} + *baseline)
        return RDVerticalEdge::baseline;
    if (position == rect.top)
        return RDVerticalEdge::top;
    if (position == rect.bottom)
        return RDVerticalEdge::bottom;
    return position == middleOf(rect.top, rect.bottom) ? std::optional(RDVerticalEdge::middle) : std::nullopt;
}

// --- Connections

RDGuidelineConnection::RDGuidelineConnection(
    RDGuideline& guideline, RDReportObject& object, RDHorizontalEdge horizontalEdge, RDVerticalEdge verticalEdge)
    : guideline(guideline)
    , object(object)
    , horizontalEdge(horizontalEdge)
    , verticalEdge(verticalEdge)
{
    // The object gets a reference to this very instance, so the guideline holds connections by
    // pointer: a growing vector would otherwise move them.
    object.addConnection(*this);
}

// The object must still exist at this point, so its connections have to go before it does.
RDGuidelineConnection::~RDGuidelineConnection() { object.removeConnection(*this); }

RDGuidelineConnection& RDGuideline::connect(
    RDReportObject& object, RDHorizontalEdge horizontalEdge, RDVerticalEdge verticalEdge)
{
    return *m_connections.emplace_back(
        std::make_unique<RDGuidelineConnection>(*this, object, horizontalEdge, verticalEdge));
}

// Erasing the owning pointer destroys the connection, which unregisters it from its object. The
// caller's reference is dangling afterwards.
void RDGuideline::disconnect(RDGuidelineConnection& connection)
{
    KTEraseLast(m_connections, &connection, &std::unique_ptr<RDGuidelineConnection>::get);
}

// Objects in a cross-tab, and those that are neither fields nor texts, are refused unchanged. For
// others the result is that of attachIfAligned, and the object has been moved by then.
bool RDGuideline::attachObject(RDReportObject& object, bool makeRoom)
{
    if (object.isInCrossTab() || !(isA<RDFieldObject>(object) || isA<RDTextObject>(object)))
        return false;
    const Twips baseline = object.getBaselineOrHeight();
    const Twips needed = toTwips(std::int64_t {object.getTopBorderExtent()} + baseline);
    // With the previous line at 200, this one at 400, a border of 20 and a baseline of 250, 270 is
    // needed but only 200 is there, so the line moves to 470.
    if (makeRoom && getDistanceFromPrevious() < needed)
        setDistanceFromPrevious(needed);
    // The position is read only now, because making room may have moved this line.
    object.setTop(toTwips(std::int64_t {position} - baseline));
    return object.attachIfAligned(*this);
}

// --- Surroundings

RDSection* RDGuideline::getSection() const { return ruler.getSection(); }

// Goes by position and not by the order in the ruler's list. Null for the first line.
RDGuideline* RDGuideline::getPrevious() const { return ruler.getGuidelineBefore(position); }

// --- Distances

LogicalFont* RDGuideline::getDefaultFont() const
{
    RDReportDefinition* report = ruler.getReport();
    return report ? findNewObjectFont(report->getFontManager(), RDNewObjectFont::field) : nullptr;
}

static constexpr Twips plainLineHeight = 220;

// Falls back to a plain line height when there is no report or no font; the space below is then 0,
// so that the minimum distance is 220.
Twips RDGuideline::getDefaultSpaceAbove() const
{
    LogicalFont* font = getDefaultFont();
    return font ? font->getAscent() : plainLineHeight;
}

Twips RDGuideline::getDefaultSpaceBelow() const
{
    LogicalFont* font = getDefaultFont();
    return font ? font->getDescent() : 0;
}

Twips RDGuideline::getMinimumDistance() const { return getDefaultSpaceAbove() + getDefaultSpaceBelow(); }

// Takes the largest need among the attached objects, whichever of their edges is attached. A line
// without objects, or whose objects need nothing, counts as a line of text in the default font.
Twips RDGuideline::getSpaceAbove() const
{
    std::int64_t space = 0;
    for (const std::unique_ptr<RDGuidelineConnection>& connection : m_connections) {
        const RDReportObject& object = connection->object;
        space = std::max(space, std::int64_t {object.getTopBorderExtent()} + object.getBaselineOrHeight());
    }
    return space > 0 ? toTwips(space) : getDefaultSpaceAbove();
}

// An object of height 300 with a baseline of 220 and a bottom border of 15 needs 95. Where the
// height stands in for the baseline, only the border remains.
Twips RDGuideline::getSpaceBelow() const
{
    std::int64_t space = 0;
    for (const std::unique_ptr<RDGuidelineConnection>& connection : m_connections) {
        const RDReportObject& object = connection->object;
        space = std::max(
            space, std::int64_t {object.getHeight()} - object.getBaselineOrHeight() + object.getBottomBorderExtent());
    }
    return space > 0 ? toTwips(space) : getDefaultSpaceBelow();
}

Twips RDHorizontalGuideline::getSpaceAbove() const
{
    // A fixed space wins even when the objects need more.
    return fixedSpaceAbove != 0 ? fixedSpaceAbove : RDGuideline::getSpaceAbove();
}

Twips RDHorizontalGuideline::getSpaceBelow() const
{
    return fixedSpaceBelow != 0 ? fixedSpaceBelow : RDGuideline::getSpaceBelow();
}

// The first line is measured from the top of the section.
Twips RDGuideline::getDistanceFromPrevious() const
{
    const RDGuideline* previous = getPrevious();
    return previous ? toTwips(std::int64_t {position} - previous->position) : position;
}

// The calls are virtual, so a fixed space on either of the two lines counts here too.
Twips RDGuideline::getRequiredDistance() const
{
    const RDGuideline* previous = getPrevious();
    return toTwips(std::int64_t {getSpaceAbove()} + (previous ? previous->getSpaceBelow() : 0));
}

// Does nothing for a line without a section. The new distance becomes a relative change, by which
// everything from this line downwards is shifted.
void RDGuideline::setDistanceFromPrevious(Twips distance, const RDNewBaseline& newBaseline)
{
    RDSection* section = getSection();
    const Twips change = toTwips(std::int64_t {distance} - getDistanceFromPrevious());
    if (change == 0 || !section)
        return;
    // Read before the shifts, so that the section later shrinks from its original height, whatever
    // the shifts do to it.
    const Twips height = section->getHeight();
    // One less than the position, so that this line and what lies exactly at it count as below. It
    // is also taken before the shifts, which change the position.
    const Twips line = toTwips(std::int64_t {position} - 1);
    shiftObjectsBelow(*section, line, change, RDMoving::baselineObjects, newBaseline);
    shiftGuidelinesBelow(*section, line, change);
    // Lines that move up free as much space at the bottom as they moved, and the section gives it
    // back.
    if (change < 0)
        section->setHeight(toTwips(std::int64_t {height} + change));
}

// Fits the distance to the given spaces, where "below" belongs to the previous line. A missing
// value is taken from the objects or the fixed spaces. Returns false when the distance can stay.
bool RDGuideline::adjustSpacing(
    std::optional<Twips> above, std::optional<Twips> below, const RDNewBaseline& newBaseline)
{
    const RDGuideline* previous = getPrevious();
    const Twips current = getDistanceFromPrevious();
    const Twips minimum = getMinimumDistance();
    const Twips spaceAbove = above ? *above : getSpaceAbove();
    const Twips spaceBelow = below ? *below : previous ? previous->getSpaceBelow() : 0;
    const Twips needed = toTwips(std::int64_t {spaceAbove} + spaceBelow);
    // The distance can grow or shrink: 240 above and 60 below with a current distance of 280 moves
    // the line down by 20.
    if (needed > 0 && needed != current)
        setDistanceFromPrevious(needed, newBaseline);
    else if (needed == 0 && current < minimum)
        setDistanceFromPrevious(minimum, newBaseline);
    else
        return false;
    return true;
}

void RDHorizontalGuideline::markAlignedEdge(const RDReportObject& object, std::array<Twips, 8>& table) const
{
    // Top goes to entry 4, bottom to 7, middle to 5 and baseline to 6, so the order must match the
    // values of the enumeration. When no edge matches, the table stays as it is.
    constexpr std::size_t places[] = {4, 7, 5, 6}; // by edge
    if (auto edge = findVerticalEdge(object.getRect(), object.getBaselineOrHeight(), position))
        table[places[static_cast<std::size_t>(*edge)]] = position;
}

void RDVerticalGuideline::markAlignedEdge(const RDReportObject& object, std::array<Twips, 8>& table) const
{
    // Left goes to entry 0, right to 3 and centre to 1; entry 2 stays untouched.
    constexpr std::size_t places[] = {0, 3, 1}; // by edge
    if (auto edge = findHorizontalEdge(object.getRect(), position))
        table[places[static_cast<std::size_t>(*edge)]] = position;
}

// --- Records

namespace {

// The stored form of a connection: the object's place, which may lie inside a grid, and the edges.
struct StoredConnection {
    // Both places default to none, which is how loadConnection recognises an object without a
    // place.
    std::uint16_t section = RDObjectPath::none;
    std::uint16_t object = RDObjectPath::none;
    Twips firstOffset = 0;
    Twips secondOffset = 0;
    RDHorizontalEdge horizontalEdge = RDHorizontalEdge::centre;
    RDVerticalEdge verticalEdge = RDVerticalEdge::middle;
    std::uint16_t inner1 = RDObjectPath::none;
    std::uint16_t inner2 = RDObjectPath::none;
    std::uint16_t inner3 = RDObjectPath::none;
    std::uint16_t inner4 = RDObjectPath::none;

    static KTRecordLayout innerLayout();
    static KTRecordLayout layout();
};

} // namespace

KTRecordLayout StoredConnection::innerLayout()
{
    static constexpr KTRecordField fields[] = {
        stored<&StoredConnection::section>("section"),
        stored<&StoredConnection::object>("object"),
        stored<&StoredConnection::firstOffset>("firstOffset"),
        stored<&StoredConnection::secondOffset>("secondOffset"),
        stored<&StoredConnection::horizontalEdge>("horizontalEdge"),
        stored<&StoredConnection::verticalEdge>("verticalEdge"),
        stored<&StoredConnection::inner1>("inner1"),
        stored<&StoredConnection::inner2>("inner2"),
        stored<&StoredConnection::inner3>("inner3"),
        stored<&StoredConnection::inner4>("inner4"),
    };
    return {.type = RecordType::guidelineAttachment, .level = 1, .fields = fields};
}

KTRecordLayout StoredConnection::layout()
{
    static constexpr KTRecordField fields[] = {innerRecord<&StoredConnection::innerLayout>("connection")};
    return {.type = RecordType::guidelineConnection, .level = 1, .fields = fields};
}

// An object without a place still gets a record. Leaving it out would make the stored number of
// connections differ from the records that follow.
KTCode RDGuideline::storeConnection(KTRecordArchive& archive, const RDGuidelineConnection& connection) const
{
    RDReportDefinition* report = connection.object.getReport();
    if (!report)
        return KTRStoreError(codes::notSupported);
    RDObjectPath path = getObjectLocation(*report, connection.object);
    if (path.object == RDObjectPath::none)
        path = {}; // it just left its section. A place without an object couldn't be loaded
    return storeRecord(archive,
        StoredConnection {path.section, path.object, connection.firstOffset, connection.secondOffset,
            connection.horizontalEdge, connection.verticalEdge, path.inner[0], path.inner[1], path.inner[2],
            path.inner[3]});
}

KTCode RDGuideline::loadConnection(KTRecordArchive& archive)
{
    StoredConnection stored;
    TRY(loadRecord(archive, stored));
    const RDObjectPath path {
        stored.section, stored.object, {stored.inner1, stored.inner2, stored.inner3, stored.inner4}};
    // The record has been read by now, so the next connection starts at the right place in the
    // archive.
    if (path.section == RDObjectPath::none && path.object == RDObjectPath::none)
        return success; // of an object that had no place
    RDSection* section = getSection();
    RDReportDefinition* report = ruler.getReport();
    RDReportObject* object = nullptr;
    // A horizontal line finds its objects in its own section, a vertical one in the whole report.
    if (section)
        object = getObjectAtLocation(*section, path);
    else if (report)
        object = getObjectAtLocation(*report, path);
    if (!object)
        return KTRStoreError(codes::notSupported);
    RDGuidelineConnection& connection = connect(*object, stored.horizontalEdge, stored.verticalEdge);
    connection.firstOffset = stored.firstOffset;
    connection.secondOffset = stored.secondOffset;
    return success;
}

KTCode RDGuideline::storeConnectionCount(KTRecordArchive& archive) const
{
    // The limit matches the 16-bit counter that receives the number on loading.
    return storeCount(archive, m_connections.size(), UINT16_MAX);
}

KTCode RDGuideline::storeConnections(KTRecordArchive& archive) const
{
    for (const std::unique_ptr<RDGuidelineConnection>& connection : m_connections)
        TRY(storeConnection(archive, *connection));
    return success;
}

// Needs the number that loadConnectionCount took from the inner record, and counts it down to 0.
KTCode RDGuideline::loadConnections(KTRecordArchive& archive)
{
    // Destroying the old connections also unregisters them from their objects, so loading twice
    // doesn't attach anything twice.
    m_connections.clear();
    for (; m_connectionsToLoad > 0; --m_connectionsToLoad)
        TRY(loadConnection(archive));
    return success;
}

void RDGuideline::dumpConnections(KTString& out) const { dumpValue(out, m_connections.size()); }

KTRecordLayout RDGuideline::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&RDGuideline::position>("position"),
        byHand<&RDGuideline::storeConnectionCount, &RDGuideline::loadConnectionCount>("connectionCount"),
    };
    return {.type = RecordType::guideline, .level = 1, .fields = fields};
}

// The number of connections lies in the inner record and the connections are a part after the
// fields, so the number is known before they are loaded.
KTRecordLayout RDHorizontalGuideline::getLayout() const
{
    static constexpr KTRecordField fields[] = {
        innerRecord<&RDHorizontalGuideline::layout>("guideline"),
        stored<&RDHorizontalGuideline::fixedSpaceAbove>("fixedSpaceAbove"),
        stored<&RDHorizontalGuideline::fixedSpaceBelow>("fixedSpaceBelow"),
    };
    static constexpr KTRecordField parts[] = {connectionsField()};
    return {.type = RecordType::horizontalGuideline,
        .level = 1,
        .fields = fields,
        .parts = parts,
        .end = RecordType::endOfHorizontalGuideline};
}

KTRecordLayout RDVerticalGuideline::getLayout() const
{
    static constexpr KTRecordField fields[] = {innerRecord<&RDVerticalGuideline::layout>("guideline")};
    static constexpr KTRecordField parts[] = {connectionsField()};
    return {.type = RecordType::verticalGuideline,
        .level = 1,
        .fields = fields,
        .parts = parts,
        .end = RecordType::endOfVerticalGuideline};
}
