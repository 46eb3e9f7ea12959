// SQL that a host writes into a report: expressions, edits of the report's own statement, and commands.
#include "automation/Model.h"
#include "data/ServerShop.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;

// Fixture for tests that write SQL into a report. The inherited report and data are the shared
// state. The helpers are const because they change the objects behind the late-bound handles and
// not the fixture. A test usually reads statement(), alters the text, hands it to edit() and then
// judges the result by print() or countRecords().
class Statements : public HostTest {
protected:
    // Gives the error text of a call in place of failing the test. An empty text means that the
    // call succeeded, so tests compare with "" for success and search the text for the reason of a
    // refusal.
    std::string error(
        const Late& object, std::u16string_view member, CallKind kind, std::vector<Variant> arguments) const
    {
        return object.invoke(member, kind, std::move(arguments)).error;
    }
    std::string statement() const
    {
        std::string sql = report(u"SQLQueryString").string();
        // Without the trailing line breaks a test can append " AND ..." directly to the last
        // clause. If there is nothing but line breaks, npos + 1 wraps to 0 and the whole text is
        // erased.
        sql.erase(sql.find_last_not_of("\r\n") + 1);
        return sql;
    }
    // Replaces the whole statement, so callers pass a full text and not just the part they add.
    // The result is the error text, empty when the edit was taken.
    std::string edit(const std::string& sql) const
    {
        return error(report, u"SQLQueryString", CallKind::put, {text(sql)});
    }
    void select(std::u16string_view formula) const { report.put(u"RecordSelectionFormula", formula); }
    // Names the parameter p, so formulas and commands refer to it as {?p}. Call it before other
    // parameters are added, as setParameter() finds it by position.
    void addParameter(double value) const
    {
        report(u"ParameterFields")(u"Add", u"p", +vxNumberField)(u"SetCurrentValue", value);
    }
    // Collections count from 1, and this takes the first parameter, whatever its name is.
    void setParameter(double value) const { report(u"ParameterFields")[1](u"SetCurrentValue", value); }
    // The object lies in the details section of customers, so the subreport runs once for each
    // customer and its link picks that customer's orders. The return value is the object in the
    // main report; callers use OpenSubreport on it to reach the report inside.
    Late addOrdersOfEachCustomer() const // as a linked subreport
    {
        addTable(u"customers");
        addField(u"{customers.name}");
        const Late object = details()(u"AddSubreportObject", u"Sub", 4000, 0);
        const Late sub = object(u"OpenSubreport");
        sub(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
        sub(u"Sections")[u"D"](u"AddFieldObject", u"{orders.amount}", 0, 0);
        // The second field belongs to the table that was added to the subreport above, so the link
        // is made last.
        object(u"Links")(u"Add", u"{customers.id}", u"{orders.customer}");
        return object;
    }
};

} // namespace

// The report's other tables have columns that are named like types, functions and units.
TEST_F(Statements, anExpressionJoinsNoTableThatItDoesNotNeed)
{
    // The columns text, date and day have names that also occur in the expressions below as a
    // type, a function or a word in a comment. A search for bare column names would take those for
    // a use of this table.
    data.run("create table notes (oid integer, text varchar(20), date integer, day integer, year integer)");
    data.run("insert into notes values (1, 'a', 1, 1, 1), (1, 'b', 1, 1, 1), (2, 'c', 1, 1, 1)");
    // A null expectation means that just the number of records is checked. The subqueries can be
    // followed by hand: notes has two rows for order 1 and one for order 2, hence "2.00 1.00 0.00
    // 0.00". The largest order of customer 1 is 4 and that of customer 2 is 3, hence "4.00 4.00
    // 3.00 4.00".
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"cast(orders.id as text)", "1 2 3 4"},
        {u"cast(id as text)", "1 2 3 4"},
        {u"date(orders.id)", nullptr},
        {u"orders.id /* text */ -- date", "1.00 2.00 3.00 4.00"},
        {u"(select count(*) from notes where oid = orders.id)", "2.00 1.00 0.00 0.00"},
        {u"(select max(o.id) from orders o where o.customer = orders.customer)", "4.00 4.00 3.00 4.00"},
        {u"(select text from notes n left join customers c on c.id = n.oid where c.id = orders.id limit 1)", "a c"},
        {u"\"amount\" + 1", "11.00 21.00 41.00 81.00"},
        {u"amount + \"orders\".amount", "20.00 40.00 80.00 160.00"},
    };
    for (const auto& [expression, expected] : cases) {
        SCOPED_TRACE(KTString(expression).toUtf8());
        // Each case needs a new report, since the field x and both tables would otherwise still be
        // there from the case before.
        report = application(u"NewReport");
        for (const char16_t* table : {u"notes", u"orders"})
            addTable(table);
        // The tables were added as notes, orders, so the link goes from the second to the first.
        report(u"Database")(u"Links")(u"Add", report(u"Database")(u"Tables")[2], report(u"Database")(u"Tables")[1],
            u"{orders.id}", u"{notes.oid}", +vxJTEqual, +vxLTLookupParallel, false, 0);
        report(u"SQLExpressionFields")(u"Add", u"x", expression);
        addField(u"{%x}");
        // This count reveals an unwanted join. Linked with notes, order 1 would come twice, order
        // 2 once and orders 3 and 4 not at all, which makes 3 records and not 4.
        EXPECT_EQ(countRecords(), 4);
        if (expected) {
            EXPECT_EQ(print(), expected);
        }
    }
}

TEST_F(Statements, anAddedConditionStaysAndTheSelectionGoesOnChanging)
{
    addOrders();
    addParameter(15);
    select(u"{orders.amount} > {?p}");
    EXPECT_EQ(print(), "20.00 40.00 80.00");
    const std::string own = statement();
    // The parameter 15 selects 20, 40 and 80. The added condition takes away order 3 with its 40.
    ASSERT_EQ(edit(own + " AND orders.id <> 3"), "");
    EXPECT_EQ(statement(), own + " AND orders.id <> 3");
    EXPECT_EQ(print(), "20.00 80.00");
    setParameter(5);
    // The lower parameter brings in the 10, while order 3 stays out: the statement still follows
    // the parameter after the edit.
    EXPECT_EQ(print(), "10.00 20.00 80.00");
    reopen();
    select(u"{orders.amount} < 15 or {orders.amount} > 30");
    EXPECT_EQ(print(), "10.00 80.00");
    // The selection has an "or", so it must be held together when a condition is appended. Read as
    // "< 15 or (> 30 AND id <> 1)", it would still let order 1 with its 10 through, and the result
    // would not be 80 alone.
    ASSERT_EQ(edit(statement() + " AND orders.id <> 1"), "");
    EXPECT_EQ(print(), "80.00");
    // An empty selection removes its own part of the clause and leaves both added conditions,
    // which exclude orders 1 and 3.
    select(u"");
    EXPECT_EQ(print(), "20.00 80.00");
    EXPECT_THAT(statement(), HasSubstr("WHERE orders.id <> 3 AND orders.id <> 1"));

    std::string bare = statement();
    // Cutting the text at WHERE removes the added conditions too. Order 3 with its 40 and order 1
    // with its 10 are therefore back in the last result.
    bare.erase(bare.find("\nWHERE"));
    ASSERT_EQ(edit(bare), ""); // The clause is the engine's own again.
    select(u"{orders.amount} < 50");
    EXPECT_EQ(print(), "10.00 20.00 40.00");
}

