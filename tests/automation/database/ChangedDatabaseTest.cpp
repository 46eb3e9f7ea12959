// The database changes behind a report. No run may then print other rows, or lack a column, and report success.
#include "automation/Model.h"
#include "automation/Survey.h"
#include "components/query/HostObject.h"
#include "data/ServerShop.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;

// Keeps a report of orders and customers whose tables lie in a data file or on a server, and
// changes those tables without telling the report. A test calls design, may add one of the uses,
// runs the report, renames a column and runs it again.
class ChangedDatabase : public HostTest {
protected:
    // Orders with their customers. Each use adds something that needs the column orders.amount.
    void design()
    {
        // Starts from an empty report, so that nothing of the use before is left. The two fields
        // added below don't need orders.amount, so a failure for lack of it comes from the use
        // alone.
        report = application(u"NewReport");
        const Late orders = addShopTable(report, u"orders");
        const Late customers = addShopTable(report, u"customers");
        report(u"Database")(u"Links")(u"Add", orders, customers, u"{orders.customer}", u"{customers.id}", +vxJTEqual,
            +vxLTLookupParallel, false, 0);
        addField(u"{orders.id}");
        addField(u"{customers.name}").put(u"Left", 3000);
    }
    // Takes the table from the server if one is set and from the data file otherwise. A new table
    // is the last of its collection, which is how it is found for the caller.
    Late addShopTable(const Late& to, const char16_t* name) const
    {
        const Late tables = to(u"Database")(u"Tables");
        if (server)
            tables(u"Add", name, Variant(), server->view(), Variant(), u"odbc");
        else
            tables(u"Add", text(data.getPath()), name);
        return tables[tables(u"Count")];
    }
    // Looks the column up by name, as its position depends on the source. It expects orders to be
    // the first table, as design leaves it.
    Late getAmount() const
    {
        const Late fields = report(u"Database")(u"Tables")[1](u"Fields");
        for (std::int32_t position = 1; position <= fields(u"Count").number(); ++position) {
            if (fields[position](u"Name").string() == "{orders.amount}")
                return fields[position];
        }
        throw std::runtime_error("orders.amount is missing");
    }
    Late section(const char16_t* code) const { return report(u"Sections")[code]; }
    // Place 0 makes the new group the outermost one.
    void group(const Late& field) const { report(u"AddGroup", 0, field, +vxGCAnyValue, +vxAscendingOrder); }
    // Returns the message of a failed run and an empty string for a successful one. The records
    // may come from saved data, which is why the tests discard that before they expect a change to
    // be noticed.
    std::string run() const { return report.invoke(u"ReadRecords", CallKind::method, {}).error; }
    // Works on the same source that addShopTable has used, so server must not change between the
    // two.
    void rename(const char* from, const char* to) const
    {
        const std::string statement = "alter table orders rename column " + std::string(from) + " to " + to;
        if (server)
            runOn(*server, {statement.c_str()});
        else
            data.run(statement.c_str());
    }

    // Goes to the report's own definition and returns its first parameter, so there has to be one.
    RDPromptingVarFieldDefinition& getParameter() const
    {
        KTDoc* document = KTProxy::RealObjectFromInterface<RDSection>(details().object())->getDocument();
        return *RDReportDocument::of(*document)
                    .getDefinition()
                    .getFieldManager()
                    .getFields<RDPromptingVarFieldDefinition>()
                    .front();
    }

