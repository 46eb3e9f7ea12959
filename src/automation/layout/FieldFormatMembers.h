/*
 * Gives field objects one shared set of format members, driven by a table of rows. Each row names
 * a part of the format, a property in it, the accepted values and the side effects of a put.
 * getRow and setRow interpret a row against the format that the derived class supplies through
 * getFormat, and changes return to that class through installFormat. The few members that don't
 * fit a row have methods of their own.
 */
#pragma once

#include "automation/layout/FormatRows.h"
#include "interfaces/Enumerations.h"
#include "messages/automation.h"
#include "reportdef/format/RDFieldFormat.h"

// The members about a field's format, which field objects and the fields inside texts have in common.
class FieldFormatMembers {
    using Part = RDFormatFamily; // `number` is the currency part for currency fields
    using enum FormatRow::EndsDefaults;

public:
    // Without `always`, a put leaves the field following the system defaults if it did so before.
    static constexpr FormatRow suppressIfDuplicated {Part::common, "suppressIfDuplicated"};
    static constexpr FormatRow suppressIfZero {Part::number, "suppressIfZero", {}, always};
    // The braces hold the lowest and highest accepted value, both included, so enumeration ranges
    // depend on the numeric order of their enumerators. Anything outside is an invalid argument.
    static constexpr FormatRow negativeType {Part::number, "negativeType", {vxNotNegative, vxBracketed}, always};
    static constexpr FormatRow thousandsSeparators {Part::number, "useThousandsSeparators", {}, always};
    static constexpr FormatRow useLeadingZero {Part::number, "useLeadingZero", {}, always};
    // 0 and 10 are accepted, 11 is refused.
    static constexpr FormatRow decimalPlaces {Part::number, "decimalPlaces", {0, 10}, always};
    static constexpr FormatRow roundingType {
        Part::number, "roundingType", {vxRoundToTenBillionth, vxRoundToMillion}, always};
    // A text row. Its empty braces only fill the place before `always`, as limits are checked for
    // numbers alone.
    static constexpr FormatRow thousandSymbol {Part::number, "thousandSymbol", {}, always};
    static constexpr FormatRow decimalSymbol {Part::number, "decimalSymbol", {}, always};
    static constexpr FormatRow currencySymbolType {
        Part::number, "currencySymbolType", {vxCSTNoSymbol, vxCSTFloatingSymbol}, always};
    // Unlike the neighbouring currency rows, this one doesn't end the system defaults.
    static constexpr FormatRow useOneSymbolPerPage {Part::number, "useOneSymbolPerPage"};
    // The text must match the name in the format's own table, which can differ from the constant's
    // name, as it does here. Renaming the constant is harmless, but changing the text breaks the
    // lookup.
    static constexpr FormatRow currencyPositionType {
        Part::number, "currencyPosition", {vxLeadingCurrencyInsideNegative, vxTrailingCurrencyOutsideNegative}, always};
    static constexpr FormatRow currencySymbol {Part::number, "currencySymbol", {}, always};
    static constexpr FormatRow displayReverseSign {Part::number, "displayReverseSign", {}, always};
    static constexpr FormatRow zeroValueString {Part::number, "zeroValueString", {}, always};
    static constexpr FormatRow booleanOutputType {Part::boolean, "booleanOutputType", {vxTrueOrFalse, vxOneOrZero}};
    static constexpr FormatRow dateOrder {Part::date, "dateOrder", {vxYearMonthDay, vxMonthDayYear}, always};
    static constexpr FormatRow yearType {Part::date, "yearType", {vxShortYear, vxNoYear}, always};
    static constexpr FormatRow monthType {Part::date, "monthType", {vxNumericMonth, vxNoMonth}, always};
    static constexpr FormatRow dayType {Part::date, "dayType", {vxNumericDay, vxNoDay}, always};
    // The leading day rows map to the dayOfWeek properties of the date part.
    static constexpr FormatRow leadingDayType {
        Part::date, "dayOfWeekType", {vxShortLeadingDay, vxNoLeadingDay}, always};
    static constexpr FormatRow leadingDaySeparator {Part::date, "dayOfWeekSeparator", {}, always};
    static constexpr FormatRow leadingDayPosition {
        Part::date, "dayOfWeekPosition", {vxLeadingDayOfWeek, vxTrailingDayOfWeek}, always};
    static constexpr FormatRow dateFirstSeparator {Part::date, "firstSeparator", {}, always};
    static constexpr FormatRow dateSecondSeparator {Part::date, "secondSeparator", {}, always};
    static constexpr FormatRow datePrefixSeparator {Part::date, "prefixSeparator", {}, always};
    static constexpr FormatRow dateSuffixSeparator {Part::date, "suffixSeparator", {}, always};
    static constexpr FormatRow dateEraType {Part::date, "eraType", {vxShortEra, vxNoEra}, always};
    // Passes two checks: the range first, then whether the system offers the calendar. A calendar
    // within the range can therefore still fail, with calendarNotSupported.
    static constexpr FormatRow dateCalendarType {Part::date, "calendarType",
        {vxGregorianCalendar, vxGregorianXlitFrenchCalendar}, always, FormatRow::Conversion::calendar};
    static constexpr FormatRow timeBase {Part::time, "timeBase", {vx12Hour, vx24Hour}, always};
    static constexpr FormatRow amPmType {Part::time, "amPmType", {vxAmPmBefore, vxAmPmAfter}, always};
    static constexpr FormatRow hourType {Part::time, "hourType", {vxNumericHour, vxNoHour}, always};
    static constexpr FormatRow minuteType {Part::time, "minuteType", {vxNumericMinute, vxNoMinute}, always};
    static constexpr FormatRow secondType {Part::time, "secondType", {vxNumericSecond, vxNumericNoSecond}, always};
    static constexpr FormatRow pmString {Part::time, "pmString", {}, always};
    static constexpr FormatRow amString {Part::time, "amString", {}, always};
    static constexpr FormatRow minuteSecondSeparator {Part::time, "minuteSecondSeparator", {}, always};
    static constexpr FormatRow hourMinuteSeparator {Part::time, "hourMinuteSeparator", {}, always};
    // The third value replaces the plain invalid argument, so -1 is refused with
    // invalidNegativeValue.
    static constexpr FormatRow maxNumberOfLines {
        Part::string, "maxNumberOfLines", {0, INT16_MAX, codes::invalidNegativeValue}};
    static constexpr FormatRow characterSpacing {Part::string, "characterSpacing", {0, 500}};
    // Designated initialisers skip the limits, so no range applies. With keepsFormula, a put
    // changes the stored value but leaves the property's condition formula in place, and such a
    // formula doesn't make a put of the present value count as a change.
    static constexpr FormatRow firstLineIndent {
        .place = Part::string, .property = "firstLineIndent", .keepsFormula = true};
    static constexpr FormatRow leftIndent {.place = Part::string, .property = "leftIndent", .keepsFormula = true};
    static constexpr FormatRow rightIndent {.place = Part::string, .property = "rightIndent", .keepsFormula = true};
    static constexpr FormatRow textFormat {
        .place = Part::string, .property = "textInterpretation", .keepsFormula = true};

