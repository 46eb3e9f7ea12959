#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/automation/KTNamedObjectWithProxy.h"
#include "reportdef/Forward.h"

// What areas, sections and report objects have in common: a name that is unique in the document, an id under which the
// host's report object knows them, and a proxy.
class RDNamedObjectWithProxy : public KTNamedObjectWithProxy {
public:
    static const KTRuntimeClass runtimeClass;

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }

    // Also false for a name that the host's report object gives to another of its members.
    bool setName(std::u16string_view);
    std::int32_t getId() const { return m_id; }

    KTDoc* getDocument() const override; // of the report; null without one
    virtual RDReport* getReport() const = 0; // null for an object without a place
    KTObjectNameManager* getNameManager() const override;

protected:
    plat::Ref<KTProxy> createProxy() override; // see RDMakers.h

    // Name and id as a field of the owner's record. Storing gives an object without a name its default one; a name that
    // was loaded is enlisted with the document being loaded.
    static constexpr KTRecordField nameField()
    {
        return {"name", &nameKind, [](void* object) { return object; }};
    }

    void takeName(RDNamedObjectWithProxy&); // and the id, for an object that takes the other's place

private:
    static const KTRecordKind nameKind;

    std::int32_t m_id = -1; // until the host's report object knows it
};
