/*
 * Checks the way from the bytes of a value to text and back: text as fields show it, literals as
 * formulas write them, and values read from what people type. Value keeps bytes and type together,
 * so one table can mix types and results are compared byte by byte. Tests that rely on a locale
 * hold a UserDefaults object while they run. The last test covers the first and last value of a
 * date or time group and what grouping changes in the format.
 */
#include "values/PFValueText.h"

#include "values/PFPeriodValue.h"
#include "values/UserDefaults.h"
#include "values/designers/PFTextToValue.h"

using DateTime = std::array<std::int32_t, 2>;

namespace {

// The bytes of a value and its type.
struct Value {
    RDValueType type;
    std::vector<std::byte> bytes;

    // Copies the value as it lies in memory, so T must be the exact type of the stored value and
    // trivially copyable: std::int16_t for a boolean, two 32-bit numbers for a date with time.
    template <typename T>
    Value(RDValueType type, const T& value)
        : type(type)
        , bytes(sizeof value)
    {
        std::memcpy(bytes.data(), &value, sizeof value);
    }
};

} // namespace

// Makes a missing result visible as "none", so that it differs from an empty text.
static std::string toUtf8(const std::optional<KTString>& text) { return text ? text->toUtf8() : "none"; }

static const KTDate january31 = YearMonthDayToDate(2024, 1, 31);
// In seconds since midnight, 32700.
static constexpr KTTime nineFive = 9 * 3600 + 5 * 60;

TEST(ValueText, asFieldsShowIt)
{
    using enum RDValueType;
    UserDefaults user("en_US.UTF-8");
    // Numbers are in hundredths: 123.456 is 1.23456, shown in full by the display text and as 1.23
    // by the formatted one. The two also differ for missing parts, which the display text writes
    // as zeros and the formatted text leaves out. Midnight beside a date is left out in the same
    // way.
    const struct {
        Value value;
        const char* displayText; // missing dates as zeros
        const char* formattedText;
    } cases[] = {
        {{int16s, std::int16_t {-1234}}, "-1,234", "-1,234"},
        {{number, 123.456}, "1.23456", "1.23"},
        {{number, 100.0000000001}, "1.00", "1.00"},
        {{currency, 500.0}, "$5.00", "$5.00"},
        {{boolean, std::int16_t {1}}, "True", "True"},
        {{date, january31}, "1/31/2024", "1/31/2024"},
        {{date, noDate}, "0/0/0", ""},
        {{time, nineFive}, " 9:05:00AM", " 9:05:00AM"},
        {{time, noTime}, "12:00:00 AM", ""},
        {{dateTime, DateTime {january31, nineFive}}, "1/31/2024  9:05:00AM", "1/31/2024  9:05:00AM"},
        {{dateTime, DateTime {january31, 0}}, "1/31/2024 12:00:00AM", "1/31/2024"},
        {{dateTime, DateTime {noDate, noTime}}, "0/0/0 12:00:00 AM", ""},
        {{dateTime, DateTime {noDate, nineFive}}, "0/0/0  9:05:00AM", " 9:05:00AM"},
        {{string, std::array {u'a', u'\0'}}, "a", "a"},
        {{blob, 0}, "none", "none"},
        {{persistentMemo, 0}, "none", "none"},
    };
    for (const auto& [value, displayText, formattedText] : cases) {
        EXPECT_EQ(toUtf8(valueToDisplayText(value.type, value.bytes.data(), {.showsAllDecimals = true})), displayText);
        EXPECT_EQ(toUtf8(formatValueText(value.type, value.bytes.data())), formattedText);
    }
    EXPECT_EQ(toUtf8(valueToDisplayText(date, &january31, {.usesDateFormat = true})), "1/31/2024");
    // A null value gives an empty text, whereas a type without a text form, like the blob above,
    // gives none at all.
    EXPECT_EQ(toUtf8(valueToDisplayText(date, nullptr)), "");
    RDFieldFormatInstance format;
    // Only the day is switched off here; the order, the separator and the long year of the result
    // are still those of the locale.
    format.date.dayType = vxNoDay;
    EXPECT_EQ(toUtf8(formatValueText(date, &january31, &format)), "1/2024");
}

