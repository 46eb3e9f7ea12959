#pragma once

#include "interfaces/Enumerations.h"
#include "ktlib/automation/KTObjectWithProxy.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldUse.h"

// A field by which records or groups are sorted. When the field is removed, the sort field sends goingAway itself.
class RDSortField final : public KTObjectWithProxy {
public:
    explicit RDSortField(RDFieldDefinition* field = nullptr, VXSortDirection = vxAscendingOrder);

    KTDoc* getDocument() const override;

    RDFieldDefinition* getField() const;
    void setField(RDFieldDefinition*); // used

    VXSortDirection direction;

    bool isEqual(const KTObject&) const override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    static KTRecordLayout layout();
    KTCode store(KTRecordArchive&) override;
    // Owners that store the place of the field by themselves leave it out.
    KTCode storeWithoutField(KTRecordArchive&) const;

    // --- For designers
    void setFieldHeld(RDFieldDefinition*); // only held

protected:
    Ref<KTProxy> createProxy() override;

private:
    RDFieldUse<> m_field {*this};
    RDFieldHold<> m_heldField {*this}; // at most one of them is set
};
