// Lays out lines and boxes by following the instances of groups through the sections of a page.
#include "ktlib/base/KTError.h"
#include "print/datasource/DSDataSourceBase.h"
#include "print/format/spans/PFSpanFormatter.h"
#include "print/totaller/DSGroupNodeRef.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDAreaPairs.h"

namespace {

using End = PFSpanningObject::End;

// A key is a record's depth in a hierarchical group. It tells apart the spans of one object that nest in each other.
constexpr std::int32_t noKey = -1;

// A place in the printed report.
struct SpanPosition {
    std::int64_t record;
    bool isInBody;
    std::uint32_t order;
    std::int32_t key;
    std::int32_t innerKey;
    Twips y;
};

std::strong_ordering compareSpanPositions(const SpanPosition& a, const SpanPosition& b)
{
    if (a.isInBody && b.isInBody) {
        if (a.record != b.record)
            return a.record <=> b.record;
        // The footers of deeper hierarchy levels come first.
        if (a.key >= 0 && b.key >= 0 && a.key != b.key)
            return b.key <=> a.key;
        if (a.innerKey >= 0 && b.innerKey >= 0 && a.innerKey != b.innerKey)
            return b.innerKey <=> a.innerKey;
    }
    return std::tie(a.order, a.y) <=> std::tie(b.order, b.y);
}

std::uint16_t getSpanLevel(const PFSpanningObject& object) { return std::min(object.start.level, object.end.level); }
std::uint16_t getInnerLevel(const PFSpanningObject& object) { return std::max(object.start.level, object.end.level); }

bool joinsTwoGroups(const PFSpanningObject& object)
{
    return object.start.isGroup() && object.end.isGroup() && object.start.level != object.end.level;
}

std::int32_t getDepth(const PFFormattedSection& section, std::uint16_t level)
{
    const std::vector<std::int32_t>& depths = section.recordPosition.current.hierarchyPositions;
    return level < depths.size() ? depths[level] : noKey;
}

std::int32_t getGroupKey(const PFSpanningObject& object, const PFFormattedSection& section)
{
    return !section.isBodySection() || object.hasOuterEnd() ? noKey : getDepth(section, getSpanLevel(object));
}

std::int32_t getInnerGroupKey(const PFSpanningObject& object, const PFFormattedSection& section)
{
    return joinsTwoGroups(object) ? getDepth(section, getInnerLevel(object)) : noKey;
}

std::int32_t getHierarchyKey(const PFSpanningObject& object)
{
    const End& inner = object.start.level > object.end.level ? object.start : object.end;
    return joinsTwoGroups(object) && inner.section->getAreaPair().isHierarchical() ? 0 : noKey;
}

SpanPosition getPositionOf(const PFFormattedSection& section, const PFSpanningObject& object)
{
    return {section.getRecordNumber(), section.isBodySection(), section.getInfo().order, getGroupKey(object, section),
        getInnerGroupKey(object, section), section.heightPrintedBefore};
}

SpanPosition getStartPosition(const PFSpanningObject& object, std::int64_t record, std::int32_t key)
{
    return {record, !object.start.isOuter(), object.start.order, key, getHierarchyKey(object), object.start.point.y};
}

SpanPosition getEndPosition(const PFSpanningObject& object, std::int64_t record, std::int32_t key)
{
    const Twips y = object.extendsToBottom ? INT32_MAX : object.end.point.y;
    return {record, !object.end.isOuter(), object.end.order, key, getHierarchyKey(object), y};
}

bool skipsColumn(const PFSpanningObject& object, const PFFormattedSection& section)
{
    return section.columnNumber != 0 && section.isBodySection() && object.reachesAcrossColumns();
}

class PFDrawingSpanFormatter : PFSpanFormatter {
public:
    PFDrawingSpanFormatter(const PFFormattedPage& page, const DSReportDefinitionInterface& definition)
        : PFSpanFormatter(page, definition)
        , m_isDone(m_objects.size())
    {
    }

