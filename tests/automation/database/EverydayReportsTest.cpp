// Reports that people write every day. Each figure is compared with plain SQL, on SQLite and on a server.

#include "data/ServerShop.h"
#include "lumo/Host.h"
#include "platform/com/SafeArray.h"

namespace {

// Invoices of a year and a half, with nulls in each column but the first.
std::string makeInvoices()
{
    // The 240 rows follow from n alone, so the same statement comes out on each run. The null
    // conditions use different primes, which spreads the gaps over different rows: n = 3 lacks the
    // client, 4 the due date, 5 the amount and 6 the unpaid flag.
    std::string rows;
    for (int n = 1; n <= 240; ++n) {
        char issued[16];
        char due[16];
        // The term n * 7 % 19 + 5 counts months from January 2022 and lies between 5 and 23, so
        // the dates run from June 2022 to December 2023. For n = 1 it is 12, which gives year
        // 2023, month 1 and day 1 + 11 = 12. Days stop at 28, so they exist in February too.
        std::snprintf(issued, sizeof issued, "'%d-%02d-%02d'", 2022 + (n * 7 % 19 + 5) / 12, 1 + (n * 7 % 19 + 5) % 12,
            1 + n * 11 % 28);
        // Multiples of three fall due in January 2024 and the others between September and
        // December 2023, on both sides of the print date in compare(). For n = 1 the date is
        // 2023-10-06, for n = 3 it is 2024-01-16.
        std::snprintf(due, sizeof due, "'%d-%02d-%02d'", n % 3 ? 2023 : 2024, n % 3 ? 9 + n % 4 : 1, 1 + n * 5 % 28);
        // The flag beside a value tells whether it is written or replaced by null. Client numbers
        // go from 1 to 13, so client 14 has no invoice. Amounts may be negative: n = 1 gives 37 -
        // 90 = -53 before the point and 13 + 10 = 23 after it, hence -53.23. Adding 10 keeps the
        // part after the point at two digits.
        const std::pair<bool, std::string> values[] = {
            {true, std::to_string(n)},
            {n % 17 != 3, std::to_string(1 + n * 7 % 13)},
            {n % 23 != 0, issued},
            {n % 19 != 4, due},
            {n % 11 != 5, std::to_string(n * n * 37 % 3000 - 90) + "." + std::to_string(n * 13 % 90 + 10)},
            {n % 13 != 6, std::to_string(n % 5 != 0)},
        };
        std::string row;
        // The first value of a row brings the bracket and the later ones a comma. The values have
        // to keep the order of the columns in the create statement, because the insert names no
        // columns.
        for (const auto& [hasValue, value] : values)
            row += (row.empty() ? "(" : ", ") + (hasValue ? value : "null");
        rows += (n > 1 ? ", " : "") + row + ")";
    }
    return "insert into invoices values " + rows;
}

// Both databases run these statements in this order. The drops come first because each call of
// compare() creates the tables anew. Gray has no country and Nobody has no invoice, which matters
// to the tests that group by country or keep clients without invoices.
const std::string everydayTables[] = {
    "drop table if exists invoices",
    "drop table if exists clients",
    "create table invoices (id integer primary key, client integer, issued date, due date, amount numeric(10, 2),"
    " unpaid integer)",
    makeInvoices(),
    "create table clients (id integer primary key, name varchar(20), country varchar(2))",
    "insert into clients values (1, 'Ames', 'US'), (2, 'Bode', 'DE'), (3, 'Cruz', 'US'), (4, 'Dorn', 'AT'),"
    " (5, 'Ekman', 'SE'), (6, 'Foss', 'NO'), (7, 'Gray', null), (8, 'Holm', 'SE'), (9, 'Ives', 'GB'),"
    " (10, 'Jung', 'DE'), (11, 'Kern', 'AT'), (12, 'Lund', 'NO'), (13, 'Moss', 'GB'), (14, 'Nobody', 'DE')",
};

// A test hands compare() two descriptions of one result: a function that builds the report with
// the helpers, and SQL that prints the same words. The helpers act on the current report, and
// add() reads m_isOnServer, so one design serves both databases. The order of calls counts, since
// tables and columns are addressed by position and objects are placed from left to right.
class EverydayReports : public HostTest {
protected:
    void add(const char16_t* table) const
    {
        // A table is found through a connection string on the server and through the path of the
        // file on SQLite. The designs needn't know which, as compare() sets the flag before it
        // calls them.
        const Late tables = report(u"Database")(u"Tables");
        if (m_isOnServer)
            tables(u"Add", table, Variant(), getServerShop().view(), Variant(), u"vxdb_odbc.dll");
        else
            tables(u"Add", text(data.getPath()), table);
    }
    // Clients with their invoices.
    void addBoth(VXLinkJoinType join = vxJTEqual) const
    {
        // Clients have to be added first, as table 1, and invoices second, as table 2. The link
        // below and the calls of column() rely on these positions.
        add(u"clients");
        add(u"invoices");
        const Late tables = report(u"Database")(u"Tables");
        report(u"Database")(u"Links")(
            u"Add", tables[1], tables[2], u"{clients.id}", u"{invoices.client}", +join, +vxLTLookupParallel, false, 0);
    }
    Late section(const char16_t* code) const { return report(u"Sections")[code]; }
    void hide(std::initializer_list<const char16_t*> areas) const
    {
        for (const char16_t* code : areas)
            report(u"Areas")[code].put(u"Suppress", true);
    }
    // Puts the object beside the others in its section.
    Late place(const Late& object, const char16_t* code) const
    {
        // The count of a section starts at 0, so its objects get the lefts 0, 1900, 3800 and so
        // on. With a width of 1800 they stay 100 apart and don't overlap. The words of a line then
        // come out in the order in which the objects were added, which must be the order of the
        // columns in the SQL.
        object.put(u"Left", 1900 * m_places[code]++);
        object.put(u"Width", 1800);
        return object;
    }
    Late show(const char16_t* code, const Variant& field) const
    {
        // The left of 0 is only a start, as place() moves the object to the next free position.
        return place(section(code)(u"AddFieldObject", field, 0, 0), code);
    }
    Late total(const char16_t* code, const char16_t* field, VXSummaryType type) const
    {
        return place(section(code)(u"AddSummaryFieldObject", field, +type, 0, 0), code);
    }
    Late formula(const char16_t* name, const char16_t* text) const
    {
        return report(u"FormulaFields")(u"Add", name, text);
    }
    Late group(const Variant& field, VXGroupCondition condition = vxGCAnyValue) const
    {
        // The area returned is that of the first group, so this fits reports with a single group,
        // as the designs here have. Options for sorting and for named groups are set on that area.
        report(u"AddGroup", -1, field, +condition, +vxAscendingOrder);
        return report(u"Areas")[u"GH1"];
    }
    // Both positions count from 1. Column 2 of table 1 is the client's name after addBoth(), but
    // the invoice's client number where invoices are the only table.
    Late column(int table, int position) const { return report(u"Database")(u"Tables")[table](u"Fields")[position]; }

