#pragma once

#include "print/totaller/DSGroupNodeRef.h"

#include <bitset>

class DSTotaller;
class KTRecordArchive;

// Which part of the group tree a viewer asks for.
struct DSGroupTreeRequest {
    std::optional<DSGroupPath> startPath; // only the groups on the way to this one, around it and below it
    std::uint32_t startIndex = 0; // the first child of that group to be written
    std::uint16_t extraDepth = 0; // the number of levels below that group; 0: all
    std::array<std::uint16_t, maxGroupLevels> limits {}; // the most groups of levels 1 to 25; 0: no limit
    std::function<KTCode(KTRecordArchive&)> writeTrailer; // optional; called before the end record
};

// What the tree says about the report. The sets are indexed by level.
struct DSGroupTreeSettings {
    bool includesGroupTree = true; // otherwise only the header is written
    std::bitset<maxGroupLevels + 1> levelsWithAreaFlag; // the header's mask names all other levels
    std::bitset<maxGroupLevels + 1> flaggedAreaPairs;
    bool hasSeveralDataSets = false;
    DSGroupPath drillDownOffsets; // added to each path of a drill-down data source
    std::function<KTResult<bool>(const DSGroupNodeRef&)> isShown; // null: all groups are
};

// Writes the names and paths of the groups for a viewer, level by level.
KTCode writeGroupTree(KTRecordArchive&, DSTotaller&, const DSGroupTreeRequest&, const DSGroupTreeSettings&);
