/*
 * Keeps the selection of a report's fields that the data side works with, as lists per kind beside
 * the full lists of the field manager. addUsedField and removeUsedField change the selection,
 * m_usedFields prevents double entries, and addGroupingFields adds what groups, charts and
 * cross-tabs depend on. orderLikeManager then puts the lists into the manager's order, so it
 * belongs after the additions. Held summaries are kept apart from the lists and are numbered
 * behind the own ones.
 */
#include "reportdef/fieldmgr/DSFieldManagerInterface.h"

#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"

DSFieldManagerInterface::DSFieldManagerInterface(RDFieldManager& manager)
    : RDFieldManagerInterface(manager.getReport())
    , m_manager(manager)
{
}

DSFieldManagerInterface::~DSFieldManagerInterface()
{
    if (m_heldSummaryFields.empty())
        return;
    // The earlier state is put back instead of simply switching hints on, as a caller may have
    // switched them off already.
    const bool wasOff = m_report.setHintsOff(true);
    releaseHeldSummaryFields();
    m_report.setHintsOff(wasOff);
}

// --- Adding and removing

// Formulas are taken in and out by what they are for. The two selections differ.
static bool isTakenIn(FLFormulaKind kind)
{
    using enum FLFormulaKind;
    // topNValue and groupSortOrder appear only in this selection, so removeUsedField leaves such
    // formulas in place once they are taken in. clearUsedFields does drop them.
    return kind == formulaField || kind == groupOrder || kind == formatting || kind == runningTotalCondition
        || kind == whileReading || kind == topNValue || kind == groupSortOrder;
}

static bool isTakenOut(FLFormulaKind kind)
{
    using enum FLFormulaKind;
    return kind == formulaField || kind == groupOrder || kind == formatting || kind == runningTotalCondition
        || kind == whileReading || kind == alertCondition || kind == alertMessage;
}

// Summaries of charts are computed by the charts.
static bool counts(const RDFieldDefinition& field, bool (*isKindMeant)(FLFormulaKind))
{
    // Fields that are neither formulas nor summaries always count.
    if (const auto* formula = castTo<RDFormulaFieldDefinition>(&field))
        return isKindMeant(formula->getFormulaKind());
    const auto* summary = castTo<RDSummaryFieldDefinition>(&field);
    return !summary || summary->getLocation() != RDSummaryFieldDefinition::Location::valueGrid;
}

std::vector<RDFieldDefinition*> DSFieldManagerInterface::findWhatItIsBuiltOn(RDFieldDefinition& field, With with)
{
    if (with == With::nothing)
        return {};
    RDFieldVisit visit;
    // One visit collects the fields for the whole request. The callers therefore handle each found
    // field with With::nothing and start no further visits.
    visit.throughSummaries = with == With::summariesToo;
    visit.withFormattingFormulas = true;
    field.visitFields(visit);
    return std::move(visit.fields);
}

void DSFieldManagerInterface::addUsedField(RDFieldDefinition* field, With with)
{
    // A field already taken in ends the call here, before the fields it is built on are looked at.
    if (!field || !field->isUsed() || m_usedFields.contains(field))
        return;
    if (counts(*field, isTakenIn)) {
        m_usedFields.insert(field);
        // These two kinds are marked as used but not listed, because addGroupingFields sets their
        // lists to all that the manager has. Listing them here as well could enter them twice.
        const bool comesWithGroups =
            isA<RDSpecialVarFieldDefinition>(*field) || isA<RDPromptingVarFieldDefinition>(*field);
        if (!comesWithGroups)
            addToList(*field);
    }
    // Also reached if the field itself doesn't count: a chart's summary stays out, but what it is
    // built on is still taken in.
    for (RDFieldDefinition* other : findWhatItIsBuiltOn(*field, with))
        addUsedField(other, With::nothing);
}

void DSFieldManagerInterface::removeUsedField(RDFieldDefinition* field, With with)
{
    if (!field || !field->isUsed() || !m_usedFields.contains(field))
        return;
    if (counts(*field, isTakenOut)) {
        m_usedFields.erase(field);
        removeFromList(*field);
    }
    for (RDFieldDefinition* other : findWhatItIsBuiltOn(*field, with))
        removeUsedField(other, With::nothing);
}

void DSFieldManagerInterface::clearUsedFields()
{
    m_usedFields.clear();
    removeAllFromLists();
}

// --- Fields of groups