    std::vector<PFFormattedDrawingSpan> placeSpans();

private:
    struct OpenSpan : Span {
        std::int32_t key;
        std::int64_t lastRecord;
        bool startedInRepeatedHeader;
        Twips lowest = 0; // the end of the longest column that it passes
    };
    struct RecordRange {
        std::int64_t first = 0;
        std::int64_t last = -1;
    };

    std::optional<RecordRange> findGroupRange(
        DSDataSourceBase&, std::uint16_t level, std::int64_t record, std::int32_t key);
    RecordRange findRecordRangeOfSpan(const PFFormattedSection&, const PFSpanningObject&, std::int32_t key);
    Twips getSpanIndent(const PFSpanningObject&, const PFFormattedSection&) const;
    bool isOpen(const PFSpanningObject&, std::int32_t key) const;
    bool isLastShownInstance(std::size_t sectionIndex) const;

    void openSpansThrough(const PFFormattedSection&, const PFSpanningObject&);
    void openSpanThrough(const PFFormattedSection&, const PFSpanningObject&, std::int32_t key, std::int64_t lastRecord);
    void openSpanAtStart(const PFFormattedSection&, const PFSpanningObject&);
    void closeSpanAtEnd(std::size_t sectionIndex, const PFSpanningObject&);
    static bool endsBefore(const OpenSpan&, const PFFormattedSection&);
    template <typename Condition>
    void breakOffSpans(Twips bottom, Condition);
    void passColumn(const PFFormattedSection&);
    void close(std::size_t openIndex, Twips bottom);
    std::vector<bool>::reference isDone(const PFSpanningObject& object) { return m_isDone[&object - m_objects.data()]; }

