/*
 * Exports one small report in many formats and compares the written text with exact expectations,
 * or with what Python's csv module, pdftotext, xmllint, psql or mariadb read from it. The fixture
 * supplies a report over three items that shows name, price and day in its details; a test changes
 * it through calls by name, sets the shared export options and calls exportAs, which returns what
 * was written. Within a test, the report, the options and the database keep their changes, so the
 * order of statements matters, and a later export sees all that was done before it.
 */
#include "components/query/DatabaseServer.h"
#include "ktlib/automation/KTProxy.h"
#include "plugins/records/ItemsReport.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

#include <thread>

namespace {

using testing::HasSubstr;
using testing::Not;

// Positions and widths are in twentieths of a point, 1440 to the inch, so in this font one
// character takes 120 of them. A text at 3600 therefore begins in column 30, and a field 1440 wide
// takes 12 characters. The expected spaces in the tests follow from this.
class Formats : public ItemsReport {
protected:
    Formats()
        : ItemsReport(u"Courier New") // of which an inch takes 12 characters
    {
    }
};

// Reads each file with a real CSV parser rather than comparing bytes, so it holds whatever quoting
// a format chooses, as long as the values survive: the semicolon, the double quotes, the line
// breaks and the missing name and day.
TEST_F(Formats, separatedValuesAreReadBack)
{
    // The comma format is given ';' and an apostrophe but is read with ',', so it must disregard
    // both options. The last case picks characters that occur in the values: the point splits
    // 1234.5 and the 'e' stands in Tea, unless these values are quoted and the quotes in them
    // doubled.
    const struct {
        VXExportFormatType format;
        const char16_t* separator;
        const char16_t* quote;
        const char* dialect;
    } cases[] = {
        {vxEFTCommaSeparatedValues, u";", u"'", "delimiter=','"},
        {vxEFTTabSeparatedValues, u"", u"", "delimiter='\\t'"},
        {vxEFTCharSeparatedValues, u";", u"", "delimiter=';'"},
        {vxEFTSeparatedValues, u".", u"e", "delimiter='.', quotechar='e'"},
    };
    placeText(u"PH", u"Two\nlines");
    // Chr(11) is a vertical tab. It has to come back as an ordinary line feed, as the last row
    // shows.
    report(u"FormulaFields")(u"Add", u"Lines", u"'a' & Chr(11) & 'b'");
    place(u"RF", u"{@Lines}", 0);
    for (const auto& [format, separator, quote, dialect] : cases) {
        options.put(u"CharFieldDelimiter", separator);
        options.put(u"CharStringDelimiter", quote);
        exportAs(format);
        // newline='' keeps Python from translating line breaks inside quoted values. The relative
        // name works because the command runs in the folder of the output.
        EXPECT_EQ(python("import csv\nprint(list(csv.reader(open('out', encoding='utf-8', newline=''), "
                      + std::string(dialect) + ")))"),
            R"([['Two\nlines'], ['Tea; "green"', '1234.5', '2024-01-31'], ['Öl & <Salz>', '-0.125', ''], )"
            "['', '7', '1999-12-01'], ['a\\nb']]\n")
            << dialect;
    }
}

// The two options are set to opposite values and then swapped, which shows that each governs its
// own kind of value and neither implies the other.
TEST_F(Formats, numbersAndDatesMayFollowTheReport)
{
    // The number of decimals depends on the record: item 1 gets 1 + 2 = 3 and shows 1,234.500,
    // item 3 gets 5 and shows 7.00000.
    putFormula(price, vxNDecimalPlacesConditionFormulaType, u"{items.id} + 2");
    day.put(u"MonthType", std::int32_t {vxLongMonth});
    for (VXExportFormatType format : {vxEFTCommaSeparatedValues, vxEFTDataInterchange, vxEFTRecordStyle}) {
        options.put(u"UseReportNumberFormat", true);
        options.put(u"UseReportDateFormat", false);
        EXPECT_THAT(exportAs(format), AllOf(HasSubstr("1,234.500"), HasSubstr("7.00000"), HasSubstr("2024-01-31")));
        options.put(u"UseReportNumberFormat", false);
        options.put(u"UseReportDateFormat", true);
        EXPECT_THAT(exportAs(format), AllOf(HasSubstr("1234.5"), HasSubstr("January")));
    }
}

// All three numbers have 16 significant digits, one more than a conversion of doubles to 15 digits
// keeps. With 15, the first would end in 10 instead of 12.
TEST_F(Formats, longNumbersKeepTheirDigits)
{
    items.run("update items set price = case id when 1 then 4111111111111112 when 2 then 1646275244706508 "
              "else 12345678901234.56 end");
    for (VXExportFormatType format :
        {vxEFTCommaSeparatedValues, vxEFTXML, vxEFTDataInterchange, vxEFTRecordStyle, vxEFTTabSeparatedText}) {
        std::string written = exportAs(format);
        // Some formats group the digits and some separate values by commas. Without commas, one
        // expectation fits all of them.
        std::erase(written, ',');
        EXPECT_THAT(written,
            AllOf(HasSubstr("4111111111111112"), HasSubstr("1646275244706508"), HasSubstr("12345678901234.56")))
            << format;
    }
}

// What counts as zero is the value as it is shown, not as it is stored, both for a field of its
// own and for one embedded in a text.
TEST_F(Formats, suppressedZerosAreLeftOutOfPagesAndTexts)
{
    // The items give -54.999, 0.001 and 55.001. The second isn't zero, but with two decimals it
    // reads 0.00 and must disappear.
    report(u"FormulaFields")(u"Add", u"Rest", u"({items.id} - 2) * 55 + 0.001");
    place(u"D", u"{@Rest}", 5000).put(u"SuppressIfZero", true);
    const Late fields = placeText(u"D", u"()", 7000)(u"FieldElements");
    // Position 2 lies between the parentheses, so the third item reads (55.00) and the second,
    // with its value left out, still shows the bare pair.
    fields(u"Add", 2, u"{@Rest}");
    fields[1].put(u"SuppressIfZero", true);
    const auto hasNoZero = AllOf(HasSubstr(" 55.00"), HasSubstr("(55.00"), HasSubstr("()"), Not(HasSubstr(" 0.00")));
    EXPECT_THAT(exportAs(vxEFTText), hasNoZero);
    exportAs(vxEFTPortableDocFormat);
    EXPECT_THAT(outputOf("pdftotext -layout " + output + " -"), hasNoZero);
}

// Follows a single export through group header, details, group footer and report footer, with a
// formula that counts, two conditions and an event handler at work together.
TEST_F(Formats, groupsConditionsAndEventsDecideWhatIsExported)
{
    groupByKind();
    place(u"GH1", u"{items.kind}", 0);
    section(u"GF1")(u"AddSummaryFieldObject", u"{items.price}", std::int32_t {vxSTSum}, 0, 0);
    // A variable evaluated while printing tells how often the field that holds it was evaluated.
    // The report footer shows 3, so the suppressed field runs once for each record, even for item
    // 2, whose details are suppressed.
    report(u"FormulaFields")(u"Add", u"Count", u"WhilePrintingRecords; NumberVar n; n := n + 1");
    report(u"FormulaFields")(u"Add", u"Counted", u"WhilePrintingRecords; NumberVar n; n");
    place(u"D", u"{@Count}", 5000).put(u"Suppress", true);
    place(u"RF", u"{@Counted}", 0);
    putFormula(details(), vxSectionAreaEnableSuppressConditionFormulaType, u"{items.id} = 2");
    // Only 1234.5 exceeds 1000. Its cell stays empty between two commas, so the date remains in
    // the third column.
    putFormula(price, vxEnableSuppressConditionFormulaType, u"CurrentFieldValue > 1000");
    const Late note = placeText(u"RH", u"designed");
    // The handler replaces the designed text while the section is formatted, so the export must
    // contain "changed". The event has to stay in scope for all exports that rely on it.
    ReportEvent event(
        section(u"RH"), ISectionEvent::format, [&](auto&) { note(u"SetText", u"changed"); }, ISectionEvent::iid);
    // The sum of group a is 1234.5 - 0.125 = 1234.375. It includes item 2, whose details are
    // hidden, and item 1, whose price is.
    EXPECT_EQ(exportAs(vxEFTCommaSeparatedValues),
        "\"changed\"\r\n\"a\"\r\n\"Tea; "
        "\"\"green\"\"\",,2024-01-31\r\n1234.375\r\n\"b\"\r\n,7,1999-12-01\r\n7\r\n3\r\n");
    EXPECT_THAT(exportAs(vxEFTRecordStyle), AllOf(HasSubstr("Tea"), Not(HasSubstr("Salz")), Not(HasSubstr("1234.5"))));

    // No item has such a number, so there are neither groups nor sums, but the report header and
    // footer remain.
    report.put(u"RecordSelectionFormula", u"{items.id} > 9");
    EXPECT_EQ(exportAs(vxEFTCommaSeparatedValues), "\"changed\"\r\n1\r\n"); // Pages print the details once.
}

// The second line of an address may be blank, and a heading may stand above the first record only.
TEST_F(Formats, separatedValuesStayInTheirColumns)
{
    for (const Late& field : {name, price, day})
        field.put(u"Suppress", true);
    const Late sections = report(u"Areas")[u"D"](u"Sections");
    // Appends a section to the details and fills it. Sections get their letters in order, so the
    // calls must come in the order Db, Dc, Dd.
    auto add = [&](const char16_t* code, const char16_t* field) {
        sections(u"Add");
        place(code, field, 0);
    };
    // This goes in while the area still has one section, which the first addition turns into Da.
    place(u"D", u"{items.kind}", 0);
    add(u"Db", u"{items.name}");
    add(u"Dc", u"{items.price}");
    add(u"Dd", u"{items.day}");
    section(u"Db").put(u"SuppressIfBlank", true);
    section(u"Dd").put(u"SuppressIfBlank", true);
    // Hides the kind for item 2, while a blank name hides Db for item 3 and a blank day hides Dd
    // for item 2. In each case the comma stays: the row of item 2 begins with one and ends with
    // one.
    putFormula(details(), vxSectionAreaEnableSuppressConditionFormulaType, u"{items.id} = 2");
    const std::string first = "\"a\",\"Tea; \"\"green\"\"\",1234.5,2024-01-31\r\n";
    EXPECT_EQ(exportAs(vxEFTCommaSeparatedValues), first + ",\"Öl & <Salz>\",-0.125,\r\n\"b\",,7,1999-12-01\r\n");

    // Sections that take turns share their columns.
    sections(u"Delete", 4);
    // The sections were deleted from the end, so that the numbers of those before them stayed
    // valid.
    sections(u"Delete", 3);
    // Now exactly one of the two sections shows for each record: the name for item 2, the kind for
    // the others. As they never meet in a record, they need one column and no empty cell.
    putFormula(section(u"Db"), vxSectionAreaEnableSuppressConditionFormulaType, u"{items.id} <> 2");
    EXPECT_EQ(exportAs(vxEFTCommaSeparatedValues), "\"a\"\r\n\"Öl & <Salz>\"\r\n\"b\"\r\n");

    // The headings come once, so there is nothing that they have to stay in line with.
    placeText(u"PH", u"continued");
    // Hides "continued" on the first page, the one whose heading is written. "Kind" in the next
    // section then starts the file, with no empty cell before it.
    putFormula(section(u"PH"), vxSectionAreaEnableSuppressConditionFormulaType, u"PageNumber = 1");
    report(u"Areas")[u"PH"](u"Sections")(u"Add");
    placeText(u"PHb", u"Kind");
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues), testing::StartsWith("\"Kind\"\r\n\"a\"\r\n"));
}

