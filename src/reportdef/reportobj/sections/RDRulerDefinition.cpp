/*
 * Keeps the guidelines of a ruler in the order they were made, while lookups go by position and
 * scan the whole list, so a line can be moved without sorting anything. Lines and objects are
 * shifted separately: two free functions move what lies below a line, and both let the section
 * grow but do not shrink it. When loading, the count must be read before the guidelines, because
 * it tells how many follow.
 */
#include "reportdef/reportobj/sections/RDRulerDefinition.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"

#include "ktlib/archive/RecordType.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/sections/RDSection.h"

// --- Guidelines

RDGuideline& RDRulerDefinition::newGuideline(Twips position, std::size_t index)
{
    std::unique_ptr<RDGuideline> guideline = makeGuideline();
    guideline->position = position;
    auto place = m_guidelines.begin() + static_cast<std::ptrdiff_t>(std::min(index, m_guidelines.size()));
    return **m_guidelines.insert(place, std::move(guideline));
}

RDGuideline& RDRulerDefinition::getOrAddGuidelineAt(Twips position)
{
    auto found = std::ranges::find(m_guidelines, position, [](const auto& guideline) { return guideline->position; });
    return found == m_guidelines.end() ? newGuideline(position) : **found;
}

void RDRulerDefinition::removeGuideline(RDGuideline& guideline)
{
    std::erase_if(m_guidelines, [&](const auto& candidate) { return candidate.get() == &guideline; });
}

// Returns the best of the eligible lines; the first one wins a tie.
template <typename Counts, typename Order>
static RDGuideline* findBest(std::span<const std::unique_ptr<RDGuideline>> guidelines, Counts counts, Order isBetter)
{
    RDGuideline* best = nullptr;
    for (const std::unique_ptr<RDGuideline>& guideline : guidelines) {
        if (counts(guideline->position) && (!best || isBetter(guideline->position, best->position)))
            best = guideline.get();
    }
    return best;
}

RDGuideline* RDRulerDefinition::getFirstGuideline() const
{
    return findBest(
        m_guidelines, [](Twips) { return true; }, std::less());
}

// Null does not mean an empty ruler: a ruler with a single line at 0 has a first guideline but no
// last one.
RDGuideline* RDRulerDefinition::getLastGuideline() const
{
    return findBest(
        m_guidelines, [](Twips candidate) { return candidate > 0; }, std::greater());
}

RDGuideline* RDRulerDefinition::getGuidelineBefore(Twips position) const
{
    return findBest(
        m_guidelines, [=](Twips candidate) { return candidate >= 0 && candidate < position; }, std::greater());
}

RDGuideline* RDRulerDefinition::getGuidelineAfter(Twips position) const
{
    return findBest(
        m_guidelines, [=](Twips candidate) { return candidate > position; }, std::less());
}

// Counts by position, not by place in the list. Index 0 is handled apart because the walk back
// from the last line passes over negative positions, which getFirstGuideline accepts.
RDGuideline* RDRulerDefinition::getNthGuideline(std::size_t index) const
{
    if (index == 0)
        return getFirstGuideline();
    if (index >= m_guidelines.size())
        return nullptr;
    // With lines at 300, 100 and 200, index 1 gives 3 - 1 - 1 = 1 step, from 300 back to 200.
    // Lines that share a position are passed in one step, so the walk can run out early and return
    // null.
    RDGuideline* guideline = getLastGuideline();
    for (std::size_t steps = m_guidelines.size() - index - 1; steps > 0 && guideline; --steps)
        guideline = getGuidelineBefore(guideline->position);
    return guideline;
}

RDReportDefinition* RDVerticalRulerDefinition::getReport() const { return m_section.getReport(); }

RDGuideline& RDVerticalRulerDefinition::insertGuidelineAt(std::size_t index)
{
    RDGuideline* neighbour = nullptr;
    // An index past the size would get null from getNthGuideline, and the new line would then be
    // spaced as if it were the first.
    if (index > 0)
        neighbour = index > getGuidelines().size() ? getLastGuideline() : getNthGuideline(index - 1);
    // The line starts one position below its neighbour, at 201 after a line at 200, so that the
    // neighbour is the next line above it when setDistanceFromPrevious sets the distance. Without
    // a neighbour it starts at 1.
    RDGuideline& guideline = newGuideline(toTwips(neighbour ? std::int64_t {neighbour->position} + 1 : 1), index);
    guideline.setDistanceFromPrevious(neighbour ? guideline.getMinimumDistance() : guideline.getDefaultSpaceAbove());
    return guideline;
}

RDGuideline& RDVerticalRulerDefinition::addGuidelineAt(Twips position, bool adjustsSpacing)
{
    RDGuideline& guideline = newGuideline(position);
    if (adjustsSpacing)
        guideline.adjustSpacing({}, {});
    return guideline;
}

