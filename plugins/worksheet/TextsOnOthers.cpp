/*
 * Compares where the words of page objects stand, rather than their whole frames, since a frame
 * may be partly empty. One test finds whether another visible object lies within a text's frame,
 * the other whether two rows of texts can share a line; both measure with findWords.
 */
#include "plugins/worksheet/TextsOnOthers.h"

#include "plugins/documents/PageParts.h"

#include <ranges>

namespace worksheet {

TwipRect findWords(const pages::Object& object)
{
    const pages::Extent extent = getTextExtent(object);
    const Twips height = isTurned(object) ? object.contentRect.height() : getHeight(object.text);
    return {extent.left, object.contentRect.top, extent.right,
        std::min(object.contentRect.top + height, object.contentRect.bottom)};
}

bool holdsOthers(const pages::Object& text, const pages::Section& section)
{
    const TwipRect frame = getBox(text).rect;
    return std::ranges::any_of(section.objects | std::views::take(mostCompared), [&](const pages::Object& other) {
        if (&other == &text || !other.isVisible || other.rect.intersectionWith(frame).isEmpty())
            return false;
        return other.subreport ? liesIn(other.rect, frame) : !hasOnlyBlanks(other) && liesIn(findWords(other), frame);
    });
}

// Words from 100 to 300 have their middle at 200, so a larger text above must end below 200 to be
// level. It may touch them at the side but not overlap.
bool areLevel(std::span<const pages::Object* const> above, std::span<const pages::Object* const> line)
{
    return std::ranges::all_of(line, [&](const pages::Object* object) {
        const TwipRect words = findWords(*object);
        return std::ranges::all_of(above, [&](const pages::Object* other) {
            const TwipRect larger = findWords(*other);
            return larger.bottom > std::midpoint(words.top, words.bottom)
                && (larger.right <= words.left || words.right <= larger.left);
        });
    });
}

} // namespace worksheet
