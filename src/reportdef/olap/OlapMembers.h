#pragma once

#include "cube/OlapHierarchy.h"
#include "cube/OlapView.h"

// Levels, display texts and selections of the dimensions of a view. Whatever takes a view needs it linked to its cube,
// and fails with olapMetaDataFailed for a dimension or member that the cube doesn't have.

// --- Levels. Level 0, whose one member stands for all, isn't part of a range.

KTResult<OlapLevels> getLevelRange(const OlapView&, const KTString& dimension);

// --- Texts

// The dimension's own kind. Without one it is the caption if the grid qualifies its dimensions, else the unique name.
OlapDisplayKind getMemberDisplayKind(const OlapDimension&, bool qualifiesDimensions);
KTString formatMemberText(const OlapMember&, OlapDisplayKind); // empty for an unknown kind
KTResult<KTString> getMemberDisplayTextByName(
    const OlapView&, const KTString& dimension, const KTString& member, bool qualifiesDimensions);

struct OlapMemberTexts {
    KTString displayText;
    KTString identifyingText;
};
// Fails with notSupported when the member lies above that level.
KTResult<OlapMemberTexts> getAncestorTexts(const OlapMember&, std::uint16_t level, OlapDisplayKind);

// --- Selections

void setSelectionMemberText(OlapDimension&, const KTString& member); // then it shows only that member

// Makes the member current and returns its display text. A dimension that the view lacks is notSupported.
KTResult<KTString> selectPageMember(
    OlapView&, const KTString& dimension, const KTString& member, bool qualifiesDimensions);

// The values of a parameter that says which members are opened. They are unique names.
struct OlapDrillState {
    struct Range {
        std::optional<KTString> start; // none: from the first member of the dimension
        std::optional<KTString> end; // none: to the last one
        bool includesStart = true;
        bool includesEnd = true;
    };
    std::vector<KTString> members; // these count only when there are no ranges
    std::vector<Range> ranges;
    std::vector<KTString> defaultValues; // with ranges, all of them must be members
};
// Closes all members of the dimension, then opens those of the state that lie on these levels.
KTCode applyDrillState(OlapView&, const KTString& dimension, OlapLevels, const OlapDrillState&);

// --- For designers

// Adds all members of level 1 but the one at that place, which is counted from 1.
KTCode addMembersToSelection(OlapView&, const KTString& dimension, std::size_t skipped = 0);

KTResult<OlapLevels> getLevelRangeBelowMember(const OlapView&, const KTString& dimension, const OlapMember&);
KTResult<int> getLevelNumberOfNamedMember(const OlapView&, const KTString& dimension, const KTString& member); // or -1
