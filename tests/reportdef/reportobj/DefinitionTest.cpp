/*
 * Saves a whole report document to a storage and opens it again, to see that its fields and
 * objects return with equal dumps and that loading damaged contents still comes to an end. fill
 * builds a report whose parts refer to each other by pointer, name or formula, so loading has to
 * tie them together again. saveCopy leads out and openFromStorage back in. Objects are compared in
 * their order, fields as sorted lines.
 */
#include "reportdef/TestContents.h"
#include "reportdef/TestSection.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/TestChart.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

#include <set>

// A report with fields and objects of every kind in its header and in its details.
class SmallDefinition {
public:
    SmallDefinition()
    {
        // Makes the chart for a record of type 180. This has to be known before a document with a
        // chart is opened, so the tests build a SmallDefinition first.
        registerReportObjectMaker(RecordType {180}, [] { return std::unique_ptr<RDReportObject>(new TestChart()); });
        report.database.add(u"Orders", u"Unused", RDValueType::number, 8);
        report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
        report.database.add(u"Orders", u"Photo", RDValueType::blob, 0);
    }

    // The order counts: later parts use fields and objects made before them, and the objects are
    // compared in the order in which they are made.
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

        // The casts give the braced list one element type. The objects land in body in this order,
        // and the heading further down relies on the one for amount being the first.
        for (RDFieldDefinition* field : {&amount, static_cast<RDFieldDefinition*>(&tax),
                 static_cast<RDFieldDefinition*>(&parameter), static_cast<RDFieldDefinition*>(&running)})
            make<RDFieldObject>(body, *field, font, 0U).setRect({0, 0, 1440, 240});
        RDFieldObject& total = make<RDFieldObject>(header, sum, font, 0U);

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

        EXPECT_TRUE(make<RDTextObject>(header).setText(u"Orders").succeeded());
        // The line starts in header and ends in body, so loading has to find a second section for
        // it. The box names no end section and ends in its own.
        make<RDLineObject>(header,
            RDDrawingObject::Shape {.start = {100, 100}, .endSection = &body, .end = {100, 500}, .lineWidth = 40});
        make<RDBoxObject>(header, RDDrawingObject::Shape {.start = {200, 100}, .end = {900, 500}},
            RDBoxObject::Style {.fillColour = 0xFF});
        make<RDBlobFieldObject>(body, report.databaseField(u"Orders.Photo"));
        // The subreport has to exist first, because the object is tied to it by its child ID.
        make<RDSubreportObject>(body, font, 0U, report.document.createSubreport(u"Inner").take()->getChildID())
            .isOnDemand = true;

        auto& heading = make<RDFieldHeadingObject>(header);
        // The heading refers to the object of amount by name, not by pointer.
        heading.setHeadedFieldName(body.getObjects()[0]->getName());
        EXPECT_TRUE(heading.setText(u"Amount").succeeded());
        KTDIB bitmap {.width = 4, .height = 2};
        // The bitmap gives the row size itself, because rows of a DIB are padded to a multiple of
        // four bytes. The 2 is the height.
        bitmap.bits.resize(bitmap.getRowSize() * 2);
        auto item = std::make_unique<RDOleItem>();
        EXPECT_TRUE(item->createFromDIB(bitmap).succeeded());
        make<RDOleObject>(header, std::move(item));
        auto values = std::make_unique<RDDetailValueGridDefinition>(report);
        values->addSummary({.field = &amount});
        make<TestChart>(header).setDefinition(std::make_shared<RDAnalysisObjectDefinition>(report, std::move(values)));
    }

    // Members are set up in the order of their declaration, so report has to stand above the
    // references into it.
    TestReport report;
    RDAreaPair& whole = *report.definition.getReportAreaPair();
    RDSection& header = tall(report.reportHeader());
    RDSection& body = tall(report.details());
};

// Joins the dumps in the order of the objects, so a changed order counts as a difference too.
static std::string dumpObjects(const RDReportDefinition& definition)
{
    KTString out;
    for (const RDReportObject* object : definition.getObjects())
        out += object->dump() + u" ";
    return out.toUtf8();
}

// Makes texts comparable whatever the order of their lines. Repeats are kept: b, a, a becomes a,
// a, b and still differs from a, b, which a plain set would take for equal.
static std::multiset<std::string> sortLines(const KTString& text)
{
    std::multiset<std::string> lines;
    std::istringstream stream(text.toUtf8());
    for (std::string line; std::getline(stream, line);)
        lines.insert(line);
    return lines;
}

// The storage is deleted when its last reference goes, so a caller has to hold the returned one
// while reading. The remember flag of the document is switched off and stays off.
static plat::Ref<plat::IStorage> saveCopy(RDReportDocument& document)
{
    using namespace plat::access;
    plat::Ref<plat::IStorage> storage;
    EXPECT_EQ(plat::createStorage({}, deleteOnRelease | transacted | create | exclusive | readWrite, storage), S_OK);
    document.remember = false;
    EXPECT_EQ(document.SaveToStorage(storage), success);
    return storage;
}

TEST(Definition, comesBackEqual)
{
    SmallDefinition original;
    original.fill();
    // Taken before saving, so the result is compared with the report as it was built.
    std::string objects = dumpObjects(original.report.definition);
    RDReportDocument loaded;
    ASSERT_EQ(loaded.openFromStorage(saveCopy(original.report.document)), success);
    EXPECT_EQ(dumpObjects(loaded.getDefinition()), objects);

    // A column that nobody uses isn't stored, and the formula of the link is made last.
    original.report.fields().removeField(original.report.databaseField(u"Orders.Unused"));
    EXPECT_EQ(sortLines(loaded.getDefinition().getFieldManager().dump()), sortLines(original.report.fields().dump()));

    // The loaded document has to be as good a source as the one built in code: whatever the first
    // load lost without showing it may be missed here.
    RDReportDocument second;
    ASSERT_EQ(second.openFromStorage(saveCopy(loaded)), success);
    EXPECT_EQ(dumpObjects(second.getDefinition()), objects);
}

TEST(Definition, standsDamagedFiles)
{
    SmallDefinition original;
    original.fill();
    plat::Ref<plat::IStorage> storage = saveCopy(original.report.document);
    std::vector<std::byte> records = readContents(*storage);
    // Replaces the contents of the one storage and opens it. After a success the dump walks
    // through the objects, so those that came from damaged bytes are used as well before the
    // document goes.
    auto load = [&](std::span<const std::byte> content) {
        writeContents(*storage, content);
        RDReportDocument loaded;
        KTCode code = loaded.openFromStorage(storage);
        if (code.succeeded())
            (void)dumpObjects(loaded.getDefinition());
        return code;
    };
    // Shows that whole contents survive the rewriting. Otherwise the failures expected below could
    // come from writeContents and would prove nothing.
    ASSERT_EQ(load(records), success);
    constexpr std::size_t step = 7; // every place would take minutes
    // Contents cut off at i must be refused, beginning with empty ones: 20 bytes would be cut at
    // 0, 7 and 14. With one byte turned over, such as 0x05 to 0xFA, loading may succeed or fail.
    // Each damage is done to a new copy, so they don't add up.
    for (std::size_t i = 0; i < records.size(); i += step) {
        EXPECT_TRUE(load(std::span(records).first(i)).failed()) << i;
        std::vector<std::byte> damaged = records;
        damaged[i] ^= std::byte {0xFF};
        (void)load(damaged);
    }
}
