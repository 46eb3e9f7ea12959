// What goes to customers: invoices, delivery notes, price lists and letters.

#include "Document.h"

namespace {

// The letterhead and the address on the first page of each group, and what tells its papers apart.
void addAddressee(Document& document, std::u16string_view title, std::initializer_list<std::u16string_view> captions)
{
    // The header repeats on the group's later pages, but the formula hides this section there.
    // What is appended to GH1 afterwards, such as the column headings, still prints on them.
    document.engine.check(document.getArea(u"GH1")->put_RepeatGroupHeader(true));
    const Ref<ISection> firstPage = document.startSection(u"GH1", points(190));
    document.suppressWhen(*firstPage, u"InRepeatedGroupHeader");
    document.addLetterhead();
    document.style = {.size = 6.5, .colour = grey, .top = points(84)};
    document.addText(document.say(u"sender"), document.at(0, 240));
    // addLine takes plain coordinates, so the left edge comes from at: 0 normally, 255 points on a
    // mirrored page.
    document.addLine(points(94), document.at(0, 240).left, document.at(0, 240).left + points(240), points(0.5), grey);
    document.style = {.size = 10.5, .top = points(100)};
    document.engine.check(document.addField(u"{customers.address}", document.at(0, 240))->put_Height(points(66)));

    document.style = {.size = 16, .bold = true, .colour = navy, .top = points(84)};
    document.addText(document.say(title), document.at(300, 195));
    document.style = {.size = 9.5, .top = points(112)};
    // The captions go down in steps of 15 points from 112. The caller must add its values next, in
    // the same order and steps.
    for (const std::u16string_view caption : captions) {
        document.addText(document.say(caption), document.at(300, 110));
        document.style.top += points(15);
    }
    // Back to the first caption's height, so that the caller's values stand beside the captions.
    document.style.top = points(112);
}

constexpr VXAlignment right = vxRightAlign;

// Makes one group per delivery number, which becomes GH1 and GF1. addAddressee, the sums and the
// page breaks depend on it.
void addDeliveries(Document& document)
{
    document.addTables({u"deliveries", u"customers", u"products"});
    document.link(u"{deliveries.customer_id}", u"{customers.id}");
    document.link(u"{deliveries.product_id}", u"{products.id}");
    document.addGroup(u"{deliveries.number}");
    document.sortBy(u"{deliveries.position}");
    document.suppress({u"RH", u"PH", u"RF"});
    document.addFormula(u"Number", u"ToText({deliveries.number}, '0')");
    // Customer 7 gets the account number 10407.
    document.addFormula(u"Customer", u"ToText({customers.id} + 10400, '0')");
}

// The symbol comes from the record, not from the language of the document, and floats directly
// before the figure. The report must therefore contain the deliveries table, as the subreport for
// taxes does.
void addMoneyOf(Document& document, std::u16string_view field, Column column)
{
    const Ref<IFieldObject> money = document.addMoney(field, column);
    document.engine.check(money->put_CurrencySymbolType(vxCSTFloatingSymbol));
    document.engine.check(money->put_ConditionFormula(u"CurrencySymbol", u"{deliveries.currency}"));
}

} // namespace

