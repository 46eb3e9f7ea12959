#pragma once

#include "print/crosstab/DSValueGrid.h"
#include "print/records/DSFieldLayout.h"
#include "print/totaller/DSSummaryValueArray.h"

#include <deque>

class FLRecordContext;

struct DSCrossTabCell {
    std::uint16_t column;
    DSSummaryValueArray values;
};

// A row group or a column group while a cross-tab is totalled.
struct DSCrossTabGroup {
    DSGridHeaderNode node; // its index is the order of creation, until the axis is put in order
    std::string key;
    std::optional<std::int16_t> lastBoolean; // in place of the key, for conditions such as "every Yes"
    DSCrossTabGroup* parent = nullptr;
    std::vector<DSCrossTabGroup*> children;
    std::vector<DSCrossTabCell> cells; // of a row
};

// The record that is being totalled. Running totals are known only to a context.
struct DSCrossTabRecord {
    SRRecord& record;
    FLRecordContext* context = nullptr;

    KTResult<const void*> getValue(const DSBoundField&) const; // null for an empty field
};

// Divides records into the groups of the rows or of the columns. The root of its tree is the grand total.
class DSCrossTabAxis {
public:
    DSCrossTabAxis(RDGridAxis, std::span<RDGroupOptions* const>, KTCase);
    DSCrossTabAxis(const DSCrossTabAxis&) = delete;

    KTResult<bool> accepts(const DSCrossTabRecord&) const; // a specified order may discard it
    // Returns the record's innermost group. Fails when the axis would have too many groups.
    KTResult<DSCrossTabGroup*> findOrAddGroup(const DSCrossTabRecord&);

    DSCrossTabGroup& getRoot() { return m_groups.front(); }
    std::vector<DSCrossTabGroup*> getGroups(); // in the order of creation
    bool hasRepeatedGroups() const; // groups in the order of arrival may have equal values
    // Sorts the groups by their values, and returns all in build order. Their nodes get these indexes.
    std::vector<DSCrossTabGroup*> putInOrder();

private:
    struct Level {
        Level(const RDGroupOptions&, KTCase);

        const RDGroupOptions& options;
        DSBoundField groupingField;
        DSBoundField secondaryField;
        DSSortKeyMaker keyMaker;
        bool keepsArrivalOrder;
        bool comparesBooleanChanges;
        bool isRunningTotal;
        bool discardsOtherValues;
    };
    using Place = std::pair<const DSCrossTabGroup*, std::string_view>; // parent and key
    struct PlaceHash {
        std::size_t operator()(const Place&) const;
    };

    KTResult<DSCrossTabGroup*> findOrAddChild(DSCrossTabGroup& parent, Level&, const DSCrossTabRecord&);
    KTResult<DSCrossTabGroup*> addChild(DSCrossTabGroup& parent, const Level&, const DSCrossTabRecord&);
    void appendInOrder(DSCrossTabGroup&, std::vector<DSCrossTabGroup*>&);

    std::vector<Level> m_levels; // from level 1 on
    std::deque<DSCrossTabGroup> m_groups;
    std::unordered_map<Place, DSCrossTabGroup*, PlaceHash> m_index; // of the levels that are sorted
    std::string m_key;
};
