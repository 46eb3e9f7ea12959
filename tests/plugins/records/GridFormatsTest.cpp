/*
 * Exports a cross-tab of three items in text, document and data formats and compares the content.
 * The tests change the grid through its scripting properties or straight in the engine's
 * definition, then export it again to the same file. Many go through values(), others look at the
 * raw export or at the text that pdftotext finds in a PDF. Changes add up within a test, so an
 * expectation depends on the steps above it too.
 */
#include "plugins/records/CrossTabReport.h"
#include "reportdef/containers/document/RDReportDocument.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;

class GridFormats : public CrossTabReport {
protected:
    // Strips quotes and carriage returns to keep the expected tables readable. An empty text and a
    // missing value would look alike afterwards.
    std::string values() const
    {
        std::string text = exportAs(vxEFTCommaSeparatedValues);
        std::erase_if(text, [](char c) { return c == '"' || c == '\r'; });
        return text;
    }
};

TEST_F(GridFormats, separatedValuesNameAllGroupsOfEachRow)
{
    // A cell without records is 0, and sums keep their full precision: -0.125 + 1234.5 = 1234.375,
    // and with 7 the grand total is 1241.375.
    const std::string expected = ",,cheap,dear,Total\n"
                                 "a,#1,0,1234.5,1234.5\n"
                                 "a,#2,-0.125,0,-0.125\n"
                                 "a,Total,-0.125,1234.5,1234.375\n"
                                 "b,#3,7,0,7\n"
                                 "b,Total,7,0,7\n"
                                 "Total,,6.875,1234.5,1241.375\n";
    EXPECT_EQ(values(), expected);
    for (bool withData : {true, false}) {
        RDReportDocument::of(*engineObject().getDocument()).setSaveDataWithReport(withData);
        reopen();
        // The grid and the options are fetched again from the reopened report, and the new options
        // need the file destination that the constructor gave to the earlier ones.
        crossTab = section(u"RF")(u"ReportObjects")[1];
        EXPECT_EQ(report(u"HasSavedData").isTrue(), withData);
        options = report(u"ExportOptions");
        options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
        options.put(u"DiskFileName", text(output));
        EXPECT_EQ(values(), expected) << withData;
    }
}

TEST_F(GridFormats, hiddenRowsColumnsAndLabelsAreLeftOut)
{
    const Late outer = crossTab(u"RowGroups")[1];
    outer.put(u"EnableSuppressSubtotal", true);
    outer.put(u"SortDirection", std::int32_t {vxDescendingOrder});
    // This takes away the Total column; the Total line at the bottom stays.
    crossTab.put(u"EnableSuppressRowGrandTotals", true);
    EXPECT_EQ(values(), ",,cheap,dear\nb,#3,7,0\na,#1,0,1234.5\na,#2,-0.125,0\nTotal,,6.875,1234.5\n");
    // Without its label the outer group loses its whole column, so lines begin with #3 instead of
    // b,#3.
    outer.put(u"EnableSuppressLabel", true);
    engineObject().style.totalsFirst.rows = true;
    EXPECT_EQ(values(), ",cheap,dear\nTotal,6.875,1234.5\n#3,7,0\n#1,0,1234.5\n#2,-0.125,0\n");
}

TEST_F(GridFormats, eachSummaryHasALineOrAColumn)
{
    crossTab(u"RowGroups")(u"Delete", 2);
    crossTab(u"SummaryFields")(u"Add", u"{items.kind}");
    crossTab(u"SummaryFields")[1].put(u"SummaryType", std::int32_t {vxSTMaximum});
    crossTab.put(u"EnableSuppressRowGrandTotals", true);
    crossTab.put(u"EnableSuppressColumnGrandTotals", true);
    // A maximum without records is empty but a count is 0: kind b has no dear item, which gives
    // "b,7," and "b,1,0".
    EXPECT_EQ(values(), ",cheap,dear\na,-0.125,1234.5\na,1,1\nb,7,\nb,1,0\n");
    RDCrossTabDefinition& definition = engineObject().getDefinition();
    ASSERT_EQ(definition.showSummaryLabels(true), success);
    EXPECT_THAT(values(), HasSubstr("\nb,Max of items.price,7,\nb,Count of items.kind,1,0\n"));
    ASSERT_EQ(definition.setSummaryOrientation(RDSummaryOrientation::sideBySide), success);
    EXPECT_EQ(values(),
        ",cheap,cheap,dear,dear\n,Max of items.price,Count of items.kind,Max of items.price,Count of items.kind\n"
        "a,-0.125,1,1234.5,1\nb,7,1,,0\n");
}

