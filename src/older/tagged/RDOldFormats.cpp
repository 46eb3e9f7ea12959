/*
 * Turns old records about areas, borders and text or field formats into the options and formats
 * that report objects use now. Reading and applying are separate steps: a read fills a plain
 * struct, which is applied later to an area, section, field or text. Taking a value moves on
 * through the record, so the order of the reads is the record's layout and must not change. Record
 * size and file version decide which values are read, derived or ignored.
 */
#include "older/tagged/RDOldFormats.h"

#include "ktlib/drawing/LogicalFont.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "values/RDDefaultFieldFormats.h"

void changeOptions(RDSection& section, const std::function<void(RDSectionOptionsInstance&)>& change)
{
    RDSectionOptions options = section.getSectionOptions();
    change(options.change());
    section.setSectionOptions(options);
}

void changeFormat(RDReportObject& object, const std::function<void(RDReportObjectFormatInstance&)>& change)
{
    RDReportObjectFormat format = object.getObjectFormat();
    change(format.change());
    object.setObjectFormat(format);
}

// --- Areas

RDOldSectionFlags RDOldSectionFlags::read(RDOldRecord& record)
{
    // A braced list is evaluated from left to right, so the flags arrive in the order in which the
    // struct declares its members.
    return {record.flag(), record.flag(), record.flag(), record.flag(), record.flag(), record.flag(), record.flag()};
}

void RDOldSectionFlags::applyCommon(RDSectionOptionsInstance& options) const
{
    options.keepTogether = keepTogether;
    options.suppressIfBlank = suppressBlankLines;
    options.resetPageNumberAfter = resetPageNumberAfter;
    options.printAtBottomOfPage = printAtBottomOfPage;
}

void RDOldSectionFlags::applyToArea(RDArea& area) const
{
    const bool isOfPage = area.getKind() == RDAreaPairKind::page;
    const bool isOfReport = area.getKind() == RDAreaPairKind::report;
    // The hide flag acts on visible in page areas and on showArea in the others.
    RDSectionOptionsInstance& options = area.options.change();
    (isOfPage ? options.visible : options.showArea) = !hide;
    // The report header area always breaks before and a page area never does; the others follow
    // their flag.
    options.newPageBefore = (isOfReport && area.isHeader()) || (!isOfPage && newPageBefore);
    // Report and page footers always break after, a page header never; the others follow their
    // flag.
    options.newPageAfter = ((isOfReport || isOfPage) && !area.isHeader()) || (!isOfPage && newPageAfter);
    applyCommon(options);
}

// Unlike an area, a section is never given a page break that its flags lack.
void RDOldSectionFlags::applyToSection(RDSection& section) const
{
    const bool isOfPage = section.getKind() == RDAreaPairKind::page;
    const bool isReportHeader = section.getKind() == RDAreaPairKind::report && section.isHeader();
    changeOptions(section, [&](RDSectionOptionsInstance& options) {
        options.visible = !hide;
        options.newPageBefore = !isOfPage && !isReportHeader && newPageBefore;
        options.newPageAfter = !isOfPage && newPageAfter;
        applyCommon(options);
    });
}

KTResult<RDOldArea> RDOldArea::read(RDOldRecords& records)
{
    constexpr std::size_t firstSize = 14;
    constexpr std::size_t secondSize = 18;
    constexpr std::size_t fullSize = 20;
    RDOldRecord record = TRY(records.read(RDOldTag::area));
    if (record.size() < firstSize || record.size() > fullSize)
        return refuseOldRecord();
    RDOldArea area {record.word(), record.enumeration<Kind>(), RDOldSectionFlags::read(record), record.word()};
    // Below 18 bytes these three flags come from the kind, whatever was read above: a page footer
    // gets true, false, true and a page header true, false, false.
    if (record.size() < secondSize) {
        area.flags.keepTogether = area.kind == Kind::pageHeader || area.kind == Kind::pageFooter;
        area.flags.resetPageNumberAfter = false;
        area.flags.printAtBottomOfPage = area.kind == Kind::pageFooter;
    }
    return area;
}

// --- Borders

Twips getOldLineWidth(VXLineStyle style) { return style == vxLSDoubleLine ? 80 : style == vxLSSingleLine ? 40 : 0; }

KTResult<RDAdornmentTypeInstance> readOldBorder(RDOldRecords& records, RDFileVersion version)
{
    constexpr std::uint32_t white = 0xFFFFFF;
    // Four styles, a flag, two unused bytes, another flag and two colours make up the 22 bytes: 8
    // + 2 + 2 + 2 + 8.
    RDOldRecord record = TRY(records.read(RDOldTag::border, {22}));
    RDAdornmentTypeInstance border;
    for (VXLineStyle* style :
        {&border.leftLineStyle, &border.rightLineStyle, &border.topLineStyle, &border.bottomLineStyle})
        *style = record.enumeration<VXLineStyle>();
    border.tightHorizontal = record.flag();
    border.hasDropShadow = record.skip(2).flag();
    border.borderColour = record.next<std::uint32_t>();
    border.setStoredBackground(record.next<std::uint32_t>());
    // Before version 2, white stands for no background; later it is kept as a colour.
    if (version.major < 2 && border.backgroundColour == white)
        border.backgroundColour = RDAdornmentTypeInstance::noColour;
    return border;
}

