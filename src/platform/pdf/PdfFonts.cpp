/*
 * Gives out codes while text is being shown, and embeds the fonts once all of it is known.
 * select() chooses the font, findOther() answers what the quick path of find() can't, and
 * addCode() picks the face, the code and the width. At the end finish() cuts each face down to its
 * used glyphs and writes a font dictionary for each of its widths. The glyphs of a subset are in
 * the order of PdfFace::codes, one for each entry, so the loops over both must advance together.
 */
#include "platform/pdf/PdfFonts.h"

#include "platform/drawing/Typeface.h"
#include "platform/locale/SymbolFonts.h"
#include "platform/pdf/FontSubset.h"
#include "platform/pictures/ConvertedPictures.h"

namespace plat {

namespace {

constexpr std::uint16_t lastPossibleCode = 0xFFFF;
constexpr std::string_view identityOrdering = "/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>";

// Codes are written raw into literal strings, so we skip those with a byte that would need escaping.
bool needsEscaping(std::uint16_t code)
{
    // As the low byte '(' rules out 0x0028, as the high byte all of 0x2800 to 0x28FF. A raw
    // carriage return would be read as a line feed.
    auto isSpecial = [](int byte) { return byte == '(' || byte == ')' || byte == '\\' || byte == '\r'; };
    return isSpecial(code >> 8) || isSpecial(code & 0xFF);
}

// A PDF lists widths by CID. In a CFF font all codes of a glyph have the same CID, and so share a width.
std::uint16_t widthKey(const PdfFace& face, std::uint16_t glyph, std::uint16_t code)
{
    return face.isCompact ? glyph : code;
}

// A character map with one entry for each code of the face. `addValue` writes what the n-th code maps to.
template <typename AddValue>
PdfText makeMap(const PdfFace& face, std::string_view heading, std::string_view entryKind, AddValue addValue)
{
    constexpr std::size_t entriesPerBlock = 100;
    PdfText map;
    map << "/CIDInit/ProcSet findresource begin\n12 dict begin\nbegincmap\n"
        << heading << "\n1 begincodespacerange\n<0000><FFFF>\nendcodespacerange\n";
    std::size_t index = 0;
    for (const auto& [key, code] : face.codes) {
        // A block states its length in advance: 250 codes make blocks of 100, 100 and 50.
        if (index % entriesPerBlock == 0)
            map << std::min(face.codes.size() - index, entriesPerBlock) << "begin" << entryKind << "\n";
        map.addHex(std::u16string(1, code)) << " ";
        addValue(map, index++, key.second);
        map << "\n";
        // The index has moved on and now counts finished entries, so this closes full blocks as
        // well as a shorter last one.
        if (index % entriesPerBlock == 0 || index == face.codes.size())
            map << "end" << entryKind << "\n";
    }
    map << "endcmap\nCMapName currentdict/CMap defineresource pop\nend\nend\n";
    return map;
}

// Documents with the same glyphs have the same maps.
PdfObject addMap(PdfFile& file, std::string_view entries, const PdfText& map)
{
    static RecentResults<std::string> recent;
    const auto source = std::as_bytes(std::span(map.view()));
    std::shared_ptr<const std::string> compressed = recent.find(source);
    if (!compressed) {
        // Copied, because the result of compress() lasts only until its next call, while this one
        // is kept for later documents.
        compressed = std::make_shared<const std::string>(file.compress(map.view(), PdfFile::Compression::fast));
        recent.add(source, {}, compressed, compressed->size());
    }
    return file.addCompressedStream(entries, *compressed);
}

PdfObject writeTextMap(PdfFile& file, const PdfFace& face)
{
    const PdfText map = makeMap(face,
        "/CIDSystemInfo<</Registry(Adobe)/Ordering(UCS)/Supplement 0>>def\n/CMapName/Adobe-Identity-UCS def\n"
        "/CMapType 2 def",
        "bfchar", [](PdfText& out, std::size_t, std::u16string_view text) {
            constexpr std::size_t longestText = 64; // readers refuse very long entries
            // A glyph without text still needs a value and gets one zero unit. The length is
            // given, since the view would otherwise end before the zero.
            out.addHex(text.empty() ? std::u16string_view(u"\0", 1) : text.substr(0, longestText));
        });
    return addMap(file, "", map);
}

// TrueType fonts take the code as their CID, and have a table from CIDs to glyphs.
PdfObject writeGlyphTable(PdfFile& file, const PdfFace& face, const FontSubset& subset)
{
    // Two bytes for each code from 0 to the last, high byte first: glyph 0x0102 for code 3 goes
    // into bytes 6 and 7. Codes that were skipped keep glyph 0.
    std::string table(2 * (face.lastCode + std::size_t {1}), '\0');
    auto glyph = subset.glyphs.begin();
    for (const auto& [key, code] : face.codes) {
        table[2 * code] = static_cast<char>(*glyph >> 8);
        table[2 * code + 1] = static_cast<char>(*glyph++);
    }
    constexpr std::size_t worthCompressing = 512; // in bytes; each stream has a fixed cost
    return file.addStream(
        "", table, table.size() < worthCompressing ? PdfFile::Compression::none : PdfFile::Compression::fast);
}

// CFF fonts have no such table, so their encoding maps codes to CIDs.
PdfObject writeEncoding(PdfFile& file, const PdfFace& face, const FontSubset& subset)
{
    PdfText heading, entries;
    // The name here and the one in the stream's dictionary below have to agree.
    heading << identityOrdering << "def\n/CMapName/" << subset.name << "-H def\n/CMapType 1 def";
    entries << "/Type/CMap/CMapName/" << subset.name << "-H" << identityOrdering;
    // What a code maps to is the glyph's number in the subset, found by the position of the entry.
    const PdfText map = makeMap(face, heading.view(), "cidchar",
        [&](PdfText& out, std::size_t index, std::u16string_view) { out << subset.glyphs[index]; });
    return addMap(file, entries.view(), map);
}

PdfObject writeDescriptor(PdfFile& file, const PdfFace& face, const FontSubset& subset)
{
    // A TrueType file needs its length before compression, a CFF font the kind of its data.
    const std::string entries =
        face.isCompact ? "/Subtype/CIDFontType0C" : "/Length1 " + std::to_string(subset.bytes.size());
    // Built in a text of its own, because the font stream is written to the file as a separate
    // object in the meantime.
    PdfText descriptor;
    descriptor << "<</Type/FontDescriptor/FontName/" << subset.name << "/Flags 4/ItalicAngle 0/StemV 80/FontBBox[";
    for (const std::int32_t edge : subset.bounds)
        descriptor << edge;
    descriptor << "]/Ascent " << subset.ascent << "/Descent " << subset.descent << "/CapHeight " << subset.ascent
               << (face.isCompact ? "/FontFile3 " : "/FontFile2 ")
               << file.addCompressedStream(entries, subset.compressed) << ">>";
    return file.add(descriptor.view());
}

// Six capitals that tell a subset from others of the face.
std::string tagOf(const FontSubset& subset)
{
    std::string tag;
    // The letters are the hash's digits to base 26, lowest first, so equal subsets get equal tags.
    // A hash of 27 gives BBAAAA.
    for (std::size_t hash = std::hash<std::string>()(subset.bytes); tag.size() < 6; hash /= 26)
        tag += static_cast<char>('A' + hash % 26);
    return tag;
}

// The headings of all invoices need the same glyphs. Returns null when the font can't be cut.
std::shared_ptr<const FontSubset> cutFont(
    PdfFile& file, const InstalledFace& face, std::span<const std::uint16_t> glyphs)
{
    static RecentResults<FontSubset> recent;
    const auto source = std::as_bytes(glyphs);
    const auto address = reinterpret_cast<std::uintptr_t>(&face); // faces stay as long as the process
    // The glyph numbers alone don't tell faces apart, so the address of the face is part of the
    // key, split into two halves.
    const RecentResults<FontSubset>::Options options {
        static_cast<std::int32_t>(address), static_cast<std::int32_t>(address >> 32)};
    if (std::shared_ptr<const FontSubset> known = recent.find(source, options))
        return known;
    std::optional<FontSubset> made = FontSubset::create(face, glyphs);
    // A failure isn't remembered, so the next document with these glyphs tries again.
    if (!made)
        return nullptr;
    made->name = tagOf(*made) + "+" + made->name;
    // Stored with the subset, so a later document that finds it saves the compression as well as
    // the cutting.
    made->compressed = file.compress(made->bytes, PdfFile::Compression::fast);
    auto subset = std::make_shared<const FontSubset>(*std::move(made));
    recent.add(source, options, subset, subset->bytes.size() + subset->compressed.size());
    return subset;
}

} // namespace

void PdfFonts::select(const std::shared_ptr<Font>& font)
{
    if (m_selected && m_selected->font == font)
        return;
    // The entries of a map stay in place, so the pointer survives the selection of further fonts.
    m_selected = &m_known[font.get()];
    // Holding the font keeps its address from being reused by another one, which would then find
    // these codes.
    if (!m_selected->font)
        m_selected->font = font;
}

const PdfCode& PdfFonts::findOther(GlyphNumber glyph, std::u16string_view text, std::int32_t width)
{
    std::vector<Usual>& usual = m_selected->usual;
    // Growing may move the entries, which ends references that were returned for earlier glyphs.
    usual.resize(std::max(usual.size(), glyph + std::size_t {1}));
    // The first single character takes the quick place of the glyph. If glyph 5 was first shown
    // for A and then stands for a Greek Alpha, the second pair goes to the others.
    if (text.size() == 1 && usual[glyph].unit < 0) {
        usual[glyph] = {text[0], addCode(glyph, text, width)};
        return usual[glyph].code;
    }
    auto [entry, isNew] = m_selected->others.try_emplace({glyph, std::u16string(text)});
    // A glyph without a face is entered as well, with a null font, so it is looked up only once.
    if (isNew)
        entry->second = addCode(glyph, text, width);
    return entry->second;
}

PdfCode PdfFonts::addCode(GlyphNumber number, std::u16string_view text, std::int32_t width)
{
    const Font& source = *m_selected->font;
    const Typeface::Glyph glyph = source.getTypeface().getGlyph(number);
    if (!glyph.face)
        return {};
    std::u16string symbol;
    if (text.size() == 1) {
        if (const Typeface::Character plain = source.getTypeface().getCharacter(text[0]); plain.glyph == number) {
            // The first occurrence may be stretched by justification; most others won't be.
            width = source.toDeviceWidth(plain.advance);
            if (const SymbolFont* symbolFont = source.getTypeface().getSymbolFont())
                symbol = symbolFont->toUnicode(text[0]);
        }
    }

    PdfFace& face = findFace(*glyph.face);
    // The pair may be there already, from another size of the face. Its code is then used again,
    // and only the width is looked up for this size.
    auto [entry, isNew] = face.codes.try_emplace({glyph.index, symbol.empty() ? std::u16string(text) : symbol});
    if (isNew) {
        // After 0x27 this passes over both brackets and stops at 0x2A. It can't run past the end,
        // since findFace() returns only faces with codes left and 0xFFFF needs no escaping. Code 0
        // is never given out.
        while (needsEscaping(++face.lastCode)) { }
        entry->second = face.lastCode;
    }
    PdfFont& font = findFont(face, source.getEmWidth());
    const std::size_t key = widthKey(face, glyph.index, entry->second);
    // Doubling keeps the number of moves low when codes come one by one. Places in between are
    // marked as having no width.
    if (key >= font.widths.size())
        font.widths.resize(std::max(key + 1, 2 * font.widths.size()), PdfFont::noWidth);
    // The first width stays, since a reader knows only one for each key. The caller gets that
    // width back, which may differ from the one it passed.
    if (font.widths[key] == PdfFont::noWidth)
        font.widths[key] = width;
    return {&font, font.widths[key], entry->second, glyph.turned};
}

// A face whose codes are used up is embedded a second time.
PdfFace& PdfFonts::findFace(const InstalledFace& installed)
{
    auto found = std::ranges::find_if(
        m_faces, [&](const PdfFace& face) { return face.installed == &installed && face.lastCode < lastPossibleCode; });
    // A deque doesn't move its elements when it grows at the end, so the pointers to faces and
    // fonts in PdfFont and PdfCode stay valid.
    return found != m_faces.end() ? *found
                                  : m_faces.emplace_back(PdfFace {&installed, FontSubset::isCompact(installed)});
}

PdfFont& PdfFonts::findFont(PdfFace& face, double emWidth)
{
    auto found = std::ranges::find_if(
        m_fonts, [&](const PdfFont& font) { return font.face == &face && font.emWidth == emWidth; });
    // The object number is reserved at once, so pages can name the font long before writeFace()
    // writes it.
    return found != m_fonts.end() ? *found : m_fonts.emplace_back(PdfFont {&face, emWidth, m_file.reserve()});
}

void PdfFonts::writeFace(const PdfFace& face)
{
    std::vector<std::uint16_t> glyphs;
    // A glyph that stands for several texts is listed once for each, which keeps this list in step
    // with the codes.
    for (const auto& [key, code] : face.codes)
        glyphs.push_back(key.first);
    const std::shared_ptr<const FontSubset> subset = cutFont(m_file, *face.installed, glyphs);
    // The objects reserved for the fonts of this face would stay unwritten, so the whole file
    // counts as failed.
    if (!subset)
        return m_file.setFailed();

    PdfText shared; // by the fonts of all sizes
    // The maps, the glyph table and the descriptor are written as objects while this text grows.
    // It ends inside the descendant font, which the loop below completes for each size.
    shared << "<</Type/Font/Subtype/Type0/BaseFont/" << subset->name << "/ToUnicode " << writeTextMap(m_file, face);
    if (face.isCompact)
        shared << "/Encoding " << writeEncoding(m_file, face, *subset) << "/DescendantFonts[<</Subtype/CIDFontType0";
    else
        shared << "/Encoding/Identity-H/DescendantFonts[<</Subtype/CIDFontType2/CIDToGIDMap "
               << writeGlyphTable(m_file, face, *subset);
    shared << "/Type/Font/BaseFont/" << subset->name << identityOrdering << "/FontDescriptor "
           << writeDescriptor(m_file, face, *subset);

    for (const PdfFont& font : m_fonts) {
        if (font.face != &face)
            continue;
        PdfText dictionary;
        dictionary << shared.view() << "/W[";
        auto glyph = subset->glyphs.begin();
        for (const auto& [key, code] : face.codes) {
            const std::size_t place = widthKey(face, key.first, code);
            // A code may have been used only at another size, and then this font has no width for
            // it. At an em width of 50 units, a width of 25 is written as 500 thousandths.
            if (place < font.widths.size() && font.widths[place] != PdfFont::noWidth)
                dictionary << (face.isCompact ? *glyph : code) << "[" << font.widths[place] * 1000.0 / font.emWidth
                           << "]";
            // Advances for codes without a width too, or the later ones would get the wrong glyph.
            ++glyph;
        }
        // Closes the widths, the descendant font, the array around it and the font itself.
        m_file.write(font.object, (dictionary << "]>>]>>").view());
    }
}

void PdfFonts::finish(PdfObject dictionary)
{
    // Has to wait until all text is shown, since a code that is added later would be missing from
    // the subset and the maps.
    for (const PdfFace& face : m_faces)
        writeFace(face);
    PdfText names;
    names << "<<";
    // These are the names that PdfContent::startString() writes before Tf, such as /R12 for object
    // 12.
    for (const PdfFont& font : m_fonts)
        names.addName(font.object) << font.object;
    m_file.write(dictionary, (names << ">>").view());
}

} // namespace plat