    // Returns the words of the report with one blank between them, and numbers without separators.
    std::string getPage() const
    {
        const std::string file = folder / "page.pdf";
        EXPECT_EQ(exportPdf(report, file), "");
        // The inner substitution is unquoted, so the shell splits the text at blanks and line
        // breaks, and echo joins the words again with single blanks. A form feed doesn't part
        // words for the shell and would stick to the first word of the next page, so tr deletes
        // it. Without commas 1,234.50 becomes 1234.50, as printf writes it in the SQL.
        return outputOf("printf %s \"$(echo $(pdftotext -layout " + file + " - | tr -d '\\f,'))\"");
    }
    std::string ask(const std::string& sql) const
    {
        // The stream is a temporary that ends with this statement, so the file is closed before
        // sqlite3 reads it. Going through a file also keeps the quotes of the query away from the
        // shell.
        std::ofstream(folder / "query") << sql;
        // Columns are parted by a blank and rows by line breaks, and the shell evens them out as
        // in getPage(). A null prints nothing and leaves no word, just as an empty field does in
        // the report. With -bail, sqlite3 stops at the first statement that fails.
        return outputOf("printf %s \"$(echo $(sqlite3 -bail -separator ' ' " + data.getPath() + " < "
            + (folder / "query") + "))\"");
    }
    // Each row of the queries is a line of the report.
    void compare(const std::function<void()>& design, const std::string& sql)
    {
        // Pointers are enough here, because the strings in everydayTables live until the program
        // ends.
        std::vector<const char*> all;
        for (const std::string& statement : everydayTables) {
            data.run(statement.c_str());
            all.push_back(statement.c_str());
        }
        // SQLite computes the expected words once, and the report on the server is held to them as
        // well. The queries are therefore written for SQLite and may use its own functions, such
        // as julianday.
        const std::string expected = ask(sql);
        for (const bool isOnServer : {false, true}) {
            SCOPED_TRACE(isOnServer ? "PostgreSQL" : "SQLite");
            m_isOnServer = isOnServer;
            // SQLite has its tables from the loop above, so the list is empty in the first round.
            // The second round fills the server with the same rows.
            for (const char* statement : isOnServer ? all : std::vector<const char*>())
                runOn(getServerShop(), {statement});
            // The new report has empty sections, so the positions have to start at 0 again.
            // Otherwise the objects of the second round would stand further to the right.
            m_places.clear();
            report = application(u"NewReport");
            // The SQL names fixed days, so the formulas with CurrentDate and LastFullMonth must
            // see this date and not the day of the run.
            report.put(u"PrintDate", plat::VariantDate {45306}); // 15 January 2024
            design();
            EXPECT_EQ(getPage(), expected);
            reopen(); // with the records
            // Setting the date again makes the second page independent of whether reopening kept
            // it.
            report.put(u"PrintDate", plat::VariantDate {45306});
            EXPECT_EQ(getPage(), expected);
        }
    }

private:
    bool m_isOnServer = false;
    // Number of objects placed so far, by section code. It is mutable because the const helpers
    // count in it.
    mutable std::map<std::u16string, int> m_places;
};

} // namespace