TEST_F(Statements, whatWasReadCanBePutBack)
{
    addOrders();
    select(u"{orders.amount} > 15");
    const std::string own = statement();
    ASSERT_EQ(edit(own + " AND orders.id <> 3"), "");
    // Putting back the text as it was read must drop the addition and must not turn "amount > 15"
    // into a fixed condition. If it did, the next selection, "< 15", would find nothing.
    ASSERT_EQ(edit(own), "");
    select(u"{orders.amount} < 15");
    EXPECT_EQ(print(), "10.00");
}

TEST_F(Statements, anEditedFromRefusesWhatItCannotFollow)
{
    // The copy holds orders 1 and 2 with amounts raised by one, so 11 and 21 show that a result
    // comes from old and not from orders.
    data.run("create table old as select id, customer, amount + 1 as amount from orders where id < 3");
    addOrders();
    addTable(u"customers");
    const Late tables = report(u"Database")(u"Tables");
    const std::string own = statement();
    std::string edited = own;
    // Everything from FROM to the end is replaced. The alias "orders" keeps the column references
    // in the SELECT part valid although another table is read.
    edited.replace(edited.find("\nFROM"), std::string::npos, "\nFROM old \"orders\"");
    ASSERT_EQ(edit(edited), "");
    EXPECT_EQ(print(), "11.00 21.00");
    // Called twice below: first while the edited FROM is in force, then after the original text is
    // back. It returns the error text, so the same call serves for the refusal and for the
    // success.
    auto link = [&] {
        return error(report(u"Database")(u"Links"), u"Add", CallKind::method,
            {tables[1], tables[2], Variant(u"{orders.customer}"), Variant(u"{customers.id}"), Variant(+vxJTEqual),
                Variant(+vxLTLookupParallel), Variant(false), Variant(0)});
    };
    // With a FROM written by the host, neither a new link nor another location can be worked into
    // the statement. Both are refused with the name of the property that stands in the way, and
    // the report keeps printing as before.
    EXPECT_THAT(link(), HasSubstr("SQLQueryString"));
    EXPECT_THAT(error(tables[1], u"Location", CallKind::put, {Variant(u"old")}), HasSubstr("SQLQueryString"));
    EXPECT_EQ(print(), "11.00 21.00");
    // The report's own text lifts the refusal. Link and location are then accepted, and old is now
    // read through the table's Location and no longer through an edited FROM.
    ASSERT_EQ(edit(own), "");
    EXPECT_EQ(link(), "");
    EXPECT_EQ(error(tables[1], u"Location", CallKind::put, {Variant(u"old")}), "");
    addField(u"{customers.name}").put(u"Left", 4000);
    EXPECT_EQ(print(), "11.00 21.00 Ames Ames");
}

// The name of its schema is a part of where a table is.
TEST_F(Statements, anEditedFromStaysInItsSchema)
{
    // Each amount in the archive is 1000, so "1,000" in the output can be traced to this schema.
    runOn(getServerShop(),
        {"create schema archive", "create table archive.orders as select id, customer, 1000 as amount from orders"});
    const Late tables = report(u"Database")(u"Tables");
    tables(u"Add", u"orders", Variant(), getServerShop().view(), Variant(), u"odbc");
    addField(u"{orders.amount}");
    const std::string own = statement();
    // The FROM names the table without a schema. What it finds must stay the same for as long as
    // the edit holds.
    ASSERT_EQ(edit("SELECT amount FROM orders orders WHERE id = 11"), "");
    const std::string pages = print();
    // Moves the table to another schema under the same table name, so comparing the bare names
    // would not notice a difference.
    auto move = [&] { return error(tables[1], u"Location", CallKind::put, {Variant(u"archive.orders")}); };
    EXPECT_THAT(move(), HasSubstr("SQLQueryString"));
    // Verifying looks at the tables anew, and it must not lead the edited statement to the other
    // orders table.
    report(u"Database")(u"Verify");
    EXPECT_EQ(print(), pages);
    ASSERT_EQ(edit(own), "");
    EXPECT_EQ(move(), "");
    EXPECT_THAT(print(), HasSubstr("1,000"));
}

TEST_F(Statements, distinctRecordsAndLimitsAreTakenOver)
{
    addTable(u"orders");
    addField(u"{orders.customer}");
    EXPECT_EQ(print(), "1.00 1.00 2.00 1.00");
    const std::string own = statement();
    std::string distinct = own;
    // The first blank follows SELECT, so this gives "SELECT DISTINCT ...".
    distinct.insert(distinct.find(' '), " DISTINCT");
    ASSERT_EQ(edit(distinct + "\nORDER BY customer DESC"), "");
    EXPECT_EQ(print(), "2.00 1.00");
    // DISTINCT does not remain mere text: it sets the report's property, and a later statement
    // without it clears the property again.
    EXPECT_TRUE(report(u"EnableSelectDistinctRecords").isTrue());
    // The text is built from the original, so DISTINCT and the descending order are both gone. The
    // first three of 1, 1, 2, 1 remain.
    ASSERT_EQ(edit(own + "\nLIMIT 3"), "");
    EXPECT_EQ(print(), "1.00 1.00 2.00");
    EXPECT_FALSE(report(u"EnableSelectDistinctRecords").isTrue());

    // The selection goes on changing.
    select(u"{orders.customer} = 1");
    // Putting back an unchanged text must not freeze the selection that it contains. With
    // "customer = 1" fixed, the selection of customer 2 below would find no record.
    ASSERT_EQ(edit(statement()), "");
    EXPECT_THAT(statement(), HasSubstr("\"customer\" = 1\nLIMIT 3"));
    select(u"{orders.customer} = 2");
    reopen();
    EXPECT_EQ(print(), "2.00");
}

TEST_F(Statements, whatWouldHaveNoEffectIsRefusedByName)
{
    addOrders();
    const std::string own = statement();
    // The first two characters of each part are left out of the search, which spares the message
    // the "; " of the third one: it has to contain "DELETE FROM orders". The message also has to
    // name the method that does take such statements.
    for (const char* part : {"GROUP BY customer", "HAVING count(*) > 1", "; DELETE FROM orders"})
        EXPECT_THAT(edit(own + part), AllOf(HasSubstr(std::string(part).substr(2)), HasSubstr("AddADOCommand")));
    // The DISTINCT in this text would be acceptable by itself. As the expression is refused, the
    // property must stay false: an edit is taken as a whole or not at all.
    EXPECT_THAT(edit("SELECT DISTINCT amount * 2 FROM orders"), HasSubstr("'amount * 2'"));
    EXPECT_FALSE(report(u"EnableSelectDistinctRecords").isTrue());
    // Here the failure is a table that does not exist, and again neither the property nor the
    // statement may have changed.
    EXPECT_NE(edit("SELECT DISTINCT amount FROM nowhere"), "");
    EXPECT_FALSE(report(u"EnableSelectDistinctRecords").isTrue());
    EXPECT_EQ(statement(), own);
}

