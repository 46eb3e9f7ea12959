/*
 * Keeps the groups, summaries and cells of a cross-tab consistent while they are edited, stored
 * and loaded. Work on group options goes through getAllOptions, which leaves out the grand totals,
 * as these have no field. Summaries are addressed by index and percentages by level, so deleting a
 * summary or a group also renumbers what refers to it. After the records have been loaded,
 * finishLoading has to run once to number the groups and complete their options. The visiting
 * functions report the fields that the results depend on.
 */
#include "reportdef/grid/RDCrossTabDefinition.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"

static constexpr std::uint16_t crossTabRecordVersion = 0x0700;

// --- Groups

// Destroying the options announces the end of the name field, which would make the header object delete the grid.
RDCrossTabGroup::~RDCrossTabGroup() { deleteHeaderObjects(); }

// True for the grand total and for every level except the innermost: of levels 0, 1 and 2, the
// last one isn't a total group.
bool RDCrossTabGroup::isTotalGroup() const
{
    return getIndex() == 0 || getIndex() + 1 < getGrid().getDefinition().getNLevels(getAxis());
}

void RDCrossTabGroup::keyGroupOptions()
{
    // The grand total's options have no field, so there is nothing to attach.
    if (getIndex() == 0)
        return;
    // The grid's id stands above the low byte, which holds the group's number from 0: grid 3 and
    // level 2 give 3 * 256 + 1 = 769. Rows and columns may have equal numbers because the kind
    // tells them apart.
    const std::size_t number =
        std::size_t {static_cast<RDCrossTabObject&>(getGrid()).getGridId()} << 8 | (getIndex() - 1);
    options.attach(getAxis() == RDGridAxis::rows ? RDGroupKind::crossTabRow : RDGroupKind::crossTabColumn,
        static_cast<std::int16_t>(number), getGrid().getReport(), true);
    // The condition may have been changed in place, so the header object is brought to the present
    // name field here.
    RDFieldObject* header = getHeaderFieldObject();
    if (header && getGroupNameField() && header->getFieldDefinition() != getGroupNameField())
        (void)header->setFieldDefinition(getGroupNameField()); // a formula that doesn't compile is kept
}

// Rows and columns differ only in their record types. The count stored as "summaryLabels" goes to
// m_labelsToLoad when loading, where loadComponents needs it to know how many labels follow.
KTRecordLayout RDCrossTabGroup::getLayout() const
{
    using Group = RDCrossTabGroup;
    static constexpr KTRecordField fields[] = {
        byHand<&Group::storeGroupRecord, &Group::loadGroupRecord>("group"),
        exchanged<&Group::getSummaryLabelCount, &Group::expectSummaryLabels>("summaryLabels"),
    };
    static constexpr KTRecordField parts[] = {byHand<&Group::storeComponents, &Group::loadComponents>("components")};
    if (getAxis() == RDGridAxis::rows)
        return {RecordType::crossTabRow, crossTabRecordVersion, 1, fields, parts, RecordType::endOfCrossTabRow};
    return {RecordType::crossTabColumn, crossTabRecordVersion, 1, fields, parts, RecordType::endOfCrossTabColumn};
}

KTCode RDCrossTabGroup::store(KTRecordArchive& archive) const { return storeRecord(archive, getLayout(), this); }

KTCode RDCrossTabGroup::load(KTRecordArchive& archive) { return loadRecord(archive, getLayout(), this); }

static constexpr KTRecordLayout conditionStart {RecordType::crossTabCondition, crossTabRecordVersion, 0};
static constexpr KTRecordLayout conditionEnd {RecordType::endOfCrossTabCondition, crossTabRecordVersion, 0};

// The options stand between two marker records, and the header objects follow them. loadComponents
// reads in exactly this order, so the two must be changed together.
KTCode RDCrossTabGroup::storeComponents(KTRecordArchive& archive) const
{
    TRY(storeRecord(archive, conditionStart, this));
    TRY(const_cast<RDGroupOptions&>(options).store(archive)); // which doesn't change them
    TRY(storeRecord(archive, conditionEnd, this));
    return storeHeaderObjects(archive);
}

