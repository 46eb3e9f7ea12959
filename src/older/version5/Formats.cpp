/*
 * Reads the formats of fields, borders, fonts, report objects and sections, each with its plain
 * values and the formulas attached to them. Most pass through the general loadFormat(), which
 * expects an empty part, the values, another empty part and then one place for a formula per
 * listed kind. The archive doesn't name the kinds, so the order in each list decides which formula
 * belongs to which setting. Fonts and report objects follow a different layout and are read step
 * by step.
 */
#include "older/version5/Formats.h"

namespace v5 {

using Formatting = RDFormattingKind;

// Each kind has a place in the archive even without a formula. The list of kinds therefore has to
// match the stored order exactly, or later formulas would be filed under the wrong kind.
KTCode loadConditions(KTArchive& archive, Conditions& conditions, std::initializer_list<Formatting> kinds)
{
    for (const Formatting kind : kinds) {
        Formula* formula = nullptr;
        TRY(archive.loadObject(formula));
        // Empty places are read but not recorded. If just the second of three kinds has a formula,
        // one pair is added.
        if (formula)
            conditions.emplace_back(kind, formula);
    }
    return success;
}

// The value with all bits set means no colour and must survive whole. From other values the
// highest byte is removed: 0x02FF8000 becomes 0xFF8000.
std::uint32_t withoutFourthByte(std::uint32_t colour) { return colour == UINT32_MAX ? colour : colour & 0xFFFFFF; }

// Most formats consist of an empty base part, their plain values and their formulas.
static KTCode loadFormat(KTArchive& archive, void* values, std::initializer_list<KTArchiveField> fields,
    Conditions& conditions, std::initializer_list<Formatting> kinds, std::uint16_t newestValues = firstVersion)
{
    // The values come as an untyped pointer, so it must point to the very type whose members the
    // fields describe.
    TRY(loadPart(archive));
    // The newest version applies to this part alone. The empty parts around it take the default.
    TRY(loadPart(archive, values, fields, newestValues));
    TRY(loadPart(archive));
    return loadConditions(archive, conditions, kinds);
}

// --- The parts of a field's format

static KTCode loadFormat(KTArchive& archive, RDCommonFieldFormatInstance& values, Conditions& conditions)
{
    using Format = RDCommonFieldFormatInstance;
    // Of the two values, just the first can have a formula.
    return loadFormat(archive, &values,
        {archived<&Format::suppressIfDuplicated>(), archived<&Format::useSystemDefaults>()}, conditions,
        {Formatting::suppressIfDuplicated});
}

static KTCode loadFormat(KTArchive& archive, RDNumericFieldFormatInstance& values, Conditions& conditions)
{
    using Format = RDNumericFieldFormatInstance;
    using enum Formatting;
    // All 13 values have a formula, in the same order as the values.
    TRY(loadFormat(archive, &values,
        {archived<&Format::suppressIfZero>(), archived<&Format::negativeType>(),
            archived<&Format::useThousandsSeparators>(), archived<&Format::useLeadingZero>(),
            archived<&Format::decimalPlaces>(), archived<&Format::roundingType>(),
            archived<&Format::currencySymbolType>(), archived<&Format::useOneSymbolPerPage>(),
            archived<&Format::currencyPosition>(), archived<&Format::thousandSymbol>(),
            archived<&Format::decimalSymbol>(), archived<&Format::currencySymbol>(),
            archived<&Format::allowFieldClipping>()},
        conditions,
        {suppressIfZero, negativeType, useThousandsSeparators, useLeadingZero, decimalPlaces, roundingType,
            currencySymbolType, oneSymbolPerPage, currencyPosition, thousandSymbol, decimalSymbol, currencySymbol,
            allowFieldClipping}));
    // Saved because the rounding type is set first and its setter may touch the decimal places.
    // Setting them last lets the stored number win.
    const std::uint16_t decimals = values.decimalPlaces;
    values.setRoundingType(values.roundingType);
    values.setDecimalPlaces(decimals);
    return success;
}

static KTCode loadFormat(KTArchive& archive, RDBooleanFieldFormatInstance& values, Conditions& conditions)
{
    return loadFormat(archive, &values, {archived<&RDBooleanFieldFormatInstance::booleanOutputType>()}, conditions,
        {Formatting::booleanOutputType});
}

static KTCode loadFormat(KTArchive& archive, RDDateFieldFormatInstance& values, Conditions& conditions)
{
    using Format = RDDateFieldFormatInstance;
    using enum Formatting;
    // Nine values and nine formulas in matching order, though the kinds of the separators have
    // slightly different names.
    return loadFormat(archive, &values,
        {archived<&Format::dateOrder>(), archived<&Format::yearType>(), archived<&Format::monthType>(),
            archived<&Format::dayType>(), archived<&Format::dayOfWeekType>(), archived<&Format::windowsDefaultType>(),
            archived<&Format::firstSeparator>(), archived<&Format::secondSeparator>(),
            archived<&Format::dayOfWeekSeparator>()},
        conditions,
        {dateOrder, yearType, monthType, dayType, dayOfWeekType, windowsDefaultType, dateFirstSeparator,
            dateSecondSeparator, dayOfWeekSeparator});
}

static KTCode loadFormat(KTArchive& archive, RDTimeFieldFormatInstance& values, Conditions& conditions)
{
    using Format = RDTimeFieldFormatInstance;
    using enum Formatting;
    // The orders differ: among the values the two strings precede the separators, among the
    // formulas they follow them. Aligning the lists would attach formulas to the wrong settings.
    return loadFormat(archive, &values,
        {archived<&Format::timeBase>(), archived<&Format::amPmType>(), archived<&Format::hourType>(),
            archived<&Format::minuteType>(), archived<&Format::secondType>(), archived<&Format::amString>(),
            archived<&Format::pmString>(), archived<&Format::hourMinuteSeparator>(),
            archived<&Format::minuteSecondSeparator>()},
        conditions,
        {timeBase, amPmType, hourType, minuteType, secondType, hourMinuteSeparator, minuteSecondSeparator, amString,
            pmString});
}

static KTCode loadFormat(KTArchive& archive, RDDateTimeFieldFormatInstance& values, Conditions& conditions)
{
    using Format = RDDateTimeFieldFormatInstance;
    return loadFormat(archive, &values, {archived<&Format::dateTimeOrder>(), archived<&Format::dateTimeSeparator>()},
        conditions, {Formatting::dateTimeOrder, Formatting::dateTimeSeparator});
}

static KTCode loadFormat(KTArchive& archive, RDStringFieldFormatInstance& values, Conditions& conditions)
{
    using Format = RDStringFieldFormatInstance;
    using enum Formatting;
    // The five formulas follow the order of the values.
    return loadFormat(archive, &values,
        {archived<&Format::wordWrap>(), archived<&Format::firstLineIndent>(), archived<&Format::leftIndent>(),
            archived<&Format::rightIndent>(), archived<&Format::maxNumberOfLines>()},
        conditions, {wordWrap, firstLineIndent, leftIndent, rightIndent, maxNumberOfLines});
}

KTCode FieldFormat::serialize(KTArchive& archive)
{
    // No fields are listed, so the null pointer has nothing to fill, and the common conditions
    // stay empty until the next call.
    TRY(loadFormat(archive, nullptr, {}, common, {})); // the whole has neither values nor formulas of its own
    TRY(loadFormat(archive, values.common, common));
    // Currency and number share the numeric layout. Swapping these two lines would still read
    // without an error, but exchange the formats.
    TRY(loadFormat(archive, values.currency, currency));
    TRY(loadFormat(archive, values.number, number));
    TRY(loadFormat(archive, values.boolean, boolean));
    TRY(loadFormat(archive, values.date, date));
    TRY(loadFormat(archive, values.time, time));
    TRY(loadFormat(archive, values.dateTime, dateTime));
    return loadFormat(archive, values.string, string);
}

// --- Other formats

KTCode Border::serialize(KTArchive& archive)
{
    using Format = RDAdornmentTypeInstance;
    using enum Formatting;
    // The last two values, the gap and the placement, have no formula, which leaves 11 kinds for
    // 13 values.
    TRY(loadFormat(archive, &values,
        {archived<&Format::leftLineStyle>(), archived<&Format::rightLineStyle>(), archived<&Format::topLineStyle>(),
            archived<&Format::bottomLineStyle>(), archived<&Format::tightHorizontal>(),
            archived<&Format::tightVertical>(), archived<&Format::hasDropShadow>(), archived<&Format::borderColour>(),
            archived<&Format::backgroundColour>(), archived<&Format::lineWidth>(), archived<&Format::fillStyle>(),
            archived<&Format::gapEnabled>(), archived<&Format::placement>()},
        conditions,
        {leftLineStyle, rightLineStyle, topLineStyle, bottomLineStyle, tightHorizontal, tightVertical, dropShadow,
            borderColour, backgroundColour, lineWidth, fillStyle}));
    // Done after loading, so that later users find either a plain three-byte colour or the mark
    // for none.
    values.backgroundColour = withoutFourthByte(values.backgroundColour);
    return success;
}

KTCode FontColour::serialize(KTArchive& archive)
{
    constexpr std::int32_t unknownWeight = -1;
    // Set before reading, so that a part of the first version, which has no weight, can be
    // recognised afterwards.
    font.weight = unknownWeight;
    TRY(loadPart(archive));
    // The fields belong to the font description, so its address is passed. A string and a byte
    // among them are dropped.
    TRY(loadPart(archive, &font,
        {archived<&KTFontDesc::face>(), passedOver<KTString>(), passedOver<std::uint8_t>(),
            archived<&KTFontDesc::characterSet>(), archived<&KTFontDesc::value>(), archived<&KTFontDesc::size>(),
            archived<&KTFontDesc::mask>(), archived<&KTFontDesc::style>(),
            since(secondVersion, archived<&KTFontDesc::weight>())},
        secondVersion));
    // Without a stored weight, the bold bit of the style decides between the bold and the normal
    // weight. This has to wait until the style is read.
    if (font.weight == unknownWeight)
        font.weight = (font.style & KTFontDesc::bold) != 0 ? KTFontDesc::boldWeight : KTFontDesc::normalWeight;
    // The colour stands bare between two parts, which is why the general loadFormat() can't read
    // this format.
    TRY(archive.load(colour));
    TRY(loadPart(archive));
    return loadConditions(archive, conditions, {Formatting::fontColour});
}

// Read step by step, because the formulas have a version of their own, which loadFormat() doesn't
// look at.
KTCode ObjectFormat::serialize(KTArchive& archive)
{
    using Format = RDReportObjectFormatInstance;
    using enum Formatting;
    TRY(loadPart(archive));
    TRY(loadPart(archive, &values,
        {archived<&Format::visible>(), archived<&Format::horizontalAlignment>(), passedOver<std::int32_t>(),
            archived<&Format::keepTogether>(), archived<&Format::splitAdornment>(), archived<&Format::canGrow>(),
            since(secondVersion, archived<&Format::evaluatedToolTipText>())},
        secondVersion));
    // An alignment outside the known range is replaced by the default and doesn't fail the load.
    if (values.horizontalAlignment < vxDefaultAlign || values.horizontalAlignment > vxJustified)
        values.horizontalAlignment = vxDefaultAlign;
    // This version belongs to the formulas and is independent of that of the values above. A
    // format can thus have the text of a tool tip but no place for its formula.
    const std::uint16_t version = TRY(loadVersion(archive, secondVersion));
    TRY(loadConditions(archive, conditions,
        {suppressObject, horizontalAlignment, verticalAlignment, keepObjectTogether, closeAtPageBreak, canGrow}));
    // The seventh place exists from the second version on. Reading it in an older format would
    // consume what comes next.
    return version >= secondVersion ? loadConditions(archive, conditions, {toolTipText}) : success;
}

KTCode SectionOptions::serialize(KTArchive& archive)
{
    using Options = RDSectionOptionsInstance;
    using enum Formatting;
    // The first three values say what the section is and have no formula. The remaining ten values
    // that are kept match the ten kinds in order. The second version adds a number that is
    // dropped.
    TRY(loadFormat(archive, &values,
        {archived<&Options::areaKind>(), archived<&Options::isHeader>(), archived<&Options::isSection>(),
            archived<&Options::visible>(), archived<&Options::showArea>(), archived<&Options::newPageBefore>(),
            archived<&Options::newPageAfter>(), archived<&Options::keepTogether>(),
            archived<&Options::suppressIfBlank>(), archived<&Options::resetPageNumberAfter>(),
            archived<&Options::printAtBottomOfPage>(), archived<&Options::underlaySection>(),
            archived<&Options::backgroundColour>(), since(secondVersion, passedOver<std::int16_t>())},
        conditions,
        {suppressSection, hideForDrillDown, newPageBefore, newPageAfter, keepSectionTogether, suppressIfBlank,
            resetPageNumberAfter, printAtBottomOfPage, underlaySection, sectionColour},
        secondVersion));
    // Treated like the background of a border: the mark for no colour stays whole.
    values.backgroundColour = withoutFourthByte(values.backgroundColour);
    return success;
}

} // namespace v5
