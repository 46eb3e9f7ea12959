/*
 * Checks metafiles made of 16-bit records and replays them on a surface. readPlainHeader walks the
 * whole chain of records first and finds the window, that is, the part of the drawing's own
 * coordinates to show. playPlain repeats that check, so a chain that is broken anywhere draws
 * nothing, and then hands the records one at a time to PlainPlayer. For each record PlainPlayer
 * sets up a new reader over the content and takes the arguments strictly in their stored order,
 * while the drawing state and the numbered objects live on in its MetafilePlayer from one record
 * to the next.
 */
#include "platform/files/Bytes.h"
#include "platform/pictures/MetafileRecords.h"
#include "platform/pictures/MetafileValues.h"
#include "platform/pictures/PackedBitmap.h"
#include "platform/threads/JobLimit.h"

namespace plat {

namespace {

// One record without its header of size and type; the content is a view into the metafile's bytes,
// which must outlive it.
struct PlainRecordBytes {
    PlainRecord type;
    std::span<const std::byte> content;
};

// Returns the record at the reader's position, or nothing at the end or when it doesn't fit.
std::optional<PlainRecordBytes> nextRecord(ByteReader& reader)
{
    // The size counts 16-bit words and includes these three: two for the size itself and one for
    // the type. A size of 7 thus means 4 words, or 8 bytes, of content.
    constexpr std::size_t headerWords = 3;
    const std::size_t words = reader.read<std::uint32_t>();
    auto type = reader.read<PlainRecord>();
    // Sizes below 3 must be refused before the subtraction, which would otherwise wrap round to a
    // huge number.
    if (reader.hasFailed() || words < headerWords || (words - headerWords) * 2 > reader.getRemaining())
        return std::nullopt;
    return PlainRecordBytes {type, reader.readBytes((words - headerWords) * 2)};
}

class PlainPlayer {
public:
    // A window may run backwards. From left 100 to right 0 the window extent is -100 while the
    // viewport extent is 100, so the mirroring stays in the ratio of the two and the box given to
    // the player keeps positive sides.
    PlainPlayer(Surface& surface, const MetafileRect& window, const Rect& target)
        : m_player(surface, {0, 0, std::abs(window.right - window.left), std::abs(window.bottom - window.top)}, target)
    {
        MetafileState& state = m_player.state;
        state.mapMode = MapMode::anisotropic;
        state.windowOrigin = {window.left, window.top};
        state.windowExtent = {window.right - window.left, window.bottom - window.top};
        state.viewportExtent = {std::abs(state.windowExtent.x), std::abs(state.windowExtent.y)};
    }

    void play(const PlainRecordBytes&);

private:
    // Coordinates are signed 16-bit numbers, whereas counts, styles and object numbers are read
    // unsigned by word().
    double number() { return m_reader.read<std::int16_t>(); }
    std::uint16_t word() { return m_reader.read<std::uint16_t>(); }
    // Takes four bytes and drops the highest, which isn't part of the colour.
    Colour colour() { return m_reader.read<std::uint32_t>() & 0xFFFFFF; }
    PathPoint point(); // in a list of points
    PathPoint pair(); // of a call's arguments
    MetafileRect box();
    std::optional<PackedBitmap> packedBitmap();
    bool hasBitmap(PlainRecord) const;
    Path figures(std::size_t count, std::span<const std::uint16_t> counts, bool closed);
    // The result can be null, and the object can be of another kind than the record needs, so
    // callers check both where it matters.
    const MetafileObject* object() { return m_player.getObject(word()); }
    // Files refer to objects by the number of their slot. Every record that creates something must
    // therefore fill a slot, even with a substitute, or later numbers would name the wrong
    // objects.
    void create(MetafileObject object) { m_player.setObject(m_player.findFreeObject(), std::move(object)); }

    void createFont();
    void createRegion();
    void scaleWindow();
    void playBlt(PlainRecord);
    void playBitmap(PlainRecord);
    void playText();
    void playExtendedText();
    void drawText(MetafileText, std::size_t length);

