/*
 * Turns text into glyph numbers with positions, choosing a font face for each letter and its marks
 * and falling back to other faces where the typeface's own lacks them. A word goes through the
 * word cache, then through symbol translation if a missing symbol font is imitated, then is cut
 * into stretches of one face, which HarfBuzz shapes. The glyphs found get numbers that the
 * typeface shares among all its faces, and getGlyph() leads from a number back to face and index.
 * Shaping runs without the typeface's lock, which is taken for numbering and for the lookup
 * tables; readers of numbered glyphs need no lock. Typefaces come from find(), and they are never
 * destroyed.
 */
#include "platform/drawing/Typeface.h"

#include "platform/drawing/ScriptText.h"
#include "platform/locale/IcuMemory.h"
#include "platform/locale/Locale.h"
#include "platform/locale/SymbolFonts.h"

#include <unicode/uchar.h>
#include <unicode/unorm2.h>
#include <unicode/uscript.h>
#include <unicode/utf16.h>

namespace plat {

static constexpr char16_t apostrophe = u'\u2019';
static constexpr bool isQuotationMark(char16_t unit) // In some East Asian fonts each of them fills a square.
{
    return unit == u'\u2018' || unit == apostrophe || unit == u'\u201C' || unit == u'\u201D';
}

namespace {

using Buffer = std::unique_ptr<hb_buffer_t, decltype([](hb_buffer_t* buffer) { hb_buffer_destroy(buffer); })>;

// Such characters get no width, and a face that lacks them still counts as having the text.
bool isInvisible(char32_t c)
{
    return u_iscntrl(static_cast<UChar32>(c))
        || u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
}

// Han characters count as upright and Latin letters as rotated. The two values for characters that
// are transformed in vertical text also count as upright, since only the plainly rotated ones are
// excluded.
bool isUpright(char32_t c)
{
    return u_getIntPropertyValue(static_cast<UChar32>(c), UCHAR_VERTICAL_ORIENTATION) != U_VO_ROTATED;
}

char32_t characterAt(std::u16string_view text, std::size_t position)
{
    // U16_GET steps back from the second half of a surrogate pair, so either half yields the whole
    // character. A lone half is returned as it is. The position must lie within the text.
    UChar32 c = 0;
    U16_GET(text.data(), 0, position, text.size(), c);
    return static_cast<char32_t>(c);
}

bool isMark(UChar32 c)
{
    // Joiners and variation selectors aren't marks by category, but they must stay with their
    // letter too, hence the second test.
    return (U_GET_GC_MASK(c) & U_GC_M_MASK) != 0 || u_hasBinaryProperty(c, UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
}

// The end of the character at the position together with the marks and joiners that belong to it. Shaping takes a time
// that grows with the square of their number, so only some are placed.
std::size_t endOfCluster(std::u16string_view text, std::size_t position)
{
    constexpr std::size_t longestCluster = 200;
    const std::size_t limit = std::min(text.size(), position + longestCluster);
    UChar32 c = 0;
    // The first character is taken whatever it is, so the result is always beyond the position and
    // callers' loops advance. In "e", U+0301, "x" the end goes from 1 to 2 and stays there,
    // because "x" is no mark.
    U16_NEXT(text.data(), position, text.size(), c);
    while (position < limit) {
        std::size_t next = position;
        const UChar32 previous = c;
        U16_NEXT(text.data(), next, text.size(), c);
        constexpr UChar32 zeroWidthJoiner = 0x200D;
        // A character after a zero width joiner belongs to the cluster although it is no mark
        // itself, as in joined emoji.
        if (!isMark(c) && previous != zeroWidthJoiner)
            break;
        position = next;
    }
    return position;
}

// A value of two bytes in one of the font's tables.
class Table {
public:
    // A table that the font lacks gives an empty blob, so every read from it yields 0 and callers
    // need no separate test.
    Table(hb_font_t* font, hb_tag_t tag)
        : m_blob(hb_face_reference_table(hb_font_get_face(font), tag))
        , m_unitsPerEm(hb_face_get_upem(hb_font_get_face(font)))
    {
        unsigned length = 0;
        const char* data = hb_blob_get_data(m_blob, &length);
        m_bytes = {reinterpret_cast<const std::uint8_t*>(data), length};
    }
    ~Table() { hb_blob_destroy(m_blob); }
    // A copy would release the same blob a second time, and the bytes are only a view into it.
    Table(const Table&) = delete;
    Table& operator=(const Table&) = delete;

    bool holds(std::size_t offset) const { return offset + 2 <= m_bytes.size(); }
    // In design units; 0 beyond the end.
    std::int32_t getSigned(std::size_t offset) const { return scaled(static_cast<std::int16_t>(get(offset))); }
    std::int32_t getUnsigned(std::size_t offset) const { return scaled(get(offset)); }

private:
    std::uint16_t get(std::size_t offset) const
    {
        // Font files store the high byte first, whatever the machine's order: 0x03 0x20 is 800.
        return holds(offset) ? static_cast<std::uint16_t>(m_bytes[offset] << 8 | m_bytes[offset + 1]) : 0;
    }
    std::int32_t scaled(std::int32_t value) const
    {
        // Multiplies in 64 bits before dividing, so that neither precision nor high bits are lost.
        // In a font with 1000 units per em, 500 becomes half of designUnits.
        return static_cast<std::int32_t>(std::int64_t {value} * designUnits / m_unitsPerEm);
    }

    hb_blob_t* m_blob;
    std::int32_t m_unitsPerEm;
    std::span<const std::uint8_t> m_bytes;
};

// How often each letter occurs in a thousand characters of English text; the blank is the rest.
constexpr std::array<std::uint8_t, 26> letterShares = {
    64, 14, 27, 35, 100, 20, 14, 42, 63, 3, 6, 35, 20, 56, 56, 17, 4, 49, 56, 71, 31, 10, 18, 3, 18, 2};
// The letters' shares add up to 834, so with the blank the sum is 1000, by which averageWidthOf()
// divides. Whoever changes one share must balance it with another.
constexpr int blankShare = 166;

// Not the average that the file states: newer files count all their glyphs, which callers don't expect.
std::int32_t averageWidthOf(hb_font_t* font, std::int32_t stated)
{
    std::int64_t sum = 0;
    // Adds the advance even if the character is missing; that does no harm, because the caller
    // then drops the sum and returns the stated width. One missing letter is enough for that, as
    // in symbol fonts.
    auto add = [&](char32_t character, int share) {
        hb_codepoint_t glyph = 0;
        const bool found = hb_font_get_nominal_glyph(font, character, &glyph);
        sum += std::int64_t {hb_font_get_glyph_h_advance(font, glyph)} * share;
        return found;
    };
    if (!add(U' ', blankShare))
        return stated;
    for (std::size_t i = 0; i < letterShares.size(); ++i) {
        if (!add(U'a' + static_cast<char32_t>(i), letterShares[i]))
            return stated;
    }
    return static_cast<std::int32_t>(sum / 1000);
}

// Reads the font's tables at their fixed offsets. What a table doesn't supply keeps the default of
// Metrics or falls back to another table, so a font with few tables still gets usable values.
Typeface::Metrics metricsOf(hb_font_t* font)
{
    const Table os2(font, HB_TAG('O', 'S', '/', '2'));
    const Table hhea(font, HB_TAG('h', 'h', 'e', 'a'));
    const Table post(font, HB_TAG('p', 'o', 's', 't'));
    const std::int32_t ascender = hhea.getSigned(4);
    // The file counts the descender upwards, so it is usually negative there; the descent here
    // counts downwards.
    const std::int32_t descender = -hhea.getSigned(6);

    Typeface::Metrics result;
    // Tests for the later of the two fields, so that ascent and descent come from the same table
    // and never from a mixture.
    result.ascent = os2.holds(76) ? os2.getUnsigned(74) : ascender;
    result.descent = os2.holds(76) ? os2.getUnsigned(76) : descender;
    // The gap between lines counts from the other ascent and descent, which may be smaller.
    const std::int32_t gapUsed = result.ascent + result.descent - ascender - descender;
    // With ascent 900 and descent 250 against 800 and 200 in the other table, 150 are already
    // used; of a stated gap of 200, 50 remain. A gap of 100 would give 0, not a negative leading.
    result.externalLeading = std::max(0, hhea.getSigned(8) - gapUsed);
    result.averageWidth = averageWidthOf(font, os2.getSigned(2));
    if (const std::int32_t thickness = post.getSigned(10); thickness > 0) {
        result.strokeHeight = thickness;
        // In some bold fonts the line would touch the letters.
        result.underlineOffset = std::min(post.getSigned(8), -thickness / 2);
    }
    if (os2.getSigned(28) > 0)
        result.strikeOutOffset = os2.getSigned(28);
    return result;
}

// An empty result means that the character set doesn't name an East Asian region. Typeface::find()
// uses both the region and whether there was one.
std::optional<HanRegion> regionOf(std::uint8_t characterSet)
{
    enum : std::uint8_t { hangul = 129, johab = 130, gb2312 = 134, big5 = 136 };
    switch (characterSet) {
    case japaneseCharacterSet:
        return HanRegion::japan;
    case hangul:
    case johab:
        return HanRegion::korea;
    case gb2312:
        return HanRegion::china;
    case big5:
        return HanRegion::taiwan;
    default:
        return {};
    }
}

HanRegion regionOfUser()
{
    // The regions write some characters differently, but equally wide: pages stay the same for all users.
    enum : LocaleId { japanese = 0x11, korean = 0x12, taiwan = 0x0404, hongKong = 0x0C04, macau = 0x1404 };
    const LocaleId locale = getUserLocale();
    switch (primaryLanguage(locale)) {
    case japanese:
        return HanRegion::japan;
    case korean:
        return HanRegion::korea;
    // Chinese is told apart by the full locale, not by its language alone. Users of any other
    // language get the forms of China as well.
    default:
        return locale == taiwan || locale == hongKong || locale == macau ? HanRegion::taiwan : HanRegion::china;
    }
}

// The face may be null, in which case the description alone decides. Fixed pitch wins over all
// else. "Sans" is looked for before "Serif", so a family with both words in its name is sans.
FontGenus genusOf(std::uint8_t pitchAndFamily, const InstalledFace* face)
{
    enum : int { pitchMask = 0x03, fixedPitch = 0x01, familyMask = 0xF0, roman = 0x10, modern = 0x30 };
    const int family = pitchAndFamily & familyMask;
    const bool fixed = (pitchAndFamily & pitchMask) == fixedPitch || family == modern || (face && face->isFixedPitch());
    if (fixed)
        return FontGenus::fixed;
    auto isNamed = [&](std::u16string_view part) {
        return face && face->getFamilies()[0].find(part) != std::u16string::npos;
    };
    if (isNamed(u"Sans") || isNamed(u"Arial") || isNamed(u"Helvetica")) // new fonts say that they are roman
        return FontGenus::sans;
    return family == roman || isNamed(u"Serif") ? FontGenus::serif : FontGenus::sans;
}

} // namespace

std::shared_ptr<const ShapedWord> WordCache::find(const WordKey& key)
{
    const std::scoped_lock lock(m_lock);
    if (auto word = m_young.find(key); word != m_young.end())
        return word->second;
    // Moves the whole node to the young generation, so neither the key nor the word is copied and
    // the key still points into the word's text. The limit isn't checked here; the next insert()
    // does that.
    auto old = m_old.extract(key);
    if (old.empty())
        return nullptr;
    std::shared_ptr<const ShapedWord> result = old.mapped();
    m_youngUnits += key.text.size();
    m_young.insert(std::move(old));
    return result;
}

void WordCache::insert(const WordKey& key, std::shared_ptr<const ShapedWord> word)
{
    const std::scoped_lock lock(m_lock);
    // With 65530 units in the young half, a word of 10 would make 65540, above 65536: the young
    // half becomes the old one, the former old words go, and counting starts again. Words still
    // held by a caller live on through their shared pointer.
    if (m_youngUnits + key.text.size() > unitLimit) {
        m_old = std::exchange(m_young, {});
        m_youngUnits = 0;
    }
    // The caller's key may point to text that soon disappears, so the stored key views the word's
    // own copy. It must be made before the word is moved from.
    const WordKey kept {word->text, key.script, key.rightToLeft};
    // Another thread may have added the same word since find() missed it. Then that one stays, and
    // its units aren't counted twice.
    if (m_young.emplace(kept, std::move(word)).second)
        m_youngUnits += key.text.size();
}

// Resolves the description to a face first and then looks for a typeface with the same result, so
// different descriptions can share one. A leading "@" in the name asks for vertical text and isn't
// part of the family's name.
Typeface& Typeface::find(const FontDescription& description)
{
    const bool vertical = description.face.starts_with(u'@');
    std::u16string_view name = description.face;
    if (vertical)
        name.remove_prefix(1);

    const FontDirectory& directory = FontDirectory::get();
    FontStyle style;
    style.bold = description.weight > 550;
    style.italic = description.italic != 0;
    style.region = regionOf(description.characterSet).value_or(regionOfUser());
    style.eastAsian = regionOf(description.characterSet).has_value();
    // A preliminary genus, from the name if possible, for the search in the directory. Once the
    // face is known it is determined again, and that one goes into the key and guides the choice
    // of fallback faces.
    style.genus = guessGenus(name).value_or(genusOf(description.pitchAndFamily, nullptr));
    const SymbolFont* symbolFont = directory.hasFamily(name) ? nullptr : SymbolFont::find(name);
    const InstalledFace* face = directory.find(symbolFont ? symbolFont->substitute : name, style);
    style.genus = genusOf(description.pitchAndFamily, face);

    using Key = std::tuple<const InstalledFace*, FontStyle, bool, const SymbolFont*>;
    static std::mutex mutex;
    // The map is deliberately left on the heap, so that references to typefaces stay valid even
    // while the program exits.
    static auto& typefaces = *new std::map<Key, std::unique_ptr<Typeface>>;
    const std::scoped_lock lock(mutex);
    std::unique_ptr<Typeface>& typeface = typefaces[{face, style, vertical, symbolFont}];
    // The lock is held during construction, so two threads can't create the same typeface. If the
    // constructor throws, the entry stays null and the next call tries again.
    if (!typeface)
        typeface = std::make_unique<Typeface>(face, style, vertical, symbolFont);
    return *typeface;
}

Typeface::Typeface(const InstalledFace* face, const FontStyle& style, bool vertical, const SymbolFont* symbolFont)
    : m_face(face)
    , m_style(style)
    , m_vertical(vertical)
    , m_symbolFont(symbolFont)
{
    if (face) {
        m_metrics = metricsOf(face->getShapingFont());
        m_boxAdvance = hb_font_get_glyph_h_advance(face->getShapingFont(), 0);
    }
    // Gives number 0 to the face's glyph for missing characters, or to the box if there is no
    // face. Other methods rely on this meaning of 0. No lock is needed, as no other thread knows
    // the object yet.
    numberOf({face, 0, false});
}

// Returns the block that holds the glyph, and its place in there.
std::pair<std::size_t, GlyphNumber> Typeface::placeOf(GlyphNumber number)
{
    // Adding the first block's size makes the highest bit tell the block and the rest the place.
    // Number 0 becomes 64: block 0, place 0. Number 64 becomes 128: block 1, place 0. Number 200
    // becomes 264: block 2, which starts at 256, place 8.
    const GlyphNumber counted = number + firstBlockSize;
    const auto block = static_cast<std::size_t>(std::bit_width(counted) - std::bit_width(firstBlockSize));
    return {block, counted - (firstBlockSize << block)};
}

Typeface::Glyph Typeface::getGlyph(GlyphNumber number) const
{
    // Reading the count with acquire pairs with the release in numberOf(): whoever sees a number
    // as counted also sees its block and glyph, so the relaxed load below suffices. Unknown
    // numbers are shown as glyph 0.
    const auto [block, place] = placeOf(number < m_glyphCount.load(std::memory_order_acquire) ? number : 0);
    return m_glyphs[block].load(std::memory_order_relaxed)[place];
}

Path Typeface::getOutline(GlyphNumber number) const
{
    const Glyph glyph = getGlyph(number);
    if (glyph.face)
        return glyph.face->getOutline(glyph.index);
    Path box;
    constexpr double edge = boxWidth / 10.0;
    constexpr double top = boxWidth * 1.2;
    box.addRectangle(edge, 0, boxWidth - edge, top);
    box.addRectangle(2 * edge, edge, boxWidth - 2 * edge, top - edge);
    return box;
}

// Needs the lock.
GlyphNumber Typeface::numberOf(const Glyph& glyph)
{
    if (const auto known = m_numbers.find(glyph); known != m_numbers.end())
        return known->second;
    const GlyphNumber number = m_glyphCount.load(std::memory_order_relaxed);
    const auto [index, place] = placeOf(number);
    // When the blocks are full, further glyphs appear as the missing one instead of failing.
    if (index == m_glyphs.size())
        return 0;
    std::atomic<Glyph*>& block = m_glyphs[index];
    if (!block.load(std::memory_order_relaxed))
        block.store(new Glyph[firstBlockSize << index] {}, std::memory_order_relaxed);
    block.load(std::memory_order_relaxed)[place] = glyph;
    m_numbers.emplace(glyph, number);
    // Must come last, since it publishes the glyph to readers without the lock. If an allocation
    // above throws, the count is unchanged and the place is used for the next glyph.
    m_glyphCount.store(number + 1, std::memory_order_release);
    return number;
}

void Typeface::takeJapaneseForms(std::span<GlyphNumber> glyphs)
{
    if (m_style.eastAsian || m_style.region == HanRegion::japan)
        return;
    auto isOfFallback = [this](GlyphNumber number) {
        const InstalledFace* face = getGlyph(number).face;
        return face && face != m_face;
    };
    // Most texts need no fallback, and this test does without the lock.
    if (std::ranges::none_of(glyphs, isOfFallback))
        return;
    const std::scoped_lock lock(m_lock);
    for (GlyphNumber& number : glyphs) {
        if (!isOfFallback(number))
            continue;
        auto entry = m_japaneseForms.find(number);
        // A glyph without a Japanese form is remembered as its own replacement, so it isn't
        // searched for again.
        if (entry == m_japaneseForms.end())
            entry = m_japaneseForms.emplace(number, findJapaneseForm(number)).first;
        number = entry->second;
    }
}

// Needs the lock.
GlyphNumber Typeface::findJapaneseForm(GlyphNumber number)
{
    const Glyph glyph = getGlyph(number);
    const char32_t character = glyph.face->getCharacter(glyph.index);
    // Characters may share a glyph. One that the own face has isn't the one for which the fallback was taken.
    const bool isKnown = character && !(m_face && m_face->has(character));
    FontStyle style = m_style;
    style.region = HanRegion::japan;
    const InstalledFace* face = isKnown ? FontDirectory::get().findFor(character, style) : nullptr;
    hb_codepoint_t index = 0;
    // Without a Japanese face or glyph the old number stays, so the text never loses a character
    // here.
    if (!face || !hb_font_get_nominal_glyph(face->getShapingFont(), character, &index))
        return number;
    return numberOf({face, static_cast<std::uint16_t>(index), glyph.turned});
}

const InstalledFace* Typeface::findFaceFor(char32_t character)
{
    constexpr std::size_t mostStandIns = 0x10000; // a cache: they are found again
    if (!m_face || m_face->has(character))
        return m_face;
    {
        const std::scoped_lock lock(m_lock);
        if (const auto known = m_standIns.find(character); known != m_standIns.end())
            return known->second;
    }
    // The search runs without the lock. Two threads may look for the same character at once; the
    // first entry then stays. A search without success is remembered too.
    const InstalledFace* found = FontDirectory::get().findFor(character, m_style);
    const std::scoped_lock lock(m_lock);
    if (m_standIns.size() == mostStandIns)
        m_standIns.clear();
    m_standIns.emplace(character, found);
    return found;
}

static bool hasEach(const InstalledFace& face, std::u16string_view text)
{
    for (std::size_t i = 0; i < text.size();) {
        UChar32 c = 0;
        U16_NEXT(text.data(), i, text.size(), c);
        if (!isInvisible(static_cast<char32_t>(c)) && !face.has(static_cast<char32_t>(c)))
            return false;
    }
    return true;
}

// Returns the text with one character for each letter and its accent, as most fonts have them.
static std::u16string composeAccents(std::u16string_view text)
{
    UErrorCode error = U_ZERO_ERROR;
    // A result that doesn't fit gives an error and hence an empty string. The caller loses
    // nothing, as it only uses forms shorter than the original.
    std::u16string result(text.size() + 1, u'\0');
    const UNormalizer2* const forms = unorm2_getNFCInstance(&error);
    const std::int32_t size = unorm2_normalize(forms, text.data(), static_cast<std::int32_t>(text.size()),
        result.data(), static_cast<std::int32_t>(result.size()), &error);
    requireIcuMemory(error);
    result.resize(U_SUCCESS(error) ? static_cast<std::size_t>(size) : 0);
    return result;
}

// One face for a letter and its marks, else the letter's own.
const InstalledFace* Typeface::findFaceForAll(std::u16string_view cluster)
{
    std::u16string composed;
    auto hasAll = [&](const InstalledFace* face) {
        if (hasEach(*face, cluster))
            return true;
        if (composed.empty() && cluster.size() > 1)
            composed = composeAccents(cluster);
        // For "e" with U+0301 the composed form is the single U+00E9, so a face that has this
        // letter but not the separate accent is accepted.
        return composed.size() < cluster.size() && !composed.empty() && hasEach(*face, composed);
    };
    const InstalledFace* first = findFaceFor(characterAt(cluster, 0));
    if (!m_face || hasAll(m_face))
        return m_face;
    std::vector<const InstalledFace*> refused; // A letter can have thousands of marks.
    for (std::size_t i = 0; i < cluster.size();) {
        UChar32 c = 0;
        U16_NEXT(cluster.data(), i, cluster.size(), c);
        const InstalledFace* face = findFaceFor(static_cast<char32_t>(c));
        // Faces already tried are skipped, since testing the whole cluster again for every mark
        // would be slow.
        if (!face || face == m_face || std::ranges::count(refused, face) > 0)
            continue;
        if (hasAll(face))
            return face;
        refused.push_back(face);
    }
    return first ? first : m_face;
}

Typeface::Character Typeface::addCharacter(char16_t unit)
{
    // Must happen before the lock is taken: shaping numbers its glyphs under the same lock, which
    // can't be taken twice.
    std::vector<ShapedGlyph> glyphs = shapeAnew({std::u16string_view(&unit, 1), 0, false});
    if (unit >= 0xF020 && unit <= 0xF0FF && !glyphs.empty() && glyphs[0].glyph == 0) {
        // The code of some other symbol font that isn't installed.
        const char16_t low = unit & 0xFF;
        // For example, 0xF041 is tried again as 0x41, the letter "A".
        glyphs = shapeAnew({std::u16string_view(&low, 1), 0, false});
    }
    Character result = glyphs.empty() ? Character() : Character {glyphs[0].glyph, glyphs[0].advance};

    const std::scoped_lock lock(m_lock);
    std::atomic<Page*>& page = m_pages[unit >> 8];
    if (!page.load(std::memory_order_relaxed))
        page.store(new Page {}, std::memory_order_release);
    (*page.load(std::memory_order_relaxed))[unit & 0xFF].store(pack(result), std::memory_order_release);
    return result;
}

Typeface::Character Typeface::getCharacter(std::span<const GlyphNumber> text, std::size_t position)
{
    const GlyphNumber unit = text[position];
    // The first half of a pair already stands for the whole character. The second gets the blank's
    // glyph without width, so every position has a glyph and the widths still add up.
    if (U16_IS_TRAIL(unit) && position > 0 && U16_IS_LEAD(text[position - 1]))
        return {getCharacter(u' ').glyph, 0};
    if (!U16_IS_LEAD(unit) || position + 1 == text.size() || !U16_IS_TRAIL(text[position + 1]))
        return getCharacter(static_cast<char16_t>(unit));
    const char16_t pair[] = {static_cast<char16_t>(unit), static_cast<char16_t>(text[position + 1])};
    const std::shared_ptr<const ShapedWord> word = shapeWord({std::u16string_view(pair, 2), USCRIPT_COMMON, false});
    return word->glyphs.empty() ? Character() : Character {word->glyphs[0].glyph, word->glyphs[0].advance};
}

bool Typeface::drawsAlone(std::u16string_view text)
{
    char16_t mark = 0;
    for (const char16_t unit : text) {
        if (!standsAlone(unit))
            return false;
        mark = isQuotationMark(unit) ? unit : mark;
    }
    // A mark as wide as the em may be narrowed by shapeStretch() when letters are near, so its
    // width depends on the text. Narrower marks are the same everywhere.
    return mark == 0 || getCharacter(mark).advance != designUnits;
}

std::shared_ptr<const ShapedWord> Typeface::shapeWord(const WordKey& key)
{
    std::shared_ptr<const ShapedWord> word = m_words.find(key);
    if (!word) {
        // Shaped outside the cache's lock; if that throws, nothing is kept and the next request
        // tries again.
        word = std::make_shared<ShapedWord>(ShapedWord {std::u16string(key.text), shapeAnew(key)});
        m_words.insert(key, word);
    }
    return word;
}

std::vector<ShapedGlyph> Typeface::shapeAnew(const WordKey& key)
{
    if (!m_symbolFont)
        return shapeUnicode(key);
    std::u16string text;
    std::vector<std::uint16_t> origins; // the position in the key's text for each unit of `text`
    for (std::size_t i = 0; i < key.text.size(); ++i) {
        const std::u16string symbol = m_symbolFont->toUnicode(key.text[i]);
        text += symbol.empty() ? key.text.substr(i, 1) : symbol;
        // One unit can become several. If the first gives two and the second one, the origins are
        // 0, 0, 1, and a glyph at position 2 is traced back to unit 1 of the key.
        origins.resize(text.size(), static_cast<std::uint16_t>(i));
    }
    std::vector<ShapedGlyph> glyphs = shapeUnicode({text, key.script, key.rightToLeft});
    for (ShapedGlyph& glyph : glyphs)
        glyph.cluster = origins[glyph.cluster];
    return glyphs;
}

std::vector<ShapedGlyph> Typeface::shapeUnicode(const WordKey& key)
{
    std::vector<ShapedGlyph> result;
    for (std::size_t start = 0; start < key.text.size();) {
        std::size_t end = endOfCluster(key.text, start);
        const InstalledFace* face = findFaceForAll(key.text.substr(start, end - start));
        // Extends the stretch as long as the next cluster needs the same face. A mark at this
        // place is the rest of a cluster that was cut off, and joining it would undo the limit: a
        // letter with 500 marks is shaped as 200, 200 and 101 units.
        while (end < key.text.size() && !isMark(static_cast<UChar32>(characterAt(key.text, end)))) {
            const std::size_t next = endOfCluster(key.text, end);
            if (findFaceForAll(key.text.substr(end, next - end)) != face)
                break;
            end = next;
        }
        if (face) {
            shapeStretch(*face, key, start, end, result);
        } else {
            // The face is null only if the typeface has none at all, so every cluster becomes one
            // box.
            for (std::size_t i = start; i < end; i = endOfCluster(key.text, i)) {
                const bool shows = !isInvisible(characterAt(key.text, i));
                result.push_back({0, static_cast<std::uint16_t>(i), shows ? m_boxAdvance : 0, 0, 0});
            }
        }
        start = end;
    }
    return result;
}

void Typeface::shapeStretch(
    const InstalledFace& face, const WordKey& key, std::size_t start, std::size_t end, std::vector<ShapedGlyph>& out)
{
    // Each buffer uses them, and exit() would have HarfBuzz destroy them while other threads still shape texts.
    [[gnu::used]] static hb_unicode_funcs_t* const kept = hb_unicode_funcs_reference(hb_unicode_funcs_get_default());
    hb_font_t* font = face.getShapingFont();
    const Buffer buffer(hb_buffer_create());
    // HarfBuzz gets the whole text and the range within it. It thus sees the neighbours, which
    // matters for joined scripts such as Arabic, and its clusters are positions in the whole text.
    hb_buffer_add_utf16(buffer.get(), reinterpret_cast<const std::uint16_t*>(key.text.data()),
        static_cast<int>(key.text.size()), static_cast<unsigned>(start), static_cast<int>(end - start));
    hb_buffer_set_direction(buffer.get(), key.rightToLeft ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
    // No language: the user's must not change how wide a text is.
    const char* scriptName = uscript_getShortName(static_cast<UScriptCode>(key.script));
    hb_buffer_set_script(buffer.get(), scriptName ? hb_script_from_string(scriptName, -1) : HB_SCRIPT_COMMON);

    constexpr unsigned all = HB_FEATURE_GLOBAL_END;
    constexpr hb_feature_t plainLetters[] = {{HB_TAG('k', 'e', 'r', 'n'), 0, 0, all},
        {HB_TAG('l', 'i', 'g', 'a'), 0, 0, all}, {HB_TAG('c', 'l', 'i', 'g'), 0, 0, all},
        {HB_TAG('v', 'e', 'r', 't'), 1, 0, all}};
    std::span<const hb_feature_t> features = plainLetters;
    // Vertical text is shaped horizontally too, so HarfBuzz wouldn't choose vertical forms by
    // itself; the fourth feature asks for them.
    if (!m_vertical)
        features = features.first(3);
    // Complex scripts need their ligatures and kerning, so the three that switch these off are
    // dropped. What remains is the vertical feature, or nothing in horizontal text.
    if (getScriptProperties(key.script).complex)
        features = features.subspan(3);
    // Quotation marks of Chinese fonts fill a square, which is too wide in words of other languages.
    std::vector<hb_feature_t> withMarks;
    auto isHan = [](char16_t unit) { return uscript_hasScript(unit, USCRIPT_HAN) != 0; };
    for (std::size_t i = start; i < end; ++i) {
        if (!isQuotationMark(key.text[i]))
            continue;
        const bool isApostrophe = key.text[i] == apostrophe && i > 0 && !isHan(key.text[i - 1]);
        // An apostrophe after a letter, as in "it’s", is narrowed even beside Han characters.
        // Other marks are narrowed only if the whole text has no Han character and at least one
        // letter or digit.
        if (!isApostrophe && (std::ranges::any_of(key.text, isHan) || std::ranges::none_of(key.text, u_isalnum)))
            continue;
        if (withMarks.empty())
            withMarks.assign(features.begin(), features.end());
        withMarks.push_back({HB_TAG('p', 'w', 'i', 'd'), 1, static_cast<unsigned>(i), static_cast<unsigned>(i + 1)});
        // Set again after each addition, because the vector may have moved its elements.
        features = withMarks;
    }
    const bool isShaped =
        hb_shape_full(font, buffer.get(), features.data(), static_cast<unsigned>(features.size()), nullptr);
    if (!isShaped || !hb_buffer_allocation_successful(buffer.get()))
        throw std::bad_alloc(); // A word is kept for all reports, so it must not lack letters.
    // HarfBuzz returns right-to-left glyphs in the order in which they are drawn from the left;
    // callers expect logical order.
    if (key.rightToLeft)
        hb_buffer_reverse(buffer.get());

    unsigned count = 0;
    const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(buffer.get(), &count);
    const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer.get(), &count);
    const std::scoped_lock lock(m_lock);
    for (unsigned i = 0; i < count; ++i) {
        const char32_t character = characterAt(key.text, infos[i].cluster);
        Glyph glyph {&face, static_cast<std::uint16_t>(infos[i].codepoint), m_vertical && isUpright(character)};
        std::int32_t advance = positions[i].x_advance;
        // A control or joiner that the font lacks must not show as a missing character, so it
        // becomes a blank without width.
        if (glyph.index == 0 && isInvisible(character)) {
            hb_codepoint_t blank = 0;
            hb_font_get_nominal_glyph(font, U' ', &blank);
            glyph = {&face, static_cast<std::uint16_t>(blank), false};
            advance = 0;
        } else if (glyph.index == 0) {
            // Uses the own face's missing glyph, not the fallback's, so that it has number 0 and
            // looks the same for every character that no face has.
            glyph = {m_face, 0, false};
            advance = m_boxAdvance;
        } else if (glyph.turned && advance != 0) {
            // Vertical advances count upwards and are therefore negative. Marks without an advance
            // are left out, as they would otherwise push the text apart.
            advance = std::abs(hb_font_get_glyph_v_advance(font, glyph.index));
        }
        out.push_back({numberOf(glyph), static_cast<std::uint16_t>(infos[i].cluster), advance, positions[i].x_offset,
            positions[i].y_offset});
    }
}

} // namespace plat
