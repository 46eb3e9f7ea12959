/*
 * Runs the same report with and without the help of the database and expects the same output.
 * Inventor makes up rows and selection formulas, and compareWithLocalSelection tries them with
 * changing sort fields and options, on SQLite as well as on the servers. Further tests use fixed
 * values: expressions of parameters, values that read as null and single precision numbers. The
 * option useIndexForSpeed switches between the two ways, and the saved data has to be discarded in
 * between, or the second run could show the records of the first.
 */
#include "print/state/ServerTables.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"

#include <random>

namespace {

// Makes up rows, and selections that come close to their values.
class Inventor {
public:
    // The values follow the columns of createTable after the id, so both have to change together.
    // Each value is null in one of six cases, but the id never is, because it settles the order of
    // the rows.
    std::string makeRows()
    {
        std::string sql = "insert into t values ";
        for (int id = 0; id < 120; ++id) {
            sql += (id ? ", (" : "(") + std::to_string(id);
            for (const std::string& value : {pick(numbers), pick(amounts), "'" + pick(texts) + "'",
                     "'" + pick(texts) + "'", "'2024-03-0" + pick(days) + "'",
                     "'2024-03-0" + pick(days) + " 10:00:0" + pick(days) + pick({"'", "'", ".5'"}), pick(fractions),
                     "'10:00:0" + pick(days) + "'", pick({"true", "false"}),
                     "'" + pick({"", "a", "Ab", "ab ", "B"}) + "'"})
                sql += ", " + (below(6) == 0 ? "null" : value);
            sql += ")";
        }
        return sql;
    }

    // The depth bounds the length: at depth 3 there are at most 8 conditions at the ends of the
    // branches, and each "if" may add one more as its "else". One in four calls stops early, so
    // shallow formulas occur too.
    std::string makeSelection(int depth)
    {
        if (depth == 0 || below(4) == 0)
            return makeCondition();
        std::string first = makeSelection(depth - 1);
        std::string second = makeSelection(depth - 1);
        std::string both = below(8) == 0
            ? "(if " + first + " then " + second + " else " + pick({"False", "True", makeCondition()}) + ")"
            : "(" + first + pick({" and ", " and ", " and ", " or ", " or ", " xor ", " imp "}) + second + ")";
        return below(4) == 0 ? "(not " + both + ")" : both;
    }

    // Returns 0 to count - 1. The count must not be 0, as it is the divisor.
    std::size_t below(std::size_t count) { return m_random() % count; }

    // The position decides which constants and comparisons fit, so the numbers in makeConstant and
    // makeCondition depend on this order. Columns 0 and 1 are both numbers and 2 and 3 both texts,
    // which lets "column ^ 1" find a partner of the same kind. The boolean t.b is absent because
    // it gets conditions of its own.
    static constexpr const char* columns[] = {"t.i", "t.x", "t.s", "t.u", "t.d", "t.m", "t.f", "t.h", "t.c"};

private:
    using Texts = std::vector<std::string>;
    std::string pick(const Texts& from) { return from[below(from.size())]; }

    std::string makeConstant(std::size_t column)
    {
        // The integer column is compared with an amount in one of four cases, so constants such as
        // 0.35 that it can't hold come up as well.
        if (column < 2)
            return pick(below(4) == 0 ? amounts : column == 0 ? numbers : amounts);
        if (column == 6)
            return pick(fractions);
        if (column == 7)
            return "Time(10, 0, " + pick(days) + ")";
        if (column < 4 || column == 8)
            return "'" + pick(texts) + "'";
        // Only the columns 4 (date) and 5 (timestamp) get here. A date meets a Date in two of
        // three cases. Otherwise it shares the choice of the timestamp, a date literal once in
        // four and else a DateTime, so that whole days are also compared with moments.
        return column == 4 && below(3) ? "Date(2024, 3, " + pick(days) + ")"
            : below(4) == 0            ? "#3/" + pick(days) + "/2024#"
                                       : "DateTime(2024, 3, " + pick(days) + ", 10, 0, " + pick(days) + ")";
    }

