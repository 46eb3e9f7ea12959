/*
 * Checks the date and time functions of formulas: taking values apart, adding and subtracting
 * intervals, converting from numbers and text, shifting between time zones, and the named ranges.
 * Formulas are evaluated by an FLTableInterface and their printed results compared, so a date
 * appears as #2024-02-29#, a missing one as <null>, and a failure as its message with the place.
 * Where a result depends on the current day, the test sets the print date first, which makes it
 * independent of the day it runs on.
 */
#include "formulas/functions/FormulaCases.h"
#include "ktlib/calendar/KTCalendar.h"

TEST(DateFunctions, parts)
{
    // 29 February 2024 is a Thursday: day 5 when weeks start on Sunday, day 4 when they start on
    // Monday. A null date isn't an error here; its parts are 0.
    expectResults({
        {"Year(#2024-02-29#)", "2024"},
        {"Month(#2024-02-29 17:05:09#)", "2"},
        {"Day(#2024-02-29#)", "29"},
        {"Hour(#2024-02-29 17:05:09#)", "17"},
        {"Minute(CTime(17, 5, 9))", "5"},
        {"Second(CTime(17, 5, 9))", "9"},
        {"DayOfWeek(#2024-02-29#)", "5"},
        {"Weekday(#2024-02-29#, vxMonday)", "4"},
        {"DayOfWeek(#2024-02-29#, vxUseSystem)", "5"},
        {"DayOfWeek(#2024-02-29#, 8)", "error: Argument #2 of 'Weekday/DayOfWeek' is out of range. <8>"},
        {"Year(CDate(0, 0, 0))", "0"},
        {"DayOfWeek(CDate(0, 0, 0))", "0"},
        {"Hour(CDateTime(0, 0, 0))", "0"},
    });
}

TEST(DateFunctions, names)
{
    // The number counts from the first day of the week, which is the third argument: day 7 is
    // Saturday by default but Sunday in a week from Monday.
    expectResults({
        {"MonthName(3)", "\"March\""},
        {"MonthName(12, true)", "\"Dec\""},
        {"MonthName(13)", "error: A month number must be between 1 and 12. <MonthName(13)>"},
        {"WeekdayName(1)", "\"Sunday\""},
        {"WeekdayName(7, true)", "\"Sat\""},
        {"WeekdayName(1, false, 2)", "\"Monday\""},
        {"WeekdayName(7, false, vxMonday)", "\"Sunday\""},
        {"WeekdayName(8)", "error: Argument #1 of 'WeekdayName' is out of range. <8>"},
        {"WeekdayName(1, false, 1.5)", "error: Argument #3 of 'WeekdayName' is out of range. <1.5>"},
    });
}

TEST(DateFunctions, adding)
{
    // A day that the target month lacks becomes its last one: 31 January plus a month is 28
    // February. Fractions of the count are cut towards zero, so -1.9 days go back one day.
    // 3000000000 seconds would end in 2095, a valid year, so it is the count itself that is
    // refused. DateSerial carries over instead: month 14 of 2000 is February 2001, and its day 35
    // is 7 March. TimeSerial wraps around midnight, so minute -1 is 23:59.
    expectResults({
        {"DateAdd(\"m\", 1, #2001-01-31#)", "#2001-02-28 00:00:00#"},
        {"DateAdd(\"yyyy\", 1, #2000-02-29#)", "#2001-02-28 00:00:00#"},
        {"DateAdd(\"M\", -1, #2000-01-15#)", "#1999-12-15 00:00:00#"},
        {"DateAdd(\"q\", -5, #2000-01-15#)", "#1998-10-15 00:00:00#"},
        {"DateAdd(\"ww\", 2, #2000-02-20#)", "#2000-03-05 00:00:00#"},
        {"DateAdd(\"d\", -1.9, #2000-03-01#)", "#2000-02-29 00:00:00#"},
        {"DateAdd(\"h\", 25, #2000-12-31 23:30:00#)", "#2001-01-02 00:30:00#"},
        {"DateAdd(\"n\", -1, #2000-01-01#)", "#1999-12-31 23:59:00#"},
        {"DateAdd(\"h\", 1000000, #2000-01-01#)", "#2114-01-29 16:00:00#"},
        {"DateAdd(\"d\", 1, CDateTime(0, 0, 0))", "<null>"},
        {"DateAdd(\"x\", 1, #2000-01-01#)", "error: Argument #1 of 'DateAdd' is out of range. <\"x\">"},
        {"DateAdd(\"yyyy\", 1, #9999-01-01#)", "error: Argument #2 of 'DateAdd' is out of range. <1>"},
        {"DateAdd(\"s\", 3000000000, #2000-01-01#)", "error: Argument #2 of 'DateAdd' is out of range. <3000000000>"},
        {"DateSerial(2000, 14, 35)", "#2001-03-07#"},
        {"DateSerial(2000, 0, 1)", "#1999-12-01#"},
        {"DateSerial(0, 1, 1)", "error: Dates must be between year 1 and year 9999. <DateSerial(0, 1, 1)>"},
        {"DateSerial(1, 0, 1)", "error: Argument #2 of 'DateSerial' is out of range. <0>"},
        {"DateSerial(9999, 12, 32)", "error: Argument #3 of 'DateSerial' is out of range. <32>"},
        {"TimeSerial(25, 0, 0)", "#01:00:00#"},
        {"TimeSerial(0, -1, 0)", "#23:59:00#"},
        {"TimeSerial(0, 0, 9000000000)", "error: Argument #3 of 'TimeSerial' is out of range. <9000000000>"},
    });
}

