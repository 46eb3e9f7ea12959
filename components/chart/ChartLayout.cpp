#include "chart/ChartPlots.h"

namespace {

constexpr double smallestRoom = 60;

void addHeadings(ChartCanvas& canvas, ChartBox& room)
{
    constexpr struct {
        ChartObject object;
        ChartAttribute isShown;
        ChartSide side;
    } headings[] = {
        {ChartObject::title, ChartAttribute::showTitle, ChartSide::top},
        {ChartObject::subtitle, ChartAttribute::showSubtitle, ChartSide::top},
        {ChartObject::footnote, ChartAttribute::showFootnote, ChartSide::bottom},
    };
    const double top = room.top;
    for (const auto& [object, isShown, side] : headings) {
        if (canvas.graph.isOn(isShown))
            canvas.addTitle(object, canvas.getTextStyle(object), canvas.graph.getText(object), room, side);
    }
    if (room.top > top)
        room.top += std::min(textGap, room.height() / 40);
}

auto choosePlot(ChartType type)
{
    if (type.isThreeD())
        return plotThreeD;
    if (type.isPie())
        return plotPies;
    if (type.hasPoints())
        return plotPoints;
    if (type.is(ChartType::stock) || type.is(ChartType::dualStock))
        return plotStock;
    if (type.family == ChartFamily::special && type.minor >= ChartType::radar
        && type.minor <= ChartType::dualStackedRadar)
        return plotRadar;
    if (type.is(ChartType::dateBars))
        return plotDateBars;
    if (type.is(ChartType::histogram))
        return plotHistogram;
    if (type.is(ChartType::funnel))
        return plotFunnel;
    return type.is(ChartType::dial) ? plotDials : plotGroups;
}

bool hasRoom(const ChartBox& room) { return room.width() >= smallestRoom && room.height() >= smallestRoom; }

} // namespace

std::shared_ptr<const ChartPicture> layOutChart(const ChartGraph& graph, TwipSize size)
{
    auto picture = std::make_shared<ChartPicture>();
    picture->size = size;
    ChartCanvas canvas(graph, *picture);
    ChartBox room = canvas.frame.inset(std::min(90.0, std::min(size.width, size.height) / 30.0));
    if (!hasRoom(room))
        return picture;
    addHeadings(canvas, room);
    addLegend(canvas, room);

    // The plot is drawn first, since a moved title or legend may lie on it.
    const auto headingCount = std::ssize(picture->items);
    if (hasRoom(room))
        choosePlot(canvas.type)(canvas, room);
    std::ranges::rotate(picture->items, picture->items.begin() + headingCount);
    canvas.finish();
    return picture;
}
