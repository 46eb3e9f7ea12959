/*
 * Edits the three axes of a view, resolves names against its cube, and runs it. `locate` is the
 * search for a dimension on which finding, moving, and placing filters and sorts are built. The
 * session is reached through the chain of sources, whose last view supplies it, and current
 * members are looked up along the same chain. Linking replaces one kind of link with the other, so
 * a view holds a session or a source but not both. `run` refuses a view that has no session or has
 * foreign text in its chain, and otherwise hands over to OlapResult.
 */
#include "cube/OlapView.h"

#include "cube/OlapResult.h"
#include "cube/OlapSession.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/grids.h"
#include "messages/olap.h"

bool OlapDimension::isNamed(std::u16string_view eitherName) const
{
    return name.view() == eitherName || (eitherName.starts_with(u'[') && getUniqueName().view() == eitherName);
}

// `opened`, `current` and `displayKind` stay. Opened members add nothing by themselves, since only
// the children of shown members appear.
void OlapDimension::clearSelection()
{
    shownLevels.reset();
    selected.clear();
    excluded.clear();
}

void OlapDimension::selectLevels(OlapLevels levels)
{
    clearSelection();
    shownLevels = levels;
}

const OlapViewProperty* OlapView::findProperty(std::u16string_view wanted) const
{
    auto found = std::ranges::find(properties, wanted, [](const OlapViewProperty& each) { return each.name.view(); });
    return found == properties.end() ? nullptr : &*found;
}

// --- Axes and dimensions

static KTCode refuseDimension()
{
    return KTRStoreError(codes::olapMetaDataFailed, KTRStoreError(codes::olapDimensionNotFound));
}

std::optional<OlapView::Place> OlapView::locate(std::u16string_view dimension) const
{
    for (const OlapAxisNumber axis : {OlapAxisNumber::rows, OlapAxisNumber::columns, OlapAxisNumber::pages}) {
        const std::vector<OlapDimension>& dimensions = getAxis(axis).dimensions;
        for (std::size_t i = 0; i < dimensions.size(); ++i) {
            if (dimensions[i].isNamed(dimension))
                return Place {axis, i};
        }
    }
    return {};
}

const OlapDimension* OlapView::findDimension(std::u16string_view dimension) const
{
    std::optional<Place> place = locate(dimension);
    return place ? &getAxis(place->axis).dimensions[place->index] : nullptr;
}

OlapDimension* OlapView::findDimension(std::u16string_view dimension)
{
    return const_cast<OlapDimension*>(std::as_const(*this).findDimension(dimension));
}

KTCode OlapView::moveDimension(const KTString& dimension, OlapAxisNumber axis, std::size_t index)
{
    std::optional<Place> place = locate(dimension);
    if (!place)
        return refuseDimension();
    std::vector<OlapDimension>& from = getAxis(place->axis).dimensions;
    std::vector<OlapDimension>& to = getAxis(axis).dimensions;
    OlapDimension moved = std::move(from[place->index]);
    from.erase(from.begin() + static_cast<std::ptrdiff_t>(place->index));
    // The index counts positions after the removal, which matters within one axis: in A, B, C,
    // moving A to 1 gives B, A, C. A larger index, such as `atEnd`, is cut to the size and
    // appends.
    to.insert(to.begin() + static_cast<std::ptrdiff_t>(std::min(index, to.size())), std::move(moved));
    return success;
}

void OlapView::exchangeAxes() { std::swap(getAxis(OlapAxisNumber::rows), getAxis(OlapAxisNumber::columns)); }

std::optional<OlapAxisNumber> OlapView::findAxisOf(const std::vector<KTString>& target) const
{
    // The first member whose dimension is on the rows or columns decides. Names that can't be
    // parsed, unknown dimensions and those on the pages are skipped, so a target made only of
    // these has no axis, and its filter or sort is dropped.
    for (const KTString& member : target) {
        std::optional<OlapMemberName> name = OlapMemberName::parse(member);
        if (std::optional<Place> place = name ? locate(name->dimension) : std::nullopt;
            place && place->axis != OlapAxisNumber::pages)
            return place->axis;
    }
    return {};
}

void OlapView::addFilter(OlapFilter filter)
{
    if (std::optional<OlapAxisNumber> axis = findAxisOf(filter.target))
        getAxis(*axis).filters.push_back(std::move(filter));
}

void OlapView::addSort(OlapSortEntry sort)
{
    if (std::optional<OlapAxisNumber> axis = findAxisOf(sort.target))
        getAxis(*axis).sorts.push_back(std::move(sort));
}

// --- Members

KTResult<const OlapHierarchy*> OlapView::getHierarchy(const KTString& dimension) const
{
    const std::shared_ptr<OlapSession>& session = getSession();
    if (!session)
        return KTRStoreError(codes::olapCubeUnavailable);
    // The plain pointer outlives the shared one because the session keeps the hierarchy until its
    // refresh.
    return TRY(session->getHierarchy(dimension)).get();
}