TEST_F(EverydayReports, openItemsByAge)
{
    compare(
        [&] {
            add(u"invoices");
            // Invoices with a flag of 0 and those with a null flag both fall out, as they do with
            // the where clause of the SQL.
            report.put(u"RecordSelectionFormula", u"{invoices.unpaid} = 1");
            // The test for null comes first, so that no comparison meets a missing date. With the
            // print date of 15 January 2024, a due date of 16 December is 30 days old and gives
            // '1-30', 15 December gives '31-60', 16 November is 60 days old and still '31-60', and
            // 15 November is 'older'. The groups are sorted as text, like the SQL: 1-30, 31-60,
            // current, older, undated.
            group(formula(u"age",
                u"if IsNull({invoices.due}) then 'undated' else if {invoices.due} >= CurrentDate then 'current'"
                u" else if CurrentDate - {invoices.due} <= 30 then '1-30' else if CurrentDate - {invoices.due} <= 60"
                u" then '31-60' else 'older'"));
            show(u"GF1", u"{@age}");
            total(u"GF1", u"{invoices.id}", vxSTCount);
            total(u"GF1", u"{invoices.amount}", vxSTSum);
            total(u"RF", u"{invoices.amount}", vxSTSum);
            // Header and details are hidden because the query has one line for each group, and
            // that line is the footer.
            hide({u"GH1", u"D"});
        },
        R"(select case when due is null then 'undated' when due >= '2024-01-15' then 'current'
            when julianday('2024-01-15') - julianday(due) <= 30 then '1-30'
            when julianday('2024-01-15') - julianday(due) <= 60 then '31-60' else 'older' end as age,
            count(*), printf('%.2f', sum(amount)) from invoices where unpaid = 1 group by age order by age;
        select printf('%.2f', sum(amount)) from invoices where unpaid = 1;)");
}

