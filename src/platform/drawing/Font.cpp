/*
 * Measures, shapes and outlines text at one font size, in device units. Text first meets a test:
 * if each code unit can stand alone, glyph and advance come straight from the typeface, through a
 * small cache for the first 256 units. Other text is split into items by script and direction, and
 * the items into runs that are shaped one by one. Measuring walks these in reading order, while
 * shapeLine puts the items into visual order. findFont shares one Font between users of an equal
 * description, so the cache is atomic and the working buffers belong to the thread.
 */
#include "platform/drawing/Font.h"

#include "platform/drawing/ScriptText.h"
#include "platform/drawing/Typeface.h"
#include "platform/files/Bytes.h"
#include "platform/files/Text.h"

#include <numeric>

namespace plat {

namespace {

constexpr std::size_t faceUnits = 32; // in stored form, the last one always 0

// 22 inches at 720 units an inch: the widths of a run's glyphs still add up.
constexpr double largestEm = 16384;

// The bits of all units are combined, so one comparison tells whether any unit lies above 0xFF.
// Only then is the typeface asked. Empty text counts as standing alone.
bool allStandAlone(Typeface& typeface, std::u16string_view text)
{
    constexpr char16_t lastLatin1 = 0xFF;
    char16_t allBits = 0;
    for (const char16_t unit : text)
        allBits |= unit;
    return allBits <= lastLatin1 || typeface.drawsAlone(text);
}

// The items are valid until the thread's next call.
const std::vector<ScriptItem>& itemiseLine(std::u16string_view text)
{
    thread_local std::vector<ScriptItem> items;
    itemise(text, levelOfFirstLetter, {}, items);
    return items;
}

// Shapes one item of a line and visits its runs, each with its start, in reading order.
template <typename Visitor>
void visitRuns(
    const Font& font, std::u16string_view text, const std::vector<ScriptItem>& items, std::size_t item, Visitor visit)
{
    // The visitor gets this very object, and the next run overwrites it, so whatever must last has
    // to be copied out.
    thread_local ShapedText shaped; // keeps its capacity
    const std::size_t itemEnd = item + 1 < items.size() ? items[item + 1].start : text.size();
    for (std::size_t start = items[item].start, end = 0; start < itemEnd; start = end) {
        end = std::min(start + longestRun, itemEnd);
        // If a pair sits at positions longestRun - 1 and longestRun, the run ends at longestRun -
        // 1 and the whole pair opens the next one.
        if (end < itemEnd && isLowSurrogate(text[end]))
            --end; // between the halves of a pair
        const std::u16string_view run = text.substr(start, end - start);
        // A copy for each run, so that script 0, set below for a run whose script the font lacks,
        // doesn't carry over to the next run.
        ScriptAnalysis analysis = items[item].analysis;
        if (shape(font, run, analysis, shaped) == scriptNotInFont) {
            analysis.script = 0;
            static_cast<void>(shape(font, run, analysis, shaped));
        }
        visit(start, run, shaped);
    }
}

} // namespace

// Five numbers of 4 bytes, eight of 1 byte and at most 31 units of 2 bytes make 90 bytes. The last
// 2 of the 92 therefore stay 0 and end the longest face name.
std::array<std::byte, FontDescription::storedSize> FontDescription::toBytes() const
{
    ByteWriter writer;
    for (const std::int32_t value : {height, width, escapement, orientation, weight})
        writer.write(value);
    for (const std::uint8_t value :
        {italic, underline, strikeOut, characterSet, outPrecision, clipPrecision, quality, pitchAndFamily})
        writer.write(value);
    writer.writeUnits(std::u16string_view(face).substr(0, faceUnits - 1));

    std::array<std::byte, storedSize> result {};
    std::ranges::copy(writer.getBytes(), result.begin());
    return result;
}

// Reads the fields in the order in which toBytes writes them; a change to one needs the same
// change in the other.
FontDescription FontDescription::fromBytes(const std::array<std::byte, storedSize>& bytes)
{
    ByteReader reader(bytes);
    FontDescription result;
    for (std::int32_t* value : {&result.height, &result.width, &result.escapement, &result.orientation, &result.weight})
        *value = reader.read<std::int32_t>();
    for (std::uint8_t* value : {&result.italic, &result.underline, &result.strikeOut, &result.characterSet,
             &result.outPrecision, &result.clipPrecision, &result.quality, &result.pitchAndFamily})
        *value = reader.read<std::uint8_t>();
    // The name ends at the first 0. Without one the limit stops after 32 units, which is the end
    // of the 64 bytes for the name.
    while (result.face.size() < faceUnits) {
        auto unit = reader.read<char16_t>();
        if (unit == 0)
            break;
        result.face += unit;
    }
    return result;
}

Font::Font(const FontDescription& description)
    : m_description(description)
    , m_typeface(Typeface::find(description))
{
    // Height -12 gives an em of 12. Height 20 means the whole cell: if ascent and descent together
    // are 1.25 em, the em becomes 16. The value is converted to double before its sign changes,
    // since the smallest 32-bit number has no positive counterpart.
    const Typeface::Metrics& design = m_typeface.getMetrics();
    double em = 16;
    if (description.height < 0)
        em = -static_cast<double>(description.height);
    else if (description.height > 0)
        em = static_cast<double>(description.height) * designUnits / (design.ascent + design.descent);
    m_verticalScale = std::min(em, largestEm) / designUnits;
    m_horizontalScale = m_verticalScale;
    // A requested width stretches the glyphs sideways only. With an average character of half an
    // em, width 10 gives an em 20 units wide, whatever the height.
    if (description.width != 0) {
        const double width = std::abs(static_cast<double>(description.width)) / design.averageWidth;
        m_horizontalScale = std::min(width, largestEm / designUnits);
    }

    // Needs both scales. The height is the sum of the rounded parts and isn't rounded by itself:
    // 10.5 and 2.5 become 11 and 3, so the height is 14 and not 13.
    m_metrics.ascent = toDeviceHeight(design.ascent);
    m_metrics.descent = toDeviceHeight(design.descent);
    m_metrics.height = m_metrics.ascent + m_metrics.descent;
    m_metrics.externalLeading = toDeviceHeight(design.externalLeading);
    m_metrics.averageWidth = toDeviceWidth(design.averageWidth);
}

double Font::getEmWidth() const { return m_horizontalScale * designUnits; }
double Font::getEmHeight() const { return m_verticalScale * designUnits; }

// Units from 256 on have no place in the cache and are looked up each time. So is one whose glyph
// and advance are both 0, since it looks like an empty entry.
inline Font::SizedCharacter Font::getSized(char16_t unit) const
{
    const std::uint64_t known =
        unit < m_firstCharacters.size() ? m_firstCharacters[unit].load(std::memory_order_acquire) : 0;
    return known ? std::bit_cast<SizedCharacter>(known) : sizeAnew(unit);
}

// Two threads may size the same unit at once. They store equal values, and glyph and advance share
// one 64-bit word, so no reader sees half an entry.
Font::SizedCharacter Font::sizeAnew(char16_t unit) const
{
    const Typeface::Character character = m_typeface.getCharacter(unit);
    const SizedCharacter sized {character.glyph, toDeviceWidth(character.advance)};
    if (unit < m_firstCharacters.size())
        m_firstCharacters[unit].store(std::bit_cast<std::uint64_t>(sized), std::memory_order_release);
    return sized;
}

// Calls visit(start, end, width) for each cluster in reading order until it returns false.
template <typename Visitor>
void Font::visitClusters(std::u16string_view text, Visitor visit) const
{
    if (allStandAlone(m_typeface, text)) {
        for (std::size_t i = 0; i < text.size(); ++i) {
            if (!visit(i, i + 1, getSized(text[i]).advance))
                return;
        }
        return;
    }
    // Shared by both loops: once the visitor returns false, later runs of the same item are still
    // shaped but no longer visited, and no further item is begun.
    bool more = true;
    const std::vector<ScriptItem>& items = itemiseLine(text);
    for (std::size_t item = 0; item < items.size() && more; ++item) {
        visitRuns(
            *this, text, items, item, [&](std::size_t runStart, std::u16string_view run, const ShapedText& shaped) {
                for (std::size_t start = 0, end = 0; start < run.size() && more; start = end) {
                    // Units with the same entry in `clusters` belong together, and the next
                    // differing entry ends their glyphs. With clusters 0, 0, 1 and advances 7, 5,
                    // the first two units form a cluster of width 7 and the third one of width 5.
                    end = start + 1;
                    while (end < run.size() && shaped.clusters[end] == shaped.clusters[start])
                        ++end;
                    const std::size_t lastGlyph = end < run.size() ? shaped.clusters[end] : shaped.glyphs.size();
                    const std::int32_t width = std::accumulate(shaped.advances.begin() + shaped.clusters[start],
                        shaped.advances.begin() + static_cast<std::ptrdiff_t>(lastGlyph), 0);
                    more = visit(runStart + start, runStart + end, width);
                }
            });
    }
}

std::int32_t Font::getWidth(std::u16string_view text) const
{
    // Added up in 64 bits and capped at the end, so that a very long line gives the largest number
    // and not a negative one.
    std::int64_t width = 0;
    visitClusters(text, [&](std::size_t, std::size_t, std::int32_t cluster) {
        width += cluster;
        return true;
    });
    return static_cast<std::int32_t>(std::min<std::int64_t>(width, INT32_MAX));
}

// `ends` needs room for one entry for each code unit of the text.
void Font::getExtents(std::u16string_view text, std::span<std::int32_t> ends) const
{
    std::int64_t before = 0;
    visitClusters(text, [&](std::size_t start, std::size_t end, std::int32_t width) {
        auto count = static_cast<std::int64_t>(end - start);
        for (std::size_t i = start; i < end; ++i) {
            // Multiplying before dividing makes the last unit end exactly at the cluster's end.
            // Two units that share width 7 after position 10 end at 13 and 17.
            const std::int64_t part = width * static_cast<std::int64_t>(i - start + 1) / count;
            ends[i] = static_cast<std::int32_t>(std::min<std::int64_t>(before + part, INT32_MAX));
        }
        before += width;
        return true;
    });
}

// With three clusters of width 6 and a limit of 13, the sums are 6, 12 and 18, so the end of the
// second is returned. If not even the first fits, the result is 0.
std::size_t Font::getFittingCount(std::u16string_view text, std::int32_t width) const
{
    std::size_t count = 0;
    std::int64_t used = 0;
    visitClusters(text, [&](std::size_t, std::size_t end, std::int32_t cluster) {
        used += cluster;
        if (used > width)
            return false;
        count = end;
        return true;
    });
    return count;
}

void GlyphLine::clear()
{
    glyphs.clear();
    advances.clear();
    offsets.clear();
    clusters.clear();
}

// All four lists turn together so that their entries still describe the same glyph. Each must hold
// at least `first` entries.
void GlyphLine::reverseFrom(std::size_t first)
{
    auto reverse = [first](auto& values) { std::ranges::reverse(std::span(values).subspan(first)); };
    reverse(glyphs);
    reverse(advances);
    reverse(offsets);
    reverse(clusters);
}

void Font::shapeLine(std::u16string_view text, GlyphLine& line) const
{
    if (allStandAlone(m_typeface, text)) {
        line.glyphs.resize(text.size());
        line.advances.resize(text.size());
        line.offsets.clear();
        line.clusters.clear();
        GlyphNumber* glyph = line.glyphs.data();
        std::int32_t* advance = line.advances.data();
        for (const char16_t unit : text) {
            const SizedCharacter sized = getSized(unit);
            *glyph++ = sized.glyph;
            *advance++ = sized.advance;
        }
        // Only the glyphs are handed over. The advances stay those that visitClusters counts, so
        // the line is as wide as it was measured.
        if (drawsJapaneseForms())
            m_typeface.takeJapaneseForms(line.glyphs);
        return;
    }

    line.clear();
    const std::vector<ScriptItem>& items = itemiseLine(text);
    thread_local std::vector<std::uint8_t> levels;
    thread_local VisualOrder order;
    levels.clear();
    for (const ScriptItem& item : items)
        levels.push_back(item.analysis.level);
    layoutRuns(levels, order);
    // Each entry is the number of an item, from left to right. In left-to-right text with two
    // neighbouring right-to-left items in the middle, the order is 0, 2, 1, 3.
    for (const std::int32_t logical : order.visualToLogical) {
        auto item = static_cast<std::size_t>(logical);
        // An item from right to left is reversed as a whole after its last run. Reversing each run
        // by itself would leave the runs in reading order.
        const std::size_t itemStart = line.glyphs.size();
        visitRuns(*this, text, items, item, [&](std::size_t start, std::u16string_view, const ShapedText& shaped) {
            line.glyphs.insert(line.glyphs.end(), shaped.glyphs.begin(), shaped.glyphs.end());
            line.advances.insert(line.advances.end(), shaped.advances.begin(), shaped.advances.end());
            line.offsets.insert(line.offsets.end(), shaped.offsets.begin(), shaped.offsets.end());
            appendClusterStarts(shaped.clusters, shaped.glyphs.size(), start, line.clusters);
        });
        if (items[item].analysis.rightToLeft)
            line.reverseFrom(itemStart);
    }
}

char32_t Font::getCharacter(GlyphNumber glyph) const
{
    const Typeface::Glyph found = m_typeface.getGlyph(glyph);
    return found.face ? found.face->getCharacter(found.index) : 0;
}

// Design outlines have y upwards, so y changes its sign here. A turned glyph is also rotated by a
// quarter counter-clockwise: its right becomes up and its top points left, so each coordinate
// takes the scale of the other axis.
Path Font::getOutline(GlyphNumber glyph) const
{
    Path path = m_typeface.getOutline(glyph);
    const Typeface::Glyph found = m_typeface.getGlyph(glyph);
    if (found.turned) {
        const PathPoint place = getTurnedPlace(glyph);
        for (PathPoint& point : path.points)
            point = {place.x - point.y * m_horizontalScale, place.y - point.x * m_verticalScale};
        return path;
    }
    for (PathPoint& point : path.points)
        point = {point.x * m_horizontalScale, -point.y * m_verticalScale};
    return path;
}

// The glyph must have a face. The second term puts the glyph's vertical centre line on the middle
// of the cell: with an em of 20, ascent 17, descent 3 and origin (0.5, 0.88), the place is (17.6,
// 10 - 7 = 3).
PathPoint Font::getTurnedPlace(GlyphNumber glyph) const
{
    const Typeface::Glyph found = m_typeface.getGlyph(glyph);
    const PathPoint origin = found.face->getVerticalOrigin(found.index);
    return {origin.y * getEmWidth(), origin.x * getEmHeight() - (m_metrics.ascent - m_metrics.descent) / 2.0};
}

std::shared_ptr<Font> findFont(const FontDescription& description)
{
    struct Order {
        static auto keyOf(const FontDescription& font)
        {
            // Every field of FontDescription has to be here. Two descriptions that differ only in
            // a field left out would share one font.
            return std::tie(font.height, font.width, font.escapement, font.orientation, font.weight, font.italic,
                font.underline, font.strikeOut, font.characterSet, font.outPrecision, font.clipPrecision, font.quality,
                font.pitchAndFamily, font.face);
        }
        bool operator()(const FontDescription& a, const FontDescription& b) const { return keyOf(a) < keyOf(b); }
    };
    static std::mutex mutex;
    // A map and no hash table, since a damaged report could have thousands of fonts with the same hash.
    static auto& fonts = *new std::map<FontDescription, std::weak_ptr<Font>, Order>;
    static std::size_t nextCleaning = 64;

    std::unique_lock lock(mutex);
    if (const auto known = fonts.find(description); known != fonts.end()) {
        if (std::shared_ptr<Font> font = known->second.lock())
            return font;
    }
    lock.unlock(); // Others needn't wait while a font file is opened.
    auto made = std::make_shared<Font>(description);
    lock.lock();
    // Another thread may have made the same font while the lock was open. Then its font is
    // returned and ours is dropped, so that equal descriptions keep sharing one object.
    std::weak_ptr<Font>& known = fonts[description];
    if (std::shared_ptr<Font> font = known.lock())
        return font;
    known = made;
    // Expired entries go once the map has doubled, which keeps the cost of each call small. If 50
    // entries are left, the next cleaning comes at 100; if 10 are left, at 64. The new entry
    // survives, as `made` still holds its font.
    if (fonts.size() >= nextCleaning) {
        std::erase_if(fonts, [](const auto& entry) { return entry.second.expired(); });
        nextCleaning = std::max<std::size_t>(64, 2 * fonts.size());
    }
    return made;
}

FontList getFontList() { return &FontDirectory::get; }

std::vector<FontFace> listFonts()
{
    std::vector<FontFace> result;
    for (const auto& [name, face] : FontDirectory::get().getNames()) {
        // The type keeps its default, scalable, since the directory takes no other fonts.
        result.push_back({.name = name,
            .characterSet = face->isSymbol() ? symbolCharacterSet : defaultCharacterSet,
            .pitchAndFamily = static_cast<std::uint8_t>(face->isFixedPitch() ? 1 : 2)});
    }
    return result;
}

bool hasFonts() { return FontDirectory::get().hasFaces(); }

} // namespace plat