    std::string makeCondition()
    {
        std::size_t column = below(std::size(columns));
        std::string field = std::string("{") + columns[column] + "}";
        std::string comparison = pick({" = ", " <> ", " < ", " <= ", " > ", " >= "});
        // Both ends are drawn independently, so a range may run backwards, as in 7 to 0, or have
        // equal ends.
        std::string range =
            "(" + makeConstant(column) + pick({" to ", " _to ", " to_ ", " _to_ "}) + makeConstant(column) + ")";
        bool isText = column == 2 || column == 3 || column == 8;
        // The numbers 8 to 10 have no case and give the plain comparison at the end. So do 5 and 6
        // when the column is no text.
        switch (below(11)) {
        case 0:
            return "IsNull(" + field + ")";
        case 1:
            return "(" + field + " in " + range + ")";
        case 2:
            return "(" + field + " in [" + makeConstant(column) + ", " + makeConstant(column) + "])";
        case 3:
            return "(" + makeConstant(column) + comparison + field + ")";
        case 4:
            // The first four columns are compared with their partner, for example t.s (2) with t.u
            // (3). The others are compared with a whole range instead of a single value.
            return "(" + field
                + (column < 4 ? comparison + "{" + columns[column ^ 1] + "}" : pick({" < ", " >= "}) + range) + ")";
        case 7:
            return pick({"{t.b}", "(not {t.b})", "({t.b} = False)", "({t.b} <> False)"});
        case 5:
            // The underscore in 'A_' is a plain character for startswith but a wildcard in an SQL
            // pattern. The text "a_c" in the rows tells whether that difference is kept.
            if (isText)
                return "(" + field
                    + pick({" like 'a*'", " like '?B*'", " like '*ß*'", " startswith 'a'", " startswith 'A_'"}) + ")";
            break;
        case 6:
            // A calculated text instead of a bare field. The appended 'zz' makes sure that there
            // are two characters to take even when the field is empty.
            if (isText)
                return "((" + field + " + 'zz')[1 to 2]" + comparison + makeConstant(column) + ")";
        }
        return "(" + field + comparison + makeConstant(column) + ")";
    }

    const Texts numbers = {"-3", "0", "1", "2", "7"};
    const Texts amounts = {"-0.5", "0", "0.1", "0.35", "2", "1234.56"};
    // These are written into the SQL of the rows as well as into formulas, so they have to be
    // valid in both. The sum 0.1 + 0.2 and 0.30000000000000004 are the same double, but 0.3 is
    // another.
    const Texts fractions = {"0.07", "0.3", "(0.1 + 0.2)", "0.30000000000000004", "(1.0 / 3)", "-1.15", "1000000.01"};
    const Texts days = {"1", "2", "3", "4"};
    // Holds pairs that differ only in case or accent, the SQL wildcards _ and %, and a trailing
    // space. The two long texts agree in their first 300 characters and differ only in the last,
    // so a comparison that looks at a shorter prefix takes them for equal.
    const Texts texts = {"", "a", "A", "ab", "Ab ", "a_c", "B", "éa", "Éa", "z%", "aß", "ASS", "Último",
        std::string(300, 'a') + "x", std::string(300, 'a') + "Y"};
    // The fixed seed gives each Inventor the same sequence, so a failing round can be repeated.
    std::mt19937 m_random {13};
};

constexpr const char* createTable =
    "create table t (id integer, i integer, x numeric(10, 2), s varchar(400), u varchar(400),"
    " d date, m timestamp, f double precision, h time, b boolean, c char(4))";

// The same report is run with and without the help of the database.
void compareWithLocalSelection(TestRun& run, Inventor& inventor, int count)
{
    RDReportDefinition& report = run.report.definition;
    RDFieldDefinition& id = run.show(run.report.databaseField(u"t.id"));
    // The first sort field is replaced in each round. The id stays second and makes the order
    // unique. Without it, rows with equal values could come in a different order from the
    // database, and the outputs would differ without a real error.
    RDSortField& sort = report.sorting.addRecordField(id, vxAscendingOrder);
    report.sorting.addRecordField(id, vxAscendingOrder);
    int restricted = 0;
    for (int i = 0; i < count; ++i) {
        std::string selection = inventor.makeSelection(3);
        require(run.report.select(KTString::fromUtf8(selection)));
        sort.setField(&run.report.databaseField(
            KTString::fromUtf8(Inventor::columns[inventor.below(std::size(Inventor::columns))])));
        sort.direction = inventor.below(2) ? vxAscendingOrder : vxDescendingOrder;
        report.setCaseInsensitiveCompare(inventor.below(2));
        report.options.convertNullFieldToDefault = inventor.below(4) == 0;

        auto list = [&](bool usesDatabase) {
            report.options.useIndexForSpeed = usesDatabase;
            run.getManager().discardSavedData();
            return run.list();
        };
        std::string expected = list(false);
        std::string actual = list(true);
        // Has to follow list(true), because the reader then describes the run that used the
        // database.
        std::string sql = require(getSQLQueryText(run.check().getReader())).toUtf8();
        ASSERT_EQ(actual, expected) << i << ": " << selection << "\n"
                                    << sql << "case sensitive: " << report.isCaseSensitive()
                                    << ", converts nulls: " << report.options.convertNullFieldToDefault;
        restricted += sql.find("WHERE") != sql.npos;
    }
    // Equal output would also result if nothing were ever passed to the database. So more than a
    // quarter of the queries must have a condition, which is more than 100 of 400.
    EXPECT_GT(restricted, count / 4);
}

} // namespace

