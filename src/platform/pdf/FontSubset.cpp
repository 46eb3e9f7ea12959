/*
 * Cuts a face down to the glyphs that a document uses and gathers the name and metrics that
 * describe it in a PDF. FontSubset::create takes one of two paths: makeOutlineFont redraws the
 * faces that need it, and HarfBuzz subsets the others from a face reduced to its drawing tables.
 * Both paths renumber the glyphs and record the new indices in the order of the request. A CFF
 * result is the bare table, in which CIDs and glyph indices must agree. When HarfBuzz or the
 * change of the charset fails, create returns nothing.
 */
#include "platform/pdf/FontSubset.h"

#include "platform/drawing/FontDirectory.h"
#include "platform/pdf/OutlineFont.h"

#include <hb-ot.h>
#include <hb-subset.h>

namespace plat {

namespace {

constexpr hb_tag_t compactTable = HB_TAG('C', 'F', 'F', ' ');

template <typename T, void destroy(T*)>
struct Destroy {
    void operator()(T* object) const { destroy(object); }
};
template <typename T, void destroy(T*)>
using Owned = std::unique_ptr<T, Destroy<T, destroy>>;

// The tables that a PDF reader draws with. Without the others, HarfBuzz is done in a third of the time.
hb_blob_t* referenceDrawingTable(hb_face_t*, hb_tag_t tag, void* whole)
{
    static constexpr hb_tag_t drawn[] = {compactTable, HB_TAG('c', 'v', 't', ' '), HB_TAG('f', 'p', 'g', 'm'),
        HB_TAG('g', 'l', 'y', 'f'), HB_TAG('h', 'e', 'a', 'd'), HB_TAG('h', 'h', 'e', 'a'), HB_TAG('h', 'm', 't', 'x'),
        HB_TAG('l', 'o', 'c', 'a'), HB_TAG('m', 'a', 'x', 'p'), HB_TAG('p', 'r', 'e', 'p')};
    return std::ranges::count(drawn, tag) > 0 ? hb_face_reference_table(static_cast<hb_face_t*>(whole), tag) : nullptr;
}

// Takes over the caller's reference and releases it after copying. An empty blob, which HarfBuzz
// gives for a table that the face lacks, becomes an empty string.
std::string takeBytes(hb_blob_t* reference)
{
    const Owned<hb_blob_t, hb_blob_destroy> blob(reference);
    unsigned length = 0;
    const char* bytes = hb_blob_get_data(blob.get(), &length);
    return length == 0 ? std::string() : std::string(bytes, length);
}

// Font files are big-endian. Bytes beyond the end read as 0.
std::uint32_t readNumber(std::string_view bytes, std::size_t at, std::size_t size)
{
    std::uint32_t value = 0;
    // The bytes 01 F4 give 1 * 256 + 244 = 500. Without the cast, a byte from 0x80 on could be
    // negative and set all higher bits.
    for (std::size_t i = at; i < at + size; ++i)
        value = value << 8 | (i < bytes.size() ? static_cast<std::uint8_t>(bytes[i]) : 0);
    return value;
}

void writeNumber(std::string& bytes, std::size_t at, std::size_t size, std::size_t value)
{
    // Writing at the end of the string appends to it, which is how the new charset gets its place.
    bytes.resize(std::max(bytes.size(), at + size));
    for (std::size_t i = size; i-- > 0; value >>= 8)
        bytes[at + i] = static_cast<char>(value);
}

// Returns where the data of the CFF INDEX structure at that position starts and ends.
std::pair<std::size_t, std::size_t> findIndexData(std::string_view table, std::size_t at)
{
    const std::size_t count = readNumber(table, at, 2);
    const std::size_t offsetSize = readNumber(table, at + 2, 1);
    // The count takes two bytes and the offset size one. There is one more offset than items, and
    // offsets count from the byte before the data. With one item of 8 bytes and offsets of one
    // byte, these are 1 and 9, so the data runs from at + 5 to at + 13. The index must not be
    // empty, as an empty one ends after its count.
    const std::size_t data = at + 3 + (count + 1) * offsetSize;
    return {data, data + readNumber(table, data - offsetSize, offsetSize) - 1};
}

// A PDF selects the glyphs of a CID-keyed CFF table through the table's charset, and those of other CFF tables by
// index. This gives a CID-keyed table the identity charset, so that both kinds are addressed alike.
bool makeCidsGlyphIndices(std::string& table, std::size_t glyphCount)
{
    enum : std::uint32_t {
        escape = 12,
        charsetOperator = 15,
        lastOperator = 21,
        shortInteger = 28,
        longInteger = 29,
        real = 30,
        firstTwoByteInteger = 247,
        cidOperator = escape << 8 | 30,
    };
    // The third byte of the table is the length of the header, behind which the name index starts.
    // The index of top dictionaries follows it directly.
    const std::size_t names = readNumber(table, 2, 1);
    auto [at, end] = findIndexData(table, findIndexData(table, names).second); // the top dictionary
    bool isCidKeyed = false;
    // Operands precede their operator, so this keeps the position of the latest one for the moment
    // when the charset operator turns up.
    std::size_t operand = at;
    while (at < std::min(end, table.size())) {
        const std::uint32_t first = readNumber(table, at, 1);
        if (first == charsetOperator && isCidKeyed) {
            // The offset is overwritten in place. Only the five-byte form has room for any value,
            // and a longer entry would move everything behind it and invalidate the other offsets.
            if (readNumber(table, operand, 1) != longInteger)
                return false;
            constexpr std::size_t rangeFormat = 2;
            const std::size_t charset = table.size();
            writeNumber(table, operand + 1, 4, charset);
            writeNumber(table, charset, 1, rangeFormat);
            writeNumber(table, charset + 1, 2, 1); // one range from CID 1, as glyph 0 is implied
            // The range stores how many CIDs follow its first. Five glyphs give 3, for CIDs 1 to
            // 4. The maximum keeps a table with glyph 0 alone from wrapping around below zero.
            writeNumber(table, charset + 3, 2, std::max<std::size_t>(glyphCount, 2) - 2);
            table += '\0'; // Some readers reject a charset that ends with the table.
            return true;
        }
        if (first <= lastOperator) {
            isCidKeyed = isCidKeyed || readNumber(table, at, 2) == cidOperator;
            at += first == escape ? 2 : 1;
            continue;
        }
        operand = at;
        // Operands must be skipped by their exact length, since their bytes can look like
        // operators.
        at += first == shortInteger ? 3 : first == longInteger ? 5 : first >= firstTwoByteInteger ? 2 : 1;
        // A real number is packed in half bytes and ends with the half byte F, which is always the
        // lower half of the last byte: 0.5 can be 1E A5 FF.
        for (bool isOpen = first == real; isOpen && at < table.size(); ++at)
            isOpen = (table[at] & 0x0F) != 0x0F;
    }
    // Without the CID operator, glyphs are already selected by index. A CID-keyed table that gets
    // here has no charset entry to redirect.
    return !isCidKeyed;
}

void describe(hb_face_t* face, FontSubset& subset)
{
    char name[64] = {};
    unsigned length = sizeof name;
    hb_ot_name_get_utf8(face, HB_OT_NAME_ID_POSTSCRIPT_NAME, HB_LANGUAGE_INVALID, &length, name);
    // Bytes outside ASCII are negative where char is signed, and std::isalnum must not get them,
    // so the sign is tested first. "My Font_2" becomes "MyFont2".
    std::ranges::copy_if(std::string_view(name), std::back_inserter(subset.name),
        [](char c) { return c == '-' || (c > 0 && std::isalnum(c)); });

    auto read = [&](std::string_view table, std::size_t at) {
        // The values are signed, as descenders and left bounds are often negative. With 2048 units
        // per em, -512 becomes -250.
        auto value = static_cast<std::int16_t>(readNumber(table, at, 2));
        return mulDiv(value, 1000, static_cast<std::int32_t>(hb_face_get_upem(face)));
    };
    constexpr std::size_t boundsOffset = 36;
    constexpr std::size_t ascenderOffset = 4;
    const std::string header = takeBytes(hb_face_reference_table(face, HB_TAG('h', 'e', 'a', 'd')));
    for (std::size_t i = 0; i < subset.bounds.size(); ++i)
        subset.bounds[i] = read(header, boundsOffset + 2 * i);
    const std::string horizontal = takeBytes(hb_face_reference_table(face, HB_TAG('h', 'h', 'e', 'a')));
    subset.ascent = read(horizontal, ascenderOffset);
    subset.descent = read(horizontal, ascenderOffset + 2);
}

} // namespace

// The glyphs come in ascending order, each as often as it has codes.
static FontSubset drawSubset(const InstalledFace& installed, std::span<const std::uint16_t> glyphs)
{
    FontSubset subset;
    describe(hb_font_get_face(installed.getShapingFont()), subset);
    // makeOutlineFont needs glyph 0 in front. Comparing with the last glyph is enough to drop
    // repetitions because the input is sorted: 5, 5, 9 draws 0, 5, 9 and gives the indices 1, 1,
    // 2.
    std::vector<std::uint16_t> drawn {0};
    for (const std::uint16_t glyph : glyphs) {
        if (glyph != drawn.back())
            drawn.push_back(glyph);
        subset.glyphs.push_back(static_cast<std::uint16_t>(drawn.size() - 1));
    }
    subset.bytes = makeOutlineFont(installed, drawn);
    return subset;
}

bool FontSubset::isCompact(const InstalledFace& face)
{
    // Redrawn faces always become CFF tables, whatever format their own outlines have.
    if (needsOutlineFont(face))
        return true;
    const Owned<hb_blob_t, hb_blob_destroy> table(
        hb_face_reference_table(hb_font_get_face(face.getShapingFont()), compactTable));
    return hb_blob_get_length(table.get()) > 0;
}

std::optional<FontSubset> FontSubset::create(const InstalledFace& installed, std::span<const std::uint16_t> glyphs)
{
    if (needsOutlineFont(installed))
        return drawSubset(installed, glyphs);
    const Owned<hb_subset_input_t, hb_subset_input_destroy> input(hb_subset_input_create_or_fail());
    if (!input)
        throw std::bad_alloc();
    hb_subset_input_set_flags(input.get(), HB_SUBSET_FLAGS_NO_HINTING | HB_SUBSET_FLAGS_NOTDEF_OUTLINE);
    for (const std::uint16_t glyph : glyphs)
        hb_set_add(hb_subset_input_glyph_set(input.get()), glyph);
    // hb_set_add reports no failure. The set remembers it, so one test after the loop is enough.
    if (!hb_set_allocation_successful(hb_subset_input_glyph_set(input.get())))
        throw std::bad_alloc();

    hb_face_t* whole = hb_font_get_face(installed.getShapingFont());
    // The new face borrows the whole one without a reference of its own and asks it for tables
    // while the plan is made and executed.
    const Owned<hb_face_t, hb_face_destroy> drawn(hb_face_create_for_tables(referenceDrawingTable, whole, nullptr));
    const Owned<hb_subset_plan_t, hb_subset_plan_destroy> plan(hb_subset_plan_create_or_fail(drawn.get(), input.get()));
    const Owned<hb_face_t, hb_face_destroy> face(plan ? hb_subset_plan_execute_or_fail(plan.get()) : nullptr);
    if (!face)
        return std::nullopt;

    FontSubset subset;
    // The name has to come from the whole face, since the reduced one doesn't pass on the name
    // table.
    describe(whole, subset);
    // The map belongs to the plan, which therefore has to outlive the lookups. Composite glyphs
    // bring their parts along, so the new indices can't be found by counting the requested glyphs.
    const hb_map_t* newIndices = hb_subset_plan_old_to_new_glyph_mapping(plan.get());
    for (const std::uint16_t glyph : glyphs)
        subset.glyphs.push_back(hb_map_has(newIndices, glyph) ? hb_map_get(newIndices, glyph) : 0);
    const bool hasCompactTable = isCompact(installed);
    subset.bytes = takeBytes(
        hasCompactTable ? hb_face_reference_table(face.get(), compactTable) : hb_face_reference_blob(face.get()));
    if (subset.bytes.empty())
        throw std::bad_alloc();
    // The population counts each glyph of the subset once, including glyph 0, whereas the list of
    // requested glyphs can have repetitions.
    if (hasCompactTable && !makeCidsGlyphIndices(subset.bytes, hb_map_get_population(newIndices)))
        return std::nullopt;
    return subset;
}

} // namespace plat
