#include "reportdef/fieldmgr/totals/RDSortField.h"

#include "ktlib/archive/RecordType.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/report/RDMakers.h"

RDSortField::RDSortField(RDFieldDefinition* field, VXSortDirection direction)
    : direction(direction)
{
    m_field.set(field);
}

KTDoc* RDSortField::getDocument() const { return getField() ? getField()->getDocument() : nullptr; }

Ref<KTProxy> RDSortField::createProxy() { return makeProxy(*this); }

// --- Field

RDFieldDefinition* RDSortField::getField() const { return m_field ? m_field.get() : m_heldField.get(); }

void RDSortField::setField(RDFieldDefinition* field)
{
    m_field.set(field);
    m_heldField.set(nullptr);
}

void RDSortField::dependeeChanged(KTObject& sender, const KTChange& change)
{
    KTObjectWithProxy::dependeeChanged(sender, change);
    if (change.code != KTChange::goingAway || &sender != getField())
        return;
    setField(nullptr);
    changed(KTChange::goingAway);
}

bool RDSortField::isEqual(const KTObject& other) const
{
    auto* sortField = castTo<RDSortField>(&other);
    return sortField && sortField->getField() == getField() && sortField->direction == direction;
}

// --- Storage

KTRecordLayout RDSortField::layout()
{
    static constexpr KTRecordField fields[] = {
        fieldReference<&RDSortField::getField, &RDSortField::m_field>("field"),
        stored<&RDSortField::direction>("direction"),
    };
    return {.type = RecordType::sortField, .version = 0x0701, .level = 1, .fields = fields};
}

KTCode RDSortField::store(KTRecordArchive& archive) { return storeRecord(archive, *this); }

KTCode RDSortField::storeWithoutField(KTRecordArchive& archive) const
{
    return storeRecord(archive, RDSortField(nullptr, direction));
}
