#include "reportdef/fieldmgr/RDFieldUse.h"

#include "reportdef/fieldmgr/RDFieldDefinition.h"

void RDFieldSlot::take(RDFieldDefinition& field)
{
    if (m_count == Count::use)
        field.addUse();
    else
        field.addHold();
    if (m_owner)
        field.addDependent(*m_owner);
}

void RDFieldSlot::letGo(RDFieldDefinition& field)
{
    if (m_owner)
        field.removeDependent(*m_owner);
    if (m_count == Count::use)
        field.removeUse(); // the slot may be destroyed by this
    else
        field.removeHold();
}

void RDFieldSlot::setField(RDFieldDefinition* field)
{
    if (field == m_field)
        return;
    RDFieldDefinition* old = std::exchange(m_field, nullptr);
    if (!field)
        return letGo(*old);

    field->addHold(); // the old field may be all that kept it
    if (old)
        letGo(*old);
    m_field = field;
    take(*field);
    field->removeHold();
}

void RDFieldSlot::setCount(Count count)
{
    if (std::exchange(m_count, count) == count || !m_field)
        return;
    RDFieldDefinition& field = *m_field;
    if (count == Count::use) {
        field.addUse();
        field.removeHold();
    } else {
        field.addHold();
        field.removeUse();
    }
}
