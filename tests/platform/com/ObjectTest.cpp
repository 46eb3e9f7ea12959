/*
 * Checks the ground rules of the COM objects: one identity and one reference count for all
 * interfaces, parts that live inside an outer object, events that reach their sinks, error details
 * kept for each thread and numbers that stand for pointers. Objects report their own life through
 * a bool of the test, so a test can see the exact release that ends them. Sinks write to a shared
 * string, which shows the order of the calls.
 */
#include "platform/com/Connections.h"
#include "platform/com/ErrorInfo.h"
#include "platform/com/Tokens.h"

#include <thread>

using namespace plat;

namespace {

struct IFirst : IUnknown {
    static constexpr Guid iid {"{00000001-1111-1111-1111-111111111111}"};
    virtual int first() = 0;

protected:
    ~IFirst() = default;
};
struct ISecond : IUnknown {
    static constexpr Guid iid {"{00000002-1111-1111-1111-111111111111}"};
    virtual int second() = 0;

protected:
    ~ISecond() = default;
};

// Sets the caller's flag while it lives. The flag is held by reference and must outlive the
// object, because the destructor still writes to it.
class Both : public Implements<Object, IFirst, ISecond> {
public:
    explicit Both(bool& isAlive)
        : m_isAlive(isAlive)
    {
        m_isAlive = true;
    }
    ~Both() override
    {
        // The count has already reached zero here. Taking and dropping one more reference must not
        // start the destruction a second time.
        Ref<IFirst> borrowed = this; // what a destructor calls may do this
        m_isAlive = false;
    }
    int first() override { return 1; }
    int second() override { return 2; }

    // Accepts only sinks that have IDispatch, and needs its owner to hand out references that keep
    // the whole object alive.
    ConnectionPoint events {*this, IDispatch::iid, ConnectionPoint::Sinks::dispatch};

private:
    bool& m_isAlive;
};

// Counts its calls and does something meanwhile.
class Sink final : public Implements<Object, IDispatch> {
public:
    explicit Sink(std::function<HResult()> whenCalled = [] { return S_OK; })
        : m_whenCalled(std::move(whenCalled))
    {
    }
    HResult getIDsOfNames(std::span<const std::u16string_view>, std::int32_t*) override { return E_NOTIMPL; }
    HResult invoke(std::int32_t id, CallKind, const DispatchArguments& arguments, Variant*, ExceptionInfo*,
        std::uint32_t*) override
    {
        ++calls;
        lastMember = id;
        // The first argument, if there is one, has to be a reference to a VariantBool, since the
        // pointer isn't checked. Writing through it changes the variable of whoever fired the
        // event.
        if (!arguments.values.empty())
            *arguments.values.front().getIf<VariantBool>() = true;
        // Comes after the counting, so a callback that throws is still counted.
        return m_whenCalled();
    }

    int calls = 0;
    std::int32_t lastMember = 0;

private:
    std::function<HResult()> m_whenCalled;
};

} // namespace

TEST(Object, hasOneIdentityAndOneCount)
{
    bool isAlive = false;
    Ref<IFirst> first = makeObject<Both>(isAlive);
    Ref<ISecond> second = query<ISecond>(first.get());
    ASSERT_TRUE(second);
    EXPECT_EQ(second->second(), 2);
    // COM compares objects by their IUnknown, so each interface of an object has to lead to the
    // same one.
    EXPECT_EQ(query<IUnknown>(first.get()), query<IUnknown>(second.get()));

    void* nothing = &isAlive;
    EXPECT_EQ(first->queryInterface(Guid("{00000003-1111-1111-1111-111111111111}"), &nothing), E_NOINTERFACE);
    EXPECT_EQ(nothing, nullptr);
    EXPECT_EQ(first->queryInterface(IFirst::iid, nullptr), E_POINTER);

    first = nullptr;
    // The reference through the other interface still counts for the whole object; only dropping
    // that one ends it.
    EXPECT_TRUE(isAlive);
    EXPECT_TRUE(isModuleInUse());
    second = nullptr;
    EXPECT_FALSE(isAlive);
    EXPECT_FALSE(isModuleInUse());
}

TEST(Object, isPartOfAnother)
{
    struct Whole final : Both {
        using Both::Both;
        Ref<IUnknown> part;
    };
    bool wholeIsAlive = false;
    bool partIsAlive = false;
    Ref<Whole> whole = makeObject<Whole>(wholeIsAlive);
    // The outer object keeps the part's own identity, which has a count of its own. A counted
    // reference to any other interface of the part would hold the outer object itself, and neither
    // could ever end.
    whole->part = (new Both(partIsAlive))->joinOuter(*whole->getIdentity());

    // All but the part's own identity belongs to the outer object.
    Ref<ISecond> second = query<ISecond>(whole->part.get());
    EXPECT_EQ(query<IUnknown>(second.get()), whole->getIdentity());
    // The reference to ISecond came from the part but counts on the outer object, so it keeps both
    // alive until it is dropped below.
    whole = nullptr;
    EXPECT_TRUE(wholeIsAlive);
    second = nullptr;
    EXPECT_FALSE(wholeIsAlive);
    EXPECT_FALSE(partIsAlive);
}

