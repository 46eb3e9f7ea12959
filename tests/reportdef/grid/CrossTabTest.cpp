/*
 * Tests cross-tab grids through small reports: their layout, groups, summaries, deletion, and the
 * way to a file and back. A fixture supplies the table, and each test builds grids on it, edits
 * them through the grid or its definition, and compares the result with worked numbers or with
 * general rules of layout. The random test combines both, applying arbitrary edits and checking
 * the rules after them. Tests that store a grid load it again and compare it with the original, or
 * load damaged copies of its records.
 */
#include "messages/ktlib.h"
#include "reportdef/TestCrossTab.h"
#include "reportdef/report/RDObjectPath.h"
#include "reportdef/reportobj/RDReportObjectRecords.h"

#include <random>

namespace {

constexpr RDGridAxis rows = RDGridAxis::rows;
constexpr RDGridAxis columns = RDGridAxis::columns;

// The fields exist before a test body runs, since the grids and formulas below look them up by
// names such as t.region. Two are strings and two are numbers, which the tests of alignment and
// highlighting depend on.
class CrossTab : public testing::Test {
protected:
    CrossTab()
    {
        for (const char16_t* name : {u"region", u"city"})
            report.database.add(u"t", name, RDValueType::string, 20);
        for (const char16_t* name : {u"year", u"amount"})
            report.database.add(u"t", name, RDValueType::number, 8);
    }

    // Each call adds another grid to the report header. Index 0 on an axis is the grand total, so
    // the rows have region at 1 and city at 2, and the columns have year at 1. getRowGroups()
    // leaves the grand total out, so region is its element 0.
    RDCrossTabObject& addSales()
    {
        return addCrossTab(report, report.reportHeader(), {u"t.region", u"t.city"}, {u"t.year"}, {u"t.amount"});
    }
    RDFieldDefinition& amount() { return report.databaseField(u"t.amount"); }

