#pragma once

#include "chart/ChartAttribute.h"
#include "ktlib/base/Geometry.h"
#include "platform/drawing/Geometry.h"

struct ChartPicture;

// The numbers and labels that a graph shows.
class ChartData {
public:
    ChartData() = default;
    ChartData(int rows, int columns); // all values are missing

    int getRowCount() const { return static_cast<int>(rowLabels.size()); }
    int getColumnCount() const { return static_cast<int>(columnLabels.size()); }
    std::optional<double> get(int row, int column) const; // nothing outside the table too
    void set(int row, int column, double value); // what isn't finite counts as missing

    std::vector<KTString> rowLabels;
    std::vector<KTString> columnLabels;
    KTString notice; // why the data can't be shown
    bool isMissingZero = false; // the values are sums, so a missing one adds nothing to a stack
    bool arePercentages = false; // the whole is 100

private:
    std::vector<std::vector<double>> m_rows; // each ends with its last value
};

// A chart as the engine knows it: attributes by element, and data. A copy is independent of its original.
//
// Attributes have two layers. The look is what a graph file holds. What belongs to the present data, such as the
// colour of a highlighted bar, lies above it and is dropped with that data.
class ChartGraph {
public:
    enum class Layer : bool { look, data };
    static constexpr int paletteSize = 32;
    static constexpr double placementUnits = 10000; // of the chart's width and height

    // --- Reading falls back from the element to its series, to all of its object, to all objects, and at last to the
    // attribute's initial value.
    const ChartValue& get(ChartAttribute, ChartElement = {}) const;
    const ChartValue* find(ChartAttribute, ChartElement = {}) const; // without falling back
    const ChartValue& getLook(ChartAttribute, ChartElement = {}) const; // ignores the layer of the data
    template <typename T = std::int32_t>
    T getAs(ChartAttribute attribute, ChartElement element = {}) const
    {
        return static_cast<T>(get(attribute, element).integer());
    }
    bool isOn(ChartAttribute attribute, ChartElement element = {}) const { return getAs(attribute, element) != 0; }
    plat::Colour getColour(ChartAttribute, ChartElement) const;
    // Returns the look's colour of that series or group. Beyond the palette it is a lighter or darker one.
    plat::Colour getPaletteColour(int index) const;
    ChartType getType() const;
    const KTString& getText(ChartObject title) const { return get(ChartAttribute::titleWords, title).text; }
    std::vector<ChartElement> findElementsWith(ChartAttribute) const; // in the look

    // --- Writing
    void setValue(ChartAttribute, ChartElement, ChartValue, Layer = Layer::look);
    template <typename T>
    void set(ChartAttribute attribute, T value, ChartElement element = {}, Layer layer = Layer::look)
    {
        setValue(attribute, element, {{static_cast<double>(static_cast<std::int64_t>(value))}, {}}, layer);
    }
    void setNumbers(ChartAttribute attribute, std::array<double, ChartValue::maxWidth> numbers, ChartElement at = {})
    {
        setValue(attribute, at, {numbers, {}});
    }
    void setColour(ChartAttribute, ChartElement, plat::Colour, Layer = Layer::look);
    void setType(ChartType);
    void erase(ChartAttribute, ChartObject); // from the look, for all series and groups

    // --- Data
    const ChartData& getData() const { return m_data; }
    void setData(ChartData); // drops the attributes of the previous data

    // --- Graph files. They hold the look as text, an attribute on each line.
    std::string save() const;
    bool load(std::string_view file); // replaces the look and drops the data; a damaged file changes nothing
    bool loadTemplate(std::string_view name);

    // Returns the chart laid out at that size. The result is kept, and valid, until the graph or the size changes.
    const ChartPicture& getPicture(TwipSize) const;

private:
    struct Key {
        ChartAttribute attribute;
        ChartElement element;
        auto operator<=>(const Key&) const = default;
    };
    using Attributes = std::map<Key, ChartValue>;

    const ChartValue& get(ChartAttribute, ChartElement, Layer topmost) const;
    const ChartValue* find(const Key&, Layer topmost) const;
    static bool readLines(std::string_view text, Attributes&);

    Attributes m_look;
    Attributes m_ofData;
    ChartData m_data;
    mutable std::shared_ptr<const ChartPicture> m_picture;
};

// The data of a graph as series and groups. It must not outlive a change of the graph.
//
// Usually a row is a series and a column a group, but attributes exchange and reverse them. With a numeric group axis
// a group has two columns of data, its position and its value, which count as one column here.
class ChartSeries {
public:
    struct Cell {
        int row;
        int column;
    };
    struct Place {
        int series;
        int group;
    };

    explicit ChartSeries(const ChartGraph&);

    // Negative indexes, which stand for all, stay negative.
    Cell toCell(Place) const;
    Place toPlace(Cell) const;

    std::optional<double> getValue(int series, int group) const;
    std::optional<double> getPosition(int group) const; // on a numeric axis
    const KTString& getSeriesName(int series) const { return getName(toCell({series, ChartElement::all})); }
    const KTString& getGroupName(int group) const { return getName(toCell({ChartElement::all, group})); }

    const bool isNumeric;
    const bool isExchanged; // a column is a series
    const bool isMissingZero;
    const int seriesCount;
    const int groupCount;

private:
    const KTString& getName(Cell) const;
    Place reversed(Place) const;

    const ChartData& m_data;
    const bool m_reversesSeries;
    const bool m_reversesGroups;
};
