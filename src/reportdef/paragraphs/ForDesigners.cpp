// What waits for a designer of reports: nothing else calls these functions.

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "messages/ktlib.h"
#include "platform/files/Text.h"
#include "reportdef/paragraphs/RDParagraph.h"
#include "reportdef/paragraphs/RDTextContent.h"

// The new text takes the font, colour and character spacing of the last element. Without an
// element there is nothing to take them from, and the call fails.
KTCode RDTextContent::appendTextWithLastFont(const KTString& text, LastBreak lastBreak)
{
    const RDParagraphElement* last = getLastElement();
    if (!last)
        return KTRStoreError(codes::notSupported);
    return appendText(text, last->fontColour, last->characterSpacing, lastBreak);
}

// Deletes in three steps: the paragraphs of the range are joined into the first, the elements
// between the two ends are removed, and then the ends themselves are trimmed.
KTCode RDTextContent::deleteRange(std::int32_t from, std::int32_t to)
{
    auto [first, last] = TRY(findRange(from, to));
    RDParagraph& paragraph = *m_paragraphs[first.paragraph];
    RDParagraphElement& firstElement = getElement(first);
    RDParagraphElement& lastElement = getElement(last);
    // Within one element both offsets refer to the same text, so it must be cut once. Two cuts
    // would shift the second offset.
    if (&firstElement == &lastElement) {
        paragraph.deleteCharRange(firstElement, first.offset, last.offset);
        return success;
    }

    // All paragraphs of the range become one.
    for (std::size_t i = first.paragraph; i < last.paragraph; ++i) {
        // The index stays the same because the following paragraphs move up. For a range from
        // paragraph 2 to 4, the one at 3 is removed twice.
        std::unique_ptr<RDParagraph> next = removeParagraph(first.paragraph + 1);
        // The elements are moved and not copied, so lastElement stays valid. addElement would not
        // do here: it could merge the last element into the one before, and the loop below would
        // not find it.
        while (!next->getElements().empty())
            paragraph.appendElement(next->detachElement(*next->getElements().front()));
    }
    // Here too the index stands still while the elements move up. The loop ends at lastElement,
    // which the joining has brought into this paragraph.
    for (const std::size_t next = first.element + 1; paragraph.getElements()[next].get() != &lastElement;)
        paragraph.removeElement(*paragraph.getElements()[next]);
    paragraph.deleteCharRange(firstElement, first.offset, RDParagraph::open);
    paragraph.deleteCharRange(lastElement, RDParagraph::open, last.offset);
    return success;
}

RDParagraphProperties RDParagraphProperties::of(const RDParagraphFormat& format)
{
    return {format.alignment, format.indents, format.readingOrder, format.lineSpacing};
}

// To find what several paragraphs share, start with of() for one and call this for each other. A
// property that was reset stays empty: left, centred, left gives no alignment, although the last
// equals the first.
void RDParagraphProperties::keepCommon(const RDParagraphProperties& other)
{
    auto keep = [](auto& property, const auto& theirs) {
        if (property != theirs)
            property.reset();
    };
    keep(alignment, other.alignment);
    keep(indents, other.indents);
    keep(readingOrder, other.readingOrder);
    keep(lineSpacing, other.lineSpacing);
}

std::unique_ptr<RDParagraph> RDParagraph::clone() const
{
    auto copy = std::make_unique<RDParagraph>();
    copy->format = format;
    // appendElement keeps the elements as they are, whereas addElement could merge neighbours. It
    // also makes the copy a dependent of its new elements.
    for (const std::unique_ptr<RDParagraphElement>& element : m_elements)
        copy->appendElement(element->clone());
    return copy;
}

// Keeps what is before first and what is behind last. In "abcdef", the range 1 to 3 leaves "a" and
// "ef". The offsets count code units.
void RDParagraph::deleteCharRange(RDParagraphElement& element, std::int32_t first, std::int32_t last)
{
    auto* run = castTo<RDTextElement>(&element);
    if (!run) {
        removeElement(element);
        return;
    }
    KTString& text = run->text;
    std::int32_t count = text.getCharCount();
    // Moves a cut from the middle of a surrogate pair to behind it. For a pair at 2 and 3, a first
    // of 3 keeps the pair in the head, and a last of 2 lets the tail start at 4, so the pair is
    // deleted.
    auto behindPair = [&](std::int32_t index) { // where a pair would be cut
        return index < count && plat::isLowSurrogate(text[index]) ? index + 1 : index;
    };
    KTString head, tail;
    if (first > 0)
        head = text.left(behindPair(first));
    if (last >= 0 && last < count)
        tail = text.mid(behindPair(last + 1));
    text = head + tail;
}

