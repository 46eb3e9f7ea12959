/*
 * Picks out of a report definition what one run over a range of levels uses. collectUsedFields
 * fills the lists in a fixed order: the fields of selection and sorting, then the area pairs,
 * whose formulas add more fields, then the sections, and from those the subreports, cross-tabs and
 * OLAP grids. The queries answer from these lists, so they need that call first. For a run that
 * stops above the records, addMissingSummaries can then extend the collected fields.
 */
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"

#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDBurstingField.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

using With = DSFieldManagerInterface::With;

DSReportDefinitionInterface::DSReportDefinitionInterface(RDReportDefinition& definition)
    : m_definition(definition)
    , m_fields(definition.getFieldManager())
{
}

KTRef<DSReportDefinitionInterface> DSReportDefinitionInterface::create(RDReportDefinition& definition)
{
    return KTRef<DSReportDefinitionInterface>(new DSReportDefinitionInterface(definition));
}

// --- Collecting

void DSReportDefinitionInterface::collectUsedFields(
    std::uint16_t firstLevel, std::uint16_t lastLevel, RunMode mode, PageArea page)
{
    // The range and the mode are set first, because the steps below decide by them what to take.
    m_firstLevel = firstLevel;
    m_lastLevel = lastLevel;
    m_runMode = mode;
    m_fields.clearUsedFields();
    addReportFields();
    takeAreaPairs(page);
    // This must precede collectSpecialObjects, which keeps an object only if its section is in
    // this list.
    m_sections = getSectionsInReportOrder(m_areaPairs);
    collectSpecialObjects();
    m_fields.addGroupingFields();
    // Ordering comes last, since the steps above still add fields.
    m_fields.orderLikeManager();
}

// The fields of selection, sorting, bursting and alerts.
void DSReportDefinitionInterface::addReportFields()
{
    auto add = [&](RDFieldDefinition* field) {
        m_fields.addUsedField(field, readsRecords() ? With::summariesToo : With::whatItIsBuiltOn);
    };
    // Cleared in both modes, so that a run on groups alone doesn't keep the sort fields of an
    // earlier call.
    m_recordSortFields.clear();
    if (readsRecords()) {
        add(&m_definition.getRecordSelectionFormula());
        std::ranges::copy(m_definition.sorting.getRecordFields(), std::back_inserter(m_recordSortFields));
    }
    add(&m_definition.getGroupSelectionFormula());
    add(&m_definition.getExtraSelectionFormula());
    for (const RDSortField* sortField : m_recordSortFields)
        add(sortField->getField());

    m_groupSortFields.clear();
    for (RDSortField* sortField : m_definition.sorting.getGroupFields()) {
        auto* summary = castTo<RDSummaryFieldDefinition>(sortField->getField());
        // A group sort counts only if it sorts by a summary within the range. In a run over levels
        // 0 to 2, a sort by a summary of level 3 is left out, and its summary isn't added here
        // either.
        if (summary && summary->getGroupLevel() >= m_firstLevel && summary->getGroupLevel() <= m_lastLevel) {
            m_groupSortFields.push_back(sortField);
            add(summary);
        }
    }
    for (const RDBurstingField* bursting : m_definition.sorting.getBurstingFields())
        add(bursting->getField());
    for (const RDReportAlert* alert : m_definition.alerts.getOwn()) {
        // A disabled alert contributes neither its condition nor its message.
        if (alert->isEnabled()) {
            add(alert->getConditionFormula());
            add(alert->getMessageFormula());
        }
    }
}

void DSReportDefinitionInterface::takeAreaPairs(PageArea page)
{
    auto isInRange = [&](std::size_t level) { return level >= m_firstLevel && level <= m_lastLevel; };
    // With two groups, level 0 is the report, 1 and 2 are the groups, and 3 is the records.
    const std::size_t recordLevel = m_definition.getNGroups() + 1;
    m_pagePair = page == PageArea::included ? m_definition.getPageAreaPair() : nullptr;
    m_reportPair = isInRange(0) ? m_definition.getReportAreaPair() : nullptr;
    m_groups.clear();
    for (std::size_t level = 1; level < recordLevel; ++level) {
        if (isInRange(level))
            m_groups.push_back(m_definition.getGroupAreaPair(level - 1));
    }
    RDDetailArea* details = m_definition.getDetailAreaPair();
    // The details can belong to a run that stops above the records. With two groups and a last
    // level of 2, they are taken unless they are hidden for drill-down; with a last level of 3
    // they are taken in either case.
    m_detailPair = m_lastLevel >= recordLevel || !details->isHiddenForDrillDown() ? details : nullptr;

    // Pairs that the run lacks go in as null and are erased at the end, which keeps the order of
    // page, report, groups and details without a test for each.
    m_areaPairs = {m_pagePair, m_reportPair};
    m_areaPairs.insert(m_areaPairs.end(), m_groups.begin(), m_groups.end());
    m_areaPairs.push_back(m_detailPair);
    std::erase(m_areaPairs, nullptr);

    RDFieldVisit visit;
    visit.throughSummaries = readsRecords();
    visit.withFormattingFormulas = true;
    for (const RDAreaPair* pair : m_areaPairs)
        pair->enumerateFormulas(visit);
    // The visit has already followed the formulas as far as this run needs, so each field is added
    // without anything further.
    for (RDFieldDefinition* field : visit.fields)
        m_fields.addUsedField(field, With::nothing);
    if (readsRecords())
        return;

    // A drill-down reads its own group only, and takes the totals of all that is around it from this run.
    RDFieldVisit below;
    below.withFormattingFormulas = true;
    // Looks at the pairs that this run leaves out, since their formulas may refer to totals that
    // belong to its own levels.
    for (const RDAreaPair* pair : m_definition.getAreaPairs()) {
        if (std::ranges::count(m_areaPairs, pair) == 0)
            pair->enumerateFormulas(below);
    }
    for (RDFieldDefinition* field : below.fields) {
        auto* summary = castTo<RDSummaryFieldDefinition>(field);
        // In a run that ends at level 1, a total of level 0 or 1 used in a deeper area is added.
        // One of level 2 is not, as it lies below this run.
        if (summary && summary->getGroup() && summary->getGroupLevel() <= m_lastLevel)
            m_fields.addUsedField(summary, With::nothing);
    }
}

