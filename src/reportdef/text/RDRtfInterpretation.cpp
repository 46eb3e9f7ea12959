#include "ktlib/base/KTError.h"
#include "ktlib/drawing/FontManager.h"
#include "ktlib/richtext/KTRichEditCtrl.h"
#include "messages/ktlib.h"
#include "platform/threads/JobLimit.h"
#include "reportdef/paragraphs/RDParagraph.h"
#include "reportdef/paragraphs/RDTextContent.h"
#include "reportdef/text/RDTextInterpretation.h"
#include "reportdef/text/RDTextMeasures.h"

static Twips pointsToTwips(double points) { return limitLength(std::llround(points * 20)); }

static RDLineSpacing toLineSpacing(const KTLineSpacing& spacing)
{
    if (spacing.rule != KTLineSpacing::Rule::multiple)
        return {vxExactSpacing, static_cast<std::uint32_t>(pointsToTwips(spacing.value))};
    return {vxMultipleSpacing, static_cast<std::uint32_t>(std::clamp<double>(spacing.value * 0x10000, 0, INT32_MAX))};
}

RDParagraphFormat toParagraphFormat(const KTParagraphFormat& source)
{
    RDParagraphFormat format;
    format.indents = {.left = pointsToTwips(source.leftIndent),
        .right = pointsToTwips(source.rightIndent),
        .firstLine = pointsToTwips(source.firstLineIndent)};
    format.alignment = static_cast<VXAlignment>(source.alignment);
    format.lineSpacing = toLineSpacing(source.lineSpacing);
    format.readingOrder = source.rightToLeft;
    for (const KTRichTabStop& stop : source.tabStops)
        format.addTabStop({pointsToTwips(stop.position), static_cast<std::int32_t>(stop.alignment)});
    return format;
}

RDFontColour toFontColour(FontManager& fonts, const KTCharFormat& format)
{
    KTFontDesc font;
    font.mask = KTFontDesc::everything;
    font.face = format.face;
    font.size = limitFontSize(format.size * 20);
    font.weight = format.weight;
    font.style = (font.isBold() ? KTFontDesc::bold : 0) | (format.italic ? KTFontDesc::italic : 0)
        | (format.underline ? KTFontDesc::underline : 0) | (format.strikeout ? KTFontDesc::strikeOut : 0);
    return RDFontColour(fonts.findFont(font), format.colour.value_or(0));
}

// An editor marks an embedded field with "{", a hidden key, the field's name and "}". Keys mean nothing outside the
// editor that wrote them.
static bool hasFieldMarker(const KTRichEditCtrl& text, std::span<const KTRichEditCtrl::Run> runs)
{
    const std::size_t start = runs.front().range.start;
    const std::size_t lastBrace = text.getText({start, runs.back().range.end}).rfind(u'}');
    for (std::size_t i = 1; i < runs.size() && lastBrace != std::u16string_view::npos; ++i) {
        if (runs[i].format.hidden && runs[i].range.end <= start + lastBrace
            && text.getText(runs[i - 1].range).ends_with(u'{'))
            return true;
    }
    return false;
}

KTCode interpretRtfText(FontManager& fonts, RDTextContent& content, std::u16string_view rtf)
{
    KTRichEditCtrl text;
    TRY(text.readRtf(rtf));

    RDTextContent result;
    bool continues = false; // the paragraph goes on, since its end is hidden like a text
    for (std::size_t index = 0; index < text.getParagraphCount(); ++index) {
        const KTRichEditCtrl::Paragraph source = text.getParagraph(index);
        const std::vector<KTRichEditCtrl::Run> runs = text.getRuns(source.range);
        if (hasFieldMarker(text, runs))
            return KTRStoreError(codes::notSupported);

        if (!std::exchange(continues, text.getCharFormat(source.range.end).hidden))
            result.insertParagraph(std::make_unique<RDParagraph>()).format = toParagraphFormat(source.format);
        for (const KTRichEditCtrl::Run& run : runs) {
            plat::JobLimit::throwIfOverdue();
            if (!run.format.hidden)
                TRY(result.appendText(text.getText(run.range), toFontColour(fonts, run.format)));
        }
    }
    content.takeParagraphs(result);
    return success;
}