TEST(DateFunctions, differences)
{
    // Apart from "w", these intervals count the boundaries crossed, not the time passed: 31
    // January to 1 February is one month, and 10:59 to 11:00 one hour. "w" counts full spans of
    // seven days, so ten days back give -1. "ww" counts the starts of weeks: 1 January 2000 is a
    // Saturday, so the next day begins a new week from Sunday but not one from Monday. A null date
    // gives 0.
    expectResults({
        {"DateDiff(\"m\", #2000-01-31#, #2000-02-01#)", "1"},
        {"DateDiff(\"yyyy\", #2000-12-31#, #2001-01-01#)", "1"},
        {"DateDiff(\"q\", #2000-03-31#, #1999-12-31#)", "-1"},
        {"DateDiff(\"d\", #2000-02-28#, #2000-03-01#)", "2"},
        {"DateDiff(\"w\", #2000-01-11#, #2000-01-01#)", "-1"},
        {"DateDiff(\"ww\", #2000-01-01#, #2000-01-02#)", "1"},
        {"DateDiff(\"ww\", #2000-01-01#, #2000-01-02#, vxMonday)", "0"},
        {"DateDiff(\"h\", #2000-01-01 10:59:00#, #2000-01-01 11:00:00#)", "1"},
        {"DateDiff(\"n\", #2000-01-01 10:59:59#, #2000-01-02 10:59:00#)", "1440"},
        {"DateDiff(\"s\", #1900-01-01#, #2000-01-01#)", "3155673600"},
        {"DateDiff(\"d\", CDateTime(0, 0, 0), #2000-01-01#)", "0"},
        {"DateDiff(\"x\", #2000-01-01#, #2000-01-01#)", "error: Argument #1 of 'DateDiff' is out of range. <\"x\">"},
        {"DateDiff(\"ww\", #2000-01-01#, #2000-01-01#, 9)", "error: Argument #4 of 'DateDiff' is out of range. <9>"},
    });
}

TEST(DateFunctions, partsByInterval)
{
    // The last argument says which week is the first of a year; by default it is the one with 1
    // January. 1 January 2005 is a Saturday, so its week from Sunday has one day in 2005, and
    // under vxFirstFourDays it is still week 52 of 2004. The end of December isn't moved into the
    // next year: 31 December 2008 is in week 53, though four days of that week lie in 2009. For
    // CDate(1, 1, 1) the weeks of the year before year 1 must be counted, although no date can lie
    // there.
    expectResults({
        {"DatePart(\"yyyy\", #2000-08-15#)", "2000"},
        {"DatePart(\"q\", #2000-08-15#)", "3"},
        {"DatePart(\"m\", #2000-08-15#)", "8"},
        {"DatePart(\"y\", #2000-12-31#)", "366"},
        {"DatePart(\"d\", #2000-08-15#)", "15"},
        {"DatePart(\"w\", #2000-08-15#, vxMonday)", "2"},
        {"DatePart(\"h\", #2000-08-15 13:14:15#)", "13"},
        {"DatePart(\"n\", #2000-08-15 13:14:15#)", "14"},
        {"DatePart(\"s\", #2000-08-15 13:14:15#)", "15"},
        {"DatePart(\"yyyy\", CDateTime(0, 0, 0))", "0"},
        {"DatePart(\"ww\", #2005-01-01#)", "1"},
        {"DatePart(\"ww\", #2005-01-01#, vxSunday, vxFirstFourDays)", "52"},
        {"DatePart(\"ww\", #2005-01-02#, vxSunday, vxFirstFourDays)", "1"},
        {"DatePart(\"ww\", #2008-12-31#, vxMonday, vxFirstFourDays)", "53"},
        {"DatePart(\"ww\", #2005-01-02#, vxMonday, vxFirstFullWeek)", "52"},
        {"DatePart(\"ww\", #2006-01-01#, vxSunday, vxFirstFullWeek)", "1"},
        {"DatePart(\"ww\", CDate(1, 1, 1), vxSunday, vxFirstFullWeek)", "53"},
        {"DatePart(\"x\", #2000-08-15#)", "error: Argument #1 of 'DatePart' is out of range. <\"x\">"},
        {"DatePart(\"ww\", #2000-08-15#, -1)", "error: Argument #3 of 'DatePart' is out of range. <-1>"},
        {"DatePart(\"ww\", #2000-08-15#, 1, 4)", "error: Argument #4 of 'DatePart' is out of range. <4>"},
    });
}

