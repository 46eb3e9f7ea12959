/*
 * Exercises the guidelines that objects of a report are attached to, and the arranging of objects
 * in columns. A ruler keeps its guidelines in order of position, and an attached object moves with
 * its line. Lines and objects know of each other, so moving, deleting, saving and loading have to
 * keep both sides in step. The last tests call arrangeObjects, which sets columns across sections
 * from objects that are lined up in rows.
 */
#include "messages/ktlib.h"
#include "reportdef/TestSection.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/sections/RDObjectArranger.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"

// Rulers, section and report refer to each other, so report is declared first and the others are
// taken from it.
class Guideline : public testing::Test {
protected:
    Guideline() { report.database.add(u"Orders", u"Amount", RDValueType::number, 8); }

    RDReportObject& makeField(TwipRect rect)
    {
        LogicalFont* font = report.fonts.findFont(KTFontDesc());
        auto& object = make<RDFieldObject>(section, report.databaseField(u"Orders.Amount"), font, 0U);
        object.setRect(rect);
        return object;
    }
    static std::vector<Twips> getPositions(const RDRulerDefinition& ruler)
    {
        std::vector<Twips> positions;
        for (const auto& guideline : ruler.getGuidelines())
            positions.push_back(guideline->position);
        return positions;
    }

    TestReport report;
    RDSection& section = tall(report.details());
    // The two rulers differ in reach: this one belongs to the report and its x positions hold for
    // all sections, while the one below belongs to a single section and holds y positions.
    RDHorizontalRulerDefinition& across = report.definition.getRuler();
    RDVerticalRulerDefinition& down = section.getOrCreateRuler();
};

TEST_F(Guideline, isFoundByPosition)
{
    // Added out of order on purpose. The ruler sorts them to -10, 0, 100, 200, 300, and the index
    // of getNthGuideline counts from zero, so 3 gives 200.
    for (Twips position : {300, -10, 100, 0, 200})
        down.newGuideline(position);
    EXPECT_EQ(down.getFirstGuideline()->position, -10);
    EXPECT_EQ(down.getLastGuideline()->position, 300);
    EXPECT_EQ(down.getGuidelineBefore(100)->position, 0);
    // The line at -10 doesn't count, as it lies outside the section. Both searches leave out a
    // line at the given position itself.
    EXPECT_EQ(down.getGuidelineBefore(0), nullptr);
    EXPECT_EQ(down.getGuidelineAfter(200)->position, 300);
    EXPECT_EQ(down.getNthGuideline(3)->position, 200);
    // A line that is already there is returned instead of a second one at the same place.
    EXPECT_EQ(&down.getOrAddGuidelineAt(200), down.getNthGuideline(3));
}

TEST_F(Guideline, carriesObjectsByTheirBaselines)
{
    RDGuideline& line = down.newGuideline(1000);
    RDReportObject& field = makeField({0, 0, 500, 300});
    Twips baseline = field.getBaselineOrHeight();
    ASSERT_TRUE(line.attachObject(field, false));
    // The baseline of the text is put on the line, not the top of the object. With a baseline of
    // 220 the top would be at 780, and of the height of 300 there would be 220 above the line and
    // 80 below.
    EXPECT_EQ(field.getPosition().y, 1000 - baseline);
    ASSERT_EQ(line.getConnections().size(), 1U);
    EXPECT_EQ(line.getConnections()[0]->verticalEdge, RDVerticalEdge::baseline);
    EXPECT_EQ(field.getBaselineGuideline(), &line);
    EXPECT_EQ(line.getSpaceAbove(), baseline);
    EXPECT_EQ(line.getSpaceBelow(), 300 - baseline);

    // What lies on the line and below moves with it, and the section shrinks again.
    RDGuideline& next = down.newGuideline(1400);
    section.setHeightValue(2000);
    // There is no line before this one, so the distance counts from the top of the section. The
    // step of 100 is passed on to the next line, from 1400 to 1500.
    line.setDistanceFromPrevious(1100);
    EXPECT_EQ(field.getPosition().y, 1100 - baseline);
    EXPECT_EQ(next.position, 1500);
    line.setDistanceFromPrevious(1000);
    EXPECT_EQ(getPositions(down), (std::vector<Twips> {1000, 1400}));
    // The two moves cancel out for the lines but not for the height, which ends at 1900 instead of
    // 2000.
    EXPECT_EQ(section.getHeight(), 1900);

    auto& box = make<RDBoxObject>(section, RDDrawingObject::Shape {.end = {9, 9}}, RDBoxObject::Style());
    EXPECT_FALSE(line.attachObject(box, true));

    // Either side may be destroyed first.
    down.removeGuideline(line);
    EXPECT_TRUE(field.getConnections().empty());
    ASSERT_TRUE(next.attachObject(field, false));
    report.definition.deleteObject(field);
    EXPECT_TRUE(next.getConnections().empty());
}

