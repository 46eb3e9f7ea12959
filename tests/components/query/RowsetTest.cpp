#include "components/query/DataFile.h"
#include "platform/com/ErrorInfo.h"
#include "platform/com/SafeArray.h"
#include "query/QEConnectionInfo.h"
#include "query/QEQuery.h"
#include "query/QERoot.h"
#include "query/run/QEQueryBurst.h"

#include <chrono>
#include <future>
#include <thread>

using namespace std::chrono_literals;

namespace {

class Rowset : public ::testing::Test {
protected:
    // The table with its fields as they are now.
    QERef<QETable> open(const DataFile& file, std::u16string_view name)
    {
        m_connection->setConnectionText(file.getConnectionText());
        auto table = m_connection->findTable(name);
        EXPECT_TRUE(table.succeeded());
        return table.take();
    }

    QERef<QERoot> m_root = plat::makeObject<QERoot>();
    QERef<QEConnectionInfo> m_connection = m_root->makeConnectionInfo();
};

// How a run in the background ends.
QECode waitFor(QERowset& rows)
{
    QEResult<bool> isComplete = false;
    while (isComplete.succeeded() && !*isComplete)
        isComplete = rows.isComplete();
    return isComplete.code();
}

struct Record {
    std::int16_t small = 7;
    double price = 7;
    std::int16_t flag = 7;
    std::int32_t day = 7;
    std::int32_t moment[2] = {7, 7};
    char16_t name[4] = u"???";
};

} // namespace

TEST_F(Rowset, putsValuesWhereTheyBelong)
{
    DataFile file("create table t (small smallint, price decimal(9, 3), flag boolean, day date, moment timestamp,"
                  " name varchar(3), note varchar(300));"
                  "insert into t values (-5, 0.07, 1, '1899-12-30', '2024-02-29 23:59:58', 'Zoë', 'far away'),"
                  " (null, null, null, null, null, null, null), (99999, 12.345, 0, 'x', '2024-02-29', 'ab😀', '')");
    QERef<QETable> table = open(file, u"t");
    auto query = plat::makeObject<QEQuery>();
    for (QETableField* field : table->getFields())
        query->addResultField(field);

    Record record;
    char16_t note[10] = u"here";
    const QEBinding bindings[] = {
        {record.name, sizeof record.name, QEType::string, u"t.name"},
        {&record.small, sizeof record.small, QEType::int16, u"t.small"},
        {&record.price, sizeof record.price, QEType::number, u"t.price"},
        {&record.flag, sizeof record.flag, QEType::boolean, u"t.flag"},
        {&record.day, sizeof record.day, QEType::date, u"t.day"},
        {record.moment, sizeof record.moment, QEType::dateTime, u"t.moment"},
        {note, sizeof note, QEType::string, u"t.note"},
    };
    auto result = query->execute(bindings);
    ASSERT_TRUE(result.succeeded());
    QERowset& rows = **result;
    EXPECT_EQ(record.small, -5);
    EXPECT_EQ(record.price, 7.0) << "hundredths, exactly";
    EXPECT_EQ(record.flag, 1);
    EXPECT_EQ(record.day, 2415018);
    EXPECT_EQ(record.moment[1], 86398);
    EXPECT_EQ(std::u16string(record.name), u"Zoë");
    EXPECT_EQ(std::u16string(note), u"here") << "some of its texts have no room there";
    QERowsetColumn* noteColumn = rows.findColumn(u"note");
    EXPECT_FALSE(noteColumn->isDirect());
    EXPECT_EQ(noteColumn->getText(), u"far away");
    noteColumn->copyTo({note, sizeof note, QEType::string});
    EXPECT_EQ(std::u16string(note), u"far away");
    EXPECT_EQ(rows.getRowCount(), -1);

    ASSERT_TRUE(rows.moveNext().succeeded());
    for (QERowsetColumn* column : rows.getColumns())
        EXPECT_TRUE(column->isNull());
    EXPECT_EQ(record.price, 0.0);
    EXPECT_EQ(record.name[0], u'\0');

    ASSERT_TRUE(rows.moveNext().succeeded());
    EXPECT_TRUE(rows.findColumn(u"t.small")->isNull()) << "it has no room for the number";
    EXPECT_EQ(record.price, 1234.5);
    EXPECT_TRUE(rows.findColumn(u"t.day")->isNull());
    EXPECT_EQ(record.moment[1], 0);
    EXPECT_EQ(std::u16string(record.name), u"ab") << "no half of a character";

    ASSERT_TRUE(rows.moveNext().succeeded());
    EXPECT_TRUE(rows.isAtEnd());
    EXPECT_EQ(rows.getRowCount(), 3);
    EXPECT_TRUE(rows.moveNext().succeeded());
}

