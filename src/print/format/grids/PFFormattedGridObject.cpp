/*
 * Lays out a grid over the pages it needs and draws, searches and hit-tests the result. format()
 * takes the sizes from the previous page's state or fetches them, and layOutForPage() divides the
 * columns among horizontal pages, takes the rows that fit and builds one PFGridPiece per column
 * part. Rows that are left over continue on the next page through the state given to cut().
 * m_mustMove keeps the verdict of the layout for fitAtPageBreak(). Drawing, searching and
 * hit-testing read m_pieces, so they need a finished layout.
 */
#include "print/format/grids/PFFormattedGridObject.h"

#include "ktlib/base/KTError.h"
#include "ktlib/drawing/KTPort.h"
#include "messages/gridpages.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/format/PFPageStartInfo.h"
#include "print/format/grids/PFGridView.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/grid/RDGridObject.h"

#include <ranges>

// A hairline at the bottom or the right edge has no width of its own, so the grid keeps some room for it.
static Twips getHairlineRoom(const PFGridInfo::Axis& axis)
{
    // An end line of width 0 is a hairline; a wider one is already counted with its own width.
    constexpr Twips room = 20;
    return axis.lines.end == 0 ? room : 0;
}

PFFormattedGridObject::PFFormattedGridObject(const PFReportObjectInfo& info, Look look)
    : PFFormattedReportObject(info, std::move(look))
{
    width = info.rect.width();
    // Built once and kept in the PFReportObjectInfo, so further formatted objects with the same
    // info reuse it.
    if (!info.grid)
        info.grid = std::make_shared<PFGridInfo>(static_cast<const RDGridObject&>(info.reportObject));
}

// --- Formatting

KTCode PFFormattedGridObject::format(PFObjectRequest& request)
{
    // A previous state without more content means that the grid ended on an earlier page, so
    // nothing is left to do.
    const PFFormattedReportObjectState* previous = request.previous.findState(m_info.reportObject);
    if (!isVisible() || (previous && !previous->hasMoreContent))
        return success;
    // Only the beginning of a grid can be deferred; a continuation already has its sizes.
    isDeferred = request.mayDefer && !previous;
    if (isDeferred)
        return success;
    // Continued pages share the sizes of the first one, so the data is fetched once and the
    // columns keep their widths.
    m_sizes = previous ? previous->grid : TRY(fetchSizes(request));
    m_firstRow = previous ? previous->firstRow : 0;
    if (!m_sizes)
        return success;
    if (!getShown(RDGridAxis::rows).empty() && !getShown(RDGridAxis::columns).empty())
        return layOutForPage(request);
    // With no rows or no columns, only the corner between the label areas remains. Clearing
    // m_sizes makes fitAtPageBreak() treat the grid like an ordinary object.
    m_sizes = nullptr;
    width = getGridInfo().axes.rows.labelExtent;
    height = getGridInfo().axes.columns.labelExtent;
    return success;
}

static RDGridLength getPrintableWidth(const RDReportObject& object)
{
    // The main report's page counts, even for a grid that lies in a subreport.
    const RDReportDefinition& main = RDReportDocument::of(*object.getDocument()).getMainReport().getDefinition();
    const PageMargins margins = main.page.getMargins();
    return RDGridLength {main.page.getSize().width} - margins.left - margins.right;
}

KTResult<std::shared_ptr<const PFGridSizes>> PFFormattedGridObject::fetchSizes(const PFObjectRequest& request) const
{
    // Without a view the sizes are null, and format() then succeeds without adding a piece.
    auto view = TRY(PFGridView::fetch(getGridInfo().object, request.context));
    if (!view)
        return nullptr;
    const RDGridLength pageWidth =
        getPrintableWidth(getGridInfo().object) - request.sectionLeft - left - getLook().borderExtents.right;
    return PFGridSizes::create(getGridInfo(), std::move(view), request.context, pageWidth);
}

// m_sizes must not be null; format() checks that before its first call.
std::span<const DSGridHeaderNode* const> PFFormattedGridObject::getShown(RDGridAxis axis) const
{
    return m_sizes->getView().getShown(axis);
}

