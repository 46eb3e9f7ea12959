/*
 * Runs parameter lists against real databases: values are read from table columns, offered on a
 * page and narrowed by the answers at the levels above. A test adds its table first, then a list
 * whose levels name that table's columns, and lastly plays forms through PromptUser while ask()
 * runs. The pages, options and complaints that PromptUser collects are then compared. The same
 * tests serve SQLite and PostgreSQL, except where the table has to be altered or its file deleted.
 */
#include "components/prompting/PromptUser.h"
#include "components/query/DatabaseServer.h"
#include "data/tables/DBFieldMapping.h"
#include "messages/ktlib.h"
#include "print/TestRun.h"
#include "print/prompting/designers/PromptObjectContainer.h"
#include "query/drivers/QEDrivers.h"

namespace {

enum class ListHost { sqlite, postgreSql };

// A report on a table of items, whose last parameter takes its values from the report's own columns.
class ListsOfValues : public testing::TestWithParam<ListHost> {
protected:
    // The recursion adds one to each id below 10050, so the table holds 1 to 10050 without a gap.
    static constexpr const char* itemTable =
        "create table items as with recursive n(id) as (select 1 union all select id + 1 from n where id < 10050) "
        "select id from n";
    // The rows differ in every column, so a choice in one of them singles out a row. The values
    // are picked for their trouble: small fractions, a leap day, quotes and angle brackets, a
    // null, and a code that PostgreSQL pads to six characters while SQLite keeps it as given.
    static constexpr const char* kindTable[] = {
        "create table kinds (id int, code char(6), price numeric(9, 2), weight float8, day date, hour time,"
        " moment timestamp, sold boolean, note text)",
        "insert into kinds values"
        " (1, 'a*', 0.07, 0.007, '2024-02-29', '07:30:00', '2024-02-29 13:05:00', true, 'it''s <new>'),"
        " (100000, 'ab', 1.15, 2.5, '1999-12-31', '23:59:59', '1999-12-31 00:00:00', false, null)",
    };

    // The SQLite file belongs to one test, so it is filled anew here. The server is shared and is
    // filled when a table is first added from it.
    ListsOfValues()
    {
        if (GetParam() == ListHost::sqlite) {
            file.run(itemTable);
            for (const char* statement : kindTable)
                file.run(statement);
        }
    }

    static KTString fillServer()
    {
        KTString connection = KTString::fromUtf8(DatabaseServer::postgreSql().getConnectionText());
        auto properties = plat::makeObject<QEPropertyBag>();
        QEReadConnectionText(connection, *properties);
        auto server = QEGetODBCDriver()->open(QELogon::read(*properties)).take();
        // The order counts, because the second statement for kinds fills the table that the first
        // one creates.
        for (const char* statement : {itemTable, kindTable[0], kindTable[1]})
            EXPECT_TRUE(server->prepare(KTString::fromUtf8(statement)).take()->execute({}).succeeded());
        return connection;
    }

    void addTable(const DBTableAddInfo& info)
    {
        auto& database = DBDatabaseDefinition::of(run.report.definition);
        if (GetParam() == ListHost::sqlite) {
            require(database.addTable(u"vxdb_sqlite.dll", file.getConnectionText(), info));
        } else {
            // A static local runs fillServer() once in the process. A second run would try to
            // create tables that exist already.
            static const KTString connection = fillServer();
            require(database.addTable(u"vxdb_odbc.dll", connection, info));
        }
    }

    // Adds a closed list with a level for each prompt, and a used parameter for the last of them.
    void addList(const KTString& name, std::vector<PromptSourceLevel> levels, std::vector<Prompt> prompts)
    {
        for (Prompt& prompt : prompts)
            prompt.allowsCustomValues = false;
        PromptObjectContainer objects(run.report.definition);
        // Objects are added from the bottom up, since the group needs the URI of the source and
        // the parameter needs the URI of the group. The binding index counts from zero, so with
        // two prompts the parameter takes index 1 and the upper prompt has no parameter.
        KTString source = require(objects.add(PromptValueSource {.name = name, .levels = levels}));
        KTString group = require(objects.add(PromptGroup {.name = name, .prompts = prompts, .sourceUri = source}));
        require(objects.add(PromptParameter {.name = name,
            .kind = prompts.back().kind,
            .groupUri = group,
            .binding = {{.promptIndex = static_cast<std::int32_t>(prompts.size() - 1)}}}));
        run.show(*run.report.fieldManager.findPromptingVarFieldByName(name));
    }
    KTCode ask() { return run.getReference().updateParameters(true); }

