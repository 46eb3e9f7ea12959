// What a firm shows its owners and its staff: a statement, a timetable, a dashboard and a listing.

#include "Document.h"

namespace {

constexpr VXAlignment right = vxRightAlign;

void addSales(Document& document)
{
    document.addTables({u"sales", u"customers", u"products"});
    document.link(u"{sales.customer_id}", u"{customers.id}");
    document.link(u"{sales.product_id}", u"{products.id}");
}

} // namespace

// Rows that are indented by a formula, notes of several lines, and totals that look different. Each division has a
// page.
void designIncomeStatement(Document& document)
{
    document.start(u"income");
    document.addTables({u"statement"});
    document.addGroup(u"{statement.division}");
    document.sortBy(u"{statement.line}");
    // 126 after 120 gives 5.0 per cent. The one decimal here matches the one that addNumber shows
    // below.
    document.addFormula(u"Change", u"Round(({statement.this_year} / {statement.last_year} - 1) * 100, 1)");

    document.suppress({u"RH", u"RF"});
    document.startSection(u"PH", points(104));
    document.addLetterhead();
    document.style = {.size = 16, .bold = true, .colour = navy, .top = points(62)};
    document.addText(document.say(u"income"), document.at(0, 300));
    document.style = {.size = 9.5, .colour = grey, .top = points(84)};
    document.addText(document.say(u"year"), document.wholeWidth());

    // The five columns run from 4 to 494 with small gaps, within the 495 points of an upright
    // page. The headings and the fields of D share them, so a change here moves both.
    const Column item = document.at(4, 182);
    const Column note = document.at(188, 96);
    const Column thisYear = document.at(286, 72, right);
    const Column lastYear = document.at(360, 72, right);
    const Column change = document.at(436, 58, right);
    document.startSection(u"GH1", points(24), {.size = 13, .bold = true, .colour = navy, .top = points(4)});
    document.addField(u"{statement.division}", document.wholeWidth());
    document.addHeadings(u"GH1", {{u"income", item}, {u"note", note}, {u"change", change}});
    // The years are no keys of the word table and go in directly. They must follow addHeadings at
    // once, as they land in the section it appended.
    document.addText(u"2026", thisYear);
    document.addText(u"2025", lastYear);

    const Ref<ISection> row = document.startSection(u"D", points(20), {.size = 9.5, .top = points(4)});
    // The formula is evaluated for each row, so one section serves plain rows and tinted totals.
    document.engine.check(row->put_ConditionFormula(
        u"BackColor", u"if {statement.is_total} = 1 then Color(232, 238, 244) else vxNoColor"));
    const Ref<IFieldObject> name = document.addField(u"{statement.item}", item);
    // The shift is 240 units for each level, so level 2 moves the name by 480. A box at 0 of width
    // 1 stays at 0 unless the page is mirrored, where it lands at 494; there the shift is
    // negative, and the name moves in from the right.
    document.engine.check(name->put_ConditionFormula(std::int32_t {vxDeltaXConditionFormulaType},
        document.at(0, 1).left == 0 ? u"{statement.level} * 240" : u"{statement.level} * -240"));
    document.addMoney(u"{statement.this_year}", thisYear);
    document.addMoney(u"{statement.last_year}", lastYear);
    document.addNumber(u"{@Change}", change, 1);
    document.style = {.size = 8, .colour = grey, .top = points(5)};
    document.addField(u"{statement.note}", note);
    // GF1 stays empty with no height; it is started so that the page break has a place after the
    // division's last row.
    document.startSection(u"GF1", 0);
    document.startPagesAnewAfter(u"GF1");
    document.addFooter();
}

// A cross-tab for each direction, which goes on on further pages to the right.
void designTimetable(Document& document)
{
    document.start(u"timetable", vxLandscape);
    document.addTables({u"stops"});
    document.addGroup(u"{stops.direction}");
    document.suppress({u"RH", u"D", u"GF1"});

    document.startSection(u"PH", points(62));
    document.addLetterhead();
    // The cross-tab stands in the group header, so it covers the stops of one direction, and the
    // next direction gets a cross-tab of its own.
    document.startSection(u"GH1", points(230), {.size = 15, .bold = true, .colour = navy, .top = points(2)});
    document.addText(document.say(u"timetable"), document.wholeWidth());
    document.style = {.size = 11, .top = points(24)};
    document.addField(u"{stops.direction}", document.wholeWidth());
    document.style.top = points(44);
    const Ref<ICrossTabObject> times =
        document.addCrossTab({u"{stops.stop}"}, u"{stops.trip}", u"{stops.leaves_at}", {tint});
    const auto summaries = document.engine.get(*times, &ICrossTabObject::get_SummaryFields);
    Ref<ISummaryFieldDefinition> time;
    document.engine.check(summaries->get_Item(1, time));
    document.engine.check(time->put_SummaryType(vxSTMinimum)); // there is one for each stop of a trip
    document.engine.check(times->put_EnableSuppressRowGrandTotals(true));
    document.engine.check(times->put_EnableSuppressColumnGrandTotals(true));
    // On the further pages to the right, the names of the stops would otherwise be missing beside
    // the times.
    document.engine.check(times->put_EnableRepeatRowLabels(true));

    document.startSection(u"RF", points(20), {.size = 9, .top = points(4)});
    document.addText(document.say(u"tickets"), document.wholeWidth());
    document.addFooter();
}

