/*
 * Lists the installed fonts by way of fontconfig, chooses a face for a name, a style or a
 * character, and opens it for shaping with HarfBuzz and for drawing with cairo. The directory is
 * built once: usable patterns become faces, sorted by how many characters they have and indexed by
 * family name in small letters, and substitutes are added for names that aren't installed. Both
 * searches, by name and by character, try families in a fixed order and leave the choice within a
 * family to findFamily. A face reads its file only when first needed, and shaping and drawing
 * share those bytes. Lack of memory is thrown and not remembered, so a later call can succeed.
 */
#include "platform/drawing/FontDirectory.h"

#include "platform/files/File.h"
#include "platform/files/Text.h"

#include <cairo-ft.h>
#include <cerrno>
#include <filesystem>
#include <hb-ot.h>
#include <unicode/uchar.h>
#include <unicode/uscript.h>

namespace plat {

namespace {

using CharacterSet = std::unique_ptr<hb_set_t, decltype([](hb_set_t* set) { hb_set_destroy(set); })>;

// Letters of the substitute have the same widths, so lines break where their author saw them break.
struct Substitute {
    // In the spelling that the list of names shows; for searching it is put into small letters.
    std::u16string_view name;
    std::u16string_view installed; // in small letters
};
constexpr Substitute substitutes[] = {
    {u"Arial", u"liberation sans"},
    {u"Arial Narrow", u"liberation sans narrow"},
    {u"Helvetica", u"liberation sans"},
    {u"Times New Roman", u"liberation serif"},
    {u"Times", u"liberation serif"},
    {u"Courier New", u"liberation mono"},
    {u"Courier", u"liberation mono"},
    {u"Calibri", u"carlito"},
    {u"Cambria", u"caladea"},
    {u"Georgia", u"gelasio"},
    {u"MS Gothic", u"noto sans mono cjk jp"},
    {u"ＭＳ ゴシック", u"noto sans mono cjk jp"},
    {u"MS PGothic", u"noto sans cjk jp"},
    {u"ＭＳ Ｐゴシック", u"noto sans cjk jp"},
    {u"MS UI Gothic", u"noto sans cjk jp"},
    {u"Meiryo", u"noto sans cjk jp"},
    {u"メイリオ", u"noto sans cjk jp"},
    {u"Yu Gothic", u"noto sans cjk jp"},
    {u"游ゴシック", u"noto sans cjk jp"},
    {u"MS Mincho", u"noto serif cjk jp"},
    {u"ＭＳ 明朝", u"noto serif cjk jp"},
    {u"MS PMincho", u"noto serif cjk jp"},
    {u"ＭＳ Ｐ明朝", u"noto serif cjk jp"},
    {u"Yu Mincho", u"noto serif cjk jp"},
    {u"游明朝", u"noto serif cjk jp"},
    {u"SimSun", u"noto serif cjk sc"},
    {u"宋体", u"noto serif cjk sc"},
    {u"NSimSun", u"noto serif cjk sc"},
    {u"新宋体", u"noto serif cjk sc"},
    {u"SimHei", u"noto sans cjk sc"},
    {u"黑体", u"noto sans cjk sc"},
    {u"Microsoft YaHei", u"noto sans cjk sc"},
    {u"微软雅黑", u"noto sans cjk sc"},
    {u"MingLiU", u"noto serif cjk tc"},
    {u"細明體", u"noto serif cjk tc"},
    {u"PMingLiU", u"noto serif cjk tc"},
    {u"新細明體", u"noto serif cjk tc"},
    {u"Microsoft JhengHei", u"noto sans cjk tc"},
    {u"微軟正黑體", u"noto sans cjk tc"},
    {u"Batang", u"noto serif cjk kr"},
    {u"바탕", u"noto serif cjk kr"},
    {u"Gulim", u"noto sans cjk kr"},
    {u"굴림", u"noto sans cjk kr"},
    {u"Dotum", u"noto sans cjk kr"},
    {u"돋움", u"noto sans cjk kr"},
    {u"Malgun Gothic", u"noto sans cjk kr"},
    {u"맑은 고딕", u"noto sans cjk kr"},
};

// By genus, then by region.
constexpr std::u16string_view plainFamilies[] = {u"liberation sans", u"liberation serif", u"liberation mono"};
// The genus of a FontStyle picks the row and its region the column, by their numeric values. A
// change to the order of either enumeration must be repeated here, and for the genus in the two
// lists with one family each.
constexpr std::u16string_view hanFamilies[][4] = {
    {u"noto sans cjk jp", u"noto sans cjk sc", u"noto sans cjk tc", u"noto sans cjk kr"},
    {u"noto serif cjk jp", u"noto serif cjk sc", u"noto serif cjk tc", u"noto serif cjk kr"},
    {u"noto sans mono cjk jp", u"noto sans mono cjk sc", u"noto sans mono cjk tc", u"noto sans mono cjk kr"},
};

// For letters that the plain ones lack, such as those of Vietnamese and Kazakh, and for accents without a letter.
constexpr std::u16string_view letterFamilies[] = {u"noto sans", u"noto serif", u"noto sans mono"};

// Has signs such as ♭, ★ and Ⅲ in their own width. In East Asian fonts they fill a square.
constexpr std::u16string_view signFamily = u"dejavu sans";

// For scripts that several installed families have, of which the largest may be a decorative one.
constexpr std::pair<UScriptCode, std::u16string_view> preferredFamilies[] = {
    {USCRIPT_THAI, u"noto sans thai"},
    {USCRIPT_DEVANAGARI, u"noto sans devanagari"},
};

// Signs of ambiguous width, such as ★, don't count as wide.
bool isWide(UChar32 character)
{
    const int width = u_getIntPropertyValue(character, UCHAR_EAST_ASIAN_WIDTH);
    return width == U_EA_WIDE || width == U_EA_FULLWIDTH;
}

// Ⅲ belongs to the Latin script and not to the common one, so it is recognised by its category, a
// number made of letters.
bool isNarrowSign(UChar32 character)
{
    return (uscript_hasScript(character, USCRIPT_COMMON) || u_charType(character) == U_LETTER_NUMBER)
        && !isWide(character);
}

// Accents are marks and not letters, and take the script of the letter before them, so they are
// tested by range first. Full-width forms such as Ａ are excluded, which leaves them to the East
// Asian families.
bool isWesternLetter(UChar32 character)
{
    constexpr UScriptCode scripts[] = {USCRIPT_LATIN, USCRIPT_GREEK, USCRIPT_CYRILLIC};
    constexpr UChar32 firstAccent = 0x300, lastAccent = 0x36F;
    if (character >= firstAccent && character <= lastAccent)
        return true;
    return u_isalpha(character) && !isWide(character)
        && std::ranges::any_of(scripts, [=](UScriptCode script) { return uscript_hasScript(character, script); });
}

// Fontconfig leaves the value alone if the pattern lacks the property, so `otherwise` remains.
int getInteger(FcPattern* pattern, const char* property, int otherwise)
{
    int value = otherwise;
    FcPatternGetInteger(pattern, property, 0, &value);
    return value;
}

// Fontconfig's booleans have a third value for "don't care". Like a missing property, it counts as
// false here.
bool getFlag(FcPattern* pattern, const char* property)
{
    FcBool value = FcFalse;
    return FcPatternGetBool(pattern, property, 0, &value) == FcResultMatch && value == FcTrue;
}

// Outlines in a file with tables, which both shaping and drawing can read. A variable font is listed once as a whole,
// which has no weight of its own, and then by its named instances.
bool isUsable(FcPattern* pattern)
{
    // The constructor of InstalledFace reads family, file and characters without checking again,
    // so a pattern that lacks one of them must be refused here.
    FcChar8* format = nullptr;
    FcChar8* family = nullptr;
    FcChar8* file = nullptr;
    FcCharSet* characters = nullptr;
    return getFlag(pattern, FC_SCALABLE) && getFlag(pattern, FC_OUTLINE) && !getFlag(pattern, FC_COLOR)
        && !getFlag(pattern, FC_VARIABLE) && FcPatternGetString(pattern, FC_FONTFORMAT, 0, &format) == FcResultMatch
        && (std::strcmp(reinterpret_cast<char*>(format), "TrueType") == 0
            || std::strcmp(reinterpret_cast<char*>(format), "CFF") == 0)
        && FcPatternGetString(pattern, FC_FAMILY, 0, &family) == FcResultMatch
        && FcPatternGetString(pattern, FC_FILE, 0, &file) == FcResultMatch
        && FcPatternGetCharSet(pattern, FC_CHARSET, 0, &characters) == FcResultMatch;
}

// FreeType wants the opening and closing of faces in one library to be serialised. The caller gets
// the lock along with the library and must hold it until it is done with both.
FT_Library getFreeType(std::unique_lock<std::mutex>& lock)
{
    static std::mutex mutex;
    static FT_Library library = [] {
        FT_Library made = nullptr;
        if (FT_Init_FreeType(&made) != 0)
            throw std::bad_alloc();
        return made;
    }();
    lock = std::unique_lock(mutex);
    return library;
}

} // namespace

// Weights are converted to the scale of OpenType, where 400 is regular and 700 bold, as findFamily
// and needsEmboldening expect. Fonts with two widths, one double the other, count as fixed pitch
// too. The index also carries the number of a named instance in its upper 16 bits, and is passed
// on unchanged.
InstalledFace::InstalledFace(FcPattern* pattern)
    : m_index(getInteger(pattern, FC_INDEX, 0))
    , m_weight(FcWeightToOpenType(getInteger(pattern, FC_WEIGHT, FC_WEIGHT_NORMAL)))
    , m_stretch(getInteger(pattern, FC_WIDTH, FC_WIDTH_NORMAL))
    , m_italic(getInteger(pattern, FC_SLANT, FC_SLANT_ROMAN) != FC_SLANT_ROMAN)
    , m_fixedPitch(getInteger(pattern, FC_SPACING, FC_PROPORTIONAL) >= FC_DUAL)
    , m_symbol(getFlag(pattern, FC_SYMBOL))
{
    FcChar8* text = nullptr;
    // A font may give its family in several languages. It can be found by each of them, and the
    // first one is shown in lists.
    for (int i = 0; FcPatternGetString(pattern, FC_FAMILY, i, &text) == FcResultMatch; ++i)
        m_families.push_back(fromUtf8(reinterpret_cast<char*>(text)));
    FcPatternGetString(pattern, FC_FILE, 0, &text);
    m_file = reinterpret_cast<char*>(text);
    FcCharSet* characters = nullptr;
    FcPatternGetCharSet(pattern, FC_CHARSET, 0, &characters);
    // The pattern goes when the directory's constructor frees its configuration, so the face needs
    // a hold of its own on the set.
    m_characters.reset(FcCharSetCopy(characters));
    m_characterCount = FcCharSetCount(characters);
}

// A semibold face of weight 600 already passes for bold, while a medium one of 500 is made bolder.
bool InstalledFace::needsEmboldening(const FontStyle& style) const
{
    constexpr std::int32_t heaviestPlainWeight = 550;
    return style.bold && m_weight <= heaviestPlainWeight;
}

// Works in one direction only: an italic face that stands in for an upright one stays italic.
bool InstalledFace::needsSlanting(const FontStyle& style) const { return style.italic && !m_italic; }

// Who overwrites a file that is mapped into memory ends this process. That isn't done with the largest fonts, which
// come with the system, so only those are mapped.
static hb_blob_t* readFontFile(const std::string& path)
{
    // This is 16 MiB. If the size can't be found out, file_size returns the largest number, so the
    // path goes to HarfBuzz, which then reports the failure.
    constexpr std::uintmax_t largestCopy = 16 << 20;
    std::error_code unknown;
    if (std::filesystem::file_size(path, unknown) > largestCopy)
        return hb_blob_create_from_file_or_fail(path.c_str());
    auto content = std::make_unique<std::string>();
    if (const FileError error = readFile(fromUtf8(path), *content); error.failed()) {
        errno = error.systemError;
        return nullptr;
    }
    // From here on the blob owns the string and deletes it through the callback. HarfBuzz calls
    // that also when it can't make a blob, so nothing is left to free here.
    std::string* const kept = content.release();
    return hb_blob_create_or_fail(kept->data(), static_cast<unsigned>(kept->size()), HB_MEMORY_MODE_READONLY, kept,
        [](void* text) { delete static_cast<std::string*>(text); });
}

// Returns null for a file that can't be read, and keeps to that answer. Too little memory or too
// many open files may pass, so these throw, and std::call_once then counts the attempt as not
// made.
hb_blob_t* InstalledFace::getContent() const
{
    std::call_once(m_read, [this] {
        // An old value left by some other call would otherwise look like a reason to throw.
        errno = 0;
        m_content = readFontFile(m_file);
        if (!m_content && (errno == ENOMEM || errno == EMFILE || errno == ENFILE))
            throw std::bad_alloc(); // then the next call tries again
    });
    return m_content;
}

// Returns null if the file can't be read or holds no glyphs. The other methods that use this font
// don't check for that: they rely on findFamily, which passes over such faces.
hb_font_t* InstalledFace::getShapingFont() const
{
    std::call_once(m_opened, [this] {
        if (!getContent())
            return;
        hb_face_t* face = hb_face_create(getContent(), static_cast<unsigned>(m_index));
        if (face == hb_face_get_empty())
            throw std::bad_alloc();
        // HarfBuzz makes a face even of bytes that aren't a font. It shows by having no glyphs.
        hb_font_t* font = hb_face_get_glyph_count(face) > 0 ? hb_font_create(face) : nullptr;
        hb_face_destroy(face);
        if (font == hb_font_get_empty())
            throw std::bad_alloc();
        if (font) {
            hb_ot_font_set_funcs(font);
            // With one scale for all faces, advances and outlines come in the same design units,
            // whatever units the file uses. After that the font is made immutable, so that threads
            // can share it.
            hb_font_set_scale(font, designUnits, designUnits);
            hb_font_make_immutable(font);
        }
        m_shapingFont = font;
    });
    return m_shapingFont;
}

// There are up to four drawing faces, for plain, bold, slanted and both. Each has an FT_Face of
// its own, since the synthesis is a setting of the cairo face and would otherwise change the other
// variants too.
cairo_font_face_t* InstalledFace::getDrawingFace(bool embolden, bool slant) const
{
    const std::scoped_lock lock(m_drawingLock);
    cairo_font_face_t*& result = m_drawingFaces[embolden][slant];
    // One for which cairo once lacked memory is of no use any more. It isn't freed, as another thread may have it.
    if (result && cairo_font_face_status(result) == CAIRO_STATUS_SUCCESS)
        return result;
    // `result` refers to the entry in the table. It stays null until a face is complete, so after
    // a failure the next call starts afresh.
    result = nullptr;

    if (!getContent())
        return nullptr;
    unsigned length = 0;
    const char* const bytes = hb_blob_get_data(getContent(), &length);
    std::unique_lock<std::mutex> libraryLock;
    FT_Library library = getFreeType(libraryLock);
    FT_Face face = nullptr;
    // FreeType doesn't copy the bytes, so the content must stay in memory as long as the face is
    // open.
    const FT_Error error = FT_New_Memory_Face(library, reinterpret_cast<const FT_Byte*>(bytes), length, m_index, &face);
    if (error == FT_Err_Out_Of_Memory)
        throw std::bad_alloc();
    if (error != 0)
        return nullptr;
    // Cairo doesn't take over the FT_Face. It stays open for as long as the drawing face may be
    // used, and is closed here only if cairo fails. Hinting is off to match the advances used in
    // measuring.
    cairo_font_face_t* made = cairo_ft_font_face_create_for_ft_face(face, FT_LOAD_NO_HINTING);
    if (cairo_font_face_status(made) != CAIRO_STATUS_SUCCESS) {
        FT_Done_Face(face);
        throw std::bad_alloc();
    }
    result = made;
    if (embolden)
        cairo_ft_font_face_set_synthesize(result, CAIRO_FT_SYNTHESIZE_BOLD);
    if (slant)
        cairo_ft_font_face_set_synthesize(result, CAIRO_FT_SYNTHESIZE_OBLIQUE);
    return result;
}

// The first call builds a table from glyph to character for the whole face, and later ones only
// look into it. Returns 0 for a glyph that no character leads to directly, such as most ligatures,
// and for numbers beyond the last glyph.
char32_t InstalledFace::getCharacter(std::uint16_t glyph) const
{
    std::call_once(m_charactersFound, [this] {
        hb_face_t* face = hb_font_get_face(getShapingFont());
        m_characterOfGlyph.resize(hb_face_get_glyph_count(face));
        const CharacterSet characters(hb_set_create());
        hb_face_collect_unicodes(face, characters.get());
        // This start value makes hb_set_next begin with the first member. Characters come in
        // ascending order and the first one keeps the glyph, so if U+0020 and U+00A0 share one, it
        // counts as U+0020.
        hb_codepoint_t character = HB_SET_VALUE_INVALID;
        while (hb_set_next(characters.get(), &character)) {
            hb_codepoint_t found = 0;
            if (hb_font_get_nominal_glyph(getShapingFont(), character, &found) && found < m_characterOfGlyph.size()
                && m_characterOfGlyph[found] == 0)
                m_characterOfGlyph[found] = character;
        }
        // A set that ran out of memory just lacks members, so it has to be asked. Throwing here
        // lets the next call fill the table again.
        if (!hb_set_allocation_successful(characters.get()))
            throw std::bad_alloc();
    });
    return glyph < m_characterOfGlyph.size() ? m_characterOfGlyph[glyph] : 0;
}

namespace {

// What HarfBuzz draws an outline into. No exception may pass through it.
struct Outline {
    using Functions = hb_draw_funcs_t;
    using State = hb_draw_state_t;

