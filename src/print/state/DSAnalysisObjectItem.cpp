/*
 * Finds out which charts and maps need new values, and writes their settings to an archive. For
 * the comparison, each object with a value grid is described by an item, and the items of the last
 * check stay in the snapshot. An object whose item differs, or whose fields have other values,
 * loses its computed instances. Storing doesn't use these items but walks the value grid itself,
 * sharing just the description of value fields.
 */
#include "print/state/DSAnalysisObjectItem.h"

#include "print/state/DSReportComparison.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/report/RDObjectPath.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

std::vector<RDAnalysisObject*> collectAnalysisObjects(const DSReportDefinitionInterface& run)
{
    std::vector<RDAnalysisObject*> objects;
    for (RDReportObject* object : getObjectsOf(run.getSections())) {
        // Objects without a value grid are left out here, because DSAnalysisObjectItem::of and the
        // writer dereference the grid unchecked.
        if (auto* analysis = castTo<RDAnalysisObject>(object); analysis && analysis->getValueGridDefinition())
            objects.push_back(analysis);
    }
    return objects;
}

// --- Making items

static DSSummaryItem describeValueField(RDFieldDefinition* field)
{
    auto* summary = castTo<RDSummaryFieldDefinition>(field);
    if (!summary)
        return {.field = field};
    // A summary is known by its settings alone and a plain field by its pointer alone, so the two
    // can't be confused in a comparison.
    DSSummaryItem item = DSSummaryItem::of(*summary);
    item.field = nullptr;
    return item;
}

static void describeDetails(DSAnalysisObjectItem& item, const RDDetailValueGridDefinition& details)
{
    item.isForEachRecord = details.isForEachRecord();
    item.showsTotals = details.showsTotals;
    item.summariseFlags = details.summariseFlags;
    item.extraField = details.getExtraField();
    // The conditions must be in the item before this runs. The smaller size is the limit, since
    // the two lists come from different places and may differ in length.
    for (std::size_t i = 0; i < std::min(item.conditions.size(), details.conditionSorting.size()); ++i) {
        for (const auto& sortField : details.conditionSorting[i]) {
            const RDFieldDefinition* field = sortField->getField();
            // A sort entry without a field is kept with an empty position, so a change of its
            // direction or place still shows.
            item.conditions[i].sorting.emplace_back(
                field ? details.indexOfValueField(*field) : std::nullopt, sortField->direction);
        }
    }
}

DSAnalysisObjectItem DSAnalysisObjectItem::of(const RDAnalysisObject& object)
{
    const RDValueGridDefinitionBase& grid = *object.getValueGridDefinition();
    DSAnalysisObjectItem item {.object = &object, .structure = {grid.getGroupLevel(), grid.getKind()}};
    for (const RDGroupOptions* options : grid.getConditions()) {
        // An unset condition leaves no entry, so positions in item.conditions count only the set
        // ones.
        if (!options)
            continue;
        const DSGroupItem group = DSGroupItem::of(*options);
        item.conditions.push_back({group.grouping, group.topN, group.name});
    }
    // Without conditions the first one stays unset. Gaining or losing the only condition is thus a
    // change of structure, which discards the instances.
    if (!item.conditions.empty())
        item.structure.firstCondition = item.conditions.front().grouping.conditionField;

    // These casts don't exclude each other: a detail grid is a standard one as well, so it gets
    // its value fields here and its own settings below.
    if (const auto* standard = castTo<RDStandardValueGridDefinition>(&grid)) {
        for (std::size_t i = 0; i < standard->getNValueFields(); ++i)
            item.values.push_back(describeValueField(standard->getValueField(i)));
    }
    if (const auto* details = castTo<RDDetailValueGridDefinition>(&grid))
        describeDetails(item, *details);
    if (const auto* cells = castTo<RDCrossTabValueGridDefinition>(&grid)) {
        item.values.push_back(describeValueField(cells->getSummary()));
        item.crossTab = cells->getGridObject();
        item.layout = cells->getLayoutKind();
    }
    if (const auto* olap = castTo<RDOlapValueGridDefinition>(&grid)) {
        // The settings are compared as one dumped text. The change count is kept beside it, so
        // that a change of the grid is noticed even if this text stays the same.
        item.olapSettings = dumpRecord(*olap);
        item.olapGridChanges = olap->getGridChangeCount();
    }
    if (const ChartHighlightingList* list = object.getDefinition()->getHighlightingItems()) {
        for (const auto& one : list->items) {
            // A missing second value is stored as an empty text.
            item.highlighting.push_back(
                {describeValueField(one->field.get()), one->compareOperator, one->value1.getFormulaText(),
                    one->value2 ? one->value2->getFormulaText() : KTString(), one->colour, one->isActive});
        }
    }
    return item;
}