// It would go on holding.
TEST_F(Statements, theSelectionCantBeLoosened)
{
    addOrders();
    // Three forms of the same choice, orders 2, 3 and 4: a comparison, a list and an "or". The
    // checks below can therefore expect the same amounts for each.
    for (const char16_t* selection :
        {u"{orders.amount} > 15", u"{orders.id} in [2, 3, 4]", u"{orders.id} = 2 or {orders.amount} > 30"}) {
        select(selection);
        EXPECT_EQ(print(), "20.00 40.00 80.00");
        const std::string own = statement();
        // Two ways to ask for more than the selection allows: an OR behind it, and another
        // condition in its place. Both would let in order 1, which the selection excludes.
        for (const std::string& edited :
            {own + " OR orders.id = 1", own.substr(0, own.find("\nWHERE")) + "\nWHERE orders.id < 4"}) {
            EXPECT_THAT(edit(edited), HasSubstr("RecordSelectionFormula"));
            EXPECT_EQ(statement(), own);
        }
        // Narrowing is allowed: without order 4 the 80 disappears.
        ASSERT_EQ(edit(own + " AND orders.id < 4"), "");
        EXPECT_EQ(print(), "20.00 40.00");
        // Takes back the addition before the next round. Otherwise "id < 4" would stay in force
        // and the next selection would lack its 80.
        ASSERT_EQ(edit(own), "");
    }
}

TEST_F(Statements, aCommandTakesItsNewTextAndKeepsItsParameters)
{
    addParameter(15);
    // With the parameter at 15 the command finds orders 2, 3 and 4, and its second condition
    // removes order 2. The closing semicolon belongs to the text and must not disturb it.
    report(u"Database")(u"AddADOCommand", text("Data File=" + data.getPath()),
        u"select id, amount as v from orders where amount > {?p} and id <> 2;");
    addField(u"{ado.v}");
    EXPECT_EQ(print(), "40.00 80.00");
    std::string sql = statement();
    // The 7 is the length of "id <> 2". Only the number of the excluded order changes.
    sql.replace(sql.find("id <> 2"), 7, "id <> 4");
    ASSERT_EQ(edit(sql), "");
    EXPECT_EQ(print(), "20.00 40.00");
    // Order 1 now appears, so the edited command still refers to the parameter and has not taken
    // over its value as a constant.
    setParameter(5);
    EXPECT_EQ(print(), "10.00 20.00 40.00");
    // The report shows {ado.v}, and this text has no such column. It is refused with the field's
    // name, and the old command stays.
    EXPECT_THAT(edit("select id from orders"), HasSubstr("ado.v"));
    EXPECT_EQ(print(), "10.00 20.00 40.00");
    // Another table and no parameter, yet a column named v: that is enough for the field on the
    // report.
    ASSERT_EQ(edit("select id as v from customers"), "");
    EXPECT_EQ(print(), "1.00 2.00 3.00");
}

// As a host writes it for chosen lines of orders.
TEST_F(Statements, aSelectionMayHaveThousandsOfPairs)
{
    addOrders();
    // The two operators change places between the rounds, so both nestings are tried: an "or" of
    // many pairs and an "and" of many pairs.
    for (const auto& [inner, outer] : {std::pair(u" and ", u" or "), std::pair(u" or ", u" and ")}) {
        // The comparison goes through a string_view because two plain pointers would be compared
        // by address and not by text.
        const bool isAny = outer == std::u16string_view(u" or ");
        std::u16string formula;
        // This makes 2997 pairs. In a nested expression each could add a level of depth, so the
        // length is the point of the test.
        for (char16_t id = 3; id < 3000; ++id) {
            const KTString number = KTString::fromInteger(id);
            formula += formula.empty() ? u"" : outer;
            formula += (isAny ? u"({orders.id} = " : u"({orders.id} <> ") + std::u16string(number.view()) + inner
                + (isAny ? u"{orders.amount} > " : u"{orders.amount} < ") + std::u16string(number.view()) + u")";
        }
        select(formula);
        // In the first round orders 3 and 4 meet "id = 3 and amount > 3" and "id = 4 and amount >
        // 4". In the second the same two fail their own pair, as 40 is not below 3, while orders 1
        // and 2 equal no number in the list and pass.
        EXPECT_EQ(print(), isAny ? "40.00 80.00" : "10.00 20.00");
        // The last number must be in the SQL too: the whole selection goes to the database.
        EXPECT_THAT(statement(), HasSubstr("2999"));
    }
}

// Its first table lies in a database with another SQL.
TEST_F(Statements, areReadAsTheDatabaseReadsThemThatTheReportAsks)
{
    // Nothing from this table is printed. The statement therefore asks the second table's
    // database, and the text must be read by MariaDB's rules although the first table is in
    // SQLite.
    addTable(u"orders");
    report(u"Database")(u"Tables")(u"Add", u"customers", Variant(), getMariaDbShop().view(), Variant(), u"odbc");
    addField(u"{customers.name}");
    // In MariaDB "--" without a following blank is no comment, so 1--1 is 2 and the first
    // condition finds id 1. The signs || mean "or", double quotes hold a text, and # starts a
    // comment that contains an unpaired quote. SQLite reads these differently.
    ASSERT_EQ(edit(statement() + "\nWHERE id < 1--1 || name = \"Bob\" # that's all"), "");
    EXPECT_EQ(print(), "Ada Bob");
    // The new selection must apply to both sides of the host's "or", and it must not end up behind
    // the # where it would be ignored.
    select(u"{customers.id} > 1");
    EXPECT_EQ(print(), "Bob");
    // substring_index is a function of MariaDB that SQLite does not have. It cuts the added "-x"
    // off again, so the name is printed twice.
    report(u"SQLExpressionFields")(u"Add", u"x", u"substring_index(concat(customers.name, '-x'), '-', 1)");
    addField(u"{%x}").put(u"Left", 4000);
    EXPECT_EQ(print(), "Bob Bob");
}

// SQLite takes any value, whatever the column declares.
TEST_F(Statements, columnsOfSQLiteHaveNoLimits)
{
    data.run("create table codes (code varchar(4), number smallint)");
    // Five characters exceed varchar(4), and 40000 and 5000000000 exceed a smallint, whose largest
    // value is 32767. SQLite stores them nonetheless.
    data.run("insert into codes values ('AB-10', 40000), ('AB-11', 5000000000), ('AB-12', 3)");
    addTable(u"codes");
    report(u"SQLExpressionFields")(u"Add", u"x", u"codes.code");
    // The new field is already counted when its position is worked out, so the three stand at
    // 2000, 4000 and 6000.
    for (const char16_t* field : {u"{codes.code}", u"{%x}", u"{codes.number}"})
        addField(field).put(u"Left", 2000 * details()(u"ReportObjects")(u"Count").number());
    report(u"AddGroup", 0, report(u"Database")(u"Tables")[1](u"Fields")[1], +vxGCAnyValue, +vxAscendingOrder);
    const Late total = report(u"Sections")[u"RF"](u"AddSummaryFieldObject", u"{codes.number}", +vxSTSum, 0, 0);
    // The long numbers need more room than a field has by default, both in the details and in the
    // total.
    for (const Late& number : {details()(u"ReportObjects")[3], total})
        number.put(u"Width", 3000);
    const std::string pages = print();
    // The last value is the sum, 40,000 + 5,000,000,000 + 3.
    for (const char* value : {"AB-10", "AB-11", "AB-12", "40,000.00", "5,000,000,000.00", "5,000,040,003.00"})
        EXPECT_THAT(pages, HasSubstr(value));
    // The compared values are themselves longer or larger than the columns declare. Cut to four
    // characters, 'AB-11' would become 'AB-1' and match nothing.
    for (const char16_t* selection : {u"{codes.code} = 'AB-11'", u"{codes.number} = 5000000000", u"{%x} > 'AB-10'"}) {
        select(selection);
        EXPECT_THAT(print(), HasSubstr("AB-11"));
    }
}

