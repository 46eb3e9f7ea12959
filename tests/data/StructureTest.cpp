/*
 * Changes the structure of small shop reports and checks what is left of them: tables are added,
 * renamed or removed, moved to other files, a server or a data object, and verified against a
 * database that has changed. Several tests compare the text of describe() before and after a step
 * and then the rows of the query, so both the definition and the fetched data count. The last
 * tests leave the report's own query aside and check how links are ordered and proposed.
 */
#include "components/query/FailingDriver.h"
#include "components/query/HostObject.h"
#include "data/ServerShop.h"
#include "data/connections/DBThreadState.h"
#include "data/tables/DBFieldMapping.h"
#include "data/tables/DBSmartLink.h"
#include "platform/threads/ServerWait.h"

using Force = DBDatabaseDefinition::Force;

// The shop with two fields and a formula on a third.
template <typename Host = TestHost>
struct ShopReport : DataReport<Host> {
    explicit ShopReport(const KTString& connection)
    {
        this->addShop(connection);
        this->report.formula(u"place", u"{orders.city} + {customers.city}");
        this->show({u"customers.name", u"orders.amount", u"@place"});
    }
    // Puts tables, links, shown fields and the formula text into one string. A step that failed
    // must leave this string as it was, which is how the tests notice a change made halfway.
    std::string describe()
    {
        KTString text = this->database.dump();
        for (const RDFieldDefinition* field : this->getShownFields())
            text += field->getFormulaName() + u" ";
        return (text + this->report.fieldManager.findFormulaFieldByName(u"place")->getFormulaText()).toUtf8();
    }
};

// Bob and Cy are missing because the link to orders drops customers without one. With orders out
// of the query the rows become Ada|Bob|Cy.
static constexpr char shopRows[] = "Ada 0.57|Ada 20";

TEST(Tables, getFreeAliasesAndCanBeRenamedAndRemoved)
{
    ShopFile file;
    file.run("create table \"order lines\" (n int)");
    ShopReport report(file.getConnectionText());
    DBDatabaseDefinition& database = report.database;
    DBTableRequest all = fillFileTableAddInfo(KTString::fromUtf8(file.getPath()), {});
    report.add(all.connectBuffer, all.info);
    // The file's tables are added to a report that has customers and orders at 0 and 1 already, so
    // the second customers gets a suffix, and the blank in "order lines" becomes an underscore.
    EXPECT_EQ(database.getTableName(2) + u" " + database.getTableName(3), u"customers_1 order_lines");
    EXPECT_EQ(database.findTable(u" ORDERS_1 "), database.getTable(4));
    EXPECT_EQ(database.addTable({}, file.getConnectionText(), {.location = u"none"}).code(), codes::tableNotFound);

    // Aliases are compared without case, so Customers collides with customers. Two lines on,
    // ORDERS with a trailing blank matches just the table itself and is accepted.
    EXPECT_EQ(database.renameTable(u"orders", u"Customers"), codes::aliasInUse);
    EXPECT_EQ(database.renameTable(u"orders", u"a.b"), codes::invalidDatabaseArgument);
    EXPECT_EQ(database.renameTable(u"orders", u"ORDERS "), success);
    EXPECT_EQ(database.renameTable(u"orders", u"sales"), success);
    EXPECT_TRUE(report.describe().ends_with("sales.amount {sales.city} + {customers.city}")) << report.describe();
    EXPECT_EQ(report.rows(), shopRows);

    report.report.databaseField(u"orders_1.id"); // known, but not used
    EXPECT_EQ(database.removeTable(u"orders_1", Force::no), success);
    EXPECT_EQ(database.removeTable(u"sales", Force::no), codes::tableInUse);
    EXPECT_EQ(database.removeTable(u"sales", Force::yes), success);
    EXPECT_TRUE(database.getLinks().empty());
    EXPECT_EQ(report.rows(), "Ada|Bob|Cy");
}

