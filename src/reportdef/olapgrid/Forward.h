/*
 * Declares the grid's types by name, so that headers can point to them without including their
 * definitions.
 */
#pragma once

#include "reportdef/grid/Forward.h"

struct RDOlapDimension;
struct RDOlapDimensionSelection;
struct RDOlapGridConditions;
class RDOlapGridDefinition;
class RDOlapGridFieldLink;
class RDOlapGridGroup;
class RDOlapGridObject;
class RDOlapGridQualifyDimCondition;
class RDOlapGridSectionHeadingObject;
struct RDOlapLevelRange;
struct RDSectHeadElement;