TEST_F(Rowset, runsInTheBackgroundUntilItIsCancelled)
{
    DataFile file("create table one (n integer); insert into one values (1)");
    open(file, u"one");
    QERef<QETable> endless = m_connection->makeCommandTable(
        u"Endless", u"with recursive s(n) as (select 1 union all select n + 1 from s) select n from s where n < 0");
    endless->addField(u"n", QEType::int32);
    auto query = plat::makeObject<QEQuery>();
    query->addResultField(endless->findField(u"n"));

    auto result = query->execute({}, QEQuery::Run::asynchronous);
    ASSERT_TRUE(result.succeeded());
    auto isComplete = (*result)->isComplete();
    ASSERT_TRUE(isComplete.succeeded());
    EXPECT_FALSE(*isComplete);
    (*result)->cancel();
    EXPECT_EQ(waitFor(**result), qe::cancelled);

    auto abandoned = query->execute({}, QEQuery::Run::asynchronous);
    std::this_thread::sleep_for(5ms);
}

TEST_F(Rowset, inABurstOfQueriesKeepsNoWriterWaiting)
{
    DataFile file("create table t (n integer); insert into t values (0)");
    QERef<QETable> table = open(file, u"t");
    auto query = plat::makeObject<QEQuery>();
    query->addResultField(table->findField(u"n"));
    int written = 0;
    auto read = [&query] {
        auto rows = query->execute();
        return rows.succeeded() ? (*rows)->findColumn(u"t.n")->getText().toUtf8() : "no rows";
    };
    auto write = [&](std::chrono::milliseconds patience) {
        sqlite3* database = nullptr;
        sqlite3_open(file.getPath().c_str(), &database);
        sqlite3_busy_timeout(database, static_cast<int>(patience.count()));
        const bool succeeds = sqlite3_exec(database, "update t set n = n + 1", nullptr, nullptr, nullptr) == SQLITE_OK;
        sqlite3_close(database);
        written += succeeds;
        return succeeds;
    };
    auto findsLock = [&] {
        read(); // opens the file that was written to
        read();
        return !write(0ms);
    };
    {
        const QEQueryBurst burst;
        for (int round = 0; round < 2; ++round) {
            int tries = 0;
            while (!findsLock() && tries < 1000) // The lock may just have ended.
                ++tries;
            EXPECT_LT(tries, 1000) << "the file should stay locked between queries";
            EXPECT_TRUE(std::async(std::launch::async, write, 10s).get()) << "though no query follows";
            EXPECT_EQ(read(), std::to_string(written));
        }
        read();
    }
    EXPECT_TRUE(write(0ms)) << "after the burst";

    file.run("pragma journal_mode = wal");
    const QEQueryBurst burst;
    for (int round = 0; round < 4; ++round) {
        EXPECT_EQ(read(), std::to_string(written)) << "beside a write-ahead log";
        EXPECT_TRUE(write(0ms));
    }
}

