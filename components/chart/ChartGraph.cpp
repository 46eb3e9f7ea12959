/*
 * Keeps a chart's attributes in ordered maps and its numbers in a table, and presents that table
 * as series and groups. A read of an attribute searches the maps for the element and then for
 * wider ones, before it settles for the initial value. A change lets go of the kept picture, so
 * that getPicture lays out a new one. Data must be set before the attributes that belong to it,
 * because setData clears their map. ChartSeries takes its counts and settings once, and translates
 * between places in the chart and cells of the table.
 */
#include "chart/ChartGraph.h"

#include "chart/ChartPlots.h"

// Sums and ranges of values must stay finite.
static constexpr double largestValue = 1e300;

ChartData::ChartData(int rows, int columns)
    : rowLabels(static_cast<std::size_t>(rows))
    , columnLabels(static_cast<std::size_t>(columns))
    , m_rows(static_cast<std::size_t>(rows))
{
}

std::optional<double> ChartData::get(int row, int column) const
{
    // Rows differ in length, so a column that has a label may still lie beyond the end of its row
    // and count as missing.
    if (row < 0 || row >= std::ssize(m_rows) || column < 0 || column >= std::ssize(m_rows[row]))
        return {};
    const double value = m_rows[row][column];
    return std::isnan(value) ? std::nullopt : std::optional(value);
}

void ChartData::set(int row, int column, double value)
{
    std::vector<double>& values = m_rows.at(row);
    // The gap up to a new column is filled with NAN: setting column 3 of an empty row leaves
    // columns 0 to 2 missing.
    if (column >= std::ssize(values))
        values.resize(column + 1, NAN);
    values[column] = std::isfinite(value) ? std::clamp(value, -largestValue, largestValue) : NAN;
}

static const ChartValue& getInitialValue(ChartAttribute attribute)
{
    static const std::vector<ChartValue> values = [] {
        std::vector<ChartValue> all;
        for (const ChartAttributeInfo& info : getChartAttributes())
            all.push_back({info.initial, {}});
        return all;
    }();
    // The distance between the pointers is the index, so describe must return an element of the
    // very table that getChartAttributes gives.
    return values[&describe(attribute) - getChartAttributes().data()];
}

const ChartValue* ChartGraph::find(const Key& key, Layer topmost) const
{
    if (topmost == Layer::data) {
        if (const auto found = m_ofData.find(key); found != m_ofData.end())
            return &found->second;
    }
    const auto found = m_look.find(key);
    return found == m_look.end() ? nullptr : &found->second;
}

const ChartValue* ChartGraph::find(ChartAttribute attribute, ChartElement element) const
{
    return find({attribute, element}, Layer::data);
}

const ChartValue& ChartGraph::get(ChartAttribute attribute, ChartElement element, Layer topmost) const
{
    // Both layers are searched at each step, so a look value of the element itself wins over a
    // data value of its series.
    const ChartElement chain[] = {element, {element.object, element.series}, element.object, ChartObject::any};
    for (const ChartElement& each : chain) {
        if (const ChartValue* value = find({attribute, each}, topmost))
            return *value;
    }
    return getInitialValue(attribute);
}

const ChartValue& ChartGraph::get(ChartAttribute attribute, ChartElement element) const
{
    return get(attribute, element, Layer::data);
}

const ChartValue& ChartGraph::getLook(ChartAttribute attribute, ChartElement element) const
{
    return get(attribute, element, Layer::look);
}

plat::Colour ChartGraph::getColour(ChartAttribute attribute, ChartElement element) const
{
    return get(attribute, element).toColour();
}

plat::Colour ChartGraph::getPaletteColour(int index) const
{
    const ChartElement entry = ChartElement::paletteEntry(index % paletteSize);
    const bool isFilled = getLook(ChartAttribute::isFilled, entry).integer() != 0;
    const plat::Colour colour = isFilled ? getLook(ChartAttribute::fillColour, entry).toColour() : ChartCanvas::white;
    // Where the palette begins again, it is lighter, then darker, and so on.
    constexpr int mostRounds = 5;
    // Index 40 is entry 8 in round 1, with the factor 1.35; rounds 2, 3 and 4 have 0.65, 1.55 and
    // 0.45. Index 160 starts again with the plain colours.
    const int round = index / paletteSize % mostRounds;
    if (round == 0)
        return colour;
    const int strength = (round + 1) / 2;
    const double change = 0.15 + 0.2 * strength;
    return ChartFill {colour}.shaded(round % 2 ? 1 + change : 1 - change).colour;
}

