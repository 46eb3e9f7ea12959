/*
 * Measures the values and heading names of a whole grid once, and derives from them the widths of
 * its columns and row labels and the rows that must be higher. Values come first and set the
 * column widths; names then widen what they still lack, and what still doesn't fit is noted as
 * needed height. This order matters, since each step measures in the widths that the steps before
 * it left. Later, the rows and column labels of a page get their heights from these notes. Texts
 * are laid out in one layout per thread, so a result has to be read before the next text is laid
 * out.
 */
#include "print/format/grids/PFGridSizes.h"

#include "messages/pages.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/format/grids/PFGridView.h"
#include "print/format/objects/PFFormattedFieldObject.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/text/RDScriptTextLayout.h"

#include <ranges>

using Kind = PFReportObjectInfo::Kind;

namespace {

// A longer word is broken. A longer line is wrapped, and not wider than one of this length.
constexpr Twips widestWord = 2880;
constexpr Twips widestLine = 2160;
constexpr Twips reserve = 30; // for programs that show exports and measure texts a little wider

RDScriptTextLayout& getScratchLayout() // keeps its memory
{
    // The meters and the free functions below share this object within a thread. A reference to it
    // stays valid, but its content is replaced whenever one of them formats another text.
    thread_local RDScriptTextLayout layout;
    return layout;
}

// Measures the names in the headings of pieces that are placed, but not formatted.
class NameMeter {
public:
    // The names that it measures are kept for the pages.
    NameMeter(const PFGridSizes& sizes, RDPerAxis<std::vector<KTString>>* kept = nullptr)
        : m_sizes(sizes)
        , m_kept(kept)
        , m_layout(getScratchLayout())
    {
    }

    // Returns the width that the heading lacks for its longest word. Beside the rows, where it counts only once, names
    // of usual length stay in one line, and longer ones take few. So do the labels of summaries, whose height is that
    // of the values.
    Twips getMissingWidth(const PFGridPiece& piece, const PFGridHeading& heading)
    {
        // With a width of 1000, insets of 40 on both sides and a longest word of 1200, the result
        // is 1200 + 30 + 80 - 1000 = 310.
        const Twips width = piece.getObjectRect(heading).width();
        if (!layOut(heading, width))
            return 0;
        Twips needed = std::min(m_layout.getLongestWordWidth(), widestWord);
        // The layout is wrapped again at the greater width, so that its width tells how long the
        // lines would like to be. Summary labels get 5760 instead of 2160, which in practice
        // leaves them in one line.
        if (heading.node->axis == RDGridAxis::rows) {
            m_layout.reformat(heading.isSummaryLabel() ? 2 * widestWord : widestLine, RDTextWrap::words);
            needed = std::max(needed, m_layout.getWidth());
        }
        return std::max(needed + reserve + heading.shown->insets.left + heading.shown->insets.right - width, 0);
    }

    // Returns the width that the heading lacks to show its name in so many lines, or in as few as a wide one has.
    Twips getMissingForLines(
        const PFGridPiece& piece, const PFGridHeading& heading, std::int32_t lineCount, Twips widest = widestLine)
    {
        const Twips width = piece.getObjectRect(heading).width();
        // A name that layOut() passes over leaves the layout as it was, so its line count must not
        // be read in that case.
        if (!layOut(heading, width) || m_layout.getLineCount() <= lineCount)
            return 0;
        auto countLines = [&](Twips lineWidth) {
            m_layout.reformat(lineWidth, RDTextWrap::words);
            return m_layout.getLineCount();
        };
        // A name that takes five lines even in the widest line can't reach a line count of 1. The
        // search is then for the least width that still gives five lines. If the widest line gives
        // one line and three are allowed, three are enough.
        const std::int32_t fewest = std::max(countLines(widest), lineCount);
        const Twips insets = heading.shown->insets.left + heading.shown->insets.right;
        // The range starts at the present width, since a heading never shrinks here. The minimum
        // keeps its start from lying behind its end, which iota doesn't permit; a heading that is
        // already wide enough gives an empty range.
        const auto widths = std::views::iota(std::min(width - insets, widest), widest);
        // A binary search, which relies on a text never taking more lines when its width grows. It
        // lays the text out about a dozen times instead of once for each of up to 2160 widths.
        const auto needed = std::ranges::partition_point(widths, [&](Twips each) { return countLines(each) > fewest; });
        // The end of the range means that no smaller width is enough, so the widest one is taken.
        return std::max((needed == widths.end() ? widest : *needed) + reserve + insets - width, 0);
    }