TEST_F(Statements, anotherSelectionKeepsTheLinksOfASubreport)
{
    const Late object = addOrdersOfEachCustomer();
    const Late sub = object(u"OpenSubreport");
    EXPECT_EQ(print(), "Ames 10.00 20.00 80.00 Bode 40.00 Cruz");
    // The second selection contains an "or". If the link's condition held for its first half
    // alone, the 40 of customer 2 would also appear under the others.
    for (const char16_t* selection : {u"{orders.amount} > 15", u"{orders.amount} = 20 or {orders.amount} > 30"}) {
        sub.put(u"RecordSelectionFormula", selection);
        EXPECT_EQ(print(), "Ames 20.00 80.00 Bode 40.00 Cruz");
    }
    // An emptied selection removes what the host wrote, but not the link's condition: each
    // customer still has just its own orders.
    sub.put(u"RecordSelectionFormula", u"");
    EXPECT_EQ(print(), "Ames 10.00 20.00 80.00 Bode 40.00 Cruz");
    object(u"Links")(u"Delete", 1);
    // Once the link is gone, its condition must not be left behind in the formula.
    EXPECT_EQ(sub(u"RecordSelectionFormula").string(), "");
}

TEST_F(Statements, aLinkGoesWithItsGroupAndItsCondition)
{
    addOrders();
    // The second column of orders is customer, the group that the summary in the link below refers
    // to.
    report(u"AddGroup", 0, report(u"Database")(u"Tables")[1](u"Fields")[2], +vxGCAnyValue, +vxAscendingOrder);
    report(u"Sections")[u"GF1"](u"AddSummaryFieldObject", u"{orders.id}", +vxSTMaximum, 0, 0);
    const Late object = report(u"Sections")[u"RF"](u"AddSubreportObject", u"Sub", 0, 0);
    const Late sub = object(u"OpenSubreport");
    sub(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"customers");
    sub(u"Sections")[u"D"](u"AddFieldObject", u"{customers.name}", 0, 0);
    object(u"Links")(u"Add", u"Maximum ({orders.id}, {orders.customer})", u"{customers.id}");
    ASSERT_EQ(object(u"Links")(u"Count").number(), 1);
    // The link takes its value from a summary of this group, so it has to go with the group. Its
    // condition in the subreport goes too, which is why all three customers are printed at the
    // end.
    report(u"DeleteGroup", 1);
    EXPECT_EQ(object(u"Links")(u"Count").number(), 0);
    EXPECT_EQ(print(), "10.00 20.00 40.00 80.00 Ames Bode Cruz");
}

TEST_F(Statements, aServersColumnIsReadAsItIsNow)
{
    runOn(
        getServerShop(), {"create table codes (code varchar(4), n smallint)", "insert into codes values ('AB-1', 6)"});
    report(u"Database")(u"Tables")(u"Add", u"codes", Variant(), getServerShop().view(), Variant(), u"odbc");
    report(u"SQLExpressionFields")(u"Add", u"x", u"codes.code");
    report(u"SQLExpressionFields")(u"Add", u"y", u"codes.n");
    addField(u"{%x}");
    addField(u"{%y}").put(u"Left", 4000);
    for (const int object : {1, 2})
        details()(u"ReportObjects")[object].put(u"Width", 3500);
    // An automatic check before printing would hide the case that is tested: a column that changed
    // without the report's notice.
    report.put(u"VerifyOnEveryPrint", false);
    EXPECT_EQ(print(), "AB-1 6");
    // Without this the next read could be served from the saved records.
    report(u"DiscardSavedData");
    // The new values no longer fit what the report knows: seven characters for varchar(4) and
    // 70000 for a smallint. Reading must stop with advice to verify and not cut them short.
    runOn(getServerShop(),
        {"alter table codes alter code type varchar(20), alter n type int",
            "update codes set code = 'AB-1000', n = 70000"});
    EXPECT_THAT(error(report, u"ReadRecords", CallKind::method, {}), HasSubstr("Verify"));
    report(u"Database")(u"Verify");
    EXPECT_EQ(print(), "AB-1000 70,000");
}

TEST_F(Statements, aServerTakesThousandsOfValues)
{
    runOn(getServerShop(), {"create table many as select n as id from generate_series(1, 20000) n"});
    report(u"Database")(u"Tables")(u"Add", u"many", Variant(), getServerShop().view(), Variant(), u"odbc");
    addField(u"{many.id}");
    const Late parameter = report(u"ParameterFields")(u"Add", u"p", +vxNumberField);
    parameter.put(u"EnableMultipleValues", true);
    // The number of values is what matters here, since each one has to reach the server as part of
    // the condition.
    for (int value = 1; value <= 8000; ++value)
        parameter(u"AddCurrentValue", static_cast<double>(value));
    select(u"{many.id} = {?p}");
    EXPECT_EQ(countRecords(), 8000);
    // The range 1 to 5 lies within the 8000 values and adds nothing. The last condition finds
    // 10001, one more record. Rows that meet two conditions are counted once.
    select(u"{many.id} in [1 to 5] or {many.id} = {?p} or {many.id} - 1 = 10000");
    EXPECT_EQ(countRecords(), 8001);
}

TEST_F(Statements, daysMeetMidnightsOfAnotherDatabase)
{
    // A file of its own makes this a second database, so no single statement can join the two
    // tables.
    const DataFile moments(
        "create table moments (at datetime, what varchar(9));"
        "insert into moments values ('2024-03-05 00:00:00', 'start'), ('2024-03-05 10:00:00', 'ten')");
    data.run("create table days (day date); insert into days values ('2024-03-05'), ('2024-03-06')");
    // The link is made in both directions, so that each type is once on the side that is linked
    // from.
    for (const bool isForward : {true, false}) {
        report = application(u"NewReport");
        const Late tables = report(u"Database")(u"Tables");
        addTable(u"days");
        tables(u"Add", text(moments.getPath()), u"moments");
        report(u"Database")(u"Links")(u"Add", tables[isForward ? 1 : 2], tables[isForward ? 2 : 1],
            isForward ? u"{days.day}" : u"{moments.at}", isForward ? u"{moments.at}" : u"{days.day}", +vxJTEqual,
            +vxLTLookupParallel, false, 0);
        addField(u"{days.day}");
        addField(u"{moments.what}").put(u"Left", 4000);
        // A day equals the midnight at which it begins. The row at ten o'clock on the same day is
        // no match.
        EXPECT_EQ(print(), "3/5/2024 start");
    }
}

