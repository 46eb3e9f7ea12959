/*
 * Drops the field when it is destroyed and reports this further, and describes how the single
 * reference is stored in a report.
 */
#include "reportdef/containers/RDBurstingField.h"

#include "ktlib/archive/RecordType.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"

std::uint32_t RDBurstingField::getComparisonMode() const
{
    constexpr std::uint32_t dateTimeMode = 8;
    return m_field && m_field->getValueType() == RDValueType::dateTime ? dateTimeMode : 0;
}

void RDBurstingField::dependeeChanged(KTObject& sender, const KTChange& change)
{
    if (change.code != KTChange::goingAway || &sender != getField())
        return;
    // The reference is cleared before the notice goes out, so that whoever hears of it no longer
    // finds the dying field here.
    setField(nullptr);
    changed(KTChange::goingAway);
}

const KTRecordLayout& RDBurstingField::layout()
{
    static constexpr KTRecordField fields[] = {fieldReference<&RDBurstingField::m_field>("field")};
    static constexpr KTRecordLayout layout {
        .type = RecordType::burstingField, .version = 0x0701, .level = 1, .fields = fields};
    return layout;
}
