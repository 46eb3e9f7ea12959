#include "query/base/QEPlainSQL.h"

using Syntax = QEDialect::Syntax;

// Returns the statements, each on a line, or why they are refused.
static std::string write(std::u16string_view sql, Syntax syntax)
{
    const bool isMySQL = syntax == Syntax::ofMySQL;
    auto statements =
        QEWritePlainSQL(sql, {.hasBackslashEscapes = isMySQL, .hasDoubleQuotedTexts = isMySQL, .syntax = syntax});
    if (statements.failed())
        return "! " + KTString(plat::takeErrorDescription().view()).toUtf8();
    std::string text;
    for (const QEPlainStatement& each : *statements)
        text += (text.empty() ? "" : " | ") + each.sql.toUtf8();
    return text;
}

static bool isRefused(std::u16string_view sql, Syntax syntax) { return write(sql, syntax).starts_with("! "); }

TEST(PlainSQL, onlyReadsAndChangesData)
{
    for (const std::u16string& statement : std::vector<std::u16string> {
             u"set password = password('x')",
             u"SET @a = 1, PASSWORD = 'x'",
             u"/* x */ set/**/password for current_user = 'x'",
             u"set@a = 1, password = 'x'",
             u"/*!50000set password = 'x' */",
             u"set statement max_statement_time = 1 for set password = 'x'",
             u"begin not atomic set password = 'x'; end",
             u"execute immediate concat('set pass', 'word = ...')",
             u"set @s = concat('set pass', 'word = ...'); prepare s from @s; execute s",
             u"set default role r",
             u"select 1; alter role reader password 'x'",
             u"select ';'; alter\nuser reader with password 'x'",
             u"create /* default */ user x",
             u"{oj alter} role reader password 'x'",
             u"select 1; { oj al}ter role reader password 'x'",
             u"do $$ begin execute 'alter ro' || 'le reader password ''x'''; end $$",
             u"do language plpgsql 'begin end'",
             u"create function pg_temp.f() returns void language sql as E'\\x61lter role reader password ''x'''",
             u"grant all on t to public",
             u"select 1; copy t from stdin",
             u"select 1; drop } role reader", // PostgreSQL's driver leaves out what belongs to its braces.
             u"select 1; gra}nt all on t to public",
             u"select 1; create {ts role x --}",
             u"select 1; drop {?user reader",
             u"select 1; dr{fn pi()op role reader",
             u"select 1; drop {fn pi() role reader",
             u"select '{d '''; create /}* x */ user reader",
             u"select '{d '''; create -}}- x\n user reader",
             u"create /{fn *f()}*/ user reader",
             u"select 1; { fn rev oke } all on t from reader",
             u"create schema \"x\"revoke all on t from reader",
             u"begin not atomic declare exit handler for sqlstate '42S02'revoke all on t from reader; end",
             u"drop owned by reader", // revokes what it was granted
             u"reassign/**/owned by reader to writer",
             u"alter table t owner /* /* */ */ to reader",
             u"alter table t disable row level -- x\n security",
             u"drop policy own on t",
             u"alter function f() security definer",
             u"alter routine f() security definer",
             u"set password to random",
             u"set @a = 1, default role r for reader",
             u"select '\\'; drop user reader; select '\\'",
             u"select '\\'; '; drop user reader; select '\\'",
             u"select $a$'$a$; drop user reader; select '$a$'",
             u"if 1 then drop user reader; end if",
             u"begin drop user reader; end", // MariaDB takes it for a block when it is set to be like another server.
             u"select 1; kill 5",
             u"show grants",
             u"show create -- x\n user",
         }) {
        for (const Syntax syntax : {Syntax::ofPostgreSQL, Syntax::ofMySQL})
            EXPECT_TRUE(isRefused(statement, syntax)) << KTString(statement).toUtf8();
    }
    for (const std::u16string_view statement : {
             u" ; select password, 'alter user', 'grant' as set from users; ;",
             u"-- Sales\r\n/* of all */ (select role from users) union select 'revoke'",
             u"-- Anna's; Bob's\nselect 'a; b', \"c; d\" /* it's; all */ from t where name = 'it''s; drop'; select 1",
             u"with u as (select * from staff where name = 'Grant') select * from u",
             u"set@copy = 1, @password = 1; select replace(user, 'a', 'b'), password from t where name = 'Grant'",
             u"drop table if exists t; create temporary table t as select user, role from x group by 1, 2; table t",
             u"insert into seen values (1) on conflict do nothing; select 1",
             u"refresh materialized view totals; select * from totals",
             u"show search_path; show columns from t like 'user'",
             u"select regexp_replace(name, '\\s+', '; '), 'C:\\\\it''s\\\\', 'a; b' from t",
             u"select 'a; b' from {oj a left join b on a.n = b.n} where a.n = '; c'",
             u"{call \"its; own\".\"list; of\"(1)}",
             u"{call change_user('alter; it')}",
             u"{ call own.list }",
             u"select стоимость_продукта_итог from t",
             u"select {fn convert({fn now()}, SQL_CHAR)}, {fn convert ('1; 2', SQL_INTEGER)}, {fn now }, {fn "
             u"insert('a', 1, 1, 'b')}, {ts "
             u"'2026-12-31 "
             u"10:00:00'} /* ; */",
             u"set @a = '{\"role\": {\"create\": [1]}}'; select {fn ucase(user)}, {d '2026-12-31'} from t where a ~ "
             u"'x{2}y;'",
         }) {
        for (const Syntax syntax : {Syntax::ofPostgreSQL, Syntax::ofMySQL, Syntax::standard})
            EXPECT_FALSE(isRefused(statement, syntax)) << KTString(statement).toUtf8();
    }
    for (const std::u16string_view statement : {
             u"set @a = 5--1, password = 'x'",
             u"call sys.\u00C9xecute_prepared_stmt('x')", // The server takes it for the one without an accent.
             u"{ call `SYS` . statement_performance_analyzer('overall', null, 'custom')}",
             u"call \"mysql\".AddGeometryColumn('', 'shop', 'orders drop sum, ', 'g', 0)",
             u"use sys",
             u"set names latin1",
             u"set @a = (1, 2), char set cp850",
             u"set @a = '\\', names latin1, @b='", // Whether this is a text can depend on an earlier command.
             u"set names utf8, @a = 1, character set latin1",
             u"set @@session.`Character_Set_Client` = 'cp850'",
             u"start transaction; begin work(';drop user reader;')", // In one of its modes this is a block.
             u"reset master",
             u"set @a = 1, global init_connect = 'x'", // for all who log on later
             u"set @@ global . init_connect = 'x'",
         })
        EXPECT_TRUE(isRefused(statement, Syntax::ofMySQL)) << KTString(statement).toUtf8();
    EXPECT_FALSE(
        isRefused(u"set names 'utf8mb4'; set character set utf8 collate utf8_bin; set @names = cast(1 as char);"
                  u"call shop.sys(1); call mysql(2)",
            Syntax::ofMySQL));
    EXPECT_FALSE(isRefused(u"savepoint \u0430; rollback to \u0430; start transaction read only, isolation level "
                           u"serializable; reset all",
        Syntax::ofPostgreSQL));
    EXPECT_FALSE(isRefused(u"# Anna's; Bob's\nselect `a;b`, 5--3", Syntax::ofMySQL));
    EXPECT_FALSE(isRefused(u"--Anna's; Bob's\nselect a #>> '{b;c}'", Syntax::ofPostgreSQL));
    EXPECT_FALSE(isRefused(u"declare @a int; exec list_sales @a", Syntax::standard));
}

