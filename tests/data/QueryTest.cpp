/*
 * Runs reports on SQLite files, PostgreSQL and MariaDB and compares the rows they show with plain
 * texts, where a blank parts the fields and a bar the rows. A typical test adds tables to a
 * DataReport, links them, shows fields and calls rows, which can take a function that changes the
 * query before it runs. Tests of rowsets and browsers go a level lower: result fields come first,
 * then execute or open, and columns are bound after that. Functions that split, compare and merge
 * SQL text are checked with tables of cases, without a database.
 */
#include "data/ServerShop.h"
#include "data/reading/DBDataBrowser.h"
#include "data/reading/DBSQLNames.h"
#include "data/reading/DBSQLStatement.h"
#include "query/stored/QEQueryDefinition.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"

#include <gmock/gmock.h>
#include <thread>

// Runs a test on each database, and with the tables in two of them.
static void onEachDatabase(const std::function<void(const KTString& customers, const KTString& orders)>& test)
{
    // The file has to live until the loop ends, since the tests open it through its connection
    // text.
    ShopFile file;
    const KTString texts[] = {file.getConnectionText(), getServerShop(), getMariaDbShop()};
    // The numbers are indexes into texts: 0 is the file, 1 PostgreSQL, 2 MariaDB. The first three
    // pairs keep both tables in one database and the last three split them, so {2, 1} takes
    // customers from MariaDB and orders from PostgreSQL.
    for (auto [customers, orders] : {std::pair(0, 0), {1, 1}, {2, 2}, {0, 1}, {2, 1}, {0, 2}}) {
        SCOPED_TRACE(testing::Message() << "databases " << customers << orders);
        test(texts[customers], texts[orders]);
    }
}

// One report runs through all cases, so a join must not keep anything of the type before it.
TEST(DatabaseQuery, joinsTables)
{
    // Ada has the orders of 0.57 and 20, and the order of 5 belongs to customer 9, who is not in
    // the table. Hence 5 shows up with null in a right or full outer join. For "greater than" the
    // customer's id must exceed the order's customer: Bob and Cy pair with Ada's two orders, and
    // nobody reaches 9. The city as a second link drops the order of 20.
    const struct {
        VXLinkJoinType type;
        const char* rows;
        bool alsoByCity = false;
    } cases[] = {
        {vxJTEqual, "Ada 0.57|Ada 20"},
        {vxJTEqual, "Ada 0.57", true},
        {vxJTLeftOuter, "Ada 0.57|Ada 20|Bob null|Cy null"},
        {vxJTRightOutter, "Ada 0.57|Ada 20|null 5"},
        {vxJROuter, "Ada 0.57|Ada 20|Bob null|Cy null|null 5"},
        {vxJTGreaterThan, "Bob 0.57|Bob 20|Cy 0.57|Cy 20"},
        {vxJTLessThan, "Ada 5|Bob 5|Cy 5"},
        {vxJTGreaterOrEqual, "Ada 0.57|Ada 20|Bob 0.57|Bob 20|Cy 0.57|Cy 20"},
        {vxJTLessOrEqual, "Ada 0.57|Ada 20|Ada 5|Bob 5|Cy 5"},
        {vxJTNotEqual, "Ada 5|Bob 0.57|Bob 20|Bob 5|Cy 0.57|Cy 20|Cy 5"},
    };
    onEachDatabase([&](const KTString& customers, const KTString& orders) {
        DataReport report;
        DBDatabaseTable& first = report.add(customers, {.location = u"customers"});
        DBDatabaseTable& second = report.add(orders, {.location = u"orders"});
        // Tables from two databases cannot share a connection, so the logon must report several
        // exactly when the two texts differ.
        EXPECT_EQ(report.database.logon.usesSeveralConnections(), customers != orders);
        report.show({u"customers.name", u"orders.amount"});
        // Two tables without a link count as several link paths. The check after the loop expects
        // this to be gone once they are linked.
        EXPECT_TRUE(report.database.hasMultipleLinkPaths());
        for (const auto& [type, rows, alsoByCity] : cases) {
            // Without this the new link would stand beside those of the case before. In the first
            // round there is nothing to remove yet.
            report.database.removeLinksBetween(second, first);
            report.link(u"customers.id", u"orders.customer", linkJoinTypeToEngine(type));
            if (alsoByCity)
                report.link(u"customers.city", u"orders.city");
            EXPECT_EQ(report.rows(), rows) << type;
            // Two links between the same tables still form one group, so the first group speaks
            // for the whole join.
            EXPECT_EQ(report.database.groupLinksByTables().at(0).getJoinType(), type);
        }
        EXPECT_FALSE(report.database.hasMultipleLinkPaths());
    });
}

