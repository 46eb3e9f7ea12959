/*
 * Defines a value grid whose data come from an OLAP grid: two conditions choose dimensions, values
 * or whole axes, and qualifications fix further dimensions to one member. getQuery() gets a query
 * from the grid, checks the qualifications against it, selects values and arranges the axes. The
 * query is kept, and dropped when the grid is replaced or its dimensions or axes change;
 * dependeeChanged() then adapts the conditions too. After loading, resolveAfterLoad() has to
 * connect the grid before a query can be made. m_olderSelection marks conditions that stand for
 * all columns and all rows.
 */
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/report/RDReport.h"
#include "reportdef/reportobj/RDValueGridDefinition.h"

#include <atomic>

const KTRuntimeClass RDOlapValueGridDefinition::runtimeClass {"RDOlapValueGridDefinition",
    sizeof(RDOlapValueGridDefinition), KTRuntimeClass::notArchived, &RDValueGridDefinitionBase::runtimeClass, nullptr};

using Selection = RDOlapValueGridDefinition::Selection;

// Axes of a query
static constexpr int rowAxis = 1;
static constexpr int columnAxis = 2;
// Takes the dimensions that are moved off the rows and columns.
static constexpr int selectingAxis = 3;

// --- The grid

void RDOlapValueGridDefinition::setGridObject(RDOlapGrid* grid)
{
    if (grid == m_grid.get())
        return;
    // A query belongs to the grid that made it.
    m_query.reset();
    m_grid.set(grid);
}

void RDOlapValueGridDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    if (!m_grid.is(sender))
        return;
    if (change.code == KTChange::goingAway) {
        setGridObject(nullptr);
    } else if (change.code == KTChange::dimensionsChanged || change.code == KTChange::axesExchanged) {
        m_query.reset(); // it was arranged for the grid as it was
        updateFromGridChange(change.code);
        // The older form of the record knows these two selections only.
        m_olderSelection &=
            conditions[0].selection == Selection::allColumns && conditions[1].selection == Selection::allRows;
    }
}

bool RDOlapValueGridDefinition::hasSelection(Selection selection) const
{
    return std::ranges::any_of(
        conditions, [=](const Condition& condition) { return condition.selection == selection; });
}

bool RDOlapValueGridDefinition::hasDataDependentContent() const { return m_grid && m_grid->hasDataDependentContent(); }

void RDOlapValueGridDefinition::visitFields(RDFieldVisit& visit) const
{
    if (m_grid)
        m_grid->visitFields(visit);
}

// Lets the grid correct the conditions. It works on a copy, so a failed update leaves them as they
// were, though m_hasChanged is set in either case. Selections aren't part of the exchange.
KTCode RDOlapValueGridDefinition::refreshFromGrid()
{
    if (!m_grid)
        return KTRStoreError(codes::notSupported);
    m_hasChanged = true;
    RDOlapGridConditions found {.layout = m_layoutKind,
        .valueKind = valueKind,
        .usesSecondCondition = usesSecondCondition,
        .dimensionNames = {conditions[0].dimensionName, conditions[1].dimensionName},
        .values = {conditions[0].value, conditions[1].value}};
    TRY(m_grid->updateConditions(found));
    m_layoutKind = found.layout;
    valueKind = found.valueKind;
    usesSecondCondition = found.usesSecondCondition;
    for (std::size_t i = 0; i < conditions.size(); ++i) {
        conditions[i].dimensionName = i < found.dimensionNames.size() ? found.dimensionNames[i] : KTString();
        conditions[i].value = i < found.values.size() ? found.values[i] : 0;
    }
    return success;
}

// Only the existence of a dimension matters; a cube that can't be reached has none.
static std::vector<RDOlapDimension> dimensionsOf(KTResult<std::vector<RDOlapDimension>> found)
{
    if (found.succeeded())
        return found.take();
    KTRIgnoreError();
    return {};
}

