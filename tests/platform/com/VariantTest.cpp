/*
 * Checks the conversion, comparison and copying of variants, the indexing of safe arrays, the
 * bytes of strings and the calendar behind date numbers. The larger tests are tables whose rows
 * run through one loop. Tests of the fixture start with the locale en_US, because the separators
 * in numbers and the order of day and month follow it, and the process goes back to C when each
 * one ends. In the table of conversions a variant that holds an HResult stands for an expected
 * failure.
 */
#include "platform/com/Exceptions.h"
#include "platform/com/ModuleServices.h"
#include "platform/com/SafeArray.h"
#include "platform/com/VariantConversion.h"
#include "platform/locale/Locale.h"

#include <cfenv>

using namespace plat;

// LC_ALL outranks the other locale variables, so the environment of the test run can't change the
// results. The variable has to be set before the reload, which would otherwise find the former
// name.
static void setUserLocale(const char* name)
{
    setenv("LC_ALL", name, 1);
    reloadLocales();
}

class VariantTest : public testing::Test {
protected:
    // The locale belongs to the whole process, so what is set here would reach the tests outside
    // of this fixture if the destructor didn't set C again.
    VariantTest() { setUserLocale("en_US"); }
    ~VariantTest() override { setUserLocale("C"); }
};

TEST_F(VariantTest, roundsAlikeInHostsThatRoundOtherwise)
{
    // A conversion that used the mode of its host would make 3 of 2.2 under FE_UPWARD and 2 of 2.8
    // under FE_DOWNWARD. The same four results are expected in each mode, with 2.5 going to the
    // even neighbour 2.
    for (const int direction : {FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO}) {
        std::fesetround(direction);
        for (const auto& [given, expected] : {std::pair {2.2, 2}, {2.5, 2}, {2.8, 3}, {-2.8, -3}}) {
            // The conversion happens in place and changes the type, so each round needs a fresh
            // variant.
            Variant value = given;
            EXPECT_EQ(changeType(value, vt::i4), S_OK);
            EXPECT_EQ(*value.getIf<std::int32_t>(), expected) << given << " in mode " << direction;
        }
    }
    // The mode is state of the thread and would stay at FE_TOWARDZERO for the tests that run
    // later.
    std::fesetround(FE_TONEAREST);
}

