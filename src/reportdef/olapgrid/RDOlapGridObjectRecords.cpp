// The stored form of an OLAP grid.

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/olap/OlapViews.h"
#include "reportdef/olap/RDOLAPCubeManager.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/reportobj/RDReportObjectRecords.h"

namespace {

constexpr std::uint16_t olapGridVersion = 0x0700;
// The order in the file, for the counts, the indexes and the selection records alike. Storing and
// loading must both use it; the level ranges follow bothAxes instead.
constexpr RDGridAxis selectionOrder[] = {RDGridAxis::columns, RDGridAxis::rows};

// Values that consecutive groups of an axis share. Each is stored once, and each group has the index of its own.
template <typename T>
struct SharedByGroups {
    using Member = std::shared_ptr<T> RDOlapGridGroup::*;

    std::vector<T> values;
    // One for each level of the axis, pointing into values.
    std::vector<std::uint16_t> indexes;

    // A group without a value gets an empty one, unless no group before it has any.
    void collect(const RDOlapGridDefinition& definition, RDGridAxis axis, Member member)
    {
        const T* previous = nullptr;
        for (std::size_t level = 0; level < definition.getNLevels(axis); ++level) {
            // Compares pointers, not contents, so two neighbouring dimensions with equal values
            // stay apart. Groups holding A, A, null, B give the values A, empty, B and the indexes
            // 0, 0, 1, 2.
            const T* value = (definition.getGroup(axis, level).*member).get();
            if (std::exchange(previous, value) != value)
                values.push_back(value ? *value : T());
            // The maximum keeps the index at 0 while there are no values yet, where 0 - 1 would
            // wrap around. An axis without any values thus stores zeros, which distribute ignores.
            indexes.push_back(static_cast<std::uint16_t>(std::max<std::size_t>(values.size(), 1) - 1));
        }
    }

    // Reverses collect: groups with the same index get the same object again, not equal copies.
    // The groups must exist already. Without values their pointers are left as they are, but once
    // there is one, each level needs a valid index.
    KTCode distribute(const RDOlapGridDefinition& definition, RDGridAxis axis, Member member) const
    {
        std::vector<std::shared_ptr<T>> shared;
        for (const T& value : values)
            shared.push_back(std::make_shared<T>(value));
        for (std::size_t level = 0; level < definition.getNLevels(axis) && !shared.empty(); ++level) {
            if (level >= indexes.size() || indexes[level] >= shared.size())
                return KTRStoreError(codes::invalidTaggedRecord);
            definition.getGroup(axis, level).*member = shared[indexes[level]];
        }
        return success;
    }
};

// Storing calls this twice, for the counts and indexes in the grid's record and later for the
// selection records. The groups must not change in between, or the counts would not match the
// records.
RDPerAxis<SharedByGroups<RDOlapDimensionSelection>> collectSelections(const RDOlapGridDefinition& definition)
{
    RDPerAxis<SharedByGroups<RDOlapDimensionSelection>> selections;
    for (const RDGridAxis axis : bothAxes)
        selections[axis].collect(definition, axis, &RDOlapGridGroup::selection);
    return selections;
}

KTCode storeLevelRanges(KTRecordArchive& archive, const RDOlapGridDefinition& definition)
{
    // The flag tells the loader whether anything follows. Ranges are stored for all groups or for
    // none.
    TRY(archive.store(definition.hasLevelRanges()));
    if (!definition.hasLevelRanges())
        return success;
    RDPerAxis<SharedByGroups<RDOlapLevelRange>> ranges;
    for (const RDGridAxis axis : bothAxes) {
        ranges[axis].collect(definition, axis, &RDOlapGridGroup::levelRange);
        TRY(storeValue<std::uint16_t>(archive, ranges[axis].values));
    }
    // A second loop, because the values of both axes come before the indexes of either.
    // loadLevelRanges reads them in the same sequence.
    for (const RDGridAxis axis : bothAxes)
        TRY(storeValue<std::uint16_t>(archive, ranges[axis].indexes));
    return success;
}

KTCode loadLevelRanges(KTRecordArchive& archive, RDPerAxis<SharedByGroups<RDOlapLevelRange>>& ranges)
{
    bool areStored = false;
    TRY(archive.load(areStored));
    if (!areStored)
        return success;
    for (const RDGridAxis axis : bothAxes)
        TRY(loadValue<std::uint16_t>(archive, ranges[axis].values));
    for (const RDGridAxis axis : bothAxes)
        TRY(loadValue<std::uint16_t>(archive, ranges[axis].indexes));
    return success;
}

} // namespace

// What the grid's own record says about the records that follow it.
struct RDOlapGridObject::StoredValues {
    std::uint16_t conditionCount = 0;
    RDPerAxis<std::uint16_t> selectionCount;
    // Filled in two steps: the indexes come from the grid's record, the values from records of
    // their own in loadComponents. The ranges below are complete after the first step.
    RDPerAxis<SharedByGroups<RDOlapDimensionSelection>> selections;
    RDPerAxis<SharedByGroups<RDOlapLevelRange>> ranges;
    std::uint16_t linkCount = 0;
};

