/*
 * Checks what report objects have in common: records, bounds, hyperlinks, guidelines, their place
 * in the report and the state of a run. PlainObject adds nothing to the base class except record
 * layouts, and the fixture registers a maker for its record type so that loadReportObject() can
 * create it. Most tests change an object, send it through saveAndLoad() and compare dumps or
 * single values. Objects from make() belong to the section, while those declared in a test merely
 * refer to it. The report is shared by an object and its loaded copy, so lists such as the
 * hyperlinked objects can hold both.
 */
#include "reportdef/TestSection.h"
#include "reportdef/report/RDObjectPath.h"
#include "reportdef/reportobj/sections/RDGuideline.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"

// An object with nothing but what all of them have.
class PlainObject final : public RDReportObject {
public:
    using RDReportObject::RDReportObject;

    KTRecordLayout getLayout() const override
    {
        // Static, because the returned layout still refers to these arrays after the call.
        static constexpr KTRecordField fields[] = {baseRecord<PlainObject, RDReportObject>("object")};
        static constexpr KTRecordField parts[] = {componentsField()};
        return {.type = RecordType {9001},
            .version = 0x0700,
            .level = 1,
            .fields = fields,
            .parts = parts,
            .end = RecordType {9002}};
    }
    // The layout that storeEarlierFormat() writes: the bounds alone, in a record type of its own.
    std::optional<KTRecordLayout> getPageLayout() const override
    {
        static constexpr KTRecordField fields[] = {boundsField()};
        return KTRecordLayout {.type = RecordType {9003}, .version = 0x0550, .level = 2, .fields = fields};
    }
};

class ReportObject : public testing::Test {
protected:
    ReportObject()
    {
        // The number has to be the type in getLayout(), since loading picks the maker by the type
        // of the record it meets.
        registerReportObjectMaker(RecordType {9001}, [] { return std::unique_ptr<RDReportObject>(new PlainObject()); });
    }

    TestReport report;
    RDSection& section = tall(report.details());
};

TEST_F(ReportObject, comesBackFromItsRecords)
{
    PlainObject& object = make<PlainObject>(section);
    object.setRect({100, 200, 400, 900});
    object.setName(u"Mark");
    object.getXmlTag().name = u"mark";
    object.getXmlTag().isNamed = true;
    RDReportObjectFormat format;
    format.change().toolTipText = u"Here";
    // The condition is a formula field of the report, which the loaded object finds again there,
    // so both dumps can name the same one.
    format.setConditionFormula(
        &report.condition(RDFormattingKind::suppressObject, RDResultKind::boolean, u"{Orders.Amount} > 5"),
        RDFormattingKind::suppressObject);
    object.setObjectFormat(format);
    RDAdornmentType border;
    border.change().leftLineStyle = vxLSDoubleLine;
    object.setAdornment(border);
    object.setHyperlinkType(vxHyperlinkReportObject);
    object.getHyperlinkInfo()->setText(RDHyperlinkInfo::bookmark, u"Total");

    std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, object);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->dump().toUtf8(), object.dump().toUtf8());
    // Loading enters the object in the report's list of hyperlinked objects, and its destructor
    // has to take it out again, or the list would keep a dangling pointer.
    EXPECT_TRUE((std::ranges::count(report.definition.getHyperlinkedObjects(), loaded.get()) == 1));
    // Kept for the comparison below and not followed after the reset.
    RDReportObject* address = loaded.get();
    loaded.reset();
    EXPECT_FALSE((std::ranges::count(report.definition.getHyperlinkedObjects(), address) == 1));

    TestArchive archive(report);
    ASSERT_TRUE(object.store(archive.toWrite()).succeeded());
    loadDamaged(report, archive.getContent(),
        [&](KTRecordArchive& damaged) { (void)loadReportObject(damaged, section).succeeded(); });
}