// Adapts the condition at index if it names this dimension, and tells whether it does. The index
// must be 0 or 1, as the other condition is reached with 1 - index.
bool RDOlapValueGridDefinition::followDimension(const RDOlapDimension& dimension, std::size_t index, bool onRow)
{
    Condition& condition = conditions[index];
    if (dimension.name.isEmpty() || dimension.name != condition.dimensionName)
        return false;
    // A value of 0 selects nothing and stays 0. With a range of 1 to 4, a value of 7 becomes 4.
    // The inner max keeps the upper bound from falling below the lower one, for which std::clamp
    // has no defined result.
    if (condition.value != 0)
        condition.value =
            std::clamp<std::uint32_t>(condition.value, dimension.lowest, std::max(dimension.lowest, dimension.highest));
    condition.selection = onRow ? Selection::onRow : Selection::onColumn;
    // Both conditions would otherwise lie on the same axis: if this one is now on a row and the
    // other took all rows, the other takes all columns instead.
    Selection& other = conditions[1 - index].selection;
    if (other == (onRow ? Selection::allRows : Selection::allColumns))
        other = onRow ? Selection::allColumns : Selection::allRows;
    return true;
}

void RDOlapValueGridDefinition::updateFromGridChange(KTChange::Code code)
{
    // An exchange of whole axes needs no look at the dimensions. With m_olderSelection the
    // conditions are matched by name below instead.
    if (code == KTChange::axesExchanged && !m_olderSelection) {
        for (Condition& condition : conditions) {
            if (condition.selection == Selection::allColumns)
                condition.selection = Selection::allRows;
            else if (condition.selection == Selection::allRows)
                condition.selection = Selection::allColumns;
        }
        return;
    }

    // A condition counts as found when either axis has its dimension. Rows are followed second, so
    // they decide for a dimension that is on both.
    std::array<bool, 2> isFound {};
    std::vector<RDOlapDimension> columns = dimensionsOf(m_grid->getColumnDimensions());
    auto follow = [&](const std::vector<RDOlapDimension>& dimensions, bool onRow) {
        for (const RDOlapDimension& dimension : dimensions) {
            for (std::size_t i = 0; i < conditions.size(); ++i)
                isFound[i] |= followDimension(dimension, i, onRow);
        }
    };
    follow(columns, false);
    follow(dimensionsOf(m_grid->getRowDimensions()), true);

    auto selectsOne = [](const Condition& condition) {
        return condition.selection == Selection::onRow || condition.selection == Selection::onColumn;
    };
    auto& [first, second] = conditions;
    // The first condition lost its dimension: it moves to the first column dimension with its
    // lowest value, and the second one is reset. Without column dimensions, as with a cube that
    // can't be reached, both stay as they are here.
    if (selectsOne(first) && !isFound[0]) {
        if (columns.empty())
            return;
        first = {columns.front().name, columns.front().lowest, Selection::onColumn};
        second = {};
    }
    // The second condition goes when its dimension is gone or when it would repeat the first.
    bool isSame = first.dimensionName == second.dimensionName && first.value == second.value;
    if (selectsOne(second) && (!isFound[1] || isSame))
        second = {};
}

// Returns the highest value of the dimension that the condition names, or 0 when neither axis has
// it. Unlike in dimensionsOf(), a failure to read the dimensions is passed on.
KTResult<std::uint16_t> RDOlapValueGridDefinition::matchGridDimensions(std::size_t conditionIndex)
{
    if (!m_grid || conditionIndex >= conditions.size())
        return KTRStoreError(codes::notSupported);
    const KTString& name = conditions[conditionIndex].dimensionName;
    for (auto getDimensions : {&RDOlapGrid::getColumnDimensions, &RDOlapGrid::getRowDimensions}) {
        std::vector<RDOlapDimension> dimensions = TRY((m_grid.get()->*getDimensions)());
        auto found = std::ranges::find(dimensions, name, &RDOlapDimension::name);
        if (found != dimensions.end())
            return found->highest;
    }
    return std::uint16_t {0};
}

// --- The query

// A query that can't be completed isn't kept.
KTResult<RDOlapQuery*> RDOlapValueGridDefinition::getQuery()
{
    if (m_query)
        return m_query.get();
    if (!m_grid)
        return KTRStoreError(codes::notSupported);
    // The grid may return no query without an error; the result is then null, and the next call
    // asks again.
    std::unique_ptr<RDOlapQuery> query = TRY(m_grid->createQuery());
    if (query) {
        TRY(checkQualifications(*query));
        TRY(applySelections(*query));
        m_query = std::move(query);
    }
    return m_query.get();
}

