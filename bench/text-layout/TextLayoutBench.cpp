/*
 * Times the layout of one short field and of long paragraphs, with the bare measuring of the
 * field's text as a lower bound. The layouts go through one helper that keeps its fonts, style and
 * layout object from round to round, so a round shows the cost of laying out again, not of setting
 * up.
 */
#include "../Allocations.h"
#include "ktlib/drawing/FontManager.h"
#include "platform/drawing/Font.h"
#include "reportdef/text/RDScriptTextLayout.h"

#include <benchmark/benchmark.h>

namespace {

constexpr std::u16string_view fieldText = u"Fairweather Trading Company";
constexpr Twips boxWidth = 4000;

struct Text {
    Text()
    {
        KTFontDesc font(KTFontDesc::faceName | KTFontDesc::fontSize, u"Arial", 0, 0);
        font.size = 200;
        style.fontColour.font = fonts.findFont(font);
    }
    void layOut(std::u16string_view text) { layout.format(text, style, format, boxWidth, RDTextWrap::words); }

    // Declared first and so destroyed last, after the style that refers to one of its fonts.
    FontManager fonts;
    RDTextStyle style;
    RDParagraphFormat format;
    RDScriptTextLayout layout;
};

// The least that any layout of the field must do.
void measureField(benchmark::State& state)
{
    const std::shared_ptr<plat::Font> font = plat::findFont({.height = -83, .face = u"Arial"});
    for (auto _ : state)
        benchmark::DoNotOptimize(font->getWidth(fieldText));
}

void layOutField(benchmark::State& state)
{
    Text text;
    // The first layout may allocate what later ones reuse, so it is done before the count starts.
    text.layOut(fieldText);
    const std::size_t before = allocations;
    for (auto _ : state)
        text.layOut(fieldText);
    state.counters["allocations"] = {static_cast<double>(allocations - before), benchmark::Counter::kAvgIterations};
}

// The time for each character must not grow with the length.
void layOutParagraph(benchmark::State& state, std::u16string_view words)
{
    std::u16string paragraph;
    // Whole repeats only: 18 characters at a time reach 6516 for a range of 6500.
    while (std::ssize(paragraph) < state.range())
        paragraph += words;
    Text text;
    for (auto _ : state)
        text.layOut(paragraph);
    state.SetItemsProcessed(state.iterations() * std::ssize(paragraph));
}

BENCHMARK(measureField);
BENCHMARK(layOutField);
BENCHMARK_CAPTURE(layOutParagraph, latin, u"some plain words, ")->Arg(6500)->Arg(65000);
BENCHMARK_CAPTURE(layOutParagraph, mixed, u"words שלום 12 ")->Arg(6500)->Arg(65000);

} // namespace
