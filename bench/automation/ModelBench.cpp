/*
 * Times tasks on the object model through late-bound calls, with sizes ten times apart to show how
 * the time grows. Tasks that need data first write an SQLite file in the temporary folder, add its
 * table to a new report by path, and remove the file at the end. makeReport does this for the
 * chart and row benchmarks, which leave its time out by pausing the clock. Calls that fail end the
 * program, so a time that is printed comes from calls that succeeded.
 */
#include "../HostCalls.h"

#include <benchmark/benchmark.h>
#include <filesystem>
#include <sqlite3.h>

// Each task at two sizes. Ten times the work should take at most twelve times as long.

static void addObjects(benchmark::State& state)
{
    for (auto _ : state) {
        const Variant report = newReport();
        const Variant details = call(call(report, u"Sections"), u"Item", {u"D"});
        // The third argument differs for each object: with 500 objects it runs from 0 to 4990.
        for (int index = 0; index < state.range(0); ++index)
            call(call(details, u"AddTextObject", {u"Text", 0, 10 * index}), u"Left", {100}, CallKind::put);
    }
}
BENCHMARK(addObjects)->Arg(500)->Arg(5000)->Unit(benchmark::kMillisecond);

static void walkColumns(benchmark::State& state)
{
    const std::string path = std::filesystem::temp_directory_path() / "mobelux-columns.db";
    // The statement begins with c0 and the loop starts at 1, so a size of 150 gives c0 to c149,
    // which is 150 columns.
    std::string statement = "create table wide (c0 integer";
    for (int index = 1; index < state.range(0); ++index)
        statement += ", c" + std::to_string(index) + " integer";
    sqlite3* database = nullptr;
    sqlite3_open(path.c_str(), &database);
    sqlite3_exec(database, (statement + ")").c_str(), nullptr, nullptr, nullptr);
    sqlite3_close(database);

    for (auto _ : state) {
        // Making the report and adding the table stay out of the time; what is measured is the
        // walk alone.
        state.PauseTiming();
        const Variant report = newReport();
        const Variant tables = call(call(report, u"Database"), u"Tables");
        call(tables, u"Add", {widen(path), u"wide"});
        state.ResumeTiming();
        // Positions count from 1. The whole path from the tables down to the field is taken anew
        // for each column, so a lookup that passes over all columns would show as quadratic time.
        for (int position = 1; position <= state.range(0); ++position)
            call(call(call(call(tables, u"Item", {1}), u"Fields"), u"Item", {position}), u"Name");
    }
    std::filesystem::remove(path);
}
BENCHMARK(walkColumns)->Arg(150)->Arg(1500)->Unit(benchmark::kMillisecond);

static void addCurrentValues(benchmark::State& state)
{
    for (auto _ : state) {
        const Variant report = newReport();
        const Variant parameter = call(call(report, u"ParameterFields"), u"Add", {u"values", +vxNumberField});
        // Switched on before the loop, since the parameter is to take more than one value.
        call(parameter, u"EnableMultipleValues", {true}, CallKind::put);
        for (int value = 0; value < state.range(0); ++value)
            call(parameter, u"AddCurrentValue", {value});
    }
}
BENCHMARK(addCurrentValues)->Arg(3000)->Arg(30000)->Unit(benchmark::kMillisecond);

// Each formula is given a text that names the next one, from the first to the last and back.
static void chainFormulas(benchmark::State& state)
{
    const auto count = static_cast<std::size_t>(state.range(0));
    // Gives the reference to the formula after this one: index 0 gives {@F1}.
    auto textOf = [](std::size_t index) { return u"{@F" + widen(std::to_string(index + 1)) + u"}"; };
    for (auto _ : state) {
        const Variant report = newReport();
        std::vector<Variant> formulas;
        // Runs to count inclusive, so there is one formula more than links. With 1600 links, F1599
        // can name F1600, which keeps the text 1.
        for (std::size_t index = 0; index <= count; ++index)
            formulas.push_back(
                call(call(report, u"FormulaFields"), u"Add", {u"F" + widen(std::to_string(index)), u"1"}));
        // Going forward, a formula is linked to one that has no link of its own yet.
        for (std::size_t index = 0; index < count; ++index)
            call(formulas[index], u"Text", {textOf(index)}, CallKind::put);
        // Going back, the formula named already leads a chain to the end, so a setter that
        // followed the chain would take quadratic time. The test comes before the decrement, so
        // the unsigned index goes from count - 1 to 0 and stops without wrapping.
        for (std::size_t index = count; index-- > 0;)
            call(formulas[index], u"Text", {textOf(index) + u" + 1"}, CallKind::put);
    }
}
BENCHMARK(chainFormulas)->Arg(1600)->Arg(16000)->Unit(benchmark::kMillisecond);

