/*
 * Compares the figures of a cube with those of plain SQL. makeFacts fills a table, makeRandomView
 * lays out views over it, and compareRandomViews runs each view and asks the database for every
 * cell once more, with a condition that Question builds from the members of the cell's row, column
 * and pages. The tables of keys, dimensions and measures tie the two sides together, so they have
 * to agree with the cube description and with the column order of the facts. The remaining tests
 * bring small tables of their own for cases that random views don't reach.
 */
#include "components/cube/PlainSql.h"
#include "components/cube/TestCube.h"
#include "components/query/DatabaseServer.h"
#include "cube/OlapResult.h"

#include <random>
#include <set>

namespace {

// Each key as SQL writes it, and as it stands in a unique name. Captions repeat.
struct Key {
    std::string sql;
    std::string inName;
};
// 9 and 10 sort differently as numbers and as texts. The missing key is written NULL without
// brackets.
const std::vector<Key> years = {{"9", "[9]"}, {"10", "[10]"}, {"-1", "[-1]"}, {"NULL", "NULL"}};
const std::vector<Key> days = {{"'2024-01-31'", "[2024-01-31]"}, {"'2024-02-01'", "[2024-02-01]"}};
const std::vector<Key> prices = {{"1.5", "[1.5]"}, {"10", "[10]"}, {"0.25", "[0.25]"}};
// These keys differ only in case, in a trailing blank or in their delimiters. The text 'NULL' has
// brackets in its unique name and the missing key has none, which is all that tells them apart. A
// closing bracket inside a key is doubled, so x].[y becomes [x]].[y] and remains one part of the
// name.
const std::vector<Key> texts = {{"'a'", "[a]"}, {"'A'", "[A]"}, {"'a '", "[a ]"}, {"''", "[]"}, {"NULL", "NULL"},
    {"'NULL'", "[NULL]"}, {"'O''Neil \"x\"'", "[O'Neil \"x\"]"}, {"'x].[y'", "[x]].[y]"}, {"'{b},{c}'", "[{b},{c}]"},
    {"']'", "[]]]"}, {"'<é&@>'", "[<é&@>]"}};

struct Level {
    std::string column;
    // A reference to one of the tables above, which therefore has to outlive the Level. Two levels
    // may share a table, as both text columns do.
    const std::vector<Key>& keys;
};
struct Dimension {
    std::string name;
    std::vector<Level> levels;
};
// The order of dimensions and levels is also the column order of the facts, because makeFacts
// inserts without a column list. The level at index 0 belongs to members of level 1. A column
// stands here as SQL quotes it, so the quotes in its name are doubled.
const Dimension dimensions[] = {
    {"Time", {{"yr", years}, {"dy", days}}},
    {"Pl]ace", {{"\"a \"\"b\"\"\"", texts}, {"city", texts}}},
    {"Price", {{"price", prices}}},
};
// A cell without rows is empty, whereas COUNT gives 0 there, so both counts are turned into NULL
// in that case. Count remains 0 where rows exist but hold no amount: two rows with NULL amounts
// give Rows 2, Count 0 and an empty Sum.
const std::map<std::string, std::string> measures = {{"Sum", "SUM(amount)"}, {"Rows", "NULLIF(COUNT(*), 0)"},
    {"Count", "CASE WHEN COUNT(*) > 0 THEN COUNT(amount) END"}, {"Min", "MIN(amount)"}, {"Max", "MAX(amount)"},
    {"Avg", "AVG(amount)"}};

// Names and level order have to match the two tables above. The levels with a caption take it from
// label, which is 'same' in each row, so their members can be told apart by their keys alone.
constexpr const char* description = R"(
    <Cube table="facts">
        <Dimension name="Time"><Level key="yr"/><Level key="dy" caption="label"/></Dimension>
        <Dimension name="Pl]ace"><Level key='a "b"' caption="label"/><Level key="city" caption="label"/></Dimension>
        <Dimension name="Price"><Level key="price"/></Dimension>
        <Measure name="Sum" column="amount" function="sum"/><Measure name="Rows" function="count"/>
        <Measure name="Count" column="amount" function="count"/><Measure name="Min" column="amount" function="minimum"/>
        <Measure name="Max" column="amount" function="maximum"/><Measure name="Avg" column="amount" function="average"/>
    </Cube>)";