TEST_F(Rowset, tellsItsCallerWhatWentWrongInTheBackground)
{
    DataFile file("create table t (a integer, b integer)");
    QERef<QETable> table = open(file, u"t");
    auto query = plat::makeObject<QEQuery>();
    query->addResultField(table->findField(u"b"));
    ASSERT_TRUE(query->execute().succeeded());
    file.run("alter table t drop column b");

    EXPECT_EQ(query->execute().code(), qe::columnMissing) << "though the statement was kept";
    plat::getErrorInfo();
    auto result = query->execute({}, QEQuery::Run::asynchronous);
    ASSERT_TRUE(result.succeeded());
    EXPECT_EQ(waitFor(**result), qe::columnMissing);
    EXPECT_NE(plat::takeErrorDescription().view().find(u"no such column"), std::u16string_view::npos);
}

TEST_F(Rowset, standsOnNoRowAfterAFailure)
{
    DataFile file("create table t (n integer); insert into t values (-1), (-9223372036854775808), (3)");
    open(file, u"t");
    QERef<QETable> command = m_connection->makeCommandTable(u"Command", u"select abs(n) as n from t");
    ASSERT_TRUE(command->verify().succeeded());
    auto query = plat::makeObject<QEQuery>();
    query->addResultField(command->findField(u"n"));
    auto rows = query->execute();
    ASSERT_TRUE(rows.succeeded());
    EXPECT_EQ((*rows)->moveNext(), qe::databaseError);
    EXPECT_TRUE((*rows)->isAtEnd());
    EXPECT_TRUE((*rows)->findColumn(u"n")->isNull());
}

TEST_F(Rowset, findsTheColumnsOfAChangedCommand)
{
    DataFile file("create table t (a integer, b integer); insert into t values (1, 2)");
    open(file, u"t");
    QERef<QETable> command = m_connection->makeCommandTable(u"Command", u"select a, a, b from t");
    ASSERT_TRUE(command->verify().succeeded());
    auto query = plat::makeObject<QEQuery>();
    for (QETableField* field : command->getFields())
        query->addResultField(field);
    auto read = [&] {
        std::string text;
        auto rows = query->execute();
        if (rows.failed())
            return std::string("failure");
        for (QERowsetColumn* column : (*rows)->getColumns())
            text += column->getName().toUtf8() + "=" + column->getText().toUtf8() + " ";
        return text;
    };
    EXPECT_EQ(read(), "a=1 a_1=1 b=2 ");
    command->setCommandText(u"select b, a, a from t");
    EXPECT_EQ(read(), "a=1 a_1=1 b=2 ");
    for (const char16_t* text : {u"select b, a from t", u"select a from t"}) {
        command->setCommandText(text);
        EXPECT_EQ(query->execute().code(), qe::columnMissing);
    }
}

// Only their order tells columns of one name apart, and each table may get or lose one.
TEST_F(Rowset, keepsTheColumnsOfJoinedTablesApart)
{
    static constexpr struct {
        const char* change;
        const char* rows; // or what is missing
    } cases[] = {
        {"alter table customers add city text", "id=1 name=Ada id_1=70 customer=1 "},
        {"alter table customers add customer text default 'x'", "id=1 name=Ada id_1=70 customer=1 "},
        {"alter table orders add name text default 'x'", "id=1 name=Ada id_1=70 customer=1 "},
        {"alter table customers drop name", "failure"},
        {"alter table customers rename id to number", "failure"},
    };
    for (const auto& [change, rows] : cases) {
        for (const bool isVerified : {false, true}) {
            SCOPED_TRACE(std::string(change) + (isVerified ? ", verified" : ""));
            DataFile file("create table customers (id integer, name text); insert into customers values (1, 'Ada');"
                          "create table orders (id integer, customer integer); insert into orders values (70, 1)");
            open(file, u"orders");
            const QERef<QETable> command =
                m_connection->makeCommandTable(u"Command", u"select * from customers, orders");
            ASSERT_TRUE(command->verify().succeeded());
            auto query = plat::makeObject<QEQuery>();
            for (QETableField* field : command->getFields())
                query->addResultField(field);
            file.run(change);
            if (isVerified) {
                ASSERT_TRUE(command->verify().succeeded());
            }
            auto result = query->execute();
            std::string text = result.failed() ? "failure" : "";
            for (QERowsetColumn* column :
                result.failed() ? std::span<QERowsetColumn* const>() : (*result)->getColumns())
                text += column->getName().toUtf8() + "=" + column->getText().toUtf8() + " ";
            EXPECT_EQ(text, rows);
        }
    }
}

