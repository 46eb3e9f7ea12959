// What waits for a designer of reports, beside the editor: nothing else calls these functions.

#include "charts/DSChartInterface.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

DSChartInterface::Region DSChartInterface::hitTestRegions(TwipPoint point, const TwipRect& rect) const
{
    if (getGroupLabelBounds(rect).contains(point))
        return Region::groupLabels;
    return getAreaBounds(rect).contains(point) ? Region::area : Region::none;
}

KTCode DSChartInterface::loadGraphFromBytes(std::span<const std::byte> bytes)
{
    return getGraph().load({reinterpret_cast<const char*>(bytes.data()), bytes.size()})
        ? success
        : KTRStoreError(codes::notSupported);
}

std::unique_ptr<ChartGraph> DSChartInterface::cloneGraph(const ChartGraph& graph)
{
    return std::make_unique<ChartGraph>(graph);
}
