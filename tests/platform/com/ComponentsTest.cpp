/*
 * Checks how a module makes objects by class id, decides whether it may be unloaded, finds classes
 * of other modules through the settings and writes or removes its own registration there. The
 * fixture points the settings at a scratch folder and registers two test classes before each test,
 * so nothing here touches the settings of the user. Tests that count locks or objects rely on
 * everything being released by the end of the test before them.
 */
#include "platform/com/Components.h"
#include "interfaces/Classes.h"
#include "interfaces/Types.h"
#include "platform/com/ModuleServices.h"
#include "platform/com/Registration.h"
#include "platform/files/ScratchFolder.h"
#include "platform/files/Settings.h"
#include "platform/system/System.h"

using namespace plat;

namespace {

// Has no members of its own; it only gives the tests an interface to ask for. The protected
// destructor stops callers from deleting through it, so they have to release their reference.
struct IClock : IUnknown {
    static constexpr Guid iid {"{00000004-1111-1111-1111-111111111111}"};

protected:
    ~IClock() = default;
};
class Clock final : public Implements<Object, IClock> { };

constexpr Guid clockId {"{00000005-1111-1111-1111-111111111111}"};
constexpr Guid partId {"{00000006-1111-1111-1111-111111111111}"};

class ComponentsTest : public testing::Test {
protected:
    ComponentsTest()
    {
        // The variable must be in place before setSettingsLocation() is called. The last test
        // repeats this pair to move the settings elsewhere.
        setenv("MOBELUX_SETTINGS", toUtf8(folder.path).c_str(), 1);
        setSettingsLocation(u"", u"");
        // Both ids make the same class and differ only in whether the object may become part of
        // another. The table is static, so it outlives this constructor.
        static constexpr Component components[] = {
            {clockId, createComponent<Clock>}, {partId, createComponent<Clock, Aggregation::allowed>}};
        registerComponents(components);
    }

    ScratchFolder folder;
};

} // namespace

TEST_F(ComponentsTest, areMadeByClassId)
{
    EXPECT_TRUE(createInstance<IClock>(clockId));
    // The class is known here, but its object lacks the interface, so the reference stays empty.
    EXPECT_FALSE(createInstance<IModuleServices>(clockId));
    // Starts as a valid pointer, so that the null below shows that a failed call clears it.
    void* nothing = this;
    EXPECT_EQ(createInstance(newGuid(), nullptr, IClock::iid, &nothing), REGDB_E_CLASSNOTREG);
    EXPECT_EQ(nothing, nullptr);

    Ref<IClock> outer = createInstance<IClock>(clockId);
    EXPECT_EQ(createInstance(clockId, outer.get(), IUnknown::iid, &nothing), CLASS_E_NOAGGREGATION);
    // Even a class that allows aggregation refuses here: the outer object must first get the
    // part's own IUnknown, since other interfaces lead back to the outer one.
    EXPECT_EQ(createInstance(partId, outer.get(), IClock::iid, &nothing), CLASS_E_NOAGGREGATION);
    Ref<IUnknown> part;
    EXPECT_EQ(createInstance(partId, outer.get(), IUnknown::iid, part.outUntyped()), S_OK);
}

TEST_F(ComponentsTest, keepTheModuleLoaded)
{
    ASSERT_EQ(canUnloadModule(), S_OK);
    Ref<IClassFactory> factory;
    EXPECT_EQ(getClassObject(newGuid(), IClassFactory::iid, factory.outUntyped()), CLASS_E_CLASSNOTAVAILABLE);
    ASSERT_EQ(getClassObject(clockId, IClassFactory::iid, factory.outUntyped()), S_OK);
    Ref<IClock> clock;
    EXPECT_EQ(factory->createInstance(nullptr, IClock::iid, clock.outUntyped()), S_OK);
    EXPECT_EQ(factory->lockServer(true), S_OK);
    factory = nullptr;
    clock = nullptr;
    // The factory and the clock are gone, so only the lock from lockServer() still holds the
    // module. unlockModule() takes back that lock.
    EXPECT_EQ(canUnloadModule(), S_FALSE);
    unlockModule();
    EXPECT_EQ(canUnloadModule(), S_OK);

    Ref<IModuleServices> services;
    EXPECT_EQ(getClassObject(IModuleServices::classId, IModuleServices::iid, services.outUntyped()), S_OK);
    setErrorInfo(makeErrorInfo(IClock::iid, u"Late."));
    EXPECT_TRUE(services->takeErrorInfo());
    // The services object is still held at this point, yet it doesn't keep the module loaded as a
    // clock or a factory lock would.
    EXPECT_EQ(canUnloadModule(), S_OK);
}

