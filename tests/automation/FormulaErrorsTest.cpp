// What a host is told when a formula is faulty: what is wrong, in which formula, and where that formula is used.
#include "automation/Model.h"

namespace {

// Each formula gives a number, if any. The last fault shows only while the records are read: at the third one.
struct FaultyFormula {
    const char* what;
    const char16_t* formula;
    std::vector<std::string> told;
};
const FaultyFormula faultyFormulas[] = {
    {"unknown column", u"{orders.amuont} + 1", {"{orders.amuont}", "not known"}},
    {"unknown function", u"Rond({orders.id})", {"Rond"}},
    {"missing bracket", u"({orders.id} + 1", {"The ) is missing."}},
    {"text times number", u"'a' * {orders.id}", {"A number", "'a'"}},
    {"division by zero", u"1 / ({orders.id} - 3)", {"Division by zero.", "1 / ("}},
};

class FormulaErrors : public HostTest {
protected:
    using Text = std::u16string;

    void showFormula(const Text& formula) const
    {
        report(u"FormulaFields")(u"Add", u"ratio", formula);
        addField(u"{@ratio}");
    }
    Late makeSubreport() const
    {
        const Late sub = details()(u"AddSubreportObject", u"Sub", 0, 0)(u"OpenSubreport");
        sub(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
        return sub;
    }
    static Text asCondition(const Text& formula) { return u"(" + formula + u") > 0"; }
    static void suppressWhen(const Late& object, const Text& formula)
    {
        const Late::Outcome outcome =
            object.invoke(u"ConditionFormula", CallKind::put, {u"Suppress", asCondition(formula)});
        if (plat::failed(outcome.result))
            throw std::runtime_error(outcome.error);
    }

    struct Place {
        const char* where;
        std::function<void(const Text& formula)> use;
        std::vector<std::string> told; // when the run fails
    };
    const std::vector<Place> places = {
        {"field", [&](const Text& formula) { showFormula(formula); }, {"ratio"}},
        {"print-time field", [&](const Text& formula) { showFormula(u"WhilePrintingRecords; " + formula); }, {"ratio"}},
        {"field that uses the formula",
            [&](const Text& formula) {
                report(u"FormulaFields")(u"Add", u"ratio", formula);
                report(u"FormulaFields")(u"Add", u"twice", u"2 * {@ratio}");
                report(u"FormulaFields")(u"Add", u"more", u"1 + {@twice}");
                addField(u"{@more}");
            },
            {"'ratio'"}},
        {"condition of an object", [&](const Text& formula) { suppressWhen(details()(u"ReportObjects")[1], formula); },
            {"Visibility", "Object 'ordersamount1' in section D"}},
        {"condition of a field in a text",
            [&](const Text& formula) {
                const Late fields = details()(u"AddTextObject", u"Amount: ", 3000, 0)(u"FieldElements");
                fields(u"Add", 1, u"{orders.amount}");
                (void)fields[1].invoke(u"ConditionFormula", CallKind::put, {u"SuppressIfZero", asCondition(formula)});
            },
            {"Suppress_If_Zero", "Object 'Text1' in section D"}},
        {"condition of a section", [&](const Text& formula) { suppressWhen(details(), formula); },
            {"Visibility", "Section D"}},
        {"selection", [&](const Text& formula) { report.put(u"RecordSelectionFormula", asCondition(formula)); },
            {"Record Selection"}},
        {"group",
            [&](const Text& formula) {
                const Late field = report(u"FormulaFields")(u"Add", u"ratio", formula);
                report(u"AddGroup", 0, field, +vxGCAnyValue, +vxAscendingOrder);
            },
            {"ratio"}},
        {"running total",
            [&](const Text& formula) {
                const Late total = report(u"RunningTotalFields")(u"Add", u"total");
                total(u"SetSummarizedField", u"{orders.amount}");
                total.put(u"EvaluateConditionFormula", asCondition(formula));
                addField(u"{#total}");
            },
            {"Running total 'total'"}},
        {"alert",
            [&](const Text& formula) { report(u"ReportAlerts")(u"Add", u"late", u"Late", true, asCondition(formula)); },
            {"Alert 'late'"}},
        {"field of a subreport",
            [&](const Text& formula) {
                const Late sub = makeSubreport();
                sub(u"FormulaFields")(u"Add", u"ratio", formula);
                sub(u"Sections")[u"D"](u"AddFieldObject", u"{@ratio}", 0, 0);
            },
            {"ratio", "Subreport 'Sub'"}},
        {"selection of a subreport",
            [&](const Text& formula) { makeSubreport().put(u"RecordSelectionFormula", asCondition(formula)); },
            {"Record Selection", "Subreport 'Sub'"}},
    };
};

} // namespace

TEST_F(FormulaErrors, nameTheReasonTheFormulaAndItsPlace)
{
    for (const FaultyFormula& fault : faultyFormulas) {
        for (const Place& place : places) {
            SCOPED_TRACE(std::string(fault.what) + " in " + place.where);
            report = application(u"NewReport");
            addOrders();
            std::string error;
            try {
                place.use(fault.formula);
            } catch (const std::runtime_error& refusal) { // the caller knows the place
                error = refusal.what();
            }
            if (error.empty()) {
                error = exportPdf(report, folder / "x.pdf");
                for (const std::string& told : place.told)
                    EXPECT_THAT(error, testing::HasSubstr(told));
            }
            for (const std::string& told : fault.told)
                EXPECT_THAT(error, testing::HasSubstr(told));
        }
    }
}
