/*
 * Finds members of OLAP dimensions by name, turns them into display texts, and changes which ones
 * are selected or opened in a view. The view's dimension holds the state that is changed, as lists
 * of unique names, while the hierarchy of the same name supplies the members and their order.
 * Failed lookups are returned as error codes.
 */
#include "reportdef/olap/OlapMembers.h"

#include "cube/OlapSession.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "messages/olap.h"

// As a template it serves constant and changeable views alike, and the dimension it returns is
// constant or not to match.
template <typename View>
static auto getViewDimension(View& view, const KTString& name) -> KTResult<decltype(view.findDimension(name))>
{
    if (auto* dimension = view.findDimension(name))
        return dimension;
    return KTRStoreError(codes::olapMetaDataFailed, KTRStoreError(codes::olapDimensionNotFound));
}

// --- Levels

KTResult<OlapLevels> getLevelRange(const OlapView& view, const KTString& name)
{
    const std::shared_ptr<OlapSession>& session = view.getSession();
    const OlapDimensionInfo* dimension = session ? session->findDimension(name) : nullptr;
    if (!dimension)
        return KTRStoreError(codes::olapMetaDataFailed);
    // Levels count from 1, so a dimension with four of them gives 1 to 4.
    return OlapLevels {1, static_cast<std::uint16_t>(dimension->levels.size())};
}

// --- Texts

OlapDisplayKind getMemberDisplayKind(const OlapDimension& dimension, bool qualifiesDimensions)
{
    // A kind set on the dimension itself takes precedence over the general setting.
    return dimension.displayKind.value_or(qualifiesDimensions ? OlapDisplayKind::caption : OlapDisplayKind::uniqueName);
}

KTString formatMemberText(const OlapMember& member, OlapDisplayKind kind)
{
    switch (kind) {
    case OlapDisplayKind::caption:
        return member.caption;
    case OlapDisplayKind::name:
        return member.name;
    case OlapDisplayKind::captionAndName:
        // A subtotal shows only its caption. Another member with the caption Sales and the name S1
        // becomes "Sales : S1".
        return member.kind == OlapMember::Kind::subtotal ? member.caption : member.caption + u" : " + member.name;
    case OlapDisplayKind::uniqueName:
        return member.uniqueName;
    }
    return {};
}

KTResult<KTString> getMemberDisplayTextByName(
    const OlapView& view, const KTString& dimension, const KTString& member, bool qualifiesDimensions)
{
    const OlapDisplayKind kind = getMemberDisplayKind(*TRY(getViewDimension(view, dimension)), qualifiesDimensions);
    return formatMemberText(*TRY(view.getMember(dimension, member)), kind);
}

KTResult<OlapMemberTexts> getAncestorTexts(const OlapMember& member, std::uint16_t level, OlapDisplayKind kind)
{
    const OlapMember* ancestor = member.getAncestor(level);
    // A member without an ancestor on the requested level is an error, not an empty text.
    if (!ancestor)
        return KTRStoreError(codes::notSupported);
    return OlapMemberTexts {formatMemberText(*ancestor, kind), ancestor->uniqueName};
}

// --- Selections

KTCode addMembersToSelection(OlapView& view, const KTString& name, std::size_t skipped)
{
    OlapDimension& dimension = *TRY(getViewDimension(view, name));
    std::size_t place = 0;
    for (const OlapMember& member : TRY(view.getHierarchy(name))->getMembers()) {
        // Only members on level 1 are counted, starting at 1. Of A, B and C, a skipped value of 2
        // leaves out B, and 0 leaves out none. Earlier selections stay, so a member already
        // selected appears twice.
        if (member.level == 1 && ++place != skipped)
            dimension.selected.push_back(member.uniqueName);
    }
    return success;
}

void setSelectionMemberText(OlapDimension& dimension, const KTString& member)
{
    dimension.clearSelection();
    dimension.selected = {member};
}

KTResult<KTString> selectPageMember(
    OlapView& view, const KTString& dimension, const KTString& member, bool qualifiesDimensions)
{
    // Checked first, so that an unknown dimension gives notSupported and the view stays unchanged.
    if (!view.findDimension(dimension))
        return KTRStoreError(codes::notSupported);
    TRY(view.setCurrentMember(dimension, member));
    return getMemberDisplayTextByName(view, dimension, member, qualifiesDimensions);
}

// --- Drill states

// Where a member lies below the one before it, those between them are opened too. Otherwise it couldn't be seen.
static std::vector<const OlapMember*> findDrilledMembers(
    const OlapHierarchy& hierarchy, OlapLevels levels, const std::vector<KTString>& names)
{
    std::vector<const OlapMember*> opened;
    for (const KTString& name : names) {
        const OlapMember* member = hierarchy.findMember(name);
        // Names that are unknown or lie outside the levels are passed over without an error.
        if (!member || !levels.contains(member->level))
            continue;
        if (const OlapMember* earlier = opened.empty() ? nullptr : opened.back();
            earlier && earlier->contains(*member)) {
            // After a member on level 1, one below it on level 4 first brings in its ancestors on
            // levels 2 and 3. Only the last opened member is compared, so the order of the names
            // matters.
            for (auto level = static_cast<std::uint16_t>(earlier->level + 1); level < member->level; ++level)
                opened.push_back(member->getAncestor(level));
        }
        opened.push_back(member);
    }
    return opened;
}

// A bound that is no member on these levels is never met.
static void addDrilledRange(const OlapHierarchy& hierarchy, OlapLevels levels, const OlapDrillState::Range& range,
    std::vector<const OlapMember*>& opened)
{
    const OlapMember* start = range.start ? hierarchy.findMember(*range.start) : nullptr;
    const OlapMember* end = range.end ? hierarchy.findMember(*range.end) : nullptr;
    // Without a start bound the range begins at the first member.
    bool hasStarted = !range.start;
    bool hasEnded = false;
    for (const OlapMember& member : hierarchy.getMembers()) {
        if (!levels.contains(member.level))
            continue;
        // Both flags are updated before the test below, which relies on hasStarted for members
        // between the bounds.
        hasStarted |= &member == start;
        hasEnded |= &member == end;
        // The bounds follow their own flags. From B, excluded, to D, included, the members A to E
        // give C and D. If one member is both bounds, the flag of the start decides.
        if (&member == start ? range.includesStart : &member == end ? range.includesEnd : hasStarted)
            opened.push_back(&member);
        if (hasStarted && hasEnded)
            return;
    }
}

KTCode applyDrillState(OlapView& view, const KTString& name, OlapLevels levels, const OlapDrillState& state)
{
    OlapDimension& dimension = *TRY(getViewDimension(view, name));
    const OlapHierarchy& hierarchy = *TRY(view.getHierarchy(name));
    std::vector<const OlapMember*> opened;
    // Ranges take precedence: if there are any, the list of single members is ignored.
    if (state.ranges.empty()) {
        opened = findDrilledMembers(hierarchy, levels, state.members);
    } else {
        // The default values are only looked up, and one that can't be found ends the call with
        // its error.
        for (const KTString& value : state.defaultValues)
            TRY(view.getMember(name, value));
        for (const OlapDrillState::Range& range : state.ranges)
            addDrilledRange(hierarchy, levels, range, opened);
    }
    // The old list is cleared only after all lookups have succeeded, so an error leaves the
    // dimension as it was.
    dimension.opened.clear();
    for (const OlapMember* member : opened)
        dimension.opened.push_back(member->uniqueName);
    return success;
}