// Figures in boxes, three charts and a cross-tab.
void designDashboard(Document& document)
{
    document.start(u"dashboard");
    addSales(document);
    document.addGroup(u"{customers.name}");
    // March 2026 becomes 03/26, so the sales of a month share one text and one value in the chart.
    document.addFormula(u"Month", u"ToText({sales.ordered_on}, 'MM/yy')");
    // The translated word becomes a literal inside the formula, so it must not contain a single
    // quote. A sale in May yields the word followed by 2.
    document.addFormula(u"Quarter",
        u"'" + std::u16string(document.say(u"quarter")) + u" ' + ToText(DatePart('q', {sales.ordered_on}), 0)");
    document.addFormula(u"Thousands", u"{sales.amount} / 1000");
    document.addFormula(u"Average", u"Sum({sales.amount}) / Count({sales.id})");
    // The region in the database must be spelled exactly like this word; readData fills the script
    // from the same word table. Sales in other regions add 0 to the sum.
    document.addFormula(
        u"Abroad", u"if {customers.region} = '" + std::u16string(document.say(u"overseas")) + u"' then {sales.amount}");
    // The % between the sums is the percentage operator of the formula language, so 250 of 1000
    // gives 25.0.
    document.addFormula(u"Share", u"ToText(Sum({@Abroad}) % Sum({sales.amount}), 1) + '%'");
    document.suppress({u"PH", u"GH1", u"D", u"GF1"});

    // Although GF1 is suppressed, this sum has to exist: the customers chart in RH draws its
    // values from it.
    document.startSection(u"GF1", points(14));
    document.addTotal(u"{sales.amount}", document.wholeWidth()); // which a chart shows

    document.startSection(u"RH", points(590));
    document.addLetterhead();
    document.style = {.size = 18, .bold = true, .colour = navy, .top = points(62)};
    document.addText(document.say(u"dashboard"), document.wholeWidth());
    const std::pair<std::u16string_view, std::u16string_view> figures[] = {{u"total", u"Sum({sales.amount})"},
        {u"orders", u"Count({sales.id})"}, {u"average", u"{@Average}"}, {u"abroad", u"{@Share}"}};
    // Four boxes of 117 points at steps of 126 start at 0, 126, 252 and 378, and the last one ends
    // at 495, the full width. Another figure needs a new width and step.
    for (double left = 0; const auto& [word, field] : figures) {
        const Column box = document.at(left, 117, vxHorCenterAlign);
        document.style = {.size = 8.5, .colour = grey, .top = points(94)};
        document.engine.check(document.addText(document.say(word), box)->put_BackColor(tint));
        document.style = {.size = 15, .bold = true, .colour = navy, .top = points(106)};
        // A count has no decimals, the share is already text from its formula, and the other two
        // are money.
        const Ref<IFieldObject> figure = word == u"orders" ? document.addNumber(field, box)
            : word == u"abroad"                            ? document.addField(field, box)
                                                           : document.addMoney(field, box);
        document.engine.check(figure->put_BackColor(tint));
        left += 126;
    }

    document.style = {.size = 10.5, .top = points(140)};
    const auto title = [&](const Ref<IGraphObject>& chart, std::u16string_view word) {
        document.engine.check(chart->put_Title(document.say(word)));
        document.engine.check(chart->put_GroupsTitle(u""));
        document.engine.check(chart->put_DataTitle(u""));
    };
    const auto months =
        document.addChart(vxDetailGraph, u"{sales.amount}", u"{@Month}", document.wholeWidth(), points(190));
    title(months, u"bymonth");
    document.engine.check(months->put_EnableShowLegend(false));
    document.style.top = points(340);
    const auto ranges =
        document.addChart(vxDetailGraph, u"{sales.amount}", u"{products.category}", document.at(0, 230), points(180));
    document.engine.check(ranges->put_GraphType(vxRegularPieGraph));
    document.engine.check(ranges->put_LegendPosition(vxPlaceBottom)); // where long names have room
    title(ranges, u"byrange");
    const auto customers = document.addChart(vxGroupGraph, u"Sum ({sales.amount}, {customers.name})",
        u"{customers.name}", document.at(240, 255), points(180));
    document.engine.check(customers->put_GraphDirection(vxHorizontalGraph));
    document.engine.check(customers->put_EnableShowLegend(false));
    title(customers, u"bycustomer");

    document.startSection(u"RF", points(60), {.size = 12, .bold = true, .colour = navy, .top = points(14)});
    // The heading names the unit because the cells add up Thousands, where sales of 12,500 count
    // as 12.5.
    document.addText(
        std::u16string(document.say(u"byquarter")) + u" (" + std::u16string(document.say(u"currency")) + u" × 1000)",
        document.wholeWidth());
    document.style.top = points(36);
    document.addCrossTab({u"{customers.region}", u"{@Quarter}"}, u"{products.category}", u"{@Thousands}", {tint, tint});
    document.addFooter();
}