TEST_F(EverydayReports, lastMonthAgainstTheMonthBefore)
{
    compare(
        [&] {
            addBoth();
            // The last full month before 15 January 2024 is December 2023. An invoice without a
            // date must add nothing to either sum, and the SQL leaves its value null for the same
            // reason.
            formula(u"last", u"if {invoices.issued} in LastFullMonth then {invoices.amount} else 0");
            // DateSerial accepts months and days outside their usual range. Month 1 - 2 = -1 of
            // 2024 is November 2023, and day 0 of month 0 is the day before 1 December 2023, so
            // the range runs from 1 to 30 November.
            formula(u"before",
                u"if {invoices.issued} in DateSerial(Year(CurrentDate), Month(CurrentDate) - 2, 1) to"
                u" DateSerial(Year(CurrentDate), Month(CurrentDate) - 1, 0) then {invoices.amount} else 0");
            group(column(1, 2));
            show(u"GF1", u"{clients.name}");
            total(u"GF1", u"{@last}", vxSTSum);
            total(u"GF1", u"{@before}", vxSTSum);
            // The earlier sum is compared with 0 before it divides, so a client without sales in
            // November gets 'new'. From 200 to 250 the result is (250 - 200) / 200 * 100, written
            // as 25.0%. The empty last argument of ToText leaves out the separator of thousands.
            formula(u"change",
                u"if Sum({@before}, {clients.name}) = 0 then 'new' else ToText((Sum({@last}, "
                u"{clients.name}) - Sum({@before}, {clients.name})) / Sum({@before}, {clients.name}) "
                u"* 100, 1, '') + '%'");
            show(u"GF1", u"{@change}");
            total(u"RF", u"{@last}", vxSTSum);
            total(u"RF", u"{@before}", vxSTSum);
            hide({u"GH1", u"D"});
        },
        R"(create temp view months as select name, amount,
            case when issued between '2023-12-01' and '2023-12-31' then amount when issued is not null then 0 end last,
            case when issued between '2023-11-01' and '2023-11-30' then amount when issued is not null then 0 end before
            from clients join invoices on clients.id = client;
        select name, printf('%.2f', sum(last)), printf('%.2f', sum(before)), case when sum(before) = 0 then 'new'
            else printf('%.1f%%', (sum(last) - sum(before)) / sum(before) * 100) end from months group by name;
        select printf('%.2f', sum(last)), printf('%.2f', sum(before)) from months;)");
}

TEST_F(EverydayReports, topTenCustomersWithOthers)
{
    compare(
        [&] {
            addBoth();
            // The area is kept because the options for the top groups are set on it further down,
            // once the sum exists by which they are ranked.
            const Late area = group(column(1, 2));
            show(u"GF1", report(u"GroupNameFields")[1]);
            const Late sum = total(u"GF1", u"{invoices.amount}", vxSTSum);
            total(u"GF1", u"{invoices.id}", vxSTCount);
            area.put(u"TopOrBottomNGroupSortOrder", +vxTopNGroups);
            area.put(u"NumberOfTopOrBottomNGroups", 10);
            // The groups are ranked by the field behind the sum in the footer, so that object has
            // to be created before this line.
            area.put(u"TopOrBottomNSortField", sum(u"Field"));
            // Thirteen clients have invoices, so three remain after the top ten. They must be
            // merged into one line named Others with their joint sum and count, and the total in
            // the report footer still covers all thirteen.
            area.put(u"DiscardOtherGroups", false);
            total(u"RF", u"{invoices.amount}", vxSTSum);
            hide({u"GH1", u"D"});
        },
        R"(create temp table ranks as select name, sum(amount) total, count(*) number,
            row_number() over (order by sum(amount) desc) place
            from clients join invoices on clients.id = client group by name;
        select name, printf('%.2f', total), number from ranks where place <= 10 order by place;
        select 'Others', printf('%.2f', sum(total)), sum(number) from ranks where place > 10;
        select printf('%.2f', sum(total)) from ranks;)");
}

