/*
 * Holds the one table of creation functions, null until set.
 */
#include "reportdef/containers/RDUpperLayers.h"

static RDUpperLayers upperLayers;

void setUpperLayers(const RDUpperLayers& layers) { upperLayers = layers; }

const RDUpperLayers& getUpperLayers() { return upperLayers; }
