#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/report/RDRecordFields.h"

RDSummaryFieldDefinition::RDSummaryFieldDefinition(RDFieldManager* manager, const RDSummarySettings& settings)
    : RDSummaryFieldDefinitionBase(manager, settings)
{
    m_group.set(settings.group);
    m_crossTab.set(settings.crossTab);
    if (m_crossTab)
        m_location = Location::crossTab;
    followWhole(settings);
}

RDSummaryFieldDefinition::RDSummaryFieldDefinition(
    RDFieldManager* manager, const RDSummarySettings& settings, RDSummaryOwner& owner)
    : RDSummaryFieldDefinitionBase(manager, settings)
{
    setOwner(&owner);
}

// --- Place

void RDSummaryFieldDefinition::setOwner(RDSummaryOwner* owner)
{
    m_owner = owner;
    m_location = Location::valueGrid;
}

RDSummarySettings RDSummaryFieldDefinition::getSettings() const
{
    RDSummarySettings settings = RDSummaryFieldDefinitionBase::getSettings();
    settings.group = m_group.get();
    settings.crossTab = m_crossTab.get();
    settings.whole = m_whole.get();
    return settings;
}

// A percentage keeps the group that it is taken of when groups are added, deleted or exchanged. While that group isn't
// around its own, the next one around its own takes the place.
void RDSummaryFieldDefinition::followWhole(const RDSummarySettings& settings)
{
    RDAreaPair* whole = settings.findWhole();
    if (whole)
        storePercentageLevel(std::min<std::uint16_t>(
            whole->getGroupLevel(), std::max<std::uint16_t>(settings.group->getGroupLevel(), 1) - 1));
    else if (settings.whole)
        storePercentageLevel(0);
    m_whole.set(whole);
}

void RDSummaryFieldDefinition::setPercentageLevel(std::uint16_t level)
{
    storePercentageLevel(level);
    m_whole.set(nullptr);
    followWhole(getSettings());
}

std::uint16_t RDSummaryFieldDefinition::getStoredLocationIndex() const
{
    switch (m_location) {
    case Location::crossTab:
        return m_crossTab ? m_crossTab->getGridId() : RDFieldManager::noIndex;
    case Location::group:
        return m_group ? m_group->getGroupLevel() : RDFieldManager::noIndex;
    case Location::valueGrid:
        break;
    }
    return m_locationIndex;
}

KTCode RDSummaryFieldDefinition::resolveLocation()
{
    RDReportDefinition* report = getReport();
    if (!report || (m_location != Location::crossTab && m_location != Location::group))
        return KTRStoreError(codes::notSupported);
    if (m_locationIndex == RDFieldManager::noIndex)
        return success;

    if (m_location == Location::crossTab) {
        m_crossTab.set(report->findCrossTab(m_locationIndex));
    } else {
        m_group.set(m_locationIndex == 0 ? report->getReportAreaPair()
                                         : report->getGroupAreaPair(m_locationIndex - std::size_t {1}));
        followWhole(getSettings());
    }
    return success;
}

std::int16_t RDSummaryFieldDefinition::getGroupLevel() const
{
    return m_group ? static_cast<std::int16_t>(m_group->getGroupLevel()) : std::int16_t {-1};
}

bool RDSummaryFieldDefinition::hasGroupCondition() const
{
    return !m_group || m_group->getKind() != RDAreaPairKind::report;
}

void RDSummaryFieldDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    const bool isOfPlace = m_group.is(sender) || m_crossTab.is(sender);
    const bool isOfWhole = m_whole.is(sender);
    if (isOfPlace || isOfWhole)
        followWhole(getSettings());
    if (!isOfPlace && !isOfWhole) {
        RDSummaryFieldDefinitionBase::dependeeChanged(sender, change);
    } else if (change.code == KTChange::groupsRenumbered || change.code == KTChange::groupOptionsReplaced) {
        changed(change);
    } else if (change.code == KTChange::goingAway && isOfPlace) {
        m_group.set(nullptr);
        m_crossTab.set(nullptr);
        m_whole.set(nullptr);
        tellUsersOfEnd();
    }
}

bool RDSummaryFieldDefinition::isEqual(const KTObject& other) const
{
    auto* summary = castTo<RDSummaryFieldDefinition>(&other);
    return summary == this
        || (summary && summary->m_owner == m_owner && summary->getSettings().isSameAs(getSettings()));
}

// --- Names

// Readers know a column with its table, and anything else without the mark of its kind.
static KTString getLabelOf(const RDFieldDefinition* field)
{
    if (!field)
        return {};
    return isA<RDDatabaseFieldDefinition>(*field) ? field->getFormulaName() : field->getDescriptiveName();
}