TEST_F(Rowset, saysWhichPartOfTheSelectionItTook)
{
    // A server whose order of texts is its own, but not its way with numbers.
    DataFile file("create table t (n integer, city varchar(20)); insert into t values (1, 'Rom'), (2, 'Oslo')");
    QERef<QETable> table = open(file, u"t");
    auto number = plat::makeObject<QESelection>(table->findField(u"n"), QEComparison::less, 2);
    auto either = plat::makeObject<QESelection>(QESelection::Kind::any);
    // Nobody asks databases for such a comparison.
    auto strange = plat::makeObject<QESelection>(table->findField(u"n"), QEComparison::like, u"1*");
    either->add(strange);
    either->add(plat::makeObject<QESelection>(table->findField(u"city"), QEComparison::equal, u"Rom"));
    auto all = plat::makeObject<QESelection>(QESelection::Kind::all);
    all->add(number);
    all->add(either);

    auto query = plat::makeObject<QEQuery>();
    query->addResultField(table->findField(u"n"));
    query->setSelection(all);
    EXPECT_FALSE(query->getCapabilities()->getFlag(u"Can Push Down Selection"));
    EXPECT_TRUE(number->isTaken());
    EXPECT_FALSE(either->isTaken());
    EXPECT_FALSE(either->getChildren().back()->isTaken());
    EXPECT_FALSE(all->isTaken());
    auto sql = query->getSQL();
    ASSERT_TRUE(sql.succeeded());
    EXPECT_EQ(sql->front(), u"SELECT \"t\".\"n\"\nFROM \"t\"\nWHERE \"t\".\"n\" < 2");
}

TEST_F(Rowset, runsWithWhatWasChangedSinceItToldItsCapabilities)
{
    DataFile file("create table t (n integer); insert into t values (1), (2), (3)");
    open(file, u"t");
    QERef<QETable> command = m_connection->makeCommandTable(u"Command", u"select n from t where n >= {?Least}");
    QEParameter& least = command->addParameter(u"Least", QEType::int32);
    least.setValue(1);
    ASSERT_TRUE(command->verify().succeeded());
    QETableField* number = command->getFields().front();
    auto query = plat::makeObject<QEQuery>();
    query->addResultField(number);
    query->addSort(number, QESortOrder::ascending);
    auto askAndRun = [&](auto change) {
        query->getCapabilities();
        change();
        auto rows = query->execute();
        return rows.succeeded() ? (*rows)->getColumns().front()->getText().toUtf8() : "none";
    };
    EXPECT_EQ(askAndRun([] {}), "1");
    EXPECT_EQ(askAndRun([&] { query->getParameterValues().set(&least, 2); }), "2");
}

TEST_F(Rowset, neverTakesAValueForSQL)
{
    DataFile file("create table \"a\"\"b\" (\"x\"\"y\" varchar(40)); insert into \"a\"\"b\" values ('it''s -- {?P}')");
    QERef<QETable> table = open(file, u"a\"b");
    auto query = plat::makeObject<QEQuery>();
    query->addResultField(table->getFields().front());
    query->setSelection(
        plat::makeObject<QESelection>(table->getFields().front(), QEComparison::equal, u"it's -- {?P}"));
    auto rows = query->execute();
    ASSERT_TRUE(rows.succeeded());
    EXPECT_FALSE((*rows)->isAtEnd());

    QERef<QETable> command = m_connection->makeCommandTable(u"Command",
        u"select 'a {?P} b' as x, \"{?P}\" as y, {?P} as z /* {?P} ' */ from (select 1 as \"{?P}\") -- {?P}'");
    command->addParameter(u"P", QEType::string).setValue(u"' || '{?P}");
    ASSERT_TRUE(command->verify().succeeded());
    query = plat::makeObject<QEQuery>();
    for (QETableField* field : command->getFields())
        query->addResultField(field);
    rows = query->execute();
    ASSERT_TRUE(rows.succeeded());
    EXPECT_EQ((*rows)->findColumn(u"x")->getText(), u"a ' || '{?P} b");
    EXPECT_EQ((*rows)->findColumn(u"y")->getText(), u"1");
    EXPECT_EQ((*rows)->findColumn(u"z")->getText(), u"' || '{?P}");
}

