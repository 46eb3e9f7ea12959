#include "print/valuegrid/DSValueGridFilling.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "messages/maps.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/olap/DSOlapGridManager.h"
#include "print/records/DSRecordLayout.h"
#include "print/valuegrid/DSValueGridWriter.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "reportdef/format/HighlightingItem.h"
#include "reportdef/map/RDMapObject.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/reportobj/sections/RDArea.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "values/PFPeriodValue.h"
#include "values/RDFieldFormatInstance.h"

using Index = DSGridValueBase::Index;

// --- Writing

RDValueBytes makeGroupValue(const void* value, const RDGroupOptions& options)
{
    const RDValueType type = options.getConditionField()->getValueType();
    if (!value)
        return {};
    RDFieldFormatInstance unusedFormat;
    const PFPeriodValue period = makeDateTimeGroupValue(value, type, static_cast<std::uint16_t>(options.getCondition()),
        unusedFormat, options.useEndOfPeriod ? PFPeriodEnd::last : PFPeriodEnd::first);
    return copyValue(type, period.size > 0 ? period.parts.data() : value);
}

DSValueGridWriter::DSValueGridWriter(DSGridValueBase& grid)
    : m_grid(grid)
    , m_highlighting(grid.getAnalysisDefinition() ? grid.getAnalysisDefinition()->getHighlightingItems() : nullptr)
{
}

static RDValueType getValueType(const DSGridHeading& heading)
{
    return heading.field ? heading.field->getValueType() : RDValueType::string;
}

// A group of texts that has no value of its own is highlighted by its name.
static RDValueBytes getValueOrName(const DSGridHeading& heading)
{
    const bool takesName = heading.value.empty() && !heading.name.isEmpty() && isTextType(getValueType(heading));
    return takesName ? textToValueBytes(heading.name) : heading.value;
}

Index DSValueGridWriter::addGroup(const DSGridHeading& heading)
{
    const RDValueBytes value = getValueOrName(heading);
    const Index group = m_grid.addColumnValue(heading.field, getValueType(heading), toPointer(value));
    m_grid.setColumnLabel(group, heading.name);
    highlight(DSGridValueBase::whole, group, heading.field, toPointer(value));
    return group;
}

Index DSValueGridWriter::addSeries(const DSGridHeading& heading, std::size_t occurrence)
{
    const Index next = m_grid.getNRows();
    const std::string number = occurrence > 0 ? std::to_string(occurrence) : std::string();
    const Index series = heading.value.empty() && !heading.name.isEmpty()
        ? m_grid.addRowValue(heading.field, RDValueType::string, heading.name.c_str(), number + "named ")
        : m_grid.addRowValue(heading.field, getValueType(heading), toPointer(heading.value), number);
    if (series == next) {
        m_grid.setRowLabel(series, heading.name);
        highlight(series, DSGridValueBase::whole, heading.field, toPointer(getValueOrName(heading)));
    }
    return series;
}

Index DSValueGridWriter::findOrAddSeries(const DSGridHeading& heading, Index group)
{
    const Index series = addSeries(heading, 0);
    Use& use = m_uses[series];
    if (std::exchange(use.group, group) != group)
        use.count = 0;
    return use.count++ == 0 ? series : addSeries(heading, use.count - 1);
}

void DSValueGridWriter::setValue(
    Index series, Index group, const RDFieldDefinition& field, const void* value, std::uint16_t layer)
{
    if (!value)
        return;
    m_grid.setValueFromTyped(series, group, field.getValueType(), value, layer);
    highlight(series, group, &field, value);
}

// An item may name a summary by the field that it summarises, unless the chart also groups by that field.
static const RDFieldDefinition* findSummarisedAlias(
    const RDFieldDefinition& field, const RDAnalysisObjectDefinition& definition)
{
    const auto* summary = castTo<RDSummaryFieldDefinition>(&field);
    const RDFieldDefinition* summarised = summary ? summary->getSummarizedField() : nullptr;
    for (const RDGroupOptions* condition : definition.getValueGridDefinition()->getConditions()) {
        if (condition && condition->getConditionField() == summarised)
            return nullptr;
    }
    return summarised;
}

void DSValueGridWriter::highlight(Index series, Index group, const RDFieldDefinition* field, const void* value)
{
    if (!m_highlighting || !field)
        return;
    const RDFieldDefinition* summarised = findSummarisedAlias(*field, *m_grid.getAnalysisDefinition());
    for (std::uint16_t priority = 1; const auto& item : m_highlighting->items) {
        const RDFieldDefinition* tested = summarised && item->field.get() == summarised ? summarised : field;
        const DSGridColour colour {item->getColour(tested, value, field->getValueType()), priority++};
        if (item->isActive && colour.isSet())
            return m_grid.setCellColour(series, group, colour);
    }
}

