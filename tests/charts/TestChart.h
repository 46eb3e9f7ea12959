/*
 * Feeds hand-written rows of numbers to the chart code and lets a test read back the resulting
 * picture or bitmap. TestChart owns the options, grid and graph, and is also the source that the
 * chart interface asks for them. Its constructor fills the grid, applies the template and calls
 * update(); a test that changes the options or the grid later calls update() again before it looks
 * at the picture. The function at the end lists chart subtypes for tests that loop over them.
 */
#pragma once

#include "chart/ChartPicture.h"
#include "charts/DSChartInterface.h"
#include "charts/valuegrid/DSValueGrids.h"
#include "ktlib/drawing/KTPort.h"

#include <algorithm>
#include <cmath>
#include <ranges>

// A chart on a real value grid, set up the way a report does it.
class TestChart final : public DSChartSource {
public:
    using Rows = std::vector<std::vector<double>>; // NAN is a missing value
    // In twips, 1440 to the inch: 5760 wide and 2880 high, so 4 by 2 inches. The corner is off the
    // origin, so a position in the picture differs from one on the page.
    static constexpr TwipRect rect {1000, 2000, 6760, 4880};

    TestChart(RDChartSubtype subtype, const Rows& rows, VXGraphColor colour = vxColorGraph)
    {
        options.setType(subtype);
        options.graphColor = colour;
        // The loop below runs to options.fonts.size(), so this list must be at least that long.
        constexpr int heights[] = {-18, -13, -10, -10, -10, -10, -9, -9, -9, -9};
        for (std::size_t i = 0; i < options.fonts.size(); ++i)
            options.fonts[i] = {.height = heights[i], .weight = i == 1 || i > 5 ? 400 : 700, .face = u"Arial"};

        const char16_t* const series[] = {u"Bicycles", u"Helmets", u"Locks", u"Saddles"};
        const char16_t* const groups[] = {u"North", u"East", u"South", u"West", u"Central", u"Islands"};
        const auto numbered = [](const char* stem, int index) {
            return KTString::fromUtf8(stem + std::to_string(index + 1));
        };
        // On a numeric axis the groups lie at 10, 35, 70 and so on, or as many days after a date.
        for (int column = 0; options.kind == RDChartKind::numericAxis && !rows.empty() && column < std::ssize(rows[0]);
             ++column) {
            // Column 1 gives 5 * 1 * 500 + 1000 = 3500, which is 35.00. The gaps grow (25, 35,
            // 45), so the groups are unevenly spaced. With dates, column 0 is day 45010.
            const double hundredths =
                (column + 4.0) * column * 500 + (subtype >= RDChartSubtype::dateBar ? 4501000 : 1000);
            grid.addColumnValue(nullptr, RDValueType::number, &hundredths);
        }
        for (int row = 0; row < std::ssize(rows); ++row) {
            grid.setRowLabel(row, row < 4 ? series[row] : numbered("Series ", row));
            for (int column = 0; column < std::ssize(rows[row]); ++column) {
                // The first row alone sets the column labels. There are six names, so seven or
                // more columns are numbered from "1" instead.
                if (row == 0)
                    grid.setColumnLabel(column, rows[0].size() <= 6 ? groups[column] : numbered("", column));
                // A NAN cell is not added at all, so it stays missing and does not become a zero.
                if (!std::isnan(rows[row][column]))
                    grid.addNumber(row, column, rows[row][column]);
            }
        }
        const DSChartBinding bound = charts.setGraph(graph);
        bound->applyTemplate(options.kind, subtype, colour);
        // The grid must be filled by now, because isSingleSeries() counts its rows.
        bound->applyDefaultOrientation(isSingleSeries());
        update();
    }

    DSChartBinding bind() { return charts.setChartSource(*this); }
    // Applies the options and feeds the data.
    void update()
    {
        // Kept in a variable so that one binding lasts over both calls.
        const DSChartBinding bound = bind();
        bound->applyStyle(options);
        bound->loadChartData();
    }

