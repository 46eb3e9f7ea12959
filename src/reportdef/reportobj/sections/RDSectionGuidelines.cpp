/*
 * Creates, spreads and removes the guidelines of a section, and fits the section's height to its
 * content. The ruler that owns the lines is made on demand: code that adds lines goes through
 * getOrCreateRuler, while readers take a null ruler for an empty list. autoCreateGuidelines starts
 * from nothing, groups objects by baseline and then fills the space around the groups. The host
 * hears of changes through sendLayoutChange or setHeight; the filling helpers and removeGuidelines
 * don't notify it themselves.
 */
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"
#include "reportdef/reportobj/sections/RDSection.h"

// Baselines that are at most this far apart share a guideline, and no guideline is added for less space.
static constexpr std::int64_t tolerance = 80;
// A section of a damaged file may be kilometres high.
static constexpr std::size_t maxFilledGuidelines = 1000;

RDVerticalRulerDefinition& RDSection::getOrCreateRuler()
{
    if (!m_ruler)
        m_ruler = std::make_unique<RDVerticalRulerDefinition>(*this);
    return *m_ruler;
}

std::span<const std::unique_ptr<RDGuideline>> RDSection::getGuidelines() const
{
    return m_ruler ? m_ruler->getGuidelines() : std::span<const std::unique_ptr<RDGuideline>>();
}

RDGuideline* RDSection::getGuidelineWithMostObjects() const
{
    auto guidelines = getGuidelines();
    // Of several lines with equally many objects, the first one wins.
    auto best =
        std::ranges::max_element(guidelines, {}, [](const auto& line) { return line->getConnections().size(); });
    return best == guidelines.end() || (*best)->getConnections().empty() ? nullptr : best->get();
}

void RDSection::sendLayoutChange()
{
    getReport()->sendChangeHint(RDChange::layout);
    getReport()->setModified();
}

RDGuideline& RDSection::addGuideline(std::size_t index)
{
    RDGuideline& guideline = getOrCreateRuler().insertGuidelineAt(index);
    sendLayoutChange();
    return guideline;
}

void RDSection::removeGuidelines() { m_ruler.reset(); }

// Adds empty lines of the default font after `start`, while there is space before `end`. None lies beyond `end`.
void RDSection::fillWithGuidelines(Twips start, Twips end)
{
    RDVerticalRulerDefinition& ruler = getOrCreateRuler();
    // With an end of 400 and a distance of 230, lines come at 230 and at 400 (460 is cut to the
    // end), then 400 + 80 stops the loop. The limit counts all lines of the ruler, not just the
    // new ones.
    while (start + tolerance < end && ruler.getGuidelines().size() < maxFilledGuidelines) {
        // The line needs a provisional place, since its own minimum distance decides where it
        // goes. At least 1 is added, so that the loop advances even for a distance of 0.
        RDGuideline& guideline = ruler.newGuideline(start + 1);
        start =
            toTwips(std::min<std::int64_t>(end, std::int64_t {start} + std::max(guideline.getMinimumDistance(), 1)));
        guideline.position = start;
    }
}

void RDSection::addGuidelinesBelow(Twips start) { fillWithGuidelines(start, getHeight()); }

static std::int64_t getBaselinePosition(const RDReportObject& object)
{
    return std::int64_t {object.getPosition().y} + object.getBaselineOrHeight();
}

// Adds as many empty lines between two guidelines as fit above the objects of the lower one.
static void fillGap(RDVerticalRulerDefinition& ruler, const RDGuideline& upper, const RDGuideline& lower)
{
    const std::int64_t spacing = std::max(upper.getMinimumDistance(), 1);
    // With the upper line at 200, a spacing of 230, the lower line at 1000 and spaces of 170 and
    // 60, `last` is 770. Lines come at 430 and 660; 890 would be too low.
    const std::int64_t last = std::int64_t {lower.position} - lower.getSpaceAbove() - upper.getDefaultSpaceBelow();
    for (std::int64_t position = upper.position + spacing;
         position <= last && ruler.getGuidelines().size() < maxFilledGuidelines; position += spacing)
        ruler.newGuideline(toTwips(position));
}

void RDSection::autoCreateGuidelines(FillGaps fill)
{
    removeGuidelines();
    RDVerticalRulerDefinition& ruler = getOrCreateRuler();
    std::vector<RDReportObject*> waiting;
    Twips top = INT32_MAX;
    for (const auto& object : m_objects) {
        if ((isA<RDFieldObject>(*object) || isA<RDTextObject>(*object)) && object->isFreelyPlaced()) {
            waiting.push_back(object.get());
            top = std::min(top, object->getPosition().y);
        }
    }
    std::ranges::stable_sort(waiting, {},
        [](const RDReportObject* object) { return std::int64_t {object->getPosition().y} + object->getHeight() / 2; });

    RDGuideline* previous = nullptr;
    while (!waiting.empty()) {
        std::int64_t position = getBaselinePosition(*waiting.front());
        RDGuideline& guideline = ruler.getOrAddGuidelineAt(toTwips(position));
        // Baselines of 300, 370 and 390 give two lines: the first takes what lies at 380 or above,
        // and 390 starts the next. The front object meets its own limit, so each round shortens
        // the list and the loop ends.
        std::erase_if(waiting, [&](RDReportObject* object) {
            if (getBaselinePosition(*object) > position + tolerance)
                return false;
            guideline.attachObject(*object, false);
            return true;
        });
        if (fill == FillGaps::yes && previous)
            fillGap(ruler, *previous, guideline);
        previous = &guideline;
    }

    if (fill == FillGaps::yes) {
        // Without any object `top` is still INT32_MAX and must not be used; the call below then
        // fills the whole section from 0.
        if (previous)
            fillWithGuidelines(0, top);
        addGuidelinesBelow(previous ? previous->position : 0);
    }
    sendLayoutChange();
}

void RDSection::fitToObjects(KeepGuidelines keep)
{
    constexpr Twips leastHeight = 220;
    Twips lowest = 0;
    for (const auto& object : m_objects) {
        Twips bottom = object->getRectWithBorder().bottom;
        // A line or box may end in a lower section, so only its upper edge and line width count
        // here.
        if (const auto* drawing = castTo<RDDrawingObject>(object.get()))
            bottom = toTwips(std::int64_t {drawing->getPosition().y} + drawing->getLineWidth());
        lowest = std::max(lowest, bottom);
    }
    // Runs backwards and fetches the list anew each time, because removeGuideline shortens it.
    for (std::size_t i = getGuidelines().size(); i-- > 0;) {
        RDGuideline& guideline = *getGuidelines()[i];
        if (guideline.position > lowest && keep == KeepGuidelines::yes)
            lowest = guideline.position;
        else if (guideline.position > lowest)
            m_ruler->removeGuideline(guideline);
    }

    Twips height = std::max(lowest, leastHeight);
    // Objects on the last line need room below it: at 200 with a space of 60, the height becomes
    // at least 260.
    if (const RDGuideline* last = m_ruler ? m_ruler->getLastGuideline() : nullptr;
        last && !last->getConnections().empty())
        height = std::max(height, toTwips(std::int64_t {last->position} + last->getSpaceBelow()));
    // Guidelines may be gone even if the height stays, so the host is told in both cases;
    // setHeight does that itself.
    if (height == getHeight())
        sendLayoutChange();
    else
        setHeight(height);
}
