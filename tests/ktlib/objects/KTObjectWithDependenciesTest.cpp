/*
 * Registers listeners with a sender and reads from a shared log who was told what, and in which
 * order. Each call to changed adds the listener's name and the change code, so a4 means that a
 * heard code 4. Reactions then add, remove or destroy listeners, or the sender itself, in the
 * middle of a notification. A running change must reach the registrations it began with that still
 * exist, and none made since.
 */
#include "ktlib/objects/KTObjectWithDependencies.h"

namespace {

struct Listener : KTObject {
    std::string name;
    std::string* log = nullptr;
    std::function<void()> reaction;

    Listener(std::string itsName, std::string& itsLog)
        : name(std::move(itsName))
        , log(&itsLog)
    {
    }
    void dependeeChanged(KTObject&, const KTChange& change) override
    {
        *log += name + std::to_string(change.code) + " ";
        // Calls a copy, because a reaction may clear the member or destroy the listener that owns
        // it while it is still running.
        if (auto react = reaction)
            react(); // may destroy this object
    }
};

struct Fixture : testing::Test {
    // Declared first and so destroyed last: listeners and a dying sender still write to it during
    // teardown.
    std::string log;
    std::unique_ptr<KTObjectWithDependencies> sender = std::make_unique<KTObjectWithDependencies>();
    std::unique_ptr<Listener> a = make("a"), b = make("b"), c = make("c");

    std::unique_ptr<Listener> make(std::string name) { return std::make_unique<Listener>(std::move(name), log); }
    void registerAll()
    {
        for (auto* listener : {a.get(), b.get(), c.get()})
            sender->addDependent(*listener);
    }
    std::string told(std::uint16_t code)
    {
        log.clear();
        sender->changed(KTChange::Code(code));
        return log;
    }
};

struct OldSize {
    static constexpr auto changeCode = KTChange::valueSizeChanged;
    int value;
};

} // namespace

using KTObjectWithDependenciesTest = Fixture;

TEST_F(KTObjectWithDependenciesTest, followsManySendersThatComeAndGo)
{
    std::vector<std::unique_ptr<KTObjectWithDependencies>> senders(200);
    for (auto& each : senders) {
        each = std::make_unique<KTObjectWithDependencies>();
        each->addDependent(*a);
        each->addDependent(*a);
    }
    for (std::size_t i = 0; i < senders.size(); i += 3)
        senders[i].reset();
    // Of 200 senders, 67 are destroyed and 67 unregister both times, which leaves 66. Each of them
    // tells a only once despite two registrations, with the three characters of "a4 ".
    for (std::size_t i = 1; i < senders.size(); i += 3) {
        senders[i]->removeDependent(*a);
        senders[i]->removeDependent(*a);
    }
    // Drops what the destroyed senders reported about their end.
    log.clear();
    for (const auto& each : senders) {
        if (each)
            each->changed(KTChange::Code(4));
    }
    EXPECT_EQ(log.size(), 66 * 3);
    a.reset();
    senders[2]->changed(KTChange::Code(4)); // reaches nobody
    EXPECT_EQ(log.size(), 66 * 3);
}

TEST_F(KTObjectWithDependenciesTest, countsRegistrationsAndCallsOnceInOrder)
{
    registerAll();
    sender->addDependent(*a);
    EXPECT_EQ(told(4), "a4 b4 c4 ");
    sender->removeDependent(*a);
    EXPECT_EQ(told(4), "a4 b4 c4 ");
    sender->removeDependent(*a);
    sender->removeDependent(*a); // one too many
    EXPECT_EQ(told(4), "b4 c4 ");
}

TEST_F(KTObjectWithDependenciesTest, standsWhateverDependentsDoMeanwhile)
{
    registerAll();
    auto late = make("late");
    a->reaction = [&] {
        // Cleared first, or the nested change would start this reaction again.
        a->reaction = nullptr;
        sender->addDependent(*late);
        b.reset(); // one that was to come
        sender->changed(KTChange::Code(7)); // a change within the change
        a.reset(); // itself
    };
    // Code 7 reaches late, which was registered by then, but code 5 began earlier and passes it
    // by. Neither code reaches b, which is destroyed before its turn.
    EXPECT_EQ(told(5), "a5 a7 c7 late7 c5 ");
    EXPECT_EQ(told(5), "c5 late5 ");

    c->reaction = [&] {
        sender->removeDependent(*c);
        sender->removeDependent(*late);
        // Registered again within the running change, late has lost its old place in it and hears
        // only the next one.
        sender->addDependent(*late); // a new registration
    };
    EXPECT_EQ(told(6), "c6 ");
    EXPECT_EQ(told(6), "late6 ");
}

TEST_F(KTObjectWithDependenciesTest, senderMayDieDuringItsCall)
{
    registerAll();
    a->reaction = [&] {
        a->reaction = nullptr;
        sender.reset();
    };
    sender->changed(KTChange::Code(5));
    // The end of the sender, code 2, goes to all three at once, and the interrupted change 5 does
    // not go on to b and c.
    EXPECT_EQ(log, "a5 a2 b2 c2 ");
    b.reset(); // is in no list any more
}

TEST_F(KTObjectWithDependenciesTest, everyDependentIsNotifiedOfTheEndOnce)
{
    registerAll();
    sender->changed(KTChange::goingAway);
    auto late = make("late");
    sender->addDependent(*late);
    // The first three have already heard of the end, so the destructor tells only late.
    sender.reset();
    EXPECT_EQ(log, "a2 b2 c2 late2 ");
}

TEST_F(KTObjectWithDependenciesTest, copiesListenToNobodyAndAreNotListenedTo)
{
    registerAll();
    Listener copy = *a;
    KTObjectWithDependencies other = *sender;
    other.changed(KTChange::Code(9));
    EXPECT_EQ(log, "");
    // Renamed so that a copy that was told by mistake would show up in the log.
    copy.name = "copy";
    EXPECT_EQ(told(9), "a9 b9 c9 ");
}

TEST(KTChange, givesItsPayloadOnlyAsItsOwnType)
{
    struct Width {
        int value;
    };
    const OldSize payload {7};
    EXPECT_EQ(KTChange(payload).code, KTChange::valueSizeChanged);
    EXPECT_EQ(KTChange(payload).as<OldSize>(), &payload);
    // Width is laid out like OldSize, but the type decides and not the layout.
    EXPECT_EQ(KTChange(payload).as<Width>(), nullptr);
    EXPECT_EQ(KTChange(KTChange::valueSizeChanged).as<OldSize>(), nullptr);
}