KTCode RDCrossTabGroup::loadComponents(KTRecordArchive& archive)
{
    TRY(loadRecord(archive, conditionStart, this));
    TRY(options.load(archive));
    TRY(loadRecord(archive, conditionEnd, this));
    return loadHeaderObjects(archive, m_labelsToLoad);
}

std::unique_ptr<RDGridGroup> RDCrossTabDefinition::createGroup(RDGridAxis axis)
{
    return std::make_unique<RDCrossTabGroup>(m_grid, axis);
}

KTResult<RDCrossTabGroup*> RDCrossTabDefinition::addGroup(RDGridAxis axis, const RDGroupOptions& options)
{
    // Only the grand total may lack a condition field, and that one isn't added here.
    if (!options.getConditionField())
        return KTRStoreError(codes::notSupported);
    auto group = std::make_unique<RDCrossTabGroup>(m_grid, axis);
    // Taken before the group is moved into the definition. Moving the unique_ptr leaves the group
    // at its address, so the pointer can be returned.
    RDCrossTabGroup* added = group.get();
    group->options.assign(options);
    TRY(insertGroup(std::move(group)));
    return added;
}

// The pointers lead into the groups themselves, so they are good only until a group is deleted.
std::vector<RDGroupOptions*> RDCrossTabDefinition::getAllOptions() const
{
    std::vector<RDGroupOptions*> all;
    for (RDGridGroup* group : getAllGroups()) {
        if (group->getIndex() > 0)
            all.push_back(&static_cast<RDCrossTabGroup*>(group)->options);
    }
    return all;
}

// 0 is left for summaries that aren't percentages, which getPercentages tests for.
static constexpr std::int32_t toPercentageAxis(RDGridAxis axis) { return axis == RDGridAxis::rows ? 1 : 2; }

// A summary shown at several indexes is listed once. Otherwise pivot would switch its axis twice
// and leave it as it was.
std::vector<RDSummaryFieldDefinition*> RDCrossTabDefinition::getPercentages() const
{
    std::vector<RDSummaryFieldDefinition*> percentages;
    for (std::size_t i = 0; i < getNSummarizedFields(); ++i) {
        auto* summary = castTo<RDSummaryFieldDefinition>(getSummarizedField(i));
        if (summary && summary->getCrossTabAxis() != 0 && std::ranges::count(percentages, summary) == 0)
            percentages.push_back(summary);
    }
    return percentages;
}

// A percentage keeps the group that it is taken of, or takes the one around it.
void RDCrossTabDefinition::deleteGroup(RDGridAxis axis, std::size_t level)
{
    const std::vector<RDSummaryFieldDefinition*> percentages = getPercentages();
    RDGridObjectDefinition::deleteGroup(axis, level);
    for (RDSummaryFieldDefinition* summary : percentages) {
        const std::uint16_t ofWhole = summary->getPercentageLevel();
        // For a percentage of level 2, deleting level 1 or level 2 gives 1, while deleting level 3
        // changes nothing. Percentages along the other axis aren't affected.
        if (summary->getCrossTabAxis() == toPercentageAxis(axis) && level > 0 && level <= ofWhole)
            summary->setPercentageLevel(ofWhole - 1);
    }
}

KTCode RDCrossTabDefinition::pivot()
{
    // The levels stay as they are, because the groups change sides without changing their order;
    // only the axis has to follow.
    for (RDSummaryFieldDefinition* summary : getPercentages()) {
        const bool isOfRows = summary->getCrossTabAxis() == toPercentageAxis(RDGridAxis::rows);
        summary->setCrossTabAxis(toPercentageAxis(isOfRows ? RDGridAxis::columns : RDGridAxis::rows));
    }
    m_grid.style.transpose();
    return RDGridObjectDefinition::pivot();
}

// Counts the groups whose label is shown. The grand total adds a level only if there is no such
// group and it isn't hidden itself: two groups with suppressed labels give 1, or 0 with a hidden
// grand total.
std::size_t RDCrossTabDefinition::getNLabelLevels(RDGridAxis axis) const
{
    auto count = static_cast<std::size_t>(std::ranges::count_if(
        getGroups(axis), [](const auto& group) { return group->getIndex() > 0 && !group->suppressesLabel(); }));
    return count == 0 && !m_grid.style.hidesGrandTotal(axis) ? 1 : count;
}

