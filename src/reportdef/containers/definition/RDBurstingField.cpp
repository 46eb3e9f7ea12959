#include "reportdef/containers/definition/RDBurstingField.h"

#include "ktlib/archive/RecordType.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"

void RDBurstingField::dependeeChanged(KTObject& sender, const KTChange& change)
{
    if (change.code != KTChange::goingAway || &sender != getField())
        return;
    setField(nullptr);
    changed(KTChange::goingAway);
}

KTRecordLayout RDBurstingField::layout()
{
    static constexpr KTRecordField fields[] = {fieldReference<&RDBurstingField::m_field>("field")};
    return {.type = RecordType::burstingField, .version = 0x0701, .level = 1, .fields = fields};
}