// Compares two ways to treat a title above the headings: separated values need a single row of
// names, whereas text can give the title a line of its own.
TEST_F(Formats, headingsStandAboveTheirValues)
{
    auto add = [&](const char16_t* code, const char16_t* words, std::int32_t left, std::int32_t top,
                   std::int32_t height = 240) {
        const Late heading = placeText(code, words, left);
        heading.put(u"Height", height);
        heading.put(u"Top", top);
    };
    // Makes room for the lowest text in either header: 600 + 240 = 840 in the page header, and
    // 1000 in the report header.
    for (const char16_t* code : {u"PH", u"RH"})
        section(code).put(u"Height", 1200);
    add(u"PH", u"Items", 0, 0);
    // Reaches from 370 to 830 and so overlaps the headings at 600. All three must count as one
    // line although their tops differ.
    add(u"PH", u"Unit price", 1440, 370, 460); // in two lines
    add(u"PH", u"Day", 2880, 600);
    add(u"PH", u"Name", 0, 600);
    // "Items" stands above "Name" in the first column, which can have only one name. So the title
    // moves behind the last column instead of taking a row or displacing the name.
    EXPECT_THAT(
        exportAs(vxEFTCommaSeparatedValues), testing::StartsWith("\"Name\",\"Unit price\",\"Day\",\"Items\"\r\n"));
    EXPECT_THAT(exportAs(vxEFTTabSeparatedText), testing::StartsWith("\"Items\"\n\"Name\"\t\"Unit price\"\t\"Day\"\n"));

    // What stands in the frame of another text is no heading of a column.
    add(u"RH", u"Monday", 0, 0, 1000);
    add(u"RH", u"Tuesday", 1440, 0, 1000);
    add(u"RH", u"Meeting", 1440, 500);
    // "Meeting" begins at 500, inside the frame of "Tuesday", which ends at 1000. It goes to the
    // next line, in the second column, and doesn't replace the text above it.
    EXPECT_THAT(
        exportAs(vxEFTTabSeparatedText), testing::StartsWith("\"Monday\"\t\"Tuesday\"\n\t\"Meeting\"\n\"Items\"\n"));
}

TEST_F(Formats, headingsOfSeveralColumnsStandAboveThem)
{
    // "Items" spans 0 to 4320 and so all three columns, "Sold" spans 1440 to 4320 and so the last
    // two. Each is written in the first column that it spans.
    constexpr struct {
        const char16_t* words;
        std::int32_t left, width, top;
    } texts[] = {{u"Items", 0, 4320, 0}, {u"Sold", 1440, 2880, 300}, {u"Name", 0, 1400, 600},
        {u"Price", 1440, 1400, 600}, {u"Day", 2880, 1440, 600}};
    section(u"PH").put(u"Height", 900);
    for (const auto& [words, left, width, top] : texts) {
        const Late text = placeText(u"PH", words, left);
        text.put(u"Width", width);
        text.put(u"Top", top);
    }
    EXPECT_THAT(
        exportAs(vxEFTTabSeparatedText), testing::StartsWith("\"Items\"\n\t\"Sold\"\n\"Name\"\t\"Price\"\t\"Day\"\n"));

    // The second object is "Sold". It now ends at 1440 + 2000 = 3440, in the middle of the day's
    // column, so it no longer spans whole columns and begins its line without a tab.
    section(u"PH")(u"ReportObjects")[2].put(u"Width", 2000); // as a title that ends above the day
    EXPECT_THAT(exportAs(vxEFTTabSeparatedText), testing::StartsWith("\"Items\"\n\"Sold\"\n\"Name\"\t"));
}

// A tall text to the left of several short rows is written once, in the first of them. The other
// rows start with an empty cell, so that their values keep their columns.
TEST_F(Formats, anAddressBeginsBesideTheFirstValue)
{
    // The report header gets rows at 0, 300 and 600, the page header only at 0 and 300. The
    // address is 400 taller than the last top and therefore stands beside all rows.
    for (const auto& [code, last] : {std::pair(u"RH", 600), std::pair(u"PH", 300)}) {
        section(code).put(u"Height", 1200);
        placeText(code, u"Ann Lee\n5 Quay\nUK").put(u"Height", last + 400);
        for (std::int32_t top = 0; top <= last; top += 300) {
            placeText(code, u"No.", 3000).put(u"Top", top);
            // The last row has a label but no value, so its line ends after two cells.
            if (top < last)
                place(code, u"{items.id}", 4500).put(u"Top", top);
        }
    }
    // The three lines of the address stay in one quoted cell, and 1.00 is the number of the first
    // item, which a header shows.
    const std::string first = "\"Ann Lee\n5 Quay\nUK\"\t\"No.\"\t1.00\n";
    EXPECT_THAT(exportAs(vxEFTTabSeparatedText),
        testing::StartsWith(first + "\t\"No.\"\t1.00\n\t\"No.\"\n" + first + "\t\"No.\"\n"));
}

// The details have more columns than there are tiles, or headings in the upper line.
TEST_F(Formats, linesOfAHeaderAgreeAboutTheirColumns)
{
    // Adds a fourth column to the details, behind those at 0, 1440 and 2880.
    place(u"D", u"{items.id}", 4320);
    report(u"FormulaFields")(u"Add", u"Count", u"Count({items.id})");
    section(u"RH").put(u"Height", 900);
    // Nothing stands at 2880, so both lines of the header must leave the third cell empty. If only
    // one did, the last count and its label would part.
    for (const std::int32_t left : {0, 1440, 4320}) {
        place(u"RH", u"{@Count}", left);
        placeText(u"RH", u"Items", left).put(u"Top", 300);
    }
    EXPECT_THAT(
        exportAs(vxEFTCommaSeparatedValues), testing::StartsWith("3,3,,3\r\n\"Items\",\"Items\",,\"Items\"\r\n"));
    EXPECT_THAT(exportAs(vxEFTTabSeparatedText),
        testing::StartsWith("3.00\t3.00\t\t3.00\n\"Items\"\t\"Items\"\t\t\"Items\"\n"));

    section(u"RH").put(u"Suppress", true);
    groupByKind();
    section(u"GH1").put(u"Height", 900);
    place(u"GH1", u"{items.kind}", 0);
    // The upper line has nothing above the day and the lower one nothing above the name. Together
    // they cover all four columns, and each line leaves the cell empty that it lacks.
    for (const auto& [words, left, top] : {std::tuple(u"Name", 0, 300), {u"Sold", 1440, 300}, {u"No.", 4320, 300},
             {u"price", 1440, 600}, {u"day", 2880, 600}, {u"id", 4320, 600}})
        placeText(u"GH1", words, left).put(u"Top", top);
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues),
        testing::StartsWith("\"a\"\r\n\"Name\",\"Sold\",,\"No.\"\r\n,\"price\",\"day\",\"id\"\r\n\"Tea"));
}

// So does an entry of a calendar below its day, and a remark below what it is about.
TEST_F(Formats, furtherLinesOfTabSeparatedTextStandInTheColumnsAbove)
{
    // Gives the details three lines: name, price and day at the top, the number at 300 below the
    // day, and the kind at 600 below the price.
    details().put(u"Height", 900);
    place(u"D", u"{items.id}", 2880).put(u"Top", 300);
    place(u"D", u"{items.kind}", 1440).put(u"Top", 600);
    placeText(u"PH", u"Name");
    placeText(u"PH", u"Day", 2880);
    // The number gets two tabs and the kind one, by the columns of the line above. The heading
    // "Day" gets two as well, since nothing heads the price.
    EXPECT_THAT(exportAs(vxEFTTabSeparatedText),
        testing::StartsWith("\"Name\"\t\t\"Day\"\n\"Tea; \"\"green\"\"\"\t1,234.50\t1/31/2024\n\t\t1.00\n\t\"a\"\n"));
}

// A program reads the first row as the names of the columns, and finds those below a letterhead by themselves.
TEST_F(Formats, titlesStandAboveNoColumnOfSeparatedValues)
{
    // The second line of the details becomes a fourth column in separated values, where a record
    // is one row. It has no heading of its own.
    details().put(u"Height", 600);
    place(u"D", u"{items.kind}", 0).put(u"Top", 300);
    for (const char16_t* code : {u"PH", u"RH"}) {
        section(code).put(u"Height", 600);
        placeText(code, u"Items");
        for (const auto& [words, left] : {std::pair(u"Name", 0), std::pair(u"Price", 1440), std::pair(u"Day", 2880)})
            placeText(code, words, left).put(u"Top", 300);
    }
    // The same texts come out differently in the two headers. In the report header the title is a
    // row of its own above the names; in the page header it goes behind the columns, after an
    // empty cell for the kind that no heading names.
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues),
        testing::StartsWith("\"Items\"\r\n\"Name\",\"Price\",\"Day\"\r\n"
                            "\"Name\",\"Price\",\"Day\",,\"Items\"\r\n"));
}

