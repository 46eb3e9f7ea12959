#include "reportdef/TestSection.h"
#include "reportdef/fieldmgr/RDRunningTotalFieldDefinition.h"
#include "reportdef/fieldmgr/RDSummaryFieldDefinition.h"
#include "reportdef/reportobj/RDBlobFieldObject.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDOleObject.h"
#include "reportdef/reportobj/RDSubreportObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/TestChart.h"

// The leaves of a whole report: its fields, and objects of every kind in a header and in the details.
class SmallDefinition {
public:
    SmallDefinition()
    {
        registerReportObjectMaker(RecordType {180}, [] { return std::unique_ptr<RDReportObject>(new TestChart()); });
        report.areaPairs = {&whole, &details};
        report.database.add(u"Orders", u"Unused", RDValueType::number, 8);
        report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
        report.database.add(u"Orders", u"Photo", RDValueType::blob, 0);
    }

    void fill()
    {
        RDFieldManager& fields = report.fields();
        report.databaseField(u"Orders.Unused"); // comes first, and isn't stored
        RDFieldDefinition& amount = report.databaseField(u"Orders.Amount");
        RDFormulaFieldDefinition& tax = report.formula(u"Tax", u"{Orders.Amount} * 0.2");
        auto& parameter = *fields.addOrUpdatePromptingVarField(u"Limit", {.valueType = RDValueType::number}).take();
        auto& sum = fields.getOrCreateSummaryField({.group = &whole, .field = &tax});
        auto& running = fields.getOrCreateRunningTotalField(u"Running", {.summary = {.field = &amount}});
        LogicalFont* font = report.fonts.findFont(KTFontDesc());

        for (RDFieldDefinition* field : {&amount, static_cast<RDFieldDefinition*>(&tax),
                 static_cast<RDFieldDefinition*>(&parameter), static_cast<RDFieldDefinition*>(&running)})
            body.make<RDFieldObject>(*field, font, 0U).setRect({0, 0, 1440, 240});
        RDFieldObject& total = header.make<RDFieldObject>(sum, font, 0U);

        // The formula of a link is made anew from its text, and has no place among those that are stored.
        total.setHyperlinkType(vxHyperlinkReportObject);
        total.getHyperlinkInfo()->setText(RDHyperlinkInfo::bookmark, u"\"Details\"");
        EXPECT_TRUE(total.getHyperlinkInfo()->getFormula(RDHyperlinkInfo::bookmark));

        // A border and a font that the amount decides about.
        RDAdornmentType border;
        border.change().leftLineStyle = vxLSSingleLine;
        border.setConditionFormula(&report.condition(RDFormattingKind::backgroundColour, RDResultKind::backgroundColour,
                                       u"if {Orders.Amount} > 5 then 255 else 0"),
            RDFormattingKind::backgroundColour);
        total.setAdornment(border);
        RDFontColour colour(font, 0x112233);
        colour.setConditionFormula(&report.condition(RDFormattingKind::fontColour, RDResultKind::colour,
                                       u"if {Orders.Amount} > 5 then 255 else 0"),
            RDFormattingKind::fontColour);
        EXPECT_TRUE(total.setFontColour(colour).succeeded());

        EXPECT_TRUE(header.make<RDTextObject>().setText(u"Orders").succeeded());
        header.make<RDLineObject>(
            RDDrawingObject::Shape {.start = {100, 100}, .endSection = &body, .end = {100, 500}, .lineWidth = 40});
        header.make<RDBoxObject>(RDDrawingObject::Shape {.start = {200, 100}, .end = {900, 500}}, 0xFFU, false, true);
        body.make<RDBlobFieldObject>(report.databaseField(u"Orders.Photo"));
        body.make<RDSubreportObject>(font, 0U, 7U).isOnDemand = true;

        auto& heading = header.make<RDFieldHeadingObject>();
        heading.setHeadedFieldName(body.objects[0]->getName());
        EXPECT_TRUE(heading.setText(u"Amount").succeeded());
        KTDIB bitmap {.width = 4, .height = 2};
        bitmap.bits.resize(bitmap.getRowSize() * 2);
        auto item = std::make_unique<RDOleItem>();
        EXPECT_TRUE(item->createFromDIB(bitmap).succeeded());
        header.make<RDOleObject>(std::move(item));
        auto values = std::make_unique<RDDetailValueGridDefinition>(report);
        values->addSummary({.field = &amount});
        header.make<TestChart>().setDefinition(std::make_shared<RDAnalysisObjectDefinition>(report, std::move(values)));
    }

