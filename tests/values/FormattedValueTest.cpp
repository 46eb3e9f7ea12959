/*
 * Checks the text that PFFormattedValue makes of numbers, dates, times and other values. A number
 * is split into a main text and four side texts, fixed and floating on either side, and each side
 * text has a shown form and a layout form that reserves space. The tests feed tables of values and
 * formats into the format functions and compare either the whole text or, through describe(), the
 * single pieces. Dates, times and their combinations are compared as main text. The last tests
 * cover sample values, searching and runs.
 */
#include "values/PFFormattedValue.h"

#include "messages/ktlib.h"
#include "values/PFSuppressedZero.h"
#include "values/UserDefaults.h"

using Numeric = RDNumericFieldFormatInstance;

// The parts of a value in their order; what only takes space is in brackets.
static std::string describe(const PFFormattedValue& value)
{
    // A positive number with a leading minus shows nothing but reserves the sign, which gives
    // "[-]"; equal forms are written once, without brackets.
    auto side = [](const PFSideText& text) {
        return text.shown == text.layout ? text.shown.toUtf8() : text.shown.toUtf8() + "[" + text.layout.toUtf8() + "]";
    };
    return side(value.fixedLeading) + "|" + side(value.floatingLeading) + "|" + value.mainText.toUtf8() + "|"
        + side(value.floatingTrailing) + "|" + side(value.fixedTrailing);
}

static std::string showNumber(double number, const Numeric& format)
{
    PFFormattedValue value;
    // Doubles are passed in hundredths, so 1234.5 goes in as 123450. The last argument lets the
    // currency symbol be shown.
    value.formatDouble(number * 100, format, true);
    return value.getText().toUtf8();
}

// What is rounded to zero counts as zero, in columns of each type. Unsigned numbers aren't rounded.
TEST(FormattedNumber, knowsWhatIsShownAsZero)
{
    RDFieldFormatInstance format;
    format.number = {.suppressIfZero = true, .decimalPlaces = 0, .roundingType = vxRoundToTen};
    // The value is read through its address, so its C++ type must have the width that the value
    // type stands for. That is why the calls below spell out std::int8_t, std::int16_t and so on.
    auto isZero = [&](RDValueType type, auto value) { return isSuppressedZero(type, &value, format); };
    EXPECT_TRUE(isZero(RDValueType::int8s, std::int8_t {-4}));
    EXPECT_TRUE(isZero(RDValueType::int16s, std::int16_t {4}));
    EXPECT_TRUE(isZero(RDValueType::int32s, std::int32_t {4}));
    // In hundredths, so this is 4, which rounds to 0 in steps of ten.
    EXPECT_TRUE(isZero(RDValueType::number, 400.0));
    // Halves are rounded away from zero: -5 becomes -10 and stays visible, while -4 above becomes
    // 0.
    EXPECT_FALSE(isZero(RDValueType::int16s, std::int16_t {-5}));
    EXPECT_FALSE(isZero(RDValueType::int32u, std::uint32_t {4}));
    EXPECT_TRUE(isZero(RDValueType::int8u, std::uint8_t {0}));
}

