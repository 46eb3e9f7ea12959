/*
 * Checks the seven field formats: that they survive being stored and loaded, stay consistent while
 * they are changed, and can be read from locale patterns. The typed test runs once per format and
 * walks getProperties(), so a newly listed property is covered without a new test. The other tests
 * use fixed data: a record written value by value, setter calls that build on each other, and
 * tables of patterns with the format expected from each.
 */
#include "values/RDFieldFormatInstance.h"

#include "ktlib/files/KTMemFile.h"
#include "values/RDFormatProperty.h"

// Has no state of its own; the typed suite needs a fixture template, and the tests get the format
// as TypeParam.
template <typename Format>
class FieldFormat : public testing::Test {
};
using Formats = testing::Types<RDCommonFieldFormatInstance, RDNumericFieldFormatInstance, RDBooleanFieldFormatInstance,
    RDDateFieldFormatInstance, RDTimeFieldFormatInstance, RDDateTimeFieldFormatInstance, RDStringFieldFormatInstance>;
TYPED_TEST_SUITE(FieldFormat, Formats);

// Every property has another value than a new format.
template <typename Format>
static Format changedFormat()
{
    Format format;
    // A number that is zero by default gets the next of 4, 5, 6 and so on, and one that isn't
    // becomes 0. The values passed in differ, so two properties that swap places in the record can
    // be noticed.
    std::int64_t number = 3;
    for (const RDFormatProperty& property : Format::getProperties()) {
        // Properties without getNumber are taken to be texts, so one of another type would break
        // the cast below.
        if (property.getNumber)
            property.setNumber(&format, property.getNumber(&format) == 0 ? ++number : 0);
        else
            *static_cast<KTString*>(property.field.find(&format)) += u"x";
    }
    return format;
}

TYPED_TEST(FieldFormat, storesAllProperties)
{
    const TypeParam format = changedFormat<TypeParam>();
    const TypeParam fresh;
    // Makes sure that the numbers did change; otherwise a property that is never stored would pass
    // the round trip with its default.
    for (const RDFormatProperty& property : TypeParam::getProperties()) {
        if (property.getNumber) {
            EXPECT_NE(property.getNumber(&format), property.getNumber(&fresh)) << property.field.name;
        }
    }

    KTMemFile file;
    KTRecordArchive archive(file);
    ASSERT_EQ(storeRecord(archive, format), success);
    // Writing leaves the archive at its end, so it has to go back before the load.
    ASSERT_EQ(archive.rewind(), success);
    TypeParam loaded;
    ASSERT_EQ(loadRecord(archive, loaded), success);
    EXPECT_EQ(dumpRecord(loaded), dumpRecord(format));
    EXPECT_EQ(loaded, format);
}

// A record as others write it, which pins down the order and the sizes of the values.
TEST(NumericFormat, readsAnOlderRecord)
{
    KTMemFile file;
    KTRecordArchive archive(file);
    // Flags and the decimal places take 16 bits each, enumerations 32. One value of another width
    // would shift all that follow it.
    ASSERT_EQ(archive.startRecord(RecordType {248}, 0x0700, 1), success);
    ASSERT_EQ(archive.store(std::int16_t {1}), success); // suppressIfZero
    ASSERT_EQ(archive.store(std::int32_t {vxBracketed}), success);
    ASSERT_EQ(archive.store(std::int16_t {0}), success); // useThousandsSeparators
    ASSERT_EQ(archive.store(std::int16_t {0}), success); // useLeadingZero
    // More than the ten places that a format can have, so the load has to bring it down to 10.
    ASSERT_EQ(archive.store(std::uint16_t {60000}), success); // decimalPlaces, damaged
    // Zero names no rounding here: as with setRoundingType({}) in the next test, it follows from
    // the decimals, and 10 of them give a ten billionth.
    ASSERT_EQ(archive.store(std::int32_t {0}), success); // roundingType
    ASSERT_EQ(archive.store(std::int32_t {vxCSTFixedSymbol}), success);
    ASSERT_EQ(archive.store(std::int16_t {1}), success); // useOneSymbolPerPage
    ASSERT_EQ(archive.store(std::int32_t {vxTrailingCurrencyInsideNegative}), success);
    for (const char16_t* symbol : {u"t", u"d", u"c"})
        ASSERT_EQ(archive.store(symbol), success);
    ASSERT_EQ(archive.store(std::int16_t {1}), success); // allowFieldClipping
    ASSERT_EQ(archive.endRecord(), success);
    ASSERT_EQ(archive.rewind(), success);

    RDNumericFieldFormatInstance format;
    ASSERT_EQ(loadRecord(archive, format), success);
    // Properties that aren't listed, such as displayReverseSign, have no value in the record and
    // must keep their defaults.
    EXPECT_EQ(format,
        (RDNumericFieldFormatInstance {
            .suppressIfZero = true,
            .negativeType = vxBracketed,
            .useThousandsSeparators = false,
            .useLeadingZero = false,
            .decimalPlaces = 10,
            .roundingType = vxRoundToTenBillionth,
            .currencySymbolType = vxCSTFixedSymbol,
            .useOneSymbolPerPage = true,
            .currencyPosition = vxTrailingCurrencyInsideNegative,
            .thousandSymbol = u"t",
            .decimalSymbol = u"d",
            .currencySymbol = u"c",
            .allowFieldClipping = true,
        }));
}

