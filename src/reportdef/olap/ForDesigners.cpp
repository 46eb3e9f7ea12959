// What waits for a designer of reports: nothing else calls these functions.

#include "cube/OlapHierarchy.h"
#include "cube/OlapSession.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "messages/definition.h"
#include "messages/grids.h"
#include "messages/olap.h"
#include "reportdef/olap/OlapMembers.h"
#include "reportdef/olap/OlapTexts.h"
#include "reportdef/olap/OlapViews.h"
#include "reportdef/olap/RDOlapCubeInfo.h"

// Doesn't copy the subtotals one by one. It notes which axes of the source have some and builds
// new ones on the same axes of the target, whose own filters and sorts then decide their number
// and place.
void copySubtotalSettings(const OlapView& source, OlapView& target)
{
    std::vector<OlapAxisNumber> axes;
    auto placement = OlapSubtotal::Placement::last;
    for (const OlapAxisNumber axis : {OlapAxisNumber::rows, OlapAxisNumber::columns}) {
        if (const auto& subtotals = source.getAxis(axis).subtotals; !subtotals.empty()) {
            axes.push_back(axis);
            // One placement serves both axes: if the first subtotal of either stands first, the
            // new ones on both are requested there.
            if (subtotals.front().placement == OlapSubtotal::Placement::first)
                placement = OlapSubtotal::Placement::first;
        }
        // The target's old subtotals go even where the source has none, since addSubtotalsToAxis
        // only appends.
        target.getAxis(axis).subtotals.clear();
    }
    for (const OlapAxisNumber axis : axes)
        addSubtotalsToAxis(target, axis, placement);
}

bool RDOlapCubeInfo::isSap() const { return extractColonField(m_connectionText) == u"sap"; }

bool RDOlapCubeInfo::isMsOlap2() const
{
    // The text is split into properties only for an OLE DB for OLAP cube.
    return isOleDbForOlap() && createConnectionProperties(m_connectionText).get(u"PROVIDER") == u"MSOLAP.2";
}

void RDOlapCubeInfo::appendLogonText(KTString& text) const
{
    for (auto [key, value] : {std::pair(u"USR=", &userName), std::pair(u"PWD=", &password)}) {
        // Empty values are left out, and the separator appears only after earlier text. "A=1" with
        // a user but no password becomes "A=1;USR=" and the quoted name.
        if (!value->isEmpty())
            text += KTString(text.isEmpty() ? u"" : u";") + key + KTQuoteStringConverter::addQuotes(*value);
    }
}

bool RDOlapCubeInfo::supportsExcludedDimensions() const
{
    constexpr char16_t name[] = u"SUPPORTS_EXCLUDED_DIMENSIONS";
    // The answer is false as long as there is no session to ask.
    return m_session && m_session->properties.contains(name) && m_session->properties.at(name) == u"true";
}

KTResult<OlapLevels> getLevelRangeBelowMember(const OlapView& view, const KTString& dimension, const OlapMember& member)
{
    OlapLevels levels = TRY(getLevelRange(view, dimension));
    // The member's own level stays in the range: levels 1 to 4 and a member on level 2 give 2 to
    // 4.
    levels.smallest = std::max(levels.smallest, member.level);
    return levels;
}

KTResult<int> getLevelNumberOfNamedMember(const OlapView& view, const KTString& dimension, const KTString& name)
{
    const OlapMember* member = TRY(view.getHierarchy(dimension))->findMember(name);
    // An unknown member gives -1, while a hierarchy that can't be had is returned as an error.
    return member ? member->level : -1;
}

KTString extractColonField(const KTString& stored)
{
    const KTString text = decipherOlapPassword(stored);
    // Takes what stands between the first two colons: in "a:sap:b" start is 2 and end is 5, which
    // gives "sap". With fewer than two colons the result is empty.
    const std::int32_t start = text.find(u":") + 1;
    const std::int32_t end = text.find(u":", start);
    return end == KTString::notFound ? KTString() : text.mid(start, end - start);
}

