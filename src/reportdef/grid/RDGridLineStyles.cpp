/*
 * Keeps the look of a grid's lines, and derives from one constant table how kinds belong together.
 * The table gives the direction of a kind, its family, and its counterpart when rows and columns
 * swap. Width is a matter of the family, so setting it reaches the related kinds, whereas colour
 * and visibility are set per kind, apart from the paired inner lines of a label area. The stored
 * form is a count, that many styles and an end mark, read back in the same order.
 */
#include "reportdef/grid/RDGridLineStyles.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "messages/ktlib.h"

namespace {

constexpr std::uint16_t lineRecordVersion = 0x0700;

// Related kinds belong to one family, which is named after one of them.
struct LineRow {
    bool isHorizontal;
    RDGridLine family;
    RDGridLine pivotPartner;
};

// The number of the kind is the index, so the rows must stay in the order of the enumeration.
// Partners are mutual: rowLabelsTop (2) names columnLabelsLeft (10), which names rowLabelsTop. A
// new kind needs a partner that points back.
const LineRow& rowOf(RDGridLine kind)
{
    using enum RDGridLine;
    static constexpr LineRow rows[gridLineCount] = {
        {false, rowLabelsVertical, columnLabelsHorizontal}, // rowLabelsVertical
        {true, cellsHorizontal, columnLabelsVertical}, // rowLabelsHorizontal
        {true, rowLabelsTop, columnLabelsLeft}, // rowLabelsTop
        {true, cellsBottom, columnLabelsRight}, // rowLabelsBottom
        {false, rowLabelsLeft, columnLabelsTop}, // rowLabelsLeft
        {false, rowLabelsRight, columnLabelsBottom}, // rowLabelsRight
        {false, cellsVertical, rowLabelsHorizontal}, // columnLabelsVertical
        {true, columnLabelsHorizontal, rowLabelsVertical}, // columnLabelsHorizontal
        {true, columnLabelsTop, rowLabelsLeft}, // columnLabelsTop
        {true, rowLabelsTop, rowLabelsRight}, // columnLabelsBottom
        {false, rowLabelsRight, rowLabelsTop}, // columnLabelsLeft
        {false, cellsRight, rowLabelsBottom}, // columnLabelsRight
        {false, cellsVertical, cellsHorizontal}, // cellsVertical
        {true, cellsHorizontal, cellsVertical}, // cellsHorizontal
        {true, cellsBottom, cellsRight}, // cellsBottom
        {false, cellsRight, cellsBottom}, // cellsRight
        {false, cellsVertical, totalRowInCells}, // totalColumnInCells
        {false, cellsVertical, totalRowInLabels}, // totalColumnInLabels
        {true, cellsHorizontal, totalColumnInCells}, // totalRowInCells
        {true, cellsHorizontal, totalColumnInLabels}, // totalRowInLabels
    };
    return rows[static_cast<std::size_t>(kind)];
}

constexpr auto firstTotalLine = static_cast<std::size_t>(RDGridLine::totalColumnInCells);

// A kind is related to itself too. columnLabelsBottom is related to rowLabelsTop, since both have
// rowLabelsTop as their family.
bool isRelated(RDGridLine kind, std::size_t other)
{
    return rowOf(static_cast<RDGridLine>(other)).family == rowOf(kind).family;
}

struct ListRecord {
    std::uint16_t count = firstTotalLine; // older files have no count, and no lines beside the grand totals

    static KTRecordLayout getLayout(KTRecordType stopType = {})
    {
        static constexpr KTRecordField fields[] = {stored<&ListRecord::count>("count")};
        return {RecordType::gridLineStyles, lineRecordVersion, 1, fields, {}, {}, stopType};
    }
};

KTRecordLayout getEndLayout(KTRecordType stopType = {})
{
    return {.type = RecordType::endOfGridLineStyles, .version = lineRecordVersion, .level = 0, .stopType = stopType};
}

} // namespace

bool isHorizontal(RDGridLine kind) { return rowOf(kind).isHorizontal; }

RDGridLine forAxis(RDGridAxis axis, RDGridLine ofRows)
{
    return axis == RDGridAxis::rows ? ofRows : rowOf(ofRows).pivotPartner;
}

KTRecordLayout RDGridLineStyle::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&RDGridLineStyle::width>("width"),
        stored<&RDGridLineStyle::lineStyle>("lineStyle"),
        stored<&RDGridLineStyle::colour>("colour"),
        stored<&RDGridLineStyle::isDrawn>("isDrawn"),
    };
    return {RecordType::gridLineStyle, lineRecordVersion, 1, fields};
}