    // One way to depend on orders.amount. The name appears in the trace of a failed check, and add
    // is called on a report that design has just made.
    struct Use {
        const char* name;
        std::function<void()> add;
        bool isRead = true; // by runs that don't verify the database, too
    };
    std::optional<KTString> server; // in place of the data file
    // The functions refer to the fixture and not to a report, so they can be called again for each
    // new report.
    const std::vector<Use> uses = {
        {"shown", [&] { addField(u"{orders.amount}"); }},
        {"in a text",
            [&] { details()(u"AddTextObject", u"A: ", 0, 0)(u"FieldElements")(u"Add", 3, u"{orders.amount}"); }},
        {"selected", [&] { report.put(u"RecordSelectionFormula", u"{orders.amount} > 15"); }},
        {"grouped", [&] { group(getAmount()); }},
        {"sorted", [&] { report(u"RecordSortFields")(u"Add", getAmount(), +vxDescendingOrder); }},
        {"summarised", [&] { section(u"RF")(u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 0, 0); }},
        {"in a formula",
            [&] {
                // The column is reached only through the formula, and a field has to show the
                // formula for it to be needed.
                report(u"FormulaFields")(u"Add", u"Twice", u"{orders.amount} * 2");
                addField(u"{@Twice}");
            }},
        {"in a cross-tab",
            [&] {
                const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 0);
                crossTab(u"RowGroups")(u"Add", u"{customers.name}");
                crossTab(u"ColumnGroups")(u"Add", u"{orders.id}");
                crossTab(u"SummaryFields")(u"Add", u"{orders.amount}");
            }},
        {"in a chart",
            [&] {
                const Late chart = section(u"RF")(u"AddGraphObject", +vxDetailGraph, 0, 0);
                chart(u"ConditionFields")(u"Add", u"{customers.name}");
                chart(u"SummaryFields")(u"Add", u"{orders.amount}");
            }},
        {"linked to a subreport",
            [&] {
                // The main report needs the amount for nothing but the value that it hands to the
                // subreport. The subreport itself reads customers alone.
                const Late object = details()(u"AddSubreportObject", u"Sub", 4000, 0);
                addShopTable(object(u"OpenSubreport"), u"customers");
                object(u"OpenSubreport")(u"Sections")[u"D"](u"AddFieldObject", u"{customers.name}", 0, 0);
                object(u"Links")(u"Add", u"{orders.amount}", u"{customers.id}");
            }},
        {"in a parameter's list of values",
            [&] {
                // With a current value set, a run needs no prompt and no list. That is why a run
                // that doesn't verify gets by without the column.
                report(u"ParameterFields")(u"Add", u"Least", +vxNumberField)(u"SetCurrentValue", 1.0);
                getParameter().setLinkedFieldName(u"orders.amount");
            },
            false},
    };
};

} // namespace

// Goes through three sources, with and without verification, and eleven uses: 66 reports. In each,
// the column disappears and returns, and between the two the design must not change.
TEST_F(ChangedDatabase, aRunNamesTheColumnThatIsGoneAndLeavesTheDesign)
{
    // The empty option stands for the data file.
    for (const auto& source :
        {std::optional<KTString>(), std::optional(getServerShop()), std::optional(getMariaDbShop())}) {
        server = source;
        for (const bool verifies : {true, false}) {
            for (const auto& [name, add, isRead] : uses) {
                SCOPED_TRACE(std::string(name) + (verifies ? ", verified" : "") + (server ? server->toUtf8() : ""));
                design();
                add();
                report.put(u"VerifyOnEveryPrint", verifies);
                ASSERT_EQ(run(), "");
                // Otherwise the next run could be served from the records of this one and would
                // not see the renamed column.
                report(u"DiscardSavedData");
                // Taken before the column disappears, to be compared with the design after the
                // failed run.
                const std::vector<std::string> before = Survey(report).facts;
                rename("amount", "total");
                // Compares two truths, so it fails in both directions. For the parameter's list
                // without verification the run must not mention the column; in the other cases it
                // must.
                EXPECT_EQ(run().find("amount") != std::string::npos, verifies || isRead);
                report(u"DiscardSavedData");
                EXPECT_THAT(differences(before, Survey(report).facts), testing::IsEmpty());
                // Checked for the one use that isn't read, where the linked name was set directly
                // on the parameter. For the others the first half is true already.
                EXPECT_TRUE(isRead || getParameter().getLinkedFieldName() == u"orders.amount");
                // The rounds share their tables, so the next one needs the old name. The run after
                // it shows that the same report recovers without being repaired.
                rename("total", "amount");
                EXPECT_EQ(run(), "");
            }
        }
    }
}

