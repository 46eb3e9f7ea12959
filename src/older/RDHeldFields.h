#pragma once

#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldUse.h"

// Keeps fields alive while a report is built from an older file and their users don't exist yet.
class RDHeldFields final : public KTObject {
public:
    template <typename T>
    T& hold(T& field)
    {
        m_holds.try_emplace(&field, *this, &field);
        return field;
    }
    bool contains(const RDFieldDefinition* field) const { return m_holds.contains(field); } // false once it is removed
    void releaseAll();
    ~RDHeldFields() override { releaseAll(); }

    void dependeeChanged(KTObject& sender, const KTChange&) override;

private:
    std::unordered_map<const KTObject*, RDFieldHold<>> m_holds;
};