TEST(NumericFormat, decimalsAndRoundingStayInLine)
{
    RDNumericFieldFormatInstance format; // 2 decimals, rounded to hundredths
    format.setDecimalPlaces(0);
    EXPECT_EQ(format.roundingType, vxRoundToUnit);
    // Rounding finer than the decimals raises them, here from 0 to 6.
    format.setRoundingType(vxRoundToMillionth);
    EXPECT_EQ(format.decimalPlaces, 6);
    // The decimals stop at 10, and the rounding stays, since it may be coarser than the decimals.
    format.setDecimalPlaces(12);
    EXPECT_EQ(format.decimalPlaces, 10);
    EXPECT_EQ(format.roundingType, vxRoundToMillionth);
    format.setDecimalPlaces(3);
    format.setRoundingType({});
    EXPECT_EQ(format.roundingType, vxRoundToThousandth);
    format.setRoundingType(vxRoundToThousand);
    EXPECT_EQ(format.decimalPlaces, 3);
}

TEST(TimeFormat, readsPicturesOfLocales)
{
    // Each format lists only what differs from a new one. It is compared for rejected pictures
    // too, because what was read before the failure stays: "h:mm tt x" still sets the hour type. A
    // picture without seconds turns them off, even an empty one.
    const struct {
        const char16_t* picture;
        bool isUnderstood;
        RDTimeFieldFormatInstance format;
    } cases[] = {
        {u"h:mm:ss tt", true, {.hourType = vxNumericHourNoLeadingZero}},
        {u"HH:mm", true, {.timeBase = vx24Hour, .secondType = vxNumericNoSecond, .minuteSecondSeparator = {}}},
        {u"tt h:mm:ss", true, {.amPmType = vxAmPmBefore, .hourType = vxNumericHourNoLeadingZero}},
        {u"h:mm tt x", false,
            {.hourType = vxNumericHourNoLeadingZero, .secondType = vxNumericNoSecond, .minuteSecondSeparator = u" "}},
        {u" h:mm", false, {.secondType = vxNumericNoSecond}},
        {u"", false, {.secondType = vxNumericNoSecond}},
        {u"h'h'mm\"", true,
            {.hourType = vxNumericHourNoLeadingZero,
                .secondType = vxNumericNoSecond,
                .hourMinuteSeparator = u"h",
                .minuteSecondSeparator = {}}},
    };
    for (const auto& [picture, isUnderstood, expected] : cases) {
        RDTimeFieldFormatInstance format;
        EXPECT_EQ(format.setFromTimePicture(picture), isUnderstood) << KTString(picture).toUtf8();
        EXPECT_EQ(dumpRecord(format), dumpRecord(expected)) << KTString(picture).toUtf8();
    }
}

TEST(DateFormat, readsPatternsOfLocales)
{
    // A new format has all three parts, so an empty pattern has to remove them actively.
    const RDDateFieldFormatInstance none {
        .yearType = vxNoYear, .monthType = vxNoMonth, .dayType = vxNoDay, .firstSeparator = {}, .secondSeparator = {}};
    // Quoted text and punctuation become the separator at their place: in "dddd, MMMM dd, yyyy"
    // the first ", " belongs to the weekday, " " is the first separator and the last ", " the
    // second. A quote that is never closed runs to the end, and the unknown calendar 99 leaves the
    // default one.
    const struct {
        const char16_t* pattern;
        VXDateCalendarType calendar;
        RDDateFieldFormatInstance format;
    } cases[] = {
        {u"", vxGregorianCalendar, none},
        {u"dddd, MMMM dd, yyyy", vxGregorianCalendar,
            {.dateOrder = vxMonthDayYear,
                .yearType = vxLongYear,
                .monthType = vxLongMonth,
                .firstSeparator = u" ",
                .secondSeparator = u", ",
                .dayOfWeekType = vxLongLeadingDay,
                .dayOfWeekSeparator = u", "}},
        {u"yyyy/MM/dd (ddd)", vxGregorianCalendar,
            {.yearType = vxLongYear,
                .firstSeparator = u"/",
                .secondSeparator = u"/",
                .dayOfWeekType = vxShortLeadingDay,
                .dayOfWeekPosition = vxTrailingDayOfWeek,
                .dayOfWeekEnclosure = RDDayEnclosure::round,
                .dayOfWeekSeparator = u" "}},
        {u"yyyy'y'M'm'd'd'", vxGregorianCalendar,
            {.yearType = vxLongYear,
                .monthType = vxNumericMonth,
                .dayType = vxNumericDay,
                .firstSeparator = u"y",
                .secondSeparator = u"m",
                .suffixSeparator = u"d"}},
        {u"gg y.M", vxJapaneseCalendar,
            {.monthType = vxNumericMonth,
                .dayType = vxNoDay,
                .firstSeparator = u".",
                .secondSeparator = {},
                .eraType = vxShortEra,
                .calendarType = vxJapaneseCalendar}},
        {u"'open", static_cast<VXDateCalendarType>(99),
            {.yearType = vxNoYear,
                .monthType = vxNoMonth,
                .dayType = vxNoDay,
                .prefixSeparator = u"open",
                .firstSeparator = {},
                .secondSeparator = {}}},
    };
    for (const auto& [pattern, calendar, expected] : cases) {
        RDDateFieldFormatInstance format;
        format.initialiseFromLocalePattern(pattern, calendar);
        EXPECT_EQ(dumpRecord(format), dumpRecord(expected)) << KTString(pattern).toUtf8();
    }
}