void DSReportDefinitionInterface::collectSpecialObjects()
{
    // An object that is in no section, or in one outside the collected area pairs, doesn't take
    // part in the run.
    auto isCollected = [&](const RDReportObject* object) {
        const RDSection* section = object->getSection();
        return section && getSectionIndex(*section);
    };
    m_subreports.clear();
    std::ranges::copy_if(m_definition.getSubreportObjects(), std::back_inserter(m_subreports), isCollected);
    m_crossTabs.clear();
    std::ranges::copy_if(m_definition.crossTabs, std::back_inserter(m_crossTabs), isCollected);
    m_olapGrids.clear();
    std::ranges::copy_if(m_definition.olapGrids, std::back_inserter(m_olapGrids), isCollected);
}

// --- Summaries

std::vector<RDSummaryFieldDefinition*> DSReportDefinitionInterface::collectSummariesAtLevel(
    std::uint16_t level, Generated generated) const
{
    auto innermost = static_cast<std::uint16_t>(m_definition.getNGroups());
    // With two groups, level 3 is treated as 2. Without groups, level 1 becomes 0, the level of
    // the report.
    if (level == innermost + 1)
        level = innermost;
    std::vector<RDSummaryFieldDefinition*> summaries;
    // The index runs on until getSummaryField returns null. The flag leaves out generated
    // summaries, so the positions can differ between the two settings.
    for (std::size_t i = 0;
         RDSummaryFieldDefinition* summary = m_fields.getSummaryField(i, generated == Generated::excluded); ++i) {
        if (summary->getGroup() && summary->isUsed() && summary->getGroupLevel() == level)
            summaries.push_back(summary);
    }
    return summaries;
}

std::optional<std::size_t> DSReportDefinitionInterface::findMatchingSummary(
    const RDSummaryFieldDefinition& summary, std::span<RDSummaryFieldDefinition* const> list)
{
    auto getKey = [](const RDSummaryFieldDefinition& field) {
        return std::tuple(
            field.getSummarizedField(), field.getOperation(), field.getSecondField(), field.getOperationParameter());
    };
    // An entry without a group never matches. The level isn't part of the key, so a sum of one
    // field by group 1 matches the sum of that field by group 2.
    auto found = std::ranges::find_if(
        list, [&](const auto* other) { return other->getGroup() && getKey(*other) == getKey(summary); });
    return found == list.end() ? std::nullopt : std::optional<std::size_t>(found - list.begin());
}

std::vector<RDSummaryFieldDefinition*> DSReportDefinitionInterface::findMissingSummaries(
    std::uint16_t lowestLevelToKeep) const
{
    // Only a run on groups alone can lack summaries at its last level.
    if (readsRecords())
        return {};
    // Starts with what the last level already has, and grows with each find, so that a summary
    // wanted at several levels is returned once. Say the last level is 2 and has a sum, level 1
    // has the same sum and a maximum, and level 0 has the same maximum: the result is one maximum.
    std::vector<RDSummaryFieldDefinition*> known = collectSummariesAtLevel(m_lastLevel);
    std::vector<RDSummaryFieldDefinition*> missing;
    for (auto* summary : m_fields.getFields<RDSummaryFieldDefinition>()) {
        const std::int16_t level = summary->getGroupLevel();
        if (summary->getGroup() && level != m_lastLevel && level >= lowestLevelToKeep
            && !findMatchingSummary(*summary, known)) {
            known.push_back(summary);
            missing.push_back(summary);
        }
    }
    return missing;
}

bool DSReportDefinitionInterface::needsMissingSummaries(std::uint16_t lowestLevelToKeep) const
{
    return !findMissingSummaries(lowestLevelToKeep).empty();
}

