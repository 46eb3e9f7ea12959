#include "print/format/spans/PFSpanFormatter.h"

#include "ktlib/base/KTError.h"
#include "print/datasource/context/DSDataContext.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/reportobj/RDDrawingObject.h"

// --- Spans

bool PFFormattedDrawingSpan::isBox() const { return isA<RDBoxObject>(*drawing.object); }
bool PFFormattedDrawingSpan::isVisible() const { return drawing.format->visible; }
TwipRect PFFormattedDrawingSpan::getBorderRect() const { return drawing.adornment->getOuterBounds(rect); }

static bool closesEachPiece(const PFFormattedDrawingSpan& span)
{
    return !span.isBox() || static_cast<const RDBoxObject*>(span.drawing.object)->closesAtPageBreak;
}
bool PFFormattedDrawingSpan::drawsTop() const { return hasTop || closesEachPiece(*this); }
bool PFFormattedDrawingSpan::drawsBottom() const { return !isBottomOpen && (hasBottom || closesEachPiece(*this)); }

void PFFormattedDrawingSpan::draw(KTPort& port, TwipPoint offset, bool isFilled) const
{
    if (!isVisible())
        return;
    RDAdornmentTypeInstance border = *drawing.adornment;
    if (!drawsTop())
        border.topLineStyle = vxLSNoLine;
    if (!drawsBottom())
        border.bottomLineStyle = vxLSNoLine;
    if (!isFilled) {
        border.backgroundColour = RDAdornmentTypeInstance::noColour;
        border.hasDropShadow = false;
    }
    RDAdornmentType::draw(border, rect.offsetBy(offset.x, offset.y), port);
}

Twips computeGroupIndent(
    const DSReportDefinitionInterface& definition, const DSRecordPosition& position, std::size_t level)
{
    const std::vector<std::int32_t>& depths = position.current.hierarchyPositions;
    std::int64_t indent = 0;
    for (std::size_t i = 1; i <= level && i < depths.size(); ++i) {
        if (const RDGroupAreaPair* group = definition.getGroupAreaPair(i - 1); group && depths[i] > 0)
            indent += std::int64_t {group->groupIndent} * depths[i];
    }
    constexpr Twips largest = 1000 * 1440;
    return static_cast<Twips>(std::min<std::int64_t>(indent, largest));
}

// --- Lines and boxes

PFSpanningObject::End::End(const RDSection& definition, TwipPoint at)
    : section(&definition)
    , point(at)
    , order(getPrintOrder(definition))
    , level(definition.getGroupLevel())
    , kind(definition.getKind())
    , isHeader(definition.isHeader())
{
}

PFSpanningObject::PFSpanningObject(RDDrawingObject& object, std::size_t index, std::size_t drawingIndex)
    : drawing(object)
    , start(*object.getSection(), object.getPosition())
    , end(object.getEndSection() ? *object.getEndSection() : *object.getSection(), object.endPoint)
    , indexInSection(index)
    , indexAmongDrawings(drawingIndex)
    , isBox(isA<RDBoxObject>(object))
    , isHorizontal(!isBox && static_cast<const RDLineObject&>(object).isHorizontal())
    , extendsToBottom(object.extendsToBottomOfSection)
{
    // Groups that were exchanged since the design may have brought the lower section above the upper one.
    if (end.order < start.order) {
        std::swap(start, end);
        std::swap(start.point.x, end.point.x);
    }
    // If the lower section was deleted, both ends lie in the upper one.
    if (end.section == start.section && end.point.y < start.point.y)
        std::swap(start.point.y, end.point.y);
}

bool PFSpanningObject::startsIn(const PFFormattedSection& section) const
{
    if (start.section != &section.getDefinition())
        return false;
    const Twips partTop = section.heightPrintedBefore;
    if (isHorizontal && extendsToBottom)
        return !section.continuesOnNextPage;
    if (section.continuesOnNextPage && start.point.y >= partTop + section.height)
        return false;
    if (isHorizontal)
        return start.point.y >= partTop;
    return end.section != start.section || extendsToBottom || end.point.y > partTop || start.point.y >= partTop;
}

bool PFSpanningObject::endsIn(const PFFormattedSection& section) const
{
    if (end.section != &section.getDefinition())
        return false;
    if (extendsToBottom)
        return !section.continuesOnNextPage;
    const Twips y = end.point.y - section.heightPrintedBefore;
    return y >= 0 && (y <= section.height || !section.continuesOnNextPage);
}

Twips PFSpanningObject::getBottomIn(const PFFormattedSection& section) const
{
    return section.y
        + (extendsToBottom ? section.height : std::min(end.point.y - section.heightPrintedBefore, section.height));
}