TEST(FormattedNumber, hasTheDigitsOfItsFormat)
{
    // Rounding comes first, then the digits are cut to the decimal places: 1.26 rounded to
    // hundredths stays 1.26 and is shown as "1.2" with one decimal. What rounds to zero loses its
    // sign and also takes the zero text. An unknown rounding type still gives a number. In the
    // case between two doubles, the hundredths lie above 2^53, where doubles are 2 apart, so
    // 9999999999999998 arrives and ends in .98.
    const struct {
        double number;
        // A new format has two decimals, rounds to hundredths, and uses a comma for thousands and
        // a point for decimals.
        Numeric format;
        const char* text;
    } cases[] = {
        {1234567.891, {}, "1,234,567.89"},
        {999.995, {}, "1,000.00"},
        {-0.001, {}, "0.00"},
        {0.29, {}, "0.29"},
        {100, {.decimalPlaces = 0, .roundingType = vxRoundToUnit}, "100"},
        {1500, {.roundingType = vxRoundToThousand}, "2,000.00"},
        {-1500, {.roundingType = vxRoundToThousand}, "-2,000.00"},
        {1.234, {.decimalPlaces = 4}, "1.2300"},
        {1.26, {.decimalPlaces = 1}, "1.2"},
        {1.0015, {.decimalPlaces = 3, .roundingType = vxRoundToThousandth}, "1.002"},
        {1.001, {.decimalPlaces = 3, .roundingType = vxRoundToTenThousandth}, "1.001"},
        {1.00005, {.decimalPlaces = 4, .roundingType = vxRoundToTenThousandth}, "1.0001"},
        {21674.22945, {.decimalPlaces = 4, .roundingType = vxRoundToTenThousandth}, "21,674.2295"},
        {1.0 / 3, {.decimalPlaces = 10, .roundingType = vxRoundToTenBillionth}, "0.3333333333"},
        {1234567.89125, {.decimalPlaces = 10, .roundingType = vxRoundToTenBillionth}, "1,234,567.8912500000"},
        {2.5, {.roundingType = static_cast<VXRoundingType>(99)}, "2.50"},
        {1234.5, {.thousandSymbol = u"' ", .decimalSymbol = u"--"}, "1' 234--50"},
        {1234.5, {.useThousandsSeparators = false, .decimalSymbol = u","}, "1234,50"},
        {0.5, {.useLeadingZero = false}, ".50"},
        {0, {.useLeadingZero = false}, ".00"},
        {0, {.useLeadingZero = false, .decimalPlaces = 0, .roundingType = vxRoundToUnit}, "0"},
        {0, {.zeroValueString = u"-"}, "-  "},
        {0.001, {.zeroValueString = u"-"}, "-  "},
        {99999999999999999.0, {}, "1.00e+17"},
        {99999999999999.99, {}, "99,999,999,999,999.98"}, // between two doubles
        {12345678901234.56, {}, "12,345,678,901,234.56"},
        {4111111111111111, {}, "4,111,111,111,111,111.00"},
        {-1.5e20, {.thousandSymbol = u".", .decimalSymbol = u","}, "-1,50e+20"},
        {INFINITY, {}, "Infinity"},
    };
    for (const auto& [number, format, text] : cases)
        EXPECT_EQ(showNumber(number, format), text) << number;
}

TEST(FormattedNumber, putsSymbolAndSignInTheirPlaces)
{
    const struct {
        VXCurrencySymbolType symbolType;
        // With a leading symbol, the inside position gives "$-5.00" and the outside one "-$5.00".
        // With a trailing symbol, inside gives "5.00-$" and outside "5.00$-". A fixed symbol moves
        // to the outermost piece, and takes the sign with it if the sign stands further out.
        VXCurrencyPositionType position;
        VXNegativeType negative;
        const char* below; // -5
        // The sign that a positive number lacks still counts in the layout form, so that the
        // digits of positive and negative numbers can line up.
        const char* above; // 5
    } cases[] = {
        {vxCSTNoSymbol, vxLeadingCurrencyInsideNegative, vxNotNegative, "||5.00||", "||5.00||"},
        {vxCSTNoSymbol, vxLeadingCurrencyInsideNegative, vxLeadingMinus, "|-|5.00||", "|[-]|5.00||"},
        {vxCSTFloatingSymbol, vxLeadingCurrencyInsideNegative, vxLeadingMinus, "|$-|5.00||", "|$[$-]|5.00||"},
        {vxCSTFloatingSymbol, vxLeadingCurrencyOutsideNegative, vxLeadingMinus, "|-$|5.00||", "|$[-$]|5.00||"},
        {vxCSTFloatingSymbol, vxLeadingCurrencyInsideNegative, vxBracketed, "|$(|5.00|)|", "|$[$(]|5.00|[)]|"},
        {vxCSTFloatingSymbol, vxLeadingCurrencyOutsideNegative, vxBracketed, "|($|5.00|)|", "|$[($]|5.00|[)]|"},
        {vxCSTFloatingSymbol, vxTrailingCurrencyInsideNegative, vxTrailingMinus, "||5.00|-$|", "||5.00|$[-$]|"},
        {vxCSTFloatingSymbol, vxTrailingCurrencyOutsideNegative, vxTrailingMinus, "||5.00|$-|", "||5.00|$[$-]|"},
        {vxCSTFixedSymbol, vxLeadingCurrencyInsideNegative, vxLeadingMinus, "$|-|5.00||", "$|[-]|5.00||"},
        {vxCSTFixedSymbol, vxLeadingCurrencyOutsideNegative, vxLeadingMinus, "-$||5.00||", "$[-$]||5.00||"},
        {vxCSTFixedSymbol, vxTrailingCurrencyOutsideNegative, vxBracketed, "|(|5.00||$)", "|[(]|5.00||$[$)]"},
    };
    for (const auto& [symbolType, position, negative, below, above] : cases) {
        const Numeric format {.negativeType = negative, .currencySymbolType = symbolType, .currencyPosition = position};
        for (int sign : {-1, 1}) {
            PFFormattedValue value;
            value.formatDouble(sign * 500, format, true);
            EXPECT_EQ(describe(value), sign < 0 ? below : above);
        }
        // With the sign reversed, 5 has to look exactly as -5 does without it, including the space
        // it takes.
        Numeric reversed = format;
        reversed.displayReverseSign = true;
        PFFormattedValue value;
        value.formatDouble(500, reversed, true);
        EXPECT_EQ(describe(value), below);
    }
}

