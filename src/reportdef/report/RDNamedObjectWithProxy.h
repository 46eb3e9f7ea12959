#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/automation/KTNamedObjectWithProxy.h"
#include "reportdef/Forward.h"

// The base of areas, sections and report objects. Each has a name that is unique in the document, a dispatch id under
// which the host's Report object exposes it, and a proxy.
class RDNamedObjectWithProxy : public KTNamedObjectWithProxy {
public:
    // Returns false when the name is taken, which includes the names of the Report object's other members.
    bool setName(std::u16string_view);
    static constexpr std::int32_t noId = -1;
    std::int32_t getId() const { return m_id; }
    void setId(std::int32_t id) { m_id = id; } // see RDReportDocument::assignMemberID

    KTDoc* getDocument() const override; // null for an object that is not in a report
    virtual RDReportDefinition* getReport() const = 0; // null for an object that is not in a report
    KTObjectNameManager* getNameManager() const override;

protected:
    plat::Ref<KTProxy> createProxy() override; // see RDMakers.h

    // Describes the name and the id as a field of a subclass's record. Storing gives an unnamed object its default
    // name; loading registers the name with the document.
    static constexpr KTRecordField nameField()
    {
        return {"name", &nameKind, [](void* object) { return object; }};
    }

    void takeName(RDNamedObjectWithProxy&); // takes name and id from the object that this one replaces

private:
    static const KTRecordKind nameKind;

    std::int32_t m_id = noId; // until the Report object assigns one
};
