#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTString.h"

class ChartGraph;
class DSChartValueGrid;
struct RDChartOptions;

// The rows and columns of a value grid that a chart shows. Both ends are included, so an empty one ends at -1.
struct DSChartWindow {
    std::int32_t firstRow = 0;
    std::int32_t firstColumn = 0;
    std::int32_t lastRow = -1;
    std::int32_t lastColumn = -1;

    bool operator==(const DSChartWindow&) const = default;
};

// What the chart interface reads of a chart. A chart object offers sample data this way, and a chart instance the data
// of its place in the report. Rows are series and columns are groups.
class DSChartSource {
public:
    virtual RDChartOptions& getOptions() = 0;
    virtual ChartGraph& getGraph() = 0;
    virtual DSChartValueGrid* getValueGrid() = 0; // null when there is no data
    virtual KTString getSubtitle() = 0;
    virtual TwipSize getObjectSize() = 0;

    virtual bool isSingleSeries() = 0; // the smallest and the largest value can be searched for
    virtual bool detachesSlice() = 0;
    // Returns whether a click on that cell leads to a group. A chart with a single series sets the row to -1.
    virtual bool findDrillDownCell(std::int32_t& row, std::int32_t& column) = 0;
    virtual DSChartWindow getDataWindow() = 0;
    virtual KTString getNotice() = 0; // why nothing can be shown; it takes the chart's place
    virtual bool setDataWindow(DSChartWindow) = 0; // false when the source has a fixed window

protected:
    ~DSChartSource() = default;
};
