// report-growth [.EXTENSION] [xTIMES] [KIND…]
//
// For each kind of thing that a report can hold many of, makes a file with some and one with four times as many, and
// measures the processor time for opening, exporting and saving them. Whatever takes more than six times as long grows
// with the square of the file's size, and a small file of that kind could stop a server. Then the result is 1.
// The extension chooses the format of the export, which is PDF without it. With x4, each file has four times as many
// things, which shows whether a kind close to the limit is sound.

#include "Engine.h"

#include <malloc.h>
#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <functional>
#include <limits>
#include <vector>

namespace {

// With four times as many things, steady growth takes about 4 times as long and quadratic growth
// about 16 times.
constexpr int factor = 4;
// Lies between those two, with some room above 4 for sorting and for noise.
constexpr double mostGrowth = 6;
constexpr double leastSeconds = 0.4; // of the larger file; below that, the figures say nothing

// Used to build numbered names and formula texts, such as f12.
std::u16string number(int value) { return plat::fromUtf8(std::to_string(value)); }

// An object of the engine whose members are called by name.
class Object {
public:
    // Not explicit, so that the Variant which a call returns becomes an Object by itself and calls
    // can be chained.
    Object(plat::Variant value)
        : m_value(std::move(value))
    {
    }

    // Asks for a method or a property at once, so the caller needn't know which the member is:
    // report(u"Sections") reads a property, and the result can be called again.
    Object operator()(std::u16string_view member, const auto&... arguments) const
    {
        return call(member, plat::CallKind::method | plat::CallKind::get, {plat::Variant(arguments)...});
    }
    // The index may be a number, counted from 1, or a key such as D.
    Object operator[](const plat::Variant& index) const { return (*this)(u"Item", index); }
    // The value comes last, after the indexes of the property.
    void put(std::u16string_view member, const auto&... values) const
    {
        call(member, plat::CallKind::put, {plat::Variant(values)...});
    }
    // Lets an Object be an argument of another call, as when a formula is handed to the sort
    // fields.
    operator const plat::Variant&() const { return m_value; }

private:
    Object call(std::u16string_view member, plat::CallKind kind, const std::vector<plat::Variant>& arguments) const
    {
        plat::Variant result;
        plat::ExceptionInfo exception;
        const auto* object = m_value.getIf<Ref<plat::IDispatch>>();
        // The order matters: first that the value is an object at all, then that it isn't null,
        // and then the call. A failure becomes an exception that begins with the member's name,
        // which is what main prints for the kind.
        if (!object || !*object || failed(callByName(**object, member, kind, arguments, &result, &exception)))
            throw std::runtime_error(plat::toUtf8(member) + ": " + plat::toUtf8(exception.description));
        return result;
    }

    plat::Variant m_value;
};

// The SQLite file that the reports read. It starts with the table few, whose two rows are enough
// for kinds where the number of records doesn't matter.
class Database {
public:
    explicit Database(const std::string& path)
        : m_path(path)
    {
        sqlite3_open(path.c_str(), &m_handle);
        run("create table few (id integer, name varchar(20)); insert into few values (1, 'a'), (2, 'b')");
    }
    // A copy would close the same handle a second time.
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;
    ~Database() { sqlite3_close(m_handle); }