// --- From groups

// In a series, the further value fields are layers. Without one, each value field is a series.
static KTCode writeTotals(DSValueGridWriter& writer, const RDStandardValueGridDefinition& definition,
    const DSChartedGroup& source, Index group, std::optional<Index> series)
{
    for (std::uint16_t i = 0; i < definition.getNValueFields(); ++i) {
        const RDFieldDefinition* field = definition.getValueField(i);
        if (!field)
            return KTRStoreError(codes::notSupported);
        writer.setValue(series.value_or(i), group, *field, toPointer(TRY(source.getTotal(*field))), series ? i : 0);
    }
    return success;
}

namespace {

// Orders the series of all groups as each group orders its own.
class SeriesOrder {
public:
    SeriesOrder(const RDGroupOptions& options, KTCase letterCase)
        : m_options(options)
        , m_ranges(options.getSortDirection() == vxSpecifiedOrder ? options.getValueRanges() : nullptr)
        , m_letterCase(letterCase)
    {
    }

    bool operator()(const DSGridHeading& a, const DSGridHeading& b) const
    {
        if (const std::size_t placeOfA = getPlace(a), placeOfB = getPlace(b); placeOfA != placeOfB)
            return placeOfA < placeOfB;
        const int order = compareValues(toPointer(a.value), toPointer(b.value), getValueType(a), m_letterCase);
        return m_options.getSortDirection() == vxDescendingOrder ? order > 0 : order < 0;
    }

private:
    // The groups with names come first, then "Others", and then those of single values.
    std::size_t getPlace(const DSGridHeading& heading) const
    {
        if (!m_ranges)
            return 0;
        if (!heading.value.empty())
            return m_ranges->ranges.size() + 1;
        auto named = std::ranges::find(m_ranges->ranges, heading.name, &RDValueRange::name);
        return static_cast<std::size_t>(named - m_ranges->ranges.begin());
    }

    const RDGroupOptions& m_options;
    const RDValueRangeList* m_ranges;
    KTCase m_letterCase;
};

} // namespace

// Series that are sorted by totals have another order in each group.
void DSValueGridWriter::addSeriesInOrder(
    std::span<const DSGridHeading> headings, const RDGroupOptions& options, KTCase letterCase)
{
    if (keepsArrivalOrder(options) || options.usesGroupSorting())
        return;
    const std::set<DSGridHeading, SeriesOrder> series(
        headings.begin(), headings.end(), SeriesOrder(options, letterCase));
    for (const DSGridHeading& heading : series)
        addSeries(heading, 0);
}

static KTCode addSeriesInOrder(DSValueGridWriter& writer, const RDStandardValueGridDefinition& definition,
    const DSChartedGroup& whole, KTCase letterCase)
{
    const RDGroupOptions& options = *definition.getGroupOptions(1);
    const auto* details = castTo<RDDetailValueGridDefinition>(&definition);
    if (details && !details->conditionSorting[1].empty())
        return success;
    std::vector<DSGridHeading> series;
    TRY(whole.forEachChild([&](const DSChartedGroup& outer) {
        return outer.forEachChild([&](const DSChartedGroup& inner) {
            series.push_back(TRY(inner.getHeading(options.getConditionField())));
            return success;
        });
    }));
    writer.addSeriesInOrder(series, options, letterCase);
    return success;
}

KTCode fillFromGroups(DSValueGridWriter& writer, const RDStandardValueGridDefinition& definition,
    const DSChartedGroup& whole, KTCase letterCase)
{
    std::size_t conditionCount = definition.getConditionCount();
    // If there are no groups inside the chart's own one, it shows the totals of its own.
    const bool isWithoutGroups = conditionCount == 0 && definition.getKind() == RDValueGridKind::group;
    const bool keepsGrandTotal = definition.showsTotals || isWithoutGroups;
    if (conditionCount == 0 && !keepsGrandTotal)
        return success;
    for (std::uint16_t i = 0; conditionCount < 2 && i < definition.getNValueFields(); ++i)
        writer.getGrid().setRowLabel(i, definition.getValueName(i));
    if (keepsGrandTotal)
        TRY(writeTotals(writer, definition, whole, writer.addGroup({}), std::nullopt));
    if (conditionCount == 0)
        return success;
    if (conditionCount > 1)
        TRY(addSeriesInOrder(writer, definition, whole, letterCase));

    return whole.forEachChild([&](const DSChartedGroup& outer) {
        Index group = writer.addGroup(TRY(outer.getHeading(definition.getConditionField(0))));
        if (conditionCount == 1)
            return writeTotals(writer, definition, outer, group, std::nullopt);
        return outer.forEachChild([&](const DSChartedGroup& inner) {
            Index series = writer.findOrAddSeries(TRY(inner.getHeading(definition.getConditionField(1))), group);
            return writeTotals(writer, definition, inner, group, series);
        });
    });
}