// --- Moving what lies below a line

static bool movesWithLine(const RDReportObject& object, Twips line, RDMoving moving, const RDNewBaseline& newBaseline)
{
    const bool hasBaseline = isA<RDFieldObject>(object) || isA<RDTextObject>(object);
    const std::int64_t top = object.getPosition().y;
    if (moving == RDMoving::everything)
        return top > line;
    if (!hasBaseline || !object.getBaselineGuideline())
        return false;
    // The baseline decides here, not the top: an object with its top at 100 and a baseline of 180
    // moves for a line at 250, since 280 is greater. For the object named in newBaseline, the
    // baseline given there replaces its own.
    return top + (&object == newBaseline.object ? newBaseline.baseline : object.getBaselineOrHeight()) > line;
}

// The bottom of each object counts, moved or not, and the current height is the lower limit, so a
// negative distance does not shrink the section.
void shiftObjectsBelow(
    RDSection& section, Twips line, Twips distance, RDMoving moving, const RDNewBaseline& newBaseline)
{
    Twips height = section.getHeight();
    for (const std::unique_ptr<RDReportObject>& object : section.getObjects()) {
        auto* drawing = castTo<RDDrawingObject>(object.get());
        if (movesWithLine(*object, line, moving, newBaseline)) {
            object->setTop(toTwips(std::int64_t {object->getPosition().y} + distance));
            // An end point in another section is measured in that section and must not move along.
            if (drawing && drawing->getEndSection() == &section)
                drawing->endPoint.y = toTwips(std::int64_t {drawing->endPoint.y} + distance);
        }
        Twips bottom = object->getRectWithBorder().bottom;
        if (drawing)
            bottom = toTwips(std::int64_t {object->getPosition().y} + drawing->getLineWidth());
        height = std::max(height, bottom);
    }
    section.setHeight(height);
}

void shiftGuidelinesBelow(RDSection& section, Twips line, Twips distance)
{
    RDVerticalRulerDefinition* ruler = section.getRuler();
    if (!ruler)
        return;
    for (const std::unique_ptr<RDGuideline>& guideline : ruler->getGuidelines()) {
        if (guideline->position > line)
            guideline->position = toTwips(std::int64_t {guideline->position} + distance);
    }
    const RDGuideline* last = ruler->getLastGuideline();
    if (last)
        section.setHeight(std::max(section.getHeight(), last->position));
}

// --- Records

KTCode RDRulerDefinition::storeGuidelines(KTRecordArchive& archive) const
{
    for (const std::unique_ptr<RDGuideline>& guideline : m_guidelines)
        TRY(guideline->store(archive));
    return success;
}

KTCode RDRulerDefinition::loadGuidelines(KTRecordArchive& archive)
{
    m_guidelines.clear();
    // loadCount has set the counter, which is back at 0 after a full load. Position 0 only holds
    // until the line reads its own record.
    for (; m_guidelinesToLoad > 0; --m_guidelinesToLoad)
        TRY(newGuideline(0).load(archive));
    return success;
}

void RDRulerDefinition::dumpGuidelines(KTString& out) const { dumpValue(out, m_guidelines.size()); }

KTRecordLayout RDRulerDefinition::countLayout()
{
    static constexpr KTRecordField fields[] = {
        byHand<&RDRulerDefinition::storeCount, &RDRulerDefinition::loadCount>("count")};
    return {.type = RecordType::guidelineCount, .level = 1, .fields = fields};
}

KTRecordLayout RDRulerDefinition::getLayout() const
{
    using Ruler = RDRulerDefinition;
    // The count is a record of its own inside the ruler's record, and the guidelines follow as
    // parts in list order. Both kinds of ruler share this layout and differ in their record types.
    static constexpr KTRecordField fields[] = {innerRecord<&Ruler::countLayout>("guidelines")};
    static constexpr KTRecordField parts[] = {
        byHand<&Ruler::storeGuidelines, &Ruler::loadGuidelines, &Ruler::dumpGuidelines>("guidelines")};
    return {.type = getRecordType(), .level = 1, .fields = fields, .parts = parts, .end = getEndRecordType()};
}

KTRecordType RDHorizontalRulerDefinition::getRecordType() const { return RecordType::horizontalRuler; }

KTRecordType RDHorizontalRulerDefinition::getEndRecordType() const { return RecordType::endOfHorizontalRuler; }

KTRecordType RDVerticalRulerDefinition::getRecordType() const { return RecordType::verticalRuler; }

KTRecordType RDVerticalRulerDefinition::getEndRecordType() const { return RecordType::endOfVerticalRuler; }