TEST_F(EverydayReports, withoutRecordsAndWithOne)
{
    // Ids start at 1, so 0 finds no record. Invoice 7 belongs to client 11 and has the amount
    // 1723.11, which gives "Found 11 1723.11 1723.11 1 1 1723.11".
    for (const std::string id : {"0", "7", "5"}) { // 5 has no amount
        SCOPED_TRACE(id);
        // The tables are created anew for each id. The temporary view may keep its name, because
        // it ends with the sqlite3 process that made it.
        compare(
            [&] {
                add(u"invoices");
                report.put(u"RecordSelectionFormula", text("{invoices.id} = " + id));
                // The count has to be 0 and not null when there are no records, or the comparison
                // would not lead to the message.
                formula(u"found", u"if Count({invoices.id}) = 0 then 'No records found' else 'Found'");
                show(u"RH", u"{@found}").put(u"Width", 4000);
                group(column(1, 2));
                show(u"GH1", u"{invoices.client}").put(u"DecimalPlaces", 0);
                // With a single record the average in the group footer equals the amount, so the
                // query prints the amount twice. For invoice 5 both stay blank, and the client
                // number stands alone.
                show(u"D", u"{invoices.amount}");
                total(u"GF1", u"{invoices.amount}", vxSTAverage);
                total(u"RF", u"{invoices.id}", vxSTCount);
                total(u"RF", u"{invoices.amount}", vxSTCount);
                // The two counts before this show 0 when there is nothing to count, while a sum of
                // no amounts is blank. Invoice 5 therefore ends with "1 0" and nothing after it.
                total(u"RF", u"{invoices.amount}", vxSTSum);
            },
            "create temp view found as select * from invoices where id = " + id + R"(;
            select case when count(*) = 0 then 'No records found' else 'Found' end from found;
            select client, printf('%.2f', amount), printf('%.2f', amount) from found where amount is not null;
            select client from found where amount is null;
            select count(*), count(amount), case when count(amount) > 0 then printf('%.2f', sum(amount)) end from found;)");
    }
}

TEST_F(EverydayReports, nullsInEachPlace)
{
    compare(
        [&] {
            add(u"invoices");
            // Invoices without a client form a group of their own. It comes first, as nulls do in
            // SQLite's order, and its client number is blank.
            group(column(1, 2));
            show(u"GF1", u"{invoices.client}").put(u"DecimalPlaces", 0);
            // Ids are never null, so this counts the records and matches count(*). The next count
            // skips missing amounts and may be lower.
            total(u"GF1", u"{invoices.id}", vxSTCount);
            total(u"GF1", u"{invoices.amount}", vxSTCount);
            total(u"GF1", u"{invoices.amount}", vxSTAverage);
            total(u"GF1", u"{invoices.amount}", vxSTMaximum);
            total(u"RF", u"{invoices.due}", vxSTCount);
            // A missing client isn't counted as a value, so the result is 13, although there are
            // 14 groups.
            total(u"RF", u"{invoices.client}", vxSTDistinctCount);
            total(u"RF", u"{invoices.amount}", vxSTAverage);
            // The formula has no else, so a paid invoice gets no amount of its own. The sum must
            // equal that of the unpaid invoices alone.
            formula(u"open", u"if {invoices.unpaid} = 1 then {invoices.amount}");
            total(u"RF", u"{@open}", vxSTSum);
            hide({u"GH1", u"D"});
        },
        R"(select client, count(*), count(amount), printf('%.2f', avg(amount)), printf('%.2f', max(amount))
            from invoices group by client order by client;
        select count(due), count(distinct client), printf('%.2f', avg(amount)) from invoices;
        select printf('%.2f', sum(amount)) from invoices where unpaid = 1;)");
}