// The report grows in steps: first an SQL expression that the server evaluates, then a command
// with parameters that is linked to the same table. A failing ASSERT leaves just the function for
// one pair of databases, and the other pairs still run.
TEST(DatabaseQuery, runsCommandsAndExpressions)
{
    onEachDatabase([](const KTString& customers, const KTString& orders) {
        DataReport report;
        report.add(customers, {.location = u"customers"});
        auto& loud = report.report.fieldManager.getOrCreateSQLExpressionField(u"loud");
        // An expression goes to the server as written, so the name must be quoted its way:
        // backticks for MariaDB, double quotes for the other two.
        KTString name = customers == getMariaDbShop() ? u"`customers`.`name`" : uR"("customers"."name")";
        loud.setText(KTString(u"upper(") + name + u")");
        report.show({u"%loud"});
        EXPECT_EQ(report.rows(), "ADA|BOB|CY");
        loud.setText(KTString(u"length(") + name + u")"); // the same name must not find the old text
        ASSERT_EQ(loud.check(), success);
        EXPECT_EQ(report.rows(), "2|3|3");

        const DBParameterInfo values[] = {{u"least", {{1.5}}}, {u"city", {{u"Rome"}}}};
        // The values take the place of {?least} and {?city} in the text, the city between quotes
        // that the command already has. With 1.5 as the least amount, Ada's order of 0.57 falls
        // out.
        report.add(orders,
            {
                .kind = QETableKind::command,
                .location = u"big",
                .commandText =
                    u"select customer, amount from orders where amount > {?least} and city = '{?city}' -- {?no}",
            },
            {values});
        report.link(u"customers.id", u"big.customer");
        report.show({u"big.amount"});
        // A second call of show adds to the fields of the first, so the row holds the length of
        // "Ada", 3, and then the amount.
        EXPECT_EQ(report.rows(), "3 20");
        auto parameters = report.report.fieldManager.getParametersInUse(false);
        // {?no} stands behind the comment sign of the SQL text and must not become a parameter,
        // which leaves least and city.
        ASSERT_EQ(parameters.size(), 2U);
        EXPECT_EQ(parameters[0]->getValueType(), RDValueType::number);
        EXPECT_EQ(parameters[0]->parameterType, vxStoreProcedureParameter);
        EXPECT_FALSE(*report.database.checkCapability(DBCapability::pushDownSelection));

        ASSERT_EQ(report.database.removeTable(u"big", DBDatabaseDefinition::Force::yes), success);
        // The command was the sole user of both parameters, so their fields have to go with it.
        EXPECT_TRUE(report.report.fieldManager.getFields(RDFieldKind::promptingVar).empty());
    });
}

// PostgreSQL once took the parameter for a whole number, too. But no report may go on without its VAT.
TEST(DatabaseQuery, keepsTheWholeNumbersOfAnOlderCommand)
{
    // With n = 2 the first command gives 10 * 2 = 20, 22 and 24, which fit a whole number column.
    // The second gives 10 * 1.02 = 10.2. If 2 / 100 were divided as whole numbers, it would be 0
    // and the ids would come back unchanged, so an error is expected instead.
    for (const auto& [sql, expected] : {std::pair {u"select id * {?n} as n from orders", "20|22|24"},
             {u"select id * (1 + {?n} / 100) as n from orders", "has another type"}}) {
        DataReport report;
        const DBParameterInfo values[] = {{u"n", {{2.0}}}};
        report.add(getServerShop(), {.kind = QETableKind::command, .location = u"c", .commandText = sql}, {values});
        // Makes the column a whole number after the table was added, as if the report had been
        // saved with that type.
        report.database.getTable(0)->getEngineTable().getFields()[0]->setType(QEType::int32);
        report.show({u"c.n"});
        // The second run must end like the first, so neither the rows nor the error may depend on
        // a state that one run leaves behind.
        for (int run = 0; run < 2; ++run)
            EXPECT_THAT(report.rows(), testing::HasSubstr(expected));
    }
}

// Goes from refused to accepted values on one report, so the failed attempts also prove that they
// leave nothing behind for the last one.
static void expectProcedureOn(const KTString& server)
{
    DataReport report;
    // The servers know the procedure as plain "above", so the ";1" must not be taken for a part of
    // its name.
    const DBTableAddInfo above {.kind = QETableKind::procedure, .location = u"above;1"};
    const DBParameterInfo unknown[] = {{u"most", {{1}}}};
    EXPECT_EQ(report.database.addTable(u"odbc", server, above, {unknown}).code(), codes::parameterNotFound);
    // No values are given here although they are demanded. The error must name the parameter that
    // lacks one.
    KTCode code = report.database.addTable(u"odbc", server, above, {.needsValues = true}).code();
    EXPECT_THAT(lastError(code), testing::HasSubstr("least_amount"));
    // Both refused calls must leave the report without a table.
    EXPECT_EQ(report.database.getNTables(), 0U);

    const DBParameterInfo values[] = {{u"least_amount", {{1}}}};
    report.add(server, above, {values, true});
    report.show({u"above.id"});
    // An amount above 1 is found in orders 11 and 12, while the 0.57 of order 10 is too small.
    EXPECT_EQ(report.rows(), "11|12");
    EXPECT_FALSE(*report.database.openAndRefreshParameterFields());
}

TEST(DatabaseQuery, givesAProcedureItsValues)
{
    expectProcedureOn(getServerShop());
    expectProcedureOn(getMariaDbShop());
}

