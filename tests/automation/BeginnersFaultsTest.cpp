// What a host is told after the faults that are made first: a wrong name, a missing file, a formula that has an error.
#include "automation/Model.h"

using namespace plat;

namespace {

// One row of the table: the test runs make() and looks for the text of named in the error that
// comes back.
struct Fault {
    const char* what;
    std::function<Late::Outcome()> make;
    const char* named; // what the text must name
};

class BeginnersFaults : public ModelTest {
protected:
    // Returns the whole outcome, since these tests need the error's text as well as its result.
    static Late::Outcome call(const Late& object, std::u16string_view member, const std::vector<Variant>& arguments)
    {
        return object.invoke(member, CallKind::method, arguments);
    }
    static Late::Outcome put(const Late& object, std::u16string_view member, const std::vector<Variant>& arguments)
    {
        return object.invoke(member, CallKind::put, arguments);
    }
    // Also serves faults that show only when the report runs, such as a bad condition. The options
    // stay set on the report, which begin() replaces before the next fault.
    Late::Outcome exportTo(const std::string& file) const
    {
        const Late options = report(u"ExportOptions");
        options.put(u"FormatType", +vxEFTPortableDocFormat);
        options.put(u"DestinationType", +vxEDTDiskFile);
        options.put(u"DiskFileName", text(file));
        return call(report, u"Export", {false});
    }
    Late::Outcome open(const std::string& file) const { return call(application, u"OpenReport", {text(file)}); }
    Late::Outcome openFileWith(const std::string& content) const
    {
        const std::string file = folder / "other.rpt";
        // The stream is a temporary and closes at the end of this statement, so the content is in
        // the file before it is opened. Earlier content is overwritten.
        std::ofstream(file) << content;
        return open(file);
    }

    // Formulas may be given before the fields that they name, so a fault in one shows in Check, and when it is used.
    Late::Outcome use(const std::u16string& formula) const
    {
        // Adding must succeed even though the formula is faulty. Check then has to call it unsound
        // and say why, and only the export below gives the outcome that the table judges.
        const Late added = formulas(u"Add", u"new", formula);
        Variant isSound;
        Variant message;
        added(u"Check", Variant::reference(isSound), Variant::reference(message));
        EXPECT_FALSE(Late(isSound).isTrue());
        EXPECT_NE(Late(message).string(), "");
        // The formula needs a place in the report, so that the export makes use of it.
        addField(u"{@new}");
        return exportTo(folder / "a.pdf");
    }

    // Must run before each fault. It starts a new report and fetches the collections again, so
    // that one fault can't spoil the next and no member still belongs to the previous report.
    void begin()
    {
        report = application(u"NewReport");
        addTable(u"orders");
        // The group provides the sections GH and GF, which several faults ask for.
        report(u"AddGroup", 0, column(2), +vxGCAnyValue, +vxAscendingOrder);
        tables = report(u"Database")(u"Tables");
        formulas = report(u"FormulaFields");
        addFormula(u"twice", u"{orders.amount} * 2");
        field = addField(u"{@twice}");
        number = addParameter(u"least", vxNumberField);
    }
    Late tables;
    Late formulas;
    Late field;
    Late number;

