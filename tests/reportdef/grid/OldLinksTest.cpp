/*
 * Tests that a hyperlink formula on a label in a grid is updated when a report marked for it is
 * opened. One report writes the file and is closed, and a second one opens it and is checked.
 */
#include "formulas/base/FLTypes.h"
#include "reportdef/TestCrossTab.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

#include <unistd.h>

TEST(OldLinks, inAGridGetTheirDecimalCountsAndKeepTheirSyntax)
{
    const std::string path = testing::TempDir() + "old-links-" + std::to_string(getpid()) + ".rpt";
    // The grand total of the rows exists even in a grid without groups, so its label is there in
    // both reports.
    auto findLabel = [](const RDGridObject& grid) {
        return grid.getDefinition().getGroup(RDGridAxis::rows, 0).getTotalLabel();
    };
    {
        TestReport report;
        report.database.add(u"t", u"id", RDValueType::int32s, 4);
        report.addGroup(report.databaseField(u"t.id"));
        RDTextObject& label = *findLabel(addCrossTab(report, report.reportHeader()));
        label.setHyperlinkType(vxHyperlinkReportObject);
        // The text is set as a formula first, so that there is a condition formula whose text and
        // syntax can be replaced next.
        ASSERT_TRUE(label.setHyperlinkText(u"''", true));
        label.getObjectFormat()
            .getConditionFormula(RDFormattingKind::hyperlinkText)
            ->setFormulaText(u"formula = ToText({t.id})", FLSyntax::basic);
        // The mark has to be set before saving, since it is the opened report that makes the
        // change.
        report.definition.settings.hyperlinkFixupPending = true;
        ASSERT_EQ(report.document.saveCopyAs(KTString::fromUtf8(path)), success);
    }
    TestReport opened(KTString::fromUtf8(path));
    std::remove(path.c_str());
    const RDTextObject& label = *findLabel(static_cast<RDGridObject&>(*opened.reportHeader().getObjects()[0]));
    const auto& formula = *label.getObjectFormat().getConditionFormula(RDFormattingKind::hyperlinkText);
    // The field holds whole numbers, so the call gains a count of 0 decimals.
    EXPECT_EQ(formula.getText(), u"formula = ToText({t.id},0)");
    EXPECT_EQ(formula.getSyntax(), FLSyntax::basic);
}