// The missing right has the state of a refused logon, after which a query runs again.
TEST(DatabaseQuery, callsAProcedureOnceThatLacksARight)
{
    // The procedure counts its own calls in a table. The first call finds one row and succeeds,
    // the second finds two and signals the error. MyISAM has no transactions, so the rows stay
    // even when a failed call is rolled back.
    runOn(getMariaDbShop(),
        {"create table calls (n int) engine=myisam",
            "create procedure guarded() begin insert into calls values (1); if (select count(*) from calls) > 1 then "
            "signal sqlstate '28000' set message_text = 'no right'; end if; select 1 n; end"});
    DataReport report;
    report.add(getMariaDbShop(), {.kind = QETableKind::procedure, .location = u"guarded"});
    report.show({u"guarded.n"});
    // Adding the table has used up the call that succeeds, so this one meets the error.
    EXPECT_THAT(report.rows(), testing::HasSubstr("no right"));

    // A second report reads the counter. A repeated call after the refusal would have added a
    // third row.
    DataReport calls;
    calls.add(getMariaDbShop(), {.location = u"calls"});
    calls.show({u"calls.n"});
    EXPECT_EQ(calls.rows(), "1|1") << "for its columns, and for the query";
}

// Filters by an exact amount first, then turns the same report into one with sums and counts for
// each customer.
TEST(DatabaseQuery, selectsAmountsExactlyAndGroups)
{
    ShopFile file;
    DataReport report;
    report.add(file.getConnectionText(), {.location = u"orders"});
    report.show({u"orders.customer"});
    RDFieldDefinition& amount = report.report.databaseField(u"orders.amount");
    EXPECT_EQ(report.rows([&](DBDatabaseQuery& query) {
        // Numbers are counted in hundredths here, so 57 stands for 0.57. That amount has no exact
        // binary form, yet the filter must find the stored one.
        double hundredths = 57;
        TRY(query.setSelectionFilter(plat::makeObject<QESelection>(TRY(report.database.getEngineField(amount)),
            QEComparison::equal, valueToVariant(&hundredths, RDValueType::number))));
        // The filter is already set on the query that is passed along, so the answer holds for
        // this very filter.
        EXPECT_TRUE(*report.database.checkCapability(DBCapability::pushDownSelection, {&query}));
        return success;
    }),
        "1");

    // The sum and the count become shown fields beside the customer, in this order, which fixes
    // the columns of the expected rows.
    report.report.addField(report.report.details(), report.report.summary(amount));
    report.report.addField(report.report.details(), report.report.summary(amount, nullptr, RDSummaryOperation::count));
    // The first shown field is the customer. Customer 1 has 0.57 + 20 = 20.57 in 2 orders,
    // customer 9 has 5 in one.
    EXPECT_EQ(report.rows([&](DBDatabaseQuery& query) { return query.addGroupField(*report.getShownFields()[0]); }),
        "1 20.57 2|9 5 1");
}

TEST(DatabaseQuery, asksTheServerWhatItSorts)
{
    DataReport report;
    report.add(getServerShop(), {.location = u"customers"});
    report.show({u"customers.id", u"customers.name"});
    // Numbers have one order everywhere, but the order of texts depends on the collation of the
    // server. So the sort by name must not be left to it.
    for (auto [name, isSorted] : {std::pair(u"customers.id", true), std::pair(u"customers.name", false)}) {
        // A query of its own for each field keeps the sort field of the first round out of the
        // second answer.
        DBDatabaseQuery query(report.database);
        ASSERT_EQ(report.fill(query), success);
        ASSERT_EQ(query.addSortField(report.report.databaseField(name), QESortOrder::ascending), success);
        EXPECT_EQ(*report.database.checkCapability(DBCapability::pushDownSorting, {&query}), isSorted);
    }
}

// Reads one record buffer by hand, row after row, to see what lands in the buffer itself and what
// has to be fetched separately.
TEST(Rowset, readsLongValues)
{
    // The rows cover the edges: blanks at the end, nulls and a text in a number column, the
    // longest text that fits its slot, and one that is a character too long. The precision in
    // printf repeats the character, so '%.255c ' makes 255 of them and a blank.
    DataFile file("create table t (text text, memo clob, data blob, amount real);"
                  "insert into t values ('short  ', 'memo  ', x'0102', 0.57), (null, null, null, 'no number'),"
                  "(printf('%.255c ', 'a'), printf('%.70000c', 'm'), null, 1), (printf('%.256c', 'b'), '', null, 1)");
    DataReport report;
    report.add(file.getConnectionText(), {.location = u"t"});
    report.show({u"t.text", u"t.memo", u"t.data", u"t.amount"});
    std::vector<RDFieldDefinition*> shown = report.getShownFields();
    // Each place holds a field, its byte offset in the record and its column. The amount takes
    // bytes 0 to 7 as a double, memo and blob 4 bytes each at 8 and 12, and the text starts at 16.
    const DBFieldPlace places[] = {{shown[0], 16, 0}, {shown[1], 8, 1}, {shown[2], 12, 2}, {shown[3], 0, 3}};
    // The 512 bytes for the text are 256 UTF-16 units, one more than the 255 characters that fit.
    // The alignment is for the double at the start.
    alignas(8) std::byte record[16 + 512];
    DBDatabaseQuery query(report.database);
    ASSERT_EQ(report.fill(query), success);
    DBRowset rowset(report.database);
    ASSERT_EQ(query.execute(places, record, rowset, {}), success);
    DBBoundFields fields = rowset.bindFieldColumns(places, record);

    std::uint8_t present = 0;
    std::vector<DBLongText> longTexts;
    auto slotText = [&] { return readText(std::span(record).subspan(16)); };
    auto next = [&] {
        ASSERT_EQ(rowset.moveNext(), success);
        fields.readFieldValues(&present, &longTexts);
    };
    // After execute the first row is current already, so it is read without moving on.
    fields.readFieldValues(&present, &longTexts);
    EXPECT_EQ(present, 0b1111);
    // The stored text ends with two blanks, which are cut off. The same goes for the memo.
    EXPECT_EQ(slotText(), u"short");
    EXPECT_EQ(fields.readMemoValue(1), u"memo");
    EXPECT_EQ(fields.readBlobValue(2).size(), 2U);
    EXPECT_EQ(readValue<double>(record), 57.0);
    next();
    // Bits 0 and 3 are clear, for the null text and for "no number", which is no amount. Bits 1
    // and 2 stay set although memo and blob are null, so a null memo shows itself first when it is
    // read.
    EXPECT_EQ(present, 0b0110);
    EXPECT_EQ(slotText(), u"");
    EXPECT_FALSE(fields.readMemoValue(1));
    next();
    // The stored text has 256 characters with its blank. Without the blank it just fits, and
    // nothing goes to longTexts.
    EXPECT_EQ(slotText().getCharCount(), 255);
    EXPECT_TRUE(longTexts.empty());
    EXPECT_EQ(fields.readMemoValue(1)->getCharCount(), 70000);
    next();
    // One character more than the slot takes, so the whole text is handed over in longTexts.
    ASSERT_EQ(longTexts.size(), 1U);
    EXPECT_EQ(longTexts[0].text, std::u16string(256, u'b'));
    // The slot begins at byte 16, so this looks two bytes into it. For a text that went to
    // longTexts it holds -1 there.
    EXPECT_EQ(readValue<std::int32_t>(std::span(record).subspan(18)), -1);
}

