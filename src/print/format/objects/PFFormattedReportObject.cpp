#include "print/format/objects/PFFormattedReportObject.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTNumber.h"
#include "ktlib/base/KTUrl.h"
#include "ktlib/documents/KTDoc.h"
#include "ktlib/files/KTFile.h"
#include "main/OptionGroups.h"
#include "messages/ktlib.h"
#include "platform/files/Path.h"
#include "print/format/PFFormattedSection.h"
#include "print/format/PFPageStartInfo.h"
#include "print/format/grids/PFFormattedGridObject.h"
#include "print/format/grids/PFFormattedOlapGridObject.h"
#include "print/format/objects/PFFormattedChartObject.h"
#include "print/format/objects/PFFormattedFieldObject.h"
#include "print/format/objects/PFFormattedGraphicObject.h"
#include "print/format/objects/PFFormattedMapObject.h"
#include "print/format/objects/PFFormattedSubReportObject.h"
#include "print/format/objects/PFFormattedTextObject.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/reportobj/RDReportObject.h"

void PFObjectDestroyer::operator()(PFFormattedReportObject* object) const { std::destroy_at(object); }

KTResult<PFObjectPtr> PFFormattedReportObject::create(
    const PFReportObjectInfo& info, Look look, std::pmr::memory_resource& memory, TextForm form)
{
    using Kind = PFReportObjectInfo::Kind;
    switch (info.kind) {
    case Kind::field:
        if (form == TextForm::lines
            || (form == TextForm::asDesigned && (look ? *look : info.designedLook).needsLineLayout))
            return makeFormattedObject<PFFormattedStringFieldObject>(memory, info, std::move(look));
        return makeFormattedObject<PFFormattedOtherFieldObject>(memory, info, std::move(look));
    case Kind::text:
        return makeFormattedObject<PFFormattedTextObject>(memory, info, std::move(look));
    case Kind::ole:
    case Kind::blobField:
        return makeFormattedObject<PFFormattedGraphicObject>(memory, info, std::move(look));
    case Kind::inPlaceSubreport:
        return makeFormattedObject<PFFormattedInPlaceSubReportObject>(memory, info, std::move(look));
    case Kind::onDemandSubreport:
        return makeFormattedObject<PFFormattedOnDemandSubReportObject>(memory, info, std::move(look));
    case Kind::grid:
        if (isA<RDOlapGridObject>(info.reportObject))
            return makeFormattedObject<PFFormattedOlapGridObject>(memory, info, std::move(look));
        return makeFormattedObject<PFFormattedGridObject>(memory, info, std::move(look));
    case Kind::chart:
        return makeFormattedObject<PFFormattedChartObject>(memory, info, std::move(look));
    case Kind::map:
        return makeFormattedObject<PFFormattedMapObject>(memory, info, std::move(look));
    case Kind::unsupported:
        break;
    }
    return KTRStoreError(codes::notSupported);
}

// What lies behind the object, such as a coloured bar or a picture, leaves it all room but that of its text. What
// nobody has sized may have outgrown its place. Anything else that lies over an edge of the object is there on purpose.
std::pair<Twips, Twips> PFFormattedReportObject::findRoomBeside(
    const PFObjectRequest& request, const TwipRect& own) const
{
    Twips first = 0;
    Twips last = INT32_MAX;
    for (const PFObjectPtr& other : *request.objects) {
        const bool isInRow = other->top < own.bottom && other->top + other->height > own.top;
        if (other.get() == this || !isInRow || !other->takesRoom())
            continue;
        TwipRect seen = other->getSeenRect();
        if (!isBeside(seen, own))
            continue;
        if (seen.left <= own.left && seen.right >= own.right) {
            if (other->getDisplayText().isEmpty())
                continue;
            seen = other->getTextRect();
        }
        const PFReportObjectInfo& info = other->getInfo();
        if (info.makesWay() && info.getLeastRight() <= m_info.rect.left) {
            first = std::max(first, seen.right);
        } else if (info.makesWay() && info.rect.left >= m_info.getLeastRight()) {
            last = std::min(last, seen.left);
        } else {
            first = std::max(first, seen.left < own.left ? std::min(seen.right, own.left) : first);
            last = std::min(last, seen.right > own.right ? std::max(seen.left, own.right) : last);
        }
    }
    return {first, last};
}

