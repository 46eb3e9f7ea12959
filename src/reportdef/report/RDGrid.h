#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "ktlib/objects/KTChange.h"
#include "ktlib/objects/KTObjectWithDependencies.h"
#include "ktlib/objects/KTRef.h"
#include "reportdef/Forward.h"

#include <array>
#include <memory>
#include <span>
#include <vector>

class OlapView;

// What a cross-tab sends when one of its summarised fields was removed or replaced.
struct SummarizedFieldChanged {
    static constexpr auto changeCode = KTChange::summarizedFieldChanged;
    std::uint16_t index;
};

// A cross-tab, as fields and charts see it. The grid object notifies its dependents when it is destroyed and when a
// summarised field changes.
class RDCrossTab {
public:
    virtual KTObjectWithDependencies& asObject() = 0;
    virtual std::uint8_t getGridId() const = 0; // unique among the cross-tabs of the report

    virtual std::size_t getNSummarizedFields() const = 0;
    virtual RDFieldDefinition* getSummarizedField(std::size_t index) const = 0; // null past the end
    // The groups are ordered from the outermost inwards and exclude the grand totals.
    virtual std::span<RDGroupOptions* const> getRowGroups() const = 0;
    virtual std::span<RDGroupOptions* const> getColumnGroups() const = 0;
    virtual KTString getGroupName(bool ofRow, std::size_t index) const = 0; // as formulas write it; empty past the end
    virtual void visitFields(RDFieldVisit&) = 0; // visits the fields of its cells and formats
    virtual bool canComputeWhileReading() const = 0;
    virtual bool needsSectionFields() const = 0; // true also in runs that only display computed values

protected:
    ~RDCrossTab() = default;
};

// A named dimension of a cube, and the range of values that can be selected in it.
struct RDOlapDimension {
    KTString name;
    std::uint16_t lowest = 0;
    std::uint16_t highest = 0;
};

// Selects one member of a dimension that isn't on the axes.
class RDOlapQualification {
public:
    virtual ~RDOlapQualification() = default;
    virtual std::unique_ptr<RDOlapQualification> clone() const = 0;
    virtual KTCode store(KTRecordArchive&) const = 0; // writes complete records
    virtual KTString getDimensionName() const = 0;
    virtual KTString getMemberName() const = 0;
};

// The settings of an older chart, from which the grid that it shows works out its conditions.
struct RDOlapGridConditions {
    enum Layout : std::int32_t { rows, columns, rowsThenColumns, columnsThenRows };
    static constexpr std::int32_t asShown = 1; // the value kind of a chart that takes the members as the grid has them

    std::int32_t layout = columns;
    std::int32_t valueKind = 0;
    bool usesSecondCondition = false;
    std::array<KTString, 2> dimensionNames;
    std::array<std::uint32_t, 2> values {};
};

// What a grid has found when it was compared with its cube.
struct RDOlapVerification {
    bool lacksDimension = false; // of its rows or columns
    bool lostPageDimension = false; // which the grid has dropped
};

// An OLAP grid, as charts see it. The grid object notifies its dependents when it is destroyed and when its dimensions
// or axes change.
class RDOlapGrid {
public:
    virtual KTObjectWithDependencies& asObject() = 0;
    virtual std::uint8_t getGridId() const = 0; // unique among the OLAP grids of the report

    // The innermost is first. Consecutive levels of one dimension count once.
    virtual std::vector<RDOlapDimension> getRowDimensions() const = 0;
    virtual std::vector<RDOlapDimension> getColumnDimensions() const = 0;
    virtual bool isInOlderForm() const = 0; // until its cube is first opened
    virtual void chooseChartDimensions(RDOlapGridConditions&) const = 0; // only for the older form
    virtual bool qualifiesDimensions() const = 0;
    virtual RDFieldDefinition* getValueField() const = 0; // null if its cells show nothing
    virtual void visitFields(RDFieldVisit&) = 0;
    virtual bool hasDataDependentContent() const = 0;

    // These open the cube.
    virtual KTResult<std::shared_ptr<OlapView>> getBoundView() = 0;
    virtual KTResult<RDOlapVerification> verifyAgainstCube() = 0;

protected:
    ~RDOlapGrid() = default;
};