TEST(Rowset, readsAWideTable)
{
    // Column i is named c followed by i and has i as its default, so a single row of defaults
    // tells which column each value came from.
    constexpr std::uint32_t count = 1500;
    std::string columns;
    for (std::uint32_t i = 0; i < count; ++i)
        columns += (i > 0 ? ", c" : "c") + std::to_string(i) + " int4 default " + std::to_string(i);
    DataFile file(("create table t (" + columns + "); insert into t default values").c_str());
    DataReport report;
    DBDatabaseTable& table = report.add(file.getConnectionText(), {.location = u"t"});
    DBDatabaseQuery query(report.database);
    ASSERT_EQ(query.open(), success);
    std::vector<DBFieldPlace> places;
    for (std::uint32_t i = 0; i < count; ++i) {
        // Places are 8 bytes apart, the size of a double, so field i ends up in record[i].
        places.push_back({&report.report.databaseField(table.getFieldAt(i)->getFormulaName()), i * 8, i});
        ASSERT_EQ(query.addResultField(*places.back().field), success);
    }
    std::vector<double> record(count);
    auto* bytes = reinterpret_cast<std::byte*>(record.data());
    DBRowset rowset(report.database);
    ASSERT_EQ(query.execute(places, bytes, rowset, {}), success);
    rowset.bindFieldColumns(places, bytes).readFieldValues(nullptr);
    // The amounts are in hundredths, so column 7 must give 700.
    for (std::uint32_t i = 0; i < count; ++i)
        EXPECT_EQ(record[i], i * 100.0);
}

TEST(Rowset, convertsDateTimes)
{
    DataFile file("create table t (at datetime); insert into t values ('2024-01-31 13:05:59.25')");
    DataReport report;
    report.add(file.getConnectionText(), {.location = u"t"});
    report.show({u"t.at"});
    // The same stored value is read as text with its time, then as a bare date.
    for (auto [conversion, text] : {std::pair(vxConvertDateTimeToString, "2024/01/31 13:05:59.25"),
             std::pair(vxConvertDateTimeToDate, "2024-01-31")}) {
        report.report.definition.options.convertDateTimeType = conversion;
        DBVerifyResult result;
        // The new option takes effect through verify, which finds that the field has changed. So
        // it must run after the option is set and before the rows are read.
        ASSERT_EQ(report.database.verify({}, result), success);
        EXPECT_EQ(result.differences, vxTDFieldOtherChanges);
        EXPECT_EQ(report.rows(), text);
    }
}

TEST(DatabaseQuery, showsTheDriversMessageAndCanBeCancelled)
{
    // The recursion starts at 1 and counts up until it meets 0, so in practice the view slow has
    // no end. The table itself reads at once, which the first run shows.
    DataFile file(
        "create table t (n int); insert into t values (1); create view slow as with recursive c(x) as "
        "(select n from t union all select x + 1 from c where x <> 0) select n, (select max(x) from c) + 0 m from t");
    DataReport report;
    report.add(file.getConnectionText(), {.location = u"t"});
    report.show({u"t.n"});
    EXPECT_EQ(report.rows({}, {.isAsynchronous = true}), "1");

    // The condition pulls the endless view into the query, so from here on a run can end by being
    // cancelled.
    report.database.sqlOverrides.where = {.isSet = true, .text = u"n < (select m from slow)"};
    // One request is enough, whether it comes before the statement or while it runs.
    for (bool isAsynchronous : {false, true}) {
        for (int delay : {0, 30}) {
            // Declared outside the function, since the thread has to go on while the statement
            // runs. At the end of the round it is joined, before the next one starts.
            std::jthread canceller;
            auto cancelSoon = [&](DBDatabaseQuery&) {
                canceller = std::jthread([&] {
                    std::this_thread::sleep_for(std::chrono::milliseconds(delay));
                    report.database.requestCancel();
                });
                // Waiting for the thread makes sure that the request comes before the statement.
                // With 30 ms it is meant to come while the statement runs.
                if (delay == 0)
                    canceller.join();
                return success;
            };
            EXPECT_THAT(
                report.rows(cancelSoon, {.isAsynchronous = isAsynchronous}), testing::StartsWith("User cancelled."));
        }
    }

    // The earlier requests must be used up by now, or these runs would end as cancelled. An
    // unknown column leads to advice, an unknown function to the driver's own words.
    report.database.sqlOverrides.where.text = u"missing = 1";
    EXPECT_THAT(report.rows(), testing::HasSubstr("Use Verify Database"));
    report.database.sqlOverrides.where.text = u"missing(1)";
    EXPECT_THAT(report.rows(), testing::HasSubstr("Database Connector Error: 'no such function: missing"));
}

