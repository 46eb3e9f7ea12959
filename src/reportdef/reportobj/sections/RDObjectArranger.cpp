/*
 * Rearranges the objects of a report into columns, modelled on the guideline of a group or detail
 * section that holds the most objects. Objects and the ends of lines and boxes are collected as
 * items, sorted from left to right and given to the nearest column. The columns are then scaled to
 * the page and placed, which sets a target for their items, and only afterwards do the objects
 * really move and get attached to vertical guidelines. Columns point into the list of items, so
 * that list must not grow or be reordered once they exist.
 */
#include "reportdef/reportobj/sections/RDObjectArranger.h"
#include "reportdef/reportobj/RDFieldObject.h"

#include "ktlib/drawing/LogicalFont.h"
#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/format/RDFontColour.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "values/PFFormattedValue.h"

// Half of it is also the distance between a column and the ends of lines and boxes beside it.
static constexpr Twips gap = 120; // between columns

namespace {

// Something that gets a new place: an object on a line of its section, or one of the two ends of a line or box.
struct Item {
    enum class Kind { object, start, end };

    RDReportObject* object;
    Kind kind = Kind::object;
    const RDGuideline* row = nullptr; // null for ends
    Twips centre = 0;
    Twips targetLeft = 0;
    // Holds the preferred width of an object until the columns are laid out, then the width of its
    // column.
    Twips targetWidth = 0;
};

struct Column {
    // The object of the main row that the column was made for. Its centre decides which items are
    // near.
    Item* anchor;
    std::vector<Item*> members;
    std::int64_t left = 0;
    std::int64_t width = 0;

    bool accepts(const Item& item) const
    {
        // A column takes one object per row, or two objects of a row would land on top of each
        // other. Ends have no row and always fit.
        return !item.row || std::ranges::find(members, item.row, &Item::row) == members.end();
    }
};

class Arranger {
public:
    explicit Arranger(RDReportDefinition& report)
        : m_report(report)
    {
    }
    bool run(RDArrangement pageHeader, RDArrangement pageFooter, RDArrangement columns);

private:
    void collectObjects();
    void collectEnds();
    void makeColumns();
    bool layOutColumns(RDArrangement); // false when there are no objects to form columns
    void scaleColumns(std::int64_t room);
    void alignLoneObjects(bool inHeader, RDArrangement);
    void applyTargets();
    void attachToGuidelines();

    RDReportDefinition& m_report;
    std::vector<Item> m_items;
    std::vector<Column> m_columns;
    // Stays null when no group or detail section has a row with objects; no columns are formed
    // then.
    const RDGuideline* m_mainRow = nullptr; // whose objects become the columns
};

} // namespace

// Texts get 100 per character. Fields count characters, at most 41, times the average width of
// their font. Whatever is neither, or has no font, keeps its present width.
static Twips getPreferredWidth(const RDReportObject& object)
{
    if (const auto* text = castTo<RDTextObject>(&object)) {
        constexpr std::int64_t characterWidth = 100;
        return toTwips(text->getText().getCharCount() * characterWidth);
    }
    const RDFieldDefinition* field = isA<RDFieldObject>(object) ? object.getFieldDefinition() : nullptr;
    const RDFontColour* fontColour = object.getFontColour();
    if (!field || !fontColour || !fontColour->getFont())
        return object.getWidth();

    constexpr std::uint64_t mostCharacters = 41;
    std::uint64_t characters = field->displayWidth;
    if (characters == 0) {
        const RDValueType type = field->getValueType();
        const RDFieldFormat* format = object.getFieldFormat();
        // Values that are neither numbers nor text, such as dates, have no useful size in
        // characters, so the widest formatted value is measured.
        if (format && !isNumericType(type) && !isTextType(type))
            return measureWidestValue(type, field->getValueSize(), format->get(), *fontColour->getFont());
        // A number takes two characters per byte: with a size of 8 and an average width of 100,
        // the field becomes 1600 wide.
        characters = field->getValueSize() * (isNumericType(type) ? std::uint64_t {2} : 1);
    }
    return static_cast<Twips>(std::min(characters, mostCharacters)) * fontColour->getFont()->getAverageWidth();
}