KTCode RDParagraph::applyFontColourToRange(
    RDParagraphElement& element, const RDFontColour& fontColour, std::int32_t first, std::int32_t last)
{
    if (isA<RDFieldElement>(element) || first == last) {
        element.fontColour = fontColour;
        return success;
    }
    // The index is needed to place the pieces. It equals the element count if the element isn't in
    // this paragraph.
    const std::size_t index = indexOfElement(element);
    auto* run = castTo<RDTextElement>(&element);
    if (!run || index == m_elements.size())
        return KTRStoreError(codes::notSupported);

    KTString& text = run->text;
    const std::int32_t count = CSGetCodePointCount(text.view());
    first = std::clamp(first, 0, count);
    // Turns the included last position into an excluded end. With six characters, 2 to 3 gives an
    // end of 4, so head, middle and tail have two characters each.
    const std::int32_t end = last < 0 || last >= count ? count : last + 1;
    const KTString head(CSCodePointLeft(text.view(), first));
    // If last is before first, the length would be negative; 0 gives an empty middle and nothing
    // is changed.
    const KTString middle(CSCodePointMid(text.view(), first, std::max(end - first, 0)));
    const KTString tail(CSCodePointMid(text.view(), end));
    if (middle.isEmpty())
        return success;
    if (head.isEmpty() && tail.isEmpty()) {
        element.fontColour = fontColour;
        return success;
    }
    auto coloured = std::make_unique<RDTextElement>(middle, fontColour, element.characterSpacing);
    // The existing element stays in the list with its old colour and becomes the tail, so the
    // coloured piece goes before it.
    if (head.isEmpty()) {
        text = tail;
        insertElementAt(std::move(coloured), index);
        return success;
    }
    text = head;
    // Both pieces are inserted at the same index. The tail goes first and is then pushed back by
    // the coloured piece, which gives head, middle, tail.
    if (!tail.isEmpty())
        insertElementAt(std::make_unique<RDTextElement>(tail, element.fontColour, element.characterSpacing), index + 1);
    insertElementAt(std::move(coloured), index + 1);
    return success;
}

// On success position receives the place of the match; otherwise it stays as it was.
bool RDTextContent::findText(
    std::u16string_view pattern, std::int32_t& position, KTCase letterCase, bool wholeWord) const
{
    const std::int32_t found = getText(false).search(pattern, position, letterCase, wholeWord);
    if (found == KTString::notFound)
        return false;
    position = found;
    return true;
}

KTCode RDTextContent::appendElement(std::unique_ptr<RDParagraphElement> element)
{
    if (m_paragraphs.empty())
        return KTRStoreError(codes::notSupported);
    // addElement may merge a text into the one before and destroy the element passed in, so the
    // caller must not keep a pointer to it.
    m_paragraphs.back()->addElement(std::move(element));
    return success;
}

KTCode RDTextContent::applyFontColourToRange(const RDFontColour& fontColour, std::int32_t from, std::int32_t to)
{
    auto [first, last] = TRY(findRange(from, to));
    const RDFontColour newFontColour = fontColour; // which may be that of an element here
    RDParagraphElement& firstElement = getElement(first);
    RDParagraphElement& lastElement = getElement(last);
    if (&firstElement == &lastElement)
        return m_paragraphs[first.paragraph]->applyFontColourToRange(
            firstElement, newFontColour, first.offset, last.offset);

    for (std::size_t i = first.paragraph; i <= last.paragraph; ++i) {
        auto elements = m_paragraphs[i]->getElements();
        // The first and the last element are left out, as they may be covered only in part. If the
        // range goes from element 1 of one paragraph to element 2 of the next, this colours the
        // first paragraph from element 2 on, and the elements 0 and 1 of the next.
        const std::size_t begin = i == first.paragraph ? first.element + 1 : 0;
        const std::size_t end = i == last.paragraph ? last.element : elements.size();
        for (std::size_t element = begin; element < end; ++element)
            elements[element]->fontColour = newFontColour;
    }
    // The last one first, as both may split their element.
    TRY(m_paragraphs[last.paragraph]->applyFontColourToRange(
        lastElement, newFontColour, RDParagraph::open, last.offset));
    return m_paragraphs[first.paragraph]->applyFontColourToRange(
        firstElement, newFontColour, first.offset, RDParagraph::open);
}
