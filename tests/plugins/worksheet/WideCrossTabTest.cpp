#include "ktlib/automation/KTProxy.h"
#include "plugins/records/ItemsReport.h"
#include "reportdef/grid/RDCrossTabObject.h"

namespace {

// Hours and costs of teams by week, on paper that holds two weeks and four teams. The costs end in the middle.
class WideCrossTab : public ItemsReport {
protected:
    WideCrossTab()
    {
        for (const Late& object : {name, price, day})
            object.put(u"Suppress", true);
        section(u"D").put(u"Suppress", true);
        report.put(u"RightMargin", 6500);
        report.put(u"BottomMargin", 12500);
    }

    Late addCrossTab(const Late& target, std::int32_t left = 0) const
    {
        const Late crossTab = target(u"AddCrossTabObject", left, 0);
        crossTab(u"RowGroups")(u"Add", u"{work.area}");
        crossTab(u"RowGroups")(u"Add", u"{work.team}");
        crossTab(u"ColumnGroups")(u"Add", u"{work.week}");
        crossTab(u"SummaryFields")(u"Add", u"{work.hours}");
        crossTab(u"SummaryFields")(u"Add", u"{work.cost}");
        return crossTab;
    }

    std::string read(VXExportFormatType type, const std::string& expression = "rows()") const
    {
        exportAs(type);
        return outputOf("/usr/bin/python3 judge.py " + output + " \"" + expression + "\" 2>&1");
    }

    DataFile work {R"(
        create table work (area varchar(8), team varchar(8), week varchar(8), hours int, cost int);
        insert into work with recursive n(i) as (select 0 union all select i + 1 from n limit 48)
            select iif(i / 6 < 5, 'north', 'south'), 'team' || (i / 6), 'week' || (i % 6), i + 100,
                iif(i % 6 < 2, i + 500, null) from n;)"};
};

// Returns lines of separated values as judge.py shows rows.
std::string asRows(std::string lines)
{
    std::string rows;
    std::ranges::replace(lines, ',', '|');
    std::ranges::replace(lines, '"', '\'');
    std::istringstream stream(lines);
    for (std::string line; std::getline(stream, line);)
        rows += (rows.empty() ? "" : " / ") + line.substr(0, line.find_last_not_of("|\r") + 1);
    return rows;
}

TEST_F(WideCrossTab, eachValueStandsUnderItsHeadingOnAnyPaper)
{
    report(u"Database")(u"Tables")(u"Add", text(work.getPath()), u"work");
    const Late crossTab = addCrossTab(section(u"RF"));
    RDCrossTabObject& object = *KTProxy::RealObjectFromInterface<RDCrossTabObject>(crossTab.object());
    const std::function<void()> changes[] = {
        [] {},
        [&] { crossTab.put(u"EnableSuppressRowGrandTotals", true); },
        [&] { crossTab.put(u"EnableSuppressColumnGrandTotals", true); },
        [&] { ASSERT_EQ(object.getDefinition().setSummaryOrientation(RDSummaryOrientation::sideBySide), success); },
        [&] {
            object.style.totalsFirst = {true, true};
        },
        [&] {
            object.style.indentLabels = {true, true};
        },
    };
    for (const std::function<void()>& change : changes) {
        change();
        report.put(u"RightMargin", 0);
        report.put(u"BottomMargin", 0);
        report.put(u"PaperSize", +vxPaperA3);
        const std::string onePage = read(vxEFTExcelDataOnly);
        EXPECT_EQ(countPages(), 1);
        if (&change == &changes[0]) {
            EXPECT_EQ(onePage, asRows(exportAs(vxEFTCommaSeparatedValues)));
        }
        report.put(u"PaperSize", +vxPaperA4);
        report.put(u"RightMargin", 6500);
        report.put(u"BottomMargin", 12500);
        EXPECT_EQ(read(vxEFTExcelDataOnly), onePage);
        EXPECT_EQ(read(vxEFTExcel80Tabular), onePage);
        EXPECT_GT(countPages(), 1);
    }
}

// One with a further column would make the print of the whole sheet smaller.
TEST_F(WideCrossTab, itsPagesHaveEquallyManyColumnsBelowAList)
{
    report(u"Database")(u"Tables")(u"Add", text(work.getPath()), u"work");
    name.put(u"Suppress", false);
    section(u"D").put(u"Suppress", false);
    addCrossTab(section(u"RF"))(u"ColumnGroups")(u"Add", u"{work.team}");
    section(u"RF").put(u"NewPageBefore", true);
    report.put(u"BottomMargin", 0);
    report.put(u"RightMargin", 6800);
    const std::string breaks = "[column for column, _, _ in sheet.vertical_page_breaks]";
    EXPECT_EQ(read(vxEFTExcel97, "{b - a for a, b in zip(" + breaks + ", " + breaks + "[1:])}"), "{3}");
}

// Both have objects of the same names, and go on over the page.
TEST_F(WideCrossTab, subreportsSideBySideKeepTheirOwnRowsAndTexts)
{
    report.put(u"RightMargin", 0);
    for (const bool isLeft : {true, false}) {
        const Late subreport =
            section(u"RF")(u"AddSubreportObject", isLeft ? u"Hours" : u"Costs", isLeft ? 0 : 5000, 0);
        subreport.put(u"Width", 4800);
        const Late inner = subreport(u"OpenSubreport");
        inner(u"Database")(u"Tables")(u"Add", text(work.getPath()), u"work");
        inner(u"FormulaFields")(u"Add", u"words",
            isLeft ? u"ReplicateString('left ', 900) & 'left'" : u"ReplicateString('right ', 800) & 'right'");
        inner(u"Sections")[u"D"].put(u"Suppress", true);
        const Late words = inner(u"Sections")[u"RH"](u"AddFieldObject", u"{@words}", 0, 0);
        words.put(u"Width", 4500);
        words.put(u"CanGrow", true);
        const Late crossTab = inner(u"Sections")[u"RF"](u"AddCrossTabObject", 0, 0);
        inner(u"FormulaFields")(u"Add", u"row", u"{work.team} & ' ' & {work.week}");
        crossTab(u"RowGroups")(u"Add", u"{@row}");
        inner(u"FormulaFields")(
            u"Add", u"kind", isLeft ? u"'hours' & Left({work.area}, 0)" : u"'cost' & Left({work.area}, 0)");
        crossTab(u"ColumnGroups")(u"Add", u"{@kind}");
        crossTab(u"SummaryFields")(u"Add", isLeft ? u"{work.hours}" : u"{work.cost}");
        crossTab.put(u"EnableSuppressRowGrandTotals", true);
        crossTab.put(u"EnableSuppressColumnGrandTotals", true);
    }
    // The largest number of hours is smaller than the smallest cost.
    const std::string expression =
        "[(words[0], len(words), len(set(words))) for words in (str(c.value).split() for c in cells()) if len(words) > "
        "9],"
        " sorted({(next(b.value for b in cells()[i::-1] if b.value in ('hours', 'cost')), c.value < 500)"
        " for i, c in enumerate(cells()) if c.ctype == xlrd.XL_CELL_NUMBER})";
    for (VXExportFormatType type : {vxEFTExcelDataOnly, vxEFTExcel80Tabular}) {
        EXPECT_EQ(
            read(type, expression), "([('left', 901, 1), ('right', 801, 1)], [('cost', False), ('hours', True)])");
    }
}

} // namespace