TEST(FormattedNumber, joinsWhatTouchesTheEdge)
{
    const Numeric format {
        .negativeType = vxBracketed,
        .currencySymbolType = vxCSTFloatingSymbol,
        .useOneSymbolPerPage = true,
        .auxiliaryTextFirst = u" kg",
        .auxiliaryTextSecond = u"~",
    };
    // The alignment decides which side texts become part of the main text: right alignment pulls
    // in the leading ones, left alignment the trailing ones, and plain text both. With the default
    // layout they all stay apart. The second auxiliary text goes before the number, the first one
    // after it.
    auto show = [&](PFValueLayout layout, bool showsSymbol) {
        PFFormattedValue value(layout);
        value.formatDouble(-500, format, showsSymbol);
        return describe(value);
    };
    EXPECT_EQ(show({}, true), "|~$(|5.00|) kg|");
    EXPECT_EQ(show({}, false), "|~([~$(]|5.00|) kg|"); // the space for the symbol stays
    EXPECT_EQ(show({.alignment = vxRightAlign}, true), "||~$(5.00|) kg|");
    EXPECT_EQ(show({.alignment = vxLeftAlign}, true), "|~$(|5.00) kg||");
    EXPECT_EQ(show({.isPlainText = true}, true), "||~$(5.00) kg||");
}

TEST(FormattedNumber, integersKeepTheirDigits)
{
    // Integers are passed in whole units, not in hundredths as for formatDouble.
    auto show = [](auto number, const Numeric& format) {
        PFFormattedValue value;
        value.formatInteger(number, format);
        return describe(value);
    };
    const Numeric units {.decimalPlaces = 0, .roundingType = vxRoundToUnit};
    // The magnitude 2147483648 doesn't fit into std::int32_t, so the sign can't be removed by
    // negating the number in its own type.
    EXPECT_EQ(show(INT32_MIN, units), "|-|2,147,483,648||");
    EXPECT_EQ(show(UINT32_MAX, units), "||4,294,967,295||");
    // An unsigned number is neither rounded nor reversed, and reserves no space for a sign: 7
    // stays 7.00 even with rounding to tens.
    EXPECT_EQ(show(7u, Numeric {.displayReverseSign = true, .roundingType = vxRoundToTen}), "||7.00||");
    // A signed one is rounded, here 1500 to 2000, and then filled up to four decimals.
    EXPECT_EQ(show(1500, Numeric {.decimalPlaces = 4, .roundingType = vxRoundToThousand}), "|[-]|2,000.0000||");
    EXPECT_EQ(show(0, Numeric {.zeroValueString = u"none"}), "|[-]|none  ||");
}