void DSFieldManagerInterface::addGroupingField(RDFieldDefinition* field)
{
    if (!field)
        return;
    RDFieldVisit visit;
    field->visitFields(visit);
    for (RDFieldDefinition* found : visit.fields)
        addUsedField(found, With::nothing);
}

void DSFieldManagerInterface::addGroupingFields()
{
    for (const RDFieldKind kind : {RDFieldKind::specialVar, RDFieldKind::promptingVar}) {
        // These lists are replaced as a whole, whatever they held before.
        auto all = m_manager.getFields(kind);
        setList(kind, {all.begin(), all.end()});
    }

    std::vector<RDGroupOptions*> groups = m_report.getDetailChartGroups();
    for (RDAreaPair* pair : m_report.getAreaPairs()) {
        if (RDGroupOptions* options = pair->getGroupOptions())
            groups.push_back(options);
    }
    for (RDCrossTabObject* crossTab : m_report.crossTabs) {
        std::ranges::copy(crossTab->getRowGroups(), std::back_inserter(groups));
        // Column groups add only their condition field and don't join the groups below, so their N
        // formula isn't taken in.
        for (RDGroupOptions* options : crossTab->getColumnGroups()) // all of them are shown
            addGroupingField(options->getConditionField());
    }
    for (RDGroupOptions* options : groups) {
        addGroupingField(options->getNFormula());
        addGroupingField(options->getConditionField());
    }
}

void DSFieldManagerInterface::orderLikeManager()
{
    for (std::size_t i = 0; i < fieldKindCount; ++i) {
        auto kind = static_cast<RDFieldKind>(i);
        if (getFields(kind).empty())
            continue;
        std::vector<RDFieldDefinition*> own(getFields(kind).begin(), getFields(kind).end());
        // Sorted by address only to make the search below fast; the result takes its order from
        // the manager. If the manager has A, B, C, D and this list D, B, the new list is B, D. A
        // field that the manager no longer lists drops out.
        std::ranges::sort(own);
        std::vector<RDFieldDefinition*> ordered;
        ordered.reserve(own.size());
        std::ranges::copy_if(m_manager.getFields(kind), std::back_inserter(ordered),
            [&](auto* field) { return std::ranges::binary_search(own, field); });
        setList(kind, std::move(ordered));
    }
}

// --- Summaries that the data side makes for itself

void DSFieldManagerInterface::addHeldSummaryField(RDSummaryFieldDefinition& summary)
{
    // The entry is made with this object and the summary, and dependeeChanged removes it when the
    // summary goes away. Each entry stands for one use in usesByRuns, which
    // releaseHeldSummaryFields gives back.
    m_heldSummaryFields.emplace_back(*this, &summary);
    ++summary.usesByRuns;
}

// They are removed with their group.
void DSFieldManagerInterface::dependeeChanged(KTObject& sender, const KTChange& change)
{
    RDFieldManagerInterface::dependeeChanged(sender, change);
    // The use isn't given back here, since the summary that counts it is itself going away.
    if (change.code == KTChange::goingAway)
        std::erase_if(m_heldSummaryFields, [&](const auto& held) { return held.getField() == &sender; });
}

void DSFieldManagerInterface::releaseHeldSummaryFields()
{
    // The counts go down while the entries still point to their summaries, so this must come
    // before the list is emptied.
    for (const auto& held : m_heldSummaryFields)
        --held->usesByRuns;
    auto released = std::exchange(m_heldSummaryFields, {}); // so that they can't be found here while they are destroyed
}

std::size_t DSFieldManagerInterface::getNSummaryFields(bool ownOnly) const
{
    return getFields(RDFieldKind::summary).size() + (ownOnly ? 0 : m_heldSummaryFields.size());
}

RDSummaryFieldDefinition* DSFieldManagerInterface::getSummaryField(std::size_t index, bool ownOnly) const
{
    const std::size_t ownCount = getFields(RDFieldKind::summary).size();
    // Own summaries come first, then the held ones. With 3 own and 2 held, index 2 is the last own
    // one, 3 and 4 are the held ones, and 5 gives null. The index of a held summary therefore
    // shifts whenever an own one is added or removed.
    if (index < ownCount || ownOnly)
        return getField<RDSummaryFieldDefinition>(index);
    return index - ownCount < m_heldSummaryFields.size() ? m_heldSummaryFields[index - ownCount].get() : nullptr;
}

// --- Long values