// Literals are written in the same way everywhere, whatever the user's formats are.
TEST(ValueText, asFormulasWriteIt)
{
    using enum RDValueType;
    // A comma for decimals and a text for zero would both show in fields. The literals must ignore
    // them: zero is "0.00", neither "0,00" nor "nil".
    UserDefaults user("de_DE.UTF-8", {{u"NumericUseSystemDefaults", u"No"}, {u"NumericZeroValue", u"nil"}});
    // The bytes count, not the C++ type: -1 in one byte is read as 255 for int8u. Missing dates
    // and times are written with zeros, and infinity has no literal. The style picks the function
    // name, such as Date or CDate.
    const struct {
        Value value;
        PFLiteralStyle style;
        const char* text;
    } cases[] = {
        {{int8u, std::int8_t {-1}}, PFLiteralStyle::vortane, "255"},
        {{int32s, INT32_MIN}, PFLiteralStyle::vortane, "-2147483648"},
        {{number, 0.0}, PFLiteralStyle::vortane, "0.00"},
        {{number, -0.0001}, PFLiteralStyle::vortane, "-0.000001"},
        {{number, 123456789.125}, PFLiteralStyle::vortane, "1234567.89125"},
        {{number, 1e22}, PFLiteralStyle::vortane, "100000000000000000000.00"},
        {{number, HUGE_VAL}, PFLiteralStyle::vortane, "none"},
        {{currency, -1250.0}, PFLiteralStyle::vortane, "$-12.50"},
        {{currency, 1250.0}, PFLiteralStyle::basic, "CCur (12.50)"},
        {{boolean, std::int16_t {1}}, PFLiteralStyle::basic, "True"},
        {{date, january31}, PFLiteralStyle::plain, "Date (2024, 01, 31)"},
        {{date, january31}, PFLiteralStyle::vortane, "CDate (2024, 01, 31)"},
        {{date, noDate}, PFLiteralStyle::plain, "Date (0, 0, 0)"},
        {{time, nineFive}, PFLiteralStyle::vortane, "CTime (9, 05, 00)"},
        {{time, noTime}, PFLiteralStyle::basic, "CTime (0, 0, 0)"},
        {{dateTime, DateTime {january31, nineFive}}, PFLiteralStyle::vortane, "CDateTime (2024, 01, 31, 09, 05, 00)"},
        {{dateTime, DateTime {noDate, noTime}}, PFLiteralStyle::plain, "DateTime (0, 0, 0, 0, 0, 0)"},
        {{blob, 0}, PFLiteralStyle::plain, "none"},
    };
    for (const auto& [value, style, text] : cases)
        EXPECT_EQ(toUtf8(valueToFormulaText(value.type, value.bytes.data(), style)), text);
    // Longer than a literal may be, so the text is cut to 65534 characters.
    std::u16string longText(70000, u'x');
    EXPECT_EQ(valueToFormulaText(string, longText.c_str(), PFLiteralStyle::plain)->getCharCount(), 65534);
}