    const std::string& getPath() const { return m_path; }
    // May hold several statements with semicolons between them. The first one that fails stops the
    // rest and throws SQLite's message.
    void run(const std::string& sql) const
    {
        if (sqlite3_exec(m_handle, sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
            throw std::runtime_error(sqlite3_errmsg(m_handle));
    }
    // Makes the table "many", with the numbers from 1 on.
    void fill(int count) const
    {
        // Drops the table first, so it can be filled again. With count 3 the rows are 1 'name 1',
        // 2 'name 2' and 3 'name 3'; no two names are alike, so grouping by name gives count
        // groups.
        run("drop table if exists many; create table many (id integer, name varchar(20));"
            "with recursive n (id) as (select 1 union all select id + 1 from n where id < "
            + std::to_string(count) + ") insert into many select id, 'name ' || id from n");
    }

private:
    std::string m_path;
    sqlite3* m_handle = nullptr;
};

// A report under construction with the data it reads. It keeps a reference, so the database must
// live longer than the design.
struct Design {
    Object report;
    const Database& database;

    Object section(std::u16string_view code) const { return report(u"Sections")[code]; }
    Object details() const { return section(u"D"); }
    Object addTable(std::u16string_view name) const
    {
        const Object tables = report(u"Database")(u"Tables");
        tables(u"Add", plat::fromUtf8(database.getPath()), name);
        // The table just added is taken from the end of the list, by the count. Its name wouldn't
        // do, since the same table can be added more than once.
        return tables[tables(u"Count")];
    }
    // The fields all go to the same place. Their number matters here and not how the page looks.
    void show(std::u16string_view field) const { details()(u"AddFieldObject", field, 0, 0); }
    // A field that shows the text of the only row of a new table.
    Object showLongText(const std::string& text, std::int32_t format) const
    {
        // The text is put between single quotes as it stands, so it must not contain one. The
        // table is made anew for each text.
        database.run(
            "drop table if exists page; create table page (content text); insert into page values ('" + text + "')");
        addTable(u"page");
        const Object field = details()(u"AddFieldObject", u"{page.content}", 0, 0);
        field.put(u"TextFormat", format);
        return field;
    }
    // The position becomes the name, so that formula 3 can be named in other texts as {@f3}.
    Object addFormula(int position, std::u16string_view text) const
    {
        return report(u"FormulaFields")(u"Add", u"f" + number(position), text);
    }
};

// A plain function pointer, so the lambdas in the table can't capture anything. The count is that
// of the smaller file; main multiplies it.
struct Kind {
    const char* name;
    int count;
    void (*add)(const Design&, int count);
};

// Counts from 1 to count inclusive, which suits the numbering of the engine's lists. With a count
// of 0 nothing is added.
void repeat(int count, const auto& add)
{
    for (int i = 1; i <= count; ++i)
        add(i);
}

std::string repeated(std::string_view piece, int count)
{
    std::string text;
    repeat(count, [&](int) { text += piece; });
    return text;
}

// Adds totals of different formulas to a cross-tab or chart.
void addSummaries(const Design& design, const Object& object, int count)
{
    repeat(count, [&](int i) {
        // The number in the text makes each formula different, so that no two totals are the same
        // and can share one result.
        design.addFormula(i, u"{few.id} + " + number(i));
        object(u"SummaryFields")(u"Add", u"{@f" + number(i) + u"}");
    });
}

// The last argument names the list that gets the group, RowGroups or ColumnGroups, so one function
// makes a grid that is long or one that is wide.
void addCrossTab(const Design& design, int count, const char16_t* groups)
{
    design.database.fill(count);
    design.addTable(u"many");
    const Object grid = design.section(u"RH")(u"AddCrossTabObject", 0, 0);
    // Each name occurs once in the table, which gives count rows or columns.
    grid(groups)(u"Add", u"{many.name}");
    grid(u"SummaryFields")(u"Add", u"{many.id}");
}

// Writes a file with one pixel of that colour, and returns its path.
std::string makePicture(const std::string& path, int colour)
{
    // The length is given because the bytes contain zeros, and a string made from the pointer
    // alone would end at the first.
    std::string content("BM\x3A\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\1\0\0\0\1\0\0\0"
                        "\1\0\x18\0\0\0\0\0\4\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0",
        54);
    // Appends the colour as four bytes, the lowest first: 0xFF becomes FF 00 00 00.
    for (int shift = 0; shift < 32; shift += 8)
        content += static_cast<char>(colour >> shift);
    // The stream is a temporary and closes at the end of this statement, so the file is complete
    // before its path is returned.
    std::ofstream(path, std::ios::binary) << content;
    return path;
}

// These constants have a fixed width because a Variant takes its type from the argument it is made
// of.
constexpr std::int32_t numberType = 7; // of a parameter
constexpr std::int32_t sum = 0;
constexpr std::int32_t plainText = vxStandardText;
constexpr std::int32_t rtfText = vxRTFText;
constexpr std::int32_t htmlText = vxHTMLText;

// Each entry adds count things to a report that already has the table few, as Tables[1], and shows
// {few.id}. The entries rely on that table without adding it. Some counts are low because the
// larger file, with four times as many, must stay within a limit.
const Kind kinds[] = {
    {"formulas", 1000,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                design.addFormula(i, u"{few.id} + " + number(i));
                design.show(u"{@f" + number(i) + u"}");
            });
        }},
    {"formulas that nobody uses", 5000,
        [](const Design& design, int count) { repeat(count, [&](int i) { design.addFormula(i, u"{few.id} + 1"); }); }},
    {"formulas that each name the one before", 200, // over 1,000 are refused
        [](const Design& design, int count) {
            // The start of the chain, which names no other formula. The larger file has 800 links,
            // below the number at which the engine refuses.
            design.addFormula(0, u"{few.id}");
            // Goes upward, so that the formula which is named exists already.
            repeat(count, [&](int i) { design.addFormula(i, u"{@f" + number(i - 1) + u"} + 1"); });
            design.show(u"{@f" + number(count) + u"}");
        }},
    {"formulas that each name the one before twice", 200,
        [](const Design& design, int count) {
            design.addFormula(0, u"{few.id}");
            // Each formula names the one before in two places. An evaluation that followed both
            // anew would double its work at every link, which is hopeless after a few dozen.
            repeat(count,
                [&](int i) { design.addFormula(i, u"{@f" + number(i - 1) + u"} - {@f" + number(i - 1) + u"} + 1"); });
            design.show(u"{@f" + number(count) + u"}");
        }},
    {"formulas that each name the next", 5000,
        [](const Design& design, int count) {
            // All formulas are made first, with a plain text, because the ones named below have to
            // exist.
            repeat(count, [&](int i) { design.addFormula(i, u"1"); });
            // Goes down from the last but one. With count 3, f2 becomes {@f3} + 1 and then f1
            // becomes {@f2} + 1, so each new text leads into a longer chain. The last keeps the
            // text 1.
            for (int i = count - 1; i > 0; --i)
                design.report(u"FormulaFields")[i].put(u"Text", u"{@f" + number(i + 1) + u"} + 1");
            design.show(u"{@f1}");
        }},
    {"variables of a formula", 5000,
        [](const Design& design, int count) {
            std::u16string text;
            // All declarations go into one text, which tests the compiler's table of names and not
            // the number of formulas.
            repeat(count, [&](int i) { text += u"numberVar v" + number(i) + u" := " + number(i) + u"; "; });
            design.addFormula(1, text + u"v1");
            design.show(u"{@f1}");
        }},
    {"parameters", 6000,
        [](const Design& design, int count) {
            repeat(count, [&](int i) { design.report(u"ParameterFields")(u"Add", u"p" + number(i), numberType); });
        }},
    {"values of a parameter", 4000,
        [](const Design& design, int count) {
            const Object parameter = design.report(u"ParameterFields")(u"Add", u"p", numberType);
            // Comes before the values, because the parameter is to hold many.
            parameter.put(u"EnableMultipleValues", true);
            repeat(count, [&](int i) {
                parameter(u"AddDefaultValue", 1.0 * i);
                // Each number is added both as a value to choose from and as a chosen one, so both
                // lists grow.
                parameter(u"AddCurrentValue", 1.0 * i);
            });
            // The ids 1 and 2 are among the values, so both records stay and the whole list takes
            // part in the selection.
            design.report.put(u"RecordSelectionFormula", u"{few.id} = {?p}");
        }},
    {"running totals", 400,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                const Object total = design.report(u"RunningTotalFields")(u"Add", u"r" + number(i));
                // All of them total the same field, the id; they differ in name alone.
                total(u"SetSummarizedField", design.report(u"Database")(u"Tables")[1](u"Fields")[1]);
                design.show(u"{#r" + number(i) + u"}");
            });
        }},
    {"summaries", 400,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                // A formula of its own for each summary keeps the totals apart.
                design.addFormula(i, u"{few.id} + " + number(i));
                design.section(u"RF")(u"AddSummaryFieldObject", u"{@f" + number(i) + u"}", sum, 0, 0);
            });
        }},
    {"sort fields", 400,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                // The formula object itself is passed on as the field to sort by.
                const Object formula = design.addFormula(i, u"{few.id} + " + number(i));
                design.report(u"RecordSortFields")(u"Add", formula, std::int32_t {0});
            });
        }},
    {"alerts", 500,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                // The condition holds for the second record, whose id is 2, and not for the first.
                design.report(u"ReportAlerts")(u"Add", u"a" + number(i), u"message", true, u"{few.id} > 1");
            });
        }},
    {"sections", 500,
        [](const Design& design, int count) {
            repeat(count, [&](int) { design.report(u"Areas")[u"D"](u"Sections")(u"Add"); });
        }},
    {"texts", 3000,
        [](const Design& design, int count) {
            repeat(count, [&](int) { design.details()(u"AddTextObject", u"text", 0, 0); });
        }},
    {"lines and boxes", 3000,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                // The width changes with i, so no two lines or boxes are alike.
                design.details()(u"AddLineObject", 0, 0, 100 + i, 0);
                design.details()(u"AddBoxObject", 0, 0, 100 + i, 100);
            });
        }},
    {"fields in a text", 1000,
        [](const Design& design, int count) {
            std::u16string text;
            // The fields go into a single text object, so its own list of pieces grows and not the
            // list of objects.
            repeat(count, [&](int) { text += u"{few.name} "; });
            design.details()(u"AddTextObject", text, 0, 0, true);
        }},
    {"empty subreports", 100,
        [](const Design& design, int count) {
            repeat(count, [&](int i) { design.section(u"RH")(u"AddSubreportObject", u"s" + number(i), 0, 0); });
        }},
    {"subreports that read a table", 100,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                const Object subreport = design.section(u"RH")(u"AddSubreportObject", u"s" + number(i), 0, 0);
                // An opened subreport has the same members as a report, so it can be wrapped as a
                // design and filled with the same functions.
                const Design inner {subreport(u"OpenSubreport"), design.database};
                inner.addTable(u"few");
                inner.show(u"{few.id}");
            });
        }},
    {"links of a subreport", 100,
        [](const Design& design, int count) {
            const Object subreport = design.section(u"RH")(u"AddSubreportObject", u"s", 0, 0);
            const Design inner {subreport(u"OpenSubreport"), design.database};
            inner.addTable(u"few");
            inner.show(u"{few.id}");
            repeat(count, [&](int i) {
                // Adding 0 times i changes the text but not the value. The formulas differ, yet
                // each equals the id, so all links agree and the subreport still finds its record.
                design.addFormula(i, u"{few.id} + 0 * " + number(i));
                subreport(u"Links")(u"Add", u"{@f" + number(i) + u"}", u"{few.id}");
            });
        }},
    {"runs of a subreport that are saved", 2000,
        [](const Design& design, int count) {
            // The outer table has count rows and the subreport stands in the details, so it runs
            // once for each row. Only the ids 1 and 2 find a record inside.
            design.database.fill(count);
            design.addTable(u"many");
            const Object subreport = design.details()(u"AddSubreportObject", u"s", 0, 0);
            const Design inner {subreport(u"OpenSubreport"), design.database};
            inner.addTable(u"few");
            inner.show(u"{few.name}");
            subreport(u"Links")(u"Add", u"{many.id}", u"{few.id}");
            // Comes last, when the design is complete, so that the records are there to be saved
            // with the report.
            design.report(u"ReadRecords");
        }},
    {"groups", 10000,
        [](const Design& design, int count) {
            design.database.fill(count);
            const Object table = design.addTable(u"many");
            // Field 2 is the name, which differs in every row, so there are as many groups as
            // records.
            design.report(u"AddGroup", std::int16_t {0}, table(u"Fields")[2], std::int32_t {vxGCAnyValue},
                std::int32_t {vxAscendingOrder});
            // The footer of the group gets a total, so that each group has something to calculate
            // and to print.
            design.section(u"GF1")(u"AddSummaryFieldObject", u"{many.id}", sum, 0, 0);
        }},
    {"rows of a cross-tab", 2000, [](const Design& design, int count) { addCrossTab(design, count, u"RowGroups"); }},
    {"charts", 10,
        [](const Design& design, int count) {
            repeat(count, [&](int) {
                const Object chart = design.section(u"RH")(u"AddGraphObject", std::int32_t {1}, 0, 0);
                chart.put(u"Height", 100);
            });
        }},
    {"pictures", 200,
        [](const Design& design, int count) {
            // One file serves for all the objects, so they have the same content. The kind
            // "different pictures" is its counterpart.
            const std::string file = makePicture(design.database.getPath() + ".bmp", 0xFF);
            repeat(count, [&](int) { design.section(u"RH")(u"AddPictureObject", plat::fromUtf8(file), 0, 0); });
        }},
    {"columns", 450,
        [](const Design& design, int count) {
            std::string columns = "id integer";
            // With the id, the files have 451 and 1,801 columns. SQLite takes 2,000 in a table by
            // default.
            repeat(count, [&](int i) { columns += ", c" + std::to_string(i) + " integer"; });
            design.database.run("drop table if exists wide; create table wide (" + columns
                + "); insert into wide (id) values (1), (2)");
            design.addTable(u"wide");
            repeat(count, [&](int i) { design.show(u"{wide.c" + number(i) + u"}"); });
        }},
    {"tables", 10,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                const Object table = design.addTable(u"few");
                // The same table is added again and again and renamed at once. The link and the
                // field below use the new name, so this has to come first.
                table.put(u"Name", u"t" + number(i));
                // Every table is linked straight to the first one, not in a chain. With few itself
                // the larger file joins 41 tables, and SQLite allows 64 in one join.
                design.report(u"Database")(u"Links")(u"Add", design.report(u"Database")(u"Tables")[1], table,
                    u"{few.id}", u"{t" + number(i) + u".id}", std::int32_t {vxJTEqual},
                    std::int32_t {vxLTLookupParallel}, false, std::int32_t {0});
                design.show(u"{t" + number(i) + u".id}");
            });
        }},
    {"SQL expressions", 300,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                // Column names stand in double quotes because this text is SQL and not a formula.
                design.report(u"SQLExpressionFields")(u"Add", u"e" + number(i), u"\"few\".\"id\" + " + number(i));
                design.show(u"{%e" + number(i) + u"}");
            });
        }},
    {"attributes of an HTML tag", 20000,
        [](const Design& design, int count) {
            // All the attributes are in one tag, so a parser that starts over for each would show
            // here.
            design.showLongText("<p " + repeated("a=b ", count) + ">x</p>", htmlText);
        }},
    {"paragraphs of an HTML text", 20000,
        [](const Design& design, int count) {
            // The paragraphs aren't closed. In HTML the next one ends the one before, so they
            // follow each other and don't nest.
            design.showLongText(repeated("<p>A <b>bold</b> word", count), htmlText);
        }},
    {"open tags of an HTML text", 2000,
        [](const Design& design, int count) {
            // The twenty font tags stay open, so every later paragraph begins inside all of them.
            // Their number is fixed and the paragraphs grow.
            design.showLongText(repeated("<font size=1>", 20) + repeated("<p>x", count), htmlText);
        }},
    {"paragraphs of an RTF text", 20000,
        [](const Design& design, int count) {
            design.showLongText("{\\rtf1 " + repeated("A {\\b bold} word\\par ", count) + "}", rtfText);
        }},
    {"marks on a letter", 8000,
        [](const Design& design, int count) {
            // All the accents belong to the one letter before them, so this is a single character
            // on the page that no line break may divide.
            design.showLongText("a" + repeated("\u0301", count) + "\u0E31", plainText);
        }},
    {"hyperlinks", 5000,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                const Object text = design.details()(u"AddTextObject", u"link", 0, 0);
                // Each address ends in its own number, so none can be shared.
                text.put(u"HyperlinkText", u"https://example.org/" + number(i));
            });
        }},
    {"conditions", 2000,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                const Object field = design.details()(u"AddFieldObject", u"{few.id}", 0, 0);
                // The attribute's name is the index of the property, and the formula comes last as
                // its value. Each condition has a different text.
                field.put(u"ConditionFormula", u"Suppress", u"{few.id} > " + number(i));
            });
        }},
    {"fonts", 5000,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                const Object font = design.details()(u"AddTextObject", u"text", 0, 0)(u"Font");
                // The two numbers together are different for every i: 255 gives 255 and 100, and
                // 256 gives 0 and 101. At 20,000 the weight is still just 178.
                font.put(u"Charset", static_cast<std::int16_t>(i % 256));
                font.put(u"Weight", static_cast<std::int16_t>(100 + i / 256));
            });
        }},
    {"formulas that name an alert", 2000,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                // The alert is made before the formula that names it.
                design.report(u"ReportAlerts")(u"Add", u"a" + number(i), u"message", true, u"{few.id} > 1");
                design.addFormula(i, u"IsAlertEnabled (\"a" + number(i) + u"\")");
                design.show(u"{@f" + number(i) + u"}");
            });
        }},
    {"report variables", 2000,
        [](const Design& design, int count) {
            repeat(count,
                [&](int i) { design.report(u"AddReportVariable", std::int32_t {vxRVNumber}, u"v" + number(i)); });
        }},
    {"unbound fields", 2000,
        [](const Design& design, int count) {
            repeat(count, [&](int) { design.details()(u"AddUnboundFieldObject", numberType, 0, 0); });
        }},
    {"values of a cross-tab", 14,
        [](const Design& design, int count) {
            const Object grid = design.section(u"RH")(u"AddCrossTabObject", 0, 0);
            grid(u"RowGroups")(u"Add", u"{few.name}");
            addSummaries(design, grid, count);
        }},
    {"values of a chart", 50,
        [](const Design& design, int count) {
            const Object chart = design.section(u"RH")(u"AddGraphObject", std::int32_t {vxDetailGraph}, 0, 0);
            chart(u"ConditionFields")(u"Add", u"{few.name}");
            addSummaries(design, chart, count);
        }},
    {"different pictures", 2000,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                // The same path is written again with another colour before each object is added.
                // The pictures differ although the path doesn't.
                const std::string file = makePicture(design.database.getPath() + ".bmp", i);
                design.section(u"RH")(u"AddPictureObject", plat::fromUtf8(file), 0, 0);
            });
        }},
    {"records that trigger an alert", 20000,
        [](const Design& design, int count) {
            design.database.fill(count);
            design.addTable(u"many");
            // Ids start at 1, so the condition holds for every record, and the message comes from
            // that record's name.
            design.report(u"ReportAlerts")(u"Add", u"a", u"", true, u"{many.id} > 0", u"{many.name}");
            design.report(u"ReadRecords");
        }},
    {"fields of an alert", 1000,
        [](const Design& design, int count) {
            std::u16string condition = u"{few.id} > 0";
            repeat(count, [&](int i) {
                design.addFormula(i, u"{few.id} + " + number(i));
                // The formulas are joined into one condition, so a single alert depends on all of
                // them.
                condition += u" or {@f" + number(i) + u"} > 0";
            });
            design.report(u"ReportAlerts")(u"Add", u"a", u"message", true, condition);
        }},
    {"values in a selection", 4000,
        [](const Design& design, int count) {
            std::u16string condition = u"{few.id} = 1";
            // For count 2 the condition reads: id = 1 or id = 1 or id = 2. The formula grows in
            // length while the table keeps its two rows.
            repeat(count, [&](int i) { condition += u" or {few.id} = " + number(i); });
            design.report.put(u"RecordSelectionFormula", condition);
        }},
    {"specified groups", 500,
        [](const Design& design, int count) {
            design.database.fill(count);
            const Object table = design.addTable(u"many");
            design.report(u"AddGroup", std::int16_t {0}, table(u"Fields")[2], std::int32_t {vxGCAnyValue},
                std::int32_t {vxAscendingOrder});
            // The group is first made with ascending order and then changed to the specified one,
            // to which the list below belongs.
            design.report(u"Areas")[u"GH1"].put(u"SortDirection", std::int32_t {vxSpecifiedOrder});
            // Two texts for each group, a name and a condition. The first dimension has 2 elements
            // and the second has count.
            auto groups = plat::SafeArray::of<plat::Bstr>(2, static_cast<std::uint32_t>(count));
            auto& texts = *groups.getIf<plat::Bstr>();
            // In a SAFEARRAY the first index moves fastest, so the name and the condition of a
            // group lie side by side. At i = 4 these are g2 and {many.id} = 2.
            for (std::size_t i = 0; i < texts.size(); i += 2) {
                texts[i] = plat::Bstr(u"g" + number(static_cast<int>(i / 2)));
                texts[i + 1] = plat::Bstr(u"{many.id} = " + number(static_cast<int>(i / 2)));
            }
            design.report(u"Areas")[u"GH1"].put(u"SpecifiedGroups", groups);
        }},
    {"columns of a cross-tab", 1000,
        [](const Design& design, int count) { addCrossTab(design, count, u"ColumnGroups"); }},
    {"points of a chart", 5000,
        [](const Design& design, int count) {
            design.database.fill(count);
            design.addTable(u"many");
            const Object chart = design.section(u"RH")(u"AddGraphObject", std::int32_t {vxDetailGraph}, 0, 0);
            chart(u"ConditionFields")(u"Add", u"{many.name}");
            chart(u"SummaryFields")(u"Add", u"{many.id}");
        }},
    {"parts of a connection text", 2000,
        [](const Design& design, int count) {
            std::u16string text = u"Data File=" + plat::fromUtf8(design.database.getPath());
            // The part that names the file stays in front and correct, so the table can still be
            // opened; the numbered parts just make the text longer.
            repeat(count, [&](int i) { text += u";p" + number(i) + u"=" + number(i); });
            design.report(u"Database")(u"Tables")[1].put(u"ConnectBufferString", text);
        }},
    {"lines of a text", 20000,
        [](const Design& design, int count) { design.showLongText(repeated("a line of words\n", count), plainText); }},
    {"letters of a word", 200000,
        [](const Design& design, int count) { design.showLongText(repeated("x", count), plainText); }},
    {"words of two directions", 10000,
        [](const Design& design, int count) { design.showLongText(repeated("word \u05D0\u05D1 ", count), plainText); }},
    {"fonts and colours of an RTF text", 5000,
        [](const Design& design, int count) {
            std::string fonts, colours, text;
            repeat(count, [&](int i) {
                const std::string position = std::to_string(i);
                fonts += "{\\f" + position + " Font" + position + ";}";
                // The colour number is split into red and green, since a part goes no higher than
                // 255: 300 becomes red 44 and green 1.
                colours += "\\red" + std::to_string(i % 256) + "\\green" + std::to_string(i / 256) + ";";
                text += "\\f" + position + "\\cf" + position + " x";
            });
            // The colour table starts with an empty entry, which takes index 0. Colour i is
            // therefore number i, as \cf expects.
            design.showLongText("{\\rtf1{\\fonttbl" + fonts + "}{\\colortbl;" + colours + "}" + text + "}", rtfText);
        }},
    {"open groups of an RTF text", 20000,
        [](const Design& design, int count) {
            // The groups are opened inside each other and closed together at the end, so the
            // nesting is count deep. A parser that calls itself for each group would need a deep
            // stack.
            design.showLongText("{\\rtf1 " + repeated("{\\b x", count) + repeated("}", count) + "}", rtfText);
        }},
    {"hidden pieces of an RTF text", 20000,
        [](const Design& design, int count) {
            // A visible brace stands before each hidden piece, so the hidden ones can't be joined
            // into one.
            design.showLongText("{\\rtf1 " + repeated("\\{{\\v x}", count) + "}", rtfText);
        }},
    {"properties of an HTML style", 20000,
        [](const Design& design, int count) {
            // The same property is set over and over in one style, so the list gets longer while
            // the look stays the same.
            design.showLongText("<p style=\"" + repeated("color:red;", count) + "\">x</p>", htmlText);
        }},
    {"signs and comments of an HTML text", 20000,
        [](const Design& design, int count) { design.showLongText(repeated("&amp;&x <!-- -- <x ", count), htmlText); }},
    {"stars of a pattern", 2000,
        [](const Design& design, int count) {
            // The text has twice as many letters as the pattern has stars, and the pattern ends in
            // b, which the text lacks. There is no match, so a matcher that goes back and tries
            // each way to divide the letters would hardly ever finish.
            const std::u16string letters = plat::fromUtf8(repeated("a", count));
            design.addFormula(
                1, u"'" + letters + letters + u"' like '" + plat::fromUtf8(repeated("*a", count)) + u"*b'");
            design.show(u"{@f1}");
        }},
    {"additions of a formula", 5000,
        [](const Design& design, int count) {
            std::u16string text = u"0";
            // A single expression with count additions, which becomes a deep tree if each one
            // holds the sum before it.
            repeat(count, [&](int i) { text += u" + {few.id} * " + number(i); });
            design.addFormula(1, text);
            design.show(u"{@f1}");
        }},
    {"groups of a cross-tab", 20,
        [](const Design& design, int count) {
            const Object grid = design.section(u"RH")(u"AddCrossTabObject", 0, 0);
            repeat(count, [&](int i) {
                // Each group has its own formula, so the groups nest inside one another and the
                // subtotals multiply.
                design.addFormula(i, u"{few.id} + " + number(i));
                grid(u"RowGroups")(u"Add", u"{@f" + number(i) + u"}");
            });
            grid(u"SummaryFields")(u"Add", u"{few.id}");
        }},
    {"formulas with a variable of the report", 1000,
        [](const Design& design, int count) {
            repeat(count, [&](int i) {
                // Each formula has a global variable of its own, and all of them use the same
                // shared one.
                design.addFormula(i, u"global numberVar v" + number(i) + u" := {few.id}; shared numberVar w := 1");
                design.show(u"{@f" + number(i) + u"}");
            });
        }},
    {"totals in a formula", 400,
        [](const Design& design, int count) {
            design.report(u"AddGroup", std::int16_t {0}, design.report(u"Database")(u"Tables")[1](u"Fields")[2],
                std::int32_t {vxGCAnyValue}, std::int32_t {vxAscendingOrder});
            // This text hides the constant of the same name within the lambda.
            std::u16string sum;
            repeat(count, [&](int i) {
                design.addFormula(i, u"{few.id} + " + number(i));
                // For i = 1 this adds "Sum ({@f1}, {few.name}) + ". The 0 added below completes
                // the last addition.
                sum += u"Sum ({@f" + number(i) + u"}, {few.name}) + ";
            });
            // Made after the formulas that it names, though its number is lower.
            design.addFormula(0, sum + u"0");
            design.section(u"GF1")(u"AddFieldObject", u"{@f0}", 0, 0);
        }},
    {"tables that nobody uses", 300,
        [](const Design& design, int count) { repeat(count, [&](int) { design.addTable(u"few"); }); }},
};

