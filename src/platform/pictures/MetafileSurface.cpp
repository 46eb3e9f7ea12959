/*
 * Turns drawing calls into the bytes of an enhanced metafile. A drawing method first lets
 * `prepare` bring the clip, transformation, background and mix up to date, adds the pen, brush,
 * font or text settings it needs, then appends its own record and widens the drawn area through
 * `cover`. Values already written are remembered by slot, so an unchanged state costs no record.
 * Numbers that are known only later start as zeros: `end` fills in a record's size, and `close`,
 * which has to come last, completes the header and the frame comment.
 */
#include "platform/files/Bytes.h"
#include "platform/pictures/Metafile.h"
#include "platform/pictures/MetafileRecords.h"
#include "platform/pictures/PackedBitmap.h"

#include <numbers>

namespace plat {

// Converts to sixteenths of a pixel, so 2.5 pixels become 40. The clamp comes before the rounding
// so that the result fits into 32 bits; positions beyond 62.5 million pixels stay at that limit.
static std::int32_t toUnits(double pixels)
{
    return static_cast<std::int32_t>(std::lround(std::clamp(pixels * unitsPerPixel, -1e9, 1e9)));
}

// Writes what is drawn together with the part of the state that it needs and that the records before left otherwise.
// Coordinates stay logical; the mapping goes into the world transformation.
class MetafileRecorder final : public MetafileSurface {
public:
    MetafileRecorder(const SurfaceInfo& info, const Rect& frame, std::u16string_view description);

    void drawPath(const Path&, const Pen*, const Brush*) override;
    void drawBitmap(const Bitmap&, const Rect& source, const Rect& target, Smooth) override;
    void drawGlyphs(Point, const GlyphRun&, const Rect* clip) override;
    Metafile close() override;

private:
    // Records that only matter when their content changes, each kind in a slot of its own.
    enum Slot : std::size_t {
        transformSlot,
        fillModeSlot,
        mixSlot,
        backgroundModeSlot,
        backgroundSlot,
        stretchSlot,
        textAlignSlot,
        textColourSlot,
        // `writeObject` computes object numbers from the distance to this slot, so pen, brush and
        // font must stay together in this order, and the number of objects that `close` writes
        // depends on them too.
        penSlot,
        brushSlot,
        fontSlot,
        slotCount
    };

    void begin(EnhancedRecord);
    void end();
    void write(EnhancedRecord);
    void write(std::span<const PathPoint>);
    void write(Point);
    void write(const Rect&);
    void writeState(Slot, EnhancedRecord, const ByteWriter& content);
    void writeState(Slot, EnhancedRecord, std::uint32_t value);
    void writeTransform(const Transform&);
    void writeObject(Slot, EnhancedRecord, const ByteWriter& content);
    void writePen(const Pen&);
    void writeBrush(const Brush&);
    void writeFont(const Font&);
    void writeClip();
    void writePath(const Path&);
    void prepare();
    enum class Points : bool { middles, edges };
    void cover(std::span<const PathPoint>, Points, double around = 0);

    ByteWriter m_out;
    // There is only one start, so records can't be nested: state has to be written before `begin`
    // or after `end`, not between them.
    std::size_t m_recordStart = 0;
    std::uint32_t m_recordCount = 0;
    // The content last written for each slot. It is empty until the first write, which therefore
    // always differs and produces a record.
    std::array<std::vector<std::byte>, slotCount> m_written;
    // The number of the object now selected in each slot; 0 means that none was created yet. Only
    // the pen, brush and font slots use it.
    std::array<std::uint32_t, slotCount> m_handles {};
    Region m_writtenClip;