// A record whose group field is null is among the others, unless a condition asks for nulls.
TEST_F(EverydayReports, groupsByConditionInASpecifiedOrder)
{
    compare(
        [&] {
            // The outer join keeps Nobody, whose one record has a null in each column of the
            // invoices. It has to be counted under Others.
            addBoth(vxJTLeftOuter);
            // The strings stand in pairs, a name followed by its condition. The first condition
            // that holds decides: a Swedish invoice of 2500 counts as Nordic and not as Large.
            plat::SafeArray groups = plat::SafeArray::of<plat::Bstr>(2, 2);
            *groups.getIf<plat::Bstr>() = {
                u"Nordic", u"{clients.country} in ['SE', 'NO']", u"Large", u"{invoices.amount} > 2000"};
            // The group field is the country. Gray has none, so his invoices go to Others even
            // above 2000, which is why the SQL asks for a country before it looks at the amount.
            const Late area = group(column(1, 3));
            area.put(u"SortDirection", +vxSpecifiedOrder);
            area.put(u"SpecifiedGroups", groups);
            show(u"GF1", report(u"GroupNameFields")[1]);
            // The client's id is present in the record of Nobody too, so this count matches
            // count(*), while a count of invoice ids would miss that record.
            total(u"GF1", u"{clients.id}", vxSTCount);
            total(u"GF1", u"{invoices.amount}", vxSTSum);
            hide({u"GH1", u"D"});
        },
        R"(select name, count(*), printf('%.2f', sum(amount)) from (select amount,
            case when country in ('SE', 'NO') then 'Nordic' when country is not null and amount > 2000 then 'Large' else 'Others' end name,
            case when country in ('SE', 'NO') then 1 when country is not null and amount > 2000 then 2 else 3 end place
            from clients left join invoices on clients.id = client) group by name order by place;)");
}

TEST_F(EverydayReports, twoRunningTotals)
{
    compare(
        [&] {
            addBoth();
            group(column(1, 2));
            // Running totals depend on the order of the records. Sorting by invoice id, downwards,
            // fixes that order within a client, and the window functions of the SQL use the same
            // one.
            report(u"RecordSortFields")(u"Add", column(2, 1), +vxDescendingOrder);
            const Late balance = report(u"RunningTotalFields")(u"Add", u"balance");
            balance(u"SetSummarizedField", u"{invoices.amount}");
            // The balance starts again with each client. The other total has no reset and runs on
            // through the whole report.
            balance.put(u"ResetGroupNumber", 1);
            const Late large = report(u"RunningTotalFields")(u"Add", u"large");
            large(u"SetSummarizedField", u"{invoices.amount}");
            large.put(u"SummaryType", +vxSTCount);
            // Amounts that fail the condition, and missing ones, leave the count as it is. The
            // amounts 1600, null and 1400 of one client give counts of 1, 1, 1 if none came
            // before, and balances of 1600, 1600, 3000.
            large.put(u"EvaluateConditionFormula", u"{invoices.amount} > 1500");
            show(u"D", u"{invoices.id}").put(u"DecimalPlaces", 0);
            show(u"D", u"{#balance}");
            show(u"D", u"{#large}");
            // In the footer the balance has passed the last record of the client, so it must equal
            // the plain sum of the group.
            show(u"GF1", u"{#balance}");
            hide({u"GH1"});
        },
        R"(create temp view lines as select name, invoices.id id, amount,
            sum(amount) over (partition by name order by invoices.id desc) balance,
            sum(coalesce(amount > 1500, 0)) over (order by name, invoices.id desc) large
            from clients join invoices on clients.id = client;
        select line from (select name, 0 place, -id number,
            id || ' ' || case when balance is null then '' else printf('%.2f ', balance) end || large line from lines
            union all select name, 1, 0, printf('%.2f', sum(amount)) from lines group by name)
            order by name, place, number;)");
}