TEST(Tables, areNotAddedOnceTheCallOfTheHostWasCancelled)
{
    const ShopFile file;
    DataReport report;
    auto add = [&] { return report.database.addTable({}, file.getConnectionText(), {.location = u"orders"}).code(); };
    plat::HostCall::begin(&report);
    // The limit belongs to the host call that is open at the time. After end() the same request
    // succeeds, so the refusal left nothing behind that would block it.
    plat::HostCall::limitWaits(plat::currentThreadId(), &report, plat::patienceAfterCancel);
    EXPECT_EQ(add(), codes::userCancelled);
    plat::HostCall::end();
    EXPECT_EQ(add(), success);
}

TEST(Tables, areRemovedWithThoseBelowThemOrNotAtAll)
{
    DataFile file(
        R"(create table a (n int); create table "a/b" (n int); create table "a/b/c" (n int); create table ab (n int))");
    DataReport report;
    report.add(file.getConnectionText(), {.allTables = true});
    DBDatabaseTable& first = *report.database.getTable(0);
    EXPECT_EQ(report.database.getTable(1)->findParentTable(DBDatabaseTable::Relation::any), nullptr);
    // Until now the slashes in the names meant nothing. Under this driver name they make levels:
    // a/b lies directly below a, a/b/c one level deeper, and ab is no relative because it lacks
    // the slash.
    first.getConnectionInfo().setDllName(u"tree");
    EXPECT_EQ(first.getChildTables(DBDatabaseTable::Relation::direct).size(), 1U);
    report.show({u"a.n"});
    EXPECT_EQ(report.database.removeTable(u"a", Force::no), codes::tableInUse);
    EXPECT_EQ(report.database.getNTables(), 4U);
    EXPECT_EQ(report.database.removeTable(u"a", Force::yes), success);
    EXPECT_EQ(report.database.dump(), u"ab = ab (n)\n");
}

TEST(Relocation, movesAReportToAServer)
{
    ShopFile file;
    for (bool asWholeConnection : {false, true}) {
        ShopReport report(file.getConnectionText());
        // A command table moves along with the two real ones. Its constant 7 ends both rows, which
        // shows that the command still runs after the move.
        report.add(file.getConnectionText(),
            {.kind = QETableKind::command, .location = u"c", .commandText = u"select 7 as n"});
        report.show({u"c.n"});
        DBConnectionInfo server = report.connect(getServerShop());
        if (asWholeConnection)
            EXPECT_TRUE(
                report.database.replaceConnection(*report.database.logon.getFirstTableConnectionInfo(), server, {})
                    ->allMoved);
        else
            ASSERT_EQ(report.database.relocateTable({}, {}, server), success);
        EXPECT_FALSE(report.database.logon.usesSeveralConnections());
        EXPECT_EQ(report.database.getTable(1)->getQualifiedName(), u"public.orders");
        EXPECT_EQ(report.rows(), "Ada 0.57 7|Ada 20 7");
    }
}

TEST(Relocation, ofSingleTablesEndsOnOneConnection)
{
    ShopFile file;
    ShopFile other;
    // The amounts of 1 tell later which file the rows came from, and the new table name makes a
    // move by name fail for orders.
    other.run("update orders set amount = 1; alter table orders rename to sales");
    ShopReport report(file.getConnectionText());
    std::string before = report.describe();
    EXPECT_EQ(report.database.relocateTable({}, {}, report.connect(other.getConnectionText())), codes::tableNotFound);
    // The other file has a customers table that could have moved, but the failure on orders must
    // keep that one in place as well.
    EXPECT_EQ(report.describe(), before);
    EXPECT_EQ(report.rows(), shopRows);

    EXPECT_EQ(
        report.database.setTableLocationWithConnectionString(u"orders", u"sales", other.getConnectionText()), success);
    EXPECT_TRUE(report.database.logon.usesSeveralConnections());
    EXPECT_EQ(
        report.database.setTableLocationWithConnectionString(u"customers", {}, other.getConnectionText()), success);
    EXPECT_FALSE(report.database.logon.usesSeveralConnections());
    EXPECT_EQ(report.rows(), "Ada 1|Ada 1");
}

