/*
 * Checks how formula values are written as literals, compared, put into order and given defaults.
 * Short helpers build the values, and most tests run through tables of cases. The literal is also
 * what identifies a failed comparison and shows the outcome of normalising a range, so the first
 * test backs the messages and results of the later ones.
 */
#include "formulas/base/FLFormulaValue.h"

#include "ktlib/calendar/KTCalendar.h"

using Value = FLFormulaValue;

// Number values are held in hundredths, so number(1.5) stores 150. Value::ofNumber takes the
// stored form, which is why 1234500 is written as 12345 in the table below.
static Value number(double value) { return Value::ofNumber(value * 100); }
static Value text(const char16_t* value) { return Value::ofString(value); }
static Value date(int year, int month, int day) { return Value::ofDate(YearMonthDayToDate(year, month, day)); }
static Value range(Value low, Value high, std::uint8_t flags = rangeFlags::bothIncluded)
{
    return Value::ofRange(std::move(low), std::move(high), flags);
}
// The kind of the elements is passed along, so an empty list is still an array of numbers.
static Value numbers(std::vector<Value> elements) { return Value::ofArray(std::move(elements), FLValueKind::number); }

TEST(FormulaValue, isWrittenAsALiteral)
{
    const KTDate day = YearMonthDayToDate(2024, 1, 5);
    // An underscore beside "to" marks the end that does not belong to the range: with highIncluded
    // alone, 1 and 5 give "1 _to 5", which lacks the 1. A range without a low end ignores the low
    // value it was built with, so 0 and 10 give "upto_10". A date-time that lacks one half writes
    // just the other, and -1e-20 comes out as "0" without a sign.
    const std::pair<Value, const char*> cases[] = {
        {number(1.5), "1.5"},
        {number(10), "10"},
        {number(-0.25), "-0.25"},
        {number(0.1 + 0.2), "0.3"},
        {number(-1e-20), "0"},
        {Value::ofNumber(1234500, FLValueKind::currency), "12345"},
        {Value::ofInteger(-7), "-7"},
        {Value::ofBoolean(true), "true"},
        {date(2024, 1, 5), "#2024-01-05#"},
        {date(33, 4, 3), "#0033-04-03#"},
        {Value::ofTime(3723), "#01:02:03#"},
        {Value::ofDateTime(day, 3723), "#2024-01-05 01:02:03#"},
        {Value::ofDateTime(day, noTime), "#2024-01-05#"},
        {Value::ofDateTime(noDate, 3723), "#01:02:03#"},
        {Value::ofDate(noDate), "<null>"},
        {text(u"a \"b\""), "\"a \"b\"\""},
        {range(number(1), number(5)), "1 to 5"},
        {range(number(1), number(5), rangeFlags::highIncluded), "1 _to 5"},
        {range(number(1), number(5), rangeFlags::lowIncluded), "1 to_ 5"},
        {range(number(0), number(10), rangeFlags::noLow), "upto_10"},
        {range(number(3), number(0), rangeFlags::noHigh | rangeFlags::lowIncluded), "upfrom3"},
        {numbers({number(1), number(2)}), "[1, 2]"},
        {Value(), "<>"},
    };
    for (const auto& [value, literal] : cases)
        EXPECT_EQ(value.toLiteral().toUtf8(), literal);
}

