/*
 * Builds a complete CFF table from drawn outlines, for faces whose own tables a PDF can't use.
 * Each outline becomes a charstring with relative coordinates, and the charstrings and the
 * dictionaries are packed into indexes. The top dictionary holds the positions of parts that
 * follow it, so makeOutlineFont first measures it with placeholder offsets and then writes it with
 * the real ones. This works because offsets have a fixed length.
 */
#include "platform/pdf/OutlineFont.h"

#include "platform/drawing/FontDirectory.h"

#include <hb-ot.h>

namespace plat {

namespace {

constexpr double unitsPerEm = 1000; // what a CFF table means by default

void addNumber(std::string& out, std::size_t value, std::size_t size)
{
    for (std::size_t i = size; i-- > 0;)
        out += static_cast<char>(value >> 8 * i);
}

// As dictionaries and charstrings have them.
void addInteger(std::string& out, std::int32_t value)
{
    constexpr std::int32_t longestOfOne = 107, longestOfTwo = 1131;
    const std::int32_t size = std::abs(value);
    // Small numbers take one byte: -107 to 107 become 32 to 246. Up to 1131 they take two, with
    // separate first bytes for each sign: 500 - 108 = 392 gives 248 136, and -500 gives 252 136.
    // The rest is stored in 16 bits behind a 28, which both dictionaries and charstrings
    // understand, and is clamped to that range.
    if (size <= longestOfOne) {
        addNumber(out, static_cast<std::size_t>(value + 139), 1);
    } else if (size <= longestOfTwo) {
        addNumber(out, static_cast<std::size_t>((value > 0 ? 247 : 251) * 256 + size - 108), 2);
    } else {
        addNumber(out, 28, 1);
        addNumber(out, static_cast<std::uint16_t>(std::clamp(value, INT16_MIN, INT16_MAX)), 2);
    }
}

// An entry of a dictionary whose value is known later has the same length in any case.
void addOffset(std::string& out, std::size_t offset)
{
    addNumber(out, 29, 1);
    addNumber(out, offset, 4);
}

void addOperator(std::string& out, std::initializer_list<std::uint8_t> code) { out.append(code.begin(), code.end()); }

std::string makeIndex(std::span<const std::string> items)
{
    constexpr std::size_t offsetSize = 4;
    std::string index;
    addNumber(index, items.size(), 2);
    // An empty index consists of its count alone, without an offset size or offsets.
    if (items.empty())
        return index;
    addNumber(index, offsetSize, 1);
    // Offsets count from the byte before the data, so the first is 1. "Adobe" and "Identity" give
    // 1, 6 and 14.
    std::size_t offset = 1;
    addNumber(index, offset, offsetSize);
    for (const std::string& item : items)
        addNumber(index, offset += item.size(), offsetSize);
    for (const std::string& item : items)
        index += item;
    return index;
}

std::string makeCharstring(const Path& outline)
{
    enum : std::uint8_t { lineTo = 5, curveTo = 8, end = 14, moveTo = 21 };
    std::string code;
    std::int32_t lastX = 0;
    std::int32_t lastY = 0;
    auto next = outline.points.begin();
    auto addPoints = [&](int count, std::uint8_t operation) {
        for (; count > 0; --count, ++next) {
            // The positions are rounded before the differences are taken, so errors don't add up
            // along the outline. Positions 0.4, 0.8 and 1.2 give steps of 0, 1 and 0 and end at 1,
            // while rounded steps of 0.4 would never leave 0.
            const auto x = static_cast<std::int32_t>(std::lround(next->x * unitsPerEm / designUnits));
            const auto y = static_cast<std::int32_t>(std::lround(next->y * unitsPerEm / designUnits));
            addInteger(code, x - std::exchange(lastX, x));
            addInteger(code, y - std::exchange(lastY, y));
        }
        addOperator(code, {operation});
    };
    // The points are consumed in step with the operations: one for a move or a line, three for a
    // curve and none for a close. A glyph without an outline is just the end operator.
    for (const Path::Step step : outline.steps) {
        switch (step) {
        case Path::Step::move:
            addPoints(1, moveTo);
            break;
        case Path::Step::line:
            addPoints(1, lineTo);
            break;
        case Path::Step::curve:
            addPoints(3, curveTo);
            break;
        case Path::Step::close: // the next figure or the end implies it
            break;
        }
    }
    addOperator(code, {end});
    return code;
}

} // namespace

bool needsOutlineFont(const InstalledFace& face)
{
    hb_font_t* font = face.getShapingFont();
    unsigned axisCount = 0;
    // Only the number of coordinates matters here. It is 0 when none are set on the font.
    hb_font_get_var_coords_normalized(font, &axisCount);
    // For a missing table HarfBuzz returns an empty blob, so the length decides.
    hb_blob_t* table = hb_face_reference_table(hb_font_get_face(font), HB_TAG('C', 'F', 'F', '2'));
    const bool hasNewerOutlines = hb_blob_get_length(table) > 0;
    hb_blob_destroy(table);
    return hasNewerOutlines || axisCount > 0;
}

std::string makeOutlineFont(const InstalledFace& face, std::span<const std::uint16_t> glyphs)
{
    std::vector<std::string> charstrings;
    // The order of the list becomes the order of the charstrings, and thereby the glyph index and
    // the CID.
    for (const std::uint16_t glyph : glyphs)
        charstrings.push_back(makeCharstring(face.getOutline(glyph)));
    const std::string outlines = makeIndex(charstrings);

    const std::string names[] = {"Outlines"};
    const std::string strings[] = {"Adobe", "Identity"};
    // The numbers 0 to 390 belong to the standard strings of CFF. "Adobe" is therefore 391 and
    // "Identity" 392.
    constexpr std::int32_t firstOwnString = 391;
    std::string start;
    addNumber(start, 0x01000404, 4); // version 1.0, a header of 4 bytes, offsets of 4 bytes
    start += makeIndex(names);
    const std::string behindDictionary = makeIndex(strings) + makeIndex({});

    std::string charset; // one range of CIDs from 1 on, as glyph 0 is implied
    addNumber(charset, 2, 1);
    addNumber(charset, 1, 2);
    // The number of CIDs after the first in the range: three glyphs give 1, for CIDs 1 and 2.
    addNumber(charset, std::max<std::size_t>(glyphs.size(), 2) - 2, 2);
    std::string selection; // all glyphs belong to the first and only private dictionary
    addNumber(selection, 3, 1);
    addNumber(selection, 1, 2);
    // Two bytes for the first glyph of the range and one for its dictionary, both 0. The glyph
    // count behind them closes the range.
    addNumber(selection, 0, 3);
    addNumber(selection, glyphs.size(), 2);
    std::string privateDictionary;
    addInteger(privateDictionary, 0);
    addOperator(privateDictionary, {20}); // the default width, since the PDF has the widths

    auto makeFontList = [&](std::size_t privateStart) {
        std::string dictionary;
        addInteger(dictionary, static_cast<std::int32_t>(privateDictionary.size()));
        addOffset(dictionary, privateStart);
        addOperator(dictionary, {18});
        return makeIndex({&dictionary, 1});
    };
    auto makeDictionary = [&](std::size_t next) {
        std::string dictionary;
        // The entry that makes the font CID-keyed has to be the first in the dictionary.
        for (const std::int32_t value : {firstOwnString, firstOwnString + 1, 0})
            addInteger(dictionary, value);
        addOperator(dictionary, {12, 30});
        addOffset(dictionary, glyphs.size());
        addOperator(dictionary, {12, 34}); // the number of CIDs
        // Each part starts where the one before it ends. The calls must therefore follow the order
        // in which the parts are joined at the end.
        auto addPart = [&](std::size_t size, std::initializer_list<std::uint8_t> code) {
            addOffset(dictionary, std::exchange(next, next + size));
            addOperator(dictionary, code);
        };
        addPart(charset.size(), {15});
        addPart(selection.size(), {12, 37});
        addPart(outlines.size(), {17});
        addPart(makeFontList(0).size(), {12, 36});
        return makeIndex({&dictionary, 1});
    };
    // The dictionary made with 0 is as long as the final one, because addOffset always writes five
    // bytes. Writing an offset with addInteger would break this.
    const std::size_t partsStart = start.size() + makeDictionary(0).size() + behindDictionary.size();
    const std::size_t privateStart =
        partsStart + charset.size() + selection.size() + outlines.size() + makeFontList(0).size();
    return start + makeDictionary(partsStart) + behindDictionary + charset + selection + outlines
        + makeFontList(privateStart) + privateDictionary;
}

} // namespace plat