    // Returns the height that the lines of the name lack, which can be negative. A name of one usual line has none.
    std::optional<Twips> getMissingHeight(const PFGridPiece& piece, const PFGridHeading& heading)
    {
        const TwipRect rect = piece.getObjectRect(heading);
        // No result means that the name makes no demand, unlike a negative one, which tells how
        // much of the heading's height is left over.
        if (!layOut(heading, rect.width()))
            return {};
        const PFReportObjectInfo& info = *heading.shown;
        // The limit comes from the look that the formulas gave this heading, not from the design,
        // so a name is not given more height than it may fill.
        const std::int32_t maxLines = info.kind == Kind::field
            ? m_sizes.getLook(heading).fieldFormat->string.maxNumberOfLines
            : static_cast<const RDTextObject&>(info.reportObject).getMaxNumberOfLines();
        const Twips lines = m_layout.fitLines(0, RDScriptTextLayout::Fit::anyHeight, 0, maxLines).height;
        return lines + info.insets.top + info.insets.bottom - rect.height();
    }

    // Returns whether the name fits in one line even if only the heading's narrowest column is on a page.
    bool isAlwaysOneLine(const PFGridPiece& piece, const PFGridHeading& heading)
    {
        Twips width = piece.getObjectRect(heading).width();
        // A page may break between the columns of a heading. Over columns of 1000, 700 and 1000
        // without lines between them, an object of 2620 is tested with 2620 - (2700 - 700) = 620.
        if (heading.node->axis == RDGridAxis::columns) {
            Twips narrowest = heading.along.getLength();
            for (std::size_t column = heading.firstStrip; column <= heading.lastStrip; ++column)
                narrowest = std::min(narrowest, piece.getStrips(RDGridAxis::columns)[column].along.getLength());
            width -= heading.along.getLength() - narrowest;
        }
        // Headings without a name and rotated ones count as fitting too, since layOut() passes
        // over them.
        return !layOut(heading, width);
    }

private:
    // Returns false if there is no name, or if it takes one line in that width, and formulas don't make this higher.
    bool layOut(const PFGridHeading& heading, Twips width)
    {
        const PFReportObjectInfo* info = heading.shown;
        if (!info)
            return false;
        const PFObjectLook& look = m_sizes.getLook(heading);
        // Rotated names are left out of all measuring, so they neither widen nor heighten
        // anything.
        if (look.format->textRotation != 0)
            return false;
        const Twips lineWidth = width - info->insets.left - info->insets.right;
        if (info->kind == Kind::text) {
            if (info->constantLayout && info->constantLayout->getLineCount() == 1 && width >= info->rect.width())
                return false; // as on an earlier page
            m_layout.format(static_cast<const RDTextObject&>(info->reportObject).getContent(), lineWidth);
            return m_layout.getLineCount() > 1;
        }
        // The view below refers either to the kept string or to this local one, so the name is
        // moved only when there is a place to keep it. Both live until the layout is done.
        KTString name = m_sizes.getName(*heading.node);
        const std::u16string_view shown = getShownText(
            *info, look, m_kept ? (*m_kept)[heading.node->axis][heading.node->index] = std::move(name) : name);
        const LogicalFont* font = look.fontColour->font;
        const LogicalFont* designed = info->designedLook.fontColour->font;
        // A font that a formula made higher than the designed one may need more height even for a
        // single line. Such a name is therefore reported as if it were long.
        const bool isHigher =
            font != designed && font && designed && !shown.empty() && font->getHeight() > designed->getHeight();
        if (!isHigher && takesOneLine(*info, look, shown, width))
            return false;
        // From here on the layout holds this name in its present width, which the callers rely on
        // when they read it or wrap it again.
        layOutFieldText(m_layout, shown, lineWidth, *info, look);
        return isHigher || m_layout.getLineCount() > 1;
    }

