/*
 * Keeps the elements of a paragraph in order and passes their changes on to the paragraph's
 * dependents. Elements are added through insertElementAt and taken out through detachElement,
 * which also register and unregister the paragraph as their dependent; a change then arrives in
 * dependeeChanged and goes out as ElementChanged. The editing functions turn an offset in the
 * whole paragraph into an element and an offset within it. The format functions find tab stops and
 * apply a subset of properties.
 */
#include "reportdef/paragraphs/RDParagraph.h"

// --- Format

std::size_t RDParagraphFormat::addTabStop(RDTabStop stop)
{
    // Inserting at this place keeps the stops sorted, which the binary search in getNextTabStop
    // relies on.
    auto place = std::ranges::lower_bound(tabStops, stop.position, {}, &RDTabStop::position);
    // The index is taken before the insertion, which may invalidate the iterator.
    auto index = static_cast<std::size_t>(place - tabStops.begin());
    tabStops.insert(place, stop);
    return index;
}

std::optional<RDTabStop> RDParagraphFormat::getNextTabStop(Twips x, Twips limit) const
{
    // A stop exactly at x doesn't count, or a tab that starts there would not advance.
    auto found = std::ranges::upper_bound(tabStops, x, {}, &RDTabStop::position);
    // A set stop beyond the limit doesn't end the search. With x at 100, a limit of 500 and a stop
    // at 1000, the default stop at 360 is returned.
    if (found != tabStops.end() && found->position <= limit)
        return *found;
    // The next multiple of the default width behind x: both 360 and 400 give 720. The 64 bits keep
    // the sum from overflowing for a large x.
    const std::int64_t position = (std::int64_t {x} / defaultTabWidth + 1) * defaultTabWidth;
    return position <= limit ? std::optional(RDTabStop {static_cast<Twips>(position)}) : std::nullopt;
}

bool RDParagraphProperties::applyTo(RDParagraphFormat& format) const
{
    bool hasChanged = false;
    auto apply = [&](const auto& property, auto& target) {
        // An empty property leaves the target alone, and an equal one doesn't count as a change.
        if (!property || *property == target)
            return;
        target = *property;
        hasChanged = true;
    };
    apply(alignment, format.alignment);
    apply(indents, format.indents);
    apply(readingOrder, format.readingOrder);
    apply(lineSpacing, format.lineSpacing);
    return hasChanged;
}

// --- Elements

// Otherwise the elements would announce their own destruction, which would be mistaken for that of their fields.
RDParagraph::~RDParagraph()
{
    for (const std::unique_ptr<RDParagraphElement>& element : m_elements)
        element->removeDependent(*this);
}

void RDParagraph::addElement(std::unique_ptr<RDParagraphElement> element)
{
    // If the last element absorbs the new one, the new one never enters the list and is destroyed
    // on return.
    if (m_elements.empty() || !m_elements.back()->absorbs(*element))
        appendElement(std::move(element));
}

void RDParagraph::appendElement(std::unique_ptr<RDParagraphElement> element)
{
    insertElementAt(std::move(element), m_elements.size());
}

void RDParagraph::insertElementAt(std::unique_ptr<RDParagraphElement> element, std::size_t index)
{
    element->addDependent(*this);
    m_elements.insert(m_elements.begin() + static_cast<std::ptrdiff_t>(index), std::move(element));
}

std::size_t RDParagraph::indexOfElement(const RDParagraphElement& element) const
{
    auto found = std::ranges::find(m_elements, &element, [](const auto& candidate) { return candidate.get(); });
    return static_cast<std::size_t>(found - m_elements.begin());
}

std::unique_ptr<RDParagraphElement> RDParagraph::detachElement(const RDParagraphElement& element)
{
    auto place = m_elements.begin() + static_cast<std::ptrdiff_t>(indexOfElement(element));
    if (place == m_elements.end())
        return nullptr;
    // The element is moved out first, as erasing its place would otherwise destroy it.
    std::unique_ptr<RDParagraphElement> detached = std::move(*place);
    m_elements.erase(place);
    detached->removeDependent(*this);
    return detached;
}