    KTCode store(KTRecordArchive& archive)
    {
        TRY(report.fields().storeFieldSet(archive));
        for (TestSection* section : {&header, &body}) {
            for (const std::unique_ptr<RDReportObject>& object : section->objects)
                TRY(object->store(archive));
        }
        return success;
    }

    KTCode load(KTRecordArchive& archive, std::size_t headerObjects, std::size_t bodyObjects)
    {
        report.changesStructure = true;
        TRY(report.fields().loadFieldSet(archive));
        TRY(report.fields().resolveAfterLoad());
        for (auto [section, count] : {std::pair(&header, headerObjects), std::pair(&body, bodyObjects)}) {
            for (; count > 0; --count)
                section->add(TRY(loadReportObject(archive, *section)));
        }
        for (TestSection* section : {&header, &body}) {
            for (const std::unique_ptr<RDReportObject>& object : section->objects)
                TRY(object->finishLoading());
        }
        report.changesStructure = false;
        report.fields().checkUsedFormulas();
        return success;
    }

    std::string dump() const
    {
        KTString out;
        for (const TestSection* section : {&header, &body}) {
            for (const std::unique_ptr<RDReportObject>& object : section->objects)
                out += object->dump() + u"\n";
        }
        return out.toUtf8();
    }

    // Without the keys of parameters, which each report draws anew.
    std::string dumpFields() const
    {
        std::string out = report.fieldManager.dump().toUtf8();
        constexpr std::string_view start = "vxobj://";
        for (std::size_t key = 0; (key = out.find(start, key)) != std::string::npos;)
            out.erase(key, out.find('"', key) - key);
        return out;
    }

    TestReport report;
    TestAreaPair whole {RDAreaPairKind::report};
    TestAreaPair details {RDAreaPairKind::detail};
    TestSection header {report, whole};
    TestSection body {report, details};
};

TEST(Definition, comesBackEqual)
{
    SmallDefinition original;
    original.fill();
    TestArchive archive(original.report);
    ASSERT_TRUE(original.store(archive.toWrite()).succeeded());
    std::vector<std::byte> content = archive.getContent();

    SmallDefinition loaded;
    TestArchive copy(loaded.report, content);
    ASSERT_TRUE(loaded.load(copy.archive, original.header.objects.size(), original.body.objects.size()).succeeded());
    EXPECT_EQ(loaded.dump(), original.dump());

    // And once more, now without the field that nobody uses.
    TestArchive again(loaded.report);
    ASSERT_TRUE(loaded.store(again.toWrite()).succeeded());
    SmallDefinition second;
    TestArchive third(second.report, again.getContent());
    ASSERT_TRUE(second.load(third.archive, original.header.objects.size(), original.body.objects.size()).succeeded());
    EXPECT_EQ(second.dump(), original.dump());
    EXPECT_EQ(second.dumpFields(), loaded.dumpFields());
}

TEST(Definition, standsDamagedFiles)
{
    SmallDefinition original;
    original.fill();
    TestArchive archive(original.report);
    ASSERT_TRUE(original.store(archive.toWrite()).succeeded());
    std::vector<std::byte> content = archive.getContent();
    auto tryToLoad = [&](std::span<const std::byte> damaged) {
        SmallDefinition loaded;
        TestArchive copy(loaded.report, damaged);
        if (loaded.load(copy.archive, original.header.objects.size(), original.body.objects.size()).succeeded())
            (void)loaded.dump();
    };
    constexpr std::size_t step = 7; // every place would take minutes
    for (std::size_t i = 0; i < content.size(); i += step) {
        tryToLoad(std::span(content).first(i));
        std::vector<std::byte> damaged = content;
        damaged[i] ^= std::byte {0xFF};
        tryToLoad(damaged);
    }
}