TEST(TextToValue, readsWhatPeopleWrite)
{
    using enum RDValueType;
    UserDefaults user("en_US.UTF-8");
    const KTTime night = HourMinuteSecondToTime(22, 30, 0);
    // Brackets and a minus on either side make a number negative, so "(1,234.50)" becomes -123450
    // hundredths. A number too large for int8u keeps its low byte, 300 - 256 = 44, while int32s
    // stops at its maximum. A time can be taken from a text with a date, and a date with time may
    // lack the time, which then is noTime rather than 0.
    const struct {
        const char16_t* text;
        Value value;
    } cases[] = {
        {u"(1,234.50)", {number, -123450.0}},
        {u" 1,234.50- ", {number, -123450.0}},
        {u"-$5", {currency, -500.0}},
        {u"+1E+3", {number, 100000.0}},
        {u".5", {number, 50.0}},
        {u"300", {int8u, std::int8_t {44}}},
        {u"-7", {int16s, std::int16_t {-7}}},
        {u"99999999999", {int32s, INT32_MAX}},
        {u"4294967295", {int32u, UINT32_MAX}},
        {u"true", {boolean, std::int16_t {1}}},
        {u"FALSE", {boolean, std::int16_t {0}}},
        {u"1/31/2024", {date, january31}},
        {u"January 31, 2024", {date, january31}},
        {u"0/0/0", {date, noDate}},
        {u"CDate (2024, 1, 31)", {date, january31}},
        {u"Date (0, 0, 0)", {date, noDate}},
        {u"30 December 1899", {date, oleOrigin}},
        {u"10:30 PM", {time, night}},
        {u"22:30", {time, night}},
        {u"12:15 AM", {time, 15 * 60}},
        {u"1/31/2024 10:30 PM", {time, night}},
        {u"CTime (22, 30, 00)", {time, night}},
        {u"Time (0, 0, 0)", {time, 0}},
        {u"1/31/2024", {dateTime, DateTime {january31, noTime}}},
        {u"1/31/2024 10:30:00 PM", {dateTime, DateTime {january31, night}}},
        {u"31 January 2024 22:30", {dateTime, DateTime {january31, night}}},
        {u"CDateTime (2024, 01, 31, 22, 30, 00)", {dateTime, DateTime {january31, night}}},
        {u"ab", {string, std::array {u'a', u'b', u'\0'}}},
    };
    for (const auto& [text, value] : cases)
        EXPECT_EQ(textToValue(value.type, text), value.bytes) << KTString(text).toUtf8();

    // All of these must give no value at all, not a partial one: the number before "12a" ends, the
    // date in front of "xx" and the hour in "10:" are given up as well. Dates that don't exist,
    // like February 30, are refused in both notations.
    const struct {
        RDValueType type;
        const char16_t* text;
    } others[] = {
        {number, u""},
        {number, u"-"},
        {number, u"12a"},
        {number, u"1.2.3"},
        {number, u"5-6"},
        {boolean, u"maybe"},
        {date, u""},
        {date, u"10:30"},
        {date, u"2/30/2024"},
        {date, u"CDate (50, 1, 1)"},
        {date, u"CDate (2024, 2, 30)"},
        {date, u"CDate (2024, 1"},
        {date, u"CDate (a, b, c)"},
        {time, u"1/31/2024"},
        {time, u"25:00"},
        {time, u":30"},
        {time, u"10:"},
        {time, u"noon"},
        {time, u"noon:30"},
        {dateTime, u"CDateTime (2024, 01, 31)"},
        {dateTime, u"1/31/2024 xx"},
    };
    for (const auto& [type, text] : others)
        EXPECT_EQ(textToValue(type, text), std::nullopt) << KTString(text).toUtf8();
    // A type that can't be read from text gives empty bytes, which is not the same as the missing
    // value for bad text.
    EXPECT_EQ(textToValue(blob, u"x"), std::vector<std::byte>());
}

TEST(TextToValue, readsWhatFieldsShow)
{
    using enum RDValueType;
    const KTTime morning = HourMinuteSecondToTime(10, 11, 12);
    // The number has no more than two decimals and the amount none, so nothing is lost when a
    // locale shows few of them.
    const Value values[] = {
        {number, -123456.0},
        {currency, -123400.0},
        {date, january31},
        {time, morning},
        {dateTime, DateTime {january31, morning}},
    };
    for (const char* locale : {"en_US.UTF-8", "de_CH.UTF-8", "fr_FR.UTF-8", "fi_FI.UTF-8", "bg_BG.UTF-8", "hu_HU.UTF-8",
             "ar_SA.UTF-8", "zh_TW.UTF-8"}) {
        // Lives for one pass, so each locale is taken back before the next one is set.
        UserDefaults user(locale);
        for (const Value& value : values) {
            std::optional<KTString> text = valueToDisplayText(value.type, value.bytes.data());
            ASSERT_TRUE(text);
            EXPECT_EQ(textToValue(value.type, *text), value.bytes) << locale << ": " << text->toUtf8();
        }
        // The English "pm" has to work beside the signs of every locale in the list; the result is
        // 32700 + 43200 = 75900 seconds.
        EXPECT_EQ(textToValue(time, u"9:05 pm"), Value(time, nineFive + 12 * 3600).bytes) << locale;
    }
}