TEST_F(Statements, aTextMeetsTheMomentOfAnotherDatabase)
{
    data.run("create table texts (day varchar(20), hour varchar(9)); insert into texts values"
             " ('2024-03-05', '10:00'), ('2024-03-06 10:30:00', '11:00:00'), ('soon', 'noon'), (null, null)");
    for (const KTString& server : {getServerShop(), getMariaDbShop()}) {
        // PostgreSQL has no type named datetime.
        const char* momentType = server == getServerShop() ? "timestamp" : "datetime";
        runOn(server,
            {"drop table if exists plans",
                (std::string("create table plans (at ") + momentType + ", day date, hour time, what varchar(9))")
                    .c_str(),
                "insert into plans values ('2024-03-05 00:00:00', '2024-03-06', '11:00:00', 'start'),"
                " ('2024-03-06 10:30:00', '2024-03-05', '10:00:00', 'end'), (null, null, null, 'none')"});
        // For {plans.at}, '2024-03-05' counts as midnight and the other text carries its own time,
        // so both match. For {plans.day}, a text with 10:30 equals no day, which leaves one match.
        // For {plans.hour}, '10:00' equals 10:00:00. Texts that are no moments match nothing, nor
        // does null match null.
        const std::tuple<const char16_t*, const char16_t*, const char*> cases[] = {
            {u"{texts.day}", u"{plans.at}", "10:00 11:00:00 start end"},
            {u"{texts.day}", u"{plans.day}", "10:00 end"},
            {u"{texts.hour}", u"{plans.hour}", "10:00 11:00:00 end start"},
        };
        for (const auto& [ofText, ofMoment, found] : cases) {
            for (const bool isForward : {true, false}) {
                report = application(u"NewReport");
                const Late tables = report(u"Database")(u"Tables");
                addTable(u"texts");
                tables(u"Add", u"plans", Variant(), server.view(), Variant(), u"odbc");
                report(u"Database")(u"Links")(u"Add", tables[isForward ? 1 : 2], tables[isForward ? 2 : 1],
                    isForward ? ofText : ofMoment, isForward ? ofMoment : ofText, +vxJTEqual, +vxLTLookupParallel,
                    false, 0);
                addField(u"{texts.hour}");
                addField(u"{plans.what}").put(u"Left", 4000);
                // Sorting by {texts.hour} gives both directions of the link the same order, so one
                // expected text serves for both.
                report(u"RecordSortFields")(u"Add", tables[1](u"Fields")[2], +vxAscendingOrder);
                EXPECT_EQ(print(), found) << KTString(ofMoment).toUtf8();
            }
        }
    }
}

TEST_F(Statements, datesMayBeMilliseconds)
{
    // In milliseconds since 1970, 1767225600000 is the start of 2026 and 1767225599000 the last
    // second of 2025. The dates of birth are 2000-01-01, 1972-01-01 and, with the negative number,
    // 1930-01-01. Row 3 has its moment as text, so both forms occur in one column.
    data.run("create table t (id integer, at datetime, born date);"
             "insert into t values (1, 1767225600000, 946684800000), (2, 1767225599000, 63072000000),"
             " (3, '2026-01-31 12:00:00', -1262304000000), (4, null, null)");
    runOn(getServerShop(),
        {"create table years (day date, what varchar(9))", "insert into years values ('1972-01-01', 'new year')"});
    addTable(u"t");
    addField(u"{t.id}");
    select(u"{t.at} >= Date(2026, 1, 1)");
    EXPECT_EQ(print(), "1.00 3.00");
    select(u"Month({t.at}) = 12");
    EXPECT_EQ(print(), "2.00");
    select(u"{t.born} < Date(1950, 1, 1)");
    EXPECT_EQ(print(), "3.00");
    select(u"");
    // The groups come as null, December 2025 and January 2026. Rows 1 and 3 share the last one
    // although one is stored as a number and the other as a text.
    report(u"AddGroup", 0, report(u"Database")(u"Tables")[1](u"Fields")[2], +vxGCMonthly, +vxAscendingOrder);
    report(u"Sections")[u"GF1"](u"AddSummaryFieldObject", u"{t.id}", vxSTCount, 0, 0);
    EXPECT_EQ(print(), "4.00 1 2.00 1 1.00 3.00 2");

    report = application(u"NewReport");
    addTable(u"t");
    const Late tables = report(u"Database")(u"Tables");
    tables(u"Add", u"years", Variant(), getServerShop().view(), Variant(), u"odbc");
    report(u"Database")(u"Links")(
        u"Add", tables[1], tables[2], u"{t.born}", u"{years.day}", +vxJTEqual, +vxLTLookupParallel, false, 0);
    addField(u"{t.id}");
    addField(u"{years.what}").put(u"Left", 4000);
    // Row 2 was born on 1972-01-01, the one day that the server's table has.
    EXPECT_EQ(print(), "2.00 new year");
}

TEST_F(Statements, aNumberMeetsTheTextOfAnotherDatabase)
{
    // The long number is two below 2 to the power of 64. It fits an unsigned bigint but not a
    // signed one.
    data.run("create table codes (code varchar(9));"
             "insert into codes values ('1'), ('20'), ('x'), (null), ('18446744073709551614')");
    for (const auto& [connection, type] : {std::pair(getMariaDbShop(), "bigint unsigned"), {getServerShop(), "real"}}) {
        const bool isWhole = connection == getMariaDbShop();
        // As floating-point numbers the two largest values are equal. A comparison by way of them
        // would match the text with both and give one record too many.
        runOn(connection,
            {"drop table if exists numbers", (std::string("create table numbers (number ") + type + ")").c_str(),
                "insert into numbers values (0), (1), (20), (null)",
                isWhole ? "insert into numbers values (18446744073709551614), (18446744073709551615)"
                        : "insert into numbers values (1e19)"});
        for (const bool isForward : {true, false}) {
            report = application(u"NewReport");
            const Late tables = report(u"Database")(u"Tables");
            addTable(u"codes");
            tables(u"Add", u"numbers", Variant(), connection.view(), Variant(), u"odbc");
            // The two columns are given by their position here, not by name.
            report(u"Database")(u"Links")(u"Add", tables[isForward ? 1 : 2], tables[isForward ? 2 : 1], 1, 1,
                +vxJTEqual, +vxLTLookupParallel, false, 0);
            addField(u"{codes.code}");
            addField(u"{numbers.number}").put(u"Left", 4000);
            // The codes '1' and '20' match in both databases, the long one just where whole
            // numbers are kept exactly. The 0 in the table must not match 'x', which MariaDB by
            // itself would convert to 0.
            EXPECT_EQ(countRecords(), isWhole ? 3 : 2) << type;
        }
    }
}

