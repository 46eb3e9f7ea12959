/*
 * Keeps a text as an ordered list of paragraphs and addresses its characters by offsets that run
 * through all of them. The text is a dependent of each paragraph while it owns it, which is how
 * changes of elements reach the text's own dependents. Appending works on the last paragraph and
 * adds further ones as needed. For editing, an offset is first turned into a paragraph and a place
 * in it.
 */
#include "reportdef/paragraphs/RDTextContent.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTLineBreaks.h"
#include "messages/definition.h"
#include "messages/ktlib.h"

// --- Paragraphs

RDParagraph& RDTextContent::insertParagraph(std::unique_ptr<RDParagraph> paragraph, std::size_t index)
{
    paragraph->addDependent(*this);
    // With 3 paragraphs, an index of 7 is cut to 3, which is the end. The default index appends in
    // the same way.
    auto place = m_paragraphs.begin() + static_cast<std::ptrdiff_t>(std::min(index, m_paragraphs.size()));
    return **m_paragraphs.insert(place, std::move(paragraph));
}

std::unique_ptr<RDParagraph> RDTextContent::removeParagraph(std::size_t index)
{
    if (index >= m_paragraphs.size())
        return nullptr;
    // The paragraph is moved out first, as erasing the entry would destroy it otherwise.
    std::unique_ptr<RDParagraph> removed = std::move(m_paragraphs[index]);
    m_paragraphs.erase(m_paragraphs.begin() + static_cast<std::ptrdiff_t>(index));
    removed->removeDependent(*this);
    return removed;
}

void RDTextContent::takeParagraphs(RDTextContent& other)
{
    // Without this check, clearing the own paragraphs would destroy the ones to be taken.
    if (&other == this)
        return;
    m_paragraphs.clear();
    // The other text is emptied before the loop starts, and each paragraph leaves its old
    // dependent before it gets the new one.
    for (std::unique_ptr<RDParagraph>& paragraph : std::exchange(other.m_paragraphs, {})) {
        paragraph->removeDependent(other);
        insertParagraph(std::move(paragraph));
    }
}

// --- Text

KTString RDTextContent::getText(bool separateParagraphs) const
{
    constexpr std::u16string_view noBreakSpace = u"\u00A0";
    KTString text;
    for (const std::unique_ptr<RDParagraph>& paragraph : m_paragraphs) {
        // The break goes before every paragraph but the first, so none trails: "a" and "b" give
        // "a\r\nb", or "ab" when not separated.
        if (separateParagraphs && paragraph != m_paragraphs.front())
            text += u"\r\n";
        text += paragraph->getText();
    }
    // Only the returned copy gets plain blanks, the elements keep their no-break spaces.
    text.replace(noBreakSpace, u" ");
    return text;
}

bool RDTextContent::hasFieldElement() const
{
    return std::ranges::any_of(m_paragraphs, [](const auto& paragraph) { return paragraph->hasFieldElement(); });
}

std::vector<RDParagraphElement*> RDTextContent::getElements() const
{
    std::vector<RDParagraphElement*> elements;
    for (const std::unique_ptr<RDParagraph>& paragraph : m_paragraphs) {
        for (const std::unique_ptr<RDParagraphElement>& element : paragraph->getElements())
            elements.push_back(element.get());
    }
    return elements;
}

RDParagraphElement* RDTextContent::getFirstElement() const
{
    // Later paragraphs aren't searched, so the result is null if the first one is empty, even when
    // others have elements.
    if (m_paragraphs.empty() || m_paragraphs.front()->getElements().empty())
        return nullptr;
    return m_paragraphs.front()->getElements().front().get();
}

RDParagraphElement* RDTextContent::getLastElement() const
{
    if (m_paragraphs.empty() || m_paragraphs.back()->getElements().empty())
        return nullptr;
    return m_paragraphs.back()->getElements().back().get();
}

void RDTextContent::visitFields(RDFieldVisit& visit) const
{
    for (const std::unique_ptr<RDParagraph>& paragraph : m_paragraphs)
        paragraph->visitFields(visit);
}

KTCode RDTextContent::moveToAreaPair(RDAreaPair& pair)
{
    // The first failure ends the loop, and paragraphs before it stay moved.
    for (const std::unique_ptr<RDParagraph>& paragraph : m_paragraphs)
        TRY(paragraph->moveToAreaPair(pair));
    return success;
}

void RDTextContent::dependeeChanged(KTObject&, const KTChange& change)
{
    // Other kinds of change end here and don't reach the text's dependents.
    if (change.code == KTChange::elementChanged)
        changed(change);
}

// --- Appending

KTCode RDTextContent::appendText(
    const KTString& text, const RDFontColour& fontColour, Twips characterSpacing, LastBreak lastBreak)
{
    if (m_paragraphs.empty())
        return KTRStoreError(codes::notSupported);
    const RDFontColour ownFontColour = fontColour; // that of an element here may change on the way
    std::u16string_view rest = text.view();
    for (;;) {
        // If no break is left, the line is the whole rest.
        const std::size_t lineEnd = std::min(findLineBreak(rest), rest.size());
        // An empty line also adds an element, which hands the paragraph its font and colour even
        // without characters.
        m_paragraphs.back()->addElement(
            std::make_unique<RDTextElement>(KTString(rest.substr(0, lineEnd)), ownFontColour, characterSpacing));
        if (lineEnd == rest.size())
            return success;
        rest.remove_prefix(lineEnd);
        rest.remove_prefix(getLineBreakLength(rest));
        // For "ab\n", the rest is empty after the break. With beginsParagraph, another turn adds a
        // second paragraph with an empty text, and with isIgnored the text ends after "ab".
        if (rest.empty() && lastBreak == LastBreak::isIgnored)
            return success;
        auto next = std::make_unique<RDParagraph>();
        next->format = m_paragraphs.back()->format;
        insertParagraph(std::move(next));
    }
}

