/*
 * Keeps the values, conditions and sort fields of a grid that summarises report records, and
 * stores and loads them. Values made here are summaries owned by m_summaries and used through
 * m_valueFields. conditionSorting refers to the same summaries, so a removal drops the sort fields
 * first, then the value, then summaries that are no longer needed. Conditions are copies owned by
 * the grid and numbered by their places. Loading takes the counts from the record's fields, then
 * values, conditions and sort fields in that order, and resolveAfterLoad builds values and a
 * condition from the pending fields of older charts.
 */
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

RDDetailValueGridDefinition::~RDDetailValueGridDefinition()
{
    conditionSorting = {}; // the users of the summaries are destroyed first
    // Runs while m_summaries still exists, since removing the values ends by sweeping that list.
    RDDetailValueGridDefinition::removeAllValueFields();
}

// --- Values

RDSummaryFieldDefinition& RDDetailValueGridDefinition::keepSummary(std::unique_ptr<RDSummaryFieldDefinition> summary)
{
    // The summary goes into the owning list before it is used as a value. The reference stays good
    // when the list grows, because the list holds pointers and the summary itself doesn't move.
    RDSummaryFieldDefinition& kept = *m_summaries.emplace_back(std::move(summary));
    addValueField(kept);
    return kept;
}

RDSummaryFieldDefinition& RDDetailValueGridDefinition::addSummary(const RDSummarySettings& settings)
{
    auto summary = std::make_unique<RDSummaryFieldDefinition>(&m_report.getFieldManager(), settings, *this);
    summary->recomputeValueType();
    return keepSummary(std::move(summary));
}

// A summary that is notifying its dependents of a lost field is still held, and is removed next time.
void RDDetailValueGridDefinition::removeUnneededSummaries()
{
    std::erase_if(m_summaries, [](const auto& summary) { return !summary->isNeeded(); });
}

// A sort field that was notified of the deletion before us has already lost its field.
void RDDetailValueGridDefinition::removeSortFieldsOf(const RDFieldDefinition& field)
{
    for (SortFields& sorting : conditionSorting) {
        std::erase_if(
            sorting, [&](const auto& sortField) { return !sortField->getField() || sortField->getField() == &field; });
    }
}

// Does nothing when the place has no field or already has this one. The order matters: sort fields
// let go of the old field while it still exists, and the last step may destroy it, so old must not
// be used after that.
void RDDetailValueGridDefinition::setValueField(std::size_t index, RDFieldDefinition& field)
{
    RDFieldDefinition* old = getValueField(index);
    if (!old || old == &field)
        return;
    removeSortFieldsOf(*old);
    RDStandardValueGridDefinition::setValueField(index, field);
    removeUnneededSummaries();
}

void RDDetailValueGridDefinition::addValueField(RDFieldDefinition& field)
{
    RDStandardValueGridDefinition::addValueField(field);
    // A new value takes over the flag of the last one, or 0 when there is none: flags {0, 1}
    // become {0, 1, 1} with a third value. While a record is loaded, the flags are already there
    // before the values, and the size check keeps them from growing again.
    if (summariseFlags.size() < m_valueFields.size())
        summariseFlags.push_back(summariseFlags.empty() ? 0 : summariseFlags.back());
    removeUnneededSummaries();
}

// Follows the same order as setValueField, because the old field may be destroyed by the final
// sweep.
void RDDetailValueGridDefinition::removeValueField(std::size_t index)
{
    RDFieldDefinition* old = getValueField(index);
    if (!old)
        return;
    removeSortFieldsOf(*old);
    RDStandardValueGridDefinition::removeValueField(index);
    // The last flag is kept even when the last value goes. With one value and flags {1}, removal
    // leaves {1}, and the next value added finds that flag in place instead of starting at 0.
    if (index < summariseFlags.size() && summariseFlags.size() > 1)
        summariseFlags.erase(summariseFlags.begin() + static_cast<std::ptrdiff_t>(index));
    removeUnneededSummaries();
}

// Sorting by values that aren't there couldn't be stored.
void RDDetailValueGridDefinition::removeAllValueFields()
{
    conditionSorting = {};
    RDStandardValueGridDefinition::removeAllValueFields();
    // Unlike removeValueField this leaves no flag behind, so the next value starts with 0.
    summariseFlags.clear();
    removeUnneededSummaries();
}

