// What waits for a designer of reports: nothing else calls these functions.

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/paragraphs/RDTextContent.h"

KTCode RDTextContent::appendTextWithLastFont(const KTString& text, LastBreak lastBreak)
{
    const RDParagraphElement* last = getLastElement();
    if (!last)
        return KTRStoreError(codes::notSupported);
    return appendText(text, last->fontColour, last->characterSpacing, lastBreak);
}

KTCode RDTextContent::deleteRange(std::int32_t from, std::int32_t to)
{
    auto [first, last] = TRY(findRange(from, to));
    RDParagraph& paragraph = *m_paragraphs[first.paragraph];
    RDParagraphElement& firstElement = getElement(first);
    RDParagraphElement& lastElement = getElement(last);
    if (&firstElement == &lastElement) {
        paragraph.deleteCharRange(firstElement, first.offset, last.offset);
        return success;
    }

    // All paragraphs of the range become one.
    for (std::size_t i = first.paragraph; i < last.paragraph; ++i) {
        std::unique_ptr<RDParagraph> next = removeParagraph(first.paragraph + 1);
        while (!next->getElements().empty())
            paragraph.appendElement(next->detachElement(*next->getElements().front()));
    }
    for (const std::size_t next = first.element + 1; paragraph.getElements()[next].get() != &lastElement;)
        paragraph.removeElement(*paragraph.getElements()[next]);
    paragraph.deleteCharRange(firstElement, first.offset, RDParagraph::open);
    paragraph.deleteCharRange(lastElement, RDParagraph::open, last.offset);
    return success;
}
