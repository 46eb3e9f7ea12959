// The text of a value, as it is made for every value of every page, beside what the C library does for one.
#include "values/PFFormattedValue.h"
#include "values/RDDefaultFieldFormats.h"

#include <benchmark/benchmark.h>

#include <clocale>
#include <cstdio>
#include <ctime>

static const RDFieldFormatInstance& defaultFormat(RDValueType type)
{
    return *RDDefaultFieldFormats::getInstance().getFieldFormatForValueType(type);
}

// `next` must return the C++ type that belongs to `type`, because the value is passed on by its
// address: a double for numbers and currency, a KTDate for dates. Its own small cost is part of
// the time.
template <typename Next>
static void formatValues(benchmark::State& state, RDValueType type, Next next)
{
    const RDFieldFormatInstance& format = defaultFormat(type);
    // One object formats all values, so whatever it keeps between calls is reused.
    PFFormattedValue formatted;
    for (auto _ : state) {
        auto value = next();
        (void)formatted.format(type, &value, format);
        benchmark::DoNotOptimize(formatted.mainText);
    }
}

static double nextAmount()
{
    static double hundredths = 0;
    // Gives 123457, 246914 and so on until 1e9 is reached, then 1, and climbs again, so values of
    // many lengths are formatted. The state is static: each benchmark goes on where the last one
    // stopped.
    hundredths = hundredths < 1e9 ? hundredths + 123457 : 1;
    return hundredths;
}

static KTDate nextDate()
{
    static KTDate date = oleOrigin;
    // Steps a day at a time through 60000 days, some 164 years, and then returns to the origin.
    // The position is shared by the date benchmarks.
    return date = date < oleOrigin + 60000 ? date + 1 : oleOrigin;
}

static void number(benchmark::State& state) { formatValues(state, RDValueType::number, nextAmount); }
BENCHMARK(number);

static void numberWithFourDecimals(benchmark::State& state)
{
    RDFieldFormatInstance format;
    format.number.showAndRoundTo(4);
    PFFormattedValue formatted;
    for (auto _ : state) {
        // Dividing by 7 leaves a long fraction, so that rounding to four places has work to do:
        // 123457 / 7 is 17636.714285...
        double value = nextAmount() / 7;
        (void)formatted.format(RDValueType::number, &value, format);
        benchmark::DoNotOptimize(formatted.mainText);
    }
}
BENCHMARK(numberWithFourDecimals);

static void currency(benchmark::State& state) { formatValues(state, RDValueType::currency, nextAmount); }
BENCHMARK(currency);

static void snprintfNumber(benchmark::State& state)
{
    std::setlocale(LC_NUMERIC, "C.UTF-8");
    char text[64];
    for (auto _ : state) {
        // The amounts count hundredths, so 123457 stands for 1234.57.
        std::snprintf(text, sizeof text, "%'.2f", nextAmount() / 100);
        benchmark::DoNotOptimize(text);
    }
}
BENCHMARK(snprintfNumber);

static void date(benchmark::State& state) { formatValues(state, RDValueType::date, nextDate); }
BENCHMARK(date);

static void dateWithNames(benchmark::State& state)
{
    const RDFieldFormatInstance& format = RDDefaultFieldFormats::getInstance().getLocaleLongDateFormats();
    PFFormattedValue formatted;
    for (auto _ : state) {
        KTDate value = nextDate();
        (void)formatted.format(RDValueType::date, &value, format);
        benchmark::DoNotOptimize(formatted.mainText);
    }
}
BENCHMARK(dateWithNames);

static void strftimeDateWithNames(benchmark::State& state)
{
    char text[64];
    std::tm parts {};
    for (auto _ : state) {
        std::int32_t year = 0, month = 0;
        DateToYearMonthDay(nextDate(), year, month, parts.tm_mday);
        // The C library counts years from 1900 and months from 0, so March 2024 becomes 124 and 2;
        // the day needs no change.
        parts.tm_year = year - 1900;
        parts.tm_mon = month - 1;
        std::strftime(text, sizeof text, "%A, %B %d, %Y", &parts);
        benchmark::DoNotOptimize(text);
    }
}
BENCHMARK(strftimeDateWithNames);
