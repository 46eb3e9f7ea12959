#include "charts/DSChartInterface.h"

#include "chart/ChartPicture.h"
#include "charts/valuegrid/DSValueGrids.h"
#include "ktlib/drawing/KTPort.h"
#include "ktlib/locale/KTLocale.h"
#include "messages/chartdefinition.h"
#include "messages/chartengine.h"
#include "reportdef/containers/document/RDReportDocument.h"

DSChartBinding::DSChartBinding(DSChartInterface& interface, ChartGraph& graph, DSChartSource* source)
    : m_interface(interface)
    , m_previousGraph(std::exchange(interface.m_graph, &graph))
    , m_previousSource(std::exchange(interface.m_source, source))
{
}

DSChartBinding::~DSChartBinding()
{
    m_interface.m_graph = m_previousGraph;
    m_interface.m_source = m_previousSource;
}

DSChartInterface& DSChartInterface::of(RDReportDocument& document)
{
    return document.attachments.get<DSChartInterface>();
}

std::unique_ptr<ChartGraph> DSChartInterface::newGraph() { return std::make_unique<ChartGraph>(); }

DSChartBinding DSChartInterface::setGraph(ChartGraph& graph) { return {*this, graph, nullptr}; }

DSChartBinding DSChartInterface::setChartSource(DSChartSource& source) { return {*this, source.getGraph(), &source}; }

ChartGraph& DSChartInterface::getGraph() const
{
    assert(m_graph);
    return *m_graph;
}

void DSChartInterface::applyChartChanges(DSChartSource& source, std::uint32_t changes)
{
    if (changes == 0)
        return;
    const DSChartBinding bound = setChartSource(source);
    if (changes & axisTitlesChanged)
        fixAxisTitles();
    loadChartData();
    if (changes & legendChanged && source.getOptions().legendPosition != RDLegendPosition::custom)
        adjustLegendLayout();
    if (changes & layoutChanged)
        placeDefaultElements(Placing::all);
    if (changes & axesChanged) {
        using enum ChartObject;
        for (const ChartObject object : {groupTitle, xTitle, yTitle, y2Title, groupTitle3D, yTitle3D, seriesTitle3D})
            getGraph().erase(ChartAttribute::placement, object);
    }
}

// --- Drawing

void DSChartInterface::placeDefaultElements(Placing placing)
{
    ChartGraph& graph = getGraph();
    for (const ChartElement element : graph.findElementsWith(ChartAttribute::placement)) {
        if (placing == Placing::all || (element.object != ChartObject::legend && element.object != ChartObject::plot))
            graph.erase(ChartAttribute::placement, element.object);
    }
}

void DSChartInterface::fixAxisTitles()
{
    getGraph().erase(ChartAttribute::placement, ChartObject::yTitle);
    getGraph().erase(ChartAttribute::placement, ChartObject::yTitle3D);
}

KTString tooManyPointsText(std::int64_t limit, std::int64_t requested)
{
    // The message takes numbers only, so a number that can't occur stands in for the text.
    constexpr std::int64_t mostNamed = 60000, standIn = 99999999;
    KTString text;
    text.loadMessage(codes::tooManyChartPoints, {limit, requested > mostNamed ? standIn : requested}, GetLocaleID());
    text.replace(u"99999999", u"60000+");
    return text;
}

static std::u16string chooseNoticeFace(plat::LocaleId locale)
{
    constexpr plat::LocaleId chinese = 0x04, japanese = 0x11, korean = 0x12, traditionalChinese = 0x404;
    switch (plat::primaryLanguage(locale)) {
    case chinese:
        return locale == traditionalChinese ? u"MingLiU" : u"SimSun";
    case japanese:
        return u"MS Gothic";
    case korean:
        return u"GulimChe";
    default:
        return u"Arial";
    }
}

