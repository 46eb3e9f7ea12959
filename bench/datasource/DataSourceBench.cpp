// Compare within one run: a change check should cost less than a page, and ten times as many subreport instances at
// most twelve times as much.

#include "print/datasource/Sales.h"
#include "print/datasource/Subreport.h"
#include "print/format/PFInfo.h"
#include "print/format/PFPageFormatter.h"

#include <benchmark/benchmark.h>

namespace {

struct Pages {
    Pages()
    {
        RDUpperLayers layers = getUpperLayers();
        layers.createPageInfos = &PFInfoList::create;
        setUpperLayers(layers);
    }
};

// Ten formulas are printed, each built on a chain of forty-nine others.
class ManyFormulas : Pages, public NumbersRun {
public:
    ManyFormulas()
        : NumbersRun(1000)
    {
        for (int column = 0; column < 10; ++column) {
            KTString operand = u"{numbers.n}";
            for (int step = 0; step < 49; ++step) {
                KTString name = KTString::fromUtf8("f" + std::to_string(column * 50 + step));
                report.formula(name, operand + u" + 1");
                operand = KTString(u"{@") + name + u"}";
            }
            show(operand);
        }
        require(check().startBackgroundProcessing());
    }
};

void changeCheck(benchmark::State& state)
{
    ManyFormulas run;
    for (auto _ : state)
        run.check();
}
BENCHMARK(changeCheck)->Unit(benchmark::kMicrosecond);

void onePage(benchmark::State& state)
{
    ManyFormulas run;
    PFInfo& info = PFInfoList::of(run.report.document).addPFInfo(run.check(), nullptr);
    for (auto _ : state) {
        std::uint32_t page = 2;
        info.reset(page);
        require(PFPageFormatter(info).getPage(page));
    }
}
BENCHMARK(onePage)->Unit(benchmark::kMicrosecond);

void subreportInstances(benchmark::State& state)
{
    for (auto _ : state) {
        NumbersRun run(static_cast<int>(state.range()));
        run.DataFile::run("create index byNumber on numbers (n)");
        LinkedSubreport inner(run, run.report.details(), run, u"numbers", u"rest", u"n", run.n);
        benchmark::DoNotOptimize(listWithSubreport(run));
    }
}
BENCHMARK(subreportInstances)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

// Only the values of a shared variable tell these instances apart.
void sharingSubreportInstances(benchmark::State& state)
{
    for (auto _ : state) {
        NumbersRun run(static_cast<int>(state.range()));
        run.DataFile::run("create table few as select n from numbers where n <= 3");
        run.show(u"WhilePrintingRecords; Shared NumberVar limit := {numbers.n}");
        addUnlinkedSubreport(run, run, u"few", u"Shared NumberVar limit; {few.n} + limit");
        benchmark::DoNotOptimize(listWithSubreport(run));
    }
}
BENCHMARK(sharingSubreportInstances)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

} // namespace