TEST_F(ChangedDatabase, linkedTablesNeverLoseTheirLink)
{
    design();
    // With this setting a run verifies by itself. The explicit Verify further down must come to
    // the same result.
    report.put(u"VerifyOnEveryPrint", true);
    EXPECT_EQ(countRecords(), 4);
    report(u"DiscardSavedData");
    rename("customer", "client");
    // A link that was dropped for lack of its column would let the run succeed with rows that are
    // combined in another way. The error has to come before and after Verify.
    EXPECT_THAT(run(), HasSubstr("customer"));
    report(u"Database")(u"Verify");
    EXPECT_THAT(run(), HasSubstr("customer"));
    EXPECT_EQ(report(u"Database")(u"Links")(u"Count").number(), 1);
    rename("client", "customer");
    // The link works again as soon as its column is back: four records, as at the start.
    EXPECT_EQ(countRecords(), 4);
}

TEST_F(ChangedDatabase, verifyingKeepsWhatIsGoneAndFindsWhatIsNew)
{
    design();
    report(u"FormulaFields")(u"Add", u"Twice", u"{orders.amount} * 2");
    addField(u"{@Twice}");
    rename("amount", "total");
    // The second pass repeats Verify on a report that was saved and opened in the broken state.
    for (int time = 0; time < 2; ++time) {
        report(u"Database")(u"Verify");
        // The two fields of the design and the formula remain, although the formula can't be
        // computed.
        EXPECT_EQ(details()(u"ReportObjects")(u"Count").number(), 3);
        EXPECT_THAT(run(), HasSubstr("amount"));
        reopen();
    }
    // This works only if Verify has added the column under its new name while it kept what refers
    // to the old one.
    report(u"FormulaFields")[1].put(u"Text", u"{orders.total} * 2");
    EXPECT_EQ(run(), "");
}

