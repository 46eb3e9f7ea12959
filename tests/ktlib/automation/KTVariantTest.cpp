/*
 * Checks the functions that test a variant's type, read numbers, texts, dates and arrays from it,
 * and make variants from engine values. Tables of cases drive the type tests and the dates, and
 * the other tests call the functions directly. References are followed throughout, and for arrays
 * a reference is treated differently from a plain value.
 */
#include "ktlib/automation/KTVariant.h"

#include "platform/com/SafeArray.h"

using plat::SafeArray;
using plat::Variant;

TEST(KTVariant, testsTakeExactTypes)
{
    std::int16_t number = -3;
    plat::Bstr text = u"text";
    Variant empty;
    Variant array = SafeArray::of<std::int32_t>(1);
    Variant texts = SafeArray::of<plat::Bstr>(1);
    using Test = bool (*)(const Variant&, KTMissing);
    // The expected outcome holds for KTMissing::refused. Types aren't converted: 1.0 is no
    // integer, the text "1" no number and the short -1 no bool.
    struct {
        Test test;
        Variant value;
        bool passes;
    } const cases[] = {
        {isIntegerVariant, std::int32_t {1}, true},
        {isIntegerVariant, Variant::reference(number), true},
        {isIntegerVariant, 1.0, false},
        {isIntegerVariant, Variant::missing(), false},
        {isNumberVariant, 1.0, true},
        {isNumberVariant, u"1", false},
        {isDateVariant, plat::VariantDate {1}, true},
        {isStringVariant, Variant::reference(text), true},
        {isStringVariant, Variant::reference(empty), false},
        {isBoolVariant, true, true},
        {isBoolVariant, std::int16_t {-1}, false},
        {isDispatchVariant, plat::Ref<plat::IDispatch>(), true},
        {isUnknownVariant, plat::Ref<plat::IDispatch>(), false},
        {isArrayVariant, array, true},
        {isArrayVariant, texts, false},
        {isArrayVariant, Variant::reference(texts), true}, // its elements are tested when they are read
        {isArrayVariant, Variant::reference(empty), true},
        {isArrayVariant, Variant(), false},
    };
    for (const auto& [test, value, passes] : cases) {
        EXPECT_EQ(test(value, KTMissing::refused), passes) << "row " << &test - &cases[0].test;
        // When an argument may be left out, a missing or empty variant passes whichever test is
        // used.
        EXPECT_TRUE(test(Variant::missing(), KTMissing::allowed));
        EXPECT_TRUE(test(Variant(), KTMissing::allowed));
    }
}

TEST(KTVariant, readersFollowReferences)
{
    std::int32_t number = 65537;
    // 65537 is 0x10001, and only the lower 16 bits are kept. A number that is too large is cut off
    // and not refused.
    EXPECT_EQ(variantToShort(Variant::reference(number)), 1);
    EXPECT_EQ(variantToLong(std::int16_t {-2}), -2);
    EXPECT_EQ(variantToDouble(std::int32_t {3}), 3.0);
    EXPECT_EQ(variantToString(u"text"), u"text");
    EXPECT_TRUE(variantToBool(true));
}

TEST(KTVariant, datesAndTimes)
{
    KTDate january = YearMonthDayToDate(2000, 1, 1);
    struct {
        // Variant dates count days, and the fraction is the time of day in parts of 86400 seconds:
        // 36526.25 is the first of January 2000 and 0.25 * 86400 = 21600 seconds, or 6:00 AM.
        Variant value;
        KTDate date;
        KTTime time;
    } const cases[] = {
        {plat::VariantDate {0.5}, 0, 43200}, // a time alone
        {plat::VariantDate {36526}, january, 0},
        {plat::VariantDate {36526.25}, january, 21600},
        {u"1/1/2000 6:00 AM", january, 21600},
        {u"never", noDate, noTime},
        {Variant::missing(), noDate, noTime},
    };
    for (const auto& [value, date, time] : cases) {
        // Starts from a stray value, so that an output which the reader leaves untouched is
        // noticed, also where nothing can be read.
        KTDate readDate = 7;
        KTTime readTime = 7;
        variantToDateTime(value, readDate, readTime);
        EXPECT_EQ(readDate, date);
        EXPECT_EQ(readTime, time);
        // Only rows that began as a date can be compared on the way back; a text would return as a
        // date.
        if (value.getIf<plat::VariantDate>()) {
            EXPECT_TRUE(plat::equal(dateTimeToVariant(date, time), value));
        }
    }
    EXPECT_EQ(dateToVariant(noDate).getType(), plat::vt::empty);
    EXPECT_EQ(timeToVariant(noTime).getType(), plat::vt::empty);
    EXPECT_EQ(dateTimeToVariant(noDate, noTime).getType(), plat::vt::empty);
    EXPECT_EQ(dateToVariant(YearMonthDayToDate(1, 1, 1)).getType(), plat::vt::empty); // hosts' dates begin in 100
}

TEST(KTVariant, arrays)
{
    std::vector<std::uint32_t> numbers;
    Variant mixed = SafeArray(std::vector<Variant> {1, u"x", 3});
    EXPECT_EQ(variantToDWordArray(mixed, numbers), plat::DISP_E_TYPEMISMATCH);
    // Reading stops at the text, and what was read before it stays in the output, so callers must
    // look at the code before they use the numbers.
    EXPECT_EQ(numbers, std::vector<std::uint32_t> {1});

    std::vector<std::uint16_t> words {9};
    Variant longNumbers = SafeArray(std::vector<std::int32_t> {65537, -1}, 1);
    EXPECT_EQ(variantToWordArray(Variant::reference(longNumbers), words), plat::S_OK);
    // The old 9 is replaced. Each number is cut to 16 bits: 65537 becomes 1 and -1 becomes 0xFFFF.
    EXPECT_EQ(words, (std::vector<std::uint16_t> {1, 0xFFFF}));
    Variant empty;
    // A reference to an empty variant counts as an array without elements and clears the output,
    // whereas the empty variant itself is a type mismatch.
    EXPECT_EQ(variantToWordArray(Variant::reference(empty), words), plat::S_OK);
    EXPECT_TRUE(words.empty());
    EXPECT_EQ(variantToWordArray(empty, words), plat::DISP_E_TYPEMISMATCH);

    // No numbers give an empty variant and not an array of length zero.
    EXPECT_EQ(dwordArrayToVariant({}).getType(), plat::vt::empty);
    // The largest 32-bit number has to survive the way there and back, although it would be
    // negative as a signed one.
    EXPECT_EQ(variantToDWordArray(dwordArrayToVariant({5, 0xFFFFFFFF}), numbers), plat::S_OK);
    EXPECT_EQ(numbers, (std::vector<std::uint32_t> {5, 0xFFFFFFFF}));
}