TEST_F(VariantTest, converts)
{
    // The last rows hold references to this variable, so it has to live as long as the table.
    std::int32_t referred = 12;
    // Currency counts ten-thousandths, so 25000 is 2.5 and becomes 2. Dates count days from
    // 12/30/1899 with the time as a fraction: 36556.75 is 1/31/2000 plus 0.75 x 24 = 18 hours. In
    // a Decimal, scale is the number of decimal places and high counts multiples of 2^64, so high
    // = 1 and low = 0 give 18446744073709551616.
    struct {
        Variant from;
        VariantType to;
        Variant result; // an error for conversions that fail
    } const cases[] = {
        // Halves are rounded to the even neighbour.
        {0.5, vt::i4, std::int32_t {0}},
        {1.5, vt::i4, std::int32_t {2}},
        {2.5, vt::i2, std::int16_t {2}},
        {-2.5, vt::i4, std::int32_t {-2}},
        {Currency {25000}, vt::i4, std::int32_t {2}},
        // Out of range.
        {32768, vt::i2, DISP_E_OVERFLOW},
        {32767.5, vt::i2, DISP_E_OVERFLOW},
        {-1, vt::ui4, DISP_E_OVERFLOW},
        {std::numeric_limits<double>::quiet_NaN(), vt::i4, DISP_E_OVERFLOW},
        {1e300, vt::r4, DISP_E_OVERFLOW},
        {1e300, vt::date, DISP_E_OVERFLOW},
        {9.3e14, vt::currency, DISP_E_OVERFLOW},
        {std::int64_t {INT64_MAX}, vt::ui8, std::uint64_t {INT64_MAX}},
        {u"1e9999", vt::r8, DISP_E_OVERFLOW},
        // No value, no number, no object.
        {Variant::null(), vt::i4, DISP_E_TYPEMISMATCH},
        {Variant::missing(), vt::i4, DISP_E_TYPEMISMATCH},
        {Ref<IUnknown>(), vt::r8, DISP_E_TYPEMISMATCH},
        {SafeArray::of<std::int32_t>(2), vt::i4, DISP_E_TYPEMISMATCH},
        {u"", vt::i4, DISP_E_TYPEMISMATCH},
        {u"12 apples", vt::i4, DISP_E_TYPEMISMATCH},
        {Variant(), vt::i4, std::int32_t {0}},
        {Variant(), vt::bstr, u""},
        // Texts.
        {u" 1,234.50 ", vt::r8, 1234.5},
        {u"(12)", vt::i4, std::int32_t {-12}},
        {u"12-", vt::i4, std::int32_t {-12}},
        {u"1.5e3", vt::i4, std::int32_t {1500}},
        {u"true", vt::boolean, true},
        {u"0", vt::boolean, false},
        {u"maybe", vt::boolean, DISP_E_TYPEMISMATCH},
        {u"1/31/2000 6:00 PM", vt::date, VariantDate {36556.75}},
        {u"no day", vt::date, DISP_E_TYPEMISMATCH},
        {true, vt::bstr, u"-1"},
        {false, vt::bstr, u"0"},
        {true, vt::i4, std::int32_t {-1}},
        {std::int16_t {-5}, vt::bstr, u"-5"},
        {0.1, vt::bstr, u"0.1"},
        {19.99F, vt::r8, 19.99},
        {1e20, vt::bstr, u"1E+20"},
        {Currency {-125000}, vt::bstr, u"-12.5"},
        {Currency {INT64_MIN}, vt::bstr, u"-922337203685477.5808"},
        {Decimal {.scale = 3, .sign = 0x80, .high = 0, .low = 5}, vt::bstr, u"-0.005"},
        {Decimal {.scale = 0, .sign = 0, .high = 1, .low = 0}, vt::bstr, u"18446744073709551616"},
        {Decimal {.scale = 1, .sign = 0, .high = 0, .low = 25}, vt::r8, 2.5},
        // Dates: a day alone, a time alone, both; as a number the day counts.
        {VariantDate {36556}, vt::bstr, u"1/31/2000"},
        {VariantDate {0.75}, vt::bstr, u"6:00:00 PM"},
        {VariantDate {36556.75}, vt::bstr, u"1/31/2000 6:00:00 PM"},
        {VariantDate {0}, vt::bstr, u"12/30/1899"},
        {VariantDate {2.75}, vt::i4, std::int32_t {2}},
        {VariantDate {-2.75}, vt::i4, std::int32_t {-2}},
        {2, vt::date, VariantDate {2}},
        // The value behind a reference.
        {Variant::reference(referred), vt::bstr, u"12"},
        {Variant::reference(referred), vt::i4, std::int32_t {12}},
    };
    for (const auto& [from, to, expected] : cases) {
        SCOPED_TRACE(
            testing::Message() << "row " << &from - &cases[0].from << " type " << from.getType() << " to " << to);
        // A copy is converted, because the table is constant and the type of the original is still
        // needed after a failure.
        Variant value = from;
        HResult result = changeType(value, to);
        // The type of the expected variant chooses the branch, so this table can't describe a
        // successful conversion whose result is itself an HResult.
        if (auto* error = expected.getIf<HResult>()) {
            EXPECT_EQ(result, *error);
            EXPECT_EQ(value.getType(), from.getType()); // nothing has changed
        } else {
            EXPECT_EQ(result, S_OK);
            // Variants of different types are never equal here, so this checks the new type
            // together with the value.
            EXPECT_TRUE(equal(value, expected));
        }
    }
}

TEST_F(VariantTest, followsTheUsersLocale)
{
    // In German the point groups thousands and the comma starts the decimals, so "1.234,5" is
    // 1234.5. The way back writes no grouping.
    setUserLocale("de_DE");
    Variant value = u"1.234,5";
    EXPECT_EQ(changeType(value, vt::r8), S_OK);
    EXPECT_TRUE(equal(value, 1234.5));
    // Goes on with the double that the conversion above has left in the variant.
    EXPECT_EQ(changeType(value, vt::bstr), S_OK);
    EXPECT_TRUE(equal(value, u"1234,5"));
    value = VariantDate {36556};
    EXPECT_EQ(changeType(value, vt::bstr), S_OK);
    EXPECT_TRUE(equal(value, u"31.01.2000"));
}

