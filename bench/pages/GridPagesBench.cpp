// The time for all pages of a cross-tab with twelve columns, whose empty rows and columns are suppressed. Compare
// within one run: 50,000 rows should take at most 12 times as long as 5,000, and so should 10,000 groups with a
// cross-tab each against 1,000.

#include "print/format/TestPages.h"
#include "reportdef/TestCrossTab.h"

#include <benchmark/benchmark.h>

static void pageCrossTab(benchmark::State& state)
{
    const DataFile data(("create table t (id int, month int, amount real);"
                         "with recursive i(n) as (select 0 union all select n + 1 from i where n < "
        + std::to_string(state.range() * 3 - 1) + ") insert into t select n / 3, n % 12, n * 1.37 + 1 from i")
                            .c_str());
    TestPages run(data, {11000, 15000});
    addCrossTab(run.report, run.use(run.report.reportHeader()), {u"t.id"}, {u"t.month"}, {u"t.amount"})
        .style.suppressEmpty = {true, true};
    run.page(1); // computes the grid
    std::uint32_t pageCount = 0;
    for (auto _ : state) {
        run.startAnew();
        for (pageCount = 1; !run.page(pageCount)->isLastPage;)
            ++pageCount;
    }
    state.counters["pages"] = pageCount;
}
BENCHMARK(pageCrossTab)->Arg(5000)->Arg(50000)->Unit(benchmark::kMillisecond);

// A whole run, with a small cross-tab in the header of each group.
static void crossTabInEachGroup(benchmark::State& state)
{
    const DataFile data(("create table t (id int, month int, kind int, amount real);"
                         "with recursive i(n) as (select 0 union all select n + 1 from i where n < "
        + std::to_string(state.range() * 6 - 1) + ") insert into t select n / 6, n % 3, n % 2, n * 1.37 from i")
                            .c_str());
    std::uint32_t pageCount = 0;
    for (auto _ : state) {
        TestPages run(data, {11000, 15000});
        addCrossTab(run.report, run.use(run.report.header(run.group(u"id"))), {u"t.kind"}, {u"t.month"}, {u"t.amount"});
        for (pageCount = 1; !run.page(pageCount)->isLastPage;)
            ++pageCount;
    }
    state.counters["pages"] = pageCount;
}
BENCHMARK(crossTabInEachGroup)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);