// Counts the time of all threads of this process. Waiting for the disk and the work of other
// programs stay out of it, which makes the figures steadier than those of a clock.
double processorSeconds()
{
    timespec time {};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

struct Growth {
    double opening = 0;
    double exporting = 0;
    double saving = 0;

    double getTotal() const { return opening + exporting + saving; }
};

// Makes a report of the given size, saves it, and then times opening, exporting and saving it
// again. Making it isn't timed. Failures leave as exceptions.
Growth measure(const Engine& engine, const Kind& kind, int count, const std::filesystem::path& folder,
    const std::string& extension)
{
    const std::string file = (folder / "report.rpt").native();
    // The folder is used for all measurements, and the constructor below creates the table few,
    // which would fail in the file of the one before.
    std::filesystem::remove(folder / "data.db");
    const Database database(folder / "data.db");
    {
        // The block ends the life of this report before the clock starts, so that opening works
        // from the file.
        const Ref<IReport> report = engine.newReport();
        const Design design {plat::Variant(Ref<plat::IDispatch>(plat::query<plat::IDispatch>(report.get()))), database};
        // Added before the kind's own things, so few is always Tables[1] and a table that the kind
        // adds comes after it.
        design.addTable(u"few");
        design.show(u"{few.id}");
        kind.add(design, count);
        engine.check(report->SaveAs(plat::fromUtf8(file), vxDefaultFileFormat));
    }
    Growth growth;
    const double start = processorSeconds();
    const Ref<IReport> report = engine.openReport(file);
    // The clock is read after each step, and the earlier parts are subtracted. Readings of 1.0,
    // 3.5 and 4.0 seconds give 1.0 for opening, 2.5 for exporting and 0.5 for saving.
    growth.opening = processorSeconds() - start;
    engine.exportReport(*report, folder / ("out" + extension));
    growth.exporting = processorSeconds() - start - growth.opening;
    // Takes another name, so the file that the report was opened from isn't overwritten.
    engine.check(report->SaveAs(plat::fromUtf8((folder / "again.rpt").native()), vxDefaultFileFormat));
    growth.saving = processorSeconds() - start - growth.opening - growth.exporting;
    return growth;
}

// Returns whether the kind is sound.
bool report(const Kind& kind, const Growth& few, const Growth& many)
{
    bool isSound = true;
    std::printf("%-40s", kind.name);
    // The three parts are judged one by one, because in the total a fast-growing part could hide
    // behind a slow one that grows evenly.
    for (const auto& [name, part] : {std::pair("open", &Growth::opening), std::pair("export", &Growth::exporting),
             std::pair("save", &Growth::saving)}) {
        // Both tests must hold. From 0.10 to 0.70 seconds is a finding, since 0.70 is above 0.4
        // and above 0.60. From 0.05 to 0.35 isn't, although it grew seven times, and neither is
        // 0.20 to 0.90.
        const bool isFinding = many.*part > leastSeconds && many.*part > mostGrowth * few.*part;
        std::printf("  %s %.2f -> %.2f s%s", name, few.*part, many.*part, isFinding ? " !" : "");
        isSound = isSound && !isFinding;
    }
    std::printf("\n");
    // Shows the line at once. A run takes long, and if a kind brought the process down, the lines
    // before it would otherwise be lost.
    std::fflush(stdout);
    return isSound;
}

} // namespace

