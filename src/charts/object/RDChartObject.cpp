/*
 * Places a chart in a report section and acts as its chart source, with sample numbers made from
 * the shape of its value grid. Each change of the definition passes through definitionChanged,
 * which first brings the style in step and then rebuilds the sample grid. Loading has two stages:
 * loadComponents reads the definition, and finishLoading, once the section and the report are
 * known, moves the chart out of a page area, upgrades old settings and brings the graph up to
 * date. A chart may lack a definition, so the steps of loading, storing and dumping allow for
 * null.
 */
#include "charts/object/RDChartObject.h"

#include "charts/valuegrid/DSValueGrids.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/chartdefinition.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/RDReportObjectRecords.h"
#include "reportdef/reportobj/sections/RDArea.h"
#include "reportdef/reportobj/sections/RDSection.h"

void registerChartObject()
{
    // The maker returns an empty chart without a section; its contents come from the record, and
    // finishLoading completes it.
    registerReportObjectMaker(
        RecordType::chartObject, []() -> std::unique_ptr<RDReportObject> { return std::make_unique<RDChartObject>(); });
}

RDChartObject::RDChartObject() = default;

RDChartObject::RDChartObject(RDSection& section, std::shared_ptr<RDChartDefinition> definition)
    : RDAnalysisObject(&section)
{
    setDefinition(std::move(definition));
    setAreaPair(&section.getAreaPair());
    definitionChanged();
}

RDChartObject::~RDChartObject() = default;

KTString RDChartObject::getDefaultToolTip() const { return KTString::fromStringTable(codes::chartToolTip); }

void RDChartObject::definitionChanged()
{
    if (RDChartDefinition* definition = getChartDefinition())
        definition->followValueGrid();
    rebuildSampleData();
}

KTCode RDChartObject::setSection(RDSection* section)
{
    const RDAreaPair* before = getAreaPair();
    TRY(RDAnalysisObject::setSection(section));
    // The first time an area pair is set there is nothing to follow yet: the constructor and
    // finishLoading call definitionChanged themselves. After that, only a move to another pair
    // matters, not one within the same pair.
    if (before && getAreaPair() != before)
        definitionChanged();
    return success;
}

// --- Sample data

void RDChartObject::rebuildSampleData()
{
    static constexpr KTCode series[] = {
        codes::sampleSeries1, codes::sampleSeries2, codes::sampleSeries3, codes::sampleSeries4};
    static constexpr KTCode groups[] = {codes::sampleGroup1, codes::sampleGroup2, codes::sampleGroup3};
    const RDValueGridDefinitionBase* values = getValueGridDefinition();
    m_sampleGrid = values ? std::make_unique<DSChartValueGrid>(this) : nullptr;
    if (!values)
        return;
    const auto* details = castTo<RDDetailValueGridDefinition>(values);
    // Sample series appear for a second condition or for several values, but not for totals, which
    // form one series.
    const bool hasSeries = (values->getConditionCount() > 1 || (details && details->getNValueFields() > 1))
        && !(details && details->showsTotals);
    for (std::int32_t row = 0; row < (hasSeries ? std::ssize(series) : 1); ++row) {
        m_sampleGrid->setRowLabel(row, KTString::fromStringTable(series[row]));
        for (std::int32_t column = 0; column < std::ssize(groups); ++column) {
            m_sampleGrid->setColumnLabel(column, KTString::fromStringTable(groups[column]));
            // The first row gets 100, 200 and 300 and each further row starts 100 higher, so the
            // fourth has 400, 500 and 600.
            m_sampleGrid->addNumber(row, column, (row + column + 1) * 100.0);
        }
    }
}

bool RDChartObject::isSingleSeries() { return getValueGridDefinition() && getValueGridDefinition()->isSingleSeries(); }