// Returns the CREATE statement before the INSERT, and callers run them in that order.
std::vector<std::string> makeFacts()
{
    // The fixed seed gives each database the same 150 rows.
    std::mt19937 random(1);
    auto pick = [&](const std::vector<Key>& keys) { return keys[random() % keys.size()].sql + ", "; };
    std::string insert = "INSERT INTO facts VALUES ";
    for (int row = 0; row < 150; ++row) {
        insert += row == 0 ? "(" : ", (";
        for (const Dimension& dimension : dimensions) {
            for (const Level& level : dimension.levels)
                insert += pick(level.keys);
        }
        // Amounts run from -50 to 149. Multiples of 5 become NULL, the others get a quarter
        // appended to their digits: 7 becomes 7.25 and -7 becomes -7.25. Quarters are exact in
        // binary, so sums don't depend on the order of the rows.
        const int amount = static_cast<int>(random() % 200) - 50;
        insert += "'same', " + (amount % 5 == 0 ? "NULL" : std::to_string(amount) + ".25") + ")";
    }
    return {R"(CREATE TABLE facts (yr INTEGER, dy DATE, "a ""b""" VARCHAR(20), city TEXT, price NUMERIC(8, 2),
                                   label VARCHAR(9), amount NUMERIC(9, 2)))",
        insert};
}

// Reads the member's name with the tables above, and not with the provider's parser.
std::string getCondition(const OlapMember& member)
{
    // Level 0 covers all rows and ends the recursion. Its condition is there so that each deeper
    // level can simply append AND.
    if (member.level == 0)
        return "1 = 1";
    // The root must be one of the dimensions above, since the result of the search isn't checked.
    // Members of Measures therefore must not come here.
    const std::string root = member.getAncestor(0)->name.toUtf8();
    const Level& level = std::ranges::find(dimensions, root, &Dimension::name)->levels[member.level - 1];
    // Cuts off the parent's name and the dot after it: [Time].[9] has 10 characters, so
    // [Time].[9].[2024-01-31] is read from index 11, which leaves [2024-01-31].
    const std::string inName = member.uniqueName.mid(member.parent->uniqueName.getCharCount() + 1).toUtf8();
    auto key = std::ranges::find(level.keys, inName, &Key::inName);
    // A name that is escaped in another way than in the tables stops the test here instead of
    // yielding a wrong condition.
    if (key == level.keys.end())
        throw std::runtime_error("No such key: " + member.uniqueName.toUtf8());
    // In SQL nothing equals NULL, so that key needs IS. The day above gives 1 = 1 AND yr = 9 AND
    // dy = '2024-01-31'.
    return getCondition(*member.parent) + " AND " + level.column + (key->sql == "NULL" ? " IS " : " = ") + key->sql;
}

// The plain SQL for one cell. Members are added one after another: a measure replaces the
// aggregate, any other member narrows the condition, so the order of dimensions doesn't matter.
struct Question {
    std::string aggregate = measures.at("Sum");
    std::string condition = "1 = 1";

    void add(const OlapMember& member)
    {
        if (member.getAncestor(0)->name == u"Measures")
            aggregate = measures.at(member.name.toUtf8());
        else
            condition += " AND " + getCondition(member);
    }
    void add(const OlapPosition& position)
    {
        for (const OlapMember* member : position.members) {
            if (member->kind == OlapMember::Kind::regular) {
                add(*member);
                continue;
            }
            // A total covers the rows of any of its parts. Starting from 1 = 0 lets each part
            // begin with OR and makes a total without parts match nothing. AND binds tighter than
            // OR, so only the whole list needs parentheses. A row that belongs to several parts,
            // such as a year and its day, still counts once.
            condition += " AND (1 = 0";
            for (const OlapMember* part : position.parts)
                condition += " OR " + getCondition(*part);
            condition += ")";
        }
    }
};

OlapView makeRandomView(const std::shared_ptr<OlapSession>& session, std::mt19937& random)
{
    OlapView view;
    view.linkToSession(session);
    std::vector<KTString> names = {u"Time", u"Pl]ace", u"Price", u"Measures"};
    std::ranges::shuffle(names, random);
    for (std::size_t i = 0; i < names.size(); ++i) {
        // The first two of the shuffled names get axes 1 and 2, one each, and the other two go to
        // any of 1 to 3. So neither of the first two axes is without a dimension.
        const auto axis = static_cast<OlapAxisNumber>(1 + (i < 2 ? i : random() % 3));
        EXPECT_EQ(view.moveDimension(names[i], axis), success);
        // The first member of the hierarchy is never picked. There must be a second one, or pick
        // would divide by zero.
        std::span<const OlapMember> members = (*view.getHierarchy(names[i]))->getMembers().subspan(1);
        auto pick = [&] { return members[random() % members.size()].uniqueName; };
        OlapDimension& dimension = *view.findDimension(names[i]);
        // The picks are independent: the selected member may be excluded as well, and both opened
        // ones may be the same.
        dimension.selected = {pick()};
        dimension.excluded = {pick()};
        dimension.opened = {pick(), pick()};
        // About one time in three a dimension on pages keeps the current member it has.
        if (axis == OlapAxisNumber::pages && random() % 3 != 0)
            dimension.current = pick();
    }
    for (OlapAxisNumber axis : {OlapAxisNumber::rows, OlapAxisNumber::columns}) {
        if (random() % 2 == 0)
            view.getAxis(axis).subtotals = {{u"Total"}};
    }
    return view;
}

// Returns the names of the regular positions as a set, so order isn't compared. With a null only
// it takes them all, otherwise those whose flag is set.
std::set<std::u16string> listPositions(const OlapResult& result, OlapAxisNumber axis, const std::vector<bool>* only)
{
    std::set<std::u16string> names;
    for (std::size_t i = 0; const OlapPosition& position : result.getAxis(axis).getPositions()) {
        std::u16string name;
        for (const OlapMember* member : position.members)
            name += member->uniqueName;
        // The flag is tested before the kind because the index has to move on at totals too.
        // Otherwise the flags of later positions would shift.
        if ((!only || (*only)[i++]) && position.members[0]->kind == OlapMember::Kind::regular)
            names.insert(name);
    }
    return names;
}

// The facts must already be in the database that both connections read.
void compareRandomViews(const KTString& connectionText, PlainSql& plain, int viewCount)
{
    auto session = OlapSession::open(connectionText);
    ASSERT_EQ(session.code(), success);
    std::mt19937 random(2);
    std::size_t emptyCount = 0;
    std::size_t filledCount = 0;
    for (int round = 0; round < viewCount; ++round) {
        // Through the stored form, which must keep all these names.
        OlapView view;
        ASSERT_EQ(view.readXml(makeRandomView(*session, random).toXml()), success);
        view.linkToSession(*session);
        // Prints the stored view with a failure, from which the random case can be repeated.
        SCOPED_TRACE(view.toXml().toUtf8());

        std::shared_ptr<OlapResult> result = view.run().take();
        std::span<const OlapPosition> rows = result->getAxis(OlapAxisNumber::rows).getPositions();
        std::span<const OlapPosition> columns = result->getAxis(OlapAxisNumber::columns).getPositions();
        std::vector<OlapResult::Cell> cells(result->getNCells());
        ASSERT_EQ(result->readCells(0, cells), success);
        std::vector<bool> isRowFilled(rows.size());
        std::vector<bool> isColumnFilled(columns.size());
        for (std::size_t i = 0; i < cells.size(); ++i) {
            Question question;
            for (const OlapDimension& dimension : view.getAxis(OlapAxisNumber::pages).dimensions)
                question.add(**view.getCurrentMember(dimension.name));
            // Cells run row by row: with 3 columns, cell 7 is in row 2 and column 1, counted from
            // 0.
            question.add(rows[i / columns.size()]);
            question.add(columns[i % columns.size()]);
            const std::optional<double> expected = plain.ask(question.aggregate, question.condition);
            // Compared on its own, because value_or(0) in the next check would take an empty cell
            // for a zero.
            ASSERT_EQ(cells[i].has_value(), expected.has_value()) << question.aggregate << question.condition;
            ASSERT_NEAR(cells[i].value_or(0), expected.value_or(0), 1e-9) << question.aggregate << question.condition;
            ++(expected ? filledCount : emptyCount);
            // A row or column counts as filled if plain SQL found a figure in at least one of its
            // cells. The cube's own answer has no part in this.
            if (expected)
                isRowFilled[i / columns.size()] = isColumnFilled[i % columns.size()] = true;
        }

        // Runs the same view again without empty rows and columns, which must leave just the
        // positions flagged above.
        view.getAxis(OlapAxisNumber::rows).suppressesEmpty = view.getAxis(OlapAxisNumber::columns).suppressesEmpty =
            true;
        std::shared_ptr<OlapResult> suppressed = view.run().take();
        EXPECT_EQ(listPositions(*suppressed, OlapAxisNumber::rows, nullptr),
            listPositions(*result, OlapAxisNumber::rows, &isRowFilled));
        EXPECT_EQ(listPositions(*suppressed, OlapAxisNumber::columns, nullptr),
            listPositions(*result, OlapAxisNumber::columns, &isColumnFilled));
    }
    // Guards against a run that proves little because nearly all cells are empty, or nearly none.
    EXPECT_GT(std::min(emptyCount, filledCount), 200U);

    // No row is lost on the way into a member.
    for (const Dimension& dimension : dimensions) {
        double total = 0;
        // Only members without children are counted, since a parent covers the same rows again. In
        // each dimension they must add up to all 150 rows; a key that is missing from the members
        // makes the sum fall short.
        for (const OlapMember& member : (*(*session)->getHierarchy(KTString::fromUtf8(dimension.name)))->getMembers())
            total += member.hasChildren() ? 0 : *plain.ask("COUNT(*)", getCondition(member));
        EXPECT_EQ(total, plain.ask("COUNT(*)", "1 = 1")) << dimension.name;
    }
}

} // namespace

TEST(CubeFigures, equalPlainSqlOnSQLite)
{
    TestCube cube("", description);
    for (const std::string& statement : makeFacts())
        cube.data.run(statement.c_str());
    PlainSql plain(u"sqlite", cube.data.getConnectionText());
    compareRandomViews(cube.getConnectionText(), plain, 30);
}

TEST(CubeFigures, equalPlainSqlOnPostgreSql)
{
    ASSERT_TRUE(DatabaseServer::postgreSql().isRunning());
    const std::string server = DatabaseServer::postgreSql().getConnectionText();
    PlainSql plain(u"odbc", KTString::fromUtf8(server));
    for (const std::string& statement : makeFacts())
        plain.run(statement);
    // Only the description file of this object is used. The facts are on the server.
    TestCube files("", description);
    compareRandomViews(KTString::fromUtf8("olap:odbc:;" + server + ";CUBE=" + files.getDescriptionPath()), plain, 10);
}

TEST(CubeFigures, keepKeysApartThatTheDatabaseTakesForEqual)
{
    ASSERT_TRUE(DatabaseServer::mariaDb().isRunning());
    const std::string server = DatabaseServer::mariaDb().getConnectionText();
    // One 'a' and two 'A': a comparison that ignores case would count 3 for [D].[A] instead of 2.
    const std::string insert = "INSERT INTO t VALUES ('a'), ('A'), ('A')";
    PlainSql plain(u"odbc", KTString::fromUtf8(server));
    plain.run("CREATE TABLE t (k VARCHAR(9))");
    plain.run(insert);
    TestCube cube(("CREATE TABLE t (\"k \" TEXT COLLATE NOCASE);" + insert).c_str(),
        R"(<Cube table="t"><Dimension name="D"><Level key="k"/></Dimension><Measure name="N" function="count"/></Cube>)");

    const KTString onServer = KTString::fromUtf8("olap:odbc:;" + server + ";CUBE=" + cube.getDescriptionPath());
    for (const KTString& text : {cube.getConnectionText(), onServer}) {
        auto view = TestCube::makeView(OlapSession::open(text).take(), {}, {});
        ASSERT_EQ(view->setCurrentMember(u"D", u"[D].[A]"), success);
        OlapResult::Cell cell[1];
        ASSERT_EQ(view->run().take()->readCells(0, cell), success);
        EXPECT_EQ(cell[0], 2);
    }
}

// The server comes back with other settings, by which what stood for a name is a text.
TEST(CubeFigures, areAskedForByTheRulesOfANewSession)
{
    ASSERT_TRUE(DatabaseServer::mariaDb().isRunning());
    std::string server = DatabaseServer::mariaDb().getConnectionText();
    PlainSql plain(u"odbc", KTString::fromUtf8(server));
    // The cube gets a user of its own, so that its connection can be cut without cutting this one.
    // A global mode applies to connections made later, so it has to be set before the session
    // opens. Under ANSI_QUOTES, double quotes enclose a name.
    for (const char* statement : {"CREATE TABLE visits (k INTEGER)", "INSERT INTO visits VALUES (1), (2)",
             "CREATE USER visitor IDENTIFIED BY 'secret'", "GRANT SELECT ON tests.* TO visitor",
             "SET GLOBAL sql_mode = 'ANSI_QUOTES'"})
        plain.run(statement);
    server.replace(server.find("tester"), 6, "visitor");
    TestCube files("",
        R"(<Cube table="visits"><Dimension name="D"><Level key="k"/></Dimension><Measure name="N" function="count"/></Cube>)");
    const std::shared_ptr<OlapSession> session =
        OlapSession::open(KTString::fromUtf8("olap:odbc:;" + server + ";CUBE=" + files.getDescriptionPath())).take();

    // The mode is reset before the connection is cut, so that the next one surely starts with the
    // default, in which double quotes enclose a text.
    plain.run("SET GLOBAL sql_mode = DEFAULT");
    plain.run("KILL USER visitor");
    OlapResult::Cell cell[1];
    ASSERT_EQ(TestCube::makeView(session, {}, {})->run().take()->readCells(0, cell), success);
    EXPECT_EQ(cell[0], 2);
}

TEST(CubeFigures, addUpWhatAServerKeepsShortAsAReportDoes)
{
    ASSERT_TRUE(DatabaseServer::postgreSql().isRunning());
    const std::string server = DatabaseServer::postgreSql().getConnectionText();
    PlainSql plain(u"odbc", KTString::fromUtf8(server));
    plain.run("CREATE TABLE weights AS SELECT 1 AS k, CAST(19.99 AS REAL) AS w FROM generate_series(1, 1000)");
    // In PostgreSQL a NaN makes the sum and the average NaN and counts as the greatest value. The
    // expected figures are those of the other 1000 rows.
    plain.run("INSERT INTO weights VALUES (1, 'NaN')");
    for (const auto& [function, expected] : {std::pair("sum", 19990.0), {"average", 19.99}, {"maximum", 19.99}}) {
        TestCube files("",
            (std::string(R"(<Cube table="weights"><Dimension name="D"><Level key="k"/></Dimension>)")
                + R"(<Measure name="W" column="w" function=")" + function + R"("/></Cube>)")
                .c_str());
        const std::shared_ptr<OlapSession> session =
            OlapSession::open(KTString::fromUtf8("olap:odbc:;" + server + ";CUBE=" + files.getDescriptionPath()))
                .take();
        OlapResult::Cell cell[1];
        ASSERT_EQ(TestCube::makeView(session, {}, {})->run().take()->readCells(0, cell), success);
        // Near 19990 neighbouring REAL values are about 0.002 apart, so a sum kept in that type
        // can't be relied on to come within 0.001. An empty cell counts as 0 and fails.
        EXPECT_NEAR(cell[0].value_or(0), expected, 0.001) << function;
    }
}