// The options are read by position: first the extension, then the factor, and what is left are
// names of kinds.
int main(int argumentCount, char** arguments)
{
    return runProgram("report-growth", [&] {
        std::vector<std::string> wanted(arguments + 1, arguments + argumentCount);
        std::string extension = ".pdf";
        // Recognised by its point. The argument is removed, so that the next test finds its own at
        // the front.
        if (!wanted.empty() && wanted.front().starts_with('.')) {
            extension = wanted.front();
            wanted.erase(wanted.begin());
        }
        int times = 1;
        // No kind has a name that begins with x, so this can't be mistaken for one. From x4 comes
        // 4, and both files grow by it.
        if (!wanted.empty() && wanted.front().starts_with('x')) {
            times = std::stoi(wanted.front().substr(1));
            wanted.erase(wanted.begin());
        }
        std::string name = std::filesystem::temp_directory_path() / "growth-XXXXXX";
        // mkdtemp writes the final name over the X letters, so it needs the string's own memory,
        // and the path is made from it afterwards.
        if (!mkdtemp(name.data()))
            throw std::runtime_error("no folder for the reports");
        const std::filesystem::path folder = name;
        // Freed memory at the end of the heap stays with the process, so later measurements don't
        // pay again for getting it from the system.
        mallopt(M_TRIM_THRESHOLD, std::numeric_limits<int>::max());
        mallopt(M_MMAP_THRESHOLD, std::numeric_limits<int>::max());
        // One engine serves all the kinds, so its start isn't part of any figure.
        const Engine engine;
        int findings = 0;
        for (const Kind& kind : kinds) {
            // Without names, all kinds run. A name must match in full, so one with spaces has to
            // be quoted on the command line.
            if (!wanted.empty() && std::ranges::count(wanted, kind.name) == 0)
                continue;
            // A kind that throws is printed and counted like one that grows too fast, and the
            // others still run.
            try {
                // Measures both sizes anew at each call, the smaller one first. A kind counts as a
                // finding only if it fails twice.
                const auto isSound = [&] {
                    const Growth few = measure(engine, kind, times * kind.count, folder, extension);
                    return report(kind, few, measure(engine, kind, factor * times * kind.count, folder, extension));
                };
                // The second time, the process has the memory for it.
                findings += !isSound() && !isSound();
            } catch (const std::exception& error) {
                std::printf("%-40s  %s\n", kind.name, error.what());
                ++findings;
            }
        }
        // Comes before the exception below, so the folder goes away when there are findings too.
        std::filesystem::remove_all(folder);
        if (findings > 0)
            throw std::runtime_error(std::to_string(findings) + " kinds grow too fast or fail");
    });
}
