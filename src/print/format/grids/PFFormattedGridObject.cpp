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
    constexpr Twips room = 20;
    return axis.lines.end == 0 ? room : 0;
}

PFFormattedGridObject::PFFormattedGridObject(const PFReportObjectInfo& info, Look look)
    : PFFormattedReportObject(info, std::move(look))
{
    width = info.rect.width();
    if (!info.grid)
        info.grid = std::make_shared<PFGridInfo>(static_cast<const RDGridObject&>(info.reportObject));
}

// --- Formatting

KTCode PFFormattedGridObject::format(PFObjectRequest& request)
{
    const PFFormattedReportObjectState* previous = request.previous.findState(m_info.reportObject);
    if (!isVisible() || (previous && !previous->hasMoreContent))
        return success;
    isDeferred = request.mayDefer && !previous;
    if (isDeferred)
        return success;
    m_view = previous ? previous->grid : TRY(PFGridView::fetch(getGridInfo().object, request.context));
    m_firstRow = previous ? previous->firstRow : 0;
    if (!m_view)
        return success;
    if (!m_view->getShown(RDGridAxis::rows).empty() && !m_view->getShown(RDGridAxis::columns).empty())
        return layOutForPage(request);
    m_view = nullptr;
    width = getGridInfo().axes.rows.labelExtent;
    height = getGridInfo().axes.columns.labelExtent;
    return success;
}

KTCode PFFormattedGridObject::layOutForPage(PFObjectRequest& request)
{
    m_pieces.clear();
    continuesOnNextPage = false;
    const Nodes rows = takeFittingRows(request);
    m_mustMove = rows.empty();
    // A subreport may get a larger frame on the next page.
    if (m_mustMove && beginsPage(request) && !RDReportDocument::of(*m_info.reportObject.getDocument()).isSubreport())
        return KTRStoreError(codes::crossTabFormattingFailed);
    if (m_mustMove)
        return success;

    TRY(addPieces(rows, request));
    if (const std::size_t nextRow = m_firstRow + rows.size(); nextRow < m_view->getShown(RDGridAxis::rows).size())
        cut(request, height, {.hasMoreContent = true, .grid = m_view, .firstRow = nextRow});
    return success;
}

// Also sets the height, if any row fits.
PFFormattedGridObject::Nodes PFFormattedGridObject::takeFittingRows(const PFObjectRequest& request)
{
    const PFGridInfo::Axis& rows = getGridInfo().axes.rows;
    const Nodes rest = m_view->getShown(RDGridAxis::rows).subspan(m_firstRow);
    const RDGridLength space =
        RDGridLength {request.bottomLimit} - top - getLook().borderExtents.bottom - getHairlineRoom(rows);
    RDGridLength used = getGridInfo().axes.columns.labelExtent;
    std::size_t count = 0;
    for (; count < rest.size(); ++count) {
        used += rows.levels[rest[count]->level].length;
        if (used + std::max(rows.lines.between, rows.lines.end) > space)
            break;
        height = toTwips(used + rows.lines.end + getHairlineRoom(rows));
        used += rows.lines.between;
    }
    return rest.first(count);
}

static RDGridLength getPrintableWidth(const RDReportObject& object)
{
    const RDReportDefinition& main = RDReportDocument::of(*object.getDocument()).getMainReport().getDefinition();
    const PageMargins margins = main.page.getMargins();
    return RDGridLength {main.page.getSize().width} - margins.left - margins.right;
}

// Here x counts from the left edge of the first horizontal page. A piece takes at least one column, even if that
// reaches onto further pages.
KTCode PFFormattedGridObject::addPieces(Nodes rows, PFObjectRequest& request)
{
    constexpr Twips pieceIndent = 60;
    constexpr RDGridLength farthest = INT32_MAX / 8; // so that sums of a few positions fit
    const PFGridInfo& info = getGridInfo();
    const PFGridInfo::Axis& columns = info.axes.columns;
    const RDGridLength pageWidth = getPrintableWidth(info.object);
    const Twips border = getLook().borderExtents.right;
    if (pageWidth < 1)
        return KTRStoreError(codes::crossTabFormattingFailed);

    // Formulas may set variables, so they also run while pages are only counted.
    const bool formatsObjects = !request.isCountOnly || info.hasConditionFormulas;
    if (formatsObjects)
        TRY(m_view->readCells(rows));

    RDGridLength x = RDGridLength {request.sectionLeft} + left;
    RDGridLength pageEnd = pageWidth;
    for (Nodes rest = m_view->getShown(RDGridAxis::columns); !rest.empty(); pageEnd += pageWidth) {
        const TwipPoint origin {toTwips(x - request.sectionLeft), top};
        const bool showsLabels = m_pieces.empty() || info.object.style.repeatRowLabels;
        x += showsLabels ? info.axes.rows.labelExtent : 0;
        std::size_t count = 0;
        for (; count < rest.size(); ++count) {
            const Twips length = columns.levels[rest[count]->level].length;
            const RDGridLength right = x + length + std::max(columns.lines.between, columns.lines.end) + border;
            if (right >= pageEnd && count > 0 && info.object.style.keepColumnsTogether)
                break;
            pageEnd = std::max(pageEnd, (right / pageWidth + 1) * pageWidth);
            x += RDGridLength {length} + columns.lines.between;
        }
        if (x > farthest)
            return KTRStoreError(codes::crossTabFormattingFailed);

        PFGridPiece& piece = m_pieces.emplace_back(info, origin, PFGridPiece::Nodes {rows, rest.first(count)},
            static_cast<PFGridPiece::RowLabels>(showsLabels));
        const RDGridLength right = RDGridLength {piece.getRect().right} + getHairlineRoom(columns);
        width = toTwips(std::min(right, pageEnd - request.sectionLeft - border) - left);
        if (formatsObjects)
            TRY_AS(codes::crossTabFormattingFailed, piece.formatObjects(*m_view, request));
        if (request.context.checkCancel())
            break;
        rest = rest.subspan(count);
        x = pageEnd + pieceIndent;
    }
    return success;
}

KTResult<bool> PFFormattedGridObject::fitAtPageBreak(PFObjectRequest& request)
{
    if (!m_view)
        return PFFormattedReportObject::fitAtPageBreak(request);
    // Another object has moved the end of the page up.
    if (!m_mustMove) {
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
        if (object && (!only || &object->getReportObject() == only))
            objects.push_back(object.get());
    };
    for (const PFGridPiece& piece : m_pieces) {
        for (const RDGridAxis axis : bothAxes)
            std::ranges::for_each(piece.getHeadings(axis), add, &PFGridHeading::object);
        std::ranges::for_each(piece.getCellObjects(), add, &PFGridPiece::CellObject::object);
    }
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
                hit.nodes[axis] = heading.node;
                return hit;
            }
        }
        for (const auto& [object, strip] : piece.getCellObjects()) {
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
    if (m_searched.empty()) {
        for (const PFFormattedReportObject* object : collectObjects()) {
            const std::int32_t first = m_searched.empty() ? 0 : m_searched.back().end;
            m_searched.push_back({object, first, first + object->getDisplayText().getCharCount()});
        }
    }
    auto next = std::ranges::upper_bound(m_searched, start, {}, &SearchedObject::end);
    for (; next != m_searched.end(); ++next) {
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
    const TwipRect clip = port.getVisibleRect().offsetBy(-offset.x, -offset.y);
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