// Whatever a report can't match in another source, it has again when it returns. Either the call or the run tells what
// is missing there.
TEST_F(ChangedDatabase, noWayToAnotherSourceTakesAnythingOutOfAReport)
{
    // Customer 1 has orders of 10 and 20, which gives the group total of 30.00 that is looked for
    // below.
    constexpr const char* shopTables =
        "create table customers (id integer primary key, name varchar(20), country varchar(2));"
        "insert into customers values (1, 'Ames', 'US'), (2, 'Bode', 'DE');"
        "create table orders (id integer primary key, customer integer, amount double);"
        "insert into orders values (1, 1, 10), (2, 1, 20), (3, 2, 40);";
    // Each change comes with the name that an error has to contain. The first removes nothing:
    // country keeps its name and values but gets another type, so its name is empty and an error
    // is optional.
    const std::pair<const char*, const char*> changes[] = {
        {"alter table customers rename country to old; alter table customers add country clob;"
         "update customers set country = old",
            ""},
        {"alter table customers rename name to title", "name"},
        {"alter table orders drop amount", "amount"},
        {"drop table customers", "customers"},
    };
    // Collects the messages of the call and of the run, as it doesn't matter which of them reports
    // what is missing.
    std::string errors;
    std::string present; // the file that the report reads
    // For the ways that move one table at a time, each of the two has to be moved.
    auto onEachTable = [&](const std::function<std::string(const Late&)>& move) {
        for (const int table : {1, 2})
            errors += move(report(u"Database")(u"Tables")[table]);
    };
    auto textOf = [](const std::string& file) { return text("Data File=" + file); };
    // Each way leads the report to the tables of the given file, and serves for the way there as
    // well as for the way back.
    const std::pair<const char*, std::function<void(const std::string&)>> ways[] = {
        {"Verify",
            [&](const std::string& file) {
                // Here the report keeps its path and the contents change beneath it.
                std::filesystem::copy_file(file, present, std::filesystem::copy_options::overwrite_existing);
                errors += report(u"Database").invoke(u"Verify", CallKind::method, {}).error;
            }},
        {"Location",
            [&](const std::string& file) {
                // A path alone names the file; the table is looked for there under the name that
                // it has.
                onEachTable(
                    [&](const Late& table) { return table.invoke(u"Location", CallKind::put, {text(file)}).error; });
            }},
        {"SetTableLocation",
            [&](const std::string& file) {
                onEachTable([&](const Late& table) {
                    return table
                        .invoke(u"SetTableLocation", CallKind::method, {text(file), table(u"Name"), Variant(u"")})
                        .error;
                });
            }},
        {"SetTableLocation with a connection",
            [&](const std::string& file) {
                // Name and connection are given apart here, and the connection names the file.
                onEachTable([&](const Late& table) {
                    const Variant name = table(u"Name");
                    return table.invoke(u"SetTableLocation", CallKind::method, {name, name, textOf(file)}).error;
                });
            }},
        {"ConnectBufferString",
            [&](const std::string& file) {
                // Set on the first table only. The other has to follow, as the changes to
                // customers must be noticed too.
                errors += report(u"Database")(u"Tables")[1]
                              .invoke(u"ConnectBufferString", CallKind::put, {textOf(file)})
                              .error;
            }},
        {"SetLogOnInfo",
            [&](const std::string& file) {
                errors += report(u"Database")(u"Tables")[1]
                              .invoke(u"SetLogOnInfo", CallKind::method, {Variant(u""), text(file)})
                              .error;
            }},
        {"ConnectionProperties",
            [&](const std::string& file) {
                // Changes a single property of the connection in place. This too is done on the
                // first table alone.
                errors += report(u"Database")(u"Tables")[1](u"ConnectionProperties")[u"Data File"]
                              .invoke(u"Value", CallKind::put, {text(file)})
                              .error;
            }},
        {"ConnectBufferString, then Verify",
            [&](const std::string& file) {
                errors += report(u"Database")(u"Tables")[1]
                              .invoke(u"ConnectBufferString", CallKind::put, {textOf(file)})
                              .error;
                // After the move, Verify compares the design with the new source, where it might
                // be tempted to drop what it can't find.
                errors += report(u"Database").invoke(u"Verify", CallKind::method, {}).error;
            }},
    };
    // Eight ways by four changes. Each pair has fresh files and a fresh report, so that no round
    // sees the damage of another.
    for (const auto& [way, go] : ways) {
        for (const auto& [change, missing] : changes) {
            SCOPED_TRACE(std::string(way) + ": " + change);
            // The report starts on home and moves to other. The first file holds the same tables
            // and is there to restore home after it was overwritten.
            const DataFile original(shopTables), home(shopTables), other(shopTables);
            other.run(change);
            present = home.getPath();
            report = application(u"NewReport");
            for (const char16_t* table : {u"orders", u"customers"})
                report(u"Database")(u"Tables")(u"Add", text(present), table);
            report(u"Database")(u"Links")(u"Add", report(u"Database")(u"Tables")[1], report(u"Database")(u"Tables")[2],
                u"{orders.customer}", u"{customers.id}", +vxJTEqual, +vxLTLookupParallel, false, 0);
            addField(u"{customers.name}");
            addField(u"{customers.country}").put(u"Left", 3000);
            // The second column of orders is the customer, so the footer shows one total for each
            // of them.
            group(report(u"Database")(u"Tables")[1](u"Fields")[2]);
            section(u"GF1")(u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 5000, 0);
            // No object shows this formula. It has to survive all the same, which the survey of
            // the design reveals and the pages would not.
            report(u"FormulaFields")(u"Add", u"Unused", u"{orders.amount} * 2");
            const std::string pages = print();
            EXPECT_THAT(pages, AllOf(HasSubstr("30.00"), HasSubstr("US")));
            report(u"DiscardSavedData");
            const std::vector<std::string> before = Survey(report).facts;

            errors.clear();
            go(other.getPath());
            errors += run();
            // With nothing missing, silence is fine, but if there is an error, it must be about
            // the column whose type has changed.
            if (*missing || !errors.empty()) { // A run may leave values of another kind to Verify.
                EXPECT_THAT(errors, HasSubstr(*missing ? missing : "country"));
            }
            // Verify has copied the changed file over home, so the way back needs the untouched
            // copy. The other ways left home as it was.
            go(present == home.getPath() && std::string(way) == "Verify" ? original.getPath() : home.getPath());
            // Equal pages show that the values are back, and the survey shows that the design is
            // complete.
            EXPECT_EQ(print(), pages);
            report(u"DiscardSavedData");
            EXPECT_THAT(differences(before, Survey(report).facts), testing::IsEmpty());
        }
    }
}

