#include "Commands.h"
#include "interfaces/All.h"
#include "mobelux/Module.h"
#include "platform/files/ScratchFolder.h"
#include "platform/files/Text.h"

#include <sys/wait.h>
#include <thread>

TEST(Library, exportsOnlyItsEntryPoints)
{
    EXPECT_EQ(outputOf("nm --dynamic --defined-only --format=just-symbols " ENGINE_LIBRARY " | LC_ALL=C sort"),
        "DLLGetDocumentation\nDllCanUnloadNow\nDllGetClassObject\nDllRegisterServer\nDllUnregisterServer\n");
}

TEST(Library, canBeLoadedAgainAfterItWasReleased)
{
    for (int round = 0; round < 2; ++round) {
        const mobelux::Module engine(ENGINE_LIBRARY);
        ASSERT_TRUE(engine.isLoaded()) << dlerror();
        const plat::Ref<IApplication> application = engine.create<IApplication>(classes::Application);
        plat::Ref<IReport> report;
        EXPECT_TRUE(failed(application->OpenReport(u"missing.rpt", {}, report)));
        EXPECT_FALSE(engine.takeErrorText().view().empty());
        EXPECT_EQ(application->NewReport(report), plat::S_OK);
    }
}

TEST(Library, letsTheProcessEndWhileReportsRun)
{
    const ScratchFolder folder;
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
            static const mobelux::Module engine(ENGINE_LIBRARY);
            for (int thread = 0; thread < 4; ++thread)
                std::thread(runForEver, std::cref(engine), thread).detach();
            std::this_thread::sleep_for(std::chrono::milliseconds(100 * round));
            std::exit(EXIT_SUCCESS);
        }
        int status = -1;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        EXPECT_EQ(status, 0);
    }
}