TEST(PushDown, sqliteSelectsAndSortsAsTheReportDoes)
{
    Inventor inventor;
    DataFile data(createTable);
    data.run(inventor.makeRows().c_str());
    TestRun run(data, u"t");
    compareWithLocalSelection(run, inventor, 400);
}

static void compareOnServer(const DatabaseServer& server)
{
    Inventor inventor;
    std::string table = createTable;
    // The servers are compared by address. The 7 is the length of "boolean", which occurs once in
    // the statement.
    if (&server == &DatabaseServer::mariaDb()) // Its booleans are numbers.
        table.replace(table.find("boolean"), 7, "bit");
    runOnServer(server, {table, inventor.makeRows()});
    TestRun run;
    addServerTable(server, run.report.document, u"t");
    compareWithLocalSelection(run, inventor, 200);
}

TEST(PushDown, postgresqlSelectsAndSortsAsTheReportDoes) { compareOnServer(DatabaseServer::postgreSql()); }
TEST(PushDown, mariadbSelectsAndSortsAsTheReportDoes) { compareOnServer(DatabaseServer::mariaDb()); }

TEST(PushDown, expressionsOfParametersAreComputedBeforeTheQuery)
{
    DataFile data("create table t (n integer); insert into t values (1), (5), (9)");
    TestRun run(data, u"t");
    auto& least =
        *require(run.report.fields().addOrUpdatePromptingVarField(u"least", {.valueType = RDValueType::number}));
    run.show(run.report.databaseField(u"t.n"));
    // With the parameter at 3 the sum is computed first and the query asks for "> 4", which leaves
    // 5 and 9. At 0 the second part is true for each row, so no condition is needed. At -1 the
    // whole formula is false and no query may be sent.
    require(run.report.select(u"if {?least} < 0 then False else {?least} = 0 or {t.n} > {?least} + 1"));
    struct {
        double least;
        const char* rows;
        const char* where; // null: no query is needed
    } const cases[] = {{3, "5|9", "> 4"}, {0, "1|5|9", ""}, {7, "9", "> 8"}, {-1, "", nullptr}};
    for (const auto& [value, rows, where] : cases) {
        // Number parameters take hundredths, so 3 is passed as 300.
        run.setParameter(least, toValueBytes(value * 100));
        EXPECT_EQ(run.list(), rows);
        EXPECT_EQ(run.takeQueries().size(), where ? 1U : 0U);
        // An empty text is part of any other, so for 0 only the rows and the single query are
        // really checked.
        EXPECT_THAT(
            require(getSQLQueryText(run.check().getReader())).toUtf8(), testing::HasSubstr(where ? where : "No SQL"));
    }
}

// Reads the table "odd" with and without the help of the database.
static void compareOddValues(TestRun& run, const std::string& limit, const std::string& nulls)
{
    RDFieldDefinition& id = run.show(run.report.databaseField(u"odd.id"));
    RDFieldDefinition& value = run.report.databaseField(u"odd.v");
    auto list = [&](bool usesDatabase) {
        run.report.definition.options.useIndexForSpeed = usesDatabase;
        run.getManager().discardSavedData();
        return run.list();
    };
    run.report.definition.sorting.addRecordField(id, vxAscendingOrder);
    for (const std::string& condition :
        {std::string("IsNull({odd.v})"), "{odd.v} > " + limit, "{odd.v} < " + limit, "{odd.v} = " + limit}) {
        // The negation is tried too, because a null makes a comparison in SQL unknown, and "not"
        // leaves it unknown.
        for (const std::string& selection : {condition, "not (" + condition + ")"}) {
            require(run.report.select(KTString::fromUtf8(selection)));
            const std::string expected = list(false);
            EXPECT_EQ(list(true), expected) << selection;
            if (selection == "IsNull({odd.v})") {
                // Two equal lists could both be wrong, so the rows that read as null are also
                // compared with a fixed list.
                EXPECT_EQ(expected, nulls);
            }
        }
    }
    // The empty selection brings all rows back, so the grouping by the value meets the odd ones as
    // well.
    require(run.report.select({}));
    run.show(run.report.summary(id, &run.report.addGroup(value)));
    const std::string expected = list(false);
    EXPECT_EQ(list(true), expected) << "in groups";
}