static KTResult<std::vector<KTString>> getDimensions(RDOlapQuery& query, int axis)
{
    auto dimensions = query.getDimensions(axis);
    if (dimensions.failed())
        return KTRStoreError(codes::olapMetaDataFailed, dimensions.code());
    return dimensions;
}

static KTCode checkStep(KTCode code)
{
    return code.failed() ? KTRStoreError(codes::olapMetaDataFailed, code) : success;
}

// Must run before applySelections(), which looks qualifications up by dimension and would silently
// pass over one whose dimension the query lacks. The error names that dimension.
KTCode RDOlapValueGridDefinition::checkQualifications(RDOlapQuery& query) const
{
    if (qualifications.empty())
        return success;
    std::vector<KTString> all;
    for (int axis : {rowAxis, columnAxis, selectingAxis}) {
        std::vector<KTString> dimensions = TRY(getDimensions(query, axis));
        all.insert(all.end(), dimensions.begin(), dimensions.end());
    }
    for (const auto& qualification : qualifications) {
        if (std::ranges::find(all, qualification->getDimensionName()) == all.end())
            return KTRStoreError(codes::olapMetaDataFailed, {}, qualification->getDimensionName());
    }
    return success;
}

// With allRows the column axis is left alone, with allColumns the row axis. With both, no value is
// selected and only the arrangement of the axes remains.
KTCode RDOlapValueGridDefinition::applySelections(RDOlapQuery& query) const
{
    std::vector<KTString> columns = TRY(getDimensions(query, columnAxis));
    std::vector<KTString> rows = TRY(getDimensions(query, rowAxis));
    auto apply = [&](int axis, const std::vector<KTString>& dimensions) {
        // Going from the last place down keeps the lower ones valid: after place 2 has left, 0 and
        // 1 are still where they were.
        for (std::size_t place = dimensions.size(); place-- > 0;) // dimensions may leave the axis
            TRY(applySelectionToDimension(query, axis, place, dimensions[place]));
        return success;
    };
    if (!hasSelection(Selection::allRows))
        TRY(apply(columnAxis, columns));
    if (!hasSelection(Selection::allColumns))
        TRY(apply(rowAxis, rows));
    return arrangeQueryAxes(query);
}

// Fixes one dimension of the axis. The conditions go first; a qualification counts only for a
// dimension that neither of them names. The place must be the dimension's current one on the axis.
KTCode RDOlapValueGridDefinition::applySelectionToDimension(
    RDOlapQuery& query, int axis, std::size_t place, const KTString& dimension) const
{
    const auto& [first, second] = conditions;
    if (first.dimensionName == dimension && second.dimensionName == dimension)
        return checkStep(query.selectValue(dimension, second.value));
    for (const Condition* condition : {&second, &first}) {
        // A value of 0 leaves the dimension in the query without a selection.
        if (condition->dimensionName == dimension)
            return condition->value != 0 ? checkStep(query.selectValue(dimension, condition->value)) : success;
    }
    auto found = std::ranges::find(qualifications, dimension, [](const auto& one) { return one->getDimensionName(); });
    if (found == qualifications.end())
        return success;
    // Read again, since earlier calls may have moved dimensions away. The last one stays, so that
    // the axis doesn't become empty.
    std::vector<KTString> besides = TRY(getDimensions(query, axis));
    if (besides.size() > 1)
        TRY(checkStep(query.moveDimension(axis, place, selectingAxis, RDOlapQuery::atEnd)));
    return checkStep(query.selectMember(dimension, (*found)->getMemberName()));
}