TEST(TextToValue, heedsWhatItsCallerAsksFor)
{
    using enum RDValueType;
    UserDefaults user("de_DE.UTF-8", {{u"BooleanOutputType", u"YN"}});
    // The German symbols make the point a thousands separator and the comma the decimal one:
    // 1234.5, or 123450 hundredths.
    EXPECT_EQ(textToValue(number, u"1.234,5"), Value(number, 123450.0).bytes);
    EXPECT_EQ(textToValue(currency, u"-5 €"), Value(currency, -500.0).bytes);
    EXPECT_EQ(textToValue(currency, u"€ 1 234,50"), Value(currency, 123450.0).bytes); // as others write it
    EXPECT_EQ(textToValue(currency, u"12,- €"), Value(currency, 1200.0).bytes);
    EXPECT_EQ(textToValue(boolean, u"j"), Value(boolean, std::int16_t {1}).bytes);
    EXPECT_EQ(textToValue(boolean, u"true"), Value(boolean, std::int16_t {1}).bytes);
    EXPECT_EQ(textToValue(date, u"31.01.2024"), Value(date, january31).bytes);
    const PFNumberSymbols english;
    // Symbols from the caller take precedence over those of the locale.
    EXPECT_EQ(textToValue(number, u"1,234.5", {.symbols = &english}), Value(number, 123450.0).bytes);

    // Reads as far as it can and ignores the rest; without isLenient the same text gives no value,
    // as the test above shows.
    EXPECT_EQ(textToValue(int32s, u"12a", {.isLenient = true}), Value(int32s, 12).bytes);
    // An unreadable boolean becomes -1 here, which differs from both 0 and 1.
    EXPECT_EQ(textToValue(boolean, u"maybe", {.isLenient = true}), Value(boolean, std::int16_t {-1}).bytes);

    // A declared length can't shorten a date below its four bytes, but a longer one adds zero
    // bytes, as the next case shows.
    EXPECT_EQ(textToValue(date, u"31.01.2024", {.declaredLength = 1}), Value(date, january31).bytes);
    EXPECT_EQ(textToValue(date, u"31.01.2024", {.declaredLength = 8}), Value(date, DateTime {january31, 0}).bytes);
    // The emoji takes two UTF-16 units and only one is left after "a". Half a pair must not be
    // stored, so zeros fill the space, with one more unit for the terminator.
    EXPECT_EQ(textToValue(string, u"a😀", {.declaredLength = 2}), Value(string, std::array {u'a', u'\0', u'\0'}).bytes);
}

TEST(PeriodValue, isAnEndOfThePeriod)
{
    using enum RDValueType;
    using enum PFPeriodEnd;
    const KTDate may5 = YearMonthDayToDate(2024, 5, 5);
    const KTDate may1 = YearMonthDayToDate(2024, 5, 1);
    const KTDate may31 = YearMonthDayToDate(2024, 5, 31);
    constexpr std::uint16_t month = 4, minute = 9;
    // For a date or a time only the first part counts. Grouping by month clears the time to
    // noTime, while grouping by minute keeps the day and turns 61 seconds into 60. The time 3601
    // lies in the hour from 3600 to 7199, so its last value is 7199. A condition or type that
    // can't be grouped gives size 0.
    const struct {
        Value value;
        std::uint16_t condition;
        PFPeriodEnd end;
        DateTime parts;
        std::size_t size;
    } cases[] = {
        {{date, may5}, month, first, {may1}, 4},
        {{date, may5}, month, last, {may31}, 4},
        {{date, noDate}, month, last, {noDate}, 4},
        {{time, 3601}, 2, last, {7199}, 4},
        {{dateTime, DateTime {may5, 61}}, month, first, {may1, noTime}, 8},
        {{dateTime, DateTime {may5, 61}}, minute, first, {may5, 60}, 8},
        {{dateTime, DateTime {may5, 61}}, 12, first, {}, 0},
        {{number, 5.0}, month, first, {}, 0},
    };
    for (const auto& [value, condition, end, parts, size] : cases) {
        RDFieldFormatInstance format;
        PFPeriodValue result = makeDateTimeGroupValue(value.bytes.data(), value.type, condition, format, end);
        EXPECT_EQ(result.parts, parts);
        EXPECT_EQ(result.size, size);
        // Unless parts are to be hidden, the date format must stay as it was.
        EXPECT_EQ(format.date, RDDateFieldFormatInstance());
        bool isDateOnly = format.dateTime.dateTimeOrder == RDDateTimeOrder::dateOnly;
        // The one change to expect: a date with time that is grouped by month shows its date only.
        EXPECT_EQ(isDateOnly, value.type == dateTime && condition == month);
    }

    RDFieldFormatInstance format;
    // With hideParts the format loses what is finer than the group, so just the year remains here,
    // and the time below loses its seconds.
    makeDateTimeGroupValue(&may5, date, 7, format, first, PFPeriodFormat::hideParts);
    EXPECT_EQ(toUtf8(formatValueText(date, &may5, &format)), "2024");
    makeDateTimeGroupValue(&nineFive, time, 1, format, first, PFPeriodFormat::hideParts);
    EXPECT_EQ(toUtf8(formatValueText(time, &nineFive, &format)), "09:05 AM");
}
