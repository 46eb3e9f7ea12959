/*
 * Fills the tables that the objects of a page refer to. SharedTables::read() takes one record
 * after another and appends each entry to the table of its type, so an entry's index is its place
 * among the records of that type. Nothing is sorted, merged or left out, since that would shift
 * the later indexes. Fonts and field formats are held by shared pointers to constant values, so
 * that many objects can use one. The first failure ends the reading and leaves the tables partly
 * filled.
 */
#include "plugins/pagereader/SharedTables.h"

#include "platform/drawing/FontNames.h"
#include "platform/locale/SymbolFonts.h"

namespace pages {

// Bits count from 0: a font style of 6, binary 110, has bits 1 and 2, which makes the font italic
// and underlined.
static bool hasBit(std::uint32_t flags, int bit) { return flags >> bit & 1; }

static KTResult<std::shared_ptr<const Font>> readFont(RecordReader& reader)
{
    constexpr std::int32_t heaviestPlainWeight = 550; // as Typeface::find has it
    Font font;
    std::uint32_t style = 0;
    std::int32_t weight = 0;
    TRY(reader.read(Unused<std::uint32_t>(), font.face, Unused<KTString>(), Unused<std::uint8_t>(), font.characterSet,
        Unused<std::uint32_t>(), Compressed(font.size), UnusedCompressed<Twips>(), style, weight, font.colour));
    font.size = limit(font.size);
    // A weight of 550 itself still counts as plain; 400 is plain and 700 is bold.
    font.isBold = weight > heaviestPlainWeight;
    font.isItalic = hasBit(style, 1);
    font.isUnderlined = hasBit(style, 2);
    font.isStruckOut = hasBit(style, 3);
    // The lookup needs the face as the file has it, so it comes before the face is exchanged. The
    // pointer stays in the font because the texts set in it must be translated to match the
    // substitute.
    font.replaced = plat::SymbolFont::find(font.face);
    if (font.replaced) {
        font.face = font.replaced->substitute;
        font.characterSet = 0;
    }
    font.face = plat::getShownName(font.face);
    return std::make_shared<const Font>(std::move(font));
}

static KTResult<Border> readBorder(RecordReader& reader)
{
    constexpr auto openEdge = static_cast<VXLineStyle>(6);
    constexpr std::int32_t noFill = 0;
    using UnusedLength = UnusedCompressed<Twips>;
    Border border;
    std::uint8_t flags = 0;
    std::int32_t fillStyle = 0;
    TRY(reader.read(border.left, border.right, border.top, border.bottom, flags, border.colour, border.background,
        Compressed(border.lineWidth), fillStyle, Unused<std::int32_t>(), Compressed(border.gap), UnusedLength(),
        UnusedLength(), UnusedLength(), UnusedLength(), Compressed(border.cornerSize.width),
        Compressed(border.cornerSize.height)));
    // Edges of style 6 become edges without a line, so the users of a border don't have to know
    // that style.
    for (VXLineStyle* edge : {&border.left, &border.right, &border.top, &border.bottom})
        *edge = *edge == openEdge ? vxLSNoLine : *edge;
    border.hasDropShadow = hasBit(flags, 2);
    border.lineWidth = limit(border.lineWidth);
    // The gap is stored in either case, but counts only when bit 3 is set. Without it the border
    // has a gap of 0.
    border.gap = hasBit(flags, 3) ? limit(border.gap) : 0;
    // A background colour is stored even for a border without a fill, so the fill style decides
    // whether it is kept.
    if (fillStyle == noFill)
        border.background = noColour;
    return border;
}

static KTCode readNumberFormat(RecordReader& reader, NumberFormat& format)
{
    std::uint8_t flags = 0;
    TRY(reader.read(flags, format.negativeType, Compressed(format.decimalPlaces), format.roundingType,
        format.currencySymbolType, format.currencyPosition, format.thousandSymbol, format.decimalSymbol,
        format.currencySymbol, format.zeroValueText));
    format.suppressesZero = hasBit(flags, 0);
    format.usesThousandsSeparators = hasBit(flags, 1);
    format.usesLeadingZero = hasBit(flags, 2);
    format.reversesSign = hasBit(flags, 6);
    return success;
}

static KTCode readFormatPart(RecordReader& reader, PageRecordType type, FieldFormat& format)
{
    DateFormat& date = format.date;
    TimeFormat& time = format.time;
    switch (type) {
    case PageRecordType::numericFormat: // the first one is that of numbers
        // The exchange returns the old flag and sets it. The second numeric record therefore goes
        // to the currency format, and a further one would overwrite that.
        return readNumberFormat(reader, std::exchange(format.hasTypedParts, true) ? format.currency : format.number);
    case PageRecordType::booleanFormat:
        return reader.read(format.booleanType);
    case PageRecordType::dateFormat:
        return reader.read(date.order, date.yearType, date.monthType, date.dayType, date.dayOfWeekType,
            date.localeDefault, date.eraType, date.calendarType, date.prefix, date.firstSeparator, date.secondSeparator,
            date.suffix, date.dayOfWeekSeparator, date.dayOfWeekPosition, date.dayOfWeekEnclosure);
    case PageRecordType::timeFormat:
        return reader.read(time.base, time.amPmType, time.hourType, time.minuteType, time.secondType, time.amText,
            time.pmText, time.hourMinuteSeparator, time.minuteSecondSeparator);
    case PageRecordType::dateTimeFormat:
        return reader.read(format.dateTimeOrder, format.dateTimeSeparator);
    case PageRecordType::stringFormat:
        return reader.read(UnusedCompressed<Twips>(), Compressed(format.leftIndent), Compressed(format.rightIndent),
            format.firstLineIndent);
    default:
        // Other records are passed over; the next call of next() skips their values.
        return success;
    }
}

static KTResult<std::shared_ptr<const FieldFormat>> readFieldFormat(RecordReader& reader)
{
    FieldFormat format;
    // Ends at the closing record. If that is missing, next() fails at the end of the bytes, so the
    // loop can't run on.
    for (PageRecordType type; (type = TRY(reader.next())) != PageRecordType::endOfFieldFormat;)
        TRY(readFormatPart(reader, type, format));
    return std::make_shared<const FieldFormat>(std::move(format));
}

static KTResult<View> readView(RecordReader& reader)
{
    PFPageViewContext view;
    TRY(reader.load(view));
    return View {.groupPath = view.groupPath,
        .groupName = view.groupName,
        .drillDownLevel = static_cast<std::uint16_t>(view.drillDownLevel),
        .subreportName = view.reportName,
        .containingPageNumber = view.isSubreportView() ? static_cast<std::uint32_t>(view.containingPageNumber) : 0,
        .containingGroupPath = view.containingGroupPath,
        .containingGroupName = view.containingGroupName,
        .point = {view.xOffset, view.yOffset}};
}

KTResult<KTString> SharedTables::readTextIndex(RecordReader& reader) const
{
    std::uint16_t index = 0;
    TRY(reader.read(index));
    // An index outside the table gives an empty text instead of an error, unlike getEntry(). Only
    // texts read so far are found, so a text must stand before the records that name it.
    const KTString* text = findEntry(texts, index);
    return text ? *text : KTString();
}

KTCode SharedTables::readObjectFormat(RecordReader& reader)
{
    // The entry is added before its values are read, and filled in place. The reference stays
    // valid because nothing else is added to this table until the function returns.
    ObjectFormat& format = objectFormats.emplace_back();
    std::uint8_t flags = 0;
    TRY(reader.read(flags, format.alignment, Compressed(format.rotation)));
    format.leavesBorderOpen = hasBit(flags, 1);
    format.canGrow = hasBit(flags, 2);
    format.cssClass = TRY(readTextIndex(reader));
    return success;
}

KTCode SharedTables::read(RecordReader& reader)
{
    for (;;) {
        switch (TRY(reader.next())) {
        case PageRecordType::sharedText:
            TRY(reader.read(texts.emplace_back()));
            break;
        case PageRecordType::objectFormat:
            TRY(readObjectFormat(reader));
            break;
        case PageRecordType::fontColour:
            fonts.push_back(TRY(readFont(reader)));
            break;
        case PageRecordType::fieldFormat:
            fieldFormats.push_back(TRY(readFieldFormat(reader)));
            break;
        case PageRecordType::adornment:
            borders.push_back(TRY(readBorder(reader)));
            break;
        case PageRecordType::sectionOptions:
            sectionClasses.push_back(TRY(readTextIndex(reader)));
            break;
        case PageRecordType::gridLineStyle:
            gridLineStyles.emplace_back();
            TRY(reader.read(gridLineStyles.back().style, gridLineStyles.back().colour));
            break;
        case PageRecordType::view:
            view = TRY(readView(reader));
            break;
        // This record is the only way to succeed; bytes that end before it give the error of
        // next().
        case PageRecordType::endOfSharedTables:
            return success;
        // An unknown record takes no place in a table, so the indexes of the known ones stay
        // right.
        default:
            break;
        }
    }
}

} // namespace pages
