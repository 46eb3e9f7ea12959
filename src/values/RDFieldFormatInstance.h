#pragma once

#include "interfaces/Enumerations.h"
#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTString.h"

struct KTRecordLayout;
struct RDFormatProperty;

// How the values of a field are shown: plain values, without the formulas that may change them for a record.
//
// Enumerations may hold unlisted numbers, since they come from files. Each format lists its properties in one table
// (RDFormatProperty.h) and describes the layout of its record.

struct RDCommonFieldFormatInstance {
    bool useSystemDefaults = true; // the other parts come from RDDefaultFieldFormats and follow the user's locale
    bool suppressIfDuplicated = false; // the value is shown only when it differs from that of the previous record

    static std::span<const RDFormatProperty> getProperties();
    static KTRecordLayout layout();
    bool operator==(const RDCommonFieldFormatInstance&) const = default;
};

// The format of numbers and of currency amounts.
struct RDNumericFieldFormatInstance {
    // This zeroValueString means that zero is shown like any other number.
    static constexpr const char16_t* defaultFormatName = u"<Default Format>";
    static constexpr const char16_t* percentSign = u"%";
    static constexpr int mostDecimalPlaces = 10;

    bool auxiliaryFlag = false; // "accounting format"
    bool suppressIfZero = false;
    VXNegativeType negativeType = vxLeadingMinus;
    bool displayReverseSign = false; // for books in which income is negative
    bool useThousandsSeparators = true;
    bool useLeadingZero = true;
    std::uint16_t decimalPlaces = 2;
    VXRoundingType roundingType = vxRoundToHundredth;
    VXRoundingType chosenRounding = {}; // 0: the number is rounded to the places that are shown
    VXCurrencySymbolType currencySymbolType = vxCSTNoSymbol;
    bool useOneSymbolPerPage = false;
    VXCurrencyPositionType currencyPosition = vxLeadingCurrencyInsideNegative;
    KTString thousandSymbol = u",";
    KTString decimalSymbol = u".";
    KTString currencySymbol = u"$";
    bool allowFieldClipping = false; // if false, a number that doesn't fit is shown as ####
    KTString zeroValueString = defaultFormatName;
    KTString auxiliaryTextFirst; // shown directly after the number
    KTString auxiliaryTextSecond; // shown directly before the number
    std::uint16_t auxiliaryOption = 0;

    // Rounding never keeps more places than are shown, so each of these may change both.
    void setDecimalPlaces(std::int64_t);
    void setRoundingType(VXRoundingType); // 0 rounds to the places that are shown
    void showAndRoundTo(int decimals);
    // Returns the number of decimals left after rounding, which is 0 for units and above.
    static int decimalsOfRounding(VXRoundingType);

    bool isCurrencyLeading() const;
    bool isCurrencyInsideNegative() const;
    void setCurrencyPosition(bool leading, bool insideNegative);

    static std::span<const RDFormatProperty> getProperties();
    static KTRecordLayout layout();
    bool operator==(const RDNumericFieldFormatInstance&) const = default;
};

struct RDBooleanFieldFormatInstance {
    VXBooleanOutputType booleanOutputType = vxTrueOrFalse;

    static std::span<const RDFormatProperty> getProperties();
    static KTRecordLayout layout();
    bool operator==(const RDBooleanFieldFormatInstance&) const = default;
};

// The brackets around the day of the week.
enum class RDDayEnclosure : std::int32_t { none, round, wideRound, square, wideSquare };

