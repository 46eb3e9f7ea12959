// Fitting values into their fields, and drawing them there.
#include "ktlib/drawing/KTPort.h"
#include "ktlib/drawing/KTRotation.h"
#include "platform/drawing/ScriptText.h"
#include "platform/files/Text.h"
#include "values/PFFormattedValue.h"
#include "values/drawing/PFPartsDrawing.h"

// Returns the number of characters that are visible at least in part.
static std::size_t countVisible(const LogicalFont& font, std::u16string_view text, Twips width)
{
    const std::size_t fitting = font.getMeasuringFont().getFittingCount(text, LogicalFont::toMeasured(width));
    // At width 1000, three letters of 300 fit and take 900, so a fourth shows in part and the
    // result is 4. At width 900 the three fill the space exactly, and the result is 3.
    if (fitting >= text.size() || font.getWidth(text.substr(0, fitting)) >= width)
        return fitting;
    return fitting + (plat::isHighSurrogate(text[fitting]) ? 2 : 1);
}

void PFValueParts::clipToWidth(const LogicalFont& font, Twips width)
{
    mainText = mainText.substr(0, countVisible(font, mainText, width));
}

Twips PFValueParts::getWidth(const LogicalFont& font) const
{
    Twips width = font.getWidth(mainText);
    // Adds the layout texts and not the shown ones, because PartsDrawing reserves space by layout.
    for (const Side* side : {&fixedLeading, &floatingLeading, &floatingTrailing, &fixedTrailing})
        width += side->layout.empty() ? 0 : font.getWidth(side->layout);
    return width;
}

bool PFValueParts::fits(const LogicalFont& font, Twips width) const
{
    return allowsClipping || getWidth(font) <= width;
}

KTString PFValueParts::makeFilling(const LogicalFont& font, Twips width) const
{
    if (fits(font, width))
        return {};
    const Twips room = width - font.getWidth(fixedLeading.layout) - font.getWidth(fixedTrailing.layout);
    // Only whole signs count: room 1000 and a sign of 130 give 7. At least one sign is returned,
    // even if the fixed parts leave no room. An empty result means that the value fits.
    const Twips signs = std::clamp(room / std::max(font.getWidth(u"#"), 1), 1, 1000);
    return KTString(std::u16string(static_cast<std::size_t>(signs), u'#'));
}

void PFValueParts::draw(
    KTPort& port, LogicalFont& font, std::uint32_t colour, const TwipRect& rect, std::int32_t rotation) const
{
    port.setTextColor(colour);
    port.selectFont(&font, rotation);
    const TurnedField field(&port, rect, rotation);
    // Such a value starts at the left edge and may be cut, so its width doesn't matter. The
    // direction is checked last because that needs a look at the text.
    if (!hasSides() && allowsClipping && alignment == vxLeftAlign
        && !plat::isRightToLeft(mainText)) // needs no measuring
        field.drawFrom(field.getRect().left, mainText);
    else
        PartsDrawing(*this, font, field).draw();
}

TwipRect PFValueParts::getUsedRect(const LogicalFont& font, const TwipRect& rect, std::int32_t rotation) const
{
    // Without a port, PartsDrawing goes through the same steps and only works out the rectangle.
    const TurnedField field(nullptr, rect, rotation);
    return field.toPage(PartsDrawing(*this, font, field).draw());
}
