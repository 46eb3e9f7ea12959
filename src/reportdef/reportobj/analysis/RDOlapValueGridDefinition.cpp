/*
 * Holds the two conditions by which a chart shows an OLAP grid, keeps them in step with that grid,
 * and turns them into a query. Changes of the grid arrive in dependeeChanged, which moves the
 * conditions to where their dimensions now lie. buildQuery links a new view to the grid's, applies
 * levels and qualifications to the dimensions, and then arranges the axes so that the first
 * condition ends up on the columns. After loading, resolveAfterLoad must find the grid by its
 * stored id before a query can be built.
 */
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/olap/OlapMembers.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

using Selection = RDOlapValueGridDefinition::Selection;

// Tells a condition on a single named dimension from one that takes a whole axis or selects
// nothing.
static bool selectsOneDimension(const RDOlapValueGridDefinition::Condition& condition)
{
    return condition.selection == Selection::onRow || condition.selection == Selection::onColumn;
}

// --- The grid

void RDOlapValueGridDefinition::setGridObject(RDOlapGridObject* grid) { m_grid.set(grid); }

// A grid that goes away is let go. When its dimensions or axes change, the conditions are updated
// first, and m_olderSelection is then checked against the result. That flag can be lowered here
// but not raised.
void RDOlapValueGridDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    if (!m_grid.is(sender))
        return;
    if (change.code == KTChange::goingAway) {
        setGridObject(nullptr);
    } else if (change.code == KTChange::dimensionsChanged || change.code == KTChange::axesExchanged) {
        ++m_gridChangeCount;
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
        m_grid->visitConditionFormulas(visit);
}

// Hands the present names and values to the grid and takes back what it chooses. The selections
// aren't touched, and changes to other members of the structure aren't taken over. Fails without a
// grid.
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
    m_grid->chooseChartDimensions(found);
    for (std::size_t i = 0; i < conditions.size(); ++i) {
        conditions[i].dimensionName = found.dimensionNames[i];
        conditions[i].value = found.values[i];
    }
    return success;
}

// Adjusts one condition if it names this dimension, and tells whether it did. An empty name
// matches nothing, so an unused condition isn't caught by a nameless dimension.
bool RDOlapValueGridDefinition::followDimension(const RDOlapDimension& dimension, std::size_t index, bool onRow)
{
    Condition& condition = conditions[index];
    if (dimension.name.isEmpty() || dimension.name != condition.dimensionName)
        return false;
    // Level 0 means no level was chosen and stays 0. Other levels are brought into the range of
    // the dimension: 5 becomes 3 when the range is 1 to 3. The inner maximum is needed because
    // clamping to a range whose upper end is below its lower end is undefined.
    if (condition.value != 0)
        condition.value =
            std::clamp<std::uint32_t>(condition.value, dimension.lowest, std::max(dimension.lowest, dimension.highest));
    condition.selection = onRow ? Selection::onRow : Selection::onColumn;
    // Keeps the conditions off the same axis. If the first was onColumn and the second allRows,
    // and the dimension moved to the rows, the result is onRow and allColumns. The index 1 - index
    // relies on there being exactly two conditions.
    Selection& other = conditions[1 - index].selection;
    if (other == (onRow ? Selection::allRows : Selection::allColumns))
        other = onRow ? Selection::allColumns : Selection::allRows;
    return true;
}