TEST(DateFunctions, conversions)
{
    // Numbers are days from 30 December 1899, and the part of a day always runs forwards: -1.25 is
    // two days back plus 0.75, which is 28 December at 18:00. All zeros make a null date, but a
    // zero year with a month and a day is an error. When several arguments are wrong, the year is
    // reported before the hour and the hour before the month, as the two CDateTime calls with hour
    // 25 show.
    expectResults({
        {"CDate(2024, 2, 29)", "#2024-02-29#"},
        {"CDate(0, 0, 0)", "<null>"},
        {"CDate(0, 1, 1)", "error: Dates must be between year 1 and year 9999. <CDate(0, 1, 1)>"},
        {"CDate(10000, 1, 1)", "error: Dates must be between year 1 and year 9999. <CDate(10000, 1, 1)>"},
        {"CDate(2024, 13, 1)", "error: A month number must be between 1 and 12. <CDate(2024, 13, 1)>"},
        {"CDate(2001, 2, 29)",
            "error: A day number must be between 1 and the number of days in the month. "
            "<CDate(2001, 2, 29)>"},
        {"CDate(1)", "#1899-12-31#"},
        {"CDate(-0.5)", "#1899-12-29#"},
        {"CDate(10000000000)", "error: Dates must be between year 1 and year 9999. <CDate(10000000000)>"},
        {"CDate(#2024-02-29 17:05:09#)", "#2024-02-29#"},
        {"CDate(\"February 29, 2024\")", "#2024-02-29#"},
        {"CDate(\"2/29/2024\")", "#2024-02-29#"},
        {"CDate(\"Tuesday, 5 March 2024\")", "#2024-03-05#"},
        {"CDate(\"2/30/2023\")", "error: Bad date format string. <CDate(\"2/30/2023\")>"},
        {"CTime(17, 5, 9)", "#17:05:09#"},
        {"CTime(24, 0, 0)", "error: Hour must be between 0 and 23. <CTime(24, 0, 0)>"},
        {"CTime(0, 60, 0)", "error: Minutes must be between 0 and 59. <CTime(0, 60, 0)>"},
        {"CTime(0, 0, -1)", "error: Seconds must be between 0 and 59. <CTime(0, 0, -1)>"},
        {"CTime(0, 0, 0.5)", "error: Numeric overflow. <CTime(0, 0, 0.5)>"},
        {"CTime(1.75)", "#18:00:00#"},
        {"CTime(-0.25)", "#18:00:00#"},
        {"CTime(#2024-02-29 17:05:09#)", "#17:05:09#"},
        {"CTime(\"5:05 pm\")", "#17:05:00#"},
        {"CTime(\"noon\")", "error: Bad time format string. <CTime(\"noon\")>"},
        {"CDateTime(2024, 2, 29)", "#2024-02-29 00:00:00#"},
        {"CDateTime(2024, 2, 29, 17, 5, 9)", "#2024-02-29 17:05:09#"},
        {"CDateTime(0, 0, 0, 0, 0, 0)", "<null>"},
        {"CDateTime(0, 0, 0, 0, 0, 1)",
            "error: Dates must be between year 1 and year 9999. "
            "<CDateTime(0, 0, 0, 0, 0, 1)>"},
        {"CDateTime(2024.5, 2, 29, 25, 5, 9)",
            "error: Dates must be between year 1 and year 9999. "
            "<CDateTime(2024.5, 2, 29, 25, 5, 9)>"},
        {"CDateTime(2024, 13, 29, 25, 5, 9)",
            "error: Hour must be between 0 and 23. "
            "<CDateTime(2024, 13, 29, 25, 5, 9)>"},
        {"CDateTime(CDate(2024, 2, 29), CTime(17, 5, 9))", "#2024-02-29 17:05:09#"},
        {"CDateTime(CDate(2024, 2, 29))", "#2024-02-29 00:00:00#"},
        {"CDateTime(CDate(0, 0, 0))", "<null>"},
        {"CDateTime(36526.25)", "#2000-01-01 06:00:00#"},
        {"CDateTime(-1.25)", "#1899-12-28 18:00:00#"},
        {"CDateTime(\"2/29/2024 5:05 pm\")", "#2024-02-29 17:05:00#"},
        {"CDateTime(\"2/28/1850 6:00 am\")", "#1850-02-28 06:00:00#"},
        {"CDateTime(\"5:05 pm\")", "#17:05:00#"},
        {"CDateTime(\"12/30/1899\")", "#1899-12-30 00:00:00#"},
        {"CDateTime(\"soon\")", "error: Bad date-time format string. <CDateTime(\"soon\")>"},
    });
}