// A driver has nothing to rewrite in these.
TEST(PlainSQL, isReadByAllAlike)
{
    const struct {
        std::u16string_view sql;
        const char* forPostgreSQL;
        const char* forMySQL;
    } cases[] = {
        {u"select '\\d+', 'C:\\x', 'it''s', a::text, b -> 'c', array[1, 2] from t -- x",
            "select '\\d+', 'C:\\x', 'it''s', a::text, b -> 'c', array[1, 2] from t",
            "select '\\d+', 'C:\\x', 'it''s', a::text, b -> 'c', array[1, 2] from t"},
        {u"select 'C:\\', '; '", "select E'C:\\\\', '; '", "! A report may read and change data, but not run this: '"},
        {u"select 'it\\'s; ', \"it's\" from `a;b`",
            "! A report may read and change data, but not run this: ', \"it's\" from `a;b`",
            "select 'it''s; ', \"it's\" from `a;b`"},
        {u"select e'it\\'s', E'a', $x$it's \\$x$, date'2026-12-31', x'1f', N'a', U&'\\0416'",
            "select 'it''s', 'a', E'it''s \\\\', date '2026-12-31', x'1f', N'a', U&'\\0416'",
            "! This text has no end: '"},
        {u"select 'a'\n 'b', E'\\n'\n'b', E'\\n'\n'\\x'", "! This can be read in several ways: '\\x'",
            "select 'a'\n'b', E'\\n'\n'b', E'\\n'\n'\\x'"},
        {u"/* a; */ select /* b */ 1 /* 'c' */ + 2 -- d\n, 5--3\n; # e\n select 2;;",
            "! A report may read and change data, but not run this: # e\n select 2",
            "select /* b */ 1 + 2\n, 5- -3 | select 2"},
        {u"-- \r alter role reader \n with password 'x'", "with password 'x'", "with password 'x'"},
        {u"/* /* */ select */ alter role reader password 'x'",
            "! A report may read and change data, but not run this: alter role reader password 'x'",
            "select */ alter role reader password 'x'"},
        {u"select /*+ big(t) */ a from t", "select /*+ big(t) */ a from t", "select /*+ big(t) */ a from t"},
        {u"select /*!50000 straight_join */ a from t", "select /*!50000 straight_join */ a from t",
            "select /*!50000 straight_join */ a from t"},
        {u"select /*!50000 'a' */ a", "select a", "! This can be read in several ways: /*!50000 'a' */ a"},
        {u"set /*!50000 password = 'x' */", "set", "! This can be read in several ways: /*!50000 password = 'x' */"},
        {u"show /*!50000grants */ for current_user", "show /*!50000grants */ for current_user",
            "! This can be read in several ways: /*!50000grants */ for current_user"},
        {u"set @a = '\\', password='",
            "! A report may read and change data, but not run this: set @a = '\\', password='",
            "! A report may read and change data, but not run this: set @a = '\\', password='"},
        {u"{call \"s\".f(?, {d '2026-12-31'})}", "SELECT * FROM \"s\".f(?, DATE '2026-12-31' )",
            "CALL \"s\".f(?, {d '2026-12-31'})"},
        {u"{ call f }; {call g()", "! This can be read in several ways: {call g()",
            "! This can be read in several ways: {call g()"},
        {u"select {fn ucase({fn concat(a, ?)})}, {fn now()}, {fn curdate}, {fn s.f(1)}, {ts '2026-12-31 10:00:00'}",
            "select upper(concat(CAST(a AS text), CAST(? AS text))) , now() , current_date , s.f(1) , TIMESTAMP "
            "'2026-12-31 10:00:00'",
            "select {fn ucase({fn concat(a, ?)})}, {fn now()}, {fn curdate}, {fn s.f(1)}, {ts '2026-12-31 10:00:00'}"},
        {u"select {fn timestampadd(SQL_TSI_DAY, ?, a)}, {fn convert(? + 1, SQL_CHAR)}",
            "select (? * INTERVAL '1 day' + a) , CAST(? + 1 AS varchar)",
            "select {fn timestampadd(SQL_TSI_DAY, ?, a)}, {fn convert(? + 1, SQL_CHAR)}"},
        {u"select {fn insert(a, 1, 2, 'x')}, {fn insert(a, ?, 2, ?)}",
            "! This can be read in several ways: insert(a, ?, 2, ?)}",
            "select {fn insert(a, 1, 2, 'x')}, {fn insert(a, ?, 2, ?)}"},
        {u"select a like 'x!%' {escape '!'} from {oj t left join u on t.a = u.a}",
            "select a like 'x!%' ESCAPE '!' from (t left join u on t.a = u.a)",
            "select a like 'x!%' {escape '!'} from {oj t left join u on t.a = u.a}"},
        {u"select '{fn f(', \"{d 'x'}\", {x 1}", "! This can be read in several ways: {x 1}",
            "select '{fn f(', \"{d 'x'}\", {x 1}"},
        {u"select {fn convert(1 + '; drop user reader; --', SQL_CHAR)}",
            "select CAST(1 + '; drop user reader; --' AS varchar)",
            "select {fn convert(1 + '; drop user reader; --', SQL_CHAR)}"},
        {u"select /*/ ' */ '; drop user reader; --'", "select '; drop user reader; --'",
            "select '; drop user reader; --'"},
        {u"select 1 /{fn *'a'}, b -{fn -1}-{fn -1}", "select 1 / *'a' , b - -1 - -1",
            "select 1 /{fn *'a'}, b -{fn -1}-{fn -1}"},
        {u"select {fn ucase('C:\\')}", "select upper(E'C:\\\\')", "! This text has no end: 'C:\\')}"},
        {u"select {d '2026-12-31' + 1}", "! This can be read in several ways: {d '2026-12-31' + 1}",
            "select {d '2026-12-31' + 1}"},
        {u"select a @@identity, f()", "select a @@ identity, f( )", "select a @@identity, f()"},
        {u"select $1", "! This can be read in several ways: $1", "select $1"},
        {u"select a$b, _$$", "! This can be read in several ways: _$$", "select a$b, _$$"},
        {u"select 'a", "! This text has no end: 'a", "! This text has no end: 'a"},
        {u"", "! This is no statement: ", "! This is no statement: "},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(write(each.sql, Syntax::ofPostgreSQL), each.forPostgreSQL) << KTString(each.sql).toUtf8();
        EXPECT_EQ(write(each.sql, Syntax::ofMySQL), each.forMySQL) << KTString(each.sql).toUtf8();
    }
    std::u16string nested = u"select ";
    for (int i = 0; i < 10'000; ++i)
        nested += u"{fn f(";
    EXPECT_TRUE(isRefused(nested, Syntax::ofPostgreSQL));
    std::u16string open = u"select 1 ";
    for (int i = 0; i < 300'000; ++i)
        open += u"$a" + KTString::fromInteger(i).string() + u"$ ";
    EXPECT_TRUE(isRefused(open, Syntax::ofPostgreSQL)) << "at once";
    EXPECT_FALSE(isRefused(u"select " + std::u16string(1'000'000, u'[') + u"'", Syntax::standard)) << "at once";
}