KTCode PFFormattedGridObject::layOutForPage(PFObjectRequest& request)
{
    // fitAtPageBreak() may run the layout a second time, so the results of the first one are
    // cleared.
    m_pieces.clear();
    continuesOnNextPage = false;
    const std::vector<Part> parts = TRY(divideColumns(request));
    // Needs the column parts, and has to precede the choice of rows because taller column labels
    // leave less space for them.
    PFGridLaneGrowth columnLabels = m_sizes->measureColumnLabels(getGridInfo(), parts);
    std::vector<PFGridSlot> rows = takeFittingRows(request, columnLabels.getTotal());
    if (rows.empty() && beginsPage(request)) { // names that no page can hold are cut
        columnLabels = {};
        rows = takeFittingRows(request, 0);
    }
    const bool isWhole = m_firstRow + rows.size() == getShown(RDGridAxis::rows).size();
    // Repeats the choice of rows as if a whole page height were free below the grid's top.
    auto fitsOnePage = [&] {
        PFObjectRequest onOwnPage = request;
        onOwnPage.bottomLimit = toTwips(RDGridLength {top} + request.pageHeight);
        const std::size_t count = takeFittingRows(onOwnPage, columnLabels.getTotal()).size();
        return m_firstRow + count == getShown(RDGridAxis::rows).size();
    };
    // The grid moves if no row fits, or if it may not be split, is not at the top of a page and
    // would fit on one page whole. A grid too long for one page is split even if canSplit() says
    // no.
    m_mustMove = rows.empty() || (!isWhole && !canSplit() && !beginsPage(request) && fitsOnePage());
    // At the top of a page, moving on would gain nothing and could repeat forever, so this is an
    // error unless the request can get more space.
    if (m_mustMove && beginsPage(request) && !request.mayGetMoreSpace)
        return KTRStoreError(codes::crossTabFormattingFailed);
    if (m_mustMove)
        return success;

    TRY(addPieces(parts, rows, columnLabels, request));
    // The next page starts behind the rows taken here: with m_firstRow 40 and 25 rows taken out of
    // 100, it starts at row 65.
    if (!isWhole)
        cut(request, height, {.hasMoreContent = true, .grid = m_sizes, .firstRow = m_firstRow + rows.size()});
    return success;
}

std::vector<PFGridSlot> PFFormattedGridObject::takeFittingRows(
    const PFObjectRequest& request, Twips growthOfColumnLabels) const
{
    const PFGridInfo& info = getGridInfo();
    const PFGridInfo::Axis& rows = info.axes.rows;
    const auto rest = getShown(RDGridAxis::rows).subspan(m_firstRow);
    // What remains for the rows after border, hairline, column labels and the line behind the last
    // row, for which the wider of the two kinds is reserved.
    const RDGridLength space = RDGridLength {request.bottomLimit} - top - getLook().borderExtents.bottom
        - getHairlineRoom(rows) - info.axes.columns.labelExtent - growthOfColumnLabels
        - std::max(rows.lines.between, rows.lines.end);
    std::vector<PFGridSlot> taken;
    RDGridLength used = 0;
    for (const DSGridHeaderNode* node : rest) {
        const Twips length = rows.levels[node->level].length;
        // With a space of 740, rows of 240 and lines of 10, the third row ends at exactly 740 and
        // is taken; the fourth would need 990.
        if (used + length > space)
            break;
        taken.push_back({node, length});
        used += RDGridLength {length} + rows.lines.between;
    }
    const bool fitsOne = !taken.empty();
    // May remove rows again. If it removes all of them at the top of a page, the first row is
    // taken after all and gets the whole space, so that the grid advances.
    m_sizes->fitRows(info, taken, space);
    if (fitsOne && taken.empty() && beginsPage(request))
        taken.push_back({rest.front(), toTwips(space)});
    return taken;
}