    // Outlives the single records: a pen selected by one of them is still there for the next.
    MetafilePlayer m_player;
    ByteReader m_reader {{}};
    // The size of the whole content, kept because the reader tells only what is left, and
    // hasBitmap is asked after some arguments were read.
    std::size_t m_size = 0;
};

} // namespace

// Lists store x before y, unlike the arguments that pair() reads.
PathPoint PlainPlayer::point()
{
    const double x = number();
    return {x, number()};
}

// Arguments are stored last first, so y comes before x: the words 20, 10 give the point x 10, y
// 20.
PathPoint PlainPlayer::pair()
{
    const double y = number();
    return {number(), y};
}

// The lower right corner is stored first. The words 40, 30, 20, 10 give left 10, top 20, right 30
// and bottom 40.
MetafileRect PlainPlayer::box()
{
    const PathPoint end = pair();
    const PathPoint start = pair();
    return {start.x, start.y, end.x, end.y};
}

// Takes everything that is left in the record, so all the arguments must have been read before.
std::optional<PackedBitmap> PlainPlayer::packedBitmap()
{
    return PackedBitmap::fromBytes(m_reader.readBytes(m_reader.getRemaining()));
}

// The number of a call tells its arguments in words; a record that has just those, and one unused, has no bitmap.
bool PlainPlayer::hasBitmap(PlainRecord type) const { return m_size / 2 != static_cast<std::size_t>(type) >> 8; }

// Runs one record. Each case must read its arguments in the order in which they are stored,
// because the reader only moves on. Types without a case change nothing, so unknown records are
// passed over.
void PlainPlayer::play(const PlainRecordBytes& record)
{
    m_reader = ByteReader(record.content);
    m_size = record.content.size();
    MetafileState& state = m_player.state;
    switch (record.type) {
    case PlainRecord::end:
    case PlainRecord::setMapMode: // The picture fills its target whatever its units were.
        return;
    case PlainRecord::save:
        return m_player.save();
    case PlainRecord::restore:
        // Read as signed, since in Windows a negative number counts back from the state that was
        // saved last.
        return m_player.restore(m_reader.read<std::int16_t>());

    case PlainRecord::setWindowOrigin:
        state.windowOrigin = pair();
        return;
    case PlainRecord::offsetWindowOrigin: {
        const PathPoint by = pair();
        state.windowOrigin = {state.windowOrigin.x + by.x, state.windowOrigin.y + by.y};
        return;
    }
    // An extent of zero would leave no scale to work with, so the former one stays.
    case PlainRecord::setWindowExtent:
        if (const PathPoint extent = pair(); extent.x != 0 && extent.y != 0)
            state.windowExtent = extent;
        return;
    case PlainRecord::scaleWindowExtent:
        return scaleWindow();

    case PlainRecord::setBackgroundMode:
        state.opaque = word() == 2;
        return;
    case PlainRecord::setBackgroundColour:
        state.background = colour();
        return;
    case PlainRecord::setTextColour:
        state.textColour = colour();
        return;
    case PlainRecord::setTextAlign:
        state.textAlign = word();
        return;
    case PlainRecord::setMix:
        state.mix = word();
        return;
    case PlainRecord::setPolygonFillMode:
        state.winding = word() == 2;
        return;
    case PlainRecord::setStretchMode:
        state.smooth = word() == halftoneStretching ? Smooth::yes : Smooth::no;
        return;

    case PlainRecord::selectObject:
        if (const MetafileObject* selected = object())
            m_player.select(*selected);
        return;
    // The slot is overwritten with an empty object instead of being taken out, so the numbers of
    // the others don't shift.
    case PlainRecord::deleteObject:
        return m_player.setObject(word(), {});
    case PlainRecord::createPen: {
        const std::uint16_t style = word();
        auto width = m_reader.read<std::int16_t>();
        // The width is stored as a point, whose second number has no use.
        m_reader.skip(2);
        return create(makePen(style, width, colour()));
    }
    case PlainRecord::createBrush: {
        const std::uint16_t style = word();
        // Read into a variable first: the order in which a call's arguments are evaluated isn't
        // fixed, and the colour is stored before the last word.
        const Colour brushColour = colour();
        return create(makeBrush(style, brushColour, word()));
    }
    case PlainRecord::createPatternBrush: {
        m_reader.skip(4);
        std::optional<PackedBitmap> packed = packedBitmap();
        // A damaged bitmap still makes a brush, so that the slot is taken.
        return create(packed ? makePatternBrush(*packed) : Brush());
    }
    case PlainRecord::createOldPatternBrush:
        return create(Brush());
    case PlainRecord::createPalette: // takes a number, and has no use here
        return create(MetafileRegion());
    case PlainRecord::createFont:
        return createFont();
    case PlainRecord::createRegion:
        return createRegion();

    case PlainRecord::moveTo:
        return m_player.moveTo(pair());
    case PlainRecord::lineTo: {
        PathPoint end = pair();
        return m_player.lineTo({&end, 1});
    }
    case PlainRecord::polygon:
    case PlainRecord::polyline: {
        // The number of points comes first, and figures() takes it as a list with one entry.
        std::uint16_t count = word();
        const bool closed = record.type == PlainRecord::polygon;
        return m_player.draw(figures(1, {&count, 1}, closed), closed ? Paint::both : Paint::outline);
    }
    case PlainRecord::polyPolygon: {
        // The counts of all figures come before the first point, so they are collected before
        // figures() reads on.
        std::vector<std::uint16_t> counts(word());
        std::ranges::generate(counts, [this] { return word(); });
        return m_player.draw(figures(counts.size(), counts, true), Paint::both);
    }
    case PlainRecord::rectangle:
        return m_player.drawRectangle(box());
    case PlainRecord::roundedRectangle: {
        // The size of the corners is stored ahead of the box, again because the last argument
        // comes first.
        const PathPoint corner = pair();
        return m_player.drawRectangle(box(), corner);
    }
    case PlainRecord::ellipse:
        return m_player.drawEllipse(box());
    case PlainRecord::arc:
    case PlainRecord::chord:
    case PlainRecord::pie: {
        // The point where the arc ends is stored first, then the one where it starts, then the
        // box.
        const PathPoint to = pair();
        const PathPoint from = pair();
        const ArcKind kind = record.type == PlainRecord::arc ? ArcKind::open
            : record.type == PlainRecord::chord              ? ArcKind::chord
                                                             : ArcKind::pie;
        return m_player.drawArc(box(), from, to, kind);
    }
    case PlainRecord::setPixel: {
        const Colour pixel = colour();
        const PathPoint place = pair();
        // A pixel is filled as a box one unit wide and high in the drawing's coordinates, so it
        // grows with the picture.
        return m_player.fill(MetafileRect {place.x, place.y, place.x + 1, place.y + 1}, {.colour = pixel});
    }

    case PlainRecord::intersectClip:
        return m_player.clip({box()}, RegionMode::both);
    case PlainRecord::excludeClip:
        return m_player.clip({box()}, RegionMode::without);
    case PlainRecord::offsetClip:
        return m_player.moveClip(pair());
    case PlainRecord::selectClipRegion:
        if (const MetafileObject* region = object())
            m_player.select(*region);
        return;
    case PlainRecord::fillRegion:
    case PlainRecord::paintRegion:
    case PlainRecord::invertRegion: {
        // The number may name nothing or something that isn't a region; then nothing is drawn.
        const MetafileObject* shape = object();
        const MetafileRegion* region = shape ? std::get_if<MetafileRegion>(shape) : nullptr;
        // The selected brush serves paintRegion, and also fillRegion when its second number
        // doesn't name a brush.
        Brush brush = state.brush;
        if (record.type == PlainRecord::fillRegion) {
            const MetafileObject* other = object();
            if (const Brush* named = other ? std::get_if<Brush>(other) : nullptr)
                brush = *named;
        }
        if (!region)
            return;
        if (record.type != PlainRecord::invertRegion)
            return m_player.fill(*region, brush);
        // Inverting depends on what is already there, so it goes through blend, one rectangle
        // after the other.
        for (const MetafileRect& rect : *region)
            m_player.blend(rect, RasterOperation::invert);
        return;
    }

    case PlainRecord::fillPattern:
    case PlainRecord::bitBlt:
    case PlainRecord::stretchBlt:
        return playBlt(record.type);
    case PlainRecord::setBitmapToDevice:
    case PlainRecord::stretchBitmap:
        return playBitmap(record.type);
    case PlainRecord::text:
        return playText();
    case PlainRecord::extendedText:
        return playExtendedText();
    }
}

// Builds one path from several runs of points, the number of points in each run being given by
// counts. Points are read from the current position.
Path PlainPlayer::figures(std::size_t count, std::span<const std::uint16_t> counts, bool closed)
{
    Path path;
    for (std::size_t i = 0; i < count; ++i) {
        // A point takes four bytes, so the claimed number is compared with what is left before any
        // is read: 10 bytes hold 2 points, and a count of 3 ends the path there. Figures that were
        // complete before it are kept.
        if (counts[i] == 0 || counts[i] > m_reader.getRemaining() / 4)
            break;
        path.moveTo(point());
        for (std::size_t j = 1; j < counts[i]; ++j)
            path.lineTo(point());
        if (closed)
            path.close();
    }
    return path;
}

// Reads five 16-bit numbers, then eight single bytes, then the name. The order of the two lists is
// the order in the record.
void PlainPlayer::createFont()
{
    FontDescription font;
    for (std::int32_t* value : {&font.height, &font.width, &font.escapement, &font.orientation, &font.weight})
        *value = m_reader.read<std::int16_t>();
    for (std::uint8_t* value : {&font.italic, &font.underline, &font.strikeOut, &font.characterSet, &font.outPrecision,
             &font.clipPrecision, &font.quality, &font.pitchAndFamily})
        *value = m_reader.read<std::uint8_t>();
    // The name takes at most 32 bytes and may be cut short by the end of the record. It ends at
    // the first zero, or with the last byte when there is none.
    const std::span<const std::byte> rest = m_reader.readBytes(std::min<std::size_t>(m_reader.getRemaining(), 32));
    const std::string_view face(reinterpret_cast<const char*>(rest.data()), rest.size());
    // The font's own character set is for the text drawn with it, which drawText decodes; the name
    // is read with the default one.
    font.face = decodeNarrow(face.substr(0, face.find('\0')), defaultCharacterSet);
    create(std::move(font));
}

// Turns a region stored as rows into rectangles. Of its header only the number of rows is used;
// the ten bytes on either side are skipped.
void PlainPlayer::createRegion()
{
    MetafileRegion region;
    m_reader.skip(10);
    std::uint16_t rows = word();
    m_reader.skip(10);
    // A large number of rows in a short record does no harm to the running time, because the loop
    // ends once the reader has failed.
    for (; rows > 0 && !m_reader.hasFailed(); --rows) {
        std::uint16_t edges = word();
        const double top = number();
        const double bottom = number();
        // The number counts edges, not pairs. Four edges 0, 10, 20, 30 give two rectangles, from 0
        // to 10 and from 20 to 30, with the same top and bottom.
        for (; edges >= 2 && m_reader.getRemaining() >= 4; edges -= 2) {
            const double left = number();
            region.push_back({left, top, number(), bottom});
        }
        // The number of edges is repeated after each row.
        m_reader.skip(2);
    }
    create(std::move(region));
}

// Each divisor is stored before its factor, and y before x. An extent of 200 with factor 3 and
// divisor 2 becomes 300. A zero among the four leaves both extents as they are.
void PlainPlayer::scaleWindow()
{
    const double divisorY = number();
    const double factorY = number();
    const double divisorX = number();
    const double factorX = number();
    PathPoint& extent = m_player.state.windowExtent;
    if (factorX != 0 && factorY != 0 && divisorX != 0 && divisorY != 0)
        extent = {extent.x * factorX / divisorX, extent.y * factorY / divisorY};
}

// Handles three layouts that differ in their middle: stretchBlt has the size of the source part,
// fillPattern has no source position, and a record without a bitmap has an unused word before the
// target's size. These must be passed in this order to reach the target.
void PlainPlayer::playBlt(PlainRecord type)
{
    auto operation = m_reader.read<RasterOperation>();
    PathPoint part;
    PathPoint from;
    if (type == PlainRecord::stretchBlt)
        part = pair();
    if (type != PlainRecord::fillPattern)
        from = pair();
    // Without a bitmap there are no source pixels in the record, so the target is merely blended
    // with the operation.
    const bool isFill = type == PlainRecord::fillPattern || !hasBitmap(type);
    if (isFill && type != PlainRecord::fillPattern)
        m_reader.skip(2);
    const PathPoint size = pair();
    const PathPoint place = pair();
    const MetafileRect target {place.x, place.y, place.x + size.x, place.y + size.y};
    if (isFill)
        return m_player.blend(target, operation);
    // A bitBlt doesn't scale, so its source part is as large as its target. A damaged bitmap draws
    // nothing.
    if (std::optional<PackedBitmap> packed = packedBitmap())
        m_player.drawBitmap(
            packed->toBitmap(), toSource(from, type == PlainRecord::stretchBlt ? part : size), target, operation);
}

void PlainPlayer::playBitmap(PlainRecord type)
{
    auto operation = RasterOperation::copy;
    if (type == PlainRecord::stretchBitmap)
        operation = m_reader.read<RasterOperation>();
    m_reader.skip(2); // the kind of its colours
    PathPoint part;
    if (type == PlainRecord::stretchBitmap)
        part = pair();
    else
        m_reader.skip(4);
    PathPoint from = pair();
    const PathPoint size = pair();
    const PathPoint place = pair();
    // This record states one size for both source and target.
    if (type == PlainRecord::setBitmapToDevice)
        part = size;
    std::optional<PackedBitmap> packed = packedBitmap();
    if (!packed)
        return;
    // Needs the final part, so it comes after the sizes are settled. In a bitmap 100 rows high, a
    // part of 30 rows that starts 10 from below has its top at row 60.
    if (!packed->topRowFirst)
        from.y = packed->height - from.y - part.y; // counted from below
    m_player.drawBitmap(
        packed->toBitmap(), toSource(from, part), {place.x, place.y, place.x + size.x, place.y + size.y}, operation);
}

// Expects the reader to stand at the first character, with the steps, if there are any, following
// the text. The length counts bytes, not characters.
void PlainPlayer::drawText(MetafileText text, std::size_t length)
{
    const std::span<const std::byte> bytes = m_reader.readBytes(length);
    const std::string_view narrow(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    const std::u16string units = decodeNarrow(narrow, m_player.state.font.characterSet);
    text.text = units;

    // A character of two bytes has the first one's step; the other's is 0.
    m_reader.skip(std::min(length % 2, m_reader.getRemaining()));
    std::vector<double> advances;
    // There is one 16-bit step for each byte. When the record is too short for all of them, none
    // is used.
    if (m_reader.getRemaining() >= 2 * length && length > 0) {
        for (std::size_t i = 0; i < length; ++i) {
            const double step = number();
            // As many units as bytes means that no character took two, so a step of 0 is meant and
            // stays. Otherwise it marks a second byte: 4 bytes that make 3 characters with steps
            // 8, 12, 0, 8 leave 8, 12, 8.
            if (units.size() == length || step != 0)
                advances.push_back(step);
        }
    }
    text.advances = advances;
    m_player.drawText(text);
}

// The position comes after the characters here, so these are set aside until it has been read.
void PlainPlayer::playText()
{
    const std::uint16_t length = word();
    // Text is filled up to whole words: 5 characters take 6 bytes.
    const std::span<const std::byte> characters = m_reader.readBytes(length + length % 2U);
    const MetafileText text {.position = pair()};
    // The new reader holds just the characters, so drawText finds no steps after them.
    m_reader = ByteReader(characters);
    drawText(text, std::min<std::size_t>(length, characters.size()));
}

void PlainPlayer::playExtendedText()
{
    MetafileText text {.position = pair()};
    const std::uint16_t length = word();
    text.options = word();
    // The rectangle is in the record only with one of these options. It has to be read then, as
    // the text follows it, and its corners are stored with x first.
    if (text.options & (textOption::opaque | textOption::clipped)) {
        const PathPoint corner = point();
        const PathPoint other = point();
        text.rectangle = {corner.x, corner.y, other.x, other.y};
    }
    // Other options are dropped once the layout is known, so the player sees just these two.
    text.options &= textOption::opaque | textOption::clipped;
    drawText(text, length);
}

// --- The whole

static constexpr std::size_t placeableHeaderSize = 22;
// Nine words, which is also what the header must state as its own size.
static constexpr std::size_t plainHeaderSize = 18;
static constexpr std::uint32_t placeableMark = 0x9AC6CDD7;

// An inch has 25.4 millimetres, hence 254 tenths and 2540 hundredths.
static double unitsPerInchOf(MapMode mode)
{
    switch (mode) {
    case MapMode::tenthsOfMillimetre:
        return 254;
    case MapMode::hundredthsOfMillimetre:
        return 2540;
    case MapMode::hundredthsOfInch:
        return 100;
    case MapMode::thousandthsOfInch:
        return 1000;
    case MapMode::twips:
        return 1440;
    case MapMode::pixels:
    case MapMode::isotropic:
    case MapMode::anisotropic:
        break;
    }
    // Modes without a fixed unit end here, as do numbers from the file that name no mode.
    return 96;
}

// Returns nothing unless the header is right and the records follow each other without a gap up to
// the end mark or the last byte. The size comes from the placeable header, or else from the first
// usable window among the records.
std::optional<PlainMetafileInfo> readPlainHeader(std::span<const std::byte> bytes)
{
    PlainMetafileInfo info;
    ByteReader reader(bytes);
    const bool isPlaceable = reader.read<std::uint32_t>() == placeableMark;
    if (isPlaceable) {
        reader.skip(2);
        for (double* edge : {&info.window.left, &info.window.top, &info.window.right, &info.window.bottom})
            *edge = reader.read<std::int16_t>();
        // A resolution of 0 keeps the default, as sizes are later divided by it.
        if (auto unitsPerInch = reader.read<std::uint16_t>())
            info.unitsPerInch = unitsPerInch;
    }
    info.headerSize = isPlaceable ? placeableHeaderSize : 0;
    // Without a placeable header this goes back to the start, since the four bytes compared with
    // the mark belong to the plain header.
    reader.seek(info.headerSize);
    auto type = reader.read<std::uint16_t>();
    constexpr std::uint16_t headerWords = 9;
    enum { inMemory = 1, onDisk = 2 };
    if ((type != inMemory && type != onDisk) || reader.read<std::uint16_t>() != headerWords)
        return std::nullopt;
    info.headerSize += plainHeaderSize;
    reader.seek(info.headerSize);

    // All records must follow each other. Without a rectangle the first window tells the size.
    bool hasExtent = isPlaceable && info.window.left != info.window.right && info.window.top != info.window.bottom;
    PathPoint origin;
    for (;;) {
        if (reader.hasFailed())
            return std::nullopt;
        // A missing end mark is accepted when the last record ends exactly with the data.
        if (reader.getRemaining() == 0)
            return info;
        std::optional<PlainRecordBytes> record = nextRecord(reader);
        if (!record)
            return std::nullopt;
        if (record->type == PlainRecord::end)
            return info;
        // The size is known, but the walk goes on to check the remaining records.
        if (hasExtent)
            continue;
        ByteReader values(record->content);
        if (record->type == PlainRecord::setMapMode)
            info.unitsPerInch = unitsPerInchOf(MapMode {values.read<std::uint16_t>()});
        if (record->type != PlainRecord::setWindowOrigin && record->type != PlainRecord::setWindowExtent)
            continue;
        const double y = values.read<std::int16_t>();
        const double x = values.read<std::int16_t>();
        if (record->type == PlainRecord::setWindowOrigin) {
            origin = {x, y};
        } else if (x != 0 && y != 0) {
            // An origin of 10, 20 and an extent of 100, 50 give a window from 10, 20 to 110, 70.
            // Origins that come after the extent no longer count.
            info.window = {origin.x, origin.y, origin.x + x, origin.y + y};
            hasExtent = true;
        }
    }
}

// The caller chooses the window, which needn't be the one found in the header; here the header
// just tells where the records start.
void playPlain(Surface& surface, std::span<const std::byte> metafile, const MetafileRect& window, const Rect& target)
{
    std::optional<PlainMetafileInfo> info = readPlainHeader(metafile);
    if (!info)
        return;
    PlainPlayer player(surface, window, target);
    ByteReader reader(metafile.subspan(info->headerSize));
    while (reader.getRemaining() > 0) {
        std::optional<PlainRecordBytes> record = nextRecord(reader);
        if (!record || record->type == PlainRecord::end)
            return;
        // Asked before every record, because a short metafile can demand a lot of drawing.
        JobLimit::throwIfOverdue();
        player.play(*record);
    }
}

} // namespace plat