// Nobody compares their values.
TEST_F(Statements, binaryColumnsCanOnlyBeCounted)
{
    data.run("create table keys (id blob); insert into keys values (x'01'), (x'01'), (null)");
    runOn(getServerShop(), {"create table keys (id bytea)", "insert into keys values ('\\x01'), ('\\x01'), (null)"});
    runOn(getMariaDbShop(),
        {"create table `keys` (id binary(16))", "insert into `keys` values (x'01'), (x'01'), (null)"});
    // The first pass has no server and reads the SQLite file.
    for (const KTString& server : {KTString(), getServerShop(), getMariaDbShop()}) {
        report = application(u"NewReport");
        if (server.isEmpty())
            addTable(u"keys");
        else
            report(u"Database")(u"Tables")(u"Add", u"keys", Variant(), server.view(), Variant(), u"odbc");
        const Late footer = report(u"Sections")[u"RF"];
        // Each of these summaries has to compare values with one another, which a binary column
        // does not offer.
        for (const VXSummaryType type : {vxSTDistinctCount, vxSTMaximum, vxSTMinimum, vxSTDMode})
            EXPECT_TRUE(failed(footer.tryCall(u"AddSummaryFieldObject", u"{keys.id}", +type, 0, 0)));
        footer(u"AddSummaryFieldObject", u"{keys.id}", +vxSTCount, 0, 0);
        // The refusal must also hold when an allowed summary is changed afterwards.
        EXPECT_TRUE(failed(report(u"SummaryFields")[1].tryPut(u"SummaryType", +vxSTDistinctCount)));
        // Two rows have a value; the null is not counted.
        EXPECT_EQ(print(), "2");
    }
}

// What was paid in parts is the total, also where the database keeps another last digit.
TEST_F(Statements, sumsEqualTheirTotals)
{
    for (const bool isMariaDb : {false, true}) {
        // Binary fractions miss the decimal value slightly: 0.1 + 0.7 gives 0.7999999999999999 and
        // -0.1 - 0.2 gives -0.30000000000000004. The e0 makes MariaDB add them as doubles, where
        // plain literals would be exact decimals. Decimal and floating columns are mixed so that
        // both kinds meet.
        const char* const statements[] = {
            isMariaDb ? "create table bills (id integer, total double, paid double, due decimal(9, 2))"
                      : "create table bills (id integer, total decimal(9, 2), paid decimal(9, 2), due real)",
            "insert into bills values (1, 100, 0, 100), (2, 0.8, 0, 0.8), (3, 5, 4, 5), (4, -0.3, 0, -0.3)",
            "update bills set paid = 33.1e0 + 33.2e0 + 33.7e0 where id = 1",
            "update bills set paid = 0.1e0 + 0.7e0 where id = 2",
            "update bills set paid = -0.1e0 - 0.2e0 where id = 4",
        };
        for (const char* statement : statements) {
            if (isMariaDb)
                runOn(getMariaDbShop(), {statement});
            else
                data.run(statement);
        }
        report = application(u"NewReport");
        if (isMariaDb)
            report(u"Database")(u"Tables")(u"Add", u"bills", Variant(), getMariaDbShop().view(), Variant(), u"odbc");
        else
            addTable(u"bills");
        addField(u"{bills.id}").put(u"DecimalPlaces", 0);
        // Bill 3, with 4 paid of 5, is the one real difference. Equality, both inequalities and
        // the bounds of a range must agree on this: a bill that counts as equal may not be found
        // by "<" as well. In "0.8 to 4", bill 2 sits on the lower bound and bill 3 on the upper.
        const std::pair<const char16_t*, const char*> cases[] = {
            {u"{bills.paid} = {bills.total}", "1 2 4"},
            {u"{bills.paid} <> {bills.total}", "3"},
            {u"{bills.paid} >= {bills.total} and {bills.total} >= {bills.paid}", "1 2 4"},
            {u"{bills.paid} < {bills.due} or {bills.due} < {bills.paid}", "3"},
            {u"{bills.due} = {bills.paid}", "1 2 4"},
            {u"{bills.paid} = 0.8 or {bills.paid} = -0.3", "2 4"},
            {u"{bills.paid} in [0.8, 100]", "1 2"},
            {u"{bills.paid} in 0.8 to 4", "2 3"},
        };
        for (const auto& [selection, bills] : cases) {
            select(selection);
            EXPECT_EQ(print(), bills) << KTString(selection).toUtf8() << (isMariaDb ? " on MariaDB" : " on SQLite");
        }
    }
}

TEST_F(Statements, namesOfTypesDontMakeThemTexts)
{
    // The type's name contains "text", yet an enum and an array are not texts to PostgreSQL. The
    // selections compare them with texts all the same.
    runOn(getServerShop(),
        {"create type text_kind as enum ('note', 'bill')",
            "create table papers (id integer, kind text_kind, tags text[])",
            "insert into papers values (1, 'bill', '{a,b}'), (2, 'note', '{c}'), (3, null, null)"});
    report(u"Database")(u"Tables")(u"Add", u"papers", Variant(), getServerShop().view(), Variant(), u"odbc");
    addField(u"{papers.id}");
    // Each selection leaves row 1. In the two with "<>", the nulls of row 3 do not count as
    // different.
    for (const char16_t* selection : {u"{papers.kind} = 'bill'", u"{papers.kind} <> 'note'", u"{papers.tags} = '{a,b}'",
             u"{papers.tags} <> '{c}'"}) {
        select(selection);
        EXPECT_EQ(print(), "1") << KTString(selection).toUtf8();
    }

    // SQLite accepts these type names without giving them a meaning, so the values stay the texts
    // that were inserted.
    data.run("create table trips (length interval, place point); insert into trips values ('2 days', '(1,2)')");
    report = application(u"NewReport");
    addTable(u"trips");
    addField(u"{trips.length}");
    addField(u"{trips.place}").put(u"Left", 4000);
    EXPECT_EQ(print(), "2 days (1,2)");
}

TEST_F(Statements, anExpressionWithoutATableHasAValueInAllRows)
{
    report(u"Database")(u"Tables")(u"Add", u"customers", Variant(), getServerShop().view(), Variant(), u"odbc");
    addTable(u"orders");
    const Late tables = report(u"Database")(u"Tables");
    // Customers and orders lie in different databases, and the outer join keeps a customer without
    // orders.
    report(u"Database")(u"Links")(u"Add", tables[1], tables[2], u"{customers.id}", u"{orders.customer}", +vxJTLeftOuter,
        +vxLTLookupParallel, false, 0);
    // The expression names no column, so it belongs to neither table. It must have its value even
    // in rows where the joined side is empty.
    report(u"SQLExpressionFields")(u"Add", u"x", u"3 * 7");
    report(u"FormulaFields")(u"Add", u"both", u"{customers.name} + ToText ({%x}, 0)");
    addField(u"{@both}");
    // Finds the customer without orders and the one of order 3. Both names must carry the 21; a
    // null expression would spoil the concatenation for one of them.
    select(u"isnull ({orders.id}) or {orders.id} = 3");
    EXPECT_EQ(print(), "Bob21 Cy21");
    select(u"{%x} = 21 and {orders.id} = 1");
    EXPECT_EQ(print(), "Ada21");
}