TEST(ConnectionPoint, callsSinksInOrderWhileTheyComeAndGo)
{
    bool isAlive = false;
    Ref<Both> source = makeObject<Both>(isAlive);
    auto container = query<IConnectionPointContainer>(source->getIdentity().get());
    Ref<IConnectionPoint> point;
    EXPECT_EQ(container->findConnectionPoint(IFirst::iid, point), CONNECT_E_NOCONNECTION);
    ASSERT_EQ(container->findConnectionPoint(IDispatch::iid, point), S_OK);

    std::array<std::uint32_t, 4> cookies {};
    std::string order;
    Ref<Sink> late = makeObject<Sink>([&] { return order += 'l', S_OK; });
    Ref<Sink> leaving = makeObject<Sink>([&] { return order += 'x', S_OK; });
    // Changes the list of sinks in the middle of a round, but only in its first call: clearing
    // "leaving" keeps the block from running again. It then throws something that isn't even a
    // std::exception, and the round has to go on regardless.
    Ref<Sink> first = makeObject<Sink>([&]() -> HResult {
        order += '1';
        if (leaving) {
            EXPECT_EQ(point->unadvise(cookies[0]), S_OK); // itself
            EXPECT_EQ(point->unadvise(cookies[1]), S_OK); // one that would come next
            leaving = nullptr;
            EXPECT_EQ(point->advise(late->getIdentity().get(), cookies[3]), S_OK);
        }
        throw 1;
    });
    Ref<Sink> last = makeObject<Sink>([&] { return order += '2', E_FAIL; });
    EXPECT_EQ(point->advise(first->getIdentity().get(), cookies[0]), S_OK);
    EXPECT_EQ(point->advise(leaving->getIdentity().get(), cookies[1]), S_OK);
    EXPECT_EQ(point->advise(last->getIdentity().get(), cookies[2]), S_OK);

    VariantBool cancel;
    source->events.fire(484, std::array {Variant::reference(cancel)});
    // The sink removed during the round is no longer called, and the one added during it has to
    // wait for the next.
    EXPECT_EQ(order, "12");
    EXPECT_TRUE(cancel);
    EXPECT_EQ(last->lastMember, 484);
    source->events.fire(1, {});
    // The second round adds "2l": the first sink has removed itself, and the late one comes after
    // those connected before it.
    EXPECT_EQ(order, "122l");

    EXPECT_EQ(point->unadvise(cookies[0]), CONNECT_E_NOCONNECTION);
    // The source has no IDispatch interface, so it can't serve as a sink here.
    EXPECT_EQ(point->advise(source->getIdentity().get(), cookies[0]), CONNECT_E_CANNOTCONNECT);
    EXPECT_EQ(point->advise(nullptr, cookies[0]), E_POINTER);

    // The point keeps its owner.
    container = nullptr;
    source = nullptr;
    EXPECT_TRUE(isAlive);
    // The last reference to the point is also the last one to its owner.
    point = nullptr;
    EXPECT_FALSE(isAlive);
}

TEST(ErrorInfo, isTakenOnceByItsOwnThread)
{
    setErrorSource(u"Tests");
    setErrorInfo(makeErrorInfo(IFirst::iid, u"It broke."));
    // The error belongs to the thread that set it, so another thread finds nothing and doesn't use
    // it up either.
    std::thread([] { EXPECT_FALSE(getErrorInfo()); }).join();
    Ref<IErrorInfo> info = getErrorInfo();
    ASSERT_TRUE(info);
    Bstr source;
    EXPECT_EQ(info->getSource(source), S_OK);
    EXPECT_EQ(source, u"Tests");
    EXPECT_EQ(info->getInterfaceId(), IFirst::iid);
    // getErrorInfo() has taken the error away, so there is no description left until the same
    // object is set again.
    EXPECT_EQ(takeErrorDescription(), u"");
    setErrorInfo(info);
    EXPECT_EQ(takeErrorDescription(), u"It broke.");
    EXPECT_FALSE(getErrorInfo());
}

TEST(Tokens, standForPointersUntilForgotten)
{
    int a = 0;
    int b = 0;
    std::uint32_t number = tokens::of(&a, tokens::Kind::window);
    EXPECT_NE(number, 0u);
    EXPECT_EQ(tokens::of(&a, tokens::Kind::window), number);
    EXPECT_NE(tokens::of(&b, tokens::Kind::window), number);
    EXPECT_EQ(tokens::find(number, tokens::Kind::window), &a);
    // A number is only good for the kind it was made for, even though the pointer is known.
    EXPECT_EQ(tokens::find(number, tokens::Kind::viewerSink), nullptr);
    EXPECT_EQ(tokens::of(nullptr, tokens::Kind::window), 0u);
    tokens::forget(&a, tokens::Kind::window);
    EXPECT_EQ(tokens::find(number, tokens::Kind::window), nullptr);
    // The same pointer gets a new number after it was forgotten, so an old number that someone
    // kept doesn't come back to life.
    EXPECT_NE(tokens::of(&a, tokens::Kind::window), number);
}
