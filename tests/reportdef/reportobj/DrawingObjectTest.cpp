/*
 * Makes lines and boxes, some of which end in a later section, and checks their shape after they
 * were stored and loaded. Their points are brought into order and kept within the heights of the
 * sections, and their style and fill are read from the adornment. A section knows which objects
 * end in it, so moving an end, deleting a section or destroying an object has to keep both sides
 * in step. Loading takes two steps, the record and then finishLoading.
 */
#include "messages/ktlib.h"
#include "reportdef/TestSection.h"
#include "reportdef/reportobj/RDDrawingObject.h"

class DrawingObject : public testing::Test {
protected:
    DrawingObject()
    {
        // The expected results count on 1000 as the lowest place in either section.
        first.setHeightValue(1000);
        second.setHeightValue(1000);
    }

    // As it is in the section after loading.
    std::unique_ptr<RDReportObject> reload(RDDrawingObject& object)
    {
        std::unique_ptr<RDReportObject> loaded = saveAndLoad(report, object);
        EXPECT_TRUE(loaded->finishLoading().succeeded());
        return loaded;
    }
    // The end point is printed apart from the rectangle because it counts in the section where the
    // object ends. The rectangle is 0 high if that is another section.
    static std::string show(const RDReportObject& object)
    {
        const auto& drawing = static_cast<const RDDrawingObject&>(object);
        TwipRect rect = drawing.getRect();
        std::ostringstream out;
        out << rect.left << "," << rect.top << " " << rect.width() << "x" << rect.height() << " to "
            << drawing.endPoint.x << "," << drawing.endPoint.y;
        return out.str();
    }

    TestReport report;
    RDSection& first = report.details();
    // Lies in the same area as first, so an object can begin in one and end in the other.
    RDSection& second = report.definition.addSection(first.getArea());
};

TEST_F(DrawingObject, bringsEndsIntoOrder)
{
    // A line from 900 to 100 is turned round to start at 100. An end at 5000 in the second section
    // is cut to its height, 1000, and so is a start at 2000 in the first. The last box shows the
    // limits: INT32_MIN becomes 0 and INT32_MAX becomes 16777216, as the width between the two
    // wouldn't fit into 32 bits.
    struct {
        bool isBox;
        TwipPoint start, end;
        bool endsBelow;
        const char* result;
    } const cases[] = {
        {false, {100, 200}, {900, 200}, false, "100,200 800x0 to 900,200"},
        {false, {900, 200}, {100, 200}, false, "100,200 800x0 to 900,200"},
        {false, {100, 700}, {100, 200}, false, "100,200 0x500 to 100,700"},
        {false, {100, 200}, {100, 5000}, true, "100,200 0x0 to 100,1000"},
        {false, {100, 2000}, {100, 500}, true, "100,1000 0x0 to 100,500"},
        {true, {900, 700}, {100, 200}, false, "100,200 800x500 to 900,700"},
        {true, {100, 200}, {900, 5000}, true, "100,200 800x0 to 900,1000"},
        {true, {INT32_MIN, 0}, {INT32_MAX, 10}, false, "0,0 16777216x10 to 16777216,10"},
    };
    for (const auto& [isBox, start, end, endsBelow, result] : cases) {
        // Null stands for the section of the start, which is why first is expected further down.
        RDDrawingObject::Shape shape {.start = start, .endSection = endsBelow ? &second : nullptr, .end = end};
        RDDrawingObject* object = nullptr;
        if (isBox)
            object = &make<RDBoxObject>(first, shape, RDBoxObject::Style {.fillColour = 0});
        else
            object = &make<RDLineObject>(first, shape);
        std::unique_ptr<RDReportObject> loaded = reload(*object);
        EXPECT_EQ(show(*loaded), result);
        EXPECT_EQ(static_cast<RDDrawingObject&>(*loaded).getEndSection(), endsBelow ? &second : &first);
    }
}

