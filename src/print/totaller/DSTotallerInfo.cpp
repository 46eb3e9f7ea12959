/*
 * Turns the group options and summaries of a report or chart into the description that a totaller
 * works from. Levels are filled from the report inwards, and a percentage finds or adds the total
 * it is divided by in the list of its own or an outer level. Percentages and sort keys refer to
 * summaries by index, so summaries may only be appended to a list, and a level's sort keys are
 * looked up after its summaries are in.
 */
#include "print/totaller/DSTotallerInfo.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

static void deriveGroupSettings(DSSubtotalInfo& info, const RDGroupOptions& options, KTCase letterCase)
{
    RDFieldDefinition* field = options.getConditionField();
    // Without a formula, specified order falls back to grouping by the condition field.
    info.isSpecifiedOrder = options.getSortDirection() == vxSpecifiedOrder && options.getSpecifiedOrderFormula();
    info.groupingField = info.isSpecifiedOrder ? options.getSpecifiedOrderFormula() : field;
    info.secondaryField = info.isSpecifiedOrder && options.keepsOtherValuesInOwnGroups() ? field : nullptr;
    info.groupNameField = options.getGroupNameField();
    info.condition = options.getCondition();
    info.keepsArrivalOrder = keepsArrivalOrder(options);
    info.comparesBooleanChanges = info.keepsArrivalOrder && field && field->getValueType() == RDValueType::boolean;
    info.marksOthers = info.isSpecifiedOrder && options.spareOption != 0;
    info.key.letterCase = info.parentID.letterCase = info.instanceID.letterCase = letterCase;
    info.key.addGroupValues(options);

    info.topN = static_cast<std::uint32_t>(std::max<std::int32_t>(options.getTopN(), 0));
    // A count takes precedence: 5 groups and 20 percent give topN 5 and topPercent 0. A negative
    // count has become 0 above and leaves the percentage in force.
    info.topPercent = info.topN == 0 ? std::max(options.getTopPercent(), 0.0) : 0;
    info.discardsOthers = options.discardsOthers();
    info.includesTies = options.includesTies();

    if (options.isHierarchicalGrouping()) {
        info.parentID.addSortField(*options.getParentIDField(), vxAscendingOrder);
        info.instanceID.addSortField(*options.getInstanceIDField(), vxAscendingOrder);
    }
}

static bool belongsToLevel(const RDSummaryFieldDefinition& summary, std::size_t level)
{
    return summary.getLocation() == RDSummaryFieldDefinition::Location::group
        && std::cmp_equal(summary.getGroupLevel(), level);
}

// Rows that the server has grouped carry the summaries of the deepest level, from which all others are made.
static KTCode setValueSource(DSSummaryInfo& info, const DSTotallerDefinition& definition)
{
    for (RDSummaryFieldDefinition* summary : definition.summaries) {
        // With two groups the deepest level is 2, and a total of level 1 is then made from the
        // values of its summaries in place of the summarized field.
        if (belongsToLevel(*summary, definition.groups.size())
            && DSSummaryInfo(*summary, definition.letterCase).isSameTotalAs(info)) {
            info.valueSource = summary;
            info.inputType = summary->getValueType();
            return success;
        }
    }
    return KTRStoreError(codes::notSupported);
}

KTCode DSTotallerInfo::addSummary(
    RDSummaryFieldDefinition& summary, DSSubtotalInfo& level, const DSTotallerDefinition& definition)
{
    DSSummaryInfo info(summary, definition.letterCase);
    if (definition.recordsAreGroupSummaries && level.accumulatesFromRecords)
        TRY(setValueSource(info, definition));
    // The base must be this level or an outer one, which is already filled. At level 1, a
    // percentage of level 2 becomes a plain total.
    info.isPercentage = info.isPercentage && info.baseLevel <= level.level;
    if (!info.isPercentage)
        return level.summaries.add(info);

    DSSummaryInfoList& baseList = m_levels[info.baseLevel].summaries;
    auto base = std::ranges::find_if(
        baseList, [&](const DSSummaryInfo& other) { return other.isSameTotalAs(info) && !other.isAcrossHierarchy; });
    // Without a match this is the size of the list, say 3, which is the place the copy below
    // takes.
    info.baseIndex = static_cast<std::uint32_t>(base - baseList.begin());
    if (base == baseList.end()) {
        DSSummaryInfo copy = info;
        copy.isPrivateCopy = true;
        copy.isPercentage = copy.isAcrossHierarchy = false;
        // Comes before adding the percentage itself: when both are on one level, the base takes
        // index 3 and the percentage 4.
        TRY(baseList.add(copy));
    }
    return level.summaries.add(info);
}

KTResult<std::shared_ptr<const DSTotallerInfo>> DSTotallerInfo::create(const DSTotallerDefinition& definition)
{
    auto info = std::make_shared<DSTotallerInfo>();
    // Level n comes from groups[n - 1]. All levels are made at once, since references to them are
    // held while they are filled.
    info->m_levels.resize(definition.groups.size() + 1);
    for (std::uint16_t number = 0; number < info->m_levels.size(); ++number) {
        DSSubtotalInfo& level = info->m_levels[number];
        level.level = number;
        level.accumulatesFromRecords = number >= definition.firstTotalledLevel;
        if (number > 0)
            deriveGroupSettings(level, *definition.groups[number - 1], definition.letterCase);
        if (number < definition.largeTopNs.size())
            level.topN = std::max(level.topN, definition.largeTopNs[number]);
        const auto* own = number < definition.ownLevels.size() ? &definition.ownLevels[number] : nullptr;
        for (RDSummaryFieldDefinition* summary : own ? own->summaries : definition.summaries) {
            // A level's own list needs no test, as its position says where it belongs.
            if (own || belongsToLevel(*summary, number))
                TRY(info->addSummary(*summary, level, definition));
        }
        if (number == 0 || !level.accumulatesFromRecords)
            continue;
        for (const RDSortField* sortField : own ? own->sortFields : definition.groupSortFields) {
            RDFieldDefinition* field = sortField->getField();
            // A sort field that isn't among this level's summaries is passed over; the others keep
            // their order.
            if (std::optional<std::size_t> index = field ? level.summaries.indexOf(*field) : std::nullopt)
                level.sortKeys.push_back({*index, sortField->direction == vxDescendingOrder});
        }
    }
    return info;
}

bool DSTotallerInfo::reordersGroups() const { return std::ranges::any_of(m_levels, &DSSubtotalInfo::reordersGroups); }