// One field can be both the extra field and a source of values, so the second step also runs after
// the extra field has been cleared.
void RDDetailValueGridDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    if (change.code != KTChange::goingAway)
        return;
    if (&sender == m_extraField.get())
        m_extraField.set(nullptr);
    removeLeavingField(sender);
}

// --- Conditions

// Names of specified order are told apart by the number: one for the first condition, one for all others. A removed
// condition takes its names along, also when another condition had the same.
void RDDetailValueGridDefinition::numberConditions()
{
    // Zero stands for no number yet. Conditions added before setSerialNumber stay as they are
    // until it calls this method.
    if (m_numbers[0] == 0)
        return;
    // All conditions are attached anew, because a removal shifts the places. With numbers 6 and 7,
    // conditions A, B, C have 6, 7, 7; once A is gone, B must change from 7 to 6.
    for (std::size_t i = 0; i < m_conditions.size(); ++i) {
        RDGroupOptions& condition = *m_conditions[i];
        condition.setActive(false); // with another number it gets names of its own
        condition.attach(
            RDGroupKind::detailValueGrid, static_cast<std::int16_t>(m_numbers[i == 0 ? 0 : 1]), &m_report, true);
    }
}

void RDDetailValueGridDefinition::setSerialNumber(std::uint16_t number)
{
    // Each serial number yields a pair of its own, so that neighbouring grids don't share names: 5
    // gives 10 and 11, 6 gives 12 and 13.
    m_numbers[0] = static_cast<std::uint16_t>(2 * number);
    m_numbers[1] = static_cast<std::uint16_t>(m_numbers[0] + 1);
    numberConditions();
}

// Adds a copy, so the caller keeps its own options. A fourth condition is ignored without an
// error.
void RDDetailValueGridDefinition::addCondition(const RDGroupOptions& options)
{
    constexpr std::size_t most = 3;
    if (m_conditions.size() >= most)
        return;
    m_conditions.push_back(options.clone());
    numberConditions();
}

void RDDetailValueGridDefinition::setCondition(std::size_t index, const RDGroupOptions& options)
{
    // Just the first two places can be replaced. Index 2 is refused even when there is a third
    // condition.
    if (index >= std::min<std::size_t>(m_conditions.size(), 2))
        return;
    // The copy is made first, because options may be the very condition that is deactivated and
    // replaced below.
    std::unique_ptr<RDGroupOptions> copy = options.clone();
    m_conditions[index]->setActive(false);
    m_conditions[index] = std::move(copy);
    numberConditions();
}

void RDDetailValueGridDefinition::removeCondition(std::size_t index)
{
    if (index >= m_conditions.size())
        return;
    m_conditions.erase(m_conditions.begin() + static_cast<std::ptrdiff_t>(index));
    if (index < conditionSorting.size())
        conditionSorting[index].clear();
    for (const RDFieldUse<>& value : m_valueFields) { // a percentage keeps its condition, or takes the one around it
        auto* summary = castTo<RDSummaryFieldDefinition>(value.get());
        // Levels count from 1 here, with the condition at index 0 as level 1. Removing index 1
        // turns level 3 into 2, which is the same condition at its new place, and level 2 into 1,
        // while level 1 stays. Level 0 is never above an index, so the subtraction can't go below
        // zero.
        if (summary && summary->getPercentageLevel() > index)
            summary->setPercentageLevel(summary->getPercentageLevel() - 1);
    }
    numberConditions();
}

// Drops the conditions in both directions, and also when the setting doesn't change, so conditions
// have to be added after this call.
void RDDetailValueGridDefinition::setForEachRecord(bool forEachRecord)
{
    m_forEachRecord = forEachRecord;
    removeAllConditions();
}

// --- Queries

bool RDDetailValueGridDefinition::isSingleSeries() const
{
    // A grid that is neither for each record nor has a condition isn't a single series, even with
    // one value.
    return m_valueFields.size() == 1 && (m_forEachRecord || m_conditions.size() == 1);
}

static bool isPrintTime(const RDFieldDefinition* field) { return field && field->isPrintTime(); }

