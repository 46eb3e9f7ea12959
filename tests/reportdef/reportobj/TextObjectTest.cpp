/*
 * Checks text objects, whose paragraphs mix plain text with elements that show fields. The fixture
 * adds a number and a string column, and makeText() builds the sample text that many tests start
 * from, in which a field appears as [] when the text is read. The tests change text, fields,
 * section or field types and look at the text, the hints or the dump afterwards. Loading happens
 * in the same report, so a loaded object finds the fields and conditions of the saved one.
 */
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/TestSection.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "values/RDDefaultFieldFormats.h"

class TextObject : public testing::Test {
protected:
    TextObject()
    {
        report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
        report.database.add(u"Orders", u"City", RDValueType::string, 40);
    }

    // "Total: [] of []"
    RDTextObject& makeText()
    {
        auto& text = make<RDTextObject>(section, KTString(u"Total:  of "), plain);
        // Inserted at 7, just after "Total: ". The 99 of the next field lies beyond the end and
        // puts it last.
        text.addFieldElement(report.databaseField(u"Orders.Amount"), plain, 7);
        text.addFieldElement(report.databaseField(u"Orders.City"), plain, 99);
        return text;
    }

    TestReport report;
    RDAreaPair& whole = *report.definition.getReportAreaPair();
    // Both sections come from report, which is why it is declared before them.
    RDSection& section = tall(report.details());
    RDSection& header = tall(report.reportHeader());
    RDFontColour plain {report.fonts.findFont(KTFontDesc()), 0x112233};
};

TEST_F(TextObject, takesTextInTheFontOfItsBeginning)
{
    RDTextObject& text = makeText();
    // Returns false once no field is left, which ends the loop.
    while (text.removeFieldElementAt(0)) { }
    // The line break at the end doesn't begin a third paragraph, and the new text keeps the colour
    // that the old one began with.
    ASSERT_TRUE(text.setText(u"a\r\nb\r\n").succeeded());
    EXPECT_EQ(text.getContent().getParagraphs().size(), 2U);
    EXPECT_EQ(text.getText(true), u"a\r\nb");
    EXPECT_EQ(text.getCommonFont()->colour, 0x112233U);

    auto& empty = make<RDTextObject>(section);
    ASSERT_TRUE(empty.setText(u"x").succeeded());
    EXPECT_NE(empty.getFont(), nullptr);
    // Without a section there is no report to take a font from.
    EXPECT_EQ(RDTextObject().setText(u"x"), codes::notSupported);
}

TEST_F(TextObject, findsItsFields)
{
    RDTextObject& text = makeText();
    EXPECT_EQ(text.countFieldElements(), 2U);
    auto position = text.getFieldElementPosition(*text.getFieldElement(1));
    ASSERT_TRUE(position);
    // "Total: " has 7 characters, [] counts as 2 and " of " as 4, so the second field begins at
    // 13.
    EXPECT_EQ(position->start, 13);
    EXPECT_EQ(position->end, 15);
    EXPECT_EQ(text.getFieldElement(2), nullptr);
}

TEST_F(TextObject, tellsWhatItsPartsHaveInCommon)
{
    RDTextObject& text = makeText();
    // The new paragraph has the same font in another colour, so the font is still common and the
    // colour comes back empty.
    ASSERT_TRUE(text.getContent().appendText(u"\nmore", RDFontColour(plain.getFont(), 0)).succeeded());
    text.getContent().getParagraphs()[1]->format.indents.left = 100;
    EXPECT_FALSE(text.getCommonFont()->colour);
    EXPECT_EQ(text.getCommonFont()->font, plain.getFont()->getFontDesc());
    EXPECT_FALSE(text.getCommonProperties().indents);
    EXPECT_EQ(text.getCommonProperties().alignment, vxLeftAlign);
    EXPECT_TRUE(text.setProperties({.indents = RDIndents {.left = 50}}));
    // The result tells whether anything changed, which the second call with equal indents doesn't
    // do.
    EXPECT_FALSE(text.setProperties({.indents = RDIndents {.left = 50}}));
    EXPECT_EQ(text.getCommonProperties().indents->left, 50);
}