    // Supplies the looks and names, so the looks must have been evaluated before a meter is used.
    const PFGridSizes& m_sizes;
    // Null for the meters that come after fitNames(), which find the names that it kept through
    // getName().
    RDPerAxis<std::vector<KTString>>* m_kept;
    // Shared with the rest of the thread: a caller takes its numbers from it before it measures
    // another heading.
    RDScriptTextLayout& m_layout;
};

std::vector<PFGridSlot> makeSlots(const PFGridInfo& info, const PFGridView& view, RDGridAxis axis)
{
    std::vector<PFGridSlot> slots;
    slots.reserve(view.getShown(axis).size());
    // The slots are in the order in which the nodes are shown and start with the designed length
    // of their level. The index of a slot is therefore also that of its strip in a piece made of
    // all slots.
    for (const DSGridHeaderNode* node : view.getShown(axis))
        slots.push_back({node, info.axes[axis].levels[node->level].length});
    return slots;
}

Twips getNeededWidth(const PFReportObjectInfo& info, std::u16string_view text)
{
    const Twips inOneLine = info.designedLook.fontColour->font->getWidth(text);
    // The quick way for the usual short text. A line break forces the layout, since the width of
    // the whole text would count its lines one after the other.
    if (inOneLine <= widestLine && text.find_first_of(u"\r\n") == text.npos)
        return inOneLine;
    RDScriptTextLayout& layout = getScratchLayout();
    layOutFieldText(layout, text, widestLine, info, info.designedLook);
    // A text is wrapped at 2160, but a word of 2500 still gets its 2500, and one of 4000 gets 2880
    // and is broken.
    return std::max(std::min(layout.getLongestWordWidth(), widestWord), layout.getWidth());
}

Twips getNeededWidth(const PFReportObjectInfo& info, RDValueType type, const void* value)
{
    const LogicalFont& font = *info.designedLook.fontColour->font;
    const RDFieldFormatInstance& format = *info.designedLook.fieldFormat;
    // The font is used without a test from here on, so callers have to ask isMeasured() first.
    if (isTextType(type))
        return getNeededWidth(info, textOfValue(value));
    if (!isNumericType(type))
        return measureWidestValue(type, 0, format, font); // so that the columns of a page are alike
    PFFormattedValue formatted(PFValueLayout {.alignment = vxRightAlign});
    // A value that can't be formatted asks for no room, and the error is not passed on from here.
    if (formatted.format(type, value, format).failed())
        return 0;
    const PFValueParts parts = formatted.getParts();
    Twips needed = font.getWidth(parts.mainText);
    // Signs, currency symbols and the like are separate parts beside the digits, so their widths
    // are added to that of the main text.
    for (const auto& side : {parts.fixedLeading, parts.floatingLeading, parts.floatingTrailing, parts.fixedTrailing})
        needed += font.getWidth(side.layout);
    return needed;
}

bool isMeasured(const PFReportObjectInfo& info)
{
    // Without a font there is nothing to measure with, and a display string replaces the value,
    // whose own width then tells nothing.
    const PFObjectLook& look = info.designedLook;
    return look.fontColour->font && look.format->textRotation == 0 && !showsDisplayString(info);
}

// Returns the width that the object lacks to show the value whole; it is negative if there is room to spare. Where
// formulas decide about the look, there never is, since they may ask for more room than the design.
Twips getMissingWidth(const PFReportObjectInfo& info, RDValueType type, const void* value)
{
    // Zero keeps the designed width: such an object neither widens its column nor lets it get
    // narrower.
    if (!isMeasured(info))
        return 0;
    const Twips missing =
        getNeededWidth(info, type, value) + reserve + info.insets.left + info.insets.right - info.rect.width();
    return info.hasConditionFormulas ? std::max(missing, 0) : missing;
}

bool needsSameRoom(const PFObjectLook& a, const PFObjectLook& b)
{
    auto room = [](const PFObjectLook& look) {
        // Looks that differ in other respects, such as colour, count as equal, because measuring
        // gives the same result for them.
        return std::tie(look.fontColour->font, look.fieldFormat, look.format->textRotation, look.format->displayString);
    };
    return room(a) == room(b);
}

// Those that are stretched over several lanes or columns come last, since they need less when these have grown.
template <typename IsStretched, typename Handle>
void visitStretchedLast(std::span<const PFGridHeading> headings, IsStretched isStretched, Handle handle)
{
    // Two passes over the same headings keep their order within each kind. The handler changes the
    // growth as it goes, so the second pass already sees what the first one added.
    for (const bool ofStretched : {false, true}) {
        for (const PFGridHeading& heading : headings) {
            if (isStretched(heading) == ofStretched)
                handle(heading);
        }
    }
}
bool coversLanes(const PFGridHeading& heading) { return heading.lane.firstNumber != heading.lane.lastNumber; }
bool coversStrips(const PFGridHeading& heading) { return heading.firstStrip != heading.lastStrip; }

} // namespace

KTResult<std::shared_ptr<const PFGridSizes>> PFGridSizes::create(
    const PFGridInfo& info, std::shared_ptr<const PFGridView> view, DSDataContext& context, RDGridLength pageWidth)
{
    // The object is filled while it can still be changed, and is handed out as const only when the
    // measuring succeeded.
    const std::shared_ptr<PFGridSizes> sizes(new PFGridSizes(std::move(view)));
    TRY(sizes->measure(info, context, pageWidth));
    return std::shared_ptr<const PFGridSizes>(sizes);
}