TEST(PushDown, whatReadsAsNullIsNullInTheDatabase)
{
    const std::string numbers = "(1, 1), (2, null), (3, 'NaN'), (4, 'infinity'), (5, '-infinity'), (6, 9)";
    const struct {
        const DatabaseServer& server;
        std::string type;
        std::string values;
        std::string limit;
        // The ids of the rows that read as null, as the report lists them. NaN does and an
        // infinite number doesn't, while infinite timestamps and times outside one day, such as
        // 25:30, do.
        std::string nulls;
    } cases[] = {
        {DatabaseServer::postgreSql(), "numeric", numbers, "5", "2|3"},
        {DatabaseServer::postgreSql(), "double precision", numbers, "5", "2|3"},
        {DatabaseServer::postgreSql(), "real", numbers, "5", "2|3"},
        {DatabaseServer::postgreSql(), "timestamp", "(1, '2024-01-01'), (2, null), (3, 'infinity'), (4, '-infinity')",
            "DateTime(2024, 3, 1, 0, 0, 0)", "2|3|4"},
        {DatabaseServer::mariaDb(), "time", "(1, '10:00'), (2, null), (3, '25:30'), (4, '-1:00')", "Time(12, 0, 0)",
            "2|3|4"},
        {DatabaseServer::mariaDb(), "bit(20)", "(1, 1), (2, null), (3, 70000), (4, 5)", "5", "2"},
    };
    for (const auto& [server, type, values, limit, nulls] : cases) {
        SCOPED_TRACE(type);
        // The cases share one table name with different column types, so the table of the case
        // before has to go first.
        runOnServer(server,
            {"drop table if exists odd", "create table odd (id integer, v " + type + ")",
                "insert into odd values " + values});
        TestRun run;
        addServerTable(server, run.report.document, u"odd");
        compareOddValues(run, limit, nulls);
    }
    // SQLite keeps values that don't fit the declared type: 'x' remains a text and 9e999 becomes
    // infinite. Only the text reads as null here, like row 2.
    for (const auto& [type, nulls] : {std::pair("smallint", "2|3"), {"decimal(9, 2)", "2|3"}}) {
        SCOPED_TRACE(type);
        const DataFile data(("create table odd (id integer, v " + std::string(type)
            + "); insert into odd values (1, 1), (2, null), (3, 'x'), (4, 9e999), (5, 9), (6, 100000)")
                                .c_str());
        TestRun run(data, u"odd");
        compareOddValues(run, "5", nulls);
    }
}

TEST(PushDown, singlePrecisionHasTheDecimalsThatWereWritten)
{
    const std::pair<const DatabaseServer&, std::string> cases[] = {{DatabaseServer::postgreSql(), "real"},
        {DatabaseServer::mariaDb(), "float"}, {DatabaseServer::mariaDb(), "float(9, 2)"}};
    for (const auto& [server, type] : cases) {
        SCOPED_TRACE(type);
        runOnServer(server,
            {"drop table if exists odd", "create table odd (id integer, v " + type + ", d numeric(9, 2))",
                "insert into odd values (1, 19.99, 19.99), (2, 0.07, 0), (3, 20, 20), (4, 1234.56, 1234.56)"});
        TestRun run;
        addServerTable(server, run.report.document, u"odd");
        run.show(run.report.databaseField(u"odd.id"));
        run.report.definition.sorting.addRecordField(run.report.databaseField(u"odd.id"), vxAscendingOrder);
        // The single nearest to 19.99 is about 19.9899998, so comparing it as a double would miss
        // row 1 for "= 19.99" and wrongly put it into the range that excludes 19.99.
        for (const auto& [selection, expected] :
            {std::pair(u"{odd.v} = 19.99", "1"), {u"{odd.v} in 0.07 to_ 19.99", "2"}, {u"{odd.v} <> 19.99", "2|3|4"},
                {u"{odd.v} in [0.07, 1234.56]", "2|4"}, {u"{odd.v} > 19.990001", "3|4"},
                {u"{odd.v} = {odd.d}", "1|3|4"}}) {
            require(run.report.select(selection));
            run.getManager().discardSavedData();
            EXPECT_EQ(run.list(), expected) << KTString(selection).toUtf8();
        }

        // Older reports know such a column as another number. That is no change, but verifying them helps.
        DBDatabaseDefinition& database = DBDatabaseDefinition::of(run.report.definition);
        // Looks the column up anew at each use, so no pointer has to outlive a call of verify.
        auto getColumn = [&] { return database.getTable(0)->getEngineTable().findField(u"v"); };
        getColumn()->setType(QEType::number);
        // Neither pass may report a difference. Once the pass without checkOnly is done, the
        // column must be known as single.
        for (const bool checkOnly : {true, false}) {
            DBVerifyResult result;
            EXPECT_EQ(database.verify({.checkOnly = checkOnly}, result), success);
            EXPECT_EQ(result.differences, 0u);
        }
        EXPECT_EQ(getColumn()->getType(), QEType::single);
    }
}
