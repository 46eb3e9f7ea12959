// Sorting a million names without regard to case: by the engine's keys, beside ICU's own sort keys, and by comparing
// two texts at a time.
#include "ktlib/base/KTText.h"

#include <benchmark/benchmark.h>
#include <unicode/coll.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <memory>
#include <random>

// Made once, on first use, and shared by all benchmarks here. The fixed seed makes every run sort
// the same texts: a surname, a comma and 4 to 11 random small letters. Surnames such as SMITH and
// anderson bring in differences of case.
static const std::vector<std::u16string>& names()
{
    static const std::vector<std::u16string> made = [] {
        static const char16_t* const parts[] = {u"Miller", u"Schmidt", u"de la Cruz", u"O'Brien", u"M\x00FCller",
            u"SMITH", u"Garc\x00EDa", u"van Dyke", u"Lee", u"Nguyen", u"Johnson", u"anderson", u"Taylor", u"Walker",
            u"Hall"};
        std::mt19937 random(1);
        std::vector<std::u16string> texts(1'000'000);
        for (auto& text : texts) {
            text = parts[random() % std::size(parts)];
            text += u", ";
            for (auto length = 4 + random() % 8; length > 0; --length)
                text += static_cast<char16_t>(u'a' + random() % 26);
        }
        return texts;
    }();
    return made;
}

static std::unique_ptr<icu::Collator> makeRootCollator()
{
    // The root locale keeps the order independent of the language set on the machine. The caller
    // owns the collator.
    UErrorCode status = U_ZERO_ERROR;
    return std::unique_ptr<icu::Collator>(icu::Collator::createInstance(icu::Locale::getRoot(), status));
}

template <typename MakeKey>
static void sortByKeys(benchmark::State& state, MakeKey makeKey)
{
    const auto& texts = names();
    for (auto _ : state) {
        // Built anew in each round, since sorting leaves the keys in order; making the keys is
        // thus part of the time. `makeKey` gets an empty string.
        std::vector<std::pair<std::string, std::uint32_t>> keys(texts.size());
        for (std::uint32_t i = 0; i < texts.size(); ++i) {
            makeKey(keys[i].first, texts[i]);
            keys[i].second = i;
        }
        // Strings compare as unsigned bytes, which is how sort keys are meant to be compared.
        // Texts with equal keys fall back to their index and so keep their original order.
        std::sort(keys.begin(), keys.end());
        benchmark::DoNotOptimize(keys.data());
    }
}

static void sortByEngineKeys(benchmark::State& state)
{
    sortByKeys(state, [](std::string& key, std::u16string_view text) { AppendSortKey(key, text, KTCase::ignore); });
}
BENCHMARK(sortByEngineKeys)->Unit(benchmark::kMillisecond);

static void sortByIcuKeys(benchmark::State& state)
{
    auto collator = makeRootCollator();
    sortByKeys(state, [&](std::string& key, std::u16string_view text) {
        std::uint8_t buffer[256];
        // The length that ICU returns includes the zero byte that ends the key.
        auto length = collator->getSortKey(text.data(), static_cast<int>(text.size()), buffer, sizeof buffer);
        key.assign(reinterpret_cast<const char*>(buffer), static_cast<std::size_t>(length));
    });
}
BENCHMARK(sortByIcuKeys)->Unit(benchmark::kMillisecond);

template <typename Compare>
static void compareNeighbours(benchmark::State& state, Compare compare)
{
    const auto& texts = names();
    std::size_t i = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(compare(texts[i], texts[i + 1]));
        // Goes through the pairs 0 and 1, 2 and 3, up to 9998 and 9999, then starts again, so 5000
        // pairs from the start of the list are compared over and over.
        i = (i + 2) % 10000;
    }
}

static void compareByEngine(benchmark::State& state)
{
    compareNeighbours(state, [](const auto& a, const auto& b) { return StrCmpI(a, b); });
}
BENCHMARK(compareByEngine);

static void compareByIcu(benchmark::State& state)
{
    auto collator = makeRootCollator();
    compareNeighbours(state, [&](const auto& a, const auto& b) {
        // Set afresh for each call, because ICU functions do nothing when they are handed a status
        // that already holds a failure.
        UErrorCode status = U_ZERO_ERROR;
        return collator->compare(a.data(), static_cast<int>(a.size()), b.data(), static_cast<int>(b.size()), status);
    });
}
BENCHMARK(compareByIcu);