    static inline const Prompt numberPrompt {.kind = PromptValueKind::number};
    DataFile file {""};
    TestRun run;
};

TEST_P(ListsOfValues, valuesOfEveryKindAreListedAndNarrow)
{
    using enum PromptValueKind;
    // The value in first goes into the form as plain text, while listed is what the page must
    // offer: in ascending order, without the null note, and with markup characters escaped. For
    // day the first row holds 2024-02-29, yet 1999-12-31 comes first in the list.
    const struct {
        const char16_t* column;
        PromptValueKind kind;
        const char* first; // the value of the first row
        const char* listed;
    } cases[] = {
        {u"code", string, "a*", "a*|ab"},
        {u"price", currency, "0.07", "0.07|1.15"},
        {u"weight", number, "0.007", "0.007|2.5"},
        {u"id", number, "1", "1|100000"},
        {u"day", date, "2024-02-29", "1999-12-31|2024-02-29"},
        {u"hour", PromptValueKind::time, "07:30:00", "07:30:00|23:59:59"},
        {u"moment", dateTime, "2024-02-29 13:05:00", "1999-12-31 00:00:00|2024-02-29 13:05:00"},
        {u"sold", boolean, "true", "false|true"},
        {u"note", string, "it's <new>", "it&#39;s &#60;new&#62;"},
    };
    addTable({.location = u"kinds"});
    for (const auto& [column, kind, first, listed] : cases) {
        SCOPED_TRACE(first);
        // The upper level lists the column under test, and the lower one lists id with note as its
        // description.
        addList(
            column, {{{u"kinds", column}}, {{u"kinds", u"id"}, {u"kinds", u"note"}}}, {{.kind = kind}, numberPrompt});
        // The first form pairs the first row's value with id 100000, which belongs to the other
        // row. It is turned down, and the second page offers 1 as the only id left. The second
        // form takes it, which makes two pages in all.
        const std::string chosen = std::string("&chosen0=") + first;
        PromptUser user({"action=ok&chosen1=100000" + chosen, "action=ok&chosen1=1" + chosen});
        EXPECT_EQ(ask(), success) << testing::PrintToString(user.messages);
        EXPECT_EQ(user.getOptions(0), listed);
        ASSERT_EQ(user.pages.size(), 2U);
        EXPECT_EQ(user.getOptions(1), std::string(listed) + "|1");
    }
}

TEST_P(ListsOfValues, rangesAndNullNarrowToo)
{
    addTable({.location = u"kinds"});
    addList(u"Id", {{{u"kinds", u"note"}}, {{u"kinds", u"price"}}, {{u"kinds", u"id"}}},
        {{.allowsNull = true}, {.kind = PromptValueKind::currency, .allowsRangeValues = true}, numberPrompt});
    // Both forms merely refresh, so ask() ends without an answer. A null note leaves the row
    // 100000, and a price from 1.15 upwards still includes it. Once the bound is excluded no row
    // fits, so the options end with the price and no id follows.
    PromptUser user(
        {"action=refresh&null0=on&start1=1.15", "action=refresh&null0=on&start1=1.15&startBound1=excluded"});
    EXPECT_TRUE(ask().failed());
    EXPECT_THAT(user.getOptions(1), testing::EndsWith("1.15|100000"));
    EXPECT_THAT(user.getOptions(2), testing::EndsWith("1.15"));
}

TEST_P(ListsOfValues, aClosedListThatIsTooLongTakesOnlyItsOwnValues)
{
    addTable({.location = u"items"});
    addList(u"Item", {{{u"items", u"id"}}}, {numberPrompt});
    // The list is too long to choose from, so the value is typed. 10051 is one past the last id
    // and draws the complaint; 10050 is the last one and passes.
    PromptUser user({"action=ok&typed0=10051", "action=ok&typed0=10050"});
    require(ask());
    EXPECT_EQ(user.getComplaints(1), "Only values from the list are allowed.");
}

TEST_P(ListsOfValues, thousandsOfValuesNarrowALevel)
{
    addTable({.location = u"items"});
    addList(u"Item", {{{u"items", u"id"}}, {{u"items", u"id"}}},
        {{.kind = PromptValueKind::number, .allowsMultipleValues = true}, numberPrompt});
    // Both levels read the same column, so the 3000 chosen ids are exactly what the second level
    // may take. 3001 exists in the table but lies outside the choice, while 3000 lies inside.
    std::string form = "action=ok";
    for (int id = 1; id <= 3000; ++id)
        form += "&chosen0=" + std::to_string(id);
    PromptUser user({form + "&chosen1=3001", form + "&chosen1=3000"});
    EXPECT_EQ(ask(), success) << testing::PrintToString(user.messages);
    EXPECT_EQ(user.getComplaints(1), "Only values from the list are allowed.");
}

TEST_P(ListsOfValues, aCommandGetsItsParametersBeforeItGivesAList)
{
    // The command text brings in the parameter Code. The list for Id comes from the rows of this
    // command, so Code has to be answered on a page of its own before the second page can list
    // 100000.
    addTable(
        {.kind = QETableKind::command, .alias = u"c", .commandText = u"select id from kinds where code = {?Code}"});
    run.show(run.report.databaseField(u"c.id"));
    addList(u"Id", {{{u"c", u"id"}}}, {numberPrompt});
    PromptUser user({"action=ok&typed0=ab", "action=ok&chosen0=100000"});
    require(ask());
    EXPECT_EQ(user.getOptions(1), "100000");
    EXPECT_EQ(run.list(), "100000 100000");
}

class MappingHost final : public TestHost, public DBFieldMappingListener {
public:
    // The answer holds one index into databaseFields for each report field, in the same order, and
    // -1 for a field without a partner. Here code is paired with the column mark.
    KTResult<std::optional<std::vector<std::int32_t>>> mapFields(const KTString&,
        std::span<const DBDatabaseField> reportFields, std::span<const DBDatabaseField> databaseFields) override
    {
        std::vector<std::int32_t> partners;
        for (const DBDatabaseField& field : reportFields) {
            asked.push_back(field.getName().toUtf8());
            auto renamed = std::ranges::find(databaseFields, KTString(u"mark"), &DBDatabaseField::getName);
            partners.push_back(
                field.getName() == u"code" ? static_cast<std::int32_t>(renamed - databaseFields.begin()) : -1);
        }
        return std::optional(partners);
    }

