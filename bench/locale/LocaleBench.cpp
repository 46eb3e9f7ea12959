/*
 * Times locale item lookup, narrowing of UTF-16 text, and date parsing and formatting through the
 * plat functions. The lookup and the narrowing each have an ICU counterpart that builds its ICU
 * object anew in every pass, so setup cost is part of that figure. Both narrowing benchmarks read
 * the same constant text, which keeps their times comparable.
 */
#include "platform/locale/CodePages.h"
#include "platform/locale/DateText.h"

#include <benchmark/benchmark.h>
#include <unicode/dcfmtsym.h>
#include <unicode/ucnv.h>

using namespace plat;

static void localeItem(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(getLocaleItem(userDefaultLocale, LocaleItem::decimalSeparator));
}
// Runs twice, with one thread and with four, so a cost from concurrent lookups shows up as a
// difference between the two.
BENCHMARK(localeItem)->Threads(1)->Threads(4);

// What an item costs when ICU is asked each time.
static void icuSymbols(benchmark::State& state)
{
    for (auto _ : state) {
        UErrorCode status = U_ZERO_ERROR;
        icu::DecimalFormatSymbols symbols(icu::Locale::getUS(), status);
        benchmark::DoNotOptimize(symbols.getSymbol(icu::DecimalFormatSymbols::kDecimalSeparatorSymbol));
    }
}
BENCHMARK(icuSymbols);

constexpr std::u16string_view text = u"Größe, Länge und Gewicht der Äpfel";

static void toNarrowText(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(toNarrow(text, 1252));
}
BENCHMARK(toNarrowText);

// A converter opened for each text, as it can't be shared by threads.
static void icuConverter(benchmark::State& state)
{
    for (auto _ : state) {
        // The text is 34 UTF-16 units, each one byte in windows-1252, so 34 bytes and the
        // terminating NUL fit.
        char bytes[100];
        // Reset in each pass, because ICU calls do nothing when handed a status that already holds
        // a failure.
        UErrorCode status = U_ZERO_ERROR;
        UConverter* converter = ucnv_open("windows-1252", &status);
        ucnv_fromUChars(converter, bytes, sizeof bytes, text.data(), static_cast<int32_t>(text.size()), &status);
        ucnv_close(converter);
        benchmark::DoNotOptimize(bytes);
    }
}
BENCHMARK(icuConverter);

static void parseNumericDate(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(parseDate(u"1/31/2004 16:05:09", 1033));
}
BENCHMARK(parseNumericDate);

static void parseNamedDate(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(parseDate(u"31. Dezember 2004", 1031));
}
BENCHMARK(parseNamedDate);

static void japaneseDate(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(formatDate(17, {2004, 1, 31}, u"gg yy", CalendarChoice::alternate));
}
BENCHMARK(japaneseDate);
