#pragma once

#include "charts/valuegrid/DSValueGrids.h"

class ChartHighlightingList;
class DSGroupNodeRef;
class RDCrossTabValueGridDefinition;
class RDDetailValueGridDefinition;
class RDGroupOptions;
class RDStandardValueGridDefinition;

inline const void* toPointer(const RDValueBytes& value) { return value.empty() ? nullptr : value.data(); }

// A group as it names a row or a column.
struct DSGridHeading {
    RDFieldDefinition* field = nullptr; // the one that is grouped by
    RDValueBytes value; // empty for nulls, named groups and "Others"
    KTString name;
};

// Returns the value that stands for a group: that of the condition field, or the day on which its period begins.
RDValueBytes makeGroupValue(const void* value, const RDGroupOptions&);

// Writes groups, series and values into a grid, together with the colours of the chart's highlighting.
class DSValueGridWriter {
public:
    using Index = DSGridValueBase::Index;
    static constexpr std::uint32_t maxGroups = 65534;

    explicit DSValueGridWriter(DSGridValueBase&);

    DSGridValueBase& getGrid() const { return m_grid; }
    Index addGroup(const DSGridHeading&);
    // Returns the series of that value. A list in its original order may come back to a value within one group. It then
    // has another series, since totals such as averages can't be added up.
    Index findOrAddSeries(const DSGridHeading&, Index group);
    // Adds those that the first groups may lack where they belong, if the series have an order of their own.
    void addSeriesInOrder(std::span<const DSGridHeading>, const RDGroupOptions&, KTCase);
    // A null value leaves its cell empty.
    void setValue(Index series, Index group, const RDFieldDefinition&, const void* value, std::uint16_t layer = 0);
    void highlight(Index series, Index group, const RDFieldDefinition*, const void* value);

private:
    struct Use {
        Index group = DSGridValueBase::whole; // the last one that has the value
        std::size_t count = 0; // in that group
    };
    Index addSeries(const DSGridHeading&, std::size_t occurrence);

    DSGridValueBase& m_grid;
    const ChartHighlightingList* m_highlighting;
    std::unordered_map<Index, Use> m_uses; // by the first series of a value
};

// A group with its totals and subgroups: one of the report, or one that a chart has made from detail records.
class DSChartedGroup {
public:
    using Visit = std::function<KTCode(const DSChartedGroup&)>;

    virtual KTCode forEachChild(const Visit&) const = 0; // up to DSValueGridWriter::maxGroups
    virtual KTResult<DSGridHeading> getHeading(RDFieldDefinition* conditionField) const = 0;
    virtual KTResult<RDValueBytes> getTotal(const RDFieldDefinition&) const = 0; // empty: none

protected:
    ~DSChartedGroup() = default;
};

// The subgroups become the groups of the grid. Its series are their subgroups, or else the value fields.
KTCode fillFromGroups(DSValueGridWriter&, const RDStandardValueGridDefinition&, const DSChartedGroup&, KTCase);
KTCode fillFromRecords(DSValueGridWriter&, const RDDetailValueGridDefinition&, DSDataContext&, const DSGroupNodeRef&,
    KTRef<DSDataContext>& lastWalk);
KTCode fillValueGridFromCrossTab(DSValueGridWriter&, const RDCrossTabValueGridDefinition&, DSDataContext&);
