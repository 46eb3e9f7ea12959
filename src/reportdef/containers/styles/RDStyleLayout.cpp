/*
 * Supplies the layout work behind the format styles: it decides which reports can be styled,
 * arranges them, finds and fills rows of objects, draws grids and boxes, and changes fonts. Rows
 * are horizontal guidelines, and objects belong to a row by being attached to it, so most
 * functions start from a section's guidelines and read the attached objects. resetLayout rebuilds
 * these rows and arrangeReport finally removes them. Whoever needs a row must therefore look it up
 * after the first and before the second.
 */
#include "reportdef/containers/styles/RDStyleLayout.h"

#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"
#include "reportdef/reportobj/sections/RDSection.h"

#include <ranges>

// --- The whole report

bool acceptsFormatStyle(const RDReportDefinition& definition)
{
    const RDCreationKind creation = definition.settings.creationKind;
    return definition.getReportKind() == RDReportKind::columnar && creation != RDCreationKind::unstyled
        && creation != RDCreationKind::secondUnstyled;
}

void removeStyleObjects(RDReportDefinition& definition)
{
    if (definition.isSubreport() || !acceptsFormatStyle(definition))
        return;
    // All lines and boxes go, including those that no style has drawn, as nothing here tells them
    // apart.
    for (RDDrawingObject* object : definition.getObjects<RDDrawingObject>() | std::views::reverse)
        definition.deleteObject(*object);
}

void resetLayout(RDReportDefinition& definition, const RDArrangementModes& modes)
{
    // The old rows are dropped first, so that the new ones are made from where the objects lie
    // now. Rows fetched before this call must be looked up again.
    definition.removeRuler();
    definition.sendChangeHint(RDChange::layout);
    for (RDSection* section : definition.getSections())
        section->autoCreateGuidelines();
    arrangeObjects(definition, modes.pageHeader, modes.pageFooter, modes.columns);
    for (RDSection* section : definition.getSections()) {
        // Page footers are left out and keep their height.
        if (section->getKind() != RDAreaPairKind::page || section->isHeader())
            section->fitToObjects(RDSection::KeepGuidelines::no);
    }
}

void arrangeReport(RDReportDefinition& definition, const RDArrangementModes& modes)
{
    if (definition.getReportKind() != RDReportKind::columnar)
        return;
    // Lays everything out once more, so that objects added since the last reset, such as lines,
    // are taken into account.
    resetLayout(definition, modes);
    for (RDSection* section : definition.getSections())
        section->removeGuidelines();
    definition.sendChangeHint(RDChange::sections);
    definition.setModified();
}

// --- Rows

void ensureGuidelines(RDSection& section, std::size_t count)
{
    // Automatic rows are tried first and empty ones are then added up to the count, so a count of
    // 0 only fills a section that has no rows.
    if (section.getGuidelines().empty())
        section.autoCreateGuidelines();
    while (section.getGuidelines().size() < count)
        section.addGuideline();
}

// Returns a list of its own, so callers may detach or move the objects while they loop over it.
std::vector<RDReportObject*> getAttachedObjects(const RDGuideline& guideline)
{
    std::vector<RDReportObject*> objects;
    for (const auto& connection : guideline.getConnections())
        objects.push_back(&connection->object);
    return objects;
}

void attachToGuideline(RDReportObject& object, RDGuideline& guideline)
{
    // An object that is already on this guideline is left as it is, which avoids a second
    // connection.
    if (std::ranges::count(getAttachedObjects(guideline), &object) > 0)
        return;
    // Passes the guideline's direction, so that attachments in the other direction can stay.
    object.detachFromGuidelines(guideline.isVertical());
    guideline.attachObject(object, false);
}

RDReportObject& placeOnGuideline(std::unique_ptr<RDReportObject> object, RDGuideline& guideline, Twips left)
{
    RDSection& section = *guideline.getSection();
    // The object's baseline is put on the guideline: with the row at 800 and a baseline 180 below
    // the object's top, the top is at 620.
    const TwipRect rect = TwipRect {0, 0, object->getWidth(), object->getHeight()}.offsetBy(
        left, guideline.position - object->getBaselineOrHeight());
    // The section is made high enough for the object and its border before the object goes in.
    if (const Twips bottom = object->getAdornment()->getOuterBounds(rect).bottom; bottom > section.getHeight())
        section.setHeight(bottom);
    RDReportObject& inserted = section.getReport()->insertObject(std::move(object), section, rect);
    guideline.attachObject(inserted, true);
    section.setHeight(section.getHeight()); // attaching may have moved the object down
    return inserted;
}