// The columns of a host's records may come and go, and change their types, from one run to the next.
TEST_F(ChangedDatabase, recordsOfTheHostTakeNothingOutOfAReport)
{
    using Arguments = const plat::DispatchArguments&;
    struct Column {
        std::u16string_view name;
        std::int32_t type;
        Variant value;
    };
    // Makes an object that acts as a cursor with a single record. The functions capture copies, so
    // it can outlive this call.
    auto makeCursor = [](std::vector<Column> columns) {
        std::vector<Variant> fields;
        for (const Column& column : columns) {
            fields.push_back(objectOf(
                {{u"Name", [=](Arguments) { return column.name; }}, {u"Type", [=](Arguments) { return column.type; }},
                    {u"Value", [=](Arguments) { return column.value; }}}));
        }
        // Item expects a 32-bit position that counts from 0, unlike the collections of the report.
        const Variant list = objectOf({{u"Count", [=](Arguments) { return std::int32_t(fields.size()); }},
            {u"Item", [=](Arguments given) { return fields[*given.values[0].getIf<std::int32_t>()]; }}});
        // Shared by the three functions below: MoveNext sets it, as there is only one record,
        // MoveFirst clears it, and EOF reads it.
        const auto isAtEnd = std::make_shared<bool>();
        return objectOf({{u"Fields", [=](Arguments) { return list; }}, {u"EOF", [=](Arguments) { return *isAtEnd; }},
            {u"MoveNext", [=](Arguments) { return *isAtEnd = true; }},
            {u"MoveFirst", [=](Arguments) { return *isAtEnd = false; }}});
    };
    const Column name {u"name", plat::vt::bstr, u"Ada"}, hours {u"hours", plat::vt::r8, 38.5};
    // The same names as above, with other types and, for the hours, with text in place of a
    // number.
    const Column longName {u"name", 201, u"Ada"}, textOfHours {u"hours", plat::vt::bstr, u"38.5"};
    report(u"Database")(u"Tables")(u"Add", u"pay", Variant(), makeCursor({name, hours}), Variant(), u"vxdb_ado.dll");
    addField(u"{pay.name}");
    addField(u"{pay.hours}").put(u"Left", 4000);
    const Late table = report(u"Database")(u"Tables")[1];
    // Each cursor has what the result must contain. A lacking column is named in the error. A
    // number prints as 38.50 but text as it is, 38.5. In the last one the columns have changed
    // places and must be found by name.
    const std::pair<std::vector<Column>, const char*> cursors[] = {{{name}, "hours"}, {{name, hours}, "Ada 38.50"},
        {{longName, textOfHours}, "Ada 38.5"}, {{hours, name}, "Ada 38.50"}};
    for (const auto& [columns, expected] : cursors) {
        table(u"SetDataSource", makeCursor(columns));
        EXPECT_THAT(columns.size() == 1 ? run() : print(), HasSubstr(expected));
        // Also holds after the first cursor, which had no hours. Its field waits for the column to
        // return.
        EXPECT_EQ(details()(u"ReportObjects")(u"Count").number(), 2);
    }
}

// Of two columns with one name, neither takes the place of the other.
TEST_F(ChangedDatabase, aCommandKeepsTheColumnsOfItsTablesApart)
{
    for (const bool isVerified : {false, true}) {
        SCOPED_TRACE(isVerified);
        // Both tables have an id, 1 in people and 70 in bills, so the printed numbers tell which
        // column a field reads.
        const DataFile file("create table people (id integer, name text); insert into people values (1, 'Ames');"
                            "create table bills (id integer, person integer); insert into bills values (70, 1)");
        // Saved data is discarded after each statement, so the next run asks the database. Both
        // with and without Verify the outcome must be the same.
        auto change = [&](const char* statement) {
            file.run(statement);
            report(u"DiscardSavedData");
            if (isVerified)
                report(u"Database")(u"Verify");
        };
        report = application(u"NewReport");
        report(u"Database")(u"AddADOCommand", file.getConnectionText().view(), u"select * from people, bills");
        addField(u"{ado.id}");
        // The second id of the result gets a number appended to its name.
        addField(u"{ado.id_1}").put(u"Left", 3000);
        EXPECT_EQ(print(), "1.00 70.00");
        // The new column comes before those of bills in the result, so a field that went by
        // position would now read another one.
        change("alter table people add city text");
        EXPECT_EQ(print(), "1.00 70.00");
        // Only bills has an id now. The field that stood for the id of people could find it by
        // name and print 70, so the run has to fail instead.
        change("alter table people rename id to number");
        EXPECT_NE(run(), "");
    }
}