ChartType ChartGraph::getType() const
{
    const ChartValue& value = get(ChartAttribute::graphType);
    return {static_cast<ChartFamily>(value.integer(0)), static_cast<std::int16_t>(value.integer(1))};
}

std::vector<ChartElement> ChartGraph::findElementsWith(ChartAttribute attribute) const
{
    std::vector<ChartElement> elements;
    for (const auto& [key, value] : m_look) {
        if (key.attribute == attribute)
            elements.push_back(key.element);
    }
    return elements;
}

void ChartGraph::setValue(ChartAttribute attribute, ChartElement element, ChartValue value, Layer layer)
{
    std::fill(value.numbers.begin() + describe(attribute).width, value.numbers.end(), 0);
    const Key key {attribute, element};
    (layer == Layer::look ? m_look : m_ofData)[key] = std::move(value);
    m_picture = nullptr;
}

void ChartGraph::setColour(ChartAttribute attribute, ChartElement element, plat::Colour colour, Layer layer)
{
    // A channel is a byte times 256, so 58 is stored as 14848. The lowest byte comes first.
    const auto channel = [&](int shift) { return (colour >> shift & 0xFF) * 256.0; };
    setValue(attribute, element, {{channel(0), channel(8), channel(16)}, {}}, layer);
}

void ChartGraph::setType(ChartType type)
{
    setNumbers(ChartAttribute::graphType, {static_cast<double>(type.family), static_cast<double>(type.minor)});
}

void ChartGraph::erase(ChartAttribute attribute, ChartObject object)
{
    const auto matches = [&](const auto& entry) {
        return entry.first.attribute == attribute && entry.first.element.object == object;
    };
    if (std::erase_if(m_look, matches))
        m_picture = nullptr;
}

void ChartGraph::setData(ChartData data)
{
    m_data = std::move(data);
    m_ofData.clear();
    m_picture = nullptr;
}

const ChartPicture& ChartGraph::getPicture(TwipSize size) const
{
    if (!m_picture || m_picture->size != size)
        m_picture = layOutChart(*this, size);
    return *m_picture;
}

// The initialisers rely on the order of the members: isNumeric decides isExchanged, and both
// decide the counts. With a numeric axis, 7 columns make 3 groups and the odd one is left out.
ChartSeries::ChartSeries(const ChartGraph& graph)
    : isNumeric(graph.getType().isFlat() && graph.get(ChartAttribute::xAxisKind).integer(chartXAxis::isNumeric))
    , isExchanged(!isNumeric && graph.isOn(ChartAttribute::seriesInColumns))
    , isMissingZero(graph.getData().isMissingZero)
    , seriesCount(isExchanged ? graph.getData().getColumnCount() : graph.getData().getRowCount())
    , groupCount(isExchanged ? graph.getData().getRowCount() : graph.getData().getColumnCount() / (isNumeric ? 2 : 1))
    , m_data(graph.getData())
    , m_reversesSeries(graph.isOn(ChartAttribute::reverseSeries))
    , m_reversesGroups(graph.isOn(ChartAttribute::reverseGroups))
{
}

// Reversing twice gives the place back (among 4 series, 0 becomes 3 and 3 becomes 0), so toCell
// and toPlace can share this.
ChartSeries::Place ChartSeries::reversed(Place place) const
{
    return {m_reversesSeries && place.series >= 0 ? seriesCount - 1 - place.series : place.series,
        m_reversesGroups && place.group >= 0 ? groupCount - 1 - place.group : place.group};
}

ChartSeries::Cell ChartSeries::toCell(Place place) const
{
    const auto [series, group] = reversed(place);
    return isExchanged ? Cell {group, series} : Cell {series, group};
}

ChartSeries::Place ChartSeries::toPlace(Cell cell) const
{
    return reversed(isExchanged ? Place {cell.column, cell.row} : Place {cell.row, cell.column});
}

std::optional<double> ChartSeries::getValue(int series, int group) const
{
    const Cell cell = toCell({series, group});
    // Group 2 of a numeric axis has its position in column 4 and its value in column 5.
    return m_data.get(cell.row, isNumeric ? 2 * cell.column + 1 : cell.column);
}

std::optional<double> ChartSeries::getPosition(int group) const
{
    // All series share the positions in the first row. On other axes the position is the group's
    // index as drawn, whether or not groups are reversed.
    return isNumeric ? m_data.get(0, 2 * toCell({0, group}).column) : group;
}

const KTString& ChartSeries::getName(Cell cell) const
{
    // A negative row means that the name of a column is wanted. A pair of columns is named by its
    // first.
    return cell.row >= 0 ? m_data.rowLabels.at(cell.row) : m_data.columnLabels.at(cell.column * (isNumeric ? 2 : 1));
}