bool RDDetailValueGridDefinition::hasPrintTimeSource() const
{
    // Looks at the field that is summarised, not at the summary. Values that aren't summaries
    // don't count.
    return std::ranges::any_of(m_valueFields, [](const auto& field) {
        auto* summary = castTo<RDSummaryFieldDefinition>(field.get());
        return summary && isPrintTime(summary->getSummarizedField());
    });
}

bool RDDetailValueGridDefinition::hasOnly(bool (*isSuch)(const RDFieldDefinition*)) const
{
    // A grid for each record shows more than its value fields, so the answer is no before the
    // fields are looked at.
    return !m_forEachRecord && RDStandardValueGridDefinition::hasOnly(isSuch);
}

bool RDDetailValueGridDefinition::isZeroOfNothing() const
{
    return !isUnsummarised(0) && RDStandardValueGridDefinition::isZeroOfNothing();
}

bool RDDetailValueGridDefinition::hasPercentageValue() const
{
    return std::ranges::any_of(m_valueFields, [](const auto& field) {
        auto* summary = castTo<RDSummaryFieldDefinition>(field.get());
        return summary && summary->isPercentage();
    });
}

bool RDDetailValueGridDefinition::hasSortedOrHierarchicalGroups() const
{
    // Asks about the groups of the whole report, not about the conditions of this grid.
    return !m_report.sorting.getGroupFields().empty()
        || std::ranges::any_of(m_report.getAreaPairs(), [](RDAreaPair* pair) {
               const RDGroupOptions* options = pair->getGroupOptions();
               return options && options->isHierarchicalGrouping();
           });
}

// True when nothing in the grid has to wait until the records have been read: no sorted or
// hierarchical groups, no percentages, and no print time field as extra field, as condition field
// or beneath a value.
bool RDDetailValueGridDefinition::canComputeWhileReading() const
{
    if (hasSortedOrHierarchicalGroups() || hasPercentageValue() || isPrintTime(m_extraField.get()))
        return false;
    if (std::ranges::any_of(
            m_conditions, [](const auto& condition) { return isPrintTime(condition->getConditionField()); }))
        return false;
    // The visit goes through summaries down to the fields they draw on. The value itself is left
    // out of the test, so a summary isn't ruled out by its own print time state, just by that of
    // its sources.
    return std::ranges::all_of(m_valueFields, [](const auto& value) {
        RDFieldVisit visit;
        visit.throughSummaries = true;
        value->visitFields(visit);
        return std::ranges::none_of(
            visit.fields, [&](const RDFieldDefinition* field) { return field != value.get() && field->isPrintTime(); });
    });
}

void RDDetailValueGridDefinition::visitFields(RDFieldVisit& visit) const
{
    RDStandardValueGridDefinition::visitFields(visit);
    if (m_extraField)
        m_extraField->visitFields(visit);
}

// Splits the condition formulas in two: a call with true and one with false together yield each
// condition's formula once. Conditions without a formula are passed over.
void RDDetailValueGridDefinition::visitConditionFields(std::vector<RDFieldDefinition*>& fields, bool sorted) const
{
    for (const auto& condition : m_conditions) {
        if (condition->usesGroupSorting() == sorted && condition->getNFormula())
            fields.push_back(condition->getNFormula());
    }
}

// --- Charts of older files

KTCode RDDetailValueGridDefinition::resolveAfterLoad()
{
    // The exchange empties the pending list, so a second call adds no values twice.
    for (RDFieldDefinition* source : std::exchange(pendingValueSources, {})) {
        RDSummarySettings settings {.field = source};
        // When the source is itself a summary, the grid gets its own summary of the same field
        // with the same operation, rather than a summary of a summary.
        if (auto* summary = castTo<RDSummaryFieldDefinition>(source)) {
            settings.field = summary->getSummarizedField();
            settings.operation = summary->getOperation();
        }
        auto value = std::make_unique<RDSummaryFieldDefinition>(&m_report.getFieldManager(), settings, *this);
        value->recomputeValueType();
        keepSummary(std::move(value));
    }
    // Comes after the values, because the sorting of the condition is found by comparing with
    // them.
    return pendingConditionField ? takePendingConditionField() : success;
}