// Else the report couldn't be opened again: horizontal guidelines are saved with the places in their own section.
TEST_F(Guideline, staysWhenAnObjectMovesToAnotherSection)
{
    RDSection& other = tall(report.definition.addSection(section.getArea()));
    RDReportObject& field = makeField({0, 0, 500, 300});
    RDGuideline& line = down.newGuideline(1000);
    // The field's left edge is at 0 as well, which is why attachIfAligned below succeeds.
    RDGuideline& column = across.newGuideline(0);
    ASSERT_TRUE(line.attachObject(field, false));
    ASSERT_TRUE(field.attachIfAligned(column));
    EXPECT_TRUE(field.setSection(&other).succeeded());
    EXPECT_TRUE(line.getConnections().empty());
    // The column is kept because its ruler belongs to the report, and x positions mean the same in
    // both sections.
    EXPECT_EQ(column.getConnections().size(), 1U);
    removeObjects(section);
}

TEST_F(Guideline, keepsRoomForALine)
{
    RDGuideline& line = down.newGuideline(50);
    Twips minimum = line.getMinimumDistance();
    // The result tells whether the line has moved. At 50 it is too close to the top and is pushed
    // to the minimum, and a second call finds nothing to do.
    EXPECT_TRUE(line.adjustSpacing(0, 0));
    EXPECT_EQ(line.position, minimum);
    EXPECT_FALSE(line.adjustSpacing(0, 0));
    // A fixed space takes the place of the one worked out from the contents, so the line goes to
    // 400 exactly.
    static_cast<RDHorizontalGuideline&>(line).fixedSpaceAbove = 400;
    EXPECT_TRUE(line.adjustSpacing({}, {}));
    EXPECT_EQ(line.position, 400);
    // Without a position the new line goes below the last one, at the smallest distance allowed.
    // At 0 there would be no room above, so it moves down by the default space.
    EXPECT_EQ(down.insertGuidelineAt().position, 400 + minimum);
    EXPECT_EQ(down.insertGuidelineAt(0).position, line.getDefaultSpaceAbove());
}

TEST_F(Guideline, comesBackWithItsObjects)
{
    RDReportObject& field = makeField({100, 0, 500, 300});
    RDGuideline& line = down.newGuideline(1000);
    line.attachObject(field, false);
    static_cast<RDHorizontalGuideline&>(line).fixedSpaceBelow = 70;
    down.newGuideline(1200);
    // The field reaches from 100 to 500, so its centre is at 300.
    ASSERT_TRUE(field.attachIfAligned(across.newGuideline(300))); // its centre
    for (RDRulerDefinition* ruler :
        {static_cast<RDRulerDefinition*>(&down), static_cast<RDRulerDefinition*>(&across)}) {
        TestArchive archive(report);
        ASSERT_TRUE(ruler->store(archive.toWrite()).succeeded());
        std::vector<Twips> positions = getPositions(*ruler);
        // Kept aside, since the damaged loads below leave the ruler in an uncertain state.
        std::vector<std::byte> content = archive.getContent();
        ASSERT_TRUE(ruler->load(archive.toRead()).succeeded());
        EXPECT_EQ(getPositions(*ruler), positions);
        ASSERT_EQ(ruler->getGuidelines()[0]->getConnections().size(), 1U);
        EXPECT_EQ(&ruler->getGuidelines()[0]->getConnections()[0]->object, &field);
        // One connection for each ruler. Loading into a ruler that is already filled must replace
        // the old connections, or there would be three.
        EXPECT_EQ(field.getConnections().size(), 2U);
        loadDamaged(report, content, [&](KTRecordArchive& damaged) { (void)ruler->load(damaged); });
        TestArchive intact(report, content);
        // Restores this ruler, so that the next pass finds both connections and the last check
        // finds the fixed space.
        ASSERT_TRUE(ruler->load(intact.archive).succeeded());
    }
    EXPECT_EQ(static_cast<RDHorizontalGuideline&>(*down.getGuidelines()[0]).fixedSpaceBelow, 70);
}

