/*
 * Runs a report and looks for rows in the performance information of its document. That function
 * takes the document itself, so both tests make their report through a proxy and put its IReport
 * into the fixture's report, which the late-bound calls then use. The rows are read after the
 * runs, since they also describe these.
 */
#include "lumo/CMApplication.h"
#include "lumo/DSPerformanceCategory.h"
#include "lumo/Host.h"
#include "lumo/RDReportDocumentProxy.h"
#include "reportdef/containers/document/RDReportDocument.h"

using Performance = HostTest;

TEST_F(Performance, describesTheDesignTheDataAndTheRun)
{
    const Ref<RDReportDocumentProxy> proxy = CMApplication::create()->newReport().take();
    report = Late(proxy->getInterface<IReport>());
    addOrders();
    report(u"FormulaFields")(u"Add", u"unused", u"1");
    details()(u"AddSubreportObject", u"Sub", 0, 0);
    report.put(u"RecordSelectionFormula", u"{orders.amount} > 15 and Length(ToWords({orders.amount})) > 0");
    // The sort field is added between two runs, so that the second has a changed sort order to
    // tell of.
    countPages();
    report(u"RecordSortFields")(
        u"Add", report(u"Database")(u"Tables")[1](u"Fields")[3], std::int32_t {vxDescendingOrder});
    countRecords();

    std::vector<std::string> lines;
    for (const auto& [document, title, rows] : getPerformanceInformation(proxy->getReportDocument())) {
        for (const DSPerformanceRow& row : rows) {
            // The main report's name is empty, so its lines start with the bar and those of the
            // subreport with "Sub|".
            const KTString line = document->getSubreportName() + u"|" + title + u"|" + row.item + u"|" + row.value;
            lines.push_back((line + u"|" + row.units + u"|" + row.comments).toUtf8());
        }
    }
    EXPECT_THAT(lines,
        testing::IsSupersetOf({
            "|Report Definition|Number of On-Demand Formulas|1||None in use",
            "|Report Definition|Number of Subreport Objects|1||",
            "|Saved Data|Selected Number of Records|3||",
            "|Processing|Record Selection Done on Database Server|Partial||",
            "|Latest Report Changes|Record Sort Order|Changed||",
        }));
    // Just the start is compared, because the measured time differs between runs.
    EXPECT_THAT(lines, testing::Contains(testing::StartsWith("Sub|Performance Timing|Time to format all subreport")));
}

TEST_F(Performance, countsEachSubreportOnce)
{
    const Ref<RDReportDocumentProxy> proxy = CMApplication::create()->newReport().take();
    report = Late(proxy->getInterface<IReport>());
    addOrders();
    const Late subreport = details()(u"AddSubreportObject", u"Sub", 0, 0)(u"OpenSubreport");
    subreport(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"customers");
    subreport(u"Sections")[u"D"](u"AddFieldObject", u"{customers.name}", 0, 0);
    subreport(u"Sections")[u"D"].put(u"Height", 1500); // two subreports fit on a page
    // The total is known only after the last page, yet work done for it mustn't raise the count.
    // Four orders with two subreports to a page make two pages.
    report(u"Sections")[u"PF"](u"AddSpecialVarFieldObject", +vxSVTPageNofM, 0, 0);
    EXPECT_THAT(print(), testing::HasSubstr("Page 2 of 2"));

    std::vector<std::string> counts;
    for (const auto& [document, title, rows] : getPerformanceInformation(proxy->getReportDocument())) {
        for (const DSPerformanceRow& row : rows) {
            if (row.item == u"Number of subreport instances formatted")
                counts.push_back(row.value.toUtf8());
        }
    }
    // The single element also shows that just one document has this row.
    EXPECT_EQ(counts, std::vector<std::string> {"4"});
}