// Old files may hold one order formula for a row group and a column group. Both get new ones.
static void separateOrderFormulas(std::span<RDGroupOptions* const> groups)
{
    for (RDGroupOptions* group : groups) {
        RDFormulaFieldDefinition* formula = group->getSpecifiedOrderFormula();
        if (formula && std::ranges::count(groups, formula, &RDGroupOptions::getSpecifiedOrderFormula) > 1) {
            // Groups that let go of the formula on this announcement could release it for good, so
            // it is held until the call is over.
            const RDFieldHold<> kept(formula);
            formula->changed(KTChange::goingAway);
        }
    }
}

KTCode RDCrossTabDefinition::finishLoading()
{
    // Comes before the options finish loading, so that each group does so with an order formula of
    // its own.
    separateOrderFormulas(getAllOptions());
    renumberGroups();
    for (RDGroupOptions* options : getAllOptions())
        TRY(options->finishLoading());
    // Runs backwards, so that a deletion doesn't shift the indexes still to be visited. The count
    // is tested anew each time and one summary always stays: of two placeholders, index 1 goes and
    // index 0 remains.
    for (std::size_t i = getNSummarizedFields(); i-- > 0 && getNSummarizedFields() > 1;) {
        if (isPlaceholder(i))
            deleteSummarizedField(i);
    }
    return finishChange();
}

// --- Summaries

KTResult<RDSummaryFieldDefinition*> RDCrossTabDefinition::addSummarizedField(RDSummarySettings settings)
{
    RDReportDefinition* report = m_grid.getReport();
    if (!report)
        return KTRStoreError(codes::notSupported);
    // Overrides what the caller has set: the summary is located in this cross-tab and not in a
    // group of the report.
    settings.group = nullptr;
    settings.crossTab = &static_cast<RDCrossTabObject&>(m_grid);
    settings.isPercentage = false; // the axis says that
    settings.hierarchicalType = 0;
    // Of two equal totals, a host may change one: an amount and its share.
    RDSummaryFieldDefinition& summary = report->getFieldManager().createSummaryField(settings);
    const RDFieldHold<> hold(&summary); // releasing it destroys a new summary that no cell could show
    TRY(addSummarizedField(summary));
    return &summary;
}

// Sort keys name summaries by index, so they have to be adjusted along with the deletion. Without
// index 1, keys for 0, 1 and 2 become keys for 0 and 1: the middle one is dropped and the last one
// moves down.
void RDCrossTabDefinition::deleteSummarizedField(std::size_t index)
{
    const std::vector<RDGroupOptions*> groups = getAllOptions();
    std::vector<std::vector<RDGroupOptions::SortKey>> keysOfGroups;
    for (const RDGroupOptions* options : groups) {
        std::vector<RDGroupOptions::SortKey>& keys = keysOfGroups.emplace_back(options->getSortKeys());
        std::erase_if(keys, [&](const auto& key) { return key.summaryIndex == index; });
        // The comparison counts as 1 for the summaries behind the deleted one and as 0 for those
        // before it.
        for (RDGroupOptions::SortKey& key : keys)
            key.summaryIndex -= key.summaryIndex > index;
    }
    RDGridObjectDefinition::deleteSummarizedField(index);
    // Set only after the deletion, when the new indexes match the summaries that are left.
    for (std::size_t i = 0; i < groups.size(); ++i)
        groups[i]->setSortKeys(std::move(keysOfGroups[i]));
}

// A summarized field that isn't a summary definition is never a placeholder.
bool RDCrossTabDefinition::isPlaceholder(std::size_t index) const
{
    const auto* summary = castTo<RDSummaryFieldDefinition>(getSummarizedField(index));
    return summary && summary->getOperation() == RDSummaryOperation::placeholder;
}