TEST_F(EverydayReports, percentOfASum)
{
    compare(
        [&] {
            addBoth();
            group(column(1, 3));
            show(u"GF1", u"{clients.country}");
            total(u"GF1", u"{invoices.amount}", vxSTSum);
            // This summary takes the sum of a country and shows it as a share of the grand total,
            // with a percent sign. It needs more arguments than total() passes, so place() is
            // called directly.
            place(section(u"GF1")(u"AddSummaryFieldObject", u"Sum ({invoices.amount}, {clients.country})",
                      +vxSTDPercentage, 0, 0, 0),
                u"GF1");
            // The same share is computed by hand and printed without the sign. For 250 out of 1000
            // the line ends with "25.00% 25.00", and the query computes both from one expression.
            formula(u"share", u"ToText(100 * Sum({invoices.amount}, {clients.country}) / Sum({invoices.amount}), 2)");
            show(u"GF1", u"{@share}");
            hide({u"GH1", u"D"});
        },
        R"(select country, printf('%.2f', sum(amount)), printf('%.2f%%', 100 * sum(amount) / (select sum(amount)
            from clients join invoices on clients.id = client)), printf('%.2f', 100 * sum(amount) / (select sum(amount)
            from clients join invoices on clients.id = client))
            from clients join invoices on clients.id = client group by country order by country;)");
}

TEST_F(EverydayReports, monthsWithTheYearToDate)
{
    compare(
        [&] {
            add(u"invoices");
            // The lower bound drops the invoices of 2022. Those without a date meet neither
            // comparison and fall out as well, in the formula as in the SQL.
            report.put(
                u"RecordSelectionFormula", u"{invoices.issued} >= #1/1/2023# and {invoices.issued} < CurrentDate");
            // Days of one month share a group, because the condition groups by month instead of by
            // single dates. Column 3 is the date of issue here, as invoices are table 1.
            group(column(1, 3), vxGCMonthly);
            formula(u"month", u"ToText({invoices.issued}, 'yyyy-MM')");
            show(u"GF1", u"{@month}");
            total(u"GF1", u"{invoices.amount}", vxSTSum);
            const Late passed = report(u"RunningTotalFields")(u"Add", u"passed");
            passed(u"SetSummarizedField", u"{invoices.amount}");
            // The sum starts again at a record whose year differs from that of the record before
            // it, which corresponds to the partition by year in the SQL. Months of 100, 50 and 25
            // within one year print 100, 150 and 175 in their footers.
            passed.put(u"ResetConditionFormula", u"Year({invoices.issued}) <> Year(Previous({invoices.issued}))");
            show(u"GF1", u"{#passed}");
            hide({u"GH1", u"D"});
        },
        R"(select strftime('%Y-%m', issued) month, printf('%.2f', sum(amount)),
            printf('%.2f', sum(sum(amount)) over (partition by strftime('%Y', issued) order by strftime('%Y-%m', issued)))
            from invoices where issued >= '2023-01-01' and issued < '2024-01-15' group by month order by month;)");
}

