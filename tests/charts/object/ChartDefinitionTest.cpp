/*
 * Checks how a chart's definition behaves inside a report: which data a chart type accepts, how a
 * style is stored and loaded, and how highlighting, sample data and position follow the report.
 * The fixture supplies a report with two formula fields, and addChart() places a chart on them
 * with one condition and one summary. store() returns only the bytes of the style's record; the
 * graph goes to a separate stream in the report's document. load() must therefore use the same
 * report that the style was stored with.
 */
#include "charts/object/RDChartObject.h"
#include "charts/valuegrid/DSValueGrids.h"
#include "ktlib/archive/KTZCompressor.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "messages/ktlib.h"
#include "platform/files/Access.h"
#include "reportdef/TestReport.h"
#include "reportdef/reportobj/RDReportObjectRecords.h"

class ChartDefinition : public testing::Test {
protected:
    ChartDefinition() { registerChartObject(); }

    RDChartObject& addChart(RDSection& section, RDChartSubtype type = RDChartSubtype::sideBySideBar)
    {
        // One condition and one summary make a shape of one group and one value. Tests that need
        // more values add summaries to this grid definition afterwards.
        auto values = std::make_unique<RDDetailValueGridDefinition>(report);
        values->addCondition(RDGroupOptions(&name));
        values->addSummary({.field = &amount});
        auto definition = RDChartDefinition::create(report, std::move(values), type);
        return report.definition.insertObject(
            std::make_unique<RDChartObject>(section, definition), section, {300, 200, 3300, 2200});
    }
    static RDChartStyle& styleOf(RDReportObject& chart)
    {
        return static_cast<RDChartObject&>(chart).getChartDefinition()->getStyle();
    }
    // The cast holds because addChart() gives its charts this kind of grid definition.
    static RDDetailValueGridDefinition& valuesOf(RDChartObject& chart)
    {
        return static_cast<RDDetailValueGridDefinition&>(*chart.getValueGridDefinition());
    }
    std::vector<std::byte> store(const RDChartStyle& style)
    {
        TestArchive archive(report);
        EXPECT_EQ(style.store(archive.toWrite()), success);
        return archive.getContent();
    }
    std::shared_ptr<RDChartStyle> load(std::span<const std::byte> bytes)
    {
        // The record is read with the fixture's report, where the graph's stream and the
        // highlighted fields are found.
        TestArchive stored(report, bytes);
        return RDChartStyle::loadNew(stored.archive, report).take();
    }
    // Replaces the style's highlighting with one item for each field. The same field may be given
    // more than once.
    static void highlight(RDChartStyle& style, std::vector<RDFieldDefinition*> fields)
    {
        ChartHighlightingList list;
        for (RDFieldDefinition* field : fields) {
            ChartHighlightingItem& item = *list.items.emplace_back(std::make_unique<ChartHighlightingItem>());
            item.field.set(field);
            item.value1 = *HighlightingValue::create(field->getValueType());
            // The colour doubles as the item's name in listItems(). The item is already in the
            // list here, so the first one gets 1.
            item.colour = static_cast<std::uint32_t>(list.items.size());
        }
        style.copyHighlightingItems(&list);
    }
    // Returns the colour of each item, with a minus for an inactive one.
    static std::string listItems(const RDChartStyle& style)
    {
        std::string text;
        for (const auto& item : style.getHighlightingItems()->items)
            text += (item->isActive ? " " : " -") + std::to_string(item->colour);
        return text;
    }

    // Declared first, because the fields below are made in this report and must be gone before it
    // is destroyed.
    TestReport report;
    RDFieldHold<> nameHold {&report.formula(u"name", u"WhileReadingRecords; 'a'")};
    RDFieldHold<> amountHold {&report.formula(u"amount", u"WhileReadingRecords; 1")};
    RDFieldUse<> nameUse {nameHold.get()}, amountUse {amountHold.get()};
    RDFieldDefinition& name = *nameHold;
    RDFieldDefinition& amount = *amountHold;
};

TEST(ChartOptions, typesFitShapesOfData)
{
    using enum RDChartSubtype;
    using enum RDChartOptions::DataMode;
    struct {
        RDChartSubtype type;
        std::size_t groups, values;
        bool fits;
        // Cases that leave out the mode are tested as grouped data.
        RDChartOptions::DataMode mode = grouped;
    } const cases[] = {{sideBySideBar, 2, 1, true}, {sideBySideBar, 2, 2, false}, {none, 2, 2, true}, {pie, 1, 1, true},
        {pie, 1, 2, false}, {pie, 0, 3, true}, {pie, 0, 3, false, forEachRecord}, {multipleDoughnut, 1, 1, false},
        {multiplePie, 0, 2, false}, {multiplePie, 2, 1, true}, {riser, 1, 1, false}, {scatter, 1, 2, true},
        {bubble, 1, 2, false}, {highLowOpenClose, 1, 4, true}, {dateBars, 1, 2, false},
        {dateBars, 0, 2, true, forEachRecord}, {funnel, 2, 1, false}};
    // The mode can decide on its own: a pie with no group and three values fits grouped data, but
    // not data taken for each record.
    for (const auto& [type, groups, values, fits, mode] : cases) {
        RDChartOptions options;
        options.setType(type);
        EXPECT_EQ(options.fitsDataShape({groups, values, mode}), fits)
            << static_cast<int>(type) << " " << groups << values;
    }
}