// A conversion leaves a value of its own type as it is, so that a formula goes on when a column changes its type.
TEST(DateFunctions, conversionsTakeTheirOwnType)
{
    // For a wrong type the error quotes the argument, CTime(17, 5, 9), and not the conversion
    // around it.
    expectResults({
        {"CDate(CDate(2024, 2, 29))", "#2024-02-29#"},
        {"CTime(CTime(17, 5, 9))", "#17:05:09#"},
        {"CDateTime(#2024-02-29 17:05:09#)", "#2024-02-29 17:05:09#"},
        {"CDate(CTime(17, 5, 9))", "error: A date-time is required here. <CTime(17, 5, 9)>"},
        {"CDateTime(CTime(17, 5, 9))", "error: A date is required here. <CTime(17, 5, 9)>"},
    });
}

TEST(DateFunctions, textsWithoutAYearAreOfThePrintDate)
{
    FLTableInterface table;
    for (const std::int32_t year : {1990, 2024}) {
        // 30 November lies after 4 July, so the test also shows that a day already past isn't
        // moved to the next year.
        table.setPrintDateTime(static_cast<std::uint32_t>(YearMonthDayToDate(year, 11, 30)), 0);
        EXPECT_EQ(table.evaluate("Year(CDate(\"4 July\"))"), std::to_string(year));
        // The century of a two-digit year depends on the print date, and not on nearness alone:
        // from 1990, 2035 is 45 years away and 1935 is 55, yet 35 means 1935.
        EXPECT_EQ(table.evaluate("Year(CDateTime(\"7/4/35 9:00\"))"), year == 1990 ? "1935" : "2035");
    }
}

TEST(DateFunctions, whatCanBeConverted)
{
    // Ten million days are more than 27000 years and leave the range of dates in both directions.
    // IsTime still accepts the number, because a time needs only the part of the day.
    expectResults({
        {"IsDate(\"2/29/2024\")", "true"},
        {"IsDate(\"2/29/2023\")", "false"},
        {"IsDate(10000000)", "false"},
        {"IsDate(1)", "true"},
        {"IsTime(\"17:05\")", "true"},
        {"IsTime(\"x\")", "false"},
        {"IsTime(10000000)", "true"},
        {"IsDateTime(\"2/29/2024 17:05\")", "true"},
        {"IsDateTime(-10000000)", "false"},
    });
}

TEST(DateFunctions, timeZones)
{
    // In these zone strings the number is what must be added to local time to reach UTC, so EST5
    // is five hours behind and CET-1 one hour ahead. M3.2.0 is the second Sunday of March. Noon in
    // January therefore becomes 17:00, while in July only four hours are added.
    expectResults({
        {"ShiftDateTime(#2024-01-15 12:00:00#, \"EST5EDT,M3.2.0,M11.1.0\", \"UTC0\")", "#2024-01-15 17:00:00#"},
        {"ShiftDateTime(#2024-07-15 23:00:00#, \"EST5EDT,M3.2.0,M11.1.0\", \"UTC0\")", "#2024-07-16 03:00:00#"},
        {"ShiftDateTime(CDateTime(0, 0, 0), \"UTC0\", \"CET-1\")", "<null>"},
        {"ShiftDateTime(#2024-01-15 12:00:00#, \"?\", \"UTC0\")",
            "error: The time zone string is not valid. <ShiftDateTime(#2024-01-15 12:00:00#, \"?\", \"UTC0\")>"},
        {"ShiftDateTime(#2024-01-15 12:00:00#, \"EST5EDT,M3.6.0,M11.1.0\", \"UTC0\")",
            "error: The week of the month must be between 1 and 5, inclusive. "
            "<ShiftDateTime(#2024-01-15 12:00:00#, \"EST5EDT,M3.6.0,M11.1.0\", \"UTC0\")>"},
    });
}

