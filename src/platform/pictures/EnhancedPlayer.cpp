/*
 * Plays an enhanced metafile onto a surface. The entry function derives the frame and the units
 * per inch from the header, then the player walks the records in order, decodes the fields of each
 * and passes them to a MetafilePlayer, which holds the drawing state, the objects and the
 * collected path. Fields have to be read in their stored order, since each read moves the reader
 * on; blocks that are given by offset are cut from the whole record instead. A count that its
 * record can't hold is refused before memory is reserved for it.
 */
#include "platform/files/Bytes.h"
#include "platform/pictures/Metafile.h"
#include "platform/pictures/MetafileRecords.h"
#include "platform/pictures/MetafileValues.h"
#include "platform/pictures/PackedBitmap.h"
#include "platform/threads/JobLimit.h"

namespace plat {

// The type and the size that each record starts with. The size counts these bytes too, so no
// record can state less.
static constexpr std::size_t recordHeaderSize = 8;

enum class Points { wide, narrow }; // coordinates of 32 or 16 bits
enum class Shape { open, closed };

// Plays one metafile. Each record has a method or a line in `playRecord`; `m_record` holds all of it, since places
// within a record count from its start, and `m_reader` is positioned after what was read.
class EnhancedPlayer {
public:
    EnhancedPlayer(Surface& surface, const MetafileRect& frame, const Rect& target, PathPoint unitsPerInch)
        : m_player(surface, frame, target, unitsPerInch)
    {
    }

    void play(std::span<const std::byte> metafile);

private:
    void playRecord(EnhancedRecord);

    // A double holds every 32-bit integer exactly, so nothing is lost, and later sums such as a
    // place plus a size can't overflow.
    double number() { return m_reader.read<std::int32_t>(); }
    std::uint32_t word() { return m_reader.read<std::uint32_t>(); }
    PathPoint point();
    PathPoint shortPoint();
    MetafileRect rectangle();
    MetafileRect box();
    Transform transform();
    std::vector<PathPoint> points(std::uint32_t count, bool areShort);
    std::span<const std::byte> part(std::uint32_t offset, std::uint32_t size) const;
    std::optional<PackedBitmap> packedBitmap();
    MetafileRegion region(std::uint32_t size);

    void playPolygon(Points, Shape);
    void playPolygons(Points, Shape);
    void playCurves(bool areShort);
    void playFigures(bool areShort);
    void scale(PathPoint& extent);
    void modifyTransform();
    void select(std::uint32_t handle);
    void createPen();
    void createExtendedPen();
    void createBrush();
    void createPatternBrush();
    void playBlt(EnhancedRecord);
    void playBitmap(EnhancedRecord);
    void playTexts(EnhancedRecord);
    void playText(bool isNarrow);
    void drawText(MetafileText, std::span<const std::byte> characters, bool areNarrow);
    void playSmallText();
    void playGradient();