struct RDDateFieldFormatInstance {
    VXDateWindowsDefaultType windowsDefaultType = vxUseWindowsShortDate; // which of the locale's dates this one follows
    VXDateOrder dateOrder = vxYearMonthDay;
    VXYearType yearType = vxShortYear;
    VXMonthType monthType = vxLeadingZeroNumericMonth;
    VXDayType dayType = vxLeadingZeroNumericDay;
    KTString prefixSeparator; // before the three parts
    KTString firstSeparator = u"-";
    KTString secondSeparator = u"-";
    KTString suffixSeparator;
    VXLeadingDayType dayOfWeekType = vxNoLeadingDay;
    VXLeadingDayPosition dayOfWeekPosition = vxLeadingDayOfWeek;
    RDDayEnclosure dayOfWeekEnclosure = RDDayEnclosure::none;
    KTString dayOfWeekSeparator;
    VXDateEraType eraType = vxNoEra;
    VXDateCalendarType calendarType = vxGregorianCalendar;

    // Sets everything except windowsDefaultType from a locale's date pattern, such as "dddd, MMMM d, yyyy".
    void initialiseFromLocalePattern(std::u16string_view pattern, VXDateCalendarType);

    static std::span<const RDFormatProperty> getProperties();
    static KTRecordLayout layout();
    bool operator==(const RDDateFieldFormatInstance&) const = default;
};

struct RDTimeFieldFormatInstance {
    VXTimeBase timeBase = vx12Hour;
    VXAmPmType amPmType = vxAmPmAfter;
    VXHourType hourType = vxNumericHour;
    VXMinuteType minuteType = vxNumericMinute;
    VXSecondType secondType = vxNumericSecond;
    KTString hourMinuteSeparator = u":";
    KTString minuteSecondSeparator = u":";
    KTString amString = u" AM";
    KTString pmString = u" PM";

    // Sets the format from a locale's time pattern, such as "h:mm:ss tt". Returns false at the first part that it
    // doesn't understand; the parts before it are set.
    bool setFromTimePicture(std::u16string_view);

    static std::span<const RDFormatProperty> getProperties();
    static KTRecordLayout layout();
    bool operator==(const RDTimeFieldFormatInstance&) const = default;
};

enum class RDDateTimeOrder : std::int32_t { dateThenTime, timeThenDate, dateOnly, timeOnly };

// How the date and the time of a date-time are joined. Each of the two has its own format.
struct RDDateTimeFieldFormatInstance {
    RDDateTimeOrder dateTimeOrder = RDDateTimeOrder::dateThenTime;
    KTString dateTimeSeparator = u"  ";

    static std::span<const RDFormatProperty> getProperties();
    static KTRecordLayout layout();
    bool operator==(const RDDateTimeFieldFormatInstance&) const = default;
};

enum class RDWordWrap : std::int32_t { off, on };
enum class RDReadingOrder : std::int32_t { leftToRight, rightToLeft };

struct RDStringFieldFormatInstance {
    static constexpr std::uint32_t singleSpacing = 0x10000;

    RDWordWrap wordWrap = RDWordWrap::on;
    Twips firstLineIndent = 0;
    Twips leftIndent = 0;
    Twips rightIndent = 0;
    std::uint32_t lineSpacing = singleSpacing; // in twips for vxExactSpacing, otherwise a factor in 16.16 fixed point
    VXLineSpacingType lineSpacingType = vxMultipleSpacing;
    Twips characterSpacing = 0;
    std::uint16_t maxNumberOfLines = 0; // 0 means no limit
    VXTextFormat textInterpretation = vxStandardText;
    RDReadingOrder readingOrder = RDReadingOrder::leftToRight;

    static std::span<const RDFormatProperty> getProperties();
    static KTRecordLayout layout();
    bool operator==(const RDStringFieldFormatInstance&) const = default;
};

// The whole format of a field. The type of its values decides which parts apply.
struct RDFieldFormatInstance {
    RDCommonFieldFormatInstance common;
    RDNumericFieldFormatInstance number; // also of the integer types
    RDNumericFieldFormatInstance currency;
    RDBooleanFieldFormatInstance boolean;
    RDDateFieldFormatInstance date; // also of date-times
    RDTimeFieldFormatInstance time; // also of date-times
    RDDateTimeFieldFormatInstance dateTime;
    RDStringFieldFormatInstance string; // also of memos

    bool operator==(const RDFieldFormatInstance&) const = default;
};