    Rect m_frame; // hundredths of a millimetre
    // While this is true, the four edges below hold no meaningful values, and the first covered
    // point replaces them instead of being compared with them.
    bool m_isEmpty = true;
    double m_left = 0; // of what was drawn, as the middles of pixels are counted
    double m_top = 0;
    double m_right = 0;
    double m_bottom = 0;
};

static constexpr std::size_t headerSize = 108;
// The record's type, its size, the length of the comment and the mark come first, with four bytes
// each.
static constexpr std::size_t frameCommentPosition = 16; // of its numbers within the record

MetafileRecorder::MetafileRecorder(const SurfaceInfo& info, const Rect& frame, std::u16string_view description)
    : MetafileSurface(info)
    , m_frame(frame)
{
    // The header must be the first record and the frame comment the second, because `close` finds
    // the comment by skipping the header's size.
    begin(EnhancedRecord::header);
    m_out.writeZeros(headerSize - 8);
    if (!description.empty()) {
        m_out.writeUnits(description);
        m_out.writeZeros(4); // an empty text ends the list
        // The length counts UTF-16 units including both terminating zeros, so a description of 5
        // units is stored as 7. Its text starts directly behind the fixed part of the header.
        m_out.writeAt(60, static_cast<std::uint32_t>(description.size() + 2));
        m_out.writeAt(64, static_cast<std::uint32_t>(headerSize));
    }
    end();

    begin(EnhancedRecord::comment);
    // The comment's own length covers the mark and the four coordinates, but not the type, the
    // size or this number.
    m_out.write<std::uint32_t>(4 + 16);
    m_out.write(frameComment);
    m_out.writeZeros(16);
    end();
}

// --- Records

void MetafileRecorder::begin(EnhancedRecord type)
{
    m_recordStart = m_out.getPosition();
    m_out.write(type);
    // Holds the place of the size, which `end` fills in once the content is known.
    m_out.write<std::uint32_t>(0);
}

void MetafileRecorder::end()
{
    // Records have to start at multiples of four bytes. A position of 110 gets 2 zeros and one of
    // 112 gets none; the padding counts towards the record's size.
    m_out.writeZeros((4 - m_out.getPosition() % 4) % 4);
    m_out.writeAt(m_recordStart + 4, static_cast<std::uint32_t>(m_out.getPosition() - m_recordStart));
    ++m_recordCount;
}

void MetafileRecorder::write(EnhancedRecord type)
{
    begin(type);
    end();
}

void MetafileRecorder::write(std::span<const PathPoint> points)
{
    for (const PathPoint point : points) {
        m_out.write(toUnits(point.x));
        m_out.write(toUnits(point.y));
    }
}

void MetafileRecorder::write(Point point)
{
    m_out.write(toUnits(point.x));
    m_out.write(toUnits(point.y));
}

void MetafileRecorder::write(const Rect& rect)
{
    write(Point {rect.left, rect.top});
    write(Point {rect.right, rect.bottom});
}

void MetafileRecorder::writeState(Slot slot, EnhancedRecord type, const ByteWriter& content)
{
    // Comparing the encoded bytes instead of the values means that changes too small to show up in
    // the record don't produce one.
    if (m_written[slot] == content.getBytes())
        return;
    m_written[slot] = content.getBytes();
    begin(type);
    m_out.writeBytes(content.getBytes());
    end();
}

void MetafileRecorder::writeState(Slot slot, EnhancedRecord type, std::uint32_t value)
{
    ByteWriter content;
    content.write(value);
    writeState(slot, type, content);
}

void MetafileRecorder::writeTransform(const Transform& transform)
{
    ByteWriter content;
    // Recorded coordinates are sixteenths of a pixel, so the scales shrink by that factor while
    // the offsets stay in device units. With a scale of 1, the recorded 40 is multiplied by 0.0625
    // and lands at 2.5 again.
    for (const double scale : {transform.xx, transform.xy, transform.yx, transform.yy})
        content.write(static_cast<float>(scale / unitsPerPixel));
    content.write(static_cast<float>(transform.dx));
    content.write(static_cast<float>(transform.dy));
    writeState(transformSlot, EnhancedRecord::setWorldTransform, content);
}

// A selected object can't be deleted, so the new one takes the other of two numbers first.
void MetafileRecorder::writeObject(Slot slot, EnhancedRecord type, const ByteWriter& content)
{
    if (m_written[slot] == content.getBytes())
        return;
    m_written[slot] = content.getBytes();
    // Gives 1 for the pen, 3 for the brush and 5 for the font; the number after each is its
    // alternate.
    auto first = static_cast<std::uint32_t>(2 * (slot - penSlot) + 1);
    // A new pen switches from 1 to 2 and the next one back to 1. The first object of a slot finds
    // 0 here, takes the lower number and leaves nothing to delete.
    const std::uint32_t old = std::exchange(m_handles[slot], m_handles[slot] == first ? first + 1 : first);
    begin(type);
    m_out.write(m_handles[slot]);
    m_out.writeBytes(content.getBytes());
    end();
    begin(EnhancedRecord::selectObject);
    m_out.write(m_handles[slot]);
    end();
    // The old object may go only now, after the new one has been selected in its place.
    if (old) {
        begin(EnhancedRecord::deleteObject);
        m_out.write(old);
        end();
    }
}

// --- State

void MetafileRecorder::writePen(const Pen& pen)
{
    constexpr std::uint32_t geometric = 0x10000;
    constexpr std::uint32_t none = 5;
    ByteWriter content;
    content.writeZeros(16); // no bitmap
    auto style = pen.style == PenStyle::none ? none : static_cast<std::uint32_t>(pen.style);
    // Only pens with a width are geometric and carry the shapes of ends and corners. Others are
    // cosmetic, for which a width of 1 means one device pixel whatever the transformation is.
    if (pen.width > 0)
        style |= geometric | static_cast<std::uint32_t>(pen.end) << 8 | static_cast<std::uint32_t>(pen.corner) << 12;
    content.write(style);
    content.write(pen.width > 0 ? toUnits(pen.width) : 1);
    content.write<std::uint32_t>(0); // solid
    content.write(pen.colour);
    content.writeZeros(8);
    writeObject(penSlot, EnhancedRecord::createExtendedPen, content);
}

void MetafileRecorder::writeBrush(const Brush& brush)
{
    ByteWriter content;
    if (brush.style == BrushStyle::pattern && brush.pattern) {
        constexpr std::uint32_t offset = 32; // the handle and these numbers precede it
        const PackedBitmap packed = PackedBitmap::fromBitmap(*brush.pattern);
        content.write<std::uint32_t>(0);
        // Offsets count from the start of the record, so the bitmap's header lies at 32 and its
        // pixels follow directly behind that header.
        content.write(offset);
        content.write(static_cast<std::uint32_t>(PackedBitmap::headerSize));
        content.write(static_cast<std::uint32_t>(offset + PackedBitmap::headerSize));
        content.write(static_cast<std::uint32_t>(packed.bits.size()));
        content.writeBytes(packed.toBytes());
        return writeObject(brushSlot, EnhancedRecord::createPatternBrush, content);
    }
    content.write(static_cast<std::uint32_t>(brush.style));
    content.write(brush.colour);
    content.write(static_cast<std::uint32_t>(brush.hatch));
    writeObject(brushSlot, EnhancedRecord::createBrush, content);
}

void MetafileRecorder::writeFont(const Font& font)
{
    FontDescription description = font.getDescription();
    // A height of 0 leaves the choice to the player, so the size that was really used is written.
    // It is negative because a negative height means the em height, a positive one the height of
    // the whole cell.
    description.height = description.height ? toUnits(description.height) : -toUnits(font.getEmHeight());
    description.width = toUnits(description.width);
    ByteWriter content;
    content.writeBytes(description.toBytes());
    writeObject(fontSlot, EnhancedRecord::createFont, content);
}

void MetafileRecorder::writeClip()
{
    const Region& clip = getClip();
    if (clip == m_writtenClip)
        return;
    m_writtenClip = clip;
    writeTransform({}); // It has device units.

    // A region without data in replace mode removes the clip. The records below can only narrow
    // the clip, so without this step an earlier, smaller one would stay in force.
    begin(EnhancedRecord::selectClipRegion);
    m_out.write<std::uint32_t>(0);
    m_out.write(RegionMode::replace);
    end();
    auto clipTo = [this](const Path& path) {
        writePath(path);
        begin(EnhancedRecord::selectClipPath);
        m_out.write(RegionMode::both);
        end();
    };
    // A limited clip without rectangles hides everything, which the intersection with an empty
    // rectangle expresses.
    if (!clip.unlimited && clip.rectangles.size() <= 1) {
        begin(EnhancedRecord::intersectClip);
        write(clip.rectangles.empty() ? Rect() : clip.rectangles[0]);
        end();
    } else if (!clip.unlimited) {
        // Intersecting with several rectangles in turn would leave only what they have in common,
        // so they are joined into one path first. Its points refer to the middles of pixels, hence
        // the half pixel: edges at 10 and 20 become 9.5 and 19.5.
        Path path;
        path.winding = true;
        for (const Rect& rect : clip.rectangles)
            path.addRectangle(rect.left - 0.5, rect.top - 0.5, rect.right - 0.5, rect.bottom - 0.5);
        clipTo(path);
    }
    // Each outline is a further limit, so it is intersected with what the rectangles and the
    // outlines before it left.
    for (const std::shared_ptr<const Path>& outline : clip.outlines)
        clipTo(*outline);
}

void MetafileRecorder::prepare()
{
    // The clip goes first because writing it switches to the identity transformation; the next
    // line then sets the one for drawing.
    writeClip();
    writeTransform(getDeviceTransform());
    writeState(backgroundModeSlot, EnhancedRecord::setBackgroundMode, m_state.opaque ? 2 : 1);
    writeState(backgroundSlot, EnhancedRecord::setBackgroundColour, m_state.background);
    constexpr std::uint32_t mixes[] = {13, 9, 15, 7}; // replace, darken, lighten, difference
    // The table is indexed by the mix, so its order has to match that enumeration, as does the
    // table of raster operations in `drawBitmap`.
    writeState(mixSlot, EnhancedRecord::setMix, mixes[static_cast<std::size_t>(m_state.mix)]);
}

// Points are logical. Those of a path lie in the middle of pixels, others between them.
void MetafileRecorder::cover(std::span<const PathPoint> points, Points kind, double around)
{
    Transform transform = getDeviceTransform();
    // Edges are converted to the count by middles that the fields use. A box from 10 to 20 becomes
    // 9.5 to 19.5, which `close` turns into the pixels 10 to 19.
    if (kind == Points::edges) {
        transform.dx -= 0.5;
        transform.dy -= 0.5;
    }
    // A metafile has no edge of its own.
    const bool isLimited = !getClip().unlimited;
    const Rect visible = isLimited ? getClipBounds() : Rect();
    if (isLimited && visible.isEmpty())
        return;
    for (PathPoint point : points) {
        point = transform.apply(point);
        double left = point.x - around;
        double top = point.y - around;
        double right = point.x + around;
        double bottom = point.y + around;
        // What the clip hides must not enlarge the bounds, so the sides are pulled back to the
        // clip's edges, which are also counted by middles.
        if (isLimited) {
            left = std::clamp(left, visible.left - 0.5, visible.right - 0.5);
            right = std::clamp(right, visible.left - 0.5, visible.right - 0.5);
            top = std::clamp(top, visible.top - 0.5, visible.bottom - 0.5);
            bottom = std::clamp(bottom, visible.top - 0.5, visible.bottom - 0.5);
        }
        m_left = m_isEmpty ? left : std::min(m_left, left);
        m_top = m_isEmpty ? top : std::min(m_top, top);
        m_right = m_isEmpty ? right : std::max(m_right, right);
        m_bottom = m_isEmpty ? bottom : std::max(m_bottom, bottom);
        m_isEmpty = false;
    }
}

// --- Drawing

void MetafileRecorder::writePath(const Path& path)
{
    writeState(fillModeSlot, EnhancedRecord::setPolygonFillMode, path.winding ? 2 : 1);
    write(EnhancedRecord::beginPath);
    const PathPoint* next = path.points.data();
    // `behind` is the first step after the current run. Equal lines or curves are gathered into
    // one record: move, line, line, curve, close gives a move, a polyline with 2 points, a Bézier
    // record with 3 and a closing record.
    for (std::size_t i = 0, behind = 0; i < path.steps.size(); i = behind) {
        const Path::Step step = path.steps[i];
        behind = i + 1;
        if (step == Path::Step::close) {
            write(EnhancedRecord::closeFigure);
            continue;
        }
        if (step == Path::Step::move) {
            begin(EnhancedRecord::moveTo);
            write({next, 1});
            end();
            ++next;
            continue;
        }
        while (behind < path.steps.size() && path.steps[behind] == step)
            ++behind;
        // A curve step uses three points, two controls and an end, and a line step one. `next`
        // advances by the same count, so the points must match the steps exactly.
        const std::size_t count = (behind - i) * (step == Path::Step::curve ? 3 : 1);
        begin(step == Path::Step::curve ? EnhancedRecord::polyBezierTo : EnhancedRecord::polylineTo);
        m_out.writeZeros(16); // bounds, which no player needs
        m_out.write(static_cast<std::uint32_t>(count));
        write({next, count});
        end();
        next += count;
    }
    write(EnhancedRecord::endPath);
}

void MetafileRecorder::drawPath(const Path& path, const Pen* pen, const Brush* brush)
{
    // A missing pen and one without a line count the same, as do a missing and a hollow brush.
    // When neither paints, nothing is recorded and the bounds stay as they are.
    const bool hasOutline = pen && pen->style != PenStyle::none;
    const bool isFilled = brush && brush->style != BrushStyle::hollow;
    if (path.points.empty() || (!hasOutline && !isFilled))
        return;
    prepare();
    if (hasOutline)
        writePen(*pen);
    if (isFilled)
        writeBrush(*brush);
    writePath(path);
    begin(!isFilled       ? EnhancedRecord::strokePath
            : !hasOutline ? EnhancedRecord::fillPath
                          : EnhancedRecord::strokeAndFillPath);
    m_out.writeZeros(16);
    end();

    const Transform transform = getDeviceTransform();
    // The square root of the determinant is the average scale. A pen of width 3 at a scale of 2
    // reaches 3 pixels to each side; thin ones count as one pixel wide. Controls of curves are
    // covered as well, so the bounds may be somewhat larger than the figure but don't cut off a
    // curve.
    const double scale = std::sqrt(std::abs(transform.xx * transform.yy - transform.xy * transform.yx));
    cover(path.points, Points::middles, hasOutline ? std::max(pen->width * scale, 1.0) / 2 : 0);
}

void MetafileRecorder::drawBitmap(const Bitmap& bitmap, const Rect& source, const Rect& target, Smooth smooth)
{
    // Only the part of the source that lies inside the bitmap can be stored. When it isn't empty,
    // the source has a positive width and height, so the divisions below are valid.
    const Rect part {std::max(source.left, 0), std::max(source.top, 0), std::min(source.right, bitmap.width),
        std::min(source.bottom, bitmap.height)};
    if (part.isEmpty() || target.width() == 0 || target.height() == 0)
        return;
    prepare();
    writeState(stretchSlot, EnhancedRecord::setStretchMode, smooth == Smooth::yes ? 4 : 3);

    Bitmap shown {.width = part.width(), .height = part.height()};
    for (std::int32_t y = part.top; y < part.bottom; ++y) {
        auto row = bitmap.row(y).subspan(static_cast<std::size_t>(part.left), static_cast<std::size_t>(part.width()));
        shown.pixels.insert(shown.pixels.end(), row.begin(), row.end());
    }
    // The target shrinks along with the source. If 10 columns are asked for, the bitmap has 8 and
    // the target is 20 wide, the scale is 2 and the stored part covers 16.
    const double horizontal = static_cast<double>(target.width()) / source.width();
    const double vertical = static_cast<double>(target.height()) / source.height();
    PathPoint corner {
        target.left + (part.left - source.left) * horizontal, target.top + (part.top - source.top) * vertical};
    PathPoint size {part.width() * horizontal, part.height() * vertical};

    PackedBitmap packed = bitmap.hasOpacity ? PackedBitmap::withOpacity(shown) : PackedBitmap::fromBitmap(shown);
    // `sizeOfRecord` is the number of bytes before the bitmap: 108 for a blend and 80 for a
    // stretched bitmap. It has to be adjusted whenever a field is added to those records, since
    // the offsets are derived from it.
    auto writePlaceOfBitmap = [&](std::size_t sizeOfRecord) {
        m_out.write(static_cast<std::uint32_t>(sizeOfRecord));
        m_out.write(static_cast<std::uint32_t>(PackedBitmap::headerSize));
        m_out.write(static_cast<std::uint32_t>(sizeOfRecord + PackedBitmap::headerSize));
        m_out.write(static_cast<std::uint32_t>(packed.bits.size()));
    };
    if (bitmap.hasOpacity) {
        constexpr std::uint32_t opacityOfEachPixel = 0x01FF0000;
        begin(EnhancedRecord::alphaBlend);
        m_out.writeZeros(16);
        write(std::array {corner, size});
        m_out.write(opacityOfEachPixel);
        m_out.writeZeros(8);
        for (const float scale : {1.F, 0.F, 0.F, 1.F, 0.F, 0.F})
            m_out.write(scale);
        m_out.writeZeros(8);
        writePlaceOfBitmap(108);
        m_out.write(part.width());
        m_out.write(part.height());
    } else {
        // A bitmap takes its combination from this operation, in the same order of mixes as in
        // `prepare`.
        constexpr RasterOperation operations[] = {
            RasterOperation::copy, RasterOperation::bitsAnd, RasterOperation::bitsOr, RasterOperation::bitsXor};
        begin(EnhancedRecord::stretchBitmap);
        m_out.writeZeros(16);
        write({&corner, 1});
        m_out.writeZeros(8);
        m_out.write(part.width());
        m_out.write(part.height());
        writePlaceOfBitmap(80);
        m_out.writeZeros(4);
        m_out.write(operations[static_cast<std::size_t>(m_state.mix)]);
        write({&size, 1});
    }
    m_out.writeBytes(packed.toBytes());
    end();
    cover(std::array {corner, PathPoint {corner.x + size.x, corner.y + size.y}}, Points::edges);
}

// Numbers of glyphs mean nothing outside this process, so characters are written. Glyphs that no single character
// gives become outlines; blanks in their place keep underlines and background.
void MetafileRecorder::drawGlyphs(Point position, const GlyphRun& run, const Rect* clip)
{
    if (!m_state.font || run.glyphs.empty())
        return;
    const Font& font = *m_state.font;
    const FontMetrics& metrics = font.getMetrics();
    std::u16string text;
    for (const GlyphNumber glyph : run.glyphs) {
        const char32_t character = run.glyphsAreCharacters ? glyph : font.getCharacter(glyph);
        // A zero marks a glyph that has to be drawn as an outline. Characters from 0x10000 on
        // would need two units, which would break the match of one unit and one advance per glyph.
        text += character < 0x10000 ? static_cast<char16_t>(character) : u'\0';
    }
    // A player would shape such characters anew and could choose other glyphs than the run
    // contains, so the whole run becomes outlines.
    if (!run.glyphsAreCharacters && needsShaping(text))
        std::ranges::fill(text, u'\0');

    double width = 0;
    for (const std::int32_t advance : run.advances)
        width += advance;
    // The escapement is in tenths of a degree, so 900 turns the line by 90 degrees around the
    // position.
    const double angle = font.getDescription().escapement * std::numbers::pi / 1800;
    const Transform turn {
        std::cos(angle), -std::sin(angle), std::sin(angle), std::cos(angle), position.x + 0.0, position.y + 0.0};
    // Right alignment is resolved here by starting a full width before the position; the record
    // itself is always written as aligned to the top left.
    const double left = m_state.textAlign == TextAlign::right ? -width : 0;

    Path outlines;
    outlines.winding = true;
    double x = left;
    // `x` moves on for the skipped characters too, because `continue` still runs the loop's last
    // part. The advance has to be added before `i` changes.
    for (std::size_t i = 0; i < text.size(); x += run.advances[i], ++i) {
        if (text[i] != u'\0')
            continue;
        text[i] = u' ';
        const GlyphOffset offset = run.offsets.empty() ? GlyphOffset() : run.offsets[i];
        addGlyph(outlines, font, run.glyphs[i], {x + offset.x, 0.0 + metrics.ascent - offset.y}, turn);
    }

    prepare();
    writeFont(font);
    writeState(textColourSlot, EnhancedRecord::setTextColour, m_state.textColour);
    writeState(textAlignSlot, EnhancedRecord::setTextAlign, 0);
    const GlyphOffset first = run.offsets.empty() ? GlyphOffset() : run.offsets[0];
    // The record's position includes the first glyph's offset, since the steps written below only
    // tell the distance from one glyph to the next. Offsets count upwards and coordinates
    // downwards, hence the minus.
    PathPoint start = turn.apply({left + first.x, -static_cast<double>(first.y)});

    constexpr std::uint32_t placeOfText = 76;
    constexpr std::uint32_t withTransform = 2;
    auto count = static_cast<std::uint32_t>(text.size());
    begin(EnhancedRecord::text);
    m_out.writeZeros(16);
    m_out.write(withTransform);
    m_out.write(1.F);
    m_out.write(1.F);
    write({&start, 1});
    m_out.write(count);
    m_out.write(placeOfText);
    m_out.write(textOption::verticalSteps | (clip ? textOption::clipped : 0));
    write(clip ? *clip : Rect());
    // The steps start at a multiple of four bytes behind the text. Three characters take 6 bytes,
    // are padded to 8 and put the steps at 84; the zeros written after the text must agree with
    // this.
    m_out.write(placeOfText + (2 * count + 3) / 4 * 4);
    m_out.writeUnits(text);
    m_out.writeZeros(count % 2 * 2);
    for (std::size_t i = 0; i < text.size(); ++i) {
        const GlyphOffset from = run.offsets.empty() ? GlyphOffset() : run.offsets[i];
        const GlyphOffset to = run.offsets.empty() || i + 1 == text.size() ? from : run.offsets[i + 1];
        // Differences of offsets are folded into the steps. With advances of 10 and offsets of 0,
        // 2 and 0, the steps are 12, 8 and 10. The last glyph has no successor and keeps its plain
        // advance.
        m_out.write(toUnits(run.advances[i] + to.x - from.x));
        m_out.write(toUnits(to.y - from.y));
    }
    end();
    const double height = metrics.height;
    // All four corners are needed, because a rotated line can have its extremes at any of them.
    cover(std::array {turn.apply({left, 0}), turn.apply({left + width, 0}), turn.apply({left, height}),
              turn.apply({left + width, height})},
        Points::edges);

    if (outlines.isEmpty())
        return;
    // The outlines come after the text record, so its background can't hide them. The text's
    // rectangle becomes a temporary clip, which `drawPath` records through `prepare`; the next
    // drawing call after `restore` records the former one again.
    save();
    if (clip)
        intersectClip(*clip);
    const Brush brush {.colour = m_state.textColour};
    drawPath(outlines, nullptr, &brush);
    restore();
}

// --- The end

Metafile MetafileRecorder::close()
{
    begin(EnhancedRecord::end);
    // There is no palette. The last number repeats the size of this record, 20 bytes, so that the
    // end can be found from behind.
    m_out.writeZeros(4);
    m_out.write<std::uint32_t>(16);
    m_out.write<std::uint32_t>(20);
    end();

    constexpr double metricPerInch = 2540;
    const SurfaceInfo& info = getInfo();
    const PathPoint unitsPerMetric {info.horizontalDpi / metricPerInch, info.verticalDpi / metricPerInch};
    // The last pixel belongs to the bounds, so -1 stands for an empty area and gives a frame of no
    // size below.
    Rect bounds {0, 0, -1, -1};
    if (!m_isEmpty) {
        auto pixel = [](double value) { return static_cast<std::int32_t>(std::clamp(value, -1e9, 1e9)); };
        bounds = {pixel(std::floor(m_left + 0.5)), pixel(std::floor(m_top + 0.5)), pixel(std::ceil(m_right - 0.5)),
            pixel(std::ceil(m_bottom - 0.5))};
    }
    MetafileRect frame {m_frame.left * unitsPerMetric.x, m_frame.top * unitsPerMetric.y,
        m_frame.right * unitsPerMetric.x, m_frame.bottom * unitsPerMetric.y};
    // Without a frame from the caller, the drawn area is used. The header's hundredths of a
    // millimetre are coarser than pixels: at 96 dpi, an edge at 10 pixels becomes 265, which is
    // 10.016 pixels. The local `frame` keeps the exact edges for the comment record.
    if (m_frame.isEmpty()) {
        frame = {bounds.left + 0.0, bounds.top + 0.0, bounds.right + 1.0, bounds.bottom + 1.0};
        auto metric = [](double edge, double scale) { return static_cast<std::int32_t>(std::lround(edge / scale)); };
        m_frame = {metric(frame.left, unitsPerMetric.x), metric(frame.top, unitsPerMetric.y),
            metric(frame.right, unitsPerMetric.x), metric(frame.bottom, unitsPerMetric.y)};
    }

    // A surface for measuring has no size; any that fits its resolution serves.
    const Size device =
        info.size.width > 0 && info.size.height > 0 ? info.size : Size {10 * info.horizontalDpi, 10 * info.verticalDpi};
    // 1920 pixels at 96 dpi give 508 millimetres.
    auto millimetres = [](std::int32_t units, std::int32_t perInch) { return mulDiv(units, 254, 10 * perInch); };
    const Size size {millimetres(device.width, info.horizontalDpi), millimetres(device.height, info.verticalDpi)};

    m_out.writeAt<std::uint32_t>(40, 0x464D4520);
    m_out.writeAt<std::uint32_t>(44, 0x10000);
    // The size and the number of records are final only now that the end record is complete.
    m_out.writeAt(48, static_cast<std::uint32_t>(m_out.getPosition()));
    m_out.writeAt(52, m_recordCount);
    m_out.writeAt<std::uint16_t>(56, 7); // numbers of objects: two for each kind, and 0
    m_out.writeAt(100, size.width * 1000);
    m_out.writeAt(104, size.height * 1000);

    std::vector<std::byte> bytes = m_out.take();
    MetafileHeader {.bounds = bounds, .frame = m_frame, .deviceSize = device, .deviceMillimetres = size}.writeTo(bytes);
    ByteWriter edges;
    for (const double edge : {frame.left, frame.top, frame.right, frame.bottom})
        edges.write(toUnits(edge));
    // The header's length depends on the description, so the place of the frame comment is read
    // from the header instead of being assumed.
    std::uint32_t comment = 0;
    std::memcpy(&comment, bytes.data() + 4, sizeof comment); // the header's size
    std::ranges::copy(edges.getBytes(), bytes.begin() + comment + frameCommentPosition);
    return *Metafile::fromBytes(bytes);
}

std::unique_ptr<MetafileSurface> MetafileSurface::create(
    const Surface* reference, const Rect& frame, std::u16string_view description)
{
    // The reference only supplies resolution and size and isn't kept; without one, the defaults of
    // `SurfaceInfo` apply.
    SurfaceInfo info = reference ? reference->getInfo() : SurfaceInfo();
    info.isMetafile = true;
    return std::make_unique<MetafileRecorder>(info, frame, description);
}

} // namespace plat
