// Reading rich text, as it comes with each record of a report: one memo of a page, beside a mere copy of its bytes.
#include "ktlib/richtext/KTRichEditCtrl.h"

#include <benchmark/benchmark.h>

static std::string makeMemo()
{
    KTRichEditCtrl text;
    KTCharFormat format;
    for (int i = 0; i < 50; ++i) {
        format.weight = i % 3 ? 400 : 700;
        text.append(u"The quick brown fox jumps over the lazy dog — “twice”, naïvely. ", format);
        if (i % 5 == 4)
            text.append(u"\r", format);
    }
    return text.writeRtf();
}

static void readRtf(benchmark::State& state)
{
    const std::string memo = makeMemo();
    for (auto _ : state) {
        KTRichEditCtrl text;
        if (text.readRtf(memo).failed())
            state.SkipWithError("not read");
        benchmark::DoNotOptimize(text);
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(memo.size()));
}
BENCHMARK(readRtf);

static void copyBytes(benchmark::State& state)
{
    const std::string memo = makeMemo();
    for (auto _ : state) {
        std::string copy(memo);
        benchmark::DoNotOptimize(copy.data());
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(memo.size()));
}
BENCHMARK(copyBytes);