KTCode PFGridSizes::measure(const PFGridInfo& info, DSDataContext& context, RDGridLength pageWidth)
{
    // The columns start with their designed lengths, which the steps below change. The rows keep
    // theirs here, as their heights depend on the page.
    m_columns = makeSlots(info, *m_view, RDGridAxis::columns);
    const std::vector<PFGridSlot> rows = makeSlots(info, *m_view, RDGridAxis::rows);
    if (rows.empty() || m_columns.empty())
        return success;
    // The names are found by the index of their node, so there is a place for each node of the
    // grid, including those that are not shown.
    for (const RDGridAxis axis : bothAxes)
        m_names[axis].resize(m_view->getGrid().getNNodes(axis));
    // Must come before any name is measured, since the meters ask getLook() for the font and the
    // format.
    if (info.hasConditionFormulas)
        TRY(evaluateLooks(PFGridPiece(info, {}, {rows, m_columns}, PFGridPiece::RowLabels::shown), context));
    // Stays empty unless a cross-tab fits its names, and with it the attempt to use narrow columns
    // is skipped.
    std::vector<PFGridSlot> narrow;
    if (info.object.fitsNames && isA<RDCrossTabObject>(info.object)) {
        narrow = fitValues(info);
    } else if (info.object.fitsNames) {
        // The cells of an OLAP grid are read when they are needed. Of a very large one, rows throughout it tell how
        // large its numbers are.
        constexpr std::size_t measuredCells = 200'000;
        std::vector<const DSGridHeaderNode*> measured;
        // With 50,000 rows and 40 columns, the step is 2,000,000 / 200,000 + 1 = 11, so 4546 rows
        // with 181,840 cells are read. Below 200,000 cells the step is 1 and no row is left out.
        for (std::size_t row = 0; row < rows.size(); row += rows.size() * m_columns.size() / measuredCells + 1)
            measured.push_back(rows[row].node);
        // The cells have to be there before fitValues() visits them. Its narrow columns are
        // dropped here, so the columns of an OLAP grid can only grow.
        TRY(m_view->readCells(measured));
        fitValues(info);
    }
    fitNames(info, rows);
    // Columns get narrow if they then fit on the page. For those of texts, fewer pages are enough.
    const bool showsTexts = std::ranges::any_of(m_view->getGrid().getValueTypes(), &isTextType);
    // With numbers, narrow columns are used only if the grid then stays below one page width. With
    // texts, a grid of 25,000 on pages of 10,000 fills two pages, and narrow columns are used if
    // it gets below 20,000.
    if (!narrow.empty() && pageWidth > 0 && getWidth(info) >= pageWidth) {
        const RDGridLength fullPages = showsTexts ? getWidth(info) / pageWidth : 1;
        const bool hadLongNames = m_hasLongNames;
        // After the swap, the variable holds the wide columns, so that they can be put back.
        std::swap(m_columns, narrow);
        // The names are fitted again, as they may not fit in the narrower columns. This can widen
        // the columns, so the test is repeated below.
        if (getWidth(info) / pageWidth < fullPages)
            fitNames(info, rows);
        if (getWidth(info) / pageWidth >= fullPages) {
            m_columns = std::move(narrow);
            // The second fitNames() has overwritten this for the narrow columns, so it has to go
            // back together with the widths.
            m_hasLongNames = hadLongNames;
        }
    }
    if (m_hasLongNames && info.object.fitsNames && isA<RDCrossTabObject>(info.object))
        useRoomForNames(info, rows, pageWidth);
    // A new piece is needed, because the heights depend on the final widths of the columns and of
    // the row labels.
    if (m_hasLongNames)
        findTallNames(PFGridPiece(info, {}, {rows, m_columns}, PFGridPiece::RowLabels::shown, {m_rowLabelGrowth, {}}));
    // Comes after the last change to the columns, since the number of lines of a text depends on
    // their width.
    if (isA<RDCrossTabObject>(info.object) && showsTexts)
        findTallValues(info);
    return success;
}

RDGridLength PFGridSizes::getWidth(const PFGridInfo& info) const
{
    // The last column is followed by the end line instead of one between columns. With labels of
    // 1500, three columns of 1000, lines of 20 between them and one of 50 at the end, this is 1500
    // + 30 + 3 * 1020 = 4590.
    const PFGridInfo::Lines& lines = info.axes.columns.lines;
    RDGridLength width = RDGridLength {info.axes.rows.labelExtent} + m_rowLabelGrowth.getTotal()
        + std::max(lines.between, lines.end) - lines.between;
    for (const PFGridSlot& column : m_columns)
        width += RDGridLength {column.length} + lines.between;
    return width;
}