TEST(Relocation, byPositionMayExchangeNamesAndReachesSubreports)
{
    ShopFile file;
    // The view has the columns id, city, name, where city holds the names. Matching by position
    // sends the second field, customers.name, to city and the third, customers.city, to name; the
    // formula follows, and the rows stay as they were.
    file.run("create view turned as select id, name as city, city as name from customers");
    ShopReport report(file.getConnectionText());
    RDReportDocument& child = *report.ownDocument.createSubreport(u"Sub").take();
    report.report.addSubreport(report.report.reportFooter(), child);
    DataBuilder subreport(child);
    subreport.add(file.getConnectionText(), {.location = u"customers"});
    subreport.show({u"customers.name"});

    DBDatabaseTable& customers = *report.database.getTable(0);
    QERef<QETable> turned = customers.getConnectionInfo().findTable(u"turned").take();
    ASSERT_EQ(
        report.database.setTableLocation(customers, *turned, {.toSubreports = true, .byPosition = true}), success);
    EXPECT_TRUE(report.describe().ends_with("customers.city orders.amount {orders.city} + {customers.name}"))
        << report.describe();
    EXPECT_EQ(report.rows(), shopRows);
    EXPECT_EQ(subreport.database.dump(), u"customers = turned (id, city, name)\n");

    // Unlike the move, the renaming stays in the main report. The subreport keeps its alias and
    // still shows the names through city.
    ASSERT_EQ(report.database.renameTable(u"customers", u"people"), success);
    EXPECT_EQ(subreport.database.getTableName(0), u"customers");
    EXPECT_EQ(subreport.rows(), "Ada|Bob|Cy");
}

TEST(Relocation, takesTheRowsOfADataObjectByName)
{
    using Arguments = const plat::DispatchArguments&;
    KTString name = u"Dee";
    bool isAtEnd = false;
    auto field = [](std::u16string_view title, std::int32_t type, HostObject::Member value) {
        return objectOf({{u"Name", [=](Arguments) { return title; }}, {u"Type", [=](Arguments) { return type; }},
            {u"Value", value}});
    };
    const plat::Variant fields[] = {field(u"name", plat::vt::bstr, [&](Arguments) { return name; }),
        field(u"id", plat::vt::i4, [](Arguments) { return 9; })};
    plat::Variant list = objectOf({{u"Count", [](Arguments) { return 2; }},
        {u"Item", [&](Arguments passed) { return fields[*passed.values[0].getIf<std::int32_t>()]; }}});
    // A cursor of one row: MoveNext reaches the end at once and MoveFirst goes back to the row.
    // The lambdas hold references to the locals, so these must outlive all uses of the object.
    plat::Variant cursor = objectOf({{u"Fields", [&](Arguments) { return list; }},
        {u"EOF", [&](Arguments) { return isAtEnd; }}, {u"MoveNext", [&](Arguments) { return isAtEnd = true; }},
        {u"MoveFirst", [&](Arguments) { return isAtEnd = false; }}});
    plat::Ref<plat::IUnknown> object = cursor.getIf<plat::Ref<plat::IDispatch>>()->get();

    ShopFile file;
    ShopReport report(file.getConnectionText());
    EXPECT_EQ(report.database.setDataSource(2, object), codes::tableNotFound);
    ASSERT_EQ(report.database.setDataSource(0, object), success);
    // The object's one customer has id 9, so the order of 5, which finds no partner in the file's
    // own customers, is now the one that joins.
    EXPECT_EQ(report.rows(), "Dee 5");
    name = u"Eve"; // The host refills the same object.
    ASSERT_EQ(report.database.setDataSource(0, object), success);
    EXPECT_EQ(report.rows(), "Eve 5");
}