TEST_F(ReportObject, correctsWhatFilesMayHold)
{
    PlainObject& object = make<PlainObject>(section);
    // INT32_MIN has no positive counterpart in 32 bits, so making it positive needs care. It comes
    // back as the limit 1 << 24, and -300 as 300.
    object.setSize({INT32_MIN, -300});
    object.setPosition({-20, 35});
    object.setInsets({10, 20, INT32_MIN, INT32_MAX});
    std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, object);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->getSize(), (TwipSize {1 << 24, 300}));
    // Insets may be negative, so they keep their sign and are limited on both sides. A position
    // above or left of the section moves to 0, which is why -20 comes back as 0 and 35 stays.
    EXPECT_EQ(loaded->getInsets(), (TwipRect {10, 20, -(1 << 24), 1 << 24}));
    EXPECT_EQ(loaded->getPosition(), (TwipPoint {0, 35}));
}

TEST_F(ReportObject, moveWithTheGridThatTheyAreIn)
{
    PlainObject& grid = make<PlainObject>(section);
    PlainObject object(&section);
    using Container = RDGridContainerRef::Container;
    for (Container container : {Container::grid, Container::sectionHeading}) {
        // The point is the offset from the grid's own position. When the grid moves to 1000, 2000,
        // the object is found at 1100, 2200 without being touched itself.
        object.setContainerRef(std::make_unique<RDGridContainerRef>(container, &section, TwipPoint {100, 200}, &grid));
        grid.setPosition({1000, 2000});
        EXPECT_EQ(object.getPosition(), (TwipPoint {1100, 2200}));
        // Sets the offset within the grid and not the place in the section: 300 comes back beside
        // the untouched offset 200.
        object.setLeft(300);
        std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, object);
        ASSERT_TRUE(loaded);
        EXPECT_EQ(loaded->getPosition(), (TwipPoint {300, 200})); // whose grid isn't known yet
        EXPECT_EQ(loaded->isInGridSectionHeading(), container == Container::sectionHeading);
    }
}

TEST_F(ReportObject, withoutPlaceHasNothingAround)
{
    // Made without a section, so there is no report or document to ask. The getters must give
    // empty values, and what needs a report has to fail.
    PlainObject object;
    EXPECT_EQ(object.getPosition(), TwipPoint());
    EXPECT_EQ(object.getReport(), nullptr);
    EXPECT_EQ(object.getDocument(), nullptr);
    EXPECT_FALSE(object.isSuppressibleByFormula());
    EXPECT_TRUE(object.assignDefaultXmlTag().failed());
}

// While the host handles the section's format event, everything it sets is for this run alone.
TEST_F(ReportObject, designStaysWhileItIsFormatted)
{
    PlainObject& object = make<PlainObject>(section);
    // 300 wide and 700 high. Moving the left edge to 500 in the run keeps that width, and the new
    // height of 50 leaves the width alone too.
    object.setRect({100, 200, 400, 900});
    object.setHyperlinkType(vxHyperlinkDrilldown);
    object.getHyperlinkInfo()->setText(RDHyperlinkInfo::bookmark, u"Total");
    KTString design = object.dump();

    section.beginFormatEvent();
    object.setLeft(500);
    EXPECT_EQ(object.getPosition(), (TwipPoint {500, 200}));
    object.setHeight(50);
    EXPECT_EQ(object.getSize(), (TwipSize {300, 50}));
    object.setWidth(-1); // reads as not set
    EXPECT_EQ(object.getWidth(), 300);
    RDReportObjectFormat format;
    format.change().visible = false;
    object.setObjectFormat(format);
    object.setConditionFormula(RDFormattingKind::leftLineStyle,
        &report.condition(RDFormattingKind::leftLineStyle, RDResultKind::lineStyle, u"1"));
    EXPECT_TRUE(object.getConditionFormula(RDFormattingKind::leftLineStyle));
    object.setHyperlinkType(vxHyperlinkWebsite);
    EXPECT_FALSE(object.getObjectFormat()->visible);
    EXPECT_TRUE(object.hasRuntimeState());
    // Dumping and saving use the design even while the run's values are what the getters return.
    EXPECT_EQ(object.dump().toUtf8(), design.toUtf8());
    std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, object);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->dump().toUtf8(), design.toUtf8());

    // Drops the values of the run, so the getters fall back to the design, including the
    // drill-down link that the website type had covered.
    object.endFormatting();
    section.endFormatEvent();
    EXPECT_FALSE(object.hasRuntimeState());
    EXPECT_TRUE(object.getObjectFormat()->visible);
    EXPECT_EQ(object.getRect(), (TwipRect {100, 200, 400, 900}));
    EXPECT_EQ(object.getHyperlinkInfo()->getText(RDHyperlinkInfo::bookmark), u"Total");
}