// --- Reading formats

// The old codes are the tenth, the unit, ten to a million, and then the hundredth to the billionth.
static VXRoundingType convertRoundingCode(std::uint16_t code)
{
    // Entry 0 serves code 0 and every code above 16, so the list above starts at entry 1.
    static constexpr std::uint8_t types[] = {1, 10, 11, 12, 13, 14, 15, 16, 17, 9, 8, 7, 6, 5, 4, 3, 2};
    return static_cast<VXRoundingType>(types[code < std::size(types) ? code : 0]);
}

static std::uint16_t getRoundingCodeOfDecimals(std::uint8_t decimals)
{
    // The index is the number of decimals: 2 give code 9, and more than 10 are treated like 0. Ten
    // give code 17, which convertRoundingCode maps through its entry 0.
    static constexpr std::uint8_t codes[] = {2, 1, 9, 10, 11, 12, 13, 14, 15, 16, 17};
    return codes[decimals < std::size(codes) ? decimals : 0];
}

void RDOldFormat::readNumberFormat(RDOldRecord& record, RDFileVersion version)
{
    constexpr std::uint16_t shortFormMark = 0x8000;
    // Kept before the mark in the symbol type can set isShortForm: a long record with that mark
    // still has texts of full length.
    const bool hasShortTexts = isShortForm;
    RDNumericFieldFormatInstance& number = values.number;
    number.suppressIfZero = record.flag();
    number.negativeType = record.enumeration<VXNegativeType>();
    number.useThousandsSeparators = record.flag();
    number.useLeadingZero = record.flag();
    const auto decimals = record.next<std::uint8_t>();
    std::uint16_t roundingCode = record.word();
    // The mark has not been read yet, so here isShortForm tells of the record's size alone.
    if (roundingCode == 0 && (isShortForm || version.major < 2))
        roundingCode = getRoundingCodeOfDecimals(decimals);
    number.setDecimalPlaces(decimals);
    number.setRoundingType(convertRoundingCode(roundingCode));
    number.setDecimalPlaces(decimals);

    const std::uint16_t symbolType = record.word();
    isShortForm = isShortForm || (symbolType & shortFormMark) != 0;
    number.currencySymbolType = static_cast<VXCurrencySymbolType>(symbolType & ~shortFormMark);
    number.useOneSymbolPerPage = record.skip(2).flag();
    // Read in a statement of its own because the order in which arguments are evaluated is not
    // fixed.
    const bool isLeading = record.flag();
    number.setCurrencyPosition(isLeading, record.flag());
    number.thousandSymbol = record.text(1);
    number.decimalSymbol = record.text(1);
    number.currencySymbol = record.text(hasShortTexts ? 1 : 5);
}

void RDOldFormat::readDateFormat(RDOldRecord& record)
{
    // Asks for the size because the mark may have set isShortForm in a long record. The 16 bytes
    // between 64 and 80 are the longer texts: 4 for the currency symbol, 5 and 7 for the
    // separators.
    const bool hasShortTexts = record.size() == 64;
    RDDateFieldFormatInstance& date = values.date;
    date.dateOrder = record.enumeration<VXDateOrder>();
    date.dayType = record.enumeration<VXDayType>();
    date.monthType = record.enumeration<VXMonthType>();
    date.yearType = record.enumeration<VXYearType>();
    date.firstSeparator = record.text(hasShortTexts ? 1 : 6);
    date.secondSeparator = record.text(hasShortTexts ? 1 : 8);
}

void RDOldFormat::readTimeFormat(RDOldRecord& record)
{
    RDTimeFieldFormatInstance& time = values.time;
    time.timeBase = record.skip(2).flag() ? vx24Hour : vx12Hour;
    const bool showsHour = record.flag();
    // Read even if the hour is not shown, or the flags after it would shift.
    const VXHourType hourType = record.flag() ? vxNumericHour : vxNumericHourNoLeadingZero;
    time.hourType = showsHour ? hourType : vxNoHour;
    time.minuteType = record.flag() ? vxNumericMinute : vxNumericMinuteNoLeadingZero;
    time.secondType = record.flag() ? vxNumericNoSecond : vxNumericSecond;
}