PFObjectRequest::Sheet PFObjectRequest::findSheet(Twips left) const
{
    if (left < sectionWidth)
        return {0, sectionWidth};
    const Twips width = std::max(sectionLeft + sectionWidth, 1);
    const Twips begin = left - (left - sectionWidth) % width;
    return {begin, begin + width};
}

// What begins beyond the edge stays there: it is left out, or another sheet shows it.
void PFFormattedReportObject::takeFreeRoom(const PFObjectRequest& request, AlignedEdge edge)
{
    if (!m_info.makesWay() || !isVisible() || isRotated())
        return;
    const TwipRect frame = getRect();
    auto [first, last] = findRoomBeside(request, getSeenRect());
    const Twips tolerance = lacksWidth() ? 0 : PFFormattedSection::sliver / 2;
    if (tolerance == 0)
        takeNeededWidth();
    const TwipRect wanted = getSeenRect();
    const bool isBeyondEdge = frame.left >= request.sectionWidth;
    const PFObjectRequest::Sheet sheet = request.findSheet(frame.left);
    first = std::max(first, sheet.begin + wanted.left - left); // so that the frame doesn't stick out

    const Twips usualEnd = std::max(sheet.end, frame.right);
    std::array ends {std::min(usualEnd, request.seenWidth), request.seenWidth, request.paperWidth, usualEnd};
    if (edge == AlignedEdge::stays || isBeyondEdge)
        ends.fill(usualEnd);
    for (const Twips end : ends) {
        const Twips farthest = std::min(last, end) - wanted.width();
        if (farthest < first - tolerance)
            continue;
        const Twips step = std::clamp(wanted.left, first, std::max(first, farthest)) - wanted.left;
        if (std::abs(step) > tolerance && edge == AlignedEdge::stays)
            break;
        left += std::abs(step) > tolerance ? step : 0;
        return;
    }
    left = frame.left; // It has no room.
    width = frame.width();
}

// A row that is out of line is better than one with "####". The margin comes last.
bool PFFormattedReportObject::makeRoom(const PFObjectRequest& request)
{
    const TwipRect frame = getRect();
    if (frame.left >= request.sectionWidth)
        return false;
    const auto [first, last] = findRoomBeside(request, getSeenRect());
    for (const Twips end : {request.sectionWidth, request.seenWidth}) {
        for (const Side side : {Side::right, Side::left}) {
            takeNeededWidth();
            const TwipRect seen = getSeenRect();
            const Twips step =
                side == Side::right ? std::max(first - seen.left, 0) : std::min(std::min(last, end) - seen.right, 0);
            const TwipRect place = getRect().offsetBy(step, 0);
            left = frame.left;
            width = frame.width();
            if (takePlace(request, place, side, end))
                return true;
        }
    }
    return false;
}

// Moves what lies there, and on that side of it in the row, out of the way. Returns false, and changes nothing, if
// there is no room for that.
bool PFFormattedReportObject::takePlace(const PFObjectRequest& request, const TwipRect& place, Side side, Twips end)
{
    std::vector<TwipRect> places;
    for (const PFObjectPtr& object : *request.objects)
        places.push_back(object->getRect());
    left = place.left;
    width = place.width();
    if (pushAside(request, side, end))
        return true;
    for (std::size_t i = 0; i < places.size(); ++i) {
        (*request.objects)[i]->left = places[i].left;
        (*request.objects)[i]->width = places[i].width();
    }
    return false;
}