std::vector<DSAnalysisObjectItem> DSAnalysisObjectItem::allOf(const DSReportDefinitionInterface& run)
{
    std::vector<DSAnalysisObjectItem> items;
    for (const RDAnalysisObject* object : collectAnalysisObjects(run))
        items.push_back(of(*object));
    return items;
}

// --- Comparing

bool DSReportComparison::hasOtherValues(const DSAnalysisObjectItem& item) const
{
    // Equal items can still have different values, when something behind a field has changed. Both
    // parts are asked because a summary has no field here and a plain field has no summary
    // settings.
    auto isValueAffected = [&](const DSSummaryItem& value) {
        return hasOtherValues(value) || hasOtherValues(value.field.get());
    };
    auto isConditionAffected = [&](const DSAnalysisObjectItem::Condition& condition) {
        return hasOtherGroups(condition.grouping) || hasOtherValues(condition.topN.formula.get())
            || hasOtherValues(condition.name.formula.get());
    };
    // The projection hands over the tested value of each highlighting entry, so the same check
    // serves values and highlighting.
    return std::ranges::any_of(item.values, isValueAffected)
        || std::ranges::any_of(item.conditions, isConditionAffected) || hasOtherValues(item.extraField.get())
        || std::ranges::any_of(item.highlighting, isValueAffected, &DSAnalysisObjectItem::Highlighting::tested);
}

// Value grids are computed when they are first shown, so a change costs only the grids of that object.
void DSReportComparison::checkAnalysisObjects()
{
    const std::vector<DSAnalysisObjectItem>& oldItems = m_snapshot.analysisObjects;
    // The new items are gathered apart, because the old ones are searched until the loop ends.
    std::vector<DSAnalysisObjectItem> items;
    for (RDAnalysisObject* object : collectAnalysisObjects(m_run)) {
        object->definitionChanged(); // it isn't told when one of its fields is renamed, or its group is deleted
        // The reference holds for this pass only, since the next emplace_back may move the items.
        const DSAnalysisObjectItem& item = items.emplace_back(DSAnalysisObjectItem::of(*object));
        // Objects are matched by address, and the old pointer is not followed. An object that
        // isn't found is new and counts as changed.
        const auto old = std::ranges::find(oldItems, object, &DSAnalysisObjectItem::object);
        if (old != oldItems.end() && *old == item && !hasOtherValues(item))
            continue;
        // Moving a chart from group level 1 to 2 changes its structure, so its instances are
        // discarded. Another value field, or a new object, just invalidates them.
        if (old != oldItems.end() && old->structure != item.structure)
            (void)object->discardRuntimeInstances(); // these fail only for an object without a report
        else
            (void)object->invalidateRuntimeInstances(/*keepCurrent*/ false);
        // Unchanged objects have left the loop pass by now, so this concerns only changed detail
        // grids that can be computed while records are read.
        m_changes.setIf(DSChange::firstPassAnalysisObject,
            item.structure.kind == RDValueGridKind::detail && object->getDefinition()->canComputeWhileReading());
    }
    // Replacing the whole list also drops the items of objects that have left the report.
    m_snapshot.analysisObjects = std::move(items);
}

// --- Storing

namespace {

// The numbers go into the archive as they are. Each opening record is followed by its closing one,
// such as 84 and 85 for conditions.
enum class AnalysisItemRecord : std::uint16_t {
    groupOptions = 27,
    endOfGroupOptions = 28,
    object = 80,
    endOfObject = 81,
    valueGrid = 82,
    endOfValueGrid = 83,
    conditions = 84,
    endOfConditions = 85,
    details = 86,
    endOfDetails = 87,
    groupValues = 88,
    endOfGroupValues = 89,
    crossTabValues = 90,
    endOfCrossTabValues = 91,
    olapValues = 92,
    endOfOlapValues = 93,
};

// Writes the records of one object in a fixed order, going down from store(). Methods that must
// put other records inside their own use start() and end the record themselves, while write() does
// both at once. The archive, the object and the shared writers are held by reference and must
// outlive it.
class AnalysisItemWriter {
public:
    AnalysisItemWriter(KTRecordArchive& archive, const RDAnalysisObject& object, const DSSharedItemWriters& shared)
        : m_archive(archive)
        , m_object(object)
        , m_report(*object.getReport())
        , m_shared(shared)
    {
    }