void RDOlapValueGridDefinition::updateFromGridChange(KTChange::Code code)
{
    if (code == KTChange::axesExchanged && !m_olderSelection) {
        for (Condition& condition : conditions) {
            // One pass with an else, so that a selection just changed isn't changed back.
            if (condition.selection == Selection::allColumns)
                condition.selection = Selection::allRows;
            else if (condition.selection == Selection::allRows)
                condition.selection = Selection::allColumns;
        }
        return;
    }

    // Notes for each condition whether its dimension is still on an axis. A condition left
    // unmarked after both axes has lost its dimension.
    std::array<bool, 2> isFound {};
    std::vector<RDOlapDimension> columns = m_grid->describeDimensions(RDGridAxis::columns);
    auto follow = [&](const std::vector<RDOlapDimension>& dimensions, bool onRow) {
        for (const RDOlapDimension& dimension : dimensions) {
            // Both conditions are tried for each dimension, as they may name the same one at
            // different levels. The result is added to the mark, so later dimensions that don't
            // match can't clear it.
            for (std::size_t i = 0; i < conditions.size(); ++i)
                isFound[i] |= followDimension(dimension, i, onRow);
        }
    };
    follow(columns, false);
    follow(m_grid->describeDimensions(RDGridAxis::rows), true);

    auto& [first, second] = conditions;
    // A first condition without its dimension falls back to the first column dimension at its
    // lowest level, and the second is emptied. With no columns to fall back to, both stay as they
    // are.
    if (selectsOneDimension(first) && !isFound[0]) {
        if (columns.empty())
            return;
        first = {columns.front().name, columns.front().lowest, Selection::onColumn};
        second = {};
    }
    // Compared after the first condition may have been replaced. The same dimension at two levels,
    // say 1 and 2, is a valid pair; the same level twice isn't, and the second condition is then
    // emptied.
    const bool isSame = first.dimensionName == second.dimensionName && first.value == second.value;
    if (selectsOneDimension(second) && (!isFound[1] || isSame))
        second = {};
}

// Returns the highest level of the dimension that the condition names, looking at the columns
// before the rows. The result is 0 when it is on neither axis, and an error without a grid or for
// an index beyond the conditions.
KTResult<std::uint16_t> RDOlapValueGridDefinition::matchGridDimensions(std::size_t conditionIndex)
{
    if (!m_grid || conditionIndex >= conditions.size())
        return KTRStoreError(codes::notSupported);
    const KTString& name = conditions[conditionIndex].dimensionName;
    for (const RDGridAxis axis : {RDGridAxis::columns, RDGridAxis::rows}) {
        const std::vector<RDOlapDimension> dimensions = m_grid->describeDimensions(axis);
        auto found = std::ranges::find(dimensions, name, &RDOlapDimension::name);
        if (found != dimensions.end())
            return found->highest;
    }
    return std::uint16_t {0};
}

// --- The query

bool RDOlapValueGridDefinition::showsOneDimensionTwice() const
{
    // The levels don't matter here, just the names.
    return std::ranges::all_of(conditions, selectsOneDimension)
        && conditions[0].dimensionName == conditions[1].dimensionName;
}

KTResult<OlapView> RDOlapValueGridDefinition::buildQuery() const
{
    if (!m_grid)
        return KTRStoreError(codes::notSupported);
    OlapView query;
    TRY(query.linkToView(TRY(m_grid->getBoundView())));
    // All qualified dimensions are checked before the query is changed, and the error carries the
    // name of the one that doesn't exist.
    for (const auto& qualification : qualifications) {
        if (!query.findDimension(qualification->getDimensionName()))
            return KTRStoreError(codes::olapMetaDataFailed, {}, qualification->getDimensionName());
    }
    for (const OlapAxisNumber axis : {OlapAxisNumber::rows, OlapAxisNumber::columns}) {
        // An axis that a condition takes whole keeps all its dimensions as they are.
        if (hasSelection(axis == OlapAxisNumber::rows ? Selection::allRows : Selection::allColumns))
            continue;
        // Goes from the last place to the first, so a dimension moved to the pages doesn't shift
        // those still to be visited. The name is passed as a copy, because the dimension it comes
        // from may be moved during the call.
        for (std::size_t place = query.getAxis(axis).dimensions.size(); place-- > 0;) // dimensions may leave the axis
            TRY(applySelectionToDimension(query, KTString(query.getAxis(axis).dimensions[place].name)));
    }
    TRY(arrangeQueryAxes(query));
    return query;
}