void DSReportDefinitionInterface::addMissingSummaries(std::uint16_t lowestLevelToKeep)
{
    // The last level may be that of the records, which has no group of its own. With two groups,
    // level 3 is capped to 2.
    RDAreaPair* last = m_definition.getAreaPairOfLevel(std::min<std::size_t>(m_lastLevel, m_definition.getNGroups()));
    // The result is a separate list, finished before the first summary is added, so the loop
    // doesn't walk over fields that it is changing.
    for (const RDSummaryFieldDefinition* summary : findMissingSummaries(lowestLevelToKeep)) {
        // The new summary differs from the one it stands in for only in its group, so
        // findMatchingSummary treats the two as equal.
        m_fields.addHeldSummaryField(m_definition.getFieldManager().getOrCreateSummaryField({
            .group = last,
            .field = summary->getSummarizedField(),
            .operation = summary->getOperation(),
            .secondField = summary->getSecondField(),
            .parameter = summary->getOperationParameter(),
        }));
    }
}

// Passes over fields that aren't summaries, and keeps the order in which the others first appear.
static void addOnce(std::vector<RDSummaryFieldDefinition*>& summaries, RDFieldDefinition* field)
{
    if (auto* summary = castTo<RDSummaryFieldDefinition>(field); summary && std::ranges::count(summaries, summary) == 0)
        summaries.push_back(summary);
}

void DSReportDefinitionInterface::collectAreaSummaryFields(
    const RDArea& area, std::vector<RDSummaryFieldDefinition*>& summaries)
{
    for (const auto& section : area.getSections()) {
        const RDFormulaFieldDefinition* formula = section->getConditionFormula(RDFormattingKind::suppressIfBlank);
        // A formula may turn the suppression on at run time, so one that has code counts like the
        // fixed setting.
        const bool mayBeBlank = section->isSuppressIfBlank() || (formula && formula->hasCode());
        for (const auto& object : section->getObjects()) {
            RDFieldVisit visit;
            // Texts are searched in each section, because the values in them can change their
            // height. A plain field object matters only where an empty value could make the
            // section disappear.
            if (const auto* text = castTo<RDTextObject>(object.get()))
                text->getContent().visitFields(visit);
            else if (mayBeBlank && isA<RDFieldObject>(*object))
                visit.fields = {object->getFieldDefinition()};
            for (RDFieldDefinition* field : visit.fields)
                addOnce(summaries, field);
        }
    }
}

std::vector<RDSummaryFieldDefinition*> DSReportDefinitionInterface::collectReferencedSummaries() const
{
    // One visit gathers the references of all these fields, so duplicates are possible until
    // addOnce filters them.
    RDFieldVisit visit;
    for (const RDFieldKind kind : {RDFieldKind::formula, RDFieldKind::runningTotal}) {
        for (RDFieldDefinition* field : m_fields.getFields(kind))
            field->visitFields(visit);
    }
    // The group selection formula is visited by itself, so its summaries don't depend on the two
    // kinds listed above.
    m_definition.getGroupSelectionFormula().visitFields(visit);
    std::vector<RDSummaryFieldDefinition*> summaries;
    for (RDFieldDefinition* field : visit.fields)
        addOnce(summaries, field);
    // The group sort fields were limited to the run's levels when they were collected, so
    // summaries outside that range don't enter here.
    for (const RDSortField* sortField : m_groupSortFields)
        addOnce(summaries, sortField->getField());
    return summaries;
}

// --- Areas and groups

RDAreaPair* DSReportDefinitionInterface::getAreaPairOfLevel(std::size_t level) const
{
    if (level == 0)
        return m_reportPair;
    return level > m_groups.size() ? static_cast<RDAreaPair*>(m_detailPair) : m_groups[level - 1];
}

std::optional<std::size_t> DSReportDefinitionInterface::getSectionIndex(const RDSection& section) const
{
    return findIndex(getSections(), section);
}

std::vector<RDFieldDefinition*> DSReportDefinitionInterface::collectGroupConditionFields(
    std::uint16_t first, std::uint16_t last) const
{
    std::vector<RDFieldDefinition*> fields;
    for (const RDGroupAreaPair* group : m_groups) {
        // Both ends are included, and levels are those of the definition. With two groups, 1 to 2
        // gives the condition fields of both if the run has them, while 1 to 3 gives none.
        if (last <= m_definition.getNGroups() && group->getGroupLevel() >= first && group->getGroupLevel() <= last)
            fields.push_back(group->getOptions().getConditionField());
    }
    return fields;
}

bool DSReportDefinitionInterface::hasObject(KTClassTest test) const
{
    // Stops at the first section that has such an object. Sections outside the run aren't
    // searched.
    return std::ranges::any_of(m_sections, [=](const RDSection* section) { return section->hasObject(test); });
}

bool DSReportDefinitionInterface::needsTotalPageCount() const
{
    const RDFieldDefinition* count =
        m_definition.getFieldManager().findSpecialVarField(RDSpecialVarFieldDefinition::totalPageCount);
    // A collected subreport can need the total even if the report around it doesn't use the field.
    // A subreport object without a definition counts as not needing it.
    return (count && count->isUsed()) || std::ranges::any_of(m_subreports, [](const RDSubreportObject* object) {
        const RDReportDefinition* subreport = object->getSubreportDefinition();
        return subreport && subreport->usesTotalPageCount();
    });
}