TEST_F(DrawingObject, drawsWithItsBorder)
{
    // Both points are at height 5, so the line is flat and shows its style in the top border,
    // while the left one stays without a line.
    auto& line = make<RDLineObject>(
        first, RDDrawingObject::Shape {.start = {0, 5}, .end = {9, 5}, .lineStyle = vxLSDashLine, .lineWidth = 40});
    EXPECT_TRUE(line.isHorizontal());
    EXPECT_EQ(line.getAdornment()->topLineStyle, vxLSDashLine);
    EXPECT_EQ(line.getAdornment()->leftLineStyle, vxLSNoLine);
    EXPECT_EQ(line.getLineWidth(), 40);

    auto& box = make<RDBoxObject>(first, RDDrawingObject::Shape {.end = {9, 9}},
        RDBoxObject::Style {.fillColour = 0x112233, .hasDropShadow = true, .closesAtPageBreak = false});
    EXPECT_EQ(box.getAdornment()->backgroundColour, 0x112233U);
    EXPECT_EQ(box.getAdornment()->placement, RDAdornmentTypeInstance::Placement::inside);
    box.setLineStyle(vxLSDotLine);
    EXPECT_EQ(box.getAdornment()->bottomLineStyle, vxLSDotLine);
    EXPECT_EQ(reload(box)->dump(), box.dump());

    // For the run only.
    first.beginFormatEvent();
    box.setLineStyle(vxLSDoubleLine);
    EXPECT_EQ(box.getLineStyle(), vxLSDoubleLine);
    // The double line is what the box answers with during the run; the design keeps the dotted
    // one.
    EXPECT_EQ(box.getDesignedAdornment()->leftLineStyle, vxLSDotLine);
}

TEST_F(DrawingObject, isKnownWhereItEnds)
{
    RDDrawingObject::Shape shape {.endSection = &second, .end = {0, 10}};
    RDSection* third = &report.definition.addSection(first.getArea());
    // Held here and not by the section, so the test can destroy it itself.
    auto line = std::make_unique<RDLineObject>(first, shape);
    EXPECT_TRUE(std::ranges::equal(second.getEndingObjects(), std::array {line.get()}));
    // Moving the end also has to take the line off the list of the section where it ended before.
    line->setEndSection(third);
    EXPECT_TRUE(second.getEndingObjects().empty());
    // Stored while the line still ends in the third section.
    std::unique_ptr<RDReportObject> loaded = reload(*line);
    report.definition.deleteSection(*third);
    EXPECT_EQ(line->getEndSection(), nullptr);
    report.definition.addSection(first.getArea()); // in place of the third
    // The loaded line lost its end with the third section. Finishing again must not take the new
    // section in that place for it, but falls back to the one where the line starts.
    EXPECT_TRUE(loaded->finishLoading().succeeded());
    EXPECT_EQ(static_cast<RDDrawingObject&>(*loaded).getEndSection(), &first);
    line->setEndSection(&second);
    // The destructor has to take the line off the list, or the section would keep a dangling
    // pointer.
    line.reset();
    EXPECT_TRUE(second.getEndingObjects().empty());
    // A line that is in no section has nothing to look for its end in.
    EXPECT_EQ(RDLineObject().finishLoading(), codes::notSupported);
}

TEST_F(DrawingObject, standsDamagedRecords)
{
    auto& box = make<RDBoxObject>(first, RDDrawingObject::Shape {.endSection = &second, .end = {9, 9}},
        RDBoxObject::Style {.hasDropShadow = true});
    TestArchive archive(report);
    ASSERT_TRUE(box.store(archive.toWrite()).succeeded());
    // What loads in spite of the damage is finished too, because a wrong end section may matter
    // only then. Failing is allowed in both steps, so the codes are dropped.
    loadDamaged(report, archive.getContent(), [&](KTRecordArchive& damaged) {
        if (auto loaded = loadReportObject(damaged, first); loaded.succeeded())
            (void)loaded.take()->finishLoading();
    });
}
