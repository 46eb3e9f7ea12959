/*
 * Checks that the size a field gets when it is added, or later from a style or font, suits its
 * values whatever the locale, the print date or an earlier run. Some tests compare printed texts,
 * others the numbers in Width and Height. Default formats are kept in one shared instance, so a
 * change of locale needs an order: first UserLocale, then releaseInstance(), then the new fields
 * or the opened report.
 */
#include "UserLocale.h"
#include "lumo/Host.h"
#include "values/RDDefaultFieldFormats.h"

namespace {

class FieldWidths : public HostTest {
protected:
    // The default formats outlive a test, so those made for another locale are dropped before the
    // next one.
    ~FieldWidths() override { RDDefaultFieldFormats::releaseInstance(); }

    void showMoments()
    {
        // Fields get their width when they are added, so each locale needs a new report. They lie
        // 300 apart, one below another, and keep the width they were given.
        report = application(u"NewReport");
        addTable(u"moments");
        for (int row = 0; const char16_t* column : {u"day", u"clock", u"moment", u"flag"})
            details()(u"AddFieldObject", std::u16string(u"{moments.") + column + u"}", 0, 300 * row++);
    }
};

} // namespace

TEST_F(FieldWidths, aNewFieldCutsNoValueInAnyLocale)
{
    data.run("create table moments (day date, clock time, moment datetime, flag boolean);"
             "insert into moments values ('2024-12-31', '22:58:58', '2024-12-31 22:58:58', 0),"
             "('2024-09-25', '10:10:10', '2024-09-25 10:10:10', 1)");
    for (const char* locale :
        {"en_US", "en_GB", "de_DE", "fr_FR", "es_ES", "sv_SE", "pl_PL", "ru_RU", "pt_BR", "ja_JP", "fi_FI"}) {
        SCOPED_TRACE(locale);
        const UserLocale user(locale);
        RDDefaultFieldFormats::releaseInstance();
        showMoments();
        const std::string shown = print();
        // At 8000 there is room to spare, so a value that was cut at its default width would print
        // differently now.
        for (int row = 1; row <= 4; ++row)
            details()(u"ReportObjects")[row].put(u"Width", 8000);
        EXPECT_EQ(shown, print());
    }
}

TEST_F(FieldWidths, whatNobodyHasSizedIsWholeInAnotherCountry)
{
    data.run("create table moments (moment datetime, amount double);"
             "insert into moments values ('2024-12-31 22:58:58', 1234567.8)");
    addTable(u"moments");
    const Late words = details()(u"AddTextObject", u"Due on , at last", 0, 0);
    // Position 8 is the comma, after the seven characters of 'Due on ', so the moment goes between
    // them.
    words(u"FieldElements")(u"Add", 8, u"{moments.moment}");
    words.put(u"LeftIndent", 4000); // more than the width of the design
    details()(u"AddFieldObject", u"{moments.amount}", 9000, 0);
    report(u"SaveAs", text(path), std::int32_t {vxDefaultFileFormat});
    const UserLocale user("de_DE");
    // The report was saved under the locale before this one, and the German texts must be whole in
    // it without an edit.
    RDDefaultFieldFormats::releaseInstance();
    EXPECT_EQ(print(application(u"OpenReport", text(path))), "Due on 31.12.2024 22:58:58, at last 1.234.567,80");
}

TEST_F(FieldWidths, aFieldThatIsMadeInJanuaryServesAllYear)
{
    addTable(u"orders");
    const std::pair<const char16_t*, std::u16string> formulas[] = {
        {u"if", u"if Month(CurrentDate) = 1 then 'New' else 'Orders of the year'"},
        {u"date", u"if CurrentDate < Date(2024, 2, 1) then 'Open' else 'Due since January'"},
        {u"select", u"select Month(CurrentDate) case 1: 'J' default: 'Another month'"},
    };
    for (const auto& [name, text] : formulas) {
        report.put(u"PrintDate", 45292.0); // 1 January 2024
        const Late formula = report(u"FormulaFields")(u"Add", name, text);
        // In January the first formula gives 'New', but its field needs room for 'Orders of the
        // year'. The second width is taken in March, when the other branch holds, and must be the
        // same.
        const std::int32_t width = details()(u"AddFieldObject", formula, 0, 0)(u"Width").number();
        report.put(u"PrintDate", 45352.0); // 1 March
        formula.put(u"Text", text + u" ");
        EXPECT_EQ(details()(u"AddFieldObject", formula, 0, 0)(u"Width").number(), width);
    }
}

