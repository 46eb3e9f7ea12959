/*
 * Loads the engine as a shared library, the way a host does, and checks its life cycle: the names
 * it exports, loading it twice, objects that outlive the module that made them, and a process that
 * ends while reports run. The last two need a process of their own, so they fork a child and judge
 * it by its exit status.
 */
#include "Commands.h"
#include "interfaces/All.h"
#include "mobelux/Module.h"
#include "platform/files/ScratchFolder.h"
#include "platform/files/Text.h"

#include <sys/wait.h>
#include <thread>

TEST(Library, exportsOnlyItsEntryPoints)
{
    // The C locale sorts by bytes, which puts capitals first, so DLLGetDocumentation comes before
    // the names with Dll.
    EXPECT_EQ(outputOf("nm --dynamic --defined-only --format=just-symbols " ENGINE_LIBRARY " | LC_ALL=C sort"),
        "DLLGetDocumentation\nDllCanUnloadNow\nDllGetClassObject\nDllRegisterServer\nDllUnregisterServer\n");
}

TEST(Library, canBeLoadedAgainAfterItWasReleased)
{
    for (int round = 0; round < 2; ++round) {
        // Declared first and therefore destroyed last in each round, after the report and the
        // application were released.
        const mobelux::Module engine(ENGINE_LIBRARY);
        ASSERT_TRUE(engine.isLoaded()) << dlerror();
        const plat::Ref<IApplication> application = engine.create<IApplication>(classes::Application);
        plat::Ref<IReport> report;
        EXPECT_TRUE(failed(application->OpenReport(u"missing.rpt", {}, report)));
        EXPECT_FALSE(engine.takeErrorText().view().empty());
        EXPECT_EQ(application->NewReport(report), plat::S_OK);
    }
}

namespace {

// What a host may keep anywhere, and release as late as it likes.
struct Kept {
    void fill()
    {
        // The module ends with this function, while the objects stay in the members. Their later
        // release still has to find the code of the library.
        const mobelux::Module engine(ENGINE_LIBRARY);
        application = engine.create<IApplication>(classes::Application);
        plat::Ref<IPrintingStatus> status;
        // Exits at once without destructors or exit handlers, so a failed setup cannot pass for a
        // clean end.
        if (failed(application->NewReport(report)) || failed(report->ReadRecords())
            || failed(report->get_PrintingStatus(status)))
            std::_Exit(EXIT_FAILURE);
        std::int32_t pages = 0;
        (void)status->get_NumberOfPages(pages);
        (void)report->put_RecordSelectionFormula(u"1 +"); // leaves an error for the thread
    }

    plat::Ref<IApplication> application;
    plat::Ref<IReport> report;
};

void keepAsDataOfTheThread()
{
    pthread_key_t key = 0;
    // The function runs when a thread that has set a value ends, which is how C libraries clean up
    // per thread.
    pthread_key_create(&key, [](void* kept) { delete static_cast<Kept*>(kept); });
    auto* const kept = new Kept;
    kept->fill();
    pthread_setspecific(key, kept);
}

} // namespace

TEST(Library, worksWhenItsObjectsAreReleasedLate)
{
    const std::pair<const char*, void (*)()> cases[] = {
        {"by a thread that ends",
            [] {
                std::thread([] {
                    thread_local Kept kept;
                    kept.fill();
                }).join();
            }},
        {"with a thread's specific data", [] { std::thread(keepAsDataOfTheThread).join(); }},
        {"by the main thread",
            [] {
                thread_local Kept kept;
                kept.fill();
            }},
        {"after main",
            [] {
                static Kept kept;
                kept.fill();
            }},
        {"after main, by a thread that has ended",
            [] {
                static Kept kept;
                std::thread([] { kept.fill(); }).join();
            }},
        {"by a handler of exit",
            [] {
                static auto* const kept = new Kept;
                // Exit handlers run in reverse order. Registered before the library is loaded,
                // this one runs after any that loading adds.
                std::atexit([] { delete kept; });
                kept->fill();
            }},
    };
    for (const auto& [name, keep] : cases) {
        const pid_t child = fork();
        ASSERT_GE(child, 0);
        if (child == 0) {
            keep();
            // Calling exit runs the destructors of this thread, those of statics and the exit
            // handlers, which is where most cases release their objects. It also keeps the child
            // from going on with the other tests.
            std::exit(EXIT_SUCCESS);
        }
        int status = -1;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        // Zero means a normal end with code 0. A crash would leave the number of its signal here.
        EXPECT_EQ(status, 0) << name;
    }
}

TEST(Library, letsTheProcessEndWhileReportsRun)
{
    const ScratchFolder folder;
    // Each thread creates, saves, opens and exports under a file name of its own until the process
    // ends.
    auto runForEver = [&](const mobelux::Module& engine, int thread) {
        const plat::Ref<IApplication> application = engine.create<IApplication>(classes::Application);
        const std::u16string file = plat::fromUtf8(folder / std::to_string(thread));
        while (true) {
            plat::Ref<IReport> report;
            plat::Ref<IExportOptions> options;
            (void)application->NewReport(report);
            (void)report->SaveAs(file + u".rpt", vxDefaultFileFormat);
            (void)application->OpenReport(file + u".rpt", {}, report);
            (void)report->get_ExportOptions(options);
            (void)options->put_FormatType(vxEFTPortableDocFormat);
            (void)options->put_DestinationType(vxEDTDiskFile);
            (void)options->put_DiskFileName(file);
            (void)report->Export(false);
        }
    };
    for (int round = 1; round <= 5; ++round) {
        const pid_t child = fork();
        ASSERT_GE(child, 0);
        if (child == 0) {
            // Static, because the detached threads hold a reference to it and are never joined.
            static const mobelux::Module engine(ENGINE_LIBRARY);
            for (int thread = 0; thread < 4; ++thread)
                std::thread(runForEver, std::cref(engine), thread).detach();
            // Waits from 100 to 500 milliseconds, so that the end meets the threads at different
            // points of their work.
            std::this_thread::sleep_for(std::chrono::milliseconds(100 * round));
            // Does not unwind the stack, so the child leaves the scratch folder to the parent,
            // which needs it for the next rounds.
            std::exit(EXIT_SUCCESS);
        }
        int status = -1;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        EXPECT_EQ(status, 0);
    }
}