static void drawNotice(plat::Surface& surface, const plat::Rect& rect, const KTString& text)
{
    const std::shared_ptr<plat::Font> font = plat::findFont(
        {.height = std::max(1, (rect.width() + rect.height()) / 40), .face = chooseNoticeFace(GetLocaleID())});
    const std::unique_ptr<plat::Surface> measuring = plat::createInformation(surface.getInfo());
    measuring->setFont(font);
    plat::Rect block {rect.left + rect.width() / 6, rect.top, rect.right - rect.width() / 6, rect.bottom};
    if (plat::drawWrappedText(*measuring, block, text) > rect.height())
        block = rect;
    block.top += std::max(0, rect.height() - plat::drawWrappedText(*measuring, block, text)) / 2;

    surface.save();
    surface.setPen({});
    surface.setBrush({});
    surface.drawRectangle(rect);
    surface.setFont(font);
    surface.setTextColour(0);
    surface.setTextAlign(plat::TextAlign::left);
    surface.setBackground(false, plat::Brush().colour);
    plat::drawWrappedText(surface, block, text);
    surface.restore();
}

static const ChartPicture& layOutIn(const ChartGraph& graph, const TwipRect& rect)
{
    return graph.getPicture({rect.width(), rect.height()});
}

void DSChartInterface::drawChart(KTPort& port, const TwipRect& rect) const
{
    if (rect.isEmpty())
        return;
    if (const KTString& notice = getGraph().getData().notice; !notice.isEmpty())
        drawNotice(port.getSurface(), port.docRectToViewRect(rect), notice);
    else
        layOutIn(getGraph(), rect).draw(port, {rect.left, rect.top});
}

// --- Hit tests

ChartElement DSChartInterface::findElement(TwipPoint point, const TwipRect& rect) const
{
    if (rect.isEmpty() || !getGraph().getData().notice.isEmpty())
        return {};
    return layOutIn(getGraph(), rect).findElement({1.0 * point.x - rect.left, 1.0 * point.y - rect.top});
}

TwipRect DSChartInterface::findBounds(ChartElement element, const TwipRect& rect) const
{
    const std::optional<ChartBox> box = rect.isEmpty() ? std::nullopt : layOutIn(getGraph(), rect).findBounds(element);
    if (!box)
        return {};
    const auto round = [](double position) { return static_cast<Twips>(std::lround(position)); };
    return TwipRect {round(box->left), round(box->top), round(box->right), round(box->bottom)}.offsetBy(
        rect.left, rect.top);
}

DSChartInterface::Tooltip DSChartInterface::getTooltipText(TwipPoint point, const TwipRect& rect) const
{
    const DSChartValueGrid* grid = m_source ? m_source->getValueGrid() : nullptr;
    if (!grid || rect.isEmpty())
        return {};
    if (const ChartElement element = findElement(point, rect); element.series >= 0 && element.group >= 0) {
        using enum DSGridValueBase::ToolTip;
        const auto [row, column] = mapElementToGrid(element);
        if (column >= 0 && column < grid->getNColumns() && row < grid->getNRows())
            return {grid->getToolTip(row, column, getGraph().getType().hasPoints() ? labelOnly : full), true};
    }
    Tooltip tooltip;
    tooltip.text.loadString(codes::chartToolTip);
    return tooltip;
}

std::optional<DSChartCell> DSChartInterface::hitTestDataPoint(TwipPoint point, const TwipRect& rect) const
{
    if (!m_source || !m_source->getValueGrid())
        return {};
    const ChartElement element = findElement(point, rect);
    const bool isInLegend = element.object == ChartObject::series || element.object == ChartObject::legendText;
    if (isInLegend ? element.series < 0 && element.group < 0 : element.series < 0 || element.group < 0)
        return {};
    DSChartCell cell = mapElementToGrid(element);
    return m_source->findDrillDownCell(cell.row, cell.column) ? std::optional(cell) : std::nullopt;
}

TwipRect DSChartInterface::getAreaBounds(const TwipRect& rect) const { return findBounds(ChartObject::plot, rect); }

TwipRect DSChartInterface::getGroupLabelBounds(const TwipRect& rect) const
{
    // The axis is a line, which would count as empty.
    TwipRect axis = findBounds(ChartObject::groupAxis, rect);
    if (axis != TwipRect())
        axis = {axis.left, axis.top, std::max(axis.right, axis.left + 1), std::max(axis.bottom, axis.top + 1)};
    return axis.unionWith(findBounds(ChartObject::groupLabel, rect));
}