// Keywords count at the outer level alone, not in brackets, quotes or comments, after a dot, or in
// "is distinct from". HAVING goes with the grouping and LIMIT or FETCH with the order, even if
// there is no ORDER BY. Before a UNION the clauses stay in the FROM part, since they belong to one
// select and not to the whole.
TEST(SQLStatement, isSplitAtItsOwnKeywords)
{
    const struct {
        const char16_t* statement;
        const char16_t* parts;
    } cases[] = {
        {u"select a from t", u"a|t|||"},
        {u"SELECT a\r\nFROM t\nWHERE b\tGROUP\nBY c ORDER BY d\r\n\r\n", u"a|t|b|c|d"},
        {u"select (select 1 from u where x) from t where a in (select b from v order by b) order by a;",
            u"(select 1 from u where x)|t|a in (select b from v order by b)||a"},
        {u"select ' from (', \" where \" from t -- order by x\n where /* ) */ t.order is distinct from 'ß'",
            u"' from (', \" where \"|t|t.order is distinct from 'ß'||"},
        {u"select a from t limit 3", u"a|t|||limit 3"},
        {u"select a from t where offset > 5 order by b limit 3", u"a|t|offset > 5||b limit 3"},
        {u"select a from t where b having c fetch first 3 rows only", u"a|t|b|having c|fetch first 3 rows only"},
        {u"select a from t where b union select a from u group by c order by 1",
            u"a|t where b union select a from u group by c|||1"},
        {u"", u"||||"},
    };
    for (const auto& [statement, expected] : cases) {
        SQLStatementParts parts = splitSQLStatement(statement);
        // Four bars are always present, so an empty part shows as two bars in a row.
        KTString joined = parts.selectList + u"|" + parts.fromClause + u"|" + parts.whereClause + u"|"
            + parts.groupByClause + u"|" + parts.orderByClause;
        EXPECT_EQ(joined.toUtf8(), KTString(expected).toUtf8());
    }
    // With backslash escapes the text is O'B. Without them it would end after the backslash, the
    // last quote would open another text, and the ORDER BY would vanish in it.
    const QEDialect ofMariaDb {.hasBackslashEscapes = true};
    EXPECT_EQ(
        splitSQLStatement(u"select a from t where b = 'O\\'B' order by c", ofMariaDb).whereClause, u"b = 'O\\'B'");
}

TEST(SQLStatement, namesWhatWouldHaveNoEffect)
{
    // The statement that the edited ones are held against. Names match without quotes, table or
    // case, so sum(b) counts as its SUM("t"."b").
    const SQLStatementParts own =
        splitSQLStatement(u"SELECT \"t\".\"a\", SUM(\"t\".\"b\") FROM t GROUP BY \"t\".\"a\"");
    // Plain columns, stars, DISTINCT and LIMIT pass, while an expression has to match one of the
    // statement's own. An alias spoils that match: "sum(b) total" is lost and "sum(b)" is not.
    const std::pair<const char16_t*, const char16_t*> cases[] = {
        {u"select distinct t.c as d, *, t.*, sum(b) total from u group by A order by a limit 1", u"sum(b) total"},
        {u"select distinct t.c as d, *, t.*, sum(b) from u group by A order by a limit 1", u""},
        {u"select all a from t", u""},
        {u"select top 5 a from t", u"top 5 a"},
        {u"select upper(a), b from t", u"upper(a)"},
        {u"select a from t group by a, b", u"GROUP BY a, b"},
        {u"select a from t having max(b) > 1", u"having max(b) > 1"},
        {u"with t as (select 1 a) select a from t", u"with t as (select 1 a)"},
        {u"select a from t; drop table t", u"drop table t"},
        {u"select a from t union select a from u", u""},
        {u"insert into t", u"insert into t"},
    };
    for (const auto& [edited, lost] : cases)
        EXPECT_EQ(findLostPart(splitSQLStatement(edited), own, {}), lost) << KTString(edited).toUtf8();
    // It would select the records of one table alone.
    EXPECT_EQ(findLostPart(splitSQLStatement(u"select a from t where a = 1 union select a from u"),
                  splitSQLStatement(u"select a from t where a = 1"), {}),
        u"union");
}