TEST(FormattedDate, hasThePartsOfItsFormat)
{
    // Month and weekday names come from the locale, so it has to be set before anything is
    // formatted and must last until the end of the test.
    UserDefaults user("en_US.UTF-8");
    const KTDate date = YearMonthDayToDate(2005, 4, 3); // a Sunday
    // A missing part takes one separator with it: year and day are joined by the first, month and
    // day by the second. The calendar changes the year, 2005 + 543 = 2548 for the Thai one and
    // year 17 of its era for the Japanese one, or the language, as in "avr."; an unknown calendar
    // changes neither. An unknown order gives an empty text but is no failure.
    const struct {
        RDDateFieldFormatInstance format;
        const char* text;
    } cases[] = {
        {{}, "05-04-03"},
        {{.dateOrder = vxDayMonthYear,
             .yearType = vxLongYear,
             .monthType = vxLongMonth,
             .dayType = vxNumericDay,
             .firstSeparator = u". ",
             .secondSeparator = u" "},
            "3. April 2005"},
        {{.monthType = vxNoMonth, .firstSeparator = u"/"}, "05/03"},
        {{.yearType = vxNoYear, .firstSeparator = u"/"}, "04-03"},
        {{.monthType = vxNoMonth, .dayType = vxNoDay}, "05"},
        {{.prefixSeparator = u"<",
             .suffixSeparator = u">",
             .dayOfWeekType = vxShortLeadingDay,
             .dayOfWeekEnclosure = RDDayEnclosure::wideRound,
             .dayOfWeekSeparator = u" "},
            "\uFF08Sun\uFF09 <05-04-03>"},
        {{.dayOfWeekType = vxLongLeadingDay, .dayOfWeekPosition = vxTrailingDayOfWeek, .dayOfWeekSeparator = u", "},
            "05-04-03, Sunday"},
        {{.monthType = vxShortMonth, .calendarType = vxGregorianMEFrenchCalendar}, "05-avr.-03"},
        {{.yearType = vxLongYear, .calendarType = static_cast<VXDateCalendarType>(99)}, "2005-04-03"},
        {{.yearType = vxLongYear, .calendarType = vxThaiCalendar}, "2548-04-03"},
        {{.yearType = vxLongYear, .eraType = vxLongEra, .calendarType = vxJapaneseCalendar}, "平成 17-04-03"},
        {{.eraType = vxShortEra, .calendarType = vxJapaneseCalendar}, "平 17-04-03"},
        {{.dateOrder = static_cast<VXDateOrder>(7)}, ""},
    };
    for (const auto& [format, text] : cases) {
        PFFormattedValue value;
        EXPECT_EQ(value.formatDate(date, format), success);
        EXPECT_EQ(value.mainText.toUtf8(), text);
    }

    PFFormattedValue value;
    // A missing date is a success with an empty text, unlike the unknown types below.
    EXPECT_EQ(value.formatDate(noDate, {}), success);
    EXPECT_EQ(value.mainText, u"");
    // One value below the enumerations and one above them, since both would miss a table of
    // formats. The year is tried in two calendars because an era can come with it.
    for (std::int32_t unknown : {-1, 9}) {
        for (VXDateCalendarType calendar : {vxGregorianCalendar, vxJapaneseCalendar}) {
            const RDDateFieldFormatInstance format {
                .yearType = static_cast<VXYearType>(unknown), .eraType = vxLongEra, .calendarType = calendar};
            EXPECT_EQ(value.formatDate(date, format), codes::notSupported);
        }
        EXPECT_EQ(value.formatDate(date, {.monthType = static_cast<VXMonthType>(unknown)}), codes::notSupported);
        EXPECT_EQ(value.formatDate(date, {.dayType = static_cast<VXDayType>(unknown)}), codes::notSupported);
        // Nothing of the date may stay behind after a failure, not even the parts that come before
        // the unknown one.
        EXPECT_EQ(value.mainText, u"");
    }
}