// A report of customers with 12 orders each.
static Variant makeReport(const std::string& path, std::int64_t customers)
{
    // Row i belongs to customer i / 12 and month i % 12. For 1,000 customers, i runs from 0 to
    // 11999: row 13 is customer 1, month 1, amount 13, and the last row is customer 999, month 11.
    const std::string statement = "create table t (customer integer, month integer, amount real);"
                                  "with recursive n (i) as (select 0 union all select i + 1 from n where i + 1 < "
        + std::to_string(customers * 12) + ") insert into t select i / 12, i % 12, i % 97 from n";
    // The callers use the same path in each iteration, and creating the table would fail in a file
    // that has it already.
    std::filesystem::remove(path);
    sqlite3* database = nullptr;
    sqlite3_open(path.c_str(), &database);
    sqlite3_exec(database, statement.c_str(), nullptr, nullptr, nullptr);
    sqlite3_close(database);

    Variant report = newReport();
    const Variant tables = call(call(report, u"Database"), u"Tables");
    call(tables, u"Add", {widen(path), u"t"});
    const Variant customer = call(call(call(tables, u"Item", {1}), u"Fields"), u"Item", {1});
    // Groups by the first column, the customer, so there are as many groups as customers.
    call(report, u"AddGroup", {std::int16_t {0}, customer, +vxGCAnyValue, +vxAscendingOrder});
    return report;
}

static void exportChartOfEachGroup(benchmark::State& state)
{
    const std::string path = std::filesystem::temp_directory_path() / "mobelux-charts.db";
    for (auto _ : state) {
        state.PauseTiming();
        const Variant report = makeReport(path, state.range(0));
        state.ResumeTiming();
        const Variant sections = call(report, u"Sections");
        call(call(sections, u"Item", {u"D"}), u"Suppress", {true}, CallKind::put);
        // The chart is placed in the group header, so it is drawn for each customer, over that
        // customer's twelve months.
        const Variant chart = call(call(sections, u"Item", {u"GH1"}), u"AddGraphObject", {+vxDetailGraph, 0, 0});
        call(call(chart, u"ConditionFields"), u"Add", {u"{t.month}"});
        call(call(chart, u"SummaryFields"), u"Add", {u"{t.amount}"});
        const Variant options = call(report, u"ExportOptions");
        call(options, u"FormatType", {+vxEFTPortableDocFormat}, CallKind::put);
        call(options, u"DestinationType", {+vxEDTDiskFile}, CallKind::put);
        call(options, u"DiskFileName", {widen(path + ".pdf")}, CallKind::put);
        call(report, u"Export", {false});
    }
    std::filesystem::remove(path);
    std::filesystem::remove(path + ".pdf");
}
BENCHMARK(exportChartOfEachGroup)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

// By twelve at a time, with a group selection that leaves out every second group.
static void readRowsInPieces(benchmark::State& state)
{
    const std::string path = std::filesystem::temp_directory_path() / "mobelux-rows.db";
    for (auto _ : state) {
        state.PauseTiming();
        const Variant report = makeReport(path, state.range(0));
        call(call(call(report, u"Sections"), u"Item", {u"D"}), u"AddFieldObject", {u"{t.amount}", 0, 0});
        // Customers with an even number stay. Of 1,000 customers these are 500, with 6,000 rows.
        call(report, u"GroupSelectionFormula", {u"Maximum({t.customer}, {t.customer}) mod 2 = 0"}, CallKind::put);
        state.ResumeTiming();
        // Goes in as the number of rows wanted and comes back as the number received. A full piece
        // of twelve means that there may be more; a shorter one ends the loop.
        std::int32_t count = 12;
        for (std::int32_t row = 0; count == 12; row += count)
            call(report, u"GetNextRows", {row, Variant::reference(count)});
    }
    std::filesystem::remove(path);
}
BENCHMARK(readRowsInPieces)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);