namespace {

class ReportGroup final : public DSChartedGroup {
public:
    explicit ReportGroup(const DSGroupNodeRef& node)
        : m_node(node)
    {
    }

    KTCode forEachChild(const Visit& visit) const override
    {
        const std::uint32_t count = std::min(m_node.getChildCount(), DSValueGridWriter::maxGroups);
        for (std::uint32_t i = 0; i < count; ++i)
            TRY(visit(ReportGroup(TRY(m_node.getChild(i)))));
        return success;
    }
    KTResult<DSGridHeading> getHeading(RDFieldDefinition* conditionField) const override
    {
        DSGridHeading heading {conditionField};
        heading.value = TRY(m_node.getGroupValue());
        heading.name = TRY(m_node.getGroupName());
        return heading;
    }
    KTResult<RDValueBytes> getTotal(const RDFieldDefinition& total) const override
    {
        return m_node.getGroupFieldValue(total);
    }

private:
    DSGroupNodeRef m_node;
};

} // namespace

// --- By the kind of the definition

static bool hasPercentages(const RDValueGridDefinitionBase& definition)
{
    const auto* groups = castTo<RDGroupValueGridDefinition>(&definition);
    for (std::uint16_t i = 0; groups && i < groups->getNValueFields(); ++i) {
        const auto* summary = castTo<RDSummaryFieldDefinition>(groups->getValueField(i));
        if (summary && summary->isPercentage())
            return true;
    }
    return false;
}

// A report that needs one pass only may not have read the end of the group, nor that of an outer one whose total is the
// whole of a percentage.
static KTResult<std::optional<DSGroupNodeRef>> getCompleteGroup(
    DSDataContext& context, const RDValueGridDefinitionBase& definition)
{
    const std::uint16_t level = definition.getGroupLevel();
    std::optional<DSGroupNodeRef> group = TRY(context.getGroupNode(level));
    if (!group)
        return group;
    DSDataSource& reader = context.getDataSource()->getReader();
    TRY(reader.readUntilGroupIsComplete(
        hasPercentages(definition) ? 0 : level, group->getFirstRecordNumber(), reader.getStatusSink()));
    return context.getGroupNode(level);
}

static KTCode fill(DSGridValueBase& grid, DSDataContext& context, KTRef<DSDataContext>& lastWalk)
{
    RDValueGridDefinitionBase* definition =
        grid.getReportObject() ? grid.getReportObject()->getValueGridDefinition() : nullptr;
    if (!definition)
        return KTRStoreError(codes::notSupported);
    if (const auto* olap = castTo<RDOlapValueGridDefinition>(definition))
        return computeOlapValueGrid(grid, *olap, context);
    DSValueGridWriter writer(grid);
    if (const auto* crossTab = castTo<RDCrossTabValueGridDefinition>(definition))
        return fillValueGridFromCrossTab(writer, *crossTab, context);
    std::optional<DSGroupNodeRef> group = TRY(getCompleteGroup(context, *definition));
    if (!group)
        return success;
    if (const auto* detail = castTo<RDDetailValueGridDefinition>(definition))
        return fillFromRecords(writer, *detail, context, *group, lastWalk);
    return fillFromGroups(writer, static_cast<RDStandardValueGridDefinition&>(*definition), ReportGroup(*group),
        context.getDataSource()->getDefinitionInterface().getDefinition().getStringCompare());
}

// --- Names

using PlacesInReport = decltype(DSGridValueBase::placesInReport);

// Returns the places of the grid's names, after those that are new. A group in original order may have a name twice.
static PlacesInReport findPlaces(const DSGridValueBase& grid, DSValueGridRun& run)
{
    using enum DSGridValueBase::Axis;
    PlacesInReport all;
    for (const DSGridValueBase::Axis axis : {rows, columns}) {
        DSValueGridRun::Places& known = run.names[static_cast<std::size_t>(axis)];
        std::unordered_map<std::u16string, std::size_t> uses;
        for (Index i = 0; i < (axis == rows ? grid.getNRows() : grid.getNColumns()); ++i) {
            std::u16string name = (axis == rows ? grid.getRowLabel(i) : grid.getColumnLabel(i)).string();
            name.append(uses[name]++, u'\0');
            all[static_cast<std::size_t>(axis)].push_back(
                known.try_emplace(std::move(name), static_cast<Index>(known.size())).first->second);
        }
    }
    return all;
}

void beginNames(DSValueGridRun& run, const DSGridValueBase& overview) { findPlaces(overview, run); }