TEST_F(TextObject, keepsItsDesignWhileFormatting)
{
    RDTextObject& text = makeText();
    std::string design = text.dump().toUtf8();
    // From here to endFormatting() the setters write a state for the run, which the getters prefer
    // and the dump ignores.
    section.beginFormatEvent();
    ASSERT_TRUE(text.setText(u"now").succeeded());
    text.setTextColour(0xFF);
    text.setHorizontalAlignment(vxRightAlign);
    text.setMaxNumberOfLines(3);
    EXPECT_EQ(text.getText(), u"now");
    EXPECT_EQ(text.getTextColour(), 0xFFU);
    EXPECT_EQ(text.getHorizontalAlignment(), vxRightAlign);
    EXPECT_EQ(text.getMaxNumberOfLines(), 3);
    EXPECT_TRUE(text.hasRuntimeState());
    EXPECT_EQ(text.dump().toUtf8(), design);
    text.endFormatting();
    section.endFormatEvent();
    EXPECT_FALSE(text.hasRuntimeState());
    EXPECT_EQ(text.getText(), u"Total: [] of []");
}

TEST_F(TextObject, losesFieldsThatGo)
{
    RDTextObject& text = makeText();
    EXPECT_TRUE(text.isSingleUseField());
    report.hints.clear();
    report.fields().removeField(report.databaseField(u"Orders.City"));
    // The field's element goes and the text around it stays, here with the blank at its end.
    EXPECT_EQ(text.getText(), u"Total: [] of ");
    EXPECT_EQ(report.hints.back(), RDChange::objectChanged);
    report.fields().removeField(report.databaseField(u"Orders.Amount"));
    EXPECT_EQ(text.countFieldElements(), 0U);
    EXPECT_FALSE(text.isSingleUseField());
}

TEST_F(TextObject, formatsFollowTheTypesOfItsFields)
{
    RDFormulaFieldDefinition& formula = report.formula(u"f", u"1.5");
    auto& text = make<RDTextObject>(section, KTString(u"x"), plain);
    text.addFieldElement(formula, plain, 0);
    RDFieldElement& element = *text.getFieldElement(0);
    // The condition reads CurrentFieldValue, whose type is that of the field shown, so its code is
    // valid only while the field is a number.
    RDFormulaFieldDefinition& condition = report.condition(
        RDFormattingKind::decimalPlaces, RDResultKind::number, u"if CurrentFieldValue > 5 then 1 else 2");
    element.fieldFormat.number.setConditionFormula(&condition, RDFormattingKind::decimalPlaces);
    // Sets the same field again now that the condition is in place, after which the condition has
    // code.
    ASSERT_TRUE(element.setField(&formula).succeeded());
    ASSERT_TRUE(condition.hasCode());

    formula.setFormulaText(u"Date(2024, 1, 31)", FLSyntax::vortane);
    ASSERT_TRUE(formula.check().succeeded());
    EXPECT_FALSE(condition.hasCode()); // which would read the date as a number
    const RDFieldFormatInstance& dates =
        *RDDefaultFieldFormats::getInstance().getFieldFormatForValueType(RDValueType::date);
    // As a date the field takes the default date format, since the old one was made for a number.
    EXPECT_EQ(element.fieldFormat.get().date, dates.date);
}

