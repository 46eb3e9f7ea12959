// demo-report DATABASE REPORT.rpt OUTPUT.pdf
//
// Designs a sales report on the database of sales.sql, runs it to a PDF document, and saves it.

#include "Designer.h"

#include <cstdio>

namespace {

constexpr std::uint32_t navy = rgb(24, 58, 94);
constexpr std::uint32_t grey = rgb(105, 112, 120);
constexpr std::uint32_t rule = rgb(190, 198, 206);
constexpr std::uint32_t tint = rgb(232, 238, 244);
constexpr std::uint32_t shade = rgb(203, 217, 232);
constexpr std::uint32_t white = rgb(255, 255, 255);

// A4 is 595 points wide, and main asks setPage for margins of 45 points, so 595 - 2 × 45 = 505
// remain. The two figures must change together, as the rules and the page number run to this
// width.
constexpr std::int32_t pageWidth = points(505);
// The columns of the details give left edge and width: order ends at 50, date runs from 66 to 132,
// product from 138 to 278, and amount ends at 500. label overlaps them since it stands in other
// sections, but it ends at 296, where quantity begins, so a caption stays clear of the totals
// beside it.
constexpr Column label {points(6), points(290)};
constexpr Column order {points(14), points(36), vxRightAlign};
constexpr Column date {points(66), points(66)};
constexpr Column product {points(138), points(140)};
constexpr Column quantity {points(296), points(40), vxRightAlign};
constexpr Column price {points(338), points(50), vxRightAlign};
constexpr Column discount {points(390), points(44), vxRightAlign};
constexpr Column amount {points(436), points(64), vxRightAlign};

constexpr Designer::Number count {.separatesThousands = true};
constexpr Designer::Number money {.decimals = 2, .separatesThousands = true, .currency = u"£"};

// The order of the calls numbers the groups: region comes first and owns GH1 and GF1, customer
// gets GH2 and GF2. The later functions rely on these codes and on the formula names, so this runs
// before them.
void defineData(Designer& design, const std::string& database)
{
    design.addTable(database, u"sales");
    // Rounding per order keeps the totals equal to the sum of the printed amounts: 3 pieces at
    // 19.99 less 10% are 53.973, and 53.97 goes into the sum.
    design.addFormula(u"Amount", u"Round({sales.quantity} * {sales.price} * (1 - {sales.discount}), 2)");
    // A discount of 0.05 becomes 5%. Without an else branch the text stays empty, so undiscounted
    // orders leave the column blank.
    design.addFormula(u"Discount", u"if {sales.discount} > 0 then ToText({sales.discount} * 100, 0) + '%'");
    design.addGroup(u"{sales.region}");
    design.addGroup(u"{sales.customer}");
    design.sortBy(u"{sales.ordered_on}");
}

void addCharts(const Engine& engine, Designer& design)
{
    constexpr std::int32_t height = points(160);
    design.style = {.size = 10.5, .top = points(64)};
    // A group graph takes its values from the sum of a group, so the region group and Amount must
    // already exist. Left 0 and width 195 leave 5 points before the second chart, which runs from
    // 200 to 505.
    auto regions =
        design.addChart(vxGroupGraph, u"Sum ({@Amount}, {sales.region})", u"{sales.region}", {0, points(195)}, height);
    engine.check(regions->put_Title(u"By region (£)"));
    engine.check(regions->put_GroupsTitle(u""));
    engine.check(regions->put_DataTitle(u""));
    engine.check(regions->put_EnableShowLegend(false));
    engine.check(regions->put_DataAxisGridline(vxNoGridlines));
    engine.check(regions->put_DataPoint(vxShowValue));
    engine.check(regions->put_DataValueNumberFormat(vxNoDecimal));
    engine.check(regions->put_BarSize(vxAverageBarSize));

    auto products =
        design.addChart(vxDetailGraph, u"{@Amount}", u"{sales.product}", {points(200), points(305)}, height);
    engine.check(products->put_GraphType(vxRegularDoughnutGraph));
    engine.check(products->put_Title(u"By product"));
    engine.check(products->put_GroupsTitle(u""));
}

void designHeadings(const Engine& engine, Designer& design)
{
    design.startSection(u"RH", points(236), {.size = 22, .bold = true, .colour = navy});
    design.addText(u"Sales by region and customer", {0, pageWidth});
    // Assigning a whole Style also drops the bold of the title, as members that are not named
    // return to their defaults.
    design.style = {.size = 10, .colour = grey, .top = points(31)};
    design.addText(u"Thornbury & Vale Ltd  ·  all orders of 2026, net of discount", {0, pageWidth});
    design.addLine(points(52), 0, pageWidth, points(1.5), navy);
    addCharts(engine, design);

    auto headings =
        design.startSection(u"PH", points(19), {.size = 8.5, .bold = true, .colour = white, .top = points(4)});
    engine.check(headings->put_BackColor(navy));
    for (auto [text, column] : {std::pair {u"Order", order}, {u"Date", date}, {u"Product", product},
             {u"Quantity", quantity}, {u"Price", price}, {u"Discount", discount}, {u"Amount", amount}})
        design.addText(text, column);

    design.startSection(u"PF", points(24), {.size = 8, .colour = grey, .top = points(12)});
    design.addLine(points(7), 0, pageWidth, points(0.5), rule);
    design.addText(u"Thornbury & Vale Ltd  ·  Sales by region and customer", {0, points(300)});
    design.addSpecialField(vxSVTPageNofM, {pageWidth - points(120), points(120), vxRightAlign});
}

// Writes into the section started last, so the same two sums cover a customer in GF2, a region in
// GF1 and the whole report in RF.
void addTotals(Designer& design)
{
    design.formatNumber(*design.addSum(u"{sales.quantity}", quantity), count);
    // The field starts at the discount column, 390, and is 436 + 64 - 390 = 110 wide. It ends at
    // 500 like amount, so large bold totals have room and still stand below the amounts.
    design.formatNumber(
        *design.addSum(u"{@Amount}", {discount.left, amount.left + amount.width - discount.left, vxRightAlign}), money);
}

void designGroups(const Engine& engine, Designer& design)
{
    design.startSection(u"GH1", points(28), {.size = 13, .bold = true, .colour = navy, .top = points(10)});
    design.addField(u"{sales.region}", label);
    engine.check(design.getArea(u"GH1")->put_RepeatGroupHeader(true));
    engine.check(design.getArea(u"GH1")->put_KeepGroupTogether(true));

    design.startSection(u"GH2", points(17), {.bold = true, .top = points(4)});
    design.addField(u"{sales.customer}", label);
    engine.check(design.getArea(u"GH2")->put_KeepGroupTogether(true));

    design.startSection(u"D", points(13));
    // An empty Number asks for no thousands separator, so an order number does not look like a
    // quantity.
    design.formatNumber(*design.addField(u"{sales.order_id}", order), {});
    design.formatDate(*design.addField(u"{sales.ordered_on}", date), vxDayMonthYear, vxShortMonth, u" ");
    design.addField(u"{sales.product}", product);
    design.formatNumber(*design.addField(u"{sales.quantity}", quantity), count);
    design.formatNumber(*design.addField(u"{sales.price}", price), money);
    design.addField(u"{@Discount}", discount);
    design.formatNumber(*design.addField(u"{@Amount}", amount), money);

    design.startSection(u"GF2", points(19), {.bold = true, .top = points(3)});
    design.addLine(points(1), quantity.left, pageWidth, points(0.5), rule);
    addTotals(design);

    auto region =
        design.startSection(u"GF1", points(19), {.size = 9.5, .bold = true, .colour = navy, .top = points(4)});
    engine.check(region->put_BackColor(tint));
    design.addText(u"Total for {sales.region}", label);
    addTotals(design);

    design.startSection(u"RF", points(40), {.size = 11, .bold = true, .colour = navy, .top = points(21)});
    design.addLine(points(15), 0, pageWidth, points(1.5), navy);
    design.addText(u"Total for all regions", label);
    addTotals(design);
}

void designCrossTab(const Engine& engine, Designer& design)
{
    design.addFormula(u"Half", u"if Month({sales.ordered_on}) <= 6 then 'Jan – Jun' else 'Jul – Dec'");
    // Discounts of 0, 0.05 and 0.1 give 1, 2 and 3, which pick the three names. Round removes the
    // small errors of binary fractions, which could otherwise miss a whole number.
    design.addFormula(u"Terms", u"Choose(Round({sales.discount} * 20) + 1, 'List price', 'Trade price', 'Wholesale')");

    // This is a second section of RH, so it needs the one from designHeadings and follows it. The
    // page break after it lets the details begin on a fresh page.
    auto section =
        design.appendSection(u"RH", points(60), {.size = 13, .bold = true, .colour = navy, .top = points(28)});
    engine.check(section->put_NewPageAfter(true));
    design.addText(u"By half-year and terms (£)", {0, pageWidth});
    design.style.top = points(52);
    design.addCrossTab({u"{sales.region}", u"{@Half}"}, u"{@Terms}", u"{@Amount}", {shade, tint});
}

} // namespace

int main(int argumentCount, char** arguments)
{
    return runProgram("demo-report", [&] {
        if (argumentCount != 4)
            throw std::runtime_error("usage: demo-report DATABASE REPORT.rpt OUTPUT.pdf");
        const std::string reportFile = arguments[2];

        const Engine engine;
        const Ref<IReport> report = engine.newReport();
        engine.check(report->put_ReportTitle(u"Sales by region and customer"));
        engine.check(report->put_ReportAuthor(u"Thornbury & Vale Ltd"));

        Designer design(engine, report);
        design.setPage(vxPaperA4, points(45));
        defineData(design, arguments[1]);
        designHeadings(engine, design);
        designGroups(engine, design);
        designCrossTab(engine, design);

        engine.exportReport(*report, arguments[3]);
        engine.check(report->DiscardSavedData()); // otherwise the file would show today's figures for ever
        engine.check(report->SaveAs(plat::fromUtf8(reportFile), vxDefaultFileFormat), "save " + reportFile);
    });
}