void RDOlapGridObject::registerMaker()
{
    // The type is a template argument, so the inner lambda needs no capture. The grid remembers it
    // because getLayout must name the type of the record that is being read.
    constexpr auto make = []<RecordType type>() {
        registerReportObjectMaker(type, []() -> std::unique_ptr<RDReportObject> {
            auto grid = std::make_unique<RDOlapGridObject>();
            grid->m_recordType = type;
            return grid;
        });
    };
    make.operator()<RecordType::olapGrid>();
    make.operator()<RecordType::olapGridOfVersion8>();
    make.operator()<RecordType::olapGridWithoutView>();
}

KTRecordType RDOlapGridObject::getColumnRecordType() const { return RecordType::olapColumn; }

KTRecordLayout RDOlapGridObject::getLayout() const
{
    using Grid = RDOlapGridObject;
    static constexpr KTRecordField fields[] = {
        innerRecord<&Grid::gridLayout>("grid"),
        byHand<&Grid::storeValues, &Grid::loadValues>("values"),
    };
    static constexpr KTRecordField parts[] = {componentsField(), byHand<&Grid::storeEnd, &Grid::loadEnd>("end")};
    return {.type = m_recordType, .level = 4, .fields = fields, .parts = parts};
}

// --- Storing

KTCode RDOlapGridObject::store(KTRecordArchive& archive)
{
    // The selections of an older grid belong into the view, and only binding moves them there.
    // Such a grid can't be saved if its cube can't be opened.
    if (isInOlderForm())
        TRY(bindToCube());
    // Must come before the base class writes the record, which contains the conditions' count and
    // the view.
    m_labels->handSelectionsToGrid();
    return RDGridObject::store(archive);
}

// The sequence must match loadValues. The counts announce the records that storeComponents writes,
// and have 16 bits when they are read back.
KTCode RDOlapGridObject::storeValues(KTRecordArchive& archive) const
{
    const RDOlapGridDefinition& definition = *m_definition;
    TRY(archive.store(definition.qualifiesDimensions));
    TRY(storeCount(archive, definition.qualifyConditions.size(), UINT16_MAX));
    TRY(archive.store(getReport()->getCubeManager().getIndexOf(definition.cubeInfo.get())));
    const auto selections = collectSelections(definition);
    for (const RDGridAxis axis : selectionOrder)
        TRY(storeCount(archive, selections[axis].values.size(), UINT16_MAX));
    for (const RDGridAxis axis : selectionOrder)
        TRY(storeValue<std::uint16_t>(archive, selections[axis].indexes));
    // From here on come the values that older records lack. The loader recognizes those by where
    // the record ends, so a new value can only go at the end.
    TRY(archive.store(m_gridSize));
    TRY(storeValue<std::uint16_t>(archive, saveViewChain(*definition.view)));
    TRY(storeLevelRanges(archive, definition));
    return storeCount(archive, definition.fieldLinks.size(), UINT16_MAX);
}

KTCode RDOlapGridObject::storeComponents(KTRecordArchive& archive) const
{
    // The records have to follow in the order in which loadComponents reads them: selections, the
    // base class's components, conditions, labels, links. Only the labels are optional when
    // loading.
    const auto selections = collectSelections(*m_definition);
    for (const RDGridAxis axis : selectionOrder) {
        for (const RDOlapDimensionSelection& selection : selections[axis].values)
            TRY(storeRecord(archive, selection));
    }
    TRY(RDGridObject::storeComponents(archive));
    for (const auto& condition : m_definition->qualifyConditions)
        TRY(condition->store(archive));
    TRY(m_labels->store(archive));
    for (const auto& link : m_definition->fieldLinks)
        TRY(storeRecord(archive, *link));
    return success;
}

KTCode RDOlapGridObject::storeEnd(KTRecordArchive& archive) const
{
    return storeRecord(archive, {RecordType::endOfOlapGrid, olapGridVersion, 0}, this);
}

// --- Loading

// The type of the end record depends on the age of the file, not on the type of the grid's own record.
KTCode RDOlapGridObject::loadEnd(KTRecordArchive& archive)
{
    RecordType end = RecordType::endOfOlapGrid;
    for (const RecordType older : {RecordType::endOfOlapGridOfVersion8, RecordType::endOfOlapGridWithoutView}) {
        if (archive.isTSLVRecordOfType(older))
            end = older;
    }
    return loadRecord(archive, {end, olapGridVersion, 0}, this);
}

