/*
 * Uses a module library the way a host program does: loads it, creates an object by its id,
 * subscribes a sink to the object's events and calls a member by name. What the sink writes into
 * an event argument comes back as the result of that call, next to the error text. The second test
 * shows what is left to call when the library can't be loaded.
 */
#include <mobelux.h>

#include <gtest/gtest.h>

static constexpr plat::Guid sampleId {"{00000007-1111-1111-1111-111111111111}"};

namespace {

class Sink final : public plat::Implements<plat::Object, plat::IDispatch> {
    plat::HResult getIDsOfNames(std::span<const std::u16string_view>, std::int32_t*) override
    {
        return plat::E_NOTIMPL;
    }
    plat::HResult invoke(std::int32_t, plat::CallKind, const plat::DispatchArguments& arguments, plat::Variant*,
        plat::ExceptionInfo*, std::uint32_t*) override
    {
        *arguments.values.front().getIf<plat::Variant>() = plat::SafeArray(std::vector<plat::Bstr> {u"from the host"});
        return plat::S_OK;
    }
};

} // namespace

TEST(Host, usesAModuleThroughThePublicHeadersAlone)
{
    mobelux::Module module(SAMPLE_MODULE);
    ASSERT_TRUE(module.isLoaded());
    EXPECT_FALSE(module.create<IApplication>(classes::Application));

    auto object = module.create<plat::IDispatch>(sampleId);
    ASSERT_TRUE(object);
    plat::Ref<plat::IConnectionPoint> events;
    auto container = plat::query<plat::IConnectionPointContainer>(object.get());
    ASSERT_EQ(container->findConnectionPoint(plat::IDispatch::iid, events), plat::S_OK);
    std::uint32_t cookie = 0;
    // The temporary reference to the sink ends with this statement, so afterwards the sink lives
    // by the reference that the connection point holds.
    EXPECT_EQ(events->advise(plat::makeObject<Sink>()->getIdentity().get(), cookie), plat::S_OK);

    plat::Variant result;
    const plat::Variant arguments[] = {u"It broke."};
    // The call fails and still fills the result, because the sink has answered the event before.
    EXPECT_EQ(callByName(*object, u"Break", plat::CallKind::method, arguments, &result), plat::E_FAIL);
    EXPECT_EQ(module.takeErrorText(), u"It broke.");
    // Taking the text has emptied it, so an error is reported once.
    EXPECT_EQ(module.takeErrorText(), u"");
    ASSERT_TRUE(result.getArray()); // memory of the host, freed by either side
    EXPECT_EQ(result.getArray()->getIf<plat::Bstr>()->front(), u"from the host");

    int window = 0;
    std::uint32_t number = module.getServices().tokenOf(&window, plat::tokens::Kind::window);
    EXPECT_EQ(module.getServices().findToken(number, plat::tokens::Kind::window), &window);
}

TEST(Host, copesWithoutAModule)
{
    mobelux::Module module("no such library.so");
    EXPECT_FALSE(module.isLoaded());
    EXPECT_NE(module.getLoadError().find("no such library.so: cannot open"), std::string::npos);
    EXPECT_FALSE(module.create<IApplication>(classes::Application));
    EXPECT_EQ(module.takeErrorText(), u"");
}
