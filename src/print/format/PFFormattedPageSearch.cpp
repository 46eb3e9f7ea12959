// Hit tests and searches on a formatted page.
#include "print/format/PFFormattedPage.h"
#include "reportdef/reportobj/RDTextObject.h"

#include <numeric>
#include <ranges>

using Direction = PFFormattedPage::Direction;

// --- Points

PFFormattedPage::Hit PFFormattedPage::findObjectAt(TwipPoint point) const
{
    // A section that contains the point but has no object there doesn't end the search, because a
    // section beneath it may still supply one. Both pointers of the result are therefore set
    // together or null together.
    for (const auto& section : std::views::reverse(m_sections)) {
        if (!section->getRect().contains(point))
            continue;
        if (const auto* object = section->findObjectInSection({point.x - section->x, point.y - section->y}))
            return {section.get(), object};
    }
    return {};
}

std::optional<std::size_t> PFFormattedPage::getSectionAt(TwipPoint point) const
{
    // The test comes before the decrement, so the unsigned index can't wrap and a page without
    // sections gives nullopt.
    for (std::size_t i = m_sections.size(); i-- > 0;) {
        if (m_sections[i]->getRect().contains(point))
            return i;
    }
    return std::nullopt;
}

// --- Texts

namespace {

struct TextSearch {
    std::u16string_view text;
    Direction direction;
    KTCase letterCase;
    bool wholeWord;

    // Where the search enters an object other than the one it started in. Going backward,
    // endOfText lies behind every match, so none is excluded.
    std::int32_t getFirstCharacter() const { return direction == Direction::forward ? 0 : PFTextPosition::endOfText; }

    // Searching backward returns the last match that begins before `start`.
    std::int32_t findInObject(const PFFormattedReportObject& object, std::int32_t start) const
    {
        if (direction == Direction::forward)
            return object.findText(text, start, letterCase, wholeWord);
        // Searches forward again and again and keeps the last match before `start`. With matches
        // at 2, 7 and 12 and `start` 12 it returns 7. Each round begins one character after the
        // previous match, so overlapping matches count too. Forward, a match at `start` itself is
        // accepted, so to go on after a match the caller must first move the character on.
        std::int32_t last = KTString::notFound;
        for (;;) {
            const std::int32_t found = object.findText(text, last + 1, letterCase, wholeWord);
            if (found == KTString::notFound || found >= start)
                return last;
            last = found;
        }
    }

    bool findInSection(const PFFormattedSection& section, PFTextPosition& position) const
    {
        const PFFormattedSection::Objects& objects = section.getObjects();
        // Sorts indexes instead of objects, as the objects must stay in drawing order.
        // PFTextPosition::object remains an index into getObjects(), not a rank in reading order.
        std::vector<std::int32_t> order(objects.size());
        std::iota(order.begin(), order.end(), 0);
        std::ranges::stable_sort(
            order, [&](std::int32_t a, std::int32_t b) { return objects[a]->isBefore(*objects[b]); });
        if (direction == Direction::backward)
            std::ranges::reverse(order);

        // An object index that this section doesn't have gives end(), so nothing is found here and
        // the caller goes on to the neighbouring section.
        auto next = position.object < 0 ? order.begin() : std::ranges::find(order, position.object);
        // The given character applies to the first object only; the objects after it are searched
        // in full.
        for (std::int32_t start = position.character; next != order.end(); ++next, start = getFirstCharacter()) {
            if (const std::int32_t found = findInObject(*objects[*next], start); found != KTString::notFound) {
                position.object = *next;
                position.character = found;
                return true;
            }
        }
        return false;
    }
};

} // namespace

bool PFFormattedPage::searchText(
    std::u16string_view text, PFTextPosition& position, Direction direction, KTCase letterCase, bool wholeWord) const
{
    const TextSearch search {text, direction, letterCase, wholeWord};
    const auto count = static_cast<std::int32_t>(m_sections.size());
    // Works on a copy, so that the caller's position is unchanged when nothing is found.
    PFTextPosition at = position;
    // On a page without sections this gives -1, and the loop doesn't run. A negative section isn't
    // replaced in a forward search, which then finds nothing.
    if (at.section < 0 && direction == Direction::backward)
        at.section = count - 1;
    if (at.object < 0)
        at.character = search.getFirstCharacter();
    while (at.section >= 0 && at.section < count) {
        if (search.findInSection(*m_sections[at.section], at)) {
            position = at;
            return true;
        }
        // Going backward from section 3 gives {2, -1, endOfText}: the last object in reading
        // order, from its end.
        at = {at.section + (direction == Direction::forward ? 1 : -1), -1, search.getFirstCharacter()};
    }
    return false;
}