TEST_F(Rowset, aDayIsItsMidnightAtBothEndsOfARange)
{
    DataFile file("create table t (id integer, at datetime); insert into t values (1, '2026-02-01'),"
                  " (2, '2026-02-01 00:00:00'), (3, '2026-02-01 00:00:00.000000'), (4, '2026-02-28'),"
                  " (5, '2026-02-28 00:00:00'), (6, '2026-02-28 00:00:00.000000'), (7, '2026-02-28 10:00:00')");
    open(file, u"t");
    auto find = [&](const KTString& condition, QEType type) {
        const QERef<QETable> command =
            m_connection->makeCommandTable(u"Command", KTString(u"select id from t where ") + condition);
        command->addParameter(u"From", type).setValue(u"2026-02-01");
        command->addParameter(u"To", type).setValue(u"2026-02-28");
        EXPECT_TRUE(command->verify().succeeded());
        auto query = plat::makeObject<QEQuery>();
        query->addResultField(command->getFields().front());
        std::string ids;
        for (auto rows = query->execute().take(); !rows->isAtEnd(); (void)rows->moveNext())
            ids += rows->getColumns().front()->getText().toUtf8();
        return ids;
    };
    for (const QEType type : {QEType::date, QEType::dateTime}) {
        EXPECT_EQ(find(u"at between {?From} and {?To}", type), "123456");
        EXPECT_EQ(find(u"at not between {?From} and {?To} and {?From} is not null", type), "7");
        EXPECT_EQ(find(u"(at >= {?From}) and {?To} >= at", type), "123456");
        EXPECT_EQ(find(u"at > {?From} and at < '{?To}'", type), "");
        EXPECT_EQ(find(u"{?From} < at", type), "4567");
    }
    EXPECT_EQ(find(u"at <= {?To} || ' 23:59:59' and at <> {?From}", QEType::date), "234567");
}

TEST_F(Rowset, computesSQLExpressions)
{
    DataFile file("create table t (a integer, b integer); insert into t values (1, 2), (3, 4), (5, 6)");
    QERef<QETable> table = open(file, u"t");
    QERef<QESQLExpression> product = m_connection->makeExpression(u"Product", u"\"t\".\"a\" * \"t\".\"b\" -- both");
    product->addTable(table);
    ASSERT_TRUE(product->check().succeeded());
    QERef<QESQLExpression> wrong = m_connection->makeExpression(u"Wrong", u"\"t\".\"c\"");
    wrong->addTable(table);
    EXPECT_EQ(wrong->check().code(), qe::columnMissing);

    auto query = plat::makeObject<QEQuery>();
    double value = 0;
    const QEBinding bindings[] = {{&value, sizeof value, QEType::number, u"%Product"}};
    query->addResultField(product);
    query->addSort(product, QESortOrder::descending);
    query->setSelection(plat::makeObject<QESelection>(product, QEComparison::less, 30));
    auto rows = query->execute(bindings);
    ASSERT_TRUE(rows.succeeded());
    EXPECT_EQ(value, 1200);

    // Among tables of several databases its own one computes it.
    DataFile otherFile("create table u (a integer); insert into u values (1), (3)");
    QERef<QEConnectionInfo> first = std::exchange(m_connection, m_root->makeConnectionInfo());
    QERef<QETable> other = open(otherFile, u"u");
    query->addLink(plat::makeObject<QETableLink>(table->findField(u"a"), other->findField(u"a")));
    query->addResultField(other->findField(u"a"));
    rows = query->execute(bindings);
    ASSERT_TRUE(rows.succeeded());
    EXPECT_EQ(value, 1200);
    product->addTable(other);
    EXPECT_EQ(query->execute().code(), qe::databaseError);
}

