#pragma once

#include "charts/valuegrid/DSValueGrids.h"

class ChartHighlightingList;
class DSGroupNodeRef;
class RDCrossTabValueGridDefinition;
class RDDetailValueGridDefinition;
class RDStandardValueGridDefinition;

inline const void* toPointer(const RDValueBytes& value) { return value.empty() ? nullptr : value.data(); }

// A group as it names a row or a column.
struct DSGridHeading {
    RDFieldDefinition* field = nullptr; // the one that is grouped by
    RDValueBytes value; // empty for nulls, named groups and "Others"
    KTString name;
};

// Writes groups, series and values into a grid, together with the colours of the chart's highlighting.
class DSValueGridWriter {
public:
    using Index = DSGridValueBase::Index;
    static constexpr std::uint32_t maxGroups = 65534;

    explicit DSValueGridWriter(DSGridValueBase&);

    DSGridValueBase& getGrid() const { return m_grid; }
    Index addGroup(const DSGridHeading&);
    Index findOrAddSeries(const DSGridHeading&);
    // A null value leaves its cell empty.
    void setValue(Index series, Index group, const RDFieldDefinition&, const void* value, std::uint16_t layer = 0);
    void highlight(Index series, Index group, const RDFieldDefinition*, const void* value);

private:
    DSGridValueBase& m_grid;
    const ChartHighlightingList* m_highlighting;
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
KTCode fillFromRecords(DSValueGridWriter&, const RDDetailValueGridDefinition&, DSDataContext&, const DSGroupNodeRef&);
KTCode fillValueGridFromCrossTab(DSValueGridWriter&, const RDCrossTabValueGridDefinition&, DSDataContext&);
