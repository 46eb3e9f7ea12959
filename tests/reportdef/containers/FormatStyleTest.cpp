/*
 * Checks what applying a report format style does to a finished report. The fixture lays out three
 * columns with headings, a country group with a subtotal, and a grand total, and apply() stores a
 * style in the settings before it runs applyFormatStyle. The tests then count lines, boxes and
 * fields, look at borders and fonts, and cover the title, label reports and a change of font size.
 */
#include "OrdersReport.h"
#include "ktlib/documents/KTSummInfo.h"
#include "reportdef/containers/styles/RDFormatStyle.h"
#include "reportdef/containers/styles/RDStyleLayout.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/sections/RDGuideline.h"

class FormatStyle : public OrdersReport {
protected:
    FormatStyle()
    {
        // The title field appears only while there is a title, so it has to be set before a style
        // is applied.
        document.getSummInfo()->SetTitle(u"Orders");
        report.pageHeader().setHeight(1000);
        // The columns start at 1500, 3100 and 4700. The amount thus spans 4700 to 6100, the same
        // as the subtotal and the total below.
        Twips left = 1500;
        for (RDFieldDefinition* field : {&city, &date, &amount}) {
            report.addText(report.pageHeader(), field->getName(), {left, 780, left + 1400, 1000});
            report.addField(report.details(), *field, {left, 0, left + 1400, 220});
            left += 1600;
        }
    }
    void apply(VXReportFormatStyle style)
    {
        // applyFormatStyle is given nothing but the definition, so the style has to be in its
        // settings first.
        definition.settings.reportFormatStyle = style;
        applyFormatStyle(definition);
    }
    // Gives null when no object in the report shows the title field. Asking for the field may
    // create it, but doesn't place it in a section.
    RDFieldObject* findTitle()
    {
        return definition.findFieldObject(
            report.fields().getOrCreateSpecialVarField(RDSpecialVarFieldDefinition::reportTitle));
    }

    // These initialisers run before the constructor's body and in this order. The group must exist
    // before its footer and its summary can be used.
    RDGroupAreaPair& countries = report.addGroup(country);
    RDFieldObject& subtotal =
        report.addField(report.footer(countries), report.summary(amount, &countries), {4700, 0, 6100, 220});
    RDFieldObject& total = report.addField(report.reportFooter(), report.summary(amount), {4700, 0, 6100, 220});
};

// Each style replaces the one before it.
TEST_F(FormatStyle, drawsItsLinesAndBorders)
{
    struct {
        VXReportFormatStyle style;
        std::size_t lines, boxes;
        bool hasCaption;
        VXLineStyle aboveSubtotal, belowTotal;
        std::uint32_t subtotalColour;
    } const cases[] = {
        {vxRFStandardStyle, 0, 0, true, vxLSSingleLine, vxLSDoubleLine, 0},
        {vxRFLeadingBreakStyle, 6, 0, true, vxLSNoLine, vxLSDoubleLine, 0},
        {vxRFTrailingBreakStyle, 6, 0, false, vxLSNoLine, vxLSDoubleLine, 0},
        {vxRFTableStyle, 4, 1, false, vxLSNoLine, vxLSNoLine, 0},
        {vxRFDropTableStyle, 2, 2, false, vxLSNoLine, vxLSNoLine, 0},
        {vxRFExecutiveLeadingBreakStyle, 5, 0, true, vxLSSingleLine, vxLSDoubleLine, 0},
        {vxRFExecutiveTrailingBreakStyle, 5, 0, false, vxLSSingleLine, vxLSDoubleLine, 0},
        {vxRFShadingStyle, 5, 0, true, vxLSNoLine, vxLSNoLine, 0},
        {vxRFRedBlueBorderStyle, 6, 0, true, vxLSNoLine, vxLSDoubleLine, 0x800000},
        {vxRFMartoonTealBoxStyle, 5, 0, true, vxLSSingleLine, vxLSDoubleLine, 0x800000},
    };
    // All ten styles run on the same report, so anything left over shows in the next count: after
    // the 6 lines of the trailing break style, the table style must come out at exactly 4.
    for (const auto& row : cases) {
        apply(row.style);
        SCOPED_TRACE(std::to_string(row.style) + "\n" + definition.dump().toUtf8());
        EXPECT_EQ(definition.getObjects<RDLineObject>().size(), row.lines);
        EXPECT_EQ(definition.getObjects<RDBoxObject>().size(), row.boxes);
        EXPECT_EQ(report.reportFooter().findTextObjectByText(u"Grand Total:") != nullptr, row.hasCaption);
        EXPECT_EQ(subtotal.getAdornment()->topLineStyle, row.aboveSubtotal);
        EXPECT_EQ(total.getAdornment()->bottomLineStyle, row.belowTotal);
        EXPECT_EQ(subtotal.getFontColour()->getColour(), row.subtotalColour);
        EXPECT_TRUE(subtotal.getFont()->getFontDesc().isBold());
        // With title, date, page number and two group names.
        EXPECT_EQ(definition.getObjects<RDFieldObject>().size(), 10U);
        // The ten are the three detail fields, the subtotal, the total and the five named above.
        // Wherever a style puts them, they have to lie within the height of their section.
        for (const RDReportObject* object : definition.getObjects<RDFieldObject>()) {
            EXPECT_GE(object->getRect().top, 0);
            EXPECT_LE(object->getRect().bottom, object->getSection()->getHeight());
        }
        EXPECT_EQ(report.hints.back(), RDChange::formatStyle);
    }
}

TEST_F(FormatStyle, showsTheTitleOnlyWhileThereIsOne)
{
    apply(vxRFStandardStyle);
    ASSERT_TRUE(findTitle());
    EXPECT_EQ(findTitle()->getFont()->getSizeValue(), 320);
    // Without a title, the next style has to remove the object that the last one placed, not just
    // show it empty.
    document.getSummInfo()->SetTitle({});
    apply(vxRFTableStyle);
    EXPECT_FALSE(findTitle());
}

TEST_F(FormatStyle, leavesLabelsUnchanged)
{
    definition.settings.reportKind = RDReportKind::label;
    // Gives the style a line that it could remove or replace, so that an unchanged count means
    // something.
    drawLine(report.details(), {.end = {500, 0}});
    std::size_t before = definition.getObjects().size();
    apply(vxRFShadingStyle);
    EXPECT_EQ(definition.getObjects().size(), before);
    EXPECT_FALSE(total.getFont()->getFontDesc().isBold());
}

TEST_F(FormatStyle, aLargerFontScalesANumberAndKeepsItsBaseline)
{
    // The section is made 3000 high first, so there is room for the object at 1000 and for its
    // growth.
    RDFieldObject& object = report.addField(tall(report.reportHeader()), amount, {0, 1000, 1000, 1220});
    // The guideline has to exist before the font changes, as it records where the baseline was.
    report.reportHeader().autoCreateGuidelines();
    KTFontDesc large = object.getFont()->getFontDesc();
    large.size *= 2;
    setObjectFont(object, *report.fonts.findFont(large));
    // Twice the font size gives twice the width, 1000 to 2000, with some room for rounding.
    EXPECT_NEAR(object.getWidth(), 2000, 60);
    // The baseline lies further below the top in a larger font, so the top has to move up. If that
    // distance grew from 180 to 360, the top would go from 1000 to 820.
    EXPECT_EQ(object.getPosition().y + object.getBaselineOrHeight(), object.getBaselineGuideline()->position);
}