TEST(FormulaValue, compares)
{
    using enum FLCompareOp;
    const Value noDay = Value::ofDate(noDate);
    const Value january = range(date(2024, 1, 1), date(2024, 1, 31));
    // Open at both ends, but its ends are null dates. The cases below expect it to contain the
    // null date and not 1 January 2024.
    const Value anyDay = range(noDay, noDay, rangeFlags::noLow | rangeFlags::noHigh);
    const Value fromOne = range(number(1), number(3), rangeFlags::highIncluded); // 1 _to 3
    const Value toThree = range(number(1), number(3), rangeFlags::lowIncluded); // 1 to_ 3
    const Value upToThree = range(number(0), number(3), rangeFlags::noLow | rangeFlags::highIncluded);
    // Differs from false (0) and true (1), so that one column of the table can also say that two
    // values cannot be compared at all.
    constexpr int fails = -1;
    // A number lies below a range when it is under the low end or equal to a low end that is left
    // out: 1 is less than "1 _to 3" but not less than "1 to_ 3". The high end works the same way,
    // so 3 is greater than "1 to_ 3". A null date comes before real dates. Equality with an array
    // holds when one element is equal, hence it is false for an empty one.
    const struct {
        Value a;
        FLCompareOp op;
        Value b;
        int result;
    } cases[] = {
        {number(3), equal, Value::ofNumber(300, FLValueKind::currency), true},
        {number(0.1 + 0.2), equal, number(0.3), true},
        {number(0.1 + 0.2), less, number(0.3), false},
        {number(1e15), less, number(1e15 + 1), true}, // ids, not noise
        {number(3), equal, Value::ofInteger(3), fails},
        {number(3), in, number(3), false},
        {Value::ofBoolean(false), less, Value::ofBoolean(true), true},
        {Value::ofBoolean(false), lessOrEqual, Value::ofBoolean(true), false},
        {noDay, less, date(1, 1, 1), true},
        {Value::ofDateTime(5, 10), less, Value::ofDateTime(5, 11), true},
        {text(u"abc  "), equal, text(u"ABC"), true},
        {text(u"Straße"), equal, text(u"STRASSE"), true},
        {text(u"abc"), less, text(u"abd"), true},
        {text(u"B"), in, text(u"abc"), true},
        {text(u"b "), in, text(u"abc"), false},
        {text(u"abc"), like, text(u"A*"), true},
        {text(u"abc"), startsWith, text(u"AB"), true},
        // Ranges
        {number(3), in, range(number(5), number(1)), true},
        {number(3), in, toThree, false},
        {number(1), in, toThree, true},
        {number(1), in, range(number(3), number(1), rangeFlags::highIncluded), true}, // 3 _to 1 lacks the 3
        {number(1), less, fromOne, true},
        {number(1), less, toThree, false},
        {number(3), greater, toThree, true},
        {number(-9), less, upToThree, false},
        {noDay, less, january, true},
        {noDay, greater, january, false},
        {noDay, in, january, false},
        {noDay, in, anyDay, true},
        {date(2024, 1, 1), in, anyDay, false},
        {date(2024, 1, 1), greater, anyDay, true},
        {number(3), equal, toThree, fails},
        {text(u"3"), in, toThree, fails},
        {range(number(3), number(1)), equal, range(number(1), number(3)), true},
        {toThree, equal, fromOne, false},
        {upToThree, less, toThree, true},
        {toThree, less, fromOne, true},
        {fromOne, greater, toThree, true},
        {toThree, in, fromOne, fails},
        // Arrays
        {number(2), equal, numbers({number(1), number(2)}), true},
        {number(4), equal, numbers({}), false},
        {text(u"it"), equal, Value::ofArray({text(u"DE"), text(u"IT ")}, FLValueKind::string), true},
        {number(4), in, Value::ofArray({toThree, range(number(4), number(5))}, FLValueKind::range, FLValueKind::number),
            true},
        {text(u"4"), equal, numbers({number(4)}), fails},
    };
    for (auto [a, op, b, expected] : cases) {
        std::string what =
            a.toLiteral().toUtf8() + " " + std::to_string(static_cast<int>(op)) + " " + b.toLiteral().toUtf8();
        // The outcome comes back through this variable, while the return value says whether the
        // operands could be compared. It counts only if they could.
        bool result = false;
        bool isComparable = Value::compare(a, op, b, result, false);
        EXPECT_EQ(isComparable ? result : fails, expected) << what;
    }
    // With true as the last argument case matters, so two pairs that match in the table above no
    // longer do.
    EXPECT_FALSE(compareStrings(u"abc", equal, u"ABC", true));
    EXPECT_FALSE(compareStrings(u"B", in, u"abc", true));
}

TEST(FormulaValue, rangeIsPutIntoOrderWithItsFlags)
{
    // The flag says that the second bound, 1, is included and 5 is not. Swapping the bounds must
    // swap the flags with them: 5 is still the one left out, now as the high end, which gives "1
    // to_ 5".
    Value value = range(number(5), number(1), rangeFlags::highIncluded);
    EXPECT_TRUE(Value::normaliseRange(value, true));
    EXPECT_EQ(value.toLiteral().toUtf8(), "1 to_ 5");
    Value single = number(1);
    // A value that is no range is refused, which the return value tells.
    EXPECT_FALSE(Value::normaliseRange(single, true));
}

TEST(FormulaValue, everyTypeHasADefaultOfItsShape)
{
    // Relies on the types from number to stringRangeArray having consecutive numbers. A type added
    // between them is tested without further work and needs a default of its own.
    for (auto type = static_cast<std::uint32_t>(FLType::number);
         type <= static_cast<std::uint32_t>(FLType::stringRangeArray); ++type) {
        // A function has no value of its shape. Its default has the kind none, as checked after
        // the loop.
        if (static_cast<FLType>(type) == FLType::function)
            continue;
        Value value = defaultValueOf(static_cast<FLType>(type));
        EXPECT_EQ(typeOfValue(value), static_cast<FLType>(type));
        EXPECT_EQ(value.kind, kindOfType(static_cast<FLType>(type)));
    }
    EXPECT_EQ(defaultValueOf(FLType::function).kind, FLValueKind::none);
    // Integers exist as values but have no type that a formula could declare.
    EXPECT_EQ(typeOfValue(Value::ofInteger(1)), FLType::none);
    // Masks the flags, so the check holds whatever else is set beside the open low end.
    EXPECT_EQ(defaultValueOf(FLType::dateRange).parts->flags & rangeFlags::noLow, rangeFlags::noLow);
}