    std::vector<std::string> asked;
};

TEST_P(ListsOfValues, aRenamedColumnIsOfferedForMapping)
{
    // The columns are altered through the SQLite file, so the test has nothing to do on the
    // server.
    if (GetParam() != ListHost::sqlite)
        return;
    addTable({.location = u"kinds"});
    addList(u"Code", {{{u"kinds", u"code"}}}, {{.kind = PromptValueKind::string}});
    file.run("alter table kinds rename column code to mark");
    MappingHost host;
    run.report.document.setProxy(&host);
    auto& database = DBDatabaseDefinition::of(run.report.definition);
    // With this mapping type verify() turns to the host. The host is asked about code alone,
    // because the other columns are still found by name.
    database.fieldMappingType = vxEventFieldMapping;
    DBVerifyResult result;
    EXPECT_EQ(database.verify({}, result), success);
    EXPECT_THAT(host.asked, testing::ElementsAre("code"));
    PromptUser user({"action=ok&chosen0=ab"});
    EXPECT_EQ(ask(), success);
    EXPECT_EQ(user.getOptions(0), "a*|ab");
    // The host is a local of this test and is gone before the fixture's report is, so the document
    // must let go of it here.
    run.report.document.setProxy(nullptr);
}

TEST_P(ListsOfValues, aColumnOfAnotherTypeKeepsItsList)
{
    if (GetParam() != ListHost::sqlite)
        return;
    addTable({.location = u"kinds"});
    addList(u"Price", {{{u"kinds", u"price"}}}, {numberPrompt});
    // The numeric column gives way to a text column of the same name, holding 'none' for id 1 and
    // 1.15 for the other row. The prompt stays numeric, so the list keeps just the value that can
    // be read as a number.
    file.run("alter table kinds rename price to old; alter table kinds add price varchar(9);"
             "update kinds set price = iif(id = 1, 'none', old)");
    DBVerifyResult result;
    EXPECT_EQ(DBDatabaseDefinition::of(run.report.definition).verify({}, result), success);
    PromptUser user({"action=ok&chosen0=1.15"});
    EXPECT_EQ(ask(), success);
    EXPECT_EQ(user.getOptions(0), "1.15") << "without what is no number";
}

INSTANTIATE_TEST_SUITE_P(Databases, ListsOfValues, testing::Values(ListHost::sqlite, ListHost::postgreSql));

using ListsInAFile = ListsOfValues;

// The second name for the fixture makes a suite that can be instantiated for SQLite alone, where
// the database is a file that can be deleted.
TEST_P(ListsInAFile, aFailedLogonIsShownOnceAndReturned)
{
    addTable({.location = u"items"});
    addList(u"Item", {{{u"items", u"id"}}}, {numberPrompt});
    // Logging off comes first so that the list needs a new connection, which then finds no file.
    // The error must come back as itself and not as a cancellation, with one message and no page.
    DBDatabaseDefinition::of(run.report.definition).logon.logOffConnections();
    std::remove(file.getPath().c_str());
    PromptUser user;
    const KTCode code = ask();
    EXPECT_TRUE(code.failed());
    EXPECT_NE(code, codes::userCancelled);
    EXPECT_EQ(user.pages.size(), 0U);
    EXPECT_THAT(user.messages, testing::ElementsAre(testing::StartsWith("Prompting failed")));
}

INSTANTIATE_TEST_SUITE_P(Databases, ListsInAFile, testing::Values(ListHost::sqlite));

} // namespace