TEST_F(ComponentsTest, comeFromOtherModules)
{
    constexpr Guid sampleId {"{00000007-1111-1111-1111-111111111111}"};
    constexpr std::u16string_view path = SAMPLE_MODULE;
    EXPECT_FALSE(createInstance<IDispatch>(sampleId));
    // An entry that names a file which can't be loaded has to give an empty reference, just like
    // no entry at all.
    ASSERT_FALSE(
        writeSetting(SettingsRoot::classes, u"CLSID\\" + sampleId.toText() + u"\\InprocServer32", u"", u"/none.so")
            .failed());
    EXPECT_FALSE(createInstance<IDispatch>(sampleId));
    ASSERT_FALSE(
        writeSetting(SettingsRoot::classes, u"CLSID\\" + sampleId.toText() + u"\\InprocServer32", u"", path).failed());
    EXPECT_TRUE(createInstance<IDispatch>(sampleId));

    ASSERT_FALSE(removeSettingsTree(SettingsRoot::classes, u"CLSID").failed());
    // The sample module was loaded a moment ago, but without its entry the class is unknown again,
    // so the settings decide each time.
    EXPECT_FALSE(createInstance<IDispatch>(sampleId));
}

TEST_F(ComponentsTest, areRegistered)
{
    // Library, class and version join to names such as "VortaneRuntime.Report.11"; the name that
    // is independent of the version leaves out the last part.
    static constexpr ServerClass classList[] = {{u"VortaneRuntime", u"Report", u"11", classes::Report},
        {u"VortaneRuntime", u"Application", u"11", classes::Application}};
    ServerDescription server {classList, classes::Report, interfaces::libraryId, interfaces::libraryName};
    // A missing key or value reads as "(none)", which tells it apart from one that is there but
    // empty.
    auto entry = [](std::u16string key, std::u16string_view name = {}) {
        return readSetting(SettingsRoot::classes, key, name).value_or(u"(none)");
    };
    std::u16string id = classes::Report.toText();
    std::u16string key = u"CLSID\\" + id;

    EXPECT_EQ(registerServer(server), S_OK);
    EXPECT_EQ(registerServer(server), S_OK); // leaves one set
    EXPECT_EQ(entry(key), u"Report Object");
    EXPECT_EQ(entry(key + u"\\InprocServer32"), modulePath());
    EXPECT_EQ(entry(key + u"\\InprocServer32", u"ThreadingModel"), u"Apartment");
    EXPECT_EQ(entry(key + u"\\VersionIndependentProgID"), u"VortaneRuntime.Report");
    EXPECT_EQ(entry(key + u"\\ProgID"), u"VortaneRuntime.Report.11");
    EXPECT_EQ(entry(key + u"\\TypeLib"), u"{91FDA5AF-C945-4DDC-8C32-29A790CF16F0}");
    EXPECT_EQ(entry(key + u"\\MiscStatus\\1"), u"1024");
    EXPECT_EQ(entry(u"VortaneRuntime.Report"), u"Report Object");
    EXPECT_EQ(entry(u"VortaneRuntime.Report\\CLSID"), id);
    EXPECT_EQ(entry(u"VortaneRuntime.Report\\CurVer"), u"VortaneRuntime.Report.11");
    EXPECT_EQ(entry(u"VortaneRuntime.Report.11\\CLSID"), id);

    // A class that is registered for another kind of server too keeps its names.
    ASSERT_FALSE(writeSetting(SettingsRoot::classes, key + u"\\InprocServer", u"", u"old.so").failed());
    EXPECT_EQ(unregisterServer(server), S_OK);
    EXPECT_EQ(entry(key + u"\\InprocServer32"), u"(none)");
    EXPECT_EQ(entry(key + u"\\ProgID"), u"VortaneRuntime.Report.11");
    EXPECT_EQ(entry(u"VortaneRuntime.Report\\CLSID"), id);
    // Application has no second kind of server, so its names and its whole class key go.
    EXPECT_EQ(entry(u"VortaneRuntime.Application"), u"(none)");
    EXPECT_FALSE(settingsKeyExists(SettingsRoot::classes, u"CLSID\\" + classes::Application.toText()));
}

TEST_F(ComponentsTest, cantBeRegisteredWhereNothingCanBeWritten)
{
    // No folder can be made under /proc, not even by root, so this fails for whoever runs the
    // test.
    setenv("MOBELUX_SETTINGS", "/proc/none", 1);
    setSettingsLocation(u"", u"");
    // The class list is empty, and the call still has to report that it could not write.
    EXPECT_EQ(registerServer({{}, classes::Report, interfaces::libraryId, u"x"}), REGDB_E_WRITEREGDB);
}