KTCode RDTextContent::appendRange(const RDTextContent& source, std::int32_t from, std::int32_t to)
{
    // Appending to itself would grow the list of paragraphs while the loop below runs over it.
    assert(&source != this);
    if (to < from || m_paragraphs.empty())
        return KTRStoreError(codes::notSupported);
    if (to == from)
        return success;

    std::int32_t end = 0; // of the element
    bool hasBegun = false;
    for (const std::unique_ptr<RDParagraph>& paragraph : source.m_paragraphs) {
        // The first piece continues the last paragraph here and takes on its format. Only the
        // source's paragraphs after that begin new ones, with their own formats.
        if (hasBegun) {
            auto next = std::make_unique<RDParagraph>();
            next->format = paragraph->format;
            insertParagraph(std::move(next));
        }
        for (const std::unique_ptr<RDParagraphElement>& element : paragraph->getElements()) {
            const std::int32_t start = end;
            end += element->getCharCount();
            // Elements that end at or before `from` are skipped, so an element that merely touches
            // the start of the range isn't copied.
            if (!hasBegun && end <= from)
                continue;
            hasBegun = true;
            const bool isCutField = !isA<RDTextElement>(*element) && start < from;
            if (!isCutField) {
                std::unique_ptr<RDParagraphElement> copy = element->clone();
                if (auto* run = castTo<RDTextElement>(copy.get()); run && (start < from || end > to)) {
                    // Cuts the copy to the range. A text "abcdef" that starts at 10, with a range
                    // from 12 to 14, gives first = 2 and a length of 14 - 10 - 2 = 2, so "cd"
                    // remains.
                    const std::int32_t first = std::max(from - start, 0);
                    run->text = run->text.mid(first, std::min(to, end) - start - first);
                }
                m_paragraphs.back()->addElement(std::move(copy));
            }
            if (end >= to)
                return success;
        }
    }
    // A range that reaches past the end of the source is no error; what there is has been copied.
    return success;
}

// --- Places

KTResult<RDTextContent::Place> RDTextContent::findPlace(std::int32_t offset) const
{
    for (std::size_t i = 0; i < m_paragraphs.size(); ++i) {
        const RDParagraph& paragraph = *m_paragraphs[i];
        const std::int32_t count = paragraph.getCharCount();
        const bool isLast = i + 1 == m_paragraphs.size();
        // An offset on the border belongs to the start of the next paragraph, except in the last
        // one. With paragraphs of 3 and 5 characters, offset 3 is offset 0 of the second. Empty
        // paragraphs before the last are passed over.
        if (offset >= count && !isLast) {
            offset -= count;
            continue;
        }
        auto [element, offsetInElement] = paragraph.getElementAtCharOffset(offset);
        if (element)
            return Place {i, paragraph.indexOfElement(*element), offsetInElement};
    }
    // Reached if the text has no paragraphs, or if no element was found for the offset.
    return KTRStoreError(codes::textRangeInvalid);
}

KTResult<std::pair<RDTextContent::Place, RDTextContent::Place>> RDTextContent::findRange(
    std::int32_t from, std::int32_t to) const
{
    // The ends are put in order and negative ones raised to 0, so a call with 5 and -2 searches
    // for 0 and 5.
    const Place first = TRY(findPlace(std::max(std::min(from, to), 0)));
    const Place last = TRY(findPlace(std::max({from, to, 0})));
    return std::pair(first, last);
}

RDParagraphElement& RDTextContent::getElement(const Place& place) const
{
    // The indices aren't checked, so a place must be used before paragraphs or elements are added
    // or removed.
    return *m_paragraphs[place.paragraph]->getElements()[place.element];
}

// --- Editing

void RDTextContent::insertFieldAtCharOffset(std::unique_ptr<RDFieldElement> field, std::int32_t offset)
{
    if (m_paragraphs.empty())
        insertParagraph(std::make_unique<RDParagraph>());
    for (const std::unique_ptr<RDParagraph>& paragraph : m_paragraphs) {
        const std::int32_t count = paragraph->getCharCount();
        // Unlike in findPlace(), an offset on the border stays in the earlier paragraph: with 3
        // and 5 characters, a field at offset 3 goes to the end of the first. The last paragraph
        // takes whatever offset is left, so the field always finds a place.
        if (offset <= count || paragraph == m_paragraphs.back()) {
            paragraph->insertFieldAtCharOffset(std::move(field), offset);
            return;
        }
        offset -= count;
    }
}

bool RDTextContent::removeElement(const RDParagraphElement& element)
{
    for (const std::unique_ptr<RDParagraph>& paragraph : m_paragraphs) {
        // An index that isn't below the number of elements means that the element isn't in this
        // paragraph.
        if (paragraph->indexOfElement(element) < paragraph->getElements().size()) {
            paragraph->removeElement(element);
            return true;
        }
    }
    return false;
}