// Footers have to follow the columns of the details even where their objects are wider, start
// elsewhere or stand in another section of the area.
TEST_F(Formats, totalsStandInTheirColumnsOfSeparatedValues)
{
    groupByKind();
    place(u"D", u"{items.id}", 4320);
    report(u"FormulaFields")(u"Add", u"Ids", u"Sum({items.id}, {items.kind})");
    report(u"FormulaFields")(u"Add", u"Count", u"Count({items.id})");
    placeText(u"GF1", u"Total");
    // Spans 4000 to 5760 and thus begins 320 before the numbers at 4320. It overlaps the column of
    // the day a little, but belongs to the fourth. The sums are 1 + 2 = 3 for a and 3 for b.
    place(u"GF1", u"{@Ids}", 4000).put(u"Width", 1760); // wider than its column
    const Late footers = report(u"Areas")[u"GF1"](u"Sections");
    footers(u"Add");
    // No column of the details is left for this text, so it gets a fifth, in the same row as the
    // total of the section before it.
    placeText(u"GF1b", u"end");
    // The column of the second one is taken, so it gets a row.
    place(u"RF", u"{@Count}", 1440);
    place(u"RF", u"{@Count}", 1440).put(u"Top", 300);
    EXPECT_EQ(exportAs(vxEFTCommaSeparatedValues),
        "\"Tea; \"\"green\"\"\",1234.5,2024-01-31,1\r\n\"Öl & <Salz>\",-0.125,,2\r\n\"Total\",,,3,\"end\"\r\n"
        ",7,1999-12-01,3\r\n\"Total\",,,3,\"end\"\r\n,3\r\n,3\r\n");

    // A footer that is left out for a group moves nothing that follows.
    putFormula(section(u"GF1a"), vxSectionAreaEnableSuppressConditionFormulaType, u"{items.kind} = 'b'");
    // For group b only the second section shows. Four empty cells hold the place of the first, so
    // "end" stays in the fifth column.
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues), HasSubstr("\r\n,,,,\"end\"\r\n"));

    // Without details, the columns are those of the innermost totals.
    details().put(u"Suppress", true);
    // Moves one of the two counts below the sums, so that they no longer compete for a column.
    report(u"Areas")[u"RF"](u"Sections")[1](u"ReportObjects")[1].put(u"Left", 4000);
    // The columns are now "Total", the sum and "end", three instead of five. The row of group b
    // still lacks its first section, and the counts fill the second and third cells.
    EXPECT_EQ(exportAs(vxEFTCommaSeparatedValues), "\"Total\",3,\"end\"\r\n,,\"end\"\r\n,3,3\r\n");
}

// A gap in the headings or in the totals must be written as an empty cell; otherwise each later
// cell would shift to the left by one.
TEST_F(Formats, aColumnWithoutHeadingOrTotalLeavesTheOthersInPlace)
{
    place(u"D", u"{items.id}", 4320);
    for (const auto& [words, left] : {std::pair(u"Name", 0), std::pair(u"Day", 2880), std::pair(u"Id", 4320)})
        placeText(u"PH", words, left);
    placeText(u"RF", u"Last");
    // The unary plus turns the enumerator into a plain integer, the type in which these calls by
    // name take it.
    sized(section(u"RF")(u"AddSummaryFieldObject", u"{items.id}", +vxSTMaximum, 4320, 0));
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues),
        testing::AllOf(testing::StartsWith("\"Name\",,\"Day\",\"Id\"\r\n"), testing::EndsWith("\"Last\",,,3\r\n")));
    EXPECT_THAT(exportAs(vxEFTTabSeparatedText),
        testing::AllOf(
            testing::StartsWith("\"Name\"\t\t\"Day\"\t\"Id\"\n"), testing::EndsWith("\"Last\"\t\t\t3.00\n")));
}

// Such as those of a column that was deleted, of pictures, or of boxes to tick.
TEST_F(Formats, headingsAndTotalsWithoutColumnFollowTheOthers)
{
    // Leaves the columns name, day and number. The heading and the maximum of the price, both at
    // 1440, have lost theirs.
    price.put(u"Suppress", true);
    for (const auto& [words, left] : {std::pair(u"Name", 0), std::pair(u"Price", 1440), std::pair(u"Day", 2880)})
        placeText(u"PH", words, left);
    place(u"D", u"{items.id}", 4320);
    sized(section(u"RF")(u"AddSummaryFieldObject", u"{items.price}", +vxSTMaximum, 1440, 0));
    for (const std::int32_t left : {2880, 4320})
        sized(section(u"RF")(
            u"AddSummaryFieldObject", u"{items.id}", left == 2880 ? +vxSTMinimum : +vxSTMaximum, left, 0));
    // "Day" keeps the second column, the number has no heading, and "Price" is put behind them. In
    // the footer the first cell is free, so 1234.5 goes there, while 1 and 3 stay below day and
    // number.
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues),
        testing::AllOf(
            testing::StartsWith("\"Name\",\"Day\",,\"Price\"\r\n"), testing::EndsWith("\r\n1234.5,1,3\r\n")));
    EXPECT_THAT(exportAs(vxEFTTabSeparatedText), testing::StartsWith("\"Name\"\t\"Day\"\t\t\"Price\"\n"));
}

// A table inside a header has columns that the details don't share. Its values are matched with
// its own headings instead.
TEST_F(Formats, valuesStandBelowTheirHeadingsInSeparatedValues)
{
    report(u"FormulaFields")(u"Add", u"Most", u"ToText(Maximum({items.price}), 1)");
    report(u"FormulaFields")(u"Add", u"Count", u"Count({items.id})");
    section(u"RH").put(u"Height", 900);
    placeText(u"RH", u"Items");
    for (const auto& [text, left] : {std::pair(u"Most", 3000), {u"Count", 6000}})
        placeText(u"RH", text, left).put(u"Top", 300);
    // Begins 300 to the left of its heading at 3000, and the next value 300 to the right of its
    // heading at 6000. Both must still be assigned to them.
    place(u"RH", u"{@Most}", 2700).put(u"Top", 600);
    place(u"RH", u"{@Count}", 6300).put(u"Top", 600);
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues),
        testing::StartsWith("\"Items\"\r\n\"Most\",\"Count\"\r\n\"1,234.5\",3\r\n\"Tea"));

    // The same beside a text is a form, and stays in its row.
    placeText(u"RH", u"each").put(u"Top", 600);
    // With a text in the line of the values, the block no longer reads as headings over values,
    // and all of it is written in a single row.
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues), testing::StartsWith("\"Items\",\"Most\",\"Count\",\"each\","));
}

TEST_F(Formats, theColourBehindHeadingsIsNoneOfThem)
{
    // This bar lies behind the headings from 0 to 4000 and shares its position with "Name".
    // Written as a cell, its blank would push the real headings aside.
    const Late bar = placeText(u"PH", u" ");
    bar.put(u"Width", 4000);
    bar.put(u"BackColor", 0x604020);
    placeText(u"PH", u"Name");
    placeText(u"PH", u" ", 1440); // a column without a heading
    placeText(u"PH", u"Day", 2880);
    // The bar is gone, but the uncoloured blank at 1440 remains as a cell of its own, which keeps
    // "Day" above the third column.
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues), testing::StartsWith("\"Name\",\" \",\"Day\"\r\n"));
}

// A subreport is written where its section stands, after the values of its record, and shares
// variables with the main report in the order of printing.
TEST_F(Formats, subreportsRunInsideTheirSections)
{
    const Late object = details()(u"AddSubreportObject", u"Orders", 4800, 0);
    const Late orders = object(u"OpenSubreport");
    orders(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
    // The shared variable is never reset, so it runs on from one item to the next: 10, 30 and 110
    // for the first, 150 for the second. The third has no orders, and the footer repeats 150.
    orders(u"FormulaFields")(u"Add", u"Sum", u"WhilePrintingRecords; Shared NumberVar s; s := s + {orders.amount}");
    sized(orders(u"Sections")[u"D"](u"AddFieldObject", u"{@Sum}", 0, 0));
    // Links the orders to the current item. Without it, each subreport would show the orders of
    // all customers.
    object(u"Links")(u"Add", u"{items.id}", u"{orders.customer}");
    report(u"FormulaFields")(u"Add", u"Total", u"WhilePrintingRecords; Shared NumberVar s; s");
    place(u"RF", u"{@Total}", 0);
    name.put(u"Suppress", true);
    day.put(u"Suppress", true);
    EXPECT_EQ(exportAs(vxEFTCommaSeparatedValues), "1234.5\r\n10\r\n30\r\n110\r\n-0.125\r\n150\r\n7\r\n150\r\n");
    // The subreport begins at 4800, which is column 40, and its field is 12 wide and aligned to
    // the right. The six characters of 110.00 thus follow 40 + 12 - 6 = 46 spaces.
    EXPECT_THAT(exportAs(vxEFTText), HasSubstr(std::string(46, ' ') + "110.00\n"));
    EXPECT_THAT(exportAs(vxEFTReportDefinition), HasSubstr("Formula {@Sum}: WhilePrintingRecords"));

    // Writes the report itself together with its data. Both databases are then deleted, so the
    // reopened report can only show what was saved with it, including the rows of the subreport.
    exportAs(vxEFTVortaneReport);
    std::filesystem::remove(items.getPath());
    std::filesystem::remove(data.getPath());
    std::filesystem::rename(output, path);
    report = application(u"OpenReport", text(path));
    // The old options belonged to the report that was replaced. exportAs uses this member, so it
    // must be fetched again and given its destination.
    options = report(u"ExportOptions");
    options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
    options.put(u"DiskFileName", text(output));
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues), testing::EndsWith("\r\n110\r\n-0.125\r\n150\r\n7\r\n150\r\n"));
}

// An export that fails halfway must neither damage the file that it would have replaced nor leave
// a partial one beside it.
TEST_F(Formats, aFailingFormulaIsTheCauseAndLeavesTheOlderFile)
{
    std::ofstream(output) << "older";
    // The divisor is -2, -1 and then 0, so the failure comes at the third record, when two have
    // been processed.
    report(u"FormulaFields")(u"Add", u"Fault", u"WhilePrintingRecords; 1 / ({items.id} - 3)");
    place(u"D", u"{@Fault}", 5000);
    for (VXExportFormatType format : {vxEFTCommaSeparatedValues, vxEFTDataInterchange, vxEFTXML}) {
        EXPECT_THAT(errorOfExport(format), HasSubstr("Division by zero"));
        // From the second round on, the XML name points to the older file too, so the XML export
        // is tested against the same target.
        options.put(u"XMLFileName", text(output));
    }
    EXPECT_EQ(contentOf(output), "older");
    // ls -A lists hidden names as well, so a forgotten temporary file would show up here.
    EXPECT_EQ(outputOf("ls -A " + folder.getPath()), "out\n");
}