KTCode RDOlapValueGridDefinition::arrangeQueryAxes(RDOlapQuery& query) const
{
    // The first condition is to lie along the columns and the second along the rows. If they are
    // the other way round, exchanging the axes is enough.
    Selection first = conditions[0].selection;
    Selection second = conditions[1].selection;
    auto isOneOf = [](Selection selection, std::initializer_list<Selection> some) {
        return std::ranges::find(some, selection) != some.end();
    };
    if (isOneOf(first, {Selection::allColumns, Selection::onColumn})
        && isOneOf(second, {Selection::allRows, Selection::onRow, Selection::none}))
        return success;
    if (isOneOf(first, {Selection::allRows, Selection::onRow})
        && isOneOf(second, {Selection::allColumns, Selection::onColumn, Selection::none}))
        return checkStep(query.exchangeAxes(rowAxis, columnAxis));

    std::vector<KTString> columns = TRY(getDimensions(query, columnAxis));
    std::vector<KTString> rows = TRY(getDimensions(query, rowAxis));
    // Both conditions lie on one axis: the second one gets the other axis for itself.
    auto spread = [&](int axis, int otherAxis) {
        // With columns A, B and rows C, B moves behind C, then C leaves for the selecting axis:
        // columns A, rows B. If C left first, the rows would be empty and have no place 1 to move
        // to.
        TRY(checkStep(query.moveDimension(axis, 1, otherAxis, 1)));
        return checkStep(query.moveDimension(otherAxis, 0, selectingAxis, RDOlapQuery::atEnd));
    };
    if (columns.size() == 2)
        return spread(columnAxis, rowAxis);
    if (rows.size() == 2)
        return spread(rowAxis, columnAxis);
    if (columns.empty() || rows.empty())
        return KTRStoreError(codes::olapMetaDataFailed);
    // The first condition belongs on the columns, so the two leading dimensions change places if
    // it isn't there.
    if (columns.front() != conditions[0].dimensionName)
        return checkStep(query.exchangeDimensions(rowAxis, 0, columnAxis, 0));
    return success;
}

// --- Records

static std::atomic<RDOlapQualificationLoader> qualificationLoader = nullptr;

// Must be called before a report with qualifications is loaded; otherwise loadQualifications()
// fails with notSupported.
void registerOlapQualificationLoader(RDOlapQualificationLoader loader) { qualificationLoader = loader; }

KTCode RDOlapValueGridDefinition::store(KTRecordArchive& archive)
{
    // Metadata are fetched only when row dimensions can be read, so a cube that can't be reached
    // doesn't keep the report from being stored.
    if (m_grid && !dimensionsOf(m_grid->getRowDimensions()).empty())
        TRY(m_grid->loadMetaData());
    return RDValueGridDefinitionBase::store(archive);
}

KTCode RDOlapValueGridDefinition::resolveAfterLoad()
{
    // Once the grid is connected, a further call has no effect.
    if (m_grid || !m_hasGridObject)
        return success;
    std::span<RDOlapGrid* const> grids = m_report.getOlapGrids();
    if (grids.empty())
        return KTRStoreError(codes::notSupported);
    // An ID that no grid has leads to the last grid.
    auto found = std::ranges::find(grids, m_gridId, &RDOlapGrid::getGridId);
    setGridObject(found == grids.end() ? grids.back() : *found);
    // Without its cube the report opens all the same, with the conditions that were stored.
    if (!dimensionsOf(m_grid->getRowDimensions()).empty() && refreshFromGrid().failed())
        KTRIgnoreError();
    return success;
}

// Values, names and selections of the conditions are three lists, each with its count.
KTCode RDOlapValueGridDefinition::storeConditions(KTRecordArchive& archive) const
{
    constexpr auto count = static_cast<std::uint16_t>(std::tuple_size_v<decltype(conditions)>);
    TRY(archive.store(count));
    for (const Condition& condition : conditions)
        TRY(archive.store(condition.value));
    TRY(archive.store(count));
    for (const Condition& condition : conditions)
        TRY(archive.store(condition.dimensionName));
    // The flag is true for whole-axis selections too, for readers that stop here. With
    // m_olderSelection the list below holds only none, by which loadConditions() can tell that the
    // flag alone counts.
    TRY(archive.store(m_olderSelection || hasSelection(Selection::allRows) || hasSelection(Selection::allColumns)));
    TRY(archive.store(count));
    for (const Condition& condition : conditions)
        TRY(archive.store(static_cast<std::uint32_t>(m_olderSelection ? Selection::none : condition.selection)));
    return success;
}