TEST(SQLStatement, namesColumns)
{
    // A name that belongs to a subquery is left out. In the fifth case o is an alias and c a table
    // inside, so o.day and c.d go. But orders.c stays: the inner orders is called o, so orders
    // must mean the outer one.
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"'Orders.Amount'||City||cast(Amount as text)", "City Amount "},
        {u"\"Customers\".\"City\" + main.customers.[Order Date]", "Customers.City customers.Order Date "},
        {u"MAX(`Order Date`) -- Orders.Nothing", "Order Date "},
        {u"Amount::integer + 2 * date(x.day)", "Amount x.day "},
        {u"(select max(o.day) from orders o, \"b\".c where o.c = orders.c and c.d = e.f)", "b.c orders.c e.f "},
        {u"'it''s", ""},
    };
    for (const auto& [expression, expected] : cases) {
        // The search also returns SQL words and names from a FROM list. They are dropped here, to
        // keep the expected texts short.
        static constexpr std::string_view keywords[] = {"select", "from", "where", "and", "orders", "o", "as"};
        std::string names;
        for (const DBSQLName& name : findNamesInSQL(expression, {})) {
            if (std::ranges::find(keywords, name.column.toUtf8()) == std::end(keywords))
                names += (name.table.isEmpty() ? "" : name.table.toUtf8() + ".") + name.column.toUtf8() + " ";
        }
        EXPECT_EQ(names, expected);
    }
}

TEST(SQLStatement, keepsTheConditionsThatAHostHasAdded)
{
    // Each case holds the edited condition, the generated one and what the host added. The
    // generated text is matched as a whole, so "a = 1 OR a = 2" is found before an AND. An AND in
    // BETWEEN or CASE does not part conditions, "a > 50" is no "a > 5" with a rest, and with XOR
    // the c belongs to its right side.
    const std::array<const char16_t*, 3> cases[] = {
        {u"a > 5", u"a > 5", u""},
        {u"a > 5 AND b <> 6", u"a > 5", u"b <> 6"},
        {u"b <> 6 and (a > 5)", u"a > 5", u"b <> 6"},
        {u"a = 1 OR a = 2 AND b <> 6", u"a = 1 OR a = 2", u"b <> 6"},
        {u"a BETWEEN 1 AND 5 AND b BETWEEN 2 AND 3", u"a BETWEEN 1 AND 5", u"b BETWEEN 2 AND 3"},
        {u"a > 5 AND c = 1 AND case when a > 5 and b then 1 end = 1", u"a > 5 AND c = 1",
            u"case when a > 5 and b then 1 end = 1"},
        {u"a > 50", u"a > 5", u"a > 50"},
        {u"b = 1 or b = 2", u"", u"b = 1 or b = 2"},
        {u"b = 1 xor b = 2 and c", u"c", u"b = 1 xor b = 2 and c"},
    };
    for (const auto& [edited, generated, added] : cases)
        EXPECT_EQ(findAddedConditions(edited, generated, {}), added) << KTString(edited).toUtf8();
    const QEDialect ofMariaDb {.syntax = QEDialect::Syntax::ofMySQL};
    // && parts conditions as AND does. || has to join texts here, since as an OR it would not let
    // b be taken out.
    EXPECT_EQ(findAddedConditions(u"b && a || 'x' = 'yx'", u"b", ofMariaDb), u"a || 'x' = 'yx'");
}

TEST(SQLStatement, findsTheConditionThatAHostHasLoosened)
{
    // The result names the generated condition that the edited text no longer guarantees. "a > 2"
    // lets 3 through, which "a > 5" does not, but "a > 10.5" is stricter and passes. A condition
    // in addedBefore came from the host, who may drop it or change it.
    struct {
        const char16_t* edited;
        const char16_t* generated;
        const char16_t* loose;
        const char16_t* addedBefore = u"";
    } const cases[] = {
        {u"", u"a > 5", u""}, // The clause is the report's own again.
        {u"b < 1 and (a > 5)", u"a > 5", u""},
        {u"a > 2", u"a > 5", u"a > 5"},
        {u"a > 10.5", u"a > 5", u""},
        {u"a >= 5", u"a > 5", u"a > 5"},
        {u"a <= -7", u"a <= -5", u""},
        {u"a <= 7", u"a <= -5", u"a <= -5"},
        {u"b > 50", u"a > 5", u"a > 5"},
        {u"day(a) >= day('2026-02-01') and c", u"day(a) >= day('2026-01-01') and c", u""},
        {u"day(a) >= day('2025-12-31') and c", u"day(a) >= day('2026-01-01') and c", u"day(a) >= day('2026-01-01')"},
        {u"a = 'y'", u"a = 'x'", u"a = 'x'"},
        {u"a > 'y'", u"a > 'x'", u"a > 'x'"}, // Only the database knows its order.
        {u"a > 5 or b = 1", u"a > 5", u"a > 5"},
        {u"a > 5 and b = 2 or b = 1", u"a > 5 and b = 2", u"a > 5"},
        {u"a = 1 or a = 2 and b", u"a = 1 or a = 2", u""},
        {u"a = 1 or a = 2 or a = 3", u"a = 1 or a = 2", u"a = 1 or a = 2"},
        {u"c", u"c and a = 1", u"", u"a = 1"},
        {u"a = 1", u"c and a = 1", u"c", u"a = 1"},
        {u"c", u"c and (a = 1 or a = 2)", u"", u"a = 1 or a = 2"},
        {u"a = 3", u"a = 1 or a = 2", u"", u"a = 1 or a = 2"},
    };
    for (const auto& [edited, generated, loose, addedBefore] : cases)
        EXPECT_EQ(findLooseCondition(edited, generated, addedBefore, {}), loose) << KTString(edited).toUtf8();
}

