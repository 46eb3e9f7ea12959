// The same report in every format.
#include "automation/Model.h"

TEST_F(HostTest, aGroupSelectionMayLeaveNoGroupInAnyFormat)
{
    addOrders();
    const Late customer = report(u"Database")(u"Tables")[1](u"Fields")[2];
    report(u"AddGroup", 0, customer, +vxGCAnyValue, +vxAscendingOrder);
    report.put(u"GroupSelectionFormula", u"Sum({orders.amount}, {orders.customer}) > 99999");
    EXPECT_EQ(print(), "");
    const Late options = report(u"ExportOptions");
    options.put(u"DestinationType", +vxEDTDiskFile);
    for (const std::int32_t type : {vxEFTHTML40, vxEFTExactRichText, vxEFTEditableRichText, vxEFTExcel97, vxEFTText,
             vxEFTCommaSeparatedValues, vxEFTXML}) {
        options.put(u"FormatType", type);
        for (const char16_t* name : {u"DiskFileName", u"HTMLFileName", u"XMLFileName"})
            options.put(name, text(folder / "out"));
        EXPECT_EQ(report.invoke(u"Export", CallKind::method, {false}).error, "") << type;
    }
}