    // An exception can't cross HarfBuzz's C code, so lack of memory is only noted. getOutline
    // throws once HarfBuzz has returned.
    static void extend(void* outline, auto add) noexcept
    {
        auto& extended = *static_cast<Outline*>(outline);
        try {
            add(extended.path);
        } catch (const std::bad_alloc&) {
            extended.lacksMemory = true;
        }
    }
    static void moveTo(Functions*, void* outline, State*, float x, float y, void*)
    {
        extend(outline, [&](Path& path) { path.moveTo({x, y}); });
    }
    static void lineTo(Functions*, void* outline, State*, float x, float y, void*)
    {
        extend(outline, [&](Path& path) { path.lineTo({x, y}); });
    }
    static void curveTo(
        Functions*, void* outline, State*, float x1, float y1, float x2, float y2, float x, float y, void*)
    {
        extend(outline, [&](Path& path) { path.curveTo({x1, y1}, {x2, y2}, {x, y}); });
    }
    static void close(Functions*, void* outline, State*, void*)
    {
        extend(outline, [](Path& path) { path.close(); });
    }

    // No function is set for quadratic curves, as in TrueType outlines: HarfBuzz then turns them
    // into cubic ones and calls curveTo.
    static Functions* makeFunctions()
    {
        Functions* made = hb_draw_funcs_create();
        if (hb_draw_funcs_is_immutable(made)) // the one that stands for none
            throw std::bad_alloc();
        hb_draw_funcs_set_move_to_func(made, moveTo, nullptr, nullptr);
        hb_draw_funcs_set_line_to_func(made, lineTo, nullptr, nullptr);
        hb_draw_funcs_set_cubic_to_func(made, curveTo, nullptr, nullptr);
        hb_draw_funcs_set_close_path_func(made, close, nullptr, nullptr);
        hb_draw_funcs_make_immutable(made);
        return made;
    }

