// Draws every type of chart with ordinary and with awkward data. If CHART_SHEETS names a folder, each test also leaves
// a PDF there, for a person to look at.

#include "charts/TestChart.h"
#include "platform/pdf/PdfWriter.h"

#include <fstream>

namespace {

using Subtype = RDChartSubtype;

// Lays charts out on pages, and checks that none of their texts collide or leave their frames.
class ChartSheet : public testing::Test {
protected:
    // Twips, so a sheet of 4 by 6 cells is 19200 by 17280, or 8000 by 7200 dots at 600 dpi.
    static constexpr TwipSize cell {4800, 2880};
    static constexpr int columns = 4, rows = 6;

    void SetUp() override
    {
        if (const char* folder = std::getenv("CHART_SHEETS"))
            m_file.open(
                folder + std::string("/") + testing::UnitTest::GetInstance()->current_test_info()->name() + ".pdf");
        const plat::Size page {columns * cell.width * 600 / 1440, rows * cell.height * 600 / 1440};
        // The writer runs in any case. Without a folder the stream is never opened and what is
        // written to it is lost, but the callback still reports success, so that TearDown() finds
        // a sound document.
        m_writer =
            plat::PdfWriter::create({.horizontalDpi = 600, .verticalDpi = 600, .size = page, .physicalSize = page},
                [this](std::span<const std::byte> bytes) {
                    m_file.write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
                    return true;
                });
        m_writer->startPage();
    }
    void TearDown() override { EXPECT_TRUE(m_writer->endPage() && m_writer->finish({})); }

    // Updates the chart after the caller has set its options, checks its picture and, if there is
    // a file, draws it into the next cell. The default size leaves a margin of 60 on each side.
    void add(TestChart& chart, TwipSize size = {cell.width - 120, cell.height - 120})
    {
        SCOPED_TRACE(
            testing::Message() << "chart " << m_count << ", subtype " << static_cast<int>(chart.options.subtype));
        chart.update();
        // A failed assertion ends only the check, so the faulty chart is still drawn for a person
        // to see.
        check(chart.graph.getPicture(size));
        if (!m_file.is_open())
            return void(++m_count);
        // A sheet is full after 24 charts. The first one is started by SetUp(), hence the test for
        // 0.
        if (m_count > 0 && m_count % (columns * rows) == 0 && m_writer->endPage())
            m_writer->startPage();
        // Chart 25, counted from 0, goes to column 1 and row 0, at 4860 and 60.
        const TwipRect frame = TwipRect {0, 0, size.width, size.height}.offsetBy(
            m_count % columns * cell.width + 60, m_count / columns % rows * cell.height + 60);
        ++m_count;
        KTPort port(m_writer->getSurface());
        port.selectPen({.colour = 0xC0C0C0});
        port.getSurface().drawRectangle(port.docRectToViewRect(frame));
        chart.bind()->drawChart(port, frame);
    }

private:
    static ChartOutline inkOf(const ChartItem& item) { return getInk(item.outline, item.text->text); }
    static void check(const ChartPicture& picture)
    {
        // One unit of tolerance, so that a text on the very edge counts as inside.
        const ChartBox frame = picture.findBounds({})->inset(-1);
        std::vector<const ChartItem*> texts;
        for (const ChartItem& item : picture.items) {
            for (const ChartPoint point : item.outline)
                ASSERT_TRUE(std::isfinite(point.x + point.y));
            if (!item.text)
                continue;
            ASSERT_TRUE(frame.contains(ChartBox::around(item.outline))) << item.text->text.toUtf8();
            // Each text is compared with those before it, so every pair is tested once. What
            // counts is the ink, not the outline around it.
            for (const ChartItem* other : texts)
                ASSERT_FALSE(overlap(inkOf(item), inkOf(*other))) << item.text->text.toUtf8();
            texts.push_back(&item);
        }
    }