    KTCode store();

private:
    using Record = AnalysisItemRecord;

    template <typename... Values>
    KTCode start(Record type, std::uint16_t level, const Values&... values)
    {
        constexpr std::uint16_t version = 0x0701;
        // The values are written in the order of the arguments, so that order is the layout of the
        // record. The type of each argument selects how it is stored, which is why counts and
        // indexes are cast to 16 bits by the callers.
        KTCode code = m_archive.startRecord(type, version, level); // the archive repeats its first failure
        ((code = storeValue<typename KTStoredAs<Values>::Type>(m_archive, values)), ...);
        return code;
    }
    template <typename... Values>
    KTCode write(Record type, const Values&... values)
    {
        // The level is 1 for a record with values and 0 for an empty one, such as the closing
        // records.
        TRY(start(type, sizeof...(values) > 0, values...));
        return m_archive.endRecord();
    }
    std::uint16_t getIndexOf(const RDAreaPair& pair) const
    {
        // A pair that the report doesn't know is written as 65535.
        return static_cast<std::uint16_t>(m_report.getAreaPairIndex(pair).value_or(UINT16_MAX));
    }

    KTCode storeHead();
    KTCode storeConditions(const RDStandardValueGridDefinition&);
    KTCode storeGroupValues(const RDStandardValueGridDefinition&);
    KTCode storeDetails(const RDDetailValueGridDefinition&);
    KTCode storeCrossTabValues(const RDCrossTabValueGridDefinition&);
    KTCode storeOlapValues(const RDOlapValueGridDefinition&);