TEST(Relocation, convertsTheDriver)
{
    ShopFile file;
    ShopReport report(file.getConnectionText());
    EXPECT_EQ(report.database.convertDatabaseDriver(u"nonesuch"), codes::dataObjectInaccessible);
    auto lackMemory = []() -> KTCode { throw std::bad_alloc(); };
    EXPECT_THROW((void)report.database.convertDatabaseDriver(u"odbc", lackMemory), std::bad_alloc);
    EXPECT_EQ(report.rows(), shopRows);
    ASSERT_EQ(report.database.convertDatabaseDriver(u"ODBC - Sales"), success);
    // Conversion exchanges the driver, not the place of the data. The server's connection text has
    // to follow, and verify then adapts the tables to what is found there.
    report.database.logon.getFirstTableConnectionInfo()->setConnectBuffer(getServerShop());
    DBVerifyResult result;
    ASSERT_EQ(report.database.verify({}, result), success);
    EXPECT_EQ(report.rows(), shopRows);
}

TEST(Verification, followsTheDatabase)
{
    // Each case gives a change, the differences that a check must find and a text that the rows
    // must contain. Dropping amount and adding it again keeps the number of fields, so it counts
    // as another kind of change: with a default of 3 the rows become Ada 3|Ada 3.
    const struct {
        const char* change;
        std::uint32_t differences;
        const char* rows;
    } cases[] = {
        {"", 0, shopRows},
        {"alter table orders add note text", vxTDNumberFieldChanged, shopRows},
        {"create index i on orders (day)", vxTDIndexesChanged, shopRows},
        {"alter table orders drop amount", vxTDNumberFieldChanged, "no such column: orders.amount"},
        {"alter table orders drop amount; alter table orders add amount int4 default 3", vxTDFieldOtherChanges,
            "Ada 3|Ada 3"},
        {"alter table orders drop amount; alter table orders add amount date", vxTDFieldOtherChanges,
            "Ada null|Ada null"},
        {"drop table orders", vxTDDatabaseNotFound, "no such table: orders"},
    };
    for (const auto& [change, differences, rows] : cases) {
        SCOPED_TRACE(change);
        ShopFile file;
        ShopReport report(file.getConnectionText());
        std::string before = report.describe();
        file.run(change);
        DBVerifyResult checked;
        // With checkOnly the call succeeds and reports even a missing table through the
        // differences; without it the same table makes the call fail. Either way a missing table
        // leaves the report as it was.
        EXPECT_EQ(report.database.verify({.checkOnly = true}, checked), success);
        EXPECT_EQ(checked.differences, differences);
        EXPECT_EQ(report.describe(), before);
        DBVerifyResult result;
        const bool isGone = differences == vxTDDatabaseNotFound;
        EXPECT_EQ(report.database.verify({}, result), isGone ? codes::tableNotFound : success);
        EXPECT_TRUE(!isGone || report.describe() == before);
        // The formula's columns keep the table in the query.
        EXPECT_THAT(report.rows([&](DBDatabaseQuery& query) {
            return query.addUsedField(report.report.databaseField(u"orders.city"));
        }),
            testing::HasSubstr(rows));
    }
}

TEST(Verification, asksNothingAfterACancel)
{
    const ShopFile file;
    ShopReport report(file.getConnectionText());
    DBVerifyResult result;
    report.database.requestCancel();
    EXPECT_EQ(report.database.verify({}, result), codes::userCancelled);
    report.database.clearCancel();
    EXPECT_EQ(report.database.verify({}, result), success);
}

TEST(Verification, keepsAComputedColumnOfAnEmptyView)
{
    ShopFile file;
    file.run("create view doubled as select 2 * amount as twice from orders");
    DataReport report;
    report.add(file.getConnectionText(), {.location = u"doubled"});
    report.show({u"doubled.twice"});
    // The rows go away after the field was added, so its type was known once and must survive a
    // verification and a move that find no value to derive it from.
    file.run("delete from orders");
    DBVerifyResult result;
    ASSERT_EQ(report.database.verify({.isPrinting = true}, result), success);
    ASSERT_EQ(report.database.relocateTable({}, {}, report.connect(file.getConnectionText())), success);
    EXPECT_EQ(result.differences, 0U);
    ASSERT_EQ(report.getShownFields().size(), 1U);
    EXPECT_EQ(report.getShownFields()[0]->getValueType(), RDValueType::number);
}