static bool hasNames(const RDValueGridDefinitionBase* values)
{
    const auto* details = castTo<RDDetailValueGridDefinition>(values);
    return values && !castTo<RDOlapValueGridDefinition>(values) && !(details && details->isForEachRecord());
}

RDAnalysisObject* findOverview(const RDAnalysisObject& ofGroups)
{
    const auto getNames = [](const RDAnalysisObject& object) -> const RDFieldDefinition* {
        const RDValueGridDefinitionBase* values = object.getValueGridDefinition();
        const RDGroupOptions* names = hasNames(values) ? values->getConditions()[0] : nullptr;
        return names && !isA<RDMapObject>(object) ? names->getConditionField() : nullptr;
    };
    const RDFieldDefinition* const names = getNames(ofGroups);
    if (!names || ofGroups.getValueGridDefinition()->getGroupLevel() == 0)
        return nullptr;
    const RDArea& header = ofGroups.getReport()->getReportAreaPair()->getHeaderArea();
    for (const auto& section : header.getSections()) {
        for (const auto& object : section->getObjects()) {
            auto* overview = castTo<RDAnalysisObject>(object.get());
            if (overview && !header.isSuppressed() && getNames(*overview) == names)
                return overview;
        }
    }
    return nullptr;
}

static bool hasNamesInGroups(const DSGridValueBase& grid)
{
    const RDValueGridDefinitionBase* values =
        grid.getReportObject() ? grid.getReportObject()->getValueGridDefinition() : nullptr;
    return hasNames(values) && values->getGroupLevel() > 0 && !grid.isMapGrid();
}

// Pages that are asked for out of their order have passed over some groups.
static KTCode addEarlierNames(
    const DSGridValueBase& grid, const DSGroupNodeRef& own, DSValueGridRun& run, DSDataSource& reader)
{
    const std::uint16_t level = own.getLevel();
    const KTRef<DSDataContext> context = DSDataContext::create(reader);
    for (; run.namedGroups < own.getIndexInLevel(); ++run.namedGroups) {
        DSTotaller* const totals = reader.getData().totaller.get();
        if (!totals || reader.isCancelled()) // A cancel while a group is read discards the totals.
            return success;
        const DSGroupNodeRef group(*totals, level, run.namedGroups);
        if (!TRY(reader.isGroupShown(group)))
            continue;
        DSRecordPosition start;
        start.current = {.recordNumber = group.getFirstRecordNumber(), .isGroupStart = true, .groupStartLevel = level};
        TRY(context->moveToKeepingVariables(start));
        DSChartValueGrid earlier(grid.getReportObject());
        TRY(fill(earlier, *context, run.lastWalk));
        findPlaces(earlier, run);
    }
    return success;
}

static KTCode prepareNames(const DSGridValueBase& grid, DSDataContext& context, DSValueGridRun& run)
{
    const std::optional<DSGroupNodeRef> group = hasNamesInGroups(grid)
        ? TRY(context.getGroupNode(grid.getReportObject()->getValueGridDefinition()->getGroupLevel()))
        : std::nullopt;
    if (!group)
        return success;
    if (group->getIndexInLevel() > run.namedGroups)
        TRY(addEarlierNames(grid, *group, run, context.getDataSource()->getReader()));
    run.namedGroups = std::max(run.namedGroups, group->getIndexInLevel() + 1);
    return success;
}

static KTCode describeFailure(KTCode code)
{
    return code.failed() && code != codes::userCancelled ? KTRStoreError(codes::fillingValueGrid, code) : code;
}

KTCode fillValueGrid(DSGridValueBase& grid, DSDataContext& context, DSValueGridRun& run)
{
    grid.clear();
    TRY(describeFailure(prepareNames(grid, context, run)));
    TRY(describeFailure(fill(grid, context, run.lastWalk)));
    if (hasNamesInGroups(grid))
        grid.placesInReport = findPlaces(grid, run);
    return success;
}

KTCode placeNames(DSGridValueBase& grid, DSDataContext& context, DSValueGridRun& run)
{
    if (!hasNamesInGroups(grid) || !grid.placesInReport[0].empty())
        return success;
    TRY(describeFailure(prepareNames(grid, context, run)));
    grid.placesInReport = findPlaces(grid, run);
    return success;
}

KTResult<DSGridKey> makeGridKey(DSDataContext& context, RDAnalysisObject& object)
{
    const RDValueGridDefinitionBase* definition = object.getValueGridDefinition();
    if (!definition || !context.getDataSource())
        return KTRStoreError(codes::notSupported);
    const std::uint16_t level = definition->getGroupLevel();
    std::optional<DSGroupNodeRef> group = TRY(context.getGroupNode(level));
    return DSGridKey {group ? group->getFirstRecordNumber() : 0, level, &object, context.getDataSource()};
}
