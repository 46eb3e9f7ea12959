/*
 * Lets headers name these classes without including their definitions.
 */
#pragma once

#include "cube/Forward.h"

class RDOLAPCubeManager;
class RDOlapCubeInfo;
