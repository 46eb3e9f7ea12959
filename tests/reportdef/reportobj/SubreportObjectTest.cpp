/*
 * Checks objects that show a subreport: their records, their removal and the links that pass
 * values to the subreport. The fixture creates the child document in advance, and place() puts an
 * object for it into the details section by the child's number. The object and the child document
 * go together, so removing the object takes the document away and leaves the subreport pointer of
 * the fixture unusable. The link test works on the child's own definition, fields and selection
 * formula.
 */
#include "reportdef/TestSection.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

class SubreportObject : public testing::Test {
protected:
    SubreportObject() { report.database.add(u"Orders", u"Amount", RDValueType::number, 8); }
    // Needs the child document to be still there, so it can't be called after an object has been
    // removed with it.
    RDSubreportObject& place()
    {
        return make<RDSubreportObject>(section, report.fonts.findFont(KTFontDesc()), 0U, subreport->getChildID());
    }

    TestReport report;
    RDSection& section = tall(report.details());
    RDReportDocument* subreport = report.document.createSubreport(u"Orders").take();
};

TEST_F(SubreportObject, comesBackFromItsRecords)
{
    RDSubreportObject& object = place();
    object.isOnDemand = true;
    object.isBlankWithoutRecords = true;
    object.setConditionFormula(RDFormattingKind::onDemandCaption,
        &report.condition(RDFormattingKind::onDemandCaption, RDResultKind::boolean, u"true"));
    EXPECT_TRUE(object.setConditionFormulaText(vxDrillDownTabTextConditionFormulaType, u"\"Tab\"", FLSyntax::vortane)
                    .succeeded());
    ASSERT_TRUE(object.getConditionFormula(RDFormattingKind::subreportTabText));
    EXPECT_EQ(object.getToolTipText(), u"On-Demand Subreport:Orders");
    TestArchive archive(report);
    ASSERT_TRUE(object.store(archive.toWrite()).succeeded());

    auto loaded = loadReportObject(archive.toRead(), section);
    ASSERT_TRUE(loaded.succeeded());
    EXPECT_EQ((*loaded)->dump().toUtf8(), object.dump().toUtf8());
    // Compares the pointers: the loaded object has to find the same formula field of the report
    // and not a copy.
    EXPECT_EQ((*loaded)->getConditionFormula(RDFormattingKind::subreportTabText),
        object.getConditionFormula(RDFormattingKind::subreportTabText));
}

TEST_F(SubreportObject, takesItsDocumentAlong)
{
    place();
    removeObjects(section);
    EXPECT_EQ(report.document.getNChildren(), 0U);
}

TEST_F(SubreportObject, isPreparedForRemoval)
{
    RDSubreportObject& object = place();
    EXPECT_TRUE(object.prepareForRemoval());
    EXPECT_THAT(report.hints, testing::Contains(RDChange::subreportRemoved));
    EXPECT_EQ(report.document.getNChildren(), 0U);
    EXPECT_EQ(object.getSubreportDefinition(), nullptr);
    // A second call finds no subreport any more and still has to agree to the removal.
    EXPECT_TRUE(object.prepareForRemoval());
}

// A clause that the link brought is removed with it; the others stay as they were written.
TEST_F(SubreportObject, removedLinkLeavesTheSelectionFormula)
{
    // A clause goes when it compares the link's parameter by = or in, whichever side it stands on,
    // together with the "and" that joined it. In the second case "{Orders.Amount} > 5" is left,
    // and when nothing else is there the text becomes empty. Brackets left without content go too,
    // while comments and the remaining brackets stay. A comparison by > isn't one that a link
    // makes, so it is kept.
    struct {
        const char16_t* formula;
        const char16_t* rest;
        bool isMadeForLink = true;
    } const cases[] = {
        {u"{Orders.Amount} = {?Link}", u""},
        {u"{Orders.Amount} = {?Link} and {Orders.Amount} > 5", u"{Orders.Amount} > 5"},
        {u"({Orders.Amount} < 1 or {Orders.Amount} > 5) and {Orders.Amount} in {?Link} and {Orders.Amount} <> 7",
            u"({Orders.Amount} < 1 or {Orders.Amount} > 5) and {Orders.Amount} <> 7"},
        {u"// large\r\n{Orders.Amount} > 5 // each\r\nand // linked\r\n{Orders.Amount} = {?Link}",
            u"// large\r\n{Orders.Amount} > 5 // each\r\n // linked\r\n"},
        {u"({Orders.Amount} = {?Link} and {?Link} = 5) and\r\n{Orders.Amount} > 5 // stays",
            u"{Orders.Amount} > 5 // stays"},
        {u"// by amount\r\n{Orders.Amount} = {?Link}", u"// by amount\r\n"},
        {u"(({Orders.Amount} = {?Link}) and ({Orders.Amount} > 5))", u"(({Orders.Amount} > 5))"},
        {u"({Orders.Amount} > 5 and ( {?Link} = {Orders.Amount} ) )", u"({Orders.Amount} > 5 )"},
        {u"{Orders.Amount} > {?Link}", u"{Orders.Amount} > {?Link}"},
        {u"{Orders.Amount} = {?Link}", u"{Orders.Amount} = {?Link}", false}, // the user's own parameter stays
    };
    for (const auto& [text, rest, isMadeForLink] : cases) {
        RDReportDefinition& child = subreport->getDefinition();
        RDFieldManager& fields = child.getFieldManager();
        // The child has a database of its own, which needs the same columns for the formula to
        // find Orders.Amount.
        static_cast<TestDatabase*>(child.getDatabase())->columns = report.database.columns;
        // Added anew in each turn, since removing the link also removes a parameter made for it.
        auto& parameter = *fields
                               .addOrUpdatePromptingVarField(
                                   u"Link", {.valueType = RDValueType::number, .madeForLink = isMadeForLink})
                               .take();
        RDFormulaFieldDefinition& selection = child.getRecordSelectionFormula();
        // The text with the clause is set before the link is, as if the link had already been
        // there.
        selection.setFormulaText(text, FLSyntax::vortane);
        RDSubreportObject& object = place();
        ASSERT_EQ(
            report.definition.setSubreportLink(object, parameter, &report.databaseField(u"Orders.Amount"), nullptr),
            success);
        EXPECT_TRUE(object.hasLinkNeedingRecord());
        // From here on parameter may refer to a field that no longer exists, so the check below
        // looks through the field manager instead.
        EXPECT_TRUE(object.removeLink(0).succeeded());
        EXPECT_EQ(selection.getText(), rest);
        EXPECT_FALSE(object.hasLinkToField());
        EXPECT_EQ(fields.getFields(RDFieldKind::promptingVar).empty(), isMadeForLink);
    }
}