TEST(FormattedDate, putsTheMonthIntoTheCaseThatItHasBesideADay)
{
    UserDefaults user("pl_PL.UTF-8");
    RDDateFieldFormatInstance format {.dateOrder = vxDayMonthYear,
        .yearType = vxLongYear,
        .monthType = vxLongMonth,
        .dayType = vxNumericDay,
        .firstSeparator = u" ",
        .secondSeparator = u" "};
    PFFormattedValue value;
    EXPECT_EQ(value.formatDate(YearMonthDayToDate(2005, 4, 3), format), success);
    EXPECT_EQ(value.mainText, u"3 kwietnia 2005");
    // Beside a day the month is in the genitive, "kwietnia"; alone with the year it is in the
    // nominative, "kwiecień". The separator after the missing day has to go too.
    format.dayType = vxNoDay;
    EXPECT_EQ(value.formatDate(YearMonthDayToDate(2005, 4, 3), format), success);
    EXPECT_EQ(value.mainText, u"kwiecień 2005");
}

TEST(FormattedTime, followsItsClock)
{
    // Times count seconds from midnight, and a full day wraps to 12:00:00 AM. An hour without
    // leading zero keeps its width with a space. The AM text brings its own space, as in "AM ",
    // and without minutes the separator after the hour stands before the seconds.
    const struct {
        KTTime time;
        RDTimeFieldFormatInstance format;
        const char* text;
    } cases[] = {
        {HourMinuteSecondToTime(0, 5, 0), {}, "12:05:00 AM"},
        {HourMinuteSecondToTime(12, 30, 0), {}, "12:30:00 PM"},
        {HourMinuteSecondToTime(13, 0, 0), {}, "01:00:00 PM"},
        {secondsPerDay, {}, "12:00:00 AM"},
        {HourMinuteSecondToTime(9, 5, 7), {.hourType = vxNumericHourNoLeadingZero}, " 9:05:07 AM"},
        {HourMinuteSecondToTime(9, 5, 7), {.amPmType = vxAmPmBefore, .amString = u"AM "}, "AM 09:05:07"},
        {HourMinuteSecondToTime(21, 5, 7), {.timeBase = vx24Hour, .secondType = vxNumericNoSecond}, "21:05"},
        {HourMinuteSecondToTime(21, 5, 7),
            {.timeBase = vx24Hour, .minuteType = vxNoMinute, .hourMinuteSeparator = u"h"}, "21h07"},
        {noTime, {}, ""},
    };
    for (const auto& [time, format, text] : cases) {
        PFFormattedValue value;
        value.formatTime(time, format);
        EXPECT_EQ(value.mainText.toUtf8(), text);
    }
}

TEST(FormattedDateTime, joinsWhatIsThere)
{
    using enum RDDateTimeOrder;
    const KTDate date = YearMonthDayToDate(2005, 4, 3);
    // The two spaces between date and time appear only when both are shown. An unknown order shows
    // neither, yet succeeds.
    const struct {
        RDDateTimeOrder order;
        const char* both;
        const char* dateAlone;
        const char* timeAlone;
    } cases[] = {
        {dateThenTime, "05-04-03  01:00:00", "05-04-03", "01:00:00"},
        {timeThenDate, "01:00:00  05-04-03", "05-04-03", "01:00:00"},
        {dateOnly, "05-04-03", "05-04-03", ""},
        {timeOnly, "01:00:00", "", "01:00:00"},
        {static_cast<RDDateTimeOrder>(4), "", "", ""},
    };
    for (const auto& [order, both, dateAlone, timeAlone] : cases) {
        // formatDateTime takes the whole set of formats, since it needs those of the date and the
        // time besides the order.
        RDFieldFormatInstance format;
        format.time.timeBase = vx24Hour;
        format.dateTime.dateTimeOrder = order;
        auto show = [&](KTDate date, KTTime time) {
            PFFormattedValue value;
            EXPECT_EQ(value.formatDateTime(date, time, format), success);
            return value.mainText.toUtf8();
        };
        EXPECT_EQ(show(date, 3600), both);
        EXPECT_EQ(show(date, noTime), dateAlone);
        EXPECT_EQ(show(noDate, 3600), timeAlone);
        EXPECT_EQ(show(noDate, noTime), "");
    }
}