// Invoices in two currencies. A subreport has a line for each rate of tax.
void designInvoice(Document& document)
{
    document.start(u"invoice");
    addDeliveries(document);
    // Adding a number to a date adds days: issued on 15 January, it is due on 14 February.
    document.addFormula(u"Due", u"{deliveries.issued_on} + 30");
    document.addFormula(u"Rate", u"ToText({deliveries.vat_rate} * 100, 0) + '%'");
    document.addFormula(u"Amount", u"{deliveries.quantity} * {deliveries.price}");
    document.addFormula(u"Tax", u"{@Amount} * {deliveries.vat_rate}");
    // Sums with a second argument cover one invoice. Lines of 100 taxed at 0.2 and 50 untaxed give
    // Net 150 and Total 170.
    document.addFormula(u"Net", u"Sum({@Amount}, {deliveries.number})");
    document.addFormula(u"Total", u"{@Net} + Sum({@Tax}, {deliveries.number})");

    addAddressee(document, u"invoice", {u"number", u"account", u"date", u"due"});
    for (const std::u16string_view field : {u"{@Number}", u"{@Customer}", u"{deliveries.issued_on}", u"{@Due}"}) {
        document.addField(field, document.at(410, 85, right));
        document.style.top += points(15);
    }

    const Column position = document.at(4, 22, right);
    const Column description = document.at(34, 180);
    const Column quantity = document.at(216, 44, right);
    const Column unit = document.at(266, 44);
    const Column price = document.at(316, 58, right);
    const Column vat = document.at(376, 36, right);
    const Column amount = document.at(414, 78, right);
    document.addHeadings(u"GH1",
        {{u"position", position}, {u"description", description}, {u"quantity", quantity}, {u"unit", unit},
            {u"price", price}, {u"vat", vat}, {u"amount", amount}});

    document.startSection(u"D", points(17), {.top = points(4)});
    document.addNumber(u"{deliveries.position}", position);
    document.addField(u"{products.name}", description);
    document.addNumber(u"{deliveries.quantity}", quantity);
    document.addField(u"{products.unit}", unit);
    document.addMoney(u"{deliveries.price}", price);
    document.addField(u"{@Rate}", vat);
    document.addMoney(u"{@Amount}", amount);
    // Only some products have a description, and it grows, so it has a section to itself.
    document.suppressWhen(
        *document.appendSection(u"D", points(12), {.size = 8, .colour = grey}), u"{deliveries.position} mod 4 <> 1");
    document.addField(u"{products.description}", description);

    // sum ends at 492, where amount ends too, so the totals stand below the amounts. The subreport
    // spans the whole width and reuses both columns, so its figures line up as well.
    const Column caption = document.at(200, 200, right);
    const Column sum = document.at(405, 87, right);
    document.startSection(u"GF1", points(24), {.size = 9.5, .top = points(10)});
    document.addLine(points(4), 0, pageWidth, points(1), navy);
    document.addText(document.say(u"net"), caption);
    addMoneyOf(document, u"{@Net}", sum);

    // The subreport grows with the number of tax rates, so it has a section to itself and the
    // total below moves down.
    document.appendSection(u"GF1", points(14));
    const Ref<ISubreportObject> taxes = document.addSubreport(u"Taxes", document.wholeWidth());
    // Opens the subreport as a Document with the same words, database and direction. Its tables,
    // groups and formulas are separate from those of the invoice, so Rate and Amount are defined
    // again.
    Document rates(document, *taxes);
    rates.addTables({u"deliveries"});
    rates.addGroup(u"{deliveries.vat_rate}");
    rates.addFormula(u"Rate", u"ToText({deliveries.vat_rate} * 100, 0) + '%'");
    rates.addFormula(u"Amount", u"{deliveries.quantity} * {deliveries.price}");
    rates.addFormula(u"Net of rate", u"ToText(Sum({@Amount}, {deliveries.vat_rate}))");
    // Within a group the rate is constant, so lines of 100 and 50 at 0.2 give 150 × 0.2 = 30.
    // These taxes add up to the tax in Total.
    rates.addFormula(u"Tax", u"Sum({@Amount}, {deliveries.vat_rate}) * {deliveries.vat_rate}");
    // With the other sections of the group hidden, GF1 leaves one line for each rate.
    rates.suppress({u"RH", u"GH1", u"D", u"RF"});
    rates.startSection(u"GF1", points(14), {.size = 9.5});
    rates.addText(rates.say(u"vatof"), caption);
    addMoneyOf(rates, u"{@Tax}", sum);
    // The link passes on the number of the current invoice; without it the subreport would add up
    // the whole table.
    Ref<ISubreportLink> link;
    document.engine.check(document.engine.get(*taxes, &ISubreportObject::get_Links)
                              ->Add(u"{deliveries.number}", u"{deliveries.number}", link));

    const Ref<ISection> band =
        document.appendSection(u"GF1", points(24), {.size = 11, .bold = true, .colour = navy, .top = points(5)});
    document.engine.check(band->put_BackColor(tint));
    document.addText(document.say(u"total"), caption);
    addMoneyOf(document, u"{@Total}", sum);
    document.appendSection(u"GF1", points(50), {.size = 9, .top = points(16)});
    document.engine.check(document.addText(document.say(u"terms"), document.wholeWidth())->put_Height(points(34)));
    document.startPagesAnewAfter(u"GF1");
    document.addFooter();
}

