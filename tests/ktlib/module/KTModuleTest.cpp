#include "ktlib/module/KTModule.h"
#include "ktlib/module/KTAlert.h"
#include "ktlib/module/KTLocks.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/threads/WorkerThread.h"

using plat::Event;
using plat::WorkerThread;

TEST(KTModule, threadStatesEndWhenTheirThreadSaysSo)
{
    // Static because a local struct cannot use its function's automatic variables.
    static std::uint32_t lastDeleted;
    struct State : KTThreadState {
        ~State() override { lastDeleted = getThreadId(); }
    };
    EXPECT_EQ(GetModule(), nullptr);
    EXPECT_TRUE(needsLocks());
    KTModule module;
    ASSERT_TRUE(module.InitInstance());
    EXPECT_EQ(GetModule(), &module);
    EXPECT_FALSE(KTModule().InitInstance()); // there is only one
    EXPECT_EQ(GetModule(), &module);
    EXPECT_FALSE(needsLocks());

    auto worker = WorkerThread::start([&] {
        EXPECT_TRUE(module.initThreadState(std::make_unique<State>()));
        KTThreadState* state = KtGetThreadState();
        // A second call succeeds but keeps the state already there, so the pointer taken before
        // stays good.
        EXPECT_TRUE(module.initThreadState());
        EXPECT_EQ(KtGetThreadState(), state);
        EXPECT_EQ(state->getThreadId(), plat::currentThreadId());
        module.uninitThreadState();
        EXPECT_EQ(lastDeleted, plat::currentThreadId());
        EXPECT_EQ(KtGetThreadState(), nullptr);
        return 0;
    });
    worker->ended().wait();
    EXPECT_EQ(KtGetThreadState(), nullptr);
    module.ExitInstance();
    EXPECT_EQ(GetModule(), nullptr);
}

TEST(KTAlert, asksAPersonUnlessTheModuleIsSilent)
{
    struct : plat::UserInterface {
        std::u16string shown;
        plat::Answer showMessage(plat::WindowNumber, const plat::MessageBox& message) override
        {
            shown += message.title + u"|" + message.text + u"\n";
            return plat::Answer::yes;
        }
    } person;
    plat::setUserInterface(&person);
    auto ask = [] {
        return KTAlert(codes::diskFull, u"Save?", plat::Icon::question, plat::Buttons::yesNo, plat::Answer::no);
    };
    EXPECT_EQ(ask(), plat::Answer::yes);
    SetKTErrorChain({});
    // An empty chain shows nothing, so the expected text has no line for this call.
    DisplayErrorChain(0);
    (void)KTRStoreError(codes::implodeCodecMissing, codes::fileNotFound); // only the cause has a text
    DisplayErrorChain(0);
    EXPECT_EQ(person.shown, u"Disk full.|Save?\n|File not found.\n");

    KTModule module;
    module.InitInstance();
    module.SetSilent(true);
    EXPECT_EQ(ask(), plat::Answer::no);
    // The interface is a local object, so it is unhooked before it goes out of scope.
    plat::setUserInterface(nullptr);
}
