// Compare within one run: a cross-tab of 2,000 x 100 cells, read from the database, should take at most three times as
// long as the database's own GROUP BY, and top 10 of 50,000 row groups about as long as keeping them all.

#include "print/TestRun.h"
#include "print/crosstab/DSCrossTabGrid.h"
#include "reportdef/TestCrossTab.h"

#include <benchmark/benchmark.h>

namespace {

const DataFile& getMillionSales()
{
    static const DataFile data("create table t (customer varchar(12), week integer, item integer, amount real);"
                               "with recursive n (i) as (select 1 union all select i + 1 from n where i < 1000000) "
                               "insert into t select 'customer' || (abs(random()) % 2000), abs(random()) % 100, "
                               "i % 50000, abs(random()) % 100000 / 100.0 from n");
    return data;
}

void groupByInDatabase(benchmark::State& state)
{
    const DataFile& data = getMillionSales();
    for (auto _ : state)
        data.run("select customer, week, sum(amount), count(amount), max(amount) from t group by customer, week");
}
BENCHMARK(groupByInDatabase)->Unit(benchmark::kMillisecond);

void crossTabFromDatabase(benchmark::State& state)
{
    const DataFile& data = getMillionSales();
    for (auto _ : state) {
        TestRun run(data, u"t");
        RDCrossTabObject& crossTab =
            addCrossTab(run.report, run.report.reportHeader(), {u"t.customer"}, {u"t.week"}, {u"t.amount"});
        for (RDSummaryOperation operation : {RDSummaryOperation::count, RDSummaryOperation::maximum})
            addSummary(crossTab, run.report.databaseField(u"t.amount"), operation);
        benchmark::DoNotOptimize(require(run.start(run.check())->getCrossTabGrid(crossTab)));
    }
}
BENCHMARK(crossTabFromDatabase)->Unit(benchmark::kMillisecond);

// The argument is N; 0 keeps all groups.
void topGroupsOfMany(benchmark::State& state)
{
    const DataFile& data = getMillionSales();
    for (auto _ : state) {
        TestRun run(data, u"t");
        RDCrossTabObject& crossTab = addCrossTab(run.report, run.report.reportHeader(), {u"t.item"}, {}, {u"t.amount"});
        crossTab.getRowGroups()[0]->setSortKeys({{1, 0}});
        crossTab.getRowGroups()[0]->setGroupSortLimits(static_cast<std::int16_t>(state.range()), false, false);
        benchmark::DoNotOptimize(require(run.start(run.check())->getCrossTabGrid(crossTab)));
    }
}
BENCHMARK(topGroupsOfMany)->Arg(0)->Arg(10)->Unit(benchmark::kMillisecond);

} // namespace