// --- What there is

static std::span<const std::unique_ptr<RDGuideline>> getRows(const RDSection& section)
{
    const RDVerticalRulerDefinition* ruler = section.getRuler();
    return ruler ? ruler->getGuidelines() : std::span<const std::unique_ptr<RDGuideline>>();
}

// Lone objects of the page header and footer are aligned over the columns. Texts join the columns.
static bool isAlignedAlone(const RDGuideline& row)
{
    // The size is tested first, because front() needs at least one connection.
    return row.getConnections().size() == 1 && !isA<RDTextObject>(row.getConnections().front()->object);
}

// Gathers objects that are attached to a row and chooses the main row. Report headers are left out
// entirely, while page sections and report footers join the columns but can't supply the main row.
void Arranger::collectObjects()
{
    std::size_t mostObjects = 0;
    for (RDSection* section : m_report.getSections()) {
        const RDAreaPairKind area = section->getAreaPair().getKind();
        if (area == RDAreaPairKind::report && section->isHeader())
            continue;
        for (const std::unique_ptr<RDGuideline>& row : getRows(*section)) {
            auto connections = row->getConnections();
            if (connections.empty() || (area == RDAreaPairKind::page && isAlignedAlone(*row)))
                continue;
            const bool canBeMain = area == RDAreaPairKind::group || area == RDAreaPairKind::detail;
            // The comparison is strict, so the first of several equally full rows wins.
            if (canBeMain && connections.size() > mostObjects) {
                mostObjects = connections.size();
                m_mainRow = row.get();
            }
            for (const std::unique_ptr<RDGuidelineConnection>& connection : connections) {
                RDReportObject& object = connection->object;
                const Twips centre = toTwips(std::int64_t {object.getPosition().x} + object.getWidth() / 2);
                m_items.push_back(
                    {.object = &object, .row = row.get(), .centre = centre, .targetWidth = getPreferredWidth(object)});
            }
        }
    }
}

// Each line or box gives two items, which may go to different columns and so stretch or shrink it.
// Lines are added before boxes, which matters for the order of items at the same position.
void Arranger::collectEnds()
{
    for (const bool lines : {true, false}) {
        for (RDReportObject* object : getObjectsOf(m_report.getSections())) {
            if (!(lines ? isA<RDLineObject>(*object) : isA<RDBoxObject>(*object)))
                continue;
            const Twips end = static_cast<const RDDrawingObject*>(object)->endPoint.x;
            m_items.push_back({.object = object, .kind = Item::Kind::start, .centre = object->getPosition().x});
            m_items.push_back({.object = object, .kind = Item::Kind::end, .centre = end});
        }
    }
}

// --- Columns

void Arranger::makeColumns()
{
    // The items are already sorted, so the columns come out from left to right.
    for (Item& item : m_items) {
        if (item.row && item.row == m_mainRow)
            m_columns.push_back({.anchor = &item, .width = item.targetWidth});
    }
    // Objects of the main row pass through here too and find their own column at distance 0. With
    // columns centred at 1000 and 2000, two objects of one row at 1100 and 1300 go to the first
    // and the second column, though both are nearer to the first.
    for (Item& item : m_items) {
        Column* nearest = nullptr;
        std::int64_t leastDistance = 0;
        for (Column& column : m_columns) {
            const std::int64_t distance = std::abs(std::int64_t {column.anchor->centre} - item.centre);
            if ((!nearest || distance < leastDistance) && column.accepts(item)) {
                nearest = &column;
                leastDistance = distance;
            }
        }
        if (nearest)
            nearest->members.push_back(&item);
    }
}