TEST_F(Guideline, arrangesColumns)
{
    // All positions follow from the width and a gap of 120 between columns: 1500 + 120 = 1620 from
    // one left to the next, and 3200 + 120 = 3320 in the second case. There the last column ends
    // at 6700 + 3200 = 9900, inside the page.
    struct {
        std::size_t characters; // of each text
        RDArrangement arrangement;
        std::vector<Twips> lefts;
        Twips width;
    } const cases[] = {
        {10, RDArrangement::asTheyAre, {2550, 4170, 5790}, 1500}, // grows by a half at most
        {40, RDArrangement::asTheyAre, {60, 3380, 6700}, 3200}, // shrinks into the page
        {10, RDArrangement::left, {60, 1680, 3300}, 1500},
        {10, RDArrangement::right, {5100, 6720, 8340}, 1500},
    };
    // Leaves 10080 twips between the margins whatever the paper, so the expected numbers don't
    // depend on the page size.
    report.definition.page.setMargins({0, report.definition.page.getSize().width - 10080, 0, 0});
    RDFontColour font(report.fonts.findFont(KTFontDesc()));
    for (const auto& [characters, arrangement, lefts, width] : cases) {
        removeObjects(section);
        RDGuideline& row = down.newGuideline(1000);
        for (Twips left : {0, 2000, 4000}) {
            auto& text = make<RDTextObject>(section, KTString(std::u16string(characters, u'x')), font);
            text.setRect({left, 0, left + 1000, 240});
            ASSERT_TRUE(row.attachObject(text, false));
        }
        // A line across the columns is stretched, while a box within one stays as it is.
        auto& line = make<RDLineObject>(section, RDDrawingObject::Shape {.start = {100, 5}, .end = {4900, 5}});
        auto& box = make<RDBoxObject>(
            section, RDDrawingObject::Shape {.start = {100, 5}, .end = {300, 205}}, RDBoxObject::Style());
        ASSERT_TRUE(arrangeObjects(report, RDArrangement::left, RDArrangement::right, arrangement));
        // The texts were made first and are therefore objects 0 to 2. The line and the box come
        // after them and are checked on their own.
        for (std::size_t i = 0; i < lefts.size(); ++i) {
            EXPECT_EQ(section.getObjects()[i]->getPosition().x, lefts[i]);
            EXPECT_EQ(section.getObjects()[i]->getWidth(), width);
            EXPECT_EQ(section.getObjects()[i]->getConnections().size(), 2U); // row and column
        }
        EXPECT_EQ(line.getPosition().x, lefts[0] - 60);
        EXPECT_EQ(line.endPoint.x, lefts[2] + width + 60);
        EXPECT_EQ(line.getWidth(), line.endPoint.x - line.getPosition().x);
        // In the first case the box goes from 2490 to 2690: it keeps its width of 200 and its
        // height, and moves with the first column alone.
        EXPECT_EQ(box.getRect(), (TwipRect {lefts[0] - 60, 5, lefts[0] + 140, 205}));
        removeObjects(section);
        down.removeGuideline(row);
    }
    // The section is empty by now, so there is nothing to arrange and the call says so.
    EXPECT_FALSE(arrangeObjects(report, RDArrangement::left, RDArrangement::right, RDArrangement::left));
}

// The field in the details makes a column at 0, and the first picture in the page header takes its
// width from there. The second starts at 5000, where no field sets a width, and keeps its 700.
TEST_F(Guideline, leavesPicturesWithoutAColumnTheirWidth)
{
    report.database.add(u"Orders", u"Photo", RDValueType::blob, 0);
    RDSection& header = tall(report.pageHeader());
    RDVerticalRulerDefinition& headerRuler = header.getOrCreateRuler();
    ASSERT_TRUE(down.newGuideline(1000).attachObject(makeField({0, 0, 1000, 240}), false));
    RDGuideline& row = headerRuler.newGuideline(0);
    for (Twips left : {0, 5000}) {
        auto& picture = make<RDBlobFieldObject>(header, report.databaseField(u"Orders.Photo"));
        picture.setRect({left, 0, left + 700, 300});
        ASSERT_TRUE(picture.attachIfAligned(row));
    }
    ASSERT_TRUE(arrangeObjects(report, RDArrangement::left, RDArrangement::left, RDArrangement::left));
    EXPECT_EQ(header.getObjects()[0]->getWidth(), section.getObjects()[0]->getWidth());
    EXPECT_EQ(header.getObjects()[1]->getWidth(), 700);
}
