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

// Holds a small report with one number field and the four parts of a field object's look. A
// benchmark makes one, may add formulas, and then calls run.
struct Look {
    Look()
    {
        report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
        // The amount is 500, kept in hundredths as 50000. The limits of the formulas are compared
        // with it.
        report.record.set(report.databaseField(u"Orders.Amount"), 500 * 100.0);
        font.setFont(report.fonts.findFont(KTFontDesc()));
    }

    // Five conditions as users write them. The limit decides whether they change anything.
    void addFormulas(const KTString& limit)
    {
        // With the limit 1000 and the result 255, the text is "if {Orders.Amount} > 1000 then 255
        // else DefaultAttribute". The result is the address of a condition that the report made.
        auto make = [&](RDFormattingKind kind, RDResultKind resultKind, const char16_t* result) {
            return &report.condition(
                kind, resultKind, u"if {Orders.Amount} > " + limit + u" then " + result + u" else DefaultAttribute");
        };
        fieldFormat.number.setConditionFormula(
            make(RDFormattingKind::decimalPlaces, RDResultKind::number, u"0"), RDFormattingKind::decimalPlaces);
        border.setConditionFormula(make(RDFormattingKind::bottomLineStyle, RDResultKind::lineStyle, u"SingleLine"),
            RDFormattingKind::bottomLineStyle);
        border.setConditionFormula(make(RDFormattingKind::backgroundColour, RDResultKind::backgroundColour, u"255"),
            RDFormattingKind::backgroundColour);
        font.setConditionFormula(
            make(RDFormattingKind::fontColour, RDResultKind::colour, u"255"), RDFormattingKind::fontColour);
        objectFormat.setConditionFormula(
            make(RDFormattingKind::suppressObject, RDResultKind::boolean, u"True"), RDFormattingKind::suppressObject);
    }

    // All four parts are evaluated before any result is looked at, so a failure in one doesn't
    // shorten the work of the others.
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
        evaluate(); // the first time sets up the formulas
        // Taken after the first evaluation, so that setting up the formulas isn't counted.
        const std::size_t before = allocations;
        for (auto _ : state) {
            if (!evaluate())
                state.SkipWithError("A formula failed.");
        }
        const auto count = static_cast<double>(allocations - before);
        // The benchmark library divides this count by the iterations, which gives allocations for
        // one look.
        state.counters["allocations"] = benchmark::Counter(count, benchmark::Counter::kAvgIterations);
    }

    // Declared first and so destroyed last: the parts below are given addresses of conditions that
    // come from the report.
    TestReport report;
    RDFieldFormat fieldFormat;
    RDAdornmentType border;
    RDFontColour font;
    RDReportObjectFormat objectFormat;
};

void withoutFormulas(benchmark::State& state) { Look().run(state); }
BENCHMARK(withoutFormulas);

// 500 isn't above 1000, so all five formulas run and end in DefaultAttribute.
void fiveFormulasWithNothingNew(benchmark::State& state)
{
    Look look;
    look.addFormulas(u"1000");
    look.run(state);
}
BENCHMARK(fiveFormulasWithNothingNew);

// 500 is above 100, so all five formulas give a value of their own.
void fiveFormulasThatChangeAll(benchmark::State& state)
{
    Look look;
    look.addFormulas(u"100");
    look.run(state);
}
BENCHMARK(fiveFormulasThatChangeAll);

} // namespace
