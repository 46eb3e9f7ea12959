// What a host is told when a formula fails: why, in which formula, and where that formula is used.
#include "automation/Model.h"

namespace {

struct Failure {
    const char* where;
    std::function<void()> makeFormula; // with "1 / ({orders.id} - 3)", which fails at the third record
    std::vector<std::string> told;
};

class FormulaErrors : public HostTest {
protected:
    static constexpr const char16_t* ratio = u"1 / ({orders.id} - 3)";
    static constexpr const char16_t* condition = u"1 / ({orders.id} - 3) > 0";

    Late makeSubreport() const
    {
        const Late sub = details()(u"AddSubreportObject", u"Sub", 0, 0)(u"OpenSubreport");
        sub(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"customers");
        return sub;
    }

    const std::vector<Failure> failures = {
        {"field",
            [&] {
                report(u"FormulaFields")(u"Add", u"ratio", ratio);
                addField(u"{@ratio}");
            },
            {"ratio", "Object 'ratio1'"}},
        {"print-time field",
            [&] {
                report(u"FormulaFields")(u"Add", u"ratio", u"WhilePrintingRecords; 1 / ({orders.id} - 3)");
                addField(u"{@ratio}");
            },
            {"ratio"}},
        {"condition of an object", [&] { putFormula(details()(u"ReportObjects")[1], u"Suppress", condition); },
            {"Visibility", "Object 'ordersamount1'"}},
        {"condition of a section", [&] { putFormula(details(), u"Suppress", condition); }, {"Visibility", "Section D"}},
        {"selection", [&] { report.put(u"RecordSelectionFormula", condition); }, {"Record Selection"}},
        {"group",
            [&] {
                const Late formula = report(u"FormulaFields")(u"Add", u"ratio", ratio);
                report(u"AddGroup", 0, formula, +vxGCAnyValue, +vxAscendingOrder);
            },
            {"ratio"}},
        {"alert", [&] { report(u"ReportAlerts")(u"Add", u"late", u"Late", true, condition); }, {"Alert 'late'"}},
        {"subreport",
            [&] {
                const Late sub = makeSubreport();
                sub(u"FormulaFields")(u"Add", u"ratio", u"1 / ({customers.id} - 1)");
                sub(u"Sections")[u"D"](u"AddFieldObject", u"{@ratio}", 0, 0);
            },
            {"ratio", "Subreport 'Sub'"}},
        {"selection of a subreport",
            [&] { makeSubreport().put(u"RecordSelectionFormula", u"1 / ({customers.id} - 1) > 0"); },
            {"Record Selection", "Subreport 'Sub'"}},
    };
};

} // namespace

TEST_F(FormulaErrors, nameTheReasonTheFormulaAndItsPlace)
{
    for (const Failure& failure : failures) {
        SCOPED_TRACE(failure.where);
        report = application(u"NewReport");
        addOrders();
        failure.makeFormula();
        const std::string error = exportPdf(report, folder / "x.pdf");
        EXPECT_THAT(error, testing::HasSubstr("Division by zero."));
        EXPECT_THAT(error, testing::HasSubstr("1 / ("));
        for (const std::string& told : failure.told)
            EXPECT_THAT(error, testing::HasSubstr(told));
    }
}
