#pragma once

#include "reportdef/Forward.h"

// What cross-tabs and OLAP grids share
class RDFieldGrid;
class RDGridCell;
class RDGridGroup;
class RDGridObject;
class RDGridObjectDefinition;
struct RDGridStyle;

// Cross-tabs
class RDCrossTabDefinition;
class RDCrossTabGroup;
class RDCrossTabObject;

// The objects inside a grid (reportdef/reportobj)
class RDFieldObjectInCrossTab;
class RDTextObjectInCrossTab;
