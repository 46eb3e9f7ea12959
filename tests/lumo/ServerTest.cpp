// The engine as a component: its registration, and its Report inside another object.
#include "lumo/Host.h"
#include "platform/com/Components.h"
#include "platform/com/Persistence.h"
#include "platform/files/Access.h"
#include "platform/files/Settings.h"
#include "platform/files/Text.h"
#include "platform/storage/Storage.h"

using namespace plat;

// Registers the engine in a scratch settings folder, checks that the listed classes can be found
// by name and created, and then that unregistering removes those names again.
TEST(Server, registersAndUnregistersItsClasses)
{
    const ScratchFolder folder;
    setenv("MOBELUX_SETTINGS", (folder / "").c_str(), 1);
    // The location is set again after each change of the variable, here and at the end. Without
    // the second call, later tests could go on using the scratch folder.
    setSettingsLocation(u"mobelux", u"settings");
    const std::pair<std::u16string, Guid> creatable[] = {{u"Report", classes::Report},
        {u"Application", classes::Application}, {u"ParameterValue", classes::ParameterValue},
        {u"ParameterValues", classes::ParameterValues}, {u"ParameterValueInfo", classes::ParameterValueInfo},
        {u"ParameterValueInfos", classes::ParameterValueInfos}};
    auto findClass = [](const std::u16string& name) {
        return readSetting(SettingsRoot::classes, u"VortaneRuntime." + name + u".11\\CLSID", u"");
    };
    ASSERT_EQ(registerEngineServer(), S_OK);
    for (const auto& [name, id] : creatable) {
        EXPECT_TRUE(findClass(name) == id.toText()) << toUtf8(name);
        EXPECT_TRUE(createObject<IDispatch>(id)) << toUtf8(name);
    }
    ASSERT_EQ(unregisterEngineServer(), S_OK);
    for (const auto& [name, id] : creatable)
        EXPECT_FALSE(findClass(name)) << toUtf8(name);
    unsetenv("MOBELUX_SETTINGS");
    setSettingsLocation(u"mobelux", u"settings");
}

namespace {

// Offers all interfaces of the object inside it as its own.
class Container final : public Implements<Object, IOleClientSite> {
public:
    Ref<IUnknown> inner;

private:
    // The container's own interfaces come first, and only others are asked of the object inside. A
    // failed query leaves found null, which is returned as "not found". The reference in found is
    // given up on return, so the pointer is borrowed and relies on inner to keep the object alive.
    void* findInterface(const Guid& id) override
    {
        if (void* own = Implements::findInterface(id))
            return own;
        Ref<IUnknown> found;
        (void)inner->queryInterface(id, found.outUntyped());
        return found.get();
    }
};

} // namespace

using Aggregate = HostTest;

TEST_F(Aggregate, aReportSharesTheIdentityAndTheLifeOfItsContainer)
{
    addOrders();
    reopen();
    // The fixture's own objects go first, because one left alive would keep the module from being
    // unloadable at the end.
    report = {};
    application = {};
    Ref<Container> container = makeObject<Container>();
    auto createInside = [&](const Guid& classId, const Guid& interfaceId) {
        return createInstance(classId, container->getIdentity().get(), interfaceId, container->inner.outUntyped());
    };
    EXPECT_EQ(createInside(classes::Application, IUnknown::iid), CLASS_E_NOAGGREGATION);
    // COM requires an aggregated object to be requested as IUnknown, since that first pointer is
    // the one that controls the inner object itself instead of passing calls on to the container.
    EXPECT_EQ(createInside(classes::Report, IDispatch::iid), CLASS_E_NOAGGREGATION);
    ASSERT_EQ(createInside(classes::Report, IUnknown::iid), S_OK);

    Ref<IStorage> storage;
    ASSERT_EQ(openStorage(fromUtf8(path), access::read | access::denyWrite, storage), S_OK);
    report = Variant(query<IDispatch>(container->inner.get()));
    ASSERT_EQ(report.as<IPersistStorage>()->load(storage.get()), S_OK);
    EXPECT_EQ(report.as<IUnknown>(), container->getIdentity());
    EXPECT_TRUE(report(u"Sections")(u"Parent").is(report));
    EXPECT_EQ(report.as<IOleObject>()->update(), S_OK);
    EXPECT_EQ(report.as<IOleObject>()->doVerb(0, nullptr), E_NOTIMPL);

    // References to the report's interfaces count on the container, so report keeps both objects
    // alive here and records can still be read. Clearing report then releases both.
    container = nullptr;
    EXPECT_EQ(countRecords(), 4);
    report = {};
    storage = nullptr;
    EXPECT_EQ(canUnloadModule(), S_OK);
}