// The cells' content has one axis, so the labels appear on rows or on columns but never on both.
// The first cell stands for all.
bool RDCrossTabDefinition::hasSummaryLabels(RDGridAxis axis) const
{
    return m_grid.style.showSummaryLabels && !getCells().empty() && getCells().front()->content.getAxis() == axis;
}

// --- Fields

std::vector<RDFieldDefinition*> RDCrossTabDefinition::getSummarizedSources() const
{
    std::vector<RDFieldDefinition*> fields;
    for (std::size_t i = 0; i < getNSummarizedFields(); ++i) {
        if (const auto* summary = castTo<RDSummaryFieldDefinition>(getSummarizedField(i)))
            fields.insert(fields.end(), {summary->getSummarizedField(), summary->getSecondField()});
    }
    // Summaries may lack one of the two fields. Nulls are removed here so that callers can use
    // each entry unchecked; fields used by several summaries remain repeated.
    std::erase(fields, nullptr);
    return fields;
}

// Every group has an order formula, but evaluating it for each record serves only a specified order.
void RDCrossTabDefinition::visitGroupFields(RDFieldVisit& visit) const
{
    for (const RDGroupOptions* options : getAllOptions()) {
        const bool isSpecified = options->getSortDirection() == vxSpecifiedOrder;
        for (RDFieldDefinition* field : std::initializer_list<RDFieldDefinition*> {options->getConditionField(),
                 isSpecified ? options->getSpecifiedOrderFormula() : nullptr, options->getGroupNameFormula(),
                 options->getNFormula(), options->getDirectionFormula()}) {
            // Groups needn't have every one of these formulas, and the order formula was replaced
            // by null above if it isn't in use.
            if (field)
                field->visitFields(visit);
        }
    }
}

void RDCrossTabDefinition::visitDataFields(RDFieldVisit& visit) const
{
    visitGroupFields(visit);
    for (RDFieldDefinition* field : getSummarizedSources())
        field->visitFields(visit);
}

// A formula that isn't compiled yet is not held against it.
bool RDCrossTabDefinition::isComputableWhileReadingRecords() const
{
    // Missing fields and uncompiled formulas count as unknown, and what is unknown never makes the
    // answer false.
    auto isKnown = [](const RDFieldDefinition* field) {
        const auto* formula = castTo<RDFormulaFieldDefinition>(field);
        return field && (!formula || formula->isCompiled());
    };
    auto isPrintTime = [&](const RDFieldDefinition* field) { return isKnown(field) && field->isPrintTime(); };
    for (const RDGroupOptions* options : getAllOptions()) {
        const RDFieldDefinition* condition = options->getConditionField();
        // One known condition that isn't recurring, or one group name formula of print time, is
        // enough to rule it out.
        if ((isKnown(condition) && !condition->isRecurring()) || isPrintTime(options->getGroupNameFormula()))
            return false;
    }
    return std::ranges::none_of(getSummarizedSources(), isPrintTime);
}

// --- Cells

static constexpr KTRecordLayout cellEnd {RecordType::endOfCrossTabCell, crossTabRecordVersion, 0};

// The record holds only the cell's own values. Its content comes after the end of that record, and
// an end marker closes both; loadCell follows the same sequence.
KTCode RDCrossTabDefinition::storeCell(KTRecordArchive& archive, const RDGridCell& cell) const
{
    TRY(archive.startRecord(RecordType::crossTabCell, crossTabRecordVersion, 1));
    TRY(cell.store(archive));
    TRY(archive.endRecord());
    TRY(cell.content.store(archive));
    return storeRecord(archive, cellEnd, this);
}

KTCode RDCrossTabDefinition::loadCell(KTRecordArchive& archive, RDGridCell& cell)
{
    std::uint16_t storedVersion = crossTabRecordVersion;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(RecordType::crossTabCell, storedVersion, RecordType::endOfDocument, length));
    TRY(cell.load(archive, *this));
    // Passes over whatever cell.load left unread, so that the content is read from the right
    // place.
    TRY(archive.skipRestOfRecord(0, length));
    TRY(cell.content.load(archive, m_grid));
    return loadRecord(archive, cellEnd, this);
}