TEST_F(VariantTest, compares)
{
    double notANumber = std::numeric_limits<double>::quiet_NaN();
    // Doubles compare as numbers, not as bytes: 0.0 equals -0.0, and a NaN differs even from
    // itself. Decimals are the opposite case, where 10 and 100 with one decimal place differ
    // although both mean ten.
    struct {
        Variant a, b;
        bool same;
    } const cases[] = {
        {Variant(), Variant(), true},
        {Variant::null(), Variant::null(), true},
        {Variant(), Variant::null(), false},
        {std::int16_t {1}, std::int32_t {1}, false}, // types must agree
        {1.5, 1.5, true},
        {0.0, -0.0, true},
        {notANumber, notANumber, false},
        {true, true, true},
        {u"Name", u"Name", true},
        {u"Name", u"name", false},
        {Bstr(), u"", true},
        {VariantDate {1.5}, VariantDate {1.5}, true},
        {Currency {1}, Currency {2}, false},
        {Decimal {.low = 10}, Decimal {.scale = 1, .low = 100}, false}, // bytewise, not by value
        {Ref<IUnknown>(), Ref<IUnknown>(), true},
        {Ref<IUnknown>(), Ref<IUnknown>(&getModuleServices()), false},
        {DISP_E_PARAMNOTFOUND, Variant::missing(), true},
    };
    for (const auto& [a, b, same] : cases)
        EXPECT_EQ(equal(a, b), same) << "row " << &a - &cases[0].a;

    // Arrays have no comparison at all: even an array against itself throws, rather than giving
    // false.
    Variant array = SafeArray::of<std::int32_t>(1);
    EXPECT_THROW(equal(array, array), OleException);
}

TEST_F(VariantTest, copiesDeeplyAndRefersToTheOriginal)
{
    // The copy has a string of its own, so writing through the pointer into it leaves the first
    // text alone.
    Variant text = u"first";
    Variant copy = text;
    *copy.getIf<Bstr>() = u"second";
    EXPECT_EQ(*text.getIf<Bstr>(), u"first");

    // Copying a reference copies only where it points. Writing 5 through the copy therefore
    // changes the variant "text" itself, and the first reference sees the 5, too.
    Variant reference = Variant::reference(text);
    Variant copiedReference = reference;
    *copiedReference.getIf<Variant>() = 5;
    EXPECT_TRUE(equal(text, 5));
    EXPECT_TRUE(equal(reference.dereferenced(), 5));

    // True is stored as -1, with all bits set, even when it is assigned through a reference as a
    // plain bool.
    VariantBool flag;
    *Variant::reference(flag).getIf<VariantBool>() = true;
    EXPECT_EQ(flag.value, -1);

    Variant array = SafeArray(std::vector<Bstr> {u"a", u"b"});
    // An array's type is that of its elements, 8 for strings, combined with the array flag 0x2000.
    EXPECT_EQ(array.getType(), 0x2008);
    copy = array;
    // Detaching hands the array over and leaves the variant empty. As the variant had a deep copy,
    // changing the detached strings doesn't reach the array it was copied from.
    SafeArray detached = copy.detachArray();
    detached.getIf<Bstr>()->front() = u"c";
    EXPECT_EQ(copy.getType(), vt::empty);
    EXPECT_EQ(array.getArray()->getIf<Bstr>()->front(), u"a");
    // Equal pointers show that asking through a reference gives the original array, not a copy.
    EXPECT_EQ(Variant::reference(array).getArray(), array.getArray());
}

TEST_F(VariantTest, decimalsCarryDaysAndSeconds)
{
    // The decimal serves as a container here: the day number lies in the high part and the seconds
    // in the upper 32 bits of the low part. 64800 seconds are 18 hours.
    Decimal decimal {.high = 2451575, .low = std::uint64_t {64800} << 32};
    auto carried = Variant(decimal).getDecimal();
    ASSERT_TRUE(carried);
    EXPECT_EQ(carried->dayNumber(), 2451575);
    EXPECT_EQ(carried->secondsOfDay(), 64800);
    // Only a variant that holds a decimal gives one; the number 1 isn't converted for it.
    EXPECT_FALSE(Variant(1).getDecimal());
}