    // Reads the part that the row names, whatever the field's type; only number rows depend on the
    // type, which selects the currency or the number part.
    VCOMValue getRow(const FormatRow& row) const { return row.read(getPart(row.place)); }
    KTCode setRow(const FormatRow&, const VCOMValue&);

    // The flag sits in the common part, so one flag serves the whole format.
    bool getUseSystemDefaults() const { return getFormat().common->useSystemDefaults; }
    KTCode setUseSystemDefaults(bool);
    VXDateWindowsDefaultType getDateWindowsDefaultType() const { return getFormat().date->windowsDefaultType; }
    double getLineSpacing() const;
    VXLineSpacingType getLineSpacingType() const { return getFormat().string->lineSpacingType; }
    // Takes the type along with the number because the type decides how the number is scaled. Both
    // are stored in one installation.
    KTCode setLineSpacing(double, VXLineSpacingType);

protected:
    // Protected and not virtual: objects can't be deleted through this class.
    ~FieldFormatMembers() = default;

    virtual const RDFieldFormat& getFormat() const = 0; // the one in effect
    // Selects the currency or number part, and tells which type's defaults to apply or mark as
    // customised.
    virtual RDValueType getFormattedType() const = 0;
    // The argument is a complete format, but a local of the caller, so an implementation must copy
    // what it keeps.
    virtual KTCode installFormat(const RDFieldFormat&) = 0; // refuses while the section may not be changed

    static bool isFieldFormatPart(RDFormatFamily);
    // Only checks the value; it stores nothing.
    static KTCode checkDateDefaultType(VXDateWindowsDefaultType);
    const RDFormatOptionsBase& getPart(RDFormatFamily) const;
    // The result points into the given format and lives no longer than it does.
    RDFormatOptionsBase& getPart(RDFieldFormat&, RDFormatFamily) const;
};

// Formats keep a multiple spacing in 16.16 fixed point, and an exact one in twips.
double lineSpacingToNumber(std::uint32_t stored, VXLineSpacingType);
// Refuses negative or too large results, and types other than multiple and exact spacing.
KTResult<std::uint32_t> lineSpacingFromNumber(double, VXLineSpacingType);