static std::int64_t getTotalWidth(const std::vector<Column>& columns)
{
    std::int64_t total = 0;
    for (const Column& column : columns)
        total += column.width;
    return total;
}

// Columns grow moderately into free space, and shrink as far as they must.
void Arranger::scaleColumns(std::int64_t room)
{
    constexpr double filled = 0.8, mostGrowth = 1.5;
    const std::int64_t gaps = static_cast<std::int64_t>(m_columns.size()) * gap;
    const std::int64_t widths = getTotalWidth(m_columns);
    double factor = 1;
    // With room for 10000, gaps of 480 and widths of 5520, the factor is 8000 / 6000, about 1.33.
    // Very narrow columns stop at 1.5.
    if (gaps + widths < room)
        factor = std::min(filled * static_cast<double>(room) / static_cast<double>(gaps + widths), mostGrowth);
    else // with more columns than there is space for gaps, they run over the margin
        factor = static_cast<double>(room > gaps ? room - gaps : gaps) / static_cast<double>(widths);
    const bool isTooWide = gaps + widths > room;
    // Columns that fill between 80 and 100 percent of the room get a factor of at most 1 and keep
    // their widths.
    if (!isTooWide && factor <= 1)
        return;
    for (Column& column : m_columns)
        column.width = static_cast<std::int64_t>(static_cast<double>(column.width) * factor);
}

bool Arranger::layOutColumns(RDArrangement arrangement)
{
    const RDSection* details = nullptr; // the last section of them
    for (RDSection* section : m_report.getSections()) {
        if (section->getAreaPair().getKind() == RDAreaPairKind::detail)
            details = section;
    }
    // This also rules out an empty list of columns, on which alignLoneObjects relies when it takes
    // the first and the last.
    if (!details || getTotalWidth(m_columns) == 0)
        return false;
    constexpr std::int64_t widePage = 17280, smallestMargin = 60;
    const std::int64_t room = std::int64_t {details->getWidth()} - gap;
    scaleColumns(room);

    std::int64_t left = 0;
    if (arrangement != RDArrangement::left) {
        left = room - static_cast<std::int64_t>(m_columns.size()) * gap - getTotalWidth(m_columns);
        // Anything but left and right is centred, also asTheyAre. A free space of 2160 puts the
        // first column at 1080.
        if (arrangement != RDArrangement::right)
            left /= 2;
    }
    // On a very wide section the arrangement is ignored and the columns start at the left.
    if (room > widePage)
        left = gap;
    // Columns that run over the room would give a negative start. The margin is half a gap, so an
    // end to the left of the first column still lands at 0 or more.
    left = std::max(left, smallestMargin);

    for (Column& column : m_columns) {
        column.left = left;
        left += column.width + gap;
        for (Item* item : column.members) {
            if (item->kind == Item::Kind::object) {
                item->targetLeft = toTwips(column.left);
                // Ends move to the middle of the gap on their side of the anchor's centre. A
                // column at 1080 with a width of 1840 sends them to 1020 or 2980.
                item->targetWidth = toTwips(column.width);
            } else if (item->centre < column.anchor->centre) {
                item->targetLeft = toTwips(column.left - gap / 2);
            } else {
                item->targetLeft = toTwips(column.left + column.width + gap / 2);
            }
        }
    }
    return true;
}