TEST_F(TextObject, takesTheTotalsOfItsSection)
{
    // A total over the whole report. In the group's footer it has to become the total of that
    // group, so moving the text exchanges the field.
    RDFieldDefinition& sum =
        report.fields().getOrCreateSummaryField({.group = &whole, .field = &report.databaseField(u"Orders.Amount")});
    RDAreaPair& group = report.addGroup(report.databaseField(u"Orders.Amount"));
    RDSection& footer = report.footer(group);
    auto& text = make<RDTextObject>(header, KTString(), plain);
    text.addFieldElement(sum, plain, 0);
    ASSERT_TRUE(text.setSection(&footer).succeeded());
    auto* moved = castTo<RDSummaryFieldDefinition>(text.getFieldElement(0)->getField());
    ASSERT_NE(moved, nullptr);
    EXPECT_EQ(moved->getGroup(), &group);
    ASSERT_TRUE(text.setSection(&header).succeeded());
}

TEST_F(TextObject, comesBackEqual)
{
    RDTextObject& text = makeText();
    text.setSuppressIfDuplicated(true);
    text.setMaxNumberOfLines(4);
    text.setFollowsContent(true);
    text.dropBlankFieldParagraphs = true;
    text.setConditionFormula(RDFormattingKind::suppressObject,
        &report.condition(RDFormattingKind::suppressObject, RDResultKind::boolean, u"{Orders.Amount} > 5"));
    std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, text);
    ASSERT_NE(loaded, nullptr);
    EXPECT_EQ(loaded->dump().toUtf8(), text.dump().toUtf8());

    TestArchive archive(report);
    ASSERT_TRUE(text.store(archive.toWrite()).succeeded());
    loadDamaged(
        report, archive.getContent(), [&](KTRecordArchive& damaged) { (void)loadReportObject(damaged, section); });
}

TEST_F(TextObject, comesBackAsHeading)
{
    // The trailing blank and the 99 put the field at the end of the heading's text.
    auto& heading = make<RDFieldHeadingObject>(section, KTString(u"Amount "), plain);
    heading.addFieldElement(report.databaseField(u"Orders.Amount"), plain, 99);
    heading.setHeadedFieldName(u"Field7");
    heading.setConditionFormula(RDFormattingKind::suppressObject,
        &report.condition(RDFormattingKind::suppressObject, RDResultKind::boolean, u"{Orders.Amount} > 5"));
    TestArchive archive(report);
    ASSERT_TRUE(heading.store(archive.toWrite()).succeeded());
    std::string design = heading.dump().toUtf8();
    KTString name = heading.getName();
    // Both objects share one report, so the original gives up its name for the loaded one to have
    // it. The dump and the name are taken before that.
    heading.internalSetName({});
    std::unique_ptr<RDReportObject> loaded = loadReportObject(archive.toRead(), section).take();
    ASSERT_TRUE(isA<RDFieldHeadingObject>(*loaded));
    EXPECT_EQ(static_cast<RDFieldHeadingObject&>(*loaded).getHeadedFieldName(), u"Field7");
    EXPECT_EQ(loaded->getName(), name);
    EXPECT_EQ(loaded->dump().toUtf8(), design);
    // Finds the heading in the section; the loaded one was never added there. An empty name must
    // not match headings that have no field name.
    EXPECT_EQ(findHeadingFor(report, u"Field7"), &heading);
    EXPECT_EQ(findHeadingFor(report, u""), nullptr);
}

TEST_F(TextObject, doesNotGrowWithTheNumberOfPagesInOldFiles)
{
    auto& text = make<RDTextObject>(section, KTString(u"of "), plain);
    RDFieldDefinition& pages = report.fields().getOrCreateSpecialVarField(RDSpecialVarFieldDefinition::totalPageCount);
    text.addFieldElement(pages, plain, 99);
    RDReportObjectFormat format = text.getObjectFormat();
    format.change().canGrow = true;
    text.setObjectFormat(format);
    EXPECT_TRUE(saveAndLoad(report, text)->getObjectFormat()->canGrow);
    // The document's version decides how the setting is treated: the same text keeps canGrow in
    // the current version and loses it in 8.0, because it shows the total page count.
    report.document.setVersion({8, 0});
    EXPECT_FALSE(saveAndLoad(report, text)->getObjectFormat()->canGrow);
}