KTResult<KTString> getConnectionProperty(const OlapConnectionText& text, std::u16string_view key)
{
    const KTString* value = text.find(key);
    // A missing key is an error here, so callers use this for the parts they can't do without.
    if (!value)
        return KTRStoreError(codes::olapMetaDataFailed);
    return *value;
}

KTResult<OlapConnectionParts> getConnectionParts(const KTString& stored)
{
    const OlapConnectionText text = createConnectionProperties(stored);
    OlapConnectionParts parts;
    parts.user = text.get(OlapConnectionText::userKey);
    parts.cube =
        TRY(getConnectionProperty(text, text.find(u"SI_DATABASE") ? u"SI_DATABASE" : OlapConnectionText::cubeKey));
    // The order is one of preference, and the first key present wins: with both OCASERVER and
    // DATABASE, the former is taken. If none is present, the server stays as it was initialized
    // and no error is returned.
    for (const std::u16string_view key : {u"SERVER", u"OCASERVER", u"ASHOST", u"DATABASE"}) {
        if (const KTString* server = text.find(key)) {
            parts.server = *server;
            break;
        }
    }
    parts.dataSource = TRY(getConnectionProperty(text, OlapConnectionText::dataSourceKey));
    return parts;
}

KTResult<std::shared_ptr<OlapView>> cloneViewChain(const OlapView& view, RDOlapCubeInfo& cube)
{
    // The copy is made by saving the chain and restoring it, and is then bound to the given cube.
    // If either step fails, the caller gets the error and no view.
    std::shared_ptr<OlapView> copy = TRY(restoreViewChain(saveViewChain(view)));
    TRY(bindViewToCube(cube, *copy));
    return copy;
}

std::size_t countActiveSorts(const OlapAxis& axis)
{
    return static_cast<std::size_t>(std::ranges::count(axis.sorts, false, &OlapSortEntry::isSuspended));
}

void toggleSortSwitch(OlapSortEntry& sort) { sort.isSuspended = !sort.isSuspended; }

void toggleSortKind(OlapSortEntry& sort)
{
    using enum OlapSortEntry::Kind;
    // Any kind other than ascending becomes ascending.
    sort.kind = sort.kind == ascending ? descending : ascending;
}

void addSubtotalsToAxis(OlapView& view, OlapAxisNumber axis, OlapSubtotal::Placement placement)
{
    using enum OlapSubtotal::Kind;
    const OlapAxis& other = view.getAxis(otherAxis(axis));
    // A filter or an active sort on the other axis overrides the wish of the caller and puts the
    // subtotals last. Suspended sorts don't count.
    if (!other.filters.empty() || countActiveSorts(other) > 0)
        placement = OlapSubtotal::Placement::last;
    auto add = [&](KTCode title, OlapSubtotal::Kind kind) {
        const KTString name = KTString::fromStringTable(title);
        view.getAxis(axis).subtotals.push_back({name, kind, placement});
    };
    // Without filters on the other axis one total is enough. With them, three are added in this
    // order: displayed members, excluded members and all members.
    if (other.filters.empty()) {
        add(codes::gridTotal, displayed);
        return;
    }
    add(codes::olapTotalDisplayed, displayed);
    add(codes::olapTotalExcluded, excluded);
    add(codes::gridTotal, all);
}

RDOlapCubeInfo RDOlapCubeInfo::describe(const KTString& connectionText)
{
    const OlapConnectionText text = OlapConnectionText::parse(connectionText);
    RDOlapCubeInfo cube;
    cube.provider = u"OLE DB for OLAP"; // our members are named in that form
    cube.driverDll = u"vxdb_olap.dll";
    cube.serverName = text.get(OlapConnectionText::dataSourceKey);
    cube.databaseName = text.get(OlapConnectionText::cubeKey);
    cube.setConnectionText(connectionText);
    return cube;
}

std::optional<KTString> RDOlapCubeInfo::getCaptionSet() const
{
    constexpr char16_t name[] = u"Caption set";
    // No value means that the property or the session is missing, which differs from a property
    // with an empty text.
    if (!m_session || !m_session->properties.contains(name))
        return {};
    return m_session->properties.at(name);
}
