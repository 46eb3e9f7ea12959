#include "ktlib/drawing/FontManager.h"
#include "platform/threads/JobLimit.h"
#include "reportdef/paragraphs/RDTextContent.h"
#include "reportdef/text/RDScriptTextLayout.h"
#include "reportdef/text/RDTextInterpretation.h"

#include <thread>

namespace {

constexpr std::size_t pieceCount = 3000;

struct LongText {
    const char16_t* piece;
    void (*work)(std::u16string_view);
};

void interpretHtml(std::u16string_view text)
{
    FontManager fonts;
    RDTextContent content;
    (void)interpretHtmlText(fonts, content, text, nullptr);
}

void interpretRtf(std::u16string_view text)
{
    FontManager fonts;
    RDTextContent content;
    (void)interpretRtfText(fonts, content, u"{\\rtf1 " + std::u16string(text) + u"}");
}

void breakLines(std::u16string_view text)
{
    FontManager fonts;
    RDTextStyle style;
    style.fontColour.font = fonts.findFont(KTFontDesc(KTFontDesc::faceName, u"Courier New", 0, 0));
    RDScriptTextLayout().format(text, style, {}, 1000, RDTextWrap::words);
}

const LongText longTexts[] = {
    {u"\n", breakLines},
    {u"long words ", breakLines},
    {u"<li>x", interpretHtml},
    {u"<b>x</b>", interpretHtml},
    {u"\\par x", interpretRtf},
    {u"\\b x\\b0 x", interpretRtf},
};

std::u16string repeat(const char16_t* piece)
{
    std::u16string text;
    for (std::size_t i = 0; i < pieceCount; ++i)
        text += piece;
    return text;
}

} // namespace

TEST(LongText, asksForACancelAtEachPiece)
{
    for (const auto& [piece, work] : longTexts) {
        std::size_t asked = 0;
        const plat::JobLimit limit(0, [&] {
            ++asked;
            return false;
        });
        work(repeat(piece));
        EXPECT_GE(asked, pieceCount) << KTString(piece).toUtf8();
    }
}

TEST(LongText, endsWhenItsTimeAfterACancelIsOver)
{
    const plat::JobLimit limit(0, [] { return true; });
    EXPECT_FALSE(plat::JobLimit::isOverdue());
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    for (const auto& [piece, work] : longTexts)
        EXPECT_THROW(work(repeat(piece)), plat::JobCancelled) << KTString(piece).toUtf8();
}