    std::vector<OpenSpan> m_open;
    std::vector<bool> m_isDone; // an object with an outer end has one span on a page
    std::vector<RecordRange> m_lastRanges; // by level, of flat groups
};

std::vector<PFFormattedDrawingSpan> PFDrawingSpanFormatter::placeSpans()
{
    for (std::size_t i = 0; i < m_sections.size(); ++i) {
        const PFFormattedSection& section = *m_sections[i];
        if (i > 0 && m_sections[i - 1]->columnNumber != section.columnNumber)
            breakOffSpans(m_sections[i - 1]->getBottom(),
                [](const OpenSpan& open) { return !open.object->reachesAcrossColumns(); });
        breakOffSpans(section.y, [&](const OpenSpan& open) { return endsBefore(open, section); });
        for (const PFSpanningObject& object : m_objects) {
            if (isDone(object))
                continue;
            if (!object.isHorizontal)
                openSpansThrough(section, object);
            if (object.startsIn(section))
                openSpanAtStart(section, object);
            if (object.endsIn(section))
                closeSpanAtEnd(i, object);
        }
        passColumn(section);
    }
    if (!m_sections.empty())
        breakOffSpans(m_sections.back()->getBottom(), [](const OpenSpan&) { return true; });

    std::ranges::sort(m_finished, {}, [](const Span& finished) {
        const TwipRect& rect = finished.span.rect;
        return std::tuple(
            finished.object->start.order, finished.object->indexInSection, rect.top - rect.bottom, rect.left, rect.top);
    });
    return takeSpans();
}

// --- The records that a span covers

std::optional<PFDrawingSpanFormatter::RecordRange> PFDrawingSpanFormatter::findGroupRange(
    DSDataSourceBase& source, std::uint16_t level, std::int64_t record, std::int32_t key)
{
    if (m_lastRanges.size() <= level)
        m_lastRanges.resize(level + 1u);
    RecordRange& last = m_lastRanges[level];
    if (key == noKey && last.first <= record && record <= last.last)
        return last;

    auto group = source.getGroupIterator(level, static_cast<std::uint32_t>(record), key);
    if (group.failed()) {
        KTRIgnoreError();
        return std::nullopt;
    }
    if (!*group)
        return RecordRange {record, record};
    const DSGroupNodeRef& node = **group;
    const std::int64_t first = std::int64_t {node.getFirstRecordNumber()} - source.getFirstRecordNumber();
    const std::uint32_t count = key == noKey ? node.getRecordCount() : node.getRecordCountWithDescendants();
    const RecordRange range {first, node.isComplete() ? first + count - 1 : INT64_MAX};
    if (key == noKey)
        last = range;
    return range;
}

// Returns the records at which the instance of the object that belongs to the section's group starts and ends.
PFDrawingSpanFormatter::RecordRange PFDrawingSpanFormatter::findRecordRangeOfSpan(
    const PFFormattedSection& section, const PFSpanningObject& object, std::int32_t key)
{
    const End& start = object.start;
    const End& end = object.end;
    const std::int64_t record = section.getRecordNumber();
    if (!section.isBodySection() || object.hasOuterEnd() || &start.section->getArea() == &end.section->getArea())
        return {record, record};

    DSDataSourceBase& source = section.getDataSource();
    std::optional<RecordRange> group = findGroupRange(source, getSpanLevel(object), record, key);
    if (!group)
        return {INT64_MIN, start.level < end.level ? -1 : INT64_MAX};
    auto findEndOfFirstInnerGroup = [&] {
        return findGroupRange(source, getInnerLevel(object), group->first, getHierarchyKey(object))
            .value_or(*group)
            .last;
    };
    if (start.isGroup() && start.isHeader) {
        if (end.isHeader)
            return {group->first, group->first};
        return {group->first, end.level > start.level ? findEndOfFirstInnerGroup() : group->last};
    }
    if (start.isGroup())
        return {findEndOfFirstInnerGroup(), group->last};
    return *group;
}

// --- Opening

Twips PFDrawingSpanFormatter::getSpanIndent(const PFSpanningObject& object, const PFFormattedSection& section) const
{
    if (object.hasOuterEnd())
        return 0;
    const Twips column = object.reachesAcrossColumns() ? 0 : section.x - section.xOffset;
    return column + computeGroupIndent(m_definition, section.recordPosition, getSpanLevel(object));
}

bool PFDrawingSpanFormatter::isOpen(const PFSpanningObject& object, std::int32_t key) const
{
    return std::ranges::any_of(m_open, [&](const OpenSpan& open) { return open.object == &object && open.key == key; });
}

void PFDrawingSpanFormatter::openSpansThrough(const PFFormattedSection& section, const PFSpanningObject& object)
{
    if ((section.isRepeatedHeader && !object.start.isOuterHeader()) || skipsColumn(object, section))
        return;
    if (section.isBodySection() && object.start.isOuter() != object.end.isOuter()) {
        if (object.start.isOuter())
            openSpanThrough(section, object, noKey, section.getRecordNumber());
        return;
    }
    const SpanPosition here = getPositionOf(section, object);
    for (std::int32_t key = here.key; key >= std::min(here.key, 0); --key) {
        if (isOpen(object, key))
            continue;
        const RecordRange range = findRecordRangeOfSpan(section, object, key);
        if (compareSpanPositions(here, getStartPosition(object, range.first, key)) > 0
            && compareSpanPositions(here, getEndPosition(object, range.last, key)) < 0)
            openSpanThrough(section, object, key, range.last);
    }
}

void PFDrawingSpanFormatter::openSpanThrough(
    const PFFormattedSection& section, const PFSpanningObject& object, std::int32_t key, std::int64_t lastRecord)
{
    if (isOpen(object, key))
        return;
    Twips indent = getSpanIndent(object, section);
    if (const std::int32_t levelsUp = getGroupKey(object, section) - key; levelsUp != 0)
        indent -= levelsUp * m_definition.getGroupAreaPair(getSpanLevel(object) - 1u)->groupIndent;
    m_open.push_back({{&object, object.makeSpanThrough(section, indent)}, key, lastRecord, false});
}

void PFDrawingSpanFormatter::openSpanAtStart(const PFFormattedSection& section, const PFSpanningObject& object)
{
    const std::int32_t key = getGroupKey(object, section);
    RecordRange range {section.getRecordNumber(), section.getRecordNumber()};
    if (!section.isRepeatedHeader)
        range = findRecordRangeOfSpan(section, object, key);
    if (range.first != section.getRecordNumber() || getInnerGroupKey(object, section) > 0 || isOpen(object, key))
        return;
    Span span {&object, object.makeSpanAtStart(section, getSpanIndent(object, section))};
    m_open.push_back({std::move(span), key, range.last, section.isRepeatedHeader});
    if (object.isHorizontal)
        close(m_open.size() - 1, m_open.back().span.rect.top);
}

// --- Closing

void PFDrawingSpanFormatter::close(std::size_t openIndex, Twips bottom)
{
    auto open = m_open.begin() + static_cast<std::ptrdiff_t>(openIndex);
    if (open->object->hasOuterEnd())
        isDone(*open->object) = true;
    const Twips end = std::max(bottom, open->lowest);
    finishSpan(std::move(*open), end);
    m_open.erase(open);
}

// The last column may be shorter than the others.
void PFDrawingSpanFormatter::passColumn(const PFFormattedSection& section)
{
    if (!section.getInfo().usesColumnLayout)
        return;
    for (OpenSpan& open : m_open) {
        if (open.object->reachesAcrossColumns()) {
            if (!open.object->start.section->usesColumnLayout()) // or else it begins in the middle of its column
                open.span.rect.top = std::min(open.span.rect.top, section.y);
            open.lowest = std::max(open.lowest, section.getBottom());
        }
    }
}

bool PFDrawingSpanFormatter::isLastShownInstance(std::size_t sectionIndex) const
{
    const RDSection& definition = m_sections[sectionIndex]->getDefinition();
    return std::ranges::none_of(std::span(m_sections).subspan(sectionIndex + 1),
        [&](const PFFormattedSection* later) { return &later->getDefinition() == &definition; });
}

void PFDrawingSpanFormatter::closeSpanAtEnd(std::size_t sectionIndex, const PFSpanningObject& object)
{
    const PFFormattedSection& section = *m_sections[sectionIndex];
    if (getInnerGroupKey(object, section) > 0
        || (object.start.isOuter() && !object.end.isOuter() && !isLastShownInstance(sectionIndex)))
        return;
    const std::int32_t key = getGroupKey(object, section);
    const DSRecordPosition::Entry& record = section.recordPosition.current;
    for (std::size_t i = m_open.size(); i-- > 0;) {
        OpenSpan& open = m_open[i];
        const bool isDue =
            object.hasOuterEnd() || open.startedInRepeatedHeader || open.lastRecord == record.recordNumber;
        if (open.object == &object && open.key == key && isDue) {
            open.span.isBottomOpen = leavesBottomOpen(object, sectionIndex);
            return close(i, object.getBottomIn(section));
        }
    }
}

// Returns whether the span's end lies before the section, because the section in which it ends was not printed.
bool PFDrawingSpanFormatter::endsBefore(const OpenSpan& open, const PFFormattedSection& section)
{
    const PFSpanningObject& object = *open.object;
    if (section.isRepeatedHeader && !object.end.isOuterHeader() && !open.startedInRepeatedHeader)
        return false;
    if (skipsColumn(object, section) || (section.isBodySection() && object.start.isOuter() && !object.end.isOuter()))
        return false;
    const std::int64_t record = open.startedInRepeatedHeader ? section.getRecordNumber() : open.lastRecord;
    const SpanPosition end = getEndPosition(object, record, open.key);
    // A line or box that ends at the very top of this section has not ended yet.
    return compareSpanPositions(getPositionOf(section, object), end) > 0;
}

template <typename Condition>
void PFDrawingSpanFormatter::breakOffSpans(Twips bottom, Condition condition)
{
    for (std::size_t i = 0; i < m_open.size();) {
        if (condition(m_open[i])) {
            m_open[i].span.hasBottom = false;
            close(i, bottom);
        } else {
            ++i;
        }
    }
}

} // namespace

std::vector<PFFormattedDrawingSpan> placeSpans(
    const PFFormattedPage& page, const DSReportDefinitionInterface& definition)
{
    return PFDrawingSpanFormatter(page, definition).placeSpans();
}
