/*
 * Loads a sample library and sends it numbered requests, directly or through a server thread of
 * its own. SampleLibrary notes which thread initializes and unloads it, and answers add, fail and
 * callBack through the result of the message. In thread-safe mode a send makes the caller wait
 * while the server thread works, yet results, errors and calls back to the caller must come
 * through as if the call were direct. Each library has to be gone before releaseSharedState ends
 * that mode.
 */
#include "ktlib/module/KTThreadSafeDLL.h"
#include "ktlib/module/KTModule.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/threads/ServerWait.h"
#include "platform/threads/WorkerThread.h"

namespace {

enum Operation : std::uint32_t { add = 2, fail, callBack };

class SampleLibrary : public KTThreadSafeDLL {
public:
    SampleLibrary()
        : KTThreadSafeDLL(std::u16string(PLUGIN_FOLDER) + u"/VXDB_Sample.dll")
    {
    }
    // Unloads here, while the uninitializeDLL of this class can still be reached; in a base
    // destructor the virtual call would no longer come to it.
    ~SampleLibrary() override { SampleLibrary::unloadDLL(); }

    std::uintptr_t send(std::uint32_t operation, std::span<const std::uintptr_t> arguments = {})
    {
        KTServerThreadMessage message {operation, arguments};
        // Sending succeeds just for the numbers onServerThreadMsg handles, so 99 must come back as
        // not handled.
        EXPECT_EQ(SendServerThreadMessage(message), operation <= callBack);
        return message.result;
    }

    KTCode initResult;
    bool lacksMemory = false;
    std::uint32_t loadThread = 0;
    std::uint32_t unloadThread = 0;
    std::function<void()> callback;

protected:
    KTCode initializeDLL() override
    {
        loadThread = plat::currentThreadId();
        if (lacksMemory)
            throw std::bad_alloc();
        // A missing export turns into pluginStartFailed; otherwise the test chooses the outcome
        // through initResult.
        return getFunction("answer") ? initResult : codes::pluginStartFailed;
    }
    void uninitializeDLL() override { unloadThread = plat::currentThreadId(); }

    bool onServerThreadMsg(KTServerThreadMessage& message) override
    {
        // The base class is offered the message first, and the switch sees what it declines.
        if (KTThreadSafeDLL::onServerThreadMsg(message))
            return true;
        switch (message.number) {
        case add:
            message.result = message.arguments[0] + message.arguments[1];
            return true;
        case fail:
            (void)KTRStoreError(codes::accessDenied);
            // Stored second, so diskFull with its argument is the newest error and accessDenied
            // lies beneath it as the cause.
            message.result = KTRStoreError(codes::diskFull, {}, u"page 3").value();
            return true;
        case callBack:
            callback();
            return true;
        }
        return false;
    }
};

} // namespace

TEST(KTDLL, tellsWhyALibraryIsNotThere)
{
    KTDLL missing(std::u16string(PLUGIN_FOLDER) + u"/vxdb_other.dll");
    EXPECT_EQ(missing.loadDLL(), codes::fileNotFound);
    // The argument is the bare name, without folder and extension.
    EXPECT_EQ(GetKTErrorChain().getNewest()->getArgument(), u"vxdb_other");
    EXPECT_EQ(KTDLL(u"libz.so.1").loadDLL(), codes::fileNotFound); // not from the folders of the system

    SampleLibrary refused;
    refused.initResult = codes::notSupported;
    EXPECT_EQ(refused.loadDLL(), codes::notSupported);
    EXPECT_FALSE(refused.isLoaded());
    refused.lacksMemory = true;
    // An exception from initializeDLL passes through loadDLL, which must still leave the library
    // unloaded.
    EXPECT_THROW((void)refused.loadDLL(), std::bad_alloc);
    EXPECT_FALSE(refused.isLoaded());
    // Neither attempt got through initialization, so uninitializeDLL was not run.
    EXPECT_EQ(refused.unloadThread, 0u);
}

