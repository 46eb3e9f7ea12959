/*
 * Builds the report that the file tests start from, and offers a print that also counts pictures.
 * The constructor works through the object model of the fixture below it, so the application, the
 * new report and the database exist before its first line runs.
 */
#pragma once

#include "lumo/Host.h"

// Customers by country, each with a linked subreport of orders. It has something of everything that a file holds.
class FullReport : public HostTest {
protected:
    FullReport()
    {
        const Late columns = addTable(u"customers")(u"Fields");
        // Fields count from 1: column 3 is the country, which forms the groups, and column 2 the
        // name, which sorts the customers within them.
        report(u"AddGroup", 0, columns[3], std::int32_t {vxGCAnyValue}, std::int32_t {vxAscendingOrder});
        report(u"RecordSortFields")(u"Add", columns[2], std::int32_t {vxDescendingOrder});
        report(u"ParameterFields")(u"Add", u"Least", std::int32_t {vxNumberField})(u"AddCurrentValue", 1.0);
        // With the value 1 set above, all three customers pass. A test can raise it to leave some
        // out.
        report.put(u"RecordSelectionFormula", u"{customers.id} >= {?Least}");
        report(u"FormulaFields")(u"Add", u"Shout", u"UpperCase({customers.name})");
        report(u"ReportAlerts")(u"Add", u"Late", u"A late customer", true, u"{customers.id} > 2");

        section(u"RH")(u"AddPictureObject", picture, 0, 0);
        section(u"PH")(u"AddTextObject", u"Customer", 0, 0);
        section(u"PH")(u"AddLineObject", 3000, 0, 3000, 100, section(u"RF"));
        section(u"GH1")(u"AddFieldObject", u"{customers.country}", 0, 0).put(u"Width", 1000);
        section(u"GF1")(u"AddSummaryFieldObject", u"{customers.id}", std::int32_t {vxSTCount}, 0, 0);
        addField(u"{@Shout}");

        const Late object = details()(u"AddSubreportObject", u"Orders", 3200, 0);
        const Late orders = object(u"OpenSubreport");
        orders(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
        orders(u"Sections")[u"RH"](u"AddPictureObject", picture, 0, 0);
        orders(u"Sections")[u"D"](u"AddFieldObject", u"{orders.amount}", 0, 0);
        // The link limits each subreport to the orders of its customer, so Ames gets 10, 20 and 80
        // while Cruz gets none.
        object(u"Links")(u"Add", u"{customers.id}", u"{orders.customer}");
    }

    Late section(const char16_t* code) const { return report(u"Sections")[code]; }

    // Exports the report, and returns the words of its pages and the number of pictures on them.
    std::string print(const Late& which, const std::string& name = "report.pdf") const
    {
        const std::string file = folder / name;
        EXPECT_EQ(exportPdf(which, file), "");
        // The unquoted substitution lets the shell turn line breaks and runs of blanks into single
        // blanks. Each image listed is one line, which grep counts. The path is not quoted either
        // and must have no blanks.
        return outputOf("echo $(pdftotext -layout " + file + " - | tr -d '\\f') $(pdfimages -list " + file
            + " | grep -c ' image ') pictures");
    }

    // Initialised before the constructor body, which uses it twice. The path is relative to the
    // directory in which the tests run.
    const Variant picture = text(std::filesystem::absolute("../platform/pictures/data/flag.png"));
};