// Formulas or a format event may have changed the look for this instance of the section.
static void takeLook(PFFormattedDrawingSpan& span, const PFFormattedSection& section, std::size_t likelyIndex)
{
    for (const auto* drawings : {&section.drawings, &section.getInfo().drawings}) {
        auto own = drawings->begin() + static_cast<std::ptrdiff_t>(std::min(likelyIndex, drawings->size()));
        if (own == drawings->end() || own->object != span.drawing.object)
            own = std::ranges::find(*drawings, span.drawing.object, &PFSectionInfo::Drawing::object);
        if (own != drawings->end()) {
            span.drawing = *own;
            return;
        }
    }
    if (!span.drawing.hasConditionFormulas())
        return;
    // The section in which the object begins is hidden, or lies below. Errors were reported there.
    KTResult<KTRef<DSDataContext>> context = section.getDataContext();
    if (context.failed() || span.drawing.evaluateFormats(**context).failed())
        KTRIgnoreError();
}

PFFormattedDrawingSpan PFSpanningObject::makeSpanThrough(const PFFormattedSection& section, Twips xOffset) const
{
    const Twips left = xOffset + start.point.x;
    PFFormattedDrawingSpan span {
        .drawing = drawing, .rect = {left, section.y, left + getWidth(), section.y}, .hasTop = false};
    takeLook(span, section, indexAmongDrawings);
    return span;
}

PFFormattedDrawingSpan PFSpanningObject::makeSpanAtStart(const PFFormattedSection& section, Twips xOffset) const
{
    const Twips left = xOffset + start.point.x;
    PFFormattedDrawingSpan span {.drawing = drawing, .rect = {left, section.y, left + getWidth(), section.y}};
    const Twips y = start.point.y - section.heightPrintedBefore;
    span.rect.top += isHorizontal && extendsToBottom ? section.height : std::max(y, 0);
    span.hasTop = y >= 0 || !section.isContinued();
    takeLook(span, section, indexAmongDrawings);
    return span;
}

static bool canHaveSpans(const PFSpanningObject& object)
{
    const PFSpanningObject::End& start = object.start;
    const PFSpanningObject::End& end = object.end;
    if (start.point.y > start.section->getHeight())
        return false;
    if (start.section == end.section)
        return start.point.y <= end.point.y && start.point.x <= end.point.x;
    return start.order < end.order && !object.isHorizontal;
}

// --- The formatters' base

PFSpanFormatter::PFSpanFormatter(const PFFormattedPage& page, const DSReportDefinitionInterface& definition)
    : m_page(page)
    , m_definition(definition)
{
    for (const RDSection* section : definition.getSections()) {
        std::size_t drawingCount = 0;
        for (std::size_t i = 0; i < section->getObjects().size(); ++i) {
            auto* drawing = castTo<RDDrawingObject>(section->getObjects()[i].get());
            if (drawing && !canHaveSpans(m_objects.emplace_back(*drawing, i, drawingCount++)))
                m_objects.pop_back();
        }
    }
    for (const auto& section : page.getSections()) {
        if (!m_objects.empty() && !section->isEmptyMarker())
            m_sections.push_back(section.get());
    }
}

void PFSpanFormatter::finishSpan(Span open, Twips bottom)
{
    open.span.rect.bottom = bottom;
    m_finished.push_back(std::move(open));
}

bool PFSpanFormatter::leavesBottomOpen(const PFSpanningObject& box, std::size_t sectionIndex) const
{
    const RDDrawingObject& object = *box.drawing.object;
    const TwipSize corner = box.drawing.adornment->cornerSize;
    if (!box.isBox || sectionIndex + 1 == m_sections.size() || object.getLineStyle() == vxLSNoLine || corner.width > 0
        || corner.height > 0)
        return false;
    const PFFormattedSection& section = *m_sections[sectionIndex];
    const PFFormattedSection& next = *m_sections[sectionIndex + 1];
    if (box.getBottomIn(section) != next.y || next.columnNumber != section.columnNumber)
        return false;
    return std::ranges::any_of(m_objects, [&](const PFSpanningObject& below) {
        return below.start.section == &next.getDefinition() && below.start.point.y == 0
            && below.start.point.x <= box.start.point.x && below.end.point.x >= box.end.point.x
            && below.drawing.object->getLineWidth() >= object.getLineWidth();
    });
}

std::vector<PFFormattedDrawingSpan> PFSpanFormatter::takeSpans()
{
    std::vector<PFFormattedDrawingSpan> spans;
    spans.reserve(m_finished.size());
    for (Span& finished : m_finished)
        spans.push_back(std::move(finished.span));
    return spans;
}