bool showsSummary(const RDReportObject& object)
{
    return isA<RDFieldObject>(object) && object.getFieldDefinition()
        && isA<RDSummaryFieldDefinition>(*object.getFieldDefinition());
}

RDGuideline* findBestFieldRow(const RDSection& section)
{
    RDGuideline* best = nullptr;
    std::ptrdiff_t bestCount = 0;
    for (const auto& row : section.getGuidelines()) {
        const std::ptrdiff_t count = std::ranges::count_if(
            getAttachedObjects(*row), [](const RDReportObject* object) { return isA<RDTextObject>(*object); });
        // The row with the most text objects wins, and the lower one if two are equal: with two
        // texts each at 300 and 700 it is the row at 700. Testing best keeps a row without texts
        // from being chosen by a tie at 0.
        if (count > bestCount || (best && count == bestCount && row->position > best->position)) {
            best = row.get();
            bestCount = count;
        }
    }
    return best;
}

RDGuideline* findSummaryRow(const RDSection& section)
{
    for (const auto& row : section.getGuidelines()) {
        if (std::ranges::any_of(
                getAttachedObjects(*row), [](const RDReportObject* object) { return showsSummary(*object); }))
            return row.get();
    }
    return nullptr;
}

// --- Lines and boxes

static constexpr Twips lineGap = 60; // between a column and the line to its left
// Keeps a box 120 twips, or 6 points, away from the objects inside it, on both sides of a grid but
// only on the right of a summary.
static constexpr Twips boxGap = 120;

static void insertDrawing(std::unique_ptr<RDDrawingObject> object, RDSection& section)
{
    // Read before the call, because the object is moved away in the same argument list.
    const TwipRect rect = object->getRect();
    section.getReport()->insertObject(std::move(object), section, rect);
}

void drawLine(RDSection& section, const RDDrawingObject::Shape& shape)
{
    insertDrawing(std::make_unique<RDLineObject>(section, shape), section);
}

static void drawBox(RDSection& section, const RDDrawingObject::Shape& shape)
{
    insertDrawing(std::make_unique<RDBoxObject>(section, shape, RDBoxObject::Style()), section);
}

// The span may begin in one section and end in another, so the end section is passed along with
// the bottom, which is measured in it.
static RDDrawingObject::Shape makeShape(const RDVerticalSpan& span, Twips left, Twips right, bool extendsToBottom)
{
    return {.start = {left, span.top},
        .endSection = &span.endSection,
        .end = {right, span.bottom},
        .extendsToBottomOfSection = extendsToBottom};
}

RDTableEdges drawTableGridForSection(const RDSection& rowSection, const RDVerticalSpan& span)
{
    // The row with the most objects stands for the table's columns. Without one nothing is drawn
    // and the edges keep their defaults.
    const RDGuideline* row = rowSection.getGuidelineWithMostObjects();
    if (!row)
        return {};
    std::vector<RDReportObject*> objects = getAttachedObjects(*row);
    auto getLeft = [](const RDReportObject* object) { return object->getPosition().x; };
    auto [leftmost, rightmost] = std::ranges::minmax(objects, {}, getLeft);
    const bool extends = rowSection.getReport()->settings.reportFormatStyle == vxRFDropTableStyle;

    for (const RDReportObject* object : objects) {
        if (const Twips x = std::max(getLeft(object) - lineGap, 0); object != leftmost)
            drawLine(span.section, makeShape(span, x, x, extends));
    }
    // The right edge comes from the column that begins furthest right. A left edge of 300 puts the
    // box at 180, one of 50 at 0, and a right edge of 5000 puts it at 5120.
    RDTableEdges edges {
        std::max(getLeft(leftmost) - boxGap, 0), toTwips(std::int64_t {rightmost->getRect().right} + boxGap)};
    drawBox(span.section, makeShape(span, edges.left, edges.right, extends));
    return edges;
}