TEST(SQLStatement, keepsTheParametersOfACommand)
{
    // The four texts are the command, the command as shown with values, the host's edit of that,
    // and the command to expect. A value left alone turns back into its parameter, even a whole
    // list like (1, 2). Where 7.25 became 8 the new value stays and {?p} is gone.
    const std::array<const char16_t*, 4> cases[] = {
        {u"select a from t where b > {?p}", u"select a from t where b > 7.25", u"select a, c from t where b > 7.25",
            u"select a, c from t where b > {?p}"},
        {u"select a from t where b > {?p} and c = '{?q}' order by a",
            u"select a from t where b > 7.25 and c = 'x' order by a",
            u"select a from t where b > 8 and c = 'x' and d order by a desc",
            u"select a from t where b > 8 and c = '{?q}' and d order by a desc"},
        {u"select a from t where b in {?p}", u"select a from t where b in (1, 2)",
            u"select a from u where b in (1, 2);", u"select a from u where b in {?p};"},
    };
    for (const auto& [command, shown, edited, expected] : cases)
        EXPECT_EQ(takeEditOfCommand(command, shown, edited, {})->toUtf8(), KTString(expected).toUtf8());
}

TEST(SQLStatement, runsAsTheHostEditedIt)
{
    onEachDatabase([](const KTString& customers, const KTString& orders) {
        DataReport report;
        report.add(customers, {.location = u"customers"});
        report.add(orders, {.location = u"orders"});
        report.link(u"customers.id", u"orders.customer");
        report.show({u"orders.amount"});
        DBDatabaseQuery query(report.database);
        ASSERT_EQ(report.fill(query), success);
        // The test adds its own WHERE to this text, so the generated statement must not have one.
        KTString generated = query.getSQLStatements()->at(0);

        // The condition brings in a table that no field needs.
        ASSERT_EQ(
            report.database.compareSQLStatements(generated + u"\nwhere customers.name = 'Ada'", generated), success);
        EXPECT_FALSE(report.database.sqlOverrides.from.isSet);
        // Within one database the link brings in customers, and the order of 5, which has no
        // customer, drops out. One statement cannot reach into two databases, so there an error is
        // expected.
        if (customers == orders)
            EXPECT_EQ(report.rows(), "0.57|20");
        else
            EXPECT_THAT(report.rows(), testing::HasSubstr("An edited SQL query needs"));
        EXPECT_FALSE(*report.database.checkCapability(DBCapability::pushDownSorting));
    });
}

// Builds a query with a join, a sum, a group and a parameter, then uses it in a report like a
// table named Query.
TEST(StoredQuery, runsAsAProcedure)
{
    ShopFile file;
    DataReport report;
    DBConnectionInfo root = report.connect(file.getConnectionText());
    QERef<QETable> customers = root.getConnection().findTable(u"customers").take();
    QERef<QETable> orders = root.getConnection().findTable(u"orders").take();
    // The parameter is created on the table, and the selection below refers to it, so another
    // value changes the result without a new query.
    QEParameter& least = orders->addParameter(u"least", QEType::number);
    least.setValue(0.0);
    QEQueryDefinition definition {.tables = {customers, orders}};
    QEQuery& query = *definition.query;
    query.addLink(plat::makeObject<QETableLink>(customers->findField(u"id"), orders->findField(u"customer")));
    query.addResultField(customers->findField(u"name"));
    query.addResultField(plat::makeObject<QESummary>(QEAggregate::sum, orders->findField(u"amount")));
    query.addGroupField(customers->findField(u"name"));
    query.setSelection(
        plat::makeObject<QESelection>(orders->findField(u"amount"), QEComparison::greater, QEVariantOf(least)));

    DBConnectionInfo connection = report.database.makeConnectionInfo();
    ASSERT_EQ(connection.setUpQueryConnection(definition), success);
    ASSERT_EQ(report.database.addConnectionTables(connection), success);
    report.show({u"Query.name", u"Query.amount"});
    // All amounts are above 0, so Ada's sum is 0.57 + 20.
    EXPECT_EQ(report.rows(), "Ada 20.57");
    EXPECT_EQ(report.rows([&](DBDatabaseQuery& run) {
        DSPromptingVarValue value(report.report.fieldManager.findPromptingVarFieldByName(u"least"));
        // 100 hundredths are 1.00, which shuts out the order of 0.57 for this run.
        value.setValue(toValueBytes(100.0));
        return run.setParameterValue(value);
    }),
        "Ada 20");
    EXPECT_EQ(report.database.logon.getTableLogOnInfo(0)->names.server.toUtf8(), file.getPath());
    connection.setAttributeValue(u"Server", u"elsewhere");
    EXPECT_EQ(report.database.logon.getTableLogOnInfo(0)->names.server, u"elsewhere")
        << "where a password would be sent";

    KTString text = connection.getConnection().getQueryDefinition();
    // Cuts the text at 0, 26, 52 and so on, always short of its full length. Every such piece must
    // be refused.
    for (std::int32_t length = 0; length < text.getCharCount(); length += 26)
        EXPECT_TRUE(QEQueryDefinition::fromText(text.left(length), report.database.getEngineRoot()).failed());
}