// Widens the columns whose values need it. Returns them with no more room than their values need.
std::vector<PFGridSlot> PFGridSizes::fitValues(const PFGridInfo& info)
{
    // Of all numbers that a column shows in one format, only the least and the greatest are measured.
    struct Extremes {
        // Null until the first value is seen. The pointers lead to the values in the cells and are
        // not copies.
        const void* least = nullptr;
        const void* greatest = nullptr; // of texts, the widest
        double leastSize = 0;
        double greatestSize = 0;
    };
    const DSValueGrid& grid = m_view->getGrid();
    const std::span<const RDValueType> types = grid.getValueTypes();
    const std::size_t levelCount = info.axes.rows.levels.size();
    // One flat array by column, level of the row and value. The level counts because rows of
    // different levels can show the same value in different objects.
    std::vector<Extremes> extremes(grid.getNColumns() * levelCount * types.size());
    auto getExtremes = [&](std::size_t column, std::size_t rowLevel) {
        return std::span(extremes).subspan((column * levelCount + rowLevel) * types.size(), types.size());
    };
    visitValues(info, [&](const DSGridCell& cell, std::size_t k, const PFReportObjectInfo& shown, const void* value) {
        Extremes& known = getExtremes(cell.getColumnNode().index, cell.getRowNode().level)[k];
        // Values that are neither numbers nor measured texts have size 0, so the first one stands
        // for all of them. Their width depends on the type alone.
        const double size = isNumericType(types[k])     ? valueToDouble(types[k], value)
            : isTextType(types[k]) && isMeasured(shown) ? getNeededWidth(shown, textOfValue(value))
                                                        : 0;
        // The least number is kept too, since its sign can make it wider than the greatest: -1000
        // needs more than 999.
        if (!known.least || size < known.leastSize)
            std::tie(known.least, known.leastSize) = std::pair(value, size);
        if (!known.greatest || size > known.greatestSize)
            std::tie(known.greatest, known.greatestSize) = std::pair(value, size);
    });

    std::vector<PFGridSlot> narrow = m_columns;
    for (std::size_t i = 0; i < m_columns.size(); ++i) {
        const DSGridHeaderNode& column = *m_columns[i].node;
        std::optional<Twips> growth;
        for (std::size_t level = 0; level < levelCount; ++level) {
            const auto objects = info.getCell(level, column.level);
            for (std::size_t k = 0; k < std::min(objects.size(), types.size()); ++k) {
                const Extremes& known = getExtremes(column.index, level)[k];
                // Starts as if the whole object were to spare, so a column without values gives up
                // the width of its objects in the narrow version.
                Twips missing = -objects[k].info.rect.width();
                for (const void* value : {known.least, known.greatest})
                    missing = value ? std::max(missing, getMissingWidth(objects[k].info, types[k], value)) : missing;
                // The neediest object decides for the column. Starting without a value lets the
                // result stay negative if every object has room to spare.
                growth = std::max(growth.value_or(missing), missing);
            }
        }
        // The values beside each other share the column evenly, so if one of three lacks 100, the
        // column has to grow by 300.
        if (info.areSummariesSideBySide)
            growth = growth.value_or(0) * static_cast<Twips>(types.size());
        // An object that could spare 300 takes a column of 1100 to 800 here, while the column
        // itself stays at 1100. One that lacks 200 takes both to 1300.
        narrow[i].length += growth.value_or(0);
        m_columns[i].length = std::max(m_columns[i].length, narrow[i].length);
    }
    return narrow;
}

// Calls the function for each value that is shown: with its cell, its index there, its object and its bytes.
template <typename Handle>
void PFGridSizes::visitValues(const PFGridInfo& info, Handle handle) const
{
    const DSValueGrid& grid = m_view->getGrid();
    // By the index of the column's node; null marks a column that is not shown, whose cells are
    // skipped.
    std::vector<const DSGridHeaderNode*> shown(grid.getNColumns());
    for (const PFGridSlot& column : m_columns)
        shown[column.node->index] = column.node;
    for (const DSGridHeaderNode* row : m_view->getShown(RDGridAxis::rows)) {
        for (const std::uint16_t column : grid.getFilledColumns(*row)) {
            if (!shown[column])
                continue;
            const DSGridCell cell = grid.getCell(*row, *shown[column]);
            const auto objects = info.getCell(row->level, shown[column]->level);
            // A cell may have fewer objects than the grid has values, or the other way round, so
            // the shorter of the two counts.
            for (std::size_t k = 0; k < std::min(objects.size(), grid.getValueTypes().size()); ++k) {
                if (const void* value = cell.getValue(k))
                    handle(cell, k, objects[k].info, value);
            }
        }
    }
}

