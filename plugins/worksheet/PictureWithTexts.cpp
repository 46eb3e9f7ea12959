#include "plugins/worksheet/PictureWithTexts.h"

#include "platform/pictures/Codecs.h"
#include "platform/pictures/Picture.h"
#include "plugins/worksheet/Tolerances.h"

namespace worksheet {

namespace {

plat::Rect toRect(const TwipRect& rect) { return {rect.left, rect.top, rect.right, rect.bottom}; }

// Returns the runs from left to right. Those of one font are one, since the order of their letters depends on all.
std::vector<pages::Run> arrange(std::span<const pages::Run> runs, const pages::Paragraph& paragraph)
{
    std::vector<pages::Run> arranged;
    for (const pages::Run& run : runs) {
        if (!arranged.empty() && *arranged.back().font == *run.font)
            arranged.back().text += run.text;
        else
            arranged.push_back(run);
    }
    if (paragraph.isRightToLeft)
        std::ranges::reverse(arranged);
    return arranged;
}

Twips findStart(const pages::Run& value, const pages::Paragraph& paragraph, Twips room)
{
    const Twips spare = room - findMeasure(*value.font)->getWidth(value.text);
    const VXAlignment alignment = paragraph.getShownAlignment();
    return alignment == vxRightAlign ? spare : alignment == vxHorCenterAlign ? spare / 2 : 0;
}

void drawText(plat::Surface& surface, const pages::Object& object)
{
    const TwipRect& box = object.contentRect;
    auto draw = [&](const pages::Line& line, Twips x, std::span<const pages::Run> runs) {
        for (const pages::Run& run : runs) {
            const std::shared_ptr<plat::Font> font = findMeasure(*run.font);
            surface.setFont(font);
            surface.setTextColour(run.font->colour);
            surface.drawText({x, box.top + line.top + std::max(line.ascent - font->getMetrics().ascent, 0)}, run.text);
            x += font->getWidth(run.text);
        }
    };
    if (object.border.background != pages::noColour)
        surface.fillRectangle(toRect(object.rect), {.colour = object.border.background});
    for (const pages::Paragraph& paragraph : object.text.paragraphs) {
        for (const pages::Line& line : paragraph.lines) {
            if (line.segments.empty() && !line.runs.empty())
                draw(line, box.left + findStart(line.runs[0], paragraph, box.width()), line.runs);
            for (const pages::Segment& segment : line.segments)
                draw(line, box.left + segment.left,
                    arrange(std::span(line.runs).subspan(segment.firstRun, segment.runCount), paragraph));
        }
    }
}

bool isTransparent(const plat::Bitmap& bitmap)
{
    constexpr std::uint32_t opaque = 255;
    return bitmap.hasOpacity
        && std::ranges::any_of(bitmap.pixels, [](std::uint32_t pixel) { return pixel >> 24 < opaque; });
}

} // namespace

pages::PictureFile drawWithTexts(const pages::Object& picture, std::span<const pages::Object* const> texts)
{
    constexpr std::int32_t longestSide = 4096; // pixels
    constexpr std::uint32_t white = 0xFFFFFFFF;
    const std::shared_ptr<const plat::Bitmap> stored = picture.picture->getBitmap();
    if (!stored || isTransparent(*stored))
        return {};
    const TwipRect& rect = picture.contentRect;
    const Twips pixel = std::max(usualPixel, std::max(rect.width(), rect.height()) / longestSide);
    plat::Bitmap bitmap {.width = std::max(rect.width() / pixel, 1), .height = std::max(rect.height() / pixel, 1)};
    bitmap.pixels.assign(static_cast<std::size_t>(bitmap.width) * static_cast<std::size_t>(bitmap.height), white);
    {
        const std::unique_ptr<plat::Surface> surface = plat::createBitmapSurface(bitmap);
        surface->setExtents({rect.width(), rect.height()}, {bitmap.width, bitmap.height});
        surface->setWindowOrigin({rect.left, rect.top});
        picture.picture->draw(*surface, toRect(rect));
        for (const pages::Object* text : texts)
            drawText(*surface, *text);
    }
    if (stored->isPhoto)
        return {pages::PictureFile::Format::jpeg, encodeJpeg(bitmap, {0, 0, bitmap.width, bitmap.height})};
    return {pages::PictureFile::Format::png, encodePng(bitmap)};
}

} // namespace worksheet