    Path path;
    bool lacksMemory = false;
};

} // namespace

// Gives points in design units with y upwards, as the shaping font is scaled to them.
// Font::getOutline brings them to the size of the font.
Path InstalledFace::getOutline(std::uint16_t glyph) const
{
    static hb_draw_funcs_t* const functions = Outline::makeFunctions();
    Outline outline;
    outline.path.winding = true;
    hb_font_get_glyph_shape(getShapingFont(), glyph, functions, &outline);
    if (outline.lacksMemory)
        throw std::bad_alloc();
    return std::move(outline.path);
}

// Given as a fraction of the em, so that Font::getTurnedPlace only has to multiply by its em width
// and height.
PathPoint InstalledFace::getVerticalOrigin(std::uint16_t glyph) const
{
    hb_position_t x = 0;
    hb_position_t y = 0;
    hb_font_get_glyph_v_origin(getShapingFont(), glyph, &x, &y);
    return {static_cast<double>(x) / designUnits, static_cast<double>(y) / designUnits};
}

static std::atomic<FontList> listOfOther = nullptr;

// Takes effect only before the first call of FontDirectory::get, which settles for good whose
// directory is used.
void useFontList(FontList list) { listOfOther = list; }

const FontDirectory& FontDirectory::get()
{
    // Never destroyed: fonts may outlive whatever else ends at exit.
    static const FontDirectory& directory = listOfOther ? listOfOther.load()() : *new FontDirectory;
    return directory;
}

// Returns a configuration of our own, so that nobody else's calls of fontconfig meet ours.
static FcConfig* loadFontConfiguration()
{
    // FcInitLoadConfigAndFonts also reads the descriptions of all rules, which takes as long as the rules themselves.
    FcConfig* config = FcConfigCreate();
    if (!config)
        return nullptr;
    // Without a name fontconfig reads its default settings. Both steps must succeed; a half-loaded
    // configuration is destroyed before the fallback makes a new one.
    if (FcConfigParseAndLoad(config, nullptr, FcTrue) && FcConfigBuildFonts(config))
        return config;
    FcConfigDestroy(config);
    return FcInitLoadConfigAndFonts(); // It knows what to do on a machine without settings.
}

// The configuration is needed only in here. Faces copy what they want from its patterns, and it is
// freed at the end.
FontDirectory::FontDirectory()
{
    const std::unique_ptr<FcConfig, decltype([](FcConfig* loaded) { FcConfigDestroy(loaded); })> config(
        loadFontConfiguration());
    if (!config) // This is read once, so without memory the next call tries again.
        throw std::bad_alloc();
    if (FcFontSet* fonts = FcConfigGetFonts(config.get(), FcSetSystem)) {
        for (FcPattern* pattern : std::span(fonts->fonts, static_cast<std::size_t>(fonts->nfont))) {
            if (isUsable(pattern))
                m_faces.push_back(std::make_unique<InstalledFace>(pattern));
        }
    }

    // The order matters later: findFor takes the first face that has a character, and findFamily
    // keeps the earlier of two equally near ones, so faces with more characters win. File and
    // index settle ties, so the result doesn't depend on the order in which fontconfig lists the
    // fonts.
    std::ranges::sort(m_faces, [](const auto& a, const auto& b) {
        if (a->getCharacterCount() != b->getCharacterCount())
            return a->getCharacterCount() > b->getCharacterCount();
        const int order = a->getFile().compare(b->getFile());
        return order != 0 ? order < 0 : a->getIndex() < b->getIndex();
    });
    for (const auto& face : m_faces) {
        for (const std::u16string& family : face->getFamilies())
            m_families[toLower(family)].push_back(face.get());
        m_names.emplace(face->getFamilies()[0]);
    }
    // emplace leaves an existing entry alone, so a font that is really installed is never
    // replaced. With Liberation Sans but no Arial, "arial" gets the same faces as "liberation
    // sans", and Arial appears among the names.
    for (const Substitute& substitute : substitutes) {
        auto installed = m_families.find(substitute.installed);
        if (installed != m_families.end() && m_families.emplace(toLower(substitute.name), installed->second).second)
            m_names.emplace(substitute.name);
    }
}

std::map<std::u16string, const InstalledFace*> FontDirectory::getNames() const
{
    std::map<std::u16string, const InstalledFace*> faces;
    // Each name was entered in m_families in small letters by the constructor, so `at` finds it.
    // The first face of a family is the one with the most characters.
    for (const std::u16string& name : m_names)
        faces.emplace(name, m_families.at(toLower(name)).front());
    return faces;
}

// Expects the name in small letters. With `needed` other than 0, only faces that have this
// character count. Returns null if the family is unknown or none of its faces will do.
const InstalledFace* FontDirectory::findFamily(std::u16string_view name, const FontStyle& style, char32_t needed) const
{
    auto family = m_families.find(name);
    if (family == m_families.end())
        return nullptr;
    const InstalledFace* best = nullptr;
    int bestDistance = 0;
    for (const InstalledFace* face : family->second) {
        if (needed && !face->has(needed))
            continue;
        // If bold italic is wanted, a regular italic is 300 away and an upright bold 500, so the
        // italic is taken and can be emboldened. A width of 75 instead of 100 adds 250.
        const int distance = std::abs(face->getWeight() - (style.bold ? 700 : 400))
            + std::abs(face->getStretch() - 100) * 10 + (face->isItalic() != style.italic ? 500 : 0);
        // Asking for the shaping font may read the file, so it comes last and only for a face that
        // would win. One that can't be opened is passed over.
        if ((!best || distance < bestDistance) && face->getShapingFont()) {
            best = face;
            bestDistance = distance;
        }
    }
    return best;
}

// Goes from the name asked for to the East Asian family of the region, if the style wants one,
// then to the plain family of the genus, and at last to whatever has the letter a. Null means that
// not even that was found.
const InstalledFace* FontDirectory::find(std::u16string_view name, const FontStyle& style) const
{
    if (const InstalledFace* face = findFamily(toLower(name), style))
        return face;
    auto genus = static_cast<int>(style.genus);
    if (style.eastAsian) {
        if (const InstalledFace* face = findFamily(hanFamilies[genus][static_cast<int>(style.region)], style))
            return face;
    }
    if (const InstalledFace* face = findFamily(plainFamilies[genus], style))
        return face;
    return findFor(U'a', style);
}

bool FontDirectory::hasFamily(std::u16string_view name) const { return m_families.contains(toLower(name)); }

// Looks for a face for one character that the chosen font lacks, going from the families closest
// in style to any installed one.
const InstalledFace* FontDirectory::findFor(char32_t character, const FontStyle& style) const
{
    auto genus = static_cast<int>(style.genus);
    if (const InstalledFace* face = findFamily(plainFamilies[genus], style, character))
        return face;
    if (isWesternLetter(static_cast<UChar32>(character))) {
        if (const InstalledFace* face = findFamily(letterFamilies[genus], style, character))
            return face;
    }
    // Skipped for East Asian styles, whose signs should come from the East Asian family below and
    // fill a square.
    if (!style.eastAsian && isNarrowSign(static_cast<UChar32>(character))) {
        if (const InstalledFace* face = findFamily(signFamily, style, character))
            return face;
    }
    if (const InstalledFace* face = findFamily(hanFamilies[genus][static_cast<int>(style.region)], style, character))
        return face;
    for (auto [script, family] : preferredFamilies) {
        if (!uscript_hasScript(static_cast<UChar32>(character), script))
            continue;
        if (const InstalledFace* face = findFamily(family, style, character))
            return face;
    }
    // The face with the most characters decides only the family. findFamily then picks the member
    // nearest in weight, width and slant that has the character too. If none of them can be
    // opened, the search goes on with the next face.
    for (const auto& face : m_faces) {
        if (face->has(character) && !face->isSymbol()) {
            if (const InstalledFace* nearest = findFamily(toLower(face->getFamilies()[0]), style, character))
                return nearest;
        }
    }
    return nullptr;
}

} // namespace plat
