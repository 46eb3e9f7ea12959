#include "automation/charts/Charts.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "interfaces/IMapObjectFront.h"
#include "reportdef/map/RDMapObject.h"

// A map has only the members that all objects have.
using RDMapObjectProxy = RDObjectProxyOf<RDMapObject>;

void registerMapProxy() { registerObjectProxy<RDMapObjectProxy, IMapObjectFront>(); }