bool PFFormattedReportObject::pushAside(const PFObjectRequest& request, Side side, Twips end) const
{
    const TwipRect own = getSeenRect();
    if (left < 0 || own.right > end)
        return false;
    for (const PFObjectPtr& other : *request.objects) {
        const PFReportObjectInfo& info = other->getInfo();
        const bool isBefore = info.getLeastRight() <= m_info.rect.left;
        const bool isAfter = info.rect.left >= m_info.getLeastRight();
        if (other.get() == this || (side == Side::right ? isBefore : isAfter) || !other->takesRoom())
            continue;
        const TwipRect seen = other->getSeenRect();
        if (seen.left >= own.right || seen.right <= own.left || !isBeside(seen, own))
            continue;
        if (!isBefore && !isAfter) { // One lies over the other on purpose.
            const TwipRect text = other->getTextRect();
            if (!other->getDisplayText().isEmpty() && (text.right > m_info.rect.right || text.left < m_info.rect.left))
                return false;
            continue;
        }
        other->left += side == Side::right ? own.right - seen.left : own.left - seen.right;
        if (!info.makesWay() || !other->pushAside(request, side, end))
            return false;
    }
    return true;
}

// Formulas move and widen an object by hundredths of a twip.
static Twips adjust(Twips length, double hundredths, Twips least)
{
    constexpr double largest = INT32_MAX / 16;
    if (hundredths == 0 || std::isnan(hundredths))
        return length;
    return static_cast<Twips>(
        std::clamp<double>(length + std::trunc(NormalizeNumber(hundredths / 100)), least, largest));
}

PFFormattedReportObject::PFFormattedReportObject(const PFReportObjectInfo& info, Look look)
    : left(info.rect.left)
    , top(info.rect.top)
    , width(info.rect.right - info.rect.left)
    , height(info.rect.bottom - info.rect.top)
    , m_info(info)
    , m_ownLook(std::move(look))
{
    constexpr Twips leastWidth = 10;
    if (m_ownLook) {
        left = adjust(left, getObjectFormat().deltaX, 0);
        width = adjust(width, getObjectFormat().deltaWidth, leastWidth);
    }
}

// --- Geometry

TwipRect PFFormattedReportObject::getBorderRect() const
{
    const TwipRect& border = getLook().borderExtents;
    return {left - border.left, top - getTopBorderExtent(), left + width + border.right,
        top + height + getBottomBorderExtent()};
}

Twips PFFormattedReportObject::getTopBorderExtent() const
{
    return continuedFromPreviousPage && getObjectFormat().splitAdornment ? 0 : getLook().borderExtents.top;
}

Twips PFFormattedReportObject::getBottomBorderExtent() const
{
    return continuesOnNextPage && getObjectFormat().splitAdornment ? 0 : getLook().borderExtents.bottom;
}

TwipRect PFFormattedReportObject::getContentRect() const
{
    const TwipRect& insets = m_info.insets;
    return {left + insets.left, top + insets.top, left + width - insets.right, top + height - insets.bottom};
}

bool PFFormattedReportObject::isBefore(const PFFormattedReportObject& other) const
{
    return std::tie(top, left) < std::tie(other.top, other.left);
}

void PFFormattedReportObject::narrowTo(const TwipRect& content)
{
    if (content.right < content.left)
        return;
    left = content.left - m_info.insets.left;
    width = std::min(width, content.width() + m_info.insets.left + m_info.insets.right);
}

// --- Formatting

void PFFormattedReportObject::startInSection(const PFContinuation& previous)
{
    const PFFormattedReportObjectState* state = previous.findState(m_info.reportObject);
    if (!state) {
        top -= previous.resumeOffset;
        return;
    }
    continuedFromPreviousPage = true;
    m_hasContent = !state->isEmpty;
    m_consumedHeight = state->consumedHeight;
    if (m_info.makesWay()) {
        left = state->left;
        width = state->width;
    }
    top = getTopBorderExtent();
    height = std::max(height - m_consumedHeight, 0);
}

Twips PFFormattedReportObject::getSpaceBeforeCut(const PFObjectRequest& request) const
{
    return request.bottomLimit - top - (getObjectFormat().splitAdornment ? 0 : getLook().borderExtents.bottom);
}

bool PFFormattedReportObject::beginsPage(const PFObjectRequest& request) const
{
    return request.isAtTop && top <= getTopBorderExtent();
}