    // The functions capture the fixture and not the objects in it, so they can be set up before
    // begin() has filled the members, and they see the newest report when they run. The misspelt
    // names are the faults themselves: a text has to repeat the wrong name, so correcting one here
    // would break its row.
    const std::vector<Fault> faults = {
        // --- Names
        {"a field object of no column",
            [&] {
                return call(details(), u"AddFieldObject", {u"{orders.naem}", 0, 0});
            },
            "orders.naem"},
        {"a field object of no formula",
            [&] {
                return call(details(), u"AddFieldObject", {u"{@naem}", 0, 0});
            },
            "@naem"},
        {"a field object of no table",
            [&] {
                // The column exists but the table doesn't, and the text must give both parts of
                // the name.
                return call(details(), u"AddFieldObject", {u"{ordres.id}", 0, 0});
            },
            "ordres.id"},
        {"a summary of no column",
            [&] {
                // The group footer is a place where a summary is allowed, so the column is the
                // only thing wrong. In the details the section would be refused instead, as a row
                // below shows.
                return call(section(u"GF"), u"AddSummaryFieldObject", {u"{orders.naem}", +vxSTSum, 0, 0});
            },
            "orders.naem"},
        {"a running total of no column",
            [&] {
                // Adding the running total succeeds, and the fault lies only in the field that it
                // is given.
                return call(report(u"RunningTotalFields")(u"Add", u"run"), u"SetSummarizedField", {u"{orders.naem}"});
            },
            "orders.naem"},
        {"a row of a cross-tab by no column",
            [&] { return call(section(u"RF")(u"AddCrossTabObject", 0, 0)(u"RowGroups"), u"Add", {u"{orders.naem}"}); },
            "orders.naem"},
        {"a chart of no column",
            [&] {
                return call(section(u"RF")(u"AddGraphObject", +vxDetailGraph, 0, 0)(u"SummaryFields"), u"Add",
                    {u"{orders.naem}"});
            },
            "orders.naem"},
        {"a field in a text of no column",
            [&] {
                return call(
                    section(u"RF")(u"AddTextObject", u"a", 0, 0)(u"FieldElements"), u"Add", {1, u"{orders.naem}"});
            },
            "orders.naem"},
        {"a link of no column",
            [&] {
                // The second field is a good one, so the error can only be about the first.
                return call(addSubreport()(u"Links"), u"Add", {u"{orders.naem}", u"{customers.id}"});
            },
            "orders.naem"},
        {"a total of the details",
            [&] {
                // Here the field is right and the place is wrong. The expected text spans two
                // lines: the general message and then the explanation.
                return call(details(), u"AddSummaryFieldObject", {u"{orders.amount}", +vxSTSum, 0, 0});
            },
            "Invalid section.\nTotals, charts and cross-tabs belong in a header or footer"},
        {"a cross-tab in the page header",
            [&] {
                return call(section(u"PH"), u"AddCrossTabObject", {0, 0});
            },
            "belong in a header or footer of the report"},
        {"a condition for no property",
            [&] {
                // The text must go on to list the properties that do have a condition. Only the
                // words that lead up to the list are checked, so new properties don't disturb this
                // row.
                return put(field, u"ConditionFormula", {u"Colour", u"1"});
            },
            "Colour. These have one: "},
        {"a condition for no property of a section",
            [&] {
                return put(details(), u"ConditionFormula", {u"Colour", u"1"});
            },
            "Colour"},
        {"a location that isn't there", [&] { return put(tables[1], u"Location", {u"ordres"}); }, "ordres"},
        {"a table that isn't there",
            [&] {
                // The database exists and only the table is missing. The row with a missing
                // database file is further down.
                return call(tables, u"Add", {text(data.getPath()), u"ordres"});
            },
            "ordres"},
        {"a section that isn't there", [&] { return report(u"Sections").invoke(u"Item", CallKind::get, {u"XX"}); },
            "XX"},
        {"an area that isn't there", [&] { return report(u"Areas").invoke(u"Item", CallKind::get, {u"XX"}); }, "XX"},
        {"a subreport that isn't there", [&] { return call(report, u"OpenSubreport", {u"Sub"}); }, "Sub"},
        {"an object that isn't there",
            [&] { return details()(u"ReportObjects").invoke(u"Item", CallKind::get, {u"amount9"}); }, "amount9"},
        {"deleting an object that isn't there", [&] { return call(details(), u"DeleteObject", {u"amount9"}); },
            "amount9"},
        {"a report to import that isn't there",
            [&] {
                return call(details(), u"ImportSubreport", {u"/no/such.rpt", 0, 0});
            },
            "/no/such.rpt"},
        {"an alert that isn't there", [&] { return report(u"ReportAlerts").invoke(u"Item", CallKind::get, {u"late"}); },
            "late"},
        {"a connection's property that isn't there",
            [&] { return tables[1](u"ConnectionProperties").invoke(u"Item", CallKind::get, {u"Sever"}); }, "Sever"},
        {"a printer that isn't there",
            [&] {
                return call(report, u"SelectPrinter", {u"cups", u"Ofice", u""});
            },
            "Ofice"},
        {"a driver to convert to that isn't there",
            [&] {
                return call(report(u"Database"), u"ConvertDatabaseDriver", {u"oracel", false});
            },
            "oracel"},
        {"a formula's name twice",
            [&] {
                // begin() has already added a formula of this name, so this is the second.
                return call(formulas, u"Add", {u"twice", u"1"});
            },
            "twice"},
        {"a parameter's name twice",
            [&] {
                return call(report(u"ParameterFields"), u"Add", {u"least", +vxNumberField});
            },
            "least"},
        {"a value of the wrong type", [&] { return call(number, u"SetCurrentValue", {u"many"}); }, "{?least}"},

        // --- Files, folders and databases
        {"a report that isn't there", [&] { return open("/no/such.rpt"); }, "/no/such.rpt"},
        {"a folder as report", [&] { return open("/tmp"); }, "/tmp"},
        {"no report", [&] { return openFileWith("some text"); }, "other.rpt"},
        {"an empty file", [&] { return openFileWith(""); }, "other.rpt"},
        {"half a report",
            [&] {
                // A whole report is saved first and its first half written to another file: of
                // 9001 bytes, 4500 are kept. The start is thus that of a real report, unlike in
                // the two rows above, and the error must name the cut file.
                report(u"SaveAs", text(path), vxDefaultFileFormat);
                const std::string content = contentOf(path);
                return openFileWith(content.substr(0, content.size() / 2));
            },
            "other.rpt"},
        {"saving in no folder",
            [&] {
                return call(report, u"SaveAs", {text("/no/where/a.rpt"), vxDefaultFileFormat});
            },
            "/no/where"},
        {"exporting to no folder", [&] { return exportTo("/no/where/a.pdf"); }, "/no/where"},
        {"exporting to a folder's name", [&] { return exportTo("/tmp"); }, "/tmp"},
        {"exporting without a file name", [&] { return exportTo(""); }, "name"},
        {"exporting from page 4 to 2",
            [&] {
                const Late options = report(u"ExportOptions");
                // The page numbers below are meant to count, so exporting all pages is turned off
                // first.
                options.put(u"PDFExportAllPages", false);
                options.put(u"PDFFirstPageNumber", 4);
                options.put(u"PDFLastPageNumber", 2);
                // The outcome is kept before the option is put back, so that it holds the text of
                // the failed export.
                const Late::Outcome outcome = exportTo(folder / "a.pdf");
                options.put(u"PDFExportAllPages", true);
                return outcome;
            },
            "page"},
        {"a picture that isn't there",
            [&] {
                return call(details(), u"AddPictureObject", {u"/no/logo.png", 0, 0});
            },
            "/no/logo.png"},
        {"a database that isn't there",
            [&] {
                return call(tables, u"Add", {u"/no/shop.db", u"orders"});
            },
            "/no/shop.db"},
        {"a driver that isn't there",
            [&] {
                // The last argument is the password, which the test looks for in every error text
                // and must not find.
                return call(application, u"LogOnServer", {u"oracel", u"server", u"shop", u"me", u"sesame"});
            },
            "oracel"},
        {"a server that isn't there",
            [&] {
                // Names that end in "invalid" are reserved and don't resolve, so this fails
                // without there being a server to avoid.
                return call(application, u"LogOnServerEx",
                    {u"odbc", u"nowhere.invalid", u"shop", u"me", u"sesame", u"", u"Driver=PostgreSQL Unicode"});
            },
            "nowhere.invalid"},
        {"a data source that isn't there",
            [&] {
                return call(application, u"LogOnServer", {u"odbc", u"NoSource", u"shop", u"me", u"sesame"});
            },
            "NoSource"},

        // --- Formulas
        {"a formula of no column", [&] { return use(u"{orders.naem} + 1"); }, "orders.naem"},
        {"a formula with a bracket missing", [&] { return use(u"({orders.id} + 1"); }, ")"},
        {"a formula of text and number", [&] { return use(u"{orders.id} + 'a'"); }, "'a'"},
        {"a formula with no such function", [&] { return use(u"Uper('a')"); }, "Uper"},
        {"a selection of no column", [&] { return put(report, u"RecordSelectionFormula", {u"{orders.naem} > 1"}); },
            "orders.naem"},
        {"a selection that is no condition", [&] { return put(report, u"RecordSelectionFormula", {u"{orders.id}"}); },
            "Record Selection"},
        {"a group selection of no column",
            [&] { return put(report, u"GroupSelectionFormula", {u"{orders.naem} > 1"}); }, "orders.naem"},
        {"a condition of no column",
            [&] {
                // Putting the condition isn't judged here, as the fault is expected from the
                // export. The text then names the field object, twice1, so that the user can find
                // where the condition is.
                put(field, u"ConditionFormula", {u"Suppress", u"{orders.naem} > 1"});
                return exportTo(folder / "a.pdf");
            },
            "twice1"},
        {"an alert of no column",
            [&] {
                // As with the condition, the fault comes out when the report runs, and the text
                // names the alert by its first argument.
                report(u"ReportAlerts")(u"Add", u"a", u"b", true, u"{orders.naem} > 1");
                return exportTo(folder / "a.pdf");
            },
            "Alert 'a'"},
        {"an SQL expression of no column",
            [&] {
                report(u"SQLExpressionFields")(u"Add", u"a", u"naem + 1");
                // The expression is placed in the report, so that the export has to ask the
                // database for it.
                addField(u"{%a}");
                return exportTo(folder / "a.pdf");
            },
            "naem"},
        {"an SQL statement with an error", [&] { return put(report, u"SQLQueryString", {u"SELECT * FROM ordres"}); },
            "ordres"},
    };
};

} // namespace