KTString RDSummaryFieldDefinition::makeName(const KTString& fieldName, TextLocale locale) const
{
    const RDFieldDefinition* second = getSecondField();
    const KTString secondName = locale == ofUser ? getLabelOf(second) : second ? second->getFormulaName() : KTString();
    KTString name = makeSummaryText(fieldName, secondName, locale);
    if (!name.isEmpty() && getHierarchicalType() == vxSummaryAcrossHierarchy) {
        KTString plain = name;
        name.loadMessage(codes::hierarchicalSummary, {plain}, locale);
    }
    return name;
}

KTString RDSummaryFieldDefinition::getFormulaName() const
{
    return getSummarizedField() ? makeName(getSummarizedField()->getFormulaName()) : KTString();
}

KTString RDSummaryFieldDefinition::getDisplayName() const { return getFormulaName(); }

KTString RDSummaryFieldDefinition::getLabel() const { return makeName(getLabelOf(getSummarizedField()), ofUser); }

KTString RDSummaryFieldDefinition::getDescriptiveName(bool onlyField) const
{
    KTString name = getSummarizedField() ? getSummarizedField()->getDescriptiveName() : KTString();
    if (onlyField || name.isEmpty())
        return name;
    return makeSummaryText(name, getSecondField() ? getSecondField()->getName() : KTString(), ofUser);
}

KTString RDSummaryFieldDefinition::getQualifiedName() const
{
    const KTString group = m_group ? m_group->getDisplayName() : KTString();
    return (group.isEmpty() ? group : group + u":") + getFormulaName();
}

// --- As formulas write it

static KTString getConditionForm(const RDGroupOptions* group) { return group ? group->getConditionForm() : KTString(); }

KTString RDSummaryFieldDefinition::getFormulaForm() const
{
    if (!m_group)
        return {};
    std::vector<KTString> parts; // an empty one leaves the whole form empty
    if (isPercentage()) {
        const KTString start = makePercentageStart();
        const KTString field = getSummarizedField() ? getSummarizedField()->getFormulaForm() : KTString();
        parts.push_back(start.isEmpty() || field.isEmpty() ? KTString() : start + field);
    } else {
        parts.push_back(RDSummaryFieldDefinitionBase::getFormulaForm());
    }
    if (hasGroupCondition())
        parts.push_back(getConditionForm(m_group->getGroupOptions()));
    if (isPercentage() && getPercentageLevel() > 0)
        parts.push_back(
            getConditionForm(getReport() ? getReport()->getGroupOptions(getPercentageLevel() - 1U) : nullptr));

    KTString form;
    for (const KTString& part : parts) {
        if (part.isEmpty())
            return {};
        form += (form.isEmpty() ? u"" : u", ") + part;
    }
    return form + u")";
}

std::vector<RDFieldDefinition*> RDSummaryFieldDefinition::getConditionFields(bool ofWhole) const
{
    std::vector<RDFieldDefinition*> fields;
    if (m_owner) {
        const std::size_t count = m_owner->getConditionCount();
        for (std::size_t i = 0; i < (ofWhole ? count : std::min<std::size_t>(count, 2)); ++i)
            fields.push_back(m_owner->getConditionField(i));
    } else if (m_crossTab) {
        const bool ofColumns = (getCrossTabAxis() == 1) != ofWhole;
        for (RDGroupOptions* group : ofColumns ? m_crossTab->getColumnGroups() : m_crossTab->getRowGroups())
            fields.push_back(group->getConditionField());
    } else if (m_group && m_group->isGroup() && getReport()) {
        for (std::size_t i = 0; i <= m_group->getGroupIndex(); ++i) {
            const RDGroupOptions* group = getReport()->getGroupOptions(i);
            fields.push_back(group ? group->getConditionField() : nullptr);
        }
    }
    return fields;
}

KTString RDSummaryFieldDefinition::makeTotalForm(const RDFieldDefinition* conditionField) const
{
    KTString form = RDSummaryFieldDefinitionBase::getFormulaForm();
    if (form.isEmpty())
        return form;
    return (conditionField ? form + u", " + conditionField->getFormulaForm() : form) + u")";
}

// --- Storage

KTRecordLayout RDSummaryFieldDefinition::layout()
{
    using Summary = RDSummaryFieldDefinition;
    static constexpr KTRecordField fields[] = {
        baseRecord<Summary, RDSummaryFieldDefinitionBase>("summary"),
        exchanged<&Summary::getLocation, &Summary::setStoredLocation, std::int16_t>("location"),
        exchanged<&Summary::getStoredLocationIndex, &Summary::setStoredLocationIndex>("locationIndex"),
    };
    return {.type = RecordType::summaryField, .level = 4, .fields = fields};
}

std::optional<KTRecordLayout> RDSummaryFieldDefinition::getPageLayout() const
{
    return plainPageLayout(PageRecordType::summaryField);
}