void RDParagraph::removeElement(const RDParagraphElement& element)
{
    auto* only = m_elements.size() == 1 ? castTo<RDTextElement>(m_elements.front().get()) : nullptr;
    // A lone text is emptied in place, so references to it stay valid and its font and spacing
    // remain.
    if (only && only == &element) {
        only->text = {};
        return;
    }
    // The removed element is held until the end because its font is needed for the empty text that
    // takes its place, for example when the only element was a field.
    std::unique_ptr<RDParagraphElement> removed = detachElement(element);
    if (removed && m_elements.empty())
        appendElement(std::make_unique<RDTextElement>(KTString(), removed->fontColour));
}

bool RDParagraph::hasFieldElement() const
{
    return std::ranges::any_of(m_elements, [](const auto& element) { return isA<RDFieldElement>(*element); });
}

std::int32_t RDParagraph::getCharCount() const
{
    std::int32_t count = 0;
    for (const std::unique_ptr<RDParagraphElement>& element : m_elements)
        count += element->getCharCount();
    return count;
}

KTString RDParagraph::getText() const
{
    KTString text;
    for (const std::unique_ptr<RDParagraphElement>& element : m_elements)
        text += element->getText();
    return text;
}

void RDParagraph::visitFields(RDFieldVisit& visit) const
{
    for (const std::unique_ptr<RDParagraphElement>& element : m_elements)
        element->visitFields(visit);
}

KTCode RDParagraph::moveToAreaPair(RDAreaPair& pair)
{
    for (const std::unique_ptr<RDParagraphElement>& element : m_elements)
        TRY(element->moveToAreaPair(pair));
    return success;
}

void RDParagraph::dependeeChanged(KTObject& sender, const KTChange& change)
{
    // The cast relies on the paragraph being a dependent of its elements and of no other object.
    changed(ElementChanged {static_cast<RDParagraphElement&>(sender), change});
}

// --- Editing

RDParagraph::Place RDParagraph::getElementAtCharOffset(std::int32_t offset) const
{
    for (const std::unique_ptr<RDParagraphElement>& element : m_elements) {
        const std::int32_t count = element->getCharCount();
        // An offset between two elements belongs to the start of the second. With "abc" and "de",
        // 3 gives the second element at 0, and 5 gives its end at 2. Elements that count as 0 are
        // passed over.
        if (offset < count)
            return {element.get(), offset};
        offset -= count;
    }
    RDParagraphElement* last = m_elements.empty() ? nullptr : m_elements.back().get();
    return {last, last ? last->getCharCount() : 0};
}

void RDParagraph::insertFieldAtCharOffset(std::unique_ptr<RDFieldElement> field, std::int32_t offset)
{
    std::size_t index = 0;
    for (; index < m_elements.size(); ++index) {
        const std::int32_t count = m_elements[index]->getCharCount();
        // Here an offset between two elements stays with the first, so no text needs to be split.
        // With "abc" and "de", 3 puts the field between them, while 4 splits the second into "d"
        // and "e". The last element takes any offset that goes beyond the text.
        if (offset <= count || index + 1 == m_elements.size())
            break;
        offset -= count;
    }
    if (offset > 0 && index < m_elements.size()) {
        // From here the index points behind the element. One that isn't a text can't be split, so
        // the field goes behind it.
        auto* head = castTo<RDTextElement>(m_elements[index++].get());
        if (head && offset < head->getCharCount()) {
            // Cloning gives the second half the same font and spacing. Its text must be taken
            // before the head is cut.
            std::unique_ptr<RDParagraphElement> tail = head->clone();
            static_cast<RDTextElement&>(*tail).text = head->text.mid(offset);
            head->text = head->text.left(offset);
            insertElementAt(std::move(tail), index);
        }
    }
    // After a split the tail is at this index, and the field pushes it back to stand between the
    // halves. In an empty paragraph the index is 0.
    insertElementAt(std::move(field), index);
}
