#include "automation/grids/Grids.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "interfaces/IOlapGridObjectFront.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

namespace {

// A host sees only what the grid shares with all report objects.
class RDOlapGridObjectProxy : public RDObjectProxyOf<RDOlapGridObject> {
public:
    using VCOMProxyOf::VCOMProxyOf;
};

} // namespace

void registerOlapGridProxy() { registerObjectProxy<RDOlapGridObjectProxy, IOlapGridObjectFront>(); }
