// sales-report DATABASE OUTPUT.pdf [--page-count]
//
// A plain listing of any length with two groups and their totals, on the view "sales" of bench/report/make-data.py.

#include "Designer.h"
#include "Objects.h"

namespace {

constexpr std::int32_t lineHeight = points(12);
constexpr Style plain {.size = 8};
constexpr Style bold {.size = 8, .bold = true};

constexpr Column label {0, points(280)};
constexpr Column order {0, points(50), vxRightAlign};
constexpr Column date {points(60), points(70)};
constexpr Column product {points(140), points(140)};
constexpr Column quantity {points(290), points(60), vxRightAlign};
constexpr Column price {points(360), points(60), vxRightAlign};
constexpr Column amount {points(435), points(100), vxRightAlign};

void addTotals(Designer& design)
{
    design.formatNumber(*design.addSum(u"{sales.quantity}", quantity), {});
    design.formatNumber(*design.addSum(u"{sales.amount}", amount), {.decimals = 2});
}

void designReport(const Engine& engine, Designer& design, VXSpecialVarType pageNumber)
{
    design.addGroup(u"{sales.region}");
    design.addGroup(u"{sales.customer}");
    design.sortBy({u"{sales.ordered_on}", u"{sales.order_id}"});

    for (auto unused : {u"RH", u"PF"})
        engine.check(design.startSection(unused, 0)->put_Suppress(true));
    design.startSection(u"PH", lineHeight, plain);
    design.addText(u"Sales by region and customer", label);
    design.addSpecialField(pageNumber, amount);

    design.startSection(u"GH1", lineHeight, bold);
    design.addField(u"{sales.region}", label);
    design.startSection(u"GH2", lineHeight, bold);
    design.addField(u"{sales.customer}", label);

    design.startSection(u"D", lineHeight, plain);
    design.formatNumber(*design.addField(u"{sales.order_id}", order), {});
    design.formatDate(*design.addField(u"{sales.ordered_on}", date), vxYearMonthDay, vxLeadingZeroNumericMonth, u"-");
    design.addField(u"{sales.product}", product);
    design.formatNumber(*design.addField(u"{sales.quantity}", quantity), {});
    design.formatNumber(*design.addField(u"{sales.price}", price), {.decimals = 2});
    design.formatNumber(*design.addField(u"{sales.amount}", amount), {.decimals = 2});

    design.startSection(u"GF2", lineHeight, bold);
    design.addText(u"Total {sales.customer}", label);
    addTotals(design);
    design.startSection(u"GF1", lineHeight, bold);
    design.addText(u"Total {sales.region}", label);
    addTotals(design);
    design.startSection(u"RF", lineHeight, bold);
    design.addText(u"Grand total", label);
    addTotals(design);

    for (const Ref<IFieldObject>& field : getObjects<IFieldObject>(engine, design.getReport()))
        engine.check(field->put_CanGrow(false)); // rows that always have one line are made faster
}

} // namespace

int main(int argumentCount, char** arguments)
{
    return runProgram("sales-report", [&] {
        const bool countsPages = argumentCount == 4 && arguments[3] == std::string_view("--page-count");
        if (argumentCount != 3 && !countsPages)
            throw std::runtime_error("usage: sales-report DATABASE OUTPUT.pdf [--page-count]");

        const Engine engine;
        const Ref<IReport> report = engine.newReport();
        Designer design(engine, report);
        design.setPage(vxPaperA4, points(30));
        design.addTable(arguments[1], u"sales");
        designReport(engine, design, countsPages ? vxSVTPageNofM : vxSVTPageNumber);
        engine.exportReport(*report, arguments[2]);
    });
}