TEST(ChartOptions, oldTypesAreConverted)
{
    EXPECT_EQ(convertOldGraphType(161).take(), (DSChartType {RDChartKind::surface3D, RDChartSubtype::surface}));
    // An old number without a counterpart gives an error code, not some default type.
    EXPECT_EQ(convertOldGraphType(7).code(), codes::notSupported);
}

TEST_F(ChartDefinition, aStyleLoadsBackEqualAndStoringLeavesItUnchanged)
{
    RDChartObject& chart = addChart(report.reportHeader(), RDChartSubtype::deepPie);
    RDChartStyle& style = styleOf(chart);
    style.options.title(RDChartTitle::title).text = u"Percentage of Sum of amount";
    // The false marks the footnote as typed in, not as a default text.
    style.options.title(RDChartTitle::footnote) = {u"Percentage of typed", false};
    style.options.namedValues[u"US"] = u"United States";
    style.options.setPieSize(vxSmallPieSize);
    style.options.seriesAxis = {.minimum = -1.5, .autoRange = false, .divisionCount = 9};
    style.options.hasDepthEffect = true;
    style.applyToGraph();
    // Items 1 and 3 use the plain amount field, which the chart shows only through its summary, so
    // they turn inactive. Item 2 is the condition field and item 4 the summary itself, so both
    // stay active.
    highlight(style, {&amount, &name, &amount, valuesOf(chart).getValueField(0)});
    style.refreshHighlighting(valuesOf(chart));
    // Copied after applyToGraph() and refreshHighlighting(), so that only changes made by storing
    // can show up in the comparison.
    const RDChartOptions before = style.options;

    const std::shared_ptr<RDChartStyle> loaded = load(store(style));
    EXPECT_TRUE(style.options == before);
    EXPECT_TRUE(loaded->options == before) << loaded->dump().toUtf8() << style.dump().toUtf8();
    EXPECT_EQ(listItems(*loaded), " -1 2 -3 4");
    // The dump leaves the words "Percentage of" out of the title, while the options keep the full
    // text, as the comparison with the earlier copy shows.
    EXPECT_NE(style.dump().toUtf8().find("title \" Sum of amount\""), std::string::npos);
    // The outcome of each load is dropped, so a damaged record may be refused or accepted here.
    loadDamaged(report, store(style), [&](KTRecordArchive& archive) { (void)RDChartStyle::loadNew(archive, report); });
}

TEST_F(ChartDefinition, aRecordMayEndAfterTheGraph)
{
    // Offset of the 32-bit length in the record's header.
    constexpr std::size_t lengthAt = 6;
    RDChartStyle& style = styleOf(addChart(report.reportHeader(), RDChartSubtype::pie));
    // This and the division count are set to values that must not come back from the shortened
    // record.
    style.options.setPieSize(vxMinimumPieSize);
    style.options.dataAxis.divisionCount = 0;
    std::vector<std::byte> bytes = store(style);
    // Each of the two font faces takes 4 bytes plus 2 for each character, so a face of five
    // letters makes 28 bytes in all.
    const std::size_t faces = 2 * (4 + 2 * style.options.font(RDChartFont::seriesTitle).face.size());
    // The sizes of the groups behind the graph, 166 bytes without the faces. A change to what the
    // style stores after its graph must be repeated here, or the cut falls in the wrong place.
    const std::size_t laterGroups = 22 + faces + 20 + 6 + 46 + 16 + 2 + 16 + 2 + 16 + 2 + 4 + 4 + 4 + 6;
    bytes.resize(bytes.size() - laterGroups);
    // The length excludes the header. It must shrink with the data, or the record would claim more
    // bytes than it has.
    const auto length = static_cast<std::uint32_t>(bytes.size() - KTRecordArchive::headerSize);
    std::memcpy(&bytes[lengthAt], &length, sizeof length);

    const RDChartOptions loaded = load(bytes)->options;
    EXPECT_EQ(loaded.title(RDChartTitle::title).text, style.options.title(RDChartTitle::title).text);
    // The title's text survives the cut, but it now counts as typed in.
    EXPECT_FALSE(loaded.title(RDChartTitle::title).isDefault);
    EXPECT_TRUE(loaded.dataAxis.autoScale);
    EXPECT_EQ(loaded.dataAxis.divisionCount, 1U);
    EXPECT_EQ(loaded.pieSize, vxLargePieSize);
}