TEST_F(EverydayReports, customersWithWhatTheyOwe)
{
    compare(
        [&] {
            add(u"clients");
            show(u"D", u"{clients.name}");
            // The subreport stands at 3000, to the right of the name, so both are read as one
            // line.
            const Late object = section(u"D")(u"AddSubreportObject", u"owed", 3000, 0);
            const Late inner = object(u"OpenSubreport");
            // The helpers act on the member named report, so the subreport takes its place while
            // add() gives it its table. The main report must be put back before compare() prints.
            const Late outer = std::exchange(report, inner);
            add(u"invoices");
            inner.put(u"RecordSelectionFormula", u"{invoices.unpaid} = 1");
            // The count is tested first, so no sum is written for a client who owes nothing. Two
            // invoices of 100 and 50 give "150.00 in 2".
            inner(u"FormulaFields")(u"Add", u"owed",
                u"if Count({invoices.id}) = 0 then 'nothing' else ToText(Sum({invoices.amount}), 2, '') + ' in ' + "
                u"ToText(Count({invoices.id}), 0)");
            inner(u"Sections")[u"RF"](u"AddFieldObject", u"{@owed}", 0, 0).put(u"Width", 4000);
            inner(u"Areas")[u"D"].put(u"Suppress", true);
            report = outer;
            // The link limits the subreport to the invoices of the client in the current record.
            // Nobody still gets a line, "Nobody nothing", which the left join yields in the SQL.
            object(u"Links")(u"Add", u"{clients.id}", u"{invoices.client}");
        },
        R"(select name, case when count(invoices.id) = 0 then 'nothing'
            else printf('%.2f in %d', sum(amount), count(invoices.id)) end
            from clients left join invoices on clients.id = client and unpaid = 1 group by clients.id;)");
}

// The subreport's own parameter is of another type than what it is linked to.
TEST_F(EverydayReports, aPeriodForASubreport)
{
    const plat::VariantDate first {45261}; // 1 December 2023
    const plat::VariantDate last {45268};
    // Both cases share this design and differ in the kind of parameter, the selection in the
    // subreport and the way the value is set. The main report holds a date parameter, the
    // subreport one for date and time.
    auto showInvoices = [&](VXDiscreteOrRangeKind kind, const char16_t* selection, auto setPeriod) {
        add(u"clients");
        // One client is enough, so the subreport is printed once. It isn't linked by client and
        // lists the invoices of all of them.
        report.put(u"RecordSelectionFormula", u"{clients.id} = 1");
        const Late period = report(u"ParameterFields")(u"Add", u"period", +vxDateField);
        period.put(u"DiscreteOrRangeKind", +kind);
        setPeriod(period);
        const Late object = section(u"D")(u"AddSubreportObject", u"issued", 0, 0);
        const Late inner = object(u"OpenSubreport");
        const Late outer = std::exchange(report, inner);
        add(u"invoices");
        report = outer;
        inner(u"ParameterFields")(u"Add", u"times", +vxDateTimeField).put(u"DiscreteOrRangeKind", +kind);
        inner.put(u"RecordSelectionFormula", selection);
        inner(u"Sections")[u"D"](u"AddFieldObject", u"{invoices.id}", 0, 0).put(u"DecimalPlaces", 0);
        // The value passes from the date parameter to the one with a time, so it has to be
        // converted on the way.
        object(u"Links")(u"Add", u"{?period}", u"{?times}");
    };
    compare(
        [&] {
            showInvoices(vxDiscreteValue, u"{invoices.issued} >= {?times}",
                [&](const Late& period) { period(u"SetCurrentValue", first); });
        },
        "select id from invoices where issued >= '2023-12-01' order by id;");
    // A range has its last day until midnight, and nothing of a day that is excluded.
    compare(
        [&] {
            // Noon shows how the bounds are converted. If both days simply became midnight, noon
            // of 1 December would lie after the excluded start and be let in, and noon of 8
            // December would lie after the end and be lost. The query expects the opposite:
            // nothing of the 1st and all of the 8th.
            showInvoices(vxRangeValue, u"DateTime({invoices.issued}, Time(12, 0, 0)) in {?times}",
                [&](const Late& period) { period(u"AddCurrentRange", first, last, +vxRangeIncludeUpperBound); });
        },
        "select id from invoices where issued > '2023-12-01' and issued <= '2023-12-08' order by id;");
}
