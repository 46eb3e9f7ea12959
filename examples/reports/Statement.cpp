// Statements of account, one for each customer. They show a running total, a balance that is carried from page to
// page, and sections that formulas switch on and off.

#include "Shop.h"

namespace {

constexpr Column date {points(6), points(66)};
constexpr Column invoice {points(76), points(44)};
constexpr Column description {points(126), points(150)};
constexpr Column debit {points(280), points(64), vxRightAlign};
constexpr Column credit {points(348), points(64), vxRightAlign};
constexpr Column balance {points(416), points(73), vxRightAlign};

constexpr Style balanceLine {.bold = true, .colour = navy, .top = points(4)};

void defineData(const Engine& engine, Designer& design, const Shop& shop)
{
    shop.addTables(design, {u"customers", u"ledger"});
    design.link(u"{customers.id}", u"{ledger.customer_id}");
    design.select(u"{customers.id} <= 3");
    design.addGroup(u"{customers.id}");
    design.sortBy(u"{ledger.id}");

    Ref<IRunningTotalFieldDefinition> movement;
    engine.check(engine.get(design.getReport(), &IReport::get_RunningTotalFields)->Add(u"Movement", movement));
    engine.check(movement->SetSummarizedField(u"{ledger.amount}"));
    engine.check(movement->put_SummaryType(vxSTSum));
    engine.check(movement->put_ResetGroupNumber(1));

    design.addFormula(u"Debit", u"if {ledger.amount} > 0 then {ledger.amount}");
    design.addFormula(u"Credit", u"if {ledger.amount} < 0 then -{ledger.amount}");
    design.addFormula(u"Balance", u"{customers.opening_balance} + {#Movement}");

    // The page header already sees the record that follows it, so the running total there is one entry ahead.
    // A variable takes the balance from the footer of one page to the header of the next instead.
    design.addFormula(u"Carried", u"WhilePrintingRecords; Global NumberVar carried := {@Balance}");
    design.addFormula(u"Brought", uR"(
        WhilePrintingRecords;
        Global NumberVar carried;
        Global BooleanVar isOpen := true;
        if InRepeatedGroupHeader then carried else {customers.opening_balance})");
    design.addFormula(u"Closing", u"WhilePrintingRecords; Global BooleanVar isOpen := false; {@Balance}");
    design.addFormula(u"First line", u"if InRepeatedGroupHeader then 'Brought forward' else 'Opening balance'");
}

void designHead(const Engine& engine, Designer& design)
{
    engine.check(design.getArea(u"GH1")->put_RepeatGroupHeader(true));
    design.startSection(u"GH1", points(72));
    addLetterhead(design, u"Statement");

    auto firstPage = design.appendSection(u"GH1", points(96), {.size = 10.5, .top = points(12)});
    design.suppressWhen(*firstPage, u"InRepeatedGroupHeader");
    addAddress(design, {0, points(240)});
    design.style.size = 9.5;
    design.addText(u"1 January to 31 December 2026", rightHalf);

    auto laterPages = design.appendSection(u"GH1", points(20), {.size = 9.5});
    design.suppressWhen(*laterPages, u"not InRepeatedGroupHeader");
    design.addText(u"{customers.name}, continued", wholeLine);

    appendHeadings(engine, design, u"GH1",
        {{u"Date", date}, {u"Invoice", invoice}, {u"Description", description}, {u"Debit", debit}, {u"Credit", credit},
            {u"Balance", balance}});

    design.appendSection(u"GH1", points(18), balanceLine);
    design.addField(u"{@First line}", description);
    design.formatNumber(*design.addField(u"{@Brought}", balance), figures);
}

void designEntries(const Engine& engine, Designer& design)
{
    auto entry = design.startSection(u"D", points(15), {.top = points(2)});
    engine.check(entry->put_ConditionFormula(
        u"BackColor", u"if RecordNumber mod 2 = 1 then Color(243, 246, 249) else vxNoColor"));
    addDate(design, u"{ledger.booked_on}", date);
    design.formatNumber(*design.addField(u"{ledger.invoice_id}", invoice), plain);
    design.addField(u"{ledger.description}", description);
    for (auto [field, column] : {std::pair {u"{@Debit}", debit}, {u"{@Credit}", credit}}) {
        const Ref<IFieldObject> side = design.addField(field, column);
        design.formatNumber(*side, figures);
        engine.check(side->put_SuppressIfZero(true));
    }
    design.formatNumber(*design.addField(u"{@Balance}", balance), figures);
}

void designFoot(const Engine& engine, Designer& design)
{
    design.startSection(u"GF1", points(26), {.bold = true, .colour = navy, .top = points(9)});
    design.addLine(points(3), 0, pageWidth, points(1), navy);
    design.addText(u"Closing balance", description);
    design.formatNumber(*design.addSum(u"{@Debit}", debit), figures);
    design.formatNumber(*design.addSum(u"{@Credit}", credit), figures);
    design.formatNumber(*design.addField(u"{@Closing}", balance), money);
    design.startPagesAnewAfter(u"GF1");

    // The objects are suppressed, not their section, so that the small print keeps its place.
    design.startSection(u"PF", points(18), balanceLine);
    const Ref<ITextObject> caption = design.addText(u"Carried forward", description);
    const Ref<IFieldObject> carried = design.addField(u"{@Carried}", balance);
    design.formatNumber(*carried, figures);
    constexpr std::u16string_view isClosed = u"WhilePrintingRecords; Global BooleanVar isOpen; not isOpen";
    engine.check(caption->put_ConditionFormula(u"Suppress", isClosed));
    engine.check(carried->put_ConditionFormula(u"Suppress", isClosed));

    design.appendSection(u"PF", points(24));
    addSmallPrint(design);
    design.addSpecialField(vxSVTPageNofM, {pageWidth - points(100), points(100), vxRightAlign});
}

} // namespace

void designStatement(const Engine& engine, Designer& design, const Shop& shop)
{
    startDocument(engine, design, u"Statements of account");
    defineData(engine, design, shop);
    design.suppress({u"RH", u"PH", u"RF"});
    designHead(engine, design);
    designEntries(engine, design);
    designFoot(engine, design);
}