    std::ofstream m_file;
    // Declared after the file, so that it is destroyed first, while its callback can still reach
    // the stream.
    std::unique_ptr<plat::PdfWriter> m_writer;
    int m_count = 0;
};

// Gives each type as many rows as it can use: one for types that show a single series, and highs
// above lows for the stock charts, with the two further rows in between. For date bars, the second
// row is later than the first in every column.
TestChart::Rows getSuitableRows(Subtype subtype)
{
    const TestChart::Rows sales {
        {4200, 5150, 3300, 6100, 4800}, {2400, 3100, 3900, 2750, 3500}, {1300, 900, 2100, 1700, 2600}};
    switch (subtype) {
    case Subtype::pie:
    case Subtype::deepPie:
    case Subtype::doughnut:
    case Subtype::funnel:
    case Subtype::dial:
        return {sales[0]};
    case Subtype::highLow:
        return {{58, 61, 64, 60, 69}, {41, 47, 50, 38, 52}};
    case Subtype::highLowOpenClose:
        return {{58, 61, 64, 60, 69}, {41, 47, 50, 38, 52}, {45, 55, 52, 58, 54}, {55, 51, 60, 44, 66}};
    case Subtype::dateBars:
        return {{45000, 45020, 45060, 45075, 45130}, {45030, 45070, 45090, 45140, 45160}};
    default:
        return sales;
    }
}

void dressUp(TestChart& chart)
{
    const int subtype = static_cast<int>(chart.options.subtype);
    // The number tells the charts apart on the sheet.
    chart.options.title(RDChartTitle::title).text = KTString::fromUtf8("Sales, type " + std::to_string(subtype));
    chart.options.title(RDChartTitle::groupAxis).text = u"Region";
    chart.options.title(RDChartTitle::dataAxis).text = u"Sum of amount";
    chart.options.title(RDChartTitle::seriesAxis).text = u"Product";
}

TEST_F(ChartSheet, allTypes)
{
    for (const Subtype subtype : getAllSubtypes()) {
        TestChart chart(subtype, getSuitableRows(subtype));
        dressUp(chart);
        add(chart);
    }
}

TEST_F(ChartSheet, blackAndWhiteWithLabels)
{
    for (const Subtype subtype : getAllSubtypes()) {
        TestChart chart(subtype, getSuitableRows(subtype), vxBlackAndWhiteGraph);
        dressUp(chart);
        chart.options.title(RDChartTitle::title).text = {};
        chart.options.dataLabels = RDDataLabels::value;
        chart.options.dataAxis.gridlines = vxMajorGridlines;
        chart.options.sliceDetachment = vxLargestSlice;
        chart.options.legendPosition = RDLegendPosition::bottom;
        add(chart);
    }
}

TEST_F(ChartSheet, valuesThatHaveRoomAreShown)
{
    TestChart::Rows months(2), corners {{4200, 5150, 3300, 6100, 4800, 5200}, {2400, 3100, 3900, 2750, 3500, 2900}};
    // The two series differ by 100 to 300 only, so their labels compete for the same places.
    const TestChart::Rows close {{4200, 5150, 3300, 6100, 4800, 5200}, {4000, 4900, 3500, 5800, 4700, 5000}};
    for (int month = 0; month < 12; ++month) {
        // This row climbs from 1234567 to 1575644. The other falls back once, from 1496585 to
        // 1073588 at month 7, so the long labels of the two series meet at varying heights.
        months[0].push_back(1234567 + month * 31007 % 400000);
        months[1].push_back(1034567 + month * 77003 % 500000);
    }
    const struct {
        Subtype subtype;
        const TestChart::Rows& values;
        TwipSize size;
    } cases[] = {
        {Subtype::sideBySideBar, months, {5200, 2900}},
        {Subtype::radar, corners, {8000, 4300}},
        {Subtype::radar, close, {8000, 4300}},
    };
    for (const auto& [subtype, values, size] : cases) {
        TestChart chart(subtype, values);
        dressUp(chart);
        chart.options.dataLabels = RDDataLabels::value;
        add(chart, size);
        std::size_t count = 0;
        for (const ChartItem& item : chart.graph.getPicture(size).items)
            count += item.text && item.element->object == ChartObject::dataLabel;
        // Every value of both series must have its label, 24 for the months and 12 for the others.
        // Leaving labels out would be an easy way to avoid collisions.
        EXPECT_EQ(count, 2 * values[0].size()) << static_cast<int>(subtype) << " " << size.width;
    }
}

TEST_F(ChartSheet, longNamesAreWhole)
{
    const char16_t* const names[] = {u"Überseegebiete", u"Nord", u"ภาคตะวันออก", u"Süd", u"Mittelland"};
    for (const Subtype subtype : {Subtype::sideBySideBar, Subtype::radar}) {
        TestChart chart(subtype, {{4200, 5150, 3300, 6100, 4800}});
        for (int column = 0; column < 5; ++column)
            chart.grid.setColumnLabel(column, names[column]);
        dressUp(chart);
        add(chart);
        std::string labels;
        for (const ChartItem& item : chart.graph.getPicture({cell.width - 120, cell.height - 120}).items)
            labels += item.text && item.element->object == ChartObject::groupLabel ? item.text->text.toUtf8() : "";
        // Joined in the order of the columns, the names must come out complete, without being
        // shortened or dropped.
        EXPECT_EQ(labels, "ÜberseegebieteNordภาคตะวันออกSüdMittelland");
    }

    // A legend that is too short for a pie's slices names the largest.
    std::vector<double> slices(90, 10);
    // Slice 81, counted from 1, makes 350 of 1240 and the others 10 each. It must get into the
    // legend although it stands far behind the place where the list ends, while its equal
    // neighbour 82 must not.
    slices[80] = 350;
    TestChart pie(Subtype::pie, {slices});
    add(pie);
    std::string legend;
    for (const ChartItem& item : pie.graph.getPicture({cell.width - 120, cell.height - 120}).items)
        legend += item.text && item.element->object == ChartObject::legendText ? item.text->text.toUtf8() + "|" : "";
    EXPECT_TRUE(legend.starts_with("1|") && legend.find("|81|") != legend.npos) << legend;
    EXPECT_EQ(legend.find("|82|"), legend.npos) << legend;
}

TEST_F(ChartSheet, legendBelowHasEvenGaps)
{
    for (const Subtype subtype : {Subtype::sideBySideBar, Subtype::line}) {
        TestChart chart(subtype, {{4200, 5150, 3300}, {2400, 3100, 3900}, {1200, 1100, 1900}, {700, 900, 800}});
        // With one name much longer than the others, columns of equal width would give uneven
        // gaps.
        chart.grid.setRowLabel(1, u"Freshly pressed juice of apples");
        chart.options.legendPosition = RDLegendPosition::bottom;
        add(chart);
        const auto measureGap = [&](int series) { // from that name to the sign of the next
            const int all = ChartElement::all;
            return chart.itemOf({ChartObject::series, series + 1, all}).outline[0].x
                - chart.boundsOf({ChartObject::legendText, series, all}).right;
        };
        EXPECT_NEAR(measureGap(0), measureGap(1), 20);
        EXPECT_NEAR(measureGap(1), measureGap(2), 20);
    }
}

TEST_F(ChartSheet, horizontalWithNegativeAndMissingValues)
{
    for (const VXGraphDirection direction : {vxVerticalGraph, vxHorizontalGraph}) {
        for (const Subtype subtype : getAllSubtypes()) {
            TestChart::Rows values {{42, -18, NAN, 61, 0, 30}, {-24, 31, 39, NAN, 35, -8}, {13, -9, 21, 17, NAN, 26}};
            // Cuts the data to the rows that the type can use. The limit of 3 keeps resize() from
            // adding empty rows for types with four.
            values.resize(std::min<std::size_t>(3, getSuitableRows(subtype).size()));
            TestChart chart(subtype, values);
            chart.options.direction = direction;
            chart.options.dataLabels = RDDataLabels::value;
            chart.options.dataAxis.gridlines = vxMajorAndMinorGridlines;
            add(chart);
        }
    }
}

TEST_F(ChartSheet, awkwardCases)
{
    std::vector<double> many(10000);
    // Waves between 200 and 900 with a jagged overlay, so neighbouring values differ and none is
    // negative.
    for (std::size_t i = 0; i < many.size(); ++i)
        many[i] = 500 + 300 * std::sin(i / 700.0) + i * 7919 % 101;
    for (const Subtype subtype : {Subtype::sideBySideBar, Subtype::markedLine, Subtype::stackedArea, Subtype::pie,
             Subtype::riser, Subtype::scatter, Subtype::radar, Subtype::funnel, Subtype::dial, Subtype::histogram}) {
        const bool hasPoints = subtype == Subtype::scatter;
        const auto addWith = [&](std::vector<double> values, const std::function<void(TestChart&)>& change = {},
                                 TwipSize size = {4680, 2760}) {
            // A scatter chart needs two rows, so the values are paired with themselves in reverse:
            // 5, 3, 8, 4 gets 4, 8, 3, 5 as its first row.
            TestChart chart(subtype,
                hasPoints ? TestChart::Rows {{values.rbegin(), values.rend()}, values} : TestChart::Rows {values});
            // Changes come before add(), which updates the chart with them.
            if (change)
                change(chart);
            add(chart, size);
        };
        const auto withLongLabels = [](TestChart& chart) {
            dressUp(chart);
            chart.options.title(RDChartTitle::title).text =
                u"Sum of invoices.amount_including_tax / customers.sales_region & customers.country";
            chart.options.title(RDChartTitle::footnote).text = u"Provisional figures";
            chart.options.dataLabels = RDDataLabels::label;
            const char16_t* const names[] = {u"United Kingdom of Great Britain and Northern Ireland", u"Peru",
                u"Bosnia and Herzegovina", u"Liechtenstein"};
            for (int column = 0; column < chart.grid.getNColumns(); ++column)
                chart.grid.setColumnLabel(column, names[column % 4]);
        };
        addWith({1234567});
        addWith(many);
        addWith({many.begin(), many.begin() + 40});
        addWith({5, 3, 8, 4}, withLongLabels);
        // The three tiny values stand side by side, which puts their long labels close together.
        addWith({5, 3, 8, 4, 0.1, 0.2, 0.1, 7, 6, 2, 9, 4}, withLongLabels);
        addWith({5, 3, 8, 4}, dressUp, {1440, 1000});
        addWith({0.0005, 0.0003, 0.0008}, {}, {500, 400});
        // Nothing here gives a scale its span, and the sum for the shares is 0.
        addWith({0, 0, 0});
    }
}

TEST_F(ChartSheet, standsAnyDataAtAnySize)
{
    // No rows, nothing but a missing value, a span and a sum beyond the range of double, values
    // below its normal range, a difference in the sixteenth digit, and series of a single negative
    // value.
    const TestChart::Rows cases[] = {{}, {{NAN}}, {{1e308, -1e308}, {1e308, 1e308}}, {{1e-320, 2e-320}, {5, 5}},
        {{1e15, 1e15 + 1}, {1e15, 1e15}}, {{-3}, {-4}, {-5}, {-6}, {-7}}};
    for (const Subtype subtype : getAllSubtypes()) {
        for (const TestChart::Rows& values : cases) {
            TestChart chart(subtype, values);
            chart.options.dataLabels = RDDataLabels::labelAndValue;
            chart.options.dataAxis.autoScale = true;
            dressUp(chart);
            // The same chart is updated and checked again for each size, from a single point over
            // narrow strips to an ordinary frame.
            for (const TwipSize size : {TwipSize {1, 1}, {90, 2700}, {4000, 100}, {2500, 1500}})
                add(chart, size);
        }
    }
}

} // namespace
