#include "reportdef/TestSection.h"
#include "reportdef/reportobj/RDSubreportObject.h"

// A subreport with a report of its own inside.
class TestSubreport final : public KTDoc, public RDReportHolder {
public:
    using KTDoc::KTDoc;
    ~TestSubreport() override { KTDoc::DeleteContents(); }

    KTCode loadContents(bool) override { return success; }
    KTCode storeContents(std::uint32_t) override { return success; }
    RDReport& getReport() override { return report; }

    TestReport report;

protected:
    std::unique_ptr<KTDoc> makeChild(std::uint32_t) override { return nullptr; }
};

// Links to parameters that were made for them.
class TestLinks final : public RDSubreportPromptingVarLinks {
public:
    struct Link {
        RDFieldDefinition* field;
        RDPromptingVarFieldDefinition* parameter;
    };
    explicit TestLinks(std::vector<Link> links)
        : links(std::move(links))
    {
    }

    std::size_t getNLinks() const override { return links.size(); }
    RDFieldDefinition* getMainReportField(std::size_t index) const override { return links[index].field; }
    RDPromptingVarFieldDefinition* getParameterField(std::size_t index) const override
    {
        return links[index].parameter;
    }
    void removeLink(std::size_t index) override { links.erase(links.begin() + static_cast<std::ptrdiff_t>(index)); }
    KTCode store(KTRecordArchive& archive) override
    {
        TRY(archive.startRecord(RecordType {9100}, 0x0700, 0));
        return archive.endRecord();
    }

    std::vector<Link> links;
};

class SubreportObject : public testing::Test {
protected:
    SubreportObject()
    {
        report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
        report.document.makesChild = [](KTDoc& parent, std::uint32_t id) {
            return std::make_unique<TestSubreport>(parent, id);
        };
        subreport = static_cast<TestSubreport*>(report.document.createChild());
        subreport->report.subreportName = u"Orders";
    }
    RDSubreportObject& make()
    {
        return section.make<RDSubreportObject>(report.fonts.findFont(KTFontDesc()), 0U, subreport->getChildID());
    }

    TestReport report;
    TestAreaPair details {RDAreaPairKind::detail};
    TestSection section {report, details};
    TestSubreport* subreport;
};

TEST_F(SubreportObject, comesBackFromItsRecords)
{
    RDSubreportObject& object = make();
    object.isOnDemand = true;
    object.secondFlag = true;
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
    EXPECT_EQ((*loaded)->getConditionFormula(RDFormattingKind::subreportTabText),
        object.getConditionFormula(RDFormattingKind::subreportTabText));
}

TEST_F(SubreportObject, takesItsDocumentAlong)
{
    make();
    section.objects.clear();
    EXPECT_EQ(report.document.getNChildren(), 0U);
}

TEST_F(SubreportObject, isPreparedForRemoval)
{
    RDSubreportObject& object = make();
    EXPECT_TRUE(object.prepareForRemoval());
    EXPECT_THAT(report.hints, testing::Contains(RDChange::subreportRemoved));
    EXPECT_EQ(report.document.getNChildren(), 0U);
    EXPECT_EQ(object.getSubreportDefinition(), nullptr);
    EXPECT_TRUE(object.prepareForRemoval());
}

// A clause that the link brought goes with it; the others stay as they were written.
TEST_F(SubreportObject, removedLinkLeavesTheSelectionFormula)
{
    struct {
        const char16_t* formula;
        const char16_t* rest;
        bool isMadeForLink = true;
    } const cases[] = {
        {u"{Orders.Amount} = {?Link}", u""},
        {u"{Orders.Amount} = {?Link} and {Orders.Amount} > 5", u"{Orders.Amount} > 5"},
        {u"({Orders.Amount} < 1 or {Orders.Amount} > 5) and {Orders.Amount} in {?Link} and {Orders.Amount} <> 7",
            u"({Orders.Amount} < 1 or {Orders.Amount} > 5) and\r\n{Orders.Amount} <> 7"},
        {u"{Orders.Amount} > {?Link}", u"{Orders.Amount} > {?Link}"},
        {u"{Orders.Amount} = {?Link}", u"{Orders.Amount} = {?Link}", false}, // the user's own parameter stays
    };
    for (const auto& [text, rest, isMadeForLink] : cases) {
        RDFieldManager& fields = subreport->report.fields();
        subreport->report.database.columns = report.database.columns;
        auto& parameter = *fields
                               .addOrUpdatePromptingVarField(
                                   u"Link", {.valueType = RDValueType::number, .creationWord = isMadeForLink})
                               .take();
        RDFormulaFieldDefinition& selection = fields.createFormulaField({}, {FLFormulaKind::recordSelection});
        selection.setFormulaText(text, FLSyntax::vortane);
        subreport->report.ownFormulas[FLFormulaKind::recordSelection] = &selection;
        RDSubreportObject& object = make();
        object.setPromptingVarLinks(std::make_unique<TestLinks>(
            std::vector<TestLinks::Link> {{&report.databaseField(u"Orders.Amount"), &parameter}}));
        EXPECT_TRUE(object.hasLinkNeedingRecord());
        EXPECT_TRUE(object.removeLink(0).succeeded());
        EXPECT_EQ(selection.getText(), rest);
        EXPECT_FALSE(object.hasLinkToField());
        EXPECT_EQ(fields.getFields(RDFieldKind::promptingVar).empty(), isMadeForLink);
    }
}
