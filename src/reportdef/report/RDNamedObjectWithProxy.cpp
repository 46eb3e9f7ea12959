#include "reportdef/report/RDNamedObjectWithProxy.h"

#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/report/RDMakers.h"

KTDoc* RDNamedObjectWithProxy::getDocument() const
{
    RDReportDefinition* report = getReport();
    return report ? report->getDocument() : nullptr;
}

KTObjectNameManager* RDNamedObjectWithProxy::getNameManager() const
{
    RDReportDefinition* report = getReport();
    return report ? &report->getNameManager() : nullptr;
}

Ref<KTProxy> RDNamedObjectWithProxy::createProxy() { return makeProxy(*this); }

bool RDNamedObjectWithProxy::setName(std::u16string_view name)
{
    RDReportDefinition* report = getReport();
    return !(report && report->isMemberName(name, m_id)) && KTObjectName::setName(name);
}

void RDNamedObjectWithProxy::takeName(RDNamedObjectWithProxy& other)
{
    m_id = other.m_id;
    KTString name = other.isNamed({}) ? KTString() : other.getName();
    other.internalSetName({});
    internalSetName(std::move(name));
    enlist(getNameManager());
}

// The pointer is that of the whole object. The cast is valid because this class is the first base of all its
// subclasses.
const KTRecordKind RDNamedObjectWithProxy::nameKind {
    .store =
        [](KTRecordArchive& archive, const void* value) {
            auto* object = static_cast<RDNamedObjectWithProxy*>(const_cast<void*>(value));
            TRY(archive.store(object->getName()));
            return archive.store(object->m_id);
        },
    .load =
        [](KTRecordArchive& archive, void* value) {
            auto* object = static_cast<RDNamedObjectWithProxy*>(value);
            KTString name;
            TRY(archive.load(name));
            TRY(archive.load(object->m_id));
            object->internalSetName(std::move(name));
            RDReportDefinition* report = RDReportDefinition::of(archive);
            object->enlist(report ? &report->getNameManager() : nullptr);
            return success;
        },
    .dump =
        [](KTString& out, const void* value) {
            dumpValue(out, static_cast<RDNamedObjectWithProxy*>(const_cast<void*>(value))->getName());
        },
};