// The value of a condition is the level to show. With 0 the members stay as the grid has them.
KTCode RDOlapValueGridDefinition::applySelectionToDimension(OlapView& query, const KTString& name) const
{
    OlapDimension& dimension = *query.findDimension(name);
    // The second condition is asked first, so its level wins when both name the same dimension:
    // with levels 1 and 2, level 2 is shown.
    for (const Condition* condition : {&conditions[1], &conditions[0]}) {
        if (!dimension.isNamed(condition->dimensionName))
            continue;
        if (const auto level = static_cast<std::uint16_t>(condition->value); level != 0) {
            dimension.selectLevels({level, level});
            dimension.opened.clear();
        }
        return success;
    }
    // Reached for dimensions that no condition names. Without a qualification they stay on their
    // axis.
    auto found = std::ranges::find_if(
        qualifications, [&](const auto& one) { return dimension.isNamed(one->getDimensionName()); });
    if (found == qualifications.end())
        return success;
    dimension.opened.clear();
    // The dimension goes to the pages unless it is the last on its axis, which would be left
    // empty. The last one stays and is tied to the text of the member instead. After a move the
    // name is used, not the reference taken earlier.
    if (query.getAxis(query.locate(name)->axis).dimensions.size() > 1)
        TRY(query.moveDimension(name, OlapAxisNumber::pages));
    else
        setSelectionMemberText(dimension, (*found)->getMemberName());
    return query.setCurrentMember(name, (*found)->getMemberName());
}

// Brings the first condition to the columns. If the conditions lie on different axes, or show one
// dimension twice, exchanging the axes is enough. Otherwise a dimension has to change its axis
// first.
KTCode RDOlapValueGridDefinition::arrangeQueryAxes(OlapView& query) const
{
    using enum OlapAxisNumber;
    auto getAxisOf = [](const Condition& condition) {
        if (condition.selection == Selection::onRow || condition.selection == Selection::allRows)
            return rows;
        return condition.selection == Selection::onColumn || condition.selection == Selection::allColumns ? columns
                                                                                                          : pages;
    };
    auto getNameAt = [&](OlapAxisNumber axis, std::size_t place) { return query.getAxis(axis).dimensions[place].name; };
    const OlapAxisNumber first = getAxisOf(conditions[0]);
    if (first != pages && (first != getAxisOf(conditions[1]) || showsOneDimensionTwice())) {
        if (first == rows)
            query.exchangeAxes();
        return success;
    }

    // Both conditions lie on one axis. Its outer dimension takes the place of what the other axis has.
    for (const OlapAxisNumber axis : {rows, columns}) {
        if (query.getAxis(axis).dimensions.size() != 2 || query.getAxis(otherAxis(axis)).dimensions.empty())
            continue;
        // With rows {A, B} and columns {C}, B goes to the columns, giving {C, B}, and then C to
        // the pages, which leaves A against B. Done in this order, the other axis is never empty
        // in between.
        TRY(query.moveDimension(getNameAt(axis, 1), otherAxis(axis), 1));
        TRY(query.moveDimension(getNameAt(otherAxis(axis), 0), pages));
        // Without this, an axis that has just received a dimension could itself have two and send
        // one back.
        break;
    }
    // A name that isn't in the query has no place, and the axes then stay as they are.
    if (const auto place = query.locate(conditions[0].dimensionName); place && place->axis == rows)
        query.exchangeAxes();
    return success;
}

// Finds the captions of all members at the given level whose ancestor, at the level of the first
// condition, is displayed with this text. With condition level 1 and level 2, the text of a year
// yields the captions beneath that year. Ancestors with equal texts all contribute, and no match
// gives an empty list.
KTResult<std::vector<KTString>> RDOlapValueGridDefinition::getChildMemberNames(
    const KTString& displayText, std::uint16_t level) const
{
    if (!m_grid)
        return KTRStoreError(codes::notSupported);
    const std::shared_ptr<OlapView> view = TRY(m_grid->getBoundView());
    const KTString& dimension = conditions[0].dimensionName;
    const OlapHierarchy* hierarchy = TRY(view->getHierarchy(dimension));
    const OlapDimension* shown = view->findDimension(dimension);
    if (!shown)
        return KTRStoreError(codes::olapMetaDataFailed, {}, dimension);
    // The texts must be formed as the grid forms them, or the comparison below wouldn't match.
    const OlapDisplayKind kind = getMemberDisplayKind(*shown, m_grid->getDefinition().qualifiesDimensions);
    std::vector<KTString> names;
    for (const OlapMember& member : hierarchy->getMembers()) {
        const OlapMember* ancestor = member.getAncestor(static_cast<std::uint16_t>(conditions[0].value));
        if (member.level == level && ancestor && formatMemberText(*ancestor, kind) == displayText)
            names.push_back(member.caption);
    }
    return names;
}

