#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "ktlib/objects/KTChange.h"
#include "ktlib/objects/KTObjectWithDependencies.h"
#include "ktlib/objects/KTRef.h"
#include "reportdef/Forward.h"

#include <memory>
#include <span>
#include <vector>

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

// A query on a cube. The axes are 1 (rows), 2 (columns) and 3 (dimensions that only filter). Positions on an axis are
// counted from 0.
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

// The settings that a chart copies from the grid that it shows.
struct RDOlapGridConditions {
    std::int32_t layout = 1;
    std::int32_t valueKind = 0;
    bool usesSecondCondition = false;
    std::vector<KTString> dimensionNames;
    std::vector<std::uint32_t> values;
};

// An OLAP grid, as charts see it. The grid object notifies its dependents when it is destroyed and when its dimensions
// or axes change.
class RDOlapGrid {
public:
    virtual KTObjectWithDependencies& asObject() = 0;
    virtual std::uint8_t getGridId() const = 0; // unique among the OLAP grids of the report

    // Consecutive levels of one dimension count once.
    virtual KTResult<std::vector<RDOlapDimension>> getRowDimensions() = 0;
    virtual KTResult<std::vector<RDOlapDimension>> getColumnDimensions() = 0;
    virtual KTCode loadMetaData() = 0; // reads the cube's description; called before the grid is stored
    virtual KTCode updateConditions(RDOlapGridConditions&) = 0;
    virtual KTResult<std::unique_ptr<RDOlapQuery>> createQuery() = 0;
    virtual void visitFields(RDFieldVisit&) = 0;
    virtual bool hasDataDependentContent() const = 0;

protected:
    ~RDOlapGrid() = default;
};