void drawSummaryBoxesForSection(const RDSection& rowSection, const RDVerticalSpan& span)
{
    const RDGuideline* row = rowSection.getGuidelineWithMostObjects();
    if (!row)
        return;
    for (const RDReportObject* object : getAttachedObjects(*row)) {
        // Each summary gets its own box: one from 1000 to 2000 is boxed from 940 to 2120.
        if (const TwipRect rect = object->getRect(); showsSummary(*object))
            drawBox(span.section,
                makeShape(span, std::max(rect.left - lineGap, 0), toTwips(std::int64_t {rect.right} + boxGap), true));
    }
}

// --- Fonts

LogicalFont* getObjectFont(const RDReportObject& object)
{
    if (const auto* field = castTo<RDFieldObject>(&object))
        return field->getFont();
    const auto* text = castTo<RDTextObject>(&object);
    return text ? text->getFont() : nullptr;
}

// At least 1, because scaleToFont divides by it.
static Twips getLineHeight(const LogicalFont& font) { return std::max(font.getHeight() + font.getLineSpacing(), 1); }

// Returns nothing for an object that keeps its rectangle.
static std::optional<TwipSize> scaleToFont(const RDReportObject& object, const LogicalFont& from, const LogicalFont& to)
{
    auto scale = [&](Twips length) {
        // Lengths follow the ratio of average character widths: 1000 becomes 1200 when the average
        // goes from 100 to 120. The product is formed in 64 bits, and the divisor is at least 1.
        return toTwips(std::int64_t {length} * to.getAverageWidth() / std::max(from.getAverageWidth(), 1));
    };
    TwipSize size = object.getSize();
    const Twips lineHeight = getLineHeight(to);
    // In a cross-tab the width is kept, and the height changes only if a line of the new font
    // wouldn't fit.
    if (object.isInCrossTab())
        return size.height >= lineHeight ? std::nullopt : std::optional<TwipSize>({size.width, lineHeight});
    if (object.isGrowable() && isA<RDTextObject>(object))
        return size;
    if (object.isGrowable())
        return TwipSize {
            // Keeps the number of lines: a height of 500 holds two lines of 240, which need 600
            // when a line is 300 high.
            scale(size.width), toTwips(std::int64_t {std::max(size.height / getLineHeight(from), 1)} * lineHeight)};

    const RDFieldDefinition* field = object.getFieldDefinition();
    if (!field || field->getValueType() == RDValueType::string || field->getValueType() == RDValueType::persistentMemo)
        return {};
    // In rotated text the line height lies across the object, so width and height change roles.
    return object.getObjectFormat()->textRotation != 0 ? TwipSize {lineHeight, scale(size.height)}
                                                       : TwipSize {scale(size.width), lineHeight};
}

void setObjectFont(RDReportObject& object, LogicalFont& font)
{
    // Fetched before the change, since the old font's measures are needed for the new size and the
    // shift.
    const LogicalFont* old = getObjectFont(object);
    if (!old)
        return;
    if (auto* field = castTo<RDFieldObject>(&object)) {
        RDFontColour format = *field->getFontColour();
        format.setFont(&font);
        (void)field->setFontColour(format); // a formula that doesn't compile is kept
    } else {
        // The cast holds because getObjectFont returns a font only for fields and texts, and
        // fields were handled above.
        static_cast<RDTextObject&>(object).setFont(&font);
    }
    std::optional<TwipSize> size = scaleToFont(object, *old, font);
    if (!size)
        return;

    Twips shift = 0;
    if (RDGuideline* row = object.getBaselineGuideline()) {
        // Keeps the baseline on its row: if the ascent goes from 200 to 260, the object moves up
        // by 60.
        shift = old->getAscent() - font.getAscent();
        // If the object lies less than that below the section's top, it would leave the section.
        // It is taken off the row and keeps its top edge instead.
        if (object.getRectWithBorder().top < -shift) {
            object.detachFrom(*row);
            shift = 0;
        }
    }
    const TwipPoint position = object.getPosition();
    object.setRect(TwipRect {0, 0, size->width, size->height}.offsetBy(position.x, position.y).offsetBy(0, shift));
}