TEST_F(ReportObject, findsTheHyperlinkTypeThatOldFilesDontTell)
{
    // The type follows from how the text begins: http: makes a website and mailto: an e-mail
    // address. Other text counts as an HTML file, https: included, and an empty text leaves the
    // type undefined.
    struct {
        const char16_t* text;
        VXHyperlinkType type;
    } const cases[] = {
        {u"http://example.org", vxHyperlinkWebsite},
        {u"mailto:a@example.org", vxHyperlinkEmail},
        {u"https://example.org", vxHyperlinkHtml},
        {u"help.html", vxHyperlinkHtml},
        {u"", vxHyperlinkUndefined},
    };
    for (const auto& [text, type] : cases) {
        PlainObject object(&section);
        EXPECT_TRUE(object.setHyperlinkText(text, false));
        object.upgradeHyperlinkType();
        EXPECT_EQ(object.getHyperlinkType(), type) << KTString(text).toUtf8();
        // An object is in the list exactly when its type is defined.
        EXPECT_EQ((std::ranges::count(report.definition.getHyperlinkedObjects(), &object) == 1),
            type != vxHyperlinkUndefined);
        object.setHyperlinkType(vxHyperlinkUndefined);
    }
    EXPECT_TRUE(report.definition.getHyperlinkedObjects().empty()); // whatever type they had in the end
}

TEST_F(ReportObject, hyperlinkTextsMayBeFormulas)
{
    report.database.add(u"Orders", u"City", RDValueType::string, 60);
    std::size_t formulas = report.fields().getFields(RDFieldKind::formula).size();
    {
        // In a block of its own, so that the object is gone before the formulas are counted again.
        PlainObject object(&section);
        object.setHyperlinkType(vxHyperlinkReportObject);
        RDHyperlinkInfo& link = *object.getHyperlinkInfo();
        link.setText(RDHyperlinkInfo::bookmark, u"{Orders.City}");
        EXPECT_TRUE(link.getFormula(RDHyperlinkInfo::bookmark));
        // The new text takes the place of the old formula instead of adding a second one, so the
        // count is one above the start.
        link.setText(RDHyperlinkInfo::bookmark, u"{Orders.City} & \"x\"");
        EXPECT_EQ(report.fields().getFields(RDFieldKind::formula).size(), formulas + 1);
        EXPECT_TRUE(report.fields().renameInFormulas({RDRenaming::What::table, u"Orders", u"Sales"}).succeeded());
        EXPECT_EQ(link.getText(RDHyperlinkInfo::bookmark), u"{Sales.City} & \"x\""); // as it is saved
        // Text that can't be read as a formula is allowed and simply has no formula behind it.
        link.setText(RDHyperlinkInfo::bookmark, u"{ is no formula");
        EXPECT_FALSE(link.getFormula(RDHyperlinkInfo::bookmark));
        link.setText(RDHyperlinkInfo::dataContext, u"{Orders.City}");
        link.setText(RDHyperlinkInfo::reportURI, u"plain");
        EXPECT_FALSE(link.getFormula(RDHyperlinkInfo::reportURI));
    }
    // The link owns the formulas it made, and they leave the report with the object.
    EXPECT_EQ(report.fields().getFields(RDFieldKind::formula).size(), formulas);
}

TEST_F(ReportObject, hyperlinkWithoutTargetCanBeGivenOne)
{
    PlainObject& object = make<PlainObject>(section);
    object.setHyperlinkType(vxHyperlinkReportObject);
    std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, object);
    ASSERT_TRUE(loaded);
    // Sets the type that the object already has. This must not end early as if nothing changed,
    // because the link's info may still have to be made.
    loaded->setHyperlinkType(vxHyperlinkReportObject);
    EXPECT_TRUE(loaded->getHyperlinkInfo());
}

// It doesn't come back as a drill-down when the report is opened again.
TEST_F(ReportObject, hyperlinkGoesWithTheFormatOfAnotherObject)
{
    PlainObject& object = make<PlainObject>(section);
    object.setHyperlinkType(vxHyperlinkDrilldown);
    object.getHyperlinkInfo()->setText(RDHyperlinkInfo::bookmark, u"Total");
    // The other object has no link, and taking its format replaces the drill-down as well, both at
    // once and in the saved records.
    object.setObjectFormat(make<PlainObject>(section).getObjectFormat());
    EXPECT_EQ(object.getHyperlinkType(), vxHyperlinkUndefined);
    std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, object);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->getHyperlinkType(), vxHyperlinkUndefined);
}