// --- Records

static bool isGroupSectionFrom(const PFFormattedSection& section, std::uint16_t level)
{
    return section.isGroupSection() && section.getInfo().level >= level;
}

PFFormattedPage::RecordOnPage PFFormattedPage::checkRecordOnPage(
    std::uint32_t recordNumber, std::uint16_t level, Details details) const
{
    RecordOnPage result;
    // Sections of every kind, empty markers included, can reveal a later record. To be shown, the
    // record needs a section that has objects and is deep enough: for level 2, a group section of
    // level 1 doesn't count, but one of level 3 does.
    for (const auto& section : m_sections) {
        if (section->getRecordNumber() > recordNumber)
            result.hasLaterRecord = true;
        const bool counts =
            isGroupSectionFrom(*section, level) || (details == Details::count && section->isDetailSection());
        if (section->getRecordNumber() == recordNumber && counts && !section->getObjects().empty())
            result.isShown = true;
    }
    return result;
}

// A text object is judged by the fields embedded in its paragraphs, other objects by their own
// field, which may be null.
static bool showsSearchedField(const PFFormattedSection& section, std::span<RDFieldDefinition* const> fields)
{
    auto isSearched = [&](RDFieldDefinition* field) { return field && field->dependsOnAny(fields); };
    return std::ranges::any_of(section.getObjects(), [&](const PFObjectPtr& object) {
        const auto* text = castTo<RDTextObject>(&object->getReportObject());
        if (!text)
            return isSearched(object->getInfo().field.get());
        return std::ranges::any_of(text->getContent().getElements(), [&](const RDParagraphElement* element) {
            const auto* field = castTo<RDFieldElement>(element);
            return field && isSearched(field->getField());
        });
    });
}

std::optional<PFFormattedPage::RecordSection> PFFormattedPage::findRecordSection(const RecordSearch& search) const
{
    // The start, the end and the returned index all refer to this filtered list. With a section, a
    // marker and another section, the last one has index 1 instead of 2 when countsShownOnly is
    // set, so such an index doesn't fit getSections().
    std::vector<const PFFormattedSection*> sections;
    for (const auto& section : m_sections) {
        if (!search.countsShownOnly || !section->isEmptyMarker())
            sections.push_back(section.get());
    }
    if (sections.empty())
        return std::nullopt;

    const bool isForward = search.direction == Direction::forward;
    std::optional<RecordSection> nearest;
    std::int64_t lastPassed = -1;
    std::size_t i = isForward ? search.startIndex : std::min(search.startIndex, sections.size() - 1);
    // From 2 to 5 forward visits 2, 3, 4 and 5; from 5 to 2 backward visits 5, 4 and 3. A backward
    // search must set endIndex, because the default SIZE_MAX ends it at once.
    for (; i < sections.size() && (isForward ? i <= search.endIndex : i > search.endIndex); isForward ? ++i : --i) {
        const PFFormattedSection& section = *sections[i];
        const bool isExact = section.getRecordNumber() == search.recordNumber;
        // If record 5 has no section and a body section of record 3 is followed by one of record
        // 7, that of record 7 stands in for it. As lastPassed starts at -1, even record 0 can be
        // represented.
        const bool standsIn = isForward && !search.isStrict && !nearest && lastPassed < search.recordNumber
            && search.recordNumber < section.getRecordNumber();
        // This must follow the test above, which compares with the sections before this one. Page
        // sections don't count as passed.
        if (section.isBodySection())
            lastPassed = section.getRecordNumber();
        if (!isExact && !standsIn)
            continue;
        if (showsSearchedField(section, search.fields))
            return RecordSection {.index = i, .showsField = true, .isExact = isExact};
        // Only a fallback: the loop goes on, since a later section that shows a searched field
        // takes precedence.
        if (!nearest && section.isBodySection())
            nearest = RecordSection {.index = i, .isExact = isExact};
    }
    return nearest;
}
