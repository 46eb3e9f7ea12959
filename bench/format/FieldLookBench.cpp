// How a field object looks for one record: its field format, border, font and object format. This is found out anew for
// each object of every page, so it must not show beside the making of its text.
#include <gtest/gtest.h>

#include "../Allocations.h"
#include "reportdef/TestReport.h"
#include "reportdef/format/RDAdornmentType.h"
#include "reportdef/format/RDFieldFormat.h"
#include "reportdef/format/RDFontColour.h"
#include "reportdef/format/RDReportObjectFormat.h"

#include <benchmark/benchmark.h>

namespace {

struct Look {
    Look()
    {
        report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
        report.record.set(report.databaseField(u"Orders.Amount"), 500 * 100.0);
        font.setFont(report.fonts.findFont(KTFontDesc()));
    }

    // Five conditions as users write them. The limit decides whether they change anything.
    void addFormulas(const KTString& limit)
    {
        auto make = [&](std::uint32_t kind, std::int32_t resultKind, const char16_t* result) {
            return &report.condition(
                kind, resultKind, u"if {Orders.Amount} > " + limit + u" then " + result + u" else DefaultAttribute");
        };
        fieldFormat.number.setConditionFormula(make(6, 24, u"0"), 6);
        border.setConditionFormula(make(44, 5, u"SingleLine"), 44);
        border.setConditionFormula(make(49, 2, u"255"), 49);
        font.setConditionFormula(make(69, 1, u"255"), 69);
        objectFormat.setConditionFormula(make(52, 22, u"True"), 52);
    }

    bool evaluate()
    {
        RDEvaluation evaluation = report.evaluation();
        auto values = fieldFormat.evaluateConditionFormulas(evaluation, RDValueType::number);
        auto borders = border.evaluateConditionFormulas(evaluation);
        auto fonts = font.evaluateConditionFormulas(evaluation, report.fonts);
        auto settings = objectFormat.evaluateConditionFormulas(evaluation);
        return values.succeeded() && borders.succeeded() && fonts.succeeded() && settings.succeeded();
    }

    void run(benchmark::State& state)
    {
        std::size_t before = allocations;
        for (auto _ : state) {
            if (!evaluate())
                state.SkipWithError("A formula failed.");
        }
        state.counters["allocations"] =
            benchmark::Counter(static_cast<double>(allocations - before), benchmark::Counter::kAvgIterations);
    }

    TestReport report;
    RDFieldFormat fieldFormat;
    RDAdornmentType border;
    RDFontColour font;
    RDReportObjectFormat objectFormat;
};

void withoutFormulas(benchmark::State& state) { Look().run(state); }
BENCHMARK(withoutFormulas);

void fiveFormulasWithNothingNew(benchmark::State& state)
{
    Look look;
    look.addFormulas(u"1000");
    look.run(state);
}
BENCHMARK(fiveFormulasWithNothingNew);

void fiveFormulasThatChangeAll(benchmark::State& state)
{
    Look look;
    look.addFormulas(u"100");
    look.run(state);
}
BENCHMARK(fiveFormulasThatChangeAll);

} // namespace