KTResult<const OlapMember*> OlapView::getMember(const KTString& dimension, const KTString& uniqueName) const
{
    const OlapMember* member = TRY(getHierarchy(dimension))->findMember(uniqueName);
    if (!member)
        return KTRStoreError(codes::olapMetaDataFailed, KTRStoreError(codes::olapMemberNotFound, {}, uniqueName));
    return member;
}

KTString OlapView::getCurrentMemberName(std::u16string_view name) const
{
    auto getOwn = [&](const OlapView& view) {
        const OlapDimension* dimension = view.findDimension(name);
        return dimension ? dimension->current : KTString();
    };
    KTString current = getOwn(*this);
    // Sources come nearest first, and the first name that isn't empty stays. A view that lacks the
    // dimension counts as having set none.
    for (const OlapView* source : getSources()) {
        if (current.isEmpty())
            current = getOwn(*source);
    }
    return current;
}

KTResult<const OlapMember*> OlapView::getCurrentMember(const KTString& dimension) const
{
    if (const KTString current = getCurrentMemberName(dimension); !current.isEmpty())
        return getMember(dimension, current);
    const OlapHierarchy* hierarchy = TRY(getHierarchy(dimension));
    return &hierarchy->getMembers()[hierarchy->getInfo().name.view() == OlapDescription::measuresName ? 1 : 0];
}

KTCode OlapView::setCurrentMember(const KTString& name, const KTString& uniqueName)
{
    OlapDimension* dimension = findDimension(name);
    if (!dimension)
        return refuseDimension();
    // The lookup comes before the assignment, so an unknown member leaves the current one
    // unchanged.
    dimension->current = TRY(getMember(name, uniqueName))->uniqueName;
    return success;
}

// --- Links

void OlapView::linkToSession(std::shared_ptr<OlapSession> session)
{
    // The source goes first, because addMissingDimensions asks getSession, which would otherwise
    // answer with the session of the old source.
    m_source.reset();
    m_session = std::move(session);
    addMissingDimensions();
}

KTCode OlapView::linkToView(std::shared_ptr<OlapView> source)
{
    if (!source || source.get() == this || std::ranges::count(source->getSources(), this) > 0)
        return KTRStoreError(codes::olapCubeUnavailable);
    // Dimensions are taken over only while all three axes are empty, so an arranged view keeps its
    // layout when it gets another source.
    if (!isForeign() && std::ranges::all_of(m_axes, [](const OlapAxis& axis) { return axis.dimensions.empty(); })) {
        for (std::size_t i = 0; i < m_axes.size(); ++i) {
            m_axes[i].dimensions = source->m_axes[i].dimensions;
            m_axes[i].suppressesEmpty = source->m_axes[i].suppressesEmpty;
            for (OlapDimension& dimension : m_axes[i].dimensions)
                dimension.current.clear(); // so that it follows the source
        }
    }
    m_session.reset();
    m_source = std::move(source);
    return success;
}

// Linking refuses circles, but assigning one view to another can still make one.
std::vector<OlapView*> OlapView::getSources() const
{
    std::vector<OlapView*> sources;
    // Stops at this view or at one already listed. If A has the source B, B has C and C has B
    // again, A gets B and C.
    for (OlapView* view = m_source.get(); view && view != this && std::ranges::count(sources, view) == 0;
         view = view->m_source.get())
        sources.push_back(view);
    return sources;
}

const std::shared_ptr<OlapSession>& OlapView::getSession() const
{
    std::vector<OlapView*> sources = getSources();
    return sources.empty() ? m_session : sources.back()->m_session;
}

void OlapView::addMissingDimensions()
{
    // A foreign view must stay without dimensions, since toXml would not store them.
    if (isForeign() || !getSession())
        return;
    for (const OlapDimensionInfo& dimension : getSession()->getDescription().dimensions) {
        // Only the name is given, so the new dimension shows level 1 and has no current member.
        if (!locate(dimension.name))
            getAxis(OlapAxisNumber::pages).dimensions.push_back({dimension.name});
    }
}

// The rows and columns keep theirs, so that the view works again when the cube has them back.
void OlapView::removeUnknownPageDimensions()
{
    if (const std::shared_ptr<OlapSession>& session = getSession()) {
        std::erase_if(getAxis(OlapAxisNumber::pages).dimensions,
            [&](const OlapDimension& each) { return !session->findDimension(each.name); });
    }
}

bool OlapView::isUnderstood() const { return !isForeign() && std::ranges::none_of(getSources(), &OlapView::isForeign); }

KTResult<std::shared_ptr<OlapResult>> OlapView::run() const
{
    if (!isUnderstood() || !getSession())
        return KTRStoreError(codes::olapCubeUnavailable);
    auto result = OlapResult::compute(*this);
    // These two codes pass through as they are. Any other is wrapped in olapCubeUnavailable with
    // the first code as its cause, so callers have only two to tell apart.
    if (result.failed() && result.code() != codes::gridTooLarge && result.code() != codes::olapCubeUnavailable)
        return KTRStoreError(codes::olapCubeUnavailable, result.code());
    return result;
}