TEST_F(ChartDefinition, anUnreadableGraphIsKeptUntilTheStyleChanges)
{
    using namespace plat::access;
    const std::string foreign = "the look of another engine";
    // Unpacks the stream with the highest number handed out so far, which is where the latest
    // graph was written.
    auto readLastGraph = [&] {
        const auto stream = report.document.openStream(report.document.nextStreamID - 1, exclusive, u"CHART");
        KTMemFile content;
        std::uint64_t length = 0;
        EXPECT_EQ(KTZCompressor().decompress(
                      *stream, 0, stream->getLength(), content, length, report.document.getEncryptionKey()),
            success);
        return std::string(reinterpret_cast<const char*>(content.getContent().data()), length);
    };
    const std::vector<std::byte> bytes = store(styleOf(addChart(report.reportHeader(), RDChartSubtype::doughnut)));
    {
        // Overwrites the graph just stored with text that the chart engine can't read. The block
        // closes the exclusive stream before load() needs it.
        KTMemFile content;
        std::uint32_t length = 0;
        const auto stream =
            report.document.openStream(report.document.nextStreamID - 1, create | readWrite | exclusive, u"CHART");
        ASSERT_EQ(content.write(foreign.data(), foreign.size()), success);
        ASSERT_EQ(KTZCompressor().compress(&content, 0, foreign.size(), *stream, length), success);
    }

    const std::shared_ptr<RDChartStyle> loaded = load(bytes);
    // The kind is still right although the graph was unreadable.
    EXPECT_EQ(loaded->getChartInterface()->setGraph(loaded->getGraph())->getChartType().kind, RDChartKind::doughnut);
    // Applying titles does not count as a change of style, so the next store() writes the foreign
    // text back untouched. applyToGraph() does count, and from then on the style's own graph is
    // written.
    loaded->applyTitles();
    store(*loaded);
    EXPECT_EQ(readLastGraph(), foreign);
    loaded->applyToGraph();
    store(*loaded);
    EXPECT_NE(readLastGraph(), foreign);
}

TEST_F(ChartDefinition, highlightingFollowsTheFields)
{
    RDChartObject& chart = addChart(report.reportHeader());
    RDDetailValueGridDefinition& values = valuesOf(chart);
    highlight(styleOf(chart), {&name, values.getValueField(0), &amount});
    chart.definitionChanged();
    // The plain amount field is not in the chart while it is grouped, so item 3 is inactive.
    EXPECT_EQ(listItems(styleOf(chart)), " 1 2 -3");
    values.setForEachRecord(true);
    chart.definitionChanged();
    // Without grouping, the condition drops out and the plain field comes in. Item 3 returns
    // because inactive items are kept in the list.
    EXPECT_EQ(listItems(styleOf(chart)), " -1 2 3");
    values.removeValueField(0);
    values.addSummary({.field = &amount, .operation = RDSummaryOperation::maximum});
    chart.definitionChanged();
    // Item 2 is gone, not just inactive, because its value field was removed from the definition.
    EXPECT_EQ(listItems(styleOf(chart)), " -1 3");
}

TEST_F(ChartDefinition, sampleDataHasTheShapeOfTheFields)
{
    RDChartObject& chart = addChart(report.reportHeader(), RDChartSubtype::bubble);
    EXPECT_EQ(chart.getValueGrid()->getNRows(), 1);
    valuesOf(chart).addSummary({.field = &amount, .operation = RDSummaryOperation::maximum});
    chart.definitionChanged();
    // The window below ends at index 2, inclusive, so this cell at index 3 lies outside it: the
    // sample grid is larger than the part shown.
    EXPECT_EQ(chart.getValueGrid()->getToolTip(3, 2), u"2002: WA : 600");
    EXPECT_EQ(chart.getDataWindow(), (DSChartWindow {0, 0, 2, 2}));
}

TEST_F(ChartDefinition, aLoadedChartLeavesThePageHeader)
{
    RDChartObject& chart = addChart(report.pageHeader());
    // Finishing the load moves the chart to the report header. It goes to the top, from 200 to 0,
    // keeps its size and its left edge, and the section is 2000 high afterwards to hold it.
    ASSERT_EQ(chart.finishLoading(), success);
    EXPECT_EQ(chart.getSection(), &report.reportHeader());
    EXPECT_EQ(chart.getRect(), (TwipRect {300, 0, 3300, 2000}));
    EXPECT_EQ(report.reportHeader().getHeight(), 2000);
}

TEST_F(ChartDefinition, aChartLoadsWithoutADefinition)
{
    RDChartObject& chart = addChart(report.reportHeader());
    // The order matters: the second pass takes the definition away from the same chart for good.
    for (bool hasDefinition : {true, false}) {
        if (!hasDefinition)
            chart.setDefinition(nullptr);
        TestArchive archive(report);
        ASSERT_EQ(chart.store(archive.toWrite()), success);
        const std::unique_ptr<RDReportObject> loaded = loadReportObject(archive.toRead(), report.reportHeader()).take();
        EXPECT_EQ(loaded->finishLoading(), success);
        EXPECT_EQ(loaded->dump().toUtf8(), chart.dump().toUtf8());
    }
}
