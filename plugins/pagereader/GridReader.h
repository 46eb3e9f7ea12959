#pragma once

#include "plugins/pagereader/ObjectReader.h"

namespace pages {

// Reads the content of a grid, from the record after the grid's own. `origin` is the corner of its section. The labels
// of an OLAP grid are appended to the list.
KTResult<std::shared_ptr<const Grid>> readGrid(
    RecordReader&, const SharedTables&, std::span<const DesignedObject>, TwipPoint origin, std::vector<Object>& labels);

} // namespace pages
