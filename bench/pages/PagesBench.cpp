// The time for each record of a report with six fields in its details. Compare within one run: reading the six values
// is the least that any page must do, and counting should cost at most twice that.

#include "../Allocations.h"
#include "plugins/pagereader/PageReader.h"
#include "print/format/TestPages.h"
#include "print/format/encapsulation/PFPageWriter.h"
#include "print/pageformat/PageSections.h"

#include <benchmark/benchmark.h>

namespace {

// This is also the batch size that measure reports to the library, so times and allocations come
// out per record although each call of work goes through the whole table.
constexpr int recordCount = 20000;

// The order of the bases matters: DataFile is constructed first, so the table is filled by the
// time TestPages gets *this as its data.
class Listing : public DataFile, public TestPages {
public:
    Listing()
        : DataFile(("create table t (id int, name varchar(20), city varchar(20), amount real, count int, day date);"
                    "with recursive i(n) as (select 1 union all select n + 1 from i where n < "
            + std::to_string(recordCount)
            + ") insert into t select n, 'Customer ' || n, 'City ' || n % 97, n * 1.37, n % 13,"
              "date('2020-01-01', '+' || n % 999 || ' days') from i")
                       .c_str())
        , TestPages(*this, {11000, 60 * line})
    {
        // The fields are 1700 wide and start every 1800, which leaves gaps of 100. The sixth ends
        // at 5 * 1800 + 1700 = 10700, within the width of 11000.
        Twips left = 0;
        for (const char16_t* name : {u"id", u"name", u"city", u"amount", u"count", u"day"}) {
            shown.push_back(&field(name));
            put(report.details(), field(name), {left, 0, left + 1700, line});
            left += 1800;
        }
        // The total in this footer is not known until the pages are counted, so benchmarks that
        // format pages pay for a count as well.
        put(report.pageFooter(), special(RDSpecialVarFieldDefinition::pageNofM));
        require(check().startBackgroundProcessing());
    }
};

// Takes glyphs as a document writer does, but writes nothing.
class SilentSurface final : public plat::Surface {
public:
    SilentSurface()
        : Surface(plat::createPrinterInformation()->getInfo())
    {
    }
    // The three overrides are empty, so a benchmark that draws measures the work of the page and
    // the port up to these calls.
    void drawPath(const plat::Path&, const plat::Pen*, const plat::Brush*) override { }
    void drawBitmap(const plat::Bitmap&, const plat::Rect&, const plat::Rect&, plat::Smooth) override { }
    void drawGlyphs(plat::Point, const plat::GlyphRun&, const plat::Rect*) override { }
};

// Each call of work must handle recordCount records, because it counts as that many iterations. A
// call that takes 100 ms is thus reported as 5 µs.
template <typename Work>
void measure(benchmark::State& state, Work work)
{
    // The counter runs on through the whole program. Reading it here leaves out what the benchmark
    // allocated while it built its report.
    const std::size_t before = allocations;
    while (state.KeepRunningBatch(recordCount))
        work();
    state.counters["allocations"] =
        benchmark::Counter(static_cast<double>(allocations - before), benchmark::Counter::kAvgIterations);
}

void readValues(benchmark::State& state)
{
    Listing run;
    measure(state, [&] {
        for (auto context = run.start(run.check()); !context->isEndOfData(); require(context->advanceRecord())) {
            // The bytes are used for nothing, so DoNotOptimize has to keep the reads from being
            // dropped.
            for (RDFieldDefinition* field : run.shown)
                benchmark::DoNotOptimize(context->getValueBytes(*field));
        }
    });
}
BENCHMARK(readValues);

void countPages(benchmark::State& state)
{
    Listing run;
    measure(state, [&] { require(PFPageFormatter(run.startAnew()).countPages()); });
}
BENCHMARK(countPages);

// The port may be null, and then pages are formatted but not drawn. It stays the caller's.
void formatPages(benchmark::State& state, Listing& run, KTPort* port)
{
    measure(state, [&] {
        run.startAnew();
        // Pages are asked for in ascending order from 1, and nothing but isLastPage ends the loop.
        for (std::uint32_t number = 1;; ++number) {
            const PFPagePtr page = run.page(number);
            if (port)
                page->drawPage(*port);
            // The test follows the drawing, so that the last page is drawn too.
            if (page->isLastPage)
                break;
        }
    });
}

void countAndFormat(benchmark::State& state)
{
    Listing run;
    formatPages(state, run, nullptr);
}
BENCHMARK(countAndFormat);

void countFormatAndDraw(benchmark::State& state)
{
    Listing run;
    SilentSurface surface;
    KTPort port(surface);
    formatPages(state, run, &port);
}
BENCHMARK(countFormatAndDraw);

void withTextsThatGrow(benchmark::State& state)
{
    Listing run;
    run.set(*run.report.details().getObjects()[1], &RDReportObjectFormatInstance::canGrow);
    // The label begins at 10800, to the right of the last field, which ends at 10700.
    run.report.addText(run.report.details(), u"label", {10800, 0, 11000, run.line});
    SilentSurface surface;
    KTPort port(surface);
    formatPages(state, run, &port);
}
BENCHMARK(withTextsThatGrow);

// A page on its way to a format, once it is formatted. Our own formats get it as values, and others as bytes.
void handOver(benchmark::State& state, bool asValues)
{
    Listing run;
    const PFPagePtr page = run.page(1);
    // Both stay outside the loop so that a pass can reuse what the pass before it left.
    PageSections sections;
    pages::Page read;
    measure(state, [&] {
        // The unit is a section here, not a record. With 59 sections on the page, 339 passes reach
        // 20001 and end the loop. The page must have at least one section, or the loop would not
        // end.
        for (std::size_t done = 0; done < recordCount; done += page->getSections().size()) {
            sections.clear();
            const std::vector<std::byte> bytes = require(storeToPageArchive(
                *page, 1, *run.info, {.cutsClippedText = true}, nullptr, asValues ? &sections : nullptr));
            // The page read in the last pass goes back in through emptyPage. The other branch
            // builds its page from the bytes alone.
            read = asValues ? require(pages::readPage(bytes, sections, pages::emptyPage(std::move(read))))
                            : require(pages::readPage(bytes));
        }
    });
}
BENCHMARK_CAPTURE(handOver, values, true);
BENCHMARK_CAPTURE(handOver, bytes, false);

// The argument is the length of an array that never changes. It should make no difference.
void withVariables(benchmark::State& state)
{
    Listing run;
    // The array is dimensioned in the report header, while the formula in the details works on sum
    // alone. A difference between 1 and 1000 would show that records pay for a variable they do
    // not use.
    run.put(run.report.reportHeader(),
        KTString::fromUtf8(
            "WhilePrintingRecords; StringVar Array names; Redim names[" + std::to_string(state.range()) + "]; 0"));
    run.put(run.report.details(), u"WhilePrintingRecords; NumberVar sum := sum + {t.amount}");
    formatPages(state, run, nullptr);
}
BENCHMARK(withVariables)->Arg(1)->Arg(1000);

void withGroupsAndBoxes(benchmark::State& state)
{
    Listing run;
    // The days come from n % 999, so 20000 records make 999 groups of 20 or 21 records.
    RDGroupAreaPair& pair = run.group(u"day");
    pair.keepGroupTogether = pair.repeatGroupHeader = true;
    run.put(run.report.header(pair), run.field(u"day"));
    run.put(run.report.footer(pair), run.report.summary(run.field(u"amount"), &pair));
    // The box opens in the group's header and closes in its footer, so it stretches over the
    // details between them.
    run.putBox(run.report.header(pair), {{0, 0}, &run.report.footer(pair), {10000, 100}});
    run.putLine(run.report.details(), {{0, 200}, nullptr, {10000, 200}});
    // The constructor did this before the group, its summary and the box were added, so it is
    // repeated for the report as it is now.
    require(run.check().startBackgroundProcessing());
    formatPages(state, run, nullptr);
}
BENCHMARK(withGroupsAndBoxes);

void withSubreports(benchmark::State& state)
{
    Listing run;
    run.DataFile::run("create table s as select name, city as item from t limit 20");
    run.putSubreport(run.report.details(), run, {0, 0, 2000, run.line});
    formatPages(state, run, nullptr);
}
// The fixed number is exactly one batch, so the report is run once. Otherwise the library would
// choose the number of batches itself.
BENCHMARK(withSubreports)->Iterations(recordCount);

} // namespace