TEST_F(GridFormats, aSummaryBecomesAPercentageOfARowGroup)
{
    crossTab(u"ColumnGroups")(u"Delete", 1);
    const Late summary = crossTab(u"SummaryFields")[1];
    summary(u"SetSummarizedField", u"{items.id}");
    summary.put(u"SummaryType", std::int32_t {vxSTDPercentage});
    // The ids of kind a add up to 1 + 2 = 3 and the one of b is 3, so both kinds have half of the
    // sum 6.
    EXPECT_THAT(exportAs(vxEFTText), HasSubstr("50.00%"));
    // Now the row group is the whole: #3 has 3 of the 3 in kind b, hence 100.
    summary(u"SetSecondarySummarizedField", u"{items.kind}");
    EXPECT_EQ(summary(u"SecondarySummarizedField")(u"Name").string(), "{items.kind}");
    EXPECT_THAT(values(), HasSubstr("\nb,#3,100\n"));
}

TEST_F(GridFormats, formulasSeeTheGroupsOfTheirCell)
{
    RDReportObject& value = engineObject().getDefinition().getBodyCell()->content[0];
    putFormula(Late(value.getInterface<plat::IDispatch>()), vxEnableSuppressConditionFormulaType,
        u"GridRowColumnValue('@class') = 'dear' and CurrentFieldValue = 0");
    // Both halves of the condition count: the 0 under dear in line #2 disappears, while the 0
    // under cheap in line #1 stays.
    EXPECT_THAT(values(), HasSubstr("a,#1,0,1234.5,1234.5\na,#2,-0.125,,-0.125\n"));
}

TEST_F(GridFormats, aHeadingHasTheFormatOfItsObject)
{
    const Late group = crossTab(u"ColumnGroups")[1];
    group.put(u"Field", u"{items.day}");
    group.put(u"Condition", std::int32_t {vxGCMonthly});
    // The item without a day comes first, under an empty heading, hence the third comma.
    EXPECT_THAT(values(), testing::StartsWith(",,,12/1999,1/2024,Total\n"));

    group.put(u"Field", u"{items.id}");
    RDFieldObject& header = *engineObject().getDefinition().getGroup(RDGridAxis::columns, 1).getHeaderFieldObject();
    const Late object(header.getInterface<plat::IDispatch>());
    object.put(u"UseSystemDefaults", false);
    object.put(u"DecimalPlaces", std::int16_t {1});
    EXPECT_THAT(values(), testing::StartsWith(",,1.0,2.0,3.0,Total\n"));
    exportAs(vxEFTPortableDocFormat);
    // Squeezing the spaces makes the check independent of the gaps that pdftotext keeps between
    // columns.
    EXPECT_THAT(outputOf("pdftotext -layout " + output + " - | tr -s ' '"), HasSubstr("1.0 2.0 3.0 Total"));
}

TEST_F(GridFormats, textIsAlignedInColumns)
{
    // Two decimal places are shown and halves are rounded away from zero: -0.125 becomes -0.13 and
    // 6.875 becomes 6.88.
    EXPECT_EQ(exportAs(vxEFTText),
        "              cheap      dear     Total\n"
        "a      #1      0.00  1,234.50  1,234.50\n"
        "       #2     -0.13      0.00     -0.13\n"
        "       Total  -0.13  1,234.50  1,234.38\n"
        "b      #3      7.00      0.00      7.00\n"
        "       Total   7.00      0.00      7.00\n"
        "Total          6.88  1,234.50  1,241.38\n");
    EXPECT_THAT(exportAs(vxEFTTabSeparatedText), HasSubstr("\"b\"\t\"#3\"\t7.00"));

    // The longer heading wraps within its column, the short ones stand level with its last line,
    // and the figures keep their places.
    report(u"FormulaFields")[1].put(u"Text", u"if {items.price} > 100 then 'dear' else 'cheap and good'");
    EXPECT_THAT(exportAs(vxEFTText),
        testing::StartsWith("              cheap\n"
                            "                and\n"
                            "               good      dear     Total\n"
                            "a      #1      0.00  1,234.50  1,234.50\n"));
}

TEST_F(GridFormats, documentsShowTheCells)
{
    // Red is in the lowest byte, so 0x0080FF is #ff8000 in HTML.
    crossTab.put(u"ColumnGrandTotalColor", 0x0080FF);
    // The XML carries the full value beside the text rounded for display.
    EXPECT_THAT(exportAs(vxEFTXML),
        AllOf(HasSubstr("<GridHeading>dear</GridHeading>"), HasSubstr("Type=\"number\" Value=\"1241.375\">1,241.38")));
    EXPECT_THAT(
        exportAs(vxEFTEditableRichText), AllOf(HasSubstr("1,241.38"), HasSubstr("\\clvmgf"), HasSubstr("\\clcbpat")));
    EXPECT_THAT(exportAs(vxEFTExactRichText), HasSubstr("1,241.38"));
    options.put(u"HTMLFileName", text(output));
    EXPECT_THAT(exportAs(vxEFTHTML40), AllOf(HasSubstr("1,241.38"), HasSubstr("background:#ff8000")));
    exportAs(vxEFTPortableDocFormat);
    EXPECT_THAT(outputOf("pdftotext -layout " + output + " - | tr -s ' '"), HasSubstr("Total 6.88 1,234.50 1,241.38"));
    EXPECT_THAT(errorOfExport(vxEFTDataInterchange), HasSubstr("Crosstabs and OLAP grids are not supported"));
}

} // namespace
