#pragma once

#include "plugins/pagereader/ObjectReader.h"

namespace pages {

// Reads the content of a grid, from the record after the grid's own. `origin` is the corner of its section.
KTResult<std::shared_ptr<const Grid>> readGrid(
    RecordReader&, const SharedTables&, std::span<const DesignedObject>, TwipPoint origin);
// Likewise for the labels that follow an OLAP grid. They are inserted before the last object, which is that grid.
KTCode readOlapLabels(
    RecordReader&, const SharedTables&, std::span<const DesignedObject>, TwipPoint origin, std::vector<Object>&);

} // namespace pages