// PostgreSQL can have both in one table.
TEST_F(ChangedDatabase, namesThatDifferInLetterCaseStayApart)
{
    // Each pair has the column to drop, quoted where the case of its letters matters, and the
    // value that the remaining one holds.
    for (const auto& [dropped, left] : {std::pair("\"Name\"", "lower"), {"name", "Upper"}}) {
        // The run comes after nothing else, after Verify or after the table was set again. None of
        // them may join a field to the column that is left.
        for (const char16_t* way : {u"", u"Verify", u"Location"}) {
            SCOPED_TRACE(dropped + KTString(way).toUtf8());
            // The round before has dropped a column, so the table is made anew.
            runOn(getServerShop(),
                {"drop table if exists people", "create table people (\"Name\" varchar(9), name varchar(9))",
                    "insert into people values ('Upper', 'lower')"});
            server = getServerShop();
            report = application(u"NewReport");
            const Late table = addShopTable(report, u"people");
            addField(u"{people.Name}");
            // The names differ only in the case of their letters, so the second one gets a number
            // here too.
            addField(u"{people.name_1}").put(u"Left", 3000);
            EXPECT_EQ(print(), "Upper lower");
            runOn(getServerShop(), {("alter table people drop " + std::string(dropped)).c_str()});
            // The views compare the text. The plain pointers would compare addresses.
            if (way == std::u16string_view(u"Verify"))
                report(u"Database")(u"Verify");
            if (way == std::u16string_view(u"Location"))
                table.put(u"Location", u"people");
            report(u"DiscardSavedData");
            EXPECT_NE(run(), "");
            // Deletes the field whose column is gone: the first if "Name" was dropped and the
            // second otherwise. The other field must then print its own value.
            details()(u"DeleteObject", details()(u"ReportObjects")[left == std::string("lower") ? 1 : 2]);
            EXPECT_EQ(print(), left);
        }
    }
}

TEST_F(ChangedDatabase, aLinkedCommandFindsItsColumnsAgain)
{
    const DataFile other("create table people (id integer, name text); insert into people values (1, 'Ann');"
                         "create table bills (number integer, person integer); insert into bills values (70, 1)");
    addShopTable(report, u"customers");
    const Late database = report(u"Database"), tables = database(u"Tables");
    // The command reads another file than the customers do, so the link joins rows of two
    // databases.
    database(u"AddADOCommand", other.getConnectionText().view(), u"select * from people join bills on person = id");
    database(u"Links")(
        u"Add", tables[1], tables[2], u"{customers.id}", u"{ado.id}", +vxJTEqual, +vxLTLookupParallel, false, 0);
    addField(u"{customers.name}");
    addField(u"{ado.number}").put(u"Left", 3000);
    // The changes add up in one file. The first is none at all. The second moves number from third
    // to fourth place in the result, and the third moves it back by dropping a column that the
    // report doesn't use.
    for (const char* change : {"select 1", "alter table people add city text", "alter table people drop name"}) {
        other.run(change);
        report(u"DiscardSavedData");
        EXPECT_EQ(print(), "Ames 70.00") << change;
    }
}

TEST_F(ChangedDatabase, anUnusedTableThatIsGoneStopsNoRun)
{
    design();
    data.run("create table extra (id integer)");
    // Added after the design and never used by a field, formula or link.
    addTable(u"extra");
    report.put(u"VerifyOnEveryPrint", true);
    data.run("drop table extra");
    // The run verifies, but a table from which nothing is needed can't change its rows, so its
    // absence is no error.
    EXPECT_EQ(run(), "");
    report(u"Database")(u"Verify");
    // Verify doesn't remove the table either.
    EXPECT_EQ(report(u"Database")(u"Tables")(u"Count").number(), 3);
    // The counterpart: fields and the link need customers, so its absence must stop the run.
    data.run("drop table customers");
    report(u"DiscardSavedData");
    EXPECT_THAT(run(), HasSubstr("customers"));
}

