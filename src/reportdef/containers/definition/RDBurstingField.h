#pragma once

#include "ktlib/objects/KTObjectWithDependencies.h"
#include "reportdef/fieldmgr/RDFieldUse.h"

struct KTRecordLayout;

// A field by which saved data is indexed. When the field is removed, this object sends goingAway itself.
class RDBurstingField final : public KTObjectWithDependencies {
public:
    explicit RDBurstingField(RDFieldDefinition* field = nullptr)
        : m_field(*this, field)
    {
    }

    RDFieldDefinition* getField() const { return m_field.get(); }
    void setField(RDFieldDefinition* field) { m_field.set(field); }

    void dependeeChanged(KTObject& sender, const KTChange&) override;
    static KTRecordLayout layout();

private:
    RDFieldUse<> m_field;
};
