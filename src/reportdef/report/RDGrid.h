#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "ktlib/objects/KTObjectWithDependencies.h"
#include "ktlib/objects/KTRef.h"
#include "reportdef/Forward.h"

#include <memory>
#include <span>
#include <vector>

// A cross-tab, as fields and charts see it. The grid object tells its dependents goingAway, and the code below.
class RDCrossTab {
public:
    // A summarised field went or changed; data points to its index (u16).
    static constexpr std::uint16_t summarizedFieldChanged = 8;

    virtual KTObjectWithDependencies& asObject() = 0;
    virtual std::uint8_t getGridId() const = 0; // unique among the cross-tabs of the report

    virtual std::size_t getNSummarizedFields() const = 0;
    virtual RDFieldDefinition* getSummarizedField(std::size_t index) const = 0; // null past the end
    // From the outermost inwards, without grand totals.
    virtual std::span<RDGroupOptions* const> getRowGroups() const = 0;
    virtual std::span<RDGroupOptions* const> getColumnGroups() const = 0;
    virtual KTString getGroupName(bool ofRow, std::size_t index) const = 0; // in formulas; empty past the end
    virtual void visitFields(RDFieldVisit&) = 0; // all that its fields and formats refer to
    virtual bool canComputeWhileReading() const = 0;
    virtual bool needsSectionFields() const = 0; // in each run, also those that only show what others computed

protected:
    ~RDCrossTab() = default;
};

// A dimension of a cube, by its name, and the values that can select in it.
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
    virtual KTCode store(KTRecordArchive&) const = 0; // records of its own
    virtual KTString getDimensionName() const = 0;
    virtual KTString getMemberName() const = 0;
};

// A question to a cube. Axes are 1 (rows), 2 (columns) and 3 (what only selects); places are counted from 0.
class RDOlapQuery {
public:
    static constexpr int atEnd = -1;

    virtual ~RDOlapQuery() = default;
    virtual KTResult<std::vector<KTString>> getDimensions(int axis) = 0;
    virtual KTCode selectValue(const KTString& dimension, std::uint32_t value) = 0;
    virtual KTCode selectMember(const KTString& dimension, const KTString& member) = 0;
    virtual KTCode moveDimension(int axis, std::size_t place, int toAxis, int toPlace) = 0;
    virtual KTCode exchangeDimensions(int axis, std::size_t place, int otherAxis, std::size_t otherPlace) = 0;
    virtual KTCode exchangeAxes(int axis, int otherAxis) = 0;
};

// What a chart takes over from the grid that it shows.
struct RDOlapGridConditions {
    std::int32_t layout = 1;
    std::int32_t valueKind = 0;
    bool usesSecondCondition = false;
    std::vector<KTString> dimensionNames;
    std::vector<std::uint32_t> values;
};

// An OLAP grid, as charts see it. The grid object tells its dependents goingAway, and the codes below.
class RDOlapGrid {
public:
    static constexpr std::uint16_t dimensionsChanged = 13;
    static constexpr std::uint16_t axesExchanged = 1071;

    virtual KTObjectWithDependencies& asObject() = 0;
    virtual std::uint8_t getGridId() const = 0; // unique among the OLAP grids of the report

    // Consecutive levels of one dimension count once.
    virtual KTResult<std::vector<RDOlapDimension>> getRowDimensions() = 0;
    virtual KTResult<std::vector<RDOlapDimension>> getColumnDimensions() = 0;
    virtual KTCode loadMetaData() = 0; // of the cube, before the grid is stored
    virtual KTCode updateConditions(RDOlapGridConditions&) = 0;
    virtual KTResult<std::unique_ptr<RDOlapQuery>> createQuery() = 0;
    virtual void visitFields(RDFieldVisit&) = 0;
    virtual bool hasDataDependentContent() const = 0;

protected:
    ~RDOlapGrid() = default;
};
