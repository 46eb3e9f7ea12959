// The design of OLAP grids, and its stored form.
#include "ktlib/archive/RecordType.h"
#include "reportdef/TestOlapGrid.h"
#include "reportdef/reportobj/RDReportObjectRecords.h"
#include "reportdef/reportobj/sections/RDSection.h"

namespace {

// The cube is declared before the report and so is destroyed after it, when the grids that use its
// session are gone.
class OlapGridDesign : public testing::Test {
protected:
    RDOlapGridObject& add(const std::vector<KTString>& rows, const std::vector<KTString>& columns)
    {
        return addOlapGrid(report, report.reportHeader(), cube, TestCube::makeView(cube.open(), rows, columns),
            RDOlapGridObject::Levels::all);
    }
    // Writes the object alone into a fresh archive, so that tests can load its bytes again or
    // alter them first.
    std::vector<std::byte> save(RDReportObject& object)
    {
        TestArchive archive(report);
        EXPECT_EQ(object.store(archive.toWrite()), success);
        return archive.getContent();
    }

    TestCube cube;
    TestReport report;
};

TEST_F(OlapGridDesign, onlyTheInnermostDimensionHasCells)
{
    RDOlapGridObject& grid = add({u"Time", u"Product"}, {u"Place"});
    const RDOlapGridDefinition& definition = grid.getDefinition();
    // Puts each group into words, so that the names, the totals and the presence of cells can be
    // compared in one go.
    auto describe = [&](RDGridAxis axis) {
        KTString text;
        for (const auto& group : definition.getGroups(axis))
            text += group->getName() + (group->isTotalGroup() ? u" total" : u"")
                + (group->getCells().empty() ? u"; " : u" cells; ");
        return text.toUtf8();
    };
    // Time is the outer dimension and none of its groups has cells, not even its total. Place
    // stands alone on the columns, so its total has cells too.
    const std::string twoDimensions = "Time, Level 0 total; Time, Level 1; Product, Level 0 cells; ";
    EXPECT_EQ(describe(RDGridAxis::rows), twoDimensions);
    EXPECT_EQ(describe(RDGridAxis::columns), "Place, Level 0 total cells; Place, Level 1 cells; ");
    // Pivoting has to move the cells with the dimensions: the columns now read just as the rows
    // did.
    ASSERT_EQ(grid.pivot(), success);
    EXPECT_EQ(describe(RDGridAxis::columns), twoDimensions);
    EXPECT_EQ(grid.describeDimensions(RDGridAxis::columns).back().highest, 2);
}

TEST_F(OlapGridDesign, labelsFlowIntoLines)
{
    RDOlapGridObject& grid = add({u"Measures"}, {});
    RDOlapGridSectionHeadingObject& labels = grid.getLabelsObject();
    ASSERT_EQ(labels.getElements().size(), 3U);
    for (const auto& element : labels.getElements())
        grid.resizeObject(*element->label, {2000, 300});
    // Labels have a gap of 100 on every side. Two need 100 + 2000 + 100 + 2000 + 100 = 4300 and
    // fit into 4500; a third would need 6400 and starts a new line at 100 + 300 + 100 = 500. The
    // height of 0 does not count: two lines take 900, and the grid moves down by that.
    grid.resizeObject(labels, {4500, 0});
    ASSERT_EQ(labels.getLines().size(), 2U);
    EXPECT_EQ(labels.getLines()[0].width, 4300);
    EXPECT_EQ(labels.getElements()[2]->label->getPosition(), (TwipPoint {100, 500}));
    EXPECT_EQ(grid.getGridOffset(), (TwipSize {0, 900}));

    // On the left each label has its own line, and the grid moves aside by 100 + 2000 + 100 = 2200
    // instead of down.
    ASSERT_EQ(grid.showLabels({.layoutMode = RDOlapGridSectionHeadingObject::LayoutMode::left}), success);
    EXPECT_EQ(labels.getLines().size(), 3U);
    EXPECT_EQ(grid.getGridOffset(), (TwipSize {2200, 0})); // the labels have kept their size
}

TEST_F(OlapGridDesign, mayEndAsInOlderFiles)
{
    const std::vector<std::byte> content = save(add({u"Product"}, {u"Measures"}));
    report.definition.olapGrids.clear(); // so that its number is free
    for (RecordType type : {RecordType::endOfOlapGridOfVersion8, RecordType::endOfOlapGridWithoutView}) {
        TestArchive end(report);
        ASSERT_EQ(storeRecord(end.toWrite(), {type, 0x0700, 0}, this), success);
        const std::vector<std::byte> endBytes = end.getContent();
        std::vector<std::byte> older = content;
        // The end record is the last thing in the content. Copying backwards from the end lays the
        // older record exactly over it, which works because both have the same length.
        std::ranges::copy_backward(endBytes, older.end());
        TestArchive archive(report, older);
        EXPECT_EQ(loadReportObject(archive.archive, report.reportHeader()).code(), success);
    }
}

TEST_F(OlapGridDesign, isStoredWholeAndSafeWhenDamaged)
{
    RDOlapGridObject& grid = add({u"Product"}, {u"Measures"});
    RDOlapGridDefinition& definition = grid.getDefinition();
    // The condition and the link share this field. The copy is loaded into the same report, so it
    // must find the very same object and not an equal one.
    auto* parameter = report.fields().addOrUpdatePromptingVarField(u"where", {}).take();
    definition.qualifyConditions.at(1)->setParameterField(parameter);
    RDOlapGridFieldLink& link = *definition.fieldLinks.emplace_back(std::make_unique<RDOlapGridFieldLink>());
    link.dimensionName = u"Product";
    link.linkedField.set(parameter);
    ASSERT_EQ(grid.showLabels(), success);
    const std::vector<std::byte> content = save(grid);

    report.definition.olapGrids.clear(); // so that its number is free
    {
        TestArchive archive(report, content);
        auto loaded = loadReportObject(archive.archive, report.reportHeader());
        ASSERT_EQ(loaded.code(), success);
        const std::unique_ptr<RDReportObject> copy = loaded.take();
        // Has to run before the comparison, as loading an object is complete only after this step.
        ASSERT_EQ(copy->finishLoading(), success);
        EXPECT_EQ(copy->getRect(), grid.getRect());
        const RDOlapGridDefinition& other = static_cast<RDOlapGridObject&>(*copy).getDefinition();
        EXPECT_EQ(other.view->toXml(), definition.view->toXml());
        EXPECT_EQ(other.qualifyConditions.at(1)->getParameterField(), parameter);
        EXPECT_EQ(other.fieldLinks.at(0)->linkedField.get(), parameter);
        EXPECT_TRUE(other.hasLevelRanges());
    }
    // Damages one byte in seven, each in a copy of its own, by flipping its highest and lowest
    // bit, so that 0x00 becomes 0x81. Loading may succeed or fail; the test only demands that it
    // returns.
    for (std::size_t i = 0; i < content.size(); i += 7) {
        std::vector<std::byte> damaged = content;
        damaged[i] ^= std::byte {0x81};
        TestArchive archive(report, damaged);
        // What still loads is also finished, since a damaged reference may come to light only in
        // that step.
        if (auto loaded = loadReportObject(archive.archive, report.reportHeader()); loaded.succeeded())
            (void)loaded.take()->finishLoading();
    }
}

} // namespace