// A table with lines between its cells, serial numbers of several lines, and boxes to sign in.
void designDeliveryNote(Document& document)
{
    document.start(u"delivery");
    addDeliveries(document);
    document.addFormula(u"Weight", u"Round({deliveries.quantity} * {products.weight}, 2)");
    // Replaces null by a space, so the field has a value in each row.
    document.addFormula(u"Serials", u"if IsNull({deliveries.serials}) then ' ' else {deliveries.serials}");
    // One parcel takes 25, and a remainder needs one more: a weight of 60 gives 2.4 and so 3
    // parcels.
    document.addFormula(u"Parcels", u"ToText(RoundUp(Sum({@Weight}, {deliveries.number}) / 25), 0)");

    addAddressee(document, u"delivery", {u"number", u"account", u"date"});
    for (const std::u16string_view field : {u"{@Number}", u"{@Customer}", u"{deliveries.issued_on}"}) {
        document.addField(field, document.at(410, 85, right));
        document.style.top += points(15);
    }

    // The columns leave gaps for the vertical lines drawn below: article ends at 56, the line is
    // at 58 and description begins at 62. Whoever moves a column must move its edges as well.
    const Column article = document.at(4, 52);
    const Column description = document.at(62, 172);
    const Column serials = document.at(241, 82);
    const Column quantity = document.at(328, 42, right);
    const Column weight = document.at(377, 62, right);
    const Column isChecked = document.at(445, 48, vxHorCenterAlign);
    document.addHeadings(u"GH1",
        {{u"article", article}, {u"description", description}, {u"serials", serials}, {u"quantity", quantity},
            {u"weight", weight}, {u"checked", isChecked}});

    const Ref<ISection> row = document.startSection(u"D", points(17), {.size = 9.5, .top = points(3)});
    // D gets a second section with the line below the row. Keeping the area together stops a page
    // break between the two.
    document.engine.check(document.getArea(u"D")->put_KeepTogether(true));
    document.addField(u"{products.article}", article);
    document.addField(u"{products.name}", description);
    document.addField(u"{@Serials}", serials);
    document.addNumber(u"{deliveries.quantity}", quantity);
    document.addNumber(u"{@Weight}", weight, 2);
    document.addText(u"☐", isChecked);
    // at mirrors the edges along with the columns, so 58 becomes 437 on a mirrored page.
    for (const double edge : {0.5, 58.0, 237.0, 325.0, 374.0, 443.0, 494.5}) {
        const std::int32_t left = document.at(edge, 0).left;
        Ref<ILineObject> line;
        document.engine.check(row->AddLineObject(left, 0, left, points(17), {}, line));
        document.engine.check(line->put_LineThickness(points(0.5)));
        document.engine.check(line->put_LineColor(grey));
        // Several serial numbers make the row higher than 17 points, and the line has to reach its
        // end.
        document.engine.check(line->put_ExtendToBottomOfSection(true));
    }
    // The row's final height varies, so the horizontal line lies in a section beneath it and not
    // at a fixed height in the row.
    document.appendSection(u"D", points(0.5));
    document.addLine(0, 0, pageWidth, points(0.5), grey);

    document.startSection(u"GF1", points(26), {.size = 9.5, .bold = true, .top = points(8)});
    document.addText(document.say(u"parcels"), document.at(62, 261));
    document.addNumber(u"Sum({@Weight}, {deliveries.number})", weight, 2);
    document.appendSection(u"GF1", points(90), {.size = 8.5, .top = points(16)});
    document.addBorder(*document.addText(document.say(u"received"), document.at(2, 238)));
    document.addBorder(*document.addText(document.say(u"carrier"), document.at(255, 238)));
    document.startPagesAnewAfter(u"GF1");
    document.addFooter();
}

// Pictures from the database beside descriptions that grow, and prices in two currencies.
void designPriceList(Document& document)
{
    document.start(u"prices");
    document.addTables({u"products"});
    document.addGroup(u"{products.category}");
    document.sortBy(u"{products.id}");
    document.addFormula(u"From ten", u"Round({products.price} * 0.92, 2)");
    // The rate is a word that is pasted into the formula as it stands, so it must be a number in
    // the formula's notation and not 0. A price of 10 at a rate of 2 gives 6.50.
    document.addFormula(
        u"Export", u"Round({products.price} / " + std::u16string(document.say(u"rate")) + u" * 1.3, 2)");

    document.startSection(u"RH", points(112));
    document.addLetterhead();
    document.style = {.size = 18, .bold = true, .colour = navy, .top = points(62)};
    document.addText(document.say(u"prices"), document.wholeWidth());
    document.style = {.size = 9, .colour = grey, .top = points(90)};
    document.addText(document.say(u"valid"), document.wholeWidth());

    const Column picture = document.at(4, 48);
    const Column article = document.at(58, 52);
    const Column description = document.at(112, 148);
    const Column unit = document.at(264, 46);
    const Column price = document.at(318, 58, right);
    const Column fromTen = document.at(378, 56, right);
    const Column abroad = document.at(436, 56, right);
    document.suppress({u"PH", u"GF1", u"RF"});
    document.startSection(u"GH1", points(26), {.size = 12, .bold = true, .colour = navy, .top = points(8)});
    document.addField(u"{products.category}", document.wholeWidth());
    document.addHeadings(u"GH1",
        {{u"article", article}, {u"description", description}, {u"unit", unit}, {u"price", price}, {u"from10", fromTen},
            {u"export", abroad}});
    document.engine.check(document.getArea(u"GH1")->put_KeepGroupTogether(true));

    const Ref<ISection> row = document.startSection(u"D", points(62), {.size = 9.5, .bold = true, .top = points(6)});
    // Stops a page break within a product, whose description can grow past the picture.
    document.engine.check(row->put_KeepTogether(true));
    document.addPictureField(u"{products.picture}", picture, points(48));
    document.addField(u"{products.name}", description);
    document.addMoney(u"{products.price}", price);
    // The style applies to what is added next, so name and price stay bold, while article, unit
    // and the other prices do not.
    document.style.bold = false;
    document.addField(u"{products.article}", article);
    document.addField(u"{products.unit}", unit);
    document.addMoney(u"{@From ten}", fromTen);
    // This price is in dollars whatever the language, so it gets a fixed format instead of
    // addMoney, which follows the language.
    const Ref<IFieldObject> dollars = document.addField(u"{@Export}", abroad);
    document.formatNumber(*dollars, {.decimals = 2, .separatesThousands = true, .currency = u"$"});
    document.style = {.size = 8, .colour = grey, .top = points(20)};
    document.addField(u"{products.description}", description);
    document.addLine(points(61), 0, pageWidth, points(0.5), rule);
    document.addFooter();
}