TEST_F(Statements, aFlagMeetsTheNumberOfAnotherDatabase)
{
    const DataFile others("create table notes (done boolean, note varchar(9)); create table marks (done integer, note"
                          " varchar(9)); insert into notes values (true, 'yes'), (false, 'no');"
                          "insert into marks select done, note from notes");
    data.run("create table tasks (id integer, flag boolean, number integer);"
             "insert into tasks values (1, true, 1), (2, false, 0), (3, null, null)");
    // Once a number looks for a boolean, once a boolean for a number. Both tables hold the same
    // notes, so the outcome is equal: 1 finds true, 0 finds false, and the null of task 3 finds
    // nothing.
    for (const bool isNumber : {true, false}) {
        report = application(u"NewReport");
        addTable(u"tasks");
        addField(u"{tasks.id}");
        const Late object = details()(u"AddSubreportObject", u"Sub", 4000, 0);
        const std::u16string table = isNumber ? u"notes" : u"marks";
        const Late sub = object(u"OpenSubreport");
        sub(u"Database")(u"Tables")(u"Add", text(others.getPath()), table);
        sub(u"Sections")[u"D"](u"AddFieldObject", u"{" + table + u".note}", 0, 0);
        object(u"Links")(u"Add", isNumber ? u"{tasks.number}" : u"{tasks.flag}", u"{" + table + u".done}");
        EXPECT_EQ(print(), "1.00 yes 2.00 no 3.00") << isNumber;
    }
}

TEST_F(Statements, aValueInQuotesHasTheFormOfSQL)
{
    addParameter(7.25);
    report(u"ParameterFields")(u"Add", u"b", +vxBooleanField)(u"SetCurrentValue", true);
    // Inside quotes the values are written as SQL would have them, 7.25 with a point and true as
    // 1. Any other form makes one of the comparisons false and leaves no rows.
    report(u"Database")(u"AddADOCommand", text("Data File=" + data.getPath()),
        u"select id as v from orders where '{?p}' = '7.25' and '{?b}' = '1' and id < 3");
    addField(u"{ado.v}");
    EXPECT_EQ(print(), "1.00 2.00");
}

TEST_F(Statements, groupingOnTheServerIsOnlyPutOff)
{
    // The table has a single row, so it could not multiply the orders and change their sums even
    // if it were combined with each of them.
    const DataFile elsewhere("create table extra (id integer); insert into extra values (1)");
    addTable(u"orders");
    report(u"AddGroup", 0, report(u"Database")(u"Tables")[1](u"Fields")[2], +vxGCAnyValue, +vxAscendingOrder);
    report(u"Sections")[u"GF1"](u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 0, 0);
    // The details are hidden because grouped rows from the server could not fill them.
    report(u"Sections")[u"D"].put(u"Suppress", true);
    report.put(u"PerformGroupingOnServer", true);
    ASSERT_THAT(statement(), HasSubstr("GROUP BY"));
    report(u"Database")(u"Tables")(u"Add", text(elsewhere.getPath()), u"extra");
    // A table from another database rules out grouping in SQL. The sums stay right, 10 + 20 + 80
    // and 40, and the property keeps the host's choice.
    EXPECT_EQ(statement().find("GROUP BY"), std::string::npos);
    EXPECT_EQ(print(), "110.00 40.00");
    EXPECT_TRUE(report(u"PerformGroupingOnServer").isTrue());
    // With the obstacle gone, grouping in SQL returns without the property being set again.
    report(u"Database")(u"Tables")(u"Delete", 2);
    report(u"DiscardSavedData");
    EXPECT_THAT(statement(), HasSubstr("GROUP BY"));
}

TEST_F(Statements, theSelectionKeepsItsParameterWhenACommandGoes)
{
    addOrders();
    addParameter(15);
    select(u"{orders.amount} > {?p}");
    const Late database = report(u"Database");
    // The command uses the same parameter as the selection, so deleting the command must not take
    // the parameter away.
    database(u"AddADOCommand", text("Data File=" + data.getPath()), u"select 1 as n where 1 < {?p}");
    EXPECT_EQ(print(), "20.00 40.00 80.00");
    database(u"Tables")(u"Delete", 2);
    setParameter(30);
    EXPECT_EQ(print(), "40.00 80.00");
}

TEST_F(Statements, aStatementNeedsFieldsBeforeItCanBeEdited)
{
    addTable(u"orders");
    const Late field = addField(u"{orders.amount}");
    ASSERT_EQ(edit(statement() + "\nWHERE orders.id > 2"), "");
    details()(u"DeleteObject", field);
    // Without a field on the report there is nothing that the statement would fetch, and the edit
    // is refused.
    EXPECT_NE(edit("SELECT orders.amount FROM orders WHERE orders.id > 3"), "");
    addField(u"{orders.amount}");
    // The 40 shows that the first edit, "id > 2", is still in force; the refused one would have
    // left the 80 alone.
    EXPECT_EQ(print(), "40.00 80.00");
}

// Tables, commands and formulas share a parameter by its name.
TEST_F(Statements, aProcedureLeavesTheReportsParametersAsTheyAre)
{
    // The procedure's parameter is a text of the same name as the report's number below. Sharing
    // one parameter would change its type under the selection.
    runOn(getMariaDbShop(), {"create or replace procedure of_year(y varchar(10)) select y as year"});
    addOrders();
    const Late parameter = report(u"ParameterFields")(u"Add", u"y", +vxNumberField);
    parameter(u"SetCurrentValue", 15.0);
    select(u"{orders.amount} > {?y}");
    EXPECT_THAT(error(report(u"Database")(u"Tables"), u"AddStoredProcedure", CallKind::method,
                    {Variant(u"of_year"), Variant(), getMariaDbShop().view(), Variant(), Variant(u"odbc")}),
        HasSubstr("'y'"));
    EXPECT_EQ(print(), "20.00 40.00 80.00");
    // The refused procedure must not leave a table behind.
    EXPECT_EQ(report(u"Database")(u"Tables")(u"Count").number(), 1);
}

// However many tables have asked for it, too.
TEST_F(Statements, theReportsOwnParameterOutlivesTables)
{
    addOrders();
    const Late own = report(u"ParameterFields")(u"Add", u"p", +vxNumberField);
    // These two settings mark the parameter: if it were dropped and made again for a command, they
    // would be lost.
    own.put(u"Prompt", u"How much?");
    own.put(u"EnableMultipleValues", true);
    for (const char16_t* command : {u"select 1 as n where 1 < {?p}", u"select 2 as n where 2 < {?p}"})
        report(u"Database")(u"AddADOCommand", text("Data File=" + data.getPath()), command);
    reopen();
    // The later table goes first, so that the position of the other one does not shift.
    for (const int table : {3, 2})
        report(u"Database")(u"Tables")(u"Delete", table);
    ASSERT_EQ(report(u"ParameterFields")(u"Count").number(), 1);
    const Late left = report(u"ParameterFields")[1];
    EXPECT_EQ(left(u"Prompt").string(), "How much?");
    EXPECT_TRUE(left(u"EnableMultipleValues").isTrue());

    // The same for a command that loses the parameter, and gets it again.
    report = application(u"NewReport");
    addParameter(15);
    report(u"Database")(u"AddADOCommand", text("Data File=" + data.getPath()),
        u"select amount + 0 as v from orders where amount > {?p}");
    addField(u"{ado.v}");
    // The new text no longer mentions the parameter, but the host created it, so it stays with its
    // value 15. The next edit finds it again and filters by it without a second one being added.
    ASSERT_EQ(edit("select amount + 0 as v from orders"), "");
    EXPECT_EQ(print(), "10.00 20.00 40.00 80.00");
    ASSERT_EQ(edit("select amount + 0 as v from orders where amount > {?p}"), "");
    EXPECT_EQ(print(), "20.00 40.00 80.00");
    EXPECT_EQ(report(u"ParameterFields")(u"Count").number(), 1);
}