KTResult<RDOldFormat> RDOldFormat::read(RDOldRecords& records, RDFileVersion version)
{
    constexpr std::size_t shortSize = 64;
    RDOldRecord record = TRY(records.read(RDOldTag::format, {shortSize, 80}));
    RDOldFormat format;
    format.isShortForm = record.size() == shortSize;
    format.left = record.signedWord();
    format.width = record.signedWord();
    format.values.common.suppressIfDuplicated = record.flag();
    format.isVisible = record.flag();
    format.alignment = record.enumeration<VXAlignment>();
    if (format.alignment < vxDefaultAlign || format.alignment >= vxJustified) // 4 meant at the decimal sign
        format.alignment = vxDefaultAlign;
    format.values.common.useSystemDefaults = record.flag();
    format.readNumberFormat(record, version);
    format.values.boolean.booleanOutputType = record.enumeration<VXBooleanOutputType>();
    format.readDateFormat(record);
    format.readTimeFormat(record);
    // Only a long record with a known mode sets these two; otherwise byType stays and the number
    // of lines is not read.
    if (auto mode = record.enumeration<GrowMode>(); record.size() != shortSize && mode <= GrowMode::multipleLines) {
        format.growMode = mode;
        format.values.string.maxNumberOfLines = record.word();
    }
    return format;
}

// --- Applying formats

void RDOldFormat::applyFieldFormat(RDFieldFormatInstance& format, RDValueType type) const
{
    format.common = values.common;
    format.boolean = values.boolean;
    format.number = values.number;
    // Cleared before the copy to currency below, so that both formats lose the symbol.
    if (isShortForm && type != RDValueType::currency)
        format.number.currencySymbolType = vxCSTNoSymbol;
    format.currency = format.number;
    format.date = values.date;
    format.time.timeBase = values.time.timeBase; // its texts stay
    format.time.hourType = values.time.hourType;
    format.time.minuteType = values.time.minuteType;
    format.time.secondType = values.time.secondType;
    if (isTextType(type)) {
        // With byType, memos wrap and other texts do not.
        const bool wraps = growMode == GrowMode::multipleLines || (growMode == GrowMode::byType && isMemoType(type));
        format.string.wordWrap = wraps ? RDWordWrap::on : RDWordWrap::off;
    }
    format.string.maxNumberOfLines = values.string.maxNumberOfLines;
    // Comes last so that the user's defaults win over the values of the record.
    if (values.common.useSystemDefaults)
        RDDefaultFieldFormats::getInstance().applyUserDefaultFormat(format, type);
}

// A text field grows only if its longest value may not fit.
bool RDOldFormat::mustGrow(RDFieldObject& object) const
{
    constexpr std::uint32_t longestOldText = 512; // bytes
    RDFieldDefinition& field = *object.getFieldDefinition();
    if (isMemoType(field.getValueType()))
        return growMode != GrowMode::singleLine;
    if (field.getValueType() != RDValueType::string || growMode != GrowMode::multipleLines)
        return false;
    // This changes the field definition itself, not just the value measured here.
    if (field.getValueSize() > longestOldText)
        field.setValueType(RDValueType::string, longestOldText);
    // 512 bytes give 256 - 1 = 255 characters. The max keeps a size below 2 from wrapping around
    // to a huge length.
    const std::size_t length = std::max<std::size_t>(field.getValueSize() / sizeof(char16_t), 1) - 1;
    return object.getFont()->getWidth(std::u16string(length, u'X')) > object.getWidth();
}

KTCode RDOldFormat::applyTo(RDFieldObject& object, Growth growth) const
{
    RDFieldFormat fieldFormat = *object.getFieldFormat();
    applyFieldFormat(fieldFormat.change(), object.getFieldDefinition()->getValueType());
    TRY(object.setFieldFormat(fieldFormat));
    // If growth is forbidden, mustGrow is not called, so the field's type is not shortened either.
    const bool canGrow = growth == Growth::allowed && mustGrow(object);
    changeFormat(object, [&](RDReportObjectFormatInstance& format) {
        format.horizontalAlignment = alignment;
        format.visible = isVisible;
        format.canGrow = canGrow;
    });
    return success;
}

void RDOldFormat::applyTo(RDTextObject& object, Growth growth) const
{
    // A text gets an explicit left alignment where a field would keep the default.
    const VXAlignment ofText = alignment == vxDefaultAlign ? vxLeftAlign : alignment;
    changeFormat(object, [&](RDReportObjectFormatInstance& format) {
        format.horizontalAlignment = ofText;
        format.visible = isVisible;
        format.canGrow = growth == Growth::allowed && growMode == GrowMode::multipleLines;
    });
    object.setHorizontalAlignment(ofText);
    object.setSuppressIfDuplicated(values.common.suppressIfDuplicated);
    object.setMaxNumberOfLines(values.string.maxNumberOfLines);
}