TEST_F(ChangedDatabase, aNewLocationMovesThatTableAlone)
{
    // Customer 1 is called Other here and Ames in the data file, which tells from which file a
    // name was read.
    const DataFile other("create table orders (id integer primary key, customer integer, amount double);"
                         "insert into orders values (9, 1, 90);"
                         "create table customers (id integer primary key, name varchar(20), country varchar(2));"
                         "insert into customers values (1, 'Other', 'US')");
    for (const bool isFresh : {true, false}) {
        SCOPED_TRACE(isFresh);
        design();
        // A report that was just opened has not read anything yet, while the other has already run
        // on the old file. The move must work for both.
        if (isFresh)
            reopen();
        else
            run();
        report(u"Database")(u"Tables")[1].put(u"Location", text(other.getPath()));
        // Order 9 comes from the new file, but its customer is still looked up in the old one. A
        // move of all tables would print Other at once.
        EXPECT_EQ(print(), "9.00 Ames");
        report(u"Database")(u"Tables")[2].put(u"Location", text(other.getPath()));
        EXPECT_EQ(print(), "9.00 Other");
    }
}

TEST_F(ChangedDatabase, anUnknownLocationIsRefusedAndKeepsTheData)
{
    design();
    ASSERT_EQ(run(), "");
    const Late table = report(u"Database")(u"Tables")[1];
    // A plain name, a name with a schema and a path are each refused. The records from the run
    // before stay, as nothing has changed.
    for (const std::u16string name : {u"nowhere", u"main.nowhere", u"/nowhere/at.db"}) {
        EXPECT_NE(table.invoke(u"Location", CallKind::put, {name}).error, "") << KTString(name).toUtf8();
        EXPECT_TRUE(report(u"HasSavedData").isTrue());
    }
    // A name without a file means another table of the same source. Its one row is order 3 under
    // the number 13, so the old records can't be mistaken for it.
    data.run("create table archive as select id + 10 as id, customer, amount from orders where id = 3");
    table.put(u"Location", u"archive");
    EXPECT_EQ(print(), "13.00 Bode");
}

TEST_F(ChangedDatabase, aReplacedFileIsReadAnew)
{
    addTable(u"customers");
    addField(u"{customers.name}");
    EXPECT_EQ(print(), "Ames Bode Cruz");
    const DataFile other("create table customers (id integer primary key, name varchar(20), country varchar(2));"
                         "insert into customers values (1, 'Dahl', 'NO')");
    // The path stays the same but now leads to a different file, so a connection that was kept
    // open would still read the old one.
    std::filesystem::rename(other.getPath(), data.getPath());
    report(u"DiscardSavedData");
    EXPECT_EQ(print(), "Dahl");
}

// SQLite itself notices neither, and a file that was built in the same way looks to it like the one that it knows.
TEST_F(ChangedDatabase, aFileThatWasCopiedOverOrLinkedAnewIsReadAnew)
{
    // The statements are the same for each file. Two that differ only in a name thus have the same
    // layout, while a larger first table gives another.
    auto build = [](const std::string& firstTable, const std::string& name) {
        return DataFile(("create table first as " + firstTable + "; create table customers (name varchar(20));"
            + "insert into customers values ('" + name + "'); create index names on customers (name)")
                            .c_str());
    };
    const DataFile small = build("select 1", "Ames");
    const DataFile large = build("select hex(zeroblob(9000))", "Bode"); // which moves the other table
    const DataFile present = build("select 1", "none");
    const std::string link = folder / "current.db";
    // Writes new contents into the existing file, so neither its path nor its identity tells of
    // the change.
    auto copyOver = [&](const DataFile& source) {
        std::filesystem::copy_file(
            source.getPath(), present.getPath(), std::filesystem::copy_options::overwrite_existing);
    };
    // Changes where the path leads and touches neither file. In the first call there is no link
    // yet, which remove accepts.
    auto linkAnew = [&](const DataFile& target) {
        std::filesystem::remove(link);
        std::filesystem::create_symlink(target.getPath(), link);
    };
    // The source is put in place before the report is made, as the link doesn't exist until then.
    // After that the contents go from small to large and back, so both a different and a familiar
    // layout are met.
    auto expectChanges = [&](const std::string& path, const std::function<void(const DataFile&)>& replaceBy) {
        replaceBy(small);
        report = application(u"NewReport");
        report(u"Database")(u"Tables")(u"Add", text(path), u"customers");
        addField(u"{customers.name}");
        EXPECT_EQ(print(), "Ames");
        for (const auto& [file, name] : {std::pair(&large, "Bode"), std::pair(&small, "Ames")}) {
            replaceBy(*file);
            report(u"DiscardSavedData");
            EXPECT_EQ(print(), name) << path;
        }
    };
    expectChanges(present.getPath(), copyOver);
    expectChanges(link, linkAnew);
}

