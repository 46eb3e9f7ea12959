#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"

#include "reportdef/containers/definition/RDAreaPairs.h"

// --- What it is based on

bool RDRunningTotalCondition::setKind(Kind kind)
{
    if (kind == m_kind || kind < Kind::none || kind > Kind::formula)
        return false;
    m_kind = kind;
    if (kind != Kind::changeOfField)
        setField(nullptr);
    if (kind != Kind::formula)
        setFormula(nullptr);
    if (kind != Kind::changeOfGroup) {
        m_group.set(nullptr);
        m_groupNumber = 0;
    }
    return true;
}

template <typename Use, typename Field>
bool RDRunningTotalCondition::replace(Use& member, Field* field)
{
    if (field == member.get())
        return false;
    RDFieldManager* manager = (field ? field : member.get())->getFieldManager();
    member.set(field);
    updateUses();
    RDFormulaFieldDefinition::checkRunningTotalRings(manager);
    return true;
}

bool RDRunningTotalCondition::setField(RDFieldDefinition* field) { return replace(m_field, field); }

bool RDRunningTotalCondition::setFormula(RDFormulaFieldDefinition* formula) { return replace(m_formula, formula); }

void RDRunningTotalCondition::setGroup(RDAreaPair* group)
{
    m_group.set(group);
    if (group)
        m_groupNumber = group->getGroupLevel();
}

void RDRunningTotalCondition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    KTObjectWithDependencies::dependeeChanged(sender, change);
    if (change.code == KTChange::groupsRenumbered && m_group.is(sender))
        m_groupNumber = m_group->getGroupLevel();
    if (change.code != KTChange::goingAway)
        return;
    if ((m_kind == Kind::changeOfField && &sender == m_field.get())
        || (m_kind == Kind::changeOfGroup && m_group.is(sender))
        || (m_kind == Kind::formula && &sender == m_formula.get()))
        m_kind = Kind::none;
    if (&sender == m_field.get())
        setField(nullptr);
    if (&sender == m_formula.get())
        setFormula(nullptr);
    if (m_group.is(sender)) {
        m_group.set(nullptr);
        m_groupNumber = 0;
    }
}

void RDRunningTotalCondition::visitFields(RDFieldVisit& visit) const
{
    if (m_field)
        m_field->visitFields(visit);
    if (m_formula)
        m_formula->visitFields(visit);
}

// --- Being used

void RDRunningTotalCondition::activate()
{
    if (++m_activeOwners == 1)
        updateUses();
}

void RDRunningTotalCondition::deactivate()
{
    if (--m_activeOwners == 0)
        updateUses();
}

void RDRunningTotalCondition::updateUses()
{
    m_fieldUse.set(isActive() ? m_field.get() : nullptr);
    m_formulaUse.set(isActive() ? m_formula.get() : nullptr);
}

// --- Storage

KTCode RDRunningTotalCondition::store(KTRecordArchive& archive)
{
    TRY(archive.storeEnum(m_kind));
    switch (m_kind) {
    case Kind::changeOfField:
        return storeFieldRef(archive, m_field.get());
    case Kind::changeOfGroup:
        return archive.store(m_groupNumber);
    case Kind::formula:
        return storeFieldRef(archive, m_formula.get());
    case Kind::none:
        break;
    }
    return success;
}

KTCode RDRunningTotalCondition::load(KTRecordArchive& archive)
{
    TRY(archive.loadEnum(m_kind));
    switch (m_kind) {
    case Kind::changeOfField:
        return loadFieldRef(archive, m_field, &isA<RDFieldDefinition>);
    case Kind::changeOfGroup:
        return archive.load(m_groupNumber);
    case Kind::formula:
        return loadFieldRef(archive, m_formula, &isA<RDFormulaFieldDefinition>);
    case Kind::none:
        return success;
    }
    m_kind = Kind::none; // of a newer program
    return success;
}

void RDRunningTotalCondition::finishLoading(RDReportDefinition& report)
{
    updateUses();
    if (m_kind == Kind::changeOfGroup && m_groupNumber > 0)
        setGroup(report.getGroupAreaPair(m_groupNumber - std::size_t {1}));
}

KTString RDRunningTotalCondition::dump() const
{
    KTString text;
    switch (m_kind) {
    case Kind::none:
        text = u"none";
        break;
    case Kind::changeOfField:
        text = u"change of ";
        dumpFieldRef(text, m_field.get());
        break;
    case Kind::changeOfGroup:
        text = u"change of group ";
        dumpValue(text, std::int64_t {m_groupNumber});
        break;
    case Kind::formula:
        text = u"formula ";
        dumpFieldRef(text, m_formula.get());
        break;
    }
    return text;
}