DSChartWindow RDChartObject::getDataWindow()
{
    if (!m_sampleGrid)
        return {};
    // Both ends are inclusive and count from 0: four series of three groups give last row 3 and
    // last column 2.
    DSChartWindow window {.lastRow = m_sampleGrid->getNRows() - 1, .lastColumn = m_sampleGrid->getNColumns() - 1};
    const RDChartOptions& options = getOptions();
    // One pie can show only one number per series, so it takes the first column. With the full
    // sample its slices are 100, 200, 300 and 400.
    if (options.isSinglePie() && !isSingleSeries())
        window.lastColumn = 0;
    else if (options.kind == RDChartKind::scatter || options.kind == RDChartKind::dateBars)
        window.lastRow = 1;
    else if (options.kind == RDChartKind::bubble)
        window.lastRow = 2;
    return window;
}

// --- Loading

// The page has no values of its own, so the chart moves to the header or footer of the report.
KTCode RDChartObject::leavePageArea()
{
    RDAreaPair* pair = getReport()->getReportAreaPair();
    if (!pair)
        return KTRStoreError(codes::notSupported);
    RDSection& from = *getSection();
    // The chart goes into the last section of that area.
    RDSection& to = *pair->getArea(from.isHeader() ? RDAreaSide::header : RDAreaSide::footer).getSections().back();
    // The horizontal position is read before the move and restored after it, while the chart
    // starts at the top of its new section. The section therefore needs at least the chart's own
    // height, and one that is already taller keeps its height.
    const Twips left = getPosition().x;
    to.addObject(from.removeObject(*this));
    setPosition({left, 0});
    to.setHeightValue(std::max(to.getHeight(), getHeight()));
    return success;
}

KTCode RDChartObject::finishLoading()
{
    if (!getSection() || !getReport())
        return KTRStoreError(codes::notSupported);
    // The move comes before the base class finishes loading, so that the rest of the work sees the
    // final section.
    if (getSection()->getAreaPair().getKind() == RDAreaPairKind::page)
        TRY(leavePageArea());
    TRY(RDAnalysisObject::finishLoading());
    RDChartDefinition* definition = getChartDefinition();
    if (!definition)
        return success;
    // The upgrade may turn a grouped pie into one of totals, so it must precede definitionChanged,
    // which derives titles, arrangement and sample data from the grid.
    definition->upgradeAfterLoad();
    definitionChanged();

    // Version 7 gave each bar of a single series its own colour, without storing that.
    RDChartStyle& style = definition->getStyle();
    const bool hasRisers = style.options.kind == RDChartKind::bar || style.options.isThreeD();
    if (RDReportDocument::of(getReport()->getDocument())->getVersion().major == 7 && hasRisers && isSingleSeries())
        style.getChartInterface()->setGraph(style.getGraph())->colourByGroup();
    style.applyPendingChanges(*this);
    return success;
}

// --- Records

KTRecordLayout RDChartObject::layout()
{
    static constexpr KTRecordField fields[] = {
        baseRecord<RDChartObject, RDAnalysisObject>("analysis"),
        stored<&RDChartObject::m_chartSize>("chartSize"),
    };
    return objectLayout(RecordType::chartObject, 2, fields, RecordType::endOfChartObject);
}

KTCode RDChartObject::storeComponents(KTRecordArchive& archive) const
{
    TRY(RDAnalysisObject::storeComponents(archive));
    // Without a definition nothing is written here, which loadComponents accepts.
    return getDefinition() ? getDefinition()->store(archive) : success;
}

KTCode RDChartObject::loadComponents(KTRecordArchive& archive)
{
    TRY(RDAnalysisObject::loadComponents(archive));
    RDReportDefinition* report = getReport();
    if (!report)
        return KTRStoreError(codes::notSupported);
    // The definition starts without a grid, so a grid found after loading shows that its record
    // was at least begun.
    auto definition = std::make_shared<RDChartDefinition>(*report, nullptr, std::make_shared<RDChartStyle>(*report));
    const KTCode code = definition->load(archive);
    if (code.succeeded())
        setDefinition(std::move(definition));
    else if (code != codes::recordNotFound || definition->getValueGridDefinition())
        return code;
    return success;
}

void RDChartObject::dumpComponents(KTString& out) const
{
    RDAnalysisObject::dumpComponents(out);
    if (getDefinition())
        out += getDefinition()->dump();
}