// --- Records

std::uint8_t RDOlapValueGridDefinition::getGridId() const { return m_grid ? m_grid->getGridId() : 0; }

KTCode RDOlapValueGridDefinition::store(KTRecordArchive& archive)
{
    // Must come before the base class writes the record, which holds the conditions. The view
    // itself isn't used.
    if (m_grid && m_grid->isInOlderForm()) // converting the grid converts the conditions too
        TRY(m_grid->getBoundView());
    return RDValueGridDefinitionBase::store(archive);
}

// Connects the loaded definition to its grid. Nothing is done if it has one already or if the
// record says there is none. A report without grids is an error.
KTCode RDOlapValueGridDefinition::resolveAfterLoad()
{
    if (m_grid || !m_hasGridObject)
        return success;
    const std::span<RDOlapGridObject* const> grids = m_report.olapGrids;
    if (grids.empty())
        return KTRStoreError(codes::notSupported);
    auto found = std::ranges::find(grids, m_gridId, &RDOlapGridObject::getGridId);
    // An id that no grid has leads to the last grid of the report.
    setGridObject(found == grids.end() ? grids.back() : *found);
    return m_grid->isInOlderForm() ? refreshFromGrid() : success;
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
    // The flag is also written for newer selections that take a whole axis, since older readers
    // know nothing else. loadConditions tells the cases apart by the list after it: {onColumn,
    // allRows} lowers the flag again, while {none, none} leaves it raised.
    TRY(archive.store(m_olderSelection || hasSelection(Selection::allRows) || hasSelection(Selection::allColumns)));
    TRY(archive.store(count));
    for (const Condition& condition : conditions)
        TRY(archive.store(static_cast<std::uint32_t>(m_olderSelection ? Selection::none : condition.selection)));
    return success;
}

// Older records end before the flag or before the selections. Entries beyond the second condition are skipped.
KTCode RDOlapValueGridDefinition::loadConditions(KTRecordArchive& archive)
{
    // Starts from empty conditions, so lists with fewer than two entries leave the rest at their
    // defaults.
    conditions = {};
    auto loadList = [&](auto member) -> KTCode {
        std::uint16_t count = 0;
        TRY(archive.loadCount(count, sizeof(std::uint32_t)));
        for (std::size_t i = 0; i < count; ++i) {
            // Entries beyond the second must still be read, or the next list would start at the
            // wrong position.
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
        if (hasSelection(Selection::allRows) || hasSelection(Selection::allColumns))
            m_olderSelection = false;
    }
    if (m_olderSelection) {
        // The older form has no selections of its own, so they are filled in here for hasSelection
        // and the query to work with.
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

KTCode RDOlapValueGridDefinition::loadQualifications(KTRecordArchive& archive)
{
    // The list has its length from the count among the record's fields, so this fills each place
    // and adds none.
    for (auto& qualification : qualifications)
        qualification = TRY(RDOlapGridQualifyDimCondition::createFromArchive(archive));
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

KTRecordLayout RDOlapValueGridDefinition::layout()
{
    using Grid = RDOlapValueGridDefinition;
    // The conditions must stay last, because loadConditions takes the bytes left in the record as
    // the sign of whether the flag and the selections are there. The id is written from the
    // connected grid, and after loading it serves resolveAfterLoad.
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
    // Qualifications are records of their own after the fields, so their count is known by the
    // time they are read.
    static constexpr KTRecordField parts[] = {
        byHand<&Grid::storeQualifications, &Grid::loadQualifications, &Grid::dumpQualifications>("qualifications"),
        innerRecord<&RDValueGridDefinitionBase::endLayout<RecordType::endOfOlapValueGrid>>("end")};
    return {.type = RecordType::olapValueGrid, .level = 4, .fields = fields, .parts = parts};
}