// Turns the condition field of an older chart into a condition. It copies the first plain report
// group on that field, or makes a group in original order if there is none. The sorting of the
// report group is carried over where the grid has a value that matches the total sorted by.
KTCode RDDetailValueGridDefinition::takePendingConditionField()
{
    RDFieldDefinition* field = std::exchange(pendingConditionField, nullptr);
    std::unique_ptr<RDGroupOptions> condition;
    std::optional<std::uint16_t> groupLevel;
    for (RDAreaPair* pair : m_report.getAreaPairs()) {
        const RDGroupOptions* options = pair->getGroupOptions();
        if (!options || options->getConditionField() != field)
            continue;
        // The level comes from the first group on the field, plain or not, so it can belong to
        // another group than the one copied.
        if (!groupLevel)
            groupLevel = pair->getGroupLevel();
        if (!condition && options->isPlainGroup()) {
            condition = options->clone();
            // The copy belongs to the grid and must not go on pointing to the area pair of the
            // report group.
            condition->setAreaPair(nullptr);
        }
    }
    if (!condition)
        condition = std::make_unique<RDGroupOptions>(field, 0, vxOriginalOrder);

    for (const RDSortField* sortField : m_report.sorting.getGroupFields()) {
        auto* total = castTo<RDSummaryFieldDefinition>(sortField->getField());
        // If no group was found, groupLevel is empty and differs from each level, so no sorting is
        // taken over.
        if (!total || !total->getGroup() || total->getGroup()->getGroupLevel() != groupLevel)
            continue;
        for (const RDFieldUse<>& value : m_valueFields) {
            auto* summary = castTo<RDSummaryFieldDefinition>(value.get());
            if (summary && summary->getSummarizedField() == total->getSummarizedField()
                && summary->getOperation() == total->getOperation())
                conditionSorting[0].push_back(std::make_unique<RDSortField>(summary, sortField->direction));
        }
    }
    // With nothing to sort by, the limit that came with the copied group is set to 0. The other
    // two settings are passed back unchanged.
    if (conditionSorting[0].empty())
        condition->setGroupSortLimits(0, condition->discardsOthers(), condition->includesTies());
    addCondition(*condition);
    return success;
}

// --- Records

// The values by which the groups of a condition are sorted, by their places among all values. The sort fields follow.
namespace {
struct SortPlaces {
    std::vector<std::int16_t> places;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {stored<&SortPlaces::places>("places")};
        return {.type = RecordType::valueGridSortFields,
            .level = 4,
            .fields = fields,
            .stopType = RecordType::endOfDetailValueGrid};
    }
};
} // namespace

static constexpr KTRecordLayout endOfSortFields {
    .type = RecordType::endOfValueGridSortFields, .level = 1, .stopType = RecordType::endOfDetailValueGrid};

// Writes the places, the sort fields without their fields, and an end record. With values A, B, C
// and sorting by C, then A, the places are {2, 0}. They are gathered before anything is written,
// so a sort field whose field is lost or isn't a value fails without leaving half a list. An empty
// sorting still writes its places record and the end.
KTCode RDDetailValueGridDefinition::storeSortFields(KTRecordArchive& archive, const SortFields& sortFields) const
{
    SortPlaces places;
    for (const auto& sortField : sortFields) {
        const RDFieldDefinition* field = sortField->getField();
        std::optional<std::size_t> place = field ? indexOfValueField(*field) : std::nullopt;
        if (!place || *place > INT16_MAX)
            return KTRStoreError(codes::notSupported);
        places.places.push_back(static_cast<std::int16_t>(*place));
    }
    TRY(storeRecord(archive, places));
    for (const auto& sortField : sortFields)
        TRY(sortField->storeWithoutField(archive));
    return storeRecord(archive, endOfSortFields, nullptr);
}

// The values must be loaded already, since each place is looked up among them. A record that isn't
// found means no sorting and is no error.
KTCode RDDetailValueGridDefinition::loadSortFields(KTRecordArchive& archive, SortFields& sortFields)
{
    sortFields.clear();
    SortPlaces places;
    const KTCode code = loadRecord(archive, places);
    if (code == codes::recordNotFound)
        return success;
    TRY(code);
    for (const std::int16_t place : places.places) {
        // The sign is tested before the cast, which would turn -1 into a huge index.
        RDFieldDefinition* field = place < 0 ? nullptr : getValueField(static_cast<std::size_t>(place));
        if (!field)
            return KTRStoreError(codes::notSupported);
        auto sortField = std::make_unique<RDSortField>();
        TRY(loadRecord(archive, *sortField));
        // The stored sort field has no field of its own, so it is set from the place.
        sortField->setField(field);
        sortFields.push_back(std::move(sortField));
    }
    return loadRecord(archive, endOfSortFields, nullptr);
}