TEST_F(Rowset, comparesValuesAsTheEngineKnowsThem)
{
    DataFile file("create table t (id integer, big bigint, price decimal(9, 2), ratio double precision, other integer,"
                  " name text);"
                  "insert into t values (1, 1234567890123456789, 0.35, 0.35, 0, 'a'),"
                  " (2, 7, 8.5, 0.3333333333333333, 2, 'a*b'), (3, null, 0.36, 1e300, 9, 'ab ')");
    QERef<QETable> table = open(file, u"t");
    std::vector<plat::Variant> many;
    for (std::size_t i = 0; i < QEDialect::manyValues + 1; ++i)
        many.emplace_back(static_cast<std::int32_t>(i + 2));
    QERef<QETableField> id = table->findField(u"id");
    auto range = plat::makeObject<QERange>(QEVariantOf(*id), true, 5, false);
    const struct {
        const char16_t* field;
        QEComparison comparison;
        plat::Variant value;
        const char* ids;
    } cases[] = {
        // Numbers come from hundredths that were divided again.
        {u"price", QEComparison::equal, 35 * 0.01, "1"},
        {u"price", QEComparison::greaterOrEqual, 35 * 0.01, "123"},
        {u"price", QEComparison::less, 36 * 0.01, "1"},
        {u"ratio", QEComparison::lessOrEqual, 35 * 0.01, "12"},
        {u"ratio", QEComparison::equal, 100.0 / 3 * 0.01, "2"},
        {u"big", QEComparison::equal, 1234567890123456789.0, "1"},
        {u"big", QEComparison::notEqual, 1234567890123456789.0, "12"}, // more than wanted, as nobody can tell
        {u"big", QEComparison::equal, plat::Currency {70000}, "2"},
        // A text is read without its last blanks, but those of a pattern count. In a beginning a star is a star.
        {u"name", QEComparison::like, u"a? ", ""},
        {u"name", QEComparison::notLike, u"a? ", "123"},
        {u"name", QEComparison::startsWith, u"a*", "2"},
        {u"name", QEComparison::notStartsWith, u"a*", "13"},
        // Other fields
        {u"other", QEComparison::equal, QEVariantOf(*id), "2"},
        {u"other", QEComparison::greater, QEVariantOf(*id), "3"},
        {u"other", QEComparison::equal, QEVariantOf(*range), "2"},
        // No value restricts nothing; a long list is left to the caller.
        {u"big", QEComparison::equal, {}, "123"},
        {u"id", QEComparison::equal, plat::SafeArray(many), "123"},
    };
    for (const auto& [field, comparison, value, ids] : cases) {
        auto query = plat::makeObject<QEQuery>();
        query->addResultField(id);
        query->setSelection(plat::makeObject<QESelection>(table->findField(field), comparison, value));
        auto rows = query->execute();
        ASSERT_TRUE(rows.succeeded());
        std::string found;
        while (!(*rows)->isAtEnd()) {
            found += (*rows)->getColumns().front()->getText().toUtf8();
            ASSERT_TRUE((*rows)->moveNext().succeeded());
        }
        EXPECT_EQ(found, ids) << query->getSQL()->front().toUtf8();
    }

    auto query = plat::makeObject<QEQuery>();
    query->addResultField(id);
    query->addSort(id, QESortOrder::descending);
    query->setSelection(plat::makeObject<QESelection>(id, QEComparison::equal, plat::SafeArray(many)));
    query->getOptions().isExact = true;
    auto rows = query->execute();
    ASSERT_TRUE(rows.succeeded());
    EXPECT_EQ((*rows)->findColumn(*id)->getText(), u"3");
    ASSERT_TRUE((*rows)->moveNext().succeeded() && (*rows)->moveNext().succeeded());
    EXPECT_TRUE((*rows)->isAtEnd());
    EXPECT_TRUE(query->getSelection()->isTaken());
}