// Needs columns that are laid out, since it aligns within their whole extent. It moves objects
// directly, as they were never collected as items.
void Arranger::alignLoneObjects(bool inHeader, RDArrangement arrangement)
{
    if (arrangement == RDArrangement::asTheyAre)
        return;
    const RDSection* nearest = nullptr; // to the body of the page
    for (RDSection* section : m_report.getSections()) {
        // For the header the last section is kept, for the footer the first.
        if (section->getAreaPair().getKind() == RDAreaPairKind::page && section->isHeader() == inHeader
            && (inHeader || !nearest))
            nearest = section;
    }
    if (!nearest)
        return;
    const std::int64_t left = m_columns.front().left;
    const std::int64_t width = m_columns.back().left + m_columns.back().width - left;
    for (const std::unique_ptr<RDGuideline>& row : getRows(*nearest)) {
        if (!isAlignedAlone(*row))
            continue;
        RDReportObject& object = row->getConnections().front()->object;
        // An extent of 7720 and an object of 1720 leave 6000, so a centred object starts 3000 from
        // the left. A wider object starts at the left edge of the columns.
        std::int64_t free = std::max<std::int64_t>(width - object.getWidth(), 0);
        if (arrangement == RDArrangement::centred)
            free /= 2;
        else if (arrangement != RDArrangement::right)
            free = 0;
        object.setLeft(toTwips(left + free));
    }
}

// --- Objects take their new places

// What lies wholly beside the middle of its column gets one place for both ends, and keeps its width.
static void moveEnds(RDDrawingObject& object, Twips left, Twips right)
{
    // Taken before setLeft, which changes the position that it is computed from.
    const std::int64_t width = std::int64_t {object.endPoint.x} - object.getPosition().x;
    object.setLeft(left);
    // The right side of one column and the left side of the next share the same gap middle, so a
    // box between two columns also keeps its width.
    object.endPoint.x = left == right ? toTwips(left + width) : right;
    object.setWidth(toTwips(std::int64_t {object.endPoint.x} - left));
}

void Arranger::applyTargets()
{
    // The start of a line or box needs the target of its end as well, so the ends are gathered in
    // a pass of their own.
    std::unordered_map<const RDReportObject*, Twips> rightEnds;
    for (const Item& item : m_items) {
        if (item.kind == Item::Kind::end)
            rightEnds[item.object] = item.targetLeft;
    }
    for (const Item& item : m_items) {
        if (item.kind == Item::Kind::object) {
            item.object->setWidth(item.targetWidth);
            item.object->setLeft(item.targetLeft);
        } else if (item.kind == Item::Kind::start) {
            moveEnds(static_cast<RDDrawingObject&>(*item.object), item.targetLeft, rightEnds[item.object]);
        }
    }
}

// Runs after the objects have moved, because attachIfAligned compares their new places with the
// guideline.
void Arranger::attachToGuidelines()
{
    for (const Column& column : m_columns) {
        RDGuideline& guideline = m_report.getRuler().getOrAddGuidelineAt(toTwips(column.left));
        for (const Item* item : column.members) {
            auto isAttached = [&](const RDGuidelineConnection* connection) {
                return &connection->guideline == &guideline;
            };
            // Both ends of a line may belong to the same column, so its object can come up twice;
            // it must not be connected twice.
            if (std::ranges::none_of(item->object->getConnections(), isAttached))
                item->object->attachIfAligned(guideline);
        }
    }
}

// Returns false only when no objects were collected. When no columns can be formed it returns
// true, with nothing moved.
bool Arranger::run(RDArrangement pageHeader, RDArrangement pageFooter, RDArrangement columns)
{
    collectObjects();
    if (m_items.empty())
        return false;
    collectEnds();
    // From left to right. Objects at the same position are ordered from front to back.
    std::ranges::reverse(m_items);
    // The sort is stable, so items at the same position keep the reversed order of collection. It
    // has to come before makeColumns, which takes pointers to the items.
    std::ranges::stable_sort(m_items, {}, &Item::centre);
    makeColumns();
    if (!layOutColumns(columns))
        return true;
    alignLoneObjects(true, pageHeader);
    alignLoneObjects(false, pageFooter);
    applyTargets();
    attachToGuidelines();
    return true;
}

bool arrangeObjects(
    RDReportDefinition& report, RDArrangement pageHeader, RDArrangement pageFooter, RDArrangement columns)
{
    return Arranger(report).run(pageHeader, pageFooter, columns);
}
