/*
 * Ties a printed piece of a section to the record it was made from, draws it, and fits its objects
 * to horizontal pages. The constructor saves the position of the record, and getDataContext()
 * later builds a fresh context from it. Objects are placed relative to the section, so drawing
 * adds the section's own place and the caller's offset. Objects must be repeated across the pages
 * before they are told their horizontal page, because a copy made later would not be given its own
 * number.
 */
#include "print/format/PFFormattedSection.h"

#include "ktlib/base/KTError.h"
#include "ktlib/drawing/KTPort.h"
#include "messages/pages.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/format/objects/PFFormattedFieldObject.h"
#include "print/format/objects/PFFormattedSubReportObject.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/reportobj/sections/RDSection.h"

#include <ranges>

// Returns a size that is enough for most sections, so that one allocation serves all their objects.
static std::size_t estimateMemory(const PFSectionInfo& info)
{
    // This sets only the size of the first block. A monotonic buffer fetches more memory when it
    // runs out, so a low estimate costs another allocation and nothing else.
    constexpr std::size_t forText = 64;
    return 64 + info.objects.size() * (sizeof(PFObjectPtr) + sizeof(PFFormattedOtherFieldObject) + forText);
}

// The estimate reads m_info because `info` has been moved from by then. This relies on m_info
// being declared before m_memory.
PFFormattedSection::PFFormattedSection(std::shared_ptr<const PFSectionInfo> info, const DSDataContext& context)
    : m_info(std::move(info))
    , m_dataSource(context.getDataSource())
    , m_recordNumber(context.getRecordNumber())
    , m_memory(estimateMemory(*m_info))
{
    context.savePosition(recordPosition);
}

// Members are destroyed in reverse order of declaration, so the objects go before the memory they
// live in. Keep m_objects declared after m_memory.
PFFormattedSection::~PFFormattedSection() = default;

// --- Its record

KTResult<KTRef<DSDataContext>> PFFormattedSection::getDataContext() const
{
    // The observer is in place before the context moves to the record, and the kept record values
    // are restored only after the move has succeeded.
    KTRef<DSDataContext> context = DSDataContext::create(*m_dataSource);
    if (runningTotals) {
        auto observer = std::make_shared<DSRunningTotalObserver>();
        observer->copyValues(*runningTotals);
        context->setRecordObserver(std::move(observer));
    }
    if (const KTCode code = context->moveToKeepingVariables(recordPosition); code.failed())
        return KTRStoreError(codes::pagePositioningFailed, code);
    if (recordValues)
        context->restoreRecordValues(*recordValues);
    return context;
}

// --- Output

void PFFormattedSection::fillBackground(KTPort& port, TwipPoint offset) const
{
    // Needs options, which an empty marker doesn't have, so callers must leave markers out.
    if (options->backgroundColour == RDSectionOptionsInstance::noColour)
        return;
    plat::Brush brush;
    brush.colour = options->backgroundColour;
    port.fillRect(getRect().offsetBy(offset.x, offset.y), brush);
}

// The page inside an in-place subreport may be drawn further right than the subreport's own
// border.
static Twips getDrawnRight(const PFFormattedReportObject& object)
{
    const Twips right = object.getBorderRect().right;
    return object.getInfo().kind == PFReportObjectInfo::Kind::inPlaceSubreport
        ? std::max(right, static_cast<const PFFormattedInPlaceSubReportObject&>(object).getDrawnRect().right)
        : right;
}

Twips PFFormattedSection::getDrawnWidth(Bounds bounds) const
{
    // The result is never less than the section's width. In a section 3000 wide, an object with
    // its border at 500 and an inner width of 2500 ends inside, and its right border may widen the
    // result for both bounds. With an inner width of 2600 it counts only on a sheet.
    Twips right = width;
    for (const PFObjectPtr& object : m_objects) {
        const TwipRect outer = object->getBorderRect();
        const bool endsInside = outer.left + object->getRect().width() <= width; // borders take no room of the width
        if (object->isVisible() && (endsInside || (bounds == Bounds::sheet && object->left < width)))
            right = std::max(right, getDrawnRight(*object));
    }
    return right;
}