// Finds the rows with texts that take several lines in their columns.
void PFGridSizes::findTallValues(const PFGridInfo& info)
{
    // The difference from the design, which is negative for a column that was made narrow.
    std::vector<Twips> growthOfColumns(m_view->getGrid().getNColumns());
    for (const PFGridSlot& column : m_columns)
        growthOfColumns[column.node->index] = column.length - info.axes.columns.levels[column.node->level].length;
    const std::size_t count = info.areSummariesSideBySide ? m_view->getGrid().getValueTypes().size() : 1;
    visitValues(info, [&](const DSGridCell& cell, std::size_t k, const PFReportObjectInfo& shown, const void* value) {
        if (!isTextType(m_view->getGrid().getValueTypes()[k]))
            return;
        const std::u16string_view text = getShownText(shown, shown.designedLook, textOfValue(value));
        // Reverses the multiplication in fitValues(): the object gets its share of what the column
        // gained or lost.
        const Twips width = shown.rect.width() + divideGrowth(growthOfColumns[cell.getColumnNode().index], count);
        if (takesOneLine(shown, shown.designedLook, text, width))
            return;
        RDScriptTextLayout& layout = getScratchLayout();
        layOutFieldText(layout, text, width - shown.insets.left - shown.insets.right, shown, shown.designedLook);
        const std::int32_t maxLines = shown.designedLook.fieldFormat->string.maxNumberOfLines;
        const Twips missing = layout.fitLines(0, RDScriptTextLayout::Fit::anyHeight, 0, maxLines).height
            + shown.insets.top + shown.insets.bottom - shown.rect.height();
        // Only a real lack is noted, and the row keeps the greatest one of its texts.
        if (missing > 0) {
            Twips& growth = m_growthOfValues[&cell.getRowNode()];
            growth = std::max(growth, missing);
        }
    });
}

void PFGridSizes::fitNames(const PFGridInfo& info, std::span<const PFGridSlot> rows)
{
    // This piece keeps the strips as they are now, while fitWidths() changes the columns. The
    // difference between the two is what has already been gained.
    const PFGridPiece whole(info, {}, {rows, m_columns}, PFGridPiece::RowLabels::shown);
    NameMeter meter(*this, &m_names);
    // The search ends at the first name that is too long, so the names behind it may not be kept
    // yet. For those, getName() asks the grid again.
    m_hasLongNames = std::ranges::any_of(bothAxes, [&](RDGridAxis axis) {
        return !std::ranges::all_of(whole.getHeadings(axis),
            [&](const PFGridHeading& heading) { return meter.isAlwaysOneLine(whole, heading); });
    });
    if (m_hasLongNames && info.object.fitsNames)
        fitWidths(whole);
}

// Names take as few lines as the page has room for: first those of the rows, then those of all columns alike.
void PFGridSizes::useRoomForNames(const PFGridInfo& info, std::span<const PFGridSlot> rows, RDGridLength pageWidth)
{
    const PFGridPiece whole(info, {}, {rows, m_columns}, PFGridPiece::RowLabels::shown);
    NameMeter meter(*this);
    // Can be zero or negative if the grid already fills the page, and then nothing grows.
    RDGridLength room = pageWidth - getWidth(info);
    for (const PFGridHeading& heading : whole.getHeadings(RDGridAxis::rows)) {
        // The growth is tried on a copy, since only the total shows what a name really costs: a
        // lane that grew for an earlier name may already be wide enough.
        PFGridLaneGrowth growth = m_rowLabelGrowth;
        if (room > 0 && !coversLanes(heading))
            growth.makeRoom(heading.lane, meter.getMissingForLines(whole, heading, 1, 2 * widestLine));
        const Twips used = growth.getTotal() - m_rowLabelGrowth.getTotal();
        // A name that asks for too much is passed over, and a later one that asks for less can
        // still get the room.
        if (used > 0 && used <= room) {
            m_rowLabelGrowth = std::move(growth);
            room -= used;
        }
    }
    constexpr std::int32_t mostLines = 4;
    // One line for each name is tried first, then two, then three. The first count for which all
    // columns together fit is taken, and if none does, the columns stay as they are.
    for (std::int32_t lineCount = 1; lineCount < mostLines && room > 0; ++lineCount) {
        std::vector<PFGridSlot> columns = m_columns;
        RDGridLength used = 0;
        for (const PFGridHeading& heading : whole.getHeadings(RDGridAxis::columns)) {
            const Twips missing = coversStrips(heading) ? 0 : meter.getMissingForLines(whole, heading, lineCount);
            Twips& length = columns[heading.firstStrip].length;
            // Several headings can start at the same column, which grows by the greatest need and
            // not by the sum. Needs of 200 and then 300 add 200 and 100.
            const Twips growth = std::max(m_columns[heading.firstStrip].length + missing - length, 0);
            length += growth;
            used += growth;
        }
        if (used <= room) {
            m_columns = std::move(columns);
            return;
        }
    }
}