    MetafilePlayer m_player;
    std::span<const std::byte> m_record;
    // Empty until play sets it anew for each record.
    ByteReader m_reader {{}};
};

void EnhancedPlayer::play(std::span<const std::byte> metafile)
{
    ByteReader records(metafile);
    while (records.getRemaining() >= recordHeaderSize) {
        const std::size_t start = records.getPosition();
        auto type = records.read<EnhancedRecord>();
        auto size = records.read<std::uint32_t>();
        // The size comes from the metafile. One below 8 could keep the walk from advancing and one
        // beyond the end would reach outside the data, so both end the playing. The subtraction
        // can't wrap, as the loop has just found 8 bytes from start on.
        if (type == EnhancedRecord::end || size < recordHeaderSize || size > metafile.size() - start)
            return;
        m_record = metafile.subspan(start, size);
        m_reader = ByteReader(m_record);
        // The methods expect the reader at the first field behind type and size.
        m_reader.skip(recordHeaderSize);
        // Asked for each record, since a metafile may have any number of them.
        JobLimit::throwIfOverdue();
        playRecord(type);
        // The next record is found by the stated size and not by what was read, so a method may
        // return early or leave trailing fields unread without harm to those that follow.
        records.seek(start + size);
    }
}

void EnhancedPlayer::playRecord(EnhancedRecord type)
{
    // Many drawing records begin with their bounds, four 32-bit numbers that aren't needed for
    // playing.
    constexpr std::size_t boundsSize = 16;
    // A reference, so that the assignments below change the state that the player draws with.
    MetafileState& state = m_player.state;
    switch (type) {
    case EnhancedRecord::polyBezier:
        return playCurves(false);
    case EnhancedRecord::polyBezier16:
        return playCurves(true);
    case EnhancedRecord::polygon:
        return playPolygon(Points::wide, Shape::closed);
    case EnhancedRecord::polygon16:
        return playPolygon(Points::narrow, Shape::closed);
    case EnhancedRecord::polyline:
        return playPolygon(Points::wide, Shape::open);
    case EnhancedRecord::polyline16:
        return playPolygon(Points::narrow, Shape::open);
    case EnhancedRecord::polyPolygon:
        return playPolygons(Points::wide, Shape::closed);
    case EnhancedRecord::polyPolygon16:
        return playPolygons(Points::narrow, Shape::closed);
    case EnhancedRecord::polyPolyline:
        return playPolygons(Points::wide, Shape::open);
    case EnhancedRecord::polyPolyline16:
        return playPolygons(Points::narrow, Shape::open);
    case EnhancedRecord::polyDraw:
        return playFigures(false);
    case EnhancedRecord::polyDraw16:
        return playFigures(true);
    case EnhancedRecord::polyBezierTo:
    case EnhancedRecord::polyBezierTo16:
        m_reader.skip(boundsSize);
        // The count is an argument, so it is read before points starts on the coordinates behind
        // it. The same form recurs in the methods for figures.
        return m_player.curveTo(points(word(), type == EnhancedRecord::polyBezierTo16));
    case EnhancedRecord::polylineTo:
    case EnhancedRecord::polylineTo16:
        m_reader.skip(boundsSize);
        return m_player.lineTo(points(word(), type == EnhancedRecord::polylineTo16));
    case EnhancedRecord::lineTo: {
        PathPoint end = point();
        return m_player.lineTo({&end, 1});
    }
    case EnhancedRecord::moveTo:
        return m_player.moveTo(point());
    case EnhancedRecord::rectangle:
        return m_player.drawRectangle(box());
    case EnhancedRecord::roundedRectangle: {
        // Read in a statement of its own: the order in which a call's arguments are evaluated
        // isn't fixed, and the box is stored before the size of the corners. The arcs below do the
        // same with each value but their last.
        const MetafileRect outer = box();
        return m_player.drawRectangle(outer, point());
    }
    case EnhancedRecord::ellipse:
        return m_player.drawEllipse(box());
    case EnhancedRecord::arc:
    case EnhancedRecord::chord:
    case EnhancedRecord::pie: {
        const MetafileRect outer = box();
        const PathPoint from = point();
        const ArcKind kind = type == EnhancedRecord::arc ? ArcKind::open
            : type == EnhancedRecord::chord              ? ArcKind::chord
                                                         : ArcKind::pie;
        return m_player.drawArc(outer, from, point(), kind);
    }
    case EnhancedRecord::arcTo: {
        const MetafileRect outer = box();
        const PathPoint from = point();
        return m_player.arcTo(outer, from, point());
    }
    case EnhancedRecord::angleArc: {
        const PathPoint centre = point();
        const double radius = word();
        auto start = m_reader.read<float>();
        return m_player.arcTo(centre, radius, start, m_reader.read<float>());
    }
    case EnhancedRecord::setArcDirection:
        state.clockwiseArcs = word() == 2;
        return;
    case EnhancedRecord::setPixel: {
        const PathPoint place = point();
        // A pixel is filled as a square of one unit in the metafile's coordinates: (5, 7) covers 5
        // to 6 across and 7 to 8 down.
        return m_player.fill(MetafileRect {place.x, place.y, place.x + 1, place.y + 1}, {.colour = word()});
    }

    case EnhancedRecord::setMapMode:
        state.mapMode = m_reader.read<MapMode>();
        return;
    case EnhancedRecord::setWindowOrigin:
        state.windowOrigin = point();
        return;
    case EnhancedRecord::setViewportOrigin:
        state.viewportOrigin = point();
        return;
    case EnhancedRecord::setWindowExtent:
    case EnhancedRecord::setViewportExtent: {
        const PathPoint extent = point();
        // An extent with a zero in either direction gives no usable scale, so such a record leaves
        // the earlier one in force.
        if (extent.x != 0 && extent.y != 0)
            (type == EnhancedRecord::setWindowExtent ? state.windowExtent : state.viewportExtent) = extent;
        return;
    }
    case EnhancedRecord::scaleWindowExtent:
        return scale(state.windowExtent);
    case EnhancedRecord::scaleViewportExtent:
        return scale(state.viewportExtent);
    case EnhancedRecord::setWorldTransform:
        state.world = transform();
        return;
    case EnhancedRecord::modifyWorldTransform:
        return modifyTransform();
    case EnhancedRecord::save:
        return m_player.save();
    case EnhancedRecord::restore:
        return m_player.restore(m_reader.read<std::int32_t>());

    case EnhancedRecord::setBackgroundMode:
        state.opaque = word() == 2;
        return;
    case EnhancedRecord::setBackgroundColour:
        // Keeps the three bytes of the colour and drops the fourth.
        state.background = word() & 0xFFFFFF;
        return;
    case EnhancedRecord::setTextColour:
        state.textColour = word() & 0xFFFFFF;
        return;
    case EnhancedRecord::setTextAlign:
        state.textAlign = word();
        return;
    case EnhancedRecord::setPolygonFillMode:
        state.winding = word() == 2;
        return;
    case EnhancedRecord::setMix:
        state.mix = word();
        return;
    case EnhancedRecord::setStretchMode:
        // Halftone is the one mode that asks for smoothing; the others all draw without it.
        state.smooth = word() == halftoneStretching ? Smooth::yes : Smooth::no;
        return;

    case EnhancedRecord::selectObject:
        return select(word());
    case EnhancedRecord::deleteObject:
        // Deleting stores an empty object under the handle.
        return m_player.setObject(word(), {});
    case EnhancedRecord::createPen:
        return createPen();
    case EnhancedRecord::createExtendedPen:
        return createExtendedPen();
    case EnhancedRecord::createBrush:
        return createBrush();
    case EnhancedRecord::createPatternBrush:
    case EnhancedRecord::createMonochromeBrush:
        return createPatternBrush();
    case EnhancedRecord::createFont: {
        const std::uint32_t handle = word();
        // The array starts zeroed, so what a short record doesn't supply stays zero.
        std::array<std::byte, FontDescription::storedSize> bytes {};
        std::ranges::copy(m_reader.readBytes(bytes.size()), bytes.begin());
        return m_player.setObject(handle, FontDescription::fromBytes(bytes));
    }

    case EnhancedRecord::beginPath:
        return m_player.beginPath();
    case EnhancedRecord::endPath:
        return m_player.endPath();
    case EnhancedRecord::closeFigure:
        return m_player.closeFigure();
    case EnhancedRecord::fillPath:
        return m_player.drawCollectedPath(Paint::fill);
    case EnhancedRecord::strokePath:
        return m_player.drawCollectedPath(Paint::outline);
    case EnhancedRecord::strokeAndFillPath:
        return m_player.drawCollectedPath(Paint::both);
    case EnhancedRecord::selectClipPath:
        return m_player.clipToCollectedPath(m_reader.read<RegionMode>());
    case EnhancedRecord::abortPath:
        // Dropping a path is expressed as an empty one, which is begun and ended with nothing in
        // between.
        m_player.beginPath();
        return m_player.endPath();

    case EnhancedRecord::intersectClip:
        // Clip rectangles are taken as stored, without the extra unit that box adds for figures.
        return m_player.clip({rectangle()}, RegionMode::both);
    case EnhancedRecord::excludeClip:
        return m_player.clip({rectangle()}, RegionMode::without);
    case EnhancedRecord::selectClipRegion: {
        // Size and mode both stand before the region's data, so they are read first. A size of 0
        // gives an empty region, which is still passed on with its mode.
        const std::uint32_t size = word();
        auto mode = m_reader.read<RegionMode>();
        return m_player.clip(region(size), mode);
    }
    case EnhancedRecord::offsetClip:
        return m_player.moveClip(point());
    case EnhancedRecord::keepClip:
        return m_player.keepClip();
    case EnhancedRecord::fillRegion: {
        m_reader.skip(boundsSize);
        const std::uint32_t size = word();
        const MetafileObject* object = m_player.getObject(word());
        // The handle may name nothing, or an object of another kind such as a pen. The region is
        // then not filled.
        if (const Brush* brush = object ? std::get_if<Brush>(object) : nullptr)
            m_player.fill(region(size), *brush);
        return;
    }
    case EnhancedRecord::paintRegion:
    case EnhancedRecord::invertRegion:
        m_reader.skip(boundsSize);
        for (const MetafileRect& rect : region(word()))
            m_player.blend(
                rect, type == EnhancedRecord::invertRegion ? RasterOperation::invert : RasterOperation::brush);
        return;

    case EnhancedRecord::bitBlt:
    case EnhancedRecord::stretchBlt:
    case EnhancedRecord::maskBlt:
    case EnhancedRecord::alphaBlend:
    case EnhancedRecord::transparentBlt:
        // These records share their layout up to the source bitmap's offsets and sizes. What
        // follows differs, so the method needs the type.
        return playBlt(type);
    case EnhancedRecord::setBitmapToDevice:
    case EnhancedRecord::stretchBitmap:
        return playBitmap(type);
    case EnhancedRecord::gradientFill:
        return playGradient();

    case EnhancedRecord::text:
    case EnhancedRecord::textNarrow:
    case EnhancedRecord::polyText:
    case EnhancedRecord::polyTextNarrow:
        return playTexts(type);
    case EnhancedRecord::smallText:
        return playSmallText();
    // Records without a case, such as comments, are passed over, and the walk goes on behind them.
    default:
        return;
    }
}

// --- Values

PathPoint EnhancedPlayer::point()
{
    const double x = number();
    return {x, number()};
}

PathPoint EnhancedPlayer::shortPoint()
{
    auto x = m_reader.read<std::int16_t>();
    return {static_cast<double>(x), static_cast<double>(m_reader.read<std::int16_t>())};
}

MetafileRect EnhancedPlayer::rectangle()
{
    const PathPoint corner = point();
    const PathPoint other = point();
    return {corner.x, corner.y, other.x, other.y};
}

// Boxes of figures are stored with their last pixels inside.
MetafileRect EnhancedPlayer::box()
{
    MetafileRect result = rectangle();
    // The far edges move one unit away from the near ones, in whichever direction the box runs: 10
    // to 19 becomes 10 to 20, and 19 to 10 becomes 19 to 9. Equal edges count as running forwards,
    // so 10 to 10 becomes 10 to 11 and isn't empty.
    result.right += result.right < result.left ? -1 : 1;
    result.bottom += result.bottom < result.top ? -1 : 1;
    return result;
}

Transform EnhancedPlayer::transform()
{
    Transform result;
    for (double* value : {&result.xx, &result.xy, &result.yx, &result.yy, &result.dx, &result.dy}) {
        *value = m_reader.read<float>();
        // One infinite or undefined number would spoil every point that goes through the matrix,
        // so the whole of it is replaced by the identity.
        if (!std::isfinite(*value))
            return {};
    }
    return result;
}

std::vector<PathPoint> EnhancedPlayer::points(std::uint32_t count, bool areShort)
{
    std::vector<PathPoint> result;
    // A point takes 4 bytes when short and 8 otherwise, so 100 remaining bytes hold at most 25 or
    // 12 of them. A greater count is refused here, before the reserve below could ask for
    // gigabytes, and the callers get an empty list.
    if (count > m_reader.getRemaining() / (areShort ? 4 : 8))
        return result;
    result.reserve(count);
    while (count--)
        result.push_back(areShort ? shortPoint() : point());
    return result;
}

std::span<const std::byte> EnhancedPlayer::part(std::uint32_t offset, std::uint32_t size) const
{
    // The offset is checked first so that the subtraction can't wrap, as the sum of both could in
    // 32 bits. In a record of 100 bytes, offset 90 with size 20 fails because only 10 bytes are
    // left. Callers get an empty span for a block that doesn't fit.
    if (offset > m_record.size() || size > m_record.size() - offset)
        return {};
    return m_record.subspan(offset, size);
}

// Reads the offsets and sizes of header and bits, which need not be adjacent.
std::optional<PackedBitmap> EnhancedPlayer::packedBitmap()
{
    const std::uint32_t headerOffset = word();
    const std::uint32_t headerSize = word();
    const std::uint32_t bitsOffset = word();
    const std::span<const std::byte> header = part(headerOffset, headerSize);
    // The size of the bits is the last of the four numbers and is read here as an argument, which
    // leaves the reader behind the whole group.
    const std::span<const std::byte> bits = part(bitsOffset, word());
    // There is no header when the record has no bitmap or when its place is outside the record.
    // The callers can't tell these apart and treat both as drawing without a source.
    if (header.empty())
        return std::nullopt;
    // The two blocks are joined without the gap that may lie between them, as fromBytes takes one
    // piece of memory and the position where the bits start.
    std::vector<std::byte> bytes(header.begin(), header.end());
    bytes.insert(bytes.end(), bits.begin(), bits.end());
    return PackedBitmap::fromBytes(bytes, header.size()); // The header may have more room than it needs.
}

MetafileRegion EnhancedPlayer::region(std::uint32_t size)
{
    constexpr std::size_t headerSize = 32;
    constexpr std::size_t rectangleSize = 16;
    MetafileRegion result;
    // With this check the rectangles counted below all lie within the record. A size of 64 gives
    // (64 - 32) / 16 = 2 of them, and a remainder of fewer than 16 bytes is ignored.
    if (size < headerSize || size > m_reader.getRemaining())
        return result;
    m_reader.skip(headerSize);
    for (std::size_t count = (size - headerSize) / rectangleSize; count > 0; --count)
        result.push_back(rectangle());
    return result;
}

// --- Figures

static void addFigure(Path& path, std::span<const PathPoint> points, Shape shape)
{
    // The first point is accessed below, and a count that points has refused arrives here as an
    // empty list.
    if (points.empty())
        return;
    path.moveTo(points[0]);
    for (const PathPoint point : points.subspan(1))
        path.lineTo(point);
    if (shape == Shape::closed)
        path.close();
}

void EnhancedPlayer::playPolygon(Points size, Shape shape)
{
    m_reader.skip(16);
    Path path;
    addFigure(path, points(word(), size == Points::narrow), shape);
    // Open figures are only outlined, while closed ones are filled as well.
    m_player.draw(path, shape == Shape::closed ? Paint::both : Paint::outline);
}

void EnhancedPlayer::playPolygons(Points size, Shape shape)
{
    m_reader.skip(16);
    const std::uint32_t figureCount = word();
    // The number of points in all figures together, which the separate counts make unnecessary.
    m_reader.skip(4);
    // Each count takes 4 bytes, which limits the vector to what the record can hold.
    if (figureCount > m_reader.getRemaining() / 4)
        return;
    std::vector<std::uint32_t> counts(figureCount);
    // The counts of all figures stand before the first point, so they have to be read completely
    // before any figure is built.
    std::ranges::generate(counts, [this] { return word(); });
    // All figures share one path, so that the fill mode applies to them together and an inner
    // figure can leave a hole in an outer one.
    Path path;
    for (const std::uint32_t count : counts)
        addFigure(path, points(count, size == Points::narrow), shape);
    m_player.draw(path, shape == Shape::closed ? Paint::both : Paint::outline);
}

void EnhancedPlayer::playCurves(bool areShort)
{
    m_reader.skip(16);
    std::vector<PathPoint> all = points(word(), areShort);
    if (all.empty())
        return;
    Path path;
    path.moveTo(all[0]);
    // The first point is the start and every further three make a curve that begins where the last
    // one ended. Seven points give curves at i = 1 and i = 4; with eight, the last point is left
    // over and ignored.
    for (std::size_t i = 1; i + 3 <= all.size(); i += 3)
        path.curveTo(all[i], all[i + 1], all[i + 2]);
    m_player.draw(path, Paint::outline);
}

void EnhancedPlayer::playFigures(bool areShort)
{
    constexpr std::uint8_t closes = 1, line = 2, curve = 4, move = 6;
    m_reader.skip(16);
    // The kinds, one byte for each point, stand behind all the points. Reading the points first
    // therefore leaves the reader at the first kind.
    std::vector<PathPoint> all = points(word(), areShort);
    for (std::size_t i = 0; i < all.size();) {
        auto kind = m_reader.read<std::uint8_t>();
        // The lowest bit only tells that the figure closes, so it is masked out before the
        // comparison: 4 and 5 are both curves. A curve takes three points at once, and the others
        // take one.
        const std::size_t count = (kind & ~closes) == curve ? 3 : 1;
        // A curve that lacks points ends the record; what was played before it remains.
        if (count > all.size() - i)
            return;
        const std::span<const PathPoint> step(all.data() + i, count);
        if ((kind & ~closes) == move) {
            m_player.moveTo(step[0]);
        } else if ((kind & ~closes) == line) {
            m_player.lineTo(step);
        } else if (count == 3) {
            // Each of a curve's three points has its own kind. The first has been read, the second
            // is skipped, and the third replaces it because the closing bit is set on the last
            // point.
            m_reader.skip(1);
            kind = m_reader.read<std::uint8_t>();
            m_player.curveTo(step);
        }
        // Closing comes after the step's own points, so that the closing line starts at the last
        // of them.
        if (kind & closes)
            m_player.closeFigure();
        i += count;
    }
}

// --- Mapping

void EnhancedPlayer::scale(PathPoint& extent)
{
    // Factor and divisor alternate, first for x and then for y. With 3 and 2 for x, a width of
    // 1000 becomes 1500. A zero among the four leaves the extent as it was, since it would divide
    // by zero or make the extent zero, which the records that set extents refuse too.
    PathPoint factor;
    factor.x = number();
    const double divisorX = number();
    factor.y = number();
    const double divisorY = number();
    if (factor.x != 0 && factor.y != 0 && divisorX != 0 && divisorY != 0)
        extent = {extent.x * factor.x / divisorX, extent.y * factor.y / divisorY};
}

void EnhancedPlayer::modifyTransform()
{
    constexpr std::uint32_t identity = 1, before = 2, after = 3, replace = 4;
    Transform& world = m_player.state.world;
    // The matrix is stored before the mode, so it is read even when the mode turns out not to use
    // it.
    const Transform change = transform();
    switch (word()) {
    case identity:
        world = {};
        return;
    // The two orders differ as soon as scaling meets moving. If the world moves by 10 and the
    // change doubles, a coordinate of 5 becomes 20 when the change comes before (5, 10, 20) and 30
    // when it comes after (5, 15, 30).
    case before:
        world = change.then(world);
        return;
    case after:
        world = world.then(change);
        return;
    case replace:
        world = change;
        return;
    default:
        return;
    }
}

// --- Objects

static MetafileObject findStockObject(std::uint32_t handle)
{
    enum : std::uint32_t {
        whiteBrush = 0,
        lightGreyBrush = 1,
        greyBrush = 2,
        darkGreyBrush = 3,
        blackBrush = 4,
        noBrush = 5,
        whitePen = 6,
        blackPen = 7,
        noPen = 8,
        oemFixedFont = 10,
        ansiFixedFont = 11,
        ansiVariableFont = 12,
        systemFont = 13,
        deviceFont = 14,
        systemFixedFont = 16,
        interfaceFont = 17,
    };
    // The real stock fonts depend on the machine, so the fixed-width ones share one common face
    // and the rest another. The negative height measures the letters without the line's internal
    // leading, as in the font descriptions of Windows.
    auto font = [](const char16_t* face) { return FontDescription {.height = -13, .face = face}; };
    // The flag that marks stock objects is removed, which leaves the number of the object.
    switch (handle & ~stockObject) {
    case whiteBrush:
        return Brush {.colour = 0xFFFFFF};
    case lightGreyBrush:
        return Brush {.colour = 0xC0C0C0};
    case greyBrush:
        return Brush {.colour = 0x808080};
    case darkGreyBrush:
        return Brush {.colour = 0x404040};
    case blackBrush:
        return Brush {.colour = 0};
    case noBrush:
        return Brush {.style = BrushStyle::hollow};
    case whitePen:
        return Pen {.colour = 0xFFFFFF};
    case blackPen:
        return Pen {};
    case noPen:
        return Pen {.style = PenStyle::none};
    case oemFixedFont:
    case ansiFixedFont:
    case systemFixedFont:
        return font(u"Courier New");
    case ansiVariableFont:
    case systemFont:
    case deviceFont:
    case interfaceFont:
        return font(u"Arial");
    default:
        return {};
    }
}

void EnhancedPlayer::select(std::uint32_t handle)
{
    // Stock objects aren't created by any record, so they are made on the spot, while other
    // handles are looked up among the metafile's own objects. An own handle that names nothing
    // leaves the selection unchanged.
    if (handle & stockObject)
        m_player.select(findStockObject(handle));
    else if (const MetafileObject* object = m_player.getObject(handle))
        m_player.select(*object);
}

void EnhancedPlayer::createPen()
{
    const std::uint32_t handle = word();
    const std::uint32_t style = word();
    // The width is stored as a point of which only x counts. Reading the whole point also moves
    // past y to the colour.
    auto width = static_cast<std::int32_t>(point().x);
    m_player.setObject(handle, makePen(style, width, word()));
}

void EnhancedPlayer::createExtendedPen()
{
    constexpr std::uint32_t geometric = 0x10000;
    const std::uint32_t handle = word();
    m_reader.skip(16); // the bitmap of a pattern; its colour does
    const std::uint32_t style = word();
    auto width = m_reader.read<std::int32_t>();
    m_reader.skip(4);
    // Without the geometric bit the stored width is ignored and 0 is passed on.
    m_player.setObject(handle, makePen(style, style & geometric ? width : 0, word()));
}

void EnhancedPlayer::createBrush()
{
    const std::uint32_t handle = word();
    const std::uint32_t style = word();
    const std::uint32_t colour = word();
    m_player.setObject(handle, makeBrush(style, colour, word()));
}

void EnhancedPlayer::createPatternBrush()
{
    const std::uint32_t handle = word();
    m_reader.skip(4);
    // A pattern that can't be read stores nothing, so the handle keeps what it named before.
    if (std::optional<PackedBitmap> packed = packedBitmap())
        m_player.setObject(handle, makePatternBrush(*packed));
}

// --- Bitmaps

void EnhancedPlayer::playBlt(EnhancedRecord type)
{
    m_reader.skip(16);
    const PathPoint place = point();
    const PathPoint size = point();
    // The record holds a place and a size, but the player takes edges. A negative size puts the
    // right edge left of the left one, or the bottom above the top.
    const MetafileRect target {place.x, place.y, place.x + size.x, place.y + size.y};
    const std::uint32_t operation = word();
    const PathPoint from = point();
    m_reader.skip(24 + 4 + 4); // the source's mapping, its background and the kind of its colours
    std::optional<PackedBitmap> packed = packedBitmap();
    // Without a source the target alone is combined by the operation. The fields that are left
    // unread don't matter, as the record ends here.
    if (!packed) {
        // The operation of a masked bitmap is in the lower bytes.
        return m_player.blend(target, RasterOperation {operation & 0xFFFFFF});
    }

    // Only the stretching kinds store a size for the source, directly behind the bitmap's offsets.
    // The other two take as much of the source as the target is large.
    PathPoint part = size;
    if (type != EnhancedRecord::bitBlt && type != EnhancedRecord::maskBlt)
        part = point();
    Bitmap bitmap = packed->toBitmap();
    auto raster = RasterOperation {operation};
    if (type == EnhancedRecord::alphaBlend) {
        constexpr std::uint32_t ofEachPixel = 1;
        // Here the number isn't a raster operation: its third byte is the opacity of the whole
        // bitmap, and its top byte tells whether the pixels have their own. 0x01800000 gives 128
        // and passes the packed bitmap along as the source of the pixels' opacity. The drawing
        // itself is then a plain copy.
        applyOpacity(bitmap, operation >> 16 & 255, operation >> 24 == ofEachPixel ? &*packed : nullptr);
        raster = RasterOperation::copy;
    } else if (type == EnhancedRecord::transparentBlt) {
        // For this record the same number is the colour that is to become transparent.
        makeTransparent(bitmap, operation);
        raster = RasterOperation::copy;
    } else if (type == EnhancedRecord::maskBlt) {
        const PathPoint maskPlace = point();
        m_reader.skip(4);
        // The difference leads from a place in the source to the one in the mask. If the source
        // starts at 30 and the mask at 10, it is -20, so that column 30 meets column 10. When the
        // mask can't be read, the bitmap is drawn without one.
        if (std::optional<PackedBitmap> mask = packedBitmap())
            applyMask(bitmap, mask->toBitmap(), maskPlace.x - from.x, maskPlace.y - from.y);
        raster = RasterOperation {operation & 0xFFFFFF};
    }
    m_player.drawBitmap(bitmap, toSource(from, part), target, raster);
}

void EnhancedPlayer::playBitmap(EnhancedRecord type)
{
    m_reader.skip(16);
    const PathPoint place = point();
    PathPoint from = point();
    const PathPoint part = point();
    std::optional<PackedBitmap> packed = packedBitmap();
    m_reader.skip(4);
    // One of the two records stores no size for the target and draws the part at its own size. The
    // other has its operation and then the target's size at the end.
    PathPoint size = part;
    auto operation = RasterOperation::copy;
    if (type == EnhancedRecord::stretchBitmap) {
        operation = m_reader.read<RasterOperation>();
        size = point();
    }
    const MetafileRect target {place.x, place.y, place.x + size.x, place.y + size.y};
    if (!packed)
        return m_player.blend(target, operation);
    // In a bitmap of 100 rows stored from the bottom up, a part of 30 rows from row 10 becomes 100
    // - 10 - 30 = 60: rows 10 to 40 from below are rows 60 to 90 from the top.
    if (!packed->topRowFirst)
        from.y = packed->height - from.y - part.y; // counted from below
    m_player.drawBitmap(packed->toBitmap(), toSource(from, part), target, operation);
}

// Rectangles between two corners, whose colours run into each other; triangles take the colour of their middle.
void EnhancedPlayer::playGradient()
{
    struct Vertex {
        PathPoint place;
        std::array<std::uint32_t, 3> colour;
    };
    constexpr std::uint32_t acrossWidth = 0, triangles = 2;
    m_reader.skip(16);
    const std::uint32_t vertexCount = word();
    std::uint32_t shapeCount = word();
    const std::uint32_t mode = word();
    // A vertex takes 16 bytes: two coordinates of 4 and four channels of 2.
    if (vertexCount > m_reader.getRemaining() / 16)
        return;
    std::vector<Vertex> vertices(vertexCount);
    for (Vertex& vertex : vertices) {
        vertex.place = point();
        // The channels have 16 bits, of which the upper 8 are kept: 0xFF00 becomes 255.
        for (std::uint32_t& part : vertex.colour)
            part = m_reader.read<std::uint16_t>() >> 8;
        // The fourth channel is the opacity, which isn't used.
        m_reader.skip(2);
    }

    const std::size_t corners = mode == triangles ? 3 : 2;
    // The second condition ends the loop with the record's data, however large the stated count
    // is. Each shape is a list of indexes of 4 bytes.
    for (; shapeCount > 0 && m_reader.getRemaining() >= 4 * corners; --shapeCount) {
        std::array<Vertex, 3> shape;
        for (std::size_t i = 0; i < corners; ++i) {
            const std::uint32_t index = word();
            // An index beyond the list ends the record, while the shapes before it stay drawn.
            if (index >= vertices.size())
                return;
            shape[i] = vertices[index];
        }
        // Weighs the first two colours by the distance from each. Between 100 and 200, step 51 of
        // 255 gives (100 * 204 + 200 * 51) / 255 = 120; step 0 gives exactly the first colour and
        // the last step exactly the second.
        auto mixed = [&](std::size_t channel, std::uint32_t step, std::uint32_t steps) {
            return (shape[0].colour[channel] * (steps - step) + shape[1].colour[channel] * step) / steps;
        };
        if (mode == triangles) {
            Path path;
            addFigure(path, std::array {shape[0].place, shape[1].place, shape[2].place}, Shape::closed);
            // Filling uses the brush of the state, so the selected one is set aside and put back
            // after drawing. The exchange leaves a default brush, so nothing of a selected pattern
            // or hollow style affects the triangle.
            Brush brush = std::exchange(m_player.state.brush, {});
            auto middle = [&](std::size_t i) {
                return static_cast<std::uint8_t>((shape[0].colour[i] + shape[1].colour[i] + shape[2].colour[i]) / 3);
            };
            m_player.state.brush.colour = colourOf(middle(0), middle(1), middle(2));
            m_player.draw(path, Paint::fill);
            m_player.state.brush = std::move(brush);
            continue;
        }
        // The gradient is a strip of 256 pixels, one row or one column, which is stretched to the
        // rectangle. The steps run from 0 to 255, so the last pixel has the full second colour.
        constexpr std::int32_t steps = 256;
        Bitmap bitmap {.width = mode == acrossWidth ? steps : 1, .height = mode == acrossWidth ? 1 : steps};
        for (std::uint32_t i = 0; i < steps; ++i) {
            bitmap.pixels.push_back(
                0xFF000000 | mixed(0, i, steps - 1) << 16 | mixed(1, i, steps - 1) << 8 | mixed(2, i, steps - 1));
        }
        // The corners are passed unsorted, so the strip's first pixel belongs to the first vertex
        // wherever that lies.
        m_player.drawBitmap(bitmap, {0, 0, bitmap.width, bitmap.height},
            {shape[0].place.x, shape[0].place.y, shape[1].place.x, shape[1].place.y}, RasterOperation::copy);
    }
}

// --- Text

void EnhancedPlayer::playTexts(EnhancedRecord type)
{
    // The fixed part of a text: place 8, count 4, offset 4, options 4, rectangle 16 and offset of
    // the advances 4.
    constexpr std::size_t descriptionSize = 40;
    m_reader.skip(16 + 12);
    const bool areMany = type == EnhancedRecord::polyText || type == EnhancedRecord::polyTextNarrow;
    std::uint32_t count = areMany ? word() : 1;
    // The descriptions stand directly behind one another, as characters and advances are found by
    // offset. Each call therefore moves the reader by exactly one description, and a count that is
    // too large ends with the data.
    for (; count > 0 && m_reader.getRemaining() >= descriptionSize; --count)
        playText(type == EnhancedRecord::textNarrow || type == EnhancedRecord::polyTextNarrow);
}

void EnhancedPlayer::playText(bool isNarrow)
{
    MetafileText text;
    text.position = point();
    const std::uint32_t count = word();
    const std::uint32_t offset = word();
    text.options = word();
    text.rectangle = rectangle();
    const std::uint32_t advancesOffset = word();
    // Each character takes at least one byte of the record, so a greater count can't be genuine.
    if (count > m_record.size())
        return;
    const std::span<const std::byte> characters = part(offset, isNarrow ? count : 2 * count);

    const bool hasRises = text.options & textOption::verticalSteps;
    // An offset of 0 means that no advances are stored, and a block that doesn't fit gives none
    // either. With vertical steps each character has a pair of numbers, so three characters take
    // 24 bytes instead of 12.
    ByteReader steps(advancesOffset ? part(advancesOffset, count * (hasRises ? 8 : 4)) : std::span<const std::byte>());
    std::vector<double> advances;
    std::vector<double> rises;
    // The block's size is a multiple of what one pass reads, so a pair is never split.
    while (steps.getRemaining() > 0) {
        advances.push_back(steps.read<std::int32_t>());
        if (hasRises)
            rises.push_back(steps.read<std::int32_t>());
    }
    text.advances = advances;
    text.rises = rises;
    drawText(text, characters, isNarrow);
}

void EnhancedPlayer::playSmallText()
{
    MetafileText text;
    text.position = point();
    const std::uint32_t count = word();
    text.options = word();
    m_reader.skip(12);
    // The rectangle is stored only when this option is absent. The characters follow directly, so
    // a wrong decision here would shift the start of the text by 16 bytes.
    if (!(text.options & textOption::noRectangle))
        text.rectangle = rectangle();
    const bool isNarrow = text.options & textOption::narrow;
    if (count <= m_reader.getRemaining())
        drawText(text, m_reader.readBytes(isNarrow ? count : 2 * count), isNarrow);
}

void EnhancedPlayer::drawText(MetafileText text, std::span<const std::byte> characters, bool areNarrow)
{
    std::u16string units;
    if (areNarrow) {
        const std::string_view bytes(reinterpret_cast<const char*>(characters.data()), characters.size());
        // Narrow characters have no encoding of their own; the font that is selected at this
        // moment decides how they are read.
        units = decodeNarrow(bytes, m_player.state.font.characterSet);
    } else {
        // The division drops an odd last byte: 7 bytes give 3 units.
        units = ByteReader(characters).readUnits(characters.size() / sizeof(char16_t));
    }
    if (text.options & textOption::glyphNumbers) {
        // The font of the glyph numbers is unknown here. In the usual fonts Latin letters have this order.
        constexpr char16_t firstGlyph = 3;
        // Glyph 36 becomes 36 - 3 + 32 = 65, the letter A. The numbers below 3 stand for no letter
        // and become spaces, which also keeps the subtraction from going below zero.
        for (char16_t& unit : units)
            unit = static_cast<char16_t>(unit < firstGlyph ? u' ' : unit - firstGlyph + u' ');
    }
    text.text = units;
    m_player.drawText(text);
}

// --- The whole

static std::optional<MetafileRect> findRecordedFrame(std::span<const std::byte> metafile)
{
    // It is the first record after the header.
    ByteReader reader(metafile);
    // Behind the header's type stands its size, which is also the position of the next record.
    reader.skip(4);
    reader.seek(reader.read<std::uint32_t>());
    auto type = reader.read<EnhancedRecord>();
    // Skips the size of the record and that of its data, so that the next number is the mark at
    // the start of the comment's data.
    reader.skip(8);
    if (type != EnhancedRecord::comment || reader.read<std::uint32_t>() != frameComment)
        return std::nullopt;
    MetafileRect frame;
    // The edges are stored as whole numbers of fractions of a pixel. Dividing as double keeps
    // these fractions.
    for (double* edge : {&frame.left, &frame.top, &frame.right, &frame.bottom})
        *edge = reader.read<std::int32_t>() / static_cast<double>(unitsPerPixel);
    // Asked once after all the reads, so a record that ends before its fourth edge counts as
    // having no frame.
    if (reader.hasFailed())
        return std::nullopt;
    return frame;
}

void playEnhanced(Surface& surface, std::span<const std::byte> metafile, const Rect& target)
{
    std::optional<MetafileHeader> header = MetafileHeader::fromBytes(metafile);
    if (!header)
        return;
    constexpr double millimetresPerInch = 25.4;
    // The header's frame is in hundredths of a millimetre. These factors turn it into pixels and
    // assume 96 to the inch, for headers that don't describe their device.
    PathPoint unitsPerMetric {96 / millimetresPerInch / 100, 96 / millimetresPerInch / 100};
    if (header->deviceMillimetres.width > 0 && header->deviceMillimetres.height > 0 && header->deviceSize.width > 0
        && header->deviceSize.height > 0) {
        // A device with 1920 pixels on 508 millimetres gives 1920 / 50800, about 0.0378 pixels for
        // each hundredth, which is 96 to the inch. The condition above keeps zeros out of the
        // divisors.
        unitsPerMetric = {header->deviceSize.width / (header->deviceMillimetres.width * 100.0),
            header->deviceSize.height / (header->deviceMillimetres.height * 100.0)};
    }

    MetafileRect frame {header->frame.left * unitsPerMetric.x, header->frame.top * unitsPerMetric.y,
        header->frame.right * unitsPerMetric.x, header->frame.bottom * unitsPerMetric.y};
    // A recorded frame takes precedence, as it is already in pixels and needs no conversion by way
    // of the device's size.
    if (std::optional<MetafileRect> recorded = findRecordedFrame(metafile))
        frame = *recorded;
    // A frame without width or height can't be scaled to the target, so the bounds of the drawing
    // take its place. Their last pixels lie inside, hence the added 1: 0 to 99 becomes 0 to 100,
    // and even a single pixel gives a frame that isn't empty.
    if (frame.right == frame.left || frame.bottom == frame.top) {
        const Rect& bounds = header->bounds;
        frame = {bounds.left + 0.0, bounds.top + 0.0, bounds.right + 1.0, bounds.bottom + 1.0};
    }
    // Converts the factors from hundredths of a millimetre back to inches: 0.0378 * 100 * 25.4 is
    // about 96.
    EnhancedPlayer player(surface, frame, target,
        {unitsPerMetric.x * 100 * millimetresPerInch, unitsPerMetric.y * 100 * millimetresPerInch});
    player.play(metafile);
}

} // namespace plat
