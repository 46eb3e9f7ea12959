/*
 * Keeps a slot's count and its owner's registration in step with the field it points to. Releasing
 * a field may destroy the slot itself, so that step comes last or is preceded by whatever still
 * needs the slot.
 */
#include "reportdef/fieldmgr/RDFieldUse.h"

#include "ktlib/base/KTScope.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"

void RDFieldSlot::take(RDFieldDefinition& field)
{
    try {
        if (m_count == Count::use)
            field.addUse();
        else
            field.addHold();
        if (m_owner)
            field.addDependent(*m_owner);
    } catch (const std::bad_alloc&) { // The owner would not be notified when the field is destroyed.
        m_field = nullptr;
        releaseCount(field);
        throw;
    }
}

void RDFieldSlot::letGo(RDFieldDefinition& field)
{
    if (m_owner)
        field.removeDependent(*m_owner);
    releaseCount(field);
}

void RDFieldSlot::releaseCount(RDFieldDefinition& field)
{
    if (m_count == Count::use)
        field.removeUse(); // the slot may be destroyed by this
    else
        field.removeHold();
}

void RDFieldSlot::setField(RDFieldDefinition* field)
{
    if (field == m_field)
        return;
    // The slot is emptied before the release, since afterwards it may no longer exist.
    if (!field)
        return letGo(*std::exchange(m_field, nullptr));

    const KTAtEnd release([field] { field->removeHold(); });
    field->addHold(); // the old field may be all that kept it
    if (RDFieldDefinition* old = std::exchange(m_field, nullptr))
        letGo(*old);
    m_field = field;
    take(*field);
}

void RDFieldSlot::setCount(Count count)
{
    if (std::exchange(m_count, count) == count || !m_field)
        return;
    RDFieldDefinition& field = *m_field;
    // The new count is added before the old one is removed, so the field never stands without
    // either and can't be destroyed in between.
    if (count == Count::use) {
        field.addUse();
        field.removeHold();
    } else {
        field.addHold();
        field.removeUse();
    }
}
