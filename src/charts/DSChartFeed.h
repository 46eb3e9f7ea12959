#pragma once

#include "charts/DSChartInterface.h"

// A data window that was cut to the number of rows and columns that a graph can take.
struct DSClampedWindow {
    DSChartWindow window;
    std::int32_t excessPoints = 0;
    std::int32_t pointLimit = 0;
};
// A chart with a numeric axis feeds two columns for each group, and takes half as many.
enum class DSFeeding : bool { cells, pairs };
DSClampedWindow clampDataWindow(DSChartWindow, DSFeeding);

// Says which cell of a value grid is which series and group of a graph. Feeding, colouring and hit tests all go by it.
class DSChartMapping {
public:
    DSChartMapping(DSChartSource&, const DSChartValueGrid&, const ChartGraph&);

    const DSFeeding feeding;
    const DSClampedWindow clamped;
    std::vector<std::int32_t> rows; // of the grid, for each row of the graph's data
    std::vector<std::int32_t> columns;

    // These need the graph to be fed. A negative index stays negative.
    DSChartCell toGrid(ChartElement) const;
    std::optional<ChartSeries::Place> toPlace(DSChartCell) const; // nothing for a cell that isn't shown

private:
    const ChartGraph& m_graph;
};