// These formats hold one record of typed fields after another and no headers or footers. Widths
// and missing values are what can go wrong.
TEST_F(Formats, olderFormatsWriteTheDetails)
{
    const std::string gap(239, ' '); // a text of SQLite may have 255 characters, whatever its column says
    // The name takes 16 + 239 = 255 characters, a number 21 aligned to the right, and a date 10,
    // each parted by a space where needed. The missing day still fills its width, and the umlaut
    // counts as one character, not as its two bytes.
    EXPECT_EQ(exportAs(vxEFTRecordStyle),
        "Tea; \"green\"    " + gap + "               1234.5 2024-01-31\r\n" //
            + "Öl & <Salz>     " + gap + "               -0.125           \r\n" //
            + "                " + gap + "                    7 1999-12-01\r\n");
    exportAs(vxEFTDataInterchange);
    // Skips the first three lines and joins the rest with spaces. A missing value is the pair "0,0
    // NA", which keeps each tuple at three entries.
    EXPECT_EQ(python("print(*open('out', encoding='utf-8').read().splitlines()[3:])"),
        R"(VECTORS 0,3 "" TUPLES 0,0000000003 "" LABEL 1,0 "name" LABEL 2,0 "price" LABEL 3,0 "day" DATA 0,0 "" )"
        R"(-1,0 BOT 1,0 "Tea; ""green""" 0,1234.5 V 1,0 "2024-01-31" -1,0 BOT 1,0 "Öl & <Salz>" 0,-0.125 V 0,0 NA )"
        "-1,0 BOT 0,0 NA 0,7 V 1,0 \"1999-12-01\" -1,0 EOD\n");
}

// Plain text has to fit proportional positions into a grid of characters. Where a value is longer
// than its place, the next one moves instead of being overwritten.
TEST_F(Formats, textKeepsNeighboursApartAndFillsPages)
{
    day.put(u"Suppress", true);
    placeText(u"PH", u"A heading that is long");
    placeText(u"PH", u"Price", 1440);
    sized(section(u"PF")(u"AddSpecialVarFieldObject", std::int32_t {vxSVTPageNumber}, 0, 0));
    // The first heading has 22 characters, but the second should begin in column 12. It is pushed
    // to the right, with one space between them.
    const std::string heading = "A heading that is long Price\n";
    EXPECT_EQ(exportAs(vxEFTText),
        heading + "Tea; \"green\"    1,234.50\nÖl & <Salz>        -0.13\n                    7.00\n           1\n");
    EXPECT_EQ(exportAs(vxEFTTabSeparatedText),
        "\"A heading that is long\"\t\"Price\"\n\"Tea; \"\"green\"\"\"\t1,234.50\n\"Öl & <Salz>\"\t-0.13\n\t7.00\n1\n");

    options.put(u"NumberOfLinesPerPage", 4);
    // Has no effect yet, as the default is still in use. The page number therefore keeps its 12
    // characters in the next export.
    options.put(u"UserDefinedCharactersPerInch", 6);
    EXPECT_THAT(exportAs(vxEFTPaginatedText), HasSubstr("\n           1\n\f"));
    options.put(u"UseDefaultCharactersPerInch", false);
    name.put(u"CanGrow", true);
    // At 6 characters per inch the name has room for 6. As the field may grow, it breaks after
    // "Tea;" and takes a second line, while the price stays in the first.
    EXPECT_THAT(exportAs(vxEFTPaginatedText), HasSubstr("Tea;  1,234.50\n\"green\"\n"));
    name.put(u"CanGrow", false);
    // Without growth the name isn't cut but pushes the price on. Of the 4 lines on a page, heading
    // and footer take one each, so the third item moves to a second page, which is filled up with
    // a blank line before its footer.
    EXPECT_EQ(exportAs(vxEFTPaginatedText),
        heading + "Tea; \"green\" 1,234.50\nÖl & <Salz> -0.13\n     1\n\f" + heading + "        7.00\n\n     2\n");

    options.put(u"NumberOfLinesPerPage", 20);
    details().put(u"NewPageAfter", true);
    const std::string pages = exportAs(vxEFTPaginatedText);
    // Three records give three pages of 20 lines, 60 in all. A form feed stands between pages
    // only, so the break after the last record adds none.
    EXPECT_EQ(std::ranges::count(pages, '\f'), 2);
    EXPECT_EQ(std::ranges::count(pages, '\n'), 60);
}

TEST_F(Formats, aTextStandsBesideALongerOne)
{
    // Four lines in a height of 960 make 240 for each. The text at 480 is therefore level with the
    // third, and the tall one has to be taken apart line by line to share its lines.
    placeText(u"RF", u"1\n2\n3\n4").put(u"Height", 960);
    placeText(u"RF", u"Total", 3000);
    placeText(u"RF", u"100", 3000).put(u"Top", 480);
    EXPECT_THAT(exportAs(vxEFTText), testing::ContainsRegex("1 +Total\n2\n3 +100\n4\n"));
}

TEST_F(Formats, columnsOfHebrewKeepTheirOrder)
{
    name.put(u"Suppress", true);
    placeText(u"PH", u"\u05D0\u05D1");
    placeText(u"PH", u"\u05D2\u05D3", 3000);
    // U+200E is the left-to-right mark. Between two Hebrew texts a viewer would otherwise run them
    // together from right to left and swap the columns.
    EXPECT_THAT(exportAs(vxEFTText), testing::ContainsRegex("\u05D0\u05D1 \u200E +\u05D2\u05D3\n"));
}

TEST_F(Formats, rowsOfATableAreEquallyFarApartInText)
{
    // The rows are 400 apart, which is 1.67 lines of 240. Rounding each position by itself would
    // give distances of sometimes one and sometimes two lines; the expected text has two
    // throughout.
    for (std::int32_t row = 0; row < 5; ++row)
        placeText(u"RF", u"-").put(u"Top", 100 + 400 * row);
    // Lies 800 below the last row, or 3.3 lines, and so leaves two blank lines between them.
    placeText(u"RF", u"end").put(u"Top", 2500);
    EXPECT_THAT(exportAs(vxEFTText), HasSubstr("\n-\n\n-\n\n-\n\n-\n\n-\n\n\nend\n"));
}

TEST_F(Formats, aSectionThatNeedNotBeKeptFillsThePageOfText)
{
    const Late footer = section(u"RF");
    placeText(u"RF", u"1\n2\n3").put(u"Height", 1000);
    options.put(u"NumberOfLinesPerPage", 5);
    // Three details and three lines of footer need six lines, but a page has five. If kept
    // together, the footer moves to the next page as a whole; otherwise two of its lines fill the
    // first page.
    for (const bool isKept : {true, false}) {
        footer.put(u"KeepTogether", isKept);
        EXPECT_THAT(exportAs(vxEFTPaginatedText), HasSubstr(isKept ? "\f1\n2\n3\n" : "1\n2\n\f3\n"));
    }
    footer.put(u"KeepTogether", true); // though no page has room for it
    // Three lines can't fit on a page of two, so keeping them together is given up. The third item
    // and "1" fill the second page, and the rest goes to the third, rather than moving on forever.
    options.put(u"NumberOfLinesPerPage", 2);
    EXPECT_THAT(exportAs(vxEFTPaginatedText), HasSubstr("\n1\n\f2\n3\n"));
}

// What has room on a page has room in the text, too.
TEST_F(Formats, columnsOfTextFollowTheFonts)
{
    // Makes 30 records whose names have 2 to 16 letters of very different widths, so that a column
    // placed by the length of one text would fail for others.
    items.run("delete from items; with recursive n(i) as (select 1 union all select i + 1 from n where i < 30) "
              "insert into items select i, '!', substr('Stratford-u-Avon', 1, 2 + i % 15), i * 1234.5, "
              "date('2024-11-20', i || ' days') from n");
    report(u"FormulaFields")(u"Add", u"Code", u"'No. ' & ToText({items.id} + 1000, 0, '')");
    // The second number of each pair is a width in ems. The columns lie close together, half an em
    // apart, which leaves little room for converting them to characters.
    const std::pair<Late, double> columns[] = {
        {name, 8}, {place(u"D", u"{@Code}", 0), 5}, {price, 5}, {day, 5.5}, {place(u"D", u"{items.kind}", 0), 1}};
    for (const int size : {7, 8, 12}) {
        // A point is 20 units, so an em of this size is 20 times the size, for example 160 at 8
        // points.
        const double em = size * 20;
        double left = 0;
        for (const auto& [column, width] : columns) {
            column(u"Font").put(u"Name", u"Arial");
            column(u"Font").put(u"Size", size);
            column.put(u"Left", std::lround(left));
            column.put(u"Width", std::lround(width * em));
            left += (width + 0.5) * em;
        }
        // Collects where the code and the mark begin in each line. A set of one entry means that
        // these columns are straight over all 30 lines.
        std::set<std::pair<std::size_t, std::size_t>> places;
        std::istringstream lines(exportAs(vxEFTText));
        int count = 0;
        for (std::string line; std::getline(lines, line); ++count)
            places.emplace(line.find("No. 10"), line.find('!'));
        // One line for each item: nothing may wrap or be split over two lines.
        EXPECT_EQ(count, 30) << size;
        EXPECT_THAT(places, testing::SizeIs(1)) << size;
    }
}

// Pictures have no counterpart in text. The space that only they fill must shrink, but texts
// above, beside and below them keep their order.
TEST_F(Formats, aChartLeavesNoGapInTexts)
{
    details().put(u"Suppress", true);
    for (const std::int32_t top : {480, 2400}) // Together they reach down to 6240.
        section(u"RF")(u"AddGraphObject", std::int32_t {vxDetailGraph}, 1440, top).put(u"Height", 3840);
    placeText(u"RF", u"Sales");
    placeText(u"RF", u"Source: ledger").put(u"Top", 6240);
    EXPECT_EQ(exportAs(vxEFTText), "Sales\n\nSource: ledger\n");
    // Lies beside the first chart, between 480 and 4320. It takes over the one blank line that was
    // left, and none is needed before the source.
    placeText(u"RF", u"Beside").put(u"Top", 960);
    EXPECT_EQ(exportAs(vxEFTText), "Sales\n\nBeside\nSource: ledger\n");
}

// The letterhead has two lines beside its picture, and the address is printed over them.
TEST_F(Formats, textsShareLinesWithASectionThatUnderlays)
{
    const Late header = section(u"PH");
    // At 3600 this begins in column 30, to the right of all that is printed over the section. The
    // second text at 480 belongs two lines lower.
    placeText(u"PH", u"Invoice", 3600);
    placeText(u"PH", u"No. 7", 3600).put(u"Top", 480);
    header.put(u"Height", 2400);
    header.put(u"UnderlaySection", true);
    const Late address = report(u"Areas")[u"PH"](u"Sections")(u"Add");
    sized(address(u"AddTextObject", u"Harbour Ltd", 0, 0));
    address.put(u"Height", 240);
    day.put(u"Suppress", true);
    const std::string over = "Harbour Ltd                   Invoice\nTea; \"green\"    1,234.50\n"
                             "Öl & <Salz>        -0.13      No. 7\n                    7.00\n";
    EXPECT_EQ(exportAs(vxEFTText), over);
    options.put(u"NumberOfLinesPerPage", 4);
    // A page of four lines suffices, although the letterhead alone is 2400 high, or ten lines. A
    // section that underlays uses no lines of its own.
    EXPECT_EQ(exportAs(vxEFTPaginatedText), over);

    // What nothing is printed over comes before the next section that isn't.
    header.put(u"UnderlaySection", false);
    address.put(u"Suppress", true);
    header.put(u"Height", 720);
    // Is in the second line of each detail section. The next record underlays too, and what is
    // left of the first must be written before it, not mixed into its line.
    placeText(u"D", u"+").put(u"Top", 240);
    details().put(u"UnderlaySection", true);
    EXPECT_THAT(exportAs(vxEFTText), HasSubstr("1,234.50\n+\nÖl"));
}

// Turned texts stand side by side on a page, but written horizontally they are too long for their
// columns, so each gets its own line.
TEST_F(Formats, turnedHeadingsStandAboveTheirColumns)
{
    for (int left = 1440; const char16_t* words : {u"Column 0", u"Column 1", u"Column 2"}) {
        // std::exchange returns the old position and advances the variable, giving 1440, 1920 and
        // 2400. These are the columns 12, 16 and 20, four apart, while the words have eight
        // letters.
        const Late heading = placeText(u"PH", words, std::exchange(left, left + 480));
        heading.put(u"Width", 400);
        heading.put(u"Height", 1440);
        heading.put(u"TextRotationAngle", +vxRotate90);
    }
    for (const Late& field : {name, price, day})
        field.put(u"Suppress", true);
    EXPECT_THAT(exportAs(vxEFTText),
        testing::StartsWith("            Column 0\n                Column 1\n                    Column 2\n"));
}

// A text that lies under the list fills free places only. The amounts have to keep ending in
// column 24, whatever is put before them.
TEST_F(Formats, aMarkUnderAListMovesNoAmounts)
{
    placeText(u"PH", u"COPY", 300);
    placeText(u"PH", u"only", 300).put(u"Top", 240);
    section(u"PH").put(u"UnderlaySection", true);
    day.put(u"Suppress", true);
    items.run("update items set name = '' where id = 3");
    // The names of the first two items occupy the place of the mark, so both of its words wait for
    // the third line, where the name is empty. Seven spaces after them bring the amount back to
    // its column.
    EXPECT_EQ(exportAs(vxEFTText), "Tea; \"green\"    1,234.50\nÖl & <Salz>        -0.13\n   COPY  only       7.00\n");
}

// In a terminal or an editor, a Chinese character is as wide as two letters, and a mark has no width of its own.
TEST_F(Formats, columnsOfTextAreStraightInEachScript)
{
    // Three Chinese characters count as 6 columns and the Thai word with its two marks as 5, while
    // the letter with a combining accent counts as 1. Each price ends in column 24.
    items.run("update items set name = case id when 1 then '王小明' when 2 then 'ราคานี้' else 'e\u0301' end");
    day.put(u"Suppress", true);
    EXPECT_EQ(
        exportAs(vxEFTText), "王小明          1,234.50\nราคานี้              -0.13\ne\u0301                   7.00\n");
    name.put(u"CanGrow", true);
    items.run("update items set name = '感谢您对我们产品的关注。' where id = 1");
    // The export above has already read the rows. They are dropped here so that the new name is
    // fetched.
    report(u"DiscardSavedData");
    // A width of 12 holds six wide characters, so the name breaks after the sixth and not after
    // the twelfth.
    EXPECT_THAT(exportAs(vxEFTText), testing::StartsWith("感谢您对我们    1,234.50\n产品的关注。\n"));
}

TEST_F(Formats, everyRecordSeesThePageThatItIsOn)
{
    for (const Late& field : {name, price, day})
        field.put(u"Suppress", true);
    sized(details()(u"AddSpecialVarFieldObject", std::int32_t {vxSVTPageNofM}, 0, 0));
    options.put(u"NumberOfLinesPerPage", 2);
    // The total is needed on the first page, before the second has been laid out. The last page
    // has one record and is filled up to two lines.
    EXPECT_EQ(exportAs(vxEFTPaginatedText), "Page 1 of 2\nPage 1 of 2\n\fPage 2 of 2\n\n");

    placeText(u"RH", u"Cover");
    section(u"RH").put(u"NewPageAfter", true);
    placeText(u"PF", u"Foot");
    options.put(u"NumberOfLinesPerPage", 4);
    // The cover takes the first page for itself, so all records see page 2. Together with the
    // footer, they exactly fill its four lines.
    EXPECT_EQ(exportAs(vxEFTPaginatedText), "Cover\n\n\n\fPage 2 of 2\nPage 2 of 2\nPage 2 of 2\nFoot\n");
}

// A paginated text can tell the total, whereas formats without pages have none and must yield null
// instead of a wrong number.
TEST_F(Formats, aTotalPageCountIsKnownOrNull)
{
    for (const Late& field : {name, day})
        field.put(u"Suppress", true);
    details().put(u"NewPageAfter", true);
    report(u"FormulaFields")(u"Add", u"Pages", u"ToText(PageNumber, 0) & ' of ' & ToText(TotalPageCount, 0)");
    report(u"FormulaFields")(u"Add", u"State", u"if IsNull(TotalPageCount) then 'unknown' else 'known'");
    place(u"PF", u"{@Pages}", 0);
    place(u"PF", u"{@State}", 1440);
    groupByKind();
    section(u"GF1").put(u"Suppress", true);
    // The footer is suppressed and must still restart the numbering. Group a therefore has pages 1
    // and 2 of 2, and group b has page 1 of 1.
    section(u"GF1").put(u"ResetPageNumberAfter", true);
    options.put(u"NumberOfLinesPerPage", 2);
    const std::string left(16, ' ');
    EXPECT_EQ(exportAs(vxEFTPaginatedText),
        left + "1,234.50\n1 of 2      known\n\f" + left + "   -0.13\n2 of 2      known\n\f" + left
            + "    7.00\n1 of 1      known\n");
    place(u"RF", u"{@Pages}", 0);
    place(u"RF", u"{@State}", 1440);
    // ToText of a missing total makes the whole of the first formula null, so its " of " is not
    // written, while the second one reports the state.
    EXPECT_THAT(exportAs(vxEFTText), AllOf(HasSubstr("unknown"), Not(HasSubstr(" of "))));
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues), AllOf(HasSubstr("unknown"), Not(HasSubstr(" of "))));
}

TEST_F(Formats, hiddenSectionsBreakPagesOfTextToo)
{
    groupByKind();
    sized(section(u"PF")(u"AddSpecialVarFieldObject", std::int32_t {vxSVTPageNumber}, 0, 0));
    options.put(u"NumberOfLinesPerPage", 9);
    // Form feeds stand between pages, so there is one page more than there are of them.
    auto countPages = [&] { return std::ranges::count(exportAs(vxEFTPaginatedText), '\f') + 1; };
    EXPECT_EQ(countPages(), 1);
    const Late footer = report(u"Areas")[u"GF1"];
    footer.put(u"Suppress", true);
    footer.put(u"NewPageAfter", true);
    // The break after the first group counts although its footer isn't shown. The one after the
    // last group has nothing to follow it.
    EXPECT_EQ(countPages(), 2);
    footer.put(u"NewPageAfter", false);
    putFormula(details(), vxSectionAreaEnableSuppressConditionFormulaType, u"{items.id} = 2");
    details().put(u"NewPageBefore", true);
    // Three records, of which one is hidden, make two pages and not three.
    EXPECT_EQ(countPages(), 2);
}

// The footer is written when the next record has no room, and the three lines of the last one stay together.
TEST_F(Formats, aPageOfTextEndsWithTheRecordThatItShowsAndKeepsItsLines)
{
    for (const Late& field : {price, day})
        field.put(u"Suppress", true);
    report(u"FormulaFields")(u"Add", u"Id", u"ToText({items.id}, 0)");
    place(u"D", u"{@Id}", 0);
    place(u"PF", u"{@Id}", 0);
    name.put(u"Suppress", true);
    details().put(u"Height", 480);
    const Late area = report(u"Areas")[u"D"];
    const Late second = area(u"Sections")(u"Add");
    sized(second(u"AddTextObject", u"end", 0, 0)).put(u"Height", 200);
    second.put(u"Height", 240);
    options.put(u"NumberOfLinesPerPage", 6);
    // The footer takes one of six lines. Item 1 needs three, then only the first section of item 2
    // fits, and the footer shows 2, since part of that record is on the page. Its "end" opens the
    // next page.
    EXPECT_EQ(exportAs(vxEFTPaginatedText), "1\n\nend\n2\n\n2\n\fend\n3\n\nend\n\n3\n");
    area.put(u"KeepTogether", true);
    // Kept together, two records of three lines don't fit into five, so each has a page to itself.
    // The footer shows the record above it and not the next one, which was already tried.
    EXPECT_EQ(exportAs(vxEFTPaginatedText), "1\n\nend\n\n\n1\n\f2\n\nend\n\n\n2\n\f3\n\nend\n\n\n3\n");
}

// The handler shows a line of the footer on the second page only. Both pages keep room for it.
TEST_F(Formats, pagesOfTextKeepRoomForWhatAHandlerShows)
{
    placeText(u"PF", u"always");
    const Late note = placeText(u"PF", u"sometimes");
    note.put(u"Top", 240);
    note.put(u"Suppress", true);
    int page = 0;
    // Counts its own calls, so it works only if the section is formatted once for each page. A
    // trial run to measure the footer would show the note on the wrong page.
    ReportEvent event(
        section(u"PF"), ISectionEvent::format, [&](auto&) { note.put(u"Suppress", ++page != 2); }, ISectionEvent::iid);
    options.put(u"NumberOfLinesPerPage", 4);
    const std::string text = exportAs(vxEFTPaginatedText);
    // Two of four lines are reserved for the footer, which leaves two for details, and three
    // records need two pages. If the hidden note weren't counted, all of them would fit on the
    // first.
    EXPECT_EQ(std::ranges::count(text, '\f'), 1);
    EXPECT_THAT(text, testing::EndsWith("7.00 12/1/1999\n\nalways\nsometimes\n"));
}

TEST_F(Formats, aFailedFormulaNamesTheObjectThatShowsIt)
{
    // Divides by zero at the first item already. The message has to lead to the text that embeds
    // the formula, so the object gets a name to look for.
    report(u"FormulaFields")(u"Add", u"Ratio", u"1 / ({items.id} - 1)");
    const Late note = placeText(u"D", u"Ratio: ", 4320);
    note.put(u"Name", u"Note");
    // The text has seven characters, so position 8 is its end.
    note(u"FieldElements")(u"Add", 8, u"{@Ratio}");
    for (const VXExportFormatType format : {vxEFTText, vxEFTPortableDocFormat})
        EXPECT_THAT(errorOfExport(format), AllOf(HasSubstr("Division by zero"), HasSubstr("'Note'"))) << format;
}

TEST_F(Formats, anEmptySubreportLeavesItsBlankSectionOutOfText)
{
    const Late orders = details()(u"AddSubreportObject", u"Orders", 4800, 0)(u"OpenSubreport");
    orders(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
    // No order is that large, so the subreport never has a record and its section has nothing to
    // show.
    orders.put(u"RecordSelectionFormula", u"{orders.amount} > 1000000");
    sized(orders(u"Sections")[u"D"](u"AddFieldObject", u"{orders.amount}", 0, 0));
    for (const Late& field : {name, price, day})
        field.put(u"Suppress", true);
    EXPECT_THAT(exportAs(vxEFTText), HasSubstr("\n"));
    details().put(u"SuppressIfBlank", true);
    // Whether the section is blank depends on the contents of the subreport, which must be known
    // before the section is left out.
    EXPECT_EQ(exportAs(vxEFTText), "");

    // What lies under it is no content of its own.
    const Late above = report(u"Areas")[u"D"](u"Sections")(u"Add", 0);
    above.put(u"UnderlaySection", true);
    above.put(u"Height", 0);
    placeText(u"RF", u"end");
    sized(above(u"AddTextObject", u"under", 0, 0));
    // The inserted section prints its text once for each item. The blank details above it still
    // count as blank and add no lines.
    EXPECT_EQ(exportAs(vxEFTText), "under\nunder\nunder\nend\n");

    // Beside it stands a name that the third item lacks.
    name.put(u"Suppress", false);
    above.put(u"Suppress", true);
    // Only the third item has neither a name nor orders, so only its row is missing.
    EXPECT_EQ(exportAs(vxEFTCommaSeparatedValues), "\"Tea; \"\"green\"\"\"\r\n\"Öl & <Salz>\"\r\n\"end\"\r\n");
    EXPECT_THAT(exportAs(vxEFTXML), AllOf(HasSubstr("Tea"), Not(HasSubstr("IsNull"))));
    orders(u"Sections")[u"RF"](u"AddTextObject", u"none", 0, 0);
    // A text in the report footer of the subreport shows even without orders, so the third item
    // returns. Its missing name is alone in its row and is written as two quotes, to tell it from
    // an empty line.
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues), HasSubstr("\"none\"\r\n\"\"\r\n\"none\"\r\n\"end\""));
    EXPECT_THAT(exportAs(vxEFTXML), HasSubstr("IsNull"));
}

TEST_F(Formats, aMissingPictureLeavesItsSectionBlank)
{
    items.run("alter table items add scan blob");
    // Makes the report take notice of the new column. It has no value in any of the rows, so the
    // picture is missing everywhere.
    report(u"Database")(u"Verify");
    details()(u"AddBlobFieldObject", u"{items.scan}", 4320, 0);
    for (const Late& field : {price, day})
        field.put(u"Suppress", true);
    details().put(u"SuppressIfBlank", true);
    // The third item lacks both its name and its picture and goes. The others stay because they
    // have a name.
    EXPECT_EQ(exportAs(vxEFTCommaSeparatedValues), "\"Tea; \"\"green\"\"\"\r\n\"Öl & <Salz>\"\r\n");
    EXPECT_THAT(exportAs(vxEFTXML), Not(HasSubstr("IsNull")));
}

// The second item isn't there, so the third repeats the first.
TEST_F(Formats, whatIsLeftOutAsBlankIsNotRepeated)
{
    for (const Late& field : {name, price, day})
        field.put(u"Suppress", true);
    report(u"FormulaFields")(u"Add", u"Word", u"if {items.id} = 2 then '' else 'same'");
    place(u"D", u"{@Word}", 0).put(u"SuppressIfDuplicated", true);
    details().put(u"SuppressIfBlank", true);
    exportAs(vxEFTPortableDocFormat);
    // echo with an unquoted substitution reduces line breaks and spaces to single spaces, so only
    // the words are compared.
    EXPECT_EQ(outputOf("echo $(pdftotext " + output + " - | tr -d '\f')"), "same\n");
    for (const VXExportFormatType format : {vxEFTText, vxEFTPaginatedText, vxEFTTabSeparatedText}) {
        exportAs(format);
        EXPECT_EQ(outputOf("echo $(tr -d '\"' < " + output + ")"), "same\n") << format;
    }
}

// Symbol fonts assign pictures to ordinary character codes. Outside these fonts the codes would
// read as letters, so all formats must translate them to Unicode, even those that only write data.
TEST_F(Formats, symbolFontsGiveTheirSigns)
{
    // In this font 254 is a ticked box and 168 an empty one; the "P" of the other font below is a
    // tick.
    report(u"FormulaFields")(u"Add", u"Box", u"if {items.id} = 2 then ChrW(254) else ChrW(168)");
    place(u"D", u"{@Box}", 4320)(u"Font").put(u"Name", u"Wingdings");
    const Late mark = placeText(u"D", u"P", 5760);
    mark(u"Font").put(u"Name", u"Wingdings 2");
    for (const VXExportFormatType format : {vxEFTText, vxEFTPaginatedText, vxEFTTabSeparatedText,
             vxEFTCommaSeparatedValues, vxEFTXML, vxEFTDataInterchange, vxEFTRecordStyle}) {
        EXPECT_THAT(
            exportAs(format), AllOf(HasSubstr("\u2611"), HasSubstr("\u25FB"), HasSubstr("\u2713"), HasSubstr("Tea")))
            << format;
    }
}

// Shows the orders of each item. The third has none.
class OrdersOfItems : public Formats {
protected:
    // The subreport is opened by the member initializers, before this body runs, so it can be
    // given its table and its link here.
    OrdersOfItems()
    {
        for (const Late& field : {name, price, day})
            field.put(u"Suppress", true);
        orders(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
        object(u"Links")(u"Add", u"{items.id}", u"{orders.customer}");
    }

    Late object = details()(u"AddSubreportObject", u"Orders", 0, 0);
    // Uses the object above and must therefore stay declared after it.
    Late orders = object(u"OpenSubreport");
};

// The subreport without orders is left out. Older formats leave out all of them.
TEST_F(OrdersOfItems, setTheirVariablesWhereTheyAreLeftOut)
{
    // Starts each subreport at zero and prints a sign that shows where one was written. The third
    // prints no sign, but the sum after it is 0, so its formulas ran all the same.
    orders(u"FormulaFields")(u"Add", u"Begin", u"WhilePrintingRecords; Shared NumberVar s := 0; '#'");
    orders(u"FormulaFields")(u"Add", u"Sum", u"WhilePrintingRecords; Shared NumberVar s := s + {orders.amount}");
    sized(orders(u"Sections")[u"RH"](u"AddFieldObject", u"{@Begin}", 0, 0));
    sized(orders(u"Sections")[u"D"](u"AddFieldObject", u"{@Sum}", 0, 0));
    report(u"FormulaFields")(u"Add", u"Total", u"WhilePrintingRecords; Shared NumberVar s; 'sum ' & ToText(s, 0)");
    // Stands in a further section below the subreport, so it reads the variable after the
    // subreport has set it.
    sized(report(u"Areas")[u"D"](u"Sections")(u"Add")(u"AddFieldObject", u"{@Total}", 0, 0));
    // Sets this on the object behind the automation interface. The report would otherwise print
    // the subreport that has no records.
    KTProxy::RealObjectFromInterface<RDSubreportObject>(object.object())->isBlankWithoutRecords = true;
    const std::string words = "# 10.00 30.00 110.00 sum 110 # 40.00 sum 40 sum 0";
    exportAs(vxEFTPortableDocFormat);
    EXPECT_EQ(outputOf("echo $(pdftotext " + output + " - | tr -d '\\f')"), words + "\n");
    exportAs(vxEFTText);
    EXPECT_EQ(outputOf("echo $(cat " + output + ")"), words + "\n");
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues), testing::EndsWith("\"sum 40\"\r\n\"sum 0\"\r\n"));
    for (const VXExportFormatType format : {vxEFTDataInterchange, vxEFTRecordStyle}) {
        // The sign must not occur between the sums, as these formats leave the subreports out. The
        // sums are still right, so the subreports must have run.
        EXPECT_THAT(exportAs(format), testing::ContainsRegex("sum 110[^#]*sum 40[^#]*sum 0")) << format;
    }

    // Each of them runs once, with all copies of its details. One without records counts as one record.
    orders(u"Areas")[u"D"].put(u"CopiesToPrint", 2);
    int count = 0;
    ReportEvent counting(
        orders(u"Sections")[u"D"], ISectionEvent::format, [&](auto&) { ++count; }, ISectionEvent::iid);
    for (const VXExportFormatType format : {vxEFTText, vxEFTCommaSeparatedValues, vxEFTDataInterchange}) {
        count = 0;
        EXPECT_THAT(exportAs(format), AllOf(HasSubstr("sum 220"), HasSubstr("sum 80"), HasSubstr("sum 0"))) << format;
        // The items have 3, 1 and no orders, the last counting as one record: (3 + 1 + 1) * 2
        // copies = 10 calls. The doubled sums 220 and 80 show the same, and a subreport that ran
        // twice would give more.
        EXPECT_EQ(count, 10) << format;
    }
}

// Pages print the details of a subreport without records once, with null in all columns.
TEST_F(OrdersOfItems, setTheirVariablesWithoutRecords)
{
    // Stores the customer, or -1 if the order is null, and prints nothing itself. The main report
    // shows what was stored last.
    orders(u"FormulaFields")(u"Add", u"Last",
        u"WhilePrintingRecords; Shared NumberVar s := if IsNull({orders.id}) then -1 else {orders.customer}; ''");
    orders(u"AddGroup", 0, orders(u"Database")(u"Tables")[1](u"Fields")[2], +vxGCAnyValue, +vxAscendingOrder);
    report(u"FormulaFields")(u"Add", u"Shown", u"WhilePrintingRecords; Shared NumberVar s; 'last ' & ToText(s, 0)");
    sized(report(u"Areas")[u"D"](u"Sections")(u"Add")(u"AddFieldObject", u"{@Shown}", 0, 0));
    // Puts the formula into details, group header and group footer in turn. It is deleted after
    // each round, so that only one place can have set the variable.
    for (const char16_t* place : {u"D", u"GH1", u"GF1"}) {
        const Late field = orders(u"Sections")[place](u"AddFieldObject", u"{@Last}", 0, 0);
        for (const VXExportFormatType format : {vxEFTPortableDocFormat, vxEFTText, vxEFTPaginatedText,
                 vxEFTCommaSeparatedValues, vxEFTDataInterchange, vxEFTRecordStyle, vxEFTXML}) {
            exportAs(format);
            const bool isPdf = format == vxEFTPortableDocFormat;
            // The third item must give -1 and not the 2 that the second left behind, in each
            // format.
            EXPECT_EQ(outputOf((isPdf ? "pdftotext " + output + " -" : "cat " + output) + " | grep -ao 'last [-0-9]*'"),
                "last 1\nlast 2\nlast -1\n")
                << format;
        }
        orders(u"Sections")[place](u"DeleteObject", field);
    }
}

TEST_F(OrdersOfItems, leaveTheCellsBeforeThemInPlace)
{
    const Late sections = report(u"Areas")[u"D"](u"Sections");
    // Two sections are inserted in front, so the subreport moves to Dc and the cells of Da and Db
    // come before it.
    sections(u"Add", 0);
    sections(u"Add", 0);
    place(u"Da", u"{items.kind}", 0);
    place(u"Db", u"{items.id}", 0);
    putFormula(section(u"Db"), vxSectionAreaEnableSuppressConditionFormulaType, u"{items.id} = 2");
    section(u"Dc").put(u"SuppressIfBlank", true); // and the subreport shows nothing
    // Item 2 lacks its number, but the comma shows that the column is still there. The blank
    // section of the subreport adds none.
    EXPECT_EQ(exportAs(vxEFTCommaSeparatedValues), "\"a\",1\r\n\"a\",\r\n\"b\",3\r\n");
}

TEST_F(Formats, textsMayLeaveOutWhatTheyRepeat)
{
    for (const Late& field : {name, price, day})
        field.put(u"Suppress", true);
    place(u"D", u"{items.id}", 6000).put(u"DecimalPlaces", 0);
    placeText(u"D", u"Kind").put(u"SuppressIfDuplicated", true);
    const Late kind = placeText(u"D", u"()", 3000);
    kind(u"FieldElements")(u"Add", 2, u"{items.kind}");
    kind.put(u"SuppressIfDuplicated", true);
    // Pages and texts show the word once and each kind when it changes; the numbers are never
    // repeated anyway.
    const std::string words = "Kind (a) 1 2 (b) 3\n";
    exportAs(vxEFTPortableDocFormat);
    EXPECT_EQ(outputOf("echo $(pdftotext -layout " + output + " - | tr -d '\f')"), words);
    for (const VXExportFormatType format : {vxEFTText, vxEFTPaginatedText, vxEFTTabSeparatedText}) {
        exportAs(format);
        EXPECT_EQ(outputOf("echo $(tr -d '\"' < " + output + ")"), words) << format;
    }
    // A program can't tell an omitted repetition from a missing value, so here all rows are
    // complete.
    EXPECT_EQ(exportAs(vxEFTCommaSeparatedValues), // which are read by programs
        "\"Kind\",\"(a)\",1\r\n\"Kind\",\"(a)\",2\r\n\"Kind\",\"(b)\",3\r\n");
}

TEST_F(Formats, everyLineBreakIsOneForItsReaders)
{
    // Chr(11) and Chr(12), vertical tab and form feed, count as line breaks like a line feed. A
    // raw form feed would also look like the end of a page.
    report(u"FormulaFields")(u"Add", u"Lines", u"'a' & Chr(11) & 'b' & Chr(12) & 'c'");
    place(u"RH", u"{@Lines}", 0);
    EXPECT_THAT(exportAs(vxEFTXML), HasSubstr(">a&#10;b&#10;c<"));
    EXPECT_THAT(exportAs(vxEFTTabSeparatedText), HasSubstr("\"a\nb\nc\""));
    EXPECT_THAT(exportAs(vxEFTCommaSeparatedValues), HasSubstr("\"a\nb\nc\""));
    place(u"D", u"{@Lines}", 5000);
    // A record has to stay in one line in these formats, so the breaks become spaces.
    for (const VXExportFormatType format : {vxEFTDataInterchange, vxEFTRecordStyle})
        EXPECT_THAT(exportAs(format), HasSubstr("a b c")) << format;
}

// Each of these sees only what is shown, however a format reads it.
TEST_F(Formats, conditionsCountAndValuesRepeatAsOnPages)
{
    items.run("insert into items values (4, 'b', 'x', 7, null), (5, 'b', 'x', 8, null), (6, 'c', 'x', 8, null)");
    for (const Late& field : {name, day})
        field.put(u"Suppress", true);
    report(u"FormulaFields")(u"Add", u"Kind", u"'kind ' & {items.kind}");
    place(u"D", u"{@Kind}", 4320).put(u"SuppressIfDuplicated", true);
    // Hides items 1 and 3 and leaves 2, 4, 5 and 6, with the kinds a, b, b and c.
    putFormula(details(), vxSectionAreaEnableSuppressConditionFormulaType, u"{items.id} in [1, 3]");
    // The condition has a side effect, which shows how often it is evaluated. If it runs once for
    // each shown record, n reaches 4 at item 6, and only that price is hidden.
    putFormula(price, vxEnableSuppressConditionFormulaType, u"WhilePrintingRecords; NumberVar n; n := n + 1; n > 3");
    auto wordsOf = [&](VXExportFormatType format) {
        exportAs(format);
        const bool isPdf = format == vxEFTPortableDocFormat;
        return outputOf("echo $(" + (isPdf ? "pdftotext -layout " + output + " -" : "cat " + output) + ")");
    };
    // Item 4 shows its kind although the hidden item 3 has the same one, and item 5 omits it as a
    // repetition. Evaluating the condition for hidden records or twice for one would hide a price
    // too early.
    const std::string words = "-0.13 kind a 7.00 kind b 8.00 kind c\n";
    EXPECT_THAT(wordsOf(vxEFTPortableDocFormat), HasSubstr(words.substr(0, words.size() - 1)));
    EXPECT_EQ(wordsOf(vxEFTText), words);
    EXPECT_EQ(wordsOf(vxEFTPaginatedText), words);
    exportAs(vxEFTTabSeparatedText);
    EXPECT_EQ(contentOf(output), "-0.13\t\"kind a\"\n7.00\t\"kind b\"\n8.00\t\n\t\"kind c\"\n");
}

TEST_F(Formats, xmlIsWellFormedAndMatchesItsSchema)
{
    groupByKind();
    placeText(u"PH", u"on every page");
    // The bell character is not allowed in XML 1.0, not even as a reference. Written as it is, it
    // would make the file unreadable for xmllint.
    placeText(u"RH", u"bell \a");
    auto find = [&](const std::string& path) { return outputOf("xmllint --xpath '" + path + "' " + output); };
    EXPECT_THAT(exportAs(vxEFTXML), Not(HasSubstr("on every page")));
    EXPECT_EQ(find("string((//*[@Field=\"{items.name}\"])[2])"), "Öl & <Salz>\n");
    // The prices of the first group add up to 1234.375. Multiplied by 8 this is the whole number
    // 9875, which has no decimals to format.
    EXPECT_EQ(find("sum((//*[@Type=\"Group\"])[1]//*[@Field=\"{items.price}\"]/@Value) * 8"), "9875\n");

    const std::string named = folder / "named.xml";
    options.put(u"XMLFileName", text(named));
    options.put(u"XMLAllowMultipleFiles", false);
    exportAs(vxEFTXML);
    // The schema may not be a second file here, so only the named one is new; "out" is left from
    // the first export.
    EXPECT_EQ(outputOf("ls -A " + folder.getPath()), "named.xml\nout\n");
    options.put(u"XMLAllowMultipleFiles", true);
    exportAs(vxEFTXML);
    // Checks the file against the schema that was just written beside it.
    outputOf("xmllint --noout --schema " + folder / "named.xsd" + " " + named);
}

// Creates a new table for each case and asks the server itself for the contents and types, in a
// separate connection.
TEST_F(Formats, odbcCreatesATableWithTypedColumns)
{
    const DatabaseServer& server = DatabaseServer::postgreSql();
    ASSERT_TRUE(server.isRunning());
    const std::string port = std::to_string(server.getPort());
    std::ofstream(folder / "odbc.ini")
        << "[target]\nDriver=PostgreSQL Unicode\nServername=127.0.0.1\nDatabase=postgres\nPort=" << port << "\n";
    // The driver manager reads its data sources from the file that this variable names, so it has
    // to be set before the first connection.
    setenv("ODBCINI", (folder / "odbc.ini").c_str(), 1);
    auto ask = [&](const std::string& sql) {
        // The query goes through a file, which spares it the quoting rules of the shell.
        std::ofstream(folder / "query") << sql;
        return outputOf(
            "PGPASSWORD=secret psql -h 127.0.0.1 -p " + port + " -U tester postgres -Atf " + folder / "query");
    };
    // Fails for item 3, but has no effect until it is placed further down.
    report(u"FormulaFields")(u"Add", u"Price", u"WhilePrintingRecords; CCur(1 / ({items.id} - 3))");
    report(u"FormulaFields")(u"Add", u"Late", u"{items.id} > 1");
    place(u"D", u"{@Late}", 5000);
    options.put(u"ODBCDataSourceName", u"target");
    options.put(u"ODBCDataSourceUserID", u"tester");
    // The quote in the name must be doubled. Otherwise it would end the identifier, and the rest
    // would be taken as SQL.
    options.put(u"ODBCExportTableName", u"a\"; b");
    options.put(u"ODBCDataSourcePassword", u"wrong");
    EXPECT_THAT(errorOfExport(vxEFTODBC), HasSubstr("password"));
    options.put(u"ODBCDataSourcePassword", u"secret");
    exportAs(vxEFTODBC);
    // The table exists now. A second export reports that and doesn't add to it or replace it.
    EXPECT_THAT(errorOfExport(vxEFTODBC), HasSubstr("already exists"));
    // The missing name and day arrive as null, not as empty texts, and numbers and dates have
    // column types of their own.
    EXPECT_EQ(ask(R"(select *, pg_typeof(price), pg_typeof(day), name is null from "a""; b")"),
        "Tea; \"green\"|1234.5|2024-01-31|f|double precision|date|f\nÖl & <Salz>|-0.125||t|double precision|date|f\n"
        "|7|1999-12-01|t|double precision|date|t\n");

    // Several rows are sent at once, and the room for their texts grows meanwhile.
    items.run(R"(insert into items with recursive numbers(n) as (select 4 union all select n + 1 from numbers limit 247)
        select n, 'c', iif(n % 2, n, null), n, null from numbers)");
    report(u"DiscardSavedData");
    report(u"FormulaFields")(u"Add", u"long", u"ReplicateString (ToText ({items.id}, 0), {items.id} * 2)");
    place(u"D", u"{@long}", 6000);
    options.put(u"ODBCExportTableName", u"many");
    exportAs(vxEFTODBC);
    // The new rows run from 4 to 250, and the odd ones among them have names: 123, plus the 2 from
    // before. Each long text is compared with its number, up to 1500 characters for the last, so a
    // value bound to old memory would be noticed.
    EXPECT_EQ(
        ask("select count(*), count(name), sum(price), count(*) filter (where long = repeat(i::text, i::int * 2)) "
            "from (select *, row_number() over () as i from many) as numbered"),
        "250|125|32610.375|250\n");

    place(u"D", u"{@Price}", 7000);
    options.put(u"ODBCExportTableName", u"failed");
    EXPECT_THAT(errorOfExport(vxEFTODBC), HasSubstr("Division by zero"));
    // The third row fails after the table had to be created. The table must vanish with the
    // failure, or a repeated attempt would find it already there.
    EXPECT_EQ(ask("select to_regclass('failed') is null"), "t\n");

    items.run("delete from items where id > 2;"
              "update items set price = iif(id = 1, 4111111111111112, 12345678901234.56)");
    // Besides the new prices, the deletion of item 3 matters: its division by zero would make this
    // export fail too.
    report(u"DiscardSavedData");
    report(u"FormulaFields")(u"Add", u"amount", u"CCur({items.price})");
    place(u"D", u"{@amount}", 8000);
    ask("create schema exact");
    // The schema exists, so the part before the dot is taken as its name.
    options.put(u"ODBCExportTableName", u"exact.amounts");
    exportAs(vxEFTODBC);
    // Amounts keep 16 digits before and after the point together, and the column of doubles agrees
    // with them.
    EXPECT_EQ(
        ask("select amount, price = amount from exact.amounts"), "4111111111111112.0000|t\n12345678901234.5600|t\n");

    const Late area = report(u"Areas")[u"D"];
    area.put(u"HideForDrillDown", true);
    options.put(u"ODBCExportTableName", u"hidden");
    // Hidden details leave no columns for a table, and this is reported instead of creating an
    // empty one.
    EXPECT_THAT(errorOfExport(vxEFTODBC), HasSubstr("the report shows none"));
    area.put(u"HideForDrillDown", false);

    price.put(u"Suppress", true);
    ReportEvent event(
        details(), ISectionEvent::format, [&](auto&) { price.put(u"Suppress", false); }, ISectionEvent::iid);
    options.put(u"ODBCExportTableName", u"Shown.v2"); // There is no such schema.
    exportAs(vxEFTODBC);
    EXPECT_EQ(ask("select count(price) from \"Shown.v2\""), "2\n");

    // A table has no subreports, but the values that they set.
    const Late object = details()(u"AddSubreportObject", u"Orders", 0, 0);
    const Late orders = object(u"OpenSubreport");
    orders(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
    object(u"Links")(u"Add", u"{items.id}", u"{orders.customer}");
    orders(u"FormulaFields")(u"Add", u"Sum", u"WhilePrintingRecords; Shared NumberVar s := s + {orders.amount}");
    orders(u"Sections")[u"D"](u"AddFieldObject", u"{@Sum}", 0, 0);
    report(u"FormulaFields")(u"Add", u"total", u"WhilePrintingRecords; Shared NumberVar s");
    // Stands in a section after the subreport. The totals 110 and 150 show that each subreport ran
    // before its row was sent.
    report(u"Areas")[u"D"](u"Sections")(u"Add")(u"AddFieldObject", u"{@total}", 0, 0);
    options.put(u"ODBCExportTableName", u"totals");
    exportAs(vxEFTODBC);
    EXPECT_EQ(ask("select total from totals"), "110\n150\n");
}

// PostgreSQL's other driver takes the low byte of each letter, which may be the quote that ends a name.
TEST_F(Formats, odbcPassesOnNamesAsTheyAre)
{
    const std::string port = std::to_string(DatabaseServer::postgreSql().getPort());
    std::ofstream(folder / "odbc.ini")
        << "[narrow]\nDriver=PostgreSQL ANSI\nServername=127.0.0.1\nDatabase=postgres\nPort=" << port << "\n";
    setenv("ODBCINI", (folder / "odbc.ini").c_str(), 1);
    options.put(u"ODBCDataSourceName", u"narrow");
    options.put(u"ODBCDataSourceUserID", u"tester");
    options.put(u"ODBCDataSourcePassword", u"secret");
    options.put(u"ODBCExportTableName", u"odd");
    // The export is refused for any name with this driver, even a plain one like this, and the
    // message tells which one to use.
    EXPECT_THAT(errorOfExport(vxEFTODBC), HasSubstr("Use PostgreSQL Unicode"));
}

TEST_F(Formats, odbcKeepsLettersOnMariaDb)
{
    IgnoreLeaks ignoreLeaks; // the driver loses a few bytes whenever it is told the number of rows
    const DatabaseServer& server = DatabaseServer::mariaDb();
    ASSERT_TRUE(server.isRunning());
    const std::string port = std::to_string(server.getPort());
    // The data source asks for a narrow character set, which must not affect the letters that
    // arrive.
    std::ofstream(folder / "odbc.ini") << "[maria]\nDriver=MariaDB Unicode\nServer=127.0.0.1\nDatabase=tests\nPort="
                                       << port << "\nCharset=latin1\n";
    setenv("ODBCINI", (folder / "odbc.ini").c_str(), 1);
    options.put(u"ODBCDataSourceName", u"maria");
    options.put(u"ODBCDataSourceUserID", u"tester");
    options.put(u"ODBCDataSourcePassword", u"secret");
    options.put(u"ODBCExportTableName", u"letters");
    items.run("update items set price = 12345678901234.56 where id = 3");
    report(u"FormulaFields")(u"Add", u"amount", u"CCur({items.price})");
    place(u"D", u"{@amount}", 8000);
    exportAs(vxEFTODBC);
    // The length in characters is 11 for the second name. Had the two bytes of its umlaut been
    // stored as two letters, it would be 12.
    EXPECT_EQ(outputOf("mariadb --no-defaults -h 127.0.0.1 -P " + port
                  + " -u tester -psecret tests --default-character-set=utf8mb4 -Ne "
                    "'select name, char_length(name), amount, day from letters'"),
        "Tea; \"green\"\t12\t1234.5000\t2024-01-31\nÖl & "
        "<Salz>\t11\t-0.1250\tNULL\nNULL\tNULL\t12345678901234.5600\t1999-12-01\n");
}

TEST_F(Formats, exportsRunOnSeveralThreads)
{
    constexpr std::int32_t byTempCopy = 1;
    // Written on this thread first, as the measure for all the others.
    const std::string expected = exportAs(vxEFTCommaSeparatedValues);
    report(u"SaveAs", text(path), std::int32_t {vxDefaultFileFormat});
    std::vector<std::jthread> threads;
    for (int number = 0; number < 4; ++number) {
        // The file name is captured by value, since each thread needs its own. The rest is
        // captured by reference, which is sound because the threads are declared last and join
        // before those variables end.
        threads.emplace_back([&, file = output + std::to_string(number)] {
            // Each thread creates its own application object and shares only the saved report file
            // with the others.
            const Late own {createObject<plat::IDispatch>(classes::Application)};
            for (int round = 0; round < 5; ++round) {
                const Late opened = own(u"OpenReport", text(path), byTempCopy);
                opened(u"ExportOptions").put(u"FormatType", std::int32_t {vxEFTCommaSeparatedValues});
                opened(u"ExportOptions").put(u"DestinationType", std::int32_t {vxEDTDiskFile});
                opened(u"ExportOptions").put(u"DiskFileName", text(file));
                opened(u"Export", false);
                EXPECT_EQ(contentOf(file), expected);
            }
        });
    }
}

} // namespace