// Orders in three levels of groups, with a total for each; a group that goes on has its headers again.
void designListing(Document& document)
{
    document.start(u"listing");
    addSales(document);
    document.sortBy(u"{sales.ordered_on}");
    document.addFormula(u"Number", u"ToText({sales.id}, '0')");

    document.suppress({u"RH"});
    const Column date = document.at(16, 70);
    const Column number = document.at(90, 40, right);
    const Column product = document.at(140, 190);
    const Column quantity = document.at(332, 50, right);
    const Column amount = document.at(385, 107, right);
    document.startSection(u"PH", points(88));
    document.addLetterhead();
    document.style = {.size = 14, .bold = true, .colour = navy, .top = points(62)};
    document.addText(document.say(u"listing"), document.wholeWidth());
    document.addHeadings(u"PH",
        {{u"date", date}, {u"number", number}, {u"description", product}, {u"quantity", quantity},
            {u"amount", amount}});

    document.startSection(u"D", points(14), {.size = 9, .top = points(1)});
    document.addField(u"{sales.ordered_on}", date);
    document.addField(u"{@Number}", number);
    document.addField(u"{products.name}", product);
    document.addNumber(u"{sales.quantity}", quantity);
    document.addMoney(u"{sales.amount}", amount);

    // The outermost group comes first: regions contain customers, and customers contain
    // categories.
    const std::u16string_view groups[] = {u"{customers.region}", u"{customers.name}", u"{products.category}"};
    // Each pass adds a group before it starts the group's sections, since a header and footer of
    // that level do not exist earlier.
    for (int level = 1; const std::u16string_view field : groups) {
        document.addGroup(field);
        // Level 2 gives H2, which becomes GH2 for the header and, without its H, GF2 for the
        // footer. One character holds the level, so this works up to 9.
        const std::u16string code = u"H" + std::u16string(1, static_cast<char16_t>(u'0' + level));
        // The letters shrink from 12.5 to 11 and 9.5 points over the levels, while the header
        // sections go from 20 to 18 and 16 and the indents from 0 to 4 and 8.
        const Style style {.size = 14.0 - level * 1.5, .bold = true, .colour = navy, .top = points(4)};
        document.startSection(u"G" + code, points(22 - level * 2), style);
        document.addField(field, document.at(level * 4 - 4, 300));
        document.engine.check(document.getArea(u"G" + code)->put_RepeatGroupHeader(true));

        // The caption's placeholder stands for the group's field. A formula per level, such as Of
        // H1, returns that field, so one translated sentence serves the three levels.
        const std::u16string of = u"Of " + code;
        document.addFormula(of, field);
        std::u16string caption(document.say(u"sumof"));
        // The placeholder has 5 characters. The word must contain it, as replace throws
        // std::out_of_range otherwise.
        caption.replace(caption.find(u"{@Of}"), 5, u"{@" + of + u"}");
        const Ref<ISection> total =
            document.startSection(u"GF" + code.substr(1), points(20), {.bold = true, .top = points(4)});
        if (level == 1)
            document.engine.check(total->put_BackColor(tint));
        document.addText(caption, document.at(level * 4 - 4, 320));
        // Names the group in the sum itself, whereas addTotal takes it from the current section;
        // both cover the same records.
        document.addNumber(u"Sum ({sales.quantity}, " + std::u16string(field) + u")", quantity);
        document.addTotal(u"{sales.amount}", amount);
        ++level;
    }
    document.startSection(u"RF", points(26), {.size = 11, .bold = true, .colour = navy, .top = points(8)});
    document.addLine(points(4), 0, pageWidth, points(1.5), navy);
    document.addText(document.say(u"total"), document.at(0, 320));
    document.addTotal(u"{sales.amount}", amount);
    document.addFooter();
}
