
/*
 * Prints the start of the CSV export and the SQL query of four variants of a report that totals
 * the shop's orders by month, to be read by a person.
 */
#include "history/Design.h"
TEST(Scratch, months)
{
    const ShopDatabase database(ShopDatabase::Kind::sqlite);
    ScratchFolder folder;
    Late application {createObject<plat::IDispatch>(classes::Application)};
    // The bits of v choose the variant: 1 groups on the server and 2 sorts by id, so 3 does both.
    for (int v = 0; v < 4; ++v) {
    const Late report = application(u"NewReport");
    database.addTables(report);
    report(u"AddGroup", 0, findField(report, u"{orders.day}"), +vxGCMonthly, +vxAscendingOrder);
    report(u"Sections")[u"GF1"](u"AddFieldObject", u"{orders.day}", 0, 0);
    report(u"Sections")[u"GF1"](u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 3000, 0);
    if (v & 2) report(u"RecordSortFields")(u"Add", findField(report, u"{orders.id}"), +vxAscendingOrder);
    report(u"Areas")[u"D"].put(u"Suppress", true);
    report.put(u"PerformGroupingOnServer", (v & 1) != 0);
    const std::string s = exportTo(report, folder / "a.pdf", vxEFTCommaSeparatedValues);
    std::cout << v << " " << s.substr(0, 160) << "\n" << report(u"SQLQueryString").string() << "\n";
    }
}