    KTRecordArchive& m_archive;
    const RDAnalysisObject& m_object;
    RDReportDefinition& m_report;
    const DSSharedItemWriters& m_shared;
};

KTCode AnalysisItemWriter::storeHead()
{
    // The value of the enum is the index: 0 gives 4, 1 gives 3, 2 gives 5 and 3 gives 6. A further
    // kind of grid needs an entry here, or the access runs past the end.
    constexpr std::int32_t itemKinds[] = {4, 3, 5, 6}; // by the kind of the value grid
    const RDValueGridKind kind = *m_object.getValueGridKind();
    const RDAreaPair& pair = m_object.getSection()->getAreaPair();
    const RDObjectPath path = getObjectLocation(m_report, m_object);
    const ChartHighlightingList* list = m_object.getDefinition()->getHighlightingItems();
    const auto count = static_cast<std::uint32_t>(list ? list->items.size() : 0);
    // The record stays open after its count, so that the highlighting items lie inside it. Without
    // a list the count is 0 and none follow.
    TRY(start(Record::object, 1, pair.getGroupLevel(), m_object.getDefinition()->canComputeWhileReading(), kind,
        path.section, path.object, getIndexOf(pair), itemKinds[static_cast<std::size_t>(kind)], count));
    for (std::uint32_t i = 0; i < count; ++i)
        TRY(storeRecord(m_archive, *list->items[i]));
    return m_archive.endRecord();
}

KTCode AnalysisItemWriter::storeConditions(const RDStandardValueGridDefinition& grid)
{
    TRY(write(Record::conditions, static_cast<std::uint16_t>(grid.getConditionCount())));
    // The loop ends at the first missing group options, while the count written before comes from
    // the grid, so the two have to agree.
    for (std::size_t i = 0; RDGroupOptions* options = grid.getGroupOptions(i); ++i) {
        const RDAreaPair* pair = options->getAreaPair();
        // The leading flag tells whether an index follows: true and the index for options with an
        // area pair, a lone false for the others.
        TRY(pair ? write(Record::groupOptions, true, getIndexOf(*pair)) : write(Record::groupOptions, false));
        TRY(options->store(m_archive));
        TRY(write(Record::endOfGroupOptions));
    }
    return write(Record::endOfConditions);
}

KTCode AnalysisItemWriter::storeGroupValues(const RDStandardValueGridDefinition& grid)
{
    TRY(write(Record::groupValues, static_cast<std::uint16_t>(grid.getNValueFields())));
    for (std::size_t i = 0; RDFieldDefinition* field = grid.getValueField(i); ++i) {
        DSSummaryItem item = describeValueField(field);
        // describeValueField clears the field of a summary, so it is put back to store the
        // settings together with the field. For a plain field this changes nothing.
        item.field = field;
        TRY(m_shared.storeSummary(item));
    }
    return write(Record::endOfGroupValues);
}

KTCode AnalysisItemWriter::storeDetails(const RDDetailValueGridDefinition& grid)
{
    // The record is kept open for the reference to the extra field. The value fields and sort
    // fields come after its end, but before endOfDetails.
    TRY(start(Record::details, 4, grid.isForEachRecord(), false, static_cast<std::uint16_t>(grid.getNValueFields()),
        grid.summariseFlags, grid.showsTotals));
    TRY(storeFieldRef(m_archive, grid.getExtraField()));
    TRY(m_archive.endRecord());
    for (std::size_t i = 0; RDFieldDefinition* field = grid.getValueField(i); ++i)
        TRY(m_shared.storeSummary(describeValueField(field)));
    for (const auto& sortFields : grid.conditionSorting)
        TRY(grid.storeSortFields(m_archive, sortFields));
    return write(Record::endOfDetails);
}

KTCode AnalysisItemWriter::storeCrossTabValues(const RDCrossTabValueGridDefinition& grid)
{
    TRY(write(Record::crossTabValues, grid.getLayoutKind(), grid.isSecondConditionInUse()));
    DSSummaryItem item = describeValueField(grid.getSummary());
    item.field = grid.getSummary();
    TRY(m_shared.storeSummary(item));
    // Without a grid object nothing is written in its place, and the closing record follows the
    // summary directly.
    if (grid.getGridObject())
        TRY(m_shared.storeCrossTab(*grid.getGridObject()));
    return write(Record::endOfCrossTabValues);
}

KTCode AnalysisItemWriter::storeOlapValues(const RDOlapValueGridDefinition& grid)
{
    const auto& [first, second] = grid.conditions;
    const auto grids = m_report.olapGrids;
    // Both iterators must come from the same local list. A grid that isn't in it gets the size of
    // the list as its index, so 3 if there are three grids.
    const auto index = static_cast<std::uint16_t>(std::ranges::find(grids, grid.getGridObject()) - grids.begin());
    TRY(start(Record::olapValues, 4, grid.getLayoutKind(), grid.valueKind, grid.usesSecondCondition, index,
        std::vector {first.value, second.value}, std::vector {first.dimensionName, second.dimensionName},
        static_cast<std::uint16_t>(grid.qualifications.size())));
    for (const auto& qualification : grid.qualifications)
        TRY(qualification->store(m_archive));
    // The selections come after the qualifications but still belong to the open record, so it
    // can't be ended any earlier.
    TRY(storeValue<std::uint16_t>(m_archive,
        std::vector {static_cast<std::uint32_t>(first.selection), static_cast<std::uint32_t>(second.selection)}));
    TRY(m_archive.endRecord());
    return write(Record::endOfOlapValues);
}

KTCode AnalysisItemWriter::store()
{
    // For a detail grid with one condition, the records run 80, 82, 83, 84, 27, the group options,
    // 28, 85, 86, the values and sort fields, 87 and 81.
    const RDValueGridDefinitionBase* grid = m_object.getValueGridDefinition();
    TRY(storeHead());
    TRY(write(Record::valueGrid));
    TRY(write(Record::endOfValueGrid));
    if (const auto* standard = castTo<RDStandardValueGridDefinition>(grid)) {
        const auto* details = castTo<RDDetailValueGridDefinition>(grid);
        TRY(storeConditions(*standard));
        // A detail grid also passes the standard test, so it has to be singled out here, or its
        // values would be written as group values.
        TRY(details ? storeDetails(*details) : storeGroupValues(*standard));
    } else if (const auto* cells = castTo<RDCrossTabValueGridDefinition>(grid)) {
        TRY(storeCrossTabValues(*cells));
    } else if (const auto* olap = castTo<RDOlapValueGridDefinition>(grid)) {
        TRY(storeOlapValues(*olap));
    }
    return write(Record::endOfObject);
}

} // namespace

KTCode storeAnalysisObjectItem(
    KTRecordArchive& archive, const RDAnalysisObject& object, const DSSharedItemWriters& shared)
{
    // The object must have a value grid and belong to a report, as both are dereferenced on the
    // way.
    return AnalysisItemWriter(archive, object, shared).store();
}
