#pragma once

#include "ktlib/archive/KTRecordLayout.h"

// One member of a selection.
struct RDOlapFieldInfo {
    enum class Kind : std::int32_t { ignored = 0, included = 1, excluded = 2 };

    KTString memberName; // its path from the top of the dimension
    Kind kind = Kind::ignored;

    bool operator==(const RDOlapFieldInfo&) const = default;
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);
};

// The members that a grid of the older form shows of one dimension. The levels of that dimension share it. Binding the
// grid to its cube moves it into the view.
struct RDOlapDimensionSelection {
    enum class Kind : std::int32_t { all = 0, listed = 1 }; // files have further numbers, which count as listed

    KTString dimensionName;
    std::int16_t firstLevel = -1;
    std::int16_t lastLevel = -1;
    Kind selectionKind = Kind::all;
    std::vector<RDOlapFieldInfo> members;

    bool selectsAll() const { return selectionKind == Kind::all; }
    bool operator==(const RDOlapDimensionSelection&) const = default;
    static KTRecordLayout layout();
};

// The levels that a dimension has in its cube. The levels of that dimension share it.
struct RDOlapLevelRange {
    std::int32_t smallestLevel = -1;
    std::int32_t largestLevel = -1;

    bool operator==(const RDOlapLevelRange&) const = default;
    static KTRecordLayout layout();
};