struct MappingHost : TestHost, DBFieldMappingListener {
    const DataFile* file = nullptr; // to which others write meanwhile

    KTResult<std::optional<std::vector<std::int32_t>>> mapFields(
        const KTString& table, std::span<const DBDatabaseField> reportFields, std::span<const DBDatabaseField>) override
    {
        EXPECT_EQ(table, u"orders");
        // The write happens while verification waits for the answer. Customer 4 has no order, so
        // it does not show up in the joined rows.
        file->run("insert into customers values (4, 'Di', null)");
        std::vector<std::int32_t> indexes;
        // One index per report field, in their order: city goes to 2, now town, and customer to 1,
        // now buyer. The 99 answers for any further field.
        for (const DBDatabaseField& field : reportFields)
            indexes.push_back(field.getName() == u"city" ? 2 : field.getName() == u"customer" ? 1 : 99);
        return std::optional(indexes);
    }
};

TEST(Verification, letsTheHostMapRenamedColumns)
{
    ShopFile file;
    ShopReport<MappingHost> report(file.getConnectionText());
    report.database.fieldMappingType = vxEventFieldMapping;
    report.file = &file;
    file.run("alter table orders rename city to town; alter table orders rename customer to buyer");
    DBVerifyResult result;
    ASSERT_EQ(report.database.verify({}, result), success);
    EXPECT_TRUE(
        report.describe().ends_with("-> orders.buyer\ncustomers.name orders.amount {orders.town} + {customers.city}"))
        << report.describe();
    EXPECT_EQ(report.rows(), shopRows);
}

TEST(FieldMapping, matchesNamesAndTypes)
{
    using enum QEType;
    // Names match without regard to case, quotes and parentheses, but [] leaves nothing to match.
    // Types may differ among numbers, and memo may become string; string to memo and date to
    // dateTime are refused.
    const struct {
        const char16_t* oldName;
        QEType oldType;
        const char16_t* newName;
        QEType newType;
        bool isMapped;
    } cases[] = {
        {u"Name", string, u"NAME", string, true},
        {u"[Customer Name]", string, u"customer name", string, true},
        {u"`a`", int16, u"a", currency, true},
        {u"(expression)Total", number, u"expressionTotal", number, true},
        {u"[]", string, u"", string, false},
        {u"a", memo, u"a", string, true},
        {u"a", string, u"a", memo, false},
        {u"a", date, u"a", dateTime, false},
    };
    DataReport report;
    auto table = report.database.makeConnectionInfo().getConnection().makeCommandTable(u"t", {});
    for (const auto& [oldName, oldType, newName, newType, isMapped] : cases) {
        DBDatabaseField from(report.database, table->addField(oldName, oldType));
        DBDatabaseField to(report.database, table->addField(newName, newType));
        EXPECT_EQ(autoMapFields({&from, 1}, {&to, 1}).dropped.empty(), isMapped) << KTString(oldName).toUtf8();
    }
}