void PFFormattedSection::drawObjects(KTPort& port, TwipPoint offset) const
{
    const TwipPoint origin {x + offset.x, y + offset.y};
    // Saving the port and clipping are needed only if a visible object crosses an edge of the
    // section.
    auto sticksOut = [&](const PFObjectPtr& object) {
        const TwipRect rect = object->getBorderRect();
        return object->isVisible() && (rect.left < 0 || rect.top < 0 || rect.right > width || rect.bottom > height);
    };
    const bool needsClip = std::ranges::any_of(m_objects, sticksOut);
    if (needsClip) {
        // The clip leaves room for one pixel, but at least for half a line: 15 twips at 15 twips
        // per pixel, 5 at 2 twips per pixel.
        const TwipSize pixel = port.getTwipsPerPixel();
        const Bounds bounds = getInfo().usesColumnLayout ? Bounds::frame : Bounds::sheet;
        TwipRect clip {
            0, 0, getDrawnWidth(bounds) + std::max(pixel.width, halfLine), height + std::max(pixel.height, halfLine)};
        for (const PFObjectPtr& object : m_objects) { // The borders that formulas add had no room in the design.
            if (!object->isVisible())
                continue;
            // Only a border may widen the clip here. An object at 0 with its border at -20 moves
            // the edge to -20, while one that itself begins at -100 moves nothing.
            if (object->getRect().left >= 0)
                clip.left = std::min(clip.left, object->getBorderRect().left);
            if (object->getRect().top >= 0)
                clip.top = std::min(clip.top, object->getBorderRect().top);
        }
        port.save();
        port.intersectClipRect(clip.offsetBy(origin.x, origin.y));
    }
    const TwipRect seen = port.getVisibleRect();
    auto isSeen = [&](const PFObjectPtr& object) {
        const TwipRect rect = object->getBorderRect().offsetBy(origin.x, origin.y);
        // A piece no wider than the sliver is left out unless it is the whole object: of an object
        // 200 wide, 40 visible twips aren't enough, but one 30 wide is drawn if all of it shows.
        // For an object outside the visible area the value is negative.
        const Twips shown = std::min(rect.right, seen.right) - std::max(rect.left, seen.left);
        return shown > sliver || shown == rect.width();
    };
    for (const PFObjectPtr& object : m_objects) {
        if (object->left < width && isSeen(object))
            object->drawWithOffset(port, origin);
    }
    if (needsClip)
        port.restore();
}

const PFFormattedReportObject* PFFormattedSection::findObjectInSection(TwipPoint point) const
{
    for (const PFObjectPtr& object : std::views::reverse(m_objects)) {
        if (object->getBorderRect().contains(point))
            return object.get();
    }
    return nullptr;
}

// --- Horizontal pages

void PFFormattedSection::repeatObjectsAcrossPages(std::uint32_t pageCount, Twips printableWidth)
{
    // Each copy goes right behind its original, and ++i steps over it so that copies aren't
    // repeated themselves. With 3 pages of width 10000, an object at 500 gets copies at 10500 and
    // 20500. If cloning fails, only the remaining copies of that object are omitted.
    for (std::size_t i = 0; i < m_objects.size(); ++i) {
        const PFFormattedReportObject& original = *m_objects[i];
        for (std::uint32_t page = 1; page < pageCount && original.getObjectFormat().auxFlag3; ++page) {
            PFObjectPtr copy = original.clone(m_memory);
            if (!copy)
                break;
            copy->left += static_cast<Twips>(page) * printableWidth;
            copy->isCopy = true;
            m_objects.insert(m_objects.begin() + static_cast<std::ptrdiff_t>(++i), std::move(copy));
        }
    }
}

void PFFormattedSection::tellObjectsHorizontalPage(std::uint32_t pageCount, Twips printableWidth)
{
    for (const PFObjectPtr& object : m_objects) {
        if (object->getInfo().showsHorizontalPageNumber) {
            // Pages count from 1 here. With a printable width of 10000, a section at 200 and an
            // object at 10500, 10700 / 10000 + 1 gives page 2. Objects that begin left of the page
            // belong to page 1. The width must not be 0.
            auto number = static_cast<std::uint32_t>(std::max(x + object->left, 0) / printableWidth + 1);
            object->setHorizontalPageNumber(number, pageCount, m_memory);
        }
    }
}