// Every argument that takes a field.
TEST_F(BeginnersFaults, aWrongFieldIsNamedWhereverOneIsAskedFor)
{
    begin();
    const Late total = report(u"RunningTotalFields")(u"Add", u"total");
    const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 0);
    const Late chart = section(u"RF")(u"AddGraphObject", +vxDetailGraph, 0, 0);
    const Late unbound = section(u"RF")(u"AddUnboundFieldObject", +vxNumberField, 0, 0);
    // The list below also tries a wrong instance field before the parent's. That refusal must
    // leave this good one in place.
    area(u"GH")(u"SetInstanceIDField", u"{orders.customer}"); // the parent's comes after it
    const std::pair<Late, const char16_t*> members[] = {{total, u"SetSummarizedField"},
        {total, u"SetSecondarySummarizedField"}, {total, u"SetEvaluateConditionField"},
        {total, u"SetResetConditionField"}, {area(u"GH"), u"SetInstanceIDField"}, {area(u"GH"), u"SetParentIDField"},
        {crossTab(u"RowGroups"), u"Add"}, {crossTab(u"ColumnGroups"), u"Add"}, {crossTab(u"SummaryFields"), u"Add"},
        {chart(u"ConditionFields"), u"Add"}, {chart(u"SummaryFields"), u"Add"}, {unbound, u"SetUnboundFieldSource"}};
    // There is no begin() between the rounds: all members share one report, and each must still
    // name the field after the refusals before it.
    for (const auto& [object, member] : members) {
        SCOPED_TRACE(KTString(member).toUtf8());
        const Late::Outcome outcome = call(object, member, {u"{orders.naem}"});
        EXPECT_TRUE(failed(outcome.result));
        EXPECT_THAT(outcome.error, testing::HasSubstr("orders.naem"));
    }
}

TEST_F(BeginnersFaults, areNamedInTheText)
{
    // All rows run in one test, so the trace tells which fault an expectation failed for.
    for (const Fault& fault : faults) {
        SCOPED_TRACE(fault.what);
        begin();
        const Late::Outcome outcome = fault.make();
        EXPECT_TRUE(failed(outcome.result));
        EXPECT_THAT(outcome.error, testing::HasSubstr(fault.named));
        // The password of the log-on rows must not appear in any text. The check runs for every
        // fault, so a new row with a password should use the same one.
        EXPECT_THAT(outcome.error, testing::Not(testing::HasSubstr("sesame")));
    }
}