// No counts are written here; they are fields of the grid's record. loadContent must read in this
// same order, with the sortings last because they refer to values by place.
KTCode RDDetailValueGridDefinition::storeContent(KTRecordArchive& archive) const
{
    for (const RDFieldUse<>& value : m_valueFields)
        TRY(value->store(archive));
    for (const auto& condition : m_conditions)
        TRY(condition->store(archive));
    for (const SortFields& sorting : conditionSorting)
        TRY(storeSortFields(archive, sorting));
    return success;
}

KTCode RDDetailValueGridDefinition::loadContent(KTRecordArchive& archive)
{
    for (; m_valuesToLoad > 0; --m_valuesToLoad) {
        auto summary =
            std::make_unique<RDSummaryFieldDefinition>(&m_report.getFieldManager(), RDSummarySettings(), *this);
        TRY(summary->load(archive));
        summary->setOwner(this);
        keepSummary(std::move(summary));
    }
    for (; m_conditionsToLoad > 0; --m_conditionsToLoad) {
        // Loaded conditions go straight into the list without a copy, and without a number until
        // numberConditions runs next.
        auto condition = std::make_unique<RDGroupOptions>();
        TRY(condition->load(archive));
        TRY(condition->finishLoading());
        m_conditions.push_back(std::move(condition));
    }
    for (SortFields& sorting : conditionSorting)
        TRY(loadSortFields(archive, sorting));
    return success;
}

void RDDetailValueGridDefinition::dumpContent(KTString& out) const
{
    for (const RDFieldUse<>& value : m_valueFields) {
        out += u"\nvalue ";
        dumpInnerRecord(out, value->getLayout(), value.get());
    }
    for (const auto& condition : m_conditions) {
        out += u"\ncondition ";
        dumpValue(out, *condition);
    }
    for (const SortFields& sorting : conditionSorting) {
        out += u"\nsorting";
        for (const auto& sortField : sorting) {
            out += u' ';
            dumpFieldRef(out, sortField->getField());
            // Any direction other than descending is shown as ascending.
            out += sortField->direction == vxDescendingOrder ? u" descending" : u" ascending";
        }
    }
}

// Older records end after the counts, or before the first option.
void RDDetailValueGridDefinition::setStoredConditionCount(std::uint32_t count)
{
    m_conditionsToLoad = count;
    // Raised with the count and lowered by setShowsTotals, so it stays raised when the record ends
    // before that option. This depends on the order of the fields in layout.
    lacksTotalsOption = true;
}

void RDDetailValueGridDefinition::setShowsTotals(bool option)
{
    showsTotals = option;
    lacksTotalsOption = false;
}

KTRecordLayout RDDetailValueGridDefinition::layout()
{
    using Detail = RDDetailValueGridDefinition;
    // The order is that of the stored record. Both counts come before the content that uses them
    // up, and summariseFlags before the values, which addValueField relies on.
    static constexpr KTRecordField fields[] = {
        exchanged<&Detail::getValueCount, &Detail::setValueCount>("values"),
        exchanged<&Detail::getStoredConditionCount, &Detail::setStoredConditionCount>("conditions"),
        stored<&Detail::m_forEachRecord>("forEachRecord"),
        reserved<std::int16_t {1}>(),
        stored<&Detail::summariseFlags>("summariseFlags"),
        exchanged<&Detail::getShowsTotals, &Detail::setShowsTotals>("option"),
        fieldReference<&Detail::m_extraField>("extraField"),
    };
    static constexpr KTRecordField parts[] = {
        byHand<&Detail::storeContent, &Detail::loadContent, &Detail::dumpContent>("content"),
        innerRecord<&RDValueGridDefinitionBase::endLayout<RecordType::endOfDetailValueGrid>>("end")};
    return {.type = RecordType::detailValueGrid, .level = 4, .fields = fields, .parts = parts};
}