TEST(KTThreadSafeDLL, runsDirectlyOutsideThreadSafeMode)
{
    KTModule module;
    module.InitInstance();
    SampleLibrary library;
    EXPECT_FALSE(library.needMarshaling(true));
    EXPECT_EQ(library.loadDLL(), success);
    EXPECT_EQ(library.loadThread, plat::currentThreadId());
    EXPECT_EQ(library.getModuleName(), u"VXDB_Sample");
}

TEST(KTThreadSafeDLL, livesOnAThreadOfItsOwn)
{
    struct : KTModule {
        int requests = 0;
        // Wraps each request on the server thread. The override has to call the request itself, or
        // nothing would be carried out.
        void runServerRequest(const std::function<void()>& request) override
        {
            ++requests;
            EXPECT_NE(KtGetThreadState(), nullptr);
            request();
        }
    } module;
    module.InitInstance();

    // The second round is another client after the last one has left.
    for (int round = 0; round < 2; ++round) {
        // Set anew in each round, as the release at the end of the round before switched the mode
        // off.
        module.setThreadSafeMode(true);
        {
            SampleLibrary library;
            EXPECT_FALSE(library.needMarshaling(false));
            EXPECT_EQ(library.loadDLL(), success);
            EXPECT_TRUE(library.needMarshaling(false));
            EXPECT_NE(library.loadThread, plat::currentThreadId());

            const std::uintptr_t arguments[] = {40, 2};
            EXPECT_EQ(library.send(add, arguments), 42u);
            library.send(99);

            // What fails there is told here, as after a direct call.
            SetKTErrorChain({});
            (void)KTRStoreError(codes::badPath);
            // The two errors of the library land on top of badPath, which the caller stored
            // before. Dropping the newest twice uncovers accessDenied and then badPath again.
            EXPECT_EQ(library.send(fail), codes::diskFull.value());
            EXPECT_EQ(GetKTErrorChain().getNewest()->getArgument(), u"page 3");
            KTRIgnoreError();
            EXPECT_EQ(GetKTErrorChain().getFirstCode(), codes::accessDenied);
            KTRIgnoreError();
            EXPECT_EQ(GetKTErrorChain().getFirstCode(), codes::badPath);

            // The library asks the waiting thread for something, which needs the library.
            auto caller = plat::TaskQueue::ofThisThread();
            std::uintptr_t sum = 0;
            library.callback = [&] {
                EXPECT_TRUE(library.IsInServerThread());
                // The caller still has badPath in its chain here, but the server thread starts a
                // request with an empty one.
                EXPECT_TRUE(GetKTErrorChain().isEmpty());
                caller->call([&] { sum = library.send(add, arguments); });
            };
            library.send(callBack);
            EXPECT_EQ(sum, 42u);
        }
        module.releaseSharedState();
        EXPECT_FALSE(module.inThreadSafeMode());
    }
    // Each round makes five sends (add, 99, fail, callBack and the nested add), so two rounds give
    // ten before loading and unloading are counted.
    EXPECT_GE(module.requests, 10);
}

// Or the cancel of one caller would end the waits of the other, and not its own.
TEST(KTThreadSafeDLL, waitsForTheCallerWhoseRequestItRuns)
{
    KTModule module;
    module.InitInstance();
    module.setThreadSafeMode(true);
    {
        SampleLibrary library;
        EXPECT_EQ(library.loadDLL(), success);
        // The caller's id is captured here, on the calling thread; inside the callback
        // currentThreadId would name the server thread.
        library.callback = [&library, caller = plat::currentThreadId()] {
            EXPECT_EQ(plat::ServerWait::getOwner(), caller);
            const std::jthread other([&library] {
                const std::uintptr_t arguments[] = {40, 2};
                library.send(add, arguments);
            });
            // Pumps until the add of the other thread has run inside this callback. The owner
            // changes for that request and must be set back afterwards.
            while (!plat::pumpOne()) { }
            EXPECT_EQ(plat::ServerWait::getOwner(), caller) << "after another one's request";
        };
        library.send(callBack);
    }
    module.releaseSharedState();
}