TEST_F(Statements, verifyingFollowsTheTablesThatAreThere)
{
    data.run("create table a (x varchar(5)); create table b (y varchar(5)); create table c (z varchar(5))");
    for (const char16_t* name : {u"a", u"b", u"c"})
        addTable(name);
    for (const char16_t* name : {u"{a.x}", u"{b.y}", u"{c.z}"})
        addField(name);
    // The missing table lies between two that changed. Its error must not keep the one after it
    // from being updated.
    data.run("drop table a; create table a (x integer); drop table b; drop table c; create table c (z integer)");
    EXPECT_THAT(error(report(u"Database"), u"Verify", CallKind::method, {}), HasSubstr("'b'"));
    for (const int table : {1, 3})
        EXPECT_EQ(report(u"Database")(u"Tables")[table](u"Fields")[1](u"ValueType").number(), vxNumberField);
}

TEST_F(Statements, aLinkedSubreportShowsAndTakesItsStatement)
{
    const Late object = addOrdersOfEachCustomer();
    const Late sub = object(u"OpenSubreport");
    std::string sql = sub(u"SQLQueryString").string();
    // Read outside a run, the statement has no customer to refer to and shows 0 in the place of
    // the link's value.
    EXPECT_THAT(sql, HasSubstr("WHERE \"orders\".\"customer\" = 0"));
    sql.erase(sql.find_last_not_of("\r\n") + 1);
    // The 0 in the edited text must not become fixed. Each customer's own id still takes its place
    // in printing, and the added condition removes order 2 everywhere.
    EXPECT_EQ(error(sub, u"SQLQueryString", CallKind::put, {text(sql + " AND orders.id <> 2")}), "");
    EXPECT_EQ(print(), "Ames 10.00 80.00 Bode 40.00 Cruz");
}

TEST_F(Statements, aLinkThatIsMadeAgainFindsItsParameter)
{
    addTable(u"customers");
    const Late object = details()(u"AddSubreportObject", u"Sub", 0, 0);
    const Late sub = object(u"OpenSubreport");
    sub(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
    sub.put(u"RecordSelectionFormula", u"{orders.id} = 4 or {orders.id} = 3");
    object(u"Links")(u"Add", u"{customers.id}", u"{orders.customer}");
    // The formula uses the parameter that the link created, so that parameter has to outlast the
    // link.
    sub(u"FormulaFields")(u"Add", u"f", text(sub(u"ParameterFields")[1](u"Name").string() + " * 100"));
    sub(u"Sections")[u"D"](u"AddFieldObject", u"{@f}", 0, 0);
    // Several rounds would show whatever piles up: further parameters, or more brackets around the
    // selection.
    for (int i = 0; i < 3; ++i) {
        object(u"Links")(u"Delete", 1);
        EXPECT_EQ(sub(u"RecordSelectionFormula").string(), "({orders.id} = 4 or {orders.id} = 3)");
        object(u"Links")(u"Add", u"{customers.id}", u"{orders.customer}");
    }
    EXPECT_EQ(sub(u"ParameterFields")(u"Count").number(), 1);
    EXPECT_EQ(print(), "100.00 200.00 300.00"); // details without columns are printed once
}

TEST_F(Statements, theFirstValueTellsTheTypeOfAColumn)
{
    // Columns that a view computes have no declared type, and the first row holds nulls. The type
    // must come from the first value that is there.
    data.run("create table n (a integer, b text); insert into n values (null, null), (2, 'x'), (3.5, 'y');"
             "create view v as select a + 0 as a, b || '' as b from n");
    addTable(u"v");
    report(u"Database")(u"AddADOCommand", text("Data File=" + data.getPath()), u"select a + 1 as a, b || '' from n");
    for (const int table : {1, 2}) {
        const Late fields = report(u"Database")(u"Tables")[table](u"Fields");
        EXPECT_EQ(fields[1](u"ValueType").number(), vxNumberField);
        EXPECT_EQ(fields[2](u"ValueType").number(), vxStringField);
    }
    addTable(u"n");
    report(u"SQLExpressionFields")(u"Add", u"x", u"n.a * 2");
    report(u"Sections")[u"RF"](u"AddSummaryFieldObject", u"{%x}", +vxSTSum, 0, 0);
    // The sum of 2 * 2 and 3.5 * 2.
    EXPECT_EQ(print(), "11.00");
}

TEST_F(Statements, joinsOfDifferentKindsToOneTableAreRefused)
{
    data.run("create table paid (customer integer, bill integer, v varchar(5)); insert into paid values (1, 1, 'a')");
    for (const char16_t* name : {u"customers", u"orders", u"paid"})
        addTable(name);
    const Late database = report(u"Database"), tables = database(u"Tables");
    auto link = [&](int from, const char16_t* column, int to, const char16_t* other, int type) {
        database(u"Links")(u"Add", tables[from], tables[to], column, other, type, +vxLTLookupParallel, false, 0);
    };
    link(1, u"{customers.id}", 2, u"{orders.customer}", vxJTEqual);
    link(1, u"{customers.id}", 3, u"{paid.customer}", vxJTEqual);
    link(2, u"{orders.id}", 3, u"{paid.bill}", vxJTLeftOuter);
    for (const char16_t* name : {u"{customers.name}", u"{orders.id}", u"{paid.v}"})
        addField(name).put(u"Left", 2500 * details()(u"ReportObjects")(u"Count").number());
    // The table paid would be joined strictly to customers but loosely to orders. One join cannot
    // be both, so the export stops with that reason.
    EXPECT_THAT(exportPdf(report, folder / "x.pdf"), HasSubstr("joins of different kinds"));
    // Now both links to paid are outer joins. The second customer appears although paid has no row
    // for it.
    link(1, u"{customers.id}", 3, u"{paid.customer}", vxJTLeftOuter);
    EXPECT_THAT(print(), HasSubstr("Bode"));
}

TEST_F(Statements, signsJoinConditionsOnMariaDB)
{
    report(u"Database")(u"Tables")(u"Add", u"orders", Variant(), getMariaDbShop().view(), Variant(), u"odbc");
    addField(u"{orders.id}");
    select(u"{orders.id} < 12");
    const std::string own = statement();
    // MariaDB reads && as "and", so the addition narrows the selection and is accepted.
    ASSERT_EQ(edit(own + " && orders.id <> 10"), "");
    EXPECT_EQ(print(), "11");
    select(u"");
    EXPECT_EQ(print(), "11 12");
    select(u"{orders.id} < 12");
    std::string other = own;
    // The 6 is the length of "WHERE ", which puts the text ahead of the existing condition. As AND
    // binds more tightly than ||, the result reads "id = 12, or id = 10 and id < 12". That lets in
    // order 12 against the selection.
    other.insert(other.find("WHERE ") + 6, "orders.id = 12 || orders.id = 10 AND ");
    EXPECT_THAT(edit(other), HasSubstr("RecordSelectionFormula"));
    // Without a selection there is nothing left to loosen, so the same kind of "or" is accepted.
    // The new text also replaces the earlier condition that kept order 10 out.
    select(u"");
    ASSERT_EQ(edit(own + " || orders.id = 12"), "");
    EXPECT_EQ(print(), "10 11 12");
}