// Here x counts from the left edge of the first horizontal page. A part takes at least one column, even if that reaches
// onto further pages.
KTResult<std::vector<PFFormattedGridObject::Part>> PFFormattedGridObject::divideColumns(
    const PFObjectRequest& request) const
{
    constexpr Twips pieceIndent = 60;
    constexpr RDGridLength farthest = INT32_MAX / 8; // so that sums of a few positions fit
    const PFGridInfo& info = getGridInfo();
    const PFGridInfo::Lines& lines = info.axes.columns.lines;
    const RDGridLength rowLabelExtent =
        RDGridLength {info.axes.rows.labelExtent} + m_sizes->getRowLabelGrowth().getTotal();
    const RDGridLength pageWidth = getPrintableWidth(info.object);
    const Twips border = getLook().borderExtents.right;
    // The loop below divides by the page width and advances by it.
    if (pageWidth < 1)
        return KTRStoreError(codes::crossTabFormattingFailed);

    std::vector<Part> parts;
    RDGridLength x = RDGridLength {request.sectionLeft} + left;
    RDGridLength pageEnd = pageWidth;
    std::span<const PFGridSlot> rest = m_sizes->getColumns();
    const RDGridLength firstLength = rest.empty() ? 0 : rest.front().length;
    const RDGridLength least = rowLabelExtent + firstLength + std::max(lines.between, lines.end) + border;
    // If the first column does not fit beside the row labels here but would on a fresh page, the
    // grid starts there. With a page width of 10000, x 8000 and least 3000, 11000 is too far, so x
    // becomes 10060 and pageEnd 20000.
    if (info.object.style.keepColumnsTogether && x + least >= pageEnd && pieceIndent + least < pageWidth) {
        x = pageEnd + pieceIndent; // where its first column is whole
        pageEnd += pageWidth;
    }
    for (; !rest.empty(); pageEnd += pageWidth) {
        const Twips start = toTwips(x - request.sectionLeft);
        const bool showsLabels = parts.empty() || info.object.style.repeatRowLabels;
        x += showsLabels ? rowLabelExtent : 0;
        std::size_t count = 0;
        for (; count < rest.size(); ++count) {
            const RDGridLength right = x + rest[count].length + std::max(lines.between, lines.end) + border;
            // The first column is taken regardless of its width, so each pass makes progress.
            // Without keepColumnsTogether the loop does not break, and all columns form one part
            // that runs across the pages.
            if (right >= pageEnd && count > 0 && info.object.style.keepColumnsTogether)
                break;
            // Moves the end to that of the page on which the column ends: with a page width of
            // 10000, a right edge at 23500 gives 30000.
            pageEnd = std::max(pageEnd, (right / pageWidth + 1) * pageWidth);
            x += RDGridLength {rest[count].length} + lines.between;
        }
        if (x > farthest)
            return KTRStoreError(codes::crossTabFormattingFailed);
        // The next page would show a line that lies on the edge between them.
        const Twips hairline = parts.empty() ? 0 : getHairlineRoom(info.axes.columns);
        // Shifts a later part left by just as much as its hairline would pass the page end. If x
        // is 19985 and the page ends at 20000, room for 20 passes it by 5, so the part starts 5
        // further left.
        const auto beyond = static_cast<Twips>(std::clamp<RDGridLength>(x + hairline - pageEnd, 0, hairline));
        // The cast relies on RowLabels using 0 for a part without labels and 1 for one with them.
        parts.push_back({start - beyond, rest.first(count), static_cast<PFGridPiece::RowLabels>(showsLabels),
            pageEnd - request.sectionLeft});
        rest = rest.subspan(count);
        x = pageEnd + pieceIndent;
    }
    return parts;
}

// Also sets the size.
KTCode PFFormattedGridObject::addPieces(std::span<const Part> parts, std::span<const PFGridSlot> rows,
    const PFGridLaneGrowth& columnLabels, PFObjectRequest& request)
{
    const PFGridInfo& info = getGridInfo();
    // Formulas may set variables, so they also run while pages are only counted.
    const bool formatsObjects = !request.isCountOnly || info.hasConditionFormulas;
    // Reads the cells of just the rows on this page, before the pieces format their objects.
    if (formatsObjects)
        TRY(m_sizes->getView().readCells(getShown(RDGridAxis::rows).subspan(m_firstRow, rows.size())));
    for (const Part& part : parts) {
        PFGridPiece& piece =
            m_pieces.emplace_back(info, TwipPoint {part.left, top}, PFGridPiece::Slots {rows, part.columns},
                part.rowLabels, RDPerAxis<PFGridLaneGrowth> {m_sizes->getRowLabelGrowth(), columnLabels});
        const TwipRect rect = piece.getRect();
        const RDGridLength right = RDGridLength {rect.right} + getHairlineRoom(info.axes.columns);
        // Set anew for each part, so the last one decides and the width spans from the grid's left
        // edge to that part's right edge. The limit keeps the hairline room and the border within
        // the page.
        width = toTwips(std::min(right, part.pageEnd - getLook().borderExtents.right) - left);
        height = toTwips(RDGridLength {rect.height()} + getHairlineRoom(info.axes.rows));
        if (formatsObjects)
            TRY_AS(codes::crossTabFormattingFailed, piece.formatObjects(*m_sizes, request));
        // After a cancel the remaining parts are left out, and the method still reports success.
        if (request.context.checkCancel())
            break;
    }
    return success;
}

KTResult<bool> PFFormattedGridObject::fitAtPageBreak(PFObjectRequest& request)
{
    if (!m_sizes)
        return PFFormattedReportObject::fitAtPageBreak(request);
    // Another object has moved the end of the page up.
    if (!m_mustMove) {
        // The earlier layout is withdrawn before the rows are chosen again from m_firstRow with
        // the new limit. If the grid had to move anyway, less space cannot change that, so no
        // second layout is needed.
        TRY(withdraw(request));
        TRY(layOutForPage(request));
    }
    return !m_mustMove;
}