KTCode RDGridLineStyle::storeShort(KTRecordArchive& archive) const
{
    static constexpr KTRecordField fields[] = {
        stored<&RDGridLineStyle::lineStyle>("lineStyle"),
        stored<&RDGridLineStyle::colour>("colour"),
    };
    return storeRecord(archive, {PageRecordType::gridLineStyle, 0x0550, 1, fields}, this);
}

RDGridLineStyles::RDGridLineStyles()
{
    for (RDGridLineStyle& style : std::span(m_styles).subspan(firstTotalLine))
        style.isDrawn = false;
}

Twips RDGridLineStyles::getEffectiveWidth(RDGridLine kind) const
{
    // One drawn relative is enough: with cellsVertical hidden and totalColumnInCells drawn,
    // cellsVertical still reports its own width. A result of 0 means either a hairline or a family
    // that is hidden entirely.
    for (std::size_t i = 0; i < gridLineCount; ++i) {
        if (m_styles[i].isDrawn && isRelated(kind, i))
            return getLineStyle(kind).width;
    }
    return 0;
}

void RDGridLineStyles::setWidth(RDGridLine kind, Twips width)
{
    // A width of 500 becomes 360 and a negative one 0. A positive width also turns the whole
    // family into single lines, while 0 leaves the line styles alone.
    width = std::clamp(width, 0, RDGridLineStyle::maxWidth);
    for (std::size_t i = 0; i < gridLineCount; ++i) {
        if (!isRelated(kind, i))
            continue;
        m_styles[i].width = width;
        if (width > 0)
            m_styles[i].lineStyle = vxLSSingleLine;
    }
}

void RDGridLineStyles::setDrawn(RDGridLine kind, bool isDrawn)
{
    using enum RDGridLine;
    at(kind).isDrawn = isDrawn;
    // These pairs go by label area, not by family: hiding rowLabelsHorizontal also hides
    // rowLabelsVertical, but cellsHorizontal stays as it is.
    if (kind == rowLabelsVertical || kind == rowLabelsHorizontal)
        at(rowLabelsVertical).isDrawn = at(rowLabelsHorizontal).isDrawn = isDrawn;
    else if (kind == columnLabelsVertical || kind == columnLabelsHorizontal)
        at(columnLabelsVertical).isDrawn = at(columnLabelsHorizontal).isDrawn = isDrawn;
}

void RDGridLineStyles::transpose()
{
    // Partners swap, so the old values must survive: in place, slot 0 would take the style of slot
    // 7, and slot 7 would then get its own style back.
    const RDGridLineStyles before = *this;
    for (std::size_t i = 0; i < gridLineCount; ++i)
        m_styles[i] = before.getLineStyle(rowOf(static_cast<RDGridLine>(i)).pivotPartner);
}

KTCode RDGridLineStyles::store(KTRecordArchive& archive) const
{
    const ListRecord list {gridLineCount};
    TRY(storeRecord(archive, ListRecord::getLayout(), &list));
    for (const RDGridLineStyle& style : m_styles)
        TRY(storeRecord(archive, style));
    return storeRecord(archive, getEndLayout(), this);
}

KTCode RDGridLineStyles::load(KTRecordArchive& archive, KTRecordType stopType)
{
    using enum RDGridLine;
    ListRecord list;
    if (const KTCode code = loadRecord(archive, ListRecord::getLayout(stopType), &list); code.failed())
        return code == codes::recordNotFound ? success : code;

    KTRecordLayout layout = RDGridLineStyle::layout();
    layout.stopType = stopType;
    // Surplus styles are read and dropped, so that the end mark is the next record after the loop.
    for (std::size_t i = 0; i < list.count; ++i) {
        RDGridLineStyle style;
        TRY(loadRecord(archive, layout, &style));
        style.width = std::clamp(style.width, 0, RDGridLineStyle::maxWidth);
        if (i < gridLineCount)
            m_styles[i] = style;
    }
    static constexpr RDGridLine widthSources[] = {
        cellsVertical, columnLabelsVertical, cellsHorizontal, rowLabelsHorizontal};
    // With a count of 16, kinds 16 to 19 take their widths from the four sources in turn. The
    // check against firstTotalLine keeps the index in range: a count of 15 would reach index 4.
    for (std::size_t i = list.count; list.count >= firstTotalLine && i < gridLineCount; ++i)
        setWidth(static_cast<RDGridLine>(i), at(widthSources[i - list.count]).width);
    return loadRecord(archive, getEndLayout(stopType), this);
}