// The formulas run again for the pages, so what they do to variables now is undone.
KTCode PFGridSizes::evaluateLooks(const PFGridPiece& whole, DSDataContext& context)
{
    // Holds the state of the variables before the first formula runs, to which the last line of
    // this method returns.
    auto variables = TRY(context.createFormulaVariable(FLFormulaVariableValueSet::Kind::printing));
    std::shared_ptr<const PFObjectLook> last;
    for (const RDGridAxis axis : bothAxes) {
        for (const PFGridHeading& heading : whole.getHeadings(axis)) {
            if (!heading.shown || !heading.shown->field || !heading.shown->hasConditionFormulas)
                continue;
            const PFGridHeadingValue value(m_view->getGrid(), *heading.node, getName(*heading.node));
            auto look = TRY_AS(codes::objectFormattingFailed, heading.shown->evaluateLook(context, &value.shown));
            // A look that needs the room of the design isn't stored, because getLook() falls back
            // on the design.
            if (!look || needsSameRoom(*look, heading.shown->designedLook))
                continue;
            // Successive headings often get looks that need the same room. They then share one
            // object, so that a large grid doesn't hold one look for each name.
            if (!last || !needsSameRoom(*look, *last))
                last = std::move(look);
            // The object is part of the key, since a node can have both a name and the label of
            // its total.
            m_looks.emplace(std::pair(heading.node, heading.shown), last);
        }
    }
    return context.prepareFormulaVariables(variables.get());
}

const PFObjectLook& PFGridSizes::getLook(const PFGridHeading& heading) const
{
    const auto found = m_looks.find({heading.node, heading.shown});
    return found == m_looks.end() ? heading.shown->designedLook : *found->second;
}

KTString PFGridSizes::getName(const DSGridHeaderNode& node) const
{
    const std::vector<KTString>& names = m_names[node.axis];
    // An empty entry means that the name was not kept, so the grid is asked for its text.
    return node.index < names.size() && !names[node.index].isEmpty() ? names[node.index]
                                                                     : m_view->getGrid().getHeadingText(node);
}

void PFGridSizes::fitWidths(const PFGridPiece& whole)
{
    NameMeter meter(*this);
    visitStretchedLast(whole.getHeadings(RDGridAxis::rows), coversLanes, [&](const PFGridHeading& heading) {
        m_rowLabelGrowth.makeRoom(heading.lane, meter.getMissingWidth(whole, heading));
    });
    visitStretchedLast(whole.getHeadings(RDGridAxis::columns), coversStrips, [&](const PFGridHeading& heading) {
        const auto columns =
            std::span(m_columns).subspan(heading.firstStrip, heading.lastStrip - heading.firstStrip + 1);
        Twips missing = meter.getMissingWidth(whole, heading);
        // What the columns have grown since the piece was made is no longer missing. This is why
        // headings over single columns are handled first.
        for (std::size_t i = 0; i < columns.size(); ++i)
            missing -=
                columns[i].length - whole.getStrips(RDGridAxis::columns)[heading.firstStrip + i].along.getLength();
        const auto count = static_cast<Twips>(columns.size());
        // The rest is spread evenly and rounded up, so that the sum is never too small. If 400 are
        // missing over three columns, each gets (400 + 2) / 3 = 134. If there is room to spare,
        // nothing is taken away.
        for (PFGridSlot& column : columns)
            column.length += std::max((missing + count - 1) / count, 0);
    });
}

void PFGridSizes::findTallNames(const PFGridPiece& whole)
{
    NameMeter meter(*this);
    for (const PFGridHeading& heading : whole.getHeadings(RDGridAxis::rows)) {
        if (heading.isSummaryLabel()) // whose height is that of its summary
            continue;
        // The whole length that the name needs is stored, not what is missing, because the rows of
        // its group can be divided among pages. Names and total labels are kept apart, as both can
        // belong to the same node.
        if (const std::optional<Twips> missing = meter.getMissingHeight(whole, heading))
            (heading.shown->field ? m_tallNames : m_tallTotalLabels)
                .emplace(heading.node, heading.along.getLength() + *missing);
    }
    m_mayNeedHigherColumnLabels = !std::ranges::all_of(whole.getHeadings(RDGridAxis::columns),
        [&](const PFGridHeading& heading) { return meter.isAlwaysOneLine(whole, heading); });
}

