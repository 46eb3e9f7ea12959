#include "plugins/worksheet/Layout.h"

#include "plugins/documents/PageParts.h"

#include <numeric>
#include <ranges>

namespace worksheet {

namespace {

bool isChosen(const QPFAreaRecord& area, const QPFWorksheetOptions& options)
{
    constexpr std::pair<VXAreaKind, QPFAreaKind> kinds[] = {{vxReportHeader, QPFAreaKind::reportHeader},
        {vxPageHeader, QPFAreaKind::pageHeader}, {vxGroupHeader, QPFAreaKind::groupHeader},
        {vxDetail, QPFAreaKind::details}, {vxGroupFooter, QPFAreaKind::groupFooter},
        {vxPageFooter, QPFAreaKind::pageFooter}, {vxReportFooter, QPFAreaKind::reportFooter}};
    const bool isGroup = area.kind == QPFAreaKind::groupHeader || area.kind == QPFAreaKind::groupFooter;
    return std::ranges::count(kinds, std::pair(static_cast<VXAreaKind>(options.areaType), area.kind)) > 0
        && (!isGroup || area.group->number == std::max<int>(options.areaGroupNumber, 1));
}

bool isDrawing(const QPFObjectRecord* object)
{
    return object->kind == QPFObjectKind::line || object->kind == QPFObjectKind::box;
}

bool mayBeShown(const QPFSectionRecord& section) { return section.format->isShown || section.format->suppressFormula; }
bool mayBeShown(const QPFObjectRecord& object)
{
    return object.format->isShown.value || object.format->isShown.formula;
}

} // namespace

void appendObjects(const QPFSectionRecord& section, std::vector<const QPFObjectRecord*>& objects)
{
    if (!mayBeShown(section))
        return;
    const auto first = std::ssize(objects);
    std::ranges::copy_if(section.objects, std::back_inserter(objects),
        [](const QPFObjectRecord* object) { return !isDrawing(object) && mayBeShown(*object); });
    sortIntoLines(std::span(objects).subspan(first), getPlace);
}

namespace {

void appendRows(const QPFAreaRecord& area, std::vector<std::vector<const QPFObjectRecord*>>& rows)
{
    for (const QPFSectionRecord* section : area.sections) {
        std::vector<const QPFObjectRecord*> objects;
        appendObjects(*section, objects);
        if (area.kind == QPFAreaKind::details && !objects.empty()) {
            rows.push_back(std::move(objects));
            continue;
        }
        for (const std::span<const QPFObjectRecord*> line : sortIntoLines(std::span(objects), getPlace))
            rows.emplace_back(line.begin(), line.end());
    }
}

} // namespace

Layout::Layout(const QPFReportRecord& report, const QPFWorksheetOptions& options, CellMaker::Options cellOptions)
    : m_report(report)
    , m_options(options)
    , m_grids(report)
    , m_cells(m_book, {cellOptions.keepsFormats, cellOptions.convertsDatesToTexts, report.locale})
    , m_columns(usualColumnWidth)
{
    findDetailObjects(report, u"");
    if (options.useWorksheetFunctions)
        m_totals.emplace(report);
}

// --- Columns

std::vector<Layout::Records> Layout::findChosenRows() const
{
    std::vector<Records> rows;
    for (const QPFAreaRecord* area : m_report.areas) {
        if (isChosen(*area, m_options))
            appendRows(*area, rows);
    }
    return rows;
}

std::vector<Layout::Records> Layout::findInnermostTotals() const
{
    std::vector<Records> innermost;
    std::uint16_t level = 0;
    for (const QPFAreaRecord* area : m_report.areas) {
        if (area->kind != QPFAreaKind::groupFooter || area->group->number <= level)
            continue;
        std::vector<Records> rows;
        appendRows(*area, rows);
        if (rows.size() > 1 || (!rows.empty() && rows[0].size() > 1)) { // One alone has nothing beside it.
            level = area->group->number;
            innermost = std::move(rows);
        }
    }
    return innermost;
}

void Layout::findDetailObjects(const QPFReportRecord& report, std::u16string_view subreport)
{
    std::vector<const QPFObjectRecord*> objects;
    for (const QPFAreaRecord* area : report.areas) {
        for (const QPFSectionRecord* section : area->sections) {
            if (area->kind == QPFAreaKind::details)
                appendObjects(*section, objects);
            for (const QPFObjectRecord* object : section->objects) {
                if (object->kind == QPFObjectKind::subreport && object->subreport->report)
                    findDetailObjects(*object->subreport->report, object->name);
            }
        }
    }
    std::erase_if(objects, [](const QPFObjectRecord* object) {
        return object->kind != QPFObjectKind::field && object->kind != QPFObjectKind::text;
    });
    if (!objects.empty())
        m_detailObjects[subreport] = std::move(objects);
}

bool isValue(const pages::Object& object) { return object.field && object.field->type < pages::ValueType::string; }

// Whether it shows a number, perhaps as all that a text holds.
static bool isFigure(const QPFObjectRecord& object)
{
    const QPFFieldRecord* only = object.kind == QPFObjectKind::field ? object.field->field : nullptr;
    for (const QPFParagraphRecord* paragraph :
        object.kind == QPFObjectKind::text ? object.text->paragraphs : QPList<QPFParagraphRecord>()) {
        for (const QPFTextElementRecord* element : paragraph->elements) {
            const bool isField = element->kind == QPFTextElementRecord::Kind::field;
            if (isField ? only != nullptr : *element->run->text != u'\0')
                return false;
            only = isField ? element->field->field : only;
        }
    }
    return only && only->valueType <= QPFValueType::currency;
}

QPFAlignment getAlignment(const QPFObjectRecord& object)
{
    const QPFAlignment given = object.format->alignment.value;
    const bool isNumber = object.kind == QPFObjectKind::field && isFigure(object);
    return given != QPFAlignment::byType ? given : isNumber ? QPFAlignment::right : QPFAlignment::left;
}

Twips findLeft(const pages::Object& object, const pages::Section& section,
    std::span<const QPFObjectRecord* const> figures, Twips origin, const Axis& columns)
{
    const TwipRect& rect = object.rect;
    if (section.kind == pages::Section::Kind::detail || !isValue(object) || object.text.paragraphs.empty()
        || object.text.paragraphs[0].alignment != vxRightAlign)
        return rect.left;
    const QPFObjectRecord* own = nullptr;
    bool isBelowOthers = false;
    for (const QPFObjectRecord* each : figures) {
        const bool endsThere = std::abs(origin + each->left + each->width - rect.right) <= aroundTotal;
        if (endsThere && getAlignment(*each) == QPFAlignment::right) // not a box to tick
            own = each;
        else if (isFigure(*each))
            isBelowOthers |= columns.findNearestEdge(origin + each->left) == columns.findNearestEdge(rect.left);
    }
    const bool isSlightlyWider = own && rect.width() > own->width && rect.width() <= own->width + slightlyWider;
    return own && (isBelowOthers || isSlightlyWider) ? origin + own->left : rect.left;
}

std::optional<Twips> Layout::getConstantWidth() const
{
    constexpr double narrowest = narrowestColumn, widest = widestColumn;
    if (!m_options.useConstantColumnWidth)
        return {};
    const double width = m_options.constantColumnWidth;
    return static_cast<Twips>(width >= narrowest ? std::min(width, widest) : narrowest);
}

namespace {

struct Place {
    const QPFSectionRecord* section;
    Twips left;
    Twips right;
    Twips top;
    Twips bottom;
    QPFAlignment alignment;
    bool isLongInSubreport; // a text there that may have several lines
};

struct Places {
    std::vector<Place> objects;
    std::vector<pages::Extent> frames; // that have a line at their left or right, or a colour
    std::vector<std::size_t> outlined; // the numbers of those around which the lines run
    std::vector<pages::Extent> lines; // across
    std::size_t gridCount = 0;
};

bool hasColouredSections(const QPFReportRecord& report)
{
    return std::ranges::any_of(report.areas, [](const QPFAreaRecord* area) {
        return std::ranges::any_of(area->sections,
            [](const QPFSectionRecord* section) { return section->format->backgroundColour != pages::noColour; });
    });
}

// Adds what a report and its subreports show.
void collectPlaces(const QPFReportRecord& report, Twips left, bool isSubreport, Places& places)
{
    for (const QPFAreaRecord* area : report.areas) {
        for (const QPFSectionRecord* section : area->sections) {
            std::vector<const QPFObjectRecord*> objects;
            appendObjects(*section, objects);
            for (const QPFObjectRecord* object : objects) {
                const Twips start = left + object->left;
                const bool isGrid = object->kind == QPFObjectKind::grid; // whose columns are known only on the pages
                places.gridCount += isGrid;
                const Twips end = start + (isGrid ? 0 : object->width);
                const bool isLong = object->format->canGrow.value || object->height >= 2 * usualRowHeight;
                places.objects.push_back({section, start, end, object->top, object->top + object->height,
                    getAlignment(*object), isLong && isSubreport});
            }
            for (const QPFObjectRecord* object : section->objects) {
                if (!mayBeShown(*section) || !mayBeShown(*object))
                    continue;
                const QPFBorderRecord& border = *object->border;
                const Twips start = left + object->left;
                const bool isThinBox = object->kind == QPFObjectKind::box && object->width <= widestLine;
                const pages::Extent extent {start, start + (isThinBox ? 0 : object->width)};
                if (border.leftLineStyle != vxLSNoLine || border.rightLineStyle != vxLSNoLine
                    || border.backgroundColour != pages::noColour) {
                    if (border.leftLineStyle != vxLSNoLine && border.rightLineStyle != vxLSNoLine
                        && object->kind != QPFObjectKind::box)
                        places.outlined.push_back(places.frames.size());
                    places.frames.push_back(extent);
                } else if (object->kind == QPFObjectKind::line)
                    places.lines.push_back(extent);
                const QPFReportRecord* subreport =
                    object->kind == QPFObjectKind::subreport ? object->subreport->report : nullptr;
                if (!subreport)
                    continue;
                if (hasColouredSections(*subreport))
                    places.frames.push_back(extent);
                collectPlaces(*subreport, start, true, places);
            }
        }
    }
}

// Neighbours whose lines cover each other have one edge, in the middle of these.
void joinTouching(Places& places)
{
    const std::vector<pages::Extent> frames = places.frames;
    for (const std::size_t one : places.outlined) {
        for (const std::size_t other : places.outlined) {
            const Twips end = frames[one].right, start = frames[other].left;
            if (std::abs(start - end - 2 * besideFrame) <= hair)
                places.frames[one].right = places.frames[other].left = std::midpoint(end, start);
        }
    }
}

// What a page shows in its frames.
struct Shown {
    std::vector<pages::Extent> gridColumns; // those of its cross-tabs
    std::set<const QPFGridRecord*> gridDesigns;
    struct Text {
        const pages::Object* object;
        pages::Extent frame;
        pages::Extent text;
    };
    std::vector<Text> texts;
    std::vector<TwipRect> pictures;
    std::vector<pages::Extent> coloured;
    std::vector<pages::Extent> framed;
    std::vector<pages::Extent> colouredSections;
};

void collectShown(
    const pages::Content& content, const pages::Object* subreport, const GridDesigns& designs, Shown& shown)
{
    for (const pages::Drawing& drawing : content.drawings) {
        if (drawing.kind == pages::Drawing::Kind::box && drawing.rect.width() > widestLine)
            shown.framed.push_back({drawing.rect.left, drawing.rect.right});
    }
    for (const pages::Section& section : content.sections) {
        if (section.background != pages::noColour && !section.objects.empty())
            shown.colouredSections.push_back({section.rect.left, section.rect.right});
        for (const pages::Object& object : section.objects) {
            if (object.subreport)
                collectShown(*object.subreport, &object, designs, shown);
            if (object.picture)
                shown.pictures.push_back(object.rect);
            if (!object.text.isEmpty() && !isTurned(object) && object.shift == 0)
                shown.texts.push_back({&object, {object.rect.left, object.rect.right}, getTextExtent(object)});
            if (object.border.background != pages::noColour)
                shown.coloured.push_back({object.rect.left, object.rect.right});
            if (object.border.left != vxLSNoLine || object.border.right != vxLSNoLine)
                shown.framed.push_back({object.rect.left, object.rect.right});
            if (!object.grid)
                continue;
            const QPFGridRecord& design = designs.find(subreport, object);
            shown.gridDesigns.insert(&design);
            const GridTable table(*object.grid, design, GridTable::HeadingPlaces::used);
            for (std::size_t i = 1; i < table.columnEdges.size(); ++i)
                shown.gridColumns.push_back({table.columnEdges[i - 1], table.columnEdges[i]});
        }
    }
}

// Adds what isn't among the frames yet, such as the bars of a diagram that get their place and width from formulas.
void addUnknown(std::span<const pages::Extent> shown, std::vector<pages::Extent>& frames)
{
    const std::size_t mostFrames = frames.size() + mostUnknownFrames;
    for (const pages::Extent& extent : shown) {
        const bool isKnown = std::ranges::any_of(frames, [&](const pages::Extent& frame) {
            return std::max(std::abs(frame.left - extent.left), std::abs(frame.right - extent.right)) <= exactly;
        });
        if (!isKnown && frames.size() < mostFrames)
            frames.push_back(extent);
    }
}

// Calls `visit` with the edges that places need which would share a column. The later one would stand outside its place
// on the page, or in the column of the one before it if that is a field without a value. One that begins in the empty
// part of a right-aligned text, such as "net" before a price, would stand behind that.
void findCrowded(const Axis& columns, std::span<const Place> places, auto visit)
{
    for (std::size_t i = 1; i < places.size(); ++i) {
        const Place& before = places[i - 1];
        const Place& place = places[i];
        if (place.section != before.section || std::abs(place.top - before.top) >= halfRow
            || columns.findNearestEdge(before.left) != columns.findNearestEdge(place.left))
            continue;
        if (place.left - before.left > closeToEdge) {
            visit(before.left);
            visit(place.left);
        } else if (before.alignment == QPFAlignment::right && place.alignment == QPFAlignment::left
            && place.right < std::midpoint(before.left, before.right)) {
            visit(place.right);
        }
    }
}

// Whether frames of one width would get different numbers of columns.
bool areUneven(const Axis& columns, std::vector<pages::Extent> frames)
{
    auto getWidth = [](const pages::Extent& frame) { return frame.right - frame.left; };
    auto countColumns = [&](const pages::Extent& frame) {
        return columns.findNearestEdge(frame.right) - columns.findNearestEdge(frame.left);
    };
    std::ranges::sort(frames, {}, getWidth);
    return std::ranges::adjacent_find(frames, [&](const pages::Extent& one, const pages::Extent& next) {
        return getWidth(next) - getWidth(one) < exactly && countColumns(one) != countColumns(next);
    }) != frames.end();
}

// How far behind an edge of the page the nearest one of the columns lies.
Twips getShift(const Axis& columns, Twips edge) { return columns.getStart(columns.findNearestEdge(edge)) - edge; }

bool isNarrow(const pages::Extent& frame, Twips width)
{
    return frame.right > frame.left && frame.right - frame.left < width - closeToEdge;
}

// Whether columns of one width have room for the objects, are no wider than a frame, and keep equal frames equal.
bool haveRoom(const Axis& columns, const Places& places)
{
    bool isCrowded = false;
    findCrowded(columns, places.objects, [&](Twips) { isCrowded = true; });
    return !isCrowded && !areUneven(columns, places.frames)
        && std::ranges::none_of(places.frames, [&](auto& frame) { return isNarrow(frame, columns.getSize(0)); });
}

// Whether the columns begin and end where the page has its objects.
bool fit(const Axis& columns, const Places& places)
{
    auto isMoved = [&](const auto& place) {
        return std::abs(getShift(columns, place.left)) > widestShift
            || std::abs(getShift(columns, place.right)) > widestShift;
    };
    return std::ranges::none_of(places.frames, isMoved) && std::ranges::none_of(places.lines, isMoved)
        && std::ranges::none_of(places.objects, isMoved);
}

// Whether a frame lies so near to another one, beside it or around it, that the gap between them would close or widen
// if no column began exactly at its edges.
bool isNearAnother(const pages::Extent& extent, std::span<const pages::Extent> frames)
{
    auto isNarrowGap = [](Twips gap) { return gap >= narrowestSeenGap && gap <= 2 * closeToEdge; };
    return std::ranges::any_of(frames, [&](const pages::Extent& frame) {
        const Twips atLeft = std::abs(frame.left - extent.left);
        return isNarrowGap(std::max(frame.left - extent.right, extent.left - frame.right))
            || (isNarrowGap(atLeft) && (frame.left < extent.left) == (frame.right > extent.right)
                && isNarrowGap(std::abs(frame.right - extent.right)));
    });
}

// Whether a right-aligned text ends near the left of a frame, and lies in none that ends between them.
bool endsBeside(const Place& place, const pages::Extent& frame, std::span<const pages::Extent> frames)
{
    return place.alignment == QPFAlignment::right && place.right < frame.left
        && place.right > frame.left - narrowestGap / 2 && std::ranges::none_of(frames, [&](const pages::Extent& other) {
               return other.right >= place.right && other.right <= frame.left;
           });
}

// Returns where the column of an object begins. That of a text does where the figures beside it end, since an
// indentation keeps the gap between them. Justified cells have none.
Twips findStart(std::span<const QPFObjectRecord* const> objects, std::size_t number)
{
    const QPFObjectRecord& object = *objects[number];
    if (number == 0 || getAlignment(object) == QPFAlignment::right || getAlignment(object) == QPFAlignment::justified
        || getAlignment(*objects[number - 1]) != QPFAlignment::right)
        return object.left;
    const Twips end = objects[number - 1]->left + objects[number - 1]->width;
    const Twips gap = object.left - end;
    return gap > 0 && gap <= std::min(narrowestGap, object.width / 2) ? end : object.left;
}

// Whether a text would run up to another one, as no column begins in the gap between them. Those of the main report
// have their columns.
bool losesGap(const Place& place, const Places& places, const Axis& columns)
{
    const std::size_t edge = columns.findNearestEdge(place.right);
    return place.isLongInSubreport && columns.getStart(edge) - place.right > narrowestGap
        && std::ranges::any_of(places.objects, [&](const Place& other) {
               return other.section == place.section && other.top < place.bottom && other.bottom > place.top
                   && columns.findNearestEdge(other.left) == edge;
           });
}

// Whether a text would touch the end of the frame or the coloured strip that it lies in.
bool touchesFrame(const Place& place, const Places& places, const Axis& columns)
{
    const Twips gap = getShift(columns, place.right);
    return gap > closeToEdge && std::ranges::any_of(places.frames, [&](const pages::Extent& frame) {
        return frame.left <= place.left && std::abs(frame.right - gap - place.right) <= exactly;
    });
}

// Adds the edge at which a text is aligned, unless an indentation can make up for that of a column, which justified
// cells don't have. The other edge may lie a little further inwards, or outwards if nothing stands there.
void addEdgesOf(const Place& place, const Places& places, Axis& columns)
{
    const bool isAtRight = place.alignment == QPFAlignment::right;
    const bool isJustified = place.alignment == QPFAlignment::justified;
    const bool endsAtRight = isAtRight || isJustified;
    const Twips furthest = (place.right - place.left) / inwards;
    const Twips atLeft = getShift(columns, place.left);
    if (atLeft > (isAtRight ? furthest : widestShift)
        || (!isAtRight && atLeft < -(isJustified ? widestShift : narrowestGap)))
        columns.addEdge(place.left, closeToEdge);
    const Twips atRight = getShift(columns, place.right);
    if (-atRight > (isAtRight ? widestShift : furthest)
        || (endsAtRight && (atRight > widestShift || touchesFrame(place, places, columns)))
        || losesGap(place, places, columns))
        columns.addEdge(place.right, closeToEdge);
}

// Whether it has lines that end where there is no more room, and not with a paragraph.
bool fillsLines(const Shown::Text& shown)
{
    const pages::Object& object = *shown.object;
    return std::ranges::any_of(object.text.paragraphs, [&](const pages::Paragraph& paragraph) {
        return paragraph.lines.size() > 1
            || (object.contentRect.height() >= 2 * getHeight(paragraph)
                && shown.text.right - shown.text.left >= object.contentRect.width());
    });
}

// Whether no column begins in the gap between the text and another one, so that their lines would read as one, or a
// picture, which would hide their ends. The edge of a frame may keep two texts apart.
bool losesGap(const Shown::Text& text, const Shown& shown, const Axis& columns)
{
    const std::size_t edge = columns.findNearestEdge(text.frame.right);
    const Twips end = columns.getStart(edge) + closeToEdge;
    if (end - text.frame.right <= 2 * closeToEdge || !fillsLines(text))
        return false;
    auto isBetween = [&](Twips x) { return x >= text.frame.right && x <= end; };
    auto isBeside = [&](const TwipRect& rect) {
        return rect.top < text.object->rect.bottom && rect.bottom > text.object->rect.top;
    };
    return std::ranges::any_of(shown.pictures, [&](const TwipRect& rect) {
        return isBeside(rect) && isBetween(rect.left);
    }) || (std::ranges::none_of(shown.framed, [&](const pages::Extent& frame) {
        return isBetween(frame.left) || isBetween(frame.right);
    }) && std::ranges::any_of(shown.texts, [&](const Shown::Text& other) {
        const TwipRect& rect = other.object->rect;
        return columns.findNearestEdge(rect.left) == edge && isBeside(rect)
            && other.text.left - rect.left <= closeToEdge;
    }));
}

// Adds an edge of a frame if the text reaches beyond the nearest one of the columns, which it would widen.
void makeRoomFor(const Shown::Text& shown, Axis& columns)
{
    if (getShift(columns, shown.frame.left) > shown.text.left - shown.frame.left + closeToEdge)
        columns.addEdge(shown.frame.left, closeToEdge);
    if (-getShift(columns, shown.frame.right) > shown.frame.right - shown.text.right + closeToEdge)
        columns.addEdge(shown.frame.right, closeToEdge);
}

// Behind its last edge, the sheet could be wider than the page.
void endAt(Twips end, Axis& columns)
{
    for (Twips last = columns.getStart(columns.getCount());
         end - last > usualColumnWidth + closeToEdge && columns.getCount() < xls::maxColumns;)
        columns.addEdge(last += usualColumnWidth, 0);
    columns.addEdge(end, closeToEdge);
}

// Makes columns so narrow that the cross-tabs of later pages find an edge near each of their own.
void divideWideOnes(Axis& columns)
{
    constexpr Twips widest = 2 * widestShift;
    for (std::size_t column = 0; column < columns.getCount(); ++column) {
        const Twips size = columns.getSize(column);
        columns.addEdge(columns.getStart(column) + size / ((size + widest - 1) / widest), 0);
    }
}

// Returns the objects that decide the columns: those of the chosen area or, if it has none, all others.
std::vector<const QPFObjectRecord*> findColumnObjects(const QPFReportRecord& report, const QPFWorksheetOptions& options)
{
    std::vector<const QPFObjectRecord*> chosen;
    std::vector<const QPFObjectRecord*> others;
    for (const QPFAreaRecord* area : report.areas) {
        for (const QPFSectionRecord* section : area->sections)
            appendObjects(*section, isChosen(*area, options) ? chosen : others);
    }
    return chosen.empty() ? others : chosen;
}

} // namespace

// Frames are seen, so columns begin exactly where they do, and the texts near their edges are indented. A gap between
// objects gets a column only if it is wide.
Layout::Columns Layout::makeColumnsByPosition(const pages::Page* first) const
{
    const bool isLikePage = first != nullptr;
    Places places;
    collectPlaces(m_report, 0, false, places);
    joinTouching(places);
    Shown shown;
    if (isLikePage) {
        collectShown(*first, nullptr, m_grids, shown);
        places.frames.insert(places.frames.end(), shown.gridColumns.begin(), shown.gridColumns.end());
        addUnknown(shown.coloured, places.frames);
        if (m_report.mode == QPFReportMode::label || m_report.mode == QPFReportMode::multiColumn)
            addUnknown(shown.framed, places.frames); // the design has only those of the first label or column
    } else {
        places.frames.clear();
        places.lines.clear();
    }
    const bool hasLaterGrids = isLikePage && shown.gridDesigns.size() < places.gridCount;
    const std::optional width = getConstantWidth();
    if (width && !hasLaterGrids && haveRoom(Axis(*width), places) && (!isLikePage || fit(Axis(*width), places)))
        return {Axis(*width), Axis(*width)};

    std::vector<pages::Extent> sections; // Their edges are the longest ones, so they come first.
    addUnknown(shown.colouredSections, sections);
    places.frames.insert(places.frames.begin(), sections.begin(), sections.end());
    Axis columns(usualColumnWidth);
    Records objects = findColumnObjects(m_report, m_options);
    if (isLikePage)
        std::erase_if(objects, [](const QPFObjectRecord* object) { return object->kind == QPFObjectKind::grid; });
    for (const pages::Extent& frame : places.frames) {
        // Small ones, such as boxes to tick, keep their shape and their distance from the text beside them.
        const bool isSmall = isNarrow(frame, usualColumnWidth / 2);
        const bool isExact = isSmall || isNearAnother(frame, places.frames);
        for (const Twips edge : {frame.left, frame.right})
            columns.addEdge(edge, isExact ? exactly : closeToEdge);
        for (const Place& place : places.objects) {
            if (isSmall && place.left > frame.right && place.left < frame.right + narrowestGap / 2)
                columns.addEdge(place.left, exactly);
            if (isSmall && endsBeside(place, frame, places.frames))
                columns.addEdge(place.right, exactly);
        }
    }
    for (std::size_t i = 0; i < objects.size(); ++i)
        columns.addEdge(isLikePage ? findStart(objects, i) : objects[i]->left, closeToEdge);
    for (const QPFObjectRecord* object : objects)
        columns.addEdge(object->left + object->width, narrowestGap);
    if (width) { // Otherwise, the objects of the chosen area have no further columns.
        for (const pages::Extent& line : places.lines) {
            for (const Twips edge : {line.left, line.right})
                columns.addEdge(edge, std::min(closeToEdge, (line.right - line.left) / besideLine));
        }
    }
    for (std::size_t count = SIZE_MAX; width && count != columns.getCount();) { // a new edge may attract others
        count = columns.getCount();
        findCrowded(columns, places.objects, [&](Twips edge) { columns.addEdge(edge, closeToEdge); });
        for (std::size_t i = 0; isLikePage && i < places.objects.size(); ++i)
            addEdgesOf(places.objects[i], places, columns);
        for (const Shown::Text& text : shown.texts) {
            makeRoomFor(text, columns);
            if (losesGap(text, shown, columns))
                columns.addEdge(text.frame.right, closeToEdge);
        }
    }
    if (isLikePage) {
        const Twips end = places.objects.empty() ? 0 : std::ranges::max(places.objects, {}, &Place::right).right;
        endAt(hasLaterGrids ? std::max(end, first->printableSize.width) : end, columns);
    }
    Axis divided = columns;
    if (hasLaterGrids)
        divideWideOnes(divided);
    if (width && divided.getCount() > xls::maxColumns)
        return {Axis(*width), Axis(*width)};
    return {columns, divided};
}

// --- Rows

void Layout::addPage(const pages::Page& page, Sections sections, bool wantsRepeated)
{
    const TwipRect& margins = page.margins;
    m_setup.paperWidth = margins.left + page.printableSize.width + margins.right;
    m_setup.paperHeight = margins.top + page.printableSize.height + margins.bottom;
    m_setup.margins = {margins.left, margins.right, margins.top, margins.bottom};
    m_beginsPage = m_options.pageBreaks && m_columnCount > 0;
    m_cells.beginPage();
    arrange(page, sections, wantsRepeated);
}

// The fonts of some scripts have so much room around their letters, and the East Asian ones above them, that figures
// beside them would stand higher. Returns where they are level in a row with one line.
static xls::Style::Vertical findLevel(const pages::Text& text)
{
    using enum xls::Style::Vertical;
    if (std::ranges::none_of(text.paragraphs, pages::hasHighLetters))
        return top;
    return std::ranges::any_of(text.getText().view(), pages::isEastAsian) ? bottom : middle;
}

// Beside a longer text, which begins at the top, other letters stay there, and so do figures from its font. Only East
// Asian fonts have some.
static void levelTexts(xls::Block& block, std::span<const CellSource> sources)
{
    using enum xls::Style::Vertical;
    struct RowTexts {
        xls::Style::Vertical level = top;
        const CellSource* longer = nullptr;
        xls::Style::Vertical levelOfLonger = top;
    };
    auto getFont = [](const CellSource& source) -> const pages::Font& {
        return getLargestFont(source.object->text.paragraphs[0].lines[0]);
    };
    auto isOneLine = [&](const CellSource& source) {
        return source.rowCount == 1 && block.rows[source.row].height < 2 * getFont(source).size;
    };
    auto getVertical = [&](const CellSource& source) -> xls::Style::Vertical& {
        return block.rows[source.row].cells[source.column].style.vertical;
    };
    auto texts = sources | std::views::filter([](const CellSource& source) {
        return source.object && !source.object->text.isEmpty() && !isTurned(*source.object);
    });
    const auto upright = std::ranges::find_if(sources, [](const CellSource& source) {
        return source.object && source.rowCount == 1 && isTurned(*source.object) && !source.object->text.isEmpty();
    });
    for (const CellSource& source : texts) { // One at the foot of a turned heading stays there.
        if (upright != sources.end() && source.row == upright->row
            && source.object->rect.top > std::midpoint(upright->object->rect.top, upright->object->rect.bottom))
            getVertical(source) = bottom;
    }
    auto hasOwnLevel = [](const CellSource& source) { return findLevel(source.object->text) != top; };
    if (std::ranges::none_of(texts, hasOwnLevel)) // as on most pages
        return;
    std::map<std::size_t, RowTexts> rows;
    for (const CellSource& source : texts) {
        RowTexts& row = rows[source.row];
        const xls::Style::Vertical level = findLevel(source.object->text);
        row.level = std::max(row.level, level);
        if (!isOneLine(source) && getVertical(source) == top && (!row.longer || level > row.levelOfLonger)) {
            row.longer = &source;
            row.levelOfLonger = level;
        }
    }
    for (const CellSource& source : texts) {
        const RowTexts& row = rows[source.row];
        if (row.level == top || !isOneLine(source))
            continue;
        const bool isLikeLonger = row.levelOfLonger == top || findLevel(source.object->text) != top
            || (row.levelOfLonger == bottom && getFont(*row.longer).face == getFont(source).face);
        getVertical(source) = row.longer && isLikeLonger ? top : row.level;
    }
}

void Layout::add(xls::Block& block, std::span<const CellSource> sources)
{
    levelTexts(block, sources);
    block.beginsPage = std::exchange(m_beginsPage, false);
    const bool beginsSheet = m_book.makeRoomFor(block) == 0;
    if (beginsSheet) {
        block.beginsPage = false;
        beginSheet();
    }
    if (m_totals && beginsSheet)
        m_totals->beginSheet();
    if (m_totals)
        m_totals->insertFunctions(block, m_book.makeRoomFor(block), sources);
    for (const xls::Row& row : block.rows)
        m_columnCount = std::max(m_columnCount, row.cells.size());
    m_book.add(block);
}

void Layout::widenColumns(std::size_t first, std::size_t last, Twips width)
{
    std::size_t widest = last;
    for (std::size_t column = first; column <= last; ++column) {
        width -= getColumnWidth(column);
        widest = getColumnWidth(column) > getColumnWidth(widest) ? column : widest;
    }
    m_addedWidths.resize(std::max(m_addedWidths.size(), last + 1));
    m_addedWidths[widest] += std::clamp(width, 0, std::max(widestColumn - getColumnWidth(widest), 0));
}

Twips Layout::getColumnWidth(std::size_t column) const
{
    return m_columns.getSize(column) + (column < m_addedWidths.size() ? m_addedWidths[column] : 0);
}

Twips Layout::sumWidths(std::size_t firstColumn, std::size_t endColumn) const
{
    std::int64_t width = 0;
    for (std::size_t column = firstColumn; column < endColumn; ++column)
        width += getColumnWidth(column);
    return pages::limit(width);
}

void Layout::save(const std::function<void(std::span<const std::byte>)>& write)
{
    if (m_book.makeRoomFor({}) == 0) // the report shows nothing
        beginSheet();
    m_setup.showsGridlines = m_options.showGridlines != 0;
    for (std::size_t column = 0; column < m_columnCount; ++column)
        m_setup.columnWidths.push_back(getColumnWidth(column));
    m_book.save(m_setup, write);
}

} // namespace worksheet
