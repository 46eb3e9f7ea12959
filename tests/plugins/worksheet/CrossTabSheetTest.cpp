/*
 * Exports the cross-tab as worksheets and checks their cells, column widths, colours and page
 * breaks. read() exports the report as it stands and lets judge.py evaluate a Python expression on
 * the file, so the expectations are printed Python results. Several tests loop over margins, page
 * breaks or column options and expect the same answer each time. Settings pile up within a test,
 * also from one pass of a loop to the next.
 */
#include "plugins/records/CrossTabReport.h"

namespace {

class CrossTabSheet : public CrossTabReport {
protected:
    // The shell gets the expression in double quotes, so it must use single quotes inside. Error
    // output is merged in, which makes a failing script show its message in the comparison.
    std::string read(VXExportFormatType type, const std::string& expression = "rows()") const
    {
        exportAs(type);
        return outputOf("/usr/bin/python3 judge.py " + output + " \"" + expression + "\" 2>&1");
    }

    // Slashes part the rows and bars the cells. Numbers have at most six significant digits here,
    // so 1241.375 stands as 1241.38.
    const std::string table = "||'cheap'|'dear'|'Total' / 'a'|'#1'|0|1234.5|1234.5 / 'a'|'#2'|-0.125|0|-0.125 / "
                              "'a'|'Total'|-0.125|1234.5|1234.38 / 'b'|'#3'|7|0|7 / 'b'|'Total'|7|0|7 / "
                              "'Total'||6.875|1234.5|1241.38";
};

TEST_F(CrossTabSheet, isOneTableOfNumbersOnAnyPaper)
{
    // Red is in the lowest byte, so this reads back as (240, 224, 16).
    crossTab.put(u"ColumnGrandTotalColor", 0x10E0F0);
    const std::string colour = "book.colour_map.get(style(6.875).background.pattern_colour_index)";
    for (bool isSmall : {false, true}) {
        EXPECT_EQ(read(vxEFTExcelDataOnly), table) << isSmall;
        EXPECT_EQ(read(vxEFTExcel80Tabular), table) << isSmall;
        EXPECT_EQ(read(vxEFTExcel80Tabular, colour), "(240, 224, 16)");
        EXPECT_EQ(countPages() > 1, isSmall);
        // These margins take effect in the second pass, where the report needs several pages but
        // the sheet must still hold one table, without the repeated row labels.
        report.put(u"BottomMargin", 13000);
        report.put(u"RightMargin", 6000);
        crossTab.put(u"EnableRepeatRowLabels", true);
    }
}

TEST_F(CrossTabSheet, aTitleBarIsAsLongAsTheTableBelowIt)
{
    crossTab.put(u"RowGrandTotalColor", 0x10E0F0);
    crossTab.put(u"ColumnGrandTotalColor", 0x10E0F0);
    // Measured before the title exists, because the bar and its texts must not change the columns.
    const std::string widths = read(vxEFTExcel80Tabular, "widths()");
    // The bar is longer than the table, whose columns come to about 2 * 1350 + 3 * 1550 = 7350.
    const std::int32_t width = 8000;
    section(u"RH")(u"AddBoxObject", 0, 0, width, 400).put(u"FillColor", 0x604020);
    placeText(u"RH", u"Sales of all regions by kind and price", 100).put(u"Width", 5000);
    const Late unit = placeText(u"RH", u"in euros", width - 1500);
    unit.put(u"Width", 1400);
    unit.put(u"HorAlignment", +vxRightAlign);
    // This is the set of colours in one row, so a single element means that the row is filled
    // alike from end to end.
    const std::string colours = "{book.colour_map.get(book.xf_list[sheet.cell_xf_index(row, column)].background."
                                "pattern_colour_index) for column in range(sheet.ncols)}";
    for (const std::int32_t margin : {0, 7000}) {
        report.put(u"RightMargin", margin);
        EXPECT_EQ(read(vxEFTExcel80Tabular, "[" + colours + " for row in (0, sheet.nrows - 1)], find('in euros')[1]"),
            "([{(32, 64, 96)}, {(240, 224, 16)}], 4)");
        EXPECT_EQ(read(vxEFTExcel80Tabular, "widths()"), widths);
    }
}

TEST_F(CrossTabSheet, looksLikeItsPage)
{
    crossTab.put(u"ColumnGrandTotalColor", 0x10E0F0);
    // The values stand under their headings, however wide the columns of the sheet are.
    const std::string look = "find('cheap')[1] == find(7)[1] == find(6.875)[1], find('dear')[1] == find(1234.5)[1], "
                             "find('#3')[0] == find(7)[0], code(7), style(7).border.left_line_style, "
                             "book.colour_map.get(style(6.875).background.pattern_colour_index)";
    for (double width : {300, 720, 4000}) {
        options.put(u"ExcelConstantColumnWidth", width);
        // Python prints the one backslash of the number format as two.
        EXPECT_EQ(read(vxEFTExcel97, look), R"((True, True, True, '#,##0.00;\\-#,##0.00', 1, (240, 224, 16)))");
    }
    // A heading of several rows is level with the texts in the first one.
    EXPECT_EQ(read(vxEFTExcel97, "row(1), height('a') == height('#1'), style('a').alignment.vert_align"),
        R"(("'a'|'#1'|0|1234.5|1234.5", True, 1))");
}

// Boxes of one width stand above it. On a later page, its columns are unknown when those of the sheet are made.
TEST_F(CrossTabSheet, itsColumnsAreAsWideAsOnThePage)
{
    placeText(u"PH", u"Page");
    for (const std::int32_t left : {6220, 7220, 8220})
        section(u"RH")(u"AddBoxObject", left, 0, left + 1000, 600);
    const std::string looksAsThere =
        "all(abs(width(value) - there) < 15 for value, there in (('a', 1350), ('#1', 1350), ('cheap', 1550), "
        "('dear', 1550), ('Total', 1550))), style('cheap').border.top_line_style";
    for (const bool comesLater : {false, true}) {
        section(u"RF").put(u"NewPageBefore", comesLater);
        for (const bool isConstant : {true, false}) {
            options.put(u"ExcelUseConstantColumnWidth", isConstant);
            EXPECT_EQ(read(vxEFTExcel97, looksAsThere), "(True, 1)") << comesLater << isConstant;
        }
    }
}

// The columns are divided for it.
TEST_F(CrossTabSheet, onALaterPageItMovesNoFigures)
{
    section(u"RF").put(u"NewPageBefore", true);
    placeText(u"RH", u"paid").put(u"Width", 560);
    placeText(u"RH", u"due", 680);
    // The column of "paid" runs to the start of "due" at 680, not to the end of its own text at
    // 560. Dividing by 10 allows for small rounding differences.
    EXPECT_EQ(read(vxEFTExcel97, "round(width('paid') / 10)"), "68");
}

// A wide one goes on behind a column break.
TEST_F(CrossTabSheet, printsOnAsManySheetsOfPaperAsItsReport)
{
    report.put(u"RightMargin", 7000);
    // A break comes as a triple, and its first element is the column.
    const std::string breaks = "[column for column, _, _ in sheet.vertical_page_breaks]";
    EXPECT_EQ(read(vxEFTExcel97, breaks + " == [find('dear')[1]]"), "True");
    options.put(u"ExcelPageBreaks", false);
    EXPECT_EQ(read(vxEFTExcel97, breaks), "[]");

    // The line before its second part is printed with that, also if the pages before it end there.
    options.put(u"ExcelPageBreaks", true);
    // The text is wider than the 2 * 1350 + 1550 = 4250 that the table needs in front of "dear".
    placeText(u"RH", u"Sales").put(u"Width", 4880);
    section(u"RF").put(u"NewPageBefore", true);
    const std::string line = "book.xf_list[sheet.cell_xf_index(*find('dear'))].border.left_line_style > 0";
    EXPECT_EQ(read(vxEFTExcel97, breaks + " == [find('dear')[1]], " + line), "(True, True)");
}

TEST_F(CrossTabSheet, eachSummaryHasARowOrAColumn)
{
    crossTab(u"RowGroups")(u"Delete", 2);
    crossTab(u"SummaryFields")(u"Add", u"{items.id}");
    crossTab(u"SummaryFields")[1].put(u"SummaryType", +vxSTMaximum);
    // Item 2 has no day and kind b has no dear item, so these maxima stay empty, whereas a sum
    // without records is 0.
    crossTab(u"SummaryFields")[1](u"SetSummarizedField", u"{items.day}");
    crossTab.put(u"EnableSuppressRowGrandTotals", true);
    crossTab.put(u"EnableSuppressColumnGrandTotals", true);
    options.put(u"ExcelConstantColumnWidth", 4000.0);
    // The first summary has no value in two of the cells.
    EXPECT_EQ(read(vxEFTExcelDataOnly), "|'cheap'|'dear' / 'a'||2024-01-31 / 'a'|2|1 / 'b'|1999-12-01 / 'b'|3|0");
    ASSERT_EQ(engineObject().getDefinition().showSummaryLabels(true), success);
    // Such a small shift must not add a column to the sheet: the row still begins with 'a'.
    crossTab.put(u"Left", 10);
    EXPECT_EQ(
        read(vxEFTExcel97, "row(1), row(2)"), R"(("'a'|'Max of items.day'||2024-01-31", "|'Sum of items.id'|2|1"))");
    ASSERT_EQ(engineObject().getDefinition().setSummaryOrientation(RDSummaryOrientation::sideBySide), success);
    crossTab.put(u"Left", 0);
    for (VXExportFormatType type : {vxEFTExcelDataOnly, vxEFTExcel97}) {
        // For a, this reads as no day and 2 under "cheap", then 2024-01-31 and 1 under "dear".
        EXPECT_THAT(read(type), testing::EndsWith("'Sum of items.id' / 'a'||2|2024-01-31|1 / 'b'|1999-12-01|3||0"));
    }
}

} // namespace