// A letter to each customer with the figures of the year, and a slip for the answer.
void designLetter(Document& document)
{
    document.start(u"subject");
    document.addTables({u"sales", u"customers"});
    document.link(u"{sales.customer_id}", u"{customers.id}");
    // Groups by id, so two customers of the same name get separate letters.
    document.addGroup(u"{customers.id}");
    document.addFormula(u"Name", u"{customers.name}");
    document.addFormula(u"Sum", u"ToText(CCur(Sum({sales.amount}, {customers.id})))");
    // The bonus is 2% of the customer's sales: 1250 gives 25.00.
    document.addFormula(u"Bonus", u"ToText(CCur(Round(Sum({sales.amount}, {customers.id}) * 0.02, 2)))");
    // The whole letter sits in GF1, which prints once for each customer; the sales themselves stay
    // hidden.
    document.suppress({u"RH", u"PH", u"GH1", u"D", u"RF"});

    document.startSection(u"GF1", points(230));
    document.addLetterhead();
    document.style = {.size = 10.5, .top = points(96)};
    document.engine.check(document.addField(u"{customers.address}", document.at(0, 240))->put_Height(points(66)));
    document.addText(document.say(u"today"), document.at(300, 195, right));
    document.style = {.size = 11, .bold = true, .top = points(196)};
    document.addText(document.say(u"subject"), document.wholeWidth());
    // Each paragraph has its own section, so that a long one pushes the next down. The empty
    // section of 8 points behind it makes the gap.
    for (const std::u16string_view paragraph : {u"dear", u"thanks", u"move", u"regards"}) {
        document.appendSection(u"GF1", points(24), {.size = 10.5});
        const Ref<ITextObject> text = document.addText(document.say(paragraph), document.wholeWidth());
        // at turns left into right on a mirrored page, so this test tells whether the page is
        // mirrored.
        if (document.wholeWidth().alignment == vxLeftAlign) // justified Arabic letters would be stretched
            document.engine.check(text->put_HorAlignment(vxJustified));
        document.engine.check(text->SetLineSpacing(1.2, vxMultipleSpacing));
        document.appendSection(u"GF1", points(8));
    }
    document.appendSection(u"GF1", points(56), {.size = 10.5, .top = points(24)});
    document.addText(document.say(u"director"), document.wholeWidth());

    const Ref<ISection> slip = document.appendSection(u"GF1", points(110), {.bold = true, .top = points(12)});
    // Puts the slip at the foot of the page, however short the letter is.
    document.engine.check(slip->put_PrintAtBottomOfPage(true));
    document.addLine(points(4), 0, pageWidth, points(0.5), grey);
    document.addText(document.say(u"reply"), document.at(0, 250));
    document.style.bold = false;
    document.addField(u"{customers.name}", document.at(260, 235, right));
    document.style.top = points(36);
    // An empty text with a border, 12 points wide, serves as the box to tick.
    for (const std::u16string_view answer : {u"coming", u"absent"}) {
        document.addBorder(*document.addText(u"", document.at(2, 12)));
        document.addText(document.say(answer), document.at(24, 400));
        document.style.top += points(24);
    }
    document.startPagesAnewAfter(u"GF1");
    document.addFooter();
}