// --- The objects inside

std::vector<const PFFormattedReportObject*> PFFormattedGridObject::collectObjects(const RDReportObject* only) const
{
    std::vector<const PFFormattedReportObject*> objects;
    auto add = [&](const PFObjectPtr& object) {
        // Headings and cells may lack an object. A null `only` collects all objects, otherwise
        // just those formatted from that report object.
        if (object && (!only || &object->getReportObject() == only))
            objects.push_back(object.get());
    };
    for (const PFGridPiece& piece : m_pieces) {
        for (const RDGridAxis axis : bothAxes)
            std::ranges::for_each(piece.getHeadings(axis), add, &PFGridHeading::object);
        std::ranges::for_each(piece.getCellObjects(), add, &PFGridPiece::CellObject::object);
    }
    // Objects that isBefore() does not order keep the order of collection: piece by piece,
    // headings ahead of cells.
    std::ranges::stable_sort(objects, [](const auto* a, const auto* b) { return a->isBefore(*b); });
    return objects;
}

// Where objects of a label area overlap, the last one lies on top.
PFFormattedGridObject::Hit PFFormattedGridObject::hitTest(TwipPoint point) const
{
    for (const PFGridPiece& piece : m_pieces) {
        if (!piece.getRect().contains(point))
            continue;
        for (const RDGridAxis axis : bothAxes) {
            for (const PFGridHeading& heading : std::views::reverse(piece.getHeadings(axis))) {
                if (!heading.object || !heading.object->getRect().contains(point))
                    continue;
                Hit hit {heading.isSummaryLabel() ? Hit::Kind::summaryLabel : Hit::Kind::heading, heading.object.get()};
                // The node of the other axis keeps its default; a hit on a cell sets both.
                hit.nodes[axis] = heading.node;
                return hit;
            }
        }
        for (const auto& [object, strip] : piece.getCellObjects()) {
            // A cell stores the positions of its strips, from which the nodes of its row and
            // column are looked up.
            auto getNode = [&](RDGridAxis axis) { return piece.getStrips(axis)[strip[axis]].node; };
            if (object->getRect().contains(point))
                return {Hit::Kind::cell, object.get(), {getNode(RDGridAxis::rows), getNode(RDGridAxis::columns)}};
        }
    }
    return {};
}

std::int32_t PFFormattedGridObject::findText(
    std::u16string_view text, std::int32_t start, KTCase letterCase, bool wholeWord) const
{
    // Built on the first search. The texts are numbered as if joined without gaps: texts of 5 and
    // 3 characters cover 0 to 5 and 5 to 8, with the end exclusive.
    if (m_searched.empty()) {
        std::vector<SearchedObject> all;
        for (const PFFormattedReportObject* object : collectObjects()) {
            const std::int32_t first = all.empty() ? 0 : all.back().end;
            all.push_back({object, first, first + object->getDisplayText().getCharCount()});
        }
        m_searched = std::move(all);
    }
    // Finds the first object that ends behind `start`: in the example above, 5 leads to the second
    // object.
    auto next = std::ranges::upper_bound(m_searched, start, {}, &SearchedObject::end);
    for (; next != m_searched.end(); ++next) {
        // Only the first object searched may begin in its middle; for later ones the difference is
        // negative and becomes 0. A match cannot span two objects.
        const std::int32_t found =
            next->object->findText(text, std::max(start - next->start, 0), letterCase, wholeWord);
        if (found != KTString::notFound)
            return next->start + found;
    }
    return KTString::notFound;
}

// --- Output

void PFFormattedGridObject::draw(KTPort& port, const TwipRect& content) const
{
    constexpr Twips reach = 360; // of the widest line
    const TwipPoint offset {content.left - getContentRect().left, content.top - getContentRect().top};
    // Moves the clip back by the offset, because the pieces keep the coordinates of the layout.
    const TwipRect clip = port.getVisibleRect().offsetBy(-offset.x, -offset.y);
    // The union of both shifted rectangles is the clip grown by 360 on each side: 1000 to 2000
    // becomes 640 to 2360. Lines that lie just outside but reach into the clip are thus drawn.
    const TwipRect visible = clip.offsetBy(-reach, -reach).unionWith(clip.offsetBy(reach, reach));
    for (const PFGridPiece& piece : m_pieces)
        piece.draw(port, offset, visible);
}

void PFFormattedGridObject::dumpContent(KTString& out, TwipPoint offset, std::size_t depth) const
{
    out += u'\n';
    for (const PFFormattedReportObject* object : collectObjects())
        object->dump(out, offset, depth + 1);
}