TEST_F(FieldWidths, formatStylesCutNoDate)
{
    for (int style = vxRFStandardStyle; style <= vxRFMartoonTealBoxStyle; ++style) {
        SCOPED_TRACE(style);
        report = application(u"NewReport");
        report.put(u"ReportTitle", u"Orders of the year");
        data.run(
            "drop table if exists moments; create table moments (id integer, name varchar(20), day date, flag boolean);"
            "insert into moments values (1, 'Ames', '2024-12-31', 0), (2, 'Bode', '2024-10-25', 1)");
        addTable(u"moments");
        for (int column = 0; const char16_t* name : {u"id", u"name", u"day", u"flag"})
            details()(u"AddFieldObject", std::u16string(u"{moments.") + name + u"}", 2000 * column++, 0);
        // The style is put when the fields are there already, so the layout it leaves must still
        // hold all ten characters of the date.
        report.put(u"ReportFormatStyle", style);
        const std::string shown = print();
        EXPECT_THAT(shown, testing::HasSubstr("12/31/2024"));
        EXPECT_THAT(shown, testing::HasSubstr("False"));
    }
}

TEST_F(FieldWidths, aWidthLeavesTheHeightToTheFont)
{
    addTable(u"customers");
    const Late title = details()(u"AddTextObject", u"Statement", 0, 0);
    for (const Late& object : {title, addField(u"{customers.id}"), addField(u"{customers.name}")}) {
        object.put(u"Width", 3000);
        object(u"Font").put(u"Size", 20);
        EXPECT_EQ(object(u"Width").number(), 3000);
        // Putting Width alone doesn't fix the height, which still follows the font; once Height is
        // put at 300, a larger font no longer moves it.
        EXPECT_GT(object(u"Height").number(), 400);
        object.put(u"Height", 300);
        object(u"Font").put(u"Size", 24);
        EXPECT_EQ(object(u"Height").number(), 300);
    }
}

// The formula doesn't compile before its group is there.
TEST_F(FieldWidths, lookTheSameWhetherOrNotTheReportHasRun)
{
    const std::pair<const char*, std::function<void(const Late& object)>> changes[] = {
        {"style", [&](const Late&) { report.put(u"ReportFormatStyle", +vxRFExecutiveLeadingBreakStyle); }},
        {"font", [](const Late& object) { object(u"Font").put(u"Size", 20.0); }},
    };
    for (const auto& [what, change] : changes) {
        std::vector<std::int32_t> sizes[2];
        for (const bool hasRun : {false, true}) {
            report = application(u"NewReport");
            addTable(u"orders");
            const Late columns = report(u"Database")(u"Tables")[1](u"Fields");
            report(u"AddGroup", 0, columns[3], vxGCAnyValue, vxAscendingOrder);
            report(u"FormulaFields")(u"Add", u"f", u"Count({orders.id}, {orders.customer}) + RecordNumber");
            // The formula counts by customer, which is column 2, while the only group so far is by
            // column 3; the next AddGroup brings the one it needs.
            const Late object = report(u"Sections")[u"GF1"](u"AddFieldObject", u"{@f}", 3600, 0);
            object.put(u"CanGrow", false);
            report(u"AddGroup", 1, columns[2], vxGCAnyValue, vxAscendingOrder);
            if (hasRun)
                print();
            change(object);
            // The flag serves as the index: sizes[0] is from the report that was never printed,
            // sizes[1] from the one printed before the change.
            sizes[hasRun] = {object(u"Width").number(), object(u"Height").number()};
        }
        EXPECT_EQ(sizes[false], sizes[true]) << what;
    }
}