    const ChartPicture& picture() const { return graph.getPicture({rect.width(), rect.height()}); }
    ChartBox boundsOf(ChartElement element) const { return picture().findBounds(element).value(); }
    TwipPoint centreOf(ChartElement element) const
    {
        const ChartPoint centre = boundsOf(element).centre();
        // The picture counts from the chart's own corner, so a centre at 2880, 1440 becomes 3880,
        // 3440 on the page.
        return {rect.left + static_cast<Twips>(centre.x), rect.top + static_cast<Twips>(centre.y)};
    }
    const ChartItem& itemOf(ChartElement element) const // the one in front
    {
        // Searches backwards, as later items lie over earlier ones. The result is used unchecked,
        // so the element must be in the picture.
        return *std::ranges::find(picture().items | std::views::reverse, std::optional(element), &ChartItem::element);
    }
    std::string textsOf(ChartObject object) const
    {
        std::string texts;
        for (const ChartItem& item : picture().items) {
            if (item.text && item.element->object == object)
                texts += (texts.empty() ? "" : " | ") + item.text->text.toUtf8();
        }
        return texts;
    }

    // Draws the chart at 96 pixels an inch.
    plat::Bitmap draw()
    {
        plat::Bitmap bitmap;
        // At 96 pixels an inch a pixel is 15 twips, so 6760 gives 450. The bitmap starts at the
        // page origin, which leaves a margin left of and above the chart.
        bitmap.width = rect.right / 15;
        bitmap.height = rect.bottom / 15;
        bitmap.pixels.assign(static_cast<std::size_t>(bitmap.width * bitmap.height), 0xFFFFFFFF);
        {
            // The block destroys the port and then the surface before the bitmap is returned.
            const std::unique_ptr<plat::Surface> surface = plat::createBitmapSurface(bitmap);
            KTPort port(*surface);
            bind()->drawChart(port, rect);
        }
        return bitmap;
    }

    RDChartOptions& getOptions() override { return options; }
    ChartGraph& getGraph() override { return graph; }
    DSChartValueGrid* getValueGrid() override { return &grid; }
    KTString getSubtitle() override { return subtitle.value_or(options.title(RDChartTitle::subtitle).text); }
    TwipSize getObjectSize() override { return {rect.width(), rect.height()}; }
    bool isSingleSeries() override { return grid.getNRows() == 1; }
    bool detachesSlice() override { return options.isSinglePie(); }
    bool findDrillDownCell(std::int32_t&, std::int32_t& column) override
    {
        return column >= 0 && column < grid.getNColumns();
    }
    KTString getNotice() override { return notice; }
    DSChartWindow getDataWindow() override
    {
        // The ends are inclusive: 3 rows and 6 columns give {0, 0, 2, 5}.
        return window.value_or(DSChartWindow {0, 0, grid.getNRows() - 1, grid.getNColumns() - 1});
    }
    bool setDataWindow(DSChartWindow shown) override
    {
        window = shown;
        return true;
    }

    RDChartOptions options;
    DSChartValueGrid grid;
    ChartGraph graph;
    // Declared after the options, grid and graph, so it is destroyed before them.
    DSChartInterface charts;
    std::optional<KTString> subtitle;
    KTString notice;
    std::optional<DSChartWindow> window;
};

inline std::vector<RDChartSubtype> getAllSubtypes()
{
    std::vector<RDChartSubtype> subtypes;
    constexpr int countsByKind[] = {6, 6, 4, 4, 3, 4, 3, 1, 2, 1, 2, 6, 1, 1, 1, 1};
    for (int kind = 0; kind < std::ssize(countsByKind); ++kind) {
        // A subtype's number is its kind times ten plus its place within the kind, so the four of
        // kind 2 are 20 to 23. A new subtype needs its kind's count raised above.
        for (int i = 0; i < countsByKind[kind]; ++i)
            subtypes.push_back(static_cast<RDChartSubtype>(kind * 10 + i));
    }
    return subtypes;
}
