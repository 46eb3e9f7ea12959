// The ten best customers of the year. It shows groups that are ranked by a total, a chart of them, and a cross-tab.

#include "Shop.h"

namespace {

constexpr Column rank {points(6), points(24), vxRightAlign};
constexpr Column customer {points(42), points(170)};
constexpr Column country {points(216), points(90)};
constexpr Column invoices {points(310), points(50), vxRightAlign};
constexpr Column sales {points(364), points(72), vxRightAlign};
constexpr Column share {points(440), points(49), vxRightAlign};

constexpr Style subheading {.size = 12, .bold = true, .colour = navy, .top = points(18)};

void defineData(Designer& design, const Shop& shop)
{
    shop.addTables(design, {u"customers", u"invoices", u"items", u"products"});
    design.link(u"{customers.id}", u"{invoices.customer_id}");
    design.link(u"{invoices.id}", u"{items.invoice_id}");
    design.link(u"{items.product_id}", u"{products.id}");
    design.addGroup(u"{customers.name}");

    design.addFormula(u"Sales", u"{items.quantity} * {items.price}");
    design.addFormula(u"Invoices", u"DistinctCount({invoices.id}, {customers.name})");
    design.addFormula(u"Share", u"ToText(PercentOfSum({@Sales}, {customers.name}), 1) + '%'");
    design.addFormula(u"Country", u"if IsNull({customers.country}) then 'United Kingdom' else {customers.country}");
    design.addFormula(u"Quarter", u"'Quarter ' + ToText(DatePart('q', {invoices.issued_on}), 0)");
}

void designRanking(const Engine& engine, Designer& design)
{
    appendHeadings(engine, design, u"RH",
        {{u"No.", rank}, {u"Customer", customer}, {u"Country", country}, {u"Invoices", invoices}, {u"Sales", sales},
            {u"Share", share}});

    design.startSection(u"GF1", points(19), {.top = points(4)});
    design.formatNumber(*design.addSpecialField(vxSVTGroupNumber, rank), plain);
    design.addField(u"{customers.name}", customer);
    design.addField(u"{@Country}", country);
    design.formatNumber(*design.addField(u"{@Invoices}", invoices), plain);
    const Ref<IFieldObject> total = design.addSum(u"{@Sales}", sales);
    design.formatNumber(*total, money);
    design.addField(u"{@Share}", share);
    design.addLine(points(18), 0, pageWidth, points(0.5), rule);

    // Set the sort order first: the three properties after it have no effect until the groups are sorted by a total.
    const Ref<IArea> group = design.getArea(u"GH1");
    auto summary = plat::query<ISummaryFieldDefinition>(engine.get(*total, &IFieldObject::get_Field).get());
    engine.check(group->put_TopOrBottomNGroupSortOrder(vxTopNGroups));
    engine.check(group->put_TopOrBottomNSortField(summary.get()));
    engine.check(group->put_NumberOfTopOrBottomNGroups(10));
    engine.check(group->put_DiscardOtherGroups(true));

    // Totals of the whole report include the groups that were discarded.
    design.startSection(u"RF", points(20), {.bold = true, .colour = navy, .top = points(5)});
    design.addText(u"All customers", customer);
    design.formatNumber(*design.addSum(u"{@Sales}", sales), money);
}

void designChart(const Engine& engine, Designer& design)
{
    design.style = {.size = 10.5, .top = points(66)};
    auto chart =
        design.addChart(vxGroupGraph, u"Sum ({@Sales}, {customers.name})", u"{customers.name}", wholeLine, points(220));
    engine.check(chart->put_GraphDirection(vxHorizontalGraph));
    engine.check(chart->put_Title(u"Sales in 2026, before VAT (£)"));
    engine.check(chart->put_GroupsTitle(u""));
    engine.check(chart->put_DataTitle(u""));
    engine.check(chart->put_EnableShowLegend(false));
}

void designCrossTab(Designer& design)
{
    design.appendSection(u"RF", points(60), subheading);
    design.addText(u"All sales by range and quarter (£)", wholeLine);
    design.style.top = points(40);
    design.addCrossTab({u"{products.category}"}, u"{@Quarter}", u"{@Sales}", {tint});
}

} // namespace

void designTopTen(const Engine& engine, Designer& design, const Shop& shop)
{
    startDocument(engine, design, u"Top ten customers");
    defineData(design, shop);
    design.suppress({u"PH", u"GH1", u"D"});
    designRanking(engine, design); // first, since the chart shows its totals
    design.startSection(u"RH", points(296));
    addLetterhead(design, u"Top ten customers");
    designChart(engine, design);
    designCrossTab(design);

    design.startSection(u"PF", points(24));
    addSmallPrint(design);
}
