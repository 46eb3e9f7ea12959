/*
 * Finds the outermost group level that has to be complete before its first record can be printed.
 * Each area's formulas are searched for summaries, and a summary that is needed before its group
 * has ended pulls the level down. The level starts at DSReportState::noLookAhead and is only ever
 * lowered with std::min, so a smaller result means that more records are read ahead. A subreport
 * that needs all records settles the answer at 0 before any summary is looked at.
 */
#include "print/state/DSLookAhead.h"

#include "print/state/DSReportState.h"
#include "print/state/DSUsedFields.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

using Summaries = std::vector<RDSummaryFieldDefinition*>;

static Summaries summariesAmong(std::span<RDFieldDefinition* const> fields)
{
    Summaries summaries;
    for (RDFieldDefinition* field : fields) {
        if (auto* summary = castTo<RDSummaryFieldDefinition>(field))
            summaries.push_back(summary);
    }
    return summaries;
}

// A negative group level is raised to 0 first. Cast directly, -1 would become 65535 and could
// never lower the minimum.
static std::uint16_t levelOf(const RDSummaryFieldDefinition& summary)
{
    return static_cast<std::uint16_t>(std::max<int>(summary.getGroupLevel(), 0));
}

static bool subreportsNeedAllRecords(const DSReportDefinitionInterface& run, DSPlaceholders placeholders)
{
    return std::ranges::any_of(run.getSubreports(), [&](const RDSubreportObject* subreport) {
        const RDSection& section = *subreport->getSection();
        const auto* blankFormula = section.getConditionFormula(RDFormattingKind::suppressIfBlank);
        const bool decidesOnSection = section.isSuppressIfBlank() || (blankFormula && blankFormula->hasCode());
        return !subreport->isOnDemand && (placeholders == DSPlaceholders::no || decidesOnSection);
    });
}

// `withoutPlaceholder` lists the summaries whose values are needed for more than being shown; null stands for all.
static std::uint16_t getLevelOfArea(const RDArea& area, const Summaries* withoutPlaceholder)
{
    RDFieldVisit visit;
    visit.withFormattingFormulas = true;
    area.enumerateFormulas(visit, RDArea::WithSections::yes);
    Summaries decidingOnHeight;
    if (withoutPlaceholder)
        DSReportDefinitionInterface::collectAreaSummaryFields(area, decidingOnHeight);

    const std::uint16_t ownLevel = area.getAreaPair().getGroupLevel();
    std::uint16_t level = DSReportState::noLookAhead;
    // A grand total (level 0) in the footer of group 2 isn't complete, since 2 <= 0 is false, and
    // gives level 0. A total of group 3 in the header of group 1 gives min(3, 1) = 1, because the
    // area itself is printed at the start of group 1.
    for (RDSummaryFieldDefinition* summary : summariesAmong(visit.fields)) {
        // A group is complete by the time that its own footer, or an outer one, is printed.
        const bool isComplete = !area.isHeader() && ownLevel <= levelOf(*summary);
        const bool hasPlaceholder = withoutPlaceholder && summary->getValueType() != RDValueType::string
            && std::ranges::count(*withoutPlaceholder, summary) == 0
            && std::ranges::count(decidingOnHeight, summary) == 0;
        if (!isComplete && !hasPlaceholder)
            level = std::min({level, levelOf(*summary), ownLevel});
    }
    return level;
}

std::uint16_t computeLookAheadLevel(const DSReportDefinitionInterface& run, DSPlaceholders placeholders)
{
    if (subreportsNeedAllRecords(run, placeholders))
        return 0;
    const Summaries summaries = collectSummaries(run);
    std::uint16_t level = DSReportState::noLookAhead;
    if (summaries.empty())
        return level;

    // Left empty without placeholders. The areas then get a null pointer, not this list, so that
    // no summary there is taken to have a placeholder.
    Summaries referenced = placeholders == DSPlaceholders::yes ? run.collectReferencedSummaries() : Summaries();
    for (const RDAreaPair* pair : run.getAreaPairs()) {
        for (const RDAreaSide side : {RDAreaSide::header, RDAreaSide::footer})
            level = std::min(level,
                getLevelOfArea(pair->getArea(side), placeholders == DSPlaceholders::yes ? &referenced : nullptr));
    }

    // These are evaluated at any record.
    RDFieldVisit visit;
    run.getDefinition().getGroupSelectionFormula().visitFields(visit);
    for (RDFieldDefinition* total : run.getFieldManagerInterface().getFields(RDFieldKind::runningTotal))
        total->visitFields(visit);
    // No area is involved here, so neither a footer nor a placeholder can excuse a summary.
    for (const RDSummaryFieldDefinition* summary : summariesAmong(visit.fields))
        level = std::min(level, levelOf(*summary));

    // A percentage waits for the group that it is a share of as well. One with percentage level 0
    // gives 0, even if its own group is complete where it is printed.
    for (const RDSummaryFieldDefinition* summary : summaries) {
        if (summary->isPercentage())
            level = std::min(level, summary->getPercentageLevel());
    }
    return level;
}