// Older records end before the flag or before the selections. Entries beyond the second condition are skipped.
KTCode RDOlapValueGridDefinition::loadConditions(KTRecordArchive& archive)
{
    // The lists may be shorter than the conditions, so nothing old may remain.
    conditions = {};
    auto loadList = [&](auto member) -> KTCode {
        std::uint16_t count = 0;
        TRY(archive.loadCount(count, sizeof(std::uint32_t)));
        for (std::size_t i = 0; i < count; ++i) {
            // Extra entries are still read, to keep the position in the record right for the next
            // list.
            Condition beyond;
            Condition& condition = i < conditions.size() ? conditions[i] : beyond;
            TRY(loadValue<std::remove_reference_t<decltype(condition.*member)>>(archive, condition.*member));
        }
        return success;
    };
    TRY(loadList(&Condition::value));
    TRY(loadList(&Condition::dimensionName));
    if (archive.getNBytesLeftInRecord() > 0)
        TRY(archive.load(m_olderSelection));
    if (archive.getNBytesLeftInRecord() > 0) {
        std::vector<std::uint32_t> selections;
        TRY(loadValue<std::uint16_t>(archive, selections));
        for (std::size_t i = 0; i < std::min(selections.size(), conditions.size()); ++i)
            conditions[i].selection = static_cast<Selection>(selections[i]);
        // Stored whole-axis selections are exact, so the flag that came with them is dropped. A
        // true flag with the selections none and none stays, and gives allColumns and allRows
        // below.
        if (hasSelection(Selection::allRows) || hasSelection(Selection::allColumns))
            m_olderSelection = false;
    }
    if (m_olderSelection) {
        conditions[0].selection = Selection::allColumns;
        conditions[1].selection = Selection::allRows;
    }
    return success;
}

void RDOlapValueGridDefinition::dumpConditions(KTString& out) const
{
    for (const Condition& condition : conditions) {
        dumpValue(out, condition.dimensionName);
        out += u' ';
        dumpValue(out, condition.value);
        out += u' ';
        dumpValue(out, condition.selection);
        out += u' ';
    }
}

KTCode RDOlapValueGridDefinition::storeQualifications(KTRecordArchive& archive) const
{
    for (const auto& qualification : qualifications)
        TRY(qualification->store(archive));
    return success;
}

// The list already has its length, from the count in the main record, and its entries are filled
// in place. A missing loader matters only when there are entries.
KTCode RDOlapValueGridDefinition::loadQualifications(KTRecordArchive& archive)
{
    RDOlapQualificationLoader loader = qualificationLoader;
    if (!loader && !qualifications.empty())
        return KTRStoreError(codes::notSupported);
    for (auto& qualification : qualifications)
        qualification = TRY(loader(archive));
    return success;
}

void RDOlapValueGridDefinition::dumpQualifications(KTString& out) const
{
    for (const auto& qualification : qualifications) {
        dumpValue(out, qualification->getDimensionName());
        out += u" = ";
        dumpValue(out, qualification->getMemberName());
        out += u' ';
    }
}

// The conditions come last in the record because loadConditions() recognizes older forms by where
// the record ends. The number of qualifications stands in the main record, their contents in the
// parts behind it. The grid itself isn't stored, only its ID and whether there was one;
// resolveAfterLoad() finds it again.
const KTRecordLayout& RDOlapValueGridDefinition::layout()
{
    using Grid = RDOlapValueGridDefinition;
    static constexpr KTRecordField fields[] = {
        exchanged<&Grid::getGridId, &Grid::setGridId>("gridId"),
        stored<&Grid::m_layoutKind>("layout"),
        stored<&Grid::valueKind>("valueKind"),
        stored<&Grid::usesSecondCondition>("usesSecondCondition"),
        stored<&Grid::storedNames>("storedNames"),
        countOf<&Grid::qualifications>("qualifications"),
        exchanged<&Grid::hasGridObject, &Grid::setHasGridObject>("hasGridObject"),
        byHand<&Grid::storeConditions, &Grid::loadConditions, &Grid::dumpConditions>("conditions"),
    };
    static constexpr KTRecordField parts[] = {
        byHand<&Grid::storeQualifications, &Grid::loadQualifications, &Grid::dumpQualifications>("qualifications"),
        innerRecord<&RDValueGridDefinitionBase::endLayout<RecordType::endOfOlapValueGrid>>("end")};
    static constexpr KTRecordLayout layout {
        .type = RecordType::olapValueGrid, .version = 0x0700, .level = 4, .fields = fields, .parts = parts};
    return layout;
}
