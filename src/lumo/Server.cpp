#include "lumo/Server.h"

#include "automation/fields/Fields.h"
#include "interfaces/Classes.h"
#include "interfaces/Types.h"
#include "lumo/CMApplication.h"
#include "lumo/Engine.h"
#include "lumo/RDEmbeddableReport.h"
#include "platform/com/Components.h"
#include "platform/com/Exceptions.h"
#include "platform/com/Registration.h"

template <auto create, plat::Aggregation aggregation = plat::Aggregation::refused>
static HResult createForHost(IUnknown* outer, const plat::Guid& interfaceId, void** out)
{
    if (outer && (aggregation == plat::Aggregation::refused || interfaceId != IUnknown::iid))
        return plat::CLASS_E_NOAGGREGATION;
    try {
        auto object = create();
        if (!outer)
            return object->queryInterface(interfaceId, out);
        *out = object.detach()->joinOuter(*outer).get(); // The first reference now counts on the inner identity.
        return S_OK;
    } catch (...) {
        return plat::resultOfException();
    }
}

static Ref<RDReportDocumentProxy> createEmptyReport() { return createReportObject(nullptr); }

static constexpr plat::Component components[] = {
    {classes::Report, createForHost<createEmptyReport, plat::Aggregation::allowed>},
    {classes::Application, createForHost<CMApplication::create>},
    {classes::ParameterValue, createForHost<createParameterValue>},
    {classes::ParameterValues, createForHost<createParameterValues>},
    {classes::ParameterValueInfo, createForHost<createParameterValueInfo>},
    {classes::ParameterValueInfos, createForHost<createParameterValueInfos>},
};

HResult getEngineClassObject(const plat::Guid& classId, const plat::Guid& interfaceId, void** out)
{
    try {
        static std::once_flag started;
        std::call_once(started, [] {
            startEngine();
            plat::registerComponents(components);
        });
        return plat::getClassObject(classId, interfaceId, out);
    } catch (...) {
        return plat::resultOfException();
    }
}

static constexpr plat::ServerClass describeClass(std::u16string_view name, const plat::Guid& id)
{
    return {.prefix = u"VortaneRuntime", .name = name, .version = u"11", .id = id};
}

static constexpr plat::ServerClass serverClasses[] = {
    describeClass(u"Report", classes::Report),
    describeClass(u"Application", classes::Application),
    describeClass(u"ParameterValue", classes::ParameterValue),
    describeClass(u"ParameterValues", classes::ParameterValues),
    describeClass(u"ParameterValueInfo", classes::ParameterValueInfo),
    describeClass(u"ParameterValueInfos", classes::ParameterValueInfos),
};

static constexpr plat::ServerDescription server {.classes = serverClasses,
    .embeddable = classes::Report,
    .typeLibrary = interfaces::libraryId,
    .typeLibraryName = interfaces::libraryName};

HResult registerEngineServer() { return plat::registerServer(server); }

HResult unregisterEngineServer() { return plat::unregisterServer(server); }
