/*
 * Measures how long a report takes when PostgreSQL forms its groups, and how long psql takes for
 * the same totals. Both benchmarks get their table from one function, which fills it on first use
 * and finds it ready later. The report is set up once through late-bound calls, and each round
 * then drops its data and reads again.
 */
#include "../HostCalls.h"
#include "../PeakMemory.h"
#include "components/query/DatabaseServer.h"

#include <benchmark/benchmark.h>

// A report whose groups PostgreSQL forms, beside psql with the same GROUP BY, on a large table and on a small one.

static void runSql(const std::string& sql)
{
    // The statement stands between double quotes in a shell command, so it must not contain a
    // double quote, a dollar sign or a backtick.
    const std::string command = "PGPASSWORD=secret psql -qAt -h 127.0.0.1 -U tester -p "
        + std::to_string(DatabaseServer::postgreSql().getPort()) + " -d postgres -c \"" + sql + "\" > /dev/null";
    if (std::system(command.c_str()) != 0)
        std::abort();
}

static std::string makeTable(std::int64_t rows, std::int64_t groups)
{
    const std::string name = "sales" + std::to_string(rows) + "_" + std::to_string(groups);
    runSql("create unlogged table if not exists " + name + " (region int, amount numeric(9, 2))");
    // Rows are inserted only while the table is empty. With 500 groups, row 12345 gets region 345
    // and the amount 23.45.
    runSql("insert into " + name + " select i % " + std::to_string(groups)
        + ", i % 10000 / 100.0 from generate_series(1, " + std::to_string(rows) + ") i where not exists (select from "
        + name + ")");
    // Gives the planner fresh statistics, so that it knows the number of rows and groups.
    runSql("vacuum analyze " + name);
    return name;
}

static Variant makeReport(const std::string& table)
{
    const Variant report = newReport();
    const Variant tables = call(call(report, u"Database"), u"Tables");
    const std::u16string server = widen(DatabaseServer::postgreSql().getConnectionText());
    call(tables, u"Add", {widen(table), Variant(), server, Variant(), u"odbc"});
    const Variant region = call(call(call(tables, u"Item", {1}), u"Fields"), u"Item", {1});
    // The group comes before the sections are used, because its footer GF1 exists only from then
    // on.
    call(report, u"AddGroup", {0, region, +vxGCAnyValue, +vxAscendingOrder});
    const Variant sections = call(report, u"Sections");
    const Variant footer = call(sections, u"Item", {u"GF1"});
    call(footer, u"AddFieldObject", {widen("{" + table + ".region}"), 0, 0});
    call(footer, u"AddSummaryFieldObject", {widen("{" + table + ".amount}"), +vxSTSum, 3000, 0});
    // Without details the report needs just one row for each region, which is what makes grouping
    // on the server possible.
    call(call(sections, u"Item", {u"D"}), u"Suppress", {true}, CallKind::put);
    call(report, u"PerformGroupingOnServer", {true}, CallKind::put);
    return report;
}

static void groupedReport(benchmark::State& state)
{
    const Variant report = makeReport(makeTable(state.range(0), state.range(1)));
    // The peak starts anew after the set-up, so it shows the memory of the rounds alone.
    resetPeakMemory();
    for (auto _ : state) {
        // Without this the report would still have its records, and the next call need not ask the
        // server.
        call(report, u"DiscardSavedData");
        call(report, u"ReadRecords");
    }
    state.counters["peakMiB"] = getPeakMebibytes();
}
// The arguments are rows and groups: 40, 40,000 and 100 rows a group. Real time counts because the
// server works in another process.
BENCHMARK(groupedReport)
    ->Args({20'000, 500})
    ->Args({20'000'000, 500})
    ->Args({5'000'000, 50'000})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// Each round starts a shell and psql and connects anew, so the time includes that too.
static void groupedByPsql(benchmark::State& state)
{
    const std::string table = makeTable(state.range(0), state.range(1));
    for (auto _ : state)
        runSql("select region, sum(amount) from " + table + " group by region order by region");
}
BENCHMARK(groupedByPsql)
    ->Args({20'000'000, 500})
    ->Args({5'000'000, 50'000})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