// What sticks out above its section is cut off.
TEST_F(ReportObject, boundsForPages)
{
    // What lies above 0 is taken from the height: -100 with 400 becomes 0 with 300. With a height
    // of 50 the object ends at -50, wholly outside, and its height becomes 0 rather than negative.
    struct {
        Twips top;
        Twips height;
        Twips storedTop;
        Twips storedHeight;
    } const cases[] = {{-100, 400, 0, 300}, {-100, 50, 0, 0}, {70, 400, 70, 400}};
    for (const auto& [top, height, storedTop, storedHeight] : cases) {
        PlainObject object(&section);
        object.setRect({10, top, 210, top + height});
        TestArchive archive(report);
        ASSERT_TRUE(object.storeEarlierFormat(archive.toWrite()).succeeded());
        KTRecordArchive& stored = archive.toRead();
        std::uint16_t version = 0x0550;
        std::uint32_t length = 0;
        TwipPoint position;
        TwipSize size;
        ASSERT_TRUE(stored.loadNextRecordHeader(RecordType {9003}, version, RecordType {101}, length).succeeded());
        // The order is that of the stored bounds: both coordinates compressed, then the size.
        ASSERT_TRUE(stored.loadCompressed(position.x).succeeded() && stored.loadCompressed(position.y).succeeded());
        ASSERT_TRUE(stored.load(size).succeeded());
        EXPECT_EQ(position, (TwipPoint {10, storedTop}));
        EXPECT_EQ(size, (TwipSize {200, storedHeight}));
    }
}

TEST_F(ReportObject, isFoundByItsPlace)
{
    RDSection& other = tall(report.definition.addSection(section.getArea()));
    make<PlainObject>(other);
    PlainObject& object = make<PlainObject>(other);
    RDObjectPath path = getObjectLocation(report, object);
    // Both numbers count from 0: sections through the whole report, objects within their section.
    // The two headers are 0 and 1, the first details 2 and the added one 3.
    EXPECT_EQ(path, (RDObjectPath {.section = 3, .object = 1})) << "after the two headers and the first details";
    EXPECT_EQ(getObjectAtLocation(report, path), &object);
    path.object = 2;
    EXPECT_EQ(getObjectAtLocation(report, path), nullptr);
    path.section = 99;
    EXPECT_EQ(getObjectAtLocation(report, path), nullptr);
    path = {.section = 3, .object = 1, .isOfLabels = true}; // in a grid, which it isn't
    EXPECT_EQ(getObjectAtLocation(report, path), nullptr);
}

TEST_F(ReportObject, liesOnGuidelines)
{
    // The object lies at 0 and is 101 wide, so its right edge is at 101. Its centre of 50.5 is
    // rounded down to 50, and a guideline at 51 touches nothing.
    struct {
        Twips position;
        std::optional<RDHorizontalEdge> edge;
    } const cases[] = {
        {0, RDHorizontalEdge::left}, {101, RDHorizontalEdge::right}, {50, RDHorizontalEdge::centre}, {51, {}}};
    RDHorizontalRulerDefinition ruler(report);
    for (const auto& [position, edge] : cases) {
        // Declared before the object, so the object is destroyed first and has to let go of a
        // guideline that still exists.
        RDVerticalGuideline guideline(ruler);
        guideline.position = position;
        PlainObject object(&section);
        object.setSize({101, 200});
        EXPECT_EQ(object.attachIfAligned(guideline), edge.has_value()) << position;
        ASSERT_EQ(object.getConnections().size(), edge ? 1U : 0U);
        for (const RDGuidelineConnection* connection : object.getConnections())
            EXPECT_EQ(connection->horizontalEdge, edge);
        EXPECT_EQ(object.detachFrom(guideline), edge.has_value());
        EXPECT_TRUE(guideline.getConnections().empty());
        (void)object.attachIfAligned(guideline); // which releases the object when that is destroyed first
    }
}