// Each zone's clocks change at a moment of their own.
TEST(DateFunctions, zonesWhoseClocksChange)
{
    const std::string newYork = "\"EST5EDT,M3.2.0,M11.1.0\"", berlin = "\"CET-1CEST,M3.5.0,M10.5.0/3\"";
    // In Sydney summer time starts in October and ends in April, so its start comes after its end
    // within a calendar year. "/3" sets the hour of a change; without it the change is at 2:00.
    const std::string sydney = "\"AEST-10AEDT,M10.1.0,M4.1.0/3\"", utc = "\"UTC0\"";
    // At 07:00 UTC on 10 March New York's clocks jump from 01:59 to 03:00, and at 06:00 UTC on 3
    // November they go back from 01:59 to 01:00. In the other direction a local time can be
    // ambiguous: 02:30 on 7 April occurs twice in Sydney. It is taken as the first, in summer
    // time, which is 15:30 UTC and 17:30 in Berlin; the second would give 18:30.
    const struct {
        const char* time;
        // Both members refer to the strings declared above, which therefore have to outlive the
        // table.
        const std::string& from;
        const std::string& to;
        const char* result;
    } cases[] = {
        {"2024-03-10 06:59:00", utc, newYork, "2024-03-10 01:59:00"},
        {"2024-03-10 07:00:00", utc, newYork, "2024-03-10 03:00:00"},
        {"2024-11-03 05:59:00", utc, newYork, "2024-11-03 01:59:00"},
        {"2024-11-03 06:00:00", utc, newYork, "2024-11-03 01:00:00"},
        {"2024-10-27 01:30:00", utc, berlin, "2024-10-27 02:30:00"},
        {"2024-03-31 00:30:00", newYork, berlin, "2024-03-31 06:30:00"},
        {"2024-10-05 20:00:00", utc, sydney, "2024-10-06 07:00:00"},
        {"2024-04-07 02:30:00", sydney, berlin, "2024-04-06 17:30:00"},
        {"9999-12-31 23:59:59", newYork, newYork, "9999-12-31 23:59:59"}, // stands for "no end"
    };
    FLTableInterface table;
    for (const auto& [time, from, to, result] : cases) {
        const std::string call = "ShiftDateTime(#" + std::string(time) + "#, " + from + ", " + to + ")";
        EXPECT_EQ(table.evaluate(call), "#" + std::string(result) + "#") << call;
    }
}

TEST(DateFunctions, rangesFollowThePrintDate)
{
    FLTableInterface table;
    table.setPrintDateTime(static_cast<std::uint32_t>(YearMonthDayToDate(2024, 3, 15)), 3600); // a Friday
    // Both ends belong to a range. Last7Days includes the print date, so it starts six days
    // before, on the 9th, while Next30Days runs from the print date to 30 days later and holds 31
    // days. Aged31To60Days puts the older end first: 60 days back is 15 January, 31 days back 13
    // February. A <null> end is open.
    const struct {
        const char* function;
        const char* minimum;
        const char* maximum;
    } cases[] = {
        {"WeekToDateFromSun", "#2024-03-10#", "#2024-03-15#"},
        {"MonthToDate", "#2024-03-01#", "#2024-03-15#"},
        {"YearToDate", "#2024-01-01#", "#2024-03-15#"},
        {"Last7Days", "#2024-03-09#", "#2024-03-15#"},
        {"LastFullWeek", "#2024-03-03#", "#2024-03-09#"},
        {"LastFullMonth", "#2024-02-01#", "#2024-02-29#"},
        {"AllDatesToToday", "<null>", "#2024-03-15#"},
        {"AllDatesFromTomorrow", "#2024-03-16#", "<null>"},
        {"Aged31To60Days", "#2024-01-15#", "#2024-02-13#"},
        {"Next30Days", "#2024-03-15#", "#2024-04-14#"},
        {"Calendar1stQtr", "#2024-01-01#", "#2024-03-31#"},
        {"Calendar2ndHalf", "#2024-07-01#", "#2024-12-31#"},
        {"LastYearMTD", "#2023-03-01#", "#2023-03-15#"},
        {"LastYearYTD", "#2023-01-01#", "#2023-03-15#"},
    };
    for (const auto& [function, minimum, maximum] : cases) {
        EXPECT_EQ(table.evaluate("Minimum(" + std::string(function) + ")"), minimum) << function;
        EXPECT_EQ(table.evaluate("Maximum(" + std::string(function) + ")"), maximum) << function;
    }
    // The leap day is the last one of the range, so this also shows that "in" includes the upper
    // end.
    EXPECT_EQ(table.evaluate("#2024-02-29# in LastFullMonth"), "true");
}
