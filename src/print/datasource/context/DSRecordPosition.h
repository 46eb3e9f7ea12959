#pragma once

// The saved position of a data context. Page generation keeps one for each page. The default one is the start of the
// report.
struct DSRecordPosition {
    static constexpr std::uint32_t noRecord = UINT32_MAX;

    struct Entry {
        std::uint32_t recordNumber = noRecord;
        bool isGroupStart = false;
        bool isGroupEnd = false;
        std::uint16_t groupStartLevel = 0;
        std::uint16_t groupEndLevel = 0;
        std::vector<std::int32_t> hierarchyPositions; // by group level; -1 where there is none

        bool isSet() const { return recordNumber != noRecord; }
        bool operator==(const Entry&) const = default;
    };

    Entry previous;
    Entry current;
    Entry next;
    std::uint32_t recordCounter = 0; // the records that were shown before the current one
    std::uint32_t groupCounter = 0; // the groups that were started after the first one
    std::uint32_t groupLevel = 0; // see DSDataContext::groupLevel
    bool usesHierarchyRecord = false;

    bool operator==(const DSRecordPosition&) const = default;
};
