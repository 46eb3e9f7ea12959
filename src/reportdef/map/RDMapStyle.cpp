/*
 * Describes the stored form of a map's style as tables of fields, and stores, loads and dumps the
 * style through them. A style takes up to two records: a common one, which includes the map type,
 * and one with the values of that type. The common record must come first, because the type read
 * from it selects the layout of the second. An unknown type has only the common record.
 */
#include "reportdef/map/RDMapStyle.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/report/RDRecordFields.h"

namespace {

using Style = RDMapStyle;
using Symbol = RDMapSymbolStyle;
using Font = MapSymbolFont;

// Puts the path to the symbol style in front of the given members: &Symbol::font and &Font::bold
// lead to symbolStyle.font.bold.
template <auto... members>
constexpr KTRecordField ofSymbol(const char* name)
{
    return storedInside<&Style::symbolStyle, members...>(name);
}

// A low and a high half of 32 bits each.
constexpr KTRecordKind fontSizeKind {
    [](KTRecordArchive& archive, const void* size) { return archive.storeBlock(size, sizeof(Font::size)); },
    [](KTRecordArchive& archive, void* size) { return archive.loadBlock(size, sizeof(Font::size)); },
    &dumpAny<std::int64_t>,
};

// The map type belongs here because findTypeLayout needs it before the second record can be read.
constexpr KTRecordField commonFields[] = {
    stored<&Style::mapType, std::uint16_t>("mapType"),
    stored<&Style::title>("title"),
    stored<&Style::legendLayout, std::uint16_t>("legendLayout"),
    stored<&Style::isLegendShown>("legendShown"),
    stored<&Style::legendTitle>("legendTitle"),
    stored<&Style::legendSubtitle>("legendSubtitle"),
    stored<&Style::option>("option"),
    stored<&Style::usesLegendTitles>("usesLegendTitles"),
};
constexpr KTRecordField rangedFields[] = {
    stored<&Style::rangeDistribution, std::uint16_t>("distribution"),
    stored<&Style::rangeCount>("rangeCount"),
    stored<&Style::allowsEmptyRanges>("allowsEmptyRanges"),
    stored<&Style::firstRangeColour>("firstColour"),
    stored<&Style::lastRangeColour>("lastColour"),
};
constexpr KTRecordField dotDensityFields[] = {stored<&Style::dotSize, std::uint16_t>("dotSize")};
// The font size brings its own kind and address function, because it is stored as a block and not
// like the plain members around it.
constexpr KTRecordField graduatedFields[] = {
    ofSymbol<&Symbol::bitmapColour>("bitmapColour"),
    ofSymbol<&Symbol::bitmapName>("bitmapName"),
    ofSymbol<&Symbol::bitmapOverridesColour>("bitmapOverridesColour"),
    ofSymbol<&Symbol::bitmapSize>("bitmapSize"),
    ofSymbol<&Symbol::isBitmapTransparent>("bitmapTransparent"),
    ofSymbol<&Symbol::character>("character"),
    ofSymbol<&Symbol::font, &Font::name>("fontName"),
    {"fontSize", &fontSizeKind,
        [](void* style) -> void* { return &static_cast<Style*>(style)->symbolStyle.font.size; }},
    ofSymbol<&Symbol::font, &Font::bold>("bold"),
    ofSymbol<&Symbol::font, &Font::italic>("italic"),
    ofSymbol<&Symbol::font, &Font::underline>("underline"),
    ofSymbol<&Symbol::font, &Font::strikethrough>("strikethrough"),
    ofSymbol<&Symbol::font, &Font::weight>("weight"),
    ofSymbol<&Symbol::font, &Font::charset>("charset"),
    ofSymbol<&Symbol::fontBackColour>("fontBackColour"),
    ofSymbol<&Symbol::fontColour>("fontColour"),
    ofSymbol<&Symbol::halo>("halo"),
    ofSymbol<&Symbol::opaque>("opaque"),
    ofSymbol<&Symbol::rotation>("rotation"),
    ofSymbol<&Symbol::shadow>("shadow"),
};
constexpr KTRecordField pieFields[] = {
    stored<&Style::pieSize, std::uint16_t>("pieSize"), stored<&Style::isPieGraduated>("pieGraduated")};
constexpr KTRecordField barFields[] = {stored<&Style::barSize, std::uint16_t>("barSize")};

constexpr KTRecordLayout makeStyleLayout(RecordType type, std::span<const KTRecordField> fields)
{
    return {.type = type, .level = 4, .fields = fields, .stopType = RecordType::endOfMapObject};
}

constexpr KTRecordLayout commonLayout = makeStyleLayout(RecordType::mapStyle, commonFields);

// Returns null for an unknown type, which has no record of its own.
const KTRecordLayout* findTypeLayout(RDMapType type)
{
    // The order must match the numbers of RDMapType, which serve as the index: pie is 3 and finds
    // the fourth layout. The array is static, so the returned pointer stays valid.
    static constexpr KTRecordLayout byType[] = {
        makeStyleLayout(RecordType::rangedMapStyle, rangedFields),
        makeStyleLayout(RecordType::dotDensityMapStyle, dotDensityFields),
        makeStyleLayout(RecordType::graduatedMapStyle, graduatedFields),
        makeStyleLayout(RecordType::pieMapStyle, pieFields),
        makeStyleLayout(RecordType::barMapStyle, barFields),
    };
    auto index = static_cast<std::size_t>(type);
    // A file may hold any 16-bit number. Type 7, for example, lies beyond the five layouts and
    // gives null.
    return index < std::size(byType) ? &byType[index] : nullptr;
}

} // namespace

KTCode RDMapStyle::store(KTRecordArchive& archive) const
{
    TRY(storeRecord(archive, commonLayout, this));
    const KTRecordLayout* layout = findTypeLayout(mapType);
    // An unknown type is no error: its number has gone into the common record, so it survives
    // loading and storing.
    return layout ? storeRecord(archive, *layout, this) : success;
}

KTCode RDMapStyle::load(KTRecordArchive& archive)
{
    TRY(loadRecord(archive, commonLayout, this));
    const KTRecordLayout* layout = findTypeLayout(mapType);
    // The next record must fit the type just read. On a mismatch the common values have already
    // been replaced, so a caller shouldn't go on using the style after a failure.
    if (layout && !archive.isTSLVRecordOfType(layout->type))
        return KTRStoreError(codes::notSupported);
    // Values that belong to other map types aren't touched and keep what they held before.
    return layout ? loadRecord(archive, *layout, this) : success;
}

KTString RDMapStyle::dump() const
{
    KTString out;
    dumpRecord(out, commonLayout, this);
    if (const KTRecordLayout* layout = findTypeLayout(mapType))
        dumpRecord(out, *layout, this);
    return out;
}