KTCode RDOlapGridObject::loadValues(KTRecordArchive& archive)
{
    // The cube is looked up in the report here, and loadComponents uses the report's list of grids
    // without asking again.
    if (!getReport())
        return KTRStoreError(codes::notSupported);
    // Carries the counts and indexes over to loadComponents, which runs after the grid's own
    // record has been read.
    m_loaded = std::make_shared<StoredValues>();
    std::uint16_t cubeIndex = 0;
    TRY(archive.load(m_definition->qualifiesDimensions));
    TRY(archive.loadCountOfRecords(m_loaded->conditionCount));
    TRY(archive.load(cubeIndex));
    m_definition->cubeInfo = getReport()->getCubeManager().getCube(cubeIndex);
    for (const RDGridAxis axis : selectionOrder)
        TRY(archive.loadCountOfRecords(m_loaded->selectionCount[axis]));
    for (const RDGridAxis axis : selectionOrder)
        TRY(loadValue<std::uint16_t>(archive, m_loaded->selections[axis].indexes));

    // An older record ends before any of the following.
    auto hasMore = [&] { return archive.getNBytesLeftInRecord() > 0; };
    // What an older record leaves out: its grid is as large as the object, and its view is empty
    // rather than null, so that binding can fill it.
    m_gridSize = getSize();
    m_definition->view = std::make_shared<OlapView>();
    // Each value is asked for separately, so a record may end after any of them. One with a size
    // but no views keeps the empty view, has no ranges and a link count of 0.
    if (hasMore())
        TRY(archive.load(m_gridSize));
    if (hasMore()) {
        std::vector<KTString> views;
        TRY(loadValue<std::uint16_t>(archive, views));
        m_definition->view = TRY(restoreViewChain(views));
    }
    if (hasMore())
        TRY(loadLevelRanges(archive, m_loaded->ranges));
    return hasMore() ? archive.loadCountOfRecords(m_loaded->linkCount) : success;
}

KTCode RDOlapGridObject::loadComponents(KTRecordArchive& archive)
{
    // Moved out so that the values are released however this ends. Null means that the grid's own
    // record was not read before.
    const std::shared_ptr<StoredValues> loaded = std::move(m_loaded);
    // Checked before the grid enters the list, where it would find itself. Two grids with one id
    // make the file invalid.
    if (!loaded || std::ranges::count(getReport()->olapGrids, m_gridId, &RDOlapGridObject::getGridId) > 0)
        return KTRStoreError(codes::invalidTaggedRecord);
    // If a later record fails, the destructor removes the grid from the list again.
    enterReport();
    for (const RDGridAxis axis : selectionOrder) {
        for (std::size_t i = 0; i < loaded->selectionCount[axis]; ++i)
            TRY(loadRecord(archive, loaded->selections[axis].values.emplace_back()));
    }
    TRY(RDGridObject::loadComponents(archive));
    // Only now, since the base class has just created the groups that receive the values. The
    // order of the axes no longer matters, as nothing is read here.
    for (const RDGridAxis axis : bothAxes) {
        TRY(loaded->selections[axis].distribute(*m_definition, axis, &RDOlapGridGroup::selection));
        TRY(loaded->ranges[axis].distribute(*m_definition, axis, &RDOlapGridGroup::levelRange));
    }
    for (std::size_t i = 0; i < loaded->conditionCount; ++i)
        m_definition->qualifyConditions.push_back(TRY(RDOlapGridQualifyDimCondition::createFromArchive(archive)));
    // Unlike the conditions and links, the labels have no count in the grid's record, so their own
    // record shows whether they are there.
    TRY(m_labels->loadIfStored(archive));
    for (std::size_t i = 0; i < loaded->linkCount; ++i)
        TRY(loadRecord(archive, *m_definition->fieldLinks.emplace_back(std::make_unique<RDOlapGridFieldLink>())));
    // Can be reset before the end record is read, because loadEnd finds out the type of that one
    // by itself.
    m_recordType = RecordType::olapGrid; // for the next save
    // Comes last, when the groups, their header fields and the summarized field have been loaded.
    return hasItsOwnFields() ? success : KTRStoreError(codes::invalidTaggedRecord);
}

// The grid gives its headings texts and its cells numbers, whatever fields they claim to show.
bool RDOlapGridObject::hasItsOwnFields() const
{
    // Both the condition field and the field shown in the header must be texts; a missing one
    // passes. A group on a text field whose header shows a number is therefore rejected.
    auto showsTexts = [](const RDGridGroup* group) {
        const RDFieldObject* header = group->getHeaderFieldObject();
        const RDFieldDefinition* fields[] = {
            group->getConditionField(), header ? header->getFieldDefinition() : nullptr};
        return std::ranges::all_of(fields, [](auto* field) { return !field || isTextType(field->getValueType()); });
    };
    // The cells are judged by the first summarized field alone, and a grid without one is
    // accepted.
    return std::ranges::all_of(m_definition->getAllGroups(), showsTexts)
        && (!getValueField() || getValueField()->getValueType() == RDValueType::number);
}