TEST(DataBrowser, findsTheFirstPicture)
{
    // The blobs are a null, a single byte and a value of 35 bytes, so the size alone tells that
    // the search went on to the third row.
    DataFile file("create table t (data blob, name text); insert into t values (null, 'a'), (x'00', 'a'),"
                  "(x'47494638396101000100800000000000ffffff2c00000000010001000002024401003b', 'b')");
    DataReport report;
    report.add(file.getConnectionText(), {.location = u"t"});
    RDFieldDefinition& name = report.report.databaseField(u"t.name");
    EXPECT_EQ(findSamplePicture(report.database, report.report.databaseField(u"t.data")).size(), 35U);
    EXPECT_TRUE(findSamplePicture(report.database, name).empty());

    DBDataBrowser browser(report.database, {.isDistinct = true});
    ASSERT_EQ(browser.addField(name), success);
    ASSERT_EQ(browser.open(), success);
    KTString names;
    // Unlike a rowset after execute, the browser must fetch before the first value can be read.
    // The name a is stored twice and comes once, as the browser is distinct.
    while (*browser.fetchNext())
        names += readText(browser.getValue(0));
    EXPECT_EQ(names, u"ab");
}

TEST(DataBrowser, canBeCancelled)
{
    DataFile file("create table t (n int); insert into t values (0); create view endless as with recursive c(x) as "
                  "(select n from t union all select x + 1 from c where x <> 0) select max(x) m from c");
    DataReport report;
    report.add(file.getConnectionText(), {.location = u"endless"});
    // With 0 in the table the recursion stops at once, so the view could be added. From now on it
    // starts at 1 and does not end.
    file.run("update t set n = 1");
    DBDataBrowser browser(report.database, {.isDistinct = true});
    ASSERT_EQ(browser.addField(report.report.databaseField(u"endless.m")), success);
    // The thread is declared last and therefore stopped and joined first, while the browser and
    // the report it uses still exist.
    const std::jthread canceller([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) { // Opening it clears a request that comes too early.
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            report.database.requestCancel();
        }
    });
    EXPECT_EQ(browser.open(), codes::userCancelled);
}

TEST(DataBrowser, readsNothingForAJobThatWasCancelledBefore)
{
    DataFile file("create table t (n int)");
    DataReport report;
    report.add(file.getConnectionText(), {.location = u"t"});
    // No request is made here. The flag of the job, set before the browser opens, must be enough.
    report.ownDocument.isJobCancelled = true;
    DBDataBrowser browser(report.database, {});
    ASSERT_EQ(browser.addField(report.report.databaseField(u"t.n")), success);
    EXPECT_EQ(browser.open(), codes::userCancelled);
}

// Looks up names without regard to case and checks from the query plan that the database used the
// index instead of reading the whole table.
TEST(DatabaseQuery, findsEverySpellingThroughAnIndex)
{
    DataFile file("create table t (n int, name varchar(40)); create index byName on t (name); insert into t values "
                  "(1, 'Strasse 1'), (2, 'STRASSE 1  '), (3, 'sTrAsSe 1'), (4, 'Straße 1'), (5, 'Strasse 10'), "
                  "(6, 'Müller'), (7, 'MÜLLER'), (8, 'aİ'), (9, 'A long name of many words'), (10, 'Strasse 2')");
    DataReport report;
    report.add(file.getConnectionText(), {.location = u"t"});
    report.show({u"t.n"});
    // An equal value ignores case and blanks at the end and takes ß for ss, but must not reach
    // "Strasse 10". As a beginning it does reach that row, while the spelling with ß stays out.
    const struct {
        const char16_t* value;
        const char* rows;
        QEComparison comparison = QEComparison::equal;
    } cases[] = {
        {u"Strasse 1", "1|2|3|4"},
        {u"straße 1", "1|2|3|4"},
        {u"müller", "6|7"},
        {u"Ai\u0307", "8"},
        {u"AI", "8"},
        {u"A long name of many WORDS", "9"},
        {u"strasse 1", "1|2|3|5", QEComparison::startsWith},
    };
    for (const auto& [value, rows, comparison] : cases) {
        const auto select = [&](DBDatabaseQuery& query) {
            TRY(query.setSelectionFilter(plat::makeObject<QESelection>(
                TRY(report.database.getEngineField(report.report.databaseField(u"t.name"))), comparison, value)));
            // This must be set before the statement is asked for, so that the plan belongs to the
            // text with the search that ignores case.
            query.getEngineQuery()->getOptions().textCase = KTCase::ignore;
            QEDatabase& database =
                report.database.logon.getFirstTableConnectionInfo()->getConnection().getSession()->getDatabase();
            auto plan = database.prepare(KTString(u"EXPLAIN QUERY PLAN ") + TRY(query.getSQLStatements()).at(0)).take();
            QEBlock block;
            EXPECT_TRUE(plan->execute({}).succeeded() && plan->fetch(block).succeeded());
            // The last column of the plan holds its description, which names the index if one is
            // used.
            EXPECT_THAT(block.columns.back().at<std::string_view>(0), testing::HasSubstr("INDEX"));
            return success;
        };
        EXPECT_EQ(report.rows(select, {.isCaseInsensitive = true}), rows) << KTString(value).toUtf8();
    }
}