    TestReport report;
};

// Cell positions use the same coordinates as the grid's own rectangle and those of its objects, so
// the results can be compared directly.
TwipRect rectOf(const RDGridCell& cell)
{
    return TwipRect {0, 0, cell.size.width, cell.size.height}.offsetBy(cell.position.x, cell.position.y);
}

bool liesInside(const TwipRect& inner, const TwipRect& outer) { return inner.intersectionWith(outer) == inner; }

// The cells fill the body without overlapping, and every object lies in its cell or in its label area.
void expectSoundLayout(const RDCrossTabObject& grid)
{
    const RDCrossTabDefinition& definition = grid.getDefinition();
    const TwipRect whole = grid.getRect();
    // The body is what remains right of the row labels and below the column labels.
    const TwipRect body {
        whole.left + grid.getHeaderSize().width, whole.top + grid.getHeaderSize().height, whole.right, whole.bottom};
    // Starts empty and grows by each cell, so that a gap at an edge of the body shows up as a
    // difference from it.
    TwipRect filled;
    for (const auto& cell : definition.getCells()) {
        EXPECT_EQ(cell->size, (TwipSize {cell->groups.columns->size.width, cell->groups.rows->size.height}));
        for (const auto& other : definition.getCells())
            EXPECT_TRUE(cell == other || rectOf(*cell).intersectionWith(rectOf(*other)).isEmpty());
        // An object's rectangle is not relative to its cell, whereas getOffsetOf() is, hence the
        // subtraction of the cell's position.
        for (std::size_t i = 0; i < cell->content.size(); ++i) {
            EXPECT_TRUE(liesInside(cell->content[i].getRect(), rectOf(*cell)));
            EXPECT_EQ(cell->getOffsetOf(i).x, cell->content[i].getPosition().x - cell->position.x);
        }
        filled = filled.unionWith(rectOf(*cell));
    }
    // The closing lines at the right and bottom belong to no cell, so their widths are added
    // before the comparison with the body.
    filled.right += grid.getLineWidth(RDGridLine::cellsRight);
    filled.bottom += grid.getLineWidth(RDGridLine::cellsBottom);
    EXPECT_EQ(filled, body);

    for (const RDGridGroup* group : definition.getAllGroups()) {
        // Row labels lie left of the body and column labels above it. The corner where both strips
        // would meet belongs to neither area, and objects with an empty rectangle are exempt.
        TwipRect area = group->getAxis() == rows ? TwipRect {whole.left, body.top, body.left, whole.bottom}
                                                 : TwipRect {body.left, whole.top, whole.right, body.top};
        for (const RDReportObject* object : group->getHeaderObjects())
            EXPECT_TRUE(object->getRect().isEmpty() || liesInside(object->getRect(), area));
    }
}

TEST_F(CrossTab, beginsWithItsGrandTotalsAndAnIdOfItsOwn)
{
    RDCrossTabObject& first = addCrossTab(report, report.reportHeader());
    // Without any groups the two grand totals still cross, which gives one cell.
    EXPECT_EQ(first.getDefinition().getCells().size(), 1U);
    EXPECT_TRUE(first.getRowGroups().empty());
    EXPECT_EQ(first.getDefinition().getGroup(rows, 0).getTotalLabel()->getText(), u"Total");
    EXPECT_EQ(first.getSize().width, 1440 + 200 + 200);

    // Zero is entered beforehand so that no grid may use it as its id. With the first grid the set
    // has two entries, and 254 more grids fill it to 256. That makes 255 grids with distinct ids,
    // after which creating another must fail.
    std::set<int> ids {0, first.getGridId()};
    while (ids.size() < 256)
        ASSERT_TRUE(ids.insert(addCrossTab(report, report.reportFooter()).getGridId()).second);
    EXPECT_TRUE(RDCrossTabObject::create(report.reportFooter()).failed());
}

TEST_F(CrossTab, givesEachLevelABandOfItsOwn)
{
    RDCrossTabObject& grid = addSales();
    RDCrossTabDefinition& definition = grid.getDefinition();
    grid.style.lineStyles.setWidth(RDGridLine::rowLabelsVertical, 10);
    grid.style.lineStyles.setWidth(RDGridLine::cellsHorizontal, 20);
    // With a margin of 100 on each side, a field 300 high makes a row of 500. The city row and the
    // region's total row, with the line of 20 between them, therefore take 500 + 20 + 500 = 1020.
    definition.getBodyCell()->content[0].setSize({1000, 300});
    definition.getCell(1, 1)->content[0].setSize({1000, 300});
    RDReportObject& region = *definition.getGroup(rows, 1).getHeaderFieldObject();
    RDReportObject& city = *definition.getGroup(rows, 2).getHeaderFieldObject();
    region.setSize({800, region.getHeight()});
    city.setSize({600, city.getHeight()});

    const Twips top = grid.getHeaderSize().height;
    // The region's band takes 800 + 2 * 100 = 1000, the line between the bands 10, and the city's
    // band 600 + 2 * 100 = 800.
    EXPECT_EQ(grid.getHeaderSize().width, 1000 + 10 + 800);
    // The heading spans all 1020 of its rows less the margins, so it runs from 100 to 920.
    EXPECT_EQ(region.getRect(), (TwipRect {100, top + 100, 900, top + 920})); // beside its cities and their total
    EXPECT_EQ(city.getRect(), (TwipRect {1110, top + 100, 1710, top + 400}));
    // The total row starts at 500 + 20 = 520 and its label 100 further down. Horizontally the
    // label shares the city's band, which starts at 1010.
    EXPECT_EQ(definition.getGroup(rows, 1).getTotalLabel()->getRect(), (TwipRect {1110, top + 620, 1710, top + 920}));
    // The grand total has no inner levels beside it, so its label spans both bands: 1810 - 2 * 100
    // = 1610.
    EXPECT_EQ(definition.getGroup(rows, 0).getTotalLabel()->getWidth(), 1610);

    using Hit = RDGridObject::Hit;
    EXPECT_EQ(grid.hitTest({200, top + 200}).object, &region);
    // The point is 150 into the cell and so 50 inside the field. At 50, in the next check, it
    // falls into the margin and hits only the cell.
    EXPECT_EQ(grid.hitTest({1810 + 150, top + 150}).object, &definition.getBodyCell()->content[0]);
    EXPECT_EQ(grid.hitTest({1810 + 50, top + 50}).code, Hit::cell);
    // The first cell is 1000 + 200 wide and 500 high, so this is its bottom right corner, where a
    // column border and a row border meet.
    EXPECT_EQ(grid.hitTest({1810 + 1200, top + 500}).code, Hit::bothBorders);
    EXPECT_EQ(grid.hitTest({-1, 0}).code, Hit::outside);

    // The requested width of 60 does not take effect, so the size of a heading must be read back
    // after setSize() and not assumed.
    city.setSize({60, 60});
    EXPECT_EQ(city.getWidth(), 600);
    definition.getGroup(rows, 1).options.suppressLabel = true;
    EXPECT_EQ(grid.getLabelExtent(rows), 800);
    grid.style.indentLabels.rows = true;
    grid.layout();
    // Indented labels replace the separate bands by steps: two of 720 come before the 800 that the
    // labels take. The style is written directly, so layout() has to run before the new size can
    // be read.
    EXPECT_EQ(grid.getHeaderSize().width, 2 * 720 + 800);
}

TEST_F(CrossTab, headingsStandOverTheFiguresOfTheirColumn)
{
    RDCrossTabObject& grid = addSales();
    auto readAlignments = [&] {
        std::vector<VXAlignment> alignments;
        for (const RDGridAxis axis : {rows, columns}) {
            // The first group on an axis is the grand total, which has a total label instead of a
            // heading field, so it is skipped.
            for (const auto& group : grid.getDefinition().getGroups(axis).subspan(1))
                alignments.push_back(group->getHeaderFieldObject()->getObjectFormat()->horizontalAlignment);
        }
        return alignments;
    };
    using Alignments = std::vector<VXAlignment>;
    EXPECT_EQ(readAlignments(), (Alignments {vxDefaultAlign, vxDefaultAlign, vxRightAlign}));
    EXPECT_EQ(grid.getDefinition().getGroup(columns, 0).getTotalLabel()->getHorizontalAlignment(), vxRightAlign);
    // Pivoting turns the rows into year and the columns into region and city. Only city, the
    // innermost column level, stands over single columns and is aligned right, while region spans
    // several and keeps the default.
    ASSERT_EQ(grid.getDefinition().pivot(), success); // One heading for several columns begins with the first of them.
    EXPECT_EQ(readAlignments(), (Alignments {vxDefaultAlign, vxDefaultAlign, vxRightAlign}));
}

TEST_F(CrossTab, staysSoundThroughRandomEdits)
{
    // The fixed seed makes every run perform the same edits, so a failure can be repeated. Adding
    // or reordering edits, or drawing another number, changes the whole sequence after it.
    std::mt19937 random(1);
    for (int round = 0; round < 30 && !HasFailure(); ++round) {
        RDCrossTabObject& grid = addSales();
        RDCrossTabDefinition& definition = grid.getDefinition();
        for (int step = 0; step < 25 && !HasFailure(); ++step) {
            RDGridAxis axis = bothAxes[random() % 2];
            auto length = [&] { return static_cast<Twips>(100 + random() % 900); };
            // Fetched anew for each step, because the previous edit may have deleted objects or
            // created others.
            std::vector<RDReportObject*> objects = grid.getContainedObjects();
            // Indexes for deletion start at 1, which spares the grand totals and the first
            // summary. They may name a group or summary that does not exist, and the results are
            // ignored, so such calls must leave a sound grid too. An ASSERT in here leaves only
            // the lambda; HasFailure() then ends the loops.
            const std::function<void()> edits[] = {
                [&] { addGroup(grid, axis, report.databaseField(u"t.city")); },
                [&] { definition.deleteGroup(axis, 1 + random() % 3); },
                [&] { addSummary(grid, amount(), RDSummaryOperation::count); },
                [&] { definition.deleteSummarizedField(1); },
                [&] { ASSERT_TRUE(definition.pivot().succeeded()); },
                [&] { ASSERT_TRUE(definition.showSummaryLabels(random() % 2).succeeded()); },
                [&] { ASSERT_TRUE(definition.setSummaryOrientation(RDSummaryOrientation(random() % 2)).succeeded()); },
                [&] {
                    objects[random() % objects.size()]->setSize({length(), length()});
                },
                [&] { grid.setShowCellMargins(random() % 2); },
                [&] {
                    // Only the position is given. The zeros must not shrink the grid, since its
                    // body still has to match the cells afterwards.
                    grid.setRect({length(), length(), 0, 0});
                },
                [&] { grid.style.totalsFirst[axis] ^= true, grid.layout(); },
                [&] { grid.style.indentLabels[axis] ^= true, grid.layout(); },
                [&] { grid.style.lineStyles.setWidth(RDGridLine(random() % gridLineCount), 30), grid.layout(); },
            };
            std::size_t chosen = random() % std::size(edits);
            SCOPED_TRACE(testing::Message() << "round " << round << ", step " << step << ", edit " << chosen);
            edits[chosen]();
            // The flags are flipped, not set, so a later step can turn them off again and the
            // layout check resumes.
            if (!grid.style.indentLabels.rows && !grid.style.indentLabels.columns && !grid.style.totalsFirst.rows
                && !grid.style.totalsFirst.columns)
                expectSoundLayout(grid);
            // Every object must be found again by its location, whatever groups and summaries the
            // edits have added or removed.
            for (RDReportObject* object : grid.getContainedObjects())
                EXPECT_EQ(getObjectAtLocation(report, getObjectLocation(report, *object)), object);
            for (const RDGridGroup* group : definition.getAllGroups()) {
                // A group name field points to the options of its own group, not to a copy. The
                // grand total at index 0 has no such field, and the cast to RDCrossTabGroup is
                // made only for the other groups.
                auto* name = castTo<RDGroupNameFieldDefinition>(group->getGroupNameField());
                EXPECT_EQ(name ? name->getGroupOptions() : nullptr,
                    group->getIndex() > 0 ? &static_cast<const RDCrossTabGroup*>(group)->options : nullptr);
                EXPECT_EQ(group->getSummaryLabels().size(),
                    definition.hasSummaryLabels(group->getAxis()) ? grid.getNSummarizedFields() : 0);
            }
        }
        // Deleting the grid must take its group name and summary fields along, which also lets the
        // next round start without leftovers.
        report.definition.deleteObject(grid);
        EXPECT_TRUE(report.fields().getFields(RDFieldKind::groupName).empty());
        EXPECT_TRUE(report.fields().getFields(RDFieldKind::summary).empty());
    }
}

TEST_F(CrossTab, spreadsALengthOverItsSummaries)
{
    RDCrossTabObject& grid = addSales();
    addSummary(grid, amount(), RDSummaryOperation::count);
    addSummary(grid, amount(), RDSummaryOperation::median);
    RDFieldGrid& content = grid.getDefinition().getBodyCell()->content;
    content.gaps = {4, 10};
    content.spread(rows, 1000);
    // Two gaps of 10 leave 980, and a third of that is 326 rounded down. The last field takes the
    // remainder of the full length, 1000 - 2 * 326 = 348.
    EXPECT_EQ(
        std::tuple(content[0].getHeight(), content[1].getHeight(), content[2].getHeight()), std::tuple(326, 326, 348));
    content.orientation = RDSummaryOrientation::sideBySide;
    content.spread(columns, 932);
    EXPECT_EQ(content.measure().width, 932 + 3 * 8 + 2 * 12);
}

TEST_F(CrossTab, isDeletedWithAFieldThatItNeeds)
{
    // The formula serves first as the condition of a column group and then as a summarized field.
    // Both uses must count as a need for the field.
    for (bool isCondition : {true, false}) {
        RDCrossTabObject& grid = addSales();
        RDFormulaFieldDefinition& formula = report.formula(u"twice", u"{t.amount} * 2");
        if (isCondition)
            addGroup(grid, columns, formula);
        else
            addSummary(grid, formula);
        EXPECT_TRUE(grid.getDefinition().isFieldUsed(formula));
        // This deletes the grid as well, so the references to the grid and the formula must not be
        // used afterwards.
        report.fields().removeField(formula);
        EXPECT_TRUE(report.reportHeader().getObjects().empty());
        EXPECT_TRUE(report.definition.crossTabs.empty());
    }
}

TEST_F(CrossTab, keepsSortKeysAndHighlightingInStep)
{
    RDCrossTabObject& grid = addSales();
    RDCrossTabDefinition& definition = grid.getDefinition();
    addSummary(grid, amount(), RDSummaryOperation::count);
    // The first number of a key is the index of a summary. Deleting summary 0 drops the key {0, 1}
    // and moves {1, 0} down to {0, 0}.
    definition.getGroup(rows, 1).options.setSortKeys({{1, 0}, {0, 1}});
    definition.deleteSummarizedField(0);
    EXPECT_EQ(grid.getRowGroups()[0]->getSortKeys(), (std::vector<RDGroupOptions::SortKey> {{0, 0}}));

    HighlightingValue oslo = *HighlightingValue::create(RDValueType::string, u"Oslo");
    std::unique_ptr<HighlightingItem> items[] = {std::make_unique<HighlightingItem>(
        HighlightingItem::Tested::gridValue, HighlightingOperator::equal, oslo, oslo)};
    items[0]->gridValueName = u"t.city";
    RDFieldObject& value = definition.getBodyCell()->content[0];
    RDFieldObject& outerHeading = *definition.getGroup(rows, 1).getHeaderFieldObject();
    value.setHighlightingItems(items);
    outerHeading.setHighlightingItems(items);
    grid.renameGroup(definition.getGroup(rows, 2), u"Town");
    // The item names a group by its field, so renaming the group must rename it there too. The
    // body value belongs to a city and keeps its item, while the region heading stands outside the
    // city level and ends up without one.
    ASSERT_EQ(value.getHighlightingItems().size(), 1U);
    EXPECT_EQ(value.getHighlightingItems()[0]->gridValueName, u"Town");
    EXPECT_TRUE(outerHeading.getHighlightingItems().empty());

    // Group names are found without regard to case.
    EXPECT_EQ(definition.findGroupValueType(u"TOWN"), RDValueType::string);
    // The item compares with a string, but the group now has a number as its condition, so the
    // item is dropped.
    definition.getGroup(rows, 2).options.setConditionField(&amount());
    EXPECT_TRUE(value.getHighlightingItems().empty());
}

TEST_F(CrossTab, comesBackFromItsFile)
{
    RDCrossTabObject& grid = addSales();
    RDCrossTabDefinition& definition = grid.getDefinition();
    ASSERT_TRUE(definition.addSummarizedField({.field = &amount(), .crossTabAxis = 2}).succeeded());
    ASSERT_TRUE(definition.showSummaryLabels(true).succeeded());
    definition.getGroup(columns, 0).backgroundColour = 0x123456;
    definition.getGroup(rows, 1).options.setGroupSortLimits(3, false, true);
    grid.style.suppressEmpty.rows = grid.style.totalsFirst.columns = grid.style.suppressRowGrandTotals = true;
    grid.style.labelIndent = {300, 400};
    grid.style.lineStyles.setWidth(RDGridLine::cellsBottom, 40);
    grid.setRect({500, 200, 0, 0});
    // The process id keeps test runs that go on at the same time from writing to the same file.
    const KTString path = KTString::fromUtf8(testing::TempDir() + "cross-tab-" + std::to_string(getpid()) + ".rpt");
    RDReportObjectFormat format = grid.getObjectFormat();
    format.change().keepTogether = false;
    grid.setObjectFormat(format);
    ASSERT_TRUE(report.document.saveCopyAs(path).succeeded());
    {
        // The inner scope closes the loaded report before the same path is written again below.
        TestReport opened(path);
        auto& loaded = static_cast<RDCrossTabObject&>(*opened.definition.crossTabs[0]);
        EXPECT_EQ(loaded.style, grid.style);
        EXPECT_EQ(loaded.getRect(), grid.getRect());
        EXPECT_EQ(loaded.getName(), grid.getName());
        EXPECT_TRUE(loaded.fitsNames); // until somebody sizes it
        loaded.getDefinition().getBodyCell()->content[0].setSize({2000, 300});
        EXPECT_FALSE(loaded.fitsNames);
        // The size is put back because the rectangles of both grids are compared at the end of
        // this block.
        loaded.getDefinition().getBodyCell()->content[0].setSize(definition.getBodyCell()->content[0].getSize());
        EXPECT_EQ(loaded.getNSummarizedFields(), 2U);
        EXPECT_EQ(static_cast<RDSummaryFieldDefinition*>(loaded.getSummarizedField(1))->getCrossTab(), &loaded);
        EXPECT_EQ(loaded.getDefinition().getGroup(columns, 0).backgroundColour, 0x123456U);
        EXPECT_EQ(loaded.getRowGroups()[0]->getTopN(), 3);
        EXPECT_EQ(loaded.getDefinition().getBodyCell()->content[1].dump(), definition.getBodyCell()->content[1].dump());
        // One each for region, city and year; the grand totals have none.
        EXPECT_EQ(opened.fields().getFields(RDFieldKind::groupName).size(), 3U);
        auto rectsOf = [](const RDGridObject& one) {
            std::vector<TwipRect> rects;
            std::ranges::transform(one.getContainedObjects(), std::back_inserter(rects), &RDReportObject::getRect);
            return rects;
        };
        EXPECT_EQ(rectsOf(loaded), rectsOf(grid));
    }

    // Placeholders are removed when another summary remains.
    for (int i = 0; i < 2; ++i)
        ASSERT_TRUE(definition.addSummarizedField({.operation = RDSummaryOperation::placeholder}).succeeded());
    ASSERT_TRUE(report.document.saveCopyAs(path).succeeded());
    // The grid has four summaries when it is saved, and only the two real ones come back.
    EXPECT_EQ(TestReport(path).definition.crossTabs[0]->getNSummarizedFields(), 2U);
    std::remove(path.toUtf8().c_str());
}

TEST_F(CrossTab, survivesDamagedRecords)
{
    RDCrossTabObject& grid = addCrossTab(report, report.reportHeader(), {u"t.city"});
    TestArchive archive(report);
    ASSERT_TRUE(grid.store(archive.toWrite()).succeeded());
    // toRead() starts at the beginning of the stored record each time, so the same record can be
    // loaded again below.
    EXPECT_EQ(loadReportObject(archive.toRead(), report.reportFooter()).code(), codes::invalidTaggedRecord); // same id

    RDFieldHold<> name(grid.getRowGroups()[0]->getGroupNameField());
    RDFieldHold<> order(grid.getRowGroups()[0]->getSpecifiedOrderFormula());
    // Taking the grid off this list frees its id, so the record that was just refused can now be
    // loaded.
    std::erase(report.definition.crossTabs, &grid);
    ASSERT_TRUE(loadReportObject(archive.toRead(), report.reportFooter()).succeeded());
    // A damaged record may be refused or accepted. An accepted grid must at least get through a
    // layout, which visits the groups and cells that were read.
    loadDamaged(report, archive.getContent(), [&](KTRecordArchive& damaged) {
        if (auto loaded = loadReportObject(damaged, report.reportFooter()); loaded.succeeded())
            static_cast<RDGridObject&>(*loaded.take()).layout();
    });
}

} // namespace