TEST_F(VariantTest, arraysAreIndexedFromTheirLowerBounds)
{
    // Two columns of three texts; the first index varies fastest.
    SafeArray table = SafeArray::of<Bstr>(2, 3);
    // The element {1, 2} lies at 1 + 2 x 2 = 5 in memory, which is the last of the six.
    EXPECT_EQ(table.putElement({1, 2}, u"12"), S_OK);
    EXPECT_EQ(table.getIf<Bstr>()->at(5), u"12");
    Variant element;
    EXPECT_EQ(table.getElement({1, 2}, element), S_OK);
    EXPECT_TRUE(equal(element, u"12"));
    // With two columns the first index ends at 1, so 2 is outside. Too few indices are refused
    // with the same error as wrong ones.
    EXPECT_EQ(table.getElement({2, 0}, element), DISP_E_BADINDEX);
    EXPECT_EQ(table.getElement({-1, 0}, element), DISP_E_BADINDEX);
    EXPECT_EQ(table.getElement({0}, element), DISP_E_BADINDEX);

    // The second argument is the lower bound: two elements from 1 on have the indices 1 and 2, and
    // index 2 finds the 8.
    SafeArray fromOne(std::vector<std::int32_t> {7, 8}, 1);
    EXPECT_EQ(fromOne.getDimensions()[0].upper(), 2);
    EXPECT_EQ(fromOne.getElement({2}, element), S_OK);
    EXPECT_TRUE(equal(element, 8));
    EXPECT_EQ(fromOne.putElement({1}, u"x"), DISP_E_TYPEMISMATCH);

    // A dimension of length zero has no valid index, so even {0, 0} is refused.
    SafeArray empty = SafeArray::of<Bstr>(2, 0);
    EXPECT_EQ(empty.getElement({0, 0}, element), DISP_E_BADINDEX);
}

TEST(Bstr, carriesBytes)
{
    // The bytes include a closing zero of two bytes: none + 2 = 2 for a string without text, and 2
    // x 2 + 2 = 6 for "ab".
    EXPECT_EQ(Bstr().toBytes().size(), 2u);
    EXPECT_EQ(Bstr(u"ab").toBytes().size(), 6u);
    const std::byte bytes[] {std::byte {0x41}, std::byte {0}, std::byte {0}, std::byte {0}, std::byte {0x42}};
    Bstr text = Bstr::fromBytes(bytes);
    // The length is given because a view made from the literal alone would end before its zero.
    EXPECT_EQ(text, std::u16string_view(u"A\0", 2)); // zeros count, an odd byte doesn't
    EXPECT_EQ(text.toBytes()[0], bytes[0]);
}

// The whole part of a date has a sign, but the fraction counts forwards from midnight even below
// zero. So -1.25 is the day -1, 12/29/1899, at 6:00, and -0.25 is the same moment as 0.25.
// Rounding to a second may carry into the next day: -1.9999999 is 12/29 at nearly 24 hours and
// becomes 12/30 at 0:00.
TEST(VariantDate, countsFractionsForwards)
{
    struct {
        double days;
        int year, month, day, hour, minute, second;
    } const cases[] = {
        {0.5, 1899, 12, 30, 12, 0, 0},
        {-1.25, 1899, 12, 29, 6, 0, 0},
        {-0.25, 1899, 12, 30, 6, 0, 0},
        {36526, 2000, 1, 1, 0, 0, 0},
        {36526 + 0.4999999, 2000, 1, 1, 12, 0, 0}, // never 11:59:60
        {36525.9999999, 2000, 1, 1, 0, 0, 0},
        {-1.9999999, 1899, 12, 30, 0, 0, 0},
        {-657434, 100, 1, 1, 0, 0, 0},
        {2958465, 9999, 12, 31, 0, 0, 0},
    };
    for (const auto& row : cases) {
        Date date;
        TimeOfDay time;
        ASSERT_TRUE(toCalendar({row.days}, date, time)) << row.days;
        EXPECT_EQ((std::array {date.year, date.month, date.day, time.hour, time.minute, time.second}),
            (std::array {row.year, row.month, row.day, row.hour, row.minute, row.second}))
            << row.days;
    }
    Date date;
    TimeOfDay time;
    // The first two values lie one day outside of the range from year 100 to 9999. A NaN has to be
    // refused as well, though it is neither below nor above a bound.
    for (double days : {-657435.0, 2958466.0, 1e30, std::numeric_limits<double>::quiet_NaN()})
        EXPECT_FALSE(toCalendar({days}, date, time)) << days;

    EXPECT_EQ(fromCalendar({1899, 12, 30}, {12, 0, 0}), VariantDate {0.5});
    // Writing has to follow the same rule as reading: six hours after midnight of the day -1 are
    // -1.25, not -0.75.
    EXPECT_EQ(fromCalendar({1899, 12, 29}, {6, 0, 0}), VariantDate {-1.25});
    // Nothing is carried over or completed: February 29 of a common year, the year 99 and the hour
    // 24 give no date.
    EXPECT_FALSE(fromCalendar({2001, 2, 29}));
    EXPECT_FALSE(fromCalendar({99, 1, 1}));
    EXPECT_FALSE(fromCalendar({2001, 1, 1}, {24, 0, 0}));
}