PFGridLaneGrowth PFGridSizes::measureColumnLabels(const PFGridInfo& info, std::span<const Part> parts) const
{
    PFGridLaneGrowth growth;
    if (!m_mayNeedHigherColumnLabels)
        return growth;
    NameMeter meter(*this);
    // A piece needs a row, but its column headings don't depend on which one, so a row without
    // height serves.
    const PFGridSlot anyRow {m_view->getShown(RDGridAxis::rows).front(), 0};
    // One growth is collected over all parts, so that the column labels get the same height in
    // each of them.
    for (const Part& part : parts) {
        const PFGridPiece piece(info, {}, {std::span(&anyRow, 1), part.columns}, PFGridPiece::RowLabels::omitted);
        visitStretchedLast(piece.getHeadings(RDGridAxis::columns), coversLanes, [&](const PFGridHeading& heading) {
            growth.makeRoom(heading.lane, meter.getMissingHeight(piece, heading).value_or(0));
        });
    }
    return growth;
}

Twips PFGridSizes::getNeededLength(const PFGridHeading& heading) const
{
    const TallNames& names = heading.shown && heading.shown->field ? m_tallNames : m_tallTotalLabels;
    // An empty heading has no object and makes no demand, which the result 0 expresses.
    const auto found = heading.shown ? names.find(heading.node) : names.end();
    return found == names.end() ? 0 : found->second;
}

// The last row of a group grows if the group's name needs more than its rows on this page.
void PFGridSizes::fitRows(const PFGridInfo& info, std::vector<PFGridSlot>& rows, RDGridLength height) const
{
    if ((m_tallNames.empty() && m_tallTotalLabels.empty() && m_growthOfValues.empty()) || rows.empty())
        return;
    // With values below each other, each gets the growth of the tallest text, so a growth of 120
    // adds 360 to a row with three values.
    const std::size_t valueCount = info.areSummariesSideBySide ? 1 : m_view->getGrid().getValueTypes().size();
    for (PFGridSlot& row : rows) {
        if (const auto growth = m_growthOfValues.find(row.node); growth != m_growthOfValues.end()) {
            row.growthOfValues = growth->second;
            row.length += growth->second * static_cast<Twips>(valueCount);
        }
    }
    // Made after the rows got the growth of their values. One column is enough, since only the row
    // headings are used.
    const PFGridPiece piece(info, {}, {rows, std::span(m_columns).first(1)}, PFGridPiece::RowLabels::shown);
    const Twips between = info.axes.rows.lines.between;
    std::vector<RDGridLength> leastEnds(rows.size()); // for the names that end with a row
    RDGridLength openEnd = 0; // for all names so far
    RDGridLength place = 0;
    // One pass is enough because the headings come in the order of their first row.
    auto heading = piece.getHeadings(RDGridAxis::rows).begin();
    for (std::size_t i = 0; i < rows.size(); ++i) {
        RDGridLength nextOpenEnd = openEnd;
        for (; heading != piece.getHeadings(RDGridAxis::rows).end() && heading->firstStrip == i; ++heading) {
            const RDGridLength end = place + getNeededLength(*heading);
            // A name that needs 800 over two rows of 300 sets the least end of the second row to
            // 800. That row then gets 500.
            leastEnds[heading->lastStrip] = std::max(leastEnds[heading->lastStrip], end);
            nextOpenEnd = std::max(nextOpenEnd, end);
        }
        const RDGridLength end = std::max(place + rows[i].length, leastEnds[i]);
        // A row also has to leave room for the names that begin with it, even if their group ends
        // further down. Otherwise such a name could be cut off if the page ended after this row.
        if (std::max(end, nextOpenEnd) > height) {
            rows.resize(i);
            break;
        }
        // Taken over only once the row stays, so the names of a row that is dropped don't stretch
        // the one before it.
        openEnd = nextOpenEnd;
        rows[i].length = toTwips(end - place);
        place = end + between;
    }
    // If the group with that name of 800 is cut after its first row of 300, this row grows by 500.
    // The test in the loop has made sure that this end is within the height. Without such a name
    // the addition is 0.
    if (!rows.empty()) // a group goes on, but its name ends here
        rows.back().length += toTwips(std::max<RDGridLength>(openEnd - (place - between), 0));
}