TEST(FormattedValue, showsEveryTypeInItsFormat)
{
    using enum RDValueType;
    const RDFieldFormatInstance format;
    const struct {
        RDValueType type;
        // In bytes. A string of 20 bytes holds ten UTF-16 units, one of them for the terminator,
        // which leaves nine X.
        std::uint32_t size;
        // The unsigned samples have the bits of the signed ones: -55 in one byte is 256 - 55 =
        // 201, and -5555 in two bytes is 65536 - 5555 = 59981.
        const char* sample;
        VXAlignment alignment;
    } cases[] = {
        {int8s, 1, "-55.00", vxRightAlign},
        {int8u, 1, "201.00", vxRightAlign},
        {int16s, 2, "-5,555.00", vxRightAlign},
        {int16u, 2, "59,981.00", vxRightAlign},
        {int32s, 4, "-5,555,555.00", vxRightAlign},
        {int32u, 4, "4,289,411,741.00", vxRightAlign},
        {number, 8, "-55,555.56", vxRightAlign},
        {currency, 8, "-55,555.56", vxRightAlign},
        {boolean, 2, "True", vxLeftAlign},
        {date, 4, "99-03-01", vxLeftAlign},
        {time, 4, "01:23:45 PM", vxLeftAlign},
        {dateTime, 8, "99-03-01  01:23:45 PM", vxLeftAlign},
        {string, 20, "XXXXXXXXX", vxLeftAlign},
        {string, 0, "", vxLeftAlign},
    };
    for (const auto& [type, size, sample, alignment] : cases) {
        PFFormattedValue value;
        EXPECT_EQ(value.formatSampleValue(type, size, format), success);
        EXPECT_EQ(value.getText().toUtf8(), sample);
        EXPECT_EQ(value.layout.alignment, alignment);
        // The value still holds the sample, so this also shows that a null value clears the
        // earlier text.
        EXPECT_EQ(value.format(type, nullptr, format), success);
        EXPECT_EQ(value.getText(), u"");
    }
    PFFormattedValue value;
    // A memo doesn't depend on the size: 0 gives a long sample here, while it gives an empty one
    // for a string.
    EXPECT_EQ(value.formatSampleValue(persistentMemo, 0, format), success);
    EXPECT_EQ(value.getText().getCharCount(), 254);
    for (RDValueType type : {transientMemo, blob, none})
        EXPECT_EQ(value.formatSampleValue(type, 4, format), codes::notSupported);
    EXPECT_EQ(value.formatBoolean(false, {vxYOrN}), success);
    EXPECT_EQ(value.mainText, u"N");
    EXPECT_EQ(value.formatBoolean(false, {static_cast<VXBooleanOutputType>(5)}), codes::notSupported);
}

TEST(FormattedValue, isSearchedAsAWhole)
{
    PFFormattedValue value;
    value.layout.rotation = 90;
    value.formatDouble(-500, {.currencySymbolType = vxCSTFloatingSymbol, .currencySymbol = u"kr\u00A0"}, true);
    // The match starts in the symbol and ends at the sign, so the pieces have to be searched as
    // one text. An ordinary space also finds the no-break space.
    EXPECT_EQ(value.findText(u"R -", 0, KTCase::ignore, false), 1);
    // The only match starts at 1, before the position where this search begins.
    EXPECT_EQ(value.findText(u"R -", 2, KTCase::ignore, false), KTString::notFound);
    EXPECT_EQ(value.findText(u"", 99, KTCase::ignore, false), KTString::notFound);

    // From here on the text comes from the runs and no longer from the number formatted above.
    value.runs = {{u"one ", 0}, {u"two", 4, true}, {u"three", 8}};
    value.truncateRuns(2);
    EXPECT_EQ(value.getText(), u"one two");
    EXPECT_EQ(value.getFirstRunText(), u"one ");
    // Clears the text, runs included, but must keep the layout that was set at the start.
    value.reset();
    EXPECT_EQ(value.getText(), u"");
    EXPECT_EQ(value.layout.rotation, 90);
}