void PFFormattedReportObject::cut(PFObjectRequest& request, Twips shownHeight, PFFormattedReportObjectState state)
{
    state.reportObject = &m_info.reportObject;
    state.consumedHeight = toTwips(std::int64_t {m_consumedHeight} + shownHeight);
    state.isEmpty = !m_hasContent;
    request.next.addState(std::move(state));
    continuesOnNextPage = true;
    height = shownHeight;
}

KTResult<bool> PFFormattedReportObject::fitAtPageBreak(PFObjectRequest& request)
{
    const Twips space = getSpaceBeforeCut(request);
    if (space > 0)
        cut(request, space, {});
    return space > 0;
}

KTCode PFFormattedReportObject::withdraw(PFObjectRequest& request)
{
    request.next.removeState(m_info.reportObject);
    return success;
}

bool PFFormattedReportObject::shiftsLaterObjects() const
{
    return getObjectFormat().deltaX != 0 || getObjectFormat().deltaWidth != 0;
}

// --- Content

std::int32_t PFFormattedReportObject::findText(
    std::u16string_view text, std::int32_t start, KTCase letterCase, bool wholeWord) const
{
    const KTString shown = isVisible() ? getDisplayText() : KTString();
    if (text.empty() || start >= shown.getCharCount())
        return KTString::notFound;
    KTString sought = text;
    sought.replace(u"\u00A0", u" ");
    return shown.search(sought, start, letterCase, wholeWord);
}

KTString PFFormattedReportObject::resolveHyperlinkText() const
{
    const KTString& text = getObjectFormat().hyperlinkText;
    if (text.isEmpty() || (getFormatOptionGroup().disableScriptsInHyperlinks && !IsSafeURI(text)))
        return {};
    if (getObjectFormat().hyperlinkType == vxHyperlinkEmail)
        return toMailURI(text);
    const KTDoc* document = m_info.reportObject.getDocument();
    while (document && document->getParent())
        document = document->getParent();
    if (getObjectFormat().hyperlinkType != vxHyperlinkHtml || text[0] != u'.' || !document
        || document->getPathName().isEmpty())
        return text;
    const plat::PathParts path = plat::splitPath(document->getPathName());
    return KTFile::GetAbsolutePathFromRelativePath(text, path.drive + path.folder);
}

void PFFormattedReportObject::drawWithOffset(KTPort& port, TwipPoint offset) const
{
    if (!isVisible())
        return;
    if (getLook().hasFrame)
        drawFrame(port, getRect().offsetBy(offset.x, offset.y));
    draw(port, getContentRect().offsetBy(offset.x, offset.y));
}

void PFFormattedReportObject::drawFrame(KTPort& port, const TwipRect& rect) const
{
    constexpr auto openEdge = static_cast<VXLineStyle>(RDAdornmentTypeInstance::noLine);
    RDAdornmentTypeInstance border = *getLook().adornment;
    if (getObjectFormat().splitAdornment && continuedFromPreviousPage)
        border.topLineStyle = openEdge;
    if (getObjectFormat().splitAdornment && continuesOnNextPage)
        border.bottomLineStyle = openEdge;
    RDAdornmentType::draw(border, rect, port);
}

// --- Dump

void startDumpLine(KTString& out, std::size_t depth, std::u16string_view name, const TwipRect& rect)
{
    using std::to_string;
    out += std::u16string(depth * 2, u' ');
    out += name;
    out += KTString::fromUtf8(" at " + to_string(rect.left) + "," + to_string(rect.top) + " size "
        + to_string(rect.width()) + "x" + to_string(rect.height()));
}

void PFFormattedReportObject::dump(KTString& out, TwipPoint offset, std::size_t depth) const
{
    static constexpr const char16_t* kindNames[] = {
        u"Field", u"Text", u"Picture", u"Blob", u"Subreport", u"Caption", u"Grid", u"Chart", u"Map"};
    if (!isVisible())
        return;
    startDumpLine(out, depth, kindNames[static_cast<std::size_t>(m_info.kind)], getRect().offsetBy(offset.x, offset.y));
    if (isDeferred)
        out += u" deferred";
    dumpContent(out, offset, depth);
}

void PFFormattedReportObject::dumpContent(KTString& out, TwipPoint, std::size_t) const { out += u'\n'; }
