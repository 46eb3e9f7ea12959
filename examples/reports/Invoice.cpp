// Invoices, each on pages of its own. They show linked tables, parameters, a picture, an amount in words, and a
// subreport that is linked to the invoice and passes a total back.

#include "Shop.h"

namespace {

// A column is a left edge and a width. The four item columns span 6 to 256, 270 to 325, 335 to 405
// and 410 to 489 points, so none overlap.
constexpr Column product {points(6), points(250)};
constexpr Column quantity {points(270), points(55), vxRightAlign};
constexpr Column price {points(335), points(70), vxRightAlign};
constexpr Column amount {points(410), points(79), vxRightAlign};
// Ends at 405 points like the price column, which puts the captions directly left of the amounts.
constexpr Column caption {points(300), points(105), vxRightAlign};

// Formulas build on earlier ones: Amount feeds VAT, both feed Total, and Total feeds In words. The
// sections designed later refer to them by name, so a renamed formula must be changed there too.
void defineData(Designer& design, const Shop& shop)
{
    shop.addTables(design, {u"invoices", u"customers", u"items", u"products"});
    design.link(u"{invoices.customer_id}", u"{customers.id}");
    // Joins one invoice to many items, so the invoice's own columns repeat in the record of each
    // item.
    design.link(u"{invoices.id}", u"{items.invoice_id}");
    design.link(u"{items.product_id}", u"{products.id}");

    design.addParameter(u"First", vxNumberField, u"The number of the first invoice", 1141.0);
    design.addParameter(u"Last", vxNumberField, u"The number of the last invoice", 1144.0);
    design.select(u"{invoices.id} in {?First} to {?Last}");
    // Creates the sections GH1 and GF1, and is the group over which the sums in VAT and Total run.
    design.addGroup(u"{invoices.id}");
    design.sortBy(u"{products.name}");

    design.addFormula(u"Due", u"{invoices.issued_on} + 30");
    design.addFormula(u"Amount", u"{items.quantity} * {items.price}");
    // Gives text for the caption in designTotals: a rate of 0.2 becomes "20", printed as "VAT at
    // 20%".
    design.addFormula(u"Rate", u"ToText({invoices.vat_rate} * 100, 0)");
    // Rounds once, on the sum of the invoice and not on each item. Two pieces at 9.99 make 19.98;
    // at a rate of 0.2 the tax is 3.996, rounded to 4.00, and the total is 23.98.
    design.addFormula(u"VAT", u"Round(Sum({@Amount}, {invoices.id}) * {invoices.vat_rate}, 2)");
    design.addFormula(u"Total", u"Sum({@Amount}, {invoices.id}) + {@VAT}");
    // For 23.98, pounds is 23 and pence is 98. Round removes what the subtraction leaves beyond
    // whole pence. With no pence the second part is left out, and exactly 1 selects the singular.
    // The last line capitalises only the first letter.
    design.addFormula(u"In words", uR"(
        Local NumberVar pounds := Truncate({@Total});
        Local NumberVar pence := Round(({@Total} - pounds) * 100);
        Local StringVar words := ToWords(pounds, 0) + (if pounds = 1 then ' pound' else ' pounds');
        if pence > 0 then words := words + ' and ' + ToWords(pence, 0) + (if pence = 1 then ' penny' else ' pence');
        UpperCase(Left(words, 1)) + Mid(words, 2))");
}

void designHead(const Engine& engine, Designer& design)
{
    design.startSection(u"GH1", points(180));
    addLetterhead(design, u"Invoice");
    design.style = {.size = 10.5, .top = points(84)};
    addAddress(design, {0, points(260)});

    // Goes back to the top of the address, because the invoice's details stand beside it. Their
    // four rows start at 84, 99, 114 and 129 points.
    design.style = {.size = 9.5, .top = points(84)};
    design.addText(u"Invoice number", caption);
    design.formatNumber(*design.addField(u"{invoices.id}", amount), plain);
    design.style.top += points(15);
    design.addText(u"Account", caption);
    design.formatNumber(*design.addField(u"{customers.id}", amount), plain);
    design.style.top += points(15);
    design.addText(u"Date", caption);
    addDate(design, u"{invoices.issued_on}", amount);
    design.style.top += points(15);
    design.addText(u"Payment due", caption);
    addDate(design, u"{@Due}", amount);

    // Uses the same columns as designItems, so that headings and values stay aligned when a column
    // is moved.
    appendHeadings(engine, design, u"GH1",
        {{u"Description", product}, {u"Quantity", quantity}, {u"Unit price", price}, {u"Amount", amount}});
    // An invoice that runs over several pages shows its letterhead and headings again on each.
    engine.check(design.getArea(u"GH1")->put_RepeatGroupHeader(true));
}

void designItems(Designer& design)
{
    design.startSection(u"D", points(19), {.size = 9.5, .top = points(4)});
    design.addField(u"{products.name}", product);
    design.formatNumber(*design.addField(u"{items.quantity}", quantity), plain);
    design.formatNumber(*design.addField(u"{items.price}", price), figures);
    design.formatNumber(*design.addField(u"{@Amount}", amount), figures);
    // Starts at 18 points and is half a point thick, so it still fits into the section's 19.
    design.addLine(points(18), 0, pageWidth, points(0.5), rule);
}

void designTotals(Designer& design)
{
    design.startSection(u"GF1", points(72), {.size = 9.5, .top = points(8)});
    design.addText(u"Net amount", caption);
    design.formatNumber(*design.addSum(u"{@Amount}", amount), figures);
    design.style.top += points(16);
    design.addText(u"VAT at {@Rate}%", caption);
    design.formatNumber(*design.addField(u"{@VAT}", amount), figures);
    design.addLine(points(42), caption.left, pageWidth, points(1), navy);
    design.style = {.size = 11, .bold = true, .colour = navy, .top = points(47)};
    design.addText(u"Total", caption);
    design.formatNumber(*design.addField(u"{@Total}", amount), money);
    // The smaller type starts 2 points lower than the total beside it. The words end at 291
    // points, short of the caption at 300.
    design.style = {.size = 8.5, .colour = grey, .top = points(49)};
    design.addField(u"{@In words}", {product.left, points(285)});
}

// A subreport has its own tables, formulas and sections. Shared variables are all that it has in common with the main
// report.
void designPayments(Designer& design, const Shop& shop)
{
    shop.addTables(design, {u"payments"});
    design.sortBy(u"{payments.paid_on}");
    // Payments are shown as deductions: 50 received prints as -50. The total passed back uses the
    // positive amounts.
    design.addFormula(u"Received", u"-{payments.amount}");
    // Without payments the sum is null; the 0 keeps the subtraction in the main report working.
    design.addFormula(u"Pass back", uR"(
        WhilePrintingRecords;
        Shared NumberVar paid := if IsNull(Sum({payments.amount})) then 0 else Sum({payments.amount}))");

    // A report without records prints its details once, with null in all columns.
    design.suppress({u"RH"});
    // Hides just the details. The report footer still runs, so an invoice without payments passes
    // back 0.
    design.suppressWhen(*design.startSection(u"D", points(16), {.size = 9.5}), u"IsNull({payments.amount})");
    addDate(design, u"{payments.paid_on}", {points(225), points(60)});
    design.addText(u"{payments.method}, with thanks", {points(285), points(120), vxRightAlign});
    design.formatNumber(*design.addField(u"{@Received}", amount), figures);
    // Has no height: the section exists only to evaluate the formula after the payments, without
    // taking up room.
    design.startSection(u"RF", 0);
    design.addHiddenField(u"{@Pass back}");
}

// Appends three sections to GF1, below the one from designTotals: the payments, the balance and
// the request to pay. The payments must stay above the balance.
void designBalance(const Engine& engine, Designer& design, const Shop& shop)
{
    design.appendSection(u"GF1", points(4));
    const Ref<ISubreportObject> subreport = design.addSubreport(u"Payments", wholeLine);
    // The subreport gets a Designer of its own, so its sections and style do not mix with those of
    // the main report.
    Designer payments(engine, engine.get(*subreport, &ISubreportObject::OpenSubreport));
    designPayments(payments, shop);
    Ref<ISubreportLink> link;
    // Restricts the payments to those of the current invoice. It follows designPayments, which
    // adds the table that the link names.
    engine.check(
        engine.get(*subreport, &ISubreportObject::get_Links)->Add(u"{invoices.id}", u"{payments.invoice_id}", link),
        "link the subreport");

    // The subreport has run only when its section is finished, so its result is used in the next one.
    design.addFormula(u"To pay", u"WhilePrintingRecords; Shared NumberVar paid; {@Total} - paid");
    auto band = design.appendSection(u"GF1", points(24), {.size = 11, .bold = true, .colour = navy, .top = points(5)});
    engine.check(band->put_BackColor(tint));
    design.addText(u"Left to pay", caption);
    // With a total of 23.98 and 10.00 paid, this shows 13.98.
    design.formatNumber(*design.addField(u"{@To pay}", amount), money);

    design.appendSection(u"GF1", points(40), {.colour = grey, .top = points(22)});
    design.addText(u"Please pay to sort code 00-12-34, account 55667788, and quote the invoice number.", wholeLine);
}

} // namespace

// The data comes first, because the sections need its group and formulas. designTotals starts GF1
// and designBalance appends to it, so these two cannot be swapped.
void designInvoice(const Engine& engine, Designer& design, const Shop& shop)
{
    startDocument(engine, design, u"Invoices");
    defineData(design, shop);
    // The letterhead sits in the group header, so the report and page headers have nothing to
    // print.
    design.suppress({u"RH", u"PH", u"RF"});
    designHead(engine, design);
    designItems(design);
    designTotals(design);
    designBalance(engine, design, shop);
    design.startPagesAnewAfter(u"GF1");

    design.startSection(u"PF", points(24));
    addSmallPrint(design);
    design.addSpecialField(vxSVTPageNofM, {pageWidth - points(100), points(100), vxRightAlign});
}