TEST(StructureChange, happensWhollyOrNotAtAll)
{
    ShopFile other;
    // Both columns are shown by the report, so a move to this file has to change the fields as
    // well as the tables.
    other.run("alter table orders drop amount; alter table customers drop name");
    using Change = std::function<KTCode(DataBuilder&, const DataFile&)>;
    const Change changes[] = {
        [&](DataBuilder& report, auto&) {
            return report.database.addTable({}, other.getConnectionText(), {.allTables = true}).code();
        },
        [&](DataBuilder& report, auto&) {
            return report.database.relocateTable({}, {}, report.connect(other.getConnectionText()));
        },
        [&](DataBuilder& report, const DataFile& file) {
            file.run("alter table customers add note text; alter table orders drop amount");
            DBVerifyResult result;
            return report.database.verify({}, result);
        },
    };
    for (const Change& change : changes) {
        // Lets the driver fail at call 0, then 1, 2 and so on, until the change gets through
        // without reaching the failing call. Thus each driver call of the change is tried as the
        // one that fails.
        for (int call = 0;; ++call) {
            // The limit is out of reach at first, so that the report can be built. The driver is
            // declared before the report because it has to outlive the objects that use it.
            FailingDriver driver(INT32_MAX);
            const QEDriver* drivers[] = {&driver};
            DBThreadState::getCurrent().setRoot(plat::makeObject<QERoot>(drivers));
            ShopFile file;
            ShopReport report(file.getConnectionText());
            DBThreadState::getCurrent().clear();
            std::string before = report.describe();
            driver.failAt(call);
            KTCode code = change(report, file);
            EXPECT_EQ(code.failed(), driver.hasFailed()) << call;
            // Both directions count: a failure must leave the report as it was, and a success must
            // have changed it.
            EXPECT_EQ(report.describe() == before, driver.hasFailed()) << call;
            if (!driver.hasFailed())
                break;
        }
    }
}

// Takes links as "AB" for an inner and "Ab" for an outer join from table A to table B.
TEST(SmartLink, ordersLinks)
{
    // In a chain a link comes after the one that leads to its table, as BC after AB. Links without
    // a common table come in reverse, so AB CD gives CD AB. By level, both links of A precede BD.
    const struct {
        std::string links;
        DBSmartLink::Ordering options;
        const char* ordered;
    } cases[] = {
        {"AB CD BC ", {}, "AB BC CD "},
        {"AB CD ", {}, "CD AB "},
        {"AB AC AB ", {}, "AB AB AC "},
        {"Ab AC ", {.innerJoinsFirst = true}, "AC Ab "},
        {"BC Ab CD ", {.innerJoinsFirst = true, .byJoinType = true}, "BC CD Ab "},
        {"AB BD AC ", {.byLevel = true}, "AB AC BD "},
    };
    QERef<QEConnectionInfo> connection = getQueryEngineRoot().makeConnectionInfo();
    auto keyOf = [&](char name) {
        auto table = connection->makeCommandTable(std::u16string(1, static_cast<char16_t>(std::toupper(name))), {});
        return QERef<QETableField>(&table->addField(u"key", QEType::int32));
    };
    for (const auto& [text, options, expected] : cases) {
        DBSmartLink::Links links;
        for (std::size_t i = 0; i < text.size(); i += 3) {
            links.push_back(plat::makeObject<QETableLink>(keyOf(text[i]), keyOf(text[i + 1]), QELinkOperator::equal,
                std::isupper(text[i + 1]) ? QEJoin::inner : QEJoin::leftOuter));
        }
        std::string ordered;
        for (const auto& link : DBSmartLink::orderLinks(links, options).take())
            ordered += text.substr(static_cast<std::size_t>(std::ranges::find(links, link) - links.begin()) * 3, 3);
        EXPECT_EQ(ordered, expected);
    }
}

TEST(SmartLink, prefersIndexedFields)
{
    ShopFile file;
    DataReport report;
    report.add(file.getConnectionText(), {.allTables = true});
    const QERef<QETable> tables[] = {
        &report.database.getTable(0)->getEngineTable(), &report.database.getTable(1)->getEngineTable()};
    auto link = [&](DBSmartLink::Linking linking) {
        DBSmartLink::Groups groups = DBSmartLink::linkTables(tables, {}, linking);
        // The text starts with the number of groups: without links each of the two tables is a
        // group of its own, hence 2. By name both shared columns, id and city, are linked; with
        // indexes preferred a single link from orders.id is left.
        std::string text = std::to_string(groups.count);
        for (const auto& each : groups.newLinks)
            text += " " + each->getFromField().getLongName().toUtf8();
        return text;
    };
    EXPECT_EQ(link(DBSmartLink::Linking::none), "2");
    EXPECT_EQ(link(DBSmartLink::Linking::byName), "1 customers.id customers.city");
    EXPECT_EQ(link(DBSmartLink::Linking::byIndexThenName), "1 orders.id");
}
