// A million rows of 30 columns are read, saved, totalled by 3 groups with 20 summaries, sorted by the engine and read
// back, beside a plain loop in which SQLite returns them sorted. Times in one run are to be compared.
#include "print/TestRun.h"

#include <benchmark/benchmark.h>
#include <fstream>
#include <malloc.h>

namespace {

constexpr int columnCount = 30;

std::string getColumnName(int column) { return "c" + std::to_string(column); }

// Builds the table once, on first use, for all benchmarks here. Since 1000003 is prime, n * 7919 %
// 1000003 differs for each of the million rows: 0, 7919, 15838 and so on, wrapping to 5710 at n =
// 127. So c4 has a million distinct values, while c0 to c3 have 10, 100, 1000 and 100000. A city's
// number fixes its region's, and so on inwards, which makes the groups nest.
const DataFile& getData()
{
    // The number r runs through the rows in no order.
    constexpr std::pair<const char*, const char*> firstColumns[] = {
        {"varchar(20)", "'Region ' || r % 10"},
        {"varchar(20)", "'City ' || r % 100"},
        {"varchar(30)", "'Customer ' || r % 1000"},
        {"varchar(30)", "'Account ' || r % 100000"},
        {"varchar(30)", "'Order ' || r"},
    };
    constexpr std::pair<const char*, const char*> otherColumns[] = {
        {"real", "(n * 31 % 50000) / 100.0"},
        {"integer", "n % 977"},
        {"varchar(254)", "'Article ' || n % 5003"},
        {"date", "date('2020-01-01', '+' || n % 1000 || ' days')"},
        {"integer", "case when n % 4 > 0 then n end"},
    };
    static const DataFile data([&] {
        std::string columns, values;
        for (int i = 0; i < columnCount; ++i) {
            // From c5 on the five kinds repeat: c5, c10 and c15 are amounts, c8 and c13 dates, and
            // c9 and c14 are null in every fourth row.
            auto [type, value] = i < 5 ? firstColumns[i] : otherColumns[i % 5];
            columns += (i > 0 ? ", " : "") + getColumnName(i) + " " + type;
            values += (i > 0 ? ", " : "") + std::string(value);
        }
        return "create table t (" + columns
            + "); with recursive s(n) as (select 0 union all select n + 1 from s where n < 999999) "
              "insert into t select "
            + values + " from (select n, n * 7919 % 1000003 as r from s)";
    }()
                                   .c_str());
    return data;
}

void resetPeakMemory()
{
    // Gives free heap memory back to the system first, so that the new peak starts from what is
    // really in use.
    malloc_trim(0);
    // Writing 5 makes the kernel set the peak back to the present resident size. The temporary
    // stream is flushed and closed at the end of the statement.
    std::ofstream("/proc/self/clear_refs") << "5";
}

double getPeakMebibytes()
{
    std::ifstream status("/proc/self/status");
    double kibibytes = 0;
    // Skips word by word to the label; the number after it is in kibibytes, so 204800 gives 200.
    // Without the label the result is 0.
    for (std::string word; status >> word && word != "VmHWM:";) { }
    status >> kibibytes;
    return kibibytes / 1024;
}

void sqliteSorts(benchmark::State& state)
{
    const DataFile& data = getData();
    for (auto _ : state) {
        sqlite3* database = nullptr;
        sqlite3_stmt* statement = nullptr;
        sqlite3_open_v2(data.getPath().c_str(), &database, SQLITE_OPEN_READONLY | SQLITE_OPEN_NOMUTEX, nullptr);
        sqlite3_prepare_v2(database, "select * from t order by c0, c1, c2", -1, &statement, nullptr);
        while (sqlite3_step(statement) == SQLITE_ROW) {
            for (int i = 0; i < columnCount; ++i) {
                // Dates are text in SQLite and are read as such. Nulls take the other branch and
                // read as 0.
                if (sqlite3_column_type(statement, i) == SQLITE_TEXT)
                    benchmark::DoNotOptimize(sqlite3_column_text(statement, i));
                else
                    benchmark::DoNotOptimize(sqlite3_column_double(statement, i));
            }
        }
        // Must come before closing, as a connection with an open statement refuses to close.
        sqlite3_finalize(statement);
        sqlite3_close(database);
    }
}

void engineSorts(benchmark::State& state, int innerGroupColumn, int distinctColumn)
{
    using enum RDSummaryOperation;
    // Fetched before the peak is reset, so that building the table doesn't count.
    const DataFile& data = getData();
    resetPeakMemory();
    for (auto _ : state) {
        TestRun run(data, u"t");
        TestReport& report = run.report;
        report.definition.options.useIndexForSpeed = false;
        std::vector<DSBoundField> columns;
        for (int i = 0; i < columnCount; ++i)
            columns.emplace_back(&run.show(report.databaseField(KTString::fromUtf8("t." + getColumnName(i)))));

        // Index 0 holds the summaries of the whole report, 1 to 3 those of the groups from the
        // outermost inwards.
        std::vector<DSBoundField> summaries[4];
        const int groupColumns[] = {0, 1, innerGroupColumn};
        for (std::size_t level = 0; level < std::size(summaries); ++level) {
            RDAreaPair* pair = level > 0 ? &report.addGroup(*columns[groupColumns[level - 1]].get())
                                         : report.definition.getReportAreaPair();
            // Distinct values are counted for the whole report and the outermost group, medians
            // taken for the two inner groups. With the four fixed operations that makes five
            // summaries on each of four levels.
            const std::pair<int, RDSummaryOperation> last =
                level < 2 ? std::pair(distinctColumn, distinctCount) : std::pair(5, median);
            for (auto [column, operation] :
                {{5, sum}, {6, average}, {8, maximum}, {10, sampleStandardDeviation}, last}) {
                RDFieldDefinition& summary = report.summary(*columns[column].get(), pair, operation);
                report.addField(report.footer(*pair), *summaries[level].emplace_back(&summary).get());
            }
        }

        for (auto context = run.start(run.check()); !context->isEndOfData(); require(context->advanceRecord())) {
            SRRecord& record = *context->getCurrentRecord();
            for (const DSBoundField& column : columns)
                benchmark::DoNotOptimize(require(record.getValue(column)));
            // A group that ends also ends those inside it: with a `groupEndLevel` of 2, the
            // summaries of levels 2 and 3 are read.
            for (std::size_t level = record.groupEndLevel; record.isGroupEnd && level < std::size(summaries); ++level) {
                for (const DSBoundField& summary : summaries[level])
                    benchmark::DoNotOptimize(require(record.getValue(summary)));
            }
        }
    }
    state.counters["peakMiB"] = getPeakMebibytes();
}

} // namespace

BENCHMARK(sqliteSorts)->Unit(benchmark::kMillisecond)->Iterations(1);
BENCHMARK_CAPTURE(engineSorts, thousandGroups, 2, 2)->Unit(benchmark::kMillisecond)->Iterations(1);
BENCHMARK_CAPTURE(engineSorts, hundredThousandGroups, 3, 2)->Unit(benchmark::kMillisecond)->Iterations(1);
// Counts the distinct values of c4, which differs in every row, where the runs above count the
// 1000 customers.
BENCHMARK_CAPTURE(engineSorts, millionDistinctValues, 2, 4)->Unit(benchmark::kMillisecond)->Iterations(1);