TEST_F(ChangedDatabase, aLinkFollowsAFormulaOfAnotherKind)
{
    data.run("create table visits (id integer, day date)");
    data.run("insert into visits values (1, '2024-03-01'), (2, '2024-03-02')");
    data.run("create table notes (day date, words text)");
    data.run("insert into notes values ('2024-03-01', 'First'), ('2024-03-02', 'Second')");
    report = application(u"NewReport");
    addTable(u"visits");
    addField(u"{visits.id}");
    const Late day = report(u"FormulaFields")(u"Add", u"Day", u"{visits.day}");
    const Late object = details()(u"AddSubreportObject", u"Notes", 4000, 0);
    object(u"OpenSubreport")(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"notes");
    object(u"OpenSubreport")(u"Sections")[u"D"](u"AddFieldObject", u"{notes.words}", 0, 0);
    object(u"Links")(u"Add", u"{@Day}", u"{notes.day}");
    const std::string file = folder / "report.pdf";
    // The kind of the formula goes from date to date with time and back, while notes.day remains a
    // date. With 9:30 added, March 1 must still find First.
    for (const char16_t* formula : {u"{visits.day}", u"DateTime({visits.day}, Time(9, 30, 0))", u"{visits.day}"}) {
        day.put(u"Text", formula);
        report(u"Database")(u"Verify");
        EXPECT_EQ(exportPdf(report, file), "");
        // The unquoted echo turns line breaks and runs of spaces into single spaces, and tr
        // removes the page breaks, so the text can be compared as one line.
        EXPECT_EQ(outputOf("echo $(pdftotext -layout " + file + " - | tr -d '\\f')"), "1.00 First 2.00 Second\n");
    }
    // Text can't be matched with a date. The export must say so and name the formula and the
    // subreport, not print an empty subreport.
    day.put(u"Text", u"ToText({visits.day})");
    report(u"Database")(u"Verify");
    EXPECT_THAT(exportPdf(report, file), AllOf(HasSubstr("'{@Day}'"), HasSubstr("Subreport 'Notes'")));
}

TEST_F(ChangedDatabase, sqlExpressionsShowDateTimesAsColumnsDo)
{
    data.run("create table visits (id integer, day datetime)");
    data.run("insert into visits values (1, '2024-03-01 09:30:00')");
    // Each conversion comes with the one text that both the column and the expression have to
    // show.
    for (const auto& [conversion, shown] : std::initializer_list<std::pair<std::int32_t, std::string>> {
             {vxConvertDateTimeToString, "2024/03/01 09:30:00.00"}, {vxConvertDateTimeToDate, "3/1/2024"},
             {vxKeepDateTimeType, "3/1/2024 9:30:00AM"}}) {
        report = application(u"NewReport");
        addTable(u"visits");
        report(u"SQLExpressionFields")(u"Add", u"Day", u"visits.day");
        addField(u"{visits.day}");
        addField(u"{%Day}").put(u"Left", 5000);
        // Set after the fields were added, so the conversion has to reach fields that exist
        // already.
        report.put(u"ConvertDateTimeType", conversion);
        const std::string file = folder / "report.pdf";
        EXPECT_EQ(exportPdf(report, file), "");
        EXPECT_EQ(outputOf("echo $(pdftotext -layout " + file + " - | tr -d '\\f')"), shown + " " + shown + "\n");
    }
}
